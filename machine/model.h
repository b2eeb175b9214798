// What a device model is made of: its PCI function, registers, images, marks, DMA and interrupts.
// A family builds its model with kit/. A model has no thread: what takes time remembers when
// it is due (MachineTime) and happens at the first access after that. The machine has logged an
// access, let it fail and moved the clock before the model sees it.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "machine/machine.h"

constexpr uint16_t MACHINE_MAKER_VENDOR_ID = 0x5456;
constexpr uint32_t MACHINE_CONFIG_BYTES = 4096;
constexpr uint32_t MACHINE_RESOURCE_COUNT = 6;
// Physical address of the memory window to segment 0's configuration space, 1 MB a bus.
constexpr uint64_t MACHINE_CONFIG_WINDOW_BASE = 0xE000'0000;

struct MACHINE_PLACE {
    uint8_t Segment;
    uint8_t Bus;
    uint8_t Device;
    uint8_t Function;
    bool operator==(const MACHINE_PLACE&) const = default;
};

struct MACHINE_IDENTITY {
    uint16_t VendorId = MACHINE_MAKER_VENDOR_ID;
    uint16_t DeviceId = 0;
    uint16_t SubsystemVendorId = MACHINE_MAKER_VENDOR_ID;
    uint16_t SubsystemId = 0;
    uint8_t Revision = 0;
    uint32_t Class = 0x02'00'00;  // base class, subclass, interface: Ethernet
};

enum class MACHINE_RESOURCE_KIND { NONE, PORTS, MEMORY32, MEMORY64 };

struct MACHINE_RESOURCE {
    MACHINE_RESOURCE_KIND Kind = MACHINE_RESOURCE_KIND::NONE;
    uint64_t Base = 0;  // given by the machine
    uint64_t Size = 0;
};

struct MACHINE_FUNCTION_STATE;  // the bus's own

struct MACHINE_DEVICE {
    const MACHINE_MODEL* Model = nullptr;
    MACHINE_PLACE Place = {};
    MACHINE_IDENTITY Identity;
    MACHINE_RESOURCE Resources[MACHINE_RESOURCE_COUNT];  // by base address register
    const char* Settings = "";                           // as Create got them
    void* Data = nullptr;                                // the model's
    MACHINE_FUNCTION_STATE* State = nullptr;
};

// ---- Inside Create

// The function of the line being read, with a configuration header of type 0. The line's
// settings override `identity`. The machine owns it and calls Free at the end if Data is set.
MACHINE_DEVICE* MachineNewDevice(const MACHINE_IDENTITY& identity);
// Makes the line a wrong one, with this message, whatever Create returns. Answers null.
MACHINE_DEVICE* MachineRefuse(const char* format, ...) __attribute__((format(printf, 1, 2)));
// The text behind "name=", or `otherwise`. It lives as long as the device. Also after Create.
const char* MachineTextSetting(const MACHINE_DEVICE* device, const char* name,
                               const char* otherwise = nullptr);
// Decimal, or hexadecimal with 0x. Anything else, or a value above `most`, refuses the line.
uint64_t MachineNumberSetting(const MACHINE_DEVICE* device, const char* name, uint64_t otherwise,
                              uint64_t most);
// An earlier function of the same controller, whose shared data this one joins; else null.
MACHINE_DEVICE* MachineSibling(const MACHINE_DEVICE* device);

// Base address register `resource`; MEMORY64 takes the next one too. `size` is a power of two.
// The model is reached only while the register holds Base and the command register allows it.
void MachineAddResource(MACHINE_DEVICE* device, uint32_t resource, MACHINE_RESOURCE_KIND kind,
                        uint64_t size);
// Defines 1 to 4 bytes of configuration space: the value after a reset, the bits that can be
// written, and those that a written 1 clears. All else is 0 and read only.
void MachineDefineConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value,
                         uint32_t writable = 0, uint32_t clear_on_one = 0);
// Appends a capability's header to the list; from offset 0x100 on, to the extended list.
void MachineAddCapability(MACHINE_DEVICE* device, uint32_t offset, uint16_t id);
// Power management at 0x40, MSI at 0x50, MSI-X at 0x70, PCI Express at 0xA0 (endpoint, 8 GT/s x8).
void MachineAddUsualCapabilities(MACHINE_DEVICE* device);
// Makes configuration dwords 38 (offset, bit 31 opens) and 39 (data) a window to resource 0.
void MachineAddRegisterWindow(MACHINE_DEVICE* device);
// The controller has 32 address lines, so this computer keeps its DMA memory below 4 GB.
void MachineLimitDmaTo32Bits();

// The content of a flash part or EEPROM: the file that the setting ("image", "eeprom") names, else
// one named after the controller. The same name gives the same bytes, in every process, as long as
// the computer lives. `factory` fills a new one, which starts as zeros. Null, with the line
// refused, when the file cannot be had, has another size, or is another part's or the machine's.
uint8_t* MachineMapImage(MACHINE_DEVICE* device, const char* setting, size_t size,
                         void (*factory)(MACHINE_DEVICE* device, uint8_t* bytes, size_t size));

// ---- The bus

// All functions in the order of their lines, those without power too. Valid until MachinePlug.
std::span<MACHINE_DEVICE* const> MachineDevices();
MACHINE_DEVICE* MachineDeviceAt(MACHINE_PLACE place);  // null: none was ever there
// One more function while the computer runs, such as a virtual one. Null: refused.
MACHINE_DEVICE* MachinePlug(MACHINE_PLACE place, const MACHINE_MODEL* model, const char* settings);
// Without power a function reads all ones. It comes back with the reset values of its
// configuration space (no addresses, nothing enabled), and its model is Reset.
void MachineSetPower(MACHINE_DEVICE* device, bool on);
bool MachineHasPower(const MACHINE_DEVICE* device);

// Configuration accesses of 1 to 4 bytes as the processor makes them; a null device is absent.
uint32_t MachineReadConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes);
void MachineWriteConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value);
// The device's own view: no hooks, and read-only bits change too.
uint32_t MachinePeekConfig(const MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes);
void MachinePokeConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value);
// Register accesses as the processor makes them: timed, logged, and open to failure.
uint64_t MachineReadRegister(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset,
                             uint32_t bytes);
void MachineWriteRegister(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset,
                          uint32_t bytes, uint64_t value);

// ---- Memory and interrupts

// False, with nothing moved, while the function may not master the bus or when the range lies in
// no DMA block; the latter counts as a stray access. Aligned data move as 64-bit words with
// acquire and release, the last word last.
bool MachineDmaRead(MACHINE_DEVICE* device, uint64_t address, void* destination, size_t length);
bool MachineDmaWrite(MACHINE_DEVICE* device, uint64_t address, const void* source, size_t length);
// Zeroed DMA memory as the kernel driver hands it out; null when the allocation fails.
void* MachineAllocateDma(uint32_t size, uint32_t alignment, uint64_t* bus_address);
void MachineFreeDma(void* block);
void MachineRaiseInterrupt(MACHINE_DEVICE* device);

// Real memory at a physical address, for firmware tables: the first megabyte.
uint8_t* MachineMemory(uint64_t physical, size_t length);  // null: not all of it is memory

// ---- Firmware commands and other processes

// Logs a firmware command. True: it is the one to fail.
bool MachineCommandFails(MACHINE_DEVICE* device, uint64_t opcode, uint64_t value);

// A mark is held by one process at most, until it drops it or dies. Names are file names.
bool MachineTakeMark(const char* name);  // also true when this process holds it already
void MachineDropMark(const char* name);
bool MachineMarkHeldElsewhere(const char* name);
// Before a device refuses because of another process's mark: 10 ms of real time, on disk only.
void MachineWaitForOtherProcess();

// ---- Registers

// 32-bit registers that keep what is written, as relaxed atomics; behaviour comes from the kit.
// Untouched pages cost nothing. Outside the size, reads give all ones and writes are lost.
struct MACHINE_REGISTERS;
MACHINE_REGISTERS* MachineNewRegisters(uint64_t size);
void MachineFreeRegisters(MACHINE_REGISTERS* registers);
void MachineResetRegisters(MACHINE_REGISTERS* registers);
// The driver's accesses, of any width and alignment.
uint64_t MachineLoad(MACHINE_REGISTERS* registers, uint64_t offset, uint32_t bytes);
void MachineStore(MACHINE_REGISTERS* registers, uint64_t offset, uint32_t bytes, uint64_t value);
// The device's own view of the register that holds `offset`, which must lie inside.
std::atomic<uint32_t>& MachineCell(MACHINE_REGISTERS* registers, uint64_t offset);

// Family "plain": resource 0 is such a register file (Data), of size= bytes, else 4 MB; ports=
// adds that many I/O ports as resource 2, which reach the same registers.
extern const MACHINE_MODEL kPlainModel;
MACHINE_DEVICE* MachineNewPlainDevice(const MACHINE_IDENTITY& identity);

// ---- State that goes with the computer

void* MachineFindPart(const void* key, void* (*create)(), void (*destroy)(void*));

// The computer's one PART, made at its first use and destroyed when the next computer starts.
template <typename PART>
PART& MachinePart() {
    static char key;
    return *static_cast<PART*>(MachineFindPart(
        &key, []() -> void* { return new PART(); },
        [](void* part) { delete static_cast<PART*>(part); }));
}
