/*
 * Checks that draws keep the content they were called with while textures and buffers are
 * rewritten between them, and that little is copied or loaded for it. The fixture runs random GL
 * commands beside a model in main memory: a step changes GL and the matching Place together, and a
 * draw stores the model's current colour in a cell of the picture. Verify later compares both
 * sides. CreateObjects has to run first, once the generator is seeded. The other tests each play
 * one fixed pattern, then check pixels and, in most cases, traffic counters that were emptied
 * beforehand.
 */
#include "tests/driver/storage/storagetest.h"
#include "tests/harness/randomseed.h"

namespace {

// Random updates between draws, each of which shows what had been written by then, as if every command were
// submitted at once. The GPU runs only when somebody waits, and now and then a submission is refused: that
// may cost what was written since the last glFinish, and nothing else.
class UpdatesTest : public StorageTest {
protected:
    // The expected content of one evenly coloured piece: a block of a texture, a kilobyte of a
    // buffer or a cell of a picture.
    struct Place {
        Rgba color = kTransparent;
        bool isWritten = false;  // since LoseSubmission began

        // Expected colours change through here, so that the mark is never forgotten. A piece
        // without it must survive a refused submission.
        void Set(Rgba next) {
            color = next;
            isWritten = true;
        }
    };

    // Its colours fill 4 x 4 texels of the first level and one of the last, so that a chain that is generated
    // shows them exactly.
    static constexpr int kLevels = 3, kAcross = 4, kBlocks = kAcross * kAcross;
    // places takes its size from layers, which therefore has to be declared before it. A cube map
    // has 3 * 6 * 16 = 288 places.
    struct Texture {
        GLuint name;
        GLenum target;
        int layers;
        GLuint program;
        std::vector<Place> places = std::vector<Place>(kLevels * layers * kBlocks);

        // Levels are outermost, then layers, rows and columns. With 3 layers, level 1, layer 2, x
        // 3, y 1 is ((1 * 3 + 2) * 4 + 1) * 4 + 3 = 87. GenerateMipmap, LoseSubmission and Verify
        // compute with this order directly, so it can't change here alone.
        Place& At(int level, int layer, int x, int y) {
            return places[((level * layers + layer) * kAcross + y) * kAcross + x];
        }
    };
    // Each colour fills a kilobyte. Draws read the first ones; the others are only written, without
    // synchronization.
    static constexpr int kColors = 64, kReadColors = 48, kRepeats = 256;
    struct Buffer {
        GLuint name;
        std::vector<Place> places = std::vector<Place>(kColors);
    };
    // A picture of cells, each from one draw.
    static constexpr int kCellsAcross = 8, kCellSide = 4;
    struct Target {
        GLuint framebuffer;
        std::vector<Place> cells = std::vector<Place>(kCellsAcross * kCellsAcross);
    };

    // The limit itself is excluded and must be at least 1.
    int Below(int limit) { return Between(0, limit - 1); }
    Rgba AnyColor() { return RandomPixels(1)[0]; }

    // Creates the GL objects anew and fills them through the same functions as the random steps,
    // so that the model is right from the start. It may be called again after a restart, since the
    // old lists are dropped.
    void CreateObjects() {
        const auto program = [&](const std::string& sampler, const std::string& fetch) {
            // place holds x, y, layer and level. A block has 4 >> level texels a side, so place.xy
            // * side is its first texel. For the cube, s is the centre of the block in -1 to 1,
            // which for x = 0 is 0.5 / 2 - 1 = -0.75, and place.z picks the direction of the face
            // in GL's order.
            return UseFragmentShader("uniform ivec4 place; out vec4 color; uniform highp " + sampler +
                                     " source; void main() { vec2 s = (vec2(place.xy) + 0.5) / 2.0 - 1.0;" +
                                     "int side = 4 >> place.w; color = " + fetch + "; }");
        };
        textures.clear();
        for (const auto& [target, layers, sampler, fetch] :
             {std::tuple{GL_TEXTURE_2D, 1, "sampler2D", "texelFetch(source, place.xy * side, place.w)"},
              {GL_TEXTURE_2D_ARRAY, 3, "sampler2DArray",
               "texelFetch(source, ivec3(place.xy * side, place.z), place.w)"},
              {GL_TEXTURE_CUBE_MAP, 6, "samplerCube",
               "textureLod(source, vec3[](vec3(1, -s.y, -s.x), vec3(-1, -s.y, s.x), vec3(s.x, 1, s.y),"
               "vec3(s.x, -1, -s.y), vec3(s.x, -s.y, 1), vec3(-s.x, -s.y, -1))[place.z], float(place.w))"}}) {
            const GLuint name = NewEmptyTexture(GLenum(target), GL_NEAREST_MIPMAP_NEAREST);
            glTexParameteri(GLenum(target), GL_TEXTURE_MAX_LEVEL, kLevels - 1);
            // 4 << 2 = 16 texels, so the levels have sides of 16, 8 and 4, and a block in them has
            // 4, 2 and 1.
            const int side = kAcross << (kLevels - 1);
            if (layers == 3) {
                glTexStorage3D(GLenum(target), kLevels, GL_RGBA8, side, side, layers);
            } else {
                glTexStorage2D(GLenum(target), kLevels, GL_RGBA8, side, side);
            }
            textures.push_back({name, GLenum(target), layers, program(sampler, fetch)});
            for (int level = 0; level < kLevels; ++level) {
                for (int layer = 0; layer < layers; ++layer)
                    WriteTexture(textures.back(), level, layer, {0, 0, kAcross, kAcross});
            }
        }
        buffers.clear();
        for (int i = 0; i < 2; ++i) {
            buffers.push_back({NewBuffer(GL_COPY_WRITE_BUFFER, Bytes(kColors * kRepeats * sizeof(Rgba)))});
            // Fills all 64 colours, also those past kReadColors that draws leave alone, because
            // Verify compares the whole buffer.
            WriteBuffer(buffers.back(), 0, kColors, 0);
        }
        // A colour spans 64 vectors of 16 bytes, and the shader takes the last four bytes of them.
        // For index 2 that is vector 191, bytes 3068 to 3071, the end of the third kilobyte. An
        // update that arrives only in part is thus likely to show.
        blockProgram = UseFragmentShader(
            "uniform ivec4 place; layout(std140, binding = 0) uniform Block { uvec4 colors[4096]; };"
            "out vec4 color; void main() { color = unpackUnorm4x8(colors[place.x * 64 + 63].w); }");
        // The same last four bytes, but counted from the start of the bound range, so that no
        // index is needed.
        partProgram = UseFragmentShader(
            "layout(std140, binding = 0) uniform Block { uvec4 colors[64]; };"
            "out vec4 color; void main() { color = unpackUnorm4x8(colors[63].w); }");
        // The tint advances by instance, so the four corners of the quad share the one value at
        // the attribute's offset.
        vertexProgram = BuildProgram(
            "layout(location = 0) in vec4 position; layout(location = 1) in vec4 tint; out vec4 passed;"
            "void main() { gl_Position = position; passed = tint; }",
            "in vec4 passed; out vec4 color; void main() { color = passed; }");
        // Corners come from the two low bits of gl_VertexID, which includes the first vertex of
        // the draw. That works only if the first vertex is a multiple of 4, as in DrawFromBuffer.
        arrayProgram = BuildProgram(
            "layout(location = 1) in vec4 tint; out vec4 passed; void main() { passed = tint;"
            "gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1 & 1) * 2.0 - 1.0, 0, 1); }",
            "in vec4 passed; out vec4 color; void main() { color = passed; }");
        targets.clear();
        for (int i = 0; i < 2; ++i) {
            const int side = kCellsAcross * kCellSide;
            targets.push_back({NewFramebuffer(NewTexture(side, side))});
            Clear(kTransparent);
        }
        // Taken only now, as push_back may move the elements. It names the target whose
        // framebuffer was made and cleared last.
        bound = &targets[1];
    }

    // --- Updates

    void WriteTexture(Texture& texture, int level, int layer, GlRect blocks) {
        const int side = kAcross >> level;  // texels of a block
        // Texels are laid out as one tight image of the whole rectangle, while the model gets one
        // colour for each block.
        std::vector<Rgba> texels(blocks.width * blocks.height * side * side);
        for (int y = 0; y < blocks.height; ++y) {
            for (int x = 0; x < blocks.width; ++x) {
                const Rgba color = AnyColor();
                texture.At(level, layer, blocks.x + x, blocks.y + y).Set(color);
                // Goes through the texels of one block. With side 2 and a width of 3 blocks, texel
                // 3 of block (1, 1) lies in row 1 * 2 + 1 = 3 and column 1 * 2 + 1 = 3 of 6, which
                // is index 21.
                for (int i = 0; i < side * side; ++i)
                    texels[(y * side + i / side) * blocks.width * side + x * side + i % side] = color;
            }
        }
        // One upload in three comes from a buffer object. While one is bound for unpacking, GL
        // takes the pointer as an offset, so null means its first byte.
        const bool fromBuffer = Below(3) == 0;
        const GLuint buffer = fromBuffer ? ::NewBuffer(GL_PIXEL_UNPACK_BUFFER, texels) : 0;
        const void* source = fromBuffer ? nullptr : texels.data();
        const int x = blocks.x * side, y = blocks.y * side, w = blocks.width * side, h = blocks.height * side;
        glBindTexture(texture.target, texture.name);
        if (texture.target == GL_TEXTURE_2D_ARRAY) {
            glTexSubImage3D(texture.target, level, x, y, layer, w, h, 1, GL_RGBA, GL_UNSIGNED_BYTE, source);
        } else {
            // The enums of the six faces are consecutive, in the order in which the cube's shader
            // lists its directions.
            const GLenum image =
                texture.layers == 1 ? texture.target : GL_TEXTURE_CUBE_MAP_POSITIVE_X + layer;
            glTexSubImage2D(image, level, x, y, w, h, GL_RGBA, GL_UNSIGNED_BYTE, source);
        }
        glBindBuffer(GL_PIXEL_UNPACK_BUFFER, 0);
        // The buffer goes while the upload may still be pending, so the driver has to keep its
        // content until then. If none was made, the name is 0, which GL ignores.
        glDeleteBuffers(1, &buffer);
    }

    // The model repeats the first level in the others. With 3 layers a level has 48 places, so
    // place 100, which is level 2, layer 0, block 4, takes the colour of place 4. The first level
    // isn't marked as written, since it is only read.
    void GenerateMipmap(Texture& texture) {
        glBindTexture(texture.target, texture.name);
        glGenerateMipmap(texture.target);
        const size_t size = texture.places.size() / kLevels;
        for (size_t i = size; i < texture.places.size(); ++i)
            texture.places[i].Set(texture.places[i % size].color);
    }

    // Copies a block between equal levels, so that both sides have the same number of texels.
    // Source and destination may be one texture.
    void CopyBlock(Texture& from, Texture& to) {
        const int level = Below(kLevels), side = kAcross >> level, layer = Below(from.layers),
                  toLayer = Below(to.layers);
        const int x = Below(kAcross), y = Below(kAcross), toX = Below(kAcross), toY = Below(kAcross);
        // Within one image the two blocks could overlap, for which GL leaves the result undefined.
        if (&from == &to && layer == toLayer) return;
        glCopyImageSubData(from.name, from.target, level, x * side, y * side, layer, to.name, to.target,
                           level, toX * side, toY * side, toLayer, side, side, 1);
        to.At(level, toLayer, toX, toY).Set(from.At(level, layer, x, y).color);
    }

    // Way 0 is glBufferSubData; 1, 2 and 3 map the range with invalidation, without
    // synchronization and for plain writing. The model changes before GL does, so if mapping fails
    // the two differ until LoseSubmission writes the marked places again.
    void WriteBuffer(Buffer& buffer, int first, int count, int way) {
        std::vector<Rgba> colors;
        for (int i = 0; i < count; ++i) {
            buffer.places[first + i].Set(AnyColor());
            colors.insert(colors.end(), kRepeats, buffer.places[first + i].color);
        }
        const GLintptr offset = first * kRepeats * 4, size = count * kRepeats * 4;
        glBindBuffer(GL_COPY_WRITE_BUFFER, buffer.name);
        if (way == 0) return glBufferSubData(GL_COPY_WRITE_BUFFER, offset, size, colors.data());
        // way - 1 is the index, so a further way of mapping needs an entry here.
        const GLbitfield accesses[] = {GL_MAP_INVALIDATE_RANGE_BIT, GL_MAP_UNSYNCHRONIZED_BIT, 0};
        void* mapped =
            glMapBufferRange(GL_COPY_WRITE_BUFFER, offset, size, GL_MAP_WRITE_BIT | accesses[way - 1]);
        if (!mapped) return;  // a submission was refused
        std::memcpy(mapped, colors.data(), size_t(size));
        glUnmapBuffer(GL_COPY_WRITE_BUFFER);
    }

    // --- Draws

    template <class DrawCall>
    void Draw(GLuint program, Rgba shown, const std::array<int, 4>& place, const DrawCall& draw) {
        // The colour comes by value, read from the model before the call, so later updates can't
        // alter what the cell should show. Cells are chosen at random and may be drawn over; the
        // last draw counts.
        const int cell = Below(kCellsAcross * kCellsAcross);
        glUseProgram(program);
        // Some of the programs have no such uniform. The location is then -1, which GL ignores
        // without an error.
        glUniform4iv(glGetUniformLocation(program, "place"), 1, place.data());
        glViewport(cell % kCellsAcross * kCellSide, cell / kCellsAcross * kCellSide, kCellSide, kCellSide);
        draw();
        bound->cells[cell].Set(shown);
    }
    void Draw(GLuint program, Rgba shown, const std::array<int, 4>& place = {}) {
        Draw(program, shown, place, [] { DrawQuad(); });
    }

    void DrawFromTexture(Texture& texture) {
        const int level = Below(kLevels), layer = Below(texture.layers), x = Below(kAcross),
                  y = Below(kAcross);
        glBindTexture(texture.target, texture.name);
        Draw(texture.program, texture.At(level, layer, x, y).color, {x, y, layer, level});
    }

    // Reads one colour in one of four ways: as part of the whole uniform block, as a bound range,
    // as an attribute for each instance or as one for each vertex. The driver learns in a
    // different way each time which bytes the draw needs.
    void DrawFromBuffer(Buffer& buffer) {
        const int index = Below(kReadColors);
        const Rgba color = buffer.places[index].color;
        const int offset = index * kRepeats * 4;
        const int way = Below(4);
        if (way == 0) {
            glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffer.name);
            return Draw(blockProgram, color, {index});
        }
        if (way == 1) {
            // Offsets are multiples of 1024, which satisfies the strictest alignment that OpenGL
            // ES permits for uniform buffers, 256.
            glBindBufferRange(GL_UNIFORM_BUFFER, 0, buffer.name, offset, kRepeats * 4);
            return Draw(partProgram, color);
        }
        const bool byInstance = way == 2;
        glBindBuffer(GL_ARRAY_BUFFER, buffer.name);
        glVertexAttribPointer(1, 4, GL_UNSIGNED_BYTE, GL_TRUE, 0,
                              reinterpret_cast<void*>(byInstance ? offset : 0));
        glVertexAttribDivisor(1, byInstance);
        // The attribute has already taken hold of its buffer, so this binding can go.
        glBindBuffer(GL_ARRAY_BUFFER, 0);
        glEnableVertexAttribArray(1);
        if (byInstance) {
            Draw(vertexProgram, color);
        } else {
            // Draws the last four of the colour's 256 vertices. For index 1 they are 508 to 511,
            // whose low bits are 00, 01, 10 and 11: the four corners.
            Draw(arrayProgram, color, {},
                 [&] { glDrawArrays(GL_TRIANGLE_STRIP, index * kRepeats + kRepeats - 4, 4); });
        }
        glDisableVertexAttribArray(1);
    }

    // One random command. Of 13 equally likely cases, five draw, seven write or copy, and one
    // flushes or changes the target. The arguments are chosen so that each case stays within its
    // object.
    void AnyStep() {
        Texture& texture = textures[Below(int(textures.size()))];
        Buffer& buffer = buffers[Below(int(buffers.size()))];
        const int x = Below(kAcross), y = Below(kAcross), first = Below(kReadColors);
        switch (Below(13)) {
            case 0:
                return WriteTexture(texture, Below(kLevels), Below(texture.layers),
                                    {x, y, Between(1, kAcross - x), Between(1, kAcross - y)});
            case 1:
                return WriteTexture(texture, Below(kLevels), Below(texture.layers), {0, 0, kAcross, kAcross});
            case 2:
                return GenerateMipmap(texture);
            case 3:
                // first + count is at most 48, so these writes stay among the colours that draws
                // read.
                return WriteBuffer(buffer, first, Between(1, kReadColors - first), 0);
            case 4:
                return WriteBuffer(buffer, first, Between(1, kReadColors - first), Below(4) ? 1 : 3);
            case 5:
                // Unsynchronized writes begin at colour 48 to 55 and end before 64. Draws read
                // only colours below 48, so none can be disturbed by them.
                return WriteBuffer(buffer, kReadColors + Below(8), Between(1, 8), 2);
            case 6:
                if (Below(3) == 0) return glFlush();
                // The pointer and the framebuffer binding change together; otherwise Draw would
                // record its cell in the wrong picture.
                bound = &targets[Below(2)];
                return glBindFramebuffer(GL_FRAMEBUFFER, bound->framebuffer);
            case 10:
                return CopyBlock(textures[Below(int(textures.size()))], texture);
            case 7:
            case 8:
            case 9:
                return DrawFromTexture(texture);
            default:
                return DrawFromBuffer(buffer);
        }
    }

    // --- Refused submissions

    template <class Function>
    void ForEachPlace(const Function& function) {
        for (Texture& texture : textures) std::ranges::for_each(texture.places, function);
        for (Buffer& buffer : buffers) std::ranges::for_each(buffer.places, function);
        for (Target& target : targets) std::ranges::for_each(target.cells, function);
    }

    // Runs up to 12 steps during which a submission may be refused. Afterwards nobody can tell
    // which of their writes arrived, so all places they marked get new content. The rest isn't
    // touched, and Verify will find out whether it survived.
    void LoseSubmission() {
        // Completes everything older, so that only what the steps below write is at stake. Marks
        // are cleared after this and before the failure is armed.
        glFinish();
        ForEachPlace([](Place& place) { place.isWritten = false; });
        pvntest::FailSubmission(unsigned(Between(1, 2)));
        for (int steps = Between(1, 12); steps != 0; --steps) AnyStep();
        glFinish();
        // Without a refusal the model still holds and nothing needs repair. Otherwise the errors
        // it caused are dropped, or they would fail the check at the end of the round.
        if (!pvntest::FailSubmission(0)) return;
        while (glGetError() != GL_NO_ERROR) continue;
        for (Texture& texture : textures) {
            for (int i = 0; i < int(texture.places.size()); ++i) {
                // Undoes Texture::At. For i = 87 and 3 layers the image is 87 / 16 = 5, hence
                // level 1 and layer 2, with x = 87 % 4 = 3 and y = 21 % 4 = 1.
                const int image = i / kBlocks;
                if (texture.places[i].isWritten)
                    WriteTexture(texture, image / texture.layers, image % texture.layers,
                                 {i % kAcross, i / kAcross % kAcross, 1, 1});
            }
        }
        for (Buffer& buffer : buffers) {
            for (int i = 0; i < kColors; ++i) {
                if (buffer.places[i].isWritten) WriteBuffer(buffer, i, 1, 0);
            }
        }
        // Clearing ignores the viewport but obeys the scissor, which confines it to the one
        // uncertain cell. Left enabled, it would cut off later draws.
        glEnable(GL_SCISSOR_TEST);
        for (Target& target : targets) {
            glBindFramebuffer(GL_FRAMEBUFFER, target.framebuffer);
            for (int i = 0; i < int(target.cells.size()); ++i) {
                if (!target.cells[i].isWritten) continue;
                glScissor(i % kCellsAcross * kCellSide, i / kCellsAcross * kCellSide, kCellSide, kCellSide);
                Clear(kBlue);
                target.cells[i].Set(kBlue);
            }
        }
        glDisable(GL_SCISSOR_TEST);
        // The loop has left the framebuffer of the last target bound, and the model has to follow.
        bound = &targets[1];
    }

    // Compares all pictures, buffers and texture levels with the model. The assertions only leave
    // this function, so the caller has to look for fatal failures itself.
    void Verify() {
        for (Target& target : targets) {
            glBindFramebuffer(GL_FRAMEBUFFER, target.framebuffer);
            for (int i = 0; i < int(target.cells.size()); ++i) {
                ASSERT_TRUE(PixelsAre(
                    {i % kCellsAcross * kCellSide, i / kCellsAcross * kCellSide, kCellSide, kCellSide},
                    target.cells[i].color))
                    << "cell " << i << " of " << &target - targets.data();
            }
        }
        for (const Buffer& buffer : buffers) {
            glBindBuffer(GL_COPY_READ_BUFFER, buffer.name);
            const std::vector<Rgba> found = ReadBuffer<Rgba>(GL_COPY_READ_BUFFER, kColors * kRepeats);
            // Every repetition is compared, not just the one that draws look at, so a partly lost
            // write is found.
            for (int i = 0; i < kColors * kRepeats; ++i)
                ASSERT_EQ(found[i], buffer.places[i / kRepeats].color) << i << " of buffer " << buffer.name;
        }
        BindNewFramebuffer();
        for (Texture& texture : textures) {
            for (int image = 0; image < kLevels * texture.layers; ++image) {
                const int level = image / texture.layers, layer = image % texture.layers;
                // glFramebufferTextureLayer doesn't accept a plain two-dimensional texture.
                if (texture.layers == 1) {
                    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture.name,
                                           level);
                } else {
                    glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture.name, level,
                                              layer);
                }
                const int side = kAcross >> level;
                for (int i = 0; i < kBlocks; ++i) {
                    ASSERT_TRUE(PixelsAre({i % kAcross * side, i / kAcross * side, side, side},
                                          texture.places[image * kBlocks + i].color))
                        << std::hex << texture.target << std::dec << ", level " << level << ", layer "
                        << layer;
                }
            }
        }
        // Reading has changed the binding. The next draws must go to the target that bound names.
        glBindFramebuffer(GL_FRAMEBUFFER, bound->framebuffer);
    }

    std::vector<Texture> textures;
    std::vector<Buffer> buffers;
    std::vector<Target> targets;
    // Points into targets, whose framebuffer is the one bound for drawing between steps. Any
    // resizing of the list would leave it dangling.
    Target* bound = nullptr;
    GLuint blockProgram = 0, partProgram = 0, vertexProgram = 0, arrayProgram = 0;
};

// Runs the random steps under several driver settings. All start from one seed, which the trace
// prints so that a failure can be repeated.
TEST_F(UpdatesTest, DrawsShowWhatWasThereWhenTheyWereCalled) {
    const unsigned seed = RandomSeed();
    const std::map<std::string, int64_t> variants[] = {
        {},
        kWithoutRenames,
        {{"bltCopyEngine", 0}, {"renameBudgetMB", 1}},
        {{"renderMode", 0}, {"compressUploadedTextures", 1}, {"gpuFlagBufferInit", 1}},
    };
    for (const auto& settings : variants) {
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << testing::PrintToString(settings));
        RestartWith(settings);
        // Has to precede CreateObjects, which already draws random colours.
        random.seed(seed);
        pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        CreateObjects();
        for (int round = 0; round < 8; ++round) {
            SCOPED_TRACE(testing::Message() << "round " << round);
            if (round == 4) NewContext(context);  // from now on storage moves beside another context
            // One step in 30 on average is a refused submission, so about two in a round of 60.
            for (int step = 0; step < 60; ++step) Below(30) ? AnyStep() : LoseSubmission();
            ASSERT_NO_FATAL_FAILURE(Verify());
            ASSERT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        }
    }
}

// Each new glyph comes into an atlas that the draws before it read. Their render pass goes on. Copies of the
// atlas take memory until the GPU is done with them; if it is on time, there may be any number.
TEST_F(StorageTest, NewGlyphsLeaveTextAsItWas) {
    constexpr int kFrames = 3, kAcross = 10, kCell = 48, kDrawn = 8, kSide = kAcross * kCell;
    // With a late GPU no load of the picture is tolerated; with one on time, two for each frame.
    struct Case {
        GLenum format, client;
        int size;
        bool isLate;
        int glyphs;
        uint64_t mostLoads;  // of the whole picture
    };
    for (const Case& c : {Case{GL_R8, GL_RED, 512, true, 40, 0},
                          {GL_RGBA8, GL_RGBA, 256, true, 40, 0},
                          {GL_R8, GL_RED, 512, false, kAcross * kAcross, 2}}) {
        SCOPED_TRACE(testing::Message() << c.size << " with " << c.glyphs << " glyphs");
        Restart();
        // Red comes from texel (9, 9), inside the 16 x 16 glyph, and green from the last texel of
        // the atlas. Green must stay 255, which shows that a new copy of the atlas kept what the
        // glyph didn't replace.
        const GLuint program = UseFragmentShader(
            "uniform sampler2D atlas; out vec4 color; void main() {"
            "color = vec4(texelFetch(atlas, ivec2(9), 0).r, texelFetch(atlas, "
            "textureSize(atlas, 0) - 1, 0).r, 0, 1); }");
        std::vector<GLuint> framebuffers;
        for (int i = 0; i < kFrames; ++i) framebuffers.push_back(NewFramebuffer(NewTexture(kSide, kSide)));
        NewTexture(c.size, c.size, nullptr, c.format);
        const std::vector<Rgba> white(c.size * c.size, kWhite);
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, c.size, c.size, c.client, GL_UNSIGNED_BYTE, white.data());
        // The largest value is 2 * 50 + 99 = 199, so it fits a byte, and glyphs within a frame all
        // differ.
        const auto glyphOf = [](int frame, int i) { return uint8_t(frame * 50 + i); };

        glFinish();
        if (c.isLate) pvntest::SetPace(pvntest::Pace::WhenWaitedFor);
        // Discards what the preparation caused; glFinish has made sure that none of it is counted
        // later.
        pvntest::TakeTraffic();
        glUseProgram(program);
        glEnable(GL_BLEND);
        for (int frame = 0; frame < kFrames; ++frame) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[frame]);
            Clear(kTransparent);
            for (int i = 0; i < c.glyphs; ++i) {
                const Bytes texels(16 * 16 * 4, glyphOf(frame, i));
                // Each glyph replaces the one before it in the same corner, which the previous
                // draw reads.
                glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 16, 16, c.client, GL_UNSIGNED_BYTE, texels.data());
                glViewport(i % kAcross * kCell, i / kAcross * kCell, kDrawn, kDrawn);
                DrawQuad();
            }
            glFlush();
        }
        glFinish();
        // The picture takes 4 * 480 * 480 = 921600 bytes. If mostLoads is 0, not a single byte may
        // be loaded.
        EXPECT_LE(pvntest::TakeTraffic().loaded, kFrames * c.mostLoads * 4 * kSide * kSide);
        for (int frame = 0; frame < kFrames; ++frame) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[frame]);
            for (int i = 0; i < c.glyphs; ++i) {
                ASSERT_TRUE(PixelsAre({i % kAcross * kCell, i / kAcross * kCell, kDrawn, kDrawn},
                                      {glyphOf(frame, i), 255, 0, 255}))
                    << "glyph " << i << " of frame " << frame;
            }
        }
    }
}

// Each object has a part of one buffer, which is written just before the object is drawn. No draw reads what
// another one's update writes, whatever their order.
TEST_F(StorageTest, PartsOfABufferAreUpdatedAmongDrawsInAnyOrder) {
    constexpr int kObjects = 1000, kPart = 256, kSide = 32;
    UseFragmentShader(
        "layout(std140) uniform Object { vec4 value; }; out vec4 color; void main() { color = value; }");
    NewFramebuffer(NewTexture(kSide, kSide));
    const GLuint buffer = NewBuffer(GL_UNIFORM_BUFFER, Bytes(kObjects * kPart));
    const auto blueOf = [](int i) { return uint8_t(i % 256); };
    glFinish();
    pvntest::TakeTraffic();
    for (int i = 0; i < kObjects; ++i) {
        // 617 and 1000 have no common factor, so each part is used exactly once, in scattered
        // order: 0, 617, 234 and so on. Object 2 begins at 234 * 256 = 59904.
        const int start = i * 617 % kObjects * kPart;
        const float value[] = {1, 0, blueOf(i) / 255.f, 1};
        glBufferSubData(GL_UNIFORM_BUFFER, start, sizeof value, value);
        glBindBufferRange(GL_UNIFORM_BUFFER, 0, buffer, start, sizeof value);
        glViewport(i % kSide, i / kSide, 1, 1);
        DrawQuad();
    }
    glFinish();
    const pvntest::Traffic traffic = pvntest::TakeTraffic();
    // Twice the size of the buffer, 512000 bytes, for all 1000 updates together. A copy of the
    // whole buffer for each would be far beyond it.
    EXPECT_LE(traffic.copied, 2u * kObjects * kPart);
    EXPECT_EQ(traffic.submissions, 1u);
    for (int i = 0; i < kObjects; ++i)
        ASSERT_TRUE(PixelsAre({i % kSide, i / kSide, 1, 1}, {255, 0, blueOf(i), 255})) << i;
}

// The scattered updates again, but a part now holds a texel followed by the arguments of the
// indirect draw that shows it. Both are read from the buffer by the same draw.
TEST_F(StorageTest, TexelsAndArgumentsInPartsOfABufferAreUpdatedAmongDraws) {
    constexpr int kObjects = 1000, kPart = 256, kSide = 32;
    glUseProgram(BuildProgram(
        {{GL_VERTEX_SHADER, "void main() { gl_Position = vec4(0, 0, 0, 1); gl_PointSize = 1.0; }"},
         {GL_FRAGMENT_SHADER,
          "uniform highp samplerBuffer texels; out highp vec4 color;"
          "void main() { color = texelFetch(texels, 0); }"}}));
    NewFramebuffer(NewTexture(kSide, kSide));
    const GLuint buffer = NewBuffer(GL_DRAW_INDIRECT_BUFFER, Bytes(kObjects * kPart));
    BindNewTexture(GL_TEXTURE_BUFFER);
    // OpenGL ES refuses indirect draws while the default vertex array is bound.
    glBindVertexArray(Gen(glGenVertexArrays));
    glFinish();
    pvntest::TakeTraffic();
    for (int i = 0; i < kObjects; ++i) {
        const int start = i * 617 % kObjects * kPart;
        // First the colour, then a count of 1, one instance, and zeros for the rest. The
        // subtraction gives each object its own colour and leaves alpha at 255: for i = 300 it is
        // 0xFFFEFFD3, with the bytes D3, FF, FE, FF in memory.
        const GLuint part[] = {0xFFFF00FF - i, 1, 1, 0, 0};
        glBufferSubData(GL_DRAW_INDIRECT_BUFFER, start, sizeof part, part);
        glTexBufferRange(GL_TEXTURE_BUFFER, GL_RGBA8, buffer, start, 4);
        glViewport(i % kSide, i / kSide, 1, 1);
        glDrawArraysIndirect(GL_POINTS, reinterpret_cast<void*>(intptr_t(start + 4)));
    }
    glFinish();
    EXPECT_LE(pvntest::TakeTraffic().copied, 2u * kObjects * kPart);
    for (int i = 0; i < kObjects; ++i)
        ASSERT_TRUE(PixelsAre({i % kSide, i / kSide, 1, 1}, std::bit_cast<Rgba>(0xFFFF00FF - i))) << i;
}

// Vertices are appended to a ring, which begins anew in mid-frame. No draw reads what the next update writes,
// though that begins at the very next byte.
TEST_F(StorageTest, VerticesAreAppendedToARing) {
    // A frame takes 70 of the ring's 100 places, so the first return to the start comes at batch
    // 100, which is batch 30 of the second frame.
    constexpr int kFrames = 6, kBatches = 70, kRing = 100, kVertices = 1311, kBytes = 8 * kVertices,
                  kSide = 16;
    glUseProgram(
        BuildProgram("layout(location = 0) in vec2 value; out vec2 shown;"
                     "void main() { gl_Position = vec4(0, 0, 0, 1); gl_PointSize = 1.0; shown = value; }",
                     "in vec2 shown; out vec4 color; void main() { color = vec4(shown, 0, 1); }"));
    NewFramebuffer(NewTexture(kSide, kSide));
    NewBuffer(GL_ARRAY_BUFFER, Bytes(kRing * kBytes));
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(0);
    for (int i = 0; i < kFrames * kBatches; ++i) {
        // Only the last frame is measured. It runs from batch 350 to 419 and so includes a return
        // to the start of the ring at 400.
        if (i == (kFrames - 1) * kBatches) {
            glFinish();
            pvntest::TakeTraffic();
        }
        if (i % kBatches == 0) Clear(kTransparent);
        const int start = i % kRing * kVertices;
        const std::vector<float> values(2 * kVertices, i % kBatches / 255.f);
        glBufferSubData(GL_ARRAY_BUFFER, 8 * start, kBytes, values.data());
        glViewport(i % kBatches % kSide, i % kBatches / kSide, 1, 1);
        // Draws only the last vertex of the batch, the one next to the following update. For i = 1
        // that is vertex 2621, whose bytes end at 20975, and the next update starts at 20976.
        glDrawArrays(GL_POINTS, start + kVertices - 1, 1);
    }
    glFinish();
    const pvntest::Traffic traffic = pvntest::TakeTraffic();
    EXPECT_EQ(traffic.copied, 0u);
    EXPECT_EQ(traffic.loaded, 0u);
    for (int i = 0; i < kBatches; ++i)
        EXPECT_TRUE(PixelsAre({i % kSide, i / kSide, 1, 1}, {uint8_t(i), uint8_t(i), 0, 255})) << i;
}

// The first read gives a buffer other memory. What the pixels replace isn't copied there.
TEST_F(StorageTest, AReadIntoABufferCopiesOnlyWhatStays) {
    constexpr int kSide = 512, kBytes = kSide * kSide * 4, kPart = kBytes / 4;
    NewFramebuffer(NewTexture(kSide, kSide));
    Clear(kGreen);
    glFinish();
    // Half of the rest lies before the pixels and half after them. With 0 the read replaces the
    // whole buffer.
    for (const int rest : {0, kPart, kBytes}) {
        SCOPED_TRACE(rest);
        // Random content, so that bytes around the pixels which get lost or moved are noticed.
        Bytes expected = RandomBytes(kBytes + rest);
        NewBuffer(GL_PIXEL_PACK_BUFFER, expected);
        pvntest::TakeTraffic();
        glReadPixels(0, 0, kSide, kSide, GL_RGBA, GL_UNSIGNED_BYTE, reinterpret_cast<void*>(rest / 2));
        glFinish();
        // Allows for the pixels once and the remaining bytes once. Copying the old content in full
        // besides the pixels would exceed it.
        EXPECT_LE(pvntest::TakeTraffic().copied, unsigned(kBytes + rest));
        // Opaque green has 255 in the second and fourth byte of each pixel.
        for (int i = 0; i < kBytes; ++i) expected[rest / 2 + i] = i % 4 == 1 || i % 4 == 3 ? 255 : 0;
        EXPECT_TRUE(Contents(GL_PIXEL_PACK_BUFFER) == expected);
    }
    // While a pack buffer is bound, glReadPixels takes its pointer as an offset, which would
    // misdirect later reads into main memory.
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
}

}  // namespace
