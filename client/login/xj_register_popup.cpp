#include "client/login/xj_register_popup.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/page_popup.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_filter.h"
#include "client/data/text_ids.h"
#include "client/login/service_manager.h"
#include "client/login/xj_login_popup.h"
#include "client/login/xj_login_scene.h"
#include "engine/core/date.h"
#include "engine/core/text.h"

using namespace engine;

namespace {

constexpr int kNameRule = 110115, kNoSuchDate = 110131;

const std::string& Chosen(const Ref<UIDropDownScroll>& list) { return list->CurrentHold->NameLable->text; }

std::optional<int> NumberIn(const std::string& text) {
    int number = 0;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && stop == end ? std::optional(number) : std::nullopt;
}

std::vector<UIDropDown::DropDownValue> Numbers(int from, int to, const char* pattern) {
    std::vector<UIDropDown::DropDownValue> lines;
    for (int number = from; number != to; number += from < to ? 1 : -1)
        lines.emplace_back().text = Format(pattern, number);
    return lines;
}

struct Words {
    int id;
    const char* text;  // until there are texts in the player's language
};
constexpr Words kNoAddress{110132, "Please enter email"},
    kBadAddress{text_id::kInvalidEmail, "Please enter a valid email address"},
    kOtherAddress{110134, "Email does not match"}, kShortPassword{110135, "Password is too short"},
    kOtherPassword{110136, "Password does not match"}, kShortName{110137, "NickName is too short"},
    kYear{110138, "Year"}, kMonth{110139, "Month"}, kDay{110140, "Day"};

std::string Say(const Words& words) {
    std::string text = words.text;
    if (const auto* table = QivData::GameData::getStringInfoTable()) table->GetItem(words.id, text);
    return text;
}

bool Judge(const Ref<UILabelEx>& label, bool isRight, const Words& fault) {
    label->SetText(isRight ? "" : Say(fault));
    return isRight;
}

}  // namespace

void XJRegisterPopupImpl::Init(const Ref<XJLoginScene>& owner, const Ref<SceneObject>& root) {
    _owner = owner;
    _uiRoot = root;
    const auto field = [&](const char* name, Ref<TextInput>& input, bool (XJRegisterPopupImpl::*check)()) {
        input = root->Find(name)->Get<TextInput>();
        const auto changed = [this, check] {
            (this->*check)();
            if (!_emailRetypeInput->text.empty()) IsRetypeEmailValid();  // it may match now, or no longer
            if (!_passwordRetypeInput->text.empty()) IsRetypePasswordValid();
        };
        input->onChange.Set({this, changed});
        _focusController.Add(input);
    };
    field("EmailInput", _emailInput, &XJRegisterPopupImpl::IsEmailValid);
    field("RetypeEmailInput", _emailRetypeInput, &XJRegisterPopupImpl::IsRetypeEmailValid);
    field("PasswordInput", _passwordInput, &XJRegisterPopupImpl::IsPassworValid);
    field("RetypePasswordInput", _passwordRetypeInput, &XJRegisterPopupImpl::IsRetypePasswordValid);
    field("NicknameInput", _nickNameInput, &XJRegisterPopupImpl::IsNicknameValid);
    _nickNameInput->limit = TextFilter::SlangFilter::MAX_NICKNAME_LENGTH;
    _nickNameInput->hint = UILabelEx::GetString(kNameRule);
    _passwordInput->filter = _passwordRetypeInput->filter = &XJLoginPopupImpl::PasswordValidation;

    const auto label = [&](const char* name) { return root->Find(name)->Get<UILabelEx>(); };
    _emailErrorText = label("EmailError");
    _emailRetypeErrorText = label("RetypeEmailError");
    _passwordErrorText = label("PasswordError");
    _passwordRetypeErrorText = label("RetypePasswordError");
    _nickNameErrorText = label("NicknameError");

    const auto list = [&](const char* name, std::vector<UIDropDown::DropDownValue> lines) {
        const auto found = root->Find(name)->Get<UIDropDownScroll>();
        found->SetLine(std::move(lines));
        return found;
    };
    _yearDropDown = list("db_Year", Numbers(END_YEAR, START_YEAR - 1, "{0}"));
    _monthDropDown = list("db_Month", Numbers(1, 13, "{0:00}"));
    _dayDropDown = list("db_Day", Numbers(1, 32, "{0:00}"));
    SceneObject &year = _yearDropDown->Owner(), &day = _dayDropDown->Owner();
    const bool isDayFirst = day.Local().position.x < year.Local().position.x;
    if (isDayFirst != (ServiceManager::Instance().localizingType() == eLocalizing::br)) {
        const auto place = day.Local().position;  // as the language writes a day
        day.SetLocalPosition(year.Local().position);
        year.SetLocalPosition(place);
    }

    const auto click = [&](const char* name, Handler<> handler) {
        root->Find(name)->Get<Button>()->onClick.Set(std::move(handler));
    };
    click("ButtonOK", {this, &XJRegisterPopupImpl::OnClickConfirm});
    click("ButtonCancel", {owner.Get(), &XJLoginScene::HideRegisterPopup});
    if (const auto popup = root->Get<PagePopup>())
        popup->onBack.Set({owner.Get(), &XJLoginScene::HideRegisterPopup});
    click("NewslettersBtn", {this, &XJRegisterPopupImpl::OnClickNewsletter});
    _emailReciveSprite = root->Find("NewsletterCheckicon")->Get<Sprite>();
    _buttons = root->FindAllInDescendants<Button>();
    ResetValues();
}

void XJRegisterPopupImpl::ResetValues() {
    for (const auto& input :
         {_emailInput, _emailRetypeInput, _passwordInput, _passwordRetypeInput, _nickNameInput})
        input->text = "";
    _yearDropDown->CurrentHold->SetValue(Say(kYear));
    _monthDropDown->CurrentHold->SetValue(Say(kMonth));
    _dayDropDown->CurrentHold->SetValue(Say(kDay));
    _emailReciveSprite->Owner().SetActive(_isAcceptEmail);  // his choice stays
    for (const auto& label : {_emailErrorText, _emailRetypeErrorText, _passwordErrorText,
                              _passwordRetypeErrorText, _nickNameErrorText})
        label->SetText("");
}

void XJRegisterPopupImpl::SetActive(bool active) {
    if (!active) ResetValues();
    _uiRoot->SetActive(active);
    if (active) _emailInput->Focus();
}

void XJRegisterPopupImpl::SetEmail(const std::string& mail) {
    if (mail.empty()) return;
    _emailInput->text = mail;
    _emailRetypeInput->Focus();
}

void XJRegisterPopupImpl::SetInteractable(bool interactable) {
    for (const auto& button : _buttons)
        if (button) button->SetEnabled(interactable);
    _focusController.SetEnableInputs(interactable);
}

void XJRegisterPopupImpl::Update() {
    if (_uiRoot && _uiRoot->IsActive()) _focusController.UpdateInput();
}

void XJRegisterPopupImpl::OnClickNewsletter() {
    _isAcceptEmail = !_isAcceptEmail;
    _emailReciveSprite->Owner().SetActive(_isAcceptEmail);
}

void XJRegisterPopupImpl::OnClickConfirm() {
    if (!IsEmailValid() || !IsRetypeEmailValid() || !IsPassworValid() || !IsRetypePasswordValid() ||
        !IsNicknameValid())
        return;
    const std::string birthday = GetBirthDay();
    const auto date = Date::Parse(birthday, "MM/dd/yyyy");
    if (!date) {
        QivLog::LogError(Format("{0} is not in the correct format.", birthday));
        MessageManager::ShowError(kNoSuchDate, 2);
        return;
    }
    SetInteractable(false);
    _owner->ReqXjRegister(Trim(_emailInput->text), Trim(_passwordInput->text), Trim(_nickNameInput->text),
                          date->Format("yyyyMMdd"), _isAcceptEmail);
}

// ---- checks ----

bool XJRegisterPopupImpl::IsEmailValid() {
    const std::string mail = Trim(_emailInput->text);
    if (mail.empty()) return Judge(_emailErrorText, false, kNoAddress);
    const auto dot = mail.find('.');
    const bool isValid =
        std::ranges::count(mail, '@') == 1 && dot != std::string::npos && dot != mail.size() - 1;
    return Judge(_emailErrorText, isValid, kBadAddress);
}

bool XJRegisterPopupImpl::IsRetypeEmailValid() {
    const bool same = Trim(_emailRetypeInput->text) == Trim(_emailInput->text);
    return Judge(_emailRetypeErrorText, same, kOtherAddress);
}

bool XJRegisterPopupImpl::IsPassworValid() {
    return Judge(_passwordErrorText, _passwordInput->text.size() > 5, kShortPassword);
}

bool XJRegisterPopupImpl::IsRetypePasswordValid() {
    const bool same = _passwordRetypeInput->text == _passwordInput->text;
    return Judge(_passwordRetypeErrorText, same, kOtherPassword);
}

bool XJRegisterPopupImpl::IsNicknameValid() {
    const bool isLong = Utf16Length(Trim(_nickNameInput->text)) > 3;
    return Judge(_nickNameErrorText, isLong, kShortName);
}

std::string XJRegisterPopupImpl::GetBirthDay() const {
    const auto year = NumberIn(Chosen(_yearDropDown)), month = NumberIn(Chosen(_monthDropDown)),
               day = NumberIn(Chosen(_dayDropDown));
    if (!year || !month || !day) return "01/01/1970";
    return Format("{0:00}/{1:00}/{2}", *month, *day, *year);
}

bool XJRegisterPopupImpl::IsBirthDayValid() const {
    return !IsBlank(Chosen(_yearDropDown)) && !IsBlank(Chosen(_monthDropDown)) &&
           !IsBlank(Chosen(_dayDropDown));
}
