/*
 * Translates access rules between the card's condition byte for a file, condition trees and
 * protection classes. scbToSC turns a byte into a tree, with the users that the named environment
 * lists, and ScOfObject gets a tree from an object's record. protFromSC has UserPart strip a tree
 * of what needs no user and looks for a class with the same encoding as the rest; scbFromProt
 * makes a byte from a class.
 */
#include "IAS/SRC/Card/Cia.h"

#include "IAS/SRC/CardInformation/CioAuthentication.h"

#include <algorithm>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;
using Condition = CCioSecurityCondition;
using Conditions = std::vector<Condition>;

// A card's condition for a file: the number of a security environment, and what of it is needed.
enum ConditionByte : int {
    // The low four bits are the environment, the others what is needed: 0x93 is kAll, kUser and
    // environment 3, while 0x33 asks for a user or the terminal.
    kAlways = 0x00,
    kEnvironment = 0x0F,
    kUser = 0x10,
    kTerminal = 0x20,
    kChannel = 0x40,
    kAll = 0x80, // of these; any of them otherwise
};

enum AuthMethod : int { ByChannel = 1, ByTerminal = 2 };

Condition AuthenticationBy(AuthMethod method, int environment) {
    CCioAuthReference reference;
    reference.setAuthMethod(method);
    reference.setSeIdentifier(environment);
    Condition condition;
    condition.setAuthReference(reference);
    return condition;
}

// Never holds without an identifier.
Condition AuthenticationOf(const ByteVector& authId) {
    Condition condition;
    if (!authId.empty())
        condition.setAuthId(authId);
    return condition;
}

// A single one is taken as it is; none never hold.
Condition Combined(Condition::Kind kind, const Conditions& parts) {
    if (parts.size() == 1)
        return parts.front();
    Condition all;
    if (parts.empty())
        return all;
    if (kind == Condition::And)
        all.setAnd(parts);
    else
        all.setOr(parts);
    return all;
}

// For a password whose record has no rules. One bit of kUses in accessMode is enough. Environment
// 0 can't exist, but UserPart looks up environments for the terminal only, so it takes this demand
// for a channel as met.
Condition ScOfPassword(const CCioPasswordAuth& password, int accessMode) {
    constexpr int kProtected =
        CCioAuthentication::IntegrityProtected | CCioAuthentication::ConfidentialityProtected;
    constexpr int kUses =
        CCioAccessControlRule::Update | CCioAccessControlRule::Execute | kAttributeAccess;
    if ((accessMode & kUses) == 0)
        return scForbidden();
    return (password.pwdFlags() & kProtected) != 0 ? AuthenticationBy(ByChannel, 0) : scFree();
}

// The check keeps the number within 1 to 14, so that it can't spill into the bits of needs: 3 with
// kUser and kAll gives 0x93.
unsigned char WithEnvironment(int environment, int needs) {
    Require(CardEnvironments::CanExist(environment));
    return static_cast<unsigned char>(environment | needs);
}

} // namespace

Condition ScOfObject(const CCioObject& object, int accessMode) {
    const std::vector<CCioAccessControlRule> rules = object.accessControlRules();
    if (!rules.empty()) {
        // The first rule that shares a bit with accessMode decides. Once a record has rules, its
        // flags count for nothing, and access that no rule mentions is forbidden.
        const auto rule = std::find_if(rules.begin(), rules.end(), [&](const auto& each) {
            return (each.accessMode() & accessMode) != 0;
        });
        return rule != rules.end() ? rule->securityCondition() : scForbidden();
    }
    if (const auto* const password = dynamic_cast<const CCioPasswordAuth*>(&object))
        return ScOfPassword(*password, accessMode);

    const bool isPrivate = (object.flags() & CCioObject::Private) != 0;
    const bool isModifiable = (object.flags() & CCioObject::Modifiable) != 0;
    // Unlike the rules above, this compares the whole value, so a mode of several bits that is
    // none of these cases is forbidden.
    switch (accessMode) {
    case CCioAccessControlRule::Update:
    case CCioAccessControlRule::Delete:
        if (!isModifiable)
            return scForbidden();
        // What may be modified is then guarded like reading: by the object's authentication if it
        // is private, else by nothing.
        [[fallthrough]];
    case CCioAccessControlRule::Read:
        return isPrivate ? AuthenticationOf(object.authIdReference()) : scFree();
    case CCioAccessControlRule::Execute:
    case kAttributeAccess:
    case kSignAccess:
    case kVerifyAccess:
    case kDecipherAccess:
    case kEncipherAccess:
        return AuthenticationOf(object.authIdReference());
    default:
        return scForbidden();
    }
}

Condition Cia::scbToSC(unsigned char scb) {
    if (scb == kAlways)
        return scFree();
    const int environment = scb & kEnvironment;
    if (scb == kNever || environment == 0)
        return scForbidden();

    Conditions parts;
    if ((scb & kUser) != 0) {
        // CanExist goes first because At throws for a number like 15; this way 0x1F is just
        // forbidden.
        if (!CardEnvironments::CanExist(environment) || !m_environments.At(environment).exists)
            return scForbidden();
        for (const unsigned char reference : m_environments.At(environment).userReferences) {
            const ByteVector* const authId = AuthIdOf(reference);
            if (authId == nullptr)
                return scForbidden();
            parts.push_back(AuthenticationOf(*authId));
        }
    }
    // With users A and B in environment 3, 0xB3 becomes (A or B) and terminal, while 0x33 becomes
    // A or B or terminal.
    const bool needsAll = (scb & kAll) != 0;
    // Any user will do in either case.
    if (needsAll && !parts.empty())
        parts = {Combined(Condition::Or, parts)};
    if ((scb & kTerminal) != 0)
        parts.push_back(AuthenticationBy(ByTerminal, environment));
    if ((scb & kChannel) != 0)
        parts.push_back(AuthenticationBy(ByChannel, environment));
    return Combined(needsAll ? Condition::And : Condition::Or, parts);
}

Condition Cia::fcpToSC(const CFileControlParameters& fcp, int access) {
    return scbToSC(m_session.ConditionOf(fcp, access));
}

// What is left of a condition for users, after what the card object does by itself.
Condition Cia::UserPart(const Condition& condition) {
    switch (condition.type()) {
    case Condition::AuthReference: {
        const CCioAuthReference reference = condition.authReference();
        const int environment = reference.seIdentifier();
        // A channel alone counts as met. The terminal does only if the environment names this
        // installation's key, and the range is checked first because seReferencesMwDeviceAuth
        // throws outside it.
        const bool isMet =
            (reference.authMethod() & ByTerminal) == 0 ||
            (CardEnvironments::CanExist(environment) && seReferencesMwDeviceAuth(environment));
        return isMet ? scFree() : scForbidden();
    }
    case Condition::Not:
        return scForbidden();
    case Condition::And:
        return UserPart(Condition::And, condition.andSc(), scForbidden(), scFree());
    case Condition::Or:
        return UserPart(Condition::Or, condition.orSc(), scFree(), scForbidden());
    default:
        return condition;
    }
}

// One part like `decisive` decides; those like `neutral` don't matter.
Condition Cia::UserPart(Condition::Kind kind, const Conditions& parts, const Condition& decisive,
                        const Condition& neutral) {
    Conditions left;
    for (const Condition& part : parts) {
        const Condition user = UserPart(part);
        if (user.type() == decisive.type())
            return decisive;
        if (user.type() != neutral.type())
            left.push_back(user);
    }
    // User A and a channel leave A alone, as the channel becomes free and so neutral to And. With
    // nothing left, And is free and Or forbidden.
    return left.empty() ? neutral : Combined(kind, left);
}

ProtectionClass Cia::protFromSC(const Condition& condition) {
    const Condition user = UserPart(condition);
    if (user.type() == Condition::None)
        return PROT_FORBIDDEN;
    if (IsAlways(user))
        return PROT_FREE;
    const ByteVector encoding = user.encode();
    for (const auto& [protection, environment] : m_contents.environments) {
        if (environment.encoding == encoding)
            return protection;
    }
    return PROT_OTHER;
}

Condition Cia::scFromProt(ProtectionClass protection) const {
    const auto found = m_contents.environments.find(protection);
    return found != m_contents.environments.end() ? found->second.condition : scForbidden();
}

unsigned char Cia::scbFromProt(ProtectionClass protection, bool needsChannel, bool needsDevice) {
    const int needs = (needsChannel ? kChannel : 0) | (needsDevice ? kTerminal : 0);
    if (protection == PROT_FORBIDDEN)
        return kNever;
    if (protection == PROT_FREE) {
        if (needs == 0)
            return kAlways;
        // The needs must name some environment even without a user, so the first one listed is
        // taken, or 1. In environment 1 a channel alone gives 0x41, and with the terminal 0xE1.
        const auto environments = info().seInfo();
        const int first = environments.empty() ? 1 : static_cast<int>(environments.front().se);
        return WithEnvironment(first, needs | (needsChannel && needsDevice ? kAll : 0));
    }
    const auto found = m_contents.environments.find(protection);
    Require(found != m_contents.environments.end());
    // A user alone in environment 3 gives 0x13, with a channel 0xD3, where kAll keeps either from
    // being enough.
    return WithEnvironment(found->second.number, kUser | needs | (needs != 0 ? kAll : 0));
}

bool Cia::seReferencesMwDeviceAuth(int environment) {
    Require(CardEnvironments::CanExist(environment));
    // Without a key the environment isn't looked up, which could take a card command.
    return !m_session.deviceAuthKeyReference().isNull() &&
           m_environments.At(environment).namesThisInstallation;
}

} // namespace IAS
