#include "tests/driver/capture/capturetest.h"
#include "tests/harness/allocations.h"

namespace {

// By its name it runs before the tests that start the driver in this process.
using SnapshotDeathTest = CaptureTest;

// The file may lack an object then, but it stays readable and the application notices nothing.
TEST_F(SnapshotDeathTest, EachAllocationOfASnapshotMayFail) {
    setup.width = setup.height = 16;
    SetSetting("captureWindow", "2");
    bool& failed = Shared<bool>();
    const unsigned step = sizeof(void*) == 4 ? 7 : 1;  // the ARM build has time for a sample only
    for (bool (*fail)(unsigned) : {FailHeapAllocation, pvntest::FailAllocation}) {
        unsigned n = 1;
        for (failed = true; failed && !HasFailure(); n += step) {
            SCOPED_TRACE(n);
            failed = false;
            const CaptureFile file = Capture([&] {
                GLuint buffer;
                glGenBuffers(1, &buffer);
                glBindBuffer(GL_UNIFORM_BUFFER, buffer);
                glBufferData(GL_UNIFORM_BUFFER, sizeof kRed, &kRed, GL_STATIC_DRAW);
                NewFramebuffer(NewTexture(64, 64));
                Clear(kGreen);
                glBindFramebuffer(GL_FRAMEBUFFER, 0);
                UseFragmentShader(
                    "uniform sampler2D picture; out vec4 color; void main() { color = texture(picture, "
                    "vec2(0.5)); }");
                Clear(kBlue);
                glFinish();
                Swap();
                fail(n);
                glClearStencil(1);
                failed = fail(0);
                EXPECT_TRUE(PixelsAre(Whole(), kBlue));
                DrawQuad();
                EXPECT_TRUE(PixelsAre(Whole(), kGreen));
            });
            EXPECT_EQ(file.Calls(UlxLogCall::GlDrawArrays).size(), 1u);
        }
        EXPECT_GT(n, 1 + step);
    }
}

}  // namespace
