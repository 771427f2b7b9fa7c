#include "client/hud/nhud_map.h"

#include <algorithm>
#include <array>
#include <glm/geometric.hpp>

#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/player/game_player.h"
#include "client/player/game_player_object.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/map/area_pos_name.h"
#include "client/world/map/interact_item_element.h"
#include "engine/assets/texture.h"
#include "engine/core/maths.h"
#include "engine/input/controls.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"
#include "engine/ui/sprite.h"

using namespace engine;
using hud::SetActive;

FIELDS(MinimapPlane, void, texture, size)
FIELDS(NHUDMinimapProps, void, Icon)
FIELDS(NHUDMap, NHUDBase, RotationObject, MapTexture, Mask, OriginProp)
FIELDS(NHUDMinimap, NHUDMap, AreaNameLabel)
METHODS(NHUDMinimap, PlusScale, MinusScale)
REGISTER_COMPONENT(MinimapPlane)
REGISTER_COMPONENT(NHUDMinimapProps)
REGISTER_COMPONENT(NHUDMinimap)
REGISTER_COMPONENT(NHUDWideMap)

namespace {

struct PropInfomation {
    const char* iconName;
    int iconDepth;
    float iconSize;  // factor for the size of the sprite in the atlas
    Colour colour;
};
// The icon of each type of object; the index is NHUDMap::MinimapPropType.
constexpr std::array<PropInfomation, 10> kIcons{{{"", 0, 1, hud::kWhite},
                                                 {"icon_updown", 3, 2, hud::kWhite},
                                                 {"ping_icon", 2, 2, hud::kGreen},
                                                 {"ping_icon", 2, 2, hud::kRed},
                                                 {"blasting_A", 1, 2, hud::kWhite},
                                                 {"blasting_B", 1, 2, hud::kWhite},
                                                 {"icon_c4", 2, 1, hud::kWhite},
                                                 {"icon_c4", 5, 1, hud::kRed},
                                                 {"icon_skull", 4, 2, hud::kWhite},
                                                 {"item_mark", 1, 0.5f, hud::kWhite}}};

// Returns the direction in which the player looks, in degrees. For the local player, that is the direction of
// the camera, because the body follows the camera with a delay.
float HeadingOf(const Game3rdPlayer& player) {
    const bool isLocal = hud::IsLocalPlayer(player.playerIndex);
    return ToEuler(isLocal ? hud::LocalPlayer()->cameraLookRotation : player.Gv_LookRot()).y;
}

// Answers whether this player is an enemy of the watched player. The map shows what the watched player sees.
bool IsEnemyOfWatched(const Game3rdPlayer& player) {
    const auto watched = hud::WatchedPlayer();
    return !watched || !hud::Mode()->IsSameTeam(*watched, player);
}

// Gives the icon the picture for this type of object, unless the icon already has that picture.
void ShowIconType(NHUDMinimapProps& icon, NHUDMap::MinimapPropType type) {
    if (icon.IconType == type) return;
    icon.IconType = type;
    const PropInfomation& appearance = kIcons[static_cast<std::size_t>(type)];
    icon.Icon->name = appearance.iconName;
    icon.Icon->depth = appearance.iconDepth;
    icon.Icon->colour = appearance.colour;
    icon.Icon->SizeToImage();
    icon.Icon->size *= appearance.iconSize;
}

// Once the bomb is planted, attackers see only the site with the bomb. Defenders see both sites until a
// teammate has found the bomb. From then on, the icon of the bomb shows the defenders where to go.
bool IsSiteVisible(const BombGameMode& mode, const BombGamePlayer& me, eBombSite site) {
    const eBombSite siteWithBomb = mode._curBombSite;
    const bool isPlantedElsewhere = siteWithBomb != BOBMSITE_NONE && siteWithBomb != site;
    const bool hasTeamFoundBomb = mode.IsReceiveFindOutC4;
    if (me.PlayerRule == BombGamePlayer::BombRule::Attack) return !isPlantedElsewhere;
    if (me.PlayerRule == BombGamePlayer::BombRule::Defense) return !hasTeamFoundBomb;
    return true;
}

// Returns the dropped or planted bomb, or null if a player carries it. Defenders see the bomb only after
// their team has found it.
Ref<SceneObject> FindVisibleBomb(const BombGameMode& mode, const BombGamePlayer& me) {
    const bool isOnGround = mode.DroppedC4ActiveSelf();
    const bool isDefender = me.PlayerRule == BombGamePlayer::BombRule::Defense;
    const bool hasTeamFoundBomb = mode.IsReceiveFindOutC4;
    const bool isVisible = isOnGround && (!isDefender || hasTeamFoundBomb);
    return isVisible ? mode.GetDroppedC4Transform() : nullptr;
}

glm::vec2 Rotate(const glm::vec2& position, float degrees) {
    return glm::vec2(AxisAngle({0, 0, 1}, degrees) * glm::vec3(position, 0));
}

}  // namespace

// Takes the picture of the current map from its scene. Maps without such a picture have no minimap.
void NHUDMap::OnInit() {
    const auto plane = World::current->Find<MinimapPlane>();
    SetActive(OriginProp, false);
    const bool hasTexture = plane && plane->texture && plane->size.x > 0 && plane->size.y > 0;
    if (!hasTexture || !MapTexture || !RotationObject) return;
    MapTexture->texture = plane->texture;
    MapTexture->size = glm::vec2(plane->texture->Size());
    _pixelsPerUnit = MapTexture->size / plane->size;
    _miniMapScale = RotationObject->LocalPose().scale.x;
    _isActive = true;
}

glm::vec2 NHUDMap::GetRaderTargetPos(const glm::vec3& position) const {
    return glm::vec2(position.x, position.z) * _pixelsPerUnit;
}

// Returns the icon for a player, as the watched player sees them.
NHUDMap::MinimapPropType NHUDMap::GetUserPropType(const Game3rdPlayer& player) {
    if (player.IsDead) return Dead;
    if (hud::IsWatched(player.playerIndex)) return Player;
    if (IsEnemyOfWatched(player)) return Enemy;
    const BombGameMode* bombMode = BombGameMode::Current();
    const bool carriesBomb = bombMode && bombMode->c4HavePlayerIndex == player.playerIndex;
    return carriesBomb ? C4Player : Ally;
}

// Teammates always show, enemies only while they are alive and a teammate has discovered them.
bool NHUDMap::IsShownOnMap(const Game3rdPlayer& player) {
    const bool isDiscovered = player.isDiscoveredEnemy && !player.IsDead;
    return player.isParticipate && (!IsEnemyOfWatched(player) || isDiscovered);
}

void NHUDMap::OnUpdate() {
    if (!_isActive || !hud::Mode()) return;
    _iconCount = 0;
    AddPlayerIcons();
    AddBombIcons();
    AddRaidIcons();
    for (std::size_t unused = _iconCount; unused < _icons.size(); ++unused) SetActive(_icons[unused], false);
}

// Icons of living players point where they look. The icons of the dead and of the player with the bomb are
// upright.
void NHUDMap::AddPlayerIcons() {
    for (const auto& [index, player] : hud::Players()) {
        const bool isPlaying = player && player->team != Game3rdPlayer::OBSERVER_TEAM;
        if (!isPlaying || !IsShownOnMap(*player)) continue;
        const auto type = GetUserPropType(*player);
        const bool isArrow = type == Player || type == Ally || type == Enemy;
        if (isArrow)
            AddIcon(type, player->GetPos(), -HeadingOf(*player));
        else
            AddUprightIcon(type, player->GetPos());
    }
}

// Shows the bomb sites, and the bomb while nobody carries it.
void NHUDMap::AddBombIcons() {
    const BombGameMode* bombMode = BombGameMode::Current();
    const auto localPlayer = bombMode ? bombMode->LocalBombPlayer() : nullptr;
    if (!localPlayer) return;
    if (IsSiteVisible(*bombMode, *localPlayer, BOBMSITE_A)) AddSiteIcon(BoomSiteA, "BombSite1");
    if (IsSiteVisible(*bombMode, *localPlayer, BOBMSITE_B)) AddSiteIcon(BoomSiteB, "BombSite2");
    if (const auto bomb = FindVisibleBomb(*bombMode, *localPlayer))
        AddUprightIcon(DropedC4, bomb->WorldPose().position);
}

void NHUDMap::AddSiteIcon(MinimapPropType icon, const std::string& siteObjectName) {
    if (const auto site = World::current->Find(siteObjectName))
        AddUprightIcon(icon, site->WorldPose().position);
}

// In a raid, shows living monsters and the boxes that still contain something.
void NHUDMap::AddRaidIcons() {
    if (!hud::IsMode(ModeIndex_AIRaid)) return;
    for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList())
        if (monster && !monster->_isDead) AddUprightIcon(Enemy, monster->GetPos());
    for (const glm::vec3& box : InteractItemElement::FilledBoxPositions()) AddUprightIcon(ItemBox, box);
}

// Adds an icon that doesn't turn with the map.
void NHUDMap::AddUprightIcon(MinimapPropType type, const glm::vec3& position) {
    AddIcon(type, position, -MapRotation());
}

// Returns the next icon that isn't in use. Each update places all icons anew, and reuses the icons of the
// last update.
const Ref<NHUDMinimapProps>& NHUDMap::TakeIcon() {
    const bool needsNewIcon = _iconCount == _icons.size();
    if (needsNewIcon) {
        const auto copy = OriginProp ? Copy(&OriginProp->Owner(), RotationObject) : nullptr;
        _icons.push_back(copy ? copy->Get<NHUDMinimapProps>() : nullptr);
    }
    const auto& icon = _icons[_iconCount];
    ++_iconCount;
    return icon;
}

// Shows one more icon at a position of the world. The rotation is relative to the picture of the map, in
// degrees counter-clockwise.
void NHUDMap::AddIcon(MinimapPropType type, const glm::vec3& position, float rotation) {
    const auto& icon = TakeIcon();
    if (!icon || !icon->Icon) return;
    ShowIconType(*icon, type);
    const glm::vec2 mapCentre(MapTexture->Owner().LocalPose().position);
    const glm::vec2 offsetFromMapCentre = GetRaderTargetPos(position);
    const glm::vec2 positionOnMap = ClampToMapEdge(offsetFromMapCentre + mapCentre, icon->Icon->size);
    icon->Owner().SetLocalPosition({positionOnMap, 0});
    icon->Owner().SetLocalRotation(AxisAngle({0, 0, 1}, rotation));
    icon->Owner().SetActive(true);
}

// Returns the position of an icon on the map. If the icon would be outside the visible part of the map,
// returns a position at the edge of that part.
glm::vec2 NHUDMap::ClampToMapEdge(const glm::vec2& position, const glm::vec2& iconSize) const {
    constexpr glm::vec2 kUnlimited(1e6f);
    const glm::vec2 halfMaskSize = Mask ? Mask->size / 2.0f / _miniMapScale : kUnlimited;
    const glm::vec2 limit = halfMaskSize - iconSize / 2.0f;
    const glm::vec2 positionInMask = glm::clamp(Rotate(position, MapRotation()), -limit, limit);
    return Rotate(positionInMask, -MapRotation());
}

// ---- the minimap in the corner ----

// At the smallest scale, the minimap shows the largest part of the map.
constexpr float _minimapScaleMin = 0.4f, _minimapScaleMax = 1.6f;
constexpr float kScalePerClick = 0.1f;

void NHUDMinimap::OnInit() {
    NHUDMap::OnInit();
    UpdateMinimapScale(_minimapScaleMin);
    _areas = World::current->FindAll<AreaPosName>();
}

float NHUDMinimap::MapRotation() const {
    const auto watched = hud::WatchedPlayer();
    return watched ? HeadingOf(*watched) : 0;
}

void NHUDMinimap::OnUpdate() {
    HandleZoomKeys();
    const auto watched = hud::WatchedPlayer();
    const bool hasMap = _isActive;
    if (hasMap && watched) CentreOnPlayer(*watched);
    ShowAreaName(watched);
    NHUDMap::OnUpdate();
}

// Changes the scale by 1 per second while the plus or minus key is held.
void NHUDMinimap::HandleZoomKeys() {
    const Controls& controls = Controls::Instance();
    const auto zoomStep = static_cast<float>(World::current->clock.deltaTime);
    if (controls.IsHeld('=') || controls.IsHeld(keys::KeypadPlus))
        UpdateMinimapScale(_miniMapScale + zoomStep);
    if (controls.IsHeld('-') || controls.IsHeld(keys::KeypadMinus))
        UpdateMinimapScale(_miniMapScale - zoomStep);
}

// Moves and turns the map, so that the player stays in its centre and always looks up.
void NHUDMinimap::CentreOnPlayer(const Game3rdPlayer& player) {
    const glm::vec2 playerOnMap = GetRaderTargetPos(player.GetPos());
    MapTexture->Owner().SetLocalPosition({-playerOnMap, 0});
    RotationObject->SetLocalRotation(AxisAngle({0, 0, 1}, MapRotation()));
}

// Shows the name of the area where the player is, if that area has one.
void NHUDMinimap::ShowAreaName(const Ref<Game3rdPlayer>& player) {
    const auto area = std::ranges::find_if(_areas, [&](const auto& candidate) {
        return player && candidate && candidate->Contains(player->GetPos());
    });
    hud::SetText(AreaNameLabel, area == _areas.end() ? "" : UILabelEx::GetString((*area)->areaName));
}

bool NHUDMinimap::Covers(Widget& widget) const {
    const bool isUnderAreaName =
        AreaNameLabel && !AreaNameLabel->text.empty() && hud::AreOverlapping(*AreaNameLabel, widget);
    return IsShown() && (isUnderAreaName || (Mask && hud::AreOverlapping(*Mask, widget)));
}

void NHUDMinimap::PlusScale() { UpdateMinimapScale(_miniMapScale + kScalePerClick); }
void NHUDMinimap::MinusScale() { UpdateMinimapScale(_miniMapScale - kScalePerClick); }

void NHUDMinimap::UpdateMinimapScale(float value) {
    _miniMapScale = std::clamp(value, _minimapScaleMin, _minimapScaleMax);
    if (RotationObject) RotationObject->SetLocalScale({_miniMapScale, _miniMapScale, 1});
}
