#pragma once

#include "pelk/shader/pelkhwstageshaders.h"
#include "ulx/program/ulxprogram.h"

struct UlxColor;

// A linked program with a hardware shader for each of its stages, and a second vertex shader for the
// visibility pass.
class PelkLinkedProgram : public UlxLinkedProgram {
public:
    // After a failure the program has no shaders.
    UlxStatus HwProcessProgramResult(UlxContext* context) override;
    void HwCsWorkGroupSize(u32* size) const override;

    // Null when the program has none of that type.
    const PelkHwShader* Shader(UlxCompiledHwShaderType type) const { return hwShaders[type]; }
    // Grows whenever the shaders are replaced.
    u32 Generation() const { return generation; }
    // -1 when the stage has no shader.
    i32 MaxVec4ConstantUsedInStage(UlxShaderStage stage) const;

    // Specialization: shadow samplers with a fixed border colour get shaders that have the colour built in.
    // The context names those samplers whenever it validates the program's textures.
    void ClearSpecializationInfo();
    void UpdateSpecializationInfo(const UlxColor& borderColor, const UlxSamplerDesc& sampler);
    // Replaces the shaders when the first such sampler has come or the last one has gone; true then.
    bool CheckSpecializationInfo(UlxContext* context);

    // Whether the condition holds for this word of a constant buffer.
    static bool EvalBoolConstExpression(const VOSK_METADATA_KESTRIX_BOOLEAN_CONSTANT_EXPRESSION& expression,
                                        u32 value);

protected:
    void Destroy(UlxContext* context) override;

private:
    void DestroyShaders(UlxContext* context);
    UlxStatus CreateShaders(PelkContext* context);
    template <class StageShader>
    UlxStatus CreateShader(PelkContext* context, UlxCompiledHwShaderType slot,
                           UlxCompiledHwShaderType recordType);

    UlxPerHwShader<PelkHwShader*> hwShaders = {};
    u32 generation = 0;

    bool specializationActive = false;
    UlxBitField96 specializationUnits;
    float specializationColor[4] = {};
};

class PelkProgram : public UlxProgram {
public:
    UlxLinkedProgram* HwCreateLinkedProgram() const override;
};
