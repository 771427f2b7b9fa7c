// The player's clan and, in short, its members.
#pragma once

#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/clan_pages.h"
#include "client/social/clan/clan_ui.h"

class ClanMemeberSimpleElement : public engine::Component {
public:
    using ClanMember = QivServerCommon::ClanProtocol::ClanMember;

    engine::Ref<engine::Label> _rank, _name, _point, _grade, _visitDay;
    HAS_FIELDS(ClanMemeberSimpleElement)

    virtual void SetInfo(const ClanMember* info);
    static std::string RankName(int experience);
};

// Fetches more members when a page needs them.
class ClanMemberListSimpleViewUI : public engine::Component {
public:
    ClanPages _list;
    HAS_FIELDS(ClanMemberListSimpleViewUI)

    void Init();

private:
    void UpdatePageView(int page);
    void ReUpdatePage();

    int _currnetPage = 0;
    static constexpr std::int64_t kNever = -2;
    std::int64_t _lastRequestedIndex = kNever;  // the last member when more were asked for
};

class ClanInfoUI : public ClanUISubWindow {
public:
    engine::Ref<ClanMarkUI> _markUI;
    engine::Ref<engine::Label> _clanName, _clanLevel, _clanMasterName, _clanPoint, _clanMemberCount,
        _clanDescription, _clanCreateDay, _clanRank, _record, _winningRate;
    engine::Ref<ClanMemberListSimpleViewUI> clanMemberList;
    engine::Ref<UIButtonContainer> _clanSettingBtn, _clanManageBtn;
    HAS_FIELDS(ClanInfoUI)

    void ShowSubMenu() override;
    void OpenClanMember();
    void OpenClanManage();
};
