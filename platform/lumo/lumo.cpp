#include <cstdio>

#include "phoneroot.h"
#include "ulx/device/ulxpvnif.h"

// The GLES tap library, which tools put between the driver and the kernel. This one only writes down what
// GPU memory the driver announces to it: lines "memory <context> <address> <access>" and
// "window <context> <address> <attachments>" in /data/lumo.log.

static void Log(const char* what, u32 context, const pvn_memdesc* memory, u32 flags) {
    char path[1024];
    if (!PhonePath(path, sizeof(path), "/data/lumo.log")) return;
    if (FILE* file = std::fopen(path, "a")) {
        std::fprintf(file, "%s %u 0x%llx %u\n", what, context,
                     static_cast<unsigned long long>(memory->gpuaddr), flags);
        std::fclose(file);
    }
}

extern "C" UlxStatus InitUlxLumoInterface(UlxPvnJumpTable* table, const UlxSettings*) {
    table->tapMemoryReference = [](const UlxMemReferenceData* data) {
        Log("memory", data->pvnContext, data->memory, data->access);
    };
    table->tapWindowBuffer = [](u32 context, const pvn_memdesc* memory, u32 attachments) {
        Log("window", context, memory, attachments);
    };
    return UlxStatus::Ok;
}
