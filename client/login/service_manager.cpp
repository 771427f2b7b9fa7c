#include "client/login/service_manager.h"

#include <algorithm>

#include "client/net/manager.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"

using namespace engine;

namespace {

constexpr const char* PLAYER_PREFS_KEY = "USER_REGION";

struct Host {
    std::string config = "http://127.0.0.1:8400/";
};

}  // namespace

std::string& ServiceManager::ConfigHost() { return ProcessState::Of<Host>().config; }

void ServiceManager::Init() {
    QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::auth, "auth_server",
                                           serverURL.AuthHOST);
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
    const std::string stored = Settings::Now().Text(PLAYER_PREFS_KEY);
    return !IsBlank(stored) && std::ranges::count(regions, stored, &RegionInfomation::CC) > 0;
}

void ServiceManager::SetServiceRegion(const std::string& cc) {
    _region = cc;
    _current.reset();
    for (const auto& region : GetRegionInfoList())
        if (region.CC == cc) _current = region;
}

void ServiceManager::SetupRegion() {
    const std::string stored = Settings::Now().Text(PLAYER_PREFS_KEY);
    if (IsBlank(_region) && !IsBlank(stored)) SetServiceRegion(stored);
}

void ServiceManager::SaveRegionData() const {
    Settings::Now().Set(PLAYER_PREFS_KEY, _region);
    Settings::Now().Save();
}

void ServiceManager::ClearRegionData() {
    Settings::Now().Set(PLAYER_PREFS_KEY, std::string());
    Settings::Now().Save();
}
