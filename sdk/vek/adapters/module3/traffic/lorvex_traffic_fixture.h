// A 10 GbE adapter that is ready to send and receive.
#pragma once
#include <cstdint>
#include <string>

#include "machine/parts/frame.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module3/traffic/lorvex_queue_ring.h"

// A start leaves them off.
void LorvexEnableUnits(VEK_ADAPTER_HANDLE handle);

struct LORVEX_TRAFFIC {
    uint16_t Device = kLorvexV129;
    uint32_t Revision = 1;
    uint32_t DescriptorType = LORVEX_DESCRIPTORS_LEGACY;  // of both directions
    uint32_t Method = 0;    // of counting resources; for receive where that has it
    std::string More = "";  // further lines of machine.txt
};

// Chooses type and method, starts the adapter and switches its units on.
void LorvexStartTraffic(VEK_ADAPTER_HANDLE handle, const LORVEX_TRAFFIC& how = {});

// Function 0, started that way, in the MAC loopback.
struct LORVEX_LOOPBACK_BENCH : LORVEX_OPEN_BENCH {
    explicit LORVEX_LOOPBACK_BENCH(const LORVEX_TRAFFIC& how = {});
};

// Both functions, started that way and joined by a wire.
struct LORVEX_WIRE_BENCH : LORVEX_OPEN_BENCH {
    explicit LORVEX_WIRE_BENCH(const LORVEX_TRAFFIC& how = {});
    VEK_ADAPTER_HANDLE Peer;
};

lorvex_queue_ring LorvexTxRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue = 0);
lorvex_queue_ring LorvexRxRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue = 0);

// From 66.9.149.187:2794 to 161.142.100.80:1766, with `payload` bytes and without checksums.
TEST_FRAME LorvexIpFrame(MACHINE_TRANSPORT transport, uint32_t payload);
