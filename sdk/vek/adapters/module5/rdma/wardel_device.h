// The records of an adapter's RDMA protocol engine. The opening allocates both, filled with zeros
// but for the two pointers that tie them to each other and to the adapter; the release frees them.
#pragma once
#include "vek/records.h"

struct wardel_hw {
    void* register_base;
    VEK_ADAPTER_HANDLE adapter;
};

struct wardel_sc_dev {
    wardel_hw* hw;
};
