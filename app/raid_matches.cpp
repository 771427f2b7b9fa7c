// Lets good players fight the monsters of a raid, as fast as the machine can:
//
//     raid_matches CONTENT RAIDS [PLAYERS [DIFFICULTY]]
//
// Prints how many of the RAIDS players win, for each number of players and each difficulty.
//
// The servers' rules run in this process, on a clock of their own. One client, which plays nobody, controls
// the monsters. The players run, aim and reload like people, and pay their revivals with the coins that
// everybody starts with.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>

#include "app/packed_content.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/core/define.h"
#include "client/core/layers.h"
#include "client/core/qiv_client.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/map/qiv_world.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene.h"
#include "engine/core/files.h"
#include "engine/core/global_objects.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/navigation/navigation.h"
#include "engine/net/hub_transport.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"
#include "host/hubs.h"
#include "host/match/match.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
namespace fs = std::filesystem;

namespace {

constexpr int kMap = 75, kMaxPlayers = 4, kFullHealth = 100;
constexpr int kMonsterClient = 9;  // the player index of the client that controls the monsters

// ---- the servers and their players ----

// A connection to one hub of the servers. It stores the messages that the servers send.
struct HubLink : host::Connection {
    explicit HubLink(const std::string& hub) { hubs = {hub}; }
    void Push(std::string_view, std::string_view method, std::string_view text, Delivery) override {
        messages.emplace_back(method, text);
    }
    void Close(const std::string&) override {}

    std::vector<std::pair<std::string, std::string>> messages;  // method and JSON text
};

struct Servers {
    explicit Servers(const fs::path& packedContent)
        : folder(fs::temp_directory_path() / ("raids" + std::to_string(getpid()))) {
        fs::remove_all(folder);
        fs::create_directories(folder);
        hubs = std::make_unique<host::Hubs>(packedContent, folder, "", timers, [](const std::string& line) {
            std::fprintf(stderr, "%s\n", line.c_str());
        });
    }
    ~Servers() {
        hubs.reset();
        fs::remove_all(folder);
    }

    const fs::path folder;
    host::Timers timers;
    std::unique_ptr<host::Hubs> hubs;
};

// Returns the text that belongs to a key, or "" if the key is missing.
std::string JsonText(const std::string& json, const std::string& key) {
    const std::size_t found = json.find("\"" + key + "\":\"");
    if (found == json.npos) return "";
    const std::size_t begin = found + key.size() + std::strlen("\"\":\"");
    return json.substr(begin, json.find('"', begin) - begin);
}

// Fields for messages that need none, because SimulatedPlayer::Call() expects at least one.
constexpr const char* kNoFields = "\"x\":0";

struct SimulatedPlayer {
    // Signs in as a new player, and enters the lobby. All later messages contain the UKey from the login. The
    // lobby asks for the Token and the HashKey, which show that the player has signed in.
    SimulatedPlayer(Servers& servers, const std::string& name) : servers(servers) {
        const std::string device = "\"UDID\":\"" + name + "\"";  // the id of the player's phone
        Call(auth, "ANS_CREATE_GUEST", device);
        const std::string login = Call(auth, "ANS_GUEST_LOGIN", device);
        userKey = JsonText(login, "UKey");
        const std::string hashKey = JsonText(Call(auth, "ANS_XJ_AUTH_ENTER", kNoFields), "HashKey");
        Call(auth, "ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\"");  // nickname
        Call(lobby, "ANS_XJ_LOBBY_ENTER",
             "\"XjToken\":\"" + JsonText(login, "Token") + "\",\"HashKey\":\"" + hashKey + "\"");
        game.query = {{"ukey", userKey}, {"nick", name}};
        servers.hubs->OnConnected(game);
    }
    ~SimulatedPlayer() {
        for (HubLink* hub : {&game, &lobby, &auth}) servers.hubs->OnDisconnected(*hub);
    }

    // Sends a message and returns the answer. `fields` are the message's own fields, as JSON without the
    // braces.
    std::string Call(HubLink& hub, const std::string& method, const std::string& fields) {
        const std::string message = "{\"UKey\":\"" + userKey + "\"," + fields + "}";
        return servers.hubs->Call(hub, hub.hubs[0], "FUNC_" + method, message).value_or("");
    }
    std::string CallGameHub(const std::string& method, const std::string& fields = kNoFields) {
        return Call(game, method, fields);
    }

    Servers& servers;
    std::string userKey;
    HubLink auth{"authhub"}, lobby{"lobbyhub"}, game{"gamehub"};

    glm::vec3 position{};
    int health = 0, deaths = 0;
    int weaponItem = 0;  // the item id of the weapon in hand
    int roundsInMagazine = 0, reserveAmmo = 0;
    int target = 0;           // the id of the monster that the player aims at
    double targetTime = 0;    // when the player has chosen that monster
    double nextShotTime = 0;  // the time from which the player can fire again
    double lastSendTime = 0;  // when the player has last sent the position
};

// The connection of the client that controls the monsters. That client doesn't sign in itself, so that it
// sends its messages over the connection of the first player.
struct MonsterClientTransport : HubTransport {
    static inline SimulatedPlayer* sender = nullptr;

    void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) override {
        if (!sender || message.arguments.empty()) return;
        const auto answer =
            sender->servers.hubs->Call(sender->game, ToLower(hub), message.method, message.arguments[0]);
        if (answer) events.push_back({.type = EventType::Result, .callId = callId, .text = *answer});
    }
    std::vector<Event> TakeEvents() override { return std::exchange(events, {}); }

    std::vector<Event> events{{.type = EventType::Negotiated}, {.type = EventType::Connected}};
};

// ---- a raid ----

struct Result {
    bool isWon = false;
    int stage = 0;  // the last one that was reached
    int deaths = 0;
    double seconds = 0;
};

// A match in which the players fight monsters together, stage by stage.
class Raid {
public:
    // Loads the map and the monsters, lets the players sign in, and starts the raid. `seed` makes raids
    // differ.
    Raid(const fs::path& packedContent, std::uint32_t seed, int players, int difficulty)
        : servers_(packedContent),
          tables_(ReadFile(packedContent / "host.json").value_or("")),
          random_(seed) {
        Random::Instance().Seed(seed);
        LoadTables(packedContent);
        StartClientConnections();
        LoadMap(packedContent);
        LoadMonsterModels(packedContent);
        ConnectMonsterClient();
        for (int i = 0; i < players; ++i)
            players_.push_back(std::make_unique<SimulatedPlayer>(servers_, "Raider" + std::to_string(i)));
        MonsterClientTransport::sender = players_.front().get();
        MyInfo::Instance().UKey = players_.front()->userKey;
        CreateRoom();
        ChooseRaid(difficulty);
        StartMatch();
    }
    ~Raid() { MonsterClientTransport::sender = nullptr; }

    // Runs the raid until it is won or lost, or has taken too long. Each step advances the world and the
    // servers by the same time, without waiting, so that a raid takes much less time than a real one.
    Result Play() {
        constexpr double kFrameTime = 0.04, kLongestRaid = 3000;  // seconds
        Result result;
        for (raidTime_ = kFrameTime; raidTime_ < kLongestRaid && !isOver_; raidTime_ += kFrameTime) {
            RunRaidFrame(kFrameTime);
            result.seconds = raidTime_;
        }
        result.isWon = isWon_;
        result.stage = stage_;
        for (const auto& player : players_) result.deaths += player->deaths;
        return result;
    }

private:
    using MonsterRef = PVE::Manager::Npc;

    // Something on the ground that players can take.
    struct Pickup {
        glm::vec3 position;
        double expiry;      // when it disappears
        bool isHealthPack;  // otherwise it is ammunition
    };

    static PVE::Manager& Monsters() { return PVE::Manager::Instance(); }

    // ---- preparation ----

    // Loads the tables that the client downloads when it starts.
    void LoadTables(const fs::path& packedContent) {
        SetLayerNames(world_.layers);
        for (const auto& file : BundlePatcher::StartupFiles())
            if (const auto text = ReadFile(packedContent / "files" / file.FileName))
                file.DecryptAndApply(*text);
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
    }

    // Lets the client that controls the monsters talk to the servers of this process, without a network.
    static void StartClientConnections() {
        HubTransport::factory = [](const auto&, const auto&, const auto&) {
            return std::make_unique<MonsterClientTransport>();
        };
        QivSignalR::Manager::Init();
    }

    // Loads the map with its gates and walls into the world.
    void LoadMap(const fs::path& packedContent) {
        const std::string map = QivData::GameData::getMapInfoTable()->GetItem(kMap)->MapData;
        // Gates need the animations to open.
        animations_ = Bundle::Open("anim", ReadFile(packedContent / "files/anim").value_or(""));
        bundle_ = Bundle::Open(map, ReadFile(packedContent / "files" / map).value_or(""));
        const auto scene = bundle_ ? bundle_->Find<Scene>(map) : nullptr;
        if (!scene) throw std::runtime_error("no map is called " + map);
        for (const auto& object : scene->root->Children()) Copy(object);
        Create("GameMain")->Add<QivClient>();
    }

    // Loads the monsters' models, because their animations determine when a blow lands. The table of
    // "zombies" lists all monsters. Its column BundleName holds the name of a model.
    static void LoadMonsterModels(const fs::path& packedContent) {
        Define::QivGVModelFactory().Init();
        const auto* resources = QivData::GameData::getResourcesTable();
        std::set<std::string> bundleNames;
        for (const auto& row : QivData::GameData::getZombieInfoTable()->Infos.Info)
            if (const auto* resource = resources->GetData(row.BundleName))
                bundleNames.insert(resource->QivABData);  // the bundle with the model
        for (const std::string& name : bundleNames)
            AssetBundles::AssetBundleManager::AddLoadedAssetBundle(
                name, 1, Bundle::Open(name, ReadFile(packedContent / "files" / name).value_or("")));
    }

    // Starts the match mode that controls the monsters. Its player has no team and stays out of the fight.
    void ConnectMonsterClient() {
        using namespace QivSignalR;
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        QivSignalR::GameHub::Connecting({}, {});
        GameRoom::currentRoomInfo().MI = kMap;  // the room's map
        mode_ = GameModeAdapter::Instance().CreateMode(ModeIndex_AIRaid);
        mode_->AddGamePlayerComponent(*Create("nobody"));
        mode_->GetGamePlayer()->EnterMyInfo(kMonsterClient, 0, "nobody");
    }

    // The first player creates a room, which gets the number 1, and the others join.
    void CreateRoom() {
        SimulatedPlayer& first = *players_.front();
        constexpr const char* kNoPasswordOrObservers = R"("PW":"","AO":0)";
        constexpr const char* kRoomNumberAndPassword = R"("RN":1,"PW":"")";
        first.CallGameHub("ANS_MAKE_ROOM", kNoPasswordOrObservers);
        for (const auto& player : players_)
            if (player.get() != &first) player->CallGameHub("ANS_JOIN_ROOM", kRoomNumberAndPassword);
    }

    // The first player chooses a raid of that difficulty.
    void ChooseRaid(int difficulty) {
        const std::string mode = std::to_string(ModeIndex_AIRaid), map = std::to_string(kMap);
        // GK, GT and GRW are the kills, seconds and rounds that end a match. Every mode needs them. D is the
        // difficulty.
        const std::string rules = R"("GK":1,"GT":600,"GRW":1,"D":)" + std::to_string(difficulty);
        // RN is the room's number, eMI the mode, MI the map, and RO holds the rules.
        players_.front()->CallGameHub("ANS_CHANGE_WAITING_ROOM_INFO", R"("RN":1,"eMI":)" + mode + ",\"MI\":" +
                                                                          map + ",\"RO\":{" + rules + "}");
    }

    // The first player begins the countdown. All clients report when their countdown is over, and when they
    // have loaded the map.
    void StartMatch() {
        constexpr const char* kRoomNumber = "\"RN\":1";
        constexpr const char* kUnusedField = "\"UT\":0";
        players_.front()->CallGameHub("UPDATE_GAME_START_COUNT", kRoomNumber);
        for (const auto& player : players_) player->CallGameHub("UPDATE_GAME_START", kRoomNumber);
        for (const auto& player : players_) player->CallGameHub("UPDATE_LOADING_END", kUnusedField);
    }

    // Every few seconds, reports that the first player's client still runs, as the game's client does. The
    // servers ignore the frame's number.
    void SendHeartbeatIfDue(double frameTime) {
        constexpr double kReportInterval = 3;  // seconds
        const bool isReportDue = std::fmod(raidTime_, kReportInterval) < frameTime;
        if (isReportDue) players_.front()->CallGameHub("UPDATE_GAME_FRAME", "\"frame\":0");
    }

    // ---- each frame ----

    // Advances the world, the servers, the monsters and the players to `raidTime_`.
    void RunRaidFrame(double frameTime) {
        world_.RunFrame(raidTime_);
        servers_.timers.AdvanceTo(raidTime_);
        HandleMessages();
        Monsters().Update(frameTime);
        if (cutSceneEnd_ && raidTime_ >= *cutSceneEnd_) EndCutScene();
        // Before the first stage and in cut scenes, the players don't move or fight.
        const bool isInCutScene = cutSceneEnd_.has_value();
        if (hasFirstStageStarted_ && !isInCutScene)
            for (int i = 0; i < std::ssize(players_); ++i) UpdatePlayer(i, frameTime);
        SendHeartbeatIfDue(frameTime);
    }

    // ---- messages of the servers ----

    // The servers send each message to all players. Each player handles the messages about that player.
    // Messages about the raid and the monsters are only handled once, when the first player receives them.
    void HandleMessages() {
        const std::string prefix = "FUNC_";
        for (int i = 0; i < std::ssize(players_); ++i)
            for (const auto& [method, json] : std::exchange(players_[i]->game.messages, {})) {
                const std::string messageName = method.substr(prefix.size());
                HandleMessageToPlayer(i, messageName, json);
                const bool isFirstPlayer = i == 0;
                if (!isFirstPlayer) continue;
                HandleRaidMessage(messageName, json);
                HandleMonsterMessage(messageName, json);
            }
    }

    // Lets a player get hurt, die, return and take pickups as the servers say. Every player receives the
    // messages about all players.
    void HandleMessageToPlayer(int receiverIndex, const std::string& messageName, const std::string& json) {
        if (messageName == "SYNC_DAMAGE")
            OnDamage(receiverIndex, FromJson<SYNC_DAMAGE>(json));
        else if (messageName == "SYNC_USER_REPLICATION_INFO")
            OnPlayerChanged(receiverIndex, FromJson<SYNC_USER_REPLICATION_INFO>(json));
        else if (messageName == "SYNC_DIE")
            OnDeath(receiverIndex, FromJson<SYNC_DIE>(json));
        else if (messageName == "SYNC_RESPAWN")
            OnRespawn(receiverIndex, FromJson<SYNC_RESPAWN>(json));
        else if (messageName == "SYNC_STAGE_GET_ITEM")
            OnPickupTaken(receiverIndex, FromJson<SYNC_STAGE_GET_ITEM>(json));
    }

    void OnDamage(int receiverIndex, const SYNC_DAMAGE& damage) {
        if (damage.victimCharIndex == receiverIndex) players_[receiverIndex]->health = damage.health;
    }

    void OnPlayerChanged(int receiverIndex, const SYNC_USER_REPLICATION_INFO& change) {
        if (change.charIndex == receiverIndex && change.type == Health)
            players_[receiverIndex]->health = change.value;
    }

    void OnDeath(int receiverIndex, const SYNC_DIE& death) {
        if (death.charIndex == receiverIndex) Die(receiverIndex);
    }

    void OnRespawn(int receiverIndex, const SYNC_RESPAWN& respawn) {
        const auto protectionSeconds = respawn.superModeTime;
        if (respawn.charIndex == receiverIndex) Spawn(receiverIndex, respawn.vPos, protectionSeconds);
    }

    // Removes a pickup that somebody has taken. This is called once for each player, because all players
    // receive the message. Only the player who has taken the pickup gets its health or ammunition.
    void OnPickupTaken(int receiverIndex, const SYNC_STAGE_GET_ITEM& taken) {
        constexpr int kHealthEffect = 1, kAmmoEffect = 13;
        const int pickupId = taken.UID, takingPlayer = taken.CI, effect = taken.FT, newHealth = taken.TV;
        pickups_.erase(pickupId);
        if (takingPlayer != receiverIndex) return;
        if (effect == kHealthEffect) players_[receiverIndex]->health = newHealth;
        if (effect == kAmmoEffect) GiveWeapon(receiverIndex);
    }

    // Follows the course of the raid: stages, pickups and the end. The servers send the list of stages,
    // "ready" and "start" once, then "end" after each cleared stage, and "game end" last.
    void HandleRaidMessage(const std::string& messageName, const std::string& json) {
        if (messageName == "SYNC_STAGE_LIST_INFO") {
            stageList_ = FromJson<SYNC_STAGE_LIST_INFO>(json);
        } else if (messageName == "SYNC_STAGE_START_READY") {
            PrepareFirstStage(FromJson<SYNC_STAGE_START_READY>(json).StartStageID);
        } else if (messageName == "SYNC_STAGE_START") {
            StartFirstStage();
        } else if (messageName == "SYNC_STAGE_END") {
            const int nextStage = FromJson<SYNC_STAGE_END>(json).NextStageID;
            const bool wasLastStage = nextStage == 0;  // the servers send SYNC_GAME_END next
            if (!wasLastStage) ChangeStage(nextStage);
        } else if (messageName == "SYNC_ITEM_RESPAWN") {  // a new pickup
            const int pickupId = FromJson<SYNC_ITEM_RESPAWN>(json).UID;
            AddPickup(pickupId);
        } else if (messageName == "SYNC_GAME_END") {
            isOver_ = true;
            constexpr int kPlayersTeam = 0;
            isWon_ = FromJson<SYNC_GAME_END>(json).winTeam == kPlayersTeam;
        }
    }

    // Applies the servers' messages to the monsters of this process, at which the players aim.
    void HandleMonsterMessage(const std::string& messageName, const std::string& json) {
        if (messageName == "SYNC_MONSTER_VELOCITY_ROTATION")
            MoveMonster(FromJson<SYNC_MONSTER_VELOCITY_ROTATION>(json));
        else if (messageName == "SYNC_MONSTER_DAMAGE")
            HurtMonster(FromJson<SYNC_MONSTER_DAMAGE>(json));
        else if (messageName == "SYNC_MONSTER_DIE")
            KillMonster(FromJson<SYNC_MONSTER_DIE>(json));
    }

    // Lets a monster walk from one position to another. It starts after a short delay, as in the game.
    static void MoveMonster(const SYNC_MONSTER_VELOCITY_ROTATION& move) {
        constexpr float kDelay = 0.3f;  // seconds
        const int monsterId = move.UID;
        const float stageTime = Monsters()._gameFrame;  // seconds since the stage has begun
        const float startTime = stageTime + kDelay;
        Monsters().AddSyncInfo(
            std::make_shared<PVE::SyncMove>(monsterId, startTime, move.vFromPos, move.vToPos));
    }

    // Returns the monster with this id, or null if it isn't active. All monsters derive from this "zombie".
    static PVE::NormalZombieSyncObject* FindActiveMonster(int monsterId) {
        return dynamic_cast<PVE::NormalZombieSyncObject*>(Monsters().GetLiveNpc(monsterId).Get());
    }

    static void HurtMonster(const SYNC_MONSTER_DAMAGE& hit) {
        const int monsterId = hit.UID, attacker = hit.AI, damage = hit.MD, remainingHealth = hit.MH;
        auto* const zombie = FindActiveMonster(monsterId);
        if (!zombie) return;
        zombie->Hit(attacker, damage, {});
        zombie->_hp = remainingHealth;
    }

    // Lets a monster die. Some monsters drop a pickup.
    void KillMonster(const SYNC_MONSTER_DIE& death) {
        const int monsterId = death.UID, pickupId = death.DropItemUID;
        auto* const zombie = FindActiveMonster(monsterId);
        if (!zombie) return;
        const bool dropsPickup = pickupId != 0;
        if (dropsPickup) DropPickup(pickupId, zombie->GetPos());
        zombie->UpdateDead();  // begins the monster's death
    }

    // Adds a pickup that disappears after a while.
    void DropPickup(int pickupId, const glm::vec3& position) {
        constexpr double kLifetime = 15;  // seconds
        pickups_[pickupId] = {
            .position = position, .expiry = raidTime_ + kLifetime, .isHealthPack = IsHealthPack(pickupId)};
    }

    // ---- stages ----

    // Creates the monsters, and puts the players on the map.
    void PrepareFirstStage(int firstStage) {
        const auto playerModels = CreatePlayerModels();
        // The raid's host is the client that controls the monsters.
        PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = kMonsterClient;
        const auto& allStages = stageList_.SI;
        Monsters().Init();
        Monsters().Setup(firstStage, allStages, playerModels);
        EnterStage(/*isFirst=*/true);
    }

    // Creates the players' bodies in this process, which the monsters attack.
    std::vector<Ref<Game3rdPlayer>> CreatePlayerModels() {
        std::vector<Ref<Game3rdPlayer>> models;
        for (int i = 0; i < std::ssize(players_); ++i) {
            const std::string userKey = "key" + std::to_string(i);
            const auto model = models.emplace_back(mode_->Create3rdPlayer(userKey, i));
            model->ukey = userKey;
            model->playerIndex = i;
        }
        return models;
    }

    // Lets the monsters and the stage's clock run.
    void StartFirstStage() {
        hasFirstStageStarted_ = true;
        Monsters()._gameFrame = 0;  // the clock, in seconds
        Monsters().SetPause(false);
    }

    // Begins the next stage with a cut scene, during which nobody moves or fights.
    void ChangeStage(int nextStage) {
        constexpr double kCutSceneTime = 4;  // seconds
        Monsters().SetPause(true);
        Monsters().StageChange(nextStage);
        QivWorld::instance()->PlayMapAnimation(
            DataUtil::StringToList(Monsters().playingStageData()->_stageStartAnimation));
        EnterStage(/*isFirst=*/false);
        cutSceneEnd_ = raidTime_ + kCutSceneTime;
    }

    static bool IsBossStage() {
        constexpr int kBossStage = 1;
        return Monsters().playingStageData()->_stageType == kBossStage;
    }

    // Puts the pickups of the stage on the map. In the first stage and in a boss's stage, also puts the
    // players at the spawn points. They reach all other stages on foot.
    void EnterStage(bool isFirst) {
        ++stage_;
        pickups_.clear();
        const auto& firstPickupIds = Monsters().playingStageInfo()->sbil;  // the stage's first pickups
        for (const int pickupId : firstPickupIds) AddPickup(pickupId);
        if (isFirst || IsBossStage()) SpawnPlayers(isFirst);
    }

    // Puts all living players at the stage's spawn points. In the first stage that is everybody, although
    // nobody has any health yet: Spawn() gives it.
    void SpawnPlayers(bool isFirstStage) {
        constexpr double kProtection = 3;  // seconds
        for (int i = 0; i < std::ssize(players_); ++i) {
            glm::vec3 position;
            const bool hasSpawnPoint = Monsters().GetSpawnPoint(MapTool::eSpawnType::player, i, position);
            const bool isAlive = isFirstStage || players_[i]->health > 0;
            if (hasSpawnPoint && isAlive) Spawn(i, position, kProtection);
        }
    }

    void EndCutScene() {
        cutSceneEnd_.reset();
        if (IsBossStage()) QivWorld::instance()->PlayMapAnimation({"close2"});
        Monsters().SetPause(false);
    }

    // ---- pickups ----

    // Whether the pickup with this id restores health.
    bool IsHealthPack(int pickupId) const {
        constexpr int kHealthPackItem = 1210000001;
        for (const auto& stage : stageList_.SI)     // the raid's stages
            for (const auto& pickup : stage.bil) {  // the stage's pickups
                const int id = pickup.UID, item = pickup.ID;
                if (id == pickupId) return item == kHealthPackItem;
            }
        return false;
    }

    // Puts a pickup of the present stage at its spawn point, where it stays until a player takes it. Other
    // items than health packs and ammunition are left out.
    void AddPickup(int pickupId) {
        constexpr int kPickupItemBase = 1210000000;  // health packs and ammunition have higher item ids
        constexpr double kNever = 1e9;
        for (const auto& pickup : Monsters().playingStageInfo()->bil) {  // the stage's pickups
            const int id = pickup.UID, item = pickup.ID, spawnPoint = pickup.SP;
            if (id != pickupId || item <= kPickupItemBase) continue;
            if (const auto position = FindSpawnPoint(spawnPoint))
                pickups_[pickupId] = {
                    .position = *position, .expiry = kNever, .isHealthPack = IsHealthPack(pickupId)};
        }
    }

    // Returns the position of the stage's spawn point with this index, or null if there is none.
    static std::optional<glm::vec3> FindSpawnPoint(int index) {
        std::optional<glm::vec3> position;
        for (const auto& point : Monsters().playingStageData()->_spawnPointDataList)
            if (point._index == index) position = glm::vec3(point._pos.x, point._pos.y, point._pos.z);
        return position;
    }

    // ---- life and death ----

    // Puts a player on the map, at the beginning of a stage or after death. Monsters don't see the player
    // during the protection time, and those beside the spawn point are moved away.
    void Spawn(int index, const glm::vec3& position, double protectionSeconds) {
        SimulatedPlayer& player = *players_[index];
        if (player.health == 0) GiveWeapon(index);
        player.health = std::max(player.health, kFullHealth);
        player.position = position;
        MovePlayerModel(index, position);
        if (auto* const monstersView = Monsters().GetPlayer(index))
            monstersView->_ignoredByMonstersUntil = world_.clock.gameTime + protectionSeconds;
        Monsters().ClearSpawnArea(position);
    }

    // Moves the player's body in this process, which the monsters attack.
    void MovePlayerModel(int index, const glm::vec3& position) {
        constexpr glm::quat kNoRotation{1, 0, 0, 0};
        mode_->Get3rdPlayer(index)->OnRespawn(position, kNoRotation);
    }

    void Die(int index) {
        constexpr double kRevivalDelay = 3;  // seconds until the player pays for a revival
        players_[index]->health = 0;
        ++players_[index]->deaths;
        if (const auto model = mode_->Get3rdPlayer(index)) model->IsDead = true;
        revivalTimes_[index] = raidTime_ + kRevivalDelay;
    }

    // Revives a dead player when the delay after the death is over.
    void ReviveIfDue(int index) {
        const auto revival = revivalTimes_.find(index);
        if (revival == revivalTimes_.end() || raidTime_ < revival->second) return;
        revivalTimes_.erase(revival);
        players_[index]->CallGameHub("ANS_PLAYER_REVIVAL", "\"UT\":1");  // 1: pays with a coin
    }

    // Gives the player the first weapon of the bag with all its ammunition.
    void GiveWeapon(int index) {
        SimulatedPlayer& player = *players_[index];
        for (const auto& user : stageList_.ul) {  // all players
            const int userIndex = user.CI;
            if (userIndex != index || user.equipWeaponInfos.empty()) continue;
            const auto& weapon = user.equipWeaponInfos.front();
            const int itemId = weapon.WID, magazineSize = weapon.MG, reserveAmmo = weapon.CMA;
            player.weaponItem = itemId;
            player.roundsInMagazine = magazineSize;
            player.reserveAmmo = reserveAmmo;
        }
    }

    // ---- how a good player behaves ----

    // Lets a player move and shoot for one frame, or wait for the revival after death.
    void UpdatePlayer(int index, double frameTime) {
        SimulatedPlayer& player = *players_[index];
        if (player.health <= 0) return ReviveIfDue(index);
        const MonsterRef nearestMonster = FindNearestMonster(player.position),
                         nearestVisibleMonster = FindNearestVisibleMonster(player.position);
        const Movement movement = ChooseMovement(player, nearestMonster, nearestVisibleMonster);
        TakePickups(player);
        if (movement.goal) Walk(index, *movement.goal, movement.speed * static_cast<float>(frameTime));
        Shoot(player, nearestVisibleMonster);
    }

    // Returns the nearest living monster, or null.
    static MonsterRef FindNearestMonster(const glm::vec3& position) {
        MonsterRef nearest;
        const auto distance = [&](const MonsterRef& monster) {
            return glm::distance(monster->GetPos(), position);
        };
        const auto& monsters = Monsters().GetLiveNpcList();  // also has dead ones that still fall
        for (const MonsterRef& monster : monsters)
            if (!monster->_isDead && (!nearest || distance(monster) < distance(nearest))) nearest = monster;
        return nearest;
    }

    // Whether a wall hides the monster's chest from these eyes.
    static bool IsBehindWall(const MonsterRef& monster, const glm::vec3& eyes, LayerMask wallLayer) {
        constexpr glm::vec3 kChestOffset{0, 2.5f, 0};
        const glm::vec3 toMonster = monster->GetPos() + kChestOffset - eyes;
        return bool(CastRay(eyes, toMonster, glm::length(toMonster), wallLayer));
    }

    // Returns the nearest monster that no wall hides from the player, in any direction. Ignores monsters that
    // are too far away to hit.
    MonsterRef FindNearestVisibleMonster(const glm::vec3& playerPosition) const {
        constexpr glm::vec3 kEyeOffset{0, 3.5f, 0};  // a player is about 4 units tall
        constexpr float kMaxHitDistance = 55;
        const LayerMask wallLayer = world_.layers.Mask({"WorldModel"});
        const glm::vec3 eyes = playerPosition + kEyeOffset;
        MonsterRef nearest;
        float nearestDistance = kMaxHitDistance;
        const auto& monsters = Monsters().GetLiveNpcList();  // also has dead ones that still fall
        for (const MonsterRef& monster : monsters) {
            const float distance = glm::distance(monster->GetPos(), playerPosition);
            if (monster->_isDead || distance >= nearestDistance) continue;
            if (IsBehindWall(monster, eyes, wallLayer)) continue;
            nearest = monster;
            nearestDistance = distance;
        }
        return nearest;
    }

    struct Movement {
        std::optional<glm::vec3> goal;  // null if the player stays
        float speed;
    };

    static constexpr float kRunSpeed = 7;          // units of the map per second
    static constexpr float kRetreatDistance = 16;  // players retreat from monsters that are nearer

    static float Distance(const SimulatedPlayer& player, const MonsterRef& monster) {
        return glm::distance(monster->GetPos(), player.position);
    }

    // Whether the player has to retreat, because the monster is too near. A needed pickup that is even nearer
    // is worth the risk.
    static bool ShouldRetreat(const SimulatedPlayer& player, const MonsterRef& monster,
                              const std::optional<glm::vec3>& neededPickup) {
        const float monsterDistance = Distance(player, monster);
        const bool isPickupNearer =
            neededPickup && glm::distance(*neededPickup, player.position) < monsterDistance;
        return monsterDistance < kRetreatDistance && !isPickupNearer;
    }

    // Lets the player walk backwards, with the eyes on the monster, or run if the monster is very near.
    static Movement Retreat(const SimulatedPlayer& player, const MonsterRef& monster) {
        constexpr float kBackwardSpeed = 5.3f;
        const float monsterDistance = Distance(player, monster);
        const bool isVeryNear = monsterDistance < kRetreatDistance / 2;
        return {.goal = FindRetreatPosition(player.position, monsterDistance),
                .speed = isVeryNear ? kRunSpeed : kBackwardSpeed};
    }

    // Chooses where a player goes: away from a monster that is too near, or to a needed pickup. Otherwise, a
    // player who can shoot at a monster stands still, and others run towards the nearest monster.
    Movement ChooseMovement(const SimulatedPlayer& player, const MonsterRef& nearestMonster,
                            const MonsterRef& nearestVisibleMonster) const {
        const std::optional<glm::vec3> pickupPosition = FindNeededPickup(player);
        if (nearestVisibleMonster && ShouldRetreat(player, nearestVisibleMonster, pickupPosition))
            return Retreat(player, nearestVisibleMonster);
        if (pickupPosition) return {.goal = pickupPosition, .speed = kRunSpeed};
        constexpr Movement kStandStill{.goal = std::nullopt, .speed = 0};
        constexpr float kShootingRange = 40;
        const bool canShoot =
            nearestVisibleMonster && Distance(player, nearestVisibleMonster) <= kShootingRange;
        if (canShoot || !nearestMonster) return kStandStill;
        return {.goal = nearestMonster->GetPos(), .speed = kRunSpeed};
    }

    // Returns the position of the nearest health pack or ammunition, if the player is short of that.
    std::optional<glm::vec3> FindNeededPickup(const SimulatedPlayer& player) const {
        constexpr int kLowHealth = 60, kLowAmmo = 40;
        constexpr float kMaxPickupDistance = 90;
        const bool needsHealthPack = player.health < kLowHealth;
        const bool needsAmmo = player.roundsInMagazine + player.reserveAmmo < kLowAmmo;
        std::optional<glm::vec3> nearest;
        float nearestDistance = kMaxPickupDistance;
        for (const auto& [pickupId, pickup] : pickups_) {
            const float distance = glm::distance(pickup.position, player.position);
            const bool isNeeded = pickup.isHealthPack ? needsHealthPack : needsAmmo;
            if (!isNeeded || distance >= nearestDistance) continue;
            nearest = pickup.position;
            nearestDistance = distance;
        }
        return nearest;
    }

    // Takes the pickups at the player's feet, but only those that the player needs: no health pack with
    // nearly full health, and no ammunition with enough of it. Also removes expired pickups.
    void TakePickups(SimulatedPlayer& player) {
        constexpr float kReach = 3;
        constexpr int kNearlyFullHealth = kFullHealth - 20, kEnoughReserveAmmo = 60;
        for (const auto& [pickupId, pickup] : pickups_) {
            const bool isUseful = pickup.isHealthPack ? player.health < kNearlyFullHealth
                                                      : player.reserveAmmo < kEnoughReserveAmmo;
            if (isUseful && glm::distance(pickup.position, player.position) < kReach)
                player.CallGameHub("UPDATE_STAGE_GET_ITEM", "\"UID\":" + std::to_string(pickupId));
        }
        std::erase_if(pickups_, [&](const auto& entry) { return raidTime_ > entry.second.expiry; });
    }

    // Lets the player walk `distance` units towards the goal, and sends the new position to the servers ten
    // times a second.
    void Walk(int index, const glm::vec3& goal, float distance) {
        constexpr double kSendInterval = 0.1;  // seconds
        SimulatedPlayer& player = *players_[index];
        player.position = MoveAlongPath(player.position, goal, distance);
        MovePlayerModel(index, player.position);
        if (raidTime_ < player.lastSendTime + kSendInterval) return;
        player.lastSendTime = raidTime_;
        SendPosition(player);
    }

    static void SendPosition(SimulatedPlayer& player) {
        const QivServerCommon::BaseProtocol::float3 position(player.position);
        player.CallGameHub("UPDATE_VELOCITY_ROTATION", "\"vPos\":" + ToJson(position));
    }

    // Returns the position that is reached after that distance on the path to the goal.
    static glm::vec3 MoveAlongPath(glm::vec3 position, const glm::vec3& goal, float distance) {
        constexpr float kReached = 0.01f;
        for (const glm::vec3& corner : FindPath(position, goal).corners) {
            const float cornerDistance = glm::distance(corner, position);
            if (cornerDistance < kReached) continue;
            position += (corner - position) * std::min(distance / cornerDistance, 1.0f);
            distance -= cornerDistance;
            if (distance <= 0) break;
        }
        return position;
    }

    // Returns the reachable position on a circle around the player that is farthest from its nearest monster.
    // Returns null if none is farther from its nearest monster than `currentMonsterDistance`.
    static std::optional<glm::vec3> FindRetreatPosition(const glm::vec3& playerPosition,
                                                        float currentMonsterDistance) {
        constexpr int kDirectionCount = 12;
        constexpr float kTwoPi = 6.2832f;
        std::optional<glm::vec3> best;
        float bestMonsterDistance = currentMonsterDistance;
        for (int i = 0; i < kDirectionCount; ++i) {
            const float angle = kTwoPi * static_cast<float>(i) / kDirectionCount;
            const std::optional<glm::vec3> candidate = FindRetreatPositionInDirection(playerPosition, angle);
            if (!candidate) continue;  // the player can't walk there
            // FindNearestMonster() never returns null here, because the player flees from a monster.
            const MonsterRef monster = FindNearestMonster(*candidate);
            const float monsterDistance = glm::distance(monster->GetPos(), *candidate);
            if (monsterDistance <= bestMonsterDistance) continue;
            best = candidate;
            bestMonsterDistance = monsterDistance;
        }
        return best;
    }

    // Returns the position to which a player can retreat in this direction. Returns null if there is no
    // ground, or if only a long detour leads there.
    static std::optional<glm::vec3> FindRetreatPositionInDirection(const glm::vec3& playerPosition,
                                                                   float angle) {
        constexpr float kDistance = 10, kMaxPathLength = 1.4f * kDistance, kMaxGroundDistance = 2;
        const glm::vec3 direction(std::sin(angle), 0, std::cos(angle));
        const auto position = NearestGround(playerPosition + kDistance * direction, kMaxGroundDistance);
        const bool isReachable = position && HasShortPath(playerPosition, *position, kMaxPathLength);
        return isReachable ? position : std::nullopt;
    }

    static bool HasShortPath(const glm::vec3& from, const glm::vec3& to, float maxLength) {
        const NavPath path = FindPath(from, to);
        return path.status == NavPath::Complete && path.Length() <= maxLength;
    }

    // Aims at the visible monster, and fires as fast as the weapon can. Reloads when the magazine is empty.
    // An item's LinkID is the id of its weapon.
    void Shoot(SimulatedPlayer& player, const MonsterRef& monster) {
        constexpr int kMinShotsPerMinute = 60;
        if (!monster || !player.weaponItem) return;
        AimAt(player, monster);
        if (raidTime_ < player.nextShotTime || !HasAimed(player)) return;
        const auto& weapon = *tables_.weapons.GetItem(tables_.items.GetItem(player.weaponItem)->LinkID);
        if (player.roundsInMagazine <= 0) return Reload(player, weapon);
        player.nextShotTime = raidTime_ + 60.0 / std::max(weapon.ShotsPerMinute, kMinShotsPerMinute);
        --player.roundsInMagazine;
        SendShot(player, monster);
    }

    void AimAt(SimulatedPlayer& player, const MonsterRef& monster) const {
        if (player.target == monster->_uid) return;
        player.target = monster->_uid;
        player.targetTime = raidTime_;
    }

    // Whether the player has had enough time to get the target into the sights.
    bool HasAimed(const SimulatedPlayer& player) const {
        constexpr double kAimTime = 0.5;  // seconds
        return raidTime_ - player.targetTime >= kAimTime;
    }

    // Fills the magazine from the reserve ammunition. The player can't fire until that is done.
    void Reload(SimulatedPlayer& player, const QivData::WeaponInfo::Info& weapon) const {
        constexpr double kSlowness = 1.6;  // people need longer than the reload itself takes
        player.roundsInMagazine = std::min(player.reserveAmmo, weapon.AmmoPerMagazine);
        player.reserveAmmo -= player.roundsInMagazine;
        player.nextShotTime = raidTime_ + kSlowness * host::MinReloadTime(weapon);
    }

    // Returns the fraction of shots that hit a monster at this distance: fewer far away than nearby.
    static float HitChance(float distance) {
        constexpr float kAimSkill = 0.6f, kMinAccuracy = 0.3f, kMaxAccuracy = 0.95f;
        constexpr float kAccuracyAtZero = 1.05f, kDistancePerLoss = 110;  // 110 units cost an accuracy of 1
        const float accuracy = kAccuracyAtZero - distance / kDistancePerLoss;
        return std::clamp(accuracy, kMinAccuracy, kMaxAccuracy) * kAimSkill;
    }

    // Tells the servers about a shot. Chance decides whether it hits, like with real players.
    void SendShot(SimulatedPlayer& player, const MonsterRef& monster) {
        constexpr float kHeadShotChance = 0.25f;
        const float distance = glm::distance(monster->GetPos(), player.position);
        const bool isHit = random_.NextFraction() < HitChance(distance);
        const bool isHeadShot = random_.NextFraction() < kHeadShotChance;
        SendAttack(player, isHit ? monster->_uid : 0, isHeadShot);
    }

    // Sends the message about a single bullet. `hitMonster` is the id of the monster that was hit, or 0.
    static void SendAttack(SimulatedPlayer& player, int hitMonster, bool isHeadShot) {
        const std::string hitBox = isHeadShot ? "0" : "1";  // an eHitBoxType: the head or the body
        const std::string noPlayer = "99";
        const std::string bullet = "{\"hitCharIndex\":" + noPlayer + ",\"hitNodeType\":" + hitBox + "}";
        const std::string monsterIds = "[" + std::to_string(hitMonster) + "]";
        std::string fields = "\"weaponIndex\":" + std::to_string(player.weaponItem);
        fields += ",\"shotCount\":1";
        fields += ",\"bulletList\":[" + bullet + "]";
        fields += ",\"ml\":" + monsterIds;
        player.CallGameHub("UPDATE_PLAYER_ATTACK_MONSTER", fields);
    }

    Servers servers_;
    const host::GameTables tables_;
    Random random_;
    World world_{[](const std::string&) {}};
    std::shared_ptr<Bundle> animations_, bundle_;
    GameMode* mode_ = nullptr;
    std::vector<std::unique_ptr<SimulatedPlayer>> players_;
    SYNC_STAGE_LIST_INFO stageList_;
    std::map<int, Pickup> pickups_;       // by their id
    std::map<int, double> revivalTimes_;  // by player index
    double raidTime_ = 0;                 // seconds since the raid has begun
    std::optional<double> cutSceneEnd_;   // when the present cut scene ends; null if there is none
    int stage_ = 0;
    bool hasFirstStageStarted_ = false, isOver_ = false, isWon_ = false;
};

// Plays raids with the same number of players and the same difficulty, and prints how many were won.
void SimulateRaids(const fs::path& packedContent, int raidCount, int playerCount, int difficulty) {
    int wonRaidCount = 0, deathCount = 0;
    double totalSeconds = 0;
    std::string lostStages;
    for (int seed = 1; seed <= raidCount; ++seed) {
        const Result result =
            Raid(packedContent, static_cast<std::uint32_t>(seed), playerCount, difficulty).Play();
        GlobalObjects::ResetAll();  // the game's global objects still refer to this raid
        wonRaidCount += result.isWon;
        deathCount += result.deaths;
        totalSeconds += result.seconds;
        if (!result.isWon) lostStages += " " + std::to_string(result.stage);
    }
    std::printf("difficulty %d, %d players: won %d of %d, %.1f deaths each, %.0f s; lost in stage%s\n",
                difficulty, playerCount, wonRaidCount, raidCount,
                static_cast<double>(deathCount) / raidCount / playerCount, totalSeconds / raidCount,
                lostStages.empty() ? " none" : lostStages.c_str());
    std::fflush(stdout);
}

// Returns an argument of the command line as a number, or null if it is missing.
std::optional<int> ReadOptionalNumber(int argc, char** argv, int index) {
    return argc > index ? std::optional(std::atoi(argv[index])) : std::nullopt;
}

}  // namespace

// Plays raids with each number of players and each difficulty, or only with those that the command line
// names. The results show whether raids are too easy or too hard.
int main(int argc, char** argv) {
    if (argc < 3) {
        std::fprintf(stderr, "raid_matches CONTENT RAIDS [PLAYERS [DIFFICULTY]]\n");
        return 2;
    }
    try {
        const fs::path packedContent = PackContentForTools(argv[1]);
        const int raidCount = std::atoi(argv[2]);
        const std::optional<int> onlyPlayerCount = ReadOptionalNumber(argc, argv, 3);
        const std::optional<int> onlyDifficulty = ReadOptionalNumber(argc, argv, 4);
        constexpr int kDifficultyCount = 3;
        for (int difficulty = 0; difficulty < kDifficultyCount; ++difficulty) {
            if (onlyDifficulty && difficulty != onlyDifficulty) continue;
            for (int playerCount = 1; playerCount <= kMaxPlayers; ++playerCount) {
                if (onlyPlayerCount && playerCount != onlyPlayerCount) continue;
                SimulateRaids(packedContent, raidCount, playerCount, difficulty);
            }
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
