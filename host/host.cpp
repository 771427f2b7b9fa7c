#include "host/host.h"

#include <algorithm>
#include <optional>

#include "engine/core/cipher.h"
#include "engine/core/log.h"
#include "engine/core/text.h"
#include "host/hubs.h"
#include "host/listener.h"
#include "host/rate_limiter.h"

namespace fs = std::filesystem;

namespace host {

namespace {

// Pages of the lobby that are not ready, by number: "8,9". Without this list clients take some for closed.
constexpr const char* kClosedContents = "";

// The one file that only the host can write: where everything is. A new version of the tables or bundles
// makes clients fetch them again.
std::string Configuration(const Files& files, const std::string& address) {
    std::vector<std::string> names;
    for (const auto& [name, bytes] : files) names.push_back(name);
    std::sort(names.begin(), names.end());
    std::string all;
    for (const auto& name : names) all += name + engine::HashOf(files.at(name));
    const std::string version = engine::HashOf(all).substr(0, 8);

    const std::string region = engine::Format(
        R"("production":{"Host":"{0}hub","ResourcePath":"{0}","Version":"{1}","TableVersion":"{1}","BinaryVersion":"1.0.0","ClosedContents":"{2}"})",
        address, version, kClosedContents);
    return R"({"AOS":{"US":{)" + region + R"(},"BR":{)" + region + "}}}";
}

}  // namespace

struct Host::Work {
    explicit Work(HostSettings settings)
        : files(ReadFiles(settings.packed / "files")),
          listener(settings.port),
          address("http://" + listener.Address() + "/") {
        if (!settings.log) settings.log = [](const std::string& line) { engine::PrintLine("host: " + line); };
        files["config.json"] = Configuration(files, address);
        // Strangers can make the servers complain, and a log fills the disk.
        const Log log = [this, say = std::move(settings.log)](const std::string& line) {
            constexpr RateLimit kSame{.burst = 10, .interval = 60};
            if (lines.TryConsume(kSame, line)) say(line);
        };
        hubs.emplace(settings.packed, settings.data, address + "hub", timers, log);
        listener.Start(files, *hubs, timers, settings.limits, log);
    }

    Files files;
    Timers timers;
    RateLimiter lines{timers};
    std::optional<Hubs> hubs;
    Listener listener;  // ends before all that it uses
    const std::string address;
};

Host::Host(HostSettings settings) : work_(std::make_unique<Work>(std::move(settings))) {}
Host::~Host() { Hang(false); }

void Host::CloseForMaintenance(bool on, int inSeconds) {
    work_->hubs->Announcer().CloseIn(on ? inSeconds : 0);
    work_->hubs->isClosed = on && inSeconds <= 0;
}
int Host::Players() const { return work_->hubs->Announcer().Listeners(); }
void Host::Hang(bool on) {
    work_->hubs->hangs = on;
    work_->hubs->hangs.notify_all();
}
void Host::SetCalendar(double ahead) { work_->listener.calendarAhead = ahead; }
const std::string& Host::Address() const { return work_->address; }

}  // namespace host
