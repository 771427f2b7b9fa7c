#include "client/hud/nhud_manager.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/sub_loading.h"
#include "client/hud/nhud_cross_hair.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match.h"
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
#include "client/match/match_view.h"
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

Ref<NHUDManager> NHUDManager::instance() { return MatchView::Now().hud; }

void NHUDManager::OnCreated() {
    for (const auto& element : Owner().FindAllInDescendants<NHUDBase>()) {
        const NHUDBase& kind = *element;
        _hudDict.emplace(typeid(kind), element);
    }
    _windows = Owner().FindAllInDescendants<NHUDWindow>();
    ShowMatch(MatchView::Now());
}

void NHUDManager::InitIalize() {
    NotificationManager::ShowIn(notificationManager);
    Owner().SetActive(true);
    for (const auto& element : Owner().FindAllInDescendants<NHUDBase>())
        Handler<>(element.Get(), &NHUDBase::Init)();  // one that fails leaves the others alone
    const auto* me = GameRoom::me();
    if (me && me->TI == kObservers) return SetObserveHUD();
    hud::IsMode(ModeIndex_AIRaid) ? SetAiRaidHUD() : SetBasicHUD();
}

template <class... Elements>
void NHUDManager::Switch(bool shown) {
    const auto one = [shown](const Ref<NHUDBase>& element) {
        if (element) shown ? element->Show() : element->Hide();
    };
    (one(GetHUD<Elements>()), ...);
}

void NHUDManager::SetBasicHUD() {
    Switch<NHUDPlayerInfomation, NHUDPlayerHpBar, NHUDMinimap, NHUDKillMarkShower, NHUDKillMarkSaver,
           NHUDKillMessage, NHUDScoreBoard, NHUDCrossHair>(true);
    Switch<NHUDRemainPlayer, NHUDTabBoard, NHUDRespawn, NHUDGameMenu, NHUDChatting>(false);
    if (const auto aim = NHUDUtil::instance()) aim->Init();
    Switch<NHUDMobileChatting, NHUDMobileInputUI, NHUDObjectMarkeManager>(true);
    Switch<NHUDObserveMenu>(false);
}

void NHUDManager::SetAiRaidHUD() {
    SetBasicHUD();
    Switch<NHUDScoreBoard>(false);
    Switch<NHUDZombieScoreBoard, NHUDZombieRank, NHUDZombieReviveMenu>(true);
}

void NHUDManager::SetObserveHUD() {
    Switch<NHUDChatting, NHUDMobileChatting, NHUDMobileInputUI, NHUDPlayerInfomation, NHUDPlayerHpBar,
           NHUDRemainPlayer, NHUDTabBoard, NHUDDMRank, NHUDRespawn, NHUDCrossHair, NHUDGameMenu>(false);
    Switch<NHUDMinimap, NHUDKillMarkShower, NHUDKillMarkSaver, NHUDKillMessage, NHUDScoreBoard,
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

Ref<NHUDWindow> NHUDManager::Front() const {
    Ref<NHUDWindow> front;
    for (const auto& window : _windows)
        if (window && window->IsOpen() && (!front || front->kind == Kind::Question)) front = window;
    return front;
}

// Who writes goes on beside what he is asked.
bool NHUDManager::MakeRoom(const NHUDWindow& next) {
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
    const auto front = Front();
    const auto watching = GetHUD<NHUDObserveMenu>();
    return (front && front->kind != Kind::Glance) || (watching && watching->NeedsPointer());
}

bool NHUDManager::TakesKeys() const {
    const auto front = Front();
    return (front && front->TakesKeys()) || IsCovered();
}

// Fingers find nothing while it loads, behind a cut scene or without a line; neither do keys.
bool NHUDManager::IsCovered() const {
    const auto panel = Owner().Get<Panel>();
    return (panel && panel->alpha == 0) || SubLoading::IsUp() || PopupManager::IsActiveIssueToken();
}

// Escape closes what is in front. Where nothing is, the menu comes.
void NHUDManager::OnFrame() {
    if (!Controls::Instance().Pressed(keys::Escape) || IsCovered()) return;
    const auto front = Front();
    front ? front->OnBack() : MatchView::Now().menuWanted();
}

void NHUDManager::LoadEndGameScene() {
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::endgamescene_new);
}
