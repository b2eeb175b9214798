#include "link_mode.h"

#include <cstdio>
#include <cstring>

#include "inventory.h"
#include "metadata.h"
#include "vek/flash.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kPauseBeforeWritingMs = 100;

struct SELECTION {
    TULM_ADAPTER_LIST* List = nullptr;
    TULM_ADAPTER_NODE* Entry = nullptr;
    ZMU_ADAPTER_STRUCTURE Record = {};
};

ZMU_STATUS SelectAndParse(uint32_t index, SELECTION* selection) {
    const ZMU_STATUS status =
        ZmuSelectDevice(index, &selection->List, &selection->Entry, &selection->Record);
    if (status != ZMU_SUCCESS) return status;
    const bool parsed = ZmuParseAnvm(selection->Entry, &selection->Record) == ZMU_SUCCESS;
    return parsed ? ZMU_SUCCESS : ZMU_MODIFICATION_NOT_SUPPORTED;
}

bool IsFirstWordOf(const char* name, const char* word) {
    const size_t length = ZmuFirstWordLength(name);
    if (strlen(word) != length) return false;
    for (size_t i = 0; i < length; ++i) {
        if (RofToLower(name[i]) != RofToLower(word[i])) return false;
    }
    return true;
}

const ZMU_LINK_MODE_OPTION* FindOption(const ZMU_ADAPTER_STRUCTURE* record, const char* name) {
    for (uint32_t i = 0; i < record->OptionCount; ++i) {
        const ZMU_LINK_MODE_OPTION& option = record->Options[i];
        if (RofStrCmpNoCase(name, option.Name) == 0 || IsFirstWordOf(option.Name, name))
            return &option;
    }
    return nullptr;
}

// Only the checksum update takes a selection from the shadow RAM to the flash. Until then it reads
// as the current one, but a restart would lose it.
bool IsChangeUnfinished(VEK_ADAPTER_HANDLE handle) {
    return handle != nullptr && VekVerifyEepromChecksum(handle) == VEK_CHECKSUM_CALCULATION_FAILED;
}

// With the flash owned for writing.
ZMU_STATUS WriteSelection(VEK_ADAPTER_HANDLE handle, uint16_t code) {
    VekDelayMilliseconds(kPauseBeforeWritingMs);
    VekDebugPrint(VEK_TRACE_FRONT_END, "Write the new feature configuration to Shadow RAM.\n");
    VEK_NVM_FEATURE_CONFIG config = {ZMU_LINK_MODE_FEATURE, 0, code};
    const VEK_STATUS status = VekWriteNvmFeatureConfig(handle, &config, sizeof config, 1);
    if (ZmuFailed("VekWriteNvmFeatureConfig", status)) {
        return status == VEK_NOT_IMPLEMENTED ? ZMU_BASE_DRIVER_TOO_OLD
                                             : ZMU_MODIFICATION_NOT_SUPPORTED;
    }
    VekDebugPrint(VEK_TRACE_FRONT_END, "Update the Shadow RAM checksum (4 bytes)\n");
    const bool failed = ZmuFailed("VekUpdateEepromChecksum", VekUpdateEepromChecksum(handle));
    return failed ? ZMU_CANNOT_ACCESS_DEVICE : ZMU_SUCCESS;
}

ZMU_STATUS ChangeLinkMode(VEK_ADAPTER_HANDLE handle, const ZMU_ADAPTER_STRUCTURE* record,
                          const char* name, uint16_t code) {
    if (ZmuFailed("VekAcquireFlashOwnership",
                  VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE))) {
        return ZMU_CANNOT_ACCESS_DEVICE;
    }
    printf("\nChanging the configuration...\n");
    fflush(stdout);
    VekDebugPrint(VEK_TRACE_FRONT_END, "Begin QSFP+ link mode change from %s to %s\n",
                  ZmuGetCurrentLinkModeString(record), name);
    const ZMU_STATUS status = WriteSelection(handle, code);
    // The checksum update gives ownership back itself; this release then only warns.
    const VEK_STATUS released = VekReleaseFlashOwnership(handle);
    if (status != ZMU_SUCCESS) return status;
    return ZmuFailed("VekReleaseFlashOwnership", released) ? ZMU_CANNOT_ACCESS_DEVICE : ZMU_SUCCESS;
}

}  // namespace

ZMU_STATUS ZmuDisplayLinkModeInfo(uint32_t index) {
    ZmuTraceEntry();
    SELECTION selection;
    const ZMU_STATUS status = SelectAndParse(index, &selection);
    if (status == ZMU_SUCCESS) ZmuDisplaySupportedLinkModes(&selection.Record);
    ZmuReleaseDevice(&selection.List, selection.Entry, &selection.Record);
    return status;
}

ZMU_STATUS ZmuSetLinkMode(uint32_t index, const char* name) {
    ZmuTraceEntry();
    SELECTION selection;
    ZMU_STATUS status = SelectAndParse(index, &selection);
    if (status == ZMU_SUCCESS) status = ZmuIsLinkModeRefused(&selection.Record, name);
    if (status == ZMU_SUCCESS) {
        status = ZmuDeviceSetLinkMode(selection.Entry, selection.List, &selection.Record, name);
    }
    if (status == ZMU_MODE_NOT_SUPPORTED) ZmuDisplaySupportedLinkModes(&selection.Record);
    ZmuReleaseDevice(&selection.List, selection.Entry, &selection.Record);
    return status;
}

void ZmuDisplaySupportedLinkModes(const ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    printf("\nAdapter supports QSFP+ Configuration modification.\n");
    printf("Current Configuration: %s\n\n", ZmuGetCurrentLinkModeString(record));
    printf("Supported Configurations: \n");
    for (uint32_t i = 0; i < record->OptionCount; ++i) {
        const char* name = record->Options[i].Name;
        if (ZmuIsLinkModeRefused(record, name) == ZMU_SUCCESS) printf(" %s\n", name);
    }
    printf("\n");
}

ZMU_STATUS ZmuDeviceSetLinkMode(TULM_ADAPTER_NODE* entry, TULM_ADAPTER_LIST* list,
                                ZMU_ADAPTER_STRUCTURE* record, const char* name) {
    ZmuTraceEntry();
    // A first word can hide what makes the whole name refused.
    const ZMU_LINK_MODE_OPTION* option = FindOption(record, name);
    if (option == nullptr || ZmuIsLinkModeRefused(record, option->Name) != ZMU_SUCCESS) {
        return ZMU_MODE_NOT_SUPPORTED;
    }
    const VEK_ADAPTER_HANDLE handle = TulmGetAdapterHandle(entry);
    if (option->Code == record->CurrentCode && !IsChangeUnfinished(handle)) {
        printf("\nNo change needed.\n");
        return ZMU_SUCCESS;
    }

    if (handle == nullptr) return ZmuCannotAccess("TulmGetAdapterHandle");
    const ZMU_STATUS status = ChangeLinkMode(handle, record, name, option->Code);
    if (status != ZMU_SUCCESS) return status;
    record->CurrentCode = option->Code;
    printf("Done.\n");
    printf("Restart the system to apply the changes.\n");
    return ZMU_SUCCESS;
}
