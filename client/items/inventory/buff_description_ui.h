// What a premium item does for its owner: a line for each buff. Touching one explains it.
#pragma once

#include <glm/vec3.hpp>

#include "client/core/ui/ui_label_ex.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/sprite.h"

class BuffDetailToopTip : public engine::Component {
public:
    engine::Ref<UILabelEx> _detailDescription;
    HAS_FIELDS(BuffDetailToopTip)

    void Show(const std::string& descriptionString, const engine::Ref<engine::SceneObject>& parent,
              const glm::vec3& showPosition);
    void Hide() { Owner().SetActive(false); }

private:
    void OnCreated() override;

    bool _wasShown = false;  // it is made hidden, unless it is wanted already
};

class BuffDescriptionUI : public engine::Component {
public:
    engine::Ref<UILabelEx> _buffExplain;
    engine::Ref<engine::Sprite> _backGround;
    HAS_FIELDS(BuffDescriptionUI)

    void Init(int buffID);
    void SetToolTipObj(const engine::Ref<BuffDetailToopTip>& shared) { toolTip = shared; }

    // All of an item, in the lines below that object. Answers how many there are.
    static int ShowBuffsOfItem(int itemID, const engine::Ref<engine::SceneObject>& lines,
                               const engine::Ref<BuffDetailToopTip>& toolTip);

private:
    void OnHover(bool over) override { over ? Over() : OnOverOut(); }
    void OnPress(bool down) override { down ? Over() : OnOverOut(); }  // a finger doesn't hover
    void Over();
    void OnOverOut();

    std::string _toolTipString;
    engine::Ref<BuffDetailToopTip> toolTip;
};
