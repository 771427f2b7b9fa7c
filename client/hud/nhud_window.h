// What a player opens over his match. One at a time lies in front: the newest, for the others close. Escape,
// Enter and the pointer go by that one, and NHUDManager knows it; no window knows another.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDWindow : public NHUDBase {
public:
    enum class Kind {
        Overlay,   // he plays on meanwhile
        Choice,    // takes the pointer, as what follows
        Question,  // nothing else opens before it is answered,
        TextEntry  // but who writes goes on
    };
    const Kind kind;
    HAS_FIELDS(NHUDWindow)

    explicit NHUDWindow(Kind what = Kind::Overlay) : kind(what) {}

    virtual bool IsOpen() const { return UiRoot && UiRoot->IsActive(); }
    virtual void Close() { Hide(); }
    virtual void OnBack() { Close(); }  // Escape
    virtual bool CapturesKeys() const {
        return kind != Kind::Overlay;
    }  // or Enter and Tab open what is theirs

    void Show() override;
    void ShowOnKeyPress();
    void ExitWorld() override { Close(); }

protected:
    bool BringToFront();  // unless a question lies there
};
