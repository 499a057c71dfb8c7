/*
 * Maps names to objects in an open-addressed hash table whose entries hold a state or an object's
 * address. GenerateNames reserves entries, Initialize fills them, and DeleteList and
 * RemoveAllNames mark them removed. Searches pass over removed places and stop at a free one, so
 * one must remain; Rebuild drops the removed places when the table fills up. Rebuild, Reserve and
 * Remove take no lock and rely on their callers for it.
 */
#include "ulx/object/ulxnamespace.h"

#include <algorithm>
#include <span>

#include "ulx/util/ulxmem.h"

namespace {
// A power of two, since places are masked with capacity - 1.
constexpr u32 kSmallestTable = 64;
}

UlxStatus UlxNamespace::Create(UlxMutex* mutex, UlxNamespace** names) {
    *names = nullptr;
    UlxNamespace* made = new (std::nothrow) UlxNamespace;
    if (!made) return UlxStatus::OutOfMemory;
    made->ownsMutex = !mutex;
    made->mutex = mutex ? mutex : UlxMutex::Create(UlxMutexLevel::Object, true);
    if (!made->mutex || !made->Rebuild()) {
        delete made;
        return UlxStatus::OutOfMemory;
    }
    made->AddUser();
    *names = made;
    return UlxStatus::Ok;
}

UlxNamespace::~UlxNamespace() {
    UlxFree(entries);
    if (ownsMutex && mutex) mutex->Destroy();
}

void UlxNamespace::Destroy(UlxContext* context) {
    RemoveAllNames(context);
    delete this;
}

void UlxNamespace::AddUser() {
    if (ownsMutex) mutex->IncContentionCount();
}

void UlxNamespace::RemoveUser() {
    if (ownsMutex) mutex->DecContentionCount();
}

// Moves the names to a table that is at most half full, without places of removed ones.
bool UlxNamespace::Rebuild() {
    // 31 names fit 64 entries, 32 names get 128.
    u32 newCapacity = kSmallestTable;
    while (newCapacity / 2 <= nameCount) newCapacity *= 2;
    // Zeroed memory is a table of free entries, as kFree is 0.
    Entry* newEntries = UlxCallocArray<Entry>(newCapacity, UlxMemType::GL);
    if (!newEntries) return false;
    Entry* old = entries;
    u32 oldCapacity = capacity;
    entries = newEntries;
    capacity = newCapacity;
    // Removed places aren't copied, so they stop counting.
    used = nameCount;
    for (const Entry& entry : std::span(old, oldCapacity)) {
        if (entry.content < kReserved) continue;
        u32 place = Place(entry.name);
        while (entries[place & (capacity - 1)].content != kFree) place += Step(entry.name);
        entries[place & (capacity - 1)] = entry;
    }
    UlxFree(old);
    return true;
}

// The caller has made sure that the name isn't there.
UlxNamespace::Entry* UlxNamespace::Reserve(u32 name) {
    // With 64 entries the rebuild is tried from 48 used on. If it fails, names still go in until
    // 63 are used; the last free entry is what ends Find.
    if (used >= capacity / 4 * 3 && !Rebuild() && used + 1 >= capacity) return nullptr;
    u32 place = Place(name);
    while (entries[place & (capacity - 1)].content >= kReserved) place += Step(name);
    Entry* entry = &entries[place & (capacity - 1)];
    if (entry->content == kFree) ++used;
    ++nameCount;
    *entry = {kReserved, name};
    return entry;
}

void UlxNamespace::Remove(u32 name) {
    Entry* entry = Find(name);
    if (!entry) return;
    // Not kFree, or names that went past this place would no longer be found.
    entry->content = kRemoved;
    --nameCount;
    if (name != lastName) return;
    // The end of the row is free and is handed out again.
    do {
        // With 5 to 7 handed out and 6 removed before, removing 7 leads back to 5, and 6 comes
        // next.
        --lastName;
    } while (lastName && !Find(lastName));
}

UlxStatus UlxNamespace::GenerateNames(i32 count, u32* generated) {
    UlxMutexLock lock(mutex);
    for (i32 i = 0; i < count; ++i) {
        u32 name = lastName;
        do {
            if (++name == 0) name = 1;
        } while (Find(name));
        // Undone backwards, so that each removal is that of lastName and moves it back.
        if (!Reserve(name)) {
            while (i > 0) Remove(generated[--i]);
            std::fill_n(generated, count, 0);
            return UlxStatus::OutOfMemory;
        }
        generated[i] = lastName = name;
    }
    return UlxStatus::Ok;
}

UlxStatus UlxNamespace::Initialize(u32 name, UlxGlObject* object, bool mustExist) {
    UlxMutexLock lock(mutex);
    Entry* entry = Find(name);
    // A reserved name is filled, one with an object fails, and an unknown one is entered unless
    // mustExist forbids it.
    if (entry ? entry->content != kReserved : mustExist) return UlxStatus::Failed;
    if (!entry) entry = Reserve(name);
    if (!entry) return UlxStatus::OutOfMemory;
    entry->content = reinterpret_cast<std::uintptr_t>(object);
    object->names = this;
    object->name = name;
    object->IncRefCount();
    return UlxStatus::Ok;
}

bool UlxNamespace::IsNameGenerated(u32 name) const {
    UlxMutexLock lock(mutex);
    return name != 0 && Find(name);
}

void UlxNamespace::DeleteList(i32 count, const u32* deleted, UlxContext* context) {
    for (i32 i = 0; i < count; ++i) {
        if (deleted[i] == 0) continue;
        UlxGlObject* object;
        {
            UlxMutexLock lock(mutex);
            object = Lookup(deleted[i]);
            // The reference is given up already; a name that is kept can be deleted twice.
            if (object && object->deleted) continue;
            if (object) object->deleted = true;
            if (!object || !object->keepsName) Remove(deleted[i]);
            if (object && !object->keepsName) object->names = nullptr;
            // The holders have the reference now; Rebind drops it with the last of them.
            if (object && object->bindCount) continue;
        }
        // Destroying an object takes time and other locks.
        if (object) object->DecRefCount(context);
    }
}

void UlxNamespace::RemoveAllNames(UlxContext* context) {
    UlxMutexLock lock(mutex);
    // An object may take others of the same namespace with it; it removes their names itself.
    for (Entry& entry : std::span(entries, capacity)) {
        if (entry.content < kReserved) continue;
        // Before the entry is marked, or Lookup would find nothing.
        UlxGlObject* object = Lookup(entry.name);
        entry.content = kRemoved;
        --nameCount;
        if (!object) continue;
        object->names = nullptr;
        if (object->deleted) continue;
        object->deleted = true;
        if (!object->bindCount) object->DecRefCount(context);
    }
    lastName = 0;
}

u32 UlxNamespace::EnumerateNames(u32* names, u32 max) const {
    UlxMutexLock lock(mutex);
    u32 found = 0;
    for (const Entry& entry : std::span(entries, capacity)) {
        if (entry.content <= kReserved || entry.name == 0) continue;
        // Counting goes on past max, so a call with max 0 tells the size needed.
        if (found < max) names[found] = entry.name;
        ++found;
    }
    return found;
}
