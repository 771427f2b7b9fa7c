// A part of the HUD that the player opens during a match, such as the menu, the chat or the scores. Opening a
// window closes the others. NHUDManager keeps track of the window in front, which gets Escape and Enter and
// decides whether the mouse pointer shows; windows don't know each other.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDWindow : public NHUDBase {
public:
    // Only the last two kinds, questions and text entries, can be open at the same time. Any other window
    // closes when another window opens. All windows except overlays show the mouse pointer.
    enum class Kind {
        Overlay,   // the player goes on playing, for example while the scores are shown
        Choice,    // a menu
        Question,  // no other window opens until the question is answered, except for a text entry
        TextEntry  // stays open beside a question, so that the player can finish writing
    };
    const Kind kind;
    HAS_FIELDS(NHUDWindow)

    explicit NHUDWindow(Kind windowKind = Kind::Overlay) : kind(windowKind) {}

    virtual bool IsOpen() const { return UiRoot && UiRoot->IsActive(); }
    virtual void Close() { Hide(); }
    virtual void OnBack() { Close(); }  // the player pressed Escape
    // Whether keys like Enter and Tab belong to this window, so that these keys open no other window.
    virtual bool CapturesKeys() const { return kind != Kind::Overlay; }

    void Show() override;
    void ShowOnKeyPress();  // does nothing while another window captures the keys
    void ExitWorld() override { Close(); }

protected:
    bool BringToFront();  // closes the other windows; false if an open question prevents that
};
