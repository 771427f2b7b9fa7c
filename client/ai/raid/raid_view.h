// What a raid announces besides what every match does (client/match/match_view.h). Who shows it is listed in
// the same place.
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

class RaidView : public engine::Object {
public:
    template <class... Args>
    using Signal = engine::Signal<Args...>;
    using Players = std::vector<engine::Ref<Game3rdPlayer>>;

    static RaidView& Now();

    engine::Ref<ReviveMenu> reviveMenu;  // none outside a match

    Signal<int, int, const std::string&> stageBegins;  // its title and message, by number, and the picture
    Signal<> goalsGone;
    Signal<MapTool::eStageClearCondition, int> goal;
    Signal<int> goalCount;
    Signal<int> timeLeft;                 // of the stage; told again and again
    Signal<int, int> kills;               // his own and the team's; a negative number leaves what was
    Signal<const Players&> table, ranks;  // the best first

    Signal<const std::string&, int, int, int> bossAppears;  // picture, name, most and present health
    Signal<int, int> bossHealth;                            // the last two
    Signal<> bossGone;

    Signal<float> reviveOffered;  // for so many seconds
    Signal<int> reviveTimeLeft;   // told again and again
    Signal<> reviveWithdrawn;
    Signal<const std::string&> revived;  // another player
    Signal<ItemFuncType> found;
};

}  // namespace PVE
