// TCP segmentation: one large packet into frames that each repeat its headers.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "machine/parts/frame.h"

struct MACHINE_SEGMENTATION {
    MACHINE_HEADERS Headers = {};  // of the packet; End does not count
    uint32_t PayloadAt = 0;        // behind the TCP header and its options
    uint32_t SegmentSize = 0;      // payload bytes in every segment but the last
    // The TCP flags that a segment loses. The last one keeps them all, also if it is the only one.
    uint8_t LostByFirst = 0x0A;  // synchronize and push
    uint8_t LostByMiddle = 0;
    bool HasIpSec = false;  // the AH or ESP header in front of TCP counts up, too
};

// Each segment has its own IP length and sequence number, and the IPv4 identification counts up.
// Checksums are left to the caller, whose Headers hold for a segment once End is its size. None
// for a packet that is not TCP over IP, has no payload or is not as described.
std::vector<std::vector<uint8_t>> MachineSegment(std::span<const uint8_t> packet,
                                                 const MACHINE_SEGMENTATION& how);
