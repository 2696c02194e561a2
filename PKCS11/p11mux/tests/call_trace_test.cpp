/*
 * Compares the texts that the call trace writes on entry and exit of the PKCS#11 functions with
 * expected ones. Samples makes arguments for each exported function from its parameter types, and
 * Short removes what differs between runs, so that the whole output can be held against one text
 * file. Further tests cover null pointers, failed calls, handles and templates. The last ones
 * write to a real log and look at which of many polls appear there.
 */
#include "p11mux/calls/call_trace.h"

#include "TestLog.h"
#include "TokenModule/extensions.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <type_traits>
#include <vector>

namespace {

using namespace trace_form;

// A description of the function and its arguments in the order of its parameters, each as a
// number, pointers included.
struct Call {
    CallText text;
    std::vector<CK_ULONG> values;
};

// Arguments for any function. Numbers are 2, and two of everything stand in each buffer and list.
struct Samples {
    bool areNull = false;
    char bytes[33] = "0123456789 123456789 123456789 1";
    CK_ULONG numbers[2] = {2, 2};
    // These point into the bytes of the same object, so a copy of Samples would still refer to the
    // original; it is passed by reference.
    CK_ATTRIBUTE attributes[2] = {{CKA_LABEL, bytes, 4}, {CKA_VALUE, bytes, 4}};
    CK_MECHANISM mechanism = {CKM_SHA_1, nullptr, 0};
    char record[512] = {};

    template <typename T>
    CK_ULONG Of() {
        // Pointers of the types not named below get this block of zeros, which has to be as large
        // as any record that is read through them.
        const void* sample = record;
        if constexpr (!std::is_pointer_v<T>)
            return 2;
        else if constexpr (std::is_same_v<T, CK_BYTE*>)
            sample = bytes;
        else if constexpr (std::is_same_v<T, CK_ULONG*>)
            sample = numbers;
        else if constexpr (std::is_same_v<T, CK_ATTRIBUTE*>)
            sample = attributes;
        else if constexpr (std::is_same_v<T, CK_MECHANISM*>)
            sample = &mechanism;
        // Only pointers become null; counts and flags stay 2, so a list can claim two entries and
        // have no address.
        return areNull ? 0 : reinterpret_cast<CK_ULONG>(sample);
    }

    // Takes the function pointer just for its type, from which the parameters are deduced; it is
    // never called, and a null pointer will do.
    template <typename... Parameters>
    std::vector<CK_ULONG> For(CK_RV (*)(Parameters...)) {
        return {Of<Parameters>()...};
    }

    std::vector<Call> Calls() {
        // The list of exports is included with a macro that turns each entry into a Call, so a
        // function added there is tested without a change here.
        return {
#define EXPORT(name, operation, labelWidth, ...)                                                   \
    {{#name, labelWidth, {__VA_ARGS__}}, For(static_cast<decltype(name)*>(nullptr))},
#include "p11mux/calls/exported_functions.inc"
        };
    }
};

// On one line, with "@" for addresses and "{}" for records, templates and mechanisms.
std::string Short(const std::string& text) {
    std::string line;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\n') {
            line += "\\n";
        } else if (text.compare(i, 2, "0x") == 0) {
            line += '@';
            // Stops at the last digit, since the loop goes on by one: "0x7f, " becomes "@, ". At
            // the end of the text this gives a position beyond it, which ends the loop.
            i = text.find_first_not_of("0123456789abcdef", i + 2) - 1;
        } else if (text[i] == '{') {
            line += "{}";
            // Jumps to the closing brace on a line of its own, so the whole record shrinks to
            // "{}".
            i = text.find("\n   }", i) + 4;
        } else {
            line += text[i];
        }
    }
    return line + "\n";
}

std::string AllTexts(Samples& samples) {
    std::string texts;
    for (const auto& [text, values] : samples.Calls())
        texts += text.function + (" " + Short(EntryText(text, values.data()))) +
                 Short(ExitText(text, values.data(), CKR_OK));
    return texts;
}

TEST(CallTexts, ShowEveryFunctionWithoutItsSecrets) {
    Samples samples;
    // Compares everything at once, so a change in any text needs the same change in the expected
    // file.
    EXPECT_EQ(AllTexts(samples), test::ReadFile(CALL_TEXTS));
}

TEST(CallTexts, ShowAttributesOnceTheyAreRead) {
    Samples samples;
    // The text has a single argument, a template whose values are known only after the call. The
    // label is then shown, but the value stands as eight stars whatever its length, here 4.
    const CallText text{"", 0, {TemplateOutput("t")}};
    const CK_ULONG values[] = {samples.Of<CK_ATTRIBUTE*>(), 2};
    const std::string unread = "CKA_LABEL             = NULL_PTR (4)\n"
                               "       CKA_VALUE             = NULL_PTR (4)\n";
    const std::string read = "CKA_LABEL             = 0123 (4)\n"
                             "       CKA_VALUE             = ******** (4)\n";
    EXPECT_NE(EntryText(text, values).find(unread), std::string::npos);
    // After a failed call the values may not be there, so the exit looks like the entry.
    EXPECT_NE(ExitText(text, values, CKR_BUFFER_TOO_SMALL).find(unread), std::string::npos);
    EXPECT_NE(ExitText(text, values, CKR_OK).find(read), std::string::npos);
}

TEST(CallTexts, TakeNothingFromTheBuffersOfAFailedCall) {
    Samples samples;
    for (const auto& [text, values] : samples.Calls()) {
        const std::string exit = Short(ExitText(text, values.data(), CKR_BUFFER_TOO_SMALL));
        // The sample bytes begin with "01", so finding that means a buffer was printed. Addresses
        // can't cause a false alarm, because Short has replaced them.
        EXPECT_EQ(exit.find("01"), exit.npos) << exit;
    }
}

TEST(CallTexts, StandNullPointers) {
    Samples samples;
    samples.areNull = true;
    const std::string texts = AllTexts(samples);
    for (const char* expected : {
             "C_GetFunctionList -->\\n   ppFunctionList = NULL_PTR\\n   \n"
             "<--\\n  ppFunctionList = NULL_PTR\\n   \n",
             "   pTemplate = (nil) (NULL_PTR) \\n   ulCount   = 2\\n\n"
             "<--\\n   pTemplate = (nil) (NULL_PTR)\\n\n",
             "   pulCount         = (nil) (NULL_PTR)\\n\n",
         })
        EXPECT_NE(texts.find(expected), texts.npos) << expected;
}

TEST(CallTexts, TellTheIndexInAHandle) {
    const CallText text{"", 0, {Session("s"), Slot("i"), Object("o")}};
    // 0x80010000 is the 2147549184 of the expected text. The index follows in brackets and counts
    // from 0, so slot 1 has index 0.
    const CK_ULONG some[] = {33, 1, 0x80010000};
    EXPECT_EQ(EntryText(text, some), "-->\n   s = 33 (1),\n   i = 1 (0),\n   o = 2147549184 (0)\n");
    const CK_ULONG none[] = {0, 0, 0};
    // A handle of 0 has no index, and counting down from it gives -1: shown as such for the slot,
    // as 0xFFF (4095) for the session and as 0x7FFF (32767) for the object.
    EXPECT_EQ(EntryText(text, none), "-->\n   s = 0 (4095),\n   i = 0 (-1),\n   o = 0 (32767)\n");
}

// ---- Which calls are traced ----

class TracedPolls : public test::LogTest {
protected:
    TracedPolls() : LogTest("p11mux") {}

    // Polls that find something at the tenth; gives the first lines of all texts.
    std::string Poll(int count) {
        CLogger tracer;
        const CallText text{"C_WaitForSlotEvent", 0, {WaitFlags("flags")}};
        const CK_ULONG flags = CKF_DONT_BLOCK;
        // The trace is a temporary, so each poll's entry and exit are finished before the next
        // begins.
        for (int i = 1; i <= count; ++i)
            CallTrace(tracer, text, &flags).End(i == 10 ? CKR_OK : CKR_NO_EVENT);
        std::istringstream log(m_log->Text());
        std::string lines;
        for (std::string line; std::getline(log, line);) {
            // Keeps only the lines that open an entry or exit, without line breaks, so the result
            // is one string to compare.
            if (line.compare(0, 4, "(-->") == 0 || line.compare(0, 4, "(<--") == 0)
                lines += line;
        }
        return lines;
    }
};

TEST_F(TracedPolls, AreTheFirstAndTheSuccessful) {
    std::string settings = test::ReadFile(m_log->Settings());
    // Cuts the settings from this entry to their end. Were it missing, erase would throw and the
    // test would fail.
    settings.erase(settings.find("Log.Level.CRITICAL"));
    test::WriteFile(m_log->Settings(), settings);
    // Polls 1, 10 and 11 are traced: the first, the one that found something, and the first after
    // it. Polls 2 to 9 and 12 leave nothing.
    EXPECT_EQ(Poll(12), "(-->(<-- (Initial call)(-->(<-- (Call #10)(-->(<-- (Initial call)");
}

TEST_F(TracedPolls, AreAllWithCriticalLines) {
    EXPECT_EQ(Poll(3), "(-->(<--(-->(<--(-->(<--");
}

} // namespace
