// What the server tells of players, weapons and things on the ground. Each push is read here, then passed on
// to what modes can replace.
#include <array>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/mission_ui.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/ingame_loader.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/social/chat/chatting_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/breakables.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/qiv_world.h"
#include "client/world/map/rocket.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::BaseProtocol::SYNC_MISSION_DATA;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using Cameras = GameCameraManager;

namespace {

std::vector<glm::vec3> Directions(const std::vector<QivServerCommon::BaseProtocol::float3>& list) {
    return {list.begin(), list.end()};
}

bool WearsArmour(const std::map<eEquipSlot, int>& worn) {  // not only a cap
    return std::ranges::any_of(worn, [](const auto& one) {
        const auto* costume = QivData::GameData::CostumeOf(one.second);
        return costume && costume->FuncType == static_cast<int>(ItemFuncType::ReduceDamageByShiled);
    });
}

}  // namespace

void GameMode::Subscribe(const std::string& push, std::function<void(Hub&, const Push&)> take) {
    if (!_subscriptionOwner) _subscriptionOwner = Owned<Object>(new Object);
    Manager::OnSyncAdd(eHubType::game, push, {_subscriptionOwner.get(), std::move(take)});
}

void GameMode::Subscribe(const std::string& push, void (GameMode::*take)(Hub&, const Push&)) {
    Subscribe(push, [this, take](Hub& hub, const Push& message) { (this->*take)(hub, message); });
}

void GameMode::SubscribeToCommonPushes() {
    using Mode = GameMode;
    Listen(
        "SYNC_WEAPON_INFO", +[](Mode& mode, const SYNC_WEAPON_INFO& m) {
            Cameras::Instance().OnChangeWeapon(m.charIndex, m.weaponIndex);
            mode.OnRecevieSetWeaponInfo(m.charIndex, m.weaponIndex, m.WS, true);
        });
    Listen(
        "SYNC_PLAYER_OUT",
        +[](Mode& mode, const SYNC_PLAYER_OUT& m) { mode.OnRecevieSetPlayerOut(m.charIndex); });
    Listen(
        "SYNC_VELOCITY_ROTATION", +[](Mode& mode, const SYNC_VELOCITY_ROTATION& m) {
            mode.OnRecevieSetSyncPack(m.charIndex, m.vPos, m.vVel, m.rot);
        });
    Listen(
        "SYNC_RESPAWN", +[](Mode& mode, const SYNC_RESPAWN& m) {
            mode.OnRecevieSetRespawn(m.charIndex, m.vPos, m.superModeTime);
        });
    Listen(
        "SYNC_FIRE", +[](Mode& mode, const SYNC_FIRE& m) {
            const auto directions = Directions(m.shotDirList);
            Cameras::Instance().OnFire(m.charIndex, directions);
            mode.OnRecevieSetFire(m.charIndex, m.weaponIndex, directions);
        });
    Listen(
        "SYNC_THROW_GRENADE", +[](Mode& mode, const SYNC_THROW_GRENADE& m) {
            mode.OnRecevieSetThrowGrenade(m.charIndex, m.weaponIndex, m.shotPos, m.shotVel);
        });
    Listen(
        "SYNC_FIRE_LAUNCHER", +[](Mode& mode, const SYNC_FIRE_LAUNCHER& m) {
            Cameras::Instance().OnFire(m.CI, {});
            mode.OnRecevieSetFireLauncher(m.CI, m.WI, m.SP, m.DP);
        });
    Listen(
        "SYNC_EXPLOSION_LAUNCHER", +[](Mode& mode, const SYNC_EXPLOSION_LAUNCHER& m) {
            if (!mode.IsLocalPlayer(m.CI)) mode.OnRecevieSetExplosionLauncher({m.CI}, m.EP);
        });
    Listen(
        "SYNC_GAME_REPLICATION_INFO", +[](Mode& mode, const SYNC_GAME_REPLICATION_INFO& m) {
            mode.OnRecevieSetGameReplicationInfo(m.type, m.value1, m.value2);
        });
    Subscribe("SYNC_USER_REPLICATION_INFO", &GameMode::OnMsgSCReplicationInfo);
    Listen(
        "SYNC_DAMAGE", +[](Mode& mode, const SYNC_DAMAGE& m) {
            mode.OnRecevieSetDamage(m.victimCharIndex, m.attackerIndex, m.damage, m.hitNodeType, m.health,
                                    m.WID, m.AC);
        });
    Subscribe("SYNC_DIE", &GameMode::OnMsgSCDie);
    Listen(
        "SYNC_SYNC_GV_ANIM_TYPE", +[](Mode& mode, const SYNC_SYNC_GV_ANIM_TYPE& m) {
            Cameras::Instance().OnAnimSync(m.charIndex, m.animType);
            mode.OnRecevieSetGVSync(m.charIndex, m.animType);
        });
    Listen(
        "SYNC_GAME_END", +[](Mode& mode, const SYNC_GAME_END& m) {
            sync_game_end() = std::make_unique<SYNC_GAME_END>(m);
            constexpr int kAllLeft = 110673;
            mode.OnRecevieSetRoundEnd();
            mode.phase = Phase::Over;
            mode.OnReceiveGameEnd(m.winTeam);
            if (!mode.HasMonsters() && !mode.HasOpponents()) MessageManager::AddMessage(kAllLeft, 4);
            MissionUI::GameEndSync(mode.gameModeIndex);
        });
    Listen(
        "SYNC_DROP_ITEM", +[](Mode& mode, const SYNC_DROP_ITEM& m) {
            mode.OnRecevieSetDropItem(m.charIndex, m.dropWSI, m.dp);
            Cameras::Instance().OnChangeWeapon(m.charIndex, m.WID);
            mode.OnRecevieSetWeaponInfo(m.charIndex, m.WID, m.NEWSI, true);
            MatchEvents::Instance().weaponSlotsChanged();
        });
    Subscribe("SYNC_REMOVE_DROP_ITEM", &GameMode::OnSYNC_REMOVE_DROP_ITEM);
    Listen(
        "SYNC_BREAK_OBJECT", +[](Mode&, const SYNC_BREAK_OBJECT& m) {
            if (const auto thing = QivBreakableObject::FindIntact(m.ON)) thing->Breake();
        });
    Listen(
        "SYNC_USE_OBJECT", +[](Mode&, const SYNC_USE_OBJECT& m) {
            if (const auto world = QivWorld::instance()) world->DoInteractionEvent(m.ON, m.S);
        });
    Manager::OnSyncAdd(eHubType::game, "SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA);
    Manager::OnSyncAdd(eHubType::game, "SYNC_DUPLICATE_GAME", &QivClient::FUNC_SYNC_DUPLICATE_GAME);
    Manager::OnSyncAdd(eHubType::game, "SYNC_PING", &QivClient::FUNC_SYNC_PING);
    Subscribe("SYNC_FORCED_EXIT_WORLD", &GameMode::OnMsgSCForcedExitWorld);
}

void GameMode::RegisterPacketMessages() {
    Manager::OffAll(eHubType::game);  // the waiting room's too: the lobby takes them up again
    SubscribeToCommonPushes();
    using Mode = GameMode;
    Listen(
        "SYNC_ENTER_WORLD",
        +[](Mode& mode, const SYNC_ENTER_WORLD& m) { mode.OnRecevieSetEnterWorld(m.RUI); });
    Listen(
        "SYNC_ENTER_MY_INFO", +[](Mode& mode, const SYNC_ENTER_MY_INFO& m) {
            mode.OnRecevieSetEnterMyInfo(m.charIndex, m.team, m.nickName);
        });
    Subscribe("SYNC_PLAYER_IN", &GameMode::OnMsgSCPlayerIn);
    Listen(
        "SYNC_GAME_REPLICATION_INFO_ALL", +[](Mode& mode, const SYNC_GAME_REPLICATION_INFO_ALL& m) {
            mode.OnRecevieSetGameReplicationInfoAll(m.blScore, m.grScore);
        });
    Subscribe("SYNC_SACK_INFO_ALL", &GameMode::OnMsgSCAllSackInfo);
    Listen(
        "SYNC_KNIFE_ATTACK", +[](Mode& mode, const SYNC_KNIFE_ATTACK& m) {
            mode.OnRecevieSetKnifeAttack(m.charIndex, m.attackType, m.weaponIndex);
        });
    Subscribe("SYNC_USER_REPLICATIONINFO_ALL",
              &GameMode::OnMsgSCReplicationInfoAll);  // the server spells it so
    Listen(
        "SYNC_RELOAD", +[](Mode& mode, const SYNC_RELOAD& m) {
            Cameras::Instance().OnReload(m.charIndex);
            mode.OnRecevieSetReload(m.charIndex);
        });
    Listen(
        "SYNC_PLAYER_POS_STATE", +[](Mode& mode, const SYNC_PLAYER_POS_STATE& m) {
            Cameras::Instance().OnPoseStateChange(m.charIndex, m.state);
            mode.OnRecevieSetPlayerPoseState(m.charIndex, m.state);
        });
    Listen(
        "SYNC_PLAYER_VOICE", +[](Mode& mode, const SYNC_PLAYER_VOICE& m) {
            if (!mode.IsLocalPlayer(m.charIndex))
                mode.PlayVoiceSound(m.charIndex, static_cast<PlayerVoiceType>(m.VoiceType));
        });
    Listen(
        "SYNC_ROUND_START", +[](Mode& mode, const SYNC_ROUND_START&) { mode.OnRecevieSetRoundStart(); });
    Subscribe("SYNC_ROUND_START_READY", &GameMode::OnMsgSCRoundStartReady);
    Listen(
        "SYNC_WAIT_OTHER_PLAYER", +[](Mode& mode, const SYNC_WAIT_OTHER_PLAYER&) {
            if (mode.phase != Phase::Loading) mode.phase = Phase::Waiting;
        });
    Listen(
        "SYNC_USER_ZOOM_STEP", +[](Mode& mode, const SYNC_USER_ZOOM_STEP& m) {
            Cameras::Instance().OnChangeZoom(m.charIndex, m.zoomStep);
            mode.OnRecevieSetUserZoomStep(m.charIndex, m.zoomStep);
        });
    Listen(
        "SYNC_RELOAD_FINISH", +[](Mode& mode, const SYNC_RELOAD_FINISH& m) {
            Cameras::Instance().OnReloadFinish(m.characterIndex);
            if (mode.IsLocalPlayer(m.characterIndex)) mode._gamePlayer->OnMessageReloadFinish();
        });
    Listen(
        "SYNC_INTRUSION_START_PLAYER_INFO",
        +[](Mode& mode, const SYNC_INTRUSION_START_PLAYER_INFO& m) { mode.OnIntrusionStartPlayerInfo(m); });
}

// The match has begun while he loaded: he comes late, then.
void GameMode::OnMsgSCForcedExitWorld(Hub&, const Push&) {
    constexpr int kAwayTooLong = 200173;
    const auto client = Define::QivClient();
    if (phase != Phase::Loading) return client->EndSession("", kAwayTooLong);
    if (GameRoom::ans_intrusion_start()) return;  // he knows
    GameRoom::ans_intrusion_start() = std::make_unique<GameRoom::IntrusionStart>();
    if (client->UserSceneStays == QivClient::eGame) SendIntrusionLoadingEnd();
}

// ---- who is in ----

void GameMode::OnMsgSCAllSackInfo(Hub&, const Push&) {}

void GameMode::OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) {
    if (_gamePlayer)
        _gamePlayer->EnterMyInfo(static_cast<std::int16_t>(charIndex), static_cast<std::uint8_t>(team),
                                 nickName);
}

void GameMode::OnMsgSCPlayerIn(Hub&, const Push& push) {
    const auto in = QivSignalR::ReadPush<SYNC_PLAYER_IN>(push);
    PlayerSnapshotInfo player;
    player.UKey = in.UKey;
    player.CI = in.charIndex;
    player.CID = playerDatas()[in.UKey]._characterID;
    player.T = in.team;
    player.NN = in.nickName;
    player.RT = in.respawnTime;
    player.PWI = in.equipWeaponInfos;
    player.PRI.DS = true;  // nobody lives before the first round
    AddPlayerFromSnapshot(player);
}

void GameMode::AddPlayerFromSnapshot(const PlayerSnapshotInfo& info) {
    const bool isIn = _3rdPlayers.contains(info.CI);
    OnRecevieSetPlayerIn(info.UKey, info.CI, info.CID, info.T, info.NN, info.RT, info.PWI);
    const Player player = Get3rdPlayer(info.UKey);
    if (isIn || !player || player->playerIndex != info.CI) return;
    for (const auto& weapon : info.PWI)
        IngameLoader::Instance().DownloadDuringMatch(weapon.WID);  // some he has found
    OnRecevieSetWeaponInfo(info.CI, info.CWID, info.CWS, true);
    player->Teleport(info.vPos, info.rot, static_cast<CharPoseState>(info.state));
    const auto& counts = info.PRI;
    OnRecevieSetReplicationInfoAll(info.CI, counts.KC, counts.DC, counts.AC, counts.HP, counts.PG, counts.DS);
    OnRecevieSetReplicationInfo(info.CI, Score, counts.S);
    player->replicationData._ap = info.AP;
    const bool isSeen = !player->IsDead && !IsLocalPlayer(info.CI) && info.T != Game3rdPlayer::OBSERVER_TEAM;
    OnVisibleGVModel(player, isSeen);
    MatchEvents::Instance().playerJoined(info.CI, info.T);
    UpdateUserRank();
}

void GameMode::OnRecevieSetPlayerIn(const std::string& uKey, int charIndex, int characterID, int team,
                                    const std::string& nickName, int respawnTime,
                                    const WeaponList& equipWeaponList) {
    const Player player = Get3rdPlayer(uKey);
    if (!player)
        return QivLog::LogError(
            Format("GameMode.OnRecevieSetPlayerIn() _3rdPlayer is null. UKey:{0} Nick:{1}", "***", nickName));
    player->weaponSlotMgr->Clear();
    player->weaponSlotMgr->InitByServerData(equipWeaponList);
    player->weaponSlotMgr->RestoreToOriginal();
    if (uKey == MyInfo::Instance().UKey && player->ukey != "none") return;  // it is in already
    if (_3rdPlayers.contains(charIndex))
        return QivLog::LogError(
            "*** [ OnRecevieSetPlayerIn ] Duplicate 3rdPlayer Please check packet. Index : " +
            std::to_string(charIndex));

    player->Init(uKey, charIndex, team, characterID, nickName, nullptr);
    player->CreateGvViewer();
    player->CreateModel(true);
    SetTeam(*player);
    player->respawnTime = static_cast<float>(respawnTime);
    InitDone3rdPlayer(charIndex, player);

    const bool isLocal = IsLocalPlayer(charIndex);
    if (isLocal) {
        _gamePlayer->SetMy3rdPlayer(player);
        _gamePlayer->SetDeadState(true);  // until it first appears
        player->SetModelTag("Player");
        for (int slot = 0; slot < static_cast<int>(eEquipSlot::MAX); ++slot)
            if (const auto weapon = player->weaponSlotMgr->GetPlayerWeapon(static_cast<eEquipSlot>(slot)))
                _pvPlayerViewer->SetWeaponModel(weapon->weaponItemID);
    }
    if (team == Game3rdPlayer::OBSERVER_TEAM) return OnVisibleGVModel(player, false);
    OnVisibleGVModel(player, !isLocal);
    if (const int weapon = playerDatas()[uKey].GetEquipFirstWeapon()) player->ChangeWeapon(weapon);
    UpdateUserRank();
}

void GameMode::OnRecevieSetPlayerOut(int charIndex) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    constexpr int kLeft = 110672;
    if (player->team != Game3rdPlayer::OBSERVER_TEAM) AddSystemChatMessage(kLeft, player->strUserName);
    const std::string ukey = player->ukey;
    player->ExitWorld();
    Remove3rdplayer(charIndex, ukey);
    UpdateUserRank();
    if (Cameras::Instance().IsPVObserve(charIndex)) OnObservedPlayerLeft();
    const auto loading = sPlayRoomUserList().find(ukey);  // nobody waits for him any longer
    if (loading == sPlayRoomUserList().end()) return;
    for (const int model : std::vector(loading->second)) RemoveCreatingList(ukey, model);
}

void GameMode::AddSystemChatMessage(int textID, const std::string& name) {
    ChattingManager::Instance().OnGetChatting_Game("", ChattingType::SystemMessage,
                                                   Format(UILabelEx::GetString(textID), name));
}

bool GameMode::HasOpponents() const {
    return !_gamePlayer || _gamePlayer->team == Game3rdPlayer::OBSERVER_TEAM ||
           std::ranges::any_of(_3rdPlayers, [this](const auto& one) {
               return one.second->team != Game3rdPlayer::OBSERVER_TEAM &&
                      !IsSameTeam(*_gamePlayer, *one.second);
           });
}

// ---- moving and appearing ----

void GameMode::OnRecevieSetSyncPack(int charIndex, const glm::vec3& vPos, const glm::vec3& vVel,
                                    const glm::quat& rot) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    player->SetGoalPos(vPos, vVel);
    player->SetLookRot(rot, false);
}

glm::vec3 GameMode::GetLookPosOnSpawn(int team, int /*index*/) const {
    const auto& world = Define::QivClient()->QivSceneManager().qivWorld;
    if (!world) return {0, 0, 0};
    const auto& point = team == 0 ? world->SpawnLookTeamA : world->SpawnLookTeamB;
    return point ? point->Global().position : glm::vec3(0);
}

namespace {

// Nobody begins with his nose at a wall, or with one over half of his view: of the open ways, the one that
// leads most nearly to the fight.
glm::vec3 OpenWay(const glm::vec3& place, glm::vec3 way) {
    constexpr int kWays = 24, kStep = 360 / kWays;
    constexpr float kEyes = 3, kFar = 25, kDetour = 0.08f;  // kDetour: units for a degree
    way.y = 0;
    if (glm::length(way) == 0) return {0, 0, 1};
    const auto turned = [way = glm::normalize(way)](int turn) {
        return AxisAngle({0, 1, 0}, static_cast<float>(turn * kStep)) * way;
    };
    std::array<float, kWays> free;  // units, all around
    for (int i = 0; i < kWays; ++i) {
        const Hit wall = CastRay(place + glm::vec3(0, kEyes, 0), turned(i), kFar,
                                 World::current->layers.Mask({"WorldModel"}));
        free[static_cast<std::size_t>(i)] = wall ? wall.distance : kFar;
    }
    const auto worth = [&](int turn) {
        const auto at = [&](int beside) {
            return free[static_cast<std::size_t>((turn + beside + kWays) % kWays)];
        };
        const float seen = (at(-2) + at(-1) + 2 * at(0) + at(1) + at(2)) / 6;
        return seen - kDetour * static_cast<float>(std::abs(turn) * kStep);
    };
    int best = 0;
    for (int turn = 1 - kWays / 2; turn < kWays / 2; ++turn)
        if (worth(turn) > worth(best)) best = turn;
    return turned(best);
}

}  // namespace

void GameMode::OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float /*superModeTime*/) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player || player->team == Game3rdPlayer::OBSERVER_TEAM) return;
    const glm::quat rotation =
        RotationFacing(OpenWay(vPos, GetLookPosOnSpawn(player->team, charIndex) - vPos));
    if (IsLocalPlayer(charIndex)) {
        RespawnLocalPlayer(*player, vPos, rotation);
    } else {
        player->OnRespawn(vPos, rotation);
        OnVisibleGVModel(player, true);
    }
    SetTeam(*player);
    player->replicationData._hp = 100;
    player->replicationData._ap = WearsArmour(playerDatas()[player->ukey]._armors) ? 100 : 0;
}

void GameMode::RespawnLocalPlayer(Game3rdPlayer& mine, const glm::vec3& place, const glm::quat& rotation) {
    GameWeaponSlotMgr& slots = *mine.weaponSlotMgr;
    slots.RestoreToOriginal();
    _gamePlayer->OnRespawn(place, rotation);
    _gamePlayer->SendChangeWeaponSlot(slots.GetFirstEquipSlot());
    MatchEvents::Instance().localPlayerSpawned();
}

void GameMode::OnRecevieSetPlayerPoseState(int charIndex, int state) {
    if (const Player player = Get3rdPlayer(charIndex))
        player->SetPoseState(static_cast<CharPoseState>(state));
}

void GameMode::OnRecevieSetGVSync(int charIndex, int animType) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return QivLog::LogError(Format("SCPlayerPoseState 3rdPlayer is null : {0}", charIndex));
    player->OnGvAnimSync(animType);
}

void GameMode::OnRecevieSetUserZoomStep(int charIndex, int zoomStep) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    player->SetCurZoomStep(static_cast<std::int16_t>(zoomStep));
}

// ---- fighting ----

void GameMode::OnRecevieSetFire(int charIndex, int weaponIndex, const std::vector<glm::vec3>& directions) {
    if (const Player player = Get3rdPlayer(charIndex)) player->OnMsgFire(weaponIndex, directions);
}

void GameMode::OnRecevieSetKnifeAttack(int charIndex, int attackType, int weaponIndex) {
    if (const Player player = Get3rdPlayer(charIndex))
        player->OnKnifeAttack(charIndex, weaponIndex, attackType);
}

void GameMode::OnRecevieSetThrowGrenade(int charIndex, int weaponIndex, const glm::vec3& shotPos,
                                        const glm::vec3& shotVel) {
    if (const Player player = Get3rdPlayer(charIndex))
        player->OnThrowGrenade(charIndex, weaponIndex, shotPos, shotVel);
}

void GameMode::OnRecevieSetFireLauncher(int charIndex, int weaponIndex, const glm::vec3& from,
                                        const glm::vec3& to) {
    const Player player = Get3rdPlayer(charIndex);
    if (player && !IsLocalPlayer(charIndex)) player->OnFireLauncher(charIndex, weaponIndex, from, to);
}

void GameMode::OnRecevieSetExplosionLauncher(const std::vector<int>& charIndices, const glm::vec3& point) {
    if (!std::ranges::all_of(charIndices, [this](int index) { return bool(Get3rdPlayer(index)); })) return;
    QivExplosionObject::Explosion(point);
    for (const int index : charIndices) QivRoketObject::End(index, point);
}

void GameMode::OnRecevieSetReload(int charIndex) {
    if (const Player player = Get3rdPlayer(charIndex)) player->OnReload();
}

void GameMode::OnMsgSCReplicationInfo(Hub&, const Push& push) {
    const auto info = QivSignalR::ReadPush<SYNC_USER_REPLICATION_INFO>(push);
    OnRecevieSetReplicationInfo(info.charIndex, info.type, info.value);
    UpdateUserRank();
}

void GameMode::OnRecevieSetReplicationInfo(int charIndex, int type, int value) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    ReplicationData& data = player->replicationData;
    if (type == Health) data._hp = value;
    if (type == Kill) data._kill = value;
    if (type == Death) data._death = value;
    if (type == Assist) data._assist = value;
    if (type == Score) data._score = value;
}

void GameMode::OnMsgSCReplicationInfoAll(Hub&, const Push& push) {
    const auto info = QivSignalR::ReadPush<SYNC_USER_REPLICATION_INFO_ALL>(push);
    OnRecevieSetReplicationInfoAll(info.charIndex, info.kill, info.death, info.assist, info.health,
                                   info.ParticipateGame, info.DeadState);
    UpdateUserRank();
}

void GameMode::OnRecevieSetReplicationInfoAll(int charIndex, int kill, int death, int assist, int health,
                                              bool participateGame, bool deadState) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player) return;
    ReplicationData& data = player->replicationData;
    data._assist = assist, data._hp = health, data._kill = kill, data._death = death;
    player->IsDead = deadState;
    player->isParticipate = participateGame;
}

void GameMode::OnRecevieSetDamage(int victim, int attacker, int /*damage*/, int hitNodeType, int health,
                                  int weaponID, int armour) {
    const auto& cameras = Cameras::Instance();
    const Player hit = Get3rdPlayer(victim), from = Get3rdPlayer(attacker);
    if (cameras.currentPlayer == victim && _gamePlayer) _gamePlayer->OnDamage(weaponID, from);
    if (hit) {
        hit->replicationData._hp = health;
        hit->replicationData._ap = armour;
    }
    if (victim == attacker) return;
    const bool isLocal = IsLocalPlayer(victim);
    if (hit && std::exchange(hit->ShootedPlayer, attacker) != attacker)
        PlayVoiceSound(attacker, PlayerVoiceType::LocateEnemy);
    const Player watched = Get3rdPlayer(cameras.currentPlayer);  // the map is for his eyes
    if (hit && from && watched) {
        if (hit == watched)
            from->WaitSetIsDiscoveredEnemy();
        else if (IsSameTeam(*watched, *from))
            hit->WaitSetIsDiscoveredEnemy();
    }
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponID);
    if (cameras.IsPVObserve(victim) || isLocal || !hit) return;  // he has felt it himself
    if (weapon)
        Define::SoundMgr().PlaySound(weapon->nWeaponClass == WEAPON_CLASS_STRIKE ? "sound_karambit_hit_body"
                                     : hitNodeType == static_cast<int>(eHitBoxType::Head) ? "headshot"
                                                                                          : "sound_hit_a",
                                     hit->GetPos());
    if (from) hit->OnHit(from->GetEyePos(), hitNodeType);
}

// ---- death ----

void GameMode::OnMsgSCDie(Hub&, const Push& push) {
    const auto die = QivSignalR::ReadPush<SYNC_DIE>(push);
    OnRecevieSetDie(die.charIndex, die.killerIndex, die.killWeaponIndex, die.hitNode);
    OnRecevieSetDieDropItem(die.dp);
    UpdateUserRank();
}

void GameMode::OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) {
    const Player victim = Get3rdPlayer(charIndex), killer = Get3rdPlayer(killerIndex);
    if (!victim || !killer) return;
    victim->lastKillerIndex = killerIndex;
    if (IsLocalPlayer(charIndex)) {
        _gamePlayer->OnDie();
        MatchEvents::Instance().crossHairVisibilityChanged(false, killWeaponIndex);
        MatchEvents::Instance().localPlayerDied(killer->strUserName, killWeaponIndex);
    }
    if (Cameras::Instance().currentPlayer == charIndex && !Cameras::isObserverTeam()) StartDieCamera(killer);
    if (victim != killer) PlayKillVoices(*victim, *killer);
    if (IsLocalPlayer(killerIndex) && victim != killer && !IsSameTeam(*victim, *killer)) CountMultiKill();
    SetTeam(*victim);
    victim->OnDie(killer->GetPos(), killWeaponIndex, hitNode);
}

void GameMode::PlayKillVoices(const Game3rdPlayer& victim, const Game3rdPlayer& killer) {
    constexpr float kNear = 5;  // squared
    if (!_gamePlayer) return;
    if (IsSameTeam(*_gamePlayer, killer)) PlayVoiceSound(killer.playerIndex, PlayerVoiceType::KillEnemy);
    if (IsLocalPlayer(victim.playerIndex) || !IsSameTeam(*_gamePlayer, victim) || !killer.curWeaponInfo)
        return;  // his own cry tells it, and hides no shot
    if (killer.curWeaponInfo->nWeaponClass == WEAPON_CLASS_RIFLE)
        PlayVoiceSound(victim.playerIndex, PlayerVoiceType::EnemyMachineGun);
    if (killer.curWeaponInfo->nWeaponClass != WEAPON_CLASS_SNIPER) return;
    const glm::vec3 away = victim.GetPos() - _gamePlayer->Owner().Global().position;
    const glm::vec3 seen =
        Cameras::Instance().GetInverseTransformPoint(Cameras::CameraType::GameCamera, victim.GetPos());
    if (glm::dot(away, away) <= kNear && seen.z > 0)
        PlayVoiceSound(victim.playerIndex, PlayerVoiceType::EnemySniper);
}

void GameMode::CountMultiKill() {
    constexpr float kSeconds = 7;  // until the next one no longer counts
    _gamePlayer->ResetMultiKillTime();
    if (_gamePlayer->multikillCount <= 0) _gamePlayer->StartMultiKillTimer(kSeconds);
    _gamePlayer->SetMultikillCount(_gamePlayer->multikillCount + 1);
    MatchEvents::Instance().hitConfirmed(true);
}

// ---- weapons, in hands and on the ground ----

void GameMode::OnRecevieSetWeaponInfo(int charIndex, int weaponItemID, int slot, bool equip) {
    const Player player = Get3rdPlayer(charIndex);
    if (!player || weaponItemID == 0 || slot < 0 || player->team == Game3rdPlayer::OBSERVER_TEAM) return;
    // Who is back may have packed anew.
    IngameLoader::Instance().DownloadDuringMatch(weaponItemID);
    if (equip && !IsLocalPlayer(charIndex))
        player->ChangeWeapon(weaponItemID);  // he may hold the next one by now
}

void GameMode::OnRecevieSetDropItem(int charIndex, int dropSlot, const DropItem& drop) {
    const Player player = Get3rdPlayer(charIndex);
    const auto slot = static_cast<eEquipSlot>(dropSlot);
    if (player && _gamePlayer && _gamePlayer->GetMy3rdPlayer() == player) {
        if (_pendingPickup && _pendingPickup->slot == slot) _pendingPickup->droppedItemUid = drop.GUID;
        _gamePlayer->UpdateDropWeaponSlot(slot);
    } else if (player) {
        player->RemoveWeapon();
    }
    DropItemElement::Create(drop);
}

void GameMode::OnRecevieSetDieDropItem(const DropItem& drop) {
    if (drop.ID != 0) DropItemElement::Create(drop);
}

void GameMode::OnSYNC_REMOVE_DROP_ITEM(Hub&, const Push& push) {
    DropItemElement::Remove(QivSignalR::ReadPush<SYNC_REMOVE_DROP_ITEM>(push).GUID);
}

void GameMode::OnRecevieSetGetDropItem(int resultCode, int /*guid*/, int weaponItemID, int slot, int maxAmmo,
                                       int currAmmo, int magazine, bool change) {
    const Player mine = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (resultCode != 0 || !mine) return;
    const auto where = static_cast<eEquipSlot>(slot);
    mine->weaponSlotMgr->Replace(where, weaponItemID, maxAmmo, currAmmo, magazine);
    OnRecevieSetWeaponInfo(mine->playerIndex, weaponItemID, slot, change);
    if (change) _gamePlayer->EquipWeapon(where);
}
