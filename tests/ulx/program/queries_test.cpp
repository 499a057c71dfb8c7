/*
 * Links small programs and checks what the query commands report about them: resources, names,
 * locations, captured outputs, stage parameters and constant buffers. The first test turns whole
 * interfaces into text through Resources, which also cross-checks name, index and variable queries
 * against one another. Later tests fill outputs with marker values before a call, so that they can
 * tell what was left untouched. Most expectations depend on the order in which resources are
 * listed, so a change to a shader's declarations can shift indices, offsets and locations in
 * several tables.
 */
#include <sstream>

#include "tests/ulx/program/programtest.h"
#include "ulx/program/ulxprogramresult.h"

// What GL tells about linked programs.

namespace {

// Resources looks types up with at(), which throws on a missing key, so a shader that brings in
// another type needs an entry here.
const std::map<GLenum, const char*> kTypes = {
    {GL_FLOAT, "float"},      {GL_FLOAT_VEC2, "vec2"},
    {GL_FLOAT_VEC3, "vec3"},  {GL_FLOAT_VEC4, "vec4"},
    {GL_FLOAT_MAT2, "mat2"},  {GL_FLOAT_MAT3x2, "mat3x2"},
    {GL_INT, "int"},          {GL_UNSIGNED_INT, "uint"},
    {GL_BOOL, "bool"},        {GL_SAMPLER_2D, "sampler2D"},
    {GL_IMAGE_2D, "image2D"}, {GL_UNSIGNED_INT_ATOMIC_COUNTER, "atomic_uint"},
};

// One column of the text that Resources writes: the label goes right before the value, and a value
// equal to usual is left out.
struct Property {
    GLenum property;
    const char* label;
    i32 usual;  // not worth a word
};

// Columns come out in this order. Members of blocks print stride0 and matrix0 because the usual
// value of both is -1, which is what uniforms outside blocks report.
constexpr Property kProperties[] = {
    {GL_ARRAY_SIZE, "size", 1},
    {GL_BLOCK_INDEX, "block", -1},
    {GL_OFFSET, "offset", -1},
    {GL_ARRAY_STRIDE, "stride", -1},
    {GL_MATRIX_STRIDE, "matrix", -1},
    {GL_IS_ROW_MAJOR, "rows", 0},
    {GL_TOP_LEVEL_ARRAY_SIZE, "top", 0},
    {GL_TOP_LEVEL_ARRAY_STRIDE, "topstride", 0},
    {GL_ATOMIC_COUNTER_BUFFER_INDEX, "buffer", -1},
    {GL_BUFFER_BINDING, "binding", -1},
    {GL_BUFFER_DATA_SIZE, "bytes", 0},
    {GL_IS_PER_PATCH, "patch", 0},
    {GL_LOCATION, "@", -1},
};

// The order here is the order of the letters in the text, so a resource used by vertex and
// fragment shaders ends in VF.
constexpr std::pair<GLenum, char> kStages[] = {
    {GL_REFERENCED_BY_VERTEX_SHADER, 'V'},          {GL_REFERENCED_BY_TESS_CONTROL_SHADER, 'T'},
    {GL_REFERENCED_BY_TESS_EVALUATION_SHADER, 'E'}, {GL_REFERENCED_BY_GEOMETRY_SHADER, 'G'},
    {GL_REFERENCED_BY_FRAGMENT_SHADER, 'F'},        {GL_REFERENCED_BY_COMPUTE_SHADER, 'C'},
};

}  // namespace

class QueriesTest : public ProgramTest {
protected:
    // The resources of an interface, one a line.
    std::string Resources(UlxProgram* program, GLenum interface) {
        std::ostringstream text;
        i32 count = program->GetProgramInterface(context, interface, GL_ACTIVE_RESOURCES);
        for (i32 i = 0; i < count; ++i) {
            // Asks for a property of the resource at index i, one property per call.
            auto get = [&](GLenum property) {
                return program->GetProgramResource(context, interface, i, property);
            };
            char name[100];
            // Starts at a length no name can have, so a call that doesn't write it fails the next
            // check.
            i32 length = -1;
            program->GetProgramResourceName(context, interface, i, sizeof(name), &length, name);
            EXPECT_EQ(length, i32(std::strlen(name)));
            // The property counts the terminator, the length returned with the name doesn't:
            // "list[0]" has length 7 and property 8. A resource without a name reports 0 for both.
            EXPECT_EQ(get(GL_NAME_LENGTH), length ? length + 1 : 0);
            // A listed name has to lead back to its own index. Atomic counter buffers have no
            // name, and the empty string must find nothing.
            EXPECT_EQ(program->GetProgramResourceIndex(context, interface, name),
                      length ? u32(i) : GL_INVALID_INDEX);
            text << name;
            if (i32 type = get(GL_TYPE)) text << " " << kTypes.at(type);
            for (const Property& property : kProperties) {
                i32 value = get(property.property);
                // Blocks and counter buffers have no type, so their array size says nothing and is
                // dropped. For typed resources it stays, which is how the unsized array shows up
                // as size0.
                bool usual = value == property.usual || (property.property == GL_ARRAY_SIZE && !get(GL_TYPE));
                if (!usual) text << " " << property.label << value;
            }
            // Room for 100 indices, the same number that is passed as the limit; a test with a
            // larger block would need both raised.
            std::vector<i32> variables(100);
            u32 variableCount =
                program->GetProgramResourceActiveVariables(context, interface, i, 100, &variables[0]);
            EXPECT_EQ(get(GL_NUM_ACTIVE_VARIABLES), i32(variableCount));
            // These are indices into the list of variables of the matching interface: GL_UNIFORM
            // for uniform blocks and counter buffers, GL_BUFFER_VARIABLE for storage blocks.
            for (u32 v = 0; v < variableCount; ++v) text << (v ? "," : " has ") << variables[v];
            // Written even if no stage letter follows, so the expected line of an unreferenced
            // variable ends in a space.
            text << " ";
            for (const auto& [property, letter] : kStages) {
                if (get(property)) text << letter;
            }
            text << "\n";
        }
        return text.str();
    }
};

TEST_F(QueriesTest, ResourcesAndTheirProperties) {
    // In std140, the row-major mat3x2 takes two rows of 16 bytes, so grid starts at 32. Its inner
    // array of 3 floats has a stride of 16 and fills 48 bytes, which puts grid[1] at 80 and the
    // end of the block at 128. Outside blocks, list takes locations 0 to 3, flag 4 and map 5 and
    // 6. The counters start at 4 and take 4 bytes each, so their buffer has 16 bytes.
    UlxProgram* program = Link({
        {kVertex,
         "#version 310 es\n"
         "layout(std140, binding = 3, row_major) uniform Scene { mat3x2 turn; float grid[2][3]; } scene[2];"
         "layout(std140) uniform Plain { vec3 tint; };"
         "uniform vec4 list[4]; uniform bool flag; layout(location = 1) in vec2 position; in mat2 m;"
         "out vec4 color; flat out int numbers[3];"
         "void main() { numbers[0] = 1; color = vec4(tint, flag);"
         "  gl_Position = list[2] * scene[1].grid[0][1] + vec4(position, m[0]); }"},
        {kFragment,
         "#version 310 es\nprecision highp float; precision highp int;"
         "layout(std140) uniform Plain { vec3 tint; }; uniform vec4 list[4]; uniform sampler2D map[2];"
         "layout(binding = 2, offset = 4) uniform atomic_uint two[3];"
         "struct Light { vec4 color; float weights[2][5]; };"
         "layout(std430, binding = 1) buffer Lights { uint count; Light main; Light all[3]; vec2 rest[]; } "
         "lights;"
         "in vec4 color; flat in int numbers[3]; layout(location = 2) out vec4 result[2];"
         "void main() { lights.count = 1u; lights.all[1].weights[1][2] = 1.0;"
         "  result[0] = color + texture(map[1], vec2(0)) + list[0] + vec4(tint, numbers[1]);"
         "  result[1] = vec4(atomicCounter(two[1]), gl_DepthRange.near, lights.rest[3]); }"},
    });
    // In std430, a Light has 16 bytes of color and 2 * 5 * 4 = 40 of weights, rounded up from 56
    // to 64. So main is at 16, all at 80 and rest at 80 + 3 * 64 = 272; the block's 280 bytes
    // count one element of rest. Of all, just element 0 is listed, with topstride64 for the
    // others. References are kept per member, not per element: writing all[1].weights marks both
    // weights rows of all[0], but not its color.
    const std::pair<GLenum, const char*> interfaces[] = {
        {GL_UNIFORM,
         "tint vec3 block0 offset0 stride0 matrix0 VF\n"
         "Scene.turn mat3x2 block1 offset0 stride0 matrix16 rows1 \n"
         "Scene.grid[0][0] float size3 block1 offset32 stride16 matrix0 V\n"
         "Scene.grid[1][0] float size3 block1 offset80 stride16 matrix0 V\n"
         "list[0] vec4 size4 @0 VF\n"
         "flag bool @4 V\n"
         "gl_DepthRange.near float F\n"
         "two[0] atomic_uint size3 offset4 stride4 matrix0 buffer0 F\n"
         "map[0] sampler2D size2 @5 F\n"},
        {GL_UNIFORM_BLOCK,
         "Plain binding0 bytes16 has 0 VF\n"
         "Scene[0] binding3 bytes128 has 1,2,3 V\n"
         "Scene[1] binding4 bytes128 has 1,2,3 V\n"},
        {GL_ATOMIC_COUNTER_BUFFER, " binding2 bytes16 has 7 F\n"},
        {GL_PROGRAM_INPUT, "position vec2 @1 V\nm mat2 @2 V\n"},
        {GL_PROGRAM_OUTPUT, "result[0] vec4 size2 @2 F\n"},
        {GL_SHADER_STORAGE_BLOCK, "Lights binding1 bytes280 has 0,1,2,3,4,5,6,7 F\n"},
        {GL_BUFFER_VARIABLE,
         "Lights.count uint block0 offset0 stride0 matrix0 top1 F\n"
         "Lights.main.color vec4 block0 offset16 stride0 matrix0 top1 \n"
         "Lights.main.weights[0][0] float size5 block0 offset32 stride4 matrix0 top1 \n"
         "Lights.main.weights[1][0] float size5 block0 offset52 stride4 matrix0 top1 \n"
         "Lights.all[0].color vec4 block0 offset80 stride0 matrix0 top3 topstride64 \n"
         "Lights.all[0].weights[0][0] float size5 block0 offset96 stride4 matrix0 top3 topstride64 F\n"
         "Lights.all[0].weights[1][0] float size5 block0 offset116 stride4 matrix0 top3 topstride64 F\n"
         "Lights.rest[0] vec2 size0 block0 offset272 stride8 matrix0 top1 F\n"},
    };
    for (const auto& [interface, resources] : interfaces) {
        EXPECT_EQ(Resources(program, interface), resources) << std::hex << interface;
    }

    // The largest values over an interface, to be compared with the lists above.
    struct Limits {
        GLenum interface;
        i32 nameLength;
        i32 variables;
    };
    // sizeof a literal includes the terminator, as GL_MAX_NAME_LENGTH does. The counter buffer has
    // no name, hence 0, and interfaces whose resources hold no variables report 0 for those.
    for (const Limits& limits : {
             Limits{GL_UNIFORM, sizeof("gl_DepthRange.near"), 0},
             {GL_UNIFORM_BLOCK, sizeof("Scene[0]"), 3},
             {GL_ATOMIC_COUNTER_BUFFER, 0, 1},
             {GL_PROGRAM_INPUT, sizeof("position"), 0},
             {GL_PROGRAM_OUTPUT, sizeof("result[0]"), 0},
             {GL_SHADER_STORAGE_BLOCK, sizeof("Lights"), 8},
             {GL_BUFFER_VARIABLE, sizeof("Lights.all[0].weights[1][0]"), 0},
         }) {
        auto get = [&](GLenum property) {
            return program->GetProgramInterface(context, limits.interface, property);
        };
        EXPECT_EQ(get(GL_MAX_NAME_LENGTH), limits.nameLength) << std::hex << limits.interface;
        EXPECT_EQ(get(GL_MAX_NUM_ACTIVE_VARIABLES), limits.variables) << std::hex << limits.interface;
    }

    // Index and location are looked up separately, as a name may have one without the other; -1
    // means not found.
    struct Name {
        GLenum interface;
        const char* name;
        i32 index;
        i32 location;
    };
    // An array is found by its bare name, as "list" is for "list[0]". An element such as list[2]
    // has no index of its own, but has location 0 + 2, and map[1] has 5 + 1; list[4] is past the
    // end. "Scene.grid[1]" stands for "Scene.grid[1][0]". Members of a block array go by the block
    // name without an element, so "Scene[1].turn" finds nothing, while the blocks themselves are
    // Scene[0] and Scene[1].
    for (const Name& c : {
             Name{GL_UNIFORM, "list", 4, 0},
             {GL_UNIFORM, "list[2]", -1, 2},
             {GL_UNIFORM, "list[4]", -1, -1},
             {GL_UNIFORM, "map[1]", -1, 6},
             {GL_UNIFORM, "Scene.grid[1]", 3, -1},
             {GL_UNIFORM, "Scene[1].turn", -1, -1},
             {GL_UNIFORM, "gl_DepthRange.near", 6, -1},
             {GL_UNIFORM, "nothing", -1, -1},
             {GL_UNIFORM_BLOCK, "Scene", 1, -1},
             {GL_UNIFORM_BLOCK, "Scene[1]", 2, -1},
             {GL_UNIFORM_BLOCK, "Scene[2]", -1, -1},
             {GL_PROGRAM_OUTPUT, "result", 0, 2},
             {GL_PROGRAM_OUTPUT, "result[1]", -1, 3},
             {GL_BUFFER_VARIABLE, "Lights.rest", 7, -1},
             {GL_BUFFER_VARIABLE, "Lights.all[1].color", -1, -1},
             {GL_ATOMIC_COUNTER_BUFFER, "two", -1, -1},
         }) {
        // Converted to u32, -1 becomes GL_INVALID_INDEX.
        EXPECT_EQ(program->GetProgramResourceIndex(context, c.interface, c.name), u32(c.index)) << c.name;
        EXPECT_EQ(program->GetProgramResourceLocation(context, c.interface, c.name), c.location) << c.name;
    }

    // The binding of a uniform block is the program's, that of a storage block the shader's.
    program->Linked()->UboBinding(1, 9);
    // Index 1 is Scene[0], which the shader had put at binding 3.
    EXPECT_EQ(program->GetProgramResource(context, GL_UNIFORM_BLOCK, 1, GL_BUFFER_BINDING), 9);
}

TEST_F(QueriesTest, TheOlderCommandsTellTheSame) {
    // The uniforms are listed as Block.first, Block.array[0] and plain. In std140, first fills 16
    // bytes and the three floats 16 each, so the block has 64.
    UlxProgram* program = Link({
        {kVertex,
         "#version 300 es\n"
         "layout(std140) uniform Block { vec4 first; float array[3]; } block;"
         "uniform vec4 plain; in vec2 position; in float size;"
         "void main() { gl_Position = block.first * block.array[2] + plain * position.x * size; }"},
        {kFragment,
         "#version 300 es\nprecision highp float; uniform vec4 plain; out vec4 color; void main() { color = "
         "plain; }"},
    });
    struct Property {
        GLenum property;
        std::vector<i32> values;  // of "first", "array", "plain"
    };
    const u32 indices[] = {0, 1, 2};
    // Block index, offset and strides are -1 for plain, which is in no block, but 0 for first,
    // which is in one without being an array or a matrix.
    for (const Property& c : {
             Property{GL_UNIFORM_TYPE, {GL_FLOAT_VEC4, GL_FLOAT, GL_FLOAT_VEC4}},
             {GL_UNIFORM_SIZE, {1, 3, 1}},
             {GL_UNIFORM_NAME_LENGTH, {sizeof("Block.first"), sizeof("Block.array[0]"), sizeof("plain")}},
             {GL_UNIFORM_BLOCK_INDEX, {0, 0, -1}},
             {GL_UNIFORM_OFFSET, {0, 16, -1}},
             {GL_UNIFORM_ARRAY_STRIDE, {0, 16, -1}},
             {GL_UNIFORM_MATRIX_STRIDE, {0, 0, -1}},
             {GL_UNIFORM_IS_ROW_MAJOR, {0, 0, 0}},
             {GL_TYPE, {7, 7, 7}},  // no name of this command
         }) {
        // The sevens are markers: a property the command doesn't know must leave them as they are.
        std::vector<i32> values(3, 7);
        program->GetActiveUniforms(context, 3, indices, c.property, values.data());
        EXPECT_EQ(values, c.values) << std::hex << c.property;
    }
    // Most of these write a single number, so the second one has to stay 7. The list of indices
    // writes one for each of the block's two uniforms.
    for (const Property& c : {
             Property{GL_UNIFORM_BLOCK_BINDING, {0, 7}},
             {GL_UNIFORM_BLOCK_DATA_SIZE, {64, 7}},
             {GL_UNIFORM_BLOCK_NAME_LENGTH, {sizeof("Block"), 7}},
             {GL_UNIFORM_BLOCK_ACTIVE_UNIFORMS, {2, 7}},
             {GL_UNIFORM_BLOCK_ACTIVE_UNIFORM_INDICES, {0, 1}},
             {GL_UNIFORM_BLOCK_REFERENCED_BY_VERTEX_SHADER, {1, 7}},
             {GL_UNIFORM_BLOCK_REFERENCED_BY_FRAGMENT_SHADER, {0, 7}},
         }) {
        std::vector<i32> values(2, 7);
        program->GetActiveUniformBlock(context, 0, c.property, values.data());
        EXPECT_EQ(values, c.values) << std::hex << c.property;
    }
    // An array is found by its bare name, an element other than the first isn't, and a null name
    // gives GL_INVALID_INDEX instead of a crash.
    const char* names[] = {"plain", "Block.array", "Block.array[1]", nullptr};
    u32 found[4];
    program->UniformIndices(context, 4, names, found);
    EXPECT_EQ(std::vector<u32>(found, found + 4),
              (std::vector<u32>{2, 1, GL_INVALID_INDEX, GL_INVALID_INDEX}));

    // A name is cut to its buffer; the length is that of what was copied.
    struct Cut {
        i32 bufSize;
        const char* name;
        i32 length;
    };
    // The name has 14 characters, so 15 bytes just hold it with its terminator and 14 bytes hold
    // 13 characters. One byte leaves room for the terminator alone, and with none the buffer isn't
    // touched.
    for (const Cut& cut : {Cut{20, "Block.array[0]", 14},
                           {15, "Block.array[0]", 14},
                           {14, "Block.array[0", 13},
                           {1, "", 0},
                           {0, "?", 0}}) {
        // The marker shows whether anything was written when the buffer size is 0.
        char name[20] = "?";
        i32 length = -1, size = -1;
        GLenum type = 0;
        program->GetActiveUniform(context, 1, cut.bufSize, &length, &size, &type, name);
        EXPECT_STREQ(name, cut.name);
        EXPECT_EQ(length, cut.length);
        // Size and type are complete even if the name was cut.
        EXPECT_EQ(size, 3);
        EXPECT_EQ(type, GLenum(GL_FLOAT));
    }
    char name[20];
    // Callers may pass null for the length, size and type they don't want.
    program->GetActiveAttrib(context, 1, sizeof(name), nullptr, nullptr, nullptr, name);
    EXPECT_STREQ(name, "size");
    EXPECT_EQ(program->FindAttributeLocation(context, "size"), 1);
    EXPECT_EQ(program->FragmentColorLocation(context, "color"), 0);
}

TEST_F(QueriesTest, CapturedOutputs) {
    // Link of the fixture would link at once, but the names to capture have to be set before
    // linking.
    UlxProgram* program = NewProgram();
    Attach(program,
           {{kVertex,
             "#version 320 es\nout vec2 color; out vec4 passed;"
             "void main() { color = vec2(1); passed = vec4(1); gl_Position = vec4(0); }"},
            {kGeometry,
             "#version 320 es\nlayout(points) in; layout(points, max_vertices = 1) out;"
             "in vec2 color[]; in vec4 passed[]; layout(location = 0) out vec4 result; out float list[3];"
             "out Block { vec3 value; } block; out Many { vec2 value; } many[2];"
             "void main() { result = passed[0]; list[1] = color[0].x; block.value = vec3(0);"
             "  many[0].value = many[1].value = vec2(0);"
             "  gl_Position = vec4(0); EmitVertex(); }"},
            {kFragment,
             "#version 320 es\nprecision highp float; layout(location = 0) in vec4 result; out vec4 color;"
             "void main() { color = result; }"}});
    // Both a whole array and one of its elements can be captured. Members of blocks go by the
    // block name, not the instance name, so it is "Block.value" and not "block.value".
    const char* names[] = {"gl_Position", "result", "list", "list[1]", "Block.value", "Many[1].value"};
    ASSERT_EQ(program->xfbVaryings.Set(std::size(names), names, GL_INTERLEAVED_ATTRIBS), UlxStatus::Ok);
    ASSERT_EQ(program->Link(context), UlxStatus::Ok) << Log(program->infoLog);

    // In the order of names: list reports its 3 elements, list[1] is a single float.
    const std::pair<GLenum, i32> expected[] = {{GL_FLOAT_VEC4, 1}, {GL_FLOAT_VEC4, 1}, {GL_FLOAT, 3},
                                               {GL_FLOAT, 1},      {GL_FLOAT_VEC3, 1}, {GL_FLOAT_VEC2, 1}};
    for (u32 i = 0; i < std::size(names); ++i) {
        char name[20];
        i32 length, size;
        GLenum type;
        program->XFbGetVaryingInfo(context, i, sizeof(name), &length, &size, &type, name);
        EXPECT_STREQ(name, names[i]);
        EXPECT_EQ(length, i32(std::strlen(names[i])));
        EXPECT_EQ(std::pair(type, size), expected[i]) << name;
        // Varyings keep the order in which they were set, so the index is the position in names.
        EXPECT_EQ(program->GetProgramResourceIndex(context, GL_TRANSFORM_FEEDBACK_VARYING, name), i);
    }
    // "Many[1].value" is the longest with 13 characters, plus the terminator.
    EXPECT_EQ(program->GetLinkedParameter(context, GL_TRANSFORM_FEEDBACK_VARYING_MAX_LENGTH), 14);
    // A vertex output that the geometry shader doesn't pass on can't be captured.
    EXPECT_FALSE(program->Linked()->result->FindVaryingSymbol("passed"));
    // The components in the order of names, 17 in all, at 4 bytes each: 68. The element list[1]
    // takes its own room although list already contains it.
    EXPECT_EQ(program->Linked()->result->XFbBufferStride(0), 4u * (4 + 4 + 3 + 1 + 3 + 2));
}

TEST_F(QueriesTest, ParametersOfTheStages) {
    const char* vertex = "#version 320 es\nvoid main() { gl_Position = vec4(0); }";
    const char* fragment =
        "#version 320 es\nprecision highp float; out vec4 color; void main() { color = vec4(0); }";
    // Has neither tessellation nor geometry shader, so its column in the table holds what is
    // reported for absent stages.
    UlxProgram* plain = Link({{kVertex, vertex}, {kFragment, fragment}});
    UlxProgram* full = Link({
        {kVertex, vertex},
        {kTessControl,
         "#version 320 es\nlayout(vertices = 5) out; void main() { gl_TessLevelOuter[0] = 1.0; }"},
        {kTessEvaluation,
         "#version 320 es\nlayout(isolines, fractional_odd_spacing, cw, point_mode) in;"
         "void main() { gl_Position = vec4(0); }"},
        {kGeometry,
         "#version 320 es\nlayout(points, invocations = 2) in; layout(line_strip, max_vertices = 7) out;"
         "void main() { gl_Position = vec4(0); gl_Layer = 1; EmitVertex(); }"},
        {kFragment, fragment},
    });
    struct Parameter {
        GLenum parameter;
        i32 plain;
        i32 full;
    };
    // Without the stages, counts are 0 while modes still report a valid enum, such as GL_QUADS or
    // GL_CCW. Each layout value of the full program differs from that default, except the input
    // type, which is GL_POINTS in both. Neither vertex shader declares an input, so both have 0
    // attributes.
    for (const Parameter& c : {
             Parameter{GL_TESS_CONTROL_OUTPUT_VERTICES, 0, 5},
             {GL_TESS_GEN_MODE, GL_QUADS, GL_ISOLINES},
             {GL_TESS_GEN_SPACING, GL_EQUAL, GL_FRACTIONAL_ODD},
             {GL_TESS_GEN_VERTEX_ORDER, GL_CCW, GL_CW},
             {GL_TESS_GEN_POINT_MODE, 0, 1},
             {GL_GEOMETRY_VERTICES_OUT, 0, 7},
             {GL_GEOMETRY_INPUT_TYPE, GL_POINTS, GL_POINTS},
             {GL_GEOMETRY_OUTPUT_TYPE, GL_POINTS, GL_LINE_STRIP},
             {GL_GEOMETRY_SHADER_INVOCATIONS, 0, 2},
             {GL_ACTIVE_ATTRIBUTES, 0, 0},
         }) {
        EXPECT_EQ(plain->GetLinkedParameter(context, c.parameter), c.plain) << std::hex << c.parameter;
        EXPECT_EQ(full->GetLinkedParameter(context, c.parameter), c.full) << std::hex << c.parameter;
    }
    // Writing gl_Layer in the geometry shader is what makes rendering layered.
    EXPECT_TRUE(full->Linked()->result->GsLayeredRendering());
    EXPECT_FALSE(plain->Linked()->result->GsLayeredRendering());
}

TEST_F(QueriesTest, AProgramThatIsNotLinkedHasNoResources) {
    UlxProgram* program = NewProgram();
    // Without any shader attached, linking fails, and the queries below have to cope with a
    // program that has no result.
    EXPECT_NE(program->Link(context), UlxStatus::Ok);
    for (GLenum interface : {GL_UNIFORM, GL_UNIFORM_BLOCK, GL_PROGRAM_INPUT, GL_BUFFER_VARIABLE}) {
        EXPECT_EQ(program->GetProgramInterface(context, interface, GL_ACTIVE_RESOURCES), 0);
        EXPECT_EQ(program->GetProgramResourceIndex(context, interface, "x"), GL_INVALID_INDEX);
        EXPECT_EQ(program->GetProgramResource(context, interface, 0, GL_ARRAY_SIZE), 0);
        // A missing resource reports -1 as its location, but 0 as its array size.
        EXPECT_EQ(program->GetProgramResource(context, interface, 0, GL_LOCATION), -1);
    }
    // Old contents show what the call writes: the name becomes empty and the length 0, while the
    // size keeps its 3.
    char name[] = "old";
    i32 length = 3, size = 3;
    GLenum type = GL_FLOAT;
    program->GetActiveUniform(context, 0, sizeof(name), &length, &size, &type, name);
    EXPECT_STREQ(name, "");
    EXPECT_EQ(length, 0);
    EXPECT_EQ(size, 3);
    EXPECT_EQ(program->GetLinkedParameter(context, GL_ACTIVE_UNIFORMS), 0);
    EXPECT_EQ(program->FindUniformLocation(context, "x"), -1);
}

TEST_F(QueriesTest, AttributesGoWhereTheyWereBoundLast) {
    UlxProgram* program = NewProgram();
    Attach(program, {{kVertex, "attribute vec4 a, b; void main() { gl_Position = a + b; }"},
                     {kFragment, kPlainFragment}});
    // Bindings take effect at the next link, so they come before it. The second one for "a"
    // replaces location 3 by 7 and leaves "b" at 5.
    for (const auto& [name, location] :
         std::vector<std::pair<const char*, u32>>{{"a", 3}, {"b", 5}, {"a", 7}}) {
        EXPECT_EQ(program->BindAttribLocation(name, location), UlxStatus::Ok);
    }
    ASSERT_EQ(program->Link(context), UlxStatus::Ok) << Log(program->infoLog);
    EXPECT_EQ(program->FindAttributeLocation(context, "a"), 7);
    EXPECT_EQ(program->FindAttributeLocation(context, "b"), 5);
}

TEST_F(QueriesTest, WhereTheHardwareLayerFindsConstants) {
    using enum UlxCompiledHwShaderType;
    // The vertex shader reads a plain uniform and a block, the fragment shader neither, but
    // gl_FragCoord, which needs named constants. So the two stages must get different answers for
    // the same slot.
    UlxProgram* program = Link({
        {kVertex,
         "#version 300 es\nuniform vec4 plain; uniform Block { vec4 value; };"
         "void main() { gl_Position = plain + value; }"},
        {kFragment,
         "#version 300 es\nprecision highp float; out vec4 color; void main() { color = gl_FragCoord; }"},
    });
    // Slot 0 leads to the first uniform block; plain uniforms have a slot of their own.
    EXPECT_EQ(program->Linked()->LookupCBufferDescriptor(0, Vertex), &program->Linked()->tables->cbuffers[0]);
    EXPECT_EQ(program->Linked()->LookupCBufferDescriptor(kVoskSlotDefaultUniforms, Vertex),
              program->Linked()->tables->uniforms);
    // A stage that reads no plain uniforms gets no descriptor, even though the program has some.
    EXPECT_EQ(program->Linked()->LookupCBufferDescriptor(kVoskSlotDefaultUniforms, Fragment), nullptr);
    EXPECT_EQ(program->Linked()->LookupCBufferDescriptor(kVoskSlotNamedConstants, Fragment),
              program->Linked()->NamedCBuffer());

    // Offset 0 is a valid place, so a constant that the stage doesn't use is told by -1. The
    // origin lies behind the orientation, hence an offset above 0.
    EXPECT_EQ(program->Linked()->NamedConstantOffset(ToscNamedConstant::FragCoordOrientation, Fragment), 0);
    EXPECT_GT(program->Linked()->NamedConstantOffset(ToscNamedConstant::FragCoordOrigin, Fragment), 0);
    EXPECT_EQ(program->Linked()->NamedConstantOffset(ToscNamedConstant::FragCoordOrigin, Vertex), -1);
    EXPECT_EQ(program->Linked()->NamedConstantOffset(ToscNamedConstant::DepthRange, Fragment), -1);
}
