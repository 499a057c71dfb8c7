/*
 * Writes solid colours into shared textures in many ways and checks that other contexts get them
 * back. Each picture is a texture plus a record of its images, and each image is tracked as four
 * quarters of one colour each. A step settles its random choices and the record on the calling
 * thread, then hands the GL calls to the worker of the chosen context. Writes, level changes and
 * looks go through JoinUsers and Await before they touch the record, and that order has to stay.
 * Looks either sample one texel into a pixel that is kept for later, or read a whole image and
 * compare it at once.
 */
#pragma once

#include <bit>
#include <numeric>

#include "tests/driver/storage/sharingtest.h"

// Textures of all kinds that contexts share: how they write to them, and how they look at them.
class SharedPicturesTest : public SharingTest {
protected:
    struct Kind {
        GLenum target;
        int layers;  // of the first level
        const char* sampler;
        const char* texel;  // of the level and layer `at.zw`
    };
    static constexpr Kind kKinds[] = {
        {GL_TEXTURE_2D, 1, "sampler2D", "texelFetch(source, at.xy, at.z)"},
        {GL_TEXTURE_2D_ARRAY, 3, "sampler2DArray", "texelFetch(source, ivec3(at.xy, at.w), at.z)"},
        {GL_TEXTURE_3D, 4, "sampler3D", "texelFetch(source, ivec3(at.xy, at.w), at.z)"},
        {GL_TEXTURE_CUBE_MAP, 6, "samplerCube", "textureLod(source, Direction(), float(at.z))"},
    };

    // One layer or face of one level. Its colours are kept per quarter, and the newest colour of
    // quarter i is `quarters[i]->back()`, so a write has to cover whole quarters to be described
    // by the record.
    struct Image : Content {
        int level, layer, size;
        bool isDefined = false;  // if not, draws from before may still show its colours

        // Bit 0 of i picks the column and bit 1 the row. With size 8, quarter 3 is {4, 4, 4, 4}.
        // Sizes are powers of two of at least 2, so the halves are exact.
        GlRect Quarter(int i) const { return {i % 2 * size / 2, i / 2 * size / 2, size / 2, size / 2}; }
        GlRect Part(int quarter) const { return quarter < 0 ? GlRect{0, 0, size, size} : Quarter(quarter); }
    };
    struct Picture : Object {
        const Kind* kind = nullptr;
        bool isImmutable = false;
        GLuint texture = 0;
        int size = 0;  // of level 0, which may be missing
        std::vector<std::unique_ptr<Image>> images;
        int firstLevel = 0, lastLevel = 0;  // those that can be used, as none between them is missing

        // The six face targets have consecutive values in the order +X, -X, +Y, -Y, +Z, -Z, so
        // layer 3 is the face -Y. Direction() in the sampling shader lists its vectors in the same
        // order.
        GLenum Face(int layer) const {
            return kind->target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(layer)
                                                       : kind->target;
        }
        bool HasDepth() const { return kind->target == GL_TEXTURE_2D_ARRAY || kind->target == GL_TEXTURE_3D; }
        int Layers(int level) const {
            // Only a volume loses depth from level to level: 4 slices become 2, then 1, and stay
            // at 1. Arrays and cube maps keep their layer count.
            return kind->target == GL_TEXTURE_3D ? std::max(kind->layers >> level, 1) : kind->layers;
        }
        // Levels down to 2 x 2, so that each has four quarters.
        int Levels() const { return std::bit_width(unsigned(size)) - 1; }
        // Also one that isn't defined.
        Image& At(int level, int layer) {
            // Appends an undefined image when there is none, so even a question through Has() can
            // lengthen the vector. References to an Image survive that because each is allocated
            // on its own, but a loop over `images` must not call At() for an image that may be
            // absent.
            for (const auto& image : images) {
                if (image->level == level && image->layer == layer) return *image;
            }
            return *images.emplace_back(new Image{{}, level, layer, 0});
        }
        // Layer 0 can speak for the whole level because DefineLevel defines all layers of a level
        // together.
        bool Has(int level) { return At(level, 0).isDefined; }
        bool IsUsed(const Image& image) const {
            return image.isDefined && image.level >= firstLevel && image.level <= lastLevel;
        }
    };

    // Built at first use and kept per context under the sampler's name, so each kind needs a
    // sampler type of its own. In `at`, xy is the texel, z the level counted from the base level,
    // and w the layer or face.
    GLuint Program(Context& own, const Kind& kind) {
        GLuint& program = own.programs[kind.sampler];
        if (program) return program;
        const bool isCube = kind.target == GL_TEXTURE_CUBE_MAP;
        // Cube maps have no texelFetch, so this turns a texel of face `at.w` into the direction
        // through its centre. For texel 4 of 8, p is 9 / 8 - 1 = 0.125. Hitting centres keeps the
        // neighbouring texels out of the result. The text has to follow the declarations of
        // `source` and `at`, which it uses.
        constexpr char kDirection[] = R"(
            vec3 Direction() {
                vec2 p = (2.0 * vec2(at.xy) + 1.0) / float(textureSize(source, at.z).x) - 1.0;
                return vec3[](vec3(1, -p.y, -p.x), vec3(-1, -p.y, p.x), vec3(p.x, 1, p.y), vec3(p.x, -1, -p.y),
                              vec3(p.x, -p.y, 1), vec3(-p.x, -p.y, -1))[at.w];
            })";
        return program =
                   BuildProgram(kQuadVertexShader, std::string("uniform highp ") + kind.sampler +
                                                       " source; layout(location = 0) uniform ivec4 at;" +
                                                       (isCube ? kDirection : "") +
                                                       "out vec4 o; void main() { o = " + kind.texel + "; }");
    }
    static GLuint Painter(Context& own) {
        GLuint& program = own.programs["painter"];
        return program ? program : program = BuildColorProgram(Stages::None);
    }
    static GLuint Storer(Context& own) {
        GLuint& program = own.programs["storer"];
        // Each work group has one invocation and stores one texel, so the dispatch size is the
        // size of the rectangle and `first` moves it to its place.
        return program ? program : program = BuildProgram({{GL_COMPUTE_SHADER, R"(
            layout(local_size_x = 1) in;
            layout(binding = 0, rgba8) writeonly uniform highp image2D image;
            layout(location = 0) uniform ivec2 first;
            layout(location = 1) uniform vec4 color;
            void main() { imageStore(image, first + ivec2(gl_WorkGroupID.xy), color); })"}});
    }

    // --- One image

    static void Attach(const Picture& picture, const Image& image) {
        // Framebuffers are not shared between contexts, so each use makes one in the current
        // context. It stays bound for the caller, who has to end with Detach().
        BindNewFramebuffer();
        if (picture.HasDepth()) {
            glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, picture.texture, image.level,
                                      image.layer);
        } else {
            glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, picture.Face(image.layer),
                                   picture.texture, image.level);
        }
        glViewport(0, 0, image.size, image.size);
    }
    static void Detach() {
        // Deletes whatever framebuffer is bound, which also brings back binding 0. Nothing else
        // may be bound between Attach() and this call, or the wrong one goes and the new one
        // leaks.
        const GLuint name = GLuint(Integer(GL_FRAMEBUFFER_BINDING));
        glDeleteFramebuffers(1, &name);
    }
    static void ClearPart(GlRect rect, Rgba color) {
        // Clears ignore the viewport, so only the scissor keeps the other quarters untouched. The
        // test is switched off again because it would also cut later draws in this context.
        glEnable(GL_SCISSOR_TEST);
        glScissor(rect.x, rect.y, rect.width, rect.height);
        Clear(color);
        glDisable(GL_SCISSOR_TEST);
    }
    static void Upload(const Picture& picture, const Image& image, GlRect rect, Rgba color) {
        const std::vector<Rgba> pixels(std::size_t(rect.width) * rect.height, color);
        // GL promises changes made in another context only to those who bind the object
        // afterwards. Tasks therefore bind the texture anew and unbind it at the end, rather than
        // leaving it bound for the next one.
        glBindTexture(picture.kind->target, picture.texture);
        if (picture.HasDepth()) {
            glTexSubImage3D(picture.kind->target, image.level, rect.x, rect.y, image.layer, rect.width,
                            rect.height, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        } else {
            glTexSubImage2D(picture.Face(image.layer), image.level, rect.x, rect.y, rect.width, rect.height,
                            GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        }
        glBindTexture(picture.kind->target, 0);
    }

    enum class Way { Draw, Clear, Upload, Store, Copy, SiblingUpload, SiblingDraw, Count };
    static constexpr const char* kWays[] = {"draws",  "clears",           "uploads",       "stores",
                                            "copies", "uploads by image", "draws by image"};

    // Picks what to write and how, notes it, and passes the GL work on to the overload below.
    // Quarter -1 stands for the whole image.
    void Write(int who, Picture& picture, Image& image) {
        JoinUsers(picture, &image);
        Await(who, image);
        const int quarter = Between(-1, 3);
        const Rgba color = AnyColor();
        auto way = Way(Between(0, int(Way::Count) - 1));
        // The order of these two lines matters, as the first can lead into the second. An EGL
        // image is made here from 2D textures only, and glBindImageTexture accepts only immutable
        // ones. SiblingDraw on a mutable cube map thus becomes Store and then Clear.
        if (way >= Way::SiblingUpload && picture.kind->target != GL_TEXTURE_2D) way = Way::Store;
        if (way == Way::Store && !picture.isImmutable) way = Way::Clear;
        NoteWrite(who, image, quarter, color);
        Tell(who, picture) << "level " << image.level << ", layer " << image.layer << ": " << kWays[int(way)]
                           << ", quarter " << quarter << ", " << color;
        // The driver needs a context of its own for an image of another thread's.
        const EGLContext owner = contexts[OneIn(2) ? who : AnyContext()].handle;
        // The rectangle, colour and owner are copied, but picture and image are held by reference.
        // Both have to stay alive, with the same texture and level, until the task has run.
        Run(who, picture, &image,
            [this, &own = contexts[who], &picture, &image, way, rect = image.Part(quarter), color, owner] {
                Write(own, picture, image, way, rect, color, owner);
            });
    }
    void Write(Context& own, const Picture& picture, const Image& image, Way way, GlRect rect, Rgba color,
               EGLContext owner) {
        switch (way) {
            case Way::Draw:
                Attach(picture, image);
                DrawRect(Painter(own), rect, color);
                return Detach();
            case Way::Clear:
                Attach(picture, image);
                ClearPart(rect, color);
                return Detach();
            case Way::Upload:
                return Upload(picture, image, rect, color);
            case Way::Store:
                glUseProgram(Storer(own));
                glUniform2i(0, rect.x, rect.y);
                glUniform4f(1, color.r / 255.0f, color.g / 255.0f, color.b / 255.0f, 1);
                // Binds a single layer rather than the whole level, which is why the shader can
                // use image2D for arrays, volumes and cube faces too.
                glBindImageTexture(0, picture.texture, image.level, GL_FALSE, image.layer, GL_WRITE_ONLY,
                                   GL_RGBA8);
                glDispatchCompute(GLuint(rect.width), GLuint(rect.height), 1);
                // Image stores are not ordered with later accesses by themselves. Without the
                // barrier, a following sample, copy, upload or framebuffer access could miss these
                // texels.
                glMemoryBarrier(GL_ALL_BARRIER_BITS);
                return glBindImageTexture(0, 0, 0, GL_FALSE, 0, GL_WRITE_ONLY, GL_RGBA8);
            case Way::Copy: {
                const std::vector<Rgba> pixels(std::size_t(rect.width) * rect.height, color);
                // The source is only as large as the rectangle, so it is copied from its origin.
                // For the target, the z offset selects the layer, slice or cube face.
                const GLuint source = NewTexture(rect.width, rect.height, pixels.data());
                glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, picture.texture, picture.kind->target,
                                   image.level, rect.x, rect.y, image.layer, rect.width, rect.height, 1);
                return glDeleteTextures(1, &source);
            }
            default: {
                // Both sibling ways end here. The EGL image exposes just this level, which becomes
                // level 0 of the sibling, so the rectangle needs no scaling and the sibling is
                // addressed at level 0.
                const EGLint level[] = {EGL_GL_TEXTURE_LEVEL_KHR, image.level, EGL_NONE};
                const EGLImageKHR made =
                    eglCreateImageKHR(display, owner, EGL_GL_TEXTURE_2D_KHR,
                                      EGLClientBuffer(std::uintptr_t(picture.texture)), level);
                EXPECT_NE(made, EGL_NO_IMAGE_KHR);
                const GLuint sibling = NewEmptyTexture(GL_TEXTURE_2D);
                // Acts on the texture bound to GL_TEXTURE_2D, so it relies on NewEmptyTexture
                // having left the sibling bound.
                glEGLImageTargetTexture2DOES(GL_TEXTURE_2D, made);
                if (way == Way::SiblingUpload) {
                    const std::vector<Rgba> pixels(std::size_t(rect.width) * rect.height, color);
                    glTexSubImage2D(GL_TEXTURE_2D, 0, rect.x, rect.y, rect.width, rect.height, GL_RGBA,
                                    GL_UNSIGNED_BYTE, pixels.data());
                } else {
                    NewFramebuffer(sibling);
                    ClearPart(rect, color);
                    Detach();
                }
                glDeleteTextures(1, &sibling);
                EXPECT_TRUE(eglDestroyImageKHR(display, made));
            }
        }
    }

    // --- Levels

    // With new contents. The texture gets it, unless it is immutable.
    void DefineLevel(int who, Picture& picture, int level) {
        // The whole level gets one colour, and its size follows from level 0 even if that is
        // missing: level 3 of a 64 texel picture is 8 x 8. All layers are noted before the GL work
        // is handed over.
        const int size = picture.size >> level, layers = picture.Layers(level);
        const Rgba color = AnyColor();
        Tell(who, picture) << "defines level " << level << ", " << size << " x " << size << ", " << color;
        for (int layer = 0; layer < layers; ++layer) {
            Image& image = picture.At(level, layer);
            image.size = size;
            image.isDefined = true;
            NoteWrite(who, image, -1, color);
        }
        Run(who, picture, nullptr, [&picture, level, size, layers, color] {
            const std::vector<Rgba> pixels(std::size_t(size) * size * layers, color);
            const GLenum target = picture.kind->target;
            glBindTexture(target, picture.texture);
            // Arrays and volumes take all their layers in one call, while cube maps need one call
            // for each face. Immutable storage exists already and rejects glTexImage, so only its
            // contents are replaced.
            for (int face = 0; face < (picture.HasDepth() ? 1 : layers); ++face) {
                if (picture.isImmutable && picture.HasDepth()) {
                    glTexSubImage3D(target, level, 0, 0, 0, size, size, layers, GL_RGBA, GL_UNSIGNED_BYTE,
                                    pixels.data());
                } else if (picture.isImmutable) {
                    glTexSubImage2D(picture.Face(face), level, 0, 0, size, size, GL_RGBA, GL_UNSIGNED_BYTE,
                                    pixels.data());
                } else if (picture.HasDepth()) {
                    glTexImage3D(target, level, GL_RGBA8, size, size, layers, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                 pixels.data());
                } else {
                    glTexImage2D(picture.Face(face), level, GL_RGBA8, size, size, 0, GL_RGBA,
                                 GL_UNSIGNED_BYTE, pixels.data());
                }
            }
            glBindTexture(target, 0);
        });
        // Keeps the present range as the anchor, so that a new level that doesn't touch it leaves
        // the range as it was.
        UseLevelsAround(who, picture, picture.Has(picture.firstLevel) ? picture.firstLevel : level);
    }
    void UseLevelsAround(int who, Picture& picture, int level) {
        // Grows the range from `level` in both directions until a level is missing. If 32 x 32
        // levels are defined in the order 3, 1, 4, 0, 2, the range is 3 to 3, again 3 to 3, 3 to
        // 4, again 3 to 4, and finally 0 to 4, when level 2 closes the gap.
        picture.firstLevel = picture.lastLevel = level;
        while (picture.firstLevel > 0 && picture.Has(picture.firstLevel - 1)) --picture.firstLevel;
        while (picture.Has(picture.lastLevel + 1)) ++picture.lastLevel;
        Run(who, picture, nullptr, [&picture] {
            const GLenum target = picture.kind->target;
            const bool isSingle = picture.firstLevel == picture.lastLevel;
            glBindTexture(target, picture.texture);
            // Base and maximum level keep missing levels out of the completeness check. Several
            // levels need a mipmap filter, as textureLod would otherwise stay at the base level.
            glTexParameteri(target, GL_TEXTURE_MIN_FILTER, isSingle ? GL_NEAREST : GL_NEAREST_MIPMAP_NEAREST);
            glTexParameteri(target, GL_TEXTURE_BASE_LEVEL, picture.firstLevel);
            glTexParameteri(target, GL_TEXTURE_MAX_LEVEL, picture.lastLevel);
            glBindTexture(target, 0);
        });
    }
    // Of another size, and with one level or all.
    void Define(int who, Picture& picture) {
        // Gives 8 to 128 texels, thus 3 to 7 levels. The old images are only marked as undefined
        // and stay in the list.
        picture.size = 8 << Between(0, 4);
        for (const auto& image : picture.images) image->isDefined = false;
        std::vector<int> levels(std::size_t(picture.Levels()));
        std::iota(levels.begin(), levels.end(), 0);
        // Immutable storage is allocated from level 0 upwards, so its list has to stay sorted for
        // `count` and for the cut to one level. A mutable texture may end up with any single
        // level, for instance only level 2.
        if (!picture.isImmutable) std::ranges::shuffle(levels, random);
        if (OneIn(2)) levels.resize(1);
        picture.firstLevel = levels[0];
        // Storage has to exist before DefineLevel fills it with glTexSubImage calls.
        if (picture.isImmutable) {
            Run(who, picture, nullptr, [&picture, count = GLsizei(levels.size())] {
                const GLenum target = picture.kind->target;
                glBindTexture(target, picture.texture);
                if (picture.HasDepth()) {
                    glTexStorage3D(target, count, GL_RGBA8, picture.size, picture.size, picture.Layers(0));
                } else {
                    glTexStorage2D(target, count, GL_RGBA8, picture.size, picture.size);
                }
                glBindTexture(target, 0);
            });
        }
        for (const int level : levels) DefineLevel(who, picture, level);
    }
    void Replace(int who, Picture& picture) {
        // Destroys the images, so no task may still refer to them. ChangeLevels joins the users of
        // the whole picture first.
        picture.images.clear();
        picture.kind = &kKinds[Between(0, int(std::size(kKinds)) - 1)];
        picture.isImmutable = OneIn(2);
        Tell(who, picture) << "makes a new " << picture.kind->sampler
                           << (picture.isImmutable ? ", immutable" : "");
        contexts[who].worker->Do([&] {
            // Name 0, which a fresh Picture has, is ignored here.
            glDeleteTextures(1, &picture.texture);
            picture.texture = NewEmptyTexture(picture.kind->target);
        });
        Define(who, picture);
    }
    // Each quarter has one colour and no level is smaller than 2 x 2, so halving never mixes
    // quarters: every used level takes over the four colours of the first one. Levels outside the
    // used range lie beyond the base and maximum level and keep theirs.
    void GenerateMipmap(int who, Picture& picture) {
        Tell(who, picture) << "generates the mipmap";
        // The first level too, which nobody may change before it has been read.
        for (const auto& image : picture.images) {
            if (!picture.IsUsed(*image)) continue;
            const Image& base = picture.At(picture.firstLevel, image->layer);
            for (int i = 0; i < 4; ++i) NoteWrite(who, *image, i, base.quarters[i]->back());
        }
        Run(who, picture, nullptr, [&picture] {
            glBindTexture(picture.kind->target, picture.texture);
            glGenerateMipmap(picture.kind->target);
            glBindTexture(picture.kind->target, 0);
        });
    }
    // What needs the whole texture.
    void ChangeLevels(int who, Picture& picture) {
        JoinUsers(picture, nullptr);
        if (!picture.isImmutable && !OneIn(3)) {
            // Others go on with the levels that they know.
            const int level = Between(0, picture.Levels() - 1);
            // Only this level is replaced, so only its images are awaited. If it is not defined
            // yet, there is nothing to wait for, and it may extend the used range.
            for (const auto& image : picture.images) {
                if (image->isDefined && image->level == level) Await(who, *image);
            }
            return DefineLevel(who, picture, level);
        }
        for (const auto& image : picture.images) {
            if (image->isDefined) Await(who, *image);
        }
        // The slices of a volume would mix.
        if (OneIn(2) && picture.kind->target != GL_TEXTURE_3D) return GenerateMipmap(who, picture);
        // glTexStorage works only once per texture, so an immutable one can change its size only
        // by being replaced.
        picture.isImmutable || OneIn(3) ? Replace(who, picture) : Define(who, picture);
    }

    // --- Looks

    Image& AnyImage(const Picture& picture) {
        // Tries again until it hits a used image, as the list also holds undefined ones. It needs
        // at least one used image to end, which Define provides by defining its first level.
        for (;;) {
            Image& image = *picture.images[std::size_t(Between(0, int(picture.images.size()) - 1))];
            if (picture.IsUsed(image)) return image;
        }
    }
    void Sample(int who, Picture& picture, Image& image) {
        JoinUsers(picture, &image);
        Await(who, image);
        // AddLook gives the x position of a pixel in the context's `shown` framebuffer. The draw
        // fills just that pixel, and nothing is read back here, so sampling doesn't make the
        // context wait for the result.
        const int i = Between(0, 3), pixel = AddLook(who, picture, image.quarters[i]);
        Tell(who, picture) << "level " << image.level << ", layer " << image.layer << ": samples quarter "
                           << i;
        Run(who, picture, &image, [this, &own = contexts[who], &picture, &image, i, pixel] {
            glBindFramebuffer(GL_FRAMEBUFFER, own.shown);
            glViewport(pixel, 0, 1, 1);
            glBindTexture(picture.kind->target, picture.texture);
            glUseProgram(Program(own, *picture.kind));
            // Takes the first texel of the quarter. The shader counts levels from the base level,
            // so with a first level of 2, level 3 is passed as 1.
            glUniform4i(0, image.Quarter(i).x, image.Quarter(i).y, image.level - picture.firstLevel,
                        image.layer);
            DrawQuad();
            glBindTexture(picture.kind->target, 0);
        });
    }
    void Read(int who, Picture& picture, Image& image) {
        JoinUsers(picture, &image);
        Await(who, image);
        std::vector<Rgba> pixels;
        Tell(who, picture) << "level " << image.level << ", layer " << image.layer << ": reads";
        // `copies` is drawn in the capture, thus on the calling thread and not by the worker. Do()
        // has to be finished when it returns, because `pixels` is compared right after it.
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
        // Builds the image from the newest colour of each quarter. With size 8, quarter 3 fills 4
        // texels in each of the rows 4 to 7, starting at index 36.
        for (int i = 0; i < 4; ++i) {
            const GlRect rect = image.Quarter(i);
            for (int y = rect.y; y < rect.y + rect.height; ++y)
                std::fill_n(expected.begin() + y * image.size + rect.x, rect.width,
                            image.quarters[i]->back());
        }
        EXPECT_TRUE(Same(pixels, expected)) << picture.story.str();
    }
};
