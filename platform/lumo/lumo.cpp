#include <cstdio>

#include "platform/phonefile.h"
#include "ulx/device/ulxpvnif.h"

// The GLES tap library, which tools put between the driver and the kernel. This one only writes down what
// GPU memory the driver announces to it: lines "memory <context> <address> <access>" and
// "window <context> <address> <attachments>" in /data/lumo.log.

static void Log(const char* what, u32 context, const pvn_memdesc* memory, u32 flags) {
    char line[128];
    std::snprintf(line, sizeof line, "%s %u 0x%llx %u\n", what, context,
                  static_cast<unsigned long long>(memory->gpuaddr), flags);
    AppendToPhoneFile("/data/lumo.log", line);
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
