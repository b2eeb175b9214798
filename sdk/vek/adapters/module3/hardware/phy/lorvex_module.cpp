#include "module3/hardware/phy/lorvex_module.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/lorvex_api.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

// Bytes of the module's first page, by SFF-8472 and SFF-8436.
constexpr uint8_t IDENTIFIER = 0;
constexpr uint8_t IDENTIFIER_SFP = 0x03;
constexpr uint8_t IDENTIFIER_QSFP_PLUS = 0x0D;

constexpr uint8_t SFP_CODES_10G = 3;
constexpr uint8_t SFP_CODES_1G = 6;
constexpr uint8_t SFP_CABLE = 8;
constexpr uint8_t CABLE_PASSIVE = 1u << 2;
constexpr uint8_t CABLE_ACTIVE = 1u << 3;
constexpr uint8_t SFP_VENDOR = 37;
constexpr uint8_t SFP_CABLE_COMPLIANCE = 60;
constexpr uint8_t COMPLIANCE_LIMITING = 1u << 2;

constexpr uint8_t QSFP_CONNECTOR = 130;
constexpr uint8_t CONNECTOR_NOT_SEPARABLE = 0x23;
constexpr uint8_t QSFP_CODES_10G = 131;
constexpr uint8_t QSFP_CODES_1G = 134;
constexpr uint8_t QSFP_CABLE_LENGTH = 146;
constexpr uint8_t QSFP_TECHNOLOGY = 147;
constexpr BIT_FIELD TECHNOLOGY_TRANSMITTER = Bits(7, 4);
constexpr uint8_t QSFP_VENDOR = 165;

// Bits of the compliance codes.
constexpr uint8_t CODE_40G_ACTIVE_CABLE = 1u << 0;  // these two on QSFP+ only
constexpr uint8_t CODE_40GBASE_CR4 = 1u << 3;
constexpr uint8_t CODE_10GBASE_SR = 1u << 4;
constexpr uint8_t CODE_10GBASE_LR = 1u << 5;
constexpr uint8_t CODE_10GBASE_ER = 1u << 7;  // on SFP+ only
constexpr uint8_t CODE_1000BASE_SX = 1u << 0;
constexpr uint8_t CODE_1000BASE_LX = 1u << 1;
constexpr uint8_t CODE_1000BASE_T = 1u << 3;

constexpr uint16_t CAPABILITY_ANY_MODULE = 1u << 0;
constexpr uint16_t SCRIPT_LIST_POINTER = 0x2B;
constexpr uint16_t END_OF_LIST = 0xFFFF;

struct CODES {
    uint8_t Fast = 0;  // 10 and 40 Gb/s
    uint8_t Slow = 0;  // 1 Gb/s
};

bool ReadByte(lorvex_hw* hw, uint8_t offset, uint8_t* value) {
    return hw->phy.ops.read_i2c_eeprom(hw, offset, value) == LORVEX_SUCCESS;
}

uint8_t ByteOrZero(lorvex_hw* hw, uint8_t offset) {
    uint8_t value = 0;
    return ReadByte(hw, offset, &value) ? value : 0;
}

bool ReadVendor(lorvex_hw* hw, uint8_t offset, uint32_t* oui) {
    *oui = 0;
    for (uint8_t i = 0; i < 3; ++i) {
        uint8_t byte = 0;
        if (!ReadByte(hw, offset + i, &byte)) return false;
        *oui = (*oui | byte) << 8;
    }
    return true;
}

bool IsSrOrLr(CODES codes) { return codes.Fast & (CODE_10GBASE_SR | CODE_10GBASE_LR); }

uint32_t ForThisPort(const lorvex_hw* hw, uint32_t type_on_port_0) {
    return hw->bus.lan_id == 0 ? type_on_port_0 : type_on_port_0 + 1;
}

void NoteModule(lorvex_hw* hw, uint32_t module_type, CODES codes) {
    if (module_type != hw->phy.module_type) hw->phy.module_setup_pending = true;
    hw->phy.module_type = module_type;
    hw->phy.dual_speed_fiber =
        ((codes.Slow & CODE_1000BASE_SX) && (codes.Fast & CODE_10GBASE_SR)) ||
        ((codes.Slow & CODE_1000BASE_LX) && (codes.Fast & CODE_10GBASE_LR));
}

lorvex_status Absent(lorvex_hw* hw) {
    hw->phy.module_type = LORVEX_MODULE_ABSENT;
    return LORVEX_FAIL_MODULE_ABSENT;
}

// The next identification of the PHY starts over.
lorvex_status Unreadable(lorvex_hw* hw) {
    hw->phy.id = 0;
    hw->phy.type = LORVEX_PHY_UNKNOWN;
    return Absent(hw);
}

// An nl PHY is on the board, whatever happens in the cage behind it.
lorvex_status SfpUnreadable(lorvex_hw* hw) {
    return hw->phy.type == LORVEX_PHY_NL ? Absent(hw) : Unreadable(hw);
}

lorvex_status Unsupported(lorvex_hw* hw) {
    hw->phy.type = LORVEX_PHY_MODULE_UNSUPPORTED;
    return LORVEX_FAIL_MODULE_UNSUPPORTED;
}

bool BoardTakesAnyModule(lorvex_hw* hw) {
    uint16_t capabilities = 0;
    return lorvex_get_device_caps(hw, &capabilities) == LORVEX_SUCCESS &&
           (capabilities & CAPABILITY_ANY_MODULE);
}

lorvex_status JudgeUntested(lorvex_hw* hw, const char* refusal,
                            const char* function = __builtin_FUNCTION()) {
    if (!hw->accept_untested_modules) return lorvex_fail(Unsupported(hw), refusal, function);
    lorvex_trace(
        "WARNING: Tavro (R) Network Connections are quality tested using Tavro (R) Ethernet "
        "Optics. Using untested modules is not supported and may cause unstable operation or "
        "damage to the module or the adapter. Tavro Corporation is not responsible for any harm "
        "caused by using untested modules.",
        function);
    return LORVEX_SUCCESS;
}

uint32_t FirstGenerationModuleType(CODES codes, uint8_t cable) {
    if (cable & CABLE_PASSIVE) return LORVEX_MODULE_V128_PASSIVE;
    if (codes.Fast & CODE_10GBASE_SR) return LORVEX_MODULE_V128_SR;
    if (codes.Fast & CODE_10GBASE_LR) return LORVEX_MODULE_V128_LR;
    return LORVEX_MODULE_UNKNOWN;
}

// LORVEX_MODULE_ABSENT: a further byte could not be read.
uint32_t SfpModuleType(lorvex_hw* hw, CODES codes, uint8_t cable) {
    if (hw->mac.type == lorvex_mac_V128) return FirstGenerationModuleType(codes, cable);
    if (cable & CABLE_PASSIVE) return ForThisPort(hw, LORVEX_MODULE_PASSIVE_PORT0);
    if (cable & CABLE_ACTIVE) {
        uint8_t compliance = 0;
        if (!ReadByte(hw, SFP_CABLE_COMPLIANCE, &compliance)) return LORVEX_MODULE_ABSENT;
        return compliance & COMPLIANCE_LIMITING ? ForThisPort(hw, LORVEX_MODULE_ACTIVE_PORT0)
                                                : LORVEX_MODULE_UNKNOWN;
    }
    if (IsSrOrLr(codes)) return ForThisPort(hw, LORVEX_MODULE_SR_LR_PORT0);
    if (codes.Fast & CODE_10GBASE_ER) return ForThisPort(hw, LORVEX_MODULE_ER_PORT0);
    if (codes.Slow & CODE_1000BASE_T) return ForThisPort(hw, LORVEX_MODULE_1G_T_PORT0);
    if (codes.Slow & CODE_1000BASE_SX) return ForThisPort(hw, LORVEX_MODULE_1G_SX_PORT0);
    if (codes.Slow & CODE_1000BASE_LX) return ForThisPort(hw, LORVEX_MODULE_1G_LX_PORT0);
    return LORVEX_MODULE_UNKNOWN;
}

uint32_t SfpPhyType(uint32_t oui, uint8_t cable, uint32_t type_so_far) {
    switch (oui) {
        case VEK_PHY_ID_MODULE_00176A:
            return LORVEX_PHY_SFP_00176A;
        case VEK_PHY_ID_MODULE_OWN:
            return LORVEX_PHY_SFP_OWN;
        case VEK_PHY_ID_MODULE_004076:
            return cable & CABLE_PASSIVE ? LORVEX_PHY_SFP_PASSIVE_004076 : type_so_far;
        case VEK_PHY_ID_MODULE_009065:
            return cable & CABLE_ACTIVE ? LORVEX_PHY_SFP_ACTIVE_009065 : LORVEX_PHY_SFP_009065;
    }
    if (cable & CABLE_PASSIVE) return LORVEX_PHY_SFP_PASSIVE_OTHER;
    return cable & CABLE_ACTIVE ? LORVEX_PHY_SFP_ACTIVE_OTHER : LORVEX_PHY_SFP_OTHER;
}

// Cables that are older than their compliance code are known by their build.
bool IsActiveQsfpCable(lorvex_hw* hw, CODES codes) {
    if (codes.Fast & CODE_40G_ACTIVE_CABLE) return true;
    const uint8_t connector = ByteOrZero(hw, QSFP_CONNECTOR);
    const uint8_t length = ByteOrZero(hw, QSFP_CABLE_LENGTH);
    uint8_t technology = 0;
    return ReadByte(hw, QSFP_TECHNOLOGY, &technology) && connector == CONNECTOR_NOT_SEPARABLE &&
           length != 0 && GetBits(technology, TECHNOLOGY_TRANSMITTER) == 0;
}

uint32_t OpticalLayer(CODES codes) {
    if (codes.Fast & CODE_10GBASE_SR) return LORVEX_LAYER_10GBASE_SR;
    if (codes.Fast & CODE_10GBASE_LR) return LORVEX_LAYER_10GBASE_LR;
    if (codes.Slow & CODE_1000BASE_T) return LORVEX_LAYER_1000BASE_T;
    if (codes.Slow & CODE_1000BASE_SX) return LORVEX_LAYER_1000BASE_SX;
    return LORVEX_LAYER_NONE;
}

// On each port, all modules but passive cables share the script of the SR and LR optics.
uint32_t ScriptKey(uint32_t module_type) {
    if (module_type < LORVEX_MODULE_ACTIVE_PORT0 || module_type > LORVEX_MODULE_ER_PORT1) {
        return module_type;
    }
    return LORVEX_MODULE_SR_LR_PORT0 + (module_type - LORVEX_MODULE_ACTIVE_PORT0) % 2;
}

}  // namespace

lorvex_status lorvex_identify_module_generic(lorvex_hw* hw) {
    VekTraceEntry();
    switch (hw->mac.ops.get_media_type(hw)) {
        case LORVEX_MEDIA_FIBER:
            return lorvex_identify_sfp_module_generic(hw);
        case LORVEX_MEDIA_FIBER_QSFP:
            return lorvex_identify_qsfp_module_generic(hw);
    }
    return Absent(hw);
}

lorvex_status lorvex_identify_sfp_module_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_info& phy = hw->phy;
    if (hw->mac.ops.get_media_type(hw) != LORVEX_MEDIA_FIBER) return Absent(hw);
    hw->mac.ops.set_lan_id(hw);

    uint8_t identifier = 0;
    if (!ReadByte(hw, IDENTIFIER, &identifier)) return SfpUnreadable(hw);
    if (identifier != IDENTIFIER_SFP) return Unsupported(hw);

    CODES codes;
    uint8_t cable = 0;
    if (!ReadByte(hw, SFP_CODES_1G, &codes.Slow) || !ReadByte(hw, SFP_CODES_10G, &codes.Fast) ||
        !ReadByte(hw, SFP_CABLE, &cable)) {
        return SfpUnreadable(hw);
    }
    const uint32_t module_type = SfpModuleType(hw, codes, cable);
    if (module_type == LORVEX_MODULE_ABSENT) return SfpUnreadable(hw);
    NoteModule(hw, module_type, codes);

    if (phy.type != LORVEX_PHY_NL) {
        phy.id = identifier;
        uint32_t oui = 0;
        if (!ReadVendor(hw, SFP_VENDOR, &oui)) return SfpUnreadable(hw);
        phy.type = SfpPhyType(oui, cable, phy.type);
    }

    const bool accepted =
        (cable & (CABLE_PASSIVE | CABLE_ACTIVE)) || hw->mac.type == lorvex_mac_V128 ||
        BoardTakesAnyModule(hw) ||
        (module_type >= LORVEX_MODULE_1G_T_PORT0 && module_type <= LORVEX_MODULE_ER_PORT1) ||
        phy.type == LORVEX_PHY_SFP_OWN;
    return accepted ? LORVEX_SUCCESS : JudgeUntested(hw, "SFP+ module not supported");
}

lorvex_status lorvex_identify_qsfp_module_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_info& phy = hw->phy;
    if (hw->mac.ops.get_media_type(hw) != LORVEX_MEDIA_FIBER_QSFP) return Absent(hw);
    hw->mac.ops.set_lan_id(hw);

    uint8_t identifier = 0;
    if (!ReadByte(hw, IDENTIFIER, &identifier)) return Unreadable(hw);
    if (identifier != IDENTIFIER_QSFP_PLUS) return Unsupported(hw);
    phy.id = identifier;

    CODES codes;
    if (!ReadByte(hw, QSFP_CODES_10G, &codes.Fast) || !ReadByte(hw, QSFP_CODES_1G, &codes.Slow)) {
        return Unreadable(hw);
    }
    uint32_t module_type = LORVEX_MODULE_SR_LR_PORT0;
    if (codes.Fast & CODE_40GBASE_CR4) {
        phy.type = LORVEX_PHY_QSFP_PASSIVE;
        module_type = LORVEX_MODULE_PASSIVE_PORT0;
    } else if (!IsSrOrLr(codes)) {
        if (!IsActiveQsfpCable(hw, codes)) return Unsupported(hw);
        phy.type = LORVEX_PHY_QSFP_ACTIVE;
        module_type = LORVEX_MODULE_ACTIVE_PORT0;
    }
    NoteModule(hw, ForThisPort(hw, module_type), codes);
    if (!IsSrOrLr(codes)) return LORVEX_SUCCESS;

    uint32_t oui = 0;
    if (!ReadVendor(hw, QSFP_VENDOR, &oui)) return Unreadable(hw);
    phy.type = oui == VEK_PHY_ID_MODULE_OWN ? LORVEX_PHY_QSFP_OWN : LORVEX_PHY_QSFP_OTHER;
    const bool accepted = BoardTakesAnyModule(hw) || phy.type == LORVEX_PHY_QSFP_OWN;
    return accepted ? LORVEX_SUCCESS : JudgeUntested(hw, "QSFP module not supported");
}

uint32_t lorvex_get_supported_phy_sfp_layer_generic(lorvex_hw* hw) {
    VekTraceEntry();
    (void)hw->phy.ops.identify_sfp(hw);
    if (hw->phy.module_type == LORVEX_MODULE_ABSENT) return LORVEX_LAYER_NONE;
    switch (hw->phy.type) {
        case LORVEX_PHY_SFP_PASSIVE_004076:
        case LORVEX_PHY_SFP_PASSIVE_OTHER:
        case LORVEX_PHY_QSFP_PASSIVE:
            return LORVEX_LAYER_PASSIVE_CABLE;
        case LORVEX_PHY_SFP_ACTIVE_OTHER:
        case LORVEX_PHY_SFP_ACTIVE_009065:
        case LORVEX_PHY_QSFP_ACTIVE:
            return LORVEX_LAYER_ACTIVE_CABLE;
        case LORVEX_PHY_QSFP_OWN:
        case LORVEX_PHY_QSFP_OTHER:
            return OpticalLayer({.Fast = ByteOrZero(hw, QSFP_CODES_10G)});
        case LORVEX_PHY_SFP_00176A:
        case LORVEX_PHY_SFP_009065:
        case LORVEX_PHY_SFP_OTHER:
        case LORVEX_PHY_SFP_OWN: {
            const uint8_t slow = ByteOrZero(hw, SFP_CODES_1G);
            return OpticalLayer({.Fast = ByteOrZero(hw, SFP_CODES_10G), .Slow = slow});
        }
    }
    return LORVEX_LAYER_NONE;
}

lorvex_status lorvex_get_sfp_init_sequence_offsets(lorvex_hw* hw, uint16_t* list_offset,
                                                   uint16_t* data_offset) {
    VekTraceEntry();
    const uint32_t module_type = hw->phy.module_type;
    if (module_type == LORVEX_MODULE_UNKNOWN) return LORVEX_FAIL_MODULE_UNSUPPORTED;
    if (module_type == LORVEX_MODULE_ABSENT) return LORVEX_FAIL_MODULE_ABSENT;
    if (hw->device_id == VEK_DEVICE_V128_P1 && module_type == LORVEX_MODULE_V128_PASSIVE) {
        return LORVEX_FAIL_MODULE_UNSUPPORTED;
    }
    if (lorvex_read_word_traced(hw, SCRIPT_LIST_POINTER, list_offset) != LORVEX_SUCCESS ||
        lorvex_is_pointer_unset(*list_offset)) {
        return LORVEX_FAIL_MODULE_SEQUENCE_MISSING;
    }

    // A list without an end runs into the end of the EEPROM, where the read fails.
    for (++*list_offset;; *list_offset += 2) {
        uint16_t listed = 0;
        if (lorvex_read_word_traced(hw, *list_offset, &listed) != LORVEX_SUCCESS)
            return LORVEX_FAIL_PHY;
        if (listed == ScriptKey(module_type)) break;
        if (listed == END_OF_LIST) {
            return lorvex_fail(LORVEX_FAIL_MODULE_UNSUPPORTED, "No matching SFP+ module found");
        }
    }
    if (lorvex_read_word_traced(hw, ++*list_offset, data_offset) != LORVEX_SUCCESS)
        return LORVEX_FAIL_PHY;
    if (!lorvex_is_pointer_unset(*data_offset)) return LORVEX_SUCCESS;
    return lorvex_fail(LORVEX_FAIL_MODULE_UNSUPPORTED, "SFP+ module not supported");
}
