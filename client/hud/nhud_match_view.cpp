// What a match announces, and which of the HUD's elements show it, in that order.
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_cross_hair.h"
#include "client/hud/nhud_flash_bang.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_hit_effect.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match.h"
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
#include "client/match/match_view.h"

using namespace engine;

namespace {

// An element that this HUD lacks shows nothing.
template <class Element, class... Said, class Show>
void Pass(NHUDManager& hud, Signal<Said...>& event, Show show) {
    if (!hud.GetHUD<Element>()) return;
    event.Add({&hud, [&hud, show](Said... said) {
                   if (const auto element = hud.GetHUD<Element>()) std::invoke(show, *element, said...);
               }});
}

template <class Element, class... Said>
void Shows(NHUDManager& hud, Signal<Said...>& event) {
    Pass<Element>(hud, event, [](Element& element, Said...) { element.Show(); });
}
template <class Element, class... Said>
void Hides(NHUDManager& hud, Signal<Said...>& event) {
    Pass<Element>(hud, event, [](Element& element, Said...) { element.Hide(); });
}

}  // namespace

void NHUDManager::ShowMatch(MatchView& match) {
    NHUDManager& hud = *this;
    match.hud = this;
    match.thumbs = GetHUD<NHUDMobileInputUI>();
    match.crossHair = GetHUD<NHUDCrossHair>();
    match.needsPointer = [hud = match.hud] { return hud && hud->NeedsPointer(); };
    match.isChatLeft = [chat = GetHUD<NHUDMobileChatting>()] { return chat && chat->IsLeft(); };

    // ---- the match and its rounds ----

    match.begins.Add({this, &NHUDManager::InitIalize});
    match.entered.Add({this, &NHUDManager::EnterWorld});
    match.left.Add({this, &NHUDManager::ExitWorld});
    match.firstCamera.Add({this, &NHUDManager::SetStartCameraHudActive});
    match.shown.Add({this, [this](bool shown) { Owner().SetActive(shown); }});
    match.unveiled.Add({this, [this](bool unveiled) { unveiled ? Show() : Hide(); }});

    const auto canWatch = [](NHUDObserveMenu& menu, auto...) {
        if (GameCameraManager::isObserverTeam()) menu.OnRoundStartReady();
    };
    Pass<NHUDObserveMenu>(hud, match.roundReady, canWatch);
    Pass<NHUDRoundStart>(hud, match.roundReady, &NHUDRoundStart::OnRoundStartReady);
    Hides<NHUDRoundStart>(hud, match.roundRuns);
    Hides<NHUDRoundStart>(hud, match.roundOver);  // who waited for it reads its end
    Pass<NHUDMatchInfo>(hud, match.roundOver, &NHUDMatchInfo::OnRecRoundStartReady);

    Pass<NHUDTabBoard>(hud, match.playerIn, &NHUDTabBoard::OnMsgSCPlayerIn);
    Pass<NHUDPlayerHpBar>(hud, match.playerIn,
                          [](NHUDPlayerHpBar& names, int index, int) { names.OnPlayerIn(index); });
    Hides<NHUDPlayerHpBar>(hud, match.goesOn);
    Pass<NHUDScoreBoard>(hud, match.goesOn, &NHUDScoreBoard::GoOn);
    Pass<NHUDKillMarkShower>(hud, match.goesOn, &NHUDKillMarkShower::GoOn);
    Pass<NHUDObserveMenu>(hud, match.goesOn, canWatch);
    Pass<NHUDRoundStart>(hud, match.goesOn, &NHUDRoundStart::GoOn);

    // ---- the local player ----

    Hides<NHUDObservInfo>(hud, match.appears);
    Shows<NHUDPlayerInfomation>(hud, match.appears);
    Shows<NHUDPlayerHpBar>(hud, match.appears);  // who came late had none
    Shows<NHUDMobileInputUI>(hud, match.appears);
    Pass<NHUDMobileInputUI>(hud, match.appears, &NHUDMobileInputUI::ShowLiveUI);
    Pass<NHUDMobileInputUI>(hud, match.watches, &NHUDMobileInputUI::ShowObserverUI);
    Hides<NHUDPlayerInfomation>(hud, match.watches);
    Shows<NHUDObservInfo>(hud, match.watches);
    Hides<NHUDObservInfo>(hud, match.watchesNobody);
    Pass<NHUDObservInfo>(hud, match.eyesChanged, &NHUDObservInfo::OnUpdate);
    Pass<NHUDRespawn>(hud, match.fell, &NHUDRespawn::RespawnStart);
    Pass<NHUDHitEffect>(hud, match.hurt, &NHUDHitEffect::Hurt);
    Pass<NHUDHitEffect>(hud, match.eyesChanged, &NHUDHitEffect::Forget);
    Pass<NHUDFlashBang>(hud, match.blinded, &NHUDFlashBang::ShowFlashBangScreen);
    Hides<NHUDFlashBang>(hud, match.eyesChanged);
    Hides<NHUDFlashBang>(hud, match.appears);
    Pass<NHUDProgressBar>(hud, match.works,
                          [](NHUDProgressBar& bar, int text, float seconds, const Handler<>& done) {
                              bar.ShowProgress(text, seconds, done);
                          });
    Hides<NHUDProgressBar>(hud, match.worksNoMore);

    // ---- his weapons ----

    Pass<NHUDCrossHair>(hud, match.aims, &NHUDCrossHair::OnShow);
    Pass<NHUDZoomScope>(hud, match.looksThroughScope,
                        [](NHUDZoomScope& scope, bool looks) { looks ? scope.Show() : scope.Hide(); });
    Pass<NHUDCrossHair>(hud, match.hits, &NHUDCrossHair::CombateState);
    Pass<NHUDMobileWeaponInfo>(hud, match.slotsChanged, &NHUDMobileWeaponInfo::UpdateInfomation);
    Pass<NHUDMobileInputUI>(hud, match.tookWeapon, &NHUDMobileInputUI::SetWeaponInfo);
    Pass<NHUDWeaponChange>(hud, match.weaponOffered, &NHUDWeaponChange::ShowWeaponChange);
    Pass<NHUDWeaponChange>(hud, match.weaponWithdrawn, &NHUDWeaponChange::HideWeaponChange);

    // ---- words ----

    Pass<NHUDMessageShower>(hud, match.prompted, &NHUDMessageShower::ShowMessage);
    Pass<NHUDMessageShower>(hud, match.promptWithdrawn, &NHUDMessageShower::HIdeMessage);
    match.said.Add({this, [this](const std::string& line, ChattingType type) {
                        if (const auto chat = Owner().FindInDescendants<NHUDChatting>())
                            chat->AddMessage(line, type);
                    }});
    match.adjusted.Add({this, [this](const std::string& line) {
                            if (const auto chat = Owner().FindInDescendants<NHUDChatting>())
                                chat->ShowSetting(line);
                        }});
    Shows<NHUDGameMenu>(hud, match.menuWanted);

    // ---- the bomb ----

    Pass<NHUDObjectMarkeManager>(hud, match.marksPlaced, &NHUDObjectMarkeManager::InitTraceObject);
    Pass<NHUDObjectMarkeManager>(hud, match.marked, &NHUDObjectMarkeManager::ShowMark);
    Pass<NHUDPlayerInfomation>(hud, match.carriesBomb, &NHUDPlayerInfomation::SetC4Slot);
    Pass<NHUDBombTimer>(hud, match.bombTicks,
                        [](NHUDBombTimer& timer, float seconds) { timer.StartCountdown(seconds, {}); });
    Pass<NHUDScoreBoard>(hud, match.bombTicks, &NHUDScoreBoard::CountDown);
    Hides<NHUDBombTimer>(hud, match.bombQuiet);
    Pass<NHUDMobileInputUI>(hud, match.canPlant, &NHUDMobileInputUI::EnableSetUpBomb);
    Pass<NHUDMobileInputUI>(hud, match.canDefuse, &NHUDMobileInputUI::EnableDisarmBomb);

    // ---- raids ----

    auto& raid = PVE::RaidView::Now();
    raid.reviveMenu = GetHUD<NHUDZombieReviveMenu>();
    Pass<NHUDZombieStageInfo>(hud, raid.stageBegins, &NHUDZombieStageInfo::ShowStageInfo);
    Pass<NHUDZombieScoreBoard>(hud, raid.goalsGone, &NHUDZombieScoreBoard::ResetGoalValues);
    Pass<NHUDZombieScoreBoard>(hud, raid.goal, &NHUDZombieScoreBoard::InitGoalUi);
    Pass<NHUDZombieScoreBoard>(hud, raid.goalCount, &NHUDZombieScoreBoard::UpdateGoalValueText);
    Pass<NHUDZombieScoreBoard>(hud, raid.timeLeft, &NHUDZombieScoreBoard::CorrectTime);
    Pass<NHUDZombieScoreBoard>(hud, raid.kills, &NHUDZombieScoreBoard::SetScore);
    Pass<NHUDZombieTabBoard>(hud, raid.table, &NHUDZombieTabBoard::UpdateScore);
    Pass<NHUDZombieRank>(hud, raid.ranks, &NHUDZombieRank::UpdateRank);
    Pass<NHUDZombieHPinfo>(hud, raid.bossAppears, &NHUDZombieHPinfo::ShowHPBar);
    Pass<NHUDZombieHPinfo>(hud, raid.bossHealth, &NHUDZombieHPinfo::SetHP);
    Hides<NHUDZombieHPinfo>(hud, raid.bossGone);
    Pass<NHUDZombieReviveMenu>(hud, raid.reviveOffered, &NHUDZombieReviveMenu::ShowRevivePopup);
    Pass<NHUDZombieReviveMenu>(hud, raid.reviveTimeLeft, &NHUDZombieReviveMenu::CorrectTime);
    Pass<NHUDZombieReviveMenu>(hud, raid.reviveWithdrawn, &NHUDZombieReviveMenu::HidePopups);
    Pass<NHUDZombieReviveMenu>(hud, raid.revived, &NHUDZombieReviveMenu::ShowReviveMessage);
    Pass<NHUDToastMessage>(hud, raid.found, &NHUDToastMessage::ShowMessage);
}
