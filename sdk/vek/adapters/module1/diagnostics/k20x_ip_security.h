// The test of the IP security engine that some 100 Mb controllers have. It has no slot in the
// diagnostics table, and this library hands nothing to the engine: a program that knows the
// command brings it along as `submit`. Without one the first record fails.
//
// A test table is a 16-bit adapter type, a 16-bit count and as many records; all numbers have 16
// bits, low byte first. Nothing tells its length, so its caller answers for it. A record is:
//     length, description with its final zero
//     TULM_K20X_IPSEC_TYPE
//     length, frame
//     for a cipher: offset of the first encrypted byte
//     length, header of the control block
//     length, security association
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"
#include "vek/registers.h"

enum TULM_K20X_IPSEC_TYPE : uint16_t {
    TULM_K20X_DES = 0,
    TULM_K20X_TRIPLE_DES = 1,
    TULM_K20X_MD5 = 2,
    TULM_K20X_SHA1 = 3,
    TULM_K20X_SHA1_HMAC = 4,
};

// Adapter types: where the engine finds the frame.
constexpr uint16_t TULM_K20X_FRAME_BY_DESCRIPTOR = 0;
constexpr uint16_t TULM_K20X_FRAME_IN_BLOCK = 1;

constexpr uint32_t K20X_IPSEC_FRAME_BYTES = 128;

struct TULM_K20X_IPSEC_TEST {  // a record after loading
    uint16_t Type;
    uint16_t DataLength;
    uint16_t EncryptedOffset;
    char Description[82];
    uint8_t Frame[K20X_IPSEC_FRAME_BYTES];
};

// ---- The three blocks of DMA memory. Their addresses have 32 bits.

struct K20X_IPCB_HEADER {
    uint16_t Status;
    uint16_t Command;
    uint32_t Link;
    uint32_t DescriptorAddress;
    uint16_t Reserved1;
    uint8_t FrameLength;
    uint8_t DescriptorCount;
    uint32_t Reserved2[2];
    uint32_t AssociationAddress;
    uint32_t Reserved3;
};

struct K20X_IPCB {
    K20X_IPCB_HEADER Header;
    uint8_t Frame[K20X_IPSEC_FRAME_BYTES];
    uint32_t BufferAddress;  // the buffer descriptor begins here
    uint16_t BufferLength;
    uint8_t Reserved[18];
};

struct K20X_SECURITY_ASSOCIATION {
    uint16_t Control;
    uint16_t Reserved[3];
    uint32_t FrameAddress;  // these two lie in the result record
    uint32_t DigestAddress;
    uint8_t Keys[92];
};
constexpr BIT_FIELD K20X_ASSOCIATION_ENCRYPTS = Bits(10, 10);

struct K20X_IPSEC_RESULT {
    uint8_t Frame[K20X_IPSEC_FRAME_BYTES];
    uint32_t Digest[5];
    uint8_t Completion;
    uint8_t Reserved[19];
};
constexpr uint8_t K20X_IPSEC_FINISHED = 9;

static_assert(sizeof(K20X_IPCB_HEADER) == 32 && sizeof(K20X_IPCB) == 184);
static_assert(sizeof(K20X_SECURITY_ASSOCIATION) == 108 && sizeof(K20X_IPSEC_RESULT) == 168);

// ---- The test

// Hands the control block to the engine and waits for it.
using TULM_K20X_IPSEC_SUBMIT = VEK_STATUS(TULM_ADAPTER_NODE* adapter, uint16_t adapter_type,
                                          K20X_IPCB* ipcb, uint64_t ipcb_address);
TULM_K20X_IPSEC_SUBMIT _TulmK20xTransmitIpSec;  // does nothing and succeeds

// A null `table` is the built-in one for the adapter's revision. The first leaves the adapter
// stopped.
VEK_STATUS _TulmK20xTestIpSecurity(TULM_ADAPTER_NODE* adapter, const void* table,
                                   TULM_K20X_IPSEC_SUBMIT* submit = _TulmK20xTransmitIpSec);
VEK_STATUS _TulmK20xPerformIpSecurityTest(TULM_ADAPTER_NODE* adapter, const void* table,
                                          TULM_K20X_IPSEC_SUBMIT* submit = _TulmK20xTransmitIpSec);

enum TULM_K20X_IPSEC_ENGINE : uint32_t {
    TULM_K20X_NO_ENGINE = 20,
    TULM_K20X_FULL_ENGINE = 21,
    TULM_K20X_ENGINE_WITHOUT_TRIPLE_DES = 22,
};
TULM_K20X_IPSEC_ENGINE _TulmK20xIsIpSecTestable(TULM_ADAPTER_NODE* adapter);

TULM_ADAPTER_OPERATION _TulmK20xConfigureIpSecTest;
TULM_ADAPTER_OPERATION _TulmK20xRestoreConfigFromIpSecState;

// Fills the two blocks from a record and moves *record behind it. VEK_INVALID_PARAMETER for a
// record that cannot be run.
VEK_STATUS _TulmK20xLoadIpSecTestRecord(TULM_K20X_IPSEC_TEST* test, const uint8_t** record,
                                        K20X_IPCB* ipcb, K20X_SECURITY_ASSOCIATION* association,
                                        uint64_t ipcb_address, uint64_t association_address,
                                        uint64_t result_address, uint16_t adapter_type);

// Null for a revision that has none.
const void* _TulmK20xGetIpSecTestTable(uint8_t revision);

// Copies from DMA memory over a command block of at least 8 bytes, whose link stays. More than
// 1518 bytes are cut, with VEK_PACKET_TOO_LARGE.
VEK_STATUS _TulmK20xCopyFrameToBlock(void* ignored, void* block, const void* source,
                                     uint32_t length);
