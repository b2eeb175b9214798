// The statuses of the application library that more than one of its topics returns.
#pragma once
#include "vek/status.h"

using ROF_STATUS = VEK_STATUS;
constexpr ROF_STATUS ROF_INITIALIZATION_FAILED{0xC86C0002};
constexpr ROF_STATUS ROF_OUT_OF_RANGE{0xC86C0006};
constexpr ROF_STATUS ROF_ALLOCATION_FAILED{0xC86C0009};
constexpr ROF_STATUS ROF_NO_KEYSTROKE{0x486C0003};
constexpr ROF_STATUS ROF_USER_EXIT{0x486C2000};
constexpr ROF_STATUS ROF_NO_WORK_MEMORY{3};  // stands outside the layout, like 1
