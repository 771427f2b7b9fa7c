// One remote file: where it lies, and who gets its text.
#pragma once

#include <functional>
#include <optional>
#include <string>

struct DownloadFileSettingInfo {
    // Throws if the text is of no use.
    using OnText = std::function<void(const std::string&)>;

    DownloadFileSettingInfo(const std::string& url, std::string fileName, std::string version,
                            OnText setDataTable, bool isEncrypt);

    std::string Url;
    std::string FileName;      // below the host's address: "json/ShopTable_Client.json"
    std::string TableVersion;  // the program's own version: the copy shipped with it is used, if there is one
    bool IsEncrypt;
    bool IsRequired = true;    // the game can't do without
    std::string FallbackText;  // goes on with this then; none: asks once, and what was there stays
    OnText OnHandleDownloadData;

    std::optional<std::string> LoadByResources() const;  // that copy

    // Deciphers the text and hands it over. Answers false, and logs why, if it is of no use.
    bool DecryptAndApply(std::string text) const;
};
