/*
 * Runs a test as an application of the driver. Start prepares the GPU, the settings file, the
 * display and a current context, and Stop terminates the display before it checks what is left. In
 * between, the drawing helpers turn rectangles of pixels into clip coordinates, and the pixel
 * checks all end in ComparePixels, whether the pixels come from glReadPixels or from the window.
 * Error checks work as a pair around the call: ListenForMessages before it, CheckGlError after it.
 */
#include "tests/harness/gltest.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "tests/harness/phonefiles.h"
#include "ulx/device/ulxsettings.h"

namespace {

constexpr char kSettingsFile[] = "/data/vendor/gpu/ulx_config.txt";

// Filled from the driver's own list of settings, so a setting that is added there can be named in
// tests without a change here.
constexpr struct {
    const char* name;
    UlxSettingKey key;
} kSettingKeys[] = {
#define SETTING(kind, name, key, value, debug) {#name, UlxSettingKey::name},
#include "ulx/device/ulxsettings.def"
};

std::string SettingLine(const std::string& name, const std::string& value) {
    for (const auto& setting : kSettingKeys) {
        if (name != setting.name) continue;
        char key[16];
        std::snprintf(key, sizeof key, "0x%08x", unsigned(setting.key));
        // The inner parentheses make a std::string first; `key` and "=" are both character arrays,
        // which can't be added to each other.
        return key + ("=" + value) + "\n";
    }
    // An unknown name fails the test but adds no line, so the remaining settings are still
    // written.
    ADD_FAILURE() << "there is no setting " << name;
    return "";
}

// `pixels` are those of `area`.
testing::AssertionResult ComparePixels(const std::vector<Rgba>& pixels, GlRect area, GlRect rect, Rgba inside,
                                       Rgba outside, int tolerance) {
    // The loop below derives coordinates from the index, which works only with exactly one pixel
    // for each position. An empty vector from PresentedPixels ends here too.
    if (pixels.size() != std::size_t(area.width) * area.height) {
        return testing::AssertionFailure() << "there are " << pixels.size() << " pixels";
    }
    testing::AssertionResult result = testing::AssertionFailure();
    int wrong = 0;
    for (int i = 0; i < int(pixels.size()); ++i) {
        // Row by row from the area's origin: in an area {0, 0, 64, 64}, pixel 70 is at x = 70 % 64
        // = 6 and y = 70 / 64 = 1.
        const int x = area.x + i % area.width, y = area.y + i / area.width;
        const Rgba expected = rect.Contains(x, y) ? inside : outside;
        // A near pixel skips the count. The first wrong one finds `wrong` at 0 and goes on to the
        // message; later ones are only counted, which keeps the failure text short.
        if (IsNear(pixels[i], expected, tolerance) || wrong++) continue;
        result << "pixel (" << x << ", " << y << ") is " << pixels[i] << ", not " << expected;
    }
    return wrong ? result << "; " << wrong << " of " << pixels.size() << " are wrong"
                 : testing::AssertionSuccess();
}

}  // namespace

bool IsNear(Rgba a, Rgba b, int tolerance) {
    // The components are promoted to int before the subtraction, so 250 - 255 is -5 and not a
    // wrapped byte. The largest difference decides, not their sum, and alpha counts like the
    // others.
    return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b), std::abs(a.a - b.a)}) <=
           tolerance;
}

std::ostream& operator<<(std::ostream& out, Rgba color) {
    // The unary plus makes integers of the bytes, which would be printed as characters otherwise.
    return out << "{" << +color.r << ", " << +color.g << ", " << +color.b << ", " << +color.a << "}";
}

void GlTest::WriteSettingsFile() const {
    std::string text;
    // The cast keeps the low 32 bits, so a setting of -1 is written as 4294967295.
    for (const auto& [name, value] : setup.settings)
        text += SettingLine(name, std::to_string(uint32_t(value)));
    for (const auto& [name, value] : textSettings) text += SettingLine(name, value);
    // Without any settings there must be no file at all, or those of an earlier start would still
    // be there.
    RemovePhoneFile(kSettingsFile);
    if (!text.empty()) WritePhoneFile(kSettingsFile, text);
}

void GlTest::ChooseConfig() {
    // clang-format off
    const EGLint attributes[] = {
        EGL_CONFIG_ID, setup.configId ? setup.configId : EGL_DONT_CARE,
        EGL_RED_SIZE, 8, EGL_ALPHA_SIZE, 8, EGL_DEPTH_SIZE, 24, EGL_STENCIL_SIZE, 8, EGL_SAMPLES, setup.samples,
        EGL_NONE};
    // clang-format on
    EGLint count = 0;
    // With a config ID, EGL ignores the other attributes. Otherwise the sizes are minimums, and
    // the limit of 1 takes the first config in EGL's sorting order.
    ASSERT_TRUE(eglChooseConfig(display, attributes, &config, 1, &count));
    ASSERT_EQ(count, 1);
}

void GlTest::Start() {
    pvntest::Reset();
    windowtest::Reset();
    if (setup.chip) pvntest::SetChip(setup.chip);
    pvntest::SetPreemption(setup.preempted);
    if (setup.late) pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    // Set on both paths, because the flag is static and would otherwise carry over from an earlier
    // test.
    isLate = setup.late;
    // Has to come before eglInitialize, so that the driver finds the file from its first call on.
    WriteSettingsFile();
    display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    ASSERT_TRUE(eglInitialize(display, nullptr, nullptr)) << std::hex << eglGetError();
    // An ASSERT returns only from the function it stands in. This wrapper makes Start return as
    // well when no config was found.
    ASSERT_NO_FATAL_FAILURE(ChooseConfig());

    windowtest::DescribeWindow(kWindow, setup.width, setup.height, setup.transform);
    surface = setup.window ? eglCreateWindowSurface(display, config, kWindow, nullptr)
                           : NewPbuffer(setup.width, setup.height);
    ASSERT_TRUE(surface) << std::hex << eglGetError();
    context = NewContext();
    ASSERT_TRUE(context) << std::hex << eglGetError();
    MakeCurrent(context, surface);
}

void GlTest::Stop() {
    // Nothing to do when Start never got a display, or when Stop has already run.
    if (!display) return;
    // glGetError needs a current context, and a test may have released its own.
    if (eglGetCurrentContext()) {
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << "left behind by the test";
    }
    pvntest::Reset();  // the GPU goes on, whatever the test has made of it
    EXPECT_TRUE(eglTerminate(display));
    // EGL keeps a context that is current alive beyond eglTerminate. Only the release of the
    // thread lets it go, so this has to precede the checks for open devices and live memory.
    EXPECT_TRUE(eglReleaseThread());
    display = EGL_NO_DISPLAY;
    // The keys are context handles that are no longer valid. A new context could get the same
    // handle, and DrawRect would then use a program name that doesn't exist in it.
    colorPrograms.clear();
    RemovePhoneFile(kSettingsFile);

    EXPECT_EQ(pvntest::TakeProblems(), std::vector<std::string>());
    EXPECT_EQ(pvntest::OpenDevices(), 0u) << "a context or surface is still alive";
    for (const pvntest::MemoryInfo& memory : pvntest::LiveMemory()) {
        ADD_FAILURE() << "GPU memory is left: " << memory.size << " bytes, " << memory.text;
    }
}

// `next` may be `setup` itself, as in Restart without arguments. Texts given to SetSetting stay in
// force, as only `setup` is replaced.
void GlTest::Restart(const GlSetup& next) {
    Stop();
    setup = next;
    Start();
}

EGLContext GlTest::NewContext(EGLContext share, std::vector<EGLint> attributes) {
    // Callers pass their attributes without EGL_NONE: it is added last, and EGL would read nothing
    // behind an earlier one.
    attributes.insert(attributes.begin(),
                      {EGL_CONTEXT_MAJOR_VERSION, 3});  // promoted to the highest minor one
    if (setup.noError) attributes.insert(attributes.end(), {EGL_CONTEXT_OPENGL_NO_ERROR_KHR, EGL_TRUE});
    attributes.push_back(EGL_NONE);
    return eglCreateContext(display, config, share, attributes.data());
}

EGLSurface GlTest::NewPbuffer(int width, int height, std::vector<EGLint> attributes) {
    attributes.insert(attributes.end(), {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE});
    return eglCreatePbufferSurface(display, config, attributes.data());
}

void GlTest::MakeCurrent(EGLContext next, EGLSurface on) {
    ASSERT_TRUE(eglMakeCurrent(display, on, on, next)) << std::hex << eglGetError();
}

void GlTest::Swap() {
    // Swaps whatever surface is current for drawing, which needn't be `surface` after a
    // MakeCurrent.
    ASSERT_TRUE(eglSwapBuffers(display, eglGetCurrentSurface(EGL_DRAW))) << std::hex << eglGetError();
}

const char GlTest::kQuadVertexShader[] = R"(
    in vec4 position;
    out vec2 uv;
    void main() {
        gl_Position = position;
        uv = position.xy * 0.5 + 0.5;
    })";

GLuint GlTest::CompileShader(GLenum stage, const std::string& text) {
    const bool complete = text.find("#version") != std::string::npos;
    const std::string source =
        complete ? text : "#version 320 es\nprecision highp float; precision highp int;\n" + text;
    const GLuint shader = glCreateShader(stage);
    const char* pointer = source.c_str();
    glShaderSource(shader, 1, &pointer, nullptr);
    glCompileShader(shader);
    GLint compiled = 0;
    char log[2048] = "";
    glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
    glGetShaderInfoLog(shader, sizeof log, nullptr, log);
    // Prints the source with the added lines, so that line numbers in the log fit the text. The
    // shader is returned even when it didn't compile.
    EXPECT_TRUE(compiled) << log << "\n" << source;
    return shader;
}

GLuint GlTest::BuildProgram(std::initializer_list<Source> sources) {
    const GLuint program = glCreateProgram();
    for (const Source& source : sources) {
        const GLuint shader = CompileShader(source.stage, source.text);
        glAttachShader(program, shader);
        // Only marks the shader: GL keeps it as long as it is attached, so it goes away together
        // with the program.
        glDeleteShader(shader);
    }
    // Takes effect at the next link, so it has to come before glLinkProgram. DrawQuad feeds
    // location 0, whatever program is in use.
    glBindAttribLocation(program, 0, "position");
    glLinkProgram(program);
    GLint linked = 0;
    char log[2048] = "";
    glGetProgramiv(program, GL_LINK_STATUS, &linked);
    glGetProgramInfoLog(program, sizeof log, nullptr, log);
    EXPECT_TRUE(linked) << log;
    return program;
}

GLuint GlTest::BuildProgram(const std::string& vertex, const std::string& fragment) {
    return BuildProgram({{GL_VERTEX_SHADER, vertex}, {GL_FRAGMENT_SHADER, fragment}});
}

GLuint GlTest::UseFragmentShader(const std::string& fragment) {
    const GLuint program = BuildProgram(kQuadVertexShader, fragment);
    glUseProgram(program);
    return program;
}

void GlTest::DrawQuad(float left, float bottom, float right, float top, float z, GLenum mode) {
    // In the order of a triangle strip: bottom left, bottom right, top left, top right. As a
    // patch, corners 0 and 3 are opposite ones, which the evaluation shader of BuildColorProgram
    // relies on.
    const float corners[] = {left, bottom, z, right, bottom, z, left, top, z, right, top, z};
    GLint bound = 0;
    GLuint buffer = 0;
    glGetIntegerv(GL_ARRAY_BUFFER_BINDING, &bound);
    glGenBuffers(1, &buffer);
    glBindBuffer(GL_ARRAY_BUFFER, buffer);
    glBufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STREAM_DRAW);
    // Captures the buffer bound at this moment, so the binding has to come first. The missing
    // fourth component is read as 1.
    glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glDrawArrays(mode, 0, 4);
    glDisableVertexAttribArray(0);
    // The caller's buffer binding is restored, but attribute 0 stays disabled, even if it was
    // enabled before.
    glBindBuffer(GL_ARRAY_BUFFER, GLuint(bound));
    // GL lets earlier draws finish with the contents, so the buffer can go although the GPU may
    // not have drawn yet.
    glDeleteBuffers(1, &buffer);
}

GLuint GlTest::BuildColorProgram(Stages stages) {
    const Source vertex = {GL_VERTEX_SHADER, kQuadVertexShader};
    const Source control = {GL_TESS_CONTROL_SHADER, R"(
        layout(vertices = 4) out;
        void main() {
            gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
            gl_TessLevelOuter = float[](1.0, 2.0, 3.0, 4.0);
            gl_TessLevelInner = float[](3.0, 2.0);
        })"};
    // Spans the rectangle between corners 0 and 3: the tessellation coordinate (0, 0) gives the
    // bottom left, (1, 1) the top right. The levels only change how many triangles fill it, not
    // which area they cover.
    const Source evaluation = {GL_TESS_EVALUATION_SHADER, R"(
        layout(quads, ccw) in;
        void main() {
            gl_Position = gl_in[0].gl_Position;
            gl_Position.xy = mix(gl_Position.xy, gl_in[3].gl_Position.xy, gl_TessCoord.xy);
        })"};
    const Source geometry = {GL_GEOMETRY_SHADER, R"(
        layout(triangles) in;
        layout(triangle_strip, max_vertices = 3) out;
        void main() {
            for (int i = 0; i < 3; ++i) {
                gl_Position = gl_in[i].gl_Position;
                EmitVertex();
            }
        })"};
    const Source fragment = {GL_FRAGMENT_SHADER,
                             "uniform vec4 color; out vec4 o; void main() { o = color; }"};
    switch (stages) {
        case Stages::Geometry:
            return BuildProgram({vertex, geometry, fragment});
        case Stages::Tessellation:
            return BuildProgram({vertex, control, evaluation, fragment});
        case Stages::Both:
            return BuildProgram({vertex, control, evaluation, geometry, fragment});
        default:
            return BuildProgram({vertex, fragment});
    }
}

void GlTest::DrawRect(GlRect rect, Rgba color, float z, Stages stages) {
    // A new entry starts as 0, which is never the name of a program, and so means that it is still
    // to be built. The current context is part of the key because program names belong to a
    // context and those it shares with.
    GLuint& program = colorPrograms[{eglGetCurrentContext(), stages}];
    if (!program) program = BuildColorProgram(stages);
    DrawRect(program, rect, color, z, stages);
}

void GlTest::DrawRect(GLuint program, GlRect rect, Rgba color, float z, Stages stages) {
    glUseProgram(program);
    glUniform4f(glGetUniformLocation(program, "color"), color.r / 255.0f, color.g / 255.0f, color.b / 255.0f,
                color.a / 255.0f);
    GLint viewport[4] = {};
    glGetIntegerv(GL_VIEWPORT, viewport);
    // Inverts the viewport transform for an edge. In a 64 pixel viewport at 0, a rectangle from 8
    // with width 16 has its edges at 2 * 8 / 64 - 1 = -0.75 and 2 * 24 / 64 - 1 = -0.25.
    const auto clip = [&](int pixel, int axis) {
        return 2.0f * float(pixel - viewport[axis]) / float(viewport[axis + 2]) - 1;
    };
    // Depends on the order in Stages: Tessellation and Both come last. These programs accept only
    // patches, and GL's initial patch size is 3, not 4.
    const bool isPatch = stages >= Stages::Tessellation;
    if (isPatch) glPatchParameteri(GL_PATCH_VERTICES, 4);
    DrawQuad(clip(rect.x, 0), clip(rect.y, 1), clip(rect.x + rect.width, 0), clip(rect.y + rect.height, 1), z,
             isPatch ? GL_PATCHES : GL_TRIANGLE_STRIP);
}

void GlTest::Clear(Rgba color) {
    glClearColor(color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, color.a / 255.0f);
    glClear(GL_COLOR_BUFFER_BIT);
}

GLuint GlTest::NewTexture(int width, int height, const Rgba* pixels, GLenum format) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    glTexStorage2D(GL_TEXTURE_2D, 1, format, width, height);
    // Rows of four-byte pixels need no padding under GL's initial unpack alignment of 4.
    if (pixels) glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    return texture;
}

GLuint GlTest::NewFramebuffer(GLuint texture) {
    const GLuint framebuffer = BindNewFramebuffer();
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    EXPECT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_COMPLETE));
    return framebuffer;
}

// A context that is released gives all memory back.
static void ReleaseAndBindContext() {
    // All three have to be asked for before the release, after which EGL would answer with none.
    const EGLDisplay display = eglGetCurrentDisplay();
    const EGLContext context = eglGetCurrentContext();
    const EGLSurface draw = eglGetCurrentSurface(EGL_DRAW), read = eglGetCurrentSurface(EGL_READ);
    EXPECT_TRUE(eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT));
    EXPECT_TRUE(eglMakeCurrent(display, draw, read, context));
}

std::vector<Rgba> GlTest::ReadPixels(GlRect rect) {
    // Has to precede glReadPixels, whose wait sets the late GPU going. By then the memory that the
    // driver gave up on release is already gone.
    if (isLate) ReleaseAndBindContext();
    // A refused read writes nothing, and this unusual colour then shows up in the failure.
    constexpr Rgba kUnread = {1, 2, 3, 4};
    std::vector<Rgba> pixels(std::size_t(rect.width) * rect.height, kUnread);
    glReadPixels(rect.x, rect.y, rect.width, rect.height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    return pixels;
}

testing::AssertionResult GlTest::PixelsAre(GlRect rect, Rgba color, int tolerance) {
    // Area and rectangle are the same, so no pixel lies outside and the second colour is never
    // compared.
    return ComparePixels(ReadPixels(rect), rect, rect, color, color, tolerance);
}

testing::AssertionResult GlTest::PixelsAre(GlRect rect, Rgba inside, Rgba outside, int tolerance) const {
    return ComparePixels(ReadPixels(Whole()), Whole(), rect, inside, outside, tolerance);
}

std::vector<Rgba> GlTest::PresentedPixels(EGLNativeWindowType window) {
    const windowtest::Picture picture = windowtest::LastPresented(window);
    std::vector<Rgba> pixels;
    if (picture.bytesPerPixel != sizeof(Rgba)) return pixels;
    // Starts with the picture's last row, to match the bottom-up order of glReadPixels. Each row
    // is located by itself, so the rows needn't be adjacent in memory.
    for (int y = picture.height - 1; y >= 0; --y) {
        const Rgba* row = reinterpret_cast<const Rgba*>(picture.Pixel(0, y));
        pixels.insert(pixels.end(), row, row + picture.width);
    }
    return pixels;
}

testing::AssertionResult GlTest::PresentedPixelsAre(GlRect rect, Rgba inside, Rgba outside) const {
    return ComparePixels(PresentedPixels(), Whole(), rect, inside, outside, 0);
}

GLenum GlTest::ListenForMessages() {
    // Takes a pending error out of GL, so that it isn't blamed on the call under test;
    // CheckGlError reports it instead.
    const GLenum earlier = glGetError();
    messages.clear();
    glEnable(GL_DEBUG_OUTPUT);
    // GL wants a plain function, so the lambda can't capture and gets the list through the user
    // pointer. The context keeps that pointer, so `messages` has to stay where it is.
    glDebugMessageCallback(
        [](GLenum, GLenum, GLuint, GLenum, GLsizei length, const GLchar* text, const void* list) {
            static_cast<std::vector<std::string>*>(const_cast<void*>(list))->emplace_back(text, length);
        },
        &messages);
    return earlier;
}

testing::AssertionResult GlTest::CheckGlError(GLenum earlier, GLenum error,
                                              const std::string& message) const {
    // Reading the error also clears it, so an expected one doesn't fail the test in Stop.
    const GLenum raised = glGetError();
    testing::Message failure;
    failure << std::hex;
    // An earlier error is reported first, since GL may keep it in place of the one that the call
    // raises.
    if (earlier != GL_NO_ERROR) {
        failure << "error 0x" << earlier << " was pending before the call";
    } else if (raised != error) {
        failure << "the error is 0x" << raised << ", not 0x" << error;
    } else if (message.empty() || std::ranges::any_of(messages, [&](const std::string& text) {
                   return text.find(message) != std::string::npos;
               })) {
        return testing::AssertionSuccess();
    } else {
        failure << "no message contains \"" << message << "\"";
    }
    return testing::AssertionFailure() << failure << "; messages: " << testing::PrintToString(messages);
}
