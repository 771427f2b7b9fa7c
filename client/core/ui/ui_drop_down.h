// A drop-down list: a header shows the chosen line, and the lines slide out below it. Only one list is open
// at a time.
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

// A line of the list. The header is a line too.
class UIDropDownElement : public engine::Component {
public:
    engine::Ref<UILabelEx> NameLable;
    engine::Ref<UITextureLoader> uiTextureLoader;
    engine::Ref<engine::Widget> BG;  // background; its height is the distance between lines
    engine::Ref<engine::TouchArea> Clickable;
    engine::Ref<engine::PositionTween> PositionTween;
    engine::Ref<engine::Sprite> _image;
    engine::Ref<engine::SceneObject> _chosen;  // marks the line that is chosen
    HAS_FIELDS(UIDropDownElement)

    void SetValue(const std::string& text, int textId = -1, const std::string& textureName = "",
                  const std::string& spriteName = "");
    std::string ToString() const { return NameLable ? NameLable->text : ""; }
    void OnClick() { dele(idx); }

    int idx = 0;                // position in the list
    engine::Handler<int> dele;  // called with `idx` when the player presses the line

private:
    void OnCreated() override;
    void ShowText(const std::string& text, int textId);
};

class UIDropDown : public engine::Component {
public:
    struct DropDownValue {
        std::string text = {};
        int TextID = -1;               // used if `text` is empty
        std::string TexturePath = {};  // name of the texture's asset
        std::string spriteName = {};
        int key = 0;
        HAS_FIELDS(DropDownValue)
    };

    engine::Ref<engine::TouchArea> DropDownButton;
    engine::Ref<UIDropDownElement> CurrentHold;      // the header
    engine::Ref<engine::SceneObject> DropDownsRoot;  // parent of the lines
    engine::Ref<engine::SceneObject> _arrow;         // only visible if there is more than one line
    std::vector<DropDownValue> Values;
    float OpenTime = 0.5f;  // seconds until the list is open
    bool Interactable = true;
    HAS_FIELDS(UIDropDown)

    engine::Signal<int> OnValueChange;  // the player has chosen the line with this index

    virtual void SetLine(std::vector<DropDownValue> values);  // replaces all lines
    void ChangeIndex(int lineIndex);                    // chooses a line without a call of OnValueChange
    void SetInteractable(bool isInteractable);          // a list with fewer than two lines never opens
    int GetIndexByText(const std::string& text) const;  // -1 if no line shows it
    int GetIndexByTextID(int textId) const;

protected:
    void OnCreated() override;
    void OnFrame() override;
    void OnDeactivated() override;
    virtual void ShowDropDown(bool isOpening);

    using LineRef = engine::Ref<UIDropDownElement>;
    std::vector<LineRef> DropDowns;  // the current lines

private:
    void ReplaceLines(std::vector<DropDownValue> values);
    void AppendLine(const DropDownValue& value);
    void UpdateCanOpen();
    void CollectLinesOfLayout();
    void ReturnLinesToPool();
    LineRef TakeLineFromPool();
    LineRef CreateLine();
    void OnClickDownButton();
    void onClickDorpDownElement(int lineIndex);
    void SetOpen(bool isOpen);
    void MarkChosenLine();

    PopupManager::Token _issueToken;  // held while the list is open, so that the back key closes it
    std::vector<LineRef> pool;        // lines that aren't in use
    bool isInited = false;
    bool hasCollectedLines = false;                   // `pool` contains the lines of the layout
    engine::Ref<engine::SceneObject> selectedBefore;  // the object that had the focus when the list opened
};

// A drop-down list whose lines are in a scroll view.
class UIDropDownScroll : public UIDropDown {
public:
    engine::Ref<engine::ScrollView> LitView;
    engine::Ref<engine::Grid> grid;
    HAS_FIELDS(UIDropDownScroll)

    void SetLine(std::vector<DropDownValue> values) override;

protected:
    void ShowDropDown(bool isOpening) override;
};
