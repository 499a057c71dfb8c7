/*
 * Checks the device's record of its contexts: looking one up by pointer and id, telling all of
 * them about changed settings, and keeping the list intact while several threads create and
 * destroy contexts.
 */
#include <thread>

#include "tests/harness/contexttest.h"

// The device's list of contexts.
using DeviceContextsTest = ContextTest;

TEST_F(DeviceContextsTest, KnowsALiveContextByItsId) {
    u32 id = context->id;
    EXPECT_TRUE(device->ContextValid(context, id));
    // The pointer alone isn't enough. A new context may get the address of a destroyed one, and
    // then the id is what tells them apart.
    EXPECT_FALSE(device->ContextValid(context, id + 1));
    UlxContext* old = context;
    RenewContext();
    EXPECT_FALSE(device->ContextValid(old, id));  // also when the new one took its place
    EXPECT_TRUE(device->ContextValid(context, context->id));
}

TEST_F(DeviceContextsTest, ChangedSettingsReachTheNextDraw) {
    UlxContext* other = NewContext();
    // Clears notices that are already pending, so the ones found below must come from the changed
    // setting.
    for (UlxContext* each : {context, other}) each->sharedChanges.TakeNotice();
    EXPECT_EQ(device->environment->PokeSetting(u32(UlxSettingKey::disableQueries), "1"), UlxStatus::Ok);
    for (UlxContext* each : {context, other}) {
        EXPECT_TRUE(each->sharedChanges.TakeNotice());
        EXPECT_TRUE(each->api.settingsChanged);
    }
}

TEST_F(DeviceContextsTest, ComeAndGoOnAllThreads) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([this] {
            for (int j = 0; j < 50; ++j) {
                UlxContext* own = nullptr;
                // Calls Create directly with a local result, since the fixture's members would be
                // shared by all four threads.
                ASSERT_EQ(UlxStatus::Ok, UlxContext::Create({.device = device, .version = {3, 2}}, &own));
                EXPECT_TRUE(device->ContextValid(own, own->id));
                own->Destroy();
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    u32 left = 0;
    device->ExecFuncPerContext([&](UlxContext*) { ++left; });
    // The one left is the fixture's own context.
    EXPECT_EQ(1u, left);
}
