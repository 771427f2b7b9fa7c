// An HTTP server that sends files under "/", and connects clients to the hubs under "/hub". Its only thread
// also runs the game's rules and their timers.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <unordered_map>

#include "host/connection.h"
#include "host/limits.h"
#include "host/timers.h"

namespace host {

using Files = std::unordered_map<std::string, std::string>;  // content by name

// Reads all files of a folder and its subfolders. Names are relative to the folder. The server serves from
// memory, so that no request can reach other files of the disk.
Files ReadFiles(const std::filesystem::path& folder);

class HttpServer {
public:
    // `port` 0 is any free port. For https, `certificate` contains a chain and its private key (PEM). Throws
    // if the port is taken.
    explicit HttpServer(unsigned short port, const std::string& certificate = "");
    ~HttpServer();
    unsigned short Port() const;
    std::string Address() const;  // "127.0.0.1:8400"
    // Sets how many seconds the servers' date is ahead of the machine's. Tests call this on their own thread,
    // to see other days.
    void SetTestDateOffset(double seconds);

    // The first three arguments must outlive the server.
    void Start(const Files& files, HubHandler& handler, Timers& timers, const ServerSettings& settings,
               Log log);

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace host
