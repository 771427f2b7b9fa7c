#include "client/lobby/rooms/game_room_setting.h"

#include <algorithm>
#include <charconv>

#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/message_manager.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/lobby/rooms/game_room.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using Line = UIDropDown::DropDownValue;
using ModeRow = QivData::ModeInfoTable::Info;

FIELDS(GameSettingBase, void, ModeType)
FIELDS(TDGameSetting, GameSettingBase, GameTimeDropDown, GoalKillDropDown, PlayRule, Weapon,
       SpecialModeSetting, SPIconSprite, SPIconList)
FIELDS(TMGameSetting, GameSettingBase, GameTimeDropDown, GoalRoundDropDown, OnToggle, OffToggle)
FIELDS(EliminateGameSetting, GameSettingBase, GameTimeDropDown, GoalRoundDropDown)
FIELDS(AIRaidGameSetting, GameSettingBase, DifficultDropDown)
FIELDS(GameRoomSetting, void, MapSelectDropDown, GameModeDropDown, BaseList)
METHODS(TDGameSetting, OnClickChangeMode_SPP, OnClickChangeMode_SPK, OnClickChangeMode_SPG,
        OnClickChangeMode_SPS)
REGISTER_COMPONENT(TDGameSetting)
REGISTER_COMPONENT(TMGameSetting)
REGISTER_COMPONENT(EliminateGameSetting)
REGISTER_COMPONENT(AIRaidGameSetting)
REGISTER_COMPONENT(GameRoomSetting)

namespace {

GameRoom::RoomInfo& Room() { return GameRoom::currentRoomInfo(); }

const ModeRow* RowOf(int mode) {
    const auto* row = GameRoom::FindModeInfo(mode);
    return row && row->UseMode ? row : nullptr;
}

// A list's lines and which of them is the room's; one that is not listed is shown all the same.
void ShowNumbers(const Ref<UIDropDown>& list, const std::vector<std::string>& lines,
                 const std::string& chosen) {
    if (!list) return;
    std::vector<Line> values;
    for (const std::string& line : lines) values.push_back({.text = line});
    list->SetLine(std::move(values));
    list->CurrentHold->SetValue(chosen);
}

int Number(std::string_view text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

}  // namespace

// ---- what the panels share ----

void GameSettingBase::Show() { Owner().SetActive(true); }
void GameSettingBase::Hide() { Owner().SetActive(false); }

int GameSettingBase::GetSpecialModeWeaponIdx(int weaponClass) {
    if (weaponClass == -1) weaponClass = Room().RO.SPWT;
    const auto found = std::ranges::find(specialModeWeaponClass, weaponClass);
    return found == specialModeWeaponClass.end() ? -1
                                                 : static_cast<int>(found - specialModeWeaponClass.begin());
}

std::string GameSettingBase::GetTimeStirng(int seconds) {
    return seconds < 60 ? Format("{0:00}", seconds) : Format("{0}:{1:00}", seconds / 60, seconds % 60);
}

int GameSettingBase::GetTimeSeconds(const std::string& text) {
    const std::size_t colon = text.find(':');
    if (colon == std::string::npos) return Number(text);
    return Number(text) * 60 + Number(std::string_view(text).substr(colon + 1));
}

const ModeRow* GameSettingBase::CurrentModeInfo() { return RowOf(Room().eMI); }

void GameSettingBase::FillTimeDropDown(const DropDown& list) {
    std::vector<std::string> times;
    for (const int time : DataUtil::SplitValueBy(CurrentModeInfo()->OptionTime))
        times.push_back(GetTimeStirng(time));
    ShowNumbers(list, times, GetTimeStirng(Room().RO.GT));
}

// A team wins with an even number of rounds where sides change, otherwise with an odd one.
void GameSettingBase::FillGoalDropDown(const DropDown& list, bool inRounds) {
    const auto& rules = Room().RO;
    std::vector<std::string> goals;
    for (const int goal : DataUtil::SplitValueBy(CurrentModeInfo()->OptionGoal))
        if (!inRounds || (goal % 2 == 0) == rules.TC) goals.push_back(std::to_string(goal));
    ShowNumbers(list, goals, std::to_string(inRounds ? rules.GRW : rules.GK));
}

void GameSettingBase::BindTimeDropDown(const DropDown& list) {
    if (!list) return;
    const auto chosen = [list](int index) {
        GameRoom::ChangeRoomInfo(GetTimeSeconds(list->Values[index].text), RoomSettingCategory::Time);
    };
    list->OnValueChange.Add({list.Get(), chosen});
}

void GameSettingBase::BindGoalDropDown(const DropDown& list) {
    if (!list) return;
    const auto chosen = [list](int index) {
        GameRoom::ChangeRoomInfo(Number(list->Values[index].text), RoomSettingCategory::GoalKill);
    };
    list->OnValueChange.Add({list.Get(), chosen});
}

void GameSettingBase::SetInteractable(std::initializer_list<DropDown> lists, bool usable) {
    for (const DropDown& list : lists)
        if (list) list->SetInteractable(usable);
}

// ---- team death match, death match, special warfare ----

void TDGameSetting::OnCreated() {
    BindTimeDropDown(GameTimeDropDown);
    BindGoalDropDown(GoalKillDropDown);
    if (PlayRule) PlayRule->OnValueChange.Add({this, &TDGameSetting::OnPlayRuleChange});
    if (Weapon) Weapon->OnValueChange.Add({this, &TDGameSetting::OnWeaponChange});
}

void TDGameSetting::Init() {
    if (SpecialModeSetting) SpecialModeSetting->SetActive(Room().RO.SPW);
}

void TDGameSetting::SetInterect(bool usable) {
    SetInteractable({GameTimeDropDown, GoalKillDropDown, PlayRule, Weapon}, usable);
}

void TDGameSetting::SetValue() {
    if (!CurrentModeInfo()) return;
    Init();
    FillTimeDropDown(GameTimeDropDown);
    FillGoalDropDown(GoalKillDropDown, false);
    if (PlayRule) {
        const bool isTraining = Room().RN == GameRoom::sAIRoomNo;
        std::vector<Line> rules;
        for (const int mode : {ModeIndex_TeamDeath, ModeIndex_DeathMatch})
            if (const ModeRow* row = RowOf(mode)) rules.push_back({.TextID = row->NameStringID, .key = mode});
        if (isTraining && rules.size() > 1) rules.resize(1);  // bots know no other
        PlayRule->SetLine(rules);
        if (isTraining)
            PlayRule->ChangeIndex(0);
        else
            PlayRule->CurrentHold->SetValue("", CurrentModeInfo()->NameStringID);
    }
    if (Weapon) {
        std::vector<Line> weapons;
        for (const int name : specialModeWeaponClassDisplayName) weapons.push_back({.TextID = name});
        Weapon->SetLine(weapons);
        Weapon->ChangeIndex(GetSpecialModeWeaponIdx());
    }
    ShowWeaponIcon();
}

void TDGameSetting::ShowWeaponIcon() {
    const int weapon = GetSpecialModeWeaponIdx();
    if (SPIconSprite)
        SPIconSprite->name = weapon >= 0 && weapon < std::ssize(SPIconList) ? SPIconList[weapon] : "";
}

void TDGameSetting::OnWeaponChange(int index) {
    GameRoom::ChangeRoomInfo(index, RoomSettingCategory::CustomWeapon);
    ShowWeaponIcon();
}

void TDGameSetting::OnPlayRuleChange(int index) {
    GameRoom::ChangeRoomInfo(PlayRule->Values[index].key, RoomSettingCategory::SpecialWarfereMode);
}

void TDGameSetting::SetSpecialWeapon(eWeaponClass weapon) {
    Room().RO.SPW = true;
    Room().RO.SPWT = static_cast<std::uint8_t>(weapon);
}

// ---- matches in rounds ----

void TMGameSetting::OnCreated() {
    BindTimeDropDown(GameTimeDropDown);
    BindGoalDropDown(GoalRoundDropDown);
    if (!OnToggle || !OffToggle) return;
    OnToggle->onChange.Add({this, [this] { OnToggleChange(true); }});
    OffToggle->onChange.Add({this, [this] { OnToggleChange(false); }});
}

void TMGameSetting::OnToggleChange(bool on) {
    const auto& toggle = on ? OnToggle : OffToggle;
    if (toggle->on && Room().RO.TC != on)
        GameRoom::ChangeRoomInfo(on ? 0 : 1, RoomSettingCategory::ChangeRule);
}

void TMGameSetting::SetInterect(bool usable) {
    SetInteractable({GameTimeDropDown, GoalRoundDropDown}, usable);
    for (const auto& toggle : {OnToggle, OffToggle})
        if (toggle) toggle->SetEnabled(usable);
}

void TMGameSetting::SetValue() {
    if (!CurrentModeInfo()) return;
    FillTimeDropDown(GameTimeDropDown);
    FillGoalDropDown(GoalRoundDropDown, true);
    for (const auto& [toggle, on] : {std::pair(OnToggle, Room().RO.TC), {OffToggle, !Room().RO.TC}}) {
        if (!toggle) continue;
        toggle->on = on;
        if (toggle->mark) toggle->mark->SetActive(on);  // also where it is out of use
    }
}

void EliminateGameSetting::OnCreated() {
    BindTimeDropDown(GameTimeDropDown);
    BindGoalDropDown(GoalRoundDropDown);
}

void EliminateGameSetting::SetInterect(bool usable) {
    SetInteractable({GameTimeDropDown, GoalRoundDropDown}, usable);
}

void EliminateGameSetting::SetValue() {
    if (!CurrentModeInfo()) return;
    FillTimeDropDown(GameTimeDropDown);
    FillGoalDropDown(GoalRoundDropDown, true);
}

// ---- the raid ----

void AIRaidGameSetting::OnCreated() {
    const auto chosen = [](int index) { GameRoom::ChangeRoomInfo(index, RoomSettingCategory::Difficult); };
    if (DifficultDropDown) DifficultDropDown->OnValueChange.Add({this, chosen});
}

std::vector<std::string> AIRaidGameSetting::DifficultyNames() {
    constexpr int kEasy = 110667, kNormal = 110668, kHard = 110669;
    return {UILabelEx::GetString(kEasy), UILabelEx::GetString(kNormal), UILabelEx::GetString(kHard)};
}

void AIRaidGameSetting::SetValue() {
    if (!DifficultDropDown) return;
    const auto names = DifficultyNames();
    DifficultDropDown->SetLine({{.text = names[0]}, {.text = names[1]}, {.text = names[2]}});
    DifficultDropDown->ChangeIndex(Room().RO.D);
}

// ---- mode and map ----

void GameRoomSetting::OnCreated() {
    MapSelectDropDown->OnValueChange.Add({this, &GameRoomSetting::OnMapDropDownChange});
    GameModeDropDown->OnValueChange.Add({this, &GameRoomSetting::OnModeDropDownChange});
}

void GameRoomSetting::Show() {
    _isRoomMaster = GameRoom::IsMaster();
    SetupModeDropDown();
    SetupSubSetting();
    SetupMapDropDown();
    SetDropDownsInteract(_isRoomMaster);
    if (_currentSetting) _currentSetting->SetValue();
    SetValue();
}

void GameRoomSetting::SetDropDownsInteract(bool usable) {
    GameModeDropDown->SetInteractable(usable);
    MapSelectDropDown->SetInteractable(usable);
    if (_currentSetting) _currentSetting->SetInterect(usable);
}

void GameRoomSetting::OnGameStart() {
    SetDropDownsInteract(false);
    if (_currentSetting) _currentSetting->OnStartGame();
}

void GameRoomSetting::OnGameCancle() { SetDropDownsInteract(_isRoomMaster); }

void GameRoomSetting::SetupModeDropDown() {
    using enum eModeIndex;
    const bool isTraining = Room().RN == GameRoom::sAIRoomNo;
    const auto offered = [isTraining](int mode) {
        return isTraining ? mode == ModeIndex_BotMode_TD
                          : mode == ModeIndex_SpecialWarfare || std::ranges::count(kRoomModes, mode) > 0;
    };
    std::vector<Line> lines;
    if (const auto* modes = GameData::getModeInfoTable())
        for (const auto& row : modes->Infos.Info)
            if (row.UseMode && offered(row.ModeType))
                lines.push_back({.TextID = row.NameStringID, .key = row.ModeType});
    GameModeDropDown->SetLine(std::move(lines));
}

void GameRoomSetting::SetupMapDropDown() {
    const ModeRow* mode = RowOf(Room().eMI);
    const auto* maps = GameData::getMapInfoTable();
    std::vector<Line> lines;
    if (mode && maps)
        for (const int id : DataUtil::SplitValueBy(mode->MapList))
            if (const auto* map = maps->GetItem(id); map && map->Use)
                lines.push_back({.TextID = map->NameStringID, .TexturePath = map->ThumbNail, .key = id});
    MapSelectDropDown->SetLine(std::move(lines));
}

void GameRoomSetting::SetupSubSetting() {
    const int mode = Room().eMI;
    const auto type = mode == ModeIndex_BombMatch   ? GameSettingBase::TMSetting
                      : mode == ModeIndex_Eliminate ? GameSettingBase::EliminateGameSetting
                      : mode == ModeIndex_AIRaid    ? GameSettingBase::AIRaidSetting
                                                    : GameSettingBase::NoramalSetting;
    _currentSetting = nullptr;
    for (const auto& panel : BaseList) {
        panel->Init();
        if (panel->ModeType != type) {
            panel->Hide();
            continue;
        }
        _currentSetting = panel;
        panel->Show();
    }
}

void GameRoomSetting::SetValue() {
    const auto* maps = GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(Room().MI) : nullptr;
    const ModeRow* mode = RowOf(Room().eMI);
    if (!mode || !map || !map->Use) return;
    constexpr int kSpecialWarfare = 115, kItsRule = 100418;
    const bool special = Room().RO.SPW;
    GameModeDropDown->CurrentHold->SetValue("", special ? kSpecialWarfare : mode->NameStringID);
    MapSelectDropDown->CurrentHold->SetValue("", map->NameStringID, map->ThumbNail);
    if (special && !isShowMessageDone) MessageManager::AddMessage(kItsRule, 1);
    isShowMessageDone = special;
}

void GameRoomSetting::OnMapDropDownChange(int index) {
    GameRoom::ChangeRoomInfo(MapSelectDropDown->Values[index].key, RoomSettingCategory::Map);
}

void GameRoomSetting::OnModeDropDownChange(int index) {
    constexpr std::size_t kMostInRaid = 4;
    const int mode = GameModeDropDown->Values[index].key;
    if (mode != ModeIndex_AIRaid || GameRoom::sData().Count() <= kMostInRaid)
        return GameRoom::ChangeRoomInfo(mode, RoomSettingCategory::Mode);
    if (const auto dialogs = DialogPopup::Instance())
        dialogs->OpenPopup(DialogPopup::Alert, UILabelEx::GetString(text_id::kNotice),
                           UILabelEx::GetString(200157));
    SetValue();
}
