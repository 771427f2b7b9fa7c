#include "client/lobby/rooms/match_finder.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room.h"
#include "client/lobby/rooms/room_list.h"
#include "client/net/game_hub.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using QivSignalR::GameHub;

void MatchFinder::LookOn() {
    _look.Stop();
    _look = Define::QivClient()->StartRoutine(Look());
}

Routine MatchFinder::Look() {
    constexpr double kPause = 3, kLongest = 600;  // seconds
    for (const double end = World::now->clock.real + kLongest; World::now->clock.real < end;) {
        if (auto* const rooms = GameHub::Now()) rooms->RenewRoomList({this, &MatchFinder::OnRooms});
        co_await Seconds(kPause);
        if (GameRoom::IsOnServer()) break;  // he has gone there himself
    }
    _question.Withdraw();
}

// A scene that changes takes the question along: then it is asked again.
void MatchFinder::OnRooms() {
    if (!_look.Running()) return;
    constexpr int kSomebodyWaits = 110743;
    const auto isOpen = [this](const RoomList::Room& room) {
        return room.ST == eRoom_Waiting && !room.HasPW && room.MC > 0 && room.MC < room.MMC &&
               room.RN != _tried;
    };
    if (!RoomList::Find(_tried)) _tried = 0;
    const auto found = std::ranges::find_if(RoomList::sDataList(), isOpen);
    if (found == RoomList::sDataList().end()) return _question.Withdraw();
    if (PopupManager::IsShowingPopup()) return;
    _question.Ask(Format(UILabelEx::GetString(kSomebodyWaits), found->RT),
                  {this, [this, room = found->RN] { GoTo(room); }}, {this, [this] { _look.Stop(); }});
}

void MatchFinder::GoTo(int room) {
    _look.Stop();
    _tried = room;
    _goes = true;
    const auto client = Define::QivClient();
    if (const auto lobby = LobbyScene::instance())
        lobby->OnClickUiBtn_lobbymain();
    else if (client->UserSceneStays != QivClient::eResult)  // which goes on by itself
        client->OnExitWorld(QivClient::eReasonExit_Btn);
}
