#include <algorithm>
#include <functional>

#include "tests/harness/gltest.h"

// Performance monitors. Every counter of the stand-in counts the command words that it has read.

namespace {

constexpr GLuint kCp = 0, kRbbm = 1, kSamples = 13, kVbif = 17, kPreemptions = 19;

struct Record {
    GLuint group, counter;
    GLuint64 value;
};

class MonitorTest : public GlTest {
protected:
    void SetUp() override {
        GlTest::SetUp();
        glGenPerfMonitorsAMD(1, &monitor);
    }
    void Select(GLuint group, std::vector<GLuint> counters, bool enable = true) {
        glSelectPerfMonitorCountersAMD(monitor, enable, group, GLint(counters.size()), counters.data());
    }
    GLuint Get(GLenum parameter) {
        GLuint value = 77;
        glGetPerfMonitorCounterDataAMD(monitor, parameter, sizeof value, &value, nullptr);
        return value;
    }
    std::vector<Record> Measure(int draws, const std::function<void()>& last = [] {}) {
        glBeginPerfMonitorAMD(monitor);
        for (int i = 0; i < draws; ++i) {
            DrawRect({0, 0, 4, 4}, kRed);
            if (i % 4 == 1) glFlush();
        }
        last();
        glEndPerfMonitorAMD(monitor);
        EXPECT_TRUE(Get(GL_PERFMON_RESULT_AVAILABLE_AMD) || Get(GL_PERFMON_RESULT_AVAILABLE_AMD));
        std::vector<Record> records(Get(GL_PERFMON_RESULT_SIZE_AMD) / sizeof(Record));
        GLint written = 0;
        glGetPerfMonitorCounterDataAMD(monitor, GL_PERFMON_RESULT_AMD,
                                       GLsizei(records.size() * sizeof(Record) + 8), &records[0].group,
                                       &written);
        EXPECT_EQ(std::size_t(written), records.size() * sizeof(Record));
        return records;
    }

    GLuint monitor = 0;
};

TEST_F(MonitorTest, TheCatalogueIsComplete) {
    GLint groups = 0, total = 0;
    glGetPerfMonitorGroupsAMD(&groups, 0, nullptr);
    ASSERT_EQ(groups, 20);
    for (GLint group = 0; group < groups; ++group) {
        GLint count = 0;
        glGetPerfMonitorCountersAMD(group, &count, nullptr, 0, nullptr);
        total += count;
    }
    EXPECT_EQ(total, 538);

    char name[40];
    GLsizei length = 0;
    glGetPerfMonitorGroupStringAMD(kVbif, 4, &length, name);
    EXPECT_STREQ(name, "VBI");
    EXPECT_EQ(length, 4);
    glGetPerfMonitorCounterStringAMD(kCp, 30, sizeof name, nullptr, name);
    EXPECT_STREQ(name, "PERF_CP_LONG_PREEMPTIONS");
    EXPECT_GL_ERROR(glGetPerfMonitorCounterStringAMD(kCp, 31, sizeof name, nullptr, name), GL_INVALID_VALUE);
    GLuint64 range[2] = {7, 7};
    glGetPerfMonitorCounterInfoAMD(kCp, 0, GL_COUNTER_RANGE_AMD, range);
    EXPECT_EQ(range[1], 0xFFFFFFFFFFFFu);

    Restart({.noError = true, .settings = {{"preemptionCounters", 0}}});
    for (GLuint group : {kPreemptions, 1000u}) {
        glGetPerfMonitorGroupStringAMD(group, sizeof name, &length, name);
        EXPECT_EQ(length, 0);
    }
}

TEST_F(MonitorTest, CountersOfEachKindCountAcrossFlushes) {
    Select(kCp, {5, 5});  // two followers of one counter
    Select(kVbif, {3});
    Select(kPreemptions, {0, 1, 2});
    EXPECT_EQ(Get(GL_PERFMON_RESULT_SIZE_AMD), 0u);
    const std::vector<Record> few = Measure(1), many = Measure(8);
    ASSERT_EQ(many.size(), 6u);
    EXPECT_EQ(std::pair(many[2].group, many[2].counter), std::pair(kVbif, 3u));
    for (int i = 0; i < 3; ++i) {
        EXPECT_GT(few[i].value, 0u) << i;
        EXPECT_GT(many[i].value, few[i].value) << i;
        EXPECT_EQ(many[3 + i].value, 0u) << i;
    }
}

// A dispatch lets the GPU give way, behind which the counters start anew.
TEST_F(MonitorTest, GlobalModeKeepsWhatItHasCountedWhenTheGpuGivesWay) {
    setup.settings = {{"csPreemptionLevel", 2}};
    setup.preempted = true;
    Restart();
    glGenPerfMonitorsAMD(1, &monitor);
    Select(kCp, {5});
    glEnable(GL_PERFMON_GLOBAL_MODE_TOVN);
    const GLuint dispatch =
        BuildProgram({{GL_COMPUTE_SHADER, "layout(local_size_x = 1) in; void main() {}"}});
    const GLuint64 without = Measure(8)[0].value;
    const GLuint64 with = Measure(8,
                                  [&] {
                                      glUseProgram(dispatch);
                                      glDispatchCompute(1, 1, 1);
                                  })[0]
                              .value;
    EXPECT_GT(with, without);
}

TEST_F(MonitorTest, ASelectionThatFailsChangesNothing) {
    Select(kRbbm, {1, 2});
    Measure(1);
    EXPECT_GL_ERROR(Select(kRbbm, {3, 4, 5}), GL_OUT_OF_MEMORY);  // the group has four registers
    EXPECT_GL_ERROR(Select(kSamples, {0}), GL_OUT_OF_MEMORY);
    EXPECT_GL_ERROR(Select(kRbbm, {1, 9}, false), GL_INVALID_VALUE);
    EXPECT_EQ(Measure(1).size(), 2u);
    EXPECT_GL_ERROR(Select(kRbbm, {1}, false), GL_NO_ERROR);
    EXPECT_GL_ERROR(Select(kRbbm, {3, 4, 5}), GL_NO_ERROR);
    EXPECT_EQ(Measure(1)[0].counter, 2u);
}

TEST_F(MonitorTest, OneMonitorIsActiveAtATime) {
    EXPECT_GL_ERROR(glBeginPerfMonitorAMD(monitor), GL_INVALID_OPERATION, "has no counter");
    Select(kCp, {0});
    EXPECT_GL_ERROR(glEndPerfMonitorAMD(monitor), GL_INVALID_OPERATION);
    glBeginPerfMonitorAMD(monitor);
    EXPECT_GL_ERROR(glBeginPerfMonitorAMD(monitor), GL_INVALID_OPERATION);

    GLuint names[] = {monitor, 12345};
    EXPECT_GL_ERROR(glDeletePerfMonitorsAMD(2, names), GL_INVALID_VALUE);
    EXPECT_GL_ERROR(glDeletePerfMonitorsAMD(1, names), GL_NO_ERROR);
    glGenPerfMonitorsAMD(1, &monitor);
    Select(kCp, {1});
    EXPECT_GT(Measure(1)[0].value, 0u);
}

}  // namespace
