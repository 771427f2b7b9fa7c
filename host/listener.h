// One port of this machine: files under "/", the hubs under "/hub". A thread of its own does all the work,
// the rules' and the timers' too.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>
#include <unordered_map>

#include "host/connection.h"
#include "host/limits.h"
#include "host/timers.h"

namespace host {

using Files = std::unordered_map<std::string, std::string>;  // content by name

// All files of a folder and the folders in it; names have no leading "/". Only these are ever served.
Files ReadFiles(const std::filesystem::path& folder);

class Listener {
public:
    // Throws if the port is taken. 0: any free one. `certificate`: a chain and its key (PEM), for https.
    explicit Listener(unsigned short port, const std::string& certificate = "");
    ~Listener();
    unsigned short Port() const;
    std::string Address() const;            // "127.0.0.1:8400"
    std::atomic<double> calendarAhead = 0;  // seconds, of the machine's

    // All three outlive it.
    void Start(const Files& files, HubHandler& rules, Timers& timers, const Limits& limits, Log log);

private:
    struct Work;
    std::unique_ptr<Work> work_;
};

}  // namespace host
