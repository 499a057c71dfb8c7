// What orders accesses to memory.
//
// A wait for idle, or for the value of a timestamp event, finishes all work before it, and the flushes among
// it. Flushes and invalidates by themselves wait for nothing. Without a wait, these are in order: the stages
// of the render backend and the resolve engine; what K2D writes among itself; stream-out behind stream-out;
// atomics among themselves; the low-resolution depth test among itself; events among themselves; and what a
// draw fetches before what later draws write. Render modes, yields and checkpoints are no waits, nor is the
// start of a submission.
//
// What the command processor writes is in memory after its own kind of wait, and the prefetch of streams runs
// ahead until it is held.

#include "platform/gpu/gpuhazards.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/gpu/gpumachine.h"

namespace gpu {
namespace {

constexpr std::size_t kJournalLength = 4096;
constexpr uint64_t kPageBytes = 4096;

// What is kept: 235 MB of pages, and over submissions far fewer numbers than a stamp can hold.
constexpr std::size_t kMostPages = 8192;
constexpr uint32_t kMostWork = 1 << 24;

struct PathInfo {
    const char* name;
    Hazards::Cache cache;
};
constexpr PathInfo kPaths[] = {
    {"nothing", Hazards::NoCache},        {"state", Hazards::General},
    {"vertices", Hazards::General},       {"texture", Hazards::General},
    {"uniform buffer", Hazards::General}, {"storage", Hazards::General},
    {"atomic", Hazards::General},         {"stream-out", Hazards::General},
    {"colour buffer", Hazards::Color},    {"K2D", Hazards::Color},
    {"depth buffer", Hazards::Depth},     {"LRZ", Hazards::Lrz},
    {"visibility", Hazards::NoCache},     {"resolve engine", Hazards::NoCache},
    {"event", Hazards::NoCache},          {"command processor", Hazards::NoCache},
    {"prefetch", Hazards::NoCache},
};

Hazards::Cache CacheOf(Path path) {
    return kPaths[uint32_t(path)].cache;
}

bool IsInBackend(Path path) {
    return path == Path::Color || path == Path::Depth || path == Path::Resolve;
}

bool IsInOrderAfterWrite(Path earlier, Path later) {
    if (IsInBackend(earlier) && IsInBackend(later)) return true;
    return earlier == later && (earlier == Path::K2d || earlier == Path::StreamOut ||
                                earlier == Path::Atomic || earlier == Path::Lrz || earlier == Path::Event);
}

bool IsInOrderAfterRead(Path earlier, Path later) {
    if (earlier == Path::Command) return true;
    if (earlier == Path::Vertex && (IsInBackend(later) || later == Path::StreamOut)) return true;
    return IsInOrderAfterWrite(earlier, later);
}

bool IsInGmem(uint64_t word) {
    return IsGmemAddress(word * 4);
}

// GMEM is cached only for those who read it as a texture.
Hazards::Cache CacheOf(Path path, uint64_t word) {
    Hazards::Cache cache = CacheOf(path);
    return cache != Hazards::General && IsInGmem(word) ? Hazards::NoCache : cache;
}

}  // namespace

void Hazards::Begin(const char* what) {
    ++now;
    journal.emplace_back(now, what);
    if (journal.size() > kJournalLength) journal.pop_front();
}

// Where there is no room for another page, all are forgotten. That may hide a fault, but makes none up. Their
// memory is used again: a frame may touch many times as much, and to clear a large image would take less time
// than to allocate for it.
Hazards::Page& Hazards::FindPage(uint64_t number) {
    if (auto found = pages.find(number); found != pages.end()) return *found->second;
    if (pages.size() == kMostPages) {
        for (auto& [earlier, page] : pages) spare.push_back(page);
        pages.clear();
        recents = {};
    }
    if (spare.empty()) {
        Chunk& chunk = *chunks.emplace_back(std::make_unique_for_overwrite<Chunk>());
        madvise(&chunk, sizeof chunk, MADV_HUGEPAGE);
        for (Page& page : chunk.pages) spare.push_back(&page);
    }
    Page& page = *(pages[number] = spare.back());
    spare.pop_back();
    page = {};
    if (!IsInGmem(number * kPageWords)) {
        const std::span<const uint8_t> memory = findMemory(number * kPageBytes);
        page.bytes = memory.data();
        page.size = memory.size();
    }
    return page;
}

void Hazards::ForgetMemory(uint64_t address, uint64_t size) {
    for (uint64_t number = address / kPageBytes; number <= (address + size) / kPageBytes; ++number) {
        if (auto found = pages.find(number); found != pages.end()) {
            spare.push_back(found->second);
            pages.erase(found);
        }
    }
    recents = {};
}

void Hazards::NotePrefetch(uint64_t address, uint64_t bytes) {
    ++now;
    const uint64_t end = (address + bytes) / 4;
    for (uint64_t word = address / 4; word < end;) {
        const uint64_t pageEnd = std::min((word / kPageWords + 1) * kPageWords, end);
        if (auto found = pages.find(word / kPageWords); found != pages.end()) {
            for (; word < pageEnd; ++word)
                CheckBehindWrite(found->second->cells[word % kPageWords], Path::Prefetch, word);
        }
        word = pageEnd;
    }
}

void Hazards::Read(Cell& cell, Path path, uint64_t word) {
    CheckBehindWrite(cell, path, word);
    const Cache cache = CacheOf(path, word);
    if (cache == General) CheckBehindCpu(cell, word);
    if (cache != NoCache) cell.cached[cache] = now;
    // A read that is in order with what may follow doesn't cover up one that isn't.
    const bool covers = cell.read >> kPathBits <= idle || !(IsInBackend(path) || path == Path::Command);
    if (covers) cell.read = StampOf(path);
}

void Hazards::Write(Cell& cell, Path path, uint64_t word) {
    CheckBehindWrite(cell, path, word);
    CheckBehindRead(cell, path, word);
    const Cache cache = CacheOf(path, word);
    if (cache != NoCache) {
        cell.cached[cache] = cache == General ? 0 : now;  // its value comes only now
        if (!IsInGmem(word)) lastWrite[cache] = now;
    }
    cell.write = StampOf(path);
    cell.read = 0;
}

void Hazards::CheckBehindWrite(const Cell& cell, Path path, uint64_t word) {
    const uint32_t work = cell.write >> kPathBits;
    const Path from = Path(cell.write & kPathMask);
    if (work == 0 || work == now) return;

    const Cache cache = CacheOf(path, word), source = CacheOf(from, word);
    const Cache toFlush = source == cache ? NoCache : source;
    const bool inOrder = IsInOrderAfterWrite(from, path);
    if (from == Path::Command) {
        if (path == Path::Command) return;
        if (work > written)
            return Report("no wait for the command processor's write", cell.write, path, word);
        if (path == Path::Prefetch && work > prefetch)
            return Report("the prefetch may be ahead of the write", cell.write, path, word);
    } else if (!inOrder && work > (from == Path::Event ? std::max(idle, stored) : idle)) {
        return Report("no wait", cell.write, path, word);
    } else if (toFlush != NoCache && work > (inOrder ? flushIssued : flushed)[toFlush]) {
        return Report("the cache wasn't flushed", cell.write, path, word);
    } else if (!inOrder && from != Path::Event) {
        Need(work, toFlush);
    }
    if (cache != NoCache && cache != source && cell.cached[cache] > invalidated[cache] &&
        cell.cached[cache] < work) {
        Report("its cache may hold the word from before", cell.write, path, word);
    }
}

void Hazards::CheckBehindRead(const Cell& cell, Path path, uint64_t word) {
    const uint32_t work = cell.read >> kPathBits;
    const Path from = Path(cell.read & kPathMask);
    if (work == 0 || work == now || IsInOrderAfterRead(from, path)) return;
    if (work > idle) return Report("no wait for the read", cell.read, path, word);
    Need(work, NoCache);
}

// The CPU writes behind the caches' back. What the general cache had last tells whether it has.
void Hazards::CheckBehindCpu(Cell& cell, uint64_t word) {
    const Page& page = PageOf(word);
    const uint64_t offset = word % kPageWords * 4;
    if (offset + 4 > page.size) return;
    uint32_t value;
    std::memcpy(&value, page.bytes + offset, 4);
    const uint32_t cached = cell.cached[General];
    if (cached > invalidated[General] && cached > cell.write >> kPathBits && value != cell.value)
        Report("the CPU has written since, and the cache may hold the old word", cell.read, Path::State,
               word);
    cell.value = value;
}

void Hazards::Flush(Cache cache) {
    flushIssued[cache] = now;
    flushes[cache].push_back(now);
}

void Hazards::Invalidate(Cache cache) {
    if (cache == General) Begin("invalidate");
    if (cache != General && lastWrite[cache] > flushIssued[cache])
        ReportDirty("is invalidated, but not flushed, behind", cache);
    invalidated[cache] = now;
}

void Hazards::InvalidateRange(uint64_t start, uint64_t end) {
    Begin("invalidate a range");
    for (uint64_t number = start / kPageBytes; number <= end / kPageBytes; ++number) {
        auto found = pages.find(number);
        if (found == pages.end()) continue;
        const uint64_t first = number * kPageWords;
        for (uint64_t word = std::max(first, start / 4); word < std::min(first + kPageWords, end / 4); ++word)
            found->second->cells[word % kPageWords].cached[General] = 0;
    }
}

void Hazards::Finish(uint32_t until, const Progress& flushesUntil) {
    waits.push_back({until, false});
    idle = std::max(idle, until);
    for (uint32_t cache = 0; cache < kCaches; ++cache)
        flushed[cache] = std::max(flushed[cache], flushesUntil[cache]);
}

void Hazards::WaitForIdle() {
    Finish(now, flushIssued);
}

void Hazards::StoreWhenDone(uint64_t address) {
    timestamp = {address, now, flushIssued};
}

void Hazards::WaitForValue(uint64_t address) {
    if (address == timestamp.address) Finish(timestamp.number, timestamp.flushes);
    // Events store in order.
    const Cell& cell = PageOf(address / 4).cells[address / 4 % kPageWords];
    if (Path(cell.write & kPathMask) == Path::Event) stored = std::max(stored, cell.write >> kPathBits);
}

void Hazards::WaitForWrites() {
    written = now;
}

void Hazards::WaitForEvents() {
    stored = now;
}

void Hazards::HoldPrefetch() {
    prefetch = written;
}

void Hazards::EndSubmission() {
    for (Cache cache : {General, Color, Depth, Lrz}) {
        if (lastWrite[cache] > flushIssued[cache])
            ReportDirty("isn't flushed at the submission's end, behind", cache);
    }
    if (now <= kMostWork) return;
    Hazards next(findMemory);
    next.faults = std::move(faults);
    next.reported = std::move(reported);
    next.forgottenWaits = TakeWaits();
    *this = std::move(next);
}

// The first wait that could have done it counts as the one.
void Hazards::Need(uint32_t work, Cache toFlush) {
    if (lastNeed == std::pair(work, toFlush)) return;
    lastNeed = {work, toFlush};
    if (toFlush != NoCache) work = *std::ranges::lower_bound(flushes[toFlush], work);
    auto wait = std::ranges::lower_bound(waits, work, {}, &Wait::until);
    if (wait != waits.end()) wait->needed = true;
}

Hazards::Waits Hazards::TakeWaits() {
    Waits taken = std::exchange(forgottenWaits, {});
    taken.total += waits.size();
    taken.idle += std::ranges::count(waits, false, &Wait::needed);
    waits.clear();
    return taken;
}

const char* Hazards::NameOf(uint32_t number) const {
    // Packets without a name belong to the one before.
    auto entry = std::ranges::upper_bound(journal, number, {}, &std::pair<uint32_t, const char*>::first);
    return entry != journal.begin() ? std::prev(entry)->second : "something long ago";
}

// What has come since, up to a few packets.
std::string Hazards::Since(uint32_t number) const {
    constexpr int kMost = 12;
    std::string text;
    int listed = 0;
    for (auto entry = std::ranges::upper_bound(journal, number, {}, &std::pair<uint32_t, const char*>::first);
         entry != journal.end(); ++entry) {
        if (++listed > kMost) return text + ", ...";
        text += (text.empty() ? "" : ", ") + std::string(entry->second);
    }
    return text;
}

void Hazards::Report(const char* reason, uint32_t earlier, Path path, uint64_t word) {
    const uint32_t number = earlier >> kPathBits;
    const Path from = Path(earlier & kPathMask);
    const char *before = NameOf(number), *after = NameOf(now);
    if (!reported.emplace(reason, before, after, from, path).second) return;
    char text[256];
    std::snprintf(text, sizeof text,
                  "memory order: %s (%s) behind %s (%s) at 0x%llx%s: %s; since then: ", after,
                  kPaths[uint32_t(path)].name, before, kPaths[uint32_t(from)].name, Number(word * 4),
                  IsInGmem(word) ? " in GMEM" : "", reason);
    faults.push_back(text + Since(number));
}

void Hazards::ReportDirty(const char* reason, Cache cache) {
    const char* before = NameOf(lastWrite[cache]);
    if (!reported.emplace(reason, before, NameOf(now), Path::None, Path::None).second) return;
    constexpr const char* kNames[] = {"general", "colour", "depth", "LRZ"};
    faults.push_back("memory order: the " + std::string(kNames[cache]) + " cache " + reason + " " + before +
                     "; since then: " + Since(lastWrite[cache]));
}

}  // namespace gpu
