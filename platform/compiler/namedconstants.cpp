/*
 * Works out which values a shader expects of the driver and where each lies in its stage's block.
 * NeedsOf boils the shader down to a bit mask, from its built-in variables, declarations, code
 * flags, stage and the stage that follows. NamedConstantsOf then walks kRows, keeps the rows that
 * have a bit in common with the mask, and packs them one behind the other. No state outlives a
 * call, so the same shader and program give the same layout.
 */
#include "platform/compiler/namedconstants.h"

#include "kestrixisa.h"
#include "platform/compiler/binary.h"

namespace tosc {
namespace {

// What makes a shader need a constant.
enum Need : uint32_t {
    // One bit for each need, so that a row can name several. The enum is unscoped because joined
    // values must turn into plain integers for Row::needs and the mask.
    kFragCoord = 1u << 0,
    kPointCoord = 1u << 1,
    kYDirection = 1u << 2,
    kSamplePosition = 1u << 3,
    kAdvancedBlending = 1u << 4,
    kFetch = 1u << 5,
    kExternalSampler = 1u << 6,
    kAtomicCounters = 1u << 7,
    kArrayLengths = 1u << 8,
    kMultiview = 1u << 9,
    kVertexId = 1u << 10,
    kPointSize = 1u << 11,
    kWorkGroups = 1u << 12,
    kPatchVertices = 1u << 13,
    kTessellation = 1u << 14,        // either of its stages
    kVerticesFromMemory = 1u << 15,  // reads the vertices of a primitive
    kVerticesToMemory = 1u << 16,    // writes them for a later stage
    kTessControl = 1u << 17,
    kTessEvaluation = 1u << 18,
};

struct Row {
    ToscNamedConstant id;
    // Also decides the alignment, in NamedConstantsOf.
    uint32_t size;
    uint32_t needs;  // any of these
};

using N = ToscNamedConstant;
// The order here is the order in the block: moving, adding or resizing a row shifts the offsets of
// those behind it.
constexpr Row kRows[] = {
    {N::FragCoordOrientation, 16, kFragCoord},
    {N::FragCoordOrigin, 8, kFragCoord},
    {N::YuvMatrices, 1024, kExternalSampler},
    {N::YuvSlotMask, 4, kExternalSampler},
    {N::SamplePositionFlip, 8, kSamplePosition},
    {N::TessBuffer0Low, 4, kTessellation},
    {N::TessBuffer1Low, 4, kTessellation},
    {N::TessBuffer0Address, 8, kTessellation},
    {N::TessBuffer1Address, 8, kTessellation},
    {N::InputVertexSize, 4, kVerticesFromMemory},
    {N::LocalPrimitiveSize, 4, kVerticesFromMemory | kVerticesToMemory},
    {N::InputVertexCount, 4, kTessControl | kVerticesToMemory},
    {N::TessControlVertexCount, 4, kTessEvaluation},
    {N::TessControlVertexSize, 4, kTessellation},
    {N::TessControlPatchOffset, 4, kTessellation},
    {N::TessFactorTotalSize, 4, kTessellation},
    {N::TessFactorOuterSize, 4, kTessellation},
    {N::PrimitiveIdUnused, 4, kTessControl},
    {N::AtomicCounterLow, 4 * kKestrixCounterBindings, kAtomicCounters},
    {N::AtomicCounterAddress, 8 * kKestrixCounterBindings, kAtomicCounters},
    {N::AtomicCounterInUse, 4, kAtomicCounters},
    {N::BlendEquation, 4, kAdvancedBlending},
    {N::RuntimeArrayLengths, 4 * kToscMaxRuntimeArrays, kArrayLengths},
    {N::PointCoordFlip, 8, kPointCoord},
    {N::WorkGroupCount, 12, kWorkGroups},
    {N::FramebufferYDirection, 4, kYDirection | kSamplePosition},
    {N::PatchVertexCount, 4, kPatchVertices},
    {N::VertexBase, 4, kVertexId},
    {N::ViewIndex, 4, kMultiview},
    {N::FramebufferFetchScale, 16, kFetch | kAdvancedBlending},
    {N::FramebufferFetchOffset, 8, kFetch | kAdvancedBlending},
    {N::PointSizeScale, 4, kPointSize},
};

uint32_t NeedsOf(const Shader& shader, const Program& program) {
    struct BuiltInNeed {
        const char* name;
        uint32_t need;
    };
    constexpr BuiltInNeed kBuiltInNeeds[] = {
        {"gl_FragCoord", kFragCoord},      {"gl_PointCoord", kPointCoord},
        {"gl_ViewID_OVR", kMultiview},     {"gl_SamplePosition", kSamplePosition},
        {"gl_VertexID", kVertexId},        {"gl_PointSize", kPointSize},
        {"gl_NumWorkGroups", kWorkGroups}, {"gl_PatchVerticesIn", kPatchVertices},
    };
    uint32_t needs = 0;
    for (const BuiltInNeed& row : kBuiltInNeeds) {
        if (shader.BuiltIn(row.name)) needs |= row.need;
    }
    for (const Variable& variable : shader.variables) {
        // Asked of the variable as a whole, so it counts even where no member is used.
        if (variable.flags & kFramebufferFetch) needs |= kFetch;
        for (const Member& member : variable.members) {
            // Otherwise an external sampler that is declared but never read would cost the shader
            // 1024 bytes of matrices.
            if (!member.Used()) continue;
            if (member.type == ToscType::SamplerExternal) needs |= kExternalSampler;
            if (member.type == ToscType::AtomicCounter) needs |= kAtomicCounters;
        }
    }
    // Brings the scale and offset of fetches along with the equation, as their rows name both
    // bits.
    if (shader.blendEquations) needs |= kAdvancedBlending;
    if (shader.codeFlags & kCodeArrayLengths) needs |= kArrayLengths;
    if (shader.codeFlags & kCodeDerivatives) needs |= kYDirection;
    if (shader.viewCount) needs |= kMultiview;
    if (shader.stage == ToscStage::TessControl) needs |= kTessellation | kVerticesFromMemory | kTessControl;
    if (shader.stage == ToscStage::TessEvaluation) needs |= kTessellation | kTessEvaluation;
    if (shader.stage == ToscStage::Geometry) needs |= kVerticesFromMemory;
    // Only these two stages can get kVerticesToMemory, and a fragment stage right behind them
    // spares them its rows.
    if (shader.stage == ToscStage::Vertex || shader.stage == ToscStage::TessEvaluation) {
        // In a separable program the next stage may lie in another one.
        if (program.StageAfter(shader) != ToscStage::Fragment) needs |= kVerticesToMemory;
    }
    return needs;
}

}  // namespace

std::vector<NamedConstant> NamedConstantsOf(const Shader& shader, const Program& program) {
    uint32_t needs = NeedsOf(shader, program);
    std::vector<NamedConstant> constants;
    uint32_t end = 0;
    for (const Row& row : kRows) {
        // Walking rows rather than needs lists a constant once, even if several needs ask for it,
        // as derivatives and gl_SamplePosition do for FramebufferYDirection.
        if (!(needs & row.needs)) continue;
        // A size of 12 gets 8. With gl_FragCoord and an external sampler, the first two rows take
        // 0 to 24, the matrices start at 32 rather than 24, and the slot mask follows at 1056.
        uint32_t alignment = row.size >= 16 ? 16 : row.size >= 8 ? 8 : 4;
        uint32_t offset = AlignUp(end, alignment);
        constants.push_back({row.id, row.size, offset});
        end = offset + row.size;
    }
    // Empty when nothing is needed. The end of the block isn't rounded up: it is the last entry's
    // offset plus its size.
    return constants;
}

}  // namespace tosc
