/*
 * Runs the opening of a card, and the commands that follow, against a simulated card with
 * simulated users and processes. A Process bundles a terminal, a user, a card object and a
 * selector; several of them on one Inserted card act as programs that share its state. Open
 * selects the applet and authenticates, and Read then proves that the application can be used. The
 * tests disturb this with resets, foreign applets and changed passwords, and check what the user
 * was asked, which commands reached the card and which error came out.
 */
#include "IAS/SRC/Applet/VlmAppletSelector.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Applet/DeviceAuth.h"
#include "IAS/SRC/Applet/VlmCiaCard.h"
#include "IAS/SRC/SharedState/CardCache.h"
#include "IAS/SRC/tests/CardTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "PaceHandshake.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <gtest/gtest.h>
#include <unistd.h>
#include <winscard.h>

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace {

using IAS::IPasswordVerifier;
using IAS::VlmAppletSelector;
using IAS::VlmCiaCard;
using test::FailureOf;
using test::IasCard;
using test::PaceHandshake;
using test::StatusOf;
using VC::ByteVector;
using Texts = std::vector<std::string>;

const char kPin[] = "4711\0\0\0"; // as the card has it: filled up to 8 bytes
const char kCan[] = "123456";

std::string PaddedPin() {
    // The size is given because the text contains zeros: four digits, three written zeros and the
    // terminating one make 8 bytes. Built from the pointer alone, the string would end after 4711.
    return std::string(kPin, sizeof kPin);
}

ByteVector Bytes(const std::string& text) {
    return ByteVector(reinterpret_cast<const unsigned char*>(text.data()),
                      static_cast<long>(text.size()));
}

// Counts its commands, and finds the card reset when the test says so.
class Terminal : public test::CardTerminal {
public:
    explicit Terminal(std::shared_ptr<IasCard> card) : CardTerminal(card), m_inserted(card) {}

    // Simulated processes use the same name, and Inserted builds the name of its cache from it.
    // The process ID keeps test runs side by side apart.
    static std::string Name() { return "Selector test " + std::to_string(getpid()); }
    std::string name() const override { return Name(); }
    unsigned long transmitCountLocal() const override { return m_count; }

    // How many commands with that instruction have reached the card.
    long Count(const std::string& ins) const {
        // Log entries are class and instruction in hex, such as 00A6, so the instruction starts at
        // the third character.
        return std::count_if(log.begin(), log.end(),
                             [&](const std::string& entry) { return entry.substr(2) == ins; });
    }

    // Before the next command with that instruction, so often.
    void ResetBefore(unsigned char ins, int times = 1) {
        m_ins = ins;
        m_resets = times;
    }

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const ByteVector& data, unsigned long le, ByteVector& response,
                  unsigned short& sw) override {
        // Counts a command even if the reset below keeps it from the card; the log has only those
        // that were passed on.
        ++m_count;
        if (ins == m_ins && m_resets > 0) {
            --m_resets;
            // The card really loses its state before the error is thrown, so code that ignores the
            // error will find no applet selected.
            m_inserted->Reset();
            throw SCU::PCSCResetException(SCARD_W_RESET_CARD);
        }
        CardTerminal::sendAPDU(cla, ins, p1, p2, data, le, response, sw);
    }

private:
    std::shared_ptr<IasCard> m_inserted;
    unsigned long m_count = 0;
    unsigned char m_ins = 0;
    int m_resets = 0;
};

// A user who enters what the test says, and then cancels.
class User : public IAS::IPasswordEntry {
public:
    std::deque<std::string> entries;
    std::vector<int> asked;
    std::function<void()> onWait = [] {}; // for its turn
    std::function<void()> onDialog = [] {};

    void takeTurn(IPasswordVerifier& verifier, const Use& use) override {
        // The transaction is given up while the user waits, so that onWait can let another process
        // use the card. It must run again before the verifier is used.
        verifier.stopTransaction();
        onWait();
        verifier.startTransaction();
        use([&](IPasswordVerifier::Type type) { Enter(verifier, type); });
    }

private:
    void Enter(IPasswordVerifier& verifier, IPasswordVerifier::Type type) {
        // Noted once for each dialog, not for each entry: two wrong PINs before the right one
        // still leave a single Pin in the list.
        asked.push_back(type);
        for (;;) {
            verifier.stopTransaction();
            onDialog();
            verifier.startTransaction();
            // Having no entries left is how this user cancels. The transaction has been started
            // again by then, so the caller gets the error with it running.
            if (entries.empty())
                throw VC::CardFrameworkException(VC::ExcCancelledByUser);
            const ByteVector entry = Bytes(entries.front());
            entries.pop_front();
            // After the CAN the PIN gets one attempt here, whatever comes of it; the other types
            // are asked for until one entry is accepted or none is left.
            if (verifier.verifyPassword(type, entry) || type == IPasswordVerifier::PinAfterCan)
                return;
        }
    }
};

// A card in the reader, and what processes share as long as one has it.
struct Inserted {
    explicit Inserted(const std::function<void(IasCard&)>& issue = [](IasCard&) {}) {
        // The card is changed first and then reset, so that a test starts with nothing selected on
        // it.
        issue(*card);
        card->Reset();
    }

    std::shared_ptr<IasCard> card = IasCard::Issued();
    IAS::CCardCache cache{"IASVLM_" + Terminal::Name()};
};

// What a process has of the card in the reader.
struct Process {
    explicit Process(const std::shared_ptr<IasCard>& card_, std::deque<std::string> entries = {})
        : inserted(card_), terminal(card_) {
        user.entries = std::move(entries);
    }

    void Open() {
        selector->cache();
        // The first applet isn't on the card, so the selector has to go on to the second.
        selector->selectAid({ByteVector("A000000001"), ByteVector(IasCard::Applet().c_str())});
        selector->checkTransportPIN();
        card.setAppletSelector(selector);
        selector->cache();
        card.onBeginTransaction();
    }

    ByteVector Read(const char* file = "4401") {
        card.selectEF(ByteVector(IasCard::kApplication), ByteVector(file), nullptr);
        return card.readBinary(0, 5);
    }

    // The order of these members matters: the card is built on the terminal, and the selector on
    // the card and the user.
    std::shared_ptr<IasCard> inserted;
    Terminal terminal;
    User user;
    VlmCiaCard card{terminal};
    std::shared_ptr<VlmAppletSelector> selector =
        std::make_shared<VlmAppletSelector>(card, true, user);
};

ByteVector Content(const IasCard& card, const char* file) {
    return test::VectorOf(card.File(std::string("5015") + file)).substr(0, 5);
}

// As another program does it.
void SelectOther(Process& process) {
    // Uses a terminal of its own on the same card, so the objects of the process neither see the
    // command nor log it.
    Terminal terminal(process.inserted);
    IAS::CCard(terminal).select(0x04, 0x0C, ByteVector(IasCard::OtherApplet().c_str()));
}

// With what a call fails: a status word, or the code of the reader.
template <typename Call>
long CodeOf(const Call& call) {
    // Gives 0 if the call succeeds; exceptions of other kinds go through to the test.
    try {
        call();
    } catch (const SCU::IsoException& e) {
        return e.sw12();
    } catch (const SCU::SCardCommException& e) {
        return e.GetReturnCode();
    }
    return 0;
}

// Opens the card, and reads from it.
void ExpectOpens(const std::shared_ptr<IasCard>& inserted, Process& process,
                 const std::vector<int>& asked) {
    EXPECT_EQ(FailureOf([&] { process.Open(); }), "");
    EXPECT_EQ(process.user.asked, asked);
    // Entries left over would mean that the card was opened without a password the test expected
    // to be needed.
    EXPECT_TRUE(process.user.entries.empty());
    EXPECT_EQ(process.selector->aid(), ByteVector(IasCard::Applet().c_str()));
    EXPECT_EQ(process.Read(), Content(*inserted, "4401"));
}

TEST(VlmAppletSelectorTest, AsksForWhatTheCardWants) {
    const auto guard = [](std::map<std::uint8_t, std::string> passwords) {
        // Captures the passwords by value, since the function is called after guard has returned.
        return [passwords](IasCard& card) { PaceHandshake::Guard(card, passwords); };
    };
    const std::string mrz(20, 'M');
    const std::map<std::uint8_t, std::string> all{{PaceHandshake::kMrz, mrz},
                                                  {PaceHandshake::kCan, kCan},
                                                  {PaceHandshake::kPin, PaddedPin()}};
    const struct {
        const char* name;
        std::function<void(IasCard&)> issue;
        std::deque<std::string> entries;
        std::vector<int> asked;
    } cases[] = {
        {"nothing", [](IasCard&) {}, {}, {}},
        {"PIN", guard(all), {"4711"}, {IPasswordVerifier::Pin}},
        {"PIN, entered wrong", guard(all), {"", "0815", "4711"}, {IPasswordVerifier::Pin}},
        {"CAN",
         guard({{PaceHandshake::kMrz, mrz}, {PaceHandshake::kCan, kCan}}),
         {"654321", kCan},
         {IPasswordVerifier::Can}},
        {"MRZ", guard({{PaceHandshake::kMrz, mrz}}), {mrz}, {IPasswordVerifier::Mrz}},
        {"CSD",
         [](IasCard& card) {
             card.DemandCsd({'c', 's', 'd'});
         },
         {"dsc", "csd"},
         {IPasswordVerifier::Csd}},
        {"transport PIN",
         [](IasCard& card) { card.SetTransportPin(std::string("9876\0\0\0\0", 8)); },
         {"1234", "9876"},
         {IPasswordVerifier::TransportPin}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Inserted reader(c.issue);
        const auto& inserted = reader.card;
        // Read before the first password, to be compared with the marker after it.
        const unsigned tries = reader.cache.marker(IAS::TriesMarker);
        Process first(inserted, c.entries);
        const auto open = [&] { ExpectOpens(inserted, first, c.asked); };
        // One that waits meanwhile to ask for the same has no need to.
        Process waiting(inserted);
        // The first process opens the card while the second waits for its turn. The waiting user
        // has no entries, so being asked for anything would end in a cancellation.
        waiting.user.onWait = open;
        // Without a password to ask for, the test can't rely on onWait being called, so the first
        // process opens the card here.
        if (c.asked.empty())
            open();
        ExpectOpens(inserted, waiting, {});
        // The marker has to change if passwords were tried, and must stay as it was if none was.
        EXPECT_EQ(reader.cache.marker(IAS::TriesMarker) != tries, !c.entries.empty());
        // Another process asks for nothing, and neither does this one after a reset.
        Process second(inserted);
        ExpectOpens(inserted, second, {});
        inserted->Reset();
        // The reset took the applet away, so it has to be selected and authenticated again. The
        // entries are used up by now, and only a remembered password can succeed.
        first.card.onBeginTransaction();
        first.selector->selectAid(true);
        EXPECT_EQ(first.Read(), Content(*inserted, "4401"));
        EXPECT_EQ(first.user.asked, c.asked);
    }
}

TEST(VlmAppletSelectorTest, ResetSaysNothingAboutPasswords) {
    const Inserted reader([](IasCard& card) {
        PaceHandshake::Guard(card, {{PaceHandshake::kCan, kCan}});
    });
    Process process(reader.card, {kCan});
    // The reset hits the first command that sets a security environment (22), before the CAN can
    // be proved right or wrong.
    process.terminal.ResetBefore(0x22);
    EXPECT_EQ(CodeOf([&] { process.Open(); }), SCARD_W_RESET_CARD);
    // The list of dialogs isn't cleared between the attempts, so a single Can means that the user
    // was asked once over both. The reset must not pass for a wrong CAN.
    ExpectOpens(reader.card, process, {IPasswordVerifier::Can});
}

TEST(VlmAppletSelectorTest, LastTryOfThePinNeedsTheCan) {
    const Inserted reader([](IasCard& card) {
        PaceHandshake::Guard(card,
                             {{PaceHandshake::kCan, kCan}, {PaceHandshake::kPin, PaddedPin()}});
    });
    const auto& inserted = reader.card;
    Process wrong(inserted, {"0815", "0815"});
    // The second wrong PIN ends the opening with an error instead of another dialog, so the last
    // try isn't spent.
    EXPECT_EQ(FailureOf([&] { wrong.Open(); }), VC::ExcAuthMechBlocked);
    EXPECT_FALSE(wrong.card.sm());
    Process right(inserted, {kCan, "4711"});
    // Runs before each of the two entries, while the transaction is given up. The PIN must be
    // accepted even though the channel made with the CAN is gone by then.
    right.user.onDialog = [&] { SelectOther(right); }; // which ends the channel
    ExpectOpens(inserted, right, {IPasswordVerifier::Can, IPasswordVerifier::PinAfterCan});
    EXPECT_TRUE(right.selector->isPaceWithGlobalPinAuthentication());
}

// The PIN was changed by a program that doesn't tell.
TEST(VlmAppletSelectorTest, SpendsOneTryOfAPinThatIsWrongNow) {
    std::shared_ptr<PaceHandshake> pace;
    Inserted reader([&](IasCard& card) {
        // Keeps hold of the handshake, so that the test can change the PIN after the card has been
        // issued.
        pace = PaceHandshake::Guard(
            card, {{PaceHandshake::kCan, kCan}, {PaceHandshake::kPin, PaddedPin()}});
    });
    const auto& inserted = reader.card;
    Process first(inserted, {"4711"});
    Process second(inserted, {"9999"});
    Process third(inserted);
    first.Open();
    // The third has no entries, so it opens only with the PIN that the first one left for it.
    third.Open();
    pace->SetPassword(PaceHandshake::kPin, {'9', '9', '9', '9', 0, 0, 0, 0});
    inserted->Reset();
    // The second process enters the new PIN after a single dialog.
    ExpectOpens(inserted, second, {IPasswordVerifier::Pin});
    // These know the old one, and find the new one in time.
    for (Process* process : {&first, &third}) {
        // Each reset ends the authentication, so both have to prove the PIN again. An empty list
        // of dialogs shows that they took the new one from what the processes share.
        inserted->Reset();
        process->user.asked.clear();
        EXPECT_TRUE(process->selector->selectAid(true));
        EXPECT_EQ(process->user.asked, std::vector<int>{});
    }

    // Eight bytes of value 1 fill the whole PIN, which matches the entry of the fourth process
    // below without padding.
    pace->SetPassword(PaceHandshake::kPin, test::Bytes(8, 1));
    inserted->Reset();
    // Runs while the first waits for its turn.
    first.user.onWait = [&] { // nothing tells the third any more that it was refused
        reader.cache.clear();
        third.selector->cache();
    };
    EXPECT_EQ(FailureOf([&] { first.selector->selectAid(true); }), VC::ExcCancelledByUser);
    // Both take in the shared state again. None of the three has an entry left, so the
    // cancellation shows that they ask the user instead of trying an old PIN again.
    first.selector->cache();
    third.selector->cache();
    EXPECT_EQ(FailureOf([&] { third.selector->selectAid(true); }), VC::ExcCancelledByUser);
    EXPECT_EQ(FailureOf([&] { second.selector->selectAid(true); }), VC::ExcCancelledByUser);
    Process fourth(inserted, {std::string(8, 1)});
    ExpectOpens(inserted, fourth, {IPasswordVerifier::Pin});
    // One PACE run takes four General Authenticate commands (86). Eight would mean that a
    // remembered PIN was tried before the entered one.
    EXPECT_EQ(fourth.terminal.Count("86"), 4); // one run
}

// The channel of an opened card brings it back to where a command needs it.
TEST(VlmAppletSelectorTest, GoesOnInTheSameFileWhenTheChannelIsLost) {
    const std::pair<const char*, std::function<void(Process&)>> losses[] = {
        {"reset", [](Process& p) { p.inserted->Reset(); }}, {"another applet", SelectOther}};
    for (const auto& [name, lose] : losses) {
        SCOPED_TRACE(name);
        const Inserted reader([](IasCard& card) {
            PaceHandshake::Guard(card, {{PaceHandshake::kCan, kCan}});
        });
        Process process(reader.card, {kCan});
        process.Open();
        // The device authentication gets no keys or certificates here, as the test needs only its
        // channel.
        const IAS::DeviceAuth device =
            IAS::MakeDeviceAuth({process.card, process.selector, [] { return ByteVector(); }, 0,
                                 ByteVector(), [] { return ByteVector(); }});
        // The new channel goes on with the state of the one made with the CAN, and then takes its
        // place at the card. So the loss hits a channel that isn't the selector's own.
        device.channel->restore(
            dynamic_cast<IAS::CIasSecureMessaging&>(*process.card.secureMessageHandler()).save());
        process.card.setSecureMessageHandler(device.channel.get());
        const int flags = device.channel->flags();
        process.Read("4403");
        lose(process);
        // Reads from offset 1 without selecting the file, so the bytes 02 to 05 come only if 4403
        // was selected again after the loss.
        EXPECT_EQ(process.card.readBinary(1, 4), ByteVector("02030405"));
        // Whatever was done to restore the channel must leave the same handler in place, switched
        // on and with its flags unchanged.
        EXPECT_EQ(process.card.secureMessageHandler(), device.channel.get());
        EXPECT_TRUE(process.card.sm());
        EXPECT_EQ(device.channel->flags(), flags);
    }
}

TEST(VlmAppletSelectorTest, NeedsAnApplication) {
    const Inserted reader;
    Process process(reader.card);
    EXPECT_EQ(FailureOf([&] { process.selector->selectAid(std::vector<ByteVector>()); }),
              VC::ExcFormatNotSupported);
    // With no applet chosen so far there is nothing that could be selected again.
    EXPECT_EQ(FailureOf([&] { process.selector->selectAid(false); }), VC::ExcFunctionNotAllowed);
    // An applet that isn't the selected one leaves aid empty; the right one is noted without a
    // call of selectAid.
    EXPECT_FALSE(process.selector->findSelectedAid({ByteVector("A000000001")}));
    EXPECT_TRUE(process.selector->aid().empty());
    EXPECT_TRUE(process.selector->findSelectedAid({ByteVector(IasCard::Applet().c_str())}));
    EXPECT_EQ(process.selector->aid(), ByteVector(IasCard::Applet().c_str()));
    process.terminal.log.clear();
    // Gives false while the applet is still selected, after a single command to the card; after a
    // reset, the PIN test above gets true.
    EXPECT_FALSE(process.selector->selectAid(true));
    EXPECT_EQ(process.terminal.log, Texts{"00A6"});
}

TEST(VlmAppletSelectorTest, TellsTheVersion) {
    // An answer is the tag 04, a length and the text. A length of 9 with one character behind it
    // counts as no version, as does an empty answer: both give -1, -1. Text without a number gives
    // 0, 0.
    const struct {
        test::Bytes answer;
        std::pair<int, int> version;
        bool has32ByteKeys;
    } cases[] = {
        {{0x04, 3, '5', '.', '2'}, {5, 2}, true},  {{0x04, 3, '5', '.', '1'}, {5, 1}, false},
        {{0x04, 3, '6', '.', '0'}, {6, 0}, false}, {{0x04, 1, 'x'}, {0, 0}, false},
        {{0x04, 9, '5'}, {-1, -1}, true},          {{}, {-1, -1}, true}};
    for (const auto& c : cases) {
        const Inserted reader;
        Process process(reader.card);
        // Switched on beforehand, so that false shows that useFirmware switched it off. Without a
        // readable version the setting stays on.
        process.card.useScheme2_32Bytes();
        process.terminal.onAnswer = [&](const IAS::CCardCommand&, test::Bytes& answer) {
            answer = c.answer;
            // The status word 9000 follows the data, so even the empty answer is a success.
            answer.insert(answer.end(), {0x90, 0x00});
        };
        EXPECT_EQ(process.selector->useFirmware(process.selector->firmware()), c.version);
        EXPECT_EQ(process.card.isUseScheme2_32Bytes(), c.has32ByteKeys);
    }
}

// ---- The commands to an opened card ----

TEST(VlmCiaCardTest, SendsAgainWhatDoesNoHarm) {
    const auto getData = [](Process& p) {
        const unsigned char le = 0;
        p.card.getData(0x7F, 0x66, le, false);
    };
    const auto verify = [](const char* pin) {
        return [pin](Process& p) { p.card.verify(IasCard::kPin, Bytes(pin)); };
    };
    const auto resetBefore = [](unsigned char ins, int times) {
        return [=](Process& p) { p.terminal.ResetBefore(ins, times); };
    };
    // A count of 2 means that the first command met the other applet and was sent again in the
    // right one. After a Read in the same transaction, the refusal 6D00 is passed on instead. PINs
    // and signatures aren't repeated after a reset, since a second run could cost a try or sign
    // twice. Reading is repeated once, with the file selected again, and a second reset gives up.
    const struct {
        const char* name;
        std::function<void(Process&)> disturb;
        std::function<void(Process&)> use;
        long failure; // a status word, or the code of the reader
        const char* ins;
        int count; // of those commands that reached the card
    } cases[] = {
        {"another applet", SelectOther, getData, 0, "CA", 2},
        {"another applet, second command",
         [](Process& p) {
             p.Read();
             SelectOther(p);
         },
         getData, 0x6D00, "CA", 1},
        {"refused in the applet", [](Process&) {},
         [](Process& p) { p.card.getData(0x7F, 0x67, ByteVector(), false); }, 0x6A88, "CA", 1},
        {"wrong PIN", SelectOther, verify("0000"), 0x63C2, "20", 1},
        {"reset before the PIN", resetBefore(0x20, 1), verify("1234"), SCARD_W_RESET_CARD, "20", 0},
        {"reset before a signature", resetBefore(0x2A, 1),
         [](Process& p) { p.card.performSecurityOperation(0x9E, 0x9A, ByteVector(), 0); },
         SCARD_W_RESET_CARD, "2A", 0},
        {"reset before a file is read", resetBefore(0xB0, 1),
         [](Process& p) { EXPECT_EQ(p.Read("4404"), ByteVector("0102030405")); }, 0, "B0", 1},
        {"two resets", resetBefore(0xB0, 2), [](Process& p) { p.Read(); }, SCARD_W_RESET_CARD, "B0",
         0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Inserted reader([](IasCard& card) { card.AddFile("50154404", {1, 2, 3, 4, 5}); });
        Process process(reader.card);
        process.Open();
        c.disturb(process);
        // Leaves out the commands of opening and disturbing, so that only those of the call itself
        // are counted.
        process.terminal.log.clear();
        EXPECT_EQ(CodeOf([&] { c.use(process); }), c.failure);
        EXPECT_EQ(process.terminal.Count(c.ins), c.count);
        // Whatever happened, the card is in its application again.
        if (c.failure == SCARD_W_RESET_CARD)
            getData(process);
    }
}

// Neither could the next command go out in the open, nor does the card know the selected file.
TEST(VlmCiaCardTest, SendsNothingAgainInTheOpen) {
    const Inserted reader([](IasCard& card) {
        PaceHandshake::Guard(card, {{PaceHandshake::kCan, kCan}});
        card.DemandChannel("50154401");
    });
    Process process(reader.card, {kCan});
    process.Open();
    EXPECT_TRUE(process.card.sm());
    process.Read();
    // Hits the read itself, after the file was selected through the channel.
    process.terminal.ResetBefore(0xB0);
    process.terminal.log.clear();
    EXPECT_EQ(CodeOf([&] { process.card.readBinary(0, 5); }), SCARD_W_RESET_CARD);
    EXPECT_EQ(process.terminal.log, Texts{});
    // The protection must stay switched on, or the next command would go out unprotected.
    EXPECT_TRUE(process.card.sm());
    // Selecting the applet again also renews the channel; the read below would be refused without
    // it.
    process.selector->selectAid(true);
    EXPECT_EQ(process.Read(), Content(*reader.card, "4401"));
}

// Records with which flags it protects commands.
class FlagChannel : public IAS::CIasSecureMessaging {
public:
    explicit FlagChannel(IasVersion version) {
        // Any fixed keys will do, as no card checks the result: two 3DES keys of 16 bytes and a
        // counter of 8. ByteVector takes the value first and then the length.
        setSessKeyAlgo(TripleDes, 16);
        setIasVersion(version);
        setFlags(CommandMac);
        setSessionKeys(ByteVector(0x11, 16), ByteVector(0x22, 16));
        setSsc(ByteVector(0x33, 8));
    }
    // Always active and untouched by resets, so that the flags are the only thing that can change.
    bool active() const override { return true; }
    void setActive(bool) override {}
    void reset() override {}
    void establish(IAS::CCard&) override {}
    IAS::CCardCommand encode(const IAS::CCardCommand& command, unsigned long le) override {
        // Has to be noted at this moment, because the card puts the flags back once the command is
        // over.
        wrapsEmptyData = (flags() & WrapEmptyData) != 0;
        return CIasSecureMessaging::encode(command, le);
    }

    bool wrapsEmptyData = false;
};

TEST(VlmCiaCardTest, WrapsEmptyDataOfSignaturesForVersion2) {
    const struct {
        IAS::CIasSecureMessaging::IasVersion version;
        unsigned char p1;
        bool wraps;
    } cases[] = {{FlagChannel::Version2, 0x9E, true},
                 {FlagChannel::Version2, 0x80, false},
                 {FlagChannel::Version3, 0x9E, false}};
    for (const auto& c : cases) {
        test::ScriptedTerminal terminal;
        // Each command is refused, so the check of the flags below also covers the way out through
        // an exception.
        terminal.otherwise = "6A80";
        VlmCiaCard card(terminal);
        FlagChannel channel(c.version);
        const int flags = channel.flags();
        card.setSecureMessageHandler(&channel);
        card.smon();
        EXPECT_EQ(StatusOf([&] { card.performSecurityOperation(c.p1, 0x9A, ByteVector(), 0); }),
                  0x6A80);
        EXPECT_EQ(channel.wrapsEmptyData, c.wraps);
        EXPECT_EQ(channel.flags(), flags);
    }
}

} // namespace
