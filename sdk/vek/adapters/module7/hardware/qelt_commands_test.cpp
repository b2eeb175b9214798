#include "module7/hardware/qelt_commands.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "module7/qelt_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(QeltCommands, PutTheirFieldsIntoTheDescriptor) {
    QELT_OPEN_BENCH bench;
    bench.Switches().Intercept = [](BRENQ_MODEL_COMMAND&) { return true; };
    qelt_hw* hw = bench.Hw();
    uint8_t buffer[1024] = {};
    const uint8_t address[] = {0x11, 0x22, 0x83, 0x44, 0x55, 0x66};
    qelt_version_record long_text = {{1, 2, 3, 4}, {}};
    std::memset(long_text.text, 'x', sizeof long_text.text);
    const qelt_version_record foreign_text = {{}, {0x80, 'x'}};
    qelt_element given = {5, false, 0x77, 0x8899, {}, {}};
    qelt_element chosen = {5, true, 0, 0, {}, {}};
    uint32_t dword = 0;
    const struct {
        std::function<qelt_status()> send;
        uint16_t opcode, flags, length;
        uint64_t first;       // bytes 16 to 23
        uint64_t second = 0;  // bytes 24 to 31, of a command without a buffer
    } cases[] = {
        {[&] { return qelt_aq_send_version_record(hw, &long_text); }, 0x0002, 0x3400, 32,
         0x04030201},
        {[&] { return qelt_aq_send_version_record(hw, &foreign_text); }, 0x0002, 0x3400, 0, 0},
        {[&] { return qelt_aq_shutdown_notice(hw, true); }, 0x0003, 0x2000, 0, 2},
        {[&] { return qelt_aq_manage_mac_write(hw, address, 0x7FFF, buffer, 8); }, 0x0108, 0x3000,
         8, 0x83445566'1122'4000},
        {[&] { return qelt_aq_set_port_flags(hw, true, false, true, 0xABCD); }, 0x0203, 0x2000, 0,
         0xABCD'0005},
        {[&] { return qelt_aq_alloc_free_resource(hw, 0x0209, 3, buffer, 6); }, 0x0209, 0x3400, 6,
         3},
        {[&] { return qelt_aq_add_element(hw, &given); }, 0x0210, 0x3400, 128,
         0x8899'0077'0000'8005},
        {[&] { return qelt_aq_add_element(hw, &chosen); }, 0x0210, 0x3400, 128, 0},
        {[&] { return qelt_aq_free_element(hw, &given, true); }, 0x0213, 0x2000, 128, 0x1'8005},
        {[&] { return qelt_aq_write_config_triple(hw, ~0u, 0x8'0001, ~0u); }, 0x0280, 0x2000, 0,
         0x1'0007'FFFF, 0xFFFF'FFFF},
        {[&] { return qelt_aq_send_buffer_command(hw, 0x02A2, buffer, 512); }, 0x02A2, 0x3000, 512,
         0},
        {[&] { return qelt_aq_query_port(hw, 0, false, true, buffer); }, 0x0600, 0x3200, 536,
         0x2'0000},
        {[&] { return qelt_aq_add_lan_txq(hw, 12, buffer); }, 0x0C20, 0x3000, 480, 12},
        {[&] { return qelt_aq_add_lan_txq(hw, 13, buffer); }, 0x0C20, 0x3200, 520, 13},
        {[&] { return qelt_aq_debug_write_register(hw, 8, 0x1'0000'0002); }, 0xFF04, 0x2000, 0,
         0x8'0000'0000, 0x2'0000'0001},
        {[&] { return qelt_aq_debug_command(hw, 1, 2, 3, &dword); }, 0xFF07, 0x2000, 0, 1,
         0x3'0000'0002},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.opcode);
        ASSERT_EQ(c.send(), QELT_SUCCESS);
        const BRENQ_MODEL_DESCRIPTOR sent = BrenqModelCommands(bench.Device).back().Request;
        EXPECT_EQ(std::tuple(sent.Opcode(), sent.Flags(), sent.Length(), sent.Get(16, 8)),
                  std::tuple(c.opcode, c.flags, c.length, c.first));
        if (c.flags == 0x2000 && c.length == 0) {
            EXPECT_EQ(sent.Get(24, 8), c.second);
        }
    }

    BrenqModelForgetCommands(bench.Device);
    EXPECT_EQ(qelt_aq_send_version_record(hw, nullptr), -1);
    EXPECT_EQ(qelt_aq_list_capabilities(hw, 0x000C, buffer, 64, nullptr), -1);
    EXPECT_EQ(qelt_aq_alloc_free_resource(hw, 0x0208, 4, buffer, 7), -1);
    EXPECT_EQ(qelt_aq_send_buffer_command(hw, 0x02A3, buffer, 8), -1);
    EXPECT_EQ(qelt_aq_query_port(hw, 0, false, false, nullptr), -1);
    EXPECT_EQ(qelt_aq_debug_read_register(hw, 0, nullptr), -5);
    EXPECT_EQ(qelt_aq_debug_command(hw, 0, 0, 0, nullptr), -5);
    EXPECT_TRUE(BrenqModelCommands(bench.Device).empty());
}

TEST(QeltCommands, BringBackWhatTheFirmwareKeeps) {
    QELT_OPEN_BENCH bench;
    qelt_hw* hw = bench.Hw();
    uint8_t buffer[QELT_PORT_REPORT_BYTES] = {};
    const uint8_t address[] = {0x12, 0x22, 0x83, 0x44, 0x55, 0x66};
    ASSERT_EQ(qelt_aq_manage_mac_write(hw, address, 0, buffer, 24), QELT_SUCCESS);
    ASSERT_EQ(qelt_aq_manage_mac_read(hw, buffer, 24), QELT_SUCCESS);
    EXPECT_EQ(std::memcmp(hw->mac_addresses,
                          "\x12\x22\x83\x44\x55\x66\x02\x54\x56\xB0\0\0\0\0\0\0\0", 18),
              0);

    ASSERT_EQ(qelt_aq_query_port(hw, 1, false, true, buffer), QELT_SUCCESS);
    EXPECT_EQ(hw->port_values[1], 0x81'0000'0F0Fu);

    uint32_t second = 0;
    uint32_t third = 0;
    ASSERT_EQ(qelt_aq_write_config_triple(hw, 1, 2, 3), QELT_SUCCESS);
    ASSERT_EQ(qelt_aq_read_config_triple(hw, nullptr, &second, &third), QELT_SUCCESS);
    EXPECT_EQ(std::pair(second, third), std::pair(2u, 3u));

    uint64_t value = 0;
    ASSERT_EQ(qelt_aq_debug_write_register(hw, 0x1000, 0xCAFE), QELT_SUCCESS);
    ASSERT_EQ(qelt_aq_debug_read_register(hw, 0x1000, &value), QELT_SUCCESS);
    EXPECT_EQ(value, 0xCAFEu);

    qelt_element element = {0, true, 0, 0, {}, {}};
    ASSERT_EQ(qelt_aq_add_element(hw, &element), QELT_SUCCESS);
    EXPECT_EQ(std::tuple(element.number, element.answers[0], element.answers[1]),
              std::tuple(1, 1, 767));
    element.properties[127] = 9;
    ASSERT_EQ(qelt_aq_update_element(hw, &element), QELT_SUCCESS);
    element.properties[127] = 0;
    ASSERT_EQ(qelt_aq_query_element(hw, &element), QELT_SUCCESS);
    EXPECT_EQ(element.properties[127], 9);
    EXPECT_EQ(qelt_aq_free_element(hw, &element, false), QELT_SUCCESS);
    EXPECT_EQ(qelt_aq_query_element(hw, &element), QELT_CQ_FAILED);

    uint16_t number = 0;
    uint16_t counter = 0;
    ASSERT_EQ(qelt_alloc_switch(hw, false, &number, nullptr), QELT_SUCCESS);
    ASSERT_EQ(qelt_alloc_switch(hw, true, &number, &counter), QELT_SUCCESS);
    EXPECT_EQ(std::tuple(number, counter), std::tuple(2, 1));
    BrenqModelForgetCommands(bench.Device);
    EXPECT_EQ(qelt_free_switch(hw, number, counter), QELT_SUCCESS);
    EXPECT_EQ(BrenqModelCommands(bench.Device).at(0).Data, (BYTE_LIST{7, 0, 1, 0, 2, 0}));
    EXPECT_EQ(qelt_free_switch(hw, 1, counter), QELT_CQ_FAILED);
}

TEST(QeltCapabilities, GoIntoTheRecordOfTheirList) {
    QELT_OPEN_BENCH bench;
    qelt_hw* hw = bench.Hw();
    bench.Switches().ExtraCapabilities = {
        {0x13, 64, 8},     {0x45, 100, 200}, {0x08, 4, 5, 5}, {0x12, 2},
        {0x18, 1, 0xF, 4}, {0x63, 0, 3, 3},  {0x64, 1, 0x20}, {0x61, 0, 0, 11},
        {0x61, 0, 0, 12},  {0x62, 0, 0, 0},  {0x99, 1},
    };
    BYTE_LIST buffer(1024);
    uint16_t length = 0;
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    ASSERT_EQ(qelt_aq_list_capabilities(hw, 0x000B, buffer.data(), 1024, &length), QELT_SUCCESS);
    EXPECT_EQ(length, 13 * 32);
    const qelt_hw_caps& device = hw->device_caps;
    EXPECT_EQ(std::tuple(device.rx_queue_count, device.vf_count, device.vf_base),
              std::tuple(2048, 64, 0));
    EXPECT_EQ(std::tuple(device.flow_filters, device.flow_filters_best_effort), std::tuple(100, 0));
    EXPECT_EQ(std::memcmp(device.wol_proxy_flags, "\1\0\1", 3), 0);
    EXPECT_EQ(std::tuple(device.sr_iov, device.dcb, device.tc_maximum, device.mdio_port_mode),
              std::tuple(0, 1, 4, 0));
    EXPECT_EQ(std::tuple(device.led_pins[10], device.sdp_pins[0]), std::tuple(1, 0));
    EXPECT_TRUE(trace.Has("HW Capability: wr_csr_prot = 0x2000000001\n"));
    EXPECT_TRUE(trace.Has("HW Capability: Dev.fd_filters =100\n"));

    // The firmware counts thirteen, of which four fit.
    BYTE_LIST small(4 * 32 + 20);
    ASSERT_EQ(qelt_aq_list_capabilities(hw, 0x000A, small.data(), 148, nullptr), QELT_SUCCESS);
    const qelt_hw_caps& function = hw->function_caps;
    EXPECT_EQ(std::tuple(function.tx_queue_count, function.vf_base,
                         function.flow_filters_best_effort, function.dcb),
              std::tuple(256, 8, 200, 0));
}

TEST(QeltCapabilities, EachIdFillsItsOwnField) {
    using CAPS = qelt_hw_caps;
    const std::pair<uint16_t, uint8_t CAPS::*> flags[] = {
        {0x12, &CAPS::sr_iov},
        {0x14, &CAPS::quvix},
        {0x15, &CAPS::ieee_802_1qbg},
        {0x16, &CAPS::ieee_802_1qbh},
        {0x22, &CAPS::iscsi},
        {0x46, &CAPS::ieee_1588},
        {0x51, &CAPS::iwarp},
        {0x70, &CAPS::egress_inline_ipsec},
        {0x71, &CAPS::ingress_inline_ipsec},
        {0xF2, &CAPS::cem},
    };
    // An element's number is 1, its logical ID 2, its physical ID 3.
    const std::tuple<uint16_t, uint32_t CAPS::*, uint32_t> values[] = {
        {0x01, &CAPS::switch_mode, 1},
        {0x02, &CAPS::manageability_mode, 1},
        {0x02, &CAPS::manageability_protocols, 2},
        {0x04, &CAPS::os2bmc, 1},
        {0x05, &CAPS::valid_functions, 1},
        {0x17, &CAPS::vsi_count, 1},
        {0x40, &CAPS::rss_table_size, 1},
        {0x40, &CAPS::rss_table_width, 2},
        {0x41, &CAPS::first_rx_queue, 3},
        {0x42, &CAPS::first_tx_queue, 3},
        {0x43, &CAPS::msix_vectors, 1},
        {0x44, &CAPS::msix_vf_vectors, 1},
        {0x47, &CAPS::maximum_mtu, 1},
        {0x63, &CAPS::mdio_port_mode, 2},
        {0x63, &CAPS::mdio_port_number, 3},
        {0x70, &CAPS::egress_target, 2},
        {0x71, &CAPS::ingress_target, 2},
    };
    QELT_OPEN_BENCH bench;
    const auto list = [&](uint16_t id) {
        uint8_t buffer[128] = {};
        bench.Hw()->device_caps = {};
        bench.Switches().ExtraCapabilities = {{id, 1, 2, 3}};
        EXPECT_EQ(qelt_aq_list_capabilities(bench.Hw(), 0x000B, buffer, 128, nullptr), 0);
        return bench.Hw()->device_caps;
    };
    for (const auto& [id, field] : flags) EXPECT_EQ(list(id).*field, 1) << id;
    for (const auto& [id, field, value] : values) EXPECT_EQ(list(id).*field, value) << id;
}

}  // namespace
