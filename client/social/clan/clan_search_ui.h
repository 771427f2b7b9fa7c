// The window in which players without a clan find a clan to join. It shows the clans that the player could
// join, the result of a search, or the clan that the player has asked to join.
#pragma once

#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/clan_ui.h"
#include "client/social/clan/paged_list.h"
#include "engine/ui/row_item.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

// The input for a search by the clan's or its leader's name.
class ClanSearchBar : public engine::Component {
public:
    engine::Ref<engine::TextInput> searchInput;
    std::vector<engine::Ref<engine::Toggle>> _types;  // by eClanSearchType
    HAS_FIELDS(ClanSearchBar)

    void Show(eClanSearchType type, const std::string& value);
    void UpdateType(eClanSearchType type);  // called by the toggle of each type
    void OnClickSearchBtn();

private:
    eClanSearchType _searchType = eClanSearchType::ClanName;
};

// Shows a clan, with the button for joining it or for withdrawing the request.
class ClanSearchElementUI : public engine::Component {
public:
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;

    engine::Ref<ClanMarkUI> _markUI;
    engine::Ref<engine::Label> _clanName, _clanMasterName, _clanRank, _clanLevel, _clanMemberCount,
        _clanCreateDay, _clanDescription;
    engine::Ref<engine::SceneObject> _SingUpBtn, _CancelBtn;
    HAS_FIELDS(ClanSearchElementUI)

    void SetInfo(const ClanInfo* info);  // null hides the clan and its buttons
    void SingUpClan();
    void CancelSignUp();

private:
    void ShowClan(const ClanInfo& clan);
    void ShowJoinButtons(const ClanInfo& clan);

    engine::RowItem<ClanInfo, &ClanInfo::Key> _shownClan;
};

class ClanSearchUI : public ClanUISubWindow {
public:
    engine::Ref<ClanSearchBar> _searchBar;
    engine::Ref<UILabelEx> _heading;  // says which clans are shown
    PagedList _list;
    engine::Ref<ClanSearchElementUI> _one;  // a single clan, shown in place of the list
    engine::Ref<UILabelEx> _notice1;        // says that no clan was found, or that none can be joined
    HAS_FIELDS(ClanSearchUI)

    void ShowSubMenu() override;
    void ShowSearchResult(eClanSearchType type, const std::string& value);

private:
    void UpdatePageView(int page);
    void ShowSingleClan(int headingText, const ClanSearchElementUI::ClanInfo* info);
};
