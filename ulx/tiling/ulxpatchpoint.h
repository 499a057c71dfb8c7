#pragma once

#include "ulx/util/ulxqueue.h"

class UlxPatchList;
class UlxQueryObject;

// A place in recorded commands that the flush rewrites once it knows how the bucket is rendered. What is
// rewritten is the business of the hardware layer, which derives its records from this one.
struct UlxPatchPoint {
    virtual ~UlxPatchPoint() = default;

    UlxPatchPoint* next = nullptr;
    UlxPatchList* spares = nullptr;  // keeps it for reuse once it has served; null: it is deleted
    u32 renderRecord = 0;            // UlxCmdMgr::RenderRecord when it was made
};

// A timestamp among the draws. Bins would each write it, so a binned bucket takes it in front or behind.
struct UlxQueryRecord : UlxPatchPoint {
    ~UlxQueryRecord() override;

    UlxQueryObject* query = nullptr;  // with a reference
    u32* commands = nullptr;
    u32 dwords = 0;
    bool afterRendering = false;
};

// Owns its patch points.
class UlxPatchList {
public:
    UlxPatchList() = default;
    ~UlxPatchList() { Clear(); }
    UlxPatchList(const UlxPatchList&) = delete;
    UlxPatchList& operator=(const UlxPatchList&) = delete;

    void Append(UlxPatchPoint* point) { points.Append(point); }
    UlxPatchPoint* TakeFirst() { return points.TakeFirst(); }
    void Clear() {
        while (UlxPatchPoint* point = points.TakeFirst()) {
            if (point->spares && point->spares != this) {
                point->spares->Append(point);
            } else {
                delete point;
            }
        }
    }
    // Takes the points of `other` over, but for those of a record whose commands aren't complete yet.
    void TakeFrom(UlxPatchList* other, u32 openRecord) {
        while (other->points.First() && other->points.First()->renderRecord != openRecord) {
            points.Append(other->points.TakeFirst());
        }
    }

    u32 Count() const { return points.Count(); }
    // All points of a list are of one type.
    template <class Point, class Function>
    void ForEach(const Function& function) const {
        for (UlxPatchPoint* point = points.First(); point; point = point->next) {
            function(*static_cast<Point*>(point));
        }
    }

private:
    UlxQueue<UlxPatchPoint> points;
};

// The patch points of a bucket, or of commands that wait for one.
struct UlxPatchLists {
    UlxPatchList directRender;  // GMEM addresses, for a bucket that is rendered directly after all
    UlxPatchList multiview;     // what differs from view to view
    UlxPatchList foveation;     // what differs from bin to bin
    UlxPatchList queries;       // UlxQueryRecord

    static constexpr UlxPatchList UlxPatchLists::* kAll[] = {
        &UlxPatchLists::directRender, &UlxPatchLists::multiview, &UlxPatchLists::foveation,
        &UlxPatchLists::queries};
};
