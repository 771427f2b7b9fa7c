// Icons on the screen over objects of the world: bomb sites, the bomb and items on the ground. Observers also
// see the names of all players in this way.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"
#include "client/match/match_events.h"

namespace engine {
class Label;
class Sprite;
class Widget;
}  // namespace engine

class Game3rdPlayer;

namespace QivData::ConsumableInfo {
struct Info;
}

class NHUDObjectMark : public engine::Component {
public:
    engine::Ref<engine::Sprite> _Icon;
    engine::Ref<engine::Label> _userNameLabel;
    HAS_FIELDS(NHUDObjectMark)

    void Follow(const engine::Ref<engine::SceneObject>& target) { traceObject = target; }

    ObjectMarkType markType = ObjectMarkType::None;
    engine::Ref<engine::SceneObject> traceObject;  // the object that the marker follows
    int traceUser = -1;                            // character index of the named player; -1 for objects
    int _uid = -1;                                 // identifies the marker of an item; -1 for others
    bool isShow = false;                           // whether the marker shows while its object is in view
    float distance = 0;                            // from the camera; near markers cover distant ones
};

class NHUDObjectMarkeManager : public NHUDBase {
public:
    engine::Ref<NHUDObjectMark> _originalObject, _originNameMark;
    HAS_FIELDS(NHUDObjectMarkeManager)

    std::vector<engine::Ref<engine::Widget>> occludingWidgets;  // names under these widgets are hidden

    void InitTraceObject(ObjectMarkType type, const engine::Ref<engine::SceneObject>& target, bool show);
    void ShowMark(ObjectMarkType type, bool show);
    void AddUserName(int characterIndex);
    void SetUserNameShow(int characterIndex, bool isVisible);

    // Both functions mark an item on the ground, and return the id with which RemoveMark removes the marker.
    int AddTraceDropItem(const std::string& markName, const engine::Ref<engine::SceneObject>& target);
    int AddPVEDropItem(const QivData::ConsumableInfo::Info& item,
                       const engine::Ref<engine::SceneObject>& target);
    void RemoveMark(int uid);

    void OnInit() override;
    void OnUpdate() override;

private:
    using Marker = engine::Ref<NHUDObjectMark>;
    int AddItemMarker(const std::string& name, const std::string& sprite,
                      const engine::Ref<engine::SceneObject>& target);
    bool IsNameCovered(engine::Widget& name) const;
    Marker GetObjectMark(ObjectMarkType type) const;
    Marker FindUserMark(int characterIndex) const;
    void AddNameTag(const Game3rdPlayer& player);
    Marker FindOrCreateNameTag(int characterIndex);
    Marker CreateMarker(NHUDObjectMark& markerTemplate);
    void UpdateMarkerOnScreen(NHUDObjectMark& marker) const;

    std::vector<Marker> _markList;
    int _uid = 0;  // the id that the next item's marker gets
};
