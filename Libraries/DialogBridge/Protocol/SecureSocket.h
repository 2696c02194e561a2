// An enciphered connection between two processes of one user, for typed messages in both
// directions.
//
// Messages arrive on a thread of the connection, in which none of the host's signal handlers runs.
// Every function may be called from any thread, also from that one, where an end may even be
// destroyed. Elsewhere disconnect and the destructor return when the last callback has ended: the
// caller holds no lock that a callback takes.
//
// Up to 31 messages may cross. A peer that reads nothing any more loses the connection.
//
// An end serves for one connection. A forked process leaves it alone.
#pragma once

#include <sys/types.h>

#include <memory>
#include <string>

namespace VC::util {

constexpr unsigned kLongestMessage = 1035;

class ISecureSocket {
public:
    virtual ~ISecureSocket() = default;
    // Sends nothing when there is no connection or the message is too long. Always 0: a broken
    // connection shows by its end.
    virtual int encryptWrite(unsigned char type, const unsigned char* data,
                             unsigned int length) = 0;
};

class ISecureSocketProcessor {
public:
    virtual ~ISecureSocketProcessor() = default;
    // The payload is wiped afterwards.
    virtual void processMessage(unsigned char type, const unsigned char* payload,
                                unsigned int length) = 0;
};

class ISecureSocketListener {
public:
    virtual ~ISecureSocketListener() = default;
    virtual void SecureSocketConnected() {} // the first message may arrive meanwhile
    virtual void SecureSocketDisconnected() {}
};

struct SServerImpl;
struct SClientImpl;

// The processor and the listener, which may be null, outlive the ends. The name is that of a file
// in /tmp.
class SecureSocketServer : public ISecureSocket {
public:
    SecureSocketServer(std::string name, ISecureSocketProcessor& processor,
                       ISecureSocketListener* listener);
    ~SecureSocketServer() override;

    // Waits for the process that started this one, which must send the first message. False when it
    // has ended or didn't come for 20 seconds.
    bool startAccept(pid_t client);
    void disconnect();
    int encryptWrite(unsigned char type, const unsigned char* data, unsigned int length) override;

private:
    std::unique_ptr<SServerImpl> m_impl;
};

class SecureSocketClient : public ISecureSocket {
public:
    // The listener is never called.
    SecureSocketClient(std::string name, ISecureSocketProcessor& processor,
                       ISecureSocketListener* listener);
    ~SecureSocketClient() override;

    // One attempt, without waiting, to reach that process, or with 0 any one of the same user. The
    // caller repeats it for as long as a server may still come.
    bool connect(pid_t server = 0);
    void disconnect();
    int encryptWrite(unsigned char type, const unsigned char* data, unsigned int length) override;

private:
    std::unique_ptr<SClientImpl> m_impl;
};

} // namespace VC::util
