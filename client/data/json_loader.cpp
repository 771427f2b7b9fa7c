#include "client/data/json_loader.h"

#include <charconv>

#include "client/data/tables/data_util.h"
#include "client/player/weapons/weapon_info.h"

namespace {

struct Ability {
    std::string_view word;
    int flag;
};

void Add(int& flags, std::string_view words, std::span<const Ability> abilities) {
    constexpr int kUsual = 1;
    for (const std::string& word : DataUtil::StringToList(words)) {
        if (word.empty()) continue;
        const auto ability = std::ranges::find(abilities, word, &Ability::word);
        flags |= ability == abilities.end() ? kUsual : ability->flag;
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
// Tables write "halfreloadnoimage" for a weapon with a motion after reloading, and "haspostreload" for the
// one before it.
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

void JsonLoader::SetGunAttributeType(tGunAttributeChunk& attriBute, std::string_view leftClick,
                                     std::string_view rightClick, std::string_view zoom,
                                     std::string_view reload) {
    Add(attriBute.iLeftClickAttr, leftClick, kGunLeftClick);
    Add(attriBute.iRightClickAttr, rightClick, kGunRightClick);
    Add(attriBute.iZoomAttr, zoom, kGunZoom);
    Add(attriBute.iReloadAttr, reload, kGunReload);
}

void JsonLoader::SetKnifeAttributeType(tKnifeAttributeChunk& attriBute, std::string_view leftClick,
                                       std::string_view rightClick) {
    Add(attriBute.iLeftClickAttr, leftClick, kKnifeLeftClick);
    Add(attriBute.iRightClickAttr, rightClick, kKnifeRightClick);
}

std::vector<double> JsonLoader::ParseNumbers(std::string_view data, std::size_t most) {
    std::vector<double> numbers;
    const auto pieces = DataUtil::StringToList(data);
    for (std::size_t i = 0; i < std::min(pieces.size(), most); ++i) {
        std::string_view piece = pieces[i];
        piece.remove_prefix(std::min(piece.find_first_not_of(" \t\r\n"), piece.size()));
        double number = 0;  // also for what is none
        std::from_chars(piece.data(), piece.data() + piece.size(), number);
        if (!piece.empty()) numbers.push_back(number);
    }
    return numbers;
}
