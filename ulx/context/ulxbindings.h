#pragma once

#include "include/gles.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxtypes.h"

class EglSurface;
class UlxContext;
class UlxFramebufferObject;
class UlxGlObject;
class UlxRenderbufferObject;
class UlxResource;
class UlxSamplerObject;
class UlxSyncObject;
class UlxTextureObject;
class UlxTransformFeedbackObject;
class UlxVertexArrayObject;
struct pvn_syncobj;
struct UlxFramebufferAttachment;
enum class UlxFramebufferAttachmentType : u32;
enum class UlxSurfaceSide : u32;

// What a context has bound besides texture units and buffer targets. Each binding holds a reference on its
// object; changing one marks the state that depends on it.
namespace UlxBindings {

// Makes the default framebuffer with its read companion and enters it under name 0, for a new context.
UlxStatus CreateDefaultFbo(UlxContext* context);

// Ends the rendering to the previous framebuffer. The binding has changed even after a failure, which is one
// of the multisample preparation. Both functions ignore null.
UlxStatus BindDrawFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer);
// The default framebuffer stands for its read companion.
void BindReadFramebuffer(UlxContext* context, UlxFramebufferObject* framebuffer);
void BindRenderbuffer(UlxContext* context, UlxRenderbufferObject* renderbuffer);
void BindVertexArray(UlxContext* context, UlxVertexArrayObject* vertexArray);
void BindTransformFeedback(UlxContext* context, UlxTransformFeedbackObject* feedback);
// From every transform feedback object of the context, and from the generic binding point.
void UnbindAllTransformFeedbackBuffers(UlxContext* context);

// The objects of name 0; null before they are made. For GL_READ_FRAMEBUFFER the read companion.
UlxFramebufferObject* DefaultFbo(const UlxContext* context, GLenum target);
UlxVertexArrayObject* DefaultVao(const UlxContext* context);
UlxTransformFeedbackObject* DefaultXFb(const UlxContext* context);
// What is bound to a target; null when there is no such target.
UlxFramebufferObject* GetFramebufferObject(const UlxContext* context, GLenum target);
UlxRenderbufferObject* GetRenderbufferObject(const UlxContext* context, GLenum target);

// The sampler of a name, which is made at its first use. Failed: the name
// was never generated.
UlxStatus GetSamplerObject(UlxContext* context, u32 name, UlxRef<UlxSamplerObject>* sampler);

// eglBindTexImage: the 2D texture of the active unit shows the surface, until ReleaseTexImage of its name.
// Left alone is a texture that has got other contents meanwhile.
UlxStatus BindTexImage(UlxContext* context, EglSurface* surface, u32* textureName);
UlxStatus ReleaseTexImage(UlxContext* context, u32 textureName, EglSurface* surface);
// Whether the texture still shows the surface.
bool ShowsTexImage(UlxContext* context, u32 textureName, EglSurface* surface);

// Acquires the back buffer behind the default framebuffer of a target, unless the context has it.
void AcquireDefaultFboBuffers(UlxContext* context, GLenum target);
// What is bound to the target; if that is the default framebuffer, with its back buffer.
UlxFramebufferObject* AcquireFramebuffer(UlxContext* context, GLenum target);
// As AcquireFramebuffer, for a transfer that reads or writes the pixels: what a window preserves is there
// afterwards.
UlxFramebufferObject* AcquireFramebufferContents(UlxContext* context, GLenum target);
// What the GPU has to wait for before it uses the back buffer; null when there is nothing.
pvn_syncobj* GetFenceSyncObj(UlxContext* context, UlxSurfaceSide side);
bool IsSyncObjectSignaled(const UlxContext* context, const UlxSyncObject* sync);

// The object has another resource, or is about to get other images or an upload in the one it has. The bound
// framebuffers that have it attached look at it again at once. That ends their render pass, so what was drawn
// before stays before. All others, also those of other contexts, see its new storageVersion before they are
// used.
void UpdateBoundFramebuffer(UlxContext* context, UlxTextureObject* texture);
void UpdateBoundFramebuffer(UlxContext* context, UlxRenderbufferObject* renderbuffer);
// An image, or nothing, for a point of a bound framebuffer. A failure is one of PrepareMultisampling.
UlxStatus AttachImage(UlxContext* context, UlxFramebufferObject* framebuffer,
                      UlxFramebufferAttachmentType type, const UlxFramebufferAttachment& attachment,
                      u32 views);
// A texture or renderbuffer is being deleted.
void DetachFromBoundFramebuffers(UlxContext* context, UlxGlObject* object);
// Gives the draw framebuffer its multisampled images, if it is likely to be rendered directly.
UlxStatus PrepareMultisampling(UlxContext* context);
// The attachments or draw buffers of the draw framebuffer have changed, or another one is bound.
void NotifyDrawFramebufferChanged(UlxContext* context);
// Tells the next swap which of these tests are on while the window is drawn to.
void NoteDepthStencilTests(UlxContext* context);
// The resource has other memory or another layout: marks the framebuffers and units that have it bound.
void NotifyResourceChanged(UlxContext* context, UlxResource* resource);
// Something else than rendering is about to write the resource, be it the CPU or a copy on the GPU. What the
// application has said of the contents by glInvalidateFramebuffer is void then (UlxResource::overwriteCount).
// Null is ignored.
void NotifyResourceAsyncBltOccurred(UlxResource* resource);
void UpdateLocalWorkGroups(UlxContext* context, u32 x, u32 y, u32 z);

// What the pipeline in use has; nothing without one.
bool IsVsEnabled(const UlxContext* context);
bool IsFsEnabled(const UlxContext* context);
bool IsGsEnabled(const UlxContext* context);
bool IsCsEnabled(const UlxContext* context);
bool IsTessEnabled(const UlxContext* context);
bool IsAtomicCounterActive(UlxContext* context);
bool IsSsboActive(UlxContext* context);
bool ActivePipelineUsesUAV(UlxContext* context);
bool AreCbsFullyMapped(UlxContext* context);
// Transform feedback is active and not paused.
bool IsXFbEnabled(const UlxContext* context);
bool IsDrawFboYuv(const UlxContext* context);

}  // namespace UlxBindings
