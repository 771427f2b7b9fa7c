// Stands between a client and a server on this machine, and interrupts or slows down their connections.
#pragma once

#include <chrono>
#include <memory>

namespace engine {

class Relay {
public:
    explicit Relay(unsigned short serverPort);
    ~Relay();
    unsigned short Port() const;  // that clients connect to instead of the server's

    void CloseConnections();
    void KillConnections();            // they lose all data from now on, without being closed
    void CloseAfter(int bytes);        // closes the connection over which the server sends the last of them
    void RefuseConnections(bool on);   // closes new ones at once
    void DropServerData(bool on);      // what the server sends doesn't reach the clients
    std::size_t DroppedBytes() const;  // since DropServerData(true)

    // Delays each piece of data by a random time between these two. The order stays the same.
    void SetDelay(std::chrono::milliseconds min, std::chrono::milliseconds max);

private:
    struct Work;
    std::unique_ptr<Work> work_;
};

}  // namespace engine
