// The trace functions: each enters what a call has done into the tracked objects (ulxlogtraceinfo.h).
//
// They run after the call, but not after one that GL has refused. An EGL call tells by its result whether it
// has worked. GL may have run out of memory; where that would spoil a good record, the driver's object is
// asked. Pointers are only ever followed by copying.

#include <cstring>

#include "log/capture/jormtracetransaction.h"
#include "log/capture/ulxlogtraceinfo.h"
#include "log/capture/ulxlogutils.h"
#include "ulx/command/programchecks.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/egldisplay.h"
#include "ulx/egl/eglimage.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/object/ulxrenderbuffer.h"
#include "ulx/object/ulxtransformfeedback.h"
#include "ulx/object/ulxvertexdata.h"
#include "ulx/transfer/ulxteximage.h"

namespace {

using enum UlxLogCall;
using Params = std::span<const ParamData>;

// A GL call, with the context that has served it.
struct GlCall {
    // In `p` the parameters stand in the order of the command. If the command returns something,
    // its result comes behind them as the last entry.
    UlxLogCall id;
    Params p;
    UlxDispatch* dispatch;
    UlxContext* context;
    UlxLogTraceInfo& traceInfo;
    // Holds what GL keeps per context, such as framebuffers, queries and vertex arrays. Names that
    // contexts have in common are in `shared`.
    UlxLogContextTraceInfo& own;
    UlxLogGlSharedTraceInfo* shared;  // never null for the functions of shared objects
};

// Says how much must be known of a context before its trace function may run: its own record, or
// its share group's record as well.
enum class Needs { Context, ShareGroup };

// Turns a function on a GlCall into one that the transaction can run. Whatever can't be resolved
// here ends the trace quietly, so the functions behind it needn't check `own`, nor `shared` if
// they were wrapped with ShareGroup.
template <void (*Trace)(const GlCall&), Needs needs>
void OnContext(const JormTracedCall& call) {
    if (call.dispatch->answersWithoutContext) return;
    UlxLogContextTraceInfo* own = call.traceInfo->GetContextInfo(call.dispatch, call.threadId);
    if (!own || (needs == Needs::ShareGroup && !own->shared)) return;
    Trace(
        {call.call, call.params, call.dispatch, call.dispatch->context, *call.traceInfo, *own, own->shared});
}
// For functions that touch only `own`, or that check `shared` themselves as TableOf does. Work on
// a context without a share group record is still tracked this way.
template <void (*Trace)(const GlCall&)>
constexpr JormTraceTransaction::TraceFunc* kOwn = OnContext<Trace, Needs::Context>;
// For functions that use `shared` without a check. Wrapping one of them in kOwn instead could make
// it follow a null pointer.
template <void (*Trace)(const GlCall&)>
constexpr JormTraceTransaction::TraceFunc* kShared = OnContext<Trace, Needs::ShareGroup>;

// For the EGL commands whose result is 0 when they fail.
template <JormTraceTransaction::TraceFunc* Trace>
void IfSucceeded(const JormTracedCall& call) {
    // The result is the last parameter: EGL_FALSE, EGL_NO_CONTEXT and the other null handles all
    // read as 0. A command that returns nothing must not be wrapped in this, because its last
    // argument would be taken for the result.
    if (call.params.back().bits != 0) Trace(call);
}

// --- Names

// The names that a call with the parameters (n, names) was given.
JormArray<GLuint> NamesOf(const GlCall& call) {
    // The list is application memory, so it is copied before anyone walks it. glShaderBinary also
    // begins with (count, names), which lets ShaderBinary use this too.
    return JormArray<GLuint>::CopyOf(call.p[1].Pointer<GLuint>(), call.p[0].Int());
}

// The table that a glGen* or glDelete* command works on; null for shared objects without a share group.
UlxLogIdPages* TableOf(const GlCall& call) {
    // The tables of the context come first, because they are there even if `shared` is null. Only
    // behind the null check may the second switch take an address inside the share group.
    switch (call.id) {
        case GlGenFramebuffers:
        case GlDeleteFramebuffers:
            return &call.own.framebuffers;
        case GlGenPerfMonitorsAMD:
        case GlDeletePerfMonitorsAMD:
            return &call.own.perfMonitors;
        case GlGenQueries:
        case GlGenQueriesEXT:
        case GlDeleteQueries:
        case GlDeleteQueriesEXT:
            return &call.own.queries;
        case GlGenTransformFeedbacks:
        case GlDeleteTransformFeedbacks:
            return &call.own.transformFeedbacks;
        case GlGenVertexArrays:
        case GlGenVertexArraysOES:
        case GlDeleteVertexArrays:
        case GlDeleteVertexArraysOES:
            return &call.own.vertexArrays;
        default:
            break;
    }
    if (!call.shared) return nullptr;
    switch (call.id) {
        case GlGenBuffers:
        case GlDeleteBuffers:
            return &call.shared->buffers;
        case GlGenProgramPipelines:
        case GlDeleteProgramPipelines:
            return &call.shared->programPipelines;
        case GlGenRenderbuffers:
            return &call.shared->renderbuffers;
        case GlGenSamplers:
        case GlDeleteSamplers:
            return &call.shared->samplers;
        default:
            // Of the commands that get here, only glGenTextures is left. The deletion of textures
            // and renderbuffers goes through DeletePictures. A new glGen* or glDelete* command
            // needs a case of its own, or its names would land among the textures.
            return &call.shared->textures;
    }
}

void CreateIds(const GlCall& call) {
    UlxLogIdPages* table = TableOf(call);
    if (!table) return;
    for (GLuint name : NamesOf(call)) {
        // GL never gives out 0 as the name of a new object, so a 0 in the list stands for no
        // object and gets no record.
        if (name != 0) table->CreateId(name);
    }
}

// For objects whose record can simply go. Textures and renderbuffers can be tied to an EGL image
// and have to take the way through DeletePictures.
void DeleteIds(const GlCall& call) {
    const JormArray<GLuint> names = NamesOf(call);
    if (UlxLogIdPages* table = TableOf(call)) table->DeleteIds(names.Count(), names.Data());
}

// --- Textures

template <class Info>
void DeletePictures(const GlCall& call, UlxLogIdHashTable<Info>& table) {
    for (GLuint name : NamesOf(call)) {
        if (name == 0) continue;
        // The tie to the EGL image is undone through the record, so this has to come before
        // DeleteId. Names without a record skip it, and 0 is passed over because GL ignores it in
        // a deletion.
        if (Info* info = table.GetInfo(name)) call.traceInfo.SetEglImage(*info, nullptr);
        table.DeleteId(name);
    }
}

void DeleteTextures(const GlCall& call) {
    DeletePictures(call, call.shared->textures);
}

// The texture that is bound to the call's first parameter; null when that is no texture target.
const UlxTextureObject* BoundTexture(const GlCall& call) {
    // The target can also be a single cube map face, as in glTexImage2D. The check comes first so
    // that the driver is never asked about a target that has no binding.
    const GLenum target = call.p[0].UInt();
    return UlxLogUtils::GetTextureBindingTarget(target) ? UlxTexImages::BoundTexture(call.context, target)
                                                        : nullptr;
}

// Passes a null texture on as null, so callers can nest it around BoundTexture and test only the
// result. A record may also be unobtainable, so the result has to be tested even when the texture
// is known.
JormTextureInfo* ForceTextureInfo(const GlCall& call, const UlxTextureObject* texture) {
    return texture ? call.shared->textures.ForceGetInfo(texture->Name()) : nullptr;
}

void ShowEglImage(const GlCall& call, JormPictureInfo* info) {
    const EGLImageKHR image = call.p[1].Pointer();
    // An image that isn't tracked, or whose record is marked destroyDeferred, leaves the picture
    // as it was. Only a live handle can be shown by a further texture or renderbuffer.
    const JormImageInfo* imageInfo = call.traceInfo.egl.images.GetInfo(image);
    if (info && imageInfo && !imageInfo->destroyDeferred) call.traceInfo.SetEglImage(*info, image);
}

void EGLImageTargetTexture2D(const GlCall& call) {
    ShowEglImage(call, ForceTextureInfo(call, BoundTexture(call)));
}

// The record takes the place of an earlier one of its level and face, and goes to the tail.
void DefineImage(const GlCall& call, JormTexSubResInfo image) {
    // Common end of all glTexImage* and glCompressedTexImage* calls. The driver's level is
    // compared with what the call asked for, so that a call that ran out of memory doesn't replace
    // a good record. An immutable texture is described by its storage record and takes no single
    // images.
    const UlxTextureObject* texture = BoundTexture(call);
    if (!texture || texture->immutable ||
        !image.Describes(call.context, UlxTexImages::Level(*texture, image.target, image.level))) {
        return;
    }
    JormTextureInfo* info = ForceTextureInfo(call, texture);
    if (!info) return;
    // Giving a texture an image of its own ends its use of an EGL image, so the two are never
    // recorded together.
    call.traceInfo.SetEglImage(*info, nullptr);
    for (JormTexSubResInfo* earlier : info->subResources) {
        // Both have to match: level 0 of one cube map face leaves level 0 of the other five alone.
        const bool replaced = earlier->target == image.target && earlier->level == image.level;
        // Mipmaps can only be generated behind all images of their base level.
        if (earlier->mipmapsGenerated && (replaced || earlier->baseLevel == u32(image.level))) {
            // The mark moves to the new tail. Say six cube map faces have level 0 and the last
            // carries the mark with base level 0. If the first face is defined again at level 0,
            // the mark goes from the last record to the new one, behind all six. A new level 3
            // would leave it where it is, unless the marked record is itself that level 3.
            image.mipmapsGenerated = std::exchange(earlier->mipmapsGenerated, false);
            image.baseLevel = earlier->baseLevel;
        }
        // Comes last in the loop, because the mark and the base level are read from the record
        // before it goes.
        if (replaced) info->subResources.Delete(earlier);
    }
    info->subResources.Adopt(new (std::nothrow) JormTexSubResInfo(image));
}

void TexImage2D(const GlCall& call) {
    const Params p = call.p;
    // Parameter 5 is the border, which isn't kept.
    JormTexSubResInfo image = {call.id, p[0].UInt(), p[1].Int(), p[2].UInt(), p[3].Int(), p[4].Int()};
    // The compressed command has the size of its data at parameter 6 and no format or type, so
    // those fields keep their defaults.
    if (call.id == GlTexImage2D) {
        image.format = p[6].UInt();
        image.type = p[7].UInt();
    }
    DefineImage(call, image);
}

void TexImage3D(const GlCall& call) {
    const Params p = call.p;
    // Depth at parameter 5 moves everything behind it up by one against TexImage2D: the border is
    // at 6, format and type are at 7 and 8.
    JormTexSubResInfo image = {call.id,    p[0].UInt(), p[1].Int(), p[2].UInt(),
                               p[3].Int(), p[4].Int(),  p[5].Int()};
    // For the two compressed commands, parameter 7 is the size of the data, not a format.
    if (call.id == GlTexImage3D || call.id == GlTexImage3DOES) {
        image.format = p[7].UInt();
        image.type = p[8].UInt();
    }
    DefineImage(call, image);
}

void TexStorage(const GlCall& call) {
    const Params p = call.p;
    JormStorageInfo storage = {
        .call = call.id, .internalFormat = p[2].UInt(), .width = p[3].Int(), .height = p[4].Int()};
    // Depth is parameter 5 in both 3D commands. In glTexStorage2DMultisample the same place holds
    // the fixed sample locations, hence the test.
    if (call.id == GlTexStorage3D || call.id == GlTexStorage3DMultisample) storage.depth = p[5].Int();
    // Parameter 1 means levels for the plain commands and samples for the multisample ones.
    if (call.id == GlTexStorage2D || call.id == GlTexStorage3D) {
        storage.levels = p[1].Int();
    } else {
        storage.samples = p[1].Int();
        // The flag is the last parameter of both multisample commands, at 5 for 2D and at 6 for
        // 3D, so it is taken from the end.
        storage.fixedSampleLocations = GLboolean(p.back().UInt());
    }
    const UlxTextureObject* texture = BoundTexture(call);
    // Asks the driver whether the storage really came about. If the call wanted 5 levels and the
    // texture has 0 immutable ones, nothing is recorded. After that the first image has to fit the
    // size and format too.
    if (!texture || texture->immutableLevels != u32(storage.levels) || !storage.Describes(texture->Image(0)))
        return;
    JormTextureInfo* info = ForceTextureInfo(call, texture);
    // Immutable storage can be given to a texture only once, so the first record stands.
    if (!info || info->storage.call != None) return;
    call.traceInfo.SetEglImage(*info, nullptr);
    info->storage = storage;
}

void GenerateMipmap(const GlCall& call) {
    const UlxTextureObject* texture = BoundTexture(call);
    const JormTextureInfo* info = ForceTextureInfo(call, texture);
    // The mark is put on the last record because the position in the list is what tells when the
    // mipmaps were made: after all images before it. A texture without image records, such as one
    // with immutable storage, gets no mark. If `last` is set, `texture` can't be null, since the
    // record was looked up by its name.
    if (JormTexSubResInfo* last = info ? info->subResources.Last() : nullptr) {
        last->mipmapsGenerated = true;
        // The base level is kept as it is now, because the application can change it later.
        // DefineImage compares new images with this value.
        last->baseLevel = texture->baseLevel;
    }
}

// --- Renderbuffers and framebuffers

void DeleteRenderbuffers(const GlCall& call) {
    // Renderbuffers can be tied to EGL images just as textures can, so DeleteIds would not be
    // enough for them.
    DeletePictures(call, call.shared->renderbuffers);
}

void EGLImageTargetRenderbuffer(const GlCall& call) {
    // GL_RENDERBUFFER is the only target there is, so the binding is used without a look at
    // parameter 0. With nothing bound there is no record to change.
    const UlxRenderbufferObject* bound = call.context->api.renderbuffer;
    if (bound) ShowEglImage(call, call.shared->renderbuffers.ForceGetInfo(bound->Name()));
}

void RenderbufferStorage(const GlCall& call) {
    // Format, width and height are the last three parameters of all three commands. Only the
    // multisample ones have a sample count, at parameter 1; for the plain one that place holds the
    // format, so samples is set to 0.
    const Params size = call.p.last(3);
    const JormStorageInfo storage = {.call = call.id,
                                     .samples = call.id == GlRenderbufferStorage ? 0 : call.p[1].Int(),
                                     .internalFormat = size[0].UInt(),
                                     .width = size[1].Int(),
                                     .height = size[2].Int()};
    const UlxRenderbufferObject* bound = call.context->api.renderbuffer;
    // The resource is compared with the call, so a storage that failed for want of memory leaves
    // the earlier record in place.
    if (!bound || !bound->resource || !storage.Describes(bound->resource->SubResource(0))) return;
    JormRenderbufferInfo* info = call.shared->renderbuffers.ForceGetInfo(bound->Name());
    if (!info) return;
    // New storage takes the place of an EGL image that the renderbuffer has shown until now.
    call.traceInfo.SetEglImage(*info, nullptr);
    info->storage = storage;
}

// `p` holds the parameters behind the target and the attachment point.
JormAttachmentInfo AttachmentOf(UlxLogCall call, Params p) {
    // Reads the parameters from the front, each command skipping what it doesn't have. With
    // glFramebufferTextureMultisampleMultiviewOVR and the rest (7, 0, 4, 0, 2) there is no target,
    // so name is 7, level 0, samples 4, layer 0 and viewCount 2.
    JormAttachmentInfo info = {call};
    const bool hasTarget = call == GlFramebufferRenderbuffer || call == GlFramebufferTexture2D ||
                           call == GlFramebufferTexture3DOES || call == GlFramebufferTexture2DMultisampleEXT;
    const ParamData* next = p.data();
    // A renderbuffer or texture target stands before the name in these four commands only. The
    // others begin with the name.
    if (hasTarget) info.target = next++->UInt();
    info.name = next++->UInt();
    if (call != GlFramebufferRenderbuffer) info.level = next++->Int();
    // The samples stand directly behind the level, and so have to be taken before the rest is read
    // as a layer.
    if (call == GlFramebufferTexture2DMultisampleEXT || call == GlFramebufferTextureMultisampleMultiviewOVR)
        info.samples = next++->Int();
    // What some of the commands have left is the layer, then the number of views.
    const ParamData* end = p.data() + p.size();
    if (next != end) info.layer = next++->Int();
    if (next != end) info.viewCount = next->Int();
    return info;
}

void FramebufferAttachment(const GlCall& call) {
    using Point = UlxFramebufferAttachmentType;
    // DepthStencil must stay the last attachment point. The array is indexed by the enum's value,
    // and a point added behind it would lie outside.
    static_assert(JormFramebufferInfo::kPoints == u32(Point::DepthStencil) + 1);
    const UlxApiState& api = call.context->api;
    // GL_FRAMEBUFFER means the draw framebuffer, as GL_DRAW_FRAMEBUFFER does, so only the read
    // target needs a test.
    const UlxFramebufferObject* bound =
        call.p[0].UInt() == GL_READ_FRAMEBUFFER ? api.readFramebuffer : api.drawFramebuffer;
    const Point point = UlxAttachmentTypeOf(call.p[1].UInt());
    // The default framebuffer has no attachments that an application could set. A value that maps
    // to no point would give no valid index.
    if (bound->IsDefault() || point == Point::None) return;
    const JormAttachmentInfo attachment = AttachmentOf(call.id, call.p.subspan(2));
    const UlxFramebufferAttachment& actual = bound->AttachmentAt(point);
    // The driver's attachment must carry the name and level that the call gave, or the old record
    // is kept. Without an attached object there is no level to compare.
    if (attachment.name != UlxObjectQueries::GetGlObjectName(actual.object) ||
        (actual.object && u32(attachment.level) != actual.level))
        return;
    JormFramebufferInfo* info = call.own.framebuffers.ForceGetInfo(bound->Name());
    if (!info) return;

    // A snapshot doesn't know the order of the calls, so only one record may speak for a point.
    JormAttachmentInfo& depth = info->attachments[kUlxDepthPoint];
    JormAttachmentInfo& stencil = info->attachments[kUlxStencilPoint];
    JormAttachmentInfo& both = info->attachments[u32(Point::DepthStencil)];
    if (point == Point::DepthStencil) {
        // One call has set both points, so what was recorded for each alone no longer holds.
        depth = stencil = {};
    } else if (point >= Point::Depth && both.call != None) {
        // Splits a combined record before one half is replaced. If texture 5 is at depth-stencil
        // and renderbuffer 9 is then attached at depth, both halves first get texture 5 and the
        // combined entry is emptied. The assignment below then puts 9 at depth, and stencil still
        // has 5. Colour points lie below Depth and don't come here.
        depth = stencil = std::exchange(both, {});
    }
    info->attachments[u32(point)] = attachment;
}

// --- Vertex arrays, queries, transform feedback and syncs

void SetUseBindVertexBuffer(const GlCall& call) {
    // The default vertex array has the name 0 and isn't recorded.
    const GLuint name = UlxObjectQueries::GetGlObjectName(call.context->api.vertexArray);
    if (JormVertexArrayInfo* info = name != 0 ? call.own.vertexArrays.ForceGetInfo(name) : nullptr)
        info->separateBindings = call.id == GlVertexAttribFormat || call.id == GlVertexAttribIFormat;
}

// glGenQueries gives out bare names, and a query gets its target only when it is first begun. That
// is why the target is noted here and not in CreateIds.
void BeginQuery(const GlCall& call) {
    const GLuint name = call.p[1].UInt();
    if (JormQueryInfo* info = name != 0 ? call.own.queries.ForceGetInfo(name) : nullptr)
        info->target = call.p[0].UInt();
}

void BeginTransformFeedback(const GlCall& call) {
    // The default transform feedback object has the name 0 and can be begun like the others, so
    // here 0 isn't left out.
    const GLuint name = call.context->api.transformFeedback->Name();
    if (JormFeedbackInfo* info = call.own.transformFeedbacks.ForceGetInfo(name))
        info->mode = call.p[0].UInt();
}

void CreateFenceSync(const GlCall& call) {
    // The new sync is the result, behind condition and flags. A null result means that none was
    // made.
    if (const void* sync = call.p[2].Pointer()) call.shared->syncs.CreateId(sync);
}

void DeleteFenceSync(const GlCall& call) {
    call.shared->syncs.DeleteId(call.p[0].Pointer());
}

// --- Shaders

void CreateShader(const GlCall& call) {
    const GLuint name = call.p[1].UInt();
    if (name == 0) return;
    // Shaders and programs draw their names from one set in GL. If this name is given out anew,
    // whatever shader had it before is gone. CreateId does the same for a new program.
    call.shared->RetireShaders(name);
    // One name can have several records: a program's stage may still point to a shader that had
    // the name earlier. The new record joins them and doesn't overwrite any.
    JormShadersInfo* versions = call.shared->shaders.ForceGetInfo(name);
    if (JormShaderInfo* shader = versions ? versions->Adopt(new (std::nothrow) JormShaderInfo) : nullptr) {
        shader->name = name;
        shader->type = call.p[0].UInt();
    }
}

void ShaderSource(const GlCall& call) {
    const Params p = call.p;
    JormShaderInfo* shader = call.shared->GetShaderInfo(p[0].UInt());
    // Without strings there is nothing to copy, and the recorded source stays. The lengths at
    // parameter 3 may be null, which GL takes to mean that each string ends with a zero.
    if (!shader || p[1].Int() < 1 || !p[2].Pointer()) return;
    shader->sources.CopyShaderSource(p[1].Int(), p[2].Pointer<const char*>(), p[3].Pointer<i32>());
    // Stays set until the next compile. Until then `sources` is not the text that compiledId
    // stands for.
    shader->sourceChanged = true;
}

// `p` holds the parameters (format, binary, length).
JormBinary BinaryOf(Params p) {
    // Both glShaderBinary and glProgramBinary end with these three parameters, so callers pass
    // last(3). The bytes are copied, since the application may free them once the call returns.
    return {p[0].UInt(), JormArray<u8>::CopyOf(p[1].Pointer<u8>(), p[2].Int())};
}

void ShaderBinary(const GlCall& call) {
    // One binary can serve several shaders. Each record gets a copy of its own, so each can be
    // dropped or replaced alone.
    for (GLuint name : NamesOf(call)) {
        if (JormShaderInfo* shader = call.shared->GetShaderInfo(name))
            shader->binary = BinaryOf(call.p.last(3));
    }
}

// Keeps those that a shader was compiled from last, or that a program is linked from.
void ForgetSources(const GlCall& call) {
    // Works in two passes: mark each source that a shader or program still refers to, then delete
    // the unmarked ones. It walks every shader and program, so CompileShader runs it only when the
    // list has reached its limit.
    UlxLogGlSharedTraceInfo& shared = *call.shared;
    const auto need = [&](const UlxShaderId& id) {
        if (JormCompiledSource* source = shared.GetSource(id)) source->needed = true;
    };
    for (GLuint name : shared.shaders) {
        const JormShadersInfo* versions = shared.shaders.GetInfo(name);
        if (!versions) continue;
        for (const JormShaderInfo* shader : *versions) {
            // A deleted shader still counts while a program's stage holds it. With neither a live
            // name nor a stage, it can't call for its source any more.
            if (!shader->deleted || shader->attachCount != 0) need(shader->compiledId);
        }
    }
    // Deleted programs that are still in use are asked as well, because their code can still run.
    for (auto* programs : {&shared.programs, &shared.deletedPrograms}) {
        for (GLuint name : *programs) {
            const UlxRef<UlxProgram> program = AcquireProgram(call.context, name);
            if (!program) continue;
            program->IsLinked(call.context);  // a link that is still open has no record yet
            // The origin names the shaders as they were at the link. They may have been compiled
            // again or detached since, so the shader records alone would not be enough.
            const UlxLinkOrigin origin = program->Origin(call.context);
            for (const UlxShaderId& id : origin.shaders) need(id);
        }
    }
    for (JormCompiledSource* source : shared.sources) {
        // Taking the mark off while testing it leaves each survivor unmarked for the next run.
        if (!std::exchange(source->needed, false)) shared.sources.Delete(source);
    }
    // Keeps the next run from coming too soon. With a limit of 64 and 40 survivors, the limit
    // becomes 80; with 10 survivors it stays 64, as it never falls. A list in which everything is
    // needed is thus not searched again at each compile.
    shared.mostSources = std::max(shared.mostSources, 2 * shared.sources.count);
}

void CompileShader(const GlCall& call) {
    JormShaderInfo* shader = call.shared->GetShaderInfo(call.p[0].UInt());
    const UlxRef<UlxShader> compiled = AcquireShader(call.context, call.p[0].UInt());
    if (!shader || !compiled) return;
    // Says that the shader has been through a compile, not that the compile worked. A faulty
    // source is no GL error, so this function runs for it too.
    shader->compiled = true;
    shader->compiledId = compiled->CompiledId();
    shader->sourceChanged = false;
    // A hash of 0 is taken as no id, so there is nothing to file the source under. Shaders with
    // the same id share one entry.
    if (shader->compiledId.hash == 0 || call.shared->GetSource(shader->compiledId)) return;
    // Runs before the new source is in the list, and the limit is raised if need be before the
    // list grows.
    if (call.shared->sources.count >= call.shared->mostSources) ForgetSources(call);
    if (JormCompiledSource* source = call.shared->sources.Adopt(new (std::nothrow) JormCompiledSource)) {
        source->id = shader->compiledId;
        const JormSources& sources = shader->sources;
        // A second copy, because the next glShaderSource replaces the shader's text while a
        // program may still be linked from this one.
        source->sources.CopyShaderSource(sources.Count(), sources.Strings(), sources.Lengths());
    }
}

void DeleteShader(const GlCall& call) {
    // GL keeps a deleted shader while it is attached, and stages point to this record. So it is
    // only marked here, and ForgetSources looks at the mark together with attachCount.
    if (JormShaderInfo* shader = call.shared->GetShaderInfo(call.p[0].UInt())) shader->deleted = true;
}

// --- Programs

// Null for a name that is no program. One that is deleted but in use can still be changed.
JormProgramInfo* ProgramInfo(const GlCall& call, GLuint name) {
    if (!call.context->GlIsProgram(name)) return nullptr;
    // The deleted ones are asked first. DeleteProgram has moved the record there, and ForceGetInfo
    // on `programs` would bring the name back as if it had never been deleted.
    JormProgramInfo* deleted = call.shared->deletedPrograms.GetInfo(name);
    return deleted ? deleted : call.shared->programs.ForceGetInfo(name);
}

// The result of the call is the name of a new program.
void CreateId(const GlCall& call) {
    const GLuint name = call.p.back().UInt();
    if (name == 0) return;
    call.shared->RetireShaders(name);
    // A deleted program of this name may have ended without notice since the last swap. Left in
    // the table, its old record would be found by ProgramInfo in place of the new one.
    call.shared->deletedPrograms.DeleteId(name);
    call.shared->programs.CreateId(name);
}

void CreateShaderProgram(const GlCall& call) {
    // Registers the name first, so that ProgramInfo finds a fresh record. If the call has returned
    // 0, GlIsProgram turns the name down and the function ends.
    CreateId(call);
    JormProgramInfo* program = ProgramInfo(call, call.p[3].UInt());
    if (!program) return;
    program->separableType = call.p[0].UInt();
    // This command has no parameter for lengths; its strings all end with a zero.
    program->separableSources.CopyShaderSource(call.p[1].Int(), call.p[2].Pointer<const char*>(), nullptr);
    const UlxRef<UlxProgram> created = AcquireProgram(call.context, call.p[3].UInt());
    if (!created) return;
    // Completes a link that is still open, so that Origin has the id of the one shader this
    // program was built from.
    created->IsLinked(call.context);
    program->separableId = created->Origin(call.context).shaders[u32(ShaderStageOf(program->separableType))];
}

// A program outlives its deletion while a context or a pipeline uses it.
void DeleteProgram(const GlCall& call) {
    const GLuint name = call.p[0].UInt();
    UlxLogGlSharedTraceInfo& shared = *call.shared;
    // Names that aren't tracked, or that an earlier deletion has already moved, end here.
    if (!shared.programs.HasId(name)) return;
    // GL has already carried out the deletion. If the name is still a program, something uses it
    // and its record has to live on.
    if (call.context->GlIsProgram(name)) {
        shared.deletedPrograms.CreateId(name);
        if (shared.deletedPrograms.HasId(name)) {
            // Hands the record over in two steps. `programs` has to let go of it before DeleteId
            // below, or the record would be lost with the name. If the new table could not take
            // the name, the record stays and goes with it.
            shared.deletedPrograms.SetInfo(name, shared.programs.GetInfo(name));
            shared.programs.SetInfo(name, nullptr);
        }
    }
    shared.programs.DeleteId(name);
}

// The end of a deleted program's use has no call of its own that is traced. Once per swap, the
// names that GL no longer knows are therefore cleared out. The result of the swap doesn't matter
// for this.
void EglSwapBuffer(const GlCall& call) {
    for (u32 name : call.shared->deletedPrograms) {
        if (!call.context->GlIsProgram(name)) call.shared->deletedPrograms.DeleteId(name);
    }
}

void AttachShader(const GlCall& call) {
    JormProgramInfo* program = ProgramInfo(call, call.p[0].UInt());
    JormShaderInfo* shader = call.shared->GetShaderInfo(call.p[1].UInt());
    if (!program || !shader) return;
    JormProgramStage& stage = program->stages[u32(ShaderStageOf(shader->type))];
    // A stage holds one shader. While it is attached, no other can take its place; a detached one
    // may be replaced.
    if (stage.shader && !stage.detached) return;
    // attachCount counts the stages that hold the shader, detached or not. If A is attached,
    // detached and followed by B, A goes from 1 to 0 and B from 0 to 1. If A itself comes back, it
    // drops to 0 and returns to 1. The new value of the stage also clears `detached`.
    if (stage.shader) --stage.shader->attachCount;
    stage = {shader};
    ++shader->attachCount;
}

// The stage keeps the shader, which the program may have been linked from.
void DetachShader(const GlCall& call) {
    JormProgramInfo* program = ProgramInfo(call, call.p[0].UInt());
    const JormShaderInfo* shader = call.shared->GetShaderInfo(call.p[1].UInt());
    if (!program || !shader) return;
    JormProgramStage& stage = program->stages[u32(ShaderStageOf(shader->type))];
    // attachCount is left as it is, since the stage still points to the shader. AttachShader takes
    // it back when another shader moves in.
    if (stage.shader == shader) stage.detached = true;
}

// A binary that doesn't load is an everyday event, after which applications link their sources.
void ProgramBinary(const GlCall& call) {
    JormProgramInfo* program = ProgramInfo(call, call.p[0].UInt());
    const bool refused =
        call.context->settings->disableProgramBinaryLoad || call.p[1].UInt() != GL_PROGRAM_BINARY_TOVN;
    if (!program || refused) return;
    GLint linked = GL_FALSE;
    // A failed load raises no GL error, so only the link status tells whether the binary was
    // taken. If it wasn't, an empty one replaces what an earlier call had left.
    call.context->GlGetProgramiv(call.p[0].UInt(), GL_LINK_STATUS, &linked);
    program->binary = linked ? BinaryOf(call.p.last(3)) : JormBinary();
    program->binaryIsOes = call.id == GlProgramBinaryOES;
}

void SetLocation(JormLocationList& list, const GlCall& call, const char* given, GLint location,
                 GLenum programInterface = GL_NONE) {
    // The name is copied before the list is searched, with its closing zero, which strcmp relies
    // on.
    auto name = JormArray<char>::CopyOf(given, i64(UlxLogAppMemory::Strlen(given)) + 1);
    if (!name) return;
    JormLocationInfo* entry = list.FindIf(
        [&](const JormLocationInfo& known) { return std::strcmp(known.name.Data(), name.Data()) == 0; });
    // Each name has one entry, which a later call overwrites. Without memory for a new entry the
    // location goes unrecorded.
    if (!entry) entry = list.Adopt(new (std::nothrow) JormLocationInfo);
    if (entry) *entry = {call.id, location, programInterface, std::move(name)};
}

void GetProgramLocation(const GlCall& call) {
    const Params p = call.p;
    JormProgramInfo* program = ProgramInfo(call, p[0].UInt());
    if (!program) return;
    // The three commands order their parameters differently. glBindAttribLocation is given the
    // location at 1; the other two return it, at 2 and at 3 behind their own parameters. Each kind
    // has its own list, so a name used in two of them doesn't clash.
    if (call.id == GlBindAttribLocation) {
        SetLocation(program->attributeBindings, call, p[2].Pointer<char>(), p[1].Int());
    } else if (call.id == GlGetFragDataLocation) {
        SetLocation(program->fragmentDataLocations, call, p[1].Pointer<char>(), p[2].Int());
    } else {
        SetLocation(program->resourceLocations, call, p[2].Pointer<char>(), p[3].Int(), p[1].UInt());
    }
}

// --- EGL

namespace Egl {

void GetDisplay(const JormTracedCall& call) {
    UlxLogIdList<JormDisplayInfo>& displays = call.traceInfo->egl.displays;
    // Asking for a display again doesn't terminate it.
    if (JormDisplayInfo* display = displays.ForceGetInfo(call.params[1].Pointer())) {
        display->threadId = call.threadId;
        display->native = EGLNativeDisplayType(call.params[0].Pointer());
    }
}

void Initialize(const JormTracedCall& call) {
    JormDisplayInfo* display = call.traceInfo->egl.displays.ForceGetInfo(call.params[0].Pointer());
    if (!display) return;
    // A thread of 0 means that no eglGetDisplay was noted for this display. The thread that
    // initializes it is then recorded instead.
    if (display->threadId == 0) display->threadId = call.threadId;
    display->initialized = true;
}

void SetBlobCacheFuncs(const JormTracedCall& call) {
    // Uses GetInfo, not ForceGetInfo: callbacks for a display that isn't tracked don't bring a
    // record into being.
    JormDisplayInfo* display = call.traceInfo->egl.displays.GetInfo(call.params[0].Pointer());
    if (!display) return;
    display->setBlob = reinterpret_cast<EGLSetBlobFuncANDROID>(call.params[1].Pointer());
    display->getBlob = reinterpret_cast<EGLGetBlobFuncANDROID>(call.params[2].Pointer());
}

// `destroy` takes the handle out of the list.
template <class Info, class Destroy>
void DestroyAllOf(EGLDisplay display, UlxLogIdList<Info>& list, const Destroy& destroy) {
    // Goes from the end to the front, because `destroy` shortens the list. Taking out index 2
    // leaves 0 and 1 where they were, so no entry is skipped.
    for (u32 index = list.Count(); index-- > 0;) {
        const Info* info = list.GetInfoWithIndex(index);
        if (info && info->display == display) destroy(list.GetIdWithIndex(index));
    }
}

void Terminate(const JormTracedCall& call) {
    UlxLogTraceInfo& traceInfo = *call.traceInfo;
    UlxLogEglTraceInfo& egl = traceInfo.egl;
    const EGLDisplay display = call.params[0].Pointer();
    DestroyAllOf(display, egl.surfaces, [&](EGLSurface surface) { egl.surfaces.DeleteId(surface); });
    // Contexts and images go through the trace info, not just out of their lists, because other
    // records refer to them: share groups and current threads to contexts, textures and
    // renderbuffers to images.
    DestroyAllOf(display, egl.contexts, [&](EGLContext context) { traceInfo.DestroyContext(context); });
    DestroyAllOf(display, egl.images, [&](EGLImageKHR image) { traceInfo.ForgetImage(image); });
    DestroyAllOf(display, egl.syncs, [&](EGLSyncKHR sync) { egl.syncs.DeleteId(sync); });
    // The display goes last, when nothing in the lists belongs to it any more.
    egl.displays.DeleteId(display);
}

template <class Attribute>
JormArray<EGLint> CopyAttributes(const Attribute* given, u32 count) {
    // Copies the list in its own type first and converts it to EGLint afterwards. The second step
    // takes its length from the new array, so it can't write more than was allocated.
    const auto list = JormArray<Attribute>::CopyOf(given, count);
    JormArray<EGLint> copy(list.Count());
    std::copy_n(list.begin(), copy.Count(), copy.begin());
    return copy;
}

// For a call (display, ..., attributes) that has returned a new object.
template <class Info>
Info* CreateObject(const JormTracedCall& call, UlxLogIdList<Info>& list) {
    // The new handle is the last parameter and the attribute list the one before it. This holds
    // for surfaces, contexts, images and syncs alike, however many parameters they have.
    Info* info = list.ForceGetInfo(call.params.back().Pointer());
    if (!info) return nullptr;
    info->threadId = call.threadId;
    info->call = call.call;
    info->display = call.params[0].Pointer();
    const ParamData attributes = call.params[call.params.size() - 2];
    // This command's attributes are as wide as a pointer, the others' are EGLint. Reading one as
    // the other would split or join values, so the count has to come from the matching function
    // too.
    if (call.call == EglCreateSync64) {
        const EGLAttribKHR* given = attributes.Pointer<EGLAttribKHR>();
        info->attributes = CopyAttributes(given, UlxLogUtils::GetEglAttribList64Count(given));
    } else {
        const EGLint* given = attributes.Pointer<EGLint>();
        info->attributes = CopyAttributes(given, UlxLogUtils::GetEglAttribListCount(given));
    }
    return info;
}

void CreateSurface(const JormTracedCall& call) {
    JormSurfaceInfo* surface = CreateObject(call, call.traceInfo->egl.surfaces);
    if (!surface) return;
    // eglCreatePbufferFromClientBuffer has the buffer type at 1, the buffer at 2 and the config at
    // 3. The others have the config at 1.
    const bool fromBuffer = call.call == EglCreatePbufferFromClientBuffer;
    surface->config = call.params[fromBuffer ? 3 : 1].Pointer();
    // Parameter 2 is the window, the pixmap or the client buffer. For eglCreatePbufferSurface it
    // is already the attribute list.
    if (call.call != EglCreatePbufferSurface) surface->native = call.params[2].Pointer();
    if (fromBuffer) surface->clientBufferType = call.params[1].UInt();
}

void DestroySurface(const JormTracedCall& call) {
    call.traceInfo->egl.surfaces.DeleteId(call.params[1].Pointer());
}

void CreateContext(const JormTracedCall& call) {
    const EGLContext handle = call.params[4].Pointer();
    // The end of an earlier context with this handle may have gone untracked.
    call.traceInfo->DestroyContext(handle);
    JormContextInfo* context = CreateObject(call, call.traceInfo->egl.contexts);
    if (!context) return;
    context->config = call.params[1].Pointer();
    context->shareContext = call.params[2].Pointer();
    // Comes after DestroyContext above, which would otherwise remove the new context. The share
    // context decides which group of GL objects it joins.
    call.traceInfo->CreateContext(handle, context->shareContext);
}

void DestroyContext(const JormTracedCall& call) {
    call.traceInfo->DestroyContext(call.params[1].Pointer());
}

void MakeCurrent(const JormTracedCall& call) {
    const Params p = call.params;
    // The thread goes along because EGL keeps a current context for each thread.
    call.traceInfo->MakeCurrent(call.threadId, p[0].Pointer(), p[1].Pointer(), p[2].Pointer(),
                                p[3].Pointer());
}

void CreateImage(const JormTracedCall& call) {
    // EGL may give out a handle again whose earlier record is still kept, so the handle is cleared
    // before CreateObject files the new image under it.
    call.traceInfo->FreeImageHandle(call.params[5].Pointer());
    JormImageInfo* image = CreateObject(call, call.traceInfo->egl.images);
    if (!image) return;
    image->context = call.params[1].Pointer();
    image->target = call.params[2].UInt();
    image->buffer = call.params[3].Pointer();
    const UlxLogContextTraceInfo* maker = call.traceInfo->FindContext(image->context);
    // For an image made from a texture or renderbuffer, the buffer is a GL name, which has meaning
    // only in the maker's share group. An image made without a context has none.
    image->shared = maker ? maker->shared : nullptr;
    const EglRef<EglImage> made = EglDisplay::AcquireOnAnyDisplay<EglImage>(call.params[5].Pointer());
    // Asked from the driver's own image. It stays null if the handle no longer leads to one.
    image->memory = made ? made->PeekResource()->GfxMem(0) : nullptr;
}

void DestroyImage(const JormTracedCall& call) {
    call.traceInfo->DestroyImage(call.params[1].Pointer());
}

void CreateSync(const JormTracedCall& call) {
    JormSyncInfo* sync = CreateObject(call, call.traceInfo->egl.syncs);
    if (!sync) return;
    sync->type = call.params[1].UInt();
    // Both kinds of fence wait for commands of the context that is current now, so it is noted.
    // Other syncs belong to no context.
    const bool isFence = sync->type == EGL_SYNC_FENCE_KHR || sync->type == EGL_SYNC_NATIVE_FENCE_ANDROID;
    sync->context = isFence ? EglApi::GetCurrentContext() : EGL_NO_CONTEXT;
}

void DestroySync(const JormTracedCall& call) {
    call.traceInfo->egl.syncs.DeleteId(call.params[1].Pointer());
}

}  // namespace Egl

// --- Which command runs which function

JormTraceTransaction::TraceFunc* ImageTraceFunc(UlxLogCall call) {
    // clang-format off
    switch (call) {
        case EglCreateContext:              return IfSucceeded<Egl::CreateContext>;
        case EglDestroyContext:             return IfSucceeded<Egl::DestroyContext>;
        case EglMakeCurrent:                return IfSucceeded<Egl::MakeCurrent>;
        case EglCreateImage:                return IfSucceeded<Egl::CreateImage>;
        // Wrapped in kShared, as texture names live in the share group. The other glGen* commands
        // in FullTraceFunc mix both kinds of table and use kOwn.
        case GlGenTextures:                 return kShared<CreateIds>;
        case GlDeleteTextures:              return kShared<DeleteTextures>;
        case GlEGLImageTargetTexture2DOES:  return kShared<EGLImageTargetTexture2D>;
        default:                            return nullptr;
    }
    // clang-format on
}

// The full set adds to the image set: what has no case here is passed on to ImageTraceFunc. A
// command listed there needs no second entry.
JormTraceTransaction::TraceFunc* FullTraceFunc(UlxLogCall call) {
    // clang-format off
    switch (call) {
        case EglGetDisplay:                 return IfSucceeded<Egl::GetDisplay>;
        case EglInitialize:                 return IfSucceeded<Egl::Initialize>;
        case EglTerminate:                  return IfSucceeded<Egl::Terminate>;
        // The command returns nothing. IfSucceeded would read its last argument, a callback, as
        // the result and skip the trace whenever that is null.
        case EglSetBlobCacheFuncs:          return Egl::SetBlobCacheFuncs;
        case EglCreateWindowSurface:
        case EglCreatePbufferSurface:
        case EglCreatePixmapSurface:
        case EglCreatePbufferFromClientBuffer:
                                            return IfSucceeded<Egl::CreateSurface>;
        case EglDestroySurface:             return IfSucceeded<Egl::DestroySurface>;
        case EglDestroyImage:               return IfSucceeded<Egl::DestroyImage>;
        case EglCreateSync:
        case EglCreateSync64:               return IfSucceeded<Egl::CreateSync>;
        case EglDestroySync:                return IfSucceeded<Egl::DestroySync>;
        // Not wrapped in IfSucceeded, as clearing out deleted programs is right whether or not the
        // swap has worked.
        case EglSwapBuffers:                return kShared<EglSwapBuffer>;

        case GlGenBuffers:
        case GlGenFramebuffers:
        case GlGenPerfMonitorsAMD:
        case GlGenProgramPipelines:
        case GlGenQueries:
        case GlGenQueriesEXT:
        case GlGenRenderbuffers:
        case GlGenSamplers:
        case GlGenTransformFeedbacks:
        case GlGenVertexArrays:
        // kOwn is enough even for buffers, samplers and others of the share group, because TableOf
        // returns null if there is none.
        case GlGenVertexArraysOES:          return kOwn<CreateIds>;
        case GlDeleteBuffers:
        case GlDeleteFramebuffers:
        case GlDeletePerfMonitorsAMD:
        case GlDeleteProgramPipelines:
        case GlDeleteQueries:
        case GlDeleteQueriesEXT:
        case GlDeleteSamplers:
        case GlDeleteTransformFeedbacks:
        case GlDeleteVertexArrays:
        case GlDeleteVertexArraysOES:       return kOwn<DeleteIds>;

        case GlTexImage2D:
        case GlCompressedTexImage2D:        return kShared<TexImage2D>;
        case GlTexImage3D:
        case GlTexImage3DOES:
        case GlCompressedTexImage3D:
        case GlCompressedTexImage3DOES:     return kShared<TexImage3D>;
        case GlTexStorage2D:
        case GlTexStorage3D:
        case GlTexStorage2DMultisample:
        case GlTexStorage3DMultisample:     return kShared<TexStorage>;
        case GlGenerateMipmap:              return kShared<GenerateMipmap>;
        case GlDeleteRenderbuffers:         return kShared<DeleteRenderbuffers>;
        case GlRenderbufferStorage:
        case GlRenderbufferStorageMultisample:
        case GlRenderbufferStorageMultisampleEXT:
                                            return kShared<RenderbufferStorage>;
        case GlEGLImageTargetRenderbufferStorageOES:
                                            return kShared<EGLImageTargetRenderbuffer>;
        case GlFramebufferRenderbuffer:
        case GlFramebufferTexture:
        case GlFramebufferTexture2D:
        case GlFramebufferTexture2DMultisampleEXT:
        case GlFramebufferTexture3DOES:
        case GlFramebufferTextureLayer:
        case GlFramebufferTextureMultisampleMultiviewOVR:
        case GlFramebufferTextureMultiviewOVR:
                                            return kOwn<FramebufferAttachment>;

        case GlVertexAttribFormat:
        case GlVertexAttribIFormat:
        case GlVertexAttribIPointer:
        case GlVertexAttribPointer:         return kOwn<SetUseBindVertexBuffer>;
        case GlBeginQuery:
        case GlBeginQueryEXT:               return kOwn<BeginQuery>;
        case GlBeginTransformFeedback:      return kOwn<BeginTransformFeedback>;
        case GlFenceSync:                   return kShared<CreateFenceSync>;
        case GlDeleteSync:                  return kShared<DeleteFenceSync>;

        case GlCreateShader:                return kShared<CreateShader>;
        case GlShaderSource:                return kShared<ShaderSource>;
        case GlShaderBinary:                return kShared<ShaderBinary>;
        case GlCompileShader:               return kShared<CompileShader>;
        case GlDeleteShader:                return kShared<DeleteShader>;
        case GlCreateProgram:               return kShared<CreateId>;
        case GlCreateShaderProgramv:        return kShared<CreateShaderProgram>;
        case GlDeleteProgram:               return kShared<DeleteProgram>;
        case GlAttachShader:                return kShared<AttachShader>;
        case GlDetachShader:                return kShared<DetachShader>;
        case GlProgramBinary:
        case GlProgramBinaryOES:            return kShared<ProgramBinary>;
        case GlBindAttribLocation:
        case GlGetFragDataLocation:
        case GlGetProgramResourceLocation:  return kShared<GetProgramLocation>;
        default:                            return ImageTraceFunc(call);
    }
    // clang-format on
}

}  // namespace

// Null means that nothing needs to be tracked for the call. Every flag value other than Full gets
// the smaller image set.
JormTraceTransaction::TraceFunc* JormTraceTransaction::SelectTraceFunc(UlxLogCall call, JormTraceFlag flags) {
    return flags == JormTraceFlag::Full ? FullTraceFunc(call) : ImageTraceFunc(call);
}
