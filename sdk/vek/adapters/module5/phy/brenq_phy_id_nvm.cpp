/*
 * Locates an I2C memory by trial reads and then reads or writes it, as single bytes or as an
 * image. The search leaves device address, bus and size in the adapter's PhyIdNvm, and the
 * transfers take them from there, so a search has to come first. Byte calls check the offset
 * against that size and make one I2C access. Image calls share a loop that moves 16-bit words from
 * offset 0 inside one PHY ownership and ends at the first failure.
 */
#include "module5/phy/brenq_phy_id_nvm.h"

#include "module5/brenq_adapter.h"
#include "module5/phy/brenq_i2c.h"
#include "storage/flash_transfer.h"
#include "vek/os.h"

namespace {

constexpr uint8_t kDeviceAddress = 0xA8;
constexpr uint8_t kBuses[] = {1, 3};
constexpr uint32_t kSize = 256;
constexpr uint32_t kProgressReports = 10;

const BRENQ_PHY_ID_NVM& NvmOf(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->PhyIdNvm;
}

VEK_STATUS TraceRead(VEK_STATUS status) {
    return VekTraceFailure(status, BRENQ_TRACE_PHY, "ERROR: Phy Id NVM byte read failed.\n");
}

VEK_STATUS TraceWrite(VEK_STATUS status) {
    return VekTraceFailure(status, BRENQ_TRACE_PHY, "ERROR: Phy Id NVM byte write failed.\n");
}

// `transfer` gets an even offset, and whether the byte behind it belongs to the image too.
template <typename Transfer>
VEK_STATUS ForEachWord(VEK_ADAPTER_HANDLE handle, uint32_t length,
                       VEK_FLASH_PROGRESS_CALLBACK progress, Transfer transfer) {
    // For 256 bytes the step is 25; as offsets are even, reports come at 0, 50, 100, 150, 200 and
    // 250. Below 10 bytes the division would give 0, which cannot be a divisor.
    const uint32_t step = length < kProgressReports ? 1 : length / kProgressReports;
    return _VekBrenqWithPhyOwnership(handle, [&] {
        VEK_STATUS status = _VekBrenqSelectI2CCommands(handle, NvmOf(handle).MdioPort);
        // The offset has 64 bits because a 32-bit one would wrap to 0 at a length of 0xFFFFFFFF
        // and never end the loop.
        for (uint64_t offset = 0; offset < length && status == VEK_SUCCESS; offset += 2) {
            if (offset % step == 0) ReportProgress(progress, offset, length);
            status = transfer(offset, offset + 1 < length);
        }
        return status;
    });
}

}  // namespace

VEK_STATUS _VekBrenqGetPhyIdNvmConfiguration(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    BRENQ_PHY_ID_NVM& nvm = _VekBrenqInterface(handle)->PhyIdNvm;
    // Cleared before the device check, so a refused device does not keep the finding of an earlier
    // search.
    nvm.Present = false;
    if (handle->MacType != VEK_MAC_BRENQ_INTEGRATED) {
        VekDebugPrint(BRENQ_TRACE_PHY,
                      "INFO: Skip getting PHY ID NVMR configuration for this device.\n");
        return VEK_INVALID_PARAMETER;
    }
    for (const uint8_t bus : kBuses) {
        // The entry is filled before the trial read, which takes address, bus and size from it.
        // When the read succeeds, the entry is already the result.
        nvm = {kDeviceAddress, bus, kSize, true};
        uint8_t unused = 0;
        if (_VekBrenqReadPhyIdNvmByte(handle, 0, &unused) != VEK_SUCCESS) continue;
        VekDebugPrint(BRENQ_TRACE_PHY, "INFO: PHY ID NVM detected on port %d.\n", bus);
        return VEK_SUCCESS;
    }
    // The last trial left its entry marked as present.
    nvm.Present = false;
    VekDebugPrint(BRENQ_TRACE_PHY, "INFO: PHY ID NVM not detected.\n");
    return VEK_SUCCESS;
}

uint8_t _VekBrenqCheckPhyIdNvm(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    (void)VekTraceFailure(_VekBrenqGetPhyIdNvmConfiguration(handle), VEK_TRACE_INIT,
                          "ERROR: Unable to get OCP Phy Id Configuration\n");
    return NvmOf(handle).Present;
}

VEK_STATUS _VekBrenqReadPhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    _VekBrenqTracePhyEntry();
    const BRENQ_PHY_ID_NVM& nvm = NvmOf(handle);
    if (value == nullptr || offset >= nvm.Size) return VEK_INVALID_PARAMETER;
    return TraceRead(
        _VekBrenqReadI2CByteByMdioPort(handle, offset, nvm.DeviceAddress, nvm.MdioPort, value));
}

VEK_STATUS _VekBrenqWritePhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    _VekBrenqTracePhyEntry();
    const BRENQ_PHY_ID_NVM& nvm = NvmOf(handle);
    if (offset >= nvm.Size) return VEK_INVALID_PARAMETER;
    return TraceWrite(
        _VekBrenqWriteI2CByteByMdioPort(handle, offset, nvm.DeviceAddress, nvm.MdioPort, value));
}

VEK_STATUS _VekBrenqReadPhyIdNvmImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    if (buffer == nullptr) return VEK_INVALID_PARAMETER;
    const BRENQ_PHY_ID_NVM& nvm = NvmOf(handle);
    return ForEachWord(handle, length, progress, [&](uint32_t offset, bool whole) {
        uint16_t word = 0;
        const VEK_STATUS status =
            _VekBrenqReadI2CWordByMdioPort(handle, offset, nvm.DeviceAddress, nvm.MdioPort, &word);
        if (status != VEK_SUCCESS) return TraceRead(status);
        // The low byte belongs to the even offset. With a length of 5, the word at offset 4 is
        // read whole but only its low byte is stored, so the buffer is not overrun.
        buffer[offset] = static_cast<uint8_t>(word);
        if (whole) buffer[offset + 1] = word >> 8;
        return VEK_SUCCESS;
    });
}

VEK_STATUS _VekBrenqWritePhyIdNvmImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    const BRENQ_PHY_ID_NVM& nvm = NvmOf(handle);
    // Checked before the first write, so an image that is too long changes nothing in the memory.
    if (image == nullptr || length > nvm.Size) return VEK_INVALID_PARAMETER;
    return ForEachWord(handle, length, progress, [&](uint32_t offset, bool whole) {
        // The last byte of an odd image is written alone, which spares the byte behind it. That
        // call traces its own failure.
        if (!whole) return _VekBrenqWritePhyIdNvmByte(handle, offset, image[offset]);
        // Image bytes 0x34, 0x12 become the word 0x1234, the order in which the image read takes
        // them apart.
        const uint16_t word = image[offset + 1] << 8 | image[offset];
        return TraceWrite(
            _VekBrenqWriteI2CWordByMdioPort(handle, offset, nvm.DeviceAddress, nvm.MdioPort, word));
    });
}
