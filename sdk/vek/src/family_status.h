// What the hardware code of any family answers to the core, which hands it back unread.
#pragma once
#include <cstdint>

enum [[nodiscard]] FAMILY_STATUS : int32_t{};  // 0 is success
