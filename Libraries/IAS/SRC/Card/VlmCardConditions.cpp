#include "IAS/SRC/Card/VlmCardPrivate.h"

namespace IAS {

CCioSecurityCondition VlmCard::scOfObject(const CCioObject& record, int accessMode) {
    return ScOfObject(record, accessMode);
}

CCioSecurityCondition VlmCard::fcpToSC(int cia, const CFileControlParameters& fcp,
                                       int access) const {
    return m_private->SetUp(cia).fcpToSC(fcp, access);
}

ProtectionClass VlmCard::protFromSC(int cia, const CCioSecurityCondition& condition) const {
    return m_private->SetUp(cia).protFromSC(condition);
}

VC::ByteVector VlmCard::readFile(const CCiaPath& path) {
    const int cia = defaultCia();
    const std::shared_ptr<CCiaFile> file = getSharedFile(path, true);
    const CCioSecurityCondition condition = fcpToSC(cia, file->fileControlParameters(), kReadFile);
    // Other processes get only what everybody may read.
    if (!IsAlways(condition))
        file->enableCaching(false);
    establishSC(cia, condition, false);
    return file->read();
}

} // namespace IAS
