#include "engine/assets/asset_kind.h"

#include <map>

namespace engine {

namespace {

std::map<std::string_view, ReadAsset>& Kinds() {
    static std::map<std::string_view, ReadAsset> kinds;
    return kinds;
}

}  // namespace

bool AddAssetKind(std::string_view kind, ReadAsset read) { return Kinds().emplace(kind, read).second; }

ReadAsset FindAssetKind(std::string_view kind) {
    const auto found = Kinds().find(kind);
    return found == Kinds().end() ? nullptr : found->second;
}

}  // namespace engine
