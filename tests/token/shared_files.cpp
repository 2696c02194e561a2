/*
 * Lets several processes share a directory of text files. A change takes an exclusive lock on the
 * version file, writes the new text beside the old, renames it into place and then raises a
 * counter in memory that each SharedFiles object maps. Reading takes no lock: whoever remembers
 * the last number can tell from another one that it is time to read again.
 */
#include "shared_files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <system_error>

namespace testtoken {

namespace {

void Require(bool isDone, const std::string& path) {
    if (!isDone)
        throw std::system_error(errno, std::generic_category(), path);
}

class Descriptor {
public:
    explicit Descriptor(const std::string& path)
        : m_number(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666)) {
        Require(m_number != -1, path);
    }
    ~Descriptor() { close(m_number); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    operator int() const { return m_number; }

private:
    int m_number;
};

} // namespace

SharedFiles::SharedFiles(std::string directory) : m_directory(std::move(directory)) {
    const std::string path = m_directory + "/version";
    const Descriptor file(path);
    // A new file is filled with zero bytes, so its counter starts at 0. One that has this size
    // already keeps its number.
    Require(ftruncate(file, sizeof *m_version) == 0, path);
    // The mapping outlives the descriptor, which is closed at the end of the constructor.
    void* memory = mmap(nullptr, sizeof *m_version, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    Require(memory != MAP_FAILED, path);
    m_version = static_cast<std::atomic<std::uint64_t>*>(memory);
}

SharedFiles::~SharedFiles() {
    munmap(m_version, sizeof *m_version);
}

bool SharedFiles::Has(const std::string& name) const {
    return std::filesystem::exists(m_directory + "/" + name);
}

std::string SharedFiles::ReadText(const std::string& name) const {
    std::ifstream file(m_directory + "/" + name, std::ios::binary);
    Require(file.is_open(), name);
    return {std::istreambuf_iterator<char>(file), {}};
}

void SharedFiles::ChangeText(const std::string& name,
                             const std::function<std::string(const std::string& text)>& change) {
    // A descriptor of its own for each lock: forked processes share the lock of a common one.
    const Descriptor lock(m_directory + "/version");
    // A signal can interrupt the wait, which then starts again.
    while (flock(lock, LOCK_EX) != 0)
        Require(errno == EINTR, name);

    const std::string text = change(Has(name) ? ReadText(name) : "");
    const std::string path = m_directory + "/" + name;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream file(path + ".new", std::ios::binary | std::ios::trunc);
    file << text;
    file.close();
    Require(file.good(), path);
    // Before the counter goes up: who sees the new number must find the new text.
    std::filesystem::rename(path + ".new", path);
    m_version->fetch_add(1, std::memory_order_release);
}

} // namespace testtoken
