// An ordinary OpenGL ES 3 application: it knows the standard headers and the libraries of the platform, and
// nothing of the driver behind them. A first pass draws the shadow map of a turning ring; the second draws
// the ring and a floor, lit and textured, into a window. The last frame is saved.
#include <EGL/egl.h>
#include <GLES3/gl3.h>
#include <png.h>
#include <stdio.h>
#include <stdlib.h>

// Renders a few frames in two passes and writes the last one to a PNG file. After main has made a
// context current, it builds two programs on the same vertex shader and uploads one grid, which
// serves for both shapes. In each frame DrawPass first fills the depth texture, then draws to
// framebuffer 0 with that texture compared on unit 1. Buffer and texture bindings are set once and
// stay for all frames, so UploadPattern has to run before CreateShadowMap, which leaves unit 1
// active. Require ends the process at the first failed check.
enum { kFrames = 3, kShadowSize = 512, kTextureSize = 64, kRings = 48, kSides = 24 };

// Both shapes are a grid of parameters from 0 to 1, which this shader bends.
static const char kVertexShader[] =
    "#version 300 es\n"
    "layout(location = 0) in vec2 grid;\n"
    "uniform bool isRing, fromLight;\n"
    "uniform float angle, aspect;\n"
    "out vec2 uv;\n"
    "out vec3 normal, toEye, inShadowMap;\n"
    "flat out vec3 toLight;\n"
    "const vec3 eye = vec3(0.0, 2.6, 4.6), light = vec3(-2.5, 5.0, 2.0);\n"
    "vec3 SeenFrom(vec3 place, vec3 p) {\n"
    "    vec3 z = normalize(place), x = normalize(cross(vec3(0, 1, 0), z));\n"
    "    return (p - place) * mat3(x, cross(z, x), z);\n"
    "}\n"
    "void main() {\n"
    "    vec3 p = vec3(grid.x * 6.0 - 3.0, -1.2, 2.2 - grid.y * 6.0);\n"
    "    normal = vec3(0, 1, 0);\n"
    "    uv = grid * 4.0;\n"
    "    if (isRing) {\n"
    "        vec2 a = grid * 6.2831853;\n"
    "        vec3 spoke = vec3(cos(a.x), sin(a.x), 0);\n"
    "        mat3 turn = mat3(cos(angle), 0, -sin(angle), 0, 1, 0, sin(angle), 0, cos(angle)) *\n"
    "                    mat3(1, 0, 0, 0, 0.8, -0.6, 0, 0.6, 0.8);\n"
    "        normal = turn * (spoke * cos(a.y) + vec3(0, 0, sin(a.y)));\n"
    "        p = turn * spoke + normal * 0.38 + vec3(0, 0.2, 0);\n"
    "        uv = grid * vec2(8, 3);\n"
    "    }\n"
    "    toEye = eye - p;\n"
    "    toLight = normalize(light);\n"
    "    vec3 l = (SeenFrom(light, p) + vec3(0, 0, length(light))) / vec3(5, 5, -6);\n"
    "    inShadowMap = l * 0.5 + 0.5;\n"
    "    vec3 e = SeenFrom(eye, p);\n"
    "    gl_Position = fromLight ? vec4(l, 1) : vec4(e.xy * vec2(2.3 / aspect, 2.3), -e.z * 1.1 - 2.1, "
    "-e.z);\n"
    "}\n";

// Nothing needs to be written here: the rasteriser supplies the depth, which is all that the
// shadow pass keeps.
static const char kDepthShader[] =
    "#version 300 es\n"
    "void main() {}\n";

// The 0.006 taken off the compared depth keeps a surface from shadowing itself through rounding in
// the map. In full shadow lit is 0, which leaves 0.3 of the surface colour and no gloss. The
// shadow sampler needs its own precision, since the language gives that type no default.
static const char kLitShader[] =
    "#version 300 es\n"
    "precision highp float;\n"
    "uniform sampler2D pattern;\n"
    "uniform highp sampler2DShadow shadowMap;\n"
    "uniform vec3 tint;\n"
    "in vec2 uv;\n"
    "in vec3 normal, toEye, inShadowMap;\n"
    "flat in vec3 toLight;\n"
    "out vec4 color;\n"
    "void main() {\n"
    "    vec3 n = normalize(normal);\n"
    "    float lit = texture(shadowMap, inShadowMap - vec3(0, 0, 0.006));\n"
    "    float diffuse = max(dot(n, toLight), 0.0);\n"
    "    float gloss = pow(max(dot(n, normalize(toLight + normalize(toEye))), 0.0), 60.0);\n"
    "    vec3 surface = tint * texture(pattern, uv).rgb;\n"
    "    color = vec4(surface * (0.3 + 0.75 * lit * diffuse) + 0.6 * lit * gloss, 1);\n"
    "}\n";

// The condition is an ordinary argument, so calls inside it are made in every build, unlike with
// assert. The code printed is that of the last EGL call, so a failed link can show 0x3000, which
// is success.
static void Require(int holds, const char* what) {
    if (holds) return;
    fprintf(stderr, "%s failed (EGL error 0x%x)\n", what, (unsigned)eglGetError());
    exit(EXIT_FAILURE);
}

static GLuint BuildProgram(const char* fragmentShader) {
    const GLenum stages[] = {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER};
    const char* sources[] = {kVertexShader, fragmentShader};
    const GLuint program = glCreateProgram();
    // Compile errors are caught by the link check below, because a program with an uncompiled
    // shader doesn't link. Deleting an attached shader just marks it; it goes away with the
    // program.
    for (int i = 0; i < 2; ++i) {
        const GLuint shader = glCreateShader(stages[i]);
        glShaderSource(shader, 1, &sources[i], NULL);
        glCompileShader(shader);
        glAttachShader(program, shader);
        glDeleteShader(shader);
    }
    glLinkProgram(program);
    GLint linked = GL_FALSE;
    glGetProgramiv(program, GL_LINK_STATUS, &linked);
    Require(linked, "linking");
    return program;
}

// The grid has one more row and column of points than cells. The ring closes on itself, yet its
// seam needs two points in one place, with texture coordinates for 0 and for 1. The highest index
// is 49 * 25 - 1 = 1224, well within a GLushort.
static void UploadGrid(void) {
    static GLfloat points[kRings + 1][kSides + 1][2];
    static GLushort corners[kRings][kSides][6];
    static const int kQuad[6] = {0, kSides + 1, kSides + 2, 0, kSides + 2, 1};
    for (int r = 0; r <= kRings; ++r) {
        for (int s = 0; s <= kSides; ++s) {
            points[r][s][0] = (GLfloat)r / kRings;
            points[r][s][1] = (GLfloat)s / kSides;
            for (int c = 0; c < 6 && r < kRings && s < kSides; ++c) {
                // A row holds 25 points, so cell r = 1, s = 2 starts at 27 and gets the triangles
                // 27, 52, 53 and 27, 53, 28.
                corners[r][s][c] = (GLushort)(r * (kSides + 1) + s + kQuad[c]);
            }
        }
    }
    GLuint buffers[2];
    glGenBuffers(2, buffers);
    glBindBuffer(GL_ARRAY_BUFFER, buffers[0]);
    glBufferData(GL_ARRAY_BUFFER, sizeof points, points, GL_STATIC_DRAW);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);
    // The attribute takes the buffer bound to GL_ARRAY_BUFFER at this moment, so the bind has to
    // come first.
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, NULL);
    glEnableVertexAttribArray(0);
}

// A chequered pattern with mipmaps, on unit 0.
static void UploadPattern(void) {
    static GLubyte texels[kTextureSize][kTextureSize][3];
    for (int y = 0; y < kTextureSize; ++y) {
        for (int x = 0; x < kTextureSize; ++x) {
            // Equal halves give light: x = 10, y = 10 is 255, but x = 10, y = 40 is 150. The
            // texture is thus two by two fields, which the shader's uv repeats.
            const int light = (x < kTextureSize / 2) == (y < kTextureSize / 2);
            for (int c = 0; c < 3; ++c) texels[y][x][c] = light ? 255 : 150;
        }
    }
    GLuint texture;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    // A row is 64 * 3 = 192 bytes, a multiple of the default unpack alignment of 4, so the array
    // needs no padding.
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB8, kTextureSize, kTextureSize, 0, GL_RGB, GL_UNSIGNED_BYTE, texels);
    // The minifying filter below reads the smaller levels; without them the texture would be
    // incomplete.
    glGenerateMipmap(GL_TEXTURE_2D);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
}

// Returns the framebuffer; its depth texture is on unit 1.
static GLuint CreateShadowMap(void) {
    GLuint texture, framebuffer;
    glGenTextures(1, &texture);
    // Switching units before the bind leaves the pattern in place on unit 0.
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_DEPTH_COMPONENT16, kShadowSize, kShadowSize);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    // This makes a lookup return the result of a comparison, as sampler2DShadow requires; by
    // default it is 1 where the reference is not beyond the stored depth. Linear filtering blends
    // such results and softens the edge.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, texture, 0);
    Require(glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE, "the shadow map");
    return framebuffer;
}

// The program must be the current one, since glUniform writes to that. In the depth program "tint"
// doesn't exist; its location is -1, which GL ignores.
static void DrawShape(GLuint program, int isRing, float red, float green, float blue) {
    glUniform1i(glGetUniformLocation(program, "isRing"), isRing);
    glUniform3f(glGetUniformLocation(program, "tint"), red, green, blue);
    glDrawElements(GL_TRIANGLES, kRings * kSides * 6, GL_UNSIGNED_SHORT, NULL);
}

static void DrawPass(GLuint framebuffer, int width, int height, GLuint program, float angle) {
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glViewport(0, 0, width, height);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glUseProgram(program);
    // A generated framebuffer name is never 0, so the name itself tells the shadow pass from the
    // window pass.
    glUniform1i(glGetUniformLocation(program, "fromLight"), framebuffer != 0);
    // The sampler "pattern" is left at its initial value 0, the unit of the chequered texture.
    glUniform1i(glGetUniformLocation(program, "shadowMap"), 1);
    glUniform1f(glGetUniformLocation(program, "angle"), angle);
    glUniform1f(glGetUniformLocation(program, "aspect"), (float)width / (float)height);
    DrawShape(program, 1, 1.0f, 0.55f, 0.2f);
    // The floor receives shadows but is not drawn into the map, so it casts none.
    if (framebuffer == 0) DrawShape(program, 0, 0.6f, 0.75f, 0.85f);
}

static void SaveFrame(const char* path, int width, int height) {
    png_image image = {
        .version = PNG_IMAGE_VERSION, .width = width, .height = height, .format = PNG_FORMAT_RGBA};
    void* pixels = malloc(PNG_IMAGE_SIZE(image));
    Require(pixels != NULL, "malloc");
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    // GL returns the bottom row first, and a negative stride tells libpng just that. At width 640
    // it is -2560; a positive one would save the picture upside down.
    const int bottomRowFirst = -(int)PNG_IMAGE_ROW_STRIDE(image);
    Require(png_image_write_to_file(&image, path, 0, pixels, bottomRowFirst, NULL), "writing the picture");
    free(pixels);
}

int main(int argc, char** argv) {
    const char* path = argc > 1 ? argv[1] : "scene.png";
    const EGLDisplay display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    Require(eglInitialize(display, NULL, NULL), "eglInitialize");
    const EGLint wanted[] = {
        EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_ALPHA_SIZE, 8, EGL_DEPTH_SIZE, 24, EGL_NONE};
    EGLConfig config;
    EGLint count = 0, width = 0, height = 0;
    // eglChooseConfig also succeeds when nothing matches, so the count has to be checked too.
    Require(eglChooseConfig(display, wanted, &config, 1, &count) && count == 1, "eglChooseConfig");
    // This platform has no screen; any handle is a window in memory.
    const EGLSurface window = eglCreateWindowSurface(display, config, (EGLNativeWindowType)1, NULL);
    const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
    const EGLContext context = eglCreateContext(display, config, EGL_NO_CONTEXT, version);
    // The handles are tested before the call, so a failed window or context ends here as well.
    Require(window && context && eglMakeCurrent(display, window, window, context), "eglMakeCurrent");
    eglQuerySurface(display, window, EGL_WIDTH, &width);
    eglQuerySurface(display, window, EGL_HEIGHT, &height);
    printf("renderer     %s\nversion      %s\n", glGetString(GL_RENDERER), glGetString(GL_VERSION));

    const GLuint depthProgram = BuildProgram(kDepthShader), litProgram = BuildProgram(kLitShader);
    UploadGrid();
    UploadPattern();
    const GLuint shadowMap = CreateShadowMap();
    glEnable(GL_DEPTH_TEST);
    glClearColor(0.08f, 0.1f, 0.16f, 1);
    for (int frame = 1; frame <= kFrames; ++frame) {
        const float angle = 0.2f * (float)frame;
        DrawPass(shadowMap, kShadowSize, kShadowSize, depthProgram, angle);
        DrawPass(0, width, height, litProgram, angle);
        // The frame is read before the swap, after which the contents of the back buffer are
        // undefined.
        if (frame == kFrames) SaveFrame(path, width, height);
        Require(eglSwapBuffers(display, window), "eglSwapBuffers");
    }
    // GL keeps an error until it is asked for, so this one check covers the calls since the
    // context became current.
    Require(glGetError() == GL_NO_ERROR, "drawing");
    printf("picture      %s\n", path);

    // A context that is still current would outlive eglTerminate, so it is released first.
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglTerminate(display);
    eglReleaseThread();
    return EXIT_SUCCESS;
}
