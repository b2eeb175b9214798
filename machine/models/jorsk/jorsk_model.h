// The host interface of the switch, family "jorsk", as tests see it. Functions of one PCI device
// belong to one switch; with device=0xA003 a function is a virtual one of the physical function
// before it. Settings:
//
//   pep=N        the endpoint's number in its vital product data; else the PCI function's number
//   bar4=0       it may not use the switch's own registers
//   platform=1   a test platform: no switch manager, and those registers are numbered by bytes
//   ari=1        64 virtual functions are possible, not 7
//   vfs=N        so many are enabled; from 9 on, each has 32 entries of the queue maps, not 256
//   vf=N         a virtual function's number; else its PCI function's number less 1
//   generation=N, lanes=N   the link as trained; else 3 and 8, which the function can do
//   flash=0xN    the three bytes of the flash part's JEDEC id; else 0xEF4014. The part has 1 MB
//                whatever they say, but 0x1F27xx is one of 4 MB with a command set of its own
//   page=528     that part has never been told to use pages of 512 bytes
//   hold=nvm     another agent has the flash semaphore
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "machine/machine.h"

extern const MACHINE_MODEL kJorskModel;

// For kit/inspect.h: the offset of one of the switch's own registers, by its number.
constexpr uint32_t JorskModelSwitchRegister(uint32_t number) { return 0x40'0000 + 4 * number; }

struct JORSK_MODEL_VPD {
    std::vector<uint8_t> Bytes;  // zeros follow
    bool Answers = true;
};
JORSK_MODEL_VPD& JorskModelVpd(MACHINE_DEVICE* device);

// ---- The switch manager of a physical function

using JORSK_MODEL_MESSAGE = std::vector<uint32_t>;

struct JORSK_MODEL_MANAGER {
    bool Listens = true;  // false: it neither reads nor writes, and misses the signals
    uint32_t Map = 0xFF00'7000;
    uint32_t ErrorRecord[7] = {};               // in every reply
    std::vector<JORSK_MODEL_MESSAGE> Received;  // a test may clear it
};
JORSK_MODEL_MANAGER& JorskModelManager(MACHINE_DEVICE* device);
// Any words, 510 at most; they go out together as soon as the connection has room for them.
void JorskModelManagerSends(MACHINE_DEVICE* device, const JORSK_MODEL_MESSAGE& words);

// ---- The flash of a physical function's switch
// The log has a MACHINE_COMMAND for each command to the part, with its opcode and address; one that
// fails stalls the controller. It has one for each look at the free semaphore too; when that fails,
// another agent takes the semaphore for a minute.

constexpr uint32_t JORSK_MODEL_SEMAPHORE = 0x100;

struct JORSK_MODEL_FLASH {
    std::span<uint8_t> Bytes;
    bool Selected = false;
    uint32_t UnownedCommands = 0;  // sent while the semaphore was free

    bool StaysBusy = false;       // the part's status says so
    bool StaysProtected = false;  // whatever is written to the part's status register
    // Counts the controller's transfers down; the one that brings it to 0 stalls: it moves nothing,
    // and the controller is busy until its control register is written again.
    uint32_t StallIn = 0;
};
JORSK_MODEL_FLASH& JorskModelFlash(MACHINE_DEVICE* device);

// ---- MSI-X vectors, by their numbers

struct JORSK_MODEL_VECTOR_DEFECTS {
    uint32_t Dead = UINT32_MAX;
    uint32_t Unmaskable = UINT32_MAX;
};
JORSK_MODEL_VECTOR_DEFECTS& JorskModelVectorDefects(MACHINE_DEVICE* device);

// ---- Queues

// From now on the transmit queue writes its head to this bus address too.
void JorskModelWritesHeadTo(MACHINE_DEVICE* device, uint32_t queue, uint64_t address);
