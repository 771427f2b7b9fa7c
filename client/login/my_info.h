// The player's account and session. The login fills it, and entering the lobby updates it.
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
    // A value of channelNum: the player has left a channel, and the client must connect to the login server.
    static constexpr int kReconnectAuthHub = 2147483647;

    std::string NickName, ClanName;
    std::string UKey;  // identifies the account in every message to the servers
    std::string SKey;  // session key
    std::string DecKey, HashKey;
    std::string XjToken;                  // access token of the publisher's account
    int XjExpireIn = 0;                   // seconds that XjToken is valid
    int CurExp = 0;                       // experience points
    int channelNum = -1;                  // number of the channel that the player has entered; -1: none
    bool IsMakeAccountReward = false;     // whether a reward for creating the account is waiting
    engine::Date LastPayDate;             // time of the last payment, in local time
    std::vector<int> CurrentPackageList;  // package groups that the player has bought
    // Bought packages that still have rewards to collect.
    std::vector<QivServerCommon::LobbyProtocol::PackageInfo> incompletePackageList;

    void Initialize();  // clears the player's data before the next login
    void SetInfo(const std::string& uid, const std::string& nickName, int curExp,
                 const std::string& SessionKey);
    int Level() const;  // the level that CurExp is enough for
    void SetExp(int exp);
    void LevelUp();  // shows the player the new rank

    // Adds a rank badge that is updated whenever the player's experience changes.
    void AddRankUI(const engine::Ref<RankUI>& badge);
    void UpdateRankUI();

    // ---- purchases ----

    void SetLastPayDate(std::int64_t tick);
    void SetCurrentPackages(
        const std::vector<QivServerCommon::LobbyProtocol::PurchasedPackageInfo>& packages);
    void SetIncompletePackageInfo(std::vector<QivServerCommon::LobbyProtocol::PackageInfo> infos);
    void UpdatePackage(const QivServerCommon::LobbyProtocol::PackageInfo& update);

    // ---- random boxes: how many of a kind were opened since the last rare reward ----

    void OnReciveUserRandomBoxStackInfo(
        const std::vector<QivServerCommon::LobbyProtocol::RandomboxStackInfo>& openedBoxes) {
        SetOpenedBoxes(openedBoxes);
    }
    // Whether the server has sent the numbers of opened boxes since the login.
    bool isStackInfoRecived() const;
    int GetRandomBoxStack(int boxIndex) const;
    void SetRandomBoxStack(int boxIndex, int stack);

    // ---- counters such as money; indices are those of eFixedItem ----

    void SetFixedItemByIdx(int idx, int value);
    void SetFixedItemByUID(std::int64_t uid, int value);
    void AddFixedItemByIndex(int idx, int value);

    static void FUNC_SYNC_XJ_REFRESH_TOKEN(engine::HubProxy& hub, const engine::HubMessage& push);

private:
    void SetOpenedBoxes(const std::vector<QivServerCommon::LobbyProtocol::RandomboxStackInfo>& openedBoxes);

    std::vector<engine::Ref<RankUI>> RankUIs;
};
