// Reads columns of data tables that hold several values in one text: lists of numbers, and lists of words
// that name a weapon's abilities. The enumerations contain the flags for these abilities.
#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

struct tGunAttributeChunk;
struct tKnifeAttributeChunk;

// What a gun does when the player presses the left mouse button.
struct GUN_LEFTCLICK {
    enum : int { eSingleFire = 1, eRepeatFire = 2, eShrapnelFire = 4, eDelayFire = 8, eAlternateFire = 16 };
};
// What a gun does when the player presses the right mouse button.
struct GUN_RIGHTCLICK {
    enum : int {
        eNoMode = 1,
        eZoomMode = 2,
        e3RepeatFireMode = 4,
        e2RepeatFireMode = 8,
        e1RepeatFireMode = 16,
        eDoubleFire = 32,
        eStab = 64,
        eBoomShell = 128,
        eChangeBullet = 256,
        eChargeShot = 512
    };
};
// How a gun zooms, and whether it can fire while zoomed in.
struct GUN_ZOOM {
    enum : int {
        eNoZoom = 1,
        eFullZoom = 2,  // through a scope
        eHalfZoom = 4,
        eHalfZoomNoImage = 8,
        eRepeatFireInZoom = 16,
        eBackUpZoom = 32,
        eVariableScope = 64,  // unused: no word in the tables stands for it
        eSingleFireInZoom = 128
    };
};
// How a gun is reloaded, and when the player can interrupt it.
struct GUN_RELOAD {
    enum : int {
        eNoRepeatReload = 1,
        eHasPreReload = 2,
        eHasPostReload = 4,
        eEnableInterruptPreReload = 8,
        eEnableInterruptPostReload = 16,
        eEnableInterruptReload = 32,
        eRepeatReload = 64,
        e2WayReload = 128,
        eHasGV3Motion = 256,
        eDualMag = 512
    };
};
// What a melee weapon does when the player presses the left mouse button.
struct KNIFE_LEFTCLICK {
    enum : int { eKnifeNormalAttack = 1, eKnifeEnableComboAttack = 2, eKnifeThrowingAttack = 4 };
};
// What a melee weapon does when the player presses the right mouse button.
struct KNIFE_RIGHTCLICK {
    enum : int {
        eKnifeNoRightclickAction = 1,
        eKnifeSpecialAttack = 2,
        eKnifeCriticalMode = 4,
        eKnifeLinkAttack = 8,
        eKnifeChargeAttack = 16,
        eKnifeThrowAttack = 32
    };
};

struct JsonLoader {
    // Set the flags for the abilities in each comma-separated list. An unknown word sets flag 1, which always
    // stands for the weapon's normal behaviour, like GUN_ZOOM::eNoZoom.
    static void SetGunAttributeType(tGunAttributeChunk& attributes, std::string_view leftClick,
                                    std::string_view rightClick, std::string_view zoom,
                                    std::string_view reload);
    static void SetKnifeAttributeType(tKnifeAttributeChunk& attributes, std::string_view leftClick,
                                      std::string_view rightClick);

    // Reads a comma-separated list of numbers into an array, and fills the rest of the array with zeros.
    // Returns false if the text is blank. Reads only as many entries as the array has elements. Empty entries
    // are skipped, but count as read: "1,,3" fills an array of two with 1 and 0. Some tables rely on this.
    template <class Array>
    static bool SetArrData(std::string_view text, Array& array) {
        using T = std::remove_cvref_t<decltype(array[0])>;
        std::ranges::fill(array, T{});
        const auto numbers = ParseNumbers(text, std::size(array));
        std::ranges::transform(numbers, std::begin(array), [](double number) {
            if constexpr (std::is_floating_point_v<T>)
                return static_cast<T>(number);
            else
                return static_cast<T>(
                    std::clamp<double>(number, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
        });
        const bool isBlank = text.find_first_not_of(" \t\r\n") == text.npos;
        return !isBlank;
    }

    // Copies values into one row of a two-dimensional array, or into one column if `isColumn` is set.
    // `lineIndex` is the index of that row or column. Values that don't fit are left out.
    template <class T, std::size_t kRows, std::size_t kColumns>
    static void SetTwoArrLineData(std::span<const std::type_identity_t<T>> values,
                                  std::array<std::array<T, kColumns>, kRows>& array, std::size_t lineIndex,
                                  bool isColumn) {
        for (std::size_t i = 0; i < values.size(); ++i) {
            const std::size_t row = isColumn ? i : lineIndex, column = isColumn ? lineIndex : i;
            if (row < kRows && column < kColumns) array[row][column] = values[i];
        }
    }

    // Copies as many values as fit into the other array.
    template <class To, class From>
    static void ArrValueCopy(To& target, const From& source) {
        std::copy_n(std::begin(source), std::min(std::size(target), std::size(source)), std::begin(target));
    }

private:
    static std::vector<double> ParseNumbers(std::string_view commaList, std::size_t maxEntries);
};
