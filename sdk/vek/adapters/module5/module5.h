// What the registration of the 40 GbE module needs from its family.
#pragma once
#include "device_names.h"
#include "vek/records.h"

extern const VEK_DEVICE_NAME_TABLE VEK_BRENQ_NAME_TABLE;
