// What the topics of the 10 GbE cluster adapter's model share.
#pragma once
#include "machine/kit/controller.h"
#include "machine/models/moxel/moxel_model.h"

namespace moxel_model {
using namespace kit;

constexpr uint32_t INDIRECT = MOXEL_MODEL_INDIRECT;
constexpr uint32_t PORT_COUNT = 4;
constexpr uint32_t PORT_STRIDE = 0x200;
constexpr uint32_t MDIO = INDIRECT + 0x2084;

extern const TOPIC kStorage;
extern const TOPIC kPhy;
extern const TOPIC kQueues;

uint8_t PhyTypeOf(const MACHINE_DEVICE* device);
// Some accesses OR the port into the address and others do not.
constexpr uint8_t PhyAddressOf(uint32_t port) { return static_cast<uint8_t>(8 | port); }
bool IsLoopedBack(FUNCTION& function);

}  // namespace moxel_model
