// Small controls that many screens use.
#pragma once

#include <vector>

#include "engine/ui/grid.h"
#include "engine/ui/text_input.h"
#include "engine/ui/text_list.h"
#include "engine/ui/toggle.h"
#include "engine/ui/tweens.h"

// Tab and Shift with Tab walk through the fields of a form.
class UIInputFocusController {
public:
    void Add(const engine::Ref<engine::TextInput>& input) { _inputs.push_back(input); }
    void Remvoe(const engine::Ref<engine::TextInput>& input) { std::erase(_inputs, input); }
    void Clear() { _inputs.clear(); }
    void SelectNext() { Select(1, "SelectNext"); }
    void SelectPrev() { Select(-1, "SelectPrev"); }
    void SelectTarget(const engine::Ref<engine::TextInput>& target);  // one of the form's
    void SetEnableInputs(bool isEnable);
    void UpdateInput();  // the owner calls it in every frame

private:
    void Select(int step, const std::string& caller);

    std::vector<engine::Ref<engine::TextInput>> _inputs;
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
    void OnDeactivated() override;  // it hears of no finger then

    bool isDrag = false;
    int _finger = 0;  // other ones don't turn it
};

// A button that knows what belongs to two of its states. It looks like any other.
class UiButtonEx : public engine::Button {
public:
    engine::Ref<engine::SceneObject> normalActiveObject, hoverActiveObject;
    HAS_FIELDS(UiButtonEx)
};

// Its object goes when the right mouse button is let go.
class PopupCloseEvent : public engine::Component {
public:
    HAS_FIELDS(PopupCloseEvent)

private:
    void OnFrame() override;
};

// Tells others that the mouse is over its object.
class UiHoverDetecotr : public engine::Component {
public:
    HAS_FIELDS(UiHoverDetecotr)

    void AddHoverEvent(engine::Handler<bool> ev) { _Callback.Add(std::move(ev)); }
    void OnHover(bool isOver) override { _Callback(isOver); }

private:
    engine::Signal<bool> _Callback;
};

// Plays several tweens as one, from the beginning each time its object is shown.
class UITweenController : public engine::Component {
public:
    bool _onEnableTween = false;  // otherwise only when it is told to
    std::vector<engine::Ref<engine::Tween>> _tweenerArr;
    HAS_FIELDS(UITweenController)

    engine::Handler<> _finishAction;  // when all have ended; forgotten when the object is hidden

    void PlayTween();
    void ResetVariable() { _finishAction = {}; }
    float GetMaxStartDelay() const { return LongestTime(&engine::Tween::delay); }
    float GetMaxDuration() const { return LongestTime(&engine::Tween::duration); }

private:
    void OnActivated() override;
    void OnDeactivated() override { ResetVariable(); }
    engine::Coroutine WaitDuration();
    float LongestTime(float engine::Tween::* time) const;

    engine::CoroutineHandle _waitDurationCoroutine;
};

// Fades in and out what its tween belongs to.
class UiContentsRoot : public engine::Component {
public:
    engine::Ref<engine::AlphaTween> tweenAlpha;
    HAS_FIELDS(UiContentsRoot)

    void ShowUI() { Fade(0, 1); }
    void HideUI() { Fade(1, 0); }

private:
    void Fade(float from, float to);
};

// Toggles below one object, of which one is on. They are known by their places.
class QivToggle : public engine::Toggle {
public:
    HAS_FIELDS(QivToggle)

    int Index() const { return _index; }
    void SetIndex(int index) { _index = index; }

private:
    int _index = 0;
};

class QivToggleGroup : public engine::Component {
public:
    struct toggleInfo {
        engine::Ref<QivToggle> toggle;
        HAS_FIELDS(toggleInfo)
    };
    std::vector<toggleInfo> _toggleList;
    HAS_FIELDS(QivToggleGroup)

    engine::Signal<int /*index*/, QivToggle& /*newActive*/> OnChange;

    int MaxIndex() const { return static_cast<int>(_toggleList.size()); }
    void SetSelect(int index);  // below MaxIndex; for others nothing happens

protected:
    virtual void DoOnChange(QivToggle& newactive) { OnChange(newactive.Index(), newactive); }

private:
    void OnCreated() override;
};

// A grid in the order of its objects' names.
class UIGridCustomizingSort : public engine::Grid {
public:
    int sortValue = -1;  // 0 up, 1 down, others leave them as they stand
    HAS_FIELDS(UIGridCustomizingSort)

protected:
    void Sort(std::vector<engine::Ref<engine::SceneObject>>& objects) override;
};
