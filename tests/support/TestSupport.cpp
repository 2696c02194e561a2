/*
 * Carries out the chores of the tests: hexadecimal text, files, signatures, libraries and
 * processes beside the test. Failures mostly end in an exception, and what a constructor sets up
 * its destructor takes back. A child process and its test exchange single bytes over two channels,
 * a pipe towards the test and a socket pair towards the child; each side closes the ends that
 * belong to the other, so that a read ends when the other side is gone.
 */
#include "TestSupport.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/sem.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

namespace test {

Bytes FromHex(const std::string& text) {
    std::string digits;
    for (char c : text)
        if (c != ' ')
            digits += c;
    // Checked before stoi, which would take "1g" for 1. An odd count such as "30 8" throws, too,
    // while "3 0" is the byte 0x30.
    if (digits.size() % 2 != 0 ||
        digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos)
        throw std::invalid_argument("not hexadecimal: " + text);
    Bytes bytes;
    for (std::size_t i = 0; i < digits.size(); i += 2)
        bytes.push_back(static_cast<unsigned char>(std::stoi(digits.substr(i, 2), nullptr, 16)));
    return bytes;
}

std::string ToHex(const unsigned char* data, std::size_t length) {
    static const char digits[] = "0123456789abcdef";
    std::string text;
    for (std::size_t i = 0; i < length; ++i) {
        text += digits[data[i] >> 4];
        text += digits[data[i] & 15];
    }
    return text;
}

std::string ToHex(const Bytes& bytes) {
    return ToHex(bytes.data(), bytes.size());
}

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("can't read " + path);
    std::ostringstream content;
    content << file.rdbuf();
    return content.str();
}

void WriteFile(const std::string& path, const std::string& content) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    // The stream buffers, so an error may show only at the flush, and is looked for after it.
    file << content;
    if (!file.flush())
        throw std::runtime_error("can't write " + path);
}

std::vector<std::string> SharedMemoryFiles() {
    std::vector<std::string> files;
    for (const auto& link : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        const std::filesystem::path file = std::filesystem::read_symlink(link, closed);
        // For a deleted file the link has " (deleted)" after the name, so nothing exists under it
        // and the file is left out.
        if (file.parent_path() == "/dev/shm" && std::filesystem::exists(file))
            files.push_back(file);
    }
    return files;
}

int TakenLocks() {
    constexpr int kHoldNumber = 1;
    seminfo limits{};
    // SEM_INFO gives the highest index in use, and SEM_STAT turns an index into the id of a set,
    // or gives -1 for a gap or a set that it may not read. Sets with one semaphore have no number
    // 1, and are left out.
    const int last = semctl(0, 0, SEM_INFO, &limits);
    int count = 0;
    for (int index = 0; index <= last; ++index) {
        semid_ds status{};
        const int lock = semctl(index, 0, SEM_STAT, &status);
        if (lock != -1 && status.sem_nsems > kHoldNumber)
            count += semctl(lock, kHoldNumber, GETVAL);
    }
    return count;
}

bool Becomes(const std::function<bool()>& condition) {
    using std::chrono::steady_clock;
    const auto end = steady_clock::now() + std::chrono::seconds(30);
    while (!condition()) {
        if (steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

std::string SignatureOf(const std::string& text, const std::string& privateKey) {
    const TempDir directory;
    WriteFile(directory / "text", text);
    // The quotes allow blanks in the paths, but no single quote.
    const std::string command = "openssl dgst -sha1 -sign '" + privateKey + "' -out '" +
                                directory / "signature" + "' '" + directory / "text" + "'";
    if (std::system(command.c_str()) != 0)
        throw std::runtime_error("can't sign with " + privateKey);
    const std::string signature = ReadFile(directory / "signature");
    return ToHex(reinterpret_cast<const unsigned char*>(signature.data()), signature.size());
}

TempDir::TempDir() {
    std::string path = (std::filesystem::temp_directory_path() / "vctest.XXXXXX").string();
    if (path.find(' ') != std::string::npos)
        path = "/tmp/vctest.XXXXXX"; // for the scripts that tests write
    if (mkdtemp(path.data()) == nullptr)
        throw std::runtime_error("can't make a temporary directory");
    m_path = path;
}

TempDir::~TempDir() {
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
}

ScopedEnv::ScopedEnv(const char* name, const std::string& value) : m_name(name) {
    const char* before = getenv(name);
    // Kept apart from the value, since an empty variable differs from none. The value is copied
    // because setenv may overwrite what getenv pointed to.
    m_wasSet = before != nullptr;
    if (m_wasSet)
        m_before = before;
    setenv(name, value.c_str(), 1);
}

ScopedEnv::~ScopedEnv() {
    if (m_wasSet)
        setenv(m_name.c_str(), m_before.c_str(), 1);
    else
        unsetenv(m_name.c_str());
}

// RTLD_NOW resolves the library's functions at once, so a missing one fails here. After a throw no
// destructor runs, and dlclose never sees null.
LoadedLibrary::LoadedLibrary(const std::string& path) : m_handle(dlopen(path.c_str(), RTLD_NOW)) {
    if (m_handle == nullptr)
        throw std::runtime_error(dlerror());
}

LoadedLibrary::~LoadedLibrary() {
    dlclose(m_handle);
}

void* LoadedLibrary::FindSymbol(const char* name) const {
    return dlsym(m_handle, name);
}

void ChildProcess::Parent::Report(char word) const {
    if (write(m_out, &word, 1) != 1)
        _exit(98);
}

void ChildProcess::Parent::Wait() const {
    char word;
    if (read(m_in, &word, 1) != 1)
        _exit(98);
}

ChildProcess::ChildProcess(const std::function<int(const Parent&)>& body, uid_t user) {
    int toChild[2];
    int toTest[2];
    // A pipe to a child that has ended would end the test, too.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, toChild) != 0 ||
        pipe2(toTest, O_CLOEXEC) != 0)
        throw std::runtime_error("can't make pipes");
    m_pid = fork();
    if (m_pid == -1)
        throw std::runtime_error("can't fork");
    if (m_pid == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        // With its own copy of the test's end open, the child's read would never see that the test
        // is gone.
        close(toChild[1]);
        close(toTest[0]);
        // The group comes first, since setuid takes away the right to change it.
        if (user != 0 && (setgid(user) != 0 || setuid(user) != 0))
            _exit(97);
        int status = 99;
        try {
            status = body(Parent(toChild[0], toTest[1]));
        } catch (...) {
        }
        // Leaves out the exit handlers and static destructors that were copied from the test.
        _exit(status);
    }
    close(toChild[0]);
    close(toTest[1]);
    m_in = toTest[0];
    m_out = toChild[1];
}

ChildProcess::~ChildProcess() {
    Kill();
    close(m_in);
    close(m_out);
}

// The end of the file gives no byte and thus '\0', so a child's own words must differ from that.
char ChildProcess::Next() const {
    char word = 0;
    return read(m_in, &word, 1) == 1 ? word : '\0';
}

void ChildProcess::Tell() const {
    const char word = '.';
    if (send(m_out, &word, 1, MSG_NOSIGNAL) != 1)
        throw std::runtime_error("the child has ended");
}

void ChildProcess::Kill() {
    // After Join the pid is -1: the number may belong to another process by now.
    if (m_pid == -1)
        return;
    kill(m_pid, SIGKILL);
    Join();
}

int ChildProcess::Join() {
    int status = 0;
    while (waitpid(m_pid, &status, 0) == -1 && errno == EINTR) {
    }
    m_pid = -1;
    // An exit status of 3 gives 3, an end by SIGKILL gives -9.
    return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
}

} // namespace test
