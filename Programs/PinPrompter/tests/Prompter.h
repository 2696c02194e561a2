// The program, and the other end of its sockets.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

constexpr char kTexts[] = "/tmp/echo_socket3";
constexpr char kControl[] = "/tmp/echo_socket";

// A connection that ends with the object. Everything it receives comes within seconds or is empty.
class Connection {
public:
    // Waits for the process to listen; others may do so before.
    Connection(const std::string& path, pid_t server);
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    void Send(const std::string& bytes) const;
    std::string Receive(std::size_t length) const;
    std::string ReceiveWord() const { return Receive(100).c_str(); }
    std::string ReceiveSecret() const; // deciphered, up to its terminating zero

private:
    int m_socket;
};

class Prompter {
public:
    // The first argument takes the place of the program's name.
    explicit Prompter(const std::vector<std::string>& arguments);
    ~Prompter();
    Prompter(const Prompter&) = delete;
    Prompter& operator=(const Prompter&) = delete;

    pid_t Pid() const { return m_pid; }
    void SendTexts(const std::vector<std::u32string>& texts) const;
    // The whole exchange as a library has it: the secrets, or the word that came instead.
    std::vector<std::string> Fetch(const std::string& request) const;

    void Signal(int signal) const;
    int Join(); // its exit status, or minus the signal that ended it

private:
    pid_t m_pid;
};

// A text as it travels, with its terminating zero.
std::string AsBytes(const std::u32string& text);
