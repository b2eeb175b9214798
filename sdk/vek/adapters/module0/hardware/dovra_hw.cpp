/*
 * Turns a PCI device ID into a controller type, and the type into filled operation tables.
 * dovra_setup_init_funcs drives this: it looks up the type, installs the generic operations, lets
 * the sub-family put its own over them and, if asked, runs the parameter routines that the tables
 * now hold. Those routines are reached through slots in the record, so they can run only after the
 * tables are filled. The two lookup tables are constant, and all results go into the caller's
 * record.
 */
#include "module0/hardware/dovra_hw.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac_defaults.h"
#include "module0/hardware/common/dovra_mailbox.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

// A run of neighbouring types, both ends included, that share one set-up routine.
struct SUB_FAMILY {
    dovra_mac_type First;
    dovra_mac_type Last;
    void (*SetUp)(dovra_hw* hw);
};

// The ranges compare the numbers of dovra_mac_type. They cover 1 to 34 without gap or overlap, so
// the order of the rows does not matter. A type added to the enum in the middle of a range joins
// that sub-family silently; one added after dovra_vf_K475 needs a row or a longer range, or set-up
// fails with DOVRA_FAIL_CONFIG.
constexpr SUB_FAMILY kSubFamilies[] = {
    {dovra_K302, dovra_K302, dovra_init_function_pointers_K302},
    {dovra_K303, dovra_K304, dovra_init_function_pointers_K303},
    {dovra_K300, dovra_K306_b, dovra_init_function_pointers_K300},
    {dovra_K301, dovra_K307_b, dovra_init_function_pointers_K301},
    {dovra_K361, dovra_K333, dovra_init_function_pointers_K361},
    {dovra_k390, dovra_k390, dovra_init_function_pointers_k390},
    {dovra_qxv8lan, dovra_zwb_rqk, dovra_init_function_pointers_qxv8lan},
    {dovra_K365, dovra_K476, dovra_init_function_pointers_K365},
    {dovra_K461, dovra_K462, dovra_init_function_pointers_k461},
    {dovra_vf, dovra_vf_K475, dovra_init_function_pointers_vf},
};

// One row for each device ID. Several IDs may share a type, but an ID must not appear twice, since
// the search stops at its first row. The vendor ID is not compared. A new ID needs a row here
// before dovra_setup_init_funcs accepts it.
struct DEVICE {
    uint16_t Id;
    dovra_mac_type Type;
};

// clang-format off
constexpr DEVICE kDevices[] = {
    {VEK_DEVICE_K302_F1, dovra_K302},
    {VEK_DEVICE_K303_T1, dovra_K303},
    {VEK_DEVICE_K303_F1, dovra_K303},
    {VEK_DEVICE_K304_T1, dovra_K304},
    {VEK_DEVICE_K304_T2, dovra_K304},
    {VEK_DEVICE_K304_T3, dovra_K304},
    {VEK_DEVICE_K304_F1, dovra_K304},
    {VEK_DEVICE_K300_T1, dovra_K300},
    {VEK_DEVICE_K300_T2, dovra_K300},
    {VEK_DEVICE_K300_T3, dovra_K300},
    {VEK_DEVICE_K300_T4, dovra_K300},
    {VEK_DEVICE_K300_F1, dovra_K300},
    {VEK_DEVICE_K305_T1, dovra_K305},
    {VEK_DEVICE_K305_F1, dovra_K305},
    {VEK_DEVICE_K305B_T1, dovra_K305_b},
    {VEK_DEVICE_K305B_F1, dovra_K305_b},
    {VEK_DEVICE_K305B_S1, dovra_K305_b},
    {VEK_DEVICE_K306_T1, dovra_K306},
    {VEK_DEVICE_K306_T2, dovra_K306},
    {VEK_DEVICE_K306_F1, dovra_K306},
    {VEK_DEVICE_K306B_T1, dovra_K306_b},
    {VEK_DEVICE_K306B_T2, dovra_K306_b},
    {VEK_DEVICE_K306B_T3, dovra_K306_b},
    {VEK_DEVICE_K306B_T4, dovra_K306_b},
    {VEK_DEVICE_K306B_T5, dovra_K306_b},
    {VEK_DEVICE_K306B_F1, dovra_K306_b},
    {VEK_DEVICE_K306B_S1, dovra_K306_b},
    {VEK_DEVICE_K301_T1, dovra_K301},
    {VEK_DEVICE_K301_T2, dovra_K301},
    {VEK_DEVICE_K301_T3, dovra_K301},
    {VEK_DEVICE_K301B_T1, dovra_K301_b},
    {VEK_DEVICE_K301B_T2, dovra_K301_b},
    {VEK_DEVICE_K301B_T3, dovra_K301_b},
    {VEK_DEVICE_K301B_T4, dovra_K301_b},
    {VEK_DEVICE_K307_T1, dovra_K307},
    {VEK_DEVICE_K307_T2, dovra_K307},
    {VEK_DEVICE_K307B_T1, dovra_K307_b},
    {VEK_DEVICE_K361_T1, dovra_K361},
    {VEK_DEVICE_K361_T2, dovra_K361},
    {VEK_DEVICE_K361_T3, dovra_K361},
    {VEK_DEVICE_K361_T4, dovra_K361},
    {VEK_DEVICE_K361_T5, dovra_K361},
    {VEK_DEVICE_K361_F1, dovra_K361},
    {VEK_DEVICE_K361_F2, dovra_K361},
    {VEK_DEVICE_K361_F3, dovra_K361},
    {VEK_DEVICE_K361_F4, dovra_K361},
    {VEK_DEVICE_K361_S1, dovra_K361},
    {VEK_DEVICE_K361_S2, dovra_K361},
    {VEK_DEVICE_K361_S3, dovra_K361},
    {VEK_DEVICE_K362_T1, dovra_K362},
    {VEK_DEVICE_K362_T2, dovra_K362},
    {VEK_DEVICE_K362_F1, dovra_K362},
    {VEK_DEVICE_K362_S1, dovra_K362},
    {VEK_DEVICE_K363_T1, dovra_K363},
    {VEK_DEVICE_K363_T2, dovra_K363},
    {VEK_DEVICE_K363_T3, dovra_K363},
    {VEK_DEVICE_K364_T1, dovra_K364},
    {VEK_DEVICE_K364_T2, dovra_K364},
    {VEK_DEVICE_K364_B1, dovra_K364},
    {VEK_DEVICE_K333_T1, dovra_K333},
    {VEK_DEVICE_K390_T1, dovra_k390},
    {VEK_DEVICE_K390_T2, dovra_k390},
    {VEK_DEVICE_K390_T3, dovra_k390},
    {VEK_DEVICE_K390_S1, dovra_k390},
    {VEK_DEVICE_QXV8_T1, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T2, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T3, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T4, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T5, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T6, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T7, dovra_qxv8lan},
    {VEK_DEVICE_QXV8_T8, dovra_qxv8lan},
    {VEK_DEVICE_QXV9_T1, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T2, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T3, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T4, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T5, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T6, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T7, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T8, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T9, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T10, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_T11, dovra_qxv9lan},
    {VEK_DEVICE_QXV9_B1, dovra_qxv9lan},
    {VEK_DEVICE_QXV10_T1, dovra_qxv10lan},
    {VEK_DEVICE_QXV10_T2, dovra_qxv10lan},
    {VEK_DEVICE_QXV10_T3, dovra_qxv10lan},
    {VEK_DEVICE_QXV10_T4, dovra_qxv10lan},
    {VEK_DEVICE_QXV10_T5, dovra_qxv10lan},
    {VEK_DEVICE_QXV10_B1, dovra_qxv10lan},
    {VEK_DEVICE_ZWB1_T1, dovra_zwblan},
    {VEK_DEVICE_ZWB1_T2, dovra_zwblan},
    {VEK_DEVICE_ZWB1_T3, dovra_zwblan},
    {VEK_DEVICE_ZWB1_T4, dovra_zwblan},
    {VEK_DEVICE_ZWB1_T5, dovra_zwblan},
    {VEK_DEVICE_ZWB1_T6, dovra_zwblan},
    {VEK_DEVICE_ZWB2_T1, dovra_zwb2lan},
    {VEK_DEVICE_ZWB2_T2, dovra_zwb2lan},
    {VEK_DEVICE_ZWBD_T1, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T2, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T3, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T4, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T5, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T6, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T7, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBD_T8, dovra_zwb_dmk},
    {VEK_DEVICE_ZWBR_T1, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T2, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T3, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T4, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T5, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T6, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T7, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T8, dovra_zwb_rqk},
    {VEK_DEVICE_ZWBR_T9, dovra_zwb_rqk},
    {VEK_DEVICE_K365_T1, dovra_K365},
    {VEK_DEVICE_K365_T2, dovra_K365},
    {VEK_DEVICE_K365_T3, dovra_K365},
    {VEK_DEVICE_K365_T4, dovra_K365},
    {VEK_DEVICE_K365_F1, dovra_K365},
    {VEK_DEVICE_K365_S1, dovra_K365},
    {VEK_DEVICE_K365_B1, dovra_K365},
    {VEK_DEVICE_K366_T1, dovra_K366},
    {VEK_DEVICE_K366_T2, dovra_K366},
    {VEK_DEVICE_K366_T3, dovra_K366},
    {VEK_DEVICE_K366_T4, dovra_K366},
    {VEK_DEVICE_K366_F1, dovra_K366},
    {VEK_DEVICE_K366_F2, dovra_K366},
    {VEK_DEVICE_K366_S1, dovra_K366},
    {VEK_DEVICE_K366_S2, dovra_K366},
    {VEK_DEVICE_K366_B1, dovra_K366},
    {VEK_DEVICE_K330_T1, dovra_K330},
    {VEK_DEVICE_K330_T2, dovra_K330},
    {VEK_DEVICE_K330_T3, dovra_K330},
    {VEK_DEVICE_K330_T4, dovra_K330},
    {VEK_DEVICE_K330_F1, dovra_K330},
    {VEK_DEVICE_K330_F2, dovra_K330},
    {VEK_DEVICE_K330_S1, dovra_K330},
    {VEK_DEVICE_K330_S2, dovra_K330},
    {VEK_DEVICE_K330_G1, dovra_K330},
    {VEK_DEVICE_K330_K1, dovra_K330},
    {VEK_DEVICE_K330_K2, dovra_K330},
    {VEK_DEVICE_K330_B1, dovra_K330},
    {VEK_DEVICE_K330_B2, dovra_K330},
    {VEK_DEVICE_K475_T1, dovra_K475},
    {VEK_DEVICE_K475_T2, dovra_K475},
    {VEK_DEVICE_K475_T3, dovra_K475},
    {VEK_DEVICE_K475_T4, dovra_K475},
    {VEK_DEVICE_K475_F1, dovra_K475},
    {VEK_DEVICE_K475_S1, dovra_K475},
    {VEK_DEVICE_K475_G1, dovra_K475},
    {VEK_DEVICE_K475_B1, dovra_K475},
    {VEK_DEVICE_K476_K1, dovra_K476},
    {VEK_DEVICE_K476_K2, dovra_K476},
    {VEK_DEVICE_K476_G1, dovra_K476},
    {VEK_DEVICE_K476_T1, dovra_K476},
    {VEK_DEVICE_K461_T1, dovra_K461},
    {VEK_DEVICE_K461_T2, dovra_K461},
    {VEK_DEVICE_K461_T3, dovra_K461},
    {VEK_DEVICE_K461_T4, dovra_K461},
    {VEK_DEVICE_K461_T5, dovra_K461},
    {VEK_DEVICE_K461_F1, dovra_K461},
    {VEK_DEVICE_K461_S1, dovra_K461},
    {VEK_DEVICE_K461_G1, dovra_K461},
    {VEK_DEVICE_K461_N1, dovra_K461},
    {VEK_DEVICE_K461_B1, dovra_K461},
    {VEK_DEVICE_K462_T1, dovra_K462},
    {VEK_DEVICE_K462_T2, dovra_K462},
    {VEK_DEVICE_K462_T3, dovra_K462},
    {VEK_DEVICE_K366_V1, dovra_vf},
    {VEK_DEVICE_K366_V2, dovra_vf},
    {VEK_DEVICE_K475_V1, dovra_vf_K475},
    {VEK_DEVICE_K475_V2, dovra_vf_K475},
};
// clang-format on

bool SetUpSubFamily(dovra_hw* hw) {
    // For example, dovra_K306 is 7: it lies above 1 to 1 and 2 to 3, falls into 4 to 8, and so
    // gets the set-up of K300. dovra_unrecognised is 0, lies below all ranges and gives false.
    for (const SUB_FAMILY& family : kSubFamilies) {
        if (hw->mac.type < family.First || hw->mac.type > family.Last) continue;
        family.SetUp(hw);
        return true;
    }
    return false;
}

// The common path of the four parameter routines. The default argument is evaluated where
// InitParams is called, so `function` holds the name of the calling routine, such as
// dovra_init_mac_params, and not InitParams. A wrapper put between them would change the reported
// name.
dovra_status InitParams(dovra_hw* hw, dovra_status (*slot)(dovra_hw*), const char* when_empty,
                        const char* when_failed, const char* function = __builtin_FUNCTION()) {
    // An empty slot is a configuration error and not a step to skip, so even an adapter with
    // nothing to prepare needs a routine in each of the four slots.
    if (slot == nullptr) return dovra_fail(DOVRA_FAIL_CONFIG, when_empty, function);
    const dovra_status status = slot(hw);
    // The slot's own status goes into the report, so the caller can tell, say, an NVM failure from
    // a wrong configuration.
    return status == DOVRA_SUCCESS ? status : dovra_fail(status, when_failed, function);
}

}  // namespace

dovra_status dovra_set_mac_type(dovra_hw* hw) {
    VekTraceEntry();
    // A linear search over the whole table, which is enough for something done at set-up. The type
    // is written on a match only.
    for (const DEVICE& device : kDevices) {
        if (device.Id != hw->device_id) continue;
        hw->mac.type = device.Type;
        return DOVRA_SUCCESS;
    }
    return DOVRA_FAIL_MAC_INIT;
}

// The order of the steps matters: the sub-family is chosen by the type, and the parameter routines
// are chosen by the sub-family. Each early return leaves the record as far as it has come, so
// after a failure the tables must not be relied on.
dovra_status dovra_setup_init_funcs(dovra_hw* hw, bool init_device) {
    const dovra_status status = dovra_set_mac_type(hw);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "ERROR: MAC type could not be set properly.");
    // Checked before the tables are touched. On this failure mac.type is already set, but the
    // operation slots still hold what they held before the call.
    if (hw->hw_addr == nullptr) return dovra_fail(DOVRA_FAIL_CONFIG, "ERROR: Registers not mapped");

    // The generic operations go in first, as a base for all four tables. The sub-family then
    // replaces the slots in which it differs; run the other way round, the generic routines would
    // overwrite its choices.
    dovra_init_mac_ops_generic(hw);
    dovra_init_phy_ops_generic(hw);
    dovra_init_nvm_ops_generic(hw);
    dovra_init_mbx_ops_generic(hw);
    if (!SetUpSubFamily(hw)) return dovra_fail(DOVRA_FAIL_CONFIG, "Hardware not supported");
    // Without `init_device` the caller can still replace slots and then call dovra_init_all_params
    // itself. Calling this function again with true instead would refill the tables and lose those
    // replacements.
    return init_device ? dovra_init_all_params(hw) : DOVRA_SUCCESS;
}

// Each step runs only if all before it succeeded, and the first failure is returned unchanged.
// Nothing is rolled back: if the PHY step fails, the MAC and NVM parameters stay filled and the
// mailbox routine has not run.
dovra_status dovra_init_all_params(dovra_hw* hw) {
    dovra_status status = dovra_init_mac_params(hw);
    if (status == DOVRA_SUCCESS) status = dovra_init_nvm_params(hw);
    if (status == DOVRA_SUCCESS) status = dovra_init_phy_params(hw);
    if (status == DOVRA_SUCCESS) status = dovra_init_mbx_params(hw);
    return status;
}

// The slot is read at the time of the call, so a routine that a caller has put there after the
// set-up is the one that runs.
dovra_status dovra_init_mac_params(dovra_hw* hw) {
    return InitParams(hw, hw->mac.ops.init_mac_params, "mac.init_mac_params was NULL",
                      "MAC Initialization Error");
}

dovra_status dovra_init_nvm_params(dovra_hw* hw) {
    // A default of 10 milliseconds, set before the routine runs so that the sub-family can still
    // change it; set afterwards, it would undo that change. With an empty slot the field is left
    // alone, as the call then fails.
    if (hw->nvm.ops.init_nvm_params != nullptr) hw->nvm.write_delay_ms = 10;
    return InitParams(hw, hw->nvm.ops.init_nvm_params, "nvm.init_nvm_params was NULL",
                      "NVM Initialization Error");
}

// Can be called by itself to repeat just this step, as can its three siblings, once
// dovra_setup_init_funcs has filled the slot.
dovra_status dovra_init_phy_params(dovra_hw* hw) {
    return InitParams(hw, hw->phy.ops.init_phy_params, "phy.init_phy_params was NULL",
                      "PHY Initialization Error");
}

// The last of the four, so its status is also the final result of dovra_init_all_params when the
// others succeed.
dovra_status dovra_init_mbx_params(dovra_hw* hw) {
    return InitParams(hw, hw->mbx.ops.init_mbx_params, "mbx.init_mbx_params was NULL",
                      "Mailbox Initialization Error");
}
