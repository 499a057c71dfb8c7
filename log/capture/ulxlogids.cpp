#include "log/capture/ulxlogids.h"

#include <utility>

u32 UlxLogIdTable::GetId(const void* object) {
    if (!object) return 0;
    const Entry* entry = Find(object);
    return entry ? entry->value : AddNewObject(object);
}

u32 UlxLogIdTable::AddNewObject(const void* object) {
    Entry* entry = FindOrInsert(object);
    if (!entry) return kUlxLogNoId;
    // No entry is ever removed, so their number is the next id.
    return entry->value = Count();
}

void* UlxLogIdTable::GetObject(u32 id) const {
    const Entry* entry = std::ranges::find(begin(), end(), id, &Entry::value);
    return entry != end() ? entry->handle : nullptr;
}

constexpr u32 kIdsPerPage = UlxBitField512::kWordCount * UlxBitField512::kWordBits;

struct UlxLogIdPages::Page {
    static Page* Of(const UlxListNode* node) { return UlxList<Page*>::Get(node); }

    u32 base = 0;
    UlxBitField512 occupancy;
    void* infos[kIdsPerPage] = {};
};

UlxLogIdPages::~UlxLogIdPages() {
    for (Page* page : pages) {
        for (void* info : page->infos) deleteInfo(info);
        delete page;
    }
}

UlxListNode* UlxLogIdPages::GetTable(u32 id, bool create) {
    const u32 base = id - id % kIdsPerPage;
    for (UlxListNode* node = pages.head; node; node = node->next) {
        if (Page::Of(node)->base != base) continue;
        // An iteration depends on the order of the pages.
        if (node != pages.head && !cursor) {
            pages.Unlink(node);
            pages.Link(node, nullptr);
        }
        return node;
    }
    Page* page = create ? new (std::nothrow) Page{base} : nullptr;
    UlxListNode* node = page ? pages.Prepend(page) : nullptr;
    if (!node) delete page;
    return node;
}

void** UlxLogIdPages::GetSlot(u32 id) {
    Page* page = Page::Of(GetTable(id, false));
    return page ? &page->infos[id % kIdsPerPage] : nullptr;
}

void** UlxLogIdPages::ForceGetSlot(u32 id) {
    // This name would end every iteration that reaches it.
    if (id == kUlxLogNoId) return nullptr;
    Page* page = Page::Of(GetTable(id, true));
    if (!page) return nullptr;
    page->occupancy.SetBit(id % kIdsPerPage);
    return &page->infos[id % kIdsPerPage];
}

bool UlxLogIdPages::HasId(u32 id) {
    const Page* page = Page::Of(GetTable(id, false));
    return page && page->occupancy.IsBitSet(id % kIdsPerPage);
}

void UlxLogIdPages::DeleteId(u32 id) {
    UlxListNode* node = GetTable(id, false);
    if (!node) return;
    Page* page = Page::Of(node);
    deleteInfo(std::exchange(page->infos[id % kIdsPerPage], nullptr));
    page->occupancy.ResetBit(id % kIdsPerPage);
    if (page->occupancy.AnyBitSet()) return;
    if (node == cursor) IteratePage(node->next);
    pages.DeleteEntry(node);
    delete page;
}

void UlxLogIdPages::CreateIds(u32 count, const u32* ids) {
    for (u32 i = 0; ids && i < count; ++i) CreateId(ids[i]);
}

void UlxLogIdPages::DeleteIds(u32 count, const u32* ids) {
    for (u32 i = 0; ids && i < count; ++i) DeleteId(ids[i]);
}

void UlxLogIdPages::IteratePage(UlxListNode* node) {
    cursor = node;
    if (node) notHandedOut = Page::Of(node)->occupancy;
}

u32 UlxLogIdPages::StartIterate() {
    IteratePage(pages.head);
    return GetNextValidId();
}

u32 UlxLogIdPages::GetNextValidId() {
    while (cursor && !notHandedOut.AnyBitSet()) IteratePage(cursor->next);
    if (!cursor) return kUlxLogNoId;
    const u32 index = notHandedOut.HighestBitSetOneBased() - 1;
    notHandedOut.ResetBit(index);
    return Page::Of(cursor)->base + index;
}
