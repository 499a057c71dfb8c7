// The checks of the commands that attach images to a framebuffer, and of the query for what is attached.

#include "ulx/command/imagechecks.h"
#include "ulx/context/ulxbindings.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/object/ulxtextureobject.h"

namespace {

using Kind = UlxFramebufferAttachment::Kind;

// The limit comes from the number of view passes that the framebuffer object provides for, so both
// multiview commands follow that constant when it changes. Their messages call it MAX_VIEWS_OVR.
constexpr GLsizei kMaxViews = UlxFramebufferObject::kViewPasses;

// Covers the attachments of framebuffer objects only. The names of the window's own buffers, such
// as GL_BACK, are let in separately by GetFramebufferAttachmentParameteriv.
bool IsAttachmentPoint(GLenum attachment) {
    return UlxIsColorAttachment(attachment) || UlxIsDepthStencilAttachment(attachment);
}

// The target must have passed its enum check before this is called, because the object found for
// it is dereferenced at once. Each check here keeps to that order.
bool IsDefaultBound(const UlxContext* context, GLenum target) {
    return UlxBindings::GetFramebufferObject(context, target)->IsDefault();
}

// Empty for name 0.
UlxRef<UlxTextureObject> FindTexture(UlxContext* context, GLuint name) {
    // Name 0 never reaches the share group. Callers can therefore treat "no name" and "no such
    // texture" alike, or test the name first where the two must differ.
    return name ? context->shareGroup->textures->Acquire<UlxTextureObject>(context, name)
                : UlxRef<UlxTextureObject>(context);
}

// Gives InvalidEnum for anything that is no attachment. Where a caller places it among its other
// checks decides which error wins when several arguments are bad.
UlxStatus CheckAttachmentPoint(UlxContext* context, GLenum attachment) {
    ULX_REFUSE_IF(!IsAttachmentPoint(attachment), InvalidEnum, "framebuffer attachment %d is an invalid enum",
                  attachment);
    return UlxStatus::Ok;
}

// What the commands with a `textarget` check once that and the level are known to be good.
UlxStatus FramebufferTextureParamValidate(UlxContext* context, GLenum target, GLenum attachment,
                                          GLenum textarget, GLuint name) {
    // The default framebuffer is refused before the attachment is looked at, so a bad attachment
    // on it gives InvalidOperation. The layer check further down has these two the other way round
    // and gives InvalidEnum for the same arguments.
    ULX_REFUSE_IF(IsDefaultBound(context, target), InvalidOperation,
                  "the FBO from target %d is NULL or is the default FBO", target);
    ULX_TRY(CheckAttachmentPoint(context, attachment));
    // Name 0 detaches whatever is there, so there is no texture to compare with the textarget.
    if (name == 0) return UlxStatus::Ok;

    // The reference is kept in a local so that the texture stays held while its dimension is read.
    const auto texture = FindTexture(context, name);
    ULX_REFUSE_IF(!texture, InvalidOperation, "texture %d is NULL", name);
    // The texture's own dimension must equal the one that the textarget stands for. A 3D texture
    // passed with GL_TEXTURE_2D, for example, does not match.
    const bool matches = texture->dimension == UlxTextureTypeToUlxDimensionType(textarget);
    // This reports without returning, unlike the refusals around it. The checks below still run on
    // a mismatched texture, and the result is kept in `matches` for the last line.
    if (!matches)
        ULX_REPORT(InvalidOperation,
                   "texture object textarget %d does not match the dimensions of texture %d", textarget,
                   name);
    // An external texture can only be the first colour attachment. The test reads the texture's
    // real dimension, so it applies whether or not the textarget matched.
    ULX_REFUSE_IF(
        attachment != GL_COLOR_ATTACHMENT0 && texture->dimension == UlxDimensionType::External,
        InvalidOperation,
        "attachment must be set to GL_COLOR_ATTACHMENT0 with a textarget set to GL_TEXTURE_EXTERNAL_OES");
    // Only glFramebufferTexture3DOES gets here with any target. A buffer is no image to render to.
    ULX_REFUSE_IF(matches && texture->dimension == UlxDimensionType::Buffer, InvalidOperation,
                  "texture %d dimension is not supported", name);
    // The mismatch was already reported above, so only its status is left to return, and it has to
    // be the same code as in that report.
    return matches ? UlxStatus::Ok : UlxStatus::InvalidOperation;
}

// Tests one chosen layer and the level against the limits of the texture's dimension, not against
// the size of this texture. The caller has already refused negative values, so the conversion of
// the layer to unsigned keeps its value.
UlxStatus CheckLayer(UlxContext* context, const UlxTextureObject& texture, GLint level, u32 layer) {
    const UlxSettings& settings = *context->settings;
    // Shared by the array cases below. With a limit of 2048 the last layer that passes is 2047.
    const bool isArrayLayer = layer < settings.maxArrayTextureLayers;
    switch (texture.dimension) {
        case UlxDimensionType::Tex3D:
            // For a 3D texture the layer is a slice along the depth, so it's bounded by the 3D
            // size and not by the array limit.
            ULX_REFUSE_IF(
                layer >= settings.max3dTextureSize || !UlxIsLevelOf(settings.max3dTextureSize, level),
                InvalidValue,
                "texture level %d is greater than log base 2 of GL_MAX_3D_TEXTURE_SIZE or texture layer %d "
                "is larger than GL_MAX_3D_TEXTURE_SIZE - 1",
                level, layer);
            break;
        case UlxDimensionType::Tex2DArray:
            ULX_REFUSE_IF(!isArrayLayer || !UlxIsLevelOf(settings.maxTextureSize, level), InvalidValue,
                          "texture level %d is greater than log base 2 of GL_MAX_TEXTURE_SIZE or texture "
                          "layer %d is larger than GL_MAX_ARRAY_TEXTURE_LAYERS - 1",
                          level, layer);
            break;
        case UlxDimensionType::CubeMap:
            // For a plain cube map the layer picks a face, so it has to be below the number of
            // faces.
            ULX_REFUSE_IF(layer >= kUlxCubemapFaces || !UlxIsLevelOf(settings.maxCubeMapTextureSize, level),
                          InvalidValue,
                          "texture level %d is greater than log base 2 of GL_MAX_CUBE_MAP_TEXTURE_SIZE or "
                          "texture layer %d is larger than NumFaces-1",
                          level, layer);
            break;
        case UlxDimensionType::CubeMapArray:
            // Layers of a cube map array count single faces, so the division gives the cube. With
            // six faces, layer 13 is face 1 of cube 2. The layer has to stay below the array limit
            // and the cube below the slice limit.
            ULX_REFUSE_IF(!isArrayLayer || layer / kUlxCubemapFaces >= settings.textureSliceLimit ||
                              !UlxIsLevelOf(settings.max3dTextureSize, level),
                          InvalidValue,
                          "texture level %d is greater than log base 2 of GL_MAX_3D_TEXTURE_SIZE or texture "
                          "layer %d is larger than GL_MAX_3D_TEXTURE_SIZE - 1 or texture layer %d is larger "
                          "than GL_MAX_ARRAY_TEXTURE_LAYERS - 1",
                          level, layer, layer);
            break;
        case UlxDimensionType::Tex2DMultisampleArray:
            // Multisample textures have no mipmaps, so level 0 is the only one that passes.
            ULX_REFUSE_IF(!isArrayLayer || level != 0, InvalidValue,
                          "texture level %d must be greater than zero or layer %d is larger than "
                          "GL_MAX_ARRAY_TEXTURE_LAYERS - 1",
                          level, layer);
            break;
        // The other dimensions, such as a plain 2D texture, have no layer to choose. That is a
        // wrong kind of object and not a wrong number, hence InvalidOperation where the cases
        // above give InvalidValue.
        default:
            ULX_REFUSE(InvalidOperation,
                       "texture %d is not a three-dimensional or two-dimensional array texture",
                       texture.Name());
    }
    return UlxStatus::Ok;
}

// Shared by glFramebufferTextureLayer and both multiview commands, which pass their base view as
// the layer. It goes from the enums to the bound framebuffer and then to the texture, and the
// first failure decides the error.
UlxStatus GlFramebufferTextureLayerParamValidate(UlxContext* context, GLenum target, GLenum attachment,
                                                 GLuint name, GLint level, GLint layer) {
    ULX_TRY(FramebufferTargetParamValidate(context, target));
    ULX_TRY(CheckAttachmentPoint(context, attachment));
    ULX_REFUSE_IF(IsDefaultBound(context, target), InvalidOperation,
                  "the framebuffer object is NULL or it is the default FBO from framebuffer target %d",
                  target);
    // When detaching, the level and the layer are ignored, so even negative ones pass with name 0.
    if (name == 0) return UlxStatus::Ok;
    // Has to come before CheckLayer, which takes the layer as unsigned. It also comes before the
    // lookup, so a negative number gives InvalidValue even when the texture doesn't exist.
    ULX_REFUSE_IF(layer < 0 || level < 0, InvalidValue, "texture layer %d or texture level %d is negative",
                  layer, level);
    const auto texture = FindTexture(context, name);
    ULX_REFUSE_IF(!texture, InvalidOperation, "unable to create texture levels for texture %d", name);
    return CheckLayer(context, *texture, level, layer);
}

// For a texture that is attached with all its layers.
UlxStatus CheckLevel(UlxContext* context, const UlxTextureObject& texture, GLint level) {
    // The caller has refused negative levels, so only upper bounds are tested from here on. First
    // comes the limit for the dimension, then the levels that the texture really has.
    const UlxSettings& settings = *context->settings;
    switch (texture.dimension) {
        case UlxDimensionType::Tex2D:
        case UlxDimensionType::Tex2DArray:
        case UlxDimensionType::Tex3D:
            // The limit depends on the dimension. 3D textures have a size limit of their own,
            // while 2D textures and 2D arrays share the general one.
            ULX_REFUSE_IF(
                !UlxIsLevelOf(texture.dimension == UlxDimensionType::Tex3D ? settings.max3dTextureSize
                                                                           : settings.maxTextureSize,
                              level),
                InvalidValue, "texture level %d is greater than log base 2 of GL_MAX_TEXTURE_SIZE", level);
            break;
        case UlxDimensionType::CubeMap:
        case UlxDimensionType::CubeMapArray:
            // The error code is the same as for the other dimensions, but no message text goes
            // with it.
            if (!UlxIsLevelOf(settings.maxCubeMapTextureSize, level))
                return UlxRefuseSilently(context, UlxStatus::InvalidValue);
            break;
        case UlxDimensionType::Tex2DMultisample:
        case UlxDimensionType::Tex2DMultisampleArray:
            ULX_REFUSE_IF(level > 1, InvalidValue,
                          "texture level %d is greater than log base 2 of GL_MAX_3D_TEXTURE_SIZE", level);
            break;
        // Dimensions without a case, such as Buffer and External, can't be attached by this
        // command at all.
        default:
            ULX_REFUSE(InvalidOperation, "texture %d dimension is not supported", texture.Name());
    }
    // Textures with layers are also held to the levels they were given: with a levelCount of 5,
    // levels 0 to 4 pass and 5 is refused. A texture without a resource skips this, since there is
    // nothing to read the count from, and FramebufferTexture refuses it right afterwards.
    ULX_REFUSE_IF(
        UlxHasLayers(texture.dimension) && texture.resource && u32(level) >= texture.resource->levelCount,
        InvalidValue, "texture level %d is greater than number of levels specified", level);
    return UlxStatus::Ok;
}

// False for name 0 and for a texture that doesn't exist, so detaching isn't refused here. The
// layer check, which both callers also run, is what refuses a missing texture.
bool IsOtherThanArray(UlxContext* context, GLuint name) {
    const auto texture = FindTexture(context, name);
    return texture && texture->dimension != UlxDimensionType::Tex2DArray;
}

// The conversion to unsigned lets one comparison catch negative counts as well: -1 becomes
// 4294967295, which is above the limit. A count of 0 passes.
UlxStatus CheckSampleCount(UlxContext* context, GLsizei samples) {
    ULX_REFUSE_IF(u32(samples) > context->settings->maxSamples, InvalidValue,
                  "samples is greater than GL_MAX_SAMPLES");
    return UlxStatus::Ok;
}

// Whether a parameter may be asked of an attachment of this kind.
UlxStatus JudgeAttachmentParameter(GLenum pname, Kind kind) {
    // The error depends on what is attached and not on the parameter. Asking for the texture level
    // gives InvalidOperation where nothing is attached, but InvalidEnum on a window surface.
    const UlxStatus refusal = kind == Kind::None ? UlxStatus::InvalidOperation : UlxStatus::InvalidEnum;
    switch (pname) {
        // The type may be asked even where nothing is attached, since that is how a program finds
        // out that the attachment is empty.
        case GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE:
            return kind != Kind::LayeredTexture ? UlxStatus::Ok : refusal;
        case GL_FRAMEBUFFER_ATTACHMENT_OBJECT_NAME:
            return kind != Kind::LayeredTexture && kind != Kind::WindowSurface ? UlxStatus::Ok : refusal;
        // These describe one chosen image of a texture, so no other kind of attachment has an
        // answer to them.
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LEVEL:
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_CUBE_MAP_FACE:
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LAYER:
        case GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_SAMPLES_EXT:
            return kind == Kind::Texture ? UlxStatus::Ok : refusal;
        // Tells whether all layers are attached or only one, so both texture kinds can answer it.
        case GL_FRAMEBUFFER_ATTACHMENT_LAYERED:
            return kind == Kind::Texture || kind == Kind::LayeredTexture ? UlxStatus::Ok : refusal;
        // Parameters without a case, such as the component sizes, need only that something is
        // attached.
        default:
            return kind != Kind::None ? UlxStatus::Ok : refusal;
    }
}

}  // namespace

UlxStatus UlxGlCheck::FramebufferRenderbuffer(UlxContext* context, GLenum target, GLenum attachment,
                                              GLenum renderbufferTarget, GLuint name) {
    // The renderbuffer target counts only when there is a name. With name 0 the command detaches
    // and any value passes for it.
    ULX_REFUSE_IF(!UlxIsFramebufferTarget(target) || (renderbufferTarget != GL_RENDERBUFFER && name != 0) ||
                      !IsAttachmentPoint(attachment),
                  InvalidEnum, "frambuffer target %d or attachment %d is an invalid enum", target,
                  attachment);
    // The name must already have an object in the share group. Name 0 is left out because it
    // detaches.
    ULX_REFUSE_IF(
        name != 0 && !context->shareGroup->renderbuffers->HasObject(name), InvalidOperation,
        "renderbuffer object %d is not zero or it is not the name of an existing renderbuffer object", name);
    // Comes last, so on the default framebuffer a bad enum or an unknown name is reported first.
    ULX_REFUSE_IF(IsDefaultBound(context, target), InvalidOperation,
                  "the read framebuffer object is NULL or it is the default FBO");
    return UlxStatus::Ok;
}

// The textarget and the level are settled before the shared check, which relies on that and takes
// no level. FramebufferTexture2DMultisampleEXT runs this whole check too.
UlxStatus UlxGlCheck::FramebufferTexture2D(UlxContext* context, GLenum target, GLenum attachment,
                                           GLenum textarget, GLuint texture, GLint level) {
    ULX_TRY(FramebufferTargetParamValidate(context, target));
    ULX_TRY(TexTargetLevelParamValidate(context, textarget, level));
    return FramebufferTextureParamValidate(context, target, attachment, textarget, texture);
}

UlxStatus UlxGlCheck::FramebufferTexture3DOES(UlxContext* context, GLenum target, GLenum attachment,
                                              GLenum textarget, GLuint texture, GLint level, GLint zoffset) {
    ULX_TRY(FramebufferTargetParamValidate(context, target));
    // The level is measured here for GL_TEXTURE_3D alone. Any other textarget goes on to the
    // shared check, which compares it with the texture's dimension.
    ULX_REFUSE_IF(textarget == GL_TEXTURE_3D && !UlxIsLevelOf(context->settings->max3dTextureSize, level),
                  InvalidValue, "texture level %d is greater than log base 2 of GL_MAX_3D_TEXTURE_SIZE",
                  level);
    // As unsigned, a negative offset becomes huge and fails the same comparison: -1 turns into
    // 4294967295. The offset is tested even when the texture is 0.
    ULX_REFUSE_IF(u32(zoffset) >= context->settings->textureSliceLimit, InvalidValue,
                  "zoffset %d is negative or it is greater than the maximum 3D texture slices - 1", zoffset);
    return FramebufferTextureParamValidate(context, target, attachment, textarget, texture);
}

UlxStatus UlxGlCheck::FramebufferTextureLayer(UlxContext* context, GLenum target, GLenum attachment,
                                              GLuint name, GLint level, GLint layer) {
    return GlFramebufferTextureLayerParamValidate(context, target, attachment, name, level, layer);
}

UlxStatus UlxGlCheck::FramebufferTexture(UlxContext* context, GLenum target, GLenum attachment, GLuint name,
                                         GLint level) {
    ULX_REFUSE_IF(!UlxIsFramebufferTarget(target), InvalidEnum, "frambuffer target %d is an invalid enum",
                  target);
    // Must stay ahead of the general attachment check. A colour attachment past the limit is then
    // refused with InvalidOperation and its own message, while a value that is no attachment at
    // all gets InvalidEnum below.
    ULX_REFUSE_IF(
        UlxIsColorAttachmentBeyond(*context->settings, attachment), InvalidOperation,
        "framebuffer attachment %d is a GL_COLOR_ATTACHMENT that is greater than GL_MAX_COLOR_ATTACHMENTS",
        attachment);
    ULX_TRY(CheckAttachmentPoint(context, attachment));
    ULX_REFUSE_IF(IsDefaultBound(context, target), InvalidOperation,
                  "the framebuffer object is NULL or it is the default FBO for target %d", target);
    if (name == 0) return UlxStatus::Ok;
    // CheckLevel converts the level to unsigned and relies on this having ruled out negative ones.
    ULX_REFUSE_IF(level < 0, InvalidValue, "texture level %d is negative", level);
    const auto texture = FindTexture(context, name);
    // A missing texture skips the level check and is refused by the next statement. For one that
    // exists, a wrong dimension or level is reported before missing storage is.
    if (texture) ULX_TRY(CheckLevel(context, *texture, level));
    // An unknown name gives InvalidValue here, where the commands with a layer or a textarget give
    // InvalidOperation.
    ULX_REFUSE_IF(!texture || !texture->resource, InvalidValue,
                  "unable to find texture object or unable to generate levels for target %d", target);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::FramebufferTextureMultiviewOVR(UlxContext* context, GLenum target, GLenum attachment,
                                                     GLuint texture, GLint level, GLint baseView,
                                                     GLsizei views) {
    // The base view is checked as if it were the single layer to attach. For texture 0 this
    // returns Ok early, but the conditions on the views below still apply.
    ULX_TRY(GlFramebufferTextureLayerParamValidate(context, target, attachment, texture, level, baseView));
    ULX_REFUSE_IF(views < 1, InvalidValue, "numViews cannot be less than 1");
    ULX_REFUSE_IF(views > kMaxViews, InvalidValue, "numViews cannot be greater than MAX_VIEWS_OVR");
    // The target check above lets the read framebuffer through, so it has to be singled out here.
    ULX_REFUSE_IF(target == GL_READ_FRAMEBUFFER, InvalidOperation, "target cannot be GL_READ_FRAMEBUFFER");
    ULX_REFUSE_IF(u32(baseView) + views >= context->settings->maxArrayTextureLayers, InvalidValue,
                  "baseViewIndex + numViews cannot be greater than GL_MAX_ARRAY_TEXTURE_LAYERS");
    // The layer check accepts every dimension with layers, such as 3D textures and cube maps.
    // Views need a 2D array, so the choice is narrowed here.
    ULX_REFUSE_IF(IsOtherThanArray(context, texture), InvalidOperation,
                  "type of the texture specified must be TEXTURE_2D_ARRAY");
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::FramebufferTexture2DMultisampleEXT(UlxContext* context, GLenum target,
                                                         GLenum attachment, GLenum textarget, GLuint texture,
                                                         GLint level, GLsizei samples) {
    ULX_TRY(RenderToTextureParamValidate(context));
    // Everything that the command without samples demands holds here too. It runs first, so its
    // errors win over the narrower conditions below.
    ULX_TRY(FramebufferTexture2D(context, target, attachment, textarget, texture, level));
    // Narrows what has just passed: the separate draw and read targets are refused, and so is any
    // textarget other than a 2D texture or a cube face.
    ULX_REFUSE_IF(target != GL_FRAMEBUFFER || (textarget != GL_TEXTURE_2D && !UlxIsCubeFaceTarget(textarget)),
                  InvalidEnum,
                  "framebuffer target %d must be GL_FRAMEBUFFER,and textarget %d must be GL_TEXTURE_2D or a "
                  "2D texture cube map",
                  target, textarget);
    // The second version of the extension opens the other attachments. Without it only the first
    // colour attachment can be used.
    ULX_REFUSE_IF(
        attachment != GL_COLOR_ATTACHMENT0 && !context->settings->glExtExtMultisampledRenderToTexture2,
        InvalidEnum, "framebuffer attachment %d must be GL_COLOR_ATTACHMENT0", attachment);
    return CheckSampleCount(context, samples);
}

UlxStatus UlxGlCheck::FramebufferTextureMultisampleMultiviewOVR(UlxContext* context, GLenum target,
                                                                GLenum attachment, GLuint texture,
                                                                GLint level, GLsizei samples, GLint baseView,
                                                                GLsizei views) {
    ULX_TRY(RenderToTextureParamValidate(context));
    ULX_REFUSE_IF(views < 1, InvalidValue, "numViews must be > 0");
    ULX_REFUSE_IF(views > kMaxViews, InvalidValue, "numViews must not exceed MAX_VIEWS_OVR");
    // The sum is made in 64 bits so that a large base view can't overflow. With a limit of 2048,
    // base view 2046 with 2 views makes 2048 and passes, and 2047 with 2 views is refused. A
    // negative base view gets past this line and is left to the layer check.
    ULX_REFUSE_IF(i64(baseView) + views > context->settings->maxArrayTextureLayers, InvalidValue,
                  "numViews + baseView must not exceed GL_MAX_ARRAY_TEXTURE_LAYERS");
    ULX_TRY(CheckSampleCount(context, samples));
    ULX_REFUSE_IF(IsOtherThanArray(context, texture), InvalidOperation,
                  "target type of the texture specified must be GL_TEXTURE_2D_ARRAY");
    // Runs last here but first in the command without samples, so with several bad arguments the
    // two report different errors. A missing texture or a negative base view is caught only at
    // this point.
    return GlFramebufferTextureLayerParamValidate(context, target, attachment, texture, level, baseView);
}

// The checks depend on the target, the attachment, the parameter and what is attached. The pointer
// for the result has no name because it isn't looked at.
UlxStatus UlxGlCheck::GetFramebufferAttachmentParameteriv(UlxContext* context, GLenum target,
                                                          GLenum attachment, GLenum pname, GLint*) {
    // These name the buffers of the default framebuffer. The flag is kept because the attachment's
    // name has to suit the framebuffer, which isn't known yet.
    const bool ofWindow = UlxIsOneOf(attachment, {GL_BACK, GL_DEPTH, GL_STENCIL});
    ULX_REFUSE_IF(!UlxIsFramebufferTarget(target) || !(ofWindow || IsAttachmentPoint(attachment)),
                  InvalidEnum, "framebuffer target %d or attachment %d is an invalid enum", target,
                  attachment);
    const UlxFramebufferObject& framebuffer = *UlxBindings::AcquireFramebuffer(context, target);
    // Together with the next check this ties the names to the framebuffer: the default one takes
    // only the window names and the others take only attachment points. A mismatch is InvalidEnum
    // both ways.
    ULX_REFUSE_IF(ofWindow && !framebuffer.IsDefault(), InvalidEnum,
                  "framebuffer target %d cannot have attachemnts %d GL_BACK, GL_DEPTH, or GL_STENCIL", target,
                  attachment);
    ULX_REFUSE_IF(!ofWindow && framebuffer.IsDefault(), InvalidEnum,
                  "framebuffer target %d must have attachment %d GL_BACK, GL_DEPTH, or GL_STENCIL", target,
                  attachment);

    if (attachment == GL_DEPTH_STENCIL_ATTACHMENT) {
        // The combined attachment has one answer only if depth and stencil are the same image with
        // the same sample count. If just one of them is present, they don't count as different.
        const bool differ = framebuffer.HasDepth() && framebuffer.HasStencil() &&
                            (!framebuffer.IsSameDepthStencil() ||
                             framebuffer.Depth().samples != framebuffer.Stencil().samples);
        // Depth and stencil values are of different types, so the component type can't be asked of
        // both at once, even when they share an image.
        ULX_REFUSE_IF(differ || pname == GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE, InvalidOperation,
                      "attachment %d is DEPTH_STENCIL_ATTACHMENT and different objects are bound to the "
                      "depth and stencil attachments of framebuffer target %d",
                      attachment, target);
    }
    if (pname == GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_SAMPLES_EXT) {
        ULX_REFUSE_IF(!context->settings->glExtExtMultisampledRenderToTexture, InvalidEnum,
                      "using GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_SAMPLES_EXT even though "
                      "EXT_multisample_render_to_texture is not enabled");
        // Must come before the general judgement, which would give InvalidEnum for a window
        // surface where InvalidOperation is wanted.
        ULX_REFUSE_IF(framebuffer.IsDefault(), InvalidOperation,
                      "querying a texture-only attachment pname "
                      "(GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_SAMPLES_EXT) on default framebuffer");
    }
    // The kind of the attachment decides from here on. By now the name is known to suit the
    // framebuffer, so it can be turned into an attachment type.
    const UlxStatus status =
        JudgeAttachmentParameter(pname, framebuffer.AttachmentAt(UlxAttachmentTypeOf(attachment)).kind);
    // JudgeAttachmentParameter has no context and only returns a status, so the error has to be
    // recorded here, or the caller would get a failure that glGetError doesn't show.
    if (status != UlxStatus::Ok) {
        context->SetErrorWithMessage(
            status, kUlxDebugApi, UlxKhrDebugType::Error,
            "pname is not valid for the value of GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE");
    }
    return status;
}
