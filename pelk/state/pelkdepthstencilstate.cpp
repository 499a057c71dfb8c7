/*
 * Turns the API's depth and stencil settings into register values, and decides whether the tests
 * run before the fragment shader, after it, or both. ValidateDepth and ValidateStencil come first,
 * because ChooseZMode judges by the control words and the writesStencil flag that they leave
 * behind. The results stay in members until the registers are written, and AddPatchPoint then
 * records the place of the mode if both tests were chosen.
 */
#include "pelk/state/pelkdepthstencilstate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/state/pelkstate.h"
#include "pelk/tiling/pelkpatchpoints.h"
#include "ulx/context/ulxreorderchecks.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

u32 UlxToPelkStencilOp(GLenum operation) {
    constexpr GLenum kByCode[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                  GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
    // The position in the table is the code: GL_INVERT gives 5. An operation that isn't listed
    // ends up at 8, which the modulo turns into 0, the code of GL_KEEP.
    return u32(std::ranges::find(kByCode, operation) - kByCode) % u32(std::size(kByCode));
}

// In the places of the front face.
u32 FaceControl(const UlxStencilFace& face) {
    using namespace PelkStencilControl;
    return kFunction(PelkCompareOf(face.function)) | kFailOp(UlxToPelkStencilOp(face.fail)) |
           kPassOp(UlxToPelkStencilOp(face.depthPass)) | kDepthFailOp(UlxToPelkStencilOp(face.depthFail));
}

u32 FaceMasks(const UlxStencilFace& face, u32 max) {
    using namespace PelkStencilRefMask;
    // The maximum serves as limit and as bit mask: with 255, a reference of -1 becomes 0 and 300
    // becomes 255, while the two masks just lose their higher bits.
    return kReference(std::min(u32(std::max(face.reference, 0)), max)) | kReadMask(face.valueMask & max) |
           kWriteMask(face.writeMask & max);
}

bool DependsOnOldValue(const UlxStencilFace& face) {
    auto overwrites = [](GLenum operation) { return operation == GL_REPLACE || operation == GL_ZERO; };
    // Errs towards reading: GL_ALWAYS with GL_KEEP for failure counts as dependent, although that
    // operation can't run.
    return (face.function != GL_ALWAYS && face.function != GL_NEVER) || !overwrites(face.fail) ||
           !overwrites(face.depthFail) || !overwrites(face.depthPass);
}

}  // namespace

void PelkDepthStencilState::ValidateDepthStencilState() {
    // Both must precede the choice of the mode, which would otherwise judge by the control words
    // of an earlier draw.
    ValidateDepth();
    ValidateStencil();
    switch (PelkForcedZMode(settings.zMode)) {
        case PelkForcedZMode::Early:
            zMode = PelkZMode::Early;
            break;
        case PelkForcedZMode::Late:
            zMode = PelkZMode::Late;
            break;
        case PelkForcedZMode::LateConservative:
            zMode = PelkZMode::LateConservative;
            break;
        case PelkForcedZMode::EarlyAndLate:
            zMode = PelkZMode::EarlyAndLate;
            break;
        default:
            zMode = ChooseZMode();
    }
    // Only GMEM can be tested twice. A bucket with bins that is rendered directly after all has a patch
    // point.
    if (zMode == PelkZMode::EarlyAndLate && context.renderModes.standard == UlxRenderMode::Direct)
        zMode = ReadsDepth() ? PelkZMode::LateConservative : PelkZMode::Late;
}

bool PelkDepthStencilState::ReadsDepth() const {
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    return shader && shader->Metadata().NeedsFragCoordZ();
}

void PelkDepthStencilState::ValidateDepth() {
    using namespace PelkDepthControl;
    const GLenum function = api.depthFunction;
    const bool test = api.depthTest && Framebuffer().HasDepth() && !api.rasterizerDiscard;
    const bool mayPass = test && function != GL_NEVER && !PelkNullifiesShaders(settings);
    // GL_LESS with writes off reads and doesn't write; GL_ALWAYS with writes on does the opposite.
    // GL_NEVER needs neither, yet the test stays enabled so that it can reject.
    depthControl = kTest(test) | kWrite(mayPass && api.depthWrites) | kFunction(PelkCompareOf(function)) |
                   kRead(mayPass && function != GL_ALWAYS);
}

void PelkDepthStencilState::ValidateStencil() {
    using namespace PelkStencilControl;
    // Reset before the early returns, so that a disabled test doesn't keep the bits of an earlier
    // draw.
    stencilControl = 0;
    writesStencil = false;
    if (!api.stencilTest || !Framebuffer().HasStencil() || api.rasterizerDiscard) return;
    if (PelkNullifiesShaders(settings)) return;

    const UlxStencilFace& front = api.stencilFront;
    const UlxStencilFace& back = api.stencilBack;
    const u32 max = Framebuffer().GetStencilMax();
    stencilMasks[0] = FaceMasks(front, max);
    stencilMasks[1] = FaceMasks(back, max);
    writesStencil = ((front.writeMask | back.writeMask) & max) != 0;
    // A partial write mask has to be merged with the old value. With a maximum of 0xFF, the masks
    // 0xFF and 0x0F have only 0x0F in common, so the buffer is read even if both faces just
    // replace.
    const bool keepsBits = writesStencil && (front.writeMask & back.writeMask & max) != max;
    stencilControl = kEnable(true) | FaceControl(front) |
                     kRead(keepsBits || DependsOnOldValue(front) || DependsOnOldValue(back));
    // Equal faces share the front's fields; a difference in function, operations, reference or
    // masks is enough to need both sets.
    if (FaceControl(back) != FaceControl(front) || stencilMasks[1] != stencilMasks[0]) {
        stencilControl |= kTwoSided(true) | FaceControl(back) << kBackShift;
    }
}

bool PelkDepthStencilState::MayReduceCoverage(const PelkFsHwMetadata& shader) const {
    return shader.MayDiscard() || (shader.Stage().outputFlags & kVoskFragmentWritesSampleMask) ||
           (api.multisample.alphaToCoverage && GlSamples() != 0) ||
           (api.alphaTest && api.alphaFunction != GL_ALWAYS);
}

// Whether an early test would write, or count, samples that the shader is yet to decide on.
bool PelkDepthStencilState::ShaderDecidesCoverage(const PelkFsHwMetadata& shader) const {
    // When nothing is written, an early test can only falsify a count of samples.
    if (!writesStencil && !WritesDepth()) return MayReduceCoverage(shader) && CountsSamples();
    const UlxProgramResult& result = *FragmentResult();
    return MayReduceCoverage(shader) ||
           (WritesDepth() && result.AttachmentUsesFramebufferFetch(UlxProgramResult::kFetchDepth)) ||
           (writesStencil && result.AttachmentUsesFramebufferFetch(UlxProgramResult::kFetchStencil));
}

PelkZMode PelkDepthStencilState::ChooseZMode() const {
    const PelkHwFragmentShader* shader = Pipeline().FragmentShader();
    if (!shader || api.rasterizerDiscard) return PelkZMode::Early;
    // With nothing to test and nothing to count, the order of tests and shader makes no
    // difference.
    if (!TestsStencil() && !Framebuffer().HasDepth() && !CountsSamples()) return PelkZMode::Early;
    const PelkFsHwMetadata& metadata = shader->Metadata();
    // Checked before the shader's own depth and memory writes, as a shader that demands early
    // tests gets them in spite of those.
    if (metadata.Stage().controlFlags & kVoskFragmentEarlyTests) return PelkZMode::Early;

    const bool readsDepth = metadata.NeedsFragCoordZ();
    const PelkZMode late = readsDepth ? PelkZMode::LateConservative : PelkZMode::Late;
    if ((metadata.Stage().outputFlags & kVoskFragmentWritesDepth) || FragmentShaderWritesMemory())
        return late;
    if (!ShaderDecidesCoverage(metadata)) return PelkZMode::Early;

    // An early test may still reject what is hidden, if that changes nothing in the stencil buffer.
    const bool mayReject = writesStencil ? !IsStencilUpdatePossible(api)
                                         : WritesDepth() || PelkDepthControl::kRead.Get(depthControl);
    // If an early test can't reject anything, a second test gains nothing over the late one alone.
    if (!mayReject || !settings.zModePrefer2) return late;
    if (readsDepth) {
        const bool allowed = context.workarounds.Has(PelkErratum::EarlyDepthWithShaderDepth) &&
                             settings.allowEarlyZWithLateShader && GlSamples() == 0 &&
                             Framebuffer().depthStencil.depthFormat != u32(PelkDepthFormat::D32);
        if (!allowed) return late;
    }
    const bool perSample = state.msaa.HasSamples() && state.msaa.ShadesPerSample();
    return perSample && !settings.zModeForceSetting ? late : PelkZMode::EarlyAndLate;
}

void PelkDepthStencilState::AddPatchPoint(u32* words) const {
    // The other modes also work in direct rendering, so they need no patch point.
    if (zMode != PelkZMode::EarlyAndLate) return;
    const u32 mode = PelkDepthMode::kMode(zMode);
    PelkPatch::AddPelkDisableConservativeZPivoPatchPoint(&context, words, mode, mode, ReadsDepth());
}
