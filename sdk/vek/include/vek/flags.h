// What an adapter can be opened for, and the categories of the trace.
// The READMEs of the controller families, below sdk/vek/adapters, say which flags go together.
#pragma once
#include <cstdint>

// A family may add or clear bits of the stored value while it opens the adapter.
using VEK_INIT_FLAGS = uint32_t;
constexpr VEK_INIT_FLAGS VEK_INIT_TRANSMIT_RECEIVE = 0x8000'0000;
constexpr VEK_INIT_FLAGS VEK_INIT_FLASH = 0x4000'0000;
// For all operations on EEPROM words. Some adapters open with it only beside VEK_INIT_FLASH.
constexpr VEK_INIT_FLAGS VEK_INIT_SHADOW_RAM = 0x2000'0000;
// Marked in use, base driver stopped. Some adapters need it for traffic when they are also opened
// for their flash or shadow RAM.
constexpr VEK_INIT_FLAGS VEK_INIT_EXCLUSIVE = 0x1000'0000;
// Memory space and bus master on. Some adapters that are opened exclusively for traffic need this
// or VEK_INIT_SHADOW_RAM too, or a start leaves their hardware as it is.
constexpr VEK_INIT_FLAGS VEK_INIT_PCI_COMMAND = 0x0800'0000;
// 40 GbE: the loopback and filter tests need it. It also switches promiscuous mode on.
constexpr VEK_INIT_FLAGS VEK_INIT_VSI_LOOPBACK = 0x0100'0000;
constexpr VEK_INIT_FLAGS VEK_INIT_UTILITY = 0x0000'0800;  // set by zmu; nothing tests it
constexpr VEK_INIT_FLAGS VEK_INIT_FLASH_BY_PORTS = 0x0000'0200;
constexpr VEK_INIT_FLAGS VEK_INIT_ACCEPT_NEWER_FIRMWARE = 0x0000'0020;
constexpr VEK_INIT_FLAGS VEK_INIT_MANAGEABILITY_QUERY = 0x0000'0010;
constexpr VEK_INIT_FLAGS VEK_INIT_REGISTERS_BY_PORTS = 0x0000'0004;
constexpr VEK_INIT_FLAGS VEK_INIT_REGISTERS_BY_CONFIG_SPACE = 0x0000'0002;
// Without any of these an adapter is opened for identification only.
constexpr VEK_INIT_FLAGS VEK_INIT_ANY_USE =
    VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_EXCLUSIVE;

// A line may carry several categories; it is printed when one of them is on.
using VEK_DEBUG_MASK = uint32_t;
constexpr VEK_DEBUG_MASK VEK_TRACE_BASIC = 0x1;
constexpr VEK_DEBUG_MASK VEK_TRACE_MAC_READ = 0x2;
constexpr VEK_DEBUG_MASK VEK_TRACE_MAC_WRITE = 0x4;
constexpr VEK_DEBUG_MASK VEK_TRACE_TRANSMIT = 0x8;
constexpr VEK_DEBUG_MASK VEK_TRACE_RECEIVE = 0x10;
constexpr VEK_DEBUG_MASK VEK_TRACE_DESCRIPTORS = 0x20;
constexpr VEK_DEBUG_MASK VEK_TRACE_HARDWARE_CODE = 0x40;
constexpr VEK_DEBUG_MASK VEK_TRACE_PHY_READ = 0x80;
constexpr VEK_DEBUG_MASK VEK_TRACE_PHY_WRITE = 0x100;
constexpr VEK_DEBUG_MASK VEK_TRACE_INIT = 0x200;
constexpr VEK_DEBUG_MASK VEK_TRACE_RELEASE = 0x400;
constexpr VEK_DEBUG_MASK VEK_TRACE_START = 0x800;
constexpr VEK_DEBUG_MASK VEK_TRACE_LINK = 0x1000;
constexpr VEK_DEBUG_MASK VEK_TRACE_LOOPBACK = 0x2000;
constexpr VEK_DEBUG_MASK VEK_TRACE_OS = 0x4000;
constexpr VEK_DEBUG_MASK VEK_TRACE_FRONT_END = 0x8000;
constexpr VEK_DEBUG_MASK VEK_TRACE_ENTRY = 0x1'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_DRIVER = 0x2'0000;  // also switches the driver's own output on
constexpr VEK_DEBUG_MASK VEK_TRACE_EEPROM = 0x4'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_FLASH = 0x8'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_DIAGNOSTICS = 0x10'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_MEMORY = 0x20'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_PCI = 0x40'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_ERROR = 0x80'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_TIME_SYNC = 0x100'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_RDMA = 0x200'0000;
constexpr VEK_DEBUG_MASK VEK_TRACE_HMC = 0x400'0000;
