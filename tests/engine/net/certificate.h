#pragma once

#include <string>

namespace engine {

// Returns a self-signed certificate for an IP address, and its private key, as PEM. It is valid for two hours
// that begin `startsIn` seconds from now.
std::string MakeCertificate(const std::string& address, int startsIn = -3600);

}  // namespace engine
