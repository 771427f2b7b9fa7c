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
#include "client/net/protocol/room_join_option.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui.h"

using namespace engine;
using QivSignalR::GameHub;

namespace {

constexpr int kJoinQuestion = 110743;  // "{0} is waiting for a match. Join now?"

// The countdown before a match leaves only its cancel button in use, and nothing else does that.
bool IsCountdownRunning() { return Ui::current && !Ui::current->modalObjects.empty(); }

// Whether the question would disturb the player: he reads another popup, types a text, or waits for a page to
// open. The countdown before a training match is no reason to wait, because the question can stop it.
bool IsPlayerBusy() {
    const bool isPopupOpen = PopupManager::IsActiveIssueToken() && !IsCountdownRunning();
    const bool isPageLoading = Ui::current && Ui::current->isBlocked;
    return isPopupOpen || TextInput::Current() || isPageLoading;
}

}  // namespace

void MatchFinder::StartSearch() {
    _search.Stop();
    _search = Define::QivClient()->RunCoroutine(Search());
}

// Fetches the room list every few seconds, until the player enters an online room. The search also ends some
// time after his last training match, because he may have left the device.
Coroutine MatchFinder::Search() {
    constexpr double kInterval = 3, kTimeout = 600;  // seconds
    double deadline = World::current->clock.realTime + kTimeout;
    while (World::current->clock.realTime < deadline) {
        const bool isInMatch = Define::QivClient()->UserSceneStays == QivClient::eGame;
        if (isInMatch) deadline = World::current->clock.realTime + kTimeout;
        if (auto* const hub = GameHub::Instance()) hub->RefreshRoomList({this, &MatchFinder::OnRoomList});
        co_await Seconds(kInterval);
        if (GameRoom::IsInOnlineRoom()) break;
    }
    _question.Withdraw();
}

// Offers to join a player who waits in a room, or withdraws the offer when there is none any more.
//
// The question comes again with the next list if it has vanished without a deliberate answer. That happens
// when the scene changes, or when the player presses a button before he can have read the question, for
// example because he was firing. During the countdown every answer counts, because each new question would
// stop it again.
void MatchFinder::OnRoomList() {
    if (!_search.IsRunning()) return;
    const auto& rooms = RoomList::sDataList();
    // GST says how the player can join a room.
    const auto room = std::ranges::find(rooms, static_cast<int>(CanQuickJoin), &RoomList::Room::GST);
    if (room == rooms.end()) return _question.Withdraw();
    if (IsPlayerBusy()) return;

    const double readingSeconds = IsCountdownRunning() ? 0 : 1;
    const double readAt = World::current->clock.realTime + readingSeconds;
    const auto ifRead = [this, readAt](const auto& action) {
        return Handler<>(this, [readAt, action] {
            if (World::current->clock.realTime >= readAt) action();
        });
    };
    const std::string& ownerName = room->RT;  // a room is called after its owner
    _question.Ask(Format(UILabelEx::GetString(kJoinQuestion), ownerName), ifRead([this] { ReturnToLobby(); }),
                  ifRead([this] { _search.Stop(); }));
}

// The player wants to join: leads him to the lobby's first page, which starts "Quick match" again.
void MatchFinder::ReturnToLobby() {
    _search.Stop();
    _isJoining = true;
    if (const auto lobby = LobbyScene::instance()) return lobby->OnClickUiBtn_lobbymain();
    const auto client = Define::QivClient();
    const bool isResultShown = client->UserSceneStays == QivClient::eResult;
    if (!isResultShown) client->OnExitWorld(QivClient::eReasonExit_Btn);  // the result leads there by itself
}
