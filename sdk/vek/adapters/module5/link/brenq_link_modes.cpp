/*
 * Translates between the firmware's PHY types and the library's link modes with one table, whose
 * rows tie a type's number to a physical layer, a mode and its speeds. The current mode is found
 * from the type that the link reports. Setting a mode works the other way: it gathers the types of
 * that mode and puts them, with a speed that fits, into the PHY's present configuration. The
 * supported modes and the module type come from walking the same table over the PHY's
 * capabilities.
 */
#include "module5/link/brenq_link_modes.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/link/brenq_link.h"

namespace {

struct LINK_MODE {
    uint32_t Code;
    const char* Name;
    uint8_t Speeds;  // the firmware's bits
};

constexpr LINK_MODE kUnknown = {VEK_LINK_MODE_UNKNOWN, "Unknown", 0};
constexpr LINK_MODE kCopper = {VEK_LINK_MODE_COPPER, "Copper",
                               BRENQ_LINK_SPEED_100M | BRENQ_LINK_SPEED_1G | BRENQ_LINK_SPEED_10G};
constexpr LINK_MODE kCable40Gb = {32, "CR4 40gb", BRENQ_LINK_SPEED_40G};
constexpr LINK_MODE kCable10Gb = {31, "CR1 10gb", BRENQ_LINK_SPEED_10G};

// One PHY type has two modes: it is offered as the first and reported as the second.
constexpr LINK_MODE kBackplane1GbOffered = {5, "1000BASE-KX", BRENQ_LINK_SPEED_1G};
constexpr LINK_MODE kBackplane1Gb = {13, "KX 1gb", BRENQ_LINK_SPEED_1G};

// In the PHY's abilities a type is the bit of its number; from this one on, of a second mask.
constexpr uint32_t kFirstExtendedType = 31;

// Several types may share one mode, so going from a mode back to its types can give more than one
// bit.
struct PHY_TYPE {
    uint32_t Number;
    uint32_t PhysicalLayer;
    LINK_MODE Mode;
};

// In the order in which their modes are offered.
constexpr PHY_TYPE kPhyTypes[] = {
    {0, 0x0010'0000, {3, "SGMII", BRENQ_LINK_SPEED_100M | BRENQ_LINK_SPEED_1G}},
    {1, 0x0000'0200, kBackplane1Gb},
    {2, 0x0000'0080, {12, "KX4 10gb No AN", BRENQ_LINK_SPEED_10G}},
    {3, 0x0000'0800, {17, "KR 10gb Serial No Backplane AN", BRENQ_LINK_SPEED_10G}},
    {4, 0x0000'4000, {28, "KR4 40gb Serial No Backplane AN", BRENQ_LINK_SPEED_40G}},
    {5, 0x0000'1000, {6, "XAUI 10gb No AN", BRENQ_LINK_SPEED_10G}},
    {6, 0x0020'0000, {18, "XFI 10gb Serial No Backplane AN", BRENQ_LINK_SPEED_10G}},
    {7, 0x0040'0000, {16, "SFI 10gb Serial No Backplane AN", BRENQ_LINK_SPEED_10G}},
    {8, 0x0080'0000, {29, "XLAUI", BRENQ_LINK_SPEED_40G}},
    {9, 0x0100'0000, {30, "XLPPI", BRENQ_LINK_SPEED_40G}},
    {10, 0x0000'8000, kCable40Gb},
    {11, 0x0001'0000, kCable10Gb},
    {17, 0x0000'0004, kCopper},
    {18, 0x0000'0002, kCopper},
    {19, 0x0000'0001, kCopper},
    {22, 0x0000'0008, kCopper},
    {20, 0x0000'0040, {35, "SR 10gb", BRENQ_LINK_SPEED_10G}},
    {21, 0x0000'0010, {33, "LR 10gb", BRENQ_LINK_SPEED_10G}},
    {23, 0x0001'0000, kCable10Gb},
    {24, 0x0000'8000, kCable40Gb},
    {25, 0x0002'0000, {36, "SR4 40gb", BRENQ_LINK_SPEED_40G}},
    {26, 0x0004'0000, {34, "LR4 40gb", BRENQ_LINK_SPEED_40G}},
    {30, 0x0008'0000, {27, "KR2 20gb Serial No Backplane AN", BRENQ_LINK_SPEED_20G}},
    {31, 0x0200'0000, {37, "KR 25gb", BRENQ_LINK_SPEED_25G}},
    {32, 0x0400'0000, {38, "CR 25gb", BRENQ_LINK_SPEED_25G}},
    {33, 0x0800'0000, {39, "SR 25gb", BRENQ_LINK_SPEED_25G}},
    {34, 0x1000'0000, {40, "LR 25gb", BRENQ_LINK_SPEED_25G}},
};

uint32_t Register(const LINK_MODE& mode) { return _VekRegisterLinkMode(mode.Code, mode.Name); }

// In the PHY's capabilities or its configuration.
template <typename Abilities>
bool Has(const Abilities& abilities, const PHY_TYPE& type) {
    // Type 30 is bit 30 of the first mask, and type 33 is bit 2 of the second.
    if (type.Number < kFirstExtendedType) return (abilities.phy_types >> type.Number & 1) != 0;
    return (abilities.extended_phy_types >> (type.Number - kFirstExtendedType) & 1) != 0;
}

// A type without a row adds nothing, so 0 can also mean that only such types are offered.
uint8_t SpeedsOfTypes(const brenq_phy_config& config) {
    uint8_t speeds = 0;
    for (const PHY_TYPE& type : kPhyTypes) {
        if (Has(config, type)) speeds |= type.Mode.Speeds;
    }
    return speeds;
}

// One bit for each type's number; 0 for a mode that is not known.
uint64_t TypesOfMode(uint32_t mode) {
    // The table holds only the reported code. Without this step the code that callers get from the
    // list of supported modes would be refused: 5 becomes 13, which finds type 1 and gives the
    // mask 0x2.
    if (mode == kBackplane1GbOffered.Code) mode = kBackplane1Gb.Code;
    uint64_t types = 0;
    for (const PHY_TYPE& type : kPhyTypes) {
        if (Register(type.Mode) == mode) types |= uint64_t{1} << type.Number;
    }
    return types;
}

VEK_STATUS ReadCapabilities(VEK_ADAPTER_HANDLE handle, brenq_phy_capabilities* capabilities) {
    return _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        return brenq_aq_get_phy_capabilities(_VekBrenqHw(handle), false, true, capabilities);
    });
}

}  // namespace

uint32_t _VekBrenqGetLinkMode(VEK_ADAPTER_HANDLE handle) {
    const uint32_t unknown = Register(kUnknown);
    if (_VekBrenqRefreshLinkInfo(handle) != BRENQ_SUCCESS) return unknown;
    // The type is looked up only after the refresh above succeeded; one that has no row is
    // reported as unknown.
    for (const PHY_TYPE& type : kPhyTypes) {
        if (type.Number == _VekBrenqHw(handle)->link.current.phy_type) return Register(type.Mode);
    }
    return unknown;
}

VEK_STATUS _VekBrenqSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    const uint64_t types = TypesOfMode(mode);
    // An unknown mode is refused before any command is sent to the firmware.
    if (types == 0) return VEK_INVALID_PARAMETER;
    if (_VekBrenqRefusesLinkSettings(handle)) return VEK_NOT_SUPPORTED_IN_MODE;

    brenq_phy_config config{};
    if (!_VekBrenqReadPhyConfiguration(handle, &config)) return VEK_ADMINQ_COMMAND_FAILED;
    // The remainder keeps bits 0 to 30, and the shift below moves bit 31 to bit 0 of the second
    // mask. For type 33 the first mask is 0 and the second is 4.
    config.phy_types = static_cast<uint32_t>(types % (uint64_t{1} << kFirstExtendedType));
    config.extended_phy_types = static_cast<uint8_t>(types >> kFirstExtendedType);
    // The last link settings may have left out the mode's speed.
    const uint8_t speeds = SpeedsOfTypes(config);
    // Speeds are added only when none of the configured ones fits the mode, so a narrower choice
    // survives: copper limited to 1 Gb/s stays so. A PHY set to 40 Gb/s that gets the mode "CR1
    // 10gb" ends with both speeds.
    if ((config.link_speeds & speeds) == 0) config.link_speeds |= speeds;
    // Has to follow the line above, which may just have added 1 Gb/s.
    if (_VekBrenqWithholds1Gb(handle)) config.link_speeds &= ~BRENQ_LINK_SPEED_1G;
    return _VekBrenqApplyPhyConfiguration(handle, config) ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
}

void _VekBrenqOfferTypesForSpeeds(VEK_ADAPTER_HANDLE handle, brenq_phy_config* config) {
    // One offered type that runs at one of the wanted speeds is enough to keep the present choice
    // of types.
    if ((SpeedsOfTypes(*config) & config->link_speeds) != 0) return;
    brenq_phy_capabilities capabilities{};
    // If the capabilities cannot be read, the configuration stays as it is and the caller applies
    // it so.
    if (ReadCapabilities(handle, &capabilities) != VEK_SUCCESS) return;
    // The table lacks the types without a mode, which are those of 1 Gb/s over fiber.
    if ((capabilities.link_speeds & config->link_speeds) == 0) return;
    // Offers every type that the PHY has, also those of other speeds; `link_speeds` still limits
    // what is used.
    config->phy_types = capabilities.phy_types;
    config->extended_phy_types = capabilities.extended_phy_types;
}

// No size is passed for `modes`: the caller's array must have room for all the codes that the
// table can yield. After a failure the count is 0.
VEK_STATUS _VekBrenqGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                         uint32_t* count) {
    *count = 0;
    brenq_phy_capabilities capabilities{};
    const VEK_STATUS status = ReadCapabilities(handle, &capabilities);
    if (status != VEK_SUCCESS) return status;

    for (const PHY_TYPE& type : kPhyTypes) {
        if (!Has(capabilities, type)) continue;
        const bool is_1gb = type.Mode.Code == kBackplane1Gb.Code;
        if (is_1gb && _VekBrenqWithholds1Gb(handle)) continue;
        // Only a repeat that follows directly is dropped, so the copper rows have to stay together
        // in the table. That is why 22 stands before 20: types 17, 18, 19 and 22 then give a
        // single code.
        const bool follows_copper = *count != 0 && modes[*count - 1] == kCopper.Code;
        if (type.Mode.Code == kCopper.Code && follows_copper) continue;
        modes[(*count)++] = Register(is_1gb ? kBackplane1GbOffered : type.Mode);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetSfpModuleType(VEK_ADAPTER_HANDLE handle, uint32_t* layers) {
    if (layers == nullptr) return VEK_INVALID_PARAMETER;
    *layers = 0;
    if (handle->MacType == VEK_MAC_BRENQ_DISCRETE && _VekBrenqHw(handle)->simulated_link) {
        return VEK_NOT_IMPLEMENTED;
    }
    brenq_phy_capabilities capabilities{};
    const VEK_STATUS status = ReadCapabilities(handle, &capabilities);
    if (status != VEK_SUCCESS) return status;
    for (const PHY_TYPE& type : kPhyTypes) {
        // Types with the same physical layer merge into one bit: 10 and 24 both give 0x8000.
        if (Has(capabilities, type)) *layers |= type.PhysicalLayer;
    }
    return VEK_SUCCESS;
}
