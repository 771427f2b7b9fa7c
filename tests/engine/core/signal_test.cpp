// Signals and their handlers, which may change or destroy the signal that calls them.
#include "engine/core/signal.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

struct Door : Object {
    int angle = 0;
    void Open(int degrees) { angle += degrees; }
    void Close(int) { angle = 0; }
};

// Counts how often its method is called.
struct Receiver : Object {
    int calls = 0;
    void Call() { ++calls; }
};

struct LeftBase {
    virtual ~LeftBase() = default;
    virtual void CallLeft() { ++leftCalls; }
    int leftCalls = 0;
};
struct RightBase {
    virtual ~RightBase() = default;
    virtual void CallRight() { ++rightCalls; }
    int rightCalls = 0;
};
struct TwoBases : Object, LeftBase, RightBase {};

int staticCalls = 0;
void CallStatic() { ++staticCalls; }

TEST(Signal, CallsAMethodOnceAndSkipsDestroyedOwners) {
    Door frontDoor;
    auto backDoor = std::make_unique<Door>();
    Signal<int> signal;
    signal.Add({&frontDoor, &Door::Open});
    signal.Add({&frontDoor, &Door::Open});
    signal.Add({backDoor.get(), &Door::Open});
    signal(2);
    EXPECT_EQ(frontDoor.angle, 2);
    EXPECT_EQ(backDoor->angle, 2);
    backDoor.reset();
    signal(1);
    EXPECT_EQ(frontDoor.angle, 3);
    signal.Remove({&frontDoor, &Door::Open});
    EXPECT_TRUE(signal.IsEmpty());
}

TEST(Signal, HandlersCanAddAndRemoveHandlers) {
    Door door;
    Signal<int> signal;
    signal.Add({&door, [&](int) {
                    signal.Remove({&door, &Door::Open});
                    signal.Add({&door, &Door::Close});
                }});
    signal.Add({&door, &Door::Open});
    door.angle = 5;
    signal(1);
    EXPECT_EQ(door.angle, 5) << "a handler was called although it was removed or added during the call";
    signal(1);
    EXPECT_EQ(door.angle, 0);
}

TEST(Signal, DistinguishesMethodsOfDifferentBaseClasses) {
    TwoBases object;
    Signal<> signal;
    signal.Add({&object, &LeftBase::CallLeft});
    signal.Add({&object, &RightBase::CallRight});
    signal();
    EXPECT_EQ(object.leftCalls + object.rightCalls, 2);
}

TEST(Signal, CallsAStaticFunctionOnce) {
    Signal<> signal;
    signal.Add(&CallStatic);
    signal.Add(&CallStatic);
    signal();
    EXPECT_EQ(staticCalls, 1);
}

TEST(Signal, CanBeDestroyedByItsHandler) {
    Receiver receiver;
    auto signal = std::make_unique<Signal<>>();
    signal->Add({&receiver, [&] { signal.reset(); }});
    signal->Add({&receiver, &Receiver::Call});
    (*signal)();
    EXPECT_EQ(receiver.calls, 0);
}

TEST(Handler, CanReplaceItselfWhileItIsCalled) {
    Receiver receiver;
    const std::string text = "long enough to be on the heap, where sanitizers detect that it's used too late";
    Handler<> handler;
    handler = {&receiver, [&handler, &text, capturedText = text] {
                   handler = {};
                   EXPECT_EQ(capturedText, text);
               }};
    handler();
    EXPECT_FALSE(handler.IsValid());
}

TEST(Handler, NeedsAnOwnerForALambda) {
    Door* const noOwner = nullptr;
    int calls = 0;
    EXPECT_DEBUG_DEATH(Handler<>(noOwner, [&] { ++calls; }), "owner");
}

}  // namespace
