#include "client/data/download_file_setting_info.h"

#include "client/core/qiv_log.h"
#include "client/data/tables/aes.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/text_file.h"

DownloadFileSettingInfo::DownloadFileSettingInfo(const std::string& url, std::string fileName,
                                                 std::string version, OnText setDataTable, bool isEncrypt)
    : Url(url + fileName + "?version=" + version),
      FileName(std::move(fileName)),
      TableVersion(std::move(version)),
      IsEncrypt(isEncrypt),
      OnHandleDownloadData(std::move(setDataTable)) {}

std::optional<std::string> DownloadFileSettingInfo::LoadByResources() const {
    if (TableVersion != engine::Application::Instance().version) return std::nullopt;
    const std::string path = FileName.substr(0, FileName.rfind('.'));
    const auto copy = engine::Bundle::BuiltIn().Find<engine::TextFile>(path);
    return copy ? std::optional(copy->text) : std::nullopt;
}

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
