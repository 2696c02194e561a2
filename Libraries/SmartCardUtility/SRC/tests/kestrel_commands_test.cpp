#include "CoreLib/CardFrameworkException.h"
#include "OwnMachine.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelV2Internal.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <winscard.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

using test::FromHex;
using test::ToHex;
using VC::ByteVector;

namespace {

constexpr char kSelectApplet[] = "00a40400 0a f04b45535452454c5632";

struct Exchange {
    std::string command;
    std::string answer;
};

// What the card is to be asked, in this order, and what it answers.
class Script {
public:
    void Start(const std::vector<Exchange>& exchanges) {
        m_exchanges = exchanges;
        m_next = 0;
    }
    bool IsOver() const { return m_next == m_exchanges.size(); }

    ByteVector Answer(const ByteVector& command) {
        const std::string bytes = ToHex(command.begin(), command.size());
        if (IsOver()) {
            ADD_FAILURE() << "nobody expects " << bytes;
            return ByteVector("6f00");
        }
        const Exchange& exchange = m_exchanges[m_next++];
        EXPECT_EQ(bytes, ToHex(FromHex(exchange.command)));
        return ByteVector(exchange.answer.c_str());
    }

private:
    std::vector<Exchange> m_exchanges;
    std::size_t m_next = 0;
};

class ScriptedCard : public SCU::PCSCWrapperMicrosoft {
public:
    ScriptedCard(Script& script, unsigned long protocol) : m_script(script), m_protocol(protocol) {}

    unsigned long GetActiveProtocol() const override { return m_protocol; }
    std::string GetSmartCardName() override { return "Kestrel V2"; }
    void BeginTransaction() override {}
    void EndTransaction() override {}
    void Transmit(const ByteVector& command, ByteVector& response, int) override {
        response = m_script.Answer(command);
        if (response.empty())
            throw SCU::PCSCResetException(SCARD_W_RESET_CARD);
    }

private:
    Script& m_script;
    const unsigned long m_protocol;
};

// Commands as they are before anything protects them.
class ScriptedFilter : public SCU::SmartCardCommFilter {
public:
    ScriptedFilter(Script& script, std::unique_ptr<SmartCardComm> next)
        : SmartCardCommFilter(std::move(next)), m_script(script) {}

protected:
    void SendCommandAPDUFilterMode(SCU::CommandApdu& command,
                                   SCU::ResponseApdu& response) override {
        response = SCU::ResponseApdu(m_script.Answer(command.GetBytes()));
    }

private:
    Script& m_script;
};

class Unit : public SCU::SCUKestrelV2Internal {
public:
    explicit Unit(Script& script, unsigned long protocol = SCARD_PROTOCOL_T0) {
        auto end = std::make_unique<SCU::PCSCSmartCardComm>(
            std::make_unique<ScriptedCard>(script, protocol), *this);
        SetPCSCSmartCardComm(end.get());
        auto secure = std::make_unique<SCU::SecureMessagingSSCFilter>(*this, std::move(end));
        SetSecureMessagingSSCFilter(secure.get());
        SetSmartCardComm(std::make_unique<ScriptedFilter>(script, std::move(secure)));
    }

    bool IsExtended() const { return GetSecureMessagingSSCFilter().IsExtendedLength(); }

    using SCUKestrelV2Internal::InternalGetSerialNumbers;
    using SCUKestrelV2Internal::InternalReadCardIdentifier;
    using SCUKestrelV2Internal::TestAppletSelection_;
};

class KestrelCommands : public testing::Test {
protected:
    KestrelCommands() {
        for (const char* applet : {"", "/f04b45535452454c5632"})
            test::WriteFile(m_settings / "SCU/SCUKestrelV2/SupportedAIDs" + applet + "/conf", "");
    }

    // What the operation gives, or the text of its exception.
    template <typename Operation>
    std::string Run(const std::vector<Exchange>& exchanges, Operation operation) {
        m_script.Start(exchanges);
        std::string result;
        try {
            result = operation();
        } catch (const VC::CardFrameworkException& failure) {
            result = failure.GetDebugMessage();
        }
        EXPECT_TRUE(m_script.IsOver()) << "not all commands were sent";
        return result;
    }

    const test::OwnMachine m_machine;
    const test::TempDir m_settings;
    const test::ScopedEnv m_environment{"VC_PATH", m_settings.Path()};
    Script m_script;
    Unit m_unit{m_script};
};

std::string Hex(const ByteVector& bytes) {
    return ToHex(bytes.begin(), bytes.size());
}

std::string Times(int count, const std::string& digits) {
    std::string text;
    while (count-- > 0)
        text += digits;
    return text;
}

ByteVector Filled(int count) {
    return ByteVector(static_cast<unsigned char>(0xAB), count);
}

} // namespace

TEST_F(KestrelCommands, BecomeTheCardsCommands) {
    using Operation = std::function<void(Unit&, SCU::ResponseApdu&)>;
    struct Case {
        Operation operation;
        std::vector<Exchange> exchanges;
        std::string response;
    };
    const ByteVector none;
    const ByteVector value("0a0b");
    const std::string block = Times(64, "ab");
    const Case cases[] = {
        // Data objects
        {[](auto& unit, auto& answer) { unit.GetData_(0xDF30, 8, answer); },
         {{"00cadf3008", "6e00"}, {"00cadf30", "aa9000"}},
         "aa9000"},
        {[](auto& unit, auto& answer) { unit.GetData_(0xDF30, 8, answer); },
         {{"00cadf3008", "6a88"}},
         "6a88"},
        {[&](auto& unit, auto& answer) { unit.GetDataBer_(0x1234, value, answer); },
         {{"00cb00ff 02 0a0b", "aa9000"}},
         "aa9000"},
        {[&](auto& unit, auto& answer) { unit.CreateFile_(value, answer); },
         {{"00e00000 02 0a0b", "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.PutData_(0x1234, Filled(237), answer); },
         {{"0cdb00ff ed" + Times(237, "ab"), "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.IsVerified_(0x0181, answer); },
         {{"00200081", "63c3"}},
         "63c3"},
        // Keys
        {[&](auto& unit, auto& answer) { unit.PutDataSecretKey_(1, value, value, answer); },
         {{"0cdb00ff 0d 830101 df23020a0b df24020a0b", "9000"}},
         "9000"},
        {[&](auto& unit, auto& answer) {
             unit.PutDataPrivateKeyAT_(0x0102, Unit::PrimeP, value, answer);
         },
         {{"0cdb00ff 0c a403840102 7f4804 92020a0b", "9000"}},
         "9000"},
        {[&](auto& unit, auto& answer) {
             unit.PutDataPrivateKeyDST_(2, Unit::ExponentDQ, value, answer);
         },
         {{"0cdb00ff 0c b603840102 7f4804 96020a0b", "6a80"}},
         "6a80"},
        {[](auto& unit, auto& answer) {
             unit.PutDataPublicKeyAT_(2, ByteVector("8101aa 820103"), answer);
         },
         {{"0cdb00ff 0e a403830102 7f4906 8101aa820103", "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) {
             unit.PutDataPublicKeyDST_(2, ByteVector("8101aa"), answer);
         },
         {{"0cdb00ff 0b b603830102 7f4903 8101aa", "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) {
             unit.PutDataPublicKeyDST_(2, ByteVector("8105aa"), answer);
         },
         {},
         VC::ExcFormatDecodingError},
        {[&](auto& unit, auto& answer) {
             unit.PutDataPublicKeyDST_(2, value, VC::ByteVector("0C0D"), answer);
         },
         {{"0cdb00ff 10 b603830102 7f4908 82020c0d 81020a0b", "9000"}},
         "9000"},
        {[&](auto& unit, auto& answer) { unit.PutDataPublicKeyDST_(2, value, none, answer); },
         {{"0cdb00ff 0c b603830102 7f4904 81020a0b", "9000"}},
         "9000"},
        {[&](auto& unit, auto& answer) { unit.PutDataDHKeyExchange_(2, value, answer); },
         {},
         "PutDataDHKeyExchange_ method is not implemented."},
        // Operations
        {[](auto& unit, auto& answer) { unit.PSO_ComputeDigitalSignature_(answer); },
         {{"002a9e9a00", "aabb9000"}},
         "aabb9000"},
        {[&](auto& unit, auto& answer) { unit.PSO_Hash_(none, answer); },
         {{"002a90a0 02 8000", "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Hash_(Filled(64), answer); },
         {{"002a90a0 42 8040" + block, "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Hash_(Filled(130), answer); },
         {{"002a9080 40" + block, "9000"},
          {"002a9080 40" + block, "9000"},
          {"002a90a0 04 8002abab", "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Hash_(Filled(130), answer); },
         {{"002a9080 40" + block, "6985"}},
         "6985"},
        {[&](auto& unit, auto& answer) { unit.PSO_Hash_(value, Filled(3), value, answer); },
         {{"002a90a0 0b 9005ababab0a0b 80020a0b", "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.PSO_HashExtern_(Filled(200), answer); },
         {{"002a90a0 ca 90c8" + Times(200, "ab"), "9000"}},
         "9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Decipher_(Filled(128), answer); },
         {{"002a8086 81 81" + Times(128, "ab") + "00", "aabb9000"}},
         "aabb9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Decipher_(Filled(256), answer); },
         {{"102a8086 c8 81" + Times(199, "ab"), "9000"},
          {"002a8086 39" + Times(57, "ab"), "aabb9000"}},
         "aabb9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Decipher_(Filled(512), answer); },
         {{"102a8086 c8 81" + Times(199, "ab"), "9000"},
          {"102a8086 c8" + Times(200, "ab"), "9000"},
          {"002a8086 71" + Times(113, "ab"), "aabb9000"}},
         "aabb9000"},
        {[](auto& unit, auto& answer) { unit.PSO_Decipher_(Filled(256), answer); },
         {{"102a8086 c8 81" + Times(199, "ab"), "6982"}},
         "6982"},
    };
    for (const auto& [operation, exchanges, response] : cases)
        EXPECT_EQ(Run(exchanges,
                      [&, &operation = operation] {
                          SCU::ResponseApdu answer;
                          operation(m_unit, answer);
                          return Hex(answer.GetBytes());
                      }),
                  response)
            << (exchanges.empty() ? "" : exchanges.front().command);
}

TEST_F(KestrelCommands, FindTheModulusInTheAnswer) {
    const std::string noModulus = "GeneratePublicKeyPair: No modulus tag found in card answer.";
    const std::string exchanges[][3] = {
        // The card's answer, what becomes of it for a new pair, and for one that is read
        {"7f490a 8103c00001 8203010001 9000", "c000019000", "c000019000"},
        {"b603830102 7f490a 8203010001 8103c00001 9000", "c000019000", "c000019000"},
        {"8103c00001 9000", "c000019000", "c000019000"},
        {"6982", "6982", "6982"},
        {"8103c00001 6982", "6982", "6982"},
        {"9000", noModulus, "9000"},
        {"7f4905 8203010001 9000", noModulus, "9000"},
        {"b603830102 7f49820109 81820100 c00001 9000", VC::ExcFormatDecodingError,
         "c000019000"}, // lengths that don't fit
        {"b603830102 7f490a 8103c00001 820301 6102", VC::ExcFormatDecodingError,
         "GetModulusPublicKey: The card's answer isn't complete."},
    };
    for (const auto& [answer, ofNew, ofOld] : exchanges) {
        SCU::ResponseApdu response;
        EXPECT_EQ(Run({{"0c460202 08 7f4905 8203010001", answer}},
                      [&] {
                          m_unit.GeneratePublicKeyPair_(2, ByteVector("010001"), response);
                          return Hex(response.GetBytes());
                      }),
                  ofNew);
        EXPECT_EQ(Run({{"00cb00ff 0a b603830102 7f49028100", answer}},
                      [&] {
                          m_unit.GetModulusPublicKey_(2, response);
                          return Hex(response.GetBytes());
                      }),
                  ofOld);
    }
}

TEST_F(KestrelCommands, TellWhoTheCardIs) {
    const std::string start = Times(10, "11");
    const std::string rest = Times(24, "11");
    const std::string production = start + "61230a0b0c0d4217" + rest + "9000";
    const std::string tag = "9f7f2a";
    const Exchange select = {kSelectApplet, "9000"};
    const Exchange selectFile = {"00a4080c 02 0001", "9000"};
    const Exchange read = {"00b0000008", "01020304050607089000"};
    const auto ask = [](const std::string& answer) { return Exchange{"00ca9f7f2d", answer}; };
    const auto askManager = [](const std::string& answer) {
        return Exchange{"80ca9f7f2d", answer};
    };

    struct Identifier {
        bool reselect;
        std::vector<Exchange> exchanges;
        std::string result;
    };
    const Identifier identifiers[] = {
        {false, {ask(production)}, "61230a0b0c0d4217"},
        {false, {ask(tag + production)}, "61230a0b0c0d4217"},
        {false, {ask("6e00"), {"00ca9f7f", production}}, "61230a0b0c0d4217"},
        {false, {ask("6a88"), askManager(production)}, "61230a0b0c0d4217"},
        {false,
         {ask("6a88"), askManager("6d00")},
         "InternalReadCardIdentifier: get CPLC data failed. (no applet re-selection)"},
        {true, {ask("6a88"), select, ask(production)}, "61230a0b0c0d4217"},
        {true,
         {ask("6a88"), select, ask("6a88")},
         "InternalReadCardIdentifier : get CPLC data failed after applet selection."},
        {true,
         {ask("6a88"), {kSelectApplet, "6a82"}},
         "InternalGetSerialNumbers: SelectApplet_ failed."},
        {false, {ask(start + "6123 9000")}, "InternalGetSerialNumbers: get CPLC data failed."},
        // A blank date, number or batch
        {false,
         {ask(start + "00000a0b0c0d4217" + rest + "9000"), selectFile, read},
         "0102030405060708"},
        {false,
         {ask(start + "00000a0b0c0d4217" + rest + "9000"),
          selectFile,
          {read.command, "010203040506070809 9000"}},
         "0102030405060708"},
        {false,
         {ask(start + "00000a0b0c0d4217" + rest + "9000"), selectFile, {read.command, "0102 9000"}},
         "InternalGetSerialNumbers: ReadBinary_ failed."},
        {false,
         {ask(start + "6123ffffffff4217" + rest + "9000"), selectFile, read},
         "0102030405060708"},
        {false,
         {ask(start + "61230a0b0c0d0000" + rest + "9000"), selectFile, read},
         "0102030405060708"},
        {false,
         {ask(start + Times(8, "ff") + rest + "9000"), {selectFile.command, "6a82"}},
         "InternalGetSerialNumbers: SelectFile_ failed."},
        {false,
         {ask(start + Times(8, "ff") + rest + "9000"), selectFile, {read.command, "6982"}},
         "InternalGetSerialNumbers: ReadBinary_ failed."},
    };
    for (const auto& [reselect, exchanges, result] : identifiers)
        EXPECT_EQ(Run(exchanges,
                      [&, reselect = reselect] {
                          ByteVector identifier;
                          m_unit.InternalReadCardIdentifier(identifier, reselect);
                          return Hex(identifier);
                      }),
                  result)
            << exchanges.front().answer;

    const auto numbers = [&] {
        ByteVector card;
        ByteVector chip;
        ByteVector identifier;
        m_unit.InternalGetSerialNumbers(card, chip, identifier);
        return Hex(card) + " " + Hex(chip) + " " + Hex(identifier);
    };
    EXPECT_EQ(Run({select, ask(production), selectFile, read}, numbers),
              "0102030405060708 61230a0b0c0d4217 61230a0b0c0d4217");
    EXPECT_EQ(Run({select, ask(start + Times(8, "00") + rest + "9000"), selectFile, read}, numbers),
              "0102030405060708 0000000000000000 0102030405060708");
}

TEST_F(KestrelCommands, TellOfTheApplet) {
    const Exchange select = {kSelectApplet, "9000"};
    const auto version = [&] {
        ByteVector value;
        m_unit.GetAppletVersion_(value);
        return Hex(value);
    };
    EXPECT_EQ(Run({{"00cadf30", "df3002 7632 9000"}}, version), "7632");
    EXPECT_EQ(Run({{"00cadf30", "6e00"}, select, {"00cadf30", "df3002 7632 9000"}}, version),
              "7632");
    EXPECT_EQ(Run({{"00cadf30", "6e00"}, select, {"00cadf30", "6a88"}}, version),
              "GetData applet version failed.");
    EXPECT_EQ(Run({{"00cadf30", "6a88"}}, version), "");

    const auto personalisation = [&] {
        ByteVector value;
        m_unit.GetEndPersonalisationData_(value);
        return Hex(value);
    };
    EXPECT_EQ(Run({{"00cadf31", "df3102 2020 9000"}}, personalisation), "2020");
    EXPECT_EQ(Run({{"00cadf31", "6a88"}}, personalisation),
              "GetData End Personalization data failed");

    const auto isSelected = [&] { return m_unit.TestAppletSelection_() ? "selected" : "no"; };
    EXPECT_EQ(Run({{"00cadf30", "6c07"}, {"00cadf31", "6107"}}, isSelected), "selected");
    EXPECT_EQ(Run({{"00cadf30", "9000"}, {"00cadf31", "6a88"}}, isSelected), "no");
    EXPECT_EQ(Run({{"00cadf30", ""}}, isSelected), "no"); // the card was reset
}

TEST_F(KestrelCommands, FindOutWhetherLengthsAreExtended) {
    const std::string system = "00a40000 0b a0000001444d554c544f53";
    const std::pair<std::vector<Exchange>, bool> cases[] = {
        {{{system, "9000"}, {"800000007f", "9000"}}, true},
        {{{system, "9000"}, {"800000007f", "6d00"}}, false},
        {{{system, "9000"}, {"800000007f", ""}}, false},
        {{{system, "6a82"}}, false},
    };
    Unit unit(m_script, SCARD_PROTOCOL_T1);
    for (const auto& [exchanges, isCorvane] : cases) {
        Run(exchanges, [&] { return unit.CheckCorvaneCard() ? "yes" : "no"; });
        EXPECT_EQ(unit.IsExtended(), isCorvane);
    }
    m_unit.GetSecureMessagingSSCFilter().SetExtendedLength(true);
    EXPECT_EQ(Run({{"0cdb00ff 0000ee" + Times(238, "ab"), "9000"}},
                  [&] {
                      SCU::ResponseApdu response;
                      m_unit.PutData_(0x00FF, Filled(238), response);
                      return Hex(response.GetBytes());
                  }),
              "9000");
    EXPECT_FALSE(m_unit.CheckCorvaneCard()); // with the other protocol none is
    EXPECT_FALSE(m_unit.IsExtended());
}
