#include "module6/jorsk_vpd.h"

#include "module6/jorsk_adapter.h"
#include "vek/pci.h"
#include "vek/pci_express.h"

namespace {

// The capability's first dword; the data follow in the next.
constexpr BIT_FIELD VPD_DONE = Bits(31, 31);
constexpr BIT_FIELD VPD_ADDRESS = Bits(30, 16);

constexpr uint8_t TAG_IDENTIFIER = 0x82;
constexpr uint8_t TAG_READ_ONLY = 0x90;
constexpr uint8_t TAG_READ_WRITE = 0x91;
constexpr uint8_t TAG_END = 0x78;

constexpr uint32_t kPolls = 10;
constexpr uint32_t kPollMs = 1;
constexpr uint32_t kKeywordBytes = 2;
constexpr uint8_t kNumberLength = 2;

constexpr char kConfigUnreadable[] = "Failed to read PCI config space\n";

VEK_STATUS Traced(VEK_STATUS status, const char* message) {
    return VekTraceFailure(status, VEK_TRACE_INIT, "%s", message);
}

VEK_STATUS ReadVpdDword(const VEK_DEVICE_LOCATION& location, uint32_t capability, uint32_t address,
                        uint32_t* data) {
    const uint32_t dword = capability / 4;
    uint32_t control = 0;
    VEK_STATUS status = VekReadPciConfig32(location, dword, &control);
    if (status != VEK_SUCCESS) return Traced(status, kConfigUnreadable);
    control = PutBits(PutBits(control, VPD_ADDRESS, address), VPD_DONE, 0);
    status = VekWritePciConfig32(location, dword, control);
    if (status != VEK_SUCCESS) return Traced(status, "Failed to write PCI config space\n");

    uint32_t polls = 0;
    for (; !GetBits(control, VPD_DONE) && polls < kPolls; ++polls) {
        status = VekReadPciConfig32(location, dword, &control);
        if (Traced(status, kConfigUnreadable) != VEK_SUCCESS) break;
        VekDelayMilliseconds(kPollMs);
    }
    if (polls == kPolls) return Traced(VEK_PCI_CAPABILITY_NOT_FOUND, kConfigUnreadable);
    return Traced(VekReadPciConfig32(location, dword + 1, data), kConfigUnreadable);
}

struct VPD_WALK {
    const VEK_DEVICE_LOCATION& Location;
    uint32_t Capability;
    uint32_t Position;

    // Behind the last address the device would start again at 0.
    bool IsInside() const { return Position <= MaxBits(VPD_ADDRESS); }

    bool Read(uint32_t count, uint8_t* bytes) const {
        const VEK_STATUS status = _VekJorskReadVpdBytes(
            Location, Capability, static_cast<uint16_t>(Position), count, bytes);
        return Traced(status, "Failed to read PCI VPD capability data\n") == VEK_SUCCESS;
    }
};

bool IsDigit(uint8_t character) { return character >= '0' && character <= '9'; }

bool ReadNumber(const VPD_WALK& walk, uint8_t* number) {
    uint8_t bytes[1 + kNumberLength];
    if (!walk.Read(sizeof bytes, bytes)) return false;
    const auto [length, first, second] = bytes;
    if (length != kNumberLength || !IsDigit(first) || (second != 0 && !IsDigit(second))) {
        VekDebugPrint(VEK_TRACE_INIT, "PCI VPD capability structure element is corrupted\n");
        return false;
    }
    *number = second == 0 ? first - '0' : 10 * (first - '0') + (second - '0');
    return true;
}

// An entry that is longer than what is left of the section ends it.
bool FindInSection(VPD_WALK* walk, uint32_t length, uint8_t* number) {
    const uint32_t end = walk->Position + length;
    while (walk->Position < end && walk->IsInside()) {
        uint8_t keyword[kKeywordBytes];
        const bool has_keyword = walk->Read(sizeof keyword, keyword);
        walk->Position += kKeywordBytes;
        if (!has_keyword || !walk->IsInside()) return false;
        if (keyword[0] == 'V' && keyword[1] == 'P') return ReadNumber(*walk, number);
        uint8_t data_bytes = 0;
        if (!walk->Read(1, &data_bytes)) return false;
        walk->Position += 1 + data_bytes;
    }
    return false;
}

}  // namespace

VEK_STATUS _VekJorskGetCachedPepNumber(VEK_ADAPTER_HANDLE handle, uint8_t* number) {
    if (JorskOf(handle)->PepNumber == VEK_JORSK_PEP_UNKNOWN) return VEK_NOT_SUPPORTED_IN_MODE;
    *number = JorskOf(handle)->PepNumber;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetPepNumber(VEK_ADAPTER_HANDLE handle, uint8_t* number) {
    uint32_t space[PCI_EXPRESS_CONFIG_DWORDS];
    const VEK_STATUS status =
        VekReadPciExpressConfigSpace(handle->Location, space, PCI_EXPRESS_CONFIG_DWORDS);
    if (status != VEK_SUCCESS) {
        return Traced(status, "Failed to read PEP number from PCI config space\n");
    }
    uint32_t capability = 0;
    if (VekFindPciCapabilityInBuffer(space, PCI_CAPABILITY_VPD, &capability) == nullptr) {
        return Traced(VEK_NOT_SUPPORTED_IN_MODE,
                      "Failed to read PEP number from PCI config space - VPD not present\n");
    }
    return Traced(_VekJorskFindPepNumberInVpd(handle->Location, capability, number),
                  "Failed to read PEP number from VPD PCI capability\n");
}

VEK_STATUS _VekJorskFindPepNumberInVpd(VEK_DEVICE_LOCATION location, uint32_t capability,
                                       uint8_t* number) {
    VPD_WALK walk = {location, capability, 0};
    while (walk.IsInside()) {
        uint8_t tag = 0;
        if (!walk.Read(1, &tag)) return VEK_NOT_SUPPORTED_IN_MODE;
        ++walk.Position;
        if (tag == TAG_END) {
            return Traced(VEK_NOT_SUPPORTED_IN_MODE,
                          "Structure element containing PEP number not found\n");
        }
        const bool is_section = tag == TAG_READ_ONLY || tag == TAG_READ_WRITE;
        if (!is_section && tag != TAG_IDENTIFIER) break;

        // Of the identifier's length only the low byte counts.
        uint8_t length[2] = {};
        if (!walk.Read(is_section ? 2 : 1, length)) return VEK_NOT_SUPPORTED_IN_MODE;
        walk.Position += sizeof length;
        if (!is_section) {
            walk.Position += length[0];
        } else if (FindInSection(&walk, length[1] << 8 | length[0], number)) {
            return VEK_SUCCESS;
        }
    }
    return Traced(VEK_NOT_SUPPORTED_IN_MODE, "PCI VPD capability corrupted\n");
}

VEK_STATUS _VekJorskReadVpdBytes(VEK_DEVICE_LOCATION location, uint32_t capability,
                                 uint16_t address, uint32_t count, uint8_t* bytes) {
    if (count == 0) return VEK_NOT_SUPPORTED_IN_MODE;
    uint32_t data = 0;
    for (uint32_t n = 0; n < count; ++n) {
        const uint32_t within = (address + n) % 4;
        if (n == 0 || within == 0) {
            const VEK_STATUS status =
                ReadVpdDword(location, capability, address + n - within, &data);
            if (status != VEK_SUCCESS) return status;
        }
        bytes[n] = static_cast<uint8_t>(data >> 8 * within);
    }
    return VEK_SUCCESS;
}
