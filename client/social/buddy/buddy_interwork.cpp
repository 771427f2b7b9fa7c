#include "client/social/buddy/buddy_interwork.h"

#include <array>

#include "client/core/ui/dialog_popup.h"
#include "client/social/buddy/buddy_hub.h"
#include "engine/core/global_objects.h"

struct Buddy_Interwork::State : engine::Object {
    BuddyHub _buddyHub;
    std::array<BuddyList, 6> lists;  // by eBuddyState

    static State& Instance() { return engine::GlobalObjects::Get<State>(); }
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

// Adds a player to the list that `info` names (friends, suggestions, blocked players, …), or updates the
// player there. An old entry in another list or with another nickname is removed, so that nobody is listed
// twice.
void Buddy_Interwork::AddBuddyInfo(QivBuddyInfo info) {
    if (!info.PlayerKey().empty()) RemoveOldNickname(info);
    const std::string& nickName = info.Nickname();
    const QivBuddyInfo* known = Find(nickName);
    const eBuddyState newList = info.List();
    const bool wasInOtherList = known && known->List() != newList;
    if (wasInOtherList) RemoveBuddyInfo(nickName);
    const bool belongsToList = newList > eBuddyState::None && newList <= eBuddyState::BlockList;
    if (belongsToList) GetList(newList).Update(std::move(info));
}

// Removes the entry of a player who is listed with an old nickname. The player is recognised by the user key.
void Buddy_Interwork::RemoveOldNickname(const QivBuddyInfo& info) {
    for (const auto& list : State::Instance().lists) {
        const auto known = std::ranges::find(list.list(), info.PlayerKey(), &QivBuddyInfo::PlayerKey);
        if (known == list.list().end() || known->Nickname() == info.Nickname()) continue;
        const std::string oldNickname = known->Nickname();  // a copy, because the entry is destroyed
        RemoveBuddyInfo(oldNickname);
        return;
    }
}

void Buddy_Interwork::RemoveBuddyInfo(const std::string& nickName) {
    for (auto& list : State::Instance().lists) list.Remove(nickName);
}

void Buddy_Interwork::MoveBuddy(const std::string& nickName, eBuddyState to) {
    const QivBuddyInfo* known = Find(nickName);
    if (!known) return;
    QivBuddyInfo changed = *known;
    changed.SetList(to);
    AddBuddyInfo(std::move(changed));
}

// Sets whether the player is offline, in the lobby, in a room or in a match.
void Buddy_Interwork::UpdateState(const std::string& nickName, eUserState userState) {
    const QivBuddyInfo* known = Find(nickName);
    if (!known) return;
    QivBuddyInfo changed = *known;
    changed.SetOnlineState(userState);
    AddBuddyInfo(std::move(changed));
}

void Buddy_Interwork::BuddyRemoveAll(eBuddyState type) { GetList(type).RemoveAll(); }
