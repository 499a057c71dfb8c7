// Completeness, the queries of framebuffers and renderbuffers, and what their commands refuse.

#include <algorithm>
#include <climits>
#include <functional>

#include "tests/driver/images/imagetest.h"

namespace {

using FramebufferState = ImageTest;

constexpr GLenum kFb = GL_FRAMEBUFFER, kColor0 = GL_COLOR_ATTACHMENT0, kColor1 = GL_COLOR_ATTACHMENT1;
constexpr GLenum kEnum = GL_INVALID_ENUM, kValue = GL_INVALID_VALUE, kOperation = GL_INVALID_OPERATION;
constexpr GLenum kComplete = GL_FRAMEBUFFER_COMPLETE, kIncomplete = GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT;

// For this query GL_FRAMEBUFFER means the draw binding, so the answer is about the framebuffer
// bound for drawing.
GLenum Status() {
    return glCheckFramebufferStatus(kFb);
}

// Runs a table of small builders, each on a fresh framebuffer, and compares the resulting status.
// The builders are stored first and called in the loop below, so the attachments they make land on
// the framebuffer bound at that moment.
TEST_F(FramebufferState, Completeness) {
    // The sample count is a request that the driver may raise: colour with 4 and depth with 3 end
    // up equal and are complete, while 4 and 2 are not. A size of 0 makes an image without any
    // pixels.
    const auto attach = [](GLenum point, GLenum format, int samples = 0, int size = 8) {
        AttachRenderbuffer(point, NewRenderbuffer(format, size, size, samples));
    };
    // The array has 4 layers, so first 3 with count 2 reaches past its end. That is accepted as an
    // attachment but leaves the framebuffer incomplete.
    const auto views = [](GLenum point, int first, int count) {
        glFramebufferTextureMultiviewOVR(kFb, point, NewLayers(GL_TEXTURE_2D_ARRAY, 8, 4), 0, first, count);
    };
    const auto foveated = [](GLenum point) {
        AttachTexture(point, NewTexture(8, 8));
        // Works on the texture bound to GL_TEXTURE_2D, so it relies on the new texture still being
        // bound after it is attached.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN, 3);
    };
    const std::pair<GLenum, std::function<void()>> cases[] = {
        {GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT, [] {}},
        {kComplete, [&] { attach(GL_COLOR_ATTACHMENT7, GL_RGBA16F); }},
        {kComplete, [&] { attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH32F_STENCIL8); }},
        {kIncomplete, [&] { attach(kColor0, GL_RGBA8, 0, 0); }},
        {kIncomplete, [&] { AttachTexture(kColor0, BindNewTexture(GL_TEXTURE_2D)); }},
        {kIncomplete,
         [&] { attach(kColor0, GL_RGBA8), AttachTexture(kColor1, BindNewTexture(GL_TEXTURE_2D)); }},
        {kIncomplete,
         [&] {
             // The colour attachment alone would be complete, so the status has to come from the
             // depth attachment below.
             attach(kColor0, GL_RGBA8);
             const GLuint renderbuffer = Gen(glGenRenderbuffers);
             // Generating a name only reserves it; the first bind creates the object. It gets no
             // storage, so it can be attached but has no image.
             glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
             AttachRenderbuffer(GL_DEPTH_ATTACHMENT, renderbuffer);
         }},
        {kIncomplete, [&] { attach(kColor0, GL_DEPTH_COMPONENT16); }},
        {kIncomplete, [&] { attach(GL_STENCIL_ATTACHMENT, GL_DEPTH_COMPONENT16); }},
        {kIncomplete, [&] { AttachTexture(kColor0, NewTexture(8, 8, nullptr, GL_RGB32F)); }},
        {kIncomplete,
         [&] {  // the copy has three components of 16 bits, which the GPU can't draw
             // This framebuffer becomes the source of the copy below, and afterwards its own first
             // attachment is replaced by that copy. The status is therefore checked on it and not
             // on the one the loop bound.
             NewFramebuffer(NewTexture(8, 8, nullptr, GL_RGBA16_EXT));
             const GLuint copy = BindNewTexture(GL_TEXTURE_2D);
             glCopyTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, 0, 0, 8, 8, 0), AttachTexture(kColor0, copy);
         }},
        {kIncomplete, [&] { AttachTexture(kColor0, NewTexture(8, 8), 1); }},
        {kIncomplete, [&] { attach(kColor0, GL_RGBA8, 4), AttachTexture(kColor1, NewTexture(8, 8), 1); }},
        {kIncomplete, [&] { glFramebufferTextureLayer(kFb, kColor0, NewLayers(GL_TEXTURE_3D, 8, 2), 0, 2); }},
        {kComplete,
         [&] { glFramebufferTextureLayer(kFb, kColor0, NewLayers(GL_TEXTURE_CUBE_MAP, 8, 6), 0, 5); }},
        {GL_FRAMEBUFFER_UNSUPPORTED,
         [&] { attach(GL_DEPTH_ATTACHMENT, GL_RGBA8), attach(GL_STENCIL_ATTACHMENT, GL_STENCIL_INDEX8); }},
        {GL_FRAMEBUFFER_INCOMPLETE_MULTISAMPLE,
         [&] { attach(kColor0, GL_RGBA8, 4), attach(kColor1, GL_RGBA8, 2); }},
        {GL_FRAMEBUFFER_INCOMPLETE_MULTISAMPLE,
         [&] {
             const GLuint texture = BindNewTexture(GL_TEXTURE_2D_MULTISAMPLE);
             // GL_FALSE asks for sample locations that are not fixed. Renderbuffers count as
             // fixed, so mixing the two is incomplete although both attachments ask for one
             // sample.
             glTexStorage2DMultisample(GL_TEXTURE_2D_MULTISAMPLE, 1, GL_RGBA8, 8, 8, GL_FALSE);
             glFramebufferTexture(kFb, kColor0, texture, 0), attach(kColor1, GL_RGBA8, 1);
         }},
        {kComplete,
         [&] { attach(kColor0, GL_RGBA8, 4), attach(GL_DEPTH_ATTACHMENT, GL_DEPTH_COMPONENT24, 3); }},
        {GL_FRAMEBUFFER_INCOMPLETE_LAYER_TARGETS,
         [&] {
             // Attaching the 3D texture whole makes a layered attachment, which may not be mixed
             // with the renderbuffer that has no layers.
             attach(kColor0, GL_RGBA8), glFramebufferTexture(kFb, kColor1, NewLayers(GL_TEXTURE_3D, 8, 2), 0);
         }},
        {GL_FRAMEBUFFER_INCOMPLETE_VIEW_TARGETS_OVR, [&] { views(kColor0, 0, 2), views(kColor1, 0, 4); }},
        {kIncomplete, [&] { views(kColor0, 3, 2); }},
        {kComplete, [&] { foveated(kColor0); }},
        {GL_FRAMEBUFFER_INCOMPLETE_FOVEATION_TOVN, [&] { foveated(kColor0), foveated(kColor1); }},
    };
    // The row must be taken by reference, as its index in the message is computed from its
    // address.
    for (const auto& row : cases) {
        BindNewFramebuffer();
        row.second();
        EXPECT_EQ(Status(), row.first) << "row " << &row - cases;
    }
}

// Many textures with several levels let the driver expect them of the next one, and make memory for them.
TEST_F(FramebufferState, ALevelThatNobodyHasDefinedIsMissing) {
    // Halves the size with the level, so level 0 is 8 by 8 and level 1 is 4 by 4. The null pointer
    // defines the image without data.
    const auto define = [](int level) {
        glTexImage2D(GL_TEXTURE_2D, level, GL_RGBA, 8 >> level, 8 >> level, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                     nullptr);
    };
    for (int i = 0; i < 4; ++i) {
        BindNewTexture(GL_TEXTURE_2D);
        for (int level : {0, 1}) define(level);
    }
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    // Unlike the four textures before it, this one gets level 0 alone.
    define(0);
    BindNewFramebuffer();
    AttachTexture(kColor0, texture);
    // Uses level 0 through the framebuffer first. Whatever memory exists after that, level 1 must
    // still count as undefined.
    Clear(kRed);
    AttachTexture(kColor0, texture, 1);
    // The first pass finds level 1 with width 0 and incomplete. The mipmap generation at its end
    // defines the level as 4 by 4, and the second pass finds it complete without a new attachment
    // call.
    for (auto [width, status] : {std::pair{0, kIncomplete}, {4, kComplete}}) {
        GLint actual = -1;
        glGetTexLevelParameteriv(GL_TEXTURE_2D, 1, GL_TEXTURE_WIDTH, &actual);
        EXPECT_EQ(actual, width);
        EXPECT_EQ(Status(), status);
        glGenerateMipmap(GL_TEXTURE_2D);
    }
}

// The clears make the framebuffer remember that it was complete.
TEST_F(FramebufferState, CompletenessFollowsChangesWhereverTheyAreMade) {
    const GLuint texture = BindNewTexture(GL_TEXTURE_2D);
    // Redefines level 0 of whichever texture is bound to GL_TEXTURE_2D, so the steps below depend
    // on that binding.
    const auto specify = [](GLenum format) {
        glTexImage2D(GL_TEXTURE_2D, 0, format, 8, 8, 0, format, GL_UNSIGNED_BYTE, nullptr);
    };
    const GLuint framebuffer = BindNewFramebuffer();
    AttachTexture(kColor0, texture);
    specify(GL_RGBA);
    EXPECT_GL_ERROR(glClear(GL_COLOR_BUFFER_BIT), GL_NO_ERROR);
    // Luminance can't be drawn to, so the same attachment is now incomplete although no
    // framebuffer call was made.
    specify(GL_LUMINANCE);
    EXPECT_EQ(Status(), kIncomplete);

    // The texture changes while its framebuffer is not bound. Binding it again must not bring back
    // the old answer.
    glBindFramebuffer(kFb, 0);
    specify(GL_RGB);
    glBindFramebuffer(kFb, framebuffer);
    EXPECT_GL_ERROR(glClear(GL_COLOR_BUFFER_BIT), GL_NO_ERROR);

    // The texture is reached by the same name from a second context and changed there. Framebuffer
    // objects are not shared between contexts, so the first context has to notice the change
    // through its attachment.
    MakeCurrent(NewContext(context));
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGB32F, 4, 4);
    MakeCurrent(context, surface);
    // No status query comes in between, so the clear itself must find out that GL_RGB32F can't be
    // drawn to.
    EXPECT_GL_ERROR(glClear(GL_COLOR_BUFFER_BIT), GL_INVALID_FRAMEBUFFER_OPERATION);

    // Both get as many samples as the GPU has for three.
    BindNewFramebuffer();
    AttachRenderbuffer(GL_DEPTH_ATTACHMENT, NewRenderbuffer(GL_DEPTH_COMPONENT24, 8, 8, 3));
    // The texture has no image yet when it is attached. It stays bound, and the call below gives
    // it one.
    glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, BindNewTexture(GL_TEXTURE_2D), 0, 3);
    specify(GL_RGBA);
    EXPECT_EQ(Status(), kComplete);

    BindNewFramebuffer();
    // A framebuffer without attachments is complete once its default width and height are both
    // above zero.
    glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_WIDTH, 8);
    glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_HEIGHT, 8);
    DrawRect({0, 0, 4, 4}, kRed);
    EXPECT_EQ(Status(), kComplete);
    // The draw above has already used this framebuffer as complete, so setting the height back to
    // zero must undo that.
    glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_HEIGHT, 0);
    EXPECT_EQ(Status(), GLenum(GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT));
}

TEST_F(FramebufferState, AttachmentsTellWhatTheyAre) {
    // The window's framebuffer is asked by buffer names such as GL_BACK and GL_STENCIL, not by
    // attachment points.
    EXPECT_EQ(AttachmentParameter(GL_BACK, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE), GL_FRAMEBUFFER_DEFAULT);
    EXPECT_EQ(AttachmentParameter(GL_STENCIL, GL_FRAMEBUFFER_ATTACHMENT_STENCIL_SIZE), 8);

    BindNewFramebuffer();
    // Asks for 3 samples; the queries at the end expect 4, the count actually provided.
    const GLuint depth = NewRenderbuffer(GL_DEPTH24_STENCIL8, 6, 5, 3);
    AttachRenderbuffer(GL_DEPTH_STENCIL_ATTACHMENT, depth);
    AttachTexture(kColor0, NewTexture(8, 8, nullptr, GL_SRGB8_ALPHA8));
    // Layers of a cube map array count faces, six to a cube: layer 7 of these 12 is the second
    // face of the second cube.
    glFramebufferTextureLayer(kFb, kColor1, NewLayers(GL_TEXTURE_CUBE_MAP_ARRAY, 8, 12), 0, 7);
    glFramebufferTexture2D(kFb, GL_COLOR_ATTACHMENT2, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y,
                           NewLayers(GL_TEXTURE_CUBE_MAP, 8, 6), 0);
    glFramebufferTexture2DMultisampleEXT(kFb, GL_COLOR_ATTACHMENT3, GL_TEXTURE_2D, NewTexture(8, 8), 0, 3);
    // The renderbuffer was attached once to the combined point, yet the stencil point must name it
    // and the combined point must tell its depth size. The values are stored unsigned beside the
    // enums and converted back for the comparison.
    for (const auto& [point, pname, value] : std::initializer_list<std::array<GLuint, 3>>{
             {GL_STENCIL_ATTACHMENT, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_NAME, depth},
             {GL_DEPTH_STENCIL_ATTACHMENT, GL_FRAMEBUFFER_ATTACHMENT_DEPTH_SIZE, 24},
             {kColor0, GL_FRAMEBUFFER_ATTACHMENT_COLOR_ENCODING, GL_SRGB},
             {kColor0, GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE, GL_UNSIGNED_NORMALIZED},
             {kColor1, GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LAYER, 7},
             {GL_COLOR_ATTACHMENT2, GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_CUBE_MAP_FACE,
              GL_TEXTURE_CUBE_MAP_NEGATIVE_Y},
             {GL_COLOR_ATTACHMENT3, GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_SAMPLES_EXT, 4},
             {GL_COLOR_ATTACHMENT4, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE, GL_NONE},
         }) {
        EXPECT_EQ(AttachmentParameter(point, pname), GLint(value)) << point << " " << pname;
    }
    // These queries go to the renderbuffer that is bound, which is still the depth one because no
    // other was made since. It is 6 wide and 5 high, so a height of 5 also shows that the two are
    // not swapped.
    for (const auto& [pname, expected] : {std::pair{GL_RENDERBUFFER_HEIGHT, 5},
                                          {GL_RENDERBUFFER_SAMPLES, 4},
                                          {GL_RENDERBUFFER_STENCIL_SIZE, 8}}) {
        GLint value = -1;
        glGetRenderbufferParameteriv(GL_RENDERBUFFER, pname, &value);
        EXPECT_EQ(value, expected);
    }
}

TEST_F(FramebufferState, DeletionDetachesFromTheBoundFramebufferOnly) {
    const GLuint texture = NewTexture(8, 8, Pattern(8, 8).data());
    const GLuint other = NewFramebuffer(texture);
    const GLuint bound = NewFramebuffer(texture);
    // The texture now sits on two points of the bound framebuffer. Deleting it has to clear both,
    // or the status below would not be a missing attachment.
    AttachTexture(GL_COLOR_ATTACHMENT2, texture);
    glDeleteTextures(1, &texture);
    EXPECT_EQ(Status(), GLenum(GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT));

    // Deleting the bound framebuffer puts the binding back to 0, which the GL_BACK query confirms.
    glDeleteFramebuffers(1, &bound);
    EXPECT_FALSE(glIsFramebuffer(bound));
    EXPECT_EQ(AttachmentParameter(GL_BACK, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE), GL_FRAMEBUFFER_DEFAULT);
    // This framebuffer was not bound at the deletion, so it keeps the texture's image alive
    // although the name is gone.
    glBindFramebuffer(kFb, other);
    EXPECT_TRUE(ShowsPattern(8, 8));
}

TEST_F(FramebufferState, SamplePositionsFollowTheSampleCount) {
    BindNewFramebuffer();
    AttachRenderbuffer(kColor0, NewRenderbuffer(GL_RGBA8, 8, 8, 4));
    std::array<GLfloat, 2> position;
    // Sample 2 of the standard pattern for four lies 6/16 left of the centre and 2/16 further
    // along y: 0.5 - 0.375 = 0.125 and 0.5 + 0.125 = 0.625. Both are exact in binary, so the
    // comparison needs no tolerance.
    glGetMultisamplefv(GL_SAMPLE_POSITION, 2, position.data());
    EXPECT_EQ(position, (std::array{0.125f, 0.625f}));
}

TEST_F(FramebufferState, TheSettingsFoveateTheFramebuffersThatTheyName) {
    SetSetting("forceFoveation", "7,0x2");
    SetSetting("foveationParameters", "0,9,0,0,1,1,1");
    // The settings are stored before the restart so that the driver starts with them. Messages are
    // listened for afterwards, before the first attachment.
    Restart();
    ListenForMessages();
    for (GLuint name = 1; name <= 2; ++name) {
        // The names are chosen here and not generated, since the setting picks framebuffers by
        // name. Binding an unused name creates the object.
        glBindFramebuffer(kFb, name);
        AttachTexture(kColor0, NewTexture(64, 64));
        GLint bits = -1;
        // Reads the bits from the texture just attached, which must still be bound. The
        // application never sets them, so a value other than 0 comes from the settings.
        glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_FOVEATED_FEATURE_BITS_TOVN, &bits);
        EXPECT_EQ(bits,
                  name == 2 ? GL_FOVEATION_ENABLE_BIT_TOVN | GL_FOVEATION_SCALED_BIN_METHOD_BIT_TOVN : 0);
    }
    // The faulty setting is no fault of the application's call.
    EXPECT_EQ(std::ranges::count_if(messages, [](auto& text) { return text.starts_with("focalPoint 9"); }),
              1);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_F(FramebufferState, AttachmentErrors) {
    const GLuint texture = NewTexture(8, 8), array = NewLayers(GL_TEXTURE_2D_ARRAY, 8, 4);
    GLint value;
    // Framebuffer 0 is bound up to the next blank line. Its attachments can't be changed, so even
    // valid objects are refused.
    EXPECT_GL_ERROR(AttachTexture(kColor0, texture), kOperation, "default FBO");
    EXPECT_GL_ERROR(AttachRenderbuffer(kColor0, 0), kOperation);
    EXPECT_GL_ERROR(glFramebufferTextureMultisampleMultiviewOVR(kFb, kColor0, array, 0, 2, 0, 2), kOperation);
    EXPECT_GL_ERROR(AttachmentParameter(kColor0, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE), kEnum);
    // GL_BACK is a valid point here, but the window's buffers have no object name to ask for.
    EXPECT_GL_ERROR(AttachmentParameter(GL_BACK, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_NAME), kEnum);
    EXPECT_GL_ERROR(glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_WIDTH, 1), kOperation);

    BindNewFramebuffer();
    // Points 0 to 7 exist. The same point 8 gives GL_INVALID_ENUM here but GL_INVALID_OPERATION
    // from glFramebufferTexture below.
    EXPECT_GL_ERROR(AttachTexture(GL_COLOR_ATTACHMENT8, texture), kEnum);
    EXPECT_GL_ERROR(AttachTexture(kColor0, 99), kOperation);
    EXPECT_GL_ERROR(AttachTexture(kColor0, array), kOperation, "does not match");
    // Level 15 is past what a texture can have: one 16384 wide ends at level 14, where it is down
    // to a single texel.
    EXPECT_GL_ERROR(AttachTexture(kColor0, texture, 15), kValue);
    EXPECT_GL_ERROR(AttachRenderbuffer(kColor0, 99), kOperation);
    EXPECT_GL_ERROR(glFramebufferTexture(kFb, GL_COLOR_ATTACHMENT8, texture, 0), kOperation);
    // A level the texture lacks is an error for this command, whereas in the completeness table
    // AttachTexture takes such a level and the framebuffer is merely incomplete.
    EXPECT_GL_ERROR(glFramebufferTexture(kFb, kColor0, array, 1), kValue, "number of levels");
    EXPECT_GL_ERROR(glFramebufferTextureLayer(kFb, kColor0, texture, 0, 0), kOperation);
    // Refused for exceeding the limit of the implementation, not the 4 layers of this array; a
    // layer just past a texture's own depth is accepted and leaves the framebuffer incomplete.
    EXPECT_GL_ERROR(glFramebufferTextureLayer(kFb, kColor0, array, 0, 2048), kValue);
    EXPECT_GL_ERROR(glFramebufferTextureMultiviewOVR(kFb, kColor0, array, 0, 0, 7), kValue);
    EXPECT_GL_ERROR(glFramebufferTexture2DMultisampleEXT(kFb, kColor0, GL_TEXTURE_2D, texture, 0, 8), kValue);
    // Nothing is attached at this point, so there is no level to tell.
    EXPECT_GL_ERROR(AttachmentParameter(kColor0, GL_FRAMEBUFFER_ATTACHMENT_TEXTURE_LEVEL), kOperation);
    // Depth and stencil have different component types, so the combined point has no single
    // answer.
    EXPECT_GL_ERROR(
        AttachmentParameter(GL_DEPTH_STENCIL_ATTACHMENT, GL_FRAMEBUFFER_ATTACHMENT_COMPONENT_TYPE),
        kOperation);
    EXPECT_GL_ERROR(glFramebufferParameteri(kFb, GL_FRAMEBUFFER_DEFAULT_SAMPLES, 5), kValue);
    EXPECT_GL_ERROR(glGetFramebufferParameteriv(kFb, GL_TEXTURE_WIDTH, &value), kEnum);
    // None of the refused calls may leave something behind, so the framebuffer is still without
    // attachments.
    EXPECT_EQ(Status(), GLenum(GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT));
}

TEST_F(FramebufferState, ObjectErrors) {
    const auto drawBuffers = [](std::vector<GLenum> buffers) {
        glDrawBuffers(buffers.size(), buffers.data());
    };
    const auto invalidate = [](GLenum attachment) { glInvalidateFramebuffer(kFb, 1, &attachment); };
    // A bad target yields both the error and a return value of 0, and the nested check covers the
    // two in one call.
    EXPECT_GL_ERROR(EXPECT_EQ(glCheckFramebufferStatus(0x1234), 0u), kEnum);
    // No renderbuffer is bound yet, so there is nothing to give storage to.
    EXPECT_GL_ERROR(glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 1, 1), kOperation);
    EXPECT_GL_ERROR(NewRenderbuffer(GL_RGBA8, 16385, 1), kValue);
    EXPECT_GL_ERROR(NewRenderbuffer(GL_RGB9_E5, 1, 1), kEnum);
    EXPECT_GL_ERROR(NewRenderbuffer(GL_RGBA8UI, 1, 1, 2), kOperation, "integer color type");
    EXPECT_GL_ERROR(NewRenderbuffer(GL_RGBA8, 1, 1, 5), kOperation, "maximum supported");
    // The window's framebuffer takes exactly one draw buffer, GL_BACK or GL_NONE.
    EXPECT_GL_ERROR(drawBuffers({GL_BACK, GL_NONE}), kOperation);
    EXPECT_GL_ERROR(drawBuffers({kColor0}), kOperation);
    EXPECT_GL_ERROR(glReadBuffer(kColor0), kOperation);
    // For invalidation the window uses GL_COLOR, GL_DEPTH and GL_STENCIL and other framebuffers
    // use attachment points. The opposite mix-up is checked further down.
    EXPECT_GL_ERROR(invalidate(kColor0), kEnum);
    // The tiling commands raise no GL error here; the misuse is reported through the message
    // alone.
    EXPECT_GL_ERROR(glEndTilingTOVN(0), GL_NO_ERROR, "without first starting");
    EXPECT_GL_ERROR(glStartTilingTOVN(0, 0, -1, 8, 0), GL_NO_ERROR, "greater than Max Size");

    BindNewFramebuffer();
    // Attachment 1 exists as a name but may stand only in the second place of the list.
    EXPECT_GL_ERROR(drawBuffers({kColor1}), kOperation);
    EXPECT_GL_ERROR(drawBuffers({GL_DEPTH_ATTACHMENT}), kEnum);
    // Nine entries are one more than the eight draw buffers, even though they are all GL_NONE.
    EXPECT_GL_ERROR(drawBuffers(std::vector<GLenum>(9, GL_NONE)), kValue);
    EXPECT_GL_ERROR(glReadBuffer(GL_BACK), kOperation);
    EXPECT_GL_ERROR(glReadBuffer(GL_COLOR_ATTACHMENT8), kOperation);
    EXPECT_GL_ERROR(glReadBuffer(GL_DEPTH_ATTACHMENT), kEnum);
    EXPECT_GL_ERROR(invalidate(GL_COLOR), kEnum);
    EXPECT_GL_ERROR(invalidate(GL_COLOR_ATTACHMENT8), kOperation);
}

TEST_F(FramebufferState, ClearAndReadErrors) {
    const GLfloat floats[4] = {};
    Rgba pixels[8] = {};
    // Two by two pixels of four bytes need 16 bytes when packed tightly. The array holds 32, so a
    // permitted read always fits.
    const auto read = [&](GLsizei bufSize) {
        glReadnPixels(0, 0, 2, 2, GL_RGBA, GL_UNSIGNED_BYTE, bufSize, pixels);
    };
    EXPECT_GL_ERROR(glClear(GL_COLOR_BUFFER_BIT | 0x8000), kValue);
    // Stencil values are integers, so the float variant does not accept that buffer. Depth has
    // just one buffer, number 0, which makes the 1 below a bad value.
    EXPECT_GL_ERROR(glClearBufferfv(GL_STENCIL, 0, floats), kEnum);
    EXPECT_GL_ERROR(glClearBufferfv(GL_DEPTH, 1, floats), kValue);
    EXPECT_GL_ERROR(glClearBufferfv(GL_COLOR, 8, floats), kValue);
    EXPECT_GL_ERROR(glReadPixels(0, 0, -1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels), kValue);
    EXPECT_GL_ERROR(glReadPixels(0, 0, 1, 1, GL_RGBA_INTEGER, GL_INT, pixels), kOperation, "unsupported");
    EXPECT_GL_ERROR(read(16), GL_NO_ERROR);
    EXPECT_GL_ERROR(read(15), kOperation, "bufSize");
    // Rows now start 3 pixels apart, but the last row needs only the 2 that are read: 12 + 8 = 20
    // bytes. Hence 16 is no longer enough and 20 is.
    glPixelStorei(GL_PACK_ROW_LENGTH, 3);
    EXPECT_GL_ERROR(read(16), kOperation);
    EXPECT_GL_ERROR(read(20), GL_NO_ERROR);
    // One byte less than the 20 that the read needs with this row length. While a pack buffer is
    // bound, the null pointer means offset 0 in it.
    BindNewBuffer(GL_PIXEL_PACK_BUFFER, 19);
    EXPECT_GL_ERROR(glReadPixels(0, 0, 2, 2, GL_RGBA, GL_UNSIGNED_BYTE, nullptr), kOperation,
                    "larger than buffer");
    // Without this the array's address in the later reads would be taken as an offset into the
    // buffer.
    glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);

    BindNewFramebuffer();
    // The size of 32 covers the 20 bytes needed, so the errors from here on come from the
    // framebuffer and not from bufSize.
    EXPECT_GL_ERROR(read(32), GL_INVALID_FRAMEBUFFER_OPERATION);
    AttachRenderbuffer(kColor0, NewRenderbuffer(GL_RGBA8, 8, 8, 4));
    EXPECT_GL_ERROR(read(32), kOperation, "sampler is not zero");
    // Replaces the multisampled attachment by two views of an array. The framebuffer is refused
    // for reading because it has more than one view.
    glFramebufferTextureMultiviewOVR(kFb, kColor0, NewLayers(GL_TEXTURE_2D_ARRAY, 8, 2), 0, 0, 2);
    EXPECT_GL_ERROR(read(32), GL_INVALID_FRAMEBUFFER_OPERATION, "number of views");
}

TEST_F(FramebufferState, BlitErrors) {
    struct Case {
        GLenum from;
        int fromSamples;
        GLenum to;
        int toSamples;
        GLenum filter;
        int width;  // of the destination
        // An empty message marks a case that must succeed; the others expect GL_INVALID_OPERATION
        // along with their text.
        const char* message;
    };
    for (const Case& c : std::initializer_list<Case>{
             {GL_RGBA8, 0, GL_RGB8, 0, GL_LINEAR, 4, ""},
             {GL_RGBA8UI, 0, GL_RGBA8UI, 0, GL_LINEAR, 8, "integer data"},
             {GL_RGBA8UI, 0, GL_RGBA8, 0, GL_NEAREST, 8, "unable to convert"},
             {GL_RGBA8, 4, GL_RGB8, 0, GL_NEAREST, 8, "unable to convert"},
             {GL_RGBA8, 4, GL_RGBA8, 0, GL_NEAREST, 4, "same bounds"},
             {GL_RGBA8, 0, GL_RGBA8, 4, GL_NEAREST, 8, "draw framebuffer is multisampled"},
         }) {
        const GLuint source = BindNewFramebuffer();
        AttachRenderbuffer(kColor0, NewRenderbuffer(c.from, 8, 8, c.fromSamples));
        BindNewFramebuffer();
        AttachRenderbuffer(kColor0, NewRenderbuffer(c.to, 8, 8, c.toSamples));
        // Moves only the read side. The draw side stays on the second framebuffer, which was bound
        // to both when it was made.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
        // A width of 4 halves the picture. That is allowed between single-sampled images, but a
        // resolve of samples needs the same bounds on both sides.
        EXPECT_GL_ERROR(glBlitFramebuffer(0, 0, 8, 8, 0, 0, c.width, 8, GL_COLOR_BUFFER_BIT, c.filter),
                        *c.message ? kOperation : GL_NO_ERROR, c.message);
    }
    const auto blit = [](GLbitfield mask, GLenum filter) {
        glBlitFramebuffer(0, 0, 8, 8, 8, 8, 16, 16, mask, filter);
    };
    // The window becomes both source and destination. The two rectangles only touch at a corner,
    // yet the depth blit is refused because the buffers are identical.
    glBindFramebuffer(kFb, 0);
    EXPECT_GL_ERROR(blit(0x8000, GL_NEAREST), kValue);
    EXPECT_GL_ERROR(blit(GL_COLOR_BUFFER_BIT, GL_LINEAR_MIPMAP_LINEAR), kEnum);
    EXPECT_GL_ERROR(blit(GL_DEPTH_BUFFER_BIT, GL_LINEAR), kOperation);
    EXPECT_GL_ERROR(blit(GL_DEPTH_BUFFER_BIT, GL_NEAREST), kOperation, "identical");
    EXPECT_GL_ERROR(glBlitRotation(0x8017), kEnum);
    // The message gives the bad value in decimal: 0x1234 is 4660.
    EXPECT_GL_ERROR(glBlitBlendFuncSeparate(GL_ONE, GL_ONE, GL_ONE, 0x1234), kEnum, "4660");
    // GL_ALWAYS is the last of the comparison functions, so one more is no valid function.
    EXPECT_GL_ERROR(glAlphaFuncTOVN(GL_ALWAYS + 1, 0), kEnum);
}

}  // namespace
