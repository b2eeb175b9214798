#include "module0/link/k30x_phy_script.h"

#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"
#include "registers/confirmed_read.h"

namespace {

constexpr uint32_t PHY_STATUS = 1;
constexpr uint16_t PHY_STATUS_LINK = 0x4;

bool ReadTarget(VEK_ADAPTER_HANDLE handle, const K30X_STEP& step, uint32_t* value) {
    uint16_t word = 0;
    bool done = false;
    switch (step.Target) {
        case K30X_TARGET::MAC:
            return _VekReadConfirmedMacRegister32(handle, step.Register, value) == VEK_SUCCESS;
        case K30X_TARGET::PHY:
            done = VekReadPhyRegister16(handle, step.Register, &word) == VEK_SUCCESS;
            break;
        case K30X_TARGET::PAGED_PHY:
            done = VekReadPhyRegister16Ex(handle, step.Page, step.Register, &word) == VEK_SUCCESS;
            break;
        case K30X_TARGET::INTERCONNECT:
            done = dovra_read_vlsk_reg(_VekK30xHw(handle), step.Register, &word) == DOVRA_SUCCESS;
            break;
        case K30X_TARGET::CLOCK:
            return true;
    }
    *value = word;
    return done;
}

void WriteTarget(VEK_ADAPTER_HANDLE handle, const K30X_STEP& step, uint32_t value) {
    const auto word = static_cast<uint16_t>(value);
    switch (step.Target) {
        case K30X_TARGET::MAC:
            (void)VekWriteMacRegister32(handle, step.Register, value);
            break;
        case K30X_TARGET::PHY:
            (void)VekWritePhyRegister16(handle, step.Register, word);
            break;
        case K30X_TARGET::PAGED_PHY:
            (void)VekWritePhyRegister16Ex(handle, step.Page, step.Register, word);
            break;
        case K30X_TARGET::INTERCONNECT:
            (void)dovra_write_vlsk_reg(_VekK30xHw(handle), step.Register, word);
            break;
        case K30X_TARGET::CLOCK:
            VekDelayMicroseconds(value);
            break;
    }
}

}  // namespace

void _VekK30xPlay(VEK_ADAPTER_HANDLE handle, std::initializer_list<K30X_STEP> steps) {
    for (const K30X_STEP& step : steps) {
        uint32_t value = 0;
        if (step.Clear != ~0u && !ReadTarget(handle, step, &value)) continue;
        WriteTarget(handle, step, (value & ~step.Clear) | step.Set);
    }
}

uint16_t _VekK30xPhyValue(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    uint16_t value = 0;
    return VekReadPhyRegister16(handle, reg, &value) == VEK_SUCCESS ? value : 0;
}

bool _VekK30xIsPhyLoopback(VEK_ADAPTER_HANDLE handle, bool on) {
    uint16_t control = 0;
    return VekReadPhyRegister16(handle, K30X_PHY_CONTROL, &control) == VEK_SUCCESS &&
           ((control & K30X_PHY_LOOPBACK) != 0) == on;
}

bool _VekK30xPhyHasLink(VEK_ADAPTER_HANDLE handle) {
    _VekK30xPhyValue(handle, PHY_STATUS);
    return (_VekK30xPhyValue(handle, PHY_STATUS) & PHY_STATUS_LINK) != 0;
}
