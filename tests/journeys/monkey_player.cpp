#include "tests/journeys/monkey_player.h"

#include "app/auto_player.h"
#include "app/game_session.h"
#include "client/items/events/mission_ui.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/in_game_loading_scene.h"
#include "client/net/protocol/room_info.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/social/buddy/buddy_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "client/world/map/breakables.h"
#include "engine/core/date.h"
#include "engine/core/files.h"
#include "engine/net/hub_transport.h"
#include "engine/ui/text_input.h"
#include "tests/packed_content.h"
#include "tools/tour.h"
#include "tools/visible_widgets.h"

using namespace engine;
using QivServerCommon::LobbyProtocol::RoomSimpleInfo;

namespace {

constexpr double kPatience = 15;  // seconds that touches may stay blocked while the line works
constexpr double kDoubt = 9;      // real ones until a game has noticed that its line is dead
constexpr double kWay = 100;      // the same, from anywhere to the lobby, or into a match

double Now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count() *
           kTimeScale;
}

bool IsInMatch() { return tools::FindVisible("weapons/slot0") || tools::FindVisible("watching/all"); }
bool IsHome() {
    return !Ui::current->isBlocked && tools::FindTouchPoint("BtnQp") && tools::FindTouchPoint("BtnRooms");
}

// What he does by himself in a match comes as the window would bring it.
void TakeEvents() {
    for (SDL_Event event; SDL_PollEvent(&event);) {
        const bool isDown = event.type == SDL_KEYDOWN || event.type == SDL_MOUSEBUTTONDOWN;
        if (event.type == SDL_MOUSEMOTION)
            Controls::Instance().QueueMouse({event.motion.xrel, -event.motion.yrel}, 0);
        else if (event.type == SDL_KEYDOWN || event.type == SDL_KEYUP)
            Controls::Instance().QueueKey(event.key.keysym.sym, isDown);
        else if (event.type == SDL_MOUSEBUTTONDOWN || event.type == SDL_MOUSEBUTTONUP)
            Controls::Instance().QueueKey(keys::Mouse0, isDown);
    }
}

void SetCalendar(int daysAhead) {
    Date::SetFixedTime({});
    Date::SetFixedTime(Date::UtcNow().PlusSeconds(daysAhead * 86'400.0));
}

bool IsRefusal(const std::string& line) {
    static constexpr const char* kRefusals[] = {
        "fail code : ",                         // of what he has typed at the login …
        "fail request coupon",                  // … or takes for a coupon
        "CHECK_ATTENDANCE_EVENT Error: 3303"};  // his calendar was open as the day ended
    return std::ranges::any_of(kRefusals, [&](const char* words) { return line.find(words) != line.npos; });
}

}  // namespace

// ---- the line ----

UnreliableConnection::UnreliableConnection(unsigned short port) : relay_(port) {
    HubTransport::factory = [this](const std::string& url, const auto& hubs, const auto& query) {
        const auto colon = url.rfind(':'), slash = url.find('/', colon);
        return HubTransport::OpenWebSocket(
            url.substr(0, colon + 1) + std::to_string(relay_.Port()) + url.substr(slash), hubs, query);
    };
}

UnreliableConnection::~UnreliableConnection() { HubTransport::factory = &HubTransport::OpenWebSocket; }

void UnreliableConnection::CauseRandomFault(std::minstd_rand& random) {
    using std::chrono::milliseconds;
    relay_.SetDelay(milliseconds(random() % 20), milliseconds(20 + random() % 50));
    switch (random() % 4) {
        case 0:
            return relay_.CloseConnections();
        case 1:
            return Interrupt(random() % 10);
        case 2:
            relay_.RefuseConnections(true);
            relay_.KillConnections();  // his game doesn't know yet that it is dead
            noticed_ = Now() + kDoubt * kTimeScale;
            break;
        default:
            return;
    }
    isConnected_ = false;
    mends_ = Now() + random() % 10;
}

void UnreliableConnection::Interrupt(double seconds) {
    relay_.RefuseConnections(true);
    relay_.CloseConnections();
    isConnected_ = false;
    mends_ = Now() + seconds;
}

void UnreliableConnection::Update() {
    if (!isConnected_ && Now() > mends_) Restore();
}

void UnreliableConnection::Restore() {
    if (!std::exchange(isConnected_, true)) relay_.RefuseConnections(false);
}

bool UnreliableConnection::IsWorking() const { return isConnected_ && Now() > noticed_; }

// ---- the player ----

struct MonkeyPlayer::UiStep {
    const char* tap;
    const char* unless = "";
};

MonkeyPlayer::MonkeyPlayer(std::string name, const std::string& servers, std::filesystem::path folder,
                           unsigned seed)
    : name_(std::move(name)),
      servers_(servers),
      folder_(std::move(folder)),
      random_(seed),
      line_(static_cast<unsigned short>(std::stoi(servers.substr(servers.rfind(':') + 1)))) {
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    Start();
}

void MonkeyPlayer::Start() {
    ConfigureGame(PackedContentFolder(), folder_ / name_, servers_);
    Application::Instance().customUrlOpener = [](const std::string&) { return true; };
    stage_.emplace();
    last_ = Now();
    LoadFirstScene(stage_->world);
}

void MonkeyPlayer::Restart() {
    Say("starts anew");
    stage_.reset();
    Start();
}

void MonkeyPlayer::RunFrames(double seconds) {
    const double end = Now() + seconds;
    do {
        line_.Update();
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
        TakeEvents();
        if (const auto days = ReadFile(folder_ / "calendar/days")) SetCalendar(std::stoi(*days));
        const double now = Now(), passed = now - std::exchange(last_, now);
        stage_->RunFrames(1, passed);
        constexpr double kStutter = 0.1;  // what is more is the fault of a busy machine
        if (line_.IsWorking()) connectedTime_ += std::min(passed, kStutter);
        CheckForFaults();
    } while (Now() < end);
    if (Application::Instance().IsQuitting()) Restart();
}

void MonkeyPlayer::WaitForConnection() {
    line_.Restore();
    while (!line_.IsWorking()) RunFrames(0.1);
    RunFrames(5);
}

void MonkeyPlayer::CheckForFaults() {
    for (const std::string& line : std::exchange(stage_->log, {})) {
        Say("   log:", line);
        if (!IsRefusal(line) && tools::Tour::IsFault(line)) throw JourneyError("in the log: " + line);
    }
    if (!stage_->ui.isBlocked) free_ = connectedTime_;
    if (connectedTime_ - free_ > kPatience) throw JourneyError("touches stay blocked");
}

void MonkeyPlayer::Say(const std::string& what, const std::string& whom) {
    story_.push_back(Format("{0:F1} ", std::fmod(Now(), 10'000)) + what + " " + whom);
    if (story_.size() > 200) story_.pop_front();
}

std::string MonkeyPlayer::History() const {
    std::string all;
    for (const auto& line : story_) all += line + "\n";
    return all + tools::DescribeVisibleWidgets();
}

// ---- fingers ----

void MonkeyPlayer::SendRandomInput(const std::string& page) {
    if (random_() % 60 == 0) Say("the line"), line_.CauseRandomFault(random_);
    auto all = tools::FindTouchableWidgets();
    const auto isElsewhere = [&](const auto& one) {
        return one.area->Owner().Path().find(page) == std::string::npos;
    };
    if (random_() % 4 && !std::ranges::all_of(all, isElsewhere)) std::erase_if(all, isElsewhere);
    const unsigned kind = random_() % 100;
    const bool plays = Controls::Instance().isCursorLocked;
    if (plays && tools::FindVisible("death/all")) Say("has been shot");
    if (all.size() < 2 && random_() % 8) return RunFrames(2);  // a count runs, or something loads
    if (plays && random_() % 6 == 0) return ChangeWeapons();
    if (kind < 4)
        PressKey(kind < 2 ? keys::Escape : keys::Return, 0.05);
    else if (kind < 8 || (plays && kind < 70))
        PressKey(plays && kind % 3 == 0 ? keys::Mouse0 : "wasdwasdrfge12345q \tzxc"[random_() % 23],
                 plays ? 0.1 * (random_() % 10) : 0.05);
    else if (!all.empty())
        Touch(ChooseTouchPoint(all), kind < 18);
    if (plays && random_() % 8 == 0)
        Controls::Instance().QueueMouse({static_cast<int>(random_() % 800) - 400, 0}, 0);
    RunFrames((plays ? 5 : 1) * (0.03 + 0.01 * (random_() % 40)));
}

// What was pressed least comes first.
glm::vec2 MonkeyPlayer::ChooseTouchPoint(const std::vector<tools::TouchableWidget>& all) {
    std::vector<double> weights;
    for (const auto& one : all) weights.push_back(1.0 / (1 + pressed_[one.area->Owner().Path()]));
    const auto part = [&] { return 0.2f + 0.6f * static_cast<float>(random_() % 100) / 100; };
    std::discrete_distribution<std::size_t> choice(weights.begin(), weights.end());
    glm::vec2 place{0, 0};
    for (int attempt = 0; attempt < 10; ++attempt) {
        const auto& one = all[choice(random_)];
        place = one.bounds.PointAt({part(), part()});
        if (stage_->ui.TouchAreaAt(place) == one.area) break;  // nothing lies over it there
    }
    return place;
}

void MonkeyPlayer::Touch(glm::vec2 place, bool drags) {
    const auto what = stage_->ui.TouchAreaAt(place);
    const std::string path = what ? what->Owner().Path() : "nothing";
    ++pressed_[path];
    Say(drags ? "drags" : "taps", path);
    stage_->SendTouch(0, engine::Touch::Phase::Down, place);
    for (int move = 0; drags && move < 5; ++move) {
        place += glm::vec2(static_cast<int>(random_() % 80) - 40, static_cast<int>(random_() % 80) - 40);
        stage_->Move(place);
        RunFrames(0);
    }
    if (random_() % 2) RunFrames(0.05);
    stage_->Release(place);
    if (const auto field = FocusedInput()) TypeRandomText(*field);
}

// In a hurry, and whatever is in his hands shoots meanwhile.
void MonkeyPlayer::ChangeWeapons() {
    using enum engine::Touch::Phase;
    const auto fire = random_() % 2 ? tools::FindTouchPoint("fire") : std::nullopt;
    Say("changes weapons", fire ? "by thumb" : "by keys");
    fire ? stage_->SendTouch(1, Down, *fire) : stage_->SendKey(keys::Mouse0, true);
    for (int more = 1 + random_() % 5; more > 0; --more) {
        RunFrames(0.05 * (random_() % 10));
        static constexpr const char* kPlaces[] = {"weapons/slot0", "weapons/slot1", "weapons/slot2",
                                                  "weapons/slot3", "weapons/slot4", "right/swap"};
        const auto which = random_() % std::size(kPlaces);
        if (!fire) {
            PressKey("12345q"[which], 0.05);
        } else if (const auto place = tools::FindTouchPoint(kPlaces[which])) {
            Say("taps", kPlaces[which]);
            stage_->SendTouch(2, Down, *place);
            RunFrames(0.05);
            stage_->Release(*place, 2);
        }
    }
    fire ? stage_->Release(*fire, 1) : stage_->SendKey(keys::Mouse0, false);
}

Ref<TextInput> MonkeyPlayer::FocusedInput() const {
    const auto selected = stage_->ui.Selected();
    const auto field = selected ? selected->Get<TextInput>() : nullptr;
    return field && field->IsFocused() ? field : nullptr;
}

void MonkeyPlayer::TypeRandomText(TextInput& field) {
    static const std::vector<std::string> kTexts{
        "7",
        "4711",
        "Heron",
        "Wasp",
        "\"'; --{0}%s",
        "delete",
        "[ff0000]red[-][b]",
        "two\nlines\tand a tab",
        "\u30db\U0001f426",
        "\u200b\u200bnothing\u200b\ufeff",                                  // some of it can't be seen
        "\u202eflow \u0627\u0644\u062d\u0628",                              // from the right
        "e\u0301\u0301\u0301\u0301",                                        // one letter
        "\U0001f468\u200d\U0001f469\u200d\U0001f467 \U0001f1e7\U0001f1f7",  // two
        "\u200d",
        "a rather long text that no field of a game has the room for",
        std::string(20'000, 'x')};
    const std::string path = field.Owner().Path();
    std::string text = kTexts[random_() % kTexts.size()];
    if (path.ends_with("EmailInput") && random_() % 4) text = name_ + "@example.org";
    if (path.ends_with("PasswordInput") && random_() % 4) text = "dry-fur-7";
    Say("writes", text.substr(0, 60));
    field.Type(text);
    static constexpr int kKeys[] = {keys::Backspace,
                                    keys::Delete,
                                    keys::Left,
                                    keys::Right,
                                    keys::Home,
                                    keys::End,
                                    'a',
                                    'x',
                                    'v',
                                    'z',
                                    'y'};
    for (int more = random_() % 6; more > 0 && field.IsFocused(); --more) {
        const int key = kKeys[random_() % std::size(kKeys)];
        field.Press(key, {.shift = random_() % 3 == 0, .control = key >= 'a' && key <= 'z'});
    }
    if (random_() % 3 == 0) field.Submit();
}

void MonkeyPlayer::PressKey(int key, double seconds) {
    Say("key", std::to_string(key));
    if (const auto field = key == keys::Return ? FocusedInput() : nullptr) {
        if (!stage_->ui.isBlocked) field->Submit();
        return;
    }
    stage_->SendKey(key, true);
    RunFrames(seconds);
    stage_->SendKey(key, false);
}

// ---- ways ----

void MonkeyPlayer::NavigateTo(const std::vector<UiStep>& ways, const std::string& where,
                              const std::function<bool()>& isThere, bool strays) {
    Say("goes", where);
    const double begin = connectedTime_;
    for (double tried = begin; !isThere(); RunFrames(0.5)) {
        constexpr double kWait = 4;  // for what may still load
        if (connectedTime_ - begin > kWay) throw JourneyError("there is no way " + where);
        if (tools::FindTouchPoint("gameroom_new/cancel")) continue;  // a count runs
        const auto all = tools::FindTouchableWidgets();
        if (strays && !all.empty() && random_() % 6 == 0) Touch(ChooseTouchPoint(all), false);
        if (TapFirstAvailable(ways) || stage_->ui.isBlocked)
            tried = connectedTime_;
        else if (connectedTime_ - tried > kWait && all.size() > 1)
            PressKey(keys::Escape, 0.05), tried = connectedTime_;
    }
}

bool MonkeyPlayer::TapFirstAvailable(const std::vector<UiStep>& ways) {
    for (const UiStep& way : ways) {
        const auto place =
            *way.unless && tools::FindVisible(way.unless) ? std::nullopt : tools::FindTouchPoint(way.tap);
        if (!place) continue;
        if (std::string_view(way.tap) == "dialog/create/okay")
            if (const auto name = tools::FindVisible("dialog/create/name"))
                name->Get<TextInput>()->text = name_;
        Say("taps", way.tap);
        stage_->SendTouch(0, engine::Touch::Phase::Down, *place);
        RunFrames(0.06);
        stage_->Release(*place);
        return true;
    }
    return false;
}

void MonkeyPlayer::GoToLobby(bool strays) {
    static const std::vector<UiStep> kWays{{"again"},  // the servers were closed
                                           {"BTNOkay"},
                                           {"terms/box", "terms/box/check"},
                                           {"privacy/box", "privacy/box/check"},
                                           {"confirm"},
                                           {"dialog/create/okay"},
                                           {"fail/okay"},
                                           {"GuestloginBTN"},
                                           {"startgiftpopup_new/take"},
                                           {"one/okay"},
                                           {"two/okay"},
                                           {"rows/row1"},
                                           {"windows/create/cancel"},
                                           {"leave"},
                                           {"close"},
                                           {"back"},
                                           {"okay"},
                                           {"done"},
                                           {"buttons/no"},
                                           {"ExitBTN"},
                                           {"ButtonCancel"}};
    NavigateTo(kWays, "home", IsHome, strays);
}

void MonkeyPlayer::CreateRoom() {
    NavigateTo(
        {{"roommakepopup/yes"}, {"make"}, {"BtnRooms"}, {"one/okay"}, {"close"}, {"again"}, {"rows/row1"}},
        "into a room of his own", [] { return !DescribeRoom().empty(); });
}

void MonkeyPlayer::JoinRoom() {
    const auto isThere = [] { return !!tools::FindVisible("gameroom_new"); };
    NavigateTo({{"BtnQp"}, {"one/okay"}, {"close"}, {"again"}, {"rows/row1"}}, "into a room", isThere);
}

void MonkeyPlayer::EnterMatch() {
    constexpr double kAlone = 40;  // nobody comes
    const double begin = connectedTime_;
    const auto isThere = [&] {
        return IsInMatch() || (connectedTime_ - begin > kAlone && !DescribeRoom().empty() &&
                               GameRoom::sData().ToArrayValue().size() < 2);
    };
    const std::vector<UiStep> ways{{"start"}, {"one/okay"}, {"two/cancel"}, {"BtnQp"},
                                   {"close"}, {"again"},    {"rows/row1"},  {"okay"}};
    const auto mishap = random_() % 4;
    if (mishap == 0) {  // his game dies in the count
        const auto counts = [] { return !!tools::FindTouchPoint("gameroom_new/cancel"); };
        NavigateTo(ways, "to a count", [&] { return isThere() || counts(); });
        if (counts()) Restart(), GoToLobby(false);
    }
    if (mishap == 1) {  // his line breaks while the match loads, and the others begin
        NavigateTo(ways, "to a match that loads", [&] { return isThere() || InGameLoadingScene::IsShown(); });
        Say("loses his line");
        line_.Interrupt(5 + random_() % 15);
    }
    NavigateTo(ways, "to a match", isThere);
    AutoPlayer::StartActivity(AutoPlayer::Activity::Fight);
}

void MonkeyPlayer::StandStill() {
    AutoPlayer::StartActivity(AutoPlayer::Activity::Stand);
    WaitForConnection();
}

void MonkeyPlayer::WaitForMatchEnd() {
    if (GameRoom::currentRoomInfo().RN == GameRoom::sAIRoomNo) return;  // no bot gives up
    NavigateTo({{"okay"}, {"close"}}, "to the end of the match", [] { return !IsInMatch(); });
}

// ---- what he sees ----

std::string MonkeyPlayer::DescribeAccount() {
    std::string all = MyInfo::Instance().NickName + ", " + std::to_string(MyInfo::Instance().CurExp);
    const ItemManager& mine = ItemManager::Instance();
    std::vector<std::string> items;
    for (const auto& item : mine.All())
        if (item->ItemCount > 0)  // the others are places for what he may get
            items.push_back(std::to_string(item->itemID) + " x" + std::to_string(item->ItemCount));
    std::ranges::sort(items);
    for (const auto& item : items) all += "\n  " + item;
    all += "\n  takes along";
    for (const int item : mine.GetAllEqupItemIDs()) all += " " + std::to_string(item);
    all += "\n  missions";
    for (const auto type : {MissionUI::Daily, MissionUI::Weekly, MissionUI::Special})
        for (const auto& mission : MissionUI::DisplayedMissions(type))
            all += Format(" {0}:{1}/{2}", mission->_id, mission->_data.V, int{mission->_state});
    for (const auto state :
         {eBuddyState::Friend, eBuddyState::Temp, eBuddyState::Request, eBuddyState::BlockList}) {
        std::set<std::string> names;
        for (const auto& buddy : Buddy_Interwork::GetList(state).list()) names.insert(buddy.NN);
        for (const auto& name : names) all += Format("\n  {0} is {1} to him", name, int(state));
    }
    const MyClanInfo& clan = MyClanInfo::Instance();
    all += Format("\n  clan '{0}' of {1}, state {2}, grade {3}", clan.ClanName, clan.MasterName,
                  int(clan.State), int(clan.Grade));
    return all;
}

std::string SummariseRoom(const RoomSimpleInfo& room) {
    return Format("{0} {1}: mode {2} on map {3}, {4} play and {5} watch, locked: {6}, watching: {7}", room.RN,
                  room.RT, room.Mode, room.Map, room.MC, room.OC, room.HasPW != 0, room.AO != 0);
}

std::string MonkeyPlayer::DescribeRoom() {
    const auto& room = GameRoom::currentRoomInfo();
    if (!tools::FindVisible("gameroom_new") || room.RN <= 0) return "";  // or it is the bots'
    if (room.S == eRoom_Playing) return "";  // its match keeps places for others, whom he doesn't see
    auto users = GameRoom::sData().ToArrayValue();
    std::ranges::sort(users, {}, &GameRoom::User::NN);
    RoomSimpleInfo outline;
    outline.Set(room);
    outline.OC = static_cast<int>(std::ranges::count(users, 2, &GameRoom::User::TI));
    outline.MC = static_cast<int>(users.size()) - outline.OC;
    std::string all = SummariseRoom(outline);
    all += Format("\n  {0}, late: {1}, password '{2}'", ToJson(room.RO), int{room.AI}, room.PW);
    for (const auto& user : users)
        all += Format("\n  {0} in team {1}, place {2}{3}, experience {4}, dressed {5}", user.NN, int{user.TI},
                      user.SI, user.RM ? ", the owner" : "", user.TE, int{user.VIP});
    if (!GameRoom::me()) all += "\n  without him";
    return all;
}

std::string MonkeyPlayer::DescribeMatch() {
    const GameMode* const match = GameModeAdapter::Instance().GameMode();
    if (!match || !IsInMatch() || GameRoom::currentRoomInfo().RN == GameRoom::sAIRoomNo) return "";
    std::string all =
        Format("phase {0}, {1} to {2}\n", int(match->phase), match->RedTeamScore, match->BlueTeamScore);
    for (const auto& [index, one] : match->Get3rdPlayerDictionary()) {
        const auto& counts = one->replicationData;
        const std::string who = Format("{0} {1} in team {2}", index, one->strUserName, one->team);
        all +=
            Format("{0}: {1} {2} {3} {4}\n", who, counts._kill, counts._death, counts._assist, counts._score);
        if (one->IsDead || one->team == Game3rdPlayer::OBSERVER_TEAM) continue;
        const glm::vec3 place = one->GetPos();
        all += Format("{0}: has {1} left and {2} in his hands, pose {3}\n", who, counts._hp,
                      one->curWeaponItemID, int(one->PoseState));
        all += Format("{0}: stands at {1:F1} {2:F1}\n", who, place.x, place.z);
    }
    constexpr int kThings = 60;  // a map has fewer
    for (int thing = 0; thing < kThings; ++thing)
        if (QivBreakableObject::FindIntact(thing)) all += Format("thing {0} is whole\n", thing);
    if (const auto* bomb = BombGameMode::Current())
        all += Format("the bomb: {0} has it, it lies: {1}, ticks at {2}\n", bomb->c4HavePlayerIndex,
                      bomb->DroppedC4ActiveSelf(), int(bomb->_curBombSite));
    return all;
}
