#pragma once

#include <filesystem>

#include "tests/harness/gltest.h"
#include "tests/harness/phonefiles.h"

// An application with a window, and the files that the tools leave behind.
class ToolsTest : public GlTest {
protected:
    static constexpr char kFolder[] = "/data/vendor/gpu/";

    ToolsTest() { setup.window = true; }
    // An earlier run may have been killed.
    void SetUp() override {
        BringFolderBack();
        RemoveFiles();
    }
    void TearDown() override {
        Stop();
        RemoveFiles();
    }

    static std::vector<std::string> FilesNamed(const std::string& begin) {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(PhoneFile(kFolder))) {
            const std::string name = entry.path().filename();
            if (name.starts_with(begin)) names.push_back(name);
        }
        return names;
    }
    // Puts a file in the place of the folder, where then nobody can write, not even the administrator. The
    // driver finds these settings elsewhere.
    static void TakeFolderAway(const std::string& settings) {
        WritePhoneFile(kOtherSettingsFile, settings);
        std::filesystem::rename(Folder(), Aside());
        std::ofstream(Folder()).close();
    }
    static void BringFolderBack() {
        RemovePhoneFile(kOtherSettingsFile);
        if (!std::filesystem::exists(Aside())) return;
        std::filesystem::remove(Folder());
        std::filesystem::rename(Aside(), Folder());
    }
    static void RemoveFiles() {
        for (const std::string& name : FilesNamed("")) RemovePhoneFile(kFolder + name);
    }

    // Uses what the tools look at.
    void ShowScene() {
        const GLuint texture = NewTexture(1, 1, &kGreen);
        NewFramebuffer(NewTexture(8, 8));
        Attach(GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, 8, 8);
        Clear(kBlue);
        EXPECT_EQ(ReadPixel(0, 0), kBlue);
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glBindTexture(GL_TEXTURE_2D, texture);
        Clear(kRed);
        UseFragmentShader("uniform sampler2D s; out vec4 o; void main() { o = texture(s, vec2(0)); }");
        DrawQuad(-1, -1, 0, 1);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        Swap();
        EXPECT_EQ(eglGetError(), EGL_SUCCESS);
        EXPECT_TRUE(PresentedPixelsAre({0, 0, 32, 64}, kGreen, kRed));
    }

private:
    static constexpr char kOtherSettingsFile[] = "/data/misc/gpu/ulx_config.txt";
    static std::filesystem::path Folder() { return PhoneFile("/data/vendor/gpu"); }
    static std::filesystem::path Aside() { return PhoneFile("/data/vendor/aside"); }
};
