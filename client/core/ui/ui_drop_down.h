// A list that slides out below its header. One is open at a time.
//
//     regions->SetLine({{.spriteName = "label_northA"}, {.spriteName = "label_southA"}});
//     regions->OnValueChange.Add({this, &Options::OnRegionDropdownValueChange});
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "engine/ui/grid.h"
#include "engine/ui/scroll_view.h"
#include "engine/ui/touch_area.h"

// One line, or the header.
class UIDropDownElement : public engine::Component {
public:
    engine::Ref<UILabelEx> NameLable;
    engine::Ref<UITextureLoader> uiTextureLoader;
    engine::Ref<engine::Widget> BG;  // as high as a line
    engine::Ref<engine::TouchArea> Clickable;
    engine::Ref<engine::PositionTween> PositionTween;
    engine::Ref<engine::Sprite> _image;
    engine::Ref<engine::SceneObject> _chosen;  // lies behind the line that the header shows
    HAS_FIELDS(UIDropDownElement)

    void SetValue(const std::string& text, int TextID = -1, const std::string& TexturPath = "",
                  const std::string& spriteName = "");
    std::string ToString() const { return NameLable ? NameLable->text : ""; }
    void OnClick() { dele(idx); }

    int idx = 0;
    engine::Handler<int> dele;

private:
    void OnCreated() override;
};

class UIDropDown : public engine::Component {
public:
    struct DropDownValue {
        std::string text = {};
        int TextID = -1;               // where there is no text
        std::string TexturePath = {};  // a picture
        std::string spriteName = {};
        int key = 0;
        HAS_FIELDS(DropDownValue)
    };

    engine::Ref<engine::TouchArea> DropDownButton;
    engine::Ref<UIDropDownElement> CurrentHold;  // the header; lines are copies of it unless there are some
    engine::Ref<engine::SceneObject> DropDownsRoot;
    engine::Ref<engine::SceneObject> _arrow;  // says that there is something to choose
    std::vector<DropDownValue> Values;
    float OpenTime = 0.5f;  // seconds
    bool Interactable = true;
    HAS_FIELDS(UIDropDown)

    engine::Signal<int> OnValueChange;

    virtual void SetLine(std::vector<DropDownValue> values);  // a single one is no choice
    void ChangeIndex(int idx);                                // shows it in the header and tells nobody
    void SetInteractable(bool TF);
    int GetIndexByText(const std::string& text) const;  // -1 if no line shows it
    int GetIndexByTextID(int TID) const;

protected:
    void OnCreated() override;
    void OnFrame() override;
    void OnDeactivated() override;
    virtual void ShowDropDown(bool _show);

    std::vector<engine::Ref<UIDropDownElement>> DropDowns;

private:
    void OnClickDownButton();
    void onClickDorpDownElement(int idx);
    void Toggle(bool open);

    PopupManager::Token _backKey;  // it closes an open list first
    std::vector<engine::Ref<UIDropDownElement>> pool;
    bool isInited = false, hasCollectedLines = false;
    engine::Ref<engine::SceneObject> selectedBefore;  // when it opened
};

// The same with its lines in a scroll view.
class UIDropDownScroll : public UIDropDown {
public:
    engine::Ref<engine::ScrollView> LitView;
    engine::Ref<engine::Grid> grid;
    HAS_FIELDS(UIDropDownScroll)

    void SetLine(std::vector<DropDownValue> values) override;

protected:
    void ShowDropDown(bool isShow) override;
};
