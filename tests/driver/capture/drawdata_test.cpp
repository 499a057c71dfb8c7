#include "tests/driver/capture/capturetest.h"
#include "tests/driver/capture/guardedbytes.h"

// What is appended to a call's parameters: the client arrays of a draw, the bytes of a mapping.

namespace {

using enum UlxLogCall;
using Floats = std::vector<float>;

struct ClientArray {
    bool integer;
    uint32_t location, size, type, normalized, offset;
    CaptureItem data;
};

// `record` stands behind the draw's own parameters.
std::vector<ClientArray> ReadArrays(CaptureCursor record) {
    std::vector<ClientArray> arrays(record.U32());
    for (ClientArray& array : arrays) {
        const uint32_t call = record.U32();
        EXPECT_TRUE(call == 0x908C || call == 0x90B5);
        array.integer = call == 0x90B5;
        array.location = record.U32();
        array.size = record.U32();
        array.type = record.U32();
        array.normalized = array.integer ? 0 : record.U32();
        EXPECT_EQ(record.U32(), 0u) << "the data is packed";
        array.offset = record.U32();
        array.data = record.Tagged(1);
    }
    EXPECT_EQ(record.Left(), 0u);
    return arrays;
}

std::vector<ClientArray> ArraysOfDraw(const CaptureRecord& draw) {
    CaptureCursor record = draw.Read();
    if (draw.Is(GlDrawArrays)) return ReadArrays(record.Skip(3));
    if (draw.Is(GlDrawArraysInstanced)) return ReadArrays(record.Skip(4));
    record.Skip(draw.Is(GlDrawRangeElements) || draw.Is(GlDrawRangeElementsBaseVertex) ? 5 : 3).Tagged(1);
    if (draw.Is(GlDrawElements) || draw.Is(GlDrawRangeElements)) return ReadArrays(record);
    return ReadArrays(record.Skip(draw.Is(GlDrawElementsInstancedBaseVertex) ? 2 : 1));
}

Floats Counting(size_t count, float first = 0) {
    Floats values(count);
    for (size_t i = 0; i < count; ++i) values[i] = first + float(i);
    return values;
}

class DrawDataTest : public CaptureTest {
protected:
    static void UseVertexShader(const std::string& inputs, const std::string& sum) {
        glUseProgram(
            BuildProgram(inputs + "void main() { gl_Position = vec4(" + sum + "); gl_PointSize = 1.0; }",
                         "out vec4 color; void main() { color = vec4(1); }"));
    }
};

TEST_F(DrawDataTest, ADrawCarriesTheVerticesThatItReaches) {
    constexpr GLenum kMode = GL_POINTS, kShort = GL_UNSIGNED_SHORT;
    static const uint8_t bytes[] = {9, 200, 12};
    static const uint16_t shorts[] = {7, 3, 9, 0xFFFF};
    static const uint32_t words[] = {~0u, 4, 2};
    const auto withIndexBuffer = [](GLsizei count, uintptr_t offset) {
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 1);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, 6, shorts, GL_STATIC_DRAW);
        glDrawElements(kMode, count, kShort, reinterpret_cast<void*>(offset));
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
    };
    const auto restarting = [](const std::function<void()>& draw) {
        glEnable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
        draw();
        glDisable(GL_PRIMITIVE_RESTART_FIXED_INDEX);
    };
    constexpr int kNoArrays = -1;
    const struct {
        const char* text;
        UlxLogCall id;
        int first, count;
        std::function<void()> draw;
    } cases[] = {
#define CASE(id, first, count, ...) {#__VA_ARGS__, id, first, count, [&] { __VA_ARGS__; }}
        CASE(GlDrawArrays, 5, 10, glDrawArrays(kMode, 5, 10)),
        CASE(GlDrawArraysInstanced, 1, 2, glDrawArraysInstanced(kMode, 1, 2, 3)),
        CASE(GlDrawElements, 3, 7, glDrawElements(kMode, 3, kShort, shorts)),
        CASE(GlDrawElements, 9, 192, glDrawElements(kMode, 3, GL_UNSIGNED_BYTE, bytes)),
        CASE(GlDrawElements, 3, 7, restarting([] { glDrawElements(kMode, 4, kShort, shorts); })),
        CASE(GlDrawElements, 2, 3, restarting([] { glDrawElements(kMode, 3, GL_UNSIGNED_INT, words); })),
        CASE(GlDrawElements, 0, 0, restarting([] { glDrawElements(kMode, 1, GL_UNSIGNED_INT, words); })),
        CASE(GlDrawElements, 3, 7, withIndexBuffer(2, 2)),
        CASE(GlDrawElementsInstanced, 3, 7, glDrawElementsInstanced(kMode, 3, kShort, shorts, 2)),
        CASE(GlDrawElementsBaseVertex, 1, 7, glDrawElementsBaseVertex(kMode, 3, kShort, shorts, -2)),
        CASE(GlDrawElementsInstancedBaseVertex, 23, 7,
             glDrawElementsInstancedBaseVertex(kMode, 3, kShort, shorts, 2, 20)),
        CASE(GlDrawRangeElements, 3, 7, glDrawRangeElements(kMode, 2, ~0u, 3, kShort, shorts)),
        CASE(GlDrawRangeElementsBaseVertex, 103, 7,
             glDrawRangeElementsBaseVertex(kMode, 3, 9, 3, kShort, shorts, 100)),
        // Draws that make no sense
        CASE(GlDrawArrays, 0, 0, glDrawArrays(kMode, 5, -1)),
        CASE(GlDrawArrays, 0, 0, glDrawArrays(kMode, -5, 1)),
        CASE(GlDrawRangeElements, 0, 0, glDrawRangeElements(kMode, 9, 3, 3, kShort, shorts)),
        CASE(GlDrawElements, 0, 1, glDrawElements(kMode, 1, GL_FLOAT, words)),
        CASE(GlDrawElementsBaseVertex, 0, 0, glDrawElementsBaseVertex(GL_RED, 3, kShort, shorts, -4)),
        CASE(GlDrawElements, 9, 1, withIndexBuffer(2, 4)),
        CASE(GlDrawElements, 0, kNoArrays, withIndexBuffer(1, 6)),
    };

    const CaptureFile file = Capture([&] {
        UseVertexShader("in float position;", "position");
        glVertexAttribPointer(0, 1, GL_FLOAT, GL_FALSE, 0, AtEndOfMemory(Counting(201)));
        glEnableVertexAttribArray(0);
        for (const auto& c : cases) c.draw();
        glGetError();
    });
    std::map<UlxLogCall, size_t> seen;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const std::vector<ClientArray> arrays = ArraysOfDraw(file.Records(c.id).at(seen[c.id]++));
        ASSERT_EQ(arrays.size(), c.count == kNoArrays ? 0u : 1u);
        if (arrays.empty()) continue;
        EXPECT_EQ(arrays[0].offset, 4u * c.first);
        EXPECT_EQ(arrays[0].data.As<float>(), Counting(c.count, float(c.first)));
    }
}

TEST_F(DrawDataTest, EachClientArrayThatTheShaderReadsIsDescribedAndPacked) {
    const CaptureFile file = Capture([&] {
        UseVertexShader(
            R"(
            layout(location = 0) in float strided; layout(location = 1) in float normalized;
            layout(location = 2) in ivec2 whole; layout(location = 3) in mat2 perInstance;
            layout(location = 5) in float inBuffer; layout(location = 6) in float disabled;)",
            "strided + normalized + float(whole.y) + determinant(perInstance) + inBuffer + disabled");
        const float* floats = AtEndOfMemory(Counting(12));
        glVertexAttribPointer(0, 1, GL_FLOAT, GL_TRUE, 12, floats + 2);
        glVertexAttribPointer(1, 1, GL_UNSIGNED_BYTE, GL_TRUE, 0, AtEndOfMemory<uint8_t>({10, 11, 12, 13}));
        glVertexAttribIPointer(2, 2, GL_SHORT, 0, AtEndOfMemory<int16_t>({0, 1, 2, 3, 4, 5, 6, 7}));
        for (int column : {0, 1}) {
            glVertexAttribPointer(3 + column, 2, GL_FLOAT, GL_FALSE, 16, floats + 2 * column);
            glVertexAttribDivisor(3 + column, 2);
        }
        for (int unread : {6, 7}) glVertexAttribPointer(unread, 1, GL_FLOAT, GL_FALSE, 0, floats);
        glBindBuffer(GL_ARRAY_BUFFER, 1);
        glBufferData(GL_ARRAY_BUFFER, 48, floats, GL_STATIC_DRAW);
        glVertexAttribPointer(5, 1, GL_FLOAT, GL_FALSE, 0, nullptr);
        for (int location : {0, 1, 2, 3, 4, 5, 7}) glEnableVertexAttribArray(location);
        glDrawArraysInstanced(GL_POINTS, 2, 2, 5);
        glDrawArrays(GL_POINTS, 2, 2);
    });

    const auto byLocation = [&](UlxLogCall draw) {
        std::vector<ClientArray> arrays = ArraysOfDraw(file.Records(draw).at(0));
        std::ranges::sort(arrays, {}, &ClientArray::location);
        return arrays;
    };
    const std::vector<ClientArray> arrays = byLocation(GlDrawArraysInstanced);
    const auto head = [&](size_t i) {
        const ClientArray& a = arrays.at(i);
        return std::vector<uint32_t>{a.integer, a.location, a.size, a.type, a.normalized, a.offset};
    };
    ASSERT_EQ(arrays.size(), 5u);
    EXPECT_EQ(head(0), (std::vector<uint32_t>{false, 0, 1, GL_FLOAT, false, 8}));
    EXPECT_EQ(arrays[0].data.As<float>(), (Floats{8, 11}));
    EXPECT_EQ(head(1), (std::vector<uint32_t>{false, 1, 1, GL_UNSIGNED_BYTE, true, 2}));
    EXPECT_EQ(arrays[1].data.As<uint8_t>(), (std::vector<uint8_t>{12, 13}));
    EXPECT_EQ(head(2), (std::vector<uint32_t>{true, 2, 2, GL_SHORT, false, 8}));
    EXPECT_EQ(arrays[2].data.As<int16_t>(), (std::vector<int16_t>{4, 5, 6, 7}));
    EXPECT_EQ(head(4), (std::vector<uint32_t>{false, 4, 2, GL_FLOAT, false, 0}));
    EXPECT_EQ(arrays[3].data.As<float>(), (Floats{0, 1, 4, 5, 8, 9}));
    EXPECT_EQ(arrays[4].data.As<float>(), (Floats{2, 3, 6, 7, 10, 11}));
    EXPECT_EQ(byLocation(GlDrawArrays).at(4).data.As<float>(), (Floats{2, 3})) << "of the one instance";
}

TEST_F(DrawDataTest, TheDrawThatLosesTheContextIsRecordedWithoutArrays) {
    setup.settings["submitOnDraw"] = 1;
    const CaptureFile file = Capture([&] {
        MakeCurrent(NewContext(EGL_NO_CONTEXT,
                               {EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY_EXT, EGL_LOSE_CONTEXT_ON_RESET,
                                EGL_CONTEXT_OPENGL_ROBUST_ACCESS_EXT, EGL_TRUE}),
                    surface);
        UseVertexShader("in float position;", "position");
        glVertexAttribPointer(0, 1, GL_FLOAT, GL_FALSE, 0, AtEndOfMemory(Counting(1)));
        glEnableVertexAttribArray(0);
        glDrawArrays(GL_POINTS, 0, 1);
        pvntest::LoseDevice(GL_GUILTY_CONTEXT_RESET);
        glDrawArrays(GL_POINTS, 0, 1);
        EXPECT_NE(glGetError(), GLenum(GL_NO_ERROR));
    });
    EXPECT_EQ(ArraysOfDraw(file.Records(GlDrawArrays).at(0)).size(), 1u);
    EXPECT_EQ(ArraysOfDraw(file.Records(GlDrawArrays).at(1)).size(), 0u);
}

TEST_F(DrawDataTest, WhatIsWrittenToAMappingIsRecordedOnceWhenItBecomesVisible) {
    const CaptureFile file = Capture([&] {
        constexpr GLenum kTarget = GL_COPY_WRITE_BUFFER;
        const auto map = [](GLbitfield access, const char* text) {
            void* bytes = glMapBufferRange(kTarget, 8, 6, access);
            if (text) std::memcpy(bytes, text, 6);
        };
        glBindBuffer(kTarget, 1);
        glBufferData(kTarget, 64, nullptr, GL_DYNAMIC_DRAW);
        map(GL_MAP_WRITE_BIT, "abcdef");
        EXPECT_TRUE(glUnmapBuffer(kTarget));
        map(GL_MAP_WRITE_BIT | GL_MAP_FLUSH_EXPLICIT_BIT, "ghijkl");
        glFlushMappedBufferRange(kTarget, 2, 3);
        EXPECT_GL_ERROR(glFlushMappedBufferRange(kTarget, 2, 5), GL_INVALID_VALUE);
        EXPECT_GL_ERROR(glFlushMappedBufferRange(kTarget, -1, 2), GL_INVALID_VALUE);
        EXPECT_TRUE(glUnmapBuffer(kTarget));
        map(GL_MAP_READ_BIT, nullptr);
        EXPECT_TRUE(glUnmapBuffer(kTarget));
        EXPECT_GL_ERROR(glUnmapBuffer(kTarget), GL_INVALID_OPERATION);
    });

    std::vector<std::pair<std::string, uint32_t>> unmapped;
    for (CaptureCursor record : file.Calls(GlUnmapBuffer)) {
        const std::string bytes = record.Skip(1).Tagged(1).data;
        unmapped.emplace_back(bytes, record.U32());
    }
    EXPECT_EQ(unmapped,
              (decltype(unmapped){{"abcdef", GL_TRUE}, {"", GL_TRUE}, {"", GL_TRUE}, {"", GL_FALSE}}));
    std::vector<std::string> flushed;
    for (CaptureCursor record : file.Calls(GlFlushMappedBufferRange))
        flushed.push_back(record.Skip(3).Tagged(1).data);
    EXPECT_EQ(flushed, (std::vector<std::string>{"ijk", "", ""}));
}

}  // namespace
