/*
 * Gives elements typed meaning: constructors check tag and form, setters turn C++ values into
 * contents, and getters turn them back. Contents are always replaced through Data(), which marks
 * the element as modified. Structures hold a table of members filled by Define(); Decode() copies
 * values from the child elements into that table, and Encode() clears the element and rebuilds it
 * from the table. Setting a member therefore doesn't show in the encoding until Encode() is
 * called, and members have to be defined before either step.
 */
#include "CoreLib/DerUniversal.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <strings.h>

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"

namespace VC {

namespace {

constexpr unsigned char kTrue[] = {1, 1, 0xFF};
constexpr unsigned char kFalse[] = {1, 1, 0};
constexpr unsigned char kZero[] = {2, 1, 0};
const DerConstant<CBoolean> kTrueElement(kTrue);
const DerConstant<CBoolean> kFalseElement(kFalse);
const DerConstant<CInteger> kZeroElement(kZero);

// Contents can be empty even after a constructor's check, for instance after Clear(), so getters
// pass through here before they index.
ByteVectorBase NotEmpty(const ByteVectorBase& contents) {
    if (contents.empty())
        throw CardFrameworkException(ExcBEREmptyOctet);
    return contents;
}

void CheckParameter(bool valid) {
    if (!valid)
        throw CardFrameworkException(ExcIllegalParameter);
}

bool AreDigits(std::string_view text) {
    return text.find_first_not_of("0123456789") == text.npos;
}

// Takes the next word off the text; false when it isn't a number.
bool TakeNumber(std::string_view& text, unsigned long& number) {
    // With nothing but spaces left the search gives npos; min() turns that into the remaining
    // size, so the text becomes empty.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const std::string_view word = text.substr(0, text.find(' '));
    text.remove_prefix(word.size());
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    if (error == std::errc::result_out_of_range)
        throw CardFrameworkException(ExcBERDataOverflow);
    // The whole word has to be used up: "12a" stops at the a and is refused, as is an empty word.
    return error == std::errc() && end == word.data() + word.size();
}

void AppendSubIdentifier(ByteVector& contents, unsigned long number) {
    for (int shift = 63; shift > 0; shift -= 7) {
        // Leading groups that are zero are skipped, but once a higher bit is set all lower groups
        // are written, zero or not. 300 becomes 82 2C, and 0 is the single byte 00.
        if (number >> shift != 0)
            contents.Append(static_cast<unsigned char>(0x80 | number >> shift));
    }
    contents.Append(static_cast<unsigned char>(number & 0x7F));
}

} // namespace

const CBoolean& CBoolean::IsTrue = kTrueElement.element;
const CBoolean& CBoolean::IsFalse = kFalseElement.element;
const CInteger& CInteger::IsZero = kZeroElement.element;

CBoolean::CBoolean(bool b) : CDerOctet(b ? IsTrue : IsFalse) {}

CBoolean::CBoolean(const CDerOctet& o) : CDerOctet(o) {
    Require(false, Asn1::Boolean.number);
    if (Contents().size() != 1)
        throw CardFrameworkException(ExcFormatDecodingError);
}

CBoolean& CBoolean::operator=(bool b) {
    // Replaces the contents only, so a tag given to the element stays.
    Data((b ? IsTrue : IsFalse).Contents());
    return *this;
}

CBoolean::operator bool() const {
    // Any value but zero counts as true, as BER allows, though this class itself writes FF.
    return NotEmpty(Contents())[0] != 0;
}

CInteger::CInteger(int v) : CDerOctet(TagClass::Universal, false, Asn1::Integer.number) {
    *this = v;
}

CInteger::CInteger(const CDerOctet& o) : CDerOctet(o) {
    Require(false, Asn1::Integer.number, Asn1::Enumerated.number);
    if (Contents().empty())
        throw CardFrameworkException(ExcFormatDecodingError);
    // A universal element keeps its tag, so an ENUMERATED stays one and its bytes are written back
    // as read. Other tags were implicit and become INTEGER.
    if (Class() != TagClass::Universal)
        Tag(TagClass::Universal, Asn1::Integer.number);
}

CInteger& CInteger::operator=(int v) {
    // The four bytes are big-endian two's complement, and Value() shortens them: 128 becomes 00 80
    // and -1 becomes FF.
    const auto bits = static_cast<std::uint32_t>(v);
    const unsigned char bytes[] = {
        static_cast<unsigned char>(bits >> 24), static_cast<unsigned char>(bits >> 16),
        static_cast<unsigned char>(bits >> 8), static_cast<unsigned char>(bits)};
    Value(ByteVectorBase(bytes, sizeof bytes));
    return *this;
}

CInteger::operator int() const {
    const ByteVectorBase number = NotEmpty(Contents());
    // Counts bytes, not significance: five bytes are refused even if the first are mere padding.
    if (number.size() > 4)
        throw CardFrameworkException(ExcBERDataOverflow);
    // Starting with all ones extends the sign of a negative number: FF 7F gives FFFFFF7F, which is
    // -129.
    std::uint32_t bits = number[0] < 0x80 ? 0 : ~0U;
    for (int i = 0; i < number.size(); ++i)
        bits = bits << 8 | number[i];
    return static_cast<int>(bits);
}

void CInteger::Value(const ByteVectorBase& number) {
    CheckParameter(!number.empty());
    const auto isRedundant = [&number](int i) {
        // A leading byte can go if it only repeats the sign bit of the next one. In 00 00 80 the
        // first zero goes, but the second stays, or the number would turn negative.
        return number[i] == (number[i + 1] < 0x80 ? 0 : 0xFF);
    };
    int start = 0;
    // Stops before the last byte, so one byte always remains and number[i + 1] exists.
    while (start < number.size() - 1 && isRedundant(start))
        ++start;
    Data(ByteVectorBase(start, number));
}

ByteVector CInteger::Value() const {
    return NotEmpty(Contents());
}

void CInteger::UnsignedValue(const ByteVectorBase& magnitude) {
    CheckParameter(!magnitude.empty());
    ByteVector number(magnitude);
    // The zero in front makes the number positive whatever its top bit is; Value() removes it
    // again when it isn't needed. 80 ends up as 00 80, 7F as 7F.
    number.insert(0, 0);
    Value(number);
}

ByteVector CInteger::UnsignedValue() const {
    const ByteVectorBase number = NotEmpty(Contents());
    // Takes off the zero that only kept the sign positive: 00 80 gives 80. A single 00 is the
    // number zero and stays.
    return ByteVectorBase(number.size() > 1 && number[0] == 0 ? 1 : 0, number);
}

CEnum::CEnum(int v) : CInteger(v) {
    Tag(TagClass::Universal, Asn1::Enumerated.number);
}

CEnum::CEnum(const CDerOctet& o) : CInteger(o) {
    // CInteger accepts both types and may have made this an INTEGER, so the tag is set again in
    // any case.
    Tag(TagClass::Universal, Asn1::Enumerated.number);
}

CBitString::CBitString() : CDerOctet(TagClass::Universal, false, Asn1::BitString.number) {
    // Even an empty bit string needs its first byte, the count of unused bits; without it the
    // getters would throw.
    Value(ByteVectorBase());
}

CBitString::CBitString(const CDerOctet& o) : CDerOctet(o) {
    Require(false, Asn1::BitString.number);
    // The first byte counts the unused bits in the last one, so more than 7 makes no sense.
    if (Contents().empty() || UnusedBits() > 7)
        throw CardFrameworkException(ExcFormatDecodingError);
    Tag(TagClass::Universal, Asn1::BitString.number);
}

int CBitString::UnusedBits() const {
    return NotEmpty(Contents())[0];
}

ByteVector CBitString::Value() const {
    return ByteVectorBase(1, NotEmpty(Contents()));
}

void CBitString::Value(const ByteVectorBase& bits) {
    // Trailing zero bits are dropped, the DER form for strings of named bits. Value() can thus
    // return fewer bytes than were set: A0 00 comes back as A0.
    int size = bits.size();
    while (size > 0 && bits[size - 1] == 0)
        --size;
    ByteVector contents(ByteVectorBase(bits.begin(), size));
    // The lowest set bit of the last byte tells how many bits below it are unused. For A0 ffs()
    // gives 6, so the contents are 05 A0.
    contents.insert(0, static_cast<unsigned char>(size > 0 ? ffs(bits[size - 1]) - 1 : 0));
    Data(contents);
}

bool CBitString::IsSet(int n) const {
    CheckParameter(n >= 0);
    const ByteVectorBase contents = NotEmpty(Contents());
    // Bit 0 is the top bit of the first byte after the count. Bit 9 is tested with mask 40 in
    // contents[2]. Bits beyond the end count as not set.
    return n / 8 < contents.size() - 1 && (contents[1 + n / 8] & 0x80 >> n % 8) != 0;
}

void CBitString::Set(int n, bool on) {
    // IsSet() also refuses a negative n. Leaving here when nothing would change keeps the element
    // unmodified.
    if (IsSet(n) == on)
        return;
    ByteVector bits = Value();
    bits[n / 8] ^= static_cast<unsigned char>(0x80 >> n % 8);
    Value(bits);
}

CObjectIdentifier::CObjectIdentifier()
    : CDerOctet(TagClass::Universal, false, Asn1::ObjectIdentifier.number) {}

CObjectIdentifier::CObjectIdentifier(const std::string& text) : CObjectIdentifier() {
    *this = text;
}

CObjectIdentifier::CObjectIdentifier(const CDerOctet& o) : CDerOctet(o) {
    Require(false, Asn1::ObjectIdentifier.number);
    Tag(TagClass::Universal, Asn1::ObjectIdentifier.number);
}

CObjectIdentifier& CObjectIdentifier::operator=(const std::string& text) {
    std::string_view rest = text;
    unsigned long root;
    unsigned long number;
    // The numbers are separated by spaces. Below root 2 the second number must be under 40,
    // because both are packed into one as 40 * root + number and couldn't be told apart otherwise.
    if (!TakeNumber(rest, root) || root > 2 || !TakeNumber(rest, number) ||
        (root < 2 && number > 39))
        throw CardFrameworkException(ExcBERIllegalObjectIdentifier);
    // Keeps the packed number within 32 bits, the limit for reading it back.
    if (number > UINT32_MAX - 40 * root)
        throw CardFrameworkException(ExcBERDataOverflow);

    ByteVector contents = ByteVector::WithRoom(32);
    // "1 2 840" gives 2A for the first two numbers (40 + 2) and 86 48 for 840. Data() is called
    // only at the end, so a number that is too large leaves the old identifier in place.
    AppendSubIdentifier(contents, 40 * root + number);
    while (TakeNumber(rest, number))
        AppendSubIdentifier(contents, number);
    Data(contents);
    return *this;
}

CObjectIdentifier::operator std::string() const {
    const ByteVectorBase contents = NotEmpty(Contents());
    // A set top bit means that more bytes follow. Checking the last byte ahead of the loop ensures
    // that no number is left unfinished at its end.
    if ((contents[contents.size() - 1] & 0x80) != 0)
        throw CardFrameworkException(ExcBERUnexpectedEndOfOctet);
    std::string text;
    unsigned long number = 0;
    for (int i = 0; i < contents.size(); ++i) {
        // Tested before seven more bits are taken in, so a number never exceeds 32 bits.
        if (number > 0x1FFFFFF)
            throw CardFrameworkException(ExcBEROIDSubIdentifierOverflow);
        number = number << 7 | (contents[i] & 0x7F);
        if ((contents[i] & 0x80) != 0)
            continue;
        if (text.empty()) {
            // Undoes the packing. 42 is 1 and 2; 120 would divide to 3, but the root is at most 2,
            // so it is 2 and 40.
            const unsigned long root = std::min(number / 40, 2UL);
            text = std::to_string(root);
            number -= 40 * root;
        }
        text += ' ' + std::to_string(number);
        number = 0;
    }
    return text;
}

CTime::CTime(unsigned long tagNumber, const std::string& text)
    : CDerOctet(TagClass::Universal, false, tagNumber) {
    CheckParameter(tagNumber == Asn1::UtcTime.number || tagNumber == Asn1::GeneralizedTime.number);
    Value(text);
}

CTime::CTime(const CDerOctet& o) : CDerOctet(o) {
    Require(false, Asn1::UtcTime.number, Asn1::GeneralizedTime.number);
}

void CTime::Value(const std::string& text) {
    CheckParameter(text.size() == 14 && AreDigits(text));
    // Comparing as text works because all 14 characters are digits with the year in front. UTCTime
    // has two year digits, which cover 1950 to 2049.
    const bool fitsUtcTime = "1950" <= text && text < "2050";
    // Number 0 means that the type is still open: the year picks it here, and once set it stays
    // for later values.
    if (TagNumber() == 0) {
        CheckParameter("1950" <= text);
        Tag(Class(), fitsUtcTime ? Asn1::UtcTime.number : Asn1::GeneralizedTime.number);
    }
    if (TagNumber() == Asn1::GeneralizedTime.number)
        return Data(AsByteVector(text + 'Z'));
    if (TagNumber() != Asn1::UtcTime.number)
        throw CardFrameworkException(ExcBERInconsistentOperation);
    CheckParameter(fitsUtcTime);
    // Drops the century: 20310405060708 is stored as 310405060708Z.
    Data(AsByteVector(text.substr(2) + 'Z'));
}

std::string CTime::Value() const {
    const bool isUtcTime = TagNumber() == Asn1::UtcTime.number;
    if (!isUtcTime && TagNumber() != Asn1::GeneralizedTime.number)
        throw CardFrameworkException(ExcBERInconsistentOperation);
    const std::size_t digits = isUtcTime ? 12 : 14;
    // Whatever follows the seconds, such as a fraction or a zone, is cut off and has no effect. A
    // time without seconds is too short and is refused below.
    const std::string text = AsString(Contents()).substr(0, digits);
    if (text.size() < digits)
        throw CardFrameworkException(ExcBERInconsistentDataLength);
    if (!AreDigits(text))
        throw CardFrameworkException(ExcFormatDecodingError);
    if (!isUtcTime)
        return text;
    // The reverse of the range in the setter: "49" becomes 2049 and "50" becomes 1950.
    return (text < "50" ? "20" : "19") + text;
}

CGeneralizedTime::CGeneralizedTime()
    : CDerOctet(TagClass::Universal, false, Asn1::GeneralizedTime.number) {}

CGeneralizedTime::CGeneralizedTime(const std::string& text) : CGeneralizedTime() {
    Value(text);
}

CGeneralizedTime::CGeneralizedTime(const CDerOctet& o) : CDerOctet(o) {
    Require(false, Asn1::GeneralizedTime.number);
    if (Class() != TagClass::Universal)
        Tag(TagClass::Universal, Asn1::GeneralizedTime.number);
}

void CGeneralizedTime::Value(const std::string& text) {
    // Fifteen characters are 14 for date and time plus the Z. Only length and ending are checked,
    // and the text is stored as it is, so a fraction is kept.
    CheckParameter(text.size() >= 15 && text.back() == 'Z');
    Data(AsByteVector(text));
}

std::string CGeneralizedTime::Value() const {
    return AsString(Contents());
}

CGeneralizedTime& CGeneralizedTime::Now(bool withMilliseconds) {
    using namespace std::chrono;
    // Seconds and fraction come from this one reading of the clock; two readings could fall into
    // different seconds.
    const auto now = time_point_cast<milliseconds>(system_clock::now());
    const std::time_t seconds = system_clock::to_time_t(now);
    std::tm utc = {};
    gmtime_r(&seconds, &utc);
    char text[32];
    std::strftime(text, sizeof text, "%Y%m%d%H%M%S", &utc);
    std::string fraction;
    if (withMilliseconds)
        fraction = '.' + std::to_string(1000 + now.time_since_epoch().count() % 1000).substr(1);
    Value(text + fraction + 'Z');
    return *this;
}

CExplicitTag::CExplicitTag(TagClass c, unsigned long number, const CDerOctet& inner)
    : CDerOctet(c, true, number) {
    InsertLast(inner);
}

CExplicitTag::CExplicitTag(const CDerOctet& o) : CDerOctet(o) {
    if (!Constructed())
        throw CardFrameworkException(ExcFormatDecodingError);
    // Called for its check alone: it throws unless there is exactly one readable element inside.
    Value();
}

CDerOctet& CExplicitTag::Value() const {
    const std::vector<CDerOctet*> elements = SubOctetList();
    if (elements.size() != 1)
        throw CardFrameworkException(ExcFormatDecodingError);
    // The element still belongs to this one, so changing it changes this encoding, and it is gone
    // once this one is replaced or cleared.
    return *elements.front();
}

CSequenceOf::CSequenceOf() : CDerOctet(TagClass::Universal, true, Asn1::Sequence.number) {}

CSequenceOf::CSequenceOf(const CDerOctet& o) : CDerOctet(o) {
    Require(true, Asn1::Sequence.number);
    // An element read under an implicit tag becomes an ordinary SEQUENCE here, so it can be
    // written on its own.
    Tag(TagClass::Universal, Asn1::Sequence.number);
}

CSetOf::CSetOf() : CDerOctet(TagClass::Universal, true, Asn1::Set.number) {}

CSetOf::CSetOf(const CDerOctet& o) : CDerOctet(o) {
    Require(true, Asn1::Set.number);
    Tag(TagClass::Universal, Asn1::Set.number);
}

CStructure::CStructure(unsigned long number) : CDerOctet(TagClass::Universal, true, number) {}

CStructure::CStructure(unsigned long number, const CDerOctet& o) : CDerOctet(o) {
    Require(true, number);
    Tag(TagClass::Universal, number);
}

void CStructure::Define(std::string name, TagClass c, unsigned long number, unsigned long flags,
                        const CDerOctet* defaultValue) {
    // The order of the definitions is the order in which members are read and, in a sequence,
    // written. The default is kept as a pointer and has to outlive the structure. A member holds
    // the null element until it gets a value.
    m_members.push_back({std::move(name), c, number, flags, defaultValue, null});
}

const CDerOctet& CStructure::Member(std::string_view name) const {
    const auto member = std::find_if(m_members.begin(), m_members.end(),
                                     [name](const Template& m) { return m.name == name; });
    // An unknown name is an error, while a known member without a value returns the null element.
    CheckParameter(member != m_members.end());
    return member->value;
}

CDerOctet& CStructure::Member(std::string_view name, const CDerOctet& value) {
    // The cast only takes off the const that the shared lookup added; this overload is called on a
    // structure that may be changed.
    return const_cast<CDerOctet&>(Member(name)) = value;
}

void CStructure::EncodeWith(void (CDerOctet::*insert)(const CDerOctet&)) {
    // Members hold copies of their values, so clearing the child elements doesn't affect them.
    // Pointers from an earlier SubOctetList() end here.
    Clear();
    for (const Template& member : m_members) {
        if (member.IsWritten())
            (this->*insert)(member.Tagged());
    }
}

bool CStructure::Template::Matches(const CDerOctet& element) const {
    return element.Class() == tagClass && element.TagNumber() == number;
}

// Sets the value from an element of the structure, or without one.
void CStructure::Template::Take(const CDerOctet* element) {
    // An explicit wrapper is taken off, so the value is the inner element. An implicit tag stays
    // on it and is dealt with by the constructor of the type it is converted to.
    if (element != nullptr)
        value = (flags & Asn1::Explicit) != 0 ? CExplicitTag(*element).Value() : *element;
    else
        value = defaultValue != nullptr ? *defaultValue : null;
    // A default fills the gap above, so this affects members that have neither an element nor a
    // default and aren't optional.
    if (value == null && (flags & Asn1::Optional) == 0)
        throw CardFrameworkException(ExcBERMandatoryDataMissing);
}

bool CStructure::Template::IsWritten() const {
    if (value != null)
        return defaultValue == nullptr || value != *defaultValue;
    if (defaultValue == nullptr && (flags & Asn1::Optional) == 0)
        throw CardFrameworkException(ExcBERMandatoryDataMissing);
    return false;
}

CDerOctet CStructure::Template::Tagged() const {
    // For the INTEGER 02 01 05 and context tag 0, an implicit tag gives 80 01 05 and an explicit
    // one A0 03 02 01 05. The value is copied first, so the member keeps its own tag.
    if ((flags & Asn1::Implicit) != 0) {
        CDerOctet element(value);
        element.Tag(tagClass, number);
        return element;
    }
    if ((flags & Asn1::Explicit) != 0)
        return CExplicitTag(tagClass, number, value);
    return value;
}

CSequence::CSequence() : CStructure(Asn1::Sequence.number) {}

CSequence::CSequence(const CDerOctet& o) : CStructure(Asn1::Sequence.number, o) {}

void CSequence::Encode() {
    EncodeWith(&CDerOctet::InsertLast);
}

void CSequence::Decode() {
    // Walks members and elements side by side. If the next element doesn't match, the member
    // counts as absent and the element is offered to the following member. With an optional
    // context tag 0 before an INTEGER, 02 01 05 skips the first and fills the second.
    const std::vector<CDerOctet*> elements = SubOctetList();
    auto next = elements.begin();
    // As a member, 00 00 would be an absent one: it could be read but not written again.
    const auto matches = [](const Template& member, const CDerOctet& element) {
        return member.tagClass == TagClass::Any ? element != null : member.Matches(element);
    };
    for (Template& member : m_members) {
        const bool isNext = next != elements.end() && matches(member, **next);
        member.Take(isNext ? *next++ : nullptr);
    }
    // Elements that no member took aren't an error; the count lets Unread() hand them out.
    m_readCount = static_cast<std::size_t>(next - elements.begin());
}

std::vector<CDerOctet*> CSequence::Unread() const {
    std::vector<CDerOctet*> elements = SubOctetList();
    // The structure may have been changed since Decode() and have fewer elements now; min() keeps
    // the erased range inside the list.
    const std::size_t read = std::min(m_readCount, elements.size());
    elements.erase(elements.begin(), elements.begin() + static_cast<std::ptrdiff_t>(read));
    return elements;
}

CSet::CSet() : CStructure(Asn1::Set.number) {}

CSet::CSet(const CDerOctet& o) : CStructure(Asn1::Set.number, o) {}

void CSet::Encode() {
    // Members are sorted by tag as they go in, so the order of their definitions doesn't matter
    // for a SET with distinct tags.
    EncodeWith(&CDerOctet::InsertByTag);
}

void CSet::Decode() {
    const std::vector<CDerOctet*> elements = SubOctetList();
    for (Template& member : m_members) {
        // Elements may come in any order, so each member searches the whole list. The first of
        // several with the same tag wins, and elements no member asks for are passed over.
        const auto found =
            std::find_if(elements.begin(), elements.end(),
                         [&member](const CDerOctet* element) { return member.Matches(*element); });
        member.Take(found != elements.end() ? *found : nullptr);
    }
}

} // namespace VC
