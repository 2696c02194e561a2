// What a machine has only once, for one test.
#pragma once

namespace test {

// Gives the process shared memory, semaphores, a network, /run and /var/tmp of its own, which go
// with it; directories that are in /var/tmp already stay there. Where the system doesn't allow
// that, no other test with such an object runs until the process ends, and none finds what another
// has left of keys that cards refused. The process must not have other threads yet; it stays the
// user that it is. Processes that it forks see the same as the test.
class OwnMachine {
public:
    OwnMachine();
    ~OwnMachine();
    OwnMachine(const OwnMachine&) = delete;
    OwnMachine& operator=(const OwnMachine&) = delete;

    // False where the system doesn't allow it.
    bool IsOwn() const { return m_lock == -1; }

private:
    int m_lock;
};

// Brings the process to another computer, with shared memory and semaphores of its own. It still
// uses the same PC/SC service, where one computer at a time should have the card. To be called with
// an OwnMachine, by a process without other threads. False where the system doesn't allow it.
bool MoveToAnotherComputer();

} // namespace test

// Stands in a GoogleTest test that the machine's other programs would disturb.
#define SKIP_UNLESS_OWN(machine)                                                                   \
    if (!(machine).IsOwn())                                                                        \
    GTEST_SKIP() << "needs root, or the right to make user namespaces"

// The same for one that brings a process to another computer.
#define SKIP_WITHOUT_ANOTHER_COMPUTER()                                                            \
    if (test::ChildProcess([](const auto&) { return !test::MoveToAnotherComputer(); }).Join())     \
    GTEST_SKIP() << "the system allows no memory of its own"
