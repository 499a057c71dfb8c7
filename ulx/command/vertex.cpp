/*
 * Carries out the GL commands for vertex input by turning their arguments into engine types and
 * storing them in one of two places. Current values go through SetCurrent into the context's
 * genericAttributes; formats, bindings, divisors and enables go to the bound vertex array object,
 * api.vertexArray, so GlBindVertexArray decides which object the later calls change. Buffers are
 * looked up in the share group, vertex arrays in the context itself. The setters drop an index or
 * binding out of range without an error; the errors set here come from making names or objects.
 */
#include <bit>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/object/ulxbufferobject.h"
#include "ulx/object/ulxgenericattributes.h"
#include "ulx/object/ulxnamespace.h"

// Vertex input: current attribute values, arrays, their buffers, and vertex array objects. In a no-error
// context the indices come unchecked.

namespace {

// Fills the components that the caller leaves out with 0, 0 and 1, so GlVertexAttrib2f(3, 5, 6)
// stores (5, 6, 0, 1). T is deduced from the arguments and picks the stored type; whatever is
// neither GLfloat nor GLint counts as unsigned.
template <class T>
void SetCurrent(UlxContext* context, GLuint index, T x, T y = 0, T z = 0, T w = 1) {
    constexpr UlxPixType kType = std::is_same_v<T, GLfloat> ? UlxPixType::FLOAT
                                 : std::is_same_v<T, GLint> ? UlxPixType::INT
                                                            : UlxPixType::UNSIGNED_INT;
    if (index >= kUlxVertexAttribs) return;
    // The components keep their bits and kType tells how to read them: an integer 1 stays
    // 0x00000001 and doesn't become 1.0f, 0x3F800000. The cast compiles only while Value is as
    // large as four T.
    context->genericAttributes->Set(index, kType,
                                    std::bit_cast<UlxVertexGenericAttribute::Value>(std::array{x, y, z, w}));
}

UlxVertexElement FloatElement(GLint size, GLenum type, GLboolean normalized) {
    // Any value but GL_FALSE counts as true, not just GL_TRUE. The GL type is cast without a
    // table, so UlxPixType has to keep the GL values.
    return {.components = u32(size), .type = UlxPixType(type), .normalized = normalized != GL_FALSE};
}

// There is no normalized flag to take, as pure integers reach the shader unconverted.
UlxVertexElement IntegerElement(GLint size, GLenum type) {
    return {.components = u32(size), .type = UlxPixType(type), .pureInteger = true};
}

}  // namespace

void UlxContext::GlVertexAttrib1f(GLuint index, GLfloat x) {
    SetCurrent(this, index, x);
}
void UlxContext::GlVertexAttrib2f(GLuint index, GLfloat x, GLfloat y) {
    SetCurrent(this, index, x, y);
}
void UlxContext::GlVertexAttrib3f(GLuint index, GLfloat x, GLfloat y, GLfloat z) {
    SetCurrent(this, index, x, y, z);
}
void UlxContext::GlVertexAttrib4f(GLuint index, GLfloat x, GLfloat y, GLfloat z, GLfloat w) {
    SetCurrent(this, index, x, y, z, w);
}
void UlxContext::GlVertexAttribI4i(GLuint index, GLint x, GLint y, GLint z, GLint w) {
    SetCurrent(this, index, x, y, z, w);
}
void UlxContext::GlVertexAttribI4ui(GLuint index, GLuint x, GLuint y, GLuint z, GLuint w) {
    SetCurrent(this, index, x, y, z, w);
}
// The vector forms read as many values as their name says, and do so before SetCurrent tests the
// index, so v must be readable even if the index is then dropped.
void UlxContext::GlVertexAttrib1fv(GLuint index, const GLfloat* v) {
    SetCurrent(this, index, v[0]);
}
void UlxContext::GlVertexAttrib2fv(GLuint index, const GLfloat* v) {
    SetCurrent(this, index, v[0], v[1]);
}
void UlxContext::GlVertexAttrib3fv(GLuint index, const GLfloat* v) {
    SetCurrent(this, index, v[0], v[1], v[2]);
}
void UlxContext::GlVertexAttrib4fv(GLuint index, const GLfloat* v) {
    SetCurrent(this, index, v[0], v[1], v[2], v[3]);
}
void UlxContext::GlVertexAttribI4iv(GLuint index, const GLint* v) {
    SetCurrent(this, index, v[0], v[1], v[2], v[3]);
}
void UlxContext::GlVertexAttribI4uiv(GLuint index, const GLuint* v) {
    SetCurrent(this, index, v[0], v[1], v[2], v[3]);
}

void UlxContext::GlEnableVertexAttribArray(GLuint index) {
    if (index < kUlxVertexAttribs) api.vertexArray->EnableAttrib(index, true);
}

void UlxContext::GlDisableVertexAttribArray(GLuint index) {
    if (index < kUlxVertexAttribs) api.vertexArray->EnableAttrib(index, false);
}

void UlxContext::GlVertexAttribPointer(GLuint index, GLint size, GLenum type, GLboolean normalized,
                                       GLsizei stride, const void* pointer) {
    if (index >= kUlxVertexAttribs) return;
    // In GL the pointer is an offset if a buffer is bound to GL_ARRAY_BUFFER and a client address
    // otherwise, so that buffer has to be bound before this call.
    api.vertexArray->SetVertexAttribState(index, FloatElement(size, type, normalized), u32(stride), pointer);
}

void UlxContext::GlVertexAttribIPointer(GLuint index, GLint size, GLenum type, GLsizei stride,
                                        const void* pointer) {
    if (index >= kUlxVertexAttribs) return;
    api.vertexArray->SetVertexAttribState(index, IntegerElement(size, type), u32(stride), pointer);
}

void UlxContext::GlVertexAttribFormat(GLuint index, GLint size, GLenum type, GLboolean normalized,
                                      GLuint offset) {
    if (index >= kUlxVertexAttribs) return;
    api.vertexArray->SetVertexAttribFormat(index, FloatElement(size, type, normalized), offset);
}

void UlxContext::GlVertexAttribIFormat(GLuint index, GLint size, GLenum type, GLuint offset) {
    if (index < kUlxVertexAttribs)
        api.vertexArray->SetVertexAttribFormat(index, IntegerElement(size, type), offset);
}

void UlxContext::GlVertexAttribBinding(GLuint index, GLuint binding) {
    if (index < kUlxVertexAttribs && binding < kUlxVertexAttribs)
        api.vertexArray->SetAttribBinding(index, binding);
}

void UlxContext::GlVertexBindingDivisor(GLuint binding, GLuint divisor) {
    if (binding < kUlxVertexAttribs) api.vertexArray->SetBindingDivisor(binding, divisor);
}

void UlxContext::GlVertexAttribDivisor(GLuint index, GLuint divisor) {
    // Moves the attribute back to the binding of its own number, which undoes an earlier
    // GlVertexAttribBinding. With attribute 3 on binding 0, a call with (3, 1) puts it on binding
    // 3 and sets the divisor there, so others on binding 0 keep their step.
    GlVertexAttribBinding(index, index);
    GlVertexBindingDivisor(index, divisor);
}

void UlxContext::GlBindVertexBuffer(GLuint binding, GLuint name, GLintptr offset, GLsizei stride) {
    if (binding >= kUlxVertexAttribs) return;
    UlxRef<UlxBufferObject> buffer(this);
    // Name 0 skips the lookup and leaves the reference null, which binds no buffer.
    UlxStatus status =
        name ? shareGroup->buffers->AcquireOrCreate(this, name, false, &buffer) : UlxStatus::Ok;
    // Leaves before the bind, so the binding keeps its old buffer, offset and stride on failure.
    if (status != UlxStatus::Ok) return SetError(status);
    api.vertexArray->BindServerVbo(binding, buffer.Get(), u64(offset), u32(stride));
}

void UlxContext::GlGetVertexAttribfv(GLuint index, GLenum pname, GLfloat* values) {
    UlxStateQuery::GetApiState(this, pname, values, UlxGetType::Float, index);
}

void UlxContext::GlGetVertexAttribiv(GLuint index, GLenum pname, GLint* values) {
    UlxStateQuery::GetApiState(this, pname, values, UlxGetType::Integer, index);
}

void UlxContext::GlGetVertexAttribIiv(GLuint index, GLenum pname, GLint* values) {
    GlGetVertexAttribiv(index, pname, values);
}

void UlxContext::GlGetVertexAttribIuiv(GLuint index, GLenum pname, GLuint* values) {
    UlxStateQuery::GetApiState(this, pname, values, UlxGetType::UnsignedInteger, index);
}

void UlxContext::GlGetVertexAttribPointerv(GLuint index, GLenum pname, void** pointer) {
    // On a mismatch the caller's pointer stays unwritten. The index test also guards the array
    // access below, where the attribute's number serves as the binding's.
    if (pname != GL_VERTEX_ATTRIB_ARRAY_POINTER || index >= kUlxVertexAttribs) return;
    *pointer = const_cast<void*>(api.vertexArray->bindings[index].pointer);
}

void UlxContext::GlGenVertexArrays(GLsizei n, GLuint* names) {
    // Only names are made here; the object comes with the first GlBindVertexArray.
    SetError(vertexArrays->GenerateNames(n, names));
}

void UlxContext::GlBindVertexArray(GLuint name) {
    UlxRef<UlxVertexArrayObject> vertexArray(this);
    // Name 0 goes through the lookup too, unlike in GlBindVertexBuffer: the default vertex array
    // is an object, and the other handlers use api.vertexArray without a null test.
    UlxStatus status = vertexArrays->AcquireOrCreate(this, name, true, &vertexArray);
    if (status != UlxStatus::Ok) return SetError(status);
    UlxBindings::BindVertexArray(this, vertexArray.Get());
}

void UlxContext::GlDeleteVertexArrays(GLsizei n, const GLuint* names) {
    for (GLsizei i = 0; i < n; ++i) {
        // A current array must be unbound before its name goes. With 7 current and the list 0, 7,
        // 7, the 0 is skipped, the first 7 binds the default array, and the second no longer
        // matches.
        if (names[i] != 0 && names[i] == api.vertexArray->Name()) GlBindVertexArray(0);
    }
    vertexArrays->DeleteList(n, names, this);
}

GLboolean UlxContext::GlIsVertexArray(GLuint name) {
    // The default array has name 0 but doesn't count as a vertex array object for the application.
    return name != 0 && vertexArrays->HasObject(name);
}
