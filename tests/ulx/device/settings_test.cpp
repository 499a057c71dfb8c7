/*
 * Checks how an opened device arrives at its settings: values that suit the chip, lines of the
 * settings file, pokes at run time, and corrections of what can't work. Chip, coherency,
 * properties and file are read while the device is created, so a test prepares them first and then
 * calls Open, which replaces the device and the file. Settings() refers into the current device,
 * so its result must not be kept across an Open. Pokes and ReReadIfChanged are the ways to change
 * the settings of a device that stays open.
 */
#include <cstring>

#include "androidlog.h"
#include "cutils.h"
#include "tests/ulx/device/devicetest.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

using SettingsTest = DeviceTest;

// Two chips of one family are listed where their rows below differ: the Alders in gmemAlignment,
// highestBankBit and colorFenkMode, the Junipers in colorFenkMode alone.
constexpr u32 kAlder10 = 0x04010010;
constexpr u32 kAlder100 = 0x04010100;
constexpr u32 kBirch = 0x04020100;
constexpr u32 kCedar = 0x04030100;
constexpr u32 kDogwood = 0x04040100;
constexpr u32 kLarch = 0x04060100;
constexpr u32 kJuniper100 = 0x04070000;
constexpr u32 kJuniper200 = 0x04070001;
constexpr u32 kHazel = 0x04080000;

TEST_F(SettingsTest, SuitTheChip) {
    // The initialisers below are positional, so a new field needs its value at the same place in
    // all rows, and a check in the loop.
    struct Case {
        u32 chip;
        u32 gmemAlignment, binsPerSubmit, binWidthStep, binMinHeight, coreCount, maxBinningPasses;
        u32 highestBankBit, textureStartOffsetStep, colorFenkMode, maxBinGroupWidth;
        bool protectedTextures;
    };
    for (const Case& c : {Case{kAlder10, 16384, 32, 32, 16, 1, 4, 15, 4096, 1, 32, false},
                          {kAlder100, 4096, 32, 32, 16, 1, 4, 14, 4096, 0, 32, false},
                          {kBirch, 4096, 40, 32, 16, 1, 4, 14, 4096, 0, 32, true},
                          {kCedar, 4096, 64, 32, 16, 1, 4, 14, 4096, 0, 32, true},
                          {kDogwood, 4096, 0, 32, 16, 2, 2, 15, 8192, 1, 15, false},
                          {kLarch, 16384, 0, 32, 16, 2, 2, 14, 4096, 0, 32, true},
                          {kJuniper100, 16384, 0, 64, 32, 4, 2, 15, 8192, 1, 15, true},
                          {kJuniper200, 16384, 0, 64, 32, 4, 2, 15, 8192, 0, 15, true},
                          {kHazel, 4096, 0, 64, 32, 4, 2, 15, 8192, 0, 32, true}}) {
        SCOPED_TRACE(c.chip);
        // Has to come before Open, as the open device doesn't take on another chip.
        pvntest::SetChip(c.chip);
        ASSERT_TRUE(Open());
        const UlxSettings& s = Settings();
        EXPECT_EQ(c.gmemAlignment, s.gmemAlignment);
        EXPECT_EQ(c.binsPerSubmit, s.binsPerSubmit);
        EXPECT_EQ(c.binWidthStep, s.binWidthStep);
        EXPECT_EQ(c.binMinHeight, s.binMinHeight);
        EXPECT_EQ(c.coreCount, s.coreCount);
        EXPECT_EQ(c.maxBinningPasses, s.maxBinningPasses);
        EXPECT_EQ(c.highestBankBit, s.highestBankBit);
        EXPECT_EQ(c.textureStartOffsetStep, s.textureStartOffsetStep);
        EXPECT_EQ(c.colorFenkMode, s.colorFenkMode);
        EXPECT_EQ(c.maxBinGroupWidth, s.maxBinGroupWidth);
        EXPECT_EQ(c.protectedTextures, s.glExtExtProtectedTextures);
    }
}

TEST_F(SettingsTest, ForAChipWithoutRowsAreCautiousAndFollowTheKernel) {
    ASSERT_TRUE(Open());
    RemovePhoneFile(kAndroidLogFile);
    EXPECT_FALSE(Settings().layoutSizeRegisters);
    // The open device is altered and a second environment is made from it, which works its
    // settings out again. The device keeps its own environment, and the unique_ptr frees the
    // second one. As the log was removed after Open, the message found below comes from this
    // second environment.
    device->chipModel = UlxChipModel::Unknown;
    device->info.needs_framebuffer_size = 1;
    const std::unique_ptr<UlxEnvironment> environment(UlxEnvironment::Create(device));
    EXPECT_TRUE(environment->settings.layoutSizeRegisters);
    EXPECT_EQ(1u, environment->settings.textureStartOffsetCount);
    EXPECT_NE(std::string::npos, ReadPhoneFile(kAndroidLogFile).find("(potentially non-optimal)"));
}

// Keys as settings files have them.
#define MAX_RENDER_BUCKETS "0xb73dd82d"
// These are macros so that the compiler can join them with the neighbouring literals, as in
// GL_VERSION_KEY "=31\n".
#define GL_VERSION_KEY "0x4d184df3"
#define FLUSH_REASON "0x8082c588"
#define GMEM_SIZE "0x8ce82806"
#define CUSTOM_BINS "0x0ce160df"
#define DEBUG_PROCESS "0xd1582c37"
#define PRE_ROTATION "0xdd03e787"

TEST_F(SettingsTest, ComeFromTheFile) {
    // The lines differ in form on purpose: 0x10 is hexadecimal for 16, blanks may surround the
    // equals sign, 1.5e-1 has an exponent, and booleans may be written True or f.
    ASSERT_TRUE(Open(MAX_RENDER_BUCKETS "=0x10\n"
                                        "0xe939044e = 1.5e-1\n"   // maxFragmentInterpolationOffset
                                        "0x3b8ad3b3=some|text\n"  // captureFolder
                                        "0xadf6844f=True\n"       // disableQueries
                                        "0x6c7d9674=f\n"          // allocFullMipChainOnFirstUse
                     FLUSH_REASON "=swap|FboChanged\n" GL_VERSION_KEY "=31\n"
                                        "0xc97f7c20=-4\n"));  // minProgramTexelOffset
    const UlxSettings& s = Settings();
    EXPECT_EQ(16u, s.maxRenderBuckets);
    EXPECT_EQ(0.15f, s.maxFragmentInterpolationOffset);
    // For a text the bar is an ordinary character, while for the flush reasons below it separates
    // names whose bits are combined. Case doesn't matter there: "swap" gives UlxFlushReason::Swap.
    EXPECT_STREQ("some|text", s.captureFolder);
    EXPECT_TRUE(s.disableQueries);
    EXPECT_FALSE(s.allocFullMipChainOnFirstUse);
    EXPECT_EQ(u32(UlxFlushReason::Swap) | u32(UlxFlushReason::FboChanged), s.dumpFboFlushReason);
    EXPECT_EQ(31u, s.glVersion);
    EXPECT_EQ(-4, i32(s.minProgramTexelOffset));
}

TEST_F(SettingsTest, WrongLinesAreIgnoredAndLogged) {
    RemovePhoneFile(kAndroidLogFile);
    // Holds a version that isn't accepted, a boolean that isn't one, two keys that name no
    // setting, an empty line, a note and a line without an equals sign. None of them keeps the
    // device from opening.
    ASSERT_TRUE(Open(GL_VERSION_KEY "=33\n0xadf6844f=yes\n0x0=1\nabc=1\n\n;note\nglVersion 31"));
    EXPECT_EQ(UlxSettings().glVersion, Settings().glVersion);
    EXPECT_FALSE(Settings().disableQueries);
    EXPECT_FALSE(Settings().captureFlush);
    std::string log = ReadPhoneFile(kAndroidLogFile);
    EXPECT_NE(std::string::npos, log.find("Setting 0xadf6844f can't be \"yes\""));
    // The file has a blank in "glVersion 31"; the log shows the line with the blank already taken
    // out.
    EXPECT_NE(std::string::npos, log.find("sets nothing: glVersion31"));
    // A line that starts with a semicolon is a note, so it is skipped without a message.
    EXPECT_EQ(std::string::npos, log.find("note"));
}

TEST_F(SettingsTest, ChangeTheExtensions) {
    // The lambdas fetch the text anew at each call, because Open replaces the device and a poke
    // can rebuild the text.
    auto gl = [this] { return std::string(Settings().glExtensions.text); };
    auto egl = [this] { return std::string(Settings().eglExtensions.text); };
    ASSERT_TRUE(Open());
    EXPECT_EQ(0u, gl().find("GL_OES_EGL_image GL_OES_EGL_image_external GL_OES_EGL_sync "));
    EXPECT_EQ(std::string::npos, egl().find("EGL_EXT_buffer_age "));
    // Copied by value, since the next Open destroys the settings that it comes from.
    const u32 count = Settings().glExtensions.count;

    // An extension can be switched by its name or by its key. The first line and the last take out
    // one GL extension each, hence count - 2 and GL_OES_EGL_sync in front.
    ASSERT_TRUE(Open("GL_OES_EGL_image=0\nEGL_EXT_buffer_age=1\n0x9bcb2706=0"));
    EXPECT_EQ(0u, gl().find("GL_OES_EGL_sync "));
    EXPECT_STREQ("GL_OES_EGL_sync", Settings().glExtensions.names[0]);
    EXPECT_EQ(count - 2, Settings().glExtensions.count);
    EXPECT_NE(std::string::npos, egl().find("EGL_EXT_buffer_age "));

    // They follow the pokes only when one is taken back.
    EXPECT_EQ(UlxStatus::Ok, device->environment->PokeSetting(u32(UlxSettingKey::glExtOesEglImage), "1"));
    EXPECT_EQ(UlxStatus::Ok, device->environment->PokeSetting(u32(UlxSettingKey::maxRenderBuckets), "9"));
    // Both pokes returned Ok, yet the text still starts as the file left it.
    EXPECT_EQ(0u, gl().find("GL_OES_EGL_sync "));
    EXPECT_EQ(UlxStatus::Ok, device->environment->PokeSetting(u32(UlxSettingKey::maxRenderBuckets), nullptr));
    // Taking back the poke of an unrelated setting rebuilds the text. The poked 1 now beats the
    // file's 0 for GL_OES_EGL_image, while the extension that the file turns off by key stays out.
    EXPECT_EQ(0u, gl().find("GL_OES_EGL_image GL_OES_EGL_sync "));
}

TEST_F(SettingsTest, PokesWinUntilTheyAreTakenBack) {
    ASSERT_TRUE(Open(MAX_RENDER_BUCKETS "=10\n" GMEM_SIZE "=64"));
    UlxEnvironment& environment = *device->environment;
    const u32 key = u32(UlxSettingKey::maxRenderBuckets);
    // Nothing is poked yet, so there is nothing to take back.
    EXPECT_EQ(UlxStatus::Failed, environment.PokeSetting(key, nullptr));
    // A value of 512 characters is refused, and the poke that follows starts from an unchanged
    // state.
    EXPECT_EQ(UlxStatus::BadData, environment.PokeSetting(key, std::string(512, '1').c_str()));

    EXPECT_EQ(UlxStatus::Ok, environment.PokeSetting(key, "20"));
    EXPECT_EQ(20u, Settings().maxRenderBuckets);
    // The file gives this size in KiB and the setting holds bytes: 64 becomes 65536. Poking one
    // key leaves the file's other values in force.
    EXPECT_EQ(64u * 1024, Settings().gmemSize);

    // What the file says later counts, except for what is poked.
    EXPECT_FALSE(environment.ReReadIfChanged());
    WritePhoneFile(kConfig, MAX_RENDER_BUCKETS "=11\n" GMEM_SIZE "=128");
    // A poke works with the file as it was last read: the new 128 is on disk, but the size stays
    // at 64 KiB until ReReadIfChanged.
    EXPECT_EQ(UlxStatus::Ok, environment.PokeSetting(key, "20"));
    EXPECT_EQ(64u * 1024, Settings().gmemSize);
    EXPECT_TRUE(environment.ReReadIfChanged());
    // The change was taken in by the call before, so a second call finds nothing new.
    EXPECT_FALSE(environment.ReReadIfChanged());
    EXPECT_EQ(20u, Settings().maxRenderBuckets);
    EXPECT_EQ(128u * 1024, Settings().gmemSize);

    EXPECT_EQ(UlxStatus::Ok, environment.PokeSetting(key, nullptr));
    // Without the poke the file's present 11 shows, not the 10 that it had when the poke was made.
    EXPECT_EQ(11u, Settings().maxRenderBuckets);

    RemovePhoneFile(kConfig);
    // A file that disappears counts as a change too, and the defaults come back.
    EXPECT_TRUE(environment.ReReadIfChanged());
    EXPECT_EQ(UlxSettings().maxRenderBuckets, Settings().maxRenderBuckets);
}

TEST_F(SettingsTest, ThatCantWorkAreCorrected) {
    struct Case {
        const char* config;
        // A pointer to member lets one table name a different field in each row.
        u32 UlxSettings::* setting;
        u32 value;
    };
    // Some values are rounded up (5000 to 8192), some are limited (21 image units to 20), and some
    // depend on a second line: 32 texture units stay 32 only with the other key at 0. A gmem size
    // of 4194305 KiB is 2^32 + 1024 bytes, more than 32 bits hold, and gives 1 MiB just as 0 does.
    // In drawStateGroupMask the lowest bit is dropped from 0x300f1 but kept in 0x300f9, where bit
    // 3 is set as well.
    for (const Case& c :
         {Case{"0x5de6f587=0", &UlxSettings::binWidthStep, 32},
          {"0x614cb027=17", &UlxSettings::binMinHeight, 32},
          {"0x9afd45e2=-1", &UlxSettings::binMaxWidth, 2016},
          {"0xc8e99a8f=0", &UlxSettings::pboBlitAlignment, 1},
          {"0xcd19168c=3", &UlxSettings::renderMode, 2},
          {"0x410b88c5=5000", &UlxSettings::gmemAlignment, 8192},
          {"0x6632c2fc=16", &UlxSettings::maxColorAttachments, 8},
          {"0x41ccb84f=9", &UlxSettings::maxDrawBuffers, 8},
          {"0xec0be4e4=21", &UlxSettings::maxImageUnits, 20},
          {"0x4693cb8c=32", &UlxSettings::maxTextureImageUnits, 16},
          {"0x4693cb8c=32\n0x4693cbac=0", &UlxSettings::maxTextureImageUnits, 32},
          {"0x4db079ab=24", &UlxSettings::maxVertexAttribs, 24},
          {"0x8fb4f044=-1", &UlxSettings::maxTextureSize, 16384},
          {MAX_RENDER_BUCKETS "=3\n0xb934eb1f=9", &UlxSettings::initialRenderBuckets, 3},
          {GMEM_SIZE "=0", &UlxSettings::gmemSize, 1 << 20},
          {GMEM_SIZE "=4194305", &UlxSettings::gmemSize, 1 << 20},
          {"0x8a7b2b47=4", &UlxSettings::tessBufferSizeA, 16},
          {"0xef1329ef=7", &UlxSettings::maxComputeAtomicCounterBuffers, 1},
          {"0x79bb93b7=1\n0x079730e5=2", &UlxSettings::zMode, 1},
          {"0x79bb93b7=7\n0x079730e5=2", &UlxSettings::zMode, 2},
          {"0xaddc7b38=0x300f1", &UlxSettings::drawStateGroupMask, 0x300f0},
          {"0xaddc7b38=0x300f9", &UlxSettings::drawStateGroupMask, 0x300f9},
          {"0x1f457c97=1\n0xb80c7cfe=1", &UlxSettings::debugGroups, kUlxDebugApi | kUlxDebugSwap},
          // Submissions of 600 bins, the part before the frame of the switch included.
          {"0xdc035d57=-600", &UlxSettings::mainStreamMaxAllocs, 600},
          {"0x3115c05e=5", &UlxSettings::timestampGranularity, 5},
          {"0xdc035d57=16", &UlxSettings::timestampGranularity, 2 * 33 * 32}}) {
        // Open writes the file anew for each row, so no row inherits lines from the one before.
        ASSERT_TRUE(Open(c.config)) << c.config;
        EXPECT_EQ(c.value, Settings().*c.setting) << c.config;
    }
}

TEST_F(SettingsTest, SwitchesChangeOthers) {
    struct Case {
        const char* config;
        bool UlxSettings::* setting;
        bool value;
    };
    // One line changes settings that it doesn't name. The first key alone turns shaderBlobCache
    // off, but a further line in the file can keep it on, so such a consequence doesn't override
    // what was asked for explicitly.
    for (const Case& c : {Case{"0xaed47445=1", &UlxSettings::shaderBlobCache, false},
                          {"0xaed47445=1\n0x2f4b1408=1", &UlxSettings::shaderBlobCache, true},
                          {"0xaed47445=1", &UlxSettings::disableProgramBinaries, true},
                          {"0x9d58bf00=0", &UlxSettings::eglExtExtProtectedContent, false},
                          {"0x2c8cab02=1", &UlxSettings::pboUploadBlit, false},
                          {"0x1429e0e6=1\n0x71e25046=0x40000000", &UlxSettings::gpuScopeCounterLatch, false},
                          {"0xa60c94eb=1", &UlxSettings::asyncComputeStream, false},
                          {"0x1de24ee6=1", &UlxSettings::multiLayerFramebuffers, false}}) {
        ASSERT_TRUE(Open(c.config)) << c.config;
        EXPECT_EQ(c.value, Settings().*c.setting) << c.config;
    }
}

TEST_F(SettingsTest, CachedMemoryNeedsCoherentCaches) {
    ASSERT_TRUE(Open());
    EXPECT_EQ(2u, Settings().renameCachedCacheMode);
    // The open device isn't affected; the next Open works out the cache mode again.
    pvntest::SetCoherent(false);
    ASSERT_TRUE(Open());
    EXPECT_EQ(1u, Settings().renameCachedCacheMode);
    // ~0u is the largest 32-bit value.
    EXPECT_EQ(~0u, Settings().readbackStagingMinBytes);
}

TEST_F(SettingsTest, DebugSettingsCanBeReservedForOneProcess) {
    pvntest::SetChip(kCedar);
    const std::string config = GL_VERSION_KEY "=30\n" MAX_RENDER_BUCKETS "=10\n" DEBUG_PROCESS "=";
    ASSERT_TRUE(Open(config + UlxOsUtils::GetProcessName()));
    EXPECT_EQ(30u, Settings().glVersion);
    // With another process named, the file's glVersion of 30 is passed over and 32 stays, while
    // maxRenderBuckets isn't in the reserved group and still becomes 10.
    ASSERT_TRUE(Open(config + "another"));
    EXPECT_EQ(32u, Settings().glVersion);
    EXPECT_EQ(10u, Settings().maxRenderBuckets);
    EXPECT_TRUE(Settings().allowEarlyZWithLateShader);  // the chip's, and of the debug group
}

TEST_F(SettingsTest, CustomBinsEndAtAWrongOne) {
    pvntest::SetChip(kBirch);
    // An entry is a number, a colon and width*height, each decimal or hexadecimal. The width 97 is
    // no multiple of this chip's binWidthStep of 32, so reading ends there: entries 1 and 2 count,
    // and 4 is lost although 96*64 was fine for entry 1.
    ASSERT_TRUE(Open(CUSTOM_BINS "=1:96*64,0x2:128*0x10,3:97*64,4:96*64"));
    u32 width = 0, height = 0;
    EXPECT_TRUE(device->environment->GetFboCustomBinDimensions(1, &width, &height));
    EXPECT_EQ(96u, width);
    EXPECT_EQ(64u, height);
    EXPECT_TRUE(device->environment->GetFboCustomBinDimensions(2, &width, &height));
    EXPECT_EQ(16u, height);
    EXPECT_FALSE(device->environment->GetFboCustomBinDimensions(3, &width, &height));
    EXPECT_FALSE(device->environment->GetFboCustomBinDimensions(4, &width, &height));

    EXPECT_EQ(device->environment->PokeSetting(u32(UlxSettingKey::customBinDimensions), "1:32*32"),
              UlxStatus::Ok);
    EXPECT_TRUE(device->environment->GetFboCustomBinDimensions(1, &width, &height));
    EXPECT_EQ(32u, width);
    // The poked text replaces the whole list and isn't merged into it, so entry 2 of the file is
    // gone.
    EXPECT_FALSE(device->environment->GetFboCustomBinDimensions(2, &width, &height));
}

TEST_F(SettingsTest, ThePropertyTurnsPreRotationOffUnlessTheFileWantsIt) {
    ASSERT_TRUE(Open());
    EXPECT_TRUE(Settings().preRotation);
    WritePhoneFile(kPropertyFile, "debug.prerotation.disable=1\n");
    ASSERT_TRUE(Open());
    EXPECT_FALSE(Settings().preRotation);
    // The property still says 1 here; an explicit line in the settings file outranks it.
    ASSERT_TRUE(Open(PRE_ROTATION "=1"));
    EXPECT_TRUE(Settings().preRotation);
    // The fixture removes the settings file but doesn't name this one, so the test clears it away
    // itself.
    RemovePhoneFile(kPropertyFile);
}

// Environments come and go; the log file stays.
TEST_F(SettingsTest, TheLogGoesToAFileIfWanted) {
    constexpr char kLog[] = "/data/vendor/gpu/ulx_log.txt";
    ASSERT_TRUE(Open("0x0eeb8f96=1"));
    UlxOsUtils::LogSystem("first");
    // An environment without a device is made and destroyed between two messages. Both must be in
    // the file afterwards, so neither step may close the log or begin it anew.
    delete UlxEnvironment::Create(nullptr);
    UlxOsUtils::LogSystem("second");
    std::string log = ReadPhoneFile(kLog);
    for (const char* line : {"PFP: ", "first\n", "second\n"}) {
        EXPECT_NE(std::string::npos, log.find(line)) << line;
    }
    // Opening without a config takes the setting away, so "third" must leave the file exactly as
    // it was read above.
    ASSERT_TRUE(Open());
    UlxOsUtils::LogSystem("third");
    EXPECT_EQ(log, ReadPhoneFile(kLog));
    RemovePhoneFile(kLog);
}
