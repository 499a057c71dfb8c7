#pragma once

#include "ulx/object/ulxglobject.h"
#include "ulx/util/ulxmem.h"
#include "ulx/util/ulxref.h"
#include "ulx/util/ulxthreads.h"

class UlxNamespaceLock;

// The GL names of one kind of object. A name is reserved by a glGen* command, gets its object at the
// first bind or at creation, and is free again once the object is deleted.
//
// Contexts on different threads may use one namespace. Every operation takes the lock by itself, which
// costs a test while a single context uses the namespace. To look an object up and keep it:
//
//     UlxRef<UlxTextureObject> texture = textures->Acquire<UlxTextureObject>(context, name);
class UlxNamespace {
public:
    // Without a mutex the namespace makes its own, which locks from the second user on.
    static UlxStatus Create(UlxMutex* mutex, UlxNamespace** names);
    // Releases all objects as RemoveAllNames does.
    void Destroy(UlxContext* context);

    // A context that starts or stops using the namespace beside others.
    void AddUser();
    void RemoveUser();
    // For a new user, between AddUser and its first look-up: lets an operation end that began while the other
    // one was alone. See UlxMutex on what has to be waited for before and after it.
    void WaitForOthers() const { mutex->WaitForSkippedLocks(); }

    // Reserves `count` unused names; on failure none, and the output is zeroed.
    UlxStatus GenerateNames(i32 count, u32* generated);

    // Gives a name its object and takes a reference on it. Failed: the name has an object already, or it
    // was never generated though it must have been.
    UlxStatus Initialize(u32 name, UlxGlObject* object, bool mustExist);

    // The object of a name, null when it has none. Use it under the lock, or take a reference there.
    UlxGlObject* Lookup(u32 name) const {
        const Entry* entry = Find(name);
        return entry && entry->content != kReserved ? reinterpret_cast<UlxGlObject*>(entry->content)
                                                    : nullptr;
    }
    template <class T>
    T* Lookup(u32 name) const {
        return static_cast<T*>(Lookup(name));
    }
    // The object of a name with a reference, so that no other context can free it; empty when there is none.
    template <class T>
    UlxRef<T> Acquire(UlxContext* context, u32 name) const {
        UlxMutexLock lock(mutex);
        return UlxRef<T>::Share(context, static_cast<T*>(Lookup(name)));
    }
    // For the first bind of a name: one without an object gets it from T::Create(context, &object).
    // Failed: the name was never generated, though it must have been.
    template <class T>
    UlxStatus AcquireOrCreate(UlxContext* context, u32 name, bool mustExist, UlxRef<T>* acquired) {
        UlxMutexLock lock(mutex);
        T* object = static_cast<T*>(Lookup(name));
        if (!object) {
            ULX_TRY(T::Create(context, &object));
            ULX_TRY(UlxFinishCreate(Initialize(name, object, mustExist), object, &object, context));
        }
        *acquired = UlxRef<T>::Share(context, object);
        return UlxStatus::Ok;
    }
    // UlxRebind without atomic operations, for the binding points that applications change all the time; such
    // a point is changed by nothing else. All that hold one object share one reference: that of its name,
    // which passes to them when the name is deleted. Not for objects that keep their name. A caller that has
    // the lock may say so.
    template <class T>
    void Rebind(UlxContext* context, T*& holder, std::type_identity_t<T>* object,
                const UlxNamespaceLock* held = nullptr) const {
        T* old = std::exchange(holder, object);
        {
            UlxMutexLock lock(held ? nullptr : mutex);
            if (object && object->bindCount++ == 0 && !object->names) object->IncRefCount();
            if (!old || --old->bindCount != 0 || old->names) return;
        }
        old->DecRefCount(context);
    }
    // Whether the name has an object at this moment.
    bool HasObject(u32 name) const {
        UlxMutexLock lock(mutex);
        return Lookup(name) != nullptr;
    }
    // Whether the name is taken, with or without an object. Name 0 never counts.
    bool IsNameGenerated(u32 name) const;

    // Frees the names and drops the namespace's reference on their objects.
    void DeleteList(i32 count, const u32* deleted, UlxContext* context);
    void RemoveAllNames(UlxContext* context);

    // Writes the names that have an object, 0 excepted, and returns how many there are. Without a lock held
    // around both, there may be more at the second call than at the first.
    u32 EnumerateNames(u32* names, u32 max) const;
    // Calls visit(object) for every object, that of name 0 included, under the lock.
    template <class T, class Visit>
    void ForEachObject(const Visit& visit) const {
        UlxMutexLock lock(mutex);
        for (const Entry* entry = entries; entry != entries + capacity; ++entry) {
            if (entry->content > kReserved)
                visit(static_cast<T*>(reinterpret_cast<UlxGlObject*>(entry->content)));
        }
    }

private:
    friend class UlxGlObject;
    friend class UlxNamespaceLock;

    // What an entry holds instead of an object's address.
    enum : std::uintptr_t { kFree, kRemoved, kReserved };
    struct Entry {
        std::uintptr_t content;
        u32 name;
    };

    // Names that follow each other lie side by side. A name whose place is taken goes on by its own step.
    static u32 Place(u32 name) { return name ^ (name >> 10) ^ (name >> 20); }
    static u32 Step(u32 name) { return ((name * 0x9E3779B1u) >> 12) | 1; }

    const Entry* Find(u32 name) const {
        for (u32 place = Place(name);; place += Step(name)) {
            const Entry* entry = &entries[place & (capacity - 1)];
            if (entry->name == name && entry->content >= kReserved) return entry;
            if (entry->content == kFree) return nullptr;
        }
    }
    Entry* Find(u32 name) { return const_cast<Entry*>(static_cast<const UlxNamespace*>(this)->Find(name)); }

    Entry* Reserve(u32 name);
    void Remove(u32 name);
    bool Rebuild();

    UlxNamespace() = default;
    ~UlxNamespace();

    Entry* entries = nullptr;
    u32 capacity = 0;  // a power of two; at least one entry is free
    u32 used = 0;      // entries that aren't free: names, and places where one was removed
    u32 nameCount = 0;
    u32 lastName = 0;  // where the next one is looked for
    UlxMutex* mutex = nullptr;
    bool ownsMutex = false;
};

// Holds the lock of a namespace for a scope.
class UlxNamespaceLock : public UlxMutexLock {
public:
    explicit UlxNamespaceLock(const UlxNamespace& names) : UlxMutexLock(names.mutex) {}
};
