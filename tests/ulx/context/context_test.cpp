/*
 * Creates, shares and destroys contexts and checks what the request and the settings make of them.
 * The fixture supplies one context, helpers for more, and the status of the last creation.
 * Settings are read when a context is created, so each test changes them first and then looks at a
 * new context. Objects in a share group must outlive the context that made them, and a creation
 * that runs out of memory must give back what it took.
 */
#include <cstring>
#include <thread>

#include "tests/harness/allocations.h"
#include "tests/harness/contexttest.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxnamespace.h"

namespace {
class ContextLifeTest : public ContextTest {};

// Stands in for a texture and counts the living instances. Destroy deletes the object, so it must
// come from new and must not be touched afterwards.
struct Object : UlxGlObject {
    static inline int alive = 0;
    Object() : UlxGlObject(UlxGlObjectType::Texture) { ++alive; }
    void Destroy(UlxContext*) override {
        --alive;
        delete this;
    }
};

TEST_F(ContextLifeTest, Versions) {
    for (u32 major = 1; major < 5; ++major) {
        for (u32 minor = 0; minor < 4; ++minor) {
            // Of the sixteen combinations, 1.0, 1.1, 2.0 and 3.0 to 3.2 exist; the others must
            // give null and Unsupported.
            bool known = (major == 1 && minor < 2) || (major == 2 && minor == 0) || (major == 3 && minor < 3);
            UlxContext* made = NewContext({.version = {major, minor}});
            EXPECT_EQ(made != nullptr, known) << major << "." << minor;
            EXPECT_EQ(status, known ? UlxStatus::Ok : UlxStatus::Unsupported);
        }
    }
}

TEST_F(ContextLifeTest, SharedObjectsLiveAsLongAsTheLastContext) {
    UlxContext* other = NewSharingContext(context);
    UlxContext* stranger = NewContext();
    EXPECT_EQ(other->shareGroup, context->shareGroup);
    EXPECT_NE(other->queries, context->queries);
    EXPECT_NE(stranger->shareGroup, context->shareGroup);

    u32 name = 0;
    ASSERT_EQ(context->shareGroup->textures->GenerateNames(1, &name), UlxStatus::Ok);
    ASSERT_EQ(context->shareGroup->textures->Initialize(name, new Object, true), UlxStatus::Ok);
    // The context that made the object goes first, which shows that the texture belongs to the
    // group. It may vanish only with the second one; the stranger has a group of its own and
    // doesn't keep it alive.
    Destroy(context);
    EXPECT_NE(other->shareGroup->textures->Lookup(name), nullptr);
    Destroy(other);
    EXPECT_EQ(Object::alive, 0);
}

// The names of a single context aren't locked, and a second one may come at any moment.
TEST_F(ContextLifeTest, ASharingContextWaitsForWhoeverIsAtTheNames) {
    std::atomic<bool> created = false;
    // Declared outside the block because the join has to come after the lock is released. Joining
    // inside would block forever, as the creator is waiting for that lock.
    std::thread creator;
    {
        UlxNamespaceLock lock(*context->shareGroup->textures);
        creator = std::thread([&] { created = NewSharingContext(context); });
        // Gives a creation that ignores the lock time to finish and be noticed. A slow machine
        // can't make the check fail wrongly, since the lock is still held.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_FALSE(created);
    }
    creator.join();
    EXPECT_TRUE(created);
}

TEST_F(ContextLifeTest, TraitsComeFromTheRequestAndTheSettings) {
    Settings().robustnessSupport = false;
    // Without support the request is dropped quietly: the context is still created, just without
    // the traits.
    UlxContext* plain = NewContext({.robustAccess = true, .loseContextOnReset = true});
    EXPECT_FALSE(plain->traits.robustAccess || plain->traits.loseContextOnReset);
    Settings().robustnessSupport = true;
    UlxContext* robust = NewContext({.robustAccess = true, .loseContextOnReset = true});
    EXPECT_TRUE(robust->traits.robustAccess && robust->traits.loseContextOnReset);

    Settings().preemptionStyle = 2;
    EXPECT_EQ(NewContext()->traits.preemptionStyle, 2u);
    // Flags in the request win over the setting, so the style is 0 here and not 2.
    EXPECT_EQ(NewContext({.kernelContextFlags = 4 << 12})->traits.preemptionStyle, 0u);

    Settings().renderMode = u32(UlxRenderMode::Binning);
    Settings().protectedRenderMode = u32(UlxRenderMode::HwVizBinning);
    // A protected context takes its standard mode from the protected setting, while an ordinary
    // one made under the same settings stays with Binning.
    UlxContext* protectedContext = NewContext({.kernelContextFlags = UlxKernelContextFlags::kProtected});
    EXPECT_EQ(NewContext()->renderModes.standard, UlxRenderMode::Binning);
    EXPECT_EQ(protectedContext->renderModes.standard, UlxRenderMode::HwVizBinning);
    EXPECT_TRUE(protectedContext->buckets->HasVisibilityPass());
}

TEST_F(ContextLifeTest, EventsAreLoggedWhereTheSettingsAskForIt) {
    EXPECT_FALSE(context->binLog.IsOn(kUlxBinLogFrames));
    Settings().binLogEnabled = true;
    UlxContext* logged = NewContext();
    EXPECT_TRUE(logged->binLog.IsOn(kUlxBinLogFrames));
    EXPECT_EQ(&logged->binLog, logged->khrDebug.binLog);
    // Internal contexts stay out of the log even when the setting is on.
    EXPECT_FALSE(NewContext({.internal = true})->binLog.IsOn(kUlxBinLogFrames));
}

TEST_F(ContextLifeTest, StencilMasksHaveTheConfiguredDepth) {
    // 8 bits give 0xFF. From 32 on the mask must be all ones, and the shift that works for 8 can't
    // produce it, because shifting a 32-bit value by its width or more is undefined.
    for (auto [bits, mask] : {std::pair{0u, 0u}, {8u, 0xFFu}, {32u, ~0u}, {40u, ~0u}}) {
        Settings().stencilBits = bits;
        const UlxApiState& api = NewContext()->api;
        EXPECT_EQ(api.stencilFront.valueMask, mask);
        EXPECT_EQ(api.stencilBack.writeMask, mask);
    }
}

TEST_F(ContextLifeTest, SettingsFixTheModeOfSingleBuckets) {
    // Count is no real mode, so it can mark a bucket that the settings leave open.
    constexpr auto kOpen = UlxRenderMode::Count;
    struct Case {
        const char* text;
        UlxRenderMode bucket1, bucket2;  // of the first flush of a frame
    };
    // An entry reads flush:bucket:mode, with numbers in decimal or hex and modes as a name or a
    // letter of either case. For a repeated bucket the later entry wins, so "0:1:D,0:1:B" gives
    // Binning. Reading ends at a bad entry: "0:1:D,0:2" keeps its first part, but "0:1:X,0:2:D"
    // fixes nothing.
    for (const Case& c : {Case{"", kOpen, kOpen},
                          {"0:1:b,0:2:D", UlxRenderMode::Binning, UlxRenderMode::Direct},
                          {"0:0x1:HwVizBinning", UlxRenderMode::HwVizBinning, kOpen},
                          {"1:1:D,0:2:D", kOpen, UlxRenderMode::Direct},
                          {"0:1:D,0:1:B", UlxRenderMode::Binning, kOpen},
                          {"0:1:D,0:2", UlxRenderMode::Direct, kOpen},
                          {"0:1:X,0:2:D", kOpen, kOpen}}) {
        std::strcpy(Settings().perBucketRenderMode, c.text);
        Settings().perBucketRenderModeFirstFrame = 3;
        const UlxRenderModes& modes = NewContext()->renderModes;
        auto mode = [&](u32 frame, u32 bucket) {
            // FindBucketMode leaves this alone when no entry matches, so kOpen comes back.
            UlxRenderMode found = kOpen;
            modes.FindBucketMode(frame, 0, bucket, &found);
            return found;
        };
        EXPECT_EQ(mode(3, 1), c.bucket1) << c.text;
        EXPECT_EQ(mode(3, 2), c.bucket2) << c.text;
        // Frame 2 lies before the first frame set above, so even a listed bucket is open there.
        EXPECT_EQ(mode(2, 1), kOpen);
    }
}

// Whatever allocation fails, the creation does without it or says so, and nothing is left behind.
TEST_F(ContextLifeTest, CreationFailsCleanlyWithoutMemory) {
    unsigned failed = 0;
    // Each round makes the n-th allocation fail. Odd rounds join the fixture's share group, even
    // ones build a new group, so both paths are covered.
    for (unsigned n = 1;; ++n) {
        std::size_t before = LiveHeapAllocations();
        FailHeapAllocation(n);
        UlxContext* made = NewContext({.shareContext = n % 2 ? context : nullptr});
        // Disarms the failure before anything else allocates and tells whether it struck. If not,
        // the creation needed fewer than n allocations and the loop is finished.
        if (!FailHeapAllocation(0)) break;
        if (made) Destroy(made);
        failed += !made;
        EXPECT_EQ(status, made ? UlxStatus::Ok : UlxStatus::OutOfMemory) << n;
        EXPECT_EQ(LiveHeapAllocations(), before) << n;
    }
    // Guards against a loop that ends early because failures were hardly ever injected.
    EXPECT_GT(failed, 50u);
}
}  // namespace
