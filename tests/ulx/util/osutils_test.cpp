/*
 * Exercises the operating system helpers of UlxOsUtils and the path handling of UlxFile through
 * their visible effects: return values, files in the phone's folders and lines in the Android log.
 * The tests of UlxOsUtils share one fixture, because the helpers read the global g_ulxDbgInfo and
 * a property file and write to a log file, which would carry over from one test to the next. The
 * tests of UlxFile work on path strings and need no such cleaning, so they stand outside the
 * fixture.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstring>

#include "androidlog.h"
#include "cutils.h"
#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxosutils.h"

// The state is reset before a test as well as after it, so files left by a run that broke off
// can't change the result. Clearing g_ulxDbgInfo also drops its redirectFile pointer without
// closing it, so a test that opens that file has to close it.
class OsUtilsTest : public testing::Test {
protected:
    void SetUp() override { TearDown(); }
    void TearDown() override {
        g_ulxDbgInfo = {};
        RemovePhoneFile(kAndroidLogFile);
        RemovePhoneFile(kPropertyFile);
    }
    static std::string Log() { return ReadPhoneFile(kAndroidLogFile); }
};

TEST_F(OsUtilsTest, CpuListsAreCounted) {
    struct Online {
        const char* list;
        u32 count, mask;
    };
    // The mask has a bit for each counted CPU below 32: "0-3,8-11" sets 0x00F and 0xF00, together
    // 0xF0F. CPU 40 in "0,40" is counted but has no bit. A range that runs backwards or ends too
    // high shrinks to its first number, so "5-2" gives bit 5, which is 0x20, and "3-40" gives bit
    // 3, which is 8.
    for (const Online& c : {Online{"0-7\n", 8, 0xFF},
                            {"0-3,8-11", 8, 0xF0F},
                            {"0,2", 2, 5},
                            {"0-3,6", 5, 0x4F},
                            {"5-2", 1, 0x20},
                            {"0,40", 2, 1},
                            {"3-40", 1, 8},
                            {"\n", 0, 0}}) {
        // The odd start value shows that the mask is written even for an empty list, where it has
        // to become 0.
        u32 mask = 0xDEAD;
        EXPECT_EQ(c.count, UlxOsUtils::CpuCountOnline(c.list, &mask)) << c.list;
        EXPECT_EQ(c.mask, mask) << c.list;
    }
    struct Present {
        const char* list;
        u32 count;
        const char* message;
    };
    // The count is end minus start plus one, so "4-7" gives 4. Ten cores are still accepted, while
    // the 16 of "0-15" fall back to 1 with a message. A lone "0" is a valid single core, but a
    // lone "3" has its end read as 0 and so counts as a backwards range.
    for (const Present& c : {Present{"4-7", 4, ""},
                             {"0-9", 10, ""},
                             {"0", 1, ""},
                             {"0-15", 1, "numCores detected greater than 10 returning default of 1"},
                             {"5-2", 1, "invalid start (5) and end (2) values, returning default of 1"},
                             {"3", 1, "invalid start (3) and end (0) values, returning default of 1"}}) {
        // Messages add up in the log, so it is emptied to compare the text of one case alone.
        RemovePhoneFile(kAndroidLogFile);
        EXPECT_EQ(c.count, UlxOsUtils::CpuCountPresent(c.list)) << c.list;
        EXPECT_EQ(c.message[0] ? "4 Kestrix: " + std::string(c.message) + "\n" : "", Log());
    }
    u32 mask;
    // A container may hide the list.
    bool listed = access("/sys/devices/system/cpu/online", R_OK) == 0;
    // A count of 0 stands for a list that can't be read.
    EXPECT_EQ(listed, UlxOsUtils::CpuGetOnlineCount(&mask) != 0);
}

TEST_F(OsUtilsTest, MessagesAreCutAtTheirBuffers) {
    char text[10];
    // Ten bytes hold nine characters and the terminator. A cut text returns -1, where the standard
    // snprintf would return the full length of 20. The nine digits below just fit and return 9.
    EXPECT_EQ(-1, UlxOsUtils::Snprintf(text, sizeof(text), "%s", "12345678901234567890"));
    EXPECT_STREQ("123456789", text);
    EXPECT_EQ(9, UlxOsUtils::Snprintf(text, sizeof(text), "%d", 123456789));

    // Of the 1000 characters 511 arrive, and the line break is still added after the cut.
    UlxDbgOutputMsg("%s", std::string(1000, 'x').c_str());
    EXPECT_EQ("4 Kestrix: " + std::string(511, 'x') + "\n", Log());
}

TEST_F(OsUtilsTest, RedirectedLogGoesToItsFile) {
    g_ulxDbgInfo.redirectLog = 1;
    // Redirection is switched on but has no file yet, so this message goes to the Android log.
    UlxOsUtils::LogSystem("before");
    g_ulxDbgInfo.redirectFile = UlxOsUtils::OpenDataFile("w", "ulx_log.txt");
    // The percent sign sits in an argument. If the finished text were used as a format again, its
    // %d would be replaced.
    UlxOsUtils::LogSystem("%s", "100%d");
    std::fclose(g_ulxDbgInfo.redirectFile);
    EXPECT_EQ("100%d\n", ReadPhoneFile("/data/vendor/gpu/ulx_log.txt"));
    RemovePhoneFile("/data/vendor/gpu/ulx_log.txt");
    // Opening /dev/full works, but writing to it fails for lack of space. The message must then
    // turn up in the Android log instead of getting lost.
    g_ulxDbgInfo.redirectFile = std::fopen("/dev/full", "w");
    UlxOsUtils::LogSystem("full");
    std::fclose(g_ulxDbgInfo.redirectFile);
    EXPECT_EQ("4 Kestrix: before\n4 Kestrix: full\n", Log());
}

TEST_F(OsUtilsTest, FileNamesOfOthersStayInTheDataFolder) {
    // Slashes in the given name become underscores while the dots stay, so "../../name" can't
    // climb out of the folder. The flag decides whether a line break follows the text, and the
    // second call appends to the file of the first. Process and thread number are part of the
    // name, so the test has to build it in the thread that logged.
    UlxOsUtils::LogToFileThreaded("../../name", "one", true);
    UlxOsUtils::LogToFileThreaded("../../name", "two", false);
    std::string name = "/data/vendor/gpu/.._.._name_" + std::to_string(getpid()) + "_" +
                       std::to_string(UlxOsUtils::GetThreadID()) + ".log";
    EXPECT_EQ("one\ntwo", ReadPhoneFile(name));
    RemovePhoneFile(name);
}

// The name that comes next is taken by a link, as somebody might do who wants a file overwritten.
TEST_F(OsUtilsTest, TemporaryFilesAreNew) {
    char path[512];
    FILE* file = UlxOsUtils::GetTempFile(path, sizeof(path));
    ASSERT_TRUE(file);
    std::fclose(file);
    std::remove(path);
    unsigned number;
    // The file name is a hexadecimal number, and the test relies on the next call trying the
    // number after it.
    ASSERT_EQ(1, std::sscanf(std::strrchr(path, '/'), "/%x.tmp", &number));
    auto numbered = [](unsigned n) {
        char name[64];
        std::snprintf(name, sizeof(name), "/data/vendor/gpu/%x.tmp", n);
        return std::string(name);
    };
    WritePhoneFile("/data/victim", "precious");
    // Opening this name for writing in the ordinary way would follow the link and empty the
    // victim.
    ASSERT_EQ(0, symlink(PhoneFile("/data/victim").c_str(), PhoneFile(numbered(number + 1)).c_str()));

    file = UlxOsUtils::GetTempFile(path, sizeof(path));
    ASSERT_TRUE(file);
    // The link counts as a taken name, so number + 1 is skipped and number + 2 is used.
    EXPECT_EQ(PhoneFile(numbered(number + 2)), path);
    std::fputs("text", file);
    // The stream is open for both writing and reading, and C requires a repositioning between the
    // two.
    std::rewind(file);
    EXPECT_EQ('t', std::fgetc(file));
    struct stat status;
    EXPECT_EQ(0, fstat(fileno(file), &status));
    EXPECT_EQ(0600u, status.st_mode & 0777);
    std::fclose(file);
    EXPECT_EQ("precious", ReadPhoneFile("/data/victim"));

    // Four bytes can't hold the path. The file is opened all the same and the path comes back
    // empty, so the test removes it by its expected number, number + 3.
    file = UlxOsUtils::GetTempFile(path, 4);
    ASSERT_TRUE(file);
    std::fclose(file);
    EXPECT_STREQ("", path);
    for (unsigned n = 1; n <= 3; ++n) RemovePhoneFile(numbered(number + n));
    RemovePhoneFile("/data/victim");
}

TEST_F(OsUtilsTest, DamagedStreamsGiveNoData) {
    std::string text(10000, 'a');
    char packed[1000], unpacked[10000];
    // Both lengths work in two directions: they go in as the room of the buffer and come back as
    // the bytes produced.
    u32 packedLength = sizeof(packed), length = sizeof(unpacked);
    ASSERT_LT(0u, UlxOsUtils::Compress(packed, &packedLength, text.data(), u32(text.size())));
    ASSERT_EQ(text.size(), UlxOsUtils::Uncompress(unpacked, &length, packed, packedLength));
    EXPECT_EQ(text, std::string(unpacked, length));

    u32 tooShort = 4;
    EXPECT_EQ(0u, UlxOsUtils::Compress(unpacked, &tooShort, text.data(), u32(text.size())));
    EXPECT_EQ(0u, tooShort);
    // The length still holds 10000 from the good run, so there is room enough and the changed bit
    // alone makes the call fail.
    packed[packedLength - 1] ^= 1;  // the checksum
    EXPECT_EQ(0u, UlxOsUtils::Uncompress(unpacked, &length, packed, packedLength));
    EXPECT_EQ(0u, length);
}

TEST_F(OsUtilsTest, PropertiesChooseTheProfiler) {
    std::string module(512, 0);
    ASSERT_TRUE(UlxOsUtils::GetModuleName(module.data(), u32(module.size())));
    // The rest of the buffer is zeros, so the last slash found belongs to the module's path.
    // Adding one keeps that slash in the folder.
    std::string ownFolder = module.substr(0, module.rfind('/') + 1);
    const std::string on = "debug.egl.profiler=1\n";
    struct Case {
        std::string properties, path;
    };
    // Without the switch there is no library. With it alone, the library is looked for beside the
    // module. The debug path is passed over in favour of the persistent one in the third case and
    // is used in the fourth, where ro.debuggable is 1. A bare file name gets "egl/" in front.
    for (const Case& c :
         {Case{"", "(none)"},
          {on, ownFolder + "libozmitools_ulx.so"},
          {on + "persist.sys.tvn.profiler.lib32=/x/y.so\ndebug.egl.profiler.lib32=/z.so", "/x/y.so"},
          {on + "ro.debuggable=1\ndebug.egl.profiler.lib32=/z.so", "/z.so"},
          {on + "persist.sys.tvn.profiler.lib32=libozmitools_ulx.so", "egl/libozmitools_ulx.so"}}) {
        WritePhoneFile(kPropertyFile, c.properties);
        UlxFile* file = UlxOsUtils::GetProfilerShimLibrary();
        EXPECT_EQ(c.path, file ? file->GetPath() : "(none)") << c.properties;
        if (file) file->Destroy();
    }
    EXPECT_TRUE(UlxOsUtils::PreRotationEnabled());
    WritePhoneFile(kPropertyFile, "debug.prerotation.disable=1");
    EXPECT_FALSE(UlxOsUtils::PreRotationEnabled());
}

TEST_F(OsUtilsTest, MissingLibraryIsReportedToItsGroup) {
    EXPECT_EQ(nullptr, UlxOsUtils::LibMap("/no/such.so"));
    // The failure is silent until the process group is set in debugGroups.
    EXPECT_EQ("", Log());
    g_ulxDbgInfo.debugGroups = kUlxDebugProcess;
    EXPECT_EQ(nullptr, UlxOsUtils::LibMap("/no/such.so"));
    EXPECT_NE(std::string::npos, Log().find("on '/no/such.so'"));
    EXPECT_EQ(nullptr, UlxOsUtils::LibGetaddr(nullptr, "x"));
}

TEST_F(OsUtilsTest, OnlyWholePagesAreProtected) {
    u32 page = UlxOsUtils::PageSize();
    // The second argument is the alignment: 24 is no power of two, and 0 is refused too.
    EXPECT_EQ(nullptr, UlxOsUtils::MallocAligned(page, 24));
    EXPECT_EQ(nullptr, UlxOsUtils::MallocAligned(page, 0));
    char* memory = static_cast<char*>(UlxOsUtils::MallocAligned(page, page));
    ASSERT_TRUE(memory);
    // The start must lie on a page boundary and the size must be a whole number of pages; the two
    // calls break one rule each.
    EXPECT_EQ(UlxStatus::Failed, UlxOsUtils::MemoryProtect(memory + 1, page, 0));
    EXPECT_EQ(UlxStatus::Failed, UlxOsUtils::MemoryProtect(memory, page - 1, 0));
    memory[0] = 1;
    EXPECT_EQ(UlxStatus::Ok, UlxOsUtils::MemoryProtect(memory, page, 1));
    EXPECT_EQ(1, memory[0]);
    // The protection is changed again before the free, because the allocator may write into memory
    // it gets back.
    EXPECT_EQ(UlxStatus::Ok, UlxOsUtils::MemoryProtect(memory, page, 3));
    UlxOsUtils::FreeAligned(memory);
}

using OsUtilsDeathTest = OsUtilsTest;
TEST_F(OsUtilsDeathTest, ProcessEndsByTheSignalOfItsStatus) {
    // EXPECT_EXIT runs its statement in a child process, which also sees this setting. The log is
    // a file, so the parent can read what the child wrote. Status 0 ends by SIGTERM without a
    // message, status 3 by SIGKILL with one.
    g_ulxDbgInfo.debugGroups = kUlxDebugProcess;
    EXPECT_EXIT(UlxOsUtils::ProcessExit(0, 1, "Test"), testing::KilledBySignal(SIGTERM), "");
    EXPECT_EQ("", Log());
    EXPECT_EXIT(UlxOsUtils::ProcessExit(3, 12, "Test"), testing::KilledBySignal(SIGKILL), "");
    EXPECT_NE(std::string::npos, Log().find("from function Test and line 12 with status 3"));
}

TEST(File, JoinsAndSplitsPaths) {
    UlxFile file;
    struct Join {
        const char *path, *component, *result;
    };
    // Exactly one slash ends up between the parts, whichever side brings it, and an empty path
    // gets none, so "b" stays relative.
    for (const Join& c :
         {Join{"/a/", "b", "/a/b"}, {"/a", "/b", "/a/b"}, {"/a", "b", "/a/b"}, {"", "b", "b"}}) {
        EXPECT_EQ(file.SetPath(c.path), UlxStatus::Ok);
        EXPECT_EQ(UlxStatus::Ok, file.AppendPath(c.component));
        EXPECT_STREQ(c.result, file.GetPath());
    }
    for (const Join& c :
         {Join{"name", "txt", "name.txt"}, {"name", ".txt", "name.txt"}, {"name.", "txt", "name.txt"}}) {
        EXPECT_EQ(file.SetPath(c.path), UlxStatus::Ok);
        EXPECT_EQ(UlxStatus::Ok, file.AppendExtension(c.component));
        EXPECT_STREQ(c.result, file.GetPath());
    }
    EXPECT_EQ(file.SetPath("/a/"), UlxStatus::Ok);
    // A path that ends in a slash has no file name to extend.
    EXPECT_EQ(UlxStatus::InvalidValue, file.AppendExtension("txt"));

    UlxFile::SplitPathData parts;
    // The cuts are at the last slash and the last dot, so "file.tar.gz" keeps "file.tar" as its
    // base name. Without a slash the directory is ".".
    EXPECT_EQ(file.SetPath("/data/x/file.tar.gz"), UlxStatus::Ok);
    EXPECT_EQ(UlxStatus::Ok, file.SplitPath(&parts));
    EXPECT_STREQ("/data/x", parts.directory);
    EXPECT_STREQ("file.tar", parts.baseName);
    EXPECT_STREQ("gz", parts.extension);
    EXPECT_EQ(file.SetPath("plain"), UlxStatus::Ok);
    EXPECT_EQ(UlxStatus::Ok, file.SplitPath(&parts));
    EXPECT_STREQ(".", parts.directory);
    EXPECT_STREQ("", parts.extension);
    // 300 characters are fine for a path but too many for one part of SplitPathData.
    EXPECT_EQ(file.SetPath(std::string(300, 'x').c_str()), UlxStatus::Ok);
    EXPECT_EQ(UlxStatus::Failed, file.SplitPath(&parts));
}

TEST(File, CleanupTakesOutParents) {
    struct Case {
        const char *path, *result;
    };
    // A ".." takes out the name before it: "/a/b/../../c" loses b, then a, and leaves "/c". Where
    // no name is left to take out, as in "/../a", or where "." or another ".." stands before it,
    // it stays. Names that merely contain two dots, such as "b..c", are untouched.
    for (const Case& c : {Case{"/a/b/../c", "/a/c"},
                          {"/a/b/../../c", "/c"},
                          {"/a/b/..", "/a/"},
                          {"a/b/../../c", "c"},
                          {"/../a", "/../a"},
                          {"./../x", "./../x"},
                          {"./a/../x", "./x"},
                          {"/a/../../b", "/../b"},
                          {"../../a/../b", "../../b"},
                          {"/a//../b..c/..d", "/b..c/..d"}}) {
        UlxFile file;
        EXPECT_EQ(file.SetPath(c.path), UlxStatus::Ok);
        file.Cleanup();
        EXPECT_STREQ(c.result, file.GetPath()) << c.path;
    }
}

TEST(File, TooLongPathsAreRefused) {
    UlxFile file;
    // 1023 characters are the longest path. A failed append keeps the old path, whereas a failed
    // SetPath leaves an empty one.
    std::string longest(1023, 'x');
    EXPECT_EQ(UlxStatus::Ok, file.SetPath(longest.c_str()));
    EXPECT_EQ(UlxStatus::Failed, file.AppendPath("y"));
    EXPECT_EQ(UlxStatus::Failed, file.AppendExtension("y"));
    EXPECT_EQ(longest, file.GetPath());
    EXPECT_EQ(UlxStatus::Failed, file.SetPath((longest + "x").c_str()));
    EXPECT_STREQ("", file.GetPath());
    EXPECT_FALSE(file.Exists());
    EXPECT_EQ(0, file.GetModificationTime());
}

TEST(File, RelativePathsCountFromTheDriver) {
    UlxFile* module = UlxFile::CreateCurrentModule();
    ASSERT_TRUE(module);
    EXPECT_TRUE(module->Exists());
    UlxFile::SplitPathData parts;
    EXPECT_EQ(module->SplitPath(&parts), UlxStatus::Ok);
    UlxFile file;
    for (const char* path : {"../lib/x.so", "./x.so"}) {
        // The flag puts the module's folder in front of paths that begin with "./" or "../", and
        // the dots are kept, not resolved. "...x" begins with neither, so it stays as it is even
        // with the flag.
        EXPECT_EQ(UlxStatus::Ok, file.SetPath(path, true));
        EXPECT_EQ(parts.directory + std::string("/") + path, file.GetPath());
        EXPECT_EQ(file.SetPath(path), UlxStatus::Ok);
        EXPECT_STREQ(path, file.GetPath());
    }
    EXPECT_EQ(file.SetPath("...x", true), UlxStatus::Ok);
    EXPECT_STREQ("...x", file.GetPath());
    module->Destroy();
}
