#pragma once

#include <pthread.h>

#include <cstdarg>
#include <cstddef>
#include <cstdio>

#include "ulx/util/ulxtypes.h"

class UlxFile;

// What the driver asks of the operating system outside GPU and window-system work.
//
// Paths are real ones: a constant path of the phone goes through PhonePath first, and files in the driver's
// own data folder are opened with OpenDataFile.
class UlxOsUtils {
public:
    // Processes and threads
    static u32 GetProcessID();
    static const char* GetProcessName();
    static u32 GetThreadID();
    static bool GetModuleName(char* buffer, u32 size);  // the file that holds the driver's code
    static UlxStatus ThreadCreate(void* (*function)(void*), void* argument, pthread_t* thread);
    static int ThreadJoin(pthread_t thread);
    static UlxStatus AtFork(void (*prepare)(), void (*parent)(), void (*child)());
    // Ends the process by a signal that leaves it the time to clean up (status 0), or none.
    static void ProcessExit(u32 status, int line, const char* function);
    static void Usleep(u32 microseconds);
    static i32 Timestamp();  // milliseconds, from an arbitrary moment
    static void CurrentTime(i64* seconds, i32* microseconds);

    // CPUs, one bit each in a mask
    static int SetProcessAffinity(u32 mask);
    static int SetThreadAffinity(u32 mask);
    static u32 CpuGetOnlineCount(u32* mask);
    static u32 CpuGetTotalCount();  // 1 to 10
    // CPUs in a list of the system's form, "0-3,6".
    static u32 CpuCountOnline(const char* list, u32* mask);
    static u32 CpuCountPresent(const char* list);

    // Memory pages and blocks for callers that bring their own alignment
    static void* MallocAligned(u32 size, u32 alignment);
    // Aligned blocks can't be resized: the answer is null, and the block stays as it is.
    static void* ReallocAligned(void* memory, u32 size, u32 alignment) { return nullptr; }
    static void FreeAligned(void* memory);
    static u32 PageSize();
    // access: 1 read, 2 write, 3 both, 0 none. Address and size are whole pages.
    static UlxStatus MemoryProtect(void* address, u32 size, u32 access);

    // One line of the system log, or of the redirection file of g_ulxDbgInfo; cut at 511 characters.
    static void LogSystem(const char* format, ...) __attribute__((format(printf, 1, 2)));
    static void LogToFile(FILE* file, const char* text, bool newline);
    // Appends to the log file that the calling thread has under this name.
    static void LogToFileThreaded(const char* name, const char* text, bool newline);

    // The length, or -1 when the text was cut; the would-be length for a size of 0. The buffer is terminated.
    static int Snprintf(char* buffer, u32 size, const char* format, ...)
        __attribute__((format(printf, 3, 4)));
    static int Vsnprintf(char* buffer, u32 size, const char* format, std::va_list arguments);

    // Opens a file in the driver's data folder. The name may be made of names that others chose: separators
    // in it become '_', so that it can't lead out of the folder. The system log tells why one can't be
    // written, and the driver goes on without it.
    static FILE* OpenDataFile(const char* mode, const char* nameFormat, ...)
        __attribute__((format(printf, 2, 3)));
    // Tells the system log if the file lacks something.
    static void CloseDataFile(FILE* file);
    // A new file that nobody else uses, for update; its path goes to `path` when that has room for it.
    static FILE* GetTempFile(char* path, u32 size);
    static FILE* GetMemoryFile(char** buffer, std::size_t* size);

    // Dynamic libraries
    static void* LibMap(const char* name);
    static void* LibMapOnPhone(const char* path);  // a constant path of the phone
    static void LibUnmap(void* library);
    static void* LibGetaddr(void* library, const char* symbol);
    // The library that wants to profile this process; null when there is none.
    static UlxFile* GetProfilerShimLibrary();

    // zlib streams. `length` is the room in the destination, and then the bytes written: 0 after a failure.
    static u32 Compress(void* destination, u32* length, const void* source, u32 sourceLength);
    static u32 Uncompress(void* destination, u32* length, const void* source, u32 sourceLength);

    static bool PreRotationEnabled();
};

// When this build was made, "Jan  2 202603:04:05": a tag of everything that another build mustn't read.
constexpr u32 kUlxBuildTimestampSize = 20;
void UlxGenerateBuildTimestamp(char (&buffer)[kUlxBuildTimestampSize]);
// What GL_VERSION says in a context of that version, with the day of the build.
const char* UlxVersionText(u32 major, u32 minor);
