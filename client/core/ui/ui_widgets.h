// Small controls that many screens use.
#pragma once

#include <vector>

#include "engine/ui/grid.h"
#include "engine/ui/input.h"
#include "engine/ui/text_list.h"

// Tab and Shift with Tab walk through the fields of a form.
class UIInputFocusController {
public:
    void Add(const engine::Ref<engine::Input>& input) { _inputs.push_back(input); }
    void Clear() { _inputs.clear(); }
    void SelectNext() { Select(1); }
    void SelectPrev() { Select(-1); }
    void SetEnableInputs(bool isEnable);
    void UpdateInput();  // the owner calls it in every frame

private:
    void Select(int step);

    std::vector<engine::Ref<engine::Input>> _inputs;
};

// A text list that can leave out paragraphs of some kinds.
class UITextListEx : public engine::TextList {
public:
    std::vector<int> FilterList;  // kinds that don't show
    HAS_FIELDS(UITextListEx)

    void SetFilter(std::vector<int> Filter);

protected:
    bool Shows(const Paragraph& paragraph) const override;
};

// Tells how far a finger moves that went down on its object.
class UiDrag : public engine::Component {
public:
    HAS_FIELDS(UiDrag)
    engine::Handler<float> Dele;            // pixels to the right, in each frame
    engine::Handler<bool> MouseInput_dele;  // down, up
    engine::Handler<const glm::vec2&> onDragPosition;

    void OnPress(bool pressed) override;

private:
    void OnFrame() override;

    bool isDrag = false;
    glm::vec2 Curr{0, 0};
};

// A grid in the order of its objects' names.
class UIGridCustomizingSort : public engine::Grid {
public:
    int sortValue = -1;  // 0 up, 1 down, others leave them as they stand
    HAS_FIELDS(UIGridCustomizingSort)

protected:
    void Sort(std::vector<engine::Ref<engine::SceneObject>>& objects) override;
};
