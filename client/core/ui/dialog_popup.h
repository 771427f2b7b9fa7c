// The dialogs of the lobby. The newest one shows first, and the others follow when it is closed. The class
// also knows which pages of the lobby are closed to players in this region.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/button.h"

class DialogPopup : public engine::Component {
public:
    enum eDialogType : int { Alert, Confirmation };

    static engine::Ref<DialogPopup> Instance();  // null outside the lobby

    engine::Ref<engine::SceneObject> _root, _alertBtns, _confimBtns;
    engine::Ref<UILabelEx> _title, _content;
    engine::Ref<engine::Button> _alertBtn, _confirmBtn, _cancelBtn;
    HAS_FIELDS(DialogPopup)

    void OnBack();  // handles the back key: confirms an alert, and cancels a question
    void OpenPopup(eDialogType type, std::string title, std::string content,
                   engine::Handler<> onConfirm = {});

    static std::vector<eLoadContents>& closeContentsList();  // pages that players can't open in this region
    static bool IsCloseContents(eLoadContents page);
    bool ContentsClose(eLoadContents page);  // like IsCloseContents, but also tells the player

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
    void CloseTopDialog();
    void Display();

    std::vector<DialogContent> _contentList;  // open dialogs; the last one is visible
};
