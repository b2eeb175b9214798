#include "winnt_wdm/library/driver_requests.h"

#include <windows.h>
#include <winioctl.h>

#include <cstring>

#include "vek/os.h"
#include "vek/pci_ids.h"
#include "winnt_wdm/library/os_state.h"

namespace {

constexpr uint32_t ControlCode(uint32_t function) {
    return CTL_CODE(VEK_VENDOR_ID, function, METHOD_NEITHER, FILE_ANY_ACCESS);
}

constexpr uint32_t VEK_IOCTL_OS_CALL = ControlCode(0x801);
constexpr uint32_t VEK_IOCTL_PCI = ControlCode(0x802);
constexpr uint32_t VEK_IOCTL_INTERRUPT = ControlCode(0x803);
constexpr uint32_t VEK_IOCTL_ADAPTER = ControlCode(0x804);

// The four accesses have one ID each for 8, 16 and 32 bits, in a row.
enum VEK_OS_CALL_ID : uint32_t {
    READ_PORT = 1,
    WRITE_PORT = 7,
    READ_REGISTER = 13,
    WRITE_REGISTER = 19,
    MAP = 25,
    UNMAP = 26,
    OS_CALL_27 = 27,
    DELAY = 36,
    GET_PHYSICAL_ADDRESS = 37,
    ALLOCATE = 38,
    FREE = 39,
    OS_CALL_40 = 40,
    OS_CALL_41 = 41,
    OS_CALL_42 = 42,
    DEBUG_PRINT = 47,
    FILL = 48,
    COPY_KERNEL_TO_USER = 49,
    COPY_KERNEL_TO_KERNEL = 50,
    COPY_USER_TO_KERNEL = 51,
    SET_DEBUG_PRINT = 54,
    ALLOCATE_FOR_PROCESS = 55,
    FREE_FOR_PROCESS = 56,
    MAP_FOR_PROCESS = 57,
    UNMAP_FOR_PROCESS = 58,
    GET_PHYSICAL_ADDRESS_FOR_PROCESS = 59,
};

enum PCI_REQUEST_ID : uint32_t {
    GET_DEVICE_COUNT = 1,
    GET_DEVICE_LOCATIONS = 2,
    READ_CONFIG_BLOCK = 3,
    READ_CONFIG = 4,
    WRITE_CONFIG = 5,
    WRITE_CONFIG_MASKED = 6,
};

enum INTERRUPT_REQUEST_ID : uint32_t {
    SET_UP_INTERRUPT = 1,
    HAS_INTERRUPT_OCCURRED = 2,
    TEAR_DOWN_INTERRUPT = 3,
};

enum ADAPTER_REQUEST_ID : uint32_t {
    SET_LOCATION = 1,
    GET_PATH = 2,
    CREATE_CONTEXT = 3,
    RELEASE_CONTEXT = 4,
    GET_USE_COUNT = 6,
    MARK_IN_USE = 7,
    IS_IN_USE = 8,
};

struct VEK_IOCTL_HEADER {
    uint64_t FunctionId;
    uint32_t BlockSize;
    uint32_t Reserved;
};

// The driver always takes header and block, but the length sent counts the header for some
// requests only.
enum LENGTH : uint32_t { BLOCK_ONLY = 0, WITH_HEADER = sizeof(VEK_IOCTL_HEADER) };

// Returns the block as the driver left it.
template <uint32_t Size, typename BLOCK>
BLOCK Send(uint32_t code, uint32_t id, LENGTH length, const BLOCK& block) {
    static_assert(sizeof(BLOCK) == Size);
    struct {
        VEK_IOCTL_HEADER Header;
        BLOCK Block;
    } envelope{{id, Size, 0}, block};
    _VekSendToDriver(code, &envelope, Size + length);
    return envelope.Block;
}

uint64_t Number(const void* address) { return reinterpret_cast<uintptr_t>(address); }
void* Address(uint64_t number) { return reinterpret_cast<void*>(static_cast<uintptr_t>(number)); }

uint32_t ReadAccess(VEK_OS_CALL_ID first_id, uint64_t place, uint32_t bytes) {
    const struct {
        uint64_t Value;
        uint64_t Place;
    } block{0, place};
    const uint64_t value =
        Send<16>(VEK_IOCTL_OS_CALL, first_id + bytes / 2, WITH_HEADER, block).Value;
    return static_cast<uint32_t>(value & ((uint64_t{1} << 8 * bytes) - 1));
}

uint8_t WriteAccess(VEK_OS_CALL_ID first_id, uint64_t place, uint32_t bytes, uint32_t value) {
    const struct {
        uint8_t Done;
        uint64_t Place;
        uint32_t Value;
    } block{0, place, value};
    return Send<24>(VEK_IOCTL_OS_CALL, first_id + bytes / 2, WITH_HEADER, block).Done;
}

struct MAPPING_BLOCK {
    VEK_STATUS Status;
    uint64_t VirtualAddress;
    uint64_t PhysicalAddress;
    uint32_t Length;
    uint64_t ProcessId;
};

void* Copy(VEK_OS_CALL_ID id, void* destination, uint64_t source, uint64_t length) {
    const struct {
        uint64_t Source;  // of a fill: the byte
        uint64_t Destination;
        uint64_t Length;
    } block{source, Number(destination), length};
    Send<24>(VEK_IOCTL_OS_CALL, id, BLOCK_ONLY, block);
    return destination;
}

uint32_t AskAboutAddress(VEK_OS_CALL_ID id, uint64_t address) {
    const struct {
        uint32_t Result;
        uint64_t Address;
    } block{0, address};
    return Send<16>(VEK_IOCTL_OS_CALL, id, BLOCK_ONLY, block).Result;
}

struct CONFIG_BLOCK {
    VEK_STATUS Status;
    uint32_t Pad;
    VEK_DEVICE_LOCATION Location;
    uint32_t Register;
    uint32_t Value;
};

struct INTERRUPT_BLOCK {
    VEK_STATUS Status;
    uint8_t Occurred;
    uint64_t Context;
};

INTERRUPT_BLOCK SendInterruptRequest(INTERRUPT_REQUEST_ID id, uint64_t context) {
    return Send<16>(VEK_IOCTL_INTERRUPT, id, BLOCK_ONLY,
                    INTERRUPT_BLOCK{VEK_INVALID_PARAMETER, 0, context});
}

uint8_t SendUseRequest(ADAPTER_REQUEST_ID id, const VEK_DEVICE_LOCATION& location, uint8_t in_use) {
    const struct {
        VEK_DEVICE_LOCATION Location;
        uint8_t Answer;
        uint8_t InUse;
        uint8_t Pad[6];
    } block{location, 0, in_use, {}};
    return Send<272>(VEK_IOCTL_ADAPTER, id, BLOCK_ONLY, block).Answer;
}

}  // namespace

uint32_t _VekIoctlReadPort(uint64_t port, uint32_t bytes) {
    return ReadAccess(READ_PORT, port, bytes);
}

uint8_t _VekIoctlWritePort(uint64_t port, uint32_t bytes, uint32_t value) {
    return WriteAccess(WRITE_PORT, port, bytes, value);
}

uint32_t _VekIoctlReadRegister(const void* address, uint32_t bytes) {
    return ReadAccess(READ_REGISTER, Number(address), bytes);
}

uint8_t _VekIoctlWriteRegister(void* address, uint32_t bytes, uint32_t value) {
    return WriteAccess(WRITE_REGISTER, Number(address), bytes, value);
}

VEK_STATUS _VekIoctlMapPhysicalAddress(void** address, uint64_t physical_address, uint32_t length,
                                       uint64_t process) {
    const MAPPING_BLOCK answer =
        Send<40>(VEK_IOCTL_OS_CALL, process != 0 ? MAP_FOR_PROCESS : MAP, BLOCK_ONLY,
                 MAPPING_BLOCK{VEK_INVALID_PARAMETER, 0, physical_address, length, process});
    *address = answer.Status == VEK_SUCCESS ? Address(answer.VirtualAddress) : nullptr;
    if (process == 0) {
        VekDebugPrint(
            VEK_TRACE_MEMORY,
            "Mapped VirtualAddress = %08X, PhysAddr = %08X, Req Len: %d, Actual Len: %d\n",
            static_cast<uint32_t>(answer.VirtualAddress), static_cast<uint32_t>(physical_address),
            length, answer.Length);
    }
    return answer.Status;
}

VEK_STATUS _VekIoctlUnmapPhysicalAddress(void* address, uint64_t physical_address, uint32_t length,
                                         uint64_t process) {
    const MAPPING_BLOCK block{VEK_INVALID_PARAMETER, Number(address), physical_address, length,
                              process};
    return Send<40>(VEK_IOCTL_OS_CALL, process != 0 ? UNMAP_FOR_PROCESS : UNMAP, BLOCK_ONLY, block)
        .Status;
}

void* _VekIoctlAllocateContiguousMemory(uint32_t size, uint32_t alignment,
                                        uint64_t* physical_address, uint64_t process) {
    const struct {
        uint64_t VirtualAddress;
        uint32_t Size;
        uint32_t Alignment;
        uint64_t PhysicalAddress;
        uint64_t ProcessId;
    } block{0, size, alignment, 0, process};
    const auto answer = Send<32>(VEK_IOCTL_OS_CALL, process != 0 ? ALLOCATE_FOR_PROCESS : ALLOCATE,
                                 BLOCK_ONLY, block);
    if (physical_address != nullptr) *physical_address = answer.PhysicalAddress;
    return Address(answer.VirtualAddress);
}

void _VekIoctlFreeContiguousMemory(void* address, uint64_t process) {
    const struct {
        uint64_t VirtualAddress;
        uint64_t ProcessId;
    } block{Number(address), process};
    Send<16>(VEK_IOCTL_OS_CALL, process != 0 ? FREE_FOR_PROCESS : FREE, BLOCK_ONLY, block);
}

uint64_t _VekIoctlGetPhysicalAddress(const void* address, uint64_t process) {
    const struct {
        uint64_t PhysicalAddress;
        uint64_t VirtualAddress;
        uint64_t Zero;
    } block{0, Number(address), 0};
    const uint32_t id = process != 0 ? GET_PHYSICAL_ADDRESS_FOR_PROCESS : GET_PHYSICAL_ADDRESS;
    return Send<24>(VEK_IOCTL_OS_CALL, id, BLOCK_ONLY, block).PhysicalAddress;
}

void* _VekIoctlKernelMemset(void* destination, uint8_t value, uint64_t length) {
    return Copy(FILL, destination, value, length);
}

void* _VekIoctlKernelToUserMemcpy(void* destination, const void* source, uint64_t length) {
    return Copy(COPY_KERNEL_TO_USER, destination, Number(source), length);
}

void* _VekIoctlKernelToKernelMemcpy(void* destination, const void* source, uint64_t length) {
    return Copy(COPY_KERNEL_TO_KERNEL, destination, Number(source), length);
}

void* _VekIoctlUserToKernelMemcpy(void* destination, const void* source, uint64_t length) {
    return Copy(COPY_USER_TO_KERNEL, destination, Number(source), length);
}

void _VekIoctlDelayMicroseconds(uint32_t microseconds) {
    Send<4>(VEK_IOCTL_OS_CALL, DELAY, BLOCK_ONLY, microseconds);
}

VEK_STATUS _VekIoctlDriverDebugPrint(const char* text) {
    struct {
        VEK_STATUS Status;
        char Text[200];
    } block{VEK_DEBUG_PRINT_FAILED, {}};
    if (text != nullptr) FormatText(block.Text, "%s", text);
    return Send<204>(VEK_IOCTL_OS_CALL, DEBUG_PRINT, WITH_HEADER, block).Status;
}

void VekSetDriverDebugPrint(uint8_t on) {
    Send<1>(VEK_IOCTL_OS_CALL, SET_DEBUG_PRINT, WITH_HEADER, on);
}

uint64_t _VekIoctlOsCall27() {
    return Send<8>(VEK_IOCTL_OS_CALL, OS_CALL_27, BLOCK_ONLY, uint64_t{0});
}

uint32_t _VekIoctlOsCall40(uint64_t address) { return AskAboutAddress(OS_CALL_40, address); }

uint32_t _VekIoctlOsCall41(uint64_t address) { return AskAboutAddress(OS_CALL_41, address); }

uint32_t _VekIoctlOsCall42(uint64_t address, uint32_t first, uint32_t second) {
    const struct {
        uint32_t Result;
        uint64_t Address;
        uint32_t First;
        uint32_t Second;
    } block{0, address, first, second};
    return Send<24>(VEK_IOCTL_OS_CALL, OS_CALL_42, BLOCK_ONLY, block).Result;
}

uint16_t _VekIoctlGetPciDeviceCount() {
    return Send<2>(VEK_IOCTL_PCI, GET_DEVICE_COUNT, WITH_HEADER, uint16_t{0});
}

VEK_STATUS _VekIoctlGetPciDeviceLocations(VEK_DEVICE_LOCATION* locations, uint16_t count) {
    struct ENVELOPE {
        VEK_IOCTL_HEADER Header;
        VEK_STATUS Status;
        uint16_t Count;
        uint16_t Pad;
        VEK_DEVICE_LOCATION Locations[1];  // `count` more follow
    };
    static_assert(sizeof(ENVELOPE) == WITH_HEADER + 272);
    if (locations == nullptr && count > 0) return VEK_INVALID_PARAMETER;
    const uint32_t records_size = count * uint32_t{sizeof(VEK_DEVICE_LOCATION)};
    const uint32_t size = sizeof(ENVELOPE) + records_size;
    auto* envelope = static_cast<ENVELOPE*>(VekAllocateMemory(size));
    if (envelope == nullptr) return VEK_ALLOCATION_FAILED;

    envelope->Header = {GET_DEVICE_LOCATIONS, size - WITH_HEADER, 0};
    envelope->Count = count;
    _VekSendToDriver(VEK_IOCTL_PCI, envelope, size);
    const VEK_STATUS status = envelope->Status;
    if (status == VEK_SUCCESS && count > 0) memcpy(locations, envelope->Locations, records_size);
    VekFreeMemory(envelope);
    return status;
}

VEK_STATUS _VekIoctlReadPciConfigBlock(VEK_DEVICE_LOCATION location, uint32_t parameter,
                                       void* block) {
    const struct {
        VEK_STATUS Status;
        uint32_t Pad;
        VEK_DEVICE_LOCATION Location;
        uint32_t Parameter;
        uint8_t Data[256];
        uint32_t EndPad;
    } request{VEK_SUCCESS, 0, location, parameter, {}, 0};
    const auto answer = Send<536>(VEK_IOCTL_PCI, READ_CONFIG_BLOCK, WITH_HEADER, request);
    if (answer.Status == VEK_SUCCESS) memcpy(block, answer.Data, sizeof answer.Data);
    return answer.Status;
}

VEK_STATUS _VekIoctlReadPciConfig32(VEK_DEVICE_LOCATION location, uint32_t reg, uint32_t* value) {
    const CONFIG_BLOCK answer = Send<280>(VEK_IOCTL_PCI, READ_CONFIG, WITH_HEADER,
                                          CONFIG_BLOCK{VEK_SUCCESS, 0, location, reg, 0});
    *value = answer.Status == VEK_SUCCESS ? answer.Value : UINT32_MAX;
    return answer.Status;
}

VEK_STATUS _VekIoctlWritePciConfig32(VEK_DEVICE_LOCATION location, uint32_t reg, uint32_t value) {
    const CONFIG_BLOCK block{VEK_SUCCESS, 0, location, reg, value};
    return Send<280>(VEK_IOCTL_PCI, WRITE_CONFIG, WITH_HEADER, block).Status;
}

VEK_STATUS _VekIoctlWritePciConfig32Masked(VEK_DEVICE_LOCATION location, uint32_t reg,
                                           uint8_t byte_mask, uint32_t value) {
    const struct {
        VEK_STATUS Status;
        uint32_t Pad;
        VEK_DEVICE_LOCATION Location;
        uint32_t Register;
        uint8_t ByteMask;
        uint32_t Value;
        uint32_t EndPad;
    } block{VEK_SUCCESS, 0, location, reg, byte_mask, value, 0};
    return Send<288>(VEK_IOCTL_PCI, WRITE_CONFIG_MASKED, WITH_HEADER, block).Status;
}

VEK_STATUS _VekIoctlInitializeInterrupts(uint64_t context) {
    return SendInterruptRequest(SET_UP_INTERRUPT, context).Status;
}

uint8_t _VekIoctlHasInterruptOccurred(uint64_t context) {
    return SendInterruptRequest(HAS_INTERRUPT_OCCURRED, context).Occurred;
}

VEK_STATUS _VekIoctlUninitializeInterrupts(uint64_t context) {
    return SendInterruptRequest(TEAR_DOWN_INTERRUPT, context).Status;
}

uint64_t _VekIoctlCreateAdapterContext() {
    return Send<8>(VEK_IOCTL_ADAPTER, CREATE_CONTEXT, WITH_HEADER, uint64_t{0});
}

void _VekIoctlReleaseAdapterContext(uint64_t context) {
    Send<8>(VEK_IOCTL_ADAPTER, RELEASE_CONTEXT, WITH_HEADER, context);
}

void _VekIoctlSetAdapterLocation(uint64_t context, uint32_t slot) {
    const struct {
        uint64_t Context;
        VEK_DEVICE_LOCATION Location;
    } block{context, {slot, {}, 0}};
    Send<272>(VEK_IOCTL_ADAPTER, SET_LOCATION, WITH_HEADER, block);
}

void _VekIoctlGetAdapterPath(uint64_t context, char (&path)[VEK_DRIVER_PATH_SIZE]) {
    const struct {
        uint64_t Context;
        char Path[VEK_DRIVER_PATH_SIZE];
    } block{context, {}};
    const auto answer = Send<272>(VEK_IOCTL_ADAPTER, GET_PATH, WITH_HEADER, block);
    memcpy(path, answer.Path, sizeof path);
    path[sizeof path - 1] = '\0';
}

uint32_t VekGetDriverUseCount() {
    return Send<4>(VEK_IOCTL_ADAPTER, GET_USE_COUNT, BLOCK_ONLY, uint32_t{0});
}

uint8_t _VekIoctlMarkAdapterInUse(VEK_DEVICE_LOCATION location, uint8_t in_use) {
    return SendUseRequest(MARK_IN_USE, location, in_use);
}

bool VekIsAdapterInUse(VEK_DEVICE_LOCATION location) {
    return SendUseRequest(IS_IN_USE, location, 0) == 1;
}

uint32_t _VekTranslateStateCode(uint32_t state, uint8_t* toggle) {
    constexpr uint32_t kNoCode = 0xFFFF'FFFF;
    constexpr uint32_t kCodes[] = {0x100, 0, 0x200, 0x300, 0xA00, 0x400, 0xF00};
    if (*toggle == 1 && (state == 3 || state == 5)) return kNoCode;
    if (*toggle == 1 && state == 0) {
        state = 1;
    } else if (*toggle == 0 && (state == 1 || state == 2)) {
        state = state == 1 ? 0 : 3;
    }
    if (state == 0) *toggle = 1;
    if (state >= 2 && state <= 4) *toggle = 0;
    return state < sizeof kCodes / sizeof kCodes[0] ? kCodes[state] : kNoCode;
}
