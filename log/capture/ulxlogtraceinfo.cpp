/*
 * Keeps the records of what the application has created, so that a snapshot can make it again.
 * Each context record points to a share group, which counts its contexts and goes with the last
 * one. Textures and renderbuffers refer to EGL images by handle, and the image's record counts
 * them in turn, so it can outlive the application's destroy call. Shaders are likewise kept for as
 * long as a program's stages hold them. Callers hold the logger's mutex throughout.
 */
#include "log/capture/ulxlogtraceinfo.h"

#include "ulx/context/ulxcontext.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/format/ulxformatutils.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/format/ulxtexturetypes.h"
#include "ulx/resource/ulxsubresource.h"
#include "ulx/transfer/ulxpixeltransfer.h"

// Compares size first, then the format that the call's arguments resolve to on this context, and
// last whether format and type suit the texture's dimension.
bool JormTexSubResInfo::Describes(const UlxContext* context, const UlxSubResource* image) const {
    if (!image || image->WholeBox() != UlxBox{0, 0, 0, width, height, depth}) return false;
    const UlxFormatDesc asked = {UlxPixFormat(format), UlxPixType(type), UlxInternalFormat(internalFormat)};
    if (UlxResolveFormat(context, asked) != image->format) return false;
    // The compressed calls record GL_NONE as format, so a compressed image can only come from one
    // of those.
    if (UlxPixelInfo(image->format.pixelFormat).compressed) return format == GL_NONE;
    return UlxFormatUtils::IsGlTextureFormatCombinationValid(context->settings, &image->format,
                                                             UlxTextureTypeToUlxDimensionType(target),
                                                             asked.format, asked.type, false, false);
}

bool JormStorageInfo::Describes(const UlxSubResource* image) const {
    return image && image->format.internalFormat == UlxInternalFormat(internalFormat) &&
           image->WholeBox() == UlxBox{0, 0, 0, width, height, depth};
}

// Copies the array of pointers and the lengths first, then each string. For the strings "abcd" and
// "xy" with lengths 3 and -1 it keeps the 3 bytes "abc" without a terminator, and the 3 bytes of
// "xy" with one.
void JormSources::CopyShaderSource(i32 count, const char* const* newStrings, const i32* newLengths) {
    Clear();
    const auto given = JormArray<const char*>::CopyOf(newStrings, count);
    lengths = JormArray<i32>::CopyOf(newLengths, given.Count());
    // Without their lengths the strings could be read too far, so none are kept.
    if (newLengths && !lengths) return;
    strings = JormArray<const char*>(given.Count());
    for (i32 i = 0; i < strings.Count(); ++i) {
        if (!given[i]) continue;
        // A negative length, or no array of lengths, means a terminated string. Its terminator is
        // copied too, because the stored lengths still don't say where it ends.
        const u32 length = lengths && lengths[i] >= 0 ? lengths[i] : UlxLogAppMemory::Strlen(given[i]) + 1;
        if (length == 0) continue;
        char* copy = UlxLogAppMemory::IsPlausible(given[i], length)
                         ? UlxCallocArray<char>(length, UlxMemType::Any)
                         : nullptr;
        // All or nothing: a source with one string missing would be a different shader.
        if (!copy) return Clear();
        UlxLogAppMemory::Copy(copy, given[i], length);
        strings[i] = copy;
    }
}

void JormSources::Clear() {
    for (const char* string : strings) UlxFree(const_cast<char*>(string));
    strings = {};
    lengths = {};
}

JormShaderInfo* UlxLogGlSharedTraceInfo::GetShaderInfo(GLuint name) {
    const JormShadersInfo* versions = shaders.GetInfo(name);
    JormShaderInfo* last = versions ? versions->Last() : nullptr;
    // A retired shader stays in the list of its old name but carries another one, so the last
    // entry is the live shader only if the names agree.
    return last && last->name == name ? last : nullptr;
}

JormCompiledSource* UlxLogGlSharedTraceInfo::GetSource(const UlxShaderId& id) const {
    return sources.FindIf([&](const JormCompiledSource& source) { return source.id == id; });
}

void UlxLogGlSharedTraceInfo::RetireShaders(GLuint name) {
    JormShadersInfo* versions = shaders.GetInfo(name);
    if (!versions) return;
    for (JormShaderInfo* shader : *versions) {
        if (shader->attachCount == 0) {
            versions->Delete(shader);
        } else if (shader->name == name) {
            // Counts down from the top: the first shader retired in a group becomes 0xFFFFFFFE,
            // the next 0xFFFFFFFD. Those retired earlier no longer match the name and keep what
            // they have.
            shader->name = --lastRetiredName;
        }
    }
}

// Lets go of the shaders without deleting them; one whose count drops to 0 goes when its name is
// next retired. The shader records must still exist here, which is why the share group declares
// them before its programs: members are destroyed in reverse order.
JormProgramInfo::~JormProgramInfo() {
    for (const JormProgramStage& stage : stages) {
        if (stage.shader) --stage.shader->attachCount;
    }
}

// --- Contexts

UlxLogContextTraceInfo* UlxLogTraceInfo::FindContext(EGLContext context) const {
    return contexts.FindIf([=](const UlxLogContextTraceInfo& info) { return info.context == context; });
}

UlxLogContextTraceInfo* UlxLogTraceInfo::GetContextInfo(const UlxDispatch* dispatch, u32 threadId) const {
    return contexts.FindIf([=](const UlxLogContextTraceInfo& info) {
        return info.dispatch == dispatch && info.threadId == threadId;
    });
}

// The share group stays null if memory is short or the share context isn't tracked; such a context
// counts in no group.
void UlxLogTraceInfo::CreateContext(EGLContext context, EGLContext shareContext) {
    UlxLogContextTraceInfo* info = contexts.Adopt(new (std::nothrow) UlxLogContextTraceInfo);
    if (!info) return;
    info->context = context;
    if (!shareContext) {
        info->shared = shareGroups.Adopt(new (std::nothrow) UlxLogGlSharedTraceInfo);
    } else if (const UlxLogContextTraceInfo* other = FindContext(shareContext)) {
        info->shared = other->shared;
    }
    if (info->shared) ++info->shared->contextCount;
}

void UlxLogTraceInfo::DestroyContext(EGLContext context) {
    // Must come first, as it reads the share context from the record that the next line deletes.
    HandOverSharing(context);
    egl.contexts.DeleteId(context);
    UlxLogContextTraceInfo* info = FindContext(context);
    if (!info) return;
    UlxLogGlSharedTraceInfo* shared = info->shared;
    contexts.Delete(info);
    if (!shared || --shared->contextCount != 0) return;
    // The group's pictures give up their images before they go. Otherwise the images would stay
    // counted as shown, and records with a deferred destroy would never be deleted.
    shared->ForEachShowing(nullptr, [&](JormPictureInfo& picture) { SetEglImage(picture, nullptr); });
    shareGroups.Delete(shared);
}

// A replay can't share with a context that it never creates. Those that shared with the destroyed one share
// with its share context instead, or with the first of them.
void UlxLogTraceInfo::HandOverSharing(EGLContext destroyed) {
    // If B and C share with A, which shares with none, then destroying A leaves B without a share
    // context and C sharing with B. Had A shared with D, both would now share with D.
    const JormContextInfo* info = egl.contexts.GetInfo(destroyed);
    EGLContext heir = info ? info->shareContext : EGL_NO_CONTEXT;
    for (auto [handle, other] : egl.contexts) {
        if (!other || other->shareContext != destroyed) continue;
        other->shareContext = heir;
        if (!heir) heir = handle;
    }
}

void UlxLogTraceInfo::MakeCurrent(u32 threadId, EGLDisplay display, EGLSurface draw, EGLSurface read,
                                  EGLContext context) {
    UlxLogContextTraceInfo* info = FindContext(context);
    if (!info) return;
    info->dispatch = UlxDispatch::Current();
    info->threadId = threadId;
    info->display = display;
    info->draw = draw;
    info->read = read;
    // Keeps the list in the order of last use.
    contexts.MoveToTail(info);
}

// --- EGL images

void UlxLogTraceInfo::SetEglImage(JormPictureInfo& picture, EGLImageKHR image) {
    // The new image is counted before the old one is released. When a picture is given the image
    // that it already shows, the count goes from 1 to 2 and back; the other way round it would
    // touch 0 and could delete the record in use. An untracked image is stored as none.
    JormImageInfo* taken = egl.images.GetInfo(image);
    if (taken) ++taken->showing;
    const EGLImageKHR previous = std::exchange(picture.eglImage, taken ? image : nullptr);
    JormImageInfo* released = egl.images.GetInfo(previous);
    if (released && --released->showing == 0 && released->destroyDeferred) egl.images.DeleteId(previous);
}

void UlxLogTraceInfo::DestroyImage(EGLImageKHR image) {
    JormImageInfo* info = egl.images.GetInfo(image);
    if (info && info->showing != 0) {
        info->destroyDeferred = true;
    } else {
        egl.images.DeleteId(image);
    }
}

void UlxLogTraceInfo::FreeImageHandle(EGLImageKHR image) {
    JormImageInfo* info = egl.images.GetInfo(image);
    if (!info || info->showing == 0) return egl.images.DeleteId(image);
    info->destroyDeferred = true;  // perhaps untracked
    // The pictures and the record have to change together: a picture left with the old handle
    // would later lower the count of the new image that has it.
    for (UlxLogGlSharedTraceInfo* shared : shareGroups)
        shared->ForEachShowing(image, [&](JormPictureInfo& picture) { picture.eglImage = info; });
    egl.images.Rename(image, info);
}

void UlxLogTraceInfo::ForgetImage(EGLImageKHR image) {
    if (!egl.images.HasId(image)) return;
    for (UlxLogGlSharedTraceInfo* shared : shareGroups) {
        // Set directly and not through SetEglImage, since the count no longer matters once the
        // record goes.
        shared->ForEachShowing(image, [](JormPictureInfo& picture) { picture.eglImage = nullptr; });
    }
    egl.images.DeleteId(image);
}
