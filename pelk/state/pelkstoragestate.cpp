/*
 * Keeps a table of UAV slots for draws and another for dispatches, and fills them from image units
 * and storage buffers. Validation first prepares memory, which can fail or move a texture, and
 * then records layouts, formats and addresses in the table. WriteUav later copies only the range
 * of slots that the shaders use. Images that are read as textures go into the descriptors of the
 * texture topic instead.
 */
#include "pelk/state/pelkstoragestate.h"

#include "pelk/context/pelkcontext.h"
#include "pelk/packet/pelkloadstate.h"
#include "pelk/shader/pelkbufferrange.h"
#include "pelk/state/pelkstate.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/context/ulxtextureunits.h"
#include "ulx/format/ulxpixelformatinfo.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/util/ulxthreads.h"

namespace {

constexpr UlxAccessType kShaderAccess = UlxAccessType::ReadWrite | UlxAccessType::ByShader;

// Calls function(block, slot) for the storage blocks that the stages use.
template <class Function>
void ForEachStorageBlock(const UlxPipeline& pipeline, PelkWork work, const Function& function) {
    for (UlxShaderStage stage : PelkStagesOf(work)) {
        const UlxLinkedProgram* program = pipeline.Program(stage);
        if (!program) continue;
        for (const UlxBufferBlockSymbol& block : program->result->symbols.storageBlocks) {
            // Negative where the stage doesn't use the block. A block that two stages use is
            // visited twice, with the slot of each.
            const i32 slot = block.slots[UlxHwShaderTypeOf(stage)];
            if (slot >= 0) function(block, u32(slot));
        }
    }
}

}  // namespace

bool PelkStorageState::ValidateImgTexObjects(PelkWork work) {
    // Preparing an image may move its texture. That marks all units that have it, for the next turn.
    const UlxBitField32 dirty = api.dirtyImageUnits;
    u32 failure = 0;
    // All bits are cleared before the first image is prepared. In a single loop, the second
    // program would wipe out the marks that preparing the first one's images had just made.
    for (const UlxLinkedProgram* program : api.pipeline->ProgramsOf(work == PelkWork::Dispatch))
        api.dirtyImageUnits.ResetBitsMask(program->tables->images.units);
    for (const UlxLinkedProgram* program : api.pipeline->ProgramsOf(work == PelkWork::Dispatch)) {
        const UlxActiveImageInfo& images = program->tables->images;
        for (const UlxImageDesc& record : std::span(images.descs, images.count)) {
            if (!failure && dirty.IsBitSet(record.unit)) failure = ValidateImage(record, work);
        }
    }
    if (!failure) return true;
    // A dispatch keeps the exact reason, while a draw has one reason for all image failures.
    if (work == PelkWork::Dispatch) {
        context.dispatchSkipMask |= failure;
    } else {
        context.drawSkipMask |= UlxDrawSkip::kImages;
    }
    // Adds the old bits to those marked meanwhile, so the images that did succeed are validated
    // again as well.
    api.dirtyImageUnits.SetBitsMask(dirty);
    return false;
}

u32 PelkStorageState::ValidateImage(const UlxImageDesc& record, PelkWork work) {
    const UlxImageUnit& unit = api.imageUnits[record.unit];
    auto* texture =
        static_cast<PelkTextureObject*>(api.validImageUnits.IsBitSet(record.unit) ? unit.texture : nullptr);
    // Held until the descriptors are filled, since textures are shared with other contexts, which
    // could otherwise move one between its preparation and its use.
    UlxMutexLock lock(context.shareGroup->mutex);
    UlxTextureUsage usage;
    if (texture) {
        usage = UlxTextureUnits::ImageUsage(&context, unit, record.type);
        if (u32 failure = PrepareImage(record, *texture, usage)) return failure;
    }

    // An invalid unit gets an image without texels: loads give zeros, and stores go nowhere.
    PelkUavDescriptor& table = tables[u32(work)];
    for (UlxShaderStage stage : PelkStagesOf(work)) {
        // A record has a slot for each stage, negative where the stage doesn't use the image.
        const i32 slot = (record.storage ? record.storageSlots : record.textureSlots)[u32(stage)];
        if (slot < 0) continue;
        if (record.storage) {
            table.layouts[slot] = {};
            table.formats[slot] = {
                PelkUavDesc::kFormat(PelkZebFormatToRbColorFormat(ZEB_PIXELFORMAT_R32_UINT, false))};
            table.addresses[slot] = 0;
            if (texture) texture->UpdateTexUavDesc(&context, usage, &table, u32(slot));
        } else {
            // A reference into the texture topic's own shadow. That is why ValidateResources marks
            // the textures along with the UAVs.
            PelkRegTpTexMemObjDesc& descriptor = state.textures.Descriptor(stage, u32(slot)) = {};
            if (texture) texture->UpdateTexMemObj(&context, usage, &descriptor);
        }
    }
    return 0;
}

u32 PelkStorageState::PrepareImage(const UlxImageDesc& record, PelkTextureObject& texture,
                                   const UlxTextureUsage& usage) {
    auto fail = [&](UlxStatus status, u32 reason) {
        context.SetError(status);
        return reason;
    };
    UlxResource* resource = texture.resource;
    // A function, because detiling may replace the image, which is then looked up again. A buffer
    // texture has none and skips the steps for tiling and compression.
    const auto findImage = [&] { return texture.buffer ? nullptr : texture.Image(usage.firstLevel); };
    const UlxSubResource* image = findImage();
    // Storage slots address rows of texels.
    if (record.storage && image && image->tileMode != UlxTileMode::Linear) {
        UlxStatus status = resource->Detile(&context);
        // Others share the memory, and know it as it is.
        if (status == UlxStatus::Unsupported) status = UlxStatus::InvalidOperation;
        if (status != UlxStatus::Ok) return fail(status, UlxDispatchSkip::kTilingChange);
        // Descriptors made for the tiled layout are stale now, for draws and dispatches alike, so
        // each unit that has the texture is marked.
        texture.MarkDirty();
        UlxTextureUnits::SetTextureObjTextureUnitsDirty(&context, &texture);
        api.gfxDirtyBits |= UlxGfxDirty::kTextures;
        api.computeDirtyBits |= UlxComputeDirty::kTextures;
        image = findImage();
    }

    if (image && api.imageUnits[record.unit].access != GL_READ_ONLY)
        (void)resource->PrepareWriteAccess(&context, image->slot);  // the next call tells of failures
    UlxStatus status = texture.PreRenderProcessing(&context, texture.GetSubResourceRange(usage));
    if (status != UlxStatus::Ok) return fail(status, UlxDispatchSkip::kImages);

    // Compressed pixels make sense only in their own format.
    if (!image || image->format.pixelFormat == usage.format.pixelFormat) return 0;
    resource->ForEachSlot(resource->Levels(usage.firstLevel, usage.firstLevel), [&](u32 slot) {
        status = resource->Decompress(&context, slot);
        return status == UlxStatus::Ok;
    });
    return status == UlxStatus::Ok ? 0 : fail(status, UlxDispatchSkip::kImageFormats);
}

bool PelkStorageState::UsesStorageBlocks(PelkWork work) const {
    return std::ranges::any_of(
        api.pipeline->ProgramsOf(work == PelkWork::Dispatch),
        [](const UlxLinkedProgram* program) { return program->result->symbols.storageBlocks.count != 0; });
}

UlxStatus PelkStorageState::PrepareBufferBlocks(PelkWork work) const {
    UlxStatus status = UlxStatus::Ok;
    // Goes through all blocks even after a failure. Nothing sets the status back to Ok, so one
    // buffer without memory is enough.
    ForEachStorageBlock(Pipeline(), work, [&](const UlxBufferBlockSymbol& block, u32) {
        if (!PelkBufferRange::HasMemory(&context, api.storageBuffers.points[block.binding].buffer))
            status = UlxStatus::OutOfMemory;
    });
    return status;
}

bool PelkStorageState::ValidateBufferBlocks(PelkWork work) {
    PelkUavDescriptor& table = tables[u32(work)];
    bool hasLengths = false;
    ForEachStorageBlock(Pipeline(), work, [&](const UlxBufferBlockSymbol& block, u32 slot) {
        const auto range = PelkBufferRange::Of(&context, api.storageBuffers.points[block.binding]);
        // The size in words takes the fields of both width and height.
        const u32 words = range.size / 4;
        table.layouts[slot] = {.addressLow = u32(range.gpuAddress)};
        table.formats[slot] = {PelkUavDesc::kWidth(words),
                               PelkUavDesc::kHeight(words >> PelkUavDesc::kWidth.bits)};
        table.addresses[slot] = range.gpuAddress;
        hasLengths |= block.runtimeSized && block.lengthIndex >= 0;
    });
    return hasLengths;
}

u32 PelkStorageState::RuntimeArrayLength(const UlxBufferBlockSymbol& block) const {
    const u32 size = PelkBufferRange::Of(&context, api.storageBuffers.points[block.binding]).size;
    // Keeps the unsigned subtraction from wrapping and the division from a stride of 0. With 110
    // bytes, an offset of 16 and a stride of 12, 94 / 12 gives 7 elements, and the partial eighth
    // is left out.
    if (block.runtimeArrayStride == 0 || size < block.runtimeArrayOffset) return 0;
    return (size - block.runtimeArrayOffset) / block.runtimeArrayStride;
}

void PelkStorageState::WriteUav(UlxCmdBufType type, PelkWork work) {
    // Starts as an empty range, so that min and max work for the first stage, and a pipeline
    // without UAVs returns below.
    u32 first = PelkUavDescriptor::kSlots;
    u32 end = 0;
    for (UlxShaderStage stage : PelkStagesOf(work)) {
        const PelkHwShader* shader = Pipeline().Shader(stage);
        if (!shader || !shader->UsesUavs()) continue;
        first = std::min(first, shader->Metadata().UavUsageLowWater());
        // The range spans all stages: slots 2 to 3 in one and 6 to 7 in another give first = 2 and
        // end = 8, with the unused 4 and 5 written too. The limit keeps the copy below within its
        // array.
        end = std::max(end, std::min(shader->Metadata().UavUsageHighWater(), PelkUavDescriptor::kSlots));
        UlxTextureUnits::UpdateTexImageTimestamp(&context, stage);
    }
    if (first >= end) return;
    ForEachStorageBlock(Pipeline(), work, [&](const UlxBufferBlockSymbol& block, u32) {
        // Done at each write rather than in validation, so a buffer counts as used by the commands
        // that are being recorded. Bindings without a buffer are passed over.
        if (const UlxBufferObject* buffer = api.storageBuffers.points[block.binding].buffer)
            buffer->Reference(&context, kShaderAccess);
    });

    const PelkUavDescriptor& table = tables[u32(work)];
    const PelkStateBlock block = work == PelkWork::Draw ? PelkStateBlock::Uavs : PelkStateBlock::CsUavs;
    const u32 count = end - first;
    // Two words for each 64-bit address, as the packet takes a span of words.
    u32 addresses[2 * PelkUavDescriptor::kSlots];
    std::memcpy(addresses, table.addresses + first, count * sizeof(u64));
    Pm4EmitAll(context.cmdMgr, type, [&](Pm4Writer& out) {
        using namespace PelkLoadState;
        // The three loads have the same first slot and count, so layout, format and address of a
        // slot always change together.
        PelkLoadInline(out, {block, kUavLayouts, first, count}, Pm4Records(table.layouts + first, count));
        PelkLoadInline(out, {block, kUavFormats, first, count}, Pm4Records(table.formats + first, count));
        PelkLoadInline(out, {block, kUavAddresses, first, count}, std::span(addresses, 2 * count));
    });
}
