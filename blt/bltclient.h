#pragma once

#include <new>

#include "ulx/util/ulxtypes.h"

class BltDevice;

// The blit library has no allocator, threads or locks of its own. Its client describes itself once, in a
// BltCreate, and all that the library allocates, locks or starts goes through the callbacks in there.

enum class [[nodiscard]] BltStatus : u32 {
    Ok = 0,
    Missing = 1,      // a callback, a surface or its CPU address
    OutOfMemory = 2,  // also: there is no device for the GPU family
    NoProgram = 3,    // a blit program couldn't be built
    Invalid = 4,      // or not supported; a fast path declines with it
    TimedOut = 6,
};

#define BLT_TRY(call) \
    if (const BltStatus tried = (call); tried != BltStatus::Ok) return tried

constexpr u32 kBltFamilyPelk = 4;
constexpr u32 kBltFamilyWithShaderMemory = 5;

// GPU memory that the client lends to the device.
struct BltMemDesc {
    void* handle = nullptr;  // the client's own object
    u64 gpuAddress = 0;
    void* cpuAddress = nullptr;
    u64 size = 0;  // bytes
};

// The GPU, and how the client wants it used.
struct BltHwInfo {
    u32 familyCode = 0;
    u32 chipModelId = 0;
    u32 chipRevisionId = 0;
    bool highestBankBitValid = false;
    u32 highestBankBit = 0;  // of an address; tiled layouts depend on it
    u32 hwMode = 0;          // 0 to 4: chooses the values of static registers

    struct HwOptions {
        bool writeDstSize = false;  // blits write the destination-size registers
    } hwOptions;

    struct DevOptions {
        bool rgb10UintAltFormat = false;  // 10-bit colours take their second hardware format
        bool bit1 = false;                // from the hardware settings, for the static registers
        bool noK2dColorFill = false;
        bool noK2dRawCopy = false;  // between different formats
        bool k2dMode3 = false;      // no such raw copies either, and K2D copies run in mode 3
        bool writeBinSize = false;  // with resolves, loads and stores
    } devOptions;

    struct HwConfig {
        bool erratum = false;  // the chip has the fault that the static registers work around
        u32 maxK2dBands = 0;   // 9 bits; 0 stands for 16
    } hwConfig;

    BltMemDesc eventMem;   // what event packets write to
    BltMemDesc shaderMem;  // for programs and constants, on the GPUs that need it
};

// Every callback gets the client's handle first.
struct BltSysMemCreate {
    void* client = nullptr;
    void* (*allocSysMem)(void* client, size_t size) = nullptr;  // zero-filled
    void (*freeSysMem)(void* client, void* memory) = nullptr;
};

using BltThreadFunc = void* (*)(void* argument);
using BltThread = uintptr_t;

// With all of these the library may copy on several threads, which call them too.
struct BltSyncCallbacks {
    void* (*createMutex)(void* client) = nullptr;
    void (*destroyMutex)(void* client, void* mutex) = nullptr;
    void (*lockMutex)(void* client, void* mutex) = nullptr;
    void (*unlockMutex)(void* client, void* mutex) = nullptr;
    void* (*createSemaphore)(void* client) = nullptr;  // with a count of 0
    void (*destroySemaphore)(void* client, void* semaphore) = nullptr;
    void (*waitSemaphore)(void* client, void* semaphore) = nullptr;
    // Returns Ok, TimedOut or Invalid.
    BltStatus (*waitWithTimeoutSemaphore)(void* client, void* semaphore, u32 milliseconds) = nullptr;
    void (*unlockSemaphore)(void* client, void* semaphore) = nullptr;
    BltStatus (*createThread)(void* client, BltThreadFunc entry, void* argument, BltThread* thread) = nullptr;
    void (*terminateWaitThread)(void* client, BltThread thread) = nullptr;  // joins it
    u32 (*incAtomic)(void* client, u32* value) = nullptr;                   // returns the new value
    u32 (*getOnlineCountCpu)(void* client, u32* mask) = nullptr;            // a bit for each online CPU
    u32 (*getTotalCountCpu)(void* client) = nullptr;
    void (*setThreadAffinityCpu)(void* client, u32 cpu) = nullptr;  // of the calling thread

    bool IsComplete() const;
};

struct BltCreate {
    BltSysMemCreate memory;
    BltSyncCallbacks sync;
    BltHwInfo hw;
    void (*logSystem)(const char* format, ...) = nullptr;

    BltDevice* device = nullptr;  // the result
};

// The client's heap.
class BltSysMem {
public:
    // Allocates the object itself from that heap; null when that fails.
    static BltSysMem* Create(const BltSysMemCreate& create);
    void Destroy() { Free(this); }

    // Zero-filled; null when memory is short, or the size doesn't fit the address space.
    void* Alloc(u64 size) const;
    void Free(void* memory) const;

private:
    explicit BltSysMem(const BltSysMemCreate& create) : heap(create) {}

    const BltSysMemCreate heap;
};

// A zero-filled array of plain records on the client's heap, for as long as the object lives.
template <class T>
class BltArray {
public:
    explicit BltArray(const BltSysMem* sysMem) : sysMem(sysMem) {}
    ~BltArray() { sysMem->Free(elements); }
    BltArray(const BltArray&) = delete;
    BltArray& operator=(const BltArray&) = delete;

    // Replaces the elements. Returns false when memory is short.
    [[nodiscard]] bool Alloc(u64 count) {
        sysMem->Free(elements);
        u64 size;
        const bool overflows = __builtin_mul_overflow(count ? count : 1, sizeof(T), &size);
        elements = overflows ? nullptr : static_cast<T*>(sysMem->Alloc(size));
        return elements != nullptr;
    }
    T* Data() const { return elements; }
    T& operator[](size_t index) const { return elements[index]; }

private:
    const BltSysMem* const sysMem;
    T* elements = nullptr;
};

// The base of all objects of the library that live on the client's heap:
//
//     Thing* thing = new (sysMem) Thing(sysMem);  // null when memory is short
//     delete thing;
class BltBase {
public:
    static void* operator new(size_t size, BltSysMem* sysMem) noexcept { return sysMem->Alloc(size); }
    static void operator delete(BltBase* object, std::destroying_delete_t);

    virtual ~BltBase() = default;
    BltBase& operator=(const BltBase&) = delete;

protected:
    explicit BltBase(BltSysMem* sysMem) : sysMem(sysMem) {}
    BltBase(const BltBase&) = default;

    BltSysMem* const sysMem;
};

// The client's locks, semaphores and threads.
class BltSyncUtils final : public BltBase {
public:
    static BltSyncUtils* Create(BltSysMem* sysMem, void* client, const BltSyncCallbacks& callbacks) {
        return new (sysMem) BltSyncUtils(sysMem, client, callbacks);
    }
    void Destroy() { delete this; }

    void* MutexCreate() const { return os.createMutex(client); }
    void MutexDestroy(void* mutex) const { os.destroyMutex(client, mutex); }
    void MutexLock(void* mutex) const { os.lockMutex(client, mutex); }
    void MutexUnlock(void* mutex) const { os.unlockMutex(client, mutex); }

    void* SemaphoreCreate() const { return os.createSemaphore(client); }
    void SemaphoreDestroy(void* semaphore) const { os.destroySemaphore(client, semaphore); }
    void SemaphoreWait(void* semaphore) const { os.waitSemaphore(client, semaphore); }
    BltStatus SemaphoreWaitWithTimeout(void* semaphore, u32 milliseconds) const {
        return os.waitWithTimeoutSemaphore(client, semaphore, milliseconds);
    }
    void SemaphoreUnlock(void* semaphore) const { os.unlockSemaphore(client, semaphore); }

    BltStatus ThreadCreate(BltThreadFunc entry, void* argument, BltThread* thread) const {
        return os.createThread(client, entry, argument, thread);
    }
    void ThreadTerminateWait(BltThread thread) const { os.terminateWaitThread(client, thread); }
    u32 AtomicInc(u32* value) const { return os.incAtomic(client, value); }

    u32 CpuGetOnlineCount(u32* mask) const { return os.getOnlineCountCpu(client, mask); }
    u32 CpuGetTotalCount() const { return os.getTotalCountCpu(client); }
    void CpuSetThreadAffinity(u32 cpu) const { os.setThreadAffinityCpu(client, cpu); }

private:
    BltSyncUtils(BltSysMem* sysMem, void* client, const BltSyncCallbacks& callbacks)
        : BltBase(sysMem), client(client), os(callbacks) {}

    void* const client;
    const BltSyncCallbacks os;
};
