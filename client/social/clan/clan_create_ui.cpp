#include "client/social/clan/clan_create_ui.h"

#include "client/core/ui/ui_label_ex.h"
#include "client/data/text_filter.h"
#include "client/data/text_ids.h"
#include "client/login/my_info.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui_event.h"

using namespace engine;
using QivServerCommon::ClanProtocol::ClanInfo;

FIELDS(ClanCreateUI, ClanUISubWindow, _clanName, _clanDes, _clanMarkSetUI, _startToggle)
METHODS(ClanCreateUI, UpdateType, Confirm, Close)
REGISTER_COMPONENT(ClanCreateUI)

void ClanCreateUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    Clan::Instance().CloseEvent = {this, &ClanCreateUI::Close};
    _startToggle->Set(true);
    _clanMarkSetUI->ResetMark();
    _clanName->text.clear();
    _clanDes->text.clear();
    _clanName->Focus();
}

void ClanCreateUI::Close() { Clan::Instance().OpenSubMenu(ClanUI::Choice); }

void ClanCreateUI::UpdateType(eClanJoinType type) {
    if (UiEvent::Sender<Toggle>()->on) _type = type;
}

void ClanCreateUI::Confirm() {
    ClanInfo info;
    info.CN = Trim(_clanName->text);
    info.DSC = _clanDes->text;
    info.MI = _clanMarkSetUI->_markInfo;
    info.MN = MyInfo::Instance().NickName;
    info.JT = static_cast<std::uint8_t>(_type);
    if (const int fault = ValidationErrorTextID(info)) return ClanUI::ShowAlert(UILabelEx::GetString(fault));
    const auto founded = [] { Clan::Instance().OnReceiveCreateClan(); };
    Clan_Interwork::Instance()._clanHub.req_create_clan(info, {this, founded});
}

int ClanCreateUI::ValidationErrorTextID(const ClanInfo& info) const {
    constexpr std::size_t kShortestName = 2, kLongestName = 12, kShortestText = 10;
    const std::size_t length = Utf16Length(info.CN);
    if (length < kShortestName || length > kLongestName) return 100034;
    if (info.MI.BG == 0 || info.MI.F == 0 || info.MI.M == 0) return 100035;
    if (Utf16Length(info.DSC) < kShortestText) return 100037;
    return TextFilter::SlangFilter::Instance().IsVaildWord(info.CN) ? 0 : text_id::kClanNameNotAllowed;
}
