// Messages that tell the player why a request for a room has failed.
#pragma once

// Text id for the server's reason not to let the player into a room, or `fallback` if there is no text for
// this code.
int JoinErrorTextID(int code, int fallback);

// Tells the player in a short message why a request for a room has failed. `code` is the server's result
// code.
void ShowRoomError(int code);
