#pragma once

// The driver's own additions to OpenGL ES, and the commands it has that the standard headers don't declare.
#include <GLES2/gl2.h>

// What glStartTilingTOVN and glEndTilingTOVN preserve.
#define GL_COLOR_BUFFER_BIT0_TOVN 0x00000001
#define GL_DEPTH_BUFFER_BIT0_TOVN 0x00000100
#define GL_STENCIL_BUFFER_BIT0_TOVN 0x00010000

// Blending, equations and rotation of glBlitFramebuffer.
#define GL_BLIT_BLEND_TOVN 0x0BE3
#define GL_BLIT_BLEND_COLOR_TOVN 0x800C
#define GL_BLIT_BLEND_DST_RGB_TOVN 0x800D
#define GL_BLIT_BLEND_SRC_RGB_TOVN 0x800E
#define GL_BLIT_BLEND_DST_ALPHA_TOVN 0x800F
#define GL_BLIT_BLEND_SRC_ALPHA_TOVN 0x8010
#define GL_BLIT_BLEND_EQUATION_RGB_TOVN 0x8011
#define GL_BLIT_BLEND_EQUATION_ALPHA_TOVN 0x8012
#define GL_BLIT_ROTATION_0_TOVN 0x8013
#define GL_BLIT_ROTATION_90_TOVN 0x8014
#define GL_BLIT_ROTATION_180_TOVN 0x8015
#define GL_BLIT_ROTATION_270_TOVN 0x8016
#define GL_BLIT_ROTATION_TOVN 0x8018

// Of the names for glExtGetTexLevelParameterivTOVN, from the first to the last, two have an answer.
#define GL_TEXTURE_WIDTH_TOVN 0x8BD2
#define GL_TEXTURE_FORMAT_TOVN 0x8BD6
#define GL_TEXTURE_OBJECT_VALID_TOVN 0x8BDB
#define GL_STATE_RESTORE 0x8BDC

// glFogfvAMD.
#define GL_FOG_COLOR_AMD 0x0B66

// glAlphaFuncTOVN.
#define GL_ALPHA_TEST_TOVN 0x0BC0
#define GL_ALPHA_TEST_FUNC_TOVN 0x0BC1
#define GL_ALPHA_TEST_REF_TOVN 0x0BC2

// glLogicOpAMD. The operations run from GL_CLEAR_AMD to GL_SET_AMD, as in OpenGL ES 1.
#define GL_LOGIC_OP_MODE_AMD 0x0BF0
#define GL_COLOR_LOGIC_OP_AMD 0x0BF2
#define GL_CLEAR_AMD 0x1500
#define GL_SET_AMD 0x150F

// A target of glHint that has no effect.
#define GL_TEXTURE_COMPRESSION_HINT_TOVN 0x84EF

// glClipPlanefTOVN.
#define GL_CLIP_PLANE0_TOVN 0x3000
#define GL_CLIP_PLANE1_TOVN 0x3001
#define GL_CLIP_PLANE2_TOVN 0x3002
#define GL_CLIP_PLANE3_TOVN 0x3003
#define GL_CLIP_PLANE4_TOVN 0x3004
#define GL_CLIP_PLANE5_TOVN 0x3005

// A capability: performance monitors count on across flushes.
#define GL_PERFMON_GLOBAL_MODE_TOVN 0x8FA0

// A hint of glHint, and its values.
#define GL_BINNING_CONTROL_HINT_TOVN 0x8FB0
#define GL_CPU_OPTIMIZED_TOVN 0x8FB1
#define GL_GPU_OPTIMIZED_TOVN 0x8FB2
#define GL_RENDER_DIRECT_TO_FRAMEBUFFER_TOVN 0x8FB3

// The cache mode of glCreateSharedBufferTOVN.
#define GL_UNCACHED_TOVN 0x96A1

// A capability: the application orders the draws that read the framebuffer, by glFramebufferFetchBarrierTOVN.
#define GL_FRAMEBUFFER_FETCH_NONCOHERENT_TOVN 0x96A2

// glTextureFoveationParametersTOVN.
#define GL_FOVEATION_ENABLE_BIT_TOVN 0x1
#define GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN 0x2
#define GL_FOVEATION_SUBSAMPLED_LAYOUT_METHOD_BIT_TOVN 0x4
#define GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN 0x8BFB
#define GL_TEXTURE_FOVEATED_MIN_PIXEL_DENSITY_TOVN 0x8BFC
#define GL_TEXTURE_FOVEATED_FEATURE_QUERY_TOVN 0x8BFD
#define GL_TEXTURE_FOVEATED_NUM_FOCAL_POINTS_QUERY_TOVN 0x8BFE
#define GL_FRAMEBUFFER_INCOMPLETE_FOVEATION_TOVN 0x8BFF

// The format of the driver's program binaries.
#define GL_PROGRAM_BINARY_TOVN 0x8740

#ifdef __cplusplus
extern "C" {
#endif
GL_APICALL void GL_APIENTRY glGetActiveAtomicCounterBufferiv(GLuint program, GLuint bufferIndex, GLenum pname,
                                                             GLint* params);
GL_APICALL void GL_APIENTRY glExtGetTexLevelParameterivTOVN(GLuint texture, GLenum face, GLint level,
                                                            GLenum pname, GLint* params);
GL_APICALL void GL_APIENTRY glCreateSharedBufferTOVN(GLsizeiptr size, GLenum target, GLuint flags, GLint* fd);
GL_APICALL void GL_APIENTRY glBindSharedBufferTOVN(GLenum target, GLsizeiptr size, GLint fd);
GL_APICALL void GL_APIENTRY glDestroySharedBufferTOVN(GLint fd);
GL_APICALL void GL_APIENTRY glGetFixedvAMD(GLenum pname, GLint* data);
GL_APICALL void GL_APIENTRY glLogicOpAMD(GLenum op);
GL_APICALL void GL_APIENTRY glFogfvAMD(GLenum pname, const GLfloat* params);
GL_APICALL void GL_APIENTRY glBlitOverlapTOVN(GLint destX, GLint destY, GLint srcX, GLint srcY,
                                              GLint srcWidth, GLint srcHeight);
GL_APICALL void GL_APIENTRY glGetShaderStatsTOVN(GLuint shader, GLint bufSize, GLint* length, GLuint* stats);
GL_APICALL void GL_APIENTRY glExtGetSamplersTOVN(GLuint* samplers, GLint maxSamplers, GLint* numSamplers);
GL_APICALL void GL_APIENTRY glClipPlanefTOVN(GLenum plane, GLfloat* equation);
GL_APICALL void GL_APIENTRY glAlphaFuncTOVN(GLenum func, GLfloat ref);
GL_APICALL void GL_APIENTRY glStartTilingTOVN(GLuint x, GLuint y, GLuint width, GLuint height,
                                              GLuint preserveMask);
GL_APICALL void GL_APIENTRY glEndTilingTOVN(GLuint preserveMask);
GL_APICALL void GL_APIENTRY glNumBinsPerSubmitTOVN(GLuint count, GLboolean separateBinningPass);
GL_APICALL void GL_APIENTRY glBlitBlendColor(GLfloat red, GLfloat green, GLfloat blue, GLfloat alpha);
GL_APICALL void GL_APIENTRY glBlitBlendEquationSeparate(GLenum modeRGB, GLenum modeAlpha);
GL_APICALL void GL_APIENTRY glBlitBlendFuncSeparate(GLenum srcRGB, GLenum dstRGB, GLenum srcAlpha,
                                                    GLenum dstAlpha);
GL_APICALL void GL_APIENTRY glBlitRotation(GLenum rotation);
GL_APICALL void GL_APIENTRY glTextureBarrier(void);
GL_APICALL void GL_APIENTRY glTextureFoveationParametersTOVN(GLuint texture, GLuint layer, GLuint focalPoint,
                                                             GLfloat focalX, GLfloat focalY, GLfloat gainX,
                                                             GLfloat gainY, GLfloat foveaArea);
GL_APICALL void GL_APIENTRY glFramebufferFetchBarrierTOVN(void);
GL_APICALL void GL_APIENTRY glGenSemaphoresKHR(GLsizei n, GLuint* semaphores);
GL_APICALL void GL_APIENTRY glDeleteSemaphoresKHR(GLsizei n, const GLuint* semaphores);
GL_APICALL GLboolean GL_APIENTRY glIsSemaphoreKHR(GLuint semaphore);
GL_APICALL void GL_APIENTRY glWaitSemaphoreKHR(GLuint semaphore, void* description);
GL_APICALL void GL_APIENTRY glSignalSemaphoreKHR(void* description, GLuint semaphore);

// 1 when `feature` is 1, the one feature that there is.
GL_APICALL GLint GL_APIENTRY glGetPrivateInfoTOVN(GLint feature, ...);
#ifdef __cplusplus
}
#endif
