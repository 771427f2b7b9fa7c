// The game service that the client uses: server addresses, versions, region and language.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/core/singleton.h"
#include "client/core/ui/localizing_system_manager.h"
#include "engine/core/coroutine.h"

enum class eServicePlatform : int { mobile_aos, mobile_ios, webgl };

struct RegionInfomation {
    std::string CC;  // code of the region, like "BR"
    eLocalizing DefaultLanguage;
    std::string ConfigPath;  // URL of the folder that holds config.json; ends in a slash
    int NameID = -1;         // text id of the region's name
    std::string SpriteName;  // sprite that shows the region's name
};

class ServiceManager : public Singleton<ServiceManager> {
public:
    struct ServerURL {
        std::string AssetURL;  // where content is downloaded from; ends in a slash
        std::string AuthHOST;  // the auth server
    };
    struct PlatformConfig {
        std::string Version;  // version of the content, followed by the region's code: "1.0.3_US"
        std::string AIPlayerCount, HeadAssistRadius, BodyAssistRadius;
        std::string BuildVersion;  // newest version of the app
        std::string TableVersion;  // version of the data tables
    };

    eServicePlatform servicePlatform = eServicePlatform::mobile_aos;
    ServerURL serverURL;
    PlatformConfig platformConfig;
    LocalizingSystemManager localizing;

    // URL of the folder that holds the configuration of all regions. Set it before the first scene starts.
    static std::string& ConfigHost();

    void Init();  // called after the configuration is read: registers the auth server's address

    // Read the current region's values from the text of config.json. A missing value throws a JsonError.
    std::string ConfigValue(const std::string& json, const char* key) const;
    PlatformConfig ParsePlatformConfig(const std::string& json) const;

    // ---- the region ----

    static std::vector<RegionInfomation> GetRegionInfoList();
    const RegionInfomation* CurrentServiceRegion() const;  // null if no region has the current code
    bool IsRegionSelected() const;
    void SetServiceRegion(const std::string& cc);  // until the client quits, unless SaveRegionData() follows
    void SetupRegion();                            // restores the region that was saved on this device
    void SaveRegionData() const;
    static void ClearRegionData();

    // A web service that locates the device by its IP address and answers {"ip":"","country":"","cc":"BR"}.
    static std::string& GeoLocationUrl();
    engine::Coroutine GetIPInfo();  // guesses the region from the device's location, or from its language
    static std::string GetServiceRegionWithCC(const std::string& cc);  // the region that serves a country

    // ---- the language ----

    eLocalizing localizingType() const { return localizing.localizingType(); }
    std::string GetStringTableSuffix() const { return localizing.GetStringTableSuffix(); }

private:
    std::string _region;                       // code of the current region; empty until one is chosen
    std::optional<RegionInfomation> _current;  // the region with that code
};
