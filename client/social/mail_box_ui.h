// The player's mail and notes.
#pragma once

#include "client/core/ui/ui_contents.h"
#include "engine/net/hub_client.h"

class MailBoxUI : public UiContents {
public:
    static void FUNC_SYNC_NEW_MAIL(engine::HubProxy& hub, const engine::HubMessage& push);
};
