/*
 * Checks a 1 GbE adapter by provoking a condition in the hardware and reading back whether it
 * shows: a PHY without power, a pulled cable, a hot chip, coalesced DMA, a word in the mailbox.
 * The entry points at the end lean on the register helpers in the unnamed namespace. The
 * disconnect check is split over two calls, and the PHY setting left by the first is the starting
 * state of the second. The thermal check saves the adapter's thresholds, walks a forced
 * temperature through test thresholds and then writes the saved ones back.
 */
#include "module0/diagnostics/k30x_health_checks.h"

#include <iterator>

#include "engine/test_steps.h"
#include "families/stalled_transmit.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_mailbox.h"
#include "module0/k30x_register_access.h"
#include "registers/confirmed_read.h"
#include "tulm/k30x_status.h"
#include "tulm/tests.h"
#include "vek/link.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t CTRL = 0x0000;
constexpr uint32_t CTRL_PHY_POWER_DOWN = 1 << 24;

constexpr uint32_t MII_CONTROL = 0;
constexpr uint16_t MII_RESET = 0x8000;
constexpr uint32_t MII_VENDOR = 2;
constexpr uint16_t QNL_VENDOR = 0x0141;
constexpr uint32_t QNL_CONTROL = 16;
constexpr uint16_t QNL_EDPD = 0x0300;  // energy-detect power-down
constexpr uint32_t QNL_STATUS = 17;
constexpr uint16_t QNL_DISCONNECTED = 0x0010;

constexpr uint32_t TEMPERATURE = 0x8100;
// The nine bits of a reading are a sign in bit 8 and a magnitude in bits 7 to 0.
constexpr BIT_FIELD TEMPERATURE_READING = Bits(8, 0);
constexpr BIT_FIELD TEMPERATURE_NEGATIVE = Bits(8, 8);
constexpr BIT_FIELD TEMPERATURE_DEGREES = Bits(7, 0);
constexpr uint32_t ALARMS = 0x8110;
constexpr uint32_t ALARM_LOW = 1 << 30;
constexpr uint32_t ALARM_MIDDLE = 1 << 1;
constexpr uint32_t ALARM_HIGH = 1 << 0;
constexpr uint32_t FORCED_TEMPERATURE = 0x811C;  // with the fields of TEMPERATURE
constexpr uint32_t FORCED_ON = 1u << 31;

// 110, 115 and 120 degrees, each with a hysteresis of 10.
constexpr struct {
    uint32_t Register;
    uint32_t ForTest;
} kThresholds[] = {{0x8104, 0x030A'006E}, {0x8108, 0x100A'0073}, {0x810C, 0x800A'0078}};

constexpr uint32_t COALESCING = 0x2508;
constexpr uint32_t COALESCING_ON = 1u << 31;
constexpr BIT_FIELD COALESCING_WATCHDOG = Bits(13, 0);
constexpr uint32_t COALESCING_COUNT = 0x3F1C;

constexpr int kHottestDegrees = 90;
constexpr uint32_t kMail = 0xDEAD'BEEF;

VEK_STATUS PhyFailure() { return _TulmMakeStatus(TULM_PHY_REGISTER_TEST_FAILED); }

// A failed read is not reported: value starts as 0, so a read that stores nothing looks like a
// register that holds 0.
uint32_t ReadMac(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t value = 0;
    (void)VekReadMacRegister32(handle, offset, &value);
    return value;
}

// ---- The PHY

uint16_t ReadPhy(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    // The start value matters, because 0 is also what the power-down test expects from a PHY that
    // no longer answers.
    uint16_t value = 0;
    (void)VekReadPhyRegister16(handle, reg, &value);
    return value;
}

// Drops the bits in clear, then adds those in set: with 0x0300 for both, 0x0060 becomes 0x0360. If
// the read fails nothing is written, since the bits outside the two masks would be lost.
void ChangePhy(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t clear, uint16_t set) {
    uint16_t value = 0;
    if (VekReadPhyRegister16(handle, reg, &value) != VEK_SUCCESS) return;
    (void)VekWritePhyRegister16(handle, reg, (value & ~clear) | set);
}

// The setting takes effect with a software reset.
void SetEnergyDetect(VEK_ADAPTER_HANDLE handle, bool on) {
    ChangePhy(handle, QNL_CONTROL, QNL_EDPD, on ? QNL_EDPD : 0);
    ChangePhy(handle, MII_CONTROL, 0, MII_RESET);
}

// The half second gives the PHY time to answer again after the reset before its vendor register is
// read.
uint16_t VendorAfterReset(VEK_ADAPTER_HANDLE handle) {
    (void)VekResetAdapter(handle);
    VekDelayMilliseconds(500);
    return ReadPhy(handle, MII_VENDOR);
}

// Brings the adapter to the state that CheckDisconnect expects: a link that has been up, and
// energy detect off. Without a link at the start a later disconnect would say nothing about the
// cable, so that case ends before the PHY setting is touched.
VEK_STATUS PrepareDisconnect(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Starting link disconnect prep. Resetting then checking for link...\n");
    (void)VekResetAdapter(adapter->VekHandle);
    if (!TulmWaitForValidLink(adapter, nullptr, 0)) {
        return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                               "Couldnt link. Returning error.\n");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Disabling EDPD bits 9:8 in register 16 then soft resetting...\n");
    SetEnergyDetect(adapter->VekHandle, false);
    VekDelayMilliseconds(10'000);
    return VEK_SUCCESS;
}

// The disconnected bit has to go from clear to set while the cable is out. With energy detect
// still off it must read 0, and once energy detect is on it must come up. A bit stuck at 1 fails
// the first half; a bit stuck at 0, or a cable that is still plugged in, fails the second.
VEK_STATUS CheckDisconnect(VEK_ADAPTER_HANDLE handle) {
    const auto disconnected = [&] { return (ReadPhy(handle, QNL_STATUS) & QNL_DISCONNECTED) != 0; };
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Starting link disconnect test. Verifying register 0x11.4...\n");
    VekDelayMilliseconds(2000);
    if (disconnected()) {
        return VekTraceFailure(PhyFailure(), TULM_TRACE_TEST_ERROR,
                               "0x11.4 is still set. No link disconnect verified\n");
    }
    // Undoes the setting of PrepareDisconnect; energy detect stays on whichever way the poll ends.
    SetEnergyDetect(handle, true);
    VekDelayMilliseconds(2000);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, 30, 500'000, disconnected)) {
        return VekTraceFailure(PhyFailure(), TULM_TRACE_TEST_ERROR,
                               "0x11.4 is not set. No link disconnect verified\n");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Link disconnect was validated successfully!\n");
    return VEK_SUCCESS;
}

// ---- Thermal alarms. The firmware uses the same registers, hence the semaphore.

struct ALARM_STEP {
    int Degrees;
    uint32_t Alarms;
};

// A null hw counts as a semaphore that could not be taken, so callers need no check of their own.
// A success has to be matched by dovra_put_hw_semaphore_generic.
bool TakeSemaphore(dovra_hw* hw) {
    return hw != nullptr && dovra_get_hw_semaphore_generic(hw) == DOVRA_SUCCESS;
}

// Sign and magnitude, not two's complement: 0x105 has bit 8 set and 5 below it, which makes -5.
int DegreesOf(uint32_t reading) {
    const int degrees = static_cast<int>(GetBits(reading, TEMPERATURE_DEGREES));
    return GetBits(reading, TEMPERATURE_NEGATIVE) ? -degrees : degrees;
}

// A forced value that is still switched on would hide the sensor, so it is switched off first and
// gets 10 ms to fade. The result stays in its raw nine bits, sign included, because CheckAlarms
// writes it unchanged into FORCED_TEMPERATURE.
uint32_t ReadRealTemperature(VEK_ADAPTER_HANDLE handle) {
    const uint32_t forced = ReadMac(handle, FORCED_TEMPERATURE);
    if (forced & FORCED_ON) {
        _VekK30xWriteRegister(handle, FORCED_TEMPERATURE, forced & ~FORCED_ON);
        VekDelayMilliseconds(10);
    }
    return GetBits(ReadMac(handle, TEMPERATURE), TEMPERATURE_READING);
}

// Forces one temperature and returns the alarms it causes. For -5 the register gets 0x8000'0105:
// the on bit, the sign and the magnitude. The caller holds the semaphore, also during the 50 ms in
// which the alarms follow. Other bits of ALARMS are masked away, since the walk compares for
// equality.
uint32_t AlarmsAt(VEK_ADAPTER_HANDLE handle, int degrees) {
    const uint32_t forced =
        PutBits(FORCED_ON, TEMPERATURE_DEGREES, degrees < 0 ? -degrees : degrees);
    _VekK30xWriteRegister(handle, FORCED_TEMPERATURE,
                          PutBits(forced, TEMPERATURE_NEGATIVE, degrees < 0));
    VekDelayMilliseconds(50);
    return ReadMac(handle, ALARMS) & (ALARM_LOW | ALARM_MIDDLE | ALARM_HIGH);
}

// Degree by degree up through the thresholds and down again: each change must come at its step.
bool WalkThroughAlarms(VEK_ADAPTER_HANDLE handle, dovra_hw* hw, int degrees) {
    // Where the alarms change, and what they must be from there on. Rising, an alarm comes one
    // degree above its threshold, so 110 gives 111. Falling, it goes one degree below the
    // threshold less the hysteresis: 120 - 10 = 110 gives 109, and likewise 104 and 99. The first
    // row is the start, where no alarm may be on.
    const ALARM_STEP steps[] = {
        {degrees, 0},
        {111, ALARM_LOW},
        {116, ALARM_LOW | ALARM_MIDDLE},
        {121, ALARM_LOW | ALARM_MIDDLE | ALARM_HIGH},
        {109, ALARM_LOW | ALARM_MIDDLE},
        {104, ALARM_LOW},
        {99, 0},
    };
    // Rows before this index are reached by going up, the others by going down, so the walk turns
    // as soon as the row for 121 has been met.
    constexpr uint32_t kFirstFallingStep = 4;
    // step is the row to be met next. From 90 the loop takes 32 samples up to 121 and 22 more from
    // 120 down to 99.
    for (uint32_t step = 0;;) {
        // Taken anew for each sample, which lets the firmware reach the registers in between.
        if (!TakeSemaphore(hw)) return false;
        const uint32_t alarms = AlarmsAt(handle, degrees);
        dovra_put_hw_semaphore_generic(hw);
        const auto text = [&](uint32_t alarm) { return alarms & alarm ? " TRUE " : "FALSE "; };
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Thermal state : %d\t%03d\t%s\t%s\t%s\n", step,
                      degrees, text(ALARM_LOW), text(ALARM_MIDDLE), text(ALARM_HIGH));
        // While the alarms equal those of the last row met there is nothing to check. Once they
        // differ, degree and alarms must both fit the next row, so a change that comes early or in
        // the wrong combination fails. At step 0 there is no earlier row, and the start is checked
        // at once.
        if (step == 0 || alarms != steps[step - 1].Alarms) {
            if (degrees != steps[step].Degrees || alarms != steps[step].Alarms) return false;
            if (++step == std::size(steps)) return true;
        }
        // Catches a change that does not come: if the middle alarm is missing at 116, the next
        // degree, 117, lies past the row and the walk ends.
        if (step < kFirstFallingStep ? ++degrees > steps[step].Degrees
                                     : --degrees < steps[step].Degrees) {
            return false;
        }
    }
}

// The temperature is read even without the semaphore, so that an overheated adapter is reported as
// such and not as a wrong alarm. Beyond that point the semaphore is required, because the
// thresholds are about to be written.
VEK_STATUS CheckAlarms(VEK_ADAPTER_HANDLE handle, dovra_hw* hw) {
    const bool locked = TakeSemaphore(hw);
    const uint32_t reading = ReadRealTemperature(handle);
    // The walk climbs from the real reading and needs a start without alarms. A reading of 90
    // still passes and leaves 21 degrees to the first step at 111.
    if (DegreesOf(reading) > kHottestDegrees) {
        if (locked) dovra_put_hw_semaphore_generic(hw);
        return _TulmMakeStatus(TULM_ADAPTER_OVERHEATED);
    }
    if (!locked) return _TulmMakeStatus(TULM_WRONG_ALARM);
    for (const auto& row : kThresholds) _VekK30xWriteRegister(handle, row.Register, row.ForTest);
    // The forced value begins as the real one, in the same bit layout, so switching over does not
    // make the temperature jump.
    _VekK30xWriteRegister(handle, FORCED_TEMPERATURE, FORCED_ON | reading);
    dovra_put_hw_semaphore_generic(hw);
    VekDelayMilliseconds(500);
    return WalkThroughAlarms(handle, hw, DegreesOf(reading)) ? VEK_SUCCESS
                                                             : _TulmMakeStatus(TULM_WRONG_ALARM);
}

}  // namespace

// Reads the vendor ID three times: before the power-down, during it and after it. The first check
// is needed because a PHY that does not answer at all reads as 0 and would pass for one that was
// powered down.
VEK_STATUS _TulmK30xTestPhyPowerDown(TULM_ADAPTER_NODE* adapter) {
    if (K30xPhyTypeOf(adapter) != dovra_phy_qnl) return VEK_NOT_IMPLEMENTED;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting Quenlow PHY Powerdown Test\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Resetting the adapter and validating PHY is working...\n");
    uint16_t vendor = VendorAfterReset(handle);
    if (vendor != QNL_VENDOR) {
        return VekTraceFailure(PhyFailure(), TULM_TRACE_TEST_ERROR,
                               "PHY ID Vendor incorrect. Read 0x%04x but expected 0x%04x\n", vendor,
                               QNL_VENDOR);
    }

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Phy is working, powering down now via bit 24 in CTRL register...\n");
    _VekK30xSetBits(handle, CTRL, CTRL_PHY_POWER_DOWN);
    VekDelayMilliseconds(500);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Validating that PHY cannot be accessed by reading vendor ID register 2...\n");
    vendor = ReadPhy(handle, MII_VENDOR);
    if (vendor != 0) {
        return VekTraceFailure(
            PhyFailure(), TULM_TRACE_TEST_ERROR,
            "PHY ID Vendor did not return 0 - returned 0x%04x. PHY did not power down\n", vendor);
    }

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Vendor ID correctly returned 0. Powering PHY up...\n");
    // The test does not clear the power-down bit itself; it relies on this reset to bring the PHY
    // back.
    vendor = VendorAfterReset(handle);
    if (vendor != QNL_VENDOR) {
        return VekTraceFailure(
            PhyFailure(), TULM_TRACE_TEST_ERROR,
            "PHY ID Vendor incorrect after power up. Read 0x%04x but expected 0x%04x\n", vendor,
            QNL_VENDOR);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Vendor ID correctly returned value. Test passed!\n");
    return VEK_SUCCESS;
}

// Nothing is kept in memory between the two calls. The second relies on the PHY still having
// energy detect off, so nothing that changes this may run in between.
VEK_STATUS _TulmK30xTestLinkDisconnect(TULM_ADAPTER_NODE* adapter, bool prepare) {
    if (K30xPhyTypeOf(adapter) != dovra_phy_qnl) return VEK_NOT_IMPLEMENTED;
    return prepare ? PrepareDisconnect(adapter) : CheckDisconnect(adapter->VekHandle);
}

VEK_STATUS _TulmK30xTestOverheatingAlarms(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering _TulmK30xTestOverheatingAlarms Test\n");
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    dovra_hw* hw = _VekK30xHw(handle);
    // The adapter is protected by its own thresholds, which no reset brings back.
    uint32_t own[std::size(kThresholds)] = {};
    for (size_t i = 0; i < std::size(own); ++i) {
        // These values are written back later as protection limits, so a read that cannot be
        // confirmed ends the test while nothing has been changed yet.
        if (_VekReadConfirmedMacRegister32(handle, kThresholds[i].Register, &own[i]) !=
            VEK_SUCCESS) {
            return _TulmMakeStatus(TULM_WRONG_ALARM);
        }
    }
    const VEK_STATUS status = CheckAlarms(handle, hw);
    if (TakeSemaphore(hw)) {
        // The forced temperature goes first, so that the adapter's own limits are not compared
        // with a made-up value.
        _VekK30xClearBits(handle, FORCED_TEMPERATURE, FORCED_ON);
        for (size_t i = 0; i < std::size(own); ++i)
            _VekK30xWriteRegister(handle, kThresholds[i].Register, own[i]);
        dovra_put_hw_semaphore_generic(hw);
    }
    return status;
}

VEK_STATUS _TulmK461TestDmac(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint32_t control = 0;
    const bool known = VekReadMacRegister32(handle, COALESCING, &control) == VEK_SUCCESS;
    TULM_TXRX_PARAMETERS parameters = {};
    parameters.PacketsToSend = 100;
    // Paced by the adapter's own watchdog setting: a field of 10 gives 640.
    parameters.PacketPacingMicrosecondValue = GetBits(control, COALESCING_WATCHDOG) * 64;
    parameters.PacketFormat = 0xFFFF'FFFF'FF01'0000;  // packet type 1, pattern 0
    parameters.IgnoreLinkStatus = true;
    // No reset and no start are asked for, because COALESCING is written before the transmit and
    // has to stay in force during it.
    parameters.DontResetAdapter = true;
    parameters.DontStartAdapter = true;
    VEK_LINK_SETTINGS settings = {};
    settings.Size = sizeof settings;
    settings.AutoNegAdvertisedSpeedDuplex = VEK_SPEED_1G;
    settings.ForcedSpeedDuplex = VEK_SPEED_1G;
    settings.LoopbackMode = TULM_LOOPBACK_MAC;

    // Skipped if the register could not be read, as its other bits are taken from that reading.
    if (known) _VekK30xWriteRegister(handle, COALESCING, control | COALESCING_ON);
    // The value is dropped: the check after the transmit compares with zero, not with an earlier
    // reading.
    ReadMac(handle, COALESCING_COUNT);
    const VEK_STATUS status = _TulmTransmitUnlessStalled(adapter, &parameters, &settings);
    // The counter is judged only after a transmit that succeeded; another status is passed on as
    // it is.
    if (status != VEK_SUCCESS) return status;
    if (ReadMac(handle, COALESCING_COUNT) > 0) return VEK_SUCCESS;
    return _TulmMakeStatus(TULM_DMAC_TEST_FAILED);
}

// Writes one word to mailbox 0 and reads it back, both through the hw of adapter; virtual_function
// and stop take no part. The results of the two calls are ignored because received starts as 0, so
// a read that stores nothing fails the comparison.
VEK_STATUS _TulmK30xTestIovMailbox(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* virtual_function,
                                   TULM_STOP_WORD* stop) {
    dovra_hw* hw = _VekK30xHw(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\n_TulmK30xTestIovMailbox Testing VF Mailbox\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Sending message 0xDEADBEEF from PF to VF0\n");
    (void)dovra_write_mbx(hw, &kMail, 1, 0);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Receiving message on VF\n");
    uint32_t received = 0;
    (void)dovra_read_mbx(hw, &received, 1, 0);
    if (received != kMail) {
        return VekTraceFailure(
            _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), VEK_TRACE_DIAGNOSTICS,
            " Message was not correct. Received nothing or 0x%08x instead of 0xDEADBEEF\n",
            received);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Mail sent successfully\n");
    return VEK_SUCCESS;
}
