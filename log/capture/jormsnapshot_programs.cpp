// The programs and shaders of a snapshot. A program is built again from what it was made of. Then its
// locations are "asked for", so that a replay can map the recorded ones to those of its own link.

#include <cstring>

#include "log/capture/jormprogramqueries.h"
#include "log/capture/jormsnapshot.h"
#include "log/capture/ulxlogparameterstream.h"
#include "ulx/program/ulxsymboltypes.h"

void JormContextSnapshot::WriteGlPrograms() const {
    for (auto* programs : {&own.shared->programs, &own.shared->deletedPrograms}) {
        for (GLuint name : *programs) {
            // The record of a deleted program stays until the next swap, though its last use may be over.
            if (context->GlIsProgram(name)) WriteGlProgram(name, programs->GetInfo(name));
        }
        Record::GlUseProgram(dispatch, 0);
    }
    WriteGlShaders();
}

void JormContextSnapshot::WriteGlProgram(GLuint name, JormProgramInfo* info) const {
    const JormProgramQueries program(context, name);
    if (info && info->separableSources.Count() > 0) {
        // It comes linked, and without a shader from which it could be linked again.
        snapshot.RecordCall(UlxLogCall::GlCreateShaderProgramv, name, [&](UlxLogParameterStream& stream) {
            const JormSources& sources = info->separableSources;
            stream.WriteUInt32(kUlxLogIn, info->separableType);
            stream.WriteInt32(kUlxLogIn, sources.Count());
            stream.WriteStringArray(kUlxLogIn, sources.Count(), nullptr, sources.Strings());
        });
    } else {
        snapshot.RecordCall(UlxLogCall::GlCreateProgram, name, [](UlxLogParameterStream&) {});
        for (GLenum parameter : {GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_PROGRAM_SEPARABLE}) {
            if (program.GetProgramAttribute(parameter))
                Record::GlProgramParameteri(dispatch, name, parameter, GL_TRUE);
        }
        if (info) {
            WriteProgramLocations(name, info->attributeBindings);
            WriteProgramVaryings(program);
            WriteProgramStages(program, *info);
        }
    }

    if (info) {
        WriteProgramLocations(name, info->resourceLocations);
        WriteProgramLocations(name, info->fragmentDataLocations);
    }
    WriteProgramUniforms(program);
    WriteProgramUniformBlocks(program);
    WriteProgramAttribs(program);
    WriteObjectLabel(GL_PROGRAM_OBJECT_EXT, name);
}

// --- Shaders

void JormContextSnapshot::WriteProgramStages(const JormProgramQueries& program, JormProgramInfo& info) const {
    if (const JormArray<u8>& binary = info.binary.bytes) {
        const auto load = info.binaryIsOes ? Record::GlProgramBinaryOES : Record::GlProgramBinary;
        return load(dispatch, program.name, info.binary.format, binary.Data(), binary.Count());
    }
    for (const JormProgramStage& stage : info.stages) {
        if (!stage.shader) continue;
        WriteGlShader(*stage.shader);
        Record::GlAttachShader(dispatch, program.name, stage.shader->name);
        ++stage.shader->written.attachments;
    }
    if (program.GetProgramAttribute(GL_LINK_STATUS)) Record::GlLinkProgram(dispatch, program.name);
    for (const JormProgramStage& stage : info.stages) {
        JormShaderInfo* shader = stage.shader;
        if (!shader) continue;
        if (stage.detached) Record::GlDetachShader(dispatch, program.name, shader->name);
        // Right behind the last program that needs it.
        if (shader->deleted && shader->written.attachments == shader->attachCount) {
            Record::GlDeleteShader(dispatch, shader->name);
            shader->written.deletion = true;
        }
    }
}

void JormContextSnapshot::WriteGlShader(JormShaderInfo& shader) const {
    if (std::exchange(shader.written.creation, true)) return;
    snapshot.RecordCall(UlxLogCall::GlCreateShader, shader.name,
                        [&](UlxLogParameterStream& stream) { stream.WriteUInt32(kUlxLogIn, shader.type); });
    if (const JormSources& sources = shader.sources; sources.Count() > 0) {
        Record::GlShaderSource(dispatch, shader.name, sources.Count(), sources.Strings(), sources.Lengths());
    } else if (const JormArray<u8>& binary = shader.binary.bytes) {
        Record::GlShaderBinary(dispatch, 1, &shader.name, shader.binary.format, binary.Data(),
                               binary.Count());
    }
    if (shader.compiled) Record::GlCompileShader(dispatch, shader.name);
    WriteObjectLabel(GL_SHADER_OBJECT_EXT, shader.name);
}

// Those that no program has brought along, and the deletions that are still due.
void JormContextSnapshot::WriteGlShaders() const {
    for (GLuint name : own.shared->shaders) {
        const JormShadersInfo* versions = own.shared->shaders.GetInfo(name);
        if (!versions) continue;
        for (JormShaderInfo* shader : *versions) {
            if (!shader->deleted) {
                WriteGlShader(*shader);
            } else if (shader->written.creation && !shader->written.deletion) {
                Record::GlDeleteShader(dispatch, shader->name);
            }
            shader->written = {};
        }
    }
}

// --- Locations

void JormContextSnapshot::WriteProgramLocations(GLuint program, const JormLocationList& locations) const {
    for (const JormLocationInfo* entry : locations) {
        if (entry->call == UlxLogCall::GlBindAttribLocation) {
            Record::GlBindAttribLocation(dispatch, program, entry->location, entry->name.Data());
        } else {
            WriteLocationQuery(entry->call, program, entry->name.Data(), entry->location,
                               entry->programInterface);
        }
    }
}

void JormContextSnapshot::WriteLocationQuery(UlxLogCall call, GLuint program, const char* name,
                                             GLint location, GLenum programInterface) const {
    snapshot.RecordCall(call, GLuint(location), [&](UlxLogParameterStream& stream) {
        stream.WriteIdUInt32(kUlxLogIn, program);
        if (call == UlxLogCall::GlGetProgramResourceLocation) stream.WriteUInt32(kUlxLogIn, programInterface);
        stream.WriteString(kUlxLogIn, std::strlen(name), name);
    });
}

void JormContextSnapshot::WriteProgramUniformBlocks(const JormProgramQueries& program) const {
    for (auto block = program.UniformBlocks(); block.Next();) {
        if (GLuint(block.location) == GL_INVALID_INDEX) continue;
        WriteLocationQuery(UlxLogCall::GlGetUniformBlockIndex, program.name, block.Name(), block.location);
        Record::GlUniformBlockBinding(dispatch, program.name, block.index,
                                      program.BlockAttribute(block.index, GL_UNIFORM_BLOCK_BINDING));
    }
}

void JormContextSnapshot::WriteProgramAttribs(const JormProgramQueries& program) const {
    for (auto attribute = program.Attributes(); attribute.Next();) {
        if (attribute.location != -1)
            WriteLocationQuery(UlxLogCall::GlGetAttribLocation, program.name, attribute.Name(),
                               attribute.location);
    }
}

void JormContextSnapshot::WriteProgramVaryings(const JormProgramQueries& program) const {
    const GLint longest = program.GetProgramAttribute(GL_TRANSFORM_FEEDBACK_VARYING_MAX_LENGTH);
    const JormArray<char*> names(program.GetProgramAttribute(GL_TRANSFORM_FEEDBACK_VARYINGS));
    const JormArray<char> texts(i64(names.Count()) * longest);
    if (!texts) return;
    for (GLint index = 0; index < names.Count(); ++index) {
        names[index] = &texts[index * longest];
        GLsizei size;
        GLenum type;
        context->GlGetTransformFeedbackVarying(program.name, index, longest, nullptr, &size, &type,
                                               names[index]);
    }
    Record::GlTransformFeedbackVaryings(dispatch, program.name, names.Count(), names.Data(),
                                        program.GetProgramAttribute(GL_TRANSFORM_FEEDBACK_BUFFER_MODE));
}

// --- Uniforms

void JormContextSnapshot::WriteProgramUniforms(const JormProgramQueries& program) const {
    bool inUse = false;
    for (auto uniform = program.Uniforms(); uniform.Next();) {
        if (uniform.location == -1) continue;
        if (!std::exchange(inUse, true)) Record::GlUseProgram(dispatch, program.name);
        WriteLocationQuery(UlxLogCall::GlGetUniformLocation, program.name, uniform.Name(), uniform.location);
        WriteUniformValues(program.name, uniform.location, uniform.size, uniform.type);
    }
}

// Of all elements of an array in one call.
void JormContextSnapshot::WriteUniformValues(GLuint program, GLint location, GLint size, GLenum type) const {
    constexpr UlxGlFunction::Uniform1fv* kFloats[] = {Record::GlUniform1fv, Record::GlUniform2fv,
                                                      Record::GlUniform3fv, Record::GlUniform4fv};
    constexpr UlxGlFunction::Uniform1iv* kInts[] = {Record::GlUniform1iv, Record::GlUniform2iv,
                                                    Record::GlUniform3iv, Record::GlUniform4iv};
    constexpr UlxGlFunction::Uniform1uiv* kUInts[] = {Record::GlUniform1uiv, Record::GlUniform2uiv,
                                                      Record::GlUniform3uiv, Record::GlUniform4uiv};
    // By columns and rows, from 2 on.
    constexpr UlxGlFunction::UniformMatrix2fv* kMatrices[3][3] = {
        {Record::GlUniformMatrix2fv, Record::GlUniformMatrix2x3fv, Record::GlUniformMatrix2x4fv},
        {Record::GlUniformMatrix3x2fv, Record::GlUniformMatrix3fv, Record::GlUniformMatrix3x4fv},
        {Record::GlUniformMatrix4x2fv, Record::GlUniformMatrix4x3fv, Record::GlUniformMatrix4fv}};

    UlxTypeShape shape = UlxShapeOf(type);
    if (shape.Values() == 0) shape = {UlxBaseType::Int, 1, 1};  // the unit of a sampler or an image
    const auto write = [&]<class Value, class... Transpose>(void (UlxContext::*get)(GLuint, GLint, Value*),
                                                            auto* set, Transpose... transpose) {
        const JormArray<Value> values(i64(size) * shape.Values());
        if (!values) return;
        for (GLint element = 0; element < size; ++element)
            (context->*get)(program, location + element, &values[element * shape.Values()]);
        set(dispatch, location, size, transpose..., values.Data());
    };
    if (shape.IsMatrix()) {
        write(&UlxContext::GlGetUniformfv, kMatrices[shape.vectors - 2][shape.components - 2],
              GLboolean(GL_FALSE));
    } else if (shape.base == UlxBaseType::Float) {
        write(&UlxContext::GlGetUniformfv, kFloats[shape.components - 1]);
    } else if (shape.base == UlxBaseType::UInt) {
        write(&UlxContext::GlGetUniformuiv, kUInts[shape.components - 1]);
    } else {
        write(&UlxContext::GlGetUniformiv, kInts[shape.components - 1]);
    }
}
