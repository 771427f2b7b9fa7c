// Lets bots play against each other, as fast as it goes: bot_matches CONTENT PICTURES MATCHES MAP...
//
// With NEWCOMER=LEVEL one of the red ones plays like somebody who is new to this, among bots of that level.
// Says who wins and how long they live; the pictures show from above where they die (red) and where they get
// stuck (blue).
#include <algorithm>
#include <cstdio>
#include <map>

#include "app/map_picture.h"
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
#include "engine/core/process_state.h"
#include "engine/core/random.h"
#include "engine/physics/collider.h"
#include "engine/scene/world.h"
#include "tools/pack.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

struct Result {
    int score[2] = {};
    std::vector<glm::vec3> deaths;
    int follows = 0;               // of them where a mate had just died
    std::vector<double> lives;     // in seconds
    std::vector<glm::vec3> stuck;  // where somebody wanted to walk and didn't, one a second
    double seconds = 0;
};

class Match {
public:
    Match(const fs::path& packed, const std::string& map, std::uint32_t seed) {
        Random::Instance().Seed(seed);
        SetLayerNames(world_.layers);
        for (const auto& file : BundlePatcher::AllFiles())
            if (const auto text = ReadFile(packed / "files" / file.FileName)) file.DecryptAndApply(*text);
        WeaponButeManager::Initialize();
        AddNewcomer();
        BotLevelTableMgr::LoadDataFromJson();
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        QivSignalR::Manager::Init();
        bundle_ = Bundle::Open(map, ReadFile(packed / "files" / map).value_or(""));
        const auto scene = bundle_ ? bundle_->Find<Scene>(map) : nullptr;
        if (!scene) throw std::runtime_error("no map is called " + map);
        for (const auto& object : scene->root->Children()) Copy(object);

        const auto client = Create("GameMain")->Add<QivClient>();
        client->QivSceneManager().qivWorld = world_.Find<QivWorld>();
        ServiceManager::Instance().platformConfig.AIPlayerCount = "5";
        GameRoom::CreateTrainingRoom();
        if (!std::getenv("NEWCOMER")) GameRoom::me()->TI = Game3rdPlayer::OBSERVER_TEAM;  // he has no mates
        mode_ = GameModeAdapter::Instance().CreateMode(ModeIndex_BotMode_TD);
        mode_->RegisterPacketMessages();
        mode_->AddGamePlayerComponent(*Create("nobody"));
        server_ = client->Owner().Get<AIBotLocalServer>();
        server_->Initialize(*mode_);
        for (int index = 1; index <= kPlayers; ++index) Add(index);  // 0 would be the person
        for (const auto& one : bots_)
            for (const auto& other : bots_)
                if (one->team != other->team) one->AddEnemyPlayer(other);
    }

    Result Play() {
        constexpr double kFrame = 0.04, kLongest = 300;
        constexpr int kGoal = 40;
        Result result;
        std::map<int, double> since;  // when he last was dead
        std::map<int, std::pair<glm::vec3, double>> stood;
        std::vector<std::pair<glm::vec3, double>> fallen[2];  // of each team, and when
        for (double now = kFrame; now < kLongest && std::max(Red(), Blue()) < kGoal; now += kFrame) {
            world_.Frame(now);
            for (const auto& bot : bots_) {
                bot->Update(kFrame);
                if (bot->IsDead && since[bot->playerIndex] < now - 1.5 * kFrame) {
                    constexpr double kJust = 12, kThere = 8;
                    auto& mates = fallen[bot->team];
                    result.follows += std::ranges::any_of(mates, [&](const auto& mate) {
                        return now - mate.second < kJust && glm::distance(mate.first, bot->GetPos()) < kThere;
                    });
                    mates.emplace_back(bot->GetPos(), now);
                    result.deaths.push_back(bot->GetPos());
                    result.lives.push_back(now - std::max(since[bot->playerIndex], 0.0));
                }
                if (bot->IsDead) since[bot->playerIndex] = now;
                auto& [place, when] = stood[bot->playerIndex];
                const bool walks = bot->AIController && bot->AIController->IsMoving();
                if (!walks || glm::distance(place, bot->GetPos()) > 1.5f) place = bot->GetPos(), when = now;
                if (now - when > 3) result.stuck.push_back(place), when = now - 2;
            }
            result.seconds = now;
        }
        result.score[0] = Red();
        result.score[1] = Blue();
        return result;
    }

private:
    static constexpr int kPlayers = 10;

    // He takes longer to see somebody, and sees less beside him; then he hits more often than an easy bot.
    static constexpr int kNewcomer = 9;
    static void AddNewcomer() {
        std::string rows =
            R"([{"Level":9,"WalkSpeed":3,"RunSpeed":8.5,"AttackRange":60,"ReactionRate":"0.7,1.3","AttackSpeed":"0.3,0.7","ShootCount":"2,5","Accuracy":55,"ViewAngle":40})";
        for (const auto& row : QivData::GameData::getBotLevelInfoTable()->Infos.Info)
            rows += "," + ToJson(row);
        QivData::GameData::SetBotLevelInfo(rows + "]");
    }

    int Red() const { return mode_->RedTeamScore; }
    int Blue() const { return mode_->BlueTeamScore; }

    void Add(int index) {
        constexpr int kRifles[] = {1110000005, 1110000011, 1110000005, 1110000009, 1110000011};
        const std::string key = "bot" + std::to_string(index);
        const int team = index % 2;
        mode_->Create3rdPlayer(key, index);
        const auto bot = Ref(dynamic_cast<AIBotGame3rdPlayer*>(mode_->Get3rdPlayer(index).Get()));
        bot->Init(key, index, team, 0, key, nullptr);
        bot->CreateGvViewer();
        const char* const newcomer = std::getenv("NEWCOMER");
        if (newcomer)
            Define::QivClient()->botlevel =
                static_cast<eAIBotLevel>(index == 2 ? kNewcomer : std::atoi(newcomer));
        bot->CreateModel(false);
        bot->AIController->Owner().Add<SphereCollider>();  // doors open for it
        bot->ChangeWeapon(kRifles[(index - 1) / 2]);
        bot->replicationData._hp = 100;
        bot->OnRespawn(server_->GetSpawnPos(team), {1, 0, 0, 0});
        bots_.push_back(bot);
    }

    World world_{[](const std::string&) {}};  // what they look like isn't there
    std::shared_ptr<Bundle> bundle_;
    GameMode* mode_ = nullptr;
    Ref<AIBotLocalServer> server_;
    std::vector<Ref<AIBotGame3rdPlayer>> bots_;
};

void Play(const fs::path& packed, const std::string& map, int matches, const fs::path& pictures) {
    int won[3] = {}, follows = 0;
    double seconds = 0;
    std::vector<double> lives;
    std::vector<glm::vec3> deaths, stuck;
    for (int i = 0; i < matches; ++i) {
        const Result result = Match(packed, map, static_cast<std::uint32_t>(i + 1)).Play();
        ProcessState::ResetAll();
        follows += result.follows;
        ++won[result.score[0] == result.score[1] ? 2 : result.score[0] > result.score[1] ? 0 : 1];
        std::printf("%s %d: %d to %d in %.0f s\n", map.c_str(), i + 1, result.score[0], result.score[1],
                    result.seconds);
        std::fflush(stdout);
        lives.insert(lives.end(), result.lives.begin(), result.lives.end());
        deaths.insert(deaths.end(), result.deaths.begin(), result.deaths.end());
        stuck.insert(stuck.end(), result.stuck.begin(), result.stuck.end());
        seconds += result.seconds;
    }
    std::ranges::sort(lives);
    const auto after = [&](std::size_t tenths) {
        return lives.empty() ? 0 : lives[(lives.size() - 1) * tenths / 10];
    };
    std::printf(
        "%s: red won %d, blue %d, nobody %d; a life lasts %.0f s, one in ten less than %.0f s; "
        "%.1f deaths a minute, %.0f %% where a mate had just died; %zu s stood in the way of something\n",
        map.c_str(), won[0], won[1], won[2], after(5), after(1),
        60 * static_cast<double>(deaths.size()) / std::max(seconds, 1.0),
        100.0 * follows / static_cast<double>(std::max<std::size_t>(deaths.size(), 1)), stuck.size());
    maps::MapPicture picture(packed, map);
    for (const auto& place : deaths) picture.Mark(place, {230, 20, 20}, 1.2f, 0.4f);
    for (const auto& place : stuck) picture.Mark(place, {30, 60, 230}, 0.8f, 0.4f);
    picture.Save(pictures / (map + "_deaths.png"));
}

}  // namespace

int main(int count, char** words) {
    if (count < 5) return std::fprintf(stderr, "bot_matches CONTENT PICTURES MATCHES MAP...\n"), 2;
    try {
        const auto packed = fs::read_symlink("/proc/self/exe").parent_path() / "packed";
        const auto report = tools::Pack(words[1], packed);
        for (const auto* lines : {&report.missing, &report.errors})
            for (const auto& line : *lines) std::fprintf(stderr, "%s\n", line.c_str());
        if (!report.errors.empty()) return 1;
        for (int i = 4; i < count; ++i) Play(packed, words[i], std::atoi(words[3]), words[2]);
    } catch (const std::exception& error) {
        return std::fprintf(stderr, "%s\n", error.what()), 1;
    }
}
