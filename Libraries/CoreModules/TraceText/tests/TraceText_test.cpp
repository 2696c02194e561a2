#include "TraceText/TraceText.h"

#include "CoreLib/tests/TestCertificate.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace {

using test::Bytes;

Bytes Text(const std::string& text) {
    return {text.begin(), text.end()};
}

Bytes Number(CK_ULONG number) {
    Bytes bytes(sizeof number);
    std::memcpy(bytes.data(), &number, sizeof number);
    return bytes;
}

template <std::size_t size>
void Fill(unsigned char (&field)[size], const std::string& text) {
    std::fill(std::copy(text.begin(), text.end(), field), std::end(field), ' ');
}

struct Value {
    CK_ATTRIBUTE_TYPE type;
    Bytes bytes; // of exactly that size, so that the sanitizer sees what is read behind it
};

std::string Render(std::vector<Value> values) {
    std::vector<CK_ATTRIBUTE> attributes;
    for (Value& value : values)
        attributes.push_back({value.type, value.bytes.data(), value.bytes.size()});
    return TraceText::get_template(attributes.data(), attributes.size());
}

// What follows the name in the line of a single attribute.
std::string RenderOne(CK_ATTRIBUTE_TYPE type, const Bytes& bytes) {
    const std::string text = Render({{type, bytes}});
    const std::size_t begin = text.find(" = ") + 3;
    return text.substr(begin, text.size() - begin - std::strlen("\n   }"));
}

TEST(TraceTextRecords, HaveALinePerField) {
    CK_INFO info{};
    info.cryptokiVersion = {2, 1};
    Fill(info.manufacturerID, "Maker");
    info.flags = 3;
    std::memcpy(info.libraryDescription, "Library", 8); // ends early
    info.libraryVersion = {5, 12};
    EXPECT_EQ(TraceText::get_info(&info), R"(   {
      cryptokiVersion    =  02.01
      manufacturedID     = 'Maker                           '
      flags              =  3
      libraryDescription = 'Library'
      libraryVersion     =  05.12
   })");

    CK_SLOT_INFO slot{};
    Fill(slot.slotDescription, std::string(64, 'x'));
    Fill(slot.manufacturerID, std::string(32, 'y'));
    slot.flags = CKF_HW_SLOT | CKF_TOKEN_PRESENT | 0x100;
    slot.hardwareVersion = {1, 2};
    slot.firmwareVersion = {3, 4};
    EXPECT_EQ(TraceText::get_slot_info(&slot),
              "   {\n      slotDescription = '" + std::string(64, 'x') +
                  "'\n      manufacturedID  = '" + std::string(32, 'y') + R"('
      flags           =  CKF_TOKEN_PRESENT + CKF_HW_SLOT
      hardwareVersion =  01.02
      firmwareVersion =  03.04
   })");

    CK_TOKEN_INFO token{};
    Fill(token.label, "Card");
    Fill(token.manufacturerID, "Maker");
    Fill(token.model, "Model");
    Fill(token.serialNumber, "0123456789ABCDEF");
    token.flags = CKF_RNG | CKF_LOGIN_REQUIRED | CKF_TOKEN_INITIALIZED | CKF_USER_PIN_LOCKED;
    token.ulMaxSessionCount = 1;
    token.ulSessionCount = 2;
    token.ulMaxRwSessionCount = 3;
    token.ulRwSessionCount = 4;
    token.ulMaxPinLen = 5;
    token.ulMinPinLen = 6;
    token.ulTotalPublicMemory = 7;
    token.ulFreePublicMemory = 8;
    token.ulTotalPrivateMemory = CK_UNAVAILABLE_INFORMATION;
    token.ulFreePrivateMemory = 10;
    token.hardwareVersion = {1, 2};
    token.firmwareVersion = {3, 4};
    Fill(token.utcTime, "2024053112000000");
    EXPECT_EQ(TraceText::get_token_info(&token), R"(   {
      label                = 'Card                            '
      manufacturedID       = 'Maker                           '
      model                = 'Model           '
      serialNumber         = '0123456789ABCDEF'
      flags                =  CKF_RNG + CKF_LOGIN_REQUIRED + CKF_TOKEN_INITIALIZED + CKF_USER_PIN_LOCKED
      ulMaxSessionCount    =  1
      ulSessionCount       =  2
      ulMaxRwSessionCount  =  3
      ulRwSessionCount     =  4
      ulMaxPinLen          =  5
      ulMinPinLen          =  6
      ulTotalPublicMemory  =  7
      ulFreePublicMemory   =  8
      ulTotalPrivateMemory =  -1
      ulFreePrivateMemory  =  10
      hardwareVersion      =  01.02
      firmwareVersion      =  03.04
      utcTime              = '2024053112000000'
   })");

    const CK_MECHANISM_INFO mechanism{512, 4096, CKF_HW | CKF_SIGN | 0x00600000};
    EXPECT_EQ(TraceText::get_mechanism_info(&mechanism), R"(   {
      ulMinKeySize = 512
      ulMaxKeySize = 4096
      flags        = CKF_HW + CKF_SIGN + CKF_EC_F_2M + CKF_EC_ECPARAMETERS
   })");

    CK_SESSION_INFO session{1, CKS_RW_SO_FUNCTIONS, CKF_SERIAL_SESSION | CKF_RW_SESSION, 26};
    EXPECT_EQ(TraceText::get_session_info(&session), R"(   {
      slotID        = 1
      state         = CKS_RW_SO_FUNCTIONS
      flags         = CKF_RW_SESSION + CKF_SERIAL_SESSION
      ulDeviceError = 26 (0000001A)
   })");
    session.state = 5;
    EXPECT_NE(TraceText::get_session_info(&session).find("= UNKNOWN\n"), std::string::npos);
}

TEST(TraceTextRecords, AreEmptyForNull) {
    EXPECT_EQ(TraceText::get_info(nullptr) + TraceText::get_slot_info(nullptr) +
                  TraceText::get_token_info(nullptr) + TraceText::get_mechanism_info(nullptr) +
                  TraceText::get_session_info(nullptr) + TraceText::get_mechanism(nullptr) +
                  TraceText::get_template(nullptr, 1) + TraceText::get_mechanism_list(nullptr, 1) +
                  TraceText::get_object_list(nullptr, 1) + TraceText::get_value(nullptr, 1),
              "");
}

TEST(TraceTextMechanism, ShowsItsParameter) {
    const Bytes bits = Number(128);
    Bytes bitsAndIv = bits;
    bitsAndIv.insert(bitsAndIv.end(), {1, 2, 3, 4, 5, 6, 7, 8});
    const struct {
        CK_MECHANISM_TYPE type;
        Bytes parameter;
        std::string text; // %p stands for the address
    } cases[] = {
        {CKM_RSA_PKCS, {}, "CKM_RSA_PKCS\n      pParameter\n      {\n         NULL_PTR\n      }\n"},
        {CKM_DES3_CBC, Text("initial."),
         "CKM_DES3_CBC\n      pParameter     = %p (ASCII: initial.)\n      ulParameterLen = 8\n"},
        {CKM_RC2_ECB, bits,
         "CKM_RC2_ECB\n      pParameter\n      {\n         ulEffectiveBits = 128\n      }\n"
         "      ulParameterLen = 8\n"},
        {CKM_RC2_CBC, bitsAndIv,
         "CKM_RC2_CBC\n      pParameter\n      {\n         ulEffectiveBits = 128\n"
         "         iv              = %p (HEXA:  0102030405060708)\n      }\n"
         "      ulParameterLen = 16\n"},
        {CKM_RC2_CBC,
         {1, 2},
         "CKM_RC2_CBC\n      pParameter     = %p (HEXA:  0102)\n      ulParameterLen = 2\n"},
    };
    for (auto [type, parameter, text] : cases) {
        CK_MECHANISM mechanism{type, parameter.empty() ? nullptr : parameter.data(),
                               parameter.size()};
        const std::size_t pointer = text.find("%p");
        if (pointer != std::string::npos) {
            char address[32];
            const std::size_t offset = parameter.size() == 16 ? 8 : 0;
            std::snprintf(address, sizeof address, "%p",
                          static_cast<void*>(parameter.data() + offset));
            text.replace(pointer, 2, address);
        }
        EXPECT_EQ(TraceText::get_mechanism(&mechanism),
                  "   {\n      mechanism      = " + text + "   }");
    }
}

TEST(TraceTextTemplate, HasALinePerAttribute) {
    EXPECT_EQ(Render({{CKA_CLASS, Number(CKO_PUBLIC_KEY)},
                      {CKA_TOKEN, {CK_TRUE}},
                      {CKA_LABEL, Text("abc")},
                      {CKA_START_DATE, Text("20240531")},
                      {CKA_HASH_OF_SUBJECT_PUBLIC_KEY, {0x01, 0xAB}}}),
              R"(   {
       CKA_CLASS             = CKO_PUBLIC_KEY (8)
       CKA_TOKEN             = TRUE (1)
       CKA_LABEL             = abc (3)
       CKA_START_DATE        = 31052024 (8l)
       CKA_HASH_OF_SUBJECT_PUBLIC_KEY = 01AB (2)
   })");
    EXPECT_EQ(Render({{0x7777, {1}}, {CKA_TOKEN, {CK_FALSE}}}),
              "   {\n              CKA_TOKEN             = FALSE (1)\n   }");
}

TEST(TraceTextTemplate, ShowsValuesByKind) {
    const struct {
        CK_ATTRIBUTE_TYPE type;
        Bytes bytes;
        std::string text;
    } cases[] = {
        {CKA_CLASS, Number(0x80000001), "CKO_KEYSET (8)"},
        {CKA_CLASS, Number(8), "UNKNOWN OBJECT CLASS - 0x00000008 (8)"},
        {CKA_KEY_TYPE, Number(CKK_EC), "CKK_EC (8)"},
        {CKA_KEY_TYPE, Number(CKK_AES), "UNKNOWN KEY TYPE - 0x0000001F (8)"},
        {CKA_CERTIFICATE_TYPE, Number(CKC_X_509), "CKC_X_509 (8)"},
        {CKA_CERTIFICATE_TYPE, Number(2), "UNKNOWN CERTIFICATE TYPE - 0x00000002 (8)"},
        {CKA_MODULUS_BITS, Number(2048), "2048 (8)"},
        {0x80000003, {1}, "TRUE (1)"},
        {CKA_LABEL, Text(std::string("abc\0", 4)), "abc (4)"},
        {CKA_LABEL, Text("a\n\033"), R"(a\x0A\x1B (3))"},
        {CKA_LABEL, Text(std::string(7000, 'a')), "NULL_PTR (7000)"},
        {CKA_ID, Bytes(3500, 1), " (3500)"},
        // Sizes that don't fit.
        {CKA_CLASS, {2}, "02 (1)"},
        {CKA_VALUE_LEN, {1, 0, 0, 0}, "01000000 (4)"},
        {CKA_VALUE_LEN, Bytes(9, 1), "010101010101010101 (9)"},
        {CKA_END_DATE, Text("2024"), "NULL_PTR"},
        {CKA_END_DATE, {}, "NULL_PTR"},
        {CKA_TOKEN, {}, "NULL_PTR (0)"},
    };
    for (const auto& [type, bytes, text] : cases)
        EXPECT_EQ(RenderOne(type, bytes), text);
    EXPECT_EQ(Render({{CKA_LABEL, Text(std::string(6999, 'a'))}}).size(), 6999U); // cut

    unsigned char value = 1;
    CK_ATTRIBUTE unavailable{CKA_VALUE_LEN, &value, CK_UNAVAILABLE_INFORMATION};
    EXPECT_EQ(TraceText::get_template(&unavailable, 1),
              "   {\n       CKA_VALUE_LEN         = NULL_PTR (-1)\n   }");
}

TEST(TraceTextTemplate, HidesSecrets) {
    const Bytes certificate = test::MakeCertificate(EVP_EC_gen("P-256"), 0);
    Bytes certificateAndMore = certificate;
    certificateAndMore.push_back(0);
    const Value value{CKA_VALUE, {0xAB, 0xCD}};
    const struct {
        std::vector<Value> values; // the first one is asked about
        bool hidden;
    } cases[] = {
        {{{CKA_PRIVATE_EXPONENT, {1}}, {CKA_CLASS, Number(CKO_PUBLIC_KEY)}}, true},
        {{{CKA_PRIME_1, {1}}}, true},
        {{{CKA_PRIME_2, {1}}}, true},
        {{{CKA_EXPONENT_1, {1}}}, true},
        {{{CKA_EXPONENT_2, {1}}}, true},
        {{{CKA_COEFFICIENT, {1}}}, true},
        {{{CKA_MODULUS, {1}}, {CKA_CLASS, Number(CKO_PRIVATE_KEY)}}, false},
        {{value, {CKA_CLASS, Number(CKO_CERTIFICATE)}}, false},
        {{value, {CKA_CLASS, Number(CKO_PUBLIC_KEY)}}, false},
        {{value, {CKA_CLASS, Number(CKO_PRIVATE_KEY)}}, true},
        {{{CKA_VALUE, certificate}, {CKA_CLASS, Number(CKO_SECRET_KEY)}}, true},
        {{value, {CKA_CLASS, Number(CKO_DATA)}}, true},
        {{value, {CKA_CLASS, Number(CKO_DATA)}, {CKA_PRIVATE, {CK_TRUE}}}, true},
        {{value, {CKA_CLASS, Number(CKO_DATA)}, {CKA_PRIVATE, {CK_FALSE}}}, false},
        {{value, {CKA_CLASS, {CKO_CERTIFICATE}}}, true}, // too short to be read
        {{value, {CKA_CLASS, Number(CKO_CERTIFICATE)}, {CKA_PRIVATE, {CK_TRUE}}}, true},
        {{{CKA_LABEL, {'a'}}, {CKA_PRIVATE, {CK_TRUE}}}, true},
        {{{CKA_LABEL, {'a'}}, {CKA_PRIVATE, {CK_FALSE}}}, false},
        {{{CKA_LABEL, {'a'}}, {CKA_PRIVATE, {CK_TRUE}}, {CKA_CLASS, Number(CKO_PRIVATE_KEY)}},
         false},
        {{value}, true},
        {{{CKA_VALUE, certificate}}, false},
        {{{CKA_VALUE, certificateAndMore}}, true},
    };
    for (const auto& [values, hidden] : cases) {
        const std::string text = Render(values);
        const std::string end = " = ******** (" + std::to_string(values[0].bytes.size()) + ")\n";
        EXPECT_EQ(text.find(end) != std::string::npos, hidden) << text;
    }
    EXPECT_EQ(RenderOne(CKA_VALUE, {}), "NULL_PTR (0)");
}

TEST(TraceTextLists, SeparateWithCommas) {
    const CK_MECHANISM_TYPE mechanisms[] = {CKM_RSA_PKCS, CKM_AES_ECB};
    EXPECT_EQ(TraceText::get_mechanism_list(mechanisms, 2),
              "CKM_RSA_PKCS, UNKNOWN MECHANISM (0x00001081)");
    EXPECT_EQ(TraceText::get_mechanism_list(mechanisms, 1), "CKM_RSA_PKCS");
    const CK_OBJECT_HANDLE handles[] = {65536, CK_UNAVAILABLE_INFORMATION};
    EXPECT_EQ(TraceText::get_object_list(handles, 2), "65536, -1");
    EXPECT_EQ(TraceText::get_object_list(handles, 0), "");
    EXPECT_EQ(TraceText::get_object_list(handles, CK_UNAVAILABLE_INFORMATION), "");
    const std::vector<CK_OBJECT_HANDLE> many(100000, 1);
    EXPECT_EQ(TraceText::get_object_list(many.data(), many.size()).size(), 6999U);
}

TEST(TraceTextValue, IsTextOrHexadecimal) {
    const struct {
        Bytes bytes;
        std::string text;
    } cases[] = {
        {Text("abc"), "ASCII: abc"},   {{0x20, 0x9F}, "ASCII: \x20\x9F"},
        {{0x20, 0xA0}, "HEXA:  20A0"}, {{0, 1, 2}, "HEXA:  000102"},
        {Bytes(3497, 0), "HEXA:  "},   {Bytes(8000, 'a'), "ASCII: " + std::string(6992, 'a')},
    };
    for (const auto& [bytes, text] : cases)
        EXPECT_EQ(TraceText::get_value(bytes.data(), bytes.size()), text);
    const unsigned char byte = 'a';
    EXPECT_EQ(TraceText::get_value(&byte, 0), "HEXA:  ");
    EXPECT_EQ(TraceText::get_value(&byte, CK_UNAVAILABLE_INFORMATION), "");
    EXPECT_EQ(TraceText::get_value(Bytes(3496, 0).data(), 3496).size(), 6999U);
    EXPECT_EQ(TraceText::get_secret_value(&byte), "********");
    EXPECT_EQ(TraceText::get_secret_value(nullptr), "");
}

TEST(TraceTextShort, NamesFlagsAndTypes) {
    EXPECT_EQ(TraceText::get_session_flags(1), "");
    EXPECT_EQ(TraceText::get_event_flags(CKF_DONT_BLOCK), "CKF_DONT_BLOCK");
    EXPECT_EQ(TraceText::get_event_flags(0), "0 (BLOCK)");
    EXPECT_EQ(TraceText::get_event_flags(2), "");
    EXPECT_EQ(TraceText::get_user_type(CKU_CONTEXT_SPECIFIC), "CKU_CONTEXT_SPECIFIC");
    EXPECT_EQ(TraceText::get_user_type(3), "Unknown user type");
    EXPECT_EQ(TraceText::get_bool(2), "TRUE");

    EXPECT_EQ(TraceText::get_initialize_args(nullptr), "NULL_PTR");
    CK_C_INITIALIZE_ARGS args{};
    args.flags = CKF_OS_LOCKING_OK;
    EXPECT_EQ(TraceText::get_initialize_args(&args),
              "CreateMutex=(nil)\n   DestroyMutex=(nil)\n   LockMutex=(nil)\n"
              "   UnlockMutex=(nil)\n   flags=! CKF_LIBRARY_CANT_CREATE_OS_THREADS | "
              "CKF_OS_LOCKING_OK\n   pReserved=(nil)");
}

TEST(TraceTextResult, HasNameAndMeaning) {
    EXPECT_EQ(TraceText::GetCryptokiErrorMsg(CKR_OK),
              "CKR_OK - Function has completed successfully.");
    EXPECT_EQ(TraceText::GetCryptokiErrorMsg(0x1B8),
              "CKR_PIN_TOO_WEAK - The PIN is too weak so that it could be easy to guess.");
    EXPECT_EQ(TraceText::GetCryptokiErrorMsg(0x112).rfind("CKR_WRAPPED_KEY_LEN_RANGE - ", 0), 0U);
    EXPECT_NE(TraceText::GetCryptokiErrorMsg(CKR_USER_PIN_NOT_INITIALIZED).find('\x92'),
              std::string_view::npos);
    EXPECT_EQ(TraceText::GetCryptokiErrorMsg(0x130), "Unknown error.");
}

} // namespace
