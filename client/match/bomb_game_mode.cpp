#include "client/match/bomb_game_mode.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/items/model/item_manager.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/ingame_loader.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/room_info.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;

namespace {

using enum ObjectMarkType;

constexpr eEquipSlot kC4Slot = eEquipSlot::MODEITEMSLOT1;

int C4Item() { return ItemManager::GetFixedItemID(eFixedItem::C4); }

}  // namespace

BombGameMode::BombGameMode() = default;
BombGameMode::~BombGameMode() = default;

BombGameMode* BombGameMode::Current() {
    const auto client = Define::QivClient();
    return client ? dynamic_cast<BombGameMode*>(client->GetGameMode()) : nullptr;
}

void BombGameMode::AddGamePlayerComponent(SceneObject& object) { _gamePlayer = object.Add<BombGamePlayer>(); }
Owned<Game3rdPlayer> BombGameMode::Create3rdPlayer() {
    return Owned<Game3rdPlayer>(new BombGame3rdPlayer(*this));
}

Ref<BombGamePlayer> BombGameMode::GetBombPlayer() const {
    return dynamic_cast<BombGamePlayer*>(_gamePlayer.Get());
}

Ref<SceneObject> BombGameMode::GetDroppedC4Transform() const {
    return dropedC4 ? &dropedC4->Owner() : nullptr;
}

// ---- the world ----

void BombGameMode::EnterWorld() {
    GameMode::EnterWorld();
    dropedC4 = Create("C4")->Add<C4Script>();
    dropedC4->Init();
    MatchEvents& view = MatchEvents::Instance();
    view.objectMarkerCreated(BombSiteA, World::current->Find("BombSite1"), true);
    view.objectMarkerCreated(BombSiteB, World::current->Find("BombSite2"), true);
    view.objectMarkerCreated(PlacedC4, GetDroppedC4Transform(), false);
    view.objectMarkerCreated(DropedC4, GetDroppedC4Transform(), false);
}

void BombGameMode::ExitWorld() {
    GameMode::ExitWorld();
    ResetBomb();
    if (dropedC4) Destroy(&dropedC4->Owner());
    dropedC4 = nullptr;
}

// Whoever sees the ticking bomb first tells the others where it is.
void BombGameMode::Update() {
    GameMode::Update();
    if (IsReceiveFindOutC4 || !_gamePlayer || _gamePlayer->GetDeadState()) return;
    if (!dropedC4 || !dropedC4->IsPlanted() || !dropedC4->IsVisible()) return;
    IsReceiveFindOutC4 = true;
    const Pose& pose = dropedC4->Owner().Global();
    Game_Interwork::update_FIND_OUT_C4(_curBombSite, pose.position, ToEuler(pose.rotation));
}

// ---- equipment: everybody can carry it ----

GameMode::PlayerData& BombGameMode::UpdateModeItem(
    const QivServerCommon::LobbyProtocol::UserEquipData& user) {
    PlayerData& data = GameMode::UpdateModeItem(user);
    data._weaponIDs[static_cast<std::size_t>(kC4Slot)] = C4Item();
    return data;
}

void BombGameMode::DownloadResource(const QivData::MapInfoTable::Info& map) {
    GameMode::DownloadResource(map);
    IngameLoader::Instance().DownLoadWeaponDatas(C4Item());
}

void BombGameMode::OnRecevieSetPlayerIn(const std::string& uKey, int charIndex, int characterID, int team,
                                        const std::string& nickName, int respawnTime,
                                        const WeaponList& equipWeaponList) {
    WeaponList weapons = equipWeaponList;
    auto& c4 = weapons.emplace_back();
    c4.ES = static_cast<int>(kC4Slot);
    c4.WID = C4Item();
    c4.CMA = c4.MG = 1;
    GameMode::OnRecevieSetPlayerIn(uKey, charIndex, characterID, team, nickName, respawnTime, weapons);
}

// ---- pushes ----

void BombGameMode::RegisterPacketMessages() {
    GameMode::RegisterPacketMessages();
    using Mode = BombGameMode;

    Listen(
        "SYNC_FINISH_SETUP_C4",
        +[](Mode& mode, const SYNC_FINISH_SETUP_C4& m) { mode.OnSetC4(m.Pos, m.bombTime, m.SI); });
    Listen(
        "SYNC_GET_DROP_C4", +[](Mode& mode, const SYNC_GET_DROP_C4& m) { mode.OnGetC4(m.CI); });
    Listen(
        "SYNC_DROP_C4_POS", +[](Mode& mode, const SYNC_DROP_C4_POS& m) {
            const glm::vec3 velocity = m.Pos.vVel;
            if (velocity != glm::vec3(0)) mode.c4HavePlayerIndex = NOBODY;
            mode.OnC4Dropped(m.Pos.vP, velocity, m.CI);
        });
    Listen(
        "SYNC_ROUND_END", +[](Mode& mode, const SYNC_ROUND_END& m) {
            constexpr int kExploded = 1;
            mode.OnRecevieSetRoundEnd();
            mode.RedTeamScore = m.teamAScore;
            mode.BlueTeamScore = m.teamBScore;
            mode.OnRoundEnd(m.winTeam, m.EndType == kExploded, m.ATS);
        });
    Listen(
        "SYNC_FINISH_DEFUSE_C4", +[](Mode& mode, const SYNC_FINISH_DEFUSE_C4&) { mode.OnDefuseC4(); });
    Listen(
        "SYNC_FIND_OUT_C4", +[](Mode& mode, const SYNC_FIND_OUT_C4&) {
            mode.IsReceiveFindOutC4 = mode._curBombSite != BOBMSITE_NONE;  // not of the round before
        });
    Listen(
        "SYNC_START_DEFUSE_C4", +[](Mode& mode, const SYNC_START_DEFUSE_C4&) {
            if (mode.dropedC4) mode.dropedC4->PlayDiffuseSound();
        });
    Listen(
        "SYNC_CANCEL_DEFUSE_C4", +[](Mode& mode, const SYNC_CANCEL_DEFUSE_C4&) {
            if (mode.dropedC4) mode.dropedC4->StopDiffuseSound();
        });
    Listen(
        "SYNC_BLASTING_MODE_STATE_INFO", +[](Mode& mode, const SYNC_BLASTING_MODE_STATE_INFO& m) {
            mode._bombState = std::make_unique<BombState>(m);
        });
}

// ---- who carries it ----

void BombGameMode::GetC4() { Game_Interwork::update_GET_DROP_C4(); }

void BombGameMode::SetCarrier(int playerIndex) {
    if (dropedC4) dropedC4->Hide();
    MatchEvents::Instance().objectMarkerToggled(DropedC4, false);
    c4HavePlayerIndex = playerIndex;
    MatchEvents::Instance().bombCarryingChanged(IsLocalPlayer(playerIndex));
    UpdateC4Slot();
}

// Everybody has the slot, and only the one who carries it the bomb.
void BombGameMode::UpdateC4Slot() {
    const auto player = GetBombPlayer();
    if (player && player->GetMy3rdPlayer())
        player->weaponSlotMgr()->SetEnable(IsLocalPlayer(c4HavePlayerIndex), kC4Slot);
}

void BombGameMode::OnGetC4(int playerIndex) {
    SetCarrier(playerIndex);
    const Player record = Get3rdPlayer(playerIndex);
    if (!record) return;
    if (!IsLocalPlayer(playerIndex)) return record->ChangeWeapon(C4Item());

    GetBombPlayer()->SendChangeWeaponSlot(kC4Slot);
    OnVisibleGVModel(record, false);
}

void BombGameMode::SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& _pos,
                              const glm::vec3& _vel, const glm::quat& _rot) {
    c4HavePlayerIndex = NOBODY;
    GameMode::SendDropC4(sender, nextEquipSlot, _pos, _vel, _rot);
}

void BombGameMode::OnC4Dropped(const glm::vec3& place, const glm::vec3& velocity, int thrower) {
    MatchEvents::Instance().bombCarryingChanged(false);
    if (!dropedC4) return;
    if (velocity != glm::vec3(0))
        dropedC4->Throw(place, velocity, IsLocalPlayer(thrower));
    else
        dropedC4->Drop(place);
    const auto player = GetBombPlayer();
    if (player && player->PlayerRule == BombGamePlayer::BombRule::Attack)
        MatchEvents::Instance().objectMarkerToggled(DropedC4, true);
}

// ---- planted, defused, exploded ----

void BombGameMode::OnSetC4(const glm::vec3& pos, float BombTime, int BombSite) {
    MatchEvents::Instance().bombCarryingChanged(false);
    c4HavePlayerIndex = NOBODY;
    _curBombSite = static_cast<eBombSite>(BombSite);
    UpdateC4Slot();
    _explosionTime = std::numeric_limits<double>::infinity();
    UpdateBombTimer(BombTime);
    if (dropedC4) dropedC4->Setup(pos);
    const auto player = GetBombPlayer();
    if (player) player->PutAwayC4();  // he may have taken it up again meanwhile
    if (player && player->PlayerRule == BombGamePlayer::BombRule::Attack) {
        MatchEvents::Instance().objectMarkerToggled(PlacedC4, true);
        if (_curBombSite == BOBMSITE_B) MatchEvents::Instance().objectMarkerToggled(BombSiteA, false);
        if (_curBombSite == BOBMSITE_A) MatchEvents::Instance().objectMarkerToggled(BombSiteB, false);
    }
    _c4PlacedBGM = Define::SoundMgr().PlayBgm("eu_defeat");
}

// What is told of it may come late, but never early.
void BombGameMode::UpdateBombTimer(float seconds) {
    constexpr double kMoment = 0.1;
    const double explodes = World::current->clock.realTime + seconds;
    if (explodes > _explosionTime - kMoment) return;
    _explosionTime = explodes;
    MatchEvents::Instance().bombTimerStarted(seconds);
}

void BombGameMode::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    GameMode::OnRecevieSetGameReplicationInfo(type, value1, value2);
    if (type == eBombRemainTime && _curBombSite != BOBMSITE_NONE) UpdateBombTimer(static_cast<float>(value1));
}

void BombGameMode::ResetBomb() {
    if (dropedC4) dropedC4->Hide();
    _curBombSite = BOBMSITE_NONE;
    IsReceiveFindOutC4 = false;
    if (const auto music = std::exchange(_c4PlacedBGM, nullptr)) music->_audioSource->Stop();
}

void BombGameMode::OnDefuseC4() {
    ResetBomb();
    MatchEvents::Instance().objectMarkerToggled(PlacedC4, false);
}

// ---- rounds ----

void BombGameMode::OnMsgSCRoundStartReady(Hub& hub, const Push& push) {
    GameMode::OnMsgSCRoundStartReady(hub, push);
    OnGetC4(QivSignalR::ReadPush<SYNC_ROUND_START_READY>(push).HBCI);
}

void BombGameMode::OnRoundEnd(int winTeam, bool exploded, int attackTeam) {
    if (exploded && dropedC4) {
        Define::EffectManager().Spawn(eEventName::C4Explosion, dropedC4->Owner().Global().position,
                                      {1, 0, 0, 0}, 1);
        Define::SoundMgr().PlaySound("sound_c4_explosion", {}, false);
    }
    StopBombActions();
    ResetBomb();
    const bool changesSides = std::exchange(currentAttackTeam, attackTeam) != attackTeam;
    if (changesSides) ChangeRule();
    MatchEvents::Instance().bombTimerStopped();
    MatchEvents::Instance().roundEnded(winTeam, changesSides);
    for (const auto& [mark, shown] :
         {std::pair(BombSiteA, true), {BombSiteB, true}, {PlacedC4, false}, {DropedC4, false}})
        MatchEvents::Instance().objectMarkerToggled(mark, shown);
    PlayRoundEndBGM(winTeam);
}

// What he had begun ends with the round; his progress bar must not finish it in the next one.
void BombGameMode::StopBombActions() {
    const auto player = GetBombPlayer();
    if (!player) return;
    const bool planted = player->playerBombState == BombGamePlayer::PLAYER_BOMB_SETUP;
    player->SetToCancleState();
    if (planted) player->ChangePreWeapon();
}

void BombGameMode::ChangeRule() {
    using enum BombGamePlayer::BombRule;
    if (const auto player = GetBombPlayer())
        player->PlayerRule = player->team == Game3rdPlayer::OBSERVER_TEAM ? Max
                             : player->team == currentAttackTeam          ? Attack
                                                                          : Defense;
}

// ---- players ----

void BombGameMode::OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) {
    GameMode::OnRecevieSetEnterMyInfo(charIndex, team, nickName);
    ChangeRule();  // team A begins as the attackers
}

// With all the slots that he came with. Who comes late, or is helped up, hears nothing of the bomb after it.
void BombGameMode::OnRecevieSetRespawn(int charIndex, const glm::vec3& vPos, float superModeTime) {
    GameMode::OnRecevieSetRespawn(charIndex, vPos, superModeTime);
    if (IsLocalPlayer(charIndex)) UpdateC4Slot();
}

glm::vec3 BombGameMode::GetLookPosOnSpawn(int team, int index) const {
    return GameMode::GetLookPosOnSpawn(team == currentAttackTeam ? 0 : 1, index);
}

void BombGameMode::OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponIndex, int hitNode) {
    GameMode::OnRecevieSetDie(charIndex, killerIndex, killWeaponIndex, hitNode);
    if (!IsLocalPlayer(charIndex)) return;
    MatchEvents::Instance().observingStarted();
    const auto player = GetBombPlayer();
    if (player && player->playerBombState != BombGamePlayer::PLAYER_BOMB_NONE)
        MatchEvents::Instance().progressEnded();
}

void BombGameMode::ObserveAfterDeath(const Player&) {
    if (ObserveTeammates() || _curBombSite == BOBMSITE_NONE) return;
    GameCameraManager::Instance().SetCameraMode(GameCameraManager::CameraState::BombCam);
    MatchEvents::Instance().nobodyToObserve();
}

// Between rounds there is no bomb, and nothing has been said of one.
void BombGameMode::ApplySnapshot(const GameSnapshotInfo& match) {
    currentAttackTeam = match.TS ? 1 : 0;
    ChangeRule();
    GameMode::ApplySnapshot(match);
    SetCarrier(NOBODY);
    const auto bomb = std::exchange(_bombState, nullptr);
    if (!bomb) return;
    const glm::vec3 place(bomb->PX, bomb->PY, bomb->PZ);
    const bool isPlanted = bomb->BS >= BOBMSITE_A && bomb->BS <= BOBMSITE_C;
    if (isPlanted) {
        OnSetC4(place, static_cast<float>(bomb->RBT), bomb->BS);
        IsReceiveFindOutC4 = bomb->FO;
    } else if (bomb->BS == BOBMSITE_NONE) {
        bomb->HBCI < 0 ? OnC4Dropped(place, {0, -1, 0}, NOBODY) : SetCarrier(bomb->HBCI);
    }
}
