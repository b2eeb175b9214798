// The MAC indexes of the 1 GbE module, as an adapter's MacType holds them.
// Their order matters: most decisions test a range.
#pragma once
#include "vek/records.h"

constexpr VEK_MAC_TYPE K30X_K302 = 1;
constexpr VEK_MAC_TYPE K30X_K303 = 3;
constexpr VEK_MAC_TYPE K30X_K304 = 6;
constexpr VEK_MAC_TYPE K30X_K300 = 7;
constexpr VEK_MAC_TYPE K30X_K305 = 8;  // and K306
constexpr VEK_MAC_TYPE K30X_K301 = 11;
constexpr VEK_MAC_TYPE K30X_K307 = 13;
constexpr VEK_MAC_TYPE K30X_K361 = 20;  // and K362; PCI Express from here on
constexpr VEK_MAC_TYPE K30X_K363 = 30;
constexpr VEK_MAC_TYPE K30X_K364 = 31;  // and K333
constexpr VEK_MAC_TYPE K30X_K390 = 40;
constexpr VEK_MAC_TYPE K30X_QXV8 = 50;
constexpr VEK_MAC_TYPE K30X_QXV9 = 51;
constexpr VEK_MAC_TYPE K30X_QXV10 = 52;
constexpr VEK_MAC_TYPE K30X_ZWB1 = 53;
constexpr VEK_MAC_TYPE K30X_ZWB2 = 54;
constexpr VEK_MAC_TYPE K30X_ZWBD = 55;
constexpr VEK_MAC_TYPE K30X_ZWBR = 57;
constexpr VEK_MAC_TYPE K30X_K365 = 60;
constexpr VEK_MAC_TYPE K30X_K366 = 62;
constexpr VEK_MAC_TYPE K30X_K366_VF = 63;
constexpr VEK_MAC_TYPE K30X_K330 = 64;
constexpr VEK_MAC_TYPE K30X_K475 = 65;
constexpr VEK_MAC_TYPE K30X_K476 = 67;
constexpr VEK_MAC_TYPE K30X_K461 = 68;
constexpr VEK_MAC_TYPE K30X_K462 = 69;

// The LAN inside a chipset, whose NVM lies in the chipset's flash.
constexpr bool K30xIsChipset(VEK_MAC_TYPE index) {
    return index >= K30X_QXV8 && index <= K30X_ZWBR;
}

template <typename... Indexes>
constexpr bool K30xIsOneOf(VEK_MAC_TYPE index, Indexes... indexes) {
    return ((index == indexes) || ...);
}
