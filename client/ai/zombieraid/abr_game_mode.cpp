#include "client/ai/zombieraid/abr_game_mode.h"

#include <algorithm>
#include <numeric>

#include "client/ai/raid/raid_events.h"
#include "client/ai/zombieraid/abr_players.h"
#include "client/ai/zombieraid/abr_supply.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/zombie_kinds.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/ingame_loader.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/room_info.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/weapons/blast.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivData::GameData;

ABRGameMode* ABRGameMode::Current() {
    const auto client = Define::QivClient();
    return client ? dynamic_cast<ABRGameMode*>(client->GetGameMode()) : nullptr;
}

void ABRGameMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<ABRGamePlayer>(); }
Owned<Game3rdPlayer> ABRGameMode::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new ABRGame3rdPlayer(*this));
}
Ref<ABRGamePlayer> ABRGameMode::LocalPlayer() const {
    return dynamic_cast<ABRGamePlayer*>(_gamePlayer.Get());
}

// ---- start and end of the match ----

void ABRGameMode::EnterWorld() {
    GameMode::EnterWorld();
    Define::SoundMgr().PlayBgm("sound_zombie_bgm_ingame");  // AIManager::Init() may start other music
    const auto manager = AIManager::Instance();
    if (!manager) return QivLog::LogError("the map has no AIManager");
    manager->Init();
}

void ABRGameMode::ExitWorld() {
    if (const auto manager = AIManager::Instance()) manager->OnExitWorld();
    ABRSamZacoZombie::Groups().clear();
    Game_Interwork::onLifeChange() = {};
    GameMode::ExitWorld();
}

// Gives every player a syringe, besides what he has brought along.
GameMode::PlayerData& ABRGameMode::UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user) {
    PlayerData& data = GameMode::UpdateModeItem(user);
    data._weaponIDs[static_cast<std::size_t>(eEquipSlot::MODEITEMSLOT1)] =
        ItemManager::GetFixedItemID(eFixedItem::Syringe);
    return data;
}

// ---- downloads ----

namespace {

// Returns the ids of the waves in all rounds of a variant of the map.
std::vector<int> WaveIDs(const QivData::ZombieRoundInfoTable::Info& mapVariant) {
    std::vector<int> waveIDs;
    for (const std::string* const waveList :
         {&mapVariant.Round1, &mapVariant.Round2, &mapVariant.Round3, &mapVariant.Round4, &mapVariant.Round5,
          &mapVariant.HiddenRound})
        for (const int waveID : DataUtil::SplitValueBy(*waveList)) waveIDs.push_back(waveID);
    return waveIDs;
}

// Returns the id of each type of zombie that appears in these variants of the map, without repetition.
std::vector<int> UniqueZombieIDs(const std::vector<const QivData::ZombieRoundInfoTable::Info*>& mapVariants,
                                 const QivData::ZombieWaveInfoTable::RootObject& waveTable) {
    std::vector<int> zombieIDs;
    for (const auto* const mapVariant : mapVariants)
        for (const int waveID : WaveIDs(*mapVariant))
            if (const auto* const wave = waveTable.GetItem(waveID))
                AIManager::StringToUniqueIntList(wave->MobList, zombieIDs, /*isUnique=*/true);
    return zombieIDs;
}

void DownloadSound(const std::string& name) {
    constexpr bool kStaysLoaded = false;  // whether the sound stays in memory after the match
    Define::SoundMgr().Download(name, kStaysLoaded);
}

void DownloadMusic(const QivData::ZombieRoundInfoTable::Info& mapVariant) {
    const bool hasMusic = !mapVariant.BGM.empty() && mapVariant.BGM != "NONE";
    if (hasMusic) DownloadSound(mapVariant.BGM);
}

void DownloadZombie(const QivData::ZombieInfoTable::Info& row) {
    Define::TextureMgr().Download(row.ThumbNail, {});
    Define::QivGVModelFactory().DownloadZombie(row.BundleName);
    for (const std::string& sound : DataUtil::StringToList(row.Sounds)) DownloadSound(sound);
}

// Downloads the music and the zombies of all variants of a map at a difficulty.
void DownloadMusicAndZombies(int mapID, int difficulty) {
    const auto* const roundTable = GameData::getZombieRoundInfoTable();
    const auto* const zombieTable = GameData::getZombieInfoTable();
    const auto* const waveTable = GameData::getZombieWaveInfoTable();
    const bool hasAllTables = roundTable && waveTable && zombieTable;
    if (!hasAllTables) return;
    const auto mapVariants = roundTable->GetAllItemSameID(mapID, difficulty);
    for (const auto* const mapVariant : mapVariants) DownloadMusic(*mapVariant);
    for (const int zombieID : UniqueZombieIDs(mapVariants, *waveTable))
        if (const auto* const row = zombieTable->GetItem(zombieID)) DownloadZombie(*row);
}

}  // namespace

// Downloads the special weapons, the music and the zombies of a map.
void ABRGameMode::DownloadResource(const QivData::MapInfoTable::Info& map) {
    GameMode::DownloadResource(map);
    for (const auto weapon : {eFixedItem::Syringe, eFixedItem::GLM_revolver, eFixedItem::RPG_7})
        IngameLoader::Instance().DownLoadWeaponDatas(ItemManager::GetFixedItemID(weapon));
    for (const char* const music : {"sound_zombie_bgm_ingame", "sound_zombie_bgm_end"}) DownloadSound(music);
    DownloadMusicAndZombies(map.ID, GameRoom::currentRoomInfo().Rules().Difficulty());
}

// ---- pushes ----

void ABRGameMode::RegisterPacketMessages() {
    GameMode::RegisterPacketMessages();
    SubscribeToZombiePushes();
    SubscribeToPlayerPushes();
    Game_Interwork::onLifeChange() = {this, &ABRGameMode::OnLifeChange};
}

struct ABRGameMode::ZombiePushHandlers {
    static void OnTargetsChanged(ABRGameMode&, const SYNC_CHANGE_MONSTER_PICK& message) {
        AIManager::Instance()->ChangeTargets(message.NewTargets());
    }

    static void OnRoundAnnounced(ABRGameMode& mode, const SYNC_RAID_MONSTER_INFO& message) {
        mode.StartRound(message.Zombies());
    }

    static void OnZombieDied(ABRGameMode&, const SYNC_RAID_MONSETER_DIE& message) {
        AIManager::Instance()->OnDieZombie(message.ZombieUid());
    }

    static void OnZombieDamaged(ABRGameMode&, const SYNC_RAID_MONSTER_DAMAGE& message) {
        AIManager::Instance()->OnZombieGotDamage(message.ZombieUid(), message.AttackerIndex(),
                                                 message.Damage(), message.RemainingHealth(),
                                                 message.WeaponId());
    }

    static void OnSupplyUsed(ABRGameMode& mode, const SYNC_RAID_SUPPLY& message) {
        mode.OnCrateWeaponTaken(message.PlayerIndex(), message.SupplyType(), message.SupplyNumber(),
                                message.WeaponId());
    }

    // Shows a shot of another player. The local player's own shots are shown when he fires them.
    static void OnShotFired(ABRGameMode& mode, const SYNC_RAID_FIRE& message) {
        const int shooterIndex = message.charIndex, weaponItemID = message.weaponIndex;
        if (mode.IsLocalPlayer(shooterIndex)) return;
        const std::vector<glm::vec3> directions(message.shotDirList.begin(), message.shotDirList.end());
        GameCameraManager::Instance().OnFire(shooterIndex, directions);
        mode.OnRecevieSetFire(shooterIndex, weaponItemID, directions);
    }

    static void OnPlayerDamaged(ABRGameMode& mode, const SYNC_RAID_DAMAGE& message) {
        mode.OnRaidDamage(message.VictimIndex(), message.Damage());
    }

    static void OnItemUsed(ABRGameMode& mode, const SYNC_USE_SUPPLY_ITEM& message) {
        const int coinsLeft = message.RevivalsLeft();
        mode.OnHealedOrRevived(message.TargetIndex(), message.Effect(), message.NewHealth(), coinsLeft);
    }
};

// Registers handlers for the waves, the targets, the damage and the deaths of zombies.
void ABRGameMode::SubscribeToZombiePushes() {
    Listen("SYNC_CHANGE_MONSTER_PICK", &ZombiePushHandlers::OnTargetsChanged);
    Listen("SYNC_RAID_MONSTER_INFO", &ZombiePushHandlers::OnRoundAnnounced);
    Listen("SYNC_RAID_MONSETER_DIE", &ZombiePushHandlers::OnZombieDied);
    Listen("SYNC_RAID_MONSTER_DAMAGE", &ZombiePushHandlers::OnZombieDamaged);
}

// Registers handlers for the shots and the damage of players, and for the supplies that they use.
void ABRGameMode::SubscribeToPlayerPushes() {
    Listen("SYNC_RAID_SUPPLY", &ZombiePushHandlers::OnSupplyUsed);
    Listen("SYNC_RAID_FIRE", &ZombiePushHandlers::OnShotFired);
    Listen("SYNC_RAID_DAMAGE", &ZombiePushHandlers::OnPlayerDamaged);
    Listen("SYNC_USE_SUPPLY_ITEM", &ZombiePushHandlers::OnItemUsed);
}

// Starts the next round, with the zombies that the server has announced for it.
void ABRGameMode::StartRound(const std::vector<Monster_Info>& zombies) {
    OnRecevieSetRoundStart();
    const auto manager = AIManager::Instance();
    ++AIManager::CurrentRound();
    manager->RunCoroutine(manager->DoOneRound(zombies));
}

void ABRGameMode::OnMsgSCPlayerIn(Hub& hub, const Push& push) {
    const auto joined = QivSignalR::ReadPush<SYNC_PLAYER_IN>(push);
    playerDatas()[joined.UKey]._revivalCoinCount = joined.RevivalCoins();
    GameMode::OnMsgSCPlayerIn(hub, push);
}

namespace {

// Types of supplies in messages. They differ from ABRSupply::Type.
enum SupplyMessageType : int { kOpenedCrate, kTakenSpecialWeapon, kTakenAmmunition };

}  // namespace

// A player has taken a special weapon from a supply crate: the crate disappears, and he holds the weapon.
void ABRGameMode::OnCrateWeaponTaken(int charIndex, int type, int supplyIndex, int weaponID) {
    QivLog::LogError(Format("SYNC_RAID_SUPPLY {0} {1} {2} {3}", charIndex, type, supplyIndex, weaponID));
    if (type != kTakenSpecialWeapon) return;
    AIManager::RemoveSupply(supplyIndex);
    if (const Player player = Get3rdPlayer(charIndex)) player->ChangeWeapon(weaponID);
}

// A player has healed himself, or has paid a coin for his revival.
void ABRGameMode::OnHealedOrRevived(int charIndex, int type, int newHealth, int coinsLeft) {
    constexpr int kHeal = 1, kRevive = 2;
    const Player player = Get3rdPlayer(charIndex);
    if (player && type == kHeal) player->replicationData._hp = newHealth;
    if (player && type == kRevive) playerDatas()[player->ukey]._revivalCoinCount = coinsLeft;
}

// Updates the health of a player who has used a healing item. If that is the local player, `itemUID` is the
// uid of his item.
void ABRGameMode::OnLifeChange(int charIdx, int value, std::int64_t itemUID) {
    if (const Player player = Get3rdPlayer(charIdx)) player->replicationData._hp = value;
    const auto localPlayer = IsLocalPlayer(charIdx) ? LocalPlayer() : nullptr;
    if (!localPlayer) return;
    const auto item = ItemManager::Instance().GetItem(itemUID);
    const bool isUsedUp = !item || item->ItemCount == 0;
    localPlayer->OnLifeChange(isUsedUp);
}

// Shows the local player that a zombie has hit him.
void ABRGameMode::OnRaidDamage(int victim, int damage) {
    constexpr int kNoPlayer = -1;  // the attacker is a zombie
    if (!IsLocalPlayer(victim)) return;
    _gamePlayer->OnDamage(kNoPlayer);
    MatchEvents::Instance().damageTaken(victim, damage, kNoPlayer);
}

// Lets a player die as if he had killed himself. The killer is a zombie. Its index isn't passed on, because
// the base class would take it for the index of a player.
void ABRGameMode::OnRecevieSetDie(int charIndex, int /*killerIndex*/, int killWeaponItemID, int hitBoxType) {
    GameMode::OnRecevieSetDie(charIndex, charIndex, killWeaponItemID, hitBoxType);
}

// ---- scores ----

bool ABRGameMode::SortUserByScore(const Player& a, const Player& b) {
    return a->replicationData._score > b->replicationData._score;
}

// Sorts the players by score, and shows the ranking on the HUD.
void ABRGameMode::UpdateUserRank() {
    GameMode::UpdateUserRank();
    UserRank.clear();
    for (const auto& [index, player] : _3rdPlayers)
        if (player && player->team != Game3rdPlayer::OBSERVER_TEAM) UserRank.push_back(player);
    std::ranges::sort(UserRank, &SortUserByScore);
    PVE::RaidEvents::Instance().scoreboardChanged(UserRank);
    PVE::RaidEvents::Instance().rankingChanged(UserRank);
}

int ABRGameMode::GetAllScore() const {
    int sum = 0;
    for (const auto& [index, player] : _3rdPlayers)
        if (player) sum += player->replicationData._score;
    return sum;
}

// ---- supplies and attacks ----

namespace {

constexpr int kNoSpecialWeapon = 0;

// Tells the server that the local player has opened a supply crate.
void SendCrateOpened(int supplyIndex) {
    Game_Interwork::update_UPDATE_SUPLY(kOpenedCrate, supplyIndex, kNoSpecialWeapon);
}

// Asks the server for ammunition for the weapon in the player's hand.
void TakeAmmunition(const ABRGamePlayer& player) {
    const auto weaponInHand = player.GetCurWeapon();
    if (!weaponInHand) return;
    Game_Interwork::update_UPDATE_SUPLY(kTakenAmmunition, weaponInHand->weaponItemID, kNoSpecialWeapon);
}

void TakeSpecialWeapon(ABRGamePlayer& player, int supplyIndex, int weaponID) {
    if (!WeaponButeManager::GetWeaponInfo(weaponID)) return;
    player.isUsingSpecialWeapon = true;
    Game_Interwork::update_UPDATE_SUPLY(kTakenSpecialWeapon, supplyIndex, weaponID);
}

}  // namespace

// Lets the local player open a crate, or take ammunition or a special weapon, and tells the server.
void ABRGameMode::SendSupply(int /*playerIndex*/, int supplyType, int specialWeaponID, int supplyIndex) {
    const auto player = LocalPlayer();
    if (!player) return;
    switch (supplyType) {
        case ABRSupply::Crate:
            return SendCrateOpened(supplyIndex);
        case ABRSupply::Ammunition:
            return TakeAmmunition(*player);
        case ABRSupply::SpecialWeapon:
            return TakeSpecialWeapon(*player, supplyIndex, specialWeaponID);
    }
}

namespace {

// Tells the server which zombies the local player has hit. `bullets` is empty for explosions.
void ReportZombieHits(int playerIndex, int weaponItemID, const std::vector<std::int16_t>& zombieUids,
                      const std::vector<FIREBULLETINFO>& bullets) {
    Game_Interwork::update_UPDATE_RAID_FIRE(playerIndex, weaponItemID, zombieUids, bullets);
}

// Returns the hit box of a part of a zombie's body, or null if there is no such zombie.
Ref<HitBox> FindHitBox(int zombieUid, int hitBoxType) {
    const auto manager = AIManager::Instance();
    const auto zombie = manager ? manager->GetZombieByUID(zombieUid) : nullptr;
    return zombie ? zombie->GetHitBox(static_cast<eHitBoxType>(hitBoxType)) : nullptr;
}

// Describes a melee hit on a zombie like the hit of a shot, so that the client can show it.
AttackRayResult MeleeHit(const HitBox& hitBox, int zombieUid) {
    AttackRayResult hit;
    hit.point = hitBox.Owner().WorldPose().position;
    hit.hitLayer = hitBox.Owner().layer;
    hit.hitCharIndex = static_cast<std::int16_t>(zombieUid);
    hit.hitNodeType = hitBox.type;  // part of the body
    return hit;
}

// Describes a blow for the server, which treats it like a shot with one bullet.
FIREBULLETINFO MeleeBullet(const glm::vec3& direction, int hitBoxType) {
    FIREBULLETINFO bullet;
    bullet.shotDir = direction;
    bullet.hitCharIndex = AttackRayResult::NOBODY;  // This field is only for players.
    bullet.hitNodeType = static_cast<std::int16_t>(hitBoxType);
    return bullet;
}

}  // namespace

// The local player has hit a zombie with his knife: shows the hit, and tells the server. `attacker` is the
// local player's character, from whose eyes the blow comes.
void ABRGameMode::SendKnifeAttack(Game3rdPlayer& attacker, int /*attackType*/, int weaponItemID,
                                  int zombieUid, int hitBoxType, const glm::vec3& shotDir) {
    const auto localPlayer = LocalPlayer();
    const auto hitBox = FindHitBox(zombieUid, hitBoxType);
    if (!localPlayer || !hitBox) return;
    const AttackRayResult hit = MeleeHit(*hitBox, zombieUid);
    const bool isZombieHit = localPlayer->HitZombie(hit, attacker.GetEyePos());
    if (!isZombieHit) return;
    const std::vector<std::int16_t> hitZombies{static_cast<std::int16_t>(zombieUid)};
    ReportZombieHits(localPlayer->GetPlayerIndex(), weaponItemID, hitZombies,
                     {MeleeBullet(shotDir, hitBoxType)});
}

namespace {

// Returns whether a zombie is in the range of an explosion, and no wall protects it.
bool IsHurtByExplosion(const AIZombieBase& zombie, const glm::vec3& explosion, const WEAPONINFO& weapon) {
    constexpr glm::vec3 kChestHeight{0, 2.5f, 0};
    const glm::vec3 toChest = zombie.Owner().WorldPose().position + kChestHeight - explosion;
    const float distance = glm::length(toChest);
    if (distance > weapon.fRange) return false;
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    const Hit wall = CastRay(explosion, toChest, distance, walls);
    return !BlocksBlast(wall) && DealsBlastDamage(weapon, distance);
}

}  // namespace

// Returns the uids of the zombies that an explosion hurts. Returns none for explosions of other players,
// because the client of each player reports whom his explosions hurt.
std::vector<std::int16_t> ABRGameMode::CheckAIBomb(int attacker, const WEAPONINFO& weapon,
                                                   const glm::vec3& explosion) {
    if (!IsLocalPlayer(attacker) || !AIManager::Instance()) return {};
    return HitZombiesWithExplosion(weapon, explosion);
}

// Hits all zombies that an explosion of the local player reaches, and tells the server. Returns their uids.
std::vector<std::int16_t> ABRGameMode::HitZombiesWithExplosion(const WEAPONINFO& weapon,
                                                               const glm::vec3& explosion) {
    const int attacker = _gamePlayer->GetPlayerIndex();
    std::vector<std::int16_t> hurtZombies;
    for (const auto& [uid, zombie] : AIManager::Instance()->GetZombieDict()) {
        if (!zombie || zombie->IsDead() || !IsHurtByExplosion(*zombie, explosion, weapon)) continue;
        hurtZombies.push_back(static_cast<std::int16_t>(uid));
        zombie->ReactToHit(attacker);
    }
    if (!hurtZombies.empty()) ReportZombieHits(attacker, weapon.weaponItemID, hurtZombies, /*bullets=*/{});
    return hurtZombies;
}
