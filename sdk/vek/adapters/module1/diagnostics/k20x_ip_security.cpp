/*
 * Runs the records of a test table through the IP security engine of an adapter and judges what
 * comes back. The outer function stops the adapter before and after; the inner one checks for an
 * engine, chooses the table, and restores the configuration before it frees the DMA blocks. In
 * between, RunTable sets up PHY loopback and takes the records in order, up to the first that
 * fails. A cursor into the table passes through all the reading functions, so the order of their
 * calls is the format of the table. The blocks are handed over through the caller's submit
 * function; a cipher is checked by a round trip, a digest only for being there.
 */
#include "module1/diagnostics/k20x_ip_security.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "engine/test_steps.h"
#include "module1/k20x_link.h"
#include "module1/k20x_register_access.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t BLOCK_ALIGNMENT = 4096;
// Two bytes less than the 108 of K20X_SECURITY_ASSOCIATION, so the last two key bytes cannot come
// from a table and stay zero.
constexpr uint32_t kLongestAssociation = 106;
constexpr uint8_t kRevisionWithDescriptor = 9;
constexpr uint32_t kMediaWithTripleDes = 3;
constexpr uint32_t kUncomparedTail = 2;  // bytes of a decrypted frame
constexpr uint32_t kMd5Words = 4;
constexpr uint32_t kConfigureMs = 100;

// Covers only the first 22 bytes of the adapter's map. The duplex and loopback fields are set
// again after it has been copied.
constexpr VEK_K20X_CONFIG_BYTE_MAP kTestMap = {{
    0x16, 0x44, 0x00, 0x00, 0x00, 0x00, 0xA2, 0x02, 0x01, 0x00, 0x2E,
    0x00, 0x60, 0x00, 0xF2, 0xC8, 0x00, 0x20, 0xF2, 0x80, 0x3F, 0x05,
}};
constexpr BIT_FIELD LOOPBACK_AND_PREAMBLE = Bits(7, 3);  // in K20X_CONFIG_LOOPBACK
// Fills the five bits from 7 down to 3: shifted into place it is 0xE8, and the low three bits of
// the byte keep their value.
constexpr uint32_t IN_PHY_WITH_TEST_PREAMBLE = 0b11'10'1;

void Trace(const char* line) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", line); }

// Failed allocations, a missing engine and wrong results share this one status, so only the traced
// line tells them apart.
VEK_STATUS Fail(const char* line) {
    Trace(line);
    return _TulmMakeStatus(TULM_IP_SECURITY_TEST_FAILED);
}

void SetLoopback(const TULM_ADAPTER_NODE* adapter, uint32_t mode) {
    VEK_LINK_SETTINGS settings{};
    settings.LoopbackMode = mode;
    (void)_VekK20xSetLoopbackMode(adapter->VekHandle, &settings);
}

// ---- Reading a table

bool IsCipher(uint16_t type) { return type == TULM_K20X_DES || type == TULM_K20X_TRIPLE_DES; }

uint16_t TakeNumber(const uint8_t** at, const char* label) {
    // Read byte by byte, since texts and frames of odd length can leave a number at an odd
    // address. The bytes 34 12 give 0x1234.
    const auto number = static_cast<uint16_t>((*at)[0] | (*at)[1] << 8);
    *at += sizeof number;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s%d\n", label, number);
    return number;
}

// A length and as many bytes. Returns the length; 0, with nothing copied, when it is not allowed.
uint16_t TakeBytes(const uint8_t** at, void* bytes, uint32_t most) {
    const uint16_t length = TakeNumber(at, "ReadSize = ");
    // The cursor then stands behind the length but before the bytes, no longer at a known place in
    // the record. Callers have to give up the table. A length of 0 looks the same to them and is
    // refused too.
    if (length > most) return 0;
    std::memcpy(bytes, *at, length);
    *at += length;
    return length;
}

// False: the record cannot be run.
bool TakeTest(const uint8_t** at, TULM_K20X_IPSEC_TEST* test) {
    *test = {};
    const uint16_t described = TakeNumber(at, "Description Length = ");
    // At most 81 characters are kept, and the last byte, zeroed above, ends the string. The cursor
    // still moves by the full length: of 100 bytes 81 are copied and 100 passed.
    std::memcpy(test->Description, *at, std::min<size_t>(described, sizeof test->Description - 1));
    *at += described;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Description = %s\n", test->Description);

    test->Type = TakeNumber(at, "Test Type = ");
    if (test->Type > TULM_K20X_SHA1_HMAC) return false;
    test->DataLength = TakeBytes(at, test->Frame, sizeof test->Frame);
    if (test->DataLength == 0) return false;
    // Only ciphers have an offset in the table. Reading one for a digest would swallow the length
    // of the header that follows.
    if (!IsCipher(test->Type)) return true;
    test->EncryptedOffset = TakeNumber(at, "EncryptedOffset at ");
    // CheckCipher relies on both conditions: it subtracts the tail and the offset from the length,
    // and neither result may go below zero.
    return test->DataLength >= kUncomparedTail && test->EncryptedOffset <= test->DataLength;
}

// ---- Running it

template <typename T>
struct DMA_BLOCK {
    // The memory is zeroed because later checks take zeros as a sign that the engine wrote
    // nothing. There is no destructor: _TulmK20xPerformIpSecurityTest frees the block, after the
    // reset.
    bool Allocate(VEK_ADAPTER_HANDLE handle) {
        Block = static_cast<T*>(
            VekAllocateDeviceDmaMemory(handle, sizeof(T), BLOCK_ALIGNMENT, &Address));
        if (Block != nullptr) VekKernelMemset(Block, 0, sizeof(T));
        return Block != nullptr;
    }
    T Read() const {
        T copy;
        VekKernelToUserMemcpy(&copy, Block, sizeof copy);
        return copy;
    }

    T* Block = nullptr;
    uint64_t Address = 0;
};

// What stays the same for all records of a table. RunTable fills in the adapter type and allocates
// the blocks, which each record then uses again.
struct RUN {
    TULM_ADAPTER_NODE* Adapter;
    TULM_K20X_IPSEC_SUBMIT* Submit;
    bool HasTripleDes;
    uint16_t AdapterType = 0;
    DMA_BLOCK<K20X_IPCB> Ipcb = {};
    DMA_BLOCK<K20X_SECURITY_ASSOCIATION> Association = {};
    DMA_BLOCK<K20X_IPSEC_RESULT> Result = {};
};

VEK_STATUS Submit(const RUN& run) {
    return VekTraceFailure(
        run.Submit(run.Adapter, run.AdapterType, run.Ipcb.Block, run.Ipcb.Address),
        VEK_TRACE_DIAGNOSTICS, "Failed to send IPCB block.\n");
}

// Turns the blocks round for the way back: the encrypted frame becomes the input, the keys stay,
// and only the direction bit changes. The status is cleared so that the one from encrypting does
// not stand for decrypting.
void PrepareDecryption(const RUN& run) {
    K20X_IPCB* ipcb = run.Ipcb.Block;
    VekKernelMemset(&ipcb->Header.Status, 0, sizeof ipcb->Header.Status);
    K20X_SECURITY_ASSOCIATION association = run.Association.Read();
    association.Control = PutBits(association.Control, K20X_ASSOCIATION_ENCRYPTS, 0);
    VekUserToKernelMemcpy(run.Association.Block, &association, sizeof association);
    VekKernelMemset(ipcb->Frame, 0, sizeof ipcb->Frame);
    VekKernelToKernelMemcpy(ipcb->Frame, run.Result.Block->Frame, sizeof ipcb->Frame);
}

VEK_STATUS CheckCipher(const RUN& run, const TULM_K20X_IPSEC_TEST& test) {
    const uint32_t from = test.EncryptedOffset;
    K20X_IPSEC_RESULT result = run.Result.Read();
    // Equal bytes mean failure here, as the frame should have changed. Bytes before the offset are
    // not encrypted and are left out. An offset equal to the length leaves nothing to compare,
    // which also counts as failure.
    if (std::memcmp(result.Frame + from, test.Frame + from, test.DataLength - from) == 0) {
        return Fail("Encryption probably didn't work.");
    }
    PrepareDecryption(run);
    Trace("Calling _TulmK20xTransmitIpSec to decrypt");
    // The result block is not cleared first, so if this pass writes nothing, the comparison below
    // meets the encrypted frame.
    const VEK_STATUS status = Submit(run);
    if (status != VEK_SUCCESS) return status;
    result = run.Result.Read();
    // Starts at byte 0, so the plain part must survive too. Of a 64-byte frame, bytes 0 to 61 are
    // compared.
    if (std::memcmp(result.Frame, test.Frame, test.DataLength - kUncomparedTail) != 0) {
        return Fail("Decryption probably didn't work.");
    }
    return VEK_SUCCESS;
}

// The table holds no expected digest. The engine must report that it has finished, and no word of
// the digest may be zero, the value RunRecord put there before.
VEK_STATUS CheckDigest(const RUN& run, const TULM_K20X_IPSEC_TEST& test) {
    const K20X_IPSEC_RESULT result = run.Result.Read();
    if (result.Completion != K20X_IPSEC_FINISHED) {
        return Fail("Authentication probably didn't work.");
    }
    // MD5 has four words and the SHA-1 types five. The fifth word must be left out for MD5, or its
    // zero would fail the test.
    const uint32_t* end =
        test.Type == TULM_K20X_MD5 ? result.Digest + kMd5Words : std::end(result.Digest);
    return std::find(result.Digest, end, 0u) == end ? VEK_SUCCESS : Fail("Signature failed.");
}

VEK_STATUS RunRecord(const RUN& run, const uint8_t** record) {
    TULM_K20X_IPSEC_TEST test;
    VEK_STATUS status = _TulmK20xLoadIpSecTestRecord(
        &test, record, run.Ipcb.Block, run.Association.Block, run.Ipcb.Address,
        run.Association.Address, run.Result.Address, run.AdapterType);
    if (status != VEK_SUCCESS) {
        Trace("Invalid data doesn't allow runnung IPSec test.");
        return status;
    }
    // Skipped only after loading, because loading is what moves the cursor to the next record. A
    // skipped record counts as passed.
    if (test.Type == TULM_K20X_TRIPLE_DES && !run.HasTripleDes) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmK20xPerformIpSecurityTest: %s\n", test.Description);
    // What the record before has left must not pass for this one's result.
    VekKernelMemset(run.Result.Block, 0, sizeof *run.Result.Block);
    status = Submit(run);
    if (status != VEK_SUCCESS) return status;
    status = IsCipher(test.Type) ? CheckCipher(run, test) : CheckDigest(run, test);
    if (status == VEK_SUCCESS) Trace("Test PASSED.");
    return status;
}

VEK_STATUS RunTable(RUN& run, const uint8_t* at) {
    const VEK_ADAPTER_HANDLE handle = run.Adapter->VekHandle;
    run.AdapterType = TakeNumber(&at, "AdapterType=");
    const uint16_t tests = TakeNumber(&at, "NumTests=");
    const bool by_descriptor = run.AdapterType == TULM_K20X_FRAME_BY_DESCRIPTOR;
    // Frames by descriptor need revision 9. This is decided before the adapter is configured, but
    // the caller restores the configuration all the same.
    if (tests == 0 ||
        (by_descriptor && run.Adapter->PciDevice.RevisionId != kRevisionWithDescriptor)) {
        Trace("Adapter Does not support IPSec Testing.");
        return VEK_NOT_IMPLEMENTED;
    }
    (void)_TulmK20xConfigureIpSecTest(run.Adapter);
    if (by_descriptor) _VekK20xSetRegister1CBit2(handle);

    // On failure nothing is freed here: blocks already allocated stay in the run, and the caller
    // frees them.
    if (!run.Ipcb.Allocate(handle)) return Fail("IPCB resource allocation failed.");
    if (!run.Association.Allocate(handle) || !run.Result.Allocate(handle)) {
        return Fail("Security Record resource allocation failed.");
    }
    for (uint32_t number = 0; number < tests; ++number) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Test # %d\n", number);
        const VEK_STATUS status = RunRecord(run, &at);
        // One failure ends the table. After a refused record the cursor may stand in its middle,
        // so the next one could not be found.
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

// ---- Command blocks

struct BLOCK_START {
    // The same first 8 bytes as in K20X_IPCB_HEADER.
    uint16_t Status;
    uint16_t Command;
    uint32_t Link;
};

BLOCK_START TraceBlock(const char* when, const void* block) {
    BLOCK_START start;
    std::memcpy(&start, block, sizeof start);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s Header: %x, Status %x, Link %x\n", when, start.Command,
                  start.Status, start.Link);
    return start;
}

}  // namespace

VEK_STATUS _TulmK20xTransmitIpSec(TULM_ADAPTER_NODE* adapter, uint16_t adapter_type,
                                  K20X_IPCB* ipcb, uint64_t ipcb_address) {
    // The result block stays zero, so a digest record fails on its completion byte, 0 instead of
    // 9, and a cipher record has its frame compared with zeros.
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xTestIpSecurity(TULM_ADAPTER_NODE* adapter, const void* table,
                                   TULM_K20X_IPSEC_SUBMIT* submit) {
    Trace("Entering the _TulmK20xTestIpSecurity");
    (void)TulmClearAdapterStatistics(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    // This starts the adapter and ends with a reset, hence the second stop. The status is kept so
    // that the caller gets the result of the test, not that of the stop.
    const VEK_STATUS status = _TulmK20xPerformIpSecurityTest(adapter, table, submit);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmK20xPerformIpSecurityTest(TULM_ADAPTER_NODE* adapter, const void* table,
                                          TULM_K20X_IPSEC_SUBMIT* submit) {
    const TULM_K20X_IPSEC_ENGINE engine = _TulmK20xIsIpSecTestable(adapter);
    if (engine == TULM_K20X_NO_ENGINE) {
        return Fail(
            "_TulmK20xPerformIpSecurityTest: Security features are not available on this adapter.");
    }
    if (table == nullptr) table = _TulmK20xGetIpSecTestTable(adapter->PciDevice.RevisionId);
    if (table == nullptr) {
        Trace("_TulmK20xPerformIpSecurityTest: Invalid IPSec data.");
        return VEK_NOT_IMPLEMENTED;
    }
    RUN run{adapter, submit, engine == TULM_K20X_FULL_ENGINE};
    const VEK_STATUS status = RunTable(run, static_cast<const uint8_t*>(table));
    // The reset in there takes the blocks away from the engine.
    (void)_TulmK20xRestoreConfigFromIpSecState(adapter);
    // Reached after success and failure alike. The pointer of a block that was never allocated is
    // still null.
    VekFreeDeviceDmaMemory(adapter->VekHandle, run.Ipcb.Block);
    VekFreeDeviceDmaMemory(adapter->VekHandle, run.Association.Block);
    VekFreeDeviceDmaMemory(adapter->VekHandle, run.Result.Block);
    return status;
}

TULM_K20X_IPSEC_ENGINE _TulmK20xIsIpSecTestable(TULM_ADAPTER_NODE* adapter) {
    const uint8_t status = _VekK20xRead8(adapter->VekHandle, K20X_GENERAL_STATUS);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "_TulmK20xIsIpSecTestable reading from CSR %08x value: %02x\n",
                  K20X_GENERAL_STATUS, status);
    // The engine bit comes first, since the media field only tells the two kinds of engine apart.
    if (GetBits(status, K20X_SECURITY_ENGINE) == 0) return TULM_K20X_NO_ENGINE;
    return GetBits(status, K20X_MEDIA_SELECT) == kMediaWithTripleDes
               ? TULM_K20X_FULL_ENGINE
               : TULM_K20X_ENGINE_WITHOUT_TRIPLE_DES;
}

VEK_STATUS _TulmK20xConfigureIpSecTest(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekK20xStartAdapter(handle);
    // The first call, without a buffer, only asks for the size; the second one reads the map.
    uint32_t size = 0;
    (void)_VekK20xGetConfigurationByteMap(handle, nullptr, &size);
    // The condition protects the copy of 22 bytes below from a shorter map.
    const PACKET_BUFFER map(size >= sizeof kTestMap, size);
    if (map == nullptr) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_ERROR | VEK_TRACE_MEMORY,
                               "_TulmK20xConfigureIpSecTest: Failed to allocate memory\n");
    }
    (void)_VekK20xGetConfigurationByteMap(handle, map, &size);
    std::memcpy(map, &kTestMap, sizeof kTestMap);

    Trace("_TulmK20xConfigureIpSecTest: Setting PHY LB Mode");
    SetLoopback(adapter, TULM_LOOPBACK_PHY);
    // Both references point into the map, so these changes go out with it. They must come after
    // the copy of kTestMap, which would overwrite them.
    uint8_t& duplex = map.Bytes[K20X_CONFIG_DUPLEX_AND_PAUSE];
    duplex = PutBits(duplex, K20X_FORCE_FULL_DUPLEX, 1);
    uint8_t& loopback = map.Bytes[K20X_CONFIG_LOOPBACK];
    loopback = PutBits(loopback, LOOPBACK_AND_PREAMBLE, IN_PHY_WITH_TEST_PREAMBLE);
    (void)_VekK20xSetConfigurationByteMap(handle, map, &size);
    // The first record is not submitted until this time has passed.
    VekDelayMilliseconds(kConfigureMs);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xRestoreConfigFromIpSecState(TULM_ADAPTER_NODE* adapter) {
    Trace("_TulmK20xRestoreConfigFromIpSecState: Returning from PHY LB Mode");
    // Loopback and the default map come before the reset. This also runs when the table was
    // refused and nothing had been configured.
    SetLoopback(adapter, TULM_LOOPBACK_NONE);
    _VekK20xSetDefaultConfigurationByteMap(adapter->VekHandle);
    (void)VekResetAdapter(adapter->VekHandle);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xLoadIpSecTestRecord(TULM_K20X_IPSEC_TEST* test, const uint8_t** record,
                                        K20X_IPCB* ipcb, K20X_SECURITY_ASSOCIATION* association,
                                        uint64_t ipcb_address, uint64_t association_address,
                                        uint64_t result_address, uint16_t adapter_type) {
    if (!TakeTest(record, test)) return VEK_INVALID_PARAMETER;
    VekUserToKernelMemcpy(ipcb->Frame, test->Frame, test->DataLength);

    K20X_IPCB_HEADER header{};
    const uint16_t header_length = TakeBytes(record, &header, sizeof header);
    if (header_length == 0) return VEK_INVALID_PARAMETER;
    // The addresses are known only at run time, so they replace whatever the table holds in these
    // fields.
    header.AssociationAddress = Low32(association_address);
    if (adapter_type == TULM_K20X_FRAME_BY_DESCRIPTOR) {
        // The descriptor lies in the same block as its frame. With the block at 0x10000 the frame
        // is at 0x10020 and the descriptor at 0x100A0.
        const uint32_t frame_address = Low32(ipcb_address + offsetof(K20X_IPCB, Frame));
        VekUserToKernelMemcpy(&ipcb->BufferAddress, &frame_address, sizeof frame_address);
        VekUserToKernelMemcpy(&ipcb->BufferLength, &test->DataLength, sizeof test->DataLength);
        header.DescriptorAddress = Low32(ipcb_address + offsetof(K20X_IPCB, BufferAddress));
        // Fits into one byte, as TakeTest allows no more than 128.
        header.FrameLength = static_cast<uint8_t>(test->DataLength);
        header.DescriptorCount = 1;
    }
    // Only as many bytes as the table gave are copied. The association's address lies at offset
    // 24, so a header needs at least 28 bytes to carry it into the block.
    VekUserToKernelMemcpy(&ipcb->Header, &header, header_length);

    K20X_SECURITY_ASSOCIATION loaded{};
    if (TakeBytes(record, &loaded, kLongestAssociation) == 0) return VEK_INVALID_PARAMETER;
    loaded.FrameAddress = Low32(result_address);
    // The digest follows the 128 bytes of the frame: a result block at 0x20000 gives 0x20080.
    loaded.DigestAddress = Low32(result_address + offsetof(K20X_IPSEC_RESULT, Digest));
    // Copied in full, whatever the length in the table, so zeros replace any longer keys of the
    // record before.
    VekUserToKernelMemcpy(association, &loaded, sizeof loaded);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xCopyFrameToBlock(void* ignored, void* block, const void* source,
                                     uint32_t length) {
    const VEK_STATUS status = length > K20X_LARGEST_FRAME ? VEK_PACKET_TOO_LARGE : VEK_SUCCESS;
    length = std::min(length, K20X_LARGEST_FRAME);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "DataLength = %d\n", length);
    // Saved before the copy, which runs over it, and put back at offset 4 afterwards.
    const uint32_t link = TraceBlock("Precopy ", block).Link;
    VekKernelToUserMemcpy(block, source, length);
    std::memcpy(static_cast<uint8_t*>(block) + offsetof(BLOCK_START, Link), &link, sizeof link);
    TraceBlock("Postcopy", block);
    return status;
}
