// Ethernet frames as a controller reads them: addresses, VLAN tag, IP and transport headers, their
// checksums, and the check sequence. A frame begins with its destination address and has no check
// sequence unless a function says so. Only one tag is looked through, and no tunnel; an IPv4
// fragment and an IPv6 packet with extension headers have no transport header.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

constexpr uint32_t MACHINE_ADDRESS_BYTES = 6;
constexpr uint32_t MACHINE_ETHER_TYPE_OFFSET = 12;
constexpr uint32_t MACHINE_ETHERNET_HEADER_BYTES = 14;
constexpr uint32_t MACHINE_VLAN_TAG_BYTES = 4;
constexpr uint32_t MACHINE_CHECK_SEQUENCE_BYTES = 4;

// 1 to 4 bytes in network byte order.
uint32_t MachineGetBig(const uint8_t* at, uint32_t size);
void MachinePutBig(uint8_t* at, uint32_t size, uint32_t value);

// ---- Headers

enum class MACHINE_CAST { UNICAST, MULTICAST, BROADCAST };
MACHINE_CAST MachineCastOf(std::span<const uint8_t> frame);  // which holds at least an address

enum class MACHINE_NETWORK { OTHER, IPV4, IPV6 };
enum class MACHINE_TRANSPORT { OTHER, TCP, UDP, SCTP };

MACHINE_TRANSPORT MachineTransportOf(uint8_t protocol);  // by its number in an IP header

// Offsets count from the frame's start.
struct MACHINE_HEADERS {
    bool Tagged = false;
    uint16_t Tag = 0;
    uint16_t EtherType = 0;  // behind the tag
    MACHINE_NETWORK Network = MACHINE_NETWORK::OTHER;
    MACHINE_TRANSPORT Transport = MACHINE_TRANSPORT::OTHER;
    uint32_t NetworkAt = 0;  // behind the EtherType, whatever that is
    uint32_t TransportAt = 0;
    uint32_t End = 0;  // of the IP packet; padding may follow
};

// Takes any bytes. A header is named only if the frame holds all of it.
MACHINE_HEADERS MachineParseFrame(std::span<const uint8_t> frame);
// The same from NetworkAt on, for a frame whose EtherType stands behind headers of another kind.
MACHINE_HEADERS MachineParseNetwork(std::span<const uint8_t> frame, MACHINE_HEADERS link);

// Whether the offsets leave room for the headers that are named. A model that fills them in from a
// descriptor asks this, and keeps End inside the frame, before it passes them to anything else.
bool MachineHeadersFit(const MACHINE_HEADERS& headers);

// Source and destination address, one behind the other; empty without IP.
std::span<const uint8_t> MachineIpAddresses(std::span<const uint8_t> frame,
                                            const MACHINE_HEADERS& headers);

// ---- Tags

// With one more tag behind the two addresses, which the frame must have.
std::vector<uint8_t> MachineWithTag(std::span<const uint8_t> frame, uint16_t tag);
// For a frame that is Tagged. A check sequence at its end stays as it is.
void MachineRemoveTag(std::vector<uint8_t>& frame);

// ---- Checksums

// What the field held does not count: the pseudo header is taken from the frame. For a frame
// without the header in question they do nothing, and find nothing wrong. A UDP checksum of 0 is
// never made and never wrong.
void MachinePutIpChecksum(std::span<uint8_t> frame, const MACHINE_HEADERS& headers);
void MachinePutTransportChecksum(std::span<uint8_t> frame, const MACHINE_HEADERS& headers);
bool MachineIsIpChecksumWrong(std::span<const uint8_t> frame, const MACHINE_HEADERS& headers);
bool MachineIsTransportChecksumWrong(std::span<const uint8_t> frame,
                                     const MACHINE_HEADERS& headers);

// For a controller that is only told where to start: the complement of the sum of up to 64 KB, to
// be stored in network byte order.
uint16_t MachineInternetChecksum(std::span<const uint8_t> bytes);

// ---- The check sequence, with which a frame ends on the wire

// `damaged`: with a wrong one.
std::vector<uint8_t> MachineWithCheckSequence(std::span<const uint8_t> frame, bool damaged = false);

struct MACHINE_CHECKED_FRAME {
    std::span<const uint8_t> Bytes;  // without the check sequence
    bool Damaged;
};
// Bytes too few for a check sequence come back whole, as damaged.
MACHINE_CHECKED_FRAME MachineTakeCheckSequence(std::span<const uint8_t> bytes);
