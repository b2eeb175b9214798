// A record of the 1 GbE hardware code on a simulated function, without the module's opening.
//
//     DOVRA_BENCH bench("device=0x46C0", "adapter 0:3:0.1 dovra device=0x46C0\n");
//     ASSERT_EQ(dovra_setup_init_funcs(bench.Hw, true), DOVRA_SUCCESS);
//     dovra_hw* second_port = bench.AttachHw("0:3:0.1");
//
// A record has been through dovra_setup_init_funcs without the parameters: it has its type, the
// generic operations and its sub-family's four init_*_params. A test of a generic routine sets the
// fields and slots that it needs.
#pragma once
#include <deque>
#include <string>

#include "module0/hardware/dovra_hw.h"
#include "testing/bare_adapter_fixture.h"

struct DOVRA_BENCH : BARE_ADAPTER {
    // `settings` are those of the function 0:3:0.0, `others` further lines of machine.txt.
    explicit DOVRA_BENCH(const std::string& settings = "", const std::string& others = "");

    dovra_hw* AttachHw(const char* place);

    dovra_hw* Hw;

private:
    dovra_hw* NewHw(VEK_ADAPTER_HANDLE handle, const MACHINE_DEVICE* device);

    std::deque<dovra_hw> records_;
};

// Hw is that of the device with this ID; a virtual function gets a port with a link.
struct DOVRA_DEVICE_BENCH : DOVRA_BENCH {
    explicit DOVRA_DEVICE_BENCH(uint16_t device_id, const std::string& settings = "");
};

// After the set-up: bus, reset, station address and initialisation, then the link checks until one
// has seen the link. Gives the first failure; DOVRA_FAIL_PHY for no link within five seconds.
dovra_status DovraStartLink(dovra_hw* hw);
