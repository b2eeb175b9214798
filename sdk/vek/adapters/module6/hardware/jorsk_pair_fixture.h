// A physical function with two virtual ones, of which the second is opened; the test plays the
// program that manages them.
#pragma once
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_iov.h"
#include "module6/hardware/jorsk_messages.h"
#include "module6/jorsk_fixture.h"

using WORDS = std::vector<uint32_t>;

inline void RequireSuccess(jorsk_status status, const std::string& what) {
    RequireSuccess(static_cast<VEK_STATUS>(status), what);
}

// A few passes, with time for the switch manager between them.
inline void ServeManager(jorsk_hw* hw, int passes = 4) {
    for (int pass = 0; pass < passes; ++pass) {
        MachineDelay(100);
        (void)hw->mailbox.ops.process(hw, &hw->mailbox);
    }
}

// Afterwards the function has the glorts 0x7000 to 0x70FF.
inline void ConnectManager(const JORSK_BENCH& bench) {
    jorsk_hw* hw = bench.Hw();
    RequireSuccess(hw->mailbox.ops.connect(hw, &hw->mailbox), "connecting the switch manager");
    ServeManager(hw);
    RequireSuccess(jorsk_request_lport_map_pf(hw), "asking for the map");
    ServeManager(hw);
    JorskModelManager(bench.Device).Received.clear();
}

struct JORSK_PAIR : JORSK_OPEN_BENCH {
    // The queues are assigned; no mailbox is connected.
    explicit JORSK_PAIR(uint16_t vfs = 2, uint16_t pools = 2, const std::string& settings = "")
        : JORSK_OPEN_BENCH("ari=1 vfs=" + std::to_string(vfs) + " " + settings,
                           "adapter 0:3:0.2 jorsk device=0xA003\n"),
          Pf(Hw()),
          Vf(_VekJorskHw(OpenAnother("0:3:0.2", VEK_INIT_PCI_COMMAND))) {
        RequireSuccess(jorsk_call_init_hw(Pf), "init_hw");
        RequireSuccess(Pf->iov.ops.assign_vf_resources(Pf, vfs, pools), "assigning the pools");
        Info.index = 1;
        Info.vsi = 2;
        RequireSuccess(jorsk_pfvf_mbx_init(Pf, &Info.mailbox, JORSK_MESSAGES_FROM_VF, 1),
                       "mailbox");
    }

    jorsk_status PfPass() { return Info.mailbox.ops.process(Pf, &Info.mailbox); }
    jorsk_status VfPass() { return Vf->mailbox.ops.process(Vf, &Vf->mailbox); }

    void Exchange(int passes = 4) {
        for (int pass = 0; pass < passes; ++pass) {
            (void)PfPass();
            (void)VfPass();
        }
        ServeManager(Pf);
    }

    void Connect() {
        RequireSuccess(Info.mailbox.ops.connect(Pf, &Info.mailbox), "connecting the physical side");
        RequireSuccess(Vf->mailbox.ops.connect(Vf, &Vf->mailbox), "connecting the virtual side");
        Exchange();
    }

    // With glort 0x7005, these xcast modes allowed, and the logical port up.
    void BringUp(uint8_t modes) {
        ConnectManager(*this);
        Connect();
        RequireSuccess(Pf->iov.ops.set_vf_lport(Pf, &Info, 5, modes), "giving the logical port");
        RequireSuccess(Vf->mac.ops.update_lport_state(Vf, 0, 1, true), "asking for it");
        Exchange();
    }

    // What the switch manager has got since the last call.
    std::vector<WORDS> ManagerGot() {
        return std::exchange(JorskModelManager(Device).Received, {});
    }

    jorsk_hw* Pf;
    jorsk_hw* Vf;
    jorsk_vf_info Info = {};
};
