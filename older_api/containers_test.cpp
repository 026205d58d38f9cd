#include "older_api/locked_containers.h"
#include "older_api/queue.h"

#include <cerrno>
#include <gtest/gtest.h>

using namespace vireo;

namespace {

struct Letter : QueueEntry {
    char name;
    explicit Letter(char n) : name(n) {}
};

std::string drain(Queue& queue) {
    std::string order;
    while (QueueEntry* entry = queue.base_pop())
        order += static_cast<Letter*>(entry)->name;
    return order;
}

struct Item : sMapEntry {
    char name;
    explicit Item(char n, int most_lists = 1) : sMapEntry(most_lists), name(n) {}
};

std::string order(sList& list) {
    std::string text;
    for (sListEntry* entry = list.base_getFirst(); entry; entry = list.base_getNext())
        text += static_cast<Item*>(entry)->name;
    return text;
}

} // namespace

TEST(Queue, KeepsOrderAtBothEndsAndWhenEntriesLeaveFromTheMiddle) {
    Queue queue("letters");
    Letter a('a'), b('b'), c('c'), d('d'), stranger('x');
    for (Letter* letter : {&a, &b, &c})
        queue.base_add(letter);
    queue.base_add(&d, Queue::Place::head);
    EXPECT_EQ(queue.base_pop(&stranger), nullptr);
    EXPECT_EQ(queue.base_pop(&c), &c); // the tail: the next one must stand behind b
    queue.base_add(&stranger);
    EXPECT_TRUE(queue.validate());
    EXPECT_EQ(queue.count(), 4);
    EXPECT_EQ(drain(queue), "dabx");
    EXPECT_EQ(queue.base_pop(), nullptr);
    EXPECT_FALSE(a.queued());
}

TEST(Queue, DoesNotLinkAnEntryTwice) {
    Queue queue("letters"), other("others");
    Letter a('a'), b('b');
    queue.base_add(&a);
    queue.base_add(&b);
    queue.base_add(&a);
    other.base_add(&a);
    queue.base_add(nullptr);
    EXPECT_EQ(drain(queue), "ab");
    EXPECT_EQ(other.count(), 0);
}

TEST(List, EntryJoinsAsManyListsAsItMay) {
    sList first("first"), second("second"), third("third");
    Item a('a', 2);
    EXPECT_TRUE(first.base_add(&a));
    EXPECT_FALSE(first.base_add(&a));
    EXPECT_TRUE(second.base_add(&a));
    EXPECT_FALSE(third.base_add(&a));
    EXPECT_EQ(a.leListCount(), 2);
    EXPECT_TRUE(first.base_remove(&a));
    EXPECT_FALSE(first.base_remove(&a));
    EXPECT_TRUE(third.base_add(&a));
    a.remFromAllLists();
    EXPECT_TRUE(a.isEmpty() && second.isEmpty() && third.isEmpty());
}

TEST(List, IterationSurvivesRemovals) {
    sList list("letters");
    Item a('a'), b('b'), c('c'), d('d');
    for (Item* item : {&a, &b, &c, &d})
        list.base_add(item);
    EXPECT_EQ(list.base_getFirst(), &a);
    list.base_remove(&a); // the one just returned
    list.base_remove(&b); // the one due next
    EXPECT_EQ(list.base_getNext(), &c);
    EXPECT_EQ(list.base_peek(), &c);
    EXPECT_EQ(list.base_getNext(), &d);
    EXPECT_EQ(list.base_getNext(), nullptr);
}

TEST(List, EntriesAndListsMayGoInAnyOrder) {
    Item a('a', 2);
    sList stays("stays");
    {
        sList goes("goes");
        Item b('b');
        stays.base_add(&b);
        goes.base_add(&a);
        stays.base_add(&a);
    }
    EXPECT_EQ(order(stays), "a");
    EXPECT_EQ(a.leListCount(), 1);
}

TEST(Map, FindsByNumberAndSaysWhyItRefuses) {
    sMapInt map("numbers"), other("others");
    Item a('a', 2), b('b');
    EXPECT_TRUE(map.base_add(7, &a));
    const auto refusal = [&](uint32_t key, Item& item) {
        errno = 0;
        EXPECT_EQ(map.base_add(key, &item), nullptr);
        return errno;
    };
    EXPECT_EQ(refusal(7, b), error_key_in_use);
    EXPECT_EQ(refusal(7, a), error_key_added);
    EXPECT_EQ(refusal(8, a), error_key_differs);
    EXPECT_TRUE(other.base_add(7, &a)); // its key holds in every map
    EXPECT_TRUE(map.removeKey(&a));
    EXPECT_FALSE(map.removeKey(&a));
    EXPECT_EQ(a.getMEKey(), 7u);
    EXPECT_TRUE(other.removeKey(7));
    EXPECT_TRUE(map.base_add(0, &a)); // free to take another key
    EXPECT_EQ(map.base_lookup(0), &a);
    EXPECT_EQ(map.base_lookup(7), nullptr);
    EXPECT_EQ(map.base_pop(), &a); // a pop forgets the key too
    EXPECT_EQ(map.base_lookup(0), nullptr);
}

TEST(Map, FindsByTextAndByWhatATextBeginsWith) {
    sMapString map("texts");
    Item longer('l'), shorter('s');
    std::string key = "abcd";
    map.base_add(key, &longer);
    key = "gone"; // the map has a copy
    map.base_add("ab", &shorter);
    EXPECT_EQ(map.base_lookup("ab"), &shorter);
    EXPECT_EQ(map.base_lookup("abc"), nullptr);
    EXPECT_EQ(map.partial_lookup("abcdef"), &longer);
    EXPECT_EQ(map.partial_lookup("abc"), &shorter);
    EXPECT_EQ(map.partial_lookup("b"), nullptr);
    {
        Item brief('b');
        map.base_add("brief", &brief);
    }
    EXPECT_EQ(map.base_lookup("brief"), nullptr);
    EXPECT_EQ(order(map), "ls");
}

// --------------------------------------------------------------------------------- containers that tasks share

namespace {

struct Shared : MapEntry {
    explicit Shared(int most = 1) : MapEntry(most) {}
};

// Runs something in a task of its own. It reports how far it came.
struct Other {
    bool done = false;
    template<class Work>
    explicit Other(Work work) {
        struct Body : TaskBody {
            Work work;
            bool& done;
            Body(Work w, bool& d) : work(w), done(d) {}
            void run() override {
                work();
                done = true;
            }
        };
        taskSpawnBody("other", 70, 0, 0, std::make_unique<Body>(work, done));
        taskDelay(1);
    }
};

} // namespace

TEST(LockedList, WaitsForTheHolderOfTheListAndOfTheElement) {
    List list("shared"), second("second");
    ListEntry a(2), b(2);
    EXPECT_TRUE(list.base_add(&a));
    ASSERT_EQ(list.listSemTake(), 0);
    Other adds([&] { list.base_add(&b); });
    EXPECT_FALSE(adds.done);
    list.listSemGive();
    taskDelay(1);
    EXPECT_TRUE(adds.done);

    ASSERT_EQ(b.leSemTake(), 0);
    Other removes([&] { list.base_remove(&b); });
    EXPECT_FALSE(removes.done);
    b.leSemGive();
    taskDelay(1);
    EXPECT_EQ(list.getCount(), 1);
}

TEST(LockedList, AllowsOneIterationAtATime) {
    List list("shared");
    ListEntry a, b;
    list.base_add(&a);
    list.base_add(&b);
    EXPECT_EQ(list.base_getFirst(), &a);
    EXPECT_EQ(list.base_getFirst(), nullptr);
    list.doneIterating();
    EXPECT_EQ(list.base_getFirst(), &a);
    EXPECT_EQ(list.base_getNext(), &b);
    EXPECT_EQ(list.base_getNext(), nullptr);
    EXPECT_EQ(list.base_getFirst(), &a);
}

TEST(LockedMap, EntriesLeaveWhenTheyOrTheMapEnd) {
    Shared stays(2);
    {
        MapInt numbers("numbers");
        MapString texts("texts");
        EXPECT_TRUE(numbers.base_add(1, &stays));
        EXPECT_TRUE(texts.base_add("one", &stays));
        {
            Shared goes(2);
            EXPECT_TRUE(numbers.base_add(2, &goes));
        }
        EXPECT_EQ(numbers.base_lookup(2), nullptr);
        EXPECT_EQ(numbers.base_lookup(1), &stays);
        EXPECT_EQ(texts.base_pop(), &stays);
        EXPECT_EQ(texts.base_lookup("one"), nullptr);
        EXPECT_TRUE(numbers.removeKey(1));
        EXPECT_FALSE(numbers.removeKey(1));
        EXPECT_TRUE(numbers.base_add(3, &stays));
    }
    EXPECT_TRUE(stays.isEmpty());
}
