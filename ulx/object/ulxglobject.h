#pragma once

#include <atomic>

#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxNamespace;

enum class UlxGlObjectType : u32 {
    Buffer,
    Framebuffer,
    GpuScopeMonitor,
    PerfMonitor,
    ProgramPipeline,
    Program,
    Query,
    Renderbuffer,
    Sampler,
    Shader,
    Sync,
    Texture,
    TransformFeedback,
    VertexArray,
    MemoryObject,
    Semaphore,
};

// Base of everything an application refers to by a GL name. An object starts without references; the
// namespace it is entered in holds one, and so does every binding point or attachment, but for those
// that go through UlxNamespace::Rebind. Dropping the last one destroys the object.
class UlxGlObject {
public:
    UlxGlObject(const UlxGlObject&) = delete;
    UlxGlObject& operator=(const UlxGlObject&) = delete;

    // Releases what the object holds and deletes it.
    virtual void Destroy(UlxContext* context) = 0;

    // For those who hold a reference already, or the lock of the namespace in which they found the object.
    void IncRefCount() { refCount.fetch_add(1, std::memory_order_relaxed); }
    // The context serves the destruction of the object, if it comes to that.
    void DecRefCount(UlxContext* context) {
        u32 count = refCount.load(std::memory_order_acquire);
        while (count > 1) {
            if (refCount.compare_exchange_weak(count, count - 1, std::memory_order_acq_rel)) return;
        }
        DropLastReference(context);
    }

    UlxGlObjectType Type() const { return type; }
    u32 Name() const { return name; }
    // The object's name was deleted; it lives on for those who still hold it.
    bool Deleted() const { return deleted; }

    // A negative length means a terminated text; null removes the label.
    UlxStatus SetLabelName(i32 length, const char* text);
    // Writes at most bufSize characters with the terminating zero. Either output may be null; length
    // receives the characters written, or the label's length when there is no buffer.
    void GetLabelName(i32 bufSize, i32* length, char* buf) const;

protected:
    enum class Deletion { FreesName, KeepsName };
    // KeepsName: a deleted object is found by its name until nobody uses it any more.
    explicit UlxGlObject(UlxGlObjectType type, Deletion deletion = Deletion::FreesName)
        : type(type), keepsName(deletion == Deletion::KeepsName) {}
    virtual ~UlxGlObject();

private:
    friend class UlxNamespace;

    void DropLastReference(UlxContext* context);

    std::atomic<u32> refCount = 0;
    u32 bindCount = 0;  // the binding points of UlxNamespace::Rebind, under the lock of the namespace
    u32 name = 0;
    UlxNamespace* names = nullptr;  // holds the name; null before it has one and once it is freed
    char* label = nullptr;
    const UlxGlObjectType type;
    const bool keepsName;
    bool deleted = false;
};
