// Singletons that hold data of the account that is signed in. All of them are deleted before another account
// signs in, so that the next account gets no data of the previous one.
//
//     class RewardManager : public AccountSingleton<RewardManager> { ... };      RewardManager::Instance()
#pragma once

#include <memory>
#include <type_traits>
#include <typeindex>
#include <unordered_map>
#include <utility>

#include "engine/core/global_objects.h"

class AccountState {
public:
    // Returns the one instance of T for the account that is signed in. The first call creates it.
    template <class T>
    static T& Of() {
        using Deleter = std::conditional_t<std::is_base_of_v<engine::Object, T>, engine::OwnedDeleter,
                                           std::default_delete<T>>;
        std::shared_ptr<void>& instance = engine::GlobalObjects::Get<AccountState>()._instances[typeid(T)];
        if (!instance) instance = std::shared_ptr<T>(new T(), Deleter());
        return *static_cast<T*>(instance.get());
    }

    // Deletes all instances. The map is emptied first: a destructor may call Of(), which would otherwise
    // change the map while its instances are being deleted.
    static void Clear() { std::exchange(engine::GlobalObjects::Get<AccountState>()._instances, {}); }

private:
    std::unordered_map<std::type_index, std::shared_ptr<void>> _instances;
};

template <class T>
class AccountSingleton : public engine::Object {
public:
    static T& Instance() { return AccountState::Of<T>(); }
};
