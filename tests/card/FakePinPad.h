// A reader with a PIN pad, which no virtual reader has.
#pragma once

#include "FakeSCard.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <reader.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <vector>

namespace test {

// Features as the reader lists them; the control code of each is its tag.
inline const std::string kVerify = "060400000006";
inline const std::string kModify = "070400000007";
inline const std::string kMessages = "0c040000000c";
inline const std::string kDisplay = "110400000011";
// Entries of a list simply follow one another, so lists are joined as text.
inline const std::string kDirect = kVerify + kModify;

inline const std::string kMemoryModel = "5665785477524332";
inline const std::string kXiSign = "XIRING XI-SIGN USB V2";

inline constexpr DWORD kWriteMemory = SCARD_CTL_CODE(2048);
inline constexpr DWORD kAskModel = SCARD_CTL_CODE(2049);
inline constexpr LONG kReset = SCARD_W_RESET_CARD;
inline constexpr LONG kBroken = SCARD_F_COMM_ERROR;

// For answers that are plain text, as m_answers holds hexadecimal digits.
inline std::string Hex(const std::string& text) {
    return ToHex(Bytes(text.begin(), text.end()));
}

// Two digits for each byte: Zeros(2) is "0000".
inline std::string Zeros(int bytes) {
    return ToHex(Bytes(bytes));
}

// A template with the command and usual lengths.
template <typename Template>
Template Command(const std::string& apdu) {
    // The braces set all other fields to zero, so a test only fills in what it is about. The
    // command has to fit into the template's array.
    Template command{};
    const Bytes bytes = FromHex(apdu);
    std::copy(bytes.begin(), bytes.end(), command.apdu);
    command.minLength = 4;
    command.maxLength = 12;
    return command;
}

// The test fixture: the reader answers what the test says and notes what it gets.
class FakePinPad : public testing::Test {
protected:
    FakePinPad() {
        // The functions read the members at each call, so a test can change answers and results
        // between calls.
        g_scard.Control = [this](SCARDHANDLE, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                                 DWORD outLength, DWORD* returned) -> LONG {
            // Noted before anything can fail, so m_sent also holds the calls that got an error.
            m_sent.push_back(ToHex(static_cast<const unsigned char*>(in), length));
            m_lastCode = code;
            // With m_failures at 2, two calls fail and the third is answered; this allows tests of
            // repeated tries.
            if (m_failures > 0) {
                --m_failures;
                return m_failure;
            }
            // A code without an entry is refused, while one with an empty text succeeds and
            // returns no bytes.
            const auto answer = m_answers.find(code);
            if (answer == m_answers.end())
                return SCARD_E_UNSUPPORTED_FEATURE;
            const Bytes bytes = FromHex(answer->second);
            std::copy_n(bytes.begin(), std::min<std::size_t>(bytes.size(), outLength),
                        static_cast<unsigned char*>(out));
            *returned = bytes.size();
            return 0;
        };
        g_scard.Status = [this](SCARDHANDLE, LPSTR name, DWORD* length, DWORD*, DWORD*, BYTE*,
                                DWORD*) -> LONG {
            // The length must have room for the final zero: "Reader" needs 7, so 6 is too short.
            // The needed length is reported either way, and m_status only counts when the name
            // fits.
            const bool isTooLong = m_name.size() >= *length;
            std::strncpy(name, m_name.c_str(), *length);
            *length = m_name.size() + 1;
            return isTooLong ? SCARD_E_INSUFFICIENT_BUFFER : m_status;
        };
        // Reconnecting must share the card and leave it as it is; another mode fails the test but
        // still gets the result.
        g_scard.Reconnect = [this](SCARDHANDLE, DWORD share, DWORD, DWORD how, DWORD*) -> LONG {
            EXPECT_EQ(share, DWORD{SCARD_SHARE_SHARED});
            EXPECT_EQ(how, DWORD{SCARD_LEAVE_CARD});
            ++m_reconnects;
            return m_reconnectResult;
        };
        SetReader(kDirect + kMessages);
    }

    void SetReader(const std::string& features, const std::string& model = "") {
        // Replaces all answers, so a test adds its own after this call. The codes for messages and
        // for writing the memory succeed with nothing to return.
        m_answers = {{CM_IOCTL_GET_FEATURE_REQUEST, features}, {0x0C, ""}, {kWriteMemory, ""}};
        if (!model.empty())
            m_answers[kAskModel] = model;
    }

    // The values are hexadecimal digits, decoded when the reader is asked.
    std::map<DWORD, std::string> m_answers; // by control code
    std::string m_name = "Reader";
    LONG m_status = 0;
    LONG m_reconnectResult = 0;
    // Returned as long as m_failures is above zero, whatever the control code.
    LONG m_failure = kBroken; // of the next calls
    int m_failures = 0;
    std::vector<std::string> m_sent;
    DWORD m_lastCode = 0;
    int m_reconnects = 0;
};

} // namespace test
