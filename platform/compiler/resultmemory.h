/*
 * Hands out zeroed memory for records from larger blocks that the client's callbacks provide.
 * ResultMemory cuts records off its newest block and links each new block before the older ones,
 * so one pointer is enough to free them all. Release gives that pointer away, and Free later walks
 * the chain from it; without Release the destructor frees the chain, as when an exception ends the
 * work.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <new>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/rounding.h"
#include "tosc.h"

namespace tosc {

// One block of the client's shader memory, zero-filled. Throws std::bad_alloc.
inline void* AllocateShaderMemory(const TOSC_CLIENT_INTERFACE& client, E_TOSC_SHADERMEM_ALLOC_TYPE type,
                                  size_t size) {
    void* memory = client.allocateShaderMem(client.clientData, type, static_cast<uint32_t>(size));
    if (!memory) throw std::bad_alloc();
    return memory;
}

inline void FreeShaderMemory(const TOSC_METADATA_FREE& how, E_TOSC_SHADERMEM_ALLOC_TYPE type, void* memory) {
    if (memory) how.freeShaderMem(*how.clientData, type, memory);
}

// Memory of a link result: many small records that are freed together, in a chain of blocks of which
// the link result holds the first.
class ResultMemory {
public:
    explicit ResultMemory(const TOSC_CLIENT_INTERFACE& client) : client(client) {}
    ~ResultMemory() {
        TOSC_METADATA_FREE how{-1, client.freeShaderMem, const_cast<void**>(&client.clientData)};
        Free(how, blocks);
    }
    ResultMemory(const ResultMemory&) = delete;
    ResultMemory& operator=(const ResultMemory&) = delete;

    // Zeroed records; null for none.
    template <class T>
    T* Array(size_t count) {
        // No constructor or destructor of T runs here, so zero bytes must make a valid T.
        return count ? static_cast<T*>(Take(count * sizeof(T))) : nullptr;
    }
    template <class T>
    T* Copy(const std::vector<T>& values) {
        T* copy = Array<T>(values.size());
        std::copy(values.begin(), values.end(), copy);
        return copy;
    }
    char* Text(std::string_view text) {
        // The extra byte is zero already and ends the string; an empty text still gets that byte,
        // not null.
        char* copy = Array<char>(text.size() + 1);
        std::memcpy(copy, text.data(), text.size());
        return copy;
    }

    // Hands the memory over to a link result.
    void* Release() { return std::exchange(blocks, nullptr); }

    static void Free(const TOSC_METADATA_FREE& how, void* blocks) {
        for (Block* block = static_cast<Block*>(blocks); block;) {
            // Read before the block that holds it is freed.
            Block* next = block->next;
            FreeShaderMemory(how, TOSC_SHADERMEM_METADATA, block);
            block = next;
        }
    }

private:
    struct alignas(8) Block {
        Block* next;
    };
    static constexpr size_t kBlockSize = 16384;

    void* Take(size_t size) {
        size = AlignUp(size, alignof(Block));
        if (size > left) {
            // 20 bytes count as 24 and leave 16384 - 8 - 24 = 16352 in a new block; 20000 get a
            // block of 20008. What was left in the block before stays unused.
            size_t blockSize = std::max(kBlockSize, sizeof(Block) + size);
            Block* block =
                static_cast<Block*>(AllocateShaderMemory(client, TOSC_SHADERMEM_METADATA, blockSize));
            block->next = blocks;
            blocks = block;
            next = reinterpret_cast<char*>(block + 1);
            left = blockSize - sizeof(Block);
        }
        void* taken = next;
        next += size;
        left -= size;
        return taken;
    }

    const TOSC_CLIENT_INTERFACE& client;
    Block* blocks = nullptr;
    char* next = nullptr;
    size_t left = 0;
};

}  // namespace tosc
