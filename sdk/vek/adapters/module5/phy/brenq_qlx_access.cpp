#include "module5/phy/brenq_qlx_access.h"

#include <iterator>

#include "module5/phy/brenq_phy.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kPolls = 20;
constexpr uint32_t kInterruptPollUs = 100;

constexpr QLX_REGISTER SBUS_COMMAND = QlxOwnRegister(0xF441);
constexpr uint16_t SBUS_COMMAND_WRITE = 0x21;
constexpr uint16_t SBUS_COMMAND_READ = 0x22;
constexpr QLX_REGISTER SBUS_ADDRESS = QlxOwnRegister(0xF442);
constexpr QLX_REGISTER SBUS_EXECUTE = QlxOwnRegister(0xF443);
constexpr BIT_FIELD SBUS_EXECUTE_BUSY = Bits(1, 0);
constexpr uint16_t SBUS_EXECUTE_START = 1;
constexpr QLX_REGISTER SBUS_WRITE_LOW = QlxOwnRegister(0xF444);
constexpr QLX_REGISTER SBUS_WRITE_HIGH = QlxOwnRegister(0xF445);
constexpr QLX_REGISTER SBUS_READ_LOW = QlxOwnRegister(0xF448);
constexpr QLX_REGISTER SBUS_READ_HIGH = QlxOwnRegister(0xF449);

constexpr BIT_FIELD kHighHalf = Bits(31, 16);
constexpr BIT_FIELD kLowHalf = Bits(15, 0);

constexpr uint8_t kMasterInterruptStart = 7;

struct INTERRUPT_REGISTERS {
    uint8_t Request;
    BIT_FIELD RequestData;
    uint8_t Answer;
    BIT_FIELD AnswerBusy;
    BIT_FIELD AnswerResult;
};

// By kind of processor.
constexpr INTERRUPT_REGISTERS kInterruptRegisters[] = {
    {2, kHighHalf, 8, Bits(15, 15), kHighHalf},
    {3, kLowHalf, 4, Bits(16, 16), kLowHalf},
};

VEK_STATUS Traced(VEK_STATUS status, const char* failure) {
    return failure == nullptr ? status : VekTraceFailure(status, BRENQ_TRACE_PHY, "%s", failure);
}

constexpr uint16_t SbusAddress(uint8_t receiver, uint8_t reg) { return receiver << 8 | reg; }

VEK_STATUS Select(VEK_ADAPTER_HANDLE handle, uint16_t command, uint8_t receiver, uint8_t reg) {
    const QLX_STEP steps[] = {
        {SBUS_COMMAND, command, "Can't set SBus command.\n"},
        {SBUS_ADDRESS, SbusAddress(receiver, reg), "Can't set SBus address.\n"},
    };
    return QlxPlay(handle, steps);
}

VEK_STATUS Execute(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = QlxWaitUntilClear(handle, SBUS_EXECUTE, SBUS_EXECUTE_BUSY);
    if (status == VEK_SUCCESS) status = QlxWrite(handle, SBUS_EXECUTE, SBUS_EXECUTE_START);
    if (status == VEK_SUCCESS) status = QlxWaitUntilClear(handle, SBUS_EXECUTE, SBUS_EXECUTE_BUSY);
    if (status == VEK_SUCCESS) VekDebugPrint(BRENQ_TRACE_PHY, "Command executed correctly.\n");
    return VekTraceFailure(status, BRENQ_TRACE_PHY, "Can't execute SBus command.\n");
}

VEK_STATUS ReadData(VEK_ADAPTER_HANDLE handle, uint32_t* data) {
    uint16_t high = 0;
    uint16_t low = 0;
    VEK_STATUS status = Execute(handle);
    if (status != VEK_SUCCESS) return status;
    status = QlxRead(handle, SBUS_READ_HIGH, &high, "Can't read high data word.\n");
    if (status != VEK_SUCCESS) return status;
    status = QlxRead(handle, SBUS_READ_LOW, &low, "Can't read low data word.\n");
    if (status == VEK_SUCCESS) *data = PutBits(uint32_t{low}, kHighHalf, high);
    return status;
}

VEK_STATUS AwaitAnswer(VEK_ADAPTER_HANDLE handle, uint8_t receiver,
                       const QLX_SBUS_INTERRUPT& interrupt, uint16_t* result) {
    const INTERRUPT_REGISTERS& registers = kInterruptRegisters[interrupt.Kind];
    const auto if_expected = [&](VEK_STATUS status) {
        return (*result & interrupt.ResultMask) == interrupt.ExpectedResult ? status
                                                                            : VEK_IO_FAILURE;
    };
    VEK_STATUS status = VEK_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPolls, kInterruptPollUs, [&] {
        uint32_t answer = 0;
        status = QlxSbusRead(handle, receiver, registers.Answer, &answer);
        if (status != VEK_SUCCESS) return true;
        *result = GetBits(answer, registers.AnswerResult);
        return GetBits(answer, registers.AnswerBusy) == 0;
    });
    if (status == VEK_SUCCESS) return if_expected(over ? VEK_SUCCESS : VEK_TIMEOUT);
    return VekTraceFailure(status, BRENQ_TRACE_PHY, "Can't read data via SBus interface.\n");
}

}  // namespace

VEK_STATUS QlxRead(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, uint16_t* value,
                   const char* failure) {
    const auto read = reg.Traced ? VekReadPhyRegister16Ex : _VekBrenqReadPhyRegister16Ex;
    return Traced(read(handle, reg.Device, reg.Number, value), failure);
}

VEK_STATUS QlxWrite(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, uint16_t value,
                    const char* failure) {
    const auto write = reg.Traced ? VekWritePhyRegister16Ex : _VekBrenqWritePhyRegister16Ex;
    return Traced(write(handle, reg.Device, reg.Number, value), failure);
}

VEK_STATUS QlxUpdate(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, BIT_FIELD field, uint16_t bits,
                     const char* failure) {
    uint16_t value = 0;
    const VEK_STATUS status = QlxRead(handle, reg, &value, failure);
    if (status != VEK_SUCCESS) return status;
    return QlxWrite(handle, reg, PutBits(value, field, bits), failure);
}

VEK_STATUS QlxWaitUntilClear(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, BIT_FIELD field,
                             uint32_t pause_microseconds) {
    for (uint32_t poll = 0; poll < kPolls; poll++) {
        uint16_t value = 0;
        const VEK_STATUS status = QlxRead(handle, reg, &value);
        if (status != VEK_SUCCESS || GetBits(value, field) == 0) return status;
        if (pause_microseconds != 0) VekDelayMicroseconds(pause_microseconds);
    }
    return VEK_TIMEOUT;
}

VEK_STATUS QlxPlay(VEK_ADAPTER_HANDLE handle, std::span<const QLX_STEP> steps) {
    for (const QLX_STEP& step : steps) {
        const VEK_STATUS status = QlxWrite(handle, step.Register, step.Value, step.Failure);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS QlxSbusRead(VEK_ADAPTER_HANDLE handle, uint8_t receiver, uint8_t reg, uint32_t* data) {
    VEK_STATUS status = Select(handle, SBUS_COMMAND_READ, receiver, reg);
    if (status == VEK_SUCCESS) status = ReadData(handle, data);
    return VekTraceFailure(status, BRENQ_TRACE_PHY, "Can't read data via SBus.\n");
}

VEK_STATUS QlxSbusWrite(VEK_ADAPTER_HANDLE handle, uint8_t receiver, uint8_t reg, uint32_t data) {
    const VEK_STATUS status = Select(handle, SBUS_COMMAND_WRITE, receiver, reg);
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(QlxSbusWriteData(handle, data), BRENQ_TRACE_PHY,
                           "Can't write data through SBus.\n");
}

VEK_STATUS QlxSbusBeginBurst(VEK_ADAPTER_HANDLE handle, uint8_t receiver, uint8_t reg) {
    const QLX_STEP steps[] = {
        {SBUS_COMMAND, SBUS_COMMAND_WRITE, "Can't set write operation.\n"},
        {SBUS_ADDRESS, SbusAddress(receiver, reg), "Can't set device address for write.\n"},
    };
    return QlxPlay(handle, steps);
}

VEK_STATUS QlxSbusWriteData(VEK_ADAPTER_HANDLE handle, uint32_t data) {
    const uint16_t high = GetBits(data, kHighHalf);
    const uint16_t low = GetBits(data, kLowHalf);
    const QLX_STEP steps[] = {
        {SBUS_WRITE_HIGH, high, "Can't write high data word.\n"},
        {SBUS_WRITE_LOW, low, "Can't write low data word.\n"},
    };
    const VEK_STATUS status = QlxPlay(handle, steps);
    return status != VEK_SUCCESS ? status : Execute(handle);
}

VEK_STATUS QlxSbusInterrupt(VEK_ADAPTER_HANDLE handle, uint8_t receiver,
                            const QLX_SBUS_INTERRUPT& interrupt, uint16_t data, uint16_t* result) {
    if (interrupt.Kind >= std::size(kInterruptRegisters)) return VEK_INVALID_PARAMETER;
    const INTERRUPT_REGISTERS& registers = kInterruptRegisters[interrupt.Kind];
    const uint32_t request = interrupt.Code | PutBits(0u, registers.RequestData, data);
    VEK_STATUS status = VekTraceFailure(QlxSbusWrite(handle, receiver, registers.Request, request),
                                        BRENQ_TRACE_PHY, "Can't set selected interrupt.\n");
    if (status == VEK_SUCCESS && interrupt.Kind == QLX_PROCESSOR_SBUS_MASTER) {
        status = VekTraceFailure(QlxSbusWrite(handle, QLX_SBUS_MASTER, kMasterInterruptStart, 1),
                                 BRENQ_TRACE_PHY, "Can't select interrupt for SBus module.\n");
    }
    return status != VEK_SUCCESS ? status : AwaitAnswer(handle, receiver, interrupt, result);
}
