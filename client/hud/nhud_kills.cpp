#include "client/hud/nhud_kills.h"

#include <algorithm>
#include <array>

#include "client/core/define.h"
#include "client/data/tables/game_data.h"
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

// ---- the player's own ----

namespace {

struct MarkLook {
    const char *sprite, *voice;
};
constexpr std::array<MarkLook, 10> kMarks{{{"", ""},
                                           {"Nice_Kill", ""},
                                           {"Double_Kill", "sound_ann_kil_me_kill_02_01"},
                                           {"Triple_Kill", "sound_ann_kil_me_kill_03_01"},
                                           {"High_Kill", "sound_ann_kil_me_kill_04_01"},
                                           {"Big_Kill", "sound_ann_kil_me_kill_05_01"},
                                           {"Wonderful", "sound_ann_kil_me_kill_09_01"},
                                           {"Unbelievable", "sound_ann_kil_me_kill_11_01"},
                                           {"First_Kill", "sound_sol_rad_res_allm_god_01"},
                                           {"Head_Shot", "sound_Ann_Kil_Me_Hea_01"}}};

// Each team has a first kill of its own. Where everybody fights alone there is one for all.
bool SharesFirstKill(const Game3rdPlayer& killer) {
    return hud::DeathmatchMode() || killer.team == hud::MyTeam();
}

}  // namespace

void NHUDKillMarkShower::OnInit() {
    SetActive(KillMarkWidget, false);
    _marks.clear();
    _hadFirstKill = false;
}

// Who comes late hears of no first kill if his team has one.
void NHUDKillMarkShower::OnLateJoin() {
    const GameMode& mode = *hud::Mode();
    _hadFirstKill = (hud::MyTeam() == 0 ? mode.RedTeamScore : mode.BlueTeamScore) > 0 ||
                    std::ranges::any_of(mode.Get3rdPlayerDictionary(), [](const auto& entry) {
                        const auto& player = entry.second;
                        return player && SharesFirstKill(*player) && player->replicationData._kill > 0;
                    });
}

void NHUDKillMarkShower::AddPacketListner() {
    AddListner("SYNC_DIE", hud::MakePushHandler<SYNC_DIE>(this, [this](const SYNC_DIE& push) {
                   OnKill(push.charIndex, push.killerIndex, push.killWeaponIndex, push.hitNode);
               }));
}

void NHUDKillMarkShower::OnKill(int _dieIndex, int _killIndex, int KillerWeaponIndex, int hitNode) {
    const auto victim = hud::Player(_dieIndex), killer = hud::Player(_killIndex);
    if (KillerWeaponIndex == ItemManager::GetFixedItemID(eFixedItem::C4) || !victim || !killer) return;
    const bool isFeat = !hud::Mode()->IsSameTeam(*killer, *victim);  // a mate's death is none, nor one's own
    if (!hud::IsLocalPlayer(_killIndex) && !_hadFirstKill && isFeat) {
        ++killer->killCombo;
        if (SharesFirstKill(*killer)) ShowFirstKill(*killer, victim->strUserName);
    }
    if (hud::IsLocalPlayer(_dieIndex)) {
        victim->killCombo = 0;
        return;
    }
    if (!hud::IsLocalPlayer(_killIndex) || !isFeat) return;
    const int count = std::min(++killer->killCombo, static_cast<int>(KillMark_kill_7));
    const bool isHead = hitNode == static_cast<int>(eHitBoxType::Head);
    ClearOwnMarks();
    Add(count);
    if (isHead) Add(HeadShot);
    if (const auto row = NHUDManager::Find<NHUDKillMarkSaver>())
        row->AddKillMark(isHead ? "icon_aim" : "icon_skull");
    if (!_hadFirstKill) ShowFirstKill(*killer, victim->strUserName);
    if (!_showMarker.IsRunning()) _showMarker = RunCoroutine(ShowKillMark());
}

// The newest shows first, but none cuts off the one on the screen.
void NHUDKillMarkShower::Add(int type, float wait, std::string text) {
    const bool isOneShown = _showMarker.IsRunning() && !_marks.empty();
    _marks.insert(_marks.begin() + (isOneShown ? 1 : 0), Mark{type, wait, std::move(text)});
}

void NHUDKillMarkShower::ShowFirstKill(const Game3rdPlayer& killer, const std::string& victim) {
    constexpr int kBlue = 589, kRed = 590, kOfTeam = 1316, kOfAll = 110671;
    _hadFirstKill = true;
    const std::string team = UILabelEx::GetString(killer.team == 0 ? kRed : kBlue);
    const int text = hud::IsMode(ModeIndex_DeathMatch) ? kOfAll : kOfTeam;
    Add(KillMark_FirstKill, 3, Format(UILabelEx::GetString(text), team, killer.strUserName, victim));
    if (!_showMarker.IsRunning()) _showMarker = RunCoroutine(ShowKillMark());
}

// Those of the kills before; the first kill's is shown to its end.
void NHUDKillMarkShower::ClearOwnMarks() {
    if (!_showMarker.IsRunning()) return;
    if (_voice && _voice->_audioSource) _voice->_audioSource->Stop();
    _voice = nullptr;
    std::erase_if(_marks, [](const Mark& mark) { return mark.type != KillMark_FirstKill; });
    if (!_marks.empty()) return;
    _showMarker.Stop();
    SetActive(KillMarkWidget, false);
}

Coroutine NHUDKillMarkShower::ShowKillMark() {
    const auto size = KillMarkWidget ? KillMarkWidget->Owner().Get<ScaleTween>() : nullptr;
    const auto fade = KillMarkWidget ? KillMarkWidget->Owner().Get<AlphaTween>() : nullptr;
    while (!_marks.empty()) {
        const Mark mark = _marks.front();
        SetActive(KillMarkText, false);
        if (KillMarkWidget) KillMarkWidget->alpha = 1;
        const auto& [sprite, voice] = kMarks[static_cast<std::size_t>(mark.type)];
        if (KillMarkImage) KillMarkImage->name = sprite;
        SetActive(KillMarkWidget, true);
        if (size) size->Restart();
        if (*voice) _voice = Define::SoundMgr().PlaySound(voice, Ref<SceneObject>(), false);
        co_await Seconds(size ? size->duration : 0);
        SetText(KillMarkText, mark.text);
        SetActive(KillMarkText, true);
        co_await Seconds(mark.wait > 0 ? mark.wait : 0.6f);
        if (fade) fade->Restart();
        co_await Seconds(fade ? fade->duration : 0);
        SetActive(KillMarkWidget, false);
        if (!_marks.empty()) _marks.pop_front();
    }
}

void NHUDKillMarkSaver::OnInit() { SetActive(OriginMarker, false); }

void NHUDKillMarkSaver::AddKillMark(const std::string& sprite) {
    if (!OriginMarker || !MarkshowerRoot) return;
    if (MarkList.size() < MaxShow) {
        MarkList.push_back(Copy(&OriginMarker->Owner(), &MarkshowerRoot->Owner())->Get<Sprite>());
        return ShowMark(MarkList.back(), sprite);
    }
    waitList.push_back(sprite);
    if (!markMoveCo.IsRunning()) markMoveCo = RunCoroutine(MarkMover());
}

void NHUDKillMarkSaver::ShowMark(const Mark& mark, const std::string& sprite) {
    mark->name = sprite;
    mark->Owner().SetActive(true);
    if (const auto grows = mark->Owner().Get<ScaleTween>()) grows->Restart();
}

// The oldest leaves the full row and comes back as the newest.
Coroutine NHUDKillMarkSaver::MarkMover() {
    while (!waitList.empty()) {
        const Mark mark = MarkList.front();
        MarkList.pop_front();
        MarkList.push_back(mark);
        mark->Owner().SetActive(false);
        co_await Seconds(0.2);
        mark->Owner().SetSiblingIndex(MarkshowerRoot->Owner().ChildCount());
        ShowMark(mark, waitList.front());
        waitList.pop_front();
        co_await Seconds(0.6);
    }
}

// ---- everybody's ----

void NHUDKillMessageSlot::SetInfomation(const Game3rdPlayer* killer, const Game3rdPlayer& killed,
                                        int weaponIndex) {
    constexpr int kNone = 0, kBombsRow = 110000004;  // none: he has fallen out of the map
    const bool isNobodys = weaponIndex == kNone || weaponIndex == kBombsRow ||
                           weaponIndex == ItemManager::GetFixedItemID(eFixedItem::C4);
    SetText(KillerNameText, killer && !isNobodys ? killer->strUserName : "");
    SetText(KilledNameText, killed.strUserName);
    const auto colour = [](const Game3rdPlayer& player) {
        if (hud::IsMode(ModeIndex_DeathMatch)) return hud::kWhite;
        const BombGameMode* bomb = BombGameMode::Current();  // there the attackers are red
        return player.team == (bomb ? bomb->currentAttackTeam : 0) ? hud::kRed : hud::kBlue;
    };
    if (killer) hud::SetColour(KillerNameText, colour(*killer));
    hud::SetColour(KilledNameText, colour(killed));

    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponIndex);
    if (weapon || weaponIndex == kNone) hud::ShowPicture(GunImage, weapon ? weapon->szKillLogIcon : "");
    const auto* item = QivData::GameData::ItemOf(weaponIndex);
    if (!_textureAlphaTween) return;
    if (item && item->IsPremium == 1)
        _textureAlphaTween->Restart();
    else
        _textureAlphaTween->Stop(), _textureAlphaTween->SetValue(1);
}

void NHUDKillMessage::OnInit() {
    constexpr Colour kDark{0.25f, 0.42f, 0.45f, 0.9f};
    SetActive(OriginSlot, false);
    if (OriginSlot && hud::IsMode(ModeIndex_DeathMatch))
        hud::SetColour(OriginSlot->Plate, kDark);  // white names
}

void NHUDKillMessage::AddPacketListner() {
    AddListner("SYNC_DIE", hud::MakePushHandler<SYNC_DIE>(this, [this](const SYNC_DIE& push) {
                   OnMsgSCDie(push.charIndex, push.killWeaponIndex, push.killerIndex);
               }));
}

void NHUDKillMessage::OnMsgSCDie(int killedIdx, int WeaponIndex, int killerIdx) {
    const auto killed = hud::Player(killedIdx), killer = hud::Player(killerIdx);
    if (!killed || !OriginSlot || !KillMessageRoot || hud::IsMode(ModeIndex_AIRaid)) return;
    if (OffSlots.empty())
        OffSlots.push_back(Copy(&OriginSlot->Owner(), &KillMessageRoot->Owner())->Get<NHUDKillMessageSlot>());
    const Line line = OffSlots.back();
    OffSlots.pop_back();
    line->Owner().SetSiblingIndex(KillMessageRoot->Owner().ChildCount());  // below the others
    line->Owner().SetActive(true);
    if (line->AlphaTween) line->AlphaTween->Stop(), line->AlphaTween->SetValue(1);
    line->SetInfomation(killer.Get(), *killed, WeaponIndex);
    ShowList.push_back(line);
    if (!HiderCoroutine.IsRunning()) HiderCoroutine = RunCoroutine(HideCheck());
}

// The oldest goes after a second, or at once when there are too many.
Coroutine NHUDKillMessage::HideCheck() {
    while (!ShowList.empty()) {
        const Line line = ShowList.front();
        for (int i = 0; i < 10 && ShowList.size() <= MaxShow; ++i) co_await Seconds(0.1);
        if (line->AlphaTween) line->AlphaTween->Restart();
        co_await Seconds(line->AlphaTween ? line->AlphaTween->duration : 0);
        line->Owner().SetActive(false);
        ShowList.pop_front();
        OffSlots.push_back(line);
    }
}
