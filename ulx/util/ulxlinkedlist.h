#pragma once

#include <cstring>

#include "ulx/util/ulxtypes.h"

struct UlxListBlock;

struct UlxListNode {
    void* data;
    UlxListNode* prev;
    UlxListNode* next;
    UlxListBlock* block;  // where the node goes back to
};

// A doubly linked list of words whose nodes come from blocks of 32, so that inserting and deleting seldom
// allocate. Use it through UlxList, which knows the type of the words.
//
// A list filled with zeros is a valid empty list.
class UlxLinkedList {
public:
    UlxLinkedList() = default;
    ~UlxLinkedList();
    UlxLinkedList(const UlxLinkedList&) = delete;
    UlxLinkedList& operator=(const UlxLinkedList&) = delete;

    // A node that is in no list yet, its fields zero; null when memory is short. ReturnOldEntry takes back a
    // node that is in no list any more.
    UlxListNode* GetNewEntry();
    void ReturnOldEntry(UlxListNode* node);

    // Link puts a node behind `after`, or at the head when `after` is null. After Unlink a node can be linked
    // at another place of the same list, which can't fail.
    void Link(UlxListNode* node, UlxListNode* after);
    void Unlink(UlxListNode* node);

    UlxListNode* InsertEntryAfterNode(UlxListNode* after, void* data);
    // Returns the node that followed.
    UlxListNode* DeleteEntry(UlxListNode* node);
    UlxListNode* Search(const void* data) const;
    bool SearchAndRemove(const void* data);
    void Clear();

    // before(context, left, right): whether left comes first. It is asked for left elements that stand in
    // front of the right one, so equal elements keep their order when it answers true for them.
    using Before = bool (*)(const void* context, void* left, void* right);
    void Sort(Before before, const void* context);

    u32 count = 0;
    UlxListNode* head = nullptr;
    UlxListNode* tail = nullptr;

private:
    void Join(UlxListNode* node, UlxListNode* next);

    UlxListBlock* freeBlocks = nullptr;  // the blocks that have a free node
};

// A UlxLinkedList of pointers or numbers of type T:
//
//     UlxList<UlxSync*> syncs;
//     if (!syncs.Append(sync)) return UlxStatus::OutOfMemory;
//     for (UlxSync* sync : syncs) if (sync->Retired()) syncs.Remove(sync);
//
// The loop may remove the element it stands at.
template <class T>
class UlxList : public UlxLinkedList {
    static_assert(sizeof(T) <= sizeof(void*));

    static void* ToWord(T value) {
        void* word = nullptr;
        std::memcpy(&word, &value, sizeof value);
        return word;
    }
    static T FromWord(void* word) {
        T value;
        std::memcpy(&value, &word, sizeof value);
        return value;
    }

public:
    class Iterator {
    public:
        explicit Iterator(UlxListNode* node) : node(node), next(node ? node->next : nullptr) {}
        T operator*() const { return Get(node); }
        Iterator& operator++() { return *this = Iterator(next); }
        bool operator!=(const Iterator& other) const { return node != other.node; }

    private:
        UlxListNode* node;
        UlxListNode* next;
    };
    Iterator begin() const { return Iterator(head); }
    Iterator end() const { return Iterator(nullptr); }

    static T Get(const UlxListNode* node) { return node ? FromWord(node->data) : T(); }
    T First() const { return Get(head); }
    T Last() const { return Get(tail); }

    // These return the new node; null when memory is short.
    UlxListNode* Append(T value) { return InsertEntryAfterNode(tail, ToWord(value)); }
    UlxListNode* Prepend(T value) { return InsertEntryAfterNode(nullptr, ToWord(value)); }

    UlxListNode* Find(T value) const { return Search(ToWord(value)); }
    bool Remove(T value) { return SearchAndRemove(ToWord(value)); }
    T TakeFirst() {
        T value = First();
        DeleteEntry(head);
        return value;
    }
    T TakeLast() {
        T value = Last();
        DeleteEntry(tail);
        return value;
    }

    // before(left, right): whether left comes first, true also for equal elements that are to keep their
    // order.
    template <class Compare>
    void Sort(const Compare& before) {
        UlxLinkedList::Sort(
            [](const void* context, void* left, void* right) -> bool {
                return (*static_cast<const Compare*>(context))(FromWord(left), FromWord(right));
            },
            &before);
    }
};
