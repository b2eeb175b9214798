// A 10 GbE adapter that is open for EEPROM and flash work, with views of what its model stores.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "machine/models/lorvex/flash_model.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/operations.h"

using BYTE_LIST = std::vector<uint8_t>;
using WORD_LIST = std::vector<uint16_t>;

constexpr VEK_INIT_FLAGS kStorageFlags = VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH;

// Without a byte 0xFF, and without a period that a misplaced sector could hide in.
BYTE_LIST LorvexPattern(uint32_t length, uint32_t seed);

struct LORVEX_STORAGE_BENCH : LORVEX_OPEN_BENCH {
    explicit LORVEX_STORAGE_BENCH(uint16_t device_id, const std::string& settings = "");

    uint16_t Word(uint32_t word) const;
    WORD_LIST Words(uint32_t first, uint32_t count) const;
    WORD_LIST Words() const;
    void SetWords(uint32_t first, const WORD_LIST& words);
    // The checksum is right, and a shadow RAM is in the flash as it stands.
    bool IsSealed() const;

    BYTE_LIST Flash(uint32_t offset, uint32_t length) const;
    BYTE_LIST Flash() const;
    // Where this word of the shadow RAM points.
    uint32_t Place(uint32_t pointer_word) const;
    BYTE_LIST Module(uint32_t pointer_word, uint32_t length) const;

    // Neither the controller nor the adapter's record shows a lock, ownership or the serial lines.
    bool HoldsNothing() const;
    FAILURE_PLAN FailingNvmSteps(uint32_t stride = 1, uint32_t stride_from = 1) const;
};

// Lets the n-th call of the slot for word writes fail without reaching the device; 0: none.
void LorvexFailWordWrite(VEK_ADAPTER_HANDLE handle, uint32_t n);
// Every read of this word through its slot fails.
void LorvexFailWordRead(VEK_ADAPTER_HANDLE handle, uint32_t word);
// Does not wait for the end of another update, for it owns the flash.
VEK_STATUS LorvexUpdateModuleAtOnce(VEK_ADAPTER_HANDLE handle, uint32_t module, BYTE_LIST data);
