// Accounts and what belongs to them, over real connections.
#include "host/accounts.h"
#include "tests/host/test_host.h"

namespace {

using Lobby = TestHost;

TEST_F(Lobby, ANewPlayerHasWhatHeNeeds) {
    LobbyClient anna(port, "Anna");
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "RS"), "0") << anna.lobbyEntryAnswer;
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "NN"), "Anna");
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("GD":[0,5000,100,0,0,3,0,0,0,0,0,0,0])"), std::string::npos)
        << anna.lobbyEntryAnswer;
    RawClient game(port, "GameHub", "&ukey=" + anna.userKey + "&nick=Anna");
    EXPECT_NE(game.Call("ANS_USE_SUPPLY_ITEM", anna.RequestJson(R"("T":1,"GI":1,"CI":0,"C":9)"))
                  .find(R"("GI":1,"CI":0,"V":0,"C":5000})"),
              std::string::npos)
        << "gold heals nobody, and none is lost";
    EXPECT_NE(anna.lobbyEntryAnswer.find(R"("OD":{"GQ":0,"BM":255,)"), std::string::npos);
    EXPECT_NE(anna.lobbyEntryAnswer.find(
                  R"({"Idx":0,"UID":[3,4,5,6,7,0,0,0,0]},{"Idx":1,"UID":[0,0,0,8,0,0,0,0,0]})"),
              std::string::npos)
        << anna.lobbyEntryAnswer;
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "CUID"), "1");
}

TEST_F(Lobby, NamesFollowTheRules) {
    LobbyClient anna(port, "Anna"), first(port, "Anna1");
    RawClient auth(port, "AuthHub");
    const std::string who = R"({"UKey":"","H":0,"Platform":1,"UDID":"dev-x"})";
    auth.Call("ANS_CREATE_GUEST", who);
    const std::string key = FindJsonValue(auth.Call("ANS_GUEST_LOGIN", who), "UKey");
    for (const auto& [name, code] : {std::pair("Abc", "2009"),
                                     {"Abcdefghijklmnopq", "2009"},
                                     {"An na", "2009"},
                                     {"An<b>", "2009"},
                                     {"TheSystem", "2009"},
                                     {"Adm1n", "2009"},
                                     {"5YSTEM", "2009"},
                                     {"\u0410nna", "2009"},  // the first letter is a Russian one
                                     {"AnnaI", "2008"},      // somebody is called Anna1
                                     {"한국", "0"},
                                     {"Bruno", "2009"},
                                     {"aNNA", "2009"}})
        EXPECT_EQ(
            FindJsonValue(
                auth.Call("ANS_XJ_SET_NICKNAME", "{\"UKey\":\"" + key + "\",\"NN\":\"" + name + "\"}"), "RS"),
            code)
            << name;
    LobbyClient other(port, "aNNA");  // taken
    EXPECT_EQ(FindJsonValue(other.lobbyEntryAnswer, "RS"), "2017");
}

TEST_F(Lobby, AllIsThereAgainAfterARestart) {
    std::string bags, counts;
    {
        LobbyClient anna(port, "Anna"), bruno(port, "Bruno");
        anna.lobby->Send("UPDATE_GAME_OPTION", anna.RequestJson(R"("OD":{"GQ":2,"BM":1})"));
        const std::string mails = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        EXPECT_EQ(FindJsonValue(mails, "ID"), "1110000010") << mails;
        const std::string take =
            anna.CallLobby("ANS_TAKE_MAILBOX", "\"UID\":" + FindJsonValue(mails, "UID") + ",\"MT\":0");
        const std::string flash = FindJsonValue(take, "UID");
        EXPECT_EQ(FindJsonValue(take, "EH"), "168") << take;
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_TAKE_MAILBOX",
                                               "\"UID\":" + FindJsonValue(mails, "UID") + ",\"MT\":0"),
                                "RS"),
                  "2401");
        EXPECT_NE(anna.CallLobby("ANS_TAKE_MAILBOX", R"("UID":1,"MT":0)").find(R"("GI":1,"C":6000})"),
                  std::string::npos);

        const std::string equip =
            "\"EL\":[{\"bagpackIndex\":0,\"slotIndex\":4,\"uid\":" + flash + ",\"itemID\":0,\"equip\":true}]";
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BAGPACK_EVENT", equip), "RemainTime"), "604800");
        EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_BAGPACK_EVENT", equip), "RS"), "10002")
            << "it isn't his";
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
    EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "INM"), "1") << "a note that she hasn't read";
    EXPECT_EQ(anna.CallLobby("ANS_INVENTORY_NEW_ITEM"), R"({"RS":0,"NewItemList":[21]})")
        << "he may not have seen it";
    const auto boxesWithNews = [&] {
        const std::string list = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        return list.substr(list.find("\"NB\""));
    };
    EXPECT_EQ(boxesWithNews(), R"("NB":[2]})");
    EXPECT_NE(anna.CallLobby("ANS_NOTEBOX_LIST", R"("LUID":0)").find(R"("SN":"Bruno","DES":"\"hi\"")"),
              std::string::npos);
    EXPECT_EQ(boxesWithNews(), R"("NB":[]})");
    EXPECT_NE(anna.CallLobby("ANS_DELETE_MAILBOX", R"("UID":0,"MT":0,"RT":1)").find(R"("DM":[)"),
              std::string::npos);
    EXPECT_NE(anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)").find(R"("ML":[])"), std::string::npos);
    EXPECT_EQ(FindJsonValue(LobbyClient(port, "Anna").lobbyEntryAnswer, "INM"), "0");
}

TEST_F(Lobby, WhoDeletesAllMailKeepsWhatHeHasNotSeen) {
    LobbyClient anna(port, "Anna");
    anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    anna.CallLobby("ANS_COUPON_REWARD", R"("couponNumber":"HARBOURGREETING2")");
    anna.CallLobby("ANS_DELETE_MAILBOX", R"("UID":0,"MT":0,"RT":1)");
    const std::string left = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    EXPECT_EQ(FindJsonValue(left, "ID"), "1220000001") << left;
    EXPECT_EQ(left.find("},{"), left.npos) << left;
}

TEST_F(Lobby, WhoPaysForADayHasADay) {
    const host::GameTables facts(TablesJson());
    host::Accounts accounts(folder / "own", facts, [](const std::string&) {});
    const auto anna = accounts.CreateForDevice("dev")->id;
    constexpr int kDay = 24, kHour = 3600;
    host::Item rifle = accounts.AddItem(anna, {1110000005, 1, kDay});
    accounts.StartExpiry(rifle, 0);
    accounts.ExtendItem(rifle, kDay, kHour);
    EXPECT_EQ(rifle.expiresAt, 2 * kDay * kHour);
    accounts.ExtendItem(rifle, kDay, 100 * kHour);
    EXPECT_EQ(rifle.expiresAt, (100 + kDay) * kHour) << "it had run out";
}

TEST_F(Lobby, LongMailsCloseNoLine) {
    const host::GameTables facts(TablesJson());
    host::Accounts accounts(folder / "own", facts, [](const std::string&) {});
    const auto anna = accounts.CreateForDevice("dev")->id;
    for (int i = 0; i < 100; ++i)
        accounts.SendMail(anna, {.sender = "GM", .title = "News", .text = std::string(13'000, 'x')}, 0);
    const auto listed = accounts.ListMails(anna, host::kItemMail, 0);
    EXPECT_GT(listed.size(), 5u);
    EXPECT_LT(listed.size(), 15u) << "a line that breaks sends again what has less than 256 kB";
}

TEST_F(Lobby, NoGiftIsLostBehindOtherMail) {
    const host::GameTables facts(TablesJson());
    host::Accounts accounts(folder / "own", facts, [](const std::string&) {});
    const auto anna = accounts.CreateForDevice("dev")->id;
    for (int i = 0; i < 200; ++i) accounts.SendMail(anna, {.sender = "GM", .title = "News", .text = ""}, 0);
    const auto listed = accounts.ListMails(anna, host::kItemMail, 0);
    ASSERT_EQ(listed.size(), 100u);
    EXPECT_EQ(listed.front().ID, 0) << "the newest stands first";
    EXPECT_EQ(listed.back().ID, 1200000002) << "what everybody begins with";
}

TEST_F(Lobby, AMonthlyPackageBringsItsFirstGiftAtOnceAndTheNextTomorrow) {
    LobbyClient anna(port, "Anna");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":4"), "RS"), "0");
    EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
    const std::string bought = anna.lobby->ReadPush();
    EXPECT_EQ(FindJsonValue(bought, "GID") + " " + FindJsonValue(bought, "LSL"), "7 [1") << bought;
    for (const std::string level : {"-1", "0"})
        EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_PACKAGE_REWARD", "\"GID\":7,\"LV\":" + level), "RS"),
                  "3405")
            << level;
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_USER_BLOB_DATA"), "BPB"), "[8")
        << "no calendar before the first gift";
    anna.CallLobby("ANS_CHANGE_USER_BLOB_DATA", R"("blobIndex":0)");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_USER_BLOB_DATA"), "BPB"), "[9")
        << "today's attendance, and packages";
}

TEST_F(Lobby, APackageThatGrowsWithItsOwnerIsSoldOnce) {
    LobbyClient anna(port, "Anna");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":10"), "RS"), "0");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_PACKAGE_REWARD", R"("GID":9,"LV":1)"), "IC"), "true");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_BUY_ITEM", "\"ID\":10"), "RS"), "3407")
        << "all of it has been claimed";
}

TEST_F(Lobby, ACouponBringsPiecesAndTenOfThemTheWhole) {
    LobbyClient anna(port, "Anna");
    const auto type = [&](const std::string& code) {
        return FindJsonValue(anna.CallLobby("ANS_COUPON_REWARD", "\"couponNumber\":\"" + code + "\""), "RS");
    };
    const auto take = [&] {
        const std::string mails = anna.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        return anna.CallLobby("ANS_TAKE_MAILBOX", "\"UID\":" + FindJsonValue(mails, "UID") + ",\"MT\":0");
    };
    EXPECT_EQ(type("NOBODYKNOWSTHIS1"), "3057");
    EXPECT_EQ(type("LongGoneLongGone"), "3053");
    EXPECT_EQ(type("HarbourGreeting2"), "0");
    EXPECT_EQ(type("HARBOURGREETING2"), "3052") << "once";
    const std::string seven = take();
    EXPECT_EQ(FindJsonValue(seven, "ID") + " " + FindJsonValue(seven, "C"), "1220000001 7") << seven;
    EXPECT_EQ(type("HARBOURGREETING3"), "0");
    const std::string rest = take();
    EXPECT_EQ(FindJsonValue(rest, "C"), "4") << rest;
    EXPECT_EQ(TestHost::FindJsonValue(rest.substr(rest.find("II")), "UID"),
              TestHost::FindJsonValue(seven.substr(seven.find("II")), "UID"))
        << "they lie together";
    EXPECT_EQ(FindJsonValue(take(), "ID"), "1110000011");
    EXPECT_EQ(type("HARBOURGREETING4"), "0");
    const std::string last = take();
    EXPECT_EQ(FindJsonValue(last.substr(last.find("II")), "C"), "0") << last;
    for (int guess = 0; guess < 10; ++guess) type("NOBODYKNOWSTHIS2");
    EXPECT_EQ(type("LONGGONELONGGONE"), "3057") << "nobody tries them all";
    EXPECT_EQ(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1220000001"), std::string::npos)
        << "no piece is left";
}

TEST_F(Lobby, EverybodyHearsThatTheServersClose) {
    Start({.timeScale = 10});
    GameClient anna(port, "Anna");
    host->CloseForMaintenance(true, 30);
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "ClosingRemain"), "30");
    LobbyClient late(port, "Late");
    EXPECT_EQ(FindJsonValue(late.lobby->ReadPush(), "NT"), "1");
    while (FindJsonValue(anna.CallLobby("ANS_SERVER_TIME"), "RS") != "1006")
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "ClosingRemain"), "0")
        << "whose clock is late hears it, too";
    host->CloseForMaintenance(false);
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_SERVER_TIME"), "RS"), "0");

    host->CloseForMaintenance(true, 30);
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "NT"), "1");
    host->CloseForMaintenance(false);
    EXPECT_EQ(FindJsonValue(anna.lobby->ReadPush(), "NT"), "3") << "they stay open after all";
    host->CloseForMaintenance(true);
    EXPECT_EQ(anna.CallLobby("ANS_SERVER_TIME"), R"({"RS":1006})") << "at once";
}

TEST_F(Lobby, TheShopTakesWhatItCostsAndGivesWhatItSays) {
    LobbyClient anna(port, "Anna");
    const auto buy = [&](int id) { return anna.CallLobby("ANS_BUY_ITEM", "\"ID\":" + std::to_string(id)); };
    const std::string rifle = buy(1);
    EXPECT_EQ(FindJsonValue(rifle, "ID") + " " + FindJsonValue(rifle, "RemainTime") + " " +
                  FindJsonValue(rifle, "EH"),
              "1110000005 86400 24");
    EXPECT_NE(rifle.find(R"("GI":1,"C":4200,"PGI":-1,"PC":0})"), rifle.npos) << rifle;
    const std::string longer = anna.CallLobby("ANS_ITEM_PERIOD_EXTENTION",
                                              "\"IUID\":" + FindJsonValue(rifle, "UID") + ",\"SIID\":1");
    EXPECT_EQ(FindJsonValue(longer, "RemainTime"), "172800") << longer;
    EXPECT_TRUE(longer.ends_with(R"("GI":1,"C":3400})")) << longer;
    const std::string once = buy(11), again = buy(11);
    EXPECT_EQ(FindJsonValue(again, "UID") + " " + FindJsonValue(again, "RemainTime"),
              FindJsonValue(once, "UID") + " 172800")
        << "what one can have only once lasts longer";
    EXPECT_EQ(FindJsonValue(buy(8), "RS"), "0");
    EXPECT_EQ(FindJsonValue(buy(8), "RS"), "3407") << "it was for the first purchase";
    EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
    EXPECT_EQ(FindJsonValue(buy(3), "RS"), "2303") << "no longer sold";
    EXPECT_EQ(FindJsonValue(buy(9), "RS"), "2301");

    // The third box holds the rare thing at last.
    for (const char* held :
         {R"("SPC":1,"SIL":[{"GR":1,"RA":0,"RIID":1200000002,"RIH":-1,"RIC":50}],"GD":[0,50,)",
          R"("SPC":2,"SIL":[{"GR":1,)", R"("SPC":0,"SIL":[{"GR":3,"RA":1,"RIID":1110000011,)"}) {
        EXPECT_EQ(FindJsonValue(buy(2), "RS"), "0");
        const std::string push = anna.lobby->ReadPush();
        EXPECT_NE(push.find(held), push.npos) << push;
    }
    while (FindJsonValue(buy(1), "RS") == "0") {
    }
    EXPECT_EQ(FindJsonValue(buy(1), "RS"), "400");

    EXPECT_EQ(anna.CallLobby("ANS_ATTENDANCE_EVENT_LIST"),
              R"({"RS":0,"al":[{"EventID":1,"CurAttendanceTurn":0}],"cal":[]})");
    const std::string today = R"("ReqType":1,"EventID":1,"AttendanceTurn":0)";
    EXPECT_EQ(anna.CallLobby("ANS_CHECK_ATTENDANCE_EVENT", today), R"({"RS":0,"GI":0,"C":0})");
    EXPECT_EQ(anna.lobby->ReadPush(), "SYNC_NEW_MAIL {}");
    EXPECT_EQ(anna.CallLobby("ANS_CHECK_ATTENDANCE_EVENT", today), R"({"RS":3302})");
}

}  // namespace
