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

namespace {

constexpr int kInvalidNameLength = 100034;    // "A clan name has 2 to 12 letters or digits."
constexpr int kMarkIncomplete = 100035;       // "Choose a symbol, a frame and a background."
constexpr int kDescriptionTooShort = 100037;  // "Write at least 10 characters about your clan."
constexpr std::size_t kMinNameLength = 2, kMaxNameLength = 12, kMinDescriptionLength = 10;

}  // namespace

// Opens an empty form for a new clan. Going back (`CloseEvent`) returns to the choice between creating and
// searching a clan. `_startToggle` is the join type that is selected at first: whether everybody may join, or
// the clan's leaders decide.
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
    const bool isSelected = UiEvent::Sender<Toggle>()->isOn;
    if (isSelected) _type = type;
}

// Asks the server to create the clan, or tells the player which input is wrong.
void ClanCreateUI::Confirm() {
    ClanInfo info;
    info.SetName(Trim(_clanName->text));
    info.SetDescription(_clanDes->text);
    info.SetMark(_clanMarkSetUI->_markInfo);
    info.SetLeaderName(MyInfo::Instance().NickName);
    info.SetJoinType(static_cast<std::uint8_t>(_type));
    const int errorText = ValidationErrorTextID(info);
    if (errorText != 0) return ClanUI::ShowAlert(UILabelEx::GetString(errorText));
    const auto onCreated = [] { Clan::Instance().OnReceiveCreateClan(); };
    ClanData()._clanHub.req_create_clan(info, {this, onCreated});
}

// Returns the text that says what is wrong with the new clan, or 0. The client checks the clan before it asks
// the server, so that the player needn't wait for a refusal.
int ClanCreateUI::ValidationErrorTextID(const ClanInfo& info) const {
    const std::size_t nameLength = Utf16Length(info.Name());
    const auto& mark = info.Mark();
    const bool isMarkComplete = mark.Symbol() != 0 && mark.Frame() != 0 && mark.Background() != 0;
    if (nameLength < kMinNameLength || nameLength > kMaxNameLength) return kInvalidNameLength;
    if (!isMarkComplete) return kMarkIncomplete;
    if (Utf16Length(info.Description()) < kMinDescriptionLength) return kDescriptionTooShort;
    const bool isNameAllowed = TextFilter::SlangFilter::Instance().IsVaildWord(info.Name());
    return isNameAllowed ? 0 : text_id::kClanNameNotAllowed;
}
