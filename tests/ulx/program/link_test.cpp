/*
 * Links programs through the driver and checks their status, their uniform values and how long
 * their objects live. Most tests attach shaders, call Link and then compare two things that can
 * differ: IsLinked tells how the latest link went, while Linked gives the linked program in use,
 * which outlives a failed link. Counters and hooks in compilerCalls show what reached the compiler
 * library. Settings that a test changes have to be in place before the link they are meant for.
 */
#include "pelk/shader/pelkprogram.h"
#include "tests/harness/allocations.h"
#include "tests/ulx/program/programtest.h"
#include "ulx/context/ulxsharegroup.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"

namespace {

constexpr char kTintedFragment[] =
    "#version 300 es\nprecision highp float; uniform vec4 tint; out vec4 color; void main() { color = tint; "
    "}";
constexpr char kVertex300[] = "#version 300 es\nvoid main() { gl_Position = vec4(0.0); }";
constexpr char kControl[] =
    "#version 320 es\nlayout(vertices = 3) out; void main() {"
    "  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position; }";
constexpr char kEvaluation[] =
    "#version 320 es\nlayout(triangles) in; void main() { gl_Position = gl_in[0].gl_Position; }";
constexpr char kVertex320[] = "#version 320 es\nvoid main() { gl_Position = vec4(0.0); }";
constexpr char kFragment320[] =
    "#version 320 es\nprecision highp float; out vec4 color; void main() { color = vec4(1.0); }";
constexpr char kCompute320[] = "#version 320 es\nlayout(local_size_x = 4) in; void main() {}";

// A program of a hardware layer that may refuse a link.
class PickyProgram final : public PelkProgram {
public:
    // The refusal comes from the linked program, when it processes the result, and so after the
    // library has linked. `refuse` is read for each new linked program, which lets a test link
    // once with success and be refused the next time.
    UlxLinkedProgram* HwCreateLinkedProgram() const override {
        struct Refused final : PelkLinkedProgram {
            UlxStatus HwProcessProgramResult(UlxContext*) override { return UlxStatus::Failed; }
        };
        return refuse ? new Refused : PelkProgram::HwCreateLinkedProgram();
    }
    bool refuse = false;
};

}  // namespace

// Reads and writes uniforms by way of the linked program. Both helpers go through Linked(), so
// they need a program that has been linked and whose status is settled.
class LinkTest : public ProgramTest {
protected:
    std::string UniformValues(const UlxProgram* program) {
        const UlxCBufferDescriptor* uniforms = program->Linked()->tables->uniforms;
        // A copy with an explicit length: the values contain zero bytes, and the copy must stay
        // comparable after a later link has replaced the tables.
        return {reinterpret_cast<const char*>(uniforms->shadow), uniforms->shadowSize};
    }
    void SetTint(UlxProgram* program, float red) {
        const float tint[] = {red, 0, 0, 1};
        program->Linked()->SetUniformState(context, program->Linked()->result->FindUniformLocation("tint"), 1,
                                           tint, UlxBaseType::Float, 4);
    }
};

TEST_F(LinkTest, OnlyCompiledAndCompleteSetsOfShadersLink) {
    const ShaderText vertex = {kVertex, kVertex320}, fragment = {kFragment, kFragment320},
                     control = {kTessControl, kControl}, evaluation = {kTessEvaluation, kEvaluation},
                     compute = {kCompute, kCompute320}, broken = {kFragment, "x"};
    struct Case {
        std::vector<ShaderText> shaders;
        bool separable;
        bool links;
    };
    // A vertex shader by itself links only as a separable program, a control shader needs its
    // evaluation shader, and an empty set is refused even when separable.
    for (const Case& c : {
             Case{{}, false, false},
             {{vertex}, false, false},
             {{vertex}, true, true},
             {{vertex, fragment}, false, true},
             {{vertex, fragment, control}, false, false},
             {{vertex, fragment, control, evaluation}, false, true},
             {{compute}, false, true},
             {{vertex, broken}, false, false},
             {{}, true, false},
         }) {
        UlxProgram* program = NewProgram();
        Attach(program, c.shaders);
        program->separable = c.separable;
        // Cleared after the shaders are attached, so that the counts are those of this link.
        compilerCalls = {};
        EXPECT_EQ(program->Link(context) == UlxStatus::Ok, c.links)
            << c.shaders.size() << Log(program->infoLog);
        EXPECT_EQ(program->IsLinked(context), c.links);
        // A refused link must not report that it is separable, although the last case asks for it.
        EXPECT_EQ(program->Origin(context).separable, c.links && c.separable);
        // The sets that are refused here don't get as far as the library's link.
        EXPECT_EQ(compilerCalls.linked, int(c.links));
        const UlxShader* shader = program->shaders[u32(kFragment)];
        // With a broken fragment shader, the program's log repeats what the compiler said about
        // that shader.
        EXPECT_EQ(Log(program->infoLog), shader && !c.links ? Log(shader->infoLog) : "");
    }
}

TEST_F(LinkTest, TransformFeedbackCapturesWhatThereIsAndFits) {
    UlxProgram* program = NewProgram();
    Attach(program,
           {{kVertex,
             "#version 300 es\nout float one; out vec4 many[20]; out mat2 small; out mat3 large;"
             "void main() { one = 1.0; many[gl_VertexID] = vec4(1.0); small = mat2(1.0); large = mat3(1.0);"
             "  gl_Position = vec4(0.0); }"},
            {kFragment, kTintedFragment}});
    struct Case {
        std::vector<const char*> names;
        GLenum mode;
        bool links;
    };
    // Captured separately, the 4 components of `small` or of one element of `many` fit, but not
    // the 9 of `large` or the 80 of the whole array. Interleaved, `one` and `many` come to 1 + 80
    // = 81 and fit.
    for (const Case& c : {
             Case{{"one", "many"}, GL_INTERLEAVED_ATTRIBS, true},
             {{"one", "gl_Position"}, GL_SEPARATE_ATTRIBS, true},
             {{"one", "nothing"}, GL_INTERLEAVED_ATTRIBS, false},
             {{"gl_PointSize"}, GL_INTERLEAVED_ATTRIBS, false},  // which the shader doesn't write
             {{"one", "one"}, GL_INTERLEAVED_ATTRIBS, false},
             {{"many[1]", "many[2]"}, GL_SEPARATE_ATTRIBS, true},
             {{"many"}, GL_SEPARATE_ATTRIBS, false},
             {{"small"}, GL_SEPARATE_ATTRIBS, true},
             {{"large"}, GL_SEPARATE_ATTRIBS, false},
             {{"large"}, GL_INTERLEAVED_ATTRIBS, true},
         }) {
        // Setting the names succeeds even for unknown or repeated ones. They are judged when the
        // program links, as the shaders may still change until then.
        EXPECT_EQ(program->xfbVaryings.Set(u32(c.names.size()), c.names.data(), c.mode), UlxStatus::Ok);
        EXPECT_EQ(program->Link(context) == UlxStatus::Ok, c.links) << c.names[0] << Log(program->infoLog);
    }
    Settings().maxStageIoVectors = 21;  // 84 components
    // `many` and `small` take 80 + 4 = 84 components, just what the lowered limit allows. Adding
    // `one` makes 85, which is refused.
    for (const std::vector<const char*>& names : {std::vector{"many", "small"}, {"many", "small", "one"}}) {
        EXPECT_EQ(program->xfbVaryings.Set(u32(names.size()), names.data(), GL_INTERLEAVED_ATTRIBS),
                  UlxStatus::Ok);
        EXPECT_EQ(program->Link(context) == UlxStatus::Ok, names.size() == 2);
    }
}

TEST_F(LinkTest, AFailedLinkLeavesTheProgramInUse) {
    UlxProgram* program = Link({{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    SetTint(program, 0.5f);
    const UlxLinkedProgram* linked = program->Linked();
    const std::string values = UniformValues(program);

    // Each shader compiles by itself. The link is what fails, since `n` leaves as vec3 and arrives
    // as vec4.
    Attach(program,
           {{kVertex, "#version 300 es\nout vec3 n; void main() { n = vec3(0); gl_Position = vec4(0); }"},
            {kFragment,
             "#version 300 es\nprecision highp float; in vec4 n; out vec4 color;"
             "void main() { color = n; }"}});
    EXPECT_EQ(program->Link(context), UlxStatus::Failed);
    EXPECT_NE(program->infoLog.Length(), 0u);
    EXPECT_FALSE(program->IsLinked(context));
    // The very same object, not an equal one: the failed link mustn't have touched what is being
    // drawn with.
    EXPECT_EQ(program->Linked(), linked);
    EXPECT_EQ(UniformValues(program), values);

    // Once it links again, its uniforms are new.
    Attach(program, {{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    EXPECT_EQ(program->Link(context), UlxStatus::Ok);
    // The same number of bytes, all zero: the red of 0.5 isn't carried over to the new link.
    EXPECT_EQ(UniformValues(program), std::string(values.size(), 0));
}

TEST_F(LinkTest, ALinkThatTheHardwareLayerRefusesIsTakenBack) {
    auto program = new PickyProgram;
    // Made with `new` and not by NewProgram, so the test has to supply the compiler here and
    // destroy the program at the end.
    program->compiler = device->shaderCompiler;
    Attach(program, {{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    ASSERT_EQ(program->Link(context), UlxStatus::Ok);
    const UlxLinkedProgram* linked = program->Linked();
    // The shaders are as before, so the second link can fail for no other reason than this.
    program->refuse = true;
    EXPECT_EQ(program->Link(context), UlxStatus::Failed);
    EXPECT_FALSE(program->IsLinked(context));
    EXPECT_EQ(program->Linked(), linked);
    program->Destroy(context);
}

TEST_F(LinkTest, WithoutMemoryALinkFailsAndLosesNothing) {
    UlxProgram* program = Link({{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    const char* names[] = {"gl_Position"};
    // Gives the links below a captured output to deal with too, so that its path is also tried
    // without memory.
    EXPECT_EQ(program->xfbVaryings.Set(1, names, GL_INTERLEAVED_ATTRIBS), UlxStatus::Ok);
    SetTint(program, 0.5f);
    const std::string values = UniformValues(program);
    // Taken after the test's own strings exist, so that they don't count as a difference.
    const std::size_t before = LiveHeapAllocations();
    // Lets allocation n fail during the link. The loop ends at the first link that succeeds with
    // no failed allocation; by then each allocation of a link has had its turn.
    for (u32 n = 1;; ++n) {
        FailHeapAllocation(n);
        UlxStatus linked = program->Link(context);
        bool failed = FailHeapAllocation(0);
        if (linked == UlxStatus::Ok) {
            if (!failed) break;
            // Such a link did succeed, so its uniforms start from zero. Setting the tint again
            // makes the comparison below hold for both outcomes.
            SetTint(program, 0.5f);  // what was short could be done without
        }
        EXPECT_EQ(UniformValues(program), values) << n;
        // The text of a failed link may hold memory itself, so it goes before the blocks are
        // counted.
        program->infoLog.Clear();
        EXPECT_EQ(LiveHeapAllocations(), before) << n;
    }
}

TEST_F(LinkTest, ProgramsAndShadersLiveAsLongAsTheyAreUsed) {
    UlxContext* other = NewSharingContext(context);
    UlxNamespace* names = context->shareGroup->programs;
    UlxProgram* program = Link({{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    u32 name = program->Name();
    u32 shaderNames[2];
    // No more names are written than asked for, and the vertex shader comes first.
    ASSERT_EQ(program->GetAttachedShaders(1, shaderNames), 1u);
    EXPECT_EQ(names->Lookup(shaderNames[0]), program->shaders[u32(kVertex)]);
    // Room for two names is enough despite the maximum of 6, because two shaders are attached.
    ASSERT_EQ(program->GetAttachedShaders(6, shaderNames), 2u);

    program->IncRefCount();  // as the other context's current program
    // The extra reference outlasts the deletion. Until it is given up, the name, the pipeline and
    // the attached shaders all stay.
    Delete(program);
    EXPECT_TRUE(names->Lookup(name));
    EXPECT_TRUE(program->InternalPipeline()->IsGfxValid());
    EXPECT_TRUE(names->Lookup(shaderNames[1]));
    // The last reference, released through the other context. The program goes, and its shaders go
    // with it; `program` mustn't be used from here on.
    program->DecRefCount(other);
    EXPECT_FALSE(names->Lookup(name));
    EXPECT_FALSE(names->Lookup(shaderNames[1]));
}

TEST_F(LinkTest, TheStatusMayBeSettledLater) {
    // Must come before the link, which then returns without waiting to take the result.
    Settings().deferredCompileStatus = true;
    UlxProgram* program = NewProgram();
    Attach(program, {{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    EXPECT_EQ(program->Link(context), UlxStatus::Ok);
    // The order of these checks matters: asking IsLinked is what settles the status, after which
    // Linked has something to return.
    EXPECT_FALSE(program->Linked());
    EXPECT_TRUE(program->IsLinked(context));
    EXPECT_TRUE(program->Linked());

    // What the library refuses is known at once, and so is what transform feedback can't capture.
    const char* names[] = {"nothing"};
    EXPECT_EQ(program->xfbVaryings.Set(1, names, GL_INTERLEAVED_ATTRIBS), UlxStatus::Ok);
    EXPECT_EQ(program->Link(context), UlxStatus::Failed);
}

TEST_F(LinkTest, ASpecializedLinkLendsItsShaders) {
    BlobCache();
    UlxProgram* program = Link({{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    // Leaves the program without attached shaders, so the specialized link has to do with what the
    // linked program kept.
    Attach(program, {});
    using enum UlxCompiledHwShaderType;
    // The metadata of the ordinary link, for comparison once the result has been exchanged.
    const auto plain = program->Linked()->result->hwMetadata;
    const float border[4] = {1, 1, 1, 1};
    // Stages are a mask with one bit for each, and the 16 bytes are the four floats of `border`.
    // The data isn't copied on its way to the library, as the hook checks, so `border` must
    // outlive the link.
    program->Linked()->specialization = {
        .stages = 1u << u32(kFragment), .parameter = 7, .data = border, .dataSize = 16};
    compilerCalls.onLink = [&](const TOSC_LINKPROGRAM_DATA& request) {
        ASSERT_TRUE(request.specialization);
        const TOSC_SPECIALIZATION_VALUE& value = request.specialization->values[0];
        // The library gets the mask by its own stage numbers, ToscStage, and not by those of the
        // driver used above.
        EXPECT_EQ(value.flags, 1u << u32(ToscStage::Fragment));
        EXPECT_EQ(value.parameter, 7u);
        EXPECT_EQ(value.data, border);
    };
    EXPECT_EQ(program->Linked()->SpecializedLink(context, program->Linked()->specialization.stages),
              UlxStatus::Ok);
    // Just the fragment shader was named in the stages, so it is replaced while the vertex shader
    // is still that of the ordinary link.
    EXPECT_NE(program->Linked()->result->hwMetadata[Fragment], plain[Fragment]);
    EXPECT_EQ(program->Linked()->result->hwMetadata[Vertex], plain[Vertex]);
    EXPECT_EQ(program->Linked()->RestoreUnspecializedProgramResult(context), UlxStatus::Ok);
    EXPECT_EQ(program->Linked()->result->hwMetadata[Fragment], plain[Fragment]);

    // The value isn't for ordinary links, and a context does it once.
    compilerCalls.onLink = [](const TOSC_LINKPROGRAM_DATA& request) { EXPECT_FALSE(request.specialization); };
    UlxProgram* other = NewProgram();
    Attach(other, {{kVertex, kVertex300}, {kFragment, kTintedFragment}});
    // The sources are the same as before. Without the cache the link has to go to the library,
    // where the hook can look at the request.
    Settings().programBlobCache = false;
    EXPECT_EQ(other->Link(context), UlxStatus::Ok);
    // Refused the second time, even though the ordinary result was restored in between. The
    // program goes on with that result and still counts as linked.
    EXPECT_EQ(program->Linked()->SpecializedLink(context, program->Linked()->specialization.stages),
              UlxStatus::Failed);
    EXPECT_EQ(program->Linked()->result->hwMetadata[Fragment], plain[Fragment]);
    EXPECT_TRUE(program->IsLinked(context));
}
