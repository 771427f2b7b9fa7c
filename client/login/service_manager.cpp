#include "client/login/service_manager.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "client/net/manager.h"
#include "engine/application/application.h"
#include "engine/assets/settings.h"
#include "engine/core/json_path.h"
#include "engine/core/text.h"
#include "engine/net/http.h"

using namespace engine;

namespace {

constexpr const char* PLAYER_PREFS_KEY = "USER_REGION";

struct Host {
    std::string config = "http://127.0.0.1:8400/";
    std::string location;
};

struct IPLocation {
    std::string ip, country, cc;
    HAS_FIELDS(IPLocation)
};
FIELDS(IPLocation, void, ip, country, cc)

}  // namespace

std::string& ServiceManager::ConfigHost() { return ProcessState::Persistent<Host>().config; }

void ServiceManager::Init() {
    QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::auth, "auth_server",
                                           serverURL.AuthHOST);
}

std::string ServiceManager::ConfigValue(const std::string& json, const char* key) const {
    const auto found = ValueAt(json, {"AOS", _region, "production", key});
    if (!found) throw JsonError(std::string("the configuration lacks ") + key + " for " + _region);
    return *found;
}

ServiceManager::PlatformConfig ServiceManager::ParsePlatformConfig(const std::string& json) const {
    return {.Version = ConfigValue(json, "Version") + "_" + _region,
            .AIPlayerCount = "5",
            .HeadAssistRadius = "2.6",
            .BodyAssistRadius = "4.2",
            .BuildVersion = ConfigValue(json, "BinaryVersion"),
            .TableVersion = ConfigValue(json, "TableVersion")};
}

std::vector<RegionInfomation> ServiceManager::GetRegionInfoList() {
    return {{"US", eLocalizing::en, ConfigHost(), 101165, "label_northA"},
            {"BR", eLocalizing::br, ConfigHost(), 101166, "label_southA"}};
}

const RegionInfomation* ServiceManager::CurrentServiceRegion() const {
    return _current ? &*_current : nullptr;
}

bool ServiceManager::IsRegionSelected() const {
    if (!_region.empty()) return true;
    const auto regions = GetRegionInfoList();
    const std::string stored = Settings::Instance().GetString(PLAYER_PREFS_KEY);
    return !IsBlank(stored) && std::ranges::count(regions, stored, &RegionInfomation::CC) > 0;
}

void ServiceManager::SetServiceRegion(const std::string& cc) {
    _region = cc;
    _current.reset();
    for (const auto& region : GetRegionInfoList())
        if (region.CC == cc) _current = region;
}

void ServiceManager::SetupRegion() {
    const std::string stored = Settings::Instance().GetString(PLAYER_PREFS_KEY);
    if (IsBlank(_region) && !IsBlank(stored)) SetServiceRegion(stored);
}

void ServiceManager::SaveRegionData() const {
    Settings::Instance().Set(PLAYER_PREFS_KEY, _region);
    Settings::Instance().Save();
}

void ServiceManager::ClearRegionData() {
    Settings::Instance().Set(PLAYER_PREFS_KEY, std::string());
    Settings::Instance().Save();
}

std::string& ServiceManager::GeoLocationUrl() { return ProcessState::Persistent<Host>().location; }

std::string ServiceManager::GetServiceRegionWithCC(const std::string& cc) {
    return cc == "PT" || cc == "BR" ? "BR" : cc == "KR" ? "KR" : "US";
}

Coroutine ServiceManager::GetIPInfo() {
    const auto answer = std::make_shared<std::optional<HttpResponse>>();
    Http::Get({.url = GeoLocationUrl()}, {this, [answer](const HttpResponse& came) { *answer = came; }});
    while (!*answer) co_await NextFrame();
    if (!(*answer)->Ok()) {
        QivLog::LogError("[ FirstScene::GetIPInfo ] error : " + (*answer)->error);
        co_return;
    }
    try {
        _region = GetServiceRegionWithCC(FromJson<IPLocation>((*answer)->body).cc);
    } catch (const JsonError&) {
        const std::string language = Application::Instance().Language();
        _region = GetServiceRegionWithCC(language == "ko" ? "KR" : language == "pt" ? "BR" : "US");
    }
}
