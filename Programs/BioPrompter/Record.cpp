#include "Record.h"

#include <algorithm>
#include <initializer_list>

namespace prompter {

namespace {

class RecordReader {
public:
    explicit RecordReader(const unsigned char* bytes) : m_next(bytes) {}

    void Read(std::uint32_t& number) {
        number = 0;
        for (int i = 0; i < 4; ++i)
            number = number << 8 | *m_next++;
    }
    void Read(std::uint8_t& flag) { flag = *m_next++; }
    void Read(char (&name)[kBioUnitNameSize]) {
        std::copy_n(m_next, kBioUnitNameSize, name);
        name[kBioUnitNameSize - 1] = '\0';
        m_next += kBioUnitNameSize;
    }

private:
    const unsigned char* m_next;
};

} // namespace

BIODLG_DATA ReadRecord(const unsigned char* bytes, std::size_t length) {
    BIODLG_DATA data = {};
    if (length < VC::kBioRecordSize)
        return data;
    RecordReader record(bytes);
    record.Read(data.title);
    for (std::uint8_t& flag : data.flags)
        record.Read(flag);
    for (std::uint32_t* number :
         {&data.instruction, &data.fingerName, &data.warning, &data.parameters[0],
          &data.parameters[1], &data.parameters[2], &data.pinLabel, &data.pinState,
          &data.combination, &data.unitCount, &data.selectedUnit})
        record.Read(*number);
    for (auto& name : data.unitNames)
        record.Read(name);
    record.Read(data.selectedFinger);
    for (auto& finger : data.fingers) {
        record.Read(finger.value);
        record.Read(finger.state);
    }
    record.Read(data.lastParameter);

    data.unitCount = std::min<std::uint32_t>(data.unitCount, kBioUnits);
    if (data.selectedUnit >= data.unitCount)
        data.selectedUnit = 0;
    if (data.selectedFinger >= kFingers)
        data.selectedFinger = 0;
    return data;
}

} // namespace prompter
