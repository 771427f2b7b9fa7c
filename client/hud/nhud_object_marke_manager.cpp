#include "client/hud/nhud_object_marke_manager.h"

#include <algorithm>
#include <array>
#include <glm/geometric.hpp>

#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_util.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

using namespace engine;
using hud::SetActive, hud::SetText;

FIELDS(NHUDObjectMark, void, _Icon, _userNameLabel)
FIELDS(NHUDObjectMarkeManager, NHUDBase, _originalObject, _originNameMark)
REGISTER_COMPONENT(NHUDObjectMark)
REGISTER_COMPONENT(NHUDObjectMarkeManager)

namespace {

struct MarkInfomation {
    const char* spriteName;
    Colour color;
    float heightAboveObject;  // in world units
};

// The appearance of each type of marker; the index is ObjectMarkType.
constexpr std::array<MarkInfomation, 6> kMarkerAppearances{{{"", {1, 1, 1, 0.78f}, 0},
                                                            {"HUD_A", {1, 1, 1, 0.78f}, 0},
                                                            {"HUD_B", {1, 1, 1, 0.78f}, 0},
                                                            {"HUD_C4", {1, 1, 1, 0.78f}, 1.5f},
                                                            {"HUD_C4", {1, 0.26f, 0, 0.78f}, 1.5f},
                                                            {"", {1, 1, 1, 1}, 3}}};

const MarkInfomation& AppearanceOf(ObjectMarkType type) {
    return kMarkerAppearances[static_cast<std::size_t>(type)];
}

// Icons of near objects are larger, and more transparent, so that they hide nothing.
void ScaleIconByDistance(NHUDObjectMark& marker) {
    constexpr float MAX_SIZE_DISTANCE = 5;  // icons of nearer objects don't grow any more
    constexpr float kMaxScale = 5, kMinDistance = 0.1f;
    constexpr float kOpaqueDistance = 20, kMinOpacity = 0.25f;
    const float scale =
        std::clamp(kMaxScale * MAX_SIZE_DISTANCE / std::max(marker.distance, kMinDistance), 1.0f, kMaxScale);
    marker.Owner().SetLocalScale({scale, scale, 1});
    if (marker._Icon) marker._Icon->alpha = std::clamp(marker.distance / kOpaqueDistance, kMinOpacity, 1.0f);
}

}  // namespace

// ---- objects ----

// Creates the markers for the bomb sites and the bomb. A marker shows once it has an object to follow.
void NHUDObjectMarkeManager::OnInit() {
    for (const auto& copiedTemplate : {_originalObject, _originNameMark}) SetActive(copiedTemplate, false);
    if (!_originalObject) return;
    for (const auto type : {ObjectMarkType::BombSiteA, ObjectMarkType::BombSiteB, ObjectMarkType::DropedC4,
                            ObjectMarkType::PlacedC4}) {
        const Marker marker = CreateMarker(*_originalObject);
        const MarkInfomation& appearance = AppearanceOf(type);
        marker->markType = type;
        hud::SetSpriteImage(marker->_Icon, appearance.spriteName);
        hud::SetColour(marker->_Icon, appearance.color);
    }
}

// Creates a marker as a copy of the template for icons or for name tags, and adds it to the list of markers.
NHUDObjectMarkeManager::Marker NHUDObjectMarkeManager::CreateMarker(NHUDObjectMark& markerTemplate) {
    return _markList.emplace_back(Copy(&markerTemplate.Owner(), UiRoot)->Get<NHUDObjectMark>());
}

NHUDObjectMarkeManager::Marker NHUDObjectMarkeManager::GetObjectMark(ObjectMarkType type) const {
    const auto found = std::ranges::find_if(
        _markList, [&](const Marker& marker) { return marker->markType == type && marker->traceUser == -1; });
    return found == _markList.end() ? nullptr : *found;
}

void NHUDObjectMarkeManager::InitTraceObject(ObjectMarkType type, const Ref<SceneObject>& target, bool show) {
    if (const Marker marker = GetObjectMark(type)) marker->Follow(target);
    ShowMark(type, show);
}

// Shows or hides the marker of this type. A marker shows only if InitTraceObject has given it an object to
// follow.
void NHUDObjectMarkeManager::ShowMark(ObjectMarkType type, bool show) {
    const Marker marker = GetObjectMark(type);
    if (!marker || (show && !marker->traceObject))
        return QivLog::LogError(Format(" *** [NHUDObjectMarker.{0}ObjectMarker] Error ObjectType {1} {2}",
                                       show ? "Show" : "Hide", static_cast<int>(type),
                                       marker ? "TraceObject is Null" : "mark Is null"));
    marker->isShow = show;
    marker->Owner().SetActive(show);
}

// Adds a marker for an item on the ground. Returns the id of the new marker, or -1 if the layout has no
// markers.
int NHUDObjectMarkeManager::AddItemMarker(const std::string& name, const std::string& sprite,
                                          const Ref<SceneObject>& target) {
    if (!_originalObject) return -1;
    const Colour& colour = AppearanceOf(ObjectMarkType::None).color;  // items have no type of their own
    const Marker marker = CreateMarker(*_originalObject);
    marker->Owner().name = name;
    marker->_uid = _uid++;
    marker->Follow(target);
    marker->isShow = true;
    hud::SetSpriteImage(marker->_Icon, sprite);
    hud::SetColour(marker->_Icon, colour);
    return marker->_uid;
}

int NHUDObjectMarkeManager::AddTraceDropItem(const std::string& markName, const Ref<SceneObject>& target) {
    return AddItemMarker(markName, markName, target);
}

int NHUDObjectMarkeManager::AddPVEDropItem(const QivData::ConsumableInfo::Info& item,
                                           const Ref<SceneObject>& target) {
    return AddItemMarker(std::to_string(item.ID), "HUD_A", target);
}

void NHUDObjectMarkeManager::RemoveMark(int uid) {
    const auto found = std::ranges::find(_markList, uid, [](const Marker& marker) { return marker->_uid; });
    if (uid < 0 || found == _markList.end()) return;
    Destroy(&(*found)->Owner());
    _markList.erase(found);
}

// Moves all markers to their objects. Near markers are drawn over distant ones.
void NHUDObjectMarkeManager::OnUpdate() {
    if (!hud::LocalPlayer()) return;
    auto farthestFirst = _markList;
    std::ranges::sort(farthestFirst, std::ranges::greater(),
                      [](const Marker& marker) { return marker->distance; });
    for (const Marker& marker : farthestFirst) {
        marker->Owner().SetSiblingIndex(UiRoot->ChildCount());
        if (marker->isShow && marker->traceObject) UpdateMarkerOnScreen(*marker);
    }
}

// Returns where the marker is in the world: at its object, or above it.
static glm::vec3 PositionOf(const NHUDObjectMark& marker) {
    const float height = AppearanceOf(marker.markType).heightAboveObject;
    return marker.traceObject->WorldPose().position + glm::vec3(0, height, 0);
}

// Moves a marker over its object on the screen. Markers of objects behind the camera are hidden, and so are
// name tags under other widgets.
void NHUDObjectMarkeManager::UpdateMarkerOnScreen(NHUDObjectMark& marker) const {
    const glm::vec3 position = PositionOf(marker);
    const glm::vec3 screenPosition = hud::WorldToScreen(position);
    marker.distance = glm::distance(position, GameCameraManager::ViewPosition());
    const bool isBehindCamera = screenPosition.z < 0;
    if (isBehindCamera) return marker.Owner().SetActive(false);
    marker.Owner().SetActive(true);
    marker.Owner().SetPosition({screenPosition.x, screenPosition.y, 0});
    const bool isNameTag = bool(marker._userNameLabel);
    if (!isNameTag) return ScaleIconByDistance(marker);
    if (IsNameCovered(*marker._userNameLabel)) marker.Owner().SetActive(false);
}

bool NHUDObjectMarkeManager::IsNameCovered(Widget& name) const {
    const auto coversName = [&](const Ref<Widget>& widget) {
        return widget && hud::AreOverlapping(*widget, name);
    };
    if (std::ranges::any_of(occludingWidgets, coversName)) return true;
    const auto minimap = NHUDManager::Find<NHUDMinimap>();
    return minimap && minimap->Covers(name);
}

// ---- names of players, for observers ----

NHUDObjectMarkeManager::Marker NHUDObjectMarkeManager::FindUserMark(int characterIndex) const {
    const auto found = std::ranges::find_if(
        _markList, [&](const Marker& marker) { return marker->traceUser == characterIndex; });
    return found == _markList.end() ? nullptr : *found;
}

void NHUDObjectMarkeManager::AddUserName(int characterIndex) {
    const auto player = hud::FindPlayer(characterIndex);
    if (player && _originNameMark) AddNameTag(*player);
}

// Returns the object of the player's head, or that of the whole player if the model has no head.
static Ref<SceneObject> HeadOf(const Game3rdPlayer& player) {
    const auto headHitBox = player.GetGvHitBox(eHitBoxType::Head);
    return headHitBox ? Ref<SceneObject>(&headHitBox->Owner()) : player.GetTrans();
}

// Shows the player's name over their head, on a plate in the colour of their team.
void NHUDObjectMarkeManager::AddNameTag(const Game3rdPlayer& player) {
    constexpr Colour kRedPlate{0.341f, 0.098f, 0.117f, 1}, kBluePlate{0.023f, 0.074f, 0.105f, 1};
    const Marker nameTag = FindOrCreateNameTag(player.playerIndex);
    nameTag->Follow(HeadOf(player));
    hud::SetColour(nameTag->_Icon, player.team == hud::kRedTeam ? kRedPlate : kBluePlate);
    SetText(nameTag->_userNameLabel, player.strUserName);
}

// Returns the name tag of a player. It exists already if the player has left and joined again.
NHUDObjectMarkeManager::Marker NHUDObjectMarkeManager::FindOrCreateNameTag(int characterIndex) {
    if (const Marker existing = FindUserMark(characterIndex)) return existing;
    const Marker nameTag = CreateMarker(*_originNameMark);
    nameTag->markType = ObjectMarkType::ObserverPlayerName;
    nameTag->traceUser = characterIndex;
    return nameTag;
}

void NHUDObjectMarkeManager::SetUserNameShow(int characterIndex, bool isVisible) {
    const Marker marker = FindUserMark(characterIndex);
    if (!marker) return;
    marker->isShow = isVisible;
    if (!isVisible)
        marker->Owner().SetActive(false);  // OnUpdate shows the marker after moving it over the player's head
}
