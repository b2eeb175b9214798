/*
 * Turns a model's interrupt into a pin signal or a memory write, as the configuration space and
 * the vector table say at that moment. Neither is cached, so what the host changes there counts
 * from the next message on. MSI and MSI-X messages both end in SendMessage, which applies the
 * defects that a test has set and counts what arrives.
 */
#include "machine/kit/messages.h"

#include "machine/kit/message_defects.h"

namespace kit {
namespace {

constexpr uint32_t FIRST_CAPABILITY = 0x34;
constexpr uint32_t MOST_CAPABILITIES = 48;

constexpr uint32_t MSI = 0x05;
// The capability's first dword is read whole, so the 16-bit control word behind the ID and the
// next pointer starts at bit 16 here.
constexpr uint32_t MSI_ON = Bit(16);
constexpr uint32_t MSI_ADDRESS = 4;
constexpr uint32_t MSI_DATA = 12;

constexpr uint32_t MSI_X = 0x11;
constexpr uint32_t MSI_X_ON = Bit(31);
constexpr BITS MSI_X_LAST_VECTOR = {26, 16};

constexpr uint32_t VECTOR_BYTES = 16;
constexpr uint32_t VECTOR_DATA = 8;
constexpr uint32_t VECTOR_CONTROL = 12;
constexpr uint32_t VECTOR_MASKED = Bit(0);

struct MESSAGES {
    MODEL_MESSAGE_DEFECTS Defects;
    uint32_t SinceDefects = 0;
    uint32_t Delivered = 0;
};

uint32_t Config(const FUNCTION& function, uint32_t offset, uint32_t bytes = 4) {
    return MachinePeekConfig(function.Device, offset, bytes);
}

// 0: the function has none.
uint32_t FindCapability(const FUNCTION& function, uint32_t id) {
    uint32_t offset = Config(function, FIRST_CAPABILITY, 1);
    // The count ends the walk if the pointers form a loop.
    for (uint32_t i = 0; offset != 0 && i < MOST_CAPABILITIES; ++i) {
        if (Config(function, offset, 1) == id) return offset;
        offset = Config(function, offset + 1, 1);
    }
    return 0;
}

uint32_t ControlOf(const FUNCTION& function, uint32_t id) {
    const uint32_t offset = FindCapability(function, id);
    return offset == 0 ? 0 : Config(function, offset);
}

}  // namespace

bool UsesMsi(const FUNCTION& function) { return ControlOf(function, MSI) & MSI_ON; }

bool UsesVectors(const FUNCTION& function) {
    return function.InterruptTable != nullptr && (ControlOf(function, MSI_X) & MSI_X_ON);
}

void SendMessage(FUNCTION& function, uint64_t address, uint32_t data) {
    MESSAGES& messages = function.State.Of<MESSAGES>();
    const uint32_t lost_from = messages.Defects.LostFrom;
    // With LostFrom 3, messages 1 and 2 pass, and those from the third on are dropped without
    // counting as delivered. The test for 0 is needed because any count is at least 0.
    if (++messages.SinceDefects >= lost_from && lost_from != 0) return;
    data ^= messages.Defects.FlippedBits;
    messages.Delivered += MachineDmaWrite(function.Device, address, &data, sizeof data);
}

void SignalWithoutVector(FUNCTION& function) {
    if (!UsesMsi(function)) return MachineRaiseInterrupt(function.Device);
    const uint32_t msi = FindCapability(function, MSI);
    const uint64_t high = Config(function, msi + MSI_ADDRESS + 4);
    SendMessage(function, high << 32 | Config(function, msi + MSI_ADDRESS),
                Config(function, msi + MSI_DATA, 2));
}

bool IsVectorMasked(FUNCTION& function, uint32_t control) {
    return (control & VECTOR_MASKED) && !function.State.Of<MESSAGES>().Defects.IgnoresMasks;
}

bool SendVector(FUNCTION& function, uint32_t vector) {
    // The field holds the number of vectors less one, so 7 admits vectors 0 to 7.
    if (!UsesVectors(function) || vector > MSI_X_LAST_VECTOR.Of(ControlOf(function, MSI_X))) {
        return false;
    }
    const auto entry = [&](uint32_t offset) {
        return MachineLoad(function.InterruptTable, VECTOR_BYTES * vector + offset, 4);
    };
    if (IsVectorMasked(function, entry(VECTOR_CONTROL))) return false;
    SendMessage(function, entry(4) << 32 | entry(0), entry(VECTOR_DATA));
    // Also true for a message lost to a defect: SendPendingVectors then clears its bit, and it is
    // not sent again.
    return true;
}

uint32_t SendPendingVectors(FUNCTION& function, uint32_t pending) {
    uint32_t sent = 0;
    for (uint32_t vector = 0; vector < 32; ++vector) {
        if ((Cell(function, pending) & Bit(vector)) && SendVector(function, vector)) {
            sent |= Bit(vector);
        }
    }
    // Only the bits that went are cleared: with 0b101 pending and vector 2 masked, 0b001 is
    // returned and 0b100 waits.
    Cell(function, pending) &= ~sent;
    return sent;
}

}  // namespace kit

using namespace kit;

void ModelSetMessageDefects(MACHINE_DEVICE* device, const MODEL_MESSAGE_DEFECTS& defects) {
    // Timers already due run here first, so their messages still meet the old defects and do not
    // count towards the new LostFrom.
    const ENTRY entry(device);
    MESSAGES& messages = entry.Function.State.Of<MESSAGES>();
    messages.Defects = defects;
    messages.SinceDefects = 0;
}

uint32_t ModelMessagesDelivered(MACHINE_DEVICE* device) {
    return ENTRY(device).Function.State.Of<MESSAGES>().Delivered;
}
