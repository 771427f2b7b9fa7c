#include "client/hud/nhud_kills.h"

#include <algorithm>
#include <array>

#include "client/core/define.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/items/model/item_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/net/protocol/action_protocol.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/grid.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tweens.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::SetActive, hud::SetText;

FIELDS(NHUDKillMarkShower, NHUDBase, KillMarkImage, KillMarkText, KillMarkWidget)
FIELDS(NHUDKillMarkSaver, NHUDBase, MarkshowerRoot, OriginMarker)
FIELDS(NHUDKillMessageSlot, void, KilledNameText, KillerNameText, GunImage, Plate, AlphaTween,
       _textureAlphaTween)
FIELDS(NHUDKillMessage, NHUDBase, KillMessageRoot, OriginSlot)
REGISTER_COMPONENT(NHUDKillMarkShower)
REGISTER_COMPONENT(NHUDKillMarkSaver)
REGISTER_COMPONENT(NHUDKillMessageSlot)
REGISTER_COMPONENT(NHUDKillMessage)

// ---- medals for the player's own kills ----

namespace {

constexpr int kFirstKillOfTeam = 1316;     // "First kill for {0}: {1} killed {2}"
constexpr int kFirstKillOfMatch = 110671;  // "First kill: {1} killed {2}"

struct MedalAppearance {
    const char *sprite, *voice;
};
// The index is NHUDKillMarkShower::eKillMarkType.
constexpr std::array<MedalAppearance, 10> kMedalAppearances{{{"", ""},
                                                             {"Nice_Kill", ""},
                                                             {"Double_Kill", "sound_ann_kil_me_kill_02_01"},
                                                             {"Triple_Kill", "sound_ann_kil_me_kill_03_01"},
                                                             {"High_Kill", "sound_ann_kil_me_kill_04_01"},
                                                             {"Big_Kill", "sound_ann_kil_me_kill_05_01"},
                                                             {"Wonderful", "sound_ann_kil_me_kill_09_01"},
                                                             {"Unbelievable", "sound_ann_kil_me_kill_11_01"},
                                                             {"First_Kill", "sound_sol_rad_res_allm_god_01"},
                                                             {"Head_Shot", "sound_Ann_Kil_Me_Hea_01"}}};

// Answers whether a first kill by this player means that the local player can't make it any more. In a
// deathmatch, all players compete for one first kill. In other modes, each team has its own.
bool CompetesWithLocalPlayerForFirstKill(const Game3rdPlayer& player) {
    return hud::IsDeathmatch() || player.team == hud::MyTeam();
}

}  // namespace

void NHUDKillMarkShower::OnInit() {
    SetActive(KillMarkWidget, false);
    _medals.clear();
    _hadFirstKill = false;
}

// A player who joins late gets no announcement of a first kill if one has happened before.
void NHUDKillMarkShower::OnLateJoin() {
    const GameMode& mode = *hud::Mode();
    const int teamScore = hud::MyTeam() == hud::kRedTeam ? mode.RedTeamScore : mode.BlueTeamScore;
    const auto hasKilled = [](const auto& entry) {
        const auto& player = entry.second;
        return player && CompetesWithLocalPlayerForFirstKill(*player) && player->replicationData._kill > 0;
    };
    _hadFirstKill = teamScore > 0 || std::ranges::any_of(hud::Players(), hasKilled);
}

void NHUDKillMarkShower::AddPacketListner() {
    Subscribe<SYNC_DIE>("SYNC_DIE", [this](const auto& push) {
        OnKill(push.charIndex, push.killerIndex, push.killWeaponIndex, push.hitNode);
    });
}

// Counts the local player's killing streak and shows medals for it. Announces the first kill of the match or,
// in team modes, of the player's team.
void NHUDKillMarkShower::OnKill(int victimIndex, int killerIndex, int weaponItemID, int hitBoxType) {
    const auto victim = hud::FindPlayer(victimIndex), killer = hud::FindPlayer(killerIndex);
    const bool isByBomb = weaponItemID == ItemManager::GetFixedItemID(eFixedItem::C4);
    if (isByBomb || !victim || !killer) return;  // the bomb neither counts for a streak nor ends one
    if (hud::IsLocalPlayer(victimIndex)) victim->killStreak = 0;
    if (hud::Mode()->IsSameTeam(*killer, *victim)) return;
    const bool isOwnKill = hud::IsLocalPlayer(killerIndex);
    if (isOwnKill) {
        ++killer->killStreak;
        AddOwnMedals(killer->killStreak, /*isHeadShot=*/hitBoxType == static_cast<int>(eHitBoxType::Head));
    }
    if (isOwnKill || CompetesWithLocalPlayerForFirstKill(*killer))
        AnnounceIfFirstKill(*killer, victim->strUserName);
    if (isOwnKill) StartShowingMedals();
}

// Adds the medals and the icon for a kill by the local player. The medals replace those of earlier kills.
void NHUDKillMarkShower::AddOwnMedals(int killStreak, bool isHeadShot) {
    ClearOwnMedals();
    Add({.type = std::min(killStreak, static_cast<int>(KillMark_kill_7))});
    if (isHeadShot) Add({.type = HeadShot});
    if (const auto killIcons = NHUDManager::Find<NHUDKillMarkSaver>())
        killIcons->AddKillMark(isHeadShot ? "icon_aim" : "icon_skull");
}

// Adds a medal in front of those that wait, because the newest shows first. The medal that is on the screen
// now stays in front, so that it isn't cut short.
void NHUDKillMarkShower::Add(const Medal& medal) {
    const bool isMedalOnScreen = _showMarker.IsRunning() && !_medals.empty();
    _medals.insert(_medals.begin() + (isMedalOnScreen ? 1 : 0), medal);
}

void NHUDKillMarkShower::StartShowingMedals() {
    if (!_showMarker.IsRunning()) _showMarker = RunCoroutine(ShowKillMark());
}

// Announces a kill with the names of both players if it is the first of the match or, in team modes, of the
// team.
void NHUDKillMarkShower::AnnounceIfFirstKill(const Game3rdPlayer& killer, const std::string& victimName) {
    if (_hadFirstKill) return;
    _hadFirstKill = true;
    const std::string team =
        UILabelEx::GetString(killer.team == hud::kRedTeam ? text_id::kTeamRed : text_id::kTeamBlue);
    const int text = hud::IsMode(ModeIndex_DeathMatch) ? kFirstKillOfMatch : kFirstKillOfTeam;
    Add({.type = KillMark_FirstKill,
         .seconds = 3,
         .text = Format(UILabelEx::GetString(text), team, killer.strUserName, victimName)});
    StartShowingMedals();
}

// Removes the medals of the player's earlier kills, so that the new kill shows at once. The announcement of
// the first kill stays.
void NHUDKillMarkShower::ClearOwnMedals() {
    if (!_showMarker.IsRunning()) return;
    if (_voice && _voice->_audioSource) _voice->_audioSource->Stop();
    _voice = nullptr;
    std::erase_if(_medals, [](const Medal& medal) { return medal.type != KillMark_FirstKill; });
    if (!_medals.empty()) return;
    _showMarker.Stop();
    SetActive(KillMarkWidget, false);
}

void NHUDKillMarkShower::ShowMedalPicture(const Medal& medal) {
    SetActive(KillMarkText, false);  // appears when the picture has grown to its full size
    if (KillMarkWidget) KillMarkWidget->alpha = 1;
    hud::SetSpriteImage(KillMarkImage, kMedalAppearances[static_cast<std::size_t>(medal.type)].sprite);
    SetActive(KillMarkWidget, true);
}

void NHUDKillMarkShower::ShowMedalText(const std::string& text) {
    SetText(KillMarkText, text);
    SetActive(KillMarkText, true);
}

void NHUDKillMarkShower::PlayVoice(const Medal& medal) {
    const std::string voice = kMedalAppearances[static_cast<std::size_t>(medal.type)].voice;
    if (!voice.empty()) _voice = Define::SoundMgr().PlaySound(voice, Ref<SceneObject>(), false);
}

// Shows the waiting medals one after the other: each grows, then its text shows, then it fades out. While a
// medal is on the screen, it stays at the front of the queue, so that new medals are added behind it.
Coroutine NHUDKillMarkShower::ShowWaitingMedals() {
    const auto growTween = KillMarkWidget ? KillMarkWidget->Owner().Get<ScaleTween>() : nullptr;
    const auto fadeTween = KillMarkWidget ? KillMarkWidget->Owner().Get<AlphaTween>() : nullptr;
    while (!_medals.empty()) {
        const Medal medal = _medals.front();
        ShowMedalPicture(medal);
        const float growSeconds = hud::PlayTween(growTween);
        PlayVoice(medal);
        co_await Seconds(growSeconds);
        ShowMedalText(medal.text);
        co_await Seconds(medal.seconds);
        const float fadeSeconds = hud::PlayTween(fadeTween);
        co_await Seconds(fadeSeconds);
        SetActive(KillMarkWidget, false);
        if (!_medals.empty()) _medals.pop_front();  // empty if a new match has begun
    }
}

// ---- icons of the player's kills ----

void NHUDKillMarkSaver::OnInit() { SetActive(OriginMarker, false); }

// Adds an icon for a kill. If the row is full, the new icon waits until the oldest one has made room.
void NHUDKillMarkSaver::AddKillMark(const std::string& sprite) {
    if (!OriginMarker || !MarkshowerRoot) return;
    const bool isRowFull = MarkList.size() >= MaxShow;
    if (isRowFull) return ShowLater(sprite);
    MarkList.push_back(Copy(&OriginMarker->Owner(), &MarkshowerRoot->Owner())->Get<Sprite>());
    ShowMark(MarkList.back(), sprite);
}

void NHUDKillMarkSaver::ShowLater(const std::string& sprite) {
    waitList.push_back(sprite);
    if (!markMoveCo.IsRunning()) markMoveCo = RunCoroutine(MarkMover());
}

void NHUDKillMarkSaver::ShowMark(const Icon& icon, const std::string& sprite) {
    hud::SetSpriteImage(icon, sprite);
    icon->Owner().SetActive(true);
    if (const auto growTween = icon->Owner().Get<ScaleTween>()) growTween->Restart();
}

// Hides the icon of the oldest kill, moves it to the end of the list for the newest kill, and returns it.
NHUDKillMarkSaver::Icon NHUDKillMarkSaver::RecycleOldestIcon() {
    const Icon oldestIcon = MarkList.front();
    MarkList.pop_front();
    MarkList.push_back(oldestIcon);
    oldestIcon->Owner().SetActive(false);
    return oldestIcon;
}

void NHUDKillMarkSaver::MoveToEndOfRow(const Icon& icon) {
    icon->Owner().SetSiblingIndex(MarkshowerRoot->Owner().ChildCount());
}

// Shows the waiting kills in a row of icons that is full: the oldest icon disappears, moves to the end of the
// row, and shows the new kill there.
Coroutine NHUDKillMarkSaver::ShowWaitingKills() {
    constexpr double kHiddenSeconds = 0.2, kSecondsToNextKill = 0.6;
    while (!waitList.empty()) {
        const Icon icon = RecycleOldestIcon();
        co_await Seconds(kHiddenSeconds);
        MoveToEndOfRow(icon);
        ShowMark(icon, waitList.front());
        waitList.pop_front();
        co_await Seconds(kSecondsToNextKill);
    }
}

// ---- the kill feed: who has killed whom ----

namespace {

// For some deaths, the server sends one of these values instead of a weapon's item id.
constexpr int kFallOutOfMap = 0, kBombExplosion = 110000004;

// In a deathmatch, all names are white. In bomb matches, the attackers' names are red and the defenders'
// blue; in other modes, each name has the colour of its team.
const Colour& KillFeedColour(const Game3rdPlayer& player) {
    if (hud::IsMode(ModeIndex_DeathMatch)) return hud::kWhite;
    const BombGameMode* bombMode = BombGameMode::Current();
    const int redTeam = bombMode ? bombMode->currentAttackTeam : hud::kRedTeam;
    return player.team == redTeam ? hud::kRed : hud::kBlue;
}

bool IsPremiumItem(int itemID) {
    const auto* item = QivData::GameData::FindItem(itemID);
    return item && item->IsPremium == 1;
}

}  // namespace

// Shows killer, weapon and victim in this line of the kill feed. The pictures of premium weapons blink.
void NHUDKillMessageSlot::ShowKill(const Game3rdPlayer* killer, const Game3rdPlayer& victim,
                                   int causeOfDeath) {
    const bool isFall = causeOfDeath == kFallOutOfMap;
    const bool isBomb =
        causeOfDeath == kBombExplosion || causeOfDeath == ItemManager::GetFixedItemID(eFixedItem::C4);
    const bool isAccident = isFall || isBomb;
    ShowNames(killer, victim, isAccident);
    ShowWeapon(causeOfDeath);
    SetPictureBlinking(IsPremiumItem(causeOfDeath));
}

// Shows the weapon's picture, or no picture after a fall.
void NHUDKillMessageSlot::ShowWeapon(int causeOfDeath) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(causeOfDeath);
    if (weapon)
        hud::ShowPicture(GunImage, weapon->szKillLogIcon);
    else if (causeOfDeath == kFallOutOfMap)
        hud::ShowPicture(GunImage, "");
}

// An accident, such as a fall, has no killer to name.
void NHUDKillMessageSlot::ShowNames(const Game3rdPlayer* killer, const Game3rdPlayer& victim,
                                    bool isAccident) {
    SetText(KillerNameText, killer && !isAccident ? killer->strUserName : "");
    SetText(KilledNameText, victim.strUserName);
    if (killer) hud::SetColour(KillerNameText, KillFeedColour(*killer));
    hud::SetColour(KilledNameText, KillFeedColour(victim));
}

void NHUDKillMessageSlot::SetPictureBlinking(bool isBlinking) {
    if (!_textureAlphaTween) return;
    if (isBlinking) {
        _textureAlphaTween->Restart();
    } else {
        _textureAlphaTween->Stop();
        _textureAlphaTween->SetValue(1);
    }
}

void NHUDKillMessage::OnInit() {
    constexpr Colour kDarkPlate{0.25f, 0.42f, 0.45f, 0.9f};
    SetActive(OriginSlot, false);
    // White names need a dark plate. In a deathmatch, all names are white.
    if (OriginSlot && hud::IsMode(ModeIndex_DeathMatch)) hud::SetColour(OriginSlot->Plate, kDarkPlate);
}

void NHUDKillMessage::AddPacketListner() {
    Subscribe<SYNC_DIE>("SYNC_DIE", [this](const auto& push) {
        OnMsgSCDie(push.charIndex, push.killWeaponIndex, push.killerIndex);
    });
}

// A player has died. Raids, in which all players fight monsters together, have no kill feed.
void NHUDKillMessage::OnMsgSCDie(int victimIndex, int weaponItemID, int killerIndex) {
    const auto victim = hud::FindPlayer(victimIndex), killer = hud::FindPlayer(killerIndex);
    if (!victim || !OriginSlot || !KillMessageRoot || hud::IsMode(ModeIndex_AIRaid)) return;
    AddKill(killer.Get(), *victim, weaponItemID);
}

// Returns a line that has disappeared, to use it again. Creates a new line only if all are on the screen.
NHUDKillMessage::Line NHUDKillMessage::TakeHiddenLine() {
    if (OffSlots.empty())
        OffSlots.push_back(Copy(&OriginSlot->Owner(), &KillMessageRoot->Owner())->Get<NHUDKillMessageSlot>());
    const Line line = OffSlots.back();
    OffSlots.pop_back();
    return line;
}

// Shows the line with the names and the weapon of a kill. The line may have faded out after an earlier kill,
// so it is made opaque again.
void NHUDKillMessageSlot::Appear(const Game3rdPlayer* killer, const Game3rdPlayer& victim, int causeOfDeath) {
    Owner().SetActive(true);
    if (AlphaTween) {
        AlphaTween->Stop();
        AlphaTween->SetValue(1);
    }
    SetInfomation(killer, victim, causeOfDeath);
}

// Adds a line at the bottom of the kill feed. The line disappears after a moment.
void NHUDKillMessage::AddKill(const Game3rdPlayer* killer, const Game3rdPlayer& victim, int causeOfDeath) {
    const Line line = TakeHiddenLine();
    line->Owner().SetSiblingIndex(KillMessageRoot->Owner().ChildCount());
    line->Appear(killer, victim, causeOfDeath);
    ShowList.push_back(line);
    StartHidingOldLines();
}

void NHUDKillMessage::StartHidingOldLines() {
    if (!HiderCoroutine.IsRunning()) HiderCoroutine = RunCoroutine(HideCheck());
}

// Fades out the lines of the kill feed one after the other, the oldest first.
Coroutine NHUDKillMessage::HideOldLines() {
    while (!ShowList.empty()) {
        const Line line = ShowList.front();
        co_await WaitUntilOldestLineExpires();
        co_await Seconds(hud::PlayTween(line->AlphaTween));
        line->Owner().SetActive(false);
        ShowList.pop_front();
        OffSlots.push_back(line);
    }
}

// Waits for a second, or until there are too many lines.
Coroutine NHUDKillMessage::WaitUntilOldestLineExpires() {
    constexpr double kStepSeconds = 0.1;
    constexpr int kStepsVisible = 10;
    for (int step = 0; step < kStepsVisible && ShowList.size() <= MaxShow; ++step)
        co_await Seconds(kStepSeconds);
}
