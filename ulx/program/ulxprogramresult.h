#pragma once

#include <span>

#include "tosc.h"
#include "ulx/program/ulxsymbols.h"

class UlxProgramHwMetadata;
struct UlxSettings;

// What the shader compiler library gave for a link or for a program binary.
struct UlxToscCompileProgramData {
    UlxToscCompileProgramData() = default;
    ~UlxToscCompileProgramData();
    UlxToscCompileProgramData(const UlxToscCompileProgramData&) = delete;
    UlxToscCompileProgramData& operator=(const UlxToscCompileProgramData&) = delete;

    TOSC_LINKPROGRAM_RESULT link = {};
    // The shader compiler's; null: the link result isn't owned.
    const TOSC_METADATA_FREE* freeRecord = nullptr;
    u32 extraCodeSize = 0;  // see UlxProgramHwMetadata
};

struct UlxCapturedOutput {
    GLenum type;  // 0: there is no such output
    u32 arraySize;
};

// What a successful link, or a program binary, leaves in a program: the hardware shaders and the symbol
// tables, merged from all stages. It is built once and doesn't change.
//
//     UlxProgramResult* result;
//     UlxStatus status = UlxProgramResult::Create(linked, *context->settings, &result);
//     ...
//     i32 location = result->FindUniformLocation("lights[2].color");
//     delete result;
//
// All that the compiler library tells is checked here, as it may come from an application's program binary:
// slots, bindings, sizes and offsets lie within the bounds of the driver's own tables.
class UlxProgramResult {
public:
    // Takes the linked data over, also when it fails.
    static UlxStatus Create(UlxToscCompileProgramData* linked, const UlxSettings& settings,
                            UlxProgramResult** result);
    ~UlxProgramResult();
    UlxProgramResult(const UlxProgramResult&) = delete;
    UlxProgramResult& operator=(const UlxProgramResult&) = delete;

    bool Contains(UlxCompiledHwShaderType type) const { return hwShaders[type]; }
    // The compiler's record of a shader, null when the program has none of that type.
    const VOSK_METADATA_HWSHADER* Hardware(UlxCompiledHwShaderType type) const {
        return hwShaders[type] ? hwShaders[type]->hardware : nullptr;
    }
    // In the order of the pipeline, in which the binning shader has no place; None: there is no other.
    UlxCompiledHwShaderType FirstHwShader() const;
    UlxCompiledHwShaderType LastHwShader() const;

    // -1 when there is no such thing, or when it has no location.
    i32 FindUniformLocation(std::string_view name) const;
    i32 FindAttributeLocation(std::string_view name) const;
    i32 FragmentColorLocation(std::string_view name) const;
    // Null unless the program has a vertex shader.
    const UlxProgramInputSymbol* FindAttributeSymbol(std::string_view name) const;
    // Transform feedback names an element of an array of blocks "block[2].value".
    const UlxVaryingSymbol* FindVaryingSymbol(std::string_view name) const;
    // What transform feedback captures under this name.
    UlxCapturedOutput FindCapturedOutput(std::string_view name) const;
    const UlxSamplerSymbol* GetSamplerSymbolFromLocation(u32 location) const;
    const UlxImageSymbol* GetImageSymbolFromLocation(i32 location) const;

    const void* GetBinary() const { return linked->link.binary; }
    u32 GetBinaryLength() const { return linked->link.binarySize; }
    // The compiler library's view, for the validation of pipelines.
    const TOSC_LINKPROGRAM_RESULT& Linked() const { return linked->link; }

    // Whether the shader's uniforms are stored as floats, integers and booleans included.
    bool CastUniformsToFloat(UlxCompiledHwShaderType type) const {
        return hwShaders[type]->stage.flags & kToscStageFloatUniforms;
    }
    u32 GetMultiviewNumViews() const;

    // Transform feedback. Position and point size aren't among the varyings.
    std::span<const VOSK_SO_ELEMENT> XFbElements() const;
    std::span<const VOSK_SO_BUFFER> XFbBuffers() const;
    u32 XFbBufferStride(u32 buffer) const;
    bool XFbWritesPosition() const { return xfbOutputFlags & kVoskWritesPosition; }
    bool XFbWritesPointSize() const { return xfbOutputFlags & kVoskWritesPointSize; }

    // Tessellation and geometry, as GL reports them; without such a shader the defaults of GL.
    u32 TessNumOutputVertices() const;
    GLenum TessGenMode() const;
    GLenum TessGenSpacing() const;
    GLenum TessGenVertexOrder() const;
    bool TessGenPointMode() const;
    u32 GsMaxOutputVertices() const;
    GLenum GsInputPrimType() const;
    GLenum GsOutputPrimType() const;
    u32 GsInstanceCount() const;
    bool GsLayeredRendering() const;

    // Framebuffer fetch: the texture slot of a colour attachment, of depth (8) or stencil (9); -1: not read.
    static constexpr u32 kFetchDepth = 8;
    static constexpr u32 kFetchStencil = 9;
    static constexpr u32 kFetchAttachments = 10;
    i32 FramebufferFetchTextureSlot(u32 attachment) const {
        return attachment < kFetchAttachments ? fetchSlots[attachment] : -1;
    }
    bool AttachmentUsesFramebufferFetch(u32 attachment) const {
        return FramebufferFetchTextureSlot(attachment) >= 0;
    }

    i32 GetAtomicCounterBufferBindingFromBufferIndex(u32 index) const;

    // How the vertex shader gets what the draw call says of its vertices.
    bool VsNeedsVertexId() const;
    bool VsUsesDrawParams() const { return GetDrawParamsConstantRamOffset() != kVoskNoLocation; }
    u32 GetDrawParamsConstantRamOffset() const;

    // Null: the program has no such shader. A specialized link puts its own shaders here for a time.
    UlxPerHwShader<UlxProgramHwMetadata*> hwMetadata = {};

    UlxSymbolInfo symbols = {};
    UlxSymbolTable<UlxActiveUniform> activeUniforms = {};

    // Built-in uniforms; -1: not used.
    i32 depthRangeNear = -1;
    i32 depthRangeFar = -1;
    i32 depthRangeDiff = -1;
    bool usesDepthRange = false;  // any of them

    bool usesExternalSampler = false;
    bool constantBuffersFullyMapped = true;  // in all shaders: they need no table of buffer addresses
    bool usesFramebufferFetch = false;
    // Advanced blending, which reads colour attachment 0.
    bool fragmentBlends = false;
    u32 advancedBlendMask = 0;  // one bit an equation
    i32 advancedBlendTextureSlot = -1;

private:
    friend class UlxSymbolBuilder;
    explicit UlxProgramResult(UlxToscCompileProgramData* linked) : linked(linked) {}
    UlxStatus Init(const UlxSettings& settings);
    UlxStatus AddToscHwShader(const TOSC_METADATA_HWSHADER* shader, const UlxSettings& settings);
    void ProcessTransformFeedback();

    UlxToscCompileProgramData* const linked;
    UlxPerHwShader<const TOSC_METADATA_HWSHADER*> hwShaders = {};
    const VOSK_METADATA_KESTRIX_SO_DATA* xfb = nullptr;
    u32 xfbOutputFlags = 0;
    i32 fetchSlots[kFetchAttachments] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
    UlxSymbolMemory memory;
};
