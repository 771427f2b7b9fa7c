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

// The appearance of each type of mark; the index is ObjectMarkType.
constexpr std::array<MarkInfomation, 6> kMarks{{{"", {1, 1, 1, 0.78f}, 0},
                                                {"HUD_A", {1, 1, 1, 0.78f}, 0},
                                                {"HUD_B", {1, 1, 1, 0.78f}, 0},
                                                {"HUD_C4", {1, 1, 1, 0.78f}, 1.5f},
                                                {"HUD_C4", {1, 0.26f, 0, 0.78f}, 1.5f},
                                                {"", {1, 1, 1, 1}, 3}}};

const MarkInfomation& AppearanceOf(ObjectMarkType type) { return kMarks[static_cast<std::size_t>(type)]; }

// Icons of near objects are larger, and more transparent, so that they hide nothing.
void ScaleIconByDistance(NHUDObjectMark& mark) {
    constexpr float MAX_SIZE_DISTANCE = 5;  // icons of nearer objects don't grow any more
    constexpr float kMaxScale = 5, kMinDistance = 0.1f;
    constexpr float kOpaqueDistance = 20, kMinOpacity = 0.25f;
    const float scale =
        std::clamp(kMaxScale * MAX_SIZE_DISTANCE / std::max(mark.distance, kMinDistance), 1.0f, kMaxScale);
    mark.Owner().SetLocalScale({scale, scale, 1});
    if (mark._Icon) mark._Icon->alpha = std::clamp(mark.distance / kOpaqueDistance, kMinOpacity, 1.0f);
}

}  // namespace

// ---- objects ----

// Creates the marks for the bomb sites and the bomb. They show once they have an object to follow.
void NHUDObjectMarkeManager::OnInit() {
    const auto& markTemplate = _originalObject;
    const auto& nameTagTemplate = _originNameMark;
    SetActive(markTemplate, false);
    SetActive(nameTagTemplate, false);
    if (!markTemplate) return;
    for (const auto type : {ObjectMarkType::BombSiteA, ObjectMarkType::BombSiteB, ObjectMarkType::DropedC4,
                            ObjectMarkType::PlacedC4}) {
        const auto mark = Copy(&markTemplate->Owner(), UiRoot)->Get<NHUDObjectMark>();
        mark->markType = type;
        if (mark->_Icon) {
            mark->_Icon->name = AppearanceOf(type).spriteName;  // a sprite's name selects its image
            mark->_Icon->colour = AppearanceOf(type).color;
        }
        _markList.push_back(mark);
    }
}

NHUDObjectMarkeManager::Mark NHUDObjectMarkeManager::GetObjectMark(ObjectMarkType type) const {
    const auto found = std::ranges::find_if(
        _markList, [&](const Mark& mark) { return mark->markType == type && mark->traceUser == -1; });
    return found == _markList.end() ? nullptr : *found;
}

void NHUDObjectMarkeManager::InitTraceObject(ObjectMarkType type, const Ref<SceneObject>& target, bool show) {
    if (const Mark mark = GetObjectMark(type)) mark->traceObject = target;
    ShowMark(type, show);
}

// Shows or hides the mark of this type. It needs an object to follow, see InitTraceObject.
void NHUDObjectMarkeManager::ShowMark(ObjectMarkType type, bool show) {
    const Mark mark = GetObjectMark(type);
    if (!mark || (show && !mark->traceObject))
        return QivLog::LogError(Format(" *** [NHUDObjectMarker.{0}ObjectMarker] Error ObjectType {1} {2}",
                                       show ? "Show" : "Hide", static_cast<int>(type),
                                       mark ? "TraceObject is Null" : "mark Is null"));
    mark->isShow = show;
    mark->Owner().SetActive(show);
}

// Adds a mark that follows an object on the screen, so that the player finds it. Returns the id of the new
// mark, or -1 if the layout has no marks.
int NHUDObjectMarkeManager::AddMarker(const std::string& name, const std::string& sprite,
                                      const Ref<SceneObject>& target) {
    constexpr int kNoMark = -1;
    const auto& markTemplate = _originalObject;
    auto& nextId = _uid;
    if (!markTemplate) return kNoMark;
    const Mark mark = Copy(&markTemplate->Owner(), UiRoot)->Get<NHUDObjectMark>();
    mark->Owner().name = name;
    mark->_uid = nextId;
    ++nextId;
    mark->traceObject = target;
    mark->isShow = true;
    if (mark->_Icon) {
        mark->_Icon->name = sprite;
        mark->_Icon->colour = AppearanceOf(ObjectMarkType::None).color;
    }
    _markList.push_back(mark);
    return mark->_uid;
}

int NHUDObjectMarkeManager::AddTraceDropItem(const std::string& markName, const Ref<SceneObject>& target) {
    return AddMarker(markName, markName, target);
}

int NHUDObjectMarkeManager::AddPVEDropItem(const QivData::ConsumableInfo::Info& item,
                                           const Ref<SceneObject>& target) {
    return AddMarker(std::to_string(item.ID), "HUD_A", target);
}

void NHUDObjectMarkeManager::RemoveMark(int uid) {
    const auto found = std::ranges::find(_markList, uid, [](const Mark& mark) { return mark->_uid; });
    if (uid < 0 || found == _markList.end()) return;
    Destroy(&(*found)->Owner());
    _markList.erase(found);
}

// Moves all marks to their objects. Near marks are drawn over distant ones.
void NHUDObjectMarkeManager::OnUpdate() {
    if (!hud::LocalPlayer()) return;
    auto farthestFirst = _markList;
    std::ranges::sort(farthestFirst, std::ranges::greater(), [](const Mark& mark) { return mark->distance; });
    for (const Mark& mark : farthestFirst) {
        mark->Owner().SetSiblingIndex(UiRoot->ChildCount());
        if (mark->isShow && mark->traceObject) UpdateMarkPosition(*mark);
    }
}

// Moves a mark over its object on the screen. Icons change their size with the distance; names keep theirs,
// but are hidden under other widgets.
void NHUDObjectMarkeManager::UpdateMarkPosition(NHUDObjectMark& mark) const {
    const auto& target = mark.traceObject;
    const glm::vec3 position =
        target->Global().position + glm::vec3(0, AppearanceOf(mark.markType).heightAboveObject, 0);
    mark.distance = glm::distance(position, GameCameraManager::ViewPosition());
    const glm::vec3 screenPosition = hud::WorldToScreen(position);
    const bool isBehindCamera = screenPosition.z < 0;
    mark.Owner().SetActive(!isBehindCamera);
    if (isBehindCamera) return;
    mark.Owner().SetPosition({screenPosition.x, screenPosition.y, 0});
    if (mark._userNameLabel)
        mark.Owner().SetActive(!IsNameCovered(*mark._userNameLabel));
    else
        ScaleIconByDistance(mark);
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

NHUDObjectMarkeManager::Mark NHUDObjectMarkeManager::FindUserMark(int characterIndex) const {
    const auto found =
        std::ranges::find_if(_markList, [&](const Mark& mark) { return mark->traceUser == characterIndex; });
    return found == _markList.end() ? nullptr : *found;
}

void NHUDObjectMarkeManager::AddUserName(int characterIndex) {
    const auto player = hud::FindPlayer(characterIndex);
    if (player && _originNameMark) AddNameTag(*player);
}

// Creates a mark with the player's name, which follows the player's head. A player who has one already, for
// example after leaving and joining again, keeps it.
void NHUDObjectMarkeManager::AddNameTag(const Game3rdPlayer& player) {
    constexpr Colour kRedPlate{0.341f, 0.098f, 0.117f, 1}, kBluePlate{0.023f, 0.074f, 0.105f, 1};
    const auto& nameTagTemplate = _originNameMark;
    Mark nameTag = FindUserMark(player.playerIndex);
    if (!nameTag) {
        nameTag = Copy(&nameTagTemplate->Owner(), UiRoot)->Get<NHUDObjectMark>();
        _markList.push_back(nameTag);
    }
    nameTag->markType = ObjectMarkType::ObserverPlayerName;
    nameTag->traceUser = player.playerIndex;
    const auto head = player.GetGvHitBox(eHitBoxType::Head);
    nameTag->traceObject = head ? Ref<SceneObject>(&head->Owner()) : player.GetTrans();
    const auto& namePlate = nameTag->_Icon;
    hud::SetColour(namePlate, player.team == 0 ? kRedPlate : kBluePlate);
    SetText(nameTag->_userNameLabel, player.strUserName);
}

void NHUDObjectMarkeManager::SetUserNameShow(int characterIndex, bool isShow) {
    const Mark mark = FindUserMark(characterIndex);
    if (!mark) return;
    mark->isShow = isShow;
    if (!isShow)
        mark->Owner().SetActive(false);  // OnUpdate shows the mark after moving it over the player's head
}
