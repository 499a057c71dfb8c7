/*
 * Runs a small application with one file-writing setting after another and checks that errors, odd
 * values and a full disk never show in what it draws. Start takes over setup.settings, ShowScene
 * draws, presents and checks the picture, and Stop ends the run before the files are looked at.
 * The first two tests find the complaints about failed writes in the Android log, which they empty
 * beforehand so that an old message can't count. The last two compare dumped images byte for byte
 * with expected ones. The tests share one folder on the phone, so each round that counts files
 * starts with it emptied.
 */
#include <fcntl.h>
#include <unistd.h>

#include "androidlog.h"
#include "tests/driver/tools/toolstest.h"

// What the tools write, and what an application notices of them: nothing, whatever they fail at.

namespace {

namespace fs = std::filesystem;

// Each setting is turned on alone, with a value for which the first test expects at least one file
// in the folder.
constexpr std::pair<const char*, int64_t> kWriters[] = {
    {"pm4Dump", 1},
    {"binLogEnabled", 1},
    {"gpuScopeMode", 5},
    {"dumpFrames", 1},
    {"dumpFbosAtFlush", 1},
    {"dumpTextures", 1},
    {"dumpDrawAttachments", 1},
    {"dumpShaderBinaries", 1},
    {"readPixelsDump", 1},
    {"shaderCompilerLog", 1},
    {"shaderSubstitutionMode", 1},
};

TEST_F(ToolsTest, WithoutAFolderTheyTellWhyAndTheApplicationRuns) {
    for (const auto& [setting, value] : kWriters) {
        SCOPED_TRACE(setting);
        setup.settings = {{setting, value}};
        Start();
        ShowScene();
        // Taken while the folder is still in its place. The second run needs the same text at the
        // other path, because this one then lies beneath a plain file and can't be opened.
        const std::string settings = ReadPhoneFile(kFolder + std::string("ulx_config.txt"));
        Stop();
        EXPECT_FALSE(FilesNamed("").empty());

        RemovePhoneFile(kAndroidLogFile);
        // With a plain file where the folder was, opening a path beneath it fails with ENOTDIR.
        // Its text is the "Not a directory" that the log has to contain.
        TakeFolderAway(settings);
        Start();
        ShowScene();
        Stop();
        // This has to come before RemoveFiles, which lists the folder and would throw on a plain
        // file.
        BringFolderBack();
        EXPECT_NE(ReadPhoneFile(kAndroidLogFile).find("can't be written: Not a directory"),
                  std::string::npos);
        RemoveFiles();
    }
}

// The files that are open go on on a disk without room.
TEST_F(ToolsTest, AFullDiskIsTheirOwnProblem) {
    for (const auto& [setting, value] : kWriters) {
        SCOPED_TRACE(setting);
        RemovePhoneFile(kAndroidLogFile);
        setup.settings = {{setting, value}};
        Start();
        int files = 0;
        // Each write to /dev/full fails with ENOSPC. The loop puts it in the place of the
        // descriptors that are open in the folder, so their owners notice only when they write.
        const int full = open("/dev/full", O_WRONLY | O_CLOEXEC);
        for (const auto& entry : fs::directory_iterator("/proc/self/fd")) {
            // A descriptor may be closed between listing and reading. Then the link is an empty
            // path, which doesn't match, instead of an exception.
            std::error_code gone;
            if (fs::read_symlink(entry, gone).string().starts_with(PhoneFile(kFolder)))
                files += dup2(full, std::stoi(entry.path().filename())) >= 0;
        }
        close(full);
        for (int frame = 0; frame < 20; ++frame) ShowScene();
        Stop();
        const bool isTold = ReadPhoneFile(kAndroidLogFile).find("the disk may be full") != std::string::npos;
        // A tool that keeps no file open between calls has nothing replaced, so files is 0 and the
        // log must not speak of a full disk. One replaced descriptor is enough to demand the
        // message.
        EXPECT_EQ(isTold, files != 0);
    }
}

// The checks are those in ShowScene: the picture is right and neither GL nor EGL reports an error.
// The values are negative, zero, too large or malformed lists; 1u << 31 arrives as the positive
// 2147483648, one more than a signed 32-bit integer holds.
TEST_F(ToolsTest, ValuesWithoutSenseDoNoHarm) {
    const struct {
        std::map<std::string, int64_t> settings;
        std::map<std::string, std::string> texts;
    } cases[] = {
        {{{"gpuScopeMode", 99}}, {}},
        {{{"gpuScopeMode", 7}}, {}},
        {{{"gpuScopeMode", 5}, {"gpuScopeBufferCount", -1}, {"gpuScopeDescriptorCount", -1}}, {}},
        {{{"gpuScopeMode", 5}, {"gpuScopeBufferCount", 0}, {"gpuScopeBufferKb", 1}}, {}},
        {{{"gpuScopeMode", 5}},
         {{"gpuScopeCounterList", "sp,:,abc:12,tp:-1,:::"}, {"gpuScopeRegisterList", "x,,-1"}}},
        {{{"binLogEnabled", 1}, {"binLogStagingBufferSize", -1}}, {}},
        {{{"debugGroups", -1}, {"tracingGroups", -1}, {"commandStreamMarkers", -1}}, {}},
        {{{"dumpFbosAtFlush", 1}, {"dumpFboFlushReason", 999}, {"fboDumpFrameCount", -1}}, {}},
        {{{"dumpFrames", 1}, {"dumpFramesFirst", -1}, {"dumpFramesCount", -1}}, {}},
        {{{"dumpTextures", 1}, {"dumpStartDraw", -1}, {"dumpDrawCount", -1}}, {}},
        {{{"shaderSubstitutionMode", 99}}, {}},
        {{{"khrDebugFilterMode", 99}, {"maxDebugLoggedMessages", 0}, {"maxDebugMessageLength", 0}}, {}},
        {{{"maxDebugLoggedMessages", -1}, {"maxDebugMessageLength", -1}, {"workerThreadSlots", -1}}, {}},
        {{{"contextChunkedPoolSize", -1}}, {}},
        {{{"allocSizeGranularity", -1}}, {}},
        {{{"allocSizePadding", 1u << 31},
          {"cmdBufPreallocatedChunks", -1},
          {"spareBucketBufDescs", -1},
          {"vizStreamInitialSize", -1},
          {"uniformStorageAlignment", -1}},
         {}},
        {{{"contextScratchDwords", -1},
          {"maxMainStreamChunks", -1},
          {"pendingAllocationListGrowth", -1},
          {"maxBinningPasses", -1},
          {"maxBinGroupsPerPass", -1},
          {"shaderBufPadding", -1}},
         {}},
        {{{"maxRenderBuckets", -1}}, {}},
        {{{"fixedTimestampGranularity", -1}}, {}},
        {{{"timestampScratchSize", -1}}, {}},
        {{{"maxMergedRects", -1}}, {}},
        {{{"maxMergedRects", 0}}, {}},
        {{{"duntTestNumber", 99}, {"duntTestInterval", -1}}, {{"duntTestProcessName", "abc"}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.settings));
        setup.settings = c.settings;
        for (const auto& [name, value] : c.texts) SetSetting(name, value);
        Start();
        ShowScene();
        Stop();
    }
}

// As 8-bit greys, whatever lies beside it.
TEST_F(ToolsTest, ADumpedStencilIsTheStencil) {
    for (GLenum format : {GL_DEPTH24_STENCIL8, GL_DEPTH32F_STENCIL8, GL_STENCIL_INDEX8}) {
        SCOPED_TRACE(testing::Message() << std::hex << format);
        setup.settings = {{"dumpDrawAttachments", 1}};
        Start();
        NewFramebuffer(NewTexture(4, 2));
        // A format with stencil alone has no depth to attach, so it goes to the stencil attachment
        // only.
        Attach(format == GL_STENCIL_INDEX8 ? GL_STENCIL_ATTACHMENT : GL_DEPTH_STENCIL_ATTACHMENT, format, 4,
               2);
        glClearStencil(0x42);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        glEnable(GL_SCISSOR_TEST);
        // The second clear reaches columns 0 to 2 of the four, so both rows read 7, 7, 7, 0x42.
        glScissor(0, 0, 3, 2);
        glClearStencil(7);
        glClear(GL_STENCIL_BUFFER_BIT);
        DrawRect({0, 0, 1, 1}, kRed);
        Stop();

        const auto names = FilesNamed("UlxDrawDumpStencil");
        ASSERT_EQ(names.size(), 1u);
        constexpr size_t kTgaHeader = 18;
        std::string pixels;
        // Three equal grey bytes and an opaque alpha for each of the 8 pixels. As the two rows are
        // alike, this doesn't depend on which is stored first.
        for (int i = 0; i < 8; ++i) pixels += std::string(3, i % 4 == 3 ? 0x42 : 7) + '\xFF';
        EXPECT_EQ(ReadPhoneFile(kFolder + names[0]).substr(kTgaHeader), pixels);
        RemoveFiles();
    }
}

// From the first one up.
TEST_F(ToolsTest, ADumpShowsAllLayers) {
    setup.settings = {{"dumpDrawAttachments", 1}};
    Start();
    const GLuint texture = NewEmptyTexture(GL_TEXTURE_2D_ARRAY);
    glTexStorage3D(GL_TEXTURE_2D_ARRAY, 1, GL_RGBA8, 4, 2, 3);
    BindNewFramebuffer();
    for (GLint layer = 0; layer < 3; ++layer) {
        glFramebufferTextureLayer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, texture, 0, layer);
        Clear(layer == 1 ? kBlue : kGreen);
    }
    // Layer 2 is the one still attached, so only it turns red. Layers 0 and 1 keep their green and
    // blue and have to be in the dump although the draw doesn't touch them.
    DrawRect({0, 0, 4, 2}, kRed);
    Stop();

    const auto names = FilesNamed("UlxDrawDumpColor");
    ASSERT_EQ(names.size(), 1u);
    // The length is given because the text contains zero bytes, at which the constructor would
    // stop otherwise. The same goes for the 4 in append. Then come 8 pixels for each layer, with
    // the blue byte first.
    std::string file("\0\0\2\0\0\0\0\0\0\0\0\0\4\0\6\0\40\0", 18);
    for (const char* blueFirst : {"\0\xFF\0\xFF", "\xFF\0\0\xFF", "\0\0\xFF\xFF"}) {
        for (int i = 0; i < 8; ++i) file.append(blueFirst, 4);
    }
    EXPECT_EQ(ReadPhoneFile(kFolder + names[0]), file);
    RemoveFiles();
}

}  // namespace
