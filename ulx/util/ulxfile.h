#pragma once

#include "ulx/util/ulxtypes.h"

// Where the driver writes its files on the phone.
constexpr char kUlxDataFolder[] = "/data/vendor/gpu/";

// A path that is put together step by step. Opens nothing.
//
// Operations return Failed, and leave the path alone, when the result would be too long.
class UlxFile {
public:
    // Null when memory is short or the path is too long.
    static UlxFile* Create(const char* path, bool relative = false);
    static UlxFile* CreateCurrentModule();  // the file that holds the driver's code
    void Destroy() { delete this; }

    const char* GetPath() const { return path; }
    // A relative path that begins with "./" or "../" counts from the folder of the driver library. The path
    // is empty after a failure, and for a null one.
    UlxStatus SetPath(const char* newPath, bool relative = false);

    // Both insert the "/" or "." that is missing. A path without a name gets no extension (InvalidValue).
    UlxStatus AppendPath(const char* component);
    UlxStatus AppendExtension(const char* newExtension);
    // Puts another name behind the last separator.
    UlxStatus ReplaceFileName(const char* name);
    // Takes out each ".." with the component before it.
    void Cleanup();
    // The paths of the phone name no variables, so the path stays as it is.
    UlxStatus ExpandEnvironmentVars() { return UlxStatus::Ok; }

    struct SplitPathData {
        const char* directory;
        const char* baseName;  // without the extension
        const char* extension;
    };
    // The parts stay valid until the next split.
    UlxStatus SplitPath(SplitPathData* parts);

    bool Exists() const;
    // When the file was modified, in nanoseconds; 0 when that can't be told.
    i64 GetModificationTime() const;
    // A modification time as the keys of stored binaries have it: seconds since the start of 2013, local
    // time, rounded to 24 bits.
    static u32 GetRelativeTimestamp(i64 modificationTime);

private:
    char path[1024] = {};
    char directory[1024] = {};
    char baseName[256] = {};
    char extension[32] = {};
};
