#pragma once

#include <string>

namespace engine {

// Signed by itself, for one address; with its key, as PEM.
std::string MakeCertificate(const std::string& address);

}  // namespace engine
