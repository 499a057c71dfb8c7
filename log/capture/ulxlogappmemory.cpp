#include "log/capture/ulxlogappmemory.h"

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

// The kernel does the reading, and answers EFAULT where the driver would crash. The system calls are made
// directly, as a sanitizer's wrappers would object to the very reads that they are here for.

namespace {
constexpr std::size_t kSmallestPage = 4096;
// An index draw records the vertices up to its restart index, 64 Ki of up to 256 bytes.
constexpr u64 kMostPadding = 16 << 20;

std::size_t BytesToPageEnd(uintptr_t address) {
    return kSmallestPage - address % kSmallestPage;
}

std::size_t CopyFromOwnProcess(u8* destination, uintptr_t source, std::size_t size) {
    const iovec to = {destination, size};
    const iovec from = {reinterpret_cast<void*>(source), size};
    return std::size_t(std::max(0L, syscall(SYS_process_vm_readv, getpid(), &to, 1ul, &from, 1ul, 0ul)));
}

// Slower, but it also reaches device memory, and no sandbox forbids it.
std::size_t CopyThroughPipe(u8* destination, uintptr_t source, std::size_t size) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return 0;
    std::size_t copied = 0;
    while (copied < size) {
        const std::size_t piece = std::min(size - copied, BytesToPageEnd(source + copied));
        if (syscall(SYS_write, ends[1], source + copied, piece) != long(piece)) break;
        if (read(ends[0], destination + copied, piece) != ssize_t(piece)) break;
        copied += piece;
    }
    close(ends[0]);
    close(ends[1]);
    return copied;
}

bool IsReadable(u64 address) {
    u8 byte;
    return address <= UINTPTR_MAX &&
           UlxLogAppMemory::Copy(&byte, reinterpret_cast<void*>(uintptr_t(address)), 1);
}
}  // namespace

std::size_t UlxLogAppMemory::Copy(void* destination, const void* source, std::size_t size) {
    if (size == 0) return 0;
    u8* bytes = static_cast<u8*>(destination);
    const uintptr_t address = reinterpret_cast<uintptr_t>(source);
    std::size_t copied = 0;
    if (source) {
        copied = CopyFromOwnProcess(bytes, address, size);
        if (copied < size) copied += CopyThroughPipe(bytes + copied, address + copied, size - copied);
    }
    std::memset(bytes + copied, 0, size - copied);
    return copied;
}

std::size_t UlxLogAppMemory::WriteToFile(int file, const void* source, std::size_t size) {
    return std::size_t(std::max(0L, syscall(SYS_write, file, source, size)));
}

u32 UlxLogAppMemory::Strlen(const char* text) {
    for (u32 length = 0;;) {
        char piece[1024];
        const uintptr_t address = reinterpret_cast<uintptr_t>(text) + length;
        const std::size_t size = std::min(sizeof(piece), BytesToPageEnd(address));
        Copy(piece, reinterpret_cast<void*>(address), size);
        const std::size_t characters = strnlen(piece, size);
        length += u32(characters);
        if (characters < size || length > INT32_MAX) return length;
    }
}

bool UlxLogAppMemory::IsPlausible(const void* source, u64 size) {
    for (u64 offset = 0; offset + kMostPadding < size; offset += kMostPadding) {
        if (!IsReadable(reinterpret_cast<uintptr_t>(source) + offset)) return false;
    }
    return true;
}
