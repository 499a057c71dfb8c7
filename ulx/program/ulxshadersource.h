#pragma once

#include <string_view>

#include "ulx/device/ulxsettingvalues.h"
#include "ulx/program/ulxshaderstages.h"
#include "ulx/util/ulxtypes.h"

// What a shader was compiled from: the hash of its source, and a digest of the source and of all that the
// compiler was told beside it.
struct UlxShaderId {
    u32 hash = 0;
    u64 digest = 0;

    bool operator==(const UlxShaderId&) const = default;
};

// The text of a shader, with a hash by which blob caches know it.
class UlxShaderSource {
public:
    UlxShaderSource() = default;
    ~UlxShaderSource() { Clear(); }
    UlxShaderSource(const UlxShaderSource&) = delete;
    UlxShaderSource& operator=(const UlxShaderSource&) = delete;

    // The strings one after the other. A missing or negative length means a terminated string. When memory is
    // short there is no text.
    UlxStatus Set(u32 count, const char* const* strings, const i32* lengths);
    void TakeFrom(UlxShaderSource* other);
    void Clear();

    bool Exists() const { return text; }
    std::string_view Text() const { return text ? std::string_view(text, size - 1) : std::string_view(); }
    const char* CText() const { return text; }  // ends with a zero
    u32 Size() const { return size; }           // with that zero
    u32 Hash() const { return hash; }

    // For who debugs a program without its sources: the shader is written to a file in the driver's data
    // folder, or replaced by one from there.
    void SubstituteShader(UlxShaderStage stage, UlxShaderSubstitutionMode mode);

private:
    UlxStatus LoadSubstitute(const char* stageName);
    void Paint();
    void Replace(std::string_view substitute);

    char* text = nullptr;
    u32 size = 0;
    u32 hash = 0;
};
