// Who is in the waiting room, and how far its match is.
#pragma once

#include <vector>

#include "client/core/ui/rank_ui.h"
#include "client/lobby/rooms/game_room.h"
#include "engine/ui/button.h"
#include "engine/ui/grid.h"
#include "engine/ui/label.h"

// One user.
class GameRoomUserSlot : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;

    Ref<engine::Grid> UserStateGird;
    Ref<engine::SceneObject> RoomMasterIcon, PlayingGameRoot, VIPIcon;
    Ref<engine::Label> UserNameLable, levelText, Clan;
    Ref<RankUI> Rank;
    Ref<engine::Widget> meSprite;  // behind the player himself
    HAS_FIELDS(GameRoomUserSlot)

    void UpdateUi(const GameRoom::User* user);  // hidden without one
};

// Shows the room's users as its mode parts them.
class GameRoomUserViewerBase : public engine::Component {
public:
    using Users = std::vector<GameRoom::User>;

    virtual bool ShowsRaid() const { return false; }
    virtual void SetupUiElements() = 0;  // once
    virtual void OnUpdateRoomInfo(const GameRoom::RoomInfo& room) = 0;
    virtual void OnUpdatePlayerList(const Users& users) = 0;
    void SetActive(bool active);

    bool IsCountDownStarted = false;  // nobody changes anything any more

protected:
    using Slots = std::vector<engine::Ref<GameRoomUserSlot>>;
    static void SetupUserSlot(const Slots& slots, Users users);  // in the order of their places
    void OnClickChangeTeamBtn(int team) const;
};

// Red, blue, and who watches.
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

    Slots _redTeamUserSlots, _blueTeamUserSlots, _observerTeamUserSlots;
};

// "Team Deathmatch   3 min played"
class GameRoomProgressInfo : public engine::Component {
public:
    engine::Ref<engine::Label> _gameModeLabel, _gamePvLabel;
    HAS_FIELDS(GameRoomProgressInfo)

    void SetActive(bool active);
    void SetProgressInfo(int mode, int value);
    static std::string GetGameModeString(int mode);
    static std::string GetProgressString(int mode, int value);
};
