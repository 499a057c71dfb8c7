#pragma once

#include "ulx/object/ulxglobject.h"

class UlxMutex;

// The GL names of one kind of object. A name is reserved by a glGen* command, gets its object at the
// first bind or at creation, and is free again once the object is deleted.
//
// Contexts on different threads may use one name space. Every operation takes the lock by itself, which
// costs a test while a single context uses the name space. To look an object up and keep it:
//
//     UlxNamespaceLock lock(*names);
//     if (UlxGlObject* object = names->Lookup(name)) object->IncRefCount();
class UlxNamespace {
public:
    // Without a mutex the name space makes its own, which locks from the second user on.
    static UlxStatus Create(UlxMutex* mutex, UlxNamespace** names);
    // Releases all objects as RemoveAllNames does.
    void Destroy(UlxContext* context);

    // A context that starts or stops using the name space beside others.
    void AddUser();
    void RemoveUser();

    // Reserves `count` unused names; on failure none, and the output is zeroed.
    UlxStatus GenerateNames(i32 count, u32* names);

    // Gives a name its object and takes a reference on it. Failed: the name holds an object already, or
    // it was never generated though it must have been.
    UlxStatus Initialize(u32 name, UlxGlObject* object, bool mustExist);

    // The object of a name, null when it has none. Use it under the lock, or take a reference there.
    UlxGlObject* Lookup(u32 name) const {
        const Entry* entry = Find(name);
        return entry && entry->content > kReserved ? reinterpret_cast<UlxGlObject*>(entry->content) : nullptr;
    }
    // Whether the name is taken, with or without an object. Name 0 never counts.
    bool IsNameGenerated(u32 name) const;

    // Frees the names and drops the name space's reference on their objects.
    void DeleteList(i32 count, const u32* names, UlxContext* context);
    void RemoveAllNames(UlxContext* context);

    // Writes the names that have an object, 0 excepted, and returns how many were written. Names() is
    // an upper bound.
    u32 EnumerateNames(u32* names, u32 max) const;
    u32 Names() const { return m_count; }

private:
    friend class UlxGlObject;
    friend class UlxNamespaceLock;

    // What a table entry holds beside object addresses.
    enum Content : std::uintptr_t { kFree, kRemoved, kReserved };
    struct Entry {
        std::uintptr_t content;
        u32 name;
    };

    // Names that follow each other lie side by side; only names that don't ever leave their first place.
    static u32 Home(u32 name) { return name ^ (name >> 10) ^ (name >> 20); }
    static u32 Step(u32 name) { return (name * 0x9E3779B1u >> 16) | 1; }

    const Entry* Find(u32 name) const {
        for (u32 slot = Home(name);; slot += Step(name)) {
            const Entry& entry = m_entries[slot & m_mask];
            if (entry.name == name && entry.content > kRemoved) return &entry;
            if (entry.content == kFree) return nullptr;
        }
    }
    Entry* Find(u32 name) { return const_cast<Entry*>(static_cast<const UlxNamespace*>(this)->Find(name)); }

    Entry* Insert(u32 name);
    void Remove(Entry* entry);
    bool Resize(u32 capacity);

    Entry* m_entries = nullptr;
    u32 m_mask = 0;      // capacity - 1
    u32 m_count = 0;     // names held
    u32 m_used = 0;      // entries that aren't free: names held and places of removed ones
    u32 m_lastName = 0;  // the last name handed out
    UlxMutex* m_mutex = nullptr;
    bool m_ownsMutex = false;
};

// Holds the lock of a name space for a scope.
class UlxNamespaceLock {
public:
    explicit UlxNamespaceLock(const UlxNamespace& names);
    ~UlxNamespaceLock();
    UlxNamespaceLock(const UlxNamespaceLock&) = delete;
    UlxNamespaceLock& operator=(const UlxNamespaceLock&) = delete;

private:
    UlxMutex* m_mutex;
};
