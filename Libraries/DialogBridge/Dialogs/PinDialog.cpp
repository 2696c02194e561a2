/*
 * Opens an entry window through PrompterWindow and fetches what the user typed over an enciphered
 * exchange. Ask runs the whole course: open the window, start the exchange, wait for the word that
 * it is ready, request the number of secrets, then the secrets, and end the exchange. AskForSecret
 * and AskOnPinPad differ in the arguments for the window and the request they hand to Ask. An
 * Entry that isn't Done leaves with its secrets emptied.
 */
#include "DialogBridge/Dialogs/PinDialog.h"

#include "DialogBridge/Protocol/ChannelCipher.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "Platform/config_file.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace VC {

namespace {

constexpr std::size_t kLongestLayout = 63;
constexpr std::chrono::seconds kTimeToAnswer(5); // once the window has gone

// Ties a Secret to the window that asks for it and the request that fetches it. Both PIN kinds
// share a request and differ in the window. A new Secret needs a row here, or AskForSecret returns
// Failed.
struct Kind {
    Secret secret;
    const char* window;
    const char* request;
};
constexpr Kind kKinds[] = {
    {Secret::Csd, kCsdEntry, kCsdRequest},
    {Secret::Can, kCanEntry, kCanRequest},
    {Secret::Mrz, kMrzEntry, kMrzRequest},
    {Secret::Pin, kFirstPinEntry, kPinRequest},
    {Secret::PinAfterCan, kSecondPinEntry, kPinRequest},
    {Secret::TransportPin, kTransportEntry, kTransportRequest},
};

std::string_view AsText(const crypto::SecretVector& bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

bool StartsWith(std::string_view text, std::string_view start) {
    return text.substr(0, start.size()) == start;
}

// False when the connection has ended or nothing comes, or for anything but an enciphered text.
bool Request(const Descriptor& socket, const std::string& request, crypto::SecretVector& reply) {
    crypto::SecretBytes<kSecretBlockSize> block;
    if (!Send(socket, request.data(), kRequestSize) ||
        !Receive(socket, block.bytes, sizeof block.bytes, kTimeToAnswer))
        return false;
    // Each reply is deciphered from the same first chaining value, so no reply depends on the one
    // before.
    reply = DecryptFromChannel(kFirstChainingValue, block.bytes, sizeof block.bytes);
    // The text ends at the first zero, and what follows is padding to be dropped. Without a zero,
    // as in an empty result, the reply counts as failed.
    const auto end = std::find(reply.begin(), reply.end(), 0);
    const bool isText = end != reply.end();
    reply.erase(end, reply.end());
    return isText;
}

// 0 for anything but the number of secrets.
int RequestCount(const Descriptor& socket, const std::string& request) {
    crypto::SecretVector reply;
    if (!Request(socket, request, reply))
        return 0;
    const std::string_view text = AsText(reply);
    // sizeof counts the zero of the tag, which makes it the length of the tag and one digit. The
    // range from 1 to 3 keeps the index into Entry::secrets within its three places.
    const bool isCount = StartsWith(text, kCountTag) && text.size() == sizeof kCountTag &&
                         text.back() >= '1' && text.back() <= '3';
    return isCount ? text.back() - '0' : 0;
}

// A reply is a request, "-", the secret, "-" and a zero: callers rely on its length.
static_assert(kSecretBlockSize - kRequestSize - sizeof "--" == kLongestSecret);
// Takes the secret out from between the request with its dash and the closing dash: from the
// request followed by "-1234-" it keeps 1234. Dashes inside the secret survive, because only the
// two ends are cut.
bool RequestSecret(const Descriptor& socket, const std::string& request,
                   crypto::SecretVector& secret) {
    crypto::SecretVector reply;
    if (!Request(socket, request, reply))
        return false;
    const std::string_view text = AsText(reply);
    // A lone dash stands for no secret. It succeeds and leaves the secret as it was, which is
    // empty in a new Entry.
    if (text == "-")
        return true;
    const std::string tag = request + "-";
    // The reply must be longer than the tag, or the tag's own dash would pass for the closing one.
    if (!StartsWith(text, tag) || text.size() <= tag.size() || text.back() != '-')
        return false;
    secret.assign(reply.begin() + static_cast<std::ptrdiff_t>(tag.size()), reply.end() - 1);
    return true;
}

bool RequestSecrets(const Descriptor& socket, std::string request, Entry& entry) {
    const int count = RequestCount(socket, request);
    if (count == 0)
        return false;
    // For kinds other than an MRZ the count only has to be valid; one secret is fetched whatever
    // it says.
    if (request != kMrzRequest)
        return RequestSecret(socket, request, entry.secrets[0]);
    // At least two lines are requested, even if the count is 1. The last character of the request
    // becomes the line's number, 1 to 3.
    for (int line = 0; line < std::max(count, 2); ++line) {
        request.back() = static_cast<char>('1' + line);
        if (!RequestSecret(socket, request, entry.secrets[static_cast<std::size_t>(line)]))
            return false;
    }
    return true;
}

DialogResult ReadEntry(const Descriptor& socket, const char* request, Entry& entry) {
    char word[kWordBlockSize + 1] = {};
    // No time limit is passed here, since this wait lasts as long as the user needs. The replies
    // in Request come from the program and get kTimeToAnswer.
    if (!Receive(socket, word, kWordBlockSize))
        return DialogResult::Unreachable;
    if (std::strcmp(word, kCancelled) == 0)
        return DialogResult::Cancelled;
    if (std::strcmp(word, kServerReady) != 0 || !RequestSecrets(socket, request, entry))
        return DialogResult::Unreachable;
    return DialogResult::Done;
}

Entry Ask(const std::vector<std::string>& arguments, const EntryTexts& texts, const char* request,
          OtherPrograms others) {
    Entry entry;
    PrompterWindow window;
    // Has to come before Open, because the new window would otherwise take the keys meant for the
    // other program.
    if (others == OtherPrograms::ComeFirst)
        window.AwaitOtherPrograms();
    Descriptor socket;
    entry.result = window.Open(arguments, {texts.begin(), texts.end()});
    if (entry.result == DialogResult::Done)
        entry.result = window.StartExchange(socket);
    if (entry.result != DialogResult::Done)
        return entry;
    entry.result = ReadEntry(socket, request, entry);
    window.EndExchange(socket);
    // An MRZ can fail at its second line when the first is already stored; a partial entry must
    // not get out.
    if (entry.result != DialogResult::Done)
        entry.secrets = {};
    return entry;
}

std::string Seconds(const ConfigHandle& settings, const char* key) {
    // Stands when the settings have no value for the key.
    std::int32_t seconds = 30;
    SYS_ConfigSearchInt(settings.get(), key, &seconds);
    return std::to_string(seconds);
}

} // namespace

Entry AskForSecret(Secret secret, const EntryTexts& texts, bool keyboard, OtherPrograms others) {
    for (const Kind& kind : kKinds) {
        if (kind.secret == secret)
            return Ask({std::string(kind.window) + (keyboard ? "_1" : "_0")}, texts, kind.request,
                       others);
    }
    return Entry();
}

Entry AskOnPinPad(const EntryTexts& texts, int minLength, int maxLength, const std::string& layout,
                  OtherPrograms others) {
    const ConfigHandle settings(SYS_ConfigOpen(SystemConfigPath("p11mux/conf").c_str()));
    // The window reads these by position, so their order matters. An empty layout is sent as a
    // space, which isn't ten different bytes and so gives a random order.
    return Ask({kSoftPinPad, layout.empty() ? " " : layout.substr(0, kLongestLayout),
                std::to_string(minLength), std::to_string(maxLength), Seconds(settings, "Timeout1"),
                Seconds(settings, "Timeout2")},
               texts, kCanRequest, others);
}

} // namespace VC
