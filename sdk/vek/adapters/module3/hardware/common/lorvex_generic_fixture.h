// A record with the generic operations and no generation's, so that tests see them alone.
// It has 128 receive addresses and queues, the pool operations and the generic PHY and link
// routines; get_media_type answers phy.media_type, which starts as fiber.
#pragma once
#include <cstdint>
#include <string>

#include "machine/models/lorvex/lorvex_model.h"
#include "module3/hardware/lorvex_fixture.h"

struct LORVEX_GENERIC_BENCH : LORVEX_BENCH {
    explicit LORVEX_GENERIC_BENCH(const std::string& settings = "", const std::string& others = "");

    uint32_t Register(uint32_t offset) const { return ModelRegister(Device, offset); }
    void Set(uint32_t offset, uint32_t value) { ModelSetRegister(Device, offset, value); }
};
