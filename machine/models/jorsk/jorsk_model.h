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
#pragma once
#include <cstdint>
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
