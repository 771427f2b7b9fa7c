#include "client/data/download_file_setting_info.h"

#include "client/core/qiv_log.h"
#include "client/data/tables/aes.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/text_file.h"

DownloadFileSettingInfo::DownloadFileSettingInfo(const std::string& url, std::string fileName,
                                                 std::string version, TextHandler setDataTable,
                                                 bool isEncrypt)
    : Url(url + fileName + "?version=" + version),
      FileName(std::move(fileName)),
      TableVersion(std::move(version)),
      IsEncrypt(isEncrypt),
      OnHandleDownloadData(std::move(setDataTable)) {}

// Returns the copy of the file that came with the program. The copy can only be used if the server's
// configuration asks for the version that the program has.
std::optional<std::string> DownloadFileSettingInfo::LoadByResources() const {
    if (TableVersion != engine::Application::Instance().version) return std::nullopt;
    const std::string assetName = FileName.substr(0, FileName.rfind('.'));
    const auto builtInCopy = engine::Bundle::BuiltIn().Find<engine::TextFile>(assetName);
    return builtInCopy ? std::optional(builtInCopy->text) : std::nullopt;
}

// Decrypts the text if necessary and reads it into the game. Returns false if the text is damaged.
bool DownloadFileSettingInfo::DecryptAndApply(std::string text) const {
    try {
        if (IsEncrypt) Utils::AES::Decrypt(text);
        OnHandleDownloadData(text);
        return true;
    } catch (const std::exception& error) {
        QivLog::LogError(std::string(error.what()) + " error file : " + FileName);
        return false;
    }
}
