// What players have while time passes, and clocks that went wrong.
#include "engine/core/date.h"
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

using engine::Date;

namespace {

// The tests below count on how this cuts a value: of an empty list it gives just "[", and where
// several records have the key it gives that of the first.
std::string Field(const std::string& json, const std::string& key) {
    return TestHost::FindJsonValue(json, key);
}

TEST_F(OfflineHost, WhereARentedKnifeRunsOutIsTheOneThatEverybodyHas) {
    TestPlayer anna(*this, "Anna");
    const std::string uid = Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", "\"ID\":7"), "UID");
    anna.Call(anna.lobby, "ANS_BAGPACK_EVENT",
              R"("EL":[{"bagpackIndex":0,"slotIndex":3,"equip":true,"uid":)" + uid + "}]");
    // The knife of offer 7 is rented for 24 hours. After 23 of them the list of what has run out
    // is still empty; the 3600 seconds added below reach the full 86400, and that has to be
    // enough.
    Advance(23 * 3600);
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_DELETE_EXPIRE_ITEM"), "ItemUID"), "[");
    Advance(3600);
    const std::string gone = anna.Call(anna.lobby, "ANS_DELETE_EXPIRE_ITEM");
    EXPECT_NE(gone.find("\"ItemUID\":[" + uid + R"(],"BPL":[{"Idx":0,"UID":[3,4,5,6,7,0,0,0,0]})"), gone.npos)
        << gone;
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)"), "ID"), "0")
        << "she is told";
}

// Another one would end one day, and a mail would say that it was his own.
TEST_F(OfflineHost, WhatOneHasForGoodComesBackAsHalfItsPrice) {
    // The rifle comes to her from a box, out of collected pieces and by a plain purchase. Once she
    // has it for good, the first two have to bring 200 gold in its place, and the third has to be
    // refused.
    const std::string usual = "1110000011", rifle = "1110000009", gold = "1200000002", half = "200";
    std::string facts = TestHost::TablesJson();
    // Puts the rifle in the place of the usual prize, both for reward 2 and for what ten pieces
    // are exchanged for. The tables have to hold these exact texts, keys in this order, for the
    // edit to land.
    for (const char* prize : {R"("RewardID":2,"RewardItemID":)", R"("NeedCount":10,"GetItemCode":)"})
        facts.replace(facts.find(prize + usual) + std::strlen(prize), usual.size(), rifle);
    const std::string texts = R"("Texts_ENG":[)", why = "It is yours already.";
    facts.insert(facts.find(texts) + texts.size(), R"({"Index":110746,"Value":")" + why + "\"},");
    // The stream is a temporary, so the file is written and closed at the end of this line, before
    // the host starts anew.
    std::ofstream(folder / "host.json") << facts;
    Start();
    TestPlayer anna(*this, "Anna");
    const auto draw = [&] {  // at the latest the third box holds it
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", "\"ID\":2"), "RS"), "0");
        return anna.lobby.pushes.back();
    };
    EXPECT_EQ(Field(draw(), "RIID"), rifle);
    const std::string again = draw();
    EXPECT_EQ(Field(again, "RIID") + " " + Field(again, "RIC"), gold + " " + half) << again;
    EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", "\"ID\":12"), "RS"), "0")
        << "nor is it sold to her";

    const auto newest = [&] { return anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)"); };
    // Each gift has to be taken before the next code is entered, since the UID is read from the
    // head of the list. After the second one the newest mail is that of the exchange: the gold,
    // with the reason.
    for (const char* code : {"HARBOURGREETING2", "HARBOURGREETING3"}) {  // its pieces
        anna.Call(anna.lobby, "ANS_COUPON_REWARD", std::string("\"couponNumber\":\"") + code + "\"");
        anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", "\"MT\":0,\"UID\":" + Field(newest(), "UID"));
    }
    const std::string mail = newest();
    EXPECT_EQ(Field(mail, "ID") + " " + Field(mail, "C") + " " + Field(mail, "DES"),
              gold + " " + half + " " + why)
        << mail;
    EXPECT_EQ(
        Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", "\"MT\":0,\"UID\":" + Field(mail, "UID")), "GI"),
        "1");
    const std::string taken = newest();
    EXPECT_EQ(Field(taken, "ID") + " " + Field(taken, "DES"), gold + " " + why) << "it goes on saying so";
}

// Otherwise a rented one would leave his bag although he has its like.
TEST_F(OfflineHost, WhatOneHasForATimeBecomesHisWhenHeGetsItForGood) {
    const std::string rented = R"("Hour":24,"GetItemCode":)", knife = "1110000007", rifle = "1110000009";
    const std::string number = R"("LinkID":110000009)";
    std::string facts = TestHost::TablesJson();
    facts.replace(facts.find(rented + knife) + rented.size(), knife.size(), rifle);
    facts.replace(facts.find(number), number.size(), number + R"(,"Type":2)");
    std::ofstream(folder / "host.json") << facts;
    Start();
    TestPlayer anna(*this, "Anna");
    const auto buy = [&](const char* offer) { return anna.Call(anna.lobby, "ANS_BUY_ITEM", offer); };
    const std::string uid = Field(buy("\"ID\":7"), "UID");
    const std::string his = buy("\"ID\":12");
    // The uid has to be that of the rented one: it is turned into a lasting one, not replaced. An
    // EH of -1 stands for no end, where a rental has its hours, such as 24.
    EXPECT_EQ(Field(his, "UID") + " " + Field(his, "EH"), uid + " -1") << his;
}

// The purchase that can't be saved is refused and pushes nothing. The same one right afterwards
// has to succeed and push, so the failure mustn't leave anything behind that blocks it. Only the
// two failures are logged.
TEST_F(OfflineHost, NobodyHearsOfAPrizeThatCantBeSaved) {
    constexpr const char *kBox = "\"ID\":2", *kPackage = "\"ID\":8";
    TestPlayer anna(*this, "Anna");
    int complaints = 0;
    log = [&](const std::string&) { ++complaints; };
    for (const char* thing : {kBox, kPackage}) {
        anna.lobby.pushes.clear();
        {
            const FullDisk disk;
            EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", thing), "RS"), "0");
        }
        EXPECT_EQ(anna.lobby.pushes, std::vector<std::string>()) << thing;
        EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", thing), "RS"), "0");
        EXPECT_NE(anna.lobby.pushes, std::vector<std::string>()) << thing;
    }
    EXPECT_EQ(complaints, 2);
}

// The same request is sent three times: refused on the full disk, granted afterwards, then refused
// again. So a failed attempt mustn't mark the mail as taken, and a granted one has to.
TEST_F(OfflineHost, MailsCanBeReadButNotTakenWhileTheDiskIsFull) {
    TestPlayer anna(*this, "Anna");
    log = [](const std::string&) {};
    std::string mails, take;
    {
        const FullDisk disk;
        mails = anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        take = "\"MT\":0,\"UID\":" + Field(mails, "UID");
        EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", take), "RS"), "0");
    }
    EXPECT_EQ(Field(mails, "RS"), "0");
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", take), "RS"), "0");
    EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", take), "RS"), "0") << "once";
}

TEST_F(OfflineHost, NobodyFightsOnWithARentedWeaponByLeavingItInHisBag) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const std::string mails = anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    const std::string gift =
        anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", "\"MT\":0,\"UID\":" + Field(mails, "UID"));
    anna.Call(anna.lobby, "ANS_BAGPACK_EVENT",
              R"("EL":[{"bagpackIndex":0,"slotIndex":4,"equip":true,"uid":)" + Field(gift, "UID") + "}]");
    const std::string rented = "1110000010", usual = "1110000008";
    for (const std::string& hers : {rented, usual}) {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":20,"GT":60,"GRW":1})");
        bruno.CountNewPushes("");
        for (const std::string& thrown : {rented, usual}) {
            anna.CallGame("UPDATE_THROW_GRENADE",
                          "\"weaponIndex\":" + thrown + R"(,"shotPos":{"x":-5,"y":3,"z":0})");
            // A count compared with a bool: exactly 1 push if the weapon is the one she has,
            // otherwise 0. In the first match that is the rented one, in the second, a week later,
            // the usual one.
            EXPECT_EQ(bruno.CountNewPushes("SYNC_THROW_GRENADE"), thrown == hers);
        }
        Advance(7 * 24 * 3600);  // so long she has it
    }
}

TEST_F(OfflineHost, WhoDeletesAllMailKeepsWhatHadNoRoomInHisList) {
    {
        const TestPlayer anna(*this, "Anna");
    }
    // The host has to let go of the data folder before the test opens the accounts in it by
    // itself.
    hubs.reset();
    {
        const host::GameTables facts(TestHost::TablesJson());
        host::Accounts accounts(folder / "data", facts, log);
        // 50 texts of 13000 characters make 650000, more than one list takes, so some mails are
        // missing from the first answer.
        for (int i = 0; i < 50; ++i)
            accounts.SendMail(accounts.FindByDevice("dev-Anna")->id,
                              {.sender = "GM", .title = "News", .text = std::string(13'000, 'x')},
                              engine::Date::UtcNow().ToUnixTime());
    }
    Start();
    TestPlayer anna(*this, "Anna");
    const auto list = [&] { return anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)"); };
    const std::string listed = list();
    anna.Call(anna.lobby, "ANS_DELETE_MAILBOX", "\"RT\":0,\"MT\":0,\"UID\":" + Field(listed, "UID"));
    anna.Call(anna.lobby, "ANS_DELETE_MAILBOX", R"("RT":1,"MT":0,"UID":0)");
    const std::string left = Field(list(), "UID");
    EXPECT_NE(left, "");
    // The comma belongs to the search: without it a UID of 5 would also be found in 51.
    EXPECT_EQ(listed.find("\"UID\":" + left + ","), listed.npos);
}

TEST_F(OfflineHost, AClockThatWasAheadCostsNoReward) {
    const auto attend = [this] {
        Start();
        TestPlayer anna(*this, "Anna");
        return Field(anna.Call(anna.lobby, "ANS_CHECK_ATTENDANCE_EVENT",
                               R"("ReqType":1,"EventID":1,"AttendanceTurn":0)"),
                     "RS");
    };
    // After a reward in 2031, the one of 2026 must not have to wait until the clock has caught up.
    // It is paid once, and the second try on that day gets 3302.
    Date::SetFixedTime(Date::FromParts(2031, 3, 4, 12));
    EXPECT_EQ(attend(), "0");
    Date::SetFixedTime(Date::FromParts(2026, 3, 4, 12));
    EXPECT_EQ(attend(), "0");
    EXPECT_EQ(attend(), "3302") << "once a day";
    Date::SetFixedTime({});
}

// Plays evenings on chosen dates. Begin sets the clock and then starts the host, so that its start
// already falls on that date; the saved data go on from one evening to the next unless Forget
// removes them.
struct ClockErrors : OfflineHost {
    static constexpr const char *kRent = "\"ID\":11", *kRifle = R"("ID":1110000009,)";

    // The fixed time would outlive the test and reach those that follow.
    ~ClockErrors() override { Date::SetFixedTime({}); }
    void Begin(const std::optional<Date>& evening) {
        Date::SetFixedTime(evening);
        Start();
    }
    void Forget() {
        hubs.reset();
        std::filesystem::remove_all(folder / "data");
    }
    static void Wear(TestPlayer& who, int slot, const std::string& got) {
        who.Call(who.lobby, "ANS_BAGPACK_EVENT",
                 R"("EL":[{"bagpackIndex":0,"slotIndex":)" + std::to_string(slot) +
                     R"(,"equip":true,"uid":)" + Field(got, "UID") + "}]");
    }
    static std::string Buy(TestPlayer& who, const char* offer) {
        return who.Call(who.lobby, "ANS_BUY_ITEM", offer);
    }
    static std::string Mails(TestPlayer& of) {
        return of.Call(of.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    }
    // Goes on one character after a hit, so overlapping ones count too: "aa" is in "aaa" twice.
    static int Count(const std::string& in, const std::string& what) {
        int found = 0;
        for (std::size_t at = 0; (at = in.find(what, at)) != in.npos; ++at) ++found;
        return found;
    }
};

// Of an empty battery, or a slip of the finger.
TEST_F(ClockErrors, CostsNobodyWhatIsHis) {
    // One clock is 33 days ahead of 4 March 2026, one more than 70 years, and three are behind.
    // The outcome has to be the same for them all.
    for (const auto& wrong :
         {Date::FromParts(2026, 4, 6, 20), Date::FromParts(2098, 1, 1), Date::FromParts(2026, 2, 1, 20),
          Date::FromParts(2000, 1, 1), Date::FromParts(1970, 1, 1, 1)}) {
        SCOPED_TRACE(wrong->Format("yyyy-MM-dd"));
        Forget();
        Begin(Date::FromParts(2026, 3, 4, 20));
        {
            TestPlayer anna(*this, "Anna");
            Wear(anna, 0, Buy(anna, kRent));
        }
        Begin(wrong);
        {
            TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
            Wear(anna, 4, anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", R"("MT":0,"UID":2)"));
            anna.Call(anna.lobby, "ANS_COUPON_REWARD", R"("couponNumber":"HARBOURGREETING2")");
            Mails(anna);  // she has seen it, and leaves it there
            bruno.Call(bruno.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"See you tomorrow")");
        }
        // 23 hours after the purchase, so 25 of the rifle's 48 are left: it has to be there once,
        // neither lost nor doubled.
        Begin(Date::FromParts(2026, 3, 5, 19));
        TestPlayer anna(*this, "Anna");
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), 1) << anna.lobbyEntryAnswer;
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, R"("ID":1110000010,)"), 1)
            << "what she began to use that evening";
        // An account begins with two gifts. One was taken and the coupon brought another, so 2 - 1
        // + 1 = 2 are still waiting.
        EXPECT_EQ(Count(Mails(anna), "\"IT\":0"), 2) << Mails(anna);
        const std::string notes = anna.Call(anna.lobby, "ANS_NOTEBOX_LIST", R"("LUID":0)");
        EXPECT_EQ(Count(notes, "See you tomorrow"), 1) << notes;
    }
}

TEST_F(ClockErrors, IsNotThatOfWhoComesBackAfterAHoliday) {
    std::string rented;
    Forget();
    Begin(Date::FromParts(2026, 3, 4, 20));
    {
        TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
        const std::string got = Buy(anna, kRent);
        rented = Field(got, "UID");
        Wear(anna, 0, got);
        bruno.Call(bruno.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"See you tomorrow")");
    }
    // Here the clock is right and the time has really passed. After 23 hours the rifle is there,
    // after 41 days it is gone, and it mustn't come back the day after.
    for (const auto& [day, has] : {std::pair(Date::FromParts(2026, 3, 5, 19), 1),
                                   {Date::FromParts(2026, 4, 14, 20), 0},
                                   {Date::FromParts(2026, 4, 15, 20), 0}}) {
        SCOPED_TRACE(day->Format("yyyy-MM-dd"));
        Begin(day);
        TestPlayer anna(*this, "Anna");
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), has);
        anna.Call(anna.lobby, "UPDATE_INVENTORY_NEW_ITEM", "\"NewItemList\":[" + rented + "]");
        EXPECT_EQ(Count(anna.Call(anna.lobby, "ANS_INVENTORY_NEW_ITEM"), rented), has)
            << "nothing to look at";
        // Her notes aren't asked for in March, so in April the note is one she has never opened,
        // and it has to be gone all the same.
        if (day->Format("MM") == "03") continue;  // she leaves it unread
        const std::string notes = anna.Call(anna.lobby, "ANS_NOTEBOX_LIST", R"("LUID":0)");
        EXPECT_EQ(Count(notes, "See you tomorrow"), 0) << notes;
    }
}

TEST_F(ClockErrors, EndsNoGiftThatCameLater) {
    // She starts with two gifts under a clock far ahead. The coupon of March 2026 adds the third,
    // which has to be there 40 days later too; entering the code again in April adds none.
    for (const auto& [day, gifts] : {std::pair(Date::FromParts(2098, 1, 1), 2),
                                     {Date::FromParts(2026, 3, 5, 19), 3},
                                     {Date::FromParts(2026, 4, 14, 20), 3}}) {
        Begin(day);
        TestPlayer anna(*this, "Anna");
        if (gifts > 2) anna.Call(anna.lobby, "ANS_COUPON_REWARD", R"("couponNumber":"HARBOURGREETING2")");
        EXPECT_EQ(Count(Mails(anna), "\"IT\":0"), gifts) << day->Format("yyyy-MM-dd");
    }
}

// Otherwise she would have two of a kind, and one of them would end one day.
TEST_F(ClockErrors, LeavesOneOfWhatWasBoughtOnceMoreMeanwhile) {
    const auto begin = Date::FromParts(2026, 3, 4, 20), later = Date::FromParts(2026, 3, 4, 21);
    // Meanwhile she either rents the rifle again or buys it for good. Rented twice, it keeps the
    // end of the first rental: one hour after that purchase 172800 - 3600 = 169200 seconds are
    // left. Bought for good, it has no end, hence -1.
    for (const auto& [offer, lasts] : {std::pair(kRent, "169200"), std::pair("\"ID\":12", "-1")}) {
        Forget();
        Begin(begin);
        {
            TestPlayer anna(*this, "Anna");
            Wear(anna, 0, Buy(anna, kRent));
        }
        Begin(Date::FromParts(2026, 4, 6, 20));
        {
            TestPlayer anna(*this, "Anna");
            EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), 0) << "it has run out";
            Buy(anna, offer);
        }
        Begin(later);
        TestPlayer anna(*this, "Anna");
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), 1) << anna.lobbyEntryAnswer;
        // Cut at the rifle, as Field would otherwise find the RemainTime of whatever comes first
        // in the answer.
        EXPECT_EQ(Field(anna.lobbyEntryAnswer.substr(anna.lobbyEntryAnswer.find(kRifle)), "RemainTime"),
                  lasts);
    }
}

TEST_F(ClockErrors, IsNoReasonToKeepEverythingForEver) {
    Forget();
    const host::GameTables facts(TestHost::TablesJson());
    host::Accounts accounts(folder / "data", facts, log);
    const std::int64_t anna = accounts.CreateForDevice("dev-Anna")->id, now = 10'000;
    // Each rifle is rented for an hour from now - i. Even the oldest ends at 10000 - 149 + 3600 =
    // 13451, which is after now, so by their dates all 150 could come back. Only the limit holds
    // them to 100.
    for (int i = 0; i < 150; ++i) {
        host::Item item = accounts.AddItem(anna, {1110000009, 1, 1});
        accounts.StartExpiry(item, now - i);
        accounts.ArchiveExpiredItem(anna, item.uid);
        accounts.SendMail(anna, {.title = "News"}, now);
    }
    const auto kept = accounts.RestoreItems(anna, now);
    EXPECT_EQ(kept.size(), 100u);
    EXPECT_EQ(std::ranges::min(kept, {}, &host::Item::expiresAt).expiresAt, now - 99 + 3600)
        << "the last ones";
    // 100 of the 150 news stay, and the two gifts that a new account has make 102. The gifts are
    // the only mails here with an item.
    accounts.GetDatabase().Run("SELECT COUNT(*), SUM(item != 0) FROM mail", {}, [](const auto& row) {
        EXPECT_EQ(row.Number(0), 102);
        EXPECT_EQ(row.Number(1), 2) << "what she hasn't taken stays";
    });
}

}  // namespace
