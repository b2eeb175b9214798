/*
 * Writes patterns into an adapter's packet buffer memory, reads them back and reports the first
 * dword that differs. The FIFO test runs the generic pattern test, the shorts test and the error
 * correction test in that order, each only if the one before it succeeded, and returns the first
 * failure. The shorts test and the correction test both compare through Holds(); the latter also
 * switches the correction off and on around each dword it tries.
 */
#include "module3/diagnostics/lorvex_packet_buffer_tests.h"

#include "engine/hardware_tests.h"
#include "entry/test_frame.h"
#include "module3/lorvex_adapter.h"

namespace {

constexpr uint32_t RX_BUFFER_ECC = 0x3F70;
constexpr uint32_t TX_BUFFER_ECC = 0xCF70;

constexpr uint32_t kEccStride = 8;  // dwords
constexpr uint32_t kEccSwitchUs = 2;

// A dword that cannot be read is not the expected one.
bool Holds(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t expected, uint32_t* read) {
    *read = ~expected;
    (void)VekReadPacketBufferMemory(handle, index, read);
    return *read == expected;
}

VEK_STATUS WalkBitThroughNibbles(VEK_ADAPTER_HANDLE handle) {
    const uint32_t dwords = VekGetPacketBufferSize(handle) / 4;
    for (uint32_t index = 0; index < dwords; ++index) {
        // Eight patterns, 0x1, 0x10 and so on to 0x10000000. The next shift pushes the bit out of
        // the 32, and the zero that is left ends the loop.
        for (uint32_t pattern = 1; pattern != 0; pattern <<= 4) {
            (void)VekWritePacketBufferMemory(handle, index, pattern);
            uint32_t read;
            if (Holds(handle, index, pattern, &read)) continue;
            return VekTraceFailure(
                _TulmMakeStatus(TULM_FIFO_TEST_FAILED), TULM_TRACE_TEST_ERROR,
                " Error: Expected 0x%08x but read 0x%08X from DWORD offset %d in FIFO\n", pattern,
                read, index);
        }
    }
    return VEK_SUCCESS;
}

// Both registers are written whole, as 1 or 0.
void SetEcc(VEK_ADAPTER_HANDLE handle, bool on) {
    (void)VekWriteMacRegister32(handle, RX_BUFFER_ECC, on);
    (void)VekWriteMacRegister32(handle, TX_BUFFER_ECC, on);
}

bool HoldsWithEcc(VEK_ADAPTER_HANDLE handle, uint32_t index, bool on, uint32_t expected) {
    SetEcc(handle, on);
    VekDelayMicroseconds(kEccSwitchUs);
    uint32_t read;
    if (Holds(handle, index, expected, &read)) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  " Error (ECC on): Expected %d but read 0x%08X from DWORD offset %d in FIFO\n",
                  expected, read, index);
    return false;
}

}  // namespace

VEK_STATUS _TulmLorvexTestFifo(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VEK_STATUS status = _TulmGenericTestFifo(adapter, stop);
    if (status == VEK_SUCCESS) status = _TulmLorvexTestMemoryShorts(adapter, stop);
    if (status == VEK_SUCCESS) status = _TulmLorvexTestEcc(adapter, stop);
    return status;
}

VEK_STATUS _TulmLorvexTestMemoryShorts(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Starting memory shorts test. Writing 0x1, 0x10, 0x100 etc to each memory DWORD "
                  "and reading it back.\n");
    const VEK_STATUS status = WalkBitThroughNibbles(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Completed memory shorts test\n");
    return status;
}

// A bit that was set without its check bits is an error, which the correction must take back.
VEK_STATUS _TulmLorvexTestEcc(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t dwords = VekGetPacketBufferSize(handle) / 4;
    (void)VekResetAdapter(handle);
    // Checked after the reset, so a V128 comes out of this test reset as well.
    if (VekGetMacType(handle) < VEK_MAC_V129) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting ECC test.\n");
    // One dword in eight is tested: 0, 8, 16 and so on.
    for (uint32_t index = 0; index < dwords; index += kEccStride) {
        SetEcc(handle, false);
        (void)VekWritePacketBufferMemory(handle, index, 1);
        // Reading 0 with correction on shows that the bit was taken back. Reading 1 with it off
        // shows that the write had arrived, so that the 0 did not come from a lost write.
        if (!HoldsWithEcc(handle, index, true, 0) || !HoldsWithEcc(handle, index, false, 1)) {
            return _TulmMakeStatus(TULM_FIFO_TEST_FAILED);
        }
    }
    return VEK_SUCCESS;
}
