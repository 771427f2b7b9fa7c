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

constexpr int kObservers = 2;  // their team

}  // namespace

// ---- the HUD ----

Ref<NHUDManager> NHUDManager::instance() { return MatchEvents::Instance().hud; }

void NHUDManager::OnCreated() {
    for (const auto& element : Owner().FindAllInDescendants<NHUDBase>()) {
        const NHUDBase& kind = *element;
        _hudDict.emplace(typeid(kind), element);
    }
    _windows = Owner().FindAllInDescendants<NHUDWindow>();
    BindMatch(MatchEvents::Instance());
}

void NHUDManager::InitIalize() {
    NotificationManager::SetCurrent(notificationManager);
    Owner().SetActive(true);
    for (const auto& element : Owner().FindAllInDescendants<NHUDBase>())
        Handler<>(element.Get(), &NHUDBase::Init)();  // one that fails leaves the others alone
    const auto* me = GameRoom::me();
    if (me && me->TI == kObservers) return SetObserveHUD();
    hud::IsMode(ModeIndex_AIRaid) ? SetAiRaidHUD() : SetBasicHUD();
}

template <class... Elements>
void NHUDManager::SetElementsShown(bool shown) {
    const auto one = [shown](const Ref<NHUDBase>& element) {
        if (element) shown ? element->Show() : element->Hide();
    };
    (one(GetHUD<Elements>()), ...);
}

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

void NHUDManager::SetObserveHUD() {
    SetElementsShown<NHUDChatting, NHUDMobileChatting, NHUDMobileInputUI, NHUDPlayerInfomation,
                     NHUDPlayerHpBar, NHUDRemainPlayer, NHUDTabBoard, NHUDDMRank, NHUDRespawn, NHUDCrossHair,
                     NHUDGameMenu>(false);
    SetElementsShown<NHUDMinimap, NHUDKillMarkShower, NHUDKillMarkSaver, NHUDKillMessage, NHUDScoreBoard,
                     NHUDObserveMenu>(true);
}

void NHUDManager::EnterWorld() {
    for (const auto& [kind, element] : _hudDict)
        if (element) element->EnterWorld();
}

void NHUDManager::ExitWorld() {
    for (const auto& [kind, element] : _hudDict)
        if (element) element->ExitWorld();
}

void NHUDManager::SetStartCameraHudActive(bool /*active*/) {
    for (const auto& [kind, element] : _hudDict)
        if (element && element->isHideOnStart) element->Hide();
}

void NHUDManager::Show() {
    if (const auto panel = Owner().Get<Panel>()) panel->alpha = 1;
}
void NHUDManager::Hide() {
    if (const auto panel = Owner().Get<Panel>()) panel->alpha = 0;
}

// ---- what he has opened ----

using Kind = NHUDWindow::Kind;

Ref<NHUDWindow> NHUDManager::FrontWindow() const {
    Ref<NHUDWindow> front;
    for (const auto& window : _windows)
        if (window && window->IsOpen() && (!front || front->kind == Kind::Question)) front = window;
    return front;
}

// Who writes goes on beside what he is asked.
bool NHUDManager::CloseOtherWindows(const NHUDWindow& next) {
    auto others = _windows;
    std::erase_if(others, [&](const Ref<NHUDWindow>& other) {
        const bool isBeside = std::min(next.kind, other->kind) >= Kind::Question;
        return other == &next || isBeside || !other->IsOpen();
    });
    if (std::ranges::count(others, Kind::Question, &NHUDWindow::kind) > 0) return false;
    for (const auto& other : others) other->Close();
    return true;
}

bool NHUDManager::NeedsPointer() const {
    const auto front = FrontWindow();
    const auto watching = GetHUD<NHUDObserveMenu>();
    return (front && front->kind != Kind::Overlay) || (watching && watching->NeedsPointer());
}

bool NHUDManager::CapturesKeys() const {
    const auto front = FrontWindow();
    return (front && front->CapturesKeys()) || IsInputBlocked();
}

// Fingers find nothing while it loads, behind a cut scene or without a line; neither do keys.
bool NHUDManager::IsInputBlocked() const {
    const auto panel = Owner().Get<Panel>();
    return (panel && panel->alpha == 0) || SubLoading::IsVisible() || PopupManager::IsActiveIssueToken();
}

// Escape closes what is in front. Where nothing is, the menu comes.
void NHUDManager::OnFrame() {
    if (!Controls::Instance().Pressed(keys::Escape) || IsInputBlocked()) return;
    const auto front = FrontWindow();
    front ? front->OnBack() : MatchEvents::Instance().menuRequested();
}

void NHUDManager::LoadEndGameScene() {
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::endgamescene_new);
}
