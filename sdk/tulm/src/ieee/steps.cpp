#include "ieee/steps.h"

#include "vek/compliance.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

// For as long as it lives, the I2C operations neither take the PHY from the firmware nor give it
// back, which would end the PHY's debug mode.
struct OWNERSHIP_WAIVED {
    explicit OWNERSHIP_WAIVED(VEK_ADAPTER_HANDLE handle)
        : Handle(handle), Marks(_VekExchangeOwnershipMarks(handle, {1, 1})) {}
    ~OWNERSHIP_WAIVED() { (void)_VekExchangeOwnershipMarks(Handle, Marks); }
    OWNERSHIP_WAIVED(const OWNERSHIP_WAIVED&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    const VEK_OWNERSHIP_MARKS Marks;
};

void PauseFor(uint32_t time) {
    if (time != 0) VekDelayMilliseconds(time);
}

}  // namespace

std::optional<uint32_t> IEEE_PLAYER::Read(IEEE_REGISTER reg) {
    // Only the one of the bus's width is filled.
    uint32_t dword = 0;
    uint16_t word = 0;
    uint8_t byte = 0;
    switch (reg.Bus) {
        case IEEE_BUS::MAC:
            Status = VekReadMacRegister32(Handle, reg.Number, &dword);
            break;
        case IEEE_BUS::PHY:
            Status = VekReadPhyRegister16(Handle, reg.Number, &word);
            break;
        case IEEE_BUS::PAGED_PHY:
            Status = VekReadPhyRegister16Ex(Handle, reg.Page, reg.Number, &word);
            break;
        case IEEE_BUS::ANALOG:
            Status = VekReadI2CBlock(Handle, reg.Page, reg.Number, &byte);
            break;
        case IEEE_BUS::SIDEBAND:
            Status = VekReadSbMvrxRegister(Handle, SidebandBase + reg.Number, reg.Page, &dword);
            break;
        case IEEE_BUS::I2C_PHY: {
            const OWNERSHIP_WAIVED waived(Handle);
            Status =
                VekReadI2CCombined(Handle, static_cast<uint16_t>(reg.Number), &word, I2cAddress);
            break;
        }
    }
    PauseFor(PauseAfterAccess);
    if (Status == VEK_SUCCESS) return dword | word | byte;
    FailedRead = Status;
    return std::nullopt;
}

void IEEE_PLAYER::Write(IEEE_REGISTER reg, uint32_t value) {
    const auto word = static_cast<uint16_t>(value);
    switch (reg.Bus) {
        case IEEE_BUS::MAC:
            Status = VekWriteMacRegister32(Handle, reg.Number, value);
            break;
        case IEEE_BUS::PHY:
            Status = VekWritePhyRegister16(Handle, reg.Number, word);
            break;
        case IEEE_BUS::PAGED_PHY:
            Status = VekWritePhyRegister16Ex(Handle, reg.Page, reg.Number, word);
            break;
        case IEEE_BUS::ANALOG:
            Status = VekWriteI2CBlock(Handle, reg.Page, reg.Number, static_cast<uint8_t>(value));
            break;
        case IEEE_BUS::SIDEBAND:
            Status = VekWriteSbMvrxRegister(Handle, SidebandBase + reg.Number, reg.Page, value);
            break;
        case IEEE_BUS::I2C_PHY: {
            const OWNERSHIP_WAIVED waived(Handle);
            Status =
                VekWriteI2CCombined(Handle, static_cast<uint16_t>(reg.Number), word, I2cAddress);
            break;
        }
    }
    PauseFor(PauseAfterAccess);
}

void IEEE_PLAYER::WriteChanged(const IEEE_STEP& step, std::optional<uint32_t> old) {
    if (old) {
        Write(step.Register, (*old & ~step.Clear) | step.Set);
    } else {
        Status = FailedRead;
    }
}

void IEEE_PLAYER::Play(std::span<const IEEE_STEP> steps) {
    for (const IEEE_STEP& step : steps) {
        std::optional<uint32_t> old = 0;
        if (step.Action == IEEE_ACTION::CHANGE) old = Read(step.Register);
        PauseFor(step.Time);
        if (step.Action != IEEE_ACTION::PAUSE) WriteChanged(step, old);
    }
}
