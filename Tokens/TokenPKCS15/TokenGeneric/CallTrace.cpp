/*
 * Turns one call of the module into two blocks of log text, one before it runs and one after.
 * WriteEntry and WriteExit both go through Side, which gathers the lines of the arguments from the
 * forms in trace_form; a form is a pair of functions, for the two times. Such a function gets its
 * argument as a TracedValue and reaches the neighbouring ones by distance, because the length of a
 * buffer is an argument of its own. Secret content goes through Secret or is replaced by
 * asterisks, other content through Bytes. WriteExit also keeps a running total of the time, so
 * calls have to be traced in turn.
 */
#include "TokenPKCS15/TokenGeneric/CallTrace.h"

#include "Platform/format_text.h"
#include "Platform/program.h"
#include "TokenPKCS15/TokenGeneric/TokText.h"
#include "TraceText/TraceText.h"

#include <exception>

using VC::FormatText;

namespace {

// ---- Parts of lines ----

std::string Line(const TracedValue& value, const std::string& text) {
    return value.label + text + "\n";
}

std::string AddressOf(const TracedValue& value) {
    return FormatText("%p", value.Behind<void>());
}

// An address, with what is there.
std::string At(const TracedValue& value, const std::string& text) {
    return Line(value, AddressOf(value) + " (" + text + ")");
}

std::string Block(const TracedValue& value, const std::string& text) {
    return Line(value, AddressOf(value) + "\n" + text);
}

// The number is printed as a signed one, so CK_UNAVAILABLE_INFORMATION, which has all bits set,
// appears as -1.
std::string Decimal(CK_ULONG number) {
    return FormatText("%ld", number);
}

const char* BoolText(bool value) {
    return value ? "TRUE" : "FALSE";
}

// The distance counts arguments from this one: 0 is this pointer itself, 1 the argument after it,
// -1 the one before. A null pointer gives 0, so a form that must tell it from a real 0 has to look
// at Number() first, as CountText does.
CK_ULONG NumberBehind(const TracedValue& value, int distance = 0) {
    const auto* const number = value.Behind<CK_ULONG>(distance);
    return number != nullptr ? *number : 0;
}

// A length or a number that a call has written: a failed one may have left it as it was.
CK_ULONG Written(const TracedValue& value, int distance = 1) {
    // After CKR_BUFFER_TOO_SMALL, for example, the length counts as 0, and no byte of the buffer
    // is asked for.
    return value.rv == CKR_OK ? NumberBehind(value, distance) : 0;
}

// Parameters, seeds, random numbers and recovered data go this way and not through Bytes, so that
// get_secret decides what of them reaches the log.
std::string Secret(const TracedValue& value, CK_ULONG length) {
    return TokText::get_secret(value.Behind<void>(), length);
}

std::string Bytes(const TracedValue& value, CK_ULONG length) {
    return TokText::get_value(value.Behind<void>(), length);
}

// ---- Forms ----

std::string ShowNumber(const TracedValue& value) {
    return Line(value, Decimal(value.Number()));
}

std::string ShowBool(const TracedValue& value) {
    return Line(value, BoolText(value.Number() != CK_FALSE));
}

// The argument is the handle itself, so its place among the arguments serves as the pointer that
// get_handle takes. ShowHandleAt passes the argument's value instead, as that is a pointer
// already.
std::string ShowHandle(const TracedValue& value) {
    return Line(value, TokText::get_handle(value.values));
}

std::string ShowUser(const TracedValue& value) {
    return Line(value, TokText::get_user_type(value.Number()));
}

// The single type is passed as a list of one, whose only element is the argument itself.
std::string ShowMechanismType(const TracedValue& value) {
    return Line(value, TokText::get_mechanism_list(value.values, 1));
}

std::string ShowAddress(const TracedValue& value) {
    return Line(value, AddressOf(value));
}

// The PIN isn't read at all, and the fixed number of asterisks doesn't tell its length either.
std::string ShowPin(const TracedValue& value) {
    return At(value, "***");
}

std::string ShowNumberAt(const TracedValue& value) {
    return At(value, Decimal(NumberBehind(value)));
}

std::string ShowHandleAt(const TracedValue& value) {
    return At(value, TokText::get_handle(value.Behind<CK_OBJECT_HANDLE>()));
}

// The renderer is a template argument, so that each instance is a plain function that fits into a
// TraceForm. It gets the pointer whatever the call returned, also a null one, which it must
// therefore accept.
template <typename Record, std::string (*render)(const Record*)>
std::string ShowRecord(const TracedValue& value) {
    return Block(value, render(value.Behind<Record>()));
}

// After a failed call the renderer gets null in place of the record, whose fields needn't have
// been filled.
template <typename Record, std::string (*render)(const Record*)>
std::string ShowResult(const TracedValue& value) {
    return At(value, render(value.rv == CKR_OK ? value.Behind<Record>() : nullptr));
}

// The count is the next argument itself. In the forms for listed and read attributes that argument
// is a pointer to the count.
std::string ShowTemplate(const TracedValue& value) {
    return Block(value, TokText::get_template(value.Behind<CK_ATTRIBUTE>(), value.values[1]));
}

std::string ShowData(const TracedValue& value) {
    return At(value, Bytes(value, value.values[1]));
}

std::string ShowSecretData(const TracedValue& value) {
    return Line(value, AddressOf(value) + " " + Secret(value, value.values[1]));
}

// The argument behind an output buffer points to the length, which is read only after the call has
// set it. For input, as in ShowData, that argument is the length itself.
std::string ShowOutput(const TracedValue& value) {
    return At(value, Bytes(value, Written(value)));
}

std::string ShowSecretOutput(const TracedValue& value) {
    return At(value, Secret(value, Written(value)));
}

// ---- Forms of single functions ----

std::string ShowSlotsBuffer(const TracedValue& value) {
    return At(value, value.Number() != 0 ? "EMPTY" : "ALLOCATED");
}

std::string ShowSlots(const TracedValue& value) {
    const auto* const slots = value.Behind<CK_SLOT_ID>();
    return Line(value,
                AddressOf(value) + ", {" + TokText::get_ID_list(slots, Written(value)) + "}");
}

// The name is cut off at the longest length, which the forms below set for slots and tokens. After
// a failure the brackets stay empty, without a look at the buffer.
template <std::size_t longest>
std::string ShowName(const TracedValue& value) {
    return At(value, value.rv == CKR_OK ? TraceText::get_text(value.Behind<void>(), longest) : "");
}

// The distance is 0 because the number is behind this very argument and not behind the next one.
// The line has a label of its own in place of value.label.
std::string ShowDeviceError(const TracedValue& value) {
    return FormatText("   pulDeviceError      = %p (%ld)\n", value.Behind<void>(),
                      Written(value, 0));
}

std::string ShowMechanisms(const TracedValue& value) {
    // The next argument is the pointer to the count. When it is null nobody can tell how many
    // entries the list has, so the list isn't read.
    if (value.values[1] == 0)
        return At(value, "EMPTY");
    const auto* const list = value.Behind<CK_MECHANISM_TYPE>();
    return At(value, TokText::get_mechanism_list(list, Written(value)));
}

std::string ShowMechanismCount(const TracedValue& value) {
    return Line(value, value.Number() != 0 ? Decimal(NumberBehind(value)) : "NULL_PTR");
}

// The length is the buffer's one, of which the call needn't have filled anything.
std::string ShowErrorText(const TracedValue& value) {
    return At(value, value.Number() != 0 ? "" : "NULL_PTR");
}

std::string ShowErrorLength(const TracedValue& value) {
    return Line(value, AddressOf(value) + " " + Decimal(NumberBehind(value)));
}

std::string ShowParameterLength(const TracedValue& value) {
    return Line(value, "(" + Decimal(value.Number()) + ")");
}

std::string ShowParameter(const TracedValue& value) {
    // The length stands before the parameter, hence -1, and is passed by value.
    // ShowParameterOutput looks at the same place, but finds a pointer there and uses the length
    // only after CKR_OK.
    return At(value, Secret(value, value.values[-1]));
}

std::string ShowParameterOutput(const TracedValue& value) {
    return At(value, Secret(value, Written(value, -1)));
}

std::string ShowSoPin(const TracedValue& value) {
    return Line(value, AddressOf(value) + "(********)");
}

// A token label in PKCS#11 is padded and has no terminator, so the fixed length of 32 has to bound
// the reading.
std::string ShowLabel(const TracedValue& value) {
    const auto* const label = value.Behind<CK_UTF8CHAR>();
    return Line(value,
                "'" + (label != nullptr ? TraceText::get_text(label, 32) : "NULL_PTR") + "'");
}

std::string ShowObjectClass(const TracedValue& value) {
    return At(value, TokText::get_object_class(value.Behind<CK_OBJECT_CLASS>()));
}

// Only CK_TRUE itself is shown as TRUE here, while ShowBool shows every value but CK_FALSE that
// way.
std::string ShowPrivacy(const TracedValue& value) {
    const auto* const isPrivate = value.Behind<CK_BBOOL>();
    return At(value, isPrivate == nullptr ? "NULL_PTR" : BoolText(*isPrivate == CK_TRUE));
}

std::string Attributes(const TracedValue& value, CK_ULONG count, bool hasValues) {
    return TokText::get_template(value.Behind<CK_ATTRIBUTE>(), count, hasValues);
}

// The caller has set the count, but the call has yet to fill in the values, so they are left out.
std::string ShowWantedAttributes(const TracedValue& value) {
    return Block(value, Attributes(value, NumberBehind(value, 1), false));
}

// At exit these lines have a fixed label in place of value.label, so the forms that use it fit
// only an argument of that name.
std::string AttributesOutput(const TracedValue& value, const std::string& text) {
    return "   pTemplate      = " + AddressOf(value) + "\n" + text + "\n";
}

// Here the call itself delivers the count, so after a failure it is taken as 0 and no attribute is
// shown.
std::string ShowListedAttributes(const TracedValue& value) {
    return AttributesOutput(value, Attributes(value, Written(value), false));
}

// Here the caller has set the count, so it is used even after a failure: a failed read of 3
// attributes still shows 3, without their values.
std::string ShowReadAttributes(const TracedValue& value) {
    return AttributesOutput(value, Attributes(value, NumberBehind(value, 1), value.rv == CKR_OK));
}

std::string CountText(const TracedValue& value) {
    return value.Number() != 0 ? Decimal(NumberBehind(value)) : "NULL_PTR";
}

std::string ShowAttributeCount(const TracedValue& value) {
    return At(value, CountText(value));
}

std::string ShowAttributeCountOutput(const TracedValue& value) {
    return "   pulCount          = " + AddressOf(value) + " (" + CountText(value) + ")\n";
}

// There is nothing in the buffer yet.
std::string ShowRecoveredData(const TracedValue& value) {
    return Line(value, AddressOf(value) + " " + Secret(value, NumberBehind(value, 1)));
}

std::string ShowEncryptedData(const TracedValue& value) {
    return Line(value, AddressOf(value) + " " + Bytes(value, value.values[1]));
}

std::string ShowEncryptedOutput(const TracedValue& value) {
    return Line(value, AddressOf(value) + " '" + Bytes(value, Written(value)) + "'");
}

std::string ShowSeed(const TracedValue& value) {
    return At(value, Secret(value, value.values[1]));
}

std::string ShowRandom(const TracedValue& value) {
    // The length is passed by value and says nothing about success. Without the look at the result
    // code, a failed call would have bytes logged that it never wrote.
    return At(value, Secret(value, value.rv == CKR_OK ? value.values[1] : 0));
}

// ---- Whole texts ----

double dTotalTime = 0; // milliseconds of all traced calls

// The pointer to member selects which half of each form ArgumentLines uses, so entry and exit
// share this code. When no argument has a line at that time, withoutLines fills the braces, as for
// a call that has only input when it returns.
std::string Side(const TracedCall& call, TraceForm::Lines TraceForm::*time, const char* arrow,
                 const char* withoutLines) {
    const std::string lines = ArgumentLines(call, time, "   ");
    return "\n[" + std::string(call.text.function) + "@" + VC::ProgramPath() + "]\n{" + arrow +
           "\n" + (lines.empty() ? withoutLines : lines) + "}\n";
}

// The total must already include this call. After 300 ms in earlier calls, one of 120 ms is marked
// as an alarm and the total reads 420; one of exactly 100 ms isn't marked.
std::string TimeText(double elapsed) {
    constexpr double kSlow = 100;
    return FormatText("\n%s Command execution time %f\n   Total commands execution time:%f\n",
                      elapsed > kSlow ? "======= ALARM:" : "  ", elapsed, dTotalTime);
}

} // namespace

namespace trace_form {

// In each pair the function for the entry comes first, then the one for the exit, and null leaves
// the argument out at that time. The extern declarations in the header make these visible
// elsewhere; a const at namespace scope would otherwise belong to this file alone.
const TraceForm Number{ShowNumber, nullptr};
const TraceForm NumberAgain{ShowNumber, ShowNumber};
const TraceForm Bool{ShowBool, nullptr};
const TraceForm BoolAgain{ShowBool, ShowBool};
const TraceForm Handle{ShowHandle, nullptr};
const TraceForm User{ShowUser, nullptr};
const TraceForm MechanismType{ShowMechanismType, nullptr};
const TraceForm Pin{ShowPin, nullptr};
const TraceForm NumberAt{ShowNumberAt, ShowNumberAt};
const TraceForm HandleAt{ShowHandleAt, ShowHandleAt};
const TraceForm Mechanism{ShowRecord<CK_MECHANISM, TokText::get_mechanism>, nullptr};
const TraceForm Template{ShowTemplate, nullptr};
const TraceForm Data{ShowData, nullptr};
const TraceForm SecretData{ShowSecretData, nullptr};
// At entry just the address is shown, as the content of the buffer has no meaning before the call
// has filled it.
const TraceForm Output{ShowAddress, ShowOutput};
const TraceForm SecretOutput{ShowAddress, ShowSecretOutput};

const TraceForm VersionOutput{ShowAddress, ShowResult<CK_VERSION, TokText::get_version>};
const TraceForm SlotsOutput{ShowSlotsBuffer, ShowSlots};
const TraceForm CountOutput{nullptr, ShowNumberAt};
const TraceForm SlotInfoOutput{ShowAddress, ShowRecord<CK_SLOT_INFO, TokText::get_slot_info>};
const TraceForm SlotNameOutput{ShowAddress, ShowName<20>};
const TraceForm TokenInfoOutput{ShowAddress, ShowRecord<CK_TOKEN_INFO, TokText::get_token_info>};
const TraceForm TokenNameOutput{ShowAddress, ShowName<48>};
const TraceForm DeviceStatusOutput{ShowAddress,
                                   ShowRecord<DEVICE_STATUS, TokText::get_device_status>};
const TraceForm DeviceErrorOutput{ShowAddress, ShowDeviceError};
const TraceForm MechanismsOutput{ShowAddress, ShowMechanisms};
const TraceForm MechanismCountOutput{ShowAddress, ShowMechanismCount};
const TraceForm MechanismInfoOutput{ShowAddress,
                                    ShowResult<CK_MECHANISM_INFO, TokText::get_mechanism_info>};

const TraceForm ErrorCode{ShowNumberAt, nullptr};
const TraceForm ErrorTextOutput{ShowAddress, ShowErrorText};
const TraceForm ErrorLengthOutput{ShowAddress, ShowErrorLength};
const TraceForm ParameterLength{ShowParameterLength, nullptr};
const TraceForm Parameter{ShowAddress, ShowParameter};
const TraceForm ParameterOutput{ShowAddress, ShowParameterOutput};
const TraceForm SoPin{ShowSoPin, nullptr};
const TraceForm Label{ShowLabel, nullptr};
const TraceForm ObjectClass{ShowObjectClass, ShowObjectClass};
const TraceForm Privacy{ShowPrivacy, ShowPrivacy};
const TraceForm ListedAttributes{ShowWantedAttributes, ShowListedAttributes};
const TraceForm ReadAttributes{ShowWantedAttributes, ShowReadAttributes};
const TraceForm AttributeCount{ShowAttributeCount, ShowAttributeCountOutput};
const TraceForm RecoveredData{ShowRecoveredData, nullptr};
const TraceForm RecoveredLength{ShowNumberAt, nullptr};
const TraceForm EncryptedData{ShowEncryptedData, nullptr};
const TraceForm EncryptedOutput{ShowAddress, ShowEncryptedOutput};
const TraceForm Seed{ShowSeed, nullptr};
const TraceForm RandomOutput{ShowAddress, ShowRandom};

} // namespace trace_form

// The try covers the whole function, so a std::exception from building or writing the text doesn't
// keep the traced call from being made. An exception of another kind would end the program because
// of noexcept, so the forms mustn't throw one.
void WriteEntry(const TracedCall& call) noexcept try {
    WriteLog(TOK_HERE, VEX_LOG_INFO, Side(call, &TraceForm::entry, "-->", "   NO PARAMETER\n"));
} catch (const std::exception&) {
    WriteLog(TOK_HERE, VEX_LOG_CRITICAL, "Memory allocation Error for log generation");
}

void WriteExit(const TracedCall& call, const SCU::PerfCounter& time) noexcept try {
    // The clock is read first, so that building the text doesn't count as time of the call.
    const double elapsed = time.Query();
    // This comes before TimeText reads the total. A plain double will do since calls are traced in
    // turn. A call that throws doesn't get here, so its time isn't in the sum.
    dTotalTime += elapsed;
    const bool isGood = call.rv == CKR_OK;
    // Any result but CKR_OK raises the level and gets a mark: CKR_DEVICE_REMOVED is written as ##
    // RV = 0x00000032, followed by its name.
    WriteLog(TOK_HERE, isGood ? VEX_LOG_INFO : VEX_LOG_CRITICAL,
             Side(call, &TraceForm::exit, "<--", "   NO OUTPUT\n") +
                 FormatText(" %s RV = 0x%08lX (%s)", isGood ? "  " : "##", call.rv,
                            CK_RV_TOSTRING(call.rv)) +
                 TimeText(elapsed));
} catch (const std::exception&) {
}
