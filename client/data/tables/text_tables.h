// The texts of the screens, banned words, and where each asset lies.
#pragma once

#include "client/data/tables/records.h"

// In one language: another one is another file.
namespace QivData::StringInfoTable {

struct Info {
    int Index = 0;
    std::string Value;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    void Init();  // before the first look-up: leaves out rows without a text

    std::string GetItem(int _idx) const;              // "Not found string index. 5" if there is none
    bool GetItem(int _idx, std::string& _out) const;  // leaves the text alone if there is none

private:
    LastBy<&Info::Index> dic;
};

}  // namespace QivData::StringInfoTable

namespace QivData::SlangChatTable {

struct Info {
    std::string Text;
    HAS_FIELDS(Info)
};
using RootObject = Records<Info>;

}  // namespace QivData::SlangChatTable

namespace QivData::SlangNameTable {

struct Info {
    std::string Text;
    HAS_FIELDS(Info)
};
using RootObject = Records<Info>;

}  // namespace QivData::SlangNameTable

namespace QivData::ResourcesMap {

struct Info {
    std::string Name;       // of the asset or scene
    std::string QivABData;  // the bundle that holds it
    std::string LocalData;  // the path of a scene in there
    std::string Manifest;   // the bundle's hash
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetData(std::string_view key) const { return byName.Find(*this, key); }
    const Info* GetBundleData(std::string_view assetbundleName) const {  // any asset of that bundle
        return byBundle.Find(*this, assetbundleName);
    }
    const std::vector<Info>& GetDataList() const { return Infos.Info; }

private:
    FirstBy<&Info::Name> byName;
    FirstBy<&Info::QivABData> byBundle;
};

}  // namespace QivData::ResourcesMap
