// The room the player is in, before and after a match. It lives as long as the process; screens listen to it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/core/database.h"
#include "client/net/protocol/mode_index.h"
#include "client/net/protocol/room_info.h"
#include "engine/net/hub_client.h"

namespace QivServerCommon {
namespace GameProtocol {
struct ANS_INTRUSION_START;
}
namespace LobbyProtocol {
struct ANS_CHANGE_ROOM_ALLOW_TYPE;
struct ANS_CHANGE_WAITING_ROOM_INFO;
struct SYNC_GAME_START;
}  // namespace LobbyProtocol
}  // namespace QivServerCommon
namespace QivData::ModeInfoTable {
struct Info;
}

enum class eStartType : int { eGameStart, eGameEnd };
enum class eRoomLeaveType : int { Self, MasterKick, GameEnd };

enum class RoomSettingCategory : int {
    Mode,
    Map,
    CustomWeapon,
    Persons,
    Time,
    GoalKill,
    ChangeRule,
    Difficult,
    SpecialWarfereMode,
    Max
};

class GameRoom {
public:
    using RoomInfo = QivServerCommon::LobbyProtocol::QivRoomInfo;
    using User = QivServerCommon::LobbyProtocol::RoomUserInfo;
    using Equipment = QivServerCommon::LobbyProtocol::UserEquipData;
    using IntrusionStart = QivServerCommon::GameProtocol::ANS_INTRUSION_START;
    using Callback = engine::Handler<>;

    static constexpr int sAIRoomNo = -2;  // the training room: no server knows it

    // ---- what is known ----

    static RoomInfo& currentRoomInfo();                  // RN is -1 before the first room, 0 outside
    static Utils::Database<std::string, User>& sData();  // who is in the room, by key
    static User* me();                                   // none outside a room
    static bool IsMaster() { return me() && me()->RM; }
    static bool IsInOnlineRoom() { return currentRoomInfo().RN > 0; }  // else its news is of the room before
    static bool& sPlaying();
    static const QivData::ModeInfoTable::Info* FindModeInfo(int mode);  // none for an unknown one
    static eRoomLeaveType RLT();
    static std::unique_ptr<IntrusionStart>& ans_intrusion_start();  // while joining a match that runs
    static std::vector<User> GetTeamToList(int teamIndex);          // by slot
    static std::vector<Equipment> GetUEDList();                     // of the match that loads
    static QivServerCommon::LobbyProtocol::SYNC_GAME_START& _sync_game_start();  // the last one
    static void ClearRoom();  // the player is in none any more, and nobody has to be told
    static std::vector<std::string>& _aiPlayers();  // in the training room

    // ---- one listener each: the waiting room's screen ----

    static Callback &onRefreshUserList(), &onChangeRoomMaster(), &onGameStartCount(), &onGameStartCancel(),
        &onChangeTeam(), &onChangeRoomInfo(), &onChangeMode(), &onExitRoom();
    static engine::Handler<bool>&onChangeAllowObserver(), &onChangeAllowIntrusion();

    // ---- what the master changes ----

    static void ChangeRoomInfo(int value, RoomSettingCategory category);
    static void MapCheck(int nextMode, RoomInfo& room);  // another map, if that mode lacks this one
    static void request_change_waiting_room_info(RoomInfo changed);
    static void req_change_room_allow_type(bool allowed, int allowType);

    // ---- what everybody does ----

    static void update_change_team(int teamIndex);
    static void update_game_start_count();
    static void update_game_start_cancel();
    static void update_game_start();
    static void update_leave_waiting_room();
    static void update_change_bagpack(int bagIndex);
    static void req_intrusion_start();
    static void LoadInGameLoadingScene();

    // ---- the training room ----

    static void CreateTrainingRoom();  // as the last one was
    static bool HasPlayedTraining();   // since he signed in
    static void SetTrainingRoomAIPlayer(const RoomInfo& room);
    static void AI_FUNC_SYNC_GAME_START();
    static void update_training_mode(eStartType type, eModeIndex modeIdx);

    // ---- pushes ----

    using Hub = engine::HubProxy;
    using Push = engine::HubMessage;
    static void FUNC_SYNC_WATING_ROOM_USER_INFO(Hub& hub, const Push& push);
    static void FUNC_SYNC_LEAVE_WAITING_ROOM(Hub& hub, const Push& push);
    static void FUNC_SYNC_GAME_START(Hub& hub, const Push& push);
    static void FUNC_SYNC_GAME_START_GAME_COUNT(Hub& hub, const Push& push);
    static void FUNC_SYNC_GAME_START_CANCEL(Hub& hub, const Push& push);
    static void FUNC_SYNC_CHANGE_TEAM(Hub& hub, const Push& push);
    static void FUNC_SYNC_CHANGE_WAITING_ROOM_INFO(Hub& hub, const Push& push);
    static void FUNC_SYNC_VIP_STATE(Hub& hub, const Push& push);
    static void FUNC_SYNC_ROOM_USER_VIP_STATE(Hub& hub, const Push& push);
    static void FUNC_SYNC_CHANGE_ROOM_ALLOW_TYPE(Hub& hub, const Push& push);
    static void FUNC_SYNC_INTRUSION_START(Hub& hub, const Push& push);
    static void FUNC_SYNC_FORCED_EXIT_WAITING_ROOM(Hub& hub, const Push& push);
    static void FUNC_SYNC_STAGE_LIST_INFO(Hub& hub, const Push& push);

private:
    struct State;

    static void OnLoginRefused();
    static void FUNC_ANS_CHANGE_WATING_ROOM_INFO(
        const QivServerCommon::LobbyProtocol::ANS_CHANGE_WAITING_ROOM_INFO& answer);
    static void FUNC_ANS_CHANGE_ROOM_ALLOW_TYPE(
        const QivServerCommon::LobbyProtocol::ANS_CHANGE_ROOM_ALLOW_TYPE& answer);
    static void FUNC_ANS_INTRUSION_START(const IntrusionStart& answer);
};
