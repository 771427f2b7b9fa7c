// Lets players who know their trade fight a raid's monsters, as fast as it goes:
//
//     raid_matches CONTENT RAIDS [PLAYERS [DIFFICULTY]]
//
// The servers' rules run in this process, on a clock of their own. One client thinks for the monsters; the
// players run, aim and reload as people do, and get up for the coins that everybody begins with. Says for
// each number of players and each difficulty how many raids they win.
#include <algorithm>
#include <cstdio>
#include <map>
#include <set>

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
#include "engine/core/process_state.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/navigation/navigation.h"
#include "engine/net/hub_transport.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"
#include "host/hubs.h"
#include "host/match/match.h"
#include "tools/pack.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
namespace fs = std::filesystem;

namespace {

constexpr int kMap = 75, kMostPlayers = 4, kFullHealth = 100;
constexpr int kThinks = 9;  // the index of a client that plays nobody, and thinks for the monsters

// ---- the servers ----

struct Line : host::Connection {
    explicit Line(const std::string& hub) { hubs = {hub}; }
    void Push(std::string_view, std::string_view method, std::string_view text, Delivery) override {
        pushes.emplace_back(method, text);
    }
    void Close(const std::string&) override {}

    std::vector<std::pair<std::string, std::string>> pushes;
};

struct Servers {
    explicit Servers(const fs::path& packed)
        : folder(fs::temp_directory_path() / ("raids" + std::to_string(getpid()))) {
        fs::remove_all(folder);
        fs::create_directories(folder);
        hubs = std::make_unique<host::Hubs>(packed, folder, "", timers, [](const std::string& line) {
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

std::string Field(const std::string& json, const std::string& key) {
    const std::size_t found = json.find("\"" + key + "\":\"");
    if (found == json.npos) return "";
    const std::size_t begin = found + key.size() + 4;
    return json.substr(begin, json.find('"', begin) - begin);
}

struct Player {
    Player(Servers& servers, const std::string& name) : servers(servers) {
        const std::string device = "\"UDID\":\"" + name + "\"";
        Ask(auth, "ANS_CREATE_GUEST", device);
        const std::string in = Ask(auth, "ANS_GUEST_LOGIN", device);
        key = Field(in, "UKey");
        const std::string hash = Field(Ask(auth, "ANS_XJ_AUTH_ENTER", "\"x\":0"), "HashKey");
        Ask(auth, "ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\"");
        Ask(lobby, "ANS_XJ_LOBBY_ENTER",
            "\"XjToken\":\"" + Field(in, "Token") + "\",\"HashKey\":\"" + hash + "\"");
        game.query = {{"ukey", key}, {"nick", name}};
        servers.hubs->OnConnected(game);
    }
    ~Player() {
        for (Line* line : {&game, &lobby, &auth}) servers.hubs->OnDisconnected(*line);
    }
    std::string Ask(Line& line, const std::string& method, const std::string& fields) {
        const std::string text = "{\"UKey\":\"" + key + "\"," + fields + "}";
        return servers.hubs->Call(line, line.hubs[0], "FUNC_" + method, text).value_or("");
    }
    std::string Game(const std::string& method, const std::string& fields = "\"x\":0") {
        return Ask(game, method, fields);
    }

    Servers& servers;
    std::string key;
    Line auth{"authhub"}, lobby{"lobbyhub"}, game{"gamehub"};

    // ---- how he plays ----
    glm::vec3 place{};
    int health = 0, target = 0;
    double sees = 0;   // since then the target
    double fires = 0;  // not before then
    int item = 0, magazine = 0, left = 0;
    double stepped = 0;
    int deaths = 0;
};

// The client's own connection: what it says comes from the first player.
struct Link : HubTransport {
    static inline Player* speaker = nullptr;

    void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) override {
        if (!speaker || message.arguments.empty()) return;
        const auto answer =
            speaker->servers.hubs->Call(speaker->game, ToLower(hub), message.method, message.arguments[0]);
        if (answer) events.push_back({.type = EventType::Result, .callId = callId, .text = *answer});
    }
    std::vector<Event> TakeEvents() override { return std::exchange(events, {}); }

    std::vector<Event> events{{.type = EventType::Negotiated}, {.type = EventType::Connected}};
};

// ---- a raid ----

struct Result {
    bool isWon = false;
    int stage = 0, deaths = 0;
    double seconds = 0;
};

class Raid {
public:
    Raid(const fs::path& packed, std::uint32_t seed, int players, int difficulty)
        : servers_(packed), facts_(ReadFile(packed / "host.json").value_or("")), random_(seed) {
        Random::Instance().Seed(seed);
        OpenClient(packed);
        for (int i = 0; i < players; ++i)
            players_.push_back(std::make_unique<Player>(servers_, "Raider" + std::to_string(i)));
        Link::speaker = players_.front().get();
        MyInfo::Instance().UKey = players_.front()->key;
        BeginRaid(difficulty);
    }
    ~Raid() { Link::speaker = nullptr; }

    Result Play() {
        constexpr double kFrame = 0.04, kLongest = 3000;
        Result result;
        for (double now = kFrame; now < kLongest && !isOver_; now += kFrame) {
            now_ = now;
            world_.Frame(now);
            servers_.timers.Advance(now);
            Listen();
            PVE::Manager::Instance().Update(kFrame);
            if (pausedUntil_ > 0 && now >= pausedUntil_) EndCutScene();
            if (isRunning_ && pausedUntil_ == 0)
                for (int i = 0; i < std::ssize(players_); ++i) Act(i, kFrame);
            if (std::fmod(now, 3) < kFrame) players_.front()->Game("UPDATE_GAME_FRAME", "\"frame\":0");
            result.seconds = now;
        }
        result.isWon = isWon_;
        result.stage = stage_;
        for (const auto& player : players_) result.deaths += player->deaths;
        return result;
    }

private:
    static PVE::Manager& Monsters() { return PVE::Manager::Instance(); }

    void OpenClient(const fs::path& packed) {
        SetLayerNames(world_.layers);
        for (const auto& file : BundlePatcher::AllFiles())
            if (const auto text = ReadFile(packed / "files" / file.FileName)) file.DecryptAndApply(*text);
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        HubTransport::factory = [](const auto&, const auto&, const auto&) {
            return std::make_unique<Link>();
        };
        QivSignalR::Manager::Init();
        const auto* maps = QivData::GameData::getMapInfoTable();
        const std::string map = maps->GetItem(kMap)->MapData;
        clips_ = Bundle::Open("anim", ReadFile(packed / "files/anim").value_or(""));  // gates open by them
        bundle_ = Bundle::Open(map, ReadFile(packed / "files" / map).value_or(""));
        const auto scene = bundle_ ? bundle_->Find<Scene>(map) : nullptr;
        if (!scene) throw std::runtime_error("no map is called " + map);
        for (const auto& object : scene->root->Children()) Copy(object);
        Create("GameMain")->Add<QivClient>();
        OpenModels(packed);

        using namespace QivSignalR;
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        QivSignalR::GameHub::Connecting({}, {});
        GameRoom::currentRoomInfo().MI = kMap;
        mode_ = GameModeAdapter::Instance().CreateMode(ModeIndex_AIRaid);
        mode_->AddGamePlayerComponent(*Create("nobody"));
        mode_->GetGamePlayer()->EnterMyInfo(kThinks, 0, "nobody");
    }

    // The monsters', whose clips say when they strike.
    void OpenModels(const fs::path& packed) {
        Define::QivGVModelFactory().Init();
        const auto* assets = QivData::GameData::getResourcesTable();
        std::set<std::string> names;
        for (const auto& row : QivData::GameData::getZombieInfoTable()->Infos.Info)
            if (const auto* asset = assets->GetData(row.BundleName)) names.insert(asset->QivABData);
        for (const std::string& name : names)
            AssetBundles::AssetBundleManager::AddLoadedAssetBundle(
                name, 1, Bundle::Open(name, ReadFile(packed / "files" / name).value_or("")));
    }

    void BeginRaid(int difficulty) {
        Player& first = *players_.front();
        first.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (const auto& player : players_)
            if (player.get() != &first) player->Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        first.Game("ANS_CHANGE_WAITING_ROOM_INFO",
                   R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1,"D":)" +
                       std::to_string(difficulty) + "}");
        first.Game("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (const auto& player : players_) player->Game("UPDATE_GAME_START", "\"RN\":1");
        for (const auto& player : players_) player->Game("UPDATE_LOADING_END", "\"UT\":0");
    }

    // ---- what the servers say ----

    void Listen() {
        for (int i = 0; i < std::ssize(players_); ++i)
            for (const auto& [method, text] : std::exchange(players_[i]->game.pushes, {})) {
                HearOfHimself(i, method.substr(5), text);
                if (i == 0) HearOfRaid(method.substr(5), text);
            }
    }

    void HearOfHimself(int index, const std::string& push, const std::string& text) {
        Player& me = *players_[index];
        const auto figure = mode_->Get3rdPlayer(index);
        if (push == "SYNC_DAMAGE") {
            if (const auto hurt = FromJson<SYNC_DAMAGE>(text); hurt.victimCharIndex == index)
                me.health = hurt.health;
        } else if (push == "SYNC_USER_REPLICATION_INFO") {
            const auto count = FromJson<SYNC_USER_REPLICATION_INFO>(text);
            if (count.charIndex == index && count.type == Health) me.health = count.value;
        } else if (push == "SYNC_DIE") {
            if (FromJson<SYNC_DIE>(text).charIndex != index) return;
            me.health = 0;
            ++me.deaths;
            if (figure) figure->IsDead = true;
            revives_[index] = now_ + 3;
        } else if (push == "SYNC_RESPAWN") {
            const auto back = FromJson<SYNC_RESPAWN>(text);
            if (back.charIndex == index) Appear(index, back.vPos, back.superModeTime);
        } else if (push == "SYNC_STAGE_GET_ITEM") {
            const auto taken = FromJson<SYNC_STAGE_GET_ITEM>(text);
            things_.erase(taken.UID);
            if (taken.CI != index) return;
            if (taken.FT == 1) me.health = taken.TV;
            if (taken.FT == 13) Arm(index);
        }
    }

    void HearOfRaid(const std::string& push, const std::string& text) {
        if (push == "SYNC_STAGE_LIST_INFO") {
            list_ = FromJson<SYNC_STAGE_LIST_INFO>(text);
        } else if (push == "SYNC_STAGE_START_READY") {
            std::vector<Ref<Game3rdPlayer>> figures;
            for (int i = 0; i < std::ssize(players_); ++i) {
                const auto figure =
                    figures.emplace_back(mode_->Create3rdPlayer("key" + std::to_string(i), i));
                figure->ukey = "key" + std::to_string(i);
                figure->playerIndex = i;
            }
            PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = kThinks;
            Monsters().Init();
            Monsters().Setup(FromJson<SYNC_STAGE_START_READY>(text).StartStageID, list_.SI, figures);
            EnterStage(true);
        } else if (push == "SYNC_STAGE_START") {
            isRunning_ = true;
            Monsters()._gameFrame = 0;
            Monsters().SetPause(false);
        } else if (push == "SYNC_STAGE_END") {
            constexpr double kCutScene = 4;
            const int next = FromJson<SYNC_STAGE_END>(text).NextStageID;
            if (next == 0) return;
            Monsters().SetPause(true);
            Monsters().StageChange(next);
            QivWorld::instance()->PlayMapAnimation(
                DataUtil::StringToList(Monsters().playingStageData()->_stageStartAnimation));
            EnterStage(false);
            pausedUntil_ = now_ + kCutScene;
        } else if (push == "SYNC_MONSTER_VELOCITY_ROTATION") {
            const auto move = FromJson<SYNC_MONSTER_VELOCITY_ROTATION>(text);
            Monsters().AddSyncInfo(std::make_shared<PVE::SyncMove>(move.UID, Monsters()._gameFrame + 0.3f,
                                                                   move.vFromPos, move.vToPos));
        } else if (push == "SYNC_MONSTER_DAMAGE") {
            const auto hit = FromJson<SYNC_MONSTER_DAMAGE>(text);
            const auto monster = Monsters().GetLiveNpc(hit.UID);
            auto* zombie = dynamic_cast<PVE::NormalZombieSyncObject*>(monster.Get());
            if (!zombie) return;
            zombie->Hit(hit.AI, hit.MD, {});
            zombie->_hp = hit.MH;
        } else if (push == "SYNC_MONSTER_DIE") {
            const auto die = FromJson<SYNC_MONSTER_DIE>(text);
            const auto monster = Monsters().GetLiveNpc(die.UID);
            auto* zombie = dynamic_cast<PVE::NormalZombieSyncObject*>(monster.Get());
            if (!zombie) return;
            if (die.DropItemUID)
                things_[die.DropItemUID] = {zombie->GetPos(), now_ + 15, Heals(die.DropItemUID)};
            zombie->UpdateDead();
        } else if (push == "SYNC_ITEM_RESPAWN") {
            AddBox(FromJson<SYNC_ITEM_RESPAWN>(text).UID);
        } else if (push == "SYNC_GAME_END") {
            isOver_ = true;
            isWon_ = FromJson<SYNC_GAME_END>(text).winTeam == 0;
        }
    }

    // ---- places and things ----

    struct Thing {
        glm::vec3 place;
        double until;
        bool heals;
    };

    bool Heals(int uid) const {
        constexpr int kMedicine = 1210000001;
        for (const auto& stage : list_.SI)
            for (const auto& box : stage.bil)
                if (box.UID == uid) return box.ID == kMedicine;
        return false;
    }

    void AddBox(int uid) {
        constexpr int kGoods = 1210000000;
        const auto* info = Monsters().playingStageInfo();
        for (const auto& box : info->bil)
            for (const auto& point : Monsters().playingStageData()->_spawnPointDataList)
                if (box.UID == uid && point._index == box.SP && box.ID > kGoods)
                    things_[uid] = {{point._pos.x, point._pos.y, point._pos.z}, 1e9, Heals(uid)};
    }

    void EnterStage(bool isFirst) {
        constexpr int kBoss = 1;
        ++stage_;
        things_.clear();
        for (const int uid : Monsters().playingStageInfo()->sbil) AddBox(uid);
        for (int i = 0; i < std::ssize(players_); ++i) {
            glm::vec3 place;
            const bool leaps = isFirst || Monsters().playingStageData()->_stageType == kBoss;
            if (leaps && Monsters().GetSpawnPoint(MapTool::eSpawnType::player, i, place) &&
                (isFirst || players_[i]->health > 0))
                Appear(i, place, 3);
        }
    }

    void EndCutScene() {
        constexpr int kBoss = 1;
        pausedUntil_ = 0;
        if (Monsters().playingStageData()->_stageType == kBoss)
            QivWorld::instance()->PlayMapAnimation({"close2"});
        Monsters().SetPause(false);
    }

    void Appear(int index, const glm::vec3& place, double safe) {
        Player& me = *players_[index];
        if (me.health == 0) Arm(index);
        me.health = std::max(me.health, kFullHealth);
        me.place = place;
        mode_->Get3rdPlayer(index)->OnRespawn(place, {1, 0, 0, 0});
        if (auto* const seen = Monsters().GetPlayer(index)) seen->_unseenUntil = world_.clock.gameTime + safe;
        Monsters().ClearSpawnArea(place);
    }

    // With the first gun of his bag.
    void Arm(int index) {
        Player& me = *players_[index];
        for (const auto& user : list_.ul)
            if (user.CI == index && !user.equipWeaponInfos.empty()) {
                const auto& gun = user.equipWeaponInfos.front();
                me.item = gun.WID;
                me.magazine = gun.MG;
                me.left = gun.CMA;
            }
    }
    const QivData::WeaponInfo::Info& Row(int item) const {
        return *facts_.weapons.GetItem(facts_.items.GetItem(item)->LinkID);
    }

    // ---- what a good player does ----

    void Act(int index, double delta) {
        Player& me = *players_[index];
        if (me.health <= 0) {
            const auto gets = revives_.find(index);
            if (gets == revives_.end() || now_ < gets->second) return;
            revives_.erase(gets);
            me.Game("ANS_PLAYER_REVIVAL", "\"UT\":1");
            return;
        }
        const auto nearest = Nearest(me.place);
        const auto seen = Seen(me.place);
        Step(index, nearest, seen, delta);
        Shoot(me, seen);
    }

    PVE::Manager::Npc Nearest(const glm::vec3& from) const {
        PVE::Manager::Npc best;
        for (const auto& monster : Monsters().GetLiveNpcList())
            if (!monster->_isDead &&
                (!best || glm::distance(monster->GetPos(), from) < glm::distance(best->GetPos(), from)))
                best = monster;
        return best;
    }

    PVE::Manager::Npc Seen(const glm::vec3& from) const {
        constexpr glm::vec3 kEyes{0, 3.5f, 0}, kChest{0, 2.5f, 0};
        PVE::Manager::Npc best;
        float least = 55;  // farther away it isn't worth a bullet
        for (const auto& monster : Monsters().GetLiveNpcList()) {
            const float away = glm::distance(monster->GetPos(), from);
            const glm::vec3 way = monster->GetPos() + kChest - from - kEyes;
            if (monster->_isDead || away >= least ||
                CastRay(from + kEyes, way, glm::length(way), world_.layers.Mask({"WorldModel"})))
                continue;
            best = monster;
            least = away;
        }
        return best;
    }

    // Away from who comes too near; to what he needs; else to where he can shoot.
    void Step(int index, const PVE::Manager::Npc& nearest, const PVE::Manager::Npc& seen, double delta) {
        constexpr float kRuns = 7, kBackwards = 5.3f, kTooNear = 16, kFarEnough = 40, kReach = 3;
        Player& me = *players_[index];
        std::optional<glm::vec3> goal;
        float speed = kRuns;
        const bool isHurt = me.health < 60, isShort = me.magazine + me.left < 40;
        float least = isHurt || isShort ? 90 : 0;
        for (const auto& [uid, thing] : std::map(things_)) {
            const float away = glm::distance(thing.place, me.place);
            if (now_ > thing.until) things_.erase(uid);
            if (away < kReach && (thing.heals ? me.health < kFullHealth - 20 : me.left < 60))
                me.Game("UPDATE_STAGE_GET_ITEM", "\"UID\":" + std::to_string(uid));
            if (away >= least || (thing.heals ? !isHurt : !isShort)) continue;
            least = away;
            goal = thing.place;
        }
        const float danger = seen ? glm::distance(seen->GetPos(), me.place) : 1e9f;
        if (danger < kTooNear && !(goal && least < danger)) {
            goal = Retreat(me.place, seen->GetPos());
            speed = danger < kTooNear / 2 ? kRuns : kBackwards;
        } else if (!goal && nearest && (!seen || danger > kFarEnough)) {
            goal = nearest->GetPos();
        }
        if (!goal) return;
        float left = speed * static_cast<float>(delta);
        for (const glm::vec3& corner : FindPath(me.place, *goal).corners) {
            const float way = glm::distance(corner, me.place);
            if (way < 0.01f) continue;
            me.place += (corner - me.place) * std::min(left / way, 1.0f);
            left -= way;
            if (left <= 0) break;
        }
        mode_->Get3rdPlayer(index)->OnRespawn(me.place, {1, 0, 0, 0});
        if (now_ < me.stepped + 0.1) return;
        me.stepped = now_;
        me.Game("UPDATE_VELOCITY_ROTATION",
                "\"vPos\":" + ToJson(QivServerCommon::BaseProtocol::float3(me.place)));
    }

    // Where most room is from all monsters around.
    std::optional<glm::vec3> Retreat(const glm::vec3& from, const glm::vec3& danger) const {
        constexpr int kWays = 12;
        constexpr float kStep = 10;
        std::optional<glm::vec3> best;
        float most = glm::distance(from, danger);
        for (int i = 0; i < kWays; ++i) {
            const float angle = 6.2832f * static_cast<float>(i) / kWays;
            const auto there =
                NearestGround(from + kStep * glm::vec3(std::sin(angle), 0, std::cos(angle)), 2);
            if (!there) continue;
            const NavPath way = FindPath(from, *there);
            if (way.status != NavPath::Complete || way.Length() > 1.4f * kStep) continue;
            const auto nearest = Nearest(*there);
            const float room = nearest ? glm::distance(nearest->GetPos(), *there) : 0;
            if (room > most) best = there, most = room;
        }
        return best;
    }

    void Shoot(Player& me, const PVE::Manager::Npc& seen) {
        constexpr double kFinds = 0.5;  // seconds until he has the next one in his sights
        if (!seen || !me.item) return;
        if (std::exchange(me.target, seen->_uid) != seen->_uid) me.sees = now_;
        const auto& gun = Row(me.item);
        const float away = glm::distance(seen->GetPos(), me.place);
        if (now_ < me.fires || now_ - me.sees < kFinds) return;
        if (me.magazine <= 0) {
            const int more = std::min(me.left, gun.AmmoPerMagazine);
            me.magazine = more;
            me.left -= more;
            me.fires = now_ + 1.6 * host::ReloadTime(gun);
            return;
        }
        me.fires = now_ + 60.0 / std::max(gun.ShotsPerMinute, 60);
        --me.magazine;
        const float hits = std::clamp(1.05f - away / 110, 0.3f, 0.95f) * kSkill;
        const bool isHit = random_.NextFraction() < hits, isHead = random_.NextFraction() < 0.25f;
        me.Game("UPDATE_PLAYER_ATTACK_MONSTER",
                "\"weaponIndex\":" + std::to_string(me.item) +
                    ",\"shotCount\":1,\"bulletList\":[{\"hitCharIndex\":99,\"hitNodeType\":" +
                    (isHead ? "0" : "1") + "}],\"ml\":[" + std::to_string(isHit ? seen->_uid : 0) + "]");
    }

    static constexpr float kSkill = 0.6f;

    Servers servers_;
    const host::GameTables facts_;
    Random random_;
    World world_{[](const std::string&) {}};
    std::shared_ptr<Bundle> clips_, bundle_;
    GameMode* mode_ = nullptr;
    std::vector<std::unique_ptr<Player>> players_;
    SYNC_STAGE_LIST_INFO list_;
    std::map<int, Thing> things_;    // to be taken, by number
    std::map<int, double> revives_;  // then, by player
    double now_ = 0, pausedUntil_ = 0;
    int stage_ = 0;
    bool isRunning_ = false, isOver_ = false, isWon_ = false;
};

}  // namespace

int main(int count, char** words) {
    if (count < 3) return std::fprintf(stderr, "raid_matches CONTENT RAIDS [PLAYERS [DIFFICULTY]]\n"), 2;
    try {
        const auto packed = fs::read_symlink("/proc/self/exe").parent_path() / "packed";
        const auto report = tools::Pack(words[1], packed);
        for (const auto& mistake : report.errors) std::fprintf(stderr, "%s\n", mistake.c_str());
        if (!report.errors.empty()) return 1;
        const int raids = std::atoi(words[2]);
        for (int difficulty = 0; difficulty < 3; ++difficulty)
            for (int players = 1; players <= kMostPlayers; ++players) {
                if ((count > 3 && players != std::atoi(words[3])) ||
                    (count > 4 && difficulty != std::atoi(words[4])))
                    continue;
                int won = 0, deaths = 0;
                double seconds = 0;
                std::string lost;
                for (int i = 0; i < raids; ++i) {
                    const Result result =
                        Raid(packed, static_cast<std::uint32_t>(i + 1), players, difficulty).Play();
                    ProcessState::ResetAll();
                    won += result.isWon;
                    deaths += result.deaths;
                    seconds += result.seconds;
                    if (!result.isWon) lost += " " + std::to_string(result.stage);
                }
                std::printf(
                    "difficulty %d, %d players: won %d of %d, %.1f deaths each, %.0f s; lost in stage%s\n",
                    difficulty, players, won, raids, static_cast<double>(deaths) / raids / players,
                    seconds / raids, lost.empty() ? " none" : lost.c_str());
                std::fflush(stdout);
            }
    } catch (const std::exception& error) {
        return std::fprintf(stderr, "%s\n", error.what()), 1;
    }
}
