// Describes in words what a player's game shows, to compare it with the servers and with other players'
// games.
#pragma once

#include <string>

namespace QivServerCommon::LobbyProtocol {
struct RoomSimpleInfo;
}

// The player's experience, items, missions, friends and clan.
std::string DescribeAccount();

// What a room is called, how it is played and how many are in it, in one line. The servers know as much about
// a room.
std::string SummariseRoom(const QivServerCommon::LobbyProtocol::RoomSimpleInfo& room);

// The room in which the player waits for a match: its summary, and then a line for each player. Empty if the
// player isn't in such a room.
std::string DescribeRoom();

// Scores, players and objects of the match. Empty outside of matches and in matches against bots.
std::string DescribeMatch();

// Whether the screen shows a match, which the player may also watch.
bool IsInMatch();
