// What tests may see of the flow filters of a 10 GbE port, and do to them.
#pragma once
#include <cstdint>
#include <map>

#include "machine/machine.h"

// The registers as they stood when the filter was added.
struct LORVEX_MODEL_FLOW_FILTER {
    uint32_t Command;
    uint32_t Fields[7];  // 0xEE0C to 0xEE24
};

// By the value of the hash register.
std::map<uint32_t, LORVEX_MODEL_FLOW_FILTER> LorvexModelFlowFilters(MACHINE_DEVICE* device);
// The n-th filter that is added from now on steers to queue 0; 0: none.
void LorvexModelMisdirectFlowFilter(MACHINE_DEVICE* device, uint32_t n);
