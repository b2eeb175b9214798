#include "generic/rss_cases.h"

namespace {

// The sample key of receive-side scaling.
constexpr uint8_t kKey[40] = {
    0x6D, 0x5A, 0x56, 0xDA, 0x25, 0x5B, 0x0E, 0xC2, 0x41, 0x67, 0x25, 0x3D, 0x43, 0xA3,
    0x8F, 0xB0, 0xD0, 0xCA, 0x2B, 0xCB, 0xAE, 0x7B, 0x30, 0xB4, 0x77, 0xCB, 0x2D, 0xA3,
    0x80, 0x30, 0xF2, 0x0C, 0x6A, 0x42, 0xB7, 0x3B, 0xBE, 0xAC, 0x01, 0xFA,
};

struct TOEPLITZ_HASH {
    // Takes the next 32 bits of the input, the first one highest.
    constexpr void Add(uint32_t word) {
        uint64_t key = 0;
        for (uint32_t i = 0; i < 8; ++i) key = key << 8 | kKey[Taken + i];
        for (; word != 0; word <<= 1, key <<= 1) {
            if (word >> 31 != 0) Value ^= key >> 32;
        }
        Taken += 4;
    }
    constexpr void AddAddress(const uint32_t (&words)[4], bool ipv6) {
        if (!ipv6) return Add(words[3]);
        for (const uint32_t word : words) Add(word << 16 | word >> 16);
    }

    uint32_t Value = 0;
    uint32_t Taken = 0;  // bytes
};

constexpr TULM_RSS_TEST_CASE Hashed(TULM_RSS_TEST_CASE row) {
    const bool ipv6 = row.RssType >= TULM_RSS_IPV6_TCP;
    TOEPLITZ_HASH hash;
    hash.AddAddress(row.SourceAddress, ipv6);
    hash.AddAddress(row.DestinationAddress, ipv6);
    if (row.RssType == TULM_RSS_IPV4_TCP || row.RssType == TULM_RSS_IPV6_TCP)
        hash.Add(uint32_t{row.SourcePort} << 16 | row.DestinationPort);
    row.ExpectedHash = hash.Value;
    return row;
}

constexpr uint32_t Ip(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    return a << 24 | b << 16 | c << 8 | d;
}

constexpr struct {
    uint32_t Source;
    uint16_t SourcePort;
    uint32_t Destination;
    uint16_t DestinationPort;
    uint32_t Hash;
} kSampleFlows[] = {
    {Ip(66, 9, 149, 187), 2749, Ip(161, 142, 100, 80), 1766, 0x19D9'08AF},
    {Ip(199, 92, 111, 2), 14230, Ip(65, 69, 140, 83), 4739, 0xC626'B0EA},
    {Ip(24, 19, 198, 95), 12898, Ip(12, 22, 207, 184), 38024, 0x5C2B'394A},
    {Ip(38, 27, 205, 30), 48228, Ip(209, 142, 163, 6), 2217, 0xAFC7'327F},
    {Ip(153, 39, 163, 191), 44251, Ip(202, 188, 127, 2), 1303, 0x10E8'28A2},
};

// Flows around a number n: from address and port n to address n + 10 and port 42 - n.
constexpr struct {
    uint32_t RssType;
    uint16_t First, Count;
    uint32_t SourceWords;  // the last ones of the source address hold n
} kCountedFlows[] = {
    {TULM_RSS_IPV4_TCP, 15, 18, 1},
    {TULM_RSS_IPV4, 10, 23, 1},
    {TULM_RSS_IPV6_TCP, 10, 23, 3},
    {TULM_RSS_IPV6, 10, 19, 4},
};

constexpr auto AllCases() {
    std::array<TULM_RSS_TEST_CASE, TulmRssTestCases.size()> cases{};
    uint32_t next = 0;
    for (const auto& flow : kSampleFlows) {
        cases[next++] = {{0, 0, 0, flow.Source},
                         {0, 0, 0, flow.Destination},
                         flow.SourcePort,
                         flow.DestinationPort,
                         flow.Hash,
                         TULM_RSS_IPV4_TCP};
    }
    for (const auto& block : kCountedFlows) {
        for (uint16_t n = block.First; n < block.First + block.Count; ++n) {
            TULM_RSS_TEST_CASE row{{}, {0, 0, 0, n + 10u}, n, static_cast<uint16_t>(42 - n),
                                   0,  block.RssType};
            for (uint32_t word = 4 - block.SourceWords; word < 4; ++word)
                row.SourceAddress[word] = n;
            cases[next++] = Hashed(row);
        }
    }
    return cases;
}

static_assert(Hashed(AllCases()[0]).ExpectedHash == kSampleFlows[0].Hash);
static_assert(AllCases().back().RssType == TULM_RSS_IPV6);

}  // namespace

constinit const std::array<TULM_RSS_TEST_CASE, 88> TulmRssTestCases = AllCases();
