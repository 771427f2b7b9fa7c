// Connects the events of a match with the elements of the HUD that show them. Several elements can react to
// one event, in the order of the lines below.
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

// Calls a function of the HUD's element of this class whenever the event is raised. Does nothing if the
// layout has no such element.
template <class Element, class... Args, class Function>
void BindSignal(NHUDManager& hud, Signal<Args...>& event, Function function) {
    if (!hud.GetHUD<Element>()) return;
    event.Add({&hud, [&hud, function](Args... args) {
                   if (const auto element = hud.GetHUD<Element>()) std::invoke(function, *element, args...);
               }});
}

template <class Element, class... Args>
void ShowOn(NHUDManager& hud, Signal<Args...>& event) {
    BindSignal<Element>(hud, event, [](Element& element, Args...) { element.Show(); });
}
template <class Element, class... Args>
void HideOn(NHUDManager& hud, Signal<Args...>& event) {
    BindSignal<Element>(hud, event, [](Element& element, Args...) { element.Hide(); });
}

// When the event is raised, an observer's camera begins to follow a random player.
template <class... Args>
void StartObservingOn(NHUDManager& hud, Signal<Args...>& event) {
    BindSignal<NHUDObserveMenu>(hud, event, [](NHUDObserveMenu& menu, Args...) {
        if (GameCameraManager::isObserverTeam()) menu.OnRoundStartReady();
    });
}

// Prepares the HUD for a match, and hides the HUD behind loading screens and cut scenes.
void BindHudVisibility(NHUDManager& hud, MatchEvents& match) {
    match.matchInitialised.Add({&hud, &NHUDManager::InitIalize});
    match.worldEntered.Add({&hud, &NHUDManager::EnterWorld});
    match.worldLeft.Add({&hud, &NHUDManager::ExitWorld});
    match.startElementsHidden.Add({&hud, &NHUDManager::SetStartCameraHudActive});
    // An inactive HUD ignores the server's messages. An invisible HUD goes on working behind the loading
    // screen.
    match.hudActivationRequested.Add({&hud, [&hud](bool shown) { hud.Owner().SetActive(shown); }});
    match.hudVisibilityRequested.Add({&hud, [&hud](bool visible) { visible ? hud.Show() : hud.Hide(); }});
}

// Shows the countdown before a round and the result after it.
void BindRounds(NHUDManager& hud, MatchEvents& match) {
    StartObservingOn(hud, match.roundCountdownStarted);
    BindSignal<NHUDRoundStart>(hud, match.roundCountdownStarted, &NHUDRoundStart::OnRoundStartReady);
    HideOn<NHUDRoundStart>(hud, match.roundCountdownEnded);
    // NHUDRoundStart tells players who joined late to wait for the next round. That message hides at the end
    // of the round, so that the players see the result.
    HideOn<NHUDRoundStart>(hud, match.roundEnded);
    BindSignal<NHUDMatchInfo>(hud, match.roundEnded, &NHUDMatchInfo::OnRecRoundStartReady);
}

// Adds each player who joins to the list of players, and creates a name plate over the player's head.
void BindOtherPlayersJoining(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDTabBoard>(hud, match.playerJoined, &NHUDTabBoard::OnMsgSCPlayerIn);
    BindSignal<NHUDPlayerHpBar>(hud, match.playerJoined,
                                [](NHUDPlayerHpBar& namePlates, int characterIndex, int /*team*/) {
                                    namePlates.OnPlayerIn(characterIndex);
                                });
}

// Prepares the HUD of a player who has joined a running match.
void BindLocalPlayerJoiningLate(NHUDManager& hud, MatchEvents& match) {
    HideOn<NHUDPlayerHpBar>(hud, match.joinedInProgress);  // the name plates, until the player spawns
    BindSignal<NHUDScoreBoard>(hud, match.joinedInProgress, &NHUDScoreBoard::OnLateJoin);
    BindSignal<NHUDKillMarkShower>(hud, match.joinedInProgress, &NHUDKillMarkShower::OnLateJoin);
    StartObservingOn(hud, match.joinedInProgress);
    BindSignal<NHUDRoundStart>(hud, match.joinedInProgress, &NHUDRoundStart::OnLateJoin);
}

// Shows the HUD of a living player when the local player spawns.
void BindSpawn(NHUDManager& hud, MatchEvents& match) {
    HideOn<NHUDObservInfo>(hud, match.localPlayerSpawned);        // the watched teammate's state
    ShowOn<NHUDPlayerInfomation>(hud, match.localPlayerSpawned);  // health and armour
    ShowOn<NHUDPlayerHpBar>(hud, match.localPlayerSpawned);
    ShowOn<NHUDMobileInputUI>(hud, match.localPlayerSpawned);
    BindSignal<NHUDMobileInputUI>(hud, match.localPlayerSpawned, &NHUDMobileInputUI::ShowLiveUI);
    HideOn<NHUDFlashBang>(hud, match.localPlayerSpawned);
}

// When the local player dies, shows who killed them, except in modes without respawn. While a dead player
// watches somebody else, the HUD shows the watched player's state instead of the player's own.
void BindDeath(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDRespawn>(hud, match.localPlayerDied, &NHUDRespawn::RespawnStart);
    BindSignal<NHUDMobileInputUI>(hud, match.observingStarted, &NHUDMobileInputUI::ShowObserverUI);
    HideOn<NHUDPlayerInfomation>(hud, match.observingStarted);  // health and armour
    ShowOn<NHUDObservInfo>(hud, match.observingStarted);        // the watched teammate's state
    HideOn<NHUDObservInfo>(hud, match.nobodyToObserve);         // no teammate is left
}

// When the camera moves on to another player, shows that player's name, and removes the effects of hits and
// flash-bangs on the previous one.
void BindWatchedPlayer(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDObservInfo>(hud, match.watchedPlayerChanged, &NHUDObservInfo::OnUpdate);
    BindSignal<NHUDHitEffect>(hud, match.watchedPlayerChanged, &NHUDHitEffect::ClearEffects);
    HideOn<NHUDFlashBang>(hud, match.watchedPlayerChanged);
}

// Shows damage, flash-bangs, and the progress of actions that take time.
void BindScreenEffectsAndProgressBar(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDHitEffect>(hud, match.damageTaken, &NHUDHitEffect::OnDamage);
    BindSignal<NHUDFlashBang>(hud, match.playerBlinded, &NHUDFlashBang::ShowFlashBangScreen);
    // A lambda, because ShowProgress has two overloads.
    BindSignal<NHUDProgressBar>(hud, match.progressStarted,
                                [](NHUDProgressBar& bar, int textID, float seconds, const Handler<>& onDone) {
                                    bar.ShowProgress(textID, seconds, onDone);
                                });
    HideOn<NHUDProgressBar>(hud, match.progressEnded);
}

// Keeps cross-hair, scope and weapon slots in step with the weapon in hand.
void BindWeapons(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDCrossHair>(hud, match.crossHairVisibilityChanged, &NHUDCrossHair::OnShow);
    BindSignal<NHUDZoomScope>(hud, match.scopeVisibilityChanged, [](NHUDZoomScope& scope, bool visible) {
        visible ? scope.Show() : scope.Hide();
    });
    BindSignal<NHUDCrossHair>(hud, match.hitConfirmed, &NHUDCrossHair::CombateState);
    BindSignal<NHUDMobileWeaponInfo>(hud, match.weaponSlotsChanged, &NHUDMobileWeaponInfo::UpdateInfomation);
    BindSignal<NHUDMobileInputUI>(hud, match.weaponChanged, &NHUDMobileInputUI::SetWeaponInfo);
    BindSignal<NHUDWeaponChange>(hud, match.pickupOffered, &NHUDWeaponChange::ShowWeaponChange);
    BindSignal<NHUDWeaponChange>(hud, match.pickupWithdrawn, &NHUDWeaponChange::HideWeaponChange);
}

// Returns the chat window of the HUD, or null if the HUD has none.
Ref<NHUDChatting> FindChat(NHUDManager& hud) {
    using ChatWindow = NHUDChatting;
    SceneObject& hudRoot = hud.Owner();
    // GetHUD wouldn't find the chat window, because the layout contains a derived class.
    return hudRoot.FindInDescendants<ChatWindow>();
}

// Shows prompts, such as which key opens a box, and also chat messages, changed settings and the menu.
void BindMessagesAndMenu(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDMessageShower>(hud, match.promptShown, &NHUDMessageShower::ShowMessage);
    BindSignal<NHUDMessageShower>(hud, match.promptHidden, &NHUDMessageShower::HIdeMessage);
    match.chatMessageAdded.Add({&hud, [&hud](const std::string& line, ChattingType type) {
                                    if (const auto chat = FindChat(hud)) chat->AddMessage(line, type);
                                }});
    match.settingChanged.Add({&hud, [&hud](const std::string& line) {
                                  if (const auto chat = FindChat(hud)) chat->ShowSettingChange(line);
                              }});
    ShowOn<NHUDGameMenu>(hud, match.menuRequested);
}

// Shows where the bomb is, the time until it explodes, and when the player can plant or defuse it.
void BindBomb(NHUDManager& hud, MatchEvents& match) {
    BindSignal<NHUDObjectMarkeManager>(hud, match.objectMarkerCreated,
                                       &NHUDObjectMarkeManager::InitTraceObject);
    BindSignal<NHUDObjectMarkeManager>(hud, match.objectMarkerToggled, &NHUDObjectMarkeManager::ShowMark);
    BindSignal<NHUDPlayerInfomation>(hud, match.bombCarryingChanged, &NHUDPlayerInfomation::SetC4Slot);
    BindSignal<NHUDBombTimer>(hud, match.bombTimerStarted,
                              [](NHUDBombTimer& timer, float seconds) { timer.StartCountdown(seconds, {}); });
    BindSignal<NHUDScoreBoard>(hud, match.bombTimerStarted, &NHUDScoreBoard::CountDown);
    HideOn<NHUDBombTimer>(hud, match.bombTimerStopped);
    BindSignal<NHUDMobileInputUI>(hud, match.canPlant, &NHUDMobileInputUI::EnableSetUpBomb);
    BindSignal<NHUDMobileInputUI>(hud, match.canDefuse, &NHUDMobileInputUI::EnableDisarmBomb);
}

// Shows the goal of the stage with the time left and the number of kills, the list of all players and their
// ranking.
void BindRaidScores(NHUDManager& hud, PVE::RaidEvents& raid) {
    BindSignal<NHUDZombieScoreBoard>(hud, raid.goalsReset, &NHUDZombieScoreBoard::ResetGoalValues);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.goalAdded, &NHUDZombieScoreBoard::InitGoalUi);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.goalProgressChanged,
                                     &NHUDZombieScoreBoard::UpdateGoalValueText);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.stageTimeUpdated, &NHUDZombieScoreBoard::SyncTimeLeft);
    BindSignal<NHUDZombieScoreBoard>(hud, raid.killCountsChanged, &NHUDZombieScoreBoard::SetScore);
    BindSignal<NHUDZombieTabBoard>(hud, raid.scoreboardChanged, &NHUDZombieTabBoard::UpdateScore);
    BindSignal<NHUDZombieRank>(hud, raid.rankingChanged, &NHUDZombieRank::UpdateRank);
}

void BindBossHealth(NHUDManager& hud, PVE::RaidEvents& raid) {
    BindSignal<NHUDZombieHPinfo>(hud, raid.bossHealthShown, &NHUDZombieHPinfo::ShowHPBar);
    BindSignal<NHUDZombieHPinfo>(hud, raid.bossHealthChanged, &NHUDZombieHPinfo::SetHP);
    HideOn<NHUDZombieHPinfo>(hud, raid.bossHealthHidden);
}

// Connects the menu that asks dead players whether they spend a coin to revive.
void BindReviveMenu(NHUDManager& hud, PVE::RaidEvents& raid) {
    raid.reviveMenu = hud.GetHUD<NHUDZombieReviveMenu>();  // the raid asks whether this menu is open
    BindSignal<NHUDZombieReviveMenu>(hud, raid.reviveOffered, &NHUDZombieReviveMenu::ShowRevivePopup);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.reviveTimeUpdated, &NHUDZombieReviveMenu::SyncTimeLeft);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.reviveOfferEnded, &NHUDZombieReviveMenu::HidePopups);
    BindSignal<NHUDZombieReviveMenu>(hud, raid.playerRevived, &NHUDZombieReviveMenu::ShowReviveMessage);
}

// Connects the events of a raid to the parts of the HUD that show them.
void BindRaid(NHUDManager& hud, PVE::RaidEvents& raid) {
    BindSignal<NHUDZombieStageInfo>(hud, raid.stageStarted, &NHUDZombieStageInfo::ShowStageInfo);
    BindRaidScores(hud, raid);
    BindBossHealth(hud, raid);
    BindReviveMenu(hud, raid);
    BindSignal<NHUDToastMessage>(hud, raid.consumableFound, &NHUDToastMessage::ShowMessage);
}

// Tells the match which parts of the HUD it can ask for touches, the cross-hair and the mouse pointer.
void BindInput(NHUDManager& hud, MatchEvents& match) {
    match.touchInput = hud.GetHUD<NHUDMobileInputUI>();
    match.crossHair = hud.GetHUD<NHUDCrossHair>();
    match.needsCursor = [manager = Ref<NHUDManager>(&hud)] { return manager && manager->NeedsCursor(); };
    // The touch that closes the chat also controls the player, so the match asks whether the chat is closing.
    match.isChatClosing = [chat = hud.GetHUD<NHUDMobileChatting>()] { return chat && chat->HasLostFocus(); };
}

}  // namespace

// Connects a new HUD with the match. The subscriptions end with the HUD.
void NHUDManager::BindMatch(MatchEvents& match) {
    match.hud = this;
    BindInput(*this, match);
    BindHudVisibility(*this, match);
    BindRounds(*this, match);
    BindOtherPlayersJoining(*this, match);
    BindLocalPlayerJoiningLate(*this, match);
    BindSpawn(*this, match);
    BindDeath(*this, match);
    BindWatchedPlayer(*this, match);
    BindScreenEffectsAndProgressBar(*this, match);
    BindWeapons(*this, match);
    BindMessagesAndMenu(*this, match);
    BindBomb(*this, match);
    BindRaid(*this, PVE::RaidEvents::Instance());
}
