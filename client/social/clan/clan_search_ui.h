// Where a player without a clan finds one: those that he could join, the one that he searched for, or the one
// that he has asked to join.
#pragma once

#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/clan_pages.h"
#include "client/social/clan/clan_ui.h"
#include "engine/ui/row_item.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

// Searches by the clan's or its leader's name.
class ClanSearchBar : public engine::Component {
public:
    engine::Ref<engine::TextInput> searchInput;
    std::vector<engine::Ref<engine::Toggle>> _types;  // by eClanSearchType
    HAS_FIELDS(ClanSearchBar)

    void Show(eClanSearchType type, const std::string& value);
    void UpdateType(eClanSearchType type);  // a toggle has changed
    void OnClickSearchBtn();

private:
    eClanSearchType _searchType = eClanSearchType::ClanName;
};

class ClanSearchElementUI : public engine::Component {
public:
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;

    engine::Ref<ClanMarkUI> _markUI;
    engine::Ref<engine::Label> _clanName, _clanMasterName, _clanRank, _clanLevel, _clanMemberCount,
        _clanCreateDay, _clanDescription;
    engine::Ref<engine::SceneObject> _SingUpBtn, _CancelBtn;
    HAS_FIELDS(ClanSearchElementUI)

    void SetInfo(const ClanInfo* info);
    void SingUpClan();
    void CancelSignUp();

private:
    engine::RowItem<ClanInfo, &ClanInfo::CU> _info;
};

class ClanSearchUI : public ClanUISubWindow {
public:
    engine::Ref<ClanSearchBar> _searchBar;
    engine::Ref<UILabelEx> _heading;  // says which it is
    ClanPages _list;
    engine::Ref<ClanSearchElementUI> _one;  // stands alone in place of the list
    engine::Ref<UILabelEx> _notice1;        // that there is none
    HAS_FIELDS(ClanSearchUI)

    void ShowSubMenu() override;
    void ShowSearchResult(eClanSearchType type, const std::string& value);

private:
    void UpdatePageView(int page);
    void ShowSingleClan(int heading, const ClanSearchElementUI::ClanInfo* info);
};
