/*
 * Writes command words as hexadecimal text, one to a line, the submitted ones into one file and
 * those of chained slices into another. The slices are found by the references that
 * UlxCmdBuf::AddIndirectBufferReference left in the chunk.
 */
#include "ulx/stream/ulxcmddump.h"

#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

UlxCmdDump* UlxCmdDump::Create(const UlxContext* context, const UlxCmdMgr* cmdMgr) {
    UlxCmdDump* dump = new (std::nothrow) UlxCmdDump;
    if (!dump) return nullptr;
    u32 process = UlxOsUtils::GetProcessID();
    dump->submitted = UlxOsUtils::OpenDataFile("wt", "cmdbuf_%d_%p_%p.log", process, context, cmdMgr);
    dump->chained = UlxOsUtils::OpenDataFile("wt", "ib_cmdbuf_%d_%p_%p.log", process, context, cmdMgr);
    if (dump->submitted && dump->chained) return dump;
    delete dump;
    return nullptr;
}

void UlxCmdDump::Destroy() {
    delete this;
}

UlxCmdDump::~UlxCmdDump() {
    if (submitted) UlxOsUtils::CloseDataFile(submitted);
    if (chained) UlxOsUtils::CloseDataFile(chained);
}

static void WriteDwords(FILE* file, const u32* dwords, u32 count) {
    for (u32 i = 0; i < count; ++i) std::fprintf(file, "%08x\n", dwords[i]);
    // Hands the text to the system now, so that it isn't lost if the process dies.
    std::fflush(file);
}

void UlxCmdDump::DumpBuffer(const UlxBufferDesc& chunk, u32 startDwords, u32 dwords) {
    std::fprintf(submitted, "// IB1 GPUADDR: %016llx\n",
                 static_cast<unsigned long long>(chunk.GpuAddress(startDwords)));
    WriteDwords(submitted, chunk.cpuAddress + startDwords, dwords);
    for (const UlxIndirectBufferRef* ref = chunk.indirectBufferRefs; ref; ref = ref->next) {
        // One unsigned comparison checks both ends: with start 40 and 20 words, position 45 gives
        // 5 and passes, while 10 wraps round and fails.
        if (ref->position - startDwords < dwords) WriteDwords(chained, ref->dwords, ref->sizeDwords);
    }
}
