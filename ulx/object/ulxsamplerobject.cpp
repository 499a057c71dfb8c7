/*
 * Reads and writes sampler parameters by their GL names through a table of member pointers, so
 * that GetState and SetState share one lookup. The border colour has several components and a
 * type, so it stays out of the table and both methods treat it apart. SetState compares before it
 * stores, and tells the caller what the change comes to; `dirty` is raised only by a real change.
 */
#include "ulx/object/ulxsamplerobject.h"

#include <algorithm>

#include "ulx/context/ulxcontext.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/util/ulxmem.h"

namespace {

using Change = UlxSamplerObject::Change;

// A parameter other than the border colour; it has one of the two members.
struct Parameter {
    GLenum name;
    GLenum UlxSamplerState::* enumeration;
    float UlxSamplerState::* number;
    Change change;
};

// A new parameter needs a row here and a case in UlxInfoOfTexParam, without which its value isn't
// converted.
constexpr Parameter kParameters[] = {
    {GL_TEXTURE_MIN_FILTER, &UlxSamplerState::minFilter, nullptr, Change::Completeness},
    {GL_TEXTURE_MAG_FILTER, &UlxSamplerState::magFilter, nullptr, Change::Completeness},
    {GL_TEXTURE_WRAP_S, &UlxSamplerState::wrapS, nullptr, Change::Sampling},
    {GL_TEXTURE_WRAP_T, &UlxSamplerState::wrapT, nullptr, Change::Sampling},
    {GL_TEXTURE_WRAP_R, &UlxSamplerState::wrapR, nullptr, Change::Sampling},
    {GL_TEXTURE_COMPARE_MODE, &UlxSamplerState::compareMode, nullptr, Change::Completeness},
    {GL_TEXTURE_COMPARE_FUNC, &UlxSamplerState::compareFunction, nullptr, Change::Completeness},
    {GL_TEXTURE_SRGB_DECODE_EXT, &UlxSamplerState::srgbDecode, nullptr, Change::Sampling},
    {GL_TEXTURE_MIN_LOD, nullptr, &UlxSamplerState::minLod, Change::Completeness},
    {GL_TEXTURE_MAX_LOD, nullptr, &UlxSamplerState::maxLod, Change::Completeness},
    {GL_TEXTURE_MAX_ANISOTROPY_EXT, nullptr, &UlxSamplerState::maxAnisotropy, Change::Sampling},
};

const Parameter* Find(GLenum name) {
    const Parameter* found = std::ranges::find(kParameters, name, &Parameter::name);
    return found != std::end(kParameters) ? found : nullptr;
}

}  // namespace

void UlxSamplerState::GetState(GLenum name, UlxTexParamsValue* value) const {
    if (name == GL_TEXTURE_BORDER_COLOR) *value = borderColor;
    const Parameter* parameter = Find(name);
    // Only the first component is written; the others and the type stay as the caller had them.
    if (parameter && parameter->enumeration) value->u[0] = this->*parameter->enumeration;
    if (parameter && parameter->number) value->f[0] = this->*parameter->number;
}

UlxStatus UlxSamplerObject::Create(UlxContext* context, UlxSamplerObject** sampler) {
    *sampler = nullptr;
    UlxSamplerObject* made = context->device->hwFactory->HwCreateSamplerObject();
    if (!made) return UlxStatus::OutOfMemory;
    return UlxFinishCreate(made->HwInit(), made, sampler, context);
}

void UlxSamplerObject::Destroy(UlxContext*) {
    delete this;
}

Change UlxSamplerObject::SetState(GLenum name, const UlxTexParamsValue& value) {
    const Parameter* parameter = Find(name);
    if (name == GL_TEXTURE_BORDER_COLOR) {
        // The type counts as well as the bits: 1 as an unsigned integer and the float with the
        // same bits are different colours.
        if (value.type == borderColor.type && std::ranges::equal(value.u, borderColor.u)) return Change::None;
        borderColor = value;
    } else if (parameter && parameter->enumeration && this->*parameter->enumeration != value.u[0]) {
        this->*parameter->enumeration = value.u[0];
    } else if (parameter && parameter->number && this->*parameter->number != value.f[0]) {
        // A NaN differs from itself, so setting it again is a change each time.
        this->*parameter->number = value.f[0];
    } else {
        // Reached by unknown names and by values that are already set; `dirty` keeps what it was.
        return Change::None;
    }
    dirty = true;
    // The border colour has no row, so here a null parameter can only mean that one.
    return parameter ? parameter->change : Change::Sampling;
}
