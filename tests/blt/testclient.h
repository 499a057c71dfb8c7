/*
 * Gives the tests a working blit device and images to use it on. TestClient supplies the memory,
 * locks, semaphores and threads that the library asks for, and its counters make some of those
 * calls fail on demand. TestDevice creates a device from that record, TestImage owns the memory
 * its surface points to, and TestCopy joins two images into a copy command. The records hold plain
 * pointers, so the client must outlive the device, and the images the commands that name them.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "blt/bltdevice.h"
#include "blt/bltformat.h"
#include "ulx/util/ulxrounding.h"
#include "ulx/util/ulxthreads.h"

// A client of the blit library on the standard library, whose services can be made to fail.
struct TestClient {
    static TestClient& Of(void* client) { return *static_cast<TestClient*>(client); }

    BltCreate Record() {
        // The callbacks capture nothing and find their counters through the client pointer, which
        // is this object. It must not move while the device lives.
        BltCreate create = {.hw = {.familyCode = kBltFamilyPelk}};
        create.memory = {this,
                         [](void* client, size_t size) -> void* {
                             // The counter falls with every attempt: at 2, two allocations are let
                             // through and later ones get null.
                             if (Of(client).allocationsLeft-- <= 0) return nullptr;
                             ++Of(client).liveAllocations;
                             return std::calloc(1, size);
                         },
                         [](void* client, void* memory) {
                             --Of(client).liveAllocations;
                             std::free(memory);
                         }};
        create.sync = {
            [](void*) -> void* { return new std::recursive_mutex; },
            [](void*, void* mutex) { delete static_cast<std::recursive_mutex*>(mutex); },
            [](void*, void* mutex) { static_cast<std::recursive_mutex*>(mutex)->lock(); },
            [](void*, void* mutex) { static_cast<std::recursive_mutex*>(mutex)->unlock(); },
            [](void*) -> void* { return UlxSemaphore::Create(); },
            [](void*, void* semaphore) { static_cast<UlxSemaphore*>(semaphore)->Destroy(); },
            [](void*, void* semaphore) { static_cast<UlxSemaphore*>(semaphore)->Wait(); },
            [](void* client, void* semaphore, u32) {
                // A time-out is reported at once and leaves the semaphore untaken. With timeOuts
                // at 1 the next wait fails, and the one after it blocks without a limit, whatever
                // time was asked for.
                if (Of(client).timeOuts-- > 0) return BltStatus::TimedOut;
                static_cast<UlxSemaphore*>(semaphore)->Wait();
                return BltStatus::Ok;
            },
            [](void*, void* semaphore) { static_cast<UlxSemaphore*>(semaphore)->Unlock(); },
            [](void* client, BltThreadFunc entry, void* argument, BltThread* thread) {
                if (Of(client).threadsLeft-- <= 0) return BltStatus::OutOfMemory;
                *thread = BltThread(new std::thread(entry, argument));
                return BltStatus::Ok;
            },
            [](void*, BltThread thread) {
                // The unique_ptr deletes the thread object after the join, so a handle can be
                // joined just once.
                std::unique_ptr<std::thread>(reinterpret_cast<std::thread*>(thread))->join();
            },
            [](void* client, u32* value) {
                ++Of(client).bandsAskedFor;
                return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST);
            },
            [](void* client, u32* mask) { return u32(std::popcount(*mask = Of(client).onlineCpus)); },
            [](void*) { return 4u; },
            [](void*, u32) {},
        };
        return create;
    }

    std::atomic<int> allocationsLeft = INT32_MAX;
    std::atomic<int> liveAllocations = 0;
    std::atomic<int> bandsAskedFor = 0;
    int threadsLeft = INT32_MAX;
    int timeOuts = 0;
    // One bit for each processor; the callback hands out the mask and returns the number of its
    // bits, 4 for 0xF.
    u32 onlineCpus = 0xF;
};

// A device with its client.
struct TestDevice {
    TestDevice() {
        BltCreate create = client.Record();
        if (BltDevice::Create(&create) != BltStatus::Ok) std::abort();
        device = create.device;
    }
    // Members die after the destructor's body, so the client is still there for callbacks made
    // during Destroy.
    ~TestDevice() { device->Destroy(); }
    BltDevice* operator->() const { return device; }

    TestClient client;
    BltDevice* device;
};

// A surface with its memory, which is aligned as the GPU's and starts out with random bytes.
class TestImage {
public:
    TestImage(_ZEBPIXELFORMAT format, u32 width, u32 height, UlxTileMode tileMode = UlxTileMode::Linear,
              u32 samples = 1) {
        const UlxPixelFormatInfo& info = BltPixelInfo(format);
        // Sizes are counted in blocks and rounded up to 128 by 64: with blocks of one pixel, 1100
        // by 20 becomes 1152 columns and 64 rows.
        const u32 columns = UlxAlignUp(UlxDivideRoundUp(width, u32(info.blockWidth)), 128u);
        const u32 rows = UlxAlignUp(UlxDivideRoundUp(height, u32(info.blockHeight)), 64u);
        surface = {.width = width,
                   .height = height,
                   .planeWidth = columns * info.blockWidth,
                   .planeHeight = rows * info.blockHeight,
                   .numSamples = samples,
                   .format = format,
                   .tileMode = tileMode};
        size_t size = 0;
        // Each plane gets the full number of rows, even where chroma needs fewer. The first takes
        // a multiple of 128 * 64 = 8192 bytes, so the second begins on a page boundary.
        for (u32 i = 0; i < info.planes; ++i) {
            surface.plane[i].pitch =
                samples * (i ? (columns >> info.chromaShiftX) * info.chromaSize : columns * info.elementSize);
            offsets[i] = size;
            size += size_t(surface.plane[i].pitch) * rows;
        }
        pages.resize(UlxDivideRoundUp(size, sizeof(Page)));
        // One generator serves all images, so they differ from each other, while its fixed seed
        // gives the same sequence in each run. A draw has 31 bits; mixing two reaches the top bit
        // as well.
        static std::minstd_rand random;
        for (Page& page : pages)
            std::ranges::generate(page.words, [] { return u32(random() << 8 ^ random()); });
        Attach();
    }
    // The copied surface still points into the other image until Attach turns it to its own pages.
    // Without that, a write to the copy would hit the original.
    TestImage(const TestImage& other) : surface(other.surface), pages(other.pages), offsets(other.offsets) {
        Attach();
    }

    // Compares all the memory with its padding but not the surface, so a test may change the
    // origin or format of one side. Equal pixels in different tile modes don't compare equal.
    bool operator==(const TestImage& other) const { return pages == other.pages; }
    // The first plane's element, if the surface is linear.
    template <class T>
    T& At(u32 x, u32 y, u32 plane = 0) {
        // x counts elements of T, not pixels: with u8, pixel 3 of a four-byte format starts at x =
        // 12.
        return reinterpret_cast<T*>(surface.plane[plane].cpuAddress +
                                    size_t(y) * surface.plane[plane].pitch)[x];
    }
    UlxRect Whole() const { return {0, 0, i32(surface.width), i32(surface.height)}; }

    BltSurface surface;

private:
    struct alignas(4096) Page {
        std::array<u32, 1024> words;
        bool operator==(const Page&) const = default;
    };

    void Attach() {
        for (u32 i = 0; i < BltPixelInfo(surface.format).planes; ++i)
            surface.plane[i].cpuAddress = reinterpret_cast<u8*>(pages.data()) + offsets[i];
    }

    std::vector<Page> pages;
    std::array<size_t, 3> offsets = {};
};

// A copy of one pair of rectangles.
struct TestCopy : BltExecSwCopy {
    TestCopy(const TestImage& src, const UlxRect& srcRect, TestImage* dst, const UlxRect& dstRect)
        : from(srcRect), to(dstRect) {
        srcSurface = &src.surface;
        dstSurface = &dst->surface;
        // The spans point to members of this object. A copy would go on using the rectangles of
        // the original, which is why copying is deleted.
        srcRects = {&from, 1};
        dstRects = {&to, 1};
    }
    TestCopy(const TestImage& src, TestImage* dst) : TestCopy(src, src.Whole(), dst, dst->Whole()) {}
    TestCopy(const TestCopy&) = delete;

    UlxRect from, to;
};
