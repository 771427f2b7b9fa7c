// The game's servers on this machine. They run as long as this object exists.
//
//     host::Host host({.packedContent = build / "content", .dataFolder = home / "host"});
//     client.Start(host.Address());  // "http://127.0.0.1:41234/", the hubs are under "hub"
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "host/limits.h"

namespace host {

struct HostSettings {
    // The folder of the packed content: its subfolder "files" is served to clients, and its file "host.json"
    // contains the tables that the servers need, for example of items, maps and prices.
    std::filesystem::path packedContent;
    std::filesystem::path dataFolder;  // the accounts database; the folder is created if it doesn't exist
    unsigned short port = 0;           // 0: any free port
    ServerSettings limits = {};
    Log log = {};  // null: prints to the standard error output
};

class Host {
public:
    explicit Host(HostSettings settings);  // throws if the port is taken or a folder can't be used
    ~Host();

    const std::string& Address() const;
    // Closes the servers after a countdown that players see, or at once. Players who call a closed server are
    // told that it is closed for maintenance.
    void SetMaintenance(bool isClosed, int inSeconds = 0);
    int PlayerCount() const;           // how many are in the lobby or in matches
    void SetFrozen(bool isFrozen);     // stops answering, as if the servers' machine had crashed
    void SetDateOffset(double ahead);  // moves the servers' date by so many seconds, to test other days

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace host
