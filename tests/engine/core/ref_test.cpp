// References to objects that are destroyed while others refer to them.
#include "engine/core/ref.h"

#include <gtest/gtest.h>

#include "engine/core/signal.h"

using namespace engine;

namespace {

struct Door : Object {
    void Open() {}
};

struct FirstInterface {
    virtual ~FirstInterface() = default;
};
struct SecondInterface {
    virtual ~SecondInterface() = default;
};
struct Implementation : Object, FirstInterface, SecondInterface {};

TEST(Ref, BecomesNullWhenItsObjectIsDestroyed) {
    auto door = std::make_unique<Door>();
    Ref<Door> ref = door.get();
    Ref<Object> baseRef = ref;
    EXPECT_EQ(ref, door.get());
    door.reset();
    EXPECT_FALSE(ref);
    EXPECT_FALSE(baseRef);
    EXPECT_THROW(ref->Open(), MissingObject);
}

TEST(Ref, CanReferToAnInterfaceOfAnObject) {
    auto object = std::make_unique<Implementation>();
    Ref<SecondInterface> ref = static_cast<SecondInterface*>(object.get());
    EXPECT_TRUE(ref);
    object.reset();
    EXPECT_FALSE(ref);
}

TEST(MissingObject, NamesTheClass) {
    EXPECT_STREQ(MissingObject(typeid(Object)).what(), "missing object: engine::Object");
}

// Emits a signal when it's destroyed.
Signal<> resourceDestroyed;
struct Resource {
    ~Resource() { resourceDestroyed(); }
};

// When the resource is destroyed, the title doesn't exist any more, so Redraw must not be called.
struct Screen : Object {
    Resource resource;
    std::string title = "long enough to be on the heap, where sanitizers detect that it's used too late";
    void Redraw() { title += "!"; }
};

TEST(Owned, MakesReferencesNullBeforeDestructorsRun) {
    Owned<Screen> screen(new Screen);
    resourceDestroyed.Add({screen.get(), &Screen::Redraw});
    screen.reset();
    EXPECT_TRUE(resourceDestroyed.IsEmpty());
}

}  // namespace
