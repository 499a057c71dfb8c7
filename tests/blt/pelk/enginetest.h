#pragma once

#include <functional>
#include <memory>
#include <random>
#include <set>

#include "tests/blt/testclient.h"
#include "tests/harness/gputest.h"
#include "ulx/device/ulxchips.h"

#define FORMAT(name) ZEB_PIXELFORMAT_##name

struct ImageDesc {
    enum Layout { Linear, Tiled, Fenk };

    _ZEBPIXELFORMAT format = FORMAT(R8G8B8A8_UNORM);
    Layout layout = Tiled;
    u32 width = 80;
    u32 height = 24;
    u32 samples = 1;
    bool bottomUp = false;
    u32 misalignment = 0;  // bytes added to the address and to the pitch of a linear image
};
std::ostream& operator<<(std::ostream& out, const ImageDesc& desc);

// An image in GPU memory, and its twin, on which the CPU does what the GPU is expected to do.
struct Image {
    BltSurface gpu;
    BltSurface twin;  // never compressed
    std::span<u8> bytes;
    std::vector<u8> twinBytes;
};

// A blit device whose commands run on the GPU of platform/.
class EngineTest : public GpuTest {
protected:
    using Engines = std::vector<BltLibEngine>;
    // Reserves `size` words and has `write` fill them.
    using Writer = std::function<BltStatus(BltCmdBufDesc* space)>;

    void SetUp() override;
    void TearDown() override;
    // Replaces the device by one for `hw`.
    BltStatus CreateDevice();

    i32 Random(i32 first, i32 last) { return std::uniform_int_distribution(first, last)(random); }
    bool OneIn(i32 n) { return Random(1, n) == 1; }
    template <class T>
    auto Pick(const T& choices) {
        return choices[Random(0, i32(std::size(choices)) - 1)];
    }
    UlxColor RandomColor(_ZEBPIXELFORMAT format);
    // Fits into the image; half of them are aligned as the resolve engine wants it. In rows of the memory.
    UlxRect RandomRect(const ImageDesc& desc);
    ImageDesc RandomDesc(_ZEBPIXELFORMAT format);

    // With random contents: any bytes, or values that every conversion keeps.
    enum class Contents { Bytes, Colors };
    std::unique_ptr<Image> NewImage(const ImageDesc& desc, Contents contents = Contents::Bytes);
    // Frees the images so far.
    void ReleaseMemory();

    // Appends to the stream. The size has to be exact.
    void Write(u32 size, const Writer& write);
    template <class Record>
    void Write(Record record) {
        Write(blt->SizeOf(record), [&](BltCmdBufDesc* space) {
            record.cmdBuf = space;
            return blt->Write(record);
        });
    }
    void WriteCopy(const BltExecHwCopy& copy);
    // Has what follows come after the blits so far.
    void WriteSync();
    // Runs the stream behind the static state, and starts a new one.
    void Run();

    // The engines that a query lists.
    template <class Query>
    static Engines Ask(const Query& query) {
        Engines engines(kBltEngineCount);
        engines.resize(query(BltEngines(engines)));
        return engines;
    }
    Engines EnginesOf(const BltExecHwCopy& copy, BltUnsupportedOp* reason = nullptr);

    // Decompresses the image and compares all its memory with the twin's. Within `rects` of the memory the
    // channels may differ by `steps` of the format, and padding bits altogether; with a negative number none
    // may.
    testing::AssertionResult Matches(Image& image, std::span<const UlxRect> rects = {}, i32 steps = -1);

    TestClient client;
    BltHwInfo hw;
    BltDevice* blt = nullptr;
    std::mt19937 random{u32(GTEST_FLAG_GET(random_seed))};  // --gtest_random_seed tries other cases
    Words stream;
};
