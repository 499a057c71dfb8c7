/*
 * Keeps a shader's source as one terminated block with its size and a hash, and can write it to a
 * file or swap it for another text. Set joins the strings and computes the hash, which then names
 * the files that SubstituteShader writes or looks for. Replacements go through Set as well, so
 * afterwards size and hash are those of the new text.
 */
#include "ulx/program/ulxshadersource.h"

#include <array>
#include <atomic>
#include <cstring>
#include <utility>

#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxosutils.h"

// CRC-32, most significant bit first, over the text and its terminator.
static u32 Hash(const char* bytes, u32 size) {
    constexpr u32 kPolynomial = 0x04C11DB7;
    // Built at compile time: what each top byte leaves after eight shifts. For byte 1, seven
    // shifts bring its bit to the top and the eighth drops it, leaving 0x04C11DB7.
    static constexpr auto kTable = [] {
        std::array<u32, 256> table = {};
        for (u32 byte = 0; byte < table.size(); ++byte) {
            u32 rest = byte << 24;
            for (u32 bit = 0; bit < 8; ++bit) rest = rest << 1 ^ (rest >> 31 ? kPolynomial : 0);
            table[byte] = rest;
        }
        return table;
    }();

    // The loop below needs four bytes to start from, so a text of up to two characters, with its
    // zero, hashes to 0.
    if (size < sizeof(u32)) return 0;
    u32 first;
    std::memcpy(&first, bytes, sizeof first);
    // The first four bytes fill the register, inverted. Each later byte enters at the bottom while
    // the byte pushed out at the top picks the table entry.
    u32 hash = ~__builtin_bswap32(first);
    for (u32 i = sizeof first; i < size; ++i) hash = (hash << 8 | u8(bytes[i])) ^ kTable[hash >> 24];
    return ~hash;
}

void UlxShaderSource::Clear() {
    UlxFree(text);
    text = nullptr;
    size = hash = 0;
}

// Clearing first means the swaps leave the other source empty. It must not be this same object,
// whose text would be lost.
void UlxShaderSource::TakeFrom(UlxShaderSource* other) {
    Clear();
    std::swap(text, other->text);
    std::swap(size, other->size);
    std::swap(hash, other->hash);
}

UlxStatus UlxShaderSource::Set(u32 count, const char* const* strings, const i32* lengths) {
    auto length = [&](u32 i) {
        return lengths && lengths[i] >= 0 ? u32(lengths[i]) : u32(std::strlen(strings[i]));
    };
    // The old text goes before the new is read, so the strings must not point into it. After any
    // failure below the source is empty.
    Clear();
    // Starts at 1 for the terminator: "ab" and "c" give 4.
    u32 sum = 1;
    for (u32 i = 0; i < count; ++i) {
        if (__builtin_add_overflow(sum, length(i), &sum)) return UlxStatus::OutOfMemory;
    }
    text = static_cast<char*>(UlxCalloc(sum, 0, UlxMemType::GLShader));
    if (!text) return UlxStatus::OutOfMemory;
    char* end = text;
    for (u32 i = 0; i < count; ++i) end = static_cast<char*>(mempcpy(end, strings[i], length(i)));
    *end = 0;
    size = sum;
    hash = ::Hash(text, size);
    return UlxStatus::Ok;
}

constexpr char kSubstituteFile[] = "GLSL_%s_%08x_%s.txt";

void UlxShaderSource::SubstituteShader(UlxShaderStage stage, UlxShaderSubstitutionMode mode) {
    constexpr const char* kStages[kUlxShaderStageCount] = {"VS", "FS", "GS", "TCS", "TES", "CS"};
    const char* stageName = kStages[u32(stage)];
    if (mode == UlxShaderSubstitutionMode::Dump) {
        FILE* file = UlxOsUtils::OpenDataFile("wb", kSubstituteFile, stageName, hash, "Orig");
        if (!file) return;
        std::fwrite(text, 1, Text().size(), file);
        UlxOsUtils::CloseDataFile(file);
    } else if (mode != UlxShaderSubstitutionMode::Off && LoadSubstitute(stageName) != UlxStatus::Ok &&
               mode == UlxShaderSubstitutionMode::ReplaceOrPaint && stage == UlxShaderStage::Fragment) {
        Paint();
    }
}

// Failed: there is no file for this shader.
UlxStatus UlxShaderSource::LoadSubstitute(const char* stageName) {
    FILE* file = UlxOsUtils::OpenDataFile("rb", kSubstituteFile, stageName, hash, "Subst");
    if (!file) return UlxStatus::Failed;
    std::fseek(file, 0, SEEK_END);
    long fileSize = std::ftell(file);
    std::rewind(file);
    auto content = static_cast<char*>(UlxCalloc(u32(fileSize) + 1, 0, UlxMemType::GLShader));
    if (content && fileSize >= 0) {
        // Uses the count that was really read, so a short read gives a shorter text. Replace
        // copies it, and the buffer can be freed right after.
        Replace({content, std::fread(content, 1, u32(fileSize), file)});
    }
    UlxFree(content);
    std::fclose(file);
    return UlxStatus::Ok;
}

// One colour a shader, so that each can be told on the screen.
void UlxShaderSource::Paint() {
    constexpr u8 kHues[][3] = {{0, 0, 1}, {0, 1, 0}, {1, 0, 0}, {0, 1, 1}, {1, 1, 0}, {1, 0, 1}};
    constexpr float kShades[] = {1.0f, 0.5f, 0.75f, 0.25f};
    // Shared by all shaders, so colours follow the order of painting and repeat after 24. Number 7
    // takes hue 7 % 6 = 1 and shade 7 / 6 = 1, a green of 0.50.
    static std::atomic<u32> painted = 0;
    u32 color = painted++ % (std::size(kHues) * std::size(kShades));
    const u8* hue = kHues[color % std::size(kHues)];
    float shade = kShades[color / std::size(kHues)];
    char shader[80];
    UlxOsUtils::Snprintf(shader, sizeof shader,
                         "void main(void) { gl_FragColor = vec4(%1.2f, %1.2f, %1.2f, 1.0); }", hue[0] * shade,
                         hue[1] * shade, hue[2] * shade);
    Replace(shader);
}

// Without memory the application's source stays.
void UlxShaderSource::Replace(std::string_view substitute) {
    const char* string = substitute.data();
    const i32 length = i32(substitute.size());
    // Built apart, so that a failed Set empties this object and not the current source.
    UlxShaderSource made;
    if (made.Set(1, &string, &length) == UlxStatus::Ok) TakeFrom(&made);
}
