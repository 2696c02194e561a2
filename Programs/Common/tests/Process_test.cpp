#include "Common/Process.h"
#include "TestSupport.h"

#include <QApplication>

#include <gtest/gtest.h>

TEST(Process, SaysInOneLineThatThereIsNoScreen) {
    const test::ScopedEnv display("DISPLAY", ":no");
    const auto start = [] {
        char name[] = "test";
        char* names[] = {name, nullptr};
        int count = 1;
        prompter::PrepareQt();
        const QApplication application(count, names);
    };
    for (const char* choice : {"missing", "offscreen"}) {
        const test::ScopedEnv platform("QT_QPA_PLATFORM", choice);
        EXPECT_EXIT(start(), testing::ExitedWithCode(EXIT_FAILURE),
                    "^Vellum Client can't open its window: [^\n]*\n$");
    }
}
