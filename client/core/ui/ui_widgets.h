// Small UI components that many screens use.
#pragma once

#include <optional>
#include <vector>

#include "engine/ui/grid.h"
#include "engine/ui/text_input.h"
#include "engine/ui/text_list.h"
#include "engine/ui/toggle.h"
#include "engine/ui/tweens.h"

// Lets the player move between the text inputs of a form with Tab and Shift+Tab.
class UIInputFocusController {
public:
    void Add(const engine::Ref<engine::TextInput>& input) { _inputs.push_back(input); }
    void Remvoe(const engine::Ref<engine::TextInput>& input) { std::erase(_inputs, input); }
    void Clear() { _inputs.clear(); }
    void SelectNext() { MoveFocus(1, "SelectNext"); }
    void SelectPrev() { MoveFocus(-1, "SelectPrev"); }
    void SelectTarget(const engine::Ref<engine::TextInput>& target);  // focuses an input of this form
    void SetEnableInputs(bool isEnable);
    void UpdateInput();  // has to be called in each frame

private:
    std::optional<int> FocusedIndex() const;
    void MoveFocus(int step, const std::string& callerName);

    std::vector<engine::Ref<engine::TextInput>> _inputs;
};

// A text list that can hide paragraphs of certain kinds, like messages of a chat channel.
class UITextListEx : public engine::TextList {
public:
    std::vector<int> FilterList;  // the hidden kinds, see Paragraph::kind
    HAS_FIELDS(UITextListEx)

    void SetFilter(std::vector<int> hiddenKinds);

protected:
    bool IsShown(const Paragraph& paragraph) const override;
};

// Reports the movements of a finger that has touched its object, also when the finger has left the object.
class UiDrag : public engine::Component {
public:
    HAS_FIELDS(UiDrag)
    engine::Handler<float> Dele;            // horizontal movement in this frame, in pixels
    engine::Handler<bool> MouseInput_dele;  // the finger has touched (true) or left (false) the screen
    engine::Handler<const glm::vec2&> onDragPosition;  // movement in this frame, in pixels

    void OnPress(bool pressed) override;

private:
    void OnFrame() override;
    void OnDeactivated() override;

    bool isDrag = false;
    int _finger = 0;  // the finger that drags; others are ignored
};

// A type of button that layouts use. Its objects for the normal and the hovered state have no effect.
class UiButtonEx : public engine::Button {
public:
    engine::Ref<engine::SceneObject> normalActiveObject, hoverActiveObject;
    HAS_FIELDS(UiButtonEx)
};

// Hides its object when the right mouse button is released.
class PopupCloseEvent : public engine::Component {
public:
    HAS_FIELDS(PopupCloseEvent)

private:
    void OnFrame() override;
};

// Notifies others when the mouse enters or leaves its object.
class UiHoverDetecotr : public engine::Component {
public:
    HAS_FIELDS(UiHoverDetecotr)

    void AddHoverEvent(engine::Handler<bool> ev) { _Callback.Add(std::move(ev)); }
    void OnHover(bool isOver) override { _Callback(isOver); }

private:
    engine::Signal<bool> _Callback;
};

// Plays several tweens together.
class UITweenController : public engine::Component {
public:
    bool _onEnableTween = false;  // also plays them whenever the object is shown
    std::vector<engine::Ref<engine::Tween>> _tweenerArr;
    HAS_FIELDS(UITweenController)

    engine::Handler<> _finishAction;  // called once all have ended, unless the object is hidden before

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

// Fades a part of the UI in and out.
class UiContentsRoot : public engine::Component {
public:
    engine::Ref<engine::AlphaTween> tweenAlpha;
    HAS_FIELDS(UiContentsRoot)

    void ShowUI() { Fade(0, 1); }
    void HideUI() { Fade(1, 0); }

private:
    void Fade(float from, float to);
};

// A toggle in a QivToggleGroup. It knows its position in the group.
class QivToggle : public engine::Toggle {
public:
    HAS_FIELDS(QivToggle)

    int Index() const { return _index; }
    void SetIndex(int index) { _index = index; }

private:
    int _index = 0;
};

// A group of toggles of which only one is on at a time.
class QivToggleGroup : public engine::Component {
public:
    struct toggleInfo {
        engine::Ref<QivToggle> toggle;
        HAS_FIELDS(toggleInfo)
    };
    std::vector<toggleInfo> _toggleList;
    HAS_FIELDS(QivToggleGroup)

    engine::Signal<int /*index*/, QivToggle& /*newActive*/> OnChange;

    // Number of toggles.
    int MaxIndex() const { return static_cast<int>(_toggleList.size()); }
    void SetSelect(int index);  // turns a toggle on; ignores invalid indices

protected:
    virtual void DoOnChange(QivToggle& newactive) { OnChange(newactive.Index(), newactive); }

private:
    void OnCreated() override;
};

// A grid that can sort its objects by name.
class UIGridCustomizingSort : public engine::Grid {
public:
    int sortValue = -1;  // 0: ascending, 1: descending, others: not sorted
    HAS_FIELDS(UIGridCustomizingSort)

protected:
    void Sort(std::vector<engine::Ref<engine::SceneObject>>& objects) override;
};
