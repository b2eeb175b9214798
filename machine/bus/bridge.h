// Family "bridge": a PCI Express port with a slot. Its settings:
//   secondary=, subordinate=   the bus behind it (else the next one) and the last bus below it
//   slot=                      the physical slot number
//   hotplug=1, power=1, indicator=1   what the slot can do; stuck=1: its power stays as it is
//   card=0                     the slot is empty
//   express=0                  a conventional bridge, without capabilities
// Without slot power all functions below vanish. Those behind a further bridge come back only when
// that bridge has been given its bus number again.
#pragma once
#include "machine/model.h"

extern const MACHINE_MODEL kBridgeModel;

// What the firmware does at the computer's start; nothing for a function that is no bridge.
void MachineNumberBuses(MACHINE_DEVICE* device);
