/*
 * Runs the static reader queries of SCUFactory against a test PC/SC service, in one sequence:
 * insert a card, pull it, stop the service, start it again. The steps build on each other, because
 * the status list carries what one call saw into the next, and the context in the shared store
 * shows what the calls do to a recorded connection.
 */
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"

#include "FileCard.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

#include <gtest/gtest.h>
#include <winscard.h>

namespace {

using SCU::SCUFactory;
using StatusList = std::list<SCUFactory::PCSCStatus>;

const std::string kReader = test::PcscService::kReader;

SCU::SharedContext& OpenContext() {
    SCU::SharedContext& context =
        SCU::ContextStore::GetContext(SCU::ContextStore::CreateContext(kReader));
    context.SetState(SCU::State_Connected);
    return context;
}

TEST(HubServiceTest, QueriesFollowCardAndService) {
    test::PcscService service;
    const auto state = [] {
        SCUFactory::PCSCStatus status;
        SCUFactory::GetReaderStatusChange(kReader, status);
        return status.dwState;
    };
    SCU::StringList readers;
    SCUFactory::GetReaderList(readers);
    EXPECT_TRUE(readers.ContainsString(kReader));
    EXPECT_TRUE(readers.ContainsString(test::PcscService::kSecondReader));

    test::InsertedCard inserted(std::make_shared<test::FileCard>());
    EXPECT_TRUE(state() & SCARD_STATE_PRESENT);
    const SCU::SharedContext& context = OpenContext();
    StatusList statuses{{kReader}};
    // The same list is input and output. The first call finds news because the entry holds just a
    // name; the second has the card's state to compare with and finds none.
    EXPECT_TRUE(SCUFactory::GetReaderStatusChange(statuses, statuses, 0));
    EXPECT_FALSE(SCUFactory::GetReaderStatusChange(statuses, statuses, 0));
    EXPECT_EQ(context.GetState(), SCU::State_Connected);
    inserted.Pull();
    EXPECT_TRUE(SCUFactory::GetReaderStatusChange(statuses, statuses, 0));
    EXPECT_EQ(context.GetState(), SCU::State_Disconnected);

    service.Stop();
    EXPECT_THROW(SCUFactory::GetReaderList(readers), SCU::SCardCommException);
    service.Start();
    EXPECT_TRUE(state() & SCARD_STATE_EMPTY);
}

} // namespace
