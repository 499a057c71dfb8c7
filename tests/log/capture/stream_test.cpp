/*
 * Compares what a parameter stream writes for logged arguments with hand-built lists of 32-bit
 * words. The fixture owns the stream, its id table and one readable page between two guard pages,
 * so a careless read past either end would fault. A check makes one or more writes and then calls
 * Take, which returns the words and leaves the stream empty for the next check. The tests cover
 * the encodings, strided arrays, memory that can't be read, and arrays that are too big or that no
 * heap is left for.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <functional>
#include <numeric>
#include <vector>

#include "log/capture/jormparameterstream.h"
#include "log/capture/ulxlogids.h"
#include "tests/harness/allocations.h"

namespace {

using Words = std::vector<u32>;

class ParameterStreamTest : public testing::Test {
protected:
    // A page of the letter x between two that can't be read.
    ParameterStreamTest() {
        // All three pages come from one mapping, so the guards are sure to touch the middle page,
        // which alone is opened afterwards.
        pages =
            static_cast<char*>(mmap(nullptr, 3 * pageSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        mprotect(pages + pageSize, pageSize, PROT_READ | PROT_WRITE);
        std::memset(pages + pageSize, 'x', pageSize);
        pageEnd = pages + 2 * pageSize;
    }
    ~ParameterStreamTest() override { munmap(pages, 3 * pageSize); }

    // The byte size is rounded up to whole words, and since the vector starts as zeros, the unused
    // bytes of a last partial word compare as zero. Reset(0) empties the stream and leaves out the
    // data of no direction.
    Words Take() {
        Words words((stream.Size() + 3) / 4);
        std::copy_n(stream.Data(), stream.Size(), reinterpret_cast<u8*>(words.data()));
        stream.Reset(0);
        return words;
    }
    // The expected form of a pointer argument: its tag, the low and then the high half of the
    // address, and whatever follows. Item(9, p, {1}) is thus four words.
    static Words Item(u32 tag, const void* pointer, const Words& rest = {}) {
        const u64 address = reinterpret_cast<uintptr_t>(pointer);
        return Join({{tag, u32(address), u32(address >> 32)}, rest});
    }
    static Words Join(std::initializer_list<Words> parts) {
        Words all;
        for (const Words& part : parts) {
            for (u32 word : part) all.push_back(word);
        }
        return all;
    }

    // Four letters x, 0x78 each, read as one word.
    static constexpr u32 kXs = 0x78787878;
    const std::size_t pageSize = std::size_t(getpagesize());
    char* pages;
    char* pageEnd;
    // Declared before the stream, which holds its address: members are built in this order and
    // destroyed in reverse.
    UlxLogIdTable ids;
    JormParameterStream stream{&ids};
};

TEST_F(ParameterStreamTest, EachKindHasItsEncodingWithAndWithoutData) {
    const u32 words[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    const u8 flags[] = {1, 0, 255};
    // An earlier case writes `words` and so gives that address id 1. Here &words[1] is new and
    // gets 2, null is 0, &words[0] is known as 1 and the repeat is 2 again. The table outlives
    // Reset, so the order of the cases matters.
    const void* const handles[] = {&words[1], nullptr, &words[0], &words[1]};
    void* const pointer = pages;
    const Words pointerValue = Item(0, pointer);
    const char* const strings[] = {"abcd", nullptr, "abcdefgh"};
    // A negative length reads up to the terminator, so "abcd" gives 4. The null string is a single
    // 0 whatever its length says, and the last 4 cuts "abcdefgh" to its first word.
    const i32 lengths[] = {-1, 7, 4};
    const u32 abcd = 0x64636261;
    const auto out = kUlxLogOut;
    auto& s = stream;

    struct Case {
        std::function<void()> write;
        Words whole;
        // A case that names no second list expects the same words whether or not the data of its
        // direction is left out.
        Words omitted = whole;
    };
    // Leaving out the data adds 16 to the tag: 10 becomes 26, 9 becomes 25 and 12 becomes 28,
    // while the count stays. The list of strings keeps its 14, as only the strings lose their
    // data. The interleaved case takes 4 of every 16 bytes until it has 12, which are words 0, 4
    // and 8 with the values 1, 5 and 9.
    const Case cases[] = {
        {[&] { s.WriteFloat(out, 1.0f); }, {0x3F800000}},
        {[&] { s.WriteInt64(out, -2); }, {0xFFFFFFFE, 0xFFFFFFFF}},
        {[&] { s.WriteIdVoidPtr(out, words); }, {1}},
        {[&] { s.WriteIdVoidPtrConditional(out, reinterpret_cast<void*>(77), false); }, {77}},
        {[&] { s.WriteIdVoidPtrArray(out, 4, handles); }, Item(10, handles, {4, 2, 0, 1, 2})},
        {[&] { s.WriteIdUInt32Array(out, 2, words); }, Item(10, words, {2, 1, 2})},
        {[&] { s.WriteFloatArray(out, 5, nullptr); }, {0}},
        {[&] { s.WriteInt32Array(out, -3, words); }, Item(10, words, {0}), Item(26, words, {0})},
        {[&] { s.WriteInt64Array(out, 2, words); }, Item(10, words, {2, 1, 2, 3, 4}), Item(26, words, {2})},
        {[&] { s.WriteBoolArray(out, 3, flags); }, Item(10, flags, {3, 1, 0, 255}), Item(26, flags, {3})},
        {[&] { s.WriteBoolArray(out, 0, flags); }, {0}},
        {[&] { s.WriteBoolPtr(out, flags); }, Item(9, flags, {1}), Item(25, flags)},
        {[&] { s.WriteUInt64Ptr(out, words); }, Item(9, words, {1, 2}), Item(25, words)},
        {[&] { s.WriteVoidPtr(out, &pointer); }, Item(9, &pointer, {pointerValue[1], pointerValue[2]})},
        {[&] { s.WriteUInt8ArrayVariant(out, UlxLogPtrParamVariant::BufferOffset, 9, nullptr); }, {8, 0, 0}},
        {[&] { s.WriteUInt8ArrayInterleaved(out, 12, words, 4, 16); }, Item(10, words, {12, 1, 5, 9}),
         Item(26, words, {12})},
        {[&] { s.WriteStringArray(out, -1, nullptr, strings); }, Item(14, strings, {0xFFFFFFFF})},
        {[&] { s.WriteStringArray(out, 3, lengths, strings); },
         Join(
             {Item(14, strings, {3}), Item(12, strings[0], {4, abcd}), {0}, Item(12, strings[2], {4, abcd})}),
         Join({Item(14, strings, {3}), Item(28, strings[0], {4}), {0}, Item(28, strings[2], {4})})},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The mask names the directions whose data is left out, so this round keeps the data of
        // kUlxLogOut and the next one drops it.
        stream.Reset(kUlxLogAllDirections & ~kUlxLogOut);
        c.write();
        EXPECT_EQ(Take(), c.whole);
        stream.Reset(kUlxLogOut);
        c.write();
        EXPECT_EQ(Take(), c.omitted);
    }
}

TEST_F(ParameterStreamTest, LongStridedArraysAreGatheredWhole) {
    Words source(30000);
    std::iota(source.begin(), source.end(), 0);
    for (const u32 strideWords : {1, 7, 3000}) {
        // An element is two words, and the 2 taken off keeps the last one inside the source.
        // Stride 7 gives 4285 elements that start 0, 1, 7, 8, 14, 15; with stride 1 neighbours
        // overlap by a word.
        const u32 chunks = u32(source.size() - 2) / strideWords;
        Words packed = {8 * chunks};
        for (u32 i = 0; i < 2 * chunks; ++i) packed.push_back(i / 2 * strideWords + i % 2);
        stream.WriteUInt8ArrayInterleaved(kUlxLogIn, 8 * chunks, source.data(), 8, 4 * strideWords);
        EXPECT_EQ(Take(), Item(10, source.data(), packed)) << strideWords;
    }
}

TEST_F(ParameterStreamTest, MemoryThatEndsEarlyIsRecordedAsZeros) {
    // Only two words are left before the guard page, so of the four asked for the last two become
    // zeros. In the strided write the second element, 64 bytes on, is wholly out of reach.
    const char* const last = pageEnd - 8;
    stream.WriteUInt32Array(kUlxLogIn, 4, last);
    EXPECT_EQ(Take(), Item(10, last, {4, kXs, kXs, 0, 0}));
    stream.WriteUInt8ArrayInterleaved(kUlxLogIn, 8, last, 4, 64);
    EXPECT_EQ(Take(), Item(10, last, {8, kXs, 0}));
    stream.WriteUInt32Ptr(kUlxLogIn, pages);
    EXPECT_EQ(Take(), Item(9, pages, {0}));

    // A string without a terminator, and a list that is shorter than its count.
    auto* strings = reinterpret_cast<const char**>(pages + pageSize);
    // No terminator comes before the page ends, so the 8 readable bytes are the string. The next
    // one starts in a guard page and is recorded with length 0.
    strings[0] = last;
    strings[1] = pages;
    stream.WriteStringArray(kUlxLogIn, 4, nullptr, strings);
    EXPECT_EQ(Take(),
              Join({Item(14, strings, {4}), Item(12, last, {8, kXs, kXs}), Item(12, pages, {0}), {0, 0}}));
}

TEST_F(ParameterStreamTest, AnArrayThatCannotBeKeptIsMarkedAsOmitted) {
    stream.WriteUInt8Array(kUlxLogIn, INT32_MAX, pageEnd);
    EXPECT_EQ(Take(), Item(26, pageEnd, {INT32_MAX}));
    // 0x20000001 elements of 8 bytes are 0x100000008 bytes. Cut to 32 bits that would be 8,
    // exactly what can be read here, so a size that wraps would show up as a short array with
    // data.
    stream.WriteUInt64Array(kUlxLogIn, 0x20000001, pageEnd - 8);
    EXPECT_EQ(Take(), Item(26, pageEnd - 8, {0x20000001}));

    // The array that finds no memory falls back to the omitted form, and the 5 written after it
    // must still follow in its place.
    FailHeapAllocation(1);
    stream.WriteUInt8Array(kUlxLogIn, 4000, pageEnd - 4000);
    stream.WriteUInt32(kUlxLogIn, 5);
    EXPECT_EQ(Take(), Item(26, pageEnd - 4000, {4000, 5}));
}

}  // namespace
