/*
 * Reaches the controller's registers through admin queue commands to its firmware. Indirect
 * registers lie behind a pair of window registers: an address is written to one, then the data
 * passes through the other. Since the firmware moves the same window, reads check afterwards that
 * their address is still selected, and partial writes start from such a checked read. Setting a
 * link mode builds on this: it turns the PHY debug mode on, changes the port's set-up register
 * directly and then sets the lanes through the window.
 */
#include "ieee/brenq_services.h"

#include "ieee/link_modes.h"
#include "vek/compliance.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr uint32_t WINDOW_ADDRESS = 0xA'4038;
constexpr uint32_t WINDOW_DATA = 0xA'403C;
constexpr uint32_t kReadAttempts = 10;
constexpr uint32_t kFetchMs = 1;

// Port 0 has its register at 0x8'C260, port 1 at 0x8'C264.
constexpr uint32_t PortSetUp(uint32_t port) { return 0x8'C260 + 4 * port; }
// Cleared for whatever mode is set, in addition to the row's own Clear bits, so nothing of the
// previous mode remains in these fields.
constexpr uint32_t SET_UP_CLEARED = 0x27BF'2000;
constexpr uint32_t SET_UP_APPLY = 0xC000'0000;

// Lane 5, for example, has bit 1 of 0xC00C.
constexpr uint32_t LANE_BITS[] = {0xC004, 0xC00C};  // indirect; four lanes in each

// Clear is applied before Set. The order matters, because Set may have bits that SET_UP_CLEARED
// takes away, such as 0x0404'0000 in the KR row.
struct MODE_ROW {
    uint32_t Clear;
    uint32_t Set;
    uint32_t LaneSettings;
    bool ClearsLaneBits;
    uint32_t Mode;
};

constexpr MODE_ROW kModes[] = {
    {0x30C, 0x0404'0400, 0x484, true, IEEE_LINK_MODE_KR},
    {0x304, 0x408, 0x2484, true, IEEE_LINK_MODE_SFI},
    {0x308, 0x404, 0x1484, false, IEEE_LINK_MODE_XFI},
    {0x430, 0x300, 0x248, false, IEEE_LINK_MODE_XAUI},
    {0x420, 0x0202'0310, 0x4248, false, IEEE_LINK_MODE_KX4},
    {0x410, 0x320, 0x8248, false, IEEE_LINK_MODE_CX4},
    {0x1500, 0x0101'0240, 0x4'0020, false, IEEE_LINK_MODE_KX},
    {0x540, 0x1200, 0x20, false, IEEE_LINK_MODE_SFI_1G},
    {0x202, 0x501, 0x1'0D90, true, IEEE_LINK_MODE_XLPPI},
    {0x203, 0x500, 0xD90, true, IEEE_LINK_MODE_XLAUI},
    {0x200, 0x10'0503, 0x2'0B50, false, IEEE_LINK_MODE_CR4},
    {0x201, 0x8'0502, 0x2'0910, false, IEEE_LINK_MODE_KR4},
};

// The family's operations would take another family's private area for their own.
bool IsBrenq(VEK_ADAPTER_HANDLE handle) { return VekGetPhyType(handle) == VEK_MODULE_BRENQ; }

// The mask is not shifted to its place: bits 15 to 8 give 0xFF. Shifting a 32-bit one by 32 is
// undefined, so the full width is a case of its own.
uint32_t MaskOf(uint32_t high, uint32_t low) {
    const uint32_t width = high - low + 1;
    return width < 32 ? (1u << width) - 1 : UINT32_MAX;
}

// A failed write does not end the loop, so the other lanes still get their settings.
void SetUpLanes(VEK_ADAPTER_HANDLE handle, const MODE_ROW& row) {
    for (uint32_t lane = 0; lane < IEEE_LANES; ++lane) {
        (void)IeeeWriteIndirectField(handle, IeeeLaneOverride(lane), 0, 0, 1);
        if (row.ClearsLaneBits) {
            (void)IeeeWriteIndirectField(handle, LANE_BITS[lane / 4], lane % 4, lane % 4, 0);
        }
        (void)IeeeWriteIndirectField(handle, IeeeLaneSettings(lane), 31, 0, row.LaneSettings);
    }
}

}  // namespace

VEK_STATUS IeeeReadIndirectField(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t high,
                                 uint32_t low, uint32_t* value) {
    if (!IsBrenq(handle)) return VEK_NOT_IMPLEMENTED;
    VEK_STATUS status = VEK_SUCCESS;
    // `value` and the status are overwritten by each attempt, so a failure in an earlier one is
    // forgotten once a later one succeeds.
    for (uint32_t attempt = 0; attempt < kReadAttempts; ++attempt) {
        (void)_VekBrenqWriteRegisterViaAdminQ(handle, WINDOW_ADDRESS, address);
        VekDelayMilliseconds(kFetchMs);
        uint32_t data = 0;
        const VEK_STATUS fetched = _VekBrenqReadRegisterViaAdminQ(handle, WINDOW_DATA, &data);
        *value = data >> low & MaskOf(high, low);
        // Starts as a value that differs from the address in every bit, so a failed read that
        // leaves it alone does not pass for a match.
        uint32_t selected = ~address;
        status = VekFirstFailure(fetched,
                                 _VekBrenqReadRegisterViaAdminQ(handle, WINDOW_ADDRESS, &selected));
        if (selected == address) break;
    }
    return status;
}

VEK_STATUS IeeeWriteIndirectField(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t high,
                                  uint32_t low, uint32_t value) {
    if (!IsBrenq(handle)) return VEK_NOT_IMPLEMENTED;
    const uint32_t mask = MaskOf(high, low);
    uint32_t old = 0;
    VEK_STATUS status = VEK_SUCCESS;
    // A write of all 32 bits keeps nothing of the old value and does without the read and its
    // delays.
    if (mask != UINT32_MAX) status = IeeeReadIndirectField(handle, address, 31, 0, &old);
    if (status != VEK_SUCCESS) return status;
    // Selects the register again, as the firmware may have moved the window since the read.
    status = _VekBrenqWriteRegisterViaAdminQ(handle, WINDOW_ADDRESS, address);
    if (status != VEK_SUCCESS) return status;
    // Writing 0xAB to bits 15 to 8 of 0x1234'5678 gives 0x1234'AB78.
    return _VekBrenqWriteRegisterViaAdminQ(handle, WINDOW_DATA,
                                           (old & ~(mask << low)) | value << low);
}

VEK_STATUS IeeeSetPhyDebugMode(VEK_ADAPTER_HANDLE handle, uint32_t flag) {
    if (!IsBrenq(handle)) return VEK_NOT_IMPLEMENTED;
    // The flag is inverted: 0 asks for debug mode, while the firmware call gets 1 for on.
    const uint8_t on = flag == IEEE_PHY_DEBUG_ON;
    return _VekBrenqSetPhyDebugMode(handle, on, on);
}

VEK_STATUS IeeeConfigureLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode, uint32_t port) {
    // Comes before the check of the family, so mode 0 succeeds on any adapter.
    if (mode == VEK_LINK_MODE_UNKNOWN) return VEK_SUCCESS;
    if (!IsBrenq(handle)) return VEK_NOT_IMPLEMENTED;
    (void)IeeeSetPhyDebugMode(handle, IEEE_PHY_DEBUG_ON);
    uint32_t set_up = 0;
    VEK_STATUS status = _VekBrenqReadRegisterViaAdminQ(handle, PortSetUp(port), &set_up);
    for (const MODE_ROW& row : kModes) {
        if (row.Mode != mode) continue;
        set_up = (set_up & ~(SET_UP_CLEARED | row.Clear)) | SET_UP_APPLY | row.Set;
        // After a failed read `set_up` is not based on the port's real value, so it must not be
        // written.
        if (status == VEK_SUCCESS) {
            status = _VekBrenqWriteRegisterViaAdminQ(handle, PortSetUp(port), set_up);
        }
        // The lanes are set even if the port's register was not; the status speaks for the port's
        // register alone.
        SetUpLanes(handle, row);
        return status;
    }
    return VEK_NOT_IMPLEMENTED;
}
