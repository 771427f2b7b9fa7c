#include "client/match/game_mode_ai_td.h"

#include <algorithm>

#include "client/ai/bots/ai_bot_players.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/message_manager.h"
#include "client/items/events/lobby_event_manager.h"
#include "client/items/events/reward_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/assets/settings.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;

namespace {

constexpr double kSoon = 0.1;  // seconds between the steps of the beginning
constexpr int kUntilRound = 5;
// How the last matches went: opponents are a level better for two victories, and worse for two defeats.
constexpr int kForLevel = 2, kBestForm = 5;

std::string SettingsKey() { return "TrainingForm " + MyInfo::Instance().UKey; }  // others may play here, too
int Form() { return std::clamp(Settings::Instance().GetInt(SettingsKey()), 0, kBestForm); }

void Remember(bool hasWon) {
    Settings::Instance().Set(SettingsKey(), std::clamp(Form() + (hasWon ? 1 : -1), 0, kBestForm));
    Settings::Instance().Save();
}

// What he has gained is his also if he has left, or seen the result, before the server answers.
void Keep(const ANS_TRAINING_GAME_END& answer) {
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Point1), answer.TotalGold);
    MyInfo::Instance().SetExp(answer.TotalExp);
    if (answer.ISLVUP) RewardManager::Instance().LevelUpRewardExist();
}

AIBotLocalServer::Player Bot(const GameMode::Player& player) {
    return dynamic_cast<AIBotGame3rdPlayer*>(player.Get());
}

}  // namespace

GameMode_AI_TD::GameMode_AI_TD() {
    const auto client = Define::QivClient();
    client->botlevel = static_cast<eAIBotLevel>(Form() / kForLevel);
    _aiLocalServer = client->Owner().Add<AIBotLocalServer>();
}

// Mates are never worse than the usual: nobody loses his first matches for them.
eAIBotLevel GameMode_AI_TD::BotLevel(int team) const {
    const eAIBotLevel level = Define::QivClient()->botlevel;
    const auto* me = GameRoom::me();
    return me && me->TI == team ? std::max(level, eAIBotLevel::Normal) : level;
}

void GameMode_AI_TD::AddGamePlayerComponent(SceneObject& object) {
    _gamePlayer = object.Add<AIBotGamePlayer>();
}
Owned<Game3rdPlayer> GameMode_AI_TD::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new AIBotGame3rdPlayer(*this));
}

void GameMode_AI_TD::Initialize() {
    GameMode::Initialize();
    _aiLocalServer->Initialize(*this);
}

void GameMode_AI_TD::ExitWorld() {
    GameMode::ExitWorld();
    if (_aiLocalServer) Destroy(_aiLocalServer);
    _aiLocalServer = nullptr;
}

// ---- the beginning, step by step ----

void GameMode_AI_TD::SendEnterWorld() {
    SYNC_ENTER_WORLD enter;
    enter.RUI = GameRoom::sData().ToArrayKey();
    _aiLocalServer->Send(enter);
}

void GameMode_AI_TD::OnRecevieSetEnterWorld(const std::vector<std::string>& ukeys) {
    GameMode::OnRecevieSetEnterWorld(ukeys);
    _playMembers = ukeys;
    const auto mine = std::ranges::find(ukeys, MyInfo::Instance().UKey);
    SYNC_ENTER_MY_INFO me;
    me.charIndex = mine == ukeys.end() ? 0 : static_cast<std::int16_t>(mine - ukeys.begin());
    if (const auto* user = GameRoom::me()) me.team = user->TI;
    me.nickName = MyInfo::Instance().NickName;
    _aiLocalServer->PacketSendTimer(kSoon, me);
}

void GameMode_AI_TD::OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) {
    GameMode::OnRecevieSetEnterMyInfo(charIndex, team, nickName);
    for (std::size_t i = 0; i < _playMembers.size(); ++i) {
        const auto user = GameRoom::sData().Get(_playMembers[i]);
        const PlayerData& data = playerDatas()[_playMembers[i]];
        SYNC_PLAYER_IN in;
        in.UKey = _playMembers[i];
        in.charIndex = static_cast<std::int16_t>(i);
        in.charID = data._characterID;
        in.team = user.TI;
        in.nickName = user.NN;
        in.respawnTime = QivServerCommon::Protocol::Define::GameDefine::TD_RespawnTime;
        for (std::size_t slot = 0; slot < data._weaponIDs.size(); ++slot) {
            const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(data._weaponIDs[slot]);
            if (!weapon) continue;
            auto& entry = in.equipWeaponInfos.emplace_back();
            entry.ES = static_cast<int>(slot);
            entry.WID = data._weaponIDs[slot];
            PlayerWeapon::SetAmmoByLocalData(*weapon, [&](int maxAmmo, int, int magazine) {
                entry.CMA = maxAmmo;
                entry.MG = magazine;
            });
        }
        _aiLocalServer->PacketSendTimer(kSoon, in);
    }
}

void GameMode_AI_TD::OnRecevieSetPlayerIn(const std::string& uKey, int charIndex, int characterID, int team,
                                          const std::string& nickName, int respawnTime,
                                          const WeaponList& equipWeaponList) {
    GameMode::OnRecevieSetPlayerIn(uKey, charIndex, characterID, team, nickName, respawnTime,
                                   equipWeaponList);
    const auto fresh = Bot(Get3rdPlayer(uKey));
    if (!fresh || team == Game3rdPlayer::OBSERVER_TEAM) return;
    for (const auto& [index, player] : _3rdPlayers) {
        const auto other = Bot(player);
        if (!other || other->team == team || other->team == Game3rdPlayer::OBSERVER_TEAM) continue;
        other->AddEnemyPlayer(fresh);
        fresh->AddEnemyPlayer(other);
    }
}

void GameMode_AI_TD::SendLoadingEnd() {
    for (std::size_t i = 0; i < _playMembers.size(); ++i) {
        SYNC_RESPAWN respawn;
        respawn.charIndex = static_cast<std::int16_t>(i);
        respawn.vPos = _aiLocalServer->GetSpawnPos(GameRoom::sData().Get(_playMembers[i]).TI);
        _aiLocalServer->PacketSendTimer(kSoon, respawn);
    }
    const auto& rules = GameRoom::currentRoomInfo().RO;
    SYNC_ROUND_START_READY ready;
    ready.waitingTime = kUntilRound;
    ready.goalKill = rules.GK;
    ready.goalTime = rules.GT;
    ready.goalRoundWin = rules.GRW;
    _aiLocalServer->PacketSendTimer(kSoon, ready);
    _aiLocalServer->PacketSendTimer(kUntilRound, SYNC_ROUND_START());
}

// ---- play ----

void GameMode_AI_TD::OnRecevieSetRoundStart() {
    GameMode::OnRecevieSetRoundStart();
    _aiLocalServer->GameStart(static_cast<float>(GameRoom::currentRoomInfo().RO.GT),
                              {this, &GameMode_AI_TD::req_training_end});
}

// Whoever falls last stays down while all see the result.
void GameMode_AI_TD::OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float superModeTime) {
    if (!IsRoundOver(phase)) GameMode::OnRecevieSetRespawn(charIndex, vPos, superModeTime);
}

void GameMode_AI_TD::SendProcFire(int charIndex, int weaponIndex, const Bullets& bulletList) {
    if (_aiLocalServer) _aiLocalServer->Fire(charIndex, weaponIndex, bulletList);
}
void GameMode_AI_TD::SendProcFire2(int charIndex, int weaponIndex, const Bullets& bulletList) {
    if (_aiLocalServer) _aiLocalServer->Fire2(charIndex, weaponIndex, bulletList);
}
void GameMode_AI_TD::SendChangeWeaponSlot(Game3rdPlayer& sender, eEquipSlot _weaponSlot) {
    if (_aiLocalServer) _aiLocalServer->ChangeWeapon(sender, _weaponSlot);
}
void GameMode_AI_TD::SendHitGrenade(int AttackerIndex, const glm::vec3& boomPos, int weaponIndex,
                                    int hitCharIndex) {
    if (_aiLocalServer)
        _aiLocalServer->HitGrenade(Bot(Get3rdPlayer(AttackerIndex)), Bot(Get3rdPlayer(hitCharIndex)), boomPos,
                                   weaponIndex);
}
void GameMode_AI_TD::SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponIndex, int hitCharIndex,
                                     int hitNode, const glm::vec3&) {
    if (_aiLocalServer) _aiLocalServer->HitKnife(sender, attackType, weaponIndex, hitCharIndex, hitNode);
}
void GameMode_AI_TD::SendDropItem(Game3rdPlayer& sender, eEquipSlot _nextEquipSlot, eEquipSlot _dropSlot,
                                  const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot, int,
                                  int) {
    if (_gamePlayer) _gamePlayer->EquipWeapon(_nextEquipSlot);
    if (_aiLocalServer) _aiLocalServer->SendDropItem(sender, _nextEquipSlot, _dropSlot, _pos, _vel, _rot);
}
bool GameMode_AI_TD::SendGetDropItem(Game3rdPlayer&, int _guid, eEquipSlot _slot, bool _change, int) {
    if (_aiLocalServer)
        _aiLocalServer->SendGetDropItem(_guid, _slot, _change,
                                        [this](auto... answer) { OnRecevieSetGetDropItem(answer...); });
    return true;
}

void GameMode_AI_TD::SendExplosion(int weaponItemID, const glm::vec3& place, const std::vector<int>& hurt) {
    for (const int index : hurt) SendHitGrenade(_gamePlayer->GetPlayerIndex(), place, weaponItemID, index);
}
void GameMode_AI_TD::SendSuicide() {
    if (_aiLocalServer) _aiLocalServer->Suicide();
}

// ---- the end: the one thing that a real server hears of ----

void GameMode_AI_TD::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    GameMode::OnRecevieSetGameReplicationInfo(type, value1, value2);
    if (!IsRoundOver(phase) && std::max(RedTeamScore, BlueTeamScore) >= _aiLocalServer->GoalKill)
        req_training_end();
}

// The fight is over at once, however long the server takes; soon it ends without what he gained by it.
void GameMode_AI_TD::req_training_end() {
    const Player mine = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (!mine || std::exchange(_isResultRequested, true))
        return;  // the server pays for each time it is asked
    phase = Phase::Over;
    constexpr double kPatience = 5;
    const auto giveUp = [this] {
        ANS_TRAINING_GAME_END none;
        none.RS = QivSignalR::kNoAnswer;
        OnGameEnd(none);
    };
    _aiLocalServer->CallLater(kPatience, {this, giveUp});
    REQ_TRAINING_GAME_END request;
    request.Kill = mine->replicationData._kill;
    request.Death = mine->replicationData._death;
    request.PlayTime = static_cast<int>(_aiLocalServer->MatchTime());
    const Handler<const ANS_TRAINING_GAME_END&> shows(this, &GameMode_AI_TD::OnGameEnd);
    const auto answered = [shows](const ANS_TRAINING_GAME_END& answer) {
        if (answer.RS == 0) Keep(answer);
        shows(answer);
    };
    QivSignalR::Manager::Request<ANS_TRAINING_GAME_END>(QivSignalR::eHubType::game, request,
                                                        {&MyInfo::Instance(), answered});
}

void GameMode_AI_TD::OnGameEnd(const ANS_TRAINING_GAME_END& answer) {
    if (!_aiLocalServer || std::exchange(_hasResult, true)) return;
    constexpr int kNotKept = 110738;
    if (answer.RS == eRtn_Server_Exception) MessageManager::AddMessage(kNotKept, 4);
    SYNC_GAME_END end;
    constexpr int kNobody = -1;
    end.winTeam = BlueTeamScore == RedTeamScore ? kNobody : BlueTeamScore > RedTeamScore ? 1 : 0;
    end.teamAScore = RedTeamScore;
    end.teamBScore = BlueTeamScore;
    for (const auto& [index, player] : _3rdPlayers) {
        const ReplicationData& data = player->replicationData;
        UserGameResult& user = end.ugrl.emplace_back();
        user.ukey = player->ukey;
        user.nn = player->strUserName;
        user.T = static_cast<std::uint8_t>(player->team);
        user.K = data._kill, user.D = data._death, user.A = data._assist, user.S = data._score;
        user.TE = player->exp;
        if (!IsLocalPlayer(index)) continue;
        const bool known = answer.RS == 0;  // without an answer he keeps what he had
        user.TE = known ? answer.TotalExp : MyInfo::Instance().CurExp;
        user.TG = known
                      ? answer.TotalGold
                      : ItemManager::Instance().GetFixedItemCountByIdx(static_cast<int>(eFixedItem::Point1));
        user.GE = answer.GainExp;
        user.GG = answer.GainGold;
        user.ISLVUP = answer.ISLVUP;
    }
    if (const Player mine = _gamePlayer->GetMy3rdPlayer(); mine && RedTeamScore != BlueTeamScore)
        Remember(mine->team == end.winTeam);
    LobbyEventManager::SetEventInfo(end.ES);
    _aiLocalServer->PacketSendTimer(0, end);
}
