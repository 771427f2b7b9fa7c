// Coroutines: when they continue, and what ends them.
#include "engine/core/coroutine.h"

#include <gtest/gtest.h>

#include "engine/core/signal.h"

using namespace engine;

namespace {

// An object whose methods are coroutines. They write into `log` how far they have run.
struct Script : Object {
    std::string log;
    CoroutineHandle handle;  // set by the test that runs StopItself

    Coroutine Inner(std::string name, bool fails) {
        log += name;
        co_await NextFrame();
        if (fails) throw std::runtime_error("inner");
        log += "'";
    }
    Coroutine Outer() {
        co_await Inner("a", false);
        try {
            co_await Inner("b", true);
        } catch (const std::runtime_error& error) {
            log += error.what();
        }
        const std::string text = "long enough to be on the heap, where sanitizers detect invalid accesses";
        co_await Until([this, text] { return !text.empty() && log.size() > 100; });
    }
    Coroutine StopItself() {
        co_await NextFrame();
        handle.Stop();
        log += "still runs ";
        co_await NextFrame();
        log += "never";
    }
    Coroutine WaitHalfASecond() {
        co_await Seconds(0.5);
        log += "half ";
        co_await EndOfFrame();
        log += "end";
    }
    Coroutine Fail() {
        co_await NextFrame();
        Ref<Script>()->log.clear();  // throws a MissingObject
    }
};

struct Coroutines : testing::Test {
    int errors = 0;  // coroutines that have ended with an error
    CoroutineScheduler scheduler{[this](auto...) { ++errors; }};
    std::unique_ptr<Script> script = std::make_unique<Script>();
    double gameTime = 0;

    void RunFrameAt(double time) {
        gameTime = time;
        scheduler.BeginFrame(gameTime);
        scheduler.Run(Wait::For::Frame);
        scheduler.Run(Wait::For::EndOfFrame);
    }
    void RunFrames(int count) {
        constexpr double kFrameTime = 0.1;
        while (count-- > 0) RunFrameAt(gameTime + kFrameTime);
    }
};

TEST_F(Coroutines, RunAtOnceUntilTheirFirstWaitAndPassErrorsToTheOuterCoroutine) {
    auto handle = scheduler.Start(script.get(), script->Outer());
    EXPECT_EQ(script->log, "a");
    RunFrames(1);
    EXPECT_EQ(script->log, "a'b");
    RunFrames(2);
    EXPECT_EQ(script->log, "a'binner");
    EXPECT_TRUE(handle.IsRunning());
    script.reset();
    RunFrames(1);
    EXPECT_FALSE(handle.IsRunning());
    EXPECT_EQ(errors, 0);
}

TEST_F(Coroutines, RunToTheirNextWaitAfterStoppingThemselves) {
    script->handle = scheduler.Start(script.get(), script->StopItself());
    RunFrames(3);
    EXPECT_EQ(script->log, "still runs ");
}

TEST_F(Coroutines, WaitForGameTimeAndForTheEndOfTheFrame) {
    scheduler.Start(script.get(), script->WaitHalfASecond());
    RunFrames(4);
    EXPECT_EQ(script->log, "");
    RunFrames(1);
    EXPECT_EQ(script->log, "half end");
}

TEST_F(Coroutines, StopAllIgnoresThoseThatHaveEnded) {
    scheduler.Start(script.get(), script->Inner("a", false));
    RunFrames(1);
    scheduler.Start(script.get(), [](Script* self) -> Coroutine {
        self->log += "b";
        co_return;
    }(script.get()));
    auto waiting = scheduler.Start(script.get(), script->WaitHalfASecond());
    scheduler.StopAll(script.get());
    EXPECT_FALSE(waiting.IsRunning());
    RunFrames(9);
    EXPECT_EQ(script->log, "a'b");
}

TEST_F(Coroutines, AnErrorEndsOnlyOneCoroutine) {
    scheduler.Start(script.get(), script->Fail());
    auto other = scheduler.Start(script.get(), script->WaitHalfASecond());
    RunFrames(2);
    EXPECT_EQ(errors, 1);
    EXPECT_TRUE(other.IsRunning());
}

Coroutine WaitAndLog(std::string* log, double seconds) {
    co_await Seconds(seconds);
    *log += "done";
}

TEST_F(Coroutines, WaitsAreMeasuredFromTheFrameInWhichTheyBegin) {
    Object owner;
    std::string log;
    RunFrameAt(10);
    scheduler.BeginFrame(13);  // a frame that has taken three seconds, for example to load a scene
    scheduler.Start(&owner, WaitAndLog(&log, 1));
    scheduler.Start(&owner, WaitAndLog(&log, 0));
    scheduler.Run(Wait::For::Frame);
    EXPECT_EQ(log, "");
    RunFrameAt(13.02);
    EXPECT_EQ(log, "done");
    RunFrameAt(14);
    EXPECT_EQ(log, "donedone");
}

Coroutine WaitForMissingObject(std::string* log) {
    try {
        co_await Until([] { return Ref<Script>()->log.empty(); });
    } catch (const MissingObject&) {
        *log += "caught";
    }
}

TEST_F(Coroutines, AnErrorInAConditionIsThrownByTheWait) {
    Object owner;
    std::string log;
    scheduler.Start(&owner, WaitForMissingObject(&log));
    RunFrames(1);
    EXPECT_EQ(log, "caught");
    EXPECT_EQ(errors, 0);
}

// ---- objects that are destroyed while their coroutines wait ----

struct Lamp : Object {
    std::string text = "long enough to be on the heap, where sanitizers detect that it's used too late";
    int blinks = 0;
    Coroutine Blink() {
        co_await NextFrame();
        ++blinks;
        text += ".";
    }
};

struct Door : Object {
    int openings = 0;
    Coroutine OpenAfterBlinking(Lamp* lamp) {
        co_await lamp->Blink();
        ++openings;
    }
};

Coroutine AwaitBlink(std::string* log, Lamp* lamp) {
    try {
        co_await lamp->Blink();
    } catch (const MissingObject&) {
        *log += "caught ";
    }
    co_await NextFrame();
    *log += "continued";
}

TEST_F(Coroutines, AwaitingAMethodThrowsWhenItsObjectIsDestroyed) {
    Object owner;
    std::string log;
    auto lamp = std::make_unique<Lamp>();
    scheduler.Start(&owner, AwaitBlink(&log, lamp.get()));
    lamp.reset();
    RunFrames(3);
    EXPECT_EQ(log, "caught continued");
}

TEST_F(Coroutines, InnerCoroutinesDontContinueWhenTheOuterObjectIsDestroyed) {
    Object owner;
    auto door = std::make_unique<Door>();
    Lamp lamp;
    auto handle = scheduler.Start(&owner, door->OpenAfterBlinking(&lamp));
    door.reset();
    RunFrames(1);
    EXPECT_FALSE(handle.IsRunning());
    EXPECT_EQ(lamp.blinks + errors, 0);
}

TEST_F(Coroutines, AMethodEndsWithItsObjectEvenIfTheOwnerStillExists) {
    Object owner;
    auto lamp = std::make_unique<Lamp>();
    auto handle = scheduler.Start(&owner, lamp->Blink());
    lamp.reset();
    RunFrames(1);
    EXPECT_FALSE(handle.IsRunning());
}

// Starts another coroutine when it's destroyed.
struct BlinkWhenDestroyed {
    CoroutineScheduler* scheduler;
    Lamp* lamp;
    ~BlinkWhenDestroyed() { scheduler->Start(lamp, lamp->Blink()); }
};

Coroutine WaitAndBlinkWhenStopped(CoroutineScheduler* scheduler, Lamp* lamp) {
    const BlinkWhenDestroyed variable{scheduler, lamp};
    co_await Seconds(100);
}

TEST_F(Coroutines, VariablesOfAStoppedCoroutineCanStartOthersInTheirDestructors) {
    Lamp lamp;
    CoroutineHandle handles[8];
    for (auto& handle : handles) handle = scheduler.Start(&lamp, WaitAndBlinkWhenStopped(&scheduler, &lamp));
    for (auto& handle : handles) handle.Stop();
    RunFrames(3);
    EXPECT_EQ(lamp.blinks, 8);
}

}  // namespace
