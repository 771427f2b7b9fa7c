// The room that the player is in, with its rules and users, before and after a match.
//
// The data live as long as the process. Screens set the callbacks to be notified of changes. The room's
// owner, here called the master, sets the rules and starts the match.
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
enum class eRoomLeaveType : int { Self, MasterKick, GameEnd };  // why the player has left the room

// A setting of the room, for GameRoom::ChangeRoomInfo().
enum class RoomSettingCategory : int {
    Mode,
    Map,
    CustomWeapon,  // the only class of weapons in special warfare; index in specialModeWeaponClass
    Persons,       // highest number of players
    Time,          // seconds
    GoalKill,      // kills or rounds to win
    ChangeRule,    // 0: the teams change sides at half-time; 1: they don't
    Difficult,
    SpecialWarfereMode,  // whether special warfare is played as a team death match or as a death match
    Max
};

class GameRoom {
public:
    using RoomInfo = QivServerCommon::LobbyProtocol::QivRoomInfo;
    using User = QivServerCommon::LobbyProtocol::RoomUserInfo;
    using Equipment = QivServerCommon::LobbyProtocol::UserEquipData;
    using IntrusionStart = QivServerCommon::GameProtocol::ANS_INTRUSION_START;
    using Callback = engine::Handler<>;

    static constexpr int sAIRoomNo = -2;  // number of the training room, which exists only on this client

    // ---- the room and its users ----

    // The player's room. Its number RN is -1 before the first room, and 0 after he has left a room.
    static RoomInfo& currentRoomInfo();
    static Utils::Database<std::string, User>& sData();
    static Utils::Database<std::string, User>& UsersByKey() { return sData(); }  // the users of the room
    static User* me();                                                           // null outside a room
    static bool IsMaster() { return me() && me()->IsMaster(); }
    // False outside a room and in the training room. While this is false, the server's messages
    // about a room are out of date, because the player has left that room.
    static bool IsInOnlineRoom() { return currentRoomInfo().Number() > 0; }
    static bool IsTrainingRoom() { return currentRoomInfo().Number() == sAIRoomNo; }
    static bool IsWaitingForMatch() { return currentRoomInfo().State() == eRoom_Waiting; }
    static bool IsMatchRunning() { return currentRoomInfo().State() == eRoom_Playing; }
    static bool IsSpecialWarfare() { return currentRoomInfo().Rules().IsSpecialWarfare(); }
    // The room's mode, by its number in the mode table. Special warfare counts as the mode on which it is
    // based: team death match or death match.
    static int Mode() { return currentRoomInfo().Mode(); }
    static bool& sPlaying();
    static const QivData::ModeInfoTable::Info* FindModeInfo(int mode);  // null for an unknown mode
    static eRoomLeaveType RLT();
    // The server's data for joining a running match. Null if the player starts together with the others.
    static std::unique_ptr<IntrusionStart>& ans_intrusion_start();
    static std::vector<User> GetTeamToList(int teamIndex);  // sorted by slot
    static std::vector<Equipment> GetUEDList();             // characters and weapons in the match
    // The server's message with which the last match began.
    static QivServerCommon::LobbyProtocol::SYNC_GAME_START& _sync_game_start();
    static void ClearRoom();  // forgets the room without telling the server
    // Keys of all users in the training room, the player included.
    static std::vector<std::string>& _aiPlayers();
    static std::vector<std::string>& TrainingPlayerKeys() { return _aiPlayers(); }

    // ---- callbacks for changes; each has one listener, the waiting room's screen ----

    static Callback &onRefreshUserList(), &onChangeRoomMaster(), &onGameStartCount(), &onGameStartCancel(),
        &onChangeTeam(), &onChangeRoomInfo(), &onChangeMode(), &onExitRoom();
    static engine::Handler<bool>&onChangeAllowObserver(), &onChangeAllowIntrusion();

    // ---- requests of the master ----

    static void ChangeRoomInfo(int value, RoomSettingCategory category);
    static void MapCheck(int nextMode, RoomInfo& room);  // changes the map if that mode can't be played on it
    static void request_change_waiting_room_info(RoomInfo changed) { RequestNewRules(std::move(changed)); }
    static void req_change_room_allow_type(bool allowed, int allowType);

    // ---- requests of all users ----

    static void update_change_team(int teamIndex);
    static void update_game_start_count();
    static void update_game_start_cancel();
    static void update_game_start();
    static void update_leave_waiting_room();
    static void update_change_bagpack(int bagIndex);
    static void req_intrusion_start();
    static void LoadInGameLoadingScene();

    // ---- the training room ----

    static void CreateTrainingRoom();  // with the rules of the last training
    static bool HasPlayedTraining();   // since the player has logged in
    static void SetTrainingRoomAIPlayer(const RoomInfo& room);
    static void AI_FUNC_SYNC_GAME_START();
    static void update_training_mode(eStartType type, eModeIndex modeIdx);

    // ---- messages from the servers ----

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

    static void RequestNewRules(RoomInfo changedRoom);
    static void OnLoginRefused();
    static void FUNC_ANS_CHANGE_WATING_ROOM_INFO(
        const QivServerCommon::LobbyProtocol::ANS_CHANGE_WAITING_ROOM_INFO& answer);
    static void FUNC_ANS_CHANGE_ROOM_ALLOW_TYPE(
        const QivServerCommon::LobbyProtocol::ANS_CHANGE_ROOM_ALLOW_TYPE& answer);
    static void FUNC_ANS_INTRUSION_START(const IntrusionStart& answer);
};
