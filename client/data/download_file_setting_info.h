// A file on the server: its address, how it is stored, and the function that reads its text into the game.
#pragma once

#include <functional>
#include <optional>
#include <string>

struct DownloadFileSettingInfo {
    // Reads the text into the game. Throws an exception if the text is damaged.
    using TextHandler = std::function<void(const std::string&)>;

    DownloadFileSettingInfo(const std::string& url, std::string fileName, std::string version,
                            TextHandler setDataTable, bool isEncrypt);

    std::string Url;
    std::string FileName;  // the path below the server's address, like "json/ShopTable_Client.json"
    std::string TableVersion;
    bool IsEncrypt;
    bool IsRequired = true;    // the game can't start without this file
    std::string FallbackText;  // used if the server doesn't have an optional file; empty: the old data stay
    TextHandler OnHandleDownloadData;

    // Returns the copy of the file that came with the program, or null if the program has no copy of this
    // version.
    std::optional<std::string> LoadByResources() const;

    // Decrypts the text and reads it into the game. If the text is damaged, logs an error and returns false.
    bool DecryptAndApply(std::string text) const;
};
