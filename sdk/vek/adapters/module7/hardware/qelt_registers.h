// Registers of the 100 GbE controller, as byte offsets in its register window.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t QELT_REGISTER_WINDOW_SIZE = 0x80'0000;
constexpr uint64_t QELT_FLASH_WINDOW_OFFSET = 0x100'0000;  // from the start of the registers

// ---- Resets

constexpr uint32_t QELT_FUNCTION_RESET = 0x9'1800;
constexpr BIT_FIELD QELT_FUNCTION_RESET_RUNNING = Bits(0, 0);  // clears itself

constexpr uint32_t QELT_GLNVM_ULD = 0xB'6008;
constexpr uint32_t QELT_GLNVM_ULD_READY = 0x18;  // the core and the global modules

constexpr uint32_t QELT_RESET_FLUSH = 0xB'612C;

constexpr uint32_t QELT_RESET_CONTROL = 0xB'8180;
constexpr BIT_FIELD QELT_RESET_CONTROL_POLLS = Bits(5, 0);  // of 100 ms, that a reset may take

constexpr uint32_t QELT_RESET_STATE = 0xB'8188;
constexpr BIT_FIELD QELT_RESET_STATE_RUNNING = Bits(1, 0);

constexpr uint32_t QELT_RESET_TRIGGER = 0xB'8190;
constexpr BIT_FIELD QELT_RESET_TRIGGER_EMP = Bits(2, 2);
constexpr BIT_FIELD QELT_RESET_TRIGGER_GLOBAL = Bits(1, 1);
constexpr BIT_FIELD QELT_RESET_TRIGGER_CORE = Bits(0, 0);

constexpr uint32_t QELT_TIMER = 0xB'8214;  // microseconds; wraps

// ---- Admin queue; all its registers stand in qelt_controlq.cpp

constexpr uint32_t QELT_ADMIN_SEND_LENGTH = 0x8'0200;
constexpr uint32_t QELT_ADMIN_RECEIVE_LENGTH = 0x8'0280;
constexpr uint32_t QELT_RING_ENABLE = 0x8000'0000;
constexpr uint32_t QELT_RING_MAX_ENTRIES = 0x3FF;

// ---- NVM and flash

constexpr uint32_t QELT_FLASH_DEBUG = 0x7'3254;
constexpr BIT_FIELD QELT_FLASH_DEBUG_ON = Bits(0, 0);

constexpr uint32_t QELT_FLASH_WINDOW = 0x9'CE78;
constexpr BIT_FIELD QELT_FLASH_WINDOW_SIZE = Bits(8, 6);  // 64 KB times two to this power
constexpr BIT_FIELD QELT_FLASH_WINDOW_EXPOSED = Bits(3, 3);

constexpr uint32_t QELT_NVM_GEOMETRY = 0xB'6100;
constexpr BIT_FIELD QELT_NVM_GEOMETRY_SIZE = Bits(7, 5);  // 512 words times two to this power

constexpr uint32_t QELT_NVM_MODE = 0xB'6108;
constexpr BIT_FIELD QELT_NVM_MODE_NORMAL = Bits(6, 6);  // 0: blank

// ---- Receive queues

// The contexts of neighbouring queues overlap.
constexpr uint32_t QELT_RX_QUEUE_CONTEXT(uint32_t function, uint32_t queue, uint32_t dword) {
    return 0x28'0000 + 0x2000 * function + 4 * queue + 4 * dword;
}
