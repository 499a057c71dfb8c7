/*
 * Breaks one copy request between two sub-resources into single copies between surfaces, so that
 * whoever carries them out needs to know nothing of planes, layers or window rotation. The
 * constructor fixes the layer ranges of both sides. A caller then goes through the passes below
 * PassCount, leaves out those that IsWanted refuses, and has Describe fill a step for each index
 * below LayerCount. Describe sets up both surfaces first, because the options, the blend state and
 * the clip are derived from them. The plan only refers to the request, which therefore has to
 * outlive it.
 */
#include "ulx/transfer/ulxbltcopyplan.h"

#include <algorithm>

#include "blt/bltformat.h"
#include "blt/bltrects.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/transfer/ulxbltlib.h"

namespace {

// Dereferences without a check, so the sub-resource has to exist, as the constructor demands.
const UlxSubResource& ImageOf(const UlxBltImage& image) {
    return *image.resource->SubResource(image.subResource);
}

BltBlendFactor BlendFactorOf(GLenum factor) {
    using enum BltBlendFactor;
    switch (factor) {
        case GL_ONE:
            return One;
        case GL_SRC_COLOR:
            return SrcColor;
        case GL_ONE_MINUS_SRC_COLOR:
            return InvSrcColor;
        case GL_SRC_ALPHA:
            return SrcAlpha;
        case GL_ONE_MINUS_SRC_ALPHA:
            return InvSrcAlpha;
        case GL_DST_COLOR:
            return DstColor;
        case GL_ONE_MINUS_DST_COLOR:
            return InvDstColor;
        case GL_DST_ALPHA:
            return DstAlpha;
        case GL_ONE_MINUS_DST_ALPHA:
            return InvDstAlpha;
        case GL_CONSTANT_COLOR:
            return ConstantColor;
        case GL_ONE_MINUS_CONSTANT_COLOR:
            return InvConstantColor;
        case GL_CONSTANT_ALPHA:
            return ConstantAlpha;
        case GL_ONE_MINUS_CONSTANT_ALPHA:
            return InvConstantAlpha;
        case GL_SRC_ALPHA_SATURATE:
            return SrcAlphaSaturate;
        // GL_ZERO has no case of its own and ends here, together with any factor that isn't
        // listed.
        default:
            return Zero;
    }
}

BltBlendOp BlendOpOf(GLenum equation) {
    switch (equation) {
        case GL_FUNC_SUBTRACT:
            return BltBlendOp::Subtract;
        case GL_FUNC_REVERSE_SUBTRACT:
            return BltBlendOp::ReverseSubtract;
        case GL_MIN:
            return BltBlendOp::Min;
        case GL_MAX:
            return BltBlendOp::Max;
        // GL_FUNC_ADD and any equation that isn't listed.
        default:
            return BltBlendOp::Add;
    }
}

// The blend is taken by value, so the change for a destination without alpha doesn't reach the
// request. In GL such a destination has an alpha of 1.
BltBlendState BlendStateOf(UlxBltBlend blend, const UlxPixelFormatInfo& destination) {
    if (!destination.Has(UlxPixelChannel::Alpha)) blend.TakeDestinationAlphaForOne();
    BltBlendState state = {BlendFactorOf(blend.rgbSource),      BlendOpOf(blend.rgbEquation),
                           BlendFactorOf(blend.rgbDestination), BlendFactorOf(blend.alphaSource),
                           BlendOpOf(blend.alphaEquation),      BlendFactorOf(blend.alphaDestination)};
    std::ranges::copy(blend.color, state.constantColor);
    return state;
}

// Pixels in an application's buffer may begin at any byte, with rows of any length. The GPU can't take them
// for a texture then. The pitch of a single row doesn't matter, as it is never used.
bool IsMisaligned(const BltDevice& device, const BltSurface& surface) {
    // With an alignment of 64, a pitch of 100 leaves a remainder of 36: that is misaligned for two
    // rows, but not for one. Only the first plane is looked at.
    const u32 alignment = device.HwTextureGpuAddrAlignment();
    return surface.plane[0].gpuAddress % alignment ||
           (surface.height > 1 && surface.plane[0].pitch % alignment);
}

}  // namespace

const UlxFormat& UlxFormatOf(const UlxBltImage& image) {
    return image.format ? *image.format : ImageOf(image).format;
}

// The box goes into the log as it was given: one that mirrors keeps x1 below x0. Its layers are
// left out.
UlxBinLogRegion UlxLogRegionOf(const UlxBltImage& image) {
    const UlxBox& box = image.box;
    return {{image.resource, image.resource->memoryType},
            image.subResource,
            {box.x0, box.y0, box.x1, box.y1},
            image.bottomUp};
}

UlxBltCopyPlan::UlxBltCopyPlan(const UlxContext* context, const UlxBltCopy& request)
    : context(context),
      request(request),
      srcLayers(request.src.box, UlxFormatOf(request.src).pixelFormat, ImageOf(request.src).depth),
      dstLayers(request.dst.box, UlxFormatOf(request.dst).pixelFormat, ImageOf(request.dst).depth) {}

// One YUV side is enough. Both sides are then described with all their planes, in a single pass.
bool UlxBltCopyPlan::IsYuv() const {
    return UlxPixelInfo(UlxFormatOf(request.src).pixelFormat).IsYuv() ||
           UlxPixelInfo(UlxFormatOf(request.dst).pixelFormat).IsYuv();
}

// The side with fewer planes decides, so that no pass asks for a plane that one of the images
// lacks.
u32 UlxBltCopyPlan::PassCount() const {
    return IsYuv() ? 1 : std::min(ImageOf(request.src).planeCount, ImageOf(request.dst).planeCount);
}

UlxFormat UlxBltCopyPlan::PassFormat(const UlxBltImage& image, u32 pass) const {
    UlxFormat format;
    context->device->formatUtils->GetPlaneFormat(&UlxFormatOf(image), pass, &format);
    return format;
}

bool UlxBltCopyPlan::IsWanted(u32 pass) const {
    const UlxPixelFormatInfo& info = UlxPixelInfo(PassFormat(request.dst, pass).pixelFormat);
    // The destination's plane decides. If only depth is to be copied, a plane with nothing but
    // stencil is refused, while a colour plane, which has neither part, still passes.
    switch (request.depthStencilSelect) {
        case BltCopyComponent::Depth:
            return info.HasDepth() || !info.HasStencil();
        case BltCopyComponent::Stencil:
            return info.HasStencil() || !info.HasDepth();
        default:
            return true;
    }
}

// UlxRectOfBox sorts the corners, so the rectangle no longer tells whether the box mirrors.
// Describe gets that back from the boxes themselves.
void UlxBltCopyPlan::DescribeSide(const UlxBltImage& image, UlxBltSurfaceChoice choice, BltSurface* surface,
                                  UlxRect* rect) const {
    choice.slot = image.subResource;
    choice.allPlanes = IsYuv();
    choice.bottomUp = image.bottomUp;
    choice.linearView = !image.keepSrgb;
    *surface = {};
    *rect = UlxRectOfBox(image.box);
    // The rectangle goes in as GL sees it and comes out in the pixels of the stored image.
    context->bltLib->SetupBltSurface(surface, image.resource, choice, PassFormat(image, choice.plane), rect);
    BltMakeTopDown(surface, rect);
}

BltCopyOptions UlxBltCopyPlan::OptionsFor(const BltSurface& src, const BltSurface& dst) const {
    const UlxPixelFormatInfo &from = UlxPixelInfo(src.format), &to = UlxPixelInfo(dst.format);
    const auto isColor = [](const UlxPixelFormatInfo& info) { return !info.HasDepthOrStencil(); };
    const BltDevice& device = *context->bltLib->Device();
    // Depth and stencil are never blended, even if the request enables it.
    const bool blend = request.blend.enabled && isColor(from) && isColor(to);
    return {
        .blend = blend,
        .raw = !blend && (request.raw || (src.format == dst.format && !request.linearFilter)),
        .linearFilter = request.linearFilter && from.ColorType() == UlxColorType::Float,
        .exact = request.exact,
        .yuvToRgb = request.yuvToRgb,
        .twoSlices = request.halveDepth,
        .srcIsBuffer = IsMisaligned(device, src),
        .dstIsBuffer = IsMisaligned(device, dst),
    };
}

void UlxBltCopyPlan::Describe(u32 pass, u32 index, Step* step) const {
    const UlxBltImage &src = request.src, &dst = request.dst;
    // Within one resource, moving layers up has to begin at the last. Copying layers 0 to 2 onto 1
    // to 3 goes 2 to 3, 1 to 2, 0 to 1; the other way round, layer 1 would be overwritten before
    // it is read.
    const bool backwards = src.resource == dst.resource && dstLayers.first > srcLayers.first;
    const u32 layer = backwards ? LayerCount() - 1 - index : index;
    // When the depth is halved, destination layer 1 comes from source slices 2 and 3. This is the
    // first of the two; the option twoSlices stands for the other.
    const u32 srcLayer = srcLayers.first + (request.halveDepth ? 2 * layer : layer);
    DescribeSide(src, {.plane = pass, .layer = srcLayer}, &step->src, &step->srcRect);
    DescribeSide(dst, {.plane = pass, .layer = dstLayers.first + layer}, &step->dst, &step->dstRect);

    BltCopy& copy = step->copy = {
        .options = OptionsFor(step->src, step->dst),
        .blendState = BlendStateOf(request.blend, UlxPixelInfo(step->dst.format)),
        .srcSurface = &step->src,
        .dstSurface = &step->dst,
        .srcRects = {&step->srcRect, 1},
        .dstRects = {&step->dstRect, 1},
    };
    const UlxPixelFormatInfo& written = UlxPixelInfo(step->dst.format);
    // A destination with only one of the parts needs no selection, as IsWanted has already decided
    // about the whole pass.
    if (written.HasDepthAndStencil()) copy.depthStencilSelect = request.depthStencilSelect;

    // From the memory of the source to the image as GL sees it, and from there into the memory of the
    // destination. What the copy itself turns and mirrors is meant as GL sees it, and so comes in between.
    const UlxOrientation fromMemory = UlxOrientation({}, ImageOf(src).rotation, src.bottomUp).Inverse();
    // A mirror is its own inverse, so this serves for the way from the image to the box. If both
    // boxes are mirrored in x, the two cancel out.
    const UlxOrientation srcMirror(src.box, UlxRotationAngle::None, false);
    const UlxOrientation toMemory(dst.box, ImageOf(dst).rotation, dst.bottomUp);
    fromMemory.Then(UlxOrientation(request.srcTransform).Inverse())
        .Then(srcMirror)
        .Then(toMemory)
        .ApplyTo(&copy);

    if (!request.clipRect) return;
    UlxRect& clip = step->clipRect = UlxTurnRect(*request.clipRect, ImageOf(dst));
    const i32 height = i32(step->dst.height);
    // In a surface 100 rows high, a clip from 10 to 30 becomes one from 70 to 90, to match the
    // destination rectangle, which DescribeSide has made top-down.
    if (dst.bottomUp) clip = {clip.left, height - clip.bottom, clip.right, height - clip.top};
    // One that cuts nothing off would only keep the faster engines away.
    UlxRect visible;
    // For a destination from 0 to 64, a clip from 0 to 128 is dropped and one from 0 to 32 is
    // kept. A clip that misses the destination is kept too, since without it everything would be
    // copied.
    if (!UlxIntersectRects(clip, step->dstRect, &visible) || visible != step->dstRect) copy.clipRect = &clip;
}
