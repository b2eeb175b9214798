// Keys that the tests of the viewers press again and again, and an adapter with every kind of
// register that the 40 GbE family lacks.
#pragma once
#include <gtest/gtest.h>

#include <string>

#include "machine/kit/inspect.h"
#include "rof/register_fields.h"
#include "testing/bare_adapter_fixture.h"
#include "testing/log_fixture.h"
#include "windows/console_fixture.h"

// The selectors outlast a screen, but shall not outlast a test.
struct VIEWER_CONSOLE : CONSOLE {
    VIEWER_CONSOLE() { RofRegisterSelectors() = {}; }
    ~VIEWER_CONSOLE() { EXPECT_TRUE(Cursor() == (PLACE{0, 0}) && CursorIsVisible()); }
};

// Opens the popup of the present field, types over its digits and saves.
inline std::string Edit(const std::string& digits) { return kEnter + digits + kEnter; }
// Replaces what an input box offers.
inline std::string Answer(const std::string& text) {
    return Times(4, kBackspace) + text + kEnter + kEnter;
}

// Each kind lies in a range of the simulated function's registers, a dword apiece.
constexpr uint32_t MphyAt(uint32_t reg) { return 0x1'0000 + 4 * reg; }
constexpr uint32_t IndirectAt(uint32_t reg) { return 0x2'0000 + 4 * reg; }
constexpr uint32_t AnalogAt(uint32_t page, uint32_t reg) {
    return 0x3'0000 + 0x400 * page + 4 * reg;
}
constexpr uint32_t kMphyMode = 0x4'0000;
constexpr uint32_t kNoSuchRegister = 0xF0;  // and above: reads fail

struct ALL_KINDS_ADAPTER : BARE_ADAPTER {
    ALL_KINDS_ADAPTER() : BARE_ADAPTER("adapter 0:3:0.0 brenq\n") {
        Table.ReadMphyRegister = [](auto handle, uint32_t reg, uint32_t* value) {
            if (reg >= kNoSuchRegister) return VEK_IO_FAILURE;
            return VekReadMacRegister32(handle, MphyAt(reg), value);
        };
        Table.WriteMphyRegister = [](auto handle, uint32_t reg, uint32_t value, uint8_t flag) {
            EXPECT_EQ(flag, 0);
            return VekWriteMacRegister32(handle, MphyAt(reg % 0x100), value);
        };
        Table.ReadIndirectRegister = [](auto handle, uint32_t reg, uint32_t* value) {
            return VekReadMacRegister32(handle, IndirectAt(reg), value);
        };
        Table.WriteIndirectRegister = [](auto handle, uint32_t reg, uint32_t value) {
            return VekWriteMacRegister32(handle, IndirectAt(reg), value);
        };
        Table.ReadI2CBlock = [](auto handle, uint32_t page, uint32_t reg, uint8_t* value) {
            return VekReadMacRegister8(handle, AnalogAt(page, reg), value);
        };
        Table.WriteI2CBlock = [](auto handle, uint32_t page, uint32_t reg, uint8_t value) {
            return VekWriteMacRegister32(handle, AnalogAt(page, reg), value);
        };
        Table.SetMphyGbeMode = [](auto handle) {
            return VekWriteMacRegister32(handle, kMphyMode, 1);
        };
        Table.SetMphyQueltLoopback = [](auto handle) {
            return VekWriteMacRegister32(handle, kMphyMode, 3);
        };
    }
};
