/*
 * Runs rounds of random steps in which a changing set of contexts uses three pictures and two
 * buffers, then checks the results in each context still there. A round seeds the generator,
 * restarts the driver, defines all contents from context 0 and then calls AnyStep until the steps
 * are used up or something fails. CheckAll ends the round by looking at the pixels sampled so far
 * and reading everything back.
 */
#include "tests/driver/storage/sharedbuffers.h"
#include "tests/harness/randomseed.h"

// All ways in which contexts write to the same textures and buffers and look at them, at random.

namespace {

class SharingThreadTest : public SharedBuffersTest {
protected:
    static constexpr int kSteps = 150;

    void AnyStep(int mostContexts) {
        const int who = AnyContext();
        Picture& picture = pictures[Between(0, int(std::size(pictures)) - 1)];
        Buffer& buffer = buffers[Between(0, int(std::size(buffers)) - 1)];
        // Writes to pictures have the largest share, as the default takes 13 to 15. Without
        // mayBlock, neither glFinish nor a read is issued, so case 9 does nothing and case 2 only
        // flushes.
        switch (Between(0, 15)) {
            case 0:
                return ComeOrGo(who, mostContexts);
            case 1:
                return BeHeldBack(who);
            case 2:
                return mayBlock && OneIn(3) ? Finish(who) : contexts[who].worker->Do([] { glFlush(); });
            case 3:
                return ChangeLevels(who, picture);
            case 4:
                return OneIn(4) ? Define(who, buffer) : Draw(who, buffer);
            case 5:
            case 6:
                return Write(who, buffer);
            case 7:
            case 8:
                return Draw(who, buffer);
            case 9:
                if (!mayBlock) return;
                return OneIn(3) ? Read(who, buffer) : Read(who, picture, AnyImage(picture));
            case 10:
            case 11:
            case 12:
                return Sample(who, picture, AnyImage(picture));
            default:
                return Write(who, picture, AnyImage(picture));
        }
    }
    void ComeOrGo(int who, int mostContexts) {
        const int count = CountContexts();
        // The last context stays, and a full set can only shrink.
        if (count > 1 && (count == mostContexts || OneIn(2))) {
            TellAll(who, "leaves");
            ForEachContent([&](Content& content) {
                // Has to happen before Leave(), while the context can still issue a fence for what
                // it wrote. Its bit is cleared because the slot can be reused by a newcomer, who
                // knows nothing: for slot 1, 0b0110 becomes 0b0100. The value ~0u means known to
                // everyone and is kept.
                if (content.writer == who) Fence(content);
                content.knownTo &= content.knownTo == ~0u ? ~0u : ~(1u << who);
            });
            return Leave(who);
        }
        int next = 0;
        while (contexts[next].handle) ++next;
        if (next == mostContexts) return;
        TellAll(next, "joins");
        Join(next);
    }
    // Then nobody has to wait for what it has written, whoever joins later.
    void Finish(int who) {
        TellAll(who, "finishes");
        contexts[who].worker->Do([] { glFinish(); });
        ForEachContent([&](Content& content) {
            // Sets the bits of empty slots too, which is what covers contexts that join later.
            if (content.writer == who && !content.written) content.knownTo = ~0u;
        });
    }
    void BeHeldBack(int who) {
        TellAll(who, "is held back");
        HoldBack(who);
    }
    void TellAll(int who, const char* what) {
        for (Picture& picture : pictures) Tell(who, picture) << what;
        for (Buffer& buffer : buffers) Tell(who, buffer) << what;
    }
    template <class Function>
    void ForEachContent(const Function& function) {
        for (Picture& picture : pictures) {
            for (const auto& image : picture.images) {
                if (image->isDefined) function(*image);
            }
        }
        for (Buffer& buffer : buffers) function(buffer.content);
    }

    void CheckAll() {
        // glFinish returns only after all earlier work of the context, so the gates are opened
        // first. All contexts check their sampled pixels before any of them starts to read.
        gates.Open();
        for (int who = 0; who < kMostContexts; ++who) {
            if (!contexts[who].handle) continue;
            contexts[who].worker->Do([] { glFinish(); });
            CheckShown(who);
        }
        for (int who = 0; who < kMostContexts && !HasFailure(); ++who) {
            if (!contexts[who].handle) continue;
            for (Buffer& buffer : buffers) Read(who, buffer);
            for (Picture& picture : pictures) {
                for (const auto& image : picture.images) {
                    if (picture.IsUsed(*image) && !HasFailure()) Read(who, picture, *image);
                }
            }
        }
    }

    Picture pictures[3];
    Buffer buffers[2];
};

TEST_F(SharingThreadTest, EachShowsWhatWasWrittenLast) {
    using std::chrono_literals::operator""ms;
    constexpr struct {
        int contexts;
        bool isConcurrent;
        bool mayBlock;
        std::chrono::milliseconds delay;
    } kRounds[] = {
        {4, false, true, 1ms}, {2, false, false, 150ms}, {4, true, true, 1ms}, {4, true, false, 10ms}};
    const unsigned seed = RandomSeed();
    setup.window = true;
    for (const auto& round : kRounds) {
        if (HasFailure()) break;
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", round " << &round - kRounds);
        // Gives each round its own sequence: with seed 5, the four rounds use 20 to 23. It comes
        // before RestartWith, whose option is already a random choice, so that the traced seed
        // repeats that too.
        random.seed(seed * unsigned(std::size(kRounds)) + unsigned(&round - kRounds));
        RestartWith({{"allocFullMipChainOnFirstUse", Between(0, 1)}});
        isConcurrent = round.isConcurrent;
        mayBlock = round.mayBlock;
        if (OneIn(2)) pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        // Lives until the end of the iteration, thus past End().
        const GateKeeper keeper(gates, round.delay);
        step = 0;
        Begin();
        // Assigning {} drops the record and texture name of the round before, so Replace starts
        // from an empty picture.
        for (Picture& picture : pictures) Replace(0, picture = {});
        for (Buffer& buffer : buffers) Define(0, buffer = {});
        for (; step < kSteps && !HasFailure(); ++step) AnyStep(round.contexts);
        CheckAll();
        End();
    }
}

}  // namespace
