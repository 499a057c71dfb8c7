#include <fcntl.h>
#include <stdio_ext.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>

#include "androidlog.h"
#include "phoneroot.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"

constexpr u32 kPathSize = 1024;

void UlxOsUtils::LogSystem(const char* format, ...) {
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);

    // The redirection can't take the text without an open file, or on a full disk.
    FILE* file = g_ulxDbgInfo.redirectLog ? g_ulxDbgInfo.redirectFile : nullptr;
    LogToFile(file, text, true);
    if (!file || std::ferror(file)) __android_log_print(kAndroidLogInfo, "Kestrix", "%s", text);
}

void UlxOsUtils::LogToFile(FILE* file, const char* text, bool newline) {
    if (!file) return;
    std::fprintf(file, newline ? "%s\n" : "%s", text);
    std::fflush(file);
}

void UlxOsUtils::LogToFileThreaded(const char* name, const char* text, bool newline) {
    if (!name) return;
    FILE* file = OpenDataFile("a", "%s_%u_%u.log", name, GetProcessID(), GetThreadID());
    if (!file) return;
    LogToFile(file, text, newline);
    CloseDataFile(file);
}

int UlxOsUtils::Vsnprintf(char* buffer, u32 size, const char* format, std::va_list arguments) {
    int length = std::vsnprintf(buffer, size, format, arguments);
    return size != 0 && length >= 0 && u32(length) >= size ? -1 : length;
}

int UlxOsUtils::Snprintf(char* buffer, u32 size, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    int length = Vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

static void ReplaceSeparators(char* name) {
    while ((name = std::strchr(name, '/'))) *name = '_';
}

FILE* UlxOsUtils::OpenDataFile(const char* mode, const char* nameFormat, ...) {
    char path[kPathSize];
    if (!PhonePath(path, sizeof(path), kUlxDataFolder)) return nullptr;
    u32 folderLength = u32(std::strlen(path));
    std::va_list arguments;
    va_start(arguments, nameFormat);
    int length = Vsnprintf(path + folderLength, sizeof(path) - folderLength, nameFormat, arguments);
    va_end(arguments);
    if (length < 0) return nullptr;
    ReplaceSeparators(path + folderLength);
    FILE* file = std::fopen(path, mode);
    if (!file && mode[0] != 'r') LogSystem("%s can't be written: %s", path, std::strerror(errno));
    return file;
}

void UlxOsUtils::CloseDataFile(FILE* file) {
    const bool isCut = std::ferror(file);
    if (isCut) __fpurge(file);  // nothing may follow the gap
    if (std::fclose(file) != 0 || isCut)
        LogSystem("A file in %s is incomplete, the disk may be full", kUlxDataFolder);
}

// Null, with errno EEXIST when there is something of this name, be it a link.
static FILE* CreateNewFile(const char* path) {
    int descriptor = open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (descriptor < 0) return nullptr;
    FILE* file = fdopen(descriptor, "w+b");
    if (!file) {
        close(descriptor);
        unlink(path);
    }
    return file;
}

FILE* UlxOsUtils::GetTempFile(char* path, u32 size) {
    constexpr u32 kMaxTries = 1000;
    static std::atomic<u32> s_counter;
    auto nextNumber = [] { return ++s_counter | GetProcessID() << 12; };

    char program[256];
    Snprintf(program, sizeof(program), "%s", GetProcessName());
    ReplaceSeparators(program);
    if (program[0] == '.') program[0] = '_';
    char programFolder[300];
    Snprintf(programFolder, sizeof(programFolder), "/data/data/%s/", program);

    const char* const folders[] = {"/sdcard/", "/storage/sdcard1/", kUlxDataFolder, programFolder};
    u32 number = nextNumber();
    for (const char* folder : folders) {
        char candidate[kPathSize];
        if (!PhonePath(candidate, sizeof(candidate) - sizeof("12345678.tmp"), folder)) continue;
        char* name = candidate + std::strlen(candidate);
        for (u32 i = 0; i < kMaxTries; ++i) {
            std::sprintf(name, "%x.tmp", number);
            if (FILE* file = CreateNewFile(candidate)) {
                bool fits = path && std::strlen(candidate) < size;
                if (path && size) std::strcpy(path, fits ? candidate : "");
                return file;
            }
            if (errno != EEXIST) break;
            number = nextNumber();
        }
    }
    if (path && size) path[0] = 0;
    return nullptr;
}

FILE* UlxOsUtils::GetMemoryFile(char** buffer, std::size_t* size) {
    return buffer && size ? open_memstream(buffer, size) : nullptr;
}
