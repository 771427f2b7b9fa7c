#include "client/world/map/interaction.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/input/match_keys.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(UseButton, void, button)
METHODS(UseButton, Use)
REGISTER_COMPONENT(UseButton)

namespace {

constexpr int kUseButtonName = 110659;  // "the hand"
constexpr long kNever = -1;

struct InteractionState {
    std::vector<Ref<const Component>> objects;  // what the player can use now
    long useFrame = kNever;                     // frame in which the player pressed "use"; kNever if consumed

    static InteractionState& Instance() { return GlobalObjects::Get<InteractionState>(); }
};

bool IsLocalPlayerDead() {
    const auto client = Define::QivClient();
    const GamePlayer* player = client ? client->GetGamePlayer() : nullptr;
    return player && player->GetDeadState();
}

// Shows a text, and inserts the name of the key or touch button that the player has to press.
void ShowPrompt(int textId) {
    constexpr float kUntilHidden = 0;  // a duration of 0 shows the text until it is hidden
    const std::string control =
        Controls::Instance().usesTouch ? UILabelEx::GetString(kUseButtonName) : KeyName('e');
    MatchEvents::Instance().promptShown(Format(UILabelEx::GetString(textId), control), kUntilHidden);
}

}  // namespace

// Lets the player use an object, such as a button, and shows how: `prompt` is the id of the text, or -1 for
// none. Objects call this function in each frame; if the object is offered already, the call does nothing.
// Dead players can't use objects.
void Interaction::Offer(const Component& object, int prompt) {
    if (IsLocalPlayerDead()) return Withdraw(object);
    auto& objects = InteractionState::Instance().objects;
    const bool isOffered = std::ranges::count(objects, Ref(&object)) > 0;
    if (isOffered) return;
    objects.emplace_back(&object);
    const bool hasPrompt = prompt >= 0;
    if (hasPrompt) ShowPrompt(prompt);
}

// The prompt disappears with the last object that can be used.
void Interaction::Withdraw(const Component& object) {
    auto& objects = InteractionState::Instance().objects;
    const bool wasOffered = std::erase(objects, Ref(&object)) > 0;
    if (wasOffered && !IsAvailable()) MatchEvents::Instance().promptHidden();
}

bool Interaction::IsAvailable() {
    auto& objects = InteractionState::Instance().objects;
    std::erase_if(objects, [](const auto& object) { return !object; });
    return !objects.empty();
}

void Interaction::RequestUse() { InteractionState::Instance().useFrame = World::current->clock.frameNumber; }

// A press also counts in the next frame: objects that are updated earlier in the frame than the player's
// input would miss it otherwise.
bool Interaction::ConsumeUse() {
    const long useFrame = std::exchange(InteractionState::Instance().useFrame, kNever);
    return useFrame != kNever && World::current->clock.frameNumber - useFrame <= 1;
}

void UseButton::Use() {
    if (QivClient::CanInputPlayer()) Interaction::RequestUse();
}

void UseButton::OnFrame() {
    if (button && button->IsLocallyActive() != Interaction::IsAvailable())
        button->SetActive(Interaction::IsAvailable());
}
