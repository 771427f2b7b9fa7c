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

constexpr const char* PLAYER_PREFS_KEY = "USER_REGION";  // setting that stores the code of the region

constexpr int kNorthAmerica = 101165, kSouthAmerica = 101166;

struct ServiceUrls {
    std::string config = "http://127.0.0.1:8400/";
    std::string geoLocation;
};

// Answer of the web service that locates the device by its IP address.
struct IPLocation {
    std::string ip, country, cc;
    HAS_FIELDS(IPLocation)
};
FIELDS(IPLocation, void, ip, country, cc)

}  // namespace

std::string& ServiceManager::ConfigHost() { return GlobalObjects::GetPersistent<ServiceUrls>().config; }

void ServiceManager::Init() {
    QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::auth, "auth_server",
                                           serverURL.AuthHOST);
}

std::string ServiceManager::ConfigValue(const std::string& json, const char* key) const {
    const auto value = FindJsonValue(json, {"AOS", _region, "production", key});
    if (!value) throw JsonError(std::string("the configuration lacks ") + key + " for " + _region);
    return *value;
}

// Reads the versions from the configuration of the player's region. The size of a team in a training and the
// two radii for the aim assist aren't part of the configuration.
ServiceManager::PlatformConfig ServiceManager::ParsePlatformConfig(const std::string& json) const {
    return {.Version = ConfigValue(json, "Version") + "_" + _region,
            .AIPlayerCount = "5",
            .HeadAssistRadius = "2.6",
            .BodyAssistRadius = "4.2",
            .BuildVersion = ConfigValue(json, "BinaryVersion"),
            .TableVersion = ConfigValue(json, "TableVersion")};
}

std::vector<RegionInfomation> ServiceManager::GetRegionInfoList() {
    return {{"US", eLocalizing::en, ConfigHost(), kNorthAmerica, "label_northA"},
            {"BR", eLocalizing::br, ConfigHost(), kSouthAmerica, "label_southA"}};
}

const RegionInfomation* ServiceManager::CurrentServiceRegion() const {
    return _current ? &*_current : nullptr;
}

// Whether the player has chosen a region, now or when the client ran before.
bool ServiceManager::IsRegionSelected() const {
    if (!_region.empty()) return true;
    const std::string savedCode = Settings::Instance().GetString(PLAYER_PREFS_KEY);
    if (IsBlank(savedCode)) return false;
    const auto regions = GetRegionInfoList();
    return std::ranges::count(regions, savedCode, &RegionInfomation::CC) > 0;  // region code
}

// Changes to the region with the code `cc`, for example "BR". Nothing is saved.
void ServiceManager::SetServiceRegion(const std::string& cc) {
    _region = cc;
    _current.reset();
    for (const auto& region : GetRegionInfoList())
        if (region.CC == cc) _current = region;  // region code
}

void ServiceManager::SetupRegion() {
    const std::string savedCode = Settings::Instance().GetString(PLAYER_PREFS_KEY);
    if (IsBlank(_region) && !IsBlank(savedCode)) SetServiceRegion(savedCode);
}

void ServiceManager::SaveRegionData() const {
    Settings::Instance().Set(PLAYER_PREFS_KEY, _region);
    Settings::Instance().Save();
}

void ServiceManager::ClearRegionData() {
    Settings::Instance().Set(PLAYER_PREFS_KEY, std::string());
    Settings::Instance().Save();
}

std::string& ServiceManager::GeoLocationUrl() {
    return GlobalObjects::GetPersistent<ServiceUrls>().geoLocation;
}

std::string ServiceManager::GetServiceRegionWithCC(const std::string& cc) {
    if (cc == "PT" || cc == "BR") return "BR";
    if (cc == "KR") return "KR";
    return "US";
}

namespace {

// Returns the code of the region whose servers the device should use. `location` is the answer of the web
// service that locates the device. If the answer can't be read, the device's language decides.
std::string RegionOfDevice(const std::string& location) {
    try {
        const std::string countryCode = FromJson<IPLocation>(location).cc;
        return ServiceManager::GetServiceRegionWithCC(countryCode);
    } catch (const JsonError&) {
        const std::string language = Application::Instance().Language();
        return language == "ko" ? "KR" : language == "pt" ? "BR" : "US";
    }
}

}  // namespace

// Asks a web service in which country the device is, and selects the region for that country. If the service
// can't be reached, the region stays as it is.
Coroutine ServiceManager::GetIPInfo() {
    const auto response = std::make_shared<std::optional<HttpResponse>>();
    const auto onResponse = [response](const HttpResponse& received) { *response = received; };
    Http::Get({.url = GeoLocationUrl()}, {this, onResponse});
    while (!*response) co_await NextFrame();
    const HttpResponse& answer = **response;
    if (answer.Ok())
        _region = RegionOfDevice(answer.body);
    else
        QivLog::LogError("[ FirstScene::GetIPInfo ] error : " + answer.error);
}
