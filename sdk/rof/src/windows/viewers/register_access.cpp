#include "windows/viewers/register_access.h"

#include <utility>

#include "vek/device.h"
#include "vek/operations.h"
#include "vek/pci.h"
#include "vek/pci_express.h"

namespace {

bool g_fields_run;

bool IsByMediaType(VEK_ADAPTER_HANDLE adapter) {
    return VekGetPhyType(adapter) == ROF_PHY_TYPE_BY_MEDIA_TYPE;
}

// The adapter refuses a device that it does not have, and would go on with the one selected before.
VEK_STATUS SelectDevice(const ROF_REGISTER_TARGET& target) {
    const VEK_STATUS status = VekSetMediaType(target.Adapter, target.Page);
    return target.Page == 0 && target.KeepsDeviceOn0 ? VEK_SUCCESS : status;
}

uint8_t I2CAddress() { return static_cast<uint8_t>(RofRegisterSelectors().I2CAddress); }

VEK_STATUS ReadConfig(const ROF_REGISTER_TARGET& target, uint32_t* value) {
    VEK_DEVICE_LOCATION location;
    const VEK_STATUS status = VekGetDeviceLocation(target.Adapter, &location);
    if (status != VEK_SUCCESS) return status;
    return target.Kind == ROF_REGISTER_PCI
               ? VekReadPciConfig32(location, target.Offset, value)
               : VekReadPciExpressConfig32(location, target.Offset, value);
}

VEK_STATUS WriteConfig(const ROF_REGISTER_TARGET& target, uint32_t value) {
    VEK_DEVICE_LOCATION location;
    const VEK_STATUS status = VekGetDeviceLocation(target.Adapter, &location);
    if (status != VEK_SUCCESS) return status;
    return target.Kind == ROF_REGISTER_PCI
               ? VekWritePciConfig32(location, target.Offset, value)
               : VekWritePciExpressConfig32(location, target.Offset, value);
}

VEK_STATUS ReadWord(const ROF_REGISTER_TARGET& target, uint16_t* word) {
    const auto& [adapter, kind, offset, page, keeps_device] = target;
    if (kind == ROF_REGISTER_EEPROM) return VekReadEeprom16(adapter, offset, word);
    if (kind == ROF_REGISTER_I2C) {
        return VekReadI2CCombined(adapter, static_cast<uint16_t>(offset), word, I2CAddress());
    }
    if (!IsByMediaType(adapter)) return VekReadPhyRegister16Ex(adapter, page, offset, word);
    const VEK_STATUS status = SelectDevice(target);
    return status == VEK_SUCCESS ? VekReadPhyRegister16(adapter, offset, word) : status;
}

// As RofWriteRegister.
VEK_STATUS WritePhy(const ROF_REGISTER_TARGET& target, uint16_t value, bool* page_selected) {
    const auto& [adapter, kind, offset, page, keeps_device] = target;
    if (IsByMediaType(adapter)) {
        const VEK_STATUS status = SelectDevice(target);
        return status == VEK_SUCCESS ? VekWritePhyRegister16(adapter, offset, value) : status;
    }
    const VEK_STATUS status = VekWritePhyRegister16Ex(adapter, page, offset, value);
    if (status != VEK_SUCCESS) return status;
    const auto reg = static_cast<uint16_t>(offset);
    *page_selected = VekFilterPhyRegisterValue(adapter, reg, &value) == 1;
    if (*page_selected) RofRegisterSelectors().PhyPage = value;
    return VEK_SUCCESS;
}

// An EEPROM without manageability areas answers as if they could not be read.
bool HasNoAreas(VEK_STATUS manageability) {
    return manageability == VEK_NOT_IMPLEMENTED || manageability == VEK_EEPROM_INDEX_BAD ||
           manageability == VEK_EEPROM_READ_FAILED ||
           manageability == VEK_CHECKSUM_CALCULATION_FAILED;
}

VEK_STATUS UpdateAreas(VEK_ADAPTER_HANDLE adapter) {
    VEK_STATUS status = VekUpdateManageabilityChecksums(adapter, nullptr, 0);
    // Once more, since a read that got lost answers the same.
    if (HasNoAreas(status)) status = VekUpdateManageabilityChecksums(adapter, nullptr, 0);
    return HasNoAreas(status) ? VEK_SUCCESS : status;
}

VEK_STATUS WriteEeprom(const ROF_REGISTER_TARGET& target, uint16_t word) {
    VEK_STATUS status = VekWriteEeprom16(target.Adapter, target.Offset, word);
    status = VekFirstFailure(status, UpdateAreas(target.Adapter));
    const VEK_STATUS own = VekUpdateEepromChecksum(target.Adapter);  // last: it covers the others
    return own != VEK_NOT_IMPLEMENTED ? VekFirstFailure(status, own) : status;
}

}  // namespace

ROF_REGISTER_SELECTORS& RofRegisterSelectors() {
    static ROF_REGISTER_SELECTORS selectors;
    return selectors;
}

void RofRunRegisterFields(ROF_CONTROL* first) {
    const bool outer = std::exchange(g_fields_run, true);
    RofRunControls(first);
    g_fields_run = outer;
}

ROF_KEPT_SELECTORS::ROF_KEPT_SELECTORS()
    : OpensOverFields(g_fields_run), Selectors(RofRegisterSelectors()) {}

ROF_KEPT_SELECTORS::~ROF_KEPT_SELECTORS() {
    if (!OpensOverFields) return;
    const uint16_t address = RofRegisterSelectors().PhyAddress;  // the adapter keeps it
    RofRegisterSelectors() = Selectors;
    RofRegisterSelectors().PhyAddress = address;
}

ROF_REGISTER_TARGET RofTargetOfRow(VEK_ADAPTER_HANDLE adapter, const ROF_REGISTER_ROW& row,
                                   ROF_REGISTER_KIND kind) {
    const ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    const bool mixed = kind == ROF_REGISTER_MIXED;
    return {.Adapter = adapter,
            .Kind = mixed ? row.Kind : kind,
            .Offset = row.Offset + selectors.OffsetBase,
            .Page = mixed || kind == ROF_REGISTER_MVRX ? row.Page : selectors.PhyPage,
            // A list begins with page 0. In a table, another row may have selected the device.
            .KeepsDeviceOn0 = !mixed};
}

uint32_t RofRegisterBits(ROF_REGISTER_KIND kind) {
    switch (kind) {
        case ROF_REGISTER_ANALOG:
            return 8;
        case ROF_REGISTER_PHY:
        case ROF_REGISTER_EEPROM:
        case ROF_REGISTER_I2C:
            return 16;
        case ROF_REGISTER_MAC:
        case ROF_REGISTER_MAC_SHORT:
        case ROF_REGISTER_INDIRECT:
        case ROF_REGISTER_MPHY:
        case ROF_REGISTER_PCI:
        case ROF_REGISTER_PCI_EXPRESS:
        case ROF_REGISTER_MVRX:
            return 32;
    }
    return 0;
}

VEK_STATUS RofReadRegister(const ROF_REGISTER_TARGET& target, uint32_t* value) {
    *value = 0;
    switch (target.Kind) {
        case ROF_REGISTER_MAC:
        case ROF_REGISTER_MAC_SHORT:
            return VekReadMacRegister32(target.Adapter, target.Offset, value);
        case ROF_REGISTER_INDIRECT:
            return VekReadIndirectRegister(target.Adapter, target.Offset, value);
        case ROF_REGISTER_MPHY:
            return VekReadMphyRegister(target.Adapter, target.Offset, value);
        case ROF_REGISTER_MVRX:
            return VekReadSbMvrxRegister(target.Adapter, target.Offset, target.Page, value);
        case ROF_REGISTER_PCI:
        case ROF_REGISTER_PCI_EXPRESS:
            return ReadConfig(target, value);
        case ROF_REGISTER_PHY:
        case ROF_REGISTER_EEPROM:
        case ROF_REGISTER_I2C: {
            uint16_t word = 0;
            const VEK_STATUS status = ReadWord(target, &word);
            *value = word;
            return status;
        }
        case ROF_REGISTER_ANALOG: {
            uint8_t byte = 0;
            const VEK_STATUS status =
                VekReadI2CBlock(target.Adapter, target.Page, target.Offset, &byte);
            *value = byte;
            return status;
        }
    }
    return VEK_INVALID_PARAMETER;
}

VEK_STATUS RofWriteRegister(const ROF_REGISTER_TARGET& target, uint32_t value,
                            bool* page_selected) {
    *page_selected = false;
    const VEK_ADAPTER_HANDLE adapter = target.Adapter;
    const auto word = static_cast<uint16_t>(value);
    switch (target.Kind) {
        case ROF_REGISTER_MAC:
        case ROF_REGISTER_MAC_SHORT:
            return VekWriteMacRegister32(adapter, target.Offset, value);
        case ROF_REGISTER_INDIRECT:
            return VekWriteIndirectRegister(adapter, target.Offset, value);
        case ROF_REGISTER_MPHY:
            return VekWriteMphyRegister(adapter, target.Offset, value, 0);
        case ROF_REGISTER_MVRX:
            return VekWriteSbMvrxRegister(adapter, target.Offset, target.Page, value);
        case ROF_REGISTER_PCI:
        case ROF_REGISTER_PCI_EXPRESS:
            return WriteConfig(target, value);
        case ROF_REGISTER_PHY:
            return WritePhy(target, word, page_selected);
        case ROF_REGISTER_EEPROM:
            return WriteEeprom(target, word);
        case ROF_REGISTER_I2C:
            return VekWriteI2CCombined(adapter, static_cast<uint16_t>(target.Offset), word,
                                       I2CAddress());
        case ROF_REGISTER_ANALOG:
            return VekWriteI2CBlock(adapter, target.Page, target.Offset,
                                    static_cast<uint8_t>(value));
    }
    return VEK_INVALID_PARAMETER;
}
