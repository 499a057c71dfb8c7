#pragma once

class UlxContext;
struct UlxApiState;

// A draw may be recorded into an earlier render bucket of its framebuffer, and so run before buckets that
// were recorded ahead of it. That is wrong when it reads what those write, or writes what they use. Each
// check looks for such a use, and starts a new bucket if it finds one.
namespace UlxReorderChecks {

// Behind the validation of textures, which may write to them.
void DisableReorderCheck(UlxContext* context, bool isCompute, bool isIndirect);
// Within a bucket, too: feedback is written in the first pass over the draws, and would overtake what the
// later bins read for the earlier draws.
void FeedbackOvertakesReadCheck(UlxContext* context);

}  // namespace UlxReorderChecks

// Whether the stencil test, if it is enabled, can change the stencil buffer.
bool IsStencilUpdatePossible(const UlxApiState& api);
