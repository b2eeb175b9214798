// Whether a combined image may replace the modules that a V345 runs.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_CHECK_SECURITY_REVISION = 0x01;  // not below the adapter's
constexpr uint32_t LORVEX_CHECK_FREE_AREA_SIZE = 0x02;     // these must equal the adapter's
constexpr uint32_t LORVEX_CHECK_MODULE_ID = 0x04;
constexpr uint32_t LORVEX_CHECK_MODULE_SIZE = 0x08;
constexpr uint32_t LORVEX_CHECK_DEVICE_ID = 0x10;
constexpr uint32_t LORVEX_CHECK_KEY = 0x20;
constexpr uint32_t LORVEX_CHECK_ALL = 0xFFFF'FFFF;

// VEK_FLASH_IMAGE_BAD for the first check that fails. Changes nothing.
VEK_STATUS _VekV345ValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t checks,
                                          uint8_t* image, uint32_t length);
