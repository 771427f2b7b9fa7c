#pragma once

#include <string>

namespace engine {

// Signed by itself, for one address; with its key, as PEM. Holds for two hours; `begins`: seconds from now.
std::string MakeCertificate(const std::string& address, int begins = -3600);

}  // namespace engine
