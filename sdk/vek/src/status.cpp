/*
 * Makes status codes and finds the text for them in one table of fixed size. The table starts with
 * the built-in rows, and VekRegisterStatus adds others behind them while the program runs. Writers
 * and readers share it without a lock: rows are filled from the front, are not freed and keep
 * their code, so a search may stop at the first free row. Success and VEK_INVALID_PARAMETER are
 * answered without the table.
 */
#include "vek/status.h"

namespace {

// Room for the built-in rows and for those registered later together. The table does not grow.
constexpr uint32_t kRowCount = 1000;
// Bits 27, 22 and 21, set in each code that VekMakeStatusCode builds.
constexpr uint32_t kFixedBits = 0x0860'0000;

// A row is free while its code is 0. Rows are only ever added, at the lowest free index.
struct STATUS_ROW {
    // Goes from 0 to a code once and then stays, which is what lets others read it without a lock.
    uint32_t Code;
    // The pointer is stored and not the characters, so a registered text has to live as long as
    // someone may look it up. It can be null for a row that has its code already.
    const char* Text;
};

// Rows not listed here are zero and therefore free. A listed row must not have the code 0, or each
// search would end there and miss all the rows behind it. Of two rows with the same code only the
// first would be found; apart from that the order has no effect on the result.
STATUS_ROW VEK_STATUS_TEXT_TABLE[kRowCount] = {
    {VEK_NOT_ENOUGH_SPACE, "Not enough space"},
    {VEK_NOT_IMPLEMENTED, "Not Implemented"},
    {VEK_TIMEOUT, "Timeout Error"},
    {VEK_NOT_ENABLED, "Feature not enabled in HW"},
    {VEK_CONFIGURATION_FAILED, "Configuration failed"},
    {VEK_NOT_SUPPORTED_IN_MODE, "Feature is not supported in current mode"},
    {VEK_STATUS_NOT_SET, "Status not set"},
    {VEK_ADMINQ_INITIALIZATION_FAILED, "Admin Queue initialization failed"},
    {VEK_ADMINQ_ALREADY_INITIALIZED, "Admin Queue is already initialized"},
    {VEK_ADMINQ_COMMAND_FAILED, "Admin Queue command failed"},
    {VEK_ADMINQ_SEND_FAILED, "Send Admin Queue command failed"},
    {VEK_ADMINQ_TIMEOUT, "Admin Queue command timeout"},
    {VEK_ADMINQ_API_UNSUPPORTED, "Admin Queue API version is not supported by this software"},
    {VEK_TOOLS_ADMINQ_IN_USE, "Tools Admin Queue initialization failed. Queue may be in use"},
    {VEK_INITIALIZATION_FAILED, "Initialization Failed"},
    {VEK_IO_FAILURE, "IO Failure"},
    {VEK_MAP_ADDRESS_IN_USE, "Memory Map Address In Use"},
    {VEK_MEMORY_MAPPING_FAILED, "Memory Mapping Failed"},
    {VEK_ADDRESS_NOT_MAPPED, "Memory Map Address Not Mapped"},
    {VEK_INVALID_IRQ_VECTOR, "Invalid IRQ Vector"},
    {VEK_IRQ_VECTOR_INIT_FAILED, "IRQ Vector Init Failed"},
    {VEK_SPINLOCK_FAILURE, "Spinlock Failure"},
    {VEK_ACCESS_DENIED, "Access Denied"},
    {VEK_NO_DEBUG_PRINT_SUPPORT, "No Debug Print Support"},
    {VEK_DEBUG_PRINT_FAILED, "Debug Print Failed"},
    {VEK_TIMER_CALLBACK_FAILED, "Timer Callback Failed"},
    {VEK_NO_MEMORY_RESOURCES, "No PCI memory resources assigned by BIOS or OS!"},
    {VEK_INCORRECT_OS, "Incorrect OS"},
    {VEK_DEBUG_STACK_FULL, "Debug Stack Space Is Full"},
    {VEK_THREAD_CREATION_FAILED, "Failed to Create Thread"},
    {VEK_INITIALIZATION_NEEDS_UNLOAD, "Initialization Failed. Please unload device driver"},
    {VEK_DRIVERLESS_INITIALIZATION_FAILED,
     "Initialization in DLM Failed. Not capable device driver"},
    {VEK_BASE_DRIVER_NOT_UNLOADED, "Base driver cannot be unloaded."},
    {VEK_DRIVER_IN_USE, "Driver is already in use."},
    {VEK_BASE_DRIVER_NOT_LOADED, "Base driver cannot be loaded."},
    {VEK_INVALID_PCI_SLOT, "Invalid PCI Slot"},
    {VEK_PCI_CONFIG_NOT_AVAILABLE, "PCI Config is not available"},
    {VEK_NOT_A_PCI_SLOT, "Not a valid PCI slot"},
    {VEK_INVALID_BUS, "Invalid bus"},
    {VEK_PCI_CAPABILITY_NOT_FOUND, "PCI Capability not found"},
    {VEK_DRIVER_CALL_FAILED, "IO Driver Call failed"},
    {VEK_NO_USABLE_DMA_CONFIGURATION, "No usable DMA configuration"},
    {VEK_PCI_DEVICE_IN_D3_STATE, "PCI Device in D3 state"},
    {VEK_MVRX_ACCESS_FAILED, "MVRX access failed"},
    {VEK_DEVICE_LIST_UNREADABLE, "Cannot read device list"},
    {VEK_INVALID_HANDLE, "Adapter handle is invalid"},
    {VEK_ADAPTER_INITIALIZATION_FAILED, "Adapter initialization failed"},
    {VEK_ADAPTER_START_REQUIRED, "Adapter start required for this operation"},
    {VEK_ADAPTER_STOP_FAILED, "Adapter stop failed"},
    {VEK_ADAPTER_RESET_FAILED, "Adapter reset failed"},
    {VEK_INVALID_MAC_REGISTER, "Invalid MAC register"},
    {VEK_INVALID_PHY_REGISTER, "Invalid PHY register"},
    {VEK_NO_LINK, "Adapter has no link"},
    {VEK_NO_EEPROM, "Adapter has no EEPROM"},
    {VEK_EEPROM_INDEX_BAD, "EEPROM index is bad or out of range"},
    {VEK_EEPROM_IMAGE_BAD, "EEPROM image is bad"},
    {VEK_EEPROM_WRITE_FAILED, "EEPROM write failure"},
    {VEK_NO_FLASH, "Flash does not exist"},
    {VEK_FLASH_ID_UNKNOWN, "Flash ID is unknown"},
    {VEK_FLASH_INDEX_BAD, "Flash index is bad or out of range"},
    {VEK_FLASH_IMAGE_BAD, "Flash image is bad"},
    {VEK_HANDLE_IN_USE, "Adapter handle is in use"},
    {VEK_ALLOCATION_FAILED, "Resource allocation failed"},
    {VEK_RESOURCE_UNAVAILABLE, "Resource is unavailable"},
    {VEK_DRIVER_CONNECTION_FAILED, "Connection to driver failed"},
    {VEK_INVALID_DRIVER_HANDLE, "Invalid Driver Handle"},
    {VEK_IOCTL_FAILED, "IOCTL to driver failed"},
    {VEK_IOCTL_FUNCTION_INVALID, "IOCTL to invalid function ID"},
    {VEK_HARDWARE_FAILURE, "Hardware Failure"},
    {VEK_ADAPTER_IN_USE, "Adapter is already in use"},
    {VEK_EEPROM_SIZE_INCORRECT, "EEPROM size is incorrect"},
    {VEK_HOST_INTERFACE_COMMAND_FAILURE, "Host interface command failure"},
    {VEK_EEPROM_SIZE_WRITE_FAILED, "Writing of EEPROM size failed"},
    {VEK_MODULE_SIGNATURE_INVALID, "Module does not contain validity signature"},
    {VEK_WRONG_MODULE_FOR_DEVICE, "This module does not support this device"},
    {VEK_OS_DRIVER_UNLOAD_REQUIRED, "OS Device driver must be unloaded for this operation"},
    {VEK_OS_DRIVER_RELOAD_FAILED, "The OS device driver could not be reloaded"},
    {VEK_PACKET_TOO_LARGE, "The packet size is too large for this adapter"},
    {VEK_NO_RECEIVE_PENDING, "No receive is pending"},
    {VEK_TRANSMIT_TIMEOUT, "Transmit packet timed out"},
    {VEK_FLASH_ERASE_FAILED, "Flash could not be erased"},
    {VEK_FEATURE_NOT_SUPPORTED, "The adapter does not support this feature"},
    {VEK_HEAD_WRITEBACK_FAILED, "Head Writeback failed"},
    {VEK_ADAPTER_IN_USE_FOR_ISCSI, "Adapter is in use for iSCSI and cannot be initialized"},
    {VEK_EEPROM_READ_FAILED, "Failed to read EEPROM or EEPROM image."},
    {VEK_CHECKSUM_CALCULATION_FAILED, "Failed to calculate Manageability CRC/Checksum."},
    {VEK_ASF1_CRC_BAD, "ASF1 CRC validation failed."},
    {VEK_ASF2_CHECKSUM_BAD, "ASF2 Checksum validation failed."},
    {VEK_MANAGEABILITY_CHECKSUM_FAILED, "Failed to calculate Manageability CRC/Checksum."},
    {VEK_ALLOCATED_LESS_THAN_REQUESTED,
     "Resource allocation succeeded but allocated less than requested."},
    {VEK_REGISTER_TEST_FAILED, "The register test for some value failed."},
    {VEK_NO_TIMESTAMP, "No timestamp found"},
    {VEK_FLASH_NOT_MAPPED, "Flash is not mapped in the memory BAR"},
    {VEK_HMC_NOT_INITIALIZED, "HMC is not initialized"},
    {VEK_HMC_PAGE_NOT_ALLOCATED, "Requested HMC page is not allocated"},
    {VEK_HMC_PAGE_NOT_VALID, "Requested HMC page is not marked valid"},
    {VEK_FLASH_REGION_PROTECTED, "Flash region protected"},
    {VEK_FLASH_REGION_EMPTY, "Flash region empty"},
    {VEK_EEPROM_MERGE_FAILED, "Cannot merge EEPROM images"},
    {VEK_SHADOW_RAM_POINTERS_CORRUPT, "Pointers in Shadow RAM are corrupted"},
    {VEK_IMAGE_AUTHENTICATION_FAILED, "FLASHimage authentication failed"},
    {VEK_FIRMWARE_AUTHENTICATION_FAILED,
     "Current firmware authentication failed - try performing full power cycle"},
    {VEK_FIRMWARE_AUTHENTICATION_TIMEOUT, "Firmware authentication timeout"},
    {VEK_MPHY_READ_FAILED, "mPHY reading failed"},
    {VEK_MPHY_WRITE_FAILED, "mPHY writing failed"},
    {VEK_READ_ONLY_WORD, "Attempt to write RO word failed"},
    {VEK_FLASH_TOO_SMALL, "Flash device is too small for this image"},
    {VEK_ALT_RAM_READ_FAILED, "AltRAM read failed"},
    {VEK_ALT_RAM_WRITE_FAILED, "AltRAM write failed"},
    {VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED, "Failed to calculate Firmware CRC/Checksum."},
    {VEK_FIRMWARE_CHECKSUM_BAD, "Firmware Checksum validation failed."},
    {VEK_OTHER_UPDATE_IN_PROGRESS,
     "Different instance of image update in progress, retry again later or try performing full "
     "power cycle"},
    {VEK_FLASH_BUSY, "Flash is busy."},
    {VEK_FLASH_READ_ACTIVE, "Flash reading process is active."},
    {VEK_FLASH_WRITE_ACTIVE, "Flash writing process is active."},
    {VEK_UNKNOWN_BASE_DRIVER_NAME, "Unknown base driver name"},
    {VEK_BASE_DRIVER_VERSION_NOT_FOUND, "Base driver version not found"},
    {VEK_BASE_DRIVER_NOT_FOUND, "Base driver not found"},
    {VEK_FLASH_WRITE_FAILED, "Flash write failed"},
    {VEK_FLASH_READ_FAILED, "Flash read failed"},
    {VEK_FLASH_CHIP_NOT_SUPPORTED, "Flash chip is not supported with this function"},
    {VEK_REGISTERS_UNREACHABLE, "Cannot access to registers"},
    {VEK_BAR_UNREADABLE, "Cannot read BAR address"},
    {VEK_NVM_UPDATE_FAILED, "NVM Image/Module update failed."},
    {VEK_RSDP_NOT_FOUND, "RSDP BIOS Table was not found"},
    {VEK_ACPI_TABLE_NOT_FOUND, "ACPI BIOS Table was not found"},
    {VEK_PCIE_TABLE_NOT_FOUND, "PCIE BIOS Table was not found"},
    {VEK_QUEUE_DISABLE_FAILED, "Failed to disable the queue"},
    {VEK_QUEUE_ENABLE_FAILED, "Failed to enable the queue"},
    {VEK_PROTECTION_DOMAIN_MISMATCH, "Protection Domain Mismatch"},
    {VEK_OTP_NOT_UPDATABLE, "OTP can't be updated"},
    {VEK_OTP_ACCESS_FAILED, "OTP access failed."},
    {VEK_SFP_EEPROM_ACCESS_FAILED, "SFP EEPROM access failed."},
    {VEK_ICSP_NOT_ENABLED, "ICSP Protocol is not enabled."},
    {VEK_UNKNOWN_MICROCONTROLLER, "Unknown Microcontroller Device ID."},
    {VEK_PHY_MODE_NOT_SUPPORTED, "Current PHY mode is not supported."},
    {VEK_HOST_INTERFACE_SEND_FAILED, "Host interface send command failed"},
};

}  // namespace

// Packs severity into bits 30 and 31, component from bit 16 up and number below it, and registers
// the text along with the code. Severity 3, component 2 and number 5 give 0xC862'0005. The parts
// are not masked: a number above 0xFFFF would run into the component, and a component above 31
// into the fixed bits. Of the severity only the low two bits survive the shift.
VEK_STATUS VekMakeStatusCode(uint32_t severity, uint32_t component, uint32_t number,
                             const char* text) {
    // The component does not matter here, and the text is dropped. Severity 0 with another number
    // is an ordinary code and gets a row.
    if (severity == 0 && number == 0) return VEK_SUCCESS;
    return VekRegisterStatus(VEK_STATUS{severity << 30 | kFixedBits | component << 16 | number},
                             text);
}

// Test workers register codes while others look them up. A row is claimed by its code; its text
// follows a moment later, and the first one given stays.
VEK_STATUS VekRegisterStatus(VEK_STATUS status, const char* text) {
    // Success takes no row, since VekGetStatusText answers it before it searches.
    if (status == VEK_SUCCESS) return status;
    // Starts at the front each time and passes a row only after seeing another code in it. Two
    // threads that register the same code therefore meet at the same row and do not fill two. If
    // the table is full, the loop ends without a row and the code is returned all the same, only
    // without a text.
    for (STATUS_ROW& row : VEK_STATUS_TEXT_TABLE) {
        uint32_t code = __atomic_load_n(&row.Code, __ATOMIC_ACQUIRE);
        // Only one thread can turn the 0 into a code. For a thread that comes too late, the
        // exchange puts the winner's code into the local variable, and the next line compares that
        // one.
        const bool claimed =
            code == 0 && __atomic_compare_exchange_n(&row.Code, &code, status, false,
                                                     __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE);
        // Goes on to the text also when the row already had this code, whether from an earlier
        // call or from a thread that was faster just now.
        if (!claimed && code != status) continue;
        const char* none = nullptr;
        // Stores the text only while there is none, so built-in texts cannot be replaced. A code
        // registered with a null text stays open for a later call that brings one. The release
        // order makes the characters visible to a reader that loads the pointer with acquire.
        __atomic_compare_exchange_n(&row.Text, &none, text, false, __ATOMIC_ACQ_REL,
                                    __ATOMIC_ACQUIRE);
        break;
    }
    return status;
}

// Gives null for a code without a row, and also for a row whose text has not been stored yet.
// Callers that print the result directly should use VekDescribeStatus.
const char* VekGetStatusText(VEK_STATUS status) {
    if (status == VEK_SUCCESS) return "Success";
    // Answered ahead of the table, so a text registered for this code would not be shown.
    if (status == VEK_INVALID_PARAMETER) return "A parameter was invalid";
    for (const STATUS_ROW& row : VEK_STATUS_TEXT_TABLE) {
        const uint32_t code = __atomic_load_n(&row.Code, __ATOMIC_ACQUIRE);
        // Rows are claimed at the lowest free index, so nothing can follow a free one. A code
        // registered at this very moment may be missed, which gives the same answer as asking a
        // little earlier.
        if (code == 0) break;
        // Pairs with the exchange in VekRegisterStatus that stores the text after the code.
        if (code == status) return __atomic_load_n(&row.Text, __ATOMIC_ACQUIRE);
    }
    return nullptr;
}

// Replaces a missing text with a fixed one, so the result can go straight into a %s, as
// VekPlayRegisterSteps does.
const char* VekDescribeStatus(VEK_STATUS status) {
    const char* text = VekGetStatusText(status);
    return text != nullptr ? text : "Unknown status";
}
