// Why there is no room for the player, in his words.
#pragma once

int JoinErrorTextID(int code);  // by what the server answered; -1 for all but the usual reasons
void ShowRoomError(int code);   // with its number, for whoever helps him
