#pragma once

#include <utility>

class UlxContext;

// One counted reference on a GL object, a resource or GPU memory, dropped at the end of its scope. The
// context serves the destruction if the reference is the last one.
//
//     UlxRef<UlxGfxMem> memory(context);
//     ULX_TRY(CreateGfxMem(context, size, alignment, memory.Out()));
//     ULX_TRY(Fill(memory.Get()));
//     image->memory = memory.Release();
template <class T>
class UlxRef {
public:
    // Takes over a reference that the caller holds.
    explicit UlxRef(UlxContext* context, T* object = nullptr) : context(context), object(object) {}
    // Takes a reference of its own.
    static UlxRef Share(UlxContext* context, T* object) {
        if (object) object->IncRefCount();
        return UlxRef(context, object);
    }
    UlxRef(UlxRef&& other) : context(other.context), object(other.Release()) {}
    UlxRef& operator=(UlxRef&& other) {
        std::swap(context, other.context);
        std::swap(object, other.object);
        return *this;
    }
    ~UlxRef() { Reset(); }

    T* Get() const { return object; }
    T* operator->() const { return object; }
    T& operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }

    // For a function that hands out a reference through a parameter.
    T** Out() {
        Reset();
        return &object;
    }
    // Hands the reference to the caller.
    [[nodiscard]] T* Release() { return std::exchange(object, nullptr); }
    void Reset() {
        if (object) Release()->DecRefCount(context);
    }

private:
    UlxContext* context;
    T* object;
};

// Lets a binding point or another lasting holder refer to `object`, which may be null or the one it holds.
template <class T>
void UlxRebind(UlxContext* context, T*& holder, std::type_identity_t<T>* object) {
    if (object) object->IncRefCount();
    if (T* old = std::exchange(holder, object)) old->DecRefCount(context);
}
