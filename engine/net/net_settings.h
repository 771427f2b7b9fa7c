// What holds for every connection. The program's start and tests set it.
#pragma once

#include <chrono>
#include <string>

namespace engine {

struct NetSettings {
    bool plainAnywhere = false;  // unencrypted to other machines too, not only to this one
    std::string authorities;     // certificates (PEM) to trust beside the system's
    int downloads = 16;          // at once; the others wait
    double slowFile = 25'000;    // bytes a second: rather than slower ones, fewer come at once
    std::chrono::milliseconds connectWait{10'000};
    std::chrono::milliseconds readWait{30'000};  // without a byte
    std::chrono::milliseconds hubWait{20'000};   // for a hub that can't be reached yet
    std::chrono::milliseconds doubt{8'000};      // of silence, until a line may be a dead one

    static NetSettings& Now();
};

}  // namespace engine
