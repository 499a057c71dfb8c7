#pragma once

#include <memory>

#include "tests/harness/compilertest.h"
#include "ulx/device/ulxsettings.h"
#include "ulx/program/ulxprogramresult.h"

// Link results of GLSL sources, as the compiler library makes them.
class LinkResultTest : public CompilerTest {
protected:
    // Null, with the reason in `status`, when the driver doesn't take what the library linked.
    std::unique_ptr<UlxProgramResult> LinkResult(const std::vector<Source>& sources,
                                                 const LinkOptions& options = {}) {
        EXPECT_EQ(kToscOk, Link(sources, options)) << log;
        return TakeResult();
    }
    // Of the library's current result, which a test may have changed.
    std::unique_ptr<UlxProgramResult> TakeResult() {
        UlxToscCompileProgramData* linked = new (0, UlxMemType::Any) UlxToscCompileProgramData;
        status = UlxStatus::OutOfMemory;
        if (!linked) return nullptr;
        linked->link = std::exchange(result, {});
        linked->freeRecord = &freeRecord;
        UlxProgramResult* created;
        status = UlxProgramResult::Create(linked, settings, &created);
        EXPECT_EQ(status == UlxStatus::Ok, created != nullptr);
        return std::unique_ptr<UlxProgramResult>(created);
    }

    UlxSettings settings;
    UlxStatus status = UlxStatus::Ok;
};
