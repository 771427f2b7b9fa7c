// Numbers of the texts in content/texts/ that several files show. A text that only one file shows has its
// name there.
#pragma once

namespace text_id {

// ---- titles of popups ----
inline constexpr int kNotice = 620;               // "Notice"
inline constexpr int kConnectionNotice = 100420;  // "Notice", title of popups about the connection
inline constexpr int kAccountNotice = 101147;     // "Notice", title of popups about an account
inline constexpr int kLoginTitle = 100727;        // "Login"
inline constexpr int kPurchaseTitle = 100555;     // "Purchase"
inline constexpr int kRewardTitle = 100931;       // "Reward"

// ---- progress ----
inline constexpr int kLoading = 1200;          // "Loading..."
inline constexpr int kPreparing = 100428;      // "Getting ready..."
inline constexpr int kEnteringLobby = 100438;  // "Ready. Entering..."

// ---- errors that can happen anywhere ----
inline constexpr int kNotAvailableYet = 107;          // "This is not open yet."
inline constexpr int kConnectionFailed = 100459;      // "The connection failed. Please try again."
inline constexpr int kConnectionLost = 100914;        // "Connection lost"
inline constexpr int kServerUnreachable = 100951;     // "The server cannot be reached. Please try again."
inline constexpr int kServerBusy = 110739;            // "The servers can't take you in right now. …"
inline constexpr int kNotSaved = 110145;              // "This could not be saved. Please try again later."
inline constexpr int kNotAvailableOnDevice = 110141;  // "Not available on this device."
inline constexpr int kAwayTooLong = 200173;           // "You were away too long. Please log in again."

// ---- accounts and names ----
inline constexpr int kGuestAccountWarning = 100846;  // "A guest account lives on this device only. Go on?"
inline constexpr int kInvalidEmail = 110133;         // "Please enter a valid email address"
inline constexpr int kNicknameNotAllowed = 100717;   // "This name is not allowed. …"
inline constexpr int kNicknameRejected = 100719;     // "This name is taken or not allowed."
inline constexpr int kNoSuchPlayer = 1759;           // "There is no player of that name."

// ---- rooms and matches ----
inline constexpr int kRoomFull = 1207;              // "This room is full."
inline constexpr int kWrongRoomPassword = 100907;   // "Wrong password."
inline constexpr int kRoomUnlocked = 100903;        // "The room is open to everyone."
inline constexpr int kRoomLocked = 100905;          // "The room has a password now."
inline constexpr int kOnlyOwnerLocksRoom = 100912;  // "Only the room's owner can lock or open it."
inline constexpr int kMatchEndsSoon = 101117;       // "This match is about to end."
inline constexpr int kMatchIsLoading = 101118;      // "This match is still loading."
inline constexpr int kMatchIsOver = 300432;         // "The match is over, and its room has closed."
inline constexpr int kRank = 101023;                // "Place {0}"
inline constexpr int kTeamRed = 590;                // "Red"
inline constexpr int kTeamBlue = 589;               // "Blue"

// ---- clans ----
inline constexpr int kClan = 100408;                   // "Clan"
inline constexpr int kNotInClan = 1761;                // "You are not in a clan."
inline constexpr int kClanLeaderCannotLeave = 100085;  // "First let somebody else lead the clan. …"
inline constexpr int kClanStillHasMembers = 100086;    // "The clan still has other members. …"
inline constexpr int kNoSuchClanMember = 111931;       // "The clan has no such member."
inline constexpr int kClanNameNotAllowed = 111936;     // "Please choose another name: …"

// ---- shop and inventory ----
inline constexpr int kAlreadyOwned = 100507;         // "You already own this."
inline constexpr int kPurchaseFailed = 100723;       // "The purchase failed."
inline constexpr int kPackageSentByMail = 100923;    // "The package is yours. All of it is in the mail."
inline constexpr int kPackageArrivesLater = 100924;  // "The package is yours. See under Packages …"
inline constexpr int kNoRoomForBoxRewards = 100994;  // "You cannot hold more rewards of this crate."
inline constexpr int kPermanent = 403;               // "Permanent", for items that don't expire
inline constexpr int kItemCount = 100462;            // "x{0:N0}"
inline constexpr int kFirstBag = 100404;             // "Bag 1"; the numbers of the other bags follow
inline constexpr int kRifles = 1021;                 // "Rifles"
inline constexpr int kSniperRifles = 1022;           // "Sniper rifles"
inline constexpr int kMachineGuns = 1023;            // "Machine guns"
inline constexpr int kSubmachineGuns = 1024;         // "SMGs"
inline constexpr int kShotguns = 1025;               // "Shotguns"
inline constexpr int kFlashGrenades = 1083;          // "Flash"
inline constexpr int kFragGrenades = 1084;           // "Explosive"
inline constexpr int kSmokeGrenades = 1085;          // "Smoke"

// ---- other ----
inline constexpr int kLobby = 100439;       // "Lobby"
inline constexpr int kLevel = 100455;       // "Lv. {0}"
inline constexpr int kPromoted = 799;       // "Promoted to {0} {1}"
inline constexpr int kChatPrompt = 110318;  // "Write something"

// ---- keys of a match ----
inline constexpr int kKeyWalk = 111201;    // "Walk"
inline constexpr int kKeyJump = 111205;    // "Jump"
inline constexpr int kKeyDuck = 111206;    // "Duck"
inline constexpr int kKeyFire = 111207;    // "Fire"
inline constexpr int kKeyReload = 111209;  // "Reload"

}  // namespace text_id
