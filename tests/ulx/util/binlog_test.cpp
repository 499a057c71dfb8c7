/*
 * Writes event logs through UlxBinLog and reads the files back with a parser that knows no record
 * layout beforehand. LogReader learns the fields from the definitions in the file and turns every
 * item into a line of text, which the tests compare with expected lines. Most tests go through
 * Open and end with Written, which closes the log and cuts off the head that all files share. The
 * fixture switches all groups on and resets the global debug state afterwards.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <map>
#include <vector>

#include "tests/harness/phonefiles.h"
#include "ulx/util/ulxbinlog.h"

using Lines = std::vector<std::string>;

// Reads a log as an outsider does, by the definitions in it: one line an item, "define Flush", "enum Flush
// Reason" or "Flush(1)", with the records of an array in the brackets of their owner.
class LogReader {
public:
    // The first byte of the file is its marker. The marker itself begins a definition, marker + 1
    // an enumeration, and marker + 2 ends a record. The sums wrap in a byte: with marker 0xFF the
    // other two are 0x00 and 0x01.
    explicit LogReader(const std::string& path) : bytes(ReadPhoneFile(path)), marker(u8(bytes[0])) {
        while (at < bytes.size() && !broken) {
            u8 next = u8(bytes[at]);
            items.push_back(next == marker || next == u8(marker + 1) ? ReadDefinition() : ReadRecord());
        }
        // Reading stops at an unknown id or a missing end byte, because items carry no length by
        // which the next one could be found.
        EXPECT_FALSE(broken) << at;
    }

    // Must stay declared before marker, which is initialised from its first byte.
    std::string bytes;
    u8 marker;
    Lines items;

private:
    std::string ReadText() {
        std::string text = bytes.c_str() + at;
        at += text.size() + 1;
        return text;
    }
    std::string ReadDefinition() {
        bool isEnum = u8(bytes[at]) != marker;
        u8 id = u8(bytes[at + 1]);
        // An id must be new, not zero and none of the three marker bytes. The subtraction wraps as
        // well: with marker 0xFF the id 0x01 gives 2 and is refused.
        EXPECT_TRUE(id && !definitions.count(id) && u8(id - marker) > 2);
        at += 2;
        Lines& names = definitions[id];
        // The name comes first, then the fields or values. An empty text ends the list and is
        // dropped again.
        do names.push_back(ReadText());
        while (!names.back().empty());
        names.pop_back();
        return (isEnum ? "enum " : "define ") + names[0];
    }
    template <class Number>
    std::string ReadNumber() {
        Number number;
        // Numbers follow texts of any length and may lie unaligned, so they are copied out. The
        // call of at() throws if a number would start past the end of the file.
        std::memcpy(&number, &bytes.at(at), sizeof(number));
        at += sizeof(number);
        return std::to_string(number);
    }
    // Reads an id, the fields in the order of their definition and the end byte. The first letter
    // of a field gives its form: s is text, a an array, i and e are numbers of four bytes and the
    // rest have eight.
    std::string ReadRecord() {
        auto found = definitions.find(u8(bytes.at(at++)));
        if (found == definitions.end()) {
            broken = true;
            return "?";
        }
        const Lines& names = found->second;
        std::string text = names[0] + "(";
        for (std::size_t i = 1; i < names.size(); ++i) {
            if (i > 1) text += ",";
            if (names[i][0] == 's') {
                text += ReadText();
            } else if (names[i][0] == 'a') {
                // An array has no count. It lasts while the next byte is the id of the element
                // type, whose name follows the first two characters of the field. The end byte
                // can't be mistaken for one, as no id equals a marker byte.
                auto isElement = [&] {
                    auto element = definitions.find(u8(bytes.at(at)));
                    return element != definitions.end() && element->second[0] == names[i].substr(2);
                };
                while (isElement()) text += ReadRecord();
            } else {
                text += names[i][0] == 'i' || names[i][0] == 'e' ? ReadNumber<u32>() : ReadNumber<u64>();
            }
        }
        // Joined with |= so that a break found in a nested record is kept.
        broken |= u8(bytes.at(at++)) != u8(marker + 2);
        return text + ")";
    }

    std::size_t at = 0;
    bool broken = false;
    std::map<u8, Lines> definitions;
};

class BinLogTest : public testing::Test {
protected:
    void SetUp() override {
        g_ulxDbgInfo = {};
        g_ulxDbgInfo.binLogGroups = ~0u;
    }
    void TearDown() override {
        g_ulxDbgInfo = {};
        RemovePhoneFile(Path(kContext));
    }
    static std::string Path(u32 context) {
        char path[100];
        std::snprintf(path, sizeof(path), "/data/vendor/gpu/ulx_bin_log_%u_%x.bin", unsigned(getpid()),
                      context);
        return path;
    }
    void Open(u32 stagingSize = 0) {
        // The number is passed as the context pointer and comes back as abc0 in the file name that
        // Path builds.
        ASSERT_EQ(UlxStatus::Ok, log.Open(reinterpret_cast<void*>(kContext), stagingSize));
    }
    // What was written since the head of the file.
    Lines Written() {
        // The file is read after closing, so that records still held in memory are in it. Nothing
        // can be logged after this call unless the log is opened again.
        log.Close();
        Lines items = LogReader(Path(kContext)).items;
        // The minimum keeps a file with too short a head from moving the start past the end; the
        // result is then empty.
        return Lines(items.begin() + std::min<std::size_t>(items.size(), kHeadItems), items.end());
    }

    static constexpr u32 kContext = 0xABC0;
    // The definition of Version, its record and eight enumerations.
    static constexpr u32 kHeadItems = 10;
    UlxBinLog log;
};

TEST_F(BinLogTest, HeadNamesTheVersionAndTheEnumerations) {
    for (u32 context = 1; context < 400; ++context) {  // many markers, with their wraps
        ASSERT_EQ(UlxStatus::Ok, log.Open(reinterpret_cast<void*>(context), 0));
        log.EndFrame(context);
        log.Close();
        LogReader reader(Path(context));
        EXPECT_EQ((Lines{"define Version", "Version(1,3)", "enum Flush Reason", "enum Render Mode",
                         "enum Render Mode Reason", "enum Graphics Memory Type", "enum Khr Debug Source",
                         "enum Khr Debug Type", "enum Bucket End Reason", "enum BltLibEngine",
                         "define EndFrame", "EndFrame(" + std::to_string(context) + ")"}),
                  reader.items);
        RemovePhoneFile(Path(context));
    }
}

TEST_F(BinLogTest, RecordsAreDefinedOnce) {
    Open();
    // Each pair of a region is written in reverse: {2, 3, 4, 5} appears as 3,2,5,4 in the expected
    // Copy line. The memory types appear there as 12 and 26.
    UlxBinLogRegion source = {{nullptr, UlxMemType::GLShader}, 1, {2, 3, 4, 5}, 6};
    UlxBinLogRegion destination = {
        {reinterpret_cast<void*>(77), UlxMemType::GLTexture}, 7, {8, 9, 10, 11}, 0};
    log.Flush(UlxFlushReason::Swap);
    log.Flush(UlxFlushReason::GlFinish);
    log.Copy(source, destination, true, false);
    // Above 32 bits, so a field of four bytes would turn 4294967298 into 2.
    log.DispatchIndirect(0x100000002, 1, 2, 3);
    // Texts are cut to 4095 characters.
    log.DriverFlow("%s", std::string(5000, 'x').c_str());
    EXPECT_EQ((Lines{"define Flush", "Flush(1)", "Flush(11)", "define Copy",
                     "Copy(0,1,12,3,2,5,4,6,77,7,26,9,8,11,10,0,1,0)", "define DispatchIndirect",
                     "DispatchIndirect(4294967298,1,2,3)", "define DriverFlow",
                     "DriverFlow(" + std::string(4095, 'x') + ")"}),
              Written());
}

TEST_F(BinLogTest, GroupsThatAreOffWriteNothing) {
    log.Flush(UlxFlushReason::Swap);  // not open
    Open();
    g_ulxDbgInfo.binLogGroups = ~(kUlxBinLogFrames | kUlxBinLogBuckets);
    log.Flush(UlxFlushReason::Swap);
    // Written would show a definition too, so a group that is off may not even define its records.
    log.BucketProcessingStart({});
    log.BucketBinInfoFinalize({});
    log.BucketFinalize();
    EXPECT_EQ(Lines{}, Written());
}

TEST_F(BinLogTest, AttachmentsAreGatheredUpToEleven) {
    Open();
    // Indices 0 to 10 are kept and the twelfth attachment is dropped.
    for (u32 i = 0; i < 12; ++i) log.FboAttachDetails("color", i, {reinterpret_cast<void*>(5), 6}, nullptr);
    log.FboAttachFinalize("FBOAttachObject");
    // The call before has used up the gathered attachments, so this record has an empty array and
    // ends in a bare comma.
    log.FboAttachFinalize("FBODetatchObject");
    log.BinningConfigResource("depth", 1, reinterpret_cast<void*>(2), 3, 4);
    log.BinningConfigFinalize({nullptr, 0}, 64, 32, 4);
    std::string elements;
    for (u32 i = 0; i < 11; ++i) elements += "FboAttachment(color," + std::to_string(i) + ",5,6,0)";
    EXPECT_EQ(
        (Lines{"define FboAttachment", "define FboAttach", "FboAttach(FBOAttachObject," + elements + ")",
               "FboAttach(FBODetatchObject,)", "define BinConfigResource", "define BinningConfig",
               "BinningConfig(0,0,64,32,4,BinConfigResource(depth,1,2,3,4))"}),
        Written());
}

TEST_F(BinLogTest, BucketHoldsItsSurfacesAndBins) {
    Open();
    const UlxBinLogSurface surfaces[] = {{"color", reinterpret_cast<void*>(1), 2, 3, 4},
                                         {"depth", nullptr, 5, 6, 7}};
    UlxBinLogBucket bucket = {};
    bucket.id = 9;
    bucket.renderMode = UlxRenderMode::Binning;
    bucket.framebuffer = {reinterpret_cast<void*>(8), 7};
    bucket.label = "shadow map";
    // The label is taken by its length and not up to its zero, so "shadow" is what gets logged.
    bucket.labelLength = 6;
    bucket.usesInlineBlit = true;
    bucket.surfaces = surfaces;
    log.BucketProcessingStart(bucket);
    for (u32 i = 0; i < 4; ++i) {
        log.BucketBinInfoFinalize({1, i, 2, {3, 4, 5, 6}, true, false});
        log.Flush(UlxFlushReason::Api);  // goes to the file between the bins
    }
    log.BucketFinalize();
    std::string bins;
    for (u32 i = 0; i < 4; ++i) bins += "BucketBinInfo(1," + std::to_string(i) + ",2,4,3,6,5,1,0)";
    // The bucket is written by BucketFinalize in one piece, after the Flush records that came
    // between its bins, and is therefore the last item.
    Lines written = Written();
    EXPECT_EQ(
        "Bucket(9,0,2,0,0,0,0,0,0,0,0,8,7,shadow,0,0,0,0,0,0,0,0,0,0,0,0,0,0,1,"
        "BucketSurface(color,0,1,2,3,4)BucketSurface(depth,1,0,5,6,7)," +
            bins + ")",
        written.back());
}

// A bin takes 38 bytes and 16 buffers of 256 bytes hold 4096.
TEST_F(BinLogTest, BucketThatDoesNotFitIsReported) {
    Open(1);
    // 90 bins take 3420 bytes and fit, while 110 need 4180 and do not. The third round shows that
    // logging recovers after the overflow.
    for (u32 bins : {90u, 110u, 90u}) {
        log.BucketProcessingStart({});
        for (u32 i = 0; i < bins; ++i) log.BucketBinInfoFinalize({});
        log.BucketFinalize();
    }
    Lines written = Written();
    ASSERT_EQ(7u, written.size());
    EXPECT_EQ(0u, written[3].find("Bucket("));
    EXPECT_EQ("DriverFlow(ERROR: Attempted to log a Bucket Binning Config but ran out of space in buffer)",
              written[5]);
    // The bucket after the failed one must equal the first, so no bins of the overfull bucket may
    // be carried over.
    EXPECT_EQ(written[3], written[6]);
}
