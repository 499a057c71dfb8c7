#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>

#include "log/profiler/ulxprofmanager.h"
#include "ulx/command/programchecks.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/program/ulxprogramhwmetadata.h"
#include "ulx/program/ulxprogramresult.h"
#include "ulx/program/ulxshadercompiler.h"
#include "ulx/tiling/ulxrenderinglayout.h"

namespace {

constexpr int kRefused = -1;

// The caller's buffer, which may be missing or too small.
class Output {
public:
    Output(void* buffer, u32 size) : next(static_cast<u8*>(buffer)), room(buffer ? size : 0) {}

    // Both return the size of the whole.
    template <class Record>
    int AppendWhatFits(const Record& record) {
        Append(&record, std::min<u32>(room, sizeof record));
        return sizeof record;
    }
    int AppendIfAllFits(const void* bytes, u32 size) {
        if (bytes && size <= room) Append(bytes, size);
        return int(size);
    }

private:
    void Append(const void* bytes, u32 size) {
        next = std::copy_n(static_cast<const u8*>(bytes), size, next);
        room -= size;
    }

    u8* next;
    u32 room;
};

// Takes the next piece that isn't empty off the text; empty at its end.
std::string_view NextPiece(std::string_view& text, char separator) {
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(separator)));
    const std::string_view piece = text.substr(0, text.find(separator));
    text.remove_prefix(piece.size());
    return piece;
}

using S = UlxShaderStatistics;
// For these statistics only the first value counts.
constexpr struct {
    std::string_view name;
    i32 S::* word;
} kSingleStatistics[] = {
    {"all_rpt", &S::all},
    {"alu_rpt", &S::alu},
    {"half_alu_rpt", &S::halfAlu},
    {"texld_rpt", &S::textureLoads},
    {"flow", &S::flow},
    {"nop_rpt", &S::nops},
    {"sync", &S::syncs},
    {"ssync", &S::shortSyncs},
    {"lsync", &S::longSyncs},
    {"efu_rpt", &S::elementaryFunctions},
    {"reg_footprint", &S::fullRegisters},
    {"half_reg_footprint", &S::halfRegisters},
};
// These are summed up.
constexpr std::string_view kLoads[] = {"memory.ldc_rpt",  "memory.ldgb_rpt", "memory.ldp_rpt",
                                       "memory.ldg_rpt",  "memory.ldl_rpt",  "memory.ldlw_rpt",
                                       "memory.ldlv_rpt", "memory.g2l_rpt"};
constexpr std::string_view kStores[] = {"memory.l2g_rpt",  "memory.stp_rpt",  "memory.stg_rpt",
                                        "memory.stl_rpt",  "memory.stlw_rpt", "memory.sti_rpt",
                                        "memory.stib_rpt", "memory.stgb_rpt"};

// The compiler's text has a line of names and a line of values.
UlxShaderStatistics ParseStatistics(const VOSK_METADATA_HWSHADER* shader) {
    constexpr i32 kUnknown = -1;
    UlxShaderStatistics statistics;
    if (!shader || !shader->statistics || shader->statisticsLength == ~0u) return statistics;
    std::string_view text(shader->statistics, strnlen(shader->statistics, shader->statisticsLength));
    std::string_view names = NextPiece(text, '\n'), values = NextPiece(text, '\n');

    auto add = [](i32& sum, u32 value) { sum = i32((sum == kUnknown ? 0 : u32(sum)) + value); };
    for (;;) {
        const std::string_view name = NextPiece(names, ',');
        std::string_view field = NextPiece(values, ',');
        if (name.empty() || field.empty()) break;
        field = NextPiece(field, ' ');
        i32 value = 0;
        std::from_chars(field.data(), field.data() + field.size(), value);
        for (const auto& single : kSingleStatistics) {
            if (name == single.name && statistics.*single.word == kUnknown) statistics.*single.word = value;
        }
        if (std::ranges::count(kLoads, name)) add(statistics.memoryLoads, value);
        if (std::ranges::count(kStores, name)) add(statistics.memoryStores, value);
    }
    if (statistics.fullRegisters != kUnknown) add(statistics.footprint, statistics.fullRegisters);
    if (statistics.halfRegisters != kUnknown)
        add(statistics.footprint, (u32(statistics.halfRegisters) + 1) / 2);
    return statistics;
}

int Disassemble(UlxShaderCompiler* compiler, const UlxProgramHwMetadata& shader, Output output) {
    char* text = compiler->DisassembleShader(shader.HwShaderPtr(), u32(shader.HwShaderLenInBytes()));
    const int size = text && *text ? output.AppendIfAllFits(text, u32(std::strlen(text)) + 1) : kRefused;
    UlxFree(text);
    return size;
}

UlxBinSummary Summarize(const UlxRenderingLayout& layout, std::span<const UlxBinGroupLayout> groups) {
    const UlxBinningLayout& b = layout.binning;
    const UlxBinGroupLayout first = groups.empty() ? UlxBinGroupLayout{} : groups[0];
    return {.bins = b.binsX * b.binsY,
            .binWidth = b.binWidth,
            .binHeight = b.binHeight,
            .binsX = b.binsX,
            .binsY = b.binsY,
            .groupsX = first.binsX ? b.binsX / first.binsX : 0,
            .groupsY = first.binsY ? b.binsY / first.binsY : 0,
            .groups = u32(groups.size()),
            .paddedWidth = b.binWidth * b.binsX,
            .rotation = u32(layout.rotation)};
}

UlxBinGroupRecord DescribeGroup(const UlxBinningLayout& b, u32 index) {
    const UlxBinningPass& pass = b.passes[0];
    const UlxBinGroupLayout& group = pass.groups[index];
    const u32 left = (pass.x + group.x) * b.binWidth, top = (pass.y + group.y) * b.binHeight;
    return {.index = index,
            .bins = group.binsX * group.binsY,
            .binsX = group.binsX,
            .binsY = group.binsY,
            .left = left,
            .top = top,
            .right = left + b.binWidth,
            .bottom = top + b.binHeight};
}

}  // namespace

int UlxProfManager::GetShaderStat(u32 programName, u32 shaderName, UlxShaderStatId id, u32 size,
                                  void* buffer) {
    UlxContext* context = CurrentContext();
    if (!context) return kRefused;
    const UlxRef<UlxProgram> program = AcquireProgram(context, programName);
    const UlxRef<UlxShader> shader = AcquireShader(context, shaderName);
    if (!program || !shader) return kRefused;
    if (!program->IsLinked(context)) {
        return id == UlxShaderStatId::Statistics ? int(sizeof(UlxShaderStatistics)) : kRefused;
    }

    const UlxRef<UlxLinkedProgram> linked = program->AcquireLinked(context);
    const UlxProgramHwMetadata* compiled = linked->result->hwMetadata[UlxHwShaderTypeOf(shader->Stage())];
    Output output(buffer, size);
    switch (id) {
        case UlxShaderStatId::Statistics:
            return output.AppendWhatFits(ParseStatistics(compiled ? compiled->HwMetadata() : nullptr));
        case UlxShaderStatId::Code:
            return compiled
                       ? output.AppendIfAllFits(compiled->HwShaderPtr(), u32(compiled->HwShaderLenInBytes()))
                       : 0;
        case UlxShaderStatId::Disassembly:
            return compiled ? Disassemble(context->device->shaderCompiler, *compiled, output) : kRefused;
    }
    return kRefused;
}

int UlxProfManager::GetBinStat(u32 name, UlxBinStatId id, u32 size, void* buffer) {
    const UlxContext* context = CurrentContext();
    if (!context) return kRefused;
    const auto* framebuffer =
        name ? context->framebuffers->Lookup<UlxFramebufferObject>(name) : context->api.drawFramebuffer;
    const UlxRenderingLayout* layout = framebuffer ? framebuffer->renderingLayouts[0] : nullptr;
    if (!layout || !layout->valid) return kRefused;

    const UlxBinningLayout& binning = layout->binning;
    std::span<const UlxBinGroupLayout> groups;
    if (binning.passCount) groups = {binning.passes[0].groups, binning.passes[0].groupCount};
    Output output(buffer, size);
    switch (id) {
        case UlxBinStatId::Summary:
            return output.AppendWhatFits(Summarize(*layout, groups));
        case UlxBinStatId::Groups:
            for (u32 i = 0; i < groups.size(); ++i) output.AppendWhatFits(DescribeGroup(binning, i));
            return int(groups.size() * sizeof(UlxBinGroupRecord));
    }
    return kRefused;
}
