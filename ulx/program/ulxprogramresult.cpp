/*
 * Turns what the shader compiler library linked into the object that a program's queries are
 * answered from. Create takes the linked data over; Init then files the hardware shaders by type,
 * picks the stage that feeds transform feedback and has UlxSymbolBuilder fill the symbol tables.
 * After that, names and locations are looked up in those tables, while stage properties are read
 * straight from the compiler's records. The records stay inside the linked data, so pointers and
 * spans into them last no longer than the result object.
 */
#include "ulx/program/ulxprogramresult.h"

#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxsymbolbuilder.h"

UlxToscCompileProgramData::~UlxToscCompileProgramData() {
    if (freeRecord) freeTOSCLinkResult(freeRecord, &link);
}

// The compiler marks a binning shader by a variant bit, not by a stage of its own. The bit is
// looked at only for stages that no case names, so a binning shader gets its own type and slot and
// doesn't replace the vertex shader.
static UlxCompiledHwShaderType TypeOf(const VOSK_METADATA_HWSHADER& hardware) {
    using enum UlxCompiledHwShaderType;
    switch (hardware.stage) {
        case ToscStage::TessControl:
            return TessControl;
        case ToscStage::TessEvaluation:
            return TessEvaluation;
        case ToscStage::Geometry:
            return Geometry;
        case ToscStage::Fragment:
            return Fragment;
        case ToscStage::Compute:
            return Compute;
        default:
            return hardware.variant & kVoskBinningVariant ? BinningVertex : Vertex;
    }
}

UlxStatus UlxProgramResult::Create(UlxToscCompileProgramData* linked, const UlxSettings& settings,
                                   UlxProgramResult** result) {
    *result = nullptr;
    UlxProgramResult* created = new (std::nothrow) UlxProgramResult(linked);
    if (!created) {
        // There is no result object yet to own the linked data, so it is freed here.
        delete linked;
        return UlxStatus::OutOfMemory;
    }
    UlxStatus status = created->Init(settings);
    if (status == UlxStatus::Ok) {
        *result = created;
    } else {
        // The destructor frees the linked data, so deleting it here as well would free it twice.
        // Init may have stopped halfway; slots it didn't reach are still null, and deleting null
        // does nothing.
        delete created;
    }
    return status;
}

UlxProgramResult::~UlxProgramResult() {
    // The metadata was built from records inside the linked data, so it goes before them. Whatever
    // the slots hold now is deleted: a specialized link that put its own shaders here must have
    // put the former ones back.
    for (UlxProgramHwMetadata* metadata : hwMetadata.values) delete metadata;
    delete linked;
}

UlxStatus UlxProgramResult::Init(const UlxSettings& settings) {
    const TOSC_LINKPROGRAM_RESULT& link = linked->link;
    // The count bounds the loop below and the one in ProcessTransformFeedback, so it is checked
    // before either runs.
    if (link.hwShaderCount > kToscMaxHwShaders) return UlxStatus::Failed;
    for (const TOSC_METADATA_HWSHADER* shader : std::span(link.hwShaders, link.hwShaderCount)) {
        ULX_TRY(AddToscHwShader(shader, settings));
    }
    // Fails for a link without shaders, and also for one that has nothing but a binning shader,
    // since FirstHwShader doesn't look for that type.
    if (FirstHwShader() == UlxCompiledHwShaderType::None) return UlxStatus::Failed;
    if (const TOSC_METADATA_HWSHADER* fragment = hwShaders[UlxCompiledHwShaderType::Fragment]) {
        fragmentBlends = fragment->stage.flags & kToscStageAdvancedBlending;
    }
    // Must follow the loop above, which has rejected null shaders: ProcessTransformFeedback
    // dereferences each of them without a test.
    ProcessTransformFeedback();
    // Comes last because the builder works on this object and needs its shaders to be filed
    // already. Its status becomes that of the whole Create.
    return UlxSymbolBuilder(this, settings.uniformStorageAlignment).PopulateSymbols();
}

UlxStatus UlxProgramResult::AddToscHwShader(const TOSC_METADATA_HWSHADER* shader,
                                            const UlxSettings& settings) {
    // The null test has to come first, as the soundness check takes a reference. TypeOf and the
    // metadata below read the hardware record only after both have passed.
    if (!shader || !UlxIsHwShaderSound(*shader, settings)) return UlxStatus::Failed;
    // Of several shaders of a stage, the last counts.
    const UlxCompiledHwShaderType type = TypeOf(*shader->hardware);
    hwShaders[type] = shader;
    // Frees the metadata of an earlier shader of the same type, which would leak otherwise. If the
    // allocation then fails, the slot holds null and not the freed pointer, so the destructor can
    // still run.
    delete hwMetadata[type];
    hwMetadata[type] = new (std::nothrow) UlxProgramHwMetadata(shader->hardware, linked->extraCodeSize);
    if (!hwMetadata[type]) return UlxStatus::OutOfMemory;
    // One shader that isn't fully mapped clears the flag for the whole program.
    if (!hwMetadata[type]->ConstantBuffersAreFullyMapped()) constantBuffersFullyMapped = false;
    return UlxStatus::Ok;
}

// Takes the first vertex, tessellation evaluation or geometry shader, in the order of the link
// result, that has any captured elements. Its record and output flags are kept together, so that
// the answers about position and point size belong to the same stage as the elements.
void UlxProgramResult::ProcessTransformFeedback() {
    for (const TOSC_METADATA_HWSHADER* shader :
         std::span(linked->link.hwShaders, linked->link.hwShaderCount)) {
        const VOSK_METADATA_HWSHADER& hardware = *shader->hardware;
        switch (TypeOf(hardware)) {
            case UlxCompiledHwShaderType::Vertex:
                xfb = &hardware.vertex.xfb;
                xfbOutputFlags = hardware.vertex.outputFlags;
                break;
            case UlxCompiledHwShaderType::TessEvaluation:
                xfb = &hardware.tessEvaluation.xfb;
                xfbOutputFlags = hardware.tessEvaluation.outputFlags;
                break;
            case UlxCompiledHwShaderType::Geometry:
                xfb = &hardware.geometry.xfb;
                xfbOutputFlags = hardware.geometry.outputFlags;
                break;
            default:
                // Goes on to the next shader. A break would only leave the switch and test the
                // elements of the stage looked at before.
                continue;
        }
        // XFbElements reads the xfb member, which is why the candidate is stored before it is
        // tested.
        if (!XFbElements().empty()) return;
    }
    // The loop leaves the last candidate behind even though it captures nothing. With both members
    // reset, the spans are empty and XFbWritesPosition and XFbWritesPointSize say false.
    xfb = nullptr;
    xfbOutputFlags = 0;
}

// FirstHwShader and LastHwShader depend on this order. A type that isn't listed here is invisible
// to both.
constexpr UlxCompiledHwShaderType kPipelineOrder[] = {
    UlxCompiledHwShaderType::Vertex,         UlxCompiledHwShaderType::TessControl,
    UlxCompiledHwShaderType::TessEvaluation, UlxCompiledHwShaderType::Geometry,
    UlxCompiledHwShaderType::Fragment,       UlxCompiledHwShaderType::Compute,
};

UlxCompiledHwShaderType UlxProgramResult::FirstHwShader() const {
    for (UlxCompiledHwShaderType type : kPipelineOrder) {
        if (Contains(type)) return type;
    }
    return UlxCompiledHwShaderType::None;
}

// Keeps overwriting the answer up to the end of the list: with vertex, geometry and fragment
// shaders it passes through Vertex and Geometry and returns Fragment.
UlxCompiledHwShaderType UlxProgramResult::LastHwShader() const {
    UlxCompiledHwShaderType last = UlxCompiledHwShaderType::None;
    for (UlxCompiledHwShaderType type : kPipelineOrder) {
        if (Contains(type)) last = type;
    }
    return last;
}

// ---- Names and locations ----

static i32 LocationOf(const UlxSymbol* symbol) {
    return symbol ? symbol->location : -1;
}

// The tables are asked in turn, and the first that knows the name decides, even if the location it
// holds is -1.
i32 UlxProgramResult::FindUniformLocation(std::string_view name) const {
    if (const UlxUniformSymbol* uniform = symbols.uniforms.Find(name)) return uniform->location;
    if (const UlxSamplerSymbol* sampler = symbols.samplers.Find(name)) return sampler->location;
    return LocationOf(symbols.images.Find(name));
}

const UlxProgramInputSymbol* UlxProgramResult::FindAttributeSymbol(std::string_view name) const {
    return Contains(UlxCompiledHwShaderType::Vertex) ? symbols.inputs.Find(name) : nullptr;
}

i32 UlxProgramResult::FindAttributeLocation(std::string_view name) const {
    return LocationOf(FindAttributeSymbol(name));
}

i32 UlxProgramResult::FragmentColorLocation(std::string_view name) const {
    // Without a fragment shader the outputs table isn't consulted at all, just as the inputs table
    // isn't without a vertex shader.
    return Contains(UlxCompiledHwShaderType::Fragment) ? LocationOf(symbols.outputs.Find(name)) : -1;
}

// Looks the name up as given first, then moves the first bracketed index to the end and tries
// again. For "block[2].value", begin is 5 and end is 7, so the index is the 3 characters "[2]" and
// the second lookup is for "block.value[2]".
const UlxVaryingSymbol* UlxProgramResult::FindVaryingSymbol(std::string_view name) const {
    const UlxVaryingSymbol* varying = symbols.varyings.Find(name);
    std::size_t begin = name.find('[');
    std::size_t end = name.find(']');
    // Besides a direct hit, this returns null for names without a complete pair of brackets, so
    // the substr calls below get valid positions.
    if (varying || begin == name.npos || end == name.npos || end < begin) return varying;
    // The entry is "block.value[2]".
    UlxSymbolMemory scratch;
    std::string_view index = name.substr(begin, end + 1 - begin);
    return symbols.varyings.Find(scratch.Text({name.substr(0, begin), name.substr(end + 1), index}));
}

// The built-in outputs are answered from the flags of the capturing stage, as the varyings don't
// list them. For an array varying "v" of size 4, "v" gives 4 and "v[1]" gives 1; a varying whose
// arraySize is 0 counts as 1.
UlxCapturedOutput UlxProgramResult::FindCapturedOutput(std::string_view name) const {
    if (name == "gl_Position" && XFbWritesPosition()) return {GL_FLOAT_VEC4, 1};
    if (name == "gl_PointSize" && XFbWritesPointSize()) return {GL_FLOAT, 1};
    const UlxVaryingSymbol* varying = FindVaryingSymbol(name);
    if (!varying) return {};
    bool isElement = name.find('[') != name.npos;
    return {varying->type, isElement ? 1 : std::max(varying->arraySize, 1u)};
}

// A sampler's location is its index in the table. The table can have gaps, which are entries
// without a name, and those give null like an index past the end.
const UlxSamplerSymbol* UlxProgramResult::GetSamplerSymbolFromLocation(u32 location) const {
    if (location >= symbols.samplers.count || !symbols.samplers[location].name) return nullptr;
    return &symbols.samplers[location];
}

const UlxImageSymbol* UlxProgramResult::GetImageSymbolFromLocation(i32 location) const {
    if (location < 0) return nullptr;  // as that of images without one
    // Unlike that of a sampler, an image's location isn't its index, so the table is searched.
    for (const UlxImageSymbol& image : symbols.images) {
        if (image.location == location) return &image;
    }
    return nullptr;
}

// Maps the index of an active buffer back to its binding. If only bindings 1 and 3 are used, with
// indices 0 and 1, then index 1 gives 3.
i32 UlxProgramResult::GetAtomicCounterBufferBindingFromBufferIndex(u32 index) const {
    for (u32 binding = 0; binding < kUlxAtomicCounterBindings; ++binding) {
        const UlxAtomicCounterTable::Buffer& buffer = symbols.atomicCounters.buffers[binding];
        // A binding without counters is unused, and its index must not match by accident.
        if (buffer.counterCount && buffer.index == index) return i32(binding);
    }
    return -1;
}

// ---- What the stages say of themselves ----

u32 UlxProgramResult::GetMultiviewNumViews() const {
    const TOSC_METADATA_HWSHADER* vertex = hwShaders[UlxCompiledHwShaderType::Vertex];
    return vertex ? vertex->stage.viewCount : 0;
}

std::span<const VOSK_SO_ELEMENT> UlxProgramResult::XFbElements() const {
    // Null xfb means that no stage captures anything, which gives an empty span.
    return xfb ? UlxCompilerArray(xfb->elements, xfb->elementCount) : std::span<const VOSK_SO_ELEMENT>();
}

std::span<const VOSK_SO_BUFFER> UlxProgramResult::XFbBuffers() const {
    return xfb ? UlxCompilerArray(xfb->buffers, xfb->bufferCount) : std::span<const VOSK_SO_BUFFER>();
}

u32 UlxProgramResult::XFbBufferStride(u32 buffer) const {
    // Entries name their buffer, so an entry's position in the array need not equal the buffer
    // number. A buffer that isn't listed has stride 0.
    for (const VOSK_SO_BUFFER& entry : XFbBuffers()) {
        if (entry.buffer == buffer) return entry.stride;
    }
    return 0;
}

u32 UlxProgramResult::TessNumOutputVertices() const {
    const VOSK_METADATA_HWSHADER* control = Hardware(UlxCompiledHwShaderType::TessControl);
    return control ? control->tessControl.outputVertexCount : 0;
}

GLenum UlxProgramResult::TessGenMode() const {
    const VOSK_METADATA_HWSHADER* evaluation = Hardware(UlxCompiledHwShaderType::TessEvaluation);
    // The same value serves for a missing shader and for a domain that no case names.
    if (!evaluation) return GL_QUADS;
    switch (evaluation->tessEvaluation.domain) {
        case VoskTessDomain::Triangles:
            return GL_TRIANGLES;
        case VoskTessDomain::Isolines:
            return GL_ISOLINES;
        default:
            return GL_QUADS;
    }
}

GLenum UlxProgramResult::TessGenSpacing() const {
    const VOSK_METADATA_HWSHADER* evaluation = Hardware(UlxCompiledHwShaderType::TessEvaluation);
    if (!evaluation) return GL_EQUAL;
    switch (evaluation->tessEvaluation.spacing) {
        case VoskTessSpacing::FractionalOdd:
            return GL_FRACTIONAL_ODD;
        case VoskTessSpacing::FractionalEven:
            return GL_FRACTIONAL_EVEN;
        default:
            return GL_EQUAL;
    }
}

GLenum UlxProgramResult::TessGenVertexOrder() const {
    const VOSK_METADATA_HWSHADER* evaluation = Hardware(UlxCompiledHwShaderType::TessEvaluation);
    return evaluation && evaluation->tessEvaluation.clockwise ? GL_CW : GL_CCW;
}

bool UlxProgramResult::TessGenPointMode() const {
    const VOSK_METADATA_HWSHADER* evaluation = Hardware(UlxCompiledHwShaderType::TessEvaluation);
    return evaluation && evaluation->tessEvaluation.outputPrimitive == VoskTessOutput::Points;
}

u32 UlxProgramResult::GsMaxOutputVertices() const {
    const VOSK_METADATA_HWSHADER* geometry = Hardware(UlxCompiledHwShaderType::Geometry);
    return geometry ? geometry->geometry.maxOutputVertices : 0;
}

GLenum UlxProgramResult::GsInputPrimType() const {
    const VOSK_METADATA_HWSHADER* geometry = Hardware(UlxCompiledHwShaderType::Geometry);
    if (!geometry) return GL_POINTS;
    switch (geometry->geometry.inputPrimitive) {
        case VoskGeometryInput::Lines:
            return GL_LINES;
        case VoskGeometryInput::Triangles:
            return GL_TRIANGLES;
        case VoskGeometryInput::LinesAdjacency:
            return GL_LINES_ADJACENCY;
        case VoskGeometryInput::TrianglesAdjacency:
            return GL_TRIANGLES_ADJACENCY;
        default:
            return GL_POINTS;
    }
}

GLenum UlxProgramResult::GsOutputPrimType() const {
    const VOSK_METADATA_HWSHADER* geometry = Hardware(UlxCompiledHwShaderType::Geometry);
    if (!geometry) return GL_POINTS;
    switch (geometry->geometry.outputPrimitive) {
        case VoskGeometryOutput::LineStrip:
            return GL_LINE_STRIP;
        case VoskGeometryOutput::TriangleStrip:
            return GL_TRIANGLE_STRIP;
        default:
            return GL_POINTS;
    }
}

u32 UlxProgramResult::GsInstanceCount() const {
    const VOSK_METADATA_HWSHADER* geometry = Hardware(UlxCompiledHwShaderType::Geometry);
    return geometry ? geometry->geometry.invocationCount : 0;
}

bool UlxProgramResult::GsLayeredRendering() const {
    const VOSK_METADATA_HWSHADER* geometry = Hardware(UlxCompiledHwShaderType::Geometry);
    // The count and the pointer are both tested before the first system output record is read;
    // only that record's flags decide.
    return geometry && geometry->geometry.systemOutputCount && geometry->geometry.systemOutputs &&
           geometry->geometry.systemOutputs->flags & kVoskGeometryWritesLayer;
}

bool UlxProgramResult::VsNeedsVertexId() const {
    const VOSK_METADATA_HWSHADER* vertex = Hardware(UlxCompiledHwShaderType::Vertex);
    return vertex && vertex->vertex.inputFlags & kVoskVertexReadsVertexId;
}

u32 UlxProgramResult::GetDrawParamsConstantRamOffset() const {
    const VOSK_METADATA_HWSHADER* vertex = Hardware(UlxCompiledHwShaderType::Vertex);
    // kVoskNoLocation is the value that VsUsesDrawParams compares with, so a program without a
    // vertex shader counts as not using draw parameters.
    return vertex ? vertex->vertex.drawParameterOffset : kVoskNoLocation;
}
