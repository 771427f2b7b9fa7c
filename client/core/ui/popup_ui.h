// A popup of the lobby with a yes button, and a no button if there is an action for it.
//
//     PopupUI::SetButtonCallback({this, &Lobby::Leave}, {});
//     // The text ids of the title and of the question:
//     LobbyScene::instance()->LoadContents_popup(eLoadContents::popup, "620,100815");
#pragma once

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/grid.h"

class PopupUI : public UiContents {
public:
    engine::Ref<UIButtonContainer> yesButton, noButton;
    engine::Ref<UILabelEx> title, notiText;
    engine::Ref<engine::Grid> buttonGrid;
    HAS_FIELDS(PopupUI)

    // Sets the actions of the popup that opens next.
    static void SetButtonCallback(engine::Handler<> yes, engine::Handler<> no);

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> onShowStart) override;
    bool Show() override;
    void Exit() override;

    virtual void OnClick_Yes();
    virtual void OnClick_No();
    void Close();

protected:
    virtual void OnBack();  // handles the back key like a press of "No", or of "Yes" if there is no "No"
    virtual void Init();
    virtual void InitButtons();
    virtual void SetPopupText();

private:
    void OnFrame() override;

    struct Actions;
    std::string _arguments;  // "popup", the text id of the title, and that of the text, separated by commas
    PopupManager::Token _issueToken;
};
