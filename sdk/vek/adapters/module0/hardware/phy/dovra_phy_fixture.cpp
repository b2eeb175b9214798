/*
 * Builds a simulated adapter with one kind of PHY and fills in its operation table by hand, so
 * that tests can run the generic routines without the adapter's own setup. The constructor looks
 * the kind up in a table, starts the device with matching settings and then installs the routines,
 * with a semaphore that checks its own use. What reached the PHY is turned into short text for
 * comparison. The failure loop at the end builds a fresh bench for each step, so no step inherits
 * the state of another.
 */
#include "module0/hardware/phy/dovra_phy_fixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <utility>

#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_pages.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_status.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

// The bench constructed last. The semaphore callbacks receive just a dovra_hw and find their
// counters through this pointer, so a test must not use two benches side by side.
DOVRA_PHY_BENCH* current;

// An unknown name makes find return the end, and at() then throws instead of handing out a bad
// reference. The table is static, so the reference may be kept for the life of a bench.
const DOVRA_PHY_KIND& KindCalled(const std::string& name) {
    const auto& kinds = DovraPhyKinds();
    return kinds.at(std::ranges::find(kinds, name, &DOVRA_PHY_KIND::Name) - kinds.begin());
}

// An id of 0 stands for the kind's own. The text ends in a space because the constructor appends
// the test's settings directly.
std::string SettingsOf(const DOVRA_PHY_KIND& kind, uint32_t id) {
    return "media=copper device=" + std::to_string(kind.Device) +
           " phy=" + std::to_string(id != 0 ? id : kind.Id) + " ";
}

// A status set by the test is returned before Held and Acquired change, so a refused acquire must
// not be followed by a release. Taking the semaphore twice fails the test but still reports
// success.
dovra_status Acquire(dovra_hw*) {
    if (current->AcquireStatus != DOVRA_SUCCESS) return current->AcquireStatus;
    EXPECT_FALSE(std::exchange(current->Held, true));
    ++current->Acquired;
    return DOVRA_SUCCESS;
}

void Release(dovra_hw*) { EXPECT_TRUE(std::exchange(current->Held, false)); }

}  // namespace

// No single column tells the kinds apart: K368 and K367 share a device number, ovq and ovq2 an
// identifier, qnl and qnl2 a type. A null entry means that the kind has no such routine, as with
// the cable length of yal, and the bench installs that null as it is.
const std::vector<DOVRA_PHY_KIND>& DovraPhyKinds() {
    static const std::vector<DOVRA_PHY_KIND> kinds = {
        {"m88", 0x4100, 0x01410C25, 2, dovra_read_phy_reg_m88, dovra_write_phy_reg_m88,
         dovra_copper_link_setup_m88, dovra_phy_force_speed_duplex_m88, dovra_get_cable_length_m88,
         dovra_get_phy_info_m88},
        {"gen2", 0x4740, 0x01410DD0, 2, dovra_read_phy_reg_m88, dovra_write_phy_reg_m88,
         dovra_copper_link_setup_m88_gen2, dovra_phy_force_speed_duplex_m88,
         dovra_get_cable_length_m88_gen2, dovra_get_phy_info_m88},
        {"ovq", 0x4240, 0x00154100, 3, dovra_read_phy_reg_ovq, dovra_write_phy_reg_ovq,
         dovra_copper_link_setup_ovq, dovra_phy_force_speed_duplex_ovq,
         dovra_get_cable_length_ovq_2, dovra_get_phy_info_ovq},
        {"ovq2", 0x4340, 0x00154100, 4, dovra_read_phy_reg_ovq, dovra_write_phy_reg_ovq,
         dovra_copper_link_setup_ovq, dovra_phy_force_speed_duplex_ovq,
         dovra_get_cable_length_ovq_2, dovra_get_phy_info_ovq},
        {"K273", 0x4480, 0x01410F00, 5, dovra_read_phy_reg_m88, dovra_write_phy_reg_m88, nullptr,
         dovra_phy_force_speed_duplex_m88, dovra_get_cable_length_m88, dovra_get_phy_info_m88},
        {"ovq3", 0x4680, 0x00154110, 6, dovra_read_phy_reg_ovq, dovra_write_phy_reg_ovq,
         dovra_copper_link_setup_ovq, dovra_phy_force_speed_duplex_ovq,
         dovra_get_cable_length_ovq_2, dovra_get_phy_info_ovq},
        {"yal", 0x44C0, 0x00154200, 7, dovra_read_phy_reg_ovq, dovra_write_phy_reg_ovq, nullptr,
         dovra_phy_force_speed_duplex_yal, nullptr, dovra_get_phy_info_yal},
        {"qnl", 0x4500, 0x01410F10, 8, dovra_read_phy_reg_qnl, dovra_write_phy_reg_qnl,
         dovra_copper_link_setup_m88, dovra_phy_force_speed_duplex_m88, dovra_get_cable_length_m88,
         dovra_get_phy_info_m88},
        {"qnl2", 0x4400, 0x01410F11, 8, dovra_read_phy_reg_qnl2, dovra_write_phy_reg_qnl2,
         dovra_copper_link_setup_m88, dovra_phy_force_speed_duplex_m88, dovra_get_cable_length_m88,
         dovra_get_phy_info_m88},
        {"K368", 0x4580, 0x004DD201, 9, dovra_read_phy_reg_pym, dovra_write_phy_reg_pym,
         dovra_copper_link_setup_m88, dovra_phy_force_speed_duplex_m88, dovra_get_cable_length_m88,
         dovra_get_phy_info_m88},
        {"K367", 0x4580, 0x01515800, 10, dovra_read_phy_reg_pym, dovra_write_phy_reg_pym,
         dovra_copper_link_setup_K367, dovra_phy_force_speed_duplex_K367,
         dovra_get_cable_length_K367, dovra_get_phy_info_K367},
        {"K369", 0x45C0, 0x01515810, 11, dovra_read_phy_reg_pym, dovra_write_phy_reg_pym,
         dovra_copper_link_setup_K367, dovra_phy_force_speed_duplex_K367,
         dovra_get_cable_length_K367, dovra_get_phy_info_K367},
        {"K467", 0x4600, 0x01515820, 12, dovra_read_phy_reg_pym, dovra_write_phy_reg_pym,
         dovra_copper_link_setup_K367, dovra_phy_force_speed_duplex_K367,
         dovra_get_cable_length_K367, dovra_get_phy_info_K367},
        {"K330", 0x4700, 0x01515830, 13, dovra_read_phy_reg_m88, dovra_write_phy_reg_m88,
         dovra_copper_link_setup_K367, dovra_phy_force_speed_duplex_K367,
         dovra_get_cable_length_K367, dovra_get_phy_info_K367},
        {"K461", 0x47C0, 0x01410C00, 15, dovra_read_phy_reg_nz52t, dovra_write_phy_reg_nz52t,
         dovra_copper_link_setup_m88_gen2, dovra_phy_force_speed_duplex_m88,
         dovra_get_cable_length_m88_gen2, dovra_get_phy_info_m88},
    };
    return kinds;
}

DOVRA_PHY_BENCH::DOVRA_PHY_BENCH(const std::string& kind, uint32_t id, const std::string& settings)
    : DOVRA_BENCH(SettingsOf(KindCalled(kind), id) + settings), Kind(KindCalled(kind)) {
    current = this;
    if (id == 0) id = Kind.Id;
    dovra_phy_info& phy = Hw->phy;
    // Comes before the assignments below, so that the bench's choices are the ones that remain.
    dovra_init_phy_ops_generic(Hw);
    phy.ops.acquire = Acquire;
    phy.ops.release = Release;
    phy.ops.read_reg = Kind.Read;
    phy.ops.write_reg = Kind.Write;
    phy.ops.check_reset_block = dovra_check_reset_block_generic;
    phy.ops.get_cfg_done = dovra_get_cfg_done_generic;
    phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    phy.ops.phy_hw_reset = dovra_phy_hw_reset_generic;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_generic;
    phy.ops.force_speed_duplex = Kind.Force;
    phy.ops.get_cable_length = Kind.CableLength;
    phy.type = Kind.Type;
    phy.addr = 1;
    // For m88, 0x01410C25 becomes id 0x01410C20 with revision 5, while qnl2 keeps 0x01410F11 whole
    // and has revision 1 as well.
    phy.id = kind == "qnl2" ? id : id & ~0xFu;  // that sub-family keeps the revision in it
    phy.revision = id & 0xF;
    phy.media_type = dovra_media_copper;
    phy.autoneg_allowed = kind == "yal" ? 0x0F : 0x2F;
    Hw->revision_id = 3;
    Hw->mac.autoneg = true;
    // Drops what construction logged, so that a test sees its own accesses alone.
    MachineClearLog();
}

DOVRA_PHY_BENCH::~DOVRA_PHY_BENCH() { EXPECT_FALSE(Held); }

void DOVRA_PHY_BENCH::Set(const std::vector<DOVRA_PHY_VALUE>& values) {
    for (const auto& v : values) DovraModelSetPhyRegister(Device, v.Page, v.Register, v.Value);
}

std::string DovraPhyWrites(MACHINE_DEVICE* device) {
    std::ostringstream text;
    for (const MACHINE_PHY_WRITE& write : DovraModelTakePhyWrites(device)) {
        if (write.Device == DOVRA_MODEL_PAGE_SELECTS) continue;
        // The base is sticky in a stream, and the value before this one was printed in
        // hexadecimal.
        text << (text.tellp() > 0 ? " " : "") << std::dec;
        if (write.Device != 0) text << write.Device << '.';
        text << write.Register << '=' << std::hex << std::uppercase << write.Value;
    }
    return text.str();
}

// Takes the fields out of the raw command: 0x0424'0004 has 1 above bit 26, a write, then address
// 1, register 4 and value 4, which gives "1w4=4". A read carries no value, so none is printed.
std::string DOVRA_PHY_BENCH::Commands() {
    std::ostringstream text;
    for (const uint32_t command : LoggedWritesTo(0x20)) {
        const bool write = command >> 26 == 1;
        text << (text.tellp() > 0 ? " " : "") << std::dec << (command >> 21 & 31)
             << (write ? 'w' : 'r') << (command >> 16 & 31);
        if (write) text << '=' << std::hex << std::uppercase << (command & 0xFFFF);
    }
    // This empties the whole log, including writes to other registers, so look at those before
    // calling this.
    MachineClearLog();
    return text.str();
}

void DovraFailEachPhyCommand(const std::string& kind, uint32_t id,
                             const std::function<dovra_status(DOVRA_PHY_BENCH&)>& action,
                             const std::vector<uint32_t>& passed_over,
                             const std::function<void(DOVRA_PHY_BENCH&, uint32_t)>& check) {
    for (const bool arrives : {false, true}) {
        SCOPED_TRACE(kind + (arrives ? ", the command arrives" : ", the command is lost"));
        // Looks up the bench when it is called, not when it is created, since the loop below
        // replaces the bench for every step.
        const auto fail = [&](uint32_t n) {
            return DovraModelFailPhyCommand(current->Device, n, arrives);
        };
        FailEachStep({.PassedOver = passed_over, .Switch = fail}, [&](FAILING_STEP& step) {
            DOVRA_PHY_BENCH bench(kind, id);
            // Armed after construction, so that counting starts with the commands of the action.
            step.Arm();
            const dovra_status status = action(bench);
            step.ExpectReported(status == DOVRA_SUCCESS);
            EXPECT_TRUE(status == DOVRA_SUCCESS || status == DOVRA_FAIL_PHY) << status;
            // Disarm runs before the body of check, which can therefore use the PHY normally. It
            // also tells whether the failure struck; if not, check gets 0 and can verify the
            // result of an undisturbed run.
            if (check) check(bench, step.Disarm() ? step.Number : 0);
        });
    }
}
