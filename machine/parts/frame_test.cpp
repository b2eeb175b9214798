/*
 * Tests frame parsing, checksums, hashing and segmentation, mostly on one 59-byte TCP frame. Its
 * identification and sequence number sit just below their limits so that cutting it up must wrap
 * both.
 */
#include "machine/parts/frame.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "machine/parts/rss_hash.h"
#include "machine/parts/segmentation.h"

namespace {

using BYTES = std::vector<uint8_t>;

// 66.9.149.187:2794 to 161.142.100.80:1766, with 5 bytes of payload and the flags FIN, PSH and ACK.
const BYTES kTcpFrame = {
    2,    0,    0,    0,    0,    1,    2,    0,    0,  0, 0, 2, 0x08, 0x00,  // Ethernet
    0x45, 0,    0,    45,   0xFF, 0xFF, 0,    0,    64, 6, 0, 0,              // IP
    66,   9,    149,  187,  161,  142,  100,  80,                             // its addresses
    0x0A, 0xEA, 0x06, 0xE6, 0xFF, 0xFF, 0xFF, 0xFE,               // ports, sequence number
    0,    0,    0,    0,    0x50, 0x19, 0,    0,    0,  0, 0, 0,  // the rest of TCP
    1,    2,    3,    4,    5,
};

// Cuts a tagged frame at each possible length. The tag shows from 12 + 4 + 2 = 18 bytes on, but IP
// and TCP only at full length, because the IP packet ends with the last byte. The stored IP
// checksum is 0 and wrong, which shows that IP was found.
TEST(FramePart, NamesNoHeaderThatTheFrameDoesNotHold) {
    const BYTES whole = MachineWithTag(kTcpFrame, 0x2005);
    for (size_t size = 0; size <= whole.size(); size++) {
        const BYTES frame(whole.begin(), whole.begin() + size);
        const MACHINE_HEADERS headers = MachineParseFrame(frame);
        EXPECT_EQ(headers.Tag, size >= 18 ? 0x2005 : 0) << size;
        EXPECT_EQ(headers.Transport == MACHINE_TRANSPORT::TCP, size == whole.size()) << size;
        EXPECT_EQ(MachineIsIpChecksumWrong(frame, headers), size == whole.size()) << size;
    }
}

TEST(FramePart, GivesThePublishedSumsAndHashes) {
    // The words add up to 0x2DDF0, which folds to 0xDDF2; its complement is 0x220D.
    EXPECT_EQ(MachineInternetChecksum(BYTES{0x00, 0x01, 0xF2, 0x03, 0xF4, 0xF5, 0xF6, 0xF7}),
              0x220D);

    BYTES digits(9);
    std::iota(digits.begin(), digits.end(), '1');
    const BYTES sent = MachineWithCheckSequence(digits);
    EXPECT_EQ(BYTES(sent.begin() + 9, sent.end()), (BYTES{0x26, 0x39, 0xF4, 0xCB}));
    EXPECT_FALSE(MachineTakeCheckSequence(sent).Damaged);
    EXPECT_TRUE(MachineTakeCheckSequence(MachineWithCheckSequence(digits, true)).Damaged);

    const BYTES key = {0x6D, 0x5A, 0x56, 0xDA, 0x25, 0x5B, 0x0E, 0xC2,
                       0x41, 0x67, 0x25, 0x3D, 0x43, 0xA3, 0x8F, 0xB0};
    const MACHINE_HEADERS headers = MachineParseFrame(kTcpFrame);
    // False hashes the addresses alone; true adds the ports.
    EXPECT_EQ(MachineRssHash(key, kTcpFrame, headers, false), 0x323E'8FC2u);
    EXPECT_EQ(MachineRssHash(key, kTcpFrame, headers, true), 0x51CC'C178u);
}

TEST(FramePart, SegmentsCountOnAndLoseTheFlagsOfTheirPlace) {
    // The payload starts at 14 + 20 + 20 = 54 and is cut into pieces of two bytes. FIN and PSH
    // (0x09) are missing from the first segment and FIN (0x01) from the middle one.
    MACHINE_SEGMENTATION how = {MachineParseFrame(kTcpFrame), 54, 2, 0x09, 0x01};
    std::vector<std::vector<uint32_t>> found;  // length, identification, sequence, flags, last byte
    for (const BYTES& s : MachineSegment(kTcpFrame, how)) {
        found.push_back({MachineGetBig(&s[16], 2), MachineGetBig(&s[18], 2),
                         MachineGetBig(&s[38], 4), s[47], s.back()});
    }
    // Five bytes give pieces of 2, 2 and 1 behind 40 bytes of headers. The identification runs
    // from 0xFFFF to 0 and 1, the sequence number from 0xFFFFFFFE to 0 and 2.
    EXPECT_EQ(found,
              (decltype(found){
                  {42, 0xFFFF, 0xFFFF'FFFE, 0x10, 2}, {42, 0, 0, 0x18, 4}, {41, 1, 2, 0x19, 5}}));
    // Offset 60 lies beyond the frame's 59 bytes, so no segments come out.
    how.PayloadAt = 60;
    EXPECT_TRUE(MachineSegment(kTcpFrame, how).empty());
}

}  // namespace
