#pragma once

#include <cstdio>

#include "ulx/memory/ulxmempool.h"

class UlxCmdMgr;

// Writes the submitted commands as text into the driver's data folder, where the setting pm4Dump asks for it:
// what is submitted into one file, what it chains into another.
class UlxCmdDump {
public:
    // Null when the files can't be written.
    static UlxCmdDump* Create(const UlxContext* context, const UlxCmdMgr* cmdMgr);
    void Destroy();

    void DumpBuffer(const UlxBufferDesc& chunk, u32 startDwords, u32 dwords);

private:
    UlxCmdDump() = default;
    ~UlxCmdDump();

    FILE* submitted = nullptr;
    FILE* chained = nullptr;
};
