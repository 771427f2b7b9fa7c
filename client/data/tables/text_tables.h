// Tables of the texts that players see, of banned words, and of the bundles that hold the assets.
#pragma once

#include "client/data/tables/records.h"

// Texts in the chosen language. Each language has a file of its own.
namespace QivData::StringInfoTable {

struct Info {
    int Index = 0;  // the text's id
    std::string Value;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    void Init();  // removes empty texts; has to be called before the first lookup

    std::string GetItem(int textId) const;              // "Not found string index. 5" for an unknown id
    bool GetItem(int textId, std::string& text) const;  // false for an unknown id, and `text` stays as it is

private:
    // If two rows have the same id, the last one is used.
    LastRowBy<&Info::Index> dic;
};

}  // namespace QivData::StringInfoTable

// Words that chats mask, see slang_words.h.
namespace QivData::SlangChatTable {

struct Info {
    std::string Text;
    HAS_FIELDS(Info)
};
using RootObject = Records<Info>;

}  // namespace QivData::SlangChatTable

// Words that names of players and clans can't contain, see slang_words.h.
namespace QivData::SlangNameTable {

struct Info {
    std::string Text;
    HAS_FIELDS(Info)
};
using RootObject = Records<Info>;

}  // namespace QivData::SlangNameTable

// Assets and scenes, and the bundles that hold them.
namespace QivData::ResourcesMap {

struct Info {
    std::string Name;       // name of the asset or scene
    std::string QivABData;  // name of the bundle that holds the asset or scene
    std::string LocalData;  // path of a scene in its bundle
    std::string Manifest;   // hash of the bundle
    HAS_FIELDS(Info)

    const std::string& BundleName() const { return QivABData; }
    const std::string& BundleHash() const { return Manifest; }
};

class RootObject : public Records<Info> {
public:
    const Info* GetData(std::string_view key) const { return byName.Find(*this, key); }
    // The first asset of a bundle.
    const Info* GetBundleData(std::string_view assetbundleName) const {
        return byBundle.Find(*this, assetbundleName);
    }
    const std::vector<Info>& GetDataList() const { return Infos.Info; }

private:
    FirstRowBy<&Info::Name> byName;
    FirstRowBy<&Info::QivABData> byBundle;
};

}  // namespace QivData::ResourcesMap
