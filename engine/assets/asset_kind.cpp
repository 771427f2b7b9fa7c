/*
 * Maps each kind's name to the function that reads its bytes.
 */
#include "engine/assets/asset_kind.h"

#include <map>

namespace engine {

namespace {

std::map<std::string_view, AssetReader>& AssetReaders() {
    // The keys only refer to their text, which must outlive the map.
    static std::map<std::string_view, AssetReader> readers;  // by kind
    return readers;
}

}  // namespace

// If the kind already exists, its first reader stays and the result is false.
bool AddAssetKind(std::string_view kind, AssetReader reader) {
    return AssetReaders().emplace(kind, reader).second;
}

AssetReader FindAssetReader(std::string_view kind) {
    const auto found = AssetReaders().find(kind);
    return found == AssetReaders().end() ? nullptr : found->second;
}

}  // namespace engine
