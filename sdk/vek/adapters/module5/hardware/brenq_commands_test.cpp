// What every command builder puts on the wire and takes from the answer.
#include "module5/hardware/brenq_commands.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string_view>

#include "module5/hardware/brenq_alt_ram_commands.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/hardware/brenq_link_commands.h"
#include "module5/hardware/brenq_numbered_commands.h"
#include "module5/hardware/brenq_nvm_commands.h"
#include "module5/hardware/brenq_switch_commands.h"

namespace {

constexpr uint8_t kMac[] = {0xA0, 0xA1, 0xA2, 0xA3, 0xA4, 0xA5};
constexpr brenq_aq_0002_record kShortText = {{}, "ab\x80z"};
const brenq_aq_0002_record kLongText = [] {
    brenq_aq_0002_record record = {{1, 2, 3, 4}, {}};
    std::memset(record.text, 'a', sizeof record.text);
    return record;
}();

alignas(8) uint8_t g_data[0x10000];

template <typename T>
T* As() {
    return reinterpret_cast<T*>(g_data);
}

struct OUTPUTS {
    uint8_t b;
    uint32_t d, e;
    bool f;
    uint64_t q;
    uint16_t w, x, y, z;
};

// Those that are not 0.
std::string Describe(const OUTPUTS& o) {
    const std::pair<char, unsigned long long> all[] = {{'b', o.b}, {'d', o.d}, {'e', o.e},
                                                       {'f', o.f}, {'q', o.q}, {'w', o.w},
                                                       {'x', o.x}, {'y', o.y}, {'z', o.z}};
    std::string text;
    for (auto [name, value] : all) {
        char item[24];
        FormatText(item, " %c=%llX", name, value);
        if (value != 0) text += item;
    }
    return text.erase(0, 1);
}

// Opcode, flags and length.
std::string Header(const BRENQ_MODEL_DESCRIPTOR& request) {
    char text[24];
    FormatText(text, "%04X %04X %u", request.Opcode(), request.Flags(), request.Length());
    return text;
}

// From byte 16 up to the last one that is not 0, without a buffer's address.
std::string Parameters(const BRENQ_MODEL_DESCRIPTOR& request) {
    uint32_t end = request.Length() != 0 ? 24 : 32;
    while (end > 16 && request.Bytes[end - 1] == 0) --end;
    std::string text;
    for (uint32_t at = 16; at < end; ++at) {
        char byte[4];
        FormatText(byte, "%s%02X", at % 4 == 0 ? " " : "", request.Bytes[at]);
        text += byte;
    }
    return text.erase(0, 1);
}

// Byte 16 of each answer is 0x16, byte 17 0x17 and so on, so a result shows where it came from.
void AnswerWithByteNumbers(const BRENQ_HW_BENCH& bench, uint16_t retval = 0) {
    bench.Switches.Intercept = [retval](BRENQ_MODEL_COMMAND& command) {
        command.Answer.Put(6, 2, retval);
        command.Answer.Put(16, 8, 0x2322212019181716);
        command.Answer.Put(24, 8, 0x3130292827262524);
        return true;
    };
}

BRENQ_MODEL_DESCRIPTOR LastRequest(const BRENQ_HW_BENCH& bench) {
    const std::vector<BRENQ_MODEL_COMMAND> commands = BrenqModelCommands(bench.Device);
    return commands.empty() ? BRENQ_MODEL_DESCRIPTOR{} : commands.back().Request;
}

struct BUILDER_CALL {
    const char* text;
    brenq_status (*run)(brenq_hw* h, OUTPUTS& o);
};

// clang-format off
#define CALL(call) {#call, [](brenq_hw* h, OUTPUTS& o) { return brenq_aq_##call; }}

const struct {
    BUILDER_CALL call;
    const char* header;
    const char* parameters;
    const char* outputs;
    const char* outputs_after_failure = "";
} kCommands[] = {
    {CALL(get_firmware_version(h, &o.d, &o.w, &o.x, &o.y, &o.z)),
     "0001 2000 0", "", "d=23222120 w=2524 x=2726 y=2928 z=3130"},
    {CALL(announce_shutdown(h, true)),
     "0003 2000 0", "01", ""},
    {CALL(set_pf_context(h, 7)),
     "0004 2000 0", "07", ""},
    {CALL(request_resource(h, 0x0201, BRENQ_ACCESS_WRITE, 9, &o.q)),
     "0008 2000 0", "01020200 00000000 09", "q=23222120"},
    {CALL(release_resource(h, 0x0201, 9)),
     "0009 2000 0", "01020000 00000000 09", ""},
    {CALL(read_mac_addresses(h, &o.w, As<brenq_mac_addresses>())),
     "0107 3000 24", "", "w=1716", "w=1716"},
    {CALL(write_mac_address(h, 0xC001, kMac)),
     "0108 2000 0", "01C0A1A0 A5A4A3A2", ""},
    {CALL(clear_pxe_mode(h)),
     "0110 2000 0", "02", ""},
    {CALL(read_rx_control(h, 0x04030201, &o.d)),
     "0206 2000 0", "00000000 01020304", "d=31302928"},
    {CALL(write_rx_control(h, 0x04030201, 0x08070605)),
     "0207 2000 0", "00000000 01020304 00000000 05060708", ""},
    {CALL(debug_read_register(h, 0x04030201, &o.q)),
     "FF03 2000 0", "00000000 01020304", "q=2726252431302928"},
    {CALL(debug_write_register(h, 1, 0x0504030209080706)),
     "FF04 2000 0", "00000000 01000000 02030405 06070809", ""},
    {CALL(stop_lldp_agent(h, true)),
     "0A05 2000 0", "01", ""},
    {CALL(add_udp_tunnel(h, 0x0201, 3, &o.b)),
     "0B00 2000 0", "01020000 0003", "b=18"},
    {CALL(delete_udp_tunnel(h, 3)),
     "0B01 2000 0", "000003", ""},
    {CALL(write_rss_key(h, 0x7E01, g_data)),
     "0B02 3400 52", "0182", ""},
    {CALL(read_rss_key(h, 1, g_data)),
     "0B04 3400 52", "0180", ""},
    {CALL(write_rss_lut(h, 1, true, g_data, 2048)),
     "0B03 3400 2048", "018001", ""},
    {CALL(read_rss_lut(h, 1, false, g_data, 64)),
     "0B05 3400 64", "0180", ""},
    {CALL(send_msg_to_pf(h, 0x04030201, 1, 2, g_data, 513)),
     "0802 3600 513", "01020304", ""},
    {CALL(send_msg_to_pf(h, 1, 1, 2, g_data, 0)),
     "0802 2000 0", "01", ""},
    {CALL(read_nvm(h, 3, 0xFFFFFF, 512, g_data, true)),
     "0701 3000 512", "01030002 FFFFFF", ""},
    {CALL(erase_nvm(h, 3, 0x060504, 0xFFFF, true)),
     "0702 2000 0", "0103FFFF 040506", ""},
    {CALL(update_nvm(h, 3, 0x060504, 513, g_data, false)),
     "0703 3600 513", "00030102 040506", ""},
    {CALL(read_nvm_config(h, 1, 0x04030201, g_data, 600, &o.w)),
     "0704 3200 600", "01000000 0102", "w=1918"},
    {CALL(read_nvm_config(h, 2, 0x04030201, g_data, 6, nullptr)),
     "0704 3000 6", "02000000 01020304", ""},
    {CALL(write_nvm_config(h, 1, g_data, 12, 2)),
     "0705 3400 12", "010002", ""},
    {CALL(send_nvm_update_command(h)),
     "0720 2000 0", "", ""},
    {CALL(alt_ram_write(h, 1, 2, 3, 4)),
     "0900 2000 0", "01000000 02000000 03000000 04", ""},
    {CALL(alt_ram_write_block(h, 1, 128, g_data)),
     "0901 3400 512", "01000000 80", ""},
    {CALL(alt_ram_read(h, 1, 2, &o.d, &o.e)),
     "0902 2000 0", "01000000 00000000 02", "d=23222120 e=31302928"},
    {CALL(alt_ram_read_block(h, 1, 129, g_data)),
     "0903 3600 516", "01000000 81", ""},
    {CALL(alt_ram_finish_config(h, 5, &o.f)),
     "0904 2000 0", "05", "f=1"},
    {CALL(get_switch_config(h, g_data, 512, &(o.w = 0x0201))),
     "0200 3000 512", "0102", "w=1716", "w=1716"},
    {CALL(add_veb(h, 0x0201, 0x0403, 5, true, &o.w, true)),
     "0230 2000 0", "01020304 020005", "w=2524"},
    {CALL(add_veb(h, 0, 0, 0, false, nullptr, false)),
     "0230 2000 0", "00000000 15", ""},
    {CALL(get_veb_params(h, 1, &o.w, &o.f, &o.x, &o.y, &o.z)),
     "0232 2000 0", "01", "w=1918 x=2322 y=2524 z=2726"},
    {CALL(delete_element(h, 0x0201)),
     "0243 2000 0", "0102", ""},
    {CALL(add_mac_vlan_filters(h, 0x0201, As<brenq_mac_vlan_element>(), 33)),
     "0250 3600 528", "21000182", ""},
    {CALL(remove_mac_vlan_filters(h, 0x0201, As<brenq_mac_vlan_element>(), 32)),
     "0251 3400 512", "20000182", ""},
    {CALL(set_vsi_multicast_promiscuous(h, 7, true)),
     "0254 2000 0", "02000200 07", ""},
    {CALL(set_vsi_vlan_multicast_promiscuous(h, 7, false, 9)),
     "0254 2000 0", "00000200 07000980", ""},
    {CALL(set_vsi_vlan_unicast_promiscuous(h, 7, true, 9)),
     "0254 2000 0", "01000100 07000980", ""},
    {CALL(set_vsi_broadcast(h, 7, true)),
     "0254 2000 0", "04000400 07", ""},
    {CALL(set_vsi_promisc_flag_08(h, 7)),
     "0254 2000 0", "08000800 07", ""},
    {CALL(clear_vsi_promisc_flag_08(h, 7)),
     "0254 2000 0", "00000800 07", ""},
    {CALL(set_vsi_promisc_flag_10(h, 7, true)),
     "0254 2000 0", "10001000 07", ""},
    {CALL(add_remove_ethtype_filter(h, kMac, 1, 2, 3, 4, true, nullptr)),
     "025A 2000 0", "A0A1A2A3 A4A50100 02000300 04", ""},
    {CALL(add_remove_ethtype_filter(h, nullptr, 1, 2, 3, 4, false, nullptr)),
     "025B 2000 0", "00000000 00000100 020003", ""},
    {CALL(add_cloud_filters(h, 0x0201, As<brenq_cloud_filter_element>(), 9)),
     "025C 3400 576", "09000102", ""},
    {CALL(remove_cloud_filters(h, 0x0201, As<brenq_cloud_filter_element>(), 1)),
     "025D 3400 64", "01000102", ""},
    {CALL(get_phy_capabilities(h, true, false, As<brenq_phy_capabilities>())),
     "0600 3200 536", "01", ""},
    {CALL(set_mac_config(h, 0x3000, true, 0x19)),
     "0603 2000 0", "00304C", ""},
    {CALL(get_link_info(h, true, nullptr)),
     "0607 2000 0", "03", ""},
    {CALL(get_link_info(h, false, nullptr)),
     "0607 2000 0", "02", ""},
    {CALL(set_link_event_mask(h, 0x0180)),
     "0613 2000 0", "00000000 00000000 8001", ""},
    {CALL(set_phy_debug(h, 0x30)),
     "0622 2000 0", "30", ""},
    {CALL(command_0002(h, &kLongText)),
     "0002 3400 32", "01020304", ""},
    {CALL(command_0002(h, &kShortText)),
     "0002 3400 2", "", ""},
    {CALL(send_0104_buffer(h, g_data)),
     "0104 2000 20", "", ""},
    {CALL(send_0105_buffer(h, g_data)),
     "0105 2000 60", "", ""},
    {CALL(set_filter_entry(h, 7, g_data, true, false, false, true)),
     "0120 2000 144", "07000080 0040", ""},
    {CALL(set_filter_entry(h, 1, nullptr, false, true, true, false)),
     "0120 2000 0", "01000040 0080", ""},
    {CALL(get_filter_status(h, &o.w)),
     "0121 2000 0", "", "w=1918"},
    {CALL(command_0201(h, 1, 2, &o.w)),
     "0201 2000 0", "010002", "w=2120"},
    {CALL(command_0202(h, 1, 2, 3)),
     "0202 2000 0", "01000200 03", ""},
    {CALL(command_0203(h, 9, false, true, true)),
     "0203 2000 0", "060009", ""},
    {CALL(command_0204(h, g_data, 33, &o.b)),
     "0204 3200 528", "", "b=16"},
    {CALL(command_0205(h, 1, 2)),
     "0205 2000 0", "010002", ""},
    {CALL(command_0220(h, 1, 2, 3, &o.w)),
     "0220 2000 0", "01000200 03", "w=1716"},
    {CALL(command_0252(h, 1, g_data, 65)),
     "0252 3600 520", "41000180", ""},
    {CALL(command_0253(h, 1, g_data, 2)),
     "0253 3400 16", "02000180", ""},
    {CALL(command_0255(h, 1, 2, true, 3, &o.w, &o.x)),
     "0255 2000 0", "01000100 020003", "w=2928 x=3130"},
    {CALL(command_0255(h, 1, 2, false, 3, nullptr, nullptr)),
     "0255 2000 0", "00000100 02", ""},
    {CALL(command_0256(h, 1, 2, &o.w, &o.x)),
     "0256 2000 0", "010002", "w=2928 x=3130"},
    {CALL(command_0257(h, 1, 2, As<uint16_t>(), 3, &o.w, &o.x)),
     "0257 3400 6", "01000200 03", "w=2120 x=2322"},
    {CALL(command_0258(h, 1, 2, &o.w, &o.x)),
     "0258 2000 0", "010002", "w=2120 x=2322"},
    {CALL(command_0259(h, 1, 2, 3, &o.w, &o.x)),
     "0259 2000 0", "01000200 03", "w=2928 x=3130"},
    {CALL(command_0260(h, 1, 0xA, 3, 257, As<uint16_t>(), &o.w, &o.x, &o.y)),
     "0260 3600 514", "01000200 010103", "w=1918 x=2120 y=2322"},
    {CALL(command_0261(h, 1, 2, 3, 0, nullptr, &o.w, &o.x)),
     "0261 2000 0", "01000200 000003", "w=2120 x=2322"},
    {CALL(command_0301(h, 1, true, &o.b)),
     "0301 2000 0", "0180", "b=16"},
    {CALL(command_0302(h)),
     "0302 2000 0", "", ""},
    {CALL(command_0400(h, 1, 2, 3)),
     "0400 2000 0", "01000000 02000000 03", ""},
    {CALL(command_0410(h, 1, 2, 3)),
     "0410 2000 0", "01000000 02000000 03", ""},
    {CALL(command_0406(h, 1, g_data)),
     "0406 3400 64", "01", ""},
    {CALL(command_0407(h, 1, g_data)),
     "0407 3400 32", "01", ""},
    {CALL(command_0408(h, 1, g_data)),
     "0408 3000 64", "01", ""},
    {CALL(command_040a(h, 1, g_data)),
     "040A 3000 32", "01", ""},
    {CALL(command_0416(h, 1, g_data)),
     "0416 3400 64", "01", ""},
    {CALL(command_0418(h, 1, g_data)),
     "0418 3000 64", "01", ""},
    {CALL(command_0419(h, 1, g_data)),
     "0419 3000 68", "01", ""},
    {CALL(command_041a(h, 1, g_data)),
     "041A 3000 32", "01", ""},
    {CALL(send_fixed_buffer_command(h, 1, g_data, 513, 0x0417)),
     "0417 3600 513", "01", ""},
    {CALL(command_041c(h)),
     "041C 2000 0", "", ""},
    {CALL(send_041d_parameters(h, g_data)),
     "041D 3400 34", "", ""},
    {CALL(command_0605(h, true)),
     "0605 2000 0", "06", ""},
    {CALL(command_0614_read(h, &o.q)),
     "0614 2000 0", "", "q=212019181716"},
    {CALL(command_0614_write(h, 0x0807060504030201)),
     "0614 2000 0", "01020304 0506", ""},
    {CALL(command_0616(h, &o.q)),
     "0616 2000 0", "", "q=212019181716"},
    {CALL(command_0618(h, 0x0201)),
     "0618 2000 0", "0102", ""},
    {CALL(command_0905(h, 1)),
     "0905 2000 0", "01", ""},
    {CALL(command_0906(h)),
     "0906 2000 0", "", ""},
    {CALL(command_0a00(h, 6, 5, g_data, 513, &o.w, &o.x)),
     "0A00 3200 513", "09", "w=1918 x=2120"},
    {CALL(command_0a01(h, false)),
     "0A01 2000 0", "01", ""},
    {CALL(command_0a02(h, 7, 1, g_data, 9, &o.w)),
     "0A02 3400 9", "0C0001", "w=9"},
    {CALL(command_0a03(h, 1, 1, 2, 3, g_data, 9, &o.w)),
     "0A03 3400 9", "04000100 020003", "w=9"},
    {CALL(command_0a04(h, 2, 0, g_data, 9, &o.w)),
     "0A04 3400 9", "08", "w=9"},
    {CALL(command_0a06(h)),
     "0A06 2000 0", "01", ""},
    {CALL(command_0a07(h, g_data, 513)),
     "0A07 3000 513", "", ""},
    {CALL(command_0a08(h, 1, g_data, 9)),
     "0A08 3400 9", "010009", ""},
    {CALL(command_0a09(h, true)),
     "0A09 2000 0", "01", ""},
    {CALL(command_ff07(h, 1, 2, 3, &o.d)),
     "FF07 2000 0", "01000000 00000000 02000000 03", "d=23222120"},
    {CALL(command_ff08(h, 1, 2, 3, g_data, 9, &o.w, &o.b, &o.d)),
     "FF08 3000 9", "01020000 03", "b=17 d=23222120 w=9"},
};

const BUILDER_CALL kBadCalls[] = {
    CALL(read_rx_control(h, 0, nullptr)),
    CALL(debug_read_register(h, 0, nullptr)),
    CALL(read_nvm(h, 0, 0x1000000, 2, g_data, true)),
    CALL(erase_nvm(h, 0, 0x1000000, 2, true)),
    CALL(update_nvm(h, 0, 0x1000000, 2, g_data, true)),
    CALL(alt_ram_read(h, 0, 0, nullptr, &o.d)),
    CALL(alt_ram_read_block(h, 0, 1, nullptr)),
    CALL(alt_ram_write_block(h, 0, 1, nullptr)),
    CALL(alt_ram_finish_config(h, 0, nullptr)),
    CALL(add_veb(h, 1, 0, 0, true, nullptr, true)),
    CALL(add_veb(h, 0, 1, 0, true, nullptr, true)),
    CALL(get_veb_params(h, 0, &o.w, &o.f, &o.x, &o.y, &o.z)),
    CALL(delete_element(h, 0)),
    CALL(add_mac_vlan_filters(h, 1, As<brenq_mac_vlan_element>(), 0)),
    CALL(remove_mac_vlan_filters(h, 1, nullptr, 1)),
    CALL(add_remove_ethtype_filter(h, kMac, 1, 2, 0, 4, true, nullptr)),
    CALL(get_phy_capabilities(h, true, true, nullptr)),
    CALL(set_link_settings(h, nullptr)),
    CALL(set_mac_config(h, 0, true, 0)),
    CALL(command_0002(h, nullptr)),
    CALL(send_0104_buffer(h, nullptr)),
    CALL(set_filter_entry(h, 8, g_data, true, true, true, true)),
    CALL(set_filter_entry(h, 0, nullptr, true, true, true, true)),
    CALL(command_0201(h, 1, 2, nullptr)),
    CALL(command_0220(h, 1, 2, 0, &o.w)),
    CALL(command_0252(h, 1, g_data, 0)),
    CALL(command_0255(h, 0, 2, true, 3, &o.w, &o.x)),
    CALL(command_0260(h, 1, 3, 3, 0, As<uint16_t>(), &o.w, &o.x, &o.y)),
    CALL(command_0261(h, 1, 3, 3, 1, nullptr, &o.w, &o.x)),
    CALL(send_fixed_buffer_command(h, 1, g_data, 8, 0x0409)),
    CALL(command_0a02(h, 1, 0, g_data, 9, &o.w)),
    CALL(command_0a03(h, 1, 1, 2, 0, g_data, 9, &o.w)),
    CALL(command_0a07(h, g_data, 0)),
};

// Their lengths are 0 in 16 bits.
const BUILDER_CALL kOversizedCalls[] = {
    CALL(add_mac_vlan_filters(h, 1, As<brenq_mac_vlan_element>(), 4096)),
    CALL(alt_ram_read_block(h, 0, 0x4000, g_data)),
    CALL(alt_ram_write_block(h, 0, 0x40000000, g_data)),
    CALL(command_0204(h, g_data, 4096, &o.b)),
    CALL(command_0261(h, 1, 3, 3, 0x8000, As<uint16_t>(), &o.w, &o.x)),
};
// clang-format on

TEST(BrenqCommands, HaveTheirLayouts) {
    BRENQ_HW_BENCH bench;
    for (const auto& c : kCommands) {
        SCOPED_TRACE(c.call.text);
        bench.Forget();
        AnswerWithByteNumbers(bench);
        OUTPUTS outputs{};
        EXPECT_EQ(c.call.run(bench.Hw, outputs), 0);
        EXPECT_EQ(Header(LastRequest(bench)), c.header);
        EXPECT_EQ(Parameters(LastRequest(bench)), c.parameters);
        EXPECT_EQ(Describe(outputs), c.outputs);

        AnswerWithByteNumbers(bench, 9);
        outputs = {};
        EXPECT_EQ(c.call.run(bench.Hw, outputs), -53);
        EXPECT_EQ(Describe(outputs), c.outputs_after_failure);
    }
}

// What becomes of an NVM command depends on its module and on the lock.
TEST(BrenqCommands, AreKnownToTheFirmware) {
    BRENQ_HW_BENCH bench;
    for (const auto& c : kCommands) {
        if (std::string_view(c.header).starts_with("07")) continue;
        OUTPUTS outputs{};
        EXPECT_NE(c.call.run(bench.Hw, outputs), -54) << c.call.text;
        EXPECT_NE(bench.Hw->aq.last_send_retval, BRENQ_MODEL_NOT_IMPLEMENTED) << c.call.text;
    }
}

TEST(BrenqCommands, RefuseBadArgumentsWithoutSending) {
    BRENQ_HW_BENCH bench;
    OUTPUTS outputs{};
    for (const BUILDER_CALL& c : kBadCalls) EXPECT_EQ(c.run(bench.Hw, outputs), -5) << c.text;
    for (const BUILDER_CALL& c : kOversizedCalls)
        EXPECT_EQ(c.run(bench.Hw, outputs), -26) << c.text;
    EXPECT_TRUE(bench.Opcodes().empty());
}

TEST(BrenqCommands, SomeReturnValuesHaveAMeaning) {
    BRENQ_HW_BENCH bench;
    OUTPUTS o{};
    AnswerWithByteNumbers(bench, 3);
    EXPECT_EQ(brenq_aq_send_nvm_update_command(bench.Hw), -60);
    AnswerWithByteNumbers(bench, 12);
    EXPECT_EQ(brenq_aq_request_resource(bench.Hw, 1, BRENQ_ACCESS_READ, 0, &o.q), -53);
    AnswerWithByteNumbers(bench, 16);
    EXPECT_EQ(brenq_aq_command_0260(bench.Hw, 1, 4, 0, 0, nullptr, &o.w, nullptr, &o.x), -53);
    EXPECT_EQ(Describe(o), "q=23222120 w=1918 x=2322");
}

TEST(BrenqCommands, CorrectTheApiVersionOfSomeFirmware) {
    const struct {
        uint16_t major, minor, api_minor, reported;
    } cases[] = {{4, 1, 1, 1}, {4, 2, 1, 2}, {5, 0, 1, 2}, {3, 9, 1, 1}, {5, 0, 0, 0}};
    BRENQ_HW_BENCH bench;
    for (const auto& c : cases) {
        bench.Switches.FirmwareMajor = c.major;
        bench.Switches.FirmwareMinor = c.minor;
        bench.Switches.ApiMinor = c.api_minor;
        OUTPUTS o{};
        EXPECT_EQ(brenq_aq_get_firmware_version(bench.Hw, nullptr, &o.w, &o.x, &o.y, &o.z), 0);
        EXPECT_EQ(o.z, c.reported);
        EXPECT_EQ(brenq_aq_get_firmware_version(bench.Hw, nullptr, &o.w, nullptr, &o.y, &o.z), 0);
        EXPECT_EQ(o.z, c.api_minor);
    }
}

TEST(BrenqCommands, MessageTravelsInTheCookie) {
    BRENQ_HW_BENCH bench;
    AnswerWithByteNumbers(bench);
    EXPECT_EQ(brenq_aq_send_msg_to_pf(bench.Hw, 0, 5, 6, kMac, 6), 0);
    EXPECT_EQ(LastRequest(bench).Get(8, 8), 0x6'0000'0005u);
}

TEST(BrenqAddresses, AreTakenOnlyWhenMarkedValid) {
    BRENQ_HW_BENCH bench;
    for (uint16_t flags : {0x10, 0x40}) {
        bench.Switches.Intercept = [flags](BRENQ_MODEL_COMMAND& command) {
            command.Answer.Put(16, 2, flags);
            for (uint8_t i = 1; i <= 24; ++i) command.Reply.push_back(i);
            return true;
        };
        uint8_t lan[6] = {}, port[6] = {};
        EXPECT_EQ(brenq_read_lan_mac_address(bench.Hw, lan), 0);
        EXPECT_EQ(brenq_read_port_mac_address(bench.Hw, port), flags == 0x40 ? 0 : -10);
        EXPECT_EQ(lan[5], flags == 0x10 ? 6 : 0);
        EXPECT_EQ(port[5], flags == 0x40 ? 18 : 0);
    }
    const uint8_t zeros[6] = {}, multicast[6] = {1}, last_byte_only[6] = {0, 0, 0, 0, 0, 1};
    EXPECT_EQ(brenq_validate_mac_addr(zeros), -10);
    EXPECT_EQ(brenq_validate_mac_addr(multicast), -10);
    EXPECT_EQ(brenq_validate_mac_addr(last_byte_only), 0);
}

TEST(BrenqAddresses, AWrittenOneReadsBackInTheSameOrder) {
    BRENQ_HW_BENCH bench;
    ASSERT_EQ(brenq_aq_write_mac_address(bench.Hw, 0, kMac), 0);
    uint8_t lan[6] = {};
    EXPECT_EQ(brenq_read_lan_mac_address(bench.Hw, lan), 0);
    EXPECT_EQ(std::memcmp(lan, kMac, sizeof lan), 0);
}

TEST(BrenqSwitch, ElementsComeAndGo) {
    BRENQ_HW_BENCH bench;
    const BRENQ_MODEL_SWITCH& model = BrenqModelSwitch(bench.Device);
    brenq_vsi_context vsi{};
    ASSERT_EQ(brenq_aq_add_veb(bench.Hw, model.MacSeid, model.Vsis[0].Seid, 1, false,
                               &vsi.uplink_seid, true),
              0);
    const auto ask_for_veb = [&] {
        return brenq_aq_get_veb_params(bench.Hw, vsi.uplink_seid, nullptr, nullptr, nullptr,
                                       nullptr, nullptr);
    };
    EXPECT_EQ(ask_for_veb(), 0);
    ASSERT_EQ(brenq_aq_add_vsi(bench.Hw, &vsi), 0);

    EXPECT_EQ(brenq_aq_set_vsi_broadcast(bench.Hw, vsi.seid, true), 0);
    EXPECT_EQ(brenq_aq_set_vsi_multicast_promiscuous(bench.Hw, vsi.seid, true), 0);
    EXPECT_EQ(brenq_aq_set_vsi_broadcast(bench.Hw, vsi.seid, false), 0);
    EXPECT_EQ(model.Vsis.at(1).Promiscuous, 0x0002);

    EXPECT_EQ(brenq_aq_delete_element(bench.Hw, vsi.seid), 0);
    EXPECT_EQ(brenq_aq_get_vsi_params(bench.Hw, &vsi), -53);
    EXPECT_EQ(brenq_aq_delete_element(bench.Hw, vsi.uplink_seid), 0);
    EXPECT_EQ(ask_for_veb(), -53);
}

TEST(BrenqSwitch, VsiCommandsFillTheContext) {
    const struct {
        brenq_status (*send)(brenq_hw*, brenq_vsi_context*, const brenq_aq_cmd_details*);
        uint16_t retval;
        const char* header;
        const char* parameters;
        const char* results;
    } cases[] = {
        {brenq_aq_add_vsi, 0, "0210 3400 128", "02000600 050003", "w=1716 x=1918 y=2120 z=2322"},
        {brenq_aq_get_vsi_params, 0, "0212 3000 128", "01", "w=1716 x=1918 y=2120 z=2322"},
        {brenq_aq_get_vsi_params, 9, "0212 3000 128", "01", "w=1"},
        {brenq_aq_update_vsi_params, 9, "0211 3400 128", "01", "w=1 y=2120 z=2322"},
    };
    BRENQ_HW_BENCH bench;
    for (const auto& c : cases) {
        AnswerWithByteNumbers(bench, c.retval);
        brenq_vsi_context vsi = {1, 2, 0, 0, 0, 3, 4, 5, 6, {}};
        EXPECT_EQ(c.send(bench.Hw, &vsi, nullptr), c.retval == 0 ? 0 : -53);
        EXPECT_EQ(Header(LastRequest(bench)), c.header);
        EXPECT_EQ(Parameters(LastRequest(bench)), c.parameters);
        EXPECT_EQ(Describe({0, 0, 0, false, 0, vsi.seid, vsi.vsi_number, vsi.second_result,
                            vsi.third_result}),
                  c.results);
    }
}

TEST(BrenqSwitch, PropertiesAndFiltersReachTheMainVsi) {
    BRENQ_HW_BENCH bench;
    const BRENQ_MODEL_VSI& model = BrenqModelSwitch(bench.Device).Vsis[0];
    brenq_vsi_context vsi{};
    vsi.seid = model.Seid;
    vsi.properties.valid_sections = BRENQ_VSI_SECTION_VLAN | BRENQ_VSI_SECTION_QUEUE_MAP;
    vsi.properties.port_vlan_id = 0x11;
    vsi.properties.port_vlan_flags = 0x1F;
    vsi.properties.first_class_queue_map = 0x0600;
    EXPECT_EQ(brenq_aq_update_vsi_params(bench.Hw, &vsi), 0);
    EXPECT_EQ(std::tuple(model.Properties[8], model.Properties[12], model.Properties[63]),
              std::tuple(0x11, 0x1F, 0x06));

    brenq_mac_vlan_element filters[] = {{{0x01, 0x00, 0x5E}, 7, 1, 0, {}}, {{0x02}, 7, 1, 0, {}}};
    EXPECT_EQ(brenq_aq_add_mac_vlan_filters(bench.Hw, vsi.seid, filters, 2), 0);
    EXPECT_EQ(std::tuple(filters[0].flags, filters[1].flags), std::tuple(0x11, 0x01));
    EXPECT_EQ(model.AddressFilters.back().Vlan, 7);

    brenq_add_filter_to_drop_tx_flow_control_frames(bench.Hw, vsi.seid);
    ASSERT_EQ(model.EtherTypeFilters.size(), 1u);
    EXPECT_EQ(model.EtherTypeFilters[0].EtherType, 0x8808);
    EXPECT_EQ(model.EtherTypeFilters[0].Flags, 0x000B);

    brenq_cloud_filter_element cloud[2] = {};
    cloud[0].flags = 0xE400;
    cloud[1].flags = 0x0600;
    cloud[0].key = cloud[1].key = 0x123456;
    EXPECT_EQ(brenq_aq_add_cloud_filters(bench.Hw, vsi.seid, cloud, 2), 0);
    ASSERT_EQ(model.CloudFilters.size(), 2u);
    EXPECT_EQ(model.CloudFilters[0][33], 0x56);
    EXPECT_EQ(model.CloudFilters[1][32], 0x56);
}

TEST(BrenqSwitch, ReceiveOnlyNeedsANewerApi) {
    const struct {
        uint16_t api_major, api_minor;
        bool enable, receive_only;
        const char* parameters;
    } cases[] = {
        {1, 4, true, true, "01000100 07"},
        {1, 5, true, true, "01800180 07"},
        {2, 0, true, false, "01000180 07"},
        {1, 5, false, true, "00000180 07"},
    };
    BRENQ_HW_BENCH bench;
    AnswerWithByteNumbers(bench);
    for (const auto& c : cases) {
        bench.Hw->aq.api_major = c.api_major;
        bench.Hw->aq.api_minor = c.api_minor;
        EXPECT_EQ(
            brenq_aq_set_vsi_unicast_promiscuous(bench.Hw, 7, c.enable, nullptr, c.receive_only),
            0);
        EXPECT_EQ(Parameters(LastRequest(bench)), c.parameters);
    }
}

TEST(BrenqSwitch, FilterControlKeepsWhatItDoesNotSet) {
    const struct {
        brenq_filter_settings settings;
        int32_t status;
        uint32_t control;
    } cases[] = {
        {{10, 9, 4, 3, 1, false, true, false}, 0, 0xFFF7'D12A},
        {{0, 0, 0, 0, 2, false, false, true}, 0, 0xFFFA'0000},
        {{0, 0, 5, 0, 0, true, true, true}, -26, 0xFFF3'FFFF},
        {{11, 0, 0, 0, 0, true, true, true}, -5, 0xFFF3'FFFF},
        {{0, 10, 0, 0, 0, true, true, true}, -5, 0xFFF3'FFFF},
        {{0, 0, 6, 0, 0, true, true, true}, -5, 0xFFF3'FFFF},
        {{0, 0, 0, 4, 0, true, true, true}, -5, 0xFFF3'FFFF},
    };
    BRENQ_HW_BENCH bench;
    ModelForceBits(bench.Device, 0xC20D0, ~0u, 0xFFFF'0000 + 16384 + 4096);
    for (const auto& c : cases) {
        ModelSetRegister(bench.Device, 0x1C0AC0, 0xFFF3'FFFF);
        EXPECT_EQ(brenq_set_filter_control(bench.Hw, &c.settings), c.status);
        EXPECT_EQ(ModelRegister(bench.Device, 0x1C0AC0), c.control);
    }
}

TEST(BrenqModeWord, DecodesRateAndWidth) {
    const std::tuple<uint16_t, uint32_t, uint32_t> cases[] = {
        {0xFC11, 2500, 1}, {0x042, 5000, 4}, {0x083, 8000, 8}, {0x034, 0, 0}, {0x100, 0, 0}};
    for (auto [code, rate, width] : cases) {
        brenq_mode_record record{};
        EXPECT_EQ(brenq_decode_mode_word(&record, code), &record);
        EXPECT_EQ(std::tuple(record.rate, record.width, record.kind), std::tuple(rate, width, 3u));
    }
}

}  // namespace
