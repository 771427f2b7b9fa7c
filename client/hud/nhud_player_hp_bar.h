// Shows names over the players' heads: teammates always have a name, enemies only while the player aims at
// them.
#pragma once

#include <map>
#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}
class Game3rdPlayer;

class NHUDHpBarProp : public engine::Component {  // a name plate
public:
    engine::Ref<engine::Label> PlayerName;
    HAS_FIELDS(NHUDHpBarProp)
};

class NHUDPlayerHpBar : public NHUDBase {
public:
    engine::Ref<NHUDHpBarProp> Origin;
    HAS_FIELDS(NHUDPlayerHpBar)

    void OnPlayerIn(int characterIndex);  // creates the player's name plate; deathmatches have none
    bool HasNamePlate(int characterIndex) const { return playerHpBarList.contains(characterIndex); }

    void OnInit() override;
    void OnUpdate() override;
    void ExitWorld() override;

private:
    class NameLayout;
    void RemoveUnusedPlates();
    void UpdateNamePlate(NHUDHpBarProp& plate, const Game3rdPlayer& player, const Game3rdPlayer& viewer,
                         NameLayout& layout) const;
    bool IsNameVisible(const Game3rdPlayer& player, const Game3rdPlayer& viewer, bool isInView) const;
    void ShowAimedEnemyName(int characterIndex);
    void HideAimedEnemyName();

    std::map<int, engine::Ref<NHUDHpBarProp>> playerHpBarList;  // by character index
    std::vector<engine::Ref<NHUDHpBarProp>> Offlist;            // hidden name plates to use again
    int lastAimedIndex = -1;  // character index of the enemy that the player aims at, or -1
};

// Shows the name of the aimed enemy beside the cross-hair in modes where enemies have no name plate.
class NHUDPlayerName : public NHUDBase {
public:
    engine::Ref<engine::Label> UserNameLabel;
    HAS_FIELDS(NHUDPlayerName)

    void OnInit() override;
    void OnUpdate() override;

private:
    void FadeOneStep(bool isShown);

    int alpSetting = 0;  // how far the name has faded in: 0 is invisible, 3 is the end of the fade
};
