// The commands that attach images to a framebuffer, and the query for what is attached.

#include <optional>

#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtextureobject.h"
#include "ulx/transfer/ulxteximage.h"

namespace {

using Kind = UlxFramebufferAttachment::Kind;

// Plain and layered textures share one type here; the query for GL_FRAMEBUFFER_ATTACHMENT_LAYERED
// tells them apart. Kinds not listed count as nothing attached.
GLenum ObjectTypeOf(Kind kind) {
    switch (kind) {
        case Kind::Texture:
        case Kind::LayeredTexture:
            return GL_TEXTURE;
        case Kind::Renderbuffer:
            return GL_RENDERBUFFER;
        case Kind::WindowSurface:
            return GL_FRAMEBUFFER_DEFAULT;
        default:
            return GL_NONE;
    }
}

// Answers one query from the attachment's own fields where it can, and from the attached image for
// encoding, component type and bit sizes. An empty result means that the name isn't known, which
// differs from a valid answer of 0.
std::optional<u32> AttachmentParameter(const UlxContext* context, const UlxFramebufferAttachment& attachment,
                                       GLenum pname) {
    const UlxTextureObject* texture = attachment.Texture();
    // Attachments without a texture get the dimension None, so the query for the cube map face
    // answers GL_NONE for them without looking at the face.
    const UlxDimensionType dimension = texture ? texture->dimension : UlxDimensionType::None;
    const UlxSubResource* image = attachment.SubResource();
    switch (pname) {
        case GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE:
            return ObjectTypeOf(attachment.kind);
        case GL_FRAMEBUFFER_ATTACHMENT_OBJECT_NAME:
            return UlxObjectQueries::GetGlObjectName(attachment.object);
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LEVEL:
            return attachment.level;
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_CUBE_MAP_FACE:
            return dimension == UlxDimensionType::CubeMap || dimension == UlxDimensionType::CubeMapArray
                       ? UlxCubemapFaceToUlxTextureType(attachment.face)
                       : GL_NONE;
        // Both names read the same field, because the multiview command stores its first view as
        // the layer.
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LAYER:
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_BASE_VIEW_INDEX_OVR:
            return attachment.layer;
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_SAMPLES_EXT:
            return attachment.samples;
        case GL_FRAMEBUFFER_ATTACHMENT_LAYERED:
            return attachment.kind == Kind::LayeredTexture;
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_NUM_VIEWS_OVR:
            // The number of views is taken from the context, not from the attachment that is asked
            // about.
            return context->api.views;
        case GL_FRAMEBUFFER_ATTACHMENT_COLOR_ENCODING:
            return image ? UlxObjectQueries::GetSubResourceInfo(image, pname) : GL_LINEAR;
        case GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE:
            return UlxObjectQueries::GetSubResourceInfo(image, pname);
        default:
            // The size names from red to stencil have consecutive values, so a range test covers
            // them. LevelParameterOf turns them into the matching names for a texture level.
            if (pname < GL_FRAMEBUFFER_ATTACHMENT_RED_SIZE || pname > GL_FRAMEBUFFER_ATTACHMENT_STENCIL_SIZE)
                return std::nullopt;
            return UlxObjectQueries::GetSubResourceInfo(image, UlxObjectQueries::LevelParameterOf(pname));
    }
}

}  // namespace

// The renderbuffer target is left unnamed because it isn't looked at. The default framebuffer
// takes no attachments, so the command has no effect on it.
void UlxContext::GlFramebufferRenderbuffer(GLenum target, GLenum point, GLenum, GLuint name) {
    UlxFramebufferObject* framebuffer = UlxBindings::GetFramebufferObject(this, target);
    if (!framebuffer || framebuffer->IsDefault()) return;
    const UlxFramebufferAttachmentType type = UlxAttachmentTypeOf(point);
    // This reference has to live until AttachImage is done, since the attachment is filled with
    // the bare pointer.
    const auto renderbuffer = shareGroup->renderbuffers->Acquire<UlxRenderbufferObject>(this, name);
    // If no renderbuffer is acquired, the attachment stays empty, and attaching it takes away what
    // was at this point.
    UlxFramebufferAttachment attachment;
    if (renderbuffer) {
        attachment = {.object = renderbuffer.Get(), .kind = Kind::Renderbuffer};
        // A failure here is recorded, but the attachment is still passed on below.
        SetError(attachment.FollowStorage(this, type));
    }
    binLog.DriverFlow("Attaching framebuffer renderbuffer: FBO %p", framebuffer);
    // The last argument is the number of views, and a renderbuffer is attached with a single one.
    SetError(UlxBindings::AttachImage(this, framebuffer, type, attachment, 1));
}

void UlxContext::GlFramebufferTexture2D(GLenum target, GLenum attachment, GLenum textarget, GLuint texture,
                                        GLint level) {
    // Zero samples asks for no multisampling, yet the call goes through the function below, so a
    // forced sample count applies to plain 2D attachments too.
    GlFramebufferTexture2DMultisampleEXT(target, attachment, textarget, texture, level, 0);
}

void UlxContext::GlFramebufferTexture2DMultisampleEXT(GLenum target, GLenum attachment, GLenum textarget,
                                                      GLuint texture, GLint level, GLsizei samples) {
    // A setting other than 0 replaces the caller's number: with 4 forced, a request for 0 or 2
    // samples becomes 4.
    const u32 forced = settings->forcedTextureRttSamples;
    // The texture target is turned into a cube map face here, the one thing about it that is
    // passed on. A negative level becomes a very large unsigned one: -1 turns into 4294967295.
    SetError(UlxTexImages::FramebufferTexture(this, {.target = target,
                                                     .attachment = attachment,
                                                     .texture = texture,
                                                     .level = u32(level),
                                                     .face = UlxTextureTypeToUlxCubemapFace(textarget),
                                                     .samples = forced ? forced : u32(samples)}));
}

void UlxContext::GlFramebufferTextureLayer(GLenum target, GLenum attachment, GLuint texture, GLint level,
                                           GLint layer) {
    // A single layer is a multiview attachment with one view that starts at that layer. The
    // samples are 0 here, so the forced number isn't applied on this path.
    GlFramebufferTextureMultisampleMultiviewOVR(target, attachment, texture, level, 0, layer, 1);
}

// The depth offset of a 3D texture serves as the layer, and the texture target isn't used.
void UlxContext::GlFramebufferTexture3DOES(GLenum target, GLenum attachment, GLenum, GLuint texture,
                                           GLint level, GLint zoffset) {
    GlFramebufferTextureLayer(target, attachment, texture, level, zoffset);
}

void UlxContext::GlFramebufferTexture(GLenum target, GLenum attachment, GLuint texture, GLint level) {
    // No layer is given: the layered flag stands for the whole level, and the forced sample count
    // isn't consulted.
    SetError(UlxTexImages::FramebufferTexture(this, {.target = target,
                                                     .attachment = attachment,
                                                     .texture = texture,
                                                     .level = u32(level),
                                                     .layered = true}));
}

void UlxContext::GlFramebufferTextureMultiviewOVR(GLenum target, GLenum attachment, GLuint texture,
                                                  GLint level, GLint baseView, GLsizei views) {
    // This command has no sample count of its own, so the setting fills the place, and 0 means
    // that nothing is forced. The samples come before the first view in the argument list; both
    // are integers, so the compiler wouldn't notice an exchange.
    GlFramebufferTextureMultisampleMultiviewOVR(target, attachment, texture, level,
                                                settings->forcedTextureRttSamples, baseView, views);
}

// Layer and multiview commands end here. The sample count is used as given, because the callers
// have already decided about the forced one.
void UlxContext::GlFramebufferTextureMultisampleMultiviewOVR(GLenum target, GLenum attachment, GLuint texture,
                                                             GLint level, GLsizei samples, GLint baseView,
                                                             GLsizei views) {
    // The number of views is kept between 1 and kViewPasses, so 0 becomes 1. The clamp works on
    // unsigned values, so a negative number counts as a huge one and ends at the upper limit.
    SetError(UlxTexImages::FramebufferTexture(
        this, {.target = target,
               .attachment = attachment,
               .texture = texture,
               .level = u32(level),
               .layer = u32(baseView),
               .samples = u32(samples),
               .views = std::clamp<u32>(views, 1, UlxFramebufferObject::kViewPasses)}));
}

void UlxContext::GlGetFramebufferAttachmentParameteriv(GLenum target, GLenum attachment, GLenum pname,
                                                       GLint* params) {
    const UlxFramebufferObject* framebuffer = UlxBindings::AcquireFramebuffer(this, target);
    if (!framebuffer) return;
    // The value is written only if the name is known. Otherwise, and also when there is no
    // framebuffer, the caller's variable keeps what it held.
    if (const auto value =
            AttachmentParameter(this, framebuffer->AttachmentAt(UlxAttachmentTypeOf(attachment)), pname))
        *params = *value;
}
