/*
 * Carries out the GL query calls: it makes the query behind a name when the name is first used,
 * begins and ends it, and reads its result. The context's activeQueries holds the current query of
 * a type; BeginQuery sets it and GlEndQuery clears it, and both mark the graphics state dirty
 * where draws depend on it. Timestamps take another path, through QueryCounter, which only issues
 * an end. The code keeps itself consistent without the argument checks, so bad targets are ignored
 * here.
 */
#include <algorithm>
#include <limits>

#include "ulx/context/ulxactivequeries.h"
#include "ulx/context/ulxcontext.h"
#include "ulx/context/ulxobjectqueries.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/object/ulxnamespace.h"
#include "ulx/tiling/ulxbuckets.h"

// Query objects. Their names belong to one context.

namespace {

// A name gets its query at the first use, of the type that it is used for.
UlxStatus GetOrCreateQuery(UlxContext* context, GLuint name, UlxQueryType type, UlxQueryObject** query) {
    *query = context->queries->Lookup<UlxQueryObject>(name);
    // An existing query is returned whatever its type is, as type only counts when a new one is
    // made. Callers that need a certain type must look at query->type themselves.
    if (*query) return UlxStatus::Ok;
    UlxQueryObject* made = nullptr;
    // If this fails, *query stays null from the lookup.
    ULX_TRY(UlxQueryObject::Create({.context = context, .type = type}, &made));
    return UlxFinishCreate(context->queries->Initialize(name, made, true), made, query, context);
}

// How draws are recorded depends on these queries.
void NoteCurrentQueryChanged(UlxContext* context, UlxQueryType type) {
    // Called after SetCurrent, on begin as well as on end. The other types leave the recorded
    // state as it is.
    if (type == UlxQueryType::AnySamplesPassed || type == UlxQueryType::AnySamplesPassedConservative ||
        type == UlxQueryType::PrimitivesGenerated) {
        context->api.gfxDirtyBits |= UlxGfxDirty::kQueries;
    }
}

UlxStatus BeginQuery(UlxContext* context, UlxQueryType type, GLuint name) {
    UlxQueryObject* query = nullptr;
    ULX_TRY(GetOrCreateQuery(context, name, type, &query));
    // Issued before the query becomes current, so a begin that fails leaves no current query that
    // GlEndQuery would later try to end.
    ULX_TRY(query->IssueBegin());
    context->activeQueries->SetCurrent(type, query);
    NoteCurrentQueryChanged(context, type);
    return UlxStatus::Ok;
}

UlxStatus QueryCounter(UlxContext* context, GLuint name) {
    UlxQueryObject* query = nullptr;
    ULX_TRY(GetOrCreateQuery(context, name, UlxQueryType::Timestamp, &query));
    // The name may already belong to a query that is begun and ended. Such a query is left alone
    // and no error is raised.
    if (query->type != UlxQueryType::Timestamp) return UlxStatus::Ok;
    // Nothing here clears this again, since GlEndQuery returns early for timestamps. The query
    // stays current until another timestamp takes its place.
    context->activeQueries->SetCurrent(UlxQueryType::Timestamp, query);
    // An earlier time that nobody has read is given up, so that the new one is taken behind all recorded
    // work.
    query->state = UlxQueryObject::State::Idle;
    // In an earlier bucket the time would be taken before the later ones have run.
    context->buckets->DisableReorderForCurrentRendering(UlxBucketEndReason::Unknown);
    // A timestamp is a single point in time, so there is an end without a begin.
    return query->IssueEnd();
}

// A result that doesn't fit becomes the largest value.
template <class T>
void GetQueryObject(UlxContext* context, GLuint name, GLenum parameter, T* value) {
    using Answer = UlxObjectQueries::QueryAnswer;
    // Any parameter other than GL_QUERY_RESULT_AVAILABLE is taken as a request for the result.
    const u64 answer = UlxObjectQueries::GetQueryObject(
        context, context->queries->Lookup<UlxQueryObject>(name),
        parameter == GL_QUERY_RESULT_AVAILABLE ? Answer::Availability : Answer::Result);
    // The limit is applied in 64 bits, before the value is narrowed. A result of 5000000000
    // becomes 4294967295 for a GLuint and 2147483647 for a GLint; a plain cast to GLuint would
    // give 705032704.
    if (value) *value = T(std::min<u64>(answer, std::numeric_limits<T>::max()));
}

}  // namespace

// Only names are made here. The queries follow in GetOrCreateQuery, when the type is known.
void UlxContext::GlGenQueries(GLsizei count, GLuint* names) {
    SetError(queries->GenerateNames(count, names));
}

void UlxContext::GlDeleteQueries(GLsizei count, const GLuint* names) {
    queries->DeleteList(count, names, this);
}

void UlxContext::GlDeleteQueriesEXT(GLsizei count, const GLuint* names) {
    GlDeleteQueries(count, names);
}

// In GL a name that was generated but not yet used isn't a query, so this asks for the object and
// not for the name.
GLboolean UlxContext::GlIsQuery(GLuint name) {
    return queries->HasObject(name);
}

void UlxContext::GlBeginQuery(GLenum target, GLuint name) {
    const UlxQueryType type = UlxQueryTypeOf(target);
    // Count stands for a target without a query type. Timestamps can't be begun; they go through
    // GlQueryCounterEXT.
    if (type == UlxQueryType::Count || type == UlxQueryType::Timestamp) return;
    GlEndQuery(target);  // without validation there may be an active one
    SetError(BeginQuery(this, type, name));
}

void UlxContext::GlEndQuery(GLenum target) {
    const UlxQueryType type = UlxQueryTypeOf(target);
    // The type is tested before it is used to look up the current query. Having none is no error
    // here, which lets GlBeginQuery call this each time.
    if (type == UlxQueryType::Count || type == UlxQueryType::Timestamp || !activeQueries->Current(type))
        return;
    UlxQueryObject* query = activeQueries->Current(type);
    SetError(query->IssueEnd());
    // Cleared even if IssueEnd failed, so the type is free for the next begin.
    activeQueries->SetCurrent(type, nullptr);
    NoteCurrentQueryChanged(this, type);
}

void UlxContext::GlQueryCounterEXT(GLuint name, GLenum target) {
    if (target == GL_TIMESTAMP_EXT) SetError(QueryCounter(this, name));
}

void UlxContext::GlGetQueryiv(GLenum target, GLenum parameter, GLint* value) {
    if (!value) return;
    const UlxQueryType type = UlxQueryTypeOf(target);
    // A target without a type also ends up here, which keeps Count from being passed to Current.
    if (parameter == GL_QUERY_COUNTER_BITS_EXT || type == UlxQueryType::Count) {
        *value = GLint(settings->queryCounterBits);
    } else {
        // The answer is the name of the current query, or 0 if there is none.
        const UlxQueryObject* query = activeQueries->Current(type);
        *value = query ? GLint(query->Name()) : 0;
    }
}

void UlxContext::GlGetQueryObjectuiv(GLuint name, GLenum parameter, GLuint* value) {
    GetQueryObject(this, name, parameter, value);
}

void UlxContext::GlGetQueryObjectivEXT(GLuint name, GLenum parameter, GLint* value) {
    GetQueryObject(this, name, parameter, value);
}

void UlxContext::GlGetQueryObjecti64vEXT(GLuint name, GLenum parameter, GLint64* value) {
    GetQueryObject(this, name, parameter, value);
}

void UlxContext::GlGetQueryObjectui64vEXT(GLuint name, GLenum parameter, GLuint64* value) {
    GetQueryObject(this, name, parameter, value);
}
