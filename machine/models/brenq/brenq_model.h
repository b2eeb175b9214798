// The 40 GbE adapter of the simulated computer, and what tests may change in it and see of it.
// `device` is any function of the family; flash, shadow RAM, NVM lock and switches belong to its
// whole controller. Nothing here is logged, moves the clock or can be made to fail.
//
// Settings in machine.txt, beside those of every family (defaults: device=0x1580 revision=2):
//   device=0x37CC ...   the IDs of the second generation bring the integrated flash controller
//   hold=tools-queue    another agent owns the tools admin queue; hold=nvm: the NVM lock
//   nvm=far-metadata    a new image has its link-mode metadata behind both banks
//   nvm=flat            ... is a flat one;  nvm=erased: ... is all ones, which means blank mode
//   blank=1             blank mode whatever the flash holds
//   direct=1            direct register access
//   flash=N             megabytes of the part: 1, 2, 4 or 8 (default 4; second generation 8)
//   flashid=0xMMTT      its maker and type (default 0x0102 for 4 MB, 0x0140 for 8 MB, else unknown)
//   window=F            a flash window of 64 KB << F (default: the part's size); none: hidden
//   queues=N            queue pairs of the function (default 64; 0: none)
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "machine/kit/inspect.h"
#include "machine/machine.h"

extern const MACHINE_MODEL kBrenqModel;

// ---- Firmware commands

// Return values. The firmware reads the NVM (0x0701) only for the owner of the lock, and writes it
// (0x0703) only for the owner of a write lock.
constexpr uint16_t BRENQ_MODEL_DONE = 0;
constexpr uint16_t BRENQ_MODEL_READ_ONLY = 1;
constexpr uint16_t BRENQ_MODEL_NOT_IMPLEMENTED = 3;
constexpr uint16_t BRENQ_MODEL_BUSY = 12;
constexpr uint16_t BRENQ_MODEL_BROKEN = 0x40;  // the answer that MachineFail brings about
constexpr uint16_t BRENQ_MODEL_BAD_PARAMETER = 0x41;
constexpr uint16_t BRENQ_MODEL_BAD_BUFFER = 0x42;  // missing, too short, or in the wrong direction
constexpr uint16_t BRENQ_MODEL_NOT_FOUND = 0x43;
constexpr uint16_t BRENQ_MODEL_NO_ROOM = 0x44;
constexpr uint16_t BRENQ_MODEL_NOT_OWNER = 0x45;
constexpr uint16_t BRENQ_MODEL_WRONG_QUEUE = 0x46;
constexpr uint16_t BRENQ_MODEL_NO_NVM = 0x47;  // blank mode

// In the machine's log a MACHINE_COMMAND has its opcode as Place and bytes 16 to 23 as Value. The
// completion event of an NVM write is one more such row, and one more point of failure, with this
// added to its opcode.
constexpr uint64_t BRENQ_MODEL_EVENT = MACHINE_COMPLETION;

struct BRENQ_MODEL_DESCRIPTOR {
    uint8_t Bytes[32] = {};

    // The little-endian field of `size` bytes (at most 8) that starts at byte `at`.
    uint64_t Get(uint32_t at, uint32_t size) const;
    void Put(uint32_t at, uint32_t size, uint64_t value);
    uint16_t Flags() const { return static_cast<uint16_t>(Get(0, 2)); }
    uint16_t Opcode() const { return static_cast<uint16_t>(Get(2, 2)); }
    uint16_t Length() const { return static_cast<uint16_t>(Get(4, 2)); }
    uint16_t ReturnValue() const { return static_cast<uint16_t>(Get(6, 2)); }
};

struct BRENQ_MODEL_COMMAND {
    BRENQ_MODEL_DESCRIPTOR Request;  // as the host sent it
    std::vector<uint8_t> Data;       // its buffer, when flags 0x1400 let the firmware read one
    bool OnToolsQueue = false;
    BRENQ_MODEL_DESCRIPTOR Answer;  // what is written back; starts as a copy of the request
    std::vector<uint8_t> Reply;     // for the host's buffer; cut to its length
};

// The commands that reached the firmware through this function, oldest first; the last 1,024.
std::vector<BRENQ_MODEL_COMMAND> BrenqModelCommands(MACHINE_DEVICE* device);
std::vector<uint16_t> BrenqModelOpcodes(MACHINE_DEVICE* device);
void BrenqModelForgetCommands(MACHINE_DEVICE* device);

// The next `times` commands with this opcode do nothing but give this return value (which may be
// 0). `times` 0 takes that back.
void BrenqModelAnswer(MACHINE_DEVICE* device, uint16_t opcode, uint16_t return_value,
                      uint32_t times = UINT32_MAX);
// A frozen firmware leaves the send queues alone; when it thaws it runs what waits in them.
void BrenqModelFreeze(MACHINE_DEVICE* device, bool frozen);
// Puts an event into a receive queue now, with its length set to that of `data`. False: the queue
// is stopped or has no armed slot.
bool BrenqModelPostEvent(MACHINE_DEVICE* device, bool tools_queue, BRENQ_MODEL_DESCRIPTOR event,
                         std::span<const uint8_t> data = {});

// ---- Switches

struct BRENQ_MODEL_CAPABILITY {
    uint16_t Id;
    uint32_t Number;
    uint32_t Logical = 0;
    uint32_t Physical = 0;
    uint8_t Major = 1;
};

enum class BRENQ_MODEL_FAILURE {
    ERROR,    // a command or event does nothing and reports BRENQ_MODEL_BROKEN
    SILENCE,  // a command is never answered, though the next one is; an event is lost
};

// Change them while no other thread uses the controller. Times are in microseconds.
struct BRENQ_MODEL_SWITCHES {
    uint16_t FirmwareMajor = 5;
    uint16_t FirmwareMinor = 2;
    uint32_t FirmwareBuild = 40'123;
    uint16_t ApiMajor = 1;
    uint16_t ApiMinor = 5;

    uint64_t CommandLatency = 0;
    uint64_t EventLatency = 1'000;  // from an NVM write to its completion event
    uint64_t WordLatency = 0;       // of the shadow RAM's control register
    uint32_t TimerOffset = 0;       // what the microsecond timer is ahead of the machine's clock
    uint32_t LockMilliseconds = 180'000;

    BRENQ_MODEL_FAILURE Failure = BRENQ_MODEL_FAILURE::ERROR;  // how MachineFail shows
    bool LoseCompletionEvents = false;                         // the writes still take place
    uint16_t CompletionReturnValue = 0;  // not 0: NVM writes do nothing, and their events say so

    std::vector<uint32_t> ReadOnlyWords;                    // beside the modules' pointer words
    std::vector<BRENQ_MODEL_CAPABILITY> ExtraCapabilities;  // listed behind the usual ones
    bool AlternateConfigurationOpen = false;                // until command 0x0904 closes it
    bool AlternateConfigurationNeedsReset = false;

    // Sees every command first. True: it has filled in Answer and Reply in the firmware's place.
    std::function<bool(BRENQ_MODEL_COMMAND& command)> Intercept;
};
BRENQ_MODEL_SWITCHES& BrenqModelSwitches(MACHINE_DEVICE* device);

// ---- Other agents

constexpr uint64_t BRENQ_MODEL_FOREIGN_RING = 0x0000'0ABC'DEF0'0000;
void BrenqModelOtherAgentHoldsToolsQueue(MACHINE_DEVICE* device, bool holds);
// For this long from now; 0: no longer; UINT32_MAX: for ever. It takes the lock from its owner.
void BrenqModelOtherAgentHoldsNvm(MACHINE_DEVICE* device, uint32_t milliseconds);
// 0: this function does not own the NVM; 1: it does for reading; 2: for writing.
uint32_t BrenqModelNvmAccess(MACHINE_DEVICE* device);
// The mark that a process holds while it owns the NVM, for MachineOtherProcessHoldsMark.
const char* BrenqModelNvmMark(MACHINE_DEVICE* device);

// ---- Registers: see "machine/kit/inspect.h"

// Whether a transmit queue, counted over the whole controller, was asked to prepare its disable.
bool BrenqModelIsQueuePredisabled(MACHINE_DEVICE* device, uint32_t queue);

// ---- Flash and shadow RAM

constexpr uint32_t BRENQ_MODEL_SHADOW_RAM_WORDS = 0x8000;

// The part itself. A change in the valid bank shows in the shadow RAM, unless that holds writes
// that were not saved yet. Blank mode is decided when the power comes (MachineRestart).
std::span<uint8_t> BrenqModelFlash(MACHINE_DEVICE* device);
// The byte offset of the bank that the shadow RAM comes from: 0 or 0x10000.
uint32_t BrenqModelBank(MACHINE_DEVICE* device);
// With the writes that were not saved yet.
uint16_t BrenqModelWord(MACHINE_DEVICE* device, uint32_t word);
std::vector<uint16_t> BrenqModelShadowRam(MACHINE_DEVICE* device);
// Changes the shadow RAM and its bank alike; the checksum stays as it is.
void BrenqModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value);
// What word 0x3F of the shadow RAM has to hold.
uint16_t BrenqModelChecksum(MACHINE_DEVICE* device);

// ---- Link

struct BRENQ_MODEL_PHY_SETTINGS {
    uint32_t Types;
    uint8_t Speeds;
    uint8_t Abilities;
    uint16_t EnergySaving;
    uint32_t EnergySavingTimes;
    uint8_t LowPower;
    uint8_t Types25G;
};

struct BRENQ_MODEL_LINK {
    bool Plugged = true;
    BRENQ_MODEL_PHY_SETTINGS Supported = {};
    BRENQ_MODEL_PHY_SETTINGS Configured = {};  // the link takes the fastest type that these allow
    uint8_t ModuleType[3] = {};
    uint8_t Loopback = 0;
    uint16_t MaxFrameSize = 0;
    bool AppendsCrc = true;
    uint8_t Pacing = 0;
    bool EventsEnabled = false;
    uint16_t EventMask = 0;
    uint8_t PhyDebugFlags = 0;
};
BRENQ_MODEL_LINK& BrenqModelLink(MACHINE_DEVICE* device);
// Also posts a link event, if the host asked for them.
void BrenqModelPlugCable(MACHINE_DEVICE* device, bool plugged);

// ---- Switch

struct BRENQ_MODEL_ADDRESS_FILTER {
    uint8_t Address[6];
    uint16_t Vlan;
    uint16_t Flags;
    uint16_t Queue;
};

struct BRENQ_MODEL_ETHERTYPE_FILTER {
    uint8_t Address[6];
    uint16_t EtherType;
    uint16_t Flags;
    uint16_t Queue;
};

struct BRENQ_MODEL_VSI {
    uint16_t Seid = 0;
    uint16_t Uplink = 0;
    uint16_t Number = 0;
    uint8_t VirtualFunction = 0;
    uint8_t Connection = 0;
    uint16_t Flags = 0;
    uint8_t Properties[128] = {};
    uint16_t Promiscuous = 0;
    std::vector<BRENQ_MODEL_ADDRESS_FILTER> AddressFilters;
    std::vector<BRENQ_MODEL_ETHERTYPE_FILTER> EtherTypeFilters;
    std::vector<std::vector<uint8_t>> CloudFilters;  // 64 bytes each
};

struct BRENQ_MODEL_VEB {
    uint16_t Seid;
    uint16_t Uplink;
    uint16_t Downlink;
    uint16_t Flags;
    uint8_t TrafficClasses;
};

struct BRENQ_MODEL_TUNNEL {
    uint8_t Index;
    uint16_t Port;
    uint8_t Type;
};

// A function's part of the switch. It outlasts a reset of the function, but no wider one.
struct BRENQ_MODEL_SWITCH {
    uint16_t MacSeid = 0;
    uint16_t FunctionSeid = 0;
    std::vector<BRENQ_MODEL_VSI> Vsis;  // the first is the main one
    std::vector<BRENQ_MODEL_VEB> Vebs;
    std::vector<BRENQ_MODEL_TUNNEL> Tunnels;
};
BRENQ_MODEL_SWITCH& BrenqModelSwitch(MACHINE_DEVICE* device);

std::span<uint32_t> BrenqModelAlternateRam(MACHINE_DEVICE* device);  // 2,048 dwords
