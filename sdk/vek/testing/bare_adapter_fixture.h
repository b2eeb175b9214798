// An adapter on which a family's hardware code runs without the family's opening.
//
//     BARE_ADAPTER bare("adapter 0:3:0.0 lorvex\nadapter 0:3:0.1 lorvex\n");
//     VEK_ADAPTER_HANDLE second_port = bare.Attach("0:3:0.1");
//
// A handle has the location and the IDs of its function, whose decoding and bus mastering are on.
// Registers is the first memory resource and IoBase the first I/O resource, where there is one.
// Slots 85 to 92 reach them; a register behind the resource's end fails the test. Configuration
// space, DMA memory and delays need no slot. MacType and PrivateData are the test's to set.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "testing/bench_fixture.h"
#include "testing/empty_adapter_fixture.h"

struct BARE_ADAPTER : EMPTY_ADAPTER {
    // `machine` as in machine.txt; Handle reaches its function 0:3:0.0.
    explicit BARE_ADAPTER(const std::string& machine);
    // Gives back what the calls below took, and fails the test if anything else is left.
    ~BARE_ADAPTER();

    // A further handle of the same kind: the chip's other port, a virtual function.
    VEK_ADAPTER_HANDLE Attach(const char* place);
    // The whole resource of a base address register, such as a flash window.
    void* Map(const MACHINE_DEVICE* device, uint32_t resource);

    MACHINE_DEVICE* Device;

private:
    void Connect(VEK_ADAPTER_HANDLE handle, const MACHINE_DEVICE* device);

    LEFTOVER_CHECK check_;
    std::vector<VEK_ADAPTER_HANDLE> others_;
};
