// Framebuffer and renderbuffer objects: names, storage, draw and read buffers, invalidation.

#include <algorithm>
#include <limits>
#include <span>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/stream/ulxheldmemory.h"
#include "ulx/tiling/ulxinvalidation.h"
#include "ulx/transfer/ulximagecopy.h"

namespace {

// Shared end of the three storage calls, which differ only in how they choose samples and
// renderToTexture. With no renderbuffer bound it sets no error and allocates nothing.
void RenderbufferStorage(UlxContext* context, GLenum internalFormat, GLsizei width, GLsizei height,
                         u32 samples, bool renderToTexture) {
    UlxLimitHeldMemory(context);
    UlxRenderbufferObject* renderbuffer = context->api.renderbuffer;
    if (!renderbuffer) return;
    context->SetError(renderbuffer->RenderbufferStorage(
        context, {UlxInternalFormat(internalFormat), u32(width), u32(height), samples, renderToTexture}));
}

}  // namespace

// --- Framebuffers

void UlxContext::GlGenFramebuffers(GLsizei n, GLuint* names) {
    SetError(framebuffers->GenerateNames(n, names));
}

// Each test excludes the opposite target, so GL_FRAMEBUFFER passes both and binds the object for
// drawing and for reading. The status is recorded first, and without an object both bindings stay
// as they were.
void UlxContext::GlBindFramebuffer(GLenum target, GLuint name) {
    UlxRef<UlxFramebufferObject> framebuffer(this);
    SetError(framebuffers->AcquireOrCreate(this, name, false, &framebuffer));
    if (!framebuffer) return;
    if (target != GL_READ_FRAMEBUFFER) SetError(UlxBindings::BindDrawFramebuffer(this, framebuffer.Get()));
    if (target != GL_DRAW_FRAMEBUFFER) UlxBindings::BindReadFramebuffer(this, framebuffer.Get());
}

void UlxContext::GlDeleteFramebuffers(GLsizei n, const GLuint* names) {
    UlxFramebufferObject* window = UlxBindings::DefaultFbo(this, GL_DRAW_FRAMEBUFFER);
    // A negative n becomes an empty span here; converted directly to the span's unsigned size it
    // would be huge.
    for (const GLuint& name : std::span(names, std::max(n, 0))) {
        if (name == 0) continue;
        const UlxGlObject* framebuffer = framebuffers->Lookup(name);
        // The window's framebuffer replaces a bound one before its name is deleted, so neither
        // binding is left on a deleted object. Names are finished one at a time, so a repeated
        // name is looked up again only after its first deletion.
        if (framebuffer == api.readFramebuffer) UlxBindings::BindReadFramebuffer(this, window);
        if (framebuffer == api.drawFramebuffer) SetError(UlxBindings::BindDrawFramebuffer(this, window));
        framebuffers->DeleteList(1, &name, this);
    }
}

GLboolean UlxContext::GlIsFramebuffer(GLuint name) {
    return name != 0 && framebuffers->HasObject(name);
}

// IsComplete gives the GL status value itself, not a yes or no, so it is returned as it is.
GLenum UlxContext::GlCheckFramebufferStatus(GLenum target) {
    UlxFramebufferObject* framebuffer = UlxBindings::GetFramebufferObject(this, target);
    return framebuffer ? framebuffer->IsComplete() : GL_FRAMEBUFFER_UNDEFINED;
}

void UlxContext::GlFramebufferParameteri(GLenum target, GLenum pname, GLint value) {
    UlxFramebufferObject* framebuffer = UlxBindings::GetFramebufferObject(this, target);
    if (!framebuffer) return;
    framebuffer->SetDefaultState(pname, value);
    if (framebuffer->dirty) api.gfxDirtyBits |= UlxGfxDirty::kFramebuffer;
}

void UlxContext::GlGetFramebufferParameteriv(GLenum target, GLenum pname, GLint* params) {
    if (const UlxFramebufferObject* framebuffer = UlxBindings::GetFramebufferObject(this, target))
        framebuffer->GetDefaultState(pname, params);
}

// Turns the list into one bit per slot: GL_COLOR_ATTACHMENT0, GL_NONE, GL_COLOR_ATTACHMENT2 gives
// 1 + 4 = 5. Which attachment a slot names is lost, which works because the DrawBuffers check lets
// slot i of a framebuffer object name only attachment i or GL_NONE.
void UlxContext::GlDrawBuffers(GLsizei n, const GLenum* buffers) {
    u32 mask = 0;
    for (GLsizei i = 0; i < std::min<GLsizei>(n, kUlxDrawBuffers); ++i)
        mask |= u32(buffers[i] != GL_NONE) << i;
    api.drawFramebuffer->SetDrawBuffer(mask);
    if (api.drawFramebuffer->dirty) UlxBindings::NotifyDrawFramebufferChanged(this);
}

void UlxContext::GlReadBuffer(GLenum mode) {
    u32& readBuffer = api.readFramebuffer->readBuffer;
    if (mode == GL_NONE) readBuffer = UlxFramebufferObject::kNoReadBuffer;
    if (mode == GL_BACK) readBuffer = 0;
    // The subtraction is unsigned, so modes below GL_COLOR_ATTACHMENT0, such as GL_NONE and
    // GL_BACK, wrap to large values and fail the test. GL_COLOR_ATTACHMENT2 stores 2.
    if (mode - GL_COLOR_ATTACHMENT0 < kUlxColorAttachments) readBuffer = mode - GL_COLOR_ATTACHMENT0;
}

void UlxContext::GlInvalidateSubFramebuffer(GLenum target, GLsizei count, const GLenum* attachments, GLint x,
                                            GLint y, GLsizei width, GLsizei height) {
    // Invalidation only permits the contents to be dropped, so leaving it out keeps rendering
    // correct.
    if (settings->ignoreInvalidation || count < 1) return;
    UlxFramebufferObject* framebuffer = UlxBindings::AcquireFramebuffer(this, target);
    if (!framebuffer) return;
    const UlxRect area = framebuffer->Area();
    const UlxRect rect = UlxClipRegion(x, y, width, height, area);
    // An empty clipped rectangle ends the call without effect. The last argument says whether the
    // rectangle covers the whole framebuffer.
    if (rect != UlxRect{})
        UlxInvalidation::InvalidateSubFramebuffer(this, framebuffer, rect, {attachments, u32(count)},
                                                  rect == area);
}

void UlxContext::GlInvalidateFramebuffer(GLenum target, GLsizei count, const GLenum* attachments) {
    // The largest size is cut down to the framebuffer's area: for 640 by 480 the rectangle becomes
    // exactly that area, and the call counts as a whole invalidation.
    constexpr GLsizei kAll = std::numeric_limits<GLsizei>::max();
    GlInvalidateSubFramebuffer(target, count, attachments, 0, 0, kAll, kAll);
}

void UlxContext::GlDiscardFramebufferEXT(GLenum target, GLsizei count, const GLenum* attachments) {
    if (settings->glExtExtDiscardFramebuffer) GlInvalidateFramebuffer(target, count, attachments);
}

// --- Renderbuffers

void UlxContext::GlGenRenderbuffers(GLsizei n, GLuint* names) {
    SetError(shareGroup->renderbuffers->GenerateNames(n, names));
}

void UlxContext::GlBindRenderbuffer(GLenum, GLuint name) {
    UlxRef<UlxRenderbufferObject> renderbuffer(this);
    // Name 0 has no object here, unlike for framebuffers: the reference stays empty and null is
    // bound. Code that uses api.renderbuffer must therefore allow for null.
    if (name != 0) {
        SetError(shareGroup->renderbuffers->AcquireOrCreate(this, name, false, &renderbuffer));
        if (!renderbuffer) return;
    }
    UlxBindings::BindRenderbuffer(this, renderbuffer.Get());
}

void UlxContext::GlDeleteRenderbuffers(GLsizei n, const GLuint* names) {
    for (const GLuint& name : std::span(names, std::max(n, 0))) {
        if (const auto renderbuffer = shareGroup->renderbuffers->Acquire<UlxRenderbufferObject>(this, name)) {
            // The object is unbound and detached while the reference still holds it, and only then
            // is its name deleted. Framebuffers that are not bound are left alone, as GL
            // prescribes.
            if (renderbuffer.Get() == api.renderbuffer) UlxBindings::BindRenderbuffer(this, nullptr);
            UlxBindings::DetachFromBoundFramebuffers(this, renderbuffer.Get());
        }
        shareGroup->renderbuffers->DeleteList(1, &name, this);
    }
}

GLboolean UlxContext::GlIsRenderbuffer(GLuint name) {
    return name != 0 && shareGroup->renderbuffers->HasObject(name);
}

void UlxContext::GlRenderbufferStorage(GLenum, GLenum internalFormat, GLsizei width, GLsizei height) {
    // A setting can turn plain storage into multisampled storage: 4 gives four samples with
    // renderToTexture set, 0 gives ordinary storage.
    const u32 forced = settings->forcedRenderbufferRttSamples;
    RenderbufferStorage(this, internalFormat, width, height, forced, forced != 0);
}

void UlxContext::GlRenderbufferStorageMultisample(GLenum, GLsizei samples, GLenum internalFormat,
                                                  GLsizei width, GLsizei height) {
    RenderbufferStorage(this, internalFormat, width, height, samples, false);
}

void UlxContext::GlRenderbufferStorageMultisampleEXT(GLenum, GLsizei samples, GLenum internalFormat,
                                                     GLsizei width, GLsizei height) {
    const u32 forced = settings->forcedRenderbufferRttSamples;
    // A forced count replaces the requested one: a request for 2 with 4 forced gives 4. Unlike in
    // GlRenderbufferStorage, renderToTexture comes from its own setting and not from the forced
    // count.
    RenderbufferStorage(this, internalFormat, width, height, forced ? forced : samples,
                        settings->msaaRenderToTextureOptimisation);
}

void UlxContext::GlGetRenderbufferParameteriv(GLenum target, GLenum pname, GLint* params) {
    const UlxRenderbufferObject* renderbuffer = UlxBindings::GetRenderbufferObject(this, target);
    if (!renderbuffer) return;
    // The name is translated first because both sources below take level parameters. A
    // renderbuffer without a resource answers with defaults.
    const GLenum parameter = UlxObjectQueries::LevelParameterOf(pname);
    *params = renderbuffer->resource
                  ? UlxObjectQueries::GetSubResourceInfo(renderbuffer->resource->SubResource(0), parameter)
                  : UlxObjectQueries::GetRenderbufferDefault(parameter);
}
