#pragma once

#include <algorithm>
#include <cstring>
#include <functional>

#include "ulx/util/ulxbitfield.h"
#include "ulx/util/ulxlinkedlist.h"
#include "ulx/util/ulxmem.h"

// The containers in which capture keeps the identities of the application's objects. None of them locks, and
// one that runs out of memory stays as it was.

// The Info of a container that holds identities alone.
struct UlxLogNoInfo {};

// Plain values in the order of their handles; what UlxLogIdList and UlxLogIdTable are made of.
template <class Value>
class UlxLogSortedHandles {
public:
    struct Entry {
        void* handle;
        Value value;
    };

    UlxLogSortedHandles() = default;
    ~UlxLogSortedHandles() { UlxFree(entries); }
    UlxLogSortedHandles(const UlxLogSortedHandles&) = delete;
    UlxLogSortedHandles& operator=(const UlxLogSortedHandles&) = delete;

    u32 Count() const { return count; }
    Entry* begin() const { return entries; }
    Entry* end() const { return entries + count; }

    // The position of the first entry whose handle isn't below this one.
    u32 FindId(const void* handle) const {
        return u32(std::ranges::lower_bound(*this, handle, std::less<const void*>(), &Entry::handle) -
                   entries);
    }
    bool HasId(const void* handle) const { return Find(handle) != nullptr; }

    // Makes room for that many entries.
    bool HasEnoughSpace(u32 needed) {
        if (needed <= capacity) return true;
        const u32 grownCapacity = std::max({needed, 2 * needed, kFirstCapacity});
        Entry* grown = UlxCallocArray<Entry>(grownCapacity, UlxMemType::Any);
        if (!grown) return false;
        std::copy_n(entries, count, grown);
        UlxFree(entries);
        entries = grown;
        capacity = grownCapacity;
        return true;
    }

protected:
    Entry* Find(const void* handle) const {
        Entry* entry = entries + FindId(handle);
        return entry != end() && entry->handle == handle ? entry : nullptr;
    }
    // A new entry has the value 0. Null when memory is short.
    Entry* FindOrInsert(const void* handle) {
        if (Entry* entry = Find(handle)) return entry;
        if (!HasEnoughSpace(count + 1)) return nullptr;
        Entry* entry = entries + FindId(handle);
        std::copy_backward(entry, end(), end() + 1);
        ++count;
        *entry = {const_cast<void*>(handle), Value()};
        return entry;
    }
    void Remove(Entry* entry) {
        std::copy(entry + 1, end(), entry);
        --count;
    }

private:
    static constexpr u32 kFirstCapacity = 32;

    Entry* entries = nullptr;
    u32 count = 0;
    u32 capacity = 0;
};

// The objects that the application knows by a handle (EGL objects, GL syncs), each with an Info that the list
// owns and that may be null.
//
//     if (JormImageInfo* image = images.ForceGetInfo(handle)) image->target = target;
//     for (auto [handle, image] : images) ...  // in ascending order; the loop adds and deletes nothing
template <class Info>
class UlxLogIdList : public UlxLogSortedHandles<Info*> {
public:
    ~UlxLogIdList() {
        for (auto& entry : *this) delete entry.value;
    }

    // Returns the handle's position, or -1 when memory is short.
    i32 CreateId(const void* handle) {
        auto* entry = this->FindOrInsert(handle);
        return entry ? i32(entry - this->begin()) : -1;
    }
    void DeleteId(const void* handle) {
        if (this->HasId(handle)) DeleteIdWithIndex(this->FindId(handle));
    }
    Info* GetInfo(const void* handle) const {
        auto* entry = this->Find(handle);
        return entry ? entry->value : nullptr;
    }
    // Adds the handle and its Info where they are missing. Null when memory is short.
    Info* ForceGetInfo(const void* handle) {
        auto* entry = this->FindOrInsert(handle);
        if (entry && !entry->value) entry->value = new (std::nothrow) Info;
        return entry ? entry->value : nullptr;
    }

    // Gives an entry another handle, which has none yet. Without memory the entry is lost.
    void Rename(const void* handle, const void* newHandle) {
        auto* entry = this->Find(handle);
        if (!entry) return;
        Info* info = entry->value;
        this->Remove(entry);
        if (auto* renamed = this->FindOrInsert(newHandle)) {
            renamed->value = info;
        } else {
            delete info;
        }
    }

    // A position past the end holds null.
    void* GetIdWithIndex(u32 index) const {
        return index < this->Count() ? this->begin()[index].handle : nullptr;
    }
    Info* GetInfoWithIndex(u32 index) const {
        return index < this->Count() ? this->begin()[index].value : nullptr;
    }
    void DeleteIdWithIndex(u32 index) {
        if (index >= this->Count()) return;
        delete this->begin()[index].value;
        this->Remove(this->begin() + index);
    }
};

constexpr u32 kUlxLogNoId = 0xFFFFFFFF;

// Gives each handle the small number that stands for it in a capture file: 1, 2, 3 in the order of first
// appearance, and 0 for null. An id is never taken back.
class UlxLogIdTable : private UlxLogSortedHandles<u32> {
public:
    // Adds a handle that has no id yet; kUlxLogNoId when memory is short.
    u32 GetId(const void* object);
    // Null for an id that wasn't given out.
    void* GetObject(u32 id) const;
    bool HasEntry(const void* object) const { return HasId(object); }

private:
    u32 AddNewObject(const void* object);
};

// What UlxLogIdHashTable does without knowing its Info. Names are kept in pages of consecutive ones, and the
// page used last is searched first.
class UlxLogIdPages {
public:
    UlxLogIdPages(const UlxLogIdPages&) = delete;
    UlxLogIdPages& operator=(const UlxLogIdPages&) = delete;

    bool HasId(u32 id);
    void CreateId(u32 id) { ForceGetSlot(id); }
    // Deletes the name's Info too.
    void DeleteId(u32 id);
    // `ids` may be null; it is read directly.
    void CreateIds(u32 count, const u32* ids);
    void DeleteIds(u32 count, const u32* ids);

    // Hand out each name once, then kUlxLogNoId: page by page, the highest name of a page first. One
    // iteration runs at a time; names may be looked up and deleted meanwhile.
    u32 StartIterate();
    u32 GetNextValidId();

    // Hands out each name once to a range-based loop.
    struct Iterator {
        u32 operator*() const { return id; }
        void operator++() { id = table->GetNextValidId(); }
        bool operator!=(const Iterator& other) const { return id != other.id; }

        UlxLogIdPages* table;
        u32 id;
    };
    Iterator begin() { return {this, StartIterate()}; }
    Iterator end() { return {this, kUlxLogNoId}; }

protected:
    explicit UlxLogIdPages(void (*deleteInfo)(void*)) : deleteInfo(deleteInfo) {}
    ~UlxLogIdPages();

    // Where the name's Info is kept; null when its page is missing.
    void** GetSlot(u32 id);
    // Adds the name; null when memory is short.
    void** ForceGetSlot(u32 id);

private:
    struct Page;

    // The node of the page that holds the name.
    UlxListNode* GetTable(u32 id, bool create);
    void IteratePage(UlxListNode* node);

    void (*const deleteInfo)(void*);
    UlxList<Page*> pages;
    UlxListNode* cursor = nullptr;  // the page being iterated
    UlxBitField512 notHandedOut;    // its names
};

// The GL objects of one namespace, each with an Info that the table owns and that may be null.
//
//     for (u32 name : textures) if (JormTextureInfo* texture = textures.GetInfo(name)) ...
template <class Info>
class UlxLogIdHashTable : public UlxLogIdPages {
public:
    UlxLogIdHashTable() : UlxLogIdPages([](void* info) { delete static_cast<Info*>(info); }) {}

    Info* GetInfo(u32 id) {
        void** slot = GetSlot(id);
        return slot ? static_cast<Info*>(*slot) : nullptr;
    }
    // Adds the name and its Info where they are missing. Null when memory is short.
    Info* ForceGetInfo(u32 id) {
        void** slot = ForceGetSlot(id);
        if (slot && !*slot) *slot = new (std::nothrow) Info;
        return slot ? static_cast<Info*>(*slot) : nullptr;
    }
    // For a name that the table has. The previous Info isn't deleted: it is the caller's now.
    void SetInfo(u32 id, Info* info) {
        if (void** slot = GetSlot(id)) *slot = info;
    }
};
