#include "engine/ui/tween_player.h"

#include "engine/scene/class_info.h"
#include "engine/ui/tween.h"
#include "engine/ui/ui_event.h"

namespace engine {

FIELDS(TweenPlayer, void, group, finished)
METHODS(TweenPlayer, Play)
REGISTER_COMPONENT(TweenPlayer)

void TweenPlayer::Play(bool forward) {
    for (const auto& tween : Owner().FindAllInDescendants<Tween>())
        if (tween->group == group) tween->Restart(forward);
    waiting_.Stop();
    waiting_ = RunCoroutine(Wait());
}

Coroutine TweenPlayer::Wait() {
    co_await Until([this] {
        const auto all = Owner().FindAllInDescendants<Tween>();
        return std::none_of(all.begin(), all.end(),
                            [this](auto& t) { return t->group == group && t->Playing(); });
    });
    UiEvent::Raise(finished, *this);
}

}  // namespace engine
