// Plays PinPrompter for the tests: does what the file in TEST_PROMPTER says, one command a line,
// and adds what it is told to the file in TEST_PROMPTER_RECORD. Translates only if the script says
// so.
#include "PeerCipher.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <fstream>
#include <map>
#include <string>
#include <thread>

namespace {

std::ofstream g_record;
// Set by "accept" or by a translation. Commands that talk over it need one of these first: at -1
// reading ends the program with 11 and writing with 12.
int g_client = -1;

// Other tests may look for a prompter of their own there.
bool IsCaller(int client) {
    ucred peer = {};
    socklen_t length = sizeof peer;
    return getsockopt(client, SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0 &&
           peer.pid == getppid();
}

// Lets one connection in and closes the door behind it: the path is removed before the client is
// returned, so the next Serve() can bind it again. The caller has to close the socket, which is -1
// if accept() failed.
int Serve(const std::string& path) {
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + path.size());
    const int server = socket(AF_UNIX, SOCK_STREAM, 0);
    // A file left over at the path would make bind() fail.
    unlink(path.c_str());
    if (bind(server, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(server, 5) != 0)
        std::exit(10);
    int client = accept(server, nullptr, nullptr);
    for (; client != -1 && !IsCaller(client); client = accept(server, nullptr, nullptr))
        close(client);
    close(server);
    unlink(path.c_str());
    return client;
}

std::string ReadBytes(int client, std::size_t length) {
    std::string bytes(length, '\0');
    if (recv(client, bytes.data(), length, MSG_WAITALL) != static_cast<ssize_t>(length))
        std::exit(11);
    return bytes;
}

void Write(const std::string& bytes) {
    // Without MSG_NOSIGNAL a closed connection would kill the program with SIGPIPE instead of
    // ending it with 12.
    if (send(g_client, bytes.data(), bytes.size(), MSG_NOSIGNAL) < 0)
        std::exit(12);
}

// Fills up with zeros or cuts: "server_ready" has 12 letters, so a size of 13 adds its final zero.
std::string Block(std::string text, std::size_t size) {
    text.resize(size);
    return text;
}

std::string Narrow(const std::string& wide) {
    std::string text;
    // Takes the first byte of each four, the lowest one on a little-endian machine: "t\0\0\0"
    // becomes "t".
    for (std::size_t i = 0; i + 4 <= wide.size() && wide[i] != '\0'; i += 4)
        text += wide[i];
    return text;
}

void ReadTexts(int count) {
    const int client = Serve("/tmp/echo_socket3");
    for (int i = 0; i < count; ++i)
        g_record << "text " << Narrow(ReadBytes(client, 1024)) << std::endl;
    close(client);
}

// In two pieces, as a slow stream brings them.
void WriteInPieces(const std::string& bytes) {
    Write(bytes.substr(0, bytes.size() / 2));
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    Write(bytes.substr(bytes.size() / 2));
}

// The rest of the script are lines "English=translation".
void Translate(std::istream& script) {
    std::map<std::string, std::string> translations;
    // A line without "=" stands for itself: npos + 1 is 0, so both sides are the whole line.
    for (std::string line; std::getline(script, line);)
        translations[line.substr(0, line.find('='))] = line.substr(line.find('=') + 1);
    g_client = Serve("/tmp/echo_socket");
    const std::string ready = Block("server_ready", 13);
    Write(ready);
    if (ReadBytes(g_client, 13) != Block("client_ready", 13))
        std::exit(14);
    WriteInPieces(ready);
    int requests = 0;
    for (;;) {
        std::string request = ReadBytes(g_client, 4);
        // As one wide character these four bytes would lie far beyond Unicode, so no text can
        // begin with them.
        if (request == "fini")
            break;
        // A text ends with a character of four zero bytes; reading one character at a time stops
        // exactly there.
        while (request.substr(request.size() - 4) != std::string(4, '\0'))
            request += ReadBytes(g_client, 4);
        ++requests;
        const auto found = translations.find(Narrow(request));
        std::string answer;
        // An unknown text goes back as it came. Each byte becomes a character of its own, so a
        // letter of two bytes in UTF-8 would arrive as two.
        for (const char c : found == translations.end() ? Narrow(request) : found->second)
            answer += Block(std::string(1, c), 4);
        WriteInPieces(answer + std::string(4, '\0'));
    }
    g_record << "requests " << requests << std::endl;
}

void Do(const std::string& command, const std::string& rest, std::istream& script) {
    if (command == "texts")
        ReadTexts(std::stoi(rest));
    else if (command == "accept")
        g_record << ReadBytes(g_client = Serve("/tmp/echo_socket"), 12) << std::endl;
    else if (command == "word")
        Write(Block(rest, 100));
    else if (command == "request")
        g_record << ReadBytes(g_client, 4) << std::endl;
    else if (command == "secret")
        WriteInPieces(Block(test::PeerCipher(rest + '\0', true), 80));
    else if (command == "garbage")
        Write(std::string(std::stoul(rest), '\x5a'));
    else if (command == "finish")
        g_record << ReadBytes(g_client, 8) << std::endl;
    else if (command == "translate")
        Translate(script);
    else if (command == "sleep")
        std::this_thread::sleep_for(std::chrono::milliseconds(std::stoi(rest)));
    else if (command == "stubborn")
        std::signal(SIGTERM, SIG_IGN);
    else
        std::exit(15);
}

} // namespace

int main(int argc, char** argv) {
    std::ifstream script(std::getenv("TEST_PROMPTER"));
    // Appends, because several programs of one test write here one after the other.
    g_record.open(std::getenv("TEST_PROMPTER_RECORD"), std::ios::app);
    for (int i = 0; i < argc; ++i)
        g_record << (i == 0 ? "" : "|") << argv[i];
    g_record << std::endl;
    for (std::string line; std::getline(script, line);) {
        // A script is either for the translation or for a window, and a program started for the
        // other leaves with 0. So "texts 2" ends a run named "TRANSLATE" before it opens a socket.
        if ((line == "translate") != (std::string(argv[0]) == "TRANSLATE"))
            return 0;
        // A command without a blank, such as "accept", gets an empty rest: both positions stop at
        // the end of the line.
        const std::size_t blank = std::min(line.find(' '), line.size());
        Do(line.substr(0, blank), line.substr(std::min(blank + 1, line.size())), script);
    }
}
