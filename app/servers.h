// The servers of a data folder: who starts first runs them, the others on this machine find them.
#pragma once

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

#include "app/folder_lock.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "host/host.h"

inline std::unique_ptr<host::Host> OpenHost(const std::filesystem::path& packed,
                                            const std::filesystem::path& data, unsigned short port,
                                            host::Log log = {}) {
    return std::make_unique<host::Host>(host::HostSettings{
        .packed = packed, .data = data / "host", .port = port, .log = std::move(log)});
}

class Servers {
public:
    enum Kind { OfAPlayer, Lasting };  // those of a player end with the last game on them

    Servers(std::filesystem::path packed, std::filesystem::path data, Kind kind)
        : packed_(std::move(packed)), data_(std::move(data)), place_(data_ / "servers"), kind_(kind) {
        const auto openFile = [](const std::filesystem::path& path) {
            return open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        };
        games_ = openFile(data_ / "games");
        flock(games_, LOCK_SH);
        const FolderLock turn(data_);  // else he would find where those were last time that start right now
        file_ = openFile(place_);
        if (file_ < 0 || IsFree())
            Start();
        else if ((address = Read().address).empty())
            throw std::runtime_error("Another player's servers run, but " + place_.string() +
                                     " doesn't say where.");
    }
    ~Servers() {
        own.reset();  // first: whoever finds the file free may start his at once
        close(file_);
        close(games_);
    }
    Servers(const Servers&) = delete;
    Servers& operator=(const Servers&) = delete;

    std::unique_ptr<host::Host> own;  // none if another player runs them
    std::string address;

    // Whether another game plays on them. If none does, whoever starts now waits until these have gone.
    bool HaveGuests() const {
        return own->Players() > 0 || (flock(games_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK);
    }

    // Now and then: whoever ran them may have left.
    void TakeOver() {
        constexpr std::chrono::milliseconds kPause{500};
        const auto now = std::chrono::steady_clock::now();
        if (own || file_ < 0 || now < next_) return;
        next_ = now + kPause;
        const FolderLock turn(data_, FolderLock::Leaves);
        if (!turn.IsMine() || !IsFree()) return;
        if (Read().lasts) return void(flock(file_, LOCK_UN));  // they come back by themselves
        try {
            Start();
        } catch (const std::exception& error) {
            engine::Log(std::string("the servers can't be taken over: ") + error.what());
            flock(file_, LOCK_UN);
        }
    }

private:
    static constexpr unsigned short kPort = 8400;
    static constexpr const char* kLasts = " lasting";

    struct Entry {
        std::string address;
        bool lasts = false;
    };
    Entry Read() const {
        std::string text = engine::ReadFile(place_).value_or("");
        const bool lasts = text.ends_with(kLasts);
        if (lasts) text.resize(text.size() - std::string_view(kLasts).size());
        return {std::move(text), lasts};
    }

    bool IsFree() const { return flock(file_, LOCK_EX | LOCK_NB) == 0; }

    // Where they were before, if that can be: games that still run look for them there.
    std::unique_ptr<host::Host> OpenWhereTheyWere() const {
        const std::string before = Read().address;
        const auto colon = before.rfind(':');
        const int known = colon == std::string::npos ? 0 : std::atoi(before.c_str() + colon + 1);
        for (const int port : {known, int(kPort)}) try {
                if (port > 0 && port < 0x10000)
                    return OpenHost(packed_, data_, static_cast<unsigned short>(port));
            } catch (const std::exception&) {
                continue;  // it may be the port
            }
        auto host = OpenHost(packed_, data_, 0);
        std::fprintf(stderr, "Another program uses port %d, so the game's servers are at %s instead.\n",
                     kPort, host->Address().c_str());
        return host;
    }

    void Start() {
        own = OpenWhereTheyWere();
        address = own->Address();
        const std::string entry = address + (kind_ == Lasting ? kLasts : "");
        const auto size = static_cast<ssize_t>(entry.size());
        const bool isTold =
            pwrite(file_, entry.data(), entry.size(), 0) == size && ftruncate(file_, size) == 0;
        if (!isTold) engine::Log("other players on this machine won't find the servers: " + place_.string());
    }

    const std::filesystem::path packed_, data_, place_;
    const Kind kind_;
    int file_;   // whoever runs them holds it
    int games_;  // all that use them share it
    std::chrono::steady_clock::time_point next_;
};
