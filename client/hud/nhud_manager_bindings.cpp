// What a match announces, and which of the HUD's elements show it, in that order.
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_cross_hair.h"
#include "client/hud/nhud_flash_bang.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_hit_effect.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_message_shower.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_mobile_weapon_info.h"
#include "client/hud/nhud_object_marke_manager.h"
#include "client/hud/nhud_observ_info.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/hud/nhud_player_infomation.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_respawn.h"
#include "client/hud/nhud_round_start.h"
#include "client/hud/nhud_score_board.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/hud/nhud_weapon_change.h"
#include "client/hud/nhud_zoom_scope.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/match_events.h"

using namespace engine;

namespace {

// An element that this HUD lacks shows nothing.
template <class Element, class... Said, class Show>
void BindSignal(NHUDManager& hud, Signal<Said...>& event, Show show) {
    if (!hud.GetHUD<Element>()) return;
    event.Add({&hud, [&hud, show](Said... said) {
                   if (const auto element = hud.GetHUD<Element>()) std::invoke(show, *element, said...);
               }});
}

template <class Element, class... Said>
void Shows(NHUDManager& hud, Signal<Said...>& event) {
    BindSignal<Element>(hud, event, [](Element& element, Said...) { element.Show(); });
}
template <class Element, class... Said>
void Hides(NHUDManager& hud, Signal<Said...>& event) {
    BindSignal<Element>(hud, event, [](Element& element, Said...) { element.Hide(); });
}

}  // namespace

void NHUDManager::BindMatch(MatchEvents& match) {
    NHUDManager& hud = *this;
    match.hud = this;
    match.touchInput = GetHUD<NHUDMobileInputUI>();
    match.crossHair = GetHUD<NHUDCrossHair>();
    match.needsCursor = [hud = match.hud] { return hud && hud->NeedsPointer(); };
    match.isChatClosing = [chat = GetHUD<NHUDMobileChatting>()] { return chat && chat->IsAboutToClose(); };

    // ---- the match and its rounds ----

    match.initialised.Add({this, &NHUDManager::InitIalize});
    match.worldEntered.Add({this, &NHUDManager::EnterWorld});
    match.left.Add({this, &NHUDManager::ExitWorld});
    match.startCameraChanged.Add({this, &NHUDManager::SetStartCameraHudActive});
    match.shown.Add({this, [this](bool shown) { Owner().SetActive(shown); }});
    match.hudVisibilityChanged.Add({this, [this](bool unveiled) { unveiled ? Show() : Hide(); }});

    const auto canWatch = [](NHUDObserveMenu& menu, auto...) {
        if (GameCameraManager::isObserverTeam()) menu.OnRoundStartReady();
    };
    BindSignal<NHUDObserveMenu>(hud, match.roundCountdownStarted, canWatch);
    BindSignal<NHUDRoundStart>(hud, match.roundCountdownStarted, &NHUDRoundStart::OnRoundStartReady);
    Hides<NHUDRoundStart>(hud, match.roundCountdownEnded);
    Hides<NHUDRoundStart>(hud, match.roundEnded);  // who waited for it reads its end
    BindSignal<NHUDMatchInfo>(hud, match.roundEnded, &NHUDMatchInfo::OnRecRoundStartReady);

    BindSignal<NHUDTabBoard>(hud, match.playerJoined, &NHUDTabBoard::OnMsgSCPlayerIn);
    BindSignal<NHUDPlayerHpBar>(hud, match.playerJoined,
                                [](NHUDPlayerHpBar& names, int index, int) { names.OnPlayerIn(index); });
    Hides<NHUDPlayerHpBar>(hud, match.joinedInProgress);
    BindSignal<NHUDScoreBoard>(hud, match.joinedInProgress, &NHUDScoreBoard::OnLateJoin);
    BindSignal<NHUDKillMarkShower>(hud, match.joinedInProgress, &NHUDKillMarkShower::OnLateJoin);
    BindSignal<NHUDObserveMenu>(hud, match.joinedInProgress, canWatch);
    BindSignal<NHUDRoundStart>(hud, match.joinedInProgress, &NHUDRoundStart::OnLateJoin);

    // ---- the local player ----

    Hides<NHUDObservInfo>(hud, match.localPlayerSpawned);
    Shows<NHUDPlayerInfomation>(hud, match.localPlayerSpawned);
    Shows<NHUDPlayerHpBar>(hud, match.localPlayerSpawned);  // who came late had none
    Shows<NHUDMobileInputUI>(hud, match.localPlayerSpawned);
    BindSignal<NHUDMobileInputUI>(hud, match.localPlayerSpawned, &NHUDMobileInputUI::ShowLiveUI);
    BindSignal<NHUDMobileInputUI>(hud, match.observingStarted, &NHUDMobileInputUI::ShowObserverUI);
    Hides<NHUDPlayerInfomation>(hud, match.observingStarted);
    Shows<NHUDObservInfo>(hud, match.observingStarted);
    Hides<NHUDObservInfo>(hud, match.nobodyToObserve);
    BindSignal<NHUDObservInfo>(hud, match.viewedPlayerChanged, &NHUDObservInfo::OnUpdate);
    BindSignal<NHUDRespawn>(hud, match.localPlayerDied, &NHUDRespawn::RespawnStart);
    BindSignal<NHUDHitEffect>(hud, match.damageTaken, &NHUDHitEffect::OnDamage);
    BindSignal<NHUDHitEffect>(hud, match.viewedPlayerChanged, &NHUDHitEffect::ClearEffects);
    BindSignal<NHUDFlashBang>(hud, match.blinded, &NHUDFlashBang::ShowFlashBangScreen);
    Hides<NHUDFlashBang>(hud, match.viewedPlayerChanged);
    Hides<NHUDFlashBang>(hud, match.localPlayerSpawned);
    BindSignal<NHUDProgressBar>(hud, match.progressStarted,
                                [](NHUDProgressBar& bar, int text, float seconds, const Handler<>& done) {
                                    bar.ShowProgress(text, seconds, done);
                                });
    Hides<NHUDProgressBar>(hud, match.progressEnded);

    // ---- his weapons ----

    BindSignal<NHUDCrossHair>(hud, match.crossHairVisibilityChanged, &NHUDCrossHair::OnShow);
    BindSignal<NHUDZoomScope>(hud, match.scopeVisibilityChanged,
                              [](NHUDZoomScope& scope, bool looks) { looks ? scope.Show() : scope.Hide(); });
    BindSignal<NHUDCrossHair>(hud, match.hitConfirmed, &NHUDCrossHair::CombateState);
    BindSignal<NHUDMobileWeaponInfo>(hud, match.weaponSlotsChanged, &NHUDMobileWeaponInfo::UpdateInfomation);
    BindSignal<NHUDMobileInputUI>(hud, match.weaponChanged, &NHUDMobileInputUI::SetWeaponInfo);
    BindSignal<NHUDWeaponChange>(hud, match.pickupOffered, &NHUDWeaponChange::ShowWeaponChange);
    BindSignal<NHUDWeaponChange>(hud, match.pickupWithdrawn, &NHUDWeaponChange::HideWeaponChange);

    // ---- words ----

    BindSignal<NHUDMessageShower>(hud, match.promptShown, &NHUDMessageShower::ShowMessage);
    BindSignal<NHUDMessageShower>(hud, match.promptHidden, &NHUDMessageShower::HIdeMessage);
    match.chatMessageAdded.Add({this, [this](const std::string& line, ChattingType type) {
                                    if (const auto chat = Owner().FindInDescendants<NHUDChatting>())
                                        chat->AddMessage(line, type);
                                }});
    match.settingChanged.Add({this, [this](const std::string& line) {
                                  if (const auto chat = Owner().FindInDescendants<NHUDChatting>())
                                      chat->ShowSettingChange(line);
                              }});
    Shows<NHUDGameMenu>(hud, match.menuRequested);

    // ---- the bomb ----

    BindSignal<NHUDObjectMarkeManager>(hud, match.objectMarkerCreated,
                                       &NHUDObjectMarkeManager::InitTraceObject);
    BindSignal<NHUDObjectMarkeManager>(hud, match.objectMarkerToggled, &NHUDObjectMarkeManager::ShowMark);
    BindSignal<NHUDPlayerInfomation>(hud, match.bombCarryingChanged, &NHUDPlayerInfomation::SetC4Slot);
    BindSignal<NHUDBombTimer>(hud, match.bombTimerStarted,
                              [](NHUDBombTimer& timer, float seconds) { timer.StartCountdown(seconds, {}); });
    BindSignal<NHUDScoreBoard>(hud, match.bombTimerStarted, &NHUDScoreBoard::CountDown);
    Hides<NHUDBombTimer>(hud, match.bombTimerStopped);
    BindSignal<NHUDMobileInputUI>(hud, match.canPlant, &NHUDMobileInputUI::EnableSetUpBomb);
    BindSignal<NHUDMobileInputUI>(hud, match.canDefuse, &NHUDMobileInputUI::EnableDisarmBomb);

    // ---- raids ----

    auto& raid = PVE::RaidEvents::Instance();
    raid.reviveMenu = GetHUD<NHUDZombieReviveMenu>();
    BindSignal<NHUDZombieStageInfo>(hud, raid.stageStarted, &NHUDZombieStageInfo::ShowStageInfo);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.goalsCleared, &NHUDZombieScoreBoard::ResetGoalValues);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.goal, &NHUDZombieScoreBoard::InitGoalUi);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.goalProgressChanged,
                                     &NHUDZombieScoreBoard::UpdateGoalValueText);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.stageTimeUpdated, &NHUDZombieScoreBoard::SyncTimeLeft);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.killCountsChanged, &NHUDZombieScoreBoard::SetScore);
    BindSignal<NHUDZombieTabBoard>(hud, raid.table, &NHUDZombieTabBoard::UpdateScore);
    BindSignal<NHUDZombieRank>(hud, raid.rankingChanged, &NHUDZombieRank::UpdateRank);
    BindSignal<NHUDZombieHPinfo>(hud, raid.bossHealthShown, &NHUDZombieHPinfo::ShowHPBar);
    BindSignal<NHUDZombieHPinfo>(hud, raid.bossHealthChanged, &NHUDZombieHPinfo::SetHP);
    Hides<NHUDZombieHPinfo>(hud, raid.bossHealthHidden);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.reviveOffered, &NHUDZombieReviveMenu::ShowRevivePopup);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.reviveTimeUpdated, &NHUDZombieReviveMenu::SyncTimeLeft);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.reviveWithdrawn, &NHUDZombieReviveMenu::HidePopups);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.playerRevived, &NHUDZombieReviveMenu::ShowReviveMessage);
    BindSignal<NHUDToastMessage>(hud, raid.consumableFound, &NHUDToastMessage::ShowMessage);
}
