#include "client/social/buddy/buddy_interwork.h"

#include <array>

#include "client/core/ui/dialog_popup.h"
#include "client/social/buddy/buddy_hub.h"
#include "engine/core/process_state.h"

struct Buddy_Interwork::State : engine::Object {
    BuddyHub _buddyHub;
    std::array<BuddyList, 6> lists;  // by eBuddyState

    static State& Instance() { return engine::ProcessState::Of<State>(); }
};

BuddyHub& Buddy_Interwork::buddyHub() { return State::Instance()._buddyHub; }

void Buddy_Interwork::ConnectBuddy() {
    if (!DialogPopup::IsCloseContents(eLoadContents::Friend)) buddyHub().Connect();
}

Buddy_Interwork::BuddyList& Buddy_Interwork::GetList(eBuddyState state) {
    return State::Instance().lists.at(static_cast<std::size_t>(state));
}

const QivBuddyInfo* Buddy_Interwork::Find(const std::string& nickName) {
    for (const auto& list : State::Instance().lists)
        if (const QivBuddyInfo* info = list.Get(nickName)) return info;
    return nullptr;
}

// He may have another name than before.
void Buddy_Interwork::AddBuddyInfo(QivBuddyInfo info) {
    for (const auto& list : State::Instance().lists) {
        const auto same = std::ranges::find(list.list(), info.UKey, &QivBuddyInfo::UKey);
        if (info.UKey.empty() || same == list.list().end() || same->NN == info.NN) continue;
        RemoveBuddyInfo(std::string(same->NN));
        break;
    }
    const QivBuddyInfo* known = Find(info.NN);
    if (known && known->BS != info.BS) RemoveBuddyInfo(info.NN);
    if (info.BS > eBuddyState::None && info.BS <= eBuddyState::BlockList)
        GetList(info.BS).Update(std::move(info));
}

void Buddy_Interwork::RemoveBuddyInfo(const std::string& nickName) {
    for (auto& list : State::Instance().lists) list.Remove(nickName);
}

void Buddy_Interwork::MoveBuddy(const std::string& nickName, eBuddyState to) {
    const QivBuddyInfo* known = Find(nickName);
    if (!known) return;
    QivBuddyInfo info = *known;
    info.BS = to;
    AddBuddyInfo(std::move(info));
}

void Buddy_Interwork::UpdateState(const std::string& nickName, eUserState userState) {
    const QivBuddyInfo* known = Find(nickName);
    if (!known) return;
    QivBuddyInfo info = *known;
    info.US = userState;
    AddBuddyInfo(std::move(info));
}

void Buddy_Interwork::BuddyRemoveAll(eBuddyState type) { GetList(type).RemoveAll(); }
