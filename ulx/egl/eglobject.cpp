/*
 * Feeds EGL attribute lists to the virtual setters of the objects and holds the value checks that
 * several kinds of objects share. A refusal raises an EGL error and comes back as false. The
 * constructor and destructor at the end tie a user object to its session.
 */
#include "ulx/egl/eglobject.h"

#include "ulx/egl/eglsession.h"

// Pairs ahead of a refused one stay applied, so a caller that gets false should drop the object,
// as EglPbufferSurface::Create does.
bool EglAttributesIf::SetAttributeList(const EGLint* list) {
    for (; list && list[0] != EGL_NONE; list += 2) {
        if (!ObjSetAttribute(list[0], list[1])) return false;
    }
    return true;
}

bool EglAttributesIf::SetAttributeList64(const EGLAttribKHR* list) {
    for (; list && list[0] != EGL_NONE; list += 2) {
        if (!ObjSetAttribute64(EGLint(list[0]), list[1])) return false;
    }
    return true;
}

bool EglAttributesIf::ErrorUnknownAttribute(EGLint attribute) {
    return ULX_EGL_ERROR(EGL_BAD_ATTRIBUTE, "Unknown attribute: %d", attribute);
}

bool EglAttributesIf::SetProtectedContent(EGLint value, bool* isProtected) {
    ULX_EGL_REFUSE_IF(value != EGL_FALSE && value != EGL_TRUE, EGL_BAD_PARAMETER,
                      "Bad EGL_PROTECTED_CONTENT_EXT value: 0x%x", value);
    *isProtected = value;
    return true;
}

bool EglAttributesIf::CheckLockUsageHint(EGLint value) {
    ULX_EGL_REFUSE_IF(!(value & (EGL_READ_SURFACE_BIT_KHR | EGL_WRITE_SURFACE_BIT_KHR)), EGL_BAD_ATTRIBUTE,
                      "Bad EGL_LOCK_USAGE_HINT_KHR value %d", value);
    return true;
}

bool EglAttributesIf::GetWidenedAttribute(EGLint attribute, EGLAttribKHR* value) {
    EGLint narrow = EGLint(*value);  // some attributes leave the value as it is
    if (!ObjGetAttribute(attribute, &narrow)) return false;
    *value = narrow;
    return true;
}

// 0xFFFFFFFF still fits and keeps its 32 bits, which read as -1 in an EGLint; 0x100000000 is
// refused and leaves *value untouched.
bool EglAttributesIf::NarrowPointer(const void* pointer, EGLint* value) {
    const u64 address = reinterpret_cast<uintptr_t>(pointer);
    ULX_EGL_REFUSE_IF(address > UINT32_MAX, EGL_BAD_ACCESS, "The address needs the 64-bit form of the query");
    *value = EGLint(address);
    return true;
}

EglUserObject::EglUserObject(EglSession& session) : session(&session) {
    session.AddRef();
}

// Destructors of derived classes have run by now, so they can still use the session.
EglUserObject::~EglUserObject() {
    session->Release();
}
