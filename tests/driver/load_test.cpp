#include <dlfcn.h>
#include <elf.h>
#include <gtest/gtest.h>

#include <link.h>
#include <malloc.h>
#include <unistd.h>
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "include/eglulxif.h"
#include "include/gles.h"
#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxtypes.h"

// The driver as a library: what it exports, and how it is loaded and unloaded.

namespace {

const std::string kDriver = PhoneFile("/vendor/lib/egl/libULXGLESv2_kestrix.so");

std::set<std::string> ExportedNames() {
    std::ifstream file(kDriver, std::ios::binary);
    std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
    auto* header = reinterpret_cast<const ElfW(Ehdr)*>(bytes.data());
    auto* sections = reinterpret_cast<const ElfW(Shdr)*>(&bytes[header->e_shoff]);
    std::set<std::string> names;
    for (const ElfW(Shdr)* section = sections; section < sections + header->e_shnum; ++section) {
        if (section->sh_type != SHT_DYNSYM) continue;
        const char* texts = &bytes[sections[section->sh_link].sh_offset];
        auto* symbols = reinterpret_cast<const ElfW(Sym)*>(&bytes[section->sh_offset]);
        for (u32 i = 0; i < section->sh_size / sizeof(ElfW(Sym)); ++i) {
            bool global = ELF32_ST_BIND(symbols[i].st_info) != STB_LOCAL;
            if (global && symbols[i].st_shndx != SHN_UNDEF) names.insert(texts + symbols[i].st_name);
        }
    }
    return names;
}

TEST(Load, ExportsTheInterfaceAndNothingElse) {
    std::set<std::string> expected = {
        "InitUlx",
        "InitUlxProfile",
        "PelkInit",
        "glGetPrivateInfoTOVN",
        "gl_has_valid_context",
        "gl_acquire_context",
        "gl_release_context",
        "gl_create_from_buffer",
        "gl_create_from_texture",
        "gl_create_from_renderbuffer",
        "gl_delete_buffer_ref",
        "gl_delete_texture_ref",
        "gl_delete_renderbuffer_ref",
        "_ZN18EglSubDriverHelper10CacheFlushEPv",
        "_ZN18EglSubDriverHelper15CacheInvalidateEPv",
        "_ZN18EglSubDriverHelper18UnpackClientBufferEPvP23EglUnpackedClientBuffer",
        "_ZN18EglSubDriverHelper21DestroyExternalObjectEPvS0_",
        "_ZN18EglSubDriverHelper6CpuMapEPv13UlxAccessTypePK7UlxRectPS0_",
        "_ZN18EglSubDriverHelper8CpuUnmapEPv",
#define GL_COMMAND(result, name, entrySlot, parameters, arguments) "gl" #name,
#define GL_ENTRY_ALIAS GL_COMMAND
#include "ulx/glcommands.def"
    };
    EXPECT_LE(489u + 12, expected.size());  // those that applications may know; more can come
    EXPECT_EQ(expected, ExportedNames());
}

class LoadTest : public testing::Test {
protected:
    void* driver = dlopen(kDriver.c_str(), RTLD_NOW);

    template <class Function>
    Function* Get(const char* name) {
        return reinterpret_cast<Function*>(dlsym(driver, name));
    }
};

TEST_F(LoadTest, TableIsFilledForItsVersionOnly) {
    auto init = Get<decltype(InitUlx)>("InitUlx");
    EXPECT_EQ(0, init(nullptr));
    for (u32 version : {kEglUlxIfVersion - 1, kEglUlxIfVersion + 1, kEglUlxIfVersion}) {
        std::array<uintptr_t, kEglUlxIfVersion / sizeof(u32)> words;
        words.fill(77);
        words[0] = version;
        bool match = version == kEglUlxIfVersion;
        EXPECT_EQ(match, init(reinterpret_cast<EGLULXIF_FUNCS*>(words.data())));
        EXPECT_EQ(match ? version : 0, words[0]);
        EXPECT_EQ(match ? 0 : words.size() - 1, u32(std::count(words.begin(), words.end(), 77u)));
    }
}

TEST_F(LoadTest, CallsThatNeedNoContextStandWithoutOne) {
    auto privateInfo = Get<decltype(glGetPrivateInfoTOVN)>("glGetPrivateInfoTOVN");
    for (GLint feature : {0, 1, 2}) EXPECT_EQ(feature == 1, privateInfo(feature));

    EXPECT_EQ(0, Get<decltype(gl_has_valid_context)>("gl_has_valid_context")(nullptr));
    EXPECT_EQ(nullptr, Get<decltype(gl_acquire_context)>("gl_acquire_context")(nullptr));
    Get<decltype(gl_release_context)>("gl_release_context")(nullptr, nullptr);
}

// In a process of their own, where nothing else has the driver loaded.
class LoadDeathTest : public LoadTest {
protected:
    LoadDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(LoadDeathTest, CanBeUnloadedWhileThreadsLiveThatUsedIt) {
    auto reload = [this] {
        for (int i = 0; i < 3; ++i) {
            std::atomic<bool> used = false;
            std::atomic<bool> unloaded = false;
            std::thread thread([&] {
                if (Get<decltype(glGetError)>("glGetError")() != GL_NO_ERROR) std::abort();
                used = true;
                while (!unloaded) std::this_thread::yield();
            });
            while (!used) std::this_thread::yield();
            dlclose(driver);
            if (dlopen(kDriver.c_str(), RTLD_NOW | RTLD_NOLOAD)) std::abort();
            unloaded = true;
            thread.join();
            driver = dlopen(kDriver.c_str(), RTLD_NOW);
        }
        std::exit(0);
    };
    EXPECT_EXIT(reload(), testing::ExitedWithCode(0), "");
}

TEST_F(LoadDeathTest, UnloadingCompletesACaptureAndFreesIt) {
    auto reload = [this] {
        WritePhoneFile("/data/vendor/gpu/ulx_config.txt", "0xb38950e3=1\n");  // captureEnabled
        const std::string path =
            PhoneFile("/data/vendor/gpu/test_driver_pid" + std::to_string(getpid()) + ".jorm");
        std::size_t used[16];  // the heap's own caches fill in the first rounds
        for (std::size_t& bytes : used) {
            EGLULXIF_FUNCS egl = {.version = kEglUlxIfVersion};
            Get<decltype(InitUlx)>("InitUlx")(&egl);
            if (!Get<decltype(InitUlxProfile)>("InitUlxProfile")(&egl)) std::exit(1);
            egl.eglGetError();
            dlclose(driver);
            bytes = mallinfo2().uordblks;
            driver = dlopen(kDriver.c_str(), RTLD_NOW);
        }
        u64 header[4] = {};
        std::ifstream(path).read(reinterpret_cast<char*>(header), sizeof header);
        if (header[3] != std::filesystem::file_size(path)) std::exit(2);
        std::filesystem::remove(path);
        std::exit(used[15] > used[11] + 4096 ? 3 : 0);
    };
    EXPECT_EXIT(reload(), testing::ExitedWithCode(0), "");
    RemovePhoneFile("/data/vendor/gpu/ulx_config.txt");
}

TEST_F(LoadDeathTest, ServesOtherThreadsWhileTheProcessEnds) {
    auto end = [this] {
        auto genTextures = Get<decltype(glGenTextures)>("glGenTextures");
        std::atomic<int> running = 0;
        for (int i = 0; i < 3; ++i) {
            std::thread([&, genTextures] {
                ++running;
                for (GLuint name = 1; name;) genTextures(1, &name);
            }).detach();
        }
        while (running < 3) std::this_thread::yield();
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

}  // namespace
