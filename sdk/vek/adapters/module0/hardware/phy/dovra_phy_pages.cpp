/*
 * Turns a combined page and register offset into MDIO commands for PHYs that spread their
 * registers over two addresses. An entry takes the semaphore unless its caller holds it, and an
 * inner routine then picks the path by page: an ordinary page is selected and its register
 * accessed directly, while a window takes the register number through one port and the data
 * through another. The address in use lives in phy.addr, which these routines overwrite as they
 * go, so the order of address, page select and transfer matters. Reads and writes share one path,
 * with a flag for the direction.
 */
#include "module0/hardware/phy/dovra_phy_pages.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t PHY_CONTROL = 0x0F10;  // of the chipset LAN
constexpr BIT_FIELD PHY_CONTROL_GIGABIT_OFF = Bits(6, 6);

constexpr uint32_t kPortAddress = 1;
constexpr uint32_t kCopperAddress = 2;

// What a K368 PHY from revision 1 on needs in a debug register before it is powered down.
constexpr uint32_t kK368PowerDownOffset = 0x43;
constexpr uint16_t kK368PowerDownValue = 0x7EFF;

uint32_t page_of(uint32_t offset) { return GetBits(offset, DOVRA_PHY_OFFSET_PAGE); }

// The register number is split in the offset. A high part of 1 and a low part of 3 give 1 << 5 | 3
// = 35, more than an MDIO command can name but valid inside a window.
uint32_t register_of(uint32_t offset) {
    return GetBits(offset, DOVRA_PHY_OFFSET_REGISTER_HIGH) << 5 |
           GetBits(offset, DOVRA_PHY_OFFSET_REGISTER);
}

// Sends the low five register bits to whatever address and page are current, so both must be
// settled before the call.
dovra_status transfer(dovra_hw* hw, uint32_t offset, uint16_t* data, bool read) {
    const uint32_t reg = GetBits(offset, DOVRA_PHY_OFFSET_REGISTER);
    return read ? dovra_read_phy_reg_mdic(hw, reg, data) : dovra_write_phy_reg_mdic(hw, reg, *data);
}

// The page goes out in its shifted form, as the page part of an offset, unlike in
// select_copper_page, which writes the bare number.
dovra_status select_port_page(dovra_hw* hw, uint32_t page) {
    return dovra_set_page_ovq(hw, static_cast<uint16_t>(dovra_phy_offset(page, 0)));
}

dovra_status select_copper_page(dovra_hw* hw, uint32_t page) {
    return dovra_write_phy_reg_mdic(hw, DOVRA_M88_PAGE, static_cast<uint16_t>(page));
}

dovra_status access_qnl(dovra_hw* hw, uint32_t offset, uint16_t* data, bool read) {
    const uint32_t page = page_of(offset);
    if (page == DOVRA_PYM_WAKEUP_PAGE) {
        return dovra_access_phy_wakeup_reg_qnl(hw, offset, data, read, false);
    }
    hw->phy.addr = dovra_qnl_page_phy_address(page, offset);
    // The whole offset is compared here, so a low register on a page other than 0 still gets its
    // page selected. The address has to be set first, because it decides how the page is selected.
    if (offset > DOVRA_MII_LAST_UNPAGED) {
        const dovra_status status = hw->phy.addr == kPortAddress ? select_port_page(hw, page)
                                                                 : select_copper_page(hw, page);
        if (status != DOVRA_SUCCESS) return status;
    }
    return transfer(hw, offset, data, read);
}

// Address 1 is used for everything, yet pages are selected in the way access_qnl uses for address
// 2.
dovra_status access_qnl2(dovra_hw* hw, uint32_t offset, uint16_t* data, bool read) {
    const uint32_t page = page_of(offset);
    if (page == DOVRA_PYM_WAKEUP_PAGE) {
        return dovra_access_phy_wakeup_reg_qnl(hw, offset, data, read, false);
    }
    hw->phy.addr = kPortAddress;
    if (offset > DOVRA_MII_LAST_UNPAGED) {
        const dovra_status status = select_copper_page(hw, page);
        if (status != DOVRA_SUCCESS) return status;
    }
    return transfer(hw, offset, data, read);
}

// Acts just before a write that sets the power-down bit in the control register at address 2, and
// reports success without an access in all other cases. If the debug write fails, the caller gives
// up and the PHY is not powered down.
dovra_status prepare_k368_power_down(dovra_hw* hw, uint32_t offset, uint16_t value) {
    if (hw->phy.type != dovra_phy_K368 || hw->phy.revision < 1 || hw->phy.addr != kCopperAddress ||
        GetBits(offset, DOVRA_PHY_OFFSET_REGISTER) != DOVRA_MII_CONTROL ||
        !GetBits(value, DOVRA_MII_CONTROL_POWER_DOWN)) {
        return DOVRA_SUCCESS;
    }
    uint16_t data = kK368PowerDownValue;
    return dovra_access_phy_debug_regs_pym(hw, kK368PowerDownOffset, &data, false);
}

// Pages are selected at address 1, also for the registers at address 2.
dovra_status select_pym_page(dovra_hw* hw, uint32_t page, uint32_t reg) {
    if (reg <= DOVRA_MII_LAST_UNPAGED) return DOVRA_SUCCESS;
    // Selecting the page may change phy.addr, and the transfer that follows must still go to the
    // address chosen for the register.
    const uint32_t address = hw->phy.addr;
    const dovra_status status = select_port_page(hw, page);
    hw->phy.addr = address;
    return status;
}

// The order of the tests matters: page 800 lies above the first port page and would otherwise pass
// as an ordinary page. With page_set the power-down preparation is skipped along with the page
// select.
dovra_status access_pym(dovra_hw* hw, uint32_t offset, uint16_t* data, bool read, bool page_set,
                        const char* caller) {
    uint32_t page = page_of(offset);
    if (page == DOVRA_PYM_WAKEUP_PAGE) {
        return dovra_access_phy_wakeup_reg_qnl(hw, offset, data, read, page_set);
    }
    if (page > 0 && page < DOVRA_PYM_FIRST_PORT_PAGE) {
        return dovra_access_phy_debug_regs_pym(hw, offset, data, read);
    }
    if (!page_set) {
        dovra_status status = read ? DOVRA_SUCCESS : prepare_k368_power_down(hw, offset, *data);
        if (status != DOVRA_SUCCESS) return status;
        // The address was derived from the original page before this call, so page 768 still goes
        // to address 1 although 0 is selected.
        if (page == DOVRA_PYM_FIRST_PORT_PAGE) page = 0;  // page 0 of address 1
        status = select_pym_page(hw, page, register_of(offset));
        if (status != DOVRA_SUCCESS) return status;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: %s PHY page %d (or 0x%x shifted) reg 0x%x\n",
                  caller, read ? "reading" : "writing", page, dovra_phy_offset(page, 0),
                  register_of(offset));
    return transfer(hw, offset, data, read);
}

// Needs the window bit set and page 800 selected. The register number travels as data, so numbers
// above 31 work here. If that first write fails, the data port is left alone, since it could still
// refer to an earlier register.
dovra_status access_open_window(dovra_hw* hw, uint32_t offset, uint16_t* data, bool read,
                                const char* caller) {
    const uint32_t page = page_of(offset);
    const auto reg = static_cast<uint16_t>(register_of(offset));
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Accessing PHY page %d reg 0x%x\n", caller, page,
                  reg);
    const dovra_status status = dovra_write_phy_reg_mdic(hw, DOVRA_PYM_WAKEUP_ADDRESS, reg);
    if (status != DOVRA_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE,
                               "%s: Could not write address opcode to page %d\n", caller, page);
    }
    return VekTraceFailure(transfer(hw, DOVRA_PYM_WAKEUP_DATA, data, read), VEK_TRACE_HARDWARE_CODE,
                           "%s: Could not access PHY reg %d.%d\n", caller, page, reg);
}

// Needs the Port Control page selected. The value is a copy, so the caller's saved one keeps its
// wake sources and window bit for the restore. Page 800 comes last, because selecting it takes the
// port control register out of reach.
dovra_status open_window(dovra_hw* hw, uint16_t port_control, const char* caller) {
    port_control = PutBits(port_control, DOVRA_PYM_PORT_CONTROL_WAKE_SOURCES, 0);
    port_control = PutBits(port_control, DOVRA_PYM_PORT_CONTROL_WINDOW, 1);
    const dovra_status status = dovra_write_phy_reg_mdic(hw, DOVRA_PYM_PORT_CONTROL, port_control);
    if (status != DOVRA_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE,
                               "%s: Could not write PHY register %d.%d\n", caller,
                               DOVRA_PYM_PORT_CONTROL_PAGE, DOVRA_PYM_PORT_CONTROL);
    }
    return select_port_page(hw, DOVRA_PYM_WAKEUP_PAGE);
}

}  // namespace

// Two registers below the port pages also belong to address 1: the power register on page 0 and
// the page select itself. Page 769 gives 1, and another register on page 0 gives 2.
uint32_t dovra_qnl_page_phy_address(uint32_t page, uint32_t offset) {
    VekTraceEntry();
    const bool of_port = page >= DOVRA_PYM_FIRST_PORT_PAGE ||
                         (page == 0 && offset == DOVRA_OVQ_POWER) || offset == DOVRA_OVQ_PAGE;
    return of_port ? kPortAddress : kCopperAddress;
}

uint32_t dovra_pym_page_phy_address(uint32_t page) {
    VekTraceEntry();
    return page >= DOVRA_PYM_FIRST_PORT_PAGE ? kPortAddress : kCopperAddress;
}

dovra_status dovra_read_phy_reg_qnl(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false, [&] { return access_qnl(hw, offset, data, true); });
}

dovra_status dovra_write_phy_reg_qnl(dovra_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false,
                                    [&] { return access_qnl(hw, offset, &value, false); });
}

dovra_status dovra_read_phy_reg_qnl2(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false, [&] { return access_qnl2(hw, offset, data, true); });
}

dovra_status dovra_write_phy_reg_qnl2(dovra_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false,
                                    [&] { return access_qnl2(hw, offset, &value, false); });
}

dovra_status __dovra_read_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t* data, bool locked,
                                      bool page_set) {
    VekTraceEntry();
    // Page 800 gives address 1 here, which an already open window relies on, as no page select
    // follows.
    hw->phy.addr = dovra_pym_page_phy_address(page_of(offset));
    // Inside the lambda __func__ would name its call operator, so the name for the trace is
    // captured outside.
    return dovra_with_phy_semaphore(hw, locked, [&, caller = __func__] {
        return access_pym(hw, offset, data, true, page_set, caller);
    });
}

dovra_status __dovra_write_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t value, bool locked,
                                       bool page_set) {
    VekTraceEntry();
    hw->phy.addr = dovra_pym_page_phy_address(page_of(offset));
    return dovra_with_phy_semaphore(hw, locked, [&, caller = __func__] {
        return access_pym(hw, offset, &value, false, page_set, caller);
    });
}

dovra_status dovra_read_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_phy_reg_pym(hw, offset, data, false, false);
}

dovra_status dovra_write_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_phy_reg_pym(hw, offset, value, false, false);
}

dovra_status dovra_read_phy_reg_pym_locked(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_phy_reg_pym(hw, offset, data, true, false);
}

dovra_status dovra_write_phy_reg_pym_locked(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_phy_reg_pym(hw, offset, value, true, false);
}

// For a run of accesses to one page: the caller selects it once, and these send no page select of
// their own.
dovra_status dovra_read_phy_reg_page_pym(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_phy_reg_pym(hw, offset, data, true, true);
}

dovra_status dovra_write_phy_reg_page_pym(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_phy_reg_pym(hw, offset, value, true, true);
}

dovra_status dovra_access_phy_wakeup_reg_qnl(dovra_hw* hw, uint32_t offset, uint16_t* data,
                                             bool read, bool page_set) {
    VekTraceEntry();
    // This just leaves a trace; the access goes ahead all the same.
    if (hw->mac.type == dovra_zwblan &&
        !GetBits(dovra_read_reg(hw, PHY_CONTROL), PHY_CONTROL_GIGABIT_OFF)) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE,
                      "%s: Attempting to access page %d while gig enabled.\n", __func__,
                      page_of(offset));
    }
    if (page_set) return access_open_window(hw, offset, data, read, __func__);

    uint16_t saved = 0;
    dovra_status status = dovra_enable_phy_wakeup_reg_access_qnl(hw, &saved);
    if (status != DOVRA_SUCCESS) {
        return dovra_fail(status, "Could not enable PHY wakeup reg access");
    }
    status = access_open_window(hw, offset, data, read, __func__);
    const dovra_status closed = dovra_disable_phy_wakeup_reg_access_qnl(hw, &saved);
    // The first failure wins. When the access succeeded but closing failed, the caller gets that
    // failure even though a read has already filled in its data.
    return status != DOVRA_SUCCESS ? status : closed;
}

// Until the port control has been read there is nothing to restore, so the first two failures
// return directly. From open_window on, a failure also needs the old value written back.
dovra_status dovra_enable_phy_wakeup_reg_access_qnl(dovra_hw* hw, uint16_t* saved) {
    VekTraceEntry();
    if (saved == nullptr) return DOVRA_FAIL_PARAM;
    dovra_status status = select_port_page(hw, DOVRA_PYM_PORT_CONTROL_PAGE);
    if (status != DOVRA_SUCCESS) {
        return dovra_fail(status, "Could not set Port Control page");
    }
    status = dovra_read_phy_reg_mdic(hw, DOVRA_PYM_PORT_CONTROL, saved);
    if (status != DOVRA_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE,
                               "%s: Could not read PHY register %d.%d\n", __func__,
                               DOVRA_PYM_PORT_CONTROL_PAGE, DOVRA_PYM_PORT_CONTROL);
    }
    status = open_window(hw, *saved, __func__);
    // A write that is reported as failed may have arrived all the same.
    if (status != DOVRA_SUCCESS) (void)dovra_disable_phy_wakeup_reg_access_qnl(hw, saved);
    return status;
}

// Page 800 may still be selected, so the Port Control page has to come first. It stays selected
// afterwards; the page in use before the window was opened is not brought back.
dovra_status dovra_disable_phy_wakeup_reg_access_qnl(dovra_hw* hw, const uint16_t* saved) {
    VekTraceEntry();
    if (saved == nullptr) return DOVRA_FAIL_PARAM;
    const dovra_status status = select_port_page(hw, DOVRA_PYM_PORT_CONTROL_PAGE);
    if (status != DOVRA_SUCCESS) {
        return dovra_fail(status, "Could not set Port Control page");
    }
    return VekTraceFailure(dovra_write_phy_reg_mdic(hw, DOVRA_PYM_PORT_CONTROL, *saved),
                           VEK_TRACE_HARDWARE_CODE, "%s: Could not restore PHY register %d.%d\n",
                           __func__, DOVRA_PYM_PORT_CONTROL_PAGE, DOVRA_PYM_PORT_CONTROL);
}

// No page is selected: the register number goes to one port and the data passes through the port
// right after it. The pair sits elsewhere on a K368. phy.addr is left at 2.
dovra_status dovra_access_phy_debug_regs_pym(dovra_hw* hw, uint32_t offset, uint16_t* data,
                                             bool read) {
    VekTraceEntry();
    hw->phy.addr = kCopperAddress;
    const uint32_t address_port =
        hw->phy.type == dovra_phy_K368 ? DOVRA_K368_DEBUG_ADDRESS : DOVRA_PYM_DEBUG_ADDRESS;
    const auto reg = static_cast<uint16_t>(GetBits(offset, DOVRA_PYM_DEBUG_REGISTER));
    const dovra_status status = dovra_write_phy_reg_mdic(hw, address_port, reg);
    if (status != DOVRA_SUCCESS) {
        return dovra_fail(status, "Could not write the Address Offset port register");
    }
    return dovra_fail(transfer(hw, address_port + 1, data, read),
                      "Could not access the Data port register");
}
