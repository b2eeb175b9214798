/*
 * Programs the hardware table that steers flows to queues, either by signature, where only hashes
 * are stored, or by perfect match, where the flow's fields are written and compared under one
 * common mask. An init function chooses the mode and starts the table through
 * lorvex_stdl_enable_V129. A perfect filter then passes through three stages: the mask is checked
 * and written, the input is masked and hashed, and fields, hash and command go to the device. The
 * state lives in the device's registers, where the command register starts the work and its code
 * bits return to 0 when it is finished. The hash register has to be written before the command
 * that uses it.
 */
#include "module3/hardware/v129/lorvex_strandel.h"

#include <array>
#include <bit>
#include <initializer_list>

#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_glue.h"

namespace {

constexpr uint32_t CONTROL = 0xEE00;
constexpr uint32_t CONTROL_TUNNEL_MODE = 1u << 22;
constexpr uint32_t CONTROL_DROP_QUEUE_OF_V345 = 1u << 15;
constexpr BIT_FIELD CONTROL_DROP_QUEUE = Bits(14, 8);
constexpr uint32_t CONTROL_INITIALISED = 1u << 3;
constexpr uint32_t CONTROL_OF_SIGNATURE_MODE = 0x4A06'0000;
// Bits 14 to 8 are all set here, so perfect mode starts with 127 as its drop queue until
// lorvex_set_stdl_drop_queue_V129 puts another in.
constexpr uint32_t CONTROL_OF_PERFECT_MODE = 0x4A06'7F30;

constexpr uint32_t INNER_MAC_LOW = 0xEE0C;
constexpr uint32_t INNER_MAC_HIGH = 0xEE10;
constexpr uint32_t INNER_MAC_HAS_TUNNEL_TYPE = 1u << 31;
constexpr uint32_t TUNNEL_ID = 0xEE14;
constexpr uint32_t SECOND_ADDRESS = 0xEE18;
constexpr uint32_t FIRST_ADDRESS = 0xEE1C;
constexpr uint32_t PORTS = 0xEE20;
constexpr uint32_t VLAN_AND_FLEX_BYTES = 0xEE24;

// Of LORVEX_STDL_COMMAND.
constexpr BIT_FIELD COMMAND_POOL = Bits(31, 24);
constexpr uint32_t COMMAND_TUNNEL = 1u << 23;
constexpr BIT_FIELD COMMAND_QUEUE = Bits(22, 16);
constexpr uint32_t COMMAND_DROP = 1u << 9;
constexpr uint32_t COMMAND_CLEAR_TABLE = 1u << 8;
constexpr uint32_t COMMAND_FLOW_TYPE_SHIFT = 5;
constexpr uint32_t COMMAND_FILTER_EXISTS = 1u << 2;
constexpr BIT_FIELD COMMAND_CODE = Bits(1, 0);
// The lowest two bits, here 1, are the command code that the device returns to 0.
constexpr uint32_t COMMAND_ADD = 0x8809;  // with the bits that every filter has
constexpr uint32_t COMMAND_QUERY = 3;

constexpr uint32_t FREE_ENTRIES = 0xEE38;
// Read one after another when the tables are set up again; the values themselves are not used.
constexpr uint32_t kStatistics[] = {0xEE50, 0xEE54, 0xEE58, 0xEE5C, 0xEE4C};

constexpr uint32_t BUCKET_KEY_REGISTER = 0xEE68;
constexpr uint32_t SIGNATURE_KEY_REGISTER = 0xEE6C;
constexpr uint32_t BUCKET_KEY = 0x3DAD'14E2;
constexpr uint32_t SIGNATURE_KEY = 0x174D'3614;
// A signature hash keeps 15 bits, a perfect one 13, so buckets of perfect filters run from 0 to
// 8191.
constexpr BIT_FIELD SIGNATURE_HASH = Bits(14, 0);
constexpr BIT_FIELD PERFECT_HASH = Bits(12, 0);

// In all masks of the hardware a set bit means "ignored".
constexpr uint32_t FIRST_ADDRESS_MASK = 0xEE3C;
constexpr uint32_t SECOND_ADDRESS_MASK = 0xEE40;
constexpr uint32_t PORT_MASK_1 = 0xEE44;
constexpr uint32_t PORT_MASK_2 = 0xEE48;
constexpr uint32_t PORT_MASK_OF_V345 = 0xEE78;

constexpr uint32_t FIELD_MASK = 0xEE70;
constexpr uint32_t FIELD_TUNNEL_MODE = 1u << 6;
constexpr uint32_t FIELD_ALWAYS = 1u << 5;
constexpr uint32_t FIELD_FLEX_BYTES = 1u << 4;
constexpr uint32_t FIELD_L4 = 1u << 3;
constexpr uint32_t FIELD_POOL = 1u << 2;
constexpr uint32_t FIELD_VLAN_PRIORITY = 1u << 1;
constexpr uint32_t FIELD_VLAN_ID = 1u << 0;

constexpr uint32_t WORD_MASK = 0xEE74;  // of the addresses, or of the tunnel's fields
// Together with the three optional fields below, this fills the whole word with ones, which means
// that no tunnel field is compared.
constexpr uint32_t TUNNEL_ALWAYS = 0xFFFF'040F;
// One bit for each of the four bytes of the id; the next constant is the bit of the last byte
// alone.
constexpr uint32_t TUNNEL_WHOLE_ID = 0xF000;
constexpr uint32_t TUNNEL_LAST_ID_BYTE = 0x1000;
constexpr uint32_t TUNNEL_TYPE = 0x0800;
// Six bits, one for each byte of the address.
constexpr uint32_t TUNNEL_INNER_MAC = 0x03F0;

// Of a flow.
constexpr BIT_FIELD WORD_0_FLOW_TYPE = Bits(15, 8);
constexpr uint8_t FLOW_TUNNELLED = 1u << 4;
constexpr uint8_t FLOW_FURTHER_TYPE = 1u << 2;
constexpr uint8_t FLOW_L4 = 0x3;  // 0 none; 3 a protocol without port match
// Also the highest plain type, 7. From bit 5 of the command it reaches just to bit 7 and stays
// clear of COMMAND_CLEAR_TABLE in bit 8.
constexpr uint8_t FLOW_PLAIN_TYPE = FLOW_FURTHER_TYPE | FLOW_L4;
constexpr uint8_t FLOW_SIGNATURE_TYPE = 0xF;
constexpr uint8_t WHOLE_POOL = 0x7F;
constexpr uint16_t VLAN_PRIORITY = 0xE000;
constexpr uint16_t VLAN_ID = 0x0FFF;

using FLOW_WORDS = std::array<uint32_t, sizeof(lorvex_stdl_flow_input) / sizeof(uint32_t)>;

uint16_t Swap16(uint16_t value) { return std::rotl(value, 8); }
uint32_t Halves(uint16_t high, uint16_t low) { return uint32_t{high} << 16 | low; }
// Reverses all four bytes: 0x1122'3344 becomes 0x4433'2211.
uint32_t Swap32(uint32_t value) { return Halves(Swap16(value), Swap16(value >> 16)); }

// Reverses the order of the bits, as the port masks of the hardware need it: 0x0001 becomes
// 0x8000.
uint16_t Mirror(uint16_t value) {
    uint16_t mirrored = 0;
    for (uint32_t bit = 0; bit < 16; ++bit) mirrored = mirrored << 1 | (value >> bit & 1);
    return mirrored;
}

// The hash of both modes, in the low 16 bits: every bit of the key adds a window of the flow.
uint32_t Hash(uint32_t key, uint32_t word_0, uint32_t others) {
    const uint32_t head = Swap32(word_0);
    const uint32_t rest = Swap32(others);
    const uint32_t high = rest ^ head ^ head >> 16;
    const uint32_t low = std::rotl(rest, 16) ^ head ^ head << 16;
    // The head is mixed into low once, before the loop, although window 0 must not contain it.
    // That is only right while bit 0 of both keys is clear, so a new key has to keep it clear.
    static_assert(((BUCKET_KEY | SIGNATURE_KEY) & 1) == 0, "window 0 would be without the head");
    uint32_t hash = 0;
    for (uint32_t n = 0; n < 16; ++n) {
        if (key >> n & 1) hash ^= low >> n;
        if (key >> (n + 16) & 1) hash ^= high >> n;
    }
    return hash;
}

bool IsThirdGeneration(const lorvex_hw* hw) {
    // Relies on the order of the enum: a type placed between these two counts as third generation
    // too.
    return hw->mac.type >= lorvex_mac_V345 && hw->mac.type <= lorvex_mac_V345EM_a;
}

void WriteAndFlush(lorvex_hw* hw, uint32_t reg, uint32_t value) {
    lorvex_write_reg(hw, reg, value);
    lorvex_flush(hw);
}

// Pulses the bit. The flush between the two writes makes sure that the set bit reaches the device
// before it is taken away again.
void ClearTable(lorvex_hw* hw) {
    lorvex_set_reg_bits(hw, LORVEX_STDL_COMMAND, COMMAND_CLEAR_TABLE);
    lorvex_flush(hw);
    lorvex_clear_reg_bits(hw, LORVEX_STDL_COMMAND, COMMAND_CLEAR_TABLE);
    lorvex_flush(hw);
}

// Writes control and waits for the device to report CONTROL_INITIALISED, or returns false when the
// tries run out. Callers that start from the register's old value remove that bit first, so that
// the bit seen here is the device's answer and not their own write.
bool Initialise(lorvex_hw* hw, uint32_t control) {
    WriteAndFlush(hw, CONTROL, control);
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, 10, 1'000,
                   [hw] { return (lorvex_read_reg(hw, CONTROL) & CONTROL_INITIALISED) != 0; });
}

void ReserveBuffer(lorvex_hw* hw, uint32_t allocation) {
    // The size doubles with each step: an allocation of 1 reserves 64, 2 reserves 128 and 3
    // reserves 256. The same number goes into the low bits of the control register, so it must
    // stay below CONTROL_INITIALISED.
    hw->mac.ops.setup_rx_packet_buffers(hw, 0, 32u << allocation, LORVEX_BUFFERS_EQUAL);
}

// For flow type 2 and queue 5 this gives 0x8809 | 0x40 | 0x5'0000 = 0x5'8849. The queue is shifted
// in without a mask, and 128 would already reach the tunnel bit, so it has to be 127 or less.
uint32_t AddCommand(uint8_t flow_type, bool tunnelled, uint8_t queue) {
    return COMMAND_ADD | uint32_t{flow_type} << COMMAND_FLOW_TYPE_SHIFT |
           uint32_t{queue} << COMMAND_QUEUE.Low | (tunnelled ? COMMAND_TUNNEL : 0);
}

// Leaves the register's last value in *command, from which the eraser learns whether a filter
// exists. The default argument is evaluated at the call, so the message names the calling
// function.
lorvex_status RunCommand(lorvex_hw* hw, uint32_t* command,
                         const char* function = __builtin_FUNCTION()) {
    lorvex_write_reg(hw, LORVEX_STDL_COMMAND, *command);
    return lorvex_fail(lorvex_stdl_wait_command_V129(hw, command),
                       "Strandel command did not complete!", function);
}

// Pairs a mask that the hardware can express with the bits that must be set for it. A choice with
// 0 in Ignored means that the field is compared in full.
struct MASK_CHOICE {
    uint32_t Mask;
    uint32_t Ignored;
};

// Adds to *ignored what the hardware has for `mask`; false when it has nothing.
bool Express(uint32_t mask, std::initializer_list<MASK_CHOICE> choices, uint32_t* ignored) {
    for (const MASK_CHOICE& choice : choices) {
        if (choice.Mask != mask) continue;
        *ignored |= choice.Ignored;
        return true;
    }
    return false;
}

// These two answer the message for the first field that they refuse, or null.
const char* ExpressFields(const lorvex_stdl_flow_input& mask, uint32_t* fields) {
    // Bit 7 of the pool is not looked at; of the other seven, either all are compared or none.
    if (!Express(mask.pool & WHOLE_POOL, {{0, FIELD_POOL}, {WHOLE_POOL, 0}}, fields)) {
        return " Error on vm pool mask";
    }
    if (!Express(mask.flow_type & FLOW_L4, {{0, FIELD_L4}, {FLOW_L4, 0}}, fields)) {
        return " Error on flow type mask";
    }
    // Needs the flow type's result from just above: without a protocol to compare there are no
    // ports to compare either, so both port masks must be 0.
    if ((*fields & FIELD_L4) && (mask.first_port != 0 || mask.second_port != 0)) {
        return " Error on src/dst port mask";
    }
    // The tag is held with its bytes swapped. Bit 12 belongs to neither field and is dropped, so a
    // mask of all ones counts as 0xEFFF and compares both priority and id.
    if (!Express(Swap16(mask.vlan) & (VLAN_PRIORITY | VLAN_ID),
                 {{0, FIELD_VLAN_PRIORITY | FIELD_VLAN_ID},
                  {VLAN_ID, FIELD_VLAN_PRIORITY},
                  {VLAN_PRIORITY, FIELD_VLAN_ID},
                  {VLAN_PRIORITY | VLAN_ID, 0}},
                 fields)) {
        return " Error on VLAN mask";
    }
    if (!Express(mask.flex_bytes, {{0, FIELD_FLEX_BYTES}, {0xFFFF, 0}}, fields)) {
        return " Error on flexible byte mask";
    }
    return nullptr;
}

const char* ExpressTunnel(const lorvex_stdl_flow_input& mask, uint32_t* tunnel) {
    // The first byte decides for the whole address, as the hardware bits are set for all six bytes
    // or for none.
    if (!Express(mask.inner_mac[0], {{0, TUNNEL_INNER_MAC}, {0xFF, 0}}, tunnel)) {
        return " Error on inner_mac byte mask";
    }
    // An id may be compared without its last byte: the mask 0xFF'FFFF sets only the ignore bit of
    // that byte.
    if (!Express(mask.tunnel_id,
                 {{0, TUNNEL_WHOLE_ID}, {0xFF'FFFF, TUNNEL_LAST_ID_BYTE}, {0xFFFF'FFFF, 0}},
                 tunnel)) {
        return " Error on TNI/VNI byte mask";
    }
    if (!Express(mask.tunnel_type, {{0, TUNNEL_TYPE}, {0xFFFF, 0}}, tunnel)) {
        return " Error on tunnel type byte mask";
    }
    return nullptr;
}

// In tunnel mode WORD_MASK holds the tunnel's fields, and the plain ports and addresses are all
// set to ignored, which also replaces whatever an earlier plain mask left there.
void WriteTunnelMasks(lorvex_hw* hw, uint32_t fields, uint32_t tunnel) {
    lorvex_write_reg(hw, WORD_MASK, tunnel);
    for (const uint32_t reg : {PORT_MASK_1, PORT_MASK_2, FIRST_ADDRESS_MASK, SECOND_ADDRESS_MASK}) {
        lorvex_write_reg(hw, reg, UINT32_MAX);
    }
    if (IsThirdGeneration(hw)) lorvex_write_reg(hw, PORT_MASK_OF_V345, UINT32_MAX);
    lorvex_write_reg(hw, FIELD_MASK, fields | FIELD_TUNNEL_MODE);
}

void WritePlainMasks(lorvex_hw* hw, uint32_t fields, const lorvex_stdl_flow_input& mask) {
    lorvex_write_reg(hw, FIELD_MASK, fields);
    // The caller's set bits mean "compare", hence the inversion. Comparing the whole first port
    // and no second one gives ~0x0000'FFFF = 0xFFFF'0000.
    const uint32_t ports =
        ~Halves(Mirror(Swap16(mask.second_port)), Mirror(Swap16(mask.first_port)));
    lorvex_write_reg(hw, PORT_MASK_1, ports);
    lorvex_write_reg(hw, PORT_MASK_2, ports);
    if (IsThirdGeneration(hw)) lorvex_write_reg(hw, PORT_MASK_OF_V345, ports);
    lorvex_write_reg(hw, SECOND_ADDRESS_MASK, ~mask.second_address[0]);
    lorvex_write_reg(hw, FIRST_ADDRESS_MASK, ~mask.first_address[0]);
    // Halves takes 16-bit values, so just the low half of each address mask enters here; the full
    // words went to the two registers above.
    lorvex_write_reg(hw, WORD_MASK, ~Halves(mask.first_address[0], mask.second_address[0]));
}

}  // namespace

// ---- The table

lorvex_status lorvex_stdl_wait_command_V129(lorvex_hw* hw, uint32_t* command) {
    VekTraceEntry();
    const bool idle = VekPoll(POLL_ORDER::READ_THEN_PAUSE, 10, 10, [&] {
        *command = lorvex_read_reg(hw, LORVEX_STDL_COMMAND);
        return GetBits(*command, COMMAND_CODE) == 0;
    });
    return idle ? LORVEX_SUCCESS : LORVEX_FAIL_FILTER_COMMAND;
}

lorvex_status lorvex_reinit_stdl_tables_V129(lorvex_hw* hw) {
    VekTraceEntry();
    // Taken before anything is cleared, so that the table restarts in the same mode and with the
    // same drop queue. The flag is removed so that the wait in Initialise has something to wait
    // for.
    const uint32_t control = lorvex_read_reg(hw, CONTROL) & ~CONTROL_INITIALISED;
    uint32_t command = 0;
    // A command still running must end first, because the steps below change the registers it
    // works with. On failure nothing has been written yet.
    const lorvex_status status = lorvex_stdl_wait_command_V129(hw, &command);
    if (status != LORVEX_SUCCESS) {
        return lorvex_fail(
            status,
            "Strandel previous command did not complete, aborting table re-initialization.");
    }
    WriteAndFlush(hw, FREE_ENTRIES, 0);
    ClearTable(hw);
    WriteAndFlush(hw, LORVEX_STDL_HASH, 0);
    if (!Initialise(hw, control)) {
        return lorvex_fail(LORVEX_FAIL_FILTER_TIMEOUT, "Strandel Signature poll time exceeded!");
    }
    // Read only for the effect on the device, so that counts from before do not carry over into
    // the new table.
    for (const uint32_t counter : kStatistics) (void)lorvex_read_reg(hw, counter);
    return LORVEX_SUCCESS;
}

void lorvex_stdl_enable_V129(lorvex_hw* hw, uint32_t control) {
    VekTraceEntry();
    // Both keys have to be in place before Initialise starts the table. They are the same
    // constants that Hash uses, and filters would land in other buckets than the device looks in
    // if the two differed.
    lorvex_write_reg(hw, BUCKET_KEY_REGISTER, BUCKET_KEY);
    lorvex_write_reg(hw, SIGNATURE_KEY_REGISTER, SIGNATURE_KEY);
    if (!Initialise(hw, control)) lorvex_trace("Strandel poll time exceeded!");
}

lorvex_status lorvex_init_stdl_signature_V129(lorvex_hw* hw, uint32_t allocation) {
    VekTraceEntry();
    ReserveBuffer(hw, allocation);
    // Signature filters leave pool and VLAN out, which matches the hash:
    // lorvex_stdl_add_signature_filter_V129 keeps only the flow type of the first word.
    lorvex_write_reg(hw, FIELD_MASK, FIELD_POOL | FIELD_VLAN_PRIORITY | FIELD_VLAN_ID);
    lorvex_stdl_enable_V129(hw, allocation | CONTROL_OF_SIGNATURE_MODE);
    return LORVEX_SUCCESS;
}

// Sets no mask. That comes with lorvex_stdl_set_input_mask_V129, which has to be called with the
// same tunnel_mode.
lorvex_status lorvex_init_stdl_perfect_V129(lorvex_hw* hw, uint32_t allocation, bool tunnel_mode) {
    VekTraceEntry();
    ReserveBuffer(hw, allocation);
    lorvex_stdl_enable_V129(
        hw, allocation | CONTROL_OF_PERFECT_MODE | (tunnel_mode ? CONTROL_TUNNEL_MODE : 0));
    return LORVEX_SUCCESS;
}

// Changes one field of the control register, but the table is cleared and started again for it, so
// filters have to be added afterwards.
void lorvex_set_stdl_drop_queue_V129(lorvex_hw* hw, uint8_t queue, bool ignored) {
    VekTraceEntry();
    uint32_t control = lorvex_read_reg(hw, CONTROL) & ~CONTROL_INITIALISED;
    // The old number is blanked first, since combining it with the new one by OR would mix the
    // two. Queue 5 becomes 0x500.
    control = PutBits(control, CONTROL_DROP_QUEUE, 0) | uint32_t{queue} << CONTROL_DROP_QUEUE.Low;
    if (IsThirdGeneration(hw)) control |= CONTROL_DROP_QUEUE_OF_V345;
    ClearTable(hw);
    lorvex_stdl_enable_V129(hw, control);
}

// ---- Signature filters

uint32_t lorvex_stdl_compute_signature_hash_V129(uint32_t input, uint32_t common) {
    VekTraceEntry();
    return Halves(GetBits(Hash(SIGNATURE_KEY, input, common), SIGNATURE_HASH),
                  GetBits(Hash(BUCKET_KEY, input, common), SIGNATURE_HASH));
}

void lorvex_stdl_add_signature_filter_V129(lorvex_hw* hw, uint32_t input, uint32_t common,
                                           uint8_t queue) {
    VekTraceEntry();
    const uint8_t flow_type = GetBits(input, WORD_0_FLOW_TYPE);
    const uint8_t type = flow_type & FLOW_SIGNATURE_TYPE;
    // Types above 7 would spill into the command's clear bit, and a type without a protocol is
    // refused as well. In both cases nothing is written.
    if (type > FLOW_PLAIN_TYPE || !(type & FLOW_L4))
        return lorvex_trace(" Error on flow type input");

    // The tunnel bit takes part in the hash as a piece of the flow type, while the command below
    // receives it through a bit of its own.
    const uint32_t hash =
        lorvex_stdl_compute_signature_hash_V129(PutBits(0u, WORD_0_FLOW_TYPE, flow_type), common);
    lorvex_write_reg(hw, LORVEX_STDL_HASH, hash);
    // Starts the work and returns without waiting for the command to finish, unlike the perfect
    // filters.
    lorvex_write_reg(hw, LORVEX_STDL_COMMAND, AddCommand(type, flow_type & FLOW_TUNNELLED, queue));
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Tx Queue=%x hash=%x\n", __func__, queue, hash);
}

// ---- Perfect filters

void lorvex_stdl_compute_perfect_hash_V129(lorvex_stdl_flow_input* input,
                                           const lorvex_stdl_flow_input* mask) {
    VekTraceEntry();
    auto words = std::bit_cast<FLOW_WORDS>(*input);
    const auto mask_words = std::bit_cast<FLOW_WORDS>(*mask);
    uint32_t others = 0;
    for (size_t i = 0; i < words.size(); ++i) {
        words[i] &= mask_words[i];
        // Word 0 is hashed as the head, and all others are folded into one word. A bucket_hash of
        // 0 in the mask keeps an older hash in the input from becoming part of the new one.
        if (i != 0) others ^= words[i];
    }
    *input = std::bit_cast<lorvex_stdl_flow_input>(words);
    // Has to come after the assignment above, which replaces the whole structure.
    input->bucket_hash = GetBits(Hash(BUCKET_KEY, words[0], others), PERFECT_HASH);
}

// The mask registers have no index, so one mask holds for all perfect filters in the table.
// Everything is checked before the first write, and a refused mask leaves the device as it was.
lorvex_status lorvex_stdl_set_input_mask_V129(lorvex_hw* hw, const lorvex_stdl_flow_input* mask,
                                              bool tunnel_mode) {
    VekTraceEntry();
    if (mask->bucket_hash != 0) lorvex_trace(" bucket hash should always be 0 in mask");
    uint32_t fields = FIELD_ALWAYS;
    uint32_t tunnel = TUNNEL_ALWAYS;
    const char* refusal = ExpressFields(*mask, &fields);
    if (refusal == nullptr && tunnel_mode) refusal = ExpressTunnel(*mask, &tunnel);
    if (refusal != nullptr) return lorvex_fail(LORVEX_FAIL_CONFIG, refusal);

    if (tunnel_mode) {
        WriteTunnelMasks(hw, fields, tunnel);
    } else {
        WritePlainMasks(hw, fields, *mask);
    }
    return LORVEX_SUCCESS;
}

// Expects an input that has been through lorvex_stdl_compute_perfect_hash_V129. The fields are
// written first, then index and hash, and the command comes last because it makes the device take
// them over.
lorvex_status lorvex_stdl_write_perfect_filter_V129(lorvex_hw* hw,
                                                    const lorvex_stdl_flow_input* input,
                                                    uint16_t index, uint8_t queue,
                                                    bool tunnel_mode) {
    VekTraceEntry();
    if (!tunnel_mode) {
        lorvex_write_reg(hw, SECOND_ADDRESS, input->second_address[0]);
        lorvex_write_reg(hw, FIRST_ADDRESS, input->first_address[0]);
        lorvex_write_reg(hw, PORTS, Halves(Swap16(input->second_port), Swap16(input->first_port)));
    }
    // The VLAN tag is swapped, but the flexible bytes go in as they are stored.
    lorvex_write_reg(hw, VLAN_AND_FLEX_BYTES, Halves(input->flex_bytes, Swap16(input->vlan)));
    if (tunnel_mode) {
        const uint8_t* mac = input->inner_mac;
        // The first byte goes lowest: an address of 02 54 56 03 00 00 gives 0x0356'5402 here and 0
        // in the next register.
        lorvex_write_reg(hw, INNER_MAC_LOW, Halves(mac[3] << 8 | mac[2], mac[1] << 8 | mac[0]));
        lorvex_write_reg(
            hw, INNER_MAC_HIGH,
            mac[5] << 8 | mac[4] | (input->tunnel_type != 0 ? INNER_MAC_HAS_TUNNEL_TYPE : 0));
        lorvex_write_reg(hw, TUNNEL_ID, input->tunnel_id);
    }
    // Index 5 with the hash 0x0E51 becomes 0x0005'0E51. The flush makes sure it arrives before the
    // command.
    WriteAndFlush(hw, LORVEX_STDL_HASH, Halves(index, input->bucket_hash));

    // A tunnelled flow type reaches into the drop bit, which counts only with the drop queue.
    uint32_t command = AddCommand(input->flow_type, input->flow_type & FLOW_TUNNELLED, queue);
    if (queue == LORVEX_STDL_DROP_QUEUE) command |= COMMAND_DROP;
    command = PutBits(command, COMMAND_POOL, input->pool);
    return RunCommand(hw, &command);
}

// Asks the device first and removes only what it reports as present, so erasing a filter that is
// not there is a success. The hash must be the one computed when the filter was added, hence
// callers have to keep the masked input.
lorvex_status lorvex_stdl_erase_perfect_filter_V129(lorvex_hw* hw,
                                                    const lorvex_stdl_flow_input* input,
                                                    uint16_t index) {
    VekTraceEntry();
    const uint32_t hash = Halves(index, input->bucket_hash);
    WriteAndFlush(hw, LORVEX_STDL_HASH, hash);
    uint32_t command = COMMAND_QUERY;
    const lorvex_status status = RunCommand(hw, &command);
    if (status != LORVEX_SUCCESS) return status;
    if (command & COMMAND_FILTER_EXISTS) {
        // The query has used the hash register, so it is loaded again for the removal. Nothing
        // waits for that second command.
        WriteAndFlush(hw, LORVEX_STDL_HASH, hash);
        lorvex_write_reg(hw, LORVEX_STDL_COMMAND, LORVEX_STDL_COMMAND_REMOVE);
    }
    return LORVEX_SUCCESS;
}

// Runs the whole path for one filter. Both structures are changed: the mask gets a new flow type,
// and the input comes back masked and with its hash, the form that the eraser needs.
lorvex_status lorvex_stdl_add_perfect_filter_V129(lorvex_hw* hw, lorvex_stdl_flow_input* input,
                                                  lorvex_stdl_flow_input* mask, uint16_t index,
                                                  uint8_t queue, bool tunnel_mode) {
    VekTraceEntry();
    if (input->flow_type & ~(FLOW_TUNNELLED | FLOW_PLAIN_TYPE)) {
        return lorvex_fail(LORVEX_FAIL_CONFIG, " Error on flow type input");
    }
    const uint8_t protocol = input->flow_type & FLOW_L4;
    if (protocol == 0) mask->flow_type = FLOW_FURTHER_TYPE;
    // Only protocols 1 and 2 have ports to compare. With 0 or 3 a port in the input could never be
    // matched and is refused before anything is written.
    const bool has_ports = protocol != 0 && protocol != FLOW_L4;
    if (!has_ports && (input->first_port != 0 || input->second_port != 0)) {
        return lorvex_fail(LORVEX_FAIL_CONFIG, " Error on src/dst port");
    }
    // With a protocol the mask becomes 7, so the type is compared. Without one it was set to 4
    // above, whose low bits of 0 make ExpressFields ignore the protocol and demand empty port
    // masks.
    if (protocol != 0) mask->flow_type = FLOW_PLAIN_TYPE;

    const lorvex_status status = lorvex_stdl_set_input_mask_V129(hw, mask, tunnel_mode);
    if (status != LORVEX_SUCCESS) return status;
    // Comes after the mask has been accepted, so a refusal leaves the input unmasked and without a
    // new hash.
    lorvex_stdl_compute_perfect_hash_V129(input, mask);
    return lorvex_stdl_write_perfect_filter_V129(hw, input, index, queue, tunnel_mode);
}
