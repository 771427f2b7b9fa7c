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
    float iconSize;  // of what the atlas says
    Colour colour;
};
constexpr std::array<PropInfomation, 10> kProps{{{"", 0, 1, hud::kWhite},
                                                 {"icon_updown", 3, 2, hud::kWhite},
                                                 {"ping_icon", 2, 2, hud::kGreen},
                                                 {"ping_icon", 2, 2, hud::kRed},
                                                 {"blasting_A", 1, 2, hud::kWhite},
                                                 {"blasting_B", 1, 2, hud::kWhite},
                                                 {"icon_c4", 2, 1, hud::kWhite},
                                                 {"icon_c4", 5, 1, hud::kRed},
                                                 {"icon_skull", 4, 2, hud::kWhite},
                                                 {"item_mark", 1, 0.5f, hud::kWhite}}};

float HeadingOf(const Game3rdPlayer& player) {  // his own body turns after his eyes
    return ToEuler(hud::IsLocalPlayer(player.playerIndex) ? hud::LocalPlayer()->cameraLookRotation
                                                          : player.Gv_LookRot())
        .y;
}
bool IsFoe(const Game3rdPlayer& player) {  // of whoever is watched, whose eyes the map is for
    const auto watched = hud::WatchedPlayer();
    return !watched || !hud::Mode()->IsSameTeam(*watched, player);
}
glm::vec2 Turn(const glm::vec2& place, float degrees) {
    return glm::vec2(AxisAngle({0, 0, 1}, degrees) * glm::vec3(place, 0));
}

}  // namespace

void NHUDMap::OnInit() {
    const auto plane = World::current->Find<MinimapPlane>();
    SetActive(OriginProp, false);
    if (!plane || !plane->texture || plane->size.x <= 0 || plane->size.y <= 0 || !MapTexture ||
        !RotationObject)
        return;
    MapTexture->texture = plane->texture;
    MapTexture->size = glm::vec2(plane->texture->Size());
    _pixelsPerUnit = MapTexture->size / plane->size;
    _miniMapScale = RotationObject->Local().scale.x;
    _isActive = true;
}

glm::vec2 NHUDMap::GetRaderTargetPos(const glm::vec3& place) const {
    return glm::vec2(place.x, place.z) * _pixelsPerUnit;
}

NHUDMap::MinimapPropType NHUDMap::GetUserPropType(const Game3rdPlayer& player) {
    if (player.IsDead) return Dead;
    if (hud::IsWatched(player.playerIndex)) return Player;
    if (IsFoe(player)) return Enemy;
    const BombGameMode* bomb = BombGameMode::Current();
    return bomb && bomb->c4HavePlayerIndex == player.playerIndex ? C4Player : Ally;
}

bool NHUDMap::IsShownOnMap(const Game3rdPlayer& player) {
    return player.isParticipate && (!IsFoe(player) || (player.isDiscoveredEnemy && !player.IsDead));
}

void NHUDMap::OnUpdate() {
    if (!_isActive || !hud::Mode()) return;
    std::size_t next = 0;
    for (const auto& [index, player] : hud::Mode()->Get3rdPlayerDictionary()) {
        if (!player || player->team == Game3rdPlayer::OBSERVER_TEAM) continue;
        const auto type = GetUserPropType(*player);
        const bool looks = type == Player || type == Ally || type == Enemy;  // the others stand upright
        const float turn = looks ? -HeadingOf(*player) : -MapRotation();
        if (IsShownOnMap(*player)) PlaceMark(next++, type, player->GetPos(), turn);
    }
    PlaceBombMarks(next);
    PlaceRaidMarks(next);
    for (; next < _marks.size(); ++next) SetActive(_marks[next], false);
}

// The sites, while they matter to him, and the bomb where it lies.
void NHUDMap::PlaceBombMarks(std::size_t& next) {
    const BombGameMode* bomb = BombGameMode::Current();
    const auto me = bomb ? bomb->GetBombPlayer() : nullptr;
    if (!me) return;
    const bool attacks = me->PlayerRule == BombGamePlayer::BombRule::Attack;
    const bool defends = me->PlayerRule == BombGamePlayer::BombRule::Defense;
    for (const auto& [site, type, name] :
         {std::tuple(BOBMSITE_A, BoomSiteA, "BombSite1"), std::tuple(BOBMSITE_B, BoomSiteB, "BombSite2")}) {
        const bool isOver = (attacks && bomb->_curBombSite != BOBMSITE_NONE && bomb->_curBombSite != site) ||
                            (defends && bomb->IsReceiveFindOutC4);
        const auto place = World::current->Find(name);
        if (!isOver && place) PlaceMark(next++, type, place->Global().position, -MapRotation());
    }
    const auto lying = bomb->DroppedC4ActiveSelf() ? bomb->GetDroppedC4Transform() : nullptr;
    if (lying && (!defends || bomb->IsReceiveFindOutC4))
        PlaceMark(next++, DropedC4, lying->Global().position, -MapRotation());
}

// Monsters, and boxes that hold something.
void NHUDMap::PlaceRaidMarks(std::size_t& next) {
    if (!hud::IsMode(ModeIndex_AIRaid)) return;
    for (const auto& monster : PVE::Manager::Instance().GetLiveNpcList())
        if (monster && !monster->_isDead) PlaceMark(next++, Enemy, monster->GetPos(), -MapRotation());
    for (const glm::vec3& box : InteractItemElement::FilledBoxPositions())
        PlaceMark(next++, ItemBox, box, -MapRotation());
}

// Whatever is too far away stays at the rim.
void NHUDMap::PlaceMark(std::size_t mark, MinimapPropType type, const glm::vec3& place, float turn) {
    while (_marks.size() <= mark) {
        const auto copy = OriginProp ? Copy(&OriginProp->Owner(), RotationObject) : nullptr;
        _marks.push_back(copy ? copy->Get<NHUDMinimapProps>() : nullptr);
    }
    const auto& prop = _marks[mark];
    if (!prop || !prop->Icon) return;
    const PropInfomation& look = kProps[static_cast<std::size_t>(type)];
    if (std::exchange(prop->IconType, type) != type) {
        prop->Icon->name = look.iconName;
        prop->Icon->depth = look.iconDepth;
        prop->Icon->colour = look.colour;
        prop->Icon->SizeToPicture();
        prop->Icon->size *= look.iconSize;
    }
    const glm::vec2 middle(MapTexture->Owner().Local().position);
    const glm::vec2 room =
        (Mask ? Mask->size / 2.0f / _miniMapScale : glm::vec2(1e6f)) - prop->Icon->size / 2.0f;
    const glm::vec2 seen = glm::clamp(Turn(GetRaderTargetPos(place) + middle, MapRotation()), -room, room);
    prop->Owner().SetLocalPosition({Turn(seen, -MapRotation()), 0});
    prop->Owner().SetLocalRotation(AxisAngle({0, 0, 1}, turn));
    prop->Owner().SetActive(true);
}

// ---- in the corner ----

void NHUDMinimap::OnInit() {
    NHUDMap::OnInit();
    UpdateMinimapScale(0.4f);
    _areas = World::current->FindAll<AreaPosName>();
}

float NHUDMinimap::MapRotation() const {
    const auto watched = hud::WatchedPlayer();
    return watched ? HeadingOf(*watched) : 0;
}

void NHUDMinimap::OnUpdate() {
    const Controls& controls = Controls::Instance();
    const auto step = static_cast<float>(World::current->clock.delta);
    if (controls.Held('=') || controls.Held(keys::KeypadPlus)) UpdateMinimapScale(_miniMapScale + step);
    if (controls.Held('-') || controls.Held(keys::KeypadMinus)) UpdateMinimapScale(_miniMapScale - step);
    const auto watched = hud::WatchedPlayer();
    if (_isActive && watched) {
        MapTexture->Owner().SetLocalPosition({-GetRaderTargetPos(watched->GetPos()), 0});
        RotationObject->SetLocalRotation(AxisAngle({0, 0, 1}, MapRotation()));
    }
    const auto area = std::ranges::find_if(
        _areas, [&](const auto& each) { return watched && each && each->Contains(watched->GetPos()); });
    hud::SetText(AreaNameLabel, area == _areas.end() ? "" : UILabelEx::GetString((*area)->areaName));
    NHUDMap::OnUpdate();
}

bool NHUDMinimap::Covers(Widget& name) const {
    const bool isOnPlace =
        AreaNameLabel && !AreaNameLabel->text.empty() && hud::AreOverlapping(*AreaNameLabel, name);
    return IsShown() && (isOnPlace || (Mask && hud::AreOverlapping(*Mask, name)));
}

void NHUDMinimap::PlusScale() { UpdateMinimapScale(_miniMapScale + 0.1f); }
void NHUDMinimap::MinusScale() { UpdateMinimapScale(_miniMapScale - 0.1f); }

void NHUDMinimap::UpdateMinimapScale(float value) {
    constexpr float _minimapScaleMin = 0.4f, _minimapScaleMax = 1.6f;
    _miniMapScale = std::clamp(value, _minimapScaleMin, _minimapScaleMax);
    if (RotationObject) RotationObject->SetLocalScale({_miniMapScale, _miniMapScale, 1});
}
