// Whatever a program updates between two draws that read it, its frame is one submission and one pass.

#include <algorithm>
#include <cstring>
#include <functional>

#include "tests/harness/gates.h"
#include "tests/harness/renderways.h"

namespace {

// Five levels are the full chain of a side of 16: 16, 8, 4, 2, 1. kPart is 64 bytes, as much as
// the four vec4 vertices that a draw reads.
constexpr int kWidth = 128, kHeight = 64, kSide = 16, kLevels = 5, kLayers = 4, kBytes = 65536, kPart = 64;
constexpr unsigned kUpdates = 3;  // of each frame

struct Buffer {
    const char* name;
    GLenum target;
    GLuint words[6] = {};  // the first ones
};
// The indices make two triangles of vertices 0 to 3, and the arguments ask for 6 indices and 1
// instance. These words lie within the first kPart bytes, so a partial update has to write them
// again to keep the draws valid.
constexpr Buffer kBuffers[] = {
    {"vertices", GL_ARRAY_BUFFER},
    {"indices", GL_ELEMENT_ARRAY_BUFFER, {0, 1, 2, 2, 1, 3}},
    {"arguments", GL_DRAW_INDIRECT_BUFFER, {6, 1}},
    {"uniforms", GL_UNIFORM_BUFFER},
    {"texels", GL_TEXTURE_BUFFER},
    {"storage", GL_SHADER_STORAGE_BUFFER},
};

// On the unit of its place here.
struct Texture {
    const char* name;
    GLenum target;
    GLenum format = GL_RGBA8;
    // Immutable textures get their storage in one call, the others one level at a time, and only
    // those can be defined again.
    bool isImmutable = true;

    // A cube map doesn't count, since its uploads address one face as a 2D image, through Image().
    bool IsLayered() const { return target == GL_TEXTURE_2D_ARRAY || target == GL_TEXTURE_3D; }
    bool IsCompressed() const { return format == GL_COMPRESSED_RGBA8_ETC2_EAC; }
    GLenum Image() const { return target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_NEGATIVE_Y : target; }
};
// The order has to match the sampler bindings 0 to 6 of kFragmentShader, because the index of an
// entry is its texture unit. The buffer texture takes the unit after the last.
constexpr Texture kTextures[] = {
    {"2D", GL_TEXTURE_2D},
    {"cube", GL_TEXTURE_CUBE_MAP},
    {"array", GL_TEXTURE_2D_ARRAY},
    {"3D", GL_TEXTURE_3D},
    {"compressed", GL_TEXTURE_2D, GL_COMPRESSED_RGBA8_ETC2_EAC},
    {"compressed array", GL_TEXTURE_2D_ARRAY, GL_COMPRESSED_RGBA8_ETC2_EAC},
    {"defined level by level", GL_TEXTURE_2D, GL_RGBA8, false},
};
// The position comes from the vertex number alone: 0 to 3 give the corners (-1, -1), (1, -1), (-1,
// 1) and (1, 1). The vertex buffers only add to the colour, so no update of their contents can
// move the quad.
constexpr char kVertexShader[] = R"(
    layout(location = 0) in vec4 read; layout(location = 1) in vec4 captured; out vec4 passed;
    void main() {
        passed = read + captured;
        gl_Position = vec4(ivec2(gl_VertexID & 1, gl_VertexID >> 1) * 2 - 1, 0, 1);
    })";
// It reads all the textures, the texel buffer and the uniform block, so whichever of them is
// updated, the draws before and after both depend on it.
constexpr char kFragmentShader[] = R"(
    layout(binding = 0) uniform sampler2D a; layout(binding = 1) uniform samplerCube b;
    layout(binding = 2) uniform highp sampler2DArray c; layout(binding = 3) uniform highp sampler3D d;
    layout(binding = 4) uniform sampler2D e; layout(binding = 5) uniform highp sampler2DArray f;
    layout(binding = 6) uniform sampler2D g; layout(binding = 7) uniform highp samplerBuffer h;
    layout(std140, binding = 0) uniform Block { vec4 i; };
    in vec4 passed; out vec4 color;
    void main() {
        color = passed + texture(a, vec2(0)) + texture(b, vec3(1)) + texture(c, vec3(0)) + texture(d, vec3(0)) +
                texture(e, vec2(0)) + texture(f, vec3(0)) + texture(g, vec2(0)) + texelFetch(h, 0) + i;
    })";

// The updates are closures that are collected once and then run in each mode. They reach objects
// through the current bindings and the members, which CreateObjects fills anew after each restart.
class WholeFramesTest : public GlTest {
protected:
    struct Update {
        std::string name;
        unsigned copies;  // on the GPU; beside another context each is a submission ahead
        std::function<void()> run;
    };
    // What differs between the runs: where the frame goes, whether a second context shares the
    // objects, and whether the GPU runs only on request.
    struct Mode {
        const char* name;
        int samples = 0;
        bool hasLateWindow = false, isShared = false, isBehind = true;
    };

    static void DefineLevels() {
        // Enough for the largest level. The smaller ones read just the beginning.
        const std::vector<Rgba> texels(kSide * kSide, kGreen);
        for (int level = 0; level < kLevels; ++level) {
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, kSide >> level, kSide >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, texels.data());
        }
    }
    // The second layer, if there are any.
    static void Upload(const Texture& texture, int level, int side, const void* texels) {
        // The side is in texels. Null texels stand for offset 0 in the bound pixel unpack buffer.
        const GLenum image = texture.Image(), format = texture.format;
        if (texture.IsCompressed() && texture.IsLayered()) {
            // This format takes 16 bytes for a block of 4 x 4 texels, one byte for each texel, so
            // side * side is the size in bytes. The side must be a multiple of 4 here.
            glCompressedTexSubImage3D(image, level, 0, 0, 1, side, side, 1, format, side * side, texels);
        } else if (texture.IsCompressed()) {
            glCompressedTexSubImage2D(image, level, 0, 0, side, side, format, side * side, texels);
        } else if (texture.IsLayered()) {
            glTexSubImage3D(image, level, 0, 0, 1, side, side, 1, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        } else {
            glTexSubImage2D(image, level, 0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        }
    }
    static void Map(GLenum target, const void* data, GLintptr offset, GLsizeiptr size, GLbitfield access) {
        // The data is read from its beginning whatever the offset in the buffer is.
        std::memcpy(glMapBufferRange(target, offset, size, GL_MAP_WRITE_BIT | access), data, size_t(size));
        glUnmapBuffer(target);
    }

    void AddBufferUpdates(const Buffer& buffer) {
        const GLenum target = buffer.target;
        // Each closure owns its copy of the data, since it runs long after this function has
        // returned.
        const auto add = [&](const char* how, unsigned copies, auto run) {
            std::vector<uint8_t> data(kBytes);
            std::memcpy(data.data(), buffer.words, sizeof buffer.words);
            updates.push_back({std::string(buffer.name) + ", " + how, copies,
                               [=, data = std::move(data)] { run(data.data()); }});
        };
        // The three updates of the whole buffer leave nothing of the old contents to keep, so none
        // of them may need a copy on the GPU.
        add("all", 0, [=](const void* data) { glBufferSubData(target, 0, kBytes, data); });
        add("new", 0, [=](const void* data) { glBufferData(target, kBytes, data, GL_DYNAMIC_DRAW); });
        add("all, mapped", 0,
            [=](const void* data) { Map(target, data, 0, kBytes, GL_MAP_INVALIDATE_BUFFER_BIT); });
        // Nothing tells the driver that shaders only read the buffer, and don't write the rest of it.
        if (target == GL_SHADER_STORAGE_BUFFER) return;
        add("part", 0, [=](const void* data) { glBufferSubData(target, 0, kPart, data); });
        add("part, mapped", 0,
            [=](const void* data) { Map(target, data, 0, kPart, GL_MAP_INVALIDATE_RANGE_BIT); });
        // Reads and writes bytes 64 to 127, so the indices and arguments at the start stay as they
        // are. The source is the buffer that CreateObjects leaves bound for copying.
        add("part, from another", 1,
            [=](const void*) { glCopyBufferSubData(GL_COPY_READ_BUFFER, target, kPart, kPart, kPart); });
        // The second write lies in the middle of the buffer, where no draw reads, so it may go
        // without synchronization while the first still has to respect the earlier draws.
        add("part, and another ahead of the GPU", 0, [=](const void* data) {
            glBufferSubData(target, 0, kPart, data);
            Map(target, data, kBytes / 2, kPart, GL_MAP_UNSYNCHRONIZED_BIT);
        });
    }

    void AddTextureUpdates(const Texture& texture) {
        const auto add = [&](const char* how, auto run) {
            // The texture must be an element of kTextures itself, not a copy. The subtraction
            // gives its unit, and the closures keep a reference to it after this call.
            const GLenum unit = GL_TEXTURE0 + GLenum(&texture - kTextures);
            updates.push_back({std::string(texture.name) + ", " + how, 1, [=] {
                                   glActiveTexture(unit);
                                   run();
                               }});
        };
        // Static because the closures use it later. Its 256 texels are enough for the largest
        // upload, 16 x 16.
        static const std::vector<Rgba> kTexels(kSide * kSide, kGreen);
        // A side of 4 is the smallest that makes a whole compressed block.
        add("part", [&] { Upload(texture, 0, 4, kTexels.data()); });
        add("layer", [&] { Upload(texture, 0, kSide, kTexels.data()); });
        add("level", [&] { Upload(texture, 1, kSide / 2, kTexels.data()); });
        // The new buffer stays bound for unpacking, so the null pointer means its beginning.
        // Deleting it also unbinds it, without which later uploads would take their pointers for
        // offsets.
        add("from a pixel buffer", [&] {
            const GLuint buffer = NewBuffer(GL_PIXEL_UNPACK_BUFFER, kTexels);
            Upload(texture, 0, 4, nullptr);
            glDeleteBuffers(1, &buffer);
        });
        // OpenGL ES neither generates mipmaps for compressed textures nor copies a framebuffer
        // into them, and this format doesn't match the texel size of the picture.
        if (texture.IsCompressed()) return;
        add("mipmaps", [&] { glGenerateMipmap(texture.target); });
        add("layer and mipmaps", [&] {
            Upload(texture, 0, kSide, kTexels.data());
            glGenerateMipmap(texture.target);
        });
        // The source is the read framebuffer, which holds the picture and not the frame being
        // drawn, so the copy is no reason to end the pass.
        add("from an earlier picture", [&] {
            if (texture.IsLayered()) return glCopyTexSubImage3D(texture.target, 0, 1, 1, 1, 0, 0, 4, 4);
            glCopyTexSubImage2D(texture.Image(), 0, 1, 1, 0, 0, 4, 4);
        });
        add("from another", [&] {
            // The names are looked up when the update runs, as they change with each mode. The
            // target layer is 0 for a 2D texture and 1 for the others, which for a cube map is its
            // second face.
            glCopyImageSubData(picture, GL_TEXTURE_2D, 0, 0, 0, 0, names[&texture - kTextures],
                               texture.target, 0, 1, 1, texture.target != GL_TEXTURE_2D, 4, 4, 1);
        });
        // Storage that was allocated as immutable can't be defined again.
        if (texture.isImmutable) return;
        add("defined again", [] { DefineLevels(); });
        // The same size and format as before, so level 0 still fits the other four.
        add("copied again", [] { glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 0, 0, kSide, kSide, 0); });
    }

    // Each capture goes to another buffer, and the next draw reads it.
    void Capture() {
        // With one buffer more than there are updates, no capture in a frame writes a buffer that
        // an earlier draw of this frame reads.
        captureIndex = (captureIndex + 1) % std::size(captures);
        glUseProgram(captureProgram);
        // Without rasterization the points don't touch the render target.
        glEnable(GL_RASTERIZER_DISCARD);
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, captures[captureIndex]);
        glBeginTransformFeedback(GL_POINTS);
        // Eight vertices of 16 bytes fill the 128 bytes of a capture buffer exactly.
        glDrawArrays(GL_POINTS, 0, 8);
        glEndTransformFeedback();
        // A buffer must not stay bound for capture while a draw reads it as vertices.
        glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);
        glDisable(GL_RASTERIZER_DISCARD);
        ReadVertices(1, captures[captureIndex]);
    }
    static void ReadVertices(GLuint attribute, GLuint buffer) {
        // The attribute takes its buffer from this binding. It is put back because the updates of
        // "vertices" write to whatever is bound here.
        const GLint before = Integer(GL_ARRAY_BUFFER_BINDING);
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        glVertexAttribPointer(attribute, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(attribute);
        glBindBuffer(GL_ARRAY_BUFFER, GLuint(before));
    }

    void CreateObjects(const Mode& mode);
    void DrawFrame(const Mode& mode, const Update& update);

    std::vector<Update> updates;
    GLuint picture = 0, names[std::size(kTextures)] = {};
    // A mode captures 4 frames x 3 = 12 times, which brings the index back to 0, the buffer that
    // CreateObjects makes the attribute read.
    GLuint captures[kUpdates + 1] = {}, captureProgram = 0, captureIndex = 0;
    GLuint program = 0, storageProgram = 0;
};

void WholeFramesTest::CreateObjects(const Mode& mode) {
    picture = NewTexture(kSide, kSide);
    const GLuint source = NewFramebuffer(picture);
    Clear(kRed);
    // Zero is the window, which takes the place of the framebuffer for the late modes.
    GLuint target = 0;
    if (!mode.hasLateWindow) {
        target = BindNewFramebuffer();
        Attach(GL_COLOR_ATTACHMENT0, GL_RGBA8, kWidth, kHeight, mode.samples);
        Attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, kWidth, kHeight, mode.samples);
    }
    // Drawing and reading are split, so that copies from the picture and draws to the frame don't
    // change framebuffers.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, target);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
    glEnable(GL_DEPTH_TEST);
    glViewport(0, 0, 8, 8);  // the passes take whole bins all the same

    for (const Texture& texture : kTextures) {
        const GLuint unit = GLuint(&texture - kTextures);
        // Each texture stays bound on its unit. The draws sample it there, and the updates find it
        // by making the unit active.
        glActiveTexture(GL_TEXTURE0 + unit);
        names[unit] = NewEmptyTexture(texture.target, GL_NEAREST_MIPMAP_NEAREST);
        if (!texture.isImmutable) {
            DefineLevels();
        } else if (texture.IsLayered()) {
            glTexStorage3D(texture.target, kLevels, texture.format, kSide, kSide, kLayers);
        } else {
            glTexStorage2D(texture.target, kLevels, texture.format, kSide, kSide);
        }
    }
    // This has to come before the index buffer, whose binding belongs to the vertex array.
    // Indirect draws in OpenGL ES also need a vertex array that isn't zero.
    glBindVertexArray(Gen(glGenVertexArrays));
    NewBuffer(GL_COPY_READ_BUFFER, kBytes, nullptr);
    for (GLuint& capture : captures) capture = NewBuffer(GL_ARRAY_BUFFER, std::vector<float>(32));
    ReadVertices(1, captures[0]);
    // Each buffer stays bound to its target, where the updates expect it. The vertex buffer is
    // created after the captures, so it is the one left on GL_ARRAY_BUFFER.
    for (const Buffer& buffer : kBuffers) {
        std::vector<uint8_t> data(kBytes);
        std::memcpy(data.data(), buffer.words, sizeof buffer.words);
        const GLuint name = NewBuffer(buffer.target, data);
        if (buffer.target == GL_ARRAY_BUFFER) ReadVertices(0, name);
        // The shaders read these two through the indexed binding, the updates write through the
        // general one, and this call sets both.
        if (buffer.target == GL_UNIFORM_BUFFER || buffer.target == GL_SHADER_STORAGE_BUFFER)
            glBindBufferBase(buffer.target, 0, name);
        if (buffer.target != GL_TEXTURE_BUFFER) continue;
        glActiveTexture(GL_TEXTURE0 + GLuint(std::size(kTextures)));
        BindNewTexture(GL_TEXTURE_BUFFER);
        glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA8, name);
    }

    program = BuildProgram(kVertexShader, kFragmentShader);
    // A separate program, so that draws depend on the storage buffer only while its own updates
    // are tested.
    storageProgram = BuildProgram(kVertexShader,
                                  "layout(std430, binding = 0) readonly buffer Block { vec4 b; };"
                                  "in vec4 passed; out vec4 color; void main() { color = passed + b; }");
    captureProgram = glCreateProgram();
    glAttachShader(captureProgram,
                   CompileShader(GL_VERTEX_SHADER, "out vec4 v; void main() { gl_Position = v = vec4(1); }"));
    glAttachShader(captureProgram, CompileShader(GL_FRAGMENT_SHADER, "void main() {}"));
    const char* varying = "v";
    // The varyings take effect when the program is linked, so they have to be named before that.
    glTransformFeedbackVaryings(captureProgram, 1, &varying, GL_INTERLEAVED_ATTRIBS);
    glLinkProgram(captureProgram);
}

// Makes four draws with an update between each two, then hands over the frame. Nothing in here may
// wait for the GPU, which can still have the whole frame before to do.
void WholeFramesTest::DrawFrame(const Mode& mode, const Update& update) {
    Gates gates;
    if (mode.hasLateWindow) gates.AddWindowBuffer(kWindow);
    const auto draw = [&] {
        // The prefix is the name of the storage entry in kBuffers, so a new name there needs a
        // change here.
        glUseProgram(update.name.starts_with("storage") ? storageProgram : program);
        glDrawElementsIndirect(GL_TRIANGLES, GL_UNSIGNED_INT, nullptr);
    };
    // Clearing everything first means that the pass needs nothing of the old contents.
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    draw();
    for (unsigned i = 0; i < kUpdates; ++i) {
        update.run();
        draw();
    }
    // Opened only after the last draw, so the whole frame is recorded while the gate is shut.
    gates.Open();
    // Only now does the GPU get to the earlier frame, so during the draws above it was one behind.
    pvntest::Run();  // the frame before
    if (mode.hasLateWindow) {
        Swap();
    } else {
        // A flush submits without waiting. A finish would hang while the GPU runs on request.
        glFlush();
    }
}

TEST_F(WholeFramesTest, UpdatesBetweenDrawsAddNoPass) {
    for (const Buffer& buffer : kBuffers) AddBufferUpdates(buffer);
    for (const Texture& texture : kTextures) AddTextureUpdates(texture);
    updates.push_back({"captured vertices", 0, [this] { Capture(); }});
    // Each has to equal a name put together above, since the result of the search is used
    // unchecked.
    constexpr const char* kMixed[] = {"vertices, part", "uniforms, part", "2D, part", "cube, mipmaps",
                                      "3D, layer"};
    // The two buffer updates count no copies and the three texture updates one each, which makes
    // 3.
    updates.push_back({"several of these", 3, [this, &kMixed] {
                           for (const char* name : kMixed)
                               std::ranges::find(updates, name, &Update::name)->run();
                       }});
    constexpr Mode kModes[] = {
        {.name = "a GPU on time", .isBehind = false},
        {.name = "a GPU that is a frame behind"},
        {.name = "4 samples", .samples = 4},
        {.name = "a late window", .hasLateWindow = true},
        {.name = "another context", .isShared = true},
        {.name = "a late window and another context", .hasLateWindow = true, .isShared = true},
    };
    for (const Mode& mode : kModes) {
        Restart(SetupFor({"", {{"forcedRenderMode", kHwVizBinning}}},
                         {.width = kWidth, .height = kHeight, .window = mode.hasLateWindow}));
        CreateObjects(mode);
        if (mode.isShared) {
            // It has filled a buffer, which stays bound there.
            const GLuint vertices = GLuint(Integer(GL_ARRAY_BUFFER_BINDING));
            MakeCurrent(NewContext(context));
            glBindBuffer(GL_ARRAY_BUFFER, vertices);
            glBufferSubData(GL_ARRAY_BUFFER, 0, kPart, std::vector<uint8_t>(kPart).data());
            // The other context is done with its work before the measured frames begin.
            glFinish();
            MakeCurrent(context, surface);
        }
        for (const Update& update : updates) {
            SCOPED_TRACE(testing::Message() << update.name << ", with " << mode.name);
            // Whoever waited for the GPU now would do so for ever.
            if (mode.isBehind) pvntest::SetPace(pvntest::Pace::OnRequest);
            // Three frames go first, and their traffic is dropped, so that only the fourth is
            // judged.
            for (int i = 0; i < 3; ++i) DrawFrame(mode, update);
            pvntest::TakeTraffic();
            DrawFrame(mode, update);
            const pvntest::Traffic traffic = pvntest::TakeTraffic();
            // A second pass over the same target would have to load what the first one stored.
            EXPECT_EQ(traffic.loaded, 0u);
            // Beside another context "2D, part" may take 1 + 3 x 1 = 4 submissions and the mixed
            // update 1 + 3 x 3 = 10. Without one the limit is 1.
            EXPECT_LE(traffic.submissions, 1 + (mode.isShared ? kUpdates * update.copies : 0));
            // The pace has to change before the finish, which would otherwise wait for a GPU that
            // nobody asks to run.
            pvntest::SetPace(pvntest::Pace::AtOnce);
            glFinish();
        }
    }
}

}  // namespace
