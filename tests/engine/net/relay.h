// Stands between a client and a server on this machine, and interrupts or slows down their connections.
#pragma once

#include <chrono>
#include <memory>

namespace engine {

class Relay {
public:
    explicit Relay(unsigned short serverPort);
    ~Relay();
    unsigned short Port() const;  // clients connect to this port instead of the server's

    void CloseConnections();
    // All current connections stay open, but no data passes through them any more.
    void KillConnections();
    // When the server has sent this number of bytes, the connection with the last of them is closed.
    void CloseAfter(int bytes);
    void RefuseConnections(bool on);   // closes new connections at once
    void DropServerData(bool on);      // data from the server doesn't reach the clients any more
    std::size_t DroppedBytes() const;  // since the last DropServerData(true)

    // Delays each piece of data by a random time between these two. The order stays the same.
    void SetDelay(std::chrono::milliseconds min, std::chrono::milliseconds max);

private:
    struct Work;
    std::unique_ptr<Work> work_;
};

}  // namespace engine
