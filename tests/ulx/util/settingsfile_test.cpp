/*
 * Checks how a settings file is found, split into lines and turned into typed values. Settings are
 * kept by the hash of their name, so a test either writes a file and lets Load create the object,
 * or creates an object without a file and fills it with CacheSetting. The typed readers then
 * interpret the stored text at each call.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxfile.h"
#include "ulx/util/ulxsettingsfile.h"

constexpr char kConfig[] = "/data/vendor/gpu/ulx_config.txt";
constexpr char kSecondConfig[] = "/data/misc/gpu/ulx_config.txt";

// The settings object belongs to the fixture, which destroys it before its files are removed. Load
// replaces an earlier object, so a test can call it repeatedly.
class SettingsFileTest : public testing::Test {
protected:
    void SetUp() override { TearDown(); }
    void TearDown() override {
        if (settings) settings->Destroy();
        settings = nullptr;
        RemovePhoneFile(kConfig);
        RemovePhoneFile(kSecondConfig);
    }
    void Load(const std::string& text, const char* path = kConfig) {
        if (settings) settings->Destroy();
        // The file must be written first, because Create is what reads it.
        WritePhoneFile(path, text);
        settings = UlxSettingsFile::Create();
    }
    std::string Value(const char* name) {
        const char* text = settings->Find(UlxSettingsFile::CalculateStringHash(name));
        return text ? text : "(none)";
    }

    UlxSettingsFile* settings = nullptr;
};

TEST_F(SettingsFileTest, LinesGiveValuesToNames) {
    // The hash ignores case, so "aBc" and "abc" are the same setting. Its value serves below as a
    // name written in hexadecimal.
    EXPECT_EQ(0x18823u, UlxSettingsFile::CalculateStringHash("aBc"));
    struct Case {
        const char* line;
        const char* value;  // of abc
    };
    // Blanks are dropped even inside names and values, and the last valid line for a name wins. A
    // second "=" ends the value, while a leading one is skipped. A semicolon starts a comment only
    // at the beginning of a line; inside a value it is kept. A line without a value leaves the
    // earlier one standing.
    for (const Case& c : {Case{" a b c \t= 1 2\r", "12"},
                          {"0x18823=7", "7"},
                          {"0X00018823=7", "7"},
                          {"abc=1;old", "1;old"},
                          {"abc=1=2", "1"},
                          {"=abc=1", "1"},
                          {"abc=1\nABC=2", "2"},
                          {"abc=5\nabc", "5"},
                          {"abc=5\nabc=", "5"},
                          {"abc=5\n ; abc=6", "5"},
                          {"0x18823zz=7", "(none)"},
                          {"", "(none)"}}) {
        Load(c.line);
        EXPECT_EQ(c.value, Value("abc")) << c.line;
    }
}

TEST_F(SettingsFileTest, LongLinesAreReadInPieces) {
    // The name, the "=" and 509 characters make 511, which fills one piece. What follows is read
    // as a line of its own, so b becomes a setting without a line break before it.
    Load("a=" + std::string(509, 'x') + "b=" + std::string(87, 'y') + "\nc=1\n");
    EXPECT_EQ(std::string(509, 'x'), Value("a"));
    EXPECT_EQ(std::string(87, 'y'), Value("b"));
    EXPECT_EQ("1", Value("c"));
}

TEST_F(SettingsFileTest, RubbishLeavesTheOtherLinesAlone) {
    // The fixed seed gives the same bytes in each run, so they can't by chance set a or b in one
    // run and not in another.
    std::mt19937 random(3);
    std::string rubbish;
    for (int i = 0; i < 20000; ++i) rubbish += char(random());
    Load("a=1\n" + rubbish + "\nb=2\n");
    EXPECT_EQ("1", Value("a"));
    EXPECT_EQ("2", Value("b"));
}

TEST_F(SettingsFileTest, TheFirstFolderWins) {
    Load("a=second", kSecondConfig);
    EXPECT_EQ("second", Value("a"));
    // The second folder's file still exists here, so this shows the order of the search.
    Load("a=first");
    EXPECT_EQ("first", Value("a"));

    UlxFile* file = settings->GetFileName();
    ASSERT_TRUE(file);
    EXPECT_EQ(PhoneFile(kConfig), file->GetPath());
    EXPECT_EQ(file->GetModificationTime(), settings->GetModificationTime());
    file->Destroy();
}

TEST_F(SettingsFileTest, ValuesAreChangedAndRemoved) {
    settings = UlxSettingsFile::Create();
    EXPECT_EQ(nullptr, settings->GetFileName());
    // A null text removes a setting, which fails if there is none. Longer texts are cut to 511
    // characters.
    EXPECT_EQ(UlxStatus::Failed, settings->CacheSetting(7, nullptr));
    EXPECT_EQ(UlxStatus::Ok, settings->CacheSetting(7, std::string(600, 'x').c_str()));
    EXPECT_EQ(std::string(511, 'x'), settings->Find(7));
    EXPECT_EQ(UlxStatus::Ok, settings->CacheSetting(7, nullptr));
    EXPECT_EQ(nullptr, settings->Find(7));
}

TEST_F(SettingsFileTest, TextsBecomeValues) {
    constexpr u32 kHash = 1, kOld = 99;
    struct Case {
        const char* text;
        u32 number;
        int boolean;  // -1: not one
        float real;
    };
    settings = UlxSettingsFile::Create();
    // The readers differ on the same text: "010" is octal 8 as an integer but 10 as a float. Text
    // that is no number, such as "yes", still reads as 0 with status Ok; the boolean reader alone
    // refuses it, as it does "-2".
    for (const Case& c : {Case{"0x10", 16, 0, 16},
                          {"010", 8, 0, 10},
                          {"1;old", 1, 1, 1},
                          {"-2", u32(-2), -1, -2},
                          {"1.5", 1, 1, 1.5f},
                          {"True", 0, 1, 0},
                          {"yes", 0, -1, 0}}) {
        EXPECT_EQ(settings->CacheSetting(kHash, c.text), UlxStatus::Ok);
        // Starting from 99 shows that a result of 0 was really written.
        u32 number = kOld;
        i32 signedNumber = kOld;
        float real = kOld;
        bool boolean = false;
        EXPECT_EQ(settings->ReadSettingUint(kHash, &number), UlxStatus::Ok);
        EXPECT_EQ(settings->ReadSettingInt(kHash, &signedNumber), UlxStatus::Ok);
        EXPECT_EQ(settings->ReadSettingFloat(kHash, &real), UlxStatus::Ok);
        UlxStatus status = settings->ReadSettingBool(kHash, &boolean);
        EXPECT_EQ(c.number, number) << c.text;
        EXPECT_EQ(i32(c.number), signedNumber) << c.text;
        EXPECT_EQ(c.real, real) << c.text;
        EXPECT_EQ(c.boolean, status == UlxStatus::Ok ? boolean : -1) << c.text;
    }
    char text[4] = "old";
    EXPECT_EQ(UlxStatus::Failed, settings->ReadSettingString(2, text, sizeof(text)));
    EXPECT_EQ(settings->CacheSetting(2, "longer"), UlxStatus::Ok);
    // A short buffer cuts the text to "lon" and the terminator, and the status is still Ok.
    EXPECT_EQ(UlxStatus::Ok, settings->ReadSettingString(2, text, sizeof(text)));
    EXPECT_STREQ("lon", text);
}

TEST_F(SettingsFileTest, EnumerationsTakeNamesNumbersAndHashes) {
    auto hash = UlxSettingsFile::CalculateStringHash;
    const UlxEnumValueMap names[] = {
        {hash("3D"), 0}, {hash("one"), 1}, {hash("two"), 2}, {hash("abc"), 3}, {hash("four"), 4}};
    struct Case {
        const char* text;
        u32 value;  // 99: refused
    };
    settings = UlxSettingsFile::Create();
    // The parts are joined by OR, so "one|four" gives 1 | 4 = 5. A part may be a name, the hash of
    // one, or a number that the table holds; 9 isn't there. One bad or empty part refuses the
    // whole text. "3D" must be found as a name although it begins with a digit.
    for (const Case& c : {Case{"one|four", 5},
                          {"1|2", 3},
                          {"3D", 0},
                          {"3d|two", 2},
                          {"0x18823", 3},
                          {"two|9", 99},
                          {"two|six", 99},
                          {"|one", 99},
                          {"one|", 99},
                          {"one||two", 99},
                          {"", 99}}) {
        EXPECT_EQ(settings->CacheSetting(1, c.text), UlxStatus::Ok);
        // The second reading shows that splitting the text didn't damage the stored copy. A
        // refusal must leave the 99 in place.
        for (int reading = 0; reading < 2; ++reading) {
            u32 value = 99;
            EXPECT_EQ(settings->ReadSettingEnum(1, &value, names) == UlxStatus::Ok, c.value != 99);
            EXPECT_EQ(c.value, value) << c.text;
        }
    }
}
