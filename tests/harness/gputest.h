/*
 * Gives GPU tests a device, a context and 4096 bytes of zeroed memory, and lets them build command
 * streams as plain vectors of 32-bit words. A test joins packets, hands them to Submit, asks Done
 * whether the GPU has got that far, and reads the results through the host pointer of `data`.
 * TearDown frees what came from Allocate, and fails the test if memory is still live or if a
 * problem was reported that the test hasn't taken.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <vector>

#include "pvn.h"
#include "pvntest.h"

// A device with one context, and streams written by hand.
class GpuTest : public testing::Test {
protected:
    using Words = std::vector<uint32_t>;

    void SetUp() override {
        device = pvn_device_open(1, 0);
        context = pvn_context_create(device, 2, 0);
        data = Allocate(4096);
        std::fill_n(At(data), data.size / 4, 0);
    }

    void TearDown() override {
        pvntest::Reset();
        pvn_context_destroy(device, context);
        // Memory goes after the context whose commands use it, and before the device that it came
        // from. Only then can LiveMemory be expected to be empty.
        for (pvn_memdesc& memory : owned) pvn_memory_free_pure(&memory);
        pvn_device_close(device);
        EXPECT_TRUE(pvntest::LiveMemory().empty());
        EXPECT_EQ(std::vector<std::string>(), pvntest::TakeProblems());
    }

    // The result is a copy of the entry in `owned`. TearDown frees that entry, so a test must not
    // free the memory itself.
    pvn_memdesc Allocate(uint32_t size) {
        pvn_memdesc memory = {};
        EXPECT_EQ(0, pvn_memory_alloc_pure(size, 0, &memory));
        return owned.emplace_back(memory);
    }

    static uint32_t* At(const pvn_memdesc& memory, uint32_t word = 0) {
        return reinterpret_cast<uint32_t*>(memory.hostptr) + word;
    }

    // Memory that holds the words.
    pvn_ibdesc Buffer(const Words& words) {
        // The stream stays allocated until TearDown, so it is still there for the GPU after Submit
        // has returned.
        pvn_memdesc memory = Allocate(words.size() * 4);
        std::ranges::copy(words, At(memory));
        return {.gpuaddr = memory.gpuaddr, .sizedwords = uint32_t(words.size())};
    }

    // Submits with the next timestamp, which stays in `timestamp`.
    int Submit(const Words& words, pvn_syncobj* wait = nullptr) {
        pvn_ibdesc buffers[] = {Buffer(words), Buffer(Sync())};
        // The call gets the address of a copy, so `timestamp` keeps this number for Done whatever
        // is written there. The first submission has number 1.
        uint32_t id = ++timestamp;
        return pvn_command_issueib_sync(device, context, buffers, 2, &id, 0, wait);
    }

    bool Done() { return pvn_command_checktimestamp(device, context, timestamp); }

    // Address words of `data`.
    uint32_t Low(uint32_t word = 0) const { return data.gpuaddr + word * 4; }
    uint32_t High() const { return data.gpuaddr >> 32; }

    static Words Packet(Pm4Op op, Words payload = {}) {
        // The size is taken before the header goes in, so it counts the payload alone: Store has a
        // header for 3 words and is 4 words long.
        payload.insert(payload.begin(), Pm4Packet(op, payload.size()));
        return payload;
    }
    static Words Set(uint32_t reg, Words values) {
        values.insert(values.begin(), Pm4WriteRegs(reg, values.size()));
        return values;
    }
    static Words Join(std::initializer_list<Words> packets) {
        Words all;
        for (const Words& packet : packets) all.insert(all.end(), packet.begin(), packet.end());
        return all;
    }

    static Words Event(Pm4Event event) { return Packet(Pm4Op::EventWrite, {uint32_t(event)}); }
    // Lets what follows find in memory what has been written so far.
    static Words Sync() {
        constexpr uint32_t kAll = 18;
        // The flushes come before the invalidations, so that written data reaches memory before
        // cached copies are dropped.
        return Join({Event(Pm4Event::CacheFlush), Event(Pm4Event::ColorCacheFlush),
                     Event(Pm4Event::DepthCacheFlush), Event(Pm4Event::ColorCacheInvalidate),
                     Event(Pm4Event::DepthCacheInvalidate), Set(PelkReg::CacheInvalidate, {0, 0, 0, 0, kAll}),
                     Packet(Pm4Op::WaitMemWrites), Packet(Pm4Op::WaitForIdle)});
    }

    // Stores `value` in a word of `data`.
    Words Store(uint32_t word, uint32_t value) { return Packet(Pm4Op::MemWrite, {Low(word), High(), value}); }

    uint32_t device = 0;
    uint32_t context = 0;
    uint32_t timestamp = 0;
    pvn_memdesc data;
    std::vector<pvn_memdesc> owned;
};

// The problems since the last call, of which there must be one that says `text`.
inline void ExpectProblem(const std::string& text) {
    std::vector<std::string> problems = pvntest::TakeProblems();
    // This returns early if the list is empty, since the next line reads its first element.
    ASSERT_EQ(1u, problems.size()) << text;
    EXPECT_NE(std::string::npos, problems[0].find(text)) << problems[0];
}
