// An ordinary program: lit, textured, depth-tested geometry in perspective. The expected picture comes from
// casting a ray through each pixel.

#include <cmath>

#include "tests/harness/gltest.h"

namespace {

// Draws a scene of three panels through GL and compares it with a picture worked out on the CPU.
// Draw and Cast read the same panels, light and checks, so a change to the scene moves the drawn
// and the expected picture together. A test first sets up its target, then calls Draw and gives
// the pixels read back to CountWrong, which casts rays for the size in `setup`.
struct Vec {
    float x, y, z;
    Vec operator+(Vec o) const { return {x + o.x, y + o.y, z + o.z}; }
    Vec operator*(float s) const { return {x * s, y * s, z * s}; }
    float Dot(Vec o) const { return x * o.x + y * o.y + z * o.z; }
    Vec Cross(Vec o) const { return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x}; }
    Vec Unit() const { return *this * (1 / std::sqrt(Dot(*this))); }
};

// Rectangles in front of an eye at the origin that looks down z. The first two cut through each other, and
// the floor reaches behind the eye.
struct Panel {
    Vec corner, u, v;
    // Points to the side from which u turns counterclockwise to v. For the first panel the product
    // is (6, 0, 12), towards the eye; with u and v swapped, Draw would cull the panel.
    Vec Normal() const { return u.Cross(v).Unit(); }
};
// A panel's u and v must be perpendicular, as Cast projects on each by itself. Each panel must
// also face the light: the shader raises a negative product to 0, Cast does not.
constexpr Panel kPanels[] = {
    {{-2, -1, -3}, {4, 0, -2}, {0, 3, 0}},
    {{-3, -0.5f, -6}, {4.5f, 0, 3.5f}, {0, 1.5f, 0}},
    {{-4, -1.5f, 2}, {8, 0, 0}, {0, 0, -10}},
};
constexpr Vec kLight = {0.36f, 0.48f, 0.8f};
constexpr int kChecks = 4;

Rgba Check(int x, int y) {
    return {uint8_t(60 + 60 * x), uint8_t(240 - 60 * y), uint8_t((x + y) % 2 * 255), 255};
}

// `x` and `y` run from -1 to 1.
Rgba Cast(float x, float y) {
    Vec ray = {x, y, -1};
    Rgba color = kBlack;
    float nearest = INFINITY;
    for (const Panel& panel : kPanels) {
        // As the ray has z = -1, this is also the depth of the hit. For the floor and y = -0.5 it
        // is -1.5 / -0.5 = 3; z = -3 lies 5 of 10 along v, so v is 0.5.
        float distance = panel.corner.Dot(panel.Normal()) / ray.Dot(panel.Normal());
        Vec at = ray * distance + panel.corner * -1;
        float u = at.Dot(panel.u) / panel.u.Dot(panel.u), v = at.Dot(panel.v) / panel.v.Dot(panel.v);
        // The limit of 1 is the near plane of Draw's projection and also drops hits behind the
        // eye. The test is negated so that NaN, possible where ray and panel are parallel, is
        // skipped too. With u and v below 1, the check index stays within 3.
        if (!(distance > 1 && distance < nearest && u >= 0 && u < 1 && v >= 0 && v < 1)) continue;
        nearest = distance;
        Rgba texel = Check(int(u * kChecks), int(v * kChecks));
        auto lit = [&](uint8_t value) { return uint8_t(std::lround(value * panel.Normal().Dot(kLight))); };
        color = {lit(texel.r), lit(texel.g), lit(texel.b), 255};
    }
    return color;
}

class SceneTest : public GlTest {
protected:
    void Draw() {
        GLuint program = BuildProgram(
            "layout(location = 0) in vec3 position; layout(location = 1) in vec3 normal; layout(location = "
            "2) in vec2 place;"
            "uniform mat4 projection; out vec3 n; out vec2 uv;"
            "void main() { gl_Position = projection * vec4(position, 1); n = normal; uv = place; }",
            "in vec3 n; in vec2 uv; uniform sampler2D checks; uniform Lights { vec3 light; }; out vec4 color;"
            "void main() { color = vec4(texture(checks, uv).rgb * max(dot(normalize(n), light), 0.), 1); }");
        glUseProgram(program);
        // Stored by columns. Depth at z = -1 is 21/19 - 40/19 = -1 with w = 1; at z = -20 it is 20
        // with w = 20. The scale of 1 in x and y matches Cast's rays.
        const float projection[] = {1, 0, 0,          0,  0, 1, 0,          0,
                                    0, 0, -21 / 19.f, -1, 0, 0, -40 / 19.f, 0};  // 1 to 20
        glUniformMatrix4fv(glGetUniformLocation(program, "projection"), 1, GL_FALSE, projection);

        std::vector<Rgba> checks;
        for (int i = 0; i < kChecks * kChecks; ++i) checks.push_back(Check(i % kChecks, i / kChecks));
        NewTexture(kChecks, kChecks, checks.data());

        struct Vertex {
            Vec position, normal;
            float u, v;
        };
        std::vector<Vertex> vertices;
        std::vector<uint16_t> indices;
        for (const Panel& panel : kPanels) {
            // Must come before the panel's vertices are added, while the size is still the index
            // of its first corner.
            for (int i : {0, 1, 2, 2, 1, 3}) indices.push_back(vertices.size() + i);
            for (float v : {0, 1}) {
                for (float u : {0, 1})
                    vertices.push_back({panel.corner + panel.u * u + panel.v * v, panel.Normal(), u, v});
            }
        }
        GLuint buffers[3];
        glGenBuffers(3, buffers);
        // This also binds the general target, which glBufferData then fills. The block Lights
        // names no binding and so reads point 0.
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffers[0]);
        const float light[] = {kLight.x, kLight.y, kLight.z, 0};
        glBufferData(GL_UNIFORM_BUFFER, sizeof light, light, GL_STATIC_DRAW);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, indices.size() * sizeof indices[0], indices.data(),
                     GL_STATIC_DRAW);
        glBindBuffer(GL_ARRAY_BUFFER, buffers[2]);
        glBufferData(GL_ARRAY_BUFFER, vertices.size() * sizeof(Vertex), vertices.data(), GL_STATIC_DRAW);
        // The offsets 0, 12 and 24 hold only while position and normal are one Vec each and
        // precede u and v.
        for (uintptr_t i = 0; i < 3; ++i) {
            glVertexAttribPointer(i, i < 2 ? 3 : 2, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                                  reinterpret_cast<void*>(i * sizeof(Vec)));
            glEnableVertexAttribArray(i);
        }

        glEnable(GL_DEPTH_TEST);
        glEnable(GL_CULL_FACE);
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glDrawElements(GL_TRIANGLES, indices.size(), GL_UNSIGNED_SHORT, nullptr);
    }

    // A pixel on an edge may have the colour of either side.
    int CountWrong(const std::vector<Rgba>& pixels) const {
        int wrong = 0;
        for (int i = 0; i < int(pixels.size()); ++i) {
            bool right = false;
            for (int corner = 0; corner < 9 && !right; ++corner) {
                constexpr float kNudges[] = {0.5f, 0.48f, 0.52f};
                // Pixel 0 is at the bottom left: for a width of 150, x is 0.5 * 2 / 150 - 1, about
                // -0.993. The centre is tried first, then points 0.02 pixels away.
                Rgba expected = Cast((i % setup.width + kNudges[corner % 3]) * 2 / setup.width - 1,
                                     (i / setup.width + kNudges[corner / 3]) * 2 / setup.height - 1);
                right = std::abs(expected.r - pixels[i].r) <= 1 && std::abs(expected.g - pixels[i].g) <= 1 &&
                        std::abs(expected.b - pixels[i].b) <= 1;
            }
            wrong += !right;
        }
        return wrong;
    }
};

TEST_F(SceneTest, AWindowShowsThePicture) {
    using enum windowtest::Transform;
    for (windowtest::Transform transform : {None, QuarterTurn, HalfTurn, ThreeQuarterTurn}) {
        Restart({.width = 150, .height = 101, .window = true, .transform = transform});
        Draw();
        Swap();
        std::vector<Rgba> pixels = PresentedPixels();
        ASSERT_EQ(150u * 101, pixels.size());
        EXPECT_EQ(0, CountWrong(pixels)) << int(transform);
    }
}

TEST_F(SceneTest, ATextureGetsThePicture) {
    NewFramebuffer(NewTexture(setup.width, setup.height));
    const GLuint depth = Gen(glGenRenderbuffers);
    glBindRenderbuffer(GL_RENDERBUFFER, depth);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depth);
    for (GLenum format : {GL_DEPTH_COMPONENT16, GL_DEPTH_COMPONENT24, GL_DEPTH32F_STENCIL8}) {
        // The new storage stays attached, but its content is undefined until Draw clears it.
        glRenderbufferStorage(GL_RENDERBUFFER, format, setup.width, setup.height);
        Draw();
        EXPECT_EQ(0, CountWrong(ReadPixels(Whole()))) << format;
    }
}

}  // namespace
