/*
 * Lights the heart of the local player's team, from the character or from the server's enter
 * message, and writes the two teams' counts with the player's own first.
 */
#include "client/hud/nhud_remain_player.h"

#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_tab_board.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(NHUDRemainPlayer, NHUDBase, hearts, MyteamScore, OtherteamScore)
REGISTER_COMPONENT(NHUDRemainPlayer)

void NHUDRemainPlayer::ShowHeart(int team) {
    // Exactly one heart stays on: team 1 shows hearts[1] and hides the others. A number outside
    // the list hides them all.
    for (std::size_t i = 0; i < hearts.size(); ++i) SetActive(hearts[i], static_cast<int>(i) == team);
}

void NHUDRemainPlayer::SetTeam() {
    if (const auto myCharacter = hud::MyCharacter()) ShowHeart(myCharacter->team);
}

void NHUDRemainPlayer::SetTeamRemain(int red, int blue) {
    // Anyone not on the red team gets blue's count as their own.
    const bool isRed = hud::MyTeam() == hud::kRedTeam;
    SetText(MyteamScore, std::to_string(isRed ? red : blue));
    SetText(OtherteamScore, std::to_string(isRed ? blue : red));
}

void NHUDRemainPlayer::AddPacketListner() {
    Subscribe<SYNC_ENTER_MY_INFO>("SYNC_ENTER_MY_INFO", [this](const auto& push) {
        // For an observer the hearts stay as they were.
        if (hud::IsLocalPlayer(push.charIndex) && push.team != Game3rdPlayer::OBSERVER_TEAM)
            ShowHeart(push.team);
    });
}
