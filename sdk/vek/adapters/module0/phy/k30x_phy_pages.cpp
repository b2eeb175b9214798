/*
 * Reads and writes PHY registers by page and number. Both directions share one path: Access
 * identifies the PHY and picks the way by its type and id, with a flag for the direction and a
 * pointer that a write only reads through. The ways are the wake-up window of a qnl PHY, the
 * select registers of certain M88s, a page packed into the register number, and the generic
 * access. The first two change state in the PHY, so they save a register, do the access and put
 * the register back, in that order. The wake-up way also holds the PHY from acquire to release.
 */
#include "module0/phy/k30x_phy_pages.h"

#include <algorithm>

#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/k30x_adapter.h"
#include "module0/phy/k30x_phy.h"
#include "registers/register_paths.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

// ---- The wake-up pages of a qnl PHY

constexpr uint32_t PAGE_SELECT = 31;
// The page sits above the five bits of a register number: page 769 is written as 0x6020 and page
// 800 as 0x6400.
constexpr BIT_FIELD PAGE_SELECT_PAGE = Bits(15, 5);

constexpr uint32_t PORT_CONTROL_PAGE = 769;
constexpr uint32_t WAKEUP_CONTROL = 17;
constexpr uint16_t WAKEUP_CONTROL_WAKERS = 0x30;  // host and manageability
constexpr uint16_t WAKEUP_CONTROL_OPEN = 0x04;

constexpr uint32_t WAKEUP_PAGE = 800;
constexpr uint32_t UPPER_WAKEUP_PAGE = 801;
constexpr uint32_t WAKEUP_ADDRESS = 17;
constexpr uint32_t WAKEUP_DATA = 18;

// Carries the number of the shared code's status over unchanged, which is why callers see the
// hardware code's own status. It is called after each step, successful or not, and the result
// decides whether to go on.
VEK_STATUS Report(dovra_status status, const char* failure) {
    return VekTraceFailure(VEK_STATUS{static_cast<uint32_t>(status)},
                           VEK_TRACE_PHY_WRITE | VEK_TRACE_PHY_READ | VEK_TRACE_HARDWARE_CODE,
                           "%s\n", failure);
}

void SelectPage(dovra_hw* hw, uint32_t page) {
    (void)dovra_write_phy_reg_mdic(hw, PAGE_SELECT, PutBits<uint16_t>(0, PAGE_SELECT_PAGE, page));
}

// Expects the port control page to be selected already. `control` is a copy, so the caller still
// holds the value to restore, and may restore it after any of the early returns.
VEK_STATUS OpenAndAccess(dovra_hw* hw, uint16_t control, uint32_t page, uint32_t reg,
                         uint16_t* value, bool read) {
    // The wakers go off in a first write and the window opens in a second. From a register of 0x31
    // the writes are 0x01 and then 0x05.
    control &= ~WAKEUP_CONTROL_WAKERS;
    VEK_STATUS status = Report(dovra_write_phy_reg_mdic(hw, WAKEUP_CONTROL, control),
                               "Couldnt clear PHY page 769 bit 4");
    if (status != VEK_SUCCESS) return status;
    status = Report(dovra_write_phy_reg_mdic(hw, WAKEUP_CONTROL, control | WAKEUP_CONTROL_OPEN),
                    "Couldnt write PHY page 769 bit 2");
    if (status != VEK_SUCCESS) return status;

    SelectPage(hw, page);
    // Inside the window a register is reached indirectly: its number goes to register 17, its data
    // through register 18. Register 17 of the port control page is a different one, so the page
    // must have changed before this write.
    status = Report(dovra_write_phy_reg_mdic(hw, WAKEUP_ADDRESS, static_cast<uint16_t>(reg)),
                    "Couldnt write address opcode to page 800");
    if (status != VEK_SUCCESS) return status;
    return Report(read ? dovra_read_phy_reg_mdic(hw, WAKEUP_DATA, value)
                       : dovra_write_phy_reg_mdic(hw, WAKEUP_DATA, *value),
                  "Couldnt read data value from page 800");
}

VEK_STATUS AccessWakeupPage(dovra_hw* hw, uint32_t page, uint32_t reg, uint16_t* value, bool read) {
    hw->phy.addr = 1;
    SelectPage(hw, PORT_CONTROL_PAGE);
    uint16_t saved = 0;
    VEK_STATUS status =
        Report(dovra_read_phy_reg_mdic(hw, WAKEUP_CONTROL, &saved), "Couldnt read PHY page 769");
    // Nothing has been opened yet and there is no value to restore, so this return skips the
    // closing steps.
    if (status != VEK_SUCCESS) return status;

    status = OpenAndAccess(hw, saved, page, reg, value, read);
    // The port control page has to come back first; on the wake-up page the restoring write to
    // register 17 would only set an address.
    SelectPage(hw, PORT_CONTROL_PAGE);
    // The restore is an argument and so runs even after a failed access.
    return VekFirstFailure(status, Report(dovra_write_phy_reg_mdic(hw, WAKEUP_CONTROL, saved),
                                          "Couldnt clear PHY page 769 bit 2"));
}

VEK_STATUS TraceWakeupAccess(VEK_STATUS status, uint32_t page, uint32_t reg, uint16_t value,
                             bool read) {
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_READ, "%s PHY Register Page %d, offset 0x%08x = 0x%04x\n",
                      read ? "Read" : "Write", page, reg, value);
    }
    return VekTraceFailure(status, VEK_TRACE_PHY_READ,
                           "FAILED to %s PHY Register Page %d, offset 0x%08x\n",
                           read ? "read" : "write", page, reg);
}

// ---- The other PHYs

constexpr uint32_t M88_PAGE_SELECT = 22;
constexpr BIT_FIELD M88_PAGE = Bits(7, 0);
constexpr uint32_t M88_SECOND_SELECT = 29;  // for itself and the registers above it
constexpr BIT_FIELD M88_SECOND_PAGE = Bits(5, 0);
constexpr uint32_t M88_REGISTERS = 32;

// The page travels in the high half of the register number: page 2, register 21 becomes
// 0x0002'0015.
constexpr BIT_FIELD NZ52T_PAGE = Bits(31, 16);

constexpr uint32_t kPagedM88s[] = {VEK_PHY_ID_M88_CC0, VEK_PHY_ID_M88_C90,  VEK_PHY_ID_M88_DC0,
                                   VEK_PHY_ID_M88_DF0, VEK_PHY_ID_M88E1543, VEK_PHY_ID_M88E1512};

VEK_STATUS AccessPlain(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value, bool read) {
    return read ? VekReadPhyRegister16(handle, reg, value)
                : VekWritePhyRegister16(handle, reg, *value);
}

// Swaps the page in, does the access and swaps the former page back. The status covers the
// selection and the access, not the swap back.
VEK_STATUS AccessM88(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint16_t* value,
                     bool read) {
    // Refused before anything is read or written, so the selected page is not disturbed.
    if (reg >= M88_REGISTERS) return VEK_INVALID_PARAMETER;
    // Registers 29 to 31 follow the second select register, which is itself one of them. A write
    // to register 29 therefore writes it three times: the page, the value, the former page.
    const bool second = reg >= M88_SECOND_SELECT;
    const uint32_t select = second ? M88_SECOND_SELECT : M88_PAGE_SELECT;
    // If the former page cannot be read, this 0 makes page 0 the one that is restored.
    uint16_t saved = 0;
    (void)VekReadPhyRegister16(handle, select, &saved);
    VEK_STATUS status =
        VekWritePhyRegister16(handle, select, GetBits(page, second ? M88_SECOND_PAGE : M88_PAGE));
    // Skipped if the selection failed, since the access would then hit whatever page was selected
    // before.
    if (status == VEK_SUCCESS) status = AccessPlain(handle, reg, value, read);
    // A page that stays selected would get every later access.
    if (VekWritePhyRegister16(handle, select, saved) != VEK_SUCCESS) {
        (void)VekWritePhyRegister16(handle, select, saved);
    }
    return status;
}

VEK_STATUS Access(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint16_t* value,
                  bool read) {
    (void)_VekK30xInitPhyParamsIfNeeded(handle);  // else another page would be meant
    const dovra_phy_info& phy = _VekK30xHw(handle)->phy;
    // The page numbers count as the wake-up window on a qnl PHY only; on others, 800 and 801 are
    // ordinary pages.
    if (phy.type == dovra_phy_qnl && (page == WAKEUP_PAGE || page == UPPER_WAKEUP_PAGE)) {
        const VEK_STATUS status =
            _VekK30xAccessPhyWakeupRegister(handle, reg, value, read, page == UPPER_WAKEUP_PAGE);
        return TraceWakeupAccess(status, page, reg, *value, read);
    }
    // The type alone is not enough: an M88 whose id is not in the list goes on to the generic
    // access.
    if (phy.type == dovra_phy_m88 && std::ranges::count(kPagedM88s, phy.id) != 0) {
        return AccessM88(handle, page, reg, value, read);
    }
    if (phy.type == dovra_phy_K461 && phy.id == VEK_PHY_ID_NZ52T) {
        return AccessPlain(handle, PutBits(reg, NZ52T_PAGE, page), value, read);
    }
    return read ? _VekGenericReadPhyRegister16Ex(handle, page, reg, value)
                : _VekGenericWritePhyRegister16Ex(handle, page, reg, *value);
}

}  // namespace

VEK_STATUS _VekK30xReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                       uint16_t* value) {
    return Access(handle, page, reg, value, true);
}

VEK_STATUS _VekK30xWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                        uint16_t value) {
    return Access(handle, page, reg, &value, false);
}

VEK_STATUS _VekK30xAccessPhyWakeupRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value,
                                           bool read, bool upper_page) {
    dovra_hw* hw = _VekK30xHw(handle);
    VEK_STATUS status = Report(dovra_acquire_phy(hw), "Couldnt acquire PHY");
    // Without the PHY acquired there is nothing to release.
    if (status != VEK_SUCCESS) return status;
    status = AccessWakeupPage(hw, upper_page ? UPPER_WAKEUP_PAGE : WAKEUP_PAGE, reg, value, read);
    // Reached after every outcome of the access, because the failures inside come back as a
    // status.
    dovra_release_phy(hw);
    return status;
}
