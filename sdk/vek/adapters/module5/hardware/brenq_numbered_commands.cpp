#include "module5/hardware/brenq_numbered_commands.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "vek/registers.h"

namespace {

using parameter_list = std::initializer_list<brenq_aq_parameter>;

// A field of the answer that a caller wants.
template <typename T>
struct output {
    brenq_aq_field field;
    T* place;
};

template <typename T>
output<T> out(brenq_aq_field field, T* place) {
    return {field, place};
}

constexpr brenq_aq_field kReturnedLength = {4, 2};  // the descriptor's datalen

struct attachment {
    brenq_aq_direction direction;
    void* buffer;
    uint64_t size;
};

template <typename... T>
brenq_status deliver(brenq_status status, const brenq_aq_desc& answer, output<T>... outputs) {
    if (status == BRENQ_SUCCESS) (brenq_aq_copy_out(answer, outputs.field, outputs.place), ...);
    return status;
}

template <typename... T>
brenq_status query(brenq_hw* hw, uint16_t opcode, parameter_list parameters,
                   brenq_aq_options details, output<T>... outputs) {
    brenq_aq_desc desc = brenq_aq_build(opcode, parameters);
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    return deliver(status, desc, outputs...);
}

template <typename... T>
brenq_status transfer(brenq_hw* hw, uint16_t opcode, parameter_list parameters, attachment data,
                      brenq_aq_options details, output<T>... outputs) {
    brenq_aq_desc desc = brenq_aq_build(opcode, parameters);
    const brenq_status status =
        brenq_aq_send_buffer(hw, &desc, data.direction, data.buffer, data.size, details);
    return deliver(status, desc, outputs...);
}

// The same for a command that cannot do without its buffer.
template <typename... T>
brenq_status transfer_needed(brenq_hw* hw, uint16_t opcode, parameter_list parameters,
                             attachment data, brenq_aq_options details, output<T>... outputs) {
    if (data.buffer == nullptr || data.size == 0) return BRENQ_BAD_PARAMETER;
    return transfer(hw, opcode, parameters, data, details, outputs...);
}

// Some commands name the caller's buffer in the descriptor and set no flag for it.
brenq_aq_desc build_with_pointer(uint16_t opcode, parameter_list parameters, const void* buffer) {
    brenq_aq_desc desc = brenq_aq_build(opcode, parameters);
    const uint64_t pointer = reinterpret_cast<uintptr_t>(buffer);
    desc.addr_high = static_cast<uint32_t>(pointer >> 32);
    desc.addr_low = static_cast<uint32_t>(pointer);
    return desc;
}

brenq_status send_unflagged(brenq_hw* hw, uint16_t opcode, parameter_list parameters, void* buffer,
                            uint16_t size, brenq_aq_options details) {
    if (size != 0 && buffer == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = build_with_pointer(opcode, parameters, buffer);
    return brenq_send_aq_command(hw, &desc, size != 0 ? buffer : nullptr, size, details);
}

uint32_t top_bits(bool bit15, bool bit14) {
    return PutBits(PutBits(0u, Bits(15, 15), bit15), Bits(14, 14), bit14);
}

uint32_t selectors(uint8_t first, uint8_t second = 0) {
    return PutBits(PutBits(0u, Bits(3, 2), first), Bits(1, 0), second);
}

brenq_status send_identified_elements(brenq_hw* hw, uint16_t opcode, uint16_t identifier,
                                      void* elements, uint8_t count, brenq_aq_options details) {
    constexpr uint64_t kElementBytes = 8;
    if (hw == nullptr) return BRENQ_BAD_PARAMETER;
    return transfer_needed(
        hw, opcode, {{AqWord(16), count}, {AqWord(18), PutBits(identifier, Bits(15, 15), 1)}},
        {BRENQ_TO_FIRMWARE, elements, count * kElementBytes}, details);
}

brenq_status send_three_values(brenq_hw* hw, uint16_t opcode, uint16_t in16, uint16_t in20,
                               uint8_t in24, brenq_aq_options details) {
    return brenq_aq_execute(hw, opcode,
                            {{AqWord(16), in16}, {AqWord(20), in20}, {AqByte(24), in24}}, details);
}

brenq_status read_48_bits(brenq_hw* hw, uint16_t opcode, uint64_t* value,
                          brenq_aq_options details) {
    uint64_t low = 0;
    uint64_t high = 0;
    const brenq_status status =
        query(hw, opcode, {}, details, out(AqDword(16), &low), out(AqWord(20), &high));
    if (status == BRENQ_SUCCESS && value != nullptr) *value = high << 32 | low;
    return status;
}

struct fixed_buffer_command {
    uint16_t opcode;
    brenq_aq_direction direction;
};

constexpr fixed_buffer_command kFixedBufferCommands[] = {
    {0x0406, BRENQ_TO_FIRMWARE},   {0x0407, BRENQ_TO_FIRMWARE},   {0x0408, BRENQ_FROM_FIRMWARE},
    {0x040A, BRENQ_FROM_FIRMWARE}, {0x0413, BRENQ_TO_FIRMWARE},   {0x0414, BRENQ_TO_FIRMWARE},
    {0x0415, BRENQ_TO_FIRMWARE},   {0x0416, BRENQ_TO_FIRMWARE},   {0x0417, BRENQ_TO_FIRMWARE},
    {0x0418, BRENQ_FROM_FIRMWARE}, {0x0419, BRENQ_FROM_FIRMWARE}, {0x041A, BRENQ_FROM_FIRMWARE},
};

}  // namespace

brenq_status brenq_aq_command_0002(brenq_hw* hw, const brenq_aq_0002_record* record,
                                   brenq_aq_options details) {
    if (record == nullptr) return BRENQ_BAD_PARAMETER;
    const char* end = std::find_if(std::begin(record->text), std::end(record->text),
                                   [](unsigned char c) { return c == 0 || c >= 0x80; });
    brenq_aq_desc desc = brenq_aq_build(0x0002);
    brenq_aq_put_bytes(&desc, record->bytes, sizeof record->bytes);
    return brenq_aq_send_data(hw, &desc, record->text, end - record->text, details);
}

brenq_status brenq_aq_send_0104_buffer(brenq_hw* hw, void* buffer, brenq_aq_options details) {
    return send_unflagged(hw, 0x0104, {}, buffer, 20, details);
}

brenq_status brenq_aq_send_0105_buffer(brenq_hw* hw, void* buffer, brenq_aq_options details) {
    return send_unflagged(hw, 0x0105, {}, buffer, 60, details);
}

brenq_status brenq_aq_set_filter_entry(brenq_hw* hw, uint8_t entry, void* buffer, bool set,
                                       bool flag_b, bool flag_c, bool flag_d,
                                       brenq_aq_options details) {
    constexpr uint8_t kEntries = 8;
    constexpr uint16_t kEntryBytes = 144;
    if (entry >= kEntries) return BRENQ_BAD_PARAMETER;
    return send_unflagged(hw, BRENQ_AQ_SET_FILTER_ENTRY,
                          {
                              {AqWord(16), entry},
                              {AqWord(18), top_bits(set, flag_b)},
                              {AqWord(20), top_bits(flag_c, flag_d)},
                          },
                          buffer, set ? kEntryBytes : 0, details);
}

brenq_status brenq_aq_get_filter_status(brenq_hw* hw, uint16_t* out18, brenq_aq_options details) {
    return query(hw, BRENQ_AQ_GET_FILTER_STATUS, {}, details, out(AqWord(18), out18));
}

brenq_status brenq_aq_command_0201(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* out20,
                                   brenq_aq_options details) {
    if (in16 == 0 || out20 == nullptr) return BRENQ_BAD_PARAMETER;
    return query(hw, 0x0201, {{AqWord(16), in16}, {AqWord(18), in18}}, details,
                 out(AqWord(20), out20));
}

brenq_status brenq_aq_command_0202(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t in20,
                                   brenq_aq_options details) {
    if (in16 == 0) return BRENQ_BAD_PARAMETER;
    return brenq_aq_execute(hw, 0x0202,
                            {{AqWord(16), in16}, {AqWord(18), in18}, {AqWord(20), in20}}, details);
}

brenq_status brenq_aq_command_0203(brenq_hw* hw, uint16_t in18, bool bit0, bool bit1, bool bit2,
                                   brenq_aq_options details) {
    const uint32_t flags = bit2 << 2 | bit1 << 1 | bit0;
    return brenq_aq_execute(hw, 0x0203, {{AqWord(16), flags}, {AqWord(18), in18}}, details);
}

brenq_status brenq_aq_command_0204(brenq_hw* hw, void* elements, uint16_t count, uint8_t* out16,
                                   brenq_aq_options details) {
    constexpr uint64_t kElementBytes = 16;
    return transfer(hw, 0x0204, {}, {BRENQ_FROM_FIRMWARE, elements, count * kElementBytes}, details,
                    out(AqByte(16), out16));
}

brenq_status brenq_aq_command_0205(brenq_hw* hw, uint16_t in16, uint16_t in18,
                                   brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0205, {{AqWord(16), in16}, {AqWord(18), in18}}, details);
}

brenq_status brenq_aq_command_0220(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t in20,
                                   uint16_t* out16) {
    if (in20 == 0) return BRENQ_BAD_PARAMETER;
    return query(hw, 0x0220, {{AqWord(16), in16}, {AqWord(18), in18}, {AqWord(20), in20}}, nullptr,
                 out(AqWord(16), out16));
}

brenq_status brenq_aq_command_0252(brenq_hw* hw, uint16_t identifier, void* elements, uint8_t count,
                                   brenq_aq_options details) {
    return send_identified_elements(hw, 0x0252, identifier, elements, count, details);
}

brenq_status brenq_aq_command_0253(brenq_hw* hw, uint16_t identifier, void* elements, uint8_t count,
                                   brenq_aq_options details) {
    return send_identified_elements(hw, 0x0253, identifier, elements, count, details);
}

brenq_status brenq_aq_command_0255(brenq_hw* hw, uint16_t in18, uint16_t in20, bool with_in22,
                                   uint16_t in22, uint16_t* out28, uint16_t* out30,
                                   brenq_aq_options details) {
    if (in18 == 0) return BRENQ_BAD_PARAMETER;
    return query(hw, 0x0255,
                 {
                     {AqWord(16), with_in22},
                     {AqWord(18), in18},
                     {AqWord(20), in20},
                     {AqWord(22), with_in22 ? in22 : 0u},
                 },
                 details, out(AqWord(28), out28), out(AqWord(30), out30));
}

brenq_status brenq_aq_command_0256(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* out28,
                                   uint16_t* out30, brenq_aq_options details) {
    if (in16 == 0) return BRENQ_BAD_PARAMETER;
    return query(hw, 0x0256, {{AqWord(16), in16}, {AqWord(18), in18}}, details,
                 out(AqWord(28), out28), out(AqWord(30), out30));
}

brenq_status brenq_aq_command_0257(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* list,
                                   uint8_t count, uint16_t* out20, uint16_t* out22,
                                   brenq_aq_options details) {
    if (in16 == 0) return BRENQ_BAD_PARAMETER;
    return transfer_needed(hw, 0x0257,
                           {{AqWord(16), in16}, {AqWord(18), in18}, {AqByte(20), count}},
                           {BRENQ_TO_FIRMWARE, list, count * sizeof *list}, details,
                           out(AqWord(20), out20), out(AqWord(22), out22));
}

brenq_status brenq_aq_command_0258(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* out20,
                                   uint16_t* out22, brenq_aq_options details) {
    if (in16 == 0) return BRENQ_BAD_PARAMETER;
    return query(hw, 0x0258, {{AqWord(16), in16}, {AqWord(18), in18}}, details,
                 out(AqWord(20), out20), out(AqWord(22), out22));
}

brenq_status brenq_aq_command_0259(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t in20,
                                   uint16_t* out28, uint16_t* out30, brenq_aq_options details) {
    if (in16 == 0) return BRENQ_BAD_PARAMETER;
    return query(hw, 0x0259, {{AqWord(16), in16}, {AqWord(18), in18}, {AqWord(20), in20}}, details,
                 out(AqWord(28), out28), out(AqWord(30), out30));
}

brenq_status brenq_aq_send_list_command(brenq_hw* hw, uint16_t opcode, uint16_t in16, uint16_t type,
                                        uint16_t identifier, uint16_t count, uint16_t* list,
                                        brenq_aq_options details, uint16_t* out18, uint16_t* out20,
                                        uint16_t* out22) {
    brenq_aq_desc desc = brenq_aq_build(opcode, {
                                                    {AqWord(16), in16},
                                                    {AqWord(18), GetBits(type, Bits(2, 0))},
                                                    {AqWord(20), count},
                                                    {AqWord(22), identifier},
                                                });
    const brenq_status status = list == nullptr
                                    ? brenq_aq_send(hw, &desc, details)
                                    : brenq_aq_send_buffer(hw, &desc, BRENQ_TO_FIRMWARE, list,
                                                           count * sizeof *list, details);
    if (status == BRENQ_SUCCESS || hw->aq.last_send_retval == BRENQ_AQ_RETVAL_LIST_REFUSED) {
        brenq_aq_copy_out(desc, AqWord(18), out18);
        brenq_aq_copy_out(desc, AqWord(20), out20);
        brenq_aq_copy_out(desc, AqWord(22), out22);
    }
    return status;
}

brenq_status brenq_aq_command_0260(brenq_hw* hw, uint16_t in16, uint16_t type, uint16_t identifier,
                                   uint16_t count, uint16_t* list, uint16_t* out18, uint16_t* out20,
                                   uint16_t* out22, brenq_aq_options details) {
    const bool needs_list = type != 4 && type != 5;
    if (needs_list && (list == nullptr || count == 0)) return BRENQ_BAD_PARAMETER;
    return brenq_aq_send_list_command(hw, 0x0260, in16, type, identifier, count, list, details,
                                      out18, out20, out22);
}

brenq_status brenq_aq_command_0261(brenq_hw* hw, uint16_t in16, uint16_t type, uint16_t identifier,
                                   uint16_t count, uint16_t* list, uint16_t* out20, uint16_t* out22,
                                   brenq_aq_options details) {
    const bool needs_list = type == 3;
    if (needs_list && (list == nullptr || count == 0)) return BRENQ_BAD_PARAMETER;
    return brenq_aq_send_list_command(hw, 0x0261, in16, type, identifier, count, list, details,
                                      nullptr, out20, out22);
}

brenq_status brenq_aq_command_0301(brenq_hw* hw, uint8_t in16, bool flag, uint8_t* out16,
                                   brenq_aq_options details) {
    return query(hw, 0x0301, {{AqByte(16), in16}, {AqByte(17), PutBits(0u, Bits(7, 7), flag)}},
                 details, out(AqByte(16), out16));
}

brenq_status brenq_aq_command_0302(brenq_hw* hw, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0302, {}, details);
}

brenq_status brenq_aq_command_0400(brenq_hw* hw, uint16_t in16, uint16_t in20, uint8_t in24,
                                   brenq_aq_options details) {
    return send_three_values(hw, 0x0400, in16, in20, in24, details);
}

brenq_status brenq_aq_command_0410(brenq_hw* hw, uint16_t in16, uint16_t in20, uint8_t in24,
                                   brenq_aq_options details) {
    return send_three_values(hw, 0x0410, in16, in20, in24, details);
}

brenq_status brenq_aq_send_fixed_buffer_command(brenq_hw* hw, uint16_t in16, void* buffer,
                                                uint16_t length, uint16_t opcode,
                                                brenq_aq_options details) {
    for (const fixed_buffer_command& command : kFixedBufferCommands) {
        if (command.opcode != opcode) continue;
        return transfer(hw, opcode, {{AqWord(16), in16}}, {command.direction, buffer, length},
                        details);
    }
    return BRENQ_BAD_PARAMETER;
}

brenq_status brenq_aq_command_0406(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 64, 0x0406, details);
}

brenq_status brenq_aq_command_0407(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 32, 0x0407, details);
}

brenq_status brenq_aq_command_0416(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 64, 0x0416, details);
}

brenq_status brenq_aq_command_0408(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 64, 0x0408, details);
}

brenq_status brenq_aq_command_040a(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 32, 0x040A, details);
}

brenq_status brenq_aq_command_0418(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 64, 0x0418, details);
}

brenq_status brenq_aq_command_0419(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 68, 0x0419, details);
}

brenq_status brenq_aq_command_041a(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details) {
    return brenq_aq_send_fixed_buffer_command(hw, in16, buffer, 32, 0x041A, details);
}

brenq_status brenq_aq_command_041c(brenq_hw* hw, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x041C, {}, details);
}

brenq_status brenq_aq_send_041d_parameters(brenq_hw* hw, const void* buffer,
                                           brenq_aq_options details) {
    brenq_aq_desc desc = brenq_aq_build(0x041D);
    return brenq_aq_send_data(hw, &desc, buffer, 34, details);
}

brenq_status brenq_aq_command_0605(brenq_hw* hw, bool flag, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0605, {{AqByte(16), flag ? 0x06u : 0x02u}}, details);
}

brenq_status brenq_aq_command_0614_read(brenq_hw* hw, uint64_t* value, brenq_aq_options details) {
    return read_48_bits(hw, 0x0614, value, details);
}

brenq_status brenq_aq_command_0614_write(brenq_hw* hw, uint64_t value, brenq_aq_options details) {
    const uint32_t low = static_cast<uint32_t>(value);
    const uint32_t high = static_cast<uint32_t>(value >> 32);
    return brenq_aq_execute(hw, 0x0614, {{AqDword(16), low}, {AqWord(20), high}}, details);
}

brenq_status brenq_aq_command_0616(brenq_hw* hw, uint64_t* value, brenq_aq_options details) {
    return read_48_bits(hw, 0x0616, value, details);
}

brenq_status brenq_aq_command_0618(brenq_hw* hw, uint16_t in16, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0618, {{AqWord(16), in16}}, details);
}

brenq_status brenq_aq_command_0905(brenq_hw* hw, uint8_t in16) {
    return brenq_aq_execute(hw, 0x0905, {{AqWord(16), in16}}, nullptr);
}

brenq_status brenq_aq_command_0906(brenq_hw* hw) {
    return brenq_aq_execute(hw, 0x0906, {}, nullptr);
}

brenq_status brenq_aq_command_0a00(brenq_hw* hw, uint8_t first_selector, uint8_t second_selector,
                                   void* buffer, uint16_t length, uint16_t* out18, uint16_t* out20,
                                   brenq_aq_options details) {
    return transfer_needed(hw, 0x0A00, {{AqByte(16), selectors(first_selector, second_selector)}},
                           {BRENQ_FROM_FIRMWARE, buffer, length}, details, out(AqWord(18), out18),
                           out(AqWord(20), out20));
}

brenq_status brenq_aq_command_0a01(brenq_hw* hw, bool flag, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0A01, {{AqByte(16), !flag}}, details);
}

brenq_status brenq_aq_command_0a02(brenq_hw* hw, uint8_t selector, uint16_t in18, void* buffer,
                                   uint16_t length, uint16_t* returned_length,
                                   brenq_aq_options details) {
    if (in18 == 0) return BRENQ_BAD_PARAMETER;
    return transfer_needed(hw, 0x0A02, {{AqByte(16), selectors(selector)}, {AqWord(18), in18}},
                           {BRENQ_TO_FIRMWARE, buffer, length}, details,
                           out(kReturnedLength, returned_length));
}

brenq_status brenq_aq_command_0a03(brenq_hw* hw, uint8_t selector, uint16_t in18, uint16_t in20,
                                   uint16_t in22, void* buffer, uint16_t length,
                                   uint16_t* returned_length, brenq_aq_options details) {
    if (in18 == 0 || in20 == 0 || in22 == 0) return BRENQ_BAD_PARAMETER;
    return transfer_needed(hw, 0x0A03,
                           {
                               {AqByte(16), selectors(selector)},
                               {AqWord(18), in18},
                               {AqWord(20), in20},
                               {AqWord(22), in22},
                           },
                           {BRENQ_TO_FIRMWARE, buffer, length}, details,
                           out(kReturnedLength, returned_length));
}

brenq_status brenq_aq_command_0a04(brenq_hw* hw, uint8_t selector, uint16_t in18, void* buffer,
                                   uint16_t length, uint16_t* returned_length,
                                   brenq_aq_options details) {
    return transfer_needed(hw, 0x0A04, {{AqByte(16), selectors(selector)}, {AqWord(18), in18}},
                           {BRENQ_TO_FIRMWARE, buffer, length}, details,
                           out(kReturnedLength, returned_length));
}

brenq_status brenq_aq_command_0a06(brenq_hw* hw, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0A06, {{AqByte(16), 1}}, details);
}

// Never with the flag of a large buffer.
brenq_status brenq_aq_command_0a07(brenq_hw* hw, void* buffer, uint16_t length,
                                   brenq_aq_options details) {
    if (buffer == nullptr || length == 0) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(0x0A07);
    desc.flags |= BRENQ_FROM_FIRMWARE;
    return brenq_send_aq_command(hw, &desc, buffer, length, details);
}

brenq_status brenq_aq_command_0a08(brenq_hw* hw, uint8_t in16, void* buffer, uint16_t length,
                                   brenq_aq_options details) {
    return transfer_needed(hw, 0x0A08, {{AqByte(16), in16}, {AqWord(18), length}},
                           {BRENQ_TO_FIRMWARE, buffer, length}, details);
}

brenq_status brenq_aq_command_0a09(brenq_hw* hw, bool flag, brenq_aq_options details) {
    return brenq_aq_execute(hw, 0x0A09, {{AqByte(16), flag}}, details);
}

brenq_status brenq_aq_command_ff07(brenq_hw* hw, uint32_t in16, uint32_t in24, uint32_t in28,
                                   uint32_t* out20, brenq_aq_options details) {
    return query(hw, 0xFF07, {{AqDword(16), in16}, {AqDword(24), in24}, {AqDword(28), in28}},
                 details, out(AqDword(20), out20));
}

brenq_status brenq_aq_command_ff08(brenq_hw* hw, uint8_t in16, uint8_t in17, uint32_t in20,
                                   void* buffer, uint16_t length, uint16_t* returned_length,
                                   uint8_t* out17, uint32_t* out20, brenq_aq_options details) {
    return transfer_needed(
        hw, 0xFF08, {{AqByte(16), in16}, {AqByte(17), in17}, {AqDword(20), in20}},
        {BRENQ_FROM_FIRMWARE, buffer, length}, details, out(kReturnedLength, returned_length),
        out(AqByte(17), out17), out(AqDword(20), out20));
}

brenq_mode_record* brenq_decode_mode_word(brenq_mode_record* record, uint16_t code) {
    constexpr uint32_t kRates[] = {0, 2500, 5000, 8000};
    constexpr uint32_t kWidest = 8;
    const uint32_t rate = GetBits(code, Bits(3, 0));
    const uint32_t width = GetBits(code, Bits(9, 4));
    record->rate = rate < std::size(kRates) ? kRates[rate] : 0;
    record->width = std::has_single_bit(width) && width <= kWidest ? width : 0;
    record->kind = 3;
    return record;
}
