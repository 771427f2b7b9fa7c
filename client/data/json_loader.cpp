#include "client/data/json_loader.h"

#include <charconv>

#include "client/data/tables/data_util.h"
#include "client/player/weapons/weapon_info.h"

namespace {

// An ability of a weapon: the word for it in the data tables, and its flag.
struct Ability {
    std::string_view word;
    int flag;
};

// Sets the flags for the abilities in a comma-separated list. Words that aren't among the known abilities set
// the flag for the normal behaviour.
void AddAbilityFlags(int& flags, std::string_view commaList, std::span<const Ability> knownAbilities) {
    constexpr int kNormalBehaviour = 1;  // like GUN_LEFTCLICK::eSingleFire and GUN_ZOOM::eNoZoom
    for (const std::string& word : DataUtil::StringToList(commaList)) {
        if (word.empty()) continue;
        const auto ability = std::ranges::find(knownAbilities, word, &Ability::word);
        flags |= ability == knownAbilities.end() ? kNormalBehaviour : ability->flag;
    }
}

constexpr Ability kGunLeftClick[] = {{"repeatfire", GUN_LEFTCLICK::eRepeatFire},
                                     {"shrapnelfire", GUN_LEFTCLICK::eShrapnelFire},
                                     {"delayfire", GUN_LEFTCLICK::eDelayFire},
                                     {"alternatefire", GUN_LEFTCLICK::eAlternateFire}};
constexpr Ability kGunRightClick[] = {{"zoommode", GUN_RIGHTCLICK::eZoomMode},
                                      {"3repeatfiremode", GUN_RIGHTCLICK::e3RepeatFireMode},
                                      {"2repeatfiremode", GUN_RIGHTCLICK::e2RepeatFireMode},
                                      {"1repeatfiremode", GUN_RIGHTCLICK::e1RepeatFireMode},
                                      {"doublefire", GUN_RIGHTCLICK::eDoubleFire},
                                      {"stab", GUN_RIGHTCLICK::eStab},
                                      {"boomshell", GUN_RIGHTCLICK::eBoomShell},
                                      {"changebullet", GUN_RIGHTCLICK::eChangeBullet},
                                      {"chargeshot", GUN_RIGHTCLICK::eChargeShot}};
constexpr Ability kGunZoom[] = {{"fullzoom", GUN_ZOOM::eFullZoom},
                                {"halfzoom", GUN_ZOOM::eHalfZoom},
                                {"halfzoomnoimage", GUN_ZOOM::eHalfZoomNoImage},
                                {"repeatfireinzoom", GUN_ZOOM::eRepeatFireInZoom},
                                {"backupzoom", GUN_ZOOM::eBackUpZoom},
                                {"singlefireinzoom", GUN_ZOOM::eSingleFireInZoom}};
// Two words mean something else than they say: tables write "halfreloadnoimage" for a weapon that has an
// animation after reloading, and "haspostreload" for one before reloading.
constexpr Ability kGunReload[] = {{"hasprereload", GUN_RELOAD::eHasPreReload},
                                  {"haspostreload", GUN_RELOAD::eHasPreReload},
                                  {"halfreloadnoimage", GUN_RELOAD::eHasPostReload},
                                  {"enableinterruptprereload", GUN_RELOAD::eEnableInterruptPreReload},
                                  {"enableinterruptpostreload", GUN_RELOAD::eEnableInterruptPostReload},
                                  {"enableinterruptreload", GUN_RELOAD::eEnableInterruptReload},
                                  {"repeatreload", GUN_RELOAD::eRepeatReload},
                                  {"2wayreload", GUN_RELOAD::e2WayReload},
                                  {"hasgv3motion", GUN_RELOAD::eHasGV3Motion},
                                  {"dualmagazine", GUN_RELOAD::eDualMag}};
constexpr Ability kKnifeLeftClick[] = {{"knifeenablecomboattack", KNIFE_LEFTCLICK::eKnifeEnableComboAttack},
                                       {"knifethrowingattack", KNIFE_LEFTCLICK::eKnifeThrowingAttack}};
constexpr Ability kKnifeRightClick[] = {{"knifespecialattack", KNIFE_RIGHTCLICK::eKnifeSpecialAttack},
                                        {"knifecriticalmode", KNIFE_RIGHTCLICK::eKnifeCriticalMode},
                                        {"knifelinkattack", KNIFE_RIGHTCLICK::eKnifeLinkAttack},
                                        {"knifechargeattack", KNIFE_RIGHTCLICK::eKnifeChargeAttack},
                                        {"knifethrowattack", KNIFE_RIGHTCLICK::eKnifeThrowAttack}};

}  // namespace

void JsonLoader::SetGunAttributeType(tGunAttributeChunk& attributes, std::string_view leftClick,
                                     std::string_view rightClick, std::string_view zoom,
                                     std::string_view reload) {
    AddAbilityFlags(attributes.iLeftClickAttr, leftClick, kGunLeftClick);
    AddAbilityFlags(attributes.iRightClickAttr, rightClick, kGunRightClick);
    AddAbilityFlags(attributes.iZoomAttr, zoom, kGunZoom);
    AddAbilityFlags(attributes.iReloadAttr, reload, kGunReload);
}

void JsonLoader::SetKnifeAttributeType(tKnifeAttributeChunk& attributes, std::string_view leftClick,
                                       std::string_view rightClick) {
    AddAbilityFlags(attributes.iLeftClickAttr, leftClick, kKnifeLeftClick);
    AddAbilityFlags(attributes.iRightClickAttr, rightClick, kKnifeRightClick);
}

namespace {

std::string_view TrimLeft(std::string_view text) {
    const std::size_t leadingSpaces = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    return text.substr(leadingSpaces);
}

}  // namespace

// Reads the first entries of a comma-separated list as numbers. Entries that aren't numbers become 0; blank
// ones are left out.
std::vector<double> JsonLoader::ParseNumbers(std::string_view commaList, std::size_t maxEntries) {
    std::vector<double> numbers;
    const auto entries = DataUtil::StringToList(commaList);
    for (std::size_t i = 0; i < std::min(entries.size(), maxEntries); ++i) {
        const std::string_view entry = TrimLeft(entries[i]);
        if (entry.empty()) continue;
        double number = 0;
        std::from_chars(entry.data(), entry.data() + entry.size(), number);
        numbers.push_back(number);
    }
    return numbers;
}
