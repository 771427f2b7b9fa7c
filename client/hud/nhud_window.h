// What a player opens over his match. One at a time lies in front: the newest, for the others close. Escape,
// Enter and the pointer go by that one, and NHUDManager knows it; no window knows another.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDWindow : public NHUDBase {
public:
    enum class Kind {
        Glance,    // he plays on meanwhile
        Choice,    // takes the pointer, as what follows
        Question,  // nothing else opens before it is answered,
        Writing    // but who writes goes on
    };
    const Kind kind;
    HAS_FIELDS(NHUDWindow)

    explicit NHUDWindow(Kind what = Kind::Glance) : kind(what) {}

    virtual bool IsOpen() const { return UiRoot && UiRoot->IsActive(); }
    virtual void Close() { Hide(); }
    virtual void OnBack() { Close(); }                               // Escape
    virtual bool TakesKeys() const { return kind != Kind::Glance; }  // or Enter and Tab open what is theirs

    void Show() override;
    void ShowByKey();
    void ExitWorld() override { Close(); }

protected:
    bool ComeToFront();  // unless a question lies there
};
