#pragma once

#include "kestrixchips.h"
#include "tests/harness/gltest.h"

// A way in which the driver may render. None of them may change a pixel or a query's result.
struct RenderWay {
    std::string name;
    std::map<std::string, int64_t> settings;
    uint32_t chip = 0;
    bool preempted = false;
    bool late = false;
    // For BlitTest: the context's GPU work must not write the unprotected images of the tests.
    bool protectedContext = false;
};
inline std::ostream& operator<<(std::ostream& out, const RenderWay& way) {
    return out << way.name;
}

constexpr int kDirect = 0, kHwVizBinning = 1, kBinning = 2;

// With so little GMEM a bin of colour and depth has at most 128 x 96 pixels.
inline GlSetup SetupFor(const RenderWay& way, GlSetup setup = {}) {
    setup.chip = way.chip;
    setup.preempted = way.preempted;
    setup.late = way.late;
    setup.settings.insert(way.settings.begin(), way.settings.end());
    setup.settings.insert({{"gmemSize", 104}, {"ccuUnitCount", 1}, {"ccuCacheUnitSize", 8192}});
    return setup;
}

// What the heuristics choose, and each mode by itself.
inline std::vector<RenderWay> RenderModes() {
    return {{"Automatic", {}},
            {"Direct", {{"renderMode", kDirect}}},
            {"Patched", {{"forcedRenderMode", kDirect}}},
            {"Binning", {{"renderMode", kBinning}, {"forcedRenderMode", kBinning}}},
            {"HwVizBinning", {{"forcedRenderMode", kHwVizBinning}}}};
}

// The same ways once more. What the GPU itself writes into recorded commands, for views and scaled bins,
// comes late then.
inline std::vector<RenderWay> AlsoLate(std::vector<RenderWay> ways) {
    for (std::size_t i = 0, count = ways.size(); i < count; ++i) {
        RenderWay way = ways[i];
        way.name += "Late";
        way.late = true;
        ways.push_back(way);
    }
    return ways;
}

// Dispatches run in front of their bucket's draws.
inline const RenderWay kDispatchesAhead = {
    "DispatchesAhead", {{"forcedRenderMode", kHwVizBinning}, {"dispatchReorderCheck", 1}}};

// Draws get their state in draw-state groups that are recorded for bins, and the flush chooses the mode.
// These are the other routes: through a visibility pass to narrow bins, and in the stream of a context that
// renders directly.
inline const RenderWay kBinnedRoute = {"Binned",
                                       {{"forcedRenderMode", kHwVizBinning},
                                        {"binMinWidth", 32},
                                        {"binMaxWidth", 32},
                                        {"binMinHeight", 16},
                                        {"binMaxHeight", 32}}};
inline const RenderWay kInlineRoute = {"Inline", {{"renderMode", kDirect}, {"drawStateGroupMask", 0}}};
inline std::vector<RenderWay> StateRoutes() {
    return {{"Usual", {}}, kBinnedRoute, kInlineRoute};
}

// The modes with features off and with flushes everywhere, the rarer ways, and every chip.
inline std::vector<RenderWay> AllWays() {
    const RenderWay variants[] = {
        {"Plain",
         {{"bucketReordering", 0},
          {"colorFenkMode", 1},
          {"depthFenkMode", 1},
          {"preemptionStyle", 0},
          {"drawStateGroupMask", 0}}},
        // Flushes come in the middle of draws, and buckets are cut into submissions.
        {"Cramped",
         {{"renderStreamChunkDwords", 256},
          {"renderStreamMaxChunks", 12},
          {"preambleChunkDwords", 256},
          {"contextChunkedPoolSize", 4096},
          {"contextChunkedPoolMaxBuffers", 3},
          {"maxRenderBuckets", 3},
          {"mainStreamChunkDwords", 256},
          {"maxMainStreamChunks", 2},
          {"binsPerSubmit", -2}}},
    };
    std::vector<RenderWay> ways = AlsoLate(RenderModes());
    for (const RenderWay& mode : RenderModes()) {
        for (RenderWay way : variants) {
            way.name = mode.name + way.name;
            way.settings.insert(mode.settings.begin(), mode.settings.end());
            ways.push_back(way);
        }
    }
    ways.push_back(
        {"ByThe3dPipe", {{"forcedRenderMode", kBinning}, {"binLoadEngine", 0}, {"binStoreEngine", 0}}});
    ways.push_back({"EarlyLoads",
                    {{"forcedRenderMode", kHwVizBinning},
                     {"earlyDepthStencilLoad", 1},
                     {"noLatestBucketContinuation", 1},
                     {"preemptionLevel", 1},
                     {"binsPerSubmit", -2}}});
    ways.push_back({"SeveralBinningPasses",
                    {{"forcedRenderMode", kHwVizBinning},
                     {"maxBinGroupsPerPass", 2},
                     {"maxBinsPerBinGroup", 1},
                     {"maxBinningPasses", 8},
                     {"binRenderOrder", 0},
                     {"commandStreamMarkers", 15},
                     {"preemptionLevel", 1}}});
    ways.push_back(kDispatchesAhead);
    ways.push_back({"NoVisibilityStream", {{"keepVisibilityStreamInactive", 1}}});
    ways.push_back({"FlagsClearedByTheGpu", {{"gpuFlagBufferInit", 1}}});
    ways.push_back({"OneBin", {{"gmemSize", 1024}}});
    const std::map<std::string, int64_t> checkpoints = {{"csPreemptionLevel", 2}};  // at each dispatch
    for (RenderWay way : RenderModes()) {
        way.name += "Preempted";
        way.settings.insert(checkpoints.begin(), checkpoints.end());
        way.preempted = true;
        ways.push_back(way);
    }
#define ADD_CHIP(model, number, revision, id) ways.push_back({"Chip" #id, {}, id});
    KESTRIX_CHIP_LIST(ADD_CHIP)
#undef ADD_CHIP
    return ways;
}

// Runs once for each way.
class RenderWayTest : public GlTest, public testing::WithParamInterface<RenderWay> {
protected:
    RenderWayTest() { setup = SetupFor(GetParam(), {.width = 200, .height = 150}); }
};

#define INSTANTIATE_FOR_WAYS(suite, ways)                      \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::ValuesIn(ways), \
                             [](const auto& info) { return info.param.name; })
