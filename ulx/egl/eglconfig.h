#pragma once

#include <span>

#include "ulx/egl/eglobject.h"
#include "ulx/format/ulxpixelformat.h"

class EglNativeConfig;
class EglSelectionConfig;

constexpr u32 kEglConfigCount = 68;

// The formats of a surface's buffers. Every attribute follows from them, but for those that only the platform
// knows, which the native config answers. A config doesn't change once it is initialised.
class EglConfig : public EglAttributesIf {
public:
    // The id of the config of contexts that were created without one. It has no formats and suits any
    // surface.
    static constexpr u32 kDummyId = 0;

    EglConfig() = default;
    ~EglConfig() override { Clear(); }

    // False when the settings or the platform rule the config out.
    bool Init(EglSession& session, u32 configId);
    // In place of Init, for the config with kDummyId.
    void CreateDummyConfig(EglSession& owner);
    void Clear();

    bool ObjGetAttribute(EGLint attribute, EGLint* value) override;
    // 0 for what the config doesn't answer.
    EGLint Get(EGLint attribute);

    bool IsCompatible(const EglConfig& other) const {
        return this == &other || id == kDummyId || other.id == kDummyId;
    }
    bool IsMultisampled() const { return samples != 0; }
    bool HasSeparateStencil() const { return stencilFormat && stencilFormat != depthFormat; }

    u32 id = kDummyId;
    _ZEBPIXELFORMAT colorFormat = ZEB_PIXELFORMAT_NONE;
    _ZEBPIXELFORMAT depthFormat = ZEB_PIXELFORMAT_NONE;
    _ZEBPIXELFORMAT stencilFormat = ZEB_PIXELFORMAT_NONE;
    u32 samples = 0;
    EGLint surfaceTypes = 0;
    EglNativeConfig* nativeConfig = nullptr;

private:
    bool IsSupported() const;
    bool CreateNativeConfig();
    bool IsNonConformant() const;
    bool GetColorAttribute(EGLint attribute, EGLint* value) const;

    EglSession* session = nullptr;
};

// The configs of a display, in the order of the last eglChooseConfig that asked for some.
class EglConfigList {
public:
    // After a failure the list is empty.
    bool Build(EglSession& session);
    void Clear();
    void Sort(const EglSelectionConfig& selection);

    std::span<EglConfig* const> Configs() const { return {order, count}; }

private:
    EglConfig configs[kEglConfigCount];  // by id, from 1
    EglConfig* order[kEglConfigCount] = {};
    u32 count = 0;
};
