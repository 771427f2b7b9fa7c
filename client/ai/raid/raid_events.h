// What a raid announces besides what every match does (client/match/match_events.h). Who shows it is listed
// in the same place.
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

struct ReviveMenu {  // where the fallen may buy another life
    virtual ~ReviveMenu() = default;
    virtual bool IsRevivePopupActive() const = 0;  // he has not decided
};

class RaidEvents : public engine::Object {
public:
    template <class... Args>
    using Signal = engine::Signal<Args...>;
    using Players = std::vector<engine::Ref<Game3rdPlayer>>;

    static RaidEvents& Instance();

    engine::Ref<ReviveMenu> reviveMenu;  // none outside a match

    Signal<int, int, const std::string&> stageStarted;  // its title and message, by number, and the picture
    Signal<> goalsCleared;
    Signal<MapTool::eStageClearCondition, int> goal;
    Signal<int> goalProgressChanged;
    Signal<int> stageTimeUpdated;        // of the stage; told again and again
    Signal<int, int> killCountsChanged;  // his own and the team's; a negative number leaves what was
    Signal<const Players&> table, rankingChanged;  // the best first

    Signal<const std::string&, int, int, int> bossHealthShown;  // picture, name, most and present health
    Signal<int, int> bossHealthChanged;                         // the last two
    Signal<> bossHealthHidden;

    Signal<float> reviveOffered;    // for so many seconds
    Signal<int> reviveTimeUpdated;  // told again and again
    Signal<> reviveWithdrawn;
    Signal<const std::string&> playerRevived;  // another player
    Signal<ItemFuncType> consumableFound;
};

}  // namespace PVE
