/*
 * Follows errors from the place where the driver records them to the application: through
 * GetError, KHR_debug messages and the graphics reset status. SetError translates a status into a
 * GL error and keeps the first one until GetError reads and clears it. Losing the GPU sets an
 * error in every context of the share group, but not in contexts outside it. The last test goes
 * through the GL entry points, which need a dispatch made current on the thread.
 */
#include "tests/harness/contexttest.h"
#include "ulx/entry/ulxdispatch.h"
#include "ulx/util/ulxdebug.h"

namespace {
class ErrorsTest : public ContextTest {};

TEST_F(ErrorsTest, TheFirstErrorStaysUntilItIsRead) {
    struct Case {
        std::vector<UlxStatus> recorded;
        GLenum error;
        GLenum inNoErrorContext;
    };
    // Unsupported and Failed have no GL error and don't take the slot, so StackOverflow after
    // Unsupported is reported. A context without errors still reports OutOfMemory, but not when
    // InvalidEnum came first: that one takes the slot, and reading it gives 0.
    for (const Case& c : {Case{{}, GL_NO_ERROR, GL_NO_ERROR},
                          {{UlxStatus::InvalidOperation, UlxStatus::InvalidValue}, GL_INVALID_OPERATION, 0},
                          {{UlxStatus::InvalidEnum, UlxStatus::OutOfMemory}, GL_INVALID_ENUM, 0},
                          {{UlxStatus::Unsupported, UlxStatus::StackOverflow}, GL_STACK_OVERFLOW, 0},
                          {{UlxStatus::Failed}, GL_NO_ERROR, GL_NO_ERROR},
                          {{UlxStatus::OutOfMemory}, GL_OUT_OF_MEMORY, GL_OUT_OF_MEMORY}}) {
        for (bool noError : {false, true}) {
            context->api.noError = noError;
            for (UlxStatus recorded : c.recorded) context->SetError(recorded);
            EXPECT_EQ(context->GetError(), noError ? c.inNoErrorContext : c.error);
            // The first read must have cleared the error. The next round uses the same context and
            // relies on that too.
            EXPECT_EQ(context->GetError(), GLenum(GL_NO_ERROR));
        }
    }
}

// The application hears of internal failures and of the reason of an error through KHR_debug.
TEST_F(ErrorsTest, MessagesReachTheApplication) {
    EXPECT_EQ(device->environment->PokeSetting(u32(UlxSettingKey::khrDebugFilterMode), "0"),
              UlxStatus::Ok);  // all of them
    auto lastMessage = [this] {
        const UlxKhrDebug& debug = context->khrDebug;
        return debug.messageCount ? debug.messages[debug.messageCount - 1].text : "";
    };
    // This status sets no GL error, so the message, with the status number 3, is its one visible
    // trace.
    context->SetError(UlxStatus::Unsupported);
    EXPECT_STREQ(lastMessage(), "SetError failed with internal Error: (3)");
    context->SetErrorWithMessage(UlxStatus::InvalidValue, kUlxDebugApi, UlxKhrDebugType::Error,
                                 "level %d is negative", -1);
    EXPECT_STREQ(lastMessage(), "level -1 is negative");
    // InvalidValue is still unread at this point, so the count stays at 2 and GetError below
    // returns the earlier error.
    context->SetError(UlxStatus::Unsupported);
    EXPECT_EQ(context->khrDebug.messageCount, 2u) << "nothing is said while an error is pending";
    EXPECT_EQ(context->GetError(), GLenum(GL_INVALID_VALUE));
}

// A lost context takes its share group with it. An error that was there before is still reported.
TEST_F(ErrorsTest, ALostGpuIsReportedToTheWholeShareGroup) {
    UlxContext* sharing = NewSharingContext(context);
    UlxContext* withError = NewSharingContext(context);
    UlxContext* stranger = NewContext();
    // Recorded before the loss, so it holds the slot and the OutOfMemory of the loss can't replace
    // it.
    withError->SetError(UlxStatus::InvalidEnum);
    GLenum resetStatus = 0;
    EXPECT_EQ(context->GetGraphicsResetStatus(&resetStatus), UlxStatus::Ok);
    EXPECT_EQ(resetStatus, GLenum(GL_NO_ERROR));

    pvntest::LoseDevice(GL_INNOCENT_CONTEXT_RESET);
    // The flush needs something to submit in order to run into the loss: a command in the main
    // stream and the flag that marks it as unsubmitted work.
    context->cmdMgr->GetCmdSpace(UlxCmdBufType::Main, 1)[0] = Pm4Packet(Pm4Op::WaitForIdle, 0);
    context->buckets->recorded |= UlxRecorded::kDraw;
    context->cmdMgr->Flush(UlxFlushReason::Api);

    EXPECT_TRUE(context->lost);
    EXPECT_EQ(context->GetError(), GLenum(GL_OUT_OF_MEMORY));
    EXPECT_EQ(sharing->GetError(), GLenum(GL_OUT_OF_MEMORY));
    EXPECT_EQ(withError->GetError(), GLenum(GL_INVALID_ENUM));
    // It uses the same device but another share group, so it hears nothing of the loss.
    EXPECT_EQ(stranger->GetError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(context->GetGraphicsResetStatus(&resetStatus), UlxStatus::Ok);
    EXPECT_EQ(resetStatus, GLenum(GL_INNOCENT_CONTEXT_RESET));
}

// The thread goes on without its context, and the application can still find out why, if it has asked for
// that.
TEST_F(ErrorsTest, AnApplicationLearnsOfTheLossOfItsContext) {
    for (bool asked : {true, false}) {
        // Undoes the loss of the previous round; the second context would otherwise start on a
        // lost device.
        pvntest::Reset();
        UlxContext* lost = NewContext({.loseContextOnReset = asked});
        // The gl functions below find their context through the thread's current dispatch, so the
        // jump table and MakeCurrent have to come before the first of them.
        UlxDispatch* dispatch = UlxDispatch::Create(lost);
        dispatch->UseLayer(g_GlApiJumpTable);
        dispatch->MakeCurrent();
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        EXPECT_EQ(glGetGraphicsResetStatus(), GLenum(GL_NO_ERROR));
        pvntest::LoseDevice(GL_GUILTY_CONTEXT_RESET);
        lost->cmdMgr->Flush(UlxFlushReason::OutOfBuckets);
        // The loss is reported once, and the following call shows that the thread can go on
        // calling GL without its context.
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        // The reason is given only to a context that was created with loseContextOnReset;
        // otherwise the answer remains GL_NO_ERROR.
        EXPECT_EQ(glGetGraphicsResetStatus(), GLenum(asked ? GL_GUILTY_CONTEXT_RESET : GL_NO_ERROR));
        // Comes before Release, so that the thread doesn't keep a released dispatch as its current
        // one.
        UlxDispatch::UnmakeCurrent();
        dispatch->Release();
    }
}
}  // namespace
