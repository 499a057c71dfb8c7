#pragma once

#include <initializer_list>

#include "log/capture/jormdatastore.h"

// The metadata records that the driver writes: their kind in the upper half, their sub-kind in the lower. The
// fields are words of 32 bits unless said otherwise, and EGL objects stand there by their capture ids.
enum class JormMetadataCommand : u32 {
    // Display, surface, width, height.
    SurfaceSize = 0x2'0002,
    // Image, width, height, pixel format, bytes per pixel, planes; for each plane its pitch, its size and
    // offset in 64 bits, and its bytes.
    EglImageContents = 0x2'0003,
    // Display, surface, width, height, GL format, GL type, size, the pixels without padding.
    SurfaceColor = 0x2'0004,
    SurfaceDepth = 0x2'0005,
    SurfaceStencil = 0x2'0006,
    // Display, image, width, height, pixel format, bytes per pixel.
    EglImageDescription = 0x2'0007,
    // Target, texture, width, height, depth, internal format, GL format, GL type, size of a layer of an
    // array, size, the resolved pixels.
    MultisampledTexture = 0x2'0008,

    // Display, config or surface, a count of words, and the attribute list with its EGL_NONE.
    ConfigAttributes = 0x3'0001,
    SurfaceAttributes = 0x3'0002,
    // Program, count, and an entry for each: see jormdatastore_metadata.cpp.
    Uniforms = 0x3'0003,
    UniformBlocks = 0x3'0004,
    Attributes = 0x3'0005,
    AtomicCounterBuffers = 0x3'0007,
    BufferVariables = 0x3'0008,
    ShaderStorageBlocks = 0x3'0009,
};

inline void JormAppendWords(JormMetadataStream& stream, std::initializer_list<u32> words) {
    stream.AppendData(words.begin(), u32(words.size() * sizeof(u32)));
}

// Makes the slot a record that begins with these fields, and returns its stream for the rest.
inline JormMetadataStream& JormBeginMetadata(JormMetadata& slot, JormMetadataCommand command,
                                             std::initializer_list<u32> words) {
    slot.used = true;
    slot.kind = u32(command) >> 16;
    slot.subKind = u32(command) & 0xFFFF;
    JormAppendWords(slot.stream, words);
    return slot.stream;
}
