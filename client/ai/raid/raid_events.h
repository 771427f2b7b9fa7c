// Events that only raids have, besides those of every match in client/match/match_events.h. The HUD shows
// them: client/hud/nhud_manager_bindings.cpp connects each event to a widget.
#pragma once

#include <string>
#include <vector>

#include "engine/core/signal.h"

class Game3rdPlayer;
enum class ItemFuncType : int;
namespace MapTool {
enum class eStageClearCondition : int;
}

namespace PVE {

// The menu in which a dead player decides whether he pays a coin for his revival.
struct ReviveMenu {
    virtual ~ReviveMenu() = default;
    virtual bool IsRevivePopupActive() const = 0;  // the player hasn't decided yet
};

class RaidEvents : public engine::Object {
public:
    template <class... Args>
    using Signal = engine::Signal<Args...>;
    using Players = std::vector<engine::Ref<Game3rdPlayer>>;

    static RaidEvents& Instance();

    engine::Ref<ReviveMenu> reviveMenu;  // null outside a match

    // ---- the stage and its goals ----

    Signal<int, int, const std::string&> stageStarted;     // text ids of title and message, icon name
    Signal<> goalsReset;                                   // the HUD forgets the goals of the last stage
    Signal<MapTool::eStageClearCondition, int> goalAdded;  // a goal, and the seconds or kills it requires
    Signal<int> goalProgressChanged;                       // kills in this stage
    Signal<int> stageTimeUpdated;                          // seconds left, sent repeatedly

    // ---- scores ----

    Signal<int, int> killCountsChanged;  // the local player's and the team's kills; negative: unchanged
    Signal<const Players&> scoreboardChanged, rankingChanged;  // the players, sorted by score

    // ---- the boss ----

    Signal<const std::string&, int, int, int>
        bossHealthShown;                 // thumbnail, name's text id, max. and current health
    Signal<int, int> bossHealthChanged;  // maximum and current health
    Signal<> bossHealthHidden;

    // ---- revival and items ----

    Signal<float> reviveOffered;               // seconds that the local player has to decide
    Signal<int> reviveTimeUpdated;             // seconds left, sent repeatedly
    Signal<> reviveOfferEnded;                 // closes the menu of the offer
    Signal<const std::string&> playerRevived;  // the name of another player
    Signal<ItemFuncType> consumableFound;      // what the item does
};

}  // namespace PVE
