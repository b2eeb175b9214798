// Resetting the Qlx PHY, and the programs of its three kinds of processor (QLX_PROCESSOR_...).
// An upload changes only the processor's RAM. Counts are in 16-bit words.
#pragma once
#include <cstdint>

#include "module5/phy/brenq_qlx_access.h"
#include "vek/flash.h"

constexpr QLX_REGISTER QLX_RESET_CONTROL = QlxQuietRegister(0xF404);
constexpr uint16_t QLX_KAXO_RUN = 0;
constexpr uint16_t QLX_KAXO_HOLD = 0x2000;

// The pin is used only when it is asked for alone.
constexpr uint16_t QLX_RESET_FIRST_SOFT = 0x1;
constexpr uint16_t QLX_RESET_SECOND_SOFT = 0x2;
constexpr uint16_t QLX_RESET_KAXO = 0x4;
constexpr uint16_t QLX_RESET_BY_PIN = 0x8;

VEK_STATUS _VekBrenqQlxResetPhy(VEK_ADAPTER_HANDLE handle);  // all soft resets
VEK_STATUS _VekBrenqQlxResetPhyEx(VEK_ADAPTER_HANDLE handle, uint16_t flags);

// ---- The KAXO processor's RAM

constexpr uint32_t QLX_KAXO_RAM_WORDS = 32768;

constexpr QLX_REGISTER QLX_RAM_ADDRESS = QlxQuietRegister(0xF840);
constexpr QLX_REGISTER QLX_RAM_DATA = QlxQuietRegister(0xF841);
constexpr QLX_REGISTER QLX_RAM_READ_DATA = QlxQuietRegister(0xF842);
constexpr QLX_REGISTER QLX_RAM_MODE = QlxQuietRegister(0xF844);
constexpr BIT_FIELD QLX_RAM_MODE_STEP_AFTER_WRITE = Bits(1, 1);
constexpr BIT_FIELD QLX_RAM_MODE_STEP_AFTER_READ = Bits(0, 0);

enum QLX_RAM_COMMAND : uint16_t { QLX_RAM_READ = 1, QLX_RAM_WRITE = 2 };

// Gives the command and waits for its end.
VEK_STATUS _VekBrenqQlxWaitForKaxoRam(VEK_ADAPTER_HANDLE handle, QLX_RAM_COMMAND command);

// For both, QLX_RAM_MODE must make the address step. A word that was read is fetched from `data`.
VEK_STATUS QlxWriteRam(VEK_ADAPTER_HANDLE handle, uint16_t address, const uint16_t* words,
                       uint32_t count, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS QlxReadRam(VEK_ADAPTER_HANDLE handle, uint16_t address, QLX_REGISTER data,
                      uint16_t* words, uint32_t count);

// With `reset` the processor is held meanwhile and runs afterwards, also after a failure.
VEK_STATUS _VekBrenqQlxUploadKaxoFirmware(VEK_ADAPTER_HANDLE handle, const uint16_t* words,
                                          uint32_t count, uint8_t reset,
                                          VEK_FLASH_PROGRESS_CALLBACK progress);
// `words` has room for the whole RAM.
VEK_STATUS _VekBrenqQlxDownloadKaxoFirmware(VEK_ADAPTER_HANDLE handle, uint16_t* words,
                                            uint32_t* count);

// ---- Modules

// `buffer` (`size` bytes) is the NVM's PHY module with all three programs; a smaller one is taken
// for the program itself.
VEK_STATUS _VekBrenqQlxUploadFirmwareModule(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint16_t* buffer, uint32_t size,
                                            VEK_FLASH_PROGRESS_CALLBACK progress);
// Refuses a program that does not lie inside the buffer.
VEK_STATUS _VekBrenqQlxGetUcodeModuleFromBuffer(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                const uint16_t* buffer, uint32_t size,
                                                const uint16_t** words, uint32_t* count);
// To the SBus master or to all SerDes lanes. An instruction is two words, the low one first.
VEK_STATUS _VekBrenqQlxUploadFirmwareIndirect(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                              const uint16_t* words, uint32_t count,
                                              VEK_FLASH_PROGRESS_CALLBACK progress);

// The version in the high half, the build in the low one.
VEK_STATUS _VekBrenqQlxGetFirmwareVersionEx(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            uint32_t* version);

// Long transfers report after every 200 of their units.
void QlxReportProgress(VEK_FLASH_PROGRESS_CALLBACK progress, uint32_t done, uint32_t total);
