#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

namespace gpu {

// How a command reaches memory.
enum class Path : uint8_t {
    None,        // isn't looked at
    State,       // code, descriptors, constants and border colours, which the GPU loads itself
    Vertex,      // attributes and indices
    Texture,     // also what K2D reads
    Uniform,     // uniform buffers
    Storage,     // storage buffers and images; also what a visibility pass notes
    Atomic,      // their atomic updates
    StreamOut,   // transform feedback
    Color,       // colour buffers
    K2d,         // what K2D writes; it reads as textures are read
    Depth,       // depth and stencil buffers
    Lrz,         // the low-resolution depth buffer, and its fast clears
    Visibility,  // what a bin's draws learn from the visibility pass
    Resolve,     // the resolve engine
    Event,       // what events store: counts, sizes, timestamps
    Command,     // the command processor
    Prefetch,    // its prefetch, which reads streams ahead
};

enum class Access { Read, Write, Update };

// A GPU carries out commands side by side, and its caches don't know of each other. This one runs them one
// after another and has no caches, so it keeps account instead: who has touched each word last, and through
// which cache. An access that a GPU might carry out too early, or on old bytes, because no wait, flush or
// invalidate stands before it, is a fault. A store that changes nothing isn't noted: GL lets shaders store
// the same word in any order.
//
//     hazards.Begin("draw");
//     hazards.Note(Path::Color, Access::Write, address, 4);
//     hazards.Begin("dispatch");
//     hazards.Note(Path::Texture, Access::Read, address, 4);
//     hazards.TakeFaults();  // the dispatch doesn't wait for the draw
//
// It also counts the waits that no command needed.
class Hazards {
public:
    using FindMemory = std::span<uint8_t> (*)(uint64_t address);
    explicit Hazards(FindMemory findMemory) : findMemory(findMemory) {}

    // What is noted from now on belongs to this work or packet; `what` is a literal.
    void Begin(const char* what);

    void Note(Path path, Access access, uint64_t address, uint64_t bytes) {
        if (path == Path::None || bytes == 0) return;
        const uint32_t stamp = StampOf(path);
        for (uint64_t word = address / 4, last = (address + bytes - 1) / 4; word <= last; ++word) {
            Cell& cell = PageOf(word).cells[word % kPageWords];
            // Most words are touched again and again by the same draw.
            if (access != Access::Write && cell.read != stamp) Read(cell, path, word);
            if (access != Access::Read && cell.write != stamp) Write(cell, path, word);
        }
    }
    // Streams are long, and the GPU writes little of them: nothing else is looked at.
    void NotePrefetch(uint64_t address, uint64_t bytes);

    enum Cache : int8_t { General, Color, Depth, Lrz, kCaches, NoCache = -1 };
    void Flush(Cache cache);
    void Invalidate(Cache cache);
    void InvalidateRange(uint64_t start, uint64_t end);  // of the general cache

    void WaitForIdle();
    void WaitForWrites();  // of the command processor
    void WaitForEvents();  // until their values are in memory
    void HoldPrefetch();   // until the command processor has come this far
    // An event that stores its value when all work before it is done, and a wait for a value in memory.
    void StoreWhenDone(uint64_t address);
    void WaitForValue(uint64_t address);

    // The CPU and other devices don't see what a cache still holds then.
    void EndSubmission();
    void ForgetMemory(uint64_t address, uint64_t size);

    std::vector<std::string> TakeFaults() { return std::exchange(faults, {}); }

    struct Waits {
        unsigned total, idle;  // idle: they put nothing in order
    };
    Waits TakeWaits();

private:
    // Work and packets are numbered together. A stamp is such a number with a path behind it; 0 is none.
    static constexpr uint32_t kPathBits = 5, kPathMask = (1 << kPathBits) - 1;
    struct Cell {
        uint32_t write, read;  // stamps of the last ones
        std::array<uint32_t, kCaches>
            cached;      // the last access through each cache; 0: it hasn't got the word
        uint32_t value;  // in the general cache
    };
    static constexpr uint32_t kPageWords = 1024;
    struct Page {
        std::array<Cell, kPageWords> cells;
        const uint8_t* bytes;  // no span: its constructor would touch every page of a chunk
        std::size_t size;
    };
    // In large pages of the CPU: to touch so much memory in small ones first takes longer than to draw.
    // There are several to a chunk, as its ends may lie in small ones. It isn't aligned to large ones, for
    // an application's own allocator may end the process if it is asked for that.
    struct alignas(4096) Chunk {
        std::array<Page, (8 << 20) / sizeof(Page)> pages;
    };
    struct Recent {
        uint64_t number = ~uint64_t(0);
        Page* page = nullptr;
    };
    struct Wait {
        uint32_t until;  // all before it is done
        bool needed;
    };
    using Progress = std::array<uint32_t, kCaches>;

    uint32_t StampOf(Path path) const { return now << kPathBits | uint32_t(path); }
    Page& PageOf(uint64_t word) {
        uint64_t number = word / kPageWords;
        Recent& recent = recents[number % recents.size()];
        if (recent.number != number) recent = {number, &FindPage(number)};
        return *recent.page;
    }
    Page& FindPage(uint64_t number);

    void Read(Cell& cell, Path path, uint64_t word);
    void Write(Cell& cell, Path path, uint64_t word);
    void CheckBehindWrite(const Cell& cell, Path path, uint64_t word);
    void CheckBehindRead(const Cell& cell, Path path, uint64_t word);
    void CheckBehindCpu(Cell& cell, uint64_t word);

    void Finish(uint32_t until, const Progress& flushes);
    void Need(uint32_t work, Cache flushed);
    void Report(const char* reason, uint32_t earlier, Path path, uint64_t word);
    void ReportDirty(const char* reason, Cache cache);
    const char* NameOf(uint32_t number) const;
    std::string Since(uint32_t number) const;

    FindMemory findMemory;
    std::vector<std::unique_ptr<Chunk>> chunks;
    std::unordered_map<uint64_t, Page*> pages;
    std::vector<Page*> spare;
    std::array<Recent, 64> recents;

    uint32_t now = 1;
    uint32_t idle = 0;      // all work up to here is done,
    uint32_t written = 0;   // all that the command processor has written is in memory,
    uint32_t stored = 0;    // and what events have stored;
    uint32_t prefetch = 0;  // the prefetch can't be ahead of this.
    Progress lastWrite = {}, flushIssued = {}, flushed = {}, invalidated = {};
    struct {
        uint64_t address;
        uint32_t number;
        Progress flushes;
    } timestamp = {};

    std::vector<Wait> waits;
    Waits forgottenWaits = {};  // still to be taken
    std::array<std::vector<uint32_t>, kCaches> flushes;
    std::pair<uint32_t, Cache> lastNeed = {};

    std::deque<std::pair<uint32_t, const char*>> journal;
    std::set<std::tuple<const char*, const char*, const char*, Path, Path>> reported;
    std::vector<std::string> faults;
};

}  // namespace gpu
