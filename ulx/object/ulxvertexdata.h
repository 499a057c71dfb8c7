#pragma once

#include <span>

#include "ulx/format/ulxformat.h"
#include "ulx/object/ulxglobject.h"

class UlxBufferObject;
class UlxCmdMgr;
struct UlxAttributeDesc;
struct UlxDrawDescriptor;

constexpr UlxFormat kUlxVertexFloats = {UlxInternalFormat::RGBA32F, UlxInternalFormat::RGBA32F,
                                        ZEB_PIXELFORMAT_R32G32B32A32_FLOAT};

// What one element of a vertex attribute is made of, as the application says it.
struct UlxVertexElement {
    u32 components = 0;
    UlxPixType type = UlxPixType::None;
    bool normalized = false;
    bool pureInteger = false;  // the shader sees integers

    bool operator==(const UlxVertexElement&) const = default;
};

struct UlxVertexAttribute {
    bool enabled = false;
    bool dirty = true;  // since the hardware layer last looked
    UlxVertexElement element;
    UlxFormat format = kUlxVertexFloats;  // that it comes to
    u32 elementSize = 16;
    u32 arrayStride = 0;  // as the application gave it
    u32 relativeOffset = 0;
    u32 binding = 0;
};

// Where the attributes of one binding point come from: a buffer, or the application's memory.
struct UlxVertexBufferBinding {
    u32 stride = 16;
    u32 divisor = 0;
    bool fromBuffer = false;            // also when the buffer is gone, which disables the attributes
    UlxBufferObject* buffer = nullptr;  // with a reference
    u32 offset = 0;                     // in the buffer, or in the copy of the application's memory
    const void* pointer = nullptr;      // what glVertexAttribPointer was given: address or offset
};

// What an attribute without an array is for all vertices.
struct UlxVertexGenericAttribute {
    u32 value[4] = {0, 0, 0, 0x3F800000};  // of the format
    UlxFormat format = kUlxVertexFloats;   // or the same with integers
    bool dirty = true;                     // since it was copied for the GPU
    u32 offset = 0;                        // of the copy
};

// The vertex input of draws. Before a draw, what lies in the application's memory is copied for the GPU.
class UlxVertexArrayObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `vertexArray` is null.
    static UlxStatus Create(UlxContext* context, UlxVertexArrayObject** vertexArray);
    // For an object fresh from the factory. After a failure only Destroy may follow.
    UlxStatus Init(UlxContext* context);
    void Destroy(UlxContext* context) override;

    virtual UlxStatus HwInit() { return UlxStatus::Ok; }

    // The operations of glVertexAttribPointer, glVertexAttribFormat and glBindVertexBuffer. They mark what
    // has changed in the context.
    void SetVertexAttribState(u32 index, const UlxVertexElement& element, u32 stride, const void* pointer);
    void SetVertexAttribFormat(u32 index, const UlxVertexElement& element, u32 relativeOffset);
    void BindVertexBuffer(u32 binding, UlxBufferObject* buffer, u32 offset, u32 stride);
    void SetIndexBuffer(UlxBufferObject* buffer);
    // The buffer is deleted.
    void UnbindBuffer(UlxBufferObject* buffer);

    // Whether the attribute has an array, which isn't so when its buffer is gone.
    bool IsAttributeEnabled(u32 index) const {
        const UlxVertexBufferBinding& binding = bindings[attributes[index].binding];
        return attributes[index].enabled && (binding.buffer || !binding.fromBuffer);
    }

    // Copies the arrays and values that the vertex shader's inputs have outside buffers.
    UlxStatus UpdateInternalVbos(const UlxDrawDescriptor& draw, std::span<const UlxAttributeDesc> inputs);
    // The commands that are being recorded read the memory of the inputs.
    void MarkGfxMemInUse(UlxCmdMgr* cmdMgr);

    UlxContext* context = nullptr;
    u32 attributeCount = 0;
    UlxVertexAttribute* attributes = nullptr;
    u32 bindingCount = 0;
    UlxVertexBufferBinding* bindings = nullptr;
    UlxBufferObject* indexBuffer = nullptr;  // with a reference

    // The copy of the application's arrays for the coming draw.
    struct ClientArrays {
        u64 gpuAddress = 0;
        u32 size = 0;
    };
    ClientArrays clientArrays;

protected:
    UlxVertexArrayObject() : UlxGlObject(UlxGlObjectType::VertexArray) {}
};
