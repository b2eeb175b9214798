// The requests that the library's own tests cannot reach, or only from one side.
#include "machine/system/kernel_driver.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

namespace {

constexpr uint32_t kOsCall = 0x5456'2007;
constexpr uint32_t kPci = 0x5456'200B;
constexpr uint32_t kInterrupt = 0x5456'200F;
constexpr uint32_t kAdapter = 0x5456'2013;
constexpr uint32_t kSlot = 0x0100'2203;  // 1:3:2.1

using DWORDS = std::map<uint32_t, uint32_t>;  // by offset in the block

// Offsets count bytes from the start of the block, after four header words: At(8) reads element 4
// + 2 = 6. Reading past the end throws and fails the test.
struct ANSWER {
    uint32_t At(uint32_t offset) const { return Envelope.at(4 + offset / 4); }

    bool Served;
    std::vector<uint32_t> Envelope;
};

// Rounds the block up to whole words while still sending the exact size, so 39 bytes are held in
// 10 words. Words not named in `fields` are zero.
ANSWER Send(uint32_t code, uint32_t number, uint32_t size, const DWORDS& fields = {}) {
    std::vector<uint32_t> envelope = {number, 0, size, 0xDEAD'BEEF};
    envelope.resize(4 + (size + 3) / 4);
    for (const auto& [offset, value] : fields) envelope.at(4 + offset / 4) = value;
    const bool served = MachineDriverRequest(code, envelope.data(), size);
    return {served, envelope};
}

struct KernelDriver : testing::Test {
    KernelDriver() { MachineStart("adapter 0:5:0.0 plain\nadapter 1:3:2.1 plain device=7"); }
};

// The 77 in the first word must survive each case, which shows that not even a status was written.
TEST_F(KernelDriver, ARequestThatIsNotServedLeavesItsBlockAlone) {
    const struct {
        const char* what;
        uint32_t code, number, size, failing;
    } cases[] = {
        {"unknown code", kOsCall + 1, 27, 8, 0},
        {"unknown number", kAdapter, 5, 8, 0},
        {"number of another group", kOsCall, 0x306, 8, 0},
        {"short block", kOsCall, 57, 39, 0},
        {"the one to fail", kAdapter, 6, 4, 1},
    };
    for (const auto& c : cases) {
        MachineFail(MACHINE_REQUEST, c.failing);
        const ANSWER answer = Send(c.code, c.number, c.size, {{0, 77}});
        EXPECT_FALSE(answer.Served) << c.what;
        EXPECT_EQ(answer.At(0), 77u) << c.what;
    }
}

TEST_F(KernelDriver, ListsFunctionsWithinTheBlock) {
    EXPECT_EQ(Send(kPci, 1, 2).At(0), 2u);
    // An entry takes 264 bytes after an 8-byte head, so this block has room for 8 + 4 * 264 = 1064
    // bytes. The first function, on bus 5, has slot number 5.
    const ANSWER list = Send(kPci, 2, 3 * 264 + 272, {{0, 1}, {4, 3}});
    EXPECT_EQ(list.At(0), 0u);
    EXPECT_EQ(list.At(8), 5u);
    EXPECT_EQ(list.At(8 + 264), kSlot);
    // 272 bytes hold the head and one entry, so asking for two must give an error status.
    EXPECT_NE(Send(kPci, 2, 272, {{4, 2}}).At(0), 0u);
}

TEST_F(KernelDriver, ServesConfigurationSpaceOnEverySegment) {
    EXPECT_EQ(Send(kPci, 3, 536, {{8, kSlot}}).At(276), 0x0007'7A7Au);
    Send(kPci, 5, 280, {{8, kSlot}, {272, 0x58 / 4}, {276, 0x1122'3344}});
    // Mask 0101 replaces bytes 0 and 2: DD and BB go into 0x11223344, while 33 and 11 stay.
    Send(kPci, 6, 288, {{8, kSlot}, {272, 0x58 / 4}, {276, 0b0101}, {280, 0xAABB'CCDD}});
    EXPECT_EQ(Send(kPci, 4, 280, {{8, kSlot}, {272, 0x58 / 4}}).At(276), 0x11BB'33DDu);
    // The register number counts words; times four this one is 2^32, which would wrap to register
    // 0 in 32 bits.
    EXPECT_NE(Send(kPci, 4, 280, {{8, kSlot}, {272, 0x4000'0000}}).At(0), 0u);
    MachineSystem().ConfigRequestStatus = 0xC86A'4009;
    EXPECT_EQ(Send(kPci, 4, 280, {{8, kSlot}}).At(0), 0xC86A'4009u);
}

TEST_F(KernelDriver, AContextSeesItsFunctionsInterruptsOnce) {
    const uint32_t context = Send(kAdapter, 3, 8).At(0);
    const auto occurred = [&] { return Send(kInterrupt, 2, 16, {{8, context}}).At(4); };
    Send(kAdapter, 1, 272, {{0, context}, {8, kSlot}});
    MachineRaiseInterrupt(MachineDevice("1:3:2.1"));
    // The interrupt raised before this request must not be counted, nor the other adapter's after
    // it.
    EXPECT_EQ(Send(kInterrupt, 1, 16, {{0, 1}, {8, context}}).At(0), 0u);
    MachineRaiseInterrupt(MachineDevice("0:5:0.0"));
    EXPECT_EQ(occurred(), 0u);
    MachineRaiseInterrupt(MachineDevice("1:3:2.1"));
    EXPECT_EQ(occurred(), 1u);
    EXPECT_EQ(occurred(), 0u);

    // Once request 4 has been sent for the context, an interrupt request naming it gets status 1.
    Send(kAdapter, 4, 8, {{0, context}});
    EXPECT_EQ(Send(kInterrupt, 3, 16, {{8, context}}).At(0), 1u);
}

}  // namespace
