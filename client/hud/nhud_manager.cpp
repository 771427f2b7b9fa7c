#include "client/hud/nhud_manager.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/sub_loading.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_cross_hair.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_object_marke_manager.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/hud/nhud_player_infomation.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_respawn.h"
#include "client/hud/nhud_score_board.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/hud/nhud_util.h"
#include "client/items/events/notification_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/match_events.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/panel.h"

using namespace engine;

FIELDS(NHUDManager, void, notificationManager)
REGISTER_COMPONENT(NHUDManager)

namespace {

constexpr int kObserverTeam = 2;

}  // namespace

Ref<NHUDManager> NHUDManager::instance() { return MatchEvents::Instance().hud; }

void NHUDManager::OnCreated() {
    for (const auto& element : Owner().FindAllInDescendants<NHUDBase>()) {
        const NHUDBase& object = *element;
        _hudDict.emplace(typeid(object), element);
    }
    _windows = Owner().FindAllInDescendants<NHUDWindow>();
    BindMatch(MatchEvents::Instance());
}

void NHUDManager::InitIalize() {
    NotificationManager::SetCurrent(notificationManager);
    Owner().SetActive(true);
    InitElements();
    ShowElementsForPlayer();
}

void NHUDManager::InitElements() {
    for (const auto& element : Owner().FindAllInDescendants<NHUDBase>()) {
        // Called through a handler, which catches exceptions: if one element fails, the others still work.
        Handler<>(element.Get(), &NHUDBase::Init)();
    }
}

// Shows the elements for an observer, for a raid, or for any other match.
void NHUDManager::ShowElementsForPlayer() {
    const auto* me = GameRoom::me();
    const bool isObserver = me && me->Team() == kObserverTeam;
    if (isObserver)
        SetObserveHUD();
    else if (hud::IsMode(ModeIndex_AIRaid))
        SetAiRaidHUD();
    else
        SetBasicHUD();
}

// Shows or hides the elements of the given classes.
template <class... Elements>
void NHUDManager::SetElementsShown(bool shown) {
    const auto setShown = [shown](const Ref<NHUDBase>& element) {
        if (element) shown ? element->Show() : element->Hide();
    };
    (setShown(GetHUD<Elements>()), ...);
}

// Shows the elements that a player sees throughout a match, and hides those that only appear at times, such
// as the menu.
void NHUDManager::SetBasicHUD() {
    SetElementsShown<NHUDPlayerInfomation, NHUDPlayerHpBar, NHUDMinimap, NHUDKillMarkShower,
                     NHUDKillMarkSaver, NHUDKillMessage, NHUDScoreBoard, NHUDCrossHair>(true);
    SetElementsShown<NHUDRemainPlayer, NHUDTabBoard, NHUDRespawn, NHUDGameMenu, NHUDChatting>(false);
    if (const auto aim = NHUDUtil::instance()) aim->Init();
    SetElementsShown<NHUDMobileChatting, NHUDMobileInputUI, NHUDObjectMarkeManager>(true);
    SetElementsShown<NHUDObserveMenu>(false);
}

void NHUDManager::SetAiRaidHUD() {
    SetBasicHUD();
    SetElementsShown<NHUDScoreBoard>(false);
    SetElementsShown<NHUDZombieScoreBoard, NHUDZombieRank, NHUDZombieReviveMenu>(true);
}

// Shows the match to an observer, who has no health, weapons or controls of their own.
void NHUDManager::SetObserveHUD() {
    SetElementsShown<NHUDChatting, NHUDMobileChatting, NHUDMobileInputUI, NHUDPlayerInfomation,
                     NHUDPlayerHpBar, NHUDRemainPlayer, NHUDTabBoard, NHUDDMRank, NHUDRespawn, NHUDCrossHair,
                     NHUDGameMenu>(false);
    SetElementsShown<NHUDMinimap, NHUDKillMarkShower, NHUDKillMarkSaver, NHUDKillMessage, NHUDScoreBoard,
                     NHUDObserveMenu>(true);
}

void NHUDManager::EnterWorld() {
    for (const auto& [type, element] : _hudDict)
        if (element) element->EnterWorld();
}

void NHUDManager::ExitWorld() {
    for (const auto& [type, element] : _hudDict)
        if (element) element->ExitWorld();
}

// Hides the elements that don't show at the start of a match. Called when the player enters a match, and
// again when the loading screen has gone.
void NHUDManager::SetStartCameraHudActive(bool /*active*/) {
    for (const auto& [type, element] : _hudDict)
        if (element && element->isHideOnStart) element->Hide();
}

void NHUDManager::Show() {
    if (const auto panel = Owner().Get<Panel>()) panel->alpha = 1;
}
void NHUDManager::Hide() {
    if (const auto panel = Owner().Get<Panel>()) panel->alpha = 0;
}

// ---- windows that the player has opened ----

using Kind = NHUDWindow::Kind;

// Returns the window that gets Escape and Enter. If a question is open together with a text entry such as the
// chat, the text entry gets them: the player finishes writing before answering the question.
Ref<NHUDWindow> NHUDManager::FrontWindow() const {
    Ref<NHUDWindow> front;
    for (const auto& window : _windows) {
        if (!window || !window->IsOpen()) continue;
        const bool isInFront = !front || front->kind == Kind::Question;
        if (isInFront) front = window;
    }
    return front;
}

// Closes the windows that can't stay open beside `next`, the window that is about to open. Only questions and
// text entries can be open together. Returns false and closes no window if an unanswered question would have
// to close.
bool NHUDManager::CloseOtherWindows(const NHUDWindow& next) {
    auto windowsToClose = _windows;
    std::erase_if(windowsToClose, [&](const Ref<NHUDWindow>& window) {
        const bool canStayOpen = next.kind >= Kind::Question && window->kind >= Kind::Question;
        return window == &next || canStayOpen || !window->IsOpen();
    });
    if (std::ranges::count(windowsToClose, Kind::Question, &NHUDWindow::kind) > 0) return false;
    for (const auto& window : windowsToClose) window->Close();
    return true;
}

// Answers whether the mouse pointer has to show: for a menu or a question, or for an observer's lists.
bool NHUDManager::NeedsCursor() const {
    const auto front = FrontWindow();
    const auto observeMenu = GetHUD<NHUDObserveMenu>();
    const bool isForWindow = front && front->kind != Kind::Overlay;
    return isForWindow || (observeMenu && observeMenu->NeedsCursor());
}

bool NHUDManager::CapturesKeys() const {
    const auto front = FrontWindow();
    return (front && front->CapturesKeys()) || IsInputBlocked();
}

// Answers whether keys must be ignored. Keys are ignored whenever touches can't reach the HUD either: while
// the HUD is invisible, for example during a cut scene, while a loading screen shows, and while a popup
// blocks the screen.
bool NHUDManager::IsInputBlocked() const {
    const auto panel = Owner().Get<Panel>();
    return (panel && panel->alpha == 0) || SubLoading::IsVisible() || PopupManager::IsActiveIssueToken();
}

// On Escape, closes the window in front. If no window is open, the menu opens.
void NHUDManager::OnFrame() {
    if (!Controls::Instance().WasPressed(keys::Escape) || IsInputBlocked()) return;
    if (const auto front = FrontWindow())
        front->OnBack();
    else
        MatchEvents::Instance().menuRequested();
}

void NHUDManager::LoadEndGameScene() {
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::endgamescene_new);
}
