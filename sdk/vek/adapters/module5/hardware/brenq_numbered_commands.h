// The commands of which only the layout is known. They go by their opcodes, and their arguments by
// the descriptor byte where they lie: in16 is sent at byte 16, out20 comes back from byte 20.
// Outputs change only on success and may be null unless a comment says otherwise. What a comment
// "needs" must be neither 0 nor null, else the result is BRENQ_BAD_PARAMETER and nothing is sent.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

using brenq_aq_options = const brenq_aq_cmd_details*;

struct brenq_aq_0002_record {
    uint8_t bytes[4];
    char text[32];  // sent up to the first character that is 0 or not ASCII
};

brenq_status brenq_aq_command_0002(brenq_hw* hw, const brenq_aq_0002_record* record,
                                   brenq_aq_options details = nullptr);

// They need their buffers, of 20 and of 60 bytes.
brenq_status brenq_aq_send_0104_buffer(brenq_hw* hw, void* buffer,
                                       brenq_aq_options details = nullptr);
brenq_status brenq_aq_send_0105_buffer(brenq_hw* hw, void* buffer,
                                       brenq_aq_options details = nullptr);
// Entries 0 to 7. `set` needs a buffer of 144 bytes; the four flags are bits 15 and 14 of the words
// at bytes 18 and 20.
brenq_status brenq_aq_set_filter_entry(brenq_hw* hw, uint8_t entry, void* buffer, bool set,
                                       bool flag_b, bool flag_c, bool flag_d,
                                       brenq_aq_options details = nullptr);
brenq_status brenq_aq_get_filter_status(brenq_hw* hw, uint16_t* out18,
                                        brenq_aq_options details = nullptr);

// Needs in16 and out20.
brenq_status brenq_aq_command_0201(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* out20,
                                   brenq_aq_options details = nullptr);
// Needs in16.
brenq_status brenq_aq_command_0202(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t in20,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0203(brenq_hw* hw, uint16_t in18, bool bit0, bool bit1, bool bit2,
                                   brenq_aq_options details = nullptr);
// Reads elements of 16 bytes.
brenq_status brenq_aq_command_0204(brenq_hw* hw, void* elements, uint16_t count, uint8_t* out16,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0205(brenq_hw* hw, uint16_t in16, uint16_t in18,
                                   brenq_aq_options details = nullptr);
// Needs in20.
brenq_status brenq_aq_command_0220(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t in20,
                                   uint16_t* out16);
// They need elements, of 8 bytes each, and a count.
brenq_status brenq_aq_command_0252(brenq_hw* hw, uint16_t identifier, void* elements, uint8_t count,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0253(brenq_hw* hw, uint16_t identifier, void* elements, uint8_t count,
                                   brenq_aq_options details = nullptr);
// Needs in18.
brenq_status brenq_aq_command_0255(brenq_hw* hw, uint16_t in18, uint16_t in20, bool with_in22,
                                   uint16_t in22, uint16_t* out28, uint16_t* out30,
                                   brenq_aq_options details = nullptr);
// These four need in16, and 0257 its list and count.
brenq_status brenq_aq_command_0256(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* out28,
                                   uint16_t* out30, brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0257(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* list,
                                   uint8_t count, uint16_t* out20, uint16_t* out22,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0258(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t* out20,
                                   uint16_t* out22, brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0259(brenq_hw* hw, uint16_t in16, uint16_t in18, uint16_t in20,
                                   uint16_t* out28, uint16_t* out30,
                                   brenq_aq_options details = nullptr);

// The list may be null. The outputs are written also after BRENQ_AQ_RETVAL_LIST_REFUSED.
brenq_status brenq_aq_send_list_command(brenq_hw* hw, uint16_t opcode, uint16_t in16, uint16_t type,
                                        uint16_t identifier, uint16_t count, uint16_t* list,
                                        brenq_aq_options details, uint16_t* out18, uint16_t* out20,
                                        uint16_t* out22);
// Needs list and count unless the type is 4 or 5.
brenq_status brenq_aq_command_0260(brenq_hw* hw, uint16_t in16, uint16_t type, uint16_t identifier,
                                   uint16_t count, uint16_t* list, uint16_t* out18, uint16_t* out20,
                                   uint16_t* out22, brenq_aq_options details = nullptr);
// Needs list and count when the type is 3.
brenq_status brenq_aq_command_0261(brenq_hw* hw, uint16_t in16, uint16_t type, uint16_t identifier,
                                   uint16_t count, uint16_t* list, uint16_t* out20, uint16_t* out22,
                                   brenq_aq_options details = nullptr);

brenq_status brenq_aq_command_0301(brenq_hw* hw, uint8_t in16, bool flag, uint8_t* out16,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0302(brenq_hw* hw, brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0400(brenq_hw* hw, uint16_t in16, uint16_t in20, uint8_t in24,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0410(brenq_hw* hw, uint16_t in16, uint16_t in20, uint8_t in24,
                                   brenq_aq_options details = nullptr);

// Takes the opcodes of the eight commands below, and 0x0413, 0x0414, 0x0415 and 0x0417, which
// write.
brenq_status brenq_aq_send_fixed_buffer_command(brenq_hw* hw, uint16_t in16, void* buffer,
                                                uint16_t length, uint16_t opcode,
                                                brenq_aq_options details = nullptr);
// These write 64, 32 and 64 bytes.
brenq_status brenq_aq_command_0406(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0407(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0416(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
// These read 64, 32, 64, 68 and 32 bytes.
brenq_status brenq_aq_command_0408(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_040a(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0418(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0419(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_041a(brenq_hw* hw, uint16_t in16, void* buffer,
                                   brenq_aq_options details = nullptr);

brenq_status brenq_aq_command_041c(brenq_hw* hw, brenq_aq_options details = nullptr);
// Writes 34 bytes.
brenq_status brenq_aq_send_041d_parameters(brenq_hw* hw, const void* buffer,
                                           brenq_aq_options details = nullptr);

brenq_status brenq_aq_command_0605(brenq_hw* hw, bool flag, brenq_aq_options details = nullptr);
// The values have 48 bits.
brenq_status brenq_aq_command_0614_read(brenq_hw* hw, uint64_t* value,
                                        brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0614_write(brenq_hw* hw, uint64_t value,
                                         brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0616(brenq_hw* hw, uint64_t* value,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0618(brenq_hw* hw, uint16_t in16, brenq_aq_options details = nullptr);

brenq_status brenq_aq_command_0905(brenq_hw* hw, uint8_t in16);
brenq_status brenq_aq_command_0906(brenq_hw* hw);

// All from here on that have a buffer need it and its length. Selectors have two bits.
brenq_status brenq_aq_command_0a00(brenq_hw* hw, uint8_t first_selector, uint8_t second_selector,
                                   void* buffer, uint16_t length, uint16_t* out18, uint16_t* out20,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0a01(brenq_hw* hw, bool flag, brenq_aq_options details = nullptr);
// Needs in18.
brenq_status brenq_aq_command_0a02(brenq_hw* hw, uint8_t selector, uint16_t in18, void* buffer,
                                   uint16_t length, uint16_t* returned_length,
                                   brenq_aq_options details = nullptr);
// Needs in18, in20 and in22.
brenq_status brenq_aq_command_0a03(brenq_hw* hw, uint8_t selector, uint16_t in18, uint16_t in20,
                                   uint16_t in22, void* buffer, uint16_t length,
                                   uint16_t* returned_length, brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0a04(brenq_hw* hw, uint8_t selector, uint16_t in18, void* buffer,
                                   uint16_t length, uint16_t* returned_length,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0a06(brenq_hw* hw, brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0a07(brenq_hw* hw, void* buffer, uint16_t length,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0a08(brenq_hw* hw, uint8_t in16, void* buffer, uint16_t length,
                                   brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_0a09(brenq_hw* hw, bool flag, brenq_aq_options details = nullptr);

brenq_status brenq_aq_command_ff07(brenq_hw* hw, uint32_t in16, uint32_t in24, uint32_t in28,
                                   uint32_t* out20, brenq_aq_options details = nullptr);
brenq_status brenq_aq_command_ff08(brenq_hw* hw, uint8_t in16, uint8_t in17, uint32_t in20,
                                   void* buffer, uint16_t length, uint16_t* returned_length,
                                   uint8_t* out17, uint32_t* out20,
                                   brenq_aq_options details = nullptr);

// What a mode word stands for; a part that is not known gives 0.
struct brenq_mode_record {
    uint32_t rate;   // 2500, 5000 or 8000
    uint32_t width;  // 1, 2, 4 or 8
    uint32_t kind;   // always 3
};

brenq_mode_record* brenq_decode_mode_word(brenq_mode_record* record, uint16_t code);
