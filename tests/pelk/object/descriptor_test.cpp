/*
 * Reads the words of texture and sampler descriptors straight from the objects and compares them
 * with worked-out values. A test takes a texture from the fixture, changes its sampler, its levels
 * or its attached buffer, and calls UpdateTexRegs or UpdateRegs, which write the words it then
 * reads. The texture's own sampler serves as the sampler under test. The test that made a texture
 * also destroys it.
 */
#include "pelk/object/pelksamplerobject.h"
#include "pelk/object/pelktextureobject.h"
#include "pelk/packet/pelkfields.h"
#include "tests/harness/contexttest.h"
#include "ulx/object/ulxbufferobject.h"

// What sampling through GL doesn't show of texture and sampler descriptors.

namespace {

constexpr UlxFormat kRgba8 = {UlxInternalFormat::RGBA8, UlxInternalFormat::RGBA8,
                              ZEB_PIXELFORMAT_R8G8B8A8_UNORM};

class DescriptorTest : public ContextTest {
protected:
    PelkTextureObject* NewTexture(UlxDimensionType dimension) {
        UlxTextureObject* made = nullptr;
        // An EXPECT, because a fatal ASSERT can't stand in a function that returns a value.
        EXPECT_EQ(UlxTextureObject::Create({.context = context, .dimension = dimension}, &made),
                  UlxStatus::Ok);
        return static_cast<PelkTextureObject*>(made);
    }
};

TEST_F(DescriptorTest, ATextureHasOnlyTheLevelsThatLieBehindItsFirst) {
    PelkTextureObject* texture = NewTexture(UlxDimensionType::Tex2D);
    for (u32 level = 0; level < 3; ++level) {
        ASSERT_EQ(
            texture->CreateLevel(context, {context, 4u >> level, 4u >> level, 1, &kRgba8, nullptr, level}),
            UlxStatus::Ok);
    }
    // With this off, the linear filter needs no more than level 0 of the sizes 4, 2 and 1, so the
    // last level is 0. The mipmap filter then brings in all three, and the texture has to turn
    // dirty again.
    Settings().allocFullMipChainOnFirstUse = false;
    for (const auto& [filter, lastLevel] : {std::pair{GL_LINEAR, 0u}, {GL_LINEAR_MIPMAP_LINEAR, 2u}}) {
        texture->sampler->minFilter = filter;
        ASSERT_EQ(texture->PreRenderProcessing(context, texture->GetSubResourceRange(nullptr)),
                  UlxStatus::Ok);
        EXPECT_TRUE(texture->dirty);
        texture->UpdateTexRegs(context, nullptr);
        EXPECT_EQ(PelkTextureDesc::kLastLevel.Get(texture->descriptor.format), lastLevel);
        EXPECT_EQ(texture->descriptor.addressLow,
                  u32(texture->resource->GfxMem(0)->GpuAddress()));  // its flags
    }
    texture->Destroy(context);
}

TEST_F(DescriptorTest, ABufferOffsetIsSplitIntoAnAddressAndElements) {
    UlxBufferObject* buffer = nullptr;
    ASSERT_EQ(UlxBufferObject::Create(context, &buffer), UlxStatus::Ok);
    ASSERT_EQ(buffer->CreateDataStore(context, {.size = 256}), UlxStatus::Ok);
    PelkTextureObject* texture = NewTexture(UlxDimensionType::Buffer);
    // Offset 100 isn't aligned: the address goes back to 96 and (100 - 96) / 4 = 1 element is
    // skipped. The 1000 bytes asked for are cut to what the buffer has left, (256 - 100) / 4 = 39
    // elements.
    for (const auto& [offset, start, skipped] : {std::tuple{100u, 96u, 1u}, {128u, 128u, 0u}}) {
        texture->AttachBuffer(context, buffer, kRgba8, offset, 1000);
        texture->UpdateTexRegs(context, nullptr);
        EXPECT_EQ(texture->descriptor.addressLow, u32(buffer->GpuAddr(context) + start));
        EXPECT_EQ(PelkTextureDesc::kElementOffset.Get(texture->descriptor.pitch), skipped);
        EXPECT_EQ(texture->descriptor.size, (256 - offset) / 4);
    }
    texture->Destroy(context);
}

TEST_F(DescriptorTest, SamplerWordsAndIntegerBorders) {
    PelkTextureObject* texture = NewTexture(UlxDimensionType::Tex2D);
    auto* sampler = static_cast<PelkSamplerObject*>(texture->sampler);
    sampler->UpdateRegs(context);
    EXPECT_EQ(sampler->regs.filter, 0x3u);
    EXPECT_EQ(sampler->regs.lod, 0xFFF00u);

    Settings().maxAnisotropyLimit = 4;
    sampler->maxAnisotropy = 16;
    sampler->minFilter = GL_LINEAR;
    sampler->wrapT = GL_CLAMP_TO_BORDER;
    // 1.5 in steps of 1/256 is 0x180, the top twelve bits of the lod word below.
    sampler->minLod = 1.5f;
    sampler->borderColor.type = UlxColorType::Uint;
    std::ranges::copy(std::array{300u, 5u, 70000u, 1u}, sampler->borderColor.u);
    sampler->UpdateRegs(context);
    EXPECT_EQ(sampler->regs.filter, 0x8314u);
    EXPECT_EQ(sampler->regs.lod, 0x180FFF40u);

    constexpr u32 kR8Uint = 5, kR32Uint = 75;
    PelkRegTpBorderColorDesc border;
    // Integer borders saturate at the format's largest value, so 300 becomes 255 here. For 32-bit
    // components the limit is that of the 16-bit field, so 300 stays and 70000 becomes 65535.
    sampler->GetBorderColorDesc(texture, kR8Uint, &border);
    EXPECT_TRUE(std::ranges::equal(border.half, std::array{255, 5, 255, 1}));
    sampler->GetBorderColorDesc(texture, kR32Uint, &border);
    EXPECT_TRUE(std::ranges::equal(border.half, std::array{300, 5, 65535, 1}));
    texture->Destroy(context);
}

}  // namespace
