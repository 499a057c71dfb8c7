#pragma once

#include "ulx/egl/eglconfig.h"

// The criteria of one eglChooseConfig: which configs match, and in which order they are returned. Attributes
// that the driver doesn't know go to a native config of the sub-driver, which also has the last word on a
// match.
class EglSelectionConfig : public EglAttributesIf {
public:
    // The back end of eglChooseConfig. With an array it also sorts the display's configs.
    static bool Choose(EglSession& session, const EGLint* attributes, EGLConfig* configs, EGLint size,
                       EGLint* count);

    EglSelectionConfig() = default;
    ~EglSelectionConfig() override;
    bool Init(EglSession& session, const EGLint* attributes);

    bool ObjSetAttribute(EGLint attribute, EGLint value) override;
    bool Select(EglConfig& config) const;
    bool SortsBefore(EglConfig& a, EglConfig& b) const;

    static constexpr u32 kCriteria = 34;

private:
    EGLint Wanted(EGLint attribute) const;
    EGLint WantedColorBits(EglConfig& config) const;

    EGLint wanted[kCriteria] = {};  // for each row of the table of criteria
    EglNativeConfig* nativeSelection = nullptr;
    bool largerColorFirst = true;
};
