// The course of a raid: loading, stages, revival, and the decisions about monsters that the host sends.
#include "client/ai/raid/pve_mode.h"

#include <algorithm>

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
#include "client/data/text_ids.h"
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
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/audio/audio_source.h"
#include "engine/core/global_objects.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using MapTool::eSpawnType;
using QivData::GameData;
using QivSignalR::eHubType;

namespace PVE {

namespace {

constexpr int kTeam = 0;               // all players of a raid are in the same team
constexpr int kBossStage = 1;          // a value of StageData::_stageType
constexpr float kSpawnProtection = 3;  // seconds during which nothing hurts a player
constexpr int kGrenadeSlot = static_cast<int>(eEquipSlot::WEAPONSLOT_THROWN);

// Seconds from the arrival of the host's decision until the monster starts to move.
constexpr float kMoveDelay = 0.3f;

// The animation of the map that closes the gate behind the players when a boss fight begins.
constexpr const char* kCloseGateAnimation = "close2";

// What the server has sent about this raid: its stages, its players and its host.
SYNC_STAGE_LIST_INFO& RaidInfo() { return PVEMode::_ansSYNC_STAGE_LIST_INFO(); }
const std::vector<StageInfo>& Stages() { return RaidInfo().Stages(); }

// Returns the names of the animations that open the gates to a stage.
std::vector<std::string> GateOpenings(const MapTool::DataV2::StageData& stage) {
    return DataUtil::StringToList(stage._stageStartAnimation);
}

template <class Message>
void SendToServer(const Message& message) {
    QivSignalR::Manager::Notify(eHubType::game, message);
}

}  // namespace

PVEMode* PVEMode::Current() {
    const auto client = Define::QivClient();
    return client ? dynamic_cast<PVEMode*>(client->GetGameMode()) : nullptr;
}

SYNC_STAGE_LIST_INFO& PVEMode::_ansSYNC_STAGE_LIST_INFO() {
    return GlobalObjects::Get<SYNC_STAGE_LIST_INFO>();
}

REGISTER_PUSH_HANDLER("SYNC_CHANGE_HOST", &PVEMode::FUNC_SYNC_CHANGE_HOST, game)
REGISTER_PUSH_HANDLER("SYNC_PLAYER_OUT", &PVEMode::FUNC_SYNC_PLAYER_OUT, game)

// The raid has a new host: the client that decides for all others what the monsters do.
void PVEMode::FUNC_SYNC_CHANGE_HOST(Hub&, const Push& push) {
    RaidInfo().hostIndex = QivSignalR::ReadPush<SYNC_CHANGE_HOST>(push).HostIndex();
}

// A player has left the raid: removes him from the list of participants.
void PVEMode::FUNC_SYNC_PLAYER_OUT(Hub&, const Push& push) {
    const int playerIndex = QivSignalR::ReadPush<SYNC_PLAYER_OUT>(push).charIndex;
    const auto hasLeft = [playerIndex](const AIGameUserData& player) {
        return player.PlayerIndex() == playerIndex;
    };
    std::erase_if(RaidInfo().Players(), hasLeft);
}

bool PVEMode::IsHost() const { return IsLocalPlayer(RaidInfo().hostIndex); }

void PVEMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<PVEGamePlayer>(); }
Owned<Game3rdPlayer> PVEMode::Create3rdPlayer() { return Owned<Game3rdPlayer>(new PVE3rdPlayer(*this)); }

// ---- downloads ----

namespace {

void AddOnce(std::vector<int>& ids, int id) {
    if (std::ranges::find(ids, id) == ids.end()) ids.push_back(id);
}

void DownloadItem(int itemID) {
    IngameLoader::Instance().DownLoadWeaponDatas(itemID);
    if (const auto* row = GameData::FindConsumable(itemID))
        Define::QivGVModelFactory().DownloadModelAsset(row->Model, itemID, {});
}

void DownloadSound(const std::string& name) {
    constexpr bool kStaysLoaded = false;  // whether the sound stays in memory after the match
    Define::SoundMgr().Download(name, kStaysLoaded);
}

void DownloadMonster(const QivData::ZombieInfoTable::Info& row) {
    Define::TextureMgr().Download(row.ThumbNail, {});
    Define::QivGVModelFactory().DownloadZombie(row.BundleName);
    for (const std::string& name : DataUtil::StringToList(row.Sounds))
        if (const auto* sound = GameData::getSoundTableInfo()->GetItem(name)) DownloadSound(sound->SoundName);
}

// The ids of everything that appears in a raid, each only once.
struct RaidContent {
    std::vector<int> itemIDs, monsterIDs;
};

// Collects the ids of all monsters and items that appear in the stages, and of the item whose model all
// closed boxes show. Each id is listed only once.
RaidContent CollectContent(const std::vector<StageInfo>& stages) {
    RaidContent content;
    for (const StageInfo& stage : stages) {
        for (const MonsterInfo& monster : stage.Monsters()) AddOnce(content.monsterIDs, monster.TypeId());
        for (const BoxInfo& box : stage.Boxes()) AddOnce(content.itemIDs, box.ItemId());
    }
    AddOnce(content.itemIDs, Manager::kClosedBoxItemId);
    return content;
}

constexpr const char* kRaidSounds[] = {
    "bossraid_bgm",       "bossskill_ready", "bossskill",        "boss_open",        "drop_item_hp",
    "drop_item_magazine", "player_hit",      "stage1_door_open", "stage2_door_open", "supplies_open"};

}  // namespace

// Downloads the monsters, items and sounds of all stages.
void PVEMode::DownloadResource(const QivData::MapInfoTable::Info& map) {
    GameMode::DownloadResource(map);
    const auto* monsterTable = GameData::getZombieInfoTable();
    if (!monsterTable || !GameData::getSoundTableInfo()) return;

    const auto [itemIDs, monsterIDs] = CollectContent(Stages());
    for (const int id : itemIDs) DownloadItem(id);
    for (const int id : monsterIDs)
        if (const auto* row = monsterTable->GetItem(id)) DownloadMonster(*row);
    for (const char* sound : kRaidSounds) DownloadSound(sound);
}

// ---- start and end of the match ----

// Creates all players that the server has listed for this raid.
void PVEMode::Initialize() {
    GameMode::Initialize();
    if (!_gamePlayer) return;
    for (const AIGameUserData& user : RaidInfo().Players()) AddPlayer(user);
}

// Adds a player to the match, without a model. CreateModels() adds the models.
void PVEMode::AddPlayer(const AIGameUserData& user) {
    const int playerIndex = user.PlayerIndex();
    const Player player = Create3rdPlayer(user.UKey, playerIndex);
    static_cast<PVE3rdPlayer&>(*player)._pvePoint = cStartPvePoint;  // points that pay for opening boxes
    // GameRoom doesn't list a player who has lost his connection. His name then comes from the server's list
    // of this raid's players.
    const auto* roomUser = GameRoom::sData().Find(user.UKey);
    const std::string& nickname = roomUser ? roomUser->Nickname() : user.Nickname();
    const int characterID = playerDatas()[user.UKey]._characterID;
    player->Init(user.UKey, playerIndex, kTeam, characterID, nickname, &user.equipWeaponInfos);
}

void PVEMode::EnterWorld() {
    GameMode::EnterWorld();
    CreateModels();
    SendLoadingEnd();
}

// Creates the third-person models of all players, with their weapons in hand, and stores which player is the
// local one.
void PVEMode::CreateModels() {
    for (const auto& [index, player] : _3rdPlayers) {
        const bool isLocalPlayer = player->ukey == MyInfo::Instance().UKey;
        if (isLocalPlayer) OnRecevieSetEnterMyInfo(index, kTeam, player->strUserName);
        player->CreateGvViewer();
        player->CreateModel(false);
        const int weapon = playerDatas()[player->ukey].GetEquipFirstWeapon();
        if (weapon != 0) player->ChangeWeapon(weapon);
        if (isLocalPlayer && _gamePlayer) SetUpLocalPlayer(player);
    }
}

// The local player stays dead and invisible until the first stage begins.
void PVEMode::SetUpLocalPlayer(const Player& player) {
    _gamePlayer->SetMy3rdPlayer(player);
    _gamePlayer->SetDeadState(true);
    player->SetModelTag("Player");
    SetPlayerModelVisible(player, false);
}

void PVEMode::PlayMusic() { _music = Define::SoundMgr().PlayBgm("bossraid_bgm"); }

void PVEMode::ExitWorld() {
    GameMode::ExitWorld();
    if (_music) _music->_audioSource->Stop();
    _music = nullptr;
    Manager::Instance().Release();
}

void PVEMode::Update() {
    GameMode::Update();
    const auto dt = static_cast<float>(World::current->clock.deltaTime);
    Manager::Instance().Update(dt);
    for (const auto& [index, player] : _3rdPlayers)
        if (!IsLocalPlayer(index) && !player->IsDead) InteractItemElement::OpenBoxesNear(player->GetPos());
    SendGameFrame(dt);
}

// Reports the stage's clock to the server every few seconds. If the host's client falls silent, the server
// makes another player the host.
void PVEMode::SendGameFrame(float dt) {
    constexpr float kInterval = 3;  // seconds
    _updateSendingTime += dt;
    const float matchTime = _updateSendingTime, nextReportTime = _lastSendingTime;
    const bool isReportDue = matchTime > nextReportTime;
    if (!isReportDue) return;
    _lastSendingTime = matchTime + kInterval;  // the time of the next report
    UPDATE_GAME_FRAME report;
    report.frame = static_cast<int>(Manager::Instance().Now());  // in seconds
    SendToServer(report);
}

// ---- returning to a running raid after a lost connection ----

// Called when a player who returns to a running raid has loaded the map. Restores the raid from the snapshot
// in the server's answer.
void PVEMode::OnReceiveIntrusionLoadingEnd(const std::string& text) {
    const auto answer = QivSignalR::ReadAnswer<ANS_INTRUSION_LOADING_END>(text);
    const int resultCode = answer.ResultCode();
    if (resultCode != 0) return Define::QivClient()->LeaveMatch(text_id::kMatchIsOver);
    GameRoom::ans_intrusion_start() = nullptr;  // joining the running match is complete
    PlayMusic();
    ApplyMapSnapshot(answer.MatchState());
    ApplyRaidSnapshot(answer.RaidState());
}

namespace {

// Keeps players from opening boxes of the current stage that are empty.
void DeactivateEmptyBoxes(const std::vector<int>& fullBoxes) {
    const std::vector<int>& boxesOfStage = Manager::Instance().playingStageInfo()->InitialBoxUids();
    for (const int box : boxesOfStage)
        if (std::ranges::count(fullBoxes, box) == 0) InteractItemElement::Deactivate(box);
}

// Shows a player's health, armour, score, kills and deaths.
void ApplyStatistics(GameMode& mode, const RaiderSnapshotInfo& snapshot) {
    const int index = snapshot.PlayerIndex();
    mode.OnRecevieSetReplicationInfo(index, Health, snapshot.Health());
    mode.OnRecevieSetReplicationInfo(index, Kill, snapshot.Kills());
    mode.OnRecevieSetReplicationInfo(index, Death, snapshot.Deaths());
    mode.OnRecevieSetReplicationInfo(index, Score, snapshot.Score());
    if (const auto player = mode.Get3rdPlayer(index)) player->replicationData._ap = snapshot.Armour();
}

}  // namespace

// Brings the raid to the state of the snapshot. The stage comes first, because players are spawned in it,
// and the HUD last, because it shows values of both.
void PVEMode::ApplyRaidSnapshot(const RaidSnapshotInfo& raid) {
    RaidInfo().hostIndex = raid.MonsterControllerIndex();
    RemovePlayersWhoLeft(raid.Players());
    const bool hasStage = RestoreStage(raid);
    if (!hasStage) return;
    ShowArms();
    for (const RaiderSnapshotInfo& player : raid.Players()) ApplyPlayerSnapshot(player, raid);
    RestoreHud(raid);
}

// Starts the stage that the other players are playing, with its monsters and boxes as they are in the
// snapshot. Returns false if the map doesn't have this stage.
bool PVEMode::RestoreStage(const RaidSnapshotInfo& raid) {
    PrepareMapWithoutCountdown();
    if (MapSetup(raid.StageId()) != Manager::kSuccess) return false;
    Manager::Instance().ApplySnapshot(raid);
    DeactivateEmptyBoxes(raid.FullBoxes());
    StageStart();
    return true;
}

// Shows the kills, the boss's health and the ranking.
void PVEMode::RestoreHud(const RaidSnapshotInfo& raid) {
    ShowKillsInStage(raid.KillsInStage());
    ShowTeamKills(raid.TotalKills());
    const auto boss = Manager::Instance().GetBossNpc();
    const bool isBossFighting = boss && boss->_navMeshAgent;
    if (isBossFighting) ShowBossHealth(boss->_hp);
    UpdateRanks();
}

// Removes the players who have left the raid while this client was loading it.
void PVEMode::RemovePlayersWhoLeft(const std::vector<RaiderSnapshotInfo>& remainingPlayers) {
    for (const auto& [index, player] : std::map(_3rdPlayers)) {
        const bool hasLeft =
            std::ranges::count(remainingPlayers, index, &RaiderSnapshotInfo::PlayerIndex) == 0;
        if (hasLeft) OnRecevieSetPlayerOut(index);
    }
}

// Restores one player's position, weapon, health and score.
void PVEMode::ApplyPlayerSnapshot(const RaiderSnapshotInfo& snapshot, const RaidSnapshotInfo& raid) {
    if (IsLocalPlayer(snapshot.PlayerIndex())) return RestoreLocalPlayer(snapshot, raid);
    RespawnFromSnapshot(snapshot);
    ApplyStatistics(*this, snapshot);
}

// Restores the local player. `raid` also contains values that exist only for him, such as his weapons.
// If he is dead, he can still decide whether he pays for his revival.
void PVEMode::RestoreLocalPlayer(const RaiderSnapshotInfo& snapshot, const RaidSnapshotInfo& raid) {
    const int revivalDecisionTime = raid.RevivalDecisionTime();  // seconds that he has left to decide
    if (snapshot.Health() > 0)
        RespawnLocalPlayer(snapshot, raid);
    else
        RespawnFromSnapshot(snapshot);
    if (revivalDecisionTime > 0) ShowReviveMenuUi(static_cast<float>(revivalDecisionTime));
    ApplyStatistics(*this, snapshot);
    RestoreOwnScore(snapshot.Kills(), raid.HasPaidForBox());
}

// Shows the local player's kills, and takes away the points that he has spent.
void PVEMode::RestoreOwnScore(int kills, bool hasPaidForBox) {
    ShowOwnKills(kills);
    // The local player has just got the full starting points again, so the price of a box that he bought
    // before is subtracted once more.
    constexpr int kBoxPrice = cStartPvePoint;
    if (hasPaidForBox) SpendPoints(kBoxPrice);
}

// Spawns the living local player at the position of the snapshot, with the weapons that he had.
void PVEMode::RespawnLocalPlayer(const RaiderSnapshotInfo& snapshot, const RaidSnapshotInfo& raid) {
    SpawnPlayer(snapshot.PlayerIndex(), snapshot.vPos, static_cast<float>(raid.ProtectionTime()));
    RestoreWeapons(raid.Weapons(), static_cast<eEquipSlot>(snapshot.ActiveSlot()));
}

// Spawns another player, or the dead local player, at the position of the snapshot. Dead players are spawned,
// too, and then die there, so that their bodies lie at the right position.
void PVEMode::RespawnFromSnapshot(const RaiderSnapshotInfo& snapshot) {
    const int playerIndex = snapshot.PlayerIndex();
    // Calls the base class, because SpawnPlayer() would also move monsters out of the player's way.
    GameMode::OnRecevieSetRespawn(playerIndex, snapshot.vPos, /*protectionTime=*/0);
    constexpr bool kTakesInHand = true;
    OnRecevieSetWeaponInfo(playerIndex, snapshot.ActiveWeaponId(), snapshot.ActiveSlot(), kTakesInHand);
    constexpr int kNoWeapon = 0, kBody = static_cast<int>(eHitBoxType::Body);
    if (snapshot.Health() == 0) ShowPlayerDeath(playerIndex, kNoWeapon, kBody);
}

// Gives the local player exactly the weapons and rounds that he had when he lost the connection, because he
// may have found weapons and used up grenades since the raid began.
void PVEMode::RestoreWeapons(const std::vector<ANS_GET_DROP_ITEM>& weapons, eEquipSlot activeSlot) {
    const auto slots = _gamePlayer->weaponSlotMgr();
    for (int slot = 0; slot <= kGrenadeSlot; ++slot) slots->Remove(static_cast<eEquipSlot>(slot));
    for (const ANS_GET_DROP_ITEM& weapon : weapons) GiveWeapon(weapon);
    _gamePlayer->SendChangeWeaponSlot(slots->GetPlayerWeapon(activeSlot) ? activeSlot
                                                                         : slots->GetFirstEquipSlot());
}

// Gives the local player a weapon with its rounds, unless it is a grenade that he has thrown already.
void PVEMode::GiveWeapon(const ANS_GET_DROP_ITEM& weapon) {
    constexpr int kSuccess = 0, kNoUid = 0;
    constexpr bool kTakesInHand = false;  // RestoreWeapons() selects the active weapon at its end
    const int slot = weapon.Slot(), magazineSize = weapon.MagazineSize();
    const int reserveAmmo = weapon.ReserveAmmo(), loadedAmmo = weapon.MagazineAmmo();
    const bool isUsedUp = slot == kGrenadeSlot && loadedAmmo <= 0;
    if (isUsedUp) return;
    OnRecevieSetGetDropItem(kSuccess, kNoUid, weapon.WeaponId(), slot, reserveAmmo, loadedAmmo, magazineSize,
                            kTakesInHand);
}

// ---- pushes ----

// Registers handlers for everything that the server sends during a raid.
void PVEMode::RegisterPacketMessages() {
    QivSignalR::Manager::OffAll(eHubType::game);
    SubscribeToCommonPushes();
    SubscribeToStagePushes();
    QivSignalR::Manager::OnSyncAdd(eHubType::game, "SYNC_CHANGE_HOST", &FUNC_SYNC_CHANGE_HOST);
    QivSignalR::Manager::OnSyncAdd(eHubType::game, "SYNC_PLAYER_OUT", &FUNC_SYNC_PLAYER_OUT);
    SubscribeToMonsterPushes();
    SubscribeToItemPushes();
}

struct PVEMode::RaidPushHandlers {
    static void OnWorldEntered(PVEMode& mode, const SYNC_ENTER_WORLD&) {
        mode.UpdateRanks();
        mode.PlayMusic();
    }

    static void OnStageAnnounced(PVEMode& mode, const SYNC_STAGE_START_READY& message) {
        const float countdown = message.waitingTime;
        const int stageID = message.StartStageID;
        mode.StageReady(countdown, stageID);
        mode.ResetScoreBoard();
    }

    static void OnStageStarted(PVEMode& mode, const SYNC_STAGE_START&) { mode.StageStart(); }
    static void OnStageEnded(PVEMode& mode, const SYNC_STAGE_END& message) {
        const int nextStageID = message.NextStageID;
        mode.StageEnd(nextStageID);
    }

    static void OnTimeUpdated(PVEMode&, const SYNC_ROUND_TIME& message) {
        RaidEvents::Instance().stageTimeUpdated(message.roundTime);
    }

    // The host has decided that a monster moves. All clients start the move after the same delay.
    static void OnMonsterMoves(PVEMode&, const SYNC_MONSTER_VELOCITY_ROTATION& message) {
        Manager& manager = Manager::Instance();
        manager.QueueMove(message.MonsterUid(), manager.Now() + kMoveDelay, message.vFromPos, message.vToPos);
    }

    // The host has decided that a monster begins or ends an attack.
    static void OnMonsterAttacks(PVEMode&, const SYNC_MONSTER_CHANGE_STATE& message) {
        Manager::Instance().QueueAction(message.MonsterUid(), message.State);
    }

    static void OnMonsterDamaged(PVEMode& mode, const SYNC_MONSTER_DAMAGE& message) {
        mode.OnMonsterHit(message.MonsterUid(), message.AttackerIndex(), message.Damage(), message.HitBoxes(),
                          message.RemainingHealth());
    }

    static void OnMonsterDied(PVEMode& mode, const SYNC_MONSTER_DIE& message) { mode.OnMonsterDie(message); }
    static void OnPlayerStruck(PVEMode& mode, const SYNC_MONSTER_ATTACK_PLAYER& message) {
        mode.OnMonsterAttackPlayer(message);
    }

    static void OnBoxFull(PVEMode& mode, const SYNC_ITEM_RESPAWN& message) {
        mode.OnBoxRefilled(message.stageID, message.BoxUid());
    }

    static void OnItemFound(PVEMode& mode, const SYNC_STAGE_GET_ITEM& message) { mode.OnItemTaken(message); }

    // A dead player has decided whether he pays for his revival, or gives up.
    static void OnRevivalDecided(PVEMode& mode, const SYNC_PLAYER_REVIVAL& message) {
        const auto decision = static_cast<RaidResapwnType>(message.Decision());
        const bool hasPaid = decision == RaidResapwnType::eCashCoin;
        if (hasPaid) mode.OnPlayerRevival(message.PlayerIndex());
    }
};

// Registers handlers for the start, the time and the end of stages.
void PVEMode::SubscribeToStagePushes() {
    Listen("SYNC_ENTER_WORLD", &RaidPushHandlers::OnWorldEntered);
    Listen("SYNC_STAGE_START_READY", &RaidPushHandlers::OnStageAnnounced);
    Listen("SYNC_STAGE_START", &RaidPushHandlers::OnStageStarted);
    Listen("SYNC_STAGE_END", &RaidPushHandlers::OnStageEnded);
    Listen("SYNC_ROUND_TIME", &RaidPushHandlers::OnTimeUpdated);
}

// Registers handlers for damage, and for the decisions of the host: the player whose client controls the
// monsters for all.
void PVEMode::SubscribeToMonsterPushes() {
    Listen("SYNC_MONSTER_VELOCITY_ROTATION", &RaidPushHandlers::OnMonsterMoves);
    Listen("SYNC_MONSTER_CHANGE_STATE", &RaidPushHandlers::OnMonsterAttacks);
    Listen("SYNC_MONSTER_DAMAGE", &RaidPushHandlers::OnMonsterDamaged);
    Listen("SYNC_MONSTER_DIE", &RaidPushHandlers::OnMonsterDied);
    Listen("SYNC_MONSTER_ATTACK_PLAYER", &RaidPushHandlers::OnPlayerStruck);
}

// Registers handlers for boxes that are full again, for items that players take, and for revivals.
void PVEMode::SubscribeToItemPushes() {
    Listen("SYNC_ITEM_RESPAWN", &RaidPushHandlers::OnBoxFull);
    Listen("SYNC_STAGE_GET_ITEM", &RaidPushHandlers::OnItemFound);
    Listen("SYNC_PLAYER_REVIVAL", &RaidPushHandlers::OnRevivalDecided);
}

// ---- stages ----

// Prepares the map and spawns the players. The first stage begins after `waitTime` seconds. Returns a
// Manager::Result.
int PVEMode::StageReady(float waitTime, int startStageID) {
    StartCountdown(waitTime);
    const int result = MapSetup(startStageID);
    SpawnPlayers();
    return result;
}

namespace {

// Places an item that a monster has dropped.
void CreateDroppedItem(int uid, int itemID, const glm::vec3& position) {
    constexpr int kLifetime = 15;  // seconds
    DropItem item;
    item.SetItem(uid, itemID);
    item.SetSecondsLeft(kLifetime);
    item.pos.SetPosition(position);
    item.pos.vVel = glm::vec3(0, -1, 0);
    item.pos.rot = glm::quat(1, 0, 0, 0);
    DropItemElement::Create(item);
}

// Puts an item into a box of the map. The item stays there until a player takes it.
void FillBox(int stageID, int spawnIndex, int uid, int itemID, int cost) {
    constexpr int kUnlimitedTime = 100000000;  // seconds
    DropItem item;
    item.SetItem(uid, itemID);
    item.SetSecondsLeft(kUnlimitedTime);
    InteractItemElement::Activate(stageID, spawnIndex, item, cost);
}

}  // namespace

// Creates the monsters, boxes and players of the raid, and activates a stage. Returns a Manager::Result.
int PVEMode::MapSetup(int startStageID) {
    Manager& manager = Manager::Instance();
    manager.Init();
    manager.onCreateFieldItem = &CreateDroppedItem;
    manager.onCreateInteractItem = &InteractItemElement::Create;
    manager.onInteractItemActive = &FillBox;
    std::vector<Player> players;
    for (const auto& [index, player] : _3rdPlayers) players.push_back(player);
    RestoreGates(startStageID);
    return manager.Setup(startStageID, Stages(), players);
}

// Opens the gates of a stage and of all stages before it, because a player who joins a running raid hasn't
// seen them open. In the boss stage, the gate behind the players is closed. The stages are listed in the
// order in which they are played, so the loop ends at `startStageID`.
void PVEMode::RestoreGates(int startStageID) {
    const auto world = QivWorld::instance();
    if (!world) return;
    const int mapID = GameRoom::currentRoomInfo().MapID();
    for (const StageInfo& stage : Stages()) {
        const StageData* data = MapTool::DataV2::MapDataManager::FindStage(mapID, stage.StageId());
        if (!data) continue;
        world->ShowEndOfMapAnimation(GateOpenings(*data));
        if (data->_stageType == kBossStage) world->ShowEndOfMapAnimation({kCloseGateAnimation});
        if (stage.StageId() == startStageID) return;
    }
}

// Spawns all players at the start positions of the current stage.
void PVEMode::SpawnPlayers() {
    ShowArms();
    for (const auto& [index, player] : std::map(_3rdPlayers))
        if (const auto start = Manager::Instance().FindSpawnPoint(eSpawnType::player, index))
            SpawnPlayer(index, *start, kSpawnProtection);
}

// Creates the first-person models of all weapons that the local player carries.
void PVEMode::ShowArms() {
    const Player localPlayer = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (!localPlayer) return;
    for (int slot = 0; slot < static_cast<int>(eEquipSlot::MAX); ++slot)
        if (const auto weapon = localPlayer->weaponSlotMgr->GetPlayerWeapon(static_cast<eEquipSlot>(slot)))
            _pvPlayerViewer->SetWeaponModel(weapon->weaponItemID);
}

// Starts the stage that MapSetup() has prepared: its clock runs, and the monsters move.
void PVEMode::StageStart() {
    OnRecevieSetRoundStart();  // sets the phase, and announces the start
    Manager& manager = Manager::Instance();
    manager._gameFrame = 0;  // the stage's clock, in seconds
    manager.SetPause(false);
    MatchEvents::Instance().roundCountdownEnded();
    const StageData* stage = manager.playingStageData();
    if (!stage)
        return QivLog::LogError("[ OnSYNC_STAGE_START ] Start Stage Called but playingStageData is null");
    StageChangeUI(stage->_id);
    ShowStageStartUi(*stage);
}

// Ends a stage. If NextStageID is 0, there is no next stage, and the function returns kNoNextStage.
// Otherwise, it returns a Manager::Result.
int PVEMode::StageEnd(int NextStageID) {
    constexpr int kNoNextStage = -1;
    return NextStageID == 0 ? kNoNextStage : ContinueWithStage(NextStageID);
}

namespace {

void CloseLootBoxesOfStage(int stageID) { InteractItemElement::DeactivateStageItem(stageID); }

}  // namespace

// Replaces the current stage by another one, which begins after its cut scene. Returns a Manager::Result.
int PVEMode::ContinueWithStage(int stageID) {
    Manager& manager = Manager::Instance();
    if (const StageData* finished = manager.playingStageData()) CloseLootBoxesOfStage(finished->_id);
    manager.SetPause(true);  // until OnCutSceneEnd()
    const Manager::Result result = manager.StartStage(stageID);
    if (result != Manager::kSuccess) {
        QivLog::LogError("[ StageEnd ] no such stage: " + std::to_string(stageID));
        manager.SetPause(false);
        return result;
    }
    PlayCutSceneOf(stageID);
    return result;
}

// Opens the gate to a new stage, and plays the stage's cut scene without the HUD.
void PVEMode::PlayCutSceneOf(int stageID) {
    HideHud();
    StageChangeUI(stageID);
    phase = Phase::Ready;

    const StageData& stage = *Manager::Instance().playingStageData();
    if (const auto world = QivWorld::instance()) world->PlayMapAnimation(GateOpenings(stage));
    if (const auto cutScenes = CutSceneSequencer::Instance())
        cutScenes->Play(stageID, {this, &PVEMode::OnCutSceneEnd});
    else
        OnCutSceneEnd();
}

// Begins the next stage, unless the players have lost the match during the cut scene.
void PVEMode::OnCutSceneEnd() {
    Manager::Instance().SetPause(false);
    ShowHud();
    if (phase == Phase::Over) return;
    const bool hasObservedPlayerLeft = !FindPlayer(GameCameraManager::Instance().currentPlayer);
    if (_isEliminated && hasObservedPlayerLeft) ObserveAfterDeath({});
    const StageData* stage = Manager::Instance().playingStageData();
    if (stage && stage->_stageType == kBossStage) StartBossFight();
    phase = Phase::Playing;
    if (stage) ShowStageStartUi(*stage);
}

// Places the local player in front of the boss, and closes the gate behind him.
void PVEMode::StartBossFight() {
    if (!_gamePlayer) return;
    Manager& manager = Manager::Instance();
    const auto start = manager.FindSpawnPoint(eSpawnType::player, _gamePlayer->GetPlayerIndex());
    if (!start) return;
    _gamePlayer->Owner().SetPosition(*start);
    _gamePlayer->SetViewDirection(manager.SpawnRotation(*start));
    if (const auto world = QivWorld::instance()) world->PlayMapAnimation({kCloseGateAnimation});
}

namespace {

// Stores how far the players have got, for the result screen.
void RememberReachedStage() {
    const auto [stageNumber, stageCount] = Manager::Instance().StageProgress();
    LastMatch::Instance().reachedStage = stageNumber;
    LastMatch::Instance().stageCount = stageCount;
}

void KillAllMonsters() {
    for (const auto& monster : std::vector(Manager::Instance().GetLiveNpcList()))
        if (monster)
            monster->SyncFrameState(eSyncFrameEvent::dead, std::make_shared<SyncDead>(monster->_uid));
}

}  // namespace

// Stops the raid's music, and forgets its sound object. The object plays the music of the result screen next,
// which ExitWorld() would otherwise stop.
void PVEMode::StopMusicForGood() {
    Define::SoundMgr().StopBGM();
    _music = nullptr;
}

// Ends the raid: the result is shown, and all monsters die.
void PVEMode::OnReceiveGameEnd(int winningTeam) {
    // A running cut scene would hide the result.
    if (const auto cutScenes = CutSceneSequencer::Instance()) cutScenes->Stop();
    StopMusicForGood();
    RaidEvents::Instance().reviveOfferEnded();
    RememberReachedStage();
    GameMode::OnReceiveGameEnd(winningTeam);
    KillAllMonsters();
}

// ---- decisions about monsters, sent by the host ----

// Tells the server that a monster walks to a position. The server sends the move to all clients.
void PVEMode::SendMoveMonster(int uid, const glm::vec3& from, const glm::vec3& to) {
    if (!IsHost()) return;
    UPDATE_MONSTER_VELOCITY_ROTATION move;
    move.SetMonsterUid(uid);
    move.vFromPos = from;
    move.vToPos = to;
    SendToServer(move);
}

// Tells the server that a monster begins or ends an attack. The server informs all clients except the
// host's, so the host's client queues the action itself.
void PVEMode::SendMonsterState(int uid, std::int16_t state) {
    if (!IsHost()) return;
    UPDATE_MONSTER_CHANGE_STATE change;
    change.SetMonsterUid(uid);
    change.State = state;
    SendToServer(change);
    Manager::Instance().QueueAction(uid, state);
}

// Tells the server that a monster's blow has hit a player.
void PVEMode::SendMonsterAttack(int uid, const std::string& ukey) {
    const Player victim = IsHost() ? Get3rdPlayer(ukey) : nullptr;
    if (!victim) return;
    UPDATE_MONSTER_ATTACK_PLAYER attack;
    attack.SetMonsterUid(uid);
    attack.SetVictimIndex(victim->playerIndex);
    SendToServer(attack);
}

// ---- revival ----

// Tells the server whether the dead local player pays a coin for his revival or gives up.
void PVEMode::RequestPlayerRevival(RaidResapwnType respawnType, OnRevival onResult) {
    constexpr bool kBlocksInput = true;  // until the server has answered
    _onReciveRevivalPlayer = std::move(onResult);
    REQ_PLAYER_REVIVAL request;
    request.SetDecision(static_cast<int>(respawnType));
    QivSignalR::Manager::Request<ANS_PLAYER_REVIVAL>(eHubType::game, request,
                                                     {this, &PVEMode::OnRevivalAnswer}, kBlocksInput);
}

void PVEMode::OnRevivalAnswer(const ANS_PLAYER_REVIVAL& answer) {
    const int resultCode = answer.ResultCode(), decision = answer.Decision(), coinsLeft = answer.RaidCoin;
    const OnRevival onResult = std::exchange(_onReciveRevivalPlayer, {});
    onResult(static_cast<eReturnType>(resultCode), decision, coinsLeft);
    const bool hasGivenUp = static_cast<RaidResapwnType>(decision) == RaidResapwnType::eGameOver;
    if (resultCode == 0 && hasGivenUp && !_isEliminated) GiveUpRevival();
}

// Announces that another player has paid for his revival.
void PVEMode::OnPlayerRevival(int charIndex) {
    if (IsLocalPlayer(charIndex)) return;
    const Player revivedPlayer = FindPlayer(charIndex);
    if (!revivedPlayer) return QivLog::LogError(" [ ShowReviveMessageUi ] Caller player is null");
    auto& playerRevived = RaidEvents::Instance().playerRevived;
    if (playerRevived.IsEmpty())
        return QivLog::LogError(" [ ShowReviveMessageUi ] NHUDZombieReviveMenu is null");
    playerRevived(revivedPlayer->strUserName);
}

}  // namespace PVE
