#include "client/login/my_info.h"

#include <algorithm>
#include <unordered_map>

#include "client/core/account_state.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/net/hub.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/push_handlers.h"
#include "engine/core/text.h"

using namespace QivServerCommon::LobbyProtocol;
using engine::Date;

namespace {

const QivData::ExpInfoTable::Info* LevelOf(int exp) {
    const auto* table = QivData::GameData::getExpInfoTable();
    return table ? table->FindLevelByExp(exp) : nullptr;
}

// How many random boxes of each kind were opened since the last rare reward. After a certain number, the next
// reward is a rare one.
struct OpenedBoxes {
    std::unordered_map<int, int> countByBox;  // by the box's id
    bool isReceived = false;                  // whether the server has sent the numbers

    static OpenedBoxes& Instance() { return AccountState::Of<OpenedBoxes>(); }
};

}  // namespace

// Clears the player's data, and everything else that the client stores for an account.
void MyInfo::Initialize() {
    CurExp = 0;
    NickName.clear();
    ClanName.clear();
    UKey.clear();
    SKey.clear();
    AccountState::Clear();
}

void MyInfo::SetInfo(const std::string& uid, const std::string& nickName, int curExp,
                     const std::string& SessionKey) {
    NickName = nickName;
    UKey = uid;
    SKey = SessionKey;
    CurExp = curExp;
}

int MyInfo::Level() const {
    const auto* level = LevelOf(CurExp);
    return level ? level->Level : 1;
}

// Sets the player's experience points. A message appears if he has reached a new level.
void MyInfo::SetExp(int exp) {
    const int previousLevel = Level();
    CurExp = exp;
    if (Level() > previousLevel) LevelUp();
    UpdateRankUI();
}

// Shows a message with the rank that belongs to the player's level. A rank's name has two parts: the rank
// itself, and the step within the rank.
void MyInfo::LevelUp() {
    constexpr float kMessageSeconds = 2;
    const auto* level = LevelOf(CurExp);
    if (!level) return;
    const std::string message =
        engine::Format(UILabelEx::GetString(text_id::kPromoted), UILabelEx::GetString(level->RankStringID),
                       UILabelEx::GetString(level->StepStringID));
    MessageManager::AddMessage(MessageManager::LevelUp, message, kMessageSeconds);
}

void MyInfo::AddRankUI(const engine::Ref<RankUI>& badge) {
    std::erase_if(RankUIs, [](auto& existing) { return !existing; });  // badges that were destroyed
    RankUIs.push_back(badge);
    badge->UpdateUI(CurExp);
}

void MyInfo::UpdateRankUI() {
    for (const auto& badge : RankUIs)
        if (badge) badge->UpdateUI(CurExp);
}

// ---- purchases ----

void MyInfo::SetLastPayDate(std::int64_t tick) { LastPayDate = Date{tick}.ToLocal(); }

void MyInfo::SetCurrentPackages(const std::vector<PurchasedPackageInfo>& packages) {
    CurrentPackageList.clear();
    for (const auto& package : packages) CurrentPackageList.push_back(package.PackageGroup());
}

void MyInfo::SetIncompletePackageInfo(std::vector<PackageInfo> infos) {
    incompletePackageList = std::move(infos);
}

namespace {

// Adds the rewards that the player has collected just now to the stored package. `update` lists only these.
void AddCollectedRewards(PackageInfo& package, const PackageInfo& update) {
    std::vector<int>& collectedLevels = package.ClaimedLevels();
    const std::vector<int>& newLevels = update.ClaimedLevels();
    package.SetLastClaimTicks(update.LastClaimTicks());
    collectedLevels.insert(collectedLevels.end(), newLevels.begin(), newLevels.end());
}

}  // namespace

// Updates the list of the packages that still have rewards to collect, after the player has bought a package
// or collected a reward.
void MyInfo::UpdatePackage(const PackageInfo& update) {
    const int packageID = update.PackageGroup();
    const auto listed = std::ranges::find(incompletePackageList, packageID, &PackageInfo::PackageGroup);
    const bool isListed = listed != incompletePackageList.end();
    if (update.AreAllRewardsClaimed()) {
        if (isListed) incompletePackageList.erase(listed);
        return;
    }
    const bool isEmptyAnswer = packageID == 0;  // the server's answer contains no package
    if (isListed)
        AddCollectedRewards(*listed, update);
    else if (!isEmptyAnswer)
        incompletePackageList.push_back(update);
}

// The server has sent how many random boxes of each kind the player has opened since the last rare reward.
// The shop shows these numbers, because a rare reward is certain after a fixed number of boxes.
void MyInfo::SetOpenedBoxes(const std::vector<RandomboxStackInfo>& openedBoxes) {
    auto& opened = OpenedBoxes::Instance();
    opened.countByBox.clear();
    for (const auto& box : openedBoxes) {
        const bool isNew = opened.countByBox.try_emplace(box.BoxId(), box.BoxesSinceRare()).second;
        if (!isNew)  // the server should send each kind only once
            QivLog::LogError(" *** [MyInfo.OnReciveUserRandomBoxStackInfo] multi key Error Check Multi : " +
                             std::to_string(box.BoxId()));
    }
    opened.isReceived = true;
}

bool MyInfo::isStackInfoRecived() const { return OpenedBoxes::Instance().isReceived; }

int MyInfo::GetRandomBoxStack(int boxIndex) const {
    const auto& countByBox = OpenedBoxes::Instance().countByBox;
    const auto found = countByBox.find(boxIndex);
    return found == countByBox.end() ? 0 : found->second;
}

void MyInfo::SetRandomBoxStack(int boxIndex, int stack) {
    OpenedBoxes::Instance().countByBox[boxIndex] = stack;
}

// ---- the publisher's access token ----

// Handles the server's message that the access token of the publisher's account was renewed.
REGISTER_PUSH_HANDLER("SYNC_XJ_REFRESH_TOKEN", &MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN, lobby)
void MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN(engine::HubProxy&, const engine::HubMessage& push) {
    const auto refresh = QivSignalR::ReadPush<SYNC_XJ_REFRESH_TOKEN>(push);
    if (engine::IsBlank(refresh.XjToken))
        return QivLog::LogError("[ MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN ] token data is invalid.");
    Instance().XjToken = refresh.XjToken;
}

// ---- counters such as money ----

void MyInfo::SetFixedItemByIdx(int idx, int value) {
    ItemManager::Instance().SetFixedItemCountByIdx(idx, value);
}

void MyInfo::SetFixedItemByUID(std::int64_t uid, int value) {
    const int idx = ItemManager::Instance().GetFixedItemIndexByUID(uid);
    if (idx >= 0) SetFixedItemByIdx(idx, value);
}

// Adds to a counter, for example to the player's money. `idx` is an eFixedItem.
void MyInfo::AddFixedItemByIndex(int idx, int value) {
    const bool isValidIndex = idx >= 0 && idx < static_cast<int>(eFixedItem::Max);
    if (!isValidIndex) return;
    const auto counter = ItemManager::Instance().GetFixedItemBaseByIdx(idx);
    const int currentValue = counter ? counter->ItemCount : 0;
    SetFixedItemByIdx(idx, currentValue + value);
}
