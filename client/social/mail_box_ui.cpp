/*
 * Marks "mail" in the lobby on each call, ignoring the message's content.
 */
#include "client/social/mail_box_ui.h"

#include "client/lobby/lobby_scene.h"

void MailBoxUI::FUNC_SYNC_NEW_MAIL(engine::HubProxy&, const engine::HubMessage&) {
    LobbyScene::AddNewEventIndicator("mail");
}
