// Accesses to the Qlx PHY's registers, and the SerDes bus (SBus) behind them. Where a routine takes
// a `failure` text, that is traced when it fails.
#pragma once
#include <cstdint>
#include <span>

#include "vek/records.h"
#include "vek/registers.h"
#include "vek/status.h"

struct QLX_REGISTER {
    uint8_t Device;
    uint16_t Number;
    bool Traced = true;  // its accesses go through the public operations and show in the trace
};

constexpr uint8_t QLX_OWN_DEVICE = 31;  // what no standard describes

constexpr QLX_REGISTER QlxOwnRegister(uint16_t number) { return {QLX_OWN_DEVICE, number}; }
// Those of the resets, the KAXO processor's RAM and the EEPROM.
constexpr QLX_REGISTER QlxQuietRegister(uint16_t number) { return {QLX_OWN_DEVICE, number, false}; }

VEK_STATUS QlxRead(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, uint16_t* value,
                   const char* failure = nullptr);
VEK_STATUS QlxWrite(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, uint16_t value,
                    const char* failure = nullptr);
VEK_STATUS QlxUpdate(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, BIT_FIELD field, uint16_t bits,
                     const char* failure = nullptr);
// VEK_TIMEOUT when the field is still not 0 after 20 reads.
VEK_STATUS QlxWaitUntilClear(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, BIT_FIELD field,
                             uint32_t pause_microseconds = 100);

struct QLX_STEP {
    QLX_REGISTER Register;
    uint16_t Value;
    const char* Failure = nullptr;
};

// Writes the steps up to the first failure.
VEK_STATUS QlxPlay(VEK_ADAPTER_HANDLE handle, std::span<const QLX_STEP> steps);

// ---- The SBus

constexpr uint8_t QLX_SBUS_FIRST_LANE = 1;
constexpr uint8_t QLX_SBUS_MASTER = 0xFD;
constexpr uint8_t QLX_SBUS_ALL_LANES = 0xFF;

VEK_STATUS QlxSbusRead(VEK_ADAPTER_HANDLE handle, uint8_t receiver, uint8_t reg, uint32_t* data);
VEK_STATUS QlxSbusWrite(VEK_ADAPTER_HANDLE handle, uint8_t receiver, uint8_t reg, uint32_t data);

// A burst writes one register many times, and names it only once.
VEK_STATUS QlxSbusBeginBurst(VEK_ADAPTER_HANDLE handle, uint8_t receiver, uint8_t reg);
VEK_STATUS QlxSbusWriteData(VEK_ADAPTER_HANDLE handle, uint32_t data);

// The PHY's processors, which are also the modules of its firmware.
constexpr uint32_t QLX_PROCESSOR_SBUS_MASTER = 0;
constexpr uint32_t QLX_PROCESSOR_SERDES = 1;
constexpr uint32_t QLX_PROCESSOR_KAXO = 2;

// A question to the SBus master or to the processor of a SerDes lane.
struct QLX_SBUS_INTERRUPT {
    uint32_t Kind;  // of processor
    uint32_t Code;
    uint16_t ResultMask;
    uint16_t ExpectedResult;
};

// *result is what the processor showed last. VEK_IO_FAILURE: that is not the expected answer, be
// the processor done or not. VEK_TIMEOUT: it is, but the processor is still busy.
VEK_STATUS QlxSbusInterrupt(VEK_ADAPTER_HANDLE handle, uint8_t receiver,
                            const QLX_SBUS_INTERRUPT& interrupt, uint16_t data, uint16_t* result);
