#include "SmartCardUtility/SRC/Values/PathInfo.h"

namespace SCU {

void PathInfo::SetEFId(unsigned short fid) {
    if (size() >= 2)
        resize(size() - 2, 0);
    Append(fid);
}

void PathInfo::ExtractPath(const CommandApdu& select) {
    constexpr unsigned char kByPathFromMF = 0x08;
    if (select.GetP1() == kByPathFromMF)
        *this = PathInfo(select.GetData());
    else
        InvalidatePath();
}

} // namespace SCU
