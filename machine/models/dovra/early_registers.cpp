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

uint32_t PacketBufferKb(const FUNCTION& function) {
    if (TypeOf(function) <= K301B) return 64;
    if (IsType(function, K307, K307B) || IsType(function, K364, K333)) return 40;
    if (TypeOf(function) == K363 || IsType(function, ZWB1, ZWBR)) return 32;
    if (IsType(function, QXV9, QXV10)) return 24;
    return TypeOf(function) == QXV8 ? 20 : 48;
}

uint32_t ReadShares(FUNCTION& function, uint32_t offset) {
    const uint32_t receive = RECEIVE_SHARE.Of(Cell(function, offset));
    return receive | TRANSMIT_SHARE.With(std::max(PacketBufferKb(function), receive) - receive);
}

void ResetShares(FUNCTION& function, RESET kind) {
    Cell(function, PACKET_BUFFER) = PacketBufferKb(function) * 3 / 4;
}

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
