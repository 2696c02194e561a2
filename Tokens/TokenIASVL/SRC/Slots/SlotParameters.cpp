// What programs of this system ask and tell a slot beyond PKCS#11.
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "TokenIASVL/SRC/Slots/Sensors.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"

#include <algorithm>
#include <utility>

namespace TokenIAS {

namespace {

using IAS::IAuth;
using IAS::IBio;
using IAS::IPin;
using VC::ByteVector;
using Condition = IAS::CCioSecurityCondition;

// Programs pass it for a buffer that is long enough for anything, and don't want to know the
// length.
constexpr CK_ULONG kRoomForAnything = 9999;

template <typename Value>
ByteVector BytesOf(const Value& value) {
    return {reinterpret_cast<const unsigned char*>(&value), sizeof value};
}

ByteVector Flag(bool value) {
    return {static_cast<unsigned char>(value ? 1 : 0), 1};
}

// What must be fulfilled before that of the condition can be verified; the condition itself when
// that isn't told.
Condition VerifyProtectionOf(const IAS::ICard& card, int cia, const Condition& condition) {
    try {
        if (const auto auth = card.getAuth(cia, condition.authId()))
            return auth->verifyProtection();
    } catch (const VC::CardFrameworkException&) {
    }
    return condition;
}

// The ways to authenticate among the members of an OR.
std::vector<std::shared_ptr<IAuth>> AuthsOf(const IAS::ICard& card, int cia,
                                            const std::vector<Condition>& members) {
    std::vector<std::shared_ptr<IAuth>> auths;
    for (const Condition& member : members)
        if (member.type() == Condition::AuthId)
            if (auto auth = card.getAuth(cia, member.authId()))
                auths.push_back(std::move(auth));
    return auths;
}

std::shared_ptr<IBio> BioOf(const IAS::ICard& card, int cia, const Condition& condition) {
    if (condition.type() != Condition::AuthId)
        return nullptr;
    return std::dynamic_pointer_cast<IBio>(card.getAuth(cia, condition.authId()));
}

bool HasJustFailed(const std::shared_ptr<IBio>& bio) {
    return bio != nullptr && bio->isUsed() && !bio->isVerified();
}

} // namespace

// ---- Tries ----

// Those of what failed last are of interest first: its mark is taken off once they are told.
int CSlot::Private::TriesAmong(const std::vector<std::shared_ptr<IAuth>>& auths, IPin* pin,
                               bool isTold) const {
    int ofPin = -1, most = -1;
    const auto hasFailed = [&](IAuth& auth) {
        const bool isUsed = auth.isUsed();
        if (isUsed && isTold)
            auth.setUsed(false);
        return isUsed;
    };
    for (const std::shared_ptr<IAuth>& auth : auths) {
        auto* const bio = dynamic_cast<IBio*>(auth.get());
        if (bio != nullptr && bio->bioType() != IBio::Iris) {
            const int tries = bio->remainingTries();
            if (hasFailed(*bio) && tries >= 0)
                return tries;
            most = std::max(most, tries);
        }
        Check(bio != nullptr || pin != nullptr, CKR_FUNCTION_NOT_SUPPORTED);
        if (pin != nullptr) {
            ofPin = pin->remainingTries();
            if (hasFailed(*pin) && ofPin >= 0)
                return ofPin;
        }
    }
    return HasSensor() ? std::max(ofPin, most) : ofPin;
}

int CSlot::Private::Tries(IAS::AuthRole role, bool isTold) const {
    const Condition condition = Card().getRoleSC(cia, role);
    const Condition protection = VerifyProtectionOf(Card(), cia, condition);
    const std::shared_ptr<IPin> pin = RolePin(role);
    if (protection.type() == Condition::Or)
        return TriesAmong(AuthsOf(Card(), cia, protection.orSc()), pin.get(), isTold);
    const auto bio =
        BioOf(Card(), cia, protection.type() == Condition::AuthId ? protection : condition);
    if (HasJustFailed(bio))
        return bio->remainingTries();
    Check(pin != nullptr, CKR_FUNCTION_NOT_SUPPORTED);
    return pin->remainingTries();
}

// ---- Fingers ----

std::vector<std::shared_ptr<IAuth>> CSlot::Private::UserAuths() const {
    std::vector<std::shared_ptr<IAuth>> auths;
    Condition next = Card().getRoleSC(cia, IAS::kUserRole);
    // A card could lead in a circle.
    for (int steps = 0; next.type() == Condition::AuthId && steps < 16; ++steps) {
        const auto auth = Card().getAuth(cia, next.authId());
        if (auth == nullptr)
            return auths;
        auths.push_back(auth);
        next = auth->verifyProtection();
    }
    if (next.type() == Condition::Or)
        for (auto& auth : AuthsOf(Card(), cia, next.orSc()))
            auths.push_back(std::move(auth));
    return auths;
}

// Pairs of the finger's number and the card's number for it. Fingers that aren't wanted leave zeros
// at the end; several in one are listed instead of what came before.
ByteVector CSlot::Private::Fingers(bool areBlocked) const {
    constexpr unsigned char kSeveral = 0x80;
    ByteVector pairs;
    int position = 0, count = 0;
    const auto put = [&](int finger, int reference) {
        pairs[position++] = static_cast<unsigned char>(finger);
        pairs[position++] = static_cast<unsigned char>(reference);
    };
    for (const auto& auth : UserAuths()) {
        const auto* const bio = dynamic_cast<const IBio*>(auth.get());
        if (bio == nullptr ||
            (bio->bioType() != IBio::OneFinger && bio->bioType() != IBio::Fingers))
            continue;
        const bool isWanted = (bio->remainingTries() <= 0) == areBlocked;
        if (bio->bioType() == IBio::OneFinger) {
            ++count;
            if (isWanted)
                put(bio->GetBioFingerReference(), bio->bioReference());
        } else if (isWanted) {
            const int kept = std::exchange(position, 0);
            put(kSeveral, bio->bioReference());
            const ByteVector fingers = bio->GetBioReferencesFor1ToN();
            for (const unsigned char finger : fingers)
                put(finger, bio->bioReference());
            count += 1 + fingers.size();
            position = kept;
        }
    }
    pairs.resize(2 * count, 0);
    return pairs;
}

bool CSlot::Private::HasFingerFailed() const {
    const Condition condition = Card().getRoleSC(cia, IAS::kUserRole);
    if (condition.type() == Condition::AuthId)
        return HasJustFailed(BioOf(Card(), cia, VerifyProtectionOf(Card(), cia, condition)));
    if (condition.type() != Condition::Or)
        return false;
    for (const auto& auth : AuthsOf(Card(), cia, condition.orSc()))
        if (const auto bio = std::dynamic_pointer_cast<IBio>(auth))
            return HasJustFailed(bio);
    return false;
}

void CSlot::Private::UnblockFingers(const ByteVector& packedDigits) const {
    Card().updateMarker(IAS::TriesMarker);
    const Condition protection =
        VerifyProtectionOf(Card(), cia, Card().getRoleSC(cia, IAS::kUserRole));
    if (protection.type() != Condition::Or)
        return;
    ByteVector code;
    for (const unsigned char byte : packedDigits) {
        code.Append(static_cast<unsigned char>('0' + (byte >> 4)));
        code.Append(static_cast<unsigned char>('0' + (byte & 0x0F)));
    }
    for (const auto& auth : AuthsOf(Card(), cia, protection.orSc())) {
        const auto* const bio = dynamic_cast<const IBio*>(auth.get());
        if (bio != nullptr &&
            (bio->bioType() == IBio::OneFinger || bio->bioType() == IBio::Fingers))
            auth->unblock(code, ByteVector());
    }
}

// ---- PIN policies ----

ByteVector CSlot::Private::PinPolicy(IAS::AuthRole role) const {
    if (role == IAS::kSignatureRole || Card().isUsingSignPin()) {
        if (!Card().hasAux0Pin(cia)) {
            Card().setUseSignPin(false);
            throw CkException(CKR_FUNCTION_NOT_SUPPORTED);
        }
        role = IAS::kSignatureRole;
    }
    const std::shared_ptr<IPin> pin = RolePin(role);
    Check(pin != nullptr, CKR_FUNCTION_NOT_SUPPORTED);
    try {
        const IAS::PinPolicyData policy = pin->getPinPolicyData();
        Check(policy.source != IAS::PinPolicyData::Unknown, CKR_FUNCTION_NOT_SUPPORTED);
        return BytesOf(policy);
    } catch (const VC::CardFrameworkException&) {
        throw CkException(CKR_FUNCTION_NOT_SUPPORTED);
    }
}

ByteVector CSlot::Private::PinPolicyError() const {
    const std::shared_ptr<IPin> pin = RolePin(UserRole());
    if (pin == nullptr)
        return ByteVector();
    try {
        return BytesOf(static_cast<std::int64_t>(pin->lastError()));
    } catch (const VC::CardFrameworkException&) {
        throw CkException(CKR_FUNCTION_NOT_SUPPORTED);
    }
}

// ---- Files ----

// A program may also ask for the card's answer to a file that can't be had.
template <typename Read>
void CSlot::Private::ReadFile(Read read) {
    fileData.clear();
    try {
        fileData = read();
    } catch (const SCU::IsoException& refusal) {
        fileData.Append(static_cast<unsigned short>(refusal.sw12()));
        throw CkException(CKR_FUNCTION_FAILED);
    }
}

void CSlot::Private::SelectFile(const ByteVector& data) {
    enum Kind : unsigned char { File = 0, Folder = 1, Application = 2 };
    Check(!data.empty(), CKR_ARGUMENTS_BAD);
    filePath = {};
    const ByteVector name = data.substr(1, data.size() - 1);
    const IAS::CCiaPath path(ByteVector(), name);
    ReadFile([&] {
        IAS::CFileControlParameters parameters;
        switch (data[0]) {
        case File:
        case Folder:
            if (data[0] == File && !name.empty()) {
                Card().selectEF(path, &parameters);
                filePath = path;
            } else {
                Card().selectDF(path, &parameters);
            }
            break;
        case Application:
            Card().selectDF({name, ByteVector()}, &parameters);
            break;
        default:
            throw CkException(CKR_ARGUMENTS_BAD);
        }
        return ByteVector(parameters);
    });
}

void CSlot::Private::ReadSelectedFile(const ByteVector& path) {
    if (!path.empty())
        filePath = {ByteVector(), path};
    ReadFile([&] {
        Check(!filePath.isNull(), CKR_OPERATION_NOT_INITIALIZED);
        return Card().readFile(filePath);
    });
}

// ---- The parameters ----

ByteVector CSlot::Private::Parameter(CK_ULONG id, CK_ULONG room) {
    switch (id) {
    case TOKPARAM_PIN_TO_BE_CHANGED: {
        const std::shared_ptr<IPin> pin = RolePin(IAS::kUserRole);
        return Flag(pin == nullptr || !pin->isInitialized());
    }
    case TOKPARAM_ALWAYS_0:
        return Flag(false);
    case TOKPARAM_ALWAYS_8:
        return BytesOf(CK_ULONG(8));
    case TOKPARAM_ALWAYS_0228:
        return ByteVector("0228");
    case TOKPARAM_ALWAYS_1:
        return Flag(true);
    case TOKPARAM_SECURE_PIN_INFO: {
        CK_SECURE_PIN_INFO info = {};
        if (room >= sizeof info)
            getSecurePinInfo(&info);
        return BytesOf(info);
    }
    case TOKPARAM_TOKEN_EXT_INFO: {
        CK_TOKEN_EXT_INFO info = {};
        if (room >= sizeof info)
            getTokenExtendedInfo(&info);
        return BytesOf(info);
    }
    case TOKPARAM_USER_PIN_TRIES:
    case TOKPARAM_SO_PIN_TRIES:
    case TOKPARAM_SIGN_PIN_TRIES: {
        const bool isSignature = id == TOKPARAM_SIGN_PIN_TRIES || Card().isUsingSignPin();
        const auto role = id == TOKPARAM_SO_PIN_TRIES ? IAS::kAdministratorRole : IAS::kUserRole;
        std::int32_t tries = 0;
        tries = Tries(isSignature ? IAS::kSignatureRole : role, room >= sizeof tries);
        Check(tries >= 0, CKR_FUNCTION_NOT_SUPPORTED);
        return BytesOf(tries);
    }
    case TOKPARAM_BIO_FINGERS:
    case TOKPARAM_BIO_FINGERS_BLOCKED:
        Card().updateMarker(IAS::TriesMarker);
        return Fingers(id == TOKPARAM_BIO_FINGERS_BLOCKED);
    case TOKPARAM_USER_PIN_POLICY:
        return PinPolicy(IAS::kUserRole);
    case TOKPARAM_SO_PIN_POLICY:
        return PinPolicy(IAS::kAdministratorRole);
    case TOKPARAM_SIGN_PIN_POLICY:
        return PinPolicy(IAS::kSignatureRole);
    case TOKPARAM_PIN_POLICY_ERROR:
        return PinPolicyError();
    case TOKPARAM_FILE_DATA:
        Check(!fileData.empty(), CKR_OPERATION_NOT_INITIALIZED);
        return fileData;
    case TOKPARAM_AUX_PIN: {
        const bool isThere = Card().hasAux0Pin(cia);
        ByteVector flags = Flag(isThere);
        flags += Flag(isThere && Card().isUsingSignPin());
        return flags;
    }
    case TOKPARAM_BIO_LAST_FAILED:
        return Flag(HasFingerFailed());
    default:
        throw CkException(CKR_FUNCTION_NOT_SUPPORTED);
    }
}

void CSlot::getParam(CK_ULONG id, CK_ULONG* length, CK_BYTE* value) {
    Private::Run(*this, [&] {
        const CK_ULONG room = *length;
        const ByteVector answer = m_private->Parameter(id, room);
        const auto needed = static_cast<CK_ULONG>(answer.size());
        if (room != kRoomForAnything)
            *length = needed;
        if (value == nullptr)
            return;
        Check(needed <= room, CKR_BUFFER_TOO_SMALL);
        std::copy(answer.begin(), answer.end(), value);
    });
}

void CSlot::Private::SetPinToBeChanged(const ByteVector& flag) const {
    Check(!Card().isReadOnly(cia), CKR_TOKEN_WRITE_PROTECTED);
    const std::shared_ptr<IPin> pin = RolePin(UserRole());
    Check(pin != nullptr, CKR_FUNCTION_NOT_SUPPORTED);
    Check(flag[0] == 0 || pin->clearTimeOfLastChange(), CKR_FUNCTION_FAILED);
}

void CSlot::setParam(CK_ULONG id, const ByteVector& value) {
    Private::Run(*this, [&] {
        Private& self = *m_private;
        switch (id) {
        case TOKPARAM_PIN_TO_BE_CHANGED:
            Check(value.size() == 1, CKR_DATA_LEN_RANGE);
            return self.SetPinToBeChanged(value);
        case TOKPARAM_UNBLOCK_FINGERPRINTS:
            return self.UnblockFingers(value);
        case TOKPARAM_IGNORED_8:
        case TOKPARAM_IGNORED_9:
        case TOKPARAM_SUSPEND:
        case TOKPARAM_RESUME:
            return;
        case TOKPARAM_SELECT_PATH:
            return self.SelectFile(value);
        case TOKPARAM_READ_FILE:
            return self.ReadSelectedFile(value);
        case TOKPARAM_AUX_PIN:
            Check(!value.empty(), CKR_ARGUMENTS_BAD);
            return self.Card().setUseSignPin(self.Card().hasAux0Pin(self.cia) && value[0] != 0);
        default:
            throw CkException(CKR_FUNCTION_NOT_SUPPORTED);
        }
    });
}

} // namespace TokenIAS
