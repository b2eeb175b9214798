// The fixed parameter records that entry points start from.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Packet types of the builder, with random data.
constexpr uint64_t TULM_FORMAT_IEEE_TEST_FRAME = TulmPacketFormat(1, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_TEST_PACKET = TulmPacketFormat(2, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_ETHERNET = TulmPacketFormat(3, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_TCP = TulmPacketFormat(6, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_VLAN = TulmPacketFormat(25, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_IPV4 = TulmPacketFormat(31, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_CTSL2_IPV4 = TulmPacketFormat(45, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_CTSL3_IPV4 = TulmPacketFormat(46, TULM_PATTERN_RANDOM);
constexpr uint64_t TULM_FORMAT_SIA_IPV4 = TulmPacketFormat(47, TULM_PATTERN_RANDOM);

constexpr uint64_t TULM_FORMAT_COUNTING_TEST_PACKET =
    TulmPacketFormat(2, TULM_PATTERN_INCREMENTING);

constexpr uint32_t TULM_TEST_PACKET_SIZE = 1008;
constexpr uint32_t TULM_MIN_FRAME_SIZE = 64;
constexpr uint32_t TULM_STANDARD_FRAME_SIZE = 1500;
constexpr uint32_t TULM_EXTENDED_DESCRIPTORS = 1;  // as transmit or receive descriptor type

// Random packets between the two sizes, each confirmed and compared whole.
constexpr TULM_TXRX_PARAMETERS FeatureParameters(uint32_t min_size, uint32_t max_size) {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketSize = TULM_TEST_PACKET_SIZE;
    parameters.MinRandomPacketSize = min_size;
    parameters.MaxRandomPacketSize = max_size;
    parameters.PacketVerifyPercentage = 100;
    parameters.ClearStatsCounts = true;
    parameters.VerifyReceiveData = true;
    parameters.GenerateRandomPacketData = true;
    parameters.GenerateRandomPayloadData = true;
    parameters.GenerateRandomPacketSize = true;
    parameters.ConfirmEveryTransmit = true;
    return parameters;
}

// The same as a long run of test packets that ends when the hardware reports errors.
constexpr TULM_TXRX_PARAMETERS LoopbackParameters(uint32_t min_size = 100,
                                                  uint32_t max_size = 1024) {
    TULM_TXRX_PARAMETERS parameters = FeatureParameters(min_size, max_size);
    parameters.PacketsToSend = 50'000;
    parameters.PacketFormat = TULM_FORMAT_TEST_PACKET;
    parameters.HwStatErrorThreshold = 1;
    parameters.ContinueOnMissingPacket = true;
    parameters.StopOnHwStatError = true;
    parameters.StopOnDescWbError = true;
    return parameters;
}
