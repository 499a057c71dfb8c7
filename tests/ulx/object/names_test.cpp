/*
 * Checks how UlxNamespace hands out names, ties them to objects and lets them go. GenerateNames
 * reserves names, Initialize gives a name its object, and DeleteList drops it, after which
 * bindings and counted references decide how long the object lives. The tests use a small object
 * class that counts its live instances, and the fixture demands a count of zero once the namespace
 * is destroyed. Further cases cover lack of memory, several threads and object labels.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "ulx/object/ulxnamespace.h"

namespace {
// A minimal GL object. The constructor raises the count of live objects and Destroy lowers it, so
// a test can tell when the last holder has let go.
class Object : public UlxGlObject {
public:
    // Atomic because the threads of one test create and destroy objects at the same time.
    static inline std::atomic<int> alive = 0;

    explicit Object(bool keepsName = false)
        : UlxGlObject(UlxGlObjectType::Program, keepsName ? Deletion::KeepsName : Deletion::FreesName) {
        ++alive;
    }
    // Releases the part first, which may destroy that too, and then deletes the object itself. The
    // caller must not touch it afterwards.
    void Destroy(UlxContext* context) override {
        if (part) part->DecRefCount(context);
        --alive;
        delete this;
    }

    Object* part = nullptr;  // goes with the object
};

class NamesTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(UlxNamespace::Create(nullptr, &names), UlxStatus::Ok); }
    void TearDown() override {
        // Objects that still have names go with the namespace. One that survives would hold a
        // reference that nobody gave back.
        names->Destroy(nullptr);
        EXPECT_EQ(Object::alive, 0);
    }

    std::vector<u32> Generate(i32 count) {
        // A negative count gets an empty vector but still reaches GenerateNames as it is, so its
        // handling there is tested too.
        std::vector<u32> generated(std::max(count, 0));
        EXPECT_EQ(names->GenerateNames(count, generated.data()), UlxStatus::Ok);
        return generated;
    }
    void Delete(std::vector<u32> deleted) { names->DeleteList(i32(deleted.size()), deleted.data(), nullptr); }

    UlxNamespace* names = nullptr;
};

using Names = std::vector<u32>;

TEST_F(NamesTest, TheEndOfTheRowIsHandedOutAgain) {
    EXPECT_EQ(Generate(3), Names({1, 2, 3}));
    // 3 is the last name of the row, so the row shrinks and 3 comes next.
    Delete({3});
    EXPECT_EQ(Generate(1), Names({3}));
    // 2 lies inside the row, as 3 is still in use, so the next name is 4 and the gap stays.
    Delete({2});
    EXPECT_EQ(Generate(1), Names({4}));
    Delete({3});
    // With 4 gone, 2, 3 and 4 are all free and the row ends at 1 again, so 2 and 3 follow. The
    // names 0 and 77 aren't in use and are passed over.
    Delete({4, 0, 77});
    EXPECT_EQ(Generate(2), Names({2, 3}));
    EXPECT_EQ(Generate(-1), Names());
    names->DeleteList(-1, nullptr, nullptr);
}

TEST_F(NamesTest, ADeletedObjectLivesAsLongAsItIsBoundOrHeld) {
    Object* object = new Object;
    ASSERT_EQ(names->Initialize(1, object, false), UlxStatus::Ok);
    Object *first = nullptr, *second = nullptr, *attachment = nullptr;
    names->Rebind(nullptr, first, object);
    names->Rebind(nullptr, second, object);
    // The name is gone, but two binding points still keep the object.
    Delete({1});
    names->Rebind(nullptr, first, nullptr);
    // The second point is now the last to hold the object. Binding the same object there again
    // must not release it before taking it anew.
    names->Rebind(nullptr, second, object);
    EXPECT_EQ(Object::alive, 1);

    // A vertex array brings its deleted index buffer back into a binding point.
    UlxRebind(nullptr, attachment, object);
    names->Rebind(nullptr, second, nullptr);
    // The attachment alone keeps the object here. The binding has to count again although the
    // object was deleted long ago, because the attachment lets go next.
    names->Rebind(nullptr, first, attachment);
    UlxRebind(nullptr, attachment, nullptr);
    EXPECT_EQ(Object::alive, 1);
    names->Rebind(nullptr, first, nullptr);
    EXPECT_EQ(Object::alive, 0);
}

TEST_F(NamesTest, ANameGetsOneObject) {
    u32 name = Generate(1)[0];
    EXPECT_TRUE(names->IsNameGenerated(name));
    // A generated name is reserved but has no object until Initialize.
    EXPECT_EQ(names->Lookup(name), nullptr);

    Object* object = new Object;
    ASSERT_EQ(names->Initialize(name, object, true), UlxStatus::Ok);
    EXPECT_EQ(names->Lookup(name), object);
    EXPECT_EQ(object->Name(), name);

    Object* other = new Object;
    EXPECT_EQ(names->Initialize(name, other, false), UlxStatus::Failed);
    // With true as its last argument, Initialize takes generated names alone, so 500 is refused.
    // With false, the unused name 2 is accepted.
    EXPECT_EQ(names->Initialize(500, other, true), UlxStatus::Failed);
    EXPECT_EQ(names->Initialize(2, other, false), UlxStatus::Ok);
    // 2 was taken without being generated, and generation has to step over it.
    EXPECT_EQ(Generate(1), Names({3}));

    // The default object of a kind has name 0, which isn't a name to the application.
    Object* standard = new Object;
    ASSERT_EQ(names->Initialize(0, standard, false), UlxStatus::Ok);
    EXPECT_EQ(names->Lookup(0), standard);
    EXPECT_FALSE(names->IsNameGenerated(0));
    Names listed(8);
    // 3 is generated but has no object, and 0 isn't listed, so 1 and 2 remain. The names are
    // sorted because the test doesn't rely on their order.
    listed.resize(names->EnumerateNames(listed.data(), 8));
    std::sort(listed.begin(), listed.end());
    EXPECT_EQ(listed, Names({1, 2}));
    EXPECT_EQ(names->EnumerateNames(nullptr, 0), 2u);
}

TEST_F(NamesTest, ADeletedObjectLivesOnForItsHolders) {
    for (bool keepsName : {false, true}) {
        u32 name = Generate(1)[0];
        Object* object = new Object(keepsName);
        ASSERT_EQ(names->Initialize(name, object, true), UlxStatus::Ok);
        object->IncRefCount();
        Delete({name});
        // The second deletion must not drop another reference, or the object would be gone while
        // the test still holds it.
        Delete({name});
        EXPECT_TRUE(object->Deleted());
        // With KeepsName, the name leads to the deleted object until the last reference goes.
        // Otherwise the name is free at once.
        EXPECT_EQ(names->Lookup(name), keepsName ? object : nullptr);
        EXPECT_EQ(names->IsNameGenerated(name), keepsName);
        object->DecRefCount(nullptr);
        EXPECT_EQ(Object::alive, 0);
        EXPECT_FALSE(names->IsNameGenerated(name));
    }
}

// At the end of a share group, objects that are in use by others of the same namespace go with these.
TEST_F(NamesTest, RemovingAllNamesFollowsWhatObjectsHold) {
    Names generated = Generate(2);
    for (bool holderFirst : {true, false}) {
        Object* part = new Object(true);
        Object* holder = new Object(true);
        // The flag serves as an index: true puts the part at the second name and the holder at the
        // first, false the other way round. Removal thus meets them in both orders.
        ASSERT_EQ(names->Initialize(generated[holderFirst], part, true), UlxStatus::Ok);
        ASSERT_EQ(names->Initialize(generated[!holderFirst], holder, true), UlxStatus::Ok);
        holder->part = part;
        // This reference belongs to the holder, whose Destroy gives it back.
        part->IncRefCount();
        Delete({part->Name()});
        EXPECT_EQ(Object::alive, 2);
        // Destroying the holder also destroys the deleted part, which still has its name, so the
        // table changes while it is being emptied.
        names->RemoveAllNames(nullptr);
        EXPECT_EQ(Object::alive, 0);
        EXPECT_EQ(Generate(2), generated);
    }
}

// Names that an application makes up may follow any pattern.
TEST_F(NamesTest, EveryNameIsFoundAmongMany) {
    std::mt19937 random(1);
    std::map<u32, Object*> expected;
    auto name = [&] {
        // n runs from 1 to 3000. The shifted names differ just in their upper bits and ~n lies
        // near 2^32, so a table that looks at low bits alone would crowd.
        u32 n = random() % 3000 + 1;
        switch (random() % 4) {
            case 0:
                return n;
            case 1:
                return n << 10;
            case 2:
                return n << 20;
            default:
                return ~n;
        }
    };
    for (int i = 0; i < 40000; ++i) {
        u32 n = name();
        // Two of three rounds try to add an object and the third deletes, so the table grows while
        // names also disappear from it.
        if (i % 3) {
            Object* object = new Object;
            bool added = names->Initialize(n, object, false) == UlxStatus::Ok;
            // Initialize has to succeed exactly when the map had no such name. On a refusal the
            // object stays with the caller, who destroys it.
            ASSERT_EQ(added, expected.emplace(n, object).second);
            if (!added) object->Destroy(nullptr);
        } else {
            Delete({n});
            expected.erase(n);
        }
        n = name();
        auto found = expected.find(n);
        ASSERT_EQ(names->Lookup(n), found == expected.end() ? nullptr : found->second);
    }
    for (auto [n, object] : expected) ASSERT_EQ(names->Lookup(n), object);
    EXPECT_EQ(names->EnumerateNames(nullptr, 0), expected.size());
}

#ifndef __SANITIZE_ADDRESS__
// These tests run first. Threads of others would leave memory behind that the limit doesn't count.
using NamesDeathTest = NamesTest;

TEST_F(NamesDeathTest, NoNameIsLeftWhenMemoryRunsOut) {
    // Runs in the child process of the death test, so neither the memory limit nor the exit
    // touches the other tests.
    auto generateWithoutMemory = [this] {
        Generate(5);
        // Filled with ones before the limit applies, so that the zeros counted later must come
        // from the failed call.
        Names generated(1 << 20, 1);
        rlimit none = {};
        setrlimit(RLIMIT_AS, &none);
        bool failed = names->GenerateNames(1 << 20, generated.data()) == UlxStatus::OutOfMemory;
        bool zeroed = std::count(generated.begin(), generated.end(), 0) == 1 << 20;
        u32 next = 0;
        // After the names 1 to 5, the next one must be 6, which shows that the failed request
        // reserved nothing.
        EXPECT_EQ(names->GenerateNames(1, &next), UlxStatus::Ok);
        std::_Exit(failed && zeroed && next == 6 ? 0 : 1);
    };
    EXPECT_EXIT(generateWithoutMemory(), testing::ExitedWithCode(0), "");
}
#endif

// Threads that look up, use and delete the same names never meet an object on its way out.
TEST_F(NamesTest, SharedNamesServeSeveralThreads) {
    names->AddUser();
    auto work = [this](u32 seed) {
        std::mt19937 random(seed);
        for (int i = 0; i < 30000; ++i) {
            u32 name = random() % 8 + 1;
            Object* object = nullptr;
            {
                // The lock spans both the lookup and the new reference. Between the two, another
                // thread could delete the name and destroy the object.
                UlxNamespaceLock lock(*names);
                object = static_cast<Object*>(names->Lookup(name));
                if (object) object->IncRefCount();
            }
            if (!object) {
                object = new Object(name % 2);
                // The thread takes its own reference before the object becomes visible to others,
                // who may delete it at once. If Initialize refuses it, the release below is what
                // destroys it.
                object->IncRefCount();
                (void)names->Initialize(name, object, false);  // another thread may be first
            }
            EXPECT_EQ(object->Type(), UlxGlObjectType::Program);
            if (random() % 4 == 0) names->DeleteList(1, &name, nullptr);
            object->DecRefCount(nullptr);
        }
    };
    std::vector<std::thread> threads;
    for (u32 seed = 0; seed < 4; ++seed) threads.emplace_back(work, seed);
    for (std::thread& thread : threads) thread.join();
    names->RemoveUser();
}

TEST_F(NamesTest, LabelsAreCutToTheBuffer) {
    Object* object = new Object;
    ASSERT_EQ(names->Initialize(1, object, false), UlxStatus::Ok);
    // The length counts, not the end of the string: five of the eight characters are kept.
    ASSERT_EQ(object->SetLabelName(5, "abcdefgh"), UlxStatus::Ok);
    struct Case {
        i32 size, length;
        const char* text;
    };
    // The size includes the closing zero, so 4 leaves room for "abc" and 6 just holds the whole
    // label. Size 0 writes nothing, and the "?" stays.
    for (const Case& c : {Case{16, 5, "abcde"}, {6, 5, "abcde"}, {4, 3, "abc"}, {1, 0, ""}, {0, 0, "?"}}) {
        char text[17] = "?";
        i32 length = -1;
        object->GetLabelName(c.size, &length, text);
        EXPECT_EQ(length, c.length);
        EXPECT_STREQ(text, c.text);
    }
    i32 length = -1;
    // Without a buffer the length is that of the whole label, not cut to the size of 0.
    object->GetLabelName(0, &length, nullptr);
    EXPECT_EQ(length, 5);
    // A null label removes the old one, and its length becomes 0.
    ASSERT_EQ(object->SetLabelName(-1, nullptr), UlxStatus::Ok);
    object->GetLabelName(0, &length, nullptr);
    EXPECT_EQ(length, 0);
}
}  // namespace
