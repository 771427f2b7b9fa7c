// Messages that tell the player why a request for a room has failed.
#pragma once

// Text id for the server's reason not to let the player into a room. -1 if there is no text for this code.
int JoinErrorTextID(int code);

// Shows the reason in a short message.
void ShowRoomError(int code);
