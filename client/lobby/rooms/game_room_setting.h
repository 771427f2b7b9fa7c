// What is played in the waiting room: the mode, the map and the rules. The room's master changes them, the
// others watch.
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

// The rules of some modes. Only one of these panels is shown.
class GameSettingBase : public engine::Component {
public:
    enum SettingType : int { NoramalSetting, TMSetting, EliminateGameSetting, AIRaidSetting, Max };

    SettingType ModeType = Max;
    HAS_FIELDS(GameSettingBase)

    virtual void Init() {}
    virtual void OnStartGame() {}
    virtual void SetInterect(bool /*usable*/) {}
    virtual void SetValue() {}  // shows the room as it is
    void Show();
    void Hide();

    // The kinds of weapon that special warfare is fought with, and what they are called.
    static constexpr std::array<eWeaponClass, 3> specialModeWeaponClass{
        WEAPON_CLASS_SNIPER, WEAPON_CLASS_PISTOL, WEAPON_CLASS_STRIKE};
    static constexpr std::array<int, 3> specialModeWeaponClassDisplayName{202, 203, 204};
    static int GetSpecialModeWeaponIdx(int weaponClass = -1);  // -1 is the room's; -1 if it is none of them

    static std::string GetTimeStirng(int seconds);  // "5:00", "45"
    static int GetTimeSeconds(const std::string& text);

protected:
    using DropDown = engine::Ref<UIDropDown>;
    static const QivData::ModeInfoTable::Info* CurrentModeInfo();  // none unless it is offered
    static void FillTimeDropDown(const DropDown& list);
    static void FillGoalDropDown(const DropDown& list, bool inRounds);
    static void BindTimeDropDown(const DropDown& list);
    static void BindGoalDropDown(const DropDown& list);
    static void SetInteractable(std::initializer_list<DropDown> lists, bool usable);
};

class TDGameSetting : public GameSettingBase {
public:
    DropDown GameTimeDropDown, GoalKillDropDown, PlayRule, Weapon;
    engine::Ref<engine::SceneObject> SpecialModeSetting;
    engine::Ref<engine::Sprite> SPIconSprite;
    std::vector<std::string> SPIconList;  // by specialModeWeaponClass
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
    void ShowWeaponIcon();
    static void SetSpecialWeapon(eWeaponClass weapon);
};

// A bomb match, with or without a change of sides.
class TMGameSetting : public GameSettingBase {
public:
    DropDown GameTimeDropDown, GoalRoundDropDown;
    engine::Ref<engine::Toggle> OnToggle, OffToggle;
    HAS_FIELDS(TMGameSetting)

    void SetInterect(bool usable) override;
    void SetValue() override;

private:
    void OnCreated() override;
    void OnToggleChange(bool on);
};

class EliminateGameSetting : public GameSettingBase {
public:
    DropDown GameTimeDropDown, GoalRoundDropDown;
    HAS_FIELDS(EliminateGameSetting)

    void SetInterect(bool usable) override;
    void SetValue() override;

private:
    void OnCreated() override;
};

class AIRaidGameSetting : public GameSettingBase {
public:
    DropDown DifficultDropDown;
    HAS_FIELDS(AIRaidGameSetting)

    static std::vector<std::string> DifficultyNames();  // their names
    void SetInterect(bool usable) override { SetInteractable({DifficultDropDown}, usable); }
    void SetValue() override;

private:
    void OnCreated() override;
};

class GameRoomSetting : public engine::Component {
public:
    engine::Ref<UIDropDownScroll> MapSelectDropDown;
    engine::Ref<UIDropDown> GameModeDropDown;
    std::vector<engine::Ref<GameSettingBase>> BaseList;
    HAS_FIELDS(GameRoomSetting)

    void Show();  // after any change of the room
    void SetDropDownsInteract(bool usable);
    void OnGameStart();  // the count has begun: nothing can be changed
    void OnGameCancle();

private:
    void OnCreated() override;
    void OnMapDropDownChange(int index);
    void OnModeDropDownChange(int index);
    void SetupModeDropDown();
    void SetupMapDropDown();
    void SetupSubSetting();
    void SetValue();

    bool _isRoomMaster = false;
    engine::Ref<GameSettingBase> _currentSetting;
    bool isShowMessageDone = false;  // what special warfare is has been said
};
