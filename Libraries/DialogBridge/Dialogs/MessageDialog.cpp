/*
 * Shows message boxes through a PrompterWindow and turns the words it sends back into a
 * DialogResult. A box that asks something goes through Open, StartExchange, ReadAnswer and
 * EndExchange in this order; one that asks nothing ends after Open, with at most a closing time
 * set.
 */
#include "DialogBridge/Dialogs/MessageDialog.h"

#include "DialogBridge/Protocol/PinProtocol.h"

#include <cstdio>
#include <cstring>

namespace VC {

namespace {

using std::chrono::seconds;

struct Answer {
    const char* word;
    DialogResult result;
};
constexpr Answer kAnswers[] = {
    {kOkPressed, DialogResult::Done},
    {kCancelled, DialogResult::Cancelled},
    {kRetryPressed, DialogResult::Retry},
};

DialogResult Open(PrompterWindow& window, const std::vector<std::string>& arguments,
                  std::wstring_view title, std::wstring_view text) {
    return window.Open(arguments, {title.empty() ? L" " : title, text});
}

// Nobody would find out later that the box isn't there.
DialogResult WithoutAnswer(DialogResult result) {
    return result == DialogResult::Unreachable ? DialogResult::Failed : result;
}

// Skips words that aren't in kAnswers and reads on, so only a known word or the end of the
// connection ends the loop.
DialogResult ReadAnswer(const Descriptor& socket) {
    // The extra byte stays zero and ends the word for strcmp even when the block is full.
    char word[kWordBlockSize + 1] = {};
    while (Receive(socket, word, kWordBlockSize)) {
        for (const Answer& answer : kAnswers) {
            if (std::strcmp(word, answer.word) == 0)
                return answer.result;
        }
    }
    return DialogResult::Unreachable;
}

} // namespace

DialogResult ShowMessage(std::wstring_view title, std::wstring_view text, int style,
                         int timeoutMs) {
    PrompterWindow window;
    DialogResult result = Open(window, {kMessageBox, std::to_string(style)}, title, text);
    if (style == InformationStyle || style == WarningStyle) {
        // 999 ms become 1 second, 1000 and 1500 ms become 2, and a negative time becomes 0. Zero
        // sets no closing time.
        if (result == DialogResult::Done && timeoutMs != 0)
            window.CloseAfter(seconds(timeoutMs < 0 ? 0 : timeoutMs / 1000 + 1));
        return WithoutAnswer(result);
    }
    Descriptor socket;
    if (result == DialogResult::Done)
        result = window.StartExchange(socket);
    if (result != DialogResult::Done)
        return result;
    result = ReadAnswer(socket);
    window.EndExchange(socket);
    return result;
}

DialogResult ShowLabelledMessage(std::wstring_view title, std::wstring_view text,
                                 const std::string& label, unsigned long colour) {
    // Two hex digits for each byte and the zero. Leading zeros are dropped: 0x00FF00 is sent as
    // FF00.
    char digits[2 * sizeof colour + 1];
    std::snprintf(digits, sizeof digits, "%lX", colour);
    PrompterWindow window;
    return WithoutAnswer(Open(window, {kLabelledBox, label, digits}, title, text));
}

} // namespace VC
