#include "engine/ui/tween_player.h"

#include "engine/scene/class_info.h"
#include "engine/ui/tween.h"
#include "engine/ui/ui_event.h"

namespace engine {

FIELDS(TweenPlayer, void, group, finished)
METHODS(TweenPlayer, Play)
REGISTER_COMPONENT(TweenPlayer)

// Starts all tweens of the group from their start value or, backwards, from their end value.
void TweenPlayer::Play(bool forward) {
    for (const auto& tween : Owner().FindAllInDescendants<Tween>())
        if (tween->group == group) tween->Restart(forward);
    waiting_.Stop();
    waiting_ = RunCoroutine(WaitForTweens());
}

// Raises `finished` when no tween of the group is playing any more.
Coroutine TweenPlayer::WaitForTweens() {
    co_await Until([this] {
        const auto tweens = Owner().FindAllInDescendants<Tween>();
        return std::none_of(tweens.begin(), tweens.end(),
                            [this](auto& tween) { return tween->group == group && tween->IsPlaying(); });
    });
    UiEvent::Raise(finished, *this);
}

}  // namespace engine
