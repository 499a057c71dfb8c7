#pragma once

#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxshader.h"

// What the commands on shaders, programs, pipelines and uniforms have in common. Shaders and programs share
// one namespace, so every look-up has to mind the kind of object that it finds.

// Empty when the name has no object, or one of the other kind.
UlxRef<UlxProgram> AcquireProgram(UlxContext* context, GLuint name);
UlxRef<UlxShader> AcquireShader(UlxContext* context, GLuint name);
inline bool IsShaderOrProgram(const UlxContext* context, GLuint name) {
    return context->shareGroup->programs->HasObject(name);
}

// The program that the glUniform commands reach; null when there is none.
UlxLinkedProgram* CurrentProgram(UlxContext* context);
// CurrentProgram at a glance, for commands that are called by the thousand. Null also when it takes a closer
// look.
inline UlxLinkedProgram* KnownCurrentProgram(const UlxContext* context) {
    const UlxPipeline* pipeline = context->api.pipeline;
    return pipeline && pipeline->IsOfLastLink() ? pipeline->ActiveProgram() : nullptr;
}

// The program as it was linked last; empty when it never was.
UlxRef<UlxLinkedProgram> AcquireLinkedProgram(UlxContext* context, GLuint name);

// AcquireProgram and AcquireShader as checks, which refuse the names that give nothing.
UlxStatus ProgramParamValidate(UlxContext* context, GLuint name, UlxRef<UlxProgram>* program);
UlxStatus ShaderParamValidate(UlxContext* context, GLuint name, UlxRef<UlxShader>* shader);
UlxStatus LinkedProgramParamValidate(UlxContext* context, GLuint name, UlxRef<UlxProgram>* program);
inline UlxStatus ProgramParamValidate(UlxContext* context, GLuint name) {
    UlxRef<UlxProgram> program(context);
    return ProgramParamValidate(context, name, &program);
}
// As LinkedProgramParamValidate, with one message for a shader and for a program that isn't linked.
UlxStatus UsableProgramParamValidate(UlxContext* context, GLuint name, UlxRef<UlxProgram>* program);

constexpr char kNotAProgram[] = "program %d is not a program object";
constexpr char kNotLinked[] = "program %d has not been linked or linked unsuccessfully";

struct ShaderStageNames {
    GLenum type;
    GLbitfield bit;  // of glUseProgramStages
};
// By UlxShaderStage.
constexpr ShaderStageNames kShaderStages[kUlxShaderStageCount] = {
    {GL_VERTEX_SHADER, GL_VERTEX_SHADER_BIT},
    {GL_FRAGMENT_SHADER, GL_FRAGMENT_SHADER_BIT},
    {GL_GEOMETRY_SHADER, GL_GEOMETRY_SHADER_BIT},
    {GL_TESS_CONTROL_SHADER, GL_TESS_CONTROL_SHADER_BIT},
    {GL_TESS_EVALUATION_SHADER, GL_TESS_EVALUATION_SHADER_BIT},
    {GL_COMPUTE_SHADER, GL_COMPUTE_SHADER_BIT},
};
// The vertex stage for what is no shader type.
constexpr UlxShaderStage ShaderStageOf(GLenum type) {
    for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
        if (kShaderStages[stage].type == type) return UlxShaderStage(stage);
    }
    return UlxShaderStage::Vertex;
}
constexpr bool IsShaderType(GLenum type) {
    return kShaderStages[u32(ShaderStageOf(type))].type == type;
}
