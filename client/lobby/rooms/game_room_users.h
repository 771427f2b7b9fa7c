// The parts of the waiting room that show its users, and the progress of a match that runs already.
#pragma once

#include <vector>

#include "client/core/ui/rank_ui.h"
#include "client/lobby/rooms/game_room.h"
#include "engine/ui/button.h"
#include "engine/ui/grid.h"
#include "engine/ui/label.h"

// The place of one user on the waiting room's page, with the user's name, level and state.
class GameRoomUserSlot : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;

    Ref<engine::Grid> UserStateGird;
    Ref<engine::SceneObject> RoomMasterIcon, PlayingGameRoot, VIPIcon;
    Ref<engine::Label> UserNameLable, levelText, Clan;
    Ref<RankUI> Rank;
    Ref<engine::Widget> meSprite;  // highlights the player's own place
    HAS_FIELDS(GameRoomUserSlot)

    void UpdateUi(const GameRoom::User* user);  // null: the place is free and hidden

private:
    void ShowStateIcons(const GameRoom::User& user);
    void ShowLevel(int experience);
    void ShowName(const GameRoom::User& user);
};

// Shows the room's users. There is one such viewer for matches between teams and one for raids.
class GameRoomUserViewerBase : public engine::Component {
public:
    using Users = std::vector<GameRoom::User>;

    virtual bool ShowsRaid() const { return false; }
    virtual void SetupUiElements() = 0;  // is called once, before all other functions of the viewer
    virtual void OnUpdateRoomInfo(const GameRoom::RoomInfo& room) = 0;
    virtual void OnUpdatePlayerList(const Users& users) = 0;
    void SetActive(bool active);

    bool IsCountDownStarted = false;  // while the countdown runs, teams and permissions can't be changed

protected:
    using Slots = std::vector<engine::Ref<GameRoomUserSlot>>;
    static void SetupUserSlot(const Slots& slots, Users users);
    void OnClickChangeTeamBtn(int team) const;
};

// Shows the red team, the blue team and the observers.
class TDUserviewer : public GameRoomUserViewerBase {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using ObjectRef = Ref<engine::SceneObject>;

    ObjectRef _redTeamSlotRoot, _blueTeamSlotRoot, _observerTeamSlotRoot;
    Ref<engine::Button> _changeTeamRedBtn, _changeTeamBlueBtn, _changeTeamObserverBtn;
    ObjectRef _allowObserverUi, _allowObserverCheckBox, _allowObserverLockUi;
    Ref<engine::Button> _allowObserverBtn;
    HAS_FIELDS(TDUserviewer)

    void SetupUiElements() override;
    void OnUpdateRoomInfo(const GameRoom::RoomInfo& room) override;
    void OnUpdatePlayerList(const Users& users) override;

private:
    void OnClickObserverAllow();
    void UpdateObserverControls(bool modeHasObservers, bool allowsObservers);
    void UpdateTeamButtons(bool isTraining);

    Slots _redTeamUserSlots, _blueTeamUserSlots, _observerTeamUserSlots;
};

// Tells users who come during a match how far it is, like "Team Deathmatch   3 min played".
class GameRoomProgressInfo : public engine::Component {
public:
    engine::Ref<engine::Label> _gameModeLabel, _gamePvLabel;
    HAS_FIELDS(GameRoomProgressInfo)

    void SetActive(bool active);
    void SetProgressInfo(int mode, int secondsOrRound);
    static std::string GetGameModeString(int mode);
    static std::string GetProgressString(int mode, int secondsOrRound);
};
