#include "engine/assets/bundle_cache.h"

#include <algorithm>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/log.h"

namespace engine {

namespace {

// It becomes the name of a file.
bool IsHash(const BundleHash& text) {
    return text.size() == 32 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

}  // namespace

BundleCache::BundleCache(std::filesystem::path folder, Fetch fetch)
    : folder_(std::move(folder)), fetch_(std::move(fetch)) {}

// Names of bundles come from downloaded tables, so none becomes part of a path.
std::filesystem::path BundleCache::FolderOf(const std::string& bundle) const {
    return folder_ / HashOf(bundle);
}

bool BundleCache::Has(const std::string& bundle, const BundleHash& version) const {
    std::error_code none;
    return IsHash(version) && std::filesystem::exists(FolderOf(bundle) / version, none);
}

void BundleCache::Open(const std::string& bundle, const BundleHash& version, int priority,
                       Handler<std::shared_ptr<Bundle>> answer) {
    if (Has(bundle, version)) {
        auto open = Bundle::OpenFile(bundle, FolderOf(bundle) / version);
        if (open && Bundle::HashIn(open->Bytes()) == version) return answer(std::move(open));
        Log("bundle " + bundle + ": the copy kept here is damaged, so it is fetched again");
    }
    FetchWhole(bundle, version, priority, answer);
}

void BundleCache::Keep(const std::string& bundle, const BundleHash& version, int priority,
                       Handler<bool> answer) {
    if (Has(bundle, version)) return answer(true);
    FetchWhole(bundle, version, priority, [this, bundle, version, answer](const auto& fetched) {
        answer(fetched && Has(bundle, version));
    });
}

void BundleCache::FetchWhole(const std::string& bundle, const BundleHash& version, int priority,
                             std::function<void(std::shared_ptr<Bundle>)> answer) {
    if (!IsHash(version)) {
        Log("bundle " + bundle + ": no such version: " + version);
        return answer(nullptr);
    }
    const auto take = [self = Ref<BundleCache>(this), bundle, version,
                       answer](std::optional<std::string> bytes) {
        if (!self) return;
        if (!bytes) return answer(nullptr);
        if (Bundle::HashIn(*bytes) != version) {
            Log("bundle " + bundle + ": what came is not version " + version);
            return answer(nullptr);
        }
        auto open = Bundle::Open(bundle, std::move(*bytes));
        if (open) self->Store(bundle, version, open->Bytes());
        answer(std::move(open));
    };
    fetch_(bundle, version, priority, take);
}

void BundleCache::Store(const std::string& bundle, const BundleHash& version, std::string_view bytes) const {
    const auto folder = FolderOf(bundle);
    if (!WriteFile(folder / version, bytes, false)) return;
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator(folder, ignored))
        if (file.path().filename() != version) std::filesystem::remove(file.path(), ignored);
}

}  // namespace engine
