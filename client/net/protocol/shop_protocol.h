// The shop: what is bought, boxes and packages.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

struct REQ_BUY_ITEM : REQ_BASE {
    int ID = 0;
    HAS_FIELDS(REQ_BUY_ITEM)
};

struct ANS_BUY_ITEM : ANS_BASE {
    InventoryItem ii;
    int GI = 0, C = 0, PGI = -1, PC = 0;
    HAS_FIELDS(ANS_BUY_ITEM)
};

struct REQ_ITEM_PERIOD_EXTENTION : REQ_BASE {
    std::int64_t IUID = 0;
    int SIID = 0;
    HAS_FIELDS(REQ_ITEM_PERIOD_EXTENTION)
};

struct ANS_ITEM_PERIOD_EXTENTION : ANS_BASE {
    InventoryItem ii;
    int GI = 0, C = 0;
    HAS_FIELDS(ANS_ITEM_PERIOD_EXTENTION)
};

struct REQ_USER_SHOP_INFO : REQ_BASE {
    HAS_FIELDS(REQ_USER_SHOP_INFO)
};

struct ANS_USER_SHOP_INFO : ANS_BASE {
    std::vector<RandomboxStackInfo> RBS;
    HAS_FIELDS(ANS_USER_SHOP_INFO)
};

struct REQ_OPEN_RANDOMBOX : REQ_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(REQ_OPEN_RANDOMBOX)
};

struct ANS_OPEN_RANDOMBOX : ANS_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(ANS_OPEN_RANDOMBOX)
};

struct SelectedItem {
    int GR = 0, RA = 0, RIID = 0, RIH = 0, RIC = 0;
    HAS_FIELDS(SelectedItem)
};

struct SYNC_OPEN_RANDOMBOX : SYNC_BASE {
    int BID = 0, SPC = 0;
    std::vector<SelectedItem> SIL;
    std::vector<int> GD = std::vector<int>(7);
    std::vector<InventoryItem> IL;
    HAS_FIELDS(SYNC_OPEN_RANDOMBOX)
};

struct RewardInventoryItem {
    int ID = 0, C = 0, EH = 0, MSC = 0;
    HAS_FIELDS(RewardInventoryItem)
};

struct REQ_BUY_CASH_TOKEN : REQ_BASE {
    int storeType = 0;
    std::string productID;
    int shopTableID = 0;
    HAS_FIELDS(REQ_BUY_CASH_TOKEN)
};

struct ANS_BUY_CASH_TOKEN : ANS_BASE {
    std::int64_t token = 0;
    HAS_FIELDS(ANS_BUY_CASH_TOKEN)
};

struct REQ_RECEIPT_VERIFY : REQ_BASE {
    std::string country;
    std::int64_t buyToken = 0;
    int storeType = 0, shopTableID = 0;
    std::string receipt;
    HAS_FIELDS(REQ_RECEIPT_VERIFY)
};

struct ANS_RECEIPT_VERIFY : ANS_BASE {
    int cash = 0;
    std::int64_t LPT = 0;
    HAS_FIELDS(ANS_RECEIPT_VERIFY)
};

struct REQ_PACKAGE_INFO : REQ_BASE {
    HAS_FIELDS(REQ_PACKAGE_INFO)
};

struct ANS_PACKAGE_INFO : ANS_BASE {
    std::vector<PurchasedPackageInfo> PC;
    std::vector<PackageInfo> ICP;
    std::int64_t LPT = 0;
    HAS_FIELDS(ANS_PACKAGE_INFO)
};

struct REQ_PACKAGE_REWARD : REQ_BASE {
    int GID = 0, LV = 0;
    HAS_FIELDS(REQ_PACKAGE_REWARD)
};

struct ANS_PACKAGE_REWARD : ANS_BASE {
    PackageInfo PI;
    HAS_FIELDS(ANS_PACKAGE_REWARD)
};

struct SYNC_PACKAGE_REWARD : SYNC_BASE {
    PackageInfo PI;
    HAS_FIELDS(SYNC_PACKAGE_REWARD)
};

}  // namespace QivServerCommon::LobbyProtocol
