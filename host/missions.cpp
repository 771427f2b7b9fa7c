#include "host/missions.h"

#include "host/methods.h"
#include "host/realm.h"

using namespace QivServerCommon::BaseProtocol;
using namespace QivServerCommon::LobbyProtocol;

namespace host {

namespace {

enum Class : int { kDaily, kWeekly, kOnce };

// Missions of a class are new when its turn is another one.
std::int64_t TurnOf(int kind, std::int64_t day) {
    return kind == kDaily ? day : kind == kWeekly ? day / 7 : 0;
}

}  // namespace

void Missions::Start(Methods& methods) {
    methods.Add(Hub::Lobby, *this, &Missions::Reward, &Missions::Report);
    RenewAtMidnight();
}

// ---- which ones ----

bool Missions::IsDue(const Row& row, std::int64_t day) const {
    const auto& table = realm_.tables.missions;
    if (row.Class == kOnce) return !table.GetRinkItem(row.ID);  // the others follow one another
    int groups = 1;
    for (const Row& other : table.Infos.Info)
        if (other.Class == row.Class) groups = std::max(groups, other.group);
    return row.group == 0 || row.group == 1 + TurnOf(row.Class, day) % groups;
}

std::vector<MissionData> Missions::Renew(Player& player) {
    const auto& table = realm_.tables.missions;
    auto& missions = player.account.missions;
    const std::int64_t day = realm_.Today(), before = std::exchange(player.account.missionDay, day);
    const auto isOver = [&](const Data& data) {
        const Row* row = table.GetItem(data.ID);
        return !row || TurnOf(row->Class, before) != TurnOf(row->Class, day);
    };
    const auto isOwed = [&](const Data& data) {  // he has done it, and not come to be rewarded
        const Row* row = table.GetItem(data.ID);
        return row && !data.IC && data.V >= row->Value && isOver(data);
    };
    // Those count for the ones that ask for others, whose own turn may end with them.
    SYNC_MISSION_DATA further;
    const auto owed = static_cast<int>(std::ranges::count_if(missions, isOwed));
    for (Data& data : missions) {
        const Row* row = table.GetItem(data.ID);
        const bool asksForOthers =
            row && eMissionConditionType{row->Condition} == eMissionConditionType::eMission;
        if (!asksForOthers || owed == 0 || data.IC || data.V >= row->Value) continue;
        data.V = std::min(data.V + owed, row->Value);
        if (!isOver(data)) further.MD.push_back(data);
    }
    if (!further.MD.empty()) realm_.SendAfterCommit(player, further);
    for (const Data& data : missions)
        if (const Row* row = table.GetItem(data.ID); isOwed(data))
            realm_.Mail(player, {.title = "#" + std::to_string(row->TitleID),
                                 .text = "#110745",
                                 .gift = {row->RewardItem, row->RewardValue}});
    std::erase_if(missions, isOver);
    std::vector<Data> renewed;
    for (const Row& row : table.Infos.Info)
        if (IsDue(row, day) && std::ranges::count(missions, row.ID, &Data::ID) == 0)
            missions.push_back(renewed.emplace_back(Data{.ID = row.ID}));
    return renewed;
}

void Missions::RenewAtMidnight() {
    constexpr double kLook = 5;  // the machine may sleep until the next day
    const engine::Date now = realm_.Local();
    const double left = 86'401 - now.SecondsSince(now.Midnight());
    realm_.timers.After(std::min(left, kLook), [this] {
        RenewAtMidnight();
        for (const PlayerPtr& player : realm_.players.All()) {
            if (player->account.missionDay == realm_.Today()) continue;
            SYNC_NEW_MISSION_DATA news;
            const auto renew = [&] { news.MD = Renew(*player); };
            if (!realm_.TryChange(*player, "somebody still has yesterday's missions", renew)) return;
            if (!news.MD.empty()) player->Send(Hub::Lobby, news);
        }
    });
}

void Missions::Enter(Player& player, ANS_XJ_LOBBY_ENTER& answer) {
    realm_.TryChange(player, "somebody gets his missions later", [&] { Renew(player); });
    for (const Data& data : player.account.missions) {
        const Row* row = realm_.tables.missions.GetItem(data.ID);
        if (!row) continue;
        if (data.IC && row->Class == kOnce)
            answer.CSM.push_back(data.ID);
        else
            answer.MD.push_back(data);
    }
}

// ---- how far ----

void Missions::Count(Player& player, const std::vector<MissionEvent>& deeds) {
    auto missions = player.account.missions;
    SYNC_MISSION_DATA news;
    for (Data& data : missions) {
        const Row* row = realm_.tables.missions.GetItem(data.ID);
        if (!row) continue;  // who isn't here may still have one that is no longer there
        int done = data.V;
        for (const MissionEvent& deed : deeds)
            if (static_cast<int>(deed.what) == row->Condition && deed.kind == row->Data1) done += deed.count;
        done = std::min(done, row->Value);
        if (data.IC || done <= data.V) continue;
        data.V = done;
        news.MD.push_back(data);
    }
    if (news.MD.empty()) return;
    const auto keep = [&] { player.account.missions = missions; };  // what he has done is done all the same
    if (realm_.TryChange(player, "somebody's missions aren't counted", keep)) player.Send(Hub::Lobby, news);
}

// Clients count their matches against bots. They are believed once for each whose end the host has seen.
void Missions::Report(Player& player, const UPDATE_MISSION_DATA&) {
    if (std::exchange(player.hasTrained, false))
        Count(player, {{eMissionConditionType::eMatchGame, eMissionConditionDetailType::eTraining}});
}

// ---- rewards ----

// Refused or not, the client learns how far the mission is.
ANS_MISSION_REWARD Missions::Reward(Player& player, const REQ_MISSION_REWARD& asked) {
    auto& missions = player.account.missions;
    const auto mission = std::ranges::find(missions, asked.MI, &Data::ID);
    const Row* const row = realm_.tables.missions.GetItem(asked.MI);  // he may have one that is gone
    if (mission == missions.end() || !row) throw Refusal{eRtn_User_Mission_Not_Found};
    ANS_MISSION_REWARD answer;
    answer.MI = *mission;
    if (mission->IC || mission->V < row->Value)
        answer.RS = eRtn_Mission_Not_Complete;
    else if (realm_.tables.FixedSlot(row->RewardItem) < 0)  // the answer has no place for others
        answer.RS = eRtn_Mission_RewardItem_Error;
    if (answer.RS != 0) return answer;

    const Row* next = realm_.tables.missions.GetItem(row->Link);
    realm_.Change(player, [&] {
        mission->IC = true;
        const auto granted = realm_.Grant(player, {row->RewardItem, row->RewardValue});
        answer.GI = granted.slot;
        answer.C = granted.count;
        if (next) missions.push_back({.ID = next->ID});
    });
    Count(player, {{eMissionConditionType::eMission, eMissionConditionDetailType::eCompleteMissionCount}});
    answer.MI = *std::ranges::find(missions, next ? next->ID : row->ID, &Data::ID);
    return answer;
}

}  // namespace host
