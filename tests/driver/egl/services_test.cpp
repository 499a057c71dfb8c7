#include <cstring>

#include "eglfront.h"
#include "tests/harness/gltest.h"
#include "ulx/format/ulxpixelformat.h"

// What the driver does for the platform's sub-driver, which lays its buffers out by these answers.

namespace {

class ServiceTest : public GlTest {
protected:
    const EGLULXIF_FUNCS& egl = *EglFrontDriver();
};

struct Range {
    unsigned first, last = first;
};
using Ranges = std::vector<Range>;
constexpr unsigned kZtf1 = ZEB_PIXELFORMAT_ZTF1;

// `answer` gives the listed values for their formats, and `other` for all the rest.
template <class Answer>
void ExpectAnswers(const char* what, Answer answer, unsigned other,
                   const std::map<unsigned, Ranges>& listed) {
    std::map<unsigned, unsigned> expected = {{kZtf1, other}};
    for (unsigned format = 0; format < 670; ++format) expected[format] = other;
    for (const auto& [value, ranges] : listed) {
        for (Range range : ranges) {
            for (unsigned format = range.first; format <= range.last; ++format) expected[format] = value;
        }
    }
    for (auto [format, value] : expected) {
        EXPECT_EQ(unsigned(answer(EGLPIXELFORMAT(format))), value) << what << " of " << format;
    }
}

TEST_F(ServiceTest, PixelFormatsAreDescribed) {
    // clang-format off
    ExpectAnswers("YUV", egl.EglPixelFormatIsYUV, 0,
                  {{1, {{100, 114}, {504, 506}, {614, 620}, {625}, {647}, {654, 664}, {kZtf1}}}});
    ExpectAnswers("10 bits", egl.EglPixelFormatIs10BitYUV, 0, {{1, {{654, 656}, {663, 664}}}});
    ExpectAnswers("alpha", egl.EglPixelFormatHasAlpha, 0,
                  {{1, {{1, 4}, {9, 14}, {23, 25}, {27, 32}, {65}, {86, 87}, {89, 91}, {115}, {518, 519}, {531, 536}, {538},
                        {541, 543}, {546, 547}, {557}, {562}, {567}, {611, 612}, {621, 622}, {648, 653}}}});
    ExpectAnswers("packed", egl.EglPixelFormatIsSubSampledPacked, 0, {{1, {{68}, {107}, {614}, {617, 618}, {654, 656}}}});
    ExpectAnswers("planes", egl.EglPixelFormatNumPlanes, 1,
                  {{2, {{103, 106}, {110}, {504, 506}, {619}, {647}, {654}, {660}, {kZtf1}}}, {3, {{615, 616}}}});

    const auto ofPlane1 = [](auto answer) { return [=](EGLPIXELFORMAT format) { return answer(format, 1); }; };
    ExpectAnswers("bytes", ofPlane1(egl.EglPixelFormatPlaneBpp), 0,
                  {{8, {{654}}}, {4, {{104, 105}}}, {2, {{103}, {106}, {110}, {504, 506}, {619}, {647}, {660}}},
                   {1, {{20}, {551}, {615, 616}}}});
    ExpectAnswers("width shift", ofPlane1(egl.EglPixelFormatPlaneNWidthShift), 0,
                  {{2, {{110}}}, {1, {{103, 105}, {504, 506}, {615, 616}, {619}, {647}, {654}, {660}}}});
    ExpectAnswers("height shift", ofPlane1(egl.EglPixelFormatPlaneNHeightShift), 0,
                  {{1, {{103, 105}, {506}, {615, 616}, {619}, {647}, {654}, {660}}}});

    const auto block = [&](EGLPIXELFORMAT format) {
        unsigned width = 0, height = 0;
        egl.EglPixelFormatGetBlockSize(format, &width, &height);
        return width * 100 + height;
    };
    ExpectAnswers("block", block, 101,
                  {{404, {{70, 84}, {94, 99}, {133, 135}, {568}, {582}, {596, 609}, {628, 629}, {638, 639}}},
                   {504, {{137, 139}, {569}, {583}, {630}, {640}}},
                   {505, {{141, 143}, {570}, {584}, {631, 632}, {641, 642}}},
                   {605, {{145, 147}, {571}, {585}, {633}, {643}}},
                   {606, {{149, 151}, {572}, {586}, {634, 635}, {644, 645}}},
                   {805, {{153, 155}, {573}, {587}}}, {806, {{157, 159}, {574}, {588}}},
                   {808, {{161, 163}, {575}, {589}}}, {1005, {{165, 167}, {576}, {590}}},
                   {1006, {{169, 171}, {577}, {591}}}, {1008, {{173, 175}, {578}, {592}}},
                   {1010, {{177, 179}, {579}, {593}}}, {1210, {{181, 183}, {580}, {594}}},
                   {1212, {{185, 187}, {581}, {595}}}, {303, {{626}, {636}}}, {403, {{627}, {637}}},
                   {301, {{654, 656}}}});
    // clang-format on
}

TEST_F(ServiceTest, MemoryIsAllocatedReadAndFreedWithOrWithoutAContext) {
    for (EGLContext current : {context, EGL_NO_CONTEXT}) {
        MakeCurrent(current);
        EglMemoryDesc memory = {};
        ASSERT_EQ(egl.AllocateMemory(20, 10, EGLPIXELFORMAT(ZEB_PIXELFORMAT_R8G8B8A8_UNORM), {}, &memory),
                  EGL_SUCCESS);
        ASSERT_GE(memory.size, 20u * 10 * 4);
        std::memcpy(reinterpret_cast<char*>(memory.hostptr) + 8, &kYellow, 4);
        Rgba read = {};
        EXPECT_EQ(egl.ReadMemory(&memory, &read, 8, 4), EGL_SUCCESS);
        EXPECT_EQ(read, kYellow);
        EXPECT_EQ(egl.RpcBlit(20, 10, 80, ZEB_PIXELFORMAT_R8G8B8A8_UNORM, &memory),
                  EGL_BAD_ACCESS);  // not supported
        egl.FreeMemory(&memory);
        EXPECT_EQ(egl.ReadMemory(&memory, &read, 8, 4), EGL_BAD_PARAMETER);
    }
}

}  // namespace
