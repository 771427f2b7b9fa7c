#include "client/hud/nhud_player_hp_bar.h"

#include <algorithm>
#include <array>
#include <glm/geometric.hpp>

#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_util.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/input/controls.h"
#include "engine/physics/casts.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using hud::SetActive, hud::SetText;
using Cameras = GameCameraManager;

FIELDS(NHUDHpBarProp, void, PlayerName)
FIELDS(NHUDPlayerHpBar, NHUDBase, Origin)
FIELDS(NHUDPlayerName, NHUDBase, UserNameLabel)
REGISTER_COMPONENT(NHUDPlayerName)
REGISTER_COMPONENT(NHUDHpBarProp)
REGISTER_COMPONENT(NHUDPlayerHpBar)

namespace {

bool IsBehindWall(const glm::vec3& place) {
    const glm::vec3 way = place - Cameras::ViewPosition();
    return bool(
        CastRay(Cameras::ViewPosition(), way, glm::length(way), World::current->layers.Mask({"WorldModel"})));
}

constexpr float kLine = 22;  // as high as a name
float WidthOf(const NHUDHpBarProp& plate) { return plate.PlayerName ? plate.PlayerName->UpdateSize().x : 0; }

// The names on the screen, from one update to the next. None hides another.
class Plates {
public:
    explicit Plates(const glm::vec2& half) : half_(half) {}

    void PutOver(NHUDHpBarProp& plate, const glm::vec2& head) {
        const bool isAtCrossHair = std::abs(head.x) < 70 && std::abs(head.y) < 34;  // it stays free
        Put(plate, {head.x, isAtCrossHair ? 34 : std::clamp(head.y, -0.75f * half_.y, 0.8f * half_.y)});
    }
    // Where he is out of view: between map and stick, one below the other.
    void PutAside(NHUDHpBarProp& plate, bool isRight) {
        constexpr float kEdge = 0.93f, kTop = 60, kThumb = 110;  // kThumb: there are buttons on the right
        const float x =
            isRight ? kEdge * half_.x - (Controls::Instance().usesTouch ? kThumb : 0) : -kEdge * half_.x;
        Put(plate, {x, kTop - kLine * waiting_[isRight]++});
    }

private:
    // Who stands behind another is above him.
    void Put(NHUDHpBarProp& plate, glm::vec2 at) {
        const float width = WidthOf(plate);
        const float most = std::max(half_.x - width / 2 - 8, 0.0f);  // else its end is cut off
        at.x = std::clamp(at.x, -most, most);
        const auto hides = [&](const NHUDHpBarProp* other) {
            const glm::vec2 way = glm::abs(glm::vec2(other->Owner().Global().position) - at);
            return way.x < (width + WidthOf(*other)) / 2 && way.y < kLine - 0.5f;
        };
        for (auto other = std::ranges::find_if(placed_, hides); other != placed_.end();
             other = std::ranges::find_if(placed_, hides))
            at.y = (*other)->Owner().Global().position.y + kLine;
        constexpr glm::vec2 kScores(216, 136);  // from the middle, and from the upper edge
        const bool isInScores =
            std::abs(at.x) < kScores.x + width / 2 && at.y > half_.y - kScores.y - kLine / 2;
        plate.Owner().SetPosition({at, 0});
        const auto map = NHUDManager::Find<NHUDMinimap>();
        if (plate.PlayerName && (isInScores || (map && map->Covers(*plate.PlayerName))))
            plate.PlayerName->alpha = 0;
        placed_.push_back(&plate);
    }

    const glm::vec2 half_;  // of the screen
    std::vector<NHUDHpBarProp*> placed_;
    std::array<float, 2> waiting_{};  // on the left and on the right
};

}  // namespace

void NHUDPlayerHpBar::OnInit() {
    SetActive(Origin, false);
    if (const auto aim = NHUDUtil::instance()) {
        aim->ShowAimedName = {this, &NHUDPlayerHpBar::ShowAimedEnemyName};
        aim->HideAimedName = {this, &NHUDPlayerHpBar::HideAimedEnemyName};
    }
}

void NHUDPlayerHpBar::OnPlayerIn(int index) {
    const auto player = hud::Player(index);
    if (!player || !Origin || player == hud::My3rdPlayer() || playerHpBarList.contains(index) ||
        hud::IsMode(ModeIndex_DeathMatch))
        return;
    if (Offlist.empty()) Offlist.push_back(Copy(&Origin->Owner(), UiRoot)->Get<NHUDHpBarProp>());
    playerHpBarList[index] = Offlist.back();
    Offlist.pop_back();
}

void NHUDPlayerHpBar::OnUpdate() {
    const auto mine = hud::My3rdPlayer();
    if (!mine) return;
    std::erase_if(playerHpBarList, [this](const auto& entry) {
        const auto& [index, plate] = entry;
        if (hud::Player(index)) return false;
        SetActive(plate, false);
        Offlist.push_back(plate);
        return true;
    });

    const auto eyes = hud::WatchedPlayer() ? hud::WatchedPlayer() : mine;  // the dead see through a mate's
    const glm::vec2 half = Screen::Instance().Area().Size() / 2.0f;
    Plates plates(half);
    for (const auto& [index, plate] : playerHpBarList) {
        const auto player = hud::Player(index);
        const bool isEnemy = player->team != mine->team;
        SetText(plate->PlayerName, player->strUserName);
        hud::SetColour(plate->PlayerName, isEnemy ? hud::kRed : hud::kWhite);

        const auto point = player == eyes ? nullptr : player->Gv_InfoPos();
        const glm::vec3 seen = point ? hud::WorldToScreen(point->Global().position) : glm::vec3(0, 0, -1);
        const bool isInView = seen.z > 0 && std::abs(seen.x) < half.x && std::abs(seen.y) < half.y;
        constexpr float kNear = 29;  // 12 metres: of mates out of view only these are named, the map has all
        const auto own = eyes->Gv_InfoPos();
        const bool isNear =
            point && own && glm::distance(point->Global().position, own->Global().position) < kNear;
        const bool isShown =
            point && !player->IsDead && (isEnemy ? isInView && index == lastAimedIndex : isInView || isNear);
        SetActive(plate, isShown);
        if (!isShown) continue;
        // Behind a wall he is a hint: an enemy may stand before it.
        if (plate->PlayerName)
            plate->PlayerName->alpha = !isInView ? 0.6f : IsBehindWall(point->Global().position) ? 0.35f : 1;
        if (isInView)
            plates.PutOver(*plate, seen);
        else
            plates.PutAside(*plate, (seen.z > 0) == (seen.x > 0));
    }
}

void NHUDPlayerHpBar::ShowAimedEnemyName(int characterIndex) { lastAimedIndex = characterIndex; }
void NHUDPlayerHpBar::HideAimedEnemyName() { lastAimedIndex = -1; }

void NHUDPlayerHpBar::ExitWorld() {
    for (const auto& [index, plate] : playerHpBarList) Destroy(&plate->Owner());
    playerHpBarList.clear();
}

void NHUDPlayerName::OnInit() {
    alpSetting = 0;
    hud::SetColour(UserNameLabel, hud::kRed);
    if (UserNameLabel) UserNameLabel->alpha = 0;
}

void NHUDPlayerName::OnUpdate() {
    const auto aim = NHUDUtil::instance();
    if (!aim || !UserNameLabel) return;
    if (aim->IsAiming && aim->TargetPlayer) SetText(UserNameLabel, aim->TargetPlayer->strUserName);
    const auto plates = NHUDManager::Find<NHUDPlayerHpBar>();
    const bool isNamed = aim->TargetPlayer && plates && plates->HasNamePlate(aim->TargetPlayer->playerIndex);
    alpSetting = std::clamp(alpSetting + (aim->IsAiming && !isNamed ? 1 : -1), 0, 3);
    UserNameLabel->alpha = 0.3f * static_cast<float>(alpSetting);
}
