// The training room, where the player fights against bots. It exists only on this client.
#include <cstdlib>
#include <optional>
#include <span>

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

using engine::Format;
using engine::Random;
using QivData::GameData;

namespace {

using Equipment = GameRoom::Equipment;
using ItemList = Utils::LoopList<int>;

constexpr int kRedTeam = 0, kBlueTeam = 1;

constexpr const char* kBotNames[] = {"Mako",   "Pepper", "Rook",  "Tilda", "Dingo",  "Juno",
                                     "Copper", "Wren",   "Sable", "Otter", "Bishop", "Nico",
                                     "Hazel",  "Domino", "Kite",  "Briar"};

// ---- ids of the items that bots can have; a new weapon has to be added here before bots use it ----

constexpr int kBotCharacters[] = {1131000029, 1131000014, 1131000015, 1131000016, 1131000017, 1131000018,
                                  1131000019, 1131000020, 1131000021, 1131000022, 1131000023, 1131000024};
constexpr int kBotMainWeapons[] = {1110000302, 1110000005, 1110000009, 1110000019, 1110000011, 1110000100,
                                   1110000101, 1110000105, 1110000305, 1110000107, 1110000108, 1110000109,
                                   1110000110, 1110000111, 1110000112, 1110000201, 1110000202, 1110000203,
                                   1110000204, 1110000205, 1110000206, 1110000207, 1110000208};
constexpr int kBotPistols[] = {1110000006, 1110000102, 1110000113, 1110000114,
                               1110000212, 1110000213, 1110000312, 1110000313};
constexpr int kBotKnives[] = {1110000007, 1110000115, 1110000214, 1110000314};
constexpr int kBotGrenades[] = {1110000008, 1110000010, 1110000012, 1110000013};

// The rules of the training room as they were when its last match began.
struct LastTraining {
    std::optional<GameRoom::RoomInfo> room;
    static LastTraining& Instance() { return AccountState::Of<LastTraining>(); }
};

bool IsPremium(int itemID) {
    const auto* item = GameData::FindItem(itemID);
    return item && item->IsPremium == 1;
}

// Whether the player wears a premium item or plays a premium character. Such players have a mark beside their
// names.
bool WearsPremium() {
    const ItemManager& inventory = ItemManager::Instance();
    for (const int itemID : inventory.GetAllEqupItemIDs())
        if (IsPremium(itemID)) return true;
    return IsPremium(inventory.currentCharactorID());
}

// The first number of a table's list like "40,60", or `fallback` if the list is empty.
int FirstNumber(const std::string& list, int fallback) {
    const auto numbers = DataUtil::SplitValueBy(list);
    return numbers.empty() ? fallback : numbers[0];
}

// Leaves out items that are missing in the item table, because a bot couldn't fight with them. If all are
// missing, the list stays as it is.
ItemList KnownItems(std::span<const int> itemIDs) {
    std::vector<int> known;
    for (const int id : itemIDs)
        if (GameData::FindItem(id)) known.push_back(id);
    if (known.empty()) known.assign(itemIDs.begin(), itemIDs.end());
    return ItemList(std::move(known));
}

// The items that the bots of one training can get. Each bot gets the next item of a list; after the last item
// the list starts again.
struct BotItems {
    ItemList characters = KnownItems(kBotCharacters);
    ItemList mainWeapons = KnownItems(kBotMainWeapons);
    ItemList pistols = KnownItems(kBotPistols);
    ItemList knives = KnownItems(kBotKnives);
    ItemList grenades = KnownItems(kBotGrenades);
};

// Returns all items for bots except those that the player uses, so that bots look different from him.
BotItems BotItemsExceptThoseOfPlayer() {
    BotItems botItems;  // begins with all items
    const ItemManager& inventory = ItemManager::Instance();
    botItems.characters.Remove(inventory.currentCharactorID());
    const std::pair<eEquipSlot, ItemList&> listsBySlot[] = {
        {eEquipSlot::WEAPONSLOT_MAIN_1, botItems.mainWeapons},
        {eEquipSlot::WEAPONSLOT_MAIN_2, botItems.mainWeapons},
        {eEquipSlot::WEAPONSLOT_PISTOL, botItems.pistols},
        {eEquipSlot::WEAPONSLOT_MELEE, botItems.knives},
        {eEquipSlot::WEAPONSLOT_THROWN, botItems.grenades},
    };
    for (const auto& [slot, list] : listsBySlot)
        if (const auto item = inventory.GetItemByEquipInfo(slot)) list.Remove(item->itemID);
    return botItems;
}

// Takes the equipment of the next bot out of the lists. Its main weapons are already chosen.
Equipment TakeBotEquipment(const std::string& botKey, int firstWeapon, int secondWeapon, BotItems& items) {
    Equipment equipment;
    equipment.UKey = botKey;
    equipment.SetCharacter(items.characters.GetNextItem());
    equipment.SetItemsBySlot({firstWeapon, secondWeapon, items.pistols.GetNextItem(),
                              items.knives.GetNextItem(), items.grenades.GetNextItem()});
    return equipment;
}

bool IsOnBlueTeam(const std::string& userKey) {
    return GameRoom::UsersByKey().Get(userKey).Team() == kBlueTeam;
}

// Chooses a character and weapons for every bot. Both teams get the same main weapons in the same order, so
// that neither team has an advantage.
std::vector<Equipment> ChooseBotEquipment() {
    BotItems botItems = BotItemsExceptThoseOfPlayer();
    ItemList redWeapons = botItems.mainWeapons, blueWeapons = botItems.mainWeapons;
    std::vector<Equipment> equipmentOfBots;
    for (const std::string& userKey : GameRoom::TrainingPlayerKeys()) {
        ItemList& teamWeapons = IsOnBlueTeam(userKey) ? blueWeapons : redWeapons;
        const int firstWeapon = teamWeapons.GetNextItem();
        const int secondWeapon = teamWeapons.GetNextItem();
        // The player keeps his own weapons, but his team's list has to advance like the enemy's.
        const bool isLocalPlayer = userKey == MyInfo::Instance().UKey;
        if (isLocalPlayer) continue;
        equipmentOfBots.push_back(TakeBotEquipment(userKey, firstWeapon, secondWeapon, botItems));
    }
    return equipmentOfBots;
}

// The player's own character, and the weapons in his bag.
Equipment PlayerEquipment() {
    const ItemManager& inventory = ItemManager::Instance();
    const auto bag = inventory.GetBagItemIDs();
    Equipment equipment;
    equipment.UKey = MyInfo::Instance().UKey;
    equipment.SetCharacter(inventory.currentCharactorID());
    equipment.SetItemsBySlot({bag.begin(), bag.end()});
    return equipment;
}

// The player as a user of the training room. He is its master, so that he can change the rules.
GameRoom::User MakePlayer() {
    GameRoom::User player;
    player.UKey = MyInfo::Instance().UKey;
    player.SetNickname(MyInfo::Instance().NickName);
    player.SetMaster(true);
    player.SetTotalExperience(MyInfo::Instance().CurExp);
    player.SetWearsPremiumItem(WearsPremium());
    return player;
}

// Takes a random name out of the list, so that every bot has another one. Empty if no name is left.
std::string TakeRandomName(std::vector<std::string>& names) {
    if (names.empty()) return "";
    const auto name = names.begin() + Random::Instance().NextInt(0, static_cast<int>(names.size()));
    std::string taken = *name;
    names.erase(name);
    return taken;
}

// A bot as a user of the training room, with random experience. `number` is the bot's own number within its
// team, and `slot` the bot's place in the room.
GameRoom::User MakeBot(int team, int number, int slot, std::vector<std::string>& names) {
    constexpr int kMinExperience = 100, kMaxExperience = 80000;
    const std::string colourAndNumber = Format("{0}_{1}", team == kBlueTeam ? "blue" : "red", number);
    GameRoom::User bot;
    bot.UKey = "botUkey_" + colourAndNumber;
    const std::string nickname = TakeRandomName(names);
    bot.SetNickname(nickname.empty() ? colourAndNumber : nickname);
    bot.SetTeam(team);
    bot.SetSeat(slot);
    bot.SetTotalExperience(Random::Instance().NextInt(kMinExperience, kMaxExperience));
    return bot;
}

void AddToTrainingRoom(const GameRoom::User& user) {
    GameRoom::UsersByKey().Set(user.UKey, user);
    GameRoom::TrainingPlayerKeys().push_back(user.UKey);
}

// Describes a room in which the player fights against bots.
GameRoom::RoomInfo MakeTrainingRoom(int mapID, int killsToWin, int timeLimitSeconds) {
    constexpr int kRoundsToWin = 5, kMaxPlayers = 12;
    GameRoom::RoomInfo room;
    room.SetNumber(GameRoom::sAIRoomNo);
    room.SetTitle("AI");
    room.SetMode(ModeIndex_BotMode_TD);  // team death match with bots
    room.SetMap(mapID);
    room.SetMaxPlayers(kMaxPlayers);
    room.SetState(eRoom_Waiting);
    room.Rules().SetKillsToWin(killsToWin);
    room.Rules().SetRoundsToWin(kRoundsToWin);
    room.Rules().SetTimeLimit(timeLimitSeconds);
    room.Rules().SetTraining(true);
    return room;
}

// Creates the room for the first training after the player has entered a channel. The mode table contains the
// default map, kills and time limit. The constants are only used if the table lacks a value.
GameRoom::RoomInfo DefaultTrainingRoom() {
    constexpr int kDepotMap = 63, kKillsToWin = 100, kTimeLimitSeconds = 5;
    const auto* mode = GameRoom::FindModeInfo(ModeIndex_BotMode_TD);
    if (!mode) return MakeTrainingRoom(kDepotMap, kKillsToWin, kTimeLimitSeconds);
    const int mapID = FirstNumber(mode->MapList, kDepotMap);
    const int killsToWin = FirstNumber(mode->DefaultOptionGoal, kKillsToWin);
    const int timeLimitSeconds = FirstNumber(mode->DefaultOptionTime, kTimeLimitSeconds);
    return MakeTrainingRoom(mapID, killsToWin, timeLimitSeconds);
}

}  // namespace

bool GameRoom::HasPlayedTraining() { return LastTraining::Instance().room.has_value(); }

// Opens the training room with the rules of the last training, or with the default rules.
void GameRoom::CreateTrainingRoom() {
    const auto& lastRoom = LastTraining::Instance().room;
    SetTrainingRoomAIPlayer(lastRoom ? *lastRoom : DefaultTrainingRoom());
}

namespace {

// Fills both teams of the training room with bots. The player belongs to the red team, which therefore has
// one bot less. No bot gets the player's nickname.
void AddBots(const std::string& playerNickname) {
    std::vector<std::string> names(std::begin(kBotNames), std::end(kBotNames));
    std::erase(names, playerNickname);
    const int teamSize = std::atoi(ServiceManager::Instance().platformConfig.AIPlayerCount.c_str());
    int nextSlot = 1;  // the player has slot 0
    for (int number = 0; number < teamSize; ++number)
        AddToTrainingRoom(MakeBot(kBlueTeam, number, nextSlot++, names));
    for (int number = 1; number < teamSize; ++number)
        AddToTrainingRoom(MakeBot(kRedTeam, number, nextSlot++, names));
}

}  // namespace

// Moves the player into this training room, together with the bots that he trains against.
void GameRoom::SetTrainingRoomAIPlayer(const RoomInfo& room) {
    currentRoomInfo() = room;
    UsersByKey().Clear();
    TrainingPlayerKeys().clear();
    const User player = MakePlayer();
    AddToTrainingRoom(player);
    AddBots(player.Nickname());
}

// Starts the match of the training room: does what the server's SYNC_GAME_START does in an online room.
void GameRoom::AI_FUNC_SYNC_GAME_START() {
    auto& lastRoom = LastTraining::Instance().room;
    lastRoom = currentRoomInfo();
    lastRoom->SetState(eRoom_Waiting);

    std::vector<Equipment> equipmentOfAll = ChooseBotEquipment();
    equipmentOfAll.push_back(PlayerEquipment());
    GameMode::SetPlayerEquipData(equipmentOfAll);
    _sync_game_start().SetEquipment(std::move(equipmentOfAll));
    LoadInGameLoadingScene();
}

// The match of a training has started or ended. After its end, the player leaves the room.
void GameRoom::update_training_mode(eStartType type, eModeIndex /*modeIdx*/) {
    if (type == eStartType::eGameEnd) onExitRoom()();
}
