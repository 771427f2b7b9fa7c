// What the client knows of the service it talks to: its addresses and versions, the region, the language.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/core/singleton.h"
#include "client/core/ui/localizing_system_manager.h"
#include "engine/core/coroutine.h"

enum class eServicePlatform : int { mobile_aos, mobile_ios, webgl };

struct RegionInfomation {
    std::string CC;  // its code
    eLocalizing DefaultLanguage;
    std::string ConfigPath;  // where its configuration is fetched; ends in a slash
    int NameID = -1;
    std::string SpriteName;  // shows its name
};

class ServiceManager : public Singleton<ServiceManager> {
public:
    struct ServerURL {
        std::string AssetURL;  // the content host; ends in a slash
        std::string AuthHOST;
    };
    struct PlatformConfig {
        std::string Version;  // with the region's code
        std::string AIPlayerCount, HeadAssistRadius, BodyAssistRadius;
        std::string BuildVersion;  // what the app should at least be
        std::string TableVersion;
    };

    eServicePlatform servicePlatform = eServicePlatform::mobile_aos;
    ServerURL serverURL;
    PlatformConfig platformConfig;
    LocalizingSystemManager localizing;

    // Where the configuration of all regions lies, unless the settings name another place.
    static std::string& ConfigHost();

    void Init();  // once the configuration is read: tells the hubs where the auth server is

    // What config.json says for the current region. They throw if it lacks something.
    std::string ConfigValue(const std::string& json, const char* key) const;
    PlatformConfig ParsePlatformConfig(const std::string& json) const;

    // ---- the region; choosing one stores nothing ----

    static std::vector<RegionInfomation> GetRegionInfoList();
    const RegionInfomation* CurrentServiceRegion() const;  // none for a code without a region
    bool IsRegionSelected() const;
    void SetServiceRegion(const std::string& cc);
    void SetupRegion();  // takes the one chosen on this machine before
    void SaveRegionData() const;
    static void ClearRegionData();

    // Guesses it by where this machine is on the net, or by its language.
    static std::string& GeoLocationUrl();  // answers {"ip":"","country":"","cc":"BR"}; none asks nobody
    engine::Coroutine GetIPInfo();
    static std::string GetServiceRegionWithCC(const std::string& cc);

    // ---- the language ----

    eLocalizing localizingType() const { return localizing.localizingType(); }
    std::string GetStringTableSuffix() const { return localizing.GetStringTableSuffix(); }

private:
    std::string _region;
    std::optional<RegionInfomation> _current;  // the region's row
};
