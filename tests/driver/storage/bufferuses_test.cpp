/*
 * Plays random sequences of GL commands on a few buffers and repeats them on arrays of the CPU, so
 * that a command which sees older or newer bytes than it should shows up as a difference.
 * CreateObjects builds programs, buffers and the picture. AnyStep then picks a reader, which turns
 * buffer words into pixels, or a writer, and Verify compares the picture and the buffers with the
 * arrays. The arrays must change in the order of the GL calls, or the comparison means nothing.
 * The later tests play fixed scenes instead and look at pixels, at submissions and loaded bytes,
 * or at the memory that the driver holds.
 */
#include <numeric>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/randomseed.h"
#include "tests/harness/renderways.h"

namespace {

// All that reads or writes a buffer in GL, in random order and at overlapping places of few buffers. Each
// reader shows its words as pixels. The same is done on plain arrays.
class BufferUsesTest : public StorageTest {
protected:
    static constexpr int kSide = 64, kMostWords = 16, kBlockWords = 256;

    using Words = std::vector<uint32_t>;
    // words is what the buffer must contain after the commands so far, whether or not the GPU has
    // run them. mapped is set for the buffer with a lasting mapping; Write takes it as a sign that
    // the buffer can't be mapped again.
    struct Buffer {
        GLuint name;
        Words words;
        const uint32_t* mapped = nullptr;  // all the time
    };
    // Words [first, first + count) of a buffer.
    struct Run {
        // Refers to an entry of buffers, so a run changes the expected words directly and mustn't
        // outlive that entry. first and count are words, GL's offsets are bytes: first 64 is
        // offset 256.
        Buffer& buffer;
        int first, count;

        uint32_t* Words() const { return &buffer.words[first]; }
        GLintptr Offset() const { return first * 4; }
        GLsizeiptr Size() const { return count * 4; }
    };

    int Below(int limit) { return Between(0, limit - 1); }
    uint32_t AnyWord() { return uint32_t(random()) * 2; }
    Buffer& AnyBuffer() { return buffers[Below(int(buffers.size()))]; }
    // What a reader gets.
    uint32_t Read(Buffer& buffer, int word) {
        latest = {&buffer, word};
        return buffer.words[word];
    }
    // Mostly near the start, where the runs meet.
    Run AnyRun(int most, int alignment = 1) {
        Buffer& buffer = AnyBuffer();
        const int count = Between(1, most);
        // Three of four runs start within the first 512 words, the others may lie anywhere up to
        // the buffer's end. Runs have at most 512 words and the smallest buffer has 4096, so they
        // fit. An alignment of 64 words allows the starts 0, 64 and so on up to 512, whose byte
        // offsets are multiples of 256.
        const int room = Below(4) ? 512 : int(buffer.words.size()) - count;
        return {buffer, Below(room / alignment + 1) * alignment, count};
    }
    // Pixels side by side, in the order of the target's memory.
    int AnyPixels(int count) { return Below(kSide) * kSide + Below(kSide - count + 1); }

    void CreateObjects() {
        // Places a point at the centre of a pixel: number 65 is column 1 and row 1, so both
        // coordinates become 1.5 / 32 - 1. The colour shader below splits the word into four bytes
        // and reading the picture puts them together again, so a pixel holds the word unchanged.
        const std::string show =
            "uniform ivec4 place; flat out uint shown; void Show(int pixel, uint word) { shown = word;"
            "gl_Position = vec4((vec2(pixel % 64, pixel / 64) + 0.5) / 32.0 - 1.0, 0, 1); gl_PointSize = "
            "1.0;}";
        const std::string color =
            "flat in uint shown; out vec4 color; void main() { color = unpackUnorm4x8(shown); }";
        const auto fetching = [&](const std::string& source, const std::string& expression) {
            return BuildProgram(show + "void main() { Show(place.x, 0u); }",
                                "uniform ivec4 place; out vec4 color;" + source +
                                    "void main() { color = unpackUnorm4x8(" + expression + "); }");
        };
        // In std140 an array of uints would take 16 bytes for each, so the words are packed in
        // uvec4: word i is words[i / 4][i % 4]. The fixed words[5].z is word 5 * 4 + 2 = 22, which
        // ReadByShader includes in its expected value.
        const std::string block = "layout(std140, binding = 0) uniform Block { uvec4 words[64]; };";
        // place has the first pixel, the first vertex and the number of vertices. Vertex 101 of
        // instance 2, with first 100 and 3 vertices, goes to pixel + 101 - 100 + 2 * 3 = pixel +
        // 7.
        arrays = BuildProgram(show +
                                  "layout(location = 0) in uint a; layout(location = 1) in uint b;"
                                  "void main() { Show(place.x + gl_VertexID - place.y + gl_InstanceID *"
                                  "place.z, a ^ b); }",
                              color);
        numbers =
            BuildProgram(show + "void main() { Show(place.x + gl_InstanceID, uint(gl_VertexID)); }", color);
        blocks[0] = BuildProgram(
            show + block + "void main() { Show(place.x, words[place.y / 4][place.y % 4] ^ words[5].z); }",
            color);
        blocks[1] = fetching(block, "words[place.y / 4][place.y % 4] ^ words[5].z");
        storage =
            fetching("layout(std430, binding = 0) readonly buffer Data { uint words[]; };", "words[place.y]");
        texels = fetching("uniform highp usamplerBuffer source;", "texelFetch(source, place.y).x");
        counters = fetching("layout(binding = 0, offset = 0) uniform atomic_uint counter;",
                            "atomicCounter(counter)");
        const GLuint vertex =
            CompileShader(GL_VERTEX_SHADER,
                          "uniform ivec4 place; flat out uint word;"
                          "void main() { word = uint(place.x + gl_VertexID); gl_Position = vec4(0); }");
        const GLuint fragment = CompileShader(GL_FRAGMENT_SHADER, "void main() {}");
        // Built by hand, since the captured varying has to be named before the program is linked.
        capturing = glCreateProgram();
        glAttachShader(capturing, vertex);
        glAttachShader(capturing, fragment);
        const char* captured = "word";
        glTransformFeedbackVaryings(capturing, 1, &captured, GL_INTERLEAVED_ATTRIBS);
        glLinkProgram(capturing);
        storing =
            BuildProgram({{GL_COMPUTE_SHADER,
                           "layout(local_size_x = 1) in; uniform ivec4 place;"
                           "layout(std430, binding = 0) buffer Data { uint words[]; }; void main() {"
                           "int i = int(gl_WorkGroupID.x); words[place.y + i] = uint(place.x + i); }"}});
        // latest points into buffers, so it is reset before the entries go.
        latest = {};
        buffers.clear();
        for (const int size : {4096, 65536}) {
            Words words(size);
            for (uint32_t& word : words) word = AnyWord();
            buffers.push_back({::NewBuffer(GL_COPY_WRITE_BUFFER, words, GL_DYNAMIC_DRAW), words});
        }
        glBindBuffer(GL_COPY_WRITE_BUFFER, Gen(glGenBuffers));
        // The third buffer has an immutable store and stays mapped for reading.
        // GL_DYNAMIC_STORAGE_BIT_EXT lets glBufferSubData change it, which is the way Write takes
        // for it. It has to come last: Respecify picks from the first two, whose stores can be
        // replaced.
        constexpr GLbitfield kAccess = GL_MAP_READ_BIT | GL_MAP_PERSISTENT_BIT_EXT | GL_MAP_COHERENT_BIT_EXT;
        const Words words(buffers[0].words);
        glBufferStorageEXT(GL_COPY_WRITE_BUFFER, GLsizeiptr(words.size() * 4), words.data(),
                           kAccess | GL_DYNAMIC_STORAGE_BIT_EXT);
        const void* mapped = glMapBufferRange(GL_COPY_WRITE_BUFFER, 0, GLsizeiptr(words.size() * 4), kAccess);
        buffers.push_back(
            {GLuint(Integer(GL_COPY_WRITE_BUFFER_BINDING)), words, static_cast<const uint32_t*>(mapped)});
        std::vector<uint16_t> indices;
        for (uint16_t i = 0; i < kMostWords; ++i) indices.push_back(i);
        indexBuffer = ::NewBuffer(GL_COPY_WRITE_BUFFER, indices);
        texture = NewTexture(kSide, kSide);
        Prepare(context);
        Clear(kTransparent);
        pixels.assign(kSide * kSide, 0);
    }

    void Prepare(EGLContext next) {
        MakeCurrent(next, surface);
        // Vertex arrays and framebuffers aren't shared between contexts, so each context gets its
        // own. The texture is shared, and both draw into it.
        glBindVertexArray(Gen(glGenVertexArrays));
        glBindTexture(GL_TEXTURE_2D, texture);
        NewFramebuffer(texture);
        glViewport(0, 0, kSide, kSide);
        // Keeps the context that was current before as the first one. After a restart that entry
        // is stale, but SwitchContexts doesn't run until a second Prepare has replaced it.
        contexts = {contexts[1], next};
    }
    // The other context's commands wait for those of this one, but the CPU doesn't.
    void SwitchContexts() {
        // The swap changes just the array. The fence still belongs to the old context, which stays
        // current until MakeCurrent, and the flush must come before that: otherwise the other
        // context could wait for a fence that was never submitted.
        std::swap(contexts[0], contexts[1]);
        const GLsync done = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
        glFlush();
        MakeCurrent(contexts[1], surface);
        glWaitSync(done, 0, GL_TIMEOUT_IGNORED);
        glDeleteSync(done);
        // Changes made in another context are sure to be seen once the object is bound again, so
        // the texture is bound and attached anew. Buffers need nothing here because the readers
        // and writers bind theirs on each use.
        glBindTexture(GL_TEXTURE_2D, texture);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    }

    static void Use(GLuint program, std::array<int, 4> place) {
        glUseProgram(program);
        glUniform4iv(glGetUniformLocation(program, "place"), 1, place.data());
    }
    void ShowOne(GLuint program, int index, uint32_t word) {
        const int pixel = AnyPixels(1);
        Use(program, {pixel, index});
        glDrawArrays(GL_POINTS, 0, 1);
        pixels[pixel] = word;
    }

    // --- Readers

    void DrawArrays() {
        // A stride is in words, and 0 repeats one word. With first 10, stride 2 and divisor 3,
        // instance 4 reads word 10 + (4 / 3) * 2 = 12, since the division drops the rest. Divisor
        // 0 steps by vertex instead.
        struct Input {
            Run run;
            int stride, divisor;
            int WordOf(int vertex, int instance) const {
                return run.first + (divisor ? instance / divisor : vertex) * stride;
            }
        };
        const int vertices = Between(1, 4), instances = Between(1, 4), first = Below(3) ? Below(200) : 0;
        const auto input = [&]() -> Input { return {AnyRun(1), Below(4), Below(2) ? Between(1, 3) : 0}; };
        const Input inputs[] = {input(), input()};
        for (GLuint i = 0; i < 2; ++i) {
            const auto& [run, stride, divisor] = inputs[i];
            if (inputs[i].WordOf(first + vertices - 1, instances - 1) >= int(run.buffer.words.size())) return;
            // Splits the offset between format and binding, which GL adds up: word 10 with
            // relative 3 is 12 + 28 = 40 bytes. The minimum keeps the binding's part from going
            // below 0.
            const GLuint relative = std::min(run.first, Below(8));
            glVertexAttribIFormat(i, 1, GL_UNSIGNED_INT, relative * 4);
            glBindVertexBuffer(i, run.buffer.name, run.Offset() - relative * 4, stride * 4);
            glVertexBindingDivisor(i, divisor);
            glEnableVertexAttribArray(i);
        }
        const int pixel = AnyPixels(vertices * instances);
        Use(arrays, {pixel, first, vertices});
        if (Below(3)) {
            glDrawArraysInstanced(GL_POINTS, first, vertices, instances);
        } else if (Below(2)) {
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indexBuffer);
            glDrawElementsInstancedBaseVertex(GL_POINTS, vertices, GL_UNSIGNED_SHORT, nullptr, instances,
                                              first);
        } else {
            // By indices that have just been written.
            Run run = AnyRun(1);
            run.count = vertices;
            run.first = std::min(run.first, int(run.buffer.words.size()) - vertices);
            const int least = Below(300);
            Words indices(vertices);
            // Filled from the back: 3 vertices and least 50 give 52, 51, 50. The base vertex first
            // - least turns them into first + 2, first + 1 and first, so the same vertices are
            // drawn in another order and their pixels stay where they were.
            std::iota(indices.rbegin(), indices.rend(), uint32_t(least));
            Write(run, indices.data(), Below(4));
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, run.buffer.name);
            glDrawElementsInstancedBaseVertex(GL_POINTS, vertices, GL_UNSIGNED_INT,
                                              reinterpret_cast<void*>(run.Offset()), instances,
                                              first - least);
        }
        // Follows the shader's numbering. It comes after the index write above, because that may
        // have changed the very words that the vertices read.
        for (int i = 0; i < vertices * instances; ++i) {
            const int vertex = first + i % vertices, instance = i / vertices;
            pixels[pixel + i] = Read(inputs[0].run.buffer, inputs[0].WordOf(vertex, instance)) ^
                                Read(inputs[1].run.buffer, inputs[1].WordOf(vertex, instance));
        }
        // Other draws use vertex numbers as large as 32 bits allow. Left enabled, the attributes
        // would be fetched far outside their buffers.
        glDisableVertexAttribArray(0);
        glDisableVertexAttribArray(1);
    }

    // The last index is seen.
    void DrawByIndices() {
        const Run run = AnyRun(kMostWords);
        const int pixel = AnyPixels(1);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, run.buffer.name);
        Use(numbers, {pixel});
        glDrawElements(GL_POINTS, run.count, GL_UNSIGNED_INT, reinterpret_cast<void*>(run.Offset()));
        pixels[pixel] = Read(run.buffer, run.first + run.count - 1);
    }

    // The first vertex is seen.
    void DrawByArguments() {
        const Run run = AnyRun(1);
        if (run.first + 4 > int(run.buffer.words.size())) return;
        const uint32_t arguments[] = {1, 1, AnyWord(), 0};
        Write({run.buffer, run.first, 4}, arguments, Below(4));
        const int pixel = AnyPixels(1);
        glBindBuffer(GL_DRAW_INDIRECT_BUFFER, run.buffer.name);
        Use(numbers, {pixel});
        glDrawArraysIndirect(GL_POINTS, reinterpret_cast<void*>(run.Offset()));
        pixels[pixel] = Read(run.buffer, run.first + 2);
    }

    // Shows one word of a block of 256, by way: from a uniform block in the vertex or the fragment
    // shader, a storage block, a buffer texture, or else an atomic counter. The start is a
    // multiple of 64 words because most of these bindings demand aligned offsets, and a block that
    // doesn't fit is skipped.
    void ReadByShader(int way) {
        const Run run = AnyRun(1, 64);
        Buffer& buffer = run.buffer;
        const int first = run.first;
        const int index = Below(kBlockWords);
        if (first + kBlockWords > int(buffer.words.size())) return;
        switch (way) {
            case 0:
            case 1:
                // Either a range or the whole buffer is bound. index counts from the run's start
                // in the first case and from the buffer's in the second, and so does the fixed
                // word 22.
                if (Below(2)) {
                    glBindBufferRange(GL_UNIFORM_BUFFER, 0, buffer.name, run.Offset(), kBlockWords * 4);
                    return ShowOne(blocks[way], index, run.Words()[22] ^ Read(buffer, first + index));
                }
                glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer.name);
                return ShowOne(blocks[way], index, buffer.words[22] ^ Read(buffer, index));
            case 2:
                glBindBufferRange(GL_SHADER_STORAGE_BUFFER, 0, buffer.name, run.Offset(), kBlockWords * 4);
                return ShowOne(storage, index, Read(buffer, first + index));
            case 3:
                glTexBufferRange(GL_TEXTURE_BUFFER, GL_R32UI, buffer.name, run.Offset(), kBlockWords * 4);
                return ShowOne(texels, index, Read(buffer, first + index));
            default:
                glBindBufferRange(GL_ATOMIC_COUNTER_BUFFER, 0, buffer.name, run.Offset() + index * 4, 4);
                ShowOne(counters, 0, Read(buffer, first + index));
                return glMemoryBarrier(GL_ALL_BARRIER_BITS);  // the GPU takes it for a change
        }
    }

    void Unpack() {
        const Run run = AnyRun(kMostWords);
        const int pixel = AnyPixels(run.count);
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, run.buffer.name);
        glTexSubImage2D(GL_TEXTURE_2D, 0, pixel % kSide, pixel / kSide, run.count, 1, GL_RGBA,
                        GL_UNSIGNED_BYTE, reinterpret_cast<void*>(run.Offset()));
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
        std::copy_n(run.Words(), run.count, &pixels[pixel]);
    }

    // --- Writers

    void Write(const Run& run, const uint32_t* words, int way) {
        // The expected words are updated first. Then way 0 means glBufferSubData, and 1 to 3 mean
        // a mapping with accesses[way - 1]. The source mustn't be the expected words of the run
        // themselves, so Respecify hands over a copy.
        std::copy_n(words, run.count, run.Words());
        glBindBuffer(GL_COPY_WRITE_BUFFER, run.buffer.name);
        if (way == 0 || run.buffer.mapped)
            return glBufferSubData(GL_COPY_WRITE_BUFFER, run.Offset(), run.Size(), words);
        const GLbitfield accesses[] = {GL_MAP_INVALIDATE_RANGE_BIT, 0,
                                       GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT};
        void* mapped = glMapBufferRange(GL_COPY_WRITE_BUFFER, run.Offset(), run.Size(),
                                        GL_MAP_WRITE_BIT | accesses[way - 1]);
        ASSERT_TRUE(mapped);
        std::memcpy(mapped, words, size_t(run.Size()));
        if (way == 3) {
            // Flushes the end before the start. 8 words with part 12 are flushed as bytes 12 to
            // 31, then 0 to 11; part 0 makes the second flush empty.
            const GLintptr part = Below(run.count) * 4;
            glFlushMappedBufferRange(GL_COPY_WRITE_BUFFER, part, run.Size() - part);
            glFlushMappedBufferRange(GL_COPY_WRITE_BUFFER, 0, part);
        }
        EXPECT_TRUE(glUnmapBuffer(GL_COPY_WRITE_BUFFER));
    }
    // latest is null until a reader has noted a word, and until then a random run is used. Later
    // two of three writes hit that one word, while the draw that read it may still be unfinished.
    void Write() {
        // Mostly what a draw has just read.
        const Run run = latest.first && Below(3) ? Run{*latest.first, latest.second, 1}
                                                 : AnyRun(Below(4) ? kMostWords : 512);
        Words words(run.count);
        for (uint32_t& word : words) word = AnyWord();
        Write(run, words.data(), Below(4));
    }
    void Respecify() {
        Buffer& buffer = buffers[Below(2)];
        for (uint32_t& word : buffer.words) word = AnyWord();
        glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
        const GLsizeiptr size = GLsizeiptr(buffer.words.size() * 4);
        const bool late = Below(2);
        glBufferData(GL_COPY_WRITE_BUFFER, size, late ? nullptr : buffer.words.data(), GL_DYNAMIC_DRAW);
        if (late) Write({buffer, 0, int(buffer.words.size())}, Words(buffer.words).data(), Below(4));
    }
    void Copy() {
        const Run from = AnyRun(kMostWords), to = AnyRun(1);
        const int end = to.first + from.count;
        if (end > int(to.buffer.words.size())) return;
        // GL refuses a copy between overlapping ranges of one buffer. Words 10 to 17 copied to 15
        // would end before 23: 10 < 23 and 15 < 18, so this copy is skipped.
        if (&from.buffer == &to.buffer && from.first < end && to.first < from.first + from.count) return;
        glBindBuffer(GL_COPY_READ_BUFFER, from.buffer.name);
        glBindBuffer(GL_COPY_WRITE_BUFFER, to.buffer.name);
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, from.Offset(), to.Offset(),
                            from.Size());
        std::copy_n(from.Words(), from.count, to.Words());
    }
    void Pack() {
        const Run run = AnyRun(kMostWords);
        const int pixel = AnyPixels(run.count);
        glBindBuffer(GL_PIXEL_PACK_BUFFER, run.buffer.name);
        glReadPixels(pixel % kSide, pixel / kSide, run.count, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                     reinterpret_cast<void*>(run.Offset()));
        glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
        std::copy_n(&pixels[pixel], run.count, run.Words());
    }
    void WriteByShader(bool capture) {
        const Run run = AnyRun(kMostWords, capture ? 1 : 64);
        // Stays below 2^30, so that seed + i can't overflow. By either shader word i of the run
        // becomes seed + i, which the loop at the end repeats for the expected words.
        const int seed = Below(1 << 30);
        if (capture) {
            glBindBufferRange(GL_TRANSFORM_FEEDBACK_BUFFER, 0, run.buffer.name, run.Offset(), run.Size());
            Use(capturing, {seed});
            glEnable(GL_RASTERIZER_DISCARD);
            glBeginTransformFeedback(GL_POINTS);
            glDrawArrays(GL_POINTS, 0, run.count);
            glEndTransformFeedback();
            glDisable(GL_RASTERIZER_DISCARD);
            glBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);
        } else {
            glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, run.buffer.name);
            Use(storing, {seed, run.first});
            glDispatchCompute(GLuint(run.count), 1, 1);
            glMemoryBarrier(GL_ALL_BARRIER_BITS);
        }
        for (int i = 0; i < run.count; ++i) run.Words()[i] = uint32_t(seed + i);
    }

    // --- The whole

    void Draw(int reader) {
        // Numbers 0 and 1 both draw arrays, 2 and 3 take indices and arguments from a buffer, and
        // 4 to 8 become ways 0 to 4 of ReadByShader. kReaders has to match.
        if (reader < 2) return DrawArrays();
        if (reader == 2) return DrawByIndices();
        if (reader == 3) return DrawByArguments();
        ReadByShader(reader - 4);
    }
    // One kind of reader at a time, so that none hides what another fails to tell the driver.
    void AnyStep() {
        // Of 100 steps about 50 draw, 30 write, 8 do the rarer things and 12 choose another reader
        // and flush. One draw in ten takes a random reader. Step 86 writes by the storage shader,
        // 87 by transform feedback.
        const int step = Below(100);
        if (step < 50) return Draw(Below(10) ? reader : Below(kReaders));
        if (step < 80) return Write();
        if (step < 82) return Copy();
        if (step < 84) return Respecify();
        if (step < 85) return Unpack();
        if (step < 86) return Pack();
        if (step < 88) return WriteByShader(step % 2);
        reader = Below(kReaders);
        glFlush();
    }

    void Verify() {
        Words shown(pixels.size());
        glReadPixels(0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, shown.data());
        ASSERT_TRUE(Same(shown, pixels)) << " of the picture";
        for (const Buffer& buffer : buffers) {
            glBindBuffer(GL_COPY_READ_BUFFER, buffer.name);
            const size_t count = buffer.words.size();
            // The lasting mapping is read by the CPU directly, and nothing in that waits for the
            // GPU.
            glFinish();
            const Words found = buffer.mapped ? Words(buffer.mapped, buffer.mapped + count)
                                              : ReadBuffer<uint32_t>(GL_COPY_READ_BUFFER, count);
            ASSERT_TRUE(Same(found, buffer.words)) << " of buffer " << buffer.name;
        }
    }

    static constexpr int kReaders = 9;
    int reader = 0;
    std::pair<Buffer*, int> latest = {};  // the word that was read last
    std::vector<Buffer> buffers;
    Words pixels;
    std::array<EGLContext, 2> contexts = {};  // the second one is current
    GLuint texture = 0, indexBuffer = 0;
    GLuint arrays = 0, numbers = 0, blocks[2] = {}, storage = 0, texels = 0, counters = 0, capturing = 0,
           storing = 0;
};

TEST_F(BufferUsesTest, EachCommandReadsWhatWasWrittenBeforeIt) {
    const unsigned seed = RandomSeed();
    const std::map<std::string, int64_t> variants[] = {{}, {{"renderMode", kDirect}}, kWithoutRenames};
    for (const auto& settings : variants) {
        for (const auto pace : {pvntest::Pace::WhenWaitedFor, pvntest::Pace::AtOnce}) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", pace " << int(pace) << ", "
                                            << testing::PrintToString(settings));
            RestartWith(settings);
            random.seed(seed);
            pvntest::SetPace(pace);
            CreateObjects();
            for (int round = 0; round < 8; ++round) {
                // Rounds 0 to 3 run in one context. Then Prepare makes a second one current, which
                // shares the objects, and keeps the first to switch to. After that about one step
                // in 20 is a switch.
                if (round == 4) Prepare(NewContext(context));  // from now on they take turns
                for (int step = 0; step < 60; ++step)
                    round >= 4 && Below(20) == 0 ? SwitchContexts() : AnyStep();
                ASSERT_NO_FATAL_FAILURE(Verify()) << "round " << round;
                ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR));
            }
        }
    }
}

// Updates run in front of draws that read other bytes. So a draw has to find all of its vertices, in whatever
// way it names them.
TEST_F(BufferUsesTest, NoVertexOfADrawChangesBehindIt) {
    constexpr GLsizei kVertices = 1024;
    const auto draw = []<class Index>(const std::vector<Index>& indices, GLint base = 0) {
        constexpr GLenum kTypes[] = {0, GL_UNSIGNED_BYTE, GL_UNSIGNED_SHORT, 0, GL_UNSIGNED_INT};
        ::NewBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
        glDrawElementsBaseVertex(GL_POINTS, GLsizei(indices.size()), kTypes[sizeof(Index)], nullptr, base);
    };
    using U8 = std::vector<uint8_t>;
    using U16 = std::vector<uint16_t>;
    using U32 = std::vector<uint32_t>;
    struct Case {
        const char* name;
        std::vector<GLint> read;  // the first and the last vertex
        std::function<void()> draw;
    };
    // The vertices in read are indices plus base: 45 - 40 = 5 and 80 - 40 = 40. In 32 bits ~1u + 3
    // wraps to 1, while 1 + 3 is 4. At offset 1 the bytes 2, 1 and 4, 3 form 0x102 and 0x304, low
    // byte first. 0xFFFF restarts the primitive and is no vertex. With divisor 3, seven instances
    // read elements 0 to 2, whatever the 900.
    const Case cases[] = {{"in a row", {30, 39}, [] { glDrawArrays(GL_POINTS, 30, 10); }},
                          {"by bytes", {2, 255}, [&] { draw(U8{7, 255, 2}); }},
                          {"behind a base vertex", {103, 300}, [&] { draw(U16{200, 3}, 100); }},
                          {"before it", {5, 40}, [&] { draw(U16{45, 80}, -40); }},
                          {"on both sides of the last number", {1, 4}, [&] { draw(U32{1, ~1u}, 3); }},
                          {"around a restart",
                           {7, 9},
                           [&] {
                               glEnable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
                               draw(U16{9, 0xFFFF, 7});
                               glDisable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
                           }},
                          {"by indices at an odd place",
                           {0x102, 0x304},
                           [] {
                               ::NewBuffer(GL_ELEMENT_ARRAY_BUFFER, U8{0, 2, 1, 4, 3});
                               glDrawElements(GL_POINTS, 2, GL_UNSIGNED_SHORT, reinterpret_cast<void*>(1));
                           }},
                          {"by indices in the application's memory",
                           {11, 500},
                           [] {
                               glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
                               glDrawElements(GL_POINTS, 2, GL_UNSIGNED_SHORT, U16{500, 11}.data());
                           }},
                          {"by indices that the GPU writes",
                           {600, 700},
                           [] {
                               ::NewBuffer(GL_COPY_READ_BUFFER, U16{700, 600});
                               ::NewBuffer(GL_ELEMENT_ARRAY_BUFFER, U16{1, 2});
                               glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_ELEMENT_ARRAY_BUFFER, 0, 0, 4);
                               glDrawElements(GL_POINTS, 2, GL_UNSIGNED_SHORT, nullptr);
                           }},
                          {"for every third instance", {0, 2}, [] {
                               glVertexAttribDivisor(0, 3);
                               glDrawArraysInstanced(GL_POINTS, 900, 1, 7);
                               glVertexAttribDivisor(0, 0);
                           }}};

    glUseProgram(BuildProgram(
        "layout(location = 0) in vec4 tint; out vec4 passed; void main() { passed = tint; gl_PointSize = 1.0;"
        "gl_Position = vec4((vec2(gl_VertexID & 63, gl_InstanceID) + 0.5) / 32.0 - 1.0, 0, 1); }",
        "in vec4 passed; out vec4 color; void main() { color = passed; }"));
    NewFramebuffer(NewTexture(kSide, kSide));
    glViewport(0, 0, kSide, kSide);
    const std::vector<Rgba> green(kVertices, kGreen);
    ::NewBuffer(GL_ARRAY_BUFFER, green, GL_DYNAMIC_DRAW);
    glVertexAttribPointer(0, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0, nullptr);
    glEnableVertexAttribArray(0);
    for (const Case& c : cases) {
        for (const GLint vertex : c.read) {
            Clear(kTransparent);
            c.draw();
            // Comes after the draw, so its red mustn't show. If the driver missed this vertex
            // among those read, it could put the update in front of the draw, and a red pixel
            // would appear. The check for green proves that the draw did happen.
            glBufferSubData(GL_ARRAY_BUFFER, vertex * 4, 4, &kRed);
            const std::vector<Rgba> shown = ReadPixels({0, 0, kSide, kSide});
            EXPECT_NE(std::ranges::count(shown, kGreen), 0) << c.name;
            EXPECT_EQ(std::ranges::count(shown, kRed), 0) << c.name << ", vertex " << vertex;
            // Makes the vertices green again but for the last, which no case touches: the highest
            // one updated is 0x304 = 772. So the buffer isn't overwritten as a whole.
            glBufferSubData(GL_ARRAY_BUFFER, 0, (kVertices - 1) * 4, green.data());
        }
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// The buffer is too large to be renamed, and its updates by another target leave the vertex input as it is.
TEST_F(BufferUsesTest, TheFirstDrawOfAPassKeepsItsVertices) {
    glUseProgram(
        BuildProgram("layout(location = 0) in vec4 tint; out vec4 passed;"
                     "void main() { passed = tint; gl_PointSize = 9.0; gl_Position = vec4(0, 0, 0, 1); }",
                     "in vec4 passed; out vec4 color; void main() { color = passed; }"));
    const GLuint buffer = ::NewBuffer(GL_ARRAY_BUFFER, std::vector<Rgba>(1 << 21, kGreen));
    glVertexAttribPointer(0, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0, nullptr);
    glEnableVertexAttribArray(0);
    glBindBuffer(GL_COPY_WRITE_BUFFER, buffer);
    Rgba shown = kGreen;
    // The pixel lags one colour behind the buffer: it shows green while red is written, red while
    // blue is, blue while white is. Reading the pixel ends the render pass, so the next draw is
    // again the first of one.
    for (const Rgba next : {kRed, kBlue, kWhite}) {
        glDrawArrays(GL_POINTS, 0, 1);
        glBufferSubData(GL_COPY_WRITE_BUFFER, 0, 4, &next);
        EXPECT_EQ(ReadPixel(32, 32), shown);
        shown = next;
    }
}

// What the CPU finds in the indices of each batch saves a render pass, however many there are.
TEST_F(BufferUsesTest, ManyBatchesInALargeBufferAreOnePass) {
    constexpr int kVertex = 16, kBatch = 8192, kBatches = 40;
    UseFragmentShader("out vec4 color; void main() { color = vec4(1); }");
    NewBuffer(GL_ELEMENT_ARRAY_BUFFER, Bytes(kBatch));
    NewBuffer(GL_ARRAY_BUFFER, Bytes(9 << 20));
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, kVertex, nullptr);
    glEnableVertexAttribArray(0);
    glEnable(GL_BLEND);  // for bins
    for (int frame = 0; frame < 2; ++frame) {
        pvntest::TakeTraffic();
        Clear(kBlack);
        for (int i = 0; i < kBatches; ++i) {
            // In the first frame the buffer turns out to be updated among draws.
            const GLint first = frame * i * kBatch;
            glBufferSubData(GL_ARRAY_BUFFER, first, kBatch, Bytes(kBatch).data());
            glDrawElementsBaseVertex(GL_POINTS, kBatch / 2, GL_UNSIGNED_SHORT, nullptr, first / kVertex);
        }
        glFinish();
    }
    // Counts the second frame, as TakeTraffic was called at its start. A pass that is broken up
    // has to load its picture again, so nothing loaded means that it stayed whole.
    EXPECT_EQ(pvntest::TakeTraffic().loaded, 0u);
}

// Beside another context, too: the CPU waits only once for what the GPU has written, and its own reading is
// no use by the GPU.
TEST_F(BufferUsesTest, IndicesForTheCpuDontEndThePass) {
    NewContext(context);
    UseFragmentShader("out vec4 color; void main() { color = vec4(1); }");
    const Bytes zeros(64);
    NewBuffer(GL_COPY_READ_BUFFER, zeros);
    NewBuffer(GL_ELEMENT_ARRAY_BUFFER, zeros);
    // Vertices in the application's memory force the driver to find out which ones are used, so
    // the CPU has to read the indices that the copy writes.
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, zeros.data());
    glEnableVertexAttribArray(0);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    // From an odd offset the GPU doesn't read them at all, so that they may change.
    for (const uintptr_t offset : {0, 1}) {
        pvntest::TakeTraffic();
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_ELEMENT_ARRAY_BUFFER, 0, 0, 16);
        for (int i = 0; i < 9; ++i) {
            glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_SHORT, reinterpret_cast<const void*>(offset));
            if (offset) glBufferSubData(GL_ELEMENT_ARRAY_BUFFER, 0, 16, zeros.data());
        }
        glFinish();
        // One submission is for the copy, which the CPU waits for at the first draw, the other for
        // the nine draws at glFinish. One more would mean that a later draw had ended the pass.
        EXPECT_EQ(pvntest::TakeTraffic().submissions, 2u) << offset;
    }
}

// Beside another context, too: nothing runs for no work groups, so that their number may change at once.
TEST_F(BufferUsesTest, ADispatchOfNothingKeepsNoBuffer) {
    NewContext(context);
    glUseProgram(BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}}));
    NewBuffer(GL_DISPATCH_INDIRECT_BUFFER, Bytes(64));
    Clear(kRed);
    pvntest::TakeTraffic();
    // The buffer is zeros, so the three group counts are 0. The clear is recorded but not
    // submitted, and neither the dispatch nor the mapping for writing may push it out.
    glDispatchComputeIndirect(0);
    EXPECT_TRUE(glMapBufferRange(GL_DISPATCH_INDIRECT_BUFFER, 0, 12, GL_MAP_WRITE_BIT));
    EXPECT_EQ(pvntest::TakeTraffic().submissions, 0u);
}

// Few bytes change between draws. To copy the rest each time would take longer than the whole frame, and a
// lot of memory.
TEST_F(BufferUsesTest, ALargeBufferStaysForFewBytes) {
    constexpr GLsizeiptr kSize = 4'000'000, kPiece = 4096;
    constexpr GLbitfield kAhead = GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
    struct Case {
        const char* name;
        GLbitfield access;  // to bytes that no draw has read lately
        bool updatesRead;   // and those that the last draw has read change too
        long most;          // copies of the buffer at the end
    };
    for (const Case& c : {Case{"streamed", kAhead | GL_MAP_INVALIDATE_RANGE_BIT, false, 2},
                          {"written ahead of the GPU, and updated", kAhead, true, 1},
                          {"updated", 0, true, 4}}) {
        SCOPED_TRACE(c.name);
        Restart();
        UseFragmentShader("out vec4 color; void main() { color = vec4(1); }");
        NewBuffer(GL_ARRAY_BUFFER, Bytes(kSize));
        glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        pvntest::SetPixelWork(false);
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        // The draws read 3 vertices of 16 bytes, so bytes 0 to 47. Starting at 4096, the 6 * 20 =
        // 120 pieces end at 495616, well inside the buffer, and none touches what the draws read.
        GLintptr place = kPiece;
        for (int frame = 0; frame < 6; ++frame) {
            for (int i = 0; i < 20; ++i, place += kPiece) {
                if (c.access) {
                    ASSERT_TRUE(glMapBufferRange(GL_ARRAY_BUFFER, place, kPiece, c.access));
                    glUnmapBuffer(GL_ARRAY_BUFFER);
                }
                glDrawArrays(GL_TRIANGLES, 0, 3);
                if (c.updatesRead) glBufferSubData(GL_ARRAY_BUFFER, 0, 16, Bytes(16).data());
            }
            // Comes before the flush, so the GPU finishes what was submitted so far, and the
            // present frame is still outstanding while the next is built.
            pvntest::Run();  // the frame before
            glFlush();
        }
        EXPECT_LE(std::ranges::count_if(pvntest::LiveMemory(),
                                        [](const auto& memory) { return memory.size >= kSize; }),
                  c.most);
    }
}

uint64_t Megabytes() {
    uint64_t size = 0;
    for (const pvntest::MemoryInfo& memory : pvntest::LiveMemory()) size += memory.size;
    return size >> 20;
}

// Draws that have read them keep the old memory, but not each time in a long frame.
TEST_F(BufferUsesTest, ManyUpdatesOfTheSameBytesTakeLittleMemory) {
    UseFragmentShader("out vec4 color; void main() { color = vec4(1); }");
    NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 18));
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    pvntest::SetPixelWork(false);
    const uint64_t before = Megabytes();
    for (int i = 0; i < 200; ++i) {
        glDrawArrays(GL_TRIANGLES, 0, 3);
        glBufferSubData(GL_ARRAY_BUFFER, 0, 16, Bytes(16).data());
    }
    // 200 updates of a buffer of 256 KiB would take 50 MiB if each moved it to new memory. The
    // limit of 24 leaves room for some moves, but not for one an update.
    EXPECT_LE(Megabytes(), before + 24);
}

// With the GPU a frame behind.
TEST_F(BufferUsesTest, FramesThatAreAlikeReuseTheirMemory) {
    setup.window = true;
    Restart();
    UseFragmentShader("uniform sampler2D s; out vec4 color; void main() { color = texture(s, vec2(0)); }");
    pvntest::SetPixelWork(false);
    pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
    constexpr int kSize = 512;
    const std::vector<Rgba> texels(kSize * kSize, kRed);
    NewTexture(kSize, kSize, texels.data());
    NewBuffer(GL_ARRAY_BUFFER, Bytes(1 << 20));
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    // Takes the highest GPU address as a sign of new allocations. The first eight frames may still
    // allocate; from then on it mustn't change.
    const auto newest = [] {
        return std::ranges::max(pvntest::LiveMemory(), {}, &pvntest::MemoryInfo::gpuaddr).gpuaddr;
    };
    uint64_t before = 0;
    for (int frame = 0; frame < 16; ++frame) {
        if (frame == 8) before = newest();
        Clear(kBlack);
        for (int i = 0; i < 3; ++i) {
            glDrawArrays(GL_TRIANGLES, 0, 3);
            glBufferSubData(GL_ARRAY_BUFFER, 0, 16, texels.data());
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
        }
        pvntest::Run();  // the frame before
        Swap();
    }
    EXPECT_EQ(newest(), before);
}

// A context that only loads, and never swaps, has mostly other work afterwards.
TEST_F(BufferUsesTest, MemoryOfABusyTimeIsGivenBack) {
    constexpr size_t kSize = 1 << 20;
    NewBuffer(GL_COPY_WRITE_BUFFER, Bytes(16));
    const uint64_t before = Megabytes();
    for (int i = 0; i < 48; ++i) {
        // Even passes make 1 MiB, odd ones 1 MiB - 7/8 MiB = 128 KiB, in total 27 MiB. The buffer
        // is deleted right after its copy was issued, so the driver must hold the memory until the
        // GPU has read it.
        const GLuint buffer = NewBuffer(GL_COPY_READ_BUFFER, Bytes(kSize - i % 2 * kSize * 7 / 8));
        glCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, 0, 16);
        glDeleteBuffers(1, &buffer);
    }
    // Small work with a wait after each gives the driver occasions to return what piled up. At
    // most 10 MiB above the start may remain.
    for (int i = 0; i < 8; ++i) {
        Clear(kBlack);
        glFinish();
    }
    EXPECT_LE(Megabytes(), before + 10);
}

}  // namespace
