// What the engines for IPsec do to a frame over IPv4. Nothing is encrypted; the integrity check
// value alone shows that both ends have the same key and that the frame has not changed. The
// algorithm is our own and protects nothing.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>

// Offsets count from the frame's start.
struct MACHINE_IPSEC_HEADER {
    bool Esp = false;  // else AH
    uint32_t At = 0;
    uint32_t CheckAt = 0;  // AH has the check value behind its vector, ESP at the packet's end
    uint32_t End = 0;      // of the IP packet
    uint32_t Spi = 0;      // this and the destination as a register takes them, first byte lowest
    uint32_t Destination = 0;
};

// Takes any bytes. None for a frame that does not hold all of the header and the check value.
std::optional<MACHINE_IPSEC_HEADER> MachineFindIpSec(std::span<const uint8_t> frame);

// For the segment `number` of a packet: its sequence number and its vector count up.
void MachineCountIpSecHeader(std::span<uint8_t> frame, uint32_t number);

using MACHINE_IPSEC_KEY = std::array<uint32_t, 5>;  // with the salt

bool MachineIsIpSecCheckWrong(std::span<const uint8_t> frame, const MACHINE_IPSEC_HEADER& header,
                              const MACHINE_IPSEC_KEY& key);

// ---- The transmit side

enum class MACHINE_IPSEC_DEFECT {
    NONE,
    UNCHECKED,  // no check value
    GARBLED,    // the payload changes first, so the check value is right
    LOST,
};

// Befalls the n-th frame from now on; 0: none.
struct MACHINE_IPSEC_FAULT {
    MACHINE_IPSEC_DEFECT Defect = MACHINE_IPSEC_DEFECT::NONE;
    uint32_t Frame = 0;
};

// Fills in the check value. False: the frame is lost.
bool MachineProtectWithIpSec(std::span<uint8_t> frame, const MACHINE_IPSEC_HEADER& header,
                             const MACHINE_IPSEC_KEY& key, MACHINE_IPSEC_FAULT& fault);
