/*
 * Exercises debug messages, groups and object labels through the GL entry points. Inserted
 * messages reach either the listening callback or, with no callback, the log that the test reads
 * back. Groups scope the message controls, while labels are checked for truncation, length rules
 * and the differing errors of the core and EXT calls.
 */
#include "tests/harness/gltest.h"

namespace {

using DebugTest = GlTest;
using Texts = std::vector<std::string>;

void Insert(GLuint id, const char* text, GLenum severity = GL_DEBUG_SEVERITY_HIGH) {
    glDebugMessageInsert(GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_TYPE_OTHER, id, severity, -1, text);
}

TEST_F(DebugTest, AGroupKeepsItsControlsToItself) {
    ListenForMessages();
    const GLuint ids[] = {1, 2, 1};
    Insert(0, "low", GL_DEBUG_SEVERITY_LOW);
    glDebugMessageControl(GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_TYPE_OTHER, GL_DONT_CARE, 3, ids, GL_FALSE);
    // Length 5 cuts the text to "frame". The group starts with its parent's controls, so id 1
    // stays off inside it.
    glPushDebugGroup(GL_DEBUG_SOURCE_APPLICATION, 9, 5, "frame and more");
    Insert(1, "inherited");
    glDebugMessageControl(GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, 0, nullptr, GL_FALSE);
    // Starting at ids + 1 with a count of 1 turns on id 2 alone, after everything was turned off.
    glDebugMessageControl(GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_TYPE_OTHER, GL_DONT_CARE, 1, ids + 1,
                          GL_TRUE);
    Insert(2, "listed %s%n");
    Insert(3, "silenced");
    // The parent's controls return before the pop message is sent, otherwise the second "frame"
    // would be silenced too.
    glPopDebugGroup();
    Insert(2, "off again");
    Insert(3, "on again");
    EXPECT_EQ(messages, (Texts{"frame", "listed %s%n", "frame", "on again"}));
}

TEST_F(DebugTest, TheLogKeepsTheOldestMessagesUntilTheyAreRead) {
    glEnable(GL_DEBUG_OUTPUT);
    glDebugMessageCallback(nullptr, nullptr);
    // The log holds eight, so ids 0 to 7 stay and 8 and 9 are dropped.
    for (GLuint id = 0; id < 10; ++id) Insert(id, "abc");
    GLuint ids[10];
    GLsizei lengths[10];
    char texts[10];
    // Each text takes 4 bytes with its terminator: 3 bytes fit none and remove nothing, 10 bytes
    // fit two.
    EXPECT_EQ(glGetDebugMessageLog(10, 3, nullptr, nullptr, ids, nullptr, lengths, texts), 0u);
    EXPECT_EQ(glGetDebugMessageLog(10, 10, nullptr, nullptr, ids, nullptr, lengths, texts), 2u);
    EXPECT_EQ(std::string(texts, 8), std::string("abc\0abc\0", 8));
    Insert(42, "");
    // Without a text buffer the size is ignored. Ids 2 to 7 and then 42 make seven, and the empty
    // text has length 1 because the terminator counts.
    EXPECT_EQ(glGetDebugMessageLog(10, -1, nullptr, nullptr, ids, nullptr, lengths, nullptr), 7u);
    EXPECT_EQ(ids[0], 2u);
    EXPECT_EQ(ids[6], 42u);
    EXPECT_EQ(lengths[6], 1);
}

TEST_F(DebugTest, TheStackHasTwoEnds) {
    EXPECT_GL_ERROR(glPopDebugGroup(), GL_STACK_UNDERFLOW);
    GLint depth;
    // The default group counts towards the depth, so one push fewer than the limit fills the
    // stack.
    glGetIntegerv(GL_MAX_DEBUG_GROUP_STACK_DEPTH, &depth);
    while (--depth) glPushDebugGroupKHR(GL_DEBUG_SOURCE_APPLICATION, 0, -1, "left open");
    EXPECT_GL_ERROR(glPushDebugGroup(GL_DEBUG_SOURCE_APPLICATION, 0, -1, ""), GL_STACK_OVERFLOW);
    EXPECT_GL_ERROR(Insert(0, std::string(256, 'x').c_str()), GL_INVALID_VALUE);
    glPushGroupMarkerEXT(0, "left open too");
}

TEST_F(DebugTest, ObjectsKeepTheirLabels) {
    const GLuint texture = NewTexture(1, 1);
    const GLsync sync = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    char label[8];
    GLsizei length;
    glObjectLabel(GL_TEXTURE, texture, -1, "a long label");
    glGetObjectLabel(GL_TEXTURE, texture, sizeof label, &length, label);
    EXPECT_STREQ(label, "a long ");
    // A null label asks for the full length, 12, without the terminator.
    glGetObjectLabel(GL_TEXTURE, texture, 0, &length, nullptr);
    EXPECT_EQ(length, 12);
    // For the EXT call, length 0 means a null-terminated string, where the core call uses -1.
    glLabelObjectEXT(GL_TEXTURE, texture, 0, "ext");
    glGetObjectLabelEXT(GL_TEXTURE, texture, sizeof label, &length, label);
    EXPECT_STREQ(label, "ext");
    glObjectPtrLabel(sync, 2, "sync");
    glGetObjectPtrLabel(sync, sizeof label, &length, label);
    EXPECT_STREQ(label, "sy");

    EXPECT_GL_ERROR(glObjectLabel(GL_TEXTURE, texture + 1, -1, ""), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glLabelObjectEXT(GL_TEXTURE, texture + 1, 0, ""), GL_INVALID_OPERATION);
    EXPECT_GL_ERROR(glObjectLabel(GL_SYNC_FENCE, 1, -1, ""), GL_INVALID_ENUM);
    EXPECT_GL_ERROR(glObjectPtrLabel(label, -1, ""), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glGetObjectLabel(GL_TEXTURE, texture, 8, nullptr, nullptr), GL_NO_ERROR, "NULL label");
}

}  // namespace
