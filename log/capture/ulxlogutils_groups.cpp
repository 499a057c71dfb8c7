/*
 * Sorts commands into groups for the capture, each group being one switch over the call's
 * identifier. The functions keep no state and look at nothing but their arguments, so they can be
 * called in any order and from any thread. A command that no case names falls to the default and
 * is outside the group, so a newly supported command has to be added here to every group that it
 * belongs to. Groups may overlap: glReadPixels is both data output and texture data.
 */
#include "log/capture/ulxlogutils.h"

namespace UlxLogUtils {
using enum UlxLogCall;

// The call picks one bit and the mask decides whether that bit counts, so several commands can end
// frames at once. With a mask of 0x11, bits 0 and 4 are set: eglSwapBuffers and glFlush end a
// frame, while glFinish, which needs bit 7, doesn't. A mask of 0 ends no frame at all. Bits 1, 5
// and 6 are tested by no case, so setting them changes nothing. The conversion to bool turns any
// nonzero bit into true, so the high bits aren't lost.
bool IsFrameDelim(u32 mask, UlxLogCall call) {
    switch (call) {
        case EglSwapBuffers:
            return mask & kFrameEndsAtSwap;
        case GlClear:
            return mask & (1 << 2);
        case GlDiscardFramebufferEXT:
            return mask & (1 << 3);
        case GlFlush:
            return mask & (1 << 4);
        case GlFinish:
            return mask & (1 << 7);
        case EglMakeCurrent:
            return mask & (1 << 8);
        case EglLockImage:
            return mask & (1 << 9);
        case EglUnlockImage:
            return mask & (1 << 10);
        case EglCopyBuffers:
            return mask & (1 << 11);
        case EglBindApi:
            return mask & (1 << 12);
        case EglWaitGl:
            return mask & (1 << 13);
        case EglWaitNative:
            return mask & (1 << 14);
        case EglWaitClient:
            return mask & (1 << 15);
        default:
            return false;
    }
}

// Unlike the frame test this takes no mask: the answer for a command is fixed. Compute dispatches
// count as draws, direct and indirect alike, but glClear doesn't, although it writes to the
// framebuffer too.
bool IsDrawDelim(UlxLogCall call) {
    switch (call) {
        case GlDrawArrays:
        case GlDrawElements:
        case GlDrawRangeElements:
        case GlDrawArraysInstanced:
        case GlDrawElementsInstanced:
        case GlDispatchCompute:
        case GlDispatchComputeIndirect:
        case GlDrawArraysIndirect:
        case GlDrawElementsIndirect:
        case GlDrawElementsBaseVertex:
        case GlDrawRangeElementsBaseVertex:
        case GlDrawElementsInstancedBaseVertex:
            return true;
        default:
            return false;
    }
}

// Queries whose answers describe objects, limits and progress, including names and labels that
// come back as text. The list shares no command with IsDataOutputFunc; keep it so when adding one,
// as output is either state or data. A command without output, such as glDrawArrays, is in
// neither.
bool IsStateOutputFunc(UlxLogCall call) {
    switch (call) {
        case EglInitialize:
        case EglGetConfigs:
        case EglChooseConfig:
        case EglGetConfigAttrib:
        case EglQuerySurface:
        case EglQueryContext:
        case EglQueryImage:
        case EglGetSyncAttrib:
        case EglQuerySurface64:
        case GlGetActiveAttrib:
        case GlGetActiveUniform:
        case GlGetAttachedShaders:
        case GlGetBooleanv:
        case GlGetBufferParameteriv:
        case GlGetFloatv:
        case GlGetFramebufferAttachmentParameteriv:
        case GlGetIntegerv:
        case GlGetProgramiv:
        case GlGetRenderbufferParameteriv:
        case GlGetShaderiv:
        case GlGetShaderPrecisionFormat:
        case GlGetTexParameterfv:
        case GlGetTexParameteriv:
        case GlGetVertexAttribfv:
        case GlGetVertexAttribiv:
        case GlGetQueryiv:
        case GlGetQueryObjectuiv:
        case GlGetIntegeri_v:
        case GlGetTransformFeedbackVarying:
        case GlGetVertexAttribIiv:
        case GlGetVertexAttribIuiv:
        case GlGetUniformIndices:
        case GlGetActiveUniformsiv:
        case GlGetActiveUniformBlockiv:
        case GlGetActiveUniformBlockName:
        case GlGetInteger64v:
        case GlGetSynciv:
        case GlGetInteger64i_v:
        case GlGetBufferParameteri64v:
        case GlGetSamplerParameteriv:
        case GlGetSamplerParameterfv:
        case GlGetInternalformativ:
        case GlGetFramebufferParameteriv:
        case GlGetProgramInterfaceiv:
        case GlGetProgramResourceName:
        case GlGetProgramResourceiv:
        case GlGetProgramPipelineiv:
        case GlGetActiveAtomicCounterBufferiv:
        case GlGetMultisamplefv:
        case GlGetTexLevelParameteriv:
        case GlGetTexLevelParameterfv:
        case GlGetFixedvAMD:
        case GlGetShaderStatsTOVN:
        case GlExtGetSamplersTOVN:
        case GlGetPerfMonitorGroupsAMD:
        case GlGetPerfMonitorCountersAMD:
        case GlGetPerfMonitorGroupStringAMD:
        case GlGetPerfMonitorCounterStringAMD:
        case GlGetPerfMonitorCounterInfoAMD:
        case GlGetPerfMonitorCounterDataAMD:
        case GlGetObjectLabelEXT:
        case GlGetQueryivEXT:
        case GlGetQueryObjectivEXT:
        case GlGetQueryObjectuivEXT:
        case GlGetQueryObjecti64vEXT:
        case GlGetQueryObjectui64vEXT:
        case GlExtGetTexLevelParameterivTOVN:
        case GlGetTexParameterIivEXT:
        case GlGetTexParameterIuivEXT:
        case GlGetSamplerParameterIivEXT:
        case GlGetSamplerParameterIuivEXT:
        case GlGetBooleani_v:
            return true;
        default:
            return false;
    }
}

// Output whose size depends on what the application has made: logs, shader sources, program
// binaries, uniform values and pixels.
bool IsDataOutputFunc(UlxLogCall call) {
    switch (call) {
        case GlGetProgramInfoLog:
        case GlGetShaderInfoLog:
        case GlGetShaderSource:
        case GlGetUniformfv:
        case GlGetUniformiv:
        case GlReadPixels:
        case GlGetUniformuiv:
        case GlGetProgramBinary:
        case GlGetProgramPipelineInfoLog:
        case GlGetProgramBinaryOES:
        case GlReadnPixelsEXT:
        case GlGetnUniformfvEXT:
        case GlGetnUniformivEXT:
            return true;
        default:
            return false;
    }
}

// Pixels in both directions count: uploads from the application and the two commands that read the
// framebuffer back. Those two are also in IsDataOutputFunc, so either group covers them.
bool IsTextureDataFunc(UlxLogCall call) {
    switch (call) {
        case GlCompressedTexImage2D:
        case GlCompressedTexSubImage2D:
        case GlReadPixels:
        case GlTexImage2D:
        case GlTexSubImage2D:
        case GlTexImage3D:
        case GlTexSubImage3D:
        case GlCompressedTexImage3D:
        case GlCompressedTexSubImage3D:
        case GlTexImage3DOES:
        case GlTexSubImage3DOES:
        case GlCompressedTexImage3DOES:
        case GlCompressedTexSubImage3DOES:
        case GlReadnPixelsEXT:
            return true;
        default:
            return false;
    }
}

}  // namespace UlxLogUtils
