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

// Markers of the HUD that show where the bomb and the bomb sites are.
constexpr ObjectMarkType kPlantedBombMarker = ObjectMarkType::PlacedC4;
constexpr ObjectMarkType kDroppedBombMarker = ObjectMarkType::DropedC4;
constexpr ObjectMarkType kSiteAMarker = ObjectMarkType::BombSiteA, kSiteBMarker = ObjectMarkType::BombSiteB;

void ShowMarker(ObjectMarkType marker) { MatchEvents::Instance().objectMarkerToggled(marker, true); }
void HideMarker(ObjectMarkType marker) { MatchEvents::Instance().objectMarkerToggled(marker, false); }

constexpr eBombSite kNoBombSite = BOBMSITE_NONE;  // the bomb isn't planted
constexpr eBombSite kBombSiteA = BOBMSITE_A, kBombSiteB = BOBMSITE_B, kBombSiteC = BOBMSITE_C;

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

Ref<BombGamePlayer> BombGameMode::LocalBombPlayer() const {
    return dynamic_cast<BombGamePlayer*>(_gamePlayer.Get());
}

Ref<SceneObject> BombGameMode::GetDroppedC4Transform() const {
    return dropedC4 ? &dropedC4->Owner() : nullptr;
}

// ---- entering and leaving the match ----

// Starts the match as in all modes, then creates the bomb, which is hidden while a player carries it, and the
// markers by which the HUD shows where the bomb sites and the bomb are.
void BombGameMode::EnterWorld() {
    GameMode::EnterWorld();
    dropedC4 = Create("C4")->Add<C4Script>();  // the bomb
    Bomb()->Init();
    const Ref<SceneObject> bomb = &Bomb()->Owner();
    MatchEvents& events = MatchEvents::Instance();
    constexpr bool kIsShown = true, kIsHidden = false;
    events.objectMarkerCreated(kSiteAMarker, World::current->Find("BombSite1"), kIsShown);
    events.objectMarkerCreated(kSiteBMarker, World::current->Find("BombSite2"), kIsShown);
    events.objectMarkerCreated(kPlantedBombMarker, bomb, kIsHidden);
    events.objectMarkerCreated(kDroppedBombMarker, bomb, kIsHidden);
}

void BombGameMode::ExitWorld() {
    GameMode::ExitWorld();
    ResetBomb();
    if (Bomb()) Destroy(&Bomb()->Owner());
    dropedC4 = nullptr;
}

// Tells the server when the living local player sees the planted bomb, unless another player has reported it.
void BombGameMode::Update() {
    GameMode::Update();
    const bool isPlayerAlive = _gamePlayer && !_gamePlayer->GetDeadState();
    const auto& bomb = Bomb();
    if (IsBombDiscovered() || !isPlayerAlive) return;
    const bool isBombInView = bomb && bomb->IsPlanted() && bomb->IsVisible();
    if (!isBombInView) return;
    // Set without waiting for the server's answer, otherwise each frame would send another message.
    SetBombDiscovered(true);
    const Pose& pose = bomb->Owner().WorldPose();
    Game_Interwork::update_FIND_OUT_C4(_curBombSite, pose.position, ToEuler(pose.rotation));
}

// ---- equipment: every player has a slot for the bomb ----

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

// Every player gets the bomb's weapon slot on joining, but only the bomb's carrier can select it.
void BombGameMode::OnRecevieSetPlayerIn(const std::string& userKey, int playerIndex, int characterItemID,
                                        int team, const std::string& nickname, int respawnMilliseconds,
                                        const WeaponList& weapons) {
    constexpr int kReserveAmmo = 1, kMagazineSize = 1;  // a single bomb
    WeaponList weaponsWithBomb = weapons;
    weaponsWithBomb.push_back(
        MakeWeaponEntry(static_cast<int>(kC4Slot), C4Item(), kReserveAmmo, kMagazineSize));
    GameMode::OnRecevieSetPlayerIn(userKey, playerIndex, characterItemID, team, nickname, respawnMilliseconds,
                                   weaponsWithBomb);
}

// ---- messages from the server ----

// The handlers of messages about the bomb.
struct BombGameMode::BombPushHandlers {
    // The local player joins a running match. The server sends the bomb's state first and the other data of
    // the match after that, so the bomb's state is kept until ApplySnapshot().
    static void OnBombStateReceived(BombGameMode& mode, const SYNC_BLASTING_MODE_STATE_INFO& message) {
        mode._bombState = std::make_unique<BombState>(message);
    }

    static void OnBombPickedUp(BombGameMode& mode, const SYNC_GET_DROP_C4& message) {
        mode.OnGetC4(message.CarrierIndex());
    }

    static void OnBombDropped(BombGameMode& mode, const SYNC_DROP_C4_POS& message) {
        const int throwerIndex = message.PlayerIndex();
        const glm::vec3 position = message.Pos.Position(), velocity = message.Pos.vVel;
        const bool isThrown = velocity != glm::vec3(0);
        if (isThrown) mode.c4HavePlayerIndex = NOBODY;
        mode.OnC4Dropped(position, velocity, throwerIndex);
    }

    static void OnBombPlanted(BombGameMode& mode, const SYNC_FINISH_SETUP_C4& message) {
        const glm::vec3 position = message.Pos;
        const float secondsLeft = message.bombTime;
        mode.OnSetC4(position, secondsLeft, message.BombSite());
    }

    static void OnBombDefused(BombGameMode& mode, const SYNC_FINISH_DEFUSE_C4&) { mode.OnDefuseC4(); }

    // A player has seen the planted bomb. A late message about the bomb of the last round has no effect.
    static void OnBombDiscovered(BombGameMode& mode, const SYNC_FIND_OUT_C4&) {
        const bool isPlanted = mode._curBombSite != kNoBombSite;
        mode.SetBombDiscovered(isPlanted);
    }

    static void OnDefusingStarted(BombGameMode& mode, const SYNC_START_DEFUSE_C4&) {
        const auto& plantedBomb = mode.Bomb();
        if (plantedBomb) plantedBomb->PlayDiffuseSound();
    }

    static void OnDefusingCancelled(BombGameMode& mode, const SYNC_CANCEL_DEFUSE_C4&) {
        const auto& plantedBomb = mode.Bomb();
        if (plantedBomb) plantedBomb->StopDiffuseSound();
    }
};

// Subscribes to the messages of all modes, and to those about the bomb.
void BombGameMode::RegisterPacketMessages() {
    GameMode::RegisterPacketMessages();
    SubscribeToCarryingPushes();
    SubscribeToPlantingPushes();
    Listen("SYNC_ROUND_END", &BombGameMode::OnRoundEndMessage);
    Listen("SYNC_BLASTING_MODE_STATE_INFO", &BombPushHandlers::OnBombStateReceived);
}

// Subscribes to messages about who carries the bomb, and where it is dropped.
void BombGameMode::SubscribeToCarryingPushes() {
    Listen("SYNC_GET_DROP_C4", &BombPushHandlers::OnBombPickedUp);
    Listen("SYNC_DROP_C4_POS", &BombPushHandlers::OnBombDropped);
}

// Subscribes to messages about the bomb being planted, discovered and defused. The bomb is discovered when a
// player has seen it; after that, no client reports it again.
void BombGameMode::SubscribeToPlantingPushes() {
    Listen("SYNC_FINISH_SETUP_C4", &BombPushHandlers::OnBombPlanted);
    Listen("SYNC_FINISH_DEFUSE_C4", &BombPushHandlers::OnBombDefused);
    Listen("SYNC_FIND_OUT_C4", &BombPushHandlers::OnBombDiscovered);
    Listen("SYNC_START_DEFUSE_C4", &BombPushHandlers::OnDefusingStarted);
    Listen("SYNC_CANCEL_DEFUSE_C4", &BombPushHandlers::OnDefusingCancelled);
}

// ---- the bomb is carried, dropped or thrown ----

void BombGameMode::GetC4() { Game_Interwork::update_GET_DROP_C4(); }

// Sets which player carries the bomb. `playerIndex` is NOBODY if no player does.
void BombGameMode::SetCarrier(int playerIndex) {
    if (Bomb()) Bomb()->Hide();
    HideMarker(kDroppedBombMarker);
    c4HavePlayerIndex = playerIndex;  // index of the player who carries the bomb
    MatchEvents::Instance().bombCarryingChanged(IsLocalPlayer(playerIndex));
    UpdateC4Slot();
}

// The local player can select the bomb's slot only while carrying the bomb.
void BombGameMode::UpdateC4Slot() {
    const auto player = LocalBombPlayer();
    if (player && player->GetMy3rdPlayer())
        player->weaponSlotMgr()->SetEnable(IsLocalPlayer(c4HavePlayerIndex), kC4Slot);
}

// A player has picked up the bomb, or got it at the start of the round, and takes it in hand.
void BombGameMode::GiveBombTo(int playerIndex) {
    SetCarrier(playerIndex);
    const Player carrier = Get3rdPlayer(playerIndex);
    if (!carrier) return;
    if (!IsLocalPlayer(playerIndex)) return carrier->ChangeWeapon(C4Item());

    LocalBombPlayer()->SendChangeWeaponSlot(kC4Slot);
    SetPlayerModelVisible(carrier, false);  // the local player's own body would cover the view
}

void BombGameMode::SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& position,
                              const glm::vec3& velocity, const glm::quat& rotation) {
    c4HavePlayerIndex = NOBODY;
    GameMode::SendDropC4(sender, nextEquipSlot, position, velocity, rotation);
}

// Shows the bomb that a player has thrown or dropped. Only attackers see a marker at the bomb.
void BombGameMode::OnC4Dropped(const glm::vec3& position, const glm::vec3& velocity, int throwerIndex) {
    MatchEvents::Instance().bombCarryingChanged(false);
    const auto& bomb = Bomb();
    if (!bomb) return;
    const bool isThrown = velocity != glm::vec3(0);
    if (isThrown)
        bomb->Throw(position, velocity, IsLocalPlayer(throwerIndex));
    else
        bomb->Drop(position);
    if (IsAttacker()) ShowMarker(kDroppedBombMarker);
}

// Whether the local player belongs to the team that plants.
bool BombGameMode::IsAttacker() const {
    const auto player = LocalBombPlayer();
    return player && player->PlayerRule == BombGamePlayer::BombRule::Attack;
}

// ---- the bomb is planted or defused ----

namespace {

// Shows attackers where the planted bomb is, and hides the marker of the other bomb site.
void MarkPlantedBomb(eBombSite bombSite) {
    ShowMarker(kPlantedBombMarker);
    if (bombSite == kBombSiteB) HideMarker(kSiteAMarker);
    if (bombSite == kBombSiteA) HideMarker(kSiteBMarker);
}

// A new round begins with markers at both bomb sites, but none at the bomb.
void ResetMarkers() {
    ShowMarker(kSiteAMarker);
    ShowMarker(kSiteBMarker);
    HideMarker(kPlantedBombMarker);
    HideMarker(kDroppedBombMarker);
}

}  // namespace

void BombGameMode::OnSetC4(const glm::vec3& position, float secondsLeft, int bombSite) {
    ShowPlantedBomb(position, secondsLeft, static_cast<eBombSite>(bombSite));
}

// A player has planted the bomb: shows it at the bomb site, and starts the countdown to its explosion. Music
// plays until the bomb explodes or is defused.
void BombGameMode::ShowPlantedBomb(const glm::vec3& position, float secondsLeft, eBombSite bombSite) {
    constexpr const char* kPlantedBombMusic = "eu_defeat";
    _curBombSite = bombSite;
    TakeBombFromCarrier();
    StartBombTimer(secondsLeft);
    if (Bomb()) Bomb()->Setup(position);
    const auto localPlayer = LocalBombPlayer();
    if (localPlayer) localPlayer->PutAwayC4();  // if the local player still holds the bomb
    if (IsAttacker()) MarkPlantedBomb(bombSite);
    _c4PlacedBGM = Define::SoundMgr().PlayBgm(kPlantedBombMusic);
}

void BombGameMode::TakeBombFromCarrier() {
    MatchEvents::Instance().bombCarryingChanged(false);
    c4HavePlayerIndex = NOBODY;
    UpdateC4Slot();
}

void BombGameMode::StartBombTimer(float secondsLeft) {
    _explosionTime = World::current->clock.realTime + secondsLeft;
    MatchEvents::Instance().bombTimerStarted(secondsLeft);
}

// Corrects the countdown to the explosion. A message with the remaining time can be delayed, and then
// promises more time than there is. So only messages that bring the explosion nearer are believed.
void BombGameMode::UpdateBombTimer(float secondsLeft) {
    constexpr double kMinCorrection = 0.1;  // seconds
    const double explosionTime = World::current->clock.realTime + secondsLeft;
    const bool bringsExplosionNearer = !(explosionTime > _explosionTime - kMinCorrection);
    if (bringsExplosionNearer) StartBombTimer(secondsLeft);
}

void BombGameMode::OnRecevieSetGameReplicationInfo(int type, int value1, int value2) {
    GameMode::OnRecevieSetGameReplicationInfo(type, value1, value2);
    if (type == eBombRemainTime && _curBombSite != kNoBombSite) UpdateBombTimer(static_cast<float>(value1));
}

// Forgets the planted bomb, after it was defused or at the end of the round: hides it and stops its music.
void BombGameMode::ResetBomb() {
    if (Bomb()) Bomb()->Hide();
    _curBombSite = kNoBombSite;
    SetBombDiscovered(false);
    const auto music = _c4PlacedBGM;
    _c4PlacedBGM = nullptr;
    if (music) music->_audioSource->Stop();
}

void BombGameMode::OnDefuseC4() {
    ResetBomb();
    HideMarker(kPlantedBombMarker);
}

// ---- rounds ----

void BombGameMode::OnMsgSCRoundStartReady(Hub& hub, const Push& push) {
    GameMode::OnMsgSCRoundStartReady(hub, push);
    const int carrierIndex = QivSignalR::ReadPush<SYNC_ROUND_START_READY>(push).BombCarrierIndex();
    GiveBombTo(carrierIndex);
}

// The server has ended the round, because the bomb has exploded or was defused, for example.
void BombGameMode::OnRoundEndMessage(BombGameMode& mode, const SYNC_ROUND_END& message) {
    constexpr int kBombExploded = 1;
    const bool hasBombExploded = message.EndType == kBombExploded;
    const int nextAttackTeam = message.NextAttackingTeam();
    mode.OnRecevieSetRoundEnd();
    mode.RedTeamScore = message.teamAScore;
    mode.BlueTeamScore = message.teamBScore;
    mode.OnRoundEnd(message.winTeam, hasBombExploded, nextAttackTeam);
}

// Removes the bomb at the end of a round. Attackers and defenders swap their roles if `nextAttackTeam` isn't
// the team that has attacked in this round.
void BombGameMode::OnRoundEnd(int winningTeam, bool hasBombExploded, int nextAttackTeam) {
    if (hasBombExploded && Bomb()) ShowExplosion();
    StopBombActions();
    ResetBomb();
    const bool teamsSwitchSides = currentAttackTeam != nextAttackTeam;
    if (teamsSwitchSides) SwitchSides(nextAttackTeam);
    MatchEvents::Instance().bombTimerStopped();
    MatchEvents::Instance().roundEnded(winningTeam, teamsSwitchSides);
    ResetMarkers();
    PlayRoundEndBGM(winningTeam);
}

// The attackers become defenders, and the other way round.
void BombGameMode::SwitchSides(int nextAttackTeam) {
    currentAttackTeam = nextAttackTeam;
    ChangeRule();  // sets the local player's role
}

void BombGameMode::ShowExplosion() const {
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    constexpr float kEffectDuration = 1;  // seconds
    Define::EffectManager().Spawn(eEventName::C4Explosion, Bomb()->Owner().WorldPose().position, kNoRotation,
                                  kEffectDuration);
    Define::SoundMgr().PlaySound("sound_c4_explosion", {}, false);
}

// Cancels the local player's planting or defusing at the end of a round. Otherwise the progress bar would go
// on, and the bomb would be planted or defused in the next round.
void BombGameMode::StopBombActions() {
    const auto player = LocalBombPlayer();
    if (!player) return;
    const bool wasPlanting = player->playerBombState == BombGamePlayer::PLAYER_BOMB_SETUP;
    player->SetToCancleState();
    if (wasPlanting) player->ChangePreWeapon();
}

// Sets the local player's role: attackers plant the bomb, defenders defuse it, and observers do neither.
void BombGameMode::UpdateRole() {
    using enum BombGamePlayer::BombRule;
    const auto player = LocalBombPlayer();
    if (!player) return;
    auto& role = player->PlayerRule;
    if (player->team == Game3rdPlayer::OBSERVER_TEAM)
        role = Max;  // observer
    else
        role = player->team == currentAttackTeam ? Attack : Defense;
}

// ---- players ----

void BombGameMode::OnRecevieSetEnterMyInfo(int charIndex, int team, const std::string& nickName) {
    GameMode::OnRecevieSetEnterMyInfo(charIndex, team, nickName);
    UpdateRole();  // the local player's team is known now
}

// A respawn restores all slots that the player joined with, the bomb's included. So the bomb's slot has to be
// disabled again, unless the player carries the bomb.
void BombGameMode::OnRecevieSetRespawn(int charIndex, const glm::vec3& position, float superModeTime) {
    GameMode::OnRecevieSetRespawn(charIndex, position, superModeTime);
    if (IsLocalPlayer(charIndex)) UpdateC4Slot();
}

// Returns the point that players look at after spawning. The map has one for attackers and one for defenders,
// and the teams swap these roles.
glm::vec3 BombGameMode::GetLookPosOnSpawn(int team, int index) const {
    constexpr int kAttackers = 0, kDefenders = 1;
    const int role = team == currentAttackTeam ? kAttackers : kDefenders;
    return GameMode::GetLookPosOnSpawn(role, index);
}

void BombGameMode::OnRecevieSetDie(int charIndex, int killerIndex, int killWeaponItemID, int hitBoxType) {
    GameMode::OnRecevieSetDie(charIndex, killerIndex, killWeaponItemID, hitBoxType);
    if (!IsLocalPlayer(charIndex)) return;
    MatchEvents::Instance().observingStarted();
    const auto player = LocalBombPlayer();
    const bool wasPlantingOrDefusing = player && player->playerBombState != BombGamePlayer::PLAYER_BOMB_NONE;
    if (wasPlantingOrDefusing) MatchEvents::Instance().progressEnded();
}

// The dead watch their teammates. If all of them are dead, too, they watch the planted bomb.
void BombGameMode::ObserveAfterDeath(const Player&) {
    if (ObserveTeammates() || _curBombSite == kNoBombSite) return;
    GameCameraManager::Instance().SetCameraMode(GameCameraManager::CameraState::BombCam);
    MatchEvents::Instance().nobodyToObserve();
}

// Shows the running match that the local player has just joined. If a round is going on, the server has sent
// the bomb's state before this snapshot. Between rounds, there is no bomb to show.
void BombGameMode::ApplySnapshot(const GameSnapshotInfo& snapshot) {
    currentAttackTeam = snapshot.IsTeamBAttacking() ? 1 : 0;
    UpdateRole();
    GameMode::ApplySnapshot(snapshot);
    SetCarrier(NOBODY);
    const std::unique_ptr<BombState> bomb = std::move(_bombState);
    if (bomb) ApplyBombState(*bomb);
}

// Shows the bomb as it is when the local player joins: planted, carried or on the ground. If another player
// has already seen the planted bomb, the local player doesn't report it to the server.
void BombGameMode::ApplyBombState(const BombState& bomb) {
    const int bombSite = bomb.BombSite();
    const glm::vec3 position = bomb.Position();
    if (bombSite == kNoBombSite) return ShowCarriedOrDroppedBomb(bomb.CarrierIndex(), position);
    const bool isSiteKnown = bombSite >= kBombSiteA && bombSite <= kBombSiteC;
    if (!isSiteKnown) return;  // the message is faulty, so no bomb is shown
    const auto secondsLeft = static_cast<float>(bomb.SecondsUntilExplosion());
    ShowPlantedBomb(position, secondsLeft, static_cast<eBombSite>(bombSite));
    SetBombDiscovered(bomb.IsDiscovered());
}

void BombGameMode::ShowCarriedOrDroppedBomb(int carrierIndex, const glm::vec3& position) {
    constexpr glm::vec3 kFalling{0, -1, 0};  // a velocity that lets the bomb fall to the ground
    const bool isCarried = carrierIndex >= 0;
    if (isCarried)
        SetCarrier(carrierIndex);
    else
        OnC4Dropped(position, kFalling, NOBODY);
}
