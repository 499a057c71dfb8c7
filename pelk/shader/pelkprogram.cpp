/*
 * Builds a hardware shader object for each stage that a link result holds, keeps them in one slot
 * per shader type, and destroys them when a new result or the end of the program replaces them.
 * Specialization works on top of this. The context clears a set of texture units, adds samplers to
 * it, and then asks for a check, which relinks the program or restores it when the set has turned
 * from empty to filled or back. The evaluator of constant expressions is static and shares no
 * state with the rest.
 */
#include "pelk/shader/pelkprogram.h"

#include <algorithm>
#include <utility>

#include "pelk/context/pelkcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxmem.h"

using HwType = UlxCompiledHwShaderType;

void PelkLinkedProgram::Destroy(UlxContext* context) {
    DestroyShaders(context);
    UlxLinkedProgram::Destroy(context);
}

void PelkLinkedProgram::DestroyShaders(UlxContext* context) {
    for (PelkHwShader*& shader : hwShaders.values) {
        // The slot is null before the shader is destroyed, so a repeated call finds nothing to do.
        // HwProcessProgramResult relies on that, as it may come here twice.
        if (shader) std::exchange(shader, nullptr)->Destroy(context);
    }
}

UlxStatus PelkLinkedProgram::HwProcessProgramResult(UlxContext* context) {
    DestroyShaders(context);
    // Raised before creation and so also when that fails, because the old shaders are gone by then
    // in either case.
    ++generation;
    UlxStatus status = CreateShaders(static_cast<PelkContext*>(context));
    // Creation stops at the first stage that fails, with the earlier ones already in their slots.
    // Dropping them all avoids a program with only some of its stages.
    if (status != UlxStatus::Ok) DestroyShaders(context);
    return status;
}

UlxStatus PelkLinkedProgram::CreateShaders(PelkContext* context) {
    const bool separate =
        context->settings->separateBinningVsRecord && result->Contains(HwType::BinningVertex);
    // Without a separate record the visibility slot gets a second object built from the ordinary
    // vertex metadata, so a program with a vertex shader has both slots filled.
    const HwType binningRecordType = separate ? HwType::BinningVertex : HwType::Vertex;

    // The others link their outputs to the fragment shader.
    ULX_TRY(CreateShader<PelkHwFragmentShader>(context, HwType::Fragment, HwType::Fragment));
    ULX_TRY(CreateShader<PelkHwVertexShader>(context, HwType::Vertex, HwType::Vertex));
    ULX_TRY(CreateShader<PelkHwVertexShader>(context, HwType::BinningVertex, binningRecordType));
    ULX_TRY(CreateShader<PelkHwGeometryShader>(context, HwType::Geometry, HwType::Geometry));
    ULX_TRY(CreateShader<PelkHwTessEvalShader>(context, HwType::TessEvaluation, HwType::TessEvaluation));
    ULX_TRY(CreateShader<PelkHwTessControlShader>(context, HwType::TessControl, HwType::TessControl));
    return CreateShader<PelkHwComputeShader>(context, HwType::Compute, HwType::Compute);
}

// The slot is where the shader is kept and the record type is the metadata it is built from. They
// differ only for a visibility shader made from the ordinary vertex record.
template <class StageShader>
UlxStatus PelkLinkedProgram::CreateShader(PelkContext* context, HwType slot, HwType recordType) {
    const UlxProgramHwMetadata* metadata = result->hwMetadata[recordType];
    // A stage that the program lacks is no error; its slot stays null.
    if (!metadata) return UlxStatus::Ok;
    // Still null while the fragment shader itself is created, since its slot is filled further
    // down, and in a program that has none.
    auto* fragment = static_cast<const PelkHwFragmentShader*>(hwShaders[HwType::Fragment]);
    StageShader* shader = new (std::nothrow) StageShader(*metadata);
    if (!shader) return UlxStatus::OutOfMemory;
    // Stored before Init, so that after a failing Init the caller's DestroyShaders finds this
    // shader too.
    hwShaders[slot] = shader;
    return shader->Init({
        .context = context,
        .metadata = metadata,
        .shaderId = origin.shaders[u32(shader->stage)].hash,
        .fragment = fragment ? &fragment->Metadata() : nullptr,
    });
}

void PelkLinkedProgram::HwCsWorkGroupSize(u32* size) const {
    auto* shader = static_cast<const PelkHwComputeShader*>(hwShaders[HwType::Compute]);
    // Without a compute shader the caller's array stays as it was.
    if (shader) std::ranges::copy(shader->Metadata().Stage().localSize, size);
}

i32 PelkLinkedProgram::MaxVec4ConstantUsedInStage(UlxShaderStage stage) const {
    const PelkHwShader* shader = hwShaders[UlxHwShaderTypeOf(stage)];
    return shader ? shader->Metadata().MaxVec4ConstantUsed() : -1;
}

void PelkLinkedProgram::ClearSpecializationInfo() {
    // Contexts that draw with the same program at once leave it alone as long as nothing is specialized.
    if (specializationUnits.AnyBitSet()) specializationUnits.ResetAllBits();
}

void PelkLinkedProgram::UpdateSpecializationInfo(const UlxColor& borderColor, const UlxSamplerDesc& sampler) {
    if (!specializationUnits.AnyBitSet()) {
        std::ranges::copy(borderColor.f, specializationColor);
        // The data pointer refers to the member and not to the caller's colour, so it stays good
        // until the link in CheckSpecializationInfo.
        specialization = {
            .stages = sampler.stages,
            .parameter = u32(sampler.location),
            .data = specializationColor,
            .dataSize = sizeof specializationColor,
        };
    } else if (!std::ranges::equal(borderColor.f, specializationColor)) {
        return;  // the shaders have room for one colour
    }
    specializationUnits.SetBit(sampler.unit);
}

bool PelkLinkedProgram::CheckSpecializationInfo(UlxContext* context) {
    const bool active = specializationUnits.AnyBitSet();
    if (active == specializationActive) return false;
    // Recorded before the link and kept if that fails, so a failing link is not tried again at
    // each check while units stay set.
    specializationActive = active;
    const u32 before = generation;
    // A link that fails leaves the ordinary shaders, and a restoration that fails leaves none, which the
    // pipeline notices.
    if (active) {
        (void)SpecializedLink(context, specialization.stages);
    } else {
        (void)RestoreUnspecializedProgramResult(context);
        UlxReportRendering("ShaderSpecialization Off (Original Shader)");
    }
    // The links' own status is dropped. The generation moves only in HwProcessProgramResult, so it
    // tells whether the shaders were really replaced.
    return generation != before;
}

bool PelkLinkedProgram::EvalBoolConstExpression(
    const VOSK_METADATA_KESTRIX_BOOLEAN_CONSTANT_EXPRESSION& expression, u32 value) {
    // These numbers are compared with the operation in the metadata, so the order counts: LessUint
    // is 20 and GreaterOrEqualFloat 31. An insertion would shift all that follow.
    enum Operation : u32 {
        BitSet,
        BitClear,
        Equal = 16,
        EqualFloat,
        NotEqual,
        NotEqualFloat,
        LessUint,
        LessInt,
        LessFloat,
        LessOrEqualUint,
        LessOrEqualInt,
        LessOrEqualFloat,
        GreaterUint,
        GreaterInt,
        GreaterFloat,
        GreaterOrEqualUint,
        GreaterOrEqualInt,
        GreaterOrEqualFloat,
    };
    const u32 reference = expression.reference;
    const float f = std::bit_cast<float>(value);
    const float fReference = std::bit_cast<float>(reference);
    // For the two bit tests the reference is a bit number: value 8 with reference 3 gives true. A
    // shift by 32 or more would be undefined, so such a bit counts as clear, and BitClear then
    // holds.
    const bool bit = reference < 32 && (value >> reference & 1);
    // clang-format off
    switch (expression.operation) {
        case BitSet: return bit;
        case BitClear: return !bit;
        case Equal: return value == reference;
        // As floats, 0 and -0 are equal although their words differ, and a NaN equals nothing,
        // itself included.
        case EqualFloat: return f == fReference;
        case NotEqual: return value != reference;
        case NotEqualFloat: return f != fReference;
        case LessUint: return value < reference;
        case LessInt: return i32(value) < i32(reference);
        case LessFloat: return !(f >= fReference);  // true for a NaN, as the next but two
        case LessOrEqualUint: return value <= reference;
        case LessOrEqualInt: return i32(value) <= i32(reference);
        case LessOrEqualFloat: return !(f > fReference);
        case GreaterUint: return value > reference;
        case GreaterInt: return i32(value) > i32(reference);
        // False for a NaN, unlike the two float comparisons for less.
        case GreaterFloat: return f > fReference;
        case GreaterOrEqualUint: return value >= reference;
        case GreaterOrEqualInt: return i32(value) >= i32(reference);
        case GreaterOrEqualFloat: return f >= fReference;
        default: return false;
    }
    // clang-format on
}

UlxLinkedProgram* PelkProgram::HwCreateLinkedProgram() const {
    // Null when memory runs out, so the caller has to check.
    return new (std::nothrow) PelkLinkedProgram;
}
