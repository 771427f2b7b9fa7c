#include "client/social/profile/profile_ui.h"

#include <algorithm>

#include "client/core/ui/contents_info.h"
#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/social/profile/profile.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;

FIELDS(ProfileRecordLabel, void, Subject, Record)
FIELDS(ProfileRecordSub, void, SubTitle)
FIELDS(ProfileRecordElement, void, TitleName, OpenSub, SubRoot)
METHODS(ProfileRecordElement, OnClickOpenSub)
FIELDS(ProfileUIRecord, void, NickName, ClanName, Level, Experience, ExperienceValueBar, Rank, element)
FIELDS(ProfileUI, UiContents, ProfileRecord, TabBtn)
METHODS(ProfileUI, OnClickClose)
FIELDS(MyRankUI, RankUI)
REGISTER_COMPONENT(ProfileRecordLabel)
REGISTER_COMPONENT(ProfileRecordSub)
REGISTER_COMPONENT(ProfileRecordElement)
REGISTER_COMPONENT(ProfileUIRecord)
REGISTER_COMPONENT(ProfileUI)
REGISTER_COMPONENT(MyRankUI)

namespace {

constexpr int kRecordTab = 120;        // "Record"
constexpr int kPvpRecordTitle = 121;   // "Matches against other players"
constexpr int kHighestLevel = 110326;  // "The highest level"
constexpr float kIndentation = 20;     // in units of the layout, for each step of RecordInfo::_interval
constexpr std::size_t kRecordTabIndex = 0;
constexpr std::size_t kTotalExperience = 0;  // index in USER_PROFILE::userbaselog

}  // namespace

// ---- the page ----

// Opens the page, and reads from its argument whose profile to show. Without a user key, the page shows the
// local player's profile.
void ProfileUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;  // "popup" or "popup,USERKEY"
    const std::size_t comma = argument.find(',');
    _ukey = comma == std::string::npos ? "" : argument.substr(comma + 1);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Shows another player's profile at once, because that profile was fetched before the page was opened. The
// local player's own profile is requested from the server first.
bool ProfileUI::Show() {
    const bool isShown = UiContents::Show();
    TabBtn[kRecordTabIndex]->SetText(kRecordTab);
    const std::string& otherPlayerKey = _ukey;  // empty for the local player
    if (otherPlayerKey.empty())
        RequestOwnProfile();
    else
        ShowRecord(otherPlayerKey);
    return isShown;
}

// Hides the record until the server has sent the local player's profile.
void ProfileUI::RequestOwnProfile() {
    ProfileRecord->Owner().SetActive(false);
    QivSignalR::Manager::Request<ANS_USER_PROFILE>(QivSignalR::eHubType::lobby, REQ_USER_PROFILE(),
                                                   {this, &ProfileUI::OnProfile},
                                                   QivSignalR::Manager::kBlockInput);
}

// Shows the local player's profile, which the server has sent.
void ProfileUI::OnProfile(const ANS_USER_PROFILE& answer) {
    const auto& profile = answer.Profile();
    if (profile.UKey.empty()) {
        MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
        return;
    }
    Profile::sData().Set(profile.UKey, profile);
    ShowRecord(MyInfo::Instance().UKey);
}

void ProfileUI::ShowRecord(const std::string& ukey) {
    SetTabBtn(kRecordTabIndex);
    ProfileRecord->Init(ukey);
}

void ProfileUI::OnClickClose() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

void ProfileUI::SetTabBtn(std::size_t num) {
    for (std::size_t i = 0; i < TabBtn.size(); ++i) TabBtn[i]->SetSelect(i == num);
}

// ---- the record ----

namespace {

// Returns the views below `root`. If the layout contains only one view, that view is a template, and is
// copied until there are `count` views.
template <class View>
std::vector<Ref<View>> FindOrCopyViews(SceneObject& root, std::size_t count) {
    const auto views = root.FindAllInDescendants<View>();
    if (views.size() != 1) return views;
    SceneObject& viewTemplate = views[0]->Owner();
    for (std::size_t i = 1; i < count; ++i) Copy(&viewTemplate, viewTemplate.Parent());
    return root.FindAllInDescendants<View>();
}

}  // namespace

// Shows a player's name, clan, level and record. The profile was fetched from the server before.
void ProfileUIRecord::Init(const std::string& ukey) {
    Owner().SetActive(true);
    const auto* profile = Profile::sData().Find(ukey);
    if (!profile) return;
    const std::vector<int>& counters = profile->userbaselog;
    NickName->text = profile->Nickname();
    ClanName->text = profile->ClanName();
    ShowLevel(counters.empty() ? 0 : counters[kTotalExperience]);
    FillRecord(ProfileSubInfo::FromProfile(*profile));
}

// Shows the counters of the player's matches, in the views that OnCreated has made for them.
void ProfileUIRecord::FillRecord(const std::vector<ProfileSubInfo>& groups) {
    const auto& recordView = element;
    recordView->TitleName->SetStringID(kPvpRecordTitle);
    recordView->SetOpen(true);
    const auto views = Owner().FindAllInDescendants<ProfileRecordSub>();
    for (std::size_t i = 0; i < std::min(groups.size(), views.size()); ++i) views[i]->Set(groups[i]);
}

// Shows the level, and how far the player has come towards the next level. At the highest level, the bar is
// full.
void ProfileUIRecord::ShowLevel(int totalExperience) {
    int level, experience, neededExperience;
    float percentage;
    Profile::GetValues(totalExperience, level, experience, neededExperience, percentage);
    const bool hasNextLevel = neededExperience > 0;
    Level->text = Format(UILabelEx::GetString(text_id::kLevel), level);
    Experience->text = hasNextLevel ? Format("{0} / {1} ({2:G}%)", experience, neededExperience, percentage)
                                    : UILabelEx::GetString(kHighestLevel);
    ExperienceValueBar->value =
        hasNextLevel ? static_cast<float>(experience) / static_cast<float>(neededExperience) : 1;
    if (Rank) Rank->UpdateUI(totalExperience);
}

// Creates the views with an empty record, so that Init() only has to fill in the texts.
void ProfileUIRecord::OnCreated() { element->Create(ProfileSubInfo::FromProfile({})); }

void ProfileRecordElement::Create(const std::vector<ProfileSubInfo>& groups) {
    const auto views = FindOrCopyViews<ProfileRecordSub>(*SubRoot, groups.size());
    for (std::size_t i = 0; i < std::min(groups.size(), views.size()); ++i) views[i]->Create(groups[i]);
}

void ProfileRecordElement::SetOpen(bool isOpen) {
    SubRoot->SetActive(isOpen);
    OpenSub->SetLocalRotation(FromEuler({0, 0, isOpen ? 0 : 90}));
}

void ProfileRecordSub::Create(const ProfileSubInfo& group) {
    const std::vector<RecordInfo>& records = group._recordList;
    const auto labels = FindOrCopyViews<ProfileRecordLabel>(Owner(), records.size());
    for (std::size_t i = 0; i < std::min(records.size(), labels.size()); ++i)
        labels[i]->Subject->left.offset += kIndentation * static_cast<float>(records[i]._interval);
}

void ProfileRecordSub::Set(const ProfileSubInfo& group) {
    SubTitle->text = group._titleName;
    const std::vector<RecordInfo>& records = group._recordList;
    const auto labels = Owner().FindAllInDescendants<ProfileRecordLabel>();
    for (std::size_t i = 0; i < std::min(records.size(), labels.size()); ++i)
        labels[i]->SetLabel(records[i]._recordTitle, records[i]._recordValue);
}

// Shows a title and a value. Titles can contain a comma and a remark behind it; the remark isn't shown.
void ProfileRecordLabel::SetLabel(const std::string& subject, const std::string& record) {
    Subject->text = subject.substr(0, subject.find(','));
    Record->text = record;
}

// ---- the local player's rank badge ----

void MyRankUI::OnCreated() { MyInfo::Instance().AddRankUI(this); }
