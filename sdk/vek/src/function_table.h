// The tables that a family module fills in an adapter, each member with its slot number. A null
// slot is an operation that the family lacks. What an operation does is told in "vek/operations.h",
// at its public counterpart, which has validated the handle before a slot is called.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Slots are numbered from 72 and not from 0, so a member's place in the structure is its number
// minus this one. ReadEeprom16, slot 161, is member 161 - 72 = 89 when counted from 0.
constexpr uint32_t VEK_FIRST_SLOT = 72;
// The last slot is part of the range, which therefore spans 422 - 72 + 1 = 351 slots. A member
// added at the end needs this raised, or the size check after the structure stops the build.
constexpr uint32_t VEK_LAST_SLOT = 422;

// Laid out by hand: a member that does not fit in its line has its arguments below it.
// clang-format off
struct VEK_ADAPTER_FUNCTION_TABLE {
    // Opening reaches the family through the module registry, before this slot is filled.
    VEK_STATUS (*InitializeAdapter)(
        VEK_DEVICE_LOCATION location, VEK_DEVICE* device, VEK_ADAPTER_HANDLE* handle,
        uint32_t init_flags);                                                                 // 72
    // Its result is ignored. Also called after a failed opening, when the private area may be
    // missing.
    VEK_STATUS (*ReleaseAdapter)(VEK_ADAPTER_HANDLE handle);                                  // 73
    // This slot and the three after it have one signature, so the compiler accepts a family that
    // fills two of them crosswise. Only the member names in the fill keep starting, stopping and
    // the two resets apart.
    VEK_STATUS (*StartAdapter)(VEK_ADAPTER_HANDLE handle);                                    // 74
    VEK_STATUS (*StopAdapter)(VEK_ADAPTER_HANDLE handle);                                     // 75
    VEK_STATUS (*ResetAdapter)(VEK_ADAPTER_HANDLE handle);                                    // 76
    VEK_STATUS (*ResetPhy)(VEK_ADAPTER_HANDLE handle);                                        // 77
    // The methods for registers and for flash are chosen in one call. Because FillFunctionTable,
    // slot 270, then runs again, a pointer copied out of the table earlier may no longer be the
    // one in use, and a slot replaced by hand may be filled anew.
    VEK_STATUS (*SetRegisterAccessMethod)(
        VEK_ADAPTER_HANDLE handle, uint32_t register_method, uint32_t flash_method);          // 78
    // Flags in this table are uint8_t and not bool, so an argument is cut to its low byte: a mask
    // test that yields 0x100 would arrive as 0. Pass 0 or 1.
    VEK_STATUS (*SetLed)(VEK_ADAPTER_HANDLE handle, uint8_t on);                              // 79
    // Slots 80 to 84 form the admin queue group. Each may be null by itself, so a caller tests the
    // pointer it is about to use and does not infer it from a neighbour.
    VEK_STATUS (*InitializeAdminQ)(VEK_ADAPTER_HANDLE handle, uint32_t entries);              // 80
    VEK_STATUS (*StopAdminQ)(VEK_ADAPTER_HANDLE handle);                                      // 81
    // The descriptor is untyped, so the compiler cannot check its layout: the caller has to pass
    // the structure that this family expects, with its size. Neither the descriptor nor the buffer
    // is const, so the callee may write into both.
    VEK_STATUS (*SendAdminQCommand)(
        VEK_ADAPTER_HANDLE handle, void* descriptor, uint32_t descriptor_size, void* buffer,
        uint32_t buffer_size, uint8_t asynchronous);                                          // 82
    VEK_STATUS (*CleanupAdminQ)(VEK_ADAPTER_HANDLE handle);                                   // 83
    // The buffer size goes in by value and can only bound the buffer. The length of the event that
    // arrived cannot come back through it; pending is the one number returned by pointer.
    VEK_STATUS (*ReceiveAdminQEvent)(
        VEK_ADAPTER_HANDLE handle, void* descriptor, uint32_t descriptor_size, void* buffer,
        uint32_t buffer_size, uint32_t* pending);                                             // 84
    // There is no status here. The base address is the return value, and the physical address goes
    // out through the pointer, 64 bits wide even where a pointer has 32.
    void* (*GetRegisterBaseAddress)(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);   // 85
    // Each width has a slot of its own, and the type of the value says how much the callee stores:
    // 4, 2 or 1 bytes. Casting a pointer to a narrower variable to suit this slot would let it
    // write past that variable.
    VEK_STATUS (*ReadMacRegister32)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);                         // 86
    VEK_STATUS (*ReadMacRegister16)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);                         // 87
    VEK_STATUS (*ReadMacRegister8)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);                          // 88
    // The value is passed as a number, so the narrower slots cut a wider one without an error:
    // 0x12345 handed to slot 90 arrives as 0x2345.
    VEK_STATUS (*WriteMacRegister32)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);                          // 89
    VEK_STATUS (*WriteMacRegister16)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);                          // 90
    VEK_STATUS (*WriteMacRegister8)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);                           // 91
    // This returns a bare number, so a caller has no error code to test, unlike at the register
    // accesses around it.
    uint64_t (*GetIoBaseAddress)(VEK_ADAPTER_HANDLE handle);                                  // 92
    // The argument is an index here but an offset at slots 86 to 91. A loop written for the one
    // kind of register must not be reused for the other without converting its step.
    VEK_STATUS (*ReadAuxiliaryRegister32)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);                          // 93
    VEK_STATUS (*WriteAuxiliaryRegister32)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);                           // 94
    uint32_t (*GetAuxiliaryRegionSize)(VEK_ADAPTER_HANDLE handle);                            // 95
    uint32_t (*GetPhyAddress)(VEK_ADAPTER_HANDLE handle);                                     // 96
    VEK_STATUS (*GetPhyId)(VEK_ADAPTER_HANDLE handle, uint32_t* id);                          // 97
    VEK_STATUS (*ReadPhyRegister16)(
        VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value);                            // 98
    // The page is an argument of its own and stands before the register. Both are uint32_t, so the
    // compiler does not notice if they are exchanged.
    VEK_STATUS (*ReadPhyRegister16Ex)(
        VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint16_t* value);             // 99
    VEK_STATUS (*WritePhyRegister16)(
        VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);                             // 100
    VEK_STATUS (*WritePhyRegister16Ex)(
        VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint16_t value);              // 101
    // Values are 32 bits wide here, against 16 at the PHY register slots above, so the two groups
    // cannot share a buffer type.
    VEK_STATUS (*ReadMphyRegister)(
        VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);                        // 102
    VEK_STATUS (*WriteMphyRegister)(
        VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value, uint8_t write_flag);     // 103
    // The value goes by pointer, so the callee can replace it in place. The result is a uint8_t
    // answer and not a VEK_STATUS, so it must not be tested against VEK_SUCCESS.
    uint8_t (*FilterPhyRegisterValue)(
        VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value);                            // 104
    VEK_STATUS (*GetExternalPhyFirmwareVersion)(
        VEK_ADAPTER_HANDLE handle, uint16_t* version);                                        // 105
    // The offset has 8 bits, so this slot reaches 256 bytes, 0 to 255. An offset of 256 would wrap
    // to 0 and read the first byte again.
    VEK_STATUS (*ReadI2CEeprom8)(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value);  // 106
    VEK_STATUS (*WriteI2CEeprom8)(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value);  // 107
    VEK_STATUS (*ReadI2CByte)(
        VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address, uint8_t* value);      // 108
    // The order differs from ReadI2CByte: the value comes before the device address here and after
    // it there. The register is also 16 bits wide here.
    VEK_STATUS (*ReadI2CCombined)(
        VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value, uint8_t device_address);    // 109
    VEK_STATUS (*ReadI2CByteByMdioPort)(
        VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address, uint8_t mdio_port,
        uint8_t* value);                                                                      // 110
    // Register, device address and value are all uint8_t, so any mix-up of the three compiles.
    // WriteI2CCombined, slot 112, has the value before the address.
    VEK_STATUS (*WriteI2CByte)(
        VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address, uint8_t value);       // 111
    VEK_STATUS (*WriteI2CCombined)(
        VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t value, uint8_t device_address);     // 112
    // No length goes with the value, so the callee alone decides how many bytes it stores, and the
    // caller must provide room for that. The write at slot 114 takes a single byte.
    VEK_STATUS (*ReadI2CBlock)(
        VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint8_t* value);              // 113
    VEK_STATUS (*WriteI2CBlock)(
        VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint8_t value);               // 114
    // Slots 115 to 117 take the handle alone. None has a flag, so a mode chosen here cannot be
    // switched off through the same slot.
    VEK_STATUS (*SetMphyGbeMode)(VEK_ADAPTER_HANDLE handle);                                  // 115
    VEK_STATUS (*SetMphyQueltMode)(VEK_ADAPTER_HANDLE handle);                                // 116
    VEK_STATUS (*SetMphyQueltLoopback)(VEK_ADAPTER_HANDLE handle);                            // 117
    VEK_STATUS (*AllocateTransmitResources)(
        VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t reserved);                        // 118
    // The descriptor count goes by pointer, so the callee can change it, while slots 118 and 120
    // take theirs by value. Read it again after the call before using it to walk the descriptors.
    VEK_STATUS (*AllocateTxBlastResources)(
        VEK_ADAPTER_HANDLE handle, uint32_t packet_size, uint32_t* descriptor_count);         // 119
    VEK_STATUS (*AllocateReceiveResources)(
        VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t reserved);                        // 120
    VEK_STATUS (*FreeTransmitResources)(VEK_ADAPTER_HANDLE handle);                           // 121
    VEK_STATUS (*FreeReceiveResources)(VEK_ADAPTER_HANDLE handle);                            // 122
    VEK_STATUS (*FreeReceiveResourcesPerQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);    // 123
    // The target queue comes first and the source second. Both are uint32_t, so exchanging them
    // compiles and would reverse the roles of the two queues.
    VEK_STATUS (*AllocateReceiveResourcesPerQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t target_queue, uint32_t source_queue);             // 124
    VEK_STATUS (*DisableRxQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);                  // 125
    // One slot covers both switching on and switching off. Slots 126 to 128 share this signature,
    // so a fill has to match them by name.
    VEK_STATUS (*SetTransmitUnit)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                 // 126
    VEK_STATUS (*SetReceiveUnit)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                  // 127
    VEK_STATUS (*SetInterrupts)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                   // 128
    // The packet is const and stays as the caller made it. The flags go by pointer, so they need a
    // variable, which the callee may change.
    VEK_STATUS (*TransmitData)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
        uint32_t* flags);                                                                     // 129
    // Length and polls stand side by side with the same type, so exchanged arguments compile. The
    // length belongs to the packet and comes first, as in TransmitData.
    VEK_STATUS (*TransmitDataAndConfirm)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
        uint32_t polls, uint32_t* flags);                                                     // 130
    // The descriptor has no size argument, unlike that of the admin queue. The caller has to point
    // to one in the layout that this family uses, with room for all of it.
    VEK_STATUS (*TransmitDataAndDescriptorOnQueueAndConfirm)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
        uint32_t polls, uint32_t* flags, void* descriptor);                                   // 131
    VEK_STATUS (*TransmitDescriptorOnQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, void* descriptor);                         // 132
    // The length goes by pointer here and by value when sending, so a call can change it. A loop
    // that receives several packets should set it again before each one and not carry over the
    // last value.
    VEK_STATUS (*ReceiveData)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer, uint32_t* length,
        uint32_t* flags);                                                                     // 133
    VEK_STATUS (*ReceiveDataAndDescriptorOnQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer, uint32_t* length,
        uint32_t* flags, void* descriptor);                                                   // 134
    // Slots 135 and 136 have the same signature as GetTransmitDescriptorCountOnQueue, slot 312.
    // One counts resources and the other descriptors, so the numbers should not be taken for each
    // other.
    VEK_STATUS (*GetTransmitResourceCountOnQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count);                          // 135
    VEK_STATUS (*GetReceiveResourceCountOnQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count);                          // 136
    VEK_STATUS (*TransmitDataAndDescriptorOnQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
        uint32_t* flags, void* descriptor);                                                   // 137
    // The result is the mode itself and not a status. Comparing it with VEK_SUCCESS would say
    // nothing about whether the call has worked; only the setter reports that.
    uint32_t (*GetTxMode)(VEK_ADAPTER_HANDLE handle);                                         // 138
    VEK_STATUS (*SetTxMode)(VEK_ADAPTER_HANDLE handle, uint32_t mode);                        // 139
    // In slots 140 to 143 receive stands before transmit, whereas the resource slots from 118 on
    // start with transmit. Filling by position instead of by name would cross the directions.
    VEK_STATUS (*SetRxDescriptorType)(VEK_ADAPTER_HANDLE handle, uint32_t type);              // 140
    VEK_STATUS (*SetTxDescriptorType)(VEK_ADAPTER_HANDLE handle, uint32_t type);              // 141
    uint32_t (*GetRxDescriptorType)(VEK_ADAPTER_HANDLE handle);                               // 142
    uint32_t (*GetTxDescriptorType)(VEK_ADAPTER_HANDLE handle);                               // 143
    // The direction is an argument here, nonzero for transmit, where the descriptor types above
    // have a slot for each. Setting both directions takes two calls.
    VEK_STATUS (*SetResourceCalculationMethod)(
        VEK_ADAPTER_HANDLE handle, uint32_t method, uint8_t transmit);                        // 144
    uint32_t (*GetSupportedResourceCalculationMethods)(
        VEK_ADAPTER_HANDLE handle, uint8_t transmit);                                         // 145
    // Neither record is const, so the callee may alter the settings it was given as well as fill
    // in the state. A caller that wants to compare the two afterwards should keep its own copy of
    // the settings.
    VEK_STATUS (*ResetLink)(
        VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings, VEK_LINK_STATE* state);       // 146
    VEK_STATUS (*GetLinkState)(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);             // 147
    VEK_STATUS (*GetLinkSettings)(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);    // 148
    VEK_STATUS (*GetAutoNegotiationAdvertisement)(
        VEK_ADAPTER_HANDLE handle, uint32_t* value);                                          // 149
    VEK_STATUS (*SetLinkSettingsOverride)(VEK_ADAPTER_HANDLE handle, uint32_t value);         // 150
    VEK_STATUS (*GetLinkCapabilities)(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities);     // 151
    // The answer is yes or no without a status, so a caller cannot tell "nothing has changed" from
    // a failure to find out.
    uint8_t (*HasLinkStatusChanged)(VEK_ADAPTER_HANDLE handle);                               // 152
    // Lane and side are both uint8_t and adjacent, so exchanged arguments compile. SetFecMode
    // keeps the same order and takes the mode by value.
    VEK_STATUS (*GetFecMode)(
        VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side, uint32_t* mode);               // 153
    VEK_STATUS (*SetFecMode)(
        VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side, uint32_t mode);                // 154
    // No length is passed. An Ethernet MAC address has 6 bytes, so the caller must provide at
    // least that much room.
    VEK_STATUS (*ReadAdapterMacAddress)(VEK_ADAPTER_HANDLE handle, uint8_t* address);         // 155
    // The size counts words of 16 bits, the unit of the EEPROM accessors below, so a byte buffer
    // needs twice the number: 0x8000 words take 65536 bytes.
    VEK_STATUS (*GetEepromSize)(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);             // 156
    VEK_STATUS (*CalculateEepromSizeWord)(VEK_ADAPTER_HANDLE handle, uint16_t* size_word);    // 157
    // The image belongs to the caller and can be altered in place. Whether that has happened is
    // told by changed and not by the status, so both have to be looked at after the call.
    VEK_STATUS (*UpdateEepromSizeWord)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count, uint8_t* changed);   // 158
    VEK_STATUS (*VerifyEepromSizeWord)(VEK_ADAPTER_HANDLE handle);                            // 159
    uint8_t (*IsEepromPresent)(VEK_ADAPTER_HANDLE handle);                                    // 160
    // The look-up of adapter names reads word 3 through VekReadEeprom16 to tell a dual-port board
    // from its twin. The number counts words, so word 3 starts at byte 6.
    VEK_STATUS (*ReadEeprom16)(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);    // 161
    // The first number says where to start and the second how many words to read. Word 0x10 with a
    // count of 4 covers words 0x10 to 0x13 and needs a buffer of 8 bytes.
    VEK_STATUS (*ReadEepromBuffer16)(
        VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count, uint16_t* buffer);     // 162
    VEK_STATUS (*WriteEeprom16)(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);    // 163
    VEK_STATUS (*WriteEepromBuffer16)(
        VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
        const uint16_t* buffer);                                                              // 164
    // Slots 165 and 166 have the same signature, but one changes the checksum and the other only
    // checks it. Filled crosswise they would compile, and a check would become a write.
    VEK_STATUS (*UpdateEepromChecksum)(VEK_ADAPTER_HANDLE handle);                            // 165
    VEK_STATUS (*VerifyEepromChecksum)(VEK_ADAPTER_HANDLE handle);                            // 166
    VEK_STATUS (*CalculateEepromChecksum)(VEK_ADAPTER_HANDLE handle, uint16_t* checksum);     // 167
    // One slot serves for checking and for changing, as the update flag says. The image is not
    // const in either case, so the signature does not promise that a mere check leaves it alone.
    VEK_STATUS (*VerifyOrUpdateManageabilityChecksums)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count, uint8_t update);     // 168
    uint32_t (*GetManageabilityChecksumType)(
        VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t word_count);               // 169
    // The image is not const although it is the source, so the callee may patch the caller's copy.
    // Keep another copy if the unchanged bytes are needed later. The current contents are const
    // and stay as they are.
    VEK_STATUS (*WriteEepromImage)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
        uint8_t overwrite_mac, const uint16_t* current);                                      // 170
    // The blocks are untyped and come with a count, not with a size in bytes. Caller and callee
    // must agree on the record type, or the step from one block to the next goes wrong.
    VEK_STATUS (*WriteEepromImageKeepConfig)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count, uint8_t write,
        const uint16_t* current, uint32_t block_kinds, void* blocks, uint32_t block_count);   // 171
    // The two flags are adjacent and of one type: first the one for the MAC address, then the one
    // for the shared part. Exchanging them compiles and overwrites the wrong one.
    VEK_STATUS (*WriteSharedEepromImage)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
        uint8_t overwrite_mac, uint8_t overwrite_shared, const uint16_t* current);            // 172
    // The result goes to the caller's buffer. Both sizes count 16-bit words; giving the buffer's
    // size in bytes would claim twice the room there is and let the callee write past its end.
    VEK_STATUS (*WriteEepromImageToBuffer)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
        uint8_t overwrite_mac, uint16_t* buffer, uint32_t buffer_word_count);                 // 173
    // Detecting and erasing, slots 174 and 175, have the same signature. The compiler would not
    // object if a fill exchanged them, and a harmless query would then erase the contents.
    VEK_STATUS (*ManuallyDetectEeprom)(VEK_ADAPTER_HANDLE handle);                            // 174
    VEK_STATUS (*EraseEeprom)(VEK_ADAPTER_HANDLE handle);                                     // 175
    VEK_STATUS (*ReadPbaNumber)(VEK_ADAPTER_HANDLE handle, uint32_t* number);                 // 176
    VEK_STATUS (*ReadPbaString)(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);     // 177
    VEK_STATUS (*ReadETrackId)(VEK_ADAPTER_HANDLE handle, uint32_t* id);                      // 178
    VEK_STATUS (*WriteETrackId)(VEK_ADAPTER_HANDLE handle, uint32_t id);                      // 179
    // Here the address comes back through a pointer to a pointer, which leaves the return value
    // free for a status. GetRegisterBaseAddress, slot 85, returns its address directly and has no
    // error code.
    VEK_STATUS (*MapFlash)(
        VEK_ADAPTER_HANDLE handle, void** address, uint64_t* physical_address);               // 180
    VEK_STATUS (*GetFlashSize)(VEK_ADAPTER_HANDLE handle, uint32_t* size);                    // 181
    // The flash name depends on this slot too. In the tests an ID that is not known gives
    // VEK_FLASH_ID_UNKNOWN in an empty adapter, but success and a generic name once this slot
    // returns that ID.
    VEK_STATUS (*GetFlashId)(VEK_ADAPTER_HANDLE handle, uint16_t* id);                        // 182
    VEK_STATUS (*GetFlashName)(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);      // 183
    VEK_STATUS (*GetFlashInformation)(
        VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information);                              // 184
    uint32_t (*GetFlashAccessMode)(VEK_ADAPTER_HANDLE handle);                                // 185
    // IsFlashModuleIdValid, slot 336, has the same signature but asks another question: an ID may
    // be a valid one without the module being supported here.
    uint8_t (*IsFlashModuleSupported)(VEK_ADAPTER_HANDLE handle, uint32_t module);            // 186
    VEK_STATUS (*GetFlashModuleSize)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);                          // 187
    // The size comes from an image in memory, with its length as the bound. GetFlashModuleSize,
    // slot 187, gets no image and has only the adapter and the module number to go by.
    VEK_STATUS (*ReadFlashModuleSizeField)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* image, uint32_t length,
        uint32_t* size);                                                                      // 188
    // The callee hands back a pointer instead of filling a buffer, and no room is passed for a
    // copy. If the pointer leads into the image, it is valid only as long as the image is.
    VEK_STATUS (*GetModuleFromComboImage)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image, uint32_t length,
        uint8_t** module_data, uint32_t* module_length);                                      // 189
    // The target is a uint8_t pointer, while GetFlashModuleOffset, slot 191, stores a uint32_t.
    // The two results are not interchangeable, although both help to locate a module.
    VEK_STATUS (*GetFlashModulePointer)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* pointer_word);                   // 190
    VEK_STATUS (*GetFlashModuleOffset)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* offset);                        // 191
    VEK_STATUS (*ReadFlash32)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);   // 192
    VEK_STATUS (*ReadFlash16)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);   // 193
    VEK_STATUS (*ReadFlash8)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);     // 194
    // The length goes by pointer, so the callee can change it. Wherever this table takes a
    // progress callback, it is the last argument.
    VEK_STATUS (*ReadFlashImage)(
        VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 195
    VEK_STATUS (*ReadFlashModule)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset, uint8_t* buffer,
        uint32_t length);                                                                     // 196
    VEK_STATUS (*FlashWriteEnable)(VEK_ADAPTER_HANDLE handle);                                // 197
    VEK_STATUS (*FlashWriteDisable)(VEK_ADAPTER_HANDLE handle);                               // 198
    VEK_STATUS (*WriteFlash32)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);   // 199
    VEK_STATUS (*WriteFlash16)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);   // 200
    VEK_STATUS (*WriteFlash8)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);     // 201
    // This takes no range and no progress callback: the handle is all it gets. A partial erase
    // goes through EraseFlashRegion, slot 203.
    VEK_STATUS (*EraseFlashImage)(VEK_ADAPTER_HANDLE handle);                                 // 202
    VEK_STATUS (*EraseFlashRegion)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);                         // 203
    // The data are not const, which gives this slot exactly the signature of ReadFlashModule, slot
    // 196. Exchanging the two compiles, and a read would then change the flash.
    VEK_STATUS (*UpdateFlashModule)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset, uint8_t* data,
        uint32_t length);                                                                     // 204
    VEK_STATUS (*WriteFlashModuleWithChecksum)(VEK_ADAPTER_HANDLE handle, uint32_t module);   // 205
    VEK_STATUS (*WriteFlashImage)(
        VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 206
    VEK_STATUS (*WriteFlashImageEx)(
        VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length, uint32_t options,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 207
    // The length stands before the offset here, the reverse of EraseFlashRegion, slot 203. Both
    // are uint32_t, so arguments copied from an erase to the write that follows it must be turned
    // round.
    VEK_STATUS (*WriteFlashRegion)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length, uint32_t offset,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 208
    VEK_STATUS (*WriteFlashRegionEx)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length, uint32_t offset,
        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);                              // 209
    // The signature is that of WriteFlashImageEx, slot 207. Only the choice of slot says that the
    // image is a shared one.
    VEK_STATUS (*WriteSharedFlashImageEx)(
        VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length, uint32_t options,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 210
    VEK_STATUS (*GetFlashSectorSize)(VEK_ADAPTER_HANDLE handle, uint32_t* size);              // 211
    VEK_STATUS (*SetFlashUpdateMode)(VEK_ADAPTER_HANDLE handle, uint32_t mode);               // 212
    // The flag tells ownership for writing from that for reading, while the release at slot 214
    // takes no flag. A caller that returns early on an error still has to go through the release.
    VEK_STATUS (*AcquireFlashOwnership)(VEK_ADAPTER_HANDLE handle, uint8_t write);            // 213
    VEK_STATUS (*ReleaseFlashOwnership)(VEK_ADAPTER_HANDLE handle);                           // 214
    // The start comes before the image here, whereas WriteFlashRegion has its offset after the
    // length. The mismatch is stored apart from the status.
    VEK_STATUS (*VerifyFlash)(
        VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image, uint32_t length,
        uint32_t* mismatch, VEK_FLASH_PROGRESS_CALLBACK progress);                            // 215
    uint32_t (*GetEepromFlashSize)(VEK_ADAPTER_HANDLE handle);                                // 216
    // Adds the leading flash bytes that a comparison leaves out to *skip.
    VEK_STATUS (*AddFlashVerifySkip)(VEK_ADAPTER_HANDLE handle, uint32_t* skip);              // 217
    // Here the module goes out through a pointer and names the one that failed. In
    // VerifyNvmModule, slot 219, it goes in by value and picks the one to compare.
    VEK_STATUS (*VerifyNvm)(
        VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
        uint32_t* failing_module, uint32_t* mismatch, VEK_FLASH_PROGRESS_CALLBACK progress);  // 218
    VEK_STATUS (*VerifyNvmModule)(
        VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length, uint32_t module,
        uint32_t* mismatch, VEK_FLASH_PROGRESS_CALLBACK progress);                            // 219
    VEK_STATUS (*ValidateImageForUpdate)(
        VEK_ADAPTER_HANDLE handle, uint32_t checks, uint8_t* image, uint32_t length);         // 220
    // The register stands before the port, and both are uint32_t. In the write at slot 222 the
    // value is a third one in the row, so the order has to be checked by hand.
    VEK_STATUS (*ReadSbMvrxRegister)(
        VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t port, uint32_t* value);             // 221
    VEK_STATUS (*WriteSbMvrxRegister)(
        VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t port, uint32_t value);              // 222
    // Keep the index that is stored here: DelUdpTunnel, slot 224, removes a tunnel by index and
    // has no argument for the port.
    VEK_STATUS (*AddUdpTunnel)(
        VEK_ADAPTER_HANDLE handle, uint16_t port, uint8_t type, uint8_t* index);              // 223
    VEK_STATUS (*DelUdpTunnel)(VEK_ADAPTER_HANDLE handle, uint8_t index);                     // 224
    VEK_STATUS (*SendNvmUpdateCommand)(VEK_ADAPTER_HANDLE handle);                            // 225
    // The flash layer calls it to clear the write protection of a flash part.
    VEK_STATUS (*WriteFlashStatusRegister)(VEK_ADAPTER_HANDLE handle, uint8_t unprotect);     // 226
    // Three members hold the places 227 to 229 so that GetAdapterStatistics stays at 230. Dropping
    // one would move up all that follow and make their numbers wrong.
    void (*Unused227)();                                                                      // 227
    void (*Unused228)();                                                                      // 228
    void (*Unused229)();                                                                      // 229
    // The record is untyped and its size goes by value, so the caller states which layout it
    // expects by the size it passes.
    VEK_STATUS (*GetAdapterStatistics)(
        VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);                              // 230
    VEK_STATUS (*ClearAdapterStatistics)(VEK_ADAPTER_HANDLE handle);                          // 231
    // There is no output argument, so the figures can only be left in what the handle leads to.
    // The two flags are adjacent: transmit first, then receive.
    VEK_STATUS (*GetAdapterStatisticsEx)(
        VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive);                        // 232
    uint32_t (*GetHwStatFailures)(VEK_ADAPTER_HANDLE handle);                                 // 233
    // The count is a uint8_t and so ends at 255. Names and values, slots 235 and 236, have no
    // output argument and must leave their results where the handle leads.
    uint8_t (*GetStatisticsCount)(VEK_ADAPTER_HANDLE handle);                                 // 234
    VEK_STATUS (*GetStatisticsNames)(VEK_ADAPTER_HANDLE handle);                              // 235
    VEK_STATUS (*GetStatisticsValues)(VEK_ADAPTER_HANDLE handle);                             // 236
    uint32_t (*GetPortNumber)(VEK_ADAPTER_HANDLE handle);                                     // 237
    uint32_t (*GetMediaType)(VEK_ADAPTER_HANDLE handle);                                      // 238
    // The physical layer name is looked up by this value as a whole. The tests expect "10GBase-KR
    // / 10GBase-KX4" for 0x880 but "None" for 0x881, and "Unknown" from an empty adapter.
    VEK_STATUS (*GetSfpModuleType)(VEK_ADAPTER_HANDLE handle, uint32_t* type);                // 239
    uint32_t (*GetSfpType)(VEK_ADAPTER_HANDLE handle);                                        // 240
    VEK_STATUS (*GetReceiveDescriptor)(VEK_ADAPTER_HANDLE handle, void* record);              // 241
    // The index in the name is that of the queue, as the parameter shows, and not the place of a
    // descriptor in its ring. No size goes with the record.
    VEK_STATUS (*GetReceiveDescriptorByIndex)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);                             // 242
    VEK_STATUS (*GetTransmitDescriptor)(VEK_ADAPTER_HANDLE handle, void* record);             // 243
    VEK_STATUS (*GetTransmitDescriptorByIndex)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);                             // 244
    // A bare pointer comes back, with neither a status nor the length of the buffer. The caller
    // has to know that length from elsewhere.
    void* (*GetTransmitBufferOnQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);             // 245
    void* (*GetReceiveBufferOnQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);              // 246
    // This takes the queue and not the buffer. A caller that holds several buffers of one queue
    // therefore cannot say which of them it gives back.
    VEK_STATUS (*ReturnReceiveBufferOnQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);      // 247
    VEK_STATUS (*SetCurrentTxQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);               // 248
    VEK_STATUS (*SetCurrentRxQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue);               // 249
    VEK_STATUS (*ResetQueueState)(VEK_ADAPTER_HANDLE handle);                                 // 250
    uint32_t (*GetCurrentTxQueue)(VEK_ADAPTER_HANDLE handle);                                 // 251
    uint32_t (*GetCurrentRxQueue)(VEK_ADAPTER_HANDLE handle);                                 // 252
    uint32_t (*GetTxQueueCount)(VEK_ADAPTER_HANDLE handle);                                   // 253
    uint32_t (*GetRxQueueCount)(VEK_ADAPTER_HANDLE handle);                                   // 254
    uint32_t (*GetFilterCapability)(VEK_ADAPTER_HANDLE handle, uint32_t kind);                // 255
    // The flag picks the direction, nonzero for transmit. Transmit queue 3 and receive queue 3 are
    // two different queues and need a call each.
    uint8_t (*IsQueueEnabled)(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);   // 256
    VEK_STATUS (*GetTransmitDescriptorCount)(VEK_ADAPTER_HANDLE handle, uint32_t* count);     // 257
    VEK_STATUS (*GetReceiveDescriptorCount)(VEK_ADAPTER_HANDLE handle, uint32_t* count);      // 258
    // The two times have different units: seconds for the whole and milliseconds for the interval.
    // Five seconds at half a second each are passed as 5 and 500, which makes 5000 / 500 = 10
    // intervals.
    VEK_STATUS (*BlinkAdapterLeds)(
        VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);                   // 259
    VEK_STATUS (*BlinkPortLeds)(
        VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);                   // 260
    // TransmitPackets, slot 263, has the same signature, so a fill that exchanges loading and
    // sending compiles. The length is that of the data, and packet_length that of one packet.
    VEK_STATUS (*LoadPackets)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data, uint32_t length,
        uint32_t packet_length, uint32_t* count);                                             // 261
    VEK_STATUS (*ReadPacketBufferInfo)(
        VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length);                      // 262
    VEK_STATUS (*TransmitPackets)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data, uint32_t length,
        uint32_t packet_length, uint32_t* count);                                             // 263
    VEK_STATUS (*AssignTransmitBuffers)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count);                          // 264
    // The address comes before the index here, but after it in WriteReceiveAddress, slot 316. The
    // types differ, so the compiler rejects a function placed in the wrong one of the two.
    VEK_STATUS (*WriteReceiveAddressEntry)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* address, uint32_t index);                   // 265
    // An entry is more than its address: the pools and a valid mark come out as well. Success says
    // that the entry was read, and valid says whether it counts.
    VEK_STATUS (*ReadReceiveAddress)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address, uint64_t* pools,
        uint8_t* valid);                                                                      // 266
    // Three more held places. They keep FillFunctionTable at slot 270, which is member 270 - 72 =
    // 198 when counted from 0.
    void (*Unused267)();                                                                      // 267
    void (*Unused268)();                                                                      // 268
    void (*Unused269)();                                                                      // 269
    // The family's own fill; SetRegisterAccessMethod runs it again.
    void (*FillFunctionTable)(VEK_ADAPTER_HANDLE handle, uint32_t init_flags);                // 270
    VEK_STATUS (*SetMediaType)(VEK_ADAPTER_HANDLE handle, uint32_t type);                     // 271
    VEK_STATUS (*SetPhyAddress)(VEK_ADAPTER_HANDLE handle, uint32_t address);                 // 272
    VEK_STATUS (*GetConfigurationByteMap)(
        VEK_ADAPTER_HANDLE handle, void* map, uint32_t* size);                                // 273
    // The size goes by pointer even though the map is only read, so the call needs a variable and
    // may change it. Do not reuse that variable as the size of the next map without setting it
    // again.
    VEK_STATUS (*SetConfigurationByteMap)(
        VEK_ADAPTER_HANDLE handle, const void* map, uint32_t* size);                          // 274
    uint32_t (*GetPacketBufferSize)(VEK_ADAPTER_HANDLE handle);                               // 275
    // Also stores the size in the adapter structure.
    uint32_t (*GetMaxFrameSize)(VEK_ADAPTER_HANDLE handle);                                   // 276
    VEK_STATUS (*ReadPacketBufferMemory)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);                          // 277
    VEK_STATUS (*WritePacketBufferMemory)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);                           // 278
    VEK_STATUS (*ReadFifoMemory)(
        VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index, uint32_t* value);         // 279
    VEK_STATUS (*GetPacketBufferRange)(
        VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start, uint32_t* end);          // 280
    // The presence is told by found, apart from the status, so test both before using the rest. In
    // PCI the capability lies in configuration space and the table in a memory region, so the two
    // offsets count from different bases.
    VEK_STATUS (*GetMsixInformation)(
        VEK_ADAPTER_HANDLE handle, uint32_t* vectors, uint64_t* table_address,
        uint32_t* table_offset, uint32_t* capability_offset, uint8_t* found);                 // 281
    // Slots 282 and 283 share a signature and differ in where the number comes from. The cached
    // one can be older than the other.
    VEK_STATUS (*GetCachedPepNumber)(VEK_ADAPTER_HANDLE handle, uint8_t* number);             // 282
    VEK_STATUS (*GetPepNumber)(VEK_ADAPTER_HANDLE handle, uint8_t* number);                   // 283
    VEK_STATUS (*SetVxlanUdpPort)(VEK_ADAPTER_HANDLE handle, uint16_t port);                  // 284
    VEK_STATUS (*GetMsiCapability)(
        VEK_ADAPTER_HANDLE handle, uint32_t* capability_offset, uint8_t* found);              // 285
    VEK_STATUS (*GetPciExpressInfo)(
        VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information);                        // 286
    VEK_STATUS (*InitializeCapabilities)(VEK_ADAPTER_HANDLE handle);                          // 287
    VEK_STATUS (*SetChecksumOffload)(VEK_ADAPTER_HANDLE handle, uint32_t mask);               // 288
    // A VLAN ID has 12 bits by IEEE 802.1Q, so the meaningful values are 0 to 4095 although the
    // parameter has 32 bits.
    uint8_t (*IsVlanEnabled)(VEK_ADAPTER_HANDLE handle, uint32_t vlan);                       // 289
    VEK_STATUS (*SetVlanFilter)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                   // 290
    VEK_STATUS (*SetQuvixMode)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                    // 291
    // The class count goes by pointer in a call that sets something, so it may come back with
    // another value than the one passed in.
    VEK_STATUS (*SetFifoSize)(
        VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count);                    // 292
    uint32_t (*GetOffloadCapabilities)(VEK_ADAPTER_HANDLE handle);                            // 293
    uint32_t (*GetReceiveAddressCount)(VEK_ADAPTER_HANDLE handle);                            // 294
    uint8_t (*IsJumboFrameSupported)(VEK_ADAPTER_HANDLE handle);                              // 295
    // This is the limit, and GetUsedIpSecSaCount, slot 298, is the number taken: 1024 with 3 in
    // use leaves 1021. The two come from separate calls, so the difference can be out of date when
    // it is used.
    uint32_t (*GetMaxIpSecSaCount)(VEK_ADAPTER_HANDLE handle);                                // 296
    uint8_t (*IsTimeSyncSupported)(VEK_ADAPTER_HANDLE handle);                                // 297
    uint32_t (*GetUsedIpSecSaCount)(VEK_ADAPTER_HANDLE handle);                               // 298
    VEK_STATUS (*EnableVirtualDevices)(
        VEK_ADAPTER_HANDLE handle, uint32_t count, uint8_t enable);                           // 299
    VEK_STATUS (*GetVirtualDeviceInfo)(
        VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations, uint32_t* count);          // 300
    // Neither mailbox slot takes a length, so both sides must know the size of a message
    // beforehand. The message to be written is not const either.
    VEK_STATUS (*WriteMailbox)(VEK_ADAPTER_HANDLE handle, void* message);                     // 301
    VEK_STATUS (*ReadMailbox)(VEK_ADAPTER_HANDLE handle, void* message);                      // 302
    uint32_t (*GetPhyType)(VEK_ADAPTER_HANDLE handle);                                        // 303
    VEK_STATUS (*SetStoreBadPacket)(VEK_ADAPTER_HANDLE handle, uint8_t enable);               // 304
    // There is no offset and no size, so the callee decides what is read and how much is stored.
    // The caller must provide room for all of it.
    VEK_STATUS (*ReadPciConfig)(VEK_ADAPTER_HANDLE handle, uint32_t* value);                  // 305
    VEK_STATUS (*SetLineLoopback)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                 // 306
    // Queue and filter are adjacent uint8_t arguments, so exchanging them compiles. The EtherType
    // is the 16-bit type field of an Ethernet frame.
    VEK_STATUS (*SetupBcnFilter)(
        VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter, uint16_t ether_type,
        uint8_t enable);                                                                      // 307
    VEK_STATUS (*SetAdapterConfiguration)(
        VEK_ADAPTER_HANDLE handle, const VEK_ADAPTER_CONFIGURATION* configuration);           // 308
    uint32_t (*GetPacketBufferTotal)(VEK_ADAPTER_HANDLE handle);                              // 309
    VEK_STATUS (*GetPacketBufferBounds)(
        VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint32_t* start, uint32_t* end);         // 310
    // ReadPacketBufferMemory, slot 277, has the same signature. A family can have one and lack the
    // other, so each pointer needs its own test for null.
    VEK_STATUS (*ReadPacketBufferDword)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);                          // 311
    VEK_STATUS (*GetTransmitDescriptorCountOnQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count);                          // 312
    VEK_STATUS (*GetQueueLimits)(
        VEK_ADAPTER_HANDLE handle, uint32_t* pools, uint32_t* queues_per_pool,
        uint8_t* spread);                                                                     // 313
    // Only the handle goes in and only a status comes out, so the times have to be left in what
    // the handle leads to. Slots 338 and 339 store theirs through a pointer instead.
    VEK_STATUS (*GetTimestamps)(VEK_ADAPTER_HANDLE handle);                                   // 314
    VEK_STATUS (*SetPromiscuousMode)(VEK_ADAPTER_HANDLE handle, uint32_t mode);               // 315
    VEK_STATUS (*WriteReceiveAddress)(
        VEK_ADAPTER_HANDLE handle, uint32_t index, const uint8_t* address);                   // 316
    VEK_STATUS (*SetQueueRate)(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t rate);     // 317
    uint32_t (*GetNumOfSupportedVfs)(VEK_ADAPTER_HANDLE handle);                              // 318
    VEK_STATUS (*GetRssHwSpecs)(
        VEK_ADAPTER_HANDLE handle, uint32_t* queue_count, uint32_t* table_size);              // 319
    VEK_STATUS (*SetupRss)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                        // 320
    // The argument is a hash and not an index. In RSS the low bits of the hash pick the entry:
    // with 128 entries, hash 0x1234 leads to entry 0x1234 & 0x7F = 52.
    uint8_t (*ReadRetaEntry)(VEK_ADAPTER_HANDLE handle, uint32_t hash);                       // 321
    // The answer is yes or no, and the position of the entry does not come back. A caller that
    // wants to change the entry still has to find its index.
    uint8_t (*FindReceiveAddress)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* address, uint32_t pool);                    // 322
    uint32_t (*GetLinkMode)(VEK_ADAPTER_HANDLE handle);                                       // 323
    VEK_STATUS (*SetLinkMode)(VEK_ADAPTER_HANDLE handle, uint32_t mode);                      // 324
    // `modes` has room for VEK_MAX_LINK_MODES codes.
    VEK_STATUS (*GetSupportedLinkMode)(
        VEK_ADAPTER_HANDLE handle, uint32_t* modes, uint32_t* count);                         // 325
    VEK_STATUS (*EnableRxFcoeFiltering)(VEK_ADAPTER_HANDLE handle, uint8_t enable);           // 326
    VEK_STATUS (*SetFcoeLegacyMode)(VEK_ADAPTER_HANDLE handle, uint8_t enable);               // 327
    VEK_STATUS (*ReadMacAddressFromNvm)(
        VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address);                          // 328
    VEK_STATUS (*WriteMacAddressToEeprom)(
        VEK_ADAPTER_HANDLE handle, uint32_t kind, const uint8_t* address);                    // 329
    // The index comes last, after the address, both here and in the write at slot 331. Kind and
    // index are both uint32_t but have the address between them, which makes an exchange fail to
    // compile.
    VEK_STATUS (*ReadMacAddressByIndex)(
        VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address, uint32_t index);          // 330
    VEK_STATUS (*WriteMacAddressByIndex)(
        VEK_ADAPTER_HANDLE handle, uint32_t kind, const uint8_t* address, uint32_t index);    // 331
    VEK_STATUS (*WriteIndirectRegister)(
        VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value);                             // 332
    VEK_STATUS (*ReadIndirectRegister)(
        VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value);                            // 333
    // No length goes with the text here, nor at slots 335 and 366, so the callee cannot know the
    // room. The caller has to provide enough for the longest text that the public counterpart
    // allows.
    VEK_STATUS (*GetNvmVersionString)(VEK_ADAPTER_HANDLE handle, char* text);                 // 334
    VEK_STATUS (*GetInvmVersionString)(VEK_ADAPTER_HANDLE handle, char* text);                // 335
    uint8_t (*IsFlashModuleIdValid)(VEK_ADAPTER_HANDLE handle, uint32_t module);              // 336
    // Slots 337 to 339 have one signature and store a 64-bit time each: that of the clock, of a
    // sent packet and of a received one. A fill must match them by name.
    VEK_STATUS (*GetSystemTime)(VEK_ADAPTER_HANDLE handle, uint64_t* time);                   // 337
    VEK_STATUS (*GetTxTimestamp)(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);             // 338
    VEK_STATUS (*GetRxTimestamp)(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);             // 339
    VEK_STATUS (*ClearTxTimestamp)(VEK_ADAPTER_HANDLE handle);                                // 340
    VEK_STATUS (*ClearRxTimestamp)(VEK_ADAPTER_HANDLE handle);                                // 341
    // The number has 16 bits and wraps from 65535 to 0, so compare it for equality with that of
    // the expected packet and not by size.
    VEK_STATUS (*GetRxTimestampSequenceId)(
        VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id);                                    // 342
    // The interval is unsigned but the correction is signed, so it can point either way. A
    // negative number passed as the interval would become a huge one.
    VEK_STATUS (*SetTimeIncrement)(
        VEK_ADAPTER_HANDLE handle, uint64_t interval, int64_t correction);                    // 343
    VEK_STATUS (*DumpTimeSyncState)(VEK_ADAPTER_HANDLE handle);                               // 344
    // The parameter is a VEK_SCALED_TIME, while GetSystemTime, slot 337, stores a uint64_t. Look
    // at how the two relate before handing a time that was read back to this slot.
    VEK_STATUS (*SetSystemTime)(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period);           // 345
    // The offset is signed, so the clock can go back as well as forward. Moving it by an offset
    // needs no read first, unlike computing a new time and setting it.
    VEK_STATUS (*AdjustSystemTime)(VEK_ADAPTER_HANDLE handle, int64_t offset);                // 346
    VEK_STATUS (*SetWakeUpFilter)(VEK_ADAPTER_HANDLE handle, uint32_t filters);               // 347
    VEK_STATUS (*ClearWakeUpStatus)(VEK_ADAPTER_HANDLE handle);                               // 348
    VEK_STATUS (*GetWakeUpStatus)(VEK_ADAPTER_HANDLE handle, uint32_t* status);               // 349
    // Five results of one type stand in a row, first the two words and then the three bits. Each
    // bit takes a whole uint32_t, and a wrong order compiles.
    VEK_STATUS (*GetFlexFilterData)(
        VEK_ADAPTER_HANDLE handle, uint32_t filter, uint32_t* word1, uint32_t* word2,
        uint32_t* bit1, uint32_t* bit2, uint32_t* bit3);                                      // 350
    VEK_STATUS (*SetNoSnoop)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                      // 351
    VEK_STATUS (*SetManageabilityFilters)(
        VEK_ADAPTER_HANDLE handle, uint32_t word1, uint32_t word2);                           // 352
    uint8_t (*TestCsrAccessViaPciIo)(VEK_ADAPTER_HANDLE handle);                              // 353
    VEK_STATUS (*SetEeeItem)(VEK_ADAPTER_HANDLE handle, uint32_t item, uint32_t value);       // 354
    // Its signature differs from that of SetEeeItem, slot 354, in the pointer alone: the item
    // picks what is meant, and the value comes out instead of going in.
    VEK_STATUS (*GetEeeCapabilities)(
        VEK_ADAPTER_HANDLE handle, uint32_t item, uint32_t* value);                           // 355
    VEK_STATUS (*ReadEeeAdvertisement)(VEK_ADAPTER_HANDLE handle, uint8_t* value);            // 356
    VEK_STATUS (*SetEeeDefaults)(VEK_ADAPTER_HANDLE handle);                                  // 357
    // Slots 358 to 361 all take a handle and a flag. The compiler cannot tell them apart, so a
    // wrong name in the fill would switch another feature.
    VEK_STATUS (*SetEee)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                          // 358
    VEK_STATUS (*SetK1)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                           // 359
    VEK_STATUS (*SetK1Config)(VEK_ADAPTER_HANDLE handle, uint8_t enable);                     // 360
    VEK_STATUS (*SetJumboFrameWorkaround)(VEK_ADAPTER_HANDLE handle, uint8_t enable);         // 361
    // The status tells whether the check has run, and the answer is in overheated. A caller that
    // looks at the status alone would take a hot adapter for a cool one.
    VEK_STATUS (*CheckOverheating)(VEK_ADAPTER_HANDLE handle, uint8_t* overheated);           // 362
    VEK_STATUS (*ResetExternalPhyLink)(VEK_ADAPTER_HANDLE handle);                            // 363
    VEK_STATUS (*GetThermalState)(VEK_ADAPTER_HANDLE handle, uint32_t* state);                // 364
    VEK_STATUS (*LoadFirmware)(
        VEK_ADAPTER_HANDLE handle, const void* image, uint32_t length);                       // 365
    VEK_STATUS (*GetFirmwareVersionString)(VEK_ADAPTER_HANDLE handle, char* text);            // 366
    // Two kinds of status meet here: the returned one is about the call, and the one behind the
    // pointer is that of the firmware. Read the second only if the first is VEK_SUCCESS.
    VEK_STATUS (*GetFirmwareStatus)(VEK_ADAPTER_HANDLE handle, uint32_t* status);             // 367
    uint8_t (*IsManageabilityEnabled)(VEK_ADAPTER_HANDLE handle);                             // 368
    VEK_STATUS (*DetectOtp)(VEK_ADAPTER_HANDLE handle);                                       // 369
    VEK_STATUS (*IsOtpAvailable)(VEK_ADAPTER_HANDLE handle, uint8_t* available);              // 370
    VEK_STATUS (*GetOtpSize)(VEK_ADAPTER_HANDLE handle, uint32_t* size);                      // 371
    // Data and lock bits are two arrays, each with a length of its own that goes by pointer. Both
    // lengths may change, so set both again before another call.
    VEK_STATUS (*ReadOtp)(
        VEK_ADAPTER_HANDLE handle, uint8_t* data, uint32_t* length, uint8_t* lock_bits,
        uint32_t* lock_count);                                                                // 372
    // Writes no more than *length bytes.
    VEK_STATUS (*WriteOtp)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t* length,
        const uint8_t* lock_bits, uint32_t* lock_count);                                      // 373
    // Called after WriteOtp has succeeded.
    VEK_STATUS (*UpdateOtpShadow)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length);                     // 374
    VEK_STATUS (*ReadOtp32)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);     // 375
    VEK_STATUS (*WriteOtp32)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);     // 376
    VEK_STATUS (*GetOtpLockBit)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* bit);    // 377
    VEK_STATUS (*SetOtpLockBit)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t bit);     // 378
    VEK_STATUS (*GetOtpProtectionStatus)(VEK_ADAPTER_HANDLE handle, uint32_t* status);        // 379
    VEK_STATUS (*GetAvailableOtpSize)(VEK_ADAPTER_HANDLE handle, uint32_t* size);             // 380
    // The record is untyped and no size goes with it, so the caller must pass the structure that
    // the callee fills, in full.
    VEK_STATUS (*ReadThermalData)(VEK_ADAPTER_HANDLE handle, void* record);                   // 381
    VEK_STATUS (*SetBypassField)(
        VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t setting);                         // 382
    VEK_STATUS (*SetBypassWatchdogTimeout)(VEK_ADAPTER_HANDLE handle, uint32_t code);         // 383
    VEK_STATUS (*SetBypassWatchdog)(VEK_ADAPTER_HANDLE handle, uint8_t enable);               // 384
    VEK_STATUS (*GetBypassField)(
        VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t* setting);                        // 385
    // This reads in one call what takes two to set: the timeout code through slot 383 and the
    // switch through slot 384.
    VEK_STATUS (*GetBypassWatchdog)(
        VEK_ADAPTER_HANDLE handle, uint8_t* enabled, uint32_t* code);                         // 386
    VEK_STATUS (*ClearBypassLog)(VEK_ADAPTER_HANDLE handle);                                  // 387
    VEK_STATUS (*ReadAltRam32)(
        VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);                        // 388
    VEK_STATUS (*WriteAltRam32)(
        VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value);                         // 389
    VEK_STATUS (*ReadAltRam)(
        VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count, uint32_t* buffer);       // 390
    // The buffer is not const although it is the source, which gives this slot the signature of
    // ReadAltRam, slot 390. Exchanging the two compiles, and a read would then write whatever the
    // buffer holds.
    VEK_STATUS (*WriteAltRam)(
        VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count, uint32_t* buffer);       // 391
    VEK_STATUS (*GetAltRamSize)(VEK_ADAPTER_HANDLE handle, uint32_t* size);                   // 392
    // Unlike AcquireFlashOwnership, slot 213, this has no flag for reading or writing. It is
    // paired with slot 394, which has the same signature.
    VEK_STATUS (*AcquirePhyFlashOwnership)(VEK_ADAPTER_HANDLE handle);                        // 393
    VEK_STATUS (*ReleasePhyFlashOwnership)(VEK_ADAPTER_HANDLE handle);                        // 394
    VEK_STATUS (*WritePhyFlash8)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);  // 395
    VEK_STATUS (*WritePhyFlash16)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);                          // 396
    VEK_STATUS (*WritePhyFlash32)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);                          // 397
    // The image is const here, whereas WriteFlashImage, slot 206, may alter the one it gets. The
    // flag decides whether an erase goes ahead of the write.
    VEK_STATUS (*WritePhyFlashImage)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
        uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress);                           // 398
    VEK_STATUS (*ReadPhyFlash8)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);  // 399
    VEK_STATUS (*ReadPhyFlash16)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);                         // 400
    VEK_STATUS (*ReadPhyFlash32)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);                         // 401
    // The length goes by value, so a shorter read cannot be reported through it. ReadFlashImage,
    // slot 195, takes a pointer for the same argument.
    VEK_STATUS (*ReadPhyFlashImage)(
        VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 402
    VEK_STATUS (*ErasePhyFlash)(VEK_ADAPTER_HANDLE handle);                                   // 403
    // Fills the adapter's PhyFlash.
    VEK_STATUS (*DetectPhyFlash)(VEK_ADAPTER_HANDLE handle);                                  // 404
    // The image consists of 16-bit words, but the name of the length does not give its unit, as
    // word_count does elsewhere. Settle that at the public counterpart before computing it from a
    // size.
    VEK_STATUS (*UploadFirmwareModule)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, const uint16_t* image, uint32_t length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 405
    // Two untyped records without sizes follow each other, so the compiler notices neither a wrong
    // type nor a wrong order.
    VEK_STATUS (*GetPhyFirmwareModuleInfo)(
        VEK_ADAPTER_HANDLE handle, uint32_t module, void* record1, void* record2);            // 406
    VEK_STATUS (*WritePhyEeprom8)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);                           // 407
    // The slots for the PHY EEPROM follow those for the PHY flash, but have single access in bytes
    // only. The image slots 408 and 410 have the signatures of 398 and 402.
    VEK_STATUS (*WritePhyEepromImage)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
        uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress);                           // 408
    VEK_STATUS (*ReadPhyEeprom8)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);                          // 409
    VEK_STATUS (*ReadPhyEepromImage)(
        VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 410
    VEK_STATUS (*ErasePhyEeprom)(VEK_ADAPTER_HANDLE handle);                                  // 411
    // Fills the adapter's PhyEeprom.
    VEK_STATUS (*DetectPhyEeprom)(VEK_ADAPTER_HANDLE handle);                                 // 412
    uint8_t (*IsNvmFeatureConfigSupported)(VEK_ADAPTER_HANDLE handle);                        // 413
    // The length has 16 bits, so 65535 is the most that can be passed, and 65536 would arrive as
    // 0. ReadNvmFeatureConfig, slot 417, has the same signature, and the writes at 415 and 416
    // share theirs.
    VEK_STATUS (*ReadNvmFeatureConfigDirect)(
        VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer, uint16_t length,
        uint16_t* count);                                                                     // 414
    VEK_STATUS (*WriteNvmFeatureConfigDirect)(
        VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length, uint16_t count);            // 415
    VEK_STATUS (*WriteNvmFeatureConfig)(
        VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length, uint16_t count);            // 416
    VEK_STATUS (*ReadNvmFeatureConfig)(
        VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer, uint16_t length,
        uint16_t* count);                                                                     // 417
    uint8_t (*GetPhyIdNvmConfiguration)(VEK_ADAPTER_HANDLE handle);                           // 418
    VEK_STATUS (*WritePhyIdNvmByte)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);                           // 419
    VEK_STATUS (*ReadPhyIdNvmByte)(
        VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);                          // 420
    // There is no flag for erasing first, unlike at slots 398 and 408, so a caller cannot ask for
    // an erase here.
    VEK_STATUS (*WritePhyIdNvmImage)(
        VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 421
    VEK_STATUS (*ReadPhyIdNvmImage)(
        VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
        VEK_FLASH_PROGRESS_CALLBACK progress);                                                // 422
};
// Each member is one function pointer, so the size is the number of slots times that of a pointer:
// 351 * 8 = 2808 bytes where a pointer has 8. This catches a member that was added or dropped. Two
// exchanged members keep the size, so their order rests on the numbers at the line ends.
static_assert(sizeof(VEK_ADAPTER_FUNCTION_TABLE) ==
              (VEK_LAST_SLOT - VEK_FIRST_SLOT + 1) * sizeof(void (*)()));

// A second table, numbered from 0 and without a size check, so the numbers at the line ends have
// to be kept right by hand. Slot 2 creates the VF record on which the slots that take one work,
// and slot 3 ends its life: no pointer to it may be used after that.
struct VEK_ADAPTER_EXTENSION_TABLE {
    // The direction is a uint32_t in this table and a uint8_t in the other one. A function written
    // for a slot there does not fit here without a change.
    VEK_STATUS (*EnableQueue)(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit);  // 0
    VEK_STATUS (*DisableQueue)(
        VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit);                        // 1
    // Allocates the record, which may be longer than a VEK_VF_RECORD, and sets its Port.
    VEK_STATUS (*VfInitializeAdapter)(
        VEK_ADAPTER_HANDLE handle, uint32_t vf_number, VEK_VF_RECORD** vf, uint32_t flags);   // 2
    // Frees the record.
    VEK_STATUS (*VfReleaseAdapter)(VEK_VF_RECORD* vf);                                        // 3
    VEK_STATUS (*VfInitializeAdminQ)(VEK_VF_RECORD* vf, uint32_t entries);                    // 4
    VEK_STATUS (*VfStopAdminQ)(VEK_VF_RECORD* vf);                                            // 5
    // This differs from SendAdminQCommand, slot 82 of the other table, in its first argument and
    // in the width of the last one, so the two need separate functions.
    VEK_STATUS (*VfSendAdminQCommand)(
        VEK_VF_RECORD* vf, void* descriptor, uint32_t descriptor_size, void* buffer,
        uint32_t buffer_size, uint32_t asynchronous);                                         // 6
    // This holds number 7 with the signature of an ordinary slot, as slot 15 does for its number.
    // Removing it would shift the slots that follow.
    VEK_STATUS (*VfNotImplemented7)(VEK_VF_RECORD* vf);                                       // 7
    // The length has 16 bits, so a message ends at 65535 bytes, and a length of 65536 would arrive
    // as 0.
    VEK_STATUS (*VfSendMessageToPf)(
        VEK_VF_RECORD* vf, const void* message, uint16_t length);                             // 8
    // The receiving side takes the adapter and not the VF record that VfSendMessageToPf gets. Its
    // signature has no argument that names a VF.
    VEK_STATUS (*VfReceiveMessageFromPf)(
        VEK_ADAPTER_HANDLE handle, void* message, uint16_t* length);                          // 9
    // The number of the VF is passed beside its record here, while the receiving slot 11 makes do
    // with the record.
    VEK_STATUS (*VfSendMessageToPfWithBuffer)(
        VEK_VF_RECORD* vf, uint32_t vf_number, const void* message, uint16_t length);         // 10
    VEK_STATUS (*VfReceiveMessageFromPfWithBuffer)(
        VEK_VF_RECORD* vf, void* message, uint16_t* length);                                  // 11
    // The queue comes out through a pointer and the result is a status. GetCurrentTxQueue, slot
    // 251 of the other table, returns the queue directly.
    VEK_STATUS (*VfGetCurrentTxQueue)(VEK_VF_RECORD* vf, uint32_t* queue);                    // 12
    VEK_STATUS (*VfGetCurrentRxQueue)(VEK_VF_RECORD* vf, uint32_t* queue);                    // 13
    VEK_STATUS (*VfReceiveAdminQEvent)(
        VEK_VF_RECORD* vf, void* descriptor, uint32_t descriptor_size, void* buffer,
        uint32_t buffer_size, uint32_t* pending);                                             // 14
    VEK_STATUS (*VfNotImplemented15)(VEK_VF_RECORD* vf);                                      // 15
    VEK_STATUS (*VfEnableQueue)(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit);        // 16
    VEK_STATUS (*VfDisableQueue)(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit);       // 17
    VEK_STATUS (*VfAllocateTransmitResources)(
        VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount);                            // 18
    // The queue stands last, behind the amount, and the queue count keeps its place in front.
    // Putting the queue first, as other slots do, compiles and would be taken for a count.
    VEK_STATUS (*VfAllocateTransmitResourcesPerQueue)(
        VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount, uint32_t queue);            // 19
    VEK_STATUS (*VfAllocateReceiveResources)(
        VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount);                            // 20
    VEK_STATUS (*VfAllocateReceiveResourcesPerQueue)(
        VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount, uint32_t queue);            // 21
    // Slots 22 to 25 release in the order in which 18 to 21 allocate: transmit before receive, and
    // the whole before the single queue.
    VEK_STATUS (*VfFreeTransmitResources)(VEK_VF_RECORD* vf);                                 // 22
    VEK_STATUS (*VfFreeTransmitResourcesPerQueue)(VEK_VF_RECORD* vf, uint32_t queue);         // 23
    VEK_STATUS (*VfFreeReceiveResources)(VEK_VF_RECORD* vf);                                  // 24
    VEK_STATUS (*VfFreeReceiveResourcesPerQueue)(VEK_VF_RECORD* vf, uint32_t queue);          // 25
    // This slot gets neither an adapter nor a VF record, so the caller cannot say which adapter it
    // is asking about.
    VEK_STATUS (*GetNvmImageParameter)(uint32_t* value);                                      // 26
    // The image is in the caller's memory and not const, so changes land in that copy. Its size
    // counts 16-bit words and not bytes.
    VEK_STATUS (*PreserveFeatureConfiguration)(
        VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count);                     // 27
};
// clang-format on
