#pragma once

#include "ulx/util/ulxtypes.h"

// Enumerations whose value names are written to the binary event log. Each is one list of
// (enumerator, logged name) rows; the enumeration and the logged names come from the same list.

// Why the recorded rendering of a context is submitted.
#define ULX_FLUSH_REASON_LIST(X)                      \
    X(Api, "API")                                     \
    X(Swap, "Swap")                                   \
    X(OutOfSpace, "OutOfSpace")                       \
    X(OutOfChunkedPoolSpace, "OutOfChunkedPoolSpace") \
    X(CmdMgrDestroy, "CmdMgrDestroy")                 \
    X(FboChanged, "FboChanged")                       \
    X(BltDependency, "BltDependency")                 \
    X(SubmitOnDraw, "SubmitOnDraw")                   \
    X(Invalid, "INVALID")                             \
    X(WaitForTimestamp, "WaitForTimestamp")           \
    X(Debug, "Debug")                                 \
    X(GlFinish, "GlFinish")                           \
    X(QueryGetData, "QueryGetData")                   \
    X(PerfMonitorGetData, "PerfMonitorGetData")       \
    X(OutOfBuckets, "OutOfBuckets")                   \
    X(SubmitOnDispatch, "SubmitOnDispatch")           \
    X(UpdateSync, "UpdateSync")                       \
    X(MapRead, "MapRead")                             \
    X(FboDestroy, "FboDestroy")                       \
    X(GfxMemDestroy, "GfxMemDestroy")                 \
    X(SyncOpCreate, "SyncOpCreate")                   \
    X(StartOfTiledRender, "StartOfTiledRender")       \
    X(EndOfTiledRender, "EndOfTiledRender")           \
    X(HwDecompress, "HwDecompress")                   \
    X(SettingChange, "SettingChange")                 \
    X(SyncOpWait, "SyncOpWait")                       \
    X(DoNotUse, "DO_NOT_USE")

// How a bucket is rendered: straight to memory, or bin by bin with or without a visibility pass.
#define ULX_RENDER_MODE_LIST(X)     \
    X(Direct, "Direct")             \
    X(HwVizBinning, "HwVizBinning") \
    X(Binning, "Binning")

// Why a bucket got its render mode.
#define ULX_FLUSH_MODE_REASON_LIST(X)                                       \
    X(Default, "Default")                                                   \
    X(Heuristics, "Heuristics")                                             \
    X(LowVertexOrBinCount, "Low Vert or Bin Count")                         \
    X(HighInstancingRatio, "High Instancing Ratio")                         \
    X(HighVertexTextureRatio, "High Vert Texture Ratio")                    \
    X(InlineClear, "Inline Clear")                                          \
    X(NoDraws, "No Draws")                                                  \
    X(MsaaSetting, "MSAA setting")                                          \
    X(InvalidHwDistribution, "Invalid HwDistribution")                      \
    X(SurfaceNotAligned, "Surface Not Aligned")                             \
    X(NoSurfacesWritten, "No surfaces written")                             \
    X(BinningConfigFailed, "Multi-pass Binning Config Failed")              \
    X(SmallestBinTooLarge, "Smallest Bin for surface cannot fit into gmem") \
    X(PerBucketSetting, "Per-Bucket RenderMode Setting")                    \
    X(DepthOnly, "Depth-only surface with limited rendering")

// What an allocation is for.
#define ULX_MEM_TYPE_LIST(X)                              \
    X(Any, "Any")                                         \
    X(GfxMem, "GfxMem")                                   \
    X(EGL, "EGL")                                         \
    X(EGLImage, "EGLImage")                               \
    X(EGLSubdriver, "EGLSubdriver")                       \
    X(EGLSurfaceDepth, "EGLSurfaceDepth")                 \
    X(EGLSurfaceDepthStencil, "EGLSurfaceDepthStencil")   \
    X(EGLSurfaceStencil, "EGLSurfaceStencil")             \
    X(EGLSurfacePbuffer, "EGLSurfacePbuffer")             \
    X(EGLSurfacePixmap, "EGLSurfacePixmap")               \
    X(EGLSurfaceWindow, "EGLSurfaceWindow")               \
    X(EGLSurfaceMultisample, "EGLSurfaceMultisample")     \
    X(GL, "GL")                                           \
    X(GLBufferObject, "GLBufferObject")                   \
    X(GLCommand, "GLCommand")                             \
    X(GLContextChunkedMemPool, "GLContextChunkedMemPool") \
    X(GLCopyResource, "GLCopyResource")                   \
    X(GLElementArrayBuffer, "GLElementArrayBuffer")       \
    X(GLGpuScopeTool, "GLGpuScopeTool")                   \
    X(GLQueryMemPool, "GLQueryMemPool")                   \
    X(GLRenderbuffer, "GLRenderbuffer")                   \
    X(GLRenderbufferExternal, "GLRenderbufferExternal")   \
    X(GLShader, "GLShader")                               \
    X(GLShaderCBuffer, "GLShaderCBuffer")                 \
    X(GLShaderPrivateMem, "GLShaderPrivateMem")           \
    X(GLTessBuffer, "GLTessBuffer")                       \
    X(GLTexture, "GLTexture")                             \
    X(GLTextureExternal, "GLTextureExternal")             \
    X(GLTextureImmutable, "GLTextureImmutable")           \
    X(GLVisibility, "GLVisibility")                       \
    X(GLVertexGenericAttrib, "GLVertexGenericAttrib")     \
    X(GLCsSharedVariables, "GLCsSharedVariables")         \
    X(Compiler, "Compiler")                               \
    X(BltLib, "BltLib")                                   \
    X(UniformMemPool, "UniformMemPool")                   \
    X(Preemption, "Preemption")                           \
    X(BinRenderCheckpoint, "BinRenderCheckpoint")         \
    X(CsCheckpoint, "CsCheckpoint")                       \
    X(GLExternalMemory, "GLExternalMemory")

// Who speaks in a debug message.
#define ULX_KHR_DEBUG_SOURCE_LIST(X) \
    X(Api, "UlxDebugSourceApi")      \
    X(Egl, "UlxDebugSourceEgl")      \
    X(App, "UlxDebugSourceApp")      \
    X(Tosc, "UlxDebugSourceTosc")    \
    X(Other, "UlxDebugSourceOther")  \
    X(ThirdParty, "UlxDebugSourceThirdParty")

// What a debug message is about.
#define ULX_KHR_DEBUG_TYPE_LIST(X)            \
    X(Error, "UlxDebugTypeError")             \
    X(Deprecated, "UlxDebugTypeDeprecated")   \
    X(Undefined, "UlxDebugTypeUndefined")     \
    X(Portability, "UlxDebugTypePortability") \
    X(Performance, "UlxDebugTypePerformance") \
    X(Other, "UlxDebugTypeOther")             \
    X(Marker, "UlxDebugTypeMarker")           \
    X(Push, "UlxDebugTypePush")               \
    X(Pop, "UlxDebugTypePop")

// Why a render bucket was closed.
#define ULX_BUCKET_END_REASON_LIST(X)                                 \
    X(Unknown, "Unknown")                                             \
    X(Reset, "Reset")                                                 \
    X(FlushComplete, "FlushComplete")                                 \
    X(FboSwitch, "FboSwitch")                                         \
    X(TexWriteDependency, "TexWriteDependency")                       \
    X(ImgWriteDependency, "ImgWriteDependency")                       \
    X(ColorAttachmentDependency, "ColorAttachmentDependency")         \
    X(DepthAttachmentDependency, "DepthAttachmentDependency")         \
    X(StencilAttachmentDependency, "StencilAttachmentDependency")     \
    X(Punt, "Punt")                                                   \
    X(FullSurfaceInvalidate, "FullSurfaceInvalidate")                 \
    X(BltFramebuffer, "BltFramebuffer")                               \
    X(ReorderFailRenderModeMismatch, "ReorderFailRenderModeMismatch") \
    X(BucketTransfer, "BucketTransfer")                               \
    X(BindDrawFramebuffer, "BindDrawFramebuffer")                     \
    X(FramebufferAttach, "FramebufferAttach")                         \
    X(FramebufferDetach, "FramebufferDetach")                         \
    X(SetDrawBuffer, "SetDrawBuffer")                                 \
    X(MarkBoundObjectDirty, "MarkBoundObjectDirty")                   \
    X(NotifyResourceChanged, "NotifyResourceChanged")                 \
    X(HwMetaSurfaceClearDependency, "HwMetaSurfaceClearDependency")   \
    X(MultiviewStateChange, "MultiviewStateChange")                   \
    X(BufferObjectDependency, "BufferObjectDependency")               \
    X(NonReorderedDispatch, "NonReodrderedDispatch")

// The engines that can carry out a blit.
#define BLT_LIB_ENGINE_LIST(X) \
    X(Pipe3D, "3D")            \
    X(Resolve, "Resolve")      \
    X(K2D, "2D")

#define ULX_ENUMERATOR(name, text) name,
enum class UlxFlushReason : u32 { ULX_FLUSH_REASON_LIST(ULX_ENUMERATOR) Count };
enum class UlxRenderMode : u32 { ULX_RENDER_MODE_LIST(ULX_ENUMERATOR) Count };
enum class UlxFlushModeReason : u32 { ULX_FLUSH_MODE_REASON_LIST(ULX_ENUMERATOR) Count };
enum class UlxMemType : u32 { ULX_MEM_TYPE_LIST(ULX_ENUMERATOR) Count };
enum class UlxKhrDebugSource : u32 { ULX_KHR_DEBUG_SOURCE_LIST(ULX_ENUMERATOR) Count };
enum class UlxKhrDebugType : u32 { ULX_KHR_DEBUG_TYPE_LIST(ULX_ENUMERATOR) Count };
enum class UlxBucketEndReason : u32 { ULX_BUCKET_END_REASON_LIST(ULX_ENUMERATOR) Count };
enum class BltLibEngine : u32 { BLT_LIB_ENGINE_LIST(ULX_ENUMERATOR) Count };
#undef ULX_ENUMERATOR
