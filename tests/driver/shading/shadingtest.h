#pragma once

#include "tests/harness/gltest.h"

// Shaders that judge for themselves.
class ShadingTest : public GlTest {
protected:
    // A fragment shader that is green where `condition` holds, else red.
    static std::string Judge(const std::string& declarations, const std::string& condition) {
        return declarations +
               "\nout vec4 verdict; bool near(vec4 a, vec4 b) { return distance(a, b) < .01; }\n"
               "void main() { verdict = " +
               condition + " ? vec4(0, 1, 0, 1) : vec4(1, 0, 0, 1); }";
    }

    // In every pixel of a quad; `uv` runs from 0 to 1 across it.
    testing::AssertionResult Holds(const std::string& declarations, const std::string& condition) {
        UseFragmentShader(Judge(declarations + "\nin vec2 uv;", condition));
        Clear(kBlue);
        DrawQuad();
        return PixelsAre(Whole(), kGreen) << " for " << condition;
    }

    // The rows of windows and of textures run in opposite directions, and a window may be turned.
    template <typename Check>
    void InEveryOrientation(const Check& check) {
        using enum windowtest::Transform;
        for (windowtest::Transform transform : {QuarterTurn, HalfTurn, ThreeQuarterTurn, None}) {
            SCOPED_TRACE(int(transform));
            Restart({.width = 32, .height = 16, .window = true, .transform = transform});
            check();
        }
        SCOPED_TRACE("texture");
        NewFramebuffer(NewTexture(setup.width, setup.height));
        check();
    }
};
