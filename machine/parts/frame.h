// Ethernet frames as the controller reads them: their headers, checksums and hash input.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace brenq_model {

constexpr uint32_t ETHER_TYPE_OFFSET = 12;
constexpr uint32_t VLAN_TAG_BYTES = 4;
constexpr uint16_t ETHER_TYPE_VLAN = 0x8100;

constexpr uint32_t IPV4_LENGTH = 2;  // offsets in the headers
constexpr uint32_t IPV6_LENGTH = 4;
constexpr uint32_t IPV6_HEADER_BYTES = 40;

enum class NETWORK { OTHER, IPV4, IPV6 };
enum class TRANSPORT { OTHER, TCP, UDP, SCTP };

// A header is named only if the frame holds all of it. Offsets count from the frame's start.
struct HEADERS {
    bool Tagged = false;
    uint16_t Tag = 0;
    uint16_t EtherType = 0;  // behind the tag
    NETWORK Network = NETWORK::OTHER;
    TRANSPORT Transport = TRANSPORT::OTHER;
    uint32_t NetworkAt = 0;
    uint32_t TransportAt = 0;
    uint32_t End = 0;  // of the IP packet; padding may follow
};
HEADERS ParseFrame(std::span<const uint8_t> frame);

// Whether the offsets leave room for the headers that are named.
bool HeadersFit(const HEADERS& headers);

// Source and destination address, one behind the other; empty without IP.
std::span<const uint8_t> IpAddresses(std::span<const uint8_t> frame, const HEADERS& headers);

// With one more VLAN tag behind the addresses, which the frame must have.
std::vector<uint8_t> WithTag(std::span<const uint8_t> bytes, uint16_t tag);

// In network byte order.
uint32_t GetBig(const uint8_t* at, uint32_t size);
void PutBig(uint8_t* at, uint32_t size, uint32_t value);

// For a frame without the header in question they do nothing, and find nothing wrong.
void PutIpChecksum(std::span<uint8_t> frame, const HEADERS& headers);
void PutTransportChecksum(std::span<uint8_t> frame, const HEADERS& headers);
bool IsIpChecksumWrong(std::span<const uint8_t> frame, const HEADERS& headers);
bool IsTransportChecksumWrong(std::span<const uint8_t> frame, const HEADERS& headers);

uint32_t CheckSequence(std::span<const uint8_t> frame);  // sent with its low byte first

}  // namespace brenq_model
