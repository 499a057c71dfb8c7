/*
 * Puts linked programs into pipelines and checks whether the stages fit, when validation is
 * repeated and who keeps the programs alive. A pipeline holds linked programs and not the
 * UlxProgram objects, so it goes on with an older link until UpdateActive brings it up to date
 * while it is bound. Graphics and compute are validated apart from each other, and
 * compilerCalls.validated shows when the library was asked. The last tests look at framebuffer
 * reads and at the division of caches, which needs no context.
 */
#include "tests/harness/allocations.h"
#include "tests/ulx/program/programtest.h"
#include "ulx/program/ulxpipeline.h"
#include "ulx/program/ulxprogramresult.h"

namespace {
constexpr char kVertex310[] =
    "#version 310 es\nlayout(location = 0) out vec4 v;"
    "void main() { v = vec4(1.0); gl_Position = vec4(0.0); }";
constexpr char kFragment310[] =
    "#version 310 es\nprecision highp float; layout(location = 0) in vec4 v; out vec4 color;"
    "void main() { color = v; }";
// Compiles and links on its own; its vec3 at location 0 conflicts with the vec4 of kVertex310 only
// once both are in one pipeline.
constexpr char kOtherFragment310[] =
    "#version 310 es\nprecision highp float; layout(location = 0) in vec3 v; out vec4 color;"
    "void main() { color = vec4(v, 1.0); }";
constexpr char kCompute310[] =
    "#version 310 es\nlayout(local_size_x = 4, local_size_y = 2) in; void main() {}";

// Gives tests the division of caches.
struct Caches : UlxPipeline {
    using UlxPipeline::AllocateCachePartitions;
    using UlxPipeline::CacheShares;
};
}  // namespace

// Gives each test a new pipeline to which it holds a reference.
class PipelineTest : public ProgramTest {
protected:
    PipelineTest() {
        EXPECT_EQ(UlxPipeline::Create(context, nullptr, &pipeline), UlxStatus::Ok);
        pipeline->IncRefCount();
    }
    ~PipelineTest() override {
        // Unbound first, so that the context isn't left with a pointer to a pipeline that the next
        // line may free.
        context->api.boundPipeline = nullptr;
        pipeline->DecRefCount(context);
    }
    UlxProgram* LinkSeparable(const std::vector<ShaderText>& shaders) {
        UlxProgram* program = NewProgram();
        // Has to be set before Link, which fixes it for the linked program.
        program->separable = true;
        Attach(program, shaders);
        EXPECT_EQ(program->Link(context), UlxStatus::Ok) << Log(program->infoLog);
        return program;
    }

    UlxPipeline* pipeline = nullptr;
};

TEST_F(PipelineTest, StagesMustFitTogether) {
    UlxProgram* vertex = LinkSeparable({{kVertex, kVertex310}});
    UlxProgram* fragment = LinkSeparable({{kFragment, kFragment310}});
    UlxProgram* other = LinkSeparable({{kFragment, kOtherFragment310}});
    UlxProgram* both = Link({{kVertex, kVertex310}, {kFragment, kFragment310}});
    struct Case {
        const char* name;
        UlxProgram* vertex;
        UlxProgram* fragment;
        bool bound;
        bool valid;
    };
    // The two cases with `both` in both stages differ in nothing but the binding: bound for the
    // application, the pipeline needs separable programs, while unbound it is valid.
    for (const Case& c : {
             Case{"nothing", nullptr, nullptr, false, false},
             {"two programs", vertex, fragment, true, true},
             {"a varying of two types", vertex, other, false, false},
             {"one that isn't separable", both, both, true, false},
             {"one program for both", both, both, false, true},
             {"half of a program", both, nullptr, false, false},
         }) {
        context->api.boundPipeline = c.bound ? pipeline : nullptr;
        // A null program empties the stage. Both stages are set in each case, since the pipeline
        // still has those of the case before.
        pipeline->AttachProgram(context, c.vertex ? c.vertex->Linked() : nullptr, kVertex);
        pipeline->AttachProgram(context, c.fragment ? c.fragment->Linked() : nullptr, kFragment);
        EXPECT_EQ(pipeline->ValidateGl(context), c.valid) << c.name;
        EXPECT_EQ(pipeline->ValidateGfx(context), c.valid) << c.name << Log(pipeline->infoLog);
        EXPECT_EQ(pipeline->ValidateStatus(), c.valid) << c.name;
    }
    pipeline->AttachProgram(context, vertex->Linked(), kVertex);
    pipeline->AttachProgram(context, other->Linked(), kFragment);
    EXPECT_FALSE(pipeline->ValidateGl(context));
    // The reason for the mismatch must be there for the application to read.
    EXPECT_NE(Log(pipeline->infoLog), "");
}

TEST_F(PipelineTest, OnlyWhatChangedIsValidated) {
    UlxProgram* vertex = LinkSeparable({{kVertex, kVertex310}});
    UlxProgram* compute = LinkSeparable({{kCompute, kCompute310}});
    pipeline->AttachProgram(context, vertex->Linked(), kVertex);
    EXPECT_TRUE(pipeline->ValidateGfx(context));
    // There is no compute program yet, which doesn't affect the graphics stages.
    EXPECT_FALSE(pipeline->ValidateCompute(context));
    pipeline->AttachProgram(context, compute->Linked(), kCompute);
    EXPECT_TRUE(pipeline->ValidateCompute(context));
    compilerCalls = {};
    EXPECT_TRUE(pipeline->ValidateGfx(context) && pipeline->ValidateCompute(context));
    // Nothing has changed since the last validation, so both answers come without a call to the
    // library.
    EXPECT_EQ(compilerCalls.validated, 0);

    // A program may have been linked again, from other shaders.
    ASSERT_EQ(vertex->Link(context), UlxStatus::Ok);
    // The pipeline still holds the linked program that it was given, and can tell that it isn't
    // the latest.
    EXPECT_TRUE(pipeline->HasNewerLinks());
    context->api.boundPipeline = pipeline;
    // Works on the bound pipeline, which is why it was bound just before.
    UlxPipeline::UpdateActive(context);
    EXPECT_FALSE(pipeline->HasNewerLinks());
    int calls = compilerCalls.validated;
    EXPECT_TRUE(pipeline->ValidateGfx(context) && pipeline->ValidateCompute(context));
    // One call and not two: the vertex program was exchanged, and the validation of compute still
    // holds.
    EXPECT_EQ(compilerCalls.validated, calls + 1);

    context->api.boundPipeline = nullptr;
    UlxPipeline::UpdateActive(context);

    // The application asks about both at once; one of them is enough.
    pipeline->AttachProgram(context, nullptr, kVertex);
    EXPECT_TRUE(pipeline->ValidateGl(context));
}

TEST_F(PipelineTest, ItHoldsItsPrograms) {
    UlxProgram* program = Link({{kVertex, kVertex310}, {kFragment, kFragment310}});
    // Counted before the compute program exists, so the last check covers whatever was allocated
    // for it.
    const std::size_t before = LiveHeapAllocations();
    UlxProgram* compute = LinkSeparable({{kCompute, kCompute310}});
    for (UlxShaderStage stage : {kVertex, kFragment})
        pipeline->AttachProgram(context, program->Linked(), stage);
    pipeline->AttachProgram(context, compute->Linked(), kCompute);
    pipeline->SetActiveProgram(context, compute->Linked());
    // One program in two stages is listed once, and the compute program isn't among them.
    EXPECT_EQ(pipeline->GfxPrograms().size(), 1u);
    Delete(compute);
    pipeline->AttachProgram(context, nullptr, kCompute);
    // The deleted program has left its stage too, but as the active program it is still held and
    // can be read. Deleting it doesn't count as replacing it.
    EXPECT_FALSE(pipeline->ActiveProgram()->IsReplaced());
    // Gives up the last hold on the compute program, whose memory must now be returned.
    pipeline->SetActiveProgram(context, nullptr);
    EXPECT_EQ(LiveHeapAllocations(), before);
}

TEST_F(PipelineTest, AProgramHasAPipelineOfItsOwn) {
    UlxProgram* program = Link({{kCompute, kCompute310}});
    UlxPipeline* own = program->InternalPipeline();
    EXPECT_TRUE(own->IsInternal());
    EXPECT_EQ(own->ActiveProgram(), program->Linked());
    EXPECT_EQ(own->Program(kCompute), program->Linked());
    EXPECT_EQ(own->Program(kVertex), nullptr);
    EXPECT_TRUE(own->IsComputeValid());
    u32 size[3] = {};
    program->Linked()->HwCsWorkGroupSize(size);
    // 4 * 2 * 1, as a size that the shader doesn't give is 1.
    EXPECT_EQ(size[0] * size[1] * size[2], 8u);

    // The next link brings another one. The first stays as it is for who draws with it.
    own->IncRefCount();
    Attach(program, {{kVertex, kVertex310}, {kFragment, kFragment310}});
    ASSERT_EQ(program->Link(context), UlxStatus::Ok);
    EXPECT_NE(program->InternalPipeline(), own);
    EXPECT_TRUE(program->InternalPipeline()->IsGfxValid());
    EXPECT_TRUE(own->HasNewerLinks());
    Delete(program);
    // The old pipeline holds the old linked program itself, so it stays valid after a new link and
    // even after the program is deleted.
    EXPECT_TRUE(own->ValidateCompute(context));
    own->DecRefCount(context);
}

TEST_F(PipelineTest, ItKnowsWhichAttachmentsAreRead) {
    struct Case {
        const char* fragment;
        bool first;
        bool second;
        bool blends;
    };
    for (const Case& c : {
             Case{"#version 320 es\nprecision highp float; out vec4 c; void main() { c = vec4(1.0); }", false,
                  false, false},
             {"#version 320 es\n#extension GL_EXT_shader_framebuffer_fetch : require\nprecision highp float;"
              "layout(location = 1) inout vec4 c; void main() { c += vec4(0.1); }",
              false, true, false},
             {"#version 320 es\nprecision highp float; layout(blend_support_multiply) out; out vec4 c;"
              "void main() { c = vec4(1.0); }",
              true, false, true},
         }) {
        // Takes the place of the fragment program of the case before; no other stage is needed for
        // these questions.
        pipeline->AttachProgram(context, LinkSeparable({{kFragment, c.fragment}})->Linked(), kFragment);
        // The `inout` color at location 1 makes attachment 1 the one that is read. Advanced
        // blending reads attachment 0, but doesn't count as framebuffer fetch below.
        EXPECT_EQ(pipeline->IsFbAttachmentUsedForFramebufferFetch(0), c.first) << c.fragment;
        EXPECT_EQ(pipeline->IsFbAttachmentUsedForFramebufferFetch(1), c.second) << c.fragment;
        EXPECT_EQ(pipeline->UsesAdvancedBlending(), c.blends) << c.fragment;
        EXPECT_EQ(pipeline->UsesFramebufferFetch(), c.second) << c.fragment;
    }
}

TEST_F(PipelineTest, CachesAreDividedByNeed) {
    struct Case {
        Caches::CacheShares cache;
        std::vector<u32> requests;
        std::vector<u32> sizes;
        std::vector<u32> result;
    };
    // The fourth number of a case counts the requests above zero whose size is still 0. Requests
    // of 30 and 10 fit into 100 and are met in full. The next three cases ask for too much and
    // share out exactly 100, as in 83 + 17. A size given beforehand is kept: 40 stays 40, whatever
    // was requested.
    for (const Case& c : {
             Case{{100, 8, 40, 2}, {30, 10}, {0, 0}, {30, 10}},
             // A minimum is kept for each who comes later; what is left goes to the first.
             {{100, 8, 400, 2}, {300, 100}, {0, 0}, {83, 17}},
             {{100, 8, 1010, 2}, {1000, 10}, {0, 0}, {92, 8}},
             {{100, 8, 1003, 2}, {1000, 3}, {0, 0}, {99, 1}},
             {{10, 8, 60, 3}, {20, 20, 20}, {0, 0, 0}, {8, 0, 2}},
             {{100, 8, 300, 1}, {30, 200}, {40, 0}, {40, 100}},
             {{100, 8, 0, 0}, {0, 0}, {0, 0}, {0, 0}},
         }) {
        // A copy, because the sizes are read as input and then overwritten with the result.
        std::vector<u32> sizes = c.sizes;
        Caches::AllocateCachePartitions(c.cache, c.requests, sizes.data());
        EXPECT_EQ(sizes, c.result) << c.requests[0];
    }
}
