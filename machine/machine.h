// The simulated computer as tests see it: start one, look at what happened, make things fail.
// A process has one computer at a time; without MachineStart it is one with an empty PCI bus.
// What a model is made of stands in model.h, the registry in registry.h.
#pragma once
#include <cstdint>

struct MACHINE_DEVICE;  // one PCI function with its model's data

// One constant for each family; models.cpp lists them. `resource` is the number of a base address
// register, `bytes` 1, 2, 4 or 8. Read and Write may be called by several threads at once.
struct MACHINE_MODEL {
    const char* Family;
    MACHINE_DEVICE* (*Create)(const char* settings);  // the words behind the family in machine.txt
    uint64_t (*Read)(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes);
    void (*Write)(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
                  uint64_t value);
    void (*Reset)(MACHINE_DEVICE* device);  // when power returns, not after Create; may be null
    void (*Free)(MACHINE_DEVICE* device);   // frees Data, never the device itself; may be null

    // Names of the family's own settings, separated by blanks. Every family also takes vendor=,
    // device=, subvendor=, subsystem=, revision=, class=, image=, eeprom= and hold=.
    const char* Settings = "";
    // Before a configuration read of 1, 2 or 4 bytes; true: *value is the answer.
    bool (*ReadConfig)(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes,
                       uint32_t* value) = nullptr;
    // After a configuration write has changed the writable bits.
    void (*ConfigWritten)(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes,
                          uint32_t value) = nullptr;
};

// ---- The computer

// A new computer in memory; text as in machine.txt. A wrong line ends the program.
void MachineStart(const char* text);
// The same, but a wrong line gives its message and an empty computer. Null: all is well.
const char* MachineTryStart(const char* text);
// The computer in a folder, which is created if need be. Answers like MachineTryStart.
const char* MachineOpenFolder(const char* folder);
// Makes a test's own model known to all later starts; it replaces a family of the same name.
// `model` must live as long as the program or until MachineRemoveModel.
void MachineAddModel(const MACHINE_MODEL* model);
void MachineRemoveModel(const MACHINE_MODEL* model);

MACHINE_DEVICE* MachineDevice(const char* place);  // "0:3:0.0"; null: there is none
// Every function loses power and is set up again; images and mappings stay.
void MachineRestart();

// ---- Log and failures

enum MACHINE_EVENT : uint32_t {
    MACHINE_ALLOCATION,  // fails: null
    MACHINE_REQUEST,     // of the kernel driver; fails: its outputs stay as they were
    MACHINE_READ,        // of a register; fails: all ones
    MACHINE_WRITE,       // of a register; fails: it is lost
    MACHINE_COMMAND,     // of the firmware; fails: an error comes back

    // These are only logged; to lose one, fail the request that carries it. An access that reaches
    // a register through a port also has that register's row, one through the configuration
    // space's window only that row.
    MACHINE_CONFIG_READ,
    MACHINE_CONFIG_WRITE,
    MACHINE_PORT_READ,
    MACHINE_PORT_WRITE,
};
constexpr uint32_t MACHINE_EVENT_COUNT = MACHINE_PORT_WRITE + 1;

// Added to the opcode in the Place of a MACHINE_COMMAND: the event that completes the command.
constexpr uint32_t MACHINE_COMPLETION = 0x1'0000;

// The Place of a MACHINE_REQUEST is one of these plus the request's number. Its Value is the
// length of a delay, an allocation, a mapping or a copy, the port, or the register's address.
constexpr uint64_t MACHINE_OS_CALL = 0;
constexpr uint64_t MACHINE_PCI_REQUEST = 0x100;
constexpr uint64_t MACHINE_INTERRUPT_REQUEST = 0x200;
constexpr uint64_t MACHINE_ADAPTER_REQUEST = 0x300;
constexpr uint64_t MACHINE_DELAY_REQUEST = MACHINE_OS_CALL + 36;

struct MACHINE_LOG_ROW {
    MACHINE_EVENT Event;
    MACHINE_DEVICE* Device;  // null: no device
    uint64_t Place;          // offset, port, request number or opcode
    uint64_t Value;          // of an allocation: its size
    uint64_t Time;           // microseconds
    uint32_t Resource;       // of a register access: the number of the base address register
};

// Since MachineClearLog, which starts it; a poll's repeats count once. Valid until the next event.
uint32_t MachineLog(const MACHINE_LOG_ROW** rows);
void MachineClearLog();
void MachineFail(MACHINE_EVENT event, uint32_t n);  // the n-th from now on; 0: none
bool MachineFailed();                               // whether it came to that
uint32_t MachineAllocations();                      // blocks still in use, DMA memory included
uint32_t MachineMappings();                         // physical ranges still mapped
uint32_t MachineStrayAccesses();                    // of devices to freed DMA memory

// The latest request to the kernel driver as it arrived; kept only while the log runs.
struct MACHINE_SENT_REQUEST {
    uint32_t ControlCode;
    uint64_t Number;
    uint32_t BlockSize;
    uint32_t LengthSent;
    uint8_t Block[544];  // its beginning
};
const MACHINE_SENT_REQUEST& MachineLastRequest();

// ---- Time

uint64_t MachineTime();                    // microseconds since the start; looking is free
void MachineDelay(uint64_t microseconds);  // as every delay of the platform
void MachineAway(bool away);               // around a wait that the clock does not know

// ---- The operating system

enum class MACHINE_USER {
    ADMINISTRATOR,
    UNELEVATED,  // the token holds the administrators' group for denying only
    ORDINARY,
};

// A test changes these after MachineStart, while no other thread runs.
struct MACHINE_SYSTEM {
    uint32_t PlatformId = 2;  // 1 Windows 9x, 2 NT
    uint32_t MajorVersion = 10;
    uint32_t MinorVersion = 0;
    uint16_t Architecture = 9;  // 0 x86, 6 IA64, 9 x64
    uint32_t Cores = 4;
    uint32_t ThreadsPerCore = 2;
    uint64_t MemoryBytes = 16ull << 30;
    MACHINE_USER User = MACHINE_USER::ADMINISTRATOR;
    bool ThreadHasToken = false;  // else only the process has one
    bool DriverInstalled = true;
    uint16_t DriverVersion[4] = {1, 3, 2, 7};
    // Not 0: the status with which the driver refuses to read and write configuration space.
    uint32_t ConfigRequestStatus = 0;

    // What programs have asked for.
    uint32_t Restarts = 0;  // ExitWindowsEx with the privilege; calls MachineRestart
    uint32_t ScreenClears = 0;
    bool ShutdownPrivilege = false;
    bool DriverDebugOutput = false;
};
MACHINE_SYSTEM& MachineSystem();

// Makes the platform's service of this name ("CreateThread", "GetVersionExA", "StartServiceA")
// fail from its n-th call on; 0: no more.
void MachineFailService(const char* name, uint32_t n = 1);

// All that the debugger was sent; valid until it is sent more.
const char* MachineDebuggerText();
void MachineClearDebuggerText();

// The kernel driver's service.
struct MACHINE_SERVICE {
    bool Exists;
    bool Running;
    bool MarkedForDeletion;  // it goes when it is stopped
    char DisplayName[64];
    char Path[280];
};
MACHINE_SERVICE MachineService();
uint32_t MachineDriverUseCount();                   // processes that have the driver open
bool MachineIsInUse(const MACHINE_DEVICE* device);  // marked by any process

// ---- A second process, played by a test on a computer in memory

// true: it has started the service and opened the driver; false: it is gone, the service stays.
void MachineOtherProcessUsesDriver(bool uses);
void MachineOtherProcessMarksInUse(const MACHINE_DEVICE* device, bool in_use);
void MachineOtherProcessHoldsMark(const char* name, bool holds);  // see MachineTakeMark
