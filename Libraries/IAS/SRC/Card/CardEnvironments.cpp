/*
 * Finds out what a security environment demands and remembers it by number. At looks in m_known
 * first; otherwise Read takes the raw content from Ask, which prefers the shared cache to the
 * card, and Add picks the user references and this installation's key out of each template. Reset
 * clears m_known only, so the next At may still be answered from the cache.
 */
#include "IAS/SRC/Card/CardEnvironments.h"

#include "IAS/SRC/Card/SharedSession.h"
#include "IAS/SRC/Commands/Failures.h"

#include <optional>

namespace IAS {

namespace {

using VC::ByteVector;

constexpr unsigned long kAuthenticationTemplate = 0xA4;
constexpr unsigned long kUsage = 0x95;

// ByUser covers two bits, and Add is content with either.
enum Usage : int { ByUser = 0x0C, ByTerminal = 0x80 };

// Tag 0x84 counts only where 0x83 is missing.
std::optional<unsigned char> ReferenceIn(const CBerTlv& authentication) {
    for (const unsigned long tag : {0x83, 0x84}) {
        const CBerTlv reference = authentication.getSubTlv(tag);
        if (!reference.isNull())
            return reference.asByte();
    }
    return {};
}

// Tag and value must both match; a session without a key is named by nothing.
bool Names(const CBerTlv& authentication, const CBerTlv& key) {
    if (key.isNull())
        return false;
    const CBerTlv reference = authentication.getSubTlv(key.tag());
    return !reference.isNull() && reference.data() == key.data();
}

void Add(CardEnvironments::Environment& environment, const CBerTlv& authentication,
         const CBerTlv& installationKey) {
    const CBerTlv qualifier = authentication.getSubTlv(kUsage);
    // A template without a qualifier demands nothing. One with both kinds of bits counts for the
    // terminal and for the user.
    const int usage = qualifier.isNull() ? 0 : qualifier.asByte();
    if ((usage & ByTerminal) != 0 && Names(authentication, installationKey))
        environment.namesThisInstallation = true;
    if ((usage & ByUser) == 0)
        return;
    if (const auto reference = ReferenceIn(authentication))
        environment.userReferences.push_back(*reference);
}

} // namespace

const CardEnvironments::Environment& CardEnvironments::At(int number) {
    VC::Require(CanExist(number));
    const auto known = m_known.find(number);
    if (known != m_known.end())
        return known->second;
    // The right side is evaluated first, so a Read that throws leaves no empty entry behind, which
    // would pass for an environment that doesn't exist.
    return m_known[number] = Read(static_cast<unsigned char>(number));
}

CardEnvironments::Environment CardEnvironments::Read(unsigned char number) {
    std::vector<CBerTlv> authentications;
    try {
        authentications = CBerTlv::getSubTlvs(kAuthenticationTemplate, Ask(number));
    } catch (const SCU::IsoException& refusal) {
        // A lasting refusal gives an environment with exists false, which At remembers. After
        // another one the next call asks again.
        if (!IsLasting(refusal))
            throw;
        return {};
    }
    Environment environment;
    environment.exists = true;
    for (const CBerTlv& authentication : authentications) {
        try {
            Add(environment, authentication, m_session.deviceAuthKeyReference());
        } catch (const VC::CardFrameworkException&) {
            // The others still count.
        }
    }
    return environment;
}

ByteVector CardEnvironments::Ask(unsigned char number) {
    const ByteVector key = CCardCache::keyOf(m_cia, number);
    CCardCache& cache = *m_session.cache();
    const CBerTlv known = cache.dataObject(CCardCache::EnvironmentData, key);
    if (!known.isNull())
        return known.data();

    // The card looks for the environment in the selected folder. An answer from the cache returns
    // before this, so callers can't count on the folder being selected.
    m_session.card().selectDF(m_folder.aid(), m_folder.efidOrPath(), nullptr);
    const unsigned char name[] = {0x7B, 0x03, 0x80, 0x01, number};
    const ByteVector content =
        m_session.card().getData(0x00, 0xFF, ByteVector(name, sizeof name), true);
    cache.setDataObject(CCardCache::EnvironmentData, key, CBerTlv(0x04, content));
    return content;
}

} // namespace IAS
