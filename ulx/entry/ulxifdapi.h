#pragma once

#include <array>

#include "ulx/entry/ulxentrytable.h"
#include "ulx/util/ulxtypes.h"
#include "ulx/util/ulxunorderedwrites.h"

// The answer to a query of simple state, in each form in which it can be asked for.
struct UlxIfdAnswer {
    u32 count = 0;  // 0: there is none
    std::array<GLint, 4> integers = {};
    std::array<GLfloat, 4> floats = {};
    std::array<GLboolean, 4> booleans = {};
};

// A layer without effect: every command returns at once, with 0 where it has a result.
class UlxGlNothing {
public:
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) \
    static result Gl##name ULX_LAYER_PARAMETERS parameters { return static_cast<result>(0); }
#include "ulx/glcommands.def"
};

// The layer that serves GL calls without a context, so that an application that makes them keeps going: names
// are handed out, framebuffers are complete, buffers can be mapped, and much of the state that was set reads
// back. It also is the null driver, which shows how fast an application would be on an infinitely fast GPU.
//
// An object holds the state that the calls of one dispatch have set. The one of the default dispatch begins
// with all zeros and serves all threads that have no context, without a lock.
class UlxIfdApi : public UlxGlNothing {
public:
    // The state of a fresh context.
    void SetDefaults();
    // Without it, mapping a buffer fails.
    void AllocateMappedBuffer();
    void FreeMappedBuffer();

    // What a lost context leaves for its application to find out.
    GLenum pendingError = GL_NO_ERROR;  // reported once
    GLenum resetStatus = GL_NO_ERROR;
    bool contextLost = false;  // its queries and fences then count as done, or polling them would never end

    using Fn = UlxGlFunction;

    static Fn::GetError GlGetError;
    static Fn::GetGraphicsResetStatus GlGetGraphicsResetStatus;

    // Names, which all kinds of objects share.
    static Fn::CreateProgram GlCreateProgram;
    static Fn::CreateShader GlCreateShader;
    static Fn::GenBuffers GlGenBuffers;
    static Fn::GenFramebuffers GlGenFramebuffers;
    static Fn::GenPerfMonitorsAMD GlGenPerfMonitorsAMD;
    static Fn::GenQueriesEXT GlGenQueriesEXT;
    static Fn::GenRenderbuffers GlGenRenderbuffers;
    static Fn::GenSamplers GlGenSamplers;
    static Fn::GenTextures GlGenTextures;
    static Fn::GenTransformFeedbacks GlGenTransformFeedbacks;
    static Fn::GenVertexArrays GlGenVertexArrays;
    static Fn::GenVertexArraysOES GlGenVertexArraysOES;

    // State that reads back.
    static Fn::AlphaFuncTOVN GlAlphaFuncTOVN;
    static Fn::BlendEquation GlBlendEquation;
    static Fn::BlendEquationSeparate GlBlendEquationSeparate;
    static Fn::BlendFunc GlBlendFunc;
    static Fn::BlendFuncSeparate GlBlendFuncSeparate;
    static Fn::BlitBlendEquationSeparate GlBlitBlendEquationSeparate;
    static Fn::BlitBlendFuncSeparate GlBlitBlendFuncSeparate;
    static Fn::ClearDepthf GlClearDepthf;
    static Fn::ClearStencil GlClearStencil;
    static Fn::ColorMask GlColorMask;
    static Fn::DepthFunc GlDepthFunc;
    static Fn::DepthMask GlDepthMask;
    static Fn::DepthRangef GlDepthRangef;
    static Fn::Disable GlDisable;
    static Fn::DrawBuffers GlDrawBuffers;
    static Fn::Enable GlEnable;
    static Fn::IsEnabled GlIsEnabled;
    static Fn::ReadBuffer GlReadBuffer;
    static Fn::StencilFunc GlStencilFunc;
    static Fn::Viewport GlViewport;

    // Parameters of textures, kept for each target.
    static Fn::GetTexParameterIiv GlGetTexParameterIiv;
    static Fn::GetTexParameterIuiv GlGetTexParameterIuiv;
    static Fn::GetTexParameterfv GlGetTexParameterfv;
    static Fn::GetTexParameteriv GlGetTexParameteriv;
    static Fn::TexParameterIiv GlTexParameterIiv;
    static Fn::TexParameterIuiv GlTexParameterIuiv;
    static Fn::TexParameterf GlTexParameterf;
    static Fn::TexParameterfv GlTexParameterfv;
    static Fn::TexParameteri GlTexParameteri;
    static Fn::TexParameteriv GlTexParameteriv;
    static Fn::TexStorage2D GlTexStorage2D;
    static Fn::TexStorage3D GlTexStorage3D;

    // Mapped buffers, which all share one piece of memory.
    static Fn::GetBufferPointerv GlGetBufferPointerv;
    static Fn::MapBufferRange GlMapBufferRange;
    static Fn::UnmapBuffer GlUnmapBuffer;

    static Fn::GetBooleanv GlGetBooleanv;
    static Fn::GetFloatv GlGetFloatv;
    static Fn::GetIntegerv GlGetIntegerv;

    // Queries whose answer depends on nothing that was set.
    static Fn::CheckFramebufferStatus GlCheckFramebufferStatus;
    static Fn::ClientWaitSync GlClientWaitSync;
    static Fn::ExtGetSamplersTOVN GlExtGetSamplersTOVN;
    static Fn::FenceSync GlFenceSync;
    static Fn::GetActiveAttrib GlGetActiveAttrib;
    static Fn::GetActiveUniform GlGetActiveUniform;
    static Fn::GetActiveUniformBlockName GlGetActiveUniformBlockName;
    static Fn::GetActiveUniformBlockiv GlGetActiveUniformBlockiv;
    static Fn::GetActiveUniformsiv GlGetActiveUniformsiv;
    static Fn::GetAttachedShaders GlGetAttachedShaders;
    static Fn::GetAttribLocation GlGetAttribLocation;
    static Fn::GetFixedvAMD GlGetFixedvAMD;
    static Fn::GetFragDataLocation GlGetFragDataLocation;
    static Fn::GetFramebufferAttachmentParameteriv GlGetFramebufferAttachmentParameteriv;
    static Fn::GetInternalformativ GlGetInternalformativ;
    static Fn::GetObjectLabel GlGetObjectLabel;
    static Fn::GetObjectLabelEXT GlGetObjectLabelEXT;
    static Fn::GetObjectPtrLabel GlGetObjectPtrLabel;
    static Fn::GetPerfMonitorCounterDataAMD GlGetPerfMonitorCounterDataAMD;
    static Fn::GetPerfMonitorCounterInfoAMD GlGetPerfMonitorCounterInfoAMD;
    static Fn::GetPerfMonitorCounterStringAMD GlGetPerfMonitorCounterStringAMD;
    static Fn::GetPerfMonitorCountersAMD GlGetPerfMonitorCountersAMD;
    static Fn::GetPerfMonitorGroupStringAMD GlGetPerfMonitorGroupStringAMD;
    static Fn::GetPerfMonitorGroupsAMD GlGetPerfMonitorGroupsAMD;
    static Fn::GetProgramBinary GlGetProgramBinary;
    static Fn::GetProgramInfoLog GlGetProgramInfoLog;
    static Fn::GetProgramInterfaceiv GlGetProgramInterfaceiv;
    static Fn::GetProgramPipelineInfoLog GlGetProgramPipelineInfoLog;
    static Fn::GetProgramPipelineiv GlGetProgramPipelineiv;
    static Fn::GetProgramResourceName GlGetProgramResourceName;
    static Fn::GetProgramResourceiv GlGetProgramResourceiv;
    static Fn::GetProgramiv GlGetProgramiv;
    static Fn::GetQueryObjecti64vEXT GlGetQueryObjecti64vEXT;
    static Fn::GetQueryObjectivEXT GlGetQueryObjectivEXT;
    static Fn::GetQueryObjectui64vEXT GlGetQueryObjectui64vEXT;
    static Fn::GetQueryObjectuiv GlGetQueryObjectuiv;
    static Fn::GetQueryObjectuivEXT GlGetQueryObjectuivEXT;
    static Fn::GetQueryivEXT GlGetQueryivEXT;
    static Fn::GetRenderbufferParameteriv GlGetRenderbufferParameteriv;
    static Fn::GetShaderInfoLog GlGetShaderInfoLog;
    static Fn::GetShaderPrecisionFormat GlGetShaderPrecisionFormat;
    static Fn::GetShaderSource GlGetShaderSource;
    static Fn::GetShaderStatsTOVN GlGetShaderStatsTOVN;
    static Fn::GetShaderiv GlGetShaderiv;
    static Fn::GetString GlGetString;
    static Fn::GetSynciv GlGetSynciv;
    static Fn::GetTransformFeedbackVarying GlGetTransformFeedbackVarying;
    static Fn::GetUniformBlockIndex GlGetUniformBlockIndex;
    static Fn::GetUniformIndices GlGetUniformIndices;
    static Fn::GetUniformLocation GlGetUniformLocation;
    static Fn::GetVertexAttribPointerv GlGetVertexAttribPointerv;
    static Fn::GetVertexAttribfv GlGetVertexAttribfv;
    static Fn::GetVertexAttribiv GlGetVertexAttribiv;
    static Fn::GetnUniformfv GlGetnUniformfv;
    static Fn::GetnUniformiv GlGetnUniformiv;
    static Fn::GetnUniformuiv GlGetnUniformuiv;
    static Fn::IsMemoryObjectEXT GlIsMemoryObjectEXT;
    static Fn::IsQueryEXT GlIsQueryEXT;
    static Fn::IsSemaphoreKHR GlIsSemaphoreKHR;
    static Fn::IsVertexArrayOES GlIsVertexArrayOES;

    // Extensions that became core commands.
    static constexpr auto GlGetGraphicsResetStatusEXT = GlGetGraphicsResetStatus;
    static constexpr auto GlGetTexParameterIivEXT = GlGetTexParameterIiv;
    static constexpr auto GlGetTexParameterIuivEXT = GlGetTexParameterIuiv;
    static constexpr auto GlTexParameterIivEXT = GlTexParameterIiv;
    static constexpr auto GlTexParameterIuivEXT = GlTexParameterIuiv;
    static constexpr auto GlGetnUniformfvEXT = GlGetnUniformfv;
    static constexpr auto GlGetnUniformivEXT = GlGetnUniformiv;
    static constexpr auto GlGetProgramBinaryOES = GlGetProgramBinary;
    static constexpr auto GlGetObjectLabelKHR = GlGetObjectLabel;
    static constexpr auto GlGetObjectPtrLabelKHR = GlGetObjectPtrLabel;

private:
    // For the commands that set state: threads without a context may do so at the same time.
    struct Setter {
        UlxIfdApi* operator->() const { return api; }

        UlxIfdApi* api;
        UlxUnorderedWrites unordered = {};
    };
    static Setter Set(UlxDispatch* dispatch);

    // The parameters of a target's textures: integers, and the bits of floats.
    using Texture = std::array<u32, 23>;

    struct BlendFactors {
        GLenum srcRgb = 0;
        GLenum srcAlpha = 0;
        GLenum dstRgb = 0;
        GLenum dstAlpha = 0;
    };
    struct BlendEquations {
        GLenum rgb = 0;
        GLenum alpha = 0;
    };

    bool IsEnabled(GLenum capability) const;
    GLuint NewName();
    void GenerateNames(GLsizei count, GLuint* names);
    UlxIfdAnswer Get(GLenum name) const;
    UlxIfdAnswer GetStored(GLenum name) const;
    static Texture DefaultTexture();
    Texture& TextureOf(GLenum target);

    void* mappedBuffer = nullptr;
    u32 enables = 0;                       // a bit for each capability, see CapabilityBit
    std::array<Texture, 9> textures = {};  // by UlxDimensionType, from Tex2D on
    std::array<GLint, 4> viewport = {};
    u32 lastName = 0;
    BlendEquations blendEquations;
    BlendFactors blendFactors;
    BlendEquations blitBlendEquations;
    BlendFactors blitBlendFactors;
    GLfloat clearDepth = 0;
    GLint clearStencil = 0;
    std::array<GLboolean, 4> colorMask = {};
    GLenum alphaFunc = 0;
    GLfloat alphaRef = 0;
    GLenum depthFunc = 0;
    GLboolean depthMask = 0;
    GLenum stencilFunc = 0;
    std::array<GLfloat, 2> depthRange = {};
    GLenum readBuffer = 0;
    std::array<GLenum, 8> drawBuffers = {};
};
