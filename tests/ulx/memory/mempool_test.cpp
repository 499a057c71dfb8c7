/*
 * Exercises the driver's memory pools on a simulated GPU: whole buffers from UlxMemPool, pieces
 * cut from buffers by UlxChunkedMemPool, the general pool behind both, and counted bucket
 * references. A buffer goes from GetMemory through recorded commands and Submit to the busy list,
 * and is handed out again once those commands have run. The tests steer that moment with the pace
 * of pvntest, and provoke failures with ExhaustMemory or a replaced allocation function.
 */
#include <map>

#include "tests/harness/streamtest.h"
#include "ulx/memory/ulxmempool.h"
#include "ulx/memory/ulxmemstore.h"

namespace {

class MemPoolTest : public StreamTest {
protected:
    // Overwrites the context and the buffer size in the caller's data, so a test states just its
    // limits and its garbage collection. 1024 dwords is thus the capacity a request without a size
    // gets.
    UlxMemPool* NewPool(UlxMemPoolCreateData data) {
        data.context = context;
        data.bufferDwords = 1024;
        UlxMemPool* pool = nullptr;
        EXPECT_EQ(UlxMemPool::Create(data, &pool), UlxStatus::Ok);
        return pool;
    }
    // Submits commands that use the buffer, and gives it back.
    void Use(UlxMemPool* pool, UlxBufferDesc* buffer) {
        // The commands are submitted before the buffer joins the busy list, so it waits behind a
        // submission that already contains its use.
        Read(context, buffer->gfxMem);
        Submit(context);
        pool->AddToBusyList(buffer);
    }
};

TEST_F(MemPoolTest, BuffersComeBackInTheOrderOfTheirSubmissions) {
    pvntest::SetPace(pvntest::Pace::OnRequest);
    UlxMemPool* pool = NewPool({.limit = 2});
    UlxBufferDesc* first = pool->GetMemory(false);
    UlxBufferDesc* second = pool->GetMemory(false);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(pool->GetMemory(true), nullptr) << "all are handed out, no wait can help";
    Use(pool, first);
    Use(pool, second);
    // Both buffers are busy and no submission has run yet, so a call that may not wait gets
    // nothing.
    EXPECT_EQ(pool->GetMemory(false), nullptr);
    // One of the two submissions completes. That frees the first buffer, while the second is still
    // in use.
    pvntest::Run(1);
    EXPECT_EQ(pool->GetMemory(false), first);
    EXPECT_EQ(pool->GetMemory(false), nullptr);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    // At this pace the second submission completes because GetMemory waits for it. Without the
    // wait the result would be null, as two lines above.
    EXPECT_EQ(pool->GetMemory(true), second);
    pool->AddToFreeList(first);
    pool->AddToFreeList(second);
    pool->Destroy();
}

TEST_F(MemPoolTest, LargerBuffersAreForLargerRequests) {
    constexpr u32 kNormal = 1024, kLarge = 1 << 20;
    UlxMemPool* pool = NewPool({.limit = 3});
    // This asks for 1048576 dwords where the pool's normal buffers have 1024.
    UlxBufferDesc* large = pool->GetMemory(false, kLarge);
    pool->AddToFreeList(large);
    // The large buffer is free, but the limit of 3 leaves room for a new one, so the pool makes a
    // normal buffer and keeps the large one back.
    UlxBufferDesc* normal = pool->GetMemory(false);
    EXPECT_EQ(normal->capacityDwords, kNormal);
    // 524288 dwords don't fit a normal buffer, but they do fit the free large one, which is taken
    // in place of a new allocation.
    EXPECT_EQ(pool->GetMemory(false, kLarge / 2), large);
    pool->AddToFreeList(large);
    // But when there's no other memory, they serve everybody.
    ExhaustMemory(true);
    // Memory kept by the general pool could still serve the request although new allocations fail.
    // Giving it back leaves the large buffer as the way out.
    context->generalMemPool->GarbageCollect(true);
    EXPECT_EQ(pool->GetMemory(false), large);
    EXPECT_EQ(large->capacityDwords, kLarge);
    ExhaustMemory(false);
    pool->AddToFreeList(large);
    pool->AddToFreeList(normal);
    pool->Destroy();
}

TEST_F(MemPoolTest, TheGpuSeesWhatIsWrittenToAMappedBuffer) {
    // The test makes no flush call between the store through cpuAddress and the read of the GPU's
    // word, so the value has to get there without one in this cache mode.
    Settings().defaultCacheMode = u32(UlxCpuCacheType::Shadowed);
    UlxMemPool* pool = NewPool({.limit = 1});
    UlxBufferDesc* buffer = pool->GetMemory(false);
    *buffer->cpuAddress = 7;
    EXPECT_EQ(Word(buffer->gfxMem), 7u);
    pool->AddToFreeList(buffer);
    pool->Destroy();
}

TEST_F(MemPoolTest, GarbageCollectionLeavesTheInitialNumber) {
    UlxMemPool* pool = NewPool({.initialCount = 1, .limit = 8, .ageThreshold = 2, .garbageCollection = true});
    std::vector<UlxBufferDesc*> buffers;
    for (int i = 0; i < 5; ++i) buffers.push_back(pool->GetMemory(false));
    for (UlxBufferDesc* buffer : buffers) Use(pool, buffer);
    // The youngest was used by the last flush, so it's too young; the second oldest decides for the oldest.
    EXPECT_EQ(pool->GarbageCollect(false), 1u);
    // Four of the five buffers are left. A forced collection ignores their age but stops at
    // initialCount, so 4 - 1 = 3 go.
    EXPECT_EQ(pool->GarbageCollect(true), 3u);
    EXPECT_EQ(pool->BufferCount(), 1u);
    EXPECT_EQ(pool->GarbageCollect(true), 0u);
    pool->Destroy();
}

TEST_F(MemPoolTest, PiecesAreAlignedAndLastUntilTheirCommandsHaveRun) {
    // No work runs during the loop, so no piece may be handed out a second time and the map can
    // hold them all.
    pvntest::SetPace(pvntest::Pace::OnRequest);
    UlxChunkedMemPool* pool;
    ASSERT_EQ(UlxChunkedMemPool::Create(
                  {.context = context, .bufferDwords = 1024, .limit = 64, .garbageCollection = true}, &pool),
              UlxStatus::Ok);
    std::map<u64, u64> taken;  // begin and end of every piece, by GPU address
    // The sizes lie below, at and above the 1024 dwords of a buffer, and the last alignment is as
    // large as a whole buffer.
    for (auto [dwords, alignment] :
         {std::pair{3u, 1u}, {10u, 16u}, {1000u, 4u}, {1024u, 1u}, {5000u, 64u}, {4000u, 1u}, {1u, 1024u}}) {
        u32* cpuAddress = nullptr;
        u64 gpuAddress = 0;
        UlxGfxMem* memory = pool->GetChunkedMemPoolSpaceAligned(dwords, alignment, &cpuAddress, &gpuAddress);
        ASSERT_NE(memory, nullptr);
        // Filling the whole piece touches its last dword too, so a piece that is longer than its
        // mapping would show.
        std::fill_n(cpuAddress, dwords, dwords);
        // The alignment counts in dwords from the start of the memory. With an alignment of 16, a
        // piece 64 bytes in gives 64 / 4 % 16 = 0.
        EXPECT_EQ((gpuAddress - memory->GpuAddress()) / 4 % alignment, 0u);
        // The pieces so far don't overlap, so comparing with the neighbours on both sides is
        // enough: the new end against the next begin, and the previous end against the new begin.
        auto next = taken.lower_bound(gpuAddress);
        EXPECT_TRUE(next == taken.end() || gpuAddress + dwords * 4 <= next->first);
        EXPECT_TRUE(next == taken.begin() || std::prev(next)->second <= gpuAddress);
        taken[gpuAddress] = gpuAddress + dwords * 4;
        // Even a forced collection must leave the memory of earlier pieces alone while their
        // commands wait. If it didn't, a later piece could overlap them.
        pool->GarbageCollect(true);
    }
    pvntest::Reset();
    pool->Destroy();
}

TEST_F(MemPoolTest, WithoutMemoryASmallPieceIsScratchAndALargeOneIsRefused) {
    UlxChunkedMemPool* pool;
    ASSERT_EQ(UlxChunkedMemPool::Create({.context = context, .bufferDwords = 64, .limit = 4}, &pool),
              UlxStatus::Ok);
    // Memory runs out after Create, so the pool itself exists and just its growth fails.
    ExhaustMemory(true);
    u32* cpuAddress = nullptr;
    u64 gpuAddress = 0;
    constexpr u32 kScratch = 32768;  // the largest chunk of a stream
    EXPECT_NE(pool->GetChunkedMemPoolSpaceAligned(kScratch, 1, &cpuAddress, &gpuAddress), nullptr);
    std::fill_n(cpuAddress, kScratch, 0);
    // One dword more than a stream's largest chunk has no scratch to fall back on, so it returns
    // null and leaves GL_OUT_OF_MEMORY for GetError.
    EXPECT_EQ(pool->GetChunkedMemPoolSpaceAligned(kScratch + 1, 1, &cpuAddress, &gpuAddress), nullptr);
    ExhaustMemory(false);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
    pool->Destroy();
}

// A request that is far too large costs only itself.
TEST_F(MemPoolTest, SmallPiecesGoOnAfterAHugeRequest) {
    UlxChunkedMemPool* pool;
    ASSERT_EQ(UlxChunkedMemPool::Create({.context = context, .bufferDwords = 64, .limit = 4}, &pool),
              UlxStatus::Ok);
    u32* cpuAddress = nullptr;
    u64 gpuAddress = 0;
    ExhaustMemory(true);
    // 0x3FFFFFFF dwords are 0xFFFFFFFC bytes, the last multiple of 4 below 2^32. Rounding that
    // size up in 32 bits would wrap to a tiny one.
    EXPECT_EQ(pool->GetChunkedMemPoolSpaceAligned(0x3FFFFFFF, 1, &cpuAddress, &gpuAddress), nullptr);
    ExhaustMemory(false);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
    // The pool must not have kept anything of the refused size: 16 dwords are served as usual, and
    // no commands count as lost.
    EXPECT_NE(pool->GetChunkedMemPoolSpaceAligned(16, 1, &cpuAddress, &gpuAddress), nullptr);
    EXPECT_FALSE(context->cmdMgr->HasLostCommands());
    pool->Destroy();
}

TEST_F(MemPoolTest, ReleasedMemoryIsReusedByItsClass) {
    // Releases the memory before returning its address, so the next call can get the same address
    // if the pool reuses it.
    auto addressOf = [&](u64 size, UlxMemType type) {
        UlxGfxMem* memory = NewMemory({.size = size, .type = type});
        u64 address = memory->GpuAddress();
        memory->DecRefCount(context);
        return address;
    };
    u64 first = addressOf(5000, UlxMemType::GLBufferObject);
    // 5000 bytes rounded up to whole 4096s are 8192, so a texture of that size gets the buffer
    // object's old memory. A request for 4096 bytes doesn't, and neither does command memory.
    EXPECT_EQ(addressOf(8192, UlxMemType::GLTexture), first);
    EXPECT_NE(addressOf(4096, UlxMemType::GLTexture), first);
    EXPECT_NE(addressOf(8192, UlxMemType::GLCommand), first);
    u64 large = addressOf(0x40001, UlxMemType::GLBufferObject);
    // At this size one byte of difference is enough to miss the released memory, while the equal
    // size finds it again.
    EXPECT_NE(addressOf(0x40002, UlxMemType::GLBufferObject), large);
    EXPECT_EQ(addressOf(0x40001, UlxMemType::GLBufferObject), large);
    EXPECT_GT(context->generalMemPool->GarbageCollect(true), 0u);
}

// When the kernel has no memory, the context first gives back what it doesn't need, then it waits for its
// work.
TEST_F(MemPoolTest, AFailedAllocationIsRescuedByWhatIsFree) {
    // The replacement below has to convert to a plain function pointer, so its lambda can't
    // capture and reaches these through static storage.
    static u32 room;
    static decltype(device->pvn.memoryAlloc) allocate;
    allocate = device->pvn.memoryAlloc;
    std::vector<UlxGfxMem*> all;
    for (int i = 0; i < 16; ++i) all.push_back(NewMemory());
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    for (UlxGfxMem* memory : all) Read(context, memory);
    Submit(context);
    // The test lets go of the memory while the submitted reads still use it, so it becomes free
    // once that work has been waited for.
    for (UlxGfxMem* memory : all) memory->DecRefCount(context);
    // A kernel with room for what is live now.
    room = pvntest::LiveMemory().size();
    device->pvn.memoryAlloc = [](u32 pvnDevice, u32 size, u32 flags, pvn_memdesc* memory) {
        // With room equal to the present count, an allocation succeeds after at least one piece
        // has gone back to the kernel.
        if (pvntest::LiveMemory().size() >= room) return kPvnNoMemory;
        return allocate(pvnDevice, size, flags, memory);
    };
    UlxGfxMem* memory = NewMemory({.size = 1 << 16});
    // The real function returns before the assertion, which would leave the test with the
    // replacement still installed.
    device->pvn.memoryAlloc = allocate;
    ASSERT_NE(memory, nullptr);
    memory->DecRefCount(context);
}

TEST_F(MemPoolTest, BucketReferencesLiveUntilTheLastHolder) {
    UlxMemPoolBucketIdReference* pool = UlxMemPoolBucketIdReference::Create(1);
    // The pool was created for 1 object, and the second request makes it grow.
    UlxBucketIdReference* first = pool->GetObject();
    UlxBucketIdReference* second = pool->GetObject();
    first->bucketId = 3;
    // The count goes from 1 to 2, back to 1 and then to 0. The last step returns the object to the
    // pool, which hands it out again with its bucketId of 3 cleared.
    first->IncRefCount();
    first->DecRefCount();
    first->DecRefCount();
    EXPECT_EQ(pool->GetObject(), first);
    EXPECT_EQ(first->bucketId, kUlxUnassignedBucketId);
    first->DecRefCount();
    pool->Destroy();
    // The second object is still held when the pool is destroyed, so what it needs for this
    // release has to outlast Destroy.
    second->DecRefCount();
}

}  // namespace
