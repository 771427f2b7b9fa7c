// A player's connection to the servers, which a test interrupts in different ways.
#pragma once

#include <random>

#include "tests/engine/net/relay.h"

class UnreliableConnection {
public:
    // All connections that the game opens from now on go through this object.
    explicit UnreliableConnection(unsigned short serverPort);
    ~UnreliableConnection();
    UnreliableConnection(const UnreliableConnection&) = delete;

    void CauseRandomFault(std::minstd_rand& random);
    void Interrupt(double seconds);  // in the game's time
    void Update();                   // ends an interruption that is over; call this in each frame
    void Restore();                  // ends an interruption at once

    // Whether the game can reach the servers. After a connection has died silently, this is false until the
    // game must have noticed it.
    bool IsWorking() const;

private:
    engine::Relay relay_;
    bool isInterrupted_ = false;
    double interruptionEnd_ = 0;  // in GameSeconds()
    double noticeTime_ = 0;       // in GameSeconds(): when the game has noticed that its connection was dead
};
