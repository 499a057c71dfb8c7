/*
 * Sets and reads the uniforms of a link. A setter finds the symbol by its location, limits the
 * count to what is left of the array and writes to the copy of each hardware shader that stores
 * the uniform, converting where that shader wants floats. While writing it notes whether any bits
 * changed, and NoteUniformSet uses this to decide whether the context's draws and dispatches need
 * the buffers again. The shadow copy belongs to the link and not to a context, which is why the
 * last context to set a uniform is remembered.
 */
#include <algorithm>
#include <bit>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxstateconversion.h"
#include "ulx/program/ulxlinkedprogram.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxunorderedwrites.h"

// The values live in the shadow copy of the default block, once for each hardware shader that uses them, in
// the form in which that shader wants them.

namespace {

// Offsets are in bytes: a shader's part at 256 and a uniform at 32 in it give byte 288 of the
// shadow copy.
u32* ValuesOf(const UlxCBufferDescriptor& cbuffer, const UlxUniformSymbol& uniform,
              UlxCompiledHwShaderType type) {
    return reinterpret_cast<u32*>(cbuffer.shadow + cbuffer.offsets[type] + uniform.offsets[type]);
}

// Calls visit(type, values, elements) for each copy of a uniform. A shader may store less of an array than
// others.
template <class Visit>
void ForEachCopy(const UlxCBufferDescriptor& cbuffer, const UlxUniformSymbol* uniform, u32 count,
                 const Visit& visit) {
    for (u32 stored : UlxSetBits(uniform->stored.bits)) {
        auto type = UlxCompiledHwShaderType(stored);
        u32 elements = count;
        // The elements of an array are neighbours in the symbol table and share one name pointer.
        // The count shrinks until its last element is one that this shader stores: of 4 elements,
        // a shader that stores 2 gets 2. One element needs no test, as `stored` has this type
        // already. The count must have been clamped before, or the lookup could leave the table.
        while (elements > 1) {
            const UlxUniformSymbol& last = uniform[elements - 1];
            if (last.name == uniform->name && last.stored.Has(type)) break;
            --elements;
        }
        visit(type, ValuesOf(cbuffer, *uniform, type), elements);
    }
}

// All that store values return whether one changed.

using FourWords [[gnu::vector_size(16)]] = u32;

// What an application does most: one vec4, as it is.
bool StoreVec4(const UlxCBufferDescriptor& cbuffer, const UlxUniformSymbol& uniform, const void* from) {
    // Going through memcpy, neither the application's data nor the shadow copy has to be aligned
    // to 16 bytes as the vector type is.
    FourWords values, earlier, difference = {};
    std::memcpy(&values, from, sizeof values);
    for (u32 stored : UlxSetBits(uniform.stored.bits)) {
        u32* to = ValuesOf(cbuffer, uniform, UlxCompiledHwShaderType(stored));
        // The old value is read before it is overwritten. Bits are compared, not numbers, so -0.0
        // over 0.0 counts as a change.
        std::memcpy(&earlier, to, sizeof earlier);
        std::memcpy(to, &values, sizeof values);
        difference |= values ^ earlier;
    }
    return (difference[0] | difference[1] | difference[2] | difference[3]) != 0;
}

bool Copy(u32* to, const u32* from, u32 count) {
    u32 difference = 0;
    for (u32 i = 0; i < count; ++i) {
        difference |= to[i] ^ from[i];
        to[i] = from[i];
    }
    return difference != 0;
}

// The source has its rows one after the other, the destination its columns. For 2 columns of 3
// rows the source words are taken in the order 0, 2, 4, 1, 3, 5.
bool CopyTransposed(u32* to, const u32* from, u32 count, const UlxTypeShape& matrix) {
    u32 difference = 0;
    for (u32 i = 0; i < count; ++i, from += matrix.Values()) {
        for (u32 column = 0; column < matrix.vectors; ++column) {
            for (u32 row = 0; row < matrix.components; ++row, ++to) {
                u32 value = from[row * matrix.vectors + column];
                difference |= *to ^ value;
                *to = value;
            }
        }
    }
    return difference != 0;
}

// Only the truth of a value matters, so 7 over a stored 1 is no change. With `trueValue` 1, {7, 0}
// over {0, 0} is stored as {1, 0}.
bool SetUniformStateBoolean(u32* to, const u32* from, u32 count, u32 trueValue) {
    bool changed = false;
    for (u32 i = 0; i < count; ++i) {
        if ((from[i] != 0) == (to[i] != 0)) continue;
        to[i] = from[i] ? trueValue : 0;
        changed = true;
    }
    return changed;
}

// The type decides how the bits are read: 0xFFFFFFFF becomes -1.0 as i32, but 4294967296.0 as u32.
// The old values aren't compared; the result always says changed.
template <class Integer>
bool StoreAsFloat(u32* to, const u32* from, u32 count) {
    for (u32 i = 0; i < count; ++i) to[i] = std::bit_cast<u32>(float(Integer(from[i])));
    return true;
}

}  // namespace

// If one context sets 1 and another then sets 1 again, no bits differ, yet the second is marked
// dirty because the first was the last to set a uniform.
void UlxLinkedProgram::NoteUniformSet(UlxContext* context, bool changed) {
    // A value that is there already may be new to this context's draws.
    if (!changed && uniformsSetBy == context) return;
    uniformsSetBy = context;
    context->api.gfxDirtyBits |= UlxGfxDirty::kUniformBuffers;
    context->api.computeDirtyBits |= UlxComputeDirty::kUniformBuffers;
}

// Callers dereference `tables->uniforms` without a test of their own and rely on null from here
// when it is missing.
const UlxUniformSymbol* UlxLinkedProgram::FindUniform(i32 location) const {
    if (!tables->uniforms) return nullptr;
    const UlxUniformBlockSymbolTable& uniforms = result->symbols.uniforms;
    // The cast turns negative locations into huge ones, so -1 fails this test as well.
    if (u32(location) >= uniforms.count) return nullptr;
    const UlxUniformSymbol* uniform = &uniforms[u32(location)];
    return uniform->name ? uniform : nullptr;
}

u32 UlxLinkedProgram::ClampCount(u32 count, const UlxSymbol& symbol) {
    // A location may point into the middle of an array: element 5 of 8 leaves 3, so a count of 10
    // becomes 3. Anything that isn't an array takes one.
    u32 elements = symbol.arraySize ? symbol.arraySize - symbol.elementIndex : 1;
    if (count <= elements) return count;
    if (UlxDebugOn(kUlxDebugApi)) UlxDbgOutputMsg("Clamping count to %u\n", elements);
    return elements;
}

void UlxLinkedProgram::SetUniformState(UlxContext* context, i32 location, u32 count, const void* data,
                                       UlxBaseType type, u32 components) {
    const UlxUniformSymbol* uniform = FindUniform(location);
    if (!uniform || uniform->shape.vectors != 1 || uniform->shape.components != components) return;
    const UlxUnorderedWrites unordered;
    // The short way needs no clamping, as one element is there in any case, and no conversion, as
    // both sides are floats.
    bool isVec4 = components == 4 && count == 1 && type == UlxBaseType::Float &&
                  uniform->shape.base == UlxBaseType::Float;
    bool changed = isVec4 ? StoreVec4(*tables->uniforms, *uniform, data)
                          : StoreValues(*uniform, count, static_cast<const u32*>(data), type);
    NoteUniformSet(context, changed);
}

// Any number of values, in the form in which each shader wants them.
bool UlxLinkedProgram::StoreValues(const UlxUniformSymbol& uniform, u32 count, const u32* from,
                                   UlxBaseType type) {
    const bool isBool = uniform.shape.base == UlxBaseType::Bool;
    bool changed = false;
    count = ClampCount(count, uniform);
    if (count == 0) return false;
    ForEachCopy(
        *tables->uniforms, &uniform, count, [&](UlxCompiledHwShaderType shader, u32* to, u32 elements) {
            // Elements lie without gaps, so two of three components are six words in a row.
            const u32 values = elements * uniform.shape.components;
            // Asked for each shader, since two copies of one uniform may differ in form: an
            // integer 3 is stored as 3 in one and as 3.0 in the other.
            const bool asFloat = result->CastUniformsToFloat(shader);
            if (isBool) {
                changed |= SetUniformStateBoolean(to, from, values, asFloat ? std::bit_cast<u32>(1.0f) : 1);
            } else if (type == UlxBaseType::Float || !asFloat) {
                // Float data, or integers for a shader that takes them as they are, need no
                // conversion.
                changed |= Copy(to, from, values);
            } else {
                changed |= type == UlxBaseType::Int ? StoreAsFloat<i32>(to, from, values)
                                                    : StoreAsFloat<u32>(to, from, values);
            }
        });
    return changed;
}

void UlxLinkedProgram::SetUniformStateMatrix(UlxContext* context, i32 location, u32 count, const float* data,
                                             bool transpose) {
    const UlxUniformSymbol* uniform = FindUniform(location);
    if (!uniform || !uniform->shape.IsMatrix()) return;
    // Counted in matrices, while Copy below counts words: two matrices of 4 by 4 are 32.
    count = ClampCount(count, *uniform);
    if (count == 0) return;
    auto from = reinterpret_cast<const u32*>(data);
    const UlxUnorderedWrites unordered;
    bool changed = false;
    ForEachCopy(*tables->uniforms, uniform, count, [&](UlxCompiledHwShaderType, u32* to, u32 elements) {
        changed |= transpose ? CopyTransposed(to, from, elements, uniform->shape)
                             : Copy(to, from, elements * uniform->shape.Values());
    });
    NoteUniformSet(context, changed);
}

void UlxLinkedProgram::WriteDepthRange(u8* copy, float near, float far) const {
    auto write = [&](i32 location, float value) {
        const UlxUniformSymbol* uniform = FindUniform(location);
        if (!uniform || uniform->type != GL_FLOAT) return;  // a program binary may say anything
        // The shared copy serves only to find the place and isn't written. A value at byte 288 of
        // it goes to byte 288 of `copy`, which therefore must have the same layout and reach as
        // far.
        ForEachCopy(*tables->uniforms, uniform, 1, [&](UlxCompiledHwShaderType, const u32* shared, u32) {
            const u8* place = reinterpret_cast<const u8*>(shared);
            std::memcpy(copy + (place - tables->uniforms->shadow), &value, sizeof value);
        });
    };
    write(result->depthRangeNear, near);
    write(result->depthRangeFar, far);
    // Negative when the range is reversed: near 1 and far 0 give -1.
    write(result->depthRangeDiff, far - near);
}

void UlxLinkedProgram::GetUniform(i32 location, UlxGetType type, void* out) const {
    const UlxUniformSymbol* uniform = FindUniform(location);
    if (!uniform) return;
    bool read = false;
    ForEachCopy(*tables->uniforms, uniform, 1, [&](UlxCompiledHwShaderType shader, const u32* values, u32) {
        // The copies hold the same value in different forms, so the first one answers. ForEachCopy
        // can't be stopped, hence the flag. If there is no copy, `out` stays as it was.
        if (read) return;
        read = true;
        // The form in the shadow copy counts here, not the declared type: an integer uniform may
        // be stored as a float.
        bool isFloat = uniform->shape.base == UlxBaseType::Float || result->CastUniformsToFloat(shader);
        bool isBool = uniform->shape.base == UlxBaseType::Bool;
        // Read as signed, 4294967295 would come out as -1.0.
        if (uniform->shape.base == UlxBaseType::UInt && !isFloat && type == UlxGetType::Float) {
            // The conversion would take large numbers for negative ones.
            std::copy_n(values, uniform->shape.Values(), static_cast<float*>(out));
            return;
        }
        ConvertApiState(values, uniform->shape.Values(), isFloat ? UlxGetType::Float : UlxGetType::Integer,
                        isBool ? UlxStateMeaning::Boolean : UlxStateMeaning::Number, type, out);
    });
}
