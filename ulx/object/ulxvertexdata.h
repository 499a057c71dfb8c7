#pragma once

#include <span>

#include "ulx/format/ulxformat.h"
#include "ulx/object/ulxglobject.h"

class UlxBufferObject;
class UlxCmdMgr;
struct UlxAttributeDesc;
struct UlxDrawDescriptor;

// The most attributes, and the most binding points, that the settings may announce.
constexpr u32 kUlxVertexAttribs = 32;

constexpr UlxFormat kUlxVertexFloats = {UlxInternalFormat::RGBA32F, UlxInternalFormat::RGBA32F,
                                        ZEB_PIXELFORMAT_R32G32B32A32_FLOAT};

// What one element of a vertex attribute is made of, as the application says it.
struct UlxVertexElement {
    u32 components = 4;
    UlxPixType type = UlxPixType::FLOAT;
    bool normalized = false;
    bool pureInteger = false;  // the shader sees integers

    bool operator==(const UlxVertexElement&) const = default;
};

struct UlxVertexAttribute {
    bool enabled = false;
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
    u64 offset = 0;                     // in the buffer, or in the copy of the application's memory
    const void* pointer = nullptr;      // what glVertexAttribPointer was given: address or offset
};

// The vertex input of draws. Before a draw, what lies in the application's memory is copied for the GPU.
class UlxVertexArrayObject : public UlxGlObject {
public:
    // Makes the object through the hardware factory. After a failure `vertexArray` is null.
    static UlxStatus Create(UlxContext* context, UlxVertexArrayObject** vertexArray);
    void Destroy(UlxContext* context) override;

    // The operations of glVertexAttribPointer, glVertexAttribFormat and glBindVertexBuffer. They mark what
    // has changed in the context.
    void SetVertexAttribState(u32 index, const UlxVertexElement& element, u32 stride, const void* pointer);
    void SetVertexAttribFormat(u32 index, const UlxVertexElement& element, u32 relativeOffset);
    void BindServerVbo(u32 binding, UlxBufferObject* buffer, u64 offset, u32 stride);
    void SetAttribBinding(u32 index, u32 binding);
    void SetBindingDivisor(u32 binding, u32 divisor);
    void EnableAttrib(u32 index, bool enable);
    void SetIndexBuffer(UlxBufferObject* buffer);
    // The buffer is deleted.
    void UnbindSpecificServerVbo(UlxBufferObject* buffer);

    // Whether the attribute has an array, which isn't so when its buffer is gone.
    bool IsAttributeEnabled(u32 index) const {
        const UlxVertexBufferBinding& binding = bindings[attributes[index].binding];
        return attributes[index].enabled && (binding.buffer || !binding.fromBuffer);
    }

    // Copies the arrays and current values that the vertex shader's inputs have outside buffers. Reading the
    // indices or renaming memory may flush.
    UlxStatus UpdateInternalVbos(const UlxDrawDescriptor& draw, std::span<const UlxAttributeDesc> inputs);
    // References the memory of the inputs for the commands that are being recorded, the index buffer aside.
    // Returns whether each draw has to say which vertices it reads, because one of the buffers is updated
    // between draws (UlxBufferHabits). `asWhole`: a draw has been recorded that didn't.
    bool MarkGfxMemInUse(UlxCmdMgr* cmdMgr, bool asWhole);
    void MarkVerticesInUse(UlxCmdMgr* cmdMgr, const UlxDrawDescriptor& draw);
    // The inputs of the vertex shader in use, or of its variant for the visibility pass.
    std::span<const UlxAttributeDesc> ShaderInputs(bool binning) const;

    UlxContext* context = nullptr;
    UlxVertexAttribute attributes[kUlxVertexAttribs];
    UlxVertexBufferBinding bindings[kUlxVertexAttribs];
    UlxBufferObject* indexBuffer = nullptr;  // with a reference

    // Where the inputs came from at the last UpdateInternalVbos. Client arrays are copied for every draw.
    bool usesCurrentValues = false;
    bool usesBuffers = false;
    bool usesClientArrays = false;

    // The copy of the client arrays for the coming draw.
    struct ClientArrays {
        const u8* bytes = nullptr;
        u64 gpuAddress = 0;
        u32 size = 0;
    };
    ClientArrays clientArrays;

protected:
    UlxVertexArrayObject() : UlxGlObject(UlxGlObjectType::VertexArray) {}

private:
    void SetElement(UlxVertexAttribute& attribute, const UlxVertexElement& element);
    void BindClientVbo(UlxVertexBufferBinding& binding, u32 stride, const void* pointer);
    void UnbindServerVbo(UlxVertexBufferBinding& binding);
    template <class Function>
    void ForEachServerInput(const Function& function) const;
    UlxStatus CopyClientArrays(const UlxDrawDescriptor& draw, std::span<const UlxAttributeDesc> inputs);
};
