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
    return table ? table->LevelOf(exp) : nullptr;
}

struct BoxStacks {
    std::unordered_map<int, int> byBox;
    bool isRecived = false;

    static BoxStacks& Instance() { return AccountState::Of<BoxStacks>(); }
};

}  // namespace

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

void MyInfo::SetExp(int exp) {
    const int before = Level();
    CurExp = exp;
    if (Level() > before) LevelUp();
    UpdateRankUI();
}

void MyInfo::LevelUp() {
    const auto* level = LevelOf(CurExp);
    if (!level) return;
    MessageManager::AddMessage(
        MessageManager::LevelUp,
        engine::Format(UILabelEx::GetString(text_id::kPromoted), UILabelEx::GetString(level->RankStringID),
                       UILabelEx::GetString(level->StepStringID)),
        2);
}

void MyInfo::AddRankUI(const engine::Ref<RankUI>& badge) {
    std::erase_if(RankUIs, [](auto& known) { return !known; });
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
    for (const auto& package : packages) CurrentPackageList.push_back(package.GID);
}

void MyInfo::SetIncompletePackageInfo(std::vector<PackageInfo> infos) {
    incompletePackageList = std::move(infos);
}

void MyInfo::UpdatePackage(const PackageInfo& package) {
    const auto known = std::ranges::find(incompletePackageList, package.GID, &PackageInfo::GID);
    const bool isOpen = known != incompletePackageList.end();
    if (package.IC) {
        if (isOpen) incompletePackageList.erase(known);
    } else if (isOpen) {
        known->LD = package.LD;
        known->LSL.insert(known->LSL.end(), package.LSL.begin(), package.LSL.end());
    } else if (package.GID != 0) {  // without a group it is none
        incompletePackageList.push_back(package);
    }
}

void MyInfo::OnReciveUserRandomBoxStackInfo(const std::vector<RandomboxStackInfo>& recived) {
    auto& [stacks, isRecived] = BoxStacks::Instance();
    stacks.clear();
    for (const auto& box : recived)
        if (!stacks.emplace(box.BID, box.SPC).second)
            QivLog::LogError(" *** [MyInfo.OnReciveUserRandomBoxStackInfo] multi key Error Check Multi : " +
                             std::to_string(box.BID));
    isRecived = true;
}

bool MyInfo::isStackInfoRecived() const { return BoxStacks::Instance().isRecived; }

int MyInfo::GetRandomBoxStack(int boxIndex) const {
    const auto& stacks = BoxStacks::Instance().byBox;
    const auto found = stacks.find(boxIndex);
    return found == stacks.end() ? 0 : found->second;
}

void MyInfo::SetRandomBoxStack(int boxIndex, int stack) { BoxStacks::Instance().byBox[boxIndex] = stack; }

// ---- the token ----

REGISTER_PUSH_HANDLER("SYNC_XJ_REFRESH_TOKEN", &MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN, lobby)
void MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN(engine::HubProxy&, const engine::HubMessage& push) {
    const auto refresh = QivSignalR::ReadPush<SYNC_XJ_REFRESH_TOKEN>(push);
    if (engine::IsBlank(refresh.XjToken))
        return QivLog::LogError("[ MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN ] token data is invalid.");
    Instance().XjToken = refresh.XjToken;
}

// ---- fixed slots ----

void MyInfo::SetFixedItemByIdx(int idx, int value) {
    ItemManager::Instance().SetFixedItemCountByIdx(idx, value);
}

void MyInfo::SetFixedItemByUID(std::int64_t uid, int value) {
    const int idx = ItemManager::Instance().GetFixedItemIndexByUID(uid);
    if (idx >= 0) SetFixedItemByIdx(idx, value);
}

void MyInfo::AddFixedItemByIndex(int idx, int value) {
    if (idx < 0 || idx >= static_cast<int>(eFixedItem::Max)) return;
    const auto item = ItemManager::Instance().GetFixedItemBaseByIdx(idx);
    SetFixedItemByIdx(idx, (item ? item->ItemCount : 0) + value);
}
