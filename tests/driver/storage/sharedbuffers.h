/*
 * Extends the random picture tests by operations on buffers: a context defines one, writes a
 * quarter of it, draws with a quarter, or maps the whole to read it. Each operation calls
 * JoinUsers, and Await if there is content already, then settles its random choices, the story and
 * the expected colours, and only then passes the GL calls on to be run for that context. A quarter
 * is expected to have one colour, but shaders write just its first few words, so only those are
 * compared. Programs are built on first use and kept with the context.
 */
#pragma once

#include "tests/driver/storage/sharedpictures.h"

// Buffers that contexts share: updated among draws, and written by shaders.
class SharedBuffersTest : public SharedPicturesTest {
protected:
    using SharedPicturesTest::Define;
    using SharedPicturesTest::Read;
    using SharedPicturesTest::Write;

    // The name is 0 until the first Define has run, and stays the same when the buffer is defined
    // again with another size.
    struct Buffer : Object {
        Content content;
        GLuint name = 0;
        int size = 0;  // in words

        // The index of a quarter's first word; a negative quarter means the whole buffer. With 64
        // words quarter 3 starts at word 48.
        int First(int quarter) const { return quarter < 0 ? 0 : quarter * size / 4; }
    };
    // Of a quarter. The others are filled, too, but only by the CPU.
    static constexpr int kWordsLookedAt = 4;

    // A single work group has four invocations, and each writes one word. If `first` is 48, these
    // are the words 48 to 51, since std430 packs an array of uint tightly.
    static GLuint WordStorer(Context& own) {
        GLuint& program = own.programs["word storer"];
        return program ? program : program = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 4) in;
            layout(std430, binding = 0) writeonly buffer Words { uint words[]; };
            layout(location = 0) uniform uint first;
            layout(location = 1) uniform uint word;
            void main() { words[first + gl_LocalInvocationID.x] = word; })"}});
    }
    // Writes one uint for each point that is drawn. It can't be linked in one go with its shaders,
    // as the captured outputs have to be named before linking. The fragment shader is there only
    // to make the program complete.
    static GLuint Feeder(Context& own) {
        GLuint& program = own.programs["feeder"];
        if (program) return program;
        program = glCreateProgram();
        glAttachShader(program, CompileShader(GL_VERTEX_SHADER, R"(
            layout(location = 1) uniform uint word;
            flat out uint fed;
            void main() {
                fed = word;
                gl_Position = vec4(0);
            })"));
        glAttachShader(program, CompileShader(GL_FRAGMENT_SHADER, "void main() {}"));
        const char* name = "fed";
        glTransformFeedbackVaryings(program, 1, &name, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(program);
        return program;
    }
    // The colour has a fixed location because Draw sets up attribute 1 for it.
    static GLuint AttributeReader(Context& own) {
        GLuint& program = own.programs["attribute reader"];
        return program ? program
                       : program = BuildProgram(R"(
            in vec4 position;
            layout(location = 1) in vec4 color;
            out vec4 shown;
            void main() {
                shown = color;
                gl_Position = position;
            })",
                                                "in vec4 shown; out vec4 o; void main() { o = shown; }");
    }
    // The lowest byte of the word becomes red, as in the word that Write makes from a colour.
    static GLuint StorageReader(Context& own) {
        GLuint& program = own.programs["storage reader"];
        return program ? program : program = BuildProgram(kQuadVertexShader, R"(
            layout(std430, binding = 0) readonly buffer Words { uint words[]; };
            layout(location = 0) uniform int first;
            out vec4 o;
            void main() { o = unpackUnorm4x8(words[first]); })");
    }

    void Define(int who, Buffer& buffer) {
        JoinUsers(buffer, nullptr);
        // A buffer that has no name yet has no content to wait for.
        if (buffer.name != 0) Await(who, buffer.content);
        // The GPU copies what is large, and the CPU the rest.
        buffer.size = OneIn(2) ? 1 << 15 : 1 << Between(6, 12);
        const Rgba color = AnyColor();
        // The -1 stands for all quarters, since the new contents replace everything.
        NoteWrite(who, buffer.content, -1, color);
        Tell(who, buffer) << "defines it, " << buffer.size << " words, " << color;
        Run(who, buffer, nullptr, [&buffer, color] {
            if (buffer.name == 0) buffer.name = Gen(glGenBuffers);
            const std::vector<Rgba> words(std::size_t(buffer.size), color);
            glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
            glBufferData(GL_COPY_WRITE_BUFFER, GLsizeiptr(words.size() * sizeof(Rgba)), words.data(),
                         GL_DYNAMIC_DRAW);
        });
    }

    // The order has to match the words in kBufferWays, which are looked up by the value. Count
    // only bounds the random choice.
    enum class BufferWay { Update, Map, Store, Feed, Copy, Count };
    static constexpr const char* kBufferWays[] = {"updates", "maps", "stores", "feeds back", "copies"};

    // Waits for the content of the whole buffer, although just one quarter changes. The choices
    // are made before Run and captured by value, so what is written is what was noted and told.
    void Write(int who, Buffer& buffer) {
        JoinUsers(buffer, nullptr);
        Await(who, buffer.content);
        const int quarter = Between(0, 3);
        const Rgba color = AnyColor();
        const auto way = BufferWay(Between(0, int(BufferWay::Count) - 1));
        NoteWrite(who, buffer.content, quarter, color);
        Tell(who, buffer) << kBufferWays[int(way)] << " quarter " << quarter << ", " << color;
        Run(who, buffer, nullptr, [&own = contexts[who], &buffer, way, quarter, color] {
            Write(own, buffer, way, buffer.First(quarter), color);
        });
    }
    static void Write(Context& own, const Buffer& buffer, BufferWay way, int first, Rgba color) {
        const std::vector<Rgba> words(std::size_t(buffer.size / 4), color);
        const GLintptr offset = first * GLintptr(sizeof(Rgba));
        const GLsizeiptr size = GLsizeiptr(words.size() * sizeof(Rgba));
        const GLuint word = std::bit_cast<GLuint>(color);
        switch (way) {
            case BufferWay::Update:
                glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
                return glBufferSubData(GL_COPY_WRITE_BUFFER, offset, size, words.data());
            case BufferWay::Map: {
                glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
                // Only the mapped quarter may lose its old contents, as the other three are still
                // expected to be there. The copy below fills all of the range, so nothing
                // undefined remains.
                void* mapped = glMapBufferRange(GL_COPY_WRITE_BUFFER, offset, size,
                                                GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT);
                if (mapped) std::memcpy(mapped, words.data(), std::size_t(size));
                // A mapping that failed isn't unmapped. A failed unmapping counts as an error,
                // too, since the contents are lost then.
                EXPECT_TRUE(mapped && glUnmapBuffer(GL_COPY_WRITE_BUFFER));
                return;
            }
            case BufferWay::Store:
                glUseProgram(WordStorer(own));
                glUniform1ui(0, GLuint(first));
                glUniform1ui(1, word);
                glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer.name);
                glDispatchCompute(1, 1, 1);
                // Shader writes aren't ordered with later uses by themselves. The next use may be
                // as an attribute, as storage, in a copy or by mapping, so all kinds are covered.
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                return glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, 0);
            case BufferWay::Feed:
                glUseProgram(Feeder(own));
                glUniform1ui(1, word);
                glBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, buffer.name, offset, size);
                glEnable(GL_RASTERIZER_DISCARD);
                glBeginTransformFeedback(GL_POINTS);
                // Four points with one word each make 16 bytes, which fit even the smallest
                // quarter of 64 bytes. Nothing needs to be rasterised for that.
                glDrawArrays(GL_POINTS, 0, kWordsLookedAt);
                glEndTransformFeedback();
                glDisable(GL_RASTERIZER_DISCARD);
                return glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);
            // Copies from a temporary buffer. It may be deleted right after the call, since GL
            // keeps its memory until the copy is done.
            default: {
                const GLuint source = ::NewBuffer(GL_COPY_READ_BUFFER, words);
                glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
                glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, offset, size);
                return glDeleteBuffers(1, &source);
            }
        }
    }

    void Draw(int who, Buffer& buffer) {
        JoinUsers(buffer, nullptr);
        Await(who, buffer.content);
        // The look connects the quarter's expected content with a pixel of the context's own
        // picture, and the draw below covers just that pixel.
        const int quarter = Between(0, 3), pixel = AddLook(who, buffer, buffer.content.quarters[quarter]);
        const bool isAttribute = OneIn(2);
        Tell(who, buffer) << "draws with quarter " << quarter << (isAttribute ? " as an attribute" : "");
        Run(who, buffer, nullptr,
            [&own = contexts[who], &buffer, first = buffer.First(quarter), pixel, isAttribute] {
                glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
                glViewport(pixel, 0, 1, 1);
                if (!isAttribute) {
                    glUseProgram(StorageReader(own));
                    glUniform1i(0, first);
                    glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, buffer.name);
                    DrawQuad();
                    return glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, 0);
                }
                glUseProgram(AttributeReader(own));
                glBindBuffer(GL_ARRAY_BUFFER, buffer.name);
                // Each vertex takes the next word from the start of the quarter. These all have
                // the same colour, so interpolating between them doesn't change it.
                glVertexAttribPointer(1, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0,
                                      reinterpret_cast<const void*>(std::uintptr_t(first) * sizeof(Rgba)));
                // The attribute keeps the buffer that was bound when its pointer was set, so this
                // doesn't take it away.
                glBindBuffer(GL_ARRAY_BUFFER, 0);
                glEnableVertexAttribArray(1);
                DrawQuad();
                // Otherwise later draws in this context would go on fetching from this buffer.
                glDisableVertexAttribArray(1);
            });
    }
    void Read(int who, Buffer& buffer) {
        JoinUsers(buffer, nullptr);
        Await(who, buffer.content);
        Tell(who, buffer) << "maps it to read";
        contexts[who].worker->Do([&] {
            glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
            const std::vector<Rgba> words = ReadBuffer<Rgba>(GL_COPY_WRITE_BUFFER, std::size_t(buffer.size));
            // Compares only the start of each quarter, with the last colour noted for it. Behind
            // that, a quarter written by a shader still has older words.
            for (int i = 0; i < 4; ++i) {
                for (int word = 0; word < kWordsLookedAt; ++word) {
                    EXPECT_EQ(words[std::size_t(buffer.First(i) + word)], buffer.content.quarters[i]->back())
                        << "quarter " << i << buffer.story.str();
                }
            }
        });
    }
};
