// Lets bots play against each other, as fast as the machine can: bot_matches CONTENT PICTURES MATCHES MAP...
//
// Prints which team wins and how long players live. PICTURES is a folder for a picture of each map from
// above, which shows where bots die (red) and where they get stuck (blue).
//
// With NEWCOMER=LEVEL in the environment, one player of the red team plays like a beginner, among bots of
// that level.
#include <algorithm>
#include <cstdio>
#include <map>

#include "app/map_picture.h"
#include "app/packed_content.h"
#include "client/ai/bots/ai_bot_controller.h"
#include "client/ai/bots/bot_level_table_mgr.h"
#include "client/core/define.h"
#include "client/core/layers.h"
#include "client/core/qiv_client.h"
#include "client/data/bundle_patcher.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/service_manager.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/game_mode_ai_td.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/qiv_world.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene.h"
#include "engine/core/files.h"
#include "engine/core/global_objects.h"
#include "engine/core/random.h"
#include "engine/physics/collider.h"
#include "engine/scene/world.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

struct Result {
    int redScore = 0, blueScore = 0;
    std::vector<glm::vec3> deaths;          // where bots died
    int repeatedDeaths = 0;                 // deaths where a team mate had just died, too
    std::vector<double> lifetimes;          // in seconds
    std::vector<glm::vec3> stuckPositions;  // where bots tried to walk and didn't move, once for each second
    double seconds = 0;
};

using Bot = AIBotGame3rdPlayer;

// A training match in which only bots play.
class Match {
public:
    // Prepares a training match without a user. Each `seed` gives a different match. A match can be repeated
    // with its seed.
    Match(const fs::path& packedContent, const std::string& map, std::uint32_t seed) {
        Random::Instance().Seed(seed);
        PrepareClient(packedContent);
        LoadMap(packedContent, map);

        const auto client = Create("GameMain")->Add<QivClient>();
        client->QivSceneManager().qivWorld = world_.Find<QivWorld>();
        ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
        GameRoom::CreateTrainingRoom();
        ChooseUserTeam();
        mode_ = GameModeAdapter::Instance().CreateMode(ModeIndex_BotMode_TD);
        mode_->RegisterPacketMessages();
        mode_->AddGamePlayerComponent(*Create("nobody"));
        server_ = client->Owner().Get<AIBotLocalServer>();
        server_->Initialize(*mode_);
        AddBots();
    }

    // Runs the match until a team has reached the score limit or the time is up. Each match can only be
    // played once.
    Result Play() {
        constexpr double kFrameTime = 0.04, kTimeLimit = 300;  // seconds
        for (double now = kFrameTime; now < kTimeLimit && !HasTeamWon(); now += kFrameTime) {
            world_.RunFrame(now);
            for (const auto& bot : bots_) {
                bot->Update(kFrameTime);  // in the game, QivClient does this
                RecordSpawnsAndDeaths(*bot, now);
                RecordIfStuck(*bot, now);
            }
            result_.seconds = now;
        }
        result_.redScore = RedScore();
        result_.blueScore = BlueScore();
        return result_;
    }

private:
    static constexpr int kBotCount = 10;
    static constexpr int kNewcomer = 2;       // the player index of the bot that plays like a beginner
    static constexpr int kNewcomerLevel = 9;  // a level that only exists here

    struct BotRecord {
        bool wasDead = true;                // in the last frame; before the match, bots count as dead
        double lifeStart = 0;               // when the present life began: the last time the bot was dead
        glm::vec3 lastProgressPosition{0};  // where the bot stopped after its last movement
        double stuckTimerStart = 0;  // if the bot doesn't move for some seconds after this time, it is stuck
    };
    struct Death {
        glm::vec3 position;
        double time;
    };

    // If the environment variable NEWCOMER is set, one bot plays like a newcomer, and the variable holds the
    // level of all other bots. Otherwise returns null.
    static const char* LevelOfOtherBots() { return std::getenv("NEWCOMER"); }

    // Makes the user an observer, who has no team mates, because the game raises the level of the user's team
    // mates. If there is a newcomer, the user stays in that bot's team, so that its team mates are raised as
    // in a real match.
    static void ChooseUserTeam() {
        const bool hasNewcomer = LevelOfOtherBots() != nullptr;
        if (!hasNewcomer) GameRoom::me()->TI = Game3rdPlayer::OBSERVER_TEAM;  // the user's team
    }

    // Prepares the parts of the client without which a match can't start.
    void PrepareClient(const fs::path& packedContent) {
        SetLayerNames(world_.layers);
        LoadTables(packedContent);
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);  // the loader of assets
        QivSignalR::Manager::Init();                                // the connections, which stay closed
    }

    // Loads the tables that the client downloads when it starts, such as those of the weapons and the bots.
    static void LoadTables(const fs::path& packedContent) {
        for (const auto& file : BundlePatcher::StartupFiles())
            if (const auto text = ReadFile(packedContent / "files" / file.FileName))
                file.DecryptAndApply(*text);
        WeaponButeManager::Initialize();  // the weapons
        AddNewcomerLevel();               // to the table from which the next line reads the levels
        BotLevelTableMgr::LoadDataFromJson();
    }

    // A beginner needs longer than an easy bot to notice enemies, and doesn't see them at the side of the
    // screen, but hits more often.
    static void AddNewcomerLevel() {
        std::string rows =
            R"([{"Level":9,"WalkSpeed":3,"RunSpeed":8.5,"AttackRange":60,"ReactionRate":"0.7,1.3","AttackSpeed":"0.3,0.7","ShootCount":"2,5","Accuracy":55,"ViewAngle":40})";
        for (const auto& row : QivData::GameData::getBotLevelInfoTable()->Infos.Info)
            rows += "," + ToJson(row);
        QivData::GameData::SetBotLevelInfo(rows + "]");
    }

    void LoadMap(const fs::path& packedContent, const std::string& map) {
        bundle_ = Bundle::Open(map, ReadFile(packedContent / "files" / map).value_or(""));
        const auto scene = bundle_ ? bundle_->Find<Scene>(map) : nullptr;
        if (!scene) throw std::runtime_error("no map is called " + map);
        for (const auto& object : scene->root->Children()) Copy(object);
    }

    int RedScore() const { return mode_->RedTeamScore; }
    int BlueScore() const { return mode_->BlueTeamScore; }
    bool HasTeamWon() const {
        constexpr int kScoreLimit = 40;
        return std::max(RedScore(), BlueScore()) >= kScoreLimit;
    }

    void AddBots() {
        for (int botIndex = 0; botIndex < kBotCount; ++botIndex) AddBot(botIndex);
        for (const auto& bot : bots_)
            for (const auto& other : bots_)
                if (bot->team != other->team) bot->AddEnemyPlayer(other);
    }

    // Adds a bot with a weapon. The bots join the two teams in turn, and both teams get the same weapons.
    void AddBot(int botIndex) {
        constexpr int kRifleItemId = 1110000005, kSmgItemId = 1110000011, kSniperRifleItemId = 1110000009;
        constexpr int kTeamWeapons[kBotCount / 2] = {kRifleItemId, kSmgItemId, kRifleItemId,
                                                     kSniperRifleItemId, kSmgItemId};
        constexpr int kFullHealth = 100;
        constexpr glm::quat kNoRotation{1, 0, 0, 0};
        const int playerIndex = botIndex + 1;  // player 0 is the user
        const int team = playerIndex % 2, indexInTeam = botIndex / 2;
        const Ref<Bot> bot = CreateBot(playerIndex, team);
        bot->ChangeWeapon(kTeamWeapons[indexInTeam]);
        bot->replicationData._hp = kFullHealth;
        const glm::vec3 spawnPoint = server_->GetSpawnPos(team);
        bot->OnRespawn(spawnPoint, kNoRotation);
        bots_.push_back(bot);
    }

    // Creates a bot with its model, but without a weapon.
    Ref<Bot> CreateBot(int index, int team) {
        constexpr int kDefaultCharacter = 0;
        const std::string userKey = "bot" + std::to_string(index);
        const Ref<Bot> bot = AddBotToMode(userKey, index);
        bot->Init(userKey, index, team, kDefaultCharacter, /*nickname=*/userKey, /*weapons=*/nullptr);
        bot->CreateGvViewer();  // the object that loads and holds the bot's third-person model
        CreateModelAndController(*bot, index);
        // Doors open for objects with a collider, and the controller's object is the one that walks.
        bot->AIController->Owner().Add<SphereCollider>();
        return bot;
    }

    // Adds a player to the match. In a training match, all players except the user are bots.
    Ref<Bot> AddBotToMode(const std::string& userKey, int index) {
        mode_->Create3rdPlayer(userKey, index);
        return Ref(dynamic_cast<Bot*>(mode_->Get3rdPlayer(index).Get()));
    }

    // Creates the bot's model, and the controller that moves the bot. The controller's level, which says how
    // well the bot fights, has to be set before.
    static void CreateModelAndController(Bot& bot, int index) {
        SetNextBotLevel(index);
        bot.CreateModel(/*checkCreatingList=*/false);  // the match doesn't wait for the model
    }

    // If there is a newcomer, sets the level of the bot whose model is created next. Otherwise the game
    // chooses the levels.
    static void SetNextBotLevel(int index) {
        const char* const levelOfOthers = LevelOfOtherBots();
        if (!levelOfOthers) return;
        const int level = index == kNewcomer ? kNewcomerLevel : std::atoi(levelOfOthers);
        Define::QivClient()->botlevel = static_cast<eAIBotLevel>(level);
    }

    // Stores when a bot's life begins, and adds its death to the result in the frame in which it dies.
    void RecordSpawnsAndDeaths(const Bot& bot, double now) {
        BotRecord& record = records_[bot.playerIndex];
        if (bot.IsDead && !record.wasDead) AddDeath(bot, now);
        if (bot.IsDead) record.lifeStart = now;  // set until the bot returns, when its new life begins
        record.wasDead = bot.IsDead;
    }

    // Adds a bot's death to the result, and whether a team mate has died nearby shortly before.
    void AddDeath(const Bot& bot, double now) {
        constexpr double kRecentTime = 12;  // seconds
        constexpr float kNearby = 8;
        std::vector<Death>& teamDeaths = deaths_[bot.team];
        const bool isRepeated = std::ranges::any_of(teamDeaths, [&](const Death& death) {
            return now - death.time < kRecentTime && glm::distance(death.position, bot.GetPos()) < kNearby;
        });
        if (isRepeated) ++result_.repeatedDeaths;
        teamDeaths.push_back({bot.GetPos(), now});
        result_.deaths.push_back(bot.GetPos());
        result_.lifetimes.push_back(now - records_[bot.playerIndex].lifeStart);
    }

    // Adds the position of a bot to the result if the bot has tried to walk for three seconds without getting
    // anywhere. Adds the position again in each second in which the bot is still stuck.
    void RecordIfStuck(const Bot& bot, double now) {
        constexpr float kMinMovement = 1.5f;
        constexpr double kSecondsUntilStuck = 3, kRepeatSeconds = 1;
        BotRecord& record = records_[bot.playerIndex];
        const bool triesToWalk = bot.AIController && bot.AIController->IsMoving();
        const bool hasMoved = glm::distance(record.lastProgressPosition, bot.GetPos()) > kMinMovement;
        if (!triesToWalk || hasMoved) {
            record.lastProgressPosition = bot.GetPos();
            record.stuckTimerStart = now;
            return;
        }
        if (now - record.stuckTimerStart <= kSecondsUntilStuck) return;
        result_.stuckPositions.push_back(record.lastProgressPosition);
        // The position is added again after kRepeatSeconds.
        record.stuckTimerStart = now - (kSecondsUntilStuck - kRepeatSeconds);
    }

    // Drops the log, because it would list all models and sounds that are missing here.
    World world_{[](const std::string&) {}};
    std::shared_ptr<Bundle> bundle_;
    GameMode* mode_ = nullptr;
    Ref<AIBotLocalServer> server_;
    std::vector<Ref<Bot>> bots_;
    std::map<int, BotRecord> records_;  // by player index
    std::vector<Death> deaths_[2];      // for each team
    Result result_;
};

template <class T>
void Append(std::vector<T>& all, const std::vector<T>& added) {
    all.insert(all.end(), added.begin(), added.end());
}

// The results of several matches on one map, added up.
struct Statistics {
    int redWins = 0, blueWins = 0, draws = 0, repeatedDeaths = 0;
    double seconds = 0;
    std::vector<double> lifetimes;
    std::vector<glm::vec3> deaths;
    std::vector<glm::vec3> stuckPositions;  // where bots were stuck, once for each second

    void Add(const Result& result) {
        if (result.redScore == result.blueScore)
            ++draws;
        else
            ++(result.redScore > result.blueScore ? redWins : blueWins);
        repeatedDeaths += result.repeatedDeaths;
        seconds += result.seconds;
        Append(lifetimes, result.lifetimes);
        Append(deaths, result.deaths);
        Append(stuckPositions, result.stuckPositions);
    }

    // Returns the lifetime that `percent` of all lives don't exceed.
    double LifetimePercentile(std::size_t percent) const {
        std::vector<double> sorted = lifetimes;
        std::ranges::sort(sorted);
        return sorted.empty() ? 0 : sorted[(sorted.size() - 1) * percent / 100];
    }

    void Print(const std::string& map) const {
        const double deathCount = static_cast<double>(deaths.size());
        std::printf(
            "%s: red won %d, blue %d, draws %d; half of all lives last %.0f s or less, one in ten %.0f s; "
            "%.1f deaths a minute, %.0f %% where a team mate had just died; bots were stuck for %zu s\n",
            map.c_str(), redWins, blueWins, draws, LifetimePercentile(50), LifetimePercentile(10),
            60 * deathCount / std::max(seconds, 1.0), 100.0 * repeatedDeaths / std::max(deathCount, 1.0),
            stuckPositions.size());  // a position for each second
    }
};

// Saves a picture of the map from above, with a mark wherever a bot died (red) or got stuck (blue).
void DrawDeathsAndStuckBots(const fs::path& packedContent, const std::string& map,
                            const Statistics& statistics, const fs::path& file) {
    constexpr float kDeathRadius = 1.2f, kStuckRadius = 0.8f, kOpacity = 0.4f;
    maps::MapPicture picture(packedContent, map);
    for (const glm::vec3& position : statistics.deaths)
        picture.Mark(position, {230, 20, 20}, kDeathRadius, kOpacity);
    for (const glm::vec3& position : statistics.stuckPositions)
        picture.Mark(position, {30, 60, 230}, kStuckRadius, kOpacity);
    picture.Save(file);
}

// Plays matches on one map, prints the results, and draws where bots died or got stuck.
void PlayMatches(const fs::path& packedContent, const std::string& map, int matchCount,
                 const fs::path& pictureFolder) {
    Statistics statistics;
    for (int seed = 1; seed <= matchCount; ++seed) {
        const Result result = Match(packedContent, map, static_cast<std::uint32_t>(seed)).Play();
        GlobalObjects::ResetAll();  // the game's global objects still refer to this match
        std::printf("%s %d: %d to %d in %.0f s\n", map.c_str(), seed, result.redScore, result.blueScore,
                    result.seconds);
        std::fflush(stdout);
        statistics.Add(result);
    }
    statistics.Print(map);
    DrawDeathsAndStuckBots(packedContent, map, statistics, pictureFolder / (map + "_deaths.png"));
}

}  // namespace

// Lets bots play MATCHES matches on each map, prints the results, and saves pictures of where they died.
int main(int argc, char** argv) {
    if (argc < 5) {
        std::fprintf(stderr, "bot_matches CONTENT PICTURES MATCHES MAP...\n");
        return 2;
    }
    try {
        const fs::path packedContent = PackContentForTools(argv[1]);
        const fs::path pictureFolder = argv[2];
        const int matchesPerMap = std::atoi(argv[3]);
        constexpr int kFirstMapArgument = 4;
        for (int i = kFirstMapArgument; i < argc; ++i)
            PlayMatches(packedContent, /*map=*/argv[i], matchesPerMap, pictureFolder);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
