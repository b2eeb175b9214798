// What the topics of the switch's model share.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/kit/controller.h"
#include "machine/models/jorsk/jorsk_model.h"
#include "machine/parts/descriptor_ring.h"

namespace jorsk_model {

using namespace kit;

// The hardware numbers its registers by words, the kit by bytes.
constexpr uint32_t Word(uint32_t number) { return 4 * number; }

// The switch's own registers lie behind the function's; a topic lists them as Shared.
constexpr uint32_t SWITCH_REGISTERS = 0x1000;
constexpr uint32_t SwitchWord(uint32_t number) { return JorskModelSwitchRegister(number); }

constexpr uint32_t EXTENDED_CONTROL = Word(1);
constexpr uint32_t EXTENDED_CONTROL_LOOPBACK = Bit(2);

constexpr uint32_t DMA_CONTROL = Word(0x20C3);
constexpr uint32_t DMA_CONTROL_RESET = Bit(29);
constexpr uint32_t DMA_CONTROL_RECEIVE_BUSY = Bit(7);
constexpr uint32_t DMA_CONTROL_RECEIVE = Bit(4);
constexpr uint32_t DMA_CONTROL_TRANSMIT_BUSY = Bit(3);
constexpr uint32_t DMA_CONTROL_TRANSMIT = Bit(0);

constexpr uint32_t QUEUES = 256;
constexpr uint32_t QUEUE_STRIDE = Word(64);
constexpr uint32_t RECEIVE_QUEUES = Word(0x4000);
constexpr uint32_t TRANSMIT_QUEUES = Word(0x8000);

// Within a queue of either direction.
constexpr uint32_t QUEUE_BASE_LOW = Word(0);
constexpr uint32_t QUEUE_BASE_HIGH = Word(1);
constexpr uint32_t QUEUE_BYTES = Word(2);
constexpr uint32_t QUEUE_HEAD = Word(4);
constexpr uint32_t QUEUE_TAIL = Word(5);
constexpr uint32_t QUEUE_CONTROL = Word(6);

// A register of every queue of a direction, which keeps only `bits` of what is written.
constexpr REGISTER KeptOfEachQueue(uint32_t offset, uint32_t bits) {
    return {.Offset = offset, .Count = QUEUES, .Stride = QUEUE_STRIDE, .ReadOnly = ~bits};
}
constexpr uint32_t QUEUE_BASE_LOW_BITS = 0xFFFF'FF80;
constexpr uint32_t QUEUE_BYTES_BITS = 0x000F'FF80;
constexpr uint32_t QUEUE_PORT_BITS = 0x0000'FFFF;

constexpr uint32_t VIRTUAL_FUNCTIONS = 64;

// From the settings.
struct ENDPOINT {
    bool MayUseSwitch = false;
    bool IsTestPlatform = false;
    uint32_t VirtualFunctions = 0;

    // Of a virtual function.
    FUNCTION* Parent = nullptr;  // null: there is none, and so no queue or mailbox
    uint32_t Index = 0;
};

inline ENDPOINT& EndpointOf(FUNCTION& function) { return function.State.Of<ENDPOINT>(); }

// ---- configuration.cpp

void DefineConfiguration(FUNCTION& function, bool is_physical);
bool ReadConfiguration(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t* value);
void ConfigurationWritten(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value);
bool IsMsixEnabled(const FUNCTION& function);

// ---- mailboxes.cpp

constexpr uint32_t MAILBOX_INTERRUPT_OFF = Bit(6);
constexpr uint32_t MAILBOX_INTERRUPT_ON = Bit(5);  // reads as the state
constexpr uint32_t MAILBOX_PEER_ACKNOWLEDGED = Bit(4);
constexpr uint32_t MAILBOX_PEER_REQUESTED = Bit(3);
constexpr uint32_t MAILBOX_ACKNOWLEDGE = Bit(2);
constexpr uint32_t MAILBOX_REQUEST = Bit(1);

// What a write to a mailbox's control register does on the writer's side, and on the other.
void ControlMailbox(FUNCTION& function, uint32_t control, uint32_t value);
void SignalMailbox(FUNCTION& peer, uint32_t control, uint32_t value);

// ---- transmit.cpp; `queue` is the offset of a queue's first register

MACHINE_RING RingOf(FUNCTION& function, uint32_t queue, uint32_t descriptor_bytes);
// Adds a frame to a queue's free-running counters; that of the bytes has 48 bits in two registers.
void CountFrame(FUNCTION& function, uint32_t packets, uint32_t bytes, size_t length);
// Sends what has waited for the transmit unit.
void ResumeTransmit(FUNCTION& function);

// ---- receive.cpp

// A frame from the switch for the logical port `glort`. The VLAN tag (0: none) travels beside it;
// one in the frame itself is data.
void Receive(FUNCTION& function, uint32_t glort, uint16_t tag, std::span<const uint8_t> frame);

// ---- factory_nvm.cpp

void FillFactoryNvm(MACHINE_DEVICE* device, uint8_t* bytes, size_t size);

}  // namespace jorsk_model
