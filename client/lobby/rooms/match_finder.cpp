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

// Whether the countdown before a match runs. During the countdown, only its cancel button takes touches.
// Nothing else uses modalObjects, so the countdown runs if there are any.
bool IsCountdownRunning() { return Ui::current && !Ui::current->modalObjects.empty(); }

// Whether the question "Join now?" would disturb the player: he reads another popup, types a text, or waits
// for a page to open. The countdown before a training match is no reason to wait, because the question can
// stop it.
bool IsPlayerBusy() {
    const bool isPopupOpen = PopupManager::IsActiveIssueToken() && !IsCountdownRunning();
    const bool isPageLoading = Ui::current && Ui::current->isInputBlocked;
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
    _joinQuestion.Withdraw();
}

// The room list has arrived: offers to join a player who waits in a room, or withdraws the offer when nobody
// waits any more.
void MatchFinder::OnRoomList() {
    if (!_search.IsRunning()) return;
    const auto& rooms = RoomList::sDataList();
    const auto room = std::ranges::find(rooms, static_cast<int>(CanQuickJoin), &RoomList::Room::JoinOption);
    if (room == rooms.end()) return _joinQuestion.Withdraw();
    if (IsPlayerBusy()) return;
    const std::string& ownerName = room->Title();  // a room is called after its owner
    OfferToJoin(ownerName);
}

// Asks the player whether to join the waiting player. An answer within the first second is ignored, because
// a player who is firing may have pressed the button by accident. The next room list asks again. During the
// countdown before a training match, early answers count, too: the question has stopped that countdown, and
// asking again would stop the next one.
void MatchFinder::OfferToJoin(const std::string& waitingPlayer) {
    const double readingSeconds = IsCountdownRunning() ? 0 : 1;
    const double acceptAnswersFrom = World::current->clock.realTime + readingSeconds;
    const auto ignoreIfTooEarly = [this, acceptAnswersFrom](const auto& onAnswer) {
        return Handler<>(this, [acceptAnswersFrom, onAnswer] {
            if (World::current->clock.realTime >= acceptAnswersFrom) onAnswer();
        });
    };
    const auto onYes = ignoreIfTooEarly([this] { ReturnToLobbyToJoin(); });
    const auto onNo = ignoreIfTooEarly([this] { _search.Stop(); });
    _joinQuestion.Ask(Format(UILabelEx::GetString(kJoinQuestion), waitingPlayer), onYes, onNo);
}

// The player wants to join: leads him to the lobby's first page, which starts "Quick match" again.
void MatchFinder::ReturnToLobbyToJoin() {
    _search.Stop();
    _isJoining = true;
    if (const auto lobby = LobbyScene::instance()) return lobby->OnClickUiBtn_lobbymain();
    const auto client = Define::QivClient();
    const bool isResultShown = client->UserSceneStays == QivClient::eResult;
    // The result screen returns to the lobby by itself.
    if (!isResultShown) client->OnExitWorld(QivClient::eReasonExit_Btn);
}
