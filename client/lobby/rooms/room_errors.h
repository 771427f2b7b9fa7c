// Messages that tell the player why a request for a room has failed.
#pragma once

constexpr int kNoJoinErrorText = -1;

// Text id for the server's reason not to let the player into a room, or kNoJoinErrorText if there is no text
// for this code.
int JoinErrorTextID(int code);

// Tells the player in a short message why a request for a room has failed. `code` is the server's result
// code.
void ShowRoomError(int code);
