// Accounts over real connections: starter items, nicknames, mails, packages, coupons and the shop.
#include "host/accounts.h"
#include "tests/host/test_host.h"

namespace {

using HostLobby = TestHost;

TEST_F(HostLobby, NewPlayersGetStarterItems) {
    LobbyClient anna(port, "Anna");
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "RS"), "0") << anna.lobbyEntryAnswer;
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "NN"), "Anna");
    // A position in GD stands for the GI of the same number: position 1 holds 5000, and the supply
    // call below answers GI 1 with C 5000.
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("GD":[0,5000,100,0,0,3,0,0,0,0,0,0,0])"), std::string::npos)
        << anna.lobbyEntryAnswer;
    // The supply call belongs to the game hub, so it needs a second connection, opened with the
    // key of the lobby client. It asks to use up 9 of GI 1, and C has to stay at 5000.
    RawClient game(port, "GameHub", "&ukey=" + anna.userKey + "&nick=Anna");
    EXPECT_NE(game.Call("ANS_USE_SUPPLY_ITEM", anna.RequestJson(R"("T":1,"GI":1,"CI":0,"C":9)"))
                  .find(R"("GI":1,"CI":0,"V":0,"C":5000})"),
              std::string::npos)
        << "gold was used as a supply item";
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("OD":{"GQ":0,"BM":255,)"), std::string::npos);
    // UID lists the nine slots of a bag, with 0 for an empty one. The restart test below replaces
    // the 7 in slot 4 of the first bag.
    EXPECT_NE(anna.lobbyEntryAnswer.find(
                  R"({"Idx":0,"UID":[3,4,5,6,7,0,0,0,0]},{"Idx":1,"UID":[0,0,0,8,0,0,0,0,0]})"),
              std::string::npos)
        << anna.lobbyEntryAnswer;
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "CUID"), "1");
}

TEST_F(HostLobby, NicknamesFollowTheRules) {
    LobbyClient anna(port, "Anna"), first(port, "Anna1");
    RawClient auth(port, "AuthHub");
    const std::string guest = R"({"UKey":"","H":0,"Platform":1,"UDID":"dev-x"})";
    auth.Call("ANS_CREATE_GUEST", guest);
    const std::string key = FindJsonValue(auth.Call("ANS_GUEST_LOGIN", guest), "UKey");
    // One account tries all the names, so their order matters. Once 한국 is accepted the account has
    // its nickname, and even Bruno, a free and well-formed name, then gets 2009. The length isn't
    // a plain count of characters, since Abc with 3 is refused while 한국 with 2 is accepted. Only
    // the first entry names std::pair, which gives the list its element type and lets the others
    // be plain braces.
    for (const auto& [name, code] : {std::pair("Abc", "2009"),
                                     {"Abcdefghijklmnopq", "2009"},
                                     {"An na", "2009"},
                                     {"An<b>", "2009"},
                                     {"TheSystem", "2009"},
                                     {"Adm1n", "2009"},
                                     {"5YSTEM", "2009"},
                                     {"\u0410nna", "2009"},  // the first letter is Cyrillic
                                     {"AnnaI", "2008"},      // looks like Anna1, which is taken
                                     {"한국", "0"},
                                     {"Bruno", "2009"},
                                     {"aNNA", "2009"}})
        EXPECT_EQ(
            FindJsonValue(
                auth.Call("ANS_XJ_SET_NICKNAME", "{\"UKey\":\"" + key + "\",\"NN\":\"" + name + "\"}"), "RS"),
            code)
            << name;
    LobbyClient other(port, "aNNA");                                 // this name is taken
    EXPECT_EQ(FindJsonValue(other.lobbyEntryAnswer, "RS"), "2017");  // eRtn_User_Invalid_Session
}

TEST_F(HostLobby, EverythingIsKeptAfterARestart) {
    std::string bags, counts;
    {
        // Both clients live in this inner block, so they are gone before Start() runs again. What
        // the new Anna is shown afterwards has to come from storage.
        LobbyClient anna(port, "Anna"), bruno(port, "Bruno");
        anna.lobby->Send("UPDATE_GAME_OPTION", anna.RequestJson(R"("OD":{"GQ":2,"BM":1})"));
        const std::string mails = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        EXPECT_EQ(FindJsonValue(mails, "ID"), "1110000010") << mails;
        const std::string taken =
            anna.CallLobby("ANS_TAKE_MAILBOX", "\"UID\":" + FindJsonValue(mails, "UID") + ",\"MT\":0");
        const std::string grenade = FindJsonValue(taken, "UID");
        EXPECT_EQ(FindJsonValue(taken, "EH"), "168") << taken;
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_TAKE_MAILBOX",
                                               "\"UID\":" + FindJsonValue(mails, "UID") + ",\"MT\":0"),
                                "RS"),
                  "2401");  // eRtn_MailBox_Already_Take
        EXPECT_NE(anna.CallLobby("ANS_TAKE_MAILBOX", R"("UID":1,"MT":0)").find(R"("GI":1,"C":6000})"),
                  std::string::npos);

        // Slots count from 0, so slotIndex 4 is the fifth one, which holds UID 7 for a new player.
        // After the restart the bag reads 3,4,5,6,21. The request leaves itemID at 0, so the uid
        // alone has to identify the item.
        const std::string equip = "\"EL\":[{\"bagpackIndex\":0,\"slotIndex\":4,\"uid\":" + grenade +
                                  ",\"itemID\":0,\"equip\":true}]";
        // The EH of 168 hours is 168 * 3600 = 604800 seconds, so the item still has its whole time
        // when it is equipped.
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BAGPACK_EVENT", equip), "RemainTime"), "604800");
        EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_BAGPACK_EVENT", equip), "RS"), "10002")
            << "a player equipped another player's item";
        EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_SEND_NOTE", R"("SN":"anna","DES":"\"hi\"")"), "RS"),
                  "0");
        EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
        anna.CallLobby("ANS_SERVER_TIME");
    }
    Start();
    LobbyClient anna(port, "Anna");
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("GD":[0,6000,)"), std::string::npos) << anna.lobbyEntryAnswer;
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("OD":{"GQ":2,"BM":1,)"), std::string::npos);
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("UID":[3,4,5,6,21,0,0,0,0])"), std::string::npos);
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "INM"), "1") << "the unread note isn't shown";
    EXPECT_EQ(anna.CallLobby("ANS_INVENTORY_NEW_ITEM"), R"({"RS":0,"NewItemList":[21]})")
        << "the item isn't marked as new any more";
    // Cuts the answer down to the part from NB to the end, because the mails aren't compared here.
    // Without NB, find returns npos and substr throws, which fails the test.
    const auto unreadBoxes = [&] {
        const std::string list = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        return list.substr(list.find("\"NB\""));
    };
    EXPECT_EQ(unreadBoxes(), R"("NB":[2]})");
    // Listing the notes also marks them as read, which removes box 2 from NB. The check for [2]
    // therefore has to come before this call.
    EXPECT_NE(anna.CallLobby("ANS_NOTEBOX_LIST", R"("LUID":0)").find(R"("SN":"Bruno","DES":"\"hi\"")"),
              std::string::npos);
    EXPECT_EQ(unreadBoxes(), R"("NB":[]})");
    // UID 0 with RT 1 deletes all listed mails instead of a single one. unreadBoxes has requested
    // the list just before.
    EXPECT_NE(anna.CallLobby("ANS_DELETE_MAILBOX", R"("UID":0,"MT":0,"RT":1)").find(R"("DM":[)"),
              std::string::npos);
    EXPECT_NE(anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)").find(R"("ML":[])"), std::string::npos);
    EXPECT_EQ(FindJsonValue(LobbyClient(port, "Anna").lobbyEntryAnswer, "INM"), "0");
}

TEST_F(HostLobby, DeletingAllMailKeepsMailsThatWereNotListed) {
    LobbyClient anna(port, "Anna");
    anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    // The coupon's mail arrives after the list was sent, so Anna hasn't seen it when she deletes
    // everything. The test depends on this order: list, redeem, delete.
    anna.CallLobby("ANS_COUPON_REWARD", R"("couponNumber":"HARBOURGREETING2")");
    anna.CallLobby("ANS_DELETE_MAILBOX", R"("UID":0,"MT":0,"RT":1)");
    const std::string remaining = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    EXPECT_EQ(FindJsonValue(remaining, "ID"), "1220000001") << remaining;
    // Two mails would be separated by },{ in the list, so the mail found above must be the only
    // one left.
    EXPECT_EQ(remaining.find("},{"), remaining.npos) << remaining;
}

TEST_F(HostLobby, ExtendedItemsLastForTheWholePaidTime) {
    const host::GameTables tables(TablesJson());
    host::Accounts accounts(folder / "own", tables, [](const std::string&) {});
    const auto anna = accounts.CreateForDevice("dev")->id;
    constexpr int kDay = 24, kHour = 3600;
    host::Item rifle = accounts.AddItem(anna, {1110000005, 1, kDay});
    accounts.StartExpiryIfNotStarted(rifle, 0);
    // At hour 1 the item is still running, so the new day is added to its old end: 24 + 24 = 48
    // hours, or 172800 seconds.
    accounts.ExtendItem(rifle, kDay, kHour);
    EXPECT_EQ(rifle.expiresAt, 2 * kDay * kHour);
    // The item expired at hour 48. Adding a day to that would end at hour 72, which is already
    // over at hour 100, so the day counts from the payment and ends at hour 124.
    accounts.ExtendItem(rifle, kDay, 100 * kHour);
    EXPECT_EQ(rifle.expiresAt, (100 + kDay) * kHour)
        << "the new time of an expired item didn't start with the payment";
}

TEST_F(HostLobby, PagesOfLongMailsFitIntoTheResendBuffer) {
    const host::GameTables tables(TablesJson());
    host::Accounts accounts(folder / "own", tables, [](const std::string&) {});
    const auto anna = accounts.CreateForDevice("dev")->id;
    // Together the mails hold 1.3 million characters, so a page must be limited by its size and
    // not just by its number of mails.
    for (int i = 0; i < 100; ++i)
        accounts.SendMail(anna, {.sender = "GM", .title = "News", .text = std::string(13'000, 'x')}, 0);
    const auto listed = accounts.ListMails(anna, host::kItemMail, 0);
    EXPECT_GT(listed.size(), 5u);
    EXPECT_LT(listed.size(), 15u) << "a reconnect can't send this page again";
}

TEST_F(HostLobby, UntakenGiftsStayOnTheFirstPage) {
    const host::GameTables tables(TablesJson());
    host::Accounts accounts(folder / "own", tables, [](const std::string&) {});
    const auto anna = accounts.CreateForDevice("dev")->id;
    // These mails carry no gift and are newer than the welcome gift. Sorted by age alone, the gift
    // would come after all 200 and miss a page of 100.
    for (int i = 0; i < 200; ++i) accounts.SendMail(anna, {.sender = "GM", .title = "News", .text = ""}, 0);
    const auto listed = accounts.ListMails(anna, host::kItemMail, 0);
    ASSERT_EQ(listed.size(), 100u);
    EXPECT_EQ(listed.front().ID, 0) << "the newest mail isn't the first one";
    EXPECT_EQ(listed.back().ID, 1200000002) << "the welcome gift isn't listed";
}

TEST_F(HostLobby, AMonthlyPackageGivesOneRewardADay) {
    LobbyClient anna(port, "Anna");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":4"), "RS"), "0");
    EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
    const std::string bought = anna.lobby->ReadPush();
    // FindJsonValue ends an array's value after the first element, which is why the expected text
    // has an opening bracket but no closing one.
    EXPECT_EQ(FindJsonValue(bought, "GID") + " " + FindJsonValue(bought, "LSL"), "7 [1") << bought;
    for (const std::string level : {"-1", "0"})
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_PACKAGE_REWARD", "\"GID\":7,\"LV\":" + level), "RS"),
                  "3405")
            << level;
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_USER_BLOB_DATA"), "BPB"), "[8")
        << "the daily rewards open on the first visit";
    // blobIndex 0 adds the lowest bit: the first element of BPB goes from 8 to 8 + 1 = 9 and keeps
    // what was set before.
    anna.CallLobby("ANS_CHANGE_USER_BLOB_DATA", R"("blobIndex":0)");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_USER_BLOB_DATA"), "BPB"), "[9")
        << "the daily rewards and the packages don't open";
}

TEST_F(HostLobby, APackageWithLevelRewardsIsSoldOnce) {
    LobbyClient anna(port, "Anna");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":10"), "RS"), "0");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_PACKAGE_REWARD", R"("GID":9,"LV":1)"), "IC"), "true");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":10"), "RS"), "3407")
        << "it was sold again after its last reward";
}

TEST_F(HostLobby, CouponsGivePiecesThatBecomeAnItem) {
    LobbyClient anna(port, "Anna");
    const auto redeem = [&](const std::string& code) {
        return FindJsonValue(anna.CallLobby("ANS_COUPON_REWARD", "\"couponNumber\":\"" + code + "\""), "RS");
    };
    // Relies on the list starting with the newest mail, so it takes whatever the step before it
    // has just sent.
    const auto takeNewestMail = [&] {
        const std::string mails = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        return anna.CallLobby("ANS_TAKE_MAILBOX", "\"UID\":" + FindJsonValue(mails, "UID") + ",\"MT\":0");
    };
    EXPECT_EQ(redeem("NOBODYKNOWSTHIS1"), "3057");  // eRtn_CouponNum_Error
    EXPECT_EQ(redeem("LongGoneLongGone"), "3053");  // eRtn_Period_Expired_Coupon
    EXPECT_EQ(redeem("HarbourGreeting2"), "0");
    EXPECT_EQ(redeem("HARBOURGREETING2"), "3052") << "the same code was used twice";
    const std::string firstPieces = takeNewestMail();
    EXPECT_EQ(FindJsonValue(firstPieces, "ID") + " " + FindJsonValue(firstPieces, "C"), "1220000001 7")
        << firstPieces;
    EXPECT_EQ(redeem("HARBOURGREETING3"), "0");
    const std::string secondPieces = takeNewestMail();
    // The stack held 7 pieces and shows only 4 after more were added, because the pieces for a
    // complete item are taken out at once. The item comes in a mail of its own, which is then the
    // newest.
    EXPECT_EQ(FindJsonValue(secondPieces, "C"), "4") << secondPieces;
    EXPECT_EQ(TestHost::FindJsonValue(secondPieces.substr(secondPieces.find("II")), "UID"),
              TestHost::FindJsonValue(firstPieces.substr(firstPieces.find("II")), "UID"))
        << "the pieces aren't in one stack";
    EXPECT_EQ(FindJsonValue(takeNewestMail(), "ID"), "1110000011");
    EXPECT_EQ(redeem("HARBOURGREETING4"), "0");
    const std::string lastPieces = takeNewestMail();
    EXPECT_EQ(FindJsonValue(lastPieces.substr(lastPieces.find("II")), "C"), "0") << lastPieces;
    for (int guess = 0; guess < 10; ++guess) redeem("NOBODYKNOWSTHIS2");
    // At the start this code was answered with 3053. After ten wrong guesses it gets 3057 like an
    // unknown code, so the answers no longer reveal which codes exist.
    EXPECT_EQ(redeem("LONGGONELONGGONE"), "3057") << "the number of wrong codes isn't limited";
    EXPECT_EQ(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1220000001"), std::string::npos)
        << "an empty stack is left";
}

TEST_F(HostLobby, PlayersAreToldThatTheServersClose) {
    // At this scale the 30 seconds of the countdown take about 3 real ones.
    Start({.timeScale = 10});
    GameClient anna(port, "Anna");
    host->SetMaintenance(true, 30);
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "ClosingRemain"), "30");
    LobbyClient late(port, "Late");
    EXPECT_EQ(FindJsonValue(late.lobby->ReadPush(), "NT"), "1");
    // Polls until calls are refused with 1006, because the countdown ends on the servers' clock
    // and not on the test's. The connection stays usable meanwhile, as the calls after the
    // reopening show.
    while (FindJsonValue(anna.CallLobby("ANS_SERVER_TIME"), "RS") != "1006")
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "ClosingRemain"), "0")
        << "a client with a late countdown isn't told that the servers are closed";
    host->SetMaintenance(false);
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_SERVER_TIME"), "RS"), "0");

    host->SetMaintenance(true, 30);
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "NT"), "1");
    host->SetMaintenance(false);
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "NT"), "3") << "she isn't told that they stay open";
    host->SetMaintenance(true);
    EXPECT_EQ(anna.CallLobby("ANS_SERVER_TIME"), R"({"RS":1006})") << "they didn't close at once";
}

TEST_F(HostLobby, PurchasesCostTheirPriceAndGiveTheirItem) {
    LobbyClient anna(port, "Anna");
    const auto buy = [&](int id) { return anna.CallLobby("ANS_BUY_ITEM", "\"ID\":" + std::to_string(id)); };
    const std::string rifle = buy(1);
    // The 24 hours of EH are 86400 seconds, and the gold falls from 5000 to 4200, so the rifle
    // costs 800. The extension below costs the same, 4200 - 800 = 3400, and doubles the time to
    // 172800.
    EXPECT_EQ(FindJsonValue(rifle, "ID") + " " + FindJsonValue(rifle, "RemainTime") + " " +
                  FindJsonValue(rifle, "EH"),
              "1110000005 86400 24");
    EXPECT_NE(rifle.find(R"("GI":1,"C":4200,"PGI":-1,"PC":0})"), rifle.npos) << rifle;
    const std::string extended = anna.CallLobby("ANS_ITEM_PERIOD_EXTENTION",
                                                "\"IUID\":" + FindJsonValue(rifle, "UID") + ",\"SIID\":1");
    EXPECT_EQ(FindJsonValue(extended, "RemainTime"), "172800") << extended;
    EXPECT_TRUE(extended.ends_with(R"("GI":1,"C":3400})")) << extended;
    const std::string first = buy(11), second = buy(11);
    EXPECT_EQ(FindJsonValue(second, "UID") + " " + FindJsonValue(second, "RemainTime"),
              FindJsonValue(first, "UID") + " 172800")
        << "a unique item was added again instead of being extended";
    EXPECT_EQ(FindJsonValue(buy(8), "RS"), "0");
    EXPECT_EQ(FindJsonValue(buy(8), "RS"), "3407") << "a package for the first purchase was sold twice";
    // Takes the push for the package's mail out of the queue. Otherwise the loop over the boxes
    // would read it in place of its own first push.
    EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
    EXPECT_EQ(FindJsonValue(buy(3), "RS"), "2303") << "an offer was sold after its last day";
    EXPECT_EQ(FindJsonValue(buy(9), "RS"), "2301");  // eRtn_ShopItem_Is_Null

    // The third box is guaranteed to contain the rare item.
    for (const char* contents :
         {R"("SPC":1,"SIL":[{"GR":1,"RA":0,"RIID":1200000002,"RIH":-1,"RIC":50}],"GD":[0,50,)",
          R"("SPC":2,"SIL":[{"GR":1,)", R"("SPC":0,"SIL":[{"GR":3,"RA":1,"RIID":1110000011,)"}) {
        // SPC counts the boxes since the last rare item: 1, then 2, then back to 0 with the third.
        // In the first box item 1200000002 is paid out as gold, so its RIC of 50 appears at
        // position 1 of GD.
        EXPECT_EQ(FindJsonValue(buy(2), "RS"), "0");
        const std::string push = anna.lobby->ReadPush();
        EXPECT_NE(push.find(contents), push.npos) << push;
    }
    // Spends the remaining gold. The loop ends because each rifle lowers the balance by its price.
    while (FindJsonValue(buy(1), "RS") == "0") {
    }
    EXPECT_EQ(FindJsonValue(buy(1), "RS"), "400");  // eRtn_DB_ShopItem_Not_Enough_Gold

    EXPECT_EQ(anna.CallLobby("ANS_ATTENDANCE_EVENT_LIST"),
              R"({"RS":0,"al":[{"EventID":1,"CurAttendanceTurn":0}],"cal":[]})");
    const std::string today = R"("ReqType":1,"EventID":1,"AttendanceTurn":0)";
    EXPECT_EQ(anna.CallLobby("ANS_CHECK_ATTENDANCE_EVENT", today), R"({"RS":0,"GI":0,"C":0})");
    EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
    EXPECT_EQ(anna.CallLobby("ANS_CHECK_ATTENDANCE_EVENT", today),
              R"({"RS":3302})");  // eRtn_User_Attendance_Already_Exist
}

}  // namespace
