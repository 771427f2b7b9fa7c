// Settings of all network connections. Tests change them.
#pragma once

#include <chrono>
#include <string>

namespace engine {

struct NetSettings {
    std::string trustedCertificates;   // PEM; trusted in addition to the system's certificate authorities
    int maxDownloads = 16;             // how many downloads run at once; the others wait
    double minDownloadSpeed = 25'000;  // bytes per second for each download; if it's less, fewer run at once
    std::chrono::milliseconds connectTimeout{10'000};
    std::chrono::milliseconds readTimeout{30'000};  // how long the server may send nothing during a request
    std::chrono::milliseconds hubConnectTimeout{20'000};  // for all attempts to connect to a hub together
    // If the other machine is silent for this time, although it should answer keep-alive packets, the
    // connection is probably dead.
    std::chrono::milliseconds keepAliveTimeout{8'000};

    static NetSettings& Instance();
};

}  // namespace engine
