#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <sstream>
#include <thread>
#include <utility>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/gates.h"

// A thread that does one task at a time.
class Worker {
public:
    ~Worker() {
        Join();
        Start(nullptr);
    }

    void Start(std::function<void()> next) {
        Join();
        const std::lock_guard lock(mutex);
        task = std::move(next);
        isBusy = true;
        changed.notify_all();
    }
    // No task waits for anything that takes long.
    void Join() {
        std::unique_lock lock(mutex);
        if (changed.wait_for(lock, std::chrono::minutes(1), [&] { return !isBusy; })) return;
        ADD_FAILURE() << "a command doesn't return";
        std::abort();
    }
    void Do(std::function<void()> next) {
        Start(std::move(next));
        Join();
    }

private:
    void Run() {
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [&] { return isBusy; });
            if (!task) return;
            lock.unlock();
            task();
            lock.lock();
            isBusy = false;
            changed.notify_all();
        }
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::function<void()> task;
    bool isBusy = false;
    std::jthread thread{[this] { Run(); }};
};

// Contexts of one share group, on threads of their own. They join and leave at any time.
//
// What they write has four quarters of one colour each. Whoever uses it waits for the fence of its last
// writer, and for nothing else.
class SharingTest : public StorageTest {
protected:
    static constexpr int kMostContexts = 4, kShown = 64;

    // What a quarter has been, the latest last.
    using Colors = std::shared_ptr<std::vector<Rgba>>;
    // What one context writes at a time, while others may write to its neighbours: a layer of a level, a
    // buffer.
    struct Content {
        Colors quarters[4];
        int writer = 0;
        GLsync written = nullptr;     // until somebody else needs it
        EGLSyncKHR native = nullptr;  // until somebody else needs it
        unsigned knownTo = 0;         // contexts that have waited for it

        Content() {
            for (Colors& quarter : quarters) quarter = std::make_shared<std::vector<Rgba>>();
        }
    };
    // A texture or a buffer.
    struct Object {
        std::ostringstream story;  // for failures
    };
    // A draw that shows a quarter in a pixel of the context's own.
    struct Look {
        Colors colors;
        std::size_t first;  // of those that may be seen
        bool isLast;        // nobody else has written to it since, and so that's the only one
        const Object* object;
        int step;
    };
    struct Context {
        std::unique_ptr<Worker> worker;
        EGLContext handle = EGL_NO_CONTEXT;  // null while nobody has this place
        EGLSurface surface = EGL_NO_SURFACE;
        std::map<std::string, GLuint> programs;  // by what they are for; they outlast the context
        GLuint shown = 0;                        // the framebuffer of its looks
        std::vector<Look> looks;
        const Object* object = nullptr;    // that its task uses
        const Content* content = nullptr;  // null: all of it
    };

    // The fixture's context is the first, and alone.
    void Begin() {
        contexts = std::vector<Context>(kMostContexts);
        MakeCurrent(EGL_NO_CONTEXT);
        for (Context& each : contexts) {
            each.worker = std::make_unique<Worker>();
            each.surface = &each == contexts.data() ? surface : NewPbuffer(8, 8);
        }
        contexts[0].handle = context;
        contexts[0].worker->Do([&] { Enter(contexts[0]); });
    }
    void End() {
        for (Context& each : contexts) each.worker->Do([] { EXPECT_TRUE(eglReleaseThread()); });
        contexts.clear();
    }
    void Enter(Context& own) {
        MakeCurrent(own.handle, own.surface);
        own.shown = NewFramebuffer(NewTexture(kShown, 1));
    }
    // On the newcomer's thread, or on another one's that has a context already.
    void Join(int who) {
        Context& own = contexts[who];
        const int host = AnyContext();
        const EGLContext share = contexts[host].handle;
        contexts[OneIn(3) ? host : who].worker->Do([&] { own.handle = NewContext(share); });
        own.worker->Do([&] { Enter(own); });
    }
    void Leave(int who) {
        for (const Context& each : contexts) each.worker->Join();
        CheckShown(who);
        Context& own = contexts[who];
        own.worker->Do([&, isCurrent = OneIn(2)] {
            if (!isCurrent) MakeCurrent(EGL_NO_CONTEXT);
            EXPECT_TRUE(eglDestroyContext(display, std::exchange(own.handle, EGL_NO_CONTEXT)));
            if (isCurrent) MakeCurrent(EGL_NO_CONTEXT);
        });
    }

    bool OneIn(int count) { return Between(1, count) == 1; }
    Rgba AnyColor() { return {uint8_t(random()), uint8_t(random()), uint8_t(random()), 255}; }
    int CountContexts() const {
        return int(std::ranges::count_if(contexts, [](const Context& each) { return each.handle; }));
    }
    int AnyContext() {
        int who = 0;
        do who = Between(0, kMostContexts - 1);
        while (!contexts[who].handle);
        return who;
    }

    std::ostream& Tell(int who, Object& object) {
        return object.story << "\n  " << step << ": context " << who << ", ";
    }

    // Beside the tasks of others, unless they use the same content.
    void Run(int who, const Object& object, const Content* content, std::function<void()> task) {
        Context& own = contexts[who];
        own.worker->Start([task = std::move(task)] {
            task();
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        });
        own.object = &object;
        own.content = content;
        if (!isConcurrent) own.worker->Join();
    }
    void JoinUsers(const Object& object, const Content* content) {
        for (const Context& each : contexts) {
            if (each.object == &object && (!each.content || !content || each.content == content))
                each.worker->Join();
        }
    }

    void Fence(Content& content) {
        if (content.written) return;
        contexts[content.writer].worker->Do([&] {
            content.written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            content.native = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
            glFlush();
        });
    }
    void Await(int who, Content& content) {
        if (content.knownTo >> who & 1) return;
        Fence(content);
        const bool isLong = mayBlock && OneIn(4), isNative = OneIn(3);
        contexts[who].worker->Do([&] {
            if (isLong) {
                EXPECT_NE(glClientWaitSync(content.written, 0, GL_TIMEOUT_IGNORED), GLenum(GL_WAIT_FAILED));
            } else if (isNative) {
                const EGLint import[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID,
                                         eglDupNativeFenceFDANDROID(display, content.native), EGL_NONE};
                const EGLSyncKHR sync = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, import);
                EXPECT_TRUE(eglWaitSyncKHR(display, sync, 0));
                EXPECT_TRUE(eglDestroySyncKHR(display, sync));
            } else {
                glWaitSync(content.written, 0, GL_TIMEOUT_IGNORED);
            }
        });
        // What is known to be done, nobody has to wait for.
        content.knownTo |= isLong ? ~0u : 1u << who;
    }
    void NoteWrite(int who, Content& content, int quarter, Rgba color) {
        for (int i = 0; i < 4; ++i) {
            if (quarter >= 0 && quarter != i) continue;
            for (Context& other : contexts) {
                for (Look& look : other.looks) {
                    if (&other != &contexts[who] && look.colors == content.quarters[i]) look.isLast = false;
                }
            }
            content.quarters[i]->push_back(color);
        }
        content.writer = who;
        content.written = nullptr;
        content.knownTo = 1u << who;
    }

    // Another draw to `shown`, and its pixel there.
    int AddLook(int who, const Object& object, const Colors& colors) {
        Context& own = contexts[who];
        if (own.looks.size() == kShown) CheckShown(who);
        own.looks.push_back({colors, colors->size() - 1, true, &object, step});
        return int(own.looks.size()) - 1;
    }
    void CheckShown(int who) {
        Context& own = contexts[who];
        std::vector<Rgba> pixels;
        own.worker->Do([&] {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            pixels = ReadPixels({0, 0, kShown, 1});
        });
        for (std::size_t i = 0; i < own.looks.size(); ++i) {
            const Look& look = own.looks[i];
            const auto first = look.colors->begin() + std::ptrdiff_t(look.first);
            EXPECT_TRUE(std::count(first, look.isLast ? first + 1 : look.colors->end(), pixels[i]))
                << "the draw of step " << look.step << " by context " << who << " shows " << pixels[i]
                << ", not " << *first << look.object->story.str();
        }
        own.looks.clear();
    }

    // What the context submits from now on waits. The first one has the window.
    void HoldBack(int who) {
        contexts[who].worker->Do([&, isWindow = who == 0 && !OneIn(4)] {
            if (!isWindow) return gates.AddSync();
            Swap();
            gates.AddWindowBuffer(kWindow);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            Clear(kBlack);
        });
    }

    Gates gates;
    std::vector<Context> contexts;
    bool isConcurrent = false;
    bool mayBlock = true;  // else late work stays late, unless a command can't go on without it
    int step = 0;
};
