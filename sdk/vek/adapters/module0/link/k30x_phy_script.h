// Scripts that mix accesses to the PHY, the MAC and the interconnect between them, as the loopbacks
// need. A script goes on after a failed access; a register that could not be read is not written.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "module0/link/k30x_link_registers.h"
#include "vek/records.h"

constexpr uint32_t K30X_PHY_CONTROL = 0;
constexpr uint16_t K30X_PHY_RESET = 0x8000;
constexpr uint16_t K30X_PHY_LOOPBACK = 0x4000;
constexpr uint16_t K30X_PHY_NEGOTIATE = 0x1000;
constexpr uint16_t K30X_PHY_RESTART = 0x0200;
constexpr uint16_t K30X_PHY_FULL_DUPLEX = 0x0100;
constexpr uint16_t K30X_PHY_10_FULL = K30X_PHY_FULL_DUPLEX;
constexpr uint16_t K30X_PHY_100_FULL = K30X_PHY_FULL_DUPLEX | 0x2000;
constexpr uint16_t K30X_PHY_1000_FULL = K30X_PHY_FULL_DUPLEX | 0x0040;

// Many PHYs show further registers through this pair.
constexpr uint32_t K30X_PHY_DEBUG_ADDRESS = 29;
constexpr uint32_t K30X_PHY_DEBUG_DATA = 30;

// A register that is reached by page and number, even on page 0.
struct K30X_PAGED_REGISTER {
    uint32_t Page;
    uint32_t Number;
};

// An M88 with one of these set takes its own signal, from a plug, for a partner's.
constexpr K30X_PAGED_REGISTER K30X_M88_STUB_TEST = {6, 18};
constexpr uint16_t K30X_M88_STUB_TEST_ON = 0x8;
constexpr K30X_PAGED_REGISTER K30X_M88_OLD_STUB_TEST = {6, 16};
constexpr uint16_t K30X_M88_OLD_STUB_TEST_ON = 0x20;

// Of the PHYs of a chipset.
constexpr K30X_PAGED_REGISTER K30X_PHY_PORT_MODE = {0x301, 16};
constexpr K30X_PAGED_REGISTER K30X_PHY_PORT_CONTROL = {0x308, 16};
constexpr K30X_PAGED_REGISTER K30X_PHY_PORT_LOOPBACK = {0x308, 18};

enum class K30X_TARGET : uint8_t { MAC, PHY, PAGED_PHY, INTERCONNECT, CLOCK };

struct K30X_STEP {
    K30X_TARGET Target;
    uint32_t Page;
    uint32_t Register;
    uint32_t Clear;  // all ones: a plain write, without a read
    uint32_t Set;    // for the clock: microseconds
};

constexpr K30X_STEP MacChange(uint32_t reg, uint32_t clear, uint32_t set) {
    return {K30X_TARGET::MAC, 0, reg, clear, set};
}
constexpr K30X_STEP MacWrite(uint32_t reg, uint32_t value) { return MacChange(reg, ~0u, value); }
constexpr K30X_STEP MacSet(uint32_t reg, uint32_t bits) { return MacChange(reg, 0, bits); }
constexpr K30X_STEP MacClear(uint32_t reg, uint32_t bits) { return MacChange(reg, bits, 0); }
// Replaces the speed in the device control register, and sets the other `bits` too.
constexpr K30X_STEP MacForce(uint32_t bits) { return MacChange(DOVRA_CTRL, K30X_CTRL_SPEED, bits); }

constexpr K30X_STEP PhyChange(uint32_t reg, uint32_t clear, uint32_t set) {
    return {K30X_TARGET::PHY, 0, reg, clear, set};
}
constexpr K30X_STEP PhyChange(K30X_PAGED_REGISTER reg, uint32_t clear, uint32_t set) {
    return {K30X_TARGET::PAGED_PHY, reg.Page, reg.Number, clear, set};
}
constexpr K30X_STEP PhyWrite(auto reg, uint32_t value) { return PhyChange(reg, ~0u, value); }
constexpr K30X_STEP PhySet(auto reg, uint32_t bits) { return PhyChange(reg, 0, bits); }
constexpr K30X_STEP PhyClear(auto reg, uint32_t bits) { return PhyChange(reg, bits, 0); }
constexpr K30X_STEP PhyControl(uint32_t value) { return PhyWrite(K30X_PHY_CONTROL, value); }

constexpr K30X_STEP InterconnectWrite(uint32_t reg, uint32_t value) {
    return {K30X_TARGET::INTERCONNECT, 0, reg, ~0u, value};
}
constexpr K30X_STEP InterconnectClear(uint32_t reg, uint32_t bits) {
    return {K30X_TARGET::INTERCONNECT, 0, reg, bits, 0};
}

constexpr K30X_STEP PauseUs(uint32_t time) { return {K30X_TARGET::CLOCK, 0, 0, 0, time}; }
constexpr K30X_STEP PauseMs(uint32_t time) { return PauseUs(time * 1000); }

void _VekK30xPlay(VEK_ADAPTER_HANDLE handle, std::initializer_list<K30X_STEP> steps);

uint16_t _VekK30xPhyValue(VEK_ADAPTER_HANDLE handle, uint32_t reg);  // 0 after a failure
// Whether the PHY's loopback is seen to be on, or off.
bool _VekK30xIsPhyLoopback(VEK_ADAPTER_HANDLE handle, bool on);
// Reads the status twice, since it remembers a loss of the link until it has been read.
bool _VekK30xPhyHasLink(VEK_ADAPTER_HANDLE handle);
