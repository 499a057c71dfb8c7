/*
 * Overwrites fields in the records of a compiled shader in place. SpoilUnreadFields is the way in:
 * it goes through the symbol lists, where the kind of list and a symbol's flags decide which
 * fields go, and then through the hardware record, where the stage decides. The counts, pointers,
 * flags and names that the walk itself needs are left whole, except in the lists it skips.
 */
#include "platform/compiler/unread.h"

#include <cstring>
#include <span>
#include <string_view>

#include "toscsymbols.h"
#include "voskhwshader.h"

namespace tosc {
namespace {

// Writes each argument's own bytes through a reference, so an array is filled over its whole
// length, while of a pointer only the pointer changes and not what it leads to.
template <class... Fields>
void Spoil(Fields&... fields) {
    // A 32-bit field comes to 0x5A5A5A5A, or 1515870810, which passes for neither 0 nor -1.
    constexpr int kNonsense = 0x5A;
    (std::memset(&fields, kNonsense, sizeof fields), ...);
}

void SpoilSymbol(ToscSymbolList list, TOSC_GLSL_SYMBOL& symbol) {
    Spoil(symbol.reserved7, symbol.reserved11, symbol.reserved16, symbol.reserved17, symbol.reserved18);
    if (symbol.layout) Spoil(symbol.layout->reserved1, symbol.layout->reserved5);
    switch (list) {
        case kToscListUniformBlocks:
            Spoil(symbol.index, symbol.location, symbol.textureSlot, symbol.fetchSlot, symbol.samplerSlot,
                  symbol.storageSlot, symbol.lengthIndex, symbol.maskOrStride);
            // The driver's own blocks aren't bound.
            if (std::string_view(symbol.name).starts_with('$')) symbol.binding = -1;
            break;
        case kToscListSamplers:
            Spoil(symbol.index, symbol.storageSlot, symbol.lengthIndex);
            // The fetch slot and the mask stay only for a symbol with framebuffer fetch or
            // advanced blending. If such a symbol has no fetch location, its location becomes -1.
            if (!(symbol.flags & (kToscSymbolFramebufferFetch | kToscSymbolAdvancedBlend))) {
                Spoil(symbol.fetchSlot, symbol.maskOrStride);
            } else if (!(symbol.flags & kToscSymbolFetchLocation)) {
                symbol.location = -1;
            }
            break;
        case kToscListStorageBlocks:
            Spoil(symbol.location, symbol.textureSlot, symbol.fetchSlot, symbol.samplerSlot);
            // The length index means something only for a block whose size is known at run time.
            if (!(symbol.flags & kToscSymbolRuntimeSized)) Spoil(symbol.lengthIndex);
            break;
        default:
            break;
    }
}

// The pointer comes in as const, hence the cast; the registers themselves must be writable. With a
// count of 0 nothing is touched.
void SpoilRegisters(const VOSK_IO_SYMBOL* registers, uint32_t count) {
    for (VOSK_IO_SYMBOL& each : std::span(const_cast<VOSK_IO_SYMBOL*>(registers), count))
        Spoil(each.reserved1, each.reserved7);
}

void SpoilHardware(VOSK_METADATA_HWSHADER& hardware) {
    Spoil(hardware.reserved0, hardware.texelFetchMaskWords, hardware.texelFetchMask, hardware.reserved29,
          hardware.reserved40, hardware.reserved46, hardware.reserved48, hardware.reserved70);
    switch (hardware.stage) {
        case ToscStage::Vertex: {
            VOSK_VERTEX_DATA& vertex = hardware.vertex;
            Spoil(vertex.reserved80, vertex.reserved96, vertex.xfb.reserved0, vertex.reserved104);
            SpoilRegisters(vertex.inputs, vertex.inputCount);
            SpoilRegisters(vertex.outputs, vertex.outputCount);
            break;
        }
        case ToscStage::TessControl:
            Spoil(hardware.tessControl.reserved76, hardware.tessControl.reserved85);
            break;
        case ToscStage::TessEvaluation: {
            VOSK_TESS_EVALUATION_DATA& evaluation = hardware.tessEvaluation;
            Spoil(evaluation.reserved80, evaluation.reserved82, evaluation.reserved92,
                  evaluation.xfb.reserved0, evaluation.reserved106);
            SpoilRegisters(evaluation.outputs, evaluation.outputCount);
            break;
        }
        case ToscStage::Geometry: {
            VOSK_GEOMETRY_DATA& geometry = hardware.geometry;
            Spoil(geometry.reserved82, geometry.xfb.reserved0, geometry.reserved103);
            SpoilRegisters(geometry.streams->outputs, geometry.streams->outputCount);
            break;
        }
        case ToscStage::Fragment: {
            VOSK_FRAGMENT_DATA& fragment = hardware.fragment;
            Spoil(fragment.reserved78, fragment.reserved85, fragment.reserved90, fragment.reserved102,
                  fragment.reserved106, fragment.reserved109, fragment.reserved112);
            SpoilRegisters(fragment.inputs, fragment.inputCount);
            SpoilRegisters(fragment.colorOutputs, fragment.colorOutputCount);
            break;
        }
        // A stage that has no case above is treated as compute.
        default:
            Spoil(hardware.compute.reserved81, hardware.compute.reserved84);
    }
}

}  // namespace

void SpoilUnreadFields(TOSC_METADATA_HWSHADER* shader) {
    Spoil(shader->reserved0, shader->stage.reserved0);
    for (uint32_t list = 0; list < kToscListCount; ++list) {
        // Here the count and the pointer are spoiled themselves, and the symbols stay as they are.
        // The walk below has to be skipped, since it would follow both.
        if (kToscListFirstUnread <= list && list <= kToscListLastUnread) {
            Spoil(shader->symbolCounts[list], shader->symbols[list]);
            continue;
        }
        for (TOSC_GLSL_SYMBOL& symbol : std::span(shader->symbols[list], shader->symbolCounts[list]))
            SpoilSymbol(ToscSymbolList(list), symbol);
    }
    SpoilHardware(*shader->hardware);
}

}  // namespace tosc
