#pragma once

#include "include/eglulxif.h"
#include "include/gles.h"
#include "log/capture/ulxlogcall.h"
#include "log/capture/ulxlogparameterstream.h"

enum class UlxBufferTargetName : u32;
struct UlxDispatch;

// What capture must know about the commands: which groups they belong to, and how much data lies behind their
// pointers. An argument that a function doesn't know gives 0. A dispatch must have a context.
namespace UlxLogUtils {

// Each bit of a frame-delimiter mask makes one command end a frame.
constexpr u32 kFrameEndsAtSwap = 1 << 0;
bool IsFrameDelim(u32 mask, UlxLogCall call);
bool IsDrawDelim(UlxLogCall call);

// The groups of commands whose data the option word can leave out. All output that isn't data is state.
bool IsDataOutputFunc(UlxLogCall call);
bool IsTextureDataFunc(UlxLogCall call);

// Sizes in bytes. Products wrap around in 32 bits, as they do for the tools that read the file.
u32 GetTypeSize(GLenum type);
i32 GetArraySizeForType(i32 count, GLenum type);
u32 GetPixelSize(GLenum format, GLenum type);
u32 GetVertexAttribSize(const UlxDispatch* dispatch, u32 index);

// The client pixels of a command under the context's pixel storage.
struct PixelArraySize {
    i64 recorded;  // whole rows and images with their padding, and more where skipped pixels come first
    u64 given;     // up to the last pixel that GL touches: the application's memory may end there
};
PixelArraySize GetPixelArraySize2dPack(const UlxDispatch* dispatch, i32 width, i32 height, GLenum format,
                                       GLenum type);
PixelArraySize GetPixelArraySize2dUnpack(const UlxDispatch* dispatch, i32 width, i32 height, GLenum format,
                                         GLenum type);
PixelArraySize GetPixelArraySize3dUnpack(const UlxDispatch* dispatch, i32 width, i32 height, i32 depth,
                                         GLenum format, GLenum type);

// How many values a query writes, or a setter reads.
u32 GetCountForEnum(const UlxDispatch* dispatch, GLenum name);
u32 GetActiveUniformBlockCountForEnum(const UlxDispatch* dispatch, GLuint program, u32 block, GLenum name);
u32 GetInternalformatCountForEnum(const UlxDispatch* dispatch, GLenum internalFormat, u32 bufSize,
                                  GLenum name);
u32 GetPerfMonitorCounterInfoCountForEnum(const UlxDispatch* dispatch, GLenum name);  // in bytes
u32 GetClearValueCount(GLenum buffer);
// Of one element of the uniform; 0 for samplers and images.
u32 GetUniformCount(const UlxDispatch* dispatch, GLuint program, i32 location);

// What a uniform of this type is set with; a sampler or an image takes one GL_INT.
struct UniformParameters {
    u32 count;
    GLenum baseType;  // GL_FLOAT, GL_INT, GL_UNSIGNED_INT or GL_FIXED
    u32 elementSize;
};
UniformParameters GetUniformParameters(GLenum type);

// Lengths of what the application has passed, as far as it can be read. Terminators of texts don't count,
// the EGL_NONE of a list does.
u32 GetStrlen(const char* text);
u32 GetLenOrStrlen(i32 length, const char* text);
u32 GetEglAttribListCount(const EGLint* list);
u32 GetEglAttribList64Count(const EGLAttribKHR* list);
i32 GetEglDamageRectListCount(i32 rectangles);

// Whether a pointer is an offset just now, as there is a buffer at the target.
UlxLogPtrParamVariant GetPtrParamVariant(const UlxDispatch* dispatch, UlxBufferTargetName target);
// The names by which glGetIntegerv tells what is bound to a target.
GLenum GetBufferBindingTarget(GLenum target);
GLenum GetTextureBindingTarget(GLenum target);
// On the active unit; the face of a cube map stands for the cube map.
GLuint GetBindTextureID(const UlxDispatch* dispatch, GLenum target);

// How many calls GL has refused in the dispatch's context; 0 without either.
u32 CountRefusedCalls(const UlxDispatch* dispatch);

}  // namespace UlxLogUtils
