#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "pvntest.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxenvironment.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/tiling/ulxbuckets.h"

// A device and a context on the GPU of the stand-ins, for tests of what lies below the exported interface:
//
//     TEST_F(ContextTest, AFlushSubmitsWhatWasRecorded) {
//         context->HwInsertWaitForIdle(UlxCmdBufType::Main);
//         context->buckets->recorded |= UlxRecorded::kDraw;
//         pvntest::StartLog();
//         context->cmdMgr->Flush(UlxFlushReason::Api);
//         EXPECT_EQ(pvntest::TakeLog().Count(Pm4Op::WaitForIdle), 1u);
//     }
//
// The test fails when the driver misuses the GPU or leaves memory behind.
class ContextTest : public testing::Test {
protected:
    ContextTest();
    ~ContextTest() override;

    // Settings take effect for the contexts created after a change.
    UlxSettings& Settings() { return device->environment->settings; }

    // The context, and every other one that a test creates, is destroyed at the end unless it was before.
    // Null when the creation failed, with the reason in `status`.
    UlxContext* NewContext(UlxContextCreateData data = {});
    UlxContext* NewSharingContext(UlxContext* other);
    void Destroy(UlxContext* context);
    // Another one in place of the context, after a change of the settings.
    void RenewContext();

    // Lets every allocation of GPU memory fail.
    void ExhaustMemory(bool exhausted);

    UlxDevice* device = nullptr;
    UlxContext* context = nullptr;
    UlxStatus status = UlxStatus::Ok;

private:
    std::vector<UlxContext*> contexts;
    decltype(UlxPvnJumpTable::memoryAlloc) allocateMemory = nullptr;  // while there is none
};
