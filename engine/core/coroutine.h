// Coroutines: functions that can wait, for example for the next frame, and then continue where they were.
//
//     Coroutine Door::CloseLater() {
//         co_await Seconds(1.5f);
//         while (!IsClosed()) { RotateFurther(); co_await NextFrame(); }
//         co_await PlayAnimation("closed");     // waits until another coroutine has ended
//     }
//
// Coroutines take their parameters by value, because a reference may be invalid after a wait.
#pragma once

#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "engine/core/ref.h"

namespace engine {

// What a coroutine waits for. A Wait only describes it, so several coroutines can use copies of the same
// Wait.
struct Wait {
    enum class For { Frame, EndOfFrame, PhysicsStep, GameTime, Condition };
    For kind = For::Frame;
    double seconds = 0;               // only for GameTime
    std::function<bool()> condition;  // only for Condition
};

inline Wait NextFrame() { return {}; }
inline Wait EndOfFrame() { return {Wait::For::EndOfFrame, 0, {}}; }
inline Wait PhysicsStep() { return {Wait::For::PhysicsStep, 0, {}}; }
inline Wait Seconds(double seconds) {
    return seconds > 0 ? Wait{Wait::For::GameTime, seconds, {}} : NextFrame();
}
inline Wait Until(std::function<bool()> condition) { return {Wait::For::Condition, 0, std::move(condition)}; }

// What a function that is a coroutine returns. It owns the coroutine's memory.
class Coroutine {
public:
    struct promise_type;  // the compiler looks for this name, and for those of most of its members
    using Handle = std::coroutine_handle<promise_type>;

    explicit Coroutine(Handle handle) : handle_(handle) {}
    Coroutine(Coroutine&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    Coroutine& operator=(Coroutine&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Coroutine() {
        if (handle_) handle_.destroy();
    }

private:
    friend class CoroutineScheduler;
    Handle handle_;
};

// The state of one coroutine.
struct Coroutine::promise_type {
    struct WaitAwaiter;
    struct CoroutineAwaiter;

    Wait wait;
    double waitEnd = 0;        // game time at which `wait` ends; only for Wait::For::GameTime
    long waitBeginFrame = 0;   // number of the frame in which `wait` began
    Handle inner;              // the coroutine that this one awaits; null if there is none
    Ref<const Object> object;  // the object whose method the coroutine is
    bool isMethod = false;     // whether the coroutine is a method of a class derived from Object
    std::exception_ptr error;

    promise_type() = default;
    template <class Self, class... Args>  // the compiler passes a method's object first
    explicit promise_type(Self& self, Args&...) {
        if constexpr (std::is_base_of_v<Object, Self>) {
            object = &self;
            isMethod = true;
        }
    }
    // Whether the coroutine is a method whose object has been destroyed. If so, it must not continue, because
    // its code would use the object.
    bool IsObjectDestroyed() const { return isMethod && !object; }

    Coroutine get_return_object() { return Coroutine(Handle::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_always final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { error = std::current_exception(); }
    WaitAwaiter await_transform(Wait next);
    CoroutineAwaiter await_transform(Coroutine coroutine);
};

// Suspends the coroutine for `co_await Seconds(1)` and the like. If a condition that it waits for throws an
// error, the co_await throws it again.
struct Coroutine::promise_type::WaitAwaiter : std::suspend_always {
    promise_type& promise;

    void await_resume() {
        if (auto error = std::exchange(promise.error, nullptr)) std::rethrow_exception(error);
    }
};

inline Coroutine::promise_type::WaitAwaiter Coroutine::promise_type::await_transform(Wait next) {
    wait = std::move(next);
    return {{}, *this};
}

// Starts an inner coroutine, and suspends the outer one until the inner one has ended. If the inner coroutine
// ends with an error, the co_await throws it.
struct Coroutine::promise_type::CoroutineAwaiter {
    Coroutine coroutine;
    promise_type& outer;

    // Returns true, so that the outer coroutine isn't suspended, if the inner one ends without waiting.
    bool await_ready() {
        coroutine.handle_.resume();
        return coroutine.handle_.done();
    }
    void await_suspend(Handle) { outer.inner = coroutine.handle_; }
    void await_resume() {
        outer.inner = nullptr;
        const auto& error = coroutine.handle_.promise().error;
        if (error) std::rethrow_exception(error);
        const bool wasObjectDestroyed = !coroutine.handle_.done();
        if (wasObjectDestroyed) ThrowMissing(typeid(Object));
    }
};

inline Coroutine::promise_type::CoroutineAwaiter Coroutine::promise_type::await_transform(
    Coroutine coroutine) {
    return {std::move(coroutine), *this};
}

// Refers to a started coroutine, also after it has ended.
class CoroutineHandle {
public:
    CoroutineHandle() = default;
    bool IsRunning() const {
        const auto state = state_.lock();
        return state && !state->isStopped && state->owner;
    }
    void Stop() {
        if (auto state = state_.lock()) state->isStopped = true;
        state_.reset();
    }

private:
    friend class CoroutineScheduler;
    struct State {
        Ref<const Object> owner;
        bool isStopped = false;
    };
    explicit CoroutineHandle(std::shared_ptr<State> state) : state_(state) {}
    std::weak_ptr<State> state_;  // null once the coroutine has ended
};

// Runs all coroutines and resumes them when their waits end. A coroutine may start others, stop itself or
// destroy its owner. In the last two cases, the coroutine still runs until its next wait, and is removed
// there.
class CoroutineScheduler {
public:
    using ErrorHandler = std::function<void(std::exception_ptr error, const Object* owner)>;
    explicit CoroutineScheduler(ErrorHandler onError) : onError_(std::move(onError)) {}

    // Runs the coroutine up to its first wait. It is stopped when the owner is destroyed.
    CoroutineHandle Start(const Object* owner, Coroutine coroutine) {
        auto added = std::make_unique<Running>(owner, std::move(coroutine));
        CoroutineHandle handle(added->state);
        Running& running = *added;
        running_.push_back(std::move(added));
        Resume(running);
        return running.hasEnded ? CoroutineHandle() : handle;
    }

    void StopAll(const Object* owner) {
        for (auto& running : running_)
            if (running->IsAlive() && running->state->owner == owner) running->state->isStopped = true;
    }

    // Must be called first in each frame, because waits are measured from this time.
    void BeginFrame(double gameTime) {
        gameTime_ = gameTime;
        ++frameNumber_;
    }

    // Resumes the coroutines that wait for this point of the frame. `Wait::For::Frame` also resumes those
    // that wait for a time that has been reached, or for a condition that has become true.
    void Run(Wait::For point) {
        const std::size_t count = running_.size();  // without the coroutines that are started meanwhile
        for (std::size_t i = 0; i < count; ++i) {
            Running& running = *running_[i];
            // Checking a condition runs code of the game, which may stop the coroutine.
            if (running.IsAlive() && IsWaitOver(running, point) && running.IsAlive()) Resume(running);
        }
        if (resumeDepth_ == 0) RemoveEnded();
    }

    // Ends the coroutines whose objects have been destroyed, and frees all that have ended. This must happen
    // before the objects' memory is freed, because destructors of a coroutine's variables may use it.
    void RemoveEnded() {
        for (std::size_t i = 0; i < running_.size(); ++i) {
            Running& running = *running_[i];
            if (running.IsAlive() && Innermost(running.coroutine.handle_).promise().IsObjectDestroyed())
                Resume(running);
        }
        std::vector<std::unique_ptr<Running>> ended;
        for (auto& running : running_)
            if (!running->IsAlive()) ended.push_back(std::move(running));
        std::erase(running_, nullptr);
        // At the end of this function, `ended` is destroyed. That must be last, because the destructors of a
        // coroutine's variables can start and stop other coroutines.
    }

private:
    // A started coroutine with all that it awaits.
    struct Running {
        Running(const Object* owner, Coroutine coroutine)
            : coroutine(std::move(coroutine)), state(new CoroutineHandle::State{owner}) {}
        bool IsAlive() const { return !hasEnded && !state->isStopped && state->owner; }

        Coroutine coroutine;
        std::shared_ptr<CoroutineHandle::State> state;  // null once it has ended
        bool hasEnded = false;
    };

    // Returns the innermost coroutine in a chain of coroutines that await each other, because only that one
    // can be resumed. If the object of an outer coroutine has been destroyed, returns the outer one, because
    // it has to be ended first.
    static Coroutine::Handle Innermost(Coroutine::Handle handle) {
        while (handle.promise().inner && !handle.promise().IsObjectDestroyed())
            handle = handle.promise().inner;
        return handle;
    }

    // Returns the coroutine that awaits `inner`.
    static Coroutine::Handle OuterOf(Coroutine::Handle inner, Coroutine::Handle outermost) {
        Coroutine::Handle handle = outermost;
        while (handle.promise().inner != inner) handle = handle.promise().inner;
        return handle;
    }

    // Whether the coroutine can continue at this point of the frame. Waits for a frame, a time or a condition
    // last at least until the next frame.
    bool IsWaitOver(Running& running, Wait::For point) {
        Coroutine::promise_type& promise = Innermost(running.coroutine.handle_).promise();
        const Wait& wait = promise.wait;
        if (point != Wait::For::Frame) return wait.kind == point;
        const bool hasBegunInThisFrame = promise.waitBeginFrame >= frameNumber_;
        if (hasBegunInThisFrame) return false;
        switch (wait.kind) {
            case Wait::For::Frame:
                return true;
            case Wait::For::GameTime:
                return gameTime_ >= promise.waitEnd;
            case Wait::For::Condition:
                try {
                    return wait.condition();
                } catch (...) {
                    promise.error = std::current_exception();  // the co_await throws it
                    return true;
                }
            default:
                return false;
        }
    }

    // Resumes the innermost coroutine. If it ends, the one that awaits it continues, and so on.
    void Resume(Running& running) {
        const Coroutine::Handle outermost = running.coroutine.handle_;
        ++resumeDepth_;
        for (;;) {
            const Coroutine::Handle current = Innermost(outermost);
            const bool isWaiting = RunToNextWait(current);
            if (isWaiting) {
                BeginWait(Innermost(outermost).promise());
                break;
            }
            if (current == outermost) {
                End(running);
                break;
            }
            if (!running.IsAlive()) break;
            OuterOf(current, outermost).promise().inner = nullptr;
        }
        --resumeDepth_;
    }

    // Returns false if the coroutine has ended, or can't continue because its object is destroyed.
    static bool RunToNextWait(Coroutine::Handle handle) {
        if (handle.promise().IsObjectDestroyed()) return false;
        handle.resume();
        return !handle.done();
    }

    void BeginWait(Coroutine::promise_type& promise) {
        promise.waitEnd = gameTime_ + promise.wait.seconds;
        promise.waitBeginFrame = frameNumber_;
    }

    void End(Running& running) {
        running.hasEnded = true;
        const auto state = std::exchange(running.state, nullptr);
        const std::exception_ptr error = running.coroutine.handle_.promise().error;
        if (error) onError_(error, state->owner.Get());
    }

    ErrorHandler onError_;
    std::vector<std::unique_ptr<Running>> running_;
    double gameTime_ = 0;
    long frameNumber_ = 0;
    int resumeDepth_ = 0;  // number of nested calls of Resume; coroutines are only freed while it's 0
};

}  // namespace engine
