// One remote file: where it lies, and who gets its text.
#pragma once

#include <string>

#include "engine/core/routine.h"
#include "engine/core/signal.h"

class DownloadFileSettingInfo {
public:
    using OnText = engine::Handler<const std::string&>;

    DownloadFileSettingInfo(const std::string& url, std::string fileName, std::string version,
                            OnText setDataTable, bool isEncrypt);

    std::string Url;
    std::string FileName;      // below the host's address: "json/ShopTable_Client.json"
    std::string TableVersion;  // the program's own version: the built-in copy is used, if there is one
    bool IsEncrypt;
    OnText OnHandleDownloadData;

    // The text as it is shipped beside the program. Answers false if it isn't.
    bool LoadByResources(std::string& text) const;
};
