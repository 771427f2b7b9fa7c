// Whatever other players and servers send in a match, the client plays on.
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/pv_player_viewer.h"
#include "engine/core/random.h"
#include "tests/client/match_fixtures.h"

using namespace QivServerCommon::GameProtocol;

namespace {

struct HostilePushes : HudTest {
    struct Open : GameMode {
        static void LendArms(GameMode& mode) {
            mode.*& Open::_pvPlayerViewer = engine::Owned<PvPlayerViewer>(new PvPlayerViewer);
        }
    };
    engine::Random random{1};

    template <std::size_t kCount>
    const char* OneOf(const char* const (&all)[kCount]) {
        return all[random.NextInt(0, static_cast<int>(kCount))];
    }

    // Each number becomes one that nobody expects there, and each list gets something to hold.
    std::string Twisted(const std::string& json) {
        static constexpr const char* kNumbers[] = {"0", "1",  "2",  "3",   "5",   "6",    "7",
                                                   "8", "20", "-1", "127", "200", "32767"};
        static constexpr const char* kOdd[] = {"-32768", "0.5", "1e38", "-1e9", "2147483647"};  // not all fit
        static constexpr const char* kLists[] = {"[]", "[{}]", "[1]", "[0,-1,3,3]", "[{},{}]", R"(["Mira"])"};
        std::string twisted;
        for (std::size_t at = 0; at < json.size();) {
            const bool isNumber =
                at > 0 && json[at - 1] == ':' && (json[at] == '-' || std::isdigit(json[at]));
            if (json.compare(at, 2, "[]") == 0) {
                twisted += OneOf(kLists);
                at += 2;
            } else if (isNumber) {
                twisted += random.NextInt(0, 20) ? OneOf(kNumbers) : OneOf(kOdd);
                at = json.find_first_of(",}]", at);
            } else {
                twisted += json[at++];
            }
        }
        return twisted;
    }

    int seen = 0;
    void LookAtFigures() {
        for (const auto& [index, player] : mode->Get3rdPlayerDictionary())
            if (const auto figure = player ? player->GetTrans() : nullptr) {
                const auto& pose = figure->Global();
                ++seen;
                EXPECT_FALSE(std::isnan(glm::dot(pose.position, pose.position)) ||
                             std::isnan(pose.rotation.w))
                    << "figure " << index << " is nowhere";
            }
    }

    template <class... Pushes>
    void Send(int times) {
        const std::pair<std::string, std::string> all[] = {
            {std::string(Pushes::Fields().name), engine::ToJson(Pushes())}...};
        for (int i = 0; i < times; ++i) {
            const auto& [name, json] = all[random.NextInt(0, static_cast<int>(std::size(all)))];
            ReceivePush(name, Twisted(json));
            if (i % 4 == 0) stage.RunFrames(1), LookAtFigures();
        }
        stage.Advance(1);
        stage.TakeErrors();  // what can't be read is an error, and nothing more
    }
};

TEST_F(HostilePushes, EndNoMatch) {
    StartMatch(ModeIndex_TeamDeath);
    QivData::GameData::SetItemInfoTable(
        R"([{"ID":5,"LinkID":50},{"ID":6,"LinkID":60},{"ID":7,"LinkID":70},{"ID":8,"LinkID":80}])");
    QivData::GameData::SetWeaponInfo(  // a gun, a grenade, a knife and a launcher
        R"([{"ID":50,"Class":3},{"ID":60,"Class":6},{"ID":70,"Class":7},{"ID":80,"Class":8}])");
    WeaponButeManager::Initialize();
    Open::LendArms(*mode);
    for (const int index : {Mate, Foe, Foe2}) PlayerAt(index)->CreateGvViewer();

    Send<SYNC_ENTER_WORLD, SYNC_PLAYER_IN, SYNC_PLAYER_OUT, SYNC_GAME_REPLICATION_INFO_ALL,
         SYNC_GAME_REPLICATION_INFO, SYNC_USER_REPLICATION_INFO_ALL, SYNC_USER_REPLICATION_INFO,
         SYNC_SACK_INFO_ALL, SYNC_WEAPON_INFO, SYNC_WAIT_OTHER_PLAYER, SYNC_ROUND_START_READY,
         SYNC_ROUND_START, SYNC_ROUND_TIME, SYNC_ROUND_END, SYNC_VELOCITY_ROTATION, SYNC_PLAYER_POS_STATE,
         SYNC_SYNC_GV_ANIM_TYPE, SYNC_FIRE, SYNC_KNIFE_ATTACK, SYNC_THROW_GRENADE, SYNC_HIT_GRENADE,
         SYNC_FIRE_LAUNCHER, SYNC_EXPLOSION_LAUNCHER, SYNC_DAMAGE, SYNC_RESPAWN, SYNC_RELOAD,
         SYNC_RELOAD_FINISH, SYNC_USER_ZOOM_STEP, SYNC_RADIO_MESSAGE, SYNC_DIE, SYNC_DROP_ITEM,
         SYNC_REMOVE_DROP_ITEM, SYNC_INTRUSION_START_PLAYER_INFO>(3000);
    EXPECT_GT(seen, 0) << "nobody has been left to look at";
}

}  // namespace
