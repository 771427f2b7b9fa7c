// The profile page with a player's level and match record. The page's argument contains the player's user
// key; without a key, the page shows the local player.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/rank_ui.h"
#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "engine/ui/progress_bar.h"

struct ProfileSubInfo;
namespace QivServerCommon::LobbyProtocol {
struct ANS_USER_PROFILE;
}

// Shows a line of the record.
class ProfileRecordLabel : public engine::Component {
public:
    engine::Ref<engine::Label> Subject, Record;
    HAS_FIELDS(ProfileRecordLabel)

    void SetLabel(const std::string& subject, const std::string& record);
};

// A titled group of lines. The layout contains a view for each line, or one view that is copied for each
// line.
class ProfileRecordSub : public engine::Component {
public:
    engine::Ref<engine::Label> SubTitle;
    HAS_FIELDS(ProfileRecordSub)

    void Create(const ProfileSubInfo& group);  // makes room for the group's lines and indents them
    void Set(const ProfileSubInfo& group);     // fills in the texts
};

// The whole record under a title. A click on the arrow beside the title hides or shows the record.
class ProfileRecordElement : public engine::Component {
public:
    engine::Ref<UILabelEx> TitleName;
    engine::Ref<engine::SceneObject> OpenSub;  // the arrow: points down while the groups are visible
    engine::Ref<engine::SceneObject> SubRoot;  // parent of the ProfileRecordSub groups
    HAS_FIELDS(ProfileRecordElement)

    void Create(const std::vector<ProfileSubInfo>& groups);
    void SetOpen(bool isOpen);
    void OnClickOpenSub() { SetOpen(!SubRoot->IsLocallyActive()); }
};

// Shows a player's name, clan, level and record.
class ProfileUIRecord : public engine::Component {
public:
    engine::Ref<engine::Label> NickName, ClanName, Level, Experience;
    engine::Ref<engine::ProgressBar> ExperienceValueBar;
    engine::Ref<RankUI> Rank;
    engine::Ref<ProfileRecordElement> element;
    HAS_FIELDS(ProfileUIRecord)

    void Init(const std::string& ukey);  // stays empty if Profile::sData() has no such player

private:
    void OnCreated() override;
    void ShowLevel(int totalExperience);
    void FillRecord(const std::vector<ProfileSubInfo>& groups);
};

class ProfileUI : public UiContents {
public:
    engine::Ref<ProfileUIRecord> ProfileRecord;
    std::vector<engine::Ref<UIButtonContainer>> TabBtn;
    HAS_FIELDS(ProfileUI)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void OnClickClose();

private:
    void RequestOwnProfile();
    void OnProfile(const QivServerCommon::LobbyProtocol::ANS_USER_PROFILE& answer);
    void ShowRecord(const std::string& ukey);
    void SetTabBtn(std::size_t num);  // highlights this tab

    std::string _ukey;  // the player whose profile is shown; empty: the local player
};

// The local player's rank badge. MyInfo updates it when the player gains experience.
class MyRankUI : public RankUI {
public:
    HAS_FIELDS(MyRankUI)

private:
    void OnCreated() override;
};
