/*
 * Checks the arguments of the query calls against two things that the context holds: the table of
 * query names and the current query of a type. It only reads them, so a name that has no query yet
 * still has none afterwards. Types that are begun and ended are treated apart from timestamps,
 * which are current in their own way and don't block reading a result. The typed variants for
 * reading a result share one check.
 */
#include "ulx/command/ulxglcheck.h"
#include "ulx/context/ulxactivequeries.h"
#include "ulx/object/ulxnamespace.h"

namespace {

using Type = UlxQueryType;

// The types that are begun and ended.
constexpr Type kIntervalTypes[] = {Type::AnySamplesPassed, Type::AnySamplesPassedConservative,
                                   Type::TransformFeedbackPrimitives, Type::PrimitivesGenerated,
                                   Type::TimeElapsed};

// The two occlusion types count as one in BeginQuery: a query made for one may be begun as the
// other, and only one of them can be active at a time.
bool IsOcclusion(Type type) {
    return type == Type::AnySamplesPassed || type == Type::AnySamplesPassedConservative;
}

// Null is a normal answer, also for a generated name that hasn't been used yet. Callers have to
// allow for it.
const UlxQueryObject* FindQuery(const UlxContext* context, GLuint name) {
    return static_cast<const UlxQueryObject*>(context->queries->Lookup(name));
}

// The null test is needed because Current gives null for a type with no active query, and a null
// query would then compare equal and seem begun. All interval types are searched, since an
// occlusion query may be current under the other occlusion type than its own.
bool IsBegun(const UlxContext* context, const UlxQueryObject* query) {
    return query && std::ranges::any_of(kIntervalTypes, [&](Type type) {
               return context->activeQueries->Current(type) == query;
           });
}

// Timestamps have a valid query type but aren't in the list, so they are refused like an unknown
// target.
UlxStatus CheckIntervalTarget(UlxContext* context, GLenum target) {
    ULX_REFUSE_IF(!std::ranges::count(kIntervalTypes, UlxQueryTypeOf(target)), InvalidEnum,
                  "query target %d is an invalid enum", int(target));
    return UlxStatus::Ok;
}

UlxStatus GetQueryObjectuivParamValidate(UlxContext* context, GLuint name, GLenum parameter) {
    ULX_REFUSE_IF(parameter != GL_QUERY_RESULT && parameter != GL_QUERY_RESULT_AVAILABLE, InvalidEnum,
                  "query pname %d must be GL_QUERY_RESULT or GL_QUERY_RESULT_AVAILABLE", int(parameter));
    ULX_REFUSE_IF(name == 0, InvalidOperation, "unable to get query object with id of zero");
    // A name that was generated but not used for a query gives null here and is refused, as there
    // is no result to read.
    const UlxQueryObject* query = FindQuery(context, name);
    ULX_REFUSE_IF(!query, InvalidOperation, "query object id %d is not the name of a query object",
                  int(name));
    // Timestamps aren't among the types that IsBegun searches, so the latest one can be read
    // although it is still current.
    ULX_REFUSE_IF(IsBegun(context, query), InvalidOperation,
                  "query object id %d is the name of a currently active query object", int(name));
    return UlxStatus::Ok;
}

}  // namespace

UlxStatus UlxGlCheck::GenQueries(UlxContext* context, GLsizei count, GLuint*) {
    // A count of 0 is allowed.
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of queries to generate %d is negative", count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteQueries(UlxContext* context, GLsizei count, const GLuint*) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of queries to delete %d is negative", count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::DeleteQueriesEXT(UlxContext* context, GLsizei count, const GLuint*) {
    ULX_REFUSE_IF(count < 0, InvalidValue, "the number of query object to delete %d is negative", count);
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::BeginQuery(UlxContext* context, GLenum target, GLuint name) {
    ULX_TRY(CheckIntervalTarget(context, target));
    ULX_REFUSE_IF(name == 0, InvalidOperation, "query object id %d is zero", 0);
    const Type type = UlxQueryTypeOf(target);
    const UlxQueryObject* query = FindQuery(context, name);
    const UlxActiveQueries& active = *context->activeQueries;
    // IsBegun leaves out timestamps, so the current one is compared here. The test for null
    // matters again: without it a new name would match when no timestamp is current.
    ULX_REFUSE_IF(IsBegun(context, query) || (query && query == active.Current(Type::Timestamp)),
                  InvalidOperation, "query id %d is the same id as an already active query object",
                  int(name));
    // A name without a query passes, as it takes its type from this call. A query made for
    // AnySamplesPassed may be begun as AnySamplesPassedConservative, but one made for TimeElapsed
    // may not.
    ULX_REFUSE_IF(query && query->type != type && !(IsOcclusion(query->type) && IsOcclusion(type)),
                  InvalidOperation,
                  "query id %d refers to an existing query object whose type does not match", int(name));
    ULX_REFUSE_IF(!context->queries->IsNameGenerated(name), InvalidOperation,
                  "query id %d has not been generated or has been deleted", int(name));
    // Looks at both occlusion types. If the conservative one is active and the plain one is begun,
    // the check of the same type below would find nothing.
    ULX_REFUSE_IF(
        IsOcclusion(type) &&
            (active.Current(Type::AnySamplesPassed) || active.Current(Type::AnySamplesPassedConservative)),
        InvalidOperation,
        "query target %d is GL_ANY_SAMPLES_PASSED or GL_ANY_SAMPLES_PASSED_CONSERVATIVE and it is already "
        "an active query",
        int(target));
    ULX_REFUSE_IF(active.Current(type), InvalidOperation,
                  "a query object of the same target %d is already active", int(target));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::EndQuery(UlxContext* context, GLenum target) {
    ULX_TRY(CheckIntervalTarget(context, target));
    // The target has been checked, so this asks only about types that can be begun.
    ULX_REFUSE_IF(!context->activeQueries->Current(UlxQueryTypeOf(target)), InvalidOperation,
                  "the query object at target %d is not active", int(target));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::QueryCounterEXT(UlxContext* context, GLuint name, GLenum target) {
    ULX_REFUSE_IF(target != GL_TIMESTAMP_EXT, InvalidEnum, "query target %d must be GL_TIMESTAMP_EXT",
                  int(target));
    ULX_REFUSE_IF(name == 0, InvalidValue, "the id %d of the query object is zero", 0);
    // A name without a query isn't begun and passes; QueryCounter then makes its query.
    ULX_REFUSE_IF(IsBegun(context, FindQuery(context, name)), InvalidOperation,
                  "the id %d is already in use inside a BeginQueryEXT/EndQueryEXT block", int(name));
    return UlxStatus::Ok;
}

UlxStatus UlxGlCheck::GetQueryiv(UlxContext* context, GLenum target, GLenum parameter, GLint*) {
    // The counter bits can be asked for only with the two time targets. Elapsed time is an
    // interval type too, but has to be caught here, or the stricter check below would refuse its
    // counter bits.
    if (target == GL_TIMESTAMP_EXT || target == GL_TIME_ELAPSED_EXT) {
        ULX_REFUSE_IF(parameter != GL_CURRENT_QUERY && parameter != GL_QUERY_COUNTER_BITS_EXT, InvalidEnum,
                      "query pname %d must be GL_CURRENT_QUERY or GL_QUERY_COUNTER_BITS_EXT", int(parameter));
        return UlxStatus::Ok;
    }
    ULX_TRY(CheckIntervalTarget(context, target));
    ULX_REFUSE_IF(parameter != GL_CURRENT_QUERY, InvalidEnum, "query pname %d must be GL_CURRENT_QUERY",
                  int(parameter));
    return UlxStatus::Ok;
}

// The pointer for the result isn't looked at here; GetQueryObject leaves a null one unwritten.
UlxStatus UlxGlCheck::GetQueryObjectuiv(UlxContext* context, GLuint name, GLenum parameter, GLuint*) {
    return GetQueryObjectuivParamValidate(context, name, parameter);
}

UlxStatus UlxGlCheck::GetQueryObjectivEXT(UlxContext* context, GLuint name, GLenum parameter, GLint*) {
    return GetQueryObjectuivParamValidate(context, name, parameter);
}

UlxStatus UlxGlCheck::GetQueryObjecti64vEXT(UlxContext* context, GLuint name, GLenum parameter, GLint64*) {
    return GetQueryObjectuivParamValidate(context, name, parameter);
}

UlxStatus UlxGlCheck::GetQueryObjectui64vEXT(UlxContext* context, GLuint name, GLenum parameter, GLuint64*) {
    return GetQueryObjectuivParamValidate(context, name, parameter);
}
