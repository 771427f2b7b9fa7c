// The game's servers on this machine. The first program that starts on a data folder runs the servers, and
// all later programs connect to them. When the first program ends, one of the others takes the servers over.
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

// Starts the servers at a port, or at any free one if it is 0. Throws if another program uses the port.
inline std::unique_ptr<host::Host> StartServers(const std::filesystem::path& packedContent,
                                                const std::filesystem::path& data, unsigned short port,
                                                host::Log log = {}) {
    return std::make_unique<host::Host>(host::HostSettings{
        .packedContent = packedContent, .dataFolder = data / "host", .port = port, .log = std::move(log)});
}

class Servers {
public:
    enum Lifetime {
        // The servers run until the last game has ended. If the game that runs them ends earlier, another
        // game starts them again.
        UntilLastGameEnds,
        // The servers run until somebody stops them. Games then wait until somebody starts the servers again.
        Permanent
    };

    // Starts the servers, or finds the address of those that another program runs.
    Servers(std::filesystem::path packedContent, std::filesystem::path data, Lifetime lifetime)
        : packedContent_(std::move(packedContent)),
          data_(std::move(data)),
          addressPath_(data_ / "servers"),
          lifetime_(lifetime) {
        gamesFile_ = OpenLockFile(data_ / "games");
        flock(gamesFile_, LOCK_SH);
        // Without this lock, a second program that starts now could read the address of the last run.
        const FolderLock lock(data_);
        addressFile_ = OpenLockFile(addressPath_);
        if (addressFile_ < 0 || LockAddressFile()) {
            Start();
            return;
        }
        address = ReadAddressFile().address;
        if (address.empty())
            throw std::runtime_error("Another program runs the servers, but their address isn't in " +
                                     addressPath_.string() + ".");
    }
    ~Servers() {
        // Before the lock is released, because the next program may start its servers at once.
        localServers.reset();
        close(addressFile_);
        close(gamesFile_);
    }
    Servers(const Servers&) = delete;
    Servers& operator=(const Servers&) = delete;

    std::unique_ptr<host::Host> localServers;  // null if another program runs the servers
    std::string address;

    bool AreInThisProcess() const { return localServers != nullptr; }

    // Whether other games use the servers of this program. If none does, this program keeps an exclusive
    // lock, so that a game which starts now waits until these servers have ended.
    bool HasOtherGames() const {
        if (localServers->PlayerCount() > 0) return true;
        return flock(gamesFile_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    }

    // Starts the servers here if the program that ran them has ended. Call this regularly.
    void TakeOverIfAbandoned() {
        constexpr std::chrono::milliseconds kInterval{500};
        const auto now = std::chrono::steady_clock::now();
        if (localServers || addressFile_ < 0 || now < nextCheck_) return;
        nextCheck_ = now + kInterval;
        const FolderLock lock(data_, FolderLock::TryOnce);
        // The program that runs the servers keeps the address file locked.
        if (!lock.IsLocked() || !LockAddressFile()) return;
        // Games don't replace permanent servers, but wait until somebody starts them again.
        if (ReadAddressFile().isPermanent) {
            UnlockAddressFile();
            return;
        }
        try {
            Start();
        } catch (const std::exception& error) {
            engine::Log(std::string("can't take over the servers: ") + error.what());
            UnlockAddressFile();
        }
    }

private:
    static constexpr unsigned short kDefaultPort = 8400;
    // Follows the address in the address file if the servers are permanent.
    static constexpr std::string_view kPermanentMark = " lasting";

    struct AddressEntry {
        std::string address;
        bool isPermanent = false;
    };

    static int OpenLockFile(const std::filesystem::path& path) {
        return open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    }
    // The program that runs the servers holds this lock. Returns false if another program already holds it.
    bool LockAddressFile() const { return flock(addressFile_, LOCK_EX | LOCK_NB) == 0; }
    void UnlockAddressFile() const { flock(addressFile_, LOCK_UN); }

    AddressEntry ReadAddressFile() const {
        std::string text = engine::ReadFile(addressPath_).value_or("");
        const bool isPermanent = text.ends_with(kPermanentMark);
        if (isPermanent) text.resize(text.size() - kPermanentMark.size());
        return {std::move(text), isPermanent};
    }

    // Returns the port that the servers had in the last run, or 0. Games that still run reconnect to that
    // port.
    int LastPort() const {
        const std::string address = ReadAddressFile().address;
        const std::size_t colon = address.rfind(':');
        return colon == std::string::npos ? 0 : std::atoi(address.c_str() + colon + 1);
    }

    // Starts the servers at the port of the last run, otherwise at the default port, otherwise at any free
    // one.
    std::unique_ptr<host::Host> StartServersAtKnownPort() const {
        for (const int port : {LastPort(), int(kDefaultPort)}) {
            if (port <= 0 || port >= 0x10000) continue;
            try {
                return StartServers(packedContent_, data_, static_cast<unsigned short>(port));
            } catch (const std::exception&) {  // probably another program uses the port
            }
        }
        auto host = StartServers(packedContent_, data_, 0);
        std::fprintf(stderr, "Another program uses port %d, so the game's servers are at %s instead.\n",
                     kDefaultPort, host->Address().c_str());
        return host;
    }

    // Starts the servers in this program, and writes their address into the file where other programs look
    // for it.
    void Start() {
        localServers = StartServersAtKnownPort();
        address = localServers->Address();
        std::string entry = address;
        if (lifetime_ == Permanent) entry += kPermanentMark;
        const auto size = static_cast<ssize_t>(entry.size());
        const bool isWritten =
            pwrite(addressFile_, entry.data(), entry.size(), 0) == size && ftruncate(addressFile_, size) == 0;
        if (!isWritten)
            engine::Log("other players on this machine won't find the servers: can't write " +
                        addressPath_.string());
    }

    const std::filesystem::path packedContent_, data_, addressPath_;
    const Lifetime lifetime_;
    int addressFile_;  // locked by the program that runs the servers
    int gamesFile_;    // shared lock of all programs that use the servers
    std::chrono::steady_clock::time_point nextCheck_;
};
