// The lines of a Microwire EEPROM in an adapter's control register, for families that drive them
// bit by bit. Which bits follow each other, and how long they take, is the family's own.
#pragma once
#include <cstdint>
#include <limits>

#include "registers/confirmed_read.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/registers.h"

constexpr BIT_FIELD MICROWIRE_OUTPUT = Bits(3, 3);  // the part's own line
constexpr BIT_FIELD MICROWIRE_INPUT = Bits(2, 2);
constexpr BIT_FIELD MICROWIRE_SELECT = Bits(1, 1);
constexpr BIT_FIELD MICROWIRE_CLOCK = Bits(0, 0);

// For one access to the EEPROM, which may take several commands. After a register access that fails
// no more bits of a command are sent, for they would make up another one, or reach another word.
template <typename REGISTER>
struct MICROWIRE_LINES {
    VEK_ADAPTER_HANDLE Handle;
    uint32_t Control;  // the register's offset
    REGISTER Value = 0;
    bool Known = false;               // Value holds what was driven
    bool Broken = false;              // the current command is not sent any further
    VEK_STATUS Status = VEK_SUCCESS;  // the first failure

    // Before every command: takes the lines as they are.
    void Begin() {
        WithdrawBroken();
        Read();
    }

    // At the end, too, or the part would take the next command for more of this one.
    void WithdrawBroken() {
        if (!Broken) return;
        Broken = false;
        if (Known) Set(MICROWIRE_SELECT, 0).Set(MICROWIRE_CLOCK, 0).Write();
    }

    void Read() {
        if (Broken) return;
        REGISTER reading = 0;
        Check(ReadControl(&reading));
        // A lost read gives 0 or all ones. Of the lines that are driven, not every controller need
        // show more than the select.
        const bool is_selected = GetBits(Value, MICROWIRE_SELECT) != 0;
        if (reading == std::numeric_limits<REGISTER>::max() ||
            (is_selected && GetBits(reading, MICROWIRE_SELECT) == 0)) {
            Check(VEK_REGISTERS_UNREACHABLE);
        }
        if (Broken) return;
        Value = Known ? PutBits(reading, kDriven, GetBits(Value, kDriven)) : reading;
        Known = true;
    }

    MICROWIRE_LINES& Set(BIT_FIELD line, uint32_t level) {
        Value = PutBits(Value, line, level);
        return *this;
    }

    void Write(uint32_t wait_us = 0) {
        if (Broken) return;
        Check(WriteControl());
        if (wait_us != 0) VekDelayMicroseconds(wait_us);
    }

    // False for a broken command.
    bool Output() const { return !Broken && GetBits(Value, MICROWIRE_OUTPUT) != 0; }

private:
    static constexpr BIT_FIELD kDriven = Bits(2, 0);

    void Check(VEK_STATUS status) {
        Status = VekFirstFailure(Status, status);
        if (status != VEK_SUCCESS) Broken = true;
    }

    VEK_STATUS ReadControl(REGISTER* value) const {
        if constexpr (sizeof(REGISTER) == 1) return VekReadMacRegister8(Handle, Control, value);
        if constexpr (sizeof(REGISTER) == 4) {
            // Such a register has other fields, which a lost read of 0 would clear.
            return Known ? VekReadMacRegister32(Handle, Control, value)
                         : _VekReadConfirmedMacRegister32(Handle, Control, value);
        }
    }
    VEK_STATUS WriteControl() const {
        if constexpr (sizeof(REGISTER) == 1) return VekWriteMacRegister8(Handle, Control, Value);
        if constexpr (sizeof(REGISTER) == 4) return VekWriteMacRegister32(Handle, Control, Value);
    }
};
