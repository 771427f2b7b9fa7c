// The room that needs no server: the player against bots.
#include <cstdlib>
#include <optional>

#include "client/core/account_state.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/room_protocol.h"
#include "engine/core/random.h"
#include "engine/core/text.h"

using QivData::GameData;

namespace {

bool IsPremium(int itemID) {
    const auto* item = GameData::ItemOf(itemID);
    return item && item->IsPremium == 1;
}

// Whoever wears something special is shown as such.
bool WearsPremium() {
    const ItemManager& mine = ItemManager::Instance();
    for (const int item : mine.GetAllEqupItemIDs())
        if (IsPremium(item)) return true;
    return IsPremium(mine.currentCharactorID());
}

int FirstOf(const std::string& values, int otherwise) {
    const auto all = DataUtil::SplitValueBy(values);
    return all.empty() ? otherwise : all[0];
}

// Of these items those that there are: a bot can't fight with what the tables don't know.
std::vector<int> MissionLists(std::vector<int> ids) {
    std::vector<int> known;
    for (const int id : ids)
        if (GameData::ItemOf(id)) known.push_back(id);
    return known.empty() ? ids : known;
}

constexpr const char* kNames[] = {"Mako",  "Pepper", "Rook",   "Tilda", "Dingo", "Juno",   "Copper", "Wren",
                                  "Sable", "Otter",  "Bishop", "Nico",  "Hazel", "Domino", "Kite",   "Briar"};

struct LastTraining {
    std::optional<GameRoom::RoomInfo> room;
    static LastTraining& Now() { return AccountState::Of<LastTraining>(); }
};

}  // namespace

bool GameRoom::HasPlayedTraining() { return LastTraining::Now().room.has_value(); }

void GameRoom::CreateTrainingRoom() {
    if (HasPlayedTraining()) return SetTrainingRoomAIPlayer(*LastTraining::Now().room);
    const auto* row = FindModeInfo(ModeIndex_BotMode_TD);
    RoomInfo room;
    room.RN = sAIRoomNo;
    room.eMI = ModeIndex_BotMode_TD;
    room.MI = FirstOf(row ? row->MapList : "", 63);
    room.RT = "AI";
    room.RO.GK = FirstOf(row ? row->DefaultOptionGoal : "", 100);
    room.RO.GRW = 5;
    room.RO.GT = FirstOf(row ? row->DefaultOptionTime : "", 5);
    room.RO.TB = true;
    room.MMC = 12;
    room.S = eRoom_Waiting;
    SetTrainingRoomAIPlayer(room);
}

void GameRoom::SetTrainingRoomAIPlayer(const RoomInfo& room) {
    currentRoomInfo() = room;
    sData().Clear();
    _aiPlayers().clear();
    const auto add = [](const User& user) {
        sData().Set(user.UKey, user);
        _aiPlayers().push_back(user.UKey);
    };
    User me;
    me.UKey = MyInfo::Instance().UKey;
    me.NN = MyInfo::Instance().NickName;
    me.RM = true;
    me.TE = MyInfo::Instance().CurExp;
    me.VIP = WearsPremium();
    add(me);

    std::vector<std::string> names(std::begin(kNames), std::end(kNames));
    std::erase(names, me.NN);
    const auto addBot = [&](const char* colour, int number, int team, int slot) {
        User bot;
        bot.UKey = engine::Format("botUkey_{0}_{1}", colour, number);
        const int name = engine::Random::Instance().NextInt(0, static_cast<int>(names.size()));
        bot.NN =
            names.empty() ? engine::Format("{0}_{1}", colour, number) : names[static_cast<std::size_t>(name)];
        if (!names.empty()) names.erase(names.begin() + name);
        bot.TI = static_cast<std::uint8_t>(team);
        bot.SI = slot;
        bot.TE = engine::Random::Instance().NextInt(100, 80000);
        add(bot);
    };
    const int count = std::atoi(ServiceManager::Instance().platformConfig.AIPlayerCount.c_str());
    for (int i = 0; i < count; ++i) addBot("blue", i, 1, 1 + i);
    for (int i = 1; i < count; ++i) addBot("red", i, 0, count + i);
}

void GameRoom::AI_FUNC_SYNC_GAME_START() {
    LastTraining::Now().room = currentRoomInfo();
    LastTraining::Now().room->S = eRoom_Waiting;
    // What bots can wear and carry: a new weapon comes to them only once it stands here, too.
    using Items = Utils::LoopList<int>;
    Items characters(MissionLists({1131000029, 1131000014, 1131000015, 1131000016, 1131000017, 1131000018,
                                   1131000019, 1131000020, 1131000021, 1131000022, 1131000023, 1131000024}));
    Items mains(MissionLists({1110000302, 1110000005, 1110000009, 1110000019, 1110000011, 1110000100,
                              1110000101, 1110000105, 1110000305, 1110000107, 1110000108, 1110000109,
                              1110000110, 1110000111, 1110000112, 1110000201, 1110000202, 1110000203,
                              1110000204, 1110000205, 1110000206, 1110000207, 1110000208}));
    Items pistols(MissionLists(
        {1110000006, 1110000102, 1110000113, 1110000114, 1110000212, 1110000213, 1110000312, 1110000313}));
    Items knives(MissionLists({1110000007, 1110000115, 1110000214, 1110000314}));
    Items thrown(MissionLists({1110000008, 1110000010, 1110000012, 1110000013}));

    // Nobody carries what the player does as long as there is something else.
    const ItemManager& mine = ItemManager::Instance();
    const std::pair<eEquipSlot, Items&> slots[] = {
        {eEquipSlot::WEAPONSLOT_MAIN_1, mains},   {eEquipSlot::WEAPONSLOT_MAIN_2, mains},
        {eEquipSlot::WEAPONSLOT_PISTOL, pistols}, {eEquipSlot::WEAPONSLOT_MELEE, knives},
        {eEquipSlot::WEAPONSLOT_THROWN, thrown},
    };
    characters.Remove(mine.currentCharactorID());
    for (const auto& [slot, items] : slots)
        if (const auto item = mine.GetItemByEquipInfo(slot)) items.Remove(item->itemID);

    // Both teams draw the same main weapons in the same order, also the player, who then takes his own: what
    // he carries decides no match.
    Items mainsOf[] = {mains, mains};
    const std::string& myKey = MyInfo::Instance().UKey;
    std::vector<Equipment> all;
    for (const std::string& key : _aiPlayers()) {
        Items& ofTeam = mainsOf[sData().Get(key).TI == 1];
        const int first = ofTeam.GetNextItem(), second = ofTeam.GetNextItem();
        if (key == myKey) continue;
        Equipment& bot = all.emplace_back();
        bot.UKey = key;
        bot.CID = characters.GetNextItem();
        bot.BID = {first, second, pistols.GetNextItem(), knives.GetNextItem(), thrown.GetNextItem()};
    }
    Equipment& me = all.emplace_back();
    me.UKey = myKey;
    me.CID = mine.currentCharactorID();
    const auto bag = mine.GetBagItemIDs();
    me.BID.assign(bag.begin(), bag.end());

    GameMode::SetPlayerEquipData(all);
    _sync_game_start().UED = std::move(all);
    LoadInGameLoadingScene();
}

void GameRoom::update_training_mode(eStartType type, eModeIndex /*modeIdx*/) {
    if (type == eStartType::eGameEnd) onExitRoom()();
}
