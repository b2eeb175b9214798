/*
 * Finds out from the PCI ids which generation a function belongs to and prepares its record
 * accordingly. kDevices turns a device id into a MAC type, and kGenerations turns that type into a
 * register map and a set-up function. lorvex_set_mac_type stores only the type and the map;
 * lorvex_init_shared_code runs it first and then calls the set-up function. A new device id needs
 * a row in kDevices, and a new MAC type needs one in kGenerations as well.
 */
#include "module3/hardware/lorvex_hw.h"

#include "module3/hardware/lorvex_generations.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

// The base map: the others start as copies of it, directly or through one another, so a change
// here reaches each map that does not override the field. The three I2C enable masks are 0, so
// combining them into a register value with OR changes nothing.
constexpr lorvex_mac_regs kV128Registers = {
    .eec = 0x10010,
    .flash_access = 0x1001C,
    .spare_register = 0x10200,
    .flash_setup = 0x10210,
    .port_swap = 0x10150,
    .software_semaphore = 0x10140,
    .firmware_sync = 0x10160,
    .firmware_status = 0x10148,
    .spare_masks = {0x1, 0x2, 0x4, 0x1000000, 0x2000000, 0x4000000},
    .spare_registers = {0x11088, 0x1108C},
    .i2c_clock_in = 0x1,
    .i2c_clock_out = 0x2,
    .i2c_data_in = 0x4,
    .i2c_data_out = 0x8,
    .i2c_data_enable = 0,
    .i2c_bit_bang_enable = 0,
    .i2c_clock_enable = 0,
    .i2c_control = 0x28,
};

// Each spare mask is the V128 one moved up by one bit, for example 0x1 to 0x2 and 0x1000000 to
// 0x2000000. The rest stays as in V128.
constexpr lorvex_mac_regs kV344Registers = [] {
    lorvex_mac_regs regs = kV128Registers;
    regs.spare_masks = {0x2, 0x4, 0x8, 0x2000000, 0x4000000, 0x8000000};
    return regs;
}();

// Starts from V344 and so keeps its shifted spare masks. The I2C lines move to another register
// and to other bits, so i2c_control and the I2C masks have to change together; the enable masks
// are no longer 0.
constexpr lorvex_mac_regs kV345Registers = [] {
    lorvex_mac_regs regs = kV344Registers;
    regs.spare_registers = {0x11508, 0x11510};
    regs.i2c_clock_in = 0x4000;
    regs.i2c_clock_out = 0x200;
    regs.i2c_data_in = 0x1000;
    regs.i2c_data_out = 0x400;
    regs.i2c_data_enable = 0x800;
    regs.i2c_bit_bang_enable = 0x100;
    regs.i2c_clock_enable = 0x2000;
    regs.i2c_control = 0x15F5C;
    return regs;
}();

// Only eight register addresses differ from V345, for example software_semaphore at 0x15F70 in
// place of 0x10140. The spare masks, the spare registers and the I2C fields are inherited.
constexpr lorvex_mac_regs kV345aRegisters = [] {
    lorvex_mac_regs regs = kV345Registers;
    regs.eec = 0x15FF8;
    regs.flash_access = 0x15F68;
    regs.spare_register = 0x15F64;
    regs.flash_setup = 0x15F6C;
    regs.port_swap = 0x15FEC;
    regs.software_semaphore = 0x15F70;
    regs.firmware_sync = 0x15F78;
    regs.firmware_status = 0x15F74;
    return regs;
}();

// Registers points to one of the constant maps above, which records of the same generation share,
// so nothing may be written through it.
struct GENERATION {
    lorvex_mac_type Type;
    const lorvex_mac_regs* Registers;
    lorvex_status (*SetUp)(lorvex_hw* hw);
};

// The virtual functions share lorvex_init_ops_vf and differ only in type and map. The types used
// in kDevices each have a row here; without one, FindGenerationOfDevice would return null for a
// listed device.
constexpr GENERATION kGenerations[] = {
    {lorvex_mac_V128, &kV128Registers, lorvex_init_ops_V128},
    {lorvex_mac_V129, &kV128Registers, lorvex_init_ops_V129},
    {lorvex_mac_V129_vf, &kV128Registers, lorvex_init_ops_vf},
    {lorvex_mac_V344, &kV344Registers, lorvex_init_ops_V344},
    {lorvex_mac_V344_vf, &kV344Registers, lorvex_init_ops_vf},
    {lorvex_mac_V345, &kV345Registers, lorvex_init_ops_V345},
    {lorvex_mac_V345EM_x, &kV345Registers, lorvex_init_ops_V345EM_x},
    {lorvex_mac_V345EM_a, &kV345aRegisters, lorvex_init_ops_V345EM_a},
    {lorvex_mac_V345_vf, &kV345Registers, lorvex_init_ops_vf},
    {lorvex_mac_V345EM_x_vf, &kV345Registers, lorvex_init_ops_vf},
    {lorvex_mac_V345EM_a_vf, &kV345aRegisters, lorvex_init_ops_vf},
};

// Several ids lead to one type. The search takes the first match, so a second row with the same id
// would have no effect.
struct DEVICE {
    uint16_t Id;
    lorvex_mac_type Type;
};

// clang-format off
constexpr DEVICE kDevices[] = {
    {VEK_DEVICE_V128_F1, lorvex_mac_V128},
    {VEK_DEVICE_V128_F2, lorvex_mac_V128},
    {VEK_DEVICE_V128_K1, lorvex_mac_V128},
    {VEK_DEVICE_V128_K2, lorvex_mac_V128},
    {VEK_DEVICE_V128_F3, lorvex_mac_V128},
    {VEK_DEVICE_V128_P1, lorvex_mac_V128},
    {VEK_DEVICE_V128_D1, lorvex_mac_V128},
    {VEK_DEVICE_V128_F4, lorvex_mac_V128},
    {VEK_DEVICE_V128_T1, lorvex_mac_V128},
    {VEK_DEVICE_V128_T2, lorvex_mac_V128},
    {VEK_DEVICE_V128_C1, lorvex_mac_V128},
    {VEK_DEVICE_V128_C2, lorvex_mac_V128},
    {VEK_DEVICE_V129_P1, lorvex_mac_V129},
    {VEK_DEVICE_V129_K1, lorvex_mac_V129},
    {VEK_DEVICE_V129_P2, lorvex_mac_V129},
    {VEK_DEVICE_V129_F1, lorvex_mac_V129},
    {VEK_DEVICE_V129_P3, lorvex_mac_V129},
    {VEK_DEVICE_V129_P4, lorvex_mac_V129},
    {VEK_DEVICE_V129_P5, lorvex_mac_V129},
    {VEK_DEVICE_V129_P6, lorvex_mac_V129},
    {VEK_DEVICE_V129_F2, lorvex_mac_V129},
    {VEK_DEVICE_V129_Q1, lorvex_mac_V129},
    {VEK_DEVICE_V129_T1, lorvex_mac_V129},
    {VEK_DEVICE_V129_T2, lorvex_mac_V129},
    {VEK_DEVICE_V129_K2, lorvex_mac_V129},
    {VEK_DEVICE_V129_K3, lorvex_mac_V129},
    {VEK_DEVICE_V129_K4, lorvex_mac_V129},
    {VEK_DEVICE_V129_K5, lorvex_mac_V129},
    {VEK_DEVICE_V129_K6, lorvex_mac_V129},
    {VEK_DEVICE_V129_K7, lorvex_mac_V129},
    {VEK_DEVICE_V129_C1, lorvex_mac_V129},
    {VEK_DEVICE_V129_B1, lorvex_mac_V129},
    {VEK_DEVICE_V129_V1, lorvex_mac_V129_vf},
    {VEK_DEVICE_V129_V2, lorvex_mac_V129_vf},
    {VEK_DEVICE_V344_T4, lorvex_mac_V344},
    {VEK_DEVICE_V344_T1, lorvex_mac_V344},
    {VEK_DEVICE_V344_T2, lorvex_mac_V344},
    {VEK_DEVICE_V344_T3, lorvex_mac_V344},
    {VEK_DEVICE_V344_B1, lorvex_mac_V344},
    {VEK_DEVICE_V344_V1, lorvex_mac_V344_vf},
    {VEK_DEVICE_V344_V2, lorvex_mac_V344_vf},
    {VEK_DEVICE_V345_T1, lorvex_mac_V345},
    {VEK_DEVICE_V345_T2, lorvex_mac_V345},
    {VEK_DEVICE_V345_T3, lorvex_mac_V345},
    {VEK_DEVICE_V345_B1, lorvex_mac_V345},
    {VEK_DEVICE_V345X_P1, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345X_T1, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345X_K1, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345X_K2, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345X_K3, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345X_T2, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345X_B1, lorvex_mac_V345EM_x},
    {VEK_DEVICE_V345A_T1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_P2, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_K1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_K2, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_P1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_G1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_G2, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_F1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_F2, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_T2, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_T3, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_U1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_U2, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345A_B1, lorvex_mac_V345EM_a},
    {VEK_DEVICE_V345_V1, lorvex_mac_V345_vf},
    {VEK_DEVICE_V345_V2, lorvex_mac_V345_vf},
    {VEK_DEVICE_V345X_V1, lorvex_mac_V345EM_x_vf},
    {VEK_DEVICE_V345X_V2, lorvex_mac_V345EM_x_vf},
    {VEK_DEVICE_V345A_V1, lorvex_mac_V345EM_a_vf},
    {VEK_DEVICE_V345A_V2, lorvex_mac_V345EM_a_vf},
};
// clang-format on

const GENERATION* FindGeneration(lorvex_mac_type type) {
    // A linear search over a handful of rows. Null means that the type has no row, and callers
    // have to check for it.
    for (const GENERATION& generation : kGenerations) {
        if (generation.Type == type) return &generation;
    }
    return nullptr;
}

const GENERATION* FindGenerationOfDevice(uint16_t id) {
    for (const DEVICE& device : kDevices) {
        if (device.Id == id) return FindGeneration(device.Type);
    }
    return nullptr;
}

}  // namespace

// Changes nothing in the record when the vendor id does not match. For an unknown device id it
// sets the register map but leaves mac.type as the caller had it.
lorvex_status lorvex_set_mac_type(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->vendor_id != VEK_VENDOR_ID) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Unsupported vendor id: %x\n", __func__,
                      hw->vendor_id);
        return LORVEX_FAIL_UNKNOWN_DEVICE;
    }

    lorvex_status status = LORVEX_SUCCESS;
    if (const GENERATION* generation = FindGenerationOfDevice(hw->device_id)) {
        hw->mac.type = generation->Type;
        hw->mac_regs = generation->Registers;
    } else {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Unsupported device id: %x\n", __func__,
                      hw->device_id);
        // The record gets a valid map even when the device is unknown, so mac_regs is not left
        // unset; the status still reports the failure.
        hw->mac_regs = &kV128Registers;
        status = LORVEX_FAIL_UNKNOWN_DEVICE;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: lorvex_set_mac_type found mac: %d, returns: %d\n",
                  __func__, hw->mac.type, status);
    return status;
}

// The status of lorvex_set_mac_type is dropped on purpose of the lookup that follows: what counts
// is mac.type. If the id is unknown but the record already holds a type with a row in
// kGenerations, that generation's set-up runs; otherwise the result is LORVEX_FAIL_UNKNOWN_DEVICE.
lorvex_status lorvex_init_shared_code(lorvex_hw* hw) {
    VekTraceEntry();
    (void)lorvex_set_mac_type(hw);
    const GENERATION* generation = FindGeneration(hw->mac.type);
    const lorvex_status status =
        generation != nullptr ? generation->SetUp(hw) : LORVEX_FAIL_UNKNOWN_DEVICE;
    // Comes after the set-up function, so it replaces a value stored there, and it is set when the
    // set-up fails too.
    hw->mac.link_up_polls = 90;
    return status;
}
