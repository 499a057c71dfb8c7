#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "tosc.h"

// A client of the compiler library as the driver is one: gives it memory and limits, compiles and
// links, and takes everything back at the end.

constexpr ToscStage kVertex = ToscStage::Vertex;
constexpr ToscStage kFragment = ToscStage::Fragment;
constexpr ToscStage kCompute = ToscStage::Compute;

struct Source {
    ToscStage stage;
    const char* text;
};

struct LinkOptions {
    bool separable = false;
    bool xfbInterleaved = true;
    std::vector<const char*> xfbVaryings = {};
    std::vector<std::pair<const char*, uint32_t>> attributes = {};
    std::string driverData = "stamp";
};

class CompilerTest : public testing::Test {
protected:
    void SetUp() override;
    void TearDown() override;  // fails when the library kept memory

    // The shader's binary; empty when it doesn't compile. The log is in `log`.
    std::string Compile(const Source& source);

    // Compile and link; the result is freed with the next link or at the end.
    int Link(const std::vector<Source>& sources, const LinkOptions& options = {});
    int LinkBinaries(const std::vector<std::string>& shaders, const LinkOptions& options = {});
    int Load(const std::string& programBinary);
    std::string ProgramBinary() const { return {static_cast<const char*>(result.binary), result.binarySize}; }

    const TOSC_METADATA_HWSHADER* Stage(ToscStage stage, bool binning = false) const;
    const VOSK_METADATA_HWSHADER& Hardware(ToscStage stage) const { return *Stage(stage)->hardware; }

    // The symbols of a list, one a line: name, type, and what else isn't at its default.
    std::string Symbols(ToscStage stage, ToscSymbolList list) const;

    void* context = nullptr;
    TOSC_CLIENT_INTERFACE client{};
    TOSC_METADATA_FREE freeRecord{};
    TOSC_LINKPROGRAM_RESULT result{};
    std::string log;
    std::map<uint32_t, uint32_t> limits;
    int liveBlocks = 0;
};
