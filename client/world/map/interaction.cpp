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
#include "engine/core/process_state.h"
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

struct Offers {
    std::vector<Ref<const Component>> things;
    long taken = -1;  // in that frame, and not yet given

    static Offers& Now() { return ProcessState::Of<Offers>(); }
};

}  // namespace

void Interaction::Offer(const Component& thing, int prompt) {
    constexpr int kHand = 110659;  // on the button for a thumb
    const auto client = Define::QivClient();
    const GamePlayer* player = client ? client->GetGamePlayer() : nullptr;
    if (player && player->GetDeadState()) return Withdraw(thing);
    auto& things = Offers::Now().things;
    if (std::ranges::count(things, Ref(&thing)) > 0) return;
    things.emplace_back(&thing);
    if (prompt < 0) return;
    const std::string how = Controls::Instance().usesTouch ? UILabelEx::GetString(kHand) : KeyName('e');
    MatchEvents::Instance().promptShown(Format(UILabelEx::GetString(prompt), how), 0);
}

void Interaction::Withdraw(const Component& thing) {
    auto& things = Offers::Now().things;
    if (std::erase(things, Ref(&thing)) == 0 || IsAvailable()) return;
    MatchEvents::Instance().promptHidden();
}

bool Interaction::IsAvailable() {
    auto& things = Offers::Now().things;
    std::erase_if(things, [](const auto& thing) { return !thing; });
    return !things.empty();
}

void Interaction::RequestUse() { Offers::Now().taken = World::current->clock.frame; }

bool Interaction::ConsumeUse() {
    const long taken = std::exchange(Offers::Now().taken, -1);
    return taken >= 0 && World::current->clock.frame - taken <= 1;  // whoever runs before the player's keys
}

void UseButton::Use() {
    if (QivClient::CanInputPlayer()) Interaction::RequestUse();
}

void UseButton::OnFrame() {
    if (button && button->IsLocallyActive() != Interaction::IsAvailable())
        button->SetActive(Interaction::IsAvailable());
}
