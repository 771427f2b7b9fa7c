// The window with the player's clan and a short list of its members.
#pragma once

#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/clan_ui.h"
#include "client/social/clan/paged_list.h"

class MyClanInfo;

// A row of the member list.
class ClanMemeberSimpleElement : public engine::Component {
public:
    using ClanMember = QivServerCommon::ClanProtocol::ClanMember;

    engine::Ref<engine::Label> _rank, _name, _point, _grade, _visitDay;
    HAS_FIELDS(ClanMemeberSimpleElement)

    virtual void SetInfo(const ClanMember* info);  // null hides the row
    static std::string RankName(int experience);   // the player's rank, like "Captain"
};

// The list of members. Further members are fetched when the player opens a page that needs them.
class ClanMemberListSimpleViewUI : public engine::Component {
public:
    PagedList _list;
    HAS_FIELDS(ClanMemberListSimpleViewUI)

    void Init();

private:
    void UpdatePageView(int page);
    void ReUpdatePage();
    bool HasRequestedNextMembers() const;
    void RequestNextMembers();

    int _currnetPage = 0;
    static constexpr std::int64_t kNever = -2;
    // The index that was sent with the last request for more members. A request with the same index would
    // bring nothing new.
    std::int64_t _lastRequestedIndex = kNever;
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

private:
    void ShowDetails(const MyClanInfo& clan);
    void ShowRecord(const MyClanInfo& clan);
};
