// The content with which an adapter's flash leaves the factory; the setting nvm= picks a variant.
#pragma once
#include <cstddef>
#include <cstdint>

#include "machine/model.h"

namespace brenq_model {

bool IsKnownImageKind(const MACHINE_DEVICE* device);
// The first bank is the valid one. MAC addresses are made of the device's place on the bus. A
// module for which a small part has no room is absent.
void WriteFactoryImage(MACHINE_DEVICE* device, uint8_t* bytes, size_t size);

}  // namespace brenq_model
