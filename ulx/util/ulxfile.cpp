#include "ulx/util/ulxfile.h"

#include <libgen.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <ctime>

#include "ulx/util/ulxosutils.h"

static bool IsSeparator(char c) {
    return c == '/' || c == '\\';
}

UlxFile* UlxFile::Create(const char* path, bool relative) {
    UlxFile* file = new (std::nothrow) UlxFile;
    if (file && file->SetPath(path, relative) != UlxStatus::Ok) {
        file->Destroy();
        file = nullptr;
    }
    return file;
}

UlxFile* UlxFile::CreateCurrentModule() {
    char name[2048];
    return UlxOsUtils::GetModuleName(name, sizeof(name)) ? Create(name) : nullptr;
}

// Whether a path begins with "./" or "../".
static bool BeginsWithDots(const char* path) {
    u32 dots = u32(std::strspn(path, "."));
    return (dots == 1 || dots == 2) && IsSeparator(path[dots]);
}

UlxStatus UlxFile::SetPath(const char* newPath, bool relative) {
    path[0] = 0;
    if (!newPath) return UlxStatus::Ok;
    char base[2048] = "";
    if (relative && BeginsWithDots(newPath)) {
        if (!UlxOsUtils::GetModuleName(base, sizeof(base) - 1)) return UlxStatus::Failed;
        const char* folder = dirname(base);
        std::memmove(base, folder, std::strlen(folder) + 1);
        std::strcat(base, "/");
    }
    if (std::strlen(base) + std::strlen(newPath) >= sizeof(path)) return UlxStatus::Failed;
    std::strcpy(path, base);
    std::strcat(path, newPath);
    return UlxStatus::Ok;
}

UlxStatus UlxFile::AppendPath(const char* component) {
    u32 length = u32(std::strlen(path));
    if (length + std::strlen(component) + 2 >= sizeof(path)) return UlxStatus::Failed;
    if (length && !IsSeparator(path[length - 1]) && !IsSeparator(component[0])) path[length++] = '/';
    std::strcpy(path + length, component);
    return UlxStatus::Ok;
}

UlxStatus UlxFile::AppendExtension(const char* newExtension) {
    u32 length = u32(std::strlen(path));
    if (!length || IsSeparator(path[length - 1])) return UlxStatus::InvalidValue;
    if (length + std::strlen(newExtension) + 2 >= sizeof(path)) return UlxStatus::Failed;
    if (path[length - 1] != '.' && newExtension[0] != '.') path[length++] = '.';
    std::strcpy(path + length, newExtension);
    return UlxStatus::Ok;
}

UlxStatus UlxFile::ReplaceFileName(const char* name) {
    char* lastSeparator = std::strrchr(path, '/');
    char* old = lastSeparator ? lastSeparator + 1 : path;
    if (old - path + std::strlen(name) >= sizeof(path)) return UlxStatus::Failed;
    std::strcpy(old, name);
    return UlxStatus::Ok;
}

void UlxFile::Cleanup() {
    const char* read = path;
    char* write = path;
    char* floor = path + IsSeparator(path[0]);  // nothing before it can be taken back
    while (*read) {
        u32 length = u32(std::strcspn(read, "/\\"));
        bool isParent = length == 2 && read[0] == '.' && read[1] == '.';
        bool isCurrent = length == 1 && read[0] == '.';
        length += read[length] != 0;  // the separator goes with its component
        if (isParent && write > floor) {
            while (write > floor && IsSeparator(write[-1])) --write;
            while (write > floor && !IsSeparator(write[-1])) --write;
        } else {
            std::memmove(write, read, length);
            write += length;
            if (isParent || isCurrent) floor = write;
        }
        read += length;
    }
    *write = 0;
}

UlxStatus UlxFile::SplitPath(SplitPathData* parts) {
    if (!parts) return UlxStatus::Failed;
    *parts = {directory, baseName, extension};
    extension[0] = 0;

    char copy[sizeof(path)];  // dirname and basename write to their argument
    std::strcpy(copy, path);
    UlxOsUtils::Snprintf(directory, sizeof(directory), "%s", dirname(copy));
    std::strcpy(copy, path);
    if (UlxOsUtils::Snprintf(baseName, sizeof(baseName), "%s", basename(copy)) < 0) return UlxStatus::Failed;

    if (char* dot = std::strrchr(baseName, '.')) {
        UlxOsUtils::Snprintf(extension, sizeof(extension), "%s", dot + 1);
        *dot = 0;
    }
    return UlxStatus::Ok;
}

bool UlxFile::Exists() const {
    struct stat status;
    return stat(path, &status) == 0;
}

constexpr i64 kNanosecondsPerSecond = 1000000000;

i64 UlxFile::GetModificationTime() const {
    struct stat status;
    if (stat(path, &status) != 0) return 0;
    return status.st_mtim.tv_sec * kNanosecondsPerSecond + status.st_mtim.tv_nsec;
}

u32 UlxFile::GetRelativeTimestamp(i64 modificationTime) {
    std::tm start = {};
    start.tm_year = 2013 - 1900;
    start.tm_mday = 1;
    return u32(std::max(0.0f, float(modificationTime / kNanosecondsPerSecond - std::mktime(&start))));
}
