// The page with a player's level and record: his own, or of whom its argument names by his key.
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

// One line of the record.
class ProfileRecordLabel : public engine::Component {
public:
    engine::Ref<engine::Label> Subject, Record;
    HAS_FIELDS(ProfileRecordLabel)

    void SetLabel(const std::string& subject, const std::string& record);
};

// A group of them. The lines below it are filled in their order, as many as there are. One alone stands for
// all: it is copied.
class ProfileRecordSub : public engine::Component {
public:
    engine::Ref<engine::Label> SubTitle;
    HAS_FIELDS(ProfileRecordSub)

    void Create(const ProfileSubInfo& group);
    void Set(const ProfileSubInfo& group);
};

// The record folds up under its title.
class ProfileRecordElement : public engine::Component {
public:
    engine::Ref<UILabelEx> TitleName;
    engine::Ref<engine::SceneObject> OpenSub;  // the arrow; it points down while the groups show
    engine::Ref<engine::SceneObject> SubRoot;  // holds them
    HAS_FIELDS(ProfileRecordElement)

    void Create(const std::vector<ProfileSubInfo>& groups);
    void SetOpen(bool isOpen);
    void OnClickOpenSub() { SetOpen(!SubRoot->IsLocallyActive()); }
};

// The groups below it are filled in their order, too, and a single one is copied. Tables stack them then.
class ProfileUIRecord : public engine::Component {
public:
    engine::Ref<engine::Label> NickName, ClanName, Level, Experience;
    engine::Ref<engine::ProgressBar> ExperienceValueBar;
    engine::Ref<RankUI> Rank;
    engine::Ref<ProfileRecordElement> element;
    HAS_FIELDS(ProfileUIRecord)

    void Init(const std::string& ukey);  // of whom Profile knows

private:
    void OnCreated() override;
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
    void OnProfile(const QivServerCommon::LobbyProtocol::ANS_USER_PROFILE& answer);
    void ShowRecord(const std::string& ukey);
    void SetTabBtn(std::size_t num);

    std::string _ukey;  // none: the player himself
};

// The player's own badge.
class MyRankUI : public RankUI {
public:
    HAS_FIELDS(MyRankUI)

private:
    void OnCreated() override;
};
