// The list of a premium item's buffs. Touching a buff or pointing at it opens a tooltip with the details.
#pragma once

#include <glm/vec3.hpp>

#include "client/core/ui/ui_label_ex.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/sprite.h"

// The tooltip that explains a buff. All buffs of a list share one.
class BuffDetailToopTip : public engine::Component {
public:
    engine::Ref<UILabelEx> _detailDescription;
    HAS_FIELDS(BuffDetailToopTip)

    void Show(const std::string& descriptionString, const engine::Ref<engine::SceneObject>& parent,
              const glm::vec3& showPosition);
    void Hide() { Owner().SetActive(false); }

private:
    void OnCreated() override;

    bool _wasShown = false;  // the tooltip starts hidden, unless Show() was called before OnCreated()
};

// A line in an item's list of buffs.
class BuffDescriptionUI : public engine::Component {
public:
    engine::Ref<UILabelEx> _buffExplain;
    engine::Ref<engine::Sprite> _backGround;
    HAS_FIELDS(BuffDescriptionUI)

    void Init(int buffID);
    void SetToolTipObj(const engine::Ref<BuffDetailToopTip>& sharedToolTip) { toolTip = sharedToolTip; }

    // Shows a line for each buff of the item. `listRoot` contains the lines. Returns the number of buffs.
    static int ShowBuffsOfItem(int itemID, const engine::Ref<engine::SceneObject>& listRoot,
                               const engine::Ref<BuffDetailToopTip>& toolTip);

private:
    void OnHover(bool isOver) override { isOver ? Over() : OnOverOut(); }
    void OnPress(bool isDown) override { isDown ? Over() : OnOverOut(); }  // for touch screens
    void Over();
    void OnOverOut();

    std::string _toolTipString;
    engine::Ref<BuffDetailToopTip> toolTip;
};
