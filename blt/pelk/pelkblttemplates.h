#pragma once

#include "blt/bltpregenerated.h"
#include "blt/bltrequests.h"

class Pm4Writer;

// A template of the Pelk device. The nine kinds differ in which registers they write, and in the blits they
// can serve; each Set operation patches those of its registers that the template has.
class PelkPregeneratedBlt final : public BltPregeneratedBase {
public:
    enum class Kind : u32 {
        ResolveSysmemClearBlt,
        ResolveGmemClearBlt,
        SysmemClear2DBlt,
        ResolveSysmemDepthClearBlt,
        ResolveSysmemStencilClearBlt,
        ResolveGmemDepthClearBlt,
        ResolveColorStoreBlt,
        ResolveClearOnStoreBlt,
        ResolveColorLoadBlt,
        Count,
    };

    // Both return null when memory is short.
    static PelkPregeneratedBlt* Create(BltSysMem* sysMem, const BltHwInfo& hw, Kind kind);
    PelkPregeneratedBlt* Duplicate() const { return new (sysMem) PelkPregeneratedBlt(*this); }

    // Clears have no second surface.
    void SetBufferInfo(const BltSurface& first, const BltSurface* second);
    void SetDimensions(const BltSurface& first, const BltSurface* second);
    void SetGpuAddr(const BltSurface& first, const BltSurface* second);
    // In rows of the memory. False, with nothing changed, when the engine can't take it.
    bool SetRect(const UlxRect& rect);
    void SetClearColor(const UlxColor& color, _ZEBPIXELFORMAT format);
    void SetClearValue(_ZEBPIXELFORMAT format, const BltPregeneratedArgs& args);

    u32 BltSizeOfCmdBuf() const override { return size; }
    u32* BltWriteToCmdBuf(const BltPregeneratedArgs& args, u32* cursor) override;

private:
    PelkPregeneratedBlt(BltSysMem* sysMem, const BltHwInfo& hw, Kind kind);
    PelkPregeneratedBlt(const PelkPregeneratedBlt&) = default;

    void Init(Pm4Writer& out) const;
    // Null when the template doesn't write the register.
    u32* WordOf(u32 reg);
    template <class... Values>
    void Patch(u32 reg, const Values&... values);

    const BltHwInfo& hw;
    const Kind kind;
    u32 size = 0;
    u32 words[35] = {};
};

// The device's shared templates. For a blit that the engine can do, each operation patches the one that fits,
// if any does, and puts it or a copy into the request.
class PelkBltTemplates {
public:
    PelkBltTemplates() = default;
    PelkBltTemplates(const PelkBltTemplates&) = delete;
    ~PelkBltTemplates();
    // False when memory is short.
    bool Init(BltSysMem* sysMem, const BltHwInfo& hw);

    void PelkGetPregeneratedColorFillBlt(BltExecColorFill& fill, BltLibEngine engine);
    void PelkGetPregeneratedDepthFillBlt(BltExecDepthFill& fill);
    void PelkGetPregeneratedLoadBlt(BltExecLoad& load);
    void PelkGetPregeneratedStoreBlt(BltExecStore& store);

private:
    using Kind = PelkPregeneratedBlt::Kind;
    void HandOut(Kind kind, const BltSurface& first, const BltSurface* second, const UlxRect* rect,
                 BltTemplateRequest* request);

    const BltHwInfo* hw = nullptr;
    PelkPregeneratedBlt* shared[u32(Kind::Count)] = {};
};
