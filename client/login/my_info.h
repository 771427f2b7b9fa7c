// The player's account and session. It is filled by the login and again whenever he enters the lobby.
#pragma once

#include <string>
#include <vector>

#include "client/core/singleton.h"
#include "client/core/ui/rank_ui.h"
#include "client/net/protocol/belongings.h"
#include "engine/core/date.h"
#include "engine/net/hub_client.h"

class MyInfo : public Singleton<MyInfo> {
public:
    static constexpr int kReconnectAuthHub =
        2147483647;  // in channelNum: the auth hub has to be connected first

    std::string NickName, ClanName;
    std::string UKey;  // in every message to the servers
    std::string SKey, DecKey, HashKey;
    std::string XjToken;  // of the publisher's account
    int XjExpireIn = 0;
    int CurExp = 0;
    int channelNum = -1;
    bool IsMakeAccountReward = false;
    engine::Date LastPayDate;             // local time
    std::vector<int> CurrentPackageList;  // groups of the packages bought
    std::vector<QivServerCommon::LobbyProtocol::PackageInfo> incompletePackageList;  // with more to come

    void Initialize();  // forgets the session, but for its keys
    void SetInfo(const std::string& uid, const std::string& nickName, int curExp,
                 const std::string& SessionKey);
    int Level() const;  // follows from the experience, as badges do
    void SetExp(int exp);
    void LevelUp();  // tells the player

    // Badges follow the player's experience as long as they live.
    void AddRankUI(const engine::Ref<RankUI>& badge);
    void UpdateRankUI();

    // ---- purchases ----

    void SetLastPayDate(std::int64_t tick);
    void SetCurrentPackages(
        const std::vector<QivServerCommon::LobbyProtocol::PurchasedPackageInfo>& packages);
    void SetIncompletePackageInfo(std::vector<QivServerCommon::LobbyProtocol::PackageInfo> infos);
    void UpdatePackage(const QivServerCommon::LobbyProtocol::PackageInfo& package);  // with further rewards
    void OnReciveUserRandomBoxStackInfo(
        const std::vector<QivServerCommon::LobbyProtocol::RandomboxStackInfo>& recived);
    bool isStackInfoRecived() const;  // since he has signed in
    int GetRandomBoxStack(int boxIndex) const;
    void SetRandomBoxStack(int boxIndex, int stack);

    // ---- what is counted by fixed slots, such as money ----

    void SetFixedItemByIdx(int idx, int value);
    void SetFixedItemByUID(std::int64_t uid, int value);
    void AddFixedItemByIndex(int idx, int value);

    static void FUNC_SYNC_XJ_REFRESH_TOKEN(engine::HubProxy& hub, const engine::HubMessage& push);

private:
    std::vector<engine::Ref<RankUI>> RankUIs;
};
