#include "client/lobby/rooms/game_room.h"

#include <algorithm>
#include <map>

#include "client/ai/raid/pve_mode.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/load_contents.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/game_room_setting.h"
#include "client/login/my_info.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/push_handlers.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivData::GameData;
using QivServerCommon::GameProtocol::REQ_INTRUSION_START;
using QivServerCommon::GameProtocol::SYNC_FORCED_EXIT_WAITING_ROOM;
using QivServerCommon::GameProtocol::SYNC_INTRUSION_START;
using QivServerCommon::GameProtocol::SYNC_STAGE_LIST_INFO;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using QivSignalR::ReadPush;

REGISTER_PUSH_HANDLER("SYNC_GAME_START", &GameRoom::FUNC_SYNC_GAME_START, game)
REGISTER_PUSH_HANDLER("SYNC_WATING_ROOM_USER_INFO", &GameRoom::FUNC_SYNC_WATING_ROOM_USER_INFO, game)
REGISTER_PUSH_HANDLER("SYNC_LEAVE_WAITING_ROOM", &GameRoom::FUNC_SYNC_LEAVE_WAITING_ROOM, game)
REGISTER_PUSH_HANDLER("SYNC_CHANGE_TEAM", &GameRoom::FUNC_SYNC_CHANGE_TEAM, game)
REGISTER_PUSH_HANDLER("SYNC_VIP_STATE", &GameRoom::FUNC_SYNC_VIP_STATE, lobby)
REGISTER_PUSH_HANDLER("SYNC_ROOM_USER_VIP_STATE", &GameRoom::FUNC_SYNC_ROOM_USER_VIP_STATE, game)
REGISTER_PUSH_HANDLER("SYNC_INTRUSION_START", &GameRoom::FUNC_SYNC_INTRUSION_START, game)
REGISTER_PUSH_HANDLER("SYNC_FORCED_EXIT_WAITING_ROOM", &GameRoom::FUNC_SYNC_FORCED_EXIT_WAITING_ROOM, game)
REGISTER_PUSH_HANDLER("SYNC_GAME_START_GAME_COUNT", &GameRoom::FUNC_SYNC_GAME_START_GAME_COUNT, game)
REGISTER_PUSH_HANDLER("SYNC_GAME_START_CANCEL", &GameRoom::FUNC_SYNC_GAME_START_CANCEL, game)
REGISTER_PUSH_HANDLER("SYNC_CHANGE_WAITING_ROOM_INFO", &GameRoom::FUNC_SYNC_CHANGE_WAITING_ROOM_INFO, game)
REGISTER_PUSH_HANDLER("SYNC_CHANGE_ROOM_ALLOW_TYPE", &GameRoom::FUNC_SYNC_CHANGE_ROOM_ALLOW_TYPE, game)
REGISTER_PUSH_HANDLER("SYNC_STAGE_LIST_INFO", &GameRoom::FUNC_SYNC_STAGE_LIST_INFO, game)

struct GameRoom::State {
    RoomInfo room;
    Utils::Database<std::string, User> users;
    RoomInfo requestedRoom;  // rules that the master has requested; the server has to agree
    SYNC_GAME_START gameStart;
    std::unique_ptr<IntrusionStart> intrusionStart;
    std::vector<std::string> aiPlayers;
    eRoomLeaveType roomLeaveType = eRoomLeaveType::Self;
    bool playing = false;
    // The last message for each reason why a countdown was stopped, so that a new message can replace it. The
    // key is the reason's text id, the value the message's id.
    std::map<int, int> cancelMessages;
    Callback onRefreshUserList, onChangeRoomMaster, onGameStartCount, onGameStartCancel, onChangeTeam,
        onChangeRoomInfo, onChangeMode, onExitRoom;
    Handler<bool> onChangeAllowObserver, onChangeAllowIntrusion;

    State() { room.SetNumber(-1); }
    static State& Instance() { return GlobalObjects::Get<State>(); }
};

// ---- the room and its users ----

GameRoom::RoomInfo& GameRoom::currentRoomInfo() { return State::Instance().room; }
Utils::Database<std::string, GameRoom::User>& GameRoom::sData() { return State::Instance().users; }
GameRoom::User* GameRoom::me() { return UsersByKey().Find(MyInfo::Instance().UKey); }
bool& GameRoom::sPlaying() { return State::Instance().playing; }
eRoomLeaveType GameRoom::RLT() { return State::Instance().roomLeaveType; }
std::vector<std::string>& GameRoom::_aiPlayers() { return State::Instance().aiPlayers; }
SYNC_GAME_START& GameRoom::_sync_game_start() { return State::Instance().gameStart; }
std::unique_ptr<GameRoom::IntrusionStart>& GameRoom::ans_intrusion_start() {
    return State::Instance().intrusionStart;
}

#define DEFINE_CALLBACK(name) \
    GameRoom::Callback& GameRoom::name() { return State::Instance().name; }
DEFINE_CALLBACK(onRefreshUserList)
DEFINE_CALLBACK(onChangeRoomMaster)
DEFINE_CALLBACK(onGameStartCount)
DEFINE_CALLBACK(onGameStartCancel)
DEFINE_CALLBACK(onChangeTeam)
DEFINE_CALLBACK(onChangeRoomInfo)
DEFINE_CALLBACK(onChangeMode)
DEFINE_CALLBACK(onExitRoom)
#undef DEFINE_CALLBACK
Handler<bool>& GameRoom::onChangeAllowObserver() { return State::Instance().onChangeAllowObserver; }
Handler<bool>& GameRoom::onChangeAllowIntrusion() { return State::Instance().onChangeAllowIntrusion; }

// The mode's row in the mode table, or null.
const QivData::ModeInfoTable::Info* GameRoom::FindModeInfo(int mode) {
    const auto* modeTable = GameData::getModeInfoTable();
    return modeTable ? modeTable->GetItemByModeType(mode) : nullptr;
}

void GameRoom::ClearRoom() {
    currentRoomInfo().SetNumber(0);
    UsersByKey().Clear();
    onExitRoom() = {};
}

// The users of one team, sorted by their slots in the room.
std::vector<GameRoom::User> GameRoom::GetTeamToList(int teamIndex) {
    auto users = UsersByKey().ToArrayValue();
    std::erase_if(users, [=](const User& user) { return user.Team() != teamIndex; });
    std::ranges::sort(users, {}, &User::Seat);
    return users;
}

namespace {

// Characters and weapons of the players in a running match that this player joins.
std::vector<GameRoom::Equipment> EquipmentInRunningMatch(const GameRoom::IntrusionStart& match) {
    std::vector<GameRoom::Equipment> equipmentOfAll;
    for (const auto& player : match.Players()) {
        GameRoom::Equipment& equipment = equipmentOfAll.emplace_back();
        equipment.UKey = player.UKey;
        equipment.SetItemsBySlot(player.ItemsBySlot());
        equipment.SetCharacter(player.CharacterId());
    }
    return equipmentOfAll;
}

}  // namespace

// Characters and weapons of all players in the match that loads. The server sends them when the match starts,
// or when this player joins it later.
std::vector<GameRoom::Equipment> GameRoom::GetUEDList() {
    const auto& runningMatch = ans_intrusion_start();
    if (runningMatch) return EquipmentInRunningMatch(*runningMatch);
    return _sync_game_start().Equipment();
}

// ---- the room's rules, which the master changes ----

namespace {

using RoomInfo = GameRoom::RoomInfo;

constexpr int kOnlyMasterChangesRules = 110858;  // "Not RoomMaster"
constexpr int kNoRuleChangeInMatch = 110859;     // "Room is Already Playing"
constexpr int kNoAccessChangeInMatch = 110860;   // "This GameRoom is Already Playing"
constexpr int kNoChangeWhileObserved = 100974;   // "That can't be changed while somebody is watching."
constexpr int kCountdownPlayerLeft = 100910;     // "The countdown stopped: a player left."
constexpr int kCountdownTooFewPlayers = 100750;  // "There are too few players to start."
constexpr int kRemovedByMaster = 300431;         // "The owner has removed you from the room."

// The mode table lists the defaults of a rule as text, like "40,60". Returns the first one, or `present` if
// the list is empty.
int FirstDefault(const std::string& defaults, int present) {
    const auto values = DataUtil::SplitValueBy(defaults);
    return values.empty() ? present : values[0];
}

// The mode as players see it. Special warfare is stored as a death match or team death match with a special
// rule.
int DisplayedMode(const RoomInfo& room) {
    return room.Rules().IsSpecialWarfare() ? ModeIndex_SpecialWarfare : room.Mode();
}

// Sets how many kills or rounds win the match. Both numbers are set, because it depends on the mode which one
// counts.
void SetGoal(RoomInfo& room, int killsOrRounds) {
    room.Rules().SetKillsToWin(killsOrRounds);
    room.Rules().SetRoundsToWin(killsOrRounds);
}

// Gives the room the default time and goal of a mode, and a map on which it can be played.
void ApplyModeDefaults(RoomInfo& room, int mode) {
    const auto* modeInfo = GameRoom::FindModeInfo(mode);
    if (!modeInfo) return;
    RoomRuleOption& rules = room.Rules();
    rules.SetTimeLimit(FirstDefault(modeInfo->DefaultOptionTime, rules.TimeLimit()));
    if (!modeInfo->DefaultOptionGoal.empty())
        SetGoal(room, FirstDefault(modeInfo->DefaultOptionGoal, rules.KillsToWin()));
    GameRoom::MapCheck(mode, room);
}

// Changes the room to another mode with its default rules. If the mode is the present one, the rules stay.
// Special warfare allows only one class of weapons. It begins as a team death match with sniper rifles.
void SetMode(RoomInfo& room, int mode) {
    if (mode == DisplayedMode(room)) return;
    const bool isSpecialWarfare = mode == ModeIndex_SpecialWarfare;
    const bool hasRounds = mode == ModeIndex_BombMatch || mode == ModeIndex_Eliminate;
    const int storedMode = isSpecialWarfare ? ModeIndex_TeamDeath : mode;
    room.Rules().SetSpecialWarfare(isSpecialWarfare);
    if (isSpecialWarfare) room.Rules().SetWeaponClass(WEAPON_CLASS_SNIPER);
    if (hasRounds) room.Rules().SetChangesSides(false);  // the default
    if (room.Mode() != storedMode) ApplyModeDefaults(room, storedMode);
    room.SetMode(storedMode);
}

// Chooses whether special warfare, which allows only one class of weapons, is played as a death match or as a
// team death match. The class of weapons and the number of rounds stay as they are.
void SetSpecialWarfareMode(RoomInfo& room, int mode) {
    if (room.Mode() == mode) return;
    if (const auto* modeInfo = GameRoom::FindModeInfo(mode)) {
        RoomRuleOption& rules = room.Rules();
        rules.SetTimeLimit(FirstDefault(modeInfo->DefaultOptionTime, rules.TimeLimit()));
        rules.SetKillsToWin(FirstDefault(modeInfo->DefaultOptionGoal, rules.KillsToWin()));
    }
    GameRoom::MapCheck(mode, room);
    room.SetMode(mode);
}

// Sets whether the teams change sides at half-time. The mode table has two default goals: the first is for
// matches without a change of sides, the second for those with it.
void SetChangeOfSides(RoomInfo& room, bool changesSides) {
    room.Rules().SetChangesSides(changesSides);
    const auto* modeInfo = GameRoom::FindModeInfo(room.Mode());
    const auto defaultGoals = DataUtil::SplitValueBy(modeInfo ? modeInfo->DefaultOptionGoal : "");
    const std::size_t goalIndex = changesSides ? 1 : 0;
    if (goalIndex < defaultGoals.size()) SetGoal(room, defaultGoals[goalIndex]);
}

// Sets the only class of weapons in special warfare, by its index in the list that the master chooses from.
void SetWeaponClass(RoomInfo& room, int weaponClassIndex) {
    const auto& weaponClasses = GameSettingBase::specialModeWeaponClass;
    if (weaponClassIndex < 0 || weaponClassIndex >= static_cast<int>(weaponClasses.size())) return;
    room.Rules().SetWeaponClass(weaponClasses[weaponClassIndex]);
}

// Whether the master has chosen "yes", which the page lists before "no".
bool IsYes(int listIndex) { return listIndex == 0; }

// Changes one setting of a room to what the room's master has chosen. The meaning of `value` depends on the
// setting.
void ApplySetting(RoomInfo& room, RoomSettingCategory setting, int value) {
    switch (setting) {
        case RoomSettingCategory::Mode:
            return SetMode(room, /*mode=*/value);
        case RoomSettingCategory::Map:
            return room.SetMap(/*mapID=*/value);
        case RoomSettingCategory::CustomWeapon:
            return SetWeaponClass(room, /*weaponClassIndex=*/value);
        case RoomSettingCategory::Persons:
            return room.SetMaxPlayers(value);
        case RoomSettingCategory::Time:
            return room.Rules().SetTimeLimit(/*seconds=*/value);
        case RoomSettingCategory::GoalKill:
            return SetGoal(room, /*killsOrRounds=*/value);
        case RoomSettingCategory::ChangeRule:
            return SetChangeOfSides(room, IsYes(/*listIndex=*/value));
        case RoomSettingCategory::Difficult:
            return room.Rules().SetDifficulty(/*difficulty=*/value);
        case RoomSettingCategory::SpecialWarfereMode:
            return SetSpecialWarfareMode(room, /*mode=*/value);
        case RoomSettingCategory::Max:  // not a setting, only their number
            return;
    }
}

}  // namespace

// Changes one setting of the room, if the player is the room's master; see ApplySetting(). The new rules
// apply once the server agrees.
void GameRoom::ChangeRoomInfo(int value, RoomSettingCategory category) {
    if (!IsMaster() || category == RoomSettingCategory::Max) return;
    RoomInfo changedRoom = currentRoomInfo();
    ApplySetting(changedRoom, category, value);
    request_change_waiting_room_info(std::move(changedRoom));
}

// If the next mode can't be played on the room's map, takes the first map of that mode.
void GameRoom::MapCheck(int nextMode, RoomInfo& room) {
    const auto* modeInfo = GameRoom::FindModeInfo(nextMode);
    const auto mapIDs = DataUtil::SplitValueBy(modeInfo ? modeInfo->MapList : "");
    const bool isPlayable = std::ranges::find(mapIDs, room.MapID()) != mapIDs.end();
    if (!mapIDs.empty() && !isPlayable) room.SetMap(mapIDs[0]);
}

namespace {

// Applies new rules to the room and updates the screen.
void ApplyRoomRules(const RoomInfo& changed) {
    RoomInfo& room = GameRoom::currentRoomInfo();
    const bool becomesOrEndsSpecialWarfare =
        changed.Rules().IsSpecialWarfare() != room.Rules().IsSpecialWarfare();
    const bool hasNewMode = changed.Mode() != room.Mode() || becomesOrEndsSpecialWarfare;
    room.SetTitle(changed.Title());
    room.SetMode(changed.Mode());
    room.SetMap(changed.MapID());
    room.Rules() = changed.Rules();
    GameRoom::onChangeRoomInfo()();
    if (hasNewMode) GameRoom::onChangeMode()();
}

// The server has agreed to the new rules that the master has asked for.
void OnRoomMasterSuccessChangeRoomInfo(const RoomInfo& requested) { ApplyRoomRules(requested); }

// Tells the master why the server has refused his change. `playingText` is the text id of the message that is
// shown if the reason is a running match.
void ShowRefusal(int code, int playingText) {
    constexpr float kSeconds = 1;
    if (code == eRtn_User_is_Not_RoomMaster) MessageManager::ShowError(kOnlyMasterChangesRules, kSeconds);
    if (code == eRtn_Room_is_Playing) MessageManager::ShowError(playingText, kSeconds);
    if (code == eRtn_Room_Exist_Observer) MessageManager::ShowError(kNoChangeWhileObserved, kSeconds);
}

// Sets whether observers, or players who come during the match, may enter the room. `type` is an
// eRoomAllowType, in which "Intrusion" stands for the late players.
void ApplyAllowType(int type, bool isAllowed) {
    RoomInfo& room = GameRoom::currentRoomInfo();
    if (type == eRoomAllowType::Observer) {
        room.SetAllowsObservers(isAllowed);
        GameRoom::onChangeAllowObserver()(isAllowed);
    } else if (type == eRoomAllowType::Intrusion) {
        room.SetAllowsLateJoin(isAllowed);
        GameRoom::onChangeAllowIntrusion()(isAllowed);
    }
}

}  // namespace

namespace {

REQ_CHANGE_WAITING_ROOM_INFO MakeRulesRequest(const RoomInfo& room) {
    REQ_CHANGE_WAITING_ROOM_INFO request;
    request.SetRoomNumber(room.Number());
    request.SetMode(room.Mode());
    request.SetMap(room.MapID());
    request.Rules() = room.Rules();
    request.Rules().SetTraining(false);
    return request;
}

}  // namespace

// Asks the server to give the room the mode, map and rules of `changedRoom`. In the training room they apply
// at once, because the server doesn't know that room.
void GameRoom::RequestNewRules(RoomInfo changedRoom) {
    const bool isTraining = changedRoom.Number() == sAIRoomNo;
    if (isTraining) return ApplyRoomRules(changedRoom);
    if (!IsMaster()) return;
    auto request = MakeRulesRequest(changedRoom);
    // The server's answer contains only a result code, so the new rules are kept until the server has agreed.
    State::Instance().requestedRoom = std::move(changedRoom);
    const auto onAnswer = &FUNC_ANS_CHANGE_WATING_ROOM_INFO;
    Manager::Request<ANS_CHANGE_WAITING_ROOM_INFO>(eHubType::game, std::move(request), onAnswer,
                                                   Manager::kBlockInput);
}

// The server has answered the request for new rules: applies them, or tells the master why they were refused.
void GameRoom::FUNC_ANS_CHANGE_WATING_ROOM_INFO(const ANS_CHANGE_WAITING_ROOM_INFO& answer) {
    const int resultCode = answer.ResultCode();
    if (resultCode == eRtn_Success) {
        OnRoomMasterSuccessChangeRoomInfo(State::Instance().requestedRoom);
    } else {
        ShowRefusal(resultCode, kNoRuleChangeInMatch);
        onChangeRoomInfo()();  // the screen shows the requested rules, and has to go back to the old ones
    }
    onRefreshUserList()();
}

// Asks the server to allow or forbid observers or late players, who join a running match. `allowType` is an
// eRoomAllowType.
void GameRoom::req_change_room_allow_type(bool allowed, int allowType) {
    REQ_CHANGE_ROOM_ALLOW_TYPE request;
    request.SetRoomNumber(currentRoomInfo().Number());
    request.SetPermission(allowType, allowed);
    Manager::Request<ANS_CHANGE_ROOM_ALLOW_TYPE>(eHubType::game, request, &FUNC_ANS_CHANGE_ROOM_ALLOW_TYPE,
                                                 Manager::kBlockInput);
}

// The server's answer to the master's request to allow or forbid observers or late players.
void GameRoom::FUNC_ANS_CHANGE_ROOM_ALLOW_TYPE(const ANS_CHANGE_ROOM_ALLOW_TYPE& answer) {
    const int resultCode = answer.ResultCode();
    if (resultCode == eRtn_Success)
        ApplyAllowType(answer.PermissionType(), answer.IsAllowed());
    else
        ShowRefusal(resultCode, kNoAccessChangeInMatch);
}

// ---- notices to the game server ----

namespace {

// Sends a message that contains nothing but the room's number.
template <class Message>
void NotifyServer() {
    Message message;
    message.SetRoomNumber(GameRoom::currentRoomInfo().Number());
    Manager::Notify(eHubType::game, message);
}

}  // namespace

// Asks the server to move the player to another team. When it has moved him, it sends SYNC_CHANGE_TEAM to all
// users of the room.
void GameRoom::update_change_team(int teamIndex) {
    UPDATE_CHANGE_TEAM change;
    change.SetRoomNumber(currentRoomInfo().Number());
    change.SetTeam(teamIndex);
    Manager::Notify(eHubType::game, change);
}

// The master starts the countdown before a match. The server then starts it for all users of the room.
void GameRoom::update_game_start_count() {
    if (IsTrainingRoom())
        onGameStartCount()();
    else
        NotifyServer<UPDATE_GAME_START_COUNT>();
}

// The master stops the countdown.
void GameRoom::update_game_start_cancel() {
    if (IsTrainingRoom())
        onGameStartCancel()();
    else
        NotifyServer<UPDATE_GAME_START_CANCEL>();
}

// The countdown has ended on this client. The server starts the match when the countdown has ended on all
// clients, or a short time after it has ended on the first one.
void GameRoom::update_game_start() {
    if (!IsTrainingRoom()) return NotifyServer<UPDATE_GAME_START>();
    AI_FUNC_SYNC_GAME_START();
    const auto mode = static_cast<eModeIndex>(Mode());
    update_training_mode(eStartType::eGameStart, mode);
}

// Leaves the room: tells the server, and then calls onExitRoom(), which cleans up on this client.
void GameRoom::update_leave_waiting_room() {
    NotifyServer<UPDATE_LEAVE_WAITING_ROOM>();
    onExitRoom()();
}

// Tells the lobby server with which of his bags (sets of weapons) the player goes into the match.
void GameRoom::update_change_bagpack(int bagIndex) {
    UPDATE_CHANGE_BAGPACK change;
    change.SetBagIndex(bagIndex);
    Manager::Notify(eHubType::lobby, change);
}

// ---- into the match ----

// Asks the server to let the player into the running match of his room.
void GameRoom::req_intrusion_start() {
    Manager::Request<IntrusionStart>(eHubType::game, REQ_INTRUSION_START(), &FUNC_ANS_INTRUSION_START,
                                     Manager::kBlockInput);
}

// The server has answered the request to join a running match: loads the match, or tells the player why he
// can't join.
void GameRoom::FUNC_ANS_INTRUSION_START(const IntrusionStart& answer) {
    constexpr float kMessageSeconds = 2;
    const int resultCode = answer.ResultCode();
    if (resultCode == eRtn_Success) {
        ans_intrusion_start() = std::make_unique<IntrusionStart>(answer);
        return LoadInGameLoadingScene();
    }
    if (resultCode == eRtn_Room_Loading_Game)
        MessageManager::ShowError(text_id::kMatchIsLoading, kMessageSeconds);
    if (resultCode == eRtn_Room_End_Game_Soon)
        MessageManager::ShowError(text_id::kMatchEndsSoon, kMessageSeconds);
}

namespace {

// Item id of the character that the player brings into the match.
int MyCharacterID() {
    const auto& playersByKey = GameMode::playerDatas();
    const auto player = playersByKey.find(MyInfo::Instance().UKey);
    return player == playersByKey.end() ? ItemManager::Instance().currentCharactorID()
                                        : player->second._characterID;
}

}  // namespace

// The match begins: logs the player in to the match, and then loads it. The match server refuses the login if
// the match has begun without this player. In that case he joins the running match.
void GameRoom::FUNC_SYNC_GAME_START(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    _sync_game_start() = ReadPush<SYNC_GAME_START>(push);
    const User* const user = me();
    if (!user) return;
    const RoomInfo& room = currentRoomInfo();
    const int team = user->Team();
    const auto mode = static_cast<eModeIndex>(room.Mode());
    Game_Interwork::request_Login(MyInfo::Instance().NickName, room.MapID(), mode, team, room.Number(),
                                  MyCharacterID(), &LoadInGameLoadingScene, &OnLoginRefused);
}

// The match has begun without this player, because his connection was interrupted. He joins it late instead.
void GameRoom::OnLoginRefused() {
    currentRoomInfo().SetState(eRoom_Playing);
    for (const std::string& key : UsersByKey().ToArrayKey())
        if (key != MyInfo::Instance().UKey) UsersByKey().Find(key)->SetState(eRoom_Playing);
    onGameStartCancel()();
    onChangeRoomInfo()();
    req_intrusion_start();
}

namespace {

void OpenPage(eLoadContents page) {
    if (const auto lobby = LobbyScene::instance()) lobby->OpenPage(page);
}

// Opens the page with the room list. If the list couldn't be fetched, the page shows the previous one.
void OpenRoomList(int /*resultCode*/) { OpenPage(eLoadContents::roomlist); }

// Removes the server's answer to joining a running match. Otherwise the next match would be treated as a
// running match, too.
void ClearLateJoinAnswer() { GameRoom::ans_intrusion_start() = nullptr; }

// Leaves a match that can't start, because its scenes are not in the game's content. From an online room, the
// player returns to the room list, otherwise to the lobby's first page.
void AbortMatchStart() {
    constexpr float kMessageSeconds = 3;
    ClearLateJoinAnswer();
    MessageManager::ShowError(text_id::kNotAvailableYet, kMessageSeconds);
    auto* const gameServer = QivSignalR::GameHub::Instance();
    const bool hasRoomOnServer = gameServer && !GameRoom::IsTrainingRoom();
    if (!hasRoomOnServer) return OpenPage(eLoadContents::lobbymain);
    NotifyServer<UPDATE_LEAVE_WAITING_ROOM>();
    gameServer->RequestRoomList(&OpenRoomList);
}

}  // namespace

// Starts to load the match. It needs the loading scene and the display of the match ("ingamehud"); if the
// game's content lacks one of them, the player leaves the match again.
void GameRoom::LoadInGameLoadingScene() {
    const auto loadingScene = eSceneName::ingameloadingscene;
    const auto* resources = GameData::getResourcesTable();
    for (const char* needed : {SceneConfigInfo::Of(loadingScene).SceneName, "ingamehud"}) {
        const bool isAvailable = resources && resources->GetData(needed);
        if (!isAvailable) return AbortMatchStart();
    }
    if (const auto client = Define::QivClient()) client->SceneSwitcher()->SwitchScene(loadingScene);
}

// ---- messages about the room's users ----

// Users have come into the room, or their data have changed.
void GameRoom::FUNC_SYNC_WATING_ROOM_USER_INFO(Hub&, const Push& push) {
    const auto info = ReadPush<SYNC_WATING_ROOM_USER_INFO>(push);
    const bool isMyRoom = info.RoomNumber() == currentRoomInfo().Number();
    if (!isMyRoom) return;
    for (const User& user : info.Users()) UsersByKey().Set(user.UKey, user);
    onRefreshUserList()();
}

namespace {

// Makes a user the room's master. If it is this player, the screen gives him the master's controls.
void SetMaster(const std::string& userKey) {
    GameRoom::User* const user = GameRoom::UsersByKey().Find(userKey);
    if (!user) return;
    user->SetMaster(true);
    if (userKey == MyInfo::Instance().UKey) GameRoom::onChangeRoomMaster()();
}

}  // namespace

// Another user has left the room. If he was the master, the server has chosen a new one.
void GameRoom::FUNC_SYNC_LEAVE_WAITING_ROOM(Hub&, const Push& push) {
    const auto message = ReadPush<SYNC_LEAVE_WAITING_ROOM>(push);
    const std::string& leavingUser = message.UKey;
    const int roomNumber = message.RoomNumber();
    const bool isMyRoom = roomNumber != 0 && roomNumber == currentRoomInfo().Number();  // 0: no room
    if (!isMyRoom || leavingUser == MyInfo::Instance().UKey) return;
    UsersByKey().Remove(leavingUser);
    SetMaster(message.OwnerKey());
    onRefreshUserList()();
}

// A user of the room has changed his team.
void GameRoom::FUNC_SYNC_CHANGE_TEAM(Hub&, const Push& push) {
    const auto change = ReadPush<SYNC_CHANGE_TEAM>(push);
    const std::string& userKey = change.UKey;
    const bool isMyRoom = change.RoomNumber() == currentRoomInfo().Number();
    if (!isMyRoom) return;
    if (User* const user = UsersByKey().Find(userKey)) user->SetTeam(change.Team());
    onChangeTeam()();
}

// The player has put on premium items or taken them off. The game server is told, so that the other users of
// the room see it, too.
void GameRoom::FUNC_SYNC_VIP_STATE(Hub&, const Push& push) {
    const auto state = ReadPush<SYNC_VIP_STATE>(push);
    if (User* const user = me()) user->VIP = state.VIP;
    onRefreshUserList()();
    UPDATE_ROOM_USER_VIP_STATE update;
    update.VIP = state.VIP;
    Manager::Notify(eHubType::game, update);
}

// Another user of the room has put on premium items or taken them off.
void GameRoom::FUNC_SYNC_ROOM_USER_VIP_STATE(Hub&, const Push& push) {
    const auto state = ReadPush<SYNC_ROOM_USER_VIP_STATE>(push);
    if (User* const user = UsersByKey().Find(state.UKey)) user->SetWearsPremiumItem(state.WearsPremiumItem());
    onRefreshUserList()();
}

// A user has joined the running match of the room.
void GameRoom::FUNC_SYNC_INTRUSION_START(Hub&, const Push& push) {
    const std::string userKey = ReadPush<SYNC_INTRUSION_START>(push).UKey;
    if (User* const user = UsersByKey().Find(userKey)) user->SetState(eRoom_Playing);
    onRefreshUserList()();
}

// The player has to leave the room: the master wanted it, or the match and its room have ended.
void GameRoom::FUNC_SYNC_FORCED_EXIT_WAITING_ROOM(Hub&, const Push& push) {
    constexpr float kMessageSeconds = 3;
    const auto message = ReadPush<SYNC_FORCED_EXIT_WAITING_ROOM>(push);
    const int roomNumber = message.RoomNumber();
    const auto reason = static_cast<eRoomLeaveType>(message.Reason());
    const bool isMyRoom = roomNumber != 0 && roomNumber == currentRoomInfo().Number();  // 0: no room
    if (!isMyRoom) return;
    State::Instance().roomLeaveType = reason;
    if (reason == eRoomLeaveType::MasterKick) MessageManager::AddMessage(kRemovedByMaster, kMessageSeconds);
    if (reason == eRoomLeaveType::GameEnd) MessageManager::AddMessage(text_id::kMatchIsOver, kMessageSeconds);
    OpenPage(eLoadContents::lobbymain);
}

// ---- messages about the room's rules and the start of the match ----

// The server has started the countdown before the match.
void GameRoom::FUNC_SYNC_GAME_START_GAME_COUNT(Hub&, const Push&) {
    if (IsInOnlineRoom()) onGameStartCount()();
}

namespace {

// Text that tells why the server has stopped the countdown. 0 if the reason needs no message.
int CancelReasonText(int reason) {
    constexpr int kPlayerLeft = 1;
    constexpr int kTooFewPlayers[] = {3, 4};  // two codes with the same meaning
    if (reason == kPlayerLeft) return kCountdownPlayerLeft;
    if (std::ranges::count(kTooFewPlayers, reason) > 0) return kCountdownTooFewPlayers;
    return 0;
}

}  // namespace

// The server has stopped the countdown. A message tells why; it replaces an older one with the same text, so
// that they don't queue up.
void GameRoom::FUNC_SYNC_GAME_START_CANCEL(Hub&, const Push& push) {
    constexpr float kMessageSeconds = 2;
    if (!IsInOnlineRoom()) return;
    const int reason = ReadPush<SYNC_GAME_START_CANCEL>(push).Reason;
    onGameStartCancel()();
    const int textID = CancelReasonText(reason);
    if (textID == 0) return;
    constexpr int kNoMessage = -1;
    int& lastMessage = State::Instance().cancelMessages.try_emplace(textID, kNoMessage).first->second;
    MessageManager::ReleaseMessage(lastMessage);
    lastMessage = MessageManager::AddMessage(textID, kMessageSeconds);
}

// The master has changed the room's rules: applies the new ones, and updates the screen.
void GameRoom::FUNC_SYNC_CHANGE_WAITING_ROOM_INFO(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    const auto message = ReadPush<SYNC_CHANGE_WAITING_ROOM_INFO>(push);
    currentRoomInfo().SetAllowsObservers(message.AllowsObservers());
    RoomInfo changed;
    changed.SetTitle(message.Title());
    changed.SetMode(message.Mode());
    changed.SetMap(message.MapID());
    changed.Rules() = message.Rules();
    ApplyRoomRules(changed);
}

// Observers or late players are now allowed in the room, or not any more.
void GameRoom::FUNC_SYNC_CHANGE_ROOM_ALLOW_TYPE(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    const auto change = ReadPush<SYNC_CHANGE_ROOM_ALLOW_TYPE>(push);
    ApplyAllowType(change.PermissionType(), change.IsAllowed());
}

// The server has sent the stages of a raid: hands them to PVEMode, which needs them during the match.
void GameRoom::FUNC_SYNC_STAGE_LIST_INFO(Hub&, const Push& push) {
    PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO() = ReadPush<SYNC_STAGE_LIST_INFO>(push);
}
