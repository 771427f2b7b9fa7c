// What the client knows of the account that is signed in. Whoever signs in next finds nothing of it.
//
//     class RewardManager : public AccountSingleton<RewardManager> { ... };      RewardManager::Instance()
#pragma once

#include <memory>
#include <type_traits>
#include <typeindex>
#include <unordered_map>
#include <utility>

#include "engine/core/process_state.h"

class AccountState {
public:
    template <class T>
    static T& Of() {
        using Delete =
            std::conditional_t<std::is_base_of_v<engine::Object, T>, engine::Bury, std::default_delete<T>>;
        std::shared_ptr<void>& state = engine::ProcessState::Of<AccountState>()._instances[typeid(T)];
        if (!state) state = std::shared_ptr<T>(new T(), Delete());
        return *static_cast<T*>(state.get());
    }
    static void Clear() { std::exchange(engine::ProcessState::Of<AccountState>()._instances, {}); }

private:
    std::unordered_map<std::type_index, std::shared_ptr<void>> _instances;
};

template <class T>
class AccountSingleton : public engine::Object {
public:
    static T& Instance() { return AccountState::Of<T>(); }
};
