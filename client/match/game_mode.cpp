#include "client/match/game_mode.h"

#include "client/data/tables/game_data.h"
#include "client/hud/nhud_manager.h"
#include "client/items/item_manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/player/game_player.h"
#include "engine/core/process_state.h"
#include "engine/scene/scene_object.h"

using namespace engine;
using QivData::GameData;
using QivServerCommon::LobbyProtocol::UserEquipData;

struct GameMode::State {
    std::map<std::string, PlayerData> playerDatas;
};

std::map<std::string, GameMode::PlayerData>& GameMode::playerDatas() {
    return ProcessState::Of<State>().playerDatas;
}

Ref<GamePlayer> GameMode::GetGamePlayer() const { return _gamePlayer; }
Ref<NHUDManager> GameMode::GetGameHud() const { return _gameHud; }

void GameMode::SetShowGameHudRoot(bool show) {
    if (const auto* hud = _gameHud.Get()) hud->Owner().SetActive(show);
}

// ---- equipment ----

void GameMode::SetPlayerEquipData(const std::vector<UserEquipData>& list) {
    playerDatas().clear();
    for (const UserEquipData& user : list) SetPlayerEquipData(user);
}

// Weapons come first, by slot; after them costumes, which know themselves where they are worn.
GameMode::PlayerData& GameMode::SetPlayerEquipData(const UserEquipData& user) {
    PlayerData& data = playerDatas()[user.UKey];
    data.Init();
    data._characterID = user.CID;
    const auto* items = GameData::getItemInfoTable();
    const auto* costumes = GameData::getInCostumeTable();
    for (std::size_t i = 0; i < user.BID.size(); ++i) {
        if (i < ItemManager::MaxWeaponSlot) {
            data._weaponIDs[i] = user.BID[i];
            continue;
        }
        const auto* item = items ? items->GetItem(user.BID[i]) : nullptr;
        if (const auto* costume = item && costumes ? costumes->GetItem(item->LinkID) : nullptr)
            data._armors[static_cast<eEquipSlot>(costume->EquipSlot)] = user.BID[i];
    }
    return data;
}
