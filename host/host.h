// The servers of the game on this machine: files, accounts, rooms. They work as long as this object lives.
//
//     host::Host host({.packed = build / "content", .data = home / "host"});
//     client.Start(host.Address());  // "http://127.0.0.1:41234/", the hubs are under "hub"
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "host/limits.h"

namespace host {

struct HostSettings {
    std::filesystem::path packed;  // what the packer made: files/ is served, host.json tells the rules
    std::filesystem::path data;    // accounts and all that they own; made if it isn't there
    unsigned short port = 0;       // 0: any free one
    Limits limits = {};
    Log log = {};  // none: to the standard error output
};

class Host {
public:
    explicit Host(HostSettings settings);  // throws if the port is taken or a folder can't be used
    ~Host();

    const std::string& Address() const;
    // Players are told so, whatever they ask; before, they see the seconds run.
    void CloseForMaintenance(bool on, int inSeconds = 0);
    int Players() const;             // in the lobby or in matches
    void Hang(bool on);              // does nothing more, as if its machine had stopped
    void SetCalendar(double ahead);  // seconds that it is, for whoever can't wait for tomorrow

private:
    struct Work;
    std::unique_ptr<Work> work_;
};

}  // namespace host
