#include "ulx/util/ulxlinkedlist.h"

#include <bit>
#include <utility>

#include "ulx/util/ulxmem.h"

constexpr u32 kNodesPerBlock = 32;
constexpr u32 kAllFree = ~0u;

struct UlxListBlock {
    u32 freeMask;
    UlxListBlock* prev;  // neighbours among the blocks that have a free node
    UlxListBlock* next;
    UlxListNode nodes[kNodesPerBlock];
};

static void Detach(UlxListBlock*& chain, UlxListBlock* block) {
    if (block == chain) chain = block->next;
    if (block->prev) block->prev->next = block->next;
    if (block->next) block->next->prev = block->prev;
    block->prev = block->next = nullptr;
}

// The block has to have a free node.
static UlxListNode* GetFreeEntryFromGroup(UlxListBlock* block) {
    u32 index = kNodesPerBlock - 1 - u32(std::countl_zero(block->freeMask | 1));
    block->freeMask &= ~(1u << index);
    return &block->nodes[index];
}

static void ReturnFreeEntryToGroup(UlxListNode* node) {
    UlxListBlock* block = node->block;
    block->freeMask |= 1u << (node - block->nodes);
    *node = {nullptr, nullptr, nullptr, block};
}

UlxLinkedList::~UlxLinkedList() {
    Clear();
    while (UlxListBlock* block = freeBlocks) {
        freeBlocks = block->next;
        UlxFree(block);
    }
}

UlxListNode* UlxLinkedList::GetNewEntry() {
    if (!freeBlocks) {
        UlxListBlock* block = UlxCallocArray<UlxListBlock>(1, UlxMemType::Any);
        if (!block) return nullptr;
        block->freeMask = kAllFree;
        for (UlxListNode& node : block->nodes) node.block = block;
        freeBlocks = block;
    }
    UlxListNode* node = GetFreeEntryFromGroup(freeBlocks);
    if (freeBlocks->freeMask == 0) Detach(freeBlocks, freeBlocks);
    return node;
}

void UlxLinkedList::ReturnOldEntry(UlxListNode* node) {
    UlxListBlock* block = node->block;
    if (block->freeMask == 0) {
        block->next = freeBlocks;
        if (freeBlocks) freeBlocks->prev = block;
        freeBlocks = block;
    }
    ReturnFreeEntryToGroup(node);

    // The last block stays, so that a list that grows and shrinks by one node allocates once.
    bool onlyBlock = !block->prev && !block->next;
    if (block->freeMask == kAllFree && !onlyBlock) {
        Detach(freeBlocks, block);
        UlxFree(block);
    }
}

// Null stands for what is in front of the first node, and behind the last.
void UlxLinkedList::Join(UlxListNode* node, UlxListNode* next) {
    if (node) {
        node->next = next;
    } else {
        head = next;
    }
    if (next) {
        next->prev = node;
    } else {
        tail = node;
    }
}

void UlxLinkedList::Link(UlxListNode* node, UlxListNode* after) {
    node->prev = after;
    node->next = after ? after->next : head;
    Join(after, node);
    Join(node, node->next);
    ++count;
}

void UlxLinkedList::Unlink(UlxListNode* node) {
    Join(node->prev, node->next);
    node->prev = node->next = nullptr;
    --count;
}

UlxListNode* UlxLinkedList::InsertEntryAfterNode(UlxListNode* after, void* data) {
    UlxListNode* node = GetNewEntry();
    if (!node) return nullptr;
    node->data = data;
    Link(node, after);
    return node;
}

UlxListNode* UlxLinkedList::DeleteEntry(UlxListNode* node) {
    if (!node) return nullptr;
    UlxListNode* next = node->next;
    Unlink(node);
    ReturnOldEntry(node);
    return next;
}

UlxListNode* UlxLinkedList::Search(const void* data) const {
    UlxListNode* node = head;
    while (node && node->data != data) node = node->next;
    return node;
}

bool UlxLinkedList::SearchAndRemove(const void* data) {
    UlxListNode* node = Search(data);
    DeleteEntry(node);
    return node != nullptr;
}

void UlxLinkedList::Clear() {
    while (head) DeleteEntry(head);
}

// The merge sort works on the next links alone; Sort puts the others right afterwards.

// Cuts a chain behind `count` nodes, and returns the rest.
static UlxListNode* MergeSortSplit(UlxListNode* node, u32 count) {
    while (--count) node = node->next;
    return std::exchange(node->next, nullptr);
}

static UlxListNode* MergeSortMerge(UlxListNode* left, UlxListNode* right, UlxLinkedList::Before before,
                                   const void* context) {
    UlxListNode* merged = nullptr;
    UlxListNode** end = &merged;
    while (left && right) {
        UlxListNode*& taken = before(context, left->data, right->data) ? left : right;
        *end = taken;
        end = &taken->next;
        taken = taken->next;
    }
    *end = left ? left : right;
    return merged;
}

static UlxListNode* MergeSortList(UlxListNode* first, u32 count, UlxLinkedList::Before before,
                                  const void* context) {
    if (count < 2) return first;
    const u32 leftCount = count - count / 2;
    UlxListNode* right = MergeSortSplit(first, leftCount);
    UlxListNode* left = MergeSortList(first, leftCount, before, context);
    return MergeSortMerge(left, MergeSortList(right, count / 2, before, context), before, context);
}

void UlxLinkedList::Sort(Before before, const void* context) {
    head = MergeSortList(head, count, before, context);
    tail = nullptr;
    for (UlxListNode* node = head; node; node = node->next) {
        node->prev = tail;
        tail = node;
    }
}
