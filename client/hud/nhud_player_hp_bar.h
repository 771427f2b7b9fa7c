// Names above the heads: of one's own team always, of an enemy while the player aims at him.
#pragma once

#include <map>
#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDHpBarProp : public engine::Component {
public:
    engine::Ref<engine::Label> PlayerName;
    HAS_FIELDS(NHUDHpBarProp)
};

class NHUDPlayerHpBar : public NHUDBase {
public:
    engine::Ref<NHUDHpBarProp> Origin;
    HAS_FIELDS(NHUDPlayerHpBar)

    void OnPlayerIn(int characterIndex);
    bool HasNamePlate(int characterIndex) const { return playerHpBarList.contains(characterIndex); }

    void OnInit() override;
    void OnUpdate() override;
    void ExitWorld() override;

private:
    void ShowAimedEnemyName(int characterIndex);
    void HideAimedEnemyName();

    std::map<int, engine::Ref<NHUDHpBarProp>> playerHpBarList;  // by character index
    std::vector<engine::Ref<NHUDHpBarProp>> Offlist;
    int lastAimedIndex = -1;
};

// The enemy's name beside the cross-hair, where none stands above his head: it fades in and out.
class NHUDPlayerName : public NHUDBase {
public:
    engine::Ref<engine::Label> UserNameLabel;
    HAS_FIELDS(NHUDPlayerName)

    void OnInit() override;
    void OnUpdate() override;

private:
    int alpSetting = 0;  // 0 to 3
};
