/*
 * Checks the symbol tables that are built from the compiler's link output: where uniforms,
 * samplers, images, attributes, fetched attachments and atomic counters end up in each hardware
 * shader. Each test links small shaders, turns a table into text with Lines and a describing
 * function, and compares it with the expected lines, so order, gaps and places are checked at
 * once. LinkResult does the link and the conversion in one go. The last test splits the two steps,
 * Link and then TakeResult, to alter the compiler's output in between.
 */
#include <algorithm>
#include <sstream>

#include "tests/ulx/program/linkresult.h"
#include "ulx/program/ulxprogramhwmetadata.h"

// What the hardware layer and the uniform commands read of a link result. That which GL tells of it is in
// queries_test.cpp.

namespace {

// " V64 F0": a value for each hardware shader in the mask.
template <class T>
std::string PerShader(UlxHwShaderMask mask, const UlxPerHwShader<T>& values) {
    // The letters are indexed by hardware shader type, fragment first and vertex second, and the
    // output follows that order: a mask of 3 with the values 0 and 32 gives " F0 V32". A new type
    // needs a letter of its own at its place in the string.
    std::string text;
    for (u32 i = 0; i < kUlxHwShaderTypeCount; ++i) {
        if (mask.bits >> i & 1) text += std::string(" ") + "FVBGETC"[i] + std::to_string(values.values[i]);
    }
    return text;
}

std::string SizeAndPlaces(const UlxUniformSymbol& uniform) {
    return " size " + std::to_string(uniform.arraySize) + PerShader(uniform.stored, uniform.offsets);
}

// The used entries of a table, one a line.
template <class Table, class Describe>
std::string Lines(const Table& table, Describe describe) {
    std::ostringstream text;
    for (const auto& entry : table) {
        // Tables can have holes, for example at locations that no symbol was given. Such entries
        // have no name and nothing else in them is looked at.
        if (!entry.name) continue;
        text << entry.FullName() << "@" << entry.location << describe(entry) << "\n";
    }
    return text.str();
}

}  // namespace

TEST_F(LinkResultTest, UniformsHaveAnEntryForEachElementAndAPlaceInEachShader) {
    // Makes the padding between the shaders' copies visible in the sizes and offsets checked
    // below.
    settings.uniformStorageAlignment = 64;
    auto linked = LinkResult({
        {kVertex,
         "#version 310 es\n"
         "layout(location = 10) uniform float grid[2][3]; layout(location = 3) uniform vec4 both;"
         "layout(location = 4) uniform vec3 list[2];"
         "void main() { gl_Position = both * grid[1][2] + vec4(list[1], 1.0); }"},
        {kFragment,
         "#version 310 es\nprecision highp float; layout(location = 3) uniform vec4 both; out vec4 color;"
         "void main() { color = both; }"},
    });
    ASSERT_TRUE(linked);
    const UlxUniformBlockSymbolTable& uniforms = linked->symbols.uniforms;
    EXPECT_EQ(Lines(uniforms, SizeAndPlaces),
              "both@3 size 0 F0 V32\n"
              "list[0]@4 size 2 V48\n"
              "list[1]@5 size 2 V60\n"
              "grid[0][0]@10 size 3 V0\n"
              "grid[0][1]@11 size 3 V4\n"
              "grid[0][2]@12 size 3 V8\n"
              "grid[1][0]@13 size 3 V12\n"
              "grid[1][1]@14 size 3 V16\n"
              "grid[1][2]@15 size 3 V20\n");

    // The shaders' copies follow each other in the order of their types.
    using enum UlxCompiledHwShaderType;
    const UlxBlockStorage& storage = uniforms.storage;
    // The fragment shader stores one vec4, 16 bytes, rounded up to 64. The vertex copy starts
    // there; its last uniform, list[1], ends at 60 + 12 = 72, which rounds up to 128.
    EXPECT_EQ(storage.sizes[Fragment], 64u);
    EXPECT_EQ(storage.offsets[Vertex], 64u);
    EXPECT_EQ(storage.sizes[Vertex], 128u);
    EXPECT_EQ(storage.slots[Vertex], i32(kVoskSlotDefaultUniforms));
    // A stage that isn't in the program has no slot.
    EXPECT_EQ(storage.slots[Geometry], -1);

    // A name may stop before the last index and then means the first element below it: "grid[1]"
    // is grid[1][0], at 13. An index out of range, an index on something that is no array and an
    // empty name give -1.
    for (const auto& [name, location] : std::vector<std::pair<const char*, i32>>{{"grid", 10},
                                                                                 {"grid[0]", 10},
                                                                                 {"grid[1]", 13},
                                                                                 {"grid[1][2]", 15},
                                                                                 {"grid[2]", -1},
                                                                                 {"list", 4},
                                                                                 {"list[1]", 5},
                                                                                 {"list[2]", -1},
                                                                                 {"both", 3},
                                                                                 {"both[0]", -1},
                                                                                 {"", -1}}) {
        EXPECT_EQ(linked->FindUniformLocation(name), location) << name;
    }
}

TEST_F(LinkResultTest, OpaqueUniformsKnowTheirSlotsInEachShader) {
    auto linked = LinkResult({
        {kVertex,
         "#version 310 es\n"
         "uniform sampler2D first; layout(binding = 4, location = 5) uniform sampler2D both[3];"
         "void main() { gl_Position = texture(both[1], vec2(0)) + texture(first, vec2(0)); }"},
        {kFragment,
         "#version 310 es\n#extension GL_OES_EGL_image_external_essl3 : require\nprecision highp float;"
         "layout(binding = 4, location = 5) uniform sampler2D both[3]; uniform samplerExternalOES camera;"
         "layout(binding = 2, r32ui) writeonly uniform highp uimage2D target[2]; out vec4 color;"
         "void main() {"
         "  color = texture(both[0], vec2(0)) + texture(camera, vec2(0));"
         "  imageStore(target[1], ivec2(0), uvec4(0)); }"},
    });
    ASSERT_TRUE(linked);
    EXPECT_EQ(Lines(linked->symbols.samplers,
                    [](const UlxSamplerSymbol& sampler) {
                        // The lambda also serves as a check on each used entry: a sampler has the
                        // same slot number for its sampler as for its texture.
                        EXPECT_EQ(PerShader(sampler.stages, sampler.samplerSlots),
                                  PerShader(sampler.stages, sampler.textureSlots));
                        return " unit " + std::to_string(sampler.binding) +
                               PerShader(sampler.stages, sampler.textureSlots);
                    }),
              "first@0 unit 0 V0\n"
              "camera@1 unit 0 F3\n"
              "both[0]@5 unit 4 F0 V1\n"
              "both[1]@6 unit 5 F1 V2\n"
              "both[2]@7 unit 6 F2 V3\n");
    EXPECT_TRUE(linked->usesExternalSampler);
    EXPECT_EQ(Lines(linked->symbols.images,
                    [](const UlxImageSymbol& image) {
                        // The image is declared writeonly, so it must be known as written and not
                        // as read.
                        EXPECT_TRUE(image.storage && image.written && !image.read);
                        return " unit " + std::to_string(image.binding) +
                               PerShader(image.stages, image.storageSlots);
                    }),
              "target[0]@2 unit 2 F0\n"
              "target[1]@3 unit 3 F1\n");
    // Images aren't indexed by location: location 3 is entry 1 of their table. Samplers are, with
    // location 7 at entry 7. Location 4 is a hole in that table and 8 lies past its end, and both
    // must give null.
    EXPECT_EQ(linked->GetImageSymbolFromLocation(3), &linked->symbols.images[1]);
    EXPECT_EQ(linked->GetSamplerSymbolFromLocation(7), &linked->symbols.samplers[7]);
    EXPECT_EQ(linked->GetSamplerSymbolFromLocation(4), nullptr);
    EXPECT_EQ(linked->GetSamplerSymbolFromLocation(8), nullptr);
}

TEST_F(LinkResultTest, AttributesKnowTheirRegisters) {
    auto linked = LinkResult({
        {kVertex,
         "#version 300 es\n"
         "in vec3 position; in mat2 turn; in ivec2 tint; out vec4 color;"
         "void main() { color = vec4(tint, 0, gl_VertexID); gl_Position = vec4(turn * position.xy, "
         "position); }"},
        {kFragment,
         "#version 300 es\nprecision highp float; in vec4 color; out vec4 result; void main() { result = "
         "color; }"},
    });
    ASSERT_TRUE(linked);
    auto describe = [](const UlxProgramInputSymbol& input) {
        std::ostringstream text;
        // An input such as gl_VertexID has no location, so it prints no registers, mask or kind.
        for (u32 i = 0; i < input.locationCount; ++i) text << " r" << input.registers[i];
        if (input.locationCount) text << " mask " << input.componentMask << " kind " << u32(input.valueKind);
        return text.str();
    };
    // Each location takes four registers, beginning at r4, so the two columns of turn get r8 and
    // r12. The mask follows the declared type and not the use: position is a vec3 with mask 7,
    // though the shader reads just its x and y.
    std::string attributes =
        "position@0 r4 mask 7 kind 1\n"
        "turn@1 r8 r12 mask 3 kind 1\n"
        "tint@3 r16 mask 3 kind 3\n";
    EXPECT_EQ(Lines(linked->symbols.inputs, describe), attributes + "gl_VertexID@-1\n");
    // The binning shader keeps tint at the same register, though the position doesn't depend on
    // it. What it lacks is gl_VertexID, which only the colour needs.
    EXPECT_EQ(Lines(linked->symbols.binningInputs, describe), attributes);
    // One for position, two for the matrix and one for tint.
    EXPECT_EQ(linked->symbols.inputs.attributeLocationCount, 4u);
    EXPECT_TRUE(linked->VsNeedsVertexId());
    EXPECT_EQ(linked->FindAttributeLocation("tint"), 3);
}

TEST_F(LinkResultTest, AttachmentsThatTheFragmentShaderReads) {
    struct Case {
        const char* name;
        const char* source;
        const char* slots;  // of the colour attachments, depth and stencil
    };
    // One character for each attachment: eight colours, then depth, then stencil, with a dot for
    // one that isn't read. In the first case the sampler t has taken slot 0, so colour 2 gets slot
    // 1. In the second, the array begins at location 1 and its elements get slots 0 and 1.
    for (const Case& c : {
             Case{"one colour",
                  "#version 300 es\n#extension GL_EXT_shader_framebuffer_fetch : require\nprecision highp "
                  "float;"
                  "uniform sampler2D t; layout(location = 2) inout vec4 color;"
                  "void main() { color += texture(t, vec2(0)); }",
                  "..1......."},
             {"an array of colours",
              "#version 300 es\n#extension GL_EXT_shader_framebuffer_fetch : require\nprecision highp float;"
              "layout(location = 1) inout vec4 color[2]; void main() { color[0] += color[1]; }",
              ".01......."},
             {"depth and stencil",
              "#version 300 es\n#extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require\n"
              "precision highp float; out vec4 color;"
              "void main() { color = vec4(gl_LastFragDepthARM, gl_LastFragStencilARM, 0, 0); }",
              "........01"},
         }) {
        auto linked = LinkResult(
            {{kVertex, "#version 300 es\nvoid main() { gl_Position = vec4(0); }"}, {kFragment, c.source}});
        ASSERT_TRUE(linked) << c.name;
        std::string slots;
        for (u32 i = 0; i < UlxProgramResult::kFetchAttachments; ++i) {
            i32 slot = linked->FramebufferFetchTextureSlot(i);
            slots += slot < 0 ? "." : std::to_string(slot);
        }
        EXPECT_EQ(slots, c.slots) << c.name;
        EXPECT_TRUE(linked->usesFramebufferFetch) << c.name;
    }
}

// A compiler may cut an array to the elements that a shader uses, and list atomic counters as it likes.
TEST_F(LinkResultTest, ShadersThatDifferInWhatTheyUse) {
    ASSERT_EQ(kToscOk,
              Link({
                  {kVertex,
                   "#version 310 es\nuniform vec4 list[3]; uniform vec4 last;"
                   "void main() { gl_Position = list[2] + last; }"},
                  {kFragment,
                   "#version 310 es\nprecision highp float; uniform vec4 list[3];"
                   "layout(binding = 4) uniform atomic_uint first[2]; out vec4 color;"
                   "layout(binding = 4, offset = 8) uniform atomic_uint second;"
                   "layout(binding = 1) uniform atomic_uint other;"
                   "void main() { color = list[0] + vec4(atomicCounter(first[1]) + atomicCounter(second)"
                   "                                     + atomicCounter(other)); }"},
              }))
        << log;
    const TOSC_METADATA_HWSHADER& fragment = *Stage(kFragment);
    // The symbol keeps the address and not the value, so the value is static and outlives this
    // scope.
    static const u32 kUsed = 1;
    // The array is the only default uniform of the fragment shader, so it is the first symbol of
    // that list. Its size drops from 3 to 1, the one element that the shader reads.
    fragment.symbols[kToscListDefaultUniforms]->dimensions = &kUsed;
    TOSC_GLSL_SYMBOL* counters = fragment.symbols[kToscListAtomicCounters];
    // There are three counter symbols, first, second and other; their order must not matter to the
    // result.
    std::reverse(counters, counters + 3);

    auto linked = TakeResult();
    ASSERT_TRUE(linked);
    // The vertex shader still has three elements, so the array keeps size 3 and three locations.
    // Elements 1 and 2 have a place in the vertex shader alone.
    EXPECT_EQ(Lines(linked->symbols.uniforms, SizeAndPlaces),
              "list[0]@0 size 3 F0 V0\n"
              "list[1]@1 size 3 V16\n"
              "list[2]@2 size 3 V32\n"
              "last@3 size 0 V48\n");
    // Buffers are stored by binding but counted by index, and index 0 is binding 4 here, so the
    // indices don't follow the bindings. The buffer at 4 holds first at bytes 0 to 7 and second at
    // 8 to 11, which makes 12 bytes and the maximum of two counters.
    const UlxAtomicCounterTable& table = linked->symbols.atomicCounters;
    EXPECT_EQ(table.bufferCount, 2u);
    EXPECT_EQ(table.maxCountersOfBuffer, 2u);
    EXPECT_EQ(table.buffers[4].dataSize, 12u);
    EXPECT_EQ(linked->GetAtomicCounterBufferBindingFromBufferIndex(0), 4);
    EXPECT_EQ(linked->GetAtomicCounterBufferBindingFromBufferIndex(1), 1);
    EXPECT_EQ(linked->GetAtomicCounterBufferBindingFromBufferIndex(2), -1);
}
