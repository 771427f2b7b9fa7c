// The HUD as it ships, in matches without servers.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/sub_loading.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_first_steps.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_hit_effect.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_notice.h"
#include "client/hud/nhud_object_marke_manager.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_round_start.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/hud/nhud_weapon_change.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/match_events.h"
#include "client/net/manager.h"
#include "client/player/game_player.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/player/weapons/player_weapon.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/social/chat/chatting_manager.h"
#include "client/world/map/area_pos_name.h"
#include "client/world/map/map_props.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/physics/rigid_body.h"
#include "engine/render/camera.h"
#include "engine/ui/button.h"
#include "engine/ui/drawing/visible_widget.h"
#include "engine/ui/grid.h"
#include "engine/ui/slider.h"
#include "engine/ui/sprite.h"
#include "engine/ui/text_input.h"
#include "tests/client/match_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

// Last argument of Kill(), whose first two are the victim and the killer. A kHead kill adds a
// Head_Shot medal between the others, as the medal test shows.
constexpr int kHead = 0, kBody = 1;

// The id in the item table and the one among the fixed items have to agree, so change both
// together. The tests call this before StartMatch(), and the question of the raid then offers "X
// 2".
void GiveTwoRevivalCoins() {
    GameData::SetItemInfoTable(R"([{"ID":1200000006,"LinkID":200000006}])");
    ItemManager::fixedItemIds() = {0, 0, 0, 0, 0, 1200000006};
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin), 2);
}

// Gives the minimap something to draw: a plane of 100 by 100 with a small blank texture. The sites
// are empty objects known by their names alone, and they appear on the map as blasting_A and
// blasting_B. The tests call it before StartMatch().
void HaveAMap() {
    const auto map = Create("map")->Add<MinimapPlane>();
    map->texture = std::make_shared<Texture>(glm::ivec2(8, 8));
    map->size = {100, 100};
    for (const char* site : {"BombSite1", "BombSite2"}) Create(site);
}
// Runs one frame of 0.1 seconds first, so that a push received just before is already on the map,
// and then counts the active marks by the name of their icon. Red ones get a key of their own: a
// red ping_icon counts under "ping_icon, red". Inactive marks are left out, so what has been
// hidden has no key at all. Each call moves the clock on.
std::map<std::string, int> Marks() {  // how many of each
    World::current->RunFrame(World::current->clock.realTime + 0.1);
    std::map<std::string, int> icons;
    for (const auto& mark :
         NHUDManager::Find<NHUDMinimap>()->Owner().FindAllInDescendants<NHUDMinimapProps>())
        if (mark->Owner().IsActive())
            ++icons[mark->Icon->name + (mark->Icon->colour == hud::kRed ? ", red" : "")];
    return icons;
}

}  // namespace

// Follows one round from the announcement to its last minute. The clock is set by goalTime, stands
// until SYNC_ROUND_START and is then corrected by SYNC_ROUND_TIME.
TEST_F(HudTest, TellsTimeScoresAndWhoLives) {
    StartMatch(ModeIndex_TeamDeath);
    ReceivePush("SYNC_ROUND_START_READY", R"({"waitingTime":5,"goalTime":300,"goalKill":40})");
    // Two seconds pass without SYNC_ROUND_START, so the clock must still show the whole 300
    // seconds of goalTime.
    stage.Advance(2);
    EXPECT_EQ(VisibleText("scores/time"), "5 : 00") << "it stands until the round begins";
    EXPECT_EQ(VisibleText("goal/value"), "40");
    ReceivePush("SYNC_ROUND_START", "{}");
    ReceivePush("SYNC_ROUND_TIME", R"({"roundTime":66})");
    PlayerAt(Mate)->IsDead = true;
    mode->RedTeamScore = 18;
    // 66 seconds less 0.3 leave 65.7. The clock drops the fraction, so 65 is read as one minute
    // and five seconds.
    stage.Advance(0.3);
    EXPECT_EQ(VisibleText("scores/time"), "1 : 05");
    EXPECT_EQ(VisibleText("scores/top/red"), "18");
    // His team has two players, so it fills a0 and a1 while a2 stays off. The mate is dead but
    // keeps his place, dark instead of red.
    EXPECT_TRUE(FindObject("a1")->IsActive());
    EXPECT_FALSE(FindObject("a2")->IsActive());
    EXPECT_GT(FindObject("a0")->Get<Sprite>()->colour.r, 0.9f);
    EXPECT_LT(FindObject("a1")->Get<Sprite>()->colour.r, 0.1f) << "the dead come last, and dark";
    // 65.7 seconds less 9 leave 56.7, and by then the clock has its warning colour.
    stage.Advance(9);
    EXPECT_EQ(FindObject("scores/time")->Get<Label>()->colour, hud::kWarningRed);
}

// Plays the pause between two rounds in frames of a quarter of a second. What is shown must go by
// the clock and not by the number of frames, or it would stay too long on a slow machine and run
// into the next count.
TEST_F(HudTest, ASlowMachineCountsAfterTheLastRound) {
    StartMatch(ModeIndex_Eliminate);
    // Taken once, so the arguments of go() are moments after this one and not waits: go(2), go(5)
    // and go(7.5) together last 7.5 seconds.
    const double ended = stage.world.clock.realTime;
    const auto go = [&](double seconds) {  // ten times slower than it should be
        while (stage.world.clock.realTime < ended + seconds)
            stage.world.RunFrame(stage.world.clock.realTime + 0.25);
    };
    HudElement<NHUDMatchInfo>()->OnRecRoundStartReady(0, false);
    go(2);
    EXPECT_TRUE(FindObject("round/all")->IsLocallyActive());
    go(5);
    EXPECT_FALSE(FindObject("round/all")->IsLocallyActive()) << "said in time";
    HudElement<NHUDRoundStart>()->OnRoundStartReady(5);
    // The count of five began at second 5. At 7.5 there are 2.5 seconds left, and "3" is shown.
    go(7.5);
    EXPECT_EQ(VisibleText("start/all/count"), "3");
}

// The same end of a round is played to a member of each team. The text must name the attackers by
// the colour of their team, whichever side the reader is on.
TEST_F(HudTest, BothTeamsAreToldTheSameWhenTheyChangeSides) {
    StartMatch(ModeIndex_BombMatch);
    const auto attackers = [&] { return FindObject("round/all/sides/attackText")->Get<Label>()->colour; };
    for (const char* me : {R"({"charIndex":0,"team":0})", R"({"charIndex":0,"team":1})"}) {
        SCOPED_TRACE(me);
        ReceivePush("SYNC_ENTER_MY_INFO", me);
        // Put back in each pass, so that the second one begins with team 0 attacking, whatever the
        // end of the round in the first has left behind.
        BombGameMode::Current()->currentAttackTeam = 0;
        ReceivePush("SYNC_ROUND_END", R"({"winTeam":0,"teamAScore":1,"ATS":1})");
        stage.Advance(2);
        EXPECT_EQ(attackers(), hud::kRedTeam);
        // 3.6 seconds after the end of the round in all. The old attackers are still named at 2
        // seconds, the new ones here.
        stage.Advance(1.6);
        EXPECT_EQ(attackers(), hud::kBlueTeam);
    }
}

// The order of true, false and true matters: the second round must not keep the goal of the first,
// and the third must bring it back after it was hidden.
TEST_F(HudTest, TheGoalOfANewSideStaysBesideTheCount) {
    StartMatch(ModeIndex_BombMatch);
    const auto start = HudElement<NHUDRoundStart>();
    const auto goal = FindObject("start/all/goal");
    for (const bool isNewSide : {true, false, true}) {
        start->IsFirstRoundByRule = isNewSide;
        start->OnRoundStartReady(5);
        // The waits add up, so the goal is looked at 1.5 and 3.5 seconds into a count of five. The
        // last look comes at 5.5, when the count is over.
        for (const double seconds : {1.5, 2.0}) {
            stage.Advance(seconds);
            EXPECT_EQ(goal->IsActive(), isNewSide);
        }
        EXPECT_TRUE(FindObject("start/all/count")->IsActive());
        stage.Advance(2);
        EXPECT_FALSE(goal->IsActive());
    }
}

// Walks from waiting for others to the count and then to a sudden end. Dim and count are checked
// right after the call that removes them, without a frame between, so both have to go at once.
TEST_F(HudTest, WhoWaitedForOthersSeesTheCountAsTheyDo) {
    StartMatch(ModeIndex_TeamDeath);
    ReceivePush("SYNC_WAIT_OTHER_PLAYER", "{}");
    stage.RunFrames(2);
    EXPECT_TRUE(FindObject("start/all/dim")->IsActive());
    HudElement<NHUDRoundStart>()->OnRoundStartReady(5);
    EXPECT_FALSE(FindObject("start/all/dim")->IsActive());
    stage.Advance(2.5);
    EXPECT_TRUE(FindObject("start/all/count")->IsLocallyActive());
    ReceivePush("SYNC_GAME_END", R"({"winTeam":0})");  // the others have left
    EXPECT_FALSE(FindObject("start/all/count")->IsLocallyActive()) << "it would still be heard";
}

// The table follows the Tab key even though no round is running. The match ends while the key is
// held: this must neither close the table nor keep it open once the key is released.
TEST_F(HudTest, TheScoresCanBeReadBetweenRounds) {
    StartMatch(ModeIndex_Eliminate);
    // Passes one change of the key through a frame and the key handling of the mode, then tells
    // whether the table is open. Without OnKeyInputUpdate() the mode would not have looked at the
    // key yet.
    const auto tab = [&](bool down) {
        stage.SendKey(keys::Tab, down);
        stage.RunFrames(1);
        mode->OnKeyInputUpdate();
        return FindObject("table/board")->IsLocallyActive();
    };
    mode->OnRecevieSetRoundEnd();
    EXPECT_TRUE(tab(true));
    ReceivePush("SYNC_GAME_END", "{}");
    EXPECT_TRUE(FindObject("table/board")->IsActive()) << "he reads them as the match ends";
    EXPECT_FALSE(tab(false));
}

// The name needs two things: that observing has begun, and that the camera follows somebody else.
// The first alone shows nothing, and a spawn takes the name away although nobody has set
// currentPlayer back.
TEST_F(HudTest, TheDeadReadWhomTheyWatch) {
    StartMatch(ModeIndex_Eliminate);
    const auto seen = [&] {
        stage.Advance(0.2);
        return VisibleText("watched/panel/name");
    };
    EXPECT_EQ(seen(), "");
    MatchEvents::Instance().observingStarted();
    EXPECT_EQ(seen(), "") << "he has just fallen, or no mate lives";
    GameCameraManager::Instance().currentPlayer = Mate;
    EXPECT_EQ(seen(), "Rail_Rat");
    MatchEvents::Instance().localPlayerSpawned();
    EXPECT_EQ(seen(), "");
}

// Shows the order of precedence among three windows: the table closes the calls, the question
// closes the table, and while the question stands Show() of the table has no effect. A refused
// Show() is not remembered as a wish, so the table is asked for again after HidePopups().
TEST_F(HudTest, ARaidsTableTakesThePlaceOfTheCallsButNotOfTheQuestion) {
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    // The calls belong to the living: their button is disabled for the dead, so he has to live
    // before they are opened.
    mode->GetGamePlayer()->SetDeadState(false);
    HudElement<NHUDMobileInputUI>()->OnRadioButton();
    EXPECT_TRUE(FindObject("calls")->IsActive());
    const auto table = HudElement<NHUDZombieTabBoard>();
    table->Show();
    EXPECT_FALSE(FindObject("calls")->IsActive());
    HudElement<NHUDZombieReviveMenu>()->ShowRevivePopup(10);
    EXPECT_FALSE(table->UiRoot->IsActive());
    table->Show();
    EXPECT_FALSE(table->UiRoot->IsActive());
    HudElement<NHUDZombieReviveMenu>()->HidePopups();
    table->Show();
    EXPECT_TRUE(table->UiRoot->IsActive());
}

// There are two ways of ranking here. The list goes by kills and lets equals share a place, while
// his own place at the side counts assists as well.
TEST_F(HudTest, RanksShareAPlaceInDeathmatches) {
    StartMatch(ModeIndex_DeathMatch);
    const int kills[] = {3, 5, 3, 1};
    // By index these are Heron_7, who is the local player, then Rail_Rat, Mira and Sidekick. The
    // kills are 3, 5, 3 and 1.
    for (int i = 0; i < 4; ++i) PlayerAt(i)->replicationData._kill = kills[i];
    // Breaks the tie between Mira and Heron_7, who have three kills each. In the list they still
    // share place 2, and Sidekick comes fourth and not third, but at the side he himself falls to
    // place 3.
    PlayerAt(Foe)->replicationData._assist = 1;
    mode->UpdateUserRank();
    stage.Advance(0.3);
    std::vector<std::string> lines;
    for (const auto& line : FindObject("places")->Children())
        if (line->IsActive())
            lines.push_back(line->Get<Label>()->text + ": " + line->Child("kills")->Get<Label>()->text);
    EXPECT_EQ(lines,
              (std::vector<std::string>{"1  Rail_Rat: 5", "2  Mira: 3", "2  Heron_7: 3", "4  Sidekick: 1"}));
    EXPECT_EQ(VisibleText("side/place"), "3") << "his own counts all that the result does";
    // There are no teams, so the two scores are his own kills and those of the best: 3 and 5.
    EXPECT_EQ(VisibleText("scores/top/red") + ":" + VisibleText("scores/top/blue"), "3:5");
    PlayerAt(Foe)->replicationData._assist = 0;
    // UpdateUserRank() is not called again, so the place at the side has to follow the changed
    // assists without it.
    stage.Advance(0.3);
    EXPECT_EQ(VisibleText("side/place"), "2") << "who is equal in everything shares it";
}

// One kill can earn several medals, which are shown one after another. The first enemy he hits, in
// the head, brings First_Kill, then Head_Shot, then Nice_Kill; a later kill does not wait for the
// rest of such a row.
TEST_F(HudTest, KillsAreMarkedTheNewestFirst) {
    StartMatch(ModeIndex_TeamDeath);
    Kill(Me, Foe, kBody);
    EXPECT_EQ(Medal(), "") << "the others' first kill is none of his";
    Kill(Mate, Me, kBody);
    EXPECT_EQ(Medal(), "") << "nor is it a feat to hit a mate";
    Kill(Foe, Me, kHead);
    EXPECT_EQ(Medal(), "First_Kill");
    stage.Advance(1);
    EXPECT_EQ(VisibleText("medal/text"), "Red: Heron_7 beat Mira");
    // 3.8 seconds after the kill the second medal is up, and 1.1 seconds later, at 4.9, the third.
    stage.Advance(2.8);
    EXPECT_EQ(Medal(), "Head_Shot");
    stage.Advance(1.1);
    EXPECT_EQ(Medal(), "Nice_Kill");
    Kill(Foe2, Me, kBody);
    EXPECT_EQ(Medal(), "Double_Kill") << "it cuts the older one off";
    Kill(Me, Foe, kBody);
    // Without the death before it this would go on from Double_Kill. His own death ends the
    // series, so the next kill counts as a first one again, though no longer as First_Kill.
    Kill(Foe, Me, kBody);
    EXPECT_EQ(Medal(), "Nice_Kill") << "after his death he begins anew";
    std::size_t row = 0;
    for (const auto& mark : FindObject("foot/marks")->Children()) row += mark->IsActive();
    // Three enemies fell to him: Foe, Foe2 and Foe again. The mate he hit is not counted, and his
    // death has not cleared the row, unlike the series of medals.
    EXPECT_EQ(row, 3u);
}

// Without teams the first kill belongs to the whole match. It is announced to him although others
// made it, and after that his own first one is a Nice_Kill. The four seconds between let the first
// medal pass.
TEST_F(HudTest, ADeathmatchHasOneFirstKill) {
    StartMatch(ModeIndex_DeathMatch);
    Kill(Foe2, Foe, kBody);
    EXPECT_EQ(Medal(), "First_Kill");
    stage.Advance(4);
    Kill(Foe, Me, kBody);
    EXPECT_EQ(Medal(), "Nice_Kill");
}

TEST_F(HudTest, KillsAreListedInTheirOrder) {
    constexpr int kNoWeapon = 0;
    StartMatch(ModeIndex_TeamDeath);
    const auto list = HudElement<NHUDKillMessage>();
    for (const int victim : {Mate, Foe, Me}) {  // the third gets the line of the first, which has gone
        // The arguments are the victim, the weapon and the killer. Rail_Rat falls at 0 seconds,
        // Mira at 0.7 and Heron_7 at 1.4, all by Sidekick.
        list->OnMsgSCDie(victim, kRifle, Foe2);
        stage.Advance(0.7);
    }
    // Nobody else took part: victim and killer are the same and there is no weapon. The place of
    // the killer then stays empty, which gives "-Sidekick".
    list->OnMsgSCDie(Foe2, kNoWeapon, Foe2);
    std::vector<std::string> lines;
    // The lines are read in the order of the children. A line that is used again must therefore
    // move behind the older ones, or Heron_7 would stand before Mira.
    for (const auto& line : list->KillMessageRoot->Owner().Children())
        if (line->IsActive())
            lines.push_back(line->Child("killer")->Get<Label>()->text + "-" +
                            line->Child("killed")->Get<Label>()->text);
    EXPECT_EQ(lines, (std::vector<std::string>{"Sidekick-Mira", "Sidekick-Heron_7", "-Sidekick"}));
}

// A call closes the menu, and calls in quick succession are refused with a line of their own in
// place of the call. The second half shows that death closes the menu and disables its button.
TEST_F(HudTest, CallsAreLimited) {
    StartMatch(ModeIndex_TeamDeath);
    mode->GetGamePlayer()->SetDeadState(false);
    // Makes one call and returns the two chat lines that can be seen after it. The menu is opened
    // only if it is closed, since the button could otherwise close it instead.
    const auto call = [this](int which) {
        if (!FindObject("calls")->IsActive()) HudElement<NHUDMobileInputUI>()->OnRadioButton();
        HudElement<NHUDMobileRadioMessage>()->InputPlayRadioSoundKey(which);
        stage.RunFrames(1);
        return VisibleText("line0") + VisibleText("line1");
    };
    EXPECT_NE(call(0).find("Roger"), std::string::npos);
    EXPECT_FALSE(FindObject("calls")->IsActive());
    stage.Advance(1);
    // One second after the first call both attempts are refused, so "Negative" must not appear.
    // After another 3.1 seconds the same call goes through.
    EXPECT_EQ(call(1).find("Negative"), std::string::npos);
    EXPECT_NE(call(1).find("Too many"), std::string::npos);
    stage.Advance(3.1);
    EXPECT_NE(call(1).find("Negative"), std::string::npos);
    HudElement<NHUDMobileInputUI>()->OnRadioButton();
    mode->GetGamePlayer()->SetDeadState(true);
    stage.Advance(0.2);
    EXPECT_FALSE(FindObject("calls")->IsActive()) << "they would cover who it was";
    EXPECT_FALSE(FindObject("common/radio")->Get<Button>()->IsEnabled()) << "nobody would hear him";
}

// Each line has its own 15 seconds. A new line neither prolongs the life of the older one nor
// takes away what has been said from the chat window.
TEST_F(HudTest, WhatWasSaidGoesOnceItWasReadWhateverComesAfterIt) {
    StartMatch(ModeIndex_AIRaid);
    const auto say = [](const char* line) {
        MatchEvents::Instance().chatMessageAdded(line, ChattingType::SystemMessage);
    };
    const auto shown = [this] {
        stage.RunFrames(1);
        return VisibleText("line0") + "|" + VisibleText("line1");
    };
    say("Dirk has fallen");
    stage.Advance(10);
    say("Mira has fallen");
    EXPECT_EQ(shown(), "Dirk has fallen|Mira has fallen");
    // The first line is now 15 seconds old and goes; the second is 5 seconds old and moves up into
    // its place.
    stage.Advance(5);
    EXPECT_EQ(shown(), "Mira has fallen|");
    // Three lines would now be alive, but there is room for two. The oldest of them is pushed out
    // ten seconds before its time.
    say("Dirk is back"), say("The gate is open");
    EXPECT_EQ(shown(), "Dirk is back|The gate is open") << "there is room for two";
    stage.Advance(15);
    EXPECT_EQ(shown(), "|");
    HudElement<NHUDMobileChatting>()->ShowChatting();
    EXPECT_NE(VisibleText("matchLines/lines").find("Dirk has fallen"), std::string::npos)
        << "to be read again";
    EXPECT_EQ(shown(), "|") << "not twice";
}

// Enter opens the chat, sends what is written and, if there is nothing to send, closes it. Sending
// leaves it open, and a whisper keeps its recipient until the chat is closed.
TEST_F(HudTest, EnterOpensTheChatAndClosesIt) {
    StartMatch(ModeIndex_TeamDeath);
    GameRoom::currentRoomInfo().RN = 12;  // it has teams
    const auto chat = HudElement<NHUDMobileChatting>();
    const auto enter = [&] {  // as the program passes it on
        // One press does one of two things: an open field is submitted, a closed chat gets the
        // key. If the key reached both, the press that closes the chat could open it again at
        // once.
        chat->isChattingShow ? chat->_TextInput->Submit() : stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        QivInputManager::OnUpdate();
        stage.SendKey(keys::Return, false);
        stage.Advance(0.3);
    };
    mode->GetGamePlayer()->SetDeadState(false);
    HudElement<NHUDMobileInputUI>()->OnRadioButton();
    EXPECT_TRUE(FindObject("calls")->IsActive());
    enter();
    EXPECT_TRUE(chat->isChattingShow);
    EXPECT_FALSE(FindObject("calls")->IsActive()) << "they would lie on it";
    for (const char* line : {"Hello", "/w Mira hello"}) {
        chat->_TextInput->text = line;
        enter();
        EXPECT_TRUE(chat->isChattingShow) << "for the next one";
    }
    EXPECT_EQ(VisibleText("writing/to"), "Mira") << "she hears that one, too";
    // A whisper without words counts as empty, with or without the blank at its end. The chat
    // closes, and when it opens again neither the text nor Mira as recipient is left over.
    for (const char* line : {"", "/w Mira ", "/w Mira"}) {
        chat->_TextInput->text = line;
        enter();
        EXPECT_FALSE(chat->isChattingShow) << line;
        enter();
        EXPECT_TRUE(chat->isChattingShow);
        EXPECT_EQ(chat->_TextInput->text, "") << "it may be for all";
        EXPECT_NE(VisibleText("writing/to"), "Mira");
    }
    // Nobody has written anything for 15 seconds, so the chat closes by itself.
    stage.Advance(15.2);
    EXPECT_FALSE(chat->isChattingShow);

    chat->SwitchChatType();
    EXPECT_EQ(ChattingManager::Instance().CurrentChattingType(), ChattingType::GroupMessage);
    // The type of the chat is kept by ChattingManager, which is still there when the HUD has left.
    // The HUD therefore has to put it back to the normal one as it goes.
    chat->ExitWorld();
    EXPECT_EQ(ChattingManager::Instance().CurrentChattingType(), ChattingType::NormalMessage)
        << "in the lobby nobody would hear him";
}

// While the menu or its options are open, Tab and Enter must do nothing. The same holds for Escape
// while the line about reconnecting is shown.
TEST_F(HudTest, KeysOpenNothingInPlaceOfTheMenuOrItsOptions) {
    StartMatch(ModeIndex_TeamDeath);
    // Looks after the press and after the release and remembers whether the window was open at
    // either moment. The table is open only while Tab is held, so a single look at the end would
    // miss it.
    const auto opens = [&](int key, const char* what) {
        bool isOpen = false;
        for (const bool down : {true, false}) {
            stage.SendKey(key, down);
            stage.RunFrames(1);
            QivInputManager::OnUpdate();
            isOpen |= FindObject(what)->IsActive();
        }
        return isOpen;
    };
    // The line stays as long as this handle is held; reset() takes it away.
    auto line = SubLoading::ShowReconnecting();
    stage.RunFrames(1);
    EXPECT_FALSE(opens(keys::Escape, "menu/choices")) << "no finger could close it";
    line.reset();
    stage.RunFrames(1);
    // The steps build on each other: pause opens the menu, its button leads to the options, and
    // "page/done" leaves both closed. Enter is tried after Tab, because in the last pass it opens
    // the chat and leaves it open.
    for (const auto& [button, isFree] :
         {std::pair("pause", false), {"buttons/options", false}, {"page/done", true}}) {
        Tap(button);
        EXPECT_EQ(opens(keys::Tab, "table/board"), isFree) << button;
        EXPECT_EQ(opens(keys::Return, "writing"), isFree) << button;
    }
}

// An observer's help closes at his first key, but not at one pressed while the HUD is still
// hidden, when he cannot have read it. 'h' brings it back.
TEST_F(HudTest, AWatchersHelpGoesOnceItWasSeen) {
    GameRoom::sData().Set(MyInfo::Instance().UKey, {}).TI = 2;
    StartMatch(ModeIndex_TeamDeath, 2);
    const auto press = [&](int key) {
        for (const bool down : {true, false})
            stage.SendKey(key, down), stage.RunFrames(1), QivInputManager::OnUpdate();
    };
    const auto help = FindObject("watching/all/help");
    for (const int key : {keys::Escape, keys::Tab}) {
        MatchEvents::Instance().hudVisibilityChanged(false);  // it still loads
        press(key);
        EXPECT_TRUE(help->IsActive());
        MatchEvents::Instance().hudVisibilityChanged(true);
        press(key);
        EXPECT_FALSE(help->IsActive());
        press('h');
    }
    // The loop ended with help open again. The first Escape closes it, the second opens the menu,
    // and 'h' must then leave the menu in front.
    press(keys::Escape);
    press(keys::Escape);
    press('h');
    EXPECT_TRUE(FindObject("menu/choices")->IsActive()) << "help comes in place of nothing else";
}

// To read what was said before, and to say it to others.
TEST_F(HudTest, AFingerInTheChatLeavesItOpen) {
    using enum Touch::Phase;
    StartMatch(ModeIndex_TeamDeath);
    GameRoom::currentRoomInfo().RN = 12;  // it has teams
    const auto chat = HudElement<NHUDMobileChatting>();
    for (int line = 0; line < 20; ++line)
        MatchEvents::Instance().chatMessageAdded("line " + std::to_string(line), ChattingType::NormalMessage);
    // One finger goes down, moves by drag pixels and goes up, with 0.2 seconds after each step. A
    // drag of 0 makes it a tap, so the same helper both presses and scrolls.
    const auto touch = [&](const char* on, float drag) {
        const glm::vec2 place = TestApp::CentreInPixels(*FindObject(on));
        stage.SendTouch(1, Down, place), stage.Advance(0.2);
        stage.SendTouch(1, Moved, place + glm::vec2(0, drag)), stage.Advance(0.2);
        stage.SendTouch(1, Up, place + glm::vec2(0, drag)), stage.Advance(0.2);
    };
    const auto showsNewest = [&] {
        return VisibleText("matchLines/lines").find("line 19") != std::string::npos;
    };
    chat->ShowChatting();
    touch("writing/to", 0);
    EXPECT_EQ(ChattingManager::Instance().CurrentChattingType(), ChattingType::GroupMessage);
    // Dragging the text scrolls to older lines and takes neither the chat nor the focus of its
    // field away. The tap beside it that follows closes the chat, and opening it anew leads back
    // to the newest line.
    touch("writing/back", -100);
    EXPECT_TRUE(chat->isChattingShow && chat->_TextInput->IsFocused());
    EXPECT_FALSE(showsNewest());
    touch("live/look", 0);
    EXPECT_FALSE(chat->isChattingShow);
    chat->ShowChatting();
    EXPECT_TRUE(showsNewest());
}

// Return is still down when the question has gone and the match looks at its keys in the same
// frame. Because the question has consumed the key, the chat must not open, so TryConsumeKey() has
// to come before OnUpdate().
TEST_F(HudTest, EnterAnswersAQuestionAndLeavesTheChatClosed) {
    StartMatch(ModeIndex_TeamDeath);
    PopupManager::Token question;
    question.Acquire();
    stage.Advance(0.4);
    stage.SendKey(keys::Return, true);
    stage.RunFrames(1);
    EXPECT_TRUE(question.TryConsumeKey(keys::Return));
    question.Release();
    QivInputManager::OnUpdate();
    EXPECT_FALSE(HudElement<NHUDMobileChatting>()->isChattingShow);
}

// Leads a beginner through moving, looking, firing and reloading. A hint is shown while its deed
// is due and goes once it is done; being dead, or busy with an action, hides them all.
TEST_F(HudTest, ANewcomerIsToldWhatHeHasNotDone) {
    StartMatch(ModeIndex_TeamDeath);
    const auto me = mode->GetGamePlayer();
    GameWeaponSlotMgr& slots = *PlayerAt(Me)->weaponSlotMgr;
    // He needs a gun in the slot he uses, since the hints about firing and reloading depend on its
    // ammunition.
    const auto gun = slots.Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30);
    slots.curSlot = eEquipSlot::WEAPONSLOT_MAIN_1;
    // The hints name keys such as W A S D, which they would not do for somebody who plays by
    // touch.
    Controls::Instance().usesTouch = false;
    // Repeats a deed six times, 0.1 seconds apart, and returns the hint that stands after these
    // 0.6 seconds. The deed gets the number of the step, so that a position or an angle can grow
    // from call to call.
    const auto told = [&](const std::function<void(int)>& does) {
        for (int i = 0; i < 6; ++i) does(i), stage.Advance(0.1);
        return VisibleText("first steps/foot/words");
    };
    const auto nothing = [](int) {};
    EXPECT_EQ(told(nothing), "") << "the dead learn nothing";
    me->SetDeadState(false);
    EXPECT_NE(told(nothing).find("W A S D"), std::string::npos);
    EXPECT_EQ(told([&](int i) { me->Owner().SetPosition({i, 0, 0}); }).find("W A S D"), std::string::npos);
    // Turns the view by 5 degrees at each step, 25 in all, which counts as having looked around.
    told([&](int i) { me->cameraLookRotation = FromEuler({0, 5.0f * static_cast<float>(i), 0}); });
    EXPECT_NE(told(nothing).find("111205"), std::string::npos) << "nobody is there yet: he can jump";
    // Puts the camera 20 units before the enemy's eyes, looking at him. An enemy in sight is what
    // brings up the hint about firing.
    stage.world.Find("eye")->SetPosition(PlayerAt(Foe)->GetEyePos() - glm::vec3(0, 0, 20));
    EXPECT_NE(told(nothing).find("111207"), std::string::npos) << "how to fire";
    // The ammunition falls from 29 to 24, which shows that he fires. So much is left that the hint
    // about reloading does not come yet; at 12 it does.
    EXPECT_EQ(told([&](int i) { gun->CurAmmo = 29 - i; }), "") << "there is no need to reload";
    gun->CurAmmo = 12;
    EXPECT_NE(told(nothing).find("R[-]"), std::string::npos);
    HudElement<NHUDProgressBar>()->ShowProgress("Planting", 10, {});
    EXPECT_EQ(told(nothing), "") << "on a phone it would stand over what he does";
    HudElement<NHUDProgressBar>()->Hide();
    EXPECT_NE(told(nothing).find("R[-]"), std::string::npos);

    // Initialising the hints again must not make them forget: with a full gun nothing is due,
    // although he neither moves nor turns in this match.
    HudElement<NHUDFirstSteps>()->OnInit();  // another match
    gun->CurAmmo = 30;
    EXPECT_EQ(told(nothing), "") << "what he has done once he knows";
}

// Whatever opens or closes behind it.
TEST_F(HudTest, ThePointerIsThereAsLongAsSomethingNeedsIt) {
    GameData::SetItemInfoTable(R"([{"ID":1200000006,"LinkID":200000006}])");
    ItemManager::fixedItemIds() = {0, 0, 0, 0, 0, 1200000006};
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin), 2);
    StartMatch(ModeIndex_AIRaid);
    const auto client = stage.world.Find<QivClient>();
    const auto chat = HudElement<NHUDMobileChatting>();
    const auto menu = HudElement<NHUDGameMenu>();
    const auto revival = HudElement<NHUDZombieReviveMenu>();
    PopupManager::Token popup;
    // Pairs of what makes the pointer necessary and what ends it: the menu, the options, the
    // question of the raid, a popup, and a client that is not started.
    const std::pair<std::function<void()>, std::function<void()>> cases[] = {
        {[&] { menu->Show(); }, [&] { menu->Hide(); }},
        {[&] { HudElement<NHUDOption>()->Show(); }, [&] { HudElement<NHUDOption>()->Hide(); }},
        {[&] { revival->ShowRevivePopup(10); }, [&] { revival->HidePopups(); }},
        {[&] { popup.Acquire(); }, [&] { popup.Release(); }},
        {[&] { client->IsStart = false; }, [&] { client->IsStart = true; }}};
    // The lock is set during a frame, so one has to run before it is read.
    const auto hasPointer = [&] { return stage.RunFrames(1), !Controls::Instance().isCursorLocked; };
    client->IsStart = true;
    GameModeAdapter::Instance().Clear();  // only its HUD is left
    EXPECT_FALSE(hasPointer());
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(i);
        const auto& [open, close] = cases[i];
        // The chat opens first and closes while the other one is still open. If closing it simply
        // locked the pointer, the one left would be without; the pointer may go only with the last
        // that needs it.
        chat->ShowChatting();
        EXPECT_TRUE(hasPointer());
        open();
        chat->HideChatting();
        EXPECT_TRUE(hasPointer());
        close();
        EXPECT_FALSE(hasPointer());
    }
}

// In any order, by any finger: what is seen, the pointer and Escape agree.
TEST_F(HudTest, OneWindowLiesInFrontWhateverIsOpened) {
    // Does 3000 random deeds in each of two modes and checks the same three rules after each.
    // Single cases could not cover the orders in which windows open, close and replace each other.
    GiveTwoRevivalCoins();
    // These can be looked at while the pointer stays locked, unlike the others.
    const char* const glances[] = {"table/board", "raid table/board", "calls"};
    const char* const others[] = {"menu/choices", "page", "offer", "writing"};  // take the pointer
    // Lists the open windows in the order of the names, each followed by a semicolon. Counting the
    // semicolons therefore counts the windows.
    const auto seen = [this](const auto& names) {
        std::string all;
        for (const char* name : names) all += FindObject(name)->IsActive() ? std::string(name) + "; " : "";
        return all;
    };
    for (const auto kind : {ModeIndex_TeamDeath, ModeIndex_AIRaid}) {
        StartMatch(kind);
        Define::QivClient()->SetEnabled(false);  // or the match would go on
        const auto frames = [&](int count) {
            for (; count > 0; --count) {
                stage.RunFrames(1);
                QivInputManager::OnUpdate();
                // The client is disabled, so the loop sets the lock itself, from what the HUD asks
                // for.
                Controls::Instance().isCursorLocked = !MatchEvents::Instance().needsCursor();
            }
        };
        const auto key = [&](int code) {  // as the program passes it on
            const auto field = HudElement<NHUDMobileChatting>()->_TextInput;
            // A focused field takes Enter as its submission and swallows the other keys as text.
            // Escape alone still reaches the match.
            if (code == keys::Return && field->IsFocused()) return field->Submit();
            if (field->IsFocused() && code != keys::Escape) return;
            stage.SendKey(code, true), frames(1);
            stage.SendKey(code, false), frames(1);
        };
        const auto touch = [&](const char* name) {
            if (FindObject(name)->IsActive()) stage.Tap(FindObject(name)->Get<Widget>());
        };
        const auto revival = HudElement<NHUDZombieReviveMenu>();
        // Tab is not pressed and released in one deed but changes with each. Other deeds can thus
        // happen while it is held.
        bool holdsTab = false;
        std::string done;
        const std::pair<const char*, std::function<void()>> deeds[] = {
            {"Enter", [&] { key(keys::Return); }},
            {"Escape", [&] { key(keys::Escape); }},
            {"Z", [&] { key('z'); }},
            {"X", [&] { key('x'); }},
            {"Tab", [&] { stage.SendKey(keys::Tab, holdsTab = !holdsTab); }},
            {"pause", [&] { touch("pause"); }},
            {"options", [&] { touch("buttons/options"); }},
            {"done", [&] { touch("page/done"); }},
            {"write", [&] { touch("common/write"); }},
            {"radio", [&] { touch("common/radio"); }},
            {"list", [&] { touch("common/list"); }},
            {"beside", [&] { touch("live/look"); }},
            {"falls", [&] { mode->GetGamePlayer()->SetDeadState(true); }},
            {"asked",
             [&] {
                 // The question belongs to the raid alone. It is given so much time that it hardly
                 // ends by itself, and goes when it is answered or when "back" hides it.
                 if (kind == ModeIndex_AIRaid) revival->ShowRevivePopup(99999);
             }},
            {"back", [&] { mode->GetGamePlayer()->SetDeadState(false), revival->HidePopups(); }},
            {"waits", [&] { frames(60); }}};
        // Stops at the first failure, so the trace ends with the deed that broke a rule.
        for (int step = 0; step < 3000 && !HasFailure(); ++step) {
            const auto& [name, deed] = deeds[Random::Instance().NextInt(0, std::ssize(deeds))];
            // Keeps the latest deeds for the message of a failure. Once the text is longer than
            // 200 characters, each step cuts the oldest word off at the first blank before adding
            // the new one.
            done = done.substr(done.size() > 200 ? done.find(' ') + 1 : 0) + name + " ";
            SCOPED_TRACE(done);
            deed();
            frames(8);  // a chat that was left closes by itself
            const std::string needPointer = seen(others), all = seen(glances) + needPointer;
            // One window at most may be open, with one exception: a player who is asked about his
            // revival may write at the same time. The text is compared literally, so it depends on
            // "offer" standing before "writing" in the list above.
            EXPECT_TRUE(std::ranges::count(all, ';') <= 1 || all == "offer; writing; ") << all;
            EXPECT_EQ(Controls::Instance().isCursorLocked, needPointer.empty()) << all;
            EXPECT_EQ(bool(NHUDManager::instance()->FrontWindow()), !all.empty()) << all;
        }
        // The HUD of this mode has to go before StartMatch() makes the next one, or names would be
        // looked up among the objects of both.
        DestroyNow(&NHUDManager::instance()->Owner());
    }
}

// Menu and options replace each other. Escape in the options goes back one step to the menu and
// does not close both, and the pause button does the same.
TEST_F(HudTest, EscapeLeadsFromTheOptionsToTheMenu) {
    StartMatch(ModeIndex_TeamDeath);
    const auto menu = HudElement<NHUDGameMenu>();
    menu->Show();
    Tap("buttons/options");
    EXPECT_FALSE(menu->IsShown());
    stage.SendKey(keys::Escape, true);
    stage.RunFrames(1);
    EXPECT_TRUE(menu->IsShown());
    EXPECT_FALSE(HudElement<NHUDOption>()->UiRoot->IsLocallyActive());

    Tap("buttons/options");
    Tap("pause");  // it stays beside them
    EXPECT_TRUE(menu->IsShown());
    EXPECT_FALSE(HudElement<NHUDOption>()->IsShown());
}

// The question whether to leave closes by itself when the match ends, and the button no longer
// asks it afterwards.
TEST_F(HudTest, NobodyIsAskedWhetherHeLeavesOnceItIsOver) {
    // The layout is read from the sources and added to the built-in bundle under the name of the
    // popup, before anything asks for it.
    auto popup = std::make_shared<Template>();
    popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
    const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", popup);
    StartMatch(ModeIndex_TeamDeath);
    HudElement<NHUDGameMenu>()->Onclick_ExitButton();
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    ReceivePush("SYNC_GAME_END", "{}");
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    HudElement<NHUDGameMenu>()->Onclick_ExitButton();
    EXPECT_FALSE(PopupManager::IsShowingPopup());
}

// Options are not sent with each move of a slider but once, when they are left. If the HUD goes
// while they are still open, it has to send them itself. The lobby is connected first, so that the
// request has somewhere to go.
TEST_F(HudTest, ItsEndDoesNotForgetHowFastTheViewTurns) {
    using namespace QivSignalR;
    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, {}, {}, {});
    stage.RunFrames(1);
    StartMatch(ModeIndex_TeamDeath);
    const auto options = HudElement<NHUDOption>();
    options->Show();
    options->_Turning.at(0)->Set(0.8f);
    EXPECT_EQ(CountRequests("UPDATE_GAME_OPTION"), 0) << "he may still change it";
    NHUDManager::instance()->ExitWorld();
    EXPECT_EQ(CountRequests("UPDATE_GAME_OPTION"), 1);
}

TEST_F(HudTest, AWeaponOnTheGroundIsTakenOnce) {
    StartMatch(ModeIndex_TeamDeath);
    mode->GetGamePlayer()->SetDeadState(false);
    const auto prompt = HudElement<NHUDWeaponChange>();
    int asked = 0;
    // The handler answers whether the weapon was taken: false at the first call, true at the
    // second. The prompt must stay after a refusal and go after a success.
    prompt->ShowWeaponChange([&] { return ++asked > 1; }, kRifle);
    stage.Advance(0.3);
    EXPECT_EQ(VisibleText("take/name"), "Heron Rifle");
    // Names another weapon than the one offered, so the prompt has to stay.
    prompt->HideWeaponChange(99);
    // From here the test decides about the pointer, and the client does not set it again. While it
    // is free a tap is not passed on; with the pointer locked it is.
    Define::QivClient()->SetEnabled(false);
    Tap("take");
    EXPECT_EQ(asked, 0) << "beside an open menu";
    Controls::Instance().isCursorLocked = true;
    Tap("take");
    EXPECT_TRUE(FindObject("take")->IsActive()) << "it was refused";
    Tap("take");
    stage.Advance(0.3);
    EXPECT_FALSE(FindObject("take")->IsActive());
    EXPECT_EQ(asked, 2);
}

// The finger that touched first keeps the stick until it is lifted. A second one that lands in the
// same area neither moves the stick nor releases it when it goes up.
TEST_F(HudTest, OneThumbSteers) {
    StartMatch(ModeIndex_TeamDeath);
    const auto thumbs = HudElement<NHUDMobileInputUI>();
    using enum engine::Touch::Phase;
    stage.SendTouch(1, Down, {200, 200});
    stage.SendTouch(1, Moved, {220, 200});
    stage.SendTouch(1, Moved, {220, 200});
    stage.SendTouch(1, Moved, {220, 500});
    stage.SendTouch(2, Down, {300, 300});
    stage.SendTouch(2, Moved, {340, 100});
    stage.SendTouch(2, Moved, {340, 90});
    EXPECT_FLOAT_EQ(thumbs->_stickPower, 1);
    // The finger has gone 300 pixels along and 20 aside, but the stick stops at about 90.
    EXPECT_NEAR(thumbs->_stickDir.y, 90, 0.5) << "as far as its base reaches";
    stage.SendTouch(2, Up, {340, 90});
    EXPECT_FLOAT_EQ(thumbs->_stickPower, 1);
    stage.SendTouch(1, Up, {220, 500});
    EXPECT_FLOAT_EQ(thumbs->_stickPower, 0);
}

// The hearts and numbers are ordered by his own team, which a push can still change after the HUD
// has been set up.
TEST_F(HudTest, CountsWhoIsLeftFromHisOwnSide) {
    StartMatch(ModeIndex_Eliminate);
    const auto left = HudElement<NHUDRemainPlayer>();
    left->SetTeam();
    EXPECT_TRUE(FindObject("redHeart")->IsLocallyActive());
    ReceivePush("SYNC_ENTER_MY_INFO", R"({"charIndex":0,"team":1})");
    EXPECT_TRUE(FindObject("blueHeart")->IsLocallyActive() && !FindObject("redHeart")->IsLocallyActive());
    // The arguments are red and blue, not own and others. He is in team 1 by now, so 3 and 2 are
    // read as "2:3".
    left->SetTeamRemain(3, 2);
    left->Show();
    EXPECT_EQ(VisibleText("living/own") + ":" + VisibleText("living/others"), "2:3");

    const auto notice = HudElement<NHUDNotice>();
    // Set before the notice is shown. The first time that can be seen is a second more, 05:00, and
    // from then on times are shown as they come.
    notice->SetTimeCount("04:59");
    notice->Show();
    EXPECT_EQ(VisibleText("notice/time"), "05:00") << "nobody saw the other one";
    notice->SetTimeCount("04:58");
    EXPECT_EQ(VisibleText("notice/time"), "04:58");
}

// A mark belongs to an object and follows it on the screen. AddTraceDropItem() returns the number
// by which RemoveMark() takes it away; the object of the mark then goes altogether and is not just
// hidden.
TEST_F(HudTest, MarksFollowItemsUntilTheyAreTaken) {
    StartMatch(ModeIndex_TeamDeath);
    const auto marks = HudElement<NHUDObjectMarkeManager>();
    const auto ahead = Create("ahead"), behind = Create("behind");
    ahead->SetPosition({0, 0, 10});
    behind->SetPosition({0, 0, -10});
    const int first = marks->AddTraceDropItem("HUD_C4", ahead);
    marks->AddTraceDropItem("HUD_B", behind);
    stage.Advance(0.3);
    EXPECT_TRUE(FindObject("marks/HUD_C4")->IsActive());
    EXPECT_FALSE(FindObject("marks/HUD_B")->IsActive()) << "nobody has eyes in his back";
    const float before = FindObject("marks/HUD_C4")->Global().position.x;
    ahead->SetPosition({1, 0, 10});
    // One short wait must be enough for the mark to move to the right with its item.
    stage.Advance(0.04);
    EXPECT_GT(FindObject("marks/HUD_C4")->Global().position.x, before) << "it lags behind whoever turns";
    marks->RemoveMark(first);
    stage.Advance(0.3);
    EXPECT_FALSE(FindObject("marks/HUD_C4"));
}

// The blow swings the view by 0.1 radians, about 5.7 degrees, within one second. At 0.3 seconds it
// is fully out, at 0.65 half of the way back, since 0.35 of the remaining 0.7 have passed, and at
// 1.15 it is over.
TEST_F(HudTest, ABlowSwingsTheViewOutAndBack) {
    StartMatch(ModeIndex_TeamDeath);
    const auto rifle = Owned<PlayerWeapon>(new PlayerWeapon);
    rifle->Initialize(kRifle);
    GamePlayer& me = *mode->GetGamePlayer();
    me.SetCurWeapon(rifle.get());
    me.KnifeAttactCameraWave(90, 0.1f, 1);
    std::vector<float> seen;
    for (const double wait : {0.3, 0.35, 0.5}) {
        stage.Advance(wait);
        me.UpdateRotation(0, 0, 0);
        // Brings the angle between -180 and 180, so that 359.9 degrees is read as -0.1 and can be
        // compared with zero.
        seen.push_back(std::remainder(ToEuler(me.cameraLookRotation).y, 360.0f));
    }
    EXPECT_NEAR(seen[0], glm::degrees(0.1f), 0.5f) << "the way out takes less than the way back";
    EXPECT_NEAR(seen[1], glm::degrees(0.05f), 0.5f);
    EXPECT_NEAR(seen[2], 0, 0.001f);
}

TEST_F(HudTest, TheDeadLookDownFromTheirEyesToWhereTheyFall) {
    StartMatch(ModeIndex_TeamDeath);
    PlayerAt(Me)->CreateGvViewer();
    // He falls along x, which is a turn of 90 degrees. The camera takes its direction from this
    // fall; it looks 80 degrees down, and the body right below would give it no direction to turn
    // to.
    PlayerAt(Me)->deathFallDirection = {1, 0, 0};
    auto& cameras = GameCameraManager::Instance();
    cameras.SetCameraMode(GameCameraManager::CameraState::DeadCam);
    cameras.Update();
    const Pose& eye = World::current->Find("eye")->Global();
    EXPECT_EQ(eye.position, PlayerAt(Me)->GetEyePos());
    EXPECT_NEAR(ToEuler(eye.rotation).y, 90, 0.01f) << "though his body is right below";
    EXPECT_NEAR(ToEuler(eye.rotation).x, 80, 1);
}

TEST_F(HudTest, TheArrowsOfTheDeadDontFollowTheirFall) {
    StartMatch(ModeIndex_TeamDeath);
    PlayerAt(Foe)->CreateGvViewer();
    // Ten to the right and ten below. The height must not change the arrow, which points straight
    // to the right at -90 degrees.
    PlayerAt(Foe)->GetTrans()->SetPosition({10, -10, 0});
    HudElement<NHUDHitEffect>()->ShowDamageArrow(Foe);
    const auto turned = [&](float eyes) {
        World::current->Find("eye")->SetRotation(FromEuler({0, eyes, 0}));
        stage.Advance(0.04);
        return std::remainder(ToEuler(FindObject("arrows")->Children().back()->Global().rotation).z, 360.0f);
    };
    EXPECT_NEAR(turned(0), -90, 0.1f);
    EXPECT_NEAR(turned(90), 0, 0.1f);
    // A living player would now see the arrow at 90 degrees, as he has turned by another 90. For
    // the dead it stays at the 0 it had.
    PlayerAt(Me)->IsDead = true;
    EXPECT_NEAR(turned(180), 0, 0.1f);
}

// Changing the watched player clears the wounds, the arrows and the flash of the one before. In
// the second pass the first three checks would fail if anything shown for Me were still there for
// Mate.
TEST_F(HudTest, WoundsStayWithWhoeverHasThem) {
    StartMatch(ModeIndex_TeamDeath);
    auto& cameras = GameCameraManager::Instance();
    for (const int who : {Mate, Foe}) PlayerAt(who)->CreateGvViewer();
    for (const int who : {Me, Mate}) {
        cameras.SetPlayer(who, GameCameraManager::CameraState::ObserveGV);
        EXPECT_EQ(FindObject("hits/red")->Get<Widget>()->alpha, 0);
        EXPECT_FALSE(FindObject("arrows")->Children().back()->IsActive());
        EXPECT_FALSE(FindObject("flash/all")->IsActive());
        HudElement<NHUDHitEffect>()->ShowHitScreen(who, 50);
        HudElement<NHUDHitEffect>()->ShowDamageArrow(Foe);
        EXPECT_EQ(FindObject("hits/red")->Get<Widget>()->alpha, 1);
        EXPECT_TRUE(FindObject("arrows")->Children().back()->IsActive());
        MatchEvents::Instance().playerBlinded(8);
        EXPECT_TRUE(FindObject("flash/all")->IsActive());
    }
    MatchEvents::Instance().localPlayerSpawned();
    EXPECT_FALSE(FindObject("flash/all")->IsActive()) << "a new life begins with clear eyes";
}

// Follows two weak flashes, one while he is quite blind and one as he already sees again. The
// first must not shorten the strong one, the second has to make all white once more.
TEST_F(HudTest, AWeakFlashDoesNotClearTheEyesOfTheBlind) {
    StartMatch(ModeIndex_TeamDeath);
    const auto white = [&](double seconds) {
        stage.Advance(seconds);
        return FindObject("flash/all")->IsActive() ? FindObject("flash/all/white")->Get<Widget>()->alpha : 0;
    };
    MatchEvents::Instance().playerBlinded(8.5f);
    EXPECT_EQ(white(1), 1);
    MatchEvents::Instance().playerBlinded(1);
    // 3.3 seconds after the strong flash it is still all white, although the weak one of one
    // second would be over by now. At 5.9 it has faded to half.
    EXPECT_EQ(white(2.3), 1);
    EXPECT_NEAR(white(2.6), 0.5f, 0.05f);
    MatchEvents::Instance().playerBlinded(1);
    EXPECT_EQ(white(0.3), 1) << "it blinds him anew";
    // 2.8 seconds after the last weak flash and 8.7 after the strong one of 8.5, so both are over.
    EXPECT_EQ(white(2.5), 0);
}

TEST_F(HudTest, AnObserverReadsTheNamesOfAllWhomHeSees) {
    StartMatch(ModeIndex_TeamDeath, 2);
    GameRoom::sData().Set(MyInfo::Instance().UKey, {}).TI = 2;
    NHUDManager::instance()->SetObserveHUD();
    GameCameraManager::Instance().currentPlayer = Me;
    AddPlayer("Briar")->team = 1;
    // For Rail_Rat, Mira, Sidekick and Briar in this order. Sidekick stands behind the camera and
    // is never named; Briar is the farthest, about 25.6 away, and so far aside that the list of
    // players covers him.
    const glm::vec3 places[] = {{0, 0, 10}, {0, 0, 20}, {0, 0, -10}, {16, 0, 20}};
    for (int i = 0; i < 4; ++i) {
        PlayerAt(Mate + i)->CreateGvViewer();
        PlayerAt(Mate + i)->GetTrans()->SetPosition(places[i]);
    }
    const auto names = [&] {  // from the farthest, each on its plate
        stage.Advance(0.5);
        std::string all;
        // The widgets come in the order in which they are drawn. A plate gives "_" and a label its
        // text, so "_Mira_Rail_Rat" shows that each name lies on its own plate and that the nearer
        // player is drawn later.
        for (const VisibleWidget& one : VisibleWidget::Find(~0u))
            if (one.widget->Owner().FindInAncestors<NHUDObjectMark>()) {
                const auto* label = dynamic_cast<const Label*>(one.widget);
                all += label ? label->text : "_";
            }
        return all;
    };
    EXPECT_EQ(names(), "_Mira_Rail_Rat") << "the list covers the last one";
    Tap("watching/corner/close");
    EXPECT_EQ(names(), "_Briar_Mira_Rail_Rat");
}

// The area is large enough to hold the player, so the name of the place stands below the map and
// takes room there as well.
TEST_F(HudTest, NoNameLiesOnTheMapOrOnThePlaceBelowIt) {
    const auto area = Create("area");
    area->Add<AreaPosName>()->areaName = 590;
    area->Add<BoxCollider>()->size = {90, 90, 90};
    StartMatch(ModeIndex_TeamDeath);
    for (const int who : {Me, Mate}) PlayerAt(who)->CreateGvViewer();
    const auto names = HudElement<NHUDPlayerHpBar>();
    names->OnPlayerIn(Mate);
    // Puts the mate 20 units away from the camera, exactly behind the middle of the given part of
    // the HUD, and tells whether his name can be seen there.
    const auto isRead = [&](const char* beside) {
        const glm::vec2 place = TestApp::CentreInPixels(*FindObject(beside));
        PlayerAt(Mate)->GetTrans()->SetPosition(GameCameraManager::Instance().GetScreenToWorldPoint(
            GameCameraManager::CameraType::GameCamera, {place, 20}));
        stage.Advance(0.3);
        return names->UiRoot->FindAllInDescendants<NHUDHpBarProp>().back()->PlayerName->alpha > 0;
    };
    EXPECT_TRUE(isRead("health/panel"));
    EXPECT_FALSE(isRead("minimap/area"));
    EXPECT_FALSE(isRead("minimap/mask"));
}

// The body stands in the zone all the time and never leaves it. The offer must therefore go
// because he is dead, and not wait for him to walk away.
TEST_F(HudTest, MachinesServeOnlyTheLiving) {
    StartMatch(ModeIndex_TeamDeath);
    const auto zone = Create("machine");
    zone->Add<TicketMachine>();
    zone->Add<BoxCollider>()->isTrigger = true;
    const auto body = Create("body");
    body->tag = "Player";
    body->Add<SphereCollider>();
    body->Add<RigidBody>()->isKinematic = true;
    for (const bool dead : {false, true}) {
        mode->GetGamePlayer()->SetDeadState(dead);
        stage.Advance(0.1);
        EXPECT_EQ(FindObject("use/touch")->IsActive(), !dead);
    }
}

TEST_F(HudTest, TheMapNamesThePlaceOfWhoeverIsWatched) {
    const auto area = Create("area");
    area->Add<AreaPosName>()->areaName = 590;
    // Reaches 10 to each side of the origin. He himself is inside and the mate at 30 is not, so
    // the name of the place goes as soon as the mate is watched.
    area->Add<BoxCollider>()->size = {20, 20, 20};
    StartMatch(ModeIndex_TeamDeath);
    PlayerAt(Mate)->CreateGvViewer();
    PlayerAt(Mate)->GetTrans()->SetPosition({30, 0, 0});
    stage.RunFrames(1);
    EXPECT_EQ(VisibleText("minimap/area"), "Red");
    GameCameraManager::Instance().currentPlayer = Mate;
    stage.RunFrames(1);
    EXPECT_EQ(VisibleText("minimap/area"), "");
}

// With nobody left to watch there is no own side to win or lose, so the result names the winning
// team.
TEST_F(HudTest, AnObserverReadsWhoHasWon) {
    StartMatch(ModeIndex_TeamDeath, 2);
    GameRoom::sData().Set(MyInfo::Instance().UKey, {}).TI = 2;
    ReceivePush("SYNC_GAME_END", R"({"winTeam":0})");  // the one whom he watched has left
    stage.Advance(0.6);
    EXPECT_EQ(VisibleText("end/all/won/text"), "Red wins");
}

// A winTeam of -1 means that neither side has won. It must not be taken for a victory of the
// others.
TEST_F(HudTest, ATrainingThatEndsEvenIsNoDefeat) {
    StartMatch(ModeIndex_BotMode_TD);
    ReceivePush("SYNC_GAME_END", R"({"winTeam":-1})");
    stage.Advance(0.6);
    EXPECT_TRUE(FindObject("end/all/draw")->IsActive());
    EXPECT_FALSE(FindObject("end/all/lost")->IsActive());
}

// The lists of an observer take the place of the order of players and of the chat. Neither a new
// message nor Enter may bring the chat up, not even in a mode without teams.
TEST_F(HudTest, NothingLiesOverAnObserversLists) {
    StartMatch(ModeIndex_DeathMatch, 2);
    NHUDManager::instance()->SetObserveHUD();
    MatchEvents::Instance().chatMessageAdded("Mira has left the match.", ChattingType::SystemMessage);
    stage.SendKey(keys::Return, true);
    stage.RunFrames(1);
    QivInputManager::OnUpdate();
    stage.Advance(0.3);
    EXPECT_TRUE(FindObject("lists/reds")->IsActive());
    for (const char* other : {"order/side", "line0", "writing"})
        EXPECT_FALSE(FindObject(other)->IsActive()) << other;
}

TEST_F(HudTest, TheMapShowsAWatcherAllOfTheBomb) {
    HaveAMap();
    StartMatch(ModeIndex_BombMatch, 2);
    const auto bomb = BombGameMode::Current();
    bomb->dropedC4 = Create("C4")->Add<C4Script>();
    bomb->dropedC4->Init();
    // What a watcher sees throughout: both sites and the bomb, in red. It must be the same while
    // the bomb lies on the ground and after it was planted and found.
    const std::map<std::string, int> all{{"blasting_A", 1}, {"blasting_B", 1}, {"icon_c4, red", 1}};
    ReceivePush("SYNC_DROP_C4_POS", R"({"CI":0,"Pos":{"vP":{"x":0,"y":1,"z":0}}})");
    EXPECT_EQ(Marks(), all);
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"CI":0,"SI":2,"bombTime":40,"Pos":{"x":5,"y":1,"z":7}})");
    ReceivePush("SYNC_FIND_OUT_C4", "{}");
    EXPECT_EQ(Marks(), all);
}

// For a player of team 1 the marks of the sites go once the planted bomb has been found, and the
// end of the round brings them back. A push about finding it that comes after that end is ignored.
TEST_F(HudTest, TheMapShowsBothSitesAgainOnceARoundIsOver) {
    HaveAMap();
    StartMatch(ModeIndex_BombMatch, 1);
    // Calls Marks() twice and so runs two frames. A missing key counts as 0.
    const auto sites = [] { return Marks()["blasting_A"] + Marks()["blasting_B"]; };
    EXPECT_EQ(sites(), 2);
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"SI":2,"bombTime":40})");
    ReceivePush("SYNC_FIND_OUT_C4", "{}");
    EXPECT_EQ(sites(), 0);
    ReceivePush("SYNC_ROUND_END", R"({"winTeam":0,"teamAScore":1})");
    EXPECT_EQ(sites(), 2);
    ReceivePush("SYNC_FIND_OUT_C4", "{}");
    EXPECT_EQ(sites(), 2) << "it was found too late";
}

// An enemy appears on the map when he takes part in a hit, whether he is the victim of a mate or
// shoots at the watched player. A respawn makes him unknown again. An observer who watches Me must
// see just what Me sees.
TEST_F(HudTest, TheMapShowsWhatTheWatchedPlayerKnows) {
    HaveAMap();
    for (const int myTeam : {0, 2}) {
        SCOPED_TRACE(myTeam);
        StartMatch(ModeIndex_TeamDeath, myTeam);
        using Seen = std::map<std::string, int>;
        const Seen mates{{"icon_updown", 1}, {"ping_icon", 1}},
            found{{"icon_updown", 1}, {"ping_icon", 1}, {"ping_icon, red", 1}};
        const auto shoot = [&](int victim, int attacker) {
            ReceivePush("SYNC_DAMAGE", Format(R"({"victimCharIndex":{0},"attackerIndex":{1},"health":50})",
                                              victim, attacker));
        };
        GameCameraManager::Instance().currentPlayer = Me;
        EXPECT_EQ(Marks(), mates);
        shoot(Foe, Mate);
        EXPECT_EQ(Marks(), found);
        PlayerAt(Foe)->OnRespawn({5, 0, 5}, {1, 0, 0, 0});
        EXPECT_EQ(Marks(), mates) << "nobody has seen him come back";
        shoot(Me, Foe2);
        EXPECT_EQ(Marks(), found);
        // The next pass starts a match of its own, and its marks must not be counted together with
        // those of this HUD.
        DestroyNow(&NHUDManager::instance()->Owner());
    }
}

TEST_F(HudTest, EachTeamHasItsSideOfTheScores) {
    StartMatch(ModeIndex_TeamDeath);
    const auto board = HudElement<NHUDTabBoard>();
    board->Show();
    const auto names = [](Grid& side) {
        std::string all;
        for (const auto& slot : side.Owner().FindAllInDescendants<NHUDTabPlayerSlot>(ObjectFilter::Active))
            all += slot->UserName->text + " ";
        return all;
    };
    EXPECT_EQ(names(*board->RedslotRoot), "Heron_7 Rail_Rat ");
    EXPECT_EQ(names(*board->BlueslotRoot), "Mira Sidekick ");
}

TEST_F(HudTest, AnEnemyIsNamedOnlyToWhoAimsAtHim) {
    StartMatch(ModeIndex_TeamDeath);
    const auto names = HudElement<NHUDPlayerHpBar>();
    PlayerAt(Me)->CreateGvViewer();
    for (const int who : {Mate, Foe}) {
        PlayerAt(who)->CreateGvViewer();
        // Mate stands 1 and Foe 2 units aside at a distance of 20. The enemy is close to the
        // middle, less than 6 degrees off, but not aimed at, so he stays without a name.
        PlayerAt(who)->GetTrans()->SetPosition({who, 0, 20});
        names->OnPlayerIn(who);
    }
    stage.Advance(0.3);
    std::string read;
    for (const auto& plate : names->UiRoot->FindAllInDescendants<NHUDHpBarProp>())
        if (plate->Owner().IsActive()) read += plate->PlayerName->text;
    EXPECT_EQ(read, "Rail_Rat");
}

// The name of a mate is shown as long as he is seen from outside. Once the camera is his own, the
// plate would lie right before the eyes and has to go.
TEST_F(HudTest, TheDeadReadNoNameOfTheMateWhoseEyesTheyUse) {
    StartMatch(ModeIndex_BombMatch);
    for (const int who : {Me, Mate}) PlayerAt(who)->CreateGvViewer();
    const auto names = HudElement<NHUDPlayerHpBar>();
    names->OnPlayerIn(Mate);
    const auto isNamed = [&] {
        stage.Advance(0.3);
        return names->UiRoot->FindAllInDescendants<NHUDHpBarProp>().back()->Owner().IsActive();
    };
    EXPECT_TRUE(isNamed());
    GameCameraManager::Instance().currentPlayer = Mate;
    EXPECT_FALSE(isNamed());
}

TEST_F(HudTest, ActionsAndBombsTakeTheirTime) {
    StartMatch(ModeIndex_BombMatch);
    HudElement<NHUDProgressBar>()->ShowProgress("Planting", 5, RecordingHandler("planted"));
    HudElement<NHUDBombTimer>()->StartCountdown(3, RecordingHandler("exploded"));
    stage.Advance(2.9);
    EXPECT_EQ(TakeCalledHandlers(), std::vector<std::string>());
    EXPECT_EQ(VisibleText("bar/what"), "Planting");
    stage.Advance(2.3);
    EXPECT_EQ(TakeCalledHandlers(), (std::vector<std::string>{"exploded", "planted"}));
    EXPECT_FALSE(FindObject("action/bar")->IsActive());
}

TEST_F(HudTest, WhoHasFallenSeesNothingThatBelongsToHisHealthAndHisMap) {
    StartMatch(ModeIndex_TeamDeath);
    // The last pass shows that all of it comes back with the next life.
    for (const bool isDead : {false, true, false}) {
        mode->GetGamePlayer()->SetDeadState(isDead);
        if (isDead) MatchEvents::Instance().localPlayerDied("Mira", kRifle);
        stage.RunFrames(1);
        for (const char* part : {"health/panel", "minimap/corner", "below the map/signal", "kill row/foot"})
            EXPECT_NE(FindObject(part)->IsActive(), isDead) << part;
    }
}

// Opens whatever can lie in the middle, then ends the match. The first loop makes sure that each
// part was really there, or its absence afterwards would prove nothing.
TEST_F(HudTest, TheResultHasTheMiddleOfTheScreenToItself) {
    StartMatch(ModeIndex_TeamDeath);
    mode->GetGamePlayer()->SetDeadState(true);
    MatchEvents::Instance().localPlayerDied("Mira", kRifle);  // by the last shot
    ReceivePush("SYNC_WAIT_OTHER_PLAYER", "{}");              // who never came back
    HudElement<NHUDMatchInfo>()->OnRecRoundStartReady(0, false);
    HudElement<NHUDProgressBar>()->ShowProgress("Planting", 5, {});
    HudElement<NHUDBombTimer>()->StartCountdown(30, {});  // and the others have left
    HudElement<NHUDOption>()->Show();
    const char* const before[] = {"death/all",  "start/all",      "round/all",
                                  "action/bar", "bomb timer/top", "options page/page"};
    for (const char* what : before) EXPECT_TRUE(FindObject(what)->IsActive()) << what;
    ReceivePush("SYNC_GAME_END", R"({"winTeam":1})");
    stage.Advance(0.3);
    for (const char* what : before) EXPECT_FALSE(FindObject(what)->IsActive()) << what;
}

// Pushes can still arrive after the HUD has been switched off. They must leave no trace in the
// log.
TEST_F(HudTest, WhoHasLeftHearsNothingMoreOfIt) {
    StartMatch(ModeIndex_TeamDeath);
    MatchEvents::Instance().hudActiveChanged(false);
    for (const auto& [push, json] : {std::pair("SYNC_DIE", R"({"charIndex":2,"killerIndex":3})"),
                                     {"SYNC_GAME_END", R"({"winTeam":1})"}}) {
        ReceivePush(push, json);
        EXPECT_EQ(stage.TakeLog(), "") << push;
    }
}

// Times from the servers may come late. While a clock runs, a value that would set it back to more
// time is ignored, and a smaller one is taken.
TEST_F(HudTest, ClocksGoByWhatCameInTime) {
    StartMatch(ModeIndex_BombMatch);
    const auto tell = [this](const std::string& push, const std::string& left) {
        ReceivePush(push, "{" + left + "}");
        stage.Advance(0.2);
    };
    tell("SYNC_ROUND_TIME", "\"roundTime\":250");
    EXPECT_EQ(VisibleText("scores/time"), "4 : 10") << "for who comes in while it waits for somebody";
    ReceivePush("SYNC_ROUND_START_READY", R"({"goalTime":300,"HBCI":-1})");
    ReceivePush("SYNC_ROUND_START", "{}");
    // After 290 and 0.2 seconds 289.8 are left. The late 293 is ignored, another 0.2 pass, and
    // 289.6 is read as 4 : 49. Had the 293 counted, it would be 4 : 52.
    for (const char* left : {"300", "290", "293"})
        tell("SYNC_ROUND_TIME", std::string("\"roundTime\":") + left);
    EXPECT_EQ(VisibleText("scores/time"), "4 : 49");
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"SI":1,"bombTime":140})");
    // The same for the bomb: 130 runs down to 129.6 while 133 is ignored. Both clocks must agree,
    // one as 2 : 09 and the other as 129.
    for (const char* left : {"130", "133"})
        tell("SYNC_GAME_REPLICATION_INFO", std::string("\"type\":2,\"value1\":") + left);
    EXPECT_EQ(VisibleText("scores/time"), "2 : 09");
    EXPECT_EQ(VisibleText("bomb timer/top/time").substr(0, 3), "129");
}

TEST_F(HudTest, ARefusedRevivalCanBeTriedAgain) {
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    EXPECT_FALSE(FindObject("scores/top")->IsActive()) << "the raid has its own";
    HudElement<NHUDZombieScoreBoard>()->InitGoalUi(MapTool::eStageClearCondition::monsterKillCount, 30);
    HudElement<NHUDZombieScoreBoard>()->InitGoalUi(MapTool::eStageClearCondition::limitTime, 90);
    EXPECT_EQ(VisibleText("raid scores/goal/value") + ", " + VisibleText("raid scores/time"), "0/30, 1 : 30");
    // 80 is taken and 83 ignored. After 0.2 seconds 79.8 are left, which is read as 1 : 19.
    for (const char* left : {"80", "83"})
        ReceivePush("SYNC_ROUND_TIME", std::string("{\"roundTime\":") + left + "}");
    stage.Advance(0.2);
    EXPECT_EQ(VisibleText("raid scores/time"), "1 : 19") << "what comes late changes nothing";

    const auto menu = HudElement<NHUDZombieReviveMenu>();
    // No time to answer means no question.
    menu->ShowRevivePopup(0);
    EXPECT_FALSE(menu->IsRevivePopupActive());
    menu->ShowRevivePopup(10);
    EXPECT_EQ(VisibleText("offer/coins"), "X 2");
    // The button does not react as soon as the question appears, so a little time has to pass
    // before the tap.
    stage.Advance(1.1);
    Tap("revive");  // no server answers
    stage.Advance(0.5);
    EXPECT_TRUE(menu->IsRevivePopupActive());
    EXPECT_FALSE(FindObject("offer/waiting")->IsActive());
    mode->GetGamePlayer()->SetDeadState(false);  // or he would watch the others
    menu->HidePopups();
    menu->ShowRevivePopup(60);
    // The 60 seconds are cut to 10, and the later 13 changes nothing. The question must stand
    // after 9 seconds and be gone after 11.2; with 13 it would still be there.
    for (const char* left : {"10", "13"})
        ReceivePush("SYNC_GAME_REPLICATION_INFO", std::string(R"({"type":4,"value1":)") + left + "}");
    stage.Advance(9);
    EXPECT_TRUE(menu->IsRevivePopupActive());
    stage.Advance(2.2);
    EXPECT_FALSE(menu->IsRevivePopupActive()) << "the time goes on";

    menu->ShowRevivePopup(60);
    ReceivePush("SYNC_GAME_REPLICATION_INFO", R"({"type":4,"value1":10})");
    // Without this message the question would be gone after 10 seconds. Once somebody is back the
    // shorter time no longer holds, so it still stands at 12.
    menu->ShowReviveMessage("Kim");
    stage.Advance(12);
    EXPECT_TRUE(menu->IsRevivePopupActive()) << "somebody stands, and outlives the siege for both";
}

// It spends a coin: whoever still shoots, or was about to write, goes on with it.
TEST_F(HudTest, NobodyRevivesBeforeHeHasSeenTheQuestion) {
    // Requests are counted here, so there has to be a server to send them to.
    ConnectToGameServer();
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    HudElement<NHUDOption>()->Show();
    HudElement<NHUDZombieReviveMenu>()->ShowRevivePopup(60);
    EXPECT_FALSE(HudElement<NHUDOption>()->IsShown()) << "they would lie on it";
    const auto chat = HudElement<NHUDMobileChatting>();
    const auto enter = [&] {
        stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        mode->OnKeyInputUpdate();
        stage.SendKey(keys::Return, false);
        stage.RunFrames(1);
    };
    // Neither a tap nor the key 'h' may revive him right after the question came. Enter opens the
    // chat at this moment, while later in this test it accepts the offer.
    Tap("revive");
    stage.SendKey('h', true);
    stage.RunFrames(1);
    enter();
    EXPECT_TRUE(chat->isChattingShow);
    const auto widget = [&](const char* name) -> Widget& { return *FindObject(name)->Get<Widget>(); };
    EXPECT_FALSE(hud::AreOverlapping(widget("offer/plate"), widget("writing/back")))
        << "he reads what he writes";
    // The question has now been up long enough to be answered, but it must not take the focus away
    // from what he is writing.
    stage.Advance(2);
    EXPECT_TRUE(chat->_TextInput->IsFocused());
    chat->SendChatting();
    MatchEvents::Instance().hudVisibilityChanged(false);
    chat->HideChatting();
    enter();
    // The count covers the whole test so far, so it also proves that the early tap and 'h' have
    // sent nothing.
    EXPECT_EQ(CountRequests("ANS_PLAYER_REVIVAL"), 0) << "a cut scene hides the question";
    MatchEvents::Instance().hudVisibilityChanged(true);
    enter();
    EXPECT_FALSE(chat->isChattingShow);
    EXPECT_EQ(CountRequests("ANS_PLAYER_REVIVAL"), 1);
    mode->GetGamePlayer()->SetDeadState(false);  // or he would watch the others
    // The 60 seconds of the question are over. Its end sends a request too, which makes the second
    // one.
    stage.Advance(62);
    EXPECT_EQ(CountRequests("ANS_PLAYER_REVIVAL"), 2) << "the servers hear that he lets his time run out";
}
