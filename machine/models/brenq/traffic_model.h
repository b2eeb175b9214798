// What tests may see and change of the 40 GbE adapter's queues. Frames pass between two functions
// after MachineConnect (machine/parts/wire.h). Nothing here is logged or moves the clock.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "machine/machine.h"

// The frame arrives from the wire with a right check sequence behind it.
void BrenqModelInjectFrame(MACHINE_DEVICE* device, std::span<const uint8_t> frame);

// While they are held the transmit queues fetch nothing, as under flow control; afterwards they
// catch up with their tails.
void BrenqModelHoldTransmit(MACHINE_DEVICE* device, bool held);
// While they are stuck the function's queues stay on or off, whatever is asked of them.
void BrenqModelStickQueues(MACHINE_DEVICE* device, bool stuck);

// Of the frames that the function sends from now on, into a loopback or onto the wire, every n-th
// is lost, or has its last byte inverted; 0: none.
void BrenqModelLoseEveryFrame(MACHINE_DEVICE* device, uint32_t n);
void BrenqModelSpoilEveryFrame(MACHINE_DEVICE* device, uint32_t n);

// A queue's context as the controller finds it in host memory; empty: it finds none.
std::vector<uint8_t> BrenqModelQueueContext(MACHINE_DEVICE* device, uint32_t queue, bool transmit);

enum class BRENQ_MODEL_SEGMENT { INVALID, PAGED, DIRECT };
BRENQ_MODEL_SEGMENT BrenqModelSegment(MACHINE_DEVICE* device, uint32_t index);

// Puts the port's 10 Gb/s MAC into loopback behind the host's back, without a firmware command.
void BrenqModelLoopMac(MACHINE_DEVICE* device);
