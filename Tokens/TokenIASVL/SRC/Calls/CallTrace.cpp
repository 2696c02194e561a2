/*
 * Turns a traced call into two log texts, one for what goes in and one for what comes out, with
 * the time and the return value. Each argument has a TraceForm, a pair of functions for entry and
 * exit, and Side picks the same half for the whole call. The Show functions read one argument
 * through its TracedValue, while Line, RecordText and the TextOf overloads lay it out. At exit
 * they read memory that the call has written, so rv must be set before ExitText: several of them
 * trust an output only after CKR_OK. Nothing is kept between calls.
 */
#include "TokenIASVL/SRC/Calls/CallTrace.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "TokenModule/token_module.h"
#include "TraceText/TraceText.h"
#include "TraceText/names.h"

#include <algorithm>
#include <iomanip>
#include <sstream>
#include <string_view>

namespace TokenIAS {

namespace {

// The top bit, which PKCS #11 reserves in types and return values for what vendors define.
constexpr CK_ULONG kVendorDefined = 0x80000000;

// The tables below are walked in their order by NamesOf, which adds no separator itself, so a new
// entry has to bring its own.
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

// Joins the names of all bits that are set. A bit without an entry adds nothing, but it can still
// be seen in the number that RecordText::Flags writes before the names.
template <std::size_t count>
std::string NamesOf(const FlagName (&names)[count], CK_FLAGS flags) {
    std::string text;
    for (const FlagName& each : names)
        if ((flags & each.flag) != 0)
            text += each.name;
    return text;
}

// Wraps a number so that only this one is written in hex. The operator goes back to decimal, or
// the lengths and counts that follow in the same stream would come out in hex too.
struct HexNumber {
    CK_ULONG value;
};
std::ostream& operator<<(std::ostream& out, HexNumber number) {
    return out << std::hex << number.value << std::dec;
}

// Shows where a pointer leads without reading from there, so it can be used for null, which gives
// 0x0, and for secrets.
struct Address {
    const void* pointer;
};
std::ostream& operator<<(std::ostream& out, Address address) {
    return out << "0x" << HexNumber{reinterpret_cast<CK_ULONG>(address.pointer)};
}

// Shows an address and the start of what it holds. Three bytes 01 AB 00 give "(01 ab 00)" after
// the address; from nine bytes on, nine are shown and dots follow.
struct FirstBytes {
    const void* data;
    CK_ULONG length;
};
std::ostream& operator<<(std::ostream& out, FirstBytes bytes) {
    constexpr CK_ULONG kShown = 9;
    out << Address{bytes.data};
    // A null pointer can come with a length that isn't 0, as when a caller asks only for the size,
    // so this has to end before the loop.
    if (bytes.data == nullptr)
        return out;
    // RecordText::Field leaves the stream set to left, which would put the filling zero behind the
    // digit and show 0x0A as "a0"; hence std::right.
    out << " (" << std::hex << std::right << std::setfill('0');
    // The cast to unsigned makes the stream write a number and not a character, and setw has to be
    // set anew for each byte, as it holds for one output only.
    for (CK_ULONG i = 0; i < std::min(bytes.length, kShown); ++i)
        out << (i != 0 ? " " : "") << std::setw(2)
            << static_cast<unsigned>(static_cast<const CK_BYTE*>(bytes.data)[i]);
    // The fill goes back to a blank because Field pads the names in the same stream with it.
    return out << std::dec << std::setfill(' ') << (bytes.length >= kShown ? "...)" : ")");
}

// Chooses the text for a value: its own name if there is one, else the vendor text when the top
// bit is set, else the last one. Without a name, 0x80000001 gets the vendor text and 0x7FFFFFFF
// the other.
const char* NameOr(const char* name, CK_ULONG value, const char* vendor, const char* other) {
    if (name != nullptr)
        return name;
    return (value & kVendorDefined) != 0 ? vendor : other;
}

const char* MechanismName(CK_MECHANISM_TYPE type) {
    // This type is answered before the common table is asked, so an entry there has no effect on
    // it.
    if (type == CKM_ECDSA_SHA512)
        return "CKM_ECDSA_SHA512";
    return NameOr(trace::MechanismName(type), type, "CKM_VENDOR_DEFINED",
                  "mechanism type not defined!");
}

const char* AttributeName(CK_ATTRIBUTE_TYPE type) {
    // The search gives null for an unknown type, so the name may be taken only after a check.
    const trace::Attribute* const known = trace::FindAttribute(type);
    return NameOr(known != nullptr ? known->name : nullptr, type, "CKA_VENDOR_DEFINED",
                  "type not defined!");
}

// The size comes from the array type, so a mere pointer doesn't compile. It is needed because the
// text fields of PKCS #11 records are padded with blanks and have no ending zero.
template <std::size_t size>
std::string Quoted(const CK_UTF8CHAR (&field)[size]) {
    return '"' + TraceText::get_text(field, size) + '"';
}

// A line for the argument, with all parts of its value.
template <typename... Parts>
std::string Line(const TracedValue& value, const Parts&... parts) {
    // The fold writes the label and then the parts from left to right with nothing between them,
    // so blanks and brackets must be parts themselves.
    std::ostringstream text;
    ((text << value.label) << ... << parts) << "\n";
    return text.str();
}

// A record in braces, with a name and a value in each line.
class RecordText {
public:
    // The constructor opens the brace and Text closes it, so a record is complete only in what
    // Text returns.
    explicit RecordText(int width) : m_width(width) { m_out << "    {\n"; }

    // Returns the object itself so that calls can be chained. The width holds for the name alone;
    // a longer name isn't cut but moves its "=" to the right.
    template <typename Value>
    RecordText& Field(const char* name, const Value& value) {
        m_out << "        " << std::left << std::setw(m_width) << name << " = " << value << "\n";
        return *this;
    }
    // Builds the value in a stream of its own and hands it to Field as one string, such as "0x5
    // (...)" for the bits 1 and 4.
    RecordText& Flags(const char* name, CK_FLAGS flags, const std::string& names) {
        std::ostringstream value;
        value << "0x" << HexNumber{flags} << " (" << names << ")";
        return Field(name, value.str());
    }
    // Preferred to the template for a CK_VERSION. Both parts are single bytes, which a stream
    // would write as characters; to_string makes them numbers, so 2 and 1 give "2.1".
    RecordText& Field(const char* name, const CK_VERSION& version) {
        return Field(name, std::to_string(version.major) + "." + std::to_string(version.minor));
    }
    // Adds the closing brace to a copy and leaves the stream as it is.
    std::string Text() const { return m_out.str() + "    }\n"; }

private:
    std::ostringstream m_out;
    const int m_width;
};

// The length of ulTotalPrivateMemory, the longest name in the records that use it, so that all
// their "=" stand in one column.
constexpr int kFieldWidth = 20;

// ---- Records ----

std::string TextOf(const CK_SLOT_INFO& info) {
    // The chain works on a temporary that lives until the end of the return statement, and Text
    // gives back a string that doesn't depend on it.
    return RecordText(kFieldWidth)
        .Field("slotDescription", Quoted(info.slotDescription))
        .Field("manufacturerID", Quoted(info.manufacturerID))
        .Flags("flags", info.flags, NamesOf(kSlotFlags, info.flags))
        .Field("hardwareVersion", info.hardwareVersion)
        .Field("firmwareVersion", info.firmwareVersion)
        .Text();
}

// Counts and memory sizes are written as they are, so CK_UNAVAILABLE_INFORMATION, which has all
// bits set, shows up as a huge decimal number.
std::string TextOf(const CK_TOKEN_INFO& info) {
    return RecordText(kFieldWidth)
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
        .Field("utcTime", Quoted(info.utcTime))
        .Text();
}

std::string TextOf(const CK_MECHANISM_INFO& info) {
    // 12 is the length of ulMinKeySize; the widths given as numbers further down follow the
    // longest name of a record in the same way.
    return RecordText(12)
        .Field("ulMinKeySize", info.ulMinKeySize)
        .Field("ulMaxKeySize", info.ulMaxKeySize)
        .Flags("flags", info.flags, NamesOf(kMechanismFlags, info.flags))
        .Text();
}

std::string TextOf(const DEVICE_STATUS& status) {
    const auto text = [](CK_BBOOL value) { return value ? "true" : "false"; };
    // Zero matches no bit in the table and would leave the brackets empty, so it gets its name
    // here.
    const std::string events =
        status.LastEvent != 0 ? NamesOf(kEvents, status.LastEvent) : "CKF_EVENT_NO_EVENT";
    return RecordText(kFieldWidth)
        .Flags("LastEvent", status.LastEvent, events)
        .Field("bTokenPresent", text(status.bTokenPresent))
        .Field("bUserLogged", text(status.bUserLogged))
        .Field("bCacheRefreshed", text(status.bCacheRefreshed))
        .Text();
}

// The parameter is shown by its first bytes, so a mechanism whose parameter holds a secret must
// not get this form.
std::string TextOf(const CK_MECHANISM& mechanism) {
    return RecordText(14)
        .Field("mechanism", MechanismName(mechanism.mechanism))
        .Field("pParameter", FirstBytes{mechanism.pParameter, mechanism.ulParameterLen})
        .Field("ulParameterLen", mechanism.ulParameterLen)
        .Text();
}

// Writes only the address of the value, because an attribute may hold a PIN or a key and the log
// must not.
std::string TextOf(const CK_ATTRIBUTE& attribute) {
    return RecordText(14)
        .Field("type", AttributeName(attribute.type))
        .Field("pValue", Address{attribute.pValue})
        .Field("ulValueLen", attribute.ulValueLen)
        .Text();
}

// ---- Forms ----

std::string ShowNumber(const TracedValue& value) {
    return Line(value, value.Number());
}

std::string ShowHandle(const TracedValue& value) {
    return Line(value, "0x", HexNumber{value.Number()});
}

std::string ShowBool(const TracedValue& value) {
    return Line(value, value.Number() != 0 ? "true" : "false");
}

std::string ShowUser(const TracedValue& value) {
    return Line(value, value.Number(), value.Number() == CKU_SO ? " (CKU_SO)" : " (CKU_USER)");
}

std::string ShowMechanismType(const TracedValue& value) {
    return Line(value, MechanismName(value.Number()));
}

std::string ShowAddress(const TracedValue& value) {
    return Line(value, Address{value.Behind<void>()});
}

// Null is written as address 0x0 with the number 0, so only the address tells it from a pointer to
// a zero.
std::string ShowNumberAt(const TracedValue& value) {
    const auto* const number = value.Behind<CK_ULONG>();
    return Line(value, Address{number}, " (", number != nullptr ? *number : 0, ")");
}

// Shared by the forms for a number behind a pointer that is read in hex. With the name "hObject: "
// and the value 26, the brackets hold "hObject: 0x1a".
std::string ShowHexAt(const TracedValue& value, const char* name) {
    const auto* const number = value.Behind<CK_ULONG>();
    return Line(value, Address{number}, " (", name, "0x",
                HexNumber{number != nullptr ? *number : 0}, ")");
}

std::string ShowHandleAt(const TracedValue& value) {
    return ShowHexAt(value, "");
}

std::string ShowFoundAt(const TracedValue& value) {
    return ShowHexAt(value, "hObject: ");
}

std::string ShowDeviceError(const TracedValue& value) {
    return ShowHexAt(value, "ulDeviceError: ");
}

// The brackets stay empty both for a null pointer and for a class that has no name and no vendor
// bit.
std::string ShowObjectClass(const TracedValue& value) {
    const auto* const type = value.Behind<CK_OBJECT_CLASS>();
    const char* const name =
        type != nullptr ? NameOr(trace::ObjectClassName(*type), *type, "CKO_VENDOR_DEFINED", "")
                        : "";
    return Line(value, Address{type}, " (", name, ")");
}

// Null has a word of its own, since a caller that gives no privacy at all isn't one that gives
// false.
std::string ShowPrivacy(const TracedValue& value) {
    const auto* const isPrivate = value.Behind<CK_BBOOL>();
    return Line(value, Address{isPrivate}, " (",
                isPrivate == nullptr ? "null"
                : *isPrivate != 0    ? "true"
                                     : "false",
                ")");
}

// For a buffer that comes without a length argument: the form itself fixes how many characters may
// be read.
template <std::size_t longest>
std::string ShowText(const TracedValue& value) {
    return Line(value, '"', TraceText::get_text(value.Behind<void>(), longest), '"');
}

std::string ShowLabel(const TracedValue& value) {
    // A token label in PKCS #11 has 32 characters, padded with blanks and without an ending zero,
    // so the length can't be found in the text.
    return Line(value, TraceText::get_text(value.Behind<void>(), 32));
}

std::string ShowData(const TracedValue& value) {
    // The values begin with the argument itself, so index 1 is the one behind it. The form fits
    // only where that argument is the length, and by value.
    return Line(value, FirstBytes{value.Behind<void>(), value.values[1]});
}

// A length that a call has written, for what it has written with it.
CK_ULONG Written(const TracedValue& value) {
    // After a failure the length may tell what was needed and not what was written. With room for
    // one slot and three found, GetSlotList leaves 3 there; reading three would run past the
    // caller's list. So any failure counts as 0.
    const auto* const length = value.Behind<CK_ULONG>(1);
    return value.rv == CKR_OK && length != nullptr ? *length : 0;
}

std::string ShowOutput(const TracedValue& value) {
    // The buffer of a failed call may never have been written, so its bytes aren't shown.
    if (value.rv != CKR_OK)
        return ShowAddress(value);
    return Line(value, FirstBytes{value.Behind<void>(), Written(value)});
}

std::string ShowSlots(const TracedValue& value) {
    const auto* const slots = value.Behind<CK_SLOT_ID>();
    std::string list;
    // The null check is needed although the length is good: a caller that asks for the count alone
    // gets CKR_OK, a count and no list.
    for (CK_ULONG i = 0; slots != nullptr && i < Written(value); ++i)
        list += " " + std::to_string(slots[i]);
    return Line(value, Address{slots}, " (slotId:", list, ")");
}

std::string ShowMechanisms(const TracedValue& value) {
    const auto* const mechanisms = value.Behind<CK_MECHANISM_TYPE>();
    std::string text = ShowAddress(value);
    // With no list to read, the address line stands alone, without an empty pair of braces.
    if (mechanisms == nullptr || value.rv != CKR_OK)
        return text;
    text += "    {\n";
    for (CK_ULONG i = 0; i < Written(value); ++i)
        text += std::string("        ") + MechanismName(mechanisms[i]) + "\n";
    return text + "    }\n";
}

std::string ShowVersion(const TracedValue& value) {
    const auto* const version = value.Behind<CK_VERSION>();
    // Stands in both fields for a null pointer. As it is an int, the whole choice becomes an int,
    // and the byte is written as a number.
    constexpr int kNone = 255;
    return ShowAddress(value) + RecordText(5)
                                    .Field("major", version != nullptr ? version->major : kNone)
                                    .Field("minor", version != nullptr ? version->minor : kNone)
                                    .Text();
}

// Writes the address line and, unless the pointer is null, the record below it. It doesn't look at
// rv, so a form whose record counts only after success must check that first, as ShowTokenInfo
// does.
template <typename Record>
std::string ShowRecord(const TracedValue& value) {
    const auto* const record = value.Behind<Record>();
    return ShowAddress(value) + (record != nullptr ? TextOf(*record) : "");
}

std::string ShowTokenInfo(const TracedValue& value) {
    return value.rv == CKR_OK ? ShowRecord<CK_TOKEN_INFO>(value) : ShowAddress(value);
}

// The first attribute, without its value.
std::string ShowTemplate(const TracedValue& value) {
    // An empty template may come with any pointer, so it isn't followed, and the line shows 0x0
    // instead of it.
    return value.values[1] != 0 ? ShowRecord<CK_ATTRIBUTE>(value) : Line(value, Address{nullptr});
}

std::string ShowReadTemplate(const TracedValue& value) {
    // Here the count is behind a pointer, as the call changes it; so the same form can't serve
    // both kinds of template.
    const auto* const count = value.Behind<CK_ULONG>(1);
    return count != nullptr && *count != 0 ? ShowRecord<CK_ATTRIBUTE>(value)
                                           : Line(value, Address{nullptr});
}

// What both sides of a call begin with: the program, the function and an arrow.
std::string Side(const TracedCall& call, const char* arrow, TraceForm::Lines TraceForm::*time) {
    std::ostringstream text;
    SCU::logprocess(text) << "\n" << call.text.function << arrow << "\n(\n";
    return text.str() + ArgumentLines(call, time, "    ") + ")";
}

// Messages have the form "NAME - explanation", of which only the name is kept. One without " - "
// counts as unknown, and the top bit of rv then decides the text.
std::string NameOfResult(CK_RV rv) {
    const std::string_view message = TraceText::GetCryptokiErrorMsg(rv);
    const std::size_t end = message.find(" - ");
    const std::string name(message.substr(0, end));
    // NameOr may give back a pointer into the local name; that holds because the returned
    // std::string copies it before the local one ends.
    return NameOr(end != std::string_view::npos ? name.c_str() : nullptr, rv, "CKR_VENDOR_DEFINED",
                  "return not defined!");
}

} // namespace

namespace trace_form {

// In each pair the first function is for entry and the second for exit; a null one stands for no
// text at that time. The extern declarations in the header make these constants visible to other
// files, which a const at this level otherwise isn't.
const TraceForm Hidden{nullptr, nullptr};
const TraceForm Number{ShowNumber, nullptr};
const TraceForm NumberAgain{ShowNumber, ShowNumber};
const TraceForm Handle{ShowHandle, nullptr};
const TraceForm Bool{ShowBool, nullptr};
const TraceForm User{ShowUser, nullptr};
const TraceForm MechanismType{ShowMechanismType, nullptr};
const TraceForm Label{ShowLabel, nullptr};

// From here on Address means this form and no longer the struct, so the struct can't be used by
// its bare name in this namespace.
const TraceForm Address{ShowAddress, nullptr};
const TraceForm AddressAgain{ShowAddress, ShowAddress};
const TraceForm NumberAt{ShowNumberAt, ShowNumberAt};
const TraceForm HandleAt{ShowHandleAt, ShowHandleAt};

const TraceForm Data{ShowData, nullptr};
// At entry the buffer holds nothing of this call yet, so an output begins with its address and
// shows its contents at exit only.
const TraceForm Output{ShowAddress, ShowOutput};
const TraceForm Mechanism{ShowRecord<CK_MECHANISM>, ShowRecord<CK_MECHANISM>};
const TraceForm Template{ShowTemplate, ShowTemplate};

const TraceForm VersionOutput{ShowAddress, ShowVersion};
const TraceForm SlotsOutput{ShowAddress, ShowSlots};
const TraceForm CountOutput{ShowAddress, ShowNumberAt};
const TraceForm SlotInfoOutput{ShowAddress, ShowRecord<CK_SLOT_INFO>};
// The name has no line at entry, and its buffer is read at exit whatever rv is.
const TraceForm SlotNameOutput{nullptr, ShowText<15>};
const TraceForm TokenInfoOutput{ShowAddress, ShowTokenInfo};
const TraceForm TokenNameOutput{nullptr, ShowText<1>};
const TraceForm DeviceStatusOutput{ShowAddress, ShowRecord<DEVICE_STATUS>};
const TraceForm DeviceErrorOutput{ShowAddress, ShowDeviceError};
const TraceForm MechanismsOutput{ShowAddress, ShowMechanisms};
const TraceForm MechanismInfoOutput{ShowAddress, ShowRecord<CK_MECHANISM_INFO>};

const TraceForm FoundObject{ShowFoundAt, ShowFoundAt};
const TraceForm ObjectClass{ShowObjectClass, ShowObjectClass};
const TraceForm Privacy{ShowPrivacy, ShowPrivacy};
const TraceForm TemplateOutput{ShowAddress, ShowReadTemplate};

} // namespace trace_form

// Must run before the work, because the call may change what the pointers lead to.
std::string EntryText(const TracedCall& call) {
    return Side(call, " -->", &TraceForm::entry);
}

// Needs the rv that Traced has put into the call, both for the last line and for the forms that
// read outputs. The caller's buffers are read here, so they must still exist.
std::string ExitText(const TracedCall& call, const SCU::PerfCounter& time) {
    std::ostringstream text;
    text << Side(call, " <--", &TraceForm::exit) << "\n(" << time << " ms) rv = 0x"
         << HexNumber{call.rv} << " (" << NameOfResult(call.rv) << ")\n";
    return text.str();
}

} // namespace TokenIAS
