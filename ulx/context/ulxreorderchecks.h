#pragma once

class UlxContext;
class UlxLinkedProgram;
struct UlxApiState;

// A draw may be recorded into an earlier render bucket of its framebuffer, and so run before buckets that
// were recorded ahead of it. That is wrong when it reads what those write. Each check looks for such a read,
// and starts a new bucket if it finds one.
namespace UlxReorderChecks {

void TexWriteDisableReorderCheck(UlxContext* context, const UlxLinkedProgram* program);
void ImgWriteDisableReorderCheck(UlxContext* context, const UlxLinkedProgram* program);
void BufferObjectDisableReorderCheck(UlxContext* context, bool isCompute, bool isIndirect);
// Within a bucket, too: feedback is written in the first pass over the draws, and would overtake what the
// later bins read for the earlier draws.
void FeedbackOvertakesReadCheck(UlxContext* context);

}  // namespace UlxReorderChecks

// Whether the stencil test, if it is enabled, can change the stencil buffer.
bool IsStencilUpdatePossible(const UlxApiState& api);
