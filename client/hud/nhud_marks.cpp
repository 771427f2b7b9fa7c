// What is pinned to things and players in the world.
#include <algorithm>
#include <array>
#include <glm/geometric.hpp>

#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_object_marke_manager.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/hud/nhud_util.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/ui/sprite.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Switch, hud::Write;

// Pins icons and names on the screen to points in the world. NHUDObjectMarkeManager keeps a list
// of marks, each with an object to follow, and on every update projects the shown ones with
// hud::OnScreen, then scales and fades them by distance. NHUDPlayerHpBar lends name plates to
// arriving players and takes a plate back once its player can't be found. Its enemy plates depend
// on the aim callbacks that it registers with NHUDUtil. NHUDPlayerName writes the aimed player's
// name in a single label, which fades out while a plate already names that player.
FIELDS(NHUDObjectMark, void, _Icon, _userNameLabel)
FIELDS(NHUDObjectMarkeManager, NHUDBase, _originalObject, _originNameMark)
FIELDS(NHUDHpBarProp, void, PlayerName)
FIELDS(NHUDPlayerHpBar, NHUDBase, Origin)
FIELDS(NHUDPlayerName, NHUDBase, UserNameLabel)
REGISTER_COMPONENT(NHUDPlayerName)
REGISTER_COMPONENT(NHUDObjectMark)
REGISTER_COMPONENT(NHUDObjectMarkeManager)
REGISTER_COMPONENT(NHUDHpBarProp)
REGISTER_COMPONENT(NHUDPlayerHpBar)

// ---- things ----

namespace {

// How a mark looks. The value of ObjectMarkType is the index into kMarks, so the rows must keep
// the order of that enum.
struct MarkInfomation {
    const char* spriteName;
    Colour color;
    float above;  // the thing
};
constexpr std::array<MarkInfomation, 6> kMarks{{{"", {1, 1, 1, 0.78f}, 0},
                                                {"HUD_A", {1, 1, 1, 0.78f}, 0},
                                                {"HUD_B", {1, 1, 1, 0.78f}, 0},
                                                {"HUD_C4", {1, 1, 1, 0.78f}, 1.5f},
                                                {"HUD_C4", {1, 0.26f, 0, 0.78f}, 1.5f},
                                                {"", {1, 1, 1, 1}, 3}}};

}  // namespace

void NHUDObjectMarkeManager::OnInit() {
    Switch(_originalObject, false);
    Switch(_originNameMark, false);
    if (!_originalObject) return;
    // These four marks exist from the start and get their target later through InitTraceObject.
    // Marks for items and names are added on demand.
    for (const auto type : {ObjectMarkType::BombSiteA, ObjectMarkType::BombSiteB, ObjectMarkType::DropedC4,
                            ObjectMarkType::PlacedC4}) {
        const auto mark = Copy(&_originalObject->Owner(), UiRoot)->Get<NHUDObjectMark>();
        const MarkInfomation& look = kMarks[static_cast<std::size_t>(type)];
        mark->markType = type;
        if (mark->_Icon) mark->_Icon->name = look.spriteName, mark->_Icon->colour = look.color;
        _markList.push_back(mark);
    }
}

// Finds the first mark of this type that belongs to no player. Marks from AddUserName carry a
// character index in traceUser, so the test for -1 leaves them out.
NHUDObjectMarkeManager::Mark NHUDObjectMarkeManager::GetObjectMark(ObjectMarkType type) const {
    const auto found = std::ranges::find_if(
        _markList, [&](const Mark& mark) { return mark->markType == type && mark->traceUser == -1; });
    return found == _markList.end() ? nullptr : *found;
}

// With a null target and show set, ShowMark logs an error and leaves the mark's visibility as it
// was.
void NHUDObjectMarkeManager::InitTraceObject(ObjectMarkType type, const Ref<SceneObject>& target, bool show) {
    if (const Mark mark = GetObjectMark(type)) mark->traceObject = target;
    ShowMark(type, show);
}

void NHUDObjectMarkeManager::ShowMark(ObjectMarkType type, bool show) {
    const Mark mark = GetObjectMark(type);
    // Hiding needs only the mark, but showing also needs a target, because OnUpdate skips marks
    // without one.
    if (!mark || (show && !mark->traceObject))
        return QivLog::LogError(Format(" *** [NHUDObjectMarker.{0}ObjectMarker] Error ObjectType {1} {2}",
                                       show ? "Show" : "Hide", static_cast<int>(type),
                                       mark ? "TraceObject is Null" : "mark Is null"));
    mark->isShow = show;
    mark->Owner().SetActive(show);
}

// Returns the uid that RemoveMark expects, or -1 if there is no template to copy.
int NHUDObjectMarkeManager::AddItem(const std::string& name, const std::string& sprite,
                                    const Ref<SceneObject>& target) {
    if (!_originalObject) return -1;
    const Mark mark = Copy(&_originalObject->Owner(), UiRoot)->Get<NHUDObjectMark>();
    mark->Owner().name = name;
    mark->_uid = _uid++;
    mark->traceObject = target;
    mark->isShow = true;
    if (mark->_Icon) mark->_Icon->name = sprite, mark->_Icon->colour = kMarks[0].color;
    _markList.push_back(mark);
    return mark->_uid;
}

int NHUDObjectMarkeManager::AddTraceDropItem(const std::string& markName, const Ref<SceneObject>& target) {
    return AddItem(markName, markName, target);
}

int NHUDObjectMarkeManager::AddPVEDropItem(const QivData::ConsumableInfo::Info& item,
                                           const Ref<SceneObject>& target) {
    return AddItem(std::to_string(item.ID), "HUD_A", target);
}

void NHUDObjectMarkeManager::RemoveMark(int uid) {
    const auto found = std::ranges::find(_markList, uid, [](const Mark& mark) { return mark->_uid; });
    // A negative uid, such as the -1 from a failed AddItem, removes nothing.
    if (uid < 0 || found == _markList.end()) return;
    Destroy(&(*found)->Owner());
    _markList.erase(found);
}

void NHUDObjectMarkeManager::OnUpdate() {
    if (!hud::Me()) return;
    // Sorts a copy, farthest first, so that _markList keeps its order. The position in the copy
    // becomes the icon's depth, which gives nearer marks the higher depth. The distances are those
    // of the previous update, since Follow renews them only after the sort.
    auto marks = _markList;
    std::ranges::sort(marks, std::ranges::greater(), [](const Mark& mark) { return mark->distance; });
    for (std::size_t i = 0; i < marks.size(); ++i)
        if (marks[i]->isShow && marks[i]->traceObject) Follow(*marks[i], static_cast<int>(i));
}

void NHUDObjectMarkeManager::Follow(NHUDObjectMark& mark, int depth) const {
    constexpr float MAX_SIZE_DISTANCE = 5, kSolid = 20;
    const glm::vec3 place = mark.traceObject->Global().position +
                            glm::vec3(0, kMarks[static_cast<std::size_t>(mark.markType)].above, 0);
    using Cameras = GameCameraManager;
    mark.distance =
        glm::distance(place, Cameras::Instance().GetCameraPosition(Cameras::CameraType::GameCamera, false));
    const glm::vec3 seen = hud::OnScreen(place);
    // A negative z means that the place is behind the camera. This hides the object but leaves
    // isShow alone, so the mark returns when the camera turns back.
    mark.Owner().SetActive(seen.z >= 0);
    if (seen.z < 0) return;
    // The size is 25 / distance, kept between 1 and 5: 5 at a distance of 5 or less, 2.5 at 10,
    // and 1 from 25 onwards. The lower bound of 0.1 prevents a division by zero.
    const float size =
        std::clamp(MAX_SIZE_DISTANCE * MAX_SIZE_DISTANCE / std::max(mark.distance, 0.1f), 1.0f, 5.0f);
    mark.Owner().SetPosition({seen.x, seen.y, 0});
    mark.Owner().SetLocalScale({size, size, 1});
    if (!mark._Icon) return;
    mark._Icon->depth = depth;
    mark._Icon->alpha = std::clamp(mark.distance / kSolid, 0.25f, 1.0f);  // a large one hides nothing
}

// ---- names for who watches ----

NHUDObjectMarkeManager::Mark NHUDObjectMarkeManager::FindUserMark(int characterIndex) const {
    const auto found =
        std::ranges::find_if(_markList, [&](const Mark& mark) { return mark->traceUser == characterIndex; });
    return found == _markList.end() ? nullptr : *found;
}

// Calling this again for the same character updates the existing mark instead of adding a second
// one.
void NHUDObjectMarkeManager::AddUserName(int characterIndex) {
    const auto player = hud::Player(characterIndex);
    if (!player || !_originNameMark) return;
    Mark mark = FindUserMark(characterIndex);
    if (!mark) _markList.push_back(mark = Copy(&_originNameMark->Owner(), UiRoot)->Get<NHUDObjectMark>());
    mark->markType = ObjectMarkType::ObserverPlayerName;
    mark->traceUser = characterIndex;
    // Follows the head if there is a hit box for it, otherwise the player's own transform. Follow
    // adds the height from kMarks in both cases.
    const auto head = player->GetGvHitBox(eHitBoxType::Head);
    mark->traceObject = head ? Ref<SceneObject>(&head->Owner()) : player->GetTrans();
    hud::Paint(mark->_Icon,
               player->team == 0 ? Colour{0.341f, 0.098f, 0.117f, 1} : Colour{0.023f, 0.074f, 0.105f, 1});
    Write(mark->_userNameLabel, player->strUserName);
}

void NHUDObjectMarkeManager::SetUserNameShow(int characterIndex, bool isShow) {
    const Mark mark = FindUserMark(characterIndex);
    if (!mark) return;
    mark->isShow = isShow;
    mark->Owner().SetActive(isShow);
}

// ---- names for who plays ----

void NHUDPlayerHpBar::OnInit() {
    Switch(Origin, false);
    if (const auto aim = NHUDUtil::instance()) {
        aim->ShowAimedName = {this, &NHUDPlayerHpBar::ShowAimedEnemyName};
        aim->HideAimedName = {this, &NHUDPlayerHpBar::HideAimedEnemyName};
    }
}

// Both packets announce a player, but the second one carries the key inside its PSI member.
void NHUDPlayerHpBar::AddPacketListner() {
    AddListner("SYNC_PLAYER_IN", hud::Reads<SYNC_PLAYER_IN>(
                                     this, [this](const SYNC_PLAYER_IN& push) { OnPlayerIn(push.UKey); }));
    AddListner(
        "SYNC_INTRUSION_START_PLAYER_INFO",
        hud::Reads<SYNC_INTRUSION_START_PLAYER_INFO>(
            this, [this](const SYNC_INTRUSION_START_PLAYER_INFO& push) { OnPlayerIn(push.PSI.UKey); }));
}

void NHUDPlayerHpBar::OnPlayersIn(const std::vector<std::string>& ukeys) {
    for (const auto& ukey : ukeys) OnPlayerIn(ukey);
}

void NHUDPlayerHpBar::OnPlayerIn(const std::string& ukey) {
    GameMode* mode = hud::Mode();
    const auto player = mode ? mode->Get3rdPlayer(ukey) : nullptr;
    // Your own player, players who already have a plate and modes of the category Category_DM get
    // no plate. A player is found only through a mode, so mode can't be null in the last
    // condition.
    if (!player || !Origin || player == hud::MyRecord() || playerHpBarList.contains(player->playerIndex) ||
        QivData::MapInfoTable::RootObject::GetModeSetCategory(mode->gameModeIndex) ==
            eModeSettingCategory::Category_DM)
        return;
    // Offlist holds plates that are free for reuse. A new copy is made only when it is empty.
    if (Offlist.empty()) Offlist.push_back(Copy(&Origin->Owner(), UiRoot)->Get<NHUDHpBarProp>());
    playerHpBarList[player->playerIndex] = Offlist.back();
    Offlist.pop_back();
}

void NHUDPlayerHpBar::OnUpdate() {
    const auto mine = hud::MyRecord();
    if (!mine) return;
    const glm::vec2 half = Screen::Now().Area().Size() / 2.0f;
    constexpr float kLine = 22;
    std::array<float, 2> waiting{};  // on the left and on the right
    std::vector<NHUDHpBarProp*> placed;
    const auto place = [&](NHUDHpBarProp& plate, glm::vec2 at) {  // who stands behind another is above him
        const auto width = [](const NHUDHpBarProp& one) {
            return one.PlayerName ? one.PlayerName->Size().x : 0;
        };
        // The farthest x from the centre at which the whole plate still fits, with a margin of 8.
        // With a half width of 640 and a plate 100 wide, that is 582.
        const float most = std::max(half.x - width(plate) / 2 - 8, 0.0f);  // else its end is cut off
        at.x = std::clamp(at.x, -most, most);
        const auto hides = [&](const NHUDHpBarProp* other) {
            const glm::vec2 way = glm::abs(glm::vec2(other->Owner().Global().position) - at);
            // Rows are kLine apart, so the tolerance of 0.5 keeps a plate exactly one row higher
            // from counting as an overlap through rounding.
            return way.x < (width(plate) + width(*other)) / 2 && way.y < kLine - 0.5f;
        };
        // Moves the plate one row above whatever it overlaps, then checks again, as it may now hit
        // another plate. For example, a plate at 100 over one at 90 goes to 112. Each move goes
        // upwards, so the loop ends.
        for (auto other = std::ranges::find_if(placed, hides); other != placed.end();
             other = std::ranges::find_if(placed, hides))
            at.y = (*other)->Owner().Global().position.y + kLine;
        plate.Owner().SetPosition({at, 0});
        placed.push_back(&plate);
    };
    for (auto at = playerHpBarList.begin(); at != playerHpBarList.end();) {
        const auto& [index, plate] = *at;
        const auto player = hud::Player(index);
        if (!player) {
            Switch(plate, false);
            // The plate must be stored before the erase, because index and plate refer to the
            // erased entry.
            Offlist.push_back(plate);
            at = playerHpBarList.erase(at);
            continue;
        }
        const bool isEnemy = player->team != mine->team;
        Write(plate->PlayerName, player->strUserName);
        hud::Paint(plate->PlayerName, isEnemy ? hud::kRed : hud::kWhite);
        const auto point = player->Gv_InfoPos();
        // Without an info point, the negative z makes the player count as out of view.
        const glm::vec3 seen = point ? hud::OnScreen(point->Global().position) : glm::vec3(0, 0, -1);
        const bool isInView = seen.z > 0 && std::abs(seen.x) < half.x && std::abs(seen.y) < half.y;
        // A living friend's plate shows even when he is out of view. An enemy's shows only in view
        // and while he is the player last reported as aimed at.
        const bool isShown =
            point && !player->IsDead && (isEnemy ? isInView && index == lastAimedIndex : true);
        Switch(plate, isShown);
        ++at;
        if (!isShown) continue;
        if (plate->PlayerName) plate->PlayerName->alpha = isInView ? 1 : 0.6f;
        if (!isInView) {  // a friend's waits at that side of the screen where he is, between map and stick
            // Behind the camera, left and right are swapped in the projection. A friend with z
            // below 0 and x at -200 therefore waits on the right.
            const float side = (seen.z > 0) == (seen.x > 0) ? 0.93f : -0.93f;
            constexpr float kTop = 60, kThumb = 110;  // kThumb: there are buttons on the right
            const float inwards = side > 0 && Controls::Now().byFinger ? kThumb : 0;
            // The first plate on a side is at a height of 60, the next at 38, then 16.
            place(*plate,
                  {side * half.x - inwards, kTop - kLine * waiting[side > 0]++});  // one below the other
            continue;
        }
        const bool isAtCrossHair = std::abs(seen.x) < 70 && std::abs(seen.y) < 34;  // it stays free
        // Near the crosshair, the plate is lifted to 34. Elsewhere its height stays within the
        // screen: with a half height of 360, between -270 and 288.
        place(*plate, {seen.x, isAtCrossHair ? 34 : std::clamp(seen.y, -0.75f * half.y, 0.8f * half.y)});
    }
}

void NHUDPlayerHpBar::ShowAimedEnemyName(int characterIndex) { lastAimedIndex = characterIndex; }
void NHUDPlayerHpBar::HideAimedEnemyName() { lastAimedIndex = -1; }

void NHUDPlayerHpBar::ExitWorld() {
    for (const auto& [index, plate] : playerHpBarList) Destroy(&plate->Owner());
    // OnPlayerIn skips any index that is still in this list, so it has to be emptied for the next
    // match.
    playerHpBarList.clear();
}

void NHUDPlayerName::OnInit() {
    alpSetting = 0;
    hud::Paint(UserNameLabel, hud::kRed);
    if (UserNameLabel) UserNameLabel->alpha = 0;
}

void NHUDPlayerName::OnUpdate() {
    const auto aim = NHUDUtil::instance();
    if (!aim || !UserNameLabel) return;
    // The text stays unchanged when the aim is lost, so the old name remains readable while it
    // fades.
    if (aim->IsAiming && aim->TargetPlayer) Write(UserNameLabel, aim->TargetPlayer->strUserName);
    const auto plates = NHUDManager::Find<NHUDPlayerHpBar>();
    const bool isNamed = aim->TargetPlayer && plates && plates->Names(aim->TargetPlayer->playerIndex);
    // Moves one step per update between 0 and 3, so the alpha goes through 0, 0.3, 0.6 and 0.9,
    // and a full fade takes three updates.
    alpSetting = std::clamp(alpSetting + (aim->IsAiming && !isNamed ? 1 : -1), 0, 3);
    UserNameLabel->alpha = 0.3f * static_cast<float>(alpSetting);
}
