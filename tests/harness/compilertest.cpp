/*
 * Plays the driver's part towards the compiler library: the callbacks set in SetUp() hand out
 * counted memory and answer questions about limits. Compile() turns source into a binary that the
 * test owns, LinkBinaries() and Load() fill the one shared `result`, and Stage() and Symbols()
 * read from it. Each link or load frees the previous result, so pointers into it last only until
 * the next one. TearDown() gives back the rest and expects the count of blocks to be zero.
 */
#include "tests/harness/compilertest.h"

#include <cstdlib>
#include <cstring>

namespace {

// The GLSL spelling that Symbols() prints. A type without an entry comes out as "?".
const std::map<ToscType, const char*> kTypeNames = {
    {ToscType::Float, "float"},
    {ToscType::Int, "int"},
    {ToscType::Bool, "bool"},
    {ToscType::UInt, "uint"},
    {ToscType::Vec2, "vec2"},
    {ToscType::Vec3, "vec3"},
    {ToscType::Vec4, "vec4"},
    {ToscType::IVec2, "ivec2"},
    {ToscType::IVec4, "ivec4"},
    {ToscType::UVec3, "uvec3"},
    {ToscType::Mat2, "mat2"},
    {ToscType::Mat3, "mat3"},
    {ToscType::Mat3x2, "mat3x2"},
    {ToscType::Mat4, "mat4"},
    {ToscType::Sampler2D, "sampler2D"},
    {ToscType::SamplerCube, "samplerCube"},
    {ToscType::SamplerExternal, "samplerExternalOES"},
    {ToscType::Sampler2DShadow, "sampler2DShadow"},
    {ToscType::ISampler3D, "isampler3D"},
    {ToscType::Image2D, "image2D"},
    {ToscType::UImage2DArray, "uimage2DArray"},
    {ToscType::AtomicCounter, "atomic_uint"},
    {ToscType::Aggregate, "struct"},
};

}  // namespace

void CompilerTest::SetUp() {
    limits = {
        {kToscLimitVertexAttribs, 16},
        {kToscLimitVaryingVectors, 31},
        {kToscLimitDrawBuffers, 8},
        {kToscLimitVertexUniformVectors, 256},
        {kToscLimitFragmentUniformVectors, 64},
        {kToscLimitTextureImageUnits, 16},
        {kToscLimitImageUnits, 8},
        {kToscLimitUniformBlocks, 14},
        {kToscLimitPatchVertices, 32},
        {kToscLimitUniformLocations, 1024},
        {kToscLimitAtomicCounterBufferBindings, 6},
        {kToscLimitUniformBlockSize, 65536},
        {kToscLimitXfbSeparateAttribs, 4},
        {kToscLimitComputeWorkGroupInvocations, 1024},
        {kToscLimitComputeSharedMemorySize, 32768},
    };
    // The callbacks are plain functions without captures, so they get back to the test through
    // this pointer.
    client.clientData = this;
    client.allocateShaderMem = [](void* data, E_TOSC_SHADERMEM_ALLOC_TYPE, uint32_t size) {
        static_cast<CompilerTest*>(data)->liveBlocks++;
        // The library gets zeroed memory.
        return std::calloc(1, size);
    };
    client.freeShaderMem = [](void* data, E_TOSC_SHADERMEM_ALLOC_TYPE, void* memory) {
        static_cast<CompilerTest*>(data)->liveBlocks--;
        std::free(memory);
    };
    client.getShaderLimits = [](void* data, E_TOSC_SHADERLIMIT_NAME name, TOSC_SHADERLIMIT_VALUE* value) {
        // Looked up at each call, so a test that changes the map changes the answer to later
        // questions.
        const std::map<uint32_t, uint32_t>& limits = static_cast<CompilerTest*>(data)->limits;
        auto limit = limits.find(name);
        // For a limit that isn't in the map, `value` stays as the library passed it.
        if (limit == limits.end()) return;
        // Names from this one upwards are features and answered as booleans, though their value
        // goes into u[0] as well.
        value->kind =
            name >= kToscFeatureStandardDerivatives ? ToscLimitKind::Boolean : ToscLimitKind::Unsigned;
        value->u[0] = limit->second;
    };
    // Copies the function pointer, so it has to come after freeShaderMem is set.
    freeRecord = {-1, client.freeShaderMem, &client.clientData};
    context = TOSCCreateContext(&client);
    ASSERT_TRUE(context);
}

// The result goes first, then the context, and only then can the count tell whether anything was
// kept.
void CompilerTest::TearDown() {
    freeTOSCLinkResult(&freeRecord, &result);
    TOSCDestroyContext(context);
    EXPECT_EQ(liveBlocks, 0);
}

// Copies both the log and the binary into strings before the library's blocks are freed, so
// nothing returned here depends on its memory. The status has to agree with whether there is a
// binary.
std::string CompilerTest::Compile(const Source& source) {
    TOSC_SRCSHADER request{};
    request.stage = source.stage;
    request.source = source.text;
    // The terminating zero is counted too: a text of 10 characters is passed as 11 bytes.
    request.sourceSize = static_cast<uint32_t>(std::strlen(source.text) + 1);
    TOSC_COMPILETOIR_RESULT compiled{};
    int status = TOSCCompileToIRShader(context, &request, &compiled);
    log = compiled.infoLog ? compiled.infoLog->text : "";
    freeTOSCMetaDataInfoLog(&freeRecord, compiled.infoLog);
    EXPECT_EQ(status, compiled.irShader ? kToscOk : kToscCompileFailed);
    if (!compiled.irShader) return "";
    // Built with its size, as a binary may contain zero bytes.
    std::string binary(static_cast<const char*>(compiled.irShader->binary), compiled.irShader->binarySize);
    freeTOSCMetaDataIRShader(&freeRecord, compiled.irShader);
    return binary;
}

// A shader that doesn't compile fails the test with its log and text, but doesn't stop it: the
// link still runs, with an empty binary in that place. Afterwards `log` holds the link's messages,
// no longer the compiler's.
int CompilerTest::Link(const std::vector<Source>& sources, const LinkOptions& options) {
    std::vector<std::string> shaders;
    for (const Source& source : sources) {
        shaders.push_back(Compile(source));
        EXPECT_FALSE(shaders.back().empty()) << log << source.text;
    }
    return LinkBinaries(shaders, options);
}

int CompilerTest::LinkBinaries(const std::vector<std::string>& shaders, const LinkOptions& options) {
    // Before the first link this is the zeroed `result` from the class.
    freeTOSCLinkResult(&freeRecord, &result);
    // Both vectors get their full size at once, because the loop stores pointers to their
    // elements, and growing would move them. The binaries aren't copied either: `shaders` has to
    // outlive the call to the linker.
    std::vector<TOSC_METADATA_IRSHADER> irShaders(shaders.size());
    std::vector<TOSC_SRCSHADER_IRSHADER> entries(shaders.size());
    std::vector<const TOSC_SRCSHADER_IRSHADER*> pointers;
    for (size_t i = 0; i < shaders.size(); ++i) {
        irShaders[i].binary = const_cast<char*>(shaders[i].data());
        irShaders[i].binarySize = static_cast<uint32_t>(shaders[i].size());
        entries[i].irShader = &irShaders[i];
        pointers.push_back(&entries[i]);
    }
    std::vector<TOSC_RESERVED_LOCATION> reserved;
    for (const auto& [name, location] : options.attributes) {
        reserved.push_back({const_cast<char*>(name), location, -1});
    }
    // Made after the loop, since push_back may move what data() points to.
    TOSC_RESERVED_LOCATION_LIST list{0, static_cast<uint32_t>(reserved.size()), reserved.data()};
    TOSC_LINKPROGRAM_DATA request{};
    request.xfbInterleaved = options.xfbInterleaved;
    request.xfbVaryingCount = static_cast<uint32_t>(options.xfbVaryings.size());
    request.xfbVaryings = options.xfbVaryings.data();
    request.attributes = {!reserved.empty(), &list};
    request.flags = (options.separable ? kToscLinkSeparable : kToscLinkWhole) | kToscLinkWantBinary;
    request.driverData = options.driverData.data();
    request.driverDataSize = static_cast<uint32_t>(options.driverData.size());
    int status =
        TOSCLinkProgram(context, static_cast<uint32_t>(pointers.size()), pointers.data(), &request, &result);
    log = result.infoLog ? result.infoLog->text : "";
    return status;
}

int CompilerTest::Load(const std::string& programBinary) {
    // Frees the old result before reading the argument, so `programBinary` must not depend on it.
    // ProgramBinary() returns a copy and can be passed straight in.
    freeTOSCLinkResult(&freeRecord, &result);
    int status = TOSCLoadProgramBinary(context, programBinary.data(),
                                       static_cast<uint32_t>(programBinary.size()), &result);
    log = result.infoLog ? result.infoLog->text : "";
    return status;
}

// Aborts when there is no such shader, as callers use the pointer without a check. The failure
// added before that still shows the log.
const TOSC_METADATA_HWSHADER* CompilerTest::Stage(ToscStage stage, bool binning) const {
    for (uint32_t i = 0; i < result.hwShaderCount; ++i) {
        const VOSK_METADATA_HWSHADER& hardware = *result.hwShaders[i]->hardware;
        // The double negation makes the masked bit a bool; a bit such as 4 would never equal
        // `true`.
        if (hardware.stage == stage && !!(hardware.variant & kVoskBinningVariant) == binning) {
            return result.hwShaders[i];
        }
    }
    ADD_FAILURE() << "no shader of stage " << static_cast<int>(stage) << ": " << log;
    std::abort();
}

// Writes the symbols in the library's order, so tests can compare whole lists as text. An unused
// vec4 `a` at location 0 gives "a vec4 @0 unused", an array of three with binding 2 begins "a[3]
// vec4" and has "binding 2" further on.
std::string CompilerTest::Symbols(ToscStage stage, ToscSymbolList list) const {
    const TOSC_METADATA_HWSHADER& shader = *Stage(stage);
    std::string text;
    for (uint32_t i = 0; i < shader.symbolCounts[list]; ++i) {
        const TOSC_GLSL_SYMBOL& symbol = shader.symbols[list][i];
        auto add = [&text](const char* what, int64_t value) {
            text += std::string(" ") + what + std::to_string(value);
        };
        text += symbol.name;
        for (uint32_t d = 0; d < symbol.dimensionCount; ++d)
            text += "[" + std::to_string(symbol.dimensions[d]) + "]";
        auto type = kTypeNames.find(symbol.type);
        text += std::string(" ") + (type == kTypeNames.end() ? "?" : type->second);
        const bool isBlock = list == kToscListUniformBlocks || list == kToscListStorageBlocks;
        if (!isBlock && symbol.location >= 0) add("@", symbol.location);
        // Binding 0 isn't printed, so a line without a binding doesn't tell it from a negative
        // one.
        if (symbol.binding > 0) add("binding ", symbol.binding);
        if (symbol.layout) {
            add("offset ", symbol.layout->offset);
            add("size ", symbol.layout->size);
            if (symbol.layout->matrixStride) add("stride ", symbol.layout->matrixStride);
        }
        if (list == kToscListAtomicCounters) add("offset ", symbol.value);
        // The field has two uses, and only for storage blocks is it printed as a stride; 0 is left
        // out.
        if (list == kToscListStorageBlocks && symbol.maskOrStride)
            add("runtime stride ", symbol.maskOrStride);
        if (symbol.matrixLayout() == ToscMatrixLayout::RowMajor) text += " row_major";
        if (symbol.flags & kToscSymbolPerPatch) text += " patch";
        if (symbol.flags & kToscSymbolTopLevel) text += " top";
        // The other way round from the flags above: the word appears when the flag is missing.
        if (!(symbol.flags & kToscSymbolStaticallyUsed)) text += " unused";
        text += "\n";
    }
    return text;
}
