#pragma once

#include "pelk/query/pelkqueryobject.h"

// The queries behind GL's query targets.

// Counts the samples that pass the depth and stencil tests.
class PelkOcclusionQuery : public PelkQueryObject {
public:
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override;
    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override;
    // Has the GPU store its sample count at `address`.
    static void WriteSample(Pm4Writer& out, u64 address);

private:
    ~PelkOcclusionQuery() override { StopFollowingGlobalCounter(); }
    UlxStatus HwInit() override;
    UlxStatus HwGetData() override;
};

// Counts the primitives that transform feedback has written.
class PelkTransformFeedbackQuery : public PelkQueryObject {
public:
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override;
    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override;
    // Has the GPU store the counters of its four streams at `address`.
    static void WriteSample(Pm4Writer& out, u64 address);

private:
    ~PelkTransformFeedbackQuery() override { StopFollowingGlobalCounter(); }
    UlxStatus HwInit() override;
    UlxStatus HwGetData() override;
};

// The time that commands take, or the moment at which the GPU passes them. The result is two times in
// nanoseconds: the begin, which a timestamp hasn't, and the end.
class PelkTimestampQuery : public PelkQueryObject {
public:
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override;
    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override;

private:
    UlxStatus HwInit() override;
    UlxStatus HwGetData() override;
    void WriteQueryCommands(Pm4Writer& out, u32 field) const;
    void IssueTimestamp();
};

// The frequency of the GPU's timer, and that it has run without a gap, as it always does.
class PelkTimestampDisjointQuery : public PelkQueryObject {
private:
    UlxStatus HwInit() override { return UlxStatus::Ok; }
    UlxStatus HwGetData() override;
};

// The GPU's pipeline statistics, of which GL_PRIMITIVES_GENERATED takes one. They run in two groups, each a
// global counter. A performance counter of tessellation primitives runs along with them.
class PelkPipelineStatsQuery : public PelkQueryObject {
public:
    UlxStatus HwIssueBegin(UlxQueryBeginReason reason) override;
    UlxStatus HwIssueEnd(UlxQueryEndReason reason) override;

private:
    // Statistics that start and stop together. `first` is also the id of their global counter.
    struct Group {
        UlxStatisticsGroup kind;
        u32 first;
        u32 count;
        u32 blocks;  // the mask for Pm4Op::GlobalCounters
    };
    enum class Edge { Begin, End };

    ~PelkPipelineStatsQuery() override;
    UlxStatus HwInit() override;
    UlxStatus HwGetData() override;
    std::array<Group, 2> Groups() const;
    void WriteQueryCondExecCommands(Pm4Writer& out, const Group& group, u32 dwords) const;
    void IssueSnapshot(Streams streams, const Group& group, Edge edge);
    void WriteSnapshot(Pm4Writer& out, const Group& group, Edge edge) const;

    UlxQueryObject* auxiliary = nullptr;
};
