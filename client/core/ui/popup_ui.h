// A popup page of the lobby with a yes and maybe a no.
//
//     PopupUI::SetButtonCallback({this, &Lobby::Leave}, {});
//     LobbyScene::instance()->LoadContents_popup(eLoadContents::popup, "620,100815");   // title and text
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

    static void SetButtonCallback(engine::Handler<> yes, engine::Handler<> no);  // of the next one

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;

    virtual void OnClick_Yes();
    virtual void OnClick_No();
    void Close();

protected:
    virtual void OnBack();  // what the back key means: no, or what only informs has been read
    virtual void Init();
    virtual void InitButtons();
    virtual void SetPopupText();

private:
    void OnFrame() override;

    struct Actions;
    std::string _texts;  // the mark of a popup, the title's number and the text's
    PopupManager::Token _issueToken;
};
