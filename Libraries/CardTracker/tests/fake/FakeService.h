// A PC/SC service whose readers change when the test says so.
#pragma once

#include "FakeSCard.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <map>
#include <mutex>
#include <string>

// Must outlive the threads that use it.
class FakeService {
public:
    // The lower 16 bits of a state hold such flags; the upper 16 hold the number that Set gives.
    static constexpr DWORD kEmpty = SCARD_STATE_EMPTY;
    static constexpr DWORD kCard = SCARD_STATE_PRESENT;
    static constexpr DWORD kMuteCard = SCARD_STATE_PRESENT | SCARD_STATE_MUTE;

    FakeService() {
        test::g_scard.ListReaders = [this](SCARDCONTEXT, LPCSTR, LPSTR out, DWORD* length) {
            return List(out, length);
        };
        test::g_scard.GetStatusChange = [this](SCARDCONTEXT, DWORD ms, SCARD_READERSTATE* states,
                                               DWORD count) { return Wait(ms, states, count); };
        test::g_scard.Cancel = [this](SCARDCONTEXT) -> LONG {
            const std::lock_guard<std::mutex> lock(m_mutex);
            // A cancellation while no wait goes on is lost: it doesn't end the next one.
            if (m_isWaiting)
                End(SCARD_E_CANCELLED);
            return SCARD_S_SUCCESS;
        };
    }

    // Plugs the reader in, or changes what is in it: that is another card then, even when it looks
    // the same.
    void Set(const std::string& reader, DWORD state) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        // Adds 1 only for a new reader. It has to come before the next line, which creates the
        // entry.
        m_plugged += m_readers.count(reader) == 0;
        // The shift binds first, so the count lands in the upper half. The third call of Set, with
        // kCard (0x20), stores 0x00020020; the count is shared by the readers, so two calls don't
        // give the same number until it overflows 16 bits.
        m_readers[reader] = state | m_count++ << 16;
        m_changed.notify_all();
    }

    // The same card answers again, or no longer.
    void Reset(const std::string& reader, DWORD state) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        // Keeps the number in the upper half, by which a tracker knows the card as the same.
        m_readers[reader] = state | (m_readers[reader] & 0xFFFF0000);
        m_changed.notify_all();
    }

    void Unplug(const std::string& reader) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_readers.erase(reader);
        ++m_plugged;
        m_changed.notify_all();
    }

    // Lets a wait end with that code, the next one when none goes on.
    void EndWait(LONG result) {
        std::unique_lock<std::mutex> lock(m_mutex);
        m_changed.wait(lock, [this] { return m_isWaiting; });
        End(result);
    }

    void AwaitWait() {
        std::unique_lock<std::mutex> lock(m_mutex);
        m_changed.wait(lock, [this] { return m_isWaiting; });
    }

private:
    // The caller holds m_mutex. Clearing m_isWaiting here, not only when the waiting thread wakes,
    // makes a second EndWait wait for the next wait instead of overwriting this result.
    void End(LONG result) {
        m_result = result;
        m_isWaiting = false;
        m_changed.notify_all();
    }

    LONG List(LPSTR out, DWORD* length) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        std::string list;
        // Each name ends with a null character and the list with one more: "A" and "B" take 5
        // characters.
        for (const auto& [name, state] : m_readers)
            list += name + '\0';
        list += '\0';
        // A null buffer only asks for the length. One that is too short gets nothing, and the
        // length stays as it was.
        if (out != nullptr && *length < list.size())
            return SCARD_E_INSUFFICIENT_BUFFER;
        if (out != nullptr)
            list.copy(out, list.size());
        *length = list.size();
        return m_readers.empty() ? SCARD_E_NO_READERS_AVAILABLE : SCARD_S_SUCCESS;
    }

    LONG Wait(DWORD ms, SCARD_READERSTATE* states, DWORD count) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
        std::unique_lock<std::mutex> lock(m_mutex);
        if (count > PCSCLITE_MAX_READERS_CONTEXTS)
            return SCARD_E_INVALID_PARAMETER;
        // Names that begin with a backslash are pseudo-readers, which m_readers doesn't hold.
        for (DWORD i = 0; i < count; ++i)
            if (states[i].szReader[0] != '\\' && m_readers.count(states[i].szReader) == 0)
                return SCARD_E_UNKNOWN_READER;
        // The pseudo-reader tells only of readers that come or go during this wait; what happened
        // before has to be found by listing.
        const int plugged = m_plugged;
        m_result = SCARD_S_SUCCESS;
        // A query with 0 ms isn't a wait, so Cancel and EndWait don't touch it.
        m_isWaiting = ms != 0;
        m_changed.notify_all();
        LONG result = SCARD_S_SUCCESS;
        // A change wins over a code that End has set: result is read from m_result only when
        // Update finds nothing. After a timeout the loop looks once more, then leaves with
        // SCARD_E_TIMEOUT; a code set by End in the meantime isn't overwritten.
        while (!Update(states, count, plugged) && (result = m_result) == SCARD_S_SUCCESS)
            if (m_changed.wait_until(lock, end) == std::cv_status::timeout &&
                m_result == SCARD_S_SUCCESS)
                m_result = SCARD_E_TIMEOUT;
        m_isWaiting = false;
        return result;
    }

    // A reader that was just plugged in doesn't.
    static bool TellsCard(DWORD state) { return (state & (kEmpty | kCard)) != 0; }

    // To those who know 0 events the service doesn't report another number.
    static bool IsReported(DWORD known, DWORD now) {
        constexpr DWORD kCount = 0xFFFF0000;
        // Known 0x20 and now 0x00020020 is no change, since the caller knows no number; known
        // 0x00010020 is one, as the number differs.
        return (known & kCount) != 0 ? known != now : known != (now & ~kCount);
    }

    // The caller holds m_mutex. Goes through the whole array even after a change, because each
    // event state has to be filled in.
    bool Update(SCARD_READERSTATE* states, DWORD count, int plugged) const {
        bool isChanged = false;
        for (SCARD_READERSTATE* state = states; state != states + count; ++state) {
            DWORD now = 0;
            bool isNew = m_plugged != plugged;
            if (state->szReader[0] != '\\') {
                const auto reader = m_readers.find(state->szReader);
                now = reader != m_readers.end() ? reader->second
                                                : SCARD_STATE_UNKNOWN | SCARD_STATE_UNAVAILABLE;
                // Callers may hand back the last event state as the current one, with this flag
                // still in it.
                const DWORD known = state->dwCurrentState & ~DWORD{SCARD_STATE_CHANGED};
                isNew = (known == SCARD_STATE_UNAWARE || TellsCard(known)) && TellsCard(now) &&
                        IsReported(known, now);
                // Only a card that is present and not mute has an ATR; its length is all that is
                // set here.
                state->cbAtr = (now & kMuteCard) == kCard ? 2 : 0;
            }
            state->dwEventState = now | (isNew ? SCARD_STATE_CHANGED : 0);
            isChanged = isChanged || isNew;
        }
        return isChanged;
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Sorted by name, so List gives the readers in alphabetical order.
    std::map<std::string, DWORD> m_readers;
    DWORD m_count = 0;
    int m_plugged = 0;
    bool m_isWaiting = false;
    LONG m_result = SCARD_S_SUCCESS;
};
