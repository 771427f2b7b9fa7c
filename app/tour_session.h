// The game of one player in a tour, in which the program plays by itself. Besides touches and texts, the
// tour's steps can name actions and conditions, which this class adds.
#pragma once

#include <cstdio>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "app/auto_player.h"
#include "app/game_session.h"
#include "app/tour_conditions.h"
#include "engine/input/keys.h"
#include "tools/json_node.h"
#include "tools/tour.h"

class TourSession {
public:
    // Starts the game. `profile` is the folder of the player's files, and `phoneScreen` the screen of the
    // phone that the tour imitates.
    TourSession(tools::Tour& tour, const std::filesystem::path& content, std::filesystem::path packedContent,
                std::filesystem::path profile, std::string serverUrl, const PhoneScreen& phoneScreen = {})
        : tour_(tour),
          phoneScreen_(phoneScreen),
          packedContent_(std::move(packedContent)),
          profile_(std::move(profile)),
          serverUrl_(std::move(serverUrl)) {
        Restart();
        tour.program = [this]() -> engine::Program& { return game_->Program(); };
        tour.print = [](const std::string& line) {
            std::printf("%s\n", line.c_str());
            std::fflush(stdout);
        };
        tour.actions["restart"] = [this] { Restart(); };
        AddActivities();
        AddWeapons(content);
        AddConditions();
    }

private:
    // Starts the game afresh, as if the player had closed and opened it.
    void Restart() {
        game_.reset();
        game_.emplace(
            packedContent_, profile_, serverUrl_, engine::Window::Headless,
            [this](const std::string& line) { tour_.Log(line); }, phoneScreen_);
    }

    // Adds the actions that start an activity of the player in a match. The activity lasts until the next one
    // is started.
    void AddActivities() {
        using Activity = AutoPlayer::Activity;
        const struct {
            const char* action;
            Activity activity;
        } activities[] = {{"fight", Activity::Fight},
                          {"fight well", Activity::FightWell},
                          {"meet them", Activity::Meet},
                          {"plant the bomb", Activity::Plant},
                          {"defuse the bomb", Activity::Defuse},
                          {"open boxes", Activity::Collect},
                          {"stand still", Activity::Stand}};
        for (const auto& [action, activity] : activities)
            tour_.actions[action] = [activity] { AutoPlayer::StartActivity(activity); };

        const struct {
            const char *action, *object;
            int key;
        } uses[] = {{"climb a ladder", "ladder", 'w'},
                    {"move the crane", "crane switch", 'e'},
                    {"blow up a barrel", "fuel barrel", engine::keys::Mouse0},
                    {"go through the turnstile", "turnstile", 'w'},
                    {"go through a door", "swing doors", 'w'},
                    {"take a can", "vending machine", 'e'}};
        for (const auto& [action, object, key] : uses)
            tour_.actions[action] = [object, key] { AutoPlayer::StartActivity(Activity::Use, object, key); };
        tour_.actions["look at the crane"] = [] { AutoPlayer::StartActivity(Activity::Watch, "load"); };
        tour_.actions["send the bots away"] = [] { AutoPlayer::RemoveBots(); };
    }

    // Adds an action for each file in content/weapons: "hold rifle". With these actions, a tour takes
    // screenshots of every weapon.
    void AddWeapons(const std::filesystem::path& content) {
        for (const auto& file : std::filesystem::directory_iterator(content / "weapons")) {
            const double id = tools::ParseSource(file.path(), tools::ReadFile(file.path())).Number("itemId");
            const int item = static_cast<int>(id);
            tour_.actions["hold " + file.path().stem().string()] = [item] {
                AutoPlayer::PresentWeapon(item);
            };
        }
    }

    // Adds the conditions that a step can wait for with "conditionToMeet".
    void AddConditions() {
        auto& conditions = tour_.conditions;
        conditions["an enemy is visible"] = [this] { return conditions_.IsEnemyVisible(); };
        conditions["the world is visible"] = [this] { return conditions_.IsWorldVisible(); };
        conditions["the player is spectating"] = [this] { return conditions_.IsSpectating(); };
        conditions["the player is at a ladder's top"] = [] { return TourConditions::IsAtLadderTop(); };
        conditions["the load is lowered"] = [this] { return conditions_.IsLoadLowered(); };
    }

    tools::Tour& tour_;
    const PhoneScreen phoneScreen_;
    const std::filesystem::path packedContent_, profile_;
    const std::string serverUrl_;
    std::optional<GameSession> game_;
    TourConditions conditions_{[this] {
        tour_.RunFrame();
        return game_->Program().Screenshot();
    }};
};
