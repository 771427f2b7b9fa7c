#include "client/hud/nhud_tab_board.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/rank_ui.h"
#include "client/data/tables/game_data.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_score_board.h"
#include "client/match/qiv_scene_manager.h"
#include "client/match/team_modes.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/grid.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(NHUDTabPlayerSlot, void, UserName, KDA, Score, isMe, Rank)
FIELDS(NHUDTabBoard, NHUDWindow, TMTDRoot, DMRoot, RedslotRoot, BlueslotRoot, DMslotRoot, MapNameText,
       OriginSlot, Map)
FIELDS(NHUDDMRank, NHUDBase, Origin, Num, SlotRoot)
REGISTER_COMPONENT(NHUDTabPlayerSlot)
REGISTER_COMPONENT(NHUDTabBoard)
REGISTER_COMPONENT(NHUDDMRank)

// ---- the table ----

void NHUDTabPlayerSlot::UpdateTabUIScore(const Game3rdPlayer& player) {
    const ReplicationData& counts = player.replicationData;
    const bool mine = hud::My3rdPlayer().Get() == &player;
    SetActive(isMe, mine);
    SetText(UserName, player.strUserName);
    SetText(KDA, Format("{0}/{1}", counts._kill, counts._death));
    SetText(Score, Format("{0:N0}", counts._score));
    if (Rank) Rank->UpdateUI(player.exp);
}

void NHUDTabBoard::OnInit() {
    Hide();
    const bool isAlone = hud::DeathmatchMode();
    SetActive(DMRoot, isAlone);
    SetActive(TMTDRoot, !isAlone);
    SetActive(OriginSlot, false);
    const auto* maps = QivData::GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(Define::QivClient()->QivSceneManager().curMapIndex) : nullptr;
    hud::SetStringID(MapNameText, map ? map->NameStringID : -1);
}

void NHUDTabBoard::AddPacketListner() {
    using enum QivInputCommand;
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::DOWN, {this, &NHUDTabBoard::ShowOnKeyPress});
    QivInputManager::RegKeyEvent(StatusBoard, ButtonState::UP, {this, &NHUDTabBoard::Hide});
}

void NHUDTabBoard::Show() {
    NHUDWindow::Show();
    OnUpdate();
    if (Map) Map->OnUpdate();
}

void NHUDTabBoard::OnUpdate() {
    const GameMode* mode = hud::Mode();
    if (!mode || !IsShown()) return;
    if (const auto* alone = hud::DeathmatchMode()) return Fill(DMSlotPool, DMslotRoot, alone->GetUserRank());
    Fill(RedSlotPool, RedslotRoot, mode->GetUserRank(0));
    Fill(BlueSlotPool, BlueslotRoot, mode->GetUserRank(1));
}

void NHUDTabBoard::Fill(Slots& slots, const Ref<Grid>& grid, const Players& ranked) {
    if (!OriginSlot || !grid) return;
    while (slots.size() < ranked.size())
        slots.push_back(Copy(&OriginSlot->Owner(), &grid->Owner())->Get<NHUDTabPlayerSlot>());
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const auto player = i < ranked.size() ? ranked[i] : nullptr;
        SetActive(slots[i], bool(player));
        if (player) slots[i]->UpdateTabUIScore(*player);
    }
}

// ---- everybody alone ----

void NHUDDMRank::OnInit() {
    constexpr std::size_t kLines = 15;
    SetActive(Origin, false);
    if (!hud::DeathmatchMode() || !Origin || !SlotRoot) return Hide();
    Show();
    while (OnList.size() < kLines) OnList.push_back(Copy(&Origin->Owner(), &SlotRoot->Owner())->Get<Label>());
}

// Who has killed as many shares a rank; his own place is the one that the result will go by.
void NHUDDMRank::OnUpdate() {
    const auto* alone = hud::DeathmatchMode();
    if (!alone) return;
    constexpr std::size_t kOneColumn = 6;
    const auto& ranked = alone->GetUserRank();
    if (SlotRoot) SlotRoot->columns = ranked.size() > kOneColumn ? 2 : 1;
    std::size_t rank = 0;
    for (std::size_t i = 0; i < OnList.size(); ++i) {
        const auto player = i < ranked.size() ? ranked[i] : nullptr;
        SetActive(OnList[i], bool(player));
        if (!player) continue;
        if (i == 0 || !ranked[i - 1] || ranked[i - 1]->replicationData._kill != player->replicationData._kill)
            rank = i + 1;
        const bool mine = player == hud::My3rdPlayer();
        SetText(OnList[i], Format("{0}  {1}", static_cast<int>(rank), player->strUserName));
        hud::SetColour(OnList[i], mine ? hud::kHighlight : hud::kWhite);
        if (const auto kills = OnList[i]->Owner().Child("kills"))
            SetText(kills->Get<Label>(), std::to_string(player->replicationData._kill));
        const auto isBetter = [&](const auto& other) { return GameMode::SortUserScore(other, player); };
        if (mine) SetText(Num, std::to_string(1 + std::ranges::count_if(ranked, isBetter)));
    }
}
