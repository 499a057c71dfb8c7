/*
 * Answers GL's questions about a linked program: its uniforms, blocks, inputs, outputs and
 * captured outputs. Describe looks a resource up by interface and index and fills a Resource, from
 * which PropertyOf or Report takes the answer; a search by name gives back the index that Describe
 * accepts. The older commands translate their property names and then go the same way. The queries
 * hold the namespace lock of the share group, under which new links are put in place, for as long
 * as they read linkedProgram. They call one another while holding it, so the lock has to let its
 * holder in again.
 */
#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxcopytext.h"

// What GL tells about the resources of a linked program.

namespace {

// The enumerants of two stages are missing in the headers of OpenGL ES.
constexpr GLenum kBlockReferencedByGeometry = 0x8A45;
constexpr GLenum kBlockReferencedByTessControl = 0x84F0;
constexpr GLenum kBlockReferencedByTessEvaluation = 0x84F1;

// All properties of a resource. The initial values are those of resources that lack the property.
struct Resource {
    const char* name = nullptr;
    // Report takes 0 to mean that there is no such resource. Blocks keep 0 too, but don't go
    // through Report.
    GLenum type = 0;
    u32 arraySize = 0;
    // 0 would be a valid offset or index, so -1 marks the absence of one.
    i32 offset = -1;
    i32 blockIndex = -1;
    i32 arrayStride = -1;
    i32 matrixStride = -1;
    bool rowMajor = false;
    i32 atomicCounterBuffer = -1;
    i32 binding = -1;
    u32 dataSize = 0;
    u32 variableCount = 0;
    UlxHwShaderMask stages = {};
    bool perPatch = false;
    u32 topLevelArraySize = 0;
    u32 topLevelArrayStride = 0;
    i32 location = -1;
};

// GL counts the terminating null in its lengths: "color" gives 6 and an empty name 1. Null, for a
// resource without a name, gives 0.
u32 LengthOf(const char* name) {
    return name ? u32(std::strlen(name)) + 1 : 0;
}

u32 MaxLengthOf(const UlxXFbVaryings& varyings) {
    u32 length = 0;
    for (const char* name : std::span(varyings.names, varyings.count))
        length = std::max(length, LengthOf(name));
    return length;
}

// The place in a table, -1 for null.
template <class T>
i32 IndexIn(const UlxSymbolTable<T>& table, const T* entry) {
    // The entry has to lie in this very table, as its place is the distance from the first one:
    // the third entry gives 2.
    return entry ? i32(entry - table.entries) : -1;
}

// Inputs and outputs are numbered by activeIndex, which may differ from their place in the table.
// If three entries have 0, -1 and 1 there, index 1 finds the third.
template <class T>
const T* FindActive(const UlxSymbolTable<T>& table, u32 index) {
    for (const T& symbol : table) {
        if (symbol.activeIndex == i32(index)) return &symbol;
    }
    return nullptr;
}

// The driver sets these uniforms itself, so that GL shows no location of them.
bool IsBuiltIn(std::string_view name) {
    return name.starts_with("gl_");
}

// Joins the common part of the symbol with that of its kind: uniform, atomic counter, sampler or
// image. The kinds are tried in turn and the image is taken without a test, so an active uniform
// has to be one of the four.
Resource DescribeUniform(const UlxProgramResult& result, const UlxActiveUniform& active) {
    const UlxSymbol& symbol = *active.symbol;
    // Members of a block are reached through its buffer and have no location.
    bool hasLocation = active.blockIndex < 0 && !IsBuiltIn(symbol.name);
    // An arraySize of 0 is reported as 1, which is GL's size for a plain variable.
    Resource resource = {.name = symbol.FullName(),
                         .type = symbol.type,
                         .arraySize = std::max(symbol.arraySize, 1u),
                         .blockIndex = active.blockIndex,
                         .location = hasLocation ? symbol.location : -1};
    if (const UlxUniformSymbol* uniform = active.Uniform()) {
        resource.stages = uniform->used;
        // Outside a block there is no layout in a buffer, so offset and strides keep their -1.
        if (active.blockIndex < 0) return resource;
        // The offsets are kept by shader, and the first one that stores the uniform supplies the
        // answer. When none does, the offset stays -1.
        if (uniform->stored.Any()) resource.offset = i32(uniform->offsets[uniform->stored.First()]);
        resource.arrayStride = i32(uniform->arrayStride);
        resource.matrixStride = i32(uniform->matrixStride);
        resource.rowMajor = uniform->rowMajor;
    } else if (const UlxAtomicCounterSymbol* counter = active.AtomicCounter()) {
        // An atomic counter takes 4 bytes, so an array of them has that stride and a single one
        // has 0. With an offset of 8, element 2 of an array lies at 8 + 2 * 4 = 16.
        constexpr i32 kCounterSize = 4;
        resource.stages = counter->stages;
        resource.offset = i32(counter->offset);
        resource.arrayStride = counter->arraySize ? kCounterSize : 0;
        resource.matrixStride = 0;
        // The binding picks the entry in buffers, but GL wants the index of the buffer, which that
        // entry holds. DescribeCounterBuffer goes the opposite way.
        resource.atomicCounterBuffer = i32(result.symbols.atomicCounters.buffers[counter->binding].index);
    } else if (const UlxSamplerSymbol* sampler = active.Sampler()) {
        resource.stages = sampler->stages;
    } else {
        resource.stages = active.Image()->stages;
    }
    return resource;
}

// The binding is passed in because it's read from the tables of the linked program, not from the
// symbols of the block.
Resource DescribeBlock(const UlxUniformBlockSymbolTable& block, u32 binding) {
    return {.name = block.name,
            .binding = i32(binding),
            .dataSize = block.dataSize,
            .variableCount = block.activeCount,
            .stages = block.used};
}

// Buffers are stored by binding but asked for by index. If index 1 belongs to binding 3,
// buffers[3] is described; a negative binding means that there is no such buffer. Counter buffers
// have no name, so their name length comes out as 0.
Resource DescribeCounterBuffer(const UlxProgramResult& result, u32 index) {
    i32 binding = result.GetAtomicCounterBufferBindingFromBufferIndex(index);
    if (binding < 0) return {};
    const UlxAtomicCounterTable::Buffer& buffer = result.symbols.atomicCounters.buffers[binding];
    return {.binding = binding,
            .dataSize = buffer.dataSize,
            .variableCount = buffer.counterCount,
            .stages = buffer.stages};
}

// An input or output of a program, which belongs to the shader at that end.
template <class T>
Resource DescribeVariable(const T* symbol, UlxCompiledHwShaderType shader) {
    if (!symbol) return {};
    Resource resource = {.name = symbol->FullName(),
                         .type = symbol->type,
                         .arraySize = std::max(symbol->arraySize, 1u),
                         .perPatch = symbol->perPatch,
                         .location = symbol->location};
    resource.stages.Add(shader);
    return resource;
}

// variable.blockIndex matches the `index` of a block, not its place in the table, but GL is told
// the place. With blocks of index 4 and 7, in this order, a variable of block 7 reports 1; without
// a matching block it reports -1. The array size is passed on without a minimum of 1, since GL
// uses 0 for an array sized at run time.
Resource DescribeBufferVariable(const UlxProgramResult& result, const UlxBufferVariableSymbol& variable) {
    const UlxSymbolTable<UlxBufferBlockSymbol>& blocks = result.symbols.storageBlocks;
    const UlxBufferBlockSymbol* block = std::find_if(
        blocks.begin(), blocks.end(),
        [&](const UlxBufferBlockSymbol& candidate) { return candidate.index == variable.blockIndex; });
    return {.name = variable.name,
            .type = variable.type,
            .arraySize = variable.arraySize,
            .offset = i32(variable.offset),
            .blockIndex = block == blocks.end() ? -1 : IndexIn(blocks, block),
            .arrayStride = i32(variable.arrayStride),
            .matrixStride = i32(variable.matrixStride),
            .rowMajor = variable.rowMajor,
            .stages = variable.stages,
            .topLevelArraySize = variable.topLevelArraySize,
            .topLevelArrayStride = variable.topLevelArrayStride};
}

// Goes through all buffer variables and matches them by the `index` of the block, as
// DescribeBufferVariable does. An entry counts once, whatever its array size.
u32 CountBufferVariables(const UlxProgramResult& result, const UlxBufferBlockSymbol& block) {
    const UlxSymbolTable<UlxBufferVariableSymbol>& variables = result.symbols.bufferVariables;
    return u32(std::count_if(
        variables.begin(), variables.end(),
        [&](const UlxBufferVariableSymbol& variable) { return variable.blockIndex == block.index; }));
}

// The program has to be linked. Returns initial values only when there is no such resource.
Resource Describe(const UlxProgram& program, GLenum interface, u32 index) {
    const UlxLinkedProgram& linked = *program.Linked();
    const UlxProgramResult& result = *linked.result;
    const UlxSymbolInfo& symbols = result.symbols;
    switch (interface) {
        case GL_UNIFORM:
            // A break, here and below, leads to the initial values at the end. The index is a
            // place in activeUniforms, which holds the uniforms of all blocks and kinds together.
            if (index >= result.activeUniforms.count) break;
            return DescribeUniform(result, result.activeUniforms[index]);
        case GL_UNIFORM_BLOCK:
            if (index >= symbols.uniformBlocks.count) break;
            return DescribeBlock(symbols.uniformBlocks[index], linked.tables->uniformBlockBindings[index]);
        case GL_ATOMIC_COUNTER_BUFFER:
            return DescribeCounterBuffer(result, index);
        case GL_PROGRAM_INPUT:
            return DescribeVariable(FindActive(symbols.inputs, index), result.FirstHwShader());
        case GL_PROGRAM_OUTPUT:
            return DescribeVariable(FindActive(symbols.outputs, index), result.LastHwShader());
        case GL_BUFFER_VARIABLE:
            if (index >= symbols.bufferVariables.count) break;
            return DescribeBufferVariable(result, symbols.bufferVariables[index]);
        case GL_SHADER_STORAGE_BLOCK: {
            if (index >= symbols.storageBlocks.count) break;
            const UlxBufferBlockSymbol& block = symbols.storageBlocks[index];
            return {.name = block.name,
                    .binding = i32(block.binding),
                    .dataSize = block.dataSize,
                    .variableCount = CountBufferVariables(result, block),
                    .stages = block.stages};
        }
        // The name comes from the program's list; type and size come from the linked result, where
        // that name is looked up.
        case GL_TRANSFORM_FEEDBACK_VARYING: {
            if (index >= program.xfbVaryings.count) break;
            const char* name = program.xfbVaryings.names[index];
            UlxCapturedOutput output = result.FindCapturedOutput(name);
            return {.name = name, .type = output.type, .arraySize = output.arraySize};
        }
    }
    return {};
}

// Reads one field as the integer that GL returns, with flags as 0 or 1. The property isn't checked
// against the interface: a location asked of a block just gives the initial -1.
i32 PropertyOf(const Resource& resource, GLenum property) {
    // GL asks by shader stage, while the mask is kept by hw shader type, so the stage is converted
    // first.
    auto usedBy = [&](UlxShaderStage stage) { return resource.stages.Has(UlxHwShaderTypeOf(stage)); };
    switch (property) {
        case GL_NAME_LENGTH:
            return i32(LengthOf(resource.name));
        case GL_TYPE:
            return i32(resource.type);
        case GL_ARRAY_SIZE:
            return i32(resource.arraySize);
        case GL_OFFSET:
            return resource.offset;
        case GL_BLOCK_INDEX:
            return resource.blockIndex;
        case GL_ARRAY_STRIDE:
            return resource.arrayStride;
        case GL_MATRIX_STRIDE:
            return resource.matrixStride;
        case GL_IS_ROW_MAJOR:
            return resource.rowMajor;
        case GL_ATOMIC_COUNTER_BUFFER_INDEX:
            return resource.atomicCounterBuffer;
        case GL_BUFFER_BINDING:
            return resource.binding;
        case GL_BUFFER_DATA_SIZE:
            return i32(resource.dataSize);
        case GL_NUM_ACTIVE_VARIABLES:
            return i32(resource.variableCount);
        case GL_IS_PER_PATCH:
            return resource.perPatch;
        case GL_TOP_LEVEL_ARRAY_SIZE:
            return i32(resource.topLevelArraySize);
        case GL_TOP_LEVEL_ARRAY_STRIDE:
            return i32(resource.topLevelArrayStride);
        case GL_LOCATION:
            return resource.location;
        case GL_REFERENCED_BY_VERTEX_SHADER:
            return usedBy(UlxShaderStage::Vertex);
        case GL_REFERENCED_BY_TESS_CONTROL_SHADER:
            return usedBy(UlxShaderStage::TessControl);
        case GL_REFERENCED_BY_TESS_EVALUATION_SHADER:
            return usedBy(UlxShaderStage::TessEvaluation);
        case GL_REFERENCED_BY_GEOMETRY_SHADER:
            return usedBy(UlxShaderStage::Geometry);
        case GL_REFERENCED_BY_FRAGMENT_SHADER:
            return usedBy(UlxShaderStage::Fragment);
        case GL_REFERENCED_BY_COMPUTE_SHADER:
            return usedBy(UlxShaderStage::Compute);
        // GL_ACTIVE_VARIABLES ends here as well: its answer is a list, which
        // GetProgramResourceActiveVariables gives.
        default:
            return 0;
    }
}

// The answer of the commands that tell name, size and type at once. Size and type stay as they are when there
// is no such thing.
void Report(const Resource& resource, i32 bufSize, i32* length, i32* size, GLenum* type, char* name) {
    UlxCopyText(resource.name, bufSize, length, name);
    // A vec3 array of 4 gives size 4 and type GL_FLOAT_VEC3. The caller may pass null for either.
    if (size && resource.type) *size = i32(resource.arraySize);
    if (type && resource.type) *type = resource.type;
}

// The older commands have names of their own for the same properties.
struct OldName {
    GLenum old;
    GLenum property;
};

constexpr OldName kUniformProperties[] = {
    {GL_UNIFORM_TYPE, GL_TYPE},
    {GL_UNIFORM_SIZE, GL_ARRAY_SIZE},
    {GL_UNIFORM_NAME_LENGTH, GL_NAME_LENGTH},
    {GL_UNIFORM_BLOCK_INDEX, GL_BLOCK_INDEX},
    {GL_UNIFORM_OFFSET, GL_OFFSET},
    {GL_UNIFORM_ARRAY_STRIDE, GL_ARRAY_STRIDE},
    {GL_UNIFORM_MATRIX_STRIDE, GL_MATRIX_STRIDE},
    {GL_UNIFORM_IS_ROW_MAJOR, GL_IS_ROW_MAJOR},
};

// The entry for GL_ACTIVE_VARIABLES stands for a list and is split off in GetActiveUniformBlock.
// The others are single values that PropertyOf knows.
constexpr OldName kUniformBlockProperties[] = {
    {GL_UNIFORM_BLOCK_BINDING, GL_BUFFER_BINDING},
    {GL_UNIFORM_BLOCK_DATA_SIZE, GL_BUFFER_DATA_SIZE},
    {GL_UNIFORM_BLOCK_NAME_LENGTH, GL_NAME_LENGTH},
    {GL_UNIFORM_BLOCK_ACTIVE_UNIFORMS, GL_NUM_ACTIVE_VARIABLES},
    {GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES, GL_ACTIVE_VARIABLES},
    {GL_UNIFORM_BLOCK_REFERENCED_BY_VERTEX_SHADER, GL_REFERENCED_BY_VERTEX_SHADER},
    {kBlockReferencedByGeometry, GL_REFERENCED_BY_GEOMETRY_SHADER},
    {GL_UNIFORM_BLOCK_REFERENCED_BY_FRAGMENT_SHADER, GL_REFERENCED_BY_FRAGMENT_SHADER},
    {kBlockReferencedByTessControl, GL_REFERENCED_BY_TESS_CONTROL_SHADER},
    {kBlockReferencedByTessEvaluation, GL_REFERENCED_BY_TESS_EVALUATION_SHADER},
};

// 0: there is no such property.
GLenum TranslateProperty(std::span<const OldName> names, GLenum old) {
    for (const OldName& name : names) {
        if (name.old == old) return name.property;
    }
    return 0;
}

}  // namespace

// Without a link the initial values are returned, such as 0 for GL_TYPE and -1 for GL_OFFSET. The
// lock spans both the check and the read, so that Conclude can't change linkedProgram in between.
i32 UlxProgram::GetProgramResource(UlxContext* context, GLenum interface, u32 index, GLenum property) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    return PropertyOf(IsLinked(context) ? Describe(*this, interface, index) : Resource(), property);
}

void UlxProgram::GetProgramResourceName(UlxContext* context, GLenum interface, u32 index, i32 bufSize,
                                        i32* length, char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    // Describe hands over only a pointer to the name, so the text is copied before the lock is let
    // go.
    UlxCopyText(IsLinked(context) ? Describe(*this, interface, index).name : nullptr, bufSize, length, name);
}

// Lists the members of a block or counter buffer by the index they have in their own interface.
// Returns how many were written, not how many there are: with max 2 and five members it returns 2.
u32 UlxProgram::GetProgramResourceActiveVariables(UlxContext* context, GLenum interface, u32 index, u32 max,
                                                  i32* variables) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    if (!IsLinked(context)) return 0;
    const UlxSymbolInfo& symbols = linkedProgram->result->symbols;
    u32 count = 0;
    auto add = [&](i32 variable) {
        if (count < max) variables[count++] = variable;
    };
    if (interface == GL_UNIFORM_BLOCK && index < symbols.uniformBlocks.count) {
        for (const UlxUniformSymbol& uniform : symbols.uniformBlocks[index]) {
            if (uniform.activeIndex >= 0) add(uniform.activeIndex);
        }
    } else if (interface == GL_ATOMIC_COUNTER_BUFFER) {
        // The counters of all buffers lie in one table, so each is matched through the index of
        // its buffer.
        for (const UlxAtomicCounterSymbol& counter : symbols.atomicCounters) {
            bool here = symbols.atomicCounters.buffers[counter.binding].index == index;
            if (here && counter.activeIndex >= 0) add(counter.activeIndex);
        }
    } else if (interface == GL_SHADER_STORAGE_BLOCK && index < symbols.storageBlocks.count) {
        for (const UlxBufferVariableSymbol& variable : symbols.bufferVariables) {
            if (variable.blockIndex == symbols.storageBlocks[index].index) {
                // The index of a buffer variable is its place in the table, as Describe takes it.
                add(IndexIn(symbols.bufferVariables, &variable));
            }
        }
    }
    return count;
}

// The counterpart of Describe: what this returns has to be what Describe takes as the index. So
// inputs and outputs give their activeIndex, and the other tables the place of the entry. A name
// that isn't found gives -1, which as u32 is 0xFFFFFFFF, the value of GL_INVALID_INDEX. Atomic
// counter buffers have no names and therefore no case here.
u32 UlxProgram::GetProgramResourceIndex(UlxContext* context, GLenum interface, const char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    if (!name || !IsLinked(context)) return GL_INVALID_INDEX;
    const UlxProgramResult& result = *linkedProgram->result;
    const UlxSymbolInfo& symbols = result.symbols;
    auto activeIndex = [](const UlxSymbol* symbol) { return symbol ? symbol->activeIndex : -1; };
    switch (interface) {
        case GL_UNIFORM:
            return u32(IndexIn(result.activeUniforms, result.activeUniforms.Find(name)));
        case GL_UNIFORM_BLOCK:
            return u32(IndexIn(symbols.uniformBlocks, symbols.uniformBlocks.Find(name)));
        case GL_PROGRAM_INPUT:
            return u32(activeIndex(symbols.inputs.Find(name)));
        case GL_PROGRAM_OUTPUT:
            return u32(activeIndex(symbols.outputs.Find(name)));
        case GL_BUFFER_VARIABLE:
            return u32(IndexIn(symbols.bufferVariables, symbols.bufferVariables.Find(name)));
        case GL_SHADER_STORAGE_BLOCK:
            return u32(IndexIn(symbols.storageBlocks, symbols.storageBlocks.Find(name)));
        case GL_TRANSFORM_FEEDBACK_VARYING:
            for (u32 i = 0; i < xfbVaryings.count; ++i) {
                if (!std::strcmp(xfbVaryings.names[i], name)) return i;
            }
    }
    return GL_INVALID_INDEX;
}

// Inputs and outputs carry the location in their symbol. Uniforms go through FindUniformLocation,
// which takes the lock once more and turns down the driver's own names. Other interfaces give -1,
// as does an input or output that isn't found.
i32 UlxProgram::GetProgramResourceLocation(UlxContext* context, GLenum interface, const char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    if (!name || !IsLinked(context)) return -1;
    auto location = [](const UlxSymbol* symbol) { return symbol ? symbol->location : -1; };
    switch (interface) {
        case GL_UNIFORM:
            return FindUniformLocation(context, name);
        case GL_PROGRAM_INPUT:
            return location(linkedProgram->result->symbols.inputs.Find(name));
        case GL_PROGRAM_OUTPUT:
            return location(linkedProgram->result->symbols.outputs.Find(name));
        default:
            return -1;
    }
}

// Gathers three figures for the interface, then picks the one asked for. An interface without a
// case leaves them all at 0.
i32 UlxProgram::GetProgramInterface(UlxContext* context, GLenum interface, GLenum property) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    if (!IsLinked(context)) return 0;
    const UlxProgramResult& result = *linkedProgram->result;
    const UlxSymbolInfo& symbols = result.symbols;
    // A figure left out of the braces below gets its initial 0: {5, 12} means 5 resources, a
    // maxNameLength of 12 and a maxVariables of 0.
    struct {
        u32 resources = 0;
        u32 maxNameLength = 0;
        u32 maxVariables = 0;
    } answer;
    switch (interface) {
        case GL_UNIFORM:
            answer = {result.activeUniforms.count, result.activeUniforms.maxNameLength};
            break;
        case GL_UNIFORM_BLOCK:
            answer = {symbols.uniformBlocks.count, symbols.uniformBlocks.maxNameLength};
            // The largest block decides: with 3, 7 and 2 active uniforms the answer is 7.
            for (const UlxUniformBlockSymbolTable& block : symbols.uniformBlocks) {
                answer.maxVariables = std::max(answer.maxVariables, block.activeCount);
            }
            break;
        case GL_ATOMIC_COUNTER_BUFFER:
            answer = {symbols.atomicCounters.bufferCount, 0, symbols.atomicCounters.maxCountersOfBuffer};
            break;
        case GL_PROGRAM_INPUT:
            // activeCount, because inputs and outputs are numbered by activeIndex and the table
            // may hold inactive ones.
            answer = {symbols.inputs.activeCount, symbols.inputs.maxNameLength};
            break;
        case GL_PROGRAM_OUTPUT:
            answer = {symbols.outputs.activeCount, symbols.outputs.maxNameLength};
            break;
        case GL_BUFFER_VARIABLE:
            answer = {symbols.bufferVariables.count, symbols.bufferVariables.maxNameLength};
            break;
        case GL_SHADER_STORAGE_BLOCK:
            answer = {symbols.storageBlocks.count, symbols.storageBlocks.maxNameLength};
            for (const UlxBufferBlockSymbol& block : symbols.storageBlocks) {
                answer.maxVariables = std::max(answer.maxVariables, CountBufferVariables(result, block));
            }
            break;
        case GL_TRANSFORM_FEEDBACK_VARYING:
            answer.resources = xfbVaryings.count;
            answer.maxNameLength = MaxLengthOf(xfbVaryings);
            break;
    }
    switch (property) {
        case GL_ACTIVE_RESOURCES:
            return i32(answer.resources);
        case GL_MAX_NAME_LENGTH:
            return i32(answer.maxNameLength);
        case GL_MAX_NUM_ACTIVE_VARIABLES:
            return i32(answer.maxVariables);
        default:
            return 0;
    }
}

// ---- The older commands ----

void UlxProgram::GetActiveAttrib(UlxContext* context, u32 index, i32 bufSize, i32* length, i32* size,
                                 GLenum* type, char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    // The inputs are attributes only when the program has a vertex shader. In a separable program
    // that begins with a later stage they come from another program, so nothing is reported for
    // them.
    bool hasAttributes =
        IsLinked(context) && linkedProgram->result->Contains(UlxCompiledHwShaderType::Vertex);
    Report(hasAttributes ? Describe(*this, GL_PROGRAM_INPUT, index) : Resource(), bufSize, length, size, type,
           name);
}

// Samplers, images and atomic counters show up here along with plain uniforms, as activeUniforms
// holds them all.
void UlxProgram::GetActiveUniform(UlxContext* context, u32 index, i32 bufSize, i32* length, i32* size,
                                  GLenum* type, char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    Report(IsLinked(context) ? Describe(*this, GL_UNIFORM, index) : Resource(), bufSize, length, size, type,
           name);
}

void UlxProgram::XFbGetVaryingInfo(UlxContext* context, u32 index, i32 bufSize, i32* length, i32* size,
                                   GLenum* type, char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    Report(IsLinked(context) ? Describe(*this, GL_TRANSFORM_FEEDBACK_VARYING, index) : Resource(), bufSize,
           length, size, type, name);
}

// Writes nothing for an unknown property or without a link. An index out of range gets the initial
// value of the property at its place in values, and the remaining ones are still answered.
void UlxProgram::GetActiveUniforms(UlxContext* context, i32 count, const u32* indices, GLenum property,
                                   i32* values) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    GLenum translated = TranslateProperty(kUniformProperties, property);
    if (!translated || !IsLinked(context)) return;
    for (i32 i = 0; i < count; ++i)
        values[i] = PropertyOf(Describe(*this, GL_UNIFORM, indices[i]), translated);
}

bool UlxProgram::IsUniformBlockProperty(GLenum property) {
    return TranslateProperty(kUniformBlockProperties, property) != 0;
}

// The list goes out with a limit of ~0u, so values needs room for all active uniforms of the
// block; other properties write one value. Without a link the list leaves values alone, while a
// single property gives 0. An unknown property writes nothing.
void UlxProgram::GetActiveUniformBlock(UlxContext* context, u32 index, GLenum property, i32* values) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    GLenum translated = TranslateProperty(kUniformBlockProperties, property);
    if (translated == GL_ACTIVE_VARIABLES) {
        GetProgramResourceActiveVariables(context, GL_UNIFORM_BLOCK, index, ~0u, values);
    } else if (translated) {
        *values = IsLinked(context) ? GetProgramResource(context, GL_UNIFORM_BLOCK, index, translated) : 0;
    }
}

// A name that isn't found gets GL_INVALID_INDEX and the rest go on. Without a link, indices stays
// as it was.
void UlxProgram::UniformIndices(UlxContext* context, i32 count, const char* const* names, u32* indices) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    if (!IsLinked(context)) return;
    for (i32 i = 0; i < count; ++i) indices[i] = GetProgramResourceIndex(context, GL_UNIFORM, names[i]);
}

i32 UlxProgram::FindAttributeLocation(UlxContext* context, const char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    return IsLinked(context) ? linkedProgram->result->FindAttributeLocation(name) : -1;
}

// Names with gl_ are refused before the lookup, in step with DescribeUniform, which shows their
// location as -1.
i32 UlxProgram::FindUniformLocation(UlxContext* context, const char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    return IsLinked(context) && !IsBuiltIn(name) ? linkedProgram->result->FindUniformLocation(name) : -1;
}

i32 UlxProgram::FragmentColorLocation(UlxContext* context, const char* name) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    return IsLinked(context) ? linkedProgram->result->FragmentColorLocation(name) : -1;
}

// Answers in two parts. The first switch works without a link, since it reads the program's own
// varyings or calls GetProgramInterface, which checks for a link itself and gives 0. The second
// switch reads linkedProgram and so comes after the check.
i32 UlxProgram::GetLinkedParameter(UlxContext* context, GLenum parameter) {
    const UlxNamespaceLock noNewLink(*context->shareGroup->programs);
    bool isLinked = IsLinked(context);
    switch (parameter) {
        // What the next link is to capture, whether there was one or not.
        case GL_TRANSFORM_FEEDBACK_BUFFER_MODE:
            return i32(xfbVaryings.bufferMode);
        case GL_TRANSFORM_FEEDBACK_VARYINGS:
            return i32(xfbVaryings.count);
        case GL_TRANSFORM_FEEDBACK_VARYING_MAX_LENGTH:
            return i32(MaxLengthOf(xfbVaryings));

        case GL_ACTIVE_UNIFORMS:
            return GetProgramInterface(context, GL_UNIFORM, GL_ACTIVE_RESOURCES);
        case GL_ACTIVE_UNIFORM_MAX_LENGTH:
            return GetProgramInterface(context, GL_UNIFORM, GL_MAX_NAME_LENGTH);
        case GL_ACTIVE_UNIFORM_BLOCKS:
            return GetProgramInterface(context, GL_UNIFORM_BLOCK, GL_ACTIVE_RESOURCES);
        case GL_ACTIVE_UNIFORM_BLOCK_MAX_NAME_LENGTH:
            return GetProgramInterface(context, GL_UNIFORM_BLOCK, GL_MAX_NAME_LENGTH);
        case GL_ACTIVE_ATOMIC_COUNTER_BUFFERS:
            return GetProgramInterface(context, GL_ATOMIC_COUNTER_BUFFER, GL_ACTIVE_RESOURCES);
    }
    if (!isLinked) return 0;
    const UlxProgramResult& result = *linkedProgram->result;
    // The same rule as in GetActiveAttrib, so that the count agrees with what that command
    // reports.
    bool hasAttributes = result.Contains(UlxCompiledHwShaderType::Vertex);
    switch (parameter) {
        case GL_ACTIVE_ATTRIBUTES:
            return hasAttributes ? i32(result.symbols.inputs.activeCount) : 0;
        case GL_ACTIVE_ATTRIBUTE_MAX_LENGTH:
            return hasAttributes ? i32(result.symbols.inputs.maxNameLength) : 0;
        case GL_TESS_CONTROL_OUTPUT_VERTICES:
            return i32(result.TessNumOutputVertices());
        case GL_TESS_GEN_MODE:
            return i32(result.TessGenMode());
        case GL_TESS_GEN_SPACING:
            return i32(result.TessGenSpacing());
        case GL_TESS_GEN_VERTEX_ORDER:
            return i32(result.TessGenVertexOrder());
        case GL_TESS_GEN_POINT_MODE:
            return result.TessGenPointMode();
        case GL_GEOMETRY_VERTICES_OUT:
            return i32(result.GsMaxOutputVertices());
        case GL_GEOMETRY_INPUT_TYPE:
            return i32(result.GsInputPrimType());
        case GL_GEOMETRY_OUTPUT_TYPE:
            return i32(result.GsOutputPrimType());
        case GL_GEOMETRY_SHADER_INVOCATIONS:
            return i32(result.GsInstanceCount());
        default:
            return 0;
    }
}
