/*
 * Checks what the uniform commands do to a linked program: values are converted and copied to each
 * shader that stores them, and sampler units are checked and tracked. Tests link a program, set
 * values by name through the fixture's helpers, then read the words back from the shadow copy of
 * the constant buffer. The context's dirty bits tell whether a draw or dispatch would hear of a
 * change, and Changed reads and clears them, so its calls divide a test into steps. The helpers
 * use the member program, which must be set first.
 */
#include <bit>

#include "tests/ulx/program/programtest.h"
#include "ulx/context/ulxstateconversion.h"
#include "ulx/program/ulxprogramresult.h"

class UniformsTest : public ProgramTest {
protected:
    i32 Location(const char* name) { return program->Linked()->result->FindUniformLocation(name); }
    // The type of the values picks the base type: float, i32, and anything else counts as
    // unsigned. The count is passed on as given and isn't checked against the values, so the
    // vector must hold count * components of them.
    template <class T>
    void Set(const char* name, std::vector<T> values, u32 components, u32 count = 1) {
        constexpr UlxBaseType kType = std::is_same_v<T, float> ? UlxBaseType::Float
                                      : std::is_same_v<T, i32> ? UlxBaseType::Int
                                                               : UlxBaseType::UInt;
        program->Linked()->SetUniformState(context, Location(name), count, values.data(), kType, components);
    }
    // The words that a shader sees from there on.
    std::vector<u32> Words(const char* name, UlxCompiledHwShaderType type, u32 count) {
        // The table is indexed by location, so the name must exist: -1 would become a huge index.
        // The place is the sum of two offsets, that of the shader's copy within the shadow and
        // that of the uniform within the copy. The shader must store the uniform, and a large
        // count reads on into whatever follows it.
        const UlxUniformSymbol& uniform = program->Linked()->result->symbols.uniforms[u32(Location(name))];
        const UlxCBufferDescriptor& cbuffer = *program->Linked()->tables->uniforms;
        std::vector<u32> words(count);
        std::memcpy(words.data(), cbuffer.shadow + cbuffer.offsets[type] + uniform.offsets[type], count * 4);
        return words;
    }
    std::vector<float> Floats(const char* name, UlxCompiledHwShaderType type, u32 count) {
        std::vector<float> floats;
        for (u32 word : Words(name, type, count)) floats.push_back(std::bit_cast<float>(word));
        return floats;
    }
    // Whether a draw and a dispatch are told of new values since the last time.
    bool Changed() {
        bool gfx = context->api.gfxDirtyBits & UlxGfxDirty::kUniformBuffers;
        // Graphics and compute must always agree about uniforms, so each call checks that too.
        EXPECT_EQ(gfx, bool(context->api.computeDirtyBits & UlxComputeDirty::kUniformBuffers));
        // Clears all bits of both and not just those for uniforms. A test that wants to see
        // another bit must look before calling this.
        context->api.gfxDirtyBits = context->api.computeDirtyBits = 0;
        return gfx;
    }

    UlxProgram* program = nullptr;
};

using enum UlxCompiledHwShaderType;

TEST_F(UniformsTest, EachShaderThatUsesAUniformGetsIt) {
    program =
        Link({{kVertex,
               "#version 300 es\n"
               "uniform vec4 both; uniform vec3 list[4]; uniform mat3x2 matrix; uniform bvec2 flags;"
               "void main() { gl_Position = both + vec4(list[3], flags.y) + vec4(matrix[2], list[1].xy); }"},
              {kFragment,
               "#version 300 es\nprecision highp float;"
               "uniform vec4 both; uniform vec3 list[4]; uniform mat3x2 matrix; out vec4 color;"
               "void main() { color = both * list[0].x * matrix[0].x; }"}});
    // Drops what the link itself has marked, so that the next call tells of the Set alone.
    Changed();
    const std::vector<float> four = {1, 2, 3, 4};
    Set<float>("both", four, 4);
    EXPECT_EQ(Floats("both", Vertex, 4), four);
    EXPECT_EQ(Floats("both", Fragment, 4), four);
    EXPECT_TRUE(Changed());
    // The same values again change nothing in the shadow, so nothing is marked.
    Set<float>("both", four, 4);
    EXPECT_FALSE(Changed());

    // An array takes what it has room for. A shader may know fewer of its elements.
    Set<float>("list[2]", {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, 3, 5);
    EXPECT_EQ(Floats("list[1]", Vertex, 9), (std::vector<float>{0, 0, 0, 1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(Floats("both", Vertex, 4), four);
    EXPECT_EQ(Floats("both", Fragment, 4), four);

    // Rows that come one after the other, each of three columns.
    const float rows[] = {1, 2, 3, 4, 5, 6};
    // A mat3x2 has three columns of two, and the shaders store it column by column. The rows 1 2 3
    // and 4 5 6 therefore become 1 4, 2 5 and 3 6. Without transposing, the six floats are stored
    // in the order given.
    program->Linked()->SetUniformStateMatrix(context, Location("matrix"), 1, rows, true);
    for (UlxCompiledHwShaderType type : {Vertex, Fragment}) {
        EXPECT_EQ(Floats("matrix", type, 6), (std::vector<float>{1, 4, 2, 5, 3, 6}));
    }
    program->Linked()->SetUniformStateMatrix(context, Location("matrix"), 1, rows, false);
    EXPECT_EQ(Floats("matrix", Vertex, 6), std::vector<float>(rows, rows + 6));

    Changed();
    // A boolean is stored as 0 or 1, so 7 becomes 1.
    Set<i32>("flags", {7, 0}, 2);
    EXPECT_EQ(Words("flags", Vertex, 2), (std::vector<u32>{1, 0}));
    EXPECT_TRUE(Changed());
    // 0.5 counts as true because it isn't zero; cut to an integer first it would be 0. It gives
    // the same 1 and 0 as before, so nothing has changed.
    Set<float>("flags", {0.5f, 0}, 2);
    EXPECT_FALSE(Changed());

    // What doesn't fit its location is ignored.
    Set<float>("both", {9}, 1);
    program->Linked()->SetUniformStateMatrix(context, Location("both"), 1, rows, false);
    program->Linked()->SetUniformState(context, -1, 1, rows, UlxBaseType::Float, 4);
    program->Linked()->SetUniformState(context, 10000, 1, rows, UlxBaseType::Float, 4);
    program->Linked()->SetUniformState(context, Location("both"), 0, nullptr, UlxBaseType::Float, 4);
    EXPECT_FALSE(Changed());
}

TEST_F(UniformsTest, AShaderMayWantAllAsFloats) {
    // Must be set before Link, because it alters the compiler's output before the program is built
    // from it. Just the vertex shader gets the flag, so the same uniform is stored as a float
    // there and as an integer in the fragment shader.
    compilerCalls.onLinked = [](TOSC_LINKPROGRAM_RESULT* result) {
        for (u32 i = 0; i < result->hwShaderCount; ++i) {
            if (result->hwShaders[i]->hardware->stage == ToscStage::Vertex) {
                result->hwShaders[i]->stage.flags |= kToscStageFloatUniforms;
            }
        }
    };
    program = Link({{kVertex,
                     "#version 300 es\nuniform uint u; uniform int i; uniform bool b;"
                     "void main() { gl_Position = vec4(u, i, b, 1); }"},
                    {kFragment,
                     "#version 300 es\nprecision highp float; precision highp int;"
                     "uniform highp uint u; uniform highp int i; uniform bool b;"
                     "out vec4 color; void main() { color = vec4(u, i, b, 1); }"}});
    Set<u32>("u", {0xFFFFFFFF}, 1);
    Set<i32>("i", {-5}, 1);
    Set<i32>("b", {-5}, 1);
    struct Case {
        const char* name;
        float asFloat;
        u32 word;
        i32 read;
    };
    for (const Case& c :
         {Case{"u", 4294967296.0f, 0xFFFFFFFF, -1}, {"i", -5.0f, u32(-5), -5}, {"b", 1.0f, 1, 1}}) {
        EXPECT_EQ(Floats(c.name, Vertex, 1)[0], c.asFloat) << c.name;
        EXPECT_EQ(Words(c.name, Fragment, 1)[0], c.word) << c.name;
        i32 read = 0;
        program->Linked()->GetUniform(Location(c.name), UlxGetType::Integer, &read);
        EXPECT_EQ(read, c.read) << c.name;
    }
}

TEST_F(UniformsTest, SamplersKeepTheirUnitsConsistent) {
    program = Link({{kVertex, kPlainVertex},
                    {kFragment,
                     "precision highp float; uniform sampler2D plane[3]; uniform samplerCube cube;"
                     "void main() { gl_FragColor = texture2D(plane[0], vec2(0)) +"
                     "  texture2D(plane[2], vec2(0)) + textureCube(cube, vec3(0)); }"}});
    const UlxActiveSamplerInfo& samplers = program->Linked()->tables->samplers;
    // A 2D sampler and a cube sampler can't share a unit, so the program is inconsistent until
    // cube moves away.
    EXPECT_FALSE(samplers.unitsConsistent);  // all start with unit 0
    auto bind = [&](const char* name, std::vector<i32> units) {
        return program->Linked()->SamplerArrayBindTexUnits(context, Location(name), u32(units.size()),
                                                           units.data());
    };
    EXPECT_EQ(bind("cube", {95}), UlxStatus::Ok);
    EXPECT_TRUE(samplers.unitsConsistent);
    EXPECT_TRUE(context->api.dirtyTextureUnits.IsBitSet(95));
    // Three units are given but plane[2] is the last element, so 8 and 9 are dropped and don't
    // reach cube.
    EXPECT_EQ(bind("plane[2]", {7, 8, 9}), UlxStatus::Ok);
    EXPECT_EQ(program->Linked()->FindSampler(Location("plane[2]"))->unit, 7u);
    EXPECT_EQ(program->Linked()->FindSampler(Location("cube"))->unit, 95u);
    EXPECT_EQ(samplers.units.SetBitsCount(), 3u);  // 0, 7, 95

    // Units go from 0 to 95. The first value, 1, is valid, yet plane stays at unit 0 below: one
    // bad unit in the list means that none of them is stored.
    for (i32 unit : {-1, 96}) {
        EXPECT_EQ(bind("plane", {1, unit}), UlxStatus::InvalidValue);
        EXPECT_EQ(context->GetError(), GLenum(GL_INVALID_VALUE));
    }
    EXPECT_EQ(program->Linked()->FindSampler(Location("plane"))->unit, 0u);
    EXPECT_TRUE(program->Linked()->IsUniformArrayLocation(Location("plane[1]")));
    EXPECT_FALSE(program->Linked()->IsUniformArrayLocation(Location("cube")));
}

TEST_F(UniformsTest, TexelFetchesFollowTheirSamplersUnit) {
    program = Link({{kVertex, "#version 300 es\nvoid main() { gl_Position = vec4(0); }"},
                    {kFragment,
                     "#version 300 es\nuniform sampler2D sampled, fetched; out lowp vec4 o;"
                     "void main() { o = texture(sampled, vec2(0)) + texelFetch(fetched, ivec2(0), 0); }"}});
    const i32 unit = 5;
    EXPECT_EQ(program->Linked()->SamplerArrayBindTexUnits(context, Location("fetched"), 1, &unit),
              UlxStatus::Ok);
    // The question is asked about a unit and not a sampler. Unit 0 still has the other sampler,
    // but that one is read with texture and not with texelFetch.
    EXPECT_TRUE(program->Linked()->UsesTexelFetch(5));
    EXPECT_FALSE(program->Linked()->UsesTexelFetch(0));
}

TEST_F(UniformsTest, StagesUseTheirOwnSlots) {
    program =
        Link({{kVertex,
               "#version 310 es\nuniform sampler2D first; layout(binding = 4) uniform sampler2D both;"
               "in vec4 position; in mat2 turn;"
               "void main() { gl_Position = position + texture(first, turn[1]) + texture(both, turn[0]); }"},
              {kFragment,
               "#version 310 es\nprecision highp float; layout(binding = 4) uniform sampler2D both;"
               "layout(binding = 3, r32ui) uniform highp uimage2D image; out vec4 color;"
               "layout(std140, binding = 5) uniform Block { vec4 value; };"
               "void main() { color = texture(both, vec2(imageSize(image))) * value;"
               "  imageStore(image, ivec2(0), uvec4(0)); }"}});
    const UlxProgramTables& tables = *program->Linked()->tables;
    const UlxSamplerDesc* both = program->Linked()->FindSampler(Location("both"));
    // The stages are a mask with one bit for each GL shader type, and the slots are indexed by the
    // same type.
    EXPECT_EQ(both->stages, 1u << u32(kVertex) | 1u << u32(kFragment));
    // One sampler with one unit, 4, but a slot for each stage: in the vertex shader "first" has
    // taken slot 0, so this one gets 1.
    EXPECT_EQ(both->textureSlots[u32(kFragment)], 0);
    EXPECT_EQ(both->textureSlots[u32(kVertex)], 1);
    EXPECT_EQ(both->unit, 4u);
    EXPECT_EQ(tables.samplers.textureSlotCounts[u32(kVertex)], 2u);
    EXPECT_EQ(tables.samplers.textureSlotCounts[u32(kFragment)], 1u);

    const UlxImageDesc* image = program->Linked()->FindImage(Location("image"));
    EXPECT_EQ(image->stages, 1u << u32(kFragment));
    EXPECT_EQ(image->unit, 3u);
    EXPECT_TRUE(image->storage);
    EXPECT_EQ(tables.images.storageSlotCounts[u32(kFragment)], 1u);
    EXPECT_TRUE(tables.usesStorageResources);

    // A matrix has an entry for each column: position and the two columns of turn make three, and
    // the columns have locations that follow each other.
    EXPECT_EQ(tables.attributes.count, 3u);
    EXPECT_EQ(tables.attributes.descs[2].location, tables.attributes.descs[1].location + 1);
    EXPECT_EQ(tables.uniformBlockBindings[0], 5u);
    EXPECT_FALSE(tables.cbuffers[0].own);
    // The pointer stays empty in such a program, so Words and Floats, which read through it, can't
    // be used here.
    EXPECT_FALSE(tables.uniforms);  // samplers have no place there
}
