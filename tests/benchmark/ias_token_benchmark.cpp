// A program that uses an IAS card through the PKCS#11 library and the token module.
//
// What these add to a signature is told without the card: its commands are sent once more by
// themselves right after the signature, and the time that they take is subtracted.
#include "Benchmark.h"
#include "TestSupport.h"
#include "TokenIASVL/SRC/tests/CardProgram.h"

#include <winscard.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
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
    // Connects in shared mode, because the library in the same process uses the card too. An
    // exclusive connection would shut one of them out.
    PlainCard() {
        DWORD protocol = 0;
        Require(SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &m_context) == 0 &&
                    SCardConnect(m_context, test::PcscService::kReader, SCARD_SHARE_SHARED,
                                 SCARD_PROTOCOL_T1, &m_card, &protocol) == 0,
                "no card");
    }
    // The card is left as it is, without a reset, which would end the login that other connections
    // rely on.
    ~PlainCard() {
        SCardDisconnect(m_card, SCARD_LEAVE_CARD);
        SCardReleaseContext(m_context);
    }
    PlainCard(const PlainCard&) = delete;
    PlainCard& operator=(const PlainCard&) = delete;

    void Send(const std::vector<Bytes>& commands) const {
        for (const Bytes& command : commands) {
            // Room for the longest short answer, 256 bytes of data and two status bytes.
            Bytes answer(300);
            DWORD length = answer.size();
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

class Program : test::CardProgramTest {
public:
    // Signs three times with each key, so that what is done just once, such as the search for the
    // key's handle in Sign, is over before anything is counted.
    Program() {
        m_library.Start();
        m_session = std::make_unique<test::Session>(m_library);
        m_session->LogIn(kPin);
        for (const char* const label : {"RSA key", "EC key"})
            for (int i = 0; i < 3; ++i)
                Sign(label);
    }

    // The first signature isn't counted: it makes the second one follow a signature with the same
    // key, whatever was signed before.
    int CountSignature() {
        Sign("EC key");
        m_inserted->ClearLog();
        Sign("EC key");
        return Commands();
    }

    int CountSearch() {
        m_inserted->ClearLog();
        Require(m_session->Find(CKO_PRIVATE_KEY, "EC key") != 0, "the key isn't found");
        return Commands();
    }

    // In microseconds, the median until now.
    int TimeBesideCard(const std::string& label) {
        // Makes the timed signature follow one by the library, not the commands that m_plainCard
        // sent in the round before.
        Sign(label);
        m_inserted->ClearLog();
        const double whole = TimeOf([&] { Sign(label); });
        std::vector<Bytes> commands;
        // A line of the log begins with the command in hex, up to the first space. Without a
        // space, find gives npos and the whole line is taken.
        for (const std::string& line : m_inserted->Log())
            commands.push_back(test::FromHex(line.substr(0, line.find(' '))));
        // If the signature takes 900 us and its commands alone 700 us, 200 is kept. A single
        // difference can even be negative when the card is slow in the second run, hence the
        // median.
        m_times.push_back(whole - TimeOf([&] { m_plainCard.Send(commands); }));
        // Of five times this is the third smallest, of four also the third. nth_element reorders
        // m_times, which does no harm as the order of the rounds isn't used.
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

    void Sign(const std::string& label) {
        // A new label gets the handle 0, which PKCS#11 keeps for "no object", so 0 means that the
        // key is still to be found. Through the reference the handle is stored for later calls.
        CK_OBJECT_HANDLE& key = m_keys[label];
        if (key == 0)
            key = m_session->Find(CKO_PRIVATE_KEY, label);
        const CK_MECHANISM_TYPE type = label == "EC key" ? CKM_ECDSA : CKM_RSA_PKCS;
        Require(!m_session->Sign({type, nullptr, 0}, key, Bytes(32, 0x5A)).empty(), "no signature");
    }

    std::unique_ptr<test::Session> m_session;
    std::map<std::string, CK_OBJECT_HANDLE> m_keys;
    PlainCard m_plainCard;
    std::vector<double> m_times;
};

// The service wants a process without other threads.
benchmark::CountingWork InProgram(const std::function<int(Program&)>& count) {
    // The child makes the Program itself, so the library and its connections live there. Numbers
    // go to the parent as decimal digits with a line end, one character at a time: 137 is sent as
    // '1', '3', '7', '\n'.
    const auto process = std::make_shared<ChildProcess>([=](const ChildProcess::Parent& parent) {
        Program program;
        // The first number is sent without being asked for; from then on each one follows a Tell
        // of the parent.
        for (;; parent.Wait())
            for (const char digit : std::to_string(count(program)) + "\n")
                parent.Report(digit);
        return 0;
    });
    const auto next = [process] {
        std::string digits;
        for (char digit = process->Next(); digit != '\n'; digit = process->Next()) {
            Require(digit != 0, "the card can't be used");
            digits += digit;
        }
        return std::stoi(digits);
    };
    // Takes the number that the child sends unasked. This keeps the start and login out of the
    // measured time, and a child that fails is noticed here.
    next();
    // Tell and next must alternate: a number left unread would be taken for the answer to the
    // following call.
    return [=] {
        process->Tell();
        return next();
    };
}

// Where the unit is "us", the count is the figure to read. The time printed beside it covers the
// whole call, with the card's work and the repeated commands.
const benchmark::Measurement measurements[] = {
    {"sign with an IAS card twice, in an open session: for the second", "commands",
     [] { return InProgram([](Program& program) { return program.CountSignature(); }); }},
    {"find a key on an IAS card again", "commands",
     [] { return InProgram([](Program& program) { return program.CountSearch(); }); }},
    {"EC P-256 signatures by an IAS card: beside the card each takes", "us",
     [] { return InProgram([](Program& program) { return program.TimeBesideCard("EC key"); }); }},
    {"RSA 2048 signatures by an IAS card: beside the card each takes", "us",
     [] { return InProgram([](Program& program) { return program.TimeBesideCard("RSA key"); }); }},
};

} // namespace
