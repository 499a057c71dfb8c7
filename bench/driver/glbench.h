#pragma once

#include "bench/ratio.h"
#include "tests/harness/gltest.h"

// An application for as long as it lives, with the helpers of the driver tests. The GPU checks the streams
// but draws no pixels.
class GlBench : public GlTest {
public:
    explicit GlBench(const GlSetup& wanted = {}) {
        setup = wanted;
        Start();
        pvntest::SetPixelWork(false);
    }
    ~GlBench() override { Stop(); }

    using GlTest::BuildProgram;
    using GlTest::config;
    using GlTest::context;
    using GlTest::display;
    using GlTest::DrawQuad;
    using GlTest::MakeCurrent;
    using GlTest::NewContext;
    using GlTest::NewFramebuffer;
    using GlTest::NewTexture;
    using GlTest::Swap;
    using GlTest::UseFragmentShader;

private:
    void TestBody() override {}
};
