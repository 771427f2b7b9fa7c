// The waiting room's controls for the mode, the map and the rules. The room's master changes them, the others
// can only read them.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "client/core/ui/ui_drop_down.h"
#include "client/net/protocol/weapon_types.h"
#include "engine/ui/toggle.h"

namespace QivData::ModeInfoTable {
struct Info;
}

// A panel with the rules of one or several modes. Only the panel for the room's mode is shown.
class GameSettingBase : public engine::Component {
public:
    enum SettingType : int { NoramalSetting, TMSetting, EliminateGameSetting, AIRaidSetting, Max };

    SettingType ModeType = Max;
    HAS_FIELDS(GameSettingBase)

    virtual void Init() {}
    virtual void OnStartGame() {}                 // the countdown has begun
    virtual void SetInterect(bool /*usable*/) {}  // whether the player can change the rules
    virtual void SetValue() {}                    // shows the room's rules
    void Show();
    void Hide();

    // The classes of weapons that special warfare can be limited to, and the text ids of their names.
    static constexpr std::array<eWeaponClass, 3> specialModeWeaponClass{
        WEAPON_CLASS_SNIPER, WEAPON_CLASS_PISTOL, WEAPON_CLASS_STRIKE};
    static constexpr std::array<int, 3> specialModeWeaponClassDisplayName{202, 203, 204};
    static int GetSpecialModeWeaponIdx(int weaponClass = -1);

    static std::string GetTimeStirng(int seconds);  // like "5:00", or "45" for less than a minute
    static int GetTimeSeconds(const std::string& text);

protected:
    using DropDown = engine::Ref<UIDropDown>;
    static const QivData::ModeInfoTable::Info* CurrentModeInfo();  // null if the mode is switched off
    static void FillTimeDropDown(const DropDown& list);
    enum class Goal { Kills, Rounds };  // what a team has to reach to win the match
    static void FillGoalDropDown(const DropDown& list, Goal goal);
    static void BindTimeDropDown(const DropDown& list);
    static void BindGoalDropDown(const DropDown& list);
    static void SetInteractable(std::initializer_list<DropDown> lists, bool usable);
};

// The rules of team death match, death match and special warfare.
class TDGameSetting : public GameSettingBase {
public:
    DropDown GameTimeDropDown, GoalKillDropDown, PlayRule, Weapon;
    engine::Ref<engine::SceneObject> SpecialModeSetting;
    engine::Ref<engine::Sprite> SPIconSprite;
    // Names of the weapon classes' icons, in the order of specialModeWeaponClass.
    std::vector<std::string> SPIconList;
    HAS_FIELDS(TDGameSetting)

    void Init() override;
    void SetInterect(bool usable) override;
    void SetValue() override;

    void OnClickChangeMode_SPP() { SetSpecialWeapon(WEAPON_CLASS_PISTOL); }
    void OnClickChangeMode_SPK() { SetSpecialWeapon(WEAPON_CLASS_STRIKE); }
    void OnClickChangeMode_SPG() { SetSpecialWeapon(WEAPON_CLASS_THROWN); }
    void OnClickChangeMode_SPS() { SetSpecialWeapon(WEAPON_CLASS_SNIPER); }

private:
    void OnCreated() override;
    void OnWeaponChange(int index);
    void OnPlayRuleChange(int index);
    void FillModeList();
    void FillWeapons();
    void ShowWeaponIcon();
    static void SetSpecialWeapon(eWeaponClass weapon);
};

// The rules of a bomb match.
class TMGameSetting : public GameSettingBase {
public:
    DropDown GameTimeDropDown, GoalRoundDropDown;
    engine::Ref<engine::Toggle> OnToggle, OffToggle;  // whether the teams change sides at half-time
    HAS_FIELDS(TMGameSetting)

    void SetInterect(bool usable) override;
    void SetValue() override;

private:
    void OnCreated() override;
    void OnToggleChange(bool changesSides);
    static void ShowToggle(const engine::Ref<engine::Toggle>& toggle, bool on);
};

// The rules of an elimination match.
class EliminateGameSetting : public GameSettingBase {
public:
    DropDown GameTimeDropDown, GoalRoundDropDown;
    HAS_FIELDS(EliminateGameSetting)

    void SetInterect(bool usable) override;
    void SetValue() override;

private:
    void OnCreated() override;
};

// The rules of a raid.
class AIRaidGameSetting : public GameSettingBase {
public:
    DropDown DifficultDropDown;
    HAS_FIELDS(AIRaidGameSetting)

    static std::vector<std::string> DifficultyNames();  // from easy to hard
    void SetInterect(bool usable) override { SetInteractable({DifficultDropDown}, usable); }
    void SetValue() override;

private:
    void OnCreated() override;
};

// The controls with which the master sets up a room: the mode, the map, and the panel with the mode's rules.
class GameRoomSetting : public engine::Component {
public:
    engine::Ref<UIDropDownScroll> MapSelectDropDown;
    engine::Ref<UIDropDown> GameModeDropDown;
    std::vector<engine::Ref<GameSettingBase>> BaseList;
    HAS_FIELDS(GameRoomSetting)

    void Show();  // updates everything after a change of the room
    void SetDropDownsInteract(bool usable);
    void OnGameStart();  // the countdown has begun: the rules can't be changed any more
    void OnGameCancle();

private:
    void OnCreated() override;
    void OnMapDropDownChange(int index);
    void OnModeDropDownChange(int index);
    void SetupModeDropDown();
    void SetupMapDropDown();
    void SetupSubSetting() { ShowRulesPanel(); }
    void ShowRulesPanel();
    void SetValue();
    void ExplainSpecialWarfare();

    bool _isRoomMaster = false;
    engine::Ref<GameSettingBase> _currentSetting;  // the panel with rules that is shown
    bool isShowMessageDone = false;  // whether the explanation of special warfare has been shown
};
