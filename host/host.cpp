#include "host/host.h"

#include <algorithm>
#include <optional>

#include "engine/core/cipher.h"
#include "engine/core/log.h"
#include "engine/core/text.h"
#include "host/http_server.h"
#include "host/hubs.h"
#include "host/rate_limiter.h"

namespace fs = std::filesystem;

namespace host {

namespace {

// Numbers of the lobby's pages that are closed, for example "8,9". config.json must have this entry even if
// no page is closed, because otherwise clients close some pages by themselves.
constexpr const char* kClosedContents = "";

// Returns a version that changes when any file changes, so that clients load the files again.
std::string ContentVersion(const Files& files) {
    std::vector<std::string> names;
    for (const auto& [name, bytes] : files) names.push_back(name);
    std::ranges::sort(names);
    std::string namesAndHashes;
    for (const auto& name : names) namesAndHashes += name + engine::HashHex(files.at(name));
    return engine::HashHex(namesAndHashes).substr(0, 8);
}

// Returns config.json, which tells clients where everything is. It can't be packed with the other files,
// because it contains the address of the servers. A new version makes clients load the tables and bundles
// again. Clients look up the platform AOS (Android) and their country in config.json.
std::string Configuration(const Files& files, const std::string& address) {
    const std::string region = engine::Format(
        R"("production":{"Host":"{0}hub","ResourcePath":"{0}","Version":"{1}","TableVersion":"{1}","BinaryVersion":"1.0.0","ClosedContents":"{2}"})",
        address, ContentVersion(files), kClosedContents);
    return R"({"AOS":{"US":{)" + region + R"(},"BR":{)" + region + "}}}";
}

}  // namespace

struct Host::Impl {
    // Starts the servers: loads the files that clients download, adds the configuration that tells clients
    // the servers' address, creates the hubs, which handle the clients' calls, and starts to listen.
    explicit Impl(HostSettings settings)
        : files(ReadFiles(settings.packedContent / "files")),
          httpServer(settings.port),
          address("http://" + httpServer.Address() + "/") {
        if (!settings.log)
            settings.log = [](const std::string& line) { engine::LogToStderr("host: " + line); };
        files["config.json"] = Configuration(files, address);
        const Log log = LimitRepeatedLines(std::move(settings.log));
        hubs.emplace(settings.packedContent, settings.dataFolder, address + "hub", timers, log);
        httpServer.Start(files, *hubs, timers, settings.limits, log);
    }

    // Returns a log that drops lines which are repeated too often. Clients can cause the same error again and
    // again, and would otherwise fill the disk.
    Log LimitRepeatedLines(Log log) {
        return [this, writeLine = std::move(log)](const std::string& line) {
            // Each line may be written ten times at once, and then once a minute.
            constexpr RateLimit kRepeatedLineLimit{.burst = 10, .secondsPerUse = 60};
            const bool isWithinLimit = logLimiter.TryConsume(kRepeatedLineLimit, line);
            if (isWithinLimit) writeLine(line);
        };
    }

    Files files;
    Timers timers;
    RateLimiter logLimiter{timers};
    std::optional<Hubs> hubs;
    HttpServer httpServer;  // after the members that its thread uses, so that it ends first
    const std::string address;
};

Host::Host(HostSettings settings) : impl_(std::make_unique<Impl>(std::move(settings))) {}
Host::~Host() { SetFrozen(false); }

void Host::SetMaintenance(bool isClosed, int inSeconds) {
    impl_->hubs->GetAnnouncements().CloseIn(isClosed ? inSeconds : 0);
    impl_->hubs->isClosed = isClosed && inSeconds <= 0;
}
int Host::PlayerCount() const { return impl_->hubs->GetAnnouncements().PlayerCount(); }
void Host::SetFrozen(bool isFrozen) {
    impl_->hubs->isFrozen = isFrozen;
    impl_->hubs->isFrozen.notify_all();
}
void Host::SetDateOffset(double ahead) { impl_->httpServer.SetTestDateOffset(ahead); }
const std::string& Host::Address() const { return impl_->address; }

}  // namespace host
