#pragma once

#include "include/gles.h"
#include "ulx/util/ulxtypes.h"

class UlxContext;
class UlxGlObject;
class UlxQueryObject;
struct UlxSubResource;

// The answers of the GL queries that read objects rather than the state of the context.
namespace UlxObjectQueries {

// 0 for null.
GLuint GetGlObjectName(const UlxGlObject* object);

// For glGetQueryObject*; 0 without a query. It submits the query's commands, and
// for the result waits until the GPU has passed them.
enum class QueryAnswer { Result, Availability };
u64 GetQueryObject(UlxContext* context, UlxQueryObject* query, QueryAnswer answer);

// Whether the parameter is one of every level, or one of a buffer texture's range.
bool IsLevelParameter(GLenum parameter);
constexpr bool IsTextureBufferParameter(GLenum parameter) {
    return parameter == GL_TEXTURE_BUFFER_DATA_STORE_BINDING || parameter == GL_TEXTURE_BUFFER_OFFSET ||
           parameter == GL_TEXTURE_BUFFER_SIZE;
}
// The parameter of texture levels that means the same as one of renderbuffers or attachments.
GLenum LevelParameterOf(GLenum parameter);
// A parameter of a level: of an image, of the texture bound to a target, and of a renderbuffer without
// storage. 0 for what is missing or unknown.
u32 GetSubResourceInfo(const UlxSubResource* image, GLenum parameter);
u64 GetTexLevelParameter(const UlxContext* context, GLenum target, u32 level, GLenum parameter);
u32 GetRenderbufferDefault(GLenum parameter);

// The samples that glSampleCoverage lets through, for the draw framebuffer: four bits for each pixel of a
// 2 x 2 quad, so that fractions of a sample are dithered.
u32 SampleCoverageMask(const UlxContext* context, float value, bool invert);

}  // namespace UlxObjectQueries
