/*
 * Writes framebuffer attachments to files and provokes GPU faults, both as the settings ask.
 * DumpDraw and DumpFbo check their range, then share DumpAttachments, which walks the attached
 * points and has each caller's lambda write the beginning of the file name. The hang test is in
 * two halves: IsDuntTestDue decides whether a count has its turn, and RunDuntTest acts without
 * asking again, so a caller needs the first before the second.
 */
#include "ulx/context/ulxdebugaids.h"

#include <cstring>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/resource/ulxresourcedumps.h"
#include "ulx/util/ulxdebug.h"
#include "ulx/util/ulxosutils.h"

namespace UlxDebugAids {
namespace {

constexpr u32 kDuntAllocationBytes = 0x10000;

constexpr u32 kNameSize = 128;

// `name(text, kind, point)` writes the beginning of the file names of an attachment.
template <class Name>
void DumpAttachments(UlxContext* context, const UlxFramebufferObject& framebuffer, const Name& name) {
    // Only attached points are visited. Whatever is neither colour nor depth is taken for stencil,
    // so a new kind of point would need its own name here.
    for (u32 point : UlxAttachmentPoints(framebuffer.attached)) {
        const UlxFramebufferAttachment& attachment = framebuffer.attachments[point];
        const char* kind = point < kUlxColorAttachments ? "Color"
                           : point == kUlxDepthPoint    ? "Depth"
                                                        : "Stencil";
        char text[kNameSize];
        name(text, kind, point);
        UlxResourceDumps::Dump(context, attachment.resource,
                               {.namePrefix = text,
                                .range = attachment.Range(),
                                .fromWindow = framebuffer.IsDefault(),
                                .stencil = point == kUlxStencilPoint});
    }
}

// The memory is never freed: the test is about what the kernel does with it at the end of the process.
bool AllocateForDunt(UlxContext* context) {
    const UlxGfxMemCreateData data = {
        .context = context, .size = kDuntAllocationBytes, .alignment = kDuntAllocationBytes};
    UlxGfxMem* memory = nullptr;
    return UlxGfxMem::Create(data, &memory) == UlxStatus::Ok;
}

}  // namespace

bool IsInRange(u32 number, u32 first, u32 count) {
    // Subtracting avoids the overflow that first + count could have, and the comparison before it
    // keeps the difference from wrapping. With first 10 and count 5, 14 gives 4 and is in; 15
    // gives 5 and is out.
    return number >= first && (count == 0 || number - first < count);
}

void DumpDraw(UlxContext* context, u32 drawNumber) {
    if (!IsInRange(drawNumber, context->settings->drawDumpStart, context->settings->drawDumpCount)) return;
    DumpAttachments(context, *context->api.drawFramebuffer, [&](char* text, const char* kind, u32) {
        UlxOsUtils::Snprintf(text, kNameSize, "UlxDrawDump%s_%d_%p_%d_", kind,
                             int(UlxOsUtils::GetProcessID()), context, int(drawNumber));
    });
}

void DumpFbo(UlxContext* context, const UlxFramebufferObject* framebuffer) {
    const u32 frame = context->submit.frame;
    if (!IsInRange(frame, context->settings->fboDumpStartFrame, context->settings->fboDumpFrameCount)) return;
    // Counted only for frames in range, and once for all attachments, so that the files of one
    // dump share a number and a second dump in the same frame has other names.
    const u32 dump = ++context->submit.framebufferDumps;
    DumpAttachments(context, *framebuffer, [&](char* text, const char* kind, u32 point) {
        const int length = UlxOsUtils::Snprintf(text, kNameSize, "UlxFboDump%s_%d_%p_%d_%d_%d_", kind,
                                                int(UlxOsUtils::GetProcessID()), context,
                                                int(framebuffer->Name()), int(frame), int(dump));
        // Appended where the first part ended, to tell several colour attachments apart; depth and
        // stencil have one point each and need no number.
        if (point < kUlxColorAttachments)
            UlxOsUtils::Snprintf(text + length, kNameSize - length, "%d_", int(point));
    });
}

bool IsDuntTestDue(const UlxContext* context, u32 count, u32 interval) {
    const UlxSettings& settings = *context->settings;
    // The last count of each interval is due: with 4 these are 3, 7 and 11. An interval of 0 is
    // ruled out before the division, and a test number of 0 or below switches the test off.
    return i32(settings.duntTestNumber) > 0 && interval != 0 && count % interval == interval - 1 &&
           std::strcmp(UlxOsUtils::GetProcessName(), settings.duntTestProcessName) == 0;
}

void RunDuntTest(UlxContext* context) {
    using enum UlxDuntGpuHangTestNumber;
    const auto test = UlxDuntGpuHangTestNumber(context->settings->duntTestNumber);
    const bool logged = UlxDebugOn(kUlxDebugInternal);
    // Any number other than these two hangs the GPU, including those without a name in the enum.
    if (test != Allocate && test != MessageOnly) {
        context->HwInsertDuntBadIB();
        // Only the messages depend on the debug flag; the fault is inserted either way.
        if (logged) UlxDbgOutputMsg("DUNT:Inserting Bad IB Test Number - %d", int(test));
    } else if (test == MessageOnly || AllocateForDunt(context)) {
        // MessageOnly gets here without allocating, because the condition stops at its first half,
        // and logs the same text.
        if (logged) UlxDbgOutputMsg("DUNT: Test %d. Allocate Success", int(test));
    } else {
        constexpr const char* kFailure = "DUNT: Test %d. Fail to Allocate";
        if (logged) UlxDbgOutputMsg(kFailure, int(test));
        // The application's debug output hears of the failure even when internal logging is off.
        UlxProcessKHRPrint(&context->khrDebug, UlxKhrDebugSource::Api, UlxKhrDebugType::Other, kFailure,
                           int(test));
    }
}

}  // namespace UlxDebugAids
