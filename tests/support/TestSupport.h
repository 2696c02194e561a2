// What the tests of every library share: files of their own, loaded libraries, other
// processes, readable bytes.
#pragma once

#include <sys/types.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <vector>

namespace test {

using Bytes = std::vector<unsigned char>;

// Bytes written as hexadecimal digits; blanks may stand between them. Throws std::invalid_argument
// for anything else.
Bytes FromHex(const std::string& text);

// The bytes as lower-case hexadecimal digits without blanks.
std::string ToHex(const unsigned char* data, std::size_t length);
std::string ToHex(const Bytes& bytes);

// The whole content of a file; throws std::runtime_error when it can't be read.
std::string ReadFile(const std::string& path);

// Creates or replaces a file, together with the directories above it.
void WriteFile(const std::string& path, const std::string& content);

// The files behind the shared memory that this process has attached and that others still find.
std::vector<std::string> SharedMemoryFiles();

// How often locks of Platform/semaphore.h were taken on this machine. They count that themselves,
// up to 32,000 each.
int TakenLocks();

// Waits until it is true; false when it hasn't become true in half a minute.
bool Becomes(const std::function<bool()>& condition);

// The RSA signature of a text, with SHA-1 as configuration files use it, made by the openssl
// command with the private key in that file: lower-case hexadecimal digits. Throws
// std::runtime_error when the command fails.
std::string SignatureOf(const std::string& text, const std::string& privateKey);

// A directory of its own for one test, removed with everything in it at the end.
class TempDir {
public:
    TempDir();
    ~TempDir();
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;

    const std::string& Path() const { return m_path; }
    std::string operator/(const std::string& name) const { return m_path + "/" + name; }

private:
    std::string m_path;
};

// Sets an environment variable for the lifetime of the object.
class ScopedEnv {
public:
    ScopedEnv(const char* name, const std::string& value);
    ~ScopedEnv();
    ScopedEnv(const ScopedEnv&) = delete;
    ScopedEnv& operator=(const ScopedEnv&) = delete;

private:
    std::string m_name;
    std::string m_before;
    bool m_wasSet;
};

// Loads a shared library for the lifetime of the object; throws std::runtime_error when it can't.
class LoadedLibrary {
public:
    explicit LoadedLibrary(const std::string& path);
    ~LoadedLibrary();
    LoadedLibrary(const LoadedLibrary&) = delete;
    LoadedLibrary& operator=(const LoadedLibrary&) = delete;

    // Null when the library has no such function.
    template <typename Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(FindSymbol(name));
    }

private:
    void* FindSymbol(const char* name) const;

    void* m_handle;
};

// A second process that runs a function beside the test. The two meet through Report and Next, and
// Tell and Wait. A child still alive at the end is killed.
class ChildProcess {
public:
    // What the child's function uses to talk to the test.
    class Parent {
    public:
        Parent(int in, int out) : m_in(in), m_out(out) {}
        void Report(char word) const; // the test reads it with Next
        void Wait() const; // returns after the test's Tell; ends the process if the test is gone

    private:
        int m_in;
        int m_out;
    };

    // Starts the function in a forked process, as another user when a user id is given (needs
    // root). Its result is the exit status; an exception ends the child with 99.
    explicit ChildProcess(const std::function<int(const Parent&)>& body, uid_t user = 0);
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    pid_t Pid() const { return m_pid; }
    char Next() const; // the next reported word, 0 when the child has ended
    void Tell() const; // lets one Wait of the child return; throws when the child has ended
    void Kill();       // ends the child with SIGKILL and collects it
    int Join();        // waits for the child: its exit status, or minus the signal that ended it

private:
    pid_t m_pid = -1;
    int m_in = -1;
    int m_out = -1;
};

} // namespace test

// Stands in a GoogleTest test, or in the SetUp of its fixture, before what only root can do: be
// another user. For others the test is skipped.
#define SKIP_WITHOUT_ROOT()                                                                        \
    if (geteuid() != 0)                                                                            \
    GTEST_SKIP() << "only root can become another user"
