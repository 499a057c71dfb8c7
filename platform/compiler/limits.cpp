/*
 * Asks the client for GPU limits and turns the answers into numbers, yes-or-no features or
 * glslang's resource table. Ask makes the call, and Get, Offers and ForParser go through it,
 * differing in what they make of a name left unanswered: no limit, feature present, or glslang's
 * own default. No answer is kept, so two calls can differ when the client's settings change
 * between them.
 */
#include "platform/compiler/limits.h"

#include <glslang/Public/ResourceLimits.h>

#include <algorithm>

namespace tosc {
namespace {

// Ties one int member of glslang's table to the client's name for it. The pointer to member lets
// one loop in ForParser fill them, so another one-number limit needs just a row.
struct ParserLimit {
    int TBuiltInResource::* field;
    E_TOSC_SHADERLIMIT_NAME name;
    int factor = 1;  // from vectors to components
};

using R = TBuiltInResource;
// A name may stand in two or more rows: the client counts vectors, while glslang also wants
// components, so that 256 vectors become 1024 with the factor of 4. Members without a row keep
// glslang's default, save the work group counts and sizes, which ForParser sets by itself.
constexpr ParserLimit kParserLimits[] = {
    {&R::maxVertexAttribs, kToscLimitVertexAttribs},
    {&R::maxVertexUniformVectors, kToscLimitVertexUniformVectors},
    {&R::maxVertexUniformComponents, kToscLimitVertexUniformVectors, 4},
    {&R::maxVaryingVectors, kToscLimitVaryingVectors},
    {&R::maxVaryingFloats, kToscLimitVaryingVectors, 4},
    {&R::maxVaryingComponents, kToscLimitVaryingVectors, 4},
    {&R::maxVertexTextureImageUnits, kToscLimitVertexTextureImageUnits},
    {&R::maxCombinedTextureImageUnits, kToscLimitCombinedTextureImageUnits},
    {&R::maxTextureImageUnits, kToscLimitTextureImageUnits},
    {&R::maxFragmentUniformVectors, kToscLimitFragmentUniformVectors},
    {&R::maxFragmentUniformComponents, kToscLimitFragmentUniformVectors, 4},
    {&R::maxDrawBuffers, kToscLimitDrawBuffers},
    {&R::maxVertexOutputVectors, kToscLimitVertexOutputVectors},
    {&R::maxVertexOutputComponents, kToscLimitVertexOutputVectors, 4},
    {&R::maxFragmentInputVectors, kToscLimitFragmentInputVectors},
    {&R::maxFragmentInputComponents, kToscLimitFragmentInputVectors, 4},
    {&R::minProgramTexelOffset, kToscLimitMinProgramTexelOffset},
    {&R::maxProgramTexelOffset, kToscLimitMaxProgramTexelOffset},
    {&R::maxImageUnits, kToscLimitImageUnits},
    {&R::maxTessControlTextureImageUnits, kToscLimitTessControlTextureImageUnits},
    {&R::maxTessEvaluationTextureImageUnits, kToscLimitTessEvaluationTextureImageUnits},
    {&R::maxGeometryTextureImageUnits, kToscLimitGeometryTextureImageUnits},
    {&R::maxComputeTextureImageUnits, kToscLimitComputeTextureImageUnits},
    {&R::maxVertexImageUniforms, kToscLimitVertexImageUniforms},
    {&R::maxTessControlImageUniforms, kToscLimitTessControlImageUniforms},
    {&R::maxTessEvaluationImageUniforms, kToscLimitTessEvaluationImageUniforms},
    {&R::maxGeometryImageUniforms, kToscLimitGeometryImageUniforms},
    {&R::maxFragmentImageUniforms, kToscLimitFragmentImageUniforms},
    {&R::maxComputeImageUniforms, kToscLimitComputeImageUniforms},
    {&R::maxCombinedImageUniforms, kToscLimitCombinedImageUniforms},
    {&R::maxGeometryInputComponents, kToscLimitGeometryInputComponents},
    {&R::maxGeometryOutputComponents, kToscLimitGeometryOutputComponents},
    {&R::maxGeometryUniformComponents, kToscLimitGeometryUniformComponents},
    {&R::maxGeometryTotalOutputComponents, kToscLimitGeometryTotalOutputComponents},
    {&R::maxGeometryOutputVertices, kToscLimitGeometryOutputVertices},
    {&R::maxGeometryVaryingComponents, kToscLimitGeometryVaryingComponents},
    {&R::maxTessControlInputComponents, kToscLimitTessControlInputComponents},
    {&R::maxTessControlUniformComponents, kToscLimitTessControlUniformComponents},
    {&R::maxTessControlTotalOutputComponents, kToscLimitTessControlTotalOutputComponents},
    {&R::maxTessControlOutputComponents, kToscLimitTessControlOutputComponents},
    {&R::maxTessEvaluationInputComponents, kToscLimitTessEvaluationInputComponents},
    {&R::maxTessEvaluationUniformComponents, kToscLimitTessEvaluationUniformComponents},
    {&R::maxTessEvaluationOutputComponents, kToscLimitTessEvaluationOutputComponents},
    {&R::maxTessPatchComponents, kToscLimitTessPatchComponents},
    {&R::maxPatchVertices, kToscLimitPatchVertices},
    {&R::maxTessGenLevel, kToscLimitTessGenLevel},
    {&R::maxCombinedShaderOutputResources, kToscLimitCombinedShaderOutputResources},
    {&R::maxClipDistances, kToscLimitClipDistances},
    {&R::maxCullDistances, kToscLimitCullDistances},
    {&R::maxCombinedClipAndCullDistances, kToscLimitCombinedClipAndCullDistances},
    {&R::maxComputeUniformComponents, kToscLimitComputeUniformComponents},
    {&R::maxVertexAtomicCounters, kToscLimitVertexAtomicCounters},
    {&R::maxTessControlAtomicCounters, kToscLimitTessControlAtomicCounters},
    {&R::maxTessEvaluationAtomicCounters, kToscLimitTessEvaluationAtomicCounters},
    {&R::maxGeometryAtomicCounters, kToscLimitGeometryAtomicCounters},
    {&R::maxFragmentAtomicCounters, kToscLimitFragmentAtomicCounters},
    {&R::maxComputeAtomicCounters, kToscLimitComputeAtomicCounters},
    {&R::maxCombinedAtomicCounters, kToscLimitCombinedAtomicCounters},
    {&R::maxVertexAtomicCounterBuffers, kToscLimitVertexAtomicCounterBuffers},
    {&R::maxTessControlAtomicCounterBuffers, kToscLimitTessControlAtomicCounterBuffers},
    {&R::maxTessEvaluationAtomicCounterBuffers, kToscLimitTessEvaluationAtomicCounterBuffers},
    {&R::maxGeometryAtomicCounterBuffers, kToscLimitGeometryAtomicCounterBuffers},
    {&R::maxFragmentAtomicCounterBuffers, kToscLimitFragmentAtomicCounterBuffers},
    {&R::maxComputeAtomicCounterBuffers, kToscLimitComputeAtomicCounterBuffers},
    {&R::maxCombinedAtomicCounterBuffers, kToscLimitCombinedAtomicCounterBuffers},
    {&R::maxAtomicCounterBindings, kToscLimitAtomicCounterBufferBindings},
    {&R::maxAtomicCounterBufferSize, kToscLimitAtomicCounterBufferSize},
    {&R::maxSamples, kToscLimitSamples},
};

}  // namespace

// Returns whether the client answered, which shows in the kind: it holds a marker before the call,
// and a client that doesn't know the name has to leave it there. On false, the value holds no
// usable limit.
bool Limits::Ask(E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value) const {
    constexpr auto kUnanswered = static_cast<ToscLimitKind>(0xFFFFFFFF);
    *value = {kUnanswered, {}};
    // Without a callback the marker stays, and the name counts as unanswered.
    if (client.getShaderLimits) client.getShaderLimits(client.clientData, name, value);
    return value->kind != kUnanswered;
}

// Reads the first unsigned word whatever the kind, so it suits unsigned limits; signed ones need
// the look at the kind that ForParser takes. No 32-bit count can exceed kNoLimit, the largest
// uint32_t.
uint32_t Limits::Get(E_TOSC_SHADERLIMIT_NAME name) const {
    TOSC_SHADERLIMIT_VALUE value;
    return Ask(name, &value) ? value.u[0] : kNoLimit;
}

// An unanswered name counts as offered, so a client has to answer false to turn a feature off.
bool Limits::Offers(E_TOSC_SHADERLIMIT_NAME feature) const {
    TOSC_SHADERLIMIT_VALUE value;
    return !Ask(feature, &value) || value.b;
}

// Changes a copy, for the defaults belong to glslang and are shared.
TBuiltInResource Limits::ForParser() const {
    TBuiltInResource resources = *GetDefaultResources();
    TOSC_SHADERLIMIT_VALUE value;
    for (const ParserLimit& row : kParserLimits) {
        if (!Ask(row.name, &value)) continue;
        // 16777216 times 4 is 67108864, which fits an int. Uncapped, an answer of 0xFFFFFFFF would
        // turn into -1, and 0x40000000 times 4 would overflow.
        constexpr uint32_t kMost = 1u << 24;  // leaves room for the factor
        // Signed answers pass uncapped, for the lowest texel offset may be negative: -8 taken as
        // unsigned would be 4294967288 and end up as 16777216.
        int limit =
            value.kind == ToscLimitKind::Signed ? value.i : static_cast<int>(std::min(value.u[0], kMost));
        resources.*row.field = limit * row.factor;
    }
    // Three numbers under one name, one for each axis, don't fit the rows above. Unanswered, all
    // three defaults stay.
    if (Ask(kToscLimitComputeWorkGroupCount, &value)) {
        resources.maxComputeWorkGroupCountX = static_cast<int>(value.u[0]);
        resources.maxComputeWorkGroupCountY = static_cast<int>(value.u[1]);
        resources.maxComputeWorkGroupCountZ = static_cast<int>(value.u[2]);
    }
    // These bound each axis alone; the product of the three sizes is checked when the program is
    // linked.
    if (Ask(kToscLimitComputeWorkGroupSize, &value)) {
        resources.maxComputeWorkGroupSizeX = static_cast<int>(value.u[0]);
        resources.maxComputeWorkGroupSizeY = static_cast<int>(value.u[1]);
        resources.maxComputeWorkGroupSizeZ = static_cast<int>(value.u[2]);
    }
    return resources;
}

}  // namespace tosc
