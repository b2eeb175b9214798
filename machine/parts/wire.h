// Wires between the network ports of two functions, which a test can make unreliable.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"

using MACHINE_FRAME = std::span<const uint8_t>;

// ---- For models

// Gives the function a port. `receive` runs on the sender's thread, before its call returns.
void MachineAddPort(MACHINE_DEVICE* device,
                    void (*receive)(MACHINE_DEVICE* device, MACHINE_FRAME frame));
// The function at the other end of the port's wire; null: nothing is plugged in.
MACHINE_DEVICE* MachinePeer(const MACHINE_DEVICE* device);
// Without a peer that has power the frame is lost. The caller holds no lock that a `receive` takes.
void MachineSendFrame(MACHINE_DEVICE* device, MACHINE_FRAME frame);
// For a frame, without check sequence, in a loopback inside the function: a test can lose or damage
// it as on the wire. False: it is lost.
bool MachinePassLoopback(MACHINE_DEVICE* device, std::span<uint8_t> frame);

// ---- For tests

// Takes out the wires that the two had. A function connected with itself has a loopback plug.
void MachineConnect(MACHINE_DEVICE* first, MACHINE_DEVICE* second);
void MachineDisconnect(MACHINE_DEVICE* device);
// These hit the n-th frame that `sender` sends from now on; 0: none.
void MachineDropFrame(MACHINE_DEVICE* sender, uint32_t n);
void MachineRepeatFrame(MACHINE_DEVICE* sender, uint32_t n);
// Inverts that byte. `unnoticed`: the check sequence at the frame's end is made right again.
void MachineCorruptFrame(MACHINE_DEVICE* sender, uint32_t n, uint32_t byte, bool unnoticed = false);
// The frame arrives as if from a wire.
void MachineInjectFrame(MACHINE_DEVICE* receiver, MACHINE_FRAME frame);
