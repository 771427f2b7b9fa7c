// The list of all players with their scores, beside the whole map. The Tab key shows it.
#pragma once

#include <vector>

#include "client/hud/nhud_window.h"

namespace engine {
class Grid;
class Label;
}  // namespace engine
class Game3rdPlayer;
class NHUDWideMap;
class RankUI;
class UILabelEx;

class NHUDTabPlayerSlot : public engine::Component {  // the row of a player
public:
    engine::Ref<engine::Label> UserName, KDA, Score;
    engine::Ref<engine::SceneObject> isMe;
    engine::Ref<RankUI> Rank;
    HAS_FIELDS(NHUDTabPlayerSlot)

    void UpdateTabUIScore(const Game3rdPlayer& player);
};

class NHUDTabBoard : public NHUDWindow {
public:
    engine::Ref<engine::SceneObject> TMTDRoot, DMRoot;  // lists for two teams, and the list of deathmatches
    engine::Ref<engine::Grid> RedslotRoot, BlueslotRoot, DMslotRoot;
    engine::Ref<UILabelEx> MapNameText;
    engine::Ref<NHUDTabPlayerSlot> OriginSlot;
    engine::Ref<NHUDWideMap> Map;
    HAS_FIELDS(NHUDTabBoard)

    void Show() override;
    void OnInit() override;
    void AddPacketListner() override;
    void OnUpdate() override;
    void OnMsgSCPlayerIn(int, int) { OnUpdate(); }

private:
    using Players = std::vector<engine::Ref<Game3rdPlayer>>;
    using Slots = std::vector<engine::Ref<NHUDTabPlayerSlot>>;
    void FillList(Slots& slots, const engine::Ref<engine::Grid>& grid, const Players& ranking);

    Slots RedSlotPool, BlueSlotPool, DMSlotPool;
};

// The ranking of a deathmatch, at the side of the screen.
class NHUDDMRank : public NHUDBase {
public:
    engine::Ref<engine::Label> Origin;  // a line of the ranking; copied for each player
    engine::Ref<engine::Label> Num;     // the rank of the local player
    engine::Ref<engine::Grid> SlotRoot;
    HAS_FIELDS(NHUDDMRank)

    void OnInit() override;
    void OnUpdate() override;

private:
    void ShowRanking(const std::vector<engine::Ref<Game3rdPlayer>>& ranking);
    void ShowOwnRank(const std::vector<engine::Ref<Game3rdPlayer>>& ranking);

    std::vector<engine::Ref<engine::Label>> OnList;  // the lines, the best player first
};
