// Settings of all network connections. Tests change them.
#pragma once

#include <chrono>
#include <string>

namespace engine {

struct NetSettings {
    std::string trustedCertificates;   // PEM; trusted in addition to the system's certificate authorities
    int maxDownloads = 16;             // that run at once; the others wait
    double minDownloadSpeed = 25'000;  // bytes per second for each download; if it's less, fewer run at once
    std::chrono::milliseconds connectTimeout{10'000};
    std::chrono::milliseconds readTimeout{30'000};        // without a byte from the server
    std::chrono::milliseconds hubConnectTimeout{20'000};  // for all attempts to connect to a hub together
    std::chrono::milliseconds keepAliveTimeout{
        8'000};  // without a sign of life: the connection is probably dead

    static NetSettings& Instance();
};

}  // namespace engine
