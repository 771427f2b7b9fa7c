// Lists of players on the friends' page, and what can be done with each of them.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/rank_ui.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui_element_pool.h"
#include "client/social/buddy/buddy_interwork.h"
#include "engine/ui/button.h"
#include "engine/ui/row_item.h"
#include "engine/ui/text_input.h"

// One player.
class BuddyListUiElement : public engine::Component {
public:
    engine::Ref<RankUI> _rank;
    engine::Ref<engine::Label> _level, _playerName;
    engine::Ref<UILabelEx> _playerState;
    engine::Colour _normalColour = *engine::ParseColour("57C1F5");  // of that, where he isn't away
    HAS_FIELDS(BuddyListUiElement)

    void UpdateUi(const QivBuddyInfo* info);  // hidden without one
    const QivBuddyInfo* ShownPlayer() const { return _info.ShownItem(); }

    void OpenPopup();  // with what can be done
    void OnClick_RecommendBuddyToInvite();
    void OnClick_Accept();
    void OnClick_Reject();

private:
    engine::RowItem<QivBuddyInfo, &QivBuddyInfo::NN> _info;
};

// All of one kind, those who are here first. They stand below its object, which is a grid.
class BuddyRows : public engine::Component {
public:
    eBuddyState type = eBuddyState::None;
    engine::Ref<engine::SceneObject> _empty;  // shown instead of them
    engine::Ref<engine::Button> _forAll;      // of use while there are some
    HAS_FIELDS(BuddyRows)

private:
    void OnCreated() override;
    void OnFrame() override;
    void Refresh() { _isStale = true; }

    UiElementPool<BuddyListUiElement> _pool;
    bool _isStale = true;
};

// The head of such a list. It folds up.
class BuddyListSubTitle : public engine::Component {
public:
    eBuddyState TitleType = eBuddyState::None;
    engine::Ref<engine::SceneObject> _grid, _openList;  // the rows, and an arrow that points down over them
    engine::Ref<engine::Label> _buddyCount;             // of those who are here, and of all
    HAS_FIELDS(BuddyListSubTitle)

    void OnClick_OpenSubList() { SetOpen(!_grid->IsLocallyActive()); }

private:
    void OnCreated() override;
    void SetBuddyCount();
    void SetOpen(bool isOpen);
};

// Asks for a word before a friend is gone.
class PopupBuddyRemove : public engine::Component {
public:
    engine::Ref<engine::TextInput> _input;
    engine::Ref<engine::Label> _messageLabel;
    engine::Ref<engine::SceneObject> _root;
    HAS_FIELDS(PopupBuddyRemove)

    void Show(const std::string& nickName);
    void OnClick_Ok();
    void OnClick_Close() { _root->SetActive(false); }

private:
    void OnCreated() override;

    std::string _nickName;
};

// The page with friends, those the player was in a match with, and those he has blocked.
class BuddyListSub : public engine::Component {
public:
    // What can be done with one of each kind, at the finger.
    engine::Ref<engine::Widget> _buddyPopup, _tempBuddyPopup, _blockPopup;
    engine::Ref<engine::SceneObject> _popupRoot;  // holds them; a touch beside them closes it
    engine::Ref<engine::Button> _chatBtn;         // for who is here
    engine::Ref<PopupBuddyRemove> _removePopup;
    HAS_FIELDS(BuddyListSub)

    void ShowPopup(const QivBuddyInfo& info);
    void HidePopup() { _popupRoot->SetActive(false); }

    void ChatStart();
    void OnClick_Note();
    void OnClick_BuddyInfo();
    void OnClick_ToMyBuddy();
    void OnClick_MyBuddyRemove();
    void OnClick_Remove();  // of the other lists
    void OnClick_Block();

private:
    void OnDeactivated() override { HidePopup(); }
    void OnRequestBuddyInfo(const std::string& ukey);

    std::string _targetNickName;
};
