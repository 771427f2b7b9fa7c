/*
 * Keeps one process-wide list of the things that currently offer themselves for use. Make adds a
 * thing and can show a prompt for it, and Withdraw takes it off again. UseButton shows its button
 * as long as the list has an entry. A press goes through Take, which stores the frame number, and
 * Taken hands that press out once.
 */
#include "client/world/map/use_offer.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/match/match_view.h"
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

void UseOffer::Make(const Component& thing, int prompt) {
    constexpr int kHand = 110659;  // on the button for a thumb
    const auto client = Define::QivClient();
    const GamePlayer* player = client ? client->GetGamePlayer() : nullptr;
    // An offer made before the player died is taken back here when the thing calls again.
    if (player && player->GetDeadState()) return Withdraw(thing);
    auto& things = Offers::Now().things;
    // Repeated calls for a listed thing end here, so its prompt is requested once per offer.
    if (std::ranges::count(things, Ref(&thing)) > 0) return;
    things.emplace_back(&thing);
    if (prompt < 0) return;
    const std::string how = Controls::Instance().usesTouch ? UILabelEx::GetString(kHand) : NameOfKey('e');
    MatchView::Now().prompted(Format(UILabelEx::GetString(prompt), how), 0);
}

void UseOffer::Withdraw(const Component& thing) {
    auto& things = Offers::Now().things;
    // The prompt stays while another thing still offers itself.
    if (std::erase(things, Ref(&thing)) == 0 || Stands()) return;
    MatchView::Now().promptWithdrawn();
}

bool UseOffer::Stands() {
    auto& things = Offers::Now().things;
    // Drops entries whose component is gone, so they can't keep the button visible.
    std::erase_if(things, [](const auto& thing) { return !thing; });
    return !things.empty();
}

void UseOffer::Take() { Offers::Now().taken = World::current->clock.frame; }

bool UseOffer::Taken() {
    // Reading clears the press even if it is too old. A press in frame 100 counts in frames 100
    // and 101, but not in 102.
    const long taken = std::exchange(Offers::Now().taken, -1);
    return taken >= 0 && World::current->clock.frame - taken <= 1;  // whoever runs before the player's keys
}

void UseButton::Use() {
    if (QivClient::CanInputPlayer()) UseOffer::Take();
}

void UseButton::OnFrame() {
    if (button && button->IsLocallyActive() != UseOffer::Stands()) button->SetActive(UseOffer::Stands());
}
