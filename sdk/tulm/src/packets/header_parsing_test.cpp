#include "packets/header_parsing.h"

#include <gtest/gtest.h>

#include <random>

#include "engine/engine_fixture.h"
#include "packets/layout.h"

namespace {

TEST_FRAME Built(ENGINE_BENCH& bench, uint32_t type) {
    TEST_FRAME frame(TULM_MAX_PACKET_SIZE);
    frame.resize(
        TulmBuildPacketWithFormat(bench.Adapter, nullptr, type, 0, 200, nullptr, 0, frame.data()));
    return frame;
}

TEST(HeaderParsing, FindsThePayloadOfBuiltAndAlteredFrames) {
    const struct {
        uint32_t type;
        std::vector<std::pair<uint32_t, uint8_t>> changes;
        uint64_t chain;
        uint32_t payload;
    } cases[] = {
        {2, {}, 0x02, 48},
        {4, {}, 0x04, 22},
        {5, {}, 0x032024, 74},
        {6, {}, 0x031F24, 54},
        {9, {}, 0x041F25, 50},
        {12, {}, 0x031F26, 202},
        {31, {}, 0x031F, 34},
        {39, {}, 0x031F2527, 94},
        {40, {}, 0x031F2528, 74},
        {11, {}, 0x0A, 64},
        {6, {{23, PROTOCOL_ESP}}, 0x031F, 50},
        {6, {{23, PROTOCOL_AH}}, 0x031F, 70},
        {5, {{20, 0}, {54, PROTOCOL_UDP}, {55, 6}}, 0x032025, 70},                 // hop by hop
        {6, {{23, PROTOCOL_IPV4}, {34, 0x45}, {43, PROTOCOL_UDP}}, 0x031F25, 54},  // IP in IP
        {6, {{14, 0x40}, {23, PROTOCOL_IPV4}}, 0x031F, 14},  // no header length
        {12, {{48, 0}, {49, 0}}, 0x031F26, 46},              // no chunk length
    };
    ENGINE_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TEST_FRAME frame = Built(bench, c.type);
        for (const auto& [at, value] : c.changes) frame.at(at) = value;
        uint64_t chain = 0;
        EXPECT_EQ(_TulmClassifyReceivedPacket(frame.data(), frame.size(), &chain),
                  std::min<size_t>(c.payload, frame.size()));
        EXPECT_EQ(chain, c.chain);
    }
}

TEST(HeaderParsing, StaysInsideDamagedAndCutFrames) {
    constexpr uint8_t kTelling[] = {0,   4,    6,    17,   41,   43,   50, 51,
                                    132, 0x40, 0x45, 0x4F, 0x60, 0xFF, 1,  2};
    ENGINE_BENCH bench;
    std::mt19937 random(1);
    for (const uint32_t type : {2, 5, 6, 7, 11, 12, 16, 24, 26, 27, 39, 40}) {
        const TEST_FRAME whole = Built(bench, type);
        for (int round = 0; round < 2000; ++round) {
            TEST_FRAME frame(whole.begin(), whole.begin() + random() % whole.size());
            for (size_t i = 0; i < frame.size() / 8; ++i)
                frame[random() % frame.size()] = kTelling[random() % sizeof kTelling];
            uint64_t chain = 0;
            uint32_t kind;
            ASSERT_LE(_TulmClassifyReceivedPacket(frame.data(), frame.size(), &chain),
                      frame.size());
            ASSERT_LE(_TulmParseIpv6Headers(frame.data(), &kind, &chain, frame.size()),
                      frame.size());
            ASSERT_EQ(_TulmGetPacketCommand(frame.data(), frame.size()), 0u);
        }
    }
}

}  // namespace
