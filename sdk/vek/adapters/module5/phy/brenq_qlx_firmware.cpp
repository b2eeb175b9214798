#include "module5/phy/brenq_qlx_firmware.h"

#include <iterator>

#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_mdio.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_phy_registers.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/phy/brenq_phy.h"
#include "storage/flash_transfer.h"
#include "vek/os.h"

namespace {

constexpr BIT_FIELD RESET_CONTROL_SECOND_SOFT = Bits(15, 15);
constexpr BIT_FIELD RESET_CONTROL_FIRST_SOFT = Bits(14, 14);
constexpr BIT_FIELD RESET_CONTROL_KAXO = Bits(13, 13);

constexpr QLX_REGISTER KAXO_VERSION = QlxOwnRegister(0x0000);
constexpr QLX_REGISTER RAM_COMMAND = QlxQuietRegister(0xF843);
constexpr BIT_FIELD RAM_COMMAND_BUSY = Bits(1, 1);
constexpr QLX_REGISTER RAM_UPLOAD_STATUS = QlxQuietRegister(0xF847);

constexpr uint32_t kFirstResetPin = 16;  // each serves two MDIO ports
constexpr uint32_t kResetPinMs = 100;
constexpr uint32_t kKaxoStartMs = 100;
constexpr uint32_t kProgressStep = 200;
constexpr uint32_t kPhyFlashModule = 9;

constexpr char kNoAutoIncrement[] = "Can't set auto incrementation.\n";
constexpr char kNoStartAddress[] = "Can't set starting address in PHY KAXO RAM.\n";

// Words before a program in the PHY module, by kind of processor.
constexpr uint32_t kHeaderWords[] = {3, 3, 2};

struct SBUS_STEP {
    uint8_t Register;
    uint32_t Value;
    const char* Failure;
};

constexpr SBUS_STEP kMasterPreparation[] = {
    {0x01, 0x000000C0, "Can't disable SPICO for SBus.\n"},
    {0x01, 0x00000240, "Can't enable IMEM for SBus.\n"},
    {0x03, 0x80000000, "Can't set burst upload for SBus.\n"},
};

constexpr SBUS_STEP kMasterFinish[] = {
    {0x01, 0x00000040, "Can't clear IMEM for SBus.\n"},
    {0x16, 0x000C0000, "Can't turn on ECC for SBus.\n"},
    {0x01, 0x00000140, "Can't enable SPICO for SBus.\n"},
};

constexpr SBUS_STEP kSerdesPreparation[] = {
    {0x07, 0x00000011, "Can't disable SPICO for SerDes.\n"},
    {0x07, 0x00000010, "Can't clear SPICO reset for SerDes.\n"},
    {0x00, 0x40000000, "Can't set burst IMEM upload for SerDes.\n"},
};

constexpr SBUS_STEP kSerdesFinish[] = {
    {0x00, 0x00000000, "Can't clear IMEM for SerDes.\n"},
    {0x0B, 0x000C0000, "Can't turn on ECC for SerDes.\n"},
    {0x07, 0x00000002, "Can't enable SPICO for SerDes.\n"},
    {0x08, 0x00000000, "Can't enable core interrupt for SerDes.\n"},
};

struct QUESTION {
    QLX_SBUS_INTERRUPT Interrupt;
    const char* Failure;
};

struct SBUS_PROCESSOR {
    const char* Name;
    uint8_t UploadReceiver;
    uint8_t BurstRegister;
    std::span<const SBUS_STEP> Preparation;
    std::span<const SBUS_STEP> Finish;
    uint8_t QuestionReceiver;
    QUESTION Crc;
    BIT_FIELD CrcVerdict;
    uint16_t CrcGood;
    QUESTION Version;
    QUESTION Build;
};

// By kind of processor.
constexpr SBUS_PROCESSOR kSbusProcessors[] = {
    {
        .Name = "SBus",
        .UploadReceiver = QLX_SBUS_MASTER,
        .BurstRegister = 0x14,
        .Preparation = kMasterPreparation,
        .Finish = kMasterFinish,
        .QuestionReceiver = QLX_SBUS_MASTER,
        .Crc = {{QLX_PROCESSOR_SBUS_MASTER, 2, 0, 0},
                "Can't read data delivered by interrupt for SBus.\n"},
        .CrcVerdict = Bits(15, 0),
        .CrcGood = 1,
        .Version = {{QLX_PROCESSOR_SBUS_MASTER, 0, 0, 0}, "Can't read SBus FW version.\n"},
        .Build = {{QLX_PROCESSOR_SBUS_MASTER, 1, 0, 0}, "Can't read SBus build version.\n"},
    },
    {
        .Name = "SerDes",
        .UploadReceiver = QLX_SBUS_ALL_LANES,
        .BurstRegister = 0x0A,
        .Preparation = kSerdesPreparation,
        .Finish = kSerdesFinish,
        .QuestionReceiver = QLX_SBUS_FIRST_LANE,
        .Crc = {{QLX_PROCESSOR_SERDES, 0x003C0000, 0x00FF, 0},
                "Can't read data deilvered by interrupt for SerDes.\n"},
        .CrcVerdict = Bits(7, 0),
        .CrcGood = 0,
        .Version = {{QLX_PROCESSOR_SERDES, 0, 0, 0}, "Can't read SerDes FW version.\n"},
        .Build = {{QLX_PROCESSOR_SERDES, 0x003F0000, 0, 0}, "Can't read SerDes build version.\n"},
    },
};

// Two changes of level, whichever the pin rests at.
VEK_STATUS PulseResetPin(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    const uint32_t pin = kFirstResetPin + (brenq_mdio_port(hw) < 2 ? 0 : 1);
    const uint32_t control = brenq_read_register(hw, BRENQ_PIN_CONTROL(pin));
    if (GetBits(control, BRENQ_PIN_CONTROL_FUNCTION) != 0 ||
        GetBits(control, BRENQ_PIN_CONTROL_OUTPUT) == 0) {
        return VEK_ADAPTER_RESET_FAILED;
    }
    const uint32_t drive =
        PutBits(PutBits(0u, BRENQ_PIN_COMMAND_PIN, pin), BRENQ_PIN_COMMAND_DRIVE, 1);
    for (int edge = 0; edge < 2; edge++) {
        const bool high = (brenq_read_register(hw, BRENQ_PIN_LEVELS) >> pin & 1) != 0;
        brenq_write_register(hw, BRENQ_PIN_COMMAND, PutBits(drive, BRENQ_PIN_COMMAND_LEVEL, !high));
        VekDelayMilliseconds(kResetPinMs);
    }
    return VEK_SUCCESS;
}

VEK_STATUS PlaySbusSteps(VEK_ADAPTER_HANDLE handle, uint8_t receiver,
                         std::span<const SBUS_STEP> steps) {
    for (const SBUS_STEP& step : steps) {
        const VEK_STATUS status = QlxSbusWrite(handle, receiver, step.Register, step.Value);
        if (status != VEK_SUCCESS)
            return VekTraceFailure(status, BRENQ_TRACE_PHY, "%s", step.Failure);
    }
    return VEK_SUCCESS;
}

VEK_STATUS Ask(VEK_ADAPTER_HANDLE handle, const SBUS_PROCESSOR& processor, const QUESTION& question,
               uint16_t* answer) {
    return VekTraceFailure(
        QlxSbusInterrupt(handle, processor.QuestionReceiver, question.Interrupt, 0, answer),
        BRENQ_TRACE_PHY, "%s", question.Failure);
}

VEK_STATUS WriteBurst(VEK_ADAPTER_HANDLE handle, const SBUS_PROCESSOR& processor,
                      const uint16_t* words, uint32_t instructions,
                      VEK_FLASH_PROGRESS_CALLBACK progress) {
    VEK_STATUS status =
        QlxSbusBeginBurst(handle, processor.UploadReceiver, processor.BurstRegister);
    for (uint32_t i = 0; i < instructions && status == VEK_SUCCESS; i++) {
        QlxReportProgress(progress, i, instructions);
        const uint32_t instruction = uint32_t{words[2 * i + 1]} << 16 | words[2 * i];
        status = VekTraceFailure(QlxSbusWriteData(handle, instruction), BRENQ_TRACE_PHY,
                                 "Can't burst write data.\n");
    }
    return status;
}

VEK_STATUS StartAndCheck(VEK_ADAPTER_HANDLE handle, const SBUS_PROCESSOR& processor) {
    VEK_STATUS status = PlaySbusSteps(handle, processor.UploadReceiver, processor.Finish);
    if (status != VEK_SUCCESS) return status;
    uint16_t answer = 0;
    status = Ask(handle, processor, processor.Crc, &answer);
    const bool answered = status == VEK_SUCCESS || status == VEK_IO_FAILURE;
    if (!answered || GetBits(answer, processor.CrcVerdict) == processor.CrcGood) return status;
    VekDebugPrint(BRENQ_TRACE_PHY, "CRC check failed for %s.\n", processor.Name);
    return VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED;
}

VEK_STATUS UploadProgram(VEK_ADAPTER_HANDLE handle, uint32_t kind, const uint16_t* words,
                         uint32_t count, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (kind == QLX_PROCESSOR_KAXO) {
        return _VekBrenqQlxUploadKaxoFirmware(handle, words, count, 1, progress);
    }
    return _VekBrenqQlxUploadFirmwareIndirect(handle, kind, words, count, progress);
}

}  // namespace

void QlxReportProgress(VEK_FLASH_PROGRESS_CALLBACK progress, uint32_t done, uint32_t total) {
    if (done % kProgressStep == 0) ReportProgress(progress, done, total);
}

VEK_STATUS _VekBrenqQlxResetPhy(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    return _VekBrenqQlxResetPhyEx(
        handle, QLX_RESET_FIRST_SOFT | QLX_RESET_SECOND_SOFT | QLX_RESET_KAXO | QLX_RESET_BY_PIN);
}

VEK_STATUS _VekBrenqQlxResetPhyEx(VEK_ADAPTER_HANDLE handle, uint16_t flags) {
    _VekBrenqTracePhyEntry();
    uint16_t control = 0;
    control = PutBits(control, RESET_CONTROL_FIRST_SOFT, (flags & QLX_RESET_FIRST_SOFT) != 0);
    control = PutBits(control, RESET_CONTROL_SECOND_SOFT, (flags & QLX_RESET_SECOND_SOFT) != 0);
    control = PutBits(control, RESET_CONTROL_KAXO, (flags & QLX_RESET_KAXO) != 0);
    if (control != 0) return QlxWrite(handle, QLX_RESET_CONTROL, control);
    return (flags & QLX_RESET_BY_PIN) != 0 ? PulseResetPin(handle) : VEK_INVALID_PARAMETER;
}

VEK_STATUS _VekBrenqQlxWaitForKaxoRam(VEK_ADAPTER_HANDLE handle, QLX_RAM_COMMAND command) {
    _VekBrenqTracePhyEntry();
    const VEK_STATUS status = QlxWrite(handle, RAM_COMMAND, command);
    if (status != VEK_SUCCESS) return status;
    return QlxWaitUntilClear(handle, RAM_COMMAND, RAM_COMMAND_BUSY);
}

VEK_STATUS QlxWriteRam(VEK_ADAPTER_HANDLE handle, uint16_t address, const uint16_t* words,
                       uint32_t count, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VEK_STATUS status = QlxWrite(handle, QLX_RAM_ADDRESS, address, kNoStartAddress);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i++) {
        QlxReportProgress(progress, i, count);
        status = QlxWrite(handle, QLX_RAM_DATA, words[i]);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(BRENQ_TRACE_PHY, "Can't write data to KAXO RAM, address %#X.\n",
                          address + i);
            return status;
        }
        status = _VekBrenqQlxWaitForKaxoRam(handle, QLX_RAM_WRITE);
    }
    return status;
}

VEK_STATUS QlxReadRam(VEK_ADAPTER_HANDLE handle, uint16_t address, QLX_REGISTER data,
                      uint16_t* words, uint32_t count) {
    VEK_STATUS status = QlxWrite(handle, QLX_RAM_ADDRESS, address, kNoStartAddress);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i++) {
        status = _VekBrenqQlxWaitForKaxoRam(handle, QLX_RAM_READ);
        if (status == VEK_SUCCESS) status = QlxRead(handle, data, &words[i]);
    }
    return status;
}

VEK_STATUS _VekBrenqQlxUploadKaxoFirmware(VEK_ADAPTER_HANDLE handle, const uint16_t* words,
                                          uint32_t count, uint8_t reset,
                                          VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    if (words == nullptr || count == 0) return VEK_INVALID_PARAMETER;
    if (count > QLX_KAXO_RAM_WORDS) return VEK_FLASH_IMAGE_BAD;
    if (reset) {
        const VEK_STATUS held =
            _VekBrenqQlxResetPhyEx(handle, QLX_RESET_FIRST_SOFT | QLX_RESET_KAXO);
        if (held != VEK_SUCCESS)
            return VekTraceFailure(held, BRENQ_TRACE_PHY, "Can't reset QLX.\n");
    }
    VEK_STATUS status =
        QlxUpdate(handle, QLX_RAM_MODE, QLX_RAM_MODE_STEP_AFTER_WRITE, 1, kNoAutoIncrement);
    if (status == VEK_SUCCESS) status = QlxWriteRam(handle, 0, words, count, progress);
    if (reset) {
        const VEK_STATUS running = QlxWrite(handle, QLX_RESET_CONTROL, QLX_KAXO_RUN);
        if (running != VEK_SUCCESS) return VekFirstFailure(status, running);
    }

    VekDelayMilliseconds(kKaxoStartMs);
    uint16_t unused = 0;
    return VekFirstFailure(status, QlxRead(handle, RAM_UPLOAD_STATUS, &unused));
}

VEK_STATUS _VekBrenqQlxDownloadKaxoFirmware(VEK_ADAPTER_HANDLE handle, uint16_t* words,
                                            uint32_t* count) {
    _VekBrenqTracePhyEntry();
    if (words == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    *count = QLX_KAXO_RAM_WORDS;
    const VEK_STATUS status =
        QlxUpdate(handle, QLX_RAM_MODE, QLX_RAM_MODE_STEP_AFTER_READ, 1, kNoAutoIncrement);
    if (status != VEK_SUCCESS) return status;
    return QlxReadRam(handle, 0, QLX_RAM_READ_DATA, words, QLX_KAXO_RAM_WORDS);
}

VEK_STATUS _VekBrenqQlxGetUcodeModuleFromBuffer(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                const uint16_t* buffer, uint32_t size,
                                                const uint16_t** words, uint32_t* count) {
    _VekBrenqTracePhyEntry();
    if (kind >= std::size(kHeaderWords)) return VEK_INVALID_PARAMETER;
    const uint32_t buffer_words = size / 2;
    const uint32_t pointer = 1 + kind;  // it counts from its own place
    if (pointer >= buffer_words) return VEK_INVALID_PARAMETER;
    const uint32_t start = pointer + buffer[pointer];
    if (start >= buffer_words) return VEK_INVALID_PARAMETER;
    const uint32_t length = buffer[start];
    if (length < kHeaderWords[kind] || !RangeFits(start, length, buffer_words)) {
        return VEK_INVALID_PARAMETER;
    }
    *words = buffer + start + kHeaderWords[kind];
    *count = length - kHeaderWords[kind];
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqQlxUploadFirmwareIndirect(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                              const uint16_t* words, uint32_t count,
                                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    if (kind >= std::size(kSbusProcessors) || words == nullptr) return VEK_INVALID_PARAMETER;
    const SBUS_PROCESSOR& processor = kSbusProcessors[kind];
    VEK_STATUS status =
        VekTraceFailure(PlaySbusSteps(handle, processor.UploadReceiver, processor.Preparation),
                        BRENQ_TRACE_PHY, "Can't configure indirect FW upload for module.\n");
    if (status == VEK_SUCCESS) status = WriteBurst(handle, processor, words, count / 2, progress);
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(StartAndCheck(handle, processor), BRENQ_TRACE_PHY,
                           "Can't restore previous configuration.\n");
}

VEK_STATUS _VekBrenqQlxUploadFirmwareModule(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint16_t* buffer, uint32_t size,
                                            VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    uint32_t module_size = 0;
    VEK_STATUS status = VekGetFlashModuleSize(handle, kPhyFlashModule, &module_size);
    if (status != VEK_SUCCESS) return status;

    const uint16_t* words = buffer;
    uint32_t count = size / 2;
    if (size >= module_size) {
        status = VekTraceFailure(
            _VekBrenqQlxGetUcodeModuleFromBuffer(handle, kind, buffer, size, &words, &count),
            BRENQ_TRACE_PHY, "Can't get uCode from buffer.\n");
        if (status != VEK_SUCCESS) return status;
    }
    status = VekTraceFailure(_VekBrenqSetPhyDebugMode(handle, 1, 1), BRENQ_TRACE_PHY,
                             "Can't disable link management.\n");
    if (status != VEK_SUCCESS) return status;
    status = VekTraceFailure(UploadProgram(handle, kind, words, count, progress), BRENQ_TRACE_PHY,
                             "Can't upload PHY FW module.\n");
    (void)_VekBrenqSetPhyDebugMode(handle, 0, 0);
    return status;
}

VEK_STATUS _VekBrenqQlxGetFirmwareVersionEx(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            uint32_t* version) {
    _VekBrenqTracePhyEntry();
    uint16_t number = 0;
    uint16_t build = 0;
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if (kind == QLX_PROCESSOR_KAXO) {
        status = QlxRead(handle, KAXO_VERSION, &number);
    } else if (kind < std::size(kSbusProcessors)) {
        const SBUS_PROCESSOR& processor = kSbusProcessors[kind];
        status = Ask(handle, processor, processor.Version, &number);
        if (status == VEK_SUCCESS) status = Ask(handle, processor, processor.Build, &build);
    }
    if (status == VEK_SUCCESS) *version = uint32_t{number} << 16 | build;
    return status;
}
