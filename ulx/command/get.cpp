/*
 * Answers the queries for state, strings and errors. The state getters are thin: each hands its
 * name and pointer to GetApiState with a UlxGetType that matches the pointer's element type, and
 * the indexed ones add the index. Strings come straight from the device, the settings or the
 * context's version traits. These functions record no errors of their own for a bad name or index.
 */
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxstatequery.h"
#include "ulx/device/ulxdevice.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxframebuffer.h"
#include "ulx/stream/ulxcmdmgr.h"
#include "ulx/util/ulxosutils.h"

// The getters of state, strings and errors.

using UlxStateQuery::GetApiState;

void UlxContext::GlGetBooleanv(GLenum name, GLboolean* values) {
    GetApiState(this, name, values, UlxGetType::Boolean);
}

void UlxContext::GlGetFloatv(GLenum name, GLfloat* values) {
    GetApiState(this, name, values, UlxGetType::Float);
}

void UlxContext::GlGetIntegerv(GLenum name, GLint* values) {
    GetApiState(this, name, values, UlxGetType::Integer);
}

void UlxContext::GlGetInteger64v(GLenum name, GLint64* values) {
    GetApiState(this, name, values, UlxGetType::Integer64);
}

void UlxContext::GlGetFixedvAMD(GLenum name, GLfixed* values) {
    GetApiState(this, name, values, UlxGetType::Fixed);
}

void UlxContext::GlGetUnsignedBytevEXT(GLenum name, GLubyte* values) {
    GetApiState(this, name, values, UlxGetType::UnsignedByte);
}

void UlxContext::GlGetBooleani_v(GLenum name, GLuint index, GLboolean* values) {
    GetApiState(this, name, values, UlxGetType::Boolean, index);
}

void UlxContext::GlGetIntegeri_v(GLenum name, GLuint index, GLint* values) {
    GetApiState(this, name, values, UlxGetType::Integer, index);
}

void UlxContext::GlGetInteger64i_v(GLenum name, GLuint index, GLint64* values) {
    GetApiState(this, name, values, UlxGetType::Integer64, index);
}

void UlxContext::GlGetUnsignedBytei_vEXT(GLenum name, GLuint index, GLubyte* values) {
    GetApiState(this, name, values, UlxGetType::UnsignedByte, index);
}

// The attachments are brought up to date first, so that the location is asked of the framebuffer
// as it is now.
void UlxContext::GlGetMultisamplefv(GLenum, GLuint index, GLfloat* position) {
    api.drawFramebuffer->UpdateAttachmentResources();
    api.drawFramebuffer->GetSampleLocation(index, position);
}

const GLubyte* UlxContext::GlGetString(GLenum name) {
    // Stays null, and is returned as null, for a name that none of the tests below matches.
    const char* text = nullptr;
    if (name == GL_VENDOR) text = "Tovan";
    if (name == GL_RENDERER) text = device->rendererName;
    if (name == GL_VERSION) text = UlxVersionText(traits.version.major, traits.version.minor);
    if (name == GL_EXTENSIONS) text = settings->glExtensions.text;
    if (name == GL_SHADING_LANGUAGE_VERSION) {
        // Only minor version 2 gives 3.20; any other, 1 for instance, gives 3.10.
        text = traits.version.minor == 2 ? "OpenGL ES GLSL ES 3.20" : "OpenGL ES GLSL ES 3.10";
    }
    return reinterpret_cast<const GLubyte*>(text);
}

const GLubyte* UlxContext::GlGetStringi(GLenum, GLuint index) {
    const auto& extensions = settings->glExtensions;
    // With a count of 3, index 2 gives the last name and index 3 gives null instead of a read past
    // the array.
    return reinterpret_cast<const GLubyte*>(index < extensions.count ? extensions.names[index] : nullptr);
}

GLenum UlxContext::GlGetError() {
    // Must come before the read, so that the error returned is the one that stands after EndLoss.
    cmdMgr->EndLoss();
    return GetError();
}

GLenum UlxContext::GlGetGraphicsResetStatus() {
    // Remains the answer when the context wasn't made to be lost on a reset, as the query is then
    // skipped.
    GLenum resetStatus = GL_NO_ERROR;
    // A kernel that gives no answer has seen no reset.
    if (traits.loseContextOnReset) (void)GetGraphicsResetStatus(&resetStatus);
    return resetStatus;
}
