// A card in a reader that says what the test wants.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Terminal.h"

#include <algorithm>
#include <deque>
#include <string>
#include <utility>
#include <vector>

namespace test {

// The spaces that ToString may put between bytes are removed, so that the only spaces in a logged
// command are those between its header, data and length.
inline std::string Hex(const VC::ByteVectorBase& bytes) {
    std::string text = bytes.ToString();
    text.erase(std::remove(text.begin(), text.end(), ' '), text.end());
    return text;
}

// A test fills the answers, runs the code and compares what Sent() returns. Answers are taken
// strictly in order, whatever the command is, so a script has to follow the exact sequence of
// commands.
class ScriptedTerminal : public IAS::CTerminal {
public:
    using Texts = std::vector<std::string>;

    // Data and status word in hexadecimal digits, one answer a command; then `otherwise`.
    std::deque<std::string> answers;
    std::string otherwise = "9000";

    // The commands since the last call: "00A4000C 3F00 256", with the longest answer at the end.
    // More than 20 bytes of data are only counted: "(255)". A reset is "reset".
    Texts Sent() { return std::exchange(m_sent, {}); }

    VC::ByteVector atr() const override { return VC::ByteVector(); }
    std::string name() const override { return "Reader"; }
    void reset() override { m_sent.emplace_back("reset"); }

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override {
        // Checked before anything is logged or taken from the script, so a command over the limits
        // leaves both as they were. With the defaults, 255 bytes of data and an answer of 256 just
        // pass.
        if (data.size() > m_maxSendSize || le > static_cast<unsigned long>(m_maxReceiveSize))
            throw VC::CardFrameworkException(VC::ExcIllegalParameter);
        const unsigned char header[] = {cla, ins, p1, p2};
        const std::string text =
            data.size() > 20 ? "(" + std::to_string(data.size()) + ")" : Hex(data);
        // Without data only one space stays: reading at offset 0 is "00B00000 256", not "00B00000
        // 256".
        m_sent.push_back(Hex({header, 4}) + " " + text + (text.empty() ? "" : " ") +
                         std::to_string(le));
        std::string answer = otherwise;
        if (!answers.empty()) {
            answer = answers.front();
            answers.pop_front();
        }
        const VC::ByteVector bytes(answer.c_str());
        // The last two bytes are the status word: "63C1" gives length 0, an empty response and
        // 0x63C1. An answer therefore needs at least four digits.
        const int length = bytes.size() - 2;
        response = VC::ByteVectorBase(bytes.begin(), length);
        sw = static_cast<unsigned short>(bytes[length] << 8 | bytes[length + 1]);
    }

    bool supportsTransmitCount() const override { return false; }
    unsigned long transmitCount() const override { return 0; }
    unsigned long transmitCountLocal() const override { return 0; }

    // Derived from the receive size, so setMaxReceiveSize() with more than 256 turns it on as
    // well.
    bool extendedLengthSupport() const override { return m_maxReceiveSize > 256; }
    void setExtendedLengthSupport(bool on) override {
        m_maxReceiveSize = on ? 65536 : 256;
        m_maxSendSize = on ? 65535 : 255;
    }
    void setMaxReceiveSize(int n) override { m_maxReceiveSize = n; }
    int maxReceiveSize() const override { return m_maxReceiveSize; }
    void setMaxSendSize(int n) override { m_maxSendSize = n; }
    int maxSendSize() const override { return m_maxSendSize; }

    bool addCommandFilter(unsigned char, unsigned char) override { return false; }
    bool removeCommandFilter(unsigned char, unsigned char) override { return false; }
    void clearCommandFilter() override {}
    bool isContactless() override { return false; }
    void setContactless(bool) override {}

private:
    // Sent() moves this out and leaves it empty, so each comparison covers only the commands since
    // the one before.
    Texts m_sent;
    int m_maxReceiveSize = 256;
    int m_maxSendSize = 255;
};

} // namespace test
