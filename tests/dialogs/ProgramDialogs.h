// A program that uses a card, with its user in front of the real PinPrompter.
#pragma once

#include "Host.h"

#include <p11-kit/pkcs11.h>

#include <chrono>
#include <future>
#include <memory>
#include <utility>
#include <vector>

// Base is a ProgramWithCard. The library isn't started yet.
template <typename Base>
class ProgramDialogs : public Base {
protected:
    template <typename Card>
    explicit ProgramDialogs(std::shared_ptr<Card> card) : Base(std::move(card)) {
        // Other programs that had to wait for a dialog would wait for good.
        test::WriteFile(this->m_settings / "sem.cnf", "TimeOutDelay : 100000\n");
        InstallPrompter();
    }

    struct Step {
        const char* window;
        const char* keys;
    };
    // The result of a call that shows these windows, one after another.
    template <typename Call>
    CK_RV Answer(const Call& call, const std::vector<Step>& steps) {
        std::future<CK_RV> result = std::async(std::launch::async, call);
        try {
            for (const Step& step : steps) {
                m_desktop.WaitForWindow(step.window);
                m_desktop.Press(step.keys);
                m_desktop.WaitForNoWindow(step.window);
            }
        } catch (...) {
            this->Pull(); // else the test would wait for the call
            throw;
        }
        return result.get();
    }

    // The result of a call during which the card is pulled, once the window is there. It must end
    // soon.
    template <typename Call>
    CK_RV PullDuring(const Call& call, const char* window) {
        std::future<CK_RV> result = std::async(std::launch::async, call);
        m_desktop.WaitForWindow(window);
        this->Pull();
        EXPECT_EQ(result.wait_for(test::kSoon), std::future_status::ready);
        m_desktop.WaitForNoWindow(window);
        return result.get();
    }

    const test::ScopedEnv m_language{"LANGUAGE", "en"};
    test::Desktop& m_desktop = test::Desktop::Get();
};
