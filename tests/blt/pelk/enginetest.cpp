/*
 * Builds images for the blit tests and checks what the GPU makes of them. NewImage gives GPU
 * memory and a twin in host memory the same bytes; a test queues blits on the one and works out
 * the expected result in the other. Write adds words to stream, which Run puts behind the static
 * setup, submits and empties. Matches ends the cycle: it runs the stream and compares both copies
 * byte for byte, padding included.
 */
#include "tests/blt/pelk/enginetest.h"

#include <cmath>
#include <cstring>

#include "blt/bltformat.h"
#include "blt/bltpixel.h"
#include "blt/bltrects.h"
#include "blt/pelk/pelkbltformats.h"
#include "ulx/util/ulxrounding.h"

namespace {

constexpr u8 kFlagPlain = 255;

// The flags of a compressed image lie in front of it, where the texture unit expects them.
void PlaceFlags(const ImageDesc& desc, BltSurfacePlane* plane) {
    // A tile holds 64 words, or 256 bytes: 16 * 4 pixels of one word, 8 * 4 of two, down to 2 * 2
    // of sixteen. The index is the logarithm of words, which must be a power of two up to 16.
    constexpr u32 kTileSizes[][2] = {{16, 4}, {8, 4}, {4, 4}, {4, 2}, {2, 2}};
    const u32 words = std::max<u32>(BltPixelInfo(desc.format).elementSize / 4, 1) * desc.samples;
    const auto [width, height] = kTileSizes[std::countr_zero(words)];
    // For 72 by 20 pixels of 4 bytes the pitch is 128 / 16 = 8, raised to 64, and 32 / 4 = 8 rows
    // become 16. These 1024 bytes round up to 4096, which NewImage also takes as the size of the
    // flags.
    plane->flagPitch = UlxAlignUp(UlxAlignUp(desc.width, 64) / width, 64);
    plane->flagOffset =
        UlxAlignUp(UlxAlignUp(UlxAlignUp(desc.height, 32) / height, 16) * plane->flagPitch, 4096);
}

// By how much a channel changes from one code to the next, near `value`.
float StepOf(const UlxPixelFormatInfo& info, const UlxPixelField& field, float value) {
    switch (info.encoding) {
        case UlxPixelEncoding::Float:
            // The step grows with the value, and the floor of 1e-3 keeps it from vanishing near
            // zero. At 0.5 a step of a 16-bit float is 5e-4.
            return std::max(std::abs(value), 1e-3f) * (field.bits > 16    ? 1e-4f
                                                       : field.bits == 16 ? 1e-3f
                                                                          : 0.032f);
        case UlxPixelEncoding::Srgb:
            // The curve is steepest at white, where a code is worth about 2.275 / 255 = 0.0089 in
            // linear light, so one step serves all values.
            return 0.009f;
        default:
            return 1.01f / float((1ull << (field.bits - (info.encoding == UlxPixelEncoding::Snorm))) - 1);
    }
}

bool IsClose(const BltSurface& a, const BltSurface& b, const BltPixelPlace& place, i32 steps) {
    const UlxPixelFormatInfo& info = BltPixelInfo(a.format);
    UlxColor first, second;
    if (!BltConvertFrom(a, place, false, &first) || !BltConvertFrom(b, place, false, &second)) return false;
    return std::all_of(info.fields, info.fields + info.fieldCount, [&](const UlxPixelField& field) {
        const u32 c = UlxColorWordOf(field.channel);
        // Equal words pass before any arithmetic, which settles NaN too. A difference is forgiven
        // in float channels; integers and stencil must match exactly.
        if (field.channel == UlxPixelChannel::Padding || first.u[c] == second.u[c]) return true;
        if (first.type != UlxColorType::Float || field.channel == UlxPixelChannel::Stencil) return false;
        return std::abs(first.f[c] - second.f[c]) <= float(steps) * StepOf(info, field, first.f[c]);
    });
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const ImageDesc& desc) {
    return out << "format " << desc.format << ", layout " << desc.layout << ", " << desc.width << " x "
               << desc.height << " x " << desc.samples << (desc.bottomUp ? ", bottom-up" : "");
}

void EngineTest::SetUp() {
    GpuTest::SetUp();
    hw = {.familyCode = kBltFamilyPelk,
          .chipModelId = u32(UlxChipModel::Hazel),
          .chipRevisionId = 200,
          .highestBankBitValid = true,
          .highestBankBit = 15,
          .hwMode = 1,
          .hwOptions = {.writeDstSize = true},
          .eventMem = {.gpuAddress = data.gpuaddr}};
    ASSERT_EQ(BltStatus::Ok, CreateDevice());
}

void EngineTest::TearDown() {
    if (blt) blt->Destroy();
    EXPECT_EQ(0, client.liveAllocations);
    GpuTest::TearDown();
}

BltStatus EngineTest::CreateDevice() {
    if (blt) blt->Destroy();
    BltCreate create = {.memory = client.Record().memory, .hw = hw};
    const BltStatus status = BltDevice::Create(&create);
    blt = create.device;
    return status;
}

UlxColor EngineTest::RandomColor(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = UlxPixelInfo(format);
    UlxColor color;
    color.type = info.ColorType();
    for (u32 c = 0; c < 4; ++c) {
        if (color.type == UlxColorType::Float) {
            color.f[c] = float(Random(info.encoding == UlxPixelEncoding::Snorm ? -997 : 0, 997)) / 997;
        } else {
            color.i[c] = Random(color.type == UlxColorType::Sint ? -128 : 0, c == 3 ? 1 : 127);
        }
    }
    if (info.HasStencil()) color.u[1] = u32(Random(0, 255));
    return color;
}

UlxRect EngineTest::RandomRect(const ImageDesc& desc) {
    const i32 width = i32(desc.width), height = i32(desc.height);
    if (OneIn(8)) return {0, 0, width, height};
    const bool isAligned = OneIn(2);
    const i32 unitX = isAligned ? 16 : 1, unitY = isAligned ? 4 : 1;
    // Right is at least one unit past left, so the rectangle is never empty. Aligned, a width of
    // 40 has two whole units: left is 0 or 16, right at most 32. The image must be at least 16 by
    // 4.
    const i32 left = Random(0, width / unitX - 1), top = Random(0, height / unitY - 1);
    return {left * unitX, top * unitY, Random(left + 1, width / unitX) * unitX,
            Random(top + 1, height / unitY) * unitY};
}

ImageDesc EngineTest::RandomDesc(_ZEBPIXELFORMAT format) {
    const UlxPixelFormatInfo& info = BltPixelInfo(format);
    ImageDesc desc = {format, ImageDesc::Layout(Random(0, 2)), u32(Random(33, 72)), u32(Random(9, 20))};
    desc.bottomUp = OneIn(4);
    // Depth buffers are always tiled, and only what the GPU renders is ever compressed.
    const bool compresses = (info.Can(UlxPixelUse::RenderColor) && info.elementSize > 1) || info.HasDepth();
    // Both cases fall back to plain tiling: compression that the format can't have, and any other
    // layout of a depth format. The check for macro tiling has to come after this, since it
    // overrides the choice.
    if (desc.layout == ImageDesc::Fenk ? !compresses : PelkIsDepthClass(format))
        desc.layout = ImageDesc::Tiled;
    if (!UlxPixelInfo(format).Can(UlxPixelUse::MacroTile)) desc.layout = ImageDesc::Linear;
    return desc;
}

std::unique_ptr<Image> EngineTest::NewImage(const ImageDesc& desc, Contents contents) {
    const UlxPixelFormatInfo& info = BltPixelInfo(desc.format);
    const bool isTiled = desc.layout != ImageDesc::Linear;
    // Columns and rows count blocks, not pixels. A tiled 33 by 9 image of 4 bytes a pixel gets 64
    // columns and 32 rows, 8192 bytes, most of them padding.
    const u32 columns = UlxAlignUp(UlxDivideRoundUp<u32>(desc.width, info.blockWidth), 64);
    const u32 rows = UlxAlignUp(UlxDivideRoundUp<u32>(desc.height, info.blockHeight), isTiled ? 32 : 1);
    BltSurface surface = {.width = desc.width,
                          .height = desc.height,
                          .planeWidth = columns * info.blockWidth,
                          .planeHeight = rows * info.blockHeight,
                          .numSamples = desc.samples,
                          .format = desc.format,
                          .tileMode = isTiled ? UlxTileMode::MacroTiled : UlxTileMode::Linear,
                          .origin = desc.bottomUp ? BltSurfaceOrigin::BottomUp : BltSurfaceOrigin::TopDown};
    if (desc.layout == ImageDesc::Fenk) PlaceFlags(desc, &surface.plane[0]);

    // A misalignment shifts the first plane and also widens each pitch.
    u32 offsets[3] = {}, size = desc.misalignment;
    for (u32 p = 0; p < info.planes; ++p) {
        BltSurfacePlane& plane = surface.plane[p];
        plane.pitch = columns * (p ? info.chromaSize : info.elementSize) * desc.samples + desc.misalignment;
        plane.slicePitch = plane.pitch * rows;
        offsets[p] = size;
        size += u32(plane.slicePitch);
    }
    const u32 flagBytes = surface.plane[0].flagOffset;
    const pvn_memdesc memory = Allocate(flagBytes + size);
    u8* start = reinterpret_cast<u8*>(memory.hostptr);

    auto image =
        std::make_unique<Image>(surface, surface, std::span(start + flagBytes, size), std::vector<u8>(size));
    for (u32 p = 0; p < info.planes; ++p) {
        image->gpu.plane[p].gpuAddress = memory.gpuaddr + flagBytes + offsets[p];
        image->gpu.plane[p].cpuAddress = &image->bytes[offsets[p]];
        image->twin.plane[p].cpuAddress = &image->twinBytes[offsets[p]];
    }
    // Noise fills the padding as well, which makes a stray write visible. The low bits of such a
    // generator repeat quickly, so the upper half is folded in. The last step copies fewer bytes
    // when size isn't a multiple of 8.
    for (u64 i = 0, state = random() | 1; i < size; i += 8) {
        state = state * 6364136223846793005 + 1442695040888963407;
        const u64 noise = state ^ state >> 32;
        std::memcpy(&image->twinBytes[i], &noise, std::min<u64>(8, size - i));
    }
    if (contents == Contents::Colors) {
        // Noise can be NaN in a float format, so each sample gets a real color, while padding
        // keeps its noise. This fills the twin, so it has to precede the copy to the GPU's bytes.
        BltForEachPixel({0, 0, i32(desc.width), i32(desc.height)}, [&](u32 y, u32 x) {
            for (u32 sample = 0; sample < desc.samples; ++sample) {
                BltConvertTo(RandomColor(desc.format), {}, image->twin,
                             blt->GenTiledRowCol(surface, y, x, sample), false);
            }
        });
    }
    std::memcpy(image->bytes.data(), image->twinBytes.data(), size);
    if (desc.layout != ImageDesc::Fenk) return image;

    // Copying the image onto itself leaves it compressed, so that a blit that forgets the flags goes wrong.
    std::memset(start, kFlagPlain, flagBytes);
    image->gpu.plane[0].flagAddress = memory.gpuaddr;
    image->gpu.fenkCompressed = true;
    image->gpu.fenkOptionA = !OneIn(3);
    image->gpu.fenkOptionB = !image->gpu.fenkOptionA || OneIn(2);
    // The copy takes whole cells of 16 by 4 pixels, so 33 by 9 becomes 48 by 12.
    const UlxRect cells =
        BltRectInMemory({0, 0, UlxAlignUp(i32(desc.width), 16), UlxAlignUp(i32(desc.height), 4)}, surface);
    BltExecHwCopy copy;
    copy.srcSurface = copy.dstSurface = &image->gpu;
    copy.srcRects = copy.dstRects = {&cells, 1};
    copy.engine = BltLibEngine::Resolve;
    // This is merely queued: the bytes stay uncompressed until Run, and the sync separates the
    // copy from the blits that a test adds behind it.
    WriteCopy(copy);
    WriteSync();
    return image;
}

void EngineTest::ReleaseMemory() {
    // The first allocation is kept and has to exist. Images hold views into their memory, so those
    // in the freed part can't be used afterwards.
    for (pvn_memdesc& memory : std::span(owned).subspan(1)) pvn_memory_free_pure(&memory);
    owned.resize(1);
}

void EngineTest::Write(u32 size, const Writer& write) {
    constexpr u32 kGuard = 0xDEADBEEF;
    // The writer gets exactly size words with a guard behind them. With 10 words in stream and a
    // size of 4, the cursor is at index 10 and the guard at 14. A size that is too large shows as
    // words remaining.
    stream.resize(stream.size() + size + 1, kGuard);
    BltCmdBufDesc space = {.cursor = &stream.back() - size, .remaining = size};
    EXPECT_EQ(BltStatus::Ok, write(&space));
    EXPECT_EQ(0u, space.remaining);
    EXPECT_EQ(kGuard, stream.back());
    stream.pop_back();
}

void EngineTest::WriteSync() {
    const Words sync = Sync();
    stream.insert(stream.end(), sync.begin(), sync.end());
}

void EngineTest::WriteCopy(const BltExecHwCopy& copy) {
    // The setup prepares the state that the copy relies on, so both are given the same options,
    // surfaces and engine.
    Write(BltSetupCopy{copy.options, copy.srcSurface, copy.dstSurface, copy.engine});
    Write(copy);
}

void EngineTest::Run() {
    // The blits are moved aside so that the static setup goes in front of them.
    const Words blits = std::exchange(stream, {});
    Write(BltStaticSetup{});
    stream.insert(stream.end(), blits.begin(), blits.end());
    EXPECT_EQ(0, Submit(std::exchange(stream, {})));
    EXPECT_TRUE(Done());
    EXPECT_EQ(std::vector<std::string>(), pvntest::TakeProblems());
}

EngineTest::Engines EngineTest::EnginesOf(const BltExecHwCopy& copy, BltUnsupportedOp* reason) {
    BltUnsupportedOp ignored;
    return Ask([&](BltEngines engines) {
        return blt->GetEngineSupportCopy(engines, copy, reason ? reason : &ignored);
    });
}

testing::AssertionResult EngineTest::Matches(Image& image, std::span<const UlxRect> rects, i32 steps) {
    if (image.gpu.fenkCompressed) {
        WriteSync();
        // Decompressing in place leaves the pixels as the CPU reads them, and the sync lets
        // earlier blits finish first. Keeping plain in the image stops a second call from
        // decompressing again.
        BltSurface plain = image.gpu;
        plain.fenkCompressed = false;
        Write(BltExecDecompress{&image.gpu, &plain, BltLibEngine::Resolve});
        image.gpu = plain;
    }
    Run();

    // What is close enough is made equal.
    const BltSurface &gpu = image.gpu, &twin = image.twin;
    const u32 size = BltPixelInfo(gpu.format).elementSize;
    // Negative steps leave no rectangles, so all bytes must be equal.
    for (const UlxRect& rect : steps < 0 ? std::span<const UlxRect>() : rects) {
        BltForEachPixel(rect, [&](u32 y, u32 x) {
            for (BltPixelPlace place = blt->GenTiledRowCol(gpu, y, x, 0); place.sample < gpu.numSamples;
                 ++place.sample) {
                // Samples of a pixel lie side by side: row 2, column 3, sample 1 of 4, at 4 bytes
                // and a pitch of 1024, is byte 2048 + 13 * 4 = 2100. Other planes aren't visited
                // and have to match exactly.
                const size_t at =
                    place.row * gpu.plane[0].pitch + (place.column * gpu.numSamples + place.sample) * size;
                u8 *actual = gpu.plane[0].cpuAddress + at, *expected = twin.plane[0].cpuAddress + at;
                // The twin takes over the GPU's value, so the final comparison passes and later
                // blits are judged from what the GPU really holds.
                if (std::memcmp(actual, expected, size) && IsClose(gpu, twin, place, steps))
                    std::memcpy(expected, actual, size);
            }
        });
    }
    if (std::memcmp(image.bytes.data(), image.twinBytes.data(), image.bytes.size()) == 0)
        return testing::AssertionSuccess();
    const auto [actual, expected] = std::ranges::mismatch(image.bytes, image.twinBytes);
    return testing::AssertionFailure()
           << "byte " << actual - image.bytes.begin() << " (pitch " << gpu.plane[0].pitch << ") is "
           << u32(*actual) << ", not " << u32(*expected);
}
