#include "module4/moxel_phy.h"

#include <algorithm>
#include <span>

#include "module4/moxel_adapter.h"
#include "module4/moxel_registers.h"

namespace {

// MOXEL_MDIO takes a management frame without its preamble. These hold start, operation and
// turnaround.
constexpr uint32_t FRAME_22_READ = 0x6002'0000;
constexpr uint32_t FRAME_22_WRITE = 0x5002'0000;
constexpr uint32_t FRAME_45_ADDRESS = 0x0002'0000;
constexpr uint32_t FRAME_45_READ = 0x3002'0000;
constexpr uint32_t FRAME_45_WRITE = 0x1002'0000;
constexpr BIT_FIELD FRAME_PHY = Bits(27, 23);
constexpr BIT_FIELD FRAME_TARGET = Bits(22, 18);
constexpr uint32_t DEVICES_OF_A_PHY = 32;

constexpr uint32_t MDIO_STATUS = 0x21F0;
constexpr uint32_t MDIO_STATUS_ENDED = 1;  // clause 45 only; cleared by writing it

// In the EEPROM's settings section: a byte for each of four ports, high byte first.
constexpr uint32_t SETTINGS_PHY_TYPES = 12;
constexpr uint32_t SETTINGS_PHY_ADDRESSES = 56;
constexpr uint32_t SETTINGS_PORTS = 4;

// Clause 22.
constexpr uint32_t CONTROL = 0;
constexpr uint16_t CONTROL_RESET = 0x8000;
constexpr uint16_t CONTROL_LOOPBACK = 0x4000;
constexpr uint16_t CONTROL_NEGOTIATE_1G = 0x1140;
constexpr uint32_t STATUS = 1;
constexpr uint32_t ADVERTISEMENT = 4;
constexpr uint16_t ADVERTISEMENT_KEPT = 0x3C1F;  // all but the speeds below 1 Gb/s
constexpr uint16_t ADVERTISEMENT_SET = 0xC000;
constexpr uint32_t GIGABIT_CONTROL = 9;
constexpr uint16_t GIGABIT_CONTROL_HALF_DUPLEX = 0x0100;
constexpr uint32_t EXTENDED_CONTROL = 23;
constexpr uint32_t INTERRUPT_MASK = 25;
constexpr uint32_t EXTENDED_STATUS = 30;

// Clause 45.
constexpr uint32_t PMA = MOXEL_MMD_PMA;
constexpr uint32_t PMA_ID_HIGH = 2;
constexpr uint32_t PMA_ID_LOW = 3;
constexpr BIT_FIELD PMA_ID_LOW_REVISION = Bits(3, 0);
constexpr uint32_t PMA_PROCESSOR = 0xC300;  // 0 holds the firmware, 2 lets it run
constexpr uint32_t PCS = MOXEL_MMD_PCS;
constexpr uint32_t PCS_HEARTBEAT = 0xD7EE;
constexpr uint32_t PCS_FIRMWARE_CONTROL = 0xE854;

constexpr uint32_t kPhyWithPages = 4;
constexpr uint32_t kClause22FrameMs = 3;
constexpr uint32_t kFramePolls = 1000;
constexpr uint32_t kFramePauseUs = 1;
constexpr uint32_t kSoftResetReads = 100;
constexpr uint32_t kHeartbeatMs = 10;
constexpr uint32_t kFirmwareLoadMs = 690;
constexpr uint32_t kFirmwareAttempts = 10;
constexpr uint32_t kFirmwarePauseUs = 1'000;
constexpr uint32_t kFirmwareStatePolls = 600;
constexpr uint32_t kFirmwareStatePauseMs = 10;
constexpr uint32_t kRestartMs = 10;
constexpr uint32_t kRestartAttempts = 11;
constexpr uint32_t kRestartPauseUs = 100'000;

struct PHY_WRITE {
    uint32_t Device;
    uint32_t Register;
    uint16_t Value;
};

constexpr PHY_WRITE kAfterFirmwareStart[] = {
    {PMA, 0xD003, 0x0000}, {PMA, 0xF00D, 0x00FE}, {PMA, 0xF00E, 0x0032},
    {PMA, 0xF00F, 0x0002}, {PMA, 0xC314, 0x0063},
};

void TraceEntry(VEK_DEBUG_MASK categories, const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(categories, "Entering Function %s.\n", function);
}

// The target is not cut to its field: a device number may reach into the PHY's address.
VEK_STATUS SendFrame(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t target, uint32_t data) {
    const uint32_t phy = _VekMoxelInterface(handle)->PhyAddress;
    return _VekMoxelWriteIndirectRegister(
        handle, MOXEL_MDIO, kind | phy << FRAME_PHY.Low | target << FRAME_TARGET.Low | data);
}

VEK_STATUS ReadAnswer(VEK_ADAPTER_HANDLE handle, uint16_t* value) {
    uint32_t frame = 0;
    const VEK_STATUS status = _VekMoxelReadConfirmedIndirect(handle, MOXEL_MDIO, &frame);
    if (status == VEK_SUCCESS) *value = static_cast<uint16_t>(frame);
    return status;
}

// Clause 22 has a register where clause 45 has a device; a larger number would reach into the PHY's
// address, which is the other port's.
VEK_STATUS Transfer22(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t reg, uint16_t data) {
    if (reg > MaxBits(FRAME_TARGET)) return VEK_INVALID_PHY_REGISTER;
    const VEK_STATUS status = SendFrame(handle, kind, reg, data);
    VekDelayMilliseconds(kClause22FrameMs);
    return status;
}

VEK_STATUS Transfer45(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t device, uint32_t reg,
                      uint16_t data) {
    VEK_STATUS status = SendFrame(handle, FRAME_45_ADDRESS, device, reg);
    if (status == VEK_SUCCESS) status = _VekMoxelCheckPhyInterruptStatus(handle);
    if (status == VEK_SUCCESS) status = SendFrame(handle, kind, device, data);
    return status != VEK_SUCCESS ? status : _VekMoxelCheckPhyInterruptStatus(handle);
}

VEK_STATUS ReadInOwnClause(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                           uint16_t* value) {
    return _VekMoxelInterface(handle)->Clause22Phy
               ? _VekMoxelReadPhyRegisterClause22(handle, reg, value)
               : _VekMoxelReadPhyRegisterClause45(handle, device, reg, value);
}

VEK_STATUS ReadByteOfPort(VEK_ADAPTER_HANDLE handle, uint32_t start, uint32_t table,
                          uint32_t* byte) {
    const uint32_t port = _VekMoxelPort(handle);
    const bool listed = port < SETTINGS_PORTS;
    uint16_t word = 0;
    const VEK_STATUS status =
        VekReadEeprom16(handle, listed ? start + table + port / 2 : start, &word);
    if (status == VEK_SUCCESS) *byte = listed && port % 2 == 0 ? word >> 8 : word & 0xFF;
    return status;
}

VEK_STATUS ReadPhySettings(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    uint32_t start = 0;
    const VEK_STATUS status = _VekMoxelFindSettings(handle, &start);
    if (status != VEK_SUCCESS) return status;
    uint32_t type = 0;
    if (ReadByteOfPort(handle, start, SETTINGS_PHY_TYPES, &type) == VEK_SUCCESS) {
        moxel->TenGigabitPhy = _VekMoxelIsFiberPhy(type) || type >= MOXEL_PHY_LOOPBACK_BY_RESET;
        moxel->Clause22Phy = type == MOXEL_PHY_1G || type == MOXEL_PHY_10G_CLAUSE_22;
        moxel->PhyType = std::min(type, MOXEL_PHY_UNKNOWN);
    }
    return ReadByteOfPort(handle, start, SETTINGS_PHY_ADDRESSES, &moxel->PhyAddress);
}

void SetTransmitMode(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t bits) {
    _VekMoxelUpdateIndirect(handle, reg, PutBits(0u, MOXEL_TX_CONFIG_MODE, UINT32_MAX), bits);
}

uint16_t Read22(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    uint16_t value = 0;
    (void)VekReadPhyRegister16(handle, reg, &value);
    return value;
}

// Reads the register before and after the write.
void Update22(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t kept, uint32_t set) {
    const auto value = static_cast<uint16_t>((Read22(handle, reg) & kept) | set);
    (void)VekWritePhyRegister16(handle, reg, value);
    Read22(handle, reg);
}

void PlayOnPort(VEK_ADAPTER_HANDLE handle, std::span<const PHY_WRITE> script) {
    for (const PHY_WRITE& row : script) {
        _VekMoxelWritePhy(handle, _VekMoxelDeviceOfPort(handle, row.Device), row.Register,
                          row.Value);
    }
}

VEK_STATUS WaitForHeartbeat(VEK_ADAPTER_HANDLE handle, POLL_ORDER order, uint32_t attempts,
                            uint32_t pause) {
    const auto beats = [&] { return _VekMoxelCheckPhyFwHeartbeat(handle); };
    return VekPoll(order, attempts, pause, beats) ? VEK_SUCCESS : VEK_ADAPTER_INITIALIZATION_FAILED;
}

VEK_STATUS WaitUntilFirmwareRuns(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t pass = 0; pass < kFirmwareStatePolls; ++pass) {
        const uint16_t state = _VekMoxelReadPhy(handle, PCS, MOXEL_PCS_FIRMWARE_STATE);
        if (state >= MOXEL_FIRMWARE_RUNS) return VEK_SUCCESS;
        if (pass == 0 && state == 0) {
            _VekMoxelWritePhy(handle, PCS, PCS_FIRMWARE_CONTROL, 0xC0);
            _VekMoxelWritePhy(handle, PCS, PCS_FIRMWARE_CONTROL, 0x40);
        } else {
            VekDelayMilliseconds(kFirmwareStatePauseMs);
        }
    }
    return VEK_ADAPTER_INITIALIZATION_FAILED;
}

VEK_STATUS ResetFirmwarePhy(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status =
        _VekMoxelCheckPhyFwHeartbeat(handle) ? VEK_SUCCESS : _VekMoxel10gbPhyFw(handle);
    if (status == VEK_SUCCESS) status = WaitUntilFirmwareRuns(handle);
    if (status != VEK_SUCCESS) return status;
    for (const PHY_WRITE& row : kAfterFirmwareStart) {
        _VekMoxelWritePhy(handle, row.Device, row.Register, row.Value);
    }
    return VEK_SUCCESS;
}

// This PHY's firmware looks at its loopback setting only when it starts.
VEK_STATUS RestartLoopbackByResetPhy(VEK_ADAPTER_HANDLE handle) {
    const uint16_t mode = _VekMoxelInterface(handle)->PhyLoopbackByReset == 1 ? 0x0E03 : 0x0E00;
    const PHY_WRITE script[] = {
        {PMA, CONTROL, CONTROL_RESET}, {PMA, PMA_PROCESSOR, 0}, {PMA, 0xC302, 0x000C},
        {PMA, 0xC316, 0x000A},         {PMA, 0xC318, 0x0052},   {PMA, 0xC31A, 0x0080},
        {PCS, 0x0026, mode},           {PMA, 0xC319, 0x0010},   {PCS, 0x0027, 0x0013},
        {PMA, 0xD006, 0x0007},         {PMA, 0xD007, 0x000A},   {PMA, 0xD008, 0x0009},
        {PCS, 0x0028, 0xA528},         {PCS, 0x0022, 0x406D},   {PCS, 0x0023, 0x0020},
        {PMA, PMA_PROCESSOR, 2},       {PMA, 0xD006, 0x000B},   {PMA, 0xD007, 0x0003},
        {PMA, 0xD008, 0x0004},
    };
    PlayOnPort(handle, script);
    VekDelayMilliseconds(kRestartMs);
    return WaitForHeartbeat(handle, POLL_ORDER::READ_THEN_PAUSE, kRestartAttempts, kRestartPauseUs);
}

}  // namespace

uint32_t _VekMoxelDeviceOfPort(VEK_ADAPTER_HANDLE handle, uint32_t device) {
    return _VekMoxelPort(handle) * DEVICES_OF_A_PHY + device;
}

uint16_t _VekMoxelReadPhy(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg) {
    uint16_t value = 0;
    (void)VekReadPhyRegister16Ex(handle, device, reg, &value);
    return value;
}

void _VekMoxelWritePhy(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg, uint16_t value) {
    (void)VekWritePhyRegister16Ex(handle, device, reg, value);
}

VEK_STATUS _VekMoxelIdentifyPhy(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_INIT);
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    const VEK_STATUS status =
        moxel->PhyType == MOXEL_PHY_UNIDENTIFIED ? ReadPhySettings(handle) : VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_INIT, "_VekMoxelIdentifyPhy: Phy identified as PHY TYPE %d.\n",
                  moxel->PhyType);
    VekDebugPrint(VEK_TRACE_INIT, "_VekMoxelIdentifyPhy: Phy address set to %d.\n",
                  moxel->PhyAddress);
    return status;
}

VEK_STATUS _VekMoxelIdentifyPhyOnce(VEK_ADAPTER_HANDLE handle) {
    const bool known = _VekMoxelInterface(handle)->PhyType != MOXEL_PHY_UNIDENTIFIED;
    return known ? VEK_SUCCESS : _VekMoxelIdentifyPhy(handle);
}

uint32_t _VekMoxelGetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    (void)_VekMoxelIdentifyPhyOnce(handle);
    return _VekMoxelInterface(handle)->PhyAddress;
}

VEK_STATUS _VekMoxelGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    VekDebugPrint(VEK_TRACE_INIT, "Entering function _VekMoxelGetPhyId.\n");
    if (!_VekIsAdapterHandleValid(handle) || id == nullptr) return VEK_INVALID_PARAMETER;
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    (void)_VekMoxelIdentifyPhy(handle);
    if (moxel->PhyId == 0 && _VekMoxelIsMdio10gPhy(moxel->PhyType)) {
        const uint32_t high = _VekMoxelReadPhy(handle, PMA, PMA_ID_HIGH);
        const uint32_t low = _VekMoxelReadPhy(handle, PMA, PMA_ID_LOW);
        moxel->PhyId = high << 16 | PutBits(low, PMA_ID_LOW_REVISION, 0);
        moxel->PhyRevision = GetBits(low, PMA_ID_LOW_REVISION);
    }
    *id = moxel->PhyId;
    return VEK_SUCCESS;
}

uint32_t _VekMoxelGetPhyType(VEK_ADAPTER_HANDLE handle) { return kPhyWithPages; }

VEK_STATUS _VekMoxelReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    (void)_VekMoxelIdentifyPhyOnce(handle);
    return ReadInOwnClause(handle, PMA, reg, value);
}

VEK_STATUS _VekMoxelReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                        uint16_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = _VekMoxelIdentifyPhyOnce(handle);
    return status != VEK_SUCCESS ? status : ReadInOwnClause(handle, device, reg, value);
}

VEK_STATUS _VekMoxelWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    return _VekMoxelWritePhyRegister16Ex(handle, PMA, reg, value);
}

VEK_STATUS _VekMoxelWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                         uint16_t value) {
    (void)_VekMoxelIdentifyPhyOnce(handle);
    return _VekMoxelInterface(handle)->Clause22Phy
               ? _VekMoxelWritePhyRegisterClause22(handle, reg, value)
               : _VekMoxelWritePhyRegisterClause45(handle, device, reg, value);
}

VEK_STATUS _VekMoxelReadPhyRegisterClause22(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                            uint16_t* value) {
    TraceEntry(VEK_TRACE_PHY_READ);
    const VEK_STATUS status = Transfer22(handle, FRAME_22_READ, reg, 0);
    return status != VEK_SUCCESS ? status : ReadAnswer(handle, value);
}

VEK_STATUS _VekMoxelWritePhyRegisterClause22(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                             uint16_t value) {
    TraceEntry(VEK_TRACE_PHY_WRITE);
    return Transfer22(handle, FRAME_22_WRITE, reg, value);
}

VEK_STATUS _VekMoxelReadPhyRegisterClause45(VEK_ADAPTER_HANDLE handle, uint32_t device,
                                            uint32_t reg, uint16_t* value) {
    TraceEntry(VEK_TRACE_PHY_READ);
    VEK_STATUS status = Transfer45(handle, FRAME_45_READ, device, reg, 0);
    if (status == VEK_SUCCESS) status = ReadAnswer(handle, value);
    VekDebugPrint(VEK_TRACE_PHY_READ, "_VekMoxelReadPhyRegisterClause45 returned value %d.\n",
                  status == VEK_SUCCESS ? *value : 0);
    return status;
}

VEK_STATUS _VekMoxelWritePhyRegisterClause45(VEK_ADAPTER_HANDLE handle, uint32_t device,
                                             uint32_t reg, uint16_t value) {
    TraceEntry(VEK_TRACE_PHY_WRITE);
    return Transfer45(handle, FRAME_45_WRITE, device, reg, value);
}

VEK_STATUS _VekMoxelCheckPhyInterruptStatus(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_INIT);
    uint32_t state = 0;
    const auto has_ended = [&] {
        state = _VekMoxelReadIndirect(handle, MDIO_STATUS);
        return (state & MDIO_STATUS_ENDED) != 0;
    };
    const auto clear = [&] {
        return _VekMoxelWriteIndirectRegister(handle, MDIO_STATUS, MDIO_STATUS_ENDED);
    };
    VEK_STATUS status = VEK_SUCCESS;
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFramePolls, kFramePauseUs, has_ended)) {
        status = clear();
        // Left as it is, it would be taken for the end of the next frame.
        if (status != VEK_SUCCESS) status = clear();
    }
    // Any other bit is a sign of life too.
    if (state != 0) return status;
    VekDebugPrint(VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE,
                  "PHY Not Responding, interrupt Status = 0x%X.\n", state);
    return VEK_TIMEOUT;
}

VEK_STATUS _VekMoxelInitializePhy(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_INIT);
    (void)_VekMoxelIdentifyPhy(handle);
    const uint32_t type = _VekMoxelInterface(handle)->PhyType;
    // Port 0's register, whichever port this is.
    if (_VekMoxelIsMdio10gPhy(type)) SetTransmitMode(handle, MOXEL_TX_CONFIG, MOXEL_TX_CONFIG_10G);
    return type == MOXEL_PHY_1G ? _VekMoxel1gbPhyFw(handle) : VEK_SUCCESS;
}

bool _VekMoxelCheckPhyFwHeartbeat(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_INIT);
    const uint32_t device = _VekMoxelDeviceOfPort(handle, PCS);
    const uint16_t before = _VekMoxelReadPhy(handle, device, PCS_HEARTBEAT);
    VekDelayMilliseconds(kHeartbeatMs);
    if (_VekMoxelReadPhy(handle, device, PCS_HEARTBEAT) == before) return false;
    VekDebugPrint(VEK_TRACE_INIT, "HeartBeat found\n");
    return true;
}

VEK_STATUS _VekMoxel10gbPhyFw(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_INIT);
    const bool fiber = _VekMoxelIsFiberPhy(_VekMoxelInterface(handle)->PhyType);
    const auto fiber_or = [&](uint16_t first, uint16_t second) { return fiber ? first : second; };
    const PHY_WRITE script[] = {
        {PMA, CONTROL, CONTROL_RESET},
        {PMA, PMA_PROCESSOR, 0},
        {PMA, 0xC316, 0x000A},
        {PMA, 0xC318, 0x0052},
        {PMA, 0xC302, fiber_or(0x000C, 0x0004)},
        {PMA, 0xC319, fiber_or(0x0008, 0x0038)},
        {PCS, 0x0027, fiber_or(0x0001, 0x0013)},
        {PMA, 0xC31A, 0x0098},
        {PCS, 0x0026, 0x0E00},
        {PMA, 0xD006, 0x0007},
        {PMA, 0xD007, 0x000A},
        {PMA, 0xD008, 0x0009},
        {PCS, 0x0028, 0xA528},
        {PMA, PMA_PROCESSOR, 2},
    };
    PlayOnPort(handle, script);
    VekDelayMilliseconds(kFirmwareLoadMs);
    return WaitForHeartbeat(handle, POLL_ORDER::PAUSE_THEN_READ, kFirmwareAttempts,
                            kFirmwarePauseUs);
}

VEK_STATUS _VekMoxel1gbPhyFw(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_INIT);
    SetTransmitMode(handle, _VekMoxelMacRegister(handle, MOXEL_TX_CONFIG), MOXEL_TX_CONFIG_1G);
    Read22(handle, STATUS);
    (void)VekWritePhyRegister16(handle, EXTENDED_CONTROL, 0xB000);

    (void)VekWritePhyRegister16(handle, CONTROL, CONTROL_RESET);
    for (uint32_t reads = 1; (Read22(handle, CONTROL) & CONTROL_RESET) != 0; ++reads) {
        if (reads == kSoftResetReads) return VEK_TIMEOUT;
    }

    Update22(handle, CONTROL, ~CONTROL_LOOPBACK, CONTROL_NEGOTIATE_1G);
    Read22(handle, EXTENDED_CONTROL);
    Read22(handle, EXTENDED_STATUS);
    Update22(handle, INTERRUPT_MASK, 0, 0xFFEE);
    Update22(handle, ADVERTISEMENT, ADVERTISEMENT_KEPT, ADVERTISEMENT_SET);
    Update22(handle, GIGABIT_CONTROL, ~GIGABIT_CONTROL_HALF_DUPLEX, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelResetPhy(VEK_ADAPTER_HANDLE handle) {
    TraceEntry(VEK_TRACE_START);
    (void)_VekMoxelIdentifyPhyOnce(handle);
    const uint32_t type = _VekMoxelInterface(handle)->PhyType;
    if (type == MOXEL_PHY_FIRMWARE || _VekMoxelIsFiberPhy(type)) return ResetFirmwarePhy(handle);
    if (type == MOXEL_PHY_1G) return _VekMoxel1gbPhyFw(handle);
    if (type == MOXEL_PHY_LOOPBACK_BY_RESET) return RestartLoopbackByResetPhy(handle);
    return VEK_SUCCESS;
}
