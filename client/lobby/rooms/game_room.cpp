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

struct GameRoom::State {
    RoomInfo room;
    Utils::Database<std::string, User> users;
    RoomInfo asked;  // what the master wants the room to be; the server's answer decides
    SYNC_GAME_START gameStart;
    std::unique_ptr<IntrusionStart> intrusionStart;
    std::vector<std::string> aiPlayers;
    eRoomLeaveType roomLeaveType = eRoomLeaveType::Self;
    bool playing = false;
    std::map<int, int> cancelMessages;  // by text: the one on screen
    Callback onRefreshUserList, onChangeRoomMaster, onGameStartCount, onGameStartCancel, onChangeTeam,
        onChangeRoomInfo, onChangeMode, onExitRoom;
    Handler<bool> onChangeAllowObserver, onChangeAllowIntrusion;

    State() { room.RN = -1; }
    static State& Instance() { return ProcessState::Of<State>(); }
};

// ---- what is known ----

GameRoom::RoomInfo& GameRoom::currentRoomInfo() { return State::Instance().room; }
Utils::Database<std::string, GameRoom::User>& GameRoom::sData() { return State::Instance().users; }
GameRoom::User* GameRoom::me() { return sData().Find(MyInfo::Instance().UKey); }
bool& GameRoom::sPlaying() { return State::Instance().playing; }
eRoomLeaveType GameRoom::RLT() { return State::Instance().roomLeaveType; }
std::vector<std::string>& GameRoom::_aiPlayers() { return State::Instance().aiPlayers; }
SYNC_GAME_START& GameRoom::_sync_game_start() { return State::Instance().gameStart; }
std::unique_ptr<GameRoom::IntrusionStart>& GameRoom::ans_intrusion_start() {
    return State::Instance().intrusionStart;
}

#define HOOK(name) \
    GameRoom::Callback& GameRoom::name() { return State::Instance().name; }
HOOK(onRefreshUserList)
HOOK(onChangeRoomMaster)
HOOK(onGameStartCount)
HOOK(onGameStartCancel)
HOOK(onChangeTeam)
HOOK(onChangeRoomInfo)
HOOK(onChangeMode)
HOOK(onExitRoom)
#undef HOOK
Handler<bool>& GameRoom::onChangeAllowObserver() { return State::Instance().onChangeAllowObserver; }
Handler<bool>& GameRoom::onChangeAllowIntrusion() { return State::Instance().onChangeAllowIntrusion; }

const QivData::ModeInfoTable::Info* GameRoom::FindModeInfo(int mode) {
    const auto* modes = GameData::getModeInfoTable();
    return modes ? modes->GetItemByModeType(mode) : nullptr;
}

void GameRoom::ClearRoom() {
    currentRoomInfo().RN = 0;
    sData().Clear();
    onExitRoom() = {};
}

std::vector<GameRoom::User> GameRoom::GetTeamToList(int teamIndex) {
    auto team = sData().ToArrayValue();
    std::erase_if(team, [=](const User& user) { return user.TI != teamIndex; });
    std::ranges::sort(team, {}, &User::SI);
    return team;
}

std::vector<GameRoom::Equipment> GameRoom::GetUEDList() {
    if (!ans_intrusion_start()) return _sync_game_start().UED;
    std::vector<Equipment> all;
    for (const auto& player : ans_intrusion_start()->PLIL) {
        Equipment& equipment = all.emplace_back();
        equipment.UKey = player.UKey;
        equipment.BID = player.BID;
        equipment.CID = player.CID;
    }
    return all;
}

// ---- what the master changes ----

namespace {

using RoomInfo = GameRoom::RoomInfo;

constexpr int kNotMaster = eRtn_User_is_Not_RoomMaster;
constexpr int kPlaying = eRtn_Room_is_Playing;
constexpr int kObserverInside = eRtn_Room_Exist_Observer;

// The first of a mode's usual values, or what was there before.
void TakeDefault(const std::string& values, int& value) {
    if (const auto defaults = DataUtil::SplitValueBy(values); !defaults.empty()) value = defaults[0];
}

int ModeOf(const RoomInfo& room) { return room.RO.SPW ? ModeIndex_SpecialWarfare : room.eMI; }

void SetGoal(RoomInfo& room, int goal) {
    room.RO.GK = goal;
    room.RO.GRW = static_cast<std::int16_t>(goal);
}

void SetMode(RoomInfo& room, int mode) {
    if (mode == ModeOf(room)) return;                // chosen again: its rules stay
    room.RO.SPW = mode == ModeIndex_SpecialWarfare;  // team death match with one kind of weapon
    if (room.RO.SPW) {
        room.RO.SPWT = WEAPON_CLASS_SNIPER;
        mode = ModeIndex_TeamDeath;
    } else if (mode == ModeIndex_BombMatch || mode == ModeIndex_Eliminate) {
        room.RO.TC = false;  // only bomb matches can be told to change sides
    }
    const auto* row = GameRoom::FindModeInfo(mode);
    if (row && room.eMI != mode) {
        TakeDefault(row->DefaultOptionTime, room.RO.GT);
        int goal = room.RO.GK;
        TakeDefault(row->DefaultOptionGoal, goal);
        if (!row->DefaultOptionGoal.empty()) SetGoal(room, goal);
        GameRoom::MapCheck(mode, room);
    }
    room.eMI = mode;
}

// Another play rule of the same panel: the rounds and the kind of weapon stay.
void SetPlayRule(RoomInfo& room, int mode) {
    if (room.eMI == mode) return;
    if (const auto* row = GameRoom::FindModeInfo(mode)) {
        TakeDefault(row->DefaultOptionTime, room.RO.GT);
        TakeDefault(row->DefaultOptionGoal, room.RO.GK);
    }
    GameRoom::MapCheck(mode, room);
    room.eMI = mode;
}

// The default goal without a change of sides comes first, the one with it second.
void SetChangeOfSides(RoomInfo& room, bool change) {
    room.RO.TC = change;
    const auto* row = GameRoom::FindModeInfo(room.eMI);
    const auto goals = DataUtil::SplitValueBy(row ? row->DefaultOptionGoal : "");
    if (const std::size_t which = change ? 1 : 0; which < goals.size()) SetGoal(room, goals[which]);
}

}  // namespace

void GameRoom::ChangeRoomInfo(int value, RoomSettingCategory category) {
    RoomInfo room = currentRoomInfo();
    switch (category) {
        case RoomSettingCategory::Mode:
            SetMode(room, value);
            break;
        case RoomSettingCategory::Map:
            room.MI = value;
            break;
        case RoomSettingCategory::CustomWeapon:
            if (value >= 0 && value < static_cast<int>(GameSettingBase::specialModeWeaponClass.size()))
                room.RO.SPWT = static_cast<std::uint8_t>(GameSettingBase::specialModeWeaponClass[value]);
            break;
        case RoomSettingCategory::Persons:
            room.MMC = value;
            break;
        case RoomSettingCategory::Time:
            room.RO.GT = value;
            break;
        case RoomSettingCategory::GoalKill:
            SetGoal(room, value);
            break;
        case RoomSettingCategory::ChangeRule:
            SetChangeOfSides(room, value == 0);
            break;
        case RoomSettingCategory::Difficult:
            room.RO.D = static_cast<std::uint8_t>(value);
            break;
        case RoomSettingCategory::SpecialWarfereMode:
            SetPlayRule(room, value);
            break;
        case RoomSettingCategory::Max:
            return;
    }
    if (IsMaster()) request_change_waiting_room_info(room);
}

void GameRoom::MapCheck(int nextMode, RoomInfo& room) {
    const auto* row = GameRoom::FindModeInfo(nextMode);
    const auto maps = DataUtil::SplitValueBy(row ? row->MapList : "");
    if (!maps.empty() && std::ranges::find(maps, room.MI) == maps.end()) room.MI = maps[0];
}

namespace {

// What the server has agreed to holds for the room.
void OnRoomMasterSuccessChangeRoomInfo(const RoomInfo& changed) {
    RoomInfo& room = GameRoom::currentRoomInfo();
    const bool otherMode = room.eMI != changed.eMI || room.RO.SPW != changed.RO.SPW;
    room.RT = changed.RT;
    room.eMI = changed.eMI;
    room.MI = changed.MI;
    room.RO = changed.RO;
    GameRoom::onChangeRoomInfo()();
    if (otherMode) GameRoom::onChangeMode()();
}

void ShowRefusal(int code, int whilePlaying) {
    constexpr int kOnlyTheMaster = 110858, kImpossibleNow = 100974;
    if (code == kNotMaster) MessageManager::ShowError(kOnlyTheMaster, 1);
    if (code == kPlaying) MessageManager::ShowError(whilePlaying, 1);
    if (code == kObserverInside) MessageManager::ShowError(kImpossibleNow, 1);
}

void ApplyAllowType(int type, int allowed) {
    RoomInfo& room = GameRoom::currentRoomInfo();
    if (type == eRoomAllowType::Observer) {
        room.AO = static_cast<std::uint8_t>(allowed);
        GameRoom::onChangeAllowObserver()(allowed == 1);
    } else if (type == eRoomAllowType::Intrusion) {
        room.AI = static_cast<std::uint8_t>(allowed);
        GameRoom::onChangeAllowIntrusion()(allowed == 1);
    }
}

}  // namespace

void GameRoom::request_change_waiting_room_info(RoomInfo changed) {
    if (changed.RN == sAIRoomNo) return OnRoomMasterSuccessChangeRoomInfo(changed);
    if (!IsMaster()) return;
    REQ_CHANGE_WAITING_ROOM_INFO request;
    request.RN = changed.RN;
    request.eMI = changed.eMI;
    request.MI = changed.MI;
    request.RO = changed.RO;
    request.RO.TB = false;
    State::Instance().asked = std::move(changed);
    Manager::Request<ANS_CHANGE_WAITING_ROOM_INFO>(eHubType::game, request, &FUNC_ANS_CHANGE_WATING_ROOM_INFO,
                                                   true);
}

void GameRoom::FUNC_ANS_CHANGE_WATING_ROOM_INFO(const ANS_CHANGE_WAITING_ROOM_INFO& answer) {
    if (answer.RS == 0)
        OnRoomMasterSuccessChangeRoomInfo(State::Instance().asked);
    else
        ShowRefusal(answer.RS, 110859);
    if (answer.RS != 0) onChangeRoomInfo()();  // the screen shows what was asked for
    onRefreshUserList()();
}

void GameRoom::req_change_room_allow_type(bool allowed, int allowType) {
    REQ_CHANGE_ROOM_ALLOW_TYPE request;
    request.RN = currentRoomInfo().RN;
    request.RAT = static_cast<std::uint8_t>(allowType);
    request.AF = allowed;
    Manager::Request<ANS_CHANGE_ROOM_ALLOW_TYPE>(eHubType::game, request, &FUNC_ANS_CHANGE_ROOM_ALLOW_TYPE,
                                                 true);
}

void GameRoom::FUNC_ANS_CHANGE_ROOM_ALLOW_TYPE(const ANS_CHANGE_ROOM_ALLOW_TYPE& answer) {
    if (answer.RS == 0)
        ApplyAllowType(answer.RAT, answer.AF);
    else
        ShowRefusal(answer.RS, 110860);
}

// ---- what everybody does ----

namespace {

template <class Message>
void Tell() {
    Message message;
    message.RN = GameRoom::currentRoomInfo().RN;
    Manager::Notify(eHubType::game, message);
}

bool IsTraining() { return GameRoom::currentRoomInfo().RN == GameRoom::sAIRoomNo; }

}  // namespace

void GameRoom::update_change_team(int teamIndex) {
    UPDATE_CHANGE_TEAM change;
    change.RN = currentRoomInfo().RN;
    change.TI = static_cast<std::uint8_t>(teamIndex);
    Manager::Notify(eHubType::game, change);
}

void GameRoom::update_game_start_count() {
    if (IsTraining())
        onGameStartCount()();
    else
        Tell<UPDATE_GAME_START_COUNT>();
}

void GameRoom::update_game_start_cancel() {
    if (IsTraining())
        onGameStartCancel()();
    else
        Tell<UPDATE_GAME_START_CANCEL>();
}

void GameRoom::update_game_start() {
    if (!IsTraining()) return Tell<UPDATE_GAME_START>();
    AI_FUNC_SYNC_GAME_START();
    update_training_mode(eStartType::eGameStart, static_cast<eModeIndex>(currentRoomInfo().eMI));
}

void GameRoom::update_leave_waiting_room() {
    Tell<UPDATE_LEAVE_WAITING_ROOM>();
    onExitRoom()();
}

void GameRoom::update_change_bagpack(int bagIndex) {
    UPDATE_CHANGE_BAGPACK change;
    change.Idx = bagIndex;
    Manager::Notify(eHubType::lobby, change);
}

// ---- into the match ----

void GameRoom::req_intrusion_start() {
    Manager::Request<IntrusionStart>(eHubType::game, REQ_INTRUSION_START(), &FUNC_ANS_INTRUSION_START, true);
}

void GameRoom::FUNC_ANS_INTRUSION_START(const IntrusionStart& answer) {
    if (answer.RS == 0) {
        ans_intrusion_start() = std::make_unique<IntrusionStart>(answer);
        return LoadInGameLoadingScene();
    }
    if (answer.RS == eRtn_Room_Loading_Game) MessageManager::ShowError(text_id::kMatchIsLoading, 2);
    if (answer.RS == eRtn_Room_End_Game_Soon) MessageManager::ShowError(text_id::kMatchEndsSoon, 2);
}

REGISTER_PUSH_HANDLER("SYNC_GAME_START", &GameRoom::FUNC_SYNC_GAME_START, game)
void GameRoom::FUNC_SYNC_GAME_START(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    _sync_game_start() = ReadPush<SYNC_GAME_START>(push);
    const User* const user = me();
    if (!user) return;
    const auto& brought = GameMode::playerDatas();
    const auto mine = brought.find(user->UKey);
    const int character =
        mine == brought.end() ? ItemManager::Instance().currentCharactorID() : mine->second._characterID;
    const RoomInfo& room = currentRoomInfo();
    Game_Interwork::request_Login(MyInfo::Instance().NickName, room.MI, static_cast<eModeIndex>(room.eMI),
                                  user->TI, room.RN, character, &LoadInGameLoadingScene, &OnLoginRefused);
}

// His line stood still, and the others have begun. He comes late, then.
void GameRoom::OnLoginRefused() {
    currentRoomInfo().S = eRoom_Playing;
    for (const std::string& key : sData().ToArrayKey())
        if (key != MyInfo::Instance().UKey) sData().Find(key)->ST = eRoom_Playing;
    onGameStartCancel()();
    onChangeRoomInfo()();
    req_intrusion_start();
}

namespace {

void Open(eLoadContents page) {
    if (const auto lobby = LobbyScene::instance()) lobby->LoadContents(page, "");
}
void ShowRoomList(int) { Open(eLoadContents::roomlist); }

// Everybody goes back to where he chose what to play.
void GiveUpMatch() {
    constexpr int kNotOpenYet = 107;
    GameRoom::ans_intrusion_start() = nullptr;
    MessageManager::ShowError(kNotOpenYet, 3);
    auto* const hub = QivSignalR::GameHub::Instance();
    if (IsTraining() || !hub) return Open(eLoadContents::lobbymain);
    Tell<UPDATE_LEAVE_WAITING_ROOM>();  // the list shows what is left
    hub->RequestRoomList(&ShowRoomList);
}

}  // namespace

void GameRoom::LoadInGameLoadingScene() {
    const auto scene = eSceneName::ingameloadingscene;
    const auto* assets = GameData::getResourcesTable();
    for (const char* needed : {SceneConfigInfo::Of(scene).SceneName, "ingamehud"})
        if (!assets || !assets->GetData(needed)) return GiveUpMatch();
    if (const auto client = Define::QivClient()) client->SceneSwitcher()->SwitchScene(scene);
}

// ---- pushes: who is here ----

REGISTER_PUSH_HANDLER("SYNC_WATING_ROOM_USER_INFO", &GameRoom::FUNC_SYNC_WATING_ROOM_USER_INFO, game)
void GameRoom::FUNC_SYNC_WATING_ROOM_USER_INFO(Hub&, const Push& push) {
    const auto info = ReadPush<SYNC_WATING_ROOM_USER_INFO>(push);
    if (info.RN != currentRoomInfo().RN) return;
    for (const User& user : info.RUI) sData().Set(user.UKey, user);
    onRefreshUserList()();
}

REGISTER_PUSH_HANDLER("SYNC_LEAVE_WAITING_ROOM", &GameRoom::FUNC_SYNC_LEAVE_WAITING_ROOM, game)
void GameRoom::FUNC_SYNC_LEAVE_WAITING_ROOM(Hub&, const Push& push) {
    const auto leave = ReadPush<SYNC_LEAVE_WAITING_ROOM>(push);
    const std::string& myKey = MyInfo::Instance().UKey;
    if (leave.RN == 0 || leave.RN != currentRoomInfo().RN || leave.UKey == myKey) return;
    sData().Remove(leave.UKey);
    if (User* const master = sData().Find(leave.RMU)) {
        master->RM = true;
        if (leave.RMU == myKey) onChangeRoomMaster()();
    }
    onRefreshUserList()();
}

REGISTER_PUSH_HANDLER("SYNC_CHANGE_TEAM", &GameRoom::FUNC_SYNC_CHANGE_TEAM, game)
void GameRoom::FUNC_SYNC_CHANGE_TEAM(Hub&, const Push& push) {
    const auto change = ReadPush<SYNC_CHANGE_TEAM>(push);
    if (change.RN != currentRoomInfo().RN) return;
    if (User* const user = sData().Find(change.UKey)) user->TI = change.TI;
    onChangeTeam()();
}

REGISTER_PUSH_HANDLER("SYNC_VIP_STATE", &GameRoom::FUNC_SYNC_VIP_STATE, lobby)
void GameRoom::FUNC_SYNC_VIP_STATE(Hub&, const Push& push) {
    const auto state = ReadPush<SYNC_VIP_STATE>(push);
    if (User* const user = me()) user->VIP = state.VIP;
    onRefreshUserList()();
    UPDATE_ROOM_USER_VIP_STATE update;
    update.VIP = state.VIP;
    Manager::Notify(eHubType::game, update);
}

REGISTER_PUSH_HANDLER("SYNC_ROOM_USER_VIP_STATE", &GameRoom::FUNC_SYNC_ROOM_USER_VIP_STATE, game)
void GameRoom::FUNC_SYNC_ROOM_USER_VIP_STATE(Hub&, const Push& push) {
    const auto state = ReadPush<SYNC_ROOM_USER_VIP_STATE>(push);
    if (User* const user = sData().Find(state.UKey)) user->VIP = state.VIP;
    onRefreshUserList()();
}

REGISTER_PUSH_HANDLER("SYNC_INTRUSION_START", &GameRoom::FUNC_SYNC_INTRUSION_START, game)
void GameRoom::FUNC_SYNC_INTRUSION_START(Hub&, const Push& push) {
    if (User* const user = sData().Find(ReadPush<SYNC_INTRUSION_START>(push).UKey)) user->ST = eRoom_Playing;
    onRefreshUserList()();
}

REGISTER_PUSH_HANDLER("SYNC_FORCED_EXIT_WAITING_ROOM", &GameRoom::FUNC_SYNC_FORCED_EXIT_WAITING_ROOM, game)
void GameRoom::FUNC_SYNC_FORCED_EXIT_WAITING_ROOM(Hub&, const Push& push) {
    const auto leave = ReadPush<SYNC_FORCED_EXIT_WAITING_ROOM>(push);
    if (leave.RN == 0 || leave.RN != currentRoomInfo().RN) return;
    State::Instance().roomLeaveType = static_cast<eRoomLeaveType>(leave.RLT);
    if (RLT() == eRoomLeaveType::MasterKick) MessageManager::AddMessage(300431, 3);
    if (RLT() == eRoomLeaveType::GameEnd) MessageManager::AddMessage(text_id::kMatchIsOver, 3);
    if (const auto lobby = LobbyScene::instance()) lobby->LoadContents(eLoadContents::lobbymain, "");
}

// ---- pushes: what is played, and when ----

REGISTER_PUSH_HANDLER("SYNC_GAME_START_GAME_COUNT", &GameRoom::FUNC_SYNC_GAME_START_GAME_COUNT, game)
void GameRoom::FUNC_SYNC_GAME_START_GAME_COUNT(Hub&, const Push&) {
    if (IsInOnlineRoom()) onGameStartCount()();
}

REGISTER_PUSH_HANDLER("SYNC_GAME_START_CANCEL", &GameRoom::FUNC_SYNC_GAME_START_CANCEL, game)
void GameRoom::FUNC_SYNC_GAME_START_CANCEL(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    const int reason = ReadPush<SYNC_GAME_START_CANCEL>(push).Reason;
    onGameStartCancel()();
    const int text = reason == 1 ? 100910 : reason == 3 || reason == 4 ? 100750 : 0;
    if (!text) return;
    const auto shown = State::Instance().cancelMessages.try_emplace(text, -1).first;
    MessageManager::ReleaseMessage(shown->second);
    shown->second = MessageManager::AddMessage(text, 2);
}

REGISTER_PUSH_HANDLER("SYNC_CHANGE_WAITING_ROOM_INFO", &GameRoom::FUNC_SYNC_CHANGE_WAITING_ROOM_INFO, game)
void GameRoom::FUNC_SYNC_CHANGE_WAITING_ROOM_INFO(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    const auto change = ReadPush<SYNC_CHANGE_WAITING_ROOM_INFO>(push);
    currentRoomInfo().AO = change.AO;
    RoomInfo changed;
    changed.RT = change.RT;
    changed.eMI = change.eMI;
    changed.MI = change.MI;
    changed.RO = change.RO;
    OnRoomMasterSuccessChangeRoomInfo(changed);
}

REGISTER_PUSH_HANDLER("SYNC_CHANGE_ROOM_ALLOW_TYPE", &GameRoom::FUNC_SYNC_CHANGE_ROOM_ALLOW_TYPE, game)
void GameRoom::FUNC_SYNC_CHANGE_ROOM_ALLOW_TYPE(Hub&, const Push& push) {
    if (!IsInOnlineRoom()) return;
    const auto change = ReadPush<SYNC_CHANGE_ROOM_ALLOW_TYPE>(push);
    ApplyAllowType(change.RAT, change.AF);
}

REGISTER_PUSH_HANDLER("SYNC_STAGE_LIST_INFO", &GameRoom::FUNC_SYNC_STAGE_LIST_INFO, game)
void GameRoom::FUNC_SYNC_STAGE_LIST_INFO(Hub&, const Push& push) {
    PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO() = ReadPush<SYNC_STAGE_LIST_INFO>(push);
}
