/*
 * Builds the DER records by which a test card describes itself, and sets the card up so that it
 * behaves as they say. The helpers at the top encode single elements, the functions below them
 * join these to records, and PutOn fills the lists up to their file sizes and adds them to the
 * card. Keys travel through this as KeyPair, from which records, certificates and free places for
 * keys are made. What the records say and what the card does are set in separate places from
 * shared constants and flags, so a change to one often needs a change to the other.
 */
#include "CardInformation.h"

#include "Tlv.h"

#include <openssl/objects.h>
#include <openssl/x509.h>

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

namespace test {

namespace {

constexpr std::size_t kFileSize = 1024;
constexpr std::size_t kListSize = 2048; // of keys, certificates or data: others are to be added
constexpr const char* kLastChange = "20240229120000Z";

// ---- DER: an empty member is one that is left out ----

Bytes Sequence(std::initializer_list<Bytes> members) {
    return Encode(0x30, Joined(members));
}

Bytes Octets(const Bytes& bytes) {
    return Encode(0x04, bytes);
}

Bytes Text(const std::string& text, std::uint32_t tag = 0x0c) {
    return Encode(tag, {text.begin(), text.end()});
}

Bytes Time(const std::string& time) {
    return Text(time, 0x18);
}

Bytes Number(std::size_t number, std::uint32_t tag = 0x02) {
    std::size_t width = 1;
    // DER integers have a sign, so the top bit must stay clear: 127 fits one byte, while 128 >> 7
    // is 1 and makes it two, 00 80. Zero still takes one byte.
    while (number >> (8 * width - 1) != 0)
        ++width;
    return Encode(tag, BigEndian(number, width));
}

Bytes Enumerated(std::size_t number) {
    return Number(number, 0x0a);
}

// Bit 0 is the highest bit of the first byte, and the string ends with the highest bit given. {2,
// 8} becomes 07 20 80: seven unused bits at the end, then the two bytes. An empty list gives 07
// 00, a single clear bit.
Bytes Bits(std::initializer_list<unsigned> numbers) {
    unsigned last = 0;
    for (const unsigned bit : numbers)
        last = std::max(last, bit);
    Bytes content(2 + last / 8);
    content[0] = static_cast<std::uint8_t>(7 - last % 8);
    for (const unsigned bit : numbers)
        content[1 + bit / 8] |= static_cast<std::uint8_t>(0x80 >> bit % 8);
    return Encode(0x03, content);
}

template <typename T>
Bytes Der(int (*encode)(const T*, unsigned char**), const T* value) {
    // With a null pointer OpenSSL's i2d functions allocate the buffer themselves. It belongs to
    // the caller, so it is copied and then released with OPENSSL_free.
    unsigned char* der = nullptr;
    const int length = encode(value, &der);
    const Bytes bytes(der, der + length);
    OPENSSL_free(der);
    return bytes;
}

Bytes Identifier(const std::string& numbers) {
    // The 1 makes OpenSSL take dotted numbers alone and no names of objects.
    const std::unique_ptr<ASN1_OBJECT, decltype(&ASN1_OBJECT_free)> object(
        OBJ_txt2obj(numbers.c_str(), 1), ASN1_OBJECT_free);
    return Der(i2d_ASN1_OBJECT, object.get());
}

// Replaces the outer tag and keeps the content, as implicit tagging wants: 30 04 04 02 50 32
// becomes a0 04 04 02 50 32. Encoding the element as it is would wrap it once more.
Bytes WithTag(std::uint32_t tag, Bytes element) {
    return Encode(tag, TakeTlv(element).value);
}

// ---- Numbers of bits ----

struct Flag {
    // The enumerators here and in the next structures are places for Bits, not masks. One inserted
    // in the middle moves those behind it and changes what the records say.
    enum { Private, Modifiable };
};

struct Access {
    enum { Read, Update, Execute, Delete, Attribute, Sign, Decipher = 7, Authenticate = 9 };
};

struct Use {
    enum { Encrypt, Decrypt, Sign, SignRecover, Wrap, Unwrap, Verify, VerifyRecover, Derive };
};

struct KeyAccess {
    enum { Sensitive, Extractable, AlwaysSensitive, NeverExtractable, Local };
};

struct Secret {
    enum {
        Local = 1,
        UnblockDisabled = 3,
        Initialized = 4,
        NeedsPadding = 5,
        Unblocking = 6,
        ExchangesOldPin = 11,
    };
};

struct Operation {
    // Not interchangeable with Use: signing is 1 here and 2 there.
    enum { Sign = 1, Decipher = 5 };
};

// ---- What the records have in common ----

const Bytes kUnblockingPinId = {0xad, 0x00};
// These identifiers link the records. What a key, a PIN or a rule names as its condition has to
// stand as the identifier of a record from Authentication or SignaturePin, or a reader finds
// nothing to ask for.
const Bytes kPinId = {0xad, 0x01};
const Bytes kFingerId = {0xad, 0x02};
const Bytes kAdministratorId = {0xad, 0x03};
const Bytes kSignaturePinId = {0xad, 0x04};
// Links the administrator's record in Authentication to the key in SecretKeys.
const Bytes kAdministratorKeyId = {0xe1};

// A DER null in the place of a condition: nothing has to be proved.
const Bytes kAlways = {0x05, 0x00};
const Bytes kFolder = FromHex("3f005015");
const Bytes kPathOfFolder = Sequence({Octets(kFolder)});
// A path that is there but empty, 30 02 04 00. Octets without bytes still have a tag and a length,
// so this isn't a member left out.
const Bytes kNoPath = Sequence({Octets({})});

// The file's own identifier: the records lie in the same folder.
Bytes IdOf(const std::string& file) {
    // The last four hex digits: "50154404" gives 44 04. A shorter path would make substr throw.
    return Octets(FromHex(file.substr(file.size() - 4)));
}

Bytes PathOf(const std::string& file) {
    return Sequence({IdOf(file)});
}

// Index and length count bytes of the file. For the second half of a shared one both are 2048: 02
// 02 08 00 and 80 02 08 00.
Bytes Window(const std::string& file, std::size_t index, std::size_t length) {
    return Sequence({IdOf(file), Number(index), Number(length, 0x80)});
}

// All but the flags may be missing, so a reader tells the members apart by tag and order: text 0c,
// bits 03, octets 04, number 02, rules 30. Don't reorder them.
Bytes Common(const std::string& label, const Bytes& flags, const Bytes& authId,
             std::initializer_list<Bytes> rules, bool asksEachTime = false) {
    return Sequence({label.empty() ? Bytes() : Text(label), flags,
                     authId.empty() ? Bytes() : Octets(authId), asksEachTime ? Number(1) : Bytes(),
                     rules.size() == 0 ? Bytes() : Sequence(rules)});
}

Bytes Subclass(const Bytes& attributes) {
    return Encode(0xa0, attributes);
}

Bytes Type(const Bytes& attributes) {
    return Encode(0xa1, attributes);
}

// A record of another kind than the usual one of its file.
Bytes Alternative(std::uint8_t choice, std::initializer_list<Bytes> members) {
    // The tag takes the place of 30, so the members aren't wrapped in a sequence as well: choice 0
    // gives a0, choice 2 gives a2.
    return Encode(0xa0 | choice, Joined(members));
}

Bytes Rule(std::initializer_list<unsigned> accesses, const Bytes& condition) {
    return Sequence({Bits(accesses), condition});
}

Bytes ReadByAll() {
    return Rule({Access::Read}, kAlways);
}

// Names the user's PIN even for a key that is used with another one. ProtectKeyFromChanges in
// PutSignatureKeyOn does the same on the card.
Bytes ChangedWithPin() {
    return Rule({Access::Update, Access::Delete}, Octets(kPinId));
}

Bytes UsedWithPin(const Bytes& pinId) {
    return Rule({Access::Execute, Access::Sign, Access::Decipher, Access::Authenticate},
                Octets(pinId));
}

// ---- Keys ----

// Their references are the places in this list, from 1.
constexpr struct {
    unsigned mechanism;
    // A place for Bits in CardInfo; AlgorithmsOf also goes by it to keep deciphering from keys
    // that only sign.
    unsigned operation;
    // Several entries share one, so it can't serve to find an entry.
    const char* identifier;
    // Decides, through CardAlgorithm::Fits, which keys list the entry.
    std::uint8_t cardAlgorithm;
} kAlgorithms[] = {
    {0x0001, Operation::Sign, "1.2.840.113549.1.1.1", 0x02},
    {0x0001, Operation::Decipher, "1.2.840.113549.1.1.1", 0x1a},
    {0x0040, Operation::Sign, "1.2.840.113549.1.1.11", 0x42},
    {0x0043, Operation::Sign, "1.2.840.113549.1.1.10", 0x45},
    {0x0009, Operation::Decipher, "1.2.840.113549.1.1.7", 0x4d},
    {0x1044, Operation::Sign, "1.2.840.10045.4.3.2", 0x44},
    {0x1050, Operation::Decipher, "1.3.132.1.12", 0x0b},
    {0x0006, Operation::Sign, "1.2.840.113549.1.1.5", 0x12},
    {0x0046, Operation::Sign, "1.2.840.113549.1.1.14", 0x32},
    {0x0041, Operation::Sign, "1.2.840.113549.1.1.12", 0x52},
    {0x0042, Operation::Sign, "1.2.840.113549.1.1.13", 0x62},
    {0x000e, Operation::Sign, "1.2.840.113549.1.1.10", 0x15},
    {0x0047, Operation::Sign, "1.2.840.113549.1.1.10", 0x35},
    {0x0044, Operation::Sign, "1.2.840.113549.1.1.10", 0x55},
    {0x0045, Operation::Sign, "1.2.840.113549.1.1.10", 0x65},
    {0x0009, Operation::Decipher, "1.2.840.113549.1.1.7", 0x1d},
    {0x0009, Operation::Decipher, "1.2.840.113549.1.1.7", 0x3d},
    {0x0009, Operation::Decipher, "1.2.840.113549.1.1.7", 0x5d},
    {0x0009, Operation::Decipher, "1.2.840.113549.1.1.7", 0x6d},
    {0x1042, Operation::Sign, "1.2.840.10045.4.1", 0x14},
    {0x1043, Operation::Sign, "1.2.840.10045.4.3.1", 0x34},
    {0x1045, Operation::Sign, "1.2.840.10045.4.3.3", 0x54},
    {0x1046, Operation::Sign, "1.2.840.10045.4.3.4", 0x64},
};

struct KeyPair {
    std::string label;
    // The same in the records of the private key, the public key and the certificate, which is how
    // a reader knows that they belong together.
    Bytes id;
    std::uint8_t reference;
    Key key;
    // The defaults from here on fit a key of the first application that is used with the user's
    // PIN.
    Bytes folder = kFolder;
    bool asksEachTime = false;
    Bytes pinId = kPinId;
    // Changes the read rule in the private key's record; the record of the public key stays
    // readable by all.
    bool hidesPublicHalf = false;

    // Follows from the PIN and isn't set separately. It narrows the uses and the algorithms, and
    // such a key gets no free place in KeyContainers.
    bool OnlySigns() const { return pinId == kSignaturePinId; }
    bool IsRsa() const { return EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA; }
    std::size_t Size() const { return static_cast<std::size_t>(EVP_PKEY_get_bits(key.get())); }
};

using KeyPairs = std::vector<KeyPair>;

// PrivateKeys and PublicKeys write this curve for an EC key without looking at the key, so the
// test keys have to lie on it.
const std::string kCurve = "1.2.840.10045.3.1.7";

KeyPairs OwnKeys(bool asksEachTime) {
    // The EC key keeps the default and doesn't ask each time; PutOn calls DemandPinEachTime for
    // the RSA key alone, to match.
    return {
        {"RSA key", {0x45}, IasCard::kRsaKey, TestRsaKey(), kFolder, asksEachTime},
        {"EC key", {0x46}, IasCard::kEcKey, TestEcKey()},
    };
}

KeyPair SignatureKey() {
    return {"Signature key",          {0x47},  CardInformation::kSignatureKey,
            LoadKey("other-rsa.pem"), kFolder, true,
            kSignaturePinId};
}

// Identifiers and references are those of the first application, for keys of the other kind.
KeyPairs SecondKeys() {
    // The path in the records leads here instead of to 5015. The PIN's identifier stays kPinId,
    // which UserPin also writes for the second application.
    const Bytes folder = FromHex("3f005016");
    return {
        {"Second EC key", {0x45}, IasCard::kRsaKey, LoadKey("other-ec.pem"), folder},
        {"Second RSA key", {0x46}, IasCard::kEcKey, LoadKey("other-rsa.pem"), folder},
    };
}

// Lists references as CardInfo numbers them, so both must count from 1 in the same order. Of the
// first two entries an RSA key that fits both lists 1 and 2, while one that only signs leaves out
// 2, as it is for deciphering.
Bytes AlgorithmsOf(const KeyPair& pair) {
    Bytes references;
    for (std::size_t i = 0; i < std::size(kAlgorithms); ++i)
        if (CardAlgorithm(kAlgorithms[i].cardAlgorithm).Fits(pair.key) &&
            (kAlgorithms[i].operation == Operation::Sign || !pair.OnlySigns()))
            Append(references, Number(i + 1));
    return Encode(0xa1, references);
}

// The curve is a parameter because KeyContainers passes another one than PrivateKeys does. For an
// RSA key it goes unused.
Bytes PrivateKey(const KeyPair& pair, const std::string& curve) {
    const Bytes path = Sequence({Octets(pair.folder)});
    const Bytes common =
        Common(pair.label, Bits({Flag::Private, Flag::Modifiable}), pair.pinId,
               {pair.hidesPublicHalf ? Rule({Access::Read}, Octets(pair.pinId)) : ReadByAll(),
                ChangedWithPin(), UsedWithPin(pair.pinId)},
               pair.asksEachTime);
    const Bytes attributes = Sequence({
        Octets(pair.id),
        pair.OnlySigns() ? Bits({Use::Sign})
        : pair.IsRsa()   ? Bits({Use::Decrypt, Use::Sign, Use::Unwrap})
                         : Bits({Use::Sign, Use::Derive}),
        Bits({KeyAccess::Sensitive, KeyAccess::AlwaysSensitive, KeyAccess::NeverExtractable}),
        Number(pair.reference),
        AlgorithmsOf(pair),
    });
    // The RSA record is the usual kind and tells the size in bits. An EC key needs the alternative
    // with tag a0, and names its curve instead of a size.
    if (pair.IsRsa())
        return Sequence({common, attributes, Type(Sequence({path, Number(pair.Size())}))});
    return Alternative(0,
                       {common, attributes, Type(Sequence({path, Sequence({Identifier(curve)})}))});
}

Bytes PrivateKeys(const KeyPairs& pairs) {
    Bytes records;
    for (const KeyPair& pair : pairs)
        Append(records, PrivateKey(pair, kCurve));
    return records;
}

// Also the distance from a key's reference to that of the free place of its kind. The records and
// the AddKeyContainer calls both add it; with different values a reader would be sent to a place
// that doesn't exist.
constexpr std::uint8_t kContainersInUse = 2;

// Places for keys: those of the keys that are there, and a free one of each kind.
Bytes KeyContainers(const KeyPairs& pairs) {
    Bytes records;
    // The first round lists the places in use, the second the free ones. Two key pairs and the
    // signature key make five records: three in use, and two free.
    for (const std::uint8_t offset : {std::uint8_t(0), kContainersInUse})
        for (KeyPair place : pairs) {
            if (offset != 0 && place.OnlySigns())
                continue;
            // An empty label is left out of the record, but an empty identifier stays as 04 00,
            // since its place is fixed. The loop works on copies, so the pairs keep theirs.
            place.label.clear();
            place.id.clear();
            place.reference = static_cast<std::uint8_t>(place.reference + offset);
            Append(records, PrivateKey(place, "2.999.0." + std::to_string(place.Size())));
        }
    return records;
}

// One has its value in the record; the other one only on the card.
Bytes PublicKeys(const KeyPairs& pairs) {
    Bytes records;
    for (const KeyPair& pair : pairs) {
        // No PIN is named, and the flags lack Private: the record is open even when
        // hidesPublicHalf is set.
        const Bytes common =
            Common(pair.label, Bits({Flag::Modifiable}), {}, {ReadByAll(), ChangedWithPin()});
        const Bytes attributes = Sequence({
            Octets(pair.id),
            pair.IsRsa() ? Bits({Use::Encrypt, Use::Wrap, Use::Verify}) : Bits({Use::Verify}),
            Number(pair.reference),
            AlgorithmsOf(pair),
        });
        if (pair.IsRsa()) {
            // The bare public key without an algorithm identifier. Tag a0 marks a value that
            // stands in the record, where the EC key has a path.
            const Bytes value = Der(i2d_PublicKey, pair.key.get());
            Append(records, Sequence({common, attributes,
                                      Type(Sequence({Encode(0xa0, value), Number(pair.Size())}))}));
        } else {
            Append(records,
                   Alternative(0, {common, attributes,
                                   Type(Sequence({kNoPath, Sequence({Identifier(kCurve)})}))}));
        }
    }
    return records;
}

Bytes SecretKeys() {
    // AdministratorKey::kReference has to be the same number.
    constexpr std::size_t kReference = 6;
    constexpr std::size_t kBits = 128;
    return Sequence({
        Common(
            "Administrator key", Bits({Flag::Modifiable}), kUnblockingPinId,
            {Rule({Access::Execute}, kAlways), Rule({Access::Update}, Octets(kUnblockingPinId))}),
        Sequence({Octets(kAdministratorKeyId), Bits({Use::Verify}), Number(kReference)}),
        Subclass(Sequence({Number(kBits)})),
        Type(Sequence({kPathOfFolder})),
    });
}

// ---- Certificates and data ----

Certificate CertificateOf(const KeyPair& pair) {
    // Called once for the record and again for the file, so the names and the serial number must
    // depend on the pair alone for the two to agree.
    return NewCertificate("Holder of the " + pair.label, 0x80 + pair.reference, pair.key);
}

// Goes by the kind of key, so an application can have one RSA and one EC certificate; a second of
// a kind would get the same path.
const char* FileOf(const KeyPair& pair) {
    return pair.IsRsa() ? CardInformation::kRsaCertificate : CardInformation::kEcCertificate;
}

// The names in the one for the RSA key are repeated in its record.
Bytes Certificates(const KeyPairs& pairs) {
    Bytes records;
    for (const KeyPair& pair : pairs) {
        const Certificate certificate = CertificateOf(pair);
        const X509* const x = certificate.get();
        // Subject and issuer are both sequences. The issuer gets tag a0 so that it can't be taken
        // for the subject.
        const Bytes names = Joined({
            Der(i2d_X509_NAME, X509_get_subject_name(x)),
            WithTag(0xa0, Der(i2d_X509_NAME, X509_get_issuer_name(x))),
            Der(i2d_ASN1_INTEGER, X509_get0_serialNumber(x)),
        });
        Append(records, Sequence({
                            Common(pair.label + " certificate", Bits({Flag::Modifiable}), {},
                                   {ReadByAll(), ChangedWithPin()}),
                            Sequence({Octets(pair.id),
                                      Encode(0xa4, Joined({Time(kNotBefore), Time(kNotAfter)}))}),
                            Type(Sequence({PathOf(FileOf(pair)), pair.IsRsa() ? names : Bytes()})),
                        }));
    }
    return records;
}

Bytes DataContainers() {
    const Bytes application = Text("Test");
    // Two containers point to files, and the third carries its value under tag a0. The read rules
    // of the first two must agree with the attributes that PutOn gives their files.
    return Joined({
        Sequence(
            {Common("Public data", Bits({Flag::Modifiable}), {}, {ReadByAll(), ChangedWithPin()}),
             Sequence({application, Identifier("2.999.1"), Octets({0xd1})}),
             Type(PathOf(CardInformation::kPublicData))}),
        Sequence({Common("Private data", Bits({Flag::Private, Flag::Modifiable}), kPinId,
                         {Rule({Access::Read, Access::Update, Access::Delete}, Octets(kPinId))}),
                  Sequence({application}), Type(PathOf(CardInformation::kPrivateData))}),
        Sequence({Common("Data in the record", Bits({Flag::Modifiable}), {},
                         {ReadByAll(), ChangedWithPin()}),
                  Sequence({application}), Type(Encode(0xa0, Octets({1, 2, 3})))}),
    });
}

// ---- Authentication ----

Bytes Lengths(std::size_t least, std::size_t stored, std::size_t most) {
    // All three have the same tag, so the order alone tells them apart: 4, 8, 8 becomes 02 01 04
    // 02 01 08 02 01 08.
    return Joined({Number(least), Number(stored), Number(most)});
}

Bytes UserPin(std::uint8_t reference, const Bytes& folder, const Bytes& unblockedBy, bool isPadded,
              bool wasChanged) {
    constexpr std::size_t kDigits = 1;
    // Merely announces the padding. PutOn stores the filled-up PIN by the same flag, hasPaddedPin.
    const Bytes flags =
        isPadded ? Bits({Secret::Initialized, Secret::NeedsPadding, Secret::ExchangesOldPin})
                 : Bits({Secret::Initialized, Secret::ExchangesOldPin});
    // The identifier is the same for both applications; reference and folder tell the PINs apart.
    // Without a change the time is missing altogether.
    return Sequence(
        {Common("User PIN", Bits({Flag::Modifiable}), unblockedBy, {}), Sequence({Octets(kPinId)}),
         Type(Sequence({flags, Enumerated(kDigits), Lengths(4, 8, 8), Number(reference, 0x80),
                        wasChanged ? Time(kLastChange) : Bytes(), Sequence({Octets(folder)})}))});
}

Bytes SignaturePin() {
    constexpr std::size_t kDigits = 1;
    // Local goes with SetLocalPin in PutSignatureKeyOn, and the least length of 6 with the six
    // digits set there.
    return Sequence(
        {Common("Signature PIN", Bits({Flag::Modifiable}), kUnblockingPinId, {}),
         Sequence({Octets(kSignaturePinId)}),
         Type(Sequence({Bits({Secret::Local, Secret::Initialized, Secret::ExchangesOldPin}),
                        Enumerated(kDigits), Lengths(6, 8, 8),
                        Number(CardInformation::kSignaturePin, 0x80), Time(kLastChange),
                        kPathOfFolder}))});
}

Bytes Authentication(const Bytes& userPin) {
    constexpr std::size_t kDigits = 1;
    constexpr std::size_t kRight = 1;
    constexpr std::size_t kPointer = 1;
    constexpr std::size_t kFingerReference = 5;
    const Bytes atAnyTime = Rule({Access::Execute, Access::Attribute}, kAlways);
    // PINs are the usual kind of record here; the finger and the administrator's key need
    // alternatives. The unblocking PIN names no other that would unblock it.
    return Joined({
        userPin,
        Sequence({Common("Unblocking PIN", Bits({Flag::Modifiable}), {}, {}),
                  Sequence({Octets(kUnblockingPinId)}),
                  Type(Sequence(
                      {Bits({Secret::UnblockDisabled, Secret::Initialized, Secret::Unblocking}),
                       Enumerated(kDigits), Lengths(8, 8, 8),
                       Number(CardInformation::kUnblockingPin, 0x80)}))}),
        Alternative(0, {Common("Finger", Bits({Flag::Modifiable}), kUnblockingPinId, {atAnyTime}),
                        Sequence({Octets(kFingerId)}),
                        Type(Sequence({Bits({Secret::Initialized}), Identifier("1.0.19794.2"),
                                       Sequence({Enumerated(kRight), Enumerated(kPointer)}),
                                       Number(kFingerReference)}))}),
        Alternative(2, {Common("Administrator", Bits({Flag::Modifiable}), {}, {atAnyTime}),
                        Sequence({Octets(kAdministratorId)}),
                        Type(Sequence({Octets(kAdministratorKeyId)}))}),
    });
}

// ---- The card ----

Bytes Application(const char* applicationName, const char* label, const Bytes& folder) {
    const Bytes name = Encode(0x4f, FromHex(applicationName));
    // The two paths are file identifiers within the folder given under tag 51. Both are sequences,
    // so the one of the card's information is retagged to a0.
    const Bytes places = Joined({
        PathOf(CardInformation::kObjectDirectory),
        WithTag(0xa0, PathOf(CardInformation::kCardInfo)),
        name,
    });
    return Encode(0x61,
                  Joined({name, Text(label, 0x50), Encode(0x51, folder), Encode(0x73, places)}));
}

Bytes CardInfo(const Bytes& serialNumber, const char* label, const Bytes& environments,
               bool isReadOnly = false) {
    constexpr unsigned kReadOnly = 0;
    constexpr unsigned kNeedsLogin = 1;
    const Bytes noParameters = {0x05, 0x00};
    Bytes algorithms;
    // The reference comes from the entry's address, so this has to stay a reference: the address
    // of a copy would give a meaningless number.
    for (const auto& algorithm : kAlgorithms)
        Append(algorithms,
               Sequence({Number(1 + (&algorithm - kAlgorithms)), Number(algorithm.mechanism),
                         noParameters, Bits({algorithm.operation}),
                         Identifier(algorithm.identifier), Number(algorithm.cardAlgorithm)}));
    return Sequence({
        Number(1),
        Octets(serialNumber),
        Text("Test maker"),
        Text(label, 0x80),
        isReadOnly ? Bits({kReadOnly, kNeedsLogin}) : Bits({kNeedsLogin}),
        Sequence({environments}),
        Encode(0xa2, algorithms),
        Encode(0xa5, Time(kLastChange)),
        Text("en", 0x13),
    });
}

// One sequence for each environment, numbered from 1. The last number has to agree with the
// environments that SetData puts on the card: 3 or 4 for the first application, 2 for the second.
Bytes Environments(std::uint8_t last) {
    Bytes all;
    for (std::uint8_t number = 1; number <= last; ++number)
        Append(all, Sequence({Number(number)}));
    return all;
}

Bytes ObjectDirectory(bool hasSharedFile) {
    using Info = CardInformation;
    // The windows rely on PutOn: it fills the certificates to exactly kListSize and puts the data
    // right behind them, so that these begin at 2048.
    const Bytes certificates =
        hasSharedFile ? Window(Info::kCertificates, 0, kListSize) : PathOf(Info::kCertificates);
    const Bytes data = hasSharedFile ? Window(Info::kCertificates, kListSize, kListSize)
                                     : PathOf(Info::kDataContainers);
    return Joined({
        Encode(0xa0, PathOf(Info::kPrivateKeys)),
        Encode(0xa1, PathOf(Info::kPublicKeys)),
        Encode(0xa3, PathOf(Info::kSecretKeys)),
        Encode(0xa4, certificates),
        Encode(0xa7, data),
        Encode(0xa8, PathOf(Info::kAuthentication)),
    });
}

} // namespace

void CardInformation::PutOn(IasCard& card) const {
    constexpr const char* kReadByAll = "5b 11111111 00";
    constexpr const char* kReadWithPin = "5b 11111111 11";
    KeyPairs pairs = OwnKeys(asksEachTime);
    for (KeyPair& pair : pairs)
        pair.hidesPublicHalf = hidesPublicHalves;
    // Copied after the loop, so that both lists know about hidden public halves. The signature key
    // joins this one alone: it has a private key's record and a container, but neither a public
    // key's record nor a certificate.
    KeyPairs allPairs = pairs;
    if (hasSignaturePin)
        allPairs.push_back(SignatureKey());
    Bytes applications = Application(IasCard::kApplication, "Test", kFolder);
    if (hasSecondApplication)
        Append(applications,
               Application(kSecondApplication, "Second", SecondKeys().front().folder));

    const auto add = [&card](const char* path, const Bytes& content) {
        card.AddFile(path, content);
        card.ProtectFromChanges(path, IasCard::kPin);
    };
    // Not filled up, as the whole content is the number.
    add(kSerialNumber, serialNumber);
    add(kApplications, Filled(applications, kFileSize));
    add(kObjectDirectory, Filled(ObjectDirectory(hasSharedFile), kFileSize));
    const Bytes environments = Environments(hasSignaturePin ? 4 : 3);
    add(kCardInfo,
        Filled(CardInfo(serialNumber, "Test card", environments, isReadOnly), kFileSize));
    add(kKeyContainers, Filled(KeyContainers(allPairs), kListSize));
    add(kPrivateKeys, Filled(PrivateKeys(allPairs), kListSize));
    add(kPublicKeys, Filled(PublicKeys(pairs), kListSize));
    add(kSecretKeys, Filled(SecretKeys(), kFileSize));
    const Bytes& unblockedBy = isUnblockedByKey ? kAdministratorId : kUnblockingPinId;
    const Bytes pin = UserPin(IasCard::kPin, kFolder, unblockedBy, hasPaddedPin, hasChangedPin);
    const Bytes signaturePin = hasSignaturePin ? SignaturePin() : Bytes();
    add(kAuthentication, Filled(Joined({Authentication(pin), signaturePin}), kFileSize));
    const Bytes certificates = Filled(Certificates(pairs), kListSize);
    const Bytes data = Filled(DataContainers(), kListSize);
    add(kCertificates, hasSharedFile ? Joined({certificates, data}) : certificates);
    if (!hasSharedFile)
        add(kDataContainers, data);

    // Takes attributes from the caller where add has one rule for all files, because the private
    // data needs the PIN for reading and the others don't.
    const auto addValue = [&card](const char* path, const Bytes& content, const char* attributes) {
        card.AddFile(path, content);
        card.SetAttributes(path, FromHex(attributes));
    };
    for (const KeyPair& pair : pairs)
        addValue(FileOf(pair), Der(i2d_X509, CertificateOf(pair).get()), kReadByAll);
    addValue(kPublicData, FromHex("00112233"), kReadByAll);
    addValue(kPrivateData, FromHex("44556677"), kReadWithPin);
    card.SetAttributes("5015", FromHex("03 11 00"));

    // The keys themselves are on the card already. Added are their protection, as ChangedWithPin
    // tells it, and the free containers that KeyContainers lists.
    for (const KeyPair& pair : pairs) {
        card.ProtectKeyFromChanges(pair.reference, IasCard::kPin);
        card.AddKeyContainer(pair.reference + kContainersInUse, pair.key, IasCard::kPin);
    }
    card.SetPin(kUnblockingPin, "12345678", "87654321");
    // Replaces the PIN by the same four digits with four bytes ff behind them, 8 in all, which is
    // the stored length in its record.
    if (hasPaddedPin)
        card.SetPin(IasCard::kPin, "1234\xff\xff\xff\xff", "12345678");
    card.SetData("7b03800101", Environment({IasCard::kPin}));
    card.SetData("7b03800102", Environment({kUnblockingPin}));
    // Holds a template for either PIN. The last byte of the name is the environment's number in
    // CardInfo.
    card.SetData("7b03800103", Environment({IasCard::kPin, kUnblockingPin}));
    PutChipOn(card);
    // The card's counterpart to what the RSA key's record says; one without the other would
    // mislead a reader.
    if (asksEachTime)
        card.DemandPinEachTime(IasCard::kRsaKey);
    if (hasSignaturePin)
        PutSignatureKeyOn(card);
    // Comes last, since it begins another application whose environments and keys have the names
    // used above.
    if (hasSecondApplication)
        PutSecondOn(card);
}

void CardInformation::PutSignatureKeyOn(IasCard& card) const {
    card.SetLocalPin("5015", kSignaturePin, "567890", "12345678");
    card.SetData("7b03800104", Environment({kSignaturePin}));
    card.AddKey(kSignatureKey, SignatureKey().key, kSignaturePin);
    // Using the key takes the signature PIN, but changing it takes the user's.
    card.ProtectKeyFromChanges(kSignatureKey, IasCard::kPin);
    card.DemandPinEachTime(kSignatureKey);
}

// What isn't of an application.
void CardInformation::PutChipOn(IasCard& card) const {
    // In the order of LastUpdate, whose value is the index: a new enumerator needs an entry at the
    // same place.
    constexpr const char* kConditions[] = {"03 11 00", "03 ff 00", "03 d1 41"};
    const Bytes change = Joined({Time(kLastChange), Encode(0xc0, Bytes(6))});
    card.AddFile(kLastUpdate, Filled(change, kFileSize));
    card.SetAttributes(kLastUpdate, FromHex(kConditions[static_cast<int>(lastUpdate)]));
    if (!deviceAuthentication.empty())
        card.AddFile(kDeviceAuthentication, deviceAuthentication);
    card.SetData("df30", {'3', '.', '1'});
    // Written for 0 too, as 70 04 df 2a 01 00, which then says that there is no such PIN.
    card.SetData("dfa5", Encode(0x70, Encode(0xdf2a, {sessionPin})));
    // The 8 bytes of the chip number stand behind 10 zero bytes, in 42 altogether. A reader finds
    // them by that offset, so the lengths around them count.
    card.SetData("9f7f", Joined({Bytes(10), FromHex(kChipNumber), Bytes(24)}));
}

void CardInformation::PutSecondOn(IasCard& card) const {
    constexpr const char* kFolderPath = "5016";
    const KeyPairs pairs = SecondKeys();
    // Goes into the environments, the PIN's record and the protection of the keys, so that all ask
    // for the same PIN.
    const std::uint8_t pin = hasCommonPin ? IasCard::kPin : kSecondPin;
    const auto add = [&card](const char* like, const Bytes& content, const char* attributes) {
        // Swaps the folder and keeps the file: "50154404" becomes "50164404".
        const std::string path = kFolderPath + std::string(like).substr(4);
        card.AddFile(path, content);
        card.SetAttributes(path, FromHex(attributes));
    };
    const auto addList = [&](const char* like, const Bytes& records) {
        add(like, Filled(records, kListSize), "03 11 00");
    };
    card.AddApplication(kFolderPath, FromHex(kSecondApplication));
    card.SetAttributes(kFolderPath, FromHex("03 11 00"));
    // Set with hasCommonPin as well, though no record or key here refers to it then.
    card.SetPin(kSecondPin, "4321", "87654321");
    // The environments and keys below have the same names as those of the first application, so
    // they have to follow this call.
    card.BeginApplication(kFolderPath);
    card.SetData("7b03800101", Environment({pin}));
    card.SetData("7b03800102", Environment({pin, kUnblockingPin}));

    // No secret keys and no data containers here, and the certificates have a file to themselves
    // whatever hasSharedFile says.
    addList(kObjectDirectory, Joined({
                                  Encode(0xa0, PathOf(kPrivateKeys)),
                                  Encode(0xa1, PathOf(kPublicKeys)),
                                  Encode(0xa4, PathOf(kCertificates)),
                                  Encode(0xa8, PathOf(kAuthentication)),
                              }));
    addList(kCardInfo, CardInfo(serialNumber, "Second card", Environments(2)));
    addList(kKeyContainers, KeyContainers(pairs));
    addList(kPrivateKeys, PrivateKeys(pairs));
    addList(kPublicKeys, PublicKeys(pairs));
    addList(kCertificates, Certificates(pairs));
    addList(kAuthentication, UserPin(pin, pairs.front().folder, kUnblockingPinId, false, true));
    for (const KeyPair& pair : pairs) {
        add(FileOf(pair), Der(i2d_X509, CertificateOf(pair).get()), "5b 11111111 00");
        // Unlike in PutOn the key itself has to be added too, before its protection.
        card.AddKey(pair.reference, pair.key, pin);
        card.ProtectKeyFromChanges(pair.reference, pin);
        card.AddKeyContainer(pair.reference + kContainersInUse, pair.key, pin);
    }
}

Bytes CardInformation::Filled(Bytes records, std::size_t size) const {
    // Without this check resize would cut off the last records silently. Records that fill the
    // size exactly are accepted.
    if (records.size() > size)
        throw std::length_error("no room for the records");
    records.resize(size, filler);
    return records;
}

Bytes CardInformation::Environment(std::initializer_list<std::uint8_t> pins) const {
    Bytes templates;
    // A template for each PIN: 2 gives a4 06 95 01 08 83 01 02. A terminal's key follows in one of
    // its own, with 80 in place of 08.
    for (const std::uint8_t pin : pins)
        Append(templates, Encode(0xa4, {0x95, 1, 0x08, 0x83, 1, pin}));
    if (!terminalKey.empty())
        Append(templates, Encode(0xa4, Joined({{0x95, 1, 0x80}, terminalKey})));
    return templates;
}

} // namespace test
