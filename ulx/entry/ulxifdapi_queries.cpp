#include <algorithm>
#include <cstring>
#include <iterator>

#include "ulx/entry/ulxdispatch.h"
#include "ulx/entry/ulxifdapi.h"

// Queries whose answer depends on nothing that was set. Outputs may be null, as far as GL allows that.

namespace {
struct Row {
    GLenum name;
    GLint value;
};

template <u32 count, class Number>
void Answer(const Row (&rows)[count], GLenum name, Number* value) {
    auto row = std::find_if(rows, rows + count, [&](const Row& row) { return row.name == name; });
    if (value && row != rows + count) *value = Number(row->value);
}

template <class Value>
void Put(Value* output, Value value) {
    if (output) *output = value;
}

void PutEmptyText(GLsizei size, GLsizei* length, GLchar* text) {
    Put(length, 0);
    if (size > 0) Put(text, '\0');
}

void PutZeros(void* output, GLsizei size) {
    if (output && size > 0) std::memset(output, 0, size);
}

// `count` holds how many entries the application expects, and then how many there are. Few
// applications set it, so it may be anything.
template <class Entry>
void PutEmptyList(GLint* count, Entry* entries, GLsizei room) {
    const GLint zeroed = std::min(count ? *count : 0, room);
    Put(count, 0);
    if (entries && zeroed > 0) std::fill_n(entries, zeroed, 0);
}

template <class Number>
void GetVertexAttrib(GLenum name, Number* values) {
    static constexpr Row kRows[] = {
        {GL_VERTEX_ATTRIB_ARRAY_SIZE, 4},       {GL_VERTEX_ATTRIB_ARRAY_TYPE, GL_FLOAT},
        {GL_VERTEX_ATTRIB_ARRAY_ENABLED, 0},    {GL_VERTEX_ATTRIB_ARRAY_STRIDE, 0},
        {GL_VERTEX_ATTRIB_ARRAY_NORMALIZED, 0}, {GL_VERTEX_ATTRIB_ARRAY_BUFFER_BINDING, 0},
        {GL_VERTEX_ATTRIB_ARRAY_INTEGER, 0},    {GL_VERTEX_ATTRIB_ARRAY_DIVISOR, 0},
    };
    static constexpr Number kCurrent[] = {0, 0, 0, 1};
    if (name == GL_CURRENT_VERTEX_ATTRIB && values) {
        std::copy(std::begin(kCurrent), std::end(kCurrent), values);
    } else {
        Answer(kRows, name, values);
    }
}

template <class Number>
void GetQueryObjectEXT(const UlxIfdApi& state, GLenum name, Number* value) {
    Put(value, Number(state.contextLost && name == GL_QUERY_RESULT_AVAILABLE));
}
}  // namespace

GLenum UlxIfdApi::GlCheckFramebufferStatus(UlxDispatch* dispatch, GLenum target) {
    return GL_FRAMEBUFFER_COMPLETE;
}

GLsync UlxIfdApi::GlFenceSync(UlxDispatch* dispatch, GLenum condition, GLbitfield flags) {
    return reinterpret_cast<GLsync>(1);
}
GLenum UlxIfdApi::GlClientWaitSync(UlxDispatch* dispatch, GLsync sync, GLbitfield flags, GLuint64 timeout) {
    return GL_CONDITION_SATISFIED;
}
void UlxIfdApi::GlGetSynciv(UlxDispatch* dispatch, GLsync sync, GLenum name, GLsizei room, GLsizei* length,
                            GLint* values) {
    if (!dispatch->ifdApi->contextLost || name != GL_SYNC_STATUS || room <= 0) return;
    Put(values, GL_SIGNALED);
    Put(length, 1);
}

GLboolean UlxIfdApi::GlIsMemoryObjectEXT(UlxDispatch* dispatch, GLuint name) {
    return GL_TRUE;
}
GLboolean UlxIfdApi::GlIsQueryEXT(UlxDispatch* dispatch, GLuint name) {
    return GL_TRUE;
}
GLboolean UlxIfdApi::GlIsSemaphoreKHR(UlxDispatch* dispatch, GLuint name) {
    return GL_TRUE;
}
GLboolean UlxIfdApi::GlIsVertexArrayOES(UlxDispatch* dispatch, GLuint name) {
    return GL_TRUE;
}

const GLubyte* UlxIfdApi::GlGetString(UlxDispatch* dispatch, GLenum name) {
    const char* text = nullptr;
    if (name == GL_VENDOR) text = "Tovan Technolgies";
    if (name == GL_RENDERER) text = "Kestrix (TM) Bryl";
    if (name == GL_VERSION) text = "OpenGL ES 3.0";
    if (name == GL_EXTENSIONS) text = "GL_OES_EGL_image_external GL_OES_compressed_ETC1_RGB8_texture ";
    if (name == GL_SHADING_LANGUAGE_VERSION) text = "OpenGL ES GLSL ES 3.00";
    return reinterpret_cast<const GLubyte*>(text);
}

// Programs and shaders.

void UlxIfdApi::GlGetProgramiv(UlxDispatch* dispatch, GLuint program, GLenum name, GLint* value) {
    static constexpr Row kRows[] = {
        {GL_LINK_STATUS, GL_TRUE},
        {GL_VALIDATE_STATUS, GL_TRUE},
        {GL_DELETE_STATUS, GL_TRUE},
        {GL_ACTIVE_UNIFORM_BLOCKS, 1},
        {GL_ATTACHED_SHADERS, 0},
        {GL_ACTIVE_UNIFORMS, 2},
        {GL_ACTIVE_ATTRIBUTES, 2},
        {GL_TRANSFORM_FEEDBACK_VARYINGS, 2},
        {GL_INFO_LOG_LENGTH, 256},
        {GL_ACTIVE_UNIFORM_MAX_LENGTH, 256},
        {GL_ACTIVE_ATTRIBUTE_MAX_LENGTH, 256},
        {GL_ACTIVE_UNIFORM_BLOCK_MAX_NAME_LENGTH, 256},
        {GL_TRANSFORM_FEEDBACK_VARYING_MAX_LENGTH, 256},
        {GL_TRANSFORM_FEEDBACK_BUFFER_MODE, GL_SEPARATE_ATTRIBS},
        {GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_FALSE},
        {GL_PROGRAM_BINARY_LENGTH, 0},
        {GL_ACTIVE_ATOMIC_COUNTER_BUFFERS, 0},
    };
    Answer(kRows, name, value);
}
void UlxIfdApi::GlGetShaderiv(UlxDispatch* dispatch, GLuint shader, GLenum name, GLint* value) {
    static constexpr Row kRows[] = {
        {GL_SHADER_TYPE, GL_FRAGMENT_SHADER}, {GL_DELETE_STATUS, GL_FALSE},
        {GL_COMPILE_STATUS, GL_TRUE},         {GL_INFO_LOG_LENGTH, 256},
        {GL_SHADER_SOURCE_LENGTH, 1024},
    };
    Answer(kRows, name, value);
}
void UlxIfdApi::GlGetProgramInfoLog(UlxDispatch* dispatch, GLuint program, GLsizei size, GLsizei* length,
                                    GLchar* log) {
    PutEmptyText(size, length, log);
}
void UlxIfdApi::GlGetShaderInfoLog(UlxDispatch* dispatch, GLuint shader, GLsizei size, GLsizei* length,
                                   GLchar* log) {
    PutEmptyText(size, length, log);
}
void UlxIfdApi::GlGetShaderSource(UlxDispatch* dispatch, GLuint shader, GLsizei size, GLsizei* length,
                                  GLchar* source) {
    Put(length, std::max(size - 1, 0));
    PutZeros(source, size);
}
void UlxIfdApi::GlGetProgramPipelineiv(UlxDispatch* dispatch, GLuint pipeline, GLenum name, GLint* value) {
    Put(value, 0);
}
void UlxIfdApi::GlGetProgramPipelineInfoLog(UlxDispatch* dispatch, GLuint pipeline, GLsizei size,
                                            GLsizei* length, GLchar* log) {
    PutEmptyText(size, length, log);
}
void UlxIfdApi::GlGetProgramBinary(UlxDispatch* dispatch, GLuint program, GLsizei size, GLsizei* length,
                                   GLenum* format, void* binary) {
    Put(length, 0);
    Put(format, 0u);
}

void UlxIfdApi::GlGetShaderPrecisionFormat(UlxDispatch* dispatch, GLenum shaderType, GLenum precisionType,
                                           GLint* range, GLint* precision) {
    static constexpr struct {
        GLenum type;
        GLint range[2];
        GLint precision;
    } kFormats[] = {
        {GL_LOW_FLOAT, {15, 15}, 10}, {GL_MEDIUM_FLOAT, {15, 15}, 10}, {GL_HIGH_FLOAT, {127, 127}, 23},
        {GL_LOW_INT, {15, 14}, 0},    {GL_MEDIUM_INT, {15, 14}, 0},    {GL_HIGH_INT, {31, 30}, 0},
    };
    static constexpr GLenum kShaders[] = {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER, GL_GEOMETRY_SHADER,
                                          GL_TESS_CONTROL_SHADER, GL_TESS_EVALUATION_SHADER};
    if (std::find(std::begin(kShaders), std::end(kShaders), shaderType) == std::end(kShaders)) return;
    for (const auto& format : kFormats) {
        if (format.type != precisionType) continue;
        if (range) std::copy_n(format.range, 2, range);
        Put(precision, format.precision);
    }
}

void UlxIfdApi::GlGetAttachedShaders(UlxDispatch* dispatch, GLuint program, GLsizei room, GLsizei* count,
                                     GLuint* shaders) {
    Put(count, 0);
}

// What a program claims to have are floats without a size or a name, and an empty uniform block.
void UlxIfdApi::GlGetActiveAttrib(UlxDispatch* dispatch, GLuint program, GLuint index, GLsizei room,
                                  GLsizei* length, GLint* size, GLenum* type, GLchar* name) {
    PutEmptyText(room, length, name);
    Put(size, 0);
    Put(type, GLenum(GL_FLOAT));
}
void UlxIfdApi::GlGetTransformFeedbackVarying(UlxDispatch* dispatch, GLuint program, GLuint index,
                                              GLsizei room, GLsizei* length, GLsizei* size, GLenum* type,
                                              GLchar* name) {
    GlGetActiveAttrib(dispatch, program, index, room, length, size, type, name);
}
void UlxIfdApi::GlGetActiveUniformsiv(UlxDispatch* dispatch, GLuint program, GLsizei count,
                                      const GLuint* uniforms, GLenum name, GLint* values) {
    static constexpr Row kRows[] = {
        {GL_UNIFORM_TYPE, GL_FLOAT}, {GL_UNIFORM_NAME_LENGTH, 1},   {GL_UNIFORM_BLOCK_INDEX, -1},
        {GL_UNIFORM_OFFSET, -1},     {GL_UNIFORM_ARRAY_STRIDE, -1}, {GL_UNIFORM_MATRIX_STRIDE, -1},
        {GL_UNIFORM_SIZE, 0},        {GL_UNIFORM_IS_ROW_MAJOR, 0},
    };
    for (GLsizei i = 0; values && i < count; ++i) Answer(kRows, name, values + i);
}
void UlxIfdApi::GlGetActiveUniformBlockiv(UlxDispatch* dispatch, GLuint program, GLuint block, GLenum name,
                                          GLint* value) {
    // The list of its uniforms is empty.
    if (name != GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES)
        Put(value, name == GL_UNIFORM_BLOCK_NAME_LENGTH ? 1 : 0);
}
void UlxIfdApi::GlGetActiveUniformBlockName(UlxDispatch* dispatch, GLuint program, GLuint block, GLsizei room,
                                            GLsizei* length, GLchar* name) {
    PutEmptyText(room, length, name);
}

// By this way of asking it has nothing.
void UlxIfdApi::GlGetProgramInterfaceiv(UlxDispatch* dispatch, GLuint program, GLenum interface, GLenum name,
                                        GLint* value) {
    Put(value, 0);
}
void UlxIfdApi::GlGetProgramResourceName(UlxDispatch* dispatch, GLuint program, GLenum interface,
                                         GLuint index, GLsizei room, GLsizei* length, GLchar* name) {
    PutEmptyText(room, length, name);
}
void UlxIfdApi::GlGetProgramResourceiv(UlxDispatch* dispatch, GLuint program, GLenum interface, GLuint index,
                                       GLsizei count, const GLenum* names, GLsizei room, GLsizei* length,
                                       GLint* values) {
    Put(length, 0);
}

void UlxIfdApi::GlGetActiveUniform(UlxDispatch* dispatch, GLuint program, GLuint index, GLsizei room,
                                   GLsizei* length, GLint* size, GLenum* type, GLchar* name) {
    GlGetActiveAttrib(dispatch, program, index, room, length, size, type, name);
}

GLint UlxIfdApi::GlGetAttribLocation(UlxDispatch* dispatch, GLuint program, const GLchar* name) {
    return 1;
}
GLint UlxIfdApi::GlGetUniformLocation(UlxDispatch* dispatch, GLuint program, const GLchar* name) {
    return 1;
}
GLint UlxIfdApi::GlGetFragDataLocation(UlxDispatch* dispatch, GLuint program, const GLchar* name) {
    return 1;
}
GLuint UlxIfdApi::GlGetUniformBlockIndex(UlxDispatch* dispatch, GLuint program, const GLchar* name) {
    return 1;
}
void UlxIfdApi::GlGetUniformIndices(UlxDispatch* dispatch, GLuint program, GLsizei count,
                                    const GLchar* const* names, GLuint* indices) {
    for (GLsizei i = 0; indices && i < count; ++i) indices[i] = i + 1;
}

void UlxIfdApi::GlGetnUniformfv(UlxDispatch* dispatch, GLuint program, GLint location, GLsizei size,
                                GLfloat* values) {
    PutZeros(values, size);
}
void UlxIfdApi::GlGetnUniformiv(UlxDispatch* dispatch, GLuint program, GLint location, GLsizei size,
                                GLint* values) {
    PutZeros(values, size);
}
void UlxIfdApi::GlGetnUniformuiv(UlxDispatch* dispatch, GLuint program, GLint location, GLsizei size,
                                 GLuint* values) {
    PutZeros(values, size);
}

// Framebuffers and vertices.

void UlxIfdApi::GlGetInternalformativ(UlxDispatch* dispatch, GLenum target, GLenum format, GLenum name,
                                      GLsizei room, GLint* values) {
    if (name == GL_NUM_SAMPLE_COUNTS && room > 0) Put(values, 0);
}
void UlxIfdApi::GlGetRenderbufferParameteriv(UlxDispatch* dispatch, GLenum target, GLenum name,
                                             GLint* value) {
    static constexpr Row kRows[] = {
        {GL_RENDERBUFFER_WIDTH, 640},     {GL_RENDERBUFFER_HEIGHT, 480},
        {GL_RENDERBUFFER_RED_SIZE, 8},    {GL_RENDERBUFFER_GREEN_SIZE, 8},
        {GL_RENDERBUFFER_BLUE_SIZE, 8},   {GL_RENDERBUFFER_ALPHA_SIZE, 8},
        {GL_RENDERBUFFER_DEPTH_SIZE, 24}, {GL_RENDERBUFFER_STENCIL_SIZE, 8},
        {GL_RENDERBUFFER_SAMPLES, 1},     {GL_RENDERBUFFER_INTERNAL_FORMAT, GL_RGBA},
    };
    Answer(kRows, name, value);
}
void UlxIfdApi::GlGetFramebufferAttachmentParameteriv(UlxDispatch* dispatch, GLenum target, GLenum attachment,
                                                      GLenum name, GLint* value) {
    static constexpr Row kRows[] = {
        {GL_FRAMEBUFFER_ATTACHMENT_COLOR_ENCODING, GL_LINEAR},
        {GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE, GL_UNSIGNED_INT},
        {GL_FRAMEBUFFER_ATTACHMENT_RED_SIZE, 8},
        {GL_FRAMEBUFFER_ATTACHMENT_GREEN_SIZE, 8},
        {GL_FRAMEBUFFER_ATTACHMENT_BLUE_SIZE, 8},
        {GL_FRAMEBUFFER_ATTACHMENT_ALPHA_SIZE, 8},
        {GL_FRAMEBUFFER_ATTACHMENT_DEPTH_SIZE, 24},
        {GL_FRAMEBUFFER_ATTACHMENT_STENCIL_SIZE, 8},
        {GL_FRAMEBUFFER_ATTACHMENT_OBJECT_NAME, 1023},
        {GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LEVEL, 0},
        {GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_CUBE_MAP_FACE, 0},
        {GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LAYER, 0},
    };
    Answer(kRows, name, value);
}

void UlxIfdApi::GlGetVertexAttribfv(UlxDispatch* dispatch, GLuint index, GLenum name, GLfloat* values) {
    GetVertexAttrib(name, values);
}
void UlxIfdApi::GlGetVertexAttribiv(UlxDispatch* dispatch, GLuint index, GLenum name, GLint* values) {
    GetVertexAttrib(name, values);
}
void UlxIfdApi::GlGetVertexAttribPointerv(UlxDispatch* dispatch, GLuint index, GLenum name, void** pointer) {
    Put(pointer, static_cast<void*>(nullptr));
}

// Queries and performance monitors.

void UlxIfdApi::GlGetQueryObjectuiv(UlxDispatch* dispatch, GLuint query, GLenum name, GLuint* value) {
    if (name == GL_QUERY_RESULT_AVAILABLE) Put(value, GLuint(GL_TRUE));
}
void UlxIfdApi::GlGetQueryivEXT(UlxDispatch* dispatch, GLenum target, GLenum name, GLint* value) {
    Put(value, 0);
}
void UlxIfdApi::GlGetQueryObjectivEXT(UlxDispatch* dispatch, GLuint query, GLenum name, GLint* value) {
    GetQueryObjectEXT(*dispatch->ifdApi, name, value);
}
void UlxIfdApi::GlGetQueryObjectuivEXT(UlxDispatch* dispatch, GLuint query, GLenum name, GLuint* value) {
    GetQueryObjectEXT(*dispatch->ifdApi, name, value);
}
void UlxIfdApi::GlGetQueryObjecti64vEXT(UlxDispatch* dispatch, GLuint query, GLenum name, GLint64* value) {
    GetQueryObjectEXT(*dispatch->ifdApi, name, value);
}
void UlxIfdApi::GlGetQueryObjectui64vEXT(UlxDispatch* dispatch, GLuint query, GLenum name, GLuint64* value) {
    GetQueryObjectEXT(*dispatch->ifdApi, name, value);
}

void UlxIfdApi::GlGetPerfMonitorGroupsAMD(UlxDispatch* dispatch, GLint* count, GLsizei room, GLuint* groups) {
    PutEmptyList(count, groups, room);
}
void UlxIfdApi::GlGetPerfMonitorCountersAMD(UlxDispatch* dispatch, GLuint group, GLint* count,
                                            GLint* maxActive, GLsizei room, GLuint* counters) {
    Put(maxActive, 0);
    PutEmptyList(count, counters, room);
}
void UlxIfdApi::GlGetPerfMonitorGroupStringAMD(UlxDispatch* dispatch, GLuint group, GLsizei size,
                                               GLsizei* length, GLchar* text) {
    PutEmptyText(size, length, text);
}
void UlxIfdApi::GlGetPerfMonitorCounterStringAMD(UlxDispatch* dispatch, GLuint group, GLuint counter,
                                                 GLsizei size, GLsizei* length, GLchar* text) {
    PutEmptyText(size, length, text);
}
void UlxIfdApi::GlGetPerfMonitorCounterInfoAMD(UlxDispatch* dispatch, GLuint group, GLuint counter,
                                               GLenum name, void* data) {
    Put(static_cast<GLuint*>(data), 0u);
}
void UlxIfdApi::GlGetPerfMonitorCounterDataAMD(UlxDispatch* dispatch, GLuint monitor, GLenum name,
                                               GLsizei size, GLuint* data, GLint* written) {
    Put(written, 0);
}

// Labels, and the driver's own.

void UlxIfdApi::GlGetObjectLabelEXT(UlxDispatch* dispatch, GLenum type, GLuint object, GLsizei size,
                                    GLsizei* length, GLchar* label) {
    PutEmptyText(size, length, label);
}
void UlxIfdApi::GlGetObjectLabel(UlxDispatch* dispatch, GLenum type, GLuint object, GLsizei size,
                                 GLsizei* length, GLchar* label) {
    PutEmptyText(size, length, label);
}
void UlxIfdApi::GlGetObjectPtrLabel(UlxDispatch* dispatch, const void* object, GLsizei size, GLsizei* length,
                                    GLchar* label) {
    PutEmptyText(size, length, label);
}
void UlxIfdApi::GlGetFixedvAMD(UlxDispatch* dispatch, GLenum name, GLint* value) {
    Put(value, 0);
}
void UlxIfdApi::GlGetShaderStatsTOVN(UlxDispatch* dispatch, GLuint shader, GLint size, GLint* length,
                                     GLuint* stats) {
    Put(length, 0);
}
void UlxIfdApi::GlExtGetSamplersTOVN(UlxDispatch* dispatch, GLuint* samplers, GLint room, GLint* count) {
    Put(count, 0);
}
