// The raid's beginning, its stages and their end, and what the host's client tells of monsters.
#include "client/ai/raid/pve_mode.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/cut_scene_sequencer.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_players.h"
#include "client/ai/raid/raid_events.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/ingame_loader.h"
#include "client/match/last_match.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/net/push_handlers.h"
#include "client/player/pv_player_viewer.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "client/world/map/qiv_world.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/bullet_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/audio/audio_source.h"
#include "engine/core/process_state.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using MapTool::eSpawnType;
using QivData::GameData;
using QivSignalR::eHubType;

namespace PVE {

namespace {

constexpr int kTeam = 0;        // everybody's
constexpr float kAhead = 0.3f;  // seconds until what the host has told happens, with every client at once
constexpr float kProtected = 3;
constexpr int kBossStage = 1;
constexpr const char* kBehindThem = "close2";  // the gate, before a boss

template <class Message>
void Tell(const Message& message) {
    QivSignalR::Manager::Notify(eHubType::game, message);
}

Manager& Stages() { return Manager::Instance(); }

}  // namespace

PVEMode* PVEMode::Current() {
    const auto client = Define::QivClient();
    return client ? dynamic_cast<PVEMode*>(client->GetGameMode()) : nullptr;
}

SYNC_STAGE_LIST_INFO& PVEMode::_ansSYNC_STAGE_LIST_INFO() { return ProcessState::Of<SYNC_STAGE_LIST_INFO>(); }

REGISTER_PUSH_HANDLER("SYNC_CHANGE_HOST", &PVEMode::FUNC_SYNC_CHANGE_HOST, game)
void PVEMode::FUNC_SYNC_CHANGE_HOST(Hub&, const Push& push) {
    _ansSYNC_STAGE_LIST_INFO().hostIndex = QivSignalR::ReadPush<SYNC_CHANGE_HOST>(push).CI;
}

REGISTER_PUSH_HANDLER("SYNC_PLAYER_OUT", &PVEMode::FUNC_SYNC_PLAYER_OUT, game)
void PVEMode::FUNC_SYNC_PLAYER_OUT(Hub&, const Push& push) {
    const int index = QivSignalR::ReadPush<SYNC_PLAYER_OUT>(push).charIndex;
    std::erase_if(_ansSYNC_STAGE_LIST_INFO().ul, [index](const auto& user) { return user.CI == index; });
}

bool PVEMode::IsHost() const { return IsLocalPlayer(_ansSYNC_STAGE_LIST_INFO().hostIndex); }

void PVEMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<PVEGamePlayer>(); }
Owned<Game3rdPlayer> PVEMode::Create3rdPlayer() { return Owned<Game3rdPlayer>(new PVE3rdPlayer(*this)); }

// ---- what it needs beside what players bring along ----

void PVEMode::DownloadResource(const QivData::MapInfoTable::Info& map) {
    GameMode::DownloadResource(map);
    const auto* monsters = GameData::getZombieInfoTable();
    const auto* sounds = GameData::getSoundTableInfo();
    if (!monsters || !sounds) return;

    std::vector<int> itemIDs, monsterIDs;
    const auto addOnce = [](std::vector<int>& list, int id) {
        if (std::ranges::find(list, id) == list.end()) list.push_back(id);
    };
    for (const StageInfo& stage : _ansSYNC_STAGE_LIST_INFO().SI) {
        for (const auto& monster : stage.mil) addOnce(monsterIDs, monster.ID);
        for (const auto& box : stage.bil) addOnce(itemIDs, box.ID);
    }
    addOnce(itemIDs, Manager::kClosedBoxItemId);

    for (const int id : itemIDs) {
        IngameLoader::Instance().DownLoadWeaponDatas(id);
        if (const auto* row = GameData::ConsumableOf(id))
            Define::QivGVModelFactory().DownloadModelAsset(row->Model, id, {});
    }
    for (const int id : monsterIDs) {
        const auto* row = monsters->GetItem(id);
        if (!row) continue;
        Define::TextureMgr().Download(row->ThumbNail, {});
        Define::QivGVModelFactory().DownloadZombie(row->BundleName);
        for (const std::string& name : DataUtil::StringToList(row->Sounds))
            if (const auto* sound = sounds->GetItem(name))
                Define::SoundMgr().Download(sound->SoundName, false);
    }
    for (const char* sound :
         {"bossraid_bgm", "bossskill_ready", "bossskill", "boss_open", "drop_item_hp", "drop_item_magazine",
          "player_hit", "stage1_door_open", "stage2_door_open", "supplies_open"})
        Define::SoundMgr().Download(sound, false);
}

// ---- into the world and out ----

void PVEMode::Initialize() {
    GameMode::Initialize();
    if (!_gamePlayer) return;
    for (const AIGameUserData& user : _ansSYNC_STAGE_LIST_INFO().ul) {
        const Player player = Create3rdPlayer(user.UKey, user.CI);
        static_cast<PVE3rdPlayer&>(*player)._pvePoint = cStartPvePoint;
        const auto* seat = GameRoom::sData().Find(user.UKey);  // who is away has none
        player->Init(user.UKey, user.CI, kTeam, playerDatas()[user.UKey]._characterID,
                     seat ? seat->NN : user.NN, &user.equipWeaponInfos);
    }
}

void PVEMode::EnterWorld() {
    GameMode::EnterWorld();
    CreateModels();
    SendLoadingEnd();
}

// He had lost his line.
void PVEMode::OnReceiveIntrusionLoadingEnd(const std::string& text) {
    constexpr int kIsOver = 300432;
    const auto answer = QivSignalR::ReadAnswer<ANS_INTRUSION_LOADING_END>(text);
    if (answer.RS != 0) return Define::QivClient()->LeaveMatch(kIsOver);
    GameRoom::ans_intrusion_start() = nullptr;
    PlayMusic();
    ApplyMapSnapshot(answer.GSI);
    ApplyRaidSnapshot(answer.RSI);
}

// The raid goes on for him as it is now.
void PVEMode::ApplyRaidSnapshot(const RaidSnapshotInfo& now) {
    _ansSYNC_STAGE_LIST_INFO().hostIndex = now.HI;
    for (const auto& [index, player] : std::map(_3rdPlayers))  // they have left while he loaded
        if (std::ranges::find(now.RL, index, &RaiderSnapshotInfo::CI) == now.RL.end())
            OnRecevieSetPlayerOut(index);
    OnRecevieSetRoundStartReady(0);
    if (MapSetup(now.SID) != Manager::kDone) return;
    Stages().ApplySnapshot(now);
    for (const int box : Stages().playingStageInfo()->sbil)
        if (std::ranges::count(now.BL, box) == 0) InteractItemElement::Deactivate(box);
    StageStart();
    ShowArms();
    for (const RaiderSnapshotInfo& raider : now.RL) ApplyRaidSnapshot(raider, now);
    UpdateScoreBoardGoalKil(now.SK);
    UpdateScoreBoardTeamKillCount(-1, now.TK);
    if (const auto boss = Stages().GetBossNpc(); boss && boss->_navMeshAgent)
        ShowBossHPUi(boss->_hp, Stages().playingStageInfo()->TGMH);
    UpdateRanks();
}

void PVEMode::ApplyRaidSnapshot(const RaiderSnapshotInfo& raider, const RaidSnapshotInfo& now) {
    const bool isMine = IsLocalPlayer(raider.CI);
    if (isMine && raider.HP > 0) {
        OnRecevieSetRespawn(raider.CI, raider.vPos, now.SMT);
        RestoreWeapons(now.WL, static_cast<eEquipSlot>(raider.WS));
    } else {  // monsters make room only for who comes back on his feet
        GameMode::OnRecevieSetRespawn(raider.CI, raider.vPos, 0);
        OnRecevieSetWeaponInfo(raider.CI, raider.WID, raider.WS, true);
    }
    if (raider.HP == 0) OnRecevieSetDie(raider.CI, raider.CI, 0, 1);
    if (isMine && now.RDW > 0) ShowReviveMenuUi(now.RDW);
    for (const auto& [what, value] :
         {std::pair<int, int>(Health, raider.HP), {Kill, raider.KC}, {Death, raider.DC}, {Score, raider.S}})
        OnRecevieSetReplicationInfo(raider.CI, what, value);
    if (const Player player = Get3rdPlayer(raider.CI)) player->replicationData._ap = raider.AP;
    if (!isMine) return;
    UpdateScoreBoardTeamKillCount(raider.KC, -1);
    if (now.PB) SpendPoints(cStartPvePoint);
}

// Only what he had when his line broke, also what he had found, with as many rounds.
void PVEMode::RestoreWeapons(const std::vector<ANS_GET_DROP_ITEM>& weapons, eEquipSlot held) {
    constexpr int kThrown = static_cast<int>(eEquipSlot::WEAPONSLOT_THROWN);
    const auto slots = _gamePlayer->weaponSlotMgr();
    for (int slot = 0; slot <= kThrown; ++slot) slots->Remove(static_cast<eEquipSlot>(slot));
    for (const ANS_GET_DROP_ITEM& weapon : weapons)
        if (weapon.WS != kThrown || weapon.CA > 0)
            OnRecevieSetGetDropItem(0, 0, weapon.ID, weapon.WS, weapon.MA, weapon.CA, weapon.MZ, false);
    _gamePlayer->SendChangeWeaponSlot(slots->GetPlayerWeapon(held) ? held : slots->GetFirstEquipSlot());
}

void PVEMode::PlayMusic() { _music = Define::SoundMgr().PlayBgm("bossraid_bgm"); }

void PVEMode::CreateModels() {
    for (const auto& [index, player] : _3rdPlayers) {
        const bool isMine = player->ukey == MyInfo::Instance().UKey;
        if (isMine) OnRecevieSetEnterMyInfo(index, kTeam, player->strUserName);
        player->CreateGvViewer();
        player->CreateModel(false);
        if (const int weapon = playerDatas()[player->ukey].GetEquipFirstWeapon())
            player->ChangeWeapon(weapon);
        if (!isMine || !_gamePlayer) continue;
        _gamePlayer->SetMy3rdPlayer(player);
        _gamePlayer->SetDeadState(true);  // until the first stage
        player->SetModelTag("Player");
        OnVisibleGVModel(player, false);
    }
}

void PVEMode::ExitWorld() {
    GameMode::ExitWorld();
    if (const auto music = std::exchange(_music, nullptr)) music->_audioSource->Stop();
    Stages().Release();
}

void PVEMode::Update() {
    GameMode::Update();
    const auto dt = static_cast<float>(World::current->clock.delta);
    Stages().Update(dt);
    for (const auto& [index, player] : _3rdPlayers)
        if (!IsLocalPlayer(index) && !player->IsDead) InteractItemElement::OpenBoxesNear(player->GetPos());
    SendGameFrame(dt);
}

// Every client says how far its stage is.
void PVEMode::SendGameFrame(float dt) {
    constexpr float kPause = 3;
    _updateSendingTime += dt;
    if (_lastSendingTime >= _updateSendingTime) return;
    _lastSendingTime = _updateSendingTime + kPause;
    UPDATE_GAME_FRAME frame;
    frame.frame = static_cast<int>(Stages()._gameFrame);
    Tell(frame);
}

// ---- pushes ----

void PVEMode::RegisterPacketMessages() {
    QivSignalR::Manager::OffAll(eHubType::game);
    SubscribeToCommonPushes();
    using Mode = PVEMode;

    Listen(
        "SYNC_ENTER_WORLD", +[](Mode& mode, const SYNC_ENTER_WORLD&) {
            mode.UpdateRanks();
            mode.PlayMusic();
        });
    Listen(
        "SYNC_STAGE_START_READY", +[](Mode& mode, const SYNC_STAGE_START_READY& m) {
            mode.StageReady(m.waitingTime, m.StartStageID);
            mode.ResetScoreBoard();
        });
    Listen(
        "SYNC_STAGE_START", +[](Mode& mode, const SYNC_STAGE_START&) { mode.StageStart(); });
    Listen(
        "SYNC_STAGE_END", +[](Mode& mode, const SYNC_STAGE_END& m) { mode.StageEnd(m.NextStageID); });
    Listen(
        "SYNC_ROUND_TIME",
        +[](Mode&, const SYNC_ROUND_TIME& m) { RaidEvents::Instance().stageTimeUpdated(m.roundTime); });
    QivSignalR::Manager::OnSyncAdd(eHubType::game, "SYNC_CHANGE_HOST", &FUNC_SYNC_CHANGE_HOST);
    QivSignalR::Manager::OnSyncAdd(eHubType::game, "SYNC_PLAYER_OUT", &FUNC_SYNC_PLAYER_OUT);

    Listen(
        "SYNC_MONSTER_VELOCITY_ROTATION", +[](Mode&, const SYNC_MONSTER_VELOCITY_ROTATION& m) {
            Stages().AddSyncInfo(
                std::make_shared<SyncMove>(m.UID, Stages()._gameFrame + kAhead, m.vFromPos, m.vToPos));
        });
    Listen(
        "SYNC_MONSTER_CHANGE_STATE", +[](Mode&, const SYNC_MONSTER_CHANGE_STATE& m) {
            Stages().AddSyncInfo(std::make_shared<SyncState>(m.UID, m.State));
        });
    Listen(
        "SYNC_MONSTER_DAMAGE",
        +[](Mode& mode, const SYNC_MONSTER_DAMAGE& m) { mode.DamageUpdate(m.UID, m.AI, m.MD, m.hbt, m.MH); });
    Listen(
        "SYNC_MONSTER_DIE", +[](Mode& mode, const SYNC_MONSTER_DIE& m) { mode.OnMonsterDie(m); });
    Listen(
        "SYNC_MONSTER_ATTACK_PLAYER", +[](Mode& mode, const SYNC_MONSTER_ATTACK_PLAYER& m) {
            constexpr int kLooksLike = 10;  // damage
            mode.ShowHitUi(m.VI, m.UID, kLooksLike);
            const auto monster = Manager::Instance().GetLiveNpc(m.UID);
            if (mode.IsLocalPlayer(m.VI))
                PlayHit("player_hit", monster ? monster->GetPos() : GameCameraManager::ViewPosition());
        });

    Listen(
        "SYNC_ITEM_RESPAWN", +[](Mode& mode, const SYNC_ITEM_RESPAWN& m) {
            mode.FinishPickup(m.UID, false);
            Stages().ActiveInteractItem(m.stageID, m.UID, 0);
        });
    Listen(
        "SYNC_STAGE_GET_ITEM", +[](Mode& mode, const SYNC_STAGE_GET_ITEM& m) { mode.OnStageGetItem(m); });
    Listen(
        "SYNC_PLAYER_REVIVAL", +[](Mode& mode, const SYNC_PLAYER_REVIVAL& m) {
            if (static_cast<RaidResapwnType>(m.UT) == RaidResapwnType::eCashCoin) mode.OnPlayerRevival(m.CI);
        });
}

// ---- stages ----

int PVEMode::StageReady(float waitTime, int startStageID) {
    OnRecevieSetRoundStartReady(waitTime);
    const int result = MapSetup(startStageID);
    SpawnPlayers();
    return result;
}

int PVEMode::MapSetup(int startStageID) {
    Manager& stages = Stages();
    stages.Init();
    stages.onCreateFieldItem = [](int uid, int id, const glm::vec3& position) {
        constexpr int kSeconds = 15;
        DropItem drop;
        drop.GUID = uid;
        drop.ID = id;
        drop.RM = kSeconds;
        drop.pos.vP = position;
        drop.pos.vVel = glm::vec3(0, -1, 0);
        drop.pos.rot = glm::quat(1, 0, 0, 0);
        DropItemElement::Create(drop);
    };
    stages.onCreateInteractItem = &InteractItemElement::Create;
    stages.onInteractItemActive = [](int stageID, int spawnIndex, int uid, int id, int getCost) {
        constexpr int kForGood = 100000000;
        DropItem inside;
        inside.GUID = uid;
        inside.ID = id;
        inside.RM = kForGood;
        InteractItemElement::Activate(stageID, spawnIndex, inside, getCost);
    };
    std::vector<Player> players;
    for (const auto& [index, player] : _3rdPlayers) players.push_back(player);
    OpenGates(startStageID);
    return stages.Setup(startStageID, _ansSYNC_STAGE_LIST_INFO().SI, players);
}

// What has opened on the way there stands open, and what has closed behind them is closed.
void PVEMode::OpenGates(int startStageID) {
    const auto world = QivWorld::instance();
    if (!world) return;
    for (const StageInfo& stage : _ansSYNC_STAGE_LIST_INFO().SI) {
        const auto* data =
            MapTool::DataV2::MapDataManager::FindStage(GameRoom::currentRoomInfo().MI, stage.ID);
        if (!data) continue;
        world->FinishMapAnimation(DataUtil::StringToList(data->_stageStartAnimation));
        if (data->_stageType == kBossStage) world->FinishMapAnimation({kBehindThem});
        if (stage.ID == startStageID) return;
    }
}

void PVEMode::SpawnPlayers() {
    ShowArms();
    for (const auto& [index, player] : std::map(_3rdPlayers)) {
        glm::vec3 place;
        if (Stages().GetSpawnPoint(eSpawnType::player, index, place))
            OnRecevieSetRespawn(index, place, kProtected);
    }
}

void PVEMode::ShowArms() {
    const Player mine = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    for (int slot = 0; mine && slot < static_cast<int>(eEquipSlot::MAX); ++slot)
        if (const auto weapon = mine->weaponSlotMgr->GetPlayerWeapon(static_cast<eEquipSlot>(slot)))
            _pvPlayerViewer->SetWeaponModel(weapon->weaponItemID);  // it is made once
}

void PVEMode::StageStart() {
    OnRecevieSetRoundStart();
    Stages()._gameFrame = 0;
    Stages().SetPause(false);
    MatchEvents::Instance().roundCountdownEnded();
    const StageData* stage = Stages().playingStageData();
    if (!stage)
        return QivLog::LogError("[ OnSYNC_STAGE_START ] Start Stage Called but playingStageData is null");
    StageChangeUI(stage->_id);
    ShowStageStartUi(*stage);
}

int PVEMode::StageEnd(int NextStageID) {
    if (NextStageID == 0) return -1;
    Manager& stages = Stages();
    if (const StageData* finished = stages.playingStageData())
        InteractItemElement::DeactivateStageItem(finished->_id);
    stages.SetPause(true);
    if (const int result = stages.StageChange(NextStageID); result != Manager::kDone) {
        QivLog::LogError("[ StageEnd ] no such stage: " + std::to_string(NextStageID));
        stages.SetPause(false);
        return result;
    }
    SetGameHudRootAlpha(false, 0);
    StageChangeUI(NextStageID);
    phase = Phase::Ready;

    if (const auto world = QivWorld::instance())
        world->PlayMapAnimation(DataUtil::StringToList(stages.playingStageData()->_stageStartAnimation));
    const auto cutScenes = CutSceneSequencer::Instance();
    if (cutScenes)
        cutScenes->Play(NextStageID, {this, &PVEMode::OnCutSceneEnd});
    else
        OnCutSceneEnd();
    return Manager::kDone;
}

// A boss is met where he is: everybody stands before him, and the way back closes.
void PVEMode::OnCutSceneEnd() {
    Stages().SetPause(false);
    SetGameHudRootAlpha(true, 0);
    if (phase == Phase::Over) return;  // they have lost meanwhile
    if (_isEliminated && !Get3rdPlayer(GameCameraManager::Instance().currentPlayer)) ObserveAfterDeath({});
    const StageData* stage = Stages().playingStageData();
    glm::vec3 place;
    if (_gamePlayer && stage && stage->_stageType == kBossStage &&
        Stages().GetSpawnPoint(eSpawnType::player, _gamePlayer->GetPlayerIndex(), place)) {
        _gamePlayer->Owner().SetPosition(place);
        _gamePlayer->Face(Stages().GetLookRot(place));
        if (const auto world = QivWorld::instance()) world->PlayMapAnimation({kBehindThem});
    }
    phase = Phase::Playing;
    if (stage) ShowStageStartUi(*stage);
}

void PVEMode::OnReceiveGameEnd(int winTeam) {
    if (const auto cutScenes = CutSceneSequencer::Instance()) cutScenes->Stop();  // it hides the result
    Define::SoundMgr().StopBGM();
    _music = nullptr;  // its source plays the end's
    RaidEvents::Instance().reviveWithdrawn();
    auto& last = LastMatch::Instance();
    std::tie(last.lastStage, last.stageCount) = Stages().StageProgress();
    GameMode::OnReceiveGameEnd(winTeam);
    for (const auto& monster : std::vector(Stages().GetLiveNpcList()))
        if (monster)
            monster->SyncFrameState(eSyncFrameEvent::dead, std::make_shared<SyncDead>(monster->_uid));
}

// ---- the host thinks for the monsters ----

void PVEMode::SendMoveMonster(int uid, const glm::vec3& from, const glm::vec3& to) {
    if (!IsHost()) return;
    UPDATE_MONSTER_VELOCITY_ROTATION move;
    move.UID = uid;
    move.vFromPos = from;
    move.vToPos = to;
    Tell(move);
}

// Others hear it from the server, which tells him nothing.
void PVEMode::SendMonsterState(int uid, std::int16_t state) {
    if (!IsHost()) return;
    UPDATE_MONSTER_CHANGE_STATE change;
    change.UID = uid;
    change.State = state;
    Tell(change);
    Stages().AddSyncInfo(std::make_shared<SyncState>(uid, state));
}

void PVEMode::SendMonsterAttack(int uid, const std::string& ukey) {
    const Player victim = IsHost() ? Get3rdPlayer(ukey) : nullptr;
    if (!victim) return;
    UPDATE_MONSTER_ATTACK_PLAYER blow;
    blow.UID = uid;
    blow.VI = static_cast<std::int16_t>(victim->playerIndex);
    Tell(blow);
}

// ---- a coin for another life ----

void PVEMode::RequestPlayerRevival(RaidResapwnType respawnType, OnRevival onResult) {
    _onReciveRevivalPlayer = std::move(onResult);
    REQ_PLAYER_REVIVAL request;
    request.UT = static_cast<std::uint8_t>(respawnType);
    QivSignalR::Manager::Request<ANS_PLAYER_REVIVAL>(eHubType::game, request,
                                                     {this, &PVEMode::OnRevivalAnswer}, true);
}

void PVEMode::OnRevivalAnswer(const ANS_PLAYER_REVIVAL& answer) {
    std::exchange(_onReciveRevivalPlayer, {})(static_cast<eReturnType>(answer.RS), answer.UT,
                                              answer.RaidCoin);
    const bool givesUp = static_cast<RaidResapwnType>(answer.UT) == RaidResapwnType::eGameOver;
    if (answer.RS == 0 && givesUp && !_isEliminated) GiveUpRevival();
}

void PVEMode::OnPlayerRevival(int charIndex) {
    if (IsLocalPlayer(charIndex)) return;
    const Player back = Get3rdPlayer(charIndex);
    if (!back) return QivLog::LogError(" [ ShowReviveMessageUi ] Caller player is null");
    auto& revived = RaidEvents::Instance().playerRevived;
    if (revived.Empty()) return QivLog::LogError(" [ ShowReviveMessageUi ] NHUDZombieReviveMenu is null");
    revived(back->strUserName);
}

}  // namespace PVE
