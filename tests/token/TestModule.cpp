#include "TestModule.h"

#include "card.h"
#include "control.h"
#include "shared_files.h"

#include <openssl/rand.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <stdexcept>

namespace test {

using testtoken::Card;
using testtoken::Control;
using testtoken::SharedFiles;

namespace {

void Change(const std::string& directory, const std::function<void(Control&)>& change) {
    SharedFiles(directory).Change<Control>(Control::kFile, change);
}

void WriteNewFile(const std::string& path, const std::string& content) {
    if (std::filesystem::exists(path))
        return;
    std::ofstream file(path);
    file << content;
    if (!file.flush())
        throw std::runtime_error("can't write " + path);
}

// A card may get its application's name, or lose it, when the module knows more about it.
bool IsSame(const TestModule::Slot& a, const TestModule::Slot& b) {
    return a.reader == b.reader && a.card == b.card && a.isRecognized == b.isRecognized;
}

} // namespace

TestModule::TestModule(const std::string& configurationRoot, const std::string& name) {
    namespace fs = std::filesystem;
    const fs::path modules = fs::absolute(configurationRoot) / "p11mux";
    m_directory = modules / name;
    fs::create_directories(m_directory);

    // Another copy for each module: the dynamic loader tells libraries by their file. One that is
    // in use must not be overwritten.
    const std::string library = m_directory + "/libtesttoken.so";
    fs::copy_file(TESTTOKEN_LIBRARY, library + ".new", fs::copy_options::overwrite_existing);
    fs::rename(library + ".new", library);

    if (!fs::exists(m_directory + "/" + Control::kFile))
        SetSlots({{"Test reader " + name, "", NewSerialNumber()}});
    WriteNewFile(modules / "conf", "");
    WriteNewFile(m_directory + "/conf", "Name: " + library + "\nType: Test\nState: 1\n");
}

std::string TestModule::NewSerialNumber() {
    std::uint32_t number = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&number), sizeof number);
    const std::string digits = std::to_string(10'000'000 + number % 90'000'000);
    // The PKCS#11 library makes a semaphore for each card, which stays on the machine. Its key is
    // the XOR of every fourth character of a name: digits that come twice give all cards the same.
    return digits + digits;
}

void TestModule::SetSlots(const std::vector<Slot>& slots) {
    SharedFiles files(m_directory);
    for (const Slot& slot : slots) {
        if (!slot.card.empty() && !files.Has(Card::File(slot.card)))
            files.Change<Card>(Card::File(slot.card), [](Card& card) { card = Card::New(); });
    }
    Change(m_directory, [&](Control& control) {
        const std::vector<Control::Slot> before = std::move(control.slots);
        control.slots.clear();
        for (const Slot& slot : slots) {
            const std::size_t i = control.slots.size();
            const bool isSame = i < before.size() && IsSame(before[i], slot);
            control.slots.push_back({slot, isSame ? before[i].change : ++control.changes});
        }
    });
}

void TestModule::Delay(const std::string& function, int milliseconds) {
    Change(m_directory, [&](Control& control) {
        control.delays.erase(function);
        if (milliseconds != 0)
            control.delays[function] = milliseconds;
    });
}

void TestModule::Answer(const std::string& function, CK_RV rv) {
    Change(m_directory, [&](Control& control) {
        control.answers.erase(function);
        if (rv != CKR_OK)
            control.answers[function] = rv;
    });
}

} // namespace test
