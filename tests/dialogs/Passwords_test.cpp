// A user who has to enter a password before his card lets its application be selected.
#include "CardHost.h"
#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/UserAuthentication/PasswordEntry.h"
#include "IAS/SRC/Values/Mrz.h"

#include <chrono>
#include <vector>

using namespace std::chrono_literals;

namespace {

using IAS::IPasswordVerifier;
using VC::ByteVector;

using Clock = std::chrono::steady_clock;
using Type = IPasswordVerifier::Type;

constexpr char kPace[] = "Vellum Client PACE";
constexpr char kQuestion[] = "User authentication";

// A card that takes one password, and refuses a PIN so often before that is blocked.
class Verifier : public IPasswordVerifier {
public:
    // Hexadecimal for the characters "1234", which is what the dialog hands over when the user
    // presses 1 2 3 4.
    ByteVector password{"31323334"};
    int tries = 3;
    std::vector<ByteVector> entered;

    bool verifyPassword(Type type, const ByteVector& value) override {
        // The card may only be spoken to within a transaction, so a dialog that forgot to start it
        // again after the user's answer shows up here.
        EXPECT_FALSE(m_isStopped);
        entered.push_back(value);
        if (value == password)
            return true;
        // Every refusal costs a try, but only Pin throws when none is left. With tries at 1, a
        // wrong Pin ends in ExcAuthMechBlocked, while a wrong PinAfterCan just returns false.
        --tries;
        VC::Require(type != Pin || tries > 0, VC::ExcAuthMechBlocked);
        return false;
    }
    std::string reader() const override { return test::PcscService::kReader; }
    void startTransaction() override { m_isStopped = false; }
    void stopTransaction() override {
        EXPECT_FALSE(m_isStopped);
        m_isStopped = true;
    }
    bool connectionExists() override { return true; }
    bool checkTransportPinStatus() override {
        EXPECT_FALSE(m_isStopped);
        // The answer is an exception and not the return value. Status words 63Cx carry the tries
        // left in their last digit, so 2 tries give 0x63C2, and tries must stay between 0 and 15.
        throw SCU::IsoException(static_cast<unsigned short>(0x63C0 + tries), "IsoException");
    }

private:
    // False from the start: the verifier is handed over with its transaction open, so a stop may
    // come before the first start.
    bool m_isStopped = false;
};

class PasswordDialogs : public CardHost {
protected:
    using CardHost::CardHost;

    // The verifier is taken by reference and used by a call that goes on after this returns, so it
    // has to outlive that call.
    static Failure Ask(Verifier& verifier, Type type) {
        return Start([&verifier, type] {
            IAS::PasswordEntry().takeTurn(verifier, [type](const auto& ask) { ask(type); });
        });
    }
};

class GuardedCardDialogs : public PasswordDialogs {
protected:
    GuardedCardDialogs() : PasswordDialogs(GuardedCard()) {}
};

} // namespace

TEST_F(PasswordDialogs, AskUntilTheCardAcceptsOrTheUserGivesUp) {
    struct Step {
        const char* keys;
        const char* window;
    };
    const Step right{"1 2 3 4 Return", kPace};
    const Step wrong{"9 Return", kPace};
    const Step again{"Return", kQuestion};
    const char* const kCsd = "Vellum Client CSD";
    const char* const kTransport = "Vellum Client Transport PIN";
    // The steps are what the user does, entered is how many passwords reach the card, and an empty
    // failure means that the turn ended without an exception. For "CAN", 9 is refused, Return in
    // the question asks for another try and 1234 is accepted, which makes two. With PinAfterCan
    // and one try left, neither a wrong entry nor Escape is a failure, and no question follows.
    // The unknown type fails before there is any window.
    const struct {
        const char* name;
        Type type;
        int tries;
        std::vector<Step> steps;
        std::size_t entered;
        std::string failure = "";
    } cases[] = {
        {"CAN", Type::Can, 3, {wrong, again, right}, 2},
        {"given up", Type::Can, 3, {{"Escape", kPace}}, 0, VC::ExcCancelledByUser},
        {"not again", Type::Pin, 3, {wrong, {"Escape", kQuestion}}, 1, VC::ExcCancelledByUser},
        {"suspended PIN", Type::Pin, 1, {wrong, again}, 1, VC::ExcCardRemoved},
        {"last try", Type::PinAfterCan, 1, {wrong}, 1},
        {"last try left", Type::PinAfterCan, 1, {{"Escape", kPace}}, 0},
        {"CSD", Type::Csd, 3, {{"1 2 3 4 Return", kCsd}}, 1},
        {"transport PIN",
         Type::TransportPin,
         2,
         {{"9 Return", kTransport}, again, {"9 Return", kTransport}, again},
         2,
         VC::ExcCardRemoved},
        {"unknown", static_cast<Type>(3), 3, {}, 0, VC::ExcFail},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Verifier verifier;
        verifier.tries = c.tries;
        Failure failure = Ask(verifier, c.type);
        for (const Step& step : c.steps)
            Answer(step.keys, step.window);
        // Waits for the call to end, so the entries are read only when no other thread adds to
        // them.
        EXPECT_EQ(failure.get(), c.failure);
        EXPECT_EQ(verifier.entered.size(), c.entered);
    }
}

TEST_F(PasswordDialogs, TakeTheLinesOfTwoKindsOfDocuments) {
    const auto filled = [](const char* start, int length) {
        ByteVector line = VC::AsByteVector(start);
        line.resize(length, '<');
        return line;
    };
    // Identity cards have three lines of 30 characters and passports two of 44, each filled up
    // with '<'.
    const ByteVector identityCard =
        IAS::getDataFromId1MRZ(filled("I", 30), filled("7", 30), filled("A", 30));
    const ByteVector passport = IAS::getDataFromId3MRZ(filled("P", 44), filled("L", 44));
    // Gives the keys for one line: the first character, then '<' until the length is reached, then
    // Tab to the next field. A length of 30 makes one letter and 29 times "less". The letters are
    // typed small although the expected lines have capitals, so they must be raised on the way to
    // the card.
    const auto type = [](char start, int length) {
        std::string keys(1, start);
        while (--length > 0)
            keys += " less";
        return keys + " Tab ";
    };
    const struct {
        ByteVector password;
        std::string keys;
    } cases[] = {{identityCard, type('i', 30) + type('7', 30) + type('a', 30) + "Return"},
                 {passport, type('p', 44) + type('l', 44) + "Return"}};
    for (const auto& c : cases) {
        Verifier verifier;
        verifier.password = c.password;
        Failure failure = Ask(verifier, Type::Mrz);
        Answer(c.keys, kPace);
        // A refused password would bring up the question, and get would wait for good. Escape
        // turns that into a failure of the test.
        if (failure.wait_for(test::kSoon) != std::future_status::ready)
            Answer("Escape", kQuestion); // after a wrong one
        EXPECT_EQ(failure.get(), "");
        EXPECT_EQ(verifier.entered, std::vector{c.password});
    }
}

TEST_F(PasswordDialogs, CloseWhenTheCardIsPulled) {
    // The first round pulls the card while the password is asked for, the second while the
    // question after a wrong one is open.
    for (const bool isQuestion : {false, true}) {
        Verifier verifier;
        Failure failure = Ask(verifier, Type::Can);
        if (isQuestion)
            Answer("9 Return", kPace);
        m_desktop.WaitForWindow(isQuestion ? kQuestion : kPace);
        const auto start = Clock::now();
        m_inserted->Pull();
        EXPECT_EQ(failure.get(), VC::ExcCardRemoved);
        EXPECT_LT(Clock::now() - start, test::kSoon);
        // The next round needs a card in the reader again.
        Exchange(m_card);
    }
}

TEST_F(PasswordDialogs, FollowOneAnother) {
    Verifier first;
    Verifier second;
    Failure firstFailure = Ask(first, Type::Can);
    // The second call starts only when the first has its window, so it is certain which of them
    // has the turn.
    m_desktop.WaitForWindow(kPace);
    Failure secondFailure = Ask(second, Type::Csd);
    Answer("9 Return", kPace);
    // The turn covers the question and the second try, too. The other call's window comes only
    // after the first has ended, and its own title tells them apart.
    Answer("Return", kQuestion);
    Answer("1 2 3 4 Return", kPace);
    EXPECT_EQ(firstFailure.get(), "");
    Answer("1 2 3 4 Return", "Vellum Client CSD");
    EXPECT_EQ(secondFailure.get(), "");
}

TEST_F(GuardedCardDialogs, OpenTheCard) {
    // Declared before the card, which is given a reference to it, and so destroyed after it.
    IAS::PasswordEntry passwords;
    std::unique_ptr<IAS::VlmCard> card;
    Failure failure = Start([&] {
        card = std::make_unique<IAS::VlmCard>(
            test::PcscService::kReader, std::vector{ByteVector(test::IasCard::Applet().c_str())},
            true, true, IAS::CardServices{m_objects, passwords});
    });
    // The first number is wrong, so opening the card has to survive a refusal and ask again within
    // the constructor.
    Answer("6 5 4 3 2 1 Return", kPace);
    Answer("Return", kQuestion);
    Answer("1 2 3 4 5 6 Return", kPace);
    EXPECT_EQ(failure.get(), "");
    EXPECT_NE(card, nullptr);
}
