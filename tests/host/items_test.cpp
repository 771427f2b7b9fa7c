// Items and mails of players: how items expire and are replaced, and what happens after the machine's date
// was wrong.
#include "engine/core/date.h"
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

using engine::Date;

namespace {

// Follows items and mails through purchases, gifts, expiry and deletion, and reads the results
// from the answers and pushes that a player gets. Time passes in two ways: Advance moves a running
// server on, while ClockErrors restarts the servers on fixed dates and keeps the data folder
// between them. Tests that need other shop offers write a changed host.json and call Start again
// before anybody signs in. Two tests work on the accounts directly, after the hubs have been shut
// down.
std::string Field(const std::string& json, const std::string& key) {
    return TestHost::FindJsonValue(json, key);
}
using HostItems = OfflineHost;

TEST_F(HostItems, AnExpiredKnifeIsReplacedByTheStarterKnife) {
    TestPlayer anna(*this, "Anna");
    const std::string uid = Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", "\"ID\":7"), "UID");
    anna.Call(anna.lobby, "ANS_BAGPACK_EVENT",
              R"("EL":[{"bagpackIndex":0,"slotIndex":3,"equip":true,"uid":)" + uid + "}]");
    // The knife is rented for 24 hours. After 23 the list of expired items is still empty, of
    // which Field returns just the opening bracket; one more hour ends the rental.
    Advance(23 * 3600);
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_DELETE_EXPIRE_ITEM"), "ItemUID"), "[");
    Advance(3600);
    const std::string answer = anna.Call(anna.lobby, "ANS_DELETE_EXPIRE_ITEM");
    // The bag counts its slots from 0, so the 6 at index 3 is the starter knife, back in the place
    // where the rented one was.
    EXPECT_NE(answer.find("\"ItemUID\":[" + uid + R"(],"BPL":[{"Idx":0,"UID":[3,4,5,6,7,0,0,0,0]})"),
              answer.npos)
        << answer;
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)"), "ID"), "0")
        << "she got no mail about it";
}

// A limited item would expire some day, and the mail about that would say that the player's own item had
// expired.
TEST_F(HostItems, DuplicatesOfPermanentItemsAreRefundedAtHalfPrice) {
    const std::string oldPrize = "1110000011", rifle = "1110000009", gold = "1200000002", halfPrice = "200";
    std::string tables = TestHost::TablesJson();
    // Puts the rifle in place of the old prize in both tables that name it. The search includes
    // the key before the number, so the same number elsewhere stays as it is.
    for (const char* prize : {R"("RewardID":2,"RewardItemID":)", R"("NeedCount":10,"GetItemCode":)"})
        tables.replace(tables.find(prize + oldPrize) + std::strlen(prize), oldPrize.size(), rifle);
    const std::string texts = R"("Texts_ENG":[)", explanation = "It is yours already.";
    // The explanation gets a text of its own, so that it can be recognised in the mail below.
    tables.insert(tables.find(texts) + texts.size(), R"({"Index":110746,"Value":")" + explanation + "\"},");
    // The tables are read when the servers start, so the file has to be written before Start.
    std::ofstream(folder / "host.json") << tables;
    Start();
    TestPlayer anna(*this, "Anna");
    const auto draw = [&] {  // the third box is guaranteed to contain the rifle
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", "\"ID\":2"), "RS"), "0");
        return anna.lobby.pushes.back();
    };
    EXPECT_EQ(Field(draw(), "RIID"), rifle);
    // Boxes four to six. The guaranteed rifle is one that she owns by now, so the draw announces
    // 200 gold instead.
    const std::string secondDraw = draw();
    EXPECT_EQ(Field(secondDraw, "RIID") + " " + Field(secondDraw, "RIC"), gold + " " + halfPrice)
        << secondDraw;
    EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", "\"ID\":12"), "RS"), "0")
        << "the shop sold her the same rifle again";

    const auto listMails = [&] { return anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)"); };
    for (const char* code : {"HARBOURGREETING2", "HARBOURGREETING3"}) {  // both contain pieces of the rifle
        anna.Call(anna.lobby, "ANS_COUPON_REWARD", std::string("\"couponNumber\":\"") + code + "\"");
        // The list is fetched again after each coupon, because the UID of the new mail is needed
        // to take it. The first coupon's mail has to be dealt with before the second arrives.
        anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", "\"MT\":0,\"UID\":" + Field(listMails(), "UID"));
    }
    // The pieces for a rifle that she has already aren't lost either: a mail brings the same 200
    // gold and says why.
    const std::string mail = listMails();
    EXPECT_EQ(Field(mail, "ID") + " " + Field(mail, "C") + " " + Field(mail, "DES"),
              gold + " " + halfPrice + " " + explanation)
        << mail;
    EXPECT_EQ(
        Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", "\"MT\":0,\"UID\":" + Field(mail, "UID")), "GI"),
        "1");
    const std::string mailsAfterwards = listMails();
    EXPECT_EQ(Field(mailsAfterwards, "ID") + " " + Field(mailsAfterwards, "DES"), gold + " " + explanation)
        << "the explanation has disappeared from the mail";
}

// Otherwise the limited item would leave the player's bag when it expires, although he owns the same one
// forever.
TEST_F(HostItems, BuyingALimitedItemForeverMakesItPermanent) {
    const std::string rented = R"("Hour":24,"GetItemCode":)", knife = "1110000007", rifle = "1110000009";
    const std::string rifleRow = R"("LinkID":110000009)";
    std::string tables = TestHost::TablesJson();
    // Offer 7 now rents out for 24 hours the same rifle that offer 12 sells forever.
    tables.replace(tables.find(rented + knife) + rented.size(), knife.size(), rifle);
    tables.replace(tables.find(rifleRow), rifleRow.size(), rifleRow + R"(,"Type":2)");
    std::ofstream(folder / "host.json") << tables;
    Start();
    TestPlayer anna(*this, "Anna");
    const auto buy = [&](const char* offer) { return anna.Call(anna.lobby, "ANS_BUY_ITEM", offer); };
    const std::string uid = Field(buy("\"ID\":7"), "UID");
    const std::string permanent = buy("\"ID\":12");
    // The UID is still that of the rented rifle, so it was changed in place and no second one was
    // added. The -1 takes the place of an expiry.
    EXPECT_EQ(Field(permanent, "UID") + " " + Field(permanent, "EH"), uid + " -1") << permanent;
}

TEST_F(HostItems, PrizesThatCannotBeSavedAreNotAnnounced) {
    constexpr const char *kBox = "\"ID\":2", *kPackage = "\"ID\":8";
    TestPlayer anna(*this, "Anna");
    int errors = 0;
    // Replaces the log of the fixture, as the failed purchases are expected to report errors here.
    // They are counted instead.
    log = [&](const std::string&) { ++errors; };
    for (const char* offer : {kBox, kPackage}) {
        anna.lobby.pushes.clear();
        {
            // The disk is full for as long as this object lives. The inner block ends that before
            // the same offer is bought again.
            const FullDisk disk;
            EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", offer), "RS"), "0");
        }
        // A push would have told her of a prize that isn't in her account. The second purchase,
        // with the disk working, proves that the offer normally does send one.
        EXPECT_EQ(anna.lobby.pushes, std::vector<std::string>()) << offer;
        EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_BUY_ITEM", offer), "RS"), "0");
        EXPECT_NE(anna.lobby.pushes, std::vector<std::string>()) << offer;
    }
    EXPECT_EQ(errors, 2);
}

TEST_F(HostItems, MailsCanBeReadButNotTakenWhileTheDiskIsFull) {
    TestPlayer anna(*this, "Anna");
    log = [](const std::string&) {};
    std::string mails, take;
    {
        const FullDisk disk;
        mails = anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        // The same request is sent three times: refused while the disk is full, accepted
        // afterwards, and refused again. The failed attempt must not use up the gift, and the
        // successful one must.
        take = "\"MT\":0,\"UID\":" + Field(mails, "UID");
        EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", take), "RS"), "0");
    }
    EXPECT_EQ(Field(mails, "RS"), "0");
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", take), "RS"), "0");
    EXPECT_NE(Field(anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", take), "RS"), "0")
        << "the item was taken twice";
}

TEST_F(HostItems, ExpiredWeaponsInABagCannotBeUsed) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const std::string mails = anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    const std::string gift =
        anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", "\"MT\":0,\"UID\":" + Field(mails, "UID"));
    anna.Call(anna.lobby, "ANS_BAGPACK_EVENT",
              R"("EL":[{"bagpackIndex":0,"slotIndex":4,"equip":true,"uid":)" + Field(gift, "UID") + "}]");
    const std::string rented = "1110000010", starter = "1110000008";
    // In the first match the rented grenade is in the bag, in the second it has expired and the
    // starter grenade is back. The bag isn't touched in between.
    for (const std::string& equipped : {rented, starter}) {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":20,"GT":60,"GRW":1})");
        // Moves past the pushes from the start of the match, so that the throws are counted alone.
        bruno.CountNewPushes("");
        for (const std::string& thrown : {rented, starter}) {
            anna.CallGame("UPDATE_THROW_GRENADE",
                          "\"weaponIndex\":" + thrown + R"(,"shotPos":{"x":-5,"y":3,"z":0})");
            // The comparison yields 0 or 1: Bruno has to see one throw of the equipped grenade and
            // none of the other, whatever number the client sends.
            EXPECT_EQ(bruno.CountNewPushes("SYNC_THROW_GRENADE"), thrown == equipped);
        }
        Advance(7 * 24 * 3600);  // the time after which the rented grenade expires
    }
}

TEST_F(HostItems, DeletingAllMailKeepsWhatDidNotFitOnThePage) {
    {
        // Signing in once creates the account that the mails are sent to.
        const TestPlayer anna(*this, "Anna");
    }
    // The servers have to let go of the data folder before the test opens the accounts in it
    // itself. The inner block closes them again before Start.
    hubs.reset();
    {
        const host::GameTables tables(TestHost::TablesJson());
        host::Accounts accounts(folder / "data", tables, log);
        // 50 mails of 13,000 characters are 650,000 in all, far more than one page of the list
        // takes.
        for (int i = 0; i < 50; ++i)
            accounts.SendMail(accounts.FindByDevice("dev-Anna")->id,
                              {.sender = "GM", .title = "News", .text = std::string(13'000, 'x')},
                              engine::Date::UtcNow().ToUnixTime());
    }
    Start();
    TestPlayer anna(*this, "Anna");
    const auto list = [&] { return anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)"); };
    const std::string listed = list();
    // Deletes one mail by its UID first and then everything at once. The second request must be
    // limited to what she has been shown.
    anna.Call(anna.lobby, "ANS_DELETE_MAILBOX", "\"RT\":0,\"MT\":0,\"UID\":" + Field(listed, "UID"));
    anna.Call(anna.lobby, "ANS_DELETE_MAILBOX", R"("RT":1,"MT":0,"UID":0)");
    const std::string remaining = Field(list(), "UID");
    EXPECT_NE(remaining, "");
    // The comma keeps a short number from matching the beginning of a longer one, as 5 would in
    // 52.
    EXPECT_EQ(listed.find("\"UID\":" + remaining + ","), listed.npos);
}

TEST_F(HostItems, AttendanceRewardsContinueAfterTheClockWasAhead) {
    // Restarts the servers on the date that is set, so what was attended before is known from the
    // data folder alone.
    const auto attend = [this] {
        Start();
        TestPlayer anna(*this, "Anna");
        return Field(anna.Call(anna.lobby, "ANS_CHECK_ATTENDANCE_EVENT",
                               R"("ReqType":1,"EventID":1,"AttendanceTurn":0)"),
                     "RS");
    };
    Date::SetFixedTime(Date::FromParts(2031, 3, 4, 12));
    EXPECT_EQ(attend(), "0");
    // This date is five years before the last reward. A rule that asks for a later day than the
    // last one would give her nothing until 2031.
    Date::SetFixedTime(Date::FromParts(2026, 3, 4, 12));
    EXPECT_EQ(attend(), "0");
    EXPECT_EQ(attend(), "3302") << "the reward of one day was given twice";
    // The fixed time isn't bound to this test, and later ones would go on using it.
    Date::SetFixedTime({});
}

// Starts the servers again and again on different dates, as if the machine's clock were wrong sometimes.
struct ClockErrors : OfflineHost {
    static constexpr const char *kRent = "\"ID\":11", *kRifle = R"("ID":1110000009,)";

    // Sets the real clock again even if a test ends early.
    ~ClockErrors() override { Date::SetFixedTime({}); }
    void StartOn(const std::optional<Date>& date) {
        // The date has to be set first, so that the servers never run on the one before.
        Date::SetFixedTime(date);
        Start();
    }
    void DeleteAccounts() {
        // The hubs go first, because they work with the files in this folder.
        hubs.reset();
        std::filesystem::remove_all(folder / "data");
    }
    // Equips the item that the player has got with this answer.
    static void Equip(TestPlayer& player, int slot, const std::string& answer) {
        player.Call(player.lobby, "ANS_BAGPACK_EVENT",
                    R"("EL":[{"bagpackIndex":0,"slotIndex":)" + std::to_string(slot) +
                        R"(,"equip":true,"uid":)" + Field(answer, "UID") + "}]");
    }
    static std::string Buy(TestPlayer& player, const char* offer) {
        return player.Call(player.lobby, "ANS_BUY_ITEM", offer);
    }
    static std::string Mails(TestPlayer& player) {
        return player.Call(player.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
    }
    static int Count(const std::string& text, const std::string& part) {
        int count = 0;
        // Goes on one character after each hit, so overlapping matches count as well: "aa" is
        // found twice in "aaa".
        for (std::size_t i = 0; (i = text.find(part, i)) != text.npos; ++i) ++count;
        return count;
    }
};

// The date can be wrong because of an empty battery or a typing error.
TEST_F(ClockErrors, CostNoItemsMailsOrNotes) {
    // The wrong dates lie on both sides of the right one, from a month away to several decades.
    // Each starts with new accounts.
    for (const auto& wrong :
         {Date::FromParts(2026, 4, 6, 20), Date::FromParts(2098, 1, 1), Date::FromParts(2026, 2, 1, 20),
          Date::FromParts(2000, 1, 1), Date::FromParts(1970, 1, 1, 1)}) {
        SCOPED_TRACE(wrong->Format("yyyy-MM-dd"));
        DeleteAccounts();
        StartOn(Date::FromParts(2026, 3, 4, 20));
        {
            TestPlayer anna(*this, "Anna");
            Equip(anna, 0, Buy(anna, kRent));
        }
        StartOn(wrong);
        {
            TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
            // On the wrong date she takes and equips an item that expires, so the start of its
            // time is wrong too.
            Equip(anna, 4, anna.Call(anna.lobby, "ANS_TAKE_MAILBOX", R"("MT":0,"UID":2)"));
            anna.Call(anna.lobby, "ANS_COUPON_REWARD", R"("couponNumber":"HARBOURGREETING2")");
            Mails(anna);  // marks the mail as read, but leaves the item in it
            bruno.Call(bruno.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"See you tomorrow")");
        }
        // 23 hours after the purchase: the rifle, rented for a day, has an hour left, although the
        // servers have been on another date meanwhile.
        StartOn(Date::FromParts(2026, 3, 5, 19));
        TestPlayer anna(*this, "Anna");
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), 1) << anna.lobbyEntryAnswer;
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, R"("ID":1110000010,)"), 1)
            << "the item that she first used on the wrong date is lost";
        // An account starts with two gifts. One was taken and the coupon brought one, so two
        // remain.
        EXPECT_EQ(Count(Mails(anna), "\"IT\":0"), 2) << Mails(anna);
        const std::string notes = anna.Call(anna.lobby, "ANS_NOTEBOX_LIST", R"("LUID":0)");
        EXPECT_EQ(Count(notes, "See you tomorrow"), 1) << notes;
    }
}

TEST_F(ClockErrors, AreNotAssumedAfterALongAbsence) {
    std::string rented;
    DeleteAccounts();
    StartOn(Date::FromParts(2026, 3, 4, 20));
    {
        TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
        const std::string purchase = Buy(anna, kRent);
        rented = Field(purchase, "UID");
        Equip(anna, 0, purchase);
        bruno.Call(bruno.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"See you tomorrow")");
    }
    // The date moves forward only, as it does when somebody stays away. From 5 March to 14 April
    // are 40 days, after which the rifle is gone for good: the day after must not bring it back.
    for (const auto& [day, count] : {std::pair(Date::FromParts(2026, 3, 5, 19), 1),
                                     {Date::FromParts(2026, 4, 14, 20), 0},
                                     {Date::FromParts(2026, 4, 15, 20), 0}}) {
        SCOPED_TRACE(day->Format("yyyy-MM-dd"));
        StartOn(day);
        TestPlayer anna(*this, "Anna");
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), count);
        // The client names an item that may have expired. The server has to leave it out of the
        // list of new items then.
        anna.Call(anna.lobby, "UPDATE_INVENTORY_NEW_ITEM", "\"NewItemList\":[" + rented + "]");
        EXPECT_EQ(Count(anna.Call(anna.lobby, "ANS_INVENTORY_NEW_ITEM"), rented), count)
            << "an item is marked as new although it has expired";
        if (day->Format("MM") == "03") continue;  // the note stays unread until April
        const std::string notes = anna.Call(anna.lobby, "ANS_NOTEBOX_LIST", R"("LUID":0)");
        EXPECT_EQ(Count(notes, "See you tomorrow"), 0) << notes;
    }
}

TEST_F(ClockErrors, DoNotLetLaterGiftsExpire) {
    // The account is made in 2098, and the date goes back to 2026 afterwards. The coupon is
    // entered on both dates in 2026, yet there have to be three gifts each time: a gift sent after
    // the correction must not be dated by the wrong year.
    for (const auto& [day, gifts] : {std::pair(Date::FromParts(2098, 1, 1), 2),
                                     {Date::FromParts(2026, 3, 5, 19), 3},
                                     {Date::FromParts(2026, 4, 14, 20), 3}}) {
        StartOn(day);
        TestPlayer anna(*this, "Anna");
        if (gifts > 2) anna.Call(anna.lobby, "ANS_COUPON_REWARD", R"("couponNumber":"HARBOURGREETING2")");
        EXPECT_EQ(Count(Mails(anna), "\"IT\":0"), gifts) << day->Format("yyyy-MM-dd");
    }
}

// Otherwise the player would have two items of the same kind, and one of them would expire.
TEST_F(ClockErrors, ExtendItemsThatWereBoughtAgainMeanwhile) {
    const auto purchaseDate = Date::FromParts(2026, 3, 4, 20),
               correctedDate = Date::FromParts(2026, 3, 4, 21);
    // Two rentals of 24 hours, less the hour since the purchase, are 47 hours or 169,200 seconds.
    // If she bought the rifle forever in the meantime, the result is -1.
    for (const auto& [offer, remainingTime] : {std::pair(kRent, "169200"), std::pair("\"ID\":12", "-1")}) {
        DeleteAccounts();
        StartOn(purchaseDate);
        {
            TestPlayer anna(*this, "Anna");
            Equip(anna, 0, Buy(anna, kRent));
        }
        // 33 days later the rental is over, so she can buy the same rifle again while the first is
        // archived.
        StartOn(Date::FromParts(2026, 4, 6, 20));
        {
            TestPlayer anna(*this, "Anna");
            EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), 0)
                << "the rifle hasn't expired on the wrong date";
            Buy(anna, offer);
        }
        StartOn(correctedDate);
        TestPlayer anna(*this, "Anna");
        EXPECT_EQ(Count(anna.lobbyEntryAnswer, kRifle), 1) << anna.lobbyEntryAnswer;
        // Cuts off everything before the rifle, so that the remaining time is read from it and not
        // from an earlier item.
        EXPECT_EQ(Field(anna.lobbyEntryAnswer.substr(anna.lobbyEntryAnswer.find(kRifle)), "RemainTime"),
                  remainingTime);
    }
}

TEST_F(ClockErrors, DoNotKeepMoreThanAHundredExpiredItems) {
    // Shuts the hubs down as well, which leaves the data folder to the accounts that are opened
    // here.
    DeleteAccounts();
    const host::GameTables tables(TestHost::TablesJson());
    host::Accounts accounts(folder / "data", tables, log);
    const std::int64_t anna = accounts.CreateForDevice("dev-Anna")->id, now = 10'000;
    for (int i = 0; i < 150; ++i) {
        host::Item item = accounts.AddItem(anna, {1110000009, 1, 1});
        // Item i starts i seconds before now and lasts an hour, so the ones added later expire
        // earlier. The order of adding therefore can't stand in for the order of expiry.
        accounts.StartExpiryIfNotStarted(item, now - i);
        accounts.ArchiveExpiredItem(anna, item.uid);
        accounts.SendMail(anna, {.title = "News"}, now);
    }
    const auto kept = accounts.RestoreItems(anna, now);
    EXPECT_EQ(kept.size(), 100u);
    // The 100 to keep are i = 0 to 99. The earliest of them expires at 10,000 - 99 + 3,600 =
    // 13,501.
    EXPECT_EQ(std::ranges::min(kept, {}, &host::Item::expiresAt).expiresAt, now - 99 + 3600)
        << "others than the last expired items were kept";
    accounts.GetDatabase().Run("SELECT COUNT(*), SUM(item != 0) FROM mail", {}, [](const auto& row) {
        // Of the 150 mails without a gift 100 are left, and the two gifts from the beginning come
        // on top: they don't count towards the limit and aren't deleted for it.
        EXPECT_EQ(row.Number(0), 102);
        EXPECT_EQ(row.Number(1), 2) << "a gift that she hasn't taken was deleted";
    });
}

}  // namespace
