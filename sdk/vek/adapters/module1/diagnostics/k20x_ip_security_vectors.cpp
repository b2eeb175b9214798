// The two built-in tables of the IP security test. No result is compared with a known answer, so
// frames and keys are counting patterns; the keys protect nothing.
#include "module1/diagnostics/k20x_ip_security.h"

namespace {

struct VECTOR {
    TULM_K20X_IPSEC_TYPE Type;
    uint16_t FrameBytes[2];  // by adapter type
    uint16_t AssociationBytes;
    const char* Description;
};

constexpr VECTOR kVectors[] = {
    {TULM_K20X_DES, {96, 88}, 28, "DES 64 bit encryption/decryption "},
    {TULM_K20X_TRIPLE_DES, {96, 88}, 44, "3DES 192 bit encryption/decryption "},
    {TULM_K20X_MD5, {96, 96}, 28, "MD-5 Authentication "},
    {TULM_K20X_SHA1, {96, 96}, 28, "SHA1 Authentication "},
    {TULM_K20X_SHA1_HMAC, {94, 96}, 68, "SHA1 Authentication with HMAC "},
};
constexpr uint16_t kEncryptedOffsets[2] = {50, 52};  // by adapter type

constexpr uint32_t kControlBytes = 20;  // of an association; the key follows
constexpr uint8_t kFirstFrameByte = 0x01;
constexpr uint8_t kFirstKeyByte = 0xA1;

struct TULM_K20X_IPSEC_TEST_TABLE {
    constexpr void AddNumber(uint32_t number) {
        Bytes[Size++] = static_cast<uint8_t>(number);
        Bytes[Size++] = static_cast<uint8_t>(number >> 8);
    }
    constexpr void AddText(const char* text) {
        uint32_t length = 1;
        while (text[length - 1] != '\0') ++length;
        AddNumber(length);
        for (uint32_t i = 0; i < length; ++i) Bytes[Size++] = static_cast<uint8_t>(text[i]);
    }
    constexpr void AddCounting(uint32_t count, uint8_t first) {
        for (uint32_t i = 0; i < count; ++i) Bytes[Size++] = static_cast<uint8_t>(first + i);
    }
    constexpr void AddZeros(uint32_t count) { Size += count; }

    uint8_t Bytes[1088] = {};
    uint32_t Size = 0;
};

consteval TULM_K20X_IPSEC_TEST_TABLE BuildTable(uint16_t adapter_type) {
    TULM_K20X_IPSEC_TEST_TABLE table;
    table.AddNumber(adapter_type);
    table.AddNumber(sizeof kVectors / sizeof kVectors[0]);
    for (const VECTOR& vector : kVectors) {
        const bool cipher = vector.Type <= TULM_K20X_TRIPLE_DES;
        table.AddText(vector.Description);
        table.AddNumber(vector.Type);
        table.AddNumber(vector.FrameBytes[adapter_type]);
        table.AddCounting(vector.FrameBytes[adapter_type], kFirstFrameByte + vector.Type);
        if (cipher) table.AddNumber(kEncryptedOffsets[adapter_type]);
        table.AddNumber(sizeof(K20X_IPCB_HEADER));
        table.AddZeros(sizeof(K20X_IPCB_HEADER));

        // The control word names the algorithm in its low bits.
        table.AddNumber(vector.AssociationBytes);
        table.AddNumber(PutBits(uint32_t{vector.Type}, K20X_ASSOCIATION_ENCRYPTS, cipher));
        table.AddZeros(kControlBytes - sizeof(uint16_t));
        table.AddCounting(vector.AssociationBytes - kControlBytes, kFirstKeyByte);
    }
    return table;
}

constexpr TULM_K20X_IPSEC_TEST_TABLE kFromRevision12 = BuildTable(TULM_K20X_FRAME_IN_BLOCK);
constexpr TULM_K20X_IPSEC_TEST_TABLE kForRevision9 = BuildTable(TULM_K20X_FRAME_BY_DESCRIPTOR);

}  // namespace

const void* _TulmK20xGetIpSecTestTable(uint8_t revision) {
    if (revision >= 12) return kFromRevision12.Bytes;
    return revision == 9 ? kForRevision9.Bytes : nullptr;
}
