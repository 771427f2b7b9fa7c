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

// ---- the page ----

void ProfileUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;  // the mark of a popup, then maybe the key
    const std::size_t comma = argument.find(',');
    _ukey = comma == std::string::npos ? "" : argument.substr(comma + 1);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

bool ProfileUI::Show() {
    const bool begins = UiContents::Show();
    TabBtn[0]->SetText(120);
    if (!_ukey.empty()) {
        ShowRecord(_ukey);
        return begins;
    }
    ProfileRecord->Owner().SetActive(false);
    QivSignalR::Manager::Request<ANS_USER_PROFILE>(QivSignalR::eHubType::lobby, REQ_USER_PROFILE(),
                                                   {this, &ProfileUI::OnProfile}, true);
    return begins;
}

void ProfileUI::OnProfile(const ANS_USER_PROFILE& answer) {
    const auto& profile = answer.userlog;
    if (profile.UKey.empty()) {
        MessageManager::ShowError(text_id::kConnectionFailed, 2);
        return;
    }
    Profile::sData().Set(profile.UKey, profile);
    ShowRecord(MyInfo::Instance().UKey);
}

void ProfileUI::ShowRecord(const std::string& ukey) {
    SetTabBtn(0);
    ProfileRecord->Init(ukey);
}

void ProfileUI::SetTabBtn(std::size_t num) {
    for (std::size_t i = 0; i < TabBtn.size(); ++i) TabBtn[i]->SetSelect(i == num);
}

void ProfileUI::OnClickClose() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }

// ---- the record ----

namespace {

// One view alone is copied until there are so many.
template <class View>
std::vector<Ref<View>> Enough(SceneObject& root, std::size_t count) {
    const auto views = root.FindAllInDescendants<View>();
    if (views.size() != 1) return views;
    SceneObject& only = views[0]->Owner();
    for (std::size_t i = 1; i < count; ++i) Copy(&only, only.Parent());
    return root.FindAllInDescendants<View>();
}

}  // namespace

void ProfileUIRecord::Init(const std::string& ukey) {
    Owner().SetActive(true);
    const auto* profile = Profile::sData().Find(ukey);
    if (!profile) return;

    const int exp = profile->userbaselog.empty() ? 0 : profile->userbaselog[0];
    int level, currentExp, nextExp;
    float rate;
    Profile::GetValues(exp, level, currentExp, nextExp, rate);
    NickName->text = profile->NN;
    ClanName->text = profile->CN;
    Level->text = Format(UILabelEx::GetString(text_id::kLevel), level);
    constexpr int kHighest = 110326;
    Experience->text = nextExp > 0 ? Format("{0} / {1} ({2:G}%)", currentExp, nextExp, rate)
                                   : UILabelEx::GetString(kHighest);
    ExperienceValueBar->value =
        nextExp > 0 ? static_cast<float>(currentExp) / static_cast<float>(nextExp) : 1;
    if (Rank) Rank->UpdateUI(exp);

    element->TitleName->SetStringID(121);
    element->SetOpen(true);
    const auto groups = ProfileSubInfo::FromProfile(*profile);
    const auto views = Owner().FindAllInDescendants<ProfileRecordSub>();
    for (std::size_t i = 0; i < std::min(groups.size(), views.size()); ++i) views[i]->Set(groups[i]);
}

void ProfileUIRecord::OnCreated() { element->Create(ProfileSubInfo::FromProfile({})); }

void ProfileRecordElement::Create(const std::vector<ProfileSubInfo>& groups) {
    const auto views = Enough<ProfileRecordSub>(*SubRoot, groups.size());
    for (std::size_t i = 0; i < std::min(groups.size(), views.size()); ++i) views[i]->Create(groups[i]);
}

void ProfileRecordElement::SetOpen(bool isOpen) {
    SubRoot->SetActive(isOpen);
    OpenSub->SetLocalRotation(FromEuler({0, 0, isOpen ? 0 : 90}));
}

void ProfileRecordSub::Create(const ProfileSubInfo& group) {
    constexpr float kStep = 20;
    const auto& rows = group._recordList;
    const auto lines = Enough<ProfileRecordLabel>(Owner(), rows.size());
    for (std::size_t i = 0; i < std::min(rows.size(), lines.size()); ++i)
        lines[i]->Subject->left.offset += kStep * static_cast<float>(rows[i]._interval);
}

void ProfileRecordSub::Set(const ProfileSubInfo& group) {
    SubTitle->text = group._titleName;
    const auto lines = Owner().FindAllInDescendants<ProfileRecordLabel>();
    for (std::size_t i = 0; i < std::min(group._recordList.size(), lines.size()); ++i)
        lines[i]->SetLabel(group._recordList[i]._recordTitle, group._recordList[i]._recordValue);
}

void ProfileRecordLabel::SetLabel(const std::string& subject, const std::string& record) {
    Subject->text = subject.substr(0, subject.find(','));
    Record->text = record;
}

// ---- the player's badge ----

void MyRankUI::OnCreated() { MyInfo::Instance().AddRankUI(this); }
