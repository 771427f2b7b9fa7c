#include "client/ai/zombieraid/abr_game_mode.h"

#include <algorithm>
#include <numeric>

#include "client/ai/raid/raid_events.h"
#include "client/ai/zombieraid/abr_players.h"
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

// ---- into the world and out ----

void ABRGameMode::EnterWorld() {
    GameMode::EnterWorld();
    Define::SoundMgr().PlayBgm("sound_zombie_bgm_ingame");  // unless the round has music of its own
    const auto manager = AIManager::Instance();
    if (!manager) return QivLog::LogError("this map has no zombies");
    manager->Init();
}

void ABRGameMode::ExitWorld() {
    if (const auto manager = AIManager::Instance()) manager->OnExitWorld();
    ABRSamZacoZombie::Groups().clear();
    Game_Interwork::onLifeChange() = {};
    GameMode::ExitWorld();
}

GameMode::PlayerData& ABRGameMode::UpdateModeItem(const QivServerCommon::LobbyProtocol::UserEquipData& user) {
    PlayerData& data = GameMode::UpdateModeItem(user);
    data._weaponIDs[static_cast<std::size_t>(eEquipSlot::MODEITEMSLOT1)] =
        ItemManager::GetFixedItemID(eFixedItem::Syringe);
    return data;
}

void ABRGameMode::DownloadResource(const QivData::MapInfoTable::Info& map) {
    GameMode::DownloadResource(map);
    auto& sounds = Define::SoundMgr();
    for (const auto item : {eFixedItem::Syringe, eFixedItem::GLM_revolver, eFixedItem::RPG_7})
        IngameLoader::Instance().DownLoadWeaponDatas(ItemManager::GetFixedItemID(item));
    for (const char* const sound : {"sound_zombie_bgm_ingame", "sound_zombie_bgm_end"})
        sounds.Download(sound, false);

    const auto* const rounds = GameData::getZombieRoundInfoTable();
    const auto* const waves = GameData::getZombieWaveInfoTable();
    const auto* const zombies = GameData::getZombieInfoTable();
    if (!rounds || !waves || !zombies) return;
    std::vector<int> kinds;
    for (const auto* const round : rounds->GetAllItemSameID(map.ID, GameRoom::currentRoomInfo().RO.D)) {
        if (!round->BGM.empty() && round->BGM != "NONE") sounds.Download(round->BGM, false);
        for (const std::string* const list : {&round->Round1, &round->Round2, &round->Round3, &round->Round4,
                                              &round->Round5, &round->HiddenRound})
            for (const int wave : DataUtil::SplitValueBy(*list))
                if (const auto* const row = waves->GetItem(wave))
                    AIManager::StringToUniqueIntList(row->MobList, kinds, true);
    }
    for (const int kind : kinds) {
        const auto* const row = zombies->GetItem(kind);
        if (!row) continue;
        Define::TextureMgr().Download(row->ThumbNail, {});
        Define::QivGVModelFactory().DownloadZombie(row->BundleName);
        for (const std::string& sound : DataUtil::StringToList(row->Sounds)) sounds.Download(sound, false);
    }
}

// ---- pushes ----

void ABRGameMode::RegisterPacketMessages() {
    GameMode::RegisterPacketMessages();
    using Mode = ABRGameMode;

    Listen(
        "SYNC_CHANGE_MONSTER_PICK",
        +[](Mode&, const SYNC_CHANGE_MONSTER_PICK& m) { AIManager::Instance()->ChangeMonsterPic(m.mpi); });
    Listen(
        "SYNC_RAID_MONSTER_INFO", +[](Mode& mode, const SYNC_RAID_MONSTER_INFO& m) {
            mode.OnRecevieSetRoundStart();
            const auto manager = AIManager::Instance();
            ++AIManager::CurrentRound();
            manager->RunCoroutine(manager->DoOneRound(m.ml));
        });
    Listen(
        "SYNC_RAID_MONSETER_DIE",
        +[](Mode&, const SYNC_RAID_MONSETER_DIE& m) { AIManager::Instance()->OnDieZombie(m.UID); });
    Listen(
        "SYNC_RAID_MONSTER_DAMAGE", +[](Mode&, const SYNC_RAID_MONSTER_DAMAGE& m) {
            AIManager::Instance()->OnZombieGotDamage(m.UID, m.AI, m.MD, m.MH, m.WID);
        });

    // ---- what players do, and what is done to them ----

    Listen(
        "SYNC_RAID_SUPPLY",
        +[](Mode& mode, const SYNC_RAID_SUPPLY& m) { mode.OnRaidSupply(m.CI, m.T, m.V, m.V1); });
    Listen(
        "SYNC_RAID_FIRE", +[](Mode& mode, const SYNC_RAID_FIRE& m) {
            if (mode.IsLocalPlayer(m.charIndex)) return;
            const std::vector<glm::vec3> directions(m.shotDirList.begin(), m.shotDirList.end());
            GameCameraManager::Instance().OnFire(m.charIndex, directions);
            mode.OnRecevieSetFire(m.charIndex, m.weaponIndex, directions);
        });
    Listen(
        "SYNC_RAID_DAMAGE", +[](Mode& mode, const SYNC_RAID_DAMAGE& m) { mode.OnRaidDamage(m.VI, m.D); });
    Listen(
        "SYNC_USE_SUPPLY_ITEM",
        +[](Mode& mode, const SYNC_USE_SUPPLY_ITEM& m) { mode.OnUseSupplyItem(m.CI, m.T, m.V, m.C); });
    Game_Interwork::onLifeChange() = {this, &ABRGameMode::OnLifeChange};
}

void ABRGameMode::OnMsgSCPlayerIn(Hub& hub, const Push& push) {
    const auto in = QivSignalR::ReadPush<SYNC_PLAYER_IN>(push);
    playerDatas()[in.UKey]._revivalCoinCount = in.RF;
    GameMode::OnMsgSCPlayerIn(hub, push);
}

void ABRGameMode::OnRaidSupply(int charIndex, int type, int value, int weapon) {
    constexpr int kSpecialWeapon = 1;
    QivLog::LogError(Format("SYNC_RAID_SUPPLY {0} {1} {2} {3}", charIndex, type, value, weapon));
    if (type != kSpecialWeapon) return;
    AIManager::RemoveSupply(value);
    if (const Player player = Get3rdPlayer(charIndex)) player->ChangeWeapon(weapon);
}

void ABRGameMode::OnUseSupplyItem(int charIndex, int type, int value, int coins) {
    enum { Heal = 1, Revive };
    const Player player = Get3rdPlayer(charIndex);
    if (player && type == Heal) player->replicationData._hp = value;
    if (player && type == Revive) playerDatas()[player->ukey]._revivalCoinCount = coins;
}

void ABRGameMode::OnLifeChange(int charIdx, int value, std::int64_t itemUID) {
    if (const Player player = Get3rdPlayer(charIdx)) player->replicationData._hp = value;
    const auto mine = IsLocalPlayer(charIdx) ? LocalPlayer() : nullptr;
    if (!mine) return;
    const auto item = ItemManager::Instance().GetItem(itemUID);
    mine->OnLifeChange(!item || item->ItemCount == 0);
}

void ABRGameMode::OnRaidDamage(int victim, int damage) {
    if (!IsLocalPlayer(victim)) return;
    _gamePlayer->OnDamage(-1);
    MatchEvents::Instance().damageTaken(victim, damage, -1);
}

// Zombies have numbers like players, but no names: he falls by himself.
void ABRGameMode::OnRecevieSetDie(int charIndex, int /*killerIndex*/, int killWeaponIndex, int hitNode) {
    GameMode::OnRecevieSetDie(charIndex, charIndex, killWeaponIndex, hitNode);
}

// ---- who does how well ----

bool ABRGameMode::SortUserByScore(const Player& a, const Player& b) {
    return a->replicationData._score > b->replicationData._score;
}

void ABRGameMode::UpdateUserRank() {
    GameMode::UpdateUserRank();
    UserRank.clear();
    for (const auto& [index, player] : _3rdPlayers)
        if (player && player->team != Game3rdPlayer::OBSERVER_TEAM) UserRank.push_back(player);
    std::ranges::sort(UserRank, &SortUserByScore);
    PVE::RaidEvents::Instance().table(UserRank);
    PVE::RaidEvents::Instance().rankingChanged(UserRank);
}

int ABRGameMode::GetAllScore() const {
    int sum = 0;
    for (const auto& [index, player] : _3rdPlayers)
        if (player) sum += player->replicationData._score;
    return sum;
}

// ---- what they do ----

// The server counts the kinds of supplies otherwise than the maps.
void ABRGameMode::SendSupply(int /*playerIndex*/, int supplyType, int supplyValue, int supplyIndex) {
    enum { Crate, Ammunition, SpecialWeapon };
    const auto player = LocalPlayer();
    if (!player) return;
    if (supplyType == Crate) Game_Interwork::update_UPDATE_SUPLY(0, supplyIndex, 0);
    if (supplyType == Ammunition && player->GetCurWeapon())
        Game_Interwork::update_UPDATE_SUPLY(2, player->GetCurWeapon()->weaponItemID, 0);
    if (supplyType != SpecialWeapon || !WeaponButeManager::GetWeaponInfo(supplyValue)) return;
    player->isUsingSpecialWeapon = true;
    Game_Interwork::update_UPDATE_SUPLY(1, supplyIndex, supplyValue);
}

// The blade reports like a gun: one blow, one zombie.
void ABRGameMode::SendKnifeAttack(Game3rdPlayer& sender, int, int weaponIndex, int hitCharIndex, int hitNode,
                                  const glm::vec3& shotDir) {
    const auto mine = LocalPlayer();
    const auto manager = AIManager::Instance();
    const auto zombie = manager ? manager->GetZombieByUID(hitCharIndex) : nullptr;
    const auto box = zombie ? zombie->GetHitBox(static_cast<eHitBoxType>(hitNode)) : nullptr;
    if (!mine || !box) return;
    AttackRayResult hit;
    hit.point = box->Owner().Global().position;
    hit.hitLayer = box->Owner().layer;
    hit.hitCharIndex = static_cast<std::int16_t>(hitCharIndex);
    hit.hitNodeType = box->type;
    if (!mine->HitZombie(hit, sender.GetEyePos())) return;
    FIREBULLETINFO blow;
    blow.shotDir = shotDir;
    blow.hitCharIndex = AttackRayResult::NOBODY;
    blow.hitNodeType = static_cast<std::int16_t>(hitNode);
    Game_Interwork::update_UPDATE_RAID_FIRE(mine->GetPlayerIndex(), weaponIndex, {hit.hitCharIndex}, {blow});
}

std::vector<std::int16_t> ABRGameMode::CheckAIBomb(int attacker, const WEAPONINFO& wi,
                                                   const glm::vec3& Expos) {
    constexpr glm::vec3 kChest{0, 2.5f, 0};
    const auto manager = AIManager::Instance();
    std::vector<std::int16_t> hurt;
    if (!IsLocalPlayer(attacker) || !manager) return hurt;
    for (const auto& [uid, zombie] : manager->GetZombieDict()) {
        if (!zombie || zombie->IsDead()) continue;
        const glm::vec3 way = zombie->Owner().Global().position + kChest - Expos;
        const float distance = glm::length(way);
        if (distance > wi.fRange) continue;
        const Hit wall = CastRay(Expos, way, distance, World::current->layers.Mask({"WorldModel"}));
        if (BlocksBlast(wall) || !DealsBlastDamage(wi, distance)) continue;
        hurt.push_back(static_cast<std::int16_t>(uid));
        zombie->OnHit(wi.weaponItemID, attacker, eHitBoxType::Body, 0, -1);
    }
    if (!hurt.empty()) Game_Interwork::update_UPDATE_RAID_FIRE(attacker, wi.weaponItemID, hurt, {});
    return hurt;
}
