#pragma once

#include <array>

#include "ulx/object/ulxvertexdata.h"

class UlxResource;

// What an attribute without an array is for all vertices.
struct UlxVertexGenericAttribute {
    using Value = std::array<u32, 4>;

    Value value = {0, 0, 0, 0x3F800000};  // (0, 0, 0, 1.0)
    UlxPixType type = UlxPixType::FLOAT;  // or INT or UNSIGNED_INT
    bool dirty = true;                    // since it was copied for the GPU
    u32 offset = 0;                       // of the copy

    _ZEBPIXELFORMAT PixelFormat() const;
};

// The current values of a context's vertex attributes (glVertexAttrib4f and its relatives), and the buffer
// from which the GPU fetches them. Changed values are appended there, so that earlier draws keep theirs; a
// full buffer starts over once the GPU is done with it.
class UlxGenericAttributes {
public:
    static UlxStatus Create(UlxContext* context, UlxGenericAttributes** attributes);
    void Destroy();

    const UlxVertexGenericAttribute& operator[](u32 index) const { return attributes[index]; }
    void Set(u32 index, UlxPixType type, const UlxVertexGenericAttribute::Value& value);

    // Copies the value for the GPU if it has changed. This may move the copies of all others.
    UlxStatus Stage(u32 index);
    // The value has to be staged.
    u64 GpuAddress(u32 index) const;
    void MarkGfxMemInUse(UlxCmdMgr* cmdMgr);

private:
    explicit UlxGenericAttributes(UlxContext* context) : context(context) {}
    UlxStatus Init();
    UlxStatus Append(std::span<UlxVertexGenericAttribute> appended);

    UlxContext* const context;
    UlxVertexGenericAttribute attributes[kUlxVertexAttribs];
    UlxResource* resource = nullptr;
    u32 writeOffset = 0;
};
