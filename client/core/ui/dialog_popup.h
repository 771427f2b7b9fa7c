// The lobby's dialogs, the newest on top, and which pages are closed.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/button.h"

class DialogPopup : public engine::Component {
public:
    enum eDialogType : int { Alert, Confirmation };

    static engine::Ref<DialogPopup> Instance();  // none outside the lobby

    engine::Ref<engine::SceneObject> _root, _alertBtns, _confimBtns;
    engine::Ref<UILabelEx> _title, _content;
    engine::Ref<engine::Button> _alertBtn, _confirmBtn, _cancelBtn;
    HAS_FIELDS(DialogPopup)

    void OnBack();  // closes an alert, and cancels a question
    void OpenPopup(eDialogType type, std::string title, std::string content, engine::Handler<> callBack = {});

    static std::vector<eLoadContents>& closeContentsList();
    static bool IsCloseContents(eLoadContents contents);
    bool ContentsClose(eLoadContents _value);  // says so to the player, if it is

private:
    struct DialogContent {
        eDialogType Type;
        std::string Title, Content;
        engine::Handler<> ConfirmmCallBack;
    };

    void OnCreated() override;
    void OnStart() override;
    void OnConfirmClick();
    void OnCancelClick();
    void Display();

    std::vector<DialogContent> _contentList;  // the last one is on screen
};
