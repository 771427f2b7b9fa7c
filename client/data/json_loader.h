// Columns that hold several values in one text: numbers, and words that switch a weapon's abilities on.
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

struct GUN_LEFTCLICK {
    enum : int { eSingleFire = 1, eRepeatFire = 2, eShrapnelFire = 4, eDelayFire = 8, eAlternateFire = 16 };
};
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
struct GUN_ZOOM {
    enum : int {
        eNoZoom = 1,
        eFullZoom = 2,
        eHalfZoom = 4,
        eHalfZoomNoImage = 8,
        eRepeatFireInZoom = 16,
        eBackUpZoom = 32,
        eVariableScope = 64,  // no word sets it
        eSingleFireInZoom = 128
    };
};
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
struct KNIFE_LEFTCLICK {
    enum : int { eKnifeNormalAttack = 1, eKnifeEnableComboAttack = 2, eKnifeThrowingAttack = 4 };
};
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
    // Add the abilities that comma lists of words name. A word that none knows is the list's first one.
    static void SetGunAttributeType(tGunAttributeChunk& attriBute, std::string_view leftClick,
                                    std::string_view rightClick, std::string_view zoom,
                                    std::string_view reload);
    static void SetKnifeAttributeType(tKnifeAttributeChunk& attriBute, std::string_view leftClick,
                                      std::string_view rightClick);

    // Fills an array with a comma list, and what is left of it with zeros. Answers false for a blank text.
    // Empty pieces are left out, but count when it comes to how many fit: tables rely on it.
    template <class Array>
    static bool SetArrData(std::string_view data, Array& arrData) {
        using T = std::remove_cvref_t<decltype(arrData[0])>;
        std::ranges::fill(arrData, T{});
        const auto numbers = ParseNumbers(data, std::size(arrData));
        std::ranges::transform(numbers, std::begin(arrData), [](double number) {
            if constexpr (std::is_floating_point_v<T>)
                return static_cast<T>(number);
            else
                return static_cast<T>(
                    std::clamp<double>(number, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
        });
        return data.find_first_not_of(" \t\r\n") != data.npos;
    }

    // Into row `constInt`, or into that column; what has no place there is left out.
    template <class T, std::size_t kRows, std::size_t kColumns>
    static void SetTwoArrLineData(std::span<const std::type_identity_t<T>> data,
                                  std::array<std::array<T, kColumns>, kRows>& arrData, std::size_t constInt,
                                  bool isFrontPush) {
        for (std::size_t i = 0; i < data.size(); ++i) {
            const std::size_t row = isFrontPush ? i : constInt, column = isFrontPush ? constInt : i;
            if (row < kRows && column < kColumns) arrData[row][column] = data[i];
        }
    }

    template <class To, class From>
    static void ArrValueCopy(To& copy, const From& value) {
        std::copy_n(std::begin(value), std::min(std::size(copy), std::size(value)), std::begin(copy));
    }

private:
    static std::vector<double> ParseNumbers(std::string_view data, std::size_t most);
};
