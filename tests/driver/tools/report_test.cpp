/*
 * Draws small scenes with the driver's event log turned on and checks what the report script
 * prints about the files. LogsOf runs an application from start to end and returns its logs as
 * strings, and LogOf does the same where exactly one is expected. Report writes such strings to
 * files again and runs the script on them. In between, a test can shorten or change them, which is
 * how cut and damaged logs are made.
 */
#include <functional>

#include "tests/driver/tools/toolstest.h"

// The event log, as the script that comes with the driver reads it.

namespace {

class ReportTest : public ToolsTest {
protected:
    ReportTest() { setup.settings = {{"binLogEnabled", 1}}; }

    // The logs of an application that has drawn this and ended, one for each context.
    std::vector<std::string> LogsOf(const std::function<void()>& draw) {
        Start();
        draw();
        glFinish();
        // The application has to end before its logs are read. They are removed afterwards, so
        // that the next call doesn't collect them again.
        Stop();
        std::vector<std::string> logs;
        for (const std::string& name : FilesNamed("ulx_bin_log"))
            logs.push_back(ReadPhoneFile(kFolder + name));
        RemoveFiles();
        return logs;
    }
    std::string LogOf(const std::function<void()>& draw) {
        const std::vector<std::string> logs = LogsOf(draw);
        EXPECT_EQ(logs.size(), 1u);
        return logs.empty() ? "" : logs[0];
    }
    // What the script prints for logs with these contents.
    static std::string Report(const std::vector<std::string>& logs, const std::string& option = "") {
        // A script that hangs is stopped after 60 seconds and then fails the check of the exit
        // status.
        std::string command = "timeout 60 '" ULX_REPORT_SCRIPT "' " + option;
        for (const std::string& log : logs) {
            // The file is named after the index of the log, which the tests look for in the
            // messages.
            const std::string name = kFolder + std::to_string(&log - &logs[0]);
            WritePhoneFile(name, log);
            command += " '" + PhoneFile(name) + "'";
        }
        std::string text;
        FILE* output = popen((command + " 2>&1").c_str(), "r");
        // An int keeps the end of the output apart from a byte of 255.
        for (int c; (c = std::fgetc(output)) != EOF;) text += char(c);
        // The script must end with success even for logs that are cut off or damaged.
        EXPECT_EQ(pclose(output), 0) << text;
        return text;
    }
};

TEST_F(ReportTest, ItTellsWhyAPassWasRenderedDirectly) {
    const std::string report = Report({
        LogOf([&] { DrawRect(Whole(), kRed, 0, Stages::Geometry); }),
        LogOf([&] { DrawRect(Whole(), kRed, 0, Stages::Tessellation); }),
        LogOf([&] {
            BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            DrawRect(Whole(), kRed);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
        }),
        LogOf([&] { Clear(kRed); }),
        // A query alone doesn't keep a texture from bins.
        LogOf([&] {
            NewFramebuffer(NewTexture(32, 32));
            BeginNewQuery(GL_ANY_SAMPLES_PASSED);
            // With both a query and a geometry shader, the report has to name the shader. The size
            // of 32 x 32 tells this pass from the first one.
            DrawRect(Whole(), kRed, 0, Stages::Geometry);
            glEndQuery(GL_ANY_SAMPLES_PASSED);
        }),
    });
    for (const char* pass :
         {"64 x 64 Direct (geometry shader)", "64 x 64 Direct (tessellation)",
          "64 x 64 Direct (samples query)", "64 x 64 Direct (No Draws)", "32 x 32 Direct (geometry shader)"})
        EXPECT_NE(report.find(std::string("1 of ") + pass), std::string::npos) << report;
}

TEST_F(ReportTest, ItPrintsAllRecordsOnRequest) {
    setup.settings["forceDirectRendering"] = 1;
    const std::string log = LogOf([&] {
        DrawRect(Whole(), kRed);
        // The second target has another size, so the forced 64 x 64 pass is still counted once.
        NewFramebuffer(NewTexture(32, 32));
        Clear(kRed);
    });
    for (const char* text : {"BucketEnd: BucketId 0, ", "Bucket End Reason ",
                             "\n  BucketSurface: ", "1 of 64 x 64 Direct (forced by a setting)"})
        EXPECT_NE(Report({log}, "--records").find(text), std::string::npos) << Report({log}, "--records");
}

// Beside another context they go ahead of the draws, which read the texture's old contents.
TEST_F(ReportTest, ItCountsTheSubmissionsOfUploads) {
    unsigned submissions = 0;
    const std::string report = Report(LogsOf([&] {
        // The second context is never made current. That it exists is enough, but it may add a
        // log, hence LogsOf.
        NewContext(context);
        UseFragmentShader("uniform sampler2D s; out vec4 o; void main() { o = texture(s, vec2(0)); }");
        // Drops what was counted so far, so that the number covers the texture and the loop only.
        pvntest::TakeTraffic();
        NewTexture(64, 64);
        for (int i = 0; i < 4; ++i) {
            DrawQuad();
            // Only half of the width is replaced, so the old contents can't be given up as a
            // whole.
            glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 32, 64, GL_RGBA, GL_UNSIGNED_BYTE,
                            std::vector<Rgba>(64 * 64).data());
        }
        submissions = pvntest::TakeTraffic().submissions;
    }));
    EXPECT_GE(submissions, 4u);
    EXPECT_NE(report.find(std::to_string(submissions) + " of BltDependency"), std::string::npos) << report;
}

TEST_F(ReportTest, TheLogOfAKilledApplicationMayEndAnywhere) {
    const std::string whole = LogOf([&] { ShowScene(); });
    std::vector<std::string> logs = {whole};
    // Cuts from an empty file to one that lacks its last byte. The log has to be longer than 1000
    // bytes, or that entry would be whole.
    for (size_t size : {size_t(0), size_t(1), size_t(30), size_t(1000), whole.size() - 1})
        logs.push_back(whole.substr(0, size));
    const std::string report = Report(logs);
    for (size_t i = 0; i < logs.size(); ++i) {
        const std::string message = PhoneFile(kFolder) + std::to_string(i) + " is cut off";
        EXPECT_EQ(report.find(message) != std::string::npos, i != 0) << report;
    }
}

TEST_F(ReportTest, ADamagedLogGetsAMessage) {
    const std::string whole = LogOf([&] { ShowScene(); });
    std::vector<std::string> logs = {whole};
    // The step keeps this to 200 copies at most: 10000 bytes give a step of 51 and 197 copies.
    for (size_t at = 0; at < whole.size(); at += whole.size() / 200 + 1) {
        logs.push_back(whole);
        logs.back()[at] ^= 0x55;
    }
    const std::string report = Report(logs);
    // One message is enough, since a changed byte can still make a valid record.
    EXPECT_NE(report.find(" is damaged"), std::string::npos) << report;
    // File 0 is the unchanged log. The slash keeps names such as 10 from matching.
    EXPECT_EQ(report.find("/0 is damaged"), std::string::npos) << report;
}

}  // namespace
