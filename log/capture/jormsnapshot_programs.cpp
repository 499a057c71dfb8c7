// The programs and shaders of a snapshot. A program is linked again as it was, which the driver's record of
// the link tells, and gets what the application has asked of it since. Then its locations are "asked for", so
// that a replay can map the recorded ones to those of its own link.

#include <cstring>

#include "log/capture/jormprogramqueries.h"
#include "log/capture/jormsnapshot.h"
#include "log/capture/ulxlogparameterstream.h"
#include "ulx/command/programchecks.h"
#include "ulx/program/ulxdriverdata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxsymboltypes.h"

namespace {

// Whether the last link was that of the program's glCreateShaderProgramv.
bool IsMadeOfSeparableSources(const UlxLinkOrigin& origin, const JormProgramInfo& info) {
    if (info.separableSources.Count() == 0) return false;
    UlxLinkOrigin made;
    // The expected origin has this one stage set and the others at their default. A link that
    // added a stage, or took another shader for this one, compares unequal.
    made.shaders[u32(ShaderStageOf(info.separableType))] = info.separableId;
    return std::ranges::equal(origin.shaders, made.shaders);
}

// A hash of 0 marks a stage that the link had no shader for. With 0 in all stages,
// WriteProgramLink turns to a recorded binary.
bool IsLinkedFromShaders(const UlxLinkOrigin& origin) {
    return std::ranges::any_of(origin.shaders, [](const UlxShaderId& id) { return id.hash != 0; });
}

}  // namespace

// Programs go before shaders, since a link may need an older source of a shader, and
// WriteGlShaders clears the written marks that the programs rely on.
void JormContextSnapshot::WriteGlPrograms() const {
    for (auto* programs : {&own.shared->programs, &own.shared->deletedPrograms}) {
        for (GLuint name : *programs) {
            // The record of a deleted program stays until the next swap, though its last use may be over.
            if (context->GlIsProgram(name)) WriteGlProgram(name, programs->GetInfo(name));
        }
        // WriteProgramUniforms puts a program in use to set its values and leaves it so. This
        // takes the last one out of use before the next list or the shaders follow.
        Record::GlUseProgram(dispatch, 0);
    }
    WriteGlShaders();
}

void JormContextSnapshot::WriteGlProgram(GLuint name, JormProgramInfo* info) const {
    const JormProgramQueries queries(context, name);
    const UlxRef<UlxProgram> program = AcquireProgram(context, name);
    program->IsLinked(context);  // which completes the record of an open link
    const UlxLinkOrigin origin = program->Origin(context);
    if (info && IsMadeOfSeparableSources(origin, *info)) {
        // It comes linked.
        snapshot.RecordCall(UlxLogCall::GlCreateShaderProgramv, name, [&](UlxLogParameterStream& stream) {
            const JormSources& sources = info->separableSources;
            stream.WriteUInt32(kUlxLogIn, info->separableType);
            stream.WriteInt32(kUlxLogIn, sources.Count());
            stream.WriteStringArray(kUlxLogIn, sources.Count(), nullptr, sources.Strings());
        });
    } else {
        snapshot.RecordCall(UlxLogCall::GlCreateProgram, name, [](UlxLogParameterStream&) {});
        if (program->binaryRetrievable)
            Record::GlProgramParameteri(dispatch, name, GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_TRUE);
        // The link has to see the flag as it was then. Linked with false and set to true since:
        // nothing is recorded here, the program is linked, and the comparison further down records
        // GL_TRUE for the next link.
        const bool separable = program->Linked() ? origin.separable : program->separable;
        if (separable) Record::GlProgramParameteri(dispatch, name, GL_PROGRAM_SEPARABLE, GL_TRUE);
        if (info) WriteProgramLink(queries, *program, *info);
        if (separable != program->separable)
            Record::GlProgramParameteri(dispatch, name, GL_PROGRAM_SEPARABLE, program->separable);
    }

    if (info) {
        WriteProgramStages(name, *info);
        WriteProgramLocations(name, info->resourceLocations);
        WriteProgramLocations(name, info->fragmentDataLocations);
    }
    WriteProgramUniforms(queries);
    WriteProgramUniformBlocks(queries);
    WriteProgramAttribs(queries);
    WriteObjectLabel(GL_PROGRAM_OBJECT_EXT, name);
}

// First comes what the link saw, then the link or the binary, then what was asked for since.
// Bindings and varyings count from the next link on, so their side of it matters.
void JormContextSnapshot::WriteProgramLink(const JormProgramQueries& queries, const UlxProgram& program,
                                           JormProgramInfo& info) const {
    // A location that was bound since the link is for the next one.
    const auto linkedLocation = [&](const JormLocationInfo& binding) {
        // Bound to 2 at the link and to 5 since: the query gives 2, so 2 is recorded before the
        // link and 5 after it.
        const GLint location =
            program.Linked() ? context->GlGetAttribLocation(queries.name, binding.name.Data()) : -1;
        // -1 means that the program isn't linked or the name is no active attribute. The recorded
        // binding is taken then, and the loop behind the link finds no difference.
        return location != -1 ? location : binding.location;
    };
    for (const JormLocationInfo* binding : info.attributeBindings)
        Record::GlBindAttribLocation(dispatch, queries.name, linkedLocation(*binding), binding->name.Data());
    const bool keepsVaryings = WriteProgramVaryings(queries.name, program);

    const UlxLinkOrigin origin = program.Origin(context);
    if (IsLinkedFromShaders(origin)) {
        for (u32 stage = 0; stage < kUlxShaderStageCount; ++stage) {
            JormShaderInfo* shader = info.stages[stage].shader;
            const UlxShaderId& id = origin.shaders[stage];
            // A shader that was attached only after the link, to a stage the link didn't have, is
            // passed over here and attached by WriteProgramStages.
            if (!shader || id.hash == 0) continue;
            WriteCompiledShader(*shader, own.shared->GetSource(id));
            Record::GlAttachShader(dispatch, queries.name, shader->name);
            info.stages[stage].written = true;
        }
        Record::GlLinkProgram(dispatch, queries.name);
    } else if (const JormArray<u8>& binary = info.binary.bytes; binary && program.Linked()) {
        const auto load = info.binaryIsOes ? Record::GlProgramBinaryOES : Record::GlProgramBinary;
        load(dispatch, queries.name, info.binary.format, binary.Data(), binary.Count());
    }

    // The lambda asks the application's context and not the replay, so it gives the same answers
    // here as before the link was recorded.
    for (const JormLocationInfo* binding : info.attributeBindings) {
        if (linkedLocation(*binding) != binding->location)
            Record::GlBindAttribLocation(dispatch, queries.name, binding->location, binding->name.Data());
    }
    if (!keepsVaryings)
        Record::GlTransformFeedbackVaryings(dispatch, queries.name, program.xfbVaryings.count,
                                            program.xfbVaryings.names, program.xfbVaryings.bufferMode);
}

// Attaches and detaches what the application has since the link.
void JormContextSnapshot::WriteProgramStages(GLuint program, JormProgramInfo& info) const {
    for (JormProgramStage& stage : info.stages) {
        JormShaderInfo* shader = stage.shader;
        if (!shader) continue;
        const bool isAttached = std::exchange(stage.written, false);
        // Part of the link and detached since: detach. Not yet attached in the replay but attached
        // in the application: write and attach. In the other two cases both sides agree and no
        // call is needed.
        if (isAttached && stage.detached) {
            Record::GlDetachShader(dispatch, program, shader->name);
        } else if (!isAttached && !stage.detached) {
            WriteGlShader(*shader);
            Record::GlAttachShader(dispatch, program, shader->name);
        }
        // A deleted one goes right behind the last program that needs it.
        if (++shader->written.attachments == shader->attachCount && shader->deleted)
            WriteShaderDeletion(*shader);
    }
}

// --- Shaders

// The replay's shader gets what the application's has now.
void JormContextSnapshot::WriteGlShader(JormShaderInfo& shader) const {
    const JormCompiledSource* compiled = shader.compiled ? own.shared->GetSource(shader.compiledId) : nullptr;
    WriteCompiledShader(shader, compiled);
    // Done if an earlier call has brought the shader up to date, or if the compiled source is
    // still the current one. Compiled from A and then given B: A is written and compiled above,
    // and B follows below without a compile.
    if (std::exchange(shader.written.current, true) || (compiled && !shader.sourceChanged)) return;
    if (const JormSources& sources = shader.sources; sources.Count() > 0) {
        Record::GlShaderSource(dispatch, shader.name, sources.Count(), sources.Strings(), sources.Lengths());
    } else if (const JormArray<u8>& binary = shader.binary.bytes) {
        Record::GlShaderBinary(dispatch, 1, &shader.name, shader.binary.format, binary.Data(),
                               binary.Count());
    }
    // Only when the compiled source wasn't found. Otherwise WriteCompiledShader has seen to the
    // compile, and one more would take in a source that the application has merely set.
    if (shader.compiled && !compiled) Record::GlCompileShader(dispatch, shader.name);
}

// Makes the shader, and gives it a source for a link. Without one it stays as it is.
void JormContextSnapshot::WriteCompiledShader(JormShaderInfo& shader,
                                              const JormCompiledSource* source) const {
    const bool isNew = !std::exchange(shader.written.creation, true);
    if (isNew) {
        snapshot.RecordCall(UlxLogCall::GlCreateShader, shader.name, [&](UlxLogParameterStream& stream) {
            stream.WriteUInt32(kUlxLogIn, shader.type);
        });
    }
    // A source that was the last one compiled here isn't compiled again, so two programs linked
    // from the same source cost one compile. If the second was linked from another source, the
    // shader is compiled anew between the two links.
    if (source && std::exchange(shader.written.source, source) != source) {
        const JormSources& sources = source->sources;
        Record::GlShaderSource(dispatch, shader.name, sources.Count(), sources.Strings(), sources.Lengths());
        Record::GlCompileShader(dispatch, shader.name);
        // The shader now holds the source of a link, so WriteGlShader has to look at it again even
        // if it was current before.
        shader.written.current = false;
    }
    if (isNew) WriteObjectLabel(GL_SHADER_OBJECT_EXT, shader.name);
}

// A program that still has it attached may be linked from it again.
void JormContextSnapshot::WriteShaderDeletion(JormShaderInfo& shader) const {
    // A deleted shader that no program has created in the replay is left out entirely. The second
    // mark keeps a deletion from being recorded twice, by WriteProgramStages and again by
    // WriteGlShaders.
    if (!shader.written.creation || std::exchange(shader.written.deletion, true)) return;
    WriteGlShader(shader);
    Record::GlDeleteShader(dispatch, shader.name);
}

// Those that no program has brought along, and the deletions that are still due.
void JormContextSnapshot::WriteGlShaders() const {
    for (GLuint name : own.shared->shaders) {
        const JormShadersInfo* versions = own.shared->shaders.GetInfo(name);
        if (!versions) continue;
        for (JormShaderInfo* shader : *versions) {
            if (shader->deleted) {
                WriteShaderDeletion(*shader);
            } else {
                WriteGlShader(*shader);
            }
            // The marks belong to one snapshot. Left standing, they would make the next one skip
            // creations and sources that its own replay needs.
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
    // The location goes in as the result of the call and not as a parameter. It is the recorded
    // number that a replay sets against its own.
    snapshot.RecordCall(call, GLuint(location), [&](UlxLogParameterStream& stream) {
        stream.WriteIdUInt32(kUlxLogIn, program);
        if (call == UlxLogCall::GlGetProgramResourceLocation) stream.WriteUInt32(kUlxLogIn, programInterface);
        stream.WriteString(kUlxLogIn, std::strlen(name), name);
    });
}

void JormContextSnapshot::WriteProgramUniformBlocks(const JormProgramQueries& program) const {
    for (auto block = program.UniformBlocks(); block.Next();) {
        // A location of -1 equals GL_INVALID_INDEX after the cast, and such a block has no index
        // to ask for.
        if (GLuint(block.location) == GL_INVALID_INDEX) continue;
        WriteLocationQuery(UlxLogCall::GlGetUniformBlockIndex, program.name, block.Name(), block.location);
        Record::GlUniformBlockBinding(dispatch, program.name, block.index,
                                      program.BlockAttribute(block.index, GL_UNIFORM_BLOCK_BINDING));
    }
}

void JormContextSnapshot::WriteProgramAttribs(const JormProgramQueries& program) const {
    for (auto attribute = program.Attributes(); attribute.Next();) {
        // Built-in inputs such as gl_VertexID have no location and are left out.
        if (attribute.location != -1)
            WriteLocationQuery(UlxLogCall::GlGetAttribLocation, program.name, attribute.Name(),
                               attribute.location);
    }
}

// Those of the link. False when the application has named others for the next one.
bool JormContextSnapshot::WriteProgramVaryings(GLuint name, const UlxProgram& program) const {
    UlxXFbVaryings linked;
    if (program.Linked()) {
        const TOSC_LINKPROGRAM_RESULT& link = program.Linked()->result->Linked();
        (void)UlxReadDriverData({static_cast<const u8*>(link.driverData), link.driverDataSize}, &linked);
    }
    if (linked.count != 0)
        Record::GlTransformFeedbackVaryings(dispatch, name, linked.count, linked.names, linked.bufferMode);
    const UlxXFbVaryings& next = program.xfbVaryings;
    const auto isSame = [](const char* a, const char* b) { return std::strcmp(a, b) == 0; };
    // Names are compared by content and in order, since the order decides the layout. With a, b at
    // the link and b, a for the next one this is false, and WriteProgramLink sets the new list
    // behind the link.
    return next.bufferMode == linked.bufferMode &&
           std::ranges::equal(std::span(linked.names, linked.count), std::span(next.names, next.count),
                              isSame);
}

// --- Uniforms

void JormContextSnapshot::WriteProgramUniforms(const JormProgramQueries& program) const {
    // The glUniform calls act on the program in use. It is put in use at the first uniform with a
    // location, and stays so until WriteGlPrograms undoes it.
    bool inUse = false;
    for (auto uniform = program.Uniforms(); uniform.Next();) {
        // Members of uniform blocks have no location, as their values lie in buffers.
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
    // glGetUniform gives one element per call, while the set call takes the whole array. A vec3[4]
    // at location 7 has 12 values: element 2 is read from location 9 into values[6], and then one
    // GlUniform3fv at 7 with a count of 4 is recorded.
    const auto write = [&]<class Value, class... Transpose>(void (UlxContext::*get)(GLuint, GLint, Value*),
                                                            auto* set, Transpose... transpose) {
        const JormArray<Value> values(i64(size) * shape.Values());
        if (!values) return;
        for (GLint element = 0; element < size; ++element)
            (context->*get)(program, location + element, &values[element * shape.Values()]);
        set(dispatch, location, size, transpose..., values.Data());
    };
    if (shape.IsMatrix()) {
        // Both dimensions start at 2, hence the offsets: a mat4x3 has 4 vectors of 3 components
        // and takes entry [2][1]. glGetUniform returns one column after another, so nothing is
        // transposed.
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
