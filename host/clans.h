// Clans and who belongs to them, kept beside the accounts.
#pragma once

#include <optional>
#include <vector>

#include "client/net/protocol/clan_protocol.h"
#include "host/database.h"

namespace host {

enum ClanGrade : int { kWaiting = -1, kMember = 0, kSubLeader = 10, kLeader = 250 };

struct ClanPlace {
    std::int64_t number = 0;  // grows with everyone who comes
    std::int64_t account = 0, clan = 0;
    int grade = kWaiting;
    std::int64_t since = 0, seen = 0;
    int matches = 0;  // as a member
};

class Clans {
public:
    using Info = QivServerCommon::ClanProtocol::ClanInfo;

    explicit Clans(Database& database);

    std::optional<Info> Ranked(std::int64_t id);
    std::optional<Info> Named(const std::string& name);
    bool IsTaken(const std::string& name);  // also by one that only looks like it
    std::optional<Info> LedBy(const std::string& player);
    std::vector<Info> WithRoom();  // the fullest first

    std::optional<ClanPlace> Of(std::int64_t account);
    // Only the key, the name and the mark of whose member he is, for all who see him. None for who only
    // waits.
    std::optional<Info> Joined(std::int64_t account);
    std::vector<ClanPlace> In(std::int64_t clan, bool areWaiting);

    std::int64_t Found(const QivServerCommon::ClanProtocol::REQ_CLAN_CREATE& wish, std::int64_t now);
    void Add(std::int64_t account, std::int64_t clan, int grade, std::int64_t now);
    void SetGrade(std::int64_t account, int grade);
    void Saw(std::int64_t account, std::int64_t now);
    void Remove(std::int64_t account);
    void Close(std::int64_t clan);  // with everybody in it

private:
    std::vector<Info> Read(std::string_view sql, const Database::Value& value);

    Database& database_;
};

std::string ClanKey(std::int64_t id);  // as clients name it
std::int64_t ClanOfKey(const std::string& key);

}  // namespace host
