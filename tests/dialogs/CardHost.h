// A program that uses a card, with its user in front of the real PinPrompter.
#pragma once

#include "CoreLib/tests/FailureOf.h"
#include "Host.h"
#include "IAS/SRC/tests/service/OpenedCard.h"

#include <future>
#include <memory>
#include <string>
#include <utility>

class CardHost : public test::OpenedCardTest {
protected:
    using Failure = std::future<std::string>;

    explicit CardHost(std::shared_ptr<test::IasCard> card = IssuedCard())
        : OpenedCardTest(std::move(card)) {
        InstallPrompter();
    }

    // How a call ends that shows windows.
    template <typename Call>
    static Failure Start(const Call& call) {
        return std::async(std::launch::async, [call] { return test::FailureOf(call); });
    }
    void Answer(const std::string& keys, const std::string& window) {
        try {
            m_desktop.WaitForWindow(window);
            m_desktop.Press(keys);
            m_desktop.WaitForNoWindow(window);
        } catch (...) {
            CancelDialogUnix(); // else the test would wait for the call
            throw;
        }
    }

    const test::ScopedEnv m_language{"LANGUAGE", "en"};
    test::Desktop& m_desktop = test::Desktop::Get();
};
