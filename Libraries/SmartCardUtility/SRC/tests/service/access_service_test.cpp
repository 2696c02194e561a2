/*
 * Runs the PC/SC wrapper against a real service and a simulated card. The tests attach to the
 * reader, select a file to prove that the connection works, then disturb it: by resets, by pulling
 * the card, by a fork, by a service restart or by another program that holds the card. Afterwards
 * they check whether the wrapper recovers by itself or whether the caller must detach and attach
 * again.
 */
#include "FileCard.h"
#include "OthersConnection.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <gtest/gtest.h>

#include <chrono>
#include <optional>
#include <thread>

using test::PcscService;

namespace {

class AccessServiceTest : public testing::Test {
protected:
    // Selects the master file.
    static VC::ByteVector Select(SCU::PCSCWrapper& access) {
        VC::ByteVector response;
        access.Transmit(VC::ByteVector("00A4000C023F00"), response, 300);
        return response;
    }

    // The order matters: the service is there before the card and the wrapper, and is destroyed
    // after them.
    PcscService m_service;
    test::InsertedCard m_card{std::make_shared<test::FileCard>()};
    SCU::PCSCWrapperMicrosoft m_access;
};

} // namespace

TEST_F(AccessServiceTest, TalksToACard) {
    m_access.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY);
    m_access.BeginTransaction();
    EXPECT_EQ(Select(m_access), VC::ByteVector("9000"));
    m_access.EndTransaction();
    m_access.WarmReset();
    m_access.ColdReset();
    m_access.Reconnect();
    EXPECT_EQ(Select(m_access), VC::ByteVector("9000"));

    SCU::PCSCWrapper::PCSCStatus status;
    m_access.Status(status);
    EXPECT_EQ(status.strReader, PcscService::kReader);
    EXPECT_EQ(status.dwActiveProtocol, m_access.GetActiveProtocol());
    EXPECT_EQ(status.dwState, DWORD{SCARD_SPECIFIC});
    // Kept aside because the next call fills the same status again. That call also changes the
    // meaning of dwState, from the card's state to the reader's SCARD_STATE flags.
    const VC::ByteVector atr = status.bufAtr;
    m_access.GetReaderStatusChange(status);
    EXPECT_NE(status.dwState & SCARD_STATE_PRESENT, 0U);
    EXPECT_EQ(status.bufAtr, atr);

    const std::list<SCU::PCSCWrapper::PCSCStatus> in = {status};
    std::list<SCU::PCSCWrapper::PCSCStatus> out;
    // With no time to wait and nothing changed since the given state, the result is false, yet the
    // output is still filled.
    EXPECT_FALSE(m_access.GetReaderStatusChange(in, out, 0));
    EXPECT_EQ(out.front().bufAtr, atr);
    m_card.Pull();
    // Compares with the state from before the card was pulled, so the change is reported even if
    // it came before the call.
    EXPECT_TRUE(m_access.GetReaderStatusChange(in, out, 10'000));
    EXPECT_NE(out.front().dwState & SCARD_STATE_EMPTY, 0U);
    EXPECT_THROW(Select(m_access), SCU::PCSCException);
}

TEST_F(AccessServiceTest, StaysUsableWhenAForkedProcessUsesAndDestroysItsCopy) {
    m_access.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY);
    test::ChildProcess child([&](const auto&) {
        // A connection inherited through the fork must refuse to work; the child needs its own.
        EXPECT_THROW(Select(m_access), SCU::PCSCException);
        m_access.Detach(true);
        m_access.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY);
        EXPECT_EQ(Select(m_access), VC::ByteVector("9000"));
        // Destroys the child's copy explicitly; the parent's connection has to survive that.
        m_access.~PCSCWrapperMicrosoft();
        // Failed expectations are recorded in the child's memory only, so the exit code carries
        // them to the parent.
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(child.Join(), 0);
    EXPECT_EQ(Select(m_access), VC::ByteVector("9000"));
}

TEST_F(AccessServiceTest, WorksAgainAfterTheServiceWasRestarted) {
    SCU::PCSCWrapperMicrosoft attached;
    attached.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY);
    SCU::StringList readers;
    // Connects m_access to the service, so that it has something to lose when the service stops.
    EXPECT_EQ(m_access.GetReaderList(readers), 0);
    m_service.Stop();
    EXPECT_THROW(m_access.GetReaderList(readers), SCU::PCSCResetException);
    m_service.Start();
    EXPECT_EQ(m_access.GetReaderList(readers), 0);
    EXPECT_TRUE(readers.ContainsString(PcscService::kReader));
    // No call happens while the service is down, so the next one has to notice the restart itself
    // and still succeed.
    m_service.Stop();
    m_service.Start();
    EXPECT_EQ(m_access.GetReaderList(readers), 0);

    // A card connection is not renewed silently, since the card's state is lost with it. The
    // caller gets the reset exception and must attach anew.
    EXPECT_THROW(Select(attached), SCU::PCSCResetException);
    attached.Detach(true);
    attached.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_ANY);
    EXPECT_EQ(Select(attached), VC::ByteVector("9000"));
}

TEST_F(AccessServiceTest, LeavesABusyCardAloneUntilItIsFree) {
    const SCU::Patience patience(SCU::Patience::Moment);
    // Detaches first so that each attempt starts afresh, and turns an exception into its code so
    // that both outcomes can be compared.
    const auto connect = [&]() -> long {
        try {
            m_access.Detach(true);
            return m_access.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED,
                                           SCARD_PROTOCOL_ANY);
        } catch (const SCU::PCSCException& failure) {
            return failure.GetReturnCode();
        }
    };
    // The plain round must come first, because the other one pulls m_card for good.
    for (const bool isExchanged : {false, true}) {
        SCOPED_TRACE(isExchanged);
        std::optional<test::OthersConnection> other(SCARD_SHARE_SHARED);
        ASSERT_EQ(SCardBeginTransaction(other->card), 0);
        // The second attempt comes while the first may still be waiting for the card, and it must
        // time out as well.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(connect(), SCARD_E_TIMEOUT);
        other.reset();
        // Declared outside the branch so that the new card stays in the reader until the round
        // ends.
        std::optional<test::InsertedCard> next;
        if (isExchanged) { // after the first attempt has got the card at last
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            m_card.Pull();
            next.emplace(std::make_shared<test::FileCard>());
        }
        // Repeats the attempt, as the card need not be free at once. After an exchange, the
        // connection must reach the new card.
        EXPECT_TRUE(test::Becomes([&] { return connect() == SCARD_S_SUCCESS; }));
        EXPECT_EQ(Select(m_access), VC::ByteVector("9000"));
    }
}
