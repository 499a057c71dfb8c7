/*
 * Keeps the context's attribute values on the CPU and copies changed ones, one after another, into
 * a buffer that the GPU reads. Set stores a value and leaves it dirty; Stage copies a dirty value
 * to writeOffset and notes its place, from which GpuAddress forms the address. So the order is
 * Set, Stage, GpuAddress. When the buffer runs out, Stage starts again at offset 0 and rewrites
 * all values, which changes addresses obtained earlier.
 */
#include "ulx/object/ulxgenericattributes.h"

#include <algorithm>
#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/resource/ulxresource.h"
#include "ulx/transfer/ulxsubresourcetransfer.h"
#include "ulx/util/ulxmem.h"

constexpr u32 kValueSize = sizeof(UlxVertexGenericAttribute::Value);

_ZEBPIXELFORMAT UlxVertexGenericAttribute::PixelFormat() const {
    return type == UlxPixType::FLOAT ? ZEB_PIXELFORMAT_R32G32B32A32_FLOAT
           : type == UlxPixType::INT ? ZEB_PIXELFORMAT_R32G32B32A32_SINT
                                     : ZEB_PIXELFORMAT_R32G32B32A32_UINT;
}

UlxStatus UlxGenericAttributes::Create(UlxContext* context, UlxGenericAttributes** attributes) {
    auto* made = new (std::nothrow) UlxGenericAttributes(context);
    return made ? UlxFinishCreate(made->Init(), made, attributes) : UlxStatus::OutOfMemory;
}

UlxStatus UlxGenericAttributes::Init() {
    const UlxSettings& settings = *context->settings;
    ULX_TRY(
        UlxResource::Create({.context = context,
                             .flags = settings.genericAttribResourceFlag ? UlxResourceFlag::kRenamable : 0,
                             .memoryType = UlxMemType::GLVertexGenericAttrib},
                            &resource));
    // When it starts over, the buffer takes all values at once.
    u32 values = std::max(settings.genericAttribBufferSize / kValueSize, kUlxVertexAttribs);
    // The width counts values, not bytes. A setting of 100 bytes would give 100 / 16 = 6 values,
    // which the maximum above raises to kUlxVertexAttribs.
    return resource->CreateSubResource({.context = context, .width = values, .format = &kUlxVertexFloats});
}

void UlxGenericAttributes::Destroy() {
    if (resource) resource->Destroy(context);
    delete this;
}

void UlxGenericAttributes::Set(u32 index, UlxPixType type, const UlxVertexGenericAttribute::Value& value) {
    // The fields left out fall back to their defaults: dirty becomes true and offset 0, so the old
    // address is lost until Stage runs.
    attributes[index] = {.value = value, .type = type};
    context->api.gfxDirtyBits |= UlxGfxDirty::kVertexAttribs;
}

UlxStatus UlxGenericAttributes::Stage(u32 index) {
    if (!attributes[index].dirty) return UlxStatus::Ok;
    ULX_TRY(resource->PrepareGpuAccess(context, 0));
    const UlxSubResource& buffer = *resource->SubResource(0);
    // In a buffer of 256 bytes a value still goes to offset 224, but at 240 it would end exactly
    // at 256, and the buffer starts over.
    if (writeOffset + kValueSize < buffer.size) return Append({&attributes[index], 1});

    UlxReportRendering("Renaming the generic VBO");
    ULX_TRY(UlxTransfer::MakeRoom(context, resource, nullptr));
    writeOffset = 0;
    // The old offsets mean nothing after the restart. If Append then fails to map, all values stay
    // dirty and later calls of Stage copy them.
    for (UlxVertexGenericAttribute& attribute : attributes) attribute.dirty = true;
    return Append(attributes);
}

UlxStatus UlxGenericAttributes::Append(std::span<UlxVertexGenericAttribute> appended) {
    UlxGfxMem* memory = resource->GfxMem(0);
    // Draws already recorded read only below writeOffset, or were dealt with by MakeRoom, so
    // mapping needs no wait. The caller has made sure that the values fit.
    void* mapped = memory->Map(context, resource->AllocOffset(0) + writeOffset, appended.size() * kValueSize,
                               UlxAccessType::Write | UlxAccessType::Unsynchronized);
    if (!mapped) return UlxStatus::OutOfMemory;
    auto* to = static_cast<UlxVertexGenericAttribute::Value*>(mapped);
    for (UlxVertexGenericAttribute& attribute : appended) {
        *to++ = attribute.value;
        attribute.offset = writeOffset;
        attribute.dirty = false;
        writeOffset += kValueSize;
    }
    memory->Unmap(context);
    return UlxStatus::Ok;
}

u64 UlxGenericAttributes::GpuAddress(u32 index) const {
    return resource->GfxMem(0)->GpuAddress() + resource->AllocOffset(0) + attributes[index].offset;
}

void UlxGenericAttributes::MarkGfxMemInUse(UlxCmdMgr* cmdMgr) {
    resource->UpdateGfxMemReference(cmdMgr, 0, UlxAccessType::Read);
}
