#include <dlfcn.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/times.h>
#include <unistd.h>

#include <bit>
#include <csignal>
#include <cstdlib>
#include <cstring>

#include <cctype>
#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

u32 UlxOsUtils::GetProcessID() {
    return u32(getpid());
}
u32 UlxOsUtils::GetThreadID() {
    return u32(syscall(SYS_gettid));
}

extern "C" const char* __progname;
const char* UlxOsUtils::GetProcessName() {
    return __progname;
}

bool UlxOsUtils::GetModuleName(char* buffer, u32 size) {
    Dl_info info;
    if (!dladdr(reinterpret_cast<void*>(&UlxOsUtils::GetModuleName), &info) || !info.dli_fname) return false;
    Snprintf(buffer, size, "%s", info.dli_fname);
    return true;
}

UlxStatus UlxOsUtils::ThreadCreate(void* (*function)(void*), void* argument, pthread_t* thread) {
    return pthread_create(thread, nullptr, function, argument) == 0 ? UlxStatus::Ok : UlxStatus::Failed;
}

int UlxOsUtils::ThreadJoin(pthread_t thread) {
    return pthread_join(thread, nullptr);
}

UlxStatus UlxOsUtils::AtFork(void (*prepare)(), void (*parent)(), void (*child)()) {
    return pthread_atfork(prepare, parent, child) == 0 ? UlxStatus::Ok : UlxStatus::Failed;
}

void UlxOsUtils::ProcessExit(u32 status, int line, const char* function) {
    if (status != 0 && function && UlxDebugOn(kUlxDebugProcess)) {
        UlxDbgOutputMsg("Exiting the process %s from function %s and line %d with status %d",
                        GetProcessName(), function, line, int(status));
    }
    kill(getpid(), status == 0 ? SIGTERM : SIGKILL);
}

void UlxOsUtils::Usleep(u32 microseconds) {
    usleep(microseconds);
}

i32 UlxOsUtils::Timestamp() {
    tms unused;
    return i32(i64(times(&unused)) * 1000 / sysconf(_SC_CLK_TCK));
}

void UlxOsUtils::CurrentTime(i64* seconds, i32* microseconds) {
    timeval now;
    gettimeofday(&now, nullptr);
    *seconds = now.tv_sec;
    *microseconds = i32(now.tv_usec);
}

static void FillCpuSetStruct(cpu_set_t* cpus, u32 mask) {
    CPU_ZERO(cpus);
    for (u32 cpu : UlxSetBits(mask)) CPU_SET(cpu, cpus);
}

static int SetAffinity(pid_t id, u32 mask) {
    cpu_set_t cpus;
    FillCpuSetStruct(&cpus, mask);
    return sched_setaffinity(id, sizeof(mask), &cpus);
}

int UlxOsUtils::SetProcessAffinity(u32 mask) {
    return SetAffinity(getpid(), mask);
}
int UlxOsUtils::SetThreadAffinity(u32 mask) {
    return SetAffinity(pid_t(GetThreadID()), mask);
}

static bool ReadCpuList(const char* path, char (&list)[4096]) {
    FILE* file = std::fopen(path, "r");
    if (!file) return false;
    std::size_t length = std::fread(list, 1, sizeof(list) - 1, file);
    std::fclose(file);
    list[length] = 0;
    return length != 0;
}

u32 UlxOsUtils::CpuGetOnlineCount(u32* mask) {
    char list[4096];
    return ReadCpuList("/sys/devices/system/cpu/online", list) ? CpuCountOnline(list, mask) : 0;
}

u32 UlxOsUtils::CpuGetTotalCount() {
    char list[4096];
    return ReadCpuList("/sys/devices/system/cpu/present", list) ? CpuCountPresent(list) : 1;
}

u32 UlxOsUtils::CpuCountOnline(const char* list, u32* mask) {
    constexpr u32 kMaskBits = 32;
    u32 count = 0;
    u32 last = 0;
    bool endsRange = false;
    *mask = 0;
    while (*list) {
        if (!std::isdigit(u8(*list))) {
            endsRange |= *list++ == '-';
            continue;
        }
        char* end;
        u32 number = u32(std::strtoul(list, &end, 10));
        list = end;
        if (!endsRange) {
            ++count;
            if (number < kMaskBits) *mask |= 1u << number;
            last = number;
        } else if (number < kMaskBits && number > last) {
            count += number - last;
            for (u32 cpu = last + 1; cpu <= number; ++cpu) *mask |= 1u << cpu;
        }
        endsRange = false;
    }
    return count;
}

u32 UlxOsUtils::CpuCountPresent(const char* list) {
    constexpr u32 kMaxCount = 10;
    const char* dash = std::strchr(list, '-');
    u32 start = 0, end = 0;
    for (const char* at = list; *at && at != dash;) {
        if (!std::isdigit(u8(*at))) {
            ++at;
            continue;
        }
        char* behind;
        start = u32(std::strtoul(at, &behind, 10));
        at = behind;
    }
    if (dash) end = u32(std::strtoul(dash + 1, nullptr, 10));
    if (end < start) {
        LogSystem("invalid start (%u) and end (%u) values, returning default of 1", start, end);
        return 1;
    }
    if (end - start >= kMaxCount) {
        LogSystem("numCores detected greater than %u returning default of 1", kMaxCount);
        return 1;
    }
    return end - start + 1;
}

void* UlxOsUtils::MallocAligned(u32 size, u32 alignment) {
    void* memory;
    return std::has_single_bit(alignment) && posix_memalign(&memory, alignment, size) == 0 ? memory : nullptr;
}

void UlxOsUtils::FreeAligned(void* memory) {
    std::free(memory);
}

u32 UlxOsUtils::PageSize() {
    return u32(sysconf(_SC_PAGESIZE));
}

UlxStatus UlxOsUtils::MemoryProtect(void* address, u32 size, u32 access) {
    static_assert(PROT_READ == 1 && PROT_WRITE == 2);
    u32 withinPage = PageSize() - 1;
    if ((reinterpret_cast<std::uintptr_t>(address) | size) & withinPage) return UlxStatus::Failed;
    return mprotect(address, size, int(access & 3)) == 0 ? UlxStatus::Ok : UlxStatus::Failed;
}
