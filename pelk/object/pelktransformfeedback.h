#pragma once

#include "ulx/object/ulxtransformfeedback.h"

// This generation adds nothing: the state of a draw takes the buffers from the object.
class PelkTransformFeedbackObject final : public UlxTransformFeedbackObject {};
