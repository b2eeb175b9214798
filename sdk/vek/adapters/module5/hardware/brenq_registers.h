// The registers of the 40 GbE controllers that opening, resets, the NVM and the flash use.
// All have 32 bits; the numbers are byte offsets in the register window.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t BRENQ_REGISTER_WINDOW_SIZE = 0x400000;
constexpr uint32_t BRENQ_REGISTER_UNREADABLE = 0xFFFFFFFF;  // the answer to a failed read

// Resets

constexpr uint32_t BRENQ_RESET_CONTROL = 0xB8180;
constexpr BIT_FIELD BRENQ_RESET_CONTROL_DELAY = Bits(5, 0);  // units of 100 ms

constexpr uint32_t BRENQ_RESET_STATE = 0xB8188;
constexpr BIT_FIELD BRENQ_RESET_STATE_RUNNING = Bits(1, 0);  // 0: no global or firmware reset

constexpr uint32_t BRENQ_RESET_TRIGGER = 0xB8190;
constexpr BIT_FIELD BRENQ_RESET_TRIGGER_FIRMWARE = Bits(2, 2);
constexpr BIT_FIELD BRENQ_RESET_TRIGGER_GLOBAL = Bits(1, 1);
constexpr BIT_FIELD BRENQ_RESET_TRIGGER_CORE = Bits(0, 0);

constexpr uint32_t BRENQ_GLNVM_ULD = 0xB6008;  // which modules are ready after a reset
constexpr BIT_FIELD BRENQ_GLNVM_ULD_CORE_READY = Bits(3, 3);
constexpr BIT_FIELD BRENQ_GLNVM_ULD_READY = Bits(4, 3);  // global and core
constexpr uint32_t BRENQ_ALL_MODULES_READY = 3;

constexpr uint32_t BRENQ_FUNCTION_CONTROL = 0x92400;
constexpr BIT_FIELD BRENQ_FUNCTION_CONTROL_RESET = Bits(0, 0);  // clears itself within 200 ms

// The function and its share of the controller

constexpr uint32_t BRENQ_DEBUG_MODE = 0x78E8C;
constexpr BIT_FIELD BRENQ_DEBUG_MODE_SIMULATED_RESET = Bits(1, 1);  // set before an FPGA's reset
constexpr BIT_FIELD BRENQ_DEBUG_MODE_DIRECT_ACCESS = Bits(0, 0);

constexpr uint32_t BRENQ_PORT = 0x1C0480;
constexpr BIT_FIELD BRENQ_PORT_NUMBER = Bits(1, 0);

constexpr uint32_t BRENQ_PCI_FEATURES = 0xBE4A8;
constexpr BIT_FIELD BRENQ_PCI_FEATURES_WIDE_FUNCTION_NUMBER = Bits(4, 4);

constexpr uint32_t BRENQ_PCI_SETUP = 0xBE480;
constexpr BIT_FIELD BRENQ_PCI_SETUP_OFF_FOR_TRAFFIC =
    Bits(13, 13);  // cleared before queues are used

constexpr uint32_t BRENQ_FUNCTION_ID = 0x9C000;
constexpr BIT_FIELD BRENQ_FUNCTION_ID_WIDE_NUMBER = Bits(7, 0);
constexpr BIT_FIELD BRENQ_FUNCTION_ID_NUMBER = Bits(2, 0);

constexpr uint32_t BRENQ_DEVICE_STATUS = 0x1C0AB4;  // never 0 or all ones
constexpr BIT_FIELD BRENQ_DEVICE_STATUS_FUNCTION_COUNT = Bits(4, 0);

constexpr uint32_t BRENQ_PARTITIONING = 0xBE4C0;
constexpr BIT_FIELD BRENQ_PARTITIONING_FLEX10 = Bits(1, 1);

constexpr uint32_t BRENQ_PFLAN_QALLOC = 0x1C0400;  // the queues of this function
constexpr BIT_FIELD BRENQ_PFLAN_QALLOC_VALID = Bits(31, 31);
constexpr BIT_FIELD BRENQ_PFLAN_QALLOC_LAST = Bits(26, 16);
constexpr BIT_FIELD BRENQ_PFLAN_QALLOC_FIRST = Bits(10, 0);

constexpr uint32_t BRENQ_VF_RANGE = 0x1C0500;
constexpr BIT_FIELD BRENQ_VF_RANGE_VALID = Bits(31, 31);
constexpr BIT_FIELD BRENQ_VF_RANGE_LAST = Bits(15, 8);
constexpr BIT_FIELD BRENQ_VF_RANGE_FIRST = Bits(7, 0);

constexpr uint32_t BRENQ_INTERRUPT_COUNTS = 0xBE494;
constexpr BIT_FIELD BRENQ_INTERRUPT_COUNTS_VF = Bits(23, 13);
constexpr BIT_FIELD BRENQ_INTERRUPT_COUNTS_PF = Bits(12, 2);

constexpr uint32_t BRENQ_MAX_PORTS = 4;
constexpr uint32_t BRENQ_PORT_STATE(uint32_t port) { return 0xB8120 + 4 * port; }  // by command
constexpr BIT_FIELD BRENQ_PORT_STATE_ABSENT = Bits(0, 0);

constexpr uint32_t BRENQ_MICROSECOND_TIMER = 0x881BC;  // runs freely and wraps

constexpr uint32_t BRENQ_PIN_CONTROL(uint32_t pin) { return 0x88100 + 4 * pin; }
constexpr BIT_FIELD BRENQ_PIN_CONTROL_LED_MODE = Bits(16, 12);
constexpr BIT_FIELD BRENQ_PIN_CONTROL_BLINK = Bits(11, 11);
constexpr BIT_FIELD BRENQ_PIN_CONTROL_FUNCTION = Bits(9, 7);  // 1 LED
constexpr BIT_FIELD BRENQ_PIN_CONTROL_NO_PORT = Bits(3, 3);
constexpr BIT_FIELD BRENQ_PIN_CONTROL_PORT = Bits(1, 0);

// Shadow RAM

constexpr uint32_t BRENQ_NVM_STATUS = 0xB6100;
constexpr BIT_FIELD BRENQ_NVM_STATUS_LOADED = Bits(25, 25);
constexpr BIT_FIELD BRENQ_NVM_STATUS_SIZE = Bits(7, 5);  // 512 x 2^size words
constexpr BIT_FIELD BRENQ_NVM_STATUS_PRESENT = Bits(0, 0);

constexpr uint32_t GLNVM_SRCTL = 0xB6110;
constexpr BIT_FIELD GLNVM_SRCTL_DONE = Bits(31, 31);  // 1 at rest
constexpr BIT_FIELD GLNVM_SRCTL_START = Bits(30, 30);
constexpr BIT_FIELD GLNVM_SRCTL_WRITE = Bits(29, 29);  // blank mode only
constexpr BIT_FIELD GLNVM_SRCTL_WORD = Bits(28, 14);

constexpr uint32_t BRENQ_SHADOW_RAM_DATA = 0xB6114;
constexpr BIT_FIELD BRENQ_SHADOW_RAM_DATA_READ = Bits(31, 16);

// Flash

constexpr uint32_t BRENQ_FLASHID = 0xB6104;
constexpr BIT_FIELD BRENQ_FLASHID_SWAPPED_ID = Bits(15, 0);

constexpr uint32_t BRENQ_FLASH_CONTROL = 0xB6108;
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_ERASE_ALL = Bits(31, 31);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_FL_BUSY = Bits(30, 30);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_ERASE_SECTOR = Bits(29, 29);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_SECTOR = Bits(28, 18);   // of 4 KB
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_VALID_NVM = Bits(6, 6);  // 0: blank mode
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_GRANT = Bits(5, 5);      // without it the pins do nothing
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_REQUEST = Bits(4, 4);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_DATA_IN = Bits(3, 3);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_DATA_OUT = Bits(2, 2);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_CHIP_SELECT = Bits(1, 1);
constexpr BIT_FIELD BRENQ_FLASH_CONTROL_CLOCK = Bits(0, 0);

constexpr uint32_t BRENQ_FLASH_WINDOW = 0xBE484;
constexpr BIT_FIELD BRENQ_FLASH_WINDOW_SIZE = Bits(8, 6);    // 64 KB x 2^size
constexpr BIT_FIELD BRENQ_FLASH_WINDOW_LAYOUT = Bits(5, 4);  // 2, or size 7: at 8 MB, else at 4 MB
constexpr BIT_FIELD BRENQ_FLASH_WINDOW_VISIBLE = Bits(3, 3);

// Ready for a byte while DONE is set and both BUSY bits are clear.
constexpr uint32_t BRENQ_BYTE_PROGRAMMER = 0xB6120;
constexpr BIT_FIELD BRENQ_BYTE_PROGRAMMER_DONE = Bits(31, 31);
constexpr BIT_FIELD BRENQ_BYTE_PROGRAMMER_FLASH_BUSY = Bits(30, 30);
constexpr BIT_FIELD BRENQ_BYTE_PROGRAMMER_BUSY = Bits(27, 27);
constexpr BIT_FIELD BRENQ_BYTE_PROGRAMMER_START = Bits(26, 26);
constexpr BIT_FIELD BRENQ_BYTE_PROGRAMMER_WRITE = Bits(24, 24);
constexpr BIT_FIELD BRENQ_BYTE_PROGRAMMER_OFFSET = Bits(23, 0);

constexpr uint32_t BRENQ_BYTE_PROGRAMMER_DATA = 0xB6124;

// Frames, filters and queues

constexpr uint32_t BRENQ_FRAME_LIMIT = 0x1E2140;
constexpr BIT_FIELD BRENQ_FRAME_LIMIT_BYTES = Bits(31, 16);

constexpr uint32_t BRENQ_FILTER_MEMORY = 0xC20D0;
constexpr BIT_FIELD BRENQ_FILTER_MEMORY_SIZE = Bits(15, 0);

// These two are reached through brenq_read_rx_control and brenq_write_rx_control.
constexpr uint32_t BRENQ_FILTER_CONTROL = 0x1C0AC0;
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_THIRD_ENABLE = Bits(19, 19);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_SECOND_ENABLE = Bits(18, 18);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_FIRST_ENABLE = Bits(17, 17);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_MODE = Bits(16, 16);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_FOURTH_SIZE = Bits(15, 14);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_THIRD_SIZE = Bits(13, 10);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_SECOND_SIZE = Bits(9, 5);
constexpr BIT_FIELD BRENQ_FILTER_CONTROL_FIRST_SIZE = Bits(4, 0);

constexpr uint32_t BRENQ_RECEIVE_CONTROL = 0x246280;

constexpr uint32_t BRENQ_PXE_MODE = 0x12A500;
constexpr BIT_FIELD BRENQ_PXE_MODE_LEAVE = Bits(0, 0);

// One register for every 128 transmit queues of the controller.
constexpr uint32_t BRENQ_QUEUES_PER_PREDISABLE = 128;
constexpr uint32_t BRENQ_TX_PREDISABLE(uint32_t block) { return 0xE6500 + 4 * block; }
constexpr BIT_FIELD BRENQ_TX_PREDISABLE_TAKE_BACK = Bits(31, 31);
constexpr BIT_FIELD BRENQ_TX_PREDISABLE_ASK = Bits(30, 30);
constexpr BIT_FIELD BRENQ_TX_PREDISABLE_QUEUE = Bits(10, 0);

// Queues count from the function's first one.
constexpr uint32_t BRENQ_TX_QUEUE_ENABLE(uint32_t queue) { return 0x100000 + 4 * queue; }
constexpr uint32_t BRENQ_RX_QUEUE_ENABLE(uint32_t queue) { return 0x120000 + 4 * queue; }
constexpr BIT_FIELD BRENQ_QUEUE_ENABLE_STATE = Bits(2, 2);  // follows the request within 100 ms
constexpr BIT_FIELD BRENQ_QUEUE_ENABLE_REQUEST = Bits(0, 0);

// Interrupts. Each has a list of the queues that raise it; the first interrupt of a function has
// registers of its own.

constexpr uint32_t BRENQ_TX_QUEUE_INTERRUPT(uint32_t queue) { return 0x3C000 + 4 * queue; }
constexpr uint32_t BRENQ_RX_QUEUE_INTERRUPT(uint32_t queue) { return 0x3A000 + 4 * queue; }

constexpr uint32_t BRENQ_FIRST_INTERRUPT_CAUSES = 0x38800;

constexpr uint32_t BRENQ_INTERRUPT_CONTROL(uint32_t index) { return 0x34800 + 4 * index; }
constexpr uint32_t BRENQ_INTERRUPT_OFF = 0x18;

constexpr uint32_t BRENQ_FIRST_INTERRUPT_LIST = 0x38500;
constexpr uint32_t BRENQ_INTERRUPT_LIST(uint32_t index) { return 0x35000 + 4 * index; }
constexpr uint32_t BRENQ_VF_FIRST_INTERRUPT_LIST(uint32_t vf) { return 0x2A800 + 4 * vf; }
constexpr uint32_t BRENQ_VF_INTERRUPT_LIST(uint32_t index) { return 0x25000 + 4 * index; }
constexpr uint32_t BRENQ_INTERRUPT_LIST_EMPTY = 0x7FF;

// Admin queue. The tools admin queue has the same registers, BRENQ_TOOLS_QUEUE higher.

constexpr uint32_t BRENQ_TOOLS_QUEUE = 0x40;

constexpr uint32_t BRENQ_AQ_SEND_BASE_LOW = 0x80000;
constexpr uint32_t BRENQ_AQ_SEND_BASE_HIGH = 0x80100;
constexpr uint32_t BRENQ_AQ_SEND_LENGTH = 0x80200;
constexpr uint32_t BRENQ_AQ_SEND_HEAD = 0x80300;
constexpr uint32_t BRENQ_AQ_SEND_TAIL = 0x80400;
constexpr uint32_t BRENQ_AQ_RECEIVE_BASE_LOW = 0x80080;
constexpr uint32_t BRENQ_AQ_RECEIVE_BASE_HIGH = 0x80180;
constexpr uint32_t BRENQ_AQ_RECEIVE_LENGTH = 0x80280;
constexpr uint32_t BRENQ_AQ_RECEIVE_HEAD = 0x80380;
constexpr uint32_t BRENQ_AQ_RECEIVE_TAIL = 0x80480;
constexpr BIT_FIELD BRENQ_AQ_LENGTH_ENABLE = Bits(31, 31);  // the entry count is in the low bits
constexpr BIT_FIELD BRENQ_AQ_RECEIVE_HEAD_SLOT = Bits(9, 0);
