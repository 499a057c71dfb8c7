// The metadata records that go in front of some calls: what EGL configs, surfaces and images are like, and
// the interface of a program that has been linked. jormmetadata.h lists them.

#include <cstring>

#include "log/capture/jormdatastore.h"
#include "log/capture/jormmetadata.h"
#include "log/capture/jormparameterstream.h"
#include "log/capture/jormprogramqueries.h"
#include "log/capture/ulxlogtraceinfo.h"
#include "ulx/egl/eglapi.h"
#include "ulx/egl/eglimage.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/transfer/ulxblits.h"
#include "ulx/transfer/ulxteximage.h"

namespace {

using Command = JormMetadataCommand;

// A call whose record is complete. Its first parameters and its result are words.
struct RecordedCall {
    // Reads the parameter word at `index`, counted in 32-bit words from the start of the stream.
    // An index behind the last whole word gives 0, so a short record can't cause a read past its
    // end. With 16 bytes in the stream, indices 0 to 3 are valid and 4 gives 0.
    u32 Word(u32 index) const {
        u32 word = 0;
        if (index < stream.Size() / sizeof word)
            std::memcpy(&word, stream.Data() + index * sizeof word, sizeof word);
        return word;
    }
    // Takes the last four bytes of the stream, because the result follows the parameters. It is
    // only meaningful for a call that returns something; glLinkProgram, for instance, returns
    // nothing and has to use Word(0). memcpy makes it work for a size that isn't a multiple of
    // four too.
    u32 Result() const {
        u32 word = 0;
        if (stream.Size() >= sizeof word)
            std::memcpy(&word, stream.Data() + stream.Size() - sizeof word, sizeof word);
        return word;
    }

    // Both members are references, so a RecordedCall must not outlive the stream and the id table
    // that it was made from.
    const JormParameterStream& stream;
    UlxLogIdTable& ids;
};

// --- Configs and surfaces

void GenerateSurfaceSizeMetadata(const UlxLogIdTable& ids, u32 displayId, u32 surfaceId, JormMetadata& slot) {
    const EGLDisplay display = ids.GetObject(displayId);
    const EGLSurface surface = ids.GetObject(surfaceId);
    // Returning before JormBeginMetadata leaves the slot as it was, so an id without an object
    // behind it produces no record.
    if (!display || !surface) return;
    // A query that fails leaves its 0, and the record is then written with that 0.
    EGLint width = 0, height = 0;
    EglApi::QuerySurface(display, surface, EGL_WIDTH, &width);
    EglApi::QuerySurface(display, surface, EGL_HEIGHT, &height);
    JormBeginMetadata(slot, Command::SurfaceSize, {displayId, surfaceId, u32(width), u32(height)});
}

// An attribute that the object doesn't have is left out of the list.
template <std::size_t Count>
void GenerateAttributeList(const UlxLogIdTable& ids, u32 displayId, u32 objectId, JormMetadata& slot,
                           Command command, EGLBoolean (*query)(EGLDisplay, void*, EGLint, EGLint*),
                           const EGLint (&attributes)[Count]) {
    // EGLConfig and EGLSurface are both void pointers, which is why one query signature serves the
    // two kinds of object.
    const EGLDisplay display = ids.GetObject(displayId);
    void* object = ids.GetObject(objectId);
    if (!display || !object) return;
    // Room for a name and a value per attribute plus the EGL_NONE at the end. The eleven config
    // attributes need at most 23 words.
    EGLint list[2 * Count + 1];
    u32 words = 0;
    for (EGLint attribute : attributes) {
        // EGL lets some surface queries succeed without writing a value, such as
        // EGL_LARGEST_PBUFFER on a window surface. The initial 0 is what gets recorded then.
        EGLint value = 0;
        if (!query(display, object, attribute, &value)) continue;
        list[words++] = attribute;
        list[words++] = value;
    }
    list[words++] = EGL_NONE;
    // The third header word counts the list in words, terminator included. If 9 of 11 attributes
    // are answered, it is 2 * 9 + 1 = 19, and 76 bytes follow. Skipped attributes leave no hole,
    // so a reader has to go by the names and not by position.
    JormBeginMetadata(slot, command, {displayId, objectId, words}).AppendData(list, words * sizeof(EGLint));
}

void GenerateConfigAttribMetadata(const UlxLogIdTable& ids, u32 displayId, u32 configId, JormMetadata& slot) {
    GenerateAttributeList(
        ids, displayId, configId, slot, Command::ConfigAttributes, EglApi::GetConfigAttrib,
        {EGL_RED_SIZE, EGL_GREEN_SIZE, EGL_BLUE_SIZE, EGL_ALPHA_SIZE, EGL_DEPTH_SIZE, EGL_STENCIL_SIZE,
         EGL_SAMPLE_BUFFERS, EGL_SAMPLES, EGL_CONFIG_ID, EGL_SURFACE_TYPE, EGL_RENDERABLE_TYPE});
}

void GenerateSurfaceAttribMetadata(const UlxLogIdTable& ids, u32 displayId, u32 surfaceId,
                                   JormMetadata& slot) {
    GenerateAttributeList(
        ids, displayId, surfaceId, slot, Command::SurfaceAttributes, EglApi::QuerySurface,
        {EGL_CONFIG_ID, EGL_WIDTH, EGL_HEIGHT, EGL_HORIZONTAL_RESOLUTION, EGL_VERTICAL_RESOLUTION,
         EGL_PIXEL_ASPECT_RATIO, EGL_RENDER_BUFFER, EGL_SWAP_BEHAVIOR, EGL_TEXTURE_TARGET, EGL_TEXTURE_FORMAT,
         EGL_MIPMAP_TEXTURE, EGL_MIPMAP_LEVEL, EGL_LARGEST_PBUFFER, EGL_VG_ALPHA_FORMAT, EGL_VG_COLORSPACE});
}

void ProcessCreateSurface(const RecordedCall& call, std::span<JormMetadata> slots) {
    // The config comes from the second parameter and the surface from the result. The two records
    // are independent: when the result stands for no surface, the one for the config is still
    // written.
    GenerateConfigAttribMetadata(call.ids, call.Word(0), call.Word(1), slots[0]);
    GenerateSurfaceAttribMetadata(call.ids, call.Word(0), call.Result(), slots[1]);
}

// --- EGL images

void AppendImageDescription(JormMetadataStream& stream, const UlxSubResource& image) {
    // Four words: width, height, pixel format and element size. Both the description record and
    // the contents record embed them, so a change here changes the layout of both.
    const _ZEBPIXELFORMAT format = image.format.pixelFormat;
    JormAppendWords(stream, {image.width, image.height, u32(format), UlxElementSize(format)});
}

void GenerateCreateEglImageMetadata(const UlxLogIdTable& ids, u32 displayId, u32 imageId,
                                    JormMetadata& slot) {
    if (displayId == 0 || imageId == 0) return;
    // The reference is held until the end of the function, because `pixels` points into the
    // resource that belongs to the image.
    const EglRef<EglImage> image = EglImage::AcquireOnCurrentDisplay(ids.GetObject(imageId));
    if (const UlxSubResource* pixels = image ? image->GetResource()->SubResource(0) : nullptr)
        AppendImageDescription(JormBeginMetadata(slot, Command::EglImageDescription, {displayId, imageId}),
                               *pixels);
}

void ProcessEglCreateImage(const RecordedCall& call, JormMetadata& slot) {
    // The third parameter of eglCreateImage is the target. Images made from anything but an
    // Android native buffer get no description.
    if (call.Word(2) == EGL_NATIVE_BUFFER_ANDROID)
        GenerateCreateEglImageMetadata(call.ids, call.Word(0), call.Result(), slot);
}

// Copies the first image of `source`, in the same format.
UlxStatus CreateLinearCopy(UlxContext* context, UlxResource* source, UlxResource** copy) {
    const UlxSubResource& image = *source->SubResource(0);
    // Each step returns on failure and may leave a partly built resource in `copy`. The caller
    // owns it in either case.
    ULX_TRY(
        UlxResource::Create({.context = context, .kind = UlxDimensionType::Tex2D, .levelCount = 1}, copy));
    ULX_TRY((*copy)->CreateSubResource(
        {.context = context, .width = image.width, .height = image.height, .format = &image.format}));
    ULX_TRY((*copy)->PrepareGpuAccess(context, 0));
    context->cmdMgr->Flush(UlxFlushReason::BltDependency);
    const UlxBox box = (*copy)->SubResource(0)->WholeBox();
    return UlxBlits::Blt(context,
                         {.src = {.resource = source, .box = box}, .dst = {.resource = *copy, .box = box}});
}

// Records the pixels of the first image of `resource`, plane by plane, as the CPU sees them. Each
// plane gets its pitch, its byte count and its offset, followed by the bytes. Nothing is recorded
// when there is no image or its memory can't be mapped.
void GenerateUpdateEglImageMetadata(UlxContext* context, u32 imageId, UlxResource* resource,
                                    JormMetadata& slot) {
    if (!resource || !resource->SubResource(0)) return;
    // Declared outside the condition because `resource` may point to the copy until the memory is
    // unmapped at the end.
    UlxScopedResource linear(context);
    // An image that isn't linear is copied first. If the copy fails, `resource` still names the
    // original, and its bytes are recorded in the layout they have.
    if (resource->SubResource(0)->tileMode != UlxTileMode::Linear &&
        CreateLinearCopy(context, resource, linear.Out()) == UlxStatus::Ok) {
        resource = linear.Get();
    }
    UlxGfxMem* memory = resource->GfxMem(0);
    const u64 start = resource->AllocOffset(0);
    const u8* mapped =
        memory ? static_cast<const u8*>(memory->Map(context, start, 0, UlxAccessType::Read)) : nullptr;
    if (!mapped) return;
    // What is left of the memory behind the mapped address. With a size of 65536, a base offset of
    // 4096 and a start of 8192, that is 53248 bytes.
    const u64 mappedSize = memory->Size() - memory->BaseOffset() - start;

    const UlxSubResource& image = *resource->SubResource(0);
    JormMetadataStream& stream = JormBeginMetadata(slot, Command::EglImageContents, {imageId});
    AppendImageDescription(stream, image);
    stream.Append(image.planeCount);
    for (const UlxSubResourcePlane& plane : std::span(image.planes, image.planeCount)) {
        // Plane offsets count from the same base as `start`, while `mapped` already points at
        // `start`. Both limits keep the read inside the mapping: with 53248 mapped bytes, a plane
        // that begins 40960 bytes in and has a layer size of 20480 is cut to 12288. An offset
        // below `start` wraps around, is limited to the mapped size and yields 0 bytes.
        const u64 from = std::min(plane.offset - start, mappedSize);
        const u64 size = std::min(plane.layerSize, mappedSize - from);
        stream.Append(plane.pitch);
        // This is the limited size, so it agrees with the number of bytes that follow. The pitch
        // and the offset are those of the plane itself.
        stream.Append(size);
        stream.Append(plane.offset);
        // A record that is shorter than it says would mislead a reader.
        slot.used = slot.used && stream.EnsureSpace(size);
        if (slot.used) stream.AppendData(mapped + from, u32(size));
    }
    memory->Unmap(context);
}

// An image that the trace info doesn't know counts as not native, so its contents are not
// recorded.
bool IsNativeBuffer(const UlxLogTraceInfo& traceInfo, EGLImageKHR image) {
    const JormImageInfo* info = traceInfo.egl.images.GetInfo(image);
    return info && info->target == EGL_NATIVE_BUFFER_ANDROID;
}

void ProcessEglImageTargetTexture2d(const RecordedCall& call, UlxContext* context,
                                    const UlxLogTraceInfo& traceInfo, JormMetadata& slot) {
    const u32 imageId = call.Word(1);
    const EGLImageKHR handle = call.ids.GetObject(imageId);
    if (!IsNativeBuffer(traceInfo, handle)) return;
    // The trace info only tells what kind of image it was. The acquired reference is what gives
    // access to the resource and holds on to the image while its pixels are read.
    if (const EglRef<EglImage> image = EglImage::AcquireOnCurrentDisplay(handle))
        GenerateUpdateEglImageMetadata(context, imageId, image->GetResource(), slot);
}

void ProcessBindTexture(const RecordedCall& call, UlxDispatch* dispatch, u32 threadId,
                        const UlxLogTraceInfo& traceInfo, JormMetadata& slot) {
    // This runs for each glBindTexture while the option is on, so the target is compared before
    // anything is looked up.
    if (call.Word(0) != GL_TEXTURE_EXTERNAL_OES) return;
    const GLuint name = call.Word(1);
    const UlxLogContextTraceInfo* own = traceInfo.GetContextInfo(dispatch, threadId);
    const JormTextureInfo* info = own && own->shared ? own->shared->textures.GetInfo(name) : nullptr;
    // The texture must have been given an image that came from a native buffer, and that image
    // must still have an entry in the id table, since the record names the image by its id.
    if (!info || !IsNativeBuffer(traceInfo, info->eglImage) || !call.ids.HasEntry(info->eglImage)) return;
    UlxContext* context = dispatch->context;
    const UlxTexImages::NamedTexture named(context, name);
    // In GL, name 0 stands for the default texture of the target, which belongs to the context and
    // isn't found by name.
    const UlxTextureObject* texture =
        name != 0 ? named.object : context->defaultTextures[u32(UlxDimensionType::External)];
    if (texture)
        GenerateUpdateEglImageMetadata(context, call.ids.GetId(info->eglImage), texture->resource, slot);
}

// --- Programs

using Cursor = JormProgramQueries::Cursor;

// The length goes first because the stream has no tags; a reader needs it to find where the name
// ends.
void AppendName(JormMetadataStream& stream, const Cursor& resource) {
    stream.Append(resource.nameLength);
    stream.AppendData(resource.Name(), resource.nameLength);
}

void AppendValues(JormMetadataStream& stream, const GLint* values, GLsizei count) {
    stream.AppendData(values, count * sizeof(GLint));
}

// A program that has no resources of the kind gets no record. `append` writes what follows an entry's index.
template <class Append>
void GenerateEntries(const JormProgramQueries& program, Cursor&& resource, Command command,
                     JormMetadata& slot, const Append& append) {
    // The header states the number of entries before any is written, so `append` has to write
    // something a reader can delimit by itself, for each entry alike. The cursor is used up by the
    // loop.
    if (resource.count < 1) return;
    JormMetadataStream& stream = JormBeginMetadata(slot, command, {program.name, u32(resource.count)});
    while (resource.Next()) {
        stream.Append(resource.index);
        append(stream, resource);
    }
}

// A uniform or an attribute.
void AppendVariable(JormMetadataStream& stream, const Cursor& variable) {
    // A uniform inside a block has no location of its own in GL; its -1 is stored as 0xFFFFFFFF.
    JormAppendWords(stream, {u32(variable.location), u32(variable.size), variable.type});
    AppendName(stream, variable);
}

// Writes the block's own values, then the number of its active uniforms, their indices and seven
// lists with one value per uniform. For 3 uniforms, the part from the count onwards takes 1 + 3 +
// 7 * 3 = 25 words.
void AppendUniformBlock(JormMetadataStream& stream, const JormProgramQueries& program, const Cursor& block) {
    stream.Append(block.location);
    AppendName(stream, block);
    for (GLenum parameter :
         {GL_UNIFORM_BLOCK_BINDING, GL_UNIFORM_BLOCK_DATA_SIZE, GL_UNIFORM_BLOCK_REFERENCED_BY_VERTEX_SHADER,
          GL_UNIFORM_BLOCK_REFERENCED_BY_FRAGMENT_SHADER}) {
        stream.Append(program.BlockAttribute(block.index, parameter));
    }
    const JormArray<GLint> indices(program.BlockAttribute(block.index, GL_UNIFORM_BLOCK_ACTIVE_UNIFORMS));
    const JormArray<GLint> values(indices.Count());
    // The count is that of the second array, which is sized after the first, so the number written
    // to the stream is the one that the queries below use.
    const GLsizei count = values.Count();
    stream.Append(count);
    if (count == 0) return;
    // The indices must be fetched before the loop, which passes them on to ask for the properties
    // of exactly these uniforms.
    program.context->GlGetActiveUniformBlockiv(program.name, block.index,
                                               GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES, indices.Data());
    AppendValues(stream, indices.Data(), count);
    // The order of this list is part of the record layout: the lists carry no marks that say which
    // property they hold.
    for (GLenum parameter : {GL_UNIFORM_SIZE, GL_UNIFORM_TYPE, GL_UNIFORM_BLOCK_INDEX, GL_UNIFORM_OFFSET,
                             GL_UNIFORM_ARRAY_STRIDE, GL_UNIFORM_MATRIX_STRIDE, GL_UNIFORM_IS_ROW_MAJOR}) {
        program.context->GlGetActiveUniformsiv(program.name, count, reinterpret_cast<GLuint*>(indices.Data()),
                                               parameter, values.Data());
        AppendValues(stream, values.Data(), count);
    }
}

// The properties, then the three stages that may refer to the resource.
void AppendProperties(JormMetadataStream& stream, const JormProgramQueries& program, GLenum interface,
                      GLuint index, std::initializer_list<GLenum> properties) {
    // Values are told apart by position alone. Adding, removing or moving a property or a stage
    // shifts all that follows in the entry.
    for (GLenum property : properties) stream.Append(program.ResourceAttribute(interface, index, property));
    for (GLenum stage : {GL_REFERENCED_BY_VERTEX_SHADER, GL_REFERENCED_BY_FRAGMENT_SHADER,
                         GL_REFERENCED_BY_COMPUTE_SHADER}) {
        stream.Append(program.ResourceAttribute(interface, index, stage));
    }
}

// An atomic counter buffer or a shader storage block.
void AppendBuffer(JormMetadataStream& stream, const JormProgramQueries& program, GLenum interface,
                  GLuint index) {
    // Five words come from here, then the number of variables and their indices. A buffer with 2
    // variables takes 5 + 1 + 2 = 8 words; one without variables ends after the 0.
    AppendProperties(stream, program, interface, index, {GL_BUFFER_BINDING, GL_BUFFER_DATA_SIZE});
    const JormArray<GLint> variables(program.ResourceAttribute(interface, index, GL_NUM_ACTIVE_VARIABLES));
    stream.Append(variables.Count());
    if (!variables) return;
    const GLenum property = GL_ACTIVE_VARIABLES;
    // One property is asked for, but it yields a value for each active variable, so the buffer
    // size passed is the number of variables and not 1.
    program.context->GlGetProgramResourceiv(program.name, interface, index, 1, &property, variables.Count(),
                                            nullptr, variables.Data());
    AppendValues(stream, variables.Data(), variables.Count());
}

void GenerateAtomicCounterMetadata(const JormProgramQueries& program, JormMetadata& slot) {
    // GL has no names for atomic counter buffers, so an entry is its index followed directly by
    // the buffer's values. The resources of an interface are numbered from 0 without gaps, which
    // lets a plain loop reach them.
    const GLint count = program.InterfaceAttribute(GL_ATOMIC_COUNTER_BUFFER, GL_ACTIVE_RESOURCES);
    if (count < 1) return;
    JormMetadataStream& stream =
        JormBeginMetadata(slot, Command::AtomicCounterBuffers, {program.name, u32(count)});
    for (GLint index = 0; index < count; ++index) {
        stream.Append(index);
        AppendBuffer(stream, program, GL_ATOMIC_COUNTER_BUFFER, index);
    }
}

void GenerateUniformMetadata(const JormProgramQueries& program, JormMetadata& slot) {
    GenerateEntries(program, program.Uniforms(), Command::Uniforms, slot, AppendVariable);
}

void GenerateAttributeMetadata(const JormProgramQueries& program, JormMetadata& slot) {
    GenerateEntries(program, program.Attributes(), Command::Attributes, slot, AppendVariable);
}

void GenerateUniformBlockMetadata(const JormProgramQueries& program, JormMetadata& slot) {
    GenerateEntries(
        program, program.UniformBlocks(), Command::UniformBlocks, slot,
        [&](JormMetadataStream& stream, const Cursor& block) { AppendUniformBlock(stream, program, block); });
}

void GenerateBufferVariableMetadata(const JormProgramQueries& program, JormMetadata& slot) {
    GenerateEntries(program, program.BufferVariables(), Command::BufferVariables, slot,
                    [&](JormMetadataStream& stream, const Cursor& variable) {
                        // Nine properties and three stage flags precede the name, so with the
                        // index the fixed part of an entry is 13 words long.
                        AppendProperties(stream, program, GL_BUFFER_VARIABLE, variable.index,
                                         {GL_BLOCK_INDEX, GL_TYPE, GL_OFFSET, GL_ARRAY_SIZE, GL_ARRAY_STRIDE,
                                          GL_TOP_LEVEL_ARRAY_SIZE, GL_TOP_LEVEL_ARRAY_STRIDE, GL_IS_ROW_MAJOR,
                                          GL_MATRIX_STRIDE});
                        AppendName(stream, variable);
                    });
}

void GenerateShaderStorageBlockMetadata(const JormProgramQueries& program, JormMetadata& slot) {
    GenerateEntries(program, program.StorageBlocks(), Command::ShaderStorageBlocks, slot,
                    [&](JormMetadataStream& stream, const Cursor& block) {
                        // The name comes before the buffer's values here, while a buffer variable
                        // has its name at the end.
                        AppendName(stream, block);
                        AppendBuffer(stream, program, GL_SHADER_STORAGE_BLOCK, block.index);
                    });
}

// Needs six slots, one for each kind of record, and each kind has its fixed slot. A program that
// has just uniforms and attributes fills slots 0 and 2 and leaves the others untouched, so used
// slots needn't be adjacent. A failed link leaves all six untouched.
void ProcessLinkProgram(const JormProgramQueries& program, std::span<JormMetadata> slots) {
    if (!program.GetProgramAttribute(GL_LINK_STATUS)) return;
    GenerateUniformMetadata(program, slots[0]);
    GenerateUniformBlockMetadata(program, slots[1]);
    GenerateAttributeMetadata(program, slots[2]);
    GenerateAtomicCounterMetadata(program, slots[3]);
    GenerateBufferVariableMetadata(program, slots[4]);
    GenerateShaderStorageBlockMetadata(program, slots[5]);
}

// An upper limit and not the number of records that a call will get. PostProcess indexes the slots
// without further checks, so a call added there needs its count here, and the other way round.
u32 SlotCount(UlxLogCall call) {
    using enum UlxLogCall;
    switch (call) {
        case EglCreateContext:
        case EglCreateImage:
        case EglMakeCurrent:
        case EglSwapBuffers:
        case GlBindTexture:
        case GlEGLImageTargetTexture2DOES:
            return 1;
        case EglCreatePbufferSurface:
        case EglCreateWindowSurface:
            return 2;
        case GlCreateShaderProgramv:
        case GlLinkProgram:
        case GlProgramBinary:
        case GlProgramBinaryOES:
            return JormDataStore::kMaxMetadataSlots;
        default:
            return 0;
    }
}

}  // namespace

// `slotCount` may be null when the caller only wants the answer. For a call without metadata it is
// set to 0.
bool JormDataStore::IsPostProcessed(UlxLogCall call, u32* slotCount) {
    if (slotCount) *slotCount = SlotCount(call);
    return SlotCount(call) != 0;
}

void JormDataStore::PostProcess(UlxLogCall id, u32 threadId, UlxDispatch* dispatch,
                                const JormParameterStream& stream, std::span<JormMetadata> slots,
                                UlxLogIdTable* idTable, UlxLogTraceInfo* traceInfo) const {
    ULX_ASSERT(slots.size() >= SlotCount(id));
    // The GL cases below use the context of the dispatch, so they can't go on without one. EGL
    // calls pass, as their records are made from the display and object ids.
    if (UlxLogIsGlCall(id) && dispatch->answersWithoutContext) return;
    const RecordedCall call = {stream, *idTable};
    using enum UlxLogCall;
    switch (id) {
        case EglCreateContext:
            // No record describes the context itself; what is kept is the config it was created
            // with.
            return GenerateConfigAttribMetadata(*idTable, call.Word(0), call.Word(1), slots[0]);
        case EglCreatePbufferSurface:
        case EglCreateWindowSurface:
            return ProcessCreateSurface(call, slots);
        case EglMakeCurrent:
        case EglSwapBuffers:
            // The second parameter is the draw surface for eglMakeCurrent and the swapped surface
            // for eglSwapBuffers. A different read surface isn't recorded.
            return GenerateSurfaceSizeMetadata(*idTable, call.Word(0), call.Word(1), slots[0]);
        case EglCreateImage:
            return ProcessEglCreateImage(call, slots[0]);
        case GlEGLImageTargetTexture2DOES:
            if (imageTargetEnabled)
                ProcessEglImageTargetTexture2d(call, dispatch->context, *traceInfo, slots[0]);
            return;
        case GlBindTexture:
            if (bindTextureEnabled) ProcessBindTexture(call, dispatch, threadId, *traceInfo, slots[0]);
            return;
        case GlCreateShaderProgramv:
            // This call creates the program itself, so the name is in the result. The calls below
            // get the name of an existing program as their first parameter.
            return ProcessLinkProgram({dispatch->context, call.Result()}, slots);
        case GlLinkProgram:
        case GlProgramBinary:
        case GlProgramBinaryOES:
            return ProcessLinkProgram({dispatch->context, call.Word(0)}, slots);
        default:
            return;
    }
}
