// A machine whose readers the test plugs, fills and empties.
#pragma once

#include "FakeSCard.h"
#include "OwnMachine.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <utility>

namespace test {

constexpr unsigned long kEmpty = SCARD_STATE_EMPTY;
constexpr unsigned long kCard = SCARD_STATE_PRESENT;

class HubTest : public testing::Test {
protected:
    HubTest() {
        g_scard.ListReaders = [this](SCARDCONTEXT, LPCSTR, LPSTR names, DWORD* length) {
            return ListReaders(names, *length);
        };
        g_scard.GetStatusChange = [this](SCARDCONTEXT, DWORD timeout, SCARD_READERSTATE* states,
                                         DWORD count) {
            std::unique_lock hold(m_mutex);
            LONG code = SCARD_E_TIMEOUT;
            m_waits += timeout > 0;
            m_change.notify_all();
            m_change.wait_for(hold, std::chrono::milliseconds(timeout), [&] {
                code = Compare(states, count);
                return code != SCARD_E_TIMEOUT;
            });
            return code;
        };
    }

    void Change(const std::function<void()>& change) {
        const std::lock_guard hold(m_mutex);
        change();
        m_change.notify_all();
    }
    void Set(const std::string& reader, unsigned long state) {
        Change([&] { m_readers[reader] = state; });
    }
    void Fail(LONG code) {
        Change([&] { m_failure = code; });
    }

    int Waits() {
        const std::lock_guard hold(m_mutex);
        return m_waits;
    }
    // Returns once that many waits for a change have begun in all.
    void AwaitWaits(int count) {
        std::unique_lock hold(m_mutex);
        EXPECT_TRUE(m_change.wait_for(hold, kPatience, [&] { return m_waits >= count; }));
    }

    // The shared context of the reader, used as a card unit does.
    static SCU::SharedContext& Open(const std::string& reader) {
        SCU::SharedContext& context =
            SCU::ContextStore::GetContext(SCU::ContextStore::CreateContext(reader));
        context.SetState(SCU::State_Connected);
        return context;
    }
    static bool IsOpen(const SCU::SharedContext& context) { return context.GetState() != 0; }

    static constexpr std::chrono::seconds kPatience{20};
    const std::string m_reader = "Reader " + std::to_string(getpid());
    const std::string m_other = m_reader + " too";

    const OwnMachine m_machine;
    const TempDir m_settings;
    std::map<std::string, unsigned long> m_readers;

private:
    LONG ListReaders(char* names, DWORD& length) {
        const std::lock_guard hold(m_mutex);
        std::string text;
        for (const auto& [name, state] : m_readers)
            text.append(name).push_back('\0');
        text.push_back('\0');
        const DWORD capacity = std::exchange(length, text.size());
        if (m_failure != 0 || m_readers.empty())
            return m_failure != 0 ? m_failure : SCARD_E_NO_READERS_AVAILABLE;
        if (capacity < text.size())
            return SCARD_E_INSUFFICIENT_BUFFER;
        std::copy(text.begin(), text.end(), names);
        return SCARD_S_SUCCESS;
    }

    LONG Compare(SCARD_READERSTATE* states, DWORD count) const {
        LONG code = m_failure != 0 ? m_failure : SCARD_E_TIMEOUT;
        for (DWORD i = 0; i < count && m_failure == 0; ++i) {
            const auto reader = m_readers.find(states[i].szReader);
            if (reader == m_readers.end())
                return SCARD_E_UNKNOWN_READER;
            states[i].dwEventState = reader->second;
            if (states[i].dwCurrentState == reader->second)
                continue;
            states[i].dwEventState |= SCARD_STATE_CHANGED;
            code = SCARD_S_SUCCESS;
        }
        return code;
    }

    const ScopedEnv m_environment{"VC_PATH", m_settings.Path()};
    std::mutex m_mutex;
    std::condition_variable m_change;
    LONG m_failure = 0;
    int m_waits = 0;
};

} // namespace test
