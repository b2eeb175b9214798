// The codes of VekGetLinkMode that the compliance modes tell apart.
#pragma once
#include <cstdint>

constexpr uint32_t IEEE_LINK_MODE_XAUI = 6;
constexpr uint32_t IEEE_LINK_MODE_CX4 = 7;
constexpr uint32_t IEEE_LINK_MODE_KX4 = 12;
constexpr uint32_t IEEE_LINK_MODE_KX = 13;
constexpr uint32_t IEEE_LINK_MODE_SFI_1G = 14;
constexpr uint32_t IEEE_LINK_MODE_SFI = 16;
// KR makes tests 33 and 34 use the analog core's own pattern instead of the MAC's words; SFI does
// so for test 34 alone.
constexpr uint32_t IEEE_LINK_MODE_KR = 17;
constexpr uint32_t IEEE_LINK_MODE_XFI = 18;
constexpr uint32_t IEEE_LINK_MODE_KR4 = 28;
constexpr uint32_t IEEE_LINK_MODE_XLAUI = 29;
constexpr uint32_t IEEE_LINK_MODE_XLPPI = 30;
constexpr uint32_t IEEE_LINK_MODE_CR4 = 32;
