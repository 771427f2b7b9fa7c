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
using Entry = UIDropDown::DropDownValue;
using ModeInfo = QivData::ModeInfoTable::Info;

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

constexpr int kSpecialWarfare = 115;         // "Special Warfare"
constexpr int kSpecialWarfareRule = 100418;  // "Special Warfare: the room's weapon rule applies."
constexpr int kTooManyForRaid = 200157;      // "A raid takes four players at most."
constexpr int kEasy = 110667, kNormal = 110668, kHard = 110669;

GameRoom::RoomInfo& Room() { return GameRoom::currentRoomInfo(); }

// The mode's row in the mode table. Null if the mode is unknown or switched off.
const ModeInfo* FindUsableMode(int mode) {
    const auto* modeInfo = GameRoom::FindModeInfo(mode);
    return modeInfo && modeInfo->UseMode ? modeInfo : nullptr;
}

// Fills a drop-down list with texts. Its header shows the present value, even if the list doesn't contain it.
void FillDropDown(const Ref<UIDropDown>& list, const std::vector<std::string>& texts,
                  const std::string& present) {
    if (!list) return;
    std::vector<Entry> entries;
    for (const std::string& text : texts) entries.push_back({.text = text});
    list->SetLine(std::move(entries));
    list->CurrentHold->SetValue(present);  // the list's header
}

// Shows a text in the header of a drop-down list, whether the list contains it or not.
void ShowInHeader(const UIDropDown& list, int textID) { list.CurrentHold->SetValue("", textID); }

// The number at the beginning of a text, or 0.
int ParseNumber(std::string_view text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

}  // namespace

// ---- what all panels have in common ----

void GameSettingBase::Show() { Owner().SetActive(true); }
void GameSettingBase::Hide() { Owner().SetActive(false); }

// Index of a weapon class in specialModeWeaponClass, or -1 if that list doesn't contain the class. Without an
// argument: the index of the class that this room allows.
int GameSettingBase::GetSpecialModeWeaponIdx(int weaponClass) {
    constexpr int kOfRoom = -1;  // the default argument
    if (weaponClass == kOfRoom) weaponClass = Room().Rules().WeaponClass();
    const auto found = std::ranges::find(specialModeWeaponClass, weaponClass);
    if (found == specialModeWeaponClass.end()) return -1;
    return static_cast<int>(found - specialModeWeaponClass.begin());
}

std::string GameSettingBase::GetTimeStirng(int seconds) {
    return seconds < 60 ? Format("{0:00}", seconds) : Format("{0}:{1:00}", seconds / 60, seconds % 60);
}

// The reverse of GetTimeStirng(): reads "5:00" as 300 and "45" as 45.
int GameSettingBase::GetTimeSeconds(const std::string& text) {
    const std::size_t colon = text.find(':');
    if (colon == std::string::npos) return ParseNumber(text);
    const int minutes = ParseNumber(text), seconds = ParseNumber(std::string_view(text).substr(colon + 1));
    return minutes * 60 + seconds;
}

const ModeInfo* GameSettingBase::CurrentModeInfo() { return FindUsableMode(GameRoom::Mode()); }

// Fills a list with the times that the room's mode offers for a match or a round.
void GameSettingBase::FillTimeDropDown(const DropDown& list) {
    const int presentSeconds = Room().Rules().TimeLimit();
    std::vector<std::string> times;
    for (const int seconds : DataUtil::SplitValueBy(CurrentModeInfo()->OptionTime))
        times.push_back(GetTimeStirng(seconds));
    FillDropDown(list, times, GetTimeStirng(presentSeconds));
}

// Fills a list with the kills or rounds that win a match of the room's mode. Matches in which the teams
// change sides offer only even numbers of rounds, the others only odd ones.
void GameSettingBase::FillGoalDropDown(const DropDown& list, Goal goal) {
    const auto& rules = Room().Rules();
    const bool changesSides = rules.ChangesSides();
    const int killsToWin = rules.KillsToWin(), roundsToWin = rules.RoundsToWin();
    std::vector<std::string> numbers;
    for (const int number : DataUtil::SplitValueBy(CurrentModeInfo()->OptionGoal)) {
        const bool isEven = number % 2 == 0;
        if (goal == Goal::Kills || isEven == changesSides) numbers.push_back(std::to_string(number));
    }
    FillDropDown(list, numbers, std::to_string(goal == Goal::Kills ? killsToWin : roundsToWin));
}

// Changes the room's time when the player chooses another one in this list.
void GameSettingBase::BindTimeDropDown(const DropDown& list) {
    if (!list) return;
    const auto onChange = [list](int index) {
        GameRoom::ChangeRoomInfo(GetTimeSeconds(list->Values[index].text), RoomSettingCategory::Time);
    };
    list->OnValueChange.Add({list.Get(), onChange});
}

// Changes the room's kills or rounds to win when the player chooses another number in this list.
void GameSettingBase::BindGoalDropDown(const DropDown& list) {
    if (!list) return;
    const auto onChange = [list](int index) {
        GameRoom::ChangeRoomInfo(ParseNumber(list->Values[index].text), RoomSettingCategory::GoalKill);
    };
    list->OnValueChange.Add({list.Get(), onChange});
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

// Shows the controls for the rules that only special warfare has, or hides them in other modes.
void TDGameSetting::Init() {
    const bool isSpecialWarfare = GameRoom::IsSpecialWarfare();
    if (SpecialModeSetting) SpecialModeSetting->SetActive(isSpecialWarfare);
}

void TDGameSetting::SetInterect(bool usable) {
    SetInteractable({GameTimeDropDown, GoalKillDropDown, PlayRule, Weapon}, usable);
}

// Shows the room's rules in the panel.
void TDGameSetting::SetValue() {
    if (!CurrentModeInfo()) return;
    Init();
    FillTimeDropDown(GameTimeDropDown);
    FillGoalDropDown(GoalKillDropDown, Goal::Kills);
    FillModeList();
    FillWeapons();
    ShowWeaponIcon();
}

namespace {

// The list in which the master chooses whether special warfare is played as a team death match or as a death
// match. A training offers only the first one, because bots can't play a death match.
std::vector<Entry> SpecialWarfareModes() {
    std::vector<Entry> entries;
    for (const int mode : {ModeIndex_TeamDeath, ModeIndex_DeathMatch}) {
        if (GameRoom::IsTrainingRoom() && !entries.empty()) break;
        if (const ModeInfo* modeInfo = FindUsableMode(mode))
            entries.push_back({.TextID = modeInfo->NameStringID, .key = mode});
    }
    return entries;
}

}  // namespace

// Fills the list in which the master chooses how special warfare is played, and shows the room's mode.
void TDGameSetting::FillModeList() {
    if (!PlayRule) return;
    UIDropDown& modeList = *PlayRule;
    modeList.SetLine(SpecialWarfareModes());  // replaces the entries
    if (GameRoom::IsTrainingRoom())
        modeList.ChangeIndex(0);  // selects the only entry
    else
        ShowInHeader(modeList, CurrentModeInfo()->NameStringID);
}

// Fills the list of weapon classes that special warfare can be limited to.
void TDGameSetting::FillWeapons() {
    if (!Weapon) return;
    std::vector<Entry> entries;
    for (const int nameTextID : specialModeWeaponClassDisplayName) entries.push_back({.TextID = nameTextID});
    Weapon->SetLine(entries);
    Weapon->ChangeIndex(GetSpecialModeWeaponIdx());
}

// Shows the icon of the only class of weapons that special warfare allows in this room.
void TDGameSetting::ShowWeaponIcon() {
    if (!SPIconSprite) return;
    const int weaponIndex = GetSpecialModeWeaponIdx();
    const bool hasIcon = weaponIndex >= 0 && weaponIndex < std::ssize(SPIconList);
    SPIconSprite->name = hasIcon ? SPIconList[weaponIndex] : "";
}

void TDGameSetting::OnWeaponChange(int index) {
    GameRoom::ChangeRoomInfo(index, RoomSettingCategory::CustomWeapon);
    ShowWeaponIcon();
}

// The master has chosen in the list `PlayRule` whether special warfare is played as a death match or as a
// team death match.
void TDGameSetting::OnPlayRuleChange(int index) {
    const int mode = PlayRule->Values[index].key;
    GameRoom::ChangeRoomInfo(mode, RoomSettingCategory::SpecialWarfereMode);
}

// Turns the room into special warfare with this class of weapons. The server isn't told.
void TDGameSetting::SetSpecialWeapon(eWeaponClass weapon) {
    Room().Rules().SetSpecialWarfare(true);
    Room().Rules().SetWeaponClass(weapon);
}

// ---- bomb match ----

// Connects the lists for time and rounds, and the two toggles for a change of sides, with the room's rules.
void TMGameSetting::OnCreated() {
    BindTimeDropDown(GameTimeDropDown);
    BindGoalDropDown(GoalRoundDropDown);
    if (!OnToggle || !OffToggle) return;
    OnToggle->onChange.Add({this, [this] { OnToggleChange(true); }});
    OffToggle->onChange.Add({this, [this] { OnToggleChange(false); }});
}

// Sets whether the teams of a bomb match change sides. A press switches one toggle on and the other off, so
// this function is called for both. Only the toggle that was switched on changes the rule.
void TMGameSetting::OnToggleChange(bool changesSides) {
    constexpr int kChangeSides = 0, kKeepSides = 1;
    const auto& toggle = changesSides ? OnToggle : OffToggle;
    const bool isNewChoice = toggle->isOn && Room().Rules().ChangesSides() != changesSides;
    if (isNewChoice)
        GameRoom::ChangeRoomInfo(changesSides ? kChangeSides : kKeepSides, RoomSettingCategory::ChangeRule);
}

void TMGameSetting::SetInterect(bool usable) {
    SetInteractable({GameTimeDropDown, GoalRoundDropDown}, usable);
    for (const auto& toggle : {OnToggle, OffToggle})
        if (toggle) toggle->SetEnabled(usable);
}

// Shows the room's rules in the panel.
void TMGameSetting::SetValue() {
    if (!CurrentModeInfo()) return;
    FillTimeDropDown(GameTimeDropDown);
    FillGoalDropDown(GoalRoundDropDown, Goal::Rounds);
    const bool changesSides = Room().Rules().ChangesSides();
    ShowToggle(OnToggle, changesSides);
    ShowToggle(OffToggle, !changesSides);
}

// Sets a toggle and its mark. The mark is set directly, because a disabled toggle doesn't update it.
void TMGameSetting::ShowToggle(const Ref<Toggle>& toggle, bool on) {
    if (!toggle) return;
    toggle->isOn = on;
    if (toggle->onMark) toggle->onMark->SetActive(on);
}

// ---- elimination ----

void EliminateGameSetting::OnCreated() {
    BindTimeDropDown(GameTimeDropDown);
    BindGoalDropDown(GoalRoundDropDown);
}

void EliminateGameSetting::SetInterect(bool usable) {
    SetInteractable({GameTimeDropDown, GoalRoundDropDown}, usable);
}

// Shows the room's rules in the panel.
void EliminateGameSetting::SetValue() {
    if (!CurrentModeInfo()) return;
    FillTimeDropDown(GameTimeDropDown);
    FillGoalDropDown(GoalRoundDropDown, Goal::Rounds);
}

// ---- raid ----

void AIRaidGameSetting::OnCreated() {
    const auto onChange = [](int index) { GameRoom::ChangeRoomInfo(index, RoomSettingCategory::Difficult); };
    if (DifficultDropDown) DifficultDropDown->OnValueChange.Add({this, onChange});
}

std::vector<std::string> AIRaidGameSetting::DifficultyNames() {
    return {UILabelEx::GetString(kEasy), UILabelEx::GetString(kNormal), UILabelEx::GetString(kHard)};
}

// Fills the list of difficulties, and selects the room's difficulty.
void AIRaidGameSetting::SetValue() {
    if (!DifficultDropDown) return;
    std::vector<Entry> entries;
    for (const std::string& name : DifficultyNames()) entries.push_back({.text = name});
    const int difficulty = Room().Rules().Difficulty();
    DifficultDropDown->SetLine(std::move(entries));
    DifficultDropDown->ChangeIndex(difficulty);
}

// ---- mode and map ----

void GameRoomSetting::OnCreated() {
    MapSelectDropDown->OnValueChange.Add({this, &GameRoomSetting::OnMapDropDownChange});
    GameModeDropDown->OnValueChange.Add({this, &GameRoomSetting::OnModeDropDownChange});
}

// Shows the room's mode, map and rules. Only the master can change them.
void GameRoomSetting::Show() {
    _isRoomMaster = GameRoom::IsMaster();
    SetupModeDropDown();
    ShowRulesPanel();
    SetupMapDropDown();
    SetDropDownsInteract(_isRoomMaster);
    if (_currentSetting) _currentSetting->SetValue();
    SetValue();
}

// Sets whether the player can change the mode, the map and the rules.
void GameRoomSetting::SetDropDownsInteract(bool usable) {
    GameModeDropDown->SetInteractable(usable);
    MapSelectDropDown->SetInteractable(usable);
    if (_currentSetting) _currentSetting->SetInterect(usable);
}

void GameRoomSetting::OnGameStart() {
    SetDropDownsInteract(false);
    if (_currentSetting) _currentSetting->OnStartGame();
}

// The countdown was cancelled: the master can change the rules again.
void GameRoomSetting::OnGameCancle() { SetDropDownsInteract(_isRoomMaster); }

namespace {

// Whether the player can choose this mode in his room. Bots know only one mode.
bool IsModeOffered(int mode) {
    if (GameRoom::IsTrainingRoom()) return mode == ModeIndex_BotMode_TD;
    return mode == ModeIndex_SpecialWarfare || std::ranges::count(kRoomModes, mode) > 0;
}

}  // namespace

// Fills the list of modes.
void GameRoomSetting::SetupModeDropDown() {
    std::vector<Entry> entries;
    if (const auto* modeTable = GameData::getModeInfoTable())
        for (const ModeInfo& mode : modeTable->Infos.Info)
            if (mode.UseMode && IsModeOffered(mode.ModeType))
                entries.push_back({.TextID = mode.NameStringID, .key = mode.ModeType});
    GameModeDropDown->SetLine(std::move(entries));
}

// Fills the list of maps with those on which the room's mode can be played.
void GameRoomSetting::SetupMapDropDown() {
    const ModeInfo* mode = FindUsableMode(GameRoom::Mode());
    const auto* mapTable = GameData::getMapInfoTable();
    std::vector<Entry> entries;
    if (mode && mapTable)
        for (const int mapID : DataUtil::SplitValueBy(mode->MapList))
            if (const auto* map = mapTable->GetItem(mapID); map && map->Use)
                entries.push_back({.TextID = map->NameStringID, .TexturePath = map->ThumbNail, .key = mapID});
    MapSelectDropDown->SetLine(std::move(entries));
}

namespace {

// Which panel has the rules of this mode.
GameSettingBase::SettingType PanelTypeFor(int mode) {
    switch (mode) {
        case ModeIndex_BombMatch:
            return GameSettingBase::TMSetting;
        case ModeIndex_Eliminate:
            return GameSettingBase::EliminateGameSetting;
        case ModeIndex_AIRaid:
            return GameSettingBase::AIRaidSetting;
        default:
            return GameSettingBase::NoramalSetting;
    }
}

}  // namespace

// Each kind of mode has its own panel with rules. Shows the one for the room's mode, and hides the others.
void GameRoomSetting::ShowRulesPanel() {
    const auto neededType = PanelTypeFor(GameRoom::Mode());
    Ref<GameSettingBase> shownPanel;
    for (const auto& panel : BaseList) {
        panel->Init();
        const bool suitsMode = panel->ModeType == neededType;
        if (suitsMode) shownPanel = panel;
        suitsMode ? panel->Show() : panel->Hide();
    }
    _currentSetting = shownPanel;
}

// Shows the room's mode and map in the headers of their lists. The headers stay as they are if the tables
// don't contain the mode or the map, or have switched them off.
void GameRoomSetting::SetValue() {
    const auto* mapTable = GameData::getMapInfoTable();
    const auto* map = mapTable ? mapTable->GetItem(Room().MapID()) : nullptr;
    const ModeInfo* mode = FindUsableMode(GameRoom::Mode());
    if (!mode || !map || !map->Use) return;
    const bool isSpecialWarfare = GameRoom::IsSpecialWarfare();
    const int modeName = isSpecialWarfare ? kSpecialWarfare : mode->NameStringID;
    ShowInHeader(*GameModeDropDown, modeName);
    const auto& mapHeader = MapSelectDropDown->CurrentHold;
    mapHeader->SetValue("", map->NameStringID, map->ThumbNail);
    ExplainSpecialWarfare();
}

// Explains the rule of special warfare in a message, once after each change to that mode.
void GameRoomSetting::ExplainSpecialWarfare() {
    constexpr float kMessageSeconds = 1;
    const bool isSpecialWarfare = GameRoom::IsSpecialWarfare(), isExplained = isShowMessageDone;
    if (isSpecialWarfare && !isExplained) MessageManager::AddMessage(kSpecialWarfareRule, kMessageSeconds);
    // Another mode resets this, so that the next change to special warfare is explained again.
    isShowMessageDone = isSpecialWarfare;
}

void GameRoomSetting::OnMapDropDownChange(int index) {
    const int mapID = MapSelectDropDown->Values[index].key;
    GameRoom::ChangeRoomInfo(mapID, RoomSettingCategory::Map);
}

// Changes the room's mode. If the room has too many users for a raid, a message tells so, and the list shows
// the old mode again.
void GameRoomSetting::OnModeDropDownChange(int index) {
    constexpr std::size_t kMaxRaidPlayers = 4;
    const int mode = GameModeDropDown->Values[index].key;
    const bool hasTooManyPlayers =
        mode == ModeIndex_AIRaid && GameRoom::UsersByKey().Count() > kMaxRaidPlayers;
    if (!hasTooManyPlayers) return GameRoom::ChangeRoomInfo(mode, RoomSettingCategory::Mode);
    if (const auto dialogs = DialogPopup::Instance())
        dialogs->OpenPopup(DialogPopup::Alert, UILabelEx::GetString(text_id::kNotice),
                           UILabelEx::GetString(kTooManyForRaid));
    SetValue();
}
