#include "tests/harness/gltest.h"

TEST_F(GlTest, AQuadCoversItsRectangle) {
    Clear(kBlue);
    DrawRect({8, 8, 16, 24}, kRed);
    EXPECT_TRUE(PixelsAre({8, 8, 16, 24}, kRed, kBlue));
}
