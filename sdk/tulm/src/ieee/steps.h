// The compliance modes as tables of steps, on all the buses that lead to a PHY or a serial link.
// Unlike the scripts of "vek/registers.h" they go on after a failure, so that a way back is always
// walked to its end. Times are in milliseconds.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "vek/records.h"
#include "vek/status.h"

enum class IEEE_BUS : uint8_t { MAC, PHY, PAGED_PHY, ANALOG, SIDEBAND, I2C_PHY };

struct IEEE_REGISTER {
    IEEE_BUS Bus;
    uint32_t Page;  // or MDIO device, or sideband target
    uint32_t Number;
};

constexpr IEEE_REGISTER Mac(uint32_t offset) { return {IEEE_BUS::MAC, 0, offset}; }
constexpr IEEE_REGISTER Phy(uint32_t reg) { return {IEEE_BUS::PHY, 0, reg}; }
constexpr IEEE_REGISTER Phy(uint32_t page, uint32_t reg) {
    return {IEEE_BUS::PAGED_PHY, page, reg};
}
// A byte of the 10 GbE family's paged I2C device.
constexpr IEEE_REGISTER Analog(uint32_t page, uint32_t reg) {
    return {IEEE_BUS::ANALOG, page, reg};
}
constexpr IEEE_REGISTER Sideband(uint32_t reg, uint32_t target = 0) {
    return {IEEE_BUS::SIDEBAND, target, reg};
}
// Of the external PHY at the player's I2cAddress.
constexpr IEEE_REGISTER I2cPhy(uint32_t reg) { return {IEEE_BUS::I2C_PHY, 0, reg}; }

enum class IEEE_ACTION : uint8_t { PUT, CHANGE, PAUSE };

struct IEEE_STEP {
    IEEE_ACTION Action;
    IEEE_REGISTER Register;
    uint32_t Clear;
    uint32_t Set;
    uint32_t Time;
};

constexpr IEEE_STEP Put(IEEE_REGISTER reg, uint32_t value) {
    return {IEEE_ACTION::PUT, reg, 0, value, 0};
}
// Reads, waits for `pause` and writes. A register that cannot be read is left alone.
constexpr IEEE_STEP Change(IEEE_REGISTER reg, uint32_t clear, uint32_t set, uint32_t pause = 0) {
    return {IEEE_ACTION::CHANGE, reg, clear, set, pause};
}
constexpr IEEE_STEP Set(IEEE_REGISTER reg, uint32_t bits, uint32_t pause = 0) {
    return Change(reg, 0, bits, pause);
}
constexpr IEEE_STEP Clear(IEEE_REGISTER reg, uint32_t bits, uint32_t pause = 0) {
    return Change(reg, bits, 0, pause);
}
constexpr IEEE_STEP Pause(uint32_t time) { return {IEEE_ACTION::PAUSE, {}, 0, 0, time}; }

struct IEEE_PLAYER {
    std::optional<uint32_t> Read(IEEE_REGISTER reg);
    void Write(IEEE_REGISTER reg, uint32_t value);
    // The second half of a changing step, for a value that was read earlier; none writes nothing.
    void WriteChanged(const IEEE_STEP& step, std::optional<uint32_t> old);
    void Play(std::span<const IEEE_STEP> steps);
    void Play(std::initializer_list<IEEE_STEP> steps) { Play({steps.begin(), steps.size()}); }

    VEK_ADAPTER_HANDLE Handle;
    VEK_STATUS Status = VEK_SUCCESS;  // of the last access
    uint32_t PauseAfterAccess = 0;
    uint32_t SidebandBase = 0;  // added to every sideband register
    uint8_t I2cAddress = 0;
    VEK_STATUS FailedRead = VEK_SUCCESS;  // the latest; it stands for the write that is left out
};
