/*
 * Runs small GL programs under a capture and reads the files back to see which calls they hold.
 * Most programs number their glClearStencil calls, so a lost, foreign or misplaced record shows as
 * a wrong sequence of numbers. Settings are made before the program starts, and the files are
 * taken after it has ended. The cases go from whole runs and ranges of frames or draws to failing
 * writes, several threads and captures that a profiler starts.
 */
#include <sched.h>
#include <sys/resource.h>

#include <atomic>
#include <csignal>
#include <latch>
#include <semaphore>
#include <set>
#include <thread>

#include "androidlog.h"
#include "cutils.h"
#include "tests/driver/capture/capturetest.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/util/ulxdebug.h"

// Which calls go into which file, and what becomes of a capture that can't be written.

namespace {

using Call = UlxLogCall;
using Marks = std::vector<int>;

class CaptureFilesTest : public CaptureTest {
protected:
    // The window has room for the two rectangles of DrawFrames, 16 and 8 pixels wide. The log goes
    // because TimesLogged counts over all of it.
    CaptureFilesTest() {
        setup.window = true;
        setup.width = setup.height = 16;
        RemovePhoneFile(kAndroidLogFile);
    }

    // A call that is neither tracked nor a delimiter.
    static void Mark(int number) { glClearStencil(number); }
    // Leaves out state blocks, where glClearStencil restores a value and is no call of the
    // application.
    static Marks MarksOf(const CaptureFile& file) {
        Marks marks;
        for (const CaptureBlock& block : file.blocks) {
            for (const CaptureRecord& record : block.records) {
                if (!block.isState && record.Is(Call::GlClearStencil)) marks.push_back(record.Read().I32());
            }
        }
        return marks;
    }

    // Frame 2 is: mark 21, a draw, mark 22, a draw, mark 23, the swap.
    void DrawFrames(int first, int last) {
        for (int frame = first; frame <= last; ++frame) {
            Mark(10 * frame + 1);
            DrawRect(Whole(), kBlue);
            Mark(10 * frame + 2);
            DrawRect({0, 0, 8, 8}, kRed);
            Mark(10 * frame + 3);
            Swap();
            // The picture is checked too, so a capture that disturbs the rendering is noticed.
            EXPECT_TRUE(PresentedPixelsAre({0, 0, 8, 8}, kRed, kBlue));
        }
    }

    // Runs `work` inside a GL call of the current context: in the debug callback of a glUseProgram that
    // fails.
    static void InsideACall(const std::function<void()>& work) {
        glEnable(GL_DEBUG_OUTPUT);
        glDebugMessageCallback([](GLenum, GLenum, GLuint, GLenum, GLsizei, const GLchar*,
                                  const void* work) { (*static_cast<const std::function<void()>*>(work))(); },
                               &work);
        // No program has this name, so the call fails with GL_INVALID_VALUE and the driver reports
        // it to the callback.
        glUseProgram(12345);
        // The callback holds a pointer to `work`, which may be gone once this function has
        // returned.
        glDebugMessageCallback(nullptr, nullptr);
        EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    }
    std::thread WithOwnContext(std::function<void()> work) {
        // The context is made by the calling thread, before the new one starts; the new thread
        // only makes it current.
        return std::thread([this, work, own = NewContext()] {
            MakeCurrent(own);
            work();
            eglReleaseThread();
        });
    }

    static int TimesLogged(const std::string& text) {
        const std::string log = ReadPhoneFile(kAndroidLogFile);
        int times = 0;
        // Each search starts one character behind the last hit, until find() returns npos and ends
        // the loop.
        for (std::size_t at = 0; (at = log.find(text, at)) != std::string::npos; ++at) ++times;
        return times;
    }
};

TEST_F(CaptureFilesTest, AWholeRunIsOneCompleteFile) {
    const pid_t pid = RunApplication([&] { DrawFrames(1, 2); });
    const std::vector<CaptureFile> files = TakeFiles();
    ASSERT_EQ(files.size(), 1u);
    const CaptureFile& file = files[0];
    EXPECT_EQ(file.name, "test_driver_capture_pid" + std::to_string(pid) + ".jorm");
    EXPECT_EQ(file.options, 0x40u);
    EXPECT_EQ(file.frameDelimiterMask, 1u);
    EXPECT_EQ(MarksOf(file), (Marks{11, 12, 13, 21, 22, 23}));
    // The two swaps cut the run into three blocks; the last one holds what comes after the second
    // swap.
    ASSERT_EQ(file.blocks.size(), 3u);
    EXPECT_TRUE(file.blocks[0].records.front().Is(Call::EglGetDisplay));
    EXPECT_TRUE(file.blocks[1].records.back().Is(Call::EglSwapBuffers));
    EXPECT_TRUE(file.blocks[2].records.back().Is(Call::EglReleaseThread));
}

// Its exit handlers may call GL, and exit() writes what is left in its copies of the parent's streams.
TEST_F(CaptureFilesTest, AForkedChildLeavesTheFileAlone) {
    const CaptureFile file = Capture([] {
        Mark(1);
        const pid_t child = fork();
        // The child's marks must not reach the file, neither at once nor when it exits.
        for (int i = 0; child == 0 && i < 500; ++i) Mark(2);
        // Not _exit(), which would skip the exit handlers and the flushing of the streams.
        if (child == 0) std::exit(0);
        // The child has ended before mark 3, so whatever it might write would be in the file by
        // the time that it is read.
        waitpid(child, nullptr, 0);
        Mark(3);
    });
    EXPECT_EQ(MarksOf(file), (Marks{1, 3}));
}

TEST_F(CaptureFilesTest, EachRangeHasAFileWithAllItsCalls) {
    // Commas separate the ranges, and a colon puts a draw behind a frame. 3:1 ends with the first
    // draw of frame 3, so it has mark 31 only; 3:2-4:1 goes on from there to the first draw of
    // frame 4 and has 32, 33 and 41. 6-9 asks for more frames than are drawn: the file has frame 6
    // alone but is named after the whole range.
    SetSetting("captureWindow", "1,2,3:1,3:2-4:1,6-9");
    const std::vector<CaptureFile> files = CaptureAll([&] { DrawFrames(1, 6); });
    const std::pair<std::string, Marks> expected[] = {
        {"_frame_1.jorm", {11, 12, 13}},       {"_frame_2.jorm", {21, 22, 23}},
        {"_frame_3_draw_1.jorm", {31}},        {"_frames_3_draw_2_to_4_draw_1.jorm", {32, 33, 41}},
        {"_frames_6_to_9.jorm", {61, 62, 63}},
    };
    ASSERT_EQ(files.size(), std::size(expected));
    for (std::size_t i = 0; i < files.size(); ++i) {
        SCOPED_TRACE(files[i].name);
        EXPECT_TRUE(files[i].name.ends_with(expected[i].first));
        EXPECT_EQ(MarksOf(files[i]), expected[i].second);
        // The first range starts with the application and needs no snapshot. The others start in
        // the middle of the run, so a state block comes first.
        const bool midRun = i > 0;
        EXPECT_EQ(files[i].options, midRun ? 0x1040u : 0x40u);
        EXPECT_EQ(files[i].blocks.at(0).isState, midRun);
    }
    // The range 3:1 ends with a draw, not with a swap.
    EXPECT_TRUE(files[2].blocks.back().records.back().Is(Call::GlDrawArrays));
}

TEST_F(CaptureFilesTest, WithoutAFileTheApplicationRunsOn) {
    // Nothing resets a setting between the rows, so the third one empties the filter for the two
    // behind it. A range that can't be read is reported once, a folder that can't be written once
    // per range: "2,3" gives two messages. With ranges the capture stays on after a failure, as a
    // later range may succeed.
    const struct {
        const char *setting, *value, *window, *message;
        int times;
        bool captures = false;  // then programs have no binaries
    } cases[] = {
        {"captureProcessFilter", "game,viewer", "", "ULXAPILOG", 0},
        {"captureProcessFilter", "game,capture", "3-2", "names no range", 1},
        {"captureProcessFilter", "", "abc", "names no range", 1},
        {"captureFolder", "/no/such/folder", "", "JORM file creation failed", 1},
        {"captureFolder", "/no/such/folder", "2,3", "JORM file creation failed", 2, true},
    };
    for (const auto& c : cases) {
        RemovePhoneFile(kAndroidLogFile);
        SetSetting(c.setting, c.value);
        SetSetting("captureWindow", c.window);
        const auto files = CaptureAll([&] {
            DrawFrames(1, 3);
            // Starts at -1, so a query that writes nothing isn't taken for a length of 0.
            GLint binarySize = -1;
            glGetProgramiv(UseFragmentShader("void main() {}"), GL_PROGRAM_BINARY_LENGTH, &binarySize);
            EXPECT_EQ(binarySize == 0, c.captures);
        });
        EXPECT_TRUE(files.empty());
        EXPECT_EQ(TimesLogged(c.message), c.times) << c.value << " " << c.window;
    }
}

// A limit on the file size stands in for the full disk. The record of one large call runs into it,
// and the limit is lifted before the frames are drawn, so that later writes would succeed again.
TEST_F(CaptureFilesTest, AFullDiskEndsTheFileAndTheNextRangeTriesAgain) {
    for (const std::string window : {"", "1-2,3"}) {
        SCOPED_TRACE(window);
        RemovePhoneFile(kAndroidLogFile);
        SetSetting("captureWindow", window);
        const pid_t pid = RunApplication([&] {
            const std::vector<char> data(1 << 20);
            rlimit limit;
            getrlimit(RLIMIT_FSIZE, &limit);
            // The hard limit stays as it is, or the soft one couldn't be raised again below.
            const rlimit small = {data.size() / 2, limit.rlim_max};
            // By default this signal ends the process; ignored, it lets the write fail with an
            // error instead.
            std::signal(SIGXFSZ, SIG_IGN);
            setrlimit(RLIMIT_FSIZE, &small);
            // GL refuses the target 0, but the record has the 1 MiB of data all the same, twice
            // what the file may hold.
            EXPECT_GL_ERROR(glBufferData(0, data.size(), data.data(), GL_STATIC_DRAW), GL_INVALID_ENUM);
            setrlimit(RLIMIT_FSIZE, &limit);
            DrawFrames(1, 3);
        });
        EXPECT_EQ(TimesLogged("capture ended"), 1);

        // Nothing follows the gap, and the header doesn't call the file complete.
        const std::string cut = kFolder + ("test_driver_capture_pid" + std::to_string(pid)) +
                                (window.empty() ? "" : "_frames_1_to_2") + ".jorm";
        const std::string bytes = ReadPhoneFile(cut);
        // 1 << 19 is half of the 1 MiB, so the file was filled up to the limit and not continued
        // after it was lifted.
        ASSERT_EQ(bytes.size(), 1u << 19);
        EXPECT_EQ(bytes.substr(20, 12), std::string(12, 0));
        // Removed so that TakeFiles finds only the files of later ranges.
        RemovePhoneFile(cut);
        const std::vector<CaptureFile> others = TakeFiles();
        // Without ranges there is nothing left to try. With "1-2,3" the second range gets a file
        // of its own, with the marks of frame 3.
        ASSERT_EQ(others.size(), window.empty() ? 0u : 1u);
        for (const CaptureFile& file : others) EXPECT_EQ(MarksOf(file), (Marks{31, 32, 33}));
    }
}

TEST_F(CaptureFilesTest, AReaderThatGoesAwayEndsTheCaptureAlone) {
    UseProfiler();
    RunApplication([&] {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        FILE* stream = fdopen(ends[1], "wb");
        EXPECT_TRUE(PROFILER_SERVICE(JormStartLoggingFile)(stream, false, false, 1, 0, 0, false));
        // From here on a write into the pipe fails and raises SIGPIPE, which by default ends the
        // process.
        close(ends[0]);
        // The small record may stay in the buffer of the stream; the large one doesn't fit there
        // and has to meet the closed pipe.
        for (const size_t size : {100, 1 << 20})
            EXPECT_GL_ERROR(glBufferData(0, size, std::vector<char>(size).data(), 0), GL_INVALID_ENUM);
        DrawFrames(1, 3);
        // False, because the capture has already ended by itself.
        EXPECT_FALSE(PROFILER_SERVICE(JormStopLogging)());
        std::fclose(stream);

        // The application's own pipes are its own business.
        sigset_t blocked;
        sigprocmask(SIG_BLOCK, nullptr, &blocked);
        EXPECT_FALSE(sigismember(&blocked, SIGPIPE));
        // signal() returns the handler that was set before, so this shows that the capture left
        // none behind.
        EXPECT_EQ(std::signal(SIGPIPE, SIG_DFL), SIG_DFL);
    });
    UseNoProfiler();
    EXPECT_EQ(TimesLogged("capture ended"), 1);
}

TEST_F(CaptureFilesTest, CallsOfACallbackAreNotRecorded) {
    EXPECT_EQ(MarksOf(Capture([&] {
                  // Mark 1 is made inside glUseProgram. Mark 2 shows that recording goes on once
                  // that call has returned.
                  InsideACall([] { Mark(1); });
                  Mark(2);
              })),
              Marks{2});
}

TEST_F(CaptureFilesTest, ThreadsKeepTheirRecordsWholeAndInOrderAcrossRanges) {
    SetSetting("captureWindow", "2,3,4");
    const std::vector<CaptureFile> files = CaptureAll([&] {
        std::atomic<int> calls[3] = {};
        std::atomic<bool> done = false;
        std::vector<std::thread> threads;
        for (std::atomic<int>& count : calls) {
            // `count` refers to an element of `calls`, not to the loop's variable, so the thread
            // may use it after this turn of the loop.
            threads.push_back(WithOwnContext([&] {
                for (; !done; std::this_thread::sleep_for(std::chrono::microseconds(100))) Mark(++count);
            }));
        }
        for (int frame = 1; frame <= 5; ++frame) {
            for (std::atomic<int>& count : calls) {
                // Waits until each thread has gone on by ten marks, so that every frame, and with
                // it every range, has marks of all three.
                for (const int enough = count + 10; count < enough;) std::this_thread::yield();
            }
            Swap();
        }
        done = true;
        for (std::thread& thread : threads) thread.join();
    });
    ASSERT_EQ(files.size(), 3u);
    for (const CaptureFile& file : files) {
        // The snapshot and the one frame of the range.
        ASSERT_EQ(file.blocks.size(), 2u);
        // Each thread goes on from the value that the snapshot has of its context; 0 needn't be written.
        std::map<uint32_t, int> last;
        std::set<uint32_t> threads;
        for (const CaptureBlock& block : file.blocks) {
            for (const CaptureRecord& record : block.records) {
                if (!record.Is(Call::GlClearStencil)) continue;
                const int mark = record.Read().I32();
                if (!block.isState) {
                    // If the snapshot has 40 for a thread, its first mark in the frame must be 41.
                    // A thread without a value starts at 0, so 1 must follow.
                    ASSERT_EQ(mark, last[record.threadId] + 1) << file.name;
                    threads.insert(record.threadId);
                }
                last[record.threadId] = mark;
            }
        }
        EXPECT_EQ(threads.size(), 3u);
    }
}

// The next thread to ask for a name may get it before glDeleteTextures has returned.
TEST_F(CaptureFilesTest, ThreadsRecordTheEndOfANameBeforeItsNextUse) {
    const CaptureFile file = Capture([&] {
        // Lets the four threads start their loops together, so that they compete for names.
        std::latch ready(4);
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&, own = NewContext(context)] {
                MakeCurrent(own);
                ready.arrive_and_wait();
                for (int round = 0; round < 1000; ++round) {
                    const GLuint texture = Gen(glGenTextures);
                    glDeleteTextures(1, &texture);
                }
                eglReleaseThread();
            });
        }
        for (std::thread& thread : threads) thread.join();
    });
    // The names that are alive at this point of the file.
    std::set<uint32_t> names;
    int wrong = 0;
    for (const CaptureBlock& block : file.blocks) {
        for (const CaptureRecord& record : block.records) {
            const bool begins = record.Is(Call::GlGenTextures);
            if (!begins && !record.Is(Call::GlDeleteTextures)) continue;
            // Skips the count and takes the only name from the array behind it.
            const uint32_t name = record.Read().Skip(1).Tagged().As<uint32_t>().at(0);
            // A name may begin only while it isn't alive and end only while it is. For gen 5, gen
            // 5, delete 5, delete 5 the second gen and the second delete are counted.
            wrong += begins ? !names.insert(name).second : !names.erase(name);
        }
    }
    EXPECT_EQ(wrong, 0);
}

// glUseProgram is recorded before it runs.
TEST_F(CaptureFilesTest, ACallOfAnotherThreadOutlivesItsRange) {
    for (const char* window : {"1", "1,2"}) {
        SetSetting("captureWindow", window);
        const std::vector<CaptureFile> files = CaptureAll([&] {
            std::latch inside(1), rangeEnded(1);
            std::thread other = WithOwnContext([&] {
                InsideACall([&] {
                    inside.count_down();
                    rangeEnded.wait();
                    Mark(1);
                });
            });
            inside.wait();
            // Ends the first range while the other thread is still inside glUseProgram. The swap
            // must not wait for that call, which goes on only after the next line.
            Swap();
            rangeEnded.count_down();
            other.join();
        });
        // The call began in one range and returned after its end, so no file may have it.
        for (const CaptureFile& file : files) {
            for (CaptureCursor call : file.Calls(Call::GlUseProgram)) EXPECT_NE(call.U32(), 12345u);
        }
    }
}

TEST_F(CaptureFilesTest, ASnapshotWaitsForTheCallsOfOtherThreadsButNotForever) {
    SetSetting("captureWindow", "2");
    // First the other thread leaves its call after 200 ms by itself, and the snapshot waits for
    // that. Then it stays up to a minute, and the snapshot has to give up and do without its
    // context.
    for (const bool stuck : {false, true}) {
        const CaptureFile file = Capture([&] {
            std::latch inside(1);
            std::binary_semaphore snapshotTaken(0);
            std::thread other = WithOwnContext([&] {
                Mark(77);
                InsideACall([&] {
                    inside.count_down();
                    const std::chrono::milliseconds limit(stuck ? 60000 : 200);
                    // Acquired only if the swap came back while this call was still running, which
                    // must happen in the stuck case alone.
                    EXPECT_EQ(snapshotTaken.try_acquire_for(limit), stuck);
                });
            });
            inside.wait();
            // Starts frame 2, and with it the range and its snapshot.
            Swap();
            Mark(1);
            snapshotTaken.release();
            other.join();
        });
        bool hasOtherContext = false;
        // Mark 77 was made before the range, so it can only come from the state in the snapshot.
        for (CaptureCursor call : file.Calls(Call::GlClearStencil)) hasOtherContext |= call.I32() == 77;
        EXPECT_EQ(hasOtherContext, !stuck);
        EXPECT_EQ(MarksOf(file), Marks{1});
    }
}

// Before the capture none of the other thread's calls is tracked. At each swap it takes its entries anew.
TEST_F(CaptureFilesTest, AProfilerCapturesAThreadFromOneCallOnOrFiltersItOut) {
    const struct {
        ProfilerCapture how;
        bool swaps = false;
    } cases[] = {{}, {.swaps = true}, {{.snapshot = false}}, {{.ownThreadOnly = true}}};
    for (const auto& [how, swaps] : cases) {
        std::atomic<int> last = 0;
        std::atomic<bool> done = false;
        const std::vector<char> large(1 << 20);
        std::thread other;
        const auto waitForMarks = [&] {
            // `last` grows at the end of a round, so three whole rounds have passed when this
            // returns.
            for (const int from = last; last < from + 3;) std::this_thread::yield();
        };
        const CaptureFile file = CaptureByProfiler(
            [&] {
                // So that the other thread goes on as soon as it may.
                cpu_set_t oneCpu;
                CPU_ZERO(&oneCpu);
                CPU_SET(sched_getcpu(), &oneCpu);
                // A new thread inherits the affinity, so both threads share this CPU.
                sched_setaffinity(0, sizeof oneCpu, &oneCpu);
                other = WithOwnContext([&] {
                    // The thread needs a surface of its own to swap.
                    if (swaps) MakeCurrent(eglGetCurrentContext(), NewPbuffer(4, 4));
                    NewFramebuffer(NewTexture(4, 4));
                    for (; !done; ++last) {
                        Mark(last + 1);
                        Clear(kRed);
                        if (!swaps) continue;
                        NewBuffer(GL_ARRAY_BUFFER, 1 << 20, large.data());  // takes long to record
                        Swap();
                    }
                });
                waitForMarks();
            },
            [&] {
                waitForMarks();
                done = true;
                other.join();
                // A call of the thread that captures, which must be in the file even when other
                // threads are filtered out.
                glFlush();
            },
            how);
        Marks marks;  // of the snapshot and behind it
        for (CaptureCursor call : file.Calls(Call::GlClearStencil)) {
            // A 0 is the initial value of a context and no mark.
            if (const int mark = call.I32()) marks.push_back(mark);
        }
        // The snapshot adds the last mark made before the capture, so there is one more than
        // MarksOf counts, unless there is no snapshot or the other thread is left out.
        EXPECT_EQ(marks.size() > MarksOf(file).size(), how.snapshot && !how.ownThreadOnly);
        EXPECT_EQ(MarksOf(file).empty(), how.ownThreadOnly);
        // Holds across the snapshot too: if that has 7, the first recorded mark must be 8.
        for (std::size_t i = 1; i < marks.size(); ++i) ASSERT_EQ(marks[i], marks[i - 1] + 1);
        EXPECT_EQ(file.Calls(Call::GlFlush).size(), 1u);
    }
}

TEST_F(CaptureFilesTest, AProfilerACaptureAndTheEglSectionsWorkAtOnce) {
    WritePhoneFile(kPropertyFile, "debug.egl.profiler=1\n" + std::string(kTraceTagsProperty) + "=" +
                                      std::to_string(kTraceTagGraphics));
    WritePhoneFile(kTraceFile, "");
    setup.settings["eglTraceEnabled"] = 1;
    setup.settings["tracingGroups"] = kUlxTraceApi;
    setup.settings["debugGroups"] = kUlxDebugProfiler;
    std::vector<UlxProfFunc> events;
    profilertest::onUpdate = [&](UlxProfFunc event) { events.push_back(event); };
    const CaptureFile file = Capture([&] {
        DrawFrames(1, 1);
        // The profiler joins between the two frames, while the capture is already running.
        PROFILER_SERVICE(EnableOverrides)();
        DrawFrames(2, 2);
        EXPECT_EQ(std::ranges::count(events, UlxProfFunc::EglMakeCurrent), 1);
        EXPECT_EQ(std::ranges::count(events, UlxProfFunc::EglSwapBuffers), 2);
    });
    EXPECT_EQ(MarksOf(file), (Marks{11, 12, 13, 21, 22, 23}));
    EXPECT_EQ(file.Calls(Call::EglSwapBuffers).size(), 2u);
    // The callback refers to `events`, which ends with this test.
    profilertest::onUpdate = nullptr;
    const std::string trace = ReadPhoneFile(kTraceFile);
    EXPECT_NE(trace.find("begin eglSwapBuffers"), std::string::npos);
    EXPECT_EQ(TimesLogged("Initialize Profiler"), 1);
    RemovePhoneFile(kPropertyFile);
}

// What it loaded, every application would inherit.
TEST_F(CaptureFilesTest, TheZygoteGetsNeitherCaptureNorProfiler) {
    WritePhoneFile(kPropertyFile, "debug.egl.profiler=1");
    char* const ownName = program_invocation_short_name;
    for (std::string name : {"zygote", "zygote64", "zygote.game"}) {
        const bool isApplication = name == "zygote.game";
        // Points into the loop's own copy of the name, so the old pointer must be back before this
        // turn ends.
        program_invocation_short_name = name.data();
        const auto files = CaptureAll([&] { EXPECT_EQ(profilertest::driver.version != 0, isApplication); });
        program_invocation_short_name = ownName;
        // "zygote.game" only starts like the zygote and is treated as any application.
        EXPECT_EQ(!files.empty(), isApplication) << name;
    }
    RemovePhoneFile(kPropertyFile);
}

// Here, because a process keeps the null driver for good.
TEST_F(CaptureFilesTest, AProfilerTurnsTheNullDriverOnAtTheNextSwap) {
    const CaptureFile file = CaptureByProfiler(
        [] {},
        [&] {
            EXPECT_TRUE(PROFILER_SERVICE(PokeSetting)(uint32_t(UlxSettingKey::nullDriverMode), "IFD"));
            // The setting is in place, but until the swap the real driver still answers and
            // refuses the 0.
            EXPECT_GL_ERROR(glEnable(0), GL_INVALID_ENUM);
            Swap();
            // Both a context from before the change and one made after it must get the null
            // driver, which reports no error.
            for (const EGLContext current : {context, NewContext()}) {
                if (current != context) MakeCurrent(current);
                EXPECT_GL_ERROR(glEnable(0), GL_NO_ERROR);
            }
        });
    // The calls are recorded although the null driver takes them.
    EXPECT_FALSE(file.Calls(Call::GlEnable).empty());
}

}  // namespace
