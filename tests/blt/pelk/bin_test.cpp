/*
 * Tests loads into GMEM, clears there and stores back to memory, bin by bin. ForEachBin writes the
 * registers of a bin and then calls the test's body, which appends loads, fills and stores to the
 * same command stream. Load and Store ask the device which engines it offers, or take a
 * pregenerated template in place of the commands. Afterwards the same work is done by the CPU on
 * the twin of the destination, and Matches compares the two. The sizes of the templates are
 * collected to show that they were really used.
 */
#include "blt/bltpregenerated.h"
#include "blt/pelk/pelkbltformats.h"
#include "pelk/packet/pelkregisters.h"
#include "tests/blt/pelk/enginetest.h"
#include "ulx/util/ulxrounding.h"

using enum BltLibEngine;

// Images of two by two bins, which travel through GMEM as they do between the passes of a frame.
class Bins : public EngineTest {
protected:
    static constexpr i32 kBinWidth = 32, kBinHeight = 16, kWidth = 2 * kBinWidth, kHeight = 2 * kBinHeight;
    static constexpr UlxRect kWhole = {0, 0, kWidth, kHeight};

    // One bin in GMEM. The address is an offset within GMEM, deliberately not 0. The pitch covers
    // the samples too: 32 pixels of 4 bytes with 2 samples give 256 bytes, while 32 bytes of
    // stencil are rounded up to 64.
    static BltSurface GmemFor(_ZEBPIXELFORMAT format, u32 samples) {
        BltSurface gmem = {{}, kBinWidth, kBinHeight, kBinWidth, kBinHeight, samples, format};
        gmem.plane[0] = {.gpuAddress = 0x4000,
                         .pitch = UlxAlignUp(kBinWidth * UlxElementSize(format) * samples, 64)};
        gmem.inTileMemory = true;
        return gmem;
    }
    static u32 KindOf(_ZEBPIXELFORMAT format) {
        // Stencil has to be asked for before the depth class, or S8 might be taken for depth.
        return format == FORMAT(S8_UINT) ? kBltStencilBuffer : PelkIsDepthClass(format) ? kBltDepthBuffer : 3;
    }

    // What the context does for each bin.
    void ForEachBin(const std::function<void(bool isFirst)>& body) {
        for (i32 y = 0; y < kHeight; y += kBinHeight) {
            for (i32 x = 0; x < kWidth; x += kBinWidth) {
                // Both corners are inclusive: the last bin runs from (32, 16) to (63, 31). The
                // first corner is also the offset of the bin.
                const Words corners = {PelkCorner::Of(x, y),
                                       PelkCorner::Of(x + kBinWidth - 1, y + kBinHeight - 1)};
                stream = Join({stream, Set(PelkReg::WindowScissor, corners),
                               Set(PelkReg::ResolveScissor, corners), Set(PelkReg::BinOffset, {corners[0]})});
                WriteSync();
                // True for the bin at the origin alone, the one that no earlier store can have
                // cleared.
                body(x == 0 && y == 0);
            }
        }
    }

    // Returns false without a template.
    bool WriteTemplate(const BltTemplateRequest& request, const BltPregeneratedArgs& args) {
        if (!request.pregenerated) return false;
        const u32 size = request.pregenerated->BltSizeOfCmdBuf();
        // The stream grows first and its data is asked for afterwards, since growing may move it.
        // The template then fills exactly the new words at the end.
        stream.resize(stream.size() + size);
        request.pregenerated->BltWriteToCmdBuf(args, stream.data() + stream.size() - size);
        templateSizes.insert(size);
        return true;
    }

    // Fills GMEM from memory with the wished engine, or with the first on offer if that one isn't.
    // Without any engine at(0) throws, which fails the test.
    void Load(const BltSurface& memory, const BltSurface& gmem, BltLibEngine wish) {
        BltExecLoad load = {memory, gmem, KindOf(memory.format)};
        load.templateRequest.wanted = useTemplates;
        // The query also fills in templateRequest, so it has to come before WriteTemplate.
        const Engines engines = Ask([&](BltEngines list) { return blt->GetEngineSupportLoad(list, load); });
        load.engine = std::ranges::count(engines, wish) ? wish : engines.at(0);
        // A template replaces the setup as well as the load.
        if (WriteTemplate(load.templateRequest, {&memory, &gmem})) return;
        Write(BltSetupLoad{memory.numSamples, load.engine});
        Write(load);
    }

    // Takes the arguments by value because it completes and changes them. The references gmem and
    // memory point into this copy, so the shift of the address below is seen through gmem too.
    void Store(BltExecStore store, BltLibEngine wish) {
        const BltSurface &gmem = store.srcSurface, &memory = store.dstSurface;
        store.bufferKind = KindOf(memory.format);
        store.templateRequest.wanted = useTemplates;
        bool canClear = false;
        const Engines engines =
            Ask([&](BltEngines list) { return blt->GetEngineSupportStore(list, store, &canClear); });
        // The device must agree to clear during the store exactly when the test asks for it.
        EXPECT_EQ(store.clearOnStore, canClear);
        if (WriteTemplate(store.templateRequest,
                          {&gmem, &memory, store.colorClear ? store.colorClear->color : UlxColor{}}))
            return;

        store.engine = std::ranges::count(engines, wish) ? wish : engines.at(0);
        // Resolve takes the offset within GMEM. The other engines read GMEM like ordinary memory,
        // so they need its base address added, and a sync before they read.
        if (store.engine != Resolve) {
            WriteSync();
            pvn_deviceinfo info;
            pvn_device_getinfo_ext(device, &info);
            store.srcSurface.plane[0].gpuAddress += info.gmem_gpubaseaddr;
        }
        Write(BltSetupStore{gmem.numSamples, memory.numSamples, memory.format, store.engine});
        Write(store);
    }

    ImageDesc DescOf(_ZEBPIXELFORMAT format, u32 samples) {
        const ImageDesc::Layout layout = RandomDesc(format).layout;
        // Images with several samples are at least Tiled; a random layout that comes later in the
        // enum is kept.
        return {format, samples > 1 ? std::max(layout, ImageDesc::Tiled) : layout, kWidth, kHeight, samples};
    }

    bool useTemplates = false;
    std::set<u32> templateSizes;
};

TEST_F(Bins, WhatIsLoadedIsStored) {
    constexpr _ZEBPIXELFORMAT kFormats[] = {
        FORMAT(R8G8B8A8_UNORM), FORMAT(B8G8R8A8_UNORM),    FORMAT(R5G6B5_UNORM), FORMAT(R16G16B16A16_FLOAT),
        FORMAT(R8G8_UINT),      FORMAT(R32_SINT),          FORMAT(L8A8_UNORM),   FORMAT(R8G8B8A8_UNORM_SRGB),
        FORMAT(D16_UNORM),      FORMAT(D24_UNORM_S8_UINT), FORMAT(D32_FLOAT),    FORMAT(S8_UINT),
    };
    // Has to be set before CreateDevice, which makes the device from these options.
    hw.devOptions.writeBinSize = true;
    ASSERT_EQ(BltStatus::Ok, CreateDevice());
    // Five passes over the twelve formats. Pass 0 uses Resolve both ways, pass 1 loads with the 3D
    // pipe, pass 2 stores with it, pass 3 does both, and pass 4 asks for templates.
    for (u32 round = 0; round < 5 * std::size(kFormats) && !HasFailure(); ++round) {
        const _ZEBPIXELFORMAT format = kFormats[round % std::size(kFormats)];
        const u32 pass = round / std::size(kFormats), gmemSamples = OneIn(2) ? 1 : 2;
        const BltLibEngine loader = pass & 1 ? Pipe3D : Resolve, storer = pass & 2 ? Pipe3D : Resolve;
        useTemplates = pass == 4;
        // Either image has one sample or as many as GMEM, so the way through GMEM may spread
        // samples, average them or keep them.
        const ImageDesc from = DescOf(format, OneIn(2) ? gmemSamples : 1),
                        to = DescOf(format, OneIn(2) ? gmemSamples : 1);
        const auto src = NewImage(from, Contents::Colors), dst = NewImage(to);
        const BltSurface gmem = GmemFor(format, gmemSamples);
        ForEachBin([&](bool) {
            Load(src->gpu, gmem, loader);
            Store({.dstSurface = dst->gpu, .srcSurface = gmem}, storer);
        });

        BltExecSwCopy copy;
        copy.srcSurface = &src->twin;
        copy.dstSurface = &dst->twin;
        copy.srcRects = copy.dstRects = {&kWhole, 1};
        // The CPU goes straight from image to image, with the function that fits the change in the
        // number of samples.
        ASSERT_EQ(BltStatus::Ok, from.samples == to.samples ? blt->ExecSwCopy(copy)
                                 : to.samples == 1 ? blt->ExecSwMsaaDownsample({src->twin, dst->twin})
                                                   : blt->ExecSwMsaaUpsample({&src->twin, &dst->twin}));
        // The last argument is the tolerance: one step where samples are averaged, otherwise none.
        EXPECT_TRUE(Matches(*dst, {&kWhole, 1}, from.samples > to.samples))
            << from << " to " << to << ", " << gmemSamples << " samples in GMEM, pass " << pass;
        ReleaseMemory();
    }
    // Both sizes must turn up in the pass with templates, and no others.
    EXPECT_EQ((std::set<u32>{30, 32}), templateSizes);
}

// The first bin is cleared by a fill, each of the others by the store before it; then a part is filled again.
TEST_F(Bins, ColorsAreClearedInGmem) {
    for (u32 round = 0; round < 8; ++round) {
        const _ZEBPIXELFORMAT format = round & 1 ? FORMAT(B8G8R8A8_UNORM) : FORMAT(R16G16_UNORM);
        const auto dst = NewImage(DescOf(format, 1));
        // Four samples in rounds 3 and 7. Odd rounds use the 8-bit format, and templates are used
        // from round 4 on.
        const BltSurface gmem = GmemFor(format, round & 2 && round & 1 ? 4 : 1);
        // Reaches into all four bins: 5 to 50 crosses x = 32, and 3 to 21 crosses y = 16.
        const UlxRect part = {5, 3, 50, 21};
        useTemplates = round & 4;
        BltExecColorFill all = {
            .wholeSurface = true, .color = RandomColor(format), .dstSurface = dst->gpu, .gmemSurface = gmem};
        // Copied before the rectangles are set, so that the two fills differ in colour, mask and
        // area.
        BltExecColorFill some = all;
        all.rects = {&kWhole, 1};
        all.templateRequest.wanted = useTemplates;
        all.engine = Ask([&](BltEngines list) { return blt->GetEngineSupportColorFill(list, all); }).at(0);
        some.color = RandomColor(format);
        // Bit 1 is missing, so one component keeps the colour of the first fill.
        some.colorMask = 0xD;
        some.rects = {&part, 1};
        ForEachBin([&](bool isFirst) {
            if (isFirst && !WriteTemplate(all.templateRequest, {.first = &gmem, .color = all.color})) {
                Write(BltExecFill{&all});
            }
            Write(BltExecFill{&some});
            // Clears GMEM to the first colour once the bin is stored, which prepares the next bin.
            // That is why only the first bin needs a fill of its own.
            Store({.clearOnStore = true, .colorClear = &all, .dstSurface = dst->gpu, .srcSurface = gmem},
                  Resolve);
        });
        // In the same order as in the bins, but directly on the twin in memory, without GMEM.
        for (BltExecColorFill fill : {all, some}) {
            fill.dstSurface = dst->twin;
            fill.gmemSurface = {};
            ASSERT_EQ(BltStatus::Ok, blt->ExecSwColorFill(fill));
        }
        EXPECT_TRUE(Matches(*dst)) << round;
    }
    EXPECT_EQ((std::set<u32>{23, 32}), templateSizes);
}

TEST_F(Bins, DepthsAreClearedInGmem) {
    constexpr _ZEBPIXELFORMAT kFormat = FORMAT(D24_UNORM_S8_UINT);
    for (bool wantsTemplate : {false, true}) {
        const auto dst = NewImage(DescOf(kFormat, 1));
        const BltSurface gmem = GmemFor(kFormat, 1);
        const UlxRect part = {5, 3, 50, 21};
        BltExecDepthFill all = {.wholeSurface = true,
                                .clearDepth = true,
                                .clearStencil = true,
                                .depth = 0.25f,
                                .stencil = 0x5A,
                                .depthSurface = dst->gpu,
                                .gmemDepthSurface = gmem,
                                .gmemStencilSurface = gmem};
        BltExecDepthFill some = all;
        all.rects = {&kWhole, 1};
        all.templateRequest.wanted = wantsTemplate;
        all.engine = Ask([&](BltEngines list) { return blt->GetEngineSupportDepthFill(list, all); }).at(0);
        // A template is offered when it is wanted and not otherwise.
        EXPECT_EQ(wantsTemplate, all.templateRequest.pregenerated != nullptr);
        some.clearDepth = false;
        some.stencil = 0xFF;
        // Only the low four bits are written: 0x5A becomes 0x5F inside the part. The depth of 0.25
        // has to survive there.
        some.stencilMask = 0x0F;
        some.rects = {&part, 1};
        ForEachBin([&](bool isFirst) {
            if (isFirst && !WriteTemplate(all.templateRequest,
                                          {&gmem, nullptr, {}, all.depth, all.stencil, true, true})) {
                Write(BltExecFill{.depth = &all});
            }
            Write(BltExecFill{.depth = &some});
            Store({.clearOnStore = true, .depthClear = &all, .dstSurface = dst->gpu, .srcSurface = gmem},
                  Resolve);
        });
        for (BltExecDepthFill fill : {all, some}) {
            fill.depthSurface = dst->twin;
            fill.gmemDepthSurface = fill.gmemStencilSurface = {};
            ASSERT_EQ(BltStatus::Ok, blt->ExecSwDepthFill(fill));
        }
        EXPECT_TRUE(Matches(*dst));
    }
}

TEST_F(Bins, StoresOfTheOtherEngines) {
    // The K2D engine knows no bins: it stores GMEM as an image of its own.
    const auto src = NewImage({.width = kBinWidth, .height = kBinHeight}),
               dst = NewImage({.width = kBinWidth, .height = kBinHeight});
    BltExecStore store = {.dstSurface = dst->gpu, .srcSurface = GmemFor(src->gpu.format, 1), .engine = K2D};
    // One load suffices, as the images are as large as a single bin. The loop then goes on setting
    // up the other bins, and the store follows after the last.
    ForEachBin([&](bool isFirst) { isFirst ? Load(src->gpu, store.srcSurface, Resolve) : void(); });
    pvn_deviceinfo info;
    pvn_device_getinfo_ext(device, &info);
    // This store doesn't go through Store, so the base address of GMEM is added here.
    store.srcSurface.plane[0].gpuAddress += info.gmem_gpubaseaddr;
    Write(store);
    const UlxRect bin = {0, 0, kBinWidth, kBinHeight};
    BltExecSwCopy copy = {
        {.srcSurface = &src->twin, .dstSurface = &dst->twin, .srcRects = {&bin, 1}, .dstRects = {&bin, 1}}};
    ASSERT_EQ(BltStatus::Ok, blt->ExecSwCopy(copy));
    EXPECT_TRUE(Matches(*dst));

    // The 3D pipe tells where the size of the bin stands, once however often it is asked for the size.
    BltPatchData::Entry entries[2];
    // There is room for two entries, so that a second one would be counted.
    BltPatchData patches = {entries, 2};
    store.engine = Pipe3D;
    store.patchData = &patches;
    Write(store);
    ASSERT_EQ(1u, patches.count);
    // The width is in the low bits and the height from bit 15 up: 32 | 16 << 15 = 0x80020.
    EXPECT_EQ(u32(kBinWidth | kBinHeight << 15), *entries[0].location);
}
