// What several fingers do at once, on the screen as it ships.
#include "client/core/define.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/hud/nhud_util.h"
#include "client/login/options/game_option.h"
#include "client/player/assist_collider.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/input/controls.h"
#include "engine/physics/collider.h"
#include "engine/ui/ui_event.h"
#include "tests/client/match_fixtures.h"

using namespace engine;
using enum engine::Touch::Phase;

namespace {

struct TouchControls : HudTest {
    Ref<NHUDMobileInputUI> thumbs;

    void SetUp() override {
        StartMatch(ModeIndex_TeamDeath);
        mode->GetGamePlayer()->SetCurWeapon(
            PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30));
        thumbs = HudElement<NHUDMobileInputUI>();
        Define::QivClient()->SetEnabled(false);
        Controls::Instance().isCursorLocked = true;  // no menu is open
    }
    glm::vec2 PlaceOf(const std::string& name) { return TestApp::CentreInPixels(*FindObject(name)); }
    glm::vec2 TakeViewRotation() {
        return std::exchange(thumbs->AngleDelta, {0, 0});
    }  // as the player takes it in a frame
};

}  // namespace

TEST_F(TouchControls, TurnByTheSameAngleHoweverOftenTheirWayIsTold) {
    constexpr glm::vec2 kWay(200, 60);
    std::optional<glm::vec2> expected;
    for (const auto& [framesASecond, eventsASecond] :
         {std::pair(60, 60), {20, 10}, {20, 125}, {60, 125}, {120, 125}, {120, 30}}) {
        glm::vec2 turned(0);
        int told = 0;
        const glm::vec2 from = PlaceOf("look"), other = PlaceOf("fire");
        stage.SendTouch(1, Down, from);
        stage.SendTouch(2, Down, other);
        for (int frame = 1; frame <= framesASecond; ++frame) {
            for (; told * framesASecond < frame * eventsASecond; ++told) {
                const float part = static_cast<float>(told + 1) / static_cast<float>(eventsASecond);
                stage.SendTouch(1, Moved, from + kWay * part);
                stage.SendTouch(
                    2, Moved, other + glm::vec2(told % 2 ? 0.3f : -0.1f, 0));  // it holds fire, and trembles
            }
            turned += TakeViewRotation();
        }
        stage.SendTouch(1, Up, from + kWay);
        stage.SendTouch(2, Up, other);
        turned += TakeViewRotation();
        if (!expected) expected = turned;
        EXPECT_NEAR(turned.x, expected->x, expected->x * 0.01f) << framesASecond << ", " << eventsASecond;
        EXPECT_NEAR(turned.y, expected->y, expected->y * 0.01f) << framesASecond << ", " << eventsASecond;
    }
    EXPECT_NEAR(expected->x, kWay.x / Screen::Instance().size.x * 120, 0.1f);
}

TEST_F(TouchControls, SteerAimFireAndReloadAtOnce) {
    const glm::vec2 stick = PlaceOf("base"), fire = PlaceOf("fire");
    stage.SendTouch(1, Down, stick);
    stage.SendTouch(1, Moved, stick + glm::vec2(3, -5));
    EXPECT_EQ(thumbs->_stickPower, 0) << "a thumb that rests trembles";
    stage.SendTouch(1, Moved, stick + glm::vec2(0, 80));
    EXPECT_NEAR(thumbs->_stickPower, 80.0f / 90, 0.01f) << "a single push, from where the thumb came down";
    stage.SendTouch(2, Down, fire);
    stage.SendTouch(2, Moved, fire + glm::vec2(30, 0));
    EXPECT_GT(TakeViewRotation().x, 0);
    stage.SendTouch(3, Down, PlaceOf("reload"));
    EXPECT_EQ(std::exchange(thumbs->ButtonKeyCode, 0), 'r');
    stage.SendTouch(3, Moved, PlaceOf("reload") + glm::vec2(40, 0));
    EXPECT_NEAR(TakeViewRotation().x, 40 / Screen::Instance().size.x * 120, 0.1f)
        << "a drag that begins on a button";
    stage.SendTouch(3, Up, PlaceOf("reload") + glm::vec2(40, 0));
    EXPECT_TRUE(thumbs->IsFire);
    EXPECT_NEAR(thumbs->_stickPower, 80.0f / 90, 0.01f);

    stage.SendTouch(1, Cancelled, stick), stage.SendTouch(2, Cancelled, fire);  // a call comes in
    EXPECT_FALSE(thumbs->IsFire);
    EXPECT_EQ(thumbs->_stickPower, 0);
    stage.SendTouch(4, Down, stick);
    stage.SendTouch(4, Moved, stick + glm::vec2(90, 0));
    EXPECT_GT(thumbs->_stickPower, 0.9f) << "it can be taken again";
}

TEST_F(TouchControls, WalkAsFastFromNearAnEdge) {
    const glm::vec2 home = PlaceOf("base");
    for (const auto& [from, edge] :
         {std::pair(glm::vec2(40, 300), glm::vec2(0, 300)), {{300, 40}, {300, 0}}}) {
        stage.SendTouch(1, Down, from);
        EXPECT_EQ(PlaceOf("base"), from);
        EXPECT_EQ(thumbs->_stickPower, 0);
        stage.SendTouch(1, Moved, edge);
        EXPECT_FLOAT_EQ(thumbs->_stickPower, 1);
        stage.SendTouch(1, Up, edge);
        EXPECT_EQ(PlaceOf("base"), home);
    }
}

TEST_F(TouchControls, DontFireWhereTheyMissAnotherButton) {
    constexpr float kHalf = 41, kMillimetre = 10;
    const glm::vec2 fire = PlaceOf("fire");
    for (const char* button : {"reload", "jump", "duck", "live/zoom"})
        for (const glm::vec2 side : {glm::vec2(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
            const glm::vec2 beside = PlaceOf(button) + side * (kHalf + kMillimetre);
            stage.SendTouch(1, Down, beside);
            EXPECT_FALSE(thumbs->IsFire) << button << side.x << side.y;
            stage.SendTouch(1, Up, beside);
        }
    stage.SendTouch(1, Down, {Screen::Instance().size.x - 1, fire.y});
    EXPECT_FALSE(thumbs->IsFire) << "a palm";
}

TEST_F(TouchControls, FireFromBesideTheButton) {
    const glm::vec2 home = PlaceOf("fire"), beside = home + glm::vec2(76, 60),
                    away = home + glm::vec2(-150, 90);
    stage.SendTouch(1, Down, beside);
    EXPECT_TRUE(thumbs->IsFire);
    EXPECT_EQ(PlaceOf("fire"), beside);
    stage.SendTouch(1, Moved, beside + glm::vec2(5, 0));
    EXPECT_GT(TakeViewRotation().x, 0);
    stage.SendTouch(1, Up, beside);
    EXPECT_FALSE(thumbs->IsFire);

    stage.SendTouch(1, Down, away), stage.SendTouch(1, Moved, home);
    EXPECT_GT(TakeViewRotation().x, 0);
    EXPECT_FALSE(thumbs->IsFire) << "one that began elsewhere looks around";
    EXPECT_EQ(PlaceOf("fire"), home);
    stage.SendTouch(2, Down, beside);
    EXPECT_TRUE(thumbs->IsFire) << "another one";
}

struct FollowingFireButton : TouchControls {  // that follows the thumb
    void SetUp() override {
        GameOption::SetIsFireButtonFix(false);
        TouchControls::SetUp();
    }
};

TEST_F(FollowingFireButton, StaysWhereTheThumbLeftIt) {
    const glm::vec2 home = PlaceOf("fire"), look = PlaceOf("look"), left = look + glm::vec2(60, 30);
    stage.SendTouch(1, Down, look), stage.SendTouch(1, Moved, left), stage.SendTouch(1, Up, left);
    EXPECT_EQ(PlaceOf("fire"), left);
    EXPECT_FALSE(thumbs->IsFire);
    stage.SendTouch(1, Down, left);
    EXPECT_TRUE(thumbs->IsFire);
    thumbs->ShowObserverUI(), thumbs->ShowLiveUI();  // he died and is back, and his thumb still lies there
    stage.SendTouch(1, Moved, look);
    EXPECT_EQ(PlaceOf("fire"), home);
}

TEST_F(TouchControls, PressTwoButtonsAtOnce) {
    stage.SendTouch(1, Down, PlaceOf("reload")), stage.SendTouch(2, Down, PlaceOf("jump"));
    for (const char key : {'r', ' ', '\0'}) {
        EXPECT_EQ(std::exchange(thumbs->ButtonKeyCode, 0), key);
        stage.RunFrames(1);
    }
}

TEST_F(TouchControls, GoOnFiringWhileThePalmBrushesTheButton) {
    const glm::vec2 fire = PlaceOf("fire"), palm = fire + glm::vec2(30, -20);
    stage.SendTouch(1, Down, fire);
    stage.SendTouch(2, Down, palm), stage.SendTouch(2, Up, palm);
    EXPECT_TRUE(thumbs->IsFire);
    stage.SendTouch(1, Up, fire);
    EXPECT_FALSE(thumbs->IsFire);

    stage.SendTouch(1, Down, fire), stage.SendTouch(2, Down, PlaceOf("reload"));
    thumbs->ShowObserverUI(), thumbs->ShowLiveUI();  // he died and is back, and his thumbs still lie there
    EXPECT_FALSE(thumbs->IsFire || thumbs->ButtonKeyCode);
    stage.SendTouch(3, Down, fire);
    EXPECT_TRUE(thumbs->IsFire) << "another finger";
    stage.SendTouch(1, Up, fire);
    EXPECT_TRUE(thumbs->IsFire);
}

TEST_F(TouchControls, EndWhereAnotherFingerComesThoughNobodySaysThatTheyHaveLeft) {
    const glm::vec2 stick = PlaceOf("base"), fire = PlaceOf("fire"), aside = fire + glm::vec2(104, 5);
    for (const auto& [left, next] : {std::pair(fire, fire), {aside, aside}, {aside, fire}}) {
        stage.SendTouch(1, Down, stick), stage.SendTouch(1, Moved, stick + glm::vec2(0, 80));
        stage.SendTouch(2, Down, fire), stage.SendTouch(2, Moved, left);
        stage.Advance(1);
        thumbs->IsCancelFire = false;  // the player has heard it
        stage.SendTouch(3, Down, stick), stage.SendTouch(4, Down, next);
        if (left == next) EXPECT_TRUE(thumbs->IsFire && thumbs->IsCancelFire) << "a pull of its own, at once";
        stage.Advance(0.3);  // elsewhere it may be a palm, unless it stays
        stage.SendTouch(3, Moved, stick + glm::vec2(90, 0)),
            stage.SendTouch(4, Moved, next + glm::vec2(1, 0));
        EXPECT_TRUE(thumbs->IsFire && thumbs->IsCancelFire);
        EXPECT_EQ(thumbs->_stickDir, glm::vec2(90, 0));
        stage.SendTouch(3, Up, stick), stage.SendTouch(4, Up, next);
        EXPECT_FALSE(thumbs->IsFire || thumbs->_stickPower > 0);
        stage.RunFrames(3);
        EXPECT_TRUE(Controls::Instance().Fingers().empty());
    }
}

// Some screens say nothing about a finger that lies still.
TEST_F(TouchControls, RestAsLongAsTheyLikeWhateverElseTouchesTheScreen) {
    const glm::vec2 stick = PlaceOf("base"), fire = PlaceOf("fire"), ahead = stick + glm::vec2(0, 80),
                    aimed = fire + glm::vec2(-200, 90);
    stage.SendTouch(1, Down, stick), stage.SendTouch(1, Moved, ahead);
    stage.SendTouch(2, Down, fire), stage.SendTouch(2, Moved, aimed);
    const glm::vec2 run = thumbs->_stickDir;
    for (const double stays : {0.06, 1.0}) {  // the ball of the hand
        stage.Advance(1);
        stage.SendTouch(3, Down, stick + glm::vec2(-60, -90)), stage.SendTouch(4, Down, PlaceOf("look"));
        stage.Advance(stays);
        stage.SendTouch(3, Moved, stick + glm::vec2(-57, -93));
        stage.SendTouch(3, Up, stick + glm::vec2(-57, -93)), stage.SendTouch(4, Up, PlaceOf("look"));
        EXPECT_EQ(thumbs->_stickDir, run) << stays;
        EXPECT_TRUE(thumbs->IsFire) << stays;
    }
    stage.Advance(1);
    stage.SendTouch(4, Down, fire), stage.Advance(0.06), stage.SendTouch(4, Up, fire);
    EXPECT_TRUE(thumbs->IsFire);

    stage.SendTouch(3, Down, stick + glm::vec2(-60, -90)), stage.SendTouch(4, Down, fire);
    stage.Advance(0.5);
    stage.SendTouch(3, Moved, stick + glm::vec2(0, -90)), stage.SendTouch(4, Up, fire);
    EXPECT_FALSE(thumbs->IsFire) << "the first ones seem to have left …";
    EXPECT_GT(thumbs->_stickDir.x, 50);
    TakeViewRotation();
    stage.SendTouch(1, Moved, ahead + glm::vec2(0, 1)), stage.SendTouch(2, Moved, aimed + glm::vec2(2, 0));
    EXPECT_TRUE(thumbs->IsFire) << "… and go on as soon as they move";
    EXPECT_LT(TakeViewRotation().x, 1);
    EXPECT_EQ(thumbs->_stickDir, run + glm::vec2(0, 1));
    stage.SendTouch(3, Moved, stick);
    EXPECT_EQ(thumbs->_stickDir, run + glm::vec2(0, 1));
    stage.SendTouch(3, Up, stick);
    stage.Advance(1);
    stage.SendTouch(3, Down, stick), stage.Advance(0.5), stage.SendTouch(3, Moved, stick + glm::vec2(60, 0));
    stage.SendTouch(3, Up, stick);
    stage.SendTouch(1, Moved, ahead);
    EXPECT_EQ(thumbs->_stickDir, run) << "also if the other one has gone meanwhile";
    stage.SendTouch(1, Up, ahead), stage.SendTouch(2, Up, aimed);
    EXPECT_FALSE(thumbs->IsFire || thumbs->_stickPower > 0);
}

TEST_F(TouchControls, SteerThoughAPalmLayThereFirst) {
    const glm::vec2 stick = PlaceOf("base"), palm = stick + glm::vec2(-60, -90), ahead(0, 80);
    stage.SendTouch(1, Down, palm), stage.SendTouch(1, Moved, palm + glm::vec2(40, 0));
    for (const float rolled : {3.0f, 12.0f, 18.0f}) {
        stage.Advance(1);
        stage.SendTouch(2, Down, stick), stage.SendTouch(2, Moved, stick + ahead);
        EXPECT_EQ(thumbs->_stickDir, ahead) << rolled;
        stage.SendTouch(1, Moved, palm + glm::vec2(rolled, 0));
        stage.SendTouch(2, Moved, stick + ahead / 2.0f);
        EXPECT_EQ(thumbs->_stickDir, ahead / 2.0f) << rolled;
        stage.SendTouch(2, Up, stick + ahead / 2.0f);
        stage.SendTouch(1, Moved, palm + glm::vec2(rolled + 2, 0));
        EXPECT_EQ(thumbs->_stickPower, 0) << rolled;
    }
}

// As they do in cover, or over the bomb.
TEST_F(TouchControls, KeepTheStickWhileTheyRestInItsMiddle) {
    const glm::vec2 stick = PlaceOf("base"), other = stick + glm::vec2(60, -90), ahead(0, 80), aside(60, 0);
    const auto slide = [&](int finger) {
        stage.SendTouch(finger, Down, other), stage.Advance(0.3);
        for (const float part : {0.4f, 0.9f, 1.0f}) stage.SendTouch(finger, Moved, other + aside * part);
    };
    for (const double silent : {0.0, 2.0}) {
        SCOPED_TRACE(silent);
        stage.SendTouch(1, Down, stick), stage.SendTouch(1, Moved, stick + ahead),
            stage.SendTouch(1, Moved, stick);
        stage.Advance(silent);
        slide(2);
        EXPECT_EQ(thumbs->_stickPower, 0);
        stage.SendTouch(1, Moved, stick + ahead);
        EXPECT_EQ(thumbs->_stickDir, ahead);
        stage.SendTouch(1, Moved, stick), stage.SendTouch(2, Up, other + aside),
            stage.SendTouch(1, Up, stick);
    }
    stage.SendTouch(1, Down, stick), stage.SendTouch(1, Moved, stick + ahead),
        stage.SendTouch(1, Moved, stick);
    stage.Advance(2);
    slide(2), stage.SendTouch(2, Up, other + aside), slide(3);
    EXPECT_EQ(thumbs->_stickDir, aside) << "the first one must have left, though nobody said so …";
    stage.SendTouch(1, Moved, stick + ahead);
    EXPECT_EQ(thumbs->_stickDir, ahead) << "… or it hadn't";
}

TEST_F(TouchControls, LookOnWhereTheFirstOneFiresAgain) {
    const glm::vec2 fire = PlaceOf("fire"), beside = fire + glm::vec2(-60, 60);
    stage.SendTouch(1, Down, fire), stage.Advance(1);
    stage.SendTouch(2, Down, beside), stage.Advance(0.3);
    stage.SendTouch(2, Moved, beside + glm::vec2(-5, 0)), stage.SendTouch(1, Moved, fire + glm::vec2(1, 0));
    TakeViewRotation();
    stage.SendTouch(2, Moved, beside + glm::vec2(-25, 0));
    EXPECT_LT(TakeViewRotation().x, -1);
    EXPECT_TRUE(thumbs->IsFire);
    stage.SendTouch(1, Up, fire), stage.SendTouch(2, Moved, beside);
    EXPECT_FALSE(thumbs->IsFire);
}

TEST_F(TouchControls, FireForAMinuteAtMostWithoutASign) {
    const glm::vec2 fire = PlaceOf("fire");
    stage.SendTouch(1, Down, fire);
    stage.RunFrames(50, 1);
    EXPECT_TRUE(thumbs->IsFire);
    stage.RunFrames(15, 1);
    EXPECT_FALSE(thumbs->IsFire) << "it must have left, though nobody said so";
    stage.SendTouch(1, Moved, fire + glm::vec2(1, 0));
    EXPECT_TRUE(thumbs->IsFire) << "it hadn't";
}

TEST_F(TouchControls, RunOnAsSoonAsHeLivesWithoutHavingToBeLifted) {
    const glm::vec2 stick = PlaceOf("base"), ahead = stick + glm::vec2(0, 80), fire = PlaceOf("fire");
    for (const bool isLater : {false, true}) {  // put down while he was dead, or while the map loaded
        if (isLater) thumbs->ShowObserverUI();
        stage.SendTouch(1, Down, stick), stage.SendTouch(1, Moved, ahead);
        stage.SendTouch(2, Down, fire), stage.SendTouch(2, Moved, fire + glm::vec2(-40, 0));
        if (!isLater) thumbs->ShowObserverUI();
        stage.Advance(1);
        thumbs->Show(), thumbs->ShowLiveUI();
        stage.RunFrames(2);
        EXPECT_NEAR(thumbs->_stickDir.y, 80, 0.1f) << isLater;
        EXPECT_FALSE(thumbs->IsFire) << "nobody has pressed it yet";
        EXPECT_EQ(TakeViewRotation(), glm::vec2(0));
        stage.SendTouch(2, Moved, fire + glm::vec2(40, 0));
        EXPECT_GT(TakeViewRotation().x, 0) << isLater;
        EXPECT_FALSE(thumbs->IsFire);
        stage.SendTouch(1, Moved, stick + glm::vec2(1, 0));
        stage.SendTouch(3, Down, stick), stage.SendTouch(3, Moved, ahead);
        EXPECT_EQ(thumbs->_stickPower, 0) << "it is the first one's, also in its middle";
        stage.SendTouch(3, Up, ahead);
        stage.SendTouch(1, Up, ahead), stage.SendTouch(2, Up, fire);
        EXPECT_EQ(thumbs->_stickPower, 0);
    }
}

// Their shot goes off when the button is let go.
TEST_F(TouchControls, DontFireASnipersGunThatTheyHeldBeforeADeath) {
    const_cast<WEAPONINFO*>(WeaponButeManager::GetWeaponInfo(kRifle))->nWeaponClass = WEAPON_CLASS_SNIPER;
    const glm::vec2 fire = PlaceOf("fire");
    for (const bool dies : {false, true}) {
        stage.SendTouch(1, Down, fire);
        if (dies) thumbs->ShowObserverUI(), thumbs->ShowLiveUI();
        stage.SendTouch(1, Up, fire);
        EXPECT_EQ(thumbs->IsFire, !dies);
        stage.Advance(0.5);
    }
}

TEST_F(TouchControls, DontLeapOnceALostLineIsBack) {
    const glm::vec2 look = PlaceOf("look"), step(10, 0);
    stage.SendTouch(1, Down, look), stage.SendTouch(1, Moved, look + step);
    const float turned = TakeViewRotation().x;
    stage.ui.isBlocked = true;
    stage.SendTouch(1, Moved, look + 30.0f * step);
    stage.ui.isBlocked = false;
    stage.SendTouch(1, Moved, look + 31.0f * step);
    EXPECT_NEAR(TakeViewRotation().x, turned, turned * 0.2f);
}

TEST_F(TouchControls, DoNothingBesideAnOpenMenu) {
    Controls::Instance().isCursorLocked = false;
    for (const char* button : {"reload", "duck"})
        stage.SendTouch(1, Down, PlaceOf(button)), stage.SendTouch(1, Up, PlaceOf(button));
    EXPECT_FALSE(thumbs->ButtonKeyCode || thumbs->IsDuckMode) << "it would act once the menu is closed";
}

TEST_F(TouchControls, OpenTheChatAndCloseIt) {
    const glm::vec2 button = PlaceOf("common/write");
    for (const bool opens : {true, false, true}) {
        stage.SendTouch(1, Down, button), stage.Advance(0.2);
        stage.SendTouch(1, Up, button), stage.Advance(0.3);
        EXPECT_EQ(HudElement<NHUDMobileChatting>()->isChattingShow, opens);
    }
}

TEST_F(TouchControls, DontRunOffWhereTheChatClosesUnderThem) {
    const auto chat = HudElement<NHUDMobileChatting>();
    chat->ShowChatting();
    const glm::vec2 lines = TestApp::CentreInPixels(*FindObject("writing/back"));
    stage.SendTouch(1, Down, lines), stage.SendTouch(1, Moved, lines + glm::vec2(0, 60));
    chat->HideChatting();
    stage.RunFrames(2);
    stage.SendTouch(1, Moved, lines + glm::vec2(0, 90));
    EXPECT_EQ(thumbs->_stickPower, 0);
    stage.SendTouch(1, Up, lines);
    stage.SendTouch(1, Down, lines), stage.SendTouch(1, Moved, lines + glm::vec2(0, 60));
    EXPECT_GT(thumbs->_stickPower, 0);
}

// Which closes it, but only a moment later.
TEST_F(TouchControls, DoWhatTheyTouchBesideTheOpenChat) {
    HudElement<NHUDMobileChatting>()->ShowChatting();
    Controls::Instance().isCursorLocked = false;
    stage.Advance(0.3);
    stage.SendTouch(1, Down, PlaceOf("reload")), stage.SendTouch(1, Up, PlaceOf("reload"));
    EXPECT_EQ(thumbs->ButtonKeyCode, 'r');
    EXPECT_TRUE(QivClient::CanInputPlayer());
}

TEST_F(TouchControls, OpenTheScoresByATapOrLookWhileTheyStay) {
    const auto board = HudElement<NHUDTabBoard>();
    const glm::vec2 button = PlaceOf("common/list");
    const auto touch = [&](double seconds) {
        stage.SendTouch(1, Down, button);
        EXPECT_TRUE(board->UiRoot->IsLocallyActive());
        stage.Advance(seconds);
        stage.SendTouch(1, Up, button);
        return board->UiRoot->IsLocallyActive();
    };
    EXPECT_TRUE(touch(0.1)) << "a tap leaves them open";
    EXPECT_FALSE(touch(0.1)) << "the next one closes them";
    EXPECT_FALSE(touch(1));
    EXPECT_TRUE(touch(0.1));
    stage.SendKey(keys::Escape, true);
    stage.RunFrames(1);
    EXPECT_FALSE(board->UiRoot->IsLocallyActive() || HudElement<NHUDGameMenu>()->IsShown())
        << "a phone's way back";
}

// Somebody whose balls for the thumbs' help are there, as seen from the player's eyes.
static Ref<SceneObject> Figure(int index, const glm::vec3& place) {
    const auto figure = Create("figure");
    figure->SetPosition(GameCameraManager::ViewPosition() + GameCameraManager::ViewRotation() * place);
    for (const auto part : {eHitBoxType::Head, eHitBoxType::Body}) {
        const auto object = Create("part", figure);
        object->Add<HitBox>()->type = part;
        object->Add<BoxCollider>()->size = {0.1f, 0.1f, 0.1f};
    }
    HitBoxManager body;
    body.Init(figure, index, index / 2, 0);
    AssistColliderManager help;
    help.Init(index, body);
    return figure;
}

// Where everybody fights for himself, those of his own side of the waiting room are enemies as well.
TEST_F(HudTest, AThumbThatFiresIsHelpedToFollowWhomOneFights) {
    for (const auto kind : {ModeIndex_TeamDeath, ModeIndex_DeathMatch}) {
        StartMatch(kind);
        GamePlayer& me = *mode->GetGamePlayer();
        me.SetCurWeapon(
            PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30));
        for (const int index : {Mate, Foe}) {
            const auto figure = Figure(index, {0.7f, 0, 20});
            me.ClearUnInputTime();
            HudElement<NHUDMobileInputUI>()->IsFire = true;
            NHUDUtil::instance()->TargetPlayer = nullptr;
            stage.RunFrames(3);
            const bool isEnemy = kind == ModeIndex_DeathMatch || index == Foe;
            EXPECT_EQ(NHUDUtil::instance()->TargetPlayer == PlayerAt(index), isEnemy)
                << kind << ", " << index;
            DestroyNow(figure);
        }
    }
}

TEST_F(HudTest, AThumbThatFiresAndTurnsToAnotherOneIsHelpedWithHim) {
    StartMatch(ModeIndex_TeamDeath);
    GamePlayer& me = *mode->GetGamePlayer();
    me.SetCurWeapon(PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30));
    const auto first = Figure(Foe, {0.7f, 0, 20}), next = Figure(Foe2, {0.7f, 0, 10});
    next->SetActive(false);
    me.ClearUnInputTime();
    HudElement<NHUDMobileInputUI>()->IsFire = true;
    stage.RunFrames(3);
    next->SetActive(true), stage.RunFrames(3);
    EXPECT_EQ(NHUDUtil::instance()->TargetPlayer, PlayerAt(Foe)) << "not with whoever runs past";
    first->SetPosition(GameCameraManager::ViewPosition() +
                       GameCameraManager::ViewRotation() * glm::vec3(0, 0, -20));
    stage.RunFrames(3);
    NHUDUtil::instance()->CheckDragAssist({5, 0});
    stage.RunFrames(3);
    EXPECT_EQ(NHUDUtil::instance()->TargetPlayer, PlayerAt(Foe2));
}
