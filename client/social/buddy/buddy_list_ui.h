// The lists of players on the friends page, and the menus with actions for a player.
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

// A row of a player list.
class BuddyListUiElement : public engine::Component {
public:
    engine::Ref<RankUI> _rank;
    engine::Ref<engine::Label> _level, _playerName;
    engine::Ref<UILabelEx> _playerState;
    // The colour of `_playerState`, unless the player is offline.
    engine::Colour _normalColour = *engine::ParseColour("57C1F5");
    HAS_FIELDS(BuddyListUiElement)

    void UpdateUi(const QivBuddyInfo* info);  // null hides the row
    const QivBuddyInfo* ShownPlayer() const { return _player.ShownItem(); }

    void OpenPopup();  // the menu with actions for this player
    void OnClick_RecommendBuddyToInvite();
    void OnClick_Accept();
    void OnClick_Reject();

private:
    void ShowNameAndLevel(const std::string& nickname, int level);
    void ShowOnlineState(eUserState state);

    engine::RowItem<QivBuddyInfo, &QivBuddyInfo::Nickname> _player;
};

// Shows all players of one list, online players first. The component belongs to the grid that holds the rows.
class BuddyRows : public engine::Component {
public:
    eBuddyState type = eBuddyState::None;
    engine::Ref<engine::SceneObject> _empty;  // shown while the list is empty
    engine::Ref<engine::Button> _forAll;      // acts on all players in the list; disabled if there are none
    HAS_FIELDS(BuddyRows)

private:
    void OnCreated() override;
    void OnFrame() override;
    void MarkOutdated() { _isOutdated = true; }
    void UpdateRows();

    UiElementPool<BuddyListUiElement> _pool;
    bool _isOutdated = true;  // the rows are updated in the next frame
};

// The heading of a player list, with the number of players. A click hides the rows of the list, or shows them
// again.
class BuddyListSubTitle : public engine::Component {
public:
    eBuddyState TitleType = eBuddyState::None;
    engine::Ref<engine::SceneObject> _grid;      // the rows
    engine::Ref<engine::SceneObject> _openList;  // an arrow: points down while the rows are visible
    engine::Ref<engine::Label> _buddyCount;      // "online / all"
    HAS_FIELDS(BuddyListSubTitle)

    void OnClick_OpenSubList() { SetOpen(!_grid->IsLocallyActive()); }

private:
    void OnCreated() override;
    void SetBuddyCount();
    void SetOpen(bool isOpen);
};

// Asks the player to type a word before a friend is removed, so that no friend is removed by accident.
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

// The tab with friends, recent fellow players and blocked players.
class BuddyListSub : public engine::Component {
public:
    // The menus for friends, recent fellow players and blocked players. A menu opens at the finger.
    engine::Ref<engine::Widget> _buddyPopup, _tempBuddyPopup, _blockPopup;
    engine::Ref<engine::SceneObject> _popupRoot;  // parent of the menus; a touch beside a menu closes it
    engine::Ref<engine::Button> _chatBtn;         // only enabled for online players
    engine::Ref<PopupBuddyRemove> _removePopup;
    HAS_FIELDS(BuddyListSub)

    void ShowPopup(const QivBuddyInfo& info);
    void HidePopup() { _popupRoot->SetActive(false); }

    void ChatStart();
    void OnClick_Note();
    void OnClick_BuddyInfo();
    void OnClick_ToMyBuddy();
    void OnClick_MyBuddyRemove();
    void OnClick_Remove();  // removes a player who isn't a friend, without asking for confirmation
    void OnClick_Block();

private:
    void OnDeactivated() override { HidePopup(); }
    void OnRequestBuddyInfo(const std::string& ukey);

    std::string _targetNickName;  // the player whose menu is or was open
};
