// A client without graphics, for random matches: it knows what the servers tell it, and does what a player's
// client does.
#pragma once

#include <map>
#include <memory>

#include "client/net/protocol/game_protocol.h"
#include "host/room.h"
#include "tests/host/match/client_view.h"
#include "tests/host/offline_host.h"

// Fields of a message, as JSON.
inline std::string VectorField(const char* name, const glm::vec3& value) {
    return std::string("\"") + name + "\":{\"x\":" + std::to_string(value.x) +
           ",\"y\":" + std::to_string(value.y) + ",\"z\":" + std::to_string(value.z) + "}";
}
inline std::string NumberField(const char* name, int value) {
    return std::string("\"") + name + "\":" + std::to_string(value);
}

struct SimulatedClient {
    using MatchPhase = QivServerCommon::GameProtocol::MatchPhase;
    enum class State { Away, Loading, InMatch };  // Loading: joins the running match

    SimulatedClient(OfflineHost& host, const std::string& name)
        : name(name), host(host), player(std::make_unique<OfflineHost::TestPlayer>(host, name)) {}

    std::string Call(const std::string& method, const std::string& fields = "\"x\":0") {
        return player->CallGame(method, fields);
    }
    bool HandlePushes(double now) {  // returns whether there were any
        if (now < view.stalledUntil) return false;
        player->game.isStalled = false;
        const auto pushes = std::exchange(player->game.pushes, {});
        for (const std::string& push : pushes) {
            if (state != State::InMatch) continue;
            view.HandlePush(push, now);
            if (push == "SYNC_ROUND_START {}" && view.LocalPlayer()->team != host::kObserverTeam)
                EXPECT_TRUE(view.IsAlive()) << name << " didn't spawn for the round";
            if (push.starts_with("SYNC_FORCED_EXIT") || view.phase == MatchPhase::Over) state = State::Away;
            if (push.starts_with("SYNC_RESPAWN ") &&
                TestHost::FindJsonValue(push, "charIndex") == std::to_string(view.localIndex))
                OnRespawn();
            if (push.starts_with("SYNC_PLAYER_IN ") &&
                TestHost::FindJsonValue(push, "charIndex") == std::to_string(view.localIndex))
                SetWeapons(engine::FromJson<QivServerCommon::GameProtocol::SYNC_PLAYER_IN>(
                               push.substr(push.find(' ')))
                               .equipWeaponInfos);
        }
        return !pushes.empty();
    }
    void SetWeapons(const std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>& weapons) {
        startingWeapons.clear();
        for (const auto& weapon : weapons) startingWeapons[weapon.ES] = weapon.WID;
        weaponsBySlot = startingWeapons;
    }
    void OnRespawn() {
        weaponsBySlot = startingWeapons;
        if (!weaponsBySlot.empty()) SelectSlot(weaponsBySlot.begin()->first);
    }
    void SelectSlot(int slot) {
        activeSlot = slot;
        Call("UPDATE_CHANGE_WEAPON_SLOT", NumberField("slot", slot));
    }
    ClientView::PlayerState& Self() { return view.players.at(view.localIndex); }

    const std::string name;
    OfflineHost& host;
    std::unique_ptr<OfflineHost::TestPlayer> player;
    State state = State::Away;
    bool mayReturn = false;     // was disconnected, and may return
    bool staysAway = false;     // doesn't return, although the others wait
    double disconnectedAt = 0;  // when the connection was lost
    int disconnects = 0, team = 0;
    ClientView view;
    std::map<int, int> startingWeapons;  // by slot: what the player has brought
    std::map<int, int> weaponsBySlot;    // what he has now
    int activeSlot = 0;
};
