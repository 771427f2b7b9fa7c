// Marks on the screen where bomb sites and the bomb are, and names over the players for who watches.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"
#include "client/match/match_events.h"

namespace engine {
class Label;
class Sprite;
class Widget;
}  // namespace engine

namespace QivData::ConsumableInfo {
struct Info;
}

class NHUDObjectMark : public engine::Component {
public:
    engine::Ref<engine::Sprite> _Icon;
    engine::Ref<engine::Label> _userNameLabel;
    HAS_FIELDS(NHUDObjectMark)

    ObjectMarkType markType = ObjectMarkType::None;
    engine::Ref<engine::SceneObject> traceObject;  // what it follows
    int traceUser = -1;                            // whose name it is
    int _uid = -1;                                 // of an item's mark
    bool isShow = false;                           // wanted, though it may be behind the camera
    float distance = 0;
};

class NHUDObjectMarkeManager : public NHUDBase {
public:
    engine::Ref<NHUDObjectMark> _originalObject, _originNameMark;
    HAS_FIELDS(NHUDObjectMarkeManager)

    std::vector<engine::Ref<engine::Widget>> occludingWidgets;  // that no name shows through

    void InitTraceObject(ObjectMarkType type, const engine::Ref<engine::SceneObject>& target, bool show);
    void ShowMark(ObjectMarkType type, bool show);
    void AddUserName(int characterIndex);
    void SetUserNameShow(int characterIndex, bool isShow);

    // Things that lie around. The answer is the mark's number.
    int AddTraceDropItem(const std::string& markName, const engine::Ref<engine::SceneObject>& target);
    int AddPVEDropItem(const QivData::ConsumableInfo::Info& item,
                       const engine::Ref<engine::SceneObject>& target);
    void RemoveMark(int uid);

    void OnInit() override;
    void OnUpdate() override;

private:
    using Mark = engine::Ref<NHUDObjectMark>;
    int AddItem(const std::string& name, const std::string& sprite,
                const engine::Ref<engine::SceneObject>& target);
    Mark GetObjectMark(ObjectMarkType type) const;
    Mark FindUserMark(int characterIndex) const;
    void UpdateMarkPosition(NHUDObjectMark& mark) const;

    std::vector<Mark> _markList;
    int _uid = 0;  // the next item's
};
