#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <sstream>
#include <thread>
#include <utility>

#include "tests/driver/storage/storagetest.h"
#include "tests/harness/gates.h"
#include "tests/harness/randomseed.h"

// Contexts on threads of their own write to the same textures and read them, in all ways at random. Each
// waits for the fence of whoever has last written what it uses, and for nothing else.

namespace {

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

struct Target {
    GLenum target;
    int layers;
    const char* sampler;
    const char* texel;  // of the level and layer `at.zw`
};
constexpr Target kTargets[] = {
    {GL_TEXTURE_2D, 1, "sampler2D", "texelFetch(source, at.xy, at.z)"},
    {GL_TEXTURE_2D_ARRAY, 3, "sampler2DArray", "texelFetch(source, ivec3(at.xy, at.w), at.z)"},
    {GL_TEXTURE_CUBE_MAP, 6, "samplerCube", "textureLod(source, Direction(), float(at.z))"},
};
constexpr char kCubeDirection[] = R"(
    vec3 Direction() {
        vec2 p = (2.0 * vec2(at.xy) + 1.0) / float(textureSize(source, at.z).x) - 1.0;
        return vec3[](vec3(1, -p.y, -p.x), vec3(-1, -p.y, p.x), vec3(p.x, 1, p.y), vec3(p.x, -1, -p.y),
                      vec3(p.x, -p.y, 1), vec3(-p.x, -p.y, -1))[at.w];
    })";

class SharedImagesThreadTest : public StorageTest {
protected:
    static constexpr int kSteps = 120, kPictures = 3, kShown = 64;

    // What a quarter of an image has been, the latest last. A draw that reads it may run late, and show what
    // has been written since.
    using Colors = std::shared_ptr<std::vector<Rgba>>;
    struct Image {
        int level, layer, size;
        Colors quarters[4];
        int writer;
        GLsync written;     // null until somebody else needs it
        EGLSyncKHR native;  // the same
        unsigned knownTo;   // contexts that have waited for it

        GlRect Quarter(int i) const { return {i % 2 * size / 2, i / 2 * size / 2, size / 2, size / 2}; }
    };
    struct Picture {
        const Target* kind;
        bool isImmutable;
        GLuint texture = 0;
        std::vector<Image> images;
        std::ostringstream story;  // for failures

        GLenum Face(int layer) const {
            return kind->target == GL_TEXTURE_2D ? GL_TEXTURE_2D
                                                 : GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(layer);
        }
    };
    struct Look {
        Colors colors;
        std::size_t first;  // of those that may be seen
        const Picture* picture;
        int step;
    };
    struct Context {
        std::unique_ptr<Worker> worker = std::make_unique<Worker>();
        GLuint painter = 0, store = 0, samplers[std::size(kTargets)] = {}, shown = 0;
        std::vector<Look> looks;           // for the pixels of `shown`
        const Picture* picture = nullptr;  // that its task uses
        const Image* image = nullptr;      // null: all of them
    };

    void Create(int count) {
        pictures = std::vector<Picture>(kPictures);
        contexts = std::vector<Context>(std::size_t(count));
        MakeCurrent(EGL_NO_CONTEXT);
        for (int i = 0; i < count; ++i) {
            const EGLContext made = i == 0 ? context : NewContext(context);
            const EGLSurface on = i == 0 ? surface : NewPbuffer(8, 8);
            contexts[i].worker->Do([&, made, on] {
                MakeCurrent(made, on);
                Prepare(contexts[i]);
            });
        }
        for (Picture& picture : pictures) Replace(0, picture);
    }
    static void Prepare(Context& own) {
        own.painter = BuildColorProgram(Stages::None);
        own.store = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            layout(location = 0) uniform ivec2 first;
            layout(location = 1) uniform vec4 color;
            void main() { imageStore(image, first + ivec2(gl_WorkGroupID.xy), color); })"}});
        for (std::size_t i = 0; i < std::size(kTargets); ++i) {
            own.samplers[i] = BuildProgram(kQuadVertexShader,
                                           std::string("uniform highp ") + kTargets[i].sampler +
                                               " source; layout(location = 0) uniform ivec4 at;" +
                                               (kTargets[i].layers == 6 ? kCubeDirection : "") +
                                               "out vec4 o; void main() { o = " + kTargets[i].texel + "; }");
        }
        own.shown = NewFramebuffer(NewTexture(kShown, 1));
    }
    void End() {
        for (Context& each : contexts) {
            each.worker->Do([] { EXPECT_TRUE(eglReleaseThread()); });
        }
        contexts.clear();
    }

    bool OneIn(int count) { return Between(1, count) == 1; }
    Rgba AnyColor() { return {uint8_t(random()), uint8_t(random()), uint8_t(random()), 255}; }

    std::ostream& Tell(int who, Picture& picture, const Image* image = nullptr) {
        picture.story << "\n  " << step << ": context " << who << ", ";
        if (image) picture.story << "level " << image->level << ", layer " << image->layer << ": ";
        return picture.story;
    }

    // Beside the tasks of others, unless they use the same image.
    void Run(int who, const Picture& picture, const Image* image, std::function<void()> task) {
        Context& own = contexts[who];
        own.worker->Start([task = std::move(task)] {
            task();
            EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        });
        own.picture = &picture;
        own.image = image;
        if (!isConcurrent) own.worker->Join();
    }
    void JoinUsers(const Picture& picture, const Image* image) {
        for (const Context& each : contexts) {
            if (each.picture == &picture && (!each.image || !image || each.image == image))
                each.worker->Join();
        }
    }

    void Fence(Image& image) {
        if (image.written) return;
        contexts[image.writer].worker->Do([&] {
            image.written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            image.native = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, nullptr);
            glFlush();
        });
    }
    void Await(int who, Image& image) {
        if (image.knownTo >> who & 1) return;
        Fence(image);
        contexts[who].worker->Do([&, isLong = mayBlock && OneIn(4), isNative = OneIn(3)] {
            if (isLong) {
                EXPECT_NE(glClientWaitSync(image.written, 0, GL_TIMEOUT_IGNORED), GLenum(GL_WAIT_FAILED));
            } else if (isNative) {
                const EGLint import[] = {EGL_SYNC_NATIVE_FENCE_FD_ANDROID,
                                         eglDupNativeFenceFDANDROID(display, image.native), EGL_NONE};
                const EGLSyncKHR sync = eglCreateSyncKHR(display, EGL_SYNC_NATIVE_FENCE_ANDROID, import);
                EXPECT_TRUE(eglWaitSyncKHR(display, sync, 0));
                EXPECT_TRUE(eglDestroySyncKHR(display, sync));
            } else {
                glWaitSync(image.written, 0, GL_TIMEOUT_IGNORED);
            }
        });
        image.knownTo |= 1u << who;
    }
    static void NoteWrite(int who, Image& image, int quarter, Rgba color) {
        for (int i = 0; i < 4; ++i) {
            if (quarter < 0 || quarter == i) image.quarters[i]->push_back(color);
        }
        image.writer = who;
        image.written = nullptr;
        image.knownTo = 1u << who;
    }

    // --- What contexts do

    static void Attach(const Picture& picture, const Image& image) {
        BindNewFramebuffer();
        if (picture.kind->target != GL_TEXTURE_2D_ARRAY) {
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, picture.Face(image.layer),
                                   picture.texture, image.level);
        } else {
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, picture.texture, image.level,
                                      image.layer);
        }
        glViewport(0, 0, image.size, image.size);
    }
    static void Detach() {
        GLint bound = 0;
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &bound);
        const GLuint name = GLuint(bound);
        glDeleteFramebuffers(1, &name);
    }

    enum class Way { Draw, Clear, Upload, Store, Copy, SiblingUpload, SiblingDraw, Count };
    static constexpr const char* kWays[] = {"draws",  "clears",           "uploads",       "stores",
                                            "copies", "uploads by image", "draws by image"};

    void Write(int who, Picture& picture, Image& image) {
        JoinUsers(picture, &image);
        Await(who, image);
        const int quarter = Between(-1, 3);
        const GlRect rect = quarter < 0 ? GlRect{0, 0, image.size, image.size} : image.Quarter(quarter);
        const Rgba color = AnyColor();
        auto way = Way(Between(0, int(Way::Count) - 1));
        if (way >= Way::SiblingUpload && picture.kind->target != GL_TEXTURE_2D) way = Way::Store;
        if (way == Way::Store && !picture.isImmutable) way = Way::Clear;
        NoteWrite(who, image, quarter, color);
        Tell(who, picture, &image) << kWays[int(way)] << ", quarter " << quarter << ", " << color;
        Run(who, picture, &image, [this, &own = contexts[who], &picture, &image, way, rect, color] {
            Write(own, picture, image, way, rect, color);
        });
    }
    void Write(const Context& own, const Picture& picture, const Image& image, Way way, GlRect rect,
               Rgba color) {
        const std::vector<Rgba> pixels(std::size_t(rect.width) * rect.height, color);
        const GLenum target = picture.kind->target;
        const auto scissor = [&] {
            glEnable(GL_SCISSOR_TEST);
            glScissor(rect.x, rect.y, rect.width, rect.height);
            Clear(color);
            glDisable(GL_SCISSOR_TEST);
        };
        switch (way) {
            case Way::Draw:
                Attach(picture, image);
                DrawRect(own.painter, rect, color);
                return Detach();
            case Way::Clear:
                Attach(picture, image);
                scissor();
                return Detach();
            case Way::Upload:
                glBindTexture(target, picture.texture);
                if (target != GL_TEXTURE_2D_ARRAY) {
                    glTexSubImage2D(picture.Face(image.layer), image.level, rect.x, rect.y, rect.width,
                                    rect.height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
                } else {
                    glTexSubImage3D(target, image.level, rect.x, rect.y, image.layer, rect.width, rect.height,
                                    1, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
                }
                return glBindTexture(target, 0);
            case Way::Store:
                glUseProgram(own.store);
                glUniform2i(0, rect.x, rect.y);
                glUniform4f(1, color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, 1);
                glBindImageTexture(0, picture.texture, image.level, GL_FALSE, image.layer, GL_WRITE_ONLY,
                                   GL_RGBA8);
                glDispatchCompute(GLuint(rect.width), GLuint(rect.height), 1);
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                return glBindImageTexture(0, 0, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
            case Way::Copy: {
                const GLuint source = NewTexture(rect.width, rect.height, pixels.data());
                glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, picture.texture, target, image.level,
                                   rect.x, rect.y, image.layer, rect.width, rect.height, 1);
                return glDeleteTextures(1, &source);
            }
            default: {
                const EGLint level[] = {EGL_GL_TEXTURE_LEVEL_KHR, image.level, EGL_NONE};
                const EGLImageKHR made =
                    eglCreateImageKHR(display, eglGetCurrentContext(), EGL_GL_TEXTURE_2D_KHR,
                                      EGLClientBuffer(std::uintptr_t(picture.texture)), level);
                EXPECT_NE(made, EGL_NO_IMAGE_KHR);
                const GLuint sibling = NewEmptyTexture(GL_TEXTURE_2D);
                glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, made);
                if (way == Way::SiblingUpload) {
                    glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, rect.width, rect.height, GL_RGBA,
                                    GL_UNSIGNED_BYTE, pixels.data());
                } else {
                    NewFramebuffer(sibling);
                    scissor();
                    Detach();
                }
                glDeleteTextures(1, &sibling);
                EXPECT_TRUE(eglDestroyImageKHR(display, made));
            }
        }
    }

    // Levels down to 2 x 2, so that each has four quarters.
    void Define(int who, Picture& picture) {
        const int size = 8 << Between(0, 4);
        Tell(who, picture) << "defines it, " << size << " x " << size;
        const std::vector<Image> before = std::exchange(picture.images, {});
        for (int level = 0; size >> level > 1; ++level) {
            for (int layer = 0; layer < picture.kind->layers; ++layer) {
                Image& image = picture.images.emplace_back(Image{level, layer, size >> level});
                for (int i = 0; i < 4; ++i) {
                    const std::size_t place = picture.images.size() - 1;
                    image.quarters[i] = place < before.size() ? before[place].quarters[i]
                                                              : std::make_shared<std::vector<Rgba>>();
                }
                NoteWrite(who, image, -1, AnyColor());
            }
        }
        Run(who, picture, nullptr, [&picture, size] {
            const GLenum target = picture.kind->target;
            const int levels = picture.images.back().level + 1, layers = picture.kind->layers;
            glBindTexture(target, picture.texture);
            glTexParameteri(target, GL_TEXTURE_MAX_LEVEL, levels - 1);
            const bool isArray = target == GL_TEXTURE_2D_ARRAY;
            if (picture.isImmutable && isArray) glTexStorage3D(target, levels, GL_RGBA8, size, size, layers);
            if (picture.isImmutable && !isArray) glTexStorage2D(target, levels, GL_RGBA8, size, size);
            for (const Image& image : picture.images) {
                const int level = image.level, extent = image.size;
                const std::vector<Rgba> pixels(std::size_t(extent) * extent, image.quarters[0]->back());
                if (isArray) {
                    if (!picture.isImmutable && image.layer == 0) {
                        glTexImage3D(target, level, GL_RGBA8, extent, extent, layers, 0, GL_RGBA,
                                     GL_UNSIGNED_BYTE, nullptr);
                    }
                    glTexSubImage3D(target, level, 0, 0, image.layer, extent, extent, 1, GL_RGBA,
                                    GL_UNSIGNED_BYTE, pixels.data());
                } else if (picture.isImmutable) {
                    glTexSubImage2D(picture.Face(image.layer), level, 0, 0, extent, extent, GL_RGBA,
                                    GL_UNSIGNED_BYTE, pixels.data());
                } else {
                    glTexImage2D(picture.Face(image.layer), level, GL_RGBA8, extent, extent, 0, GL_RGBA,
                                 GL_UNSIGNED_BYTE, pixels.data());
                }
            }
            glBindTexture(target, 0);
        });
    }
    void Replace(int who, Picture& picture) {
        picture.images.clear();
        Tell(who, picture) << "deletes it";
        picture.kind = &kTargets[Between(0, int(std::size(kTargets)) - 1)];
        picture.isImmutable = Between(0, 1);
        contexts[who].worker->Do([&] {
            glDeleteTextures(1, &picture.texture);
            picture.texture = NewEmptyTexture(picture.kind->target, GL_NEAREST_MIPMAP_NEAREST);
        });
        Define(who, picture);
    }
    void GenerateMipmap(int who, Picture& picture) {
        Tell(who, picture) << "generates the mipmap";
        // The first level too, which nobody may change before it has been read.
        for (Image& image : picture.images) {
            const Image& base = picture.images[std::size_t(image.layer)];
            for (int i = 0; i < 4; ++i) NoteWrite(who, image, i, base.quarters[i]->back());
        }
        Run(who, picture, nullptr, [&picture] {
            glBindTexture(picture.kind->target, picture.texture);
            glGenerateMipmap(picture.kind->target);
            glBindTexture(picture.kind->target, 0);
        });
    }
    void ChangeAll(int who, Picture& picture) {
        JoinUsers(picture, nullptr);
        for (Image& image : picture.images) Await(who, image);
        if (OneIn(2)) return GenerateMipmap(who, picture);
        picture.isImmutable || OneIn(3) ? Replace(who, picture) : Define(who, picture);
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
            EXPECT_NE(std::find(first, look.colors->end(), pixels[i]), look.colors->end())
                << "the draw of step " << look.step << " shows " << pixels[i] << ", not " << *first
                << look.picture->story.str();
        }
        own.looks.clear();
    }
    void Sample(int who, Picture& picture, Image& image) {
        JoinUsers(picture, &image);
        Await(who, image);
        Context& own = contexts[who];
        if (own.looks.size() == kShown) CheckShown(who);
        const int i = Between(0, 3), cell = int(own.looks.size());
        own.looks.push_back({image.quarters[i], image.quarters[i]->size() - 1, &picture, step});
        const GlRect rect = image.Quarter(i);
        Tell(who, picture, &image) << "samples";
        Run(who, picture, &image, [&own, &picture, &image, rect, cell] {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            glViewport(cell, 0, 1, 1);
            glBindTexture(picture.kind->target, picture.texture);
            glUseProgram(own.samplers[picture.kind - kTargets]);
            glUniform4i(0, rect.x, rect.y, image.level, image.layer);
            DrawQuad();
            glBindTexture(picture.kind->target, 0);
        });
    }
    void Read(int who, Picture& picture, Image& image) {
        JoinUsers(picture, &image);
        Await(who, image);
        std::vector<Rgba> pixels;
        Tell(who, picture, &image) << "reads";
        contexts[who].worker->Do([&, copies = OneIn(3)] {
            GLuint copy = 0;
            if (copies) {
                copy = NewTexture(image.size, image.size);
                glCopyImageSubData(picture.texture, picture.kind->target, image.level, 0, 0, image.layer,
                                   copy, GL_TEXTURE_2D, 0, 0, 0, 0, image.size, image.size, 1);
                NewFramebuffer(copy);
            } else {
                Attach(picture, image);
            }
            pixels = ReadPixels({0, 0, image.size, image.size});
            Detach();
            glDeleteTextures(1, &copy);
        });
        std::vector<Rgba> expected(pixels.size());
        for (int i = 0; i < 4; ++i) {
            const GlRect rect = image.Quarter(i);
            for (int y = rect.y; y < rect.y + rect.height; ++y)
                std::fill_n(expected.begin() + y * image.size + rect.x, rect.width,
                            image.quarters[i]->back());
        }
        EXPECT_TRUE(Same(pixels, expected)) << picture.story.str();
    }

    void HoldBack(int who) {
        const bool isWindow = who == 0 && OneIn(2);
        for (Picture& picture : pictures)
            Tell(who, picture) << (isWindow ? "begins a late frame" : "awaits a sync");
        contexts[who].worker->Do([&] {
            if (!isWindow) return gates.AddSync();
            Swap();
            gates.AddWindowBuffer(kWindow);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            Clear(kBlack);
        });
    }

    // Another context takes the place of this one.
    void Renew(int who) {
        Context& own = contexts[who];
        CheckShown(who);
        for (Picture& picture : pictures) {
            Tell(who, picture) << "is destroyed";
            for (Image& image : picture.images) {
                if (image.writer == who) Fence(image);
                image.knownTo &= ~(1u << who);
            }
        }
        own.worker->Do([&] {
            const EGLContext old = eglGetCurrentContext();
            MakeCurrent(NewContext(context), eglGetCurrentSurface(EGL_DRAW));
            EXPECT_TRUE(eglDestroyContext(display, old));
            Prepare(own);
        });
    }

    void AnyStep() {
        const int who = Between(0, int(contexts.size()) - 1);
        Picture& picture = pictures[std::size_t(Between(0, kPictures - 1))];
        Image& image = picture.images[std::size_t(Between(0, int(picture.images.size()) - 1))];
        switch (Between(0, 11)) {
            case 0:
                return who != 0 && OneIn(4) ? Renew(who) : HoldBack(who);
            case 1:
                return contexts[who].worker->Do([] { glFlush(); });
            case 2:
                return ChangeAll(who, picture);
            case 3:
            case 4:
                return mayBlock ? Read(who, picture, image) : Write(who, picture, image);
            case 5:
            case 6:
            case 7:
                return Sample(who, picture, image);
            default:
                return Write(who, picture, image);
        }
    }
    void CheckAll() {
        gates.Open();
        for (int who = 0; who < int(contexts.size()); ++who) {
            contexts[who].worker->Do([] { glFinish(); });
            CheckShown(who);
        }
        for (int who = 0; who < int(contexts.size()); ++who) {
            for (Picture& picture : pictures) {
                for (Image& image : picture.images) {
                    if (!HasFailure()) Read(who, picture, image);
                }
            }
        }
    }

    Gates gates;
    std::vector<Context> contexts;
    std::vector<Picture> pictures;
    bool isConcurrent = false;
    bool mayBlock = true;
    int step = 0;
};

TEST_F(SharedImagesThreadTest, EachShowsWhatWasWrittenLast) {
    using std::chrono_literals::operator""ms;
    constexpr struct {
        int contexts;
        bool isConcurrent;
        bool mayBlock;  // else late work stays late, unless a command can't go on without it
        std::chrono::milliseconds delay;
    } kRounds[] = {
        {4, false, true, 1ms}, {2, false, false, 150ms}, {4, true, true, 1ms}, {4, true, false, 10ms}};
    const unsigned seed = RandomSeed();
    setup.window = true;
    for (const auto& round : kRounds) {
        if (HasFailure()) break;
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", round " << &round - kRounds);
        random.seed(seed * unsigned(std::size(kRounds)) + unsigned(&round - kRounds));
        RestartWith({{"allocFullMipChainOnFirstUse", Between(0, 1)}});
        isConcurrent = round.isConcurrent;
        mayBlock = round.mayBlock;
        if (OneIn(2)) pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        const GateKeeper keeper(gates, round.delay);
        Create(round.contexts);
        for (step = 0; step < kSteps && !HasFailure(); ++step) AnyStep();
        CheckAll();
        End();
    }
}

// The writer waits for a sync. Meanwhile another context defines one more level, and the image moves to where
// all of them lie together.
TEST_F(SharedImagesThreadTest, ALateWriteFollowsItsImageOnce) {
    constexpr int kSize = 32;
    struct Case {
        const char* name;
        bool isDone;          // when it is overwritten
        bool writerGoesOn;    // with something else
        bool isHeldBack;      // a fourth context, which flushes meanwhile
        bool overwritesSelf;  // while the other one writes to the next level
    };
    for (const Case& c : {Case{"overwritten behind its fence", false, false, false, false},
                          {"overwritten behind its fence, the writer goes on", false, true, false, false},
                          {"overwritten when it is done", true, false, false, false},
                          {"overwritten when it is done, the writer goes on", true, true, false, false},
                          {"overwritten while another context is held back", true, false, true, false},
                          {"overwritten by the writer", false, false, false, true}}) {
        SCOPED_TRACE(c.name);
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        Create(4);
        Worker &writer = *contexts[0].worker, &mover = *contexts[1].worker, &other = *contexts[2].worker,
               &fourth = *contexts[3].worker;
        GLuint texture = 0;
        GLsync written = nullptr;
        const auto define = [&](int level) {
            const std::vector<Rgba> pixels(kSize * kSize, kWhite);
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, kSize >> level, kSize >> level, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, level);
        };
        const auto fill = [&](int level, Rgba color) {
            BindNewFramebuffer();
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, level);
            Clear(color);
            glFlush();
        };
        writer.Do([&] {
            texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            define(0);
            define(1);
            glFinish();
            gates.AddSync();
            fill(0, kRed);
            written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
        });
        mover.Do([&] {
            define(2);
            glBindFramebuffer(GL_FRAMEBUFFER, contexts[1].shown);
            glUseProgram(contexts[1].samplers[0]);
            glUniform4i(0, 0, 0, 1, 0);
            DrawQuad();
            glFlush();
        });
        if (c.isDone) gates.Open();
        other.Do([&] {
            if (c.isDone) glClientWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            glWaitSync(written, 0, GL_TIMEOUT_IGNORED);
        });
        writer.Do([&] {
            if (!c.writerGoesOn) return;
            NewFramebuffer(NewTexture(8, 8));
            Clear(kBlack);
        });
        fourth.Do([&] {
            if (!c.isHeldBack) return;
            gates.AddSync();
            glBindFramebuffer(GL_FRAMEBUFFER, contexts[3].shown);
            Clear(kBlack);
        });
        fourth.Start([] { glFlush(); });
        other.Do([&] { fill(c.overwritesSelf, kGreen); });
        if (c.overwritesSelf) writer.Do([&] { fill(0, kGreen); });
        fourth.Join();
        gates.Open();
        for (const Context& each : contexts) each.worker->Do([] { glFinish(); });
        for (const Context& each : contexts) {
            each.worker->Do([&] {
                BindNewFramebuffer();
                glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
                EXPECT_EQ(ReadPixels({0, 0, 1, 1})[0], kGreen);
            });
        }
        End();
    }
}

// The writer has filled all layers, and is to draw one of them once more. That has to wait until somebody has
// read the others.
TEST_F(SharedImagesThreadTest, AReaderWaitsOnlyForTheWriteInFrontOfItsFence) {
    constexpr int kSize = 16, kLayers = 3;
    constexpr GLenum kArray = GL_TEXTURE_2D_ARRAY;
    struct Case {
        const char* name;
        bool isSubmitted;  // what is drawn once more
        bool isLong;       // the CPU waits for the fence
        bool isPending;    // the fence, when the reader flushes
    };
    for (const Case& c : {Case{"drawn, but not flushed", false, false, false},
                          {"flushed", true, false, false},
                          {"flushed, and the fence passes later", true, false, true},
                          {"drawn, but not flushed; the CPU waits", false, true, false},
                          {"flushed; the CPU waits", true, true, false}}) {
        SCOPED_TRACE(c.name);
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        Create(3);
        GLuint texture = 0;
        GLsync written = nullptr;
        Gates second;
        const auto define = [&](int level, Rgba color) {
            const std::vector<Rgba> pixels(kSize * kSize * kLayers, color);
            glTexImage3D(kArray, level, GL_RGBA8, kSize >> level, kSize >> level, kLayers, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, pixels.data());
            glTexParameteri(kArray, GL_TEXTURE_MAX_LEVEL, level);
        };
        const auto sample = [&](const Context& own, int level) {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            glViewport(0, 0, kShown, 1);
            glBindTexture(kArray, texture);
            glUseProgram(own.samplers[1]);
            glUniform4i(0, 0, 0, level, 0);
            DrawQuad();
            glFlush();
        };
        contexts[0].worker->Do([&] {
            const GLuint red = NewEmptyTexture(kArray);
            define(0, kRed);
            texture = NewEmptyTexture(kArray, GL_NEAREST_MIPMAP_NEAREST);
            define(0, kWhite);
            define(1, kWhite);
            glFinish();
            gates.AddSync();
            glCopyImageSubData(red, kArray, 0, 0, 0, 0, texture, kArray, 0, 0, 0, 0, kSize, kSize, kLayers);
            written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
            second.AddSync();
            BindNewFramebuffer();
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, kLayers - 1);
            DrawRect(contexts[0].painter, {0, 0, kSize, kSize}, kBlue);
            NewFramebuffer(NewTexture(8, 8));
            DrawRect(contexts[0].painter, {0, 0, 8, 8}, kBlack);
            if (c.isSubmitted) glFlush();
        });
        contexts[1].worker->Do([&] {
            glBindTexture(kArray, texture);
            define(2, kWhite);
            sample(contexts[1], 1);
        });
        if (!c.isPending) gates.Open();
        contexts[2].worker->Do([&] {
            if (c.isLong) glClientWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            if (!c.isLong) glWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            sample(contexts[2], 0);
            gates.Open();
            EXPECT_EQ(ReadPixel(0, 0), kRed);
        });
        second.Open();
        contexts[0].worker->Do([&] {
            glFinish();
            for (int layer = 0; layer < kLayers; ++layer) {
                BindNewFramebuffer();
                glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
                EXPECT_EQ(ReadPixel(0, 0), layer == kLayers - 1 ? kBlue : kRed);
            }
        });
        End();
    }
}

// The others leave the memory that they had in common with it.
TEST_F(SharedImagesThreadTest, TheOtherLevelsOutlastOneThatIsDefinedAnew) {
    constexpr int kSize = 64;
    for (const bool isWriterLate : {true, false}) {
        SCOPED_TRACE(isWriterLate ? "the writer is late" : "who defines it is late");
        RestartWith({{"allocFullMipChainOnFirstUse", 0}});
        Create(3);
        GLuint texture = 0;
        GLsync written = nullptr;
        const auto define = [&](int level, int size) {
            const std::vector<Rgba> pixels(std::size_t(size) * size, kWhite);
            glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA8, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                         pixels.data());
        };
        const auto sample = [&](const Context& own, int firstLevel, int lastLevel) {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            glViewport(0, 0, kShown, 1);
            glBindTexture(GL_TEXTURE_2D, texture);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, firstLevel);
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, lastLevel);
            glUseProgram(own.samplers[0]);
            glUniform4i(0, 0, 0, 0, 0);
            DrawQuad();
            glFlush();
        };
        contexts[0].worker->Do([&] {
            texture = NewEmptyTexture(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_NEAREST);
            for (int level = 0; level < 3; ++level) define(level, kSize >> level);
            sample(contexts[0], 0, 2);
            glFinish();
            if (isWriterLate) gates.AddSync();
            BindNewFramebuffer();
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 1);
            Clear(kRed);
            written = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
            glFlush();
        });
        contexts[1].worker->Do([&] {
            if (!isWriterLate) gates.AddSync();
            glBindTexture(GL_TEXTURE_2D, texture);
            define(0, 2 * kSize);
            sample(contexts[1], 0, 0);
        });
        if (isWriterLate) gates.Open();
        contexts[2].worker->Do([&] {
            glClientWaitSync(written, 0, GL_TIMEOUT_IGNORED);
            sample(contexts[2], 1, 2);
            EXPECT_EQ(ReadPixel(0, 0), kRed);
        });
        gates.Open();
        End();
    }
}

}  // namespace
