/*
 * Checks what EGL answers about displays, configs and function names, and that stale or invented
 * handles are refused with the right error. DisplayTest adds helpers that turn configs into their
 * ids and back, so that expectations can be written as plain numbers. Other tests make the
 * platform fail, restart the driver with a blob cache in place, fork, or end a child process while
 * everything is in use. Error checks depend on order, since reading the EGL error resets it.
 */
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "tests/harness/gltest.h"

// Displays, configs, and handles that are none.

namespace {

class DisplayTest : public GlTest {
protected:
    EGLint Attribute(EGLConfig of, EGLint attribute) {
        // The value stays at -7 if nothing is written. The failure names the attribute in hex, as
        // the EGL headers do.
        EGLint value = -7;
        EXPECT_TRUE(eglGetConfigAttrib(display, of, attribute, &value)) << std::hex << attribute;
        return value;
    }
    // The ids of the chosen configs.
    std::vector<int> Choose(std::vector<EGLint> attributes, EGLint room = 100) {
        // The list is passed by value, so the terminator goes into a copy and callers write their
        // lists without it.
        attributes.push_back(EGL_NONE);
        // The room passed in must not exceed these 100 places. The full list has 68 configs, so
        // the default room holds all of them.
        EGLConfig configs[100];
        EGLint count = 0;
        EXPECT_TRUE(eglChooseConfig(display, attributes.data(), configs, room, &count));
        std::vector<int> ids;
        for (int i = 0; i < count; ++i) ids.push_back(Attribute(configs[i], EGL_CONFIG_ID));
        return ids;
    }
    EGLConfig ConfigOf(EGLint id) {
        const EGLint attributes[] = {EGL_CONFIG_ID, id, EGL_NONE};
        // Stays null when no config has the id, and the Attribute call on it then records the
        // failure.
        EGLConfig found = nullptr;
        EGLint count = 0;
        eglChooseConfig(display, attributes, &found, 1, &count);
        return found;
    }
};

TEST_F(DisplayTest, TellsItsVersionAndExtensions) {
    EGLint major = 0, minor = 0;
    // The fixture's display is in use already. Initializing it again just tells the version.
    EXPECT_TRUE(eglInitialize(display, &major, &minor));
    EXPECT_EQ(std::pair(major, minor), std::pair(1, 4));
    EXPECT_EQ(eglGetDisplay(EGL_DEFAULT_DISPLAY), display);
    EXPECT_STREQ(eglQueryString(&major, EGL_VENDOR), "Tovan Inc.");
    // The address of a local variable is no display, yet it gets an answer. strtok then overwrites
    // the dot in the returned string, so the next query must deliver the text afresh, and the
    // memory must be writable.
    std::strtok(const_cast<char*>(eglQueryString(&major, EGL_VERSION)), ".");
    EXPECT_STREQ(eglQueryString(&major, EGL_VERSION), "1.4");
    EXPECT_STREQ(eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS), "EGL_EXT_client_extensions ");
    const std::string extensions = eglQueryString(display, EGL_EXTENSIONS);
    EXPECT_LT(extensions.find("EGL_KHR_image_base "), extensions.find("EGL_KHR_fence_sync "));
    EXPECT_NE(extensions.find("EGL_ANDROID_native_fence_sync "), std::string::npos);
    EXPECT_EGL_ERROR(eglQueryString(display, EGL_NONE), EGL_BAD_PARAMETER);
    // The check above has read the error and thereby reset it.
    EXPECT_EQ(eglGetError(), EGL_SUCCESS);
}

TEST_F(DisplayTest, APlatformThatRefusesLeavesADisplayThatCanBeTriedAgain) {
    const auto native = reinterpret_cast<EGLNativeDisplayType>(0x1230);
    // The platform fails at two stages. Without a native display there is no handle at all; when
    // its initialization fails there is a handle that counts as not initialized, and the same
    // handle works once the failure is switched off.
    windowtest::SetFailingCall(windowtest::Call::CreateDisplay);
    EXPECT_EGL_ERROR(eglGetDisplay(native), EGL_BAD_DISPLAY);
    windowtest::SetFailingCall(windowtest::Call::InitializeDisplay);
    const EGLDisplay other = eglGetDisplay(native);
    EXPECT_EGL_ERROR(eglInitialize(other, nullptr, nullptr), EGL_BAD_ALLOC);
    EXPECT_EGL_ERROR(eglQueryString(other, EGL_EXTENSIONS), EGL_NOT_INITIALIZED);
    windowtest::SetFailingCall(windowtest::Call::None);
    EXPECT_TRUE(eglInitialize(other, nullptr, nullptr));

    // The objects of one display are nothing to the other, and don't notice its end.
    EXPECT_EGL_ERROR(eglDestroyContext(other, context), EGL_BAD_CONTEXT);
    EXPECT_EGL_ERROR(eglCreatePbufferSurface(other, config, nullptr), EGL_BAD_CONFIG);
    EXPECT_TRUE(eglTerminate(other));
    Clear(kRed);
    EXPECT_TRUE(PixelsAre(Whole(), kRed));
}

TEST_F(DisplayTest, HandlesThatAreStaleOrMadeUpAreRefused) {
    const EGLSurface destroyed = NewPbuffer(4, 4);
    ASSERT_TRUE(eglDestroySurface(display, destroyed));
    EGLint value = 0;
    // A handle that was valid once, one that never was, and null go through the same calls. The
    // expected error follows from the place the handle is passed in, not from its kind.
    for (void* handle : {destroyed, reinterpret_cast<void*>(0x10), static_cast<void*>(nullptr)}) {
        EXPECT_EGL_ERROR(eglTerminate(handle), EGL_BAD_DISPLAY);
        EXPECT_EGL_ERROR(eglGetConfigAttrib(display, handle, EGL_RED_SIZE, &value), EGL_BAD_CONFIG);
        EXPECT_EGL_ERROR(eglQuerySurface(display, handle, EGL_WIDTH, &value), EGL_BAD_SURFACE);
        EXPECT_EGL_ERROR(eglSwapBuffers(display, handle), EGL_BAD_SURFACE);
        EXPECT_EGL_ERROR(eglQueryContext(display, handle, EGL_CONFIG_ID, &value), EGL_BAD_CONTEXT);
        EXPECT_EGL_ERROR(eglDestroyImageKHR(display, handle), EGL_BAD_PARAMETER);
        EXPECT_EGL_ERROR(eglClientWaitSyncKHR(display, handle, 0, 0), EGL_BAD_PARAMETER);
        EXPECT_EQ(eglDupNativeFenceFDANDROID(display, handle), -1);
        // Surfaces without a usable context are a mismatch, so this isn't the EGL_BAD_CONTEXT that
        // eglQueryContext gives.
        EXPECT_EGL_ERROR(eglMakeCurrent(display, surface, surface, handle), EGL_BAD_MATCH);
    }
    EXPECT_EGL_ERROR(eglMakeCurrent(display, destroyed, destroyed, context), EGL_BAD_SURFACE);
    // A live handle of the wrong kind is refused too, so being known to the display isn't enough.
    EXPECT_EGL_ERROR(eglDestroySurface(display, context), EGL_BAD_SURFACE);
    EXPECT_EQ(eglGetCurrentSurface(EGL_DRAW), surface);

    // Terminating also ends this thread's binding. The old context is refused before and after the
    // new initialization, but with different errors: first the display isn't ready, then it is but
    // no longer knows the handle.
    ASSERT_TRUE(eglTerminate(display));
    EXPECT_EQ(eglGetCurrentContext(), EGL_NO_CONTEXT);
    EXPECT_EGL_ERROR(eglDestroyContext(display, context), EGL_NOT_INITIALIZED);
    ASSERT_TRUE(eglInitialize(display, nullptr, nullptr));
    EXPECT_EGL_ERROR(eglDestroyContext(display, context), EGL_BAD_CONTEXT);
}

TEST_F(DisplayTest, ErrorsCanBeSuppressed) {
    Restart({.settings = {{"suppressEglErrors", 1}}});
    EXPECT_EGL_ERROR(eglBindAPI(EGL_OPENVG_API), EGL_SUCCESS);
}

TEST_F(DisplayTest, ConfigsAnswerByTheirFormats) {
    struct Case {
        EGLint id, attribute, value;
    };
    // Samples from the config table, looked up by id. For config 1 the sizes fit together as 5 + 6
    // + 5 = 16 bits.
    for (const Case& c : {Case{1, EGL_BUFFER_SIZE, 16},
                          {1, EGL_GREEN_SIZE, 6},
                          {1, EGL_MATCH_FORMAT_KHR, EGL_FORMAT_RGB_565_EXACT_KHR},
                          {2, EGL_DEPTH_SIZE, 16},
                          {4, EGL_STENCIL_SIZE, 8},
                          {5, EGL_BUFFER_SIZE, 24},
                          {5, EGL_BIND_TO_TEXTURE_RGB, 1},
                          {11, EGL_DEPTH_SIZE, 24},
                          {11, EGL_SURFACE_TYPE, 0x5A5},
                          {11, EGL_MAX_PBUFFER_PIXELS, 16384 * 16384},
                          {11, EGL_NATIVE_RENDERABLE, EGL_TRUE},
                          {36, EGL_SAMPLES, 4},
                          {37, EGL_SAMPLE_BUFFERS, 0},
                          {41, EGL_ALPHA_SIZE, 1},
                          {49, EGL_COLOR_COMPONENT_TYPE_EXT, EGL_COLOR_COMPONENT_TYPE_FLOAT_EXT},
                          {53, EGL_BUFFER_SIZE, 0},
                          {53, EGL_YUV_ORDER_EXT, EGL_YUV_ORDER_YUV_EXT},
                          {61, EGL_YUV_NUMBER_OF_PLANES_EXT, 2},
                          {65, EGL_CONFIG_CAVEAT, EGL_NON_CONFORMANT_CONFIG},
                          {65, EGL_CONFORMANT, 0}}) {
        EXPECT_EQ(Attribute(ConfigOf(c.id), c.attribute), c.value) << c.id << " " << std::hex << c.attribute;
    }
    EGLint value = 0;
    // A YUV attribute of a config that isn't YUV leaves no error, whereas an attribute that
    // belongs to surfaces does.
    EXPECT_EGL_ERROR(eglGetConfigAttrib(display, config, EGL_YUV_ORDER_EXT, &value), EGL_SUCCESS);
    EXPECT_EGL_ERROR(eglGetConfigAttrib(display, config, EGL_WIDTH, &value), EGL_BAD_ATTRIBUTE);

    // Without an array the call reports how many configs there are. The setting below takes away
    // four: 68 - 4 = 64.
    EXPECT_TRUE(eglGetConfigs(display, nullptr, 0, &value));
    EXPECT_EQ(value, 68);
    Restart({.settings = {{"packed24BitRgbConfigs", 0}}});
    EXPECT_TRUE(eglGetConfigs(display, nullptr, 0, &value));
    EXPECT_EQ(value, 64);
}

TEST_F(DisplayTest, ChoosingFiltersAndSorts) {
    using Ids = std::vector<int>;
    EXPECT_EQ(Choose({EGL_RED_SIZE, 8}).size(), 32u);
    // Sizes are minimums and also steer the order. Asking for red brings deep colors to the front,
    // such as the 24 bits of config 5; without such a request smaller buffers lead, as the 16 bits
    // of config 1 do in the next line.
    EXPECT_EQ(Choose({EGL_RED_SIZE, 1}, 3), (Ids{5, 37, 8}));
    EXPECT_EQ(Choose({}, 3), (Ids{1, 41, 45}));
    EXPECT_EQ(Choose({EGL_ALPHA_SIZE, 8, EGL_SAMPLES, 3, EGL_DEPTH_SIZE, 1}), (Ids{34, 35}));
    // An id overrules the other attributes, so config 50 is found whatever its samples are.
    EXPECT_EQ(Choose({EGL_CONFIG_ID, 50, EGL_SAMPLES, 4}), (Ids{50}));
    EXPECT_EQ(Choose({EGL_COLOR_BUFFER_TYPE, EGL_YUV_BUFFER_EXT, EGL_DEPTH_SIZE, 24}), (Ids{55}));
    EXPECT_EQ(Choose({EGL_SURFACE_TYPE, EGL_PIXMAP_BIT}), Ids{});
    EXPECT_EQ(Choose({EGL_NATIVE_RENDERABLE, EGL_FALSE}), Ids{});
    // None of these four narrows the choice: two are "don't care", the visual id is ignored in a
    // selection, and an empty mask of renderable types is met by any config. The result must equal
    // that of an empty list, order included.
    EXPECT_EQ(Choose({EGL_NATIVE_RENDERABLE, EGL_DONT_CARE, EGL_NATIVE_VISUAL_TYPE, EGL_DONT_CARE,
                      EGL_NATIVE_VISUAL_ID, 5, EGL_RENDERABLE_TYPE, 0}),
              Choose({}));

    // Values outside an attribute's range, and one attribute that configs don't have.
    // EGL_DONT_CARE is -1, so -2 is the nearest negative size that has no meaning.
    for (auto [attribute, value] : {std::pair{EGL_SAMPLE_BUFFERS, 2},
                                    {EGL_RED_SIZE, -2},
                                    {EGL_CONFIG_ID, 0},
                                    {EGL_RENDERABLE_TYPE, 8},
                                    {EGL_SURFACE_TYPE, 8},
                                    {EGL_WIDTH, 1}}) {
        const EGLint attributes[] = {attribute, value, EGL_NONE};
        EGLint count = -7;
        EXPECT_EGL_ERROR(eglChooseConfig(display, attributes, nullptr, 0, &count), EGL_BAD_ATTRIBUTE);
        // A refused selection leaves the caller's count alone.
        EXPECT_EQ(count, -7);
    }

    Restart({.settings = {{"largerColorConfigsFirst", 0}}});
    EXPECT_EQ(Choose({EGL_RED_SIZE, 1}, 1), (Ids{45}));
}

TEST_F(DisplayTest, EveryCommandCanBeLookedUp) {
    // The list of names is built from the driver's own command tables: each entry expands to its
    // name as a string, and aliases count like other GL commands. A command added to a table is
    // checked here without further work.
    for (const char* name : {
#define EGL_COMMAND(result, name, command, parameters, arguments) #command,
#include "include/eglulxif.def"
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) "gl" #name,
#define GL_ENTRY_ALIAS GL_COMMAND
#include "ulx/glcommands.def"
         }) {
        EXPECT_TRUE(eglGetProcAddress(name)) << name;
    }
    EXPECT_FALSE(eglGetProcAddress("glNothing"));
    EXPECT_FALSE(eglGetProcAddress(nullptr));
}

TEST_F(DisplayTest, ABlobCacheKeepsProgramsAcrossInitialisations) {
    // The callbacks are plain function pointers, so their lambdas can't capture anything and reach
    // these as statics. The store also has to outlast the Restart between the two rounds.
    static std::map<std::string, std::string> s_store;
    static int s_hits;
    const auto set = [](const void* key, EGLsizeiANDROID keySize, const void* value, EGLsizeiANDROID size) {
        s_store[{static_cast<const char*>(key), std::size_t(keySize)}].assign(static_cast<const char*>(value),
                                                                              size);
    };
    const auto get = [](const void* key, EGLsizeiANDROID keySize, void* value, EGLsizeiANDROID room) {
        const auto found = s_store.find({static_cast<const char*>(key), std::size_t(keySize)});
        if (found == s_store.end()) return EGLsizeiANDROID(0);
        // The size is returned even if the room is too small, so the caller can come back with
        // more. Only a copy that took place counts as a hit.
        if (std::size_t(room) >= found->second.size())
            s_hits += found->second.copy(static_cast<char*>(value), room) > 0;
        return EGLsizeiANDROID(found->second.size());
    };
    // The first round finds the store empty and fills it, the second must draw from it.
    for (bool cached : {false, true}) {
        Restart();
        eglSetBlobCacheFuncsANDROID(display, set, get);
        EXPECT_EQ(eglGetError(), EGL_SUCCESS);
        // The functions can be set once for an initialized display, and a second attempt is
        // refused. After the Restart they can be set again.
        eglSetBlobCacheFuncsANDROID(display, set, get);
        EXPECT_EQ(eglGetError(), EGL_BAD_PARAMETER);
        MakeCurrent(NewContext(), surface);
        DrawRect(Whole(), kGreen);
        EXPECT_TRUE(PixelsAre(Whole(), kGreen));
        EXPECT_EQ(s_hits > 0, cached);
    }
}

// The upload has started threads on this chip. The child has none of them.
TEST_F(DisplayTest, AForkLeavesTheParentAtWork) {
    constexpr uint32_t kJuniper300 = 0x04070002;  // an id of kestrixchips.h
    Restart({.chip = kJuniper300});
    // The temporary vector lives until the end of the whole statement, so its pixels, 1920 * 1080
    // * 4 = 8294400 bytes, stay valid during the call.
    NewTexture(1920, 1080, std::vector<Rgba>(1920 * 1080).data());
    Clear(kBlue);
    const pid_t child = fork();
    // std::exit runs the exit handlers and static destructors in the child. If one of them waited
    // for a thread that exists only in the parent, waitpid below would never return.
    if (child == 0) std::exit(0);
    int status = -1;
    waitpid(child, &status, 0);
    // The raw status is zero only for a normal exit with code 0, so death by a signal fails here
    // as well.
    EXPECT_EQ(status, 0);
    // The clear was recorded before the fork and is read after the child's end, so the child's
    // cleanup must not have touched the parent's work.
    EXPECT_TRUE(PixelsAre(Whole(), kBlue));
}

// The kernel stand-in fails a process that ends with GPU memory left.
class DisplayDeathTest : public GlTest {
protected:
    DisplayDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(DisplayDeathTest, AProcessMayEndWithEverythingCurrent) {
    const auto end = [&] {
        // The child opens its own window, presents one frame and leaves a second one unfinished.
        // Nothing is released or destroyed before the exit, so the cleanup is left to what runs at
        // the end of the process.
        Restart({.window = true});
        DrawRect(Whole(), kRed);
        Swap();
        Clear(kBlue);
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

}  // namespace
