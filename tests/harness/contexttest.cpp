/*
 * Sets up a device and a first context on the test GPU, and keeps a list of the contexts that are
 * still alive. The destructor works down from there: contexts, then the device, and last the
 * checks for problems and leftover memory, when nothing should hold any.
 */
#include "tests/harness/contexttest.h"

#include <algorithm>

ContextTest::ContextTest() {
    pvntest::Reset();
    EXPECT_EQ(UlxDevice::Create(&device), UlxStatus::Ok);
    context = NewContext();
    EXPECT_NE(context, nullptr);
}

ContextTest::~ContextTest() {
    pvntest::Reset();  // the GPU goes on, whatever the test has made of it
    while (!contexts.empty()) Destroy(contexts.back());
    EXPECT_EQ(device->Destroy(), UlxStatus::Ok);
    EXPECT_EQ(pvntest::TakeProblems(), std::vector<std::string>());
    EXPECT_EQ(pvntest::LiveMemory().size(), 0u);
}

UlxContext* ContextTest::NewContext(UlxContextCreateData data) {
    data.device = device;
    // Major version 0 means that the caller named none; 3.2 is then both the effective and the
    // requested version.
    if (data.version.major == 0) data.version = data.requestedVersion = {3, 2};
    UlxContext* made = nullptr;
    status = UlxContext::Create(data, &made);
    if (made) contexts.push_back(made);
    return made;
}

UlxContext* ContextTest::NewSharingContext(UlxContext* other) {
    return NewContext({.shareContext = other});
}

void ContextTest::Destroy(UlxContext* gone) {
    contexts.erase(std::remove(contexts.begin(), contexts.end(), gone), contexts.end());
    gone->Destroy();
}

void ContextTest::RenewContext() {
    Destroy(context);
    context = NewContext();
}

// Calls with true and false have to alternate, since false puts back the entry that the call with
// true saved.
void ContextTest::ExhaustMemory(bool exhausted) {
    if (exhausted) {
        allocateMemory = device->pvn.memoryAlloc;
        device->pvn.memoryAlloc = [](u32, u32, u32, pvn_memdesc*) { return kPvnNoMemory; };
    } else {
        device->pvn.memoryAlloc = allocateMemory;
    }
}
