// A program that uses a card through the PKCS#11 library and the card's token module.
//
// What these add to a signature is told without the card: its commands are sent once more by
// themselves right after the signature, and the time that they take is subtracted.
#include "Benchmark.h"
#include "TestSupport.h"
#include "TokenIASVL/SRC/tests/FirstSignature.h"
#include "TokenPKCS15/tests/P15Program.h"

#include <winscard.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using test::Bytes;
using test::ChildProcess;

void Require(bool isDone, const char* what) {
    if (!isDone)
        throw std::runtime_error(what);
}

// The card as a program has it that needs no library.
class PlainCard {
public:
    // Opens a second, shared connection beside the library's own. It is a member of Program, so it
    // is made before the library starts, and the card must be in the reader by then.
    PlainCard() {
        DWORD protocol = 0;
        Require(SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &m_context) == 0 &&
                    SCardConnect(m_context, test::PcscService::kReader, SCARD_SHARE_SHARED,
                                 SCARD_PROTOCOL_T1, &m_card, &protocol) == 0,
                "no card");
    }
    // Leaves the card without a reset, which would take the login from the library's session.
    ~PlainCard() {
        SCardDisconnect(m_card, SCARD_LEAVE_CARD);
        SCardReleaseContext(m_context);
    }
    // A copy would disconnect the same handle a second time.
    PlainCard(const PlainCard&) = delete;
    PlainCard& operator=(const PlainCard&) = delete;

    void Send(const std::vector<Bytes>& commands) const {
        for (const Bytes& command : commands) {
            Bytes answer(300);
            DWORD length = answer.size();
            // An answer ends with two status bytes, and 0x90 as the first of them means success.
            // Anything else stops the benchmark, since a refused command takes another time than
            // the one in the signature.
            Require(SCardTransmit(m_card, SCARD_PCI_T1, command.data(), command.size(), nullptr,
                                  answer.data(), &length) == 0 &&
                        length >= 2 && answer[length - 2] == 0x90,
                    "the card refuses a command of a signature");
        }
    }

private:
    SCARDCONTEXT m_context = 0;
    SCARDHANDLE m_card = 0;
};

// Logged in, and warm.
template <typename Fixture>
class Program : Fixture {
public:
    explicit Program(const std::string& label) : m_label(label) {
        // The members of Fixture are reached through "this", because the base class depends on the
        // template parameter and its names aren't looked up otherwise.
        this->m_library.Start();
        // The session is optional because it can't be opened until the library has started.
        m_session.emplace(this->m_library, this->m_library.Slots().front());
        m_session->LogIn(Fixture::kPin);
        m_key = m_session->Find(CKO_PRIVATE_KEY, label);
        // These signatures let the library and the module read what they keep, so later ones show
        // the steady state.
        for (int i = 0; i < 3; ++i)
            Sign();
    }

    int CountSignature() {
        this->m_inserted->ClearLog();
        Sign();
        return this->Commands();
    }

    // TakenLocks is a running total, so the difference counts: 120 before and 134 after make 14
    // locks for one signature.
    int CountLocks() {
        const int before = test::TakenLocks();
        Sign();
        return test::TakenLocks() - before;
    }

    int CountSearch() {
        this->m_inserted->ClearLog();
        Require(m_session->Find(CKO_PRIVATE_KEY, m_label) != 0, "the key isn't found");
        return this->Commands();
    }

    // In microseconds, the median until now.
    int TimeBesideCard() {
        // Not timed: it puts a signature between the commands that m_plainCard sent in the last
        // round and the one to be measured.
        Sign();
        this->m_inserted->ClearLog();
        const double whole = TimeOf([&] { Sign(); });
        std::vector<Bytes> commands;
        // After ClearLog the log holds the commands of the timed signature alone, one per line, in
        // hex up to the first space.
        for (const std::string& line : this->m_inserted->Log())
            commands.push_back(test::FromHex(line.substr(0, line.find(' '))));
        // Whole signature less its bare commands: 900 us less 700 us leaves 200 us for the library
        // and the module.
        m_times.push_back(whole - TimeOf([&] { m_plainCard.Send(commands); }));
        // The upper median of all rounds so far. It settles as rounds are added, so the last
        // count, which is the one printed, rests on the most times.
        const auto middle = m_times.begin() + static_cast<std::ptrdiff_t>(m_times.size() / 2);
        std::nth_element(m_times.begin(), middle, m_times.end());
        return static_cast<int>(*middle);
    }

private:
    void TestBody() override {}

    template <typename Work>
    static double TimeOf(Work work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
            .count();
    }

    void Sign() const {
        // Every label but "EC key" stands for an RSA key, "Signing key" of the PKCS #15 card
        // included.
        const CK_MECHANISM_TYPE type = m_label == "EC key" ? CKM_ECDSA : CKM_RSA_PKCS;
        Require(!m_session->Sign({type, nullptr, 0}, m_key, Bytes(32, 0x5A)).empty(),
                "no signature");
    }

    const std::string m_label;
    std::optional<test::Session> m_session;
    CK_OBJECT_HANDLE m_key = 0;
    PlainCard m_plainCard;
    std::vector<double> m_times;
};

// An IAS card that is put into the reader, and the program that signs with it first.
class FirstProgram : test::CardProgramTest {
public:
    // What the card gets of it. Beside others, one before it has done the same.
    int Count(int test::CardTraffic::*kind, bool isBesideOthers) {
        // Each round starts with a card that has just been put in, so that no earlier round has
        // prepared it.
        Pull();
        Insert();
        std::optional<ChildProcess> other;
        if (isBesideOthers) {
            // This program signs, reports it and then waits, so it is still running when the
            // second one starts.
            other.emplace([this](const ChildProcess::Parent& parent) {
                parent.Report(SignFirst(m_library, kPin) ? 's' : 'f');
                parent.Wait();
                return 0;
            });
            Require(other->Next() == 's', "no first signature");
            // Drops the first program's traffic, so that just the second one's is counted. It must
            // come after the report, when that signature is complete.
            m_inserted->ClearLog();
        }
        // A new process in each round, so nothing that a library keeps in memory carries over. Its
        // exit code tells whether it could sign.
        ChildProcess program([this](const auto&) { return SignFirst(m_library, kPin) ? 0 : 1; });
        Require(program.Join() == 0, "no signature");
        // The pointer to a member chooses the figure, commands or bytes, so one function serves
        // both measurements.
        return TrafficOf(*m_inserted).*kind;
    }

private:
    void TestBody() override {}
};

// The service wants a process without other threads. `prepare` runs in it, and gives what counts.
benchmark::CountingWork InProcess(const std::function<benchmark::CountingWork()>& prepare) {
    // An empty work makes main print that the measurement isn't allowed.
    if (!test::PcscService::IsAllowed())
        return nullptr;
    const auto process = std::make_shared<ChildProcess>([=](const ChildProcess::Parent& parent) {
        // Called in the child, so all that prepare opens belongs to that process. The work it
        // returns is used for every round.
        const benchmark::CountingWork count = prepare();
        // Sends one number before the first Wait, then one for each Tell. A number goes as its
        // digits and a line end, for example '4', '2', '\n', because Report takes a single
        // character.
        for (;; parent.Wait())
            for (const char digit : std::to_string(count()) + "\n")
                parent.Report(digit);
        return 0;
    });
    const auto next = [process] {
        std::string digits;
        for (char digit = process->Next(); digit != '\n'; digit = process->Next()) {
            // Next gives 0 when the child has ended, for instance because its setup failed.
            Require(digit != 0, "the card can't be used");
            digits += digit;
        }
        return std::stoi(digits);
    };
    // Reads the number sent unasked, which waits for the setup and keeps it out of the measured
    // time.
    next();
    return [=] {
        process->Tell();
        return next();
    };
}

template <typename Program>
benchmark::CountingWork InProgram(const char* key, int (Program::*count)()) {
    return InProcess([=] {
        // The program is made when InProcess calls the outer function, thus in the child. It is
        // held by a shared pointer because std::function needs closures that can be copied, and a
        // Program can't be.
        return [=, program = std::make_shared<Program>(key)] { return (*program.*count)(); };
    });
}

benchmark::CountingWork FirstSignature(int test::CardTraffic::*kind, bool isBesideOthers) {
    return InProcess([=] {
        return [=, program = std::make_shared<FirstProgram>()] {
            return program->Count(kind, isBesideOthers);
        };
    });
}

using Traffic = test::CardTraffic;
using Ias = Program<test::CardProgramTest>;
using P15 = Program<test::P15ProgramTest>;

// Titles such as "the same" refer to the line above, and main prints the lines in this order, so
// an entry can't be moved alone.
const benchmark::Measurement measurements[] = {
    {"put an IAS card into the reader, start a program and sign", "commands",
     [] { return FirstSignature(&Traffic::commands, false); }},
    {"the same", "bytes", [] { return FirstSignature(&Traffic::bytes, false); }},
    {"the same for a second program", "commands",
     [] { return FirstSignature(&Traffic::commands, true); }},
    {"the same for a second program", "bytes",
     [] { return FirstSignature(&Traffic::bytes, true); }},
    {"sign with an IAS card twice, in an open session: for the second", "commands",
     [] { return InProgram("EC key", &Ias::CountSignature); }},
    {"the same with a PKCS #15 card", "commands",
     [] { return InProgram("Signing key", &P15::CountSignature); }},
    {"the same with an IAS card", "locks", [] { return InProgram("RSA key", &Ias::CountLocks); }},
    {"the same with a PKCS #15 card", "locks",
     [] { return InProgram("Signing key", &P15::CountLocks); }},
    {"find a key on an IAS card again", "commands",
     [] { return InProgram("EC key", &Ias::CountSearch); }},
    {"find a key on a PKCS #15 card again", "commands",
     [] { return InProgram("Signing key", &P15::CountSearch); }},
    {"EC P-256 signatures by an IAS card: beside the card each takes", "us",
     [] { return InProgram("EC key", &Ias::TimeBesideCard); }},
    {"RSA 2048 signatures by an IAS card: beside the card each takes", "us",
     [] { return InProgram("RSA key", &Ias::TimeBesideCard); }},
    {"RSA 2048 signatures by a PKCS #15 card: beside the card each takes", "us",
     [] { return InProgram("Signing key", &P15::TimeBesideCard); }},
};

} // namespace
