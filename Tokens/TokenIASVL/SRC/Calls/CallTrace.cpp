#include "TokenIASVL/SRC/Calls/CallTrace.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "TokenIASVL/SRC/Objects/Attribute.h"
#include "TraceText/TraceText.h"
#include "TraceText/names.h"

#include <algorithm>
#include <iomanip>
#include <string_view>

namespace TokenIAS {

namespace {

constexpr CK_ULONG kVendorDefined = 0x80000000;

struct FlagName {
    CK_FLAGS flag;
    const char* name; // with what parts it from the next one
};
constexpr FlagName kSlotFlags[] = {
    {CKF_TOKEN_PRESENT, "CKF_TOKEN_PRESENT | "},
    {CKF_REMOVABLE_DEVICE, "CKF_REMOVABLE_DEVICE | "},
    {CKF_HW_SLOT, "CKF_HW_SLOT"},
};
constexpr FlagName kTokenFlags[] = {
    {CKF_RNG, "CKF_RNG | "},
    {CKF_WRITE_PROTECTED, "CKF_WRITE_PROTECTED | "},
    {CKF_LOGIN_REQUIRED, "CKF_LOGIN_REQUIRED | "},
    {CKF_USER_PIN_INITIALIZED, "CKF_USER_PIN_INITIALIZED | "},
    {CKF_RESTORE_KEY_NOT_NEEDED, "CKF_RESTORE_KEY_NOT_NEEDED | "},
    {CKF_CLOCK_ON_TOKEN, "CKF_CLOCK_ON_TOKEN | "},
    {CKF_PROTECTED_AUTHENTICATION_PATH, "CKF_PROTECTED_AUTHENTICATION_PATH | "},
    {CKF_DUAL_CRYPTO_OPERATIONS, "CKF_DUAL_CRYPTO_OPERATIONS | "},
};
constexpr FlagName kMechanismFlags[] = {
    {CKF_HW, "CKF_HW | "},
    {CKF_ENCRYPT, "CKF_ENCRYPT | "},
    {CKF_DECRYPT, "CKF_DECRYPT | "},
    {CKF_DIGEST, "CKF_DIGEST | "},
    {CKF_SIGN, "CKF_SIGN | "},
    {CKF_SIGN_RECOVER, "CKF_SIGN_RECOVER | "},
    {CKF_VERIFY, "CKF_VERIFY | "},
    {CKF_VERIFY_RECOVER, "CKF_VERIFY_RECOVER | "},
    {CKF_GENERATE, "CKF_GENERATE | "},
    {CKF_GENERATE_KEY_PAIR, "CKF_GENERATE_KEY_PAIR | "},
    {CKF_WRAP, "CKF_WRAP | "},
    {CKF_UNWRAP, "CKF_UNWRAP | "},
    {CKF_DERIVE, "CKF_DERIVE | "},
    {CKF_EXTENSION, "CKF_EXTENSION"},
};
constexpr FlagName kEvents[] = {
    {CKF_EVENT_READER_PLUG, "CKF_EVENT_READER_PLUG | "},
    {CKF_EVENT_READER_UNPLUG, "CKF_EVENT_READER_UNPLUG | "},
    {CKF_EVENT_CARD_INSERTION, "CKF_EVENT_CARD_INSERTION"},
    {CKF_EVENT_CARD_REMOVAL, "CKF_EVENT_CARD_REMOVAL"},
};

template <std::size_t count>
std::string NamesOf(const FlagName (&names)[count], CK_FLAGS flags) {
    std::string text;
    for (const FlagName& each : names)
        if ((flags & each.flag) != 0)
            text += each.name;
    return text;
}

struct HexNumber {
    CK_ULONG value;
};
std::ostream& operator<<(std::ostream& out, HexNumber number) {
    return out << std::hex << number.value << std::dec;
}

struct Address {
    const void* pointer;
};
std::ostream& operator<<(std::ostream& out, Address address) {
    return out << "0x" << HexNumber{reinterpret_cast<CK_ULONG>(address.pointer)};
}

struct FirstBytes {
    const void* data;
    CK_ULONG length;
};
std::ostream& operator<<(std::ostream& out, FirstBytes bytes) {
    constexpr CK_ULONG kShown = 9;
    out << Address{bytes.data};
    if (bytes.data == nullptr)
        return out;
    out << " (" << std::hex << std::right << std::setfill('0');
    for (CK_ULONG i = 0; i < std::min(bytes.length, kShown); ++i)
        out << (i != 0 ? " " : "") << std::setw(2)
            << static_cast<unsigned>(static_cast<const CK_BYTE*>(bytes.data)[i]);
    return out << std::dec << std::setfill(' ') << (bytes.length >= kShown ? "...)" : ")");
}

const char* NameOr(const char* name, CK_ULONG value, const char* vendor, const char* other) {
    if (name != nullptr)
        return name;
    return (value & kVendorDefined) != 0 ? vendor : other;
}

const char* MechanismName(CK_MECHANISM_TYPE type) {
    if (type == CKM_ECDSA_SHA512)
        return "CKM_ECDSA_SHA512";
    return NameOr(trace::MechanismName(type), type, "CKM_VENDOR_DEFINED",
                  "mechanism type not defined!");
}

const char* AttributeName(CK_ATTRIBUTE_TYPE type) {
    if (type == CKA_VC)
        return "CKA_VC";
    if (type == CKA_PUK_EC_POINT)
        return "CKA_PUK_EC_POINT";
    const trace::Attribute* const known = trace::FindAttribute(type);
    return NameOr(known != nullptr ? known->name : nullptr, type, "CKA_VENDOR_DEFINED",
                  "type not defined!");
}

template <std::size_t size>
std::string Quoted(const CK_UTF8CHAR (&field)[size]) {
    return '"' + TraceText::get_text(field, size) + '"';
}

// A record in braces, with a name and a value in each line.
class RecordText {
public:
    RecordText(std::ostream& out, int width) : m_out(out), m_width(width) { m_out << "    {\n"; }
    ~RecordText() { m_out << "    }\n"; }
    RecordText(const RecordText&) = delete;
    RecordText& operator=(const RecordText&) = delete;

    template <typename Value>
    RecordText& Field(const char* name, const Value& value) {
        m_out << "        " << std::left << std::setw(m_width) << name << " = " << value << "\n";
        return *this;
    }
    RecordText& Flags(const char* name, CK_FLAGS flags, const std::string& names) {
        std::ostringstream value;
        value << "0x" << HexNumber{flags} << " (" << names << ")";
        return Field(name, value.str());
    }
    RecordText& Field(const char* name, const CK_VERSION& version) {
        return Field(name, std::to_string(version.major) + "." + std::to_string(version.minor));
    }

private:
    std::ostream& m_out;
    const int m_width;
};

constexpr int kFieldWidth = 20;

} // namespace

std::string ckrToString(CK_RV rv) {
    const std::string_view message = TraceText::GetCryptokiErrorMsg(rv);
    const std::size_t end = message.find(" - ");
    const std::string name(message.substr(0, end));
    return NameOr(end != std::string_view::npos ? name.c_str() : nullptr, rv, "CKR_VENDOR_DEFINED",
                  "return not defined!");
}

void BeginTrace(std::ostream& text, const char* function, const char* arrow) {
    SCU::logprocess(text) << "\n" << function << arrow << "\n(\n";
}

// ---- Lines ----

TraceLines& TraceLines::Align(int width) {
    m_width = width;
    return *this;
}

std::ostream& TraceLines::Begin(const char* name) {
    return m_out << "    " << std::left << std::setw(m_width) << name << " = ";
}

TraceLines& TraceLines::Decimal(const char* name, CK_ULONG value) {
    Begin(name) << value << "\n";
    return *this;
}

TraceLines& TraceLines::Hex(const char* name, CK_ULONG value) {
    Begin(name) << "0x" << HexNumber{value} << "\n";
    return *this;
}

TraceLines& TraceLines::Bool(const char* name, CK_BBOOL value) {
    Begin(name) << (value ? "true" : "false") << "\n";
    return *this;
}

TraceLines& TraceLines::User(const char* name, CK_USER_TYPE value) {
    Begin(name) << value << (value == CKU_SO ? " (CKU_SO)" : " (CKU_USER)") << "\n";
    return *this;
}

TraceLines& TraceLines::Pointer(const char* name, const void* value) {
    Begin(name) << Address{value} << "\n";
    return *this;
}

TraceLines& TraceLines::Counted(const char* name, const CK_ULONG* value) {
    Begin(name) << Address{value} << " (" << (value != nullptr ? *value : 0) << ")\n";
    return *this;
}

TraceLines& TraceLines::Bytes(const char* name, const CK_BYTE* data, CK_ULONG length) {
    Begin(name) << FirstBytes{data, length} << "\n";
    return *this;
}

TraceLines& TraceLines::Text(const char* name, const void* text, std::size_t longest,
                             const char* quote) {
    Begin(name) << quote << TraceText::get_text(text, longest) << quote << "\n";
    return *this;
}

TraceLines& TraceLines::Mechanism(const CK_MECHANISM* mechanism) {
    m_out << "    pMechanism  = " << Address{mechanism} << "\n";
    if (mechanism != nullptr)
        RecordText(m_out, 14)
            .Field("mechanism", MechanismName(mechanism->mechanism))
            .Field("pParameter", FirstBytes{mechanism->pParameter, mechanism->ulParameterLen})
            .Field("ulParameterLen", mechanism->ulParameterLen);
    return *this;
}

TraceLines& TraceLines::MechanismType(const char* name, CK_MECHANISM_TYPE type) {
    Begin(name) << MechanismName(type) << "\n";
    return *this;
}

TraceLines& TraceLines::Template(const CK_ATTRIBUTE* attributes) {
    m_out << "    pTemplate   = " << Address{attributes} << "\n";
    if (attributes != nullptr)
        RecordText(m_out, 14)
            .Field("type", AttributeName(attributes->type))
            .Field("pValue", Address{attributes->pValue})
            .Field("ulValueLen", attributes->ulValueLen);
    return *this;
}

TraceLines& TraceLines::Target(const char* name, const CK_ULONG* value, const char* valueName) {
    Begin(name) << Address{value} << " (" << valueName << "0x"
                << HexNumber{value != nullptr ? *value : 0} << ")\n";
    return *this;
}

TraceLines& TraceLines::ObjectClass(const char* name, const CK_OBJECT_CLASS* objectClass) {
    Begin(name) << Address{objectClass} << " (";
    if (objectClass != nullptr)
        m_out << NameOr(trace::ObjectClassName(*objectClass), *objectClass, "CKO_VENDOR_DEFINED",
                        "");
    m_out << ")\n";
    return *this;
}

TraceLines& TraceLines::Scope(const char* name, const CK_BBOOL* isPrivate) {
    const char* const value = isPrivate == nullptr ? "null" : *isPrivate ? "true" : "false";
    Begin(name) << Address{isPrivate} << " (" << value << ")\n";
    return *this;
}

TraceLines& TraceLines::Slots(const char* name, const CK_SLOT_ID* slots, CK_ULONG count) {
    Begin(name) << Address{slots} << " (slotId:";
    for (CK_ULONG i = 0; slots != nullptr && i < count; ++i)
        m_out << " " << slots[i];
    m_out << ")\n";
    return *this;
}

// ---- Records ----

TraceLines& TraceLines::Record(const CK_VERSION* version) {
    constexpr int kNone = 255;
    RecordText(m_out, 5)
        .Field("major", version != nullptr ? version->major : kNone)
        .Field("minor", version != nullptr ? version->minor : kNone);
    return *this;
}

TraceLines& TraceLines::Record(const CK_SLOT_INFO& info) {
    RecordText(m_out, kFieldWidth)
        .Field("slotDescription", Quoted(info.slotDescription))
        .Field("manufacturerID", Quoted(info.manufacturerID))
        .Flags("flags", info.flags, NamesOf(kSlotFlags, info.flags))
        .Field("hardwareVersion", info.hardwareVersion)
        .Field("firmwareVersion", info.firmwareVersion);
    return *this;
}

TraceLines& TraceLines::Record(const CK_TOKEN_INFO& info) {
    RecordText(m_out, kFieldWidth)
        .Field("label", Quoted(info.label))
        .Field("manufacturerID", Quoted(info.manufacturerID))
        .Field("model", Quoted(info.model))
        .Field("serialNumber", Quoted(info.serialNumber))
        .Flags("flags", info.flags, NamesOf(kTokenFlags, info.flags))
        .Field("ulMaxSessionCount", info.ulMaxSessionCount)
        .Field("ulSessionCount", info.ulSessionCount)
        .Field("ulMaxRwSessionCount", info.ulMaxRwSessionCount)
        .Field("ulRwSessionCount", info.ulRwSessionCount)
        .Field("ulMaxPinLen", info.ulMaxPinLen)
        .Field("ulMinPinLen", info.ulMinPinLen)
        .Field("ulTotalPublicMemory", info.ulTotalPublicMemory)
        .Field("ulFreePublicMemory", info.ulFreePublicMemory)
        .Field("ulTotalPrivateMemory", info.ulTotalPrivateMemory)
        .Field("ulFreePrivateMemory", info.ulFreePrivateMemory)
        .Field("hardwareVersion", info.hardwareVersion)
        .Field("firmwareVersion", info.firmwareVersion)
        .Field("utcTime", Quoted(info.utcTime));
    return *this;
}

TraceLines& TraceLines::Record(const CK_MECHANISM_INFO& info) {
    RecordText(m_out, 12)
        .Field("ulMinKeySize", info.ulMinKeySize)
        .Field("ulMaxKeySize", info.ulMaxKeySize)
        .Flags("flags", info.flags, NamesOf(kMechanismFlags, info.flags));
    return *this;
}

TraceLines& TraceLines::Record(const DEVICE_STATUS& status) {
    const auto text = [](CK_BBOOL value) { return value ? "true" : "false"; };
    const std::string events =
        status.LastEvent != 0 ? NamesOf(kEvents, status.LastEvent) : "CKF_EVENT_NO_EVENT";
    RecordText(m_out, kFieldWidth)
        .Flags("LastEvent", status.LastEvent, events)
        .Field("bTokenPresent", text(status.bTokenPresent))
        .Field("bUserLogged", text(status.bUserLogged))
        .Field("bCacheRefreshed", text(status.bCacheRefreshed));
    return *this;
}

TraceLines& TraceLines::Record(const CK_MECHANISM_TYPE* mechanisms, CK_ULONG count) {
    m_out << "    {\n";
    for (CK_ULONG i = 0; i < count; ++i)
        m_out << "        " << MechanismName(mechanisms[i]) << "\n";
    m_out << "    }\n";
    return *this;
}

} // namespace TokenIAS
