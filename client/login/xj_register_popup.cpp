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

constexpr int kNicknameHint = 110115;           // "4 to 16 letters and digits"
constexpr int kBirthdayNotInCalendar = 110131;  // "This birthday is not in the calendar."
constexpr std::size_t kMinPasswordLength = 6, kMinNicknameLength = 4;

// A text of the form, in the player's language. The English one is shown if the text table lacks it.
struct FormText {
    int id;
    const char* english;
};
constexpr FormText kEmailMissing{110132, "Please enter email"};
constexpr FormText kEmailInvalid{text_id::kInvalidEmail, "Please enter a valid email address"};
constexpr FormText kEmailsDiffer{110134, "Email does not match"};
constexpr FormText kPasswordTooShort{110135, "Password is too short"};
constexpr FormText kPasswordsDiffer{110136, "Password does not match"};
constexpr FormText kNicknameTooShort{110137, "NickName is too short"};
constexpr FormText kYear{110138, "Year"}, kMonth{110139, "Month"}, kDay{110140, "Day"};

std::string GetText(const FormText& formText) {
    std::string text = formText.english;
    if (const auto* table = QivData::GameData::getStringInfoTable()) table->GetItem(formText.id, text);
    return text;
}

// Shows an error beside an input, or clears it if the input is valid. Returns `isValid`.
bool ShowErrorUnless(bool isValid, const Ref<UILabelEx>& errorLabel, const FormText& error) {
    errorLabel->SetText(isValid ? "" : GetText(error));
    return isValid;
}

const std::string& SelectedText(const Ref<UIDropDownScroll>& dropDown) {
    return dropDown->CurrentHold->NameLable->text;
}

// Returns nothing if the text isn't a number, like "Month", which a list shows before the player chooses.
std::optional<int> ParseNumber(const std::string& text) {
    int number = 0;
    const char* const end = text.data() + text.size();
    const auto [parsedEnd, error] = std::from_chars(text.data(), end, number);
    const bool isNumber = error == std::errc() && parsedEnd == end;
    return isNumber ? std::optional(number) : std::nullopt;
}

// Makes drop-down entries for all numbers from `first` to `last`, upwards or downwards.
std::vector<UIDropDown::DropDownValue> NumberEntries(int first, int last, const char* format) {
    std::vector<UIDropDown::DropDownValue> entries;
    const int step = first < last ? 1 : -1;
    for (int number = first; number != last + step; number += step)
        entries.emplace_back().text = Format(format, number);
    return entries;
}

}  // namespace

// ---- setting up the form ----

// Prepares the form for a new account at the publisher. `owner` sends the form, and `root` is the form's
// layout.
void XJRegisterPopupImpl::Init(const Ref<XJLoginScene>& owner, const Ref<SceneObject>& root) {
    _owner = owner;
    _uiRoot = root;
    InitInputs();
    InitErrorLabels();
    InitBirthdayLists();
    InitButtons();
    InitNewsletterTick();
    ResetValues();
}

// Finds the text inputs in the layout, and sets their checks and limits.
void XJRegisterPopupImpl::InitInputs() {
    _emailInput = InitInput("EmailInput", &XJRegisterPopupImpl::CheckEmail);
    _emailRetypeInput = InitInput("RetypeEmailInput", &XJRegisterPopupImpl::CheckRepeatedEmail);
    _passwordInput = InitInput("PasswordInput", &XJRegisterPopupImpl::CheckPassword);
    _passwordRetypeInput = InitInput("RetypePasswordInput", &XJRegisterPopupImpl::CheckRepeatedPassword);
    _nickNameInput = InitInput("NicknameInput", &XJRegisterPopupImpl::CheckNickname);
    LimitInputs();
}

// Returns the text input with this name, after arranging that each change of its text runs `checkInput`.
Ref<TextInput> XJRegisterPopupImpl::InitInput(const char* name, InputCheck checkInput) {
    const auto input = _uiRoot->FindDescendant(name)->Get<TextInput>();
    input->onChange.Set({this, [this, checkInput] { OnInputChanged(checkInput); }});
    _focusController.Add(input);  // the Tab key moves between the inputs
    return input;
}

// Limits the length of the nickname, and the characters of the password.
void XJRegisterPopupImpl::LimitInputs() {
    _nickNameInput->maxLength = TextFilter::SlangFilter::MAX_NICKNAME_LENGTH;
    _nickNameInput->placeholder = UILabelEx::GetString(kNicknameHint);
    _passwordInput->filter = &XJLoginPopupImpl::PasswordValidation;
    _passwordRetypeInput->filter = &XJLoginPopupImpl::PasswordValidation;
}

// Finds the labels beside the inputs, which tell the player what is wrong with his entries.
void XJRegisterPopupImpl::InitErrorLabels() {
    const auto findLabel = [this](const char* name) {
        return _uiRoot->FindDescendant(name)->Get<UILabelEx>();
    };
    _emailErrorText = findLabel("EmailError");
    _emailRetypeErrorText = findLabel("RetypeEmailError");
    _passwordErrorText = findLabel("PasswordError");
    _passwordRetypeErrorText = findLabel("RetypePasswordError");
    _nickNameErrorText = findLabel("NicknameError");
}

// Fills the lists of years, months and days.
void XJRegisterPopupImpl::InitBirthdayLists() {
    using Entries = std::vector<UIDropDown::DropDownValue>;
    const auto initList = [this](const char* name, Entries entries) {
        const auto dropDown = _uiRoot->FindDescendant(name)->Get<UIDropDownScroll>();
        dropDown->SetLine(std::move(entries));
        return dropDown;
    };
    _yearDropDown = initList("db_Year", NumberEntries(END_YEAR, START_YEAR, "{0}"));
    _monthDropDown = initList("db_Month", NumberEntries(1, 12, "{0:00}"));
    _dayDropDown = initList("db_Day", NumberEntries(1, 31, "{0:00}"));
    ArrangeBirthdayLists();
}

// Orders the lists by the player's language: Portuguese dates begin with the day, others with the year. The
// month stays in the middle, so the two others only change places.
void XJRegisterPopupImpl::ArrangeBirthdayLists() {
    SceneObject& year = _yearDropDown->Owner();
    SceneObject& day = _dayDropDown->Owner();
    const auto yearPosition = year.LocalPose().position;
    const auto dayPosition = day.LocalPose().position;
    const bool isDayFirst = dayPosition.x < yearPosition.x;
    const bool shouldDayBeFirst = ServiceManager::Instance().localizingType() == eLocalizing::br;
    if (isDayFirst == shouldDayBeFirst) return;
    day.SetLocalPosition(yearPosition);
    year.SetLocalPosition(dayPosition);
}

// Binds the form's buttons. The back key does the same as the button "Cancel".
void XJRegisterPopupImpl::InitButtons() {
    const auto bindButton = [this](const char* name, Handler<> onClick) {
        _uiRoot->FindDescendant(name)->Get<Button>()->onClick.Set(std::move(onClick));
    };
    const Handler<> close{_owner.Get(), &XJLoginScene::HideRegisterPopup};
    bindButton("ButtonOK", {this, &XJRegisterPopupImpl::OnClickConfirm});
    bindButton("ButtonCancel", close);
    if (const auto popup = _uiRoot->Get<PagePopup>()) popup->onBack.Set(close);
    bindButton("NewslettersBtn", {this, &XJRegisterPopupImpl::OnClickNewsletter});
    _buttons = _uiRoot->FindAllInDescendants<Button>();
}

// Finds the tick that shows whether the player wants the newsletter.
void XJRegisterPopupImpl::InitNewsletterTick() {
    _emailReciveSprite = _uiRoot->FindDescendant("NewsletterCheckicon")->Get<Sprite>();
}

// ---- using the form ----

// Clears all inputs and errors, so that the form opens empty. The choice about the newsletter stays.
void XJRegisterPopupImpl::ResetValues() {
    for (const auto& input :
         {_emailInput, _emailRetypeInput, _passwordInput, _passwordRetypeInput, _nickNameInput})
        input->text = "";
    _yearDropDown->CurrentHold->SetValue(GetText(kYear));
    _monthDropDown->CurrentHold->SetValue(GetText(kMonth));
    _dayDropDown->CurrentHold->SetValue(GetText(kDay));
    ShowNewsletterChoice();
    for (const auto& errorLabel : {_emailErrorText, _emailRetypeErrorText, _passwordErrorText,
                                   _passwordRetypeErrorText, _nickNameErrorText})
        errorLabel->SetText("");
}

void XJRegisterPopupImpl::SetActive(bool active) {
    if (!active) ResetValues();
    _uiRoot->SetActive(active);
    if (active) _emailInput->Focus();
}

// Fills in the e-mail address from the login popup, and puts the cursor into the input where the player has
// to type the address again.
void XJRegisterPopupImpl::SetEmail(const std::string& email) {
    if (email.empty()) return;
    _emailInput->text = email;
    _emailRetypeInput->Focus();
}

void XJRegisterPopupImpl::SetInteractable(bool interactable) {
    for (const auto& button : _buttons)
        if (button) button->SetEnabled(interactable);
    _focusController.SetEnableInputs(interactable);
}

// Lets the Tab key switch between the inputs while the form is open.
void XJRegisterPopupImpl::Update() {
    if (_uiRoot && _uiRoot->IsActive()) _focusController.UpdateInput();
}

// Shows a tick if the player wants the publisher's newsletter.
void XJRegisterPopupImpl::ShowNewsletterChoice() {
    SceneObject& tick = _emailReciveSprite->Owner();
    const bool wantsNewsletter = _isAcceptEmail;
    tick.SetActive(wantsNewsletter);
}

void XJRegisterPopupImpl::OnClickNewsletter() {
    _isAcceptEmail = !_isAcceptEmail;
    ShowNewsletterChoice();
}

// Checks the text inputs from top to bottom, up to the first invalid one, which shows its error. Returns
// whether all are valid.
bool XJRegisterPopupImpl::CheckInputs() {
    return CheckEmail() && CheckRepeatedEmail() && CheckPassword() && CheckRepeatedPassword() &&
           CheckNickname();
}

// Registers a new account with the publisher if all inputs are valid.
void XJRegisterPopupImpl::OnClickConfirm() {
    if (!CheckInputs()) return;
    const auto birthday = Date::Parse(GetBirthDay(), "MM/dd/yyyy");
    if (!birthday) return ShowBirthdayError();
    SetInteractable(false);  // until the server has answered
    _owner->ReqXjRegister(Trim(_emailInput->text), Trim(_passwordInput->text), Trim(_nickNameInput->text),
                          birthday->Format("yyyyMMdd"), /*wantsNewsletter=*/_isAcceptEmail);
}

// Tells the player that the calendar has no such day, for example 31 February.
void XJRegisterPopupImpl::ShowBirthdayError() const {
    constexpr float kMessageSeconds = 2;
    QivLog::LogError(Format("{0} is not in the correct format.", GetBirthDay()));
    MessageManager::ShowError(kBirthdayNotInCalendar, kMessageSeconds);
}

// ---- checks ----

// Checks the input that the player has changed. It also checks the repeated address and password again,
// because the change can make them match or differ.
void XJRegisterPopupImpl::OnInputChanged(InputCheck checkInput) {
    (this->*checkInput)();
    if (!_emailRetypeInput->text.empty()) CheckRepeatedEmail();
    if (!_passwordRetypeInput->text.empty()) CheckRepeatedPassword();
}

// Finds typing errors in the address: it needs one "@", and a dot that isn't its last character. The server
// checks the address more closely.
bool XJRegisterPopupImpl::CheckEmail() {
    const std::string email = Trim(_emailInput->text);
    if (email.empty()) return ShowErrorUnless(false, _emailErrorText, kEmailMissing);
    const bool hasOneAt = std::ranges::count(email, '@') == 1;
    const auto firstDot = email.find('.');
    const bool hasDomain = firstDot != std::string::npos && firstDot != email.size() - 1;
    return ShowErrorUnless(hasOneAt && hasDomain, _emailErrorText, kEmailInvalid);
}

bool XJRegisterPopupImpl::CheckRepeatedEmail() {
    const bool isSame = Trim(_emailRetypeInput->text) == Trim(_emailInput->text);
    return ShowErrorUnless(isSame, _emailRetypeErrorText, kEmailsDiffer);
}

bool XJRegisterPopupImpl::CheckPassword() {
    const bool isLongEnough = _passwordInput->text.size() >= kMinPasswordLength;
    return ShowErrorUnless(isLongEnough, _passwordErrorText, kPasswordTooShort);
}

bool XJRegisterPopupImpl::CheckRepeatedPassword() {
    const bool isSame = _passwordRetypeInput->text == _passwordInput->text;
    return ShowErrorUnless(isSame, _passwordRetypeErrorText, kPasswordsDiffer);
}

bool XJRegisterPopupImpl::CheckNickname() {
    const bool isLongEnough = Utf16Length(Trim(_nickNameInput->text)) >= kMinNicknameLength;
    return ShowErrorUnless(isLongEnough, _nickNameErrorText, kNicknameTooShort);
}

// Returns the chosen birthday as "12/31/1999". It is "01/01/1970" until the player has chosen all parts.
std::string XJRegisterPopupImpl::GetBirthDay() const {
    const auto year = ParseNumber(SelectedText(_yearDropDown));
    const auto month = ParseNumber(SelectedText(_monthDropDown));
    const auto day = ParseNumber(SelectedText(_dayDropDown));
    if (!year || !month || !day) return "01/01/1970";
    return Format("{0:00}/{1:00}/{2}", *month, *day, *year);
}

bool XJRegisterPopupImpl::IsBirthDayValid() const {
    return !IsBlank(SelectedText(_yearDropDown)) && !IsBlank(SelectedText(_monthDropDown)) &&
           !IsBlank(SelectedText(_dayDropDown));
}
