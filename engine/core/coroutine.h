// Coroutines: long work written as one function that waits.
//
//     Coroutine Door::CloseLater() {
//         co_await Seconds(1.5f);
//         while (!Shut()) { Turn(); co_await NextFrame(); }
//         co_await PlayAnimation("shut");       // another Coroutine, run to its end
//     }
//
// Take parameters by value: a reference may be gone when the coroutine goes on.
#pragma once

#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "engine/core/ref.h"

namespace engine {

// What a coroutine waits for. The deadline lives in the coroutine, so waits can be shared.
struct Wait {
    enum class For { Frame, EndOfFrame, PhysicsStep, GameTime, Condition };
    For what = For::Frame;
    double seconds = 0;
    std::function<bool()> done;
};

inline Wait NextFrame() { return {}; }
inline Wait EndOfFrame() { return {Wait::For::EndOfFrame, 0, {}}; }
inline Wait PhysicsStep() { return {Wait::For::PhysicsStep, 0, {}}; }
inline Wait Seconds(double seconds) {
    return seconds > 0 ? Wait{Wait::For::GameTime, seconds, {}} : NextFrame();
}
inline Wait Until(std::function<bool()> done) { return {Wait::For::Condition, 0, std::move(done)}; }

class Coroutine {
public:
    struct promise_type;
    using Frame = std::coroutine_handle<promise_type>;

    explicit Coroutine(Frame frame) : frame_(frame) {}
    Coroutine(Coroutine&& other) noexcept : frame_(std::exchange(other.frame_, nullptr)) {}
    Coroutine& operator=(Coroutine&& other) noexcept {
        std::swap(frame_, other.frame_);
        return *this;
    }
    ~Coroutine() {
        if (frame_) frame_.destroy();
    }

private:
    friend class CoroutineScheduler;
    Frame frame_;
};

struct Coroutine::promise_type {
    struct Waiting;
    struct Nested;

    Wait wait;
    double due = 0;          // game time at which `wait` ends
    long frame = 0;          // in which `wait` began
    Frame inner;             // the coroutine this one runs to its end
    Ref<const Object> self;  // whose method this is
    bool isMethod = false;
    std::exception_ptr error;

    promise_type() = default;
    template <class Self, class... Args>  // the compiler passes a method's object first
    explicit promise_type(Self& object, Args&...) {
        if constexpr (std::is_base_of_v<Object, Self>) self = &object, isMethod = true;
    }
    bool Orphaned() const { return isMethod && !self; }

    Coroutine get_return_object() { return Coroutine(Frame::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_always final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { error = std::current_exception(); }
    Waiting await_transform(Wait next);
    Nested await_transform(Coroutine routine);
};

// An error in the condition it waits for comes out of the co_await.
struct Coroutine::promise_type::Waiting : std::suspend_always {
    promise_type& of;

    void await_resume() {
        if (auto error = std::exchange(of.error, nullptr)) std::rethrow_exception(error);
    }
};

inline Coroutine::promise_type::Waiting Coroutine::promise_type::await_transform(Wait next) {
    wait = std::move(next);
    return {{}, *this};
}

// Runs the inner coroutine at once up to its first wait; an error in it comes out of the co_await.
struct Coroutine::promise_type::Nested {
    Coroutine routine;
    promise_type& outer;

    bool await_ready() {
        routine.frame_.resume();
        return routine.frame_.done();
    }
    void await_suspend(Frame) { outer.inner = routine.frame_; }
    void await_resume() {
        outer.inner = nullptr;
        auto& ended = routine.frame_.promise();
        if (ended.error) std::rethrow_exception(ended.error);
        if (!routine.frame_.done()) ThrowMissing(typeid(Object));  // its object went first
    }
};

inline Coroutine::promise_type::Nested Coroutine::promise_type::await_transform(Coroutine routine) {
    return {std::move(routine), *this};
}

// A started coroutine, for asking whether it runs and for stopping it. A stale handle is harmless.
class CoroutineHandle {
public:
    CoroutineHandle() = default;
    bool IsRunning() const {
        const auto state = state_.lock();
        return state && !state->stopped && state->owner;
    }
    void Stop() {
        if (auto state = state_.lock()) state->stopped = true;
        state_.reset();
    }

private:
    friend class CoroutineScheduler;
    struct State {
        Ref<const Object> owner;
        bool stopped = false;
    };
    explicit CoroutineHandle(std::shared_ptr<State> state) : state_(state) {}
    std::weak_ptr<State> state_;
};

// All running coroutines, resumed at four points of the frame. A coroutine may stop itself, start
// others, or destroy its owner: it runs on to its next wait and is then dropped.
class CoroutineScheduler {
public:
    using ErrorSink = std::function<void(std::exception_ptr error, const Object* owner)>;
    explicit CoroutineScheduler(ErrorSink onError) : onError_(std::move(onError)) {}

    // Runs the coroutine at once up to its first wait.
    CoroutineHandle Start(const Object* owner, Coroutine routine) {
        auto running = std::make_unique<Running>(owner, std::move(routine));
        CoroutineHandle handle(running->state);
        Running& now = *running;
        running_.push_back(std::move(running));
        Resume(now);
        return now.finished ? CoroutineHandle() : handle;
    }

    void StopAll(const Object* owner) {
        for (auto& running : running_)
            if (running->Live() && running->state->owner == owner) running->state->stopped = true;
    }

    // First in each frame: waits that begin from here on count from this time.
    void BeginFrame(double gameTime) {
        now_ = gameTime;
        ++frame_;
    }

    // Resumes what waits for `point`; waits on time and conditions are looked at with the frame.
    void Run(Wait::For point) {
        const std::size_t count = running_.size();  // coroutines started now wait for the next round
        for (std::size_t i = 0; i < count; ++i) {
            Running& running = *running_[i];
            if (running.Live() && Due(running, point) && running.Live()) Resume(running);
        }
        if (depth_ == 0) Sweep();
    }

    // Ends what belongs to objects that are gone and frees it. The engine calls it before it frees
    // the memory of destroyed objects: what stands in a coroutine's scope may still use its object.
    void Sweep() {
        for (std::size_t i = 0; i < running_.size(); ++i)
            if (running_[i]->Live() && Innermost(running_[i]->routine.frame_).promise().Orphaned())
                Resume(*running_[i]);
        std::vector<std::unique_ptr<Running>> ended;
        for (auto& running : running_)
            if (!running->Live()) ended.push_back(std::move(running));
        std::erase(running_, nullptr);
        // `ended` goes last: destructors in a coroutine's scope may start and stop coroutines.
    }

private:
    struct Running {
        Running(const Object* owner, Coroutine routine)
            : routine(std::move(routine)), state(new CoroutineHandle::State{owner}) {}
        bool Live() const { return !finished && !state->stopped && state->owner; }

        Coroutine routine;
        std::shared_ptr<CoroutineHandle::State> state;
        bool finished = false;
    };

    // The one that waits, or the first whose object is gone.
    static Coroutine::Frame Innermost(Coroutine::Frame frame) {
        while (frame.promise().inner && !frame.promise().Orphaned()) frame = frame.promise().inner;
        return frame;
    }

    bool Due(Running& running, Wait::For point) {
        Coroutine::promise_type& promise = Innermost(running.routine.frame_).promise();
        if (point != Wait::For::Frame) return promise.wait.what == point;
        if (promise.frame >= frame_) return false;  // what begins in a frame goes on in the next
        switch (promise.wait.what) {
            case Wait::For::Frame:
                return true;
            case Wait::For::GameTime:
                return now_ >= promise.due;
            case Wait::For::Condition:
                try {
                    return promise.wait.done();
                } catch (...) {
                    promise.error = std::current_exception();
                    return true;
                }
            default:
                return false;
        }
    }

    // Resumes the innermost coroutine, then each outer one whose inner coroutine has ended.
    void Resume(Running& running) {
        ++depth_;
        Coroutine::Frame outermost = running.routine.frame_;
        for (;;) {
            Coroutine::Frame frame = Innermost(outermost);
            const bool orphaned = frame.promise().Orphaned();
            if (!orphaned) frame.resume();
            if (!orphaned && !frame.done()) {
                auto& waiting = Innermost(outermost).promise();
                waiting.due = now_ + waiting.wait.seconds;
                waiting.frame = frame_;
                break;
            }
            if (frame == outermost) {
                running.finished = true;
                const auto state = std::exchange(running.state, nullptr);
                if (frame.promise().error) onError_(frame.promise().error, state->owner.Get());
                break;
            }
            if (!running.Live()) break;
            Outer(outermost, frame).promise().inner = nullptr;
        }
        --depth_;
    }

    static Coroutine::Frame Outer(Coroutine::Frame frame, Coroutine::Frame inner) {
        while (frame.promise().inner != inner) frame = frame.promise().inner;
        return frame;
    }

    ErrorSink onError_;
    std::vector<std::unique_ptr<Running>> running_;
    double now_ = 0;
    long frame_ = 0;
    int depth_ = 0;  // above 0 while a coroutine's code runs: no frame may be freed then
};

}  // namespace engine
