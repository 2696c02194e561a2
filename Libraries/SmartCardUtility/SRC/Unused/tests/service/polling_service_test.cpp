#include "FileCard.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <thread>

namespace {

using SCU::SCUFactory;

SCU::SharedContext& OpenContext(const char* reader = test::PcscService::kReader) {
    SCU::SharedContext& context =
        SCU::ContextStore::GetContext(SCU::ContextStore::CreateContext(reader));
    context.SetState(SCU::State_Connected);
    return context;
}

TEST(PollingServiceTest, NoticesARestartAndAPulledCard) {
    test::PcscService service;
    const auto ends = [](const SCU::SharedContext& context) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (context.GetState() != 0 && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return context.GetState() == 0;
    };
    test::InsertedCard inserted(std::make_shared<test::FileCard>());
    const SCU::SharedContext& context = OpenContext();
    const SCU::SharedContext& withoutCard = OpenContext(test::PcscService::kSecondReader);
    SCUFactory::Start();
    EXPECT_TRUE(ends(withoutCard));
    EXPECT_EQ(context.GetState(), SCU::State_Connected);
    service.Stop();
    service.Start();
    EXPECT_TRUE(ends(context));
    OpenContext();
    inserted.Pull();
    EXPECT_TRUE(ends(context));
    SCUFactory::Stop();
}

} // namespace
