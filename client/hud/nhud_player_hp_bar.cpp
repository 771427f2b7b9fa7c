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

bool IsBehindWall(const glm::vec3& position) {
    const glm::vec3 offset = position - Cameras::ViewPosition();
    return bool(CastRay(Cameras::ViewPosition(), offset, glm::length(offset),
                        World::current->layers.Mask({"WorldModel"})));
}

// Teammates outside the view are named only if they are near, within 12 metres. The minimap shows the distant
// ones.
bool AreNear(const Ref<SceneObject>& head, const Ref<SceneObject>& otherHead) {
    constexpr float kMaxDistance = 29;  // in world units
    return head && otherHead &&
           glm::distance(head->Global().position, otherHead->Global().position) < kMaxDistance;
}

// Names outside the view are dimmed, and those behind a wall even more: an enemy may stand in front of it.
float NameAlpha(bool isInView, const glm::vec3& headPosition) {
    if (!isInView) return 0.6f;
    return IsBehindWall(headPosition) ? 0.35f : 1;
}

void ShowName(const NHUDHpBarProp& plate, const Game3rdPlayer& player, bool isEnemy) {
    SetText(plate.PlayerName, player.strUserName);
    hud::SetColour(plate.PlayerName, isEnemy ? hud::kRed : hud::kWhite);
}

constexpr float kNameHeight = 22;  // in units of the HUD's layout, like all sizes below
float NameWidth(const NHUDHpBarProp& plate) {
    return plate.PlayerName ? plate.PlayerName->MeasureSize().x : 0;
}

}  // namespace

// Arranges the names of one update on the screen, so that none covers another.
class NHUDPlayerHpBar::Layout {
public:
    explicit Layout(const glm::vec2& halfScreenSize) : halfScreen_(halfScreenSize) {}

    bool IsInView(const glm::vec3& screenPosition) const {
        return screenPosition.z > 0 && std::abs(screenPosition.x) < halfScreen_.x &&
               std::abs(screenPosition.y) < halfScreen_.y;
    }

    // Shows a name over its player's head, or at the edge of the screen if the player is outside the view.
    void PutName(NHUDHpBarProp& plate, const glm::vec3& screenPosition) {
        if (IsInView(screenPosition)) return PutOverHead(plate, screenPosition);
        const bool isInFront = screenPosition.z > 0;  // behind the camera, left and right are swapped
        PutAtEdge(plate, isInFront == (screenPosition.x > 0));
    }

private:
    // Puts a name over its player's head, but not on the cross-hair.
    void PutOverHead(NHUDHpBarProp& plate, const glm::vec2& head) {
        constexpr glm::vec2 kCrossHairArea(70, 34);
        constexpr float kLowest = -0.75f, kHighest = 0.8f;  // fractions of half the screen's height
        const bool isOnCrossHair = std::abs(head.x) < kCrossHairArea.x && std::abs(head.y) < kCrossHairArea.y;
        const float y = std::clamp(head.y, kLowest * halfScreen_.y, kHighest * halfScreen_.y);
        PlaceAboveOthers(plate, {head.x, isOnCrossHair ? kCrossHairArea.y : y});
    }

    // Puts the name of a player outside the view at the left or right edge of the screen, on the side where
    // the player is, below the minimap and above the stick. Further names follow below it.
    void PutAtEdge(NHUDHpBarProp& plate, bool isRight) {
        constexpr float kEdge = 0.93f, kTop = 60, kWidthOfTouchButtons = 110;
        const float buttons = Controls::Instance().usesTouch ? kWidthOfTouchButtons : 0;
        const float x = isRight ? kEdge * halfScreen_.x - buttons : -kEdge * halfScreen_.x;
        float& namesAtEdge = namesAtEdge_[isRight];
        PlaceAboveOthers(plate, {x, kTop - kNameHeight * namesAtEdge});
        ++namesAtEdge;
    }

    // Places the name at this position, or above the names that are there already. The name is invisible
    // where it would cover the scores or the minimap.
    void PlaceAboveOthers(NHUDHpBarProp& plate, glm::vec2 position) {
        constexpr float kMargin = 8;  // to the edge of the screen, which would cut the name off
        const float width = NameWidth(plate);
        const float maxX = std::max(halfScreen_.x - width / 2 - kMargin, 0.0f);
        position.x = std::clamp(position.x, -maxX, maxX);
        while (const NHUDHpBarProp* other = FindOverlappingName(position, width))
            position.y = other->Owner().Global().position.y + kNameHeight;
        plate.Owner().SetPosition({position, 0});

        const auto minimap = NHUDManager::Find<NHUDMinimap>();
        const bool isOnOtherElement = IsOnScores(position, width) ||
                                      (minimap && plate.PlayerName && minimap->Covers(*plate.PlayerName));
        if (plate.PlayerName && isOnOtherElement) plate.PlayerName->alpha = 0;
        placed_.push_back(&plate);
    }

    // Returns a name that one of this width would cover at this position, or null.
    const NHUDHpBarProp* FindOverlappingName(const glm::vec2& position, float width) const {
        constexpr float kTolerance = 0.5f;  // names that stand exactly above each other don't overlap
        const auto overlaps = [&](const NHUDHpBarProp* other) {
            const glm::vec2 distance = glm::abs(glm::vec2(other->Owner().Global().position) - position);
            return distance.x < (width + NameWidth(*other)) / 2 && distance.y < kNameHeight - kTolerance;
        };
        const auto found = std::ranges::find_if(placed_, overlaps);
        return found == placed_.end() ? nullptr : *found;
    }

    bool IsOnScores(const glm::vec2& position, float width) const {
        constexpr float kHalfScoresWidth = 216, kScoresHeight = 136;
        return std::abs(position.x) < kHalfScoresWidth + width / 2 &&
               position.y > halfScreen_.y - kScoresHeight - kNameHeight / 2;
    }

    const glm::vec2 halfScreen_;
    std::vector<NHUDHpBarProp*> placed_;
    std::array<float, 2> namesAtEdge_{};  // number of names at the left and at the right edge
};

void NHUDPlayerHpBar::OnInit() {
    SetActive(Origin, false);
    if (const auto aim = NHUDUtil::instance()) {
        aim->ShowAimedName = {this, &NHUDPlayerHpBar::ShowAimedEnemyName};
        aim->HideAimedName = {this, &NHUDPlayerHpBar::HideAimedEnemyName};
    }
}

// Creates a name plate for a player who has joined. The local player has none.
void NHUDPlayerHpBar::OnPlayerIn(int characterIndex) {
    auto& namePlates = playerHpBarList;
    auto& unusedPlates = Offlist;
    const auto& plateTemplate = Origin;
    const auto player = hud::FindPlayer(characterIndex);
    const bool needsPlate = player && player != hud::MyCharacter() && !namePlates.contains(characterIndex);
    if (!needsPlate || !plateTemplate || hud::IsMode(ModeIndex_DeathMatch)) return;
    if (unusedPlates.empty())
        unusedPlates.push_back(Copy(&plateTemplate->Owner(), UiRoot)->Get<NHUDHpBarProp>());
    namePlates[characterIndex] = unusedPlates.back();
    unusedPlates.pop_back();
}

// Removes the name plates of players who have left the match.
void NHUDPlayerHpBar::RemoveUnusedPlates() {
    std::erase_if(playerHpBarList, [this](const auto& entry) {
        const auto& [characterIndex, plate] = entry;
        if (hud::FindPlayer(characterIndex)) return false;
        SetActive(plate, false);
        Offlist.push_back(plate);
        return true;
    });
}

// Updates the names over the players' heads. In spite of the class's name, there are no health bars.
void NHUDPlayerHpBar::OnUpdate() {
    const auto& namePlates = playerHpBarList;
    const auto myCharacter = hud::MyCharacter();
    if (!myCharacter) return;
    RemoveUnusedPlates();  // so each of the remaining ones has a player

    // After death, the player sees through the eyes of a teammate, whose own name isn't shown.
    const auto viewer = hud::WatchedPlayer() ? hud::WatchedPlayer() : myCharacter;
    Layout layout(Screen::Instance().Area().Size() / 2.0f);
    for (const auto& [characterIndex, plate] : namePlates) {
        const auto player = hud::FindPlayer(characterIndex);
        const bool isEnemy = player->team != myCharacter->team;
        ShowName(*plate, *player, isEnemy);
        if (player == viewer || player->IsDead)
            SetActive(plate, false);
        else
            PlaceName(*plate, *player, isEnemy, viewer->Gv_InfoPos(), layout);
    }
}

// Shows the name over the player's head, or hides it. Enemies are named only while the player aims at them,
// teammates whenever they are in view or near.
void NHUDPlayerHpBar::PlaceName(NHUDHpBarProp& plate, const Game3rdPlayer& player, bool isEnemy,
                                const Ref<SceneObject>& viewerHead, Layout& layout) const {
    const Ref<SceneObject> head = player.Gv_InfoPos();
    if (!head) return plate.Owner().SetActive(false);
    const glm::vec3 screenPosition = hud::WorldToScreen(head->Global().position);
    const bool isInView = layout.IsInView(screenPosition);
    const bool isAimedAt = player.playerIndex == lastAimedIndex;
    const bool isNamed = isEnemy ? (isInView && isAimedAt) : (isInView || AreNear(head, viewerHead));
    plate.Owner().SetActive(isNamed);
    if (!isNamed) return;
    if (plate.PlayerName) plate.PlayerName->alpha = NameAlpha(isInView, head->Global().position);
    layout.PutName(plate, screenPosition);
}

void NHUDPlayerHpBar::ShowAimedEnemyName(int characterIndex) { lastAimedIndex = characterIndex; }
void NHUDPlayerHpBar::HideAimedEnemyName() { lastAimedIndex = -1; }

void NHUDPlayerHpBar::ExitWorld() {
    for (const auto& [characterIndex, plate] : playerHpBarList) Destroy(&plate->Owner());
    playerHpBarList.clear();
}

// ---- the name beside the cross-hair ----

void NHUDPlayerName::OnInit() {
    alpSetting = 0;
    hud::SetColour(UserNameLabel, hud::kRed);
    if (UserNameLabel) UserNameLabel->alpha = 0;
}

// Fades the name in while the player aims at an enemy without a name plate, and out otherwise. A fade takes
// three updates.
void NHUDPlayerName::OnUpdate() {
    auto& fadeStep = alpSetting;
    constexpr int kMaxStep = 3;
    constexpr float kAlphaPerStep = 0.3f;  // 0.9 at the end of the fade
    const auto aim = NHUDUtil::instance();
    if (!aim || !UserNameLabel) return;
    const bool isCrossHairOnEnemy = aim->IsAiming;
    const auto& enemy = aim->TargetPlayer;
    if (isCrossHairOnEnemy && enemy) SetText(UserNameLabel, enemy->strUserName);
    const auto namePlates = NHUDManager::Find<NHUDPlayerHpBar>();
    const bool hasNamePlate = enemy && namePlates && namePlates->HasNamePlate(enemy->playerIndex);
    const bool isShown = isCrossHairOnEnemy && !hasNamePlate;
    fadeStep = std::clamp(fadeStep + (isShown ? 1 : -1), 0, kMaxStep);
    UserNameLabel->alpha = kAlphaPerStep * static_cast<float>(fadeStep);
}
