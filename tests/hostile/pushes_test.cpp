// Sends messages with random numbers to a client in a match. Whatever other players and servers send, the
// client has to go on.
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/pv_player_viewer.h"
#include "engine/core/random.h"
#include "tests/client/match_fixtures.h"

using namespace QivServerCommon::GameProtocol;

namespace {

struct RandomMessages : HudTest {
    engine::Random random{1};
    int checkedModels = 0;

    // Gives the player arms, as the loaded map does in a real match. They belong to a protected member.
    struct ArmsAccess : GameMode {
        static void AddArms(GameMode& mode) {
            mode.*& ArmsAccess::_pvPlayerViewer = engine::Owned<PvPlayerViewer>(new PvPlayerViewer);
        }
    };

    template <std::size_t count>
    const char* ChooseFrom(const char* const (&texts)[count]) {
        return texts[random.NextInt(0, static_cast<int>(count))];
    }

    // Replaces each number in the JSON text by a random one, and fills empty lists.
    std::string RandomiseValues(const std::string& json) {
        static constexpr const char* kNumbers[] = {"0", "1",  "2",  "3",   "5",   "6",    "7",
                                                   "8", "20", "-1", "127", "200", "32767"};
        // Numbers that don't fit into all fields.
        static constexpr const char* kExtremeNumbers[] = {"-32768", "0.5", "1e38", "-1e9", "2147483647"};
        static constexpr const char* kLists[] = {"[]", "[{}]", "[1]", "[0,-1,3,3]", "[{},{}]", R"(["Mira"])"};
        std::string result;
        for (std::size_t position = 0; position < json.size();) {
            const char letter = json[position];
            const bool isValue = position > 0 && json[position - 1] == ':';
            const bool isNumber = isValue && (letter == '-' || std::isdigit(letter));
            if (json.compare(position, 2, "[]") == 0) {
                result += ChooseFrom(kLists);
                position += 2;
            } else if (isNumber) {
                const bool isExtreme = random.NextInt(0, 20) == 0;
                result += isExtreme ? ChooseFrom(kExtremeNumbers) : ChooseFrom(kNumbers);
                position = json.find_first_of(",}]", position);
            } else {
                result += letter;
                ++position;
            }
        }
        return result;
    }

    // Positions that aren't numbers would spread to everything that is calculated from them.
    void CheckModelPositions() {
        for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) {
            const auto model = player ? player->GetTrans() : nullptr;
            if (!model) continue;
            const engine::Pose& pose = model->WorldPose();
            ++checkedModels;
            EXPECT_FALSE(std::isnan(glm::dot(pose.position, pose.position)) || std::isnan(pose.rotation.w))
                << "player " << index << " has no valid position";
        }
    }

    // Lets the client receive so many messages, each of a random type and with random values.
    template <class... Messages>
    void ReceiveRandomMessages(int count) {
        const std::pair<std::string, std::string> defaults[] = {
            {std::string(Messages::Fields().name), engine::ToJson(Messages())}...};
        for (int i = 0; i < count; ++i) {
            const auto& [name, json] = defaults[random.NextInt(0, static_cast<int>(std::size(defaults)))];
            ReceivePush(name, RandomiseValues(json));
            if (i % 4 != 0) continue;
            stage.RunFrames(1);
            CheckModelPositions();
        }
        stage.Advance(1);
        stage.TakeErrors();  // errors about messages that can't be read are fine
    }
};

TEST_F(RandomMessages, DoNotBreakAMatch) {
    StartMatch(ModeIndex_TeamDeath);
    QivData::GameData::SetItemInfoTable(
        R"([{"ID":5,"LinkID":50},{"ID":6,"LinkID":60},{"ID":7,"LinkID":70},{"ID":8,"LinkID":80}])");
    QivData::GameData::SetWeaponInfo(  // a gun, a grenade, a knife and a launcher
        R"([{"ID":50,"Class":3},{"ID":60,"Class":6},{"ID":70,"Class":7},{"ID":80,"Class":8}])");
    WeaponButeManager::Initialize();
    ArmsAccess::AddArms(*mode);
    for (const int index : {Mate, Foe, Foe2}) PlayerAt(index)->CreateGvViewer();

    ReceiveRandomMessages<
        SYNC_ENTER_WORLD, SYNC_PLAYER_IN, SYNC_PLAYER_OUT, SYNC_GAME_REPLICATION_INFO_ALL,
        SYNC_GAME_REPLICATION_INFO, SYNC_USER_REPLICATION_INFO_ALL, SYNC_USER_REPLICATION_INFO,
        SYNC_SACK_INFO_ALL, SYNC_WEAPON_INFO, SYNC_WAIT_OTHER_PLAYER, SYNC_ROUND_START_READY,
        SYNC_ROUND_START, SYNC_ROUND_TIME, SYNC_ROUND_END, SYNC_VELOCITY_ROTATION, SYNC_PLAYER_POS_STATE,
        SYNC_SYNC_GV_ANIM_TYPE, SYNC_FIRE, SYNC_KNIFE_ATTACK, SYNC_THROW_GRENADE, SYNC_HIT_GRENADE,
        SYNC_FIRE_LAUNCHER, SYNC_EXPLOSION_LAUNCHER, SYNC_DAMAGE, SYNC_RESPAWN, SYNC_RELOAD,
        SYNC_RELOAD_FINISH, SYNC_USER_ZOOM_STEP, SYNC_RADIO_MESSAGE, SYNC_DIE, SYNC_DROP_ITEM,
        SYNC_REMOVE_DROP_ITEM, SYNC_INTRUSION_START_PLAYER_INFO>(3000);
    EXPECT_GT(checkedModels, 0) << "there were no players whose positions could be checked";
}

}  // namespace
