// How well bots move, see and shoot at each difficulty level.
#pragma once

#include <array>

struct BotLevelInfo {
    // Speeds are in metres per second, distances in metres.
    float WalkMoveSpeed = 3;
    float RunMoveSpeed = 5.5f;
    float AttackRange = 20;  // how far a bot sees enemies
    float Accuracy = 30;     // percent of bursts that hit
    float ViewAngle = 55;    // degrees from the centre to the edge of a bot's field of view

    // The smallest and largest possible values. Bots choose one between them by chance.
    std::array<float, 2> ReactionRate{0.4f, 0.65f};  // seconds before the first burst
    std::array<float, 2> AttackSpeed{0.3f, 0.7f};    // seconds between bursts
    std::array<float, 2> ShootCount{1, 3};           // shots per burst; the largest value is excluded
};

class BotLevelTableMgr {
public:
    static void LoadDataFromJson();
    static const BotLevelInfo* GetBotLevelInfo(int level);  // null for an unknown level
};

// The values of one bot's level, with functions that choose random values for its next action.
struct BotLevelTable : BotLevelInfo {
    void SetLevel(int level);  // keeps the current values if the level is unknown

    float RandomReactionTime() const;        // seconds before the first burst
    float RandomPauseBetweenBursts() const;  // seconds
    float GetRandReactionRate() const { return RandomReactionTime(); }
    float GetRandAttackSpeed() const { return RandomPauseBetweenBursts(); }
    int GetRandShootCount() const;   // shots of the next burst
    bool RandAttackSuccess() const;  // whether the next burst hits
};
