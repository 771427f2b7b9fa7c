#include "client/hud/nhud_player_infomation.h"

#include <algorithm>

#include "client/data/tables/game_data.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_mobile_weapon_info.h"
#include "client/hud/nhud_weapon_change.h"
#include "client/login/my_info.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/scene/class_info.h"
#include "engine/ui/progress_bar.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(NHUDPlayerInfomation, NHUDBase, PlayerHp, PlayerAP, PlayerHpText, PlayerApText, UserName,
       _characterThumbnail, _bombMark)
REGISTER_COMPONENT(NHUDPlayerInfomation)

void NHUDPlayerInfomation::OnInit() {
    SetC4Slot(false);
    SetText(UserName, MyInfo::Instance().NickName);
}

void NHUDPlayerInfomation::AddPacketListner() {
    Subscribe<SYNC_ROUND_START_READY>("SYNC_ROUND_START_READY", [this](const auto&) { InitWeaponSlot(); });
}

// Shows a value of 0 to 100, such as health, as a bar and as a number.
static void ShowOnBar(const Ref<ProgressBar>& bar, const Ref<Label>& number, int value) {
    constexpr float kMaxValue = 100;
    SetText(number, std::to_string(std::max(value, 0)));
    if (bar) bar->value = static_cast<float>(value) / kMaxValue;
}

// Shows the player's portrait, health and armour. The bar is red while health is low.
void NHUDPlayerInfomation::OnUpdate() {
    constexpr float kLowHealth = 0.5f;  // fraction of the full bar
    const auto myCharacter = hud::MyCharacter();
    if (!myCharacter) return;
    const int health = myCharacter->replicationData._hp, armour = myCharacter->replicationData._ap;
    ShowPortrait(myCharacter->characterID);
    ShowOnBar(PlayerHp, PlayerHpText, health);
    ShowOnBar(PlayerAP, PlayerApText, armour);
    if (PlayerHp) hud::SetColour(PlayerHp->bar, PlayerHp->value < kLowHealth ? hud::kRed : hud::kWhite);
}

// The portrait is only loaded when the mode has given the player another character.
void NHUDPlayerInfomation::ShowPortrait(int characterID) {
    if (characterID == _shownCharacterID) return;
    _shownCharacterID = characterID;
    if (const auto* character = QivData::GameData::FindItem(characterID))
        hud::ShowPicture(_characterThumbnail, character->LobbyIcon);
}

void NHUDPlayerInfomation::InitWeaponSlot() {
    if (const auto slots = NHUDManager::Find<NHUDMobileWeaponInfo>()) slots->UpdateInfomation();
}
void NHUDPlayerInfomation::SetC4Slot(bool isGet) { SetActive(_bombMark, isGet); }
