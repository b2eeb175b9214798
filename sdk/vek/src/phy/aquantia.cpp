#include "phy/aquantia.h"

#include <cstring>

#include "adapter.h"
#include "phy/external_phy.h"
#include "storage/keeping.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t GLOBAL_DEVICE = 30;

constexpr uint32_t STANDARD_CONTROL = 0x0000;
constexpr uint16_t STANDARD_CONTROL_RESET = 1u << 15;
constexpr uint32_t FIRMWARE_VERSION = 0x0020;

constexpr uint32_t NVR_CONTROL = 0x0100;  // the flash's opcode is its low byte
constexpr uint16_t NVR_EXECUTE = 1u << 15;
constexpr uint16_t NVR_WRITE = 1u << 14;
constexpr uint16_t NVR_HOST = 1u << 13;
constexpr uint16_t NVR_CONTINUE = 1u << 10;  // the flash stays selected for the next command
constexpr uint16_t NVR_BUSY = 1u << 8;

constexpr uint32_t NVR_OFFSET_HIGH = 0x0102;  // moves on by the bytes that a command transfers
constexpr uint32_t NVR_OFFSET_LOW = 0x0103;
constexpr uint32_t NVR_DATA_HIGH = 0x0104;  // bytes 2 and 3, the lower one first
constexpr uint32_t NVR_DATA_LOW = 0x0105;   // bytes 0 and 1

constexpr uint32_t GLOBAL_CONTROL_2 = 0xC001;
constexpr uint16_t GLOBAL_CONTROL_2_STALL = 0x0041;
constexpr uint16_t GLOBAL_CONTROL_2_RESET = 0x8041;
constexpr uint16_t GLOBAL_CONTROL_2_RUN = 0x0040;

constexpr uint32_t RESET_CONTROL = 0xC006;
constexpr uint16_t RESET_CONTROL_PULSE = 1u << 14;

constexpr uint32_t NVR_CONFIGURATION = 0xC450;
constexpr BIT_FIELD NVR_DATA_BYTES = Bits(10, 8);
constexpr BIT_FIELD NVR_DUMMY_BYTES = Bits(6, 4);
constexpr BIT_FIELD NVR_ADDRESS_BYTES = Bits(1, 0);

constexpr uint32_t PROVISIONING_2 = 0xC451;
constexpr uint16_t PROVISIONING_2_FOR_HOST = 0x01FF;
constexpr uint32_t PROVISIONING_3 = 0xC452;
constexpr uint16_t PROVISIONING_3_HOST = 3;
constexpr uint16_t PROVISIONING_3_PHY = 0;

// ---- The flash. The part with this device ID, a "buffered" one, has commands of its own.

constexpr uint32_t BUFFERED_PART = 0x2400;

constexpr uint16_t READ_STATUS = NVR_EXECUTE | 0x05;
constexpr uint16_t READ_BUFFERED_STATUS = NVR_EXECUTE | 0xD7;
constexpr uint16_t IDENTIFY = NVR_EXECUTE | 0x9F;
constexpr uint16_t READ_DATA = NVR_EXECUTE | 0x0B;
constexpr uint16_t WRITE_ENABLE = NVR_EXECUTE | NVR_WRITE | 0x06;
constexpr uint16_t WRITE_DISABLE = NVR_EXECUTE | NVR_WRITE | 0x04;
constexpr uint16_t PROGRAM = NVR_EXECUTE | NVR_WRITE | 0x02;
constexpr uint16_t PROGRAM_BUFFERED = NVR_EXECUTE | NVR_WRITE | 0x82;
constexpr uint16_t ERASE_CHIP = NVR_EXECUTE | NVR_WRITE | 0xC7;
constexpr uint16_t SET_PAGE_SIZE = NVR_EXECUTE | NVR_WRITE | 0x3D;

// The three bytes that follow these two opcodes on the buffered part, the first one lowest.
constexpr uint32_t ERASE_CHIP_KEY = 0x9A'8094;
constexpr uint32_t SET_PAGE_SIZE_KEY = 0xA6'802A;

constexpr uint16_t STATUS_ERASE_FAILED = 1u << 5;
constexpr uint16_t STATUS_WRITE_ENABLED = 1u << 1;
constexpr uint16_t STATUS_BUSY = 1u << 0;
constexpr uint16_t BUFFERED_STATUS_READY = 1u << 7;
constexpr uint16_t BUFFERED_STATUS_256_BYTE_PAGES = 1u << 0;

constexpr uint32_t PAGE_BYTES = 256;
constexpr uint32_t DWORD_BYTES = 4;
constexpr uint8_t ERASED = 0xFF;

struct FLASH_SIZE {
    uint32_t Maker;
    BIT_FIELD Field;  // of the device ID
    uint32_t Code;
    uint32_t Size;
};

// clang-format off
constexpr FLASH_SIZE kSizes[] = {
    {0x1F, Bits(12, 8), 3, 0x4'0000},
    {0x1F, Bits(12, 8), 4, 0x8'0000},
    {0x1F, Bits(12, 8), 5, 0x10'0000},
    {0x1F, Bits(12, 8), 6, 0x20'0000},
    {0x20, Bits(7, 0), 0xFF, 0x20'0000},
    {0x20, Bits(7, 0), 0x13, 0x8'0000},
    {0xC2, Bits(7, 0), 0xFF, 0x20'0000},
    {0xC2, Bits(7, 0), 0x13, 0x8'0000},
    {0xEF, Bits(7, 0), 0xFF, 0x20'0000},
    {0xEF, Bits(7, 0), 0x13, 0x8'0000},
};
// clang-format on

struct WAIT {
    uint32_t Polls;
    uint32_t PauseUs;
};
constexpr WAIT kInterfaceWait = {300, 10'000};
constexpr WAIT kCommandWait = {500, 1'000};
constexpr WAIT kPageWait = {60, 100};
constexpr WAIT kEraseWait = {150, 100'000};
constexpr uint32_t kTakeDelayMs = 100;
constexpr uint32_t kReleaseDelayMs = 200;

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_FLASH | EXTERNAL_PHY_TRACE;

constexpr char kCantConfigure[] = "Can't change NVR configuration.\n";
constexpr char kCantWriteCommand[] = "Can't write command.\n";
constexpr char kCantReadControl[] = "Can't read PHY NVR control register.\n";
constexpr char kCantWriteControl[] = "Can't write PHY NVR control register.\n";
constexpr char kCantReadGlobalControl[] = "Can't read PHY global control 2 register.\n";
constexpr char kCantWriteGlobalControl[] = "Can't write PHY global control 2 register.\n";
constexpr char kCantReadFlashStatus[] = "Can't read PHY flash control register.\n";
constexpr char kCantEnableWrite[] = "Can't enable write in PHY flash.\n";
constexpr char kCantSetWriteOffset[] = "Can't set required offset for write.\n";
constexpr char kByteCommandFailed[] = "Command write to NVR failed.\n";
constexpr char kImageCommandFailed[] = "Can't write command to NVR.";
constexpr char kInterfaceTimeoutLine[] = "Waiting for NVR interface timeout.\n";
constexpr char kInterfaceTimeout[] = "Waiting for NVR interface timeout.";

VEK_STATUS Traced(VEK_STATUS status, const char* message) {
    return VekTraceFailure(status, kTrace, "%s", message);
}

template <typename Read>
bool Poll(WAIT wait, Read is_over) {
    return VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, wait.Polls, wait.PauseUs, is_over);
}

// A sequence of accesses. Each step names the message for its failure; after the first failure the
// remaining steps do nothing, and a read gives 0.
struct STEPS {
    VEK_ADAPTER_HANDLE Handle;
    VEK_DEBUG_MASK Trace = kTrace;
    VEK_STATUS Status = VEK_SUCCESS;

    bool Good() const { return Status == VEK_SUCCESS; }

    template <typename... Parameter, typename... Argument>
    void Call(const char* message, VEK_STATUS (*step)(VEK_ADAPTER_HANDLE, Parameter...),
              Argument... arguments) {
        if (Good()) Status = VekTraceFailure(step(Handle, arguments...), Trace, "%s", message);
    }

    void Write(uint32_t reg, uint16_t value, const char* message) {
        Call(message, VekWritePhyRegister16Ex, GLOBAL_DEVICE, reg, value);
    }

    uint16_t Read(uint32_t reg, const char* message) {
        uint16_t value = 0;
        Call(message, VekReadPhyRegister16Ex, GLOBAL_DEVICE, reg, &value);
        return Good() ? value : 0;
    }

    void WriteData(uint32_t bytes, const char* message) {
        Write(NVR_DATA_LOW, static_cast<uint16_t>(bytes), message);
        Write(NVR_DATA_HIGH, static_cast<uint16_t>(bytes >> 16), message);
    }

    uint32_t ReadData(const char* message) {
        const uint32_t low = Read(NVR_DATA_LOW, message);
        return low | uint32_t{Read(NVR_DATA_HIGH, message)} << 16;
    }
};

bool IsBuffered(VEK_ADAPTER_HANDLE handle) { return handle->PhyFlash.DeviceId == BUFFERED_PART; }

uint16_t ProgramCommand(VEK_ADAPTER_HANDLE handle) {
    return IsBuffered(handle) ? PROGRAM_BUFFERED : PROGRAM;
}

// ---- The interface

// *status is that of the last read. False: the bits never fell.
bool PollControl(VEK_ADAPTER_HANDLE handle, uint16_t bits, VEK_STATUS* status) {
    return Poll(kCommandWait, [&] {
        uint16_t control = 0;
        *status = VekReadPhyRegister16Ex(handle, GLOBAL_DEVICE, NVR_CONTROL, &control);
        return *status != VEK_SUCCESS || (control & bits) == 0;
    });
}

VEK_STATUS WaitUntilClear(VEK_ADAPTER_HANDLE handle, uint16_t bits) {
    VEK_STATUS status = VEK_SUCCESS;
    return PollControl(handle, bits, &status) ? status : VEK_TIMEOUT;
}

VEK_STATUS WaitForCommand(VEK_ADAPTER_HANDLE handle) { return WaitUntilClear(handle, NVR_EXECUTE); }

VEK_STATUS WaitForData(VEK_ADAPTER_HANDLE handle) {
    return WaitUntilClear(handle, NVR_EXECUTE | NVR_BUSY);
}

VEK_STATUS WaitForIdentification(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    if (PollControl(handle, NVR_EXECUTE | NVR_BUSY, &status)) return status;
    return Traced(VEK_NO_FLASH, "NVR command timed out.\n");
}

bool _VekAquantiaIsPhyNvrBusy(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle, EXTERNAL_PHY_TRACE};
    const uint16_t control = steps.Read(NVR_CONTROL, kCantReadGlobalControl);
    return !steps.Good() || (control & NVR_BUSY) != 0;
}

VEK_STATUS _VekAquantiaWaitForNvr(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    if (Poll(kInterfaceWait, [&] { return !_VekAquantiaIsPhyNvrBusy(handle); })) return VEK_SUCCESS;
    return Traced(VEK_TIMEOUT, "Timeout, PHY NVR is busy.\n");
}

VEK_STATUS _VekAquantiaChangePhyNvrConfig(VEK_ADAPTER_HANDLE handle, uint8_t data_bytes,
                                          uint8_t dummy_bytes, uint8_t address_bytes) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle, EXTERNAL_PHY_TRACE};
    uint16_t value =
        steps.Read(NVR_CONFIGURATION, "Can't read PHY NVR configuration register 1.\n");
    value = PutBits(value, NVR_DATA_BYTES, data_bytes);
    value = PutBits(value, NVR_DUMMY_BYTES, dummy_bytes);
    value = PutBits(value, NVR_ADDRESS_BYTES, address_bytes);
    steps.Write(NVR_CONFIGURATION, value, "Can't write PHY NVR configuration register 1.\n");
    return steps.Status;
}

VEK_STATUS _VekAquantiaSetPhyFlashOffset(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    steps.Write(NVR_OFFSET_HIGH, static_cast<uint16_t>(offset >> 16),
                "Can't set required offset - high word.\n");
    steps.Write(NVR_OFFSET_LOW, static_cast<uint16_t>(offset),
                "Can't set required offset - low word.\n");
    return steps.Status;
}

VEK_STATUS _VekAquantiaAcquirePhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    constexpr char kCantReadReset[] = "Can't read PHY NVR global reset control register.\n";
    constexpr char kCantWriteReset[] = "Can't write PHY NVR global reset control register.\n";
    constexpr char kCantWriteStandard[] = "Can't write PHY NVR standard control register.\n";

    STEPS steps = {handle};
    steps.Write(PROVISIONING_3, PROVISIONING_3_HOST, "Can't write PHY provisioning 3 register.\n");
    const uint16_t control = steps.Read(NVR_CONTROL, kCantReadControl);
    steps.Write(NVR_CONTROL, control | NVR_HOST, kCantWriteControl);
    steps.Write(GLOBAL_CONTROL_2, GLOBAL_CONTROL_2_STALL, kCantWriteGlobalControl);
    if (steps.Read(RESET_CONTROL, kCantReadReset) == 0) {
        steps.Write(RESET_CONTROL, RESET_CONTROL_PULSE, kCantWriteReset);
    }

    uint16_t standard = steps.Read(STANDARD_CONTROL, "Can't read PHY standard control register.\n");
    steps.Write(STANDARD_CONTROL, standard | STANDARD_CONTROL_RESET, kCantWriteStandard);
    standard = steps.Read(STANDARD_CONTROL, "Can't read PHY NVR standard control register.\n");
    if ((standard & STANDARD_CONTROL_RESET) != 0) {
        steps.Write(STANDARD_CONTROL, standard & ~STANDARD_CONTROL_RESET, kCantWriteStandard);
    }
    if (steps.Good()) VekDelayMilliseconds(kTakeDelayMs);

    const uint16_t reset = steps.Read(RESET_CONTROL, kCantReadReset);
    if ((reset & RESET_CONTROL_PULSE) != 0) {
        steps.Write(RESET_CONTROL, reset & ~RESET_CONTROL_PULSE, kCantWriteReset);
    }
    steps.Write(PROVISIONING_2, PROVISIONING_2_FOR_HOST,
                "Can't write PHY NVR provisioning 2 register.\n");
    return steps.Status;
}

VEK_STATUS GiveFlashBack(VEK_ADAPTER_HANDLE handle) {
    STEPS steps = {handle};
    steps.Write(GLOBAL_CONTROL_2, GLOBAL_CONTROL_2_STALL, kCantWriteGlobalControl);
    steps.Write(GLOBAL_CONTROL_2, GLOBAL_CONTROL_2_RESET, kCantWriteGlobalControl);
    if (steps.Good()) VekDelayMilliseconds(kReleaseDelayMs);
    steps.Write(GLOBAL_CONTROL_2, GLOBAL_CONTROL_2_RUN, kCantWriteGlobalControl);
    const uint16_t control = steps.Read(NVR_CONTROL, kCantReadControl);
    steps.Write(NVR_CONTROL, control & ~NVR_HOST, kCantWriteControl);
    steps.Write(PROVISIONING_3, PROVISIONING_3_PHY,
                "Can't write PHY NVR provisioning 3 register.\n");
    return steps.Status;
}

// ---- Commands of the flash. Each leaves its own byte counts in the configuration.

VEK_STATUS _VekAquantiaGetPhyFlashControl(VEK_ADAPTER_HANDLE handle, uint16_t* flash_status) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 1, 0, 0);
    steps.Write(NVR_CONTROL, IsBuffered(handle) ? READ_BUFFERED_STATUS : READ_STATUS,
                "Can't write command to external PHY.\n");
    steps.Call("Can't read data from PHY.\n", WaitForCommand);
    *flash_status =
        steps.Read(NVR_DATA_LOW, "Can't read flash status register from external PHY.\n");
    return steps.Status;
}

bool _VekAquantiaIsPhyFlashBusy(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    uint16_t flash_status = 0;
    const VEK_STATUS status = _VekAquantiaGetPhyFlashControl(handle, &flash_status);
    if (Traced(status, kCantReadFlashStatus) != VEK_SUCCESS) return true;
    return IsBuffered(handle) ? (flash_status & BUFFERED_STATUS_READY) == 0
                              : (flash_status & STATUS_BUSY) != 0;
}

VEK_STATUS WaitForFlash(VEK_ADAPTER_HANDLE handle, WAIT wait) {
    const bool ready = Poll(wait, [&] { return !_VekAquantiaIsPhyFlashBusy(handle); });
    return ready ? VEK_SUCCESS : VEK_TIMEOUT;
}

VEK_STATUS _VekAquantiaEnablePhyFlashWrite(VEK_ADAPTER_HANDLE handle, bool enable) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 0, 0, 0);
    steps.Write(NVR_CONTROL, enable ? WRITE_ENABLE : WRITE_DISABLE, kCantWriteCommand);
    steps.Call(kCantReadControl, WaitForCommand);
    uint16_t flash_status = 0;
    steps.Call("Can't read PHY flash control word.\n", _VekAquantiaGetPhyFlashControl,
               &flash_status);
    if (!steps.Good() || ((flash_status & STATUS_WRITE_ENABLED) != 0) == enable)
        return steps.Status;
    return Traced(VEK_CONFIGURATION_FAILED, "Can't change flash write state.\n");
}

// The buffered part has no write enable, nor its status bit.
VEK_STATUS BeginWriting(VEK_ADAPTER_HANDLE handle) {
    return IsBuffered(handle) ? VEK_SUCCESS : _VekAquantiaEnablePhyFlashWrite(handle, true);
}

void EndWriting(VEK_ADAPTER_HANDLE handle) {
    if (!IsBuffered(handle)) (void)_VekAquantiaEnablePhyFlashWrite(handle, false);
}

void LoadKey(STEPS* steps, uint32_t key) {
    steps->Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 3, 0, 0);
    steps->WriteData(key, "Can't write data low word.\n");
}

VEK_STATUS _VekAquantiaSetPhyFlashPageSize(VEK_ADAPTER_HANDLE handle) {
    STEPS steps = {handle};
    LoadKey(&steps, SET_PAGE_SIZE_KEY);
    steps.Write(NVR_CONTROL, SET_PAGE_SIZE, kCantWriteCommand);
    steps.Call(kCantReadControl, WaitForCommand);
    return steps.Status;
}

// With its other page size the buffered part reads every address differently.
VEK_STATUS CheckPageSize(VEK_ADAPTER_HANDLE handle) {
    if (!IsBuffered(handle)) return VEK_SUCCESS;
    uint16_t flash_status = 0;
    const VEK_STATUS status = _VekAquantiaGetPhyFlashControl(handle, &flash_status);
    if (status != VEK_SUCCESS || (flash_status & BUFFERED_STATUS_256_BYTE_PAGES) != 0)
        return status;
    VekDebugPrint(kTrace, "PHY flash page size is not supported.\n");
    (void)_VekAquantiaSetPhyFlashPageSize(handle);
    VekDebugPrint(kTrace, "PHY flash page size is changed.\n");
    return Traced(VEK_FLASH_WRITE_FAILED, "PowerOn reset is required.\n");
}

VEK_STATUS _VekAquantiaErasePhyFlashWithoutPreparing(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    if (IsBuffered(handle)) {
        LoadKey(&steps, ERASE_CHIP_KEY);
    } else {
        steps.Call(kCantEnableWrite, BeginWriting);
        steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 0, 0, 0);
    }
    steps.Write(NVR_CONTROL, ERASE_CHIP, kCantWriteCommand);
    steps.Call(kCantReadControl, WaitForCommand);
    if (steps.Good()) steps.Status = WaitForFlash(handle, kEraseWait);
    uint16_t flash_status = 0;
    steps.Call(kCantReadFlashStatus, _VekAquantiaGetPhyFlashControl, &flash_status);
    if (!steps.Good() || (flash_status & STATUS_ERASE_FAILED) == 0) return steps.Status;
    return Traced(VEK_FLASH_ERASE_FAILED, "Erase error.\n");
}

// ---- The operations, with the flash held

uint32_t SizeOf(const VEK_PHY_FLASH_INFO& flash) {
    for (const FLASH_SIZE& row : kSizes) {
        if (row.Maker == flash.MakerId && GetBits(flash.DeviceId, row.Field) == row.Code) {
            return row.Size;
        }
    }
    return 0;
}

VEK_STATUS Identify(VEK_ADAPTER_HANDLE handle) {
    STEPS steps = {handle};
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 4, 0, 0);
    steps.Write(NVR_CONTROL, IDENTIFY, kCantWriteControl);
    steps.Call("Can't execute NVR command.\n", WaitForIdentification);
    const uint32_t id = steps.ReadData("Can't read PHY NVR data low register.\n");
    if (!steps.Good()) return steps.Status;

    VEK_PHY_FLASH_INFO& flash = handle->PhyFlash;
    flash.MakerId = GetBits(id, Bits(7, 0));
    flash.DeviceId = GetBits(id, Bits(15, 8)) << 8 | GetBits(id, Bits(23, 16));
    flash.Size = SizeOf(flash);
    return flash.Size != 0 ? VEK_SUCCESS : Traced(VEK_NO_FLASH, "PHY flash is not available.\n");
}

VEK_STATUS ReadByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    STEPS steps = {handle};
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 1, 1, 3);
    steps.Call("Can't set required offset for read.\n", _VekAquantiaSetPhyFlashOffset, offset);
    steps.Write(NVR_CONTROL, READ_DATA, kByteCommandFailed);
    steps.Call(kCantReadControl, WaitForData);
    const uint16_t data = steps.Read(NVR_DATA_LOW, "Can't read data from NVR interface.\n");
    if (steps.Good()) *value = static_cast<uint8_t>(data);
    return steps.Status;
}

VEK_STATUS ReadBytes(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* buffer, uint32_t length,
                     VEK_FLASH_PROGRESS_CALLBACK progress) {
    STEPS steps = {handle};
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 4, 1, 3);
    steps.Call(kCantSetWriteOffset, _VekAquantiaSetPhyFlashOffset, start);
    for (uint64_t at = 0; at < length; at += DWORD_BYTES) {
        steps.Write(NVR_CONTROL, READ_DATA, kImageCommandFailed);
        steps.Call("PHY flash read error.", WaitForData);
        const uint32_t bytes = steps.ReadData("Can't read data from PHY flash.");
        if (!steps.Good()) break;
        for (uint32_t i = 0; i < DWORD_BYTES && at + i < length; i++) {
            buffer[at + i] = static_cast<uint8_t>(bytes >> 8 * i);
        }
        if (progress != nullptr && at % PAGE_BYTES == 0) progress(at * 100 / length, 0);
    }
    if (steps.Good() && progress != nullptr) progress(100, 0);
    return steps.Status;
}

uint32_t DwordAt(const uint8_t* data, uint32_t length, uint32_t at) {
    uint32_t bytes = 0;
    for (uint32_t i = 0; i < DWORD_BYTES; i++) {
        bytes |= uint32_t{at + i < length ? data[at + i] : ERASED} << 8 * i;
    }
    return bytes;
}

// `data` begins with this page and may end in it, or behind it.
VEK_STATUS WritePage(VEK_ADAPTER_HANDLE handle, uint32_t start, const uint8_t* data,
                     uint32_t length) {
    STEPS steps = {handle};
    steps.Call(kCantEnableWrite, BeginWriting);
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 4, 0, 3);
    steps.Call(kCantSetWriteOffset, _VekAquantiaSetPhyFlashOffset, start);
    for (uint32_t at = 0; at < PAGE_BYTES && steps.Good(); at += DWORD_BYTES) {
        const uint16_t more = at + DWORD_BYTES < PAGE_BYTES ? NVR_CONTINUE : 0;
        steps.WriteData(DwordAt(data, length, at), kImageCommandFailed);
        steps.Write(NVR_CONTROL, ProgramCommand(handle) | more, kImageCommandFailed);
        steps.Call(kCantReadControl, WaitForCommand);
    }
    return steps.Good() ? WaitForFlash(handle, kPageWait) : steps.Status;
}

// The buffered part erases the page around what it programs.
VEK_STATUS WriteByteInPage(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    const auto read = [&](uint32_t start, uint32_t length, uint8_t* page) {
        return ReadBytes(handle, start, page, length, nullptr);
    };
    const auto write = [&](uint32_t start, uint32_t length, const uint8_t* page) {
        uint8_t written[PAGE_BYTES];
        VEK_STATUS status = WritePage(handle, start, page, length);
        if (status == VEK_SUCCESS) status = read(start, length, written);
        if (status == VEK_SUCCESS && std::memcmp(written, page, length) == 0) return status;
        status = VekFirstFailure(status, VEK_FLASH_WRITE_FAILED);
        // Half a page may have gone out. The part programs it when the next command comes, which
        // has to wait for the one that was not seen to end.
        (void)WaitForCommand(handle);
        (void)WaitForFlash(handle, kPageWait);
        return status;
    };
    return WriteWholeSectors(PAGE_BYTES, offset, 1, &value, read, write);
}

VEK_STATUS WriteByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    STEPS steps = {handle};
    uint32_t size = 0;
    steps.Call("Can't get flash size.\n", VekGetPhyFlashSize, &size);
    if (steps.Good() && offset >= size) {
        return Traced(VEK_INVALID_PARAMETER, "Specified offset is not in range of flash.\n");
    }
    if (steps.Good() && IsBuffered(handle)) return WriteByteInPage(handle, offset, value);
    steps.Call(kCantEnableWrite, BeginWriting);
    steps.Call(kCantConfigure, _VekAquantiaChangePhyNvrConfig, 1, 0, 3);  // both above change it
    steps.Call(kCantSetWriteOffset, _VekAquantiaSetPhyFlashOffset, offset);
    steps.Write(NVR_DATA_LOW, value, "Can't set data to write - low word.\n");
    steps.Write(NVR_CONTROL, PROGRAM, kByteCommandFailed);
    steps.Call(kCantReadControl, WaitForCommand);
    return steps.Status;
}

VEK_STATUS WriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                      uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (erase_first == 1) {
        const VEK_STATUS status = _VekAquantiaErasePhyFlashWithoutPreparing(handle);
        if (status != VEK_SUCCESS) return Traced(status, "Can't erase PHY flash.\n");
    }
    for (uint64_t start = 0; start < length; start += PAGE_BYTES) {
        const VEK_STATUS status =
            WritePage(handle, static_cast<uint32_t>(start), image + start, length - start);
        if (status != VEK_SUCCESS) return status;
        if (progress != nullptr) progress(start * 100 / length, 0);
    }
    if (progress != nullptr) progress(100, 0);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekAquantiaPreparePhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    VEK_STATUS status = Traced(_VekAquantiaWaitForNvr(handle), kInterfaceTimeoutLine);
    if (status != VEK_SUCCESS) return status;
    status = Traced(_VekAquantiaAcquirePhyFlash(handle), "Can't acquire PHY flash.\n");
    if (status == VEK_SUCCESS) status = CheckPageSize(handle);
    // Nobody releases what counts as not acquired, and the PHY would stay stalled.
    if (status != VEK_SUCCESS) (void)_VekAquantiaReleasePhyFlash(handle);
    return status;
}

VEK_STATUS _VekAquantiaReleasePhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    const VEK_STATUS status = GiveFlashBack(handle);
    // Given back half, the flash would leave the PHY stalled and its port without a link.
    return status == VEK_SUCCESS ? status : GiveFlashBack(handle);
}

VEK_STATUS _VekAquantiaDetectPhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    VEK_STATUS status = Traced(loan.Status, kInterfaceTimeout);
    if (status == VEK_SUCCESS) status = Identify(handle);
    // The caller took the flash before the part was known, and no acquisition precedes his writes.
    if (status == VEK_SUCCESS && !loan.Taken) status = CheckPageSize(handle);
    if (status == VEK_SUCCESS) handle->PhyFlash.Detected = 1;
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekAquantiaReadPhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    _VekTraceExternalPhyEntry();
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    VEK_STATUS status = Traced(loan.Status, kInterfaceTimeoutLine);
    if (status == VEK_SUCCESS) status = ReadByte(handle, offset, value);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekAquantiaWritePhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    _VekTraceExternalPhyEntry();
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    VEK_STATUS status = Traced(loan.Status, "ERROR: Failed to acquire PHY NVM ownership\n");
    if (status == VEK_SUCCESS) status = WriteByte(handle, offset, value);
    EndWriting(handle);
    const VEK_STATUS released = _VekReturnPhyFlash(handle, loan);
    return status != VEK_SUCCESS ? status : released;
}

VEK_STATUS _VekReadPhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    uint8_t high = 0;
    uint8_t low = 0;
    steps.Call("Can't read data from PHY flash - high byte.\n", VekReadPhyFlash8, offset, &high);
    steps.Call("Can't read data from PHY flash - low byte.\n", VekReadPhyFlash8, offset + 1, &low);
    if (steps.Good()) *value = static_cast<uint16_t>(high << 8 | low);
    return steps.Status;
}

VEK_STATUS _VekReadPhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    uint16_t high = 0;
    uint16_t low = 0;
    steps.Call("Can't read data from PHY flash - high word.\n", VekReadPhyFlash16, offset, &high);
    steps.Call("Can't read data from PHY flash - low word.\n", VekReadPhyFlash16, offset + 2, &low);
    if (steps.Good()) *value = uint32_t{high} << 16 | low;
    return steps.Status;
}

VEK_STATUS _VekWritePhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    steps.Call("Can't write data to PHY flash - high byte.\n", VekWritePhyFlash8, offset,
               static_cast<uint8_t>(value >> 8));
    steps.Call("Can't write data to PHY flash - low byte.\n", VekWritePhyFlash8, offset + 1,
               static_cast<uint8_t>(value));
    return steps.Status;
}

VEK_STATUS _VekWritePhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    _VekTraceExternalPhyEntry();
    STEPS steps = {handle};
    steps.Call("Can't write data to PHY flash - high word.\n", VekWritePhyFlash16, offset,
               static_cast<uint16_t>(value >> 16));
    steps.Call("Can't write data to PHY flash - low word.\n", VekWritePhyFlash16, offset + 2,
               static_cast<uint16_t>(value));
    return steps.Status;
}

VEK_STATUS _VekAquantiaReadPhyFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                         uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekTraceExternalPhyEntry();
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    VEK_STATUS status = Traced(loan.Status, kInterfaceTimeoutLine);
    if (status == VEK_SUCCESS) status = ReadBytes(handle, 0, buffer, length, progress);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekAquantiaWritePhyFlashImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                          uint32_t length, uint8_t erase_first,
                                          VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekTraceExternalPhyEntry();
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    VEK_STATUS status = Traced(loan.Status, kInterfaceTimeoutLine);
    if (status == VEK_SUCCESS) status = WriteImage(handle, image, length, erase_first, progress);
    EndWriting(handle);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekAquantiaErasePhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekTraceExternalPhyEntry();
    uint32_t size = 0;
    VEK_STATUS status = VekGetPhyFlashSize(handle, &size);  // the parts are erased differently
    if (status != VEK_SUCCESS) return status;
    const PHY_FLASH_LOAN loan = _VekBorrowPhyFlash(handle);
    status = Traced(loan.Status, kInterfaceTimeout);
    if (status == VEK_SUCCESS) status = _VekAquantiaErasePhyFlashWithoutPreparing(handle);
    (void)_VekAquantiaEnablePhyFlashWrite(handle, false);
    (void)_VekReturnPhyFlash(handle, loan);
    return status;
}

VEK_STATUS _VekAquantiaGetExternalPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version) {
    _VekTraceExternalPhyEntry();
    return VekTraceFailure(VekReadPhyRegister16Ex(handle, GLOBAL_DEVICE, FIRMWARE_VERSION, version),
                           EXTERNAL_PHY_TRACE, "%s", kCantReadGlobalControl);
}
