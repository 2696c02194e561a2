// A card in a reader with a PIN pad, and a user who enters PINs there.
#pragma once

#include "CardType.h"
#include "FakePinPad.h"

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace test {

// What the user enters stands in m_entries, one text for each question; one who runs out of them
// cancels.
class PinPadWithCard : public FakePinPad {
protected:
    static constexpr char kReader[] = "Reader";
    static constexpr DWORD kVerifyPin = 6;
    static constexpr DWORD kModifyPin = 7;

    // After SetReader.
    void PutIn(std::shared_ptr<CardType> card) {
        // From here on the calls reach the card. Those that only manage the connection merely
        // succeed.
        g_scard.Connect = [](SCARDCONTEXT, LPCSTR, DWORD, DWORD, SCARDHANDLE* handle,
                             DWORD* protocol) -> LONG {
            *handle = 1;
            *protocol = SCARD_PROTOCOL_T1;
            return 0;
        };
        g_scard.Disconnect = [](SCARDHANDLE, DWORD) -> LONG { return 0; };
        g_scard.BeginTransaction = [](SCARDHANDLE) -> LONG { return 0; };
        g_scard.EndTransaction = [](SCARDHANDLE, DWORD) -> LONG { return 0; };
        g_scard.GetStatusChange = [](SCARDCONTEXT, DWORD, SCARD_READERSTATE* state, DWORD) -> LONG {
            state->dwEventState = SCARD_STATE_PRESENT;
            return 0;
        };
        // The functions share ownership of the card but hold a plain pointer to this object, so
        // they must not be called after its end.
        g_scard.Status = [this, card](SCARDHANDLE, LPSTR reader, DWORD* length, DWORD* state,
                                      DWORD* protocol, BYTE* atr, DWORD* atrLength) -> LONG {
            // The caller's buffer needs seven bytes, as the length counts the final zero.
            std::strcpy(reader, kReader);
            *length = sizeof kReader;
            *state = SCARD_PRESENT;
            *protocol = SCARD_PROTOCOL_T1;
            const Bytes bytes = card->Atr();
            std::copy(bytes.begin(), bytes.end(), atr);
            *atrLength = bytes.size();
            // The output is filled in even when m_status is a failure.
            return m_status;
        };
        g_scard.Transmit = [card](SCARDHANDLE, const SCARD_IO_REQUEST*, const BYTE* command,
                                  DWORD length, SCARD_IO_REQUEST*, BYTE* out,
                                  DWORD* outLength) -> LONG {
            return Give(card->Process({command, command + length}), out, outLength);
        };
        // The function that was there before still answers what isn't an entry, and entries while
        // m_failures is above zero. That is why the reader has to be set first.
        const auto control = g_scard.Control;
        g_scard.Control = [=](SCARDHANDLE handle, DWORD code, LPCVOID in, DWORD length, LPVOID out,
                              DWORD outLength, DWORD* returned) -> LONG {
            const bool isEntry = code == kVerifyPin || code == kModifyPin;
            // Runs before the entry, even one that is going to fail.
            if (isEntry && m_onEntry)
                m_onEntry();
            if (!isEntry || m_failures > 0)
                return control(handle, code, in, length, out, outLength, returned);
            const auto* const bytes = static_cast<const BYTE*>(in);
            return Give(Enter(*card, code, {bytes, bytes + length}), static_cast<BYTE*>(out),
                        returned);
        };
    }

    static LONG Give(const Bytes& answer, BYTE* out, DWORD* length) {
        std::copy(answer.begin(), answer.end(), out);
        *length = answer.size();
        return 0;
    }

    // What a reader does with its orders.
    Bytes Enter(CardType& card, DWORD code, const Bytes& order) {
        const bool isChange = code == kModifyPin;
        const std::size_t fields = isChange ? 20 : 15;
        // Behind the fields stand four more bytes and then the command for the card, which thus
        // begins at byte 19 to verify a PIN and at byte 24 to change one.
        Bytes command(order.begin() + fields + 4, order.end());
        m_orders.push_back(ToHex(order));
        // The shortest length first, then the longest. The order has them the other way round, as
        // the two bytes of a little-endian number.
        m_limits = {order[isChange ? 8 : 6], order[isChange ? 7 : 5]};
        const bool asksOld = isChange && (order[9] & 2) != 0;
        // To verify, the PIN goes to the start of the command's data. A change says itself where
        // the old and the new one belong.
        std::vector<std::size_t> places = {0};
        if (isChange)
            places = asksOld ? std::vector<std::size_t>{order[5], order[6]}
                             : std::vector<std::size_t>{order[6]};
        for (const std::size_t place : places) {
            // The card gets no command then, but entries for earlier places are used up.
            if (m_entries.empty())
                return {0x64, 0x01};
            const std::string entry = m_entries.front();
            m_entries.erase(m_entries.begin());
            // Five bytes of header precede the data: "1234" for place 8 overwrites bytes 13 to 16.
            // What the command has behind them stays as padding.
            std::copy(entry.begin(), entry.end(), command.begin() + 5 + place);
        }
        return card.Process(command);
    }

    std::vector<std::string> m_entries;
    std::vector<std::string> m_orders; // that the reader got for entries
    std::function<void()> m_onEntry;
    std::pair<int, int> m_limits; // of the PIN, as the reader was told them
};

} // namespace test
