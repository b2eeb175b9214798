// The operations that an adapter's family module carries out.
// Each validates its handle, refuses bad arguments and calls the family. Unless its comment says
// otherwise:
// - an invalid handle gives VEK_INVALID_HANDLE or VEK_INVALID_PARAMETER, and so does a refused
//   argument; where the result is a value and not a status, it gives 0;
// - an operation that the family lacks gives VEK_NOT_IMPLEMENTED, or the value 0.
// Those marked "lenient" answer an invalid handle with VEK_SUCCESS and leave their outputs alone.
// Flags are 0 or 1. Nothing here takes a lock: calls on one adapter must not overlap.
// What a single family or controller does differently stands in the README of its folder, under
// "What a caller must know"; sdk/vek/adapters/README.md lists the folders.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t VEK_MEDIA_COPPER = 0;
constexpr uint32_t VEK_MEDIA_FIBER = 1;
constexpr uint32_t VEK_MEDIA_QSFP = 2;
constexpr uint32_t VEK_MEDIA_SERDES = 3;
constexpr uint32_t VEK_MEDIA_UNKNOWN = 0xFFFF;

constexpr uint32_t VEK_FILTER_ETHER_TYPE = 0;
constexpr uint32_t VEK_FILTER_FIVE_TUPLE = 1;
constexpr uint32_t VEK_FILTER_FLOW = 2;

constexpr uint32_t VEK_CURRENT_QUEUE = 0xFFFF'FFFF;
constexpr uint32_t VEK_NO_PHY = 0xFFFF'FFFF;  // as address and as type
constexpr uint8_t VEK_FLAG_NOT_KNOWN = 3;     // in place of 0 or 1: compare such a flag with 1

// ---- Starting, stopping and resetting

// Starting, resetting and switching a unit call the user's event callback after a success.
// On most adapters a start or reset leaves the receive unit off, often the transmit unit, too:
// switch both on afterwards. That may change the promiscuous mode: choose it last.
VEK_STATUS VekStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekStopAdapter(VEK_ADAPTER_HANDLE handle);

// Waits the reset delay afterwards, also after a failure.
VEK_STATUS VekResetAdapter(VEK_ADAPTER_HANDLE handle);

// Waits the reset delay after a success.
VEK_STATUS VekResetPhy(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// ---- LEDs

VEK_STATUS VekSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on);

// Where the family cannot blink, the LED is switched by VekSetLed and left off.
VEK_STATUS VekBlinkAdapterLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);

VEK_STATUS VekBlinkPortLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);

// ---- Admin queue and firmware

VEK_STATUS VekInitializeAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t entries);
VEK_STATUS VekStopAdminQ(VEK_ADAPTER_HANDLE handle);

// Descriptor and buffer are written back. Buffer and size are given together or not at all.
// With `asynchronous` 1 some adapters take the descriptor's cookie for the address of a function,
// which VekCleanupAdminQ or a later command calls.
VEK_STATUS VekSendAdminQCommand(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                uint8_t asynchronous);

VEK_STATUS VekCleanupAdminQ(VEK_ADAPTER_HANDLE handle);

// `pending` may be null.
VEK_STATUS VekReceiveAdminQEvent(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                 uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                 uint32_t* pending);

// `length` in bytes.
VEK_STATUS VekLoadFirmware(VEK_ADAPTER_HANDLE handle, const void* image, uint32_t length);

// `text` has room for 64 characters.
VEK_STATUS VekGetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text);

// 0 in *status: the firmware is valid.
VEK_STATUS VekGetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status);

uint8_t VekIsManageabilityEnabled(VEK_ADAPTER_HANDLE handle);

// `length` in bytes.
VEK_STATUS VekUploadFirmwareModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                   const uint16_t* image, uint32_t length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress);

VEK_STATUS VekGetPhyFirmwareModuleInfo(VEK_ADAPTER_HANDLE handle, uint32_t module, void* record1,
                                       void* record2);

// ---- Manageability, wake-up and power

// The values of `filters` are the family's own.
VEK_STATUS VekSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t filters);
VEK_STATUS VekClearWakeUpStatus(VEK_ADAPTER_HANDLE handle);

// Set *status to 0 before each call: some adapters add their bits to it.
VEK_STATUS VekGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status);

// Each output may be null.
VEK_STATUS VekGetFlexFilterData(VEK_ADAPTER_HANDLE handle, uint32_t filter, uint32_t* word1,
                                uint32_t* word2, uint32_t* bit1, uint32_t* bit2, uint32_t* bit3);

VEK_STATUS VekSetNoSnoop(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetManageabilityFilters(VEK_ADAPTER_HANDLE handle, uint32_t word1, uint32_t word2);
VEK_STATUS VekSetEeeItem(VEK_ADAPTER_HANDLE handle, uint32_t item, uint32_t value);

// Reads any item that VekSetEeeItem writes.
VEK_STATUS VekGetEeeCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t item, uint32_t* value);

// Reads the EEE advertisement.
VEK_STATUS VekReadXmdioRegister(VEK_ADAPTER_HANDLE handle, uint8_t* value);

VEK_STATUS VekSetEeeDefaults(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekSetEee(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetK1(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetK1Config(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated);

// Reads the thermal state.
VEK_STATUS VekGetManageabilityMode(VEK_ADAPTER_HANDLE handle, uint32_t* state);

// 12 bytes: three times location, temperature, caution and maximum threshold. Most adapters fill in
// only the temperatures.
VEK_STATUS VekReadThermalData(VEK_ADAPTER_HANDLE handle, void* record);

// ---- Registers

// Method 1 goes through I/O ports, which an adapter lacks if VekGetIoBaseAddress gives 0: then it
// cannot be reached. Any other goes through memory.
VEK_STATUS VekSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                      uint32_t flash_method);

// Null without mapped registers. `physical_address` may be null.
void* VekGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);

// Offsets count bytes on most adapters.
VEK_STATUS VekReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS VekReadMacRegister16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS VekReadMacRegister8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS VekWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS VekWriteMacRegister16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS VekWriteMacRegister8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

uint64_t VekGetIoBaseAddress(VEK_ADAPTER_HANDLE handle);

// Dwords of the second mapped region; VEK_NOT_IMPLEMENTED without one.
VEK_STATUS VekReadAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);
VEK_STATUS VekWriteAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);

// In bytes.
uint32_t VekGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekWriteIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value);
VEK_STATUS VekReadIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value);
uint8_t VekTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekReadSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t port,
                                 uint32_t* value);
VEK_STATUS VekWriteSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t port,
                                  uint32_t value);

// ---- PCI capabilities

// *vectors is a mask. *table_address is the base address register as it stands: mask its low 4 bits
// before mapping.
VEK_STATUS VekGetMsixInformation(VEK_ADAPTER_HANDLE handle, uint32_t* vectors,
                                 uint64_t* table_address, uint32_t* table_offset,
                                 uint32_t* capability_offset, uint8_t* found);

VEK_STATUS VekGetMsiCapability(VEK_ADAPTER_HANDLE handle, uint32_t* capability_offset,
                               uint8_t* found);

// Clears the record first.
VEK_STATUS VekGetPciExpressInfo(VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information);

VEK_STATUS VekReadPciConfig(VEK_ADAPTER_HANDLE handle, uint32_t* value);  // lenient

// ---- Packet buffer

// Sizes of the packet buffer count bytes, indexes dwords; ends are exclusive.
uint32_t VekGetPacketBufferSize(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);
VEK_STATUS VekWritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);
VEK_STATUS VekReadFifoMemory(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index,
                             uint32_t* value);

// Region 0 is for receiving, 1 for transmitting.
VEK_STATUS VekGetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start,
                                   uint32_t* end);

uint32_t VekGetPacketBufferTotal(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekGetPacketBufferBounds(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint32_t* start,
                                    uint32_t* end);
VEK_STATUS VekReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                    uint32_t* value);  // lenient

// ---- PHY and I2C

// All ones without a PHY, on some adapters 0.
uint32_t VekGetPhyAddress(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id);

VEK_STATUS VekReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value);

// `page` is the PHY page or the MDIO device, by family.
VEK_STATUS VekReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                  uint16_t* value);
VEK_STATUS VekWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);
VEK_STATUS VekWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                   uint16_t value);
VEK_STATUS VekReadMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);
VEK_STATUS VekWriteMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value,
                                uint8_t write_flag);

// 1: `reg` selects the page, which *value now holds; also for an invalid handle. 3: not known.
uint8_t VekFilterPhyRegisterValue(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value);

VEK_STATUS VekGetExternalPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version);
VEK_STATUS VekReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value);
VEK_STATUS VekWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value);
VEK_STATUS VekReadI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                          uint8_t* value);
VEK_STATUS VekReadI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value,
                              uint8_t device_address);
VEK_STATUS VekReadI2CByteByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                                    uint8_t mdio_port, uint8_t* value);
VEK_STATUS VekWriteI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                           uint8_t value);
VEK_STATUS VekWriteI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t value,
                               uint8_t device_address);

// One byte of a paged register.
VEK_STATUS VekReadI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint8_t* value);
VEK_STATUS VekWriteI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint8_t value);

VEK_STATUS VekSetMphyGbeMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekSetMphyQueltMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address);

// The number of the family's module; all ones when it does not say.
uint32_t VekGetPhyType(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekResetExternalPhyLink(VEK_ADAPTER_HANDLE handle);

// ---- Link and media

// Both records may be null. Waits the reset delay afterwards, also after a failure. VEK_NO_LINK can
// mean that the port still negotiates: VekGetLinkState tells when it has its link.
// Start the adapter before: on some a loopback ends with the first start. A few ports do not take
// the speed that is asked for.
VEK_STATUS VekResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                        VEK_LINK_STATE* state);

VEK_STATUS VekGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
VEK_STATUS VekGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);

// In spite of their names, these two read and set the pause time of flow control. A new one may
// take a link reset.
VEK_STATUS VekGetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value);
VEK_STATUS VekSetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value);

VEK_STATUS VekGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities);

// 1 once for each signalled change, not the state of the link. 3: not known.
uint8_t VekHasLinkStatusChanged(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekGetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side, uint32_t* mode);
VEK_STATUS VekSetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side, uint32_t mode);

// The PCI function number where the family does not say.
uint32_t VekGetPortNumber(VEK_ADAPTER_HANDLE handle);

// A VEK_MEDIA_ value.
uint32_t VekGetMediaType(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekGetSfpModuleType(VEK_ADAPTER_HANDLE handle, uint32_t* type);

// 2 when the family does not say.
uint32_t VekGetSfpType(VEK_ADAPTER_HANDLE handle);

// In spite of its name, this chooses the MDIO device that VekReadPhyRegister16 and
// VekWritePhyRegister16 reach: 1, 3 or 4, and none before. Where it is not implemented, these two
// need no choice.
VEK_STATUS VekSetMediaType(VEK_ADAPTER_HANDLE handle, uint32_t type);

// Reads the port's cached PCI endpoint number.
VEK_STATUS VekSetSwitchPortMode(VEK_ADAPTER_HANDLE handle, uint8_t* number);

VEK_STATUS VekGetPepNumber(VEK_ADAPTER_HANDLE handle, uint8_t* number);
VEK_STATUS VekSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// A code for VekGetLinkModeName; from the media type where the family does not say.
uint32_t VekGetLinkMode(VEK_ADAPTER_HANDLE handle);

// VEK_INVALID_PARAMETER for a mode that the adapter does not support.
VEK_STATUS VekSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);

// VEK_NOT_ENOUGH_SPACE unless *count is exactly the number of modes, which it holds on return.
VEK_STATUS VekGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes, uint32_t* count);

// ---- Transmit and receive resources

// A count of 0 or all ones is the family's default; `reserved` is ignored. Free a queue's resources
// before you allocate others; the new ones need their unit switched on and their queue chosen
// again.
VEK_STATUS VekAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                        uint64_t reserved);

// *descriptor_count: wanted on entry, allocated on return.
VEK_STATUS VekAllocateTxBlastResources(VEK_ADAPTER_HANDLE handle, uint32_t packet_size,
                                       uint32_t* descriptor_count);

VEK_STATUS VekAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                       uint64_t reserved);
VEK_STATUS VekFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// Moves the receive resources of `source_queue` to `target_queue`.
VEK_STATUS VekAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t target_queue,
                                               uint32_t source_queue);

VEK_STATUS VekDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS VekGetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS VekGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              uint32_t* count);
VEK_STATUS VekGetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS VekGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             uint32_t* count);

// 2 when the family has no modes.
uint32_t VekGetTxMode(VEK_ADAPTER_HANDLE handle);

// The queues change at the next VekStartAdapter.
VEK_STATUS VekSetTxMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);

VEK_STATUS VekSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);  // lenient
VEK_STATUS VekSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);  // lenient
uint32_t VekGetRxDescriptorType(VEK_ADAPTER_HANDLE handle);
uint32_t VekGetTxDescriptorType(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                           uint8_t transmit);  // lenient

// A mask of the methods that VekSetResourceCalculationMethod accepts.
uint32_t VekGetDefaultResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit);

// `record` is the family's own ring record, of the current queue or of a given one.
VEK_STATUS VekGetReceiveDescriptor(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS VekGetReceiveDescriptorByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);
VEK_STATUS VekGetTransmitDescriptor(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS VekGetTransmitDescriptorByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);

// In these three, queue VEK_CURRENT_QUEUE is the current one.
void* VekGetTransmitBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
void* VekGetReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS VekReturnReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// Choosing a queue also sets it up. After a start, or when its unit was off, choose each one once
// that is to send, or that RSS is to fill; only the current one is ready without that. Choose it,
// too, when it has got new resources.
VEK_STATUS VekSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS VekSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

VEK_STATUS VekResetQueueState(VEK_ADAPTER_HANDLE handle);
uint32_t VekGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle);
uint32_t VekGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle);

// Both 1 when the family does not say.
uint32_t VekGetTxQueueCount(VEK_ADAPTER_HANDLE handle);
uint32_t VekGetRxQueueCount(VEK_ADAPTER_HANDLE handle);

uint8_t VekIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);

// The size of a ring.
VEK_STATUS VekGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS VekGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);

// Free descriptors.
VEK_STATUS VekGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                uint32_t* count);  // lenient

// Each output may be null, and is 1 unless the family says otherwise.
VEK_STATUS VekGetQueueLimits(VEK_ADAPTER_HANDLE handle, uint32_t* pools, uint32_t* queues_per_pool,
                             uint8_t* spread);

VEK_STATUS VekSetQueueRate(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t rate);
VEK_STATUS VekEnableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit);
VEK_STATUS VekDisableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit);

// ---- Sending and receiving

// An operation without a queue uses the current one. A given queue has to have been chosen once, as
// VekSetCurrentTxQueue says; one that the adapter lacks gives VEK_INVALID_HANDLE. `flags` may be
// null, which sends a whole packet; else bit 0 has to mark its last piece, or most adapters send
// nothing. Bit 2 inserts the VLAN tag of the high half: some adapters need their default type of
// descriptors for it, others cannot do it.
VEK_STATUS VekTransmitData(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length,
                           uint32_t* flags);
VEK_STATUS VekTransmitDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length, uint32_t* flags);

// `polls`: checks for completion, 1 microsecond apart; 0 means 500.
VEK_STATUS VekTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length,
                                     uint32_t polls, uint32_t* flags);
VEK_STATUS VekTransmitDataOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                            const void* packet, uint32_t length, uint32_t polls,
                                            uint32_t* flags);

// A descriptor to send is the caller's own, in the controller's format and complete but for the
// packet's address and length: with one of zeros nothing leaves.
VEK_STATUS VekTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                         const void* packet, uint32_t length,
                                                         uint32_t polls, uint32_t* flags,
                                                         void* descriptor);
VEK_STATUS VekTransmitDescriptor(VEK_ADAPTER_HANDLE handle, void* descriptor);
VEK_STATUS VekTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                        void* descriptor);

// *length: room on entry, bytes on return. Each pointer may be null; a null buffer drops the
// packet. One that is longer than the room or VekGetMaxFrameSize may be cut.
VEK_STATUS VekReceiveData(VEK_ADAPTER_HANDLE handle, void* buffer, uint32_t* length,
                          uint32_t* flags);
VEK_STATUS VekReceiveDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                 uint32_t* length, uint32_t* flags);

// `descriptor` is null or has room for 32 bytes.
VEK_STATUS VekReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, void* buffer, uint32_t* length,
                                       uint32_t* flags, void* descriptor);
VEK_STATUS VekReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              void* buffer, uint32_t* length, uint32_t* flags,
                                              void* descriptor);

// `packet` may be null; `flags` is not used.
VEK_STATUS VekTransmitDataAndDescriptor(VEK_ADAPTER_HANDLE handle, const void* packet,
                                        uint32_t length, uint32_t* flags, void* descriptor);
VEK_STATUS VekTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               const void* packet, uint32_t length, uint32_t* flags,
                                               void* descriptor);

// `data` holds whole packets of `packet_length` bytes. *count: descriptors wanted on entry (all
// ones: the whole ring), loaded on return.
VEK_STATUS VekLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                          uint32_t length, uint32_t packet_length, uint32_t* count);

// Stores one packet for the blast test.
VEK_STATUS VekReadPacketBufferInfo(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length);

// Null for `data` sends the packets already loaded. *count as for VekLoadPackets.
VEK_STATUS VekTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                              uint32_t length, uint32_t packet_length, uint32_t* count);

// Sends the packets stored for the blast test again.
VEK_STATUS VekAssignTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count);

VEK_STATUS VekGetMaxFrameSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// Describes the frames that are sent from now on. With checksum offloads on, one without IP headers
// needs an empty description.
VEK_STATUS VekSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                      const VEK_ADAPTER_CONFIGURATION* configuration);

// ---- Statistics

// The record and its smallest size are the family's own.
VEK_STATUS VekGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);

VEK_STATUS VekClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive);
uint32_t VekGetHwStatFailures(VEK_ADAPTER_HANDLE handle);
uint8_t VekGetStatisticsCount(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekGetStatisticsNames(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekGetStatisticsValues(VEK_ADAPTER_HANDLE handle);

// ---- Addresses and receive filters

VEK_STATUS VekReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);

// Address before index, unlike VekWriteReceiveAddress.
VEK_STATUS VekWriteReceiveAddressEntry(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                       uint32_t index);

// `pools` and `valid` may be null. Some adapters give VEK_INVALID_PARAMETER also when they have
// read the entry.
VEK_STATUS VekReadReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address,
                                 uint64_t* pools, uint8_t* valid);

uint32_t VekGetReceiveAddressCount(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                  const uint8_t* address);  // lenient
uint8_t VekFindReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address, uint32_t pool);

// The number of filters of a VEK_FILTER_ kind.
uint32_t VekGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind);

// 32 bytes; less room gives VEK_NOT_ENOUGH_SPACE and 32 in *size.
VEK_STATUS VekGetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, void* map, uint32_t* size);
VEK_STATUS VekSetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, const void* map, uint32_t* size);

uint8_t VekIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan);
VEK_STATUS VekSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// Multiple receive pools on or off. The receive addresses are then dealt out to the pools. One that
// is written later belongs to the first pool, on some adapters to that of its entry.
VEK_STATUS VekSetQuvixMode(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// Succeeds when the family has no such switch.
VEK_STATUS VekSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable);  // lenient

VEK_STATUS VekSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                             uint16_t ether_type, uint8_t enable);

// Bits: 1 unicast, 2 multicast, 4 broadcast. Without bit 4 most adapters receive no broadcasts; on
// some bit 2 brings them, too.
VEK_STATUS VekSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);  // lenient

VEK_STATUS VekGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count, uint32_t* table_size);
VEK_STATUS VekSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// The family masks `hash` to the size of its table.
uint8_t VekReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t hash);

// ---- Offloads

VEK_STATUS VekInitializeCapabilities(VEK_ADAPTER_HANDLE handle);

// Enables exactly the offloads in the mask. After a failure of the family none counts as enabled.
// Some adapters apply those for sending, time stamps too, only after VekSetTxDescriptorType with 1.
// Receive-side coalescing holds TCP segments back until their queue has a rate (VekSetQueueRate).
VEK_STATUS VekSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t mask);

// Divides the packet buffer among traffic classes; *class_count is an output. The queues of the
// last class become the current ones; `enable` 0 returns to queue 0. The descriptor types that this
// sets stay, the other offloads end.
VEK_STATUS VekSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count);

// The mask of interrupt vectors; the number of VEK_NOT_IMPLEMENTED when the family does not say.
uint32_t VekGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle);

uint32_t VekGetMaxIpSecSaCount(VEK_ADAPTER_HANDLE handle);
uint32_t VekGetUsedIpSecSaCount(VEK_ADAPTER_HANDLE handle);

// `index` may be null. The tunnel ends with the adapter's release.
VEK_STATUS VekAddUdpTunnel(VEK_ADAPTER_HANDLE handle, uint16_t port, uint8_t type, uint8_t* index);

VEK_STATUS VekDelUdpTunnel(VEK_ADAPTER_HANDLE handle, uint8_t index);
VEK_STATUS VekSetVxlanUdpPort(VEK_ADAPTER_HANDLE handle, uint16_t port);
VEK_STATUS VekEnableRxFcoeFiltering(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS VekSetFcoeLegacyMode(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// ---- Time synchronisation

VEK_STATUS VekGetTimestamps(VEK_ADAPTER_HANDLE handle);  // lenient

// Times and offsets are in ticks of VekGetTimeSyncClockPeriod femtoseconds, on some adapters in
// nanoseconds. On most the clock stands until VEK_CAPABILITY_TIME_SYNC is switched on.
VEK_STATUS VekGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time);
VEK_STATUS VekGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS VekGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS VekClearTxTimestamp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekClearRxTimestamp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekGetRxTimestampSequenceId(VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id);

// Corrects the clock rate by correction / interval.
VEK_STATUS VekSetTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t interval, int64_t correction);

VEK_STATUS VekDumpTimeSyncState(VEK_ADAPTER_HANDLE handle);

// Sets the clock increment, not the time.
VEK_STATUS VekSetSystemTime(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period);

VEK_STATUS VekAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset);

// ---- EEPROM and shadow RAM; offsets and sizes in words

VEK_STATUS VekGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);

// Succeeds without a value where the EEPROM has no such word: set *size_word before the call.
VEK_STATUS VekCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word);

// With null for `image` it works on the device, whose checksum is to be updated when the word has
// changed. `changed` may be null.
VEK_STATUS VekUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                                   uint8_t* changed);

VEK_STATUS VekVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle);

// 1: present. 3: not known. Some adapters give 0 without looking.
uint8_t VekIsEepromPresent(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS VekReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                 uint16_t* buffer);

// Written words and MAC addresses last only after VekUpdateEepromChecksum: many adapters keep them
// in a shadow RAM until then, and some do not start before. An open adapter may go on with its old
// MAC address.
VEK_STATUS VekWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);
VEK_STATUS VekWriteEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                  const uint16_t* buffer);
VEK_STATUS VekUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekCalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum);

// With null for `image` these three work on the device.
VEK_STATUS VekUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count);
VEK_STATUS VekVerifyManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count);
uint32_t VekGetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                         uint32_t word_count);

// `overwrite_mac` 0 keeps the adapter's own MAC addresses, which patches `image`. `current` is what
// the device holds, or null.
VEK_STATUS VekWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                               uint8_t overwrite_mac, const uint16_t* current);

// `write` 0 only merges into `image`. `blocks`: null or the family's own protected-block records.
VEK_STATUS VekWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count, uint8_t write,
                                         const uint16_t* current, uint32_t block_kinds,
                                         void* blocks, uint32_t block_count);

VEK_STATUS VekWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                     uint32_t word_count, uint8_t overwrite_mac,
                                     uint8_t overwrite_shared, const uint16_t* current);
VEK_STATUS VekWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count, uint8_t overwrite_mac, uint16_t* buffer,
                                       uint32_t buffer_word_count);
VEK_STATUS VekManuallyDetectEeprom(VEK_ADAPTER_HANDLE handle);

// Where the family cannot erase, 0xFFFF is written to every word, as VekWriteEeprom16 does.
VEK_STATUS VekEraseEeprom(VEK_ADAPTER_HANDLE handle);

// Only older adapters have one. Newer ones have a text (VekReadPbaString): here they fail, or give
// a number without meaning.
VEK_STATUS VekReadPbaNumber(VEK_ADAPTER_HANDLE handle, uint32_t* number);

// *length: room on entry; the room needed on return, if that was too little.
VEK_STATUS VekReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

// An ID begins with the hexadecimal digit 8. Some adapters give others back changed.
VEK_STATUS VekReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS VekWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id);

// In these four, `kind` is 0 for the LAN address, 1 SAN, 2 management, 3 port, 5 PCI Express serial
// number, 6 alternate; few adapters have them all. `index` counts functions, for kind 3 ports.
// Without an index the address is the adapter's own.
VEK_STATUS VekReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address);

// Six bytes in address order. On some adapters two ports share their address, all but its last bit:
// a new one for either is one for both.
VEK_STATUS VekWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                      const uint8_t* address);

VEK_STATUS VekReadMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address,
                                    uint32_t index);
VEK_STATUS VekWriteMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                     const uint8_t* address, uint32_t index);

// `text` has room for 64 characters.
VEK_STATUS VekGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);
VEK_STATUS VekGetInvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);

uint8_t VekIsNvmFeatureConfigSupported(VEK_ADAPTER_HANDLE handle);

// Lengths count bytes, counts records.
VEK_STATUS VekReadNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer,
                                         uint16_t length, uint16_t* count);
VEK_STATUS VekWriteNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length,
                                          uint16_t count);
VEK_STATUS VekWriteNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length,
                                    uint16_t count);
VEK_STATUS VekReadNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer,
                                   uint16_t length, uint16_t* count);
VEK_STATUS VekGetNvmImageParameter(VEK_ADAPTER_HANDLE handle, uint32_t* value);
VEK_STATUS VekPreserveFeatureConfiguration(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count);

// ---- Flash; offsets and sizes in bytes

// `physical_address` may be null.
VEK_STATUS VekMapFlash(VEK_ADAPTER_HANDLE handle, void** address, uint64_t* physical_address);

// With VEK_FLASH_ID_UNKNOWN, which parallel parts give, the output of these two holds all the same.
VEK_STATUS VekGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS VekGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id);

// *length: room on entry; the length of the name on return, if the part is a known one.
VEK_STATUS VekGetFlashName(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

VEK_STATUS VekGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information);

// 3 when the family does not say; 1 for an invalid handle.
uint32_t VekGetFlashAccessMode(VEK_ADAPTER_HANDLE handle);

uint8_t VekIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS VekGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
VEK_STATUS VekReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                       const uint8_t* image, uint32_t length, uint32_t* size);

// *module_data points into `image`.
VEK_STATUS VekGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image,
                                      uint32_t length, uint8_t** module_data,
                                      uint32_t* module_length);

// The place of the pointer, not its value: its word, on some adapters its byte.
VEK_STATUS VekGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                    uint8_t* pointer_word);

VEK_STATUS VekGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* offset);
VEK_STATUS VekReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS VekReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS VekReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);

// A buffer that is null or too small gives VEK_NOT_ENOUGH_SPACE and the length needed. Give no more
// than that: some families refuse it.
VEK_STATUS VekReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                             VEK_FLASH_PROGRESS_CALLBACK progress);

VEK_STATUS VekReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                              uint8_t* buffer, uint32_t length);
VEK_STATUS VekFlashWriteEnable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekFlashWriteDisable(VEK_ADAPTER_HANDLE handle);

// A parallel part takes these three for commands: VekWriteFlashImage programs it.
VEK_STATUS VekWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS VekWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS VekWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

VEK_STATUS VekEraseFlashImage(VEK_ADAPTER_HANDLE handle);

// Some adapters lose their whole NVM, whatever the range.
VEK_STATUS VekEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);

// The writers and verifiers that take data without const may patch it.
VEK_STATUS VekUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data,
                                uint32_t length);
VEK_STATUS VekWriteFlashModuleWithChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module);

VEK_STATUS VekWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);

// Some adapters want `offset` at the start of a sector.
VEK_STATUS VekWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                               uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekWriteFlashRegionEx(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                                 uint32_t offset, uint32_t options,
                                 VEK_FLASH_PROGRESS_CALLBACK progress);

VEK_STATUS VekWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekWriteSharedFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekGetFlashSectorSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS VekSetFlashUpdateMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);  // lenient

// `write` is a VEK_FLASH_OWNERSHIP_ mode. Asking for what is held only warns; it is not counted.
VEK_STATUS VekAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write);

VEK_STATUS VekReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle);

// `image` begins where the flash does. Its first `start` bytes are not compared, nor the 8 KB of an
// NVM that lies there. Modules that an update has moved differ here, not for VekVerifyNvm.
VEK_STATUS VekVerifyFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                          uint32_t length, uint32_t* mismatch,
                          VEK_FLASH_PROGRESS_CALLBACK progress);

// A size, not a status.
uint32_t VekGetEepromFlashSize(VEK_ADAPTER_HANDLE handle);

// A family may leave both outputs alone: set them before the call.
VEK_STATUS VekVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                        uint32_t* failing_module, uint32_t* mismatch,
                        VEK_FLASH_PROGRESS_CALLBACK progress);

VEK_STATUS VekVerifyNvmModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              uint32_t module, uint32_t* mismatch,
                              VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t checks, uint8_t* image,
                                     uint32_t length);
VEK_STATUS VekSendNvmUpdateCommand(VEK_ADAPTER_HANDLE handle);
uint8_t VekIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t module);

// ---- Storage of an external PHY; offsets and sizes in bytes

VEK_STATUS VekAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);

// Writing only clears bits: erase the flash first.
VEK_STATUS VekWritePhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS VekWritePhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS VekWritePhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS VekWritePhyFlashImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                 uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekReadPhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS VekReadPhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS VekReadPhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS VekReadPhyFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekErasePhyFlash(VEK_ADAPTER_HANDLE handle);

// Asks the family until it has succeeded once; the record is copied after a failure too.
VEK_STATUS VekDetectPhyFlash(VEK_ADAPTER_HANDLE handle, VEK_PHY_FLASH_INFO* information);

VEK_STATUS VekWritePhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

// No family uses `erase_first`.
VEK_STATUS VekWritePhyEepromImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                  uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress);

VEK_STATUS VekReadPhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS VekReadPhyEepromImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                 VEK_FLASH_PROGRESS_CALLBACK progress);

// Only byte 0 changes: it becomes 0.
VEK_STATUS VekErasePhyEeprom(VEK_ADAPTER_HANDLE handle);

VEK_STATUS VekDetectPhyEeprom(VEK_ADAPTER_HANDLE handle, VEK_PHY_EEPROM_INFO* information);
uint8_t VekGetPhyIdNvmConfiguration(VEK_ADAPTER_HANDLE handle);

// These four give VEK_NOT_SUPPORTED_IN_MODE unless VekGetPhyIdNvmConfiguration gives 1.
VEK_STATUS VekWritePhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS VekReadPhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS VekWritePhyIdNvmImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                 VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekReadPhyIdNvmImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- One-time-programmable memory; offsets and sizes in bytes

VEK_STATUS VekDetectOtp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekIsOtpAvailable(VEK_ADAPTER_HANDLE handle, uint8_t* available);
VEK_STATUS VekGetOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// *length and *lock_count: room on entry, done on return. The lock pointers are given together or
// not at all; a lock bit takes a byte.
VEK_STATUS VekReadOtp(VEK_ADAPTER_HANDLE handle, uint8_t* data, uint32_t* length,
                      uint8_t* lock_bits, uint32_t* lock_count);

// The counts: given on entry, done on return. The last 8 bytes of the memory are not writable here.
VEK_STATUS VekWriteOtp(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t* length,
                       const uint8_t* lock_bits, uint32_t* lock_count);

VEK_STATUS VekReadOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);

// A bit that is set stays set: VEK_OTP_NOT_UPDATABLE for a value that would clear one.
VEK_STATUS VekWriteOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

VEK_STATUS VekGetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* bit);
VEK_STATUS VekSetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t bit);
VEK_STATUS VekGetOtpProtectionStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status);
VEK_STATUS VekGetAvailableOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// ---- Alternate RAM; addresses, counts and the size in dwords
// An access gives VEK_INVALID_PARAMETER on an adapter without one.

VEK_STATUS VekReadAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);
VEK_STATUS VekWriteAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value);
VEK_STATUS VekReadAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                         uint32_t* buffer);
VEK_STATUS VekWriteAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                          uint32_t* buffer);
VEK_STATUS VekGetAltRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// ---- Virtual functions as devices of their own

// A stop or reset of the port, and its first start, may end the functions' traffic: enable them
// again afterwards, then reset those that are open. They end the port's own pools, and their
// addresses stay in its receive addresses, from entry 1 on.
VEK_STATUS VekEnableVirtualDevices(VEK_ADAPTER_HANDLE handle, uint32_t count, uint8_t enable);

// *count: room on entry, virtual functions on return. No call gives the count alone, so ask with
// room for 256.
VEK_STATUS VekGetVirtualDeviceInfo(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                                   uint32_t* count);

// A message is a uint16_t mailbox number, a uint16_t length in dwords, then the dwords.
VEK_STATUS VekWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message);
VEK_STATUS VekReadMailbox(VEK_ADAPTER_HANDLE handle, void* message);

// The number of VEK_NOT_IMPLEMENTED when the family does not say.
uint32_t VekGetNumOfSupportedVfs(VEK_ADAPTER_HANDLE handle);

// ---- Virtual functions driven through their port

// *vf is null after a failure. `flags` other than 0 set up the admin queue. The operations on a
// record give VEK_INVALID_HANDLE for null, and once its port has been released.
VEK_STATUS VekVfInitializeAdapter(VEK_ADAPTER_HANDLE handle, uint32_t vf_number, VEK_VF_RECORD** vf,
                                  uint32_t flags);

// Frees the record.
// A port's release takes its VFs down and clears their `Port`. Such a record is still freed here,
// with the answer VEK_INVALID_HANDLE.
VEK_STATUS VekVfReleaseAdapter(VEK_VF_RECORD* vf);

VEK_STATUS VekVfInitializeAdminQ(VEK_VF_RECORD* vf, uint32_t entries);
VEK_STATUS VekVfStopAdminQ(VEK_VF_RECORD* vf);
VEK_STATUS VekVfSendAdminQCommand(VEK_VF_RECORD* vf, void* descriptor, uint32_t descriptor_size,
                                  void* buffer, uint32_t buffer_size, uint32_t asynchronous);
VEK_STATUS VekVfNotImplemented7(VEK_VF_RECORD* vf);

// Succeeds, but sends nothing. The port receives what VekVfSendMessageToPfWithBuffer sends.
VEK_STATUS VekVfSendMessageToPf(VEK_VF_RECORD* vf, const void* message, uint16_t length);

// The port receives from a virtual function. *length: room on entry, bytes on return.
VEK_STATUS VekVfReceiveMessageFromPf(VEK_ADAPTER_HANDLE handle, void* message, uint16_t* length);

// Sends to virtual function `vf_number`, through the queue of `vf`.
VEK_STATUS VekVfSendMessageToPfWithBuffer(VEK_VF_RECORD* vf, uint32_t vf_number,
                                          const void* message, uint16_t length);

// *length: room on entry, bytes on return.
VEK_STATUS VekVfReceiveMessageFromPfWithBuffer(VEK_VF_RECORD* vf, void* message, uint16_t* length);

// Here and below, queues have the port's numbers, and queue 0 is the port's own.
VEK_STATUS VekVfGetCurrentTxQueue(VEK_VF_RECORD* vf, uint32_t* queue);
VEK_STATUS VekVfGetCurrentRxQueue(VEK_VF_RECORD* vf, uint32_t* queue);
VEK_STATUS VekVfReceiveAdminQEvent(VEK_VF_RECORD* vf, void* descriptor, uint32_t descriptor_size,
                                   void* buffer, uint32_t buffer_size, uint32_t* pending);
VEK_STATUS VekVfNotImplemented15(VEK_VF_RECORD* vf);

// In spite of their names, these two enable and disable a queue.
VEK_STATUS VekVfReadPrivateRegister(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit);
VEK_STATUS VekVfWritePrivateRegister(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit);

VEK_STATUS VekVfAllocateTransmitResources(VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount);
VEK_STATUS VekVfAllocateTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                  uint64_t amount, uint32_t queue);
VEK_STATUS VekVfAllocateReceiveResources(VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount);
VEK_STATUS VekVfAllocateReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                 uint64_t amount, uint32_t queue);
VEK_STATUS VekVfFreeTransmitResources(VEK_VF_RECORD* vf);
VEK_STATUS VekVfFreeTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue);
VEK_STATUS VekVfFreeReceiveResources(VEK_VF_RECORD* vf);
VEK_STATUS VekVfFreeReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue);
