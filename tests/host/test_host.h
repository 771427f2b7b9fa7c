// Servers with just enough content to test their rules, and clients that connect to them.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <thread>

#include "client/net/protocol/weapon_types.h"
#include "host/host.h"
#include "tests/host/raw_client.h"

// Writes a small set of tables to a folder, runs a real host on it, and gives the tests the port
// to connect to. What the host logs is collected, and lines that a test hasn't taken with
// TakeLog() become failures at the end, so unexpected log lines can't go unnoticed. LobbyClient
// and GameClient go through the whole sign-in when they are made, so a test can begin with a
// player who is ready. Calling Start() again restarts the host on the same data.
struct TestHost : testing::Test {
    // The process ID keeps test programs that run at the same time out of each other's folders.
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("small_host" + std::to_string(getpid()));
    std::unique_ptr<host::Host> host;
    int port = 0;

    TestHost() {
        // Process IDs are used again, so data of an earlier run that was broken off could still be
        // here.
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder / "packed/files");
        std::ofstream(folder / "packed/files/Android") << "manifest";
        // The tables have to be written before Start(), which points the host at this folder.
        std::ofstream(folder / "packed/host.json") << TablesJson();
        Start();
    }
    ~TestHost() override {
        // The host goes first. Its log callback uses logMutex_ and log_, which are declared after
        // it and would otherwise be destroyed before it. Once it is gone, the log can be read
        // without the lock, and the folder is no longer in use.
        host.reset();
        for (const auto& line : log_) ADD_FAILURE() << "in the servers' log: " << line;
        std::filesystem::remove_all(folder);
    }
    void Start(const host::ServerSettings& limits = {}) {
        // The old host has to end before the new one opens the same data folder. Clients of the
        // old one must connect again, with the new value of port.
        host.reset();
        host = std::make_unique<host::Host>(host::HostSettings{.packedContent = folder / "packed",
                                                               .dataFolder = folder / "data",
                                                               .limits = limits,
                                                               .log = [this](const std::string& line) {
                                                                   // The host can log from its own threads while the
                                                                   // test runs.
                                                                   const std::scoped_lock lock(logMutex_);
                                                                   log_.push_back(line);
                                                               }});
        // The port starts after the first 17 characters of the address. stoi() stops at the first
        // character that isn't a digit, so what follows the port doesn't matter.
        port = std::stoi(host->Address().substr(17));
    }
    std::vector<std::string> TakeLog() {
        const std::scoped_lock lock(logMutex_);
        // Leaves an empty log behind, so the next call returns just what was logged since.
        return std::exchange(log_, {});
    }

    // Returns the first value of that key, at any depth, or "".
    static std::string FindJsonValue(const std::string& json, const std::string& key) {
        // The quotes and the colon are part of the search, so a key isn't found inside a longer
        // one: "MC" doesn't match "MMC".
        const std::size_t found = json.find("\"" + key + "\":");
        if (found == json.npos) return "";
        // Skips the key, its two quotes and the colon. In {"RS":0,"NN":"Anna"}, "NN" is found at
        // 8, so the value begins at 8 + 2 + 3 = 13. An opening quote is there, so the text starts
        // at 14 and ends before the quote at 18.
        std::size_t begin = found + key.size() + 3;
        if (json[begin] == '"') ++begin;
        // The value ends at the first quote, comma or closing bracket, even inside a text, so this
        // suits numbers, flags and simple texts, but not whole lists or objects. An empty text
        // gives "", the same as a key that isn't there.
        return json.substr(begin, json.find_first_of("\",}]", begin) - begin);
    }

    // The tables of a small game. Tests use these ids:
    //
    //     items            the weapons below, each with a 1 before its id; 1200000002 gold;
    //                      1220000001 pieces of the second rifle
    //     offers (ID)      1 rifle for a day; 2 box; 4 monthly package; 5 grenade; 6 vest; 7 knife for a day;
    //                      8 package for the first purchase; 10 package with level rewards;
    //                      11 sniper rifle for a day; 12 sniper rifle forever
    //     game modes (eMI) 0 team match; 2 death match; 8 bomb match; 13 elimination; 14 raid
    //     maps (MI)        63; 75 for raids
    //     rules (RO)       GK kills to win; GT seconds; GRW rounds to win
    static std::string TablesJson() {
        // One row here becomes two: an item that players own, and the weapon that it links to.
        // This keeps the two tables in step when a weapon is added.
        const struct {
            int id, slot, weaponClass;
            bool isUnique;  // a player can have only one
        } weapons[] = {
            {110000005, 0, WEAPON_CLASS_RIFLE, true},   // with 30 rounds
            {110000011, 0, WEAPON_CLASS_RIFLE, true},   // with 35 rounds
            {110000006, 2, WEAPON_CLASS_RIFLE, true},   // in the slot for pistols
            {110000007, 3, WEAPON_CLASS_STRIKE, true},  // the knife
            {110000008, 4, WEAPON_CLASS_THROWN, true},  // the grenade that everybody has
            {110000010, 4, WEAPON_CLASS_THROWN, true},  // the grenade of the welcome mail
            {110000012, 4, WEAPON_CLASS_THROWN, true},  // the grenade that the shop sells
            {110000009, 0, WEAPON_CLASS_SNIPER, false}, {110000215, 0, WEAPON_CLASS_LAUNCHER, false},
        };
        std::string items, weaponRows;
        for (const auto& [id, slot, weaponClass, isUnique] : weapons) {
            const std::string idText = std::to_string(id);
            // The second rifle has the same 30 rounds in its row as the first. The other 5 come
            // from buff 4, whose Value1 is 5 in BuffSkillTable.
            const bool hasMoreRounds = id == 110000011;
            // The item's ID is the weapon's with a 1 before it: weapon 110000005 belongs to item
            // 1110000005. Unique weapons are marked by Type 3, the others have no Type at all.
            items += "{\"ID\":1" + idText + ",\"LinkID\":" + idText +
                     (hasMoreRounds ? ",\"BuffList\":\"4\"" : "") + (isUnique ? ",\"Type\":3" : "") + "},";
            // Each weapon gets the knife and throwing values too, whatever its class. Thrown
            // weapons have a single round and a range of 25, the others 30 rounds and a range of
            // 300.
            weaponRows += "{\"ID\":" + idText + ",\"TargetSlot\":" + std::to_string(slot) +
                          ",\"Class\":" + std::to_string(weaponClass) +
                          (weaponClass == WEAPON_CLASS_THROWN
                               ? ",\"AmmoPerMagazine\":1,\"MaxAmmo\":1,\"Range\":25"
                               : ",\"AmmoPerMagazine\":30,\"MaxAmmo\":120,\"Range\":300") +
                          ",\"AmmoDamage\":20,\"ThrowVelAngleGravityAirResTime\":\"70,0,0,0,5\","
                          "\"ShotsPerMinute\":600,\"KnifeNormalRange\":\"8\","
                          "\"KnifeNormalAmmoDamage\":\"35\",\"KnifeBigshotAmmoDamage\":\"70\"},";
        }
        // The two characters and the vest need no row among the weapons. The vest's link,
        // 120000007, leads to CostumeTable.
        for (const char* id : {"131000014", "131000015", "120000007"})
            items += std::string("{\"ID\":1") + id + ",\"LinkID\":" + id + "},";
        // The last items: the box, the three packages, gold and the rifle pieces. They end without
        // a comma, which closes the list that the rows above left open.
        items +=
            R"({"ID":1160000001,"LinkID":160000001},{"ID":1180000001,"LinkID":180000001},{"ID":1180000002,"LinkID":180000002},{"ID":1180000003,"LinkID":180000003},{"ID":1200000002,"LinkID":200000002},{"ID":1220000001,"LinkID":220000001})";
        weaponRows.pop_back();  // the last comma
        // The tables refer to each other by ID. Offer 2 sells item 1160000001, which links to box
        // 160000001; its first row leads to reward 1, which is 50 gold. Offer 3 and the last
        // coupon ended in 2021, for tests of expired entries, while the others with an end run
        // until 2099. The first three coupons give 7, 7 and 6 pieces: one isn't enough for the
        // second rifle, which needs 10, and the three together make 20, enough for two.
        return R"({"ItemInfoTable":[)" + items + R"(],"WeaponProperties":[)" + weaponRows +
               R"(],"FixedItemTable":[{"Index":1,"ItemID":1200000002}],
"ShopTable":[{"ID":1,"Use":true,"PriceType":1200000002,"Price":800,"Hour":24,"GetItemCode":1110000005,"GetItemCount":1,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01,00:00:00"},
{"ID":2,"Use":true,"PriceType":1200000002,"Price":100,"GetItemCode":1160000001,"GetItemCount":1,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":3,"Use":true,"PriceType":1200000002,"Price":1,"GetItemCode":1110000005,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2021-01-01 00:00:00"},
{"ID":4,"Use":true,"PriceType":1200000002,"Price":1,"GetItemCode":1180000001,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":5,"Use":true,"PriceType":1200000002,"Price":1,"GetItemCode":1110000012,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":6,"Use":true,"PriceType":1200000002,"Price":1,"GetItemCode":1120000007,"GetItemCount":1,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":7,"Use":true,"PriceType":1200000002,"Price":1,"Hour":24,"GetItemCode":1110000007,"GetItemCount":1,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":11,"Use":true,"PriceType":1200000002,"Price":1,"Hour":24,"GetItemCode":1110000009,"GetItemCount":1,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":12,"Use":true,"PriceType":1200000002,"Price":400,"GetItemCode":1110000009,"GetItemCount":1,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":8,"Use":true,"PriceType":1200000002,"Price":1,"GetItemCode":1180000002,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"},
{"ID":10,"Use":true,"PriceType":1200000002,"Price":1,"GetItemCode":1180000003,"SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"}],
"BuffSkillTable":[{"ID":4,"FuncType":4,"Value1":5}],
"Texts_ENG":[{"Index":110720,"Value":"Harbour"}],
"CreateCheckWordsTable":[{"Text":"system"},{"Text":"admin"}],
"CostumeTable":[{"ID":120000007,"EquipSlot":7,"FuncType":3,"FuncValue":25}],
"PackageTable":[{"ID":180000001,"PackType":3,"PackageGroup":7,"GetItemCode1":1200000002,"Count1":300},{"ID":180000002,"PackType":1,"PackageGroup":8,"GetItemCode1":1200000002,"Count1":9},{"ID":180000003,"PackType":2,"PackageGroup":9,"GetLevel":1,"GetItemCode1":1200000002,"Count1":9}],
"RandomboxTable":[{"BoxID":160000001,"Grade":1,"RewardID":1,"Probability":100000},{"BoxID":160000001,"Grade":3,"Rare":1,"RewardID":2,"Probability":0,"FixCount":3}],
"RewardInfoTable":[{"RewardID":1,"RewardItemID":1200000002,"RewardItemHour":-1,"RewardItemCount":50},{"RewardID":2,"RewardItemID":1110000011,"RewardItemHour":-1,"RewardItemCount":1}],
"Eventdata":[{"EventID":1,"EventType":1,"RewardGroupID":1,"StartDate":"2020-01-01 00:00:00","EndDate":"2099-01-01 00:00:00"}],
"AttendanceRewardItemTable":[{"RewardGroupID":1,"AttendanceTurn":0,"RewardItemID":1200000002,"RewardItemHour":-1,"RewardItemCount":70}],
"MissionInfoTable":[{"ID":1,"Class":0,"Condition":0,"Data1":11,"Value":1,"RewardItem":1200000002,"RewardValue":70},
{"ID":2,"Class":2,"Link":3,"Condition":14,"Value":1,"RewardItem":1200000002,"RewardValue":1},
{"ID":3,"Class":2,"Condition":14,"Value":5,"RewardItem":1200000002,"RewardValue":1}],
"MapInfoTable":[{"ID":63,"Use":true,"WeaponSpawnNum":1},{"ID":75,"Use":true}],
"ZombieInfo":[{"ID":1,"ScriptName":"NormalZombieSyncObject","HP":30,"Damage":40,"Attack_Range":3,"Attack_rate":1},
{"ID":4,"ScriptName":"TitanBossAi","HP":100,"Damage":150,"Attack_Range":5,"Attack_rate":1,"isBoss":1}],
"ItemPieceTable":[{"ID":220000001,"Use":true,"ItemPieceID":1220000001,"NeedCount":10,"GetItemCode":1110000011,"Hour":-1,"Count":1}],
"Coupons":[{"Code":"HARBOURGREETING2","ItemID":1220000001,"Count":7},{"Code":"HARBOURGREETING3","ItemID":1220000001,"Count":7},{"Code":"HARBOURGREETING4","ItemID":1220000001,"Count":6},{"Code":"LONGGONELONGGONE","ItemID":1220000001,"EndDate":"2021-01-01 00:00:00"}],
"ConsumableItemTable":[{"ID":210000001,"FuncType":1,"FuncValue":50}],
"ZombieRewardTable":[{"MapID":75,"Mode_Level":0,"Mode_Rank":1,"RewardID":2}],
"PVEMapData":{"_dataList":[{"_mapID":75,"_ratio":[50,100],"_stageDataList":[
{"_id":1,"_stageNumber":1,"_stageClearCondList":[{"_scc":1,"_vbscc":900}],"_spawnPointDataList":[{"_index":1,"_type":1,"_vbspt":0},{"_index":2,"_type":1,"_pos":{"x":1,"y":0,"z":0},"_vbspt":1},
{"_index":3,"_type":2,"_pos":{"x":2,"y":0,"z":0},"_monsters":[1]},{"_index":4,"_type":2,"_pos":{"x":3,"y":0,"z":0},"_monsters":[1]},{"_index":5,"_type":4,"_pos":{"x":0,"y":0,"z":1}}]},
{"_id":2,"_stageType":1,"_stageClearCondList":[{"_scc":4,"_vbscc":4}],"_spawnPointDataList":[{"_index":1,"_type":2,"_monsters":[4]},{"_index":2,"_type":3,"_pos":{"x":30,"y":0,"z":0}},{"_index":3,"_type":4,"_pos":{"x":30,"y":0,"z":1}},
{"_index":4,"_type":1,"_pos":{"x":30,"y":0,"z":0},"_vbspt":0}]}]}]},
"MapAreas":[{"Map":63,"Low":{"x":-500,"y":0,"z":-500},"High":{"x":500,"y":6,"z":500}},
    {"Map":63,"Site":1,"Low":{"x":-3,"y":0,"z":-3},"High":{"x":3,"y":3,"z":3}},{"Map":63,"Site":2,"Low":{"x":50,"y":0,"z":0},"High":{"x":55,"y":3,"z":5}}],
"Walls":[{"Map":63,"Middle":{"x":0,"y":3,"z":30},"Half":{"x":20,"y":3,"z":0.1},"Turn":{"x":0,"y":0,"z":0,"w":1}}],
"WeaponSpawnNumTable":[{"ID":1,"SpawnNum1":1110000005,"SpawnNum2":1110000009}],
"StartPoints":[{"Map":63,"Team":0,"X":-5},{"Map":63,"Team":0},{"Map":63,"Team":1,"X":5,"Turn":180},
    {"Map":63,"Team":2,"X":0},{"Map":63,"Team":2,"X":20},{"Map":63,"Team":2,"X":60},
    {"Map":63,"Team":5,"X":0},{"Map":63,"Team":5,"X":12}],
"ModeInfoTable":[{"ID":0,"ModeType":0,"MapList":"63","DefaultOptionGoal":"40","DefaultOptionTime":"300","CanObserver":true,"CanInstrusion":true,"UseMode":true},
{"ID":2,"ModeType":2,"MapList":"63","DefaultOptionGoal":"40","DefaultOptionTime":"300","UseMode":true},
{"ID":6,"ModeType":6,"MapList":"63","OptionGoal":"10,20"},
{"ID":8,"ModeType":8,"MapList":"63","DefaultOptionGoal":"3,4","DefaultOptionTime":"120","CanObserver":true,"CanInstrusion":true,"UseMode":true},
{"ID":13,"ModeType":13,"MapList":"63","DefaultOptionGoal":"3","DefaultOptionTime":"120","UseMode":true},
{"ID":14,"ModeType":14,"MapList":"75","DefaultOptionGoal":"1","DefaultOptionTime":"600","UseMode":true}]})";
    }

private:
    // Guards log_, which the host's callback fills while the test may be taking it.
    std::mutex logMutex_;
    std::vector<std::string> log_;
};

// A player who has signed in with his device, has a nickname, and is in the lobby.
struct LobbyClient {
    // The device is named after the player, so a second client with the same name asks for the
    // same account, for example after a restart of the host. For this reason the answer to
    // ANS_CREATE_GUEST isn't looked at; the login that follows decides.
    LobbyClient(int port, const std::string& name)
        : device("dev-" + name),
          auth(std::make_unique<RawClient>(port, "AuthHub")),
          lobby(std::make_unique<RawClient>(port, "LobbyHub")) {
        const auto field = &TestHost::FindJsonValue;
        const std::string guest = "{\"UKey\":\"\",\"H\":0,\"Platform\":1,\"UDID\":\"" + device + "\"}";
        auth->Call("ANS_CREATE_GUEST", guest);
        const std::string signIn = auth->Call("ANS_GUEST_LOGIN", guest);
        userKey = field(signIn, "UKey");
        token = field(signIn, "Token");
        // From here on requests carry the key, because RequestJson() reads userKey, which the
        // login has just filled.
        const std::string authEntry = auth->Call("ANS_XJ_AUTH_ENTER", RequestJson());
        // A returning player already has a nickname, and it is set only when there is none.
        if (field(authEntry, "NN").empty())
            auth->Call("ANS_XJ_SET_NICKNAME", RequestJson("\"NN\":\"" + name + "\""));
        lobbyToken = field(authEntry, "HashKey");
        lobbyEntryAnswer = CallLobby("ANS_XJ_LOBBY_ENTER",
                                     "\"XjToken\":\"" + token + "\",\"HashKey\":\"" + lobbyToken + "\"");
    }
    // Returns the JSON of a request by this player.
    std::string RequestJson(const std::string& fields = "") const {
        // The comma is added only if there are fields. With the key K, RequestJson("\"RN\":1")
        // gives {"UKey":"K","H":0,"RN":1}.
        return "{\"UKey\":\"" + userKey + "\",\"H\":0" + (fields.empty() ? "" : ",") + fields + "}";
    }
    std::string CallLobby(const std::string& method, const std::string& fields = "") {
        return lobby->Call(method, RequestJson(fields));
    }

    const std::string device;
    std::unique_ptr<RawClient> auth, lobby;
    std::string userKey, token, lobbyToken;
    std::string lobbyEntryAnswer;  // the answer when the player entered the lobby
};

// A player who is in the lobby, and connected to the hubs for matches and chat.
struct GameClient : LobbyClient {
    // The base class is built first, so the player is signed in and userKey is known when the
    // address of the game connection needs it.
    GameClient(int port, const std::string& name)
        : LobbyClient(port, name),
          game(std::make_unique<RawClient>(port, "GameHub", "&ukey=" + userKey + "&nick=" + name)),
          chat(std::make_unique<RawClient>(port, "LobbyChatHub")) {
        // The chat hub learns the nickname here. Without this login a player can't be found by
        // whispers.
        chat->Call("ANS_LOBBY_CHAT_LOGIN", RequestJson("\"NN\":\"" + name + "\""));
    }
    std::string CallGame(const std::string& method, const std::string& fields = "") {
        return game->Call(method, RequestJson(fields));
    }
    // Doesn't wait for an answer. Meant for the UPDATE_ messages, whose effect shows in the pushes
    // that follow.
    void SendToGame(const std::string& method, const std::string& fields) {
        game->Send(method, RequestJson(fields));
    }

    // Held by pointer, so that a test can drop one connection with reset() and keep the others, as
    // when a player loses the line.
    std::unique_ptr<RawClient> game, chat;
};
