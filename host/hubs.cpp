#include "host/hubs.h"

#include "client/net/protocol/return_type.h"

namespace host {

Hubs::Hubs(Timers& timers) : timers_(timers) {}

bool Hubs::Admits(const Connection&) { return true; }
void Hubs::Came(Connection&) {}
void Hubs::Left(Connection&) {}

std::optional<std::string> Hubs::Call(Connection&, std::string_view, std::string_view method,
                                      std::string_view) {
    if (!method.starts_with("FUNC_ANS_")) return std::nullopt;
    return "{\"RS\":" + std::to_string(eRtn_UnKnown_Protocol) + "}";
}

}  // namespace host
