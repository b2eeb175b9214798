// Registers that only a few of the early controllers have, or have in their own way.
#include <algorithm>

#include "machine/models/dovra/controller.h"

namespace dovra_model {
namespace {

constexpr uint32_t PACKET_BUFFER = 0x1000;  // KB
constexpr BITS TRANSMIT_SHARE = {31, 16};
constexpr BITS RECEIVE_SHARE = {9, 0};

constexpr uint32_t ODD_VLAN_ENTRIES = 0x5604;
constexpr uint32_t SECOND_SEMAPHORE = 0x5B58;

constexpr struct {
    uint32_t LastType;
    uint32_t Kb;
} kPacketBuffers[] = {
    // clang-format off
    {K301B, 64},
    {K307B, 40},
    {K362, 48},
    {K363, 32},
    {K333, 40},
    {K390, 48},
    {QXV8, 20},
    {QXV10, 24},
    {ZWBR, 32},
    {K365, 48},
    // clang-format on
};

uint32_t PacketBufferKb(const FUNCTION& function) {
    return RowOfType(kPacketBuffers, TypeOf(function)).Kb;
}

// The transmit share is not stored but worked out on each read as what receive leaves: with 64 KB
// and 48 for receive it is 16, in the upper half. The max makes it 0 when receive exceeds the
// buffer, where the subtraction would wrap.
uint32_t ReadShares(FUNCTION& function, uint32_t offset) {
    const uint32_t receive = RECEIVE_SHARE.Of(Cell(function, offset));
    return receive | TRANSMIT_SHARE.With(std::max(PacketBufferKb(function), receive) - receive);
}

void ResetShares(FUNCTION& function, RESET kind) {
    // Three quarters go to receive, whatever the kind of reset: 64 KB gives 48, 20 KB gives 15.
    Cell(function, PACKET_BUFFER) = PacketBufferKb(function) * 3 / 4;
}

// Its registers start at 0x5604 and are 8 apart, so offset - 4 is the even entry just below: a
// write to 0x560C changes 0x5608 too. A different value for the even entry has to be written after
// the odd one.
void WriteBothVlanEntries(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    Cell(function, offset - 4) = value;
}

constexpr REGISTER kPacketBuffer[] = {{.Offset = PACKET_BUFFER, .Read = ReadShares}};
constexpr REGISTER kVlanEntries[] = {
    {.Offset = ODD_VLAN_ENTRIES, .Count = 64, .Stride = 8, .Write = WriteBothVlanEntries},
};
constexpr REGISTER kSecondSemaphore[] = {{.Offset = SECOND_SEMAPHORE, .Shared = true}};

}  // namespace

extern const TOPIC kPacketBufferSharesTopic = {.Registers = kPacketBuffer, .Reset = ResetShares};
extern const TOPIC kVlanFlawTopic = {.Registers = kVlanEntries};
extern const TOPIC kSecondSemaphoreTopic = {.Registers = kSecondSemaphore};

}  // namespace dovra_model
