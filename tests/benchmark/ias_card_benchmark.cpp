// An IAS card in a reader of the machine's PC/SC service, from opening it to the list of its
// objects. The card answers at once: on a real one each command takes some milliseconds more.
#include "Benchmark.h"
#include "IAS/SRC/tests/service/OpenedCard.h"
#include "TestSupport.h"

#include <memory>
#include <stdexcept>

namespace {

using test::ChildProcess;

class Reader : test::OpenedCardTest {
public:
    std::unique_ptr<IAS::VlmCard> OpenAndList() {
        auto card = Open();
        const IAS::CTransaction transaction(*card);
        if (card->enumCertificates(0, IAS::ACCESS_PUBLIC).empty())
            throw std::runtime_error("the card's certificates aren't listed");
        return card;
    }

    int CountCommands() {
        m_inserted->ClearLog();
        OpenAndList();
        return Commands();
    }

private:
    void TestBody() override {}
};

// The service wants a process without other threads.
benchmark::CountingWork Opening(bool isOpenElsewhere) {
    if (!test::PcscService::IsAllowed())
        return nullptr;
    const auto process = std::make_shared<ChildProcess>([=](const ChildProcess::Parent& parent) {
        Reader reader;
        const auto other = isOpenElsewhere ? reader.OpenAndList() : nullptr;
        for (;; parent.Wait())
            parent.Report(static_cast<char>(reader.CountCommands() + 1)); // 0 is an end
        return 0;
    });
    const auto next = [process] {
        const int count = process->Next();
        if (count == 0)
            throw std::runtime_error("the card can't be opened");
        return count - 1;
    };
    next();
    return [=] {
        process->Tell();
        return next();
    };
}

const benchmark::Measurement cold("open an IAS card and list it", "commands",
                                  [] { return Opening(false); });
const benchmark::Measurement warm("the same when it is open already", "commands",
                                  [] { return Opening(true); });

} // namespace
