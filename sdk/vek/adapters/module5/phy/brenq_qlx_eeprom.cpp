#include "module5/phy/brenq_qlx_eeprom.h"

#include "module5/phy/brenq_phy.h"
#include "module5/phy/brenq_qlx_firmware.h"
#include "storage/flash_transfer.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr QLX_REGISTER ACCESS_LOCK = QlxQuietRegister(0xF418);
constexpr QLX_REGISTER EEPROM_STATUS = QlxOwnRegister(0xF428);
constexpr BIT_FIELD EEPROM_STATUS_PRESENT = Bits(1, 1);

constexpr QLX_REGISTER I2C_COMMAND = QlxQuietRegister(0xF848);
constexpr uint16_t I2C_COMMAND_WRITE = 0xA800;
constexpr uint16_t I2C_COMMAND_READ = 0xA900;
constexpr QLX_REGISTER I2C_ADDRESS = QlxQuietRegister(0xF849);
constexpr QLX_REGISTER I2C_STATUS = QlxQuietRegister(0xF84A);
constexpr BIT_FIELD I2C_STATUS_STATE = Bits(10, 8);
constexpr BIT_FIELD I2C_STATUS_BYTE = Bits(7, 0);
constexpr uint16_t STATE_SUCCESS = 1;
constexpr uint16_t STATE_BUSY = 2;
constexpr QLX_REGISTER I2C_WRITE_DATA = QlxQuietRegister(0xF84B);
constexpr QLX_REGISTER I2C_SETUP = QlxQuietRegister(0xF856);
constexpr BIT_FIELD I2C_SETUP_MODE = Bits(1, 0);
constexpr uint16_t MODE_HOST_ACCESS = 1;

constexpr QLX_REGISTER PROGRAM_STATUS = QlxQuietRegister(0xF851);
constexpr BIT_FIELD PROGRAM_STATUS_DONE = Bits(0, 0);
// Each of these takes a byte: the high one, then the low one in the next register.
constexpr uint16_t PROGRAM_WORD_COUNT = 0xF860;
constexpr uint16_t PROGRAM_EEPROM_ADDRESS = 0xF862;
constexpr uint16_t PROGRAM_RAM_ADDRESS = 0xF864;
constexpr QLX_REGISTER PROGRAM_SECOND_64_KB = QlxQuietRegister(0xF866);

constexpr uint16_t kHoldAndResetI2C = 0x3000;
constexpr uint16_t kStepAfterReadAndWrite = 3;
constexpr uint32_t kResetMs = 200;
constexpr uint32_t kCommandPolls = 200;  // of 1 ms
constexpr uint32_t kProgramPolls = 600;
constexpr uint32_t kProgramPollMs = 100;
constexpr uint16_t kChunkAddress = QLX_EEPROM_PROGRAM_WORDS;
constexpr uint32_t kChunkWords = 4096;

constexpr char kNotPrepared[] = "Can't disable link manageability.\n";

VEK_STATUS HoldProcessor(VEK_ADAPTER_HANDLE handle) {
    constexpr QLX_STEP kSteps[] = {
        {ACCESS_LOCK, 0},
        {QLX_RESET_CONTROL, kHoldAndResetI2C},
    };
    VEK_STATUS status = QlxPlay(handle, kSteps);
    if (status != VEK_SUCCESS) return status;
    VekDelayMilliseconds(kResetMs);
    status = QlxWrite(handle, QLX_RESET_CONTROL, QLX_KAXO_HOLD);
    if (status != VEK_SUCCESS) return status;
    return QlxUpdate(handle, I2C_SETUP, I2C_SETUP_MODE, MODE_HOST_ACCESS);
}

VEK_STATUS LoadProgram(VEK_ADAPTER_HANDLE handle, const uint16_t* program, uint32_t count) {
    const VEK_STATUS status =
        QlxWrite(handle, QLX_RAM_MODE, kStepAfterReadAndWrite, "Can't set auto incrementation.\n");
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(_VekBrenqQlxUploadKaxoFirmware(handle, program, count, 0, nullptr),
                           BRENQ_TRACE_PHY, "Can't upload program for PHY EEPROM update.\n");
}

// To the firmware, or to a caller who holds PHY flash ownership.
VEK_STATUS GivePhyBack(VEK_ADAPTER_HANDLE handle) {
    if (handle->PhyFlash.Owned) return _VekBrenqSetPhyDebugMode(handle, 1, 1);
    return _VekBrenqReleasePhyFlashOwnership(handle);
}

struct ACCESS {
    uint16_t ControlAfterwards = QLX_KAXO_RUN;
    const char* NotPrepared = kNotPrepared;
    const uint16_t* Program = nullptr;
};

template <typename Work>
VEK_STATUS WithEeprom(VEK_ADAPTER_HANDLE handle, const ACCESS& access, Work work) {
    VEK_STATUS status = VekTraceFailure(
        _VekBrenqQlxPrepareEepromAccess(handle, access.Program, QLX_EEPROM_PROGRAM_WORDS),
        BRENQ_TRACE_PHY, "%s", access.NotPrepared);
    if (!handle->Flash.WriteOwned) return status;  // the PHY is untouched, and not ours to touch
    if (status == VEK_SUCCESS) status = work();
    VEK_STATUS let_go = QlxWrite(handle, QLX_RESET_CONTROL, access.ControlAfterwards);
    // Once more, or the next access would find the processor held, and leave it so.
    if (let_go != VEK_SUCCESS) {
        let_go = QlxWrite(handle, QLX_RESET_CONTROL, access.ControlAfterwards);
    }
    return VekFirstFailure(VekFirstFailure(status, let_go), GivePhyBack(handle));
}

// Leaves the processor as it finds it.
template <typename Work>
VEK_STATUS WithEepromByte(VEK_ADAPTER_HANDLE handle, uint32_t address, const char* not_prepared,
                          Work work) {
    if (address >= QLX_EEPROM_BYTES) return VEK_INVALID_PARAMETER;
    ACCESS access = {.NotPrepared = not_prepared};
    const VEK_STATUS status = QlxRead(handle, QLX_RESET_CONTROL, &access.ControlAfterwards,
                                      "Can't disable KAXO processor.\n");
    return status != VEK_SUCCESS ? status : WithEeprom(handle, access, work);
}

VEK_STATUS RunCommand(VEK_ADAPTER_HANDLE handle, uint16_t command, uint16_t address,
                      uint8_t* value) {
    const QLX_STEP steps[] = {
        {I2C_ADDRESS, address, "Can't write address to I2C interface.\n"},
        {I2C_COMMAND, command, "Can't execute I2C command.\n"},
    };
    const VEK_STATUS status = QlxPlay(handle, steps);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqQlxWaitForEepromOperationCompletion(handle, value);
}

VEK_STATUS AnnounceSuccess(VEK_STATUS status, VEK_FLASH_PROGRESS_CALLBACK progress,
                           const char* message) {
    if (ReportEnd(progress, status) == VEK_SUCCESS) VekDebugPrint(BRENQ_TRACE_PHY, "%s", message);
    return status;
}

// ---- By program

VEK_STATUS WriteParameter(VEK_ADAPTER_HANDLE handle, uint16_t first_register, uint16_t value) {
    const VEK_STATUS status = QlxWrite(handle, QlxQuietRegister(first_register), value >> 8);
    if (status != VEK_SUCCESS) return status;
    return QlxWrite(handle, QlxQuietRegister(first_register + 1), static_cast<uint8_t>(value));
}

VEK_STATUS WaitForProgram(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    const bool over =
        VekPoll(POLL_ORDER::PAUSE_THEN_READ, kProgramPolls, kProgramPollMs * 1000, [&] {
            uint16_t state = 0;
            status = QlxRead(handle, PROGRAM_STATUS, &state);
            return status != VEK_SUCCESS || GetBits(state, PROGRAM_STATUS_DONE) != 0;
        });
    return over ? status : VEK_TIMEOUT;
}

// The processor is held before and after.
VEK_STATUS RunProgram(VEK_ADAPTER_HANDLE handle, uint32_t first_word, uint32_t words) {
    VEK_STATUS status =
        _VekBrenqQlxSetEepromAccessParameters(handle, kChunkAddress, 2 * first_word, words);
    if (status == VEK_SUCCESS) status = QlxWrite(handle, QLX_RESET_CONTROL, QLX_KAXO_RUN);
    if (status == VEK_SUCCESS) status = WaitForProgram(handle);
    return status != VEK_SUCCESS ? status : QlxWrite(handle, QLX_RESET_CONTROL, QLX_KAXO_HOLD);
}

// `transfer` gets the first word of a chunk in the content, and its length.
template <typename Transfer>
VEK_STATUS ForEachChunk(VEK_ADAPTER_HANDLE handle, const uint16_t* words, uint32_t count,
                        Transfer transfer) {
    if (words == nullptr || count <= QLX_EEPROM_PROGRAM_WORDS) return VEK_INVALID_PARAMETER;
    const uint32_t content = count - QLX_EEPROM_PROGRAM_WORDS;
    if (content > QLX_EEPROM_BYTES / 2) return VEK_INVALID_PARAMETER;
    return WithEeprom(handle, {.Program = words}, [&] {
        VEK_STATUS status = VEK_SUCCESS;
        for (uint32_t done = 0; done < content && status == VEK_SUCCESS; done += kChunkWords) {
            status = transfer(done, LengthBelow(done, kChunkWords, content));
        }
        // Letting the processor go runs the program once more, on whatever its RAM holds by then.
        return VekFirstFailure(status, WriteParameter(handle, PROGRAM_WORD_COUNT, 0));
    });
}

}  // namespace

VEK_STATUS _VekBrenqQlxDetectPhyEeprom(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    uint16_t state = 0;
    const VEK_STATUS status = QlxRead(handle, EEPROM_STATUS, &state, "Can't read EEPROM status.\n");
    if (status != VEK_SUCCESS || GetBits(state, EEPROM_STATUS_PRESENT) == 0) return status;
    VekDebugPrint(BRENQ_TRACE_PHY, "QLX EEPROM detected..\n");
    handle->PhyEeprom.Size = QLX_EEPROM_BYTES;
    handle->PhyEeprom.Detected = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqQlxPrepareEepromAccess(VEK_ADAPTER_HANDLE handle, const uint16_t* program,
                                           uint32_t count) {
    _VekBrenqTracePhyEntry();
    VEK_STATUS status = _VekBrenqTakePhyFromFirmware(handle, 0);
    if (status == VEK_SUCCESS) status = HoldProcessor(handle);
    if (status == VEK_SUCCESS && program != nullptr) status = LoadProgram(handle, program, count);
    VekDebugPrint(VEK_TRACE_ENTRY, "Exiting: %s\n", __func__);
    return status;
}

VEK_STATUS _VekBrenqQlxSetEepromAccessParameters(VEK_ADAPTER_HANDLE handle, uint16_t ram_address,
                                                 uint32_t eeprom_address, uint16_t words) {
    _VekBrenqTracePhyEntry();
    VEK_STATUS status = WriteParameter(handle, PROGRAM_RAM_ADDRESS, ram_address);
    if (status != VEK_SUCCESS) return status;
    status = WriteParameter(handle, PROGRAM_EEPROM_ADDRESS, static_cast<uint16_t>(eeprom_address));
    if (status != VEK_SUCCESS) return status;
    status = QlxWrite(handle, PROGRAM_SECOND_64_KB, eeprom_address > UINT16_MAX);
    if (status != VEK_SUCCESS) return status;
    return WriteParameter(handle, PROGRAM_WORD_COUNT, words);
}

VEK_STATUS _VekBrenqQlxWaitForEepromOperationCompletion(VEK_ADAPTER_HANDLE handle, uint8_t* value) {
    _VekBrenqTracePhyEntry();
    VEK_STATUS status = VEK_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kCommandPolls, 1000, [&] {
        uint16_t answer = 0;
        status = QlxRead(handle, I2C_STATUS, &answer);
        if (status != VEK_SUCCESS) return true;
        const uint16_t state = GetBits(answer, I2C_STATUS_STATE);
        if (value != nullptr) *value = GetBits(answer, I2C_STATUS_BYTE);
        if (state == STATE_BUSY) return false;
        VekDebugPrint(BRENQ_TRACE_PHY, "Operation completed with status code %d.\n", state);
        if (state != STATE_SUCCESS) status = VEK_TIMEOUT;
        return true;
    });
    return over ? status : VEK_TIMEOUT;
}

VEK_STATUS _VekBrenqQlxReadPhyEepromByte(VEK_ADAPTER_HANDLE handle, uint16_t address,
                                         uint8_t* value) {
    _VekBrenqTracePhyEntry();
    const VEK_STATUS status = RunCommand(handle, I2C_COMMAND_READ, address, value);
    VekDebugPrint(BRENQ_TRACE_PHY, "%s address 0x%04X.\n",
                  status == VEK_SUCCESS ? "Successful read reom" : "Read fgailed at", address);
    return status;
}

VEK_STATUS _VekBrenqQlxWritePhyEepromByte(VEK_ADAPTER_HANDLE handle, uint16_t address,
                                          uint8_t value) {
    _VekBrenqTracePhyEntry();
    uint8_t written = value;
    VEK_STATUS status =
        QlxWrite(handle, I2C_WRITE_DATA, value, "Can't write data to I2C interface.\n");
    if (status == VEK_SUCCESS) status = RunCommand(handle, I2C_COMMAND_WRITE, address, &written);
    if (status == VEK_SUCCESS && written != value) {
        VekDebugPrint(BRENQ_TRACE_PHY,
                      "Write should be successful at address 0x%04X but values wanted (0x%X) and "
                      "written (0x%X) differs.\n",
                      address, value, written);
    }
    VekDebugPrint(BRENQ_TRACE_PHY, "%s address 0x%04X.\n",
                  status == VEK_SUCCESS ? "Successful write to" : "Write fgailed at", address);
    return status;
}

VEK_STATUS _VekBrenqQlxReadPhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t* value) {
    _VekBrenqTracePhyEntry();
    return WithEepromByte(handle, address, "Can't prepare EEPROM access.\n",
                          [&] { return _VekBrenqQlxReadPhyEepromByte(handle, address, value); });
}

VEK_STATUS _VekBrenqQlxWritePhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t value) {
    _VekBrenqTracePhyEntry();
    return WithEepromByte(handle, address, kNotPrepared,
                          [&] { return _VekBrenqQlxWritePhyEepromByte(handle, address, value); });
}

VEK_STATUS _VekBrenqQlxReadPhyEepromImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                          uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    if (length < QLX_EEPROM_BYTES) return VEK_INVALID_PARAMETER;
    const auto read = [&] {
        VEK_STATUS status =
            VekTraceFailure(_VekBrenqQlxWaitForEepromOperationCompletion(handle, nullptr),
                            BRENQ_TRACE_PHY, "Timeout in waiting for QLXs I2C interface.\n");
        for (uint32_t i = 0; i < length && status == VEK_SUCCESS; i++) {
            status = VekTraceFailure(_VekBrenqQlxReadPhyEepromByte(handle, i, &buffer[i]),
                                     BRENQ_TRACE_PHY, "Can't read byte from QLXs EEPROM.\n");
        }
        return status;
    };
    return AnnounceSuccess(WithEeprom(handle, {}, read), progress,
                           "QLXs EEPROM read successfuly.\n");
}

VEK_STATUS _VekBrenqQlxWritePhyEepromImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                           uint32_t length, uint8_t erase_first,
                                           VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    if (length > QLX_EEPROM_BYTES) return VEK_INVALID_PARAMETER;
    const auto write = [&] {
        VEK_STATUS status = VEK_SUCCESS;
        for (uint32_t i = 0; i < length && status == VEK_SUCCESS; i++) {
            QlxReportProgress(progress, i, length);
            status = VekTraceFailure(_VekBrenqQlxWritePhyEepromByte(handle, i, image[i]),
                                     BRENQ_TRACE_PHY, "Can't write byte to QLXs EEPROM.\n");
        }
        return status;
    };
    return AnnounceSuccess(WithEeprom(handle, {}, write), progress,
                           "QLXs EEPROM written successfuly.\n");
}

VEK_STATUS _VekBrenqQlxReadEepromImageByProgram(VEK_ADAPTER_HANDLE handle, uint16_t* words,
                                                uint32_t count) {
    _VekBrenqTracePhyEntry();
    return ForEachChunk(handle, words, count, [&](uint32_t first, uint32_t length) {
        const VEK_STATUS status = RunProgram(handle, first, length);
        if (status != VEK_SUCCESS) return status;
        return QlxReadRam(handle, kChunkAddress, QLX_RAM_DATA,
                          words + QLX_EEPROM_PROGRAM_WORDS + first, length);
    });
}

VEK_STATUS _VekBrenqQlxWriteEepromImageByProgram(VEK_ADAPTER_HANDLE handle, const uint16_t* words,
                                                 uint32_t count) {
    _VekBrenqTracePhyEntry();
    return ForEachChunk(handle, words, count, [&](uint32_t first, uint32_t length) {
        const VEK_STATUS status = QlxWriteRam(
            handle, kChunkAddress, words + QLX_EEPROM_PROGRAM_WORDS + first, length, nullptr);
        return status != VEK_SUCCESS ? status : RunProgram(handle, first, length);
    });
}
