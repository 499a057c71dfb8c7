/*
 * Fills the buffer of constants that the driver itself supplies to a program's shaders. Fill walks
 * the program's symbols, makes a Place for each shader that uses one, and UpdateNamedConstant
 * picks the value or the helper that computes it. The values are read from the current API,
 * framebuffer, shader and storage state, which therefore has to be up to date first. What depends
 * on the bin or the view is also registered as a patch point by its GPU address.
 */
#include "pelk/state/pelknamedconstants.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/shader/pelkbufferrange.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxyuvmatrices.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/tiling/ulxrenderinglayout.h"

using enum ToscNamedConstant;
using HwType = UlxCompiledHwShaderType;

// The room that one shader has for a constant. It is zero-filled, and takes as much of a value as it holds.
class PelkNamedConstants::Place {
public:
    // `index` counts in values of type T. In a place of 24 bytes, a 16-byte value at index 1
    // starts at 16 and is cut to 8 bytes; at index 2 it would start at 32 and is dropped.
    template <class T>
    void Set(const T& value, u32 index = 0) const {
        const u64 offset = u64(index) * sizeof value;
        if (offset < size) std::memcpy(bytes + offset, &value, std::min<size_t>(sizeof value, size - offset));
    }
    // The stage whose slots the shader uses.
    UlxShaderStage Stage() const {
        // The binning vertex shader is no stage of its own and shares the slots of the vertex
        // stage. Any other type must belong to a stage, since the result of the search is used
        // without a test.
        auto isIt = [&](UlxShaderStage stage) { return UlxHwShaderTypeOf(stage) == type; };
        return type == HwType::BinningVertex ? UlxShaderStage::Vertex
                                             : *std::ranges::find_if(kPelkAllStages, isIt);
    }

    HwType type;
    u8* bytes;
    u32 size;
    // Where the GPU finds the same bytes; patch points are registered with it.
    u64 gpuAddress;
};

// Long, so kept out of the flattened PelkState::ValidateState.
[[gnu::noinline]] void PelkNamedConstants::Fill(const UlxLinkedProgram& program, u8* buffer, u64 gpuAddress) {
    // The program must have such a buffer, and `buffer` must have room for shadowSize bytes.
    const UlxCBufferDescriptor& layout = *program.NamedCBuffer();
    // Several cases below leave without writing, such as those for tessellation when there is
    // none. Their shaders then read zero, and not what the memory held before.
    std::memset(buffer, 0, layout.shadowSize);
    for (const UlxNamedConstantSymbol& symbol : program.result->symbols.namedConstants) {
        // The bits stand for hardware shader types, so the binning vertex shader gets values of
        // its own beside the vertex shader.
        for (u32 index : UlxSetBits(symbol.stages.bits)) {
            const HwType type = HwType(index);
            const u64 offset = u64(layout.offsets[type]) + symbol.offsets[type];
            // Also keeps the subtraction below from wrapping. With a shadow of 64 bytes, a 16-byte
            // symbol at 56 gets 8 bytes, and one at 64 gets none.
            if (offset >= layout.shadowSize) continue;
            const u32 size = std::min(symbol.sizes[type], u32(layout.shadowSize - offset));
            UpdateNamedConstant(program, symbol.id, {type, buffer + offset, size, gpuAddress + offset});
        }
    }
}

void PelkNamedConstants::UpdateNamedConstant(const UlxLinkedProgram& program, ToscNamedConstant id,
                                             const Place& place) {
    switch (id) {
        case YuvMatrices:
        case YuvSlotMask:
            return ValidateYuvConversionConstants(program, id, place);
        case AtomicCounterLow:
        case AtomicCounterAddress:
            return ValidateAtomicCounterNamedConstants(id == AtomicCounterAddress, place);
        case AtomicCounterInUse:
            return place.Set(1u);
        case RuntimeArrayLengths:
            return UpdateRuntimeArrayLengths(program, place);
        case WorkGroupCount:
            return place.Set(context.draws.workGroups);
        default:
            break;
    }
    // The constants above may occur in compute shaders too. Those below come from framebuffer,
    // draw and graphics pipeline, which a dispatch doesn't use.
    if (place.type == HwType::Compute) return;

    switch (id) {
        case DepthRange:
            // The extent comes first, then the start: a range from 0.25 to 0.75 is stored as 0.5
            // and 0.25.
            place.Set(std::array{api.depthFar - api.depthNear, api.depthNear});
            break;
        case VertexBase:
            place.Set(context.draws.vertexBase);
            break;
        case ViewIndex:
            // Writes no value, so the place holds the zero from Fill until it is patched.
            PelkPatch::AddViewIndexPatchPoint(&context, place.gpuAddress);
            break;
        case BlendEquation:
            // Bit 0 is the first target, the only one asked here. The equation is limited to those
            // the program declares, and zero stands for no advanced blending.
            if (api.advancedBlends & api.blendEnables & 1) {
                place.Set(api.advancedBlendEquation & program.result->advancedBlendMask);
            }
            break;
        case FramebufferFetchScale:
        case FramebufferFetchOffset:
            UpdateFetchConstant(id, place);
            break;
        // These have the values for bins at full size.
        case PointSizeScale:
            place.Set(1.0f);
            break;
        case FoveationVertex:
            place.Set(std::array{0.0f, 0.0f, 1.0f});
            break;
        case FoveationFragment:
            place.Set(std::array{2.0f, 128.0f, 0.0f});
            break;
        case FragCoordOrientation:
        case FragCoordOrigin:
        case PointCoordFlip:
        case SamplePositionFlip:
        case FramebufferYDirection:
            UpdateOrientationConstant(id, place);
            break;
        default:
            // An id that is unknown there as well leaves its place at zero.
            ValidateTessGsNamedConstants(id, place);
    }
    // Comes after the switch, so that the ordinary value is in place whether or not a patch
    // follows.
    if (Framebuffer().foveationMethods) SetupFoveationNamedConstantPatchPoints(id, place);
}

// What takes the GPU's coordinates back to those of GL.
void PelkNamedConstants::UpdateOrientationConstant(ToscNamedConstant id, const Place& place) {
    PelkFramebufferObject& framebuffer = Framebuffer();
    float value[4] = {};
    if (id == FragCoordOrientation) framebuffer.RotationMatrix(value, framebuffer.RotationAngle(), 1, 1);
    if (id == FragCoordOrigin) framebuffer.BottomLeftFragCoord(value);
    if (id == PointCoordFlip) framebuffer.PointCoordCenter(value);
    if (id == SamplePositionFlip) framebuffer.SamplePositionCenter(value);
    if (id == FramebufferYDirection) value[0] = framebuffer.DsyFlip();
    // Four floats are offered to each of these constants, and Set cuts them to the room there is:
    // the Y direction needs just the first.
    place.Set(value);
}

// A shader that fetches samples a bin, or in direct rendering the whole framebuffer.
void PelkNamedConstants::UpdateFetchConstant(ToscNamedConstant id, const Place& place) {
    const UlxRenderingLayout& layout = *Framebuffer().renderingLayouts[0];
    auto wordsOf = [&](const PelkFramebufferFetch::Constants& constants) {
        const auto words = id == FramebufferFetchScale ? Pm4Records(&constants.factors)
                                                       : std::span<const u32>(constants.shifts);
        // Clipped here, because the copy below bypasses Set. The division rounds down, so that no
        // word is written in part.
        return words.first(std::min<size_t>(words.size(), place.size / 4));
    };
    const auto direct = PelkFramebufferFetch::CalculateFbFetchConstants(layout.width, layout.height);
    const auto binned =
        PelkFramebufferFetch::CalculateFbFetchConstants(layout.binning.binWidth, layout.binning.binHeight);
    const std::span<const u32> words =
        wordsOf(context.renderModes.standard == UlxRenderMode::Direct ? direct : binned);
    std::memcpy(place.bytes, words.data(), words.size_bytes());
    // The numbers for direct rendering go with the patch point in either case, whichever set the
    // buffer has received.
    PelkPatch::AddConstantPivoPatchPoint(&context, place.gpuAddress, wordsOf(direct));
}

// The layout of the memory through which the stages hand their vertices on.
void PelkNamedConstants::ValidateTessGsNamedConstants(ToscNamedConstant id, const Place& place) {
    const PelkShaderState& shaders = state.shaders;
    const PelkHwGeometryShader* geometry = Pipeline().GeometryShader();
    const bool tessellates = Pipeline().Tessellates();
    // Tells which of two handovers the shader takes part in. Without tessellation, it is the one
    // from vertex to geometry shader. With it, evaluation and geometry shader share one, while
    // vertex and control shader share the other, which is laid out by patches.
    const bool aroundGeometry =
        !tessellates || place.type == HwType::TessEvaluation || place.type == HwType::Geometry;
    if (id == InputVertexCount || id == LocalPrimitiveSize || id == InputVertexSize) {
        // Nothing is handed over without a geometry shader, and the constant stays zero.
        if (aroundGeometry && !geometry) return;
        if (id == InputVertexCount) {
            place.Set(aroundGeometry ? geometry->Metadata().Stage().inputVertexCount
                                     : u32(api.patchVertices));
        } else if (id == LocalPrimitiveSize) {
            place.Set(aroundGeometry ? shaders.GsPrimitiveFootprint() : shaders.PatchFootprint());
        } else {
            place.Set(aroundGeometry
                          ? shaders.GsInputVertexSize()
                          : Pipeline().VertexShader(PelkPass::Render)->Metadata().Stage().outputSize);
        }
        return;
    }
    if (!tessellates) return;

    // Both tessellation shaders are dereferenced from here on, which the return above makes
    // possible.
    const VOSK_TESS_CONTROL_DATA& control = Pipeline().TessControlShader()->Metadata().Stage();
    const PelkHwTessEvalShader& evaluation = *Pipeline().TessEvalShader();
    switch (id) {
        case TessBuffer0Low:
            // The Low constants hold the lower 32 bits of an address, their counterparts below all
            // 64.
            return place.Set(u32(shaders.TessParameterAddress()));
        case TessBuffer1Low:
            return place.Set(u32(shaders.TessFactorAddress()));
        case TessBuffer0Address:
            return place.Set(shaders.TessParameterAddress());
        case TessBuffer1Address:
            return place.Set(shaders.TessFactorAddress());
        case TessControlVertexCount:
            return place.Set(control.outputVertexCount);
        case TessControlVertexSize:
            return place.Set(control.outputSize);
        case TessControlPatchOffset:
            return place.Set(control.patchOffset);
        case TessFactorTotalSize:
            return place.Set(evaluation.GetFactorTotalSize());
        case TessFactorOuterSize:
            return place.Set(evaluation.GetFactorOuterSize());
        case PrimitiveIdUnused:
            return place.Set(u32(!Pipeline().Links().readsPrimitiveIdAfterControl));
        // Each stage sees the patch that reaches it. If the control shader takes 3 vertices and
        // puts out 4, the evaluation shader reads 4 and the control shader 3.
        case PatchVertexCount:
            return place.Set(place.type == HwType::TessEvaluation ? control.outputVertexCount
                                                                  : u32(api.patchVertices));
        default:
            return;
    }
}

void PelkNamedConstants::ValidateYuvConversionConstants(const UlxLinkedProgram& program, ToscNamedConstant id,
                                                        const Place& place) {
    const UlxActiveSamplerInfo& samplers = program.tables->samplers;
    const u32 stage = u32(place.Stage());
    u32 slots = 0;
    for (const UlxSamplerDesc& record : std::span(samplers.descs, samplers.count)) {
        // A negative slot means that this stage doesn't use the sampler.
        if (record.type != GL_SAMPLER_EXTERNAL_OES || record.textureSlots[stage] < 0) continue;
        const UlxTextureObject* texture = UlxTextureUnits::CompleteTexture(&context, record);
        const UlxSubResource* image = texture ? texture->Image(0) : nullptr;
        // Skipped samplers, be it for an incomplete texture or an RGB image, keep their bit clear
        // and their matrix zero.
        if (!image || !UlxPixelInfo(image->format.pixelFormat).IsYuv()) continue;
        slots |= 1u << record.textureSlots[stage];
        // Window systems don't tell the colour space of their buffers.
        if (id == YuvMatrices)
            place.Set(g_ulxYuvToRgb[u32(UlxYuvColorSpace::Bt601Limited)], record.yuvMatrices[stage]);
    }
    // Waits for the loop to end, since the mask gathers all samplers: YUV images in slots 1 and 3
    // give 0b1010. The matrices were stored one by one.
    if (id == YuvSlotMask) place.Set(slots);
}

void PelkNamedConstants::ValidateAtomicCounterNamedConstants(bool wide, const Place& place) {
    for (u32 binding = 0; binding < api.atomicCounterBuffers.used; ++binding) {
        const u64 address =
            PelkBufferRange::Of(&context, api.atomicCounterBuffers.points[binding]).gpuAddress;
        // The width of the value sets the step between bindings: binding 3 lies at byte 24 with
        // whole addresses, and at byte 12 with lower halves.
        wide ? place.Set(address, binding) : place.Set(u32(address), binding);
    }
}

void PelkNamedConstants::UpdateRuntimeArrayLengths(const UlxLinkedProgram& program, const Place& place) {
    for (const UlxBufferBlockSymbol& block : program.result->symbols.storageBlocks) {
        if (!block.runtimeSized || block.lengthIndex < 0) continue;
        // A block that this stage doesn't use leaves its entry zero; the other entries keep their
        // index.
        if (block.slots[UlxHwShaderTypeOf(place.Stage())] < 0) continue;
        place.Set(state.storage.RuntimeArrayLength(block), u32(block.lengthIndex));
    }
}

void PelkNamedConstants::SetupFoveationNamedConstantPatchPoints(ToscNamedConstant id, const Place& place) {
    auto add = [&](PelkFoveationConstant constant) {
        PelkPatch::AddFoveationConstantPatchPoint(&context, place.gpuAddress, constant);
    };
    // Scaled bins come first: with that bit set, the focal point and parameters aren't patched,
    // even if the mask has other methods too.
    if (Framebuffer().foveationMethods & UlxFoveationBit(UlxFoveationMethod::ScaledBins)) {
        if (id == FragCoordOrientation) add(PelkFoveationConstant::FragCoordMatrix);
        if (id == FragCoordOrigin) add(PelkFoveationConstant::FragCoordOrigin);
        // The binning vertex shader is a type of its own, so its scale stays at 1.
        if (id == PointSizeScale && place.type == HwType::Vertex) add(PelkFoveationConstant::InverseScale);
    } else {
        if (id == FoveationVertex) add(PelkFoveationConstant::FocalPoint);
        if (id == FoveationFragment) add(PelkFoveationConstant::Parameters);
    }
}
