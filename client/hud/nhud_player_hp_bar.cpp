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

// Returns the object at which a player's name shows, above the head.
Ref<SceneObject> NameAnchorOf(const Game3rdPlayer& player) { return player.Gv_InfoPos(); }

// Teammates outside the view are only named if they are near. The minimap shows distant teammates.
bool AreNear(const Game3rdPlayer& player, const Game3rdPlayer& other) {
    constexpr float kMaxDistance = 29;  // in world units
    const Ref<SceneObject> head = NameAnchorOf(player), otherHead = NameAnchorOf(other);
    return head && otherHead &&
           glm::distance(head->WorldPose().position, otherHead->WorldPose().position) < kMaxDistance;
}

// Names of players outside the view are dimmed. Names of players behind a wall are dimmed even more, because
// an enemy may stand in front of the wall.
float NameAlpha(bool isInView, const glm::vec3& headPosition) {
    if (!isInView) return 0.6f;
    return IsBehindWall(headPosition) ? 0.35f : 1;
}

bool IsInEnemyTeam(const Game3rdPlayer& player) { return player.team != hud::MyCharacter()->team; }

void SetName(const NHUDHpBarProp& plate, const Game3rdPlayer& player, float alpha) {
    SetText(plate.PlayerName, player.strUserName);
    hud::SetColour(plate.PlayerName, IsInEnemyTeam(player) ? hud::kRed : hud::kWhite);
    if (plate.PlayerName) plate.PlayerName->alpha = alpha;
}

constexpr float kNameHeight = 22;  // in units of the HUD's layout, like all sizes below
float NameWidth(const NHUDHpBarProp& plate) {
    return plate.PlayerName ? plate.PlayerName->MeasureSize().x : 0;
}

}  // namespace

// Arranges the names of one update on the screen, so that none covers another.
class NHUDPlayerHpBar::NameLayout {
public:
    explicit NameLayout(const glm::vec2& halfScreenSize) : halfScreen_(halfScreenSize) {}

    bool IsInView(const glm::vec3& screenPosition) const {
        return screenPosition.z > 0 && std::abs(screenPosition.x) < halfScreen_.x &&
               std::abs(screenPosition.y) < halfScreen_.y;
    }

    // Shows a name over its player's head, or at the edge of the screen if the player is outside the view.
    void PlaceName(NHUDHpBarProp& plate, const glm::vec3& screenPosition) {
        if (IsInView(screenPosition)) return PlaceOverHead(plate, screenPosition);
        const bool isInFront = screenPosition.z > 0;  // behind the camera, left and right are swapped
        const bool isOnRightSide = isInFront == (screenPosition.x > 0);
        PlaceAtEdge(plate, isOnRightSide);
    }

private:
    // Puts a name over its player's head, but not on the cross-hair.
    void PlaceOverHead(NHUDHpBarProp& plate, const glm::vec2& head) {
        constexpr glm::vec2 kCrossHairArea(70, 34);
        constexpr float kLowest = -0.75f, kHighest = 0.8f;  // fractions of half the screen's height
        const bool isOnCrossHair = std::abs(head.x) < kCrossHairArea.x && std::abs(head.y) < kCrossHairArea.y;
        const float y = std::clamp(head.y, kLowest * halfScreen_.y, kHighest * halfScreen_.y);
        PlaceAboveOthers(plate, {head.x, isOnCrossHair ? kCrossHairArea.y : y});
    }

    // Puts the name of a player outside the view at the left or right edge of the screen, on the side where
    // the player is, below the minimap and above the stick. Further names follow below the first.
    void PlaceAtEdge(NHUDHpBarProp& plate, bool isRight) {
        constexpr float kEdge = 0.93f, kTop = 60, kWidthOfTouchButtons = 110;
        const float buttons = Controls::Instance().usesTouch ? kWidthOfTouchButtons : 0;
        const float x = isRight ? kEdge * halfScreen_.x - buttons : -kEdge * halfScreen_.x;
        float& namesAtEdge = namesAtEdge_[isRight];
        PlaceAboveOthers(plate, {x, kTop - kNameHeight * namesAtEdge});
        ++namesAtEdge;
    }

    // Places the name at this position or, if other names are there already, above them.
    void PlaceAboveOthers(NHUDHpBarProp& plate, glm::vec2 position) {
        constexpr float kMargin = 8;  // to the edge of the screen, which would cut the name off
        const float width = NameWidth(plate);
        const float maxX = std::max(halfScreen_.x - width / 2 - kMargin, 0.0f);
        position.x = std::clamp(position.x, -maxX, maxX);
        while (const NHUDHpBarProp* other = FindOverlappingName(position, width))
            position.y = other->Owner().WorldPose().position.y + kNameHeight;
        plate.Owner().SetPosition({position, 0});
        if (plate.PlayerName) HideIfCovering(*plate.PlayerName, position, width);
        placed_.push_back(&plate);
    }

    // Makes a name invisible that would cover the scores or the minimap. Each update sets the alpha anew, so
    // the name appears again as soon as it has moved away.
    void HideIfCovering(Label& name, const glm::vec2& position, float width) const {
        const auto minimap = NHUDManager::Find<NHUDMinimap>();
        if (IsOnScores(position, width) || (minimap && minimap->Covers(name))) name.alpha = 0;
    }

    // Returns a name that another name of this width would cover at this position, or null.
    const NHUDHpBarProp* FindOverlappingName(const glm::vec2& position, float width) const {
        constexpr float kTolerance = 0.5f;  // for rounding errors, because names are stacked without a gap
        const auto overlaps = [&](const NHUDHpBarProp* other) {
            const glm::vec2 distance = glm::abs(glm::vec2(other->Owner().WorldPose().position) - position);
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
    RemoveUnusedPlates();  // the remaining plates all have a player

    // After death, the player sees through the eyes of a teammate.
    const auto viewer = hud::WatchedPlayer() ? hud::WatchedPlayer() : myCharacter;
    NameLayout layout(Screen::Instance().Area().Size() / 2.0f);
    for (const auto& [characterIndex, namePlate] : namePlates)
        UpdateNamePlate(*namePlate, *hud::FindPlayer(characterIndex), *viewer, layout);
}

// Shows the player's name over their head, or hides it if the viewer may not see it. The names of near
// teammates outside the view are shown at the edge of the screen. `layout` keeps the names from overlapping.
void NHUDPlayerHpBar::UpdateNamePlate(NHUDHpBarProp& plate, const Game3rdPlayer& player,
                                      const Game3rdPlayer& viewer, NameLayout& layout) const {
    const Ref<SceneObject> nameAnchor = NameAnchorOf(player);
    if (!nameAnchor) return plate.Owner().SetActive(false);
    const glm::vec3 position = nameAnchor->WorldPose().position;
    const glm::vec3 screenPosition = hud::WorldToScreen(position);
    const bool isInView = layout.IsInView(screenPosition);
    const bool isVisible = IsNameVisible(player, viewer, isInView);
    plate.Owner().SetActive(isVisible);
    if (!isVisible) return;
    SetName(plate, player, NameAlpha(isInView, position));
    layout.PlaceName(plate, screenPosition);
}

// Enemies are named only while the player aims at them. Teammates are named whenever they are in view or
// near.
bool NHUDPlayerHpBar::IsNameVisible(const Game3rdPlayer& player, const Game3rdPlayer& viewer,
                                    bool isInView) const {
    if (&player == &viewer || player.IsDead) return false;
    const bool isAimedAt = player.playerIndex == lastAimedIndex;
    return IsInEnemyTeam(player) ? (isInView && isAimedAt) : (isInView || AreNear(player, viewer));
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

// Fades the name in while the player aims at an enemy without a name plate, and out otherwise.
void NHUDPlayerName::OnUpdate() {
    const auto aim = NHUDUtil::instance();
    if (!aim || !UserNameLabel) return;
    const bool isCrossHairOnEnemy = aim->IsAiming;
    const auto& enemy = aim->TargetPlayer;  // the monsters of a raid have no names and aren't stored here
    if (isCrossHairOnEnemy && enemy) SetText(UserNameLabel, enemy->strUserName);
    const auto namePlates = NHUDManager::Find<NHUDPlayerHpBar>();
    const bool hasNamePlate = enemy && namePlates && namePlates->HasNamePlate(enemy->playerIndex);
    FadeOneStep(/*isShown=*/isCrossHairOnEnemy && !hasNamePlate);
}

// Changes the name's alpha by a step. A complete fade takes three steps.
void NHUDPlayerName::FadeOneStep(bool isShown) {
    auto& fadeStep = alpSetting;
    constexpr int kMaxStep = 3;
    constexpr float kAlphaPerStep = 0.3f;  // the name stays slightly transparent
    fadeStep = std::clamp(fadeStep + (isShown ? 1 : -1), 0, kMaxStep);
    UserNameLabel->alpha = kAlphaPerStep * static_cast<float>(fadeStep);
}
