/*
 * Links groups of shaders from a table and compares the symbol lists of chosen stages with
 * expected text. Each case goes through Link as one program, and Symbols then renders one list at
 * a time from that result. The text follows a fixed pattern: name, type, location after an @, then
 * binding, offset, size, stride and marks such as unused or patch, where they apply. Because whole
 * strings are compared, a change in the order, the layout or the set of symbols shows up as a
 * difference.
 */
#include "tests/harness/compilertest.h"

// What GL answers about a program comes from these lists: names, types, locations, offsets.

namespace {

// One list of one stage, with the text it must give. Only lists named this way are checked, so a
// case can pin down the part it is about and leave the rest of the program open.
struct ExpectedList {
    ToscStage stage;
    ToscSymbolList list;
    // Holds one line per symbol, each ending in a newline, in the order of the list. An empty
    // string demands an empty list, as for the uniform blocks of the first case. Zero bindings
    // aren't printed: early[2] is declared with binding 0 and its line shows only the offset,
    // while late shows binding 1.
    const char* symbols;
};

// A program and what is expected of it; the name appears in the message of a failure.
struct Case {
    const char* name;
    // All of these are linked into a single program, so uniforms used in different stages share
    // one range of locations. In the case about that, mvp takes 0, w 1 to 3, the samplers t 4 and
    // 5, s[1].b 6 and 7, and gl_DepthRange.near 8. The idle uniform and attribute aren't listed at
    // all.
    std::vector<Source> sources;
    // A stage may appear more than once, with different lists. Offsets start again in each stage,
    // unlike locations: s[1].b is at offset 0 of the fragment stage although the vertex stage has
    // filled 64 + 12 = 76 bytes, which its default block rounds up to 80.
    std::vector<ExpectedList> lists;
};

}  // namespace

// Structures outside of blocks are listed only as far as they are used. A constant index keeps one
// element, as in lights[7].maps[1].k; an index known only at run time keeps them all, as with
// each; and passing whole[1] to a function keeps its nine matrices too, at locations 3 to 11 with
// 9 * 64 = 576 bytes. A declared location is the exception: placed starts at 40 and lists all its
// members, with 10 locations for each element, and only placed[1].k, the one that is read, gets an
// offset.
TEST_F(CompilerTest, SymbolsSayWhatTheShadersDeclare) {
    // In std140, L takes 12 + 4 + 32 = 48 bytes, so two lights end at 96, w adds 3 * 16 and c
    // another 48, which makes 192. Use is marked by member and not by element: reading one k marks
    // it in both lights of both scenes. In std430, S takes 24 bytes rounded up to 32, items run
    // from 16 to 144, and m ends at 160, where tail begins. The size of 192 counts one element of
    // the runtime array, and for arrays of structures only the members of element 0 are listed.
    const Case cases[] = {
        {"one line, the oldest version",
         {{kVertex, "attribute vec4 filter, __filter; void main() { gl_Position = filter + __filter; }"},
          {kFragment, "void main() { gl_FragColor = vec4(1.0); }"}},
         {{kVertex, kToscListInputs, "filter vec4 @0\n__filter vec4 @1\n"},
          {kFragment, kToscListUniformBlocks, ""},
          {kFragment, kToscListBuiltInOutputs, "gl_FragColor vec4\n"}}},

        {"names that the language has later, or not at all",
         {{kVertex,
           "#version 310 es\n#define SUM(a) addSaturate(a, a)\n"
           "struct devicecoherent { vec4 average; }; uniform devicecoherent pack32;"
           "layout(std140) uniform B { float length, unpack8; } b;"
           "in vec4 fma; vec4 addSaturate(vec4 a, vec4 b); vec4 addSaturate(vec4 a, vec4 b) { return a + b; }"
           "void main() { gl_Position = fma + SUM(pack32.average) * length(vec2(b.length, b.unpack8)); }"},
          {kFragment,
           "#version 310 es\n#extension GL_EXT_gpu_shader5 : require\nprecision highp float; out vec4 o;"
           "float average(vec2 v) { return fma(v.x, v.y, 1.0); } void main() { o = vec4(average(o.xy)); }"}},
         {{kVertex, kToscListInputs, "fma vec4 @0\n"},
          {kVertex, kToscListBlockUniforms,
           "B.length float offset 0 size 4\nB.unpack8 float offset 4 size 4\n"},
          {kVertex, kToscListDefaultUniforms, "pack32.average vec4 @0 offset 0 size 16\n"}}},

        {"blocks with the names of functions",
         {{kVertex,
           "#version 300 es\n#define BLOCK(name) uniform name { vec4 p; }\n#define NAME dot\n"
           "vec4 Own(vec4 a) { return a; } BLOCK(B) b; BLOCK(mix) m; uniform NAME \\\n{ vec4 d; };\n"
           "#define UBO layout(shared) uniform\nUBO Own { vec4 o; }; uniform distance // of all\n{ vec4 a; };"
           "void main() { gl_Position = mix(a, b.p, 0.5) + m.p + Own(o) * dot(d, d); }"},
          {kFragment,
           "#version 300 es\nprecision highp float; uniform Own { vec4 o; }; out vec4 color;"
           "void main() { color = o;\n#ifdef ABSENT\n{\n#endif\n#ifdef ABSENT\n}\n#else\n;\n#endif\n}"
           "uniform mix { vec4 p; } m;"}},
         {{kVertex, kToscListUniformBlocks,
           "B struct offset 0 size 16\nmix struct offset 0 size 16\ndot struct offset 0 size 16\n"
           "Own struct offset 0 size 16\ndistance struct offset 0 size 16\n"}}},

        {"uniforms of both stages share locations; what nothing uses has none",
         {{kVertex,
           "attribute vec4 p; attribute mat2 m; attribute vec2 idle; uniform mat4 mvp; uniform float w[3];"
           "varying vec2 uv; void main() { gl_Position = mvp * p * w[1]; uv = m[0]; }"},
          {kFragment,
           "precision mediump float; varying vec2 uv; uniform sampler2D t[2]; uniform samplerCube idle;"
           "uniform struct S { vec3 a; float b[2]; } s[2];"
           "void main() { gl_FragData[1] = texture2D(t[1], uv) * s[1].b[0] * gl_DepthRange.near; }"}},
         {{kVertex, kToscListInputs, "p vec4 @0\nm mat2 @1\n"},
          {kVertex, kToscListUniformBlocks, "$DefaultUBO struct offset 0 size 80\n"},
          {kVertex, kToscListDefaultUniforms,
           "mvp mat4 @0 offset 0 size 64\nw[3] float @1 offset 64 size 12\n"},
          {kFragment, kToscListSamplers, "t[2] sampler2D @4\n"},
          {kFragment, kToscListDefaultUniforms,
           "s[1].b[2] float @6 offset 0 size 8\ngl_DepthRange.near float @8 offset 8 size 4\n"},
          {kFragment, kToscListBuiltInOutputs, "gl_FragData[8] vec4\n"}}},

        {"elements of structures, as far as they are used",
         {{kVertex,
           "#version 310 es\n"
           "struct Map { mat4 m[9]; vec4 k; }; struct Light { Map maps[2]; vec4 at; };"
           "uniform Light lights[9]; uniform Map each[2], whole[2]; layout(location = 40) uniform Map "
           "placed[2];"
           "vec4 first(Map map) { return map.k; } void main() {"
           "  gl_Position = lights[7].maps[1].k + each[gl_VertexID].k + first(whole[1]) + placed[1].k; }"},
          {kFragment, "#version 310 es\nvoid main() {}"}},
         {{kVertex, kToscListDefaultUniforms,
           "lights[7].maps[1].k vec4 @0 offset 0 size 16\n"
           "each[0].k vec4 @1 offset 16 size 16\neach[1].k vec4 @2 offset 32 size 16\n"
           "whole[1].m[9] mat4 @3 offset 48 size 576\nwhole[1].k vec4 @12 offset 624 size 16\n"
           "placed[0].m[9] mat4 @40 unused\nplaced[0].k vec4 @49 unused\n"
           "placed[1].m[9] mat4 @50 unused\nplaced[1].k vec4 @59 offset 640 size 16\n"}}},

        {"what extensions for samples bring to version 300",
         {{kVertex, "#version 300 es\nout vec2 v; void main() { v = vec2(1.0); }"},
          {kFragment,
           "#version 300 es\n#extension GL_OES_sample_variables : require\n"
           "#extension GL_OES_shader_multisample_interpolation : require\n"
           "precision highp float; in vec2 v; out vec4 o; void main() {"
           "  gl_SampleMask[0] = gl_SampleMaskIn[0] >> gl_SampleID;"
           "  o = vec4(interpolateAtOffset(v, gl_SamplePosition), gl_NumSamples, gl_MaxSamples); }"}},
         {{kFragment, kToscListBuiltInInputs,
           "gl_SampleID int\ngl_SampleMaskIn[1] int\ngl_SamplePosition vec2\n"},
          {kFragment, kToscListBuiltInOutputs, "gl_SampleMask[1] int\n"}}},

        {"uniform blocks: std140, arrays of blocks and structures, matrix layouts",
         {{kVertex,
           "#version 300 es\n"
           "struct L { vec3 dir; float k; mat2 m; };"
           "layout(std140, row_major) uniform Scene {"
           "  L lights[2]; float w[3]; layout(column_major) mat3x2 c; } scene[2];"
           "layout(std140) uniform Plain { vec3 tint; bool on; }; in vec4 p;"
           "void main() { gl_Position = p * scene[1].lights[0].k + vec4(tint, 1.0); }"},
          {kFragment,
           "#version 300 es\nprecision mediump float; layout(std140) uniform Plain { highp vec3 tint; bool "
           "on; };"
           "out vec4 o; void main() { o = vec4(on); }"}},
         {{kVertex, kToscListUniformBlocks,
           "Scene[0] struct offset 0 size 192\nScene[1] struct offset 0 size 192\nPlain struct offset 0 size "
           "16\n"},
          {kVertex, kToscListBlockUniforms,
           "Scene[0].lights[0].dir vec3 offset 0 size 12 unused\n"
           "Scene[0].lights[0].k float offset 12 size 4\n"
           "Scene[0].lights[0].m mat2 offset 16 size 32 stride 16 row_major unused\n"
           "Scene[0].lights[1].dir vec3 offset 48 size 12 unused\n"
           "Scene[0].lights[1].k float offset 60 size 4\n"
           "Scene[0].lights[1].m mat2 offset 64 size 32 stride 16 row_major unused\n"
           "Scene[0].w[3] float offset 96 size 48 unused\n"
           "Scene[0].c mat3x2 offset 144 size 48 stride 16 unused\n"
           "Scene[1].lights[0].dir vec3 offset 0 size 12 unused\n"
           "Scene[1].lights[0].k float offset 12 size 4\n"
           "Scene[1].lights[0].m mat2 offset 16 size 32 stride 16 row_major unused\n"
           "Scene[1].lights[1].dir vec3 offset 48 size 12 unused\n"
           "Scene[1].lights[1].k float offset 60 size 4\n"
           "Scene[1].lights[1].m mat2 offset 64 size 32 stride 16 row_major unused\n"
           "Scene[1].w[3] float offset 96 size 48 unused\n"
           "Scene[1].c mat3x2 offset 144 size 48 stride 16 unused\n"
           "tint vec3 offset 0 size 12\non bool offset 12 size 4 unused\n"},
          {kFragment, kToscListBlockUniforms,
           "tint vec3 offset 0 size 12 unused\non bool offset 12 size 4\n"}}},

        {"storage blocks, atomic counters and images",
         {{kCompute,
           "#version 310 es\n"
           "layout(local_size_x = 8) in; struct S { vec4 a; float b[2]; };"
           "layout(std430, binding = 2) buffer Data { uint count; S items[4]; mat2 m; S tail[]; } d;"
           "layout(std140, binding = 3) readonly buffer Pair { float w[2]; } pair[2];"
           "buffer Plain { float v[2]; mat2 n[3]; vec2 rest[]; };"
           "layout(binding = 1, offset = 4) uniform atomic_uint late; layout(binding = 0) uniform "
           "atomic_uint early[2];"
           "layout(rgba8, binding = 1) writeonly uniform highp image2D img;"
           "layout(r32ui, binding = 2) readonly uniform highp uimage2DArray layers[2];"
           "void main() { d.count = atomicCounter(late) + atomicCounter(early[1]) + uint(d.tail.length());"
           "  d.items[1].a = vec4(pair[1].w[0]);"
           "  imageStore(img, ivec2(0), vec4(imageLoad(layers[1], ivec3(0)))); }"}},
         {{kCompute, kToscListStorageBlocks,
           "Data struct binding 2 offset 0 size 192 runtime stride 32\n"
           "Pair[0] struct binding 3 offset 0 size 32\nPair[1] struct binding 4 offset 0 size 32\n"
           "Plain struct offset 0 size 64 runtime stride 8 unused\n"},
          {kCompute, kToscListBufferVariables,
           "Data.count uint offset 0 size 4 top\n"
           "Data.items[4] struct offset 16 size 128 top\n"
           "Data.items[0].a vec4 offset 16 size 16\nData.items[0].b[2] float offset 32 size 8 unused\n"
           "Data.m mat2 offset 144 size 16 stride 8 top unused\n"
           "Data.tail[0] struct offset 160 size 32 top\n"
           "Data.tail[0].a vec4 offset 160 size 16\nData.tail[0].b[2] float offset 176 size 8\n"
           "Pair.w[2] float offset 0 size 32 top\n"
           "v[2] float offset 0 size 8 top unused\nn[3] mat2 offset 8 size 48 stride 8 top unused\n"
           "rest[0] vec2 offset 56 size 8 top unused\n"},
          {kCompute, kToscListAtomicCounters,
           "early[2] atomic_uint offset 0\nlate atomic_uint binding 1 offset 4\n"},
          {kCompute, kToscListImages, "img image2D @0 binding 1\nlayers[2] uimage2DArray @1 binding 2\n"}}},

        {"every stage",
         {{kVertex,
           "#version 320 es\nin vec4 p; out Io { vec2 uv; } o; void main() { gl_Position = p; o.uv = p.xy; "
           "}"},
          {ToscStage::TessControl,
           "#version 320 es\nlayout(vertices = 3) out; in Io { vec2 uv; } i[]; out vec3 n[]; patch out float "
           "q[2];"
           "void main() { n[gl_InvocationID] = vec3(i[0].uv, 1.0); gl_TessLevelInner[0] = q[1] = 2.0; }"},
          {ToscStage::TessEvaluation,
           "#version 320 es\nlayout(triangles) in; in vec3 n[]; patch in float q[2]; out vec3 m;"
           "void main() { gl_Position = vec4(n[0], q[1]); m = n[1]; }"},
          {ToscStage::Geometry,
           "#version 320 es\nlayout(triangles) in; layout(line_strip, max_vertices = 4) out; in vec3 m[]; "
           "out vec3 g;"
           "void main() { gl_Position = gl_in[1].gl_Position; g = m[0]; EmitVertex(); }"},
          {kFragment,
           "#version 320 es\nprecision highp float; in vec3 g; out vec4 c; void main() { c = vec4(g, 1.0); "
           "}"}},
         {{kVertex, kToscListBlockOutputs, "Io.uv vec2\n"},
          {ToscStage::TessControl, kToscListBlockInputs, "Io.uv[32] vec2\n"},
          {ToscStage::TessControl, kToscListPatchOutputs, "q[2] float patch\n"},
          {ToscStage::TessControl, kToscListBuiltInOutputs, "gl_TessLevelInner[2] float patch\n"},
          {ToscStage::TessEvaluation, kToscListPatchInputs, "q[2] float patch\n"},
          {ToscStage::Geometry, kToscListInputs, "m[3] vec3\n"},
          {ToscStage::Geometry, kToscListBuiltInInputs, "gl_PerVertex.gl_Position[3] vec4\n"},
          {kFragment, kToscListOutputs, "c vec4 @0\n"}}},

        {"blocks between stages: locations of their own, and arrays of them",
         {{kVertex,
           "#version 320 es\n"
           "out Io { layout(location = 3) vec2 uv; layout(location = 1) vec4 c; }; out List { float w; } "
           "l[2];"
           "void main() { gl_Position = c = vec4(1.0); uv = c.xy; l[0].w = l[1].w = 1.0; }"},
          {kFragment,
           "#version 320 es\nprecision highp float;"
           "in Io { layout(location = 3) vec2 uv; layout(location = 1) vec4 c; }; in List { float w; } l[2];"
           "out vec4 o; void main() { o = c * uv.x * l[1].w; }"}},
         {{kVertex, kToscListBlockOutputs, "uv vec2 @3\nc vec4 @1\nList.w[2] float\n"}}},
    };
    // The cases don't depend on each other: each links its own sources, and the lists are read
    // before the next Link replaces the result.
    for (const Case& c : cases) {
        // Adds the name of the case to every failure reported in this round of the loop, since the
        // line number is the same for all of them.
        SCOPED_TRACE(c.name);
        // Symbols reads the program that was just linked, so without a successful link there is
        // nothing to compare. The assertion leaves the whole test, so the cases after a failing
        // one don't run.
        ASSERT_EQ(Link(c.sources), kToscOk) << log;
        // An input of a stage that takes whole primitives gains an array here: m[] becomes m[3]
        // for the triangles of the geometry shader, and Io.uv becomes Io.uv[32] in tessellation
        // control, where the shader gives no size.
        for (const ExpectedList& expected : c.lists) {
            // An expectation rather than an assertion, so that one wrong list doesn't hide the
            // others of the same case. The stage and the list are printed as numbers, because the
            // compared text alone doesn't say which list it came from.
            EXPECT_EQ(Symbols(expected.stage, expected.list), expected.symbols)
                << "stage " << static_cast<int>(expected.stage) << ", list " << expected.list;
        }
    }
}
