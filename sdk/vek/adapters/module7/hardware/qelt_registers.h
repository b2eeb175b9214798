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

constexpr uint32_t QELT_SPI_CONTROL = 0xB'7020;
constexpr BIT_FIELD QELT_SPI_CONTROL_BUSY = Bits(31, 31);
constexpr BIT_FIELD QELT_SPI_CONTROL_READ_DWORDS = Bits(15, 8);
constexpr uint32_t QELT_SPI_START_READ = 0x8000'0003;
constexpr uint32_t QELT_SPI_START_CHANGE = 0xC000'0003;  // a write or an erase

constexpr uint32_t QELT_SPI_RESULT = 0xB'7024;
constexpr BIT_FIELD QELT_SPI_RESULT_ERROR = Bits(31, 31);
constexpr BIT_FIELD QELT_SPI_RESULT_SIZE_MISMATCH = Bits(30, 30);

constexpr uint32_t QELT_SPI_OPERATION = 0xB'70F4;
constexpr uint32_t QELT_SPI_OPERATION_READ = 0x1'1000;
constexpr uint32_t QELT_SPI_OPERATION_WRITE = 0x2'1000;
constexpr uint32_t QELT_SPI_OPERATION_ERASE = 0x4'1000;

constexpr uint32_t QELT_SPI_ADDRESS = 0xB'70F8;
constexpr uint32_t QELT_SPI_BYTE_COUNT = 0xB'70FC;
constexpr uint32_t QELT_SPI_WRITE_DATA = 0xB'7100;
constexpr uint32_t QELT_SPI_READ_DATA = 0xB'7300;

// ---- Receive queues

// The contexts of neighbouring queues overlap.
constexpr uint32_t QELT_RX_QUEUE_CONTEXT(uint32_t function, uint32_t queue, uint32_t dword) {
    return 0x28'0000 + 0x2000 * function + 4 * queue + 4 * dword;
}
