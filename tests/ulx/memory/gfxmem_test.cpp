/*
 * Memory objects are mapped, renamed and released here while a simulated GPU is kept at work on
 * them. Store, WriteStore and Read record commands, Submit hands them over, and pvntest::SetPace
 * decides when they finish; pvntest::Reset ends the pending work and the chosen pace. Memory has
 * to outlive its last reference for as long as commands use it, so the order of recording,
 * submitting, dropping the reference and resetting is the substance of many tests and can't be
 * rearranged freely.
 */
#include <algorithm>
#include <cstring>

#include "tests/harness/streamtest.h"
#include "ulx/memory/ulxmempool.h"

namespace {

class GfxMemTest : public StreamTest {
protected:
    static constexpr auto kRead = UlxAccessType::Read;
    static constexpr auto kWrite = UlxAccessType::Write;

    // Whether mapping makes the CPU wait for the GPU, which is at work until then.
    bool MapWaits(UlxGfxMem* memory, UlxAccessType access) {
        // Needs the pace WhenWaitedFor: work then ends because somebody waits for it, so memory
        // that is idle after the mapping proves that Map waited. Offset 0 with length 0 maps the
        // whole memory.
        EXPECT_NE(memory->Map(context, 0, 0, access), nullptr);
        memory->Unmap(context);
        return !memory->IsBusy(context);
    }
};

TEST_F(GfxMemTest, TheKernelInterfaceLearnsWhoMapsWhichRange) {
    // Static because the lambda below has to convert to a plain function pointer and therefore
    // can't capture anything.
    static UlxGfxMemMapData seen;
    UlxGfxMem* memory = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.context = context, .size = 4096, .baseOffset = 64}, &memory),
              UlxStatus::Ok);
    // The replacement records the request and supplies no address, which is why Map is expected to
    // return null and no Unmap follows.
    const auto map = std::exchange(device->pvn.gfxMemoryMap, [](UlxGfxMemMapData* data) { seen = *data; });
    EXPECT_EQ(memory->Map(context, 16, 100, kWrite), nullptr);
    // Restored before the checks, so that the release at the end finds the real function again.
    device->pvn.gfxMemoryMap = map;
    EXPECT_EQ(seen.pvnContext, context->cmdMgr->PvnContext());
    EXPECT_EQ(seen.access, u32(kWrite));
    // The start counts from the beginning of the allocation: base offset 64 plus mapped offset 16.
    EXPECT_EQ(seen.start, 80u);
    EXPECT_EQ(seen.length, 100u);
    memory->DecRefCount(context);
}

TEST_F(GfxMemTest, MapWaitsForConflictingWorkOnly) {
    enum Who { kOwn, kOther };
    struct Case {
        Who who;
        UlxAccessType gpu;
        bool submitted;
        UlxAccessType cpu;
        bool waits;
    };
    // Mapping is done from the fixture's context throughout. Commands it has recorded but not
    // submitted can be flushed by Map and then waited for; those of the other context can't, so
    // that row expects no wait.
    UlxContext* other = NewSharingStreamContext(context);
    for (const Case& c : {Case{kOwn, kRead, true, kRead, false},
                          {kOwn, kRead, true, kWrite, true},
                          {kOwn, kWrite, true, kRead, true},
                          {kOwn, kWrite, false, kRead, true},
                          {kOwn, kRead, false, kWrite, true},
                          {kOwn, kRead, false, kRead, false},
                          {kOwn, kWrite, false, kWrite | UlxAccessType::Unsynchronized, false},
                          {kOther, kWrite, true, kRead, true},
                          {kOther, kRead, true, kRead, false},
                          {kOther, kWrite, false, kRead, false}}) {  // only the other one can submit that
        SCOPED_TRACE(testing::Message() << c.who << u32(c.gpu) << c.submitted << u32(c.cpu));
        UlxContext* user = c.who == kOwn ? context : other;
        UlxGfxMem* memory = NewMemory();
        // Set anew for each case, because the Reset at the end of the loop body takes it back.
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        if (c.gpu == kWrite) {
            Store(user, memory, 7);
        } else {
            Read(user, memory);
        }
        if (c.submitted) Submit(user);
        EXPECT_EQ(MapWaits(memory, c.cpu), c.waits);
        // Hands over what the unsubmitted row of the other context left in its record, before the
        // memory is released.
        Submit(other);
        pvntest::Reset();
        memory->DecRefCount(context);
    }
    Destroy(other);
}

// A record that goes on behind a flush can't be waited for; what was submitted with the same memory can.
TEST_F(GfxMemTest, MapInTheMiddleOfARecordWaitsForSubmittedWork) {
    UlxGfxMem* memory = NewMemory();
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    Store(context, memory, 1);
    // This store goes into the render commands, whose record stays open across the flush below,
    // while the first store is submitted by it.
    WriteStore(context, memory, 2, UlxCmdBufType::Render);
    context->cmdMgr->Flush(UlxFlushReason::UpdateSync);
    // A value of 1 proves both halves: Map waited for the submitted store, and the 2 in the open
    // record has not been executed.
    EXPECT_EQ(*static_cast<u32*>(memory->Map(context, 0, 0, kRead)), 1u);
    memory->Unmap(context);
    memory->DecRefCount(context);
}

TEST_F(GfxMemTest, SizesAndAlignments) {
    constexpr u32 kMegabyte = 1 << 20;
    struct Case {
        UlxMemType type;
        u64 size;
        u32 alignment;
        u64 allocated;
        u64 aligned;
    };
    // 5000 bytes take two pages of 4 KiB, which makes 8192, and 65537 bytes take two units of 64
    // KiB. At one megabyte plus one byte a buffer object keeps its exact size, whereas a texture
    // is rounded up by a further 64 KiB unit. The second row shows that a requested alignment of
    // 32 KiB is kept even for a single page.
    for (const Case& c : {Case{UlxMemType::GLBufferObject, 5000, 1, 8192, 4096},
                          {UlxMemType::GLBufferObject, 4096, 1 << 15, 4096, 1 << 15},
                          {UlxMemType::GLBufferObject, 65537, 1, 128 << 10, 1 << 16},
                          {UlxMemType::GLBufferObject, kMegabyte + 1, 1, kMegabyte + 1, 1 << 16},
                          {UlxMemType::GLTexture, kMegabyte + 1, 1, kMegabyte + (64 << 10), 1 << 16}}) {
        UlxGfxMem* memory = NewMemory({.size = c.size, .alignment = c.alignment, .type = c.type});
        EXPECT_EQ(memory->PopulateMemDesc().size, c.allocated);
        EXPECT_EQ(memory->GpuAddress() % c.aligned, 0u) << c.size;
        memory->DecRefCount(context);
    }
    // Left uninitialized on purpose of the check below: a failed Create has to set the pointer to
    // null itself.
    UlxGfxMem* tooLarge;
    EXPECT_EQ(UlxGfxMem::Create({.context = context, .size = 1ull << 32}, &tooLarge), UlxStatus::OutOfMemory);
    EXPECT_EQ(tooLarge, nullptr);
}

TEST_F(GfxMemTest, TheMappedRangeStaysInside) {
    for (bool shadowed : {false, true}) {
        UlxGfxMem* memory =
            NewMemory({.size = 256,
                       .baseOffset = 64,
                       .cacheMode = shadowed ? UlxCpuCacheType::Shadowed : UlxCpuCacheType::WriteCombined});
        std::memset(memory->Map(context, 0, 0, kWrite), 1, 256);
        memory->Unmap(context);
        // Of the 1000 bytes asked for, 256 - 192 = 64 are left behind the offset, and no more may
        // be written.
        std::memset(memory->Map(context, 192, 1000, kWrite), 2, 64);
        memory->Unmap(context);
        // CpuAddress shows the memory itself and not the shadow, so in the shadowed round these
        // values are there because Unmap copied them.
        EXPECT_EQ(memory->CpuAddress()[191], 1);
        EXPECT_EQ(memory->CpuAddress()[192], 2);
        // An offset of 5000 is cut to the size of 256, so the pointer lands exactly at the end
        // instead of outside.
        u8* end = static_cast<u8*>(memory->Map(context, 5000, 4, kRead));
        u8* start = static_cast<u8*>(memory->Map(context, 0, 0, kRead));
        EXPECT_EQ(end - start, 256);
        memory->DecRefCount(context);
    }
}

// As of threads that write to different parts of a buffer.
TEST_F(GfxMemTest, MappingsOverlapInTime) {
    UlxGfxMem* memory = NewMemory({.size = 256, .cacheMode = UlxCpuCacheType::Shadowed});
    std::memset(memory->Map(context, 0, 64, kWrite), 1, 64);
    std::memset(memory->Map(context, 64, 64, kWrite), 2, 64);
    // Range and access tell Unmap which of the open mappings ends. Its 64 bytes are copied from
    // the shadow, and those of the second mapping must not go along.
    memory->Unmap(context, 0, 64, kWrite);
    EXPECT_EQ(memory->CpuAddress()[63], 1);
    EXPECT_NE(memory->CpuAddress()[64], 2);
    // A read mapping opened while the second writer is still active must not discard what that
    // writer has put into the shadow; byte 64 arrives with its own Unmap.
    EXPECT_NE(memory->Map(context, 0, 64, kRead), nullptr);
    memory->Unmap(context, 64, 64, kWrite);
    EXPECT_EQ(memory->CpuAddress()[64], 2);
    memory->Unmap(context, 0, 64, kRead);
    memory->DecRefCount(context);
}

TEST_F(GfxMemTest, ARenameLeavesTheOldStoreToTheGpu) {
    UlxGfxMem* memory = NewMemory({.renamable = true});
    // On idle memory WhenBusy has no reason to rename and says so.
    EXPECT_EQ(memory->RenameAllocation(context, UlxRenameUseCase::WhenBusy), UlxRenameResult::NotBusy);

    // Nothing finishes at this pace until it is asked for, so every store that is written below
    // stays in use and none may be handed out again.
    pvntest::SetPace(pvntest::Pace::OnRequest);
    u64 old = memory->GpuAddress();
    std::vector<u64> addresses = {old};
    // Round i writes i to addresses[i] and then moves the memory on to addresses[i + 1], so five
    // different addresses are collected in the end.
    for (u32 i = 0; i < 4; ++i) {
        Store(context, memory, i);
        EXPECT_EQ(memory->RenameAllocation(context, UlxRenameUseCase::WhenBusy), UlxRenameResult::Done);
        EXPECT_EQ(memory->GpuAddress(UlxAccessType::PreviousStore), addresses.back());
        // The description for the kernel has to agree with GpuAddress: base address of the
        // allocation plus offset.
        const pvn_memory_object previous = memory->ExtractMemObjInfo(UlxAccessType::PreviousStore);
        EXPECT_EQ(previous.memdesc->gpuaddr + previous.offset, addresses.back());
        // The pending write belongs to the previous store after the rename, and the new one starts
        // out idle.
        EXPECT_TRUE(memory->IsWrittenCurrentContext(context, UlxAccessType::PreviousStore));
        EXPECT_FALSE(memory->IsBusy(context));
        EXPECT_EQ(std::ranges::count(addresses, memory->GpuAddress()), 0) << "still used by the GPU";
        addresses.push_back(memory->GpuAddress());
    }
    // Gives up the last store, addresses[4], and returns to addresses[3]. That one received the
    // value 3 in the last round, which is what the memory has to show once the GPU is done.
    memory->AbortRename(context);
    EXPECT_EQ(memory->GpuAddress(), addresses[3]);
    Submit(context);
    pvntest::Reset();
    EXPECT_EQ(Word(memory), 3u);
    memory->DecRefCount(context);
}

TEST_F(GfxMemTest, ARefusedRenameChangesNothing) {
    // One megabyte is 1024 KiB: one rename of the 768 KiB memory fits, a second would come to
    // 1536.
    Settings().renameBudgetMB = 1;
    UlxGfxMem* fixed = NewMemory();
    UlxGfxMem* memory = NewMemory({.size = 768 << 10, .renamable = true});
    u64 address = memory->GpuAddress();
    EXPECT_EQ(fixed->RenameAllocation(context, UlxRenameUseCase::ForCachedAccess), UlxRenameResult::Refused);

    ExhaustMemory(true);
    // Fails for lack of memory, and must leave address and cache mode as they were although cached
    // access was asked for. It must not use up budget either, or the first rename below would be
    // refused.
    EXPECT_EQ(memory->RenameAllocation(context, UlxRenameUseCase::ForCachedAccess), UlxRenameResult::Refused);
    ExhaustMemory(false);
    EXPECT_EQ(memory->GpuAddress(), address);
    EXPECT_EQ(memory->CacheMode(), UlxCpuCacheType::WriteCombined);
    EXPECT_FALSE(memory->HasPreviousStore());

    // The budget is for the renames between two flushes.
    constexpr auto kUse = UlxRenameUseCase::ForWriteCombinedAccess;
    EXPECT_EQ(memory->RenameAllocation(context, kUse), UlxRenameResult::Done);
    EXPECT_EQ(memory->RenameAllocation(context, kUse), UlxRenameResult::Refused);
    // Records a command on the other memory for Submit to hand over; after this flush the budget
    // is available again.
    Read(context, fixed);
    Submit(context);
    EXPECT_EQ(memory->RenameAllocation(context, kUse), UlxRenameResult::Done);
    fixed->DecRefCount(context);
    memory->DecRefCount(context);
}

// Whoever drops the last reference, the commands of the others still find the memory.
TEST_F(GfxMemTest, MemoryOutlivesTheCommandsOfEveryContext) {
    Settings().generalPoolMaxSize = 0;  // released memory goes back to the kernel at once
    Renew();
    UlxContext* other = NewSharingStreamContext(context);
    UlxGfxMem* memory = NewMemory();
    u64 address = memory->GpuAddress();
    // Searches by address in the simulated kernel's list, because the memory object itself may
    // already be gone when this is called.
    auto isLive = [&] {
        return std::ranges::count(pvntest::LiveMemory(), address, &pvntest::MemoryInfo::gpuaddr) == 1;
    };
    pvntest::SetPace(pvntest::Pace::OnRequest);
    // When the last reference is dropped, one context has a store that is still unsubmitted, and
    // the other has one submitted and one unsubmitted. All three must find the memory in place.
    Store(context, memory, 1);
    Store(other, memory, 2);
    Submit(other);
    Store(other, memory, 3);
    memory->DecRefCount(other);
    Submit(context);
    Submit(other);
    EXPECT_TRUE(isLive());
    pvntest::Reset();
    // The other context dropped the reference, so its pool is the one to release the memory once
    // the work has finished.
    other->generalMemPool->FreeUnneeded();
    EXPECT_FALSE(isLive());
    Destroy(other);
}

// The context is the last to hold memory on which two others are still at work.
TEST_F(GfxMemTest, AContextGoesInTheMiddleOfARecord) {
    UlxContext* going = NewSharingStreamContext(context);
    UlxContext* others[] = {NewSharingStreamContext(context), NewSharingStreamContext(context)};
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    UlxGfxMem* memory = NewMemory();
    // An open render record that is never submitted by the test; destroying its context has to
    // deal with it while the others' submitted stores are still pending.
    WriteStore(going, memory, 1, UlxCmdBufType::Render);
    for (UlxContext* other : others) {
        Store(other, memory, 2);
        Submit(other);
    }
    memory->DecRefCount(context);
    // There is nothing to compare afterwards. The test passes if the contexts can be destroyed in
    // this order.
    Destroy(going);
    for (UlxContext* other : others) Destroy(other);
}

// Made and dropped by a thread without a context, used by those that have one.
TEST_F(GfxMemTest, MemoryNeedsNoContext) {
    UlxContext* other = NewSharingStreamContext(context);
    UlxContext* internal = NewContext({.internal = true});
    // Stands in for the missing context in the calls with null below.
    UlxDevice::dummyContext = internal;
    UlxGfxMem* memory = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.size = 4096}, &memory), UlxStatus::Ok);
    EXPECT_NE(memory->Map(nullptr, 0, 0, kWrite), nullptr);
    memory->Unmap(nullptr);
    UlxGfxMem* shadowed = nullptr;
    ASSERT_EQ(UlxGfxMem::Create({.size = 64, .cacheMode = UlxCpuCacheType::Shadowed}, &shadowed),
              UlxStatus::Ok);
    *static_cast<u32*>(shadowed->Map(nullptr, 0, 0, kWrite)) = 5;
    shadowed->Unmap(nullptr);
    EXPECT_EQ(Word(shadowed), 5u);
    shadowed->DecRefCount(nullptr);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    for (UlxContext* user : {context, other}) {
        Store(user, memory, 1);
        Submit(user);
    }
    // Work of two contexts may still be pending on the memory, and the caller has no context of
    // its own to keep track of it.
    memory->DecRefCount(nullptr);
    Submit(internal);
    // The pointer is static and would otherwise outlast the test that set it.
    UlxDevice::dummyContext = nullptr;
    Destroy(other);
}

TEST_F(GfxMemTest, AnOutsideOwnerIsToldWhenNobodyUsesItsMemory) {
    // Logs the callbacks in order and lends its words as the CPU view of the memory. The GPU view
    // is the address of backing, so the two sides can be checked separately.
    struct Owner {
        std::string calls;
        u32 words[16];
    } owner;
    UlxGfxMem* backing = NewMemory();
    UlxGfxMem* memory = NewMemory({
        .external = true,
        .owner = {.owner = &owner,
                  .invalidateCaches = [](void* o) { static_cast<Owner*>(o)->calls += "invalidate "; },
                  .cleanCaches = [](void* o) { static_cast<Owner*>(o)->calls += "clean "; },
                  .map =
                      [](void* o, UlxAccessType, const UlxRect*, void** cpuAddress) {
                          static_cast<Owner*>(o)->calls += "map ";
                          *cpuAddress = static_cast<Owner*>(o)->words;
                          return true;
                      },
                  .unmap = [](void* o) { static_cast<Owner*>(o)->calls += "unmap "; },
                  .destroy = [](void* o, void*) { static_cast<Owner*>(o)->calls += "destroy"; }},
    });
    // A size of 0 is refused, and so is any update of memory that was not created as external.
    EXPECT_EQ(memory->UpdateExternalMemDesc(nullptr, backing->GpuAddress(), 0), UlxStatus::BadData);
    EXPECT_EQ(backing->UpdateExternalMemDesc(nullptr, 1, 1), UlxStatus::BadData);
    EXPECT_EQ(memory->UpdateExternalMemDesc(nullptr, backing->GpuAddress(), 64), UlxStatus::Ok);
    // Offset 8 is two words of 4 bytes into what the owner's map callback returned.
    EXPECT_EQ(memory->Map(context, 8, 0, kWrite), &owner.words[2]);
    memory->Unmap(context);

    UlxContext* other = NewSharingStreamContext(context);
    Store(other, memory, 1);
    memory->DecRefCount(context);
    // Caches are invalidated before the owner maps and cleaned before it unmaps. There is no
    // destroy yet, although the last reference is gone, because the other context has a recorded
    // store.
    EXPECT_EQ(owner.calls, "invalidate map clean unmap ");
    pvntest::SetPace(pvntest::Pace::OnRequest);
    Submit(other);
    EXPECT_EQ(owner.calls, "invalidate map clean unmap ");
    pvntest::Reset();
    other->generalMemPool->FreeUnneeded();
    // The owner hears of the end once, after the GPU has finished and the pool has let go.
    EXPECT_EQ(owner.calls, "invalidate map clean unmap destroy");
    EXPECT_EQ(Word(backing), 1u);
    Destroy(other);
    // Released last, since the external memory merely borrowed its address and the GPU wrote
    // there.
    backing->DecRefCount(context);
}

}  // namespace
