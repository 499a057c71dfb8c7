#include "log/profiler/ulxproftables.h"

#include <array>
#include <cstring>

#include "log/capture/ulxlogmanager.h"
#include "ulx/entry/ulxdispatch.h"

namespace {

constexpr u32 kFirstId = u32(UlxProfFunc::FirstEgl);

// The place of each number's entry in a set, in bytes; 0, the place of the version, for none.
constexpr auto kPlaces = [] {
    std::array<u16, u32(UlxProfFunc::LastGl) - kFirstId + 1> places = {};
    auto add = [&](u32 id, std::size_t first, std::size_t last) {
        for (std::size_t place = first; place <= last; place += sizeof(UlxProfProc)) {
            places[id++ - kFirstId] = u16(place);
        }
    };
#define EGL_IDS(id, first, last) \
    add(id, offsetof(UlxProfJumptables, egl.first), offsetof(UlxProfJumptables, egl.last));
#define GL_IDS(id, first, last) \
    add(id, offsetof(UlxProfJumptables, validating.first), offsetof(UlxProfJumptables, validating.last));
#include "log/profiler/ulxprofids.def"
    return places;
}();
static_assert(kPlaces[u32(UlxProfFunc::EglMakeCurrent) - kFirstId] ==
              offsetof(EGLULXIF_FUNCS, eglMakeCurrent));
static_assert(kPlaces[u32(UlxProfFunc::EglSwapBuffers) - kFirstId] ==
              offsetof(EGLULXIF_FUNCS, eglSwapBuffers));

}  // namespace

UlxProfTables::UlxProfTables(EGLULXIF_FUNCS* egl, Hooks hooks)
    : liveEgl(egl),
      hooks(hooks),
      initialSet{*egl, g_GlApiJumpTable, g_GlApiParamValidateJumpTable, g_IfdApiJumpTable} {
    InitializeJumptables(initialSet);
}

void UlxProfTables::InstallInitial() {
    UlxMutexLock lock(&mutex);
    Install(initialSet);
}

void UlxProfTables::Install(const UlxProfJumptables& set) {
    UlxCopyEntries(liveEgl, set.egl);
    UlxCopyEntries(&g_GlApiJumpTable, set.plain);
    UlxCopyEntries(&g_GlApiParamValidateJumpTable, set.validating);
    UlxCopyEntries(&g_IfdApiJumpTable, set.noContext);
}

void UlxProfTables::InitializeJumptables(const UlxProfJumptables& base) {
    UlxMutexLock lock(&mutex);
    // A base that was copied from the tables in use has the hooks already, which must not call themselves.
    if (base.egl.eglMakeCurrent != hooks.makeCurrent) savedMakeCurrent = base.egl.eglMakeCurrent;
    if (base.egl.eglSwapBuffers != hooks.swapBuffers) savedSwapBuffers = base.egl.eglSwapBuffers;
    defaultSet = base;
    defaultSet.egl.eglMakeCurrent = hooks.makeCurrent;
    defaultSet.egl.eglSwapBuffers = hooks.swapBuffers;
    overrideSet = defaultSet;
    overridesEnabled = false;
    Install(defaultSet);
}

bool UlxProfTables::CopyJumpTables() {
    UlxProfJumptables base;
    if (!UlxLogManager::CopyFunctionTables(&base.egl, &base.validating)) return false;
    base.plain = base.noContext = base.validating;
    InitializeJumptables(base);
    return true;
}

void UlxProfTables::SelectJumptables(bool overrides) {
    UlxMutexLock lock(&mutex);
    overridesEnabled = overrides;
    Install(overrides ? overrideSet : defaultSet);
}

// While a set is being installed, the dispatch would get a part of the old one, and keep it.
void UlxProfTables::UseValidating(UlxDispatch* dispatch) {
    UlxMutexLock lock(&mutex);
    dispatch->UseLayer(g_GlApiParamValidateJumpTable);
}

void* UlxProfTables::EntryOf(UlxProfFunc id) {
    const u32 index = u32(id) - kFirstId;
    return index < kPlaces.size() && kPlaces[index] ? reinterpret_cast<u8*>(&overrideSet) + kPlaces[index]
                                                    : nullptr;
}

UlxProfProc UlxProfTables::GetProcAddr(UlxProfFunc id) {
    UlxMutexLock lock(&mutex);
    UlxProfProc entry = nullptr;
    if (const void* place = EntryOf(id)) std::memcpy(&entry, place, sizeof entry);
    return entry;
}

bool UlxProfTables::SetProcAddr(UlxProfFunc id, UlxProfProc entry) {
    UlxMutexLock lock(&mutex);
    void* place = EntryOf(id);
    if (place) std::memcpy(place, &entry, sizeof entry);
    return place != nullptr;
}
