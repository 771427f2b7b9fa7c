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

bool IsCounting() { return Ui::current && !Ui::current->modalObjects.empty(); }

// He reads or writes something else, or is on his way into a room. The count before a training can be
// stopped.
bool IsBusy() {
    return (PopupManager::IsActiveIssueToken() && !IsCounting()) || TextInput::Current() ||
           (Ui::current && Ui::current->blocked);
}

}  // namespace

void MatchFinder::StartSearch() {
    _search.Stop();
    _search = Define::QivClient()->RunCoroutine(Search());
}

Coroutine MatchFinder::Search() {
    constexpr double kPause = 3, kLongest = 600;  // seconds since he trained: he may have gone away
    for (double end = World::current->clock.realTime + kLongest; World::current->clock.realTime < end;) {
        if (Define::QivClient()->UserSceneStays == QivClient::eGame)
            end = World::current->clock.realTime + kLongest;
        if (auto* const rooms = GameHub::Instance()) rooms->RefreshRoomList({this, &MatchFinder::OnRoomList});
        co_await Seconds(kPause);
        if (GameRoom::IsInOnlineRoom()) break;  // he has gone there himself
    }
    _question.Withdraw();
}

// A scene that changes takes the question along: then it is asked again. So it is when somebody has closed it
// before he can have read it: he still shot. Not in a count, which it stops: he would never get to train.
void MatchFinder::OnRoomList() {
    constexpr int kSomebodyWaits = 110743;
    const double kReads = IsCounting() ? 0 : 1;  // seconds
    if (!_search.IsRunning()) return;
    const auto found =
        std::ranges::find(RoomList::sDataList(), static_cast<int>(CanQuickJoin), &RoomList::Room::GST);
    if (found == RoomList::sDataList().end()) return _question.Withdraw();
    if (IsBusy()) return;
    const auto onceRead = [this, since = World::current->clock.realTime + kReads](const auto& answer) {
        return Handler<>(this, [since, answer] {
            if (World::current->clock.realTime >= since) answer();
        });
    };
    _question.Ask(Format(UILabelEx::GetString(kSomebodyWaits), found->RT),
                  onceRead([this] { ReturnToLobby(); }), onceRead([this] { _search.Stop(); }));
}

void MatchFinder::ReturnToLobby() {
    _search.Stop();
    _isJoining = true;
    const auto client = Define::QivClient();
    if (const auto lobby = LobbyScene::instance())
        lobby->OnClickUiBtn_lobbymain();
    else if (client->UserSceneStays != QivClient::eResult)  // which goes on by itself
        client->OnExitWorld(QivClient::eReasonExit_Btn);
}
