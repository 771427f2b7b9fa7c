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

constexpr int kRewardNotSaved = 110738;  // "Your reward for this match couldn't be kept: …"
constexpr double kStepDelay = 0.1;       // seconds between the messages that begin a match
constexpr int kSecondsUntilRound = 5;

// The skill of the player's opponents follows the results of the last matches: it is stored as a number from
// 0 to kMaxSkill that a victory raises and a defeat lowers by 1. Each two steps are one eAIBotLevel.
constexpr int kMaxSkill = 5, kSkillPerBotLevel = 2;

// The name of the setting has the user's key in it, because several users can play on one device.
std::string SkillSettingName() { return "TrainingForm " + MyInfo::Instance().UKey; }

int StoredSkill() { return std::clamp(Settings::Instance().GetInt(SkillSettingName()), 0, kMaxSkill); }

void UpdateStoredSkill(bool hasWon) {
    const int newSkill = std::clamp(StoredSkill() + (hasWon ? 1 : -1), 0, kMaxSkill);
    Settings::Instance().Set(SkillSettingName(), newSkill);
    Settings::Instance().Save();
}

// Adds the rewards to the player's account. This function must not use the match's object, because the player
// may have left the match before the server answers.
void ApplyRewards(const ANS_TRAINING_GAME_END& answer) {
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Point1), answer.TotalGold);
    MyInfo::Instance().SetExp(answer.TotalExp);
    if (answer.HasNewLevel()) RewardManager::Instance().LevelUpRewardExist();  // the lobby shows the reward
}

// Casts a player of a training match. There, bots and the local player are all AIBotGame3rdPlayer objects.
AIBotLocalServer::Player ToTrainingPlayer(const GameMode::Player& player) {
    return dynamic_cast<AIBotGame3rdPlayer*>(player.Get());
}

}  // namespace

GameMode_AI_TD::GameMode_AI_TD() {
    const auto client = Define::QivClient();
    client->botlevel = static_cast<eAIBotLevel>(StoredSkill() / kSkillPerBotLevel);
    _aiLocalServer = client->Owner().Add<AIBotLocalServer>();
}

// Opponents play as well as the player's last results suggest. Teammates are never worse than normal, so that
// a beginner doesn't lose because of them.
eAIBotLevel GameMode_AI_TD::BotLevel(int team) const {
    const eAIBotLevel level = Define::QivClient()->botlevel;
    const auto* localUser = GameRoom::me();
    const bool areTeammates = localUser && localUser->Team() == team;
    return areTeammates ? std::max(level, eAIBotLevel::Normal) : level;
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

// ---- the beginning of the match: each step sends the message that starts the next one ----

void GameMode_AI_TD::SendEnterWorld() {
    SYNC_ENTER_WORLD message;
    for (const std::string& userKey : GameRoom::sData().ToArrayKey()) message.AddPlayerKey(userKey);
    _aiLocalServer->Send(message);
}

// Tells the client the local player's index and team, once all players are known. In matches against other
// players, the game server sends them. This match has no server, so the client builds the same message and
// lets AIBotLocalServer deliver it.
void GameMode_AI_TD::OnRecevieSetEnterWorld(const std::vector<std::string>& userKeys) {
    GameMode::OnRecevieSetEnterWorld(userKeys);
    _playMembers = userKeys;
    const auto localUser = std::ranges::find(userKeys, MyInfo::Instance().UKey);
    SYNC_ENTER_MY_INFO message;
    message.charIndex =
        localUser == userKeys.end() ? 0 : static_cast<std::int16_t>(localUser - userKeys.begin());
    if (const auto* user = GameRoom::me()) message.team = user->Team();
    message.nickName = MyInfo::Instance().NickName;
    _aiLocalServer->PacketSendTimer(kStepDelay, message);
}

namespace {

struct Ammo {
    int reserve = 0, magazineSize = 0;
};

// The ammunition of a weapon that hasn't been fired yet.
Ammo FullAmmo(const WEAPONINFO& weapon) {
    Ammo ammo;
    const auto storeAmmo = [&ammo](int reserve, int /*loaded*/, int magazineSize) {
        ammo = {reserve, magazineSize};
    };
    PlayerWeapon::SetAmmoByLocalData(weapon, storeAmmo);  // calls storeAmmo at once
    return ammo;
}

// The weapons that a player brings along, with full ammunition.
GameMode::WeaponList WeaponsWithAmmo(const GameMode::PlayerData& playerData) {
    GameMode::WeaponList weapons;
    for (std::size_t slot = 0; slot < playerData._weaponIDs.size(); ++slot) {
        const int weaponItemID = playerData._weaponIDs[slot];
        const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
        if (!weapon) continue;
        const Ammo ammo = FullAmmo(*weapon);
        weapons.push_back(
            GameMode::MakeWeaponEntry(static_cast<int>(slot), weaponItemID, ammo.reserve, ammo.magazineSize));
    }
    return weapons;
}

// The message by which a game server announces a player of the match. The client builds it for a match
// against bots, which has no server. `playerIndex` is the index that the player gets in the match.
SYNC_PLAYER_IN MakePlayerJoinedMessage(const std::string& userKey, std::size_t playerIndex) {
    constexpr int kRespawnMilliseconds = QivServerCommon::Protocol::Define::GameDefine::TD_RespawnTime;
    const auto& usersInRoom = GameRoom::sData();
    const auto user = usersInRoom.Get(userKey);
    const GameMode::PlayerData& equipment = GameMode::StoredEquipment(userKey);
    SYNC_PLAYER_IN message;
    message.UKey = userKey;
    message.charIndex = static_cast<std::int16_t>(playerIndex);
    message.charID = equipment._characterID;
    message.team = user.Team();
    message.nickName = user.Nickname();
    message.respawnTime = kRespawnMilliseconds;
    message.equipWeaponInfos = WeaponsWithAmmo(equipment);
    return message;
}

}  // namespace

// The local player is known: now all players join, each with a message like that of a game server.
void GameMode_AI_TD::OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) {
    GameMode::OnRecevieSetEnterMyInfo(charIndex, team, nickName);
    for (std::size_t i = 0; i < _playMembers.size(); ++i)
        _aiLocalServer->PacketSendTimer(kStepDelay, MakePlayerJoinedMessage(_playMembers[i], i));
}

// A player joins the match, and becomes the enemy of the other team.
void GameMode_AI_TD::OnRecevieSetPlayerIn(const std::string& userKey, int playerIndex, int characterItemID,
                                          int team, const std::string& nickname, int respawnMilliseconds,
                                          const WeaponList& weapons) {
    GameMode::OnRecevieSetPlayerIn(userKey, playerIndex, characterItemID, team, nickname, respawnMilliseconds,
                                   weapons);
    const auto newPlayer = ToTrainingPlayer(Get3rdPlayer(userKey));
    if (newPlayer && team != Game3rdPlayer::OBSERVER_TEAM) AddToListsOfEnemies(newPlayer, team);
}

// Adds a new player and everybody of the other team to each other's lists of enemies, because bots attack the
// players in their list.
void GameMode_AI_TD::AddToListsOfEnemies(const AIBotLocalServer::Player& newPlayer, int team) {
    for (const auto& [index, player] : _3rdPlayers) {
        const auto other = ToTrainingPlayer(player);
        const bool isEnemy = other && other->team != team && other->team != Game3rdPlayer::OBSERVER_TEAM;
        if (!isEnemy) continue;
        other->AddEnemyPlayer(newPlayer);
        newPlayer->AddEnemyPlayer(other);
    }
}

namespace {

// The message by which a game server announces a round. It contains options of the room: how many kills or
// rounds win the match, and how long a round lasts.
SYNC_ROUND_START_READY MakeRoundStartMessage() {
    const auto& rules = GameRoom::currentRoomInfo().Rules();
    SYNC_ROUND_START_READY message;
    message.waitingTime = kSecondsUntilRound;
    message.goalKill = rules.KillsToWin();
    message.goalTime = rules.TimeLimit();
    message.goalRoundWin = rules.RoundsToWin();
    return message;
}

}  // namespace

// All models are loaded: everybody spawns, and the first round begins some seconds later.
void GameMode_AI_TD::SendLoadingEnd() {
    for (std::size_t i = 0; i < _playMembers.size(); ++i) {
        const int team = GameRoom::sData().Get(_playMembers[i]).Team();
        SYNC_RESPAWN respawn;
        respawn.charIndex = static_cast<std::int16_t>(i);
        respawn.vPos = _aiLocalServer->GetSpawnPos(team);
        _aiLocalServer->PacketSendTimer(kStepDelay, respawn);
    }
    _aiLocalServer->PacketSendTimer(kStepDelay, MakeRoundStartMessage());
    _aiLocalServer->PacketSendTimer(kSecondsUntilRound, SYNC_ROUND_START());
}

// ---- the round; AIBotLocalServer judges what players do ----

void GameMode_AI_TD::OnRecevieSetRoundStart() {
    GameMode::OnRecevieSetRoundStart();
    const auto roundSeconds = static_cast<float>(GameRoom::currentRoomInfo().Rules().TimeLimit());
    _aiLocalServer->GameStart(roundSeconds, {this, &GameMode_AI_TD::req_training_end});
}

// After the end of the match, while the result is shown, players stay dead.
void GameMode_AI_TD::OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float superModeTime) {
    if (!IsRoundOver(phase)) GameMode::OnRecevieSetRespawn(charIndex, position, superModeTime);
}

void GameMode_AI_TD::SendProcFire(int charIndex, int weaponItemID, const Bullets& bulletList) {
    if (_aiLocalServer) _aiLocalServer->Fire(charIndex, weaponItemID, bulletList);
}
void GameMode_AI_TD::SendProcFire2(int charIndex, int weaponItemID, const Bullets& bulletList) {
    if (_aiLocalServer) _aiLocalServer->Fire2(charIndex, weaponItemID, bulletList);
}
void GameMode_AI_TD::SendChangeWeaponSlot(Game3rdPlayer& sender, eEquipSlot slot) {
    if (_aiLocalServer) _aiLocalServer->ChangeWeapon(sender, slot);
}
void GameMode_AI_TD::SendHitGrenade(int attackerIndex, const glm::vec3& explosion, int weaponItemID,
                                    int hitCharIndex) {
    if (_aiLocalServer)
        _aiLocalServer->HitGrenade(ToTrainingPlayer(Get3rdPlayer(attackerIndex)),
                                   ToTrainingPlayer(Get3rdPlayer(hitCharIndex)), explosion, weaponItemID);
}
void GameMode_AI_TD::SendKnifeAttack(Game3rdPlayer& sender, int attackType, int weaponItemID,
                                     int hitCharIndex, int hitBoxType, const glm::vec3&) {
    if (_aiLocalServer) _aiLocalServer->HitKnife(sender, attackType, weaponItemID, hitCharIndex, hitBoxType);
}
void GameMode_AI_TD::SendDropItem(Game3rdPlayer& sender, eEquipSlot nextSlot, eEquipSlot droppedSlot,
                                  const glm::vec3& position, const glm::vec3& velocity,
                                  const glm::quat& rotation, int, int) {
    if (_gamePlayer) _gamePlayer->EquipWeapon(nextSlot);
    if (_aiLocalServer)
        _aiLocalServer->SendDropItem(sender, nextSlot, droppedSlot, position, velocity, rotation);
}
bool GameMode_AI_TD::SendGetDropItem(Game3rdPlayer&, int itemUid, eEquipSlot slot, bool equip, int) {
    if (_aiLocalServer)
        _aiLocalServer->SendGetDropItem(itemUid, slot, equip,
                                        [this](auto... answer) { OnRecevieSetGetDropItem(answer...); });
    return true;
}

void GameMode_AI_TD::SendExplosion(int weaponItemID, const glm::vec3& position,
                                   const std::vector<int>& hitCharIndices) {
    for (const int victimIndex : hitCharIndices)
        SendHitGrenade(_gamePlayer->GetPlayerIndex(), position, weaponItemID, victimIndex);
}
void GameMode_AI_TD::SendSuicide() {
    if (_aiLocalServer) _aiLocalServer->Suicide();
}

// ---- the end of the match; only here the real game server is asked, because it grants the rewards ----

void GameMode_AI_TD::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    GameMode::OnRecevieSetGameReplicationInfo(type, value1, value2);
    if (IsRoundOver(phase)) return;
    const bool isGoalReached = std::max(RedTeamScore, BlueTeamScore) >= _aiLocalServer->GoalKill;
    if (isGoalReached) req_training_end();
}

namespace {

// What the server has to know to calculate the local player's rewards.
REQ_TRAINING_GAME_END MakeRewardRequest(const Game3rdPlayer& localPlayer, double matchSeconds) {
    REQ_TRAINING_GAME_END request;
    request.Kill = localPlayer.replicationData._kill;
    request.Death = localPlayer.replicationData._death;
    request.PlayTime = static_cast<int>(matchSeconds);
    return request;
}

}  // namespace

// Ends the match and asks the game server for the player's rewards, once, because the server grants them for
// each request.
void GameMode_AI_TD::req_training_end() {
    const Player localPlayer = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (!localPlayer || _isResultRequested) return;
    _isResultRequested = true;
    phase = Phase::Over;
    ShowResultAfterTimeout();
    RequestRewards(*localPlayer);
}

// If the server doesn't answer within kMaxWaitSeconds, shows the result without rewards. If it has answered,
// the result is already shown, and this call of OnGameEnd() has no effect.
void GameMode_AI_TD::ShowResultAfterTimeout() {
    constexpr double kMaxWaitSeconds = 5;
    const auto showResultWithoutRewards = [this] {
        ANS_TRAINING_GAME_END noAnswer;
        noAnswer.SetResultCode(QivSignalR::kNoAnswer);
        OnGameEnd(noAnswer);
    };
    _aiLocalServer->CallLater(kMaxWaitSeconds, {this, showResultWithoutRewards});
}

// Asks the server for the local player's rewards. They are applied even if the player has left the match
// before the answer arrives; `showResult` does nothing then, because it belongs to the match.
void GameMode_AI_TD::RequestRewards(const Game3rdPlayer& localPlayer) {
    const REQ_TRAINING_GAME_END request = MakeRewardRequest(localPlayer, _aiLocalServer->MatchTime());
    const Handler<const ANS_TRAINING_GAME_END&> showResult(this, &GameMode_AI_TD::OnGameEnd);
    const auto onAnswer = [showResult](const ANS_TRAINING_GAME_END& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == 0) ApplyRewards(answer);
        showResult(answer);
    };
    QivSignalR::Manager::Request<ANS_TRAINING_GAME_END>(QivSignalR::eHubType::game, request,
                                                        {&MyInfo::Instance(), onAnswer});
}

namespace {

// A player's line in the result of the match, without rewards.
UserGameResult ResultOf(const Game3rdPlayer& player) {
    const ReplicationData& stats = player.replicationData;
    UserGameResult result;
    result.SetPlayer(player.ukey, player.strUserName, player.team);
    result.SetStatistics(stats._kill, stats._death, stats._assist, stats._score);
    result.SetTotals(/*experience=*/player.exp, /*gold=*/0);
    return result;
}

int GoldBalance() {
    return ItemManager::Instance().GetFixedItemCountByIdx(static_cast<int>(ItemManager::kGold));
}

// Sets experience and gold in the local player's result. If the server hasn't granted any, the totals are
// those from before the match, and the gained amounts in `answer` are 0.
void SetRewards(UserGameResult& result, const ANS_TRAINING_GAME_END& answer) {
    const bool isGranted = answer.ResultCode() == eRtn_Success;
    result.SetEarned(answer.GainExp, answer.GainGold, answer.HasNewLevel());
    if (isGranted)
        result.SetTotals(answer.TotalExp, answer.TotalGold);
    else
        result.SetTotals(MyInfo::Instance().CurExp, GoldBalance());
}

}  // namespace

// The team with the higher score, or -1 after a draw.
int GameMode_AI_TD::WinningTeam() const {
    constexpr int kNoWinner = -1, kRedTeamIndex = 0, kBlueTeamIndex = 1;
    if (RedTeamScore == BlueTeamScore) return kNoWinner;
    return BlueTeamScore > RedTeamScore ? kBlueTeamIndex : kRedTeamIndex;
}

// The message with the result of the match, which a game server sends in other modes. A training match runs
// on the client, which makes the message itself. `answer` has the local player's rewards.
SYNC_GAME_END GameMode_AI_TD::MakeMatchResult(const ANS_TRAINING_GAME_END& answer) const {
    SYNC_GAME_END result;
    result.winTeam = WinningTeam();
    result.teamAScore = RedTeamScore;  // team A is red, team B blue
    result.teamBScore = BlueTeamScore;
    for (const auto& [index, player] : _3rdPlayers) {
        UserGameResult& playerResult = result.AddPlayerResult(ResultOf(*player));
        if (IsLocalPlayer(index)) SetRewards(playerResult, answer);
    }
    LobbyEventManager::SetEventInfo(result.Events());  // adds the events that can increase rewards
    return result;
}

// Ends the match with the local player's rewards, when the game server has answered or its answer is late.
// Only the first call counts, because a late answer can still arrive.
void GameMode_AI_TD::OnGameEnd(const ANS_TRAINING_GAME_END& answer) {
    constexpr int kMessageSeconds = 4;
    if (!_aiLocalServer || _hasResult) return;
    _hasResult = true;
    const int resultCode = answer.ResultCode();
    if (resultCode == eRtn_Server_Exception) MessageManager::AddMessage(kRewardNotSaved, kMessageSeconds);

    const SYNC_GAME_END result = MakeMatchResult(answer);
    AdaptSkillToResult(result.winTeam);
    constexpr double kNoDelay = 0;
    _aiLocalServer->PacketSendTimer(kNoDelay, result);  // sends the result to this client
}

// The opponents of the next match play better after a victory, and worse after a defeat.
void GameMode_AI_TD::AdaptSkillToResult(int winningTeam) const {
    const bool isDraw = RedTeamScore == BlueTeamScore;
    const Player localPlayer = _gamePlayer->GetMy3rdPlayer();
    if (localPlayer && !isDraw) UpdateStoredSkill(/*hasWon=*/localPlayer->team == winningTeam);
}
