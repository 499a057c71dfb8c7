/*
 * Decides whether a vertex input command may run, and with which error and message it is refused
 * otherwise. Each UlxGlCheck function takes the arguments of its command, leaves unnamed those
 * that it doesn't test, and changes no state. The public functions test what is particular to a
 * command, such as its set of types, and pass the rest to the helpers at the top. The first test
 * that fails gives the error, so the order of the tests decides what an application sees when
 * several arguments are wrong.
 */
#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxvertexdata.h"

namespace {

// Shared by the float and the integer pointer commands, so both report a bad type in the same
// words.
constexpr char kUnknownArrayType[] = "vertex attrib data type %d is an invalid enum";
constexpr char kUnknownFormatType[] = "data type %d is an invalid enum";
constexpr char kNegativeCount[] = "the number of vertex arrays: %d is negative";

// These types pack four components into one 32-bit word, so the callers insist on a size of 4 for
// them.
bool IsFourPacked(GLenum type) {
    return type == GL_UNSIGNED_INT_2_10_10_10_REV || type == GL_INT_2_10_10_10_REV;
}

// The types that the commands for integer attributes take.
bool IsIntegerVertexType(GLenum type) {
    // The GL values from GL_BYTE, 0x1400, to GL_UNSIGNED_INT, 0x1405, are consecutive and are the
    // plain signed and unsigned integers. GL_FLOAT, 0x1406, lies just outside the range.
    return (type >= GL_BYTE && type <= GL_UNSIGNED_INT) ||
           UlxIsOneOf(type,
                      {GL_UNSIGNED_SHORT_4_4_4_4, GL_UNSIGNED_SHORT_5_5_5_1, GL_UNSIGNED_SHORT_5_6_5,
                       GL_UNSIGNED_INT_24_8, GL_UNSIGNED_INT_10F_11F_11F_REV, GL_UNSIGNED_INT_5_9_9_9_REV,
                       GL_UNSIGNED_INT_10_10_10_2_OES, GL_INT_10_10_10_2_OES});
}

bool IsVertexType(GLenum type) {
    // A superset of the integer types: a type added to IsIntegerVertexType is taken by the float
    // commands too. The packed 2_10_10_10 types appear only here, so the integer commands refuse
    // them. GL_HALF_FLOAT and GL_HALF_FLOAT_OES need separate entries because their values differ.
    return UlxIsOneOf(type, {GL_FLOAT, GL_HALF_FLOAT, GL_FIXED, GL_HALF_FLOAT_OES}) || IsFourPacked(type) ||
           IsIntegerVertexType(type);
}

UlxStatus AttribIndexParamValidate(UlxContext* context, GLuint index) {
    // The limit is the one in the settings, whereas the handlers compare with the constant
    // kUlxVertexAttribs. As the index is unsigned, a -1 from the application arrives as 4294967295
    // and is refused here as well.
    ULX_REFUSE_IF(index >= context->settings->maxVertexAttribs, InvalidValue,
                  "vertex attribute index %d is greater than or equal to GL_MAX_VERTEX_ATTRIBS", index);
    return UlxStatus::Ok;
}

// The commands that keep formats and buffers apart have a message of their own.
UlxStatus FormatIndexParamValidate(UlxContext* context, GLuint index) {
    ULX_REFUSE_IF(index >= context->settings->maxVertexAttribs, InvalidValue,
                  "vertex attribute attribindex %d is greater than or equal to GL_MAX_VERTEX_ATTRIBS", index);
    return UlxStatus::Ok;
}

UlxStatus OwnVertexArrayParamValidate(UlxContext* context) {
    // Name 0 marks the default vertex array. Commands that set formats and bindings separately
    // need an array object of the application's own.
    ULX_REFUSE_IF(context->api.vertexArray->Name() == 0, InvalidOperation,
                  "the current VAO is the default VAO");
    return UlxStatus::Ok;
}

UlxStatus BindingParamValidate(UlxContext* context, GLuint binding) {
    // The range comes before the array test, so a binding that is too large gives InvalidValue
    // even while the default vertex array is bound.
    ULX_REFUSE_IF(binding >= context->settings->maxVertexBufferBindings, InvalidValue,
                  "vertex buffer bindingindex %d is greater than or equal to GL_MAX_VERTEX_ATTRIB_BINDINGS",
                  binding);
    return OwnVertexArrayParamValidate(context);
}

UlxStatus VertexAttribPointerParamValidate(UlxContext* context, GLuint index, GLint size, GLenum type,
                                           GLsizei stride, const void* pointer) {
    // The type has been tested by the caller, since the float and the integer command take
    // different sets. What follows holds for both.
    ULX_TRY(AttribIndexParamValidate(context, index));
    ULX_REFUSE_IF(size < 1 || size > 4, InvalidValue,
                  "size %d the number of components per vertex attribute is less than 1 or greater than 4",
                  size);
    // A stride of 0 passes; in GL it means that the elements are tightly packed.
    ULX_REFUSE_IF(stride < 0, InvalidValue, "the byte stride %d is negative", stride);
    // Can refuse only the float command, as the integer one has already turned these types away.
    ULX_REFUSE_IF(size != 4 && IsFourPacked(type), InvalidOperation,
                  "the date type %d used should have a size set to 4", type);
    const UlxApiState& api = context->api;
    // Without an array buffer a pointer that isn't null is a client address, which only the
    // default vertex array may hold. A pointer of 16 passes with a buffer bound, as an offset, and
    // passes with array 0; with array 3 and no buffer it is an InvalidOperation. Null passes in
    // each case.
    ULX_REFUSE_IF(pointer && !api.Buffer(UlxBufferTargetName::Array) && api.vertexArray->Name() != 0,
                  InvalidOperation,
                  "client array pointers are not allowed for a non zero vertex array object");
    return UlxStatus::Ok;
}

UlxStatus VertexAttribFormatParamValidate(UlxContext* context, GLuint index, GLint size, GLenum type,
                                          GLuint offset) {
    ULX_TRY(FormatIndexParamValidate(context, index));
    ULX_REFUSE_IF(size < 1 || size > 4, InvalidValue,
                  "number of values per vertex %d is less than 1 or greater than 4", size);
    ULX_REFUSE_IF(size != 4 && IsFourPacked(type), InvalidOperation,
                  "attribute date type %d used should have a size set to 4", type);
    // Stands behind the index and size tests, so those errors win over that for the default vertex
    // array.
    ULX_TRY(OwnVertexArrayParamValidate(context));
    ULX_REFUSE_IF(GLint(offset) < 0, InvalidValue,
                  "element distance relativeoffset %d is greater than GL_MAX_VERTEX_ATTRIB_RELATIVE_OFFSET",
                  offset);
    return UlxStatus::Ok;
}

UlxStatus GetVertexAttribParamValidate(UlxContext* context, GLuint index, GLenum pname) {
    ULX_TRY(AttribIndexParamValidate(context, index));
    // GetApiState serves queries of other state too, so a parameter that isn't indexed by a vertex
    // attribute has to be stopped here. Otherwise a valid enum of another kind would be looked up
    // with an attribute index.
    ULX_REFUSE_IF(UlxStateQuery::IndexOf(pname) != UlxStateIndex::VertexAttribute, InvalidEnum,
                  "vertex attribute parameter %d is an invalid enum", pname);
    return UlxStatus::Ok;
}

}  // namespace

// The commands that have nothing to check but the index.
#define CHECK_INDEX(name, ...)                                                                 \
    UlxStatus UlxGlCheck::name(UlxContext* context, GLuint index __VA_OPT__(, ) __VA_ARGS__) { \
        return AttribIndexParamValidate(context, index);                                       \
    }
// The values need no test, so they are just types in these lists. __VA_OPT__ drops the comma where
// a command has only its index. VertexAttribDivisor is among them and therefore works on the
// default vertex array, while VertexBindingDivisor doesn't.
CHECK_INDEX(VertexAttrib1f, GLfloat)
CHECK_INDEX(VertexAttrib2f, GLfloat, GLfloat)
CHECK_INDEX(VertexAttrib3f, GLfloat, GLfloat, GLfloat)
CHECK_INDEX(VertexAttrib4f, GLfloat, GLfloat, GLfloat, GLfloat)
CHECK_INDEX(VertexAttribI4i, GLint, GLint, GLint, GLint)
CHECK_INDEX(VertexAttribI4ui, GLuint, GLuint, GLuint, GLuint)
CHECK_INDEX(VertexAttrib1fv, const GLfloat*)
CHECK_INDEX(VertexAttrib2fv, const GLfloat*)
CHECK_INDEX(VertexAttrib3fv, const GLfloat*)
CHECK_INDEX(VertexAttrib4fv, const GLfloat*)
CHECK_INDEX(VertexAttribI4iv, const GLint*)
CHECK_INDEX(VertexAttribI4uiv, const GLuint*)
CHECK_INDEX(EnableVertexAttribArray)
CHECK_INDEX(DisableVertexAttribArray)
CHECK_INDEX(VertexAttribDivisor, GLuint)

UlxStatus UlxGlCheck::VertexAttribPointer(UlxContext* context, GLuint index, GLint size, GLenum type,
                                          GLboolean, GLsizei stride, const void* pointer) {
    // The type goes first: an unknown type together with an index out of range gives InvalidEnum,
    // not InvalidValue.
    ULX_REFUSE_IF(!IsVertexType(type), InvalidEnum, kUnknownArrayType, type);
    return VertexAttribPointerParamValidate(context, index, size, type, stride, pointer);
}

UlxStatus UlxGlCheck::VertexAttribIPointer(UlxContext* context, GLuint index, GLint size, GLenum type,
                                           GLsizei stride, const void* pointer) {
    // GL_FLOAT is refused here though VertexAttribPointer takes it, since this command does no
    // conversion to float.
    ULX_REFUSE_IF(!IsIntegerVertexType(type), InvalidEnum, kUnknownArrayType, type);
    return VertexAttribPointerParamValidate(context, index, size, type, stride, pointer);
}

UlxStatus UlxGlCheck::VertexAttribFormat(UlxContext* context, GLuint index, GLint size, GLenum type,
                                         GLboolean, GLuint offset) {
    // Differs from VertexAttribPointer in its messages and in needing a vertex array that isn't
    // the default one.
    ULX_REFUSE_IF(!IsVertexType(type), InvalidEnum, kUnknownFormatType, type);
    return VertexAttribFormatParamValidate(context, index, size, type, offset);
}

UlxStatus UlxGlCheck::VertexAttribIFormat(UlxContext* context, GLuint index, GLint size, GLenum type,
                                          GLuint offset) {
    ULX_REFUSE_IF(!IsIntegerVertexType(type), InvalidEnum, kUnknownFormatType, type);
    return VertexAttribFormatParamValidate(context, index, size, type, offset);
}

UlxStatus UlxGlCheck::VertexAttribBinding(UlxContext* context, GLuint index, GLuint binding) {
    // The attribute, the binding and the vertex array are tested in that order.
    ULX_TRY(FormatIndexParamValidate(context, index));
    return BindingParamValidate(context, binding);
}

// The divisor has no name because each value is valid; 0 means that the attribute advances per
// vertex.
UlxStatus UlxGlCheck::VertexBindingDivisor(UlxContext* context, GLuint binding, GLuint) {
    return BindingParamValidate(context, binding);
}

UlxStatus UlxGlCheck::BindVertexBuffer(UlxContext* context, GLuint binding, GLuint buffer, GLintptr offset,
                                       GLsizei stride) {
    // Asks whether the name is generated, not whether its object exists: the handler creates the
    // object on first use. Name 0 passes, as it unbinds.
    ULX_REFUSE_IF(buffer != 0 && !context->shareGroup->buffers->IsNameGenerated(buffer), InvalidOperation,
                  "vertex buffer %d has not been generated or has been deleted", buffer);
    ULX_REFUSE_IF(offset < 0 || stride < 0, InvalidValue,
                  "element offset %d or stride %d is negative, or stride %d is greater than "
                  "GL_MAX_VERTEX_ATTRIB_STRIDE",
                  int(offset), stride, stride);
    // Comes last, so a bad name, offset or stride is reported ahead of a bad binding or the
    // default vertex array.
    return BindingParamValidate(context, binding);
}

// The four getters differ only in the type that they write, so they share one check.
UlxStatus UlxGlCheck::GetVertexAttribfv(UlxContext* context, GLuint index, GLenum pname, GLfloat*) {
    return GetVertexAttribParamValidate(context, index, pname);
}

UlxStatus UlxGlCheck::GetVertexAttribiv(UlxContext* context, GLuint index, GLenum pname, GLint*) {
    return GetVertexAttribParamValidate(context, index, pname);
}

UlxStatus UlxGlCheck::GetVertexAttribIiv(UlxContext* context, GLuint index, GLenum pname, GLint*) {
    return GetVertexAttribParamValidate(context, index, pname);
}

UlxStatus UlxGlCheck::GetVertexAttribIuiv(UlxContext* context, GLuint index, GLenum pname, GLuint*) {
    return GetVertexAttribParamValidate(context, index, pname);
}

UlxStatus UlxGlCheck::GetVertexAttribPointerv(UlxContext* context, GLuint index, GLenum pname, void**) {
    // The index is tested before the enum here, the reverse of VertexAttribPointer, so a call with
    // both wrong gives InvalidValue.
    ULX_TRY(AttribIndexParamValidate(context, index));
    ULX_REFUSE_IF(pname != GL_VERTEX_ATTRIB_ARRAY_POINTER, InvalidEnum,
                  "vertex attribute parameter %d must be GL_VERTEX_ATTRIB_ARRAY_POINTER", pname);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GenVertexArrays(UlxContext* context, GLsizei n, GLuint*) {
    // A count of 0 is valid and makes no names.
    ULX_REFUSE_IF(n < 0, InvalidValue, kNegativeCount, n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteVertexArrays(UlxContext* context, GLsizei n, const GLuint*) {
    // Only the count is tested. Names that are 0 or unknown are no error in GL, which ignores them
    // when deleting.
    ULX_REFUSE_IF(n < 0, InvalidValue, kNegativeCount, n);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BindVertexArray(UlxContext* context, GLuint name) {
    // A name that was generated but not yet bound passes, because the bind itself creates the
    // object. Name 0 needs no generating: it selects the default vertex array.
    ULX_REFUSE_IF(name != 0 && !context->vertexArrays->IsNameGenerated(name), InvalidOperation,
                  "vertex array %d has not been generated or has been deleted", name);
    return UlxStatus::Ok;
}
