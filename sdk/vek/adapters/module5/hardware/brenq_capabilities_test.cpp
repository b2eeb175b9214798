#include "module5/hardware/brenq_capabilities.h"

#include <gtest/gtest.h>

#include "module5/hardware/brenq_hw_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using CAPS = const brenq_hw_capabilities&;

brenq_capability_element Element(uint16_t id, uint32_t number, uint32_t logical = 0,
                                 uint32_t physical = 0, uint8_t major = 1) {
    return {id, major, 0, number, logical, physical, {}};
}

void Parse(const BRENQ_HW_BENCH& bench, const std::vector<brenq_capability_element>& elements) {
    brenq_parse_capabilities(bench.Hw, elements.data(), elements.size(), 0x000A);
}

TEST(BrenqCapabilities, StoresAndTracesEachElement) {
    const struct {
        brenq_capability_element element;
        bool (*stored)(CAPS c);
        const char* trace;
    } cases[] = {
        {Element(0x01, 7), [](CAPS c) { return c.switch_mode == 7; }, "Switch mode = 7\n"},
        {Element(0x03, 1), [](CAPS c) { return c.npar_enable == 1; }, "NPAR enable = 1\n"},
        {Element(0x08, 0x10009, 4, 6),
         [](CAPS c) { return !c.wol_proxy_bit0 && c.wol_proxy_bit1 == 1 && c.wol_proxy_bit2; },
         "WOL proxy filters = 9\n"},
        {Element(0x12, 2), [](CAPS c) { return !c.sr_iov; }, "SR-IOV = 0\n"},
        {Element(0x13, 32, 64), [](CAPS c) { return c.vf_count == 32 && c.vf_base_id == 64; },
         "VF base_id = 64\n"},
        {Element(0x15, 2), [](CAPS c) { return !c.ieee_802_1qbg; }, "802.1Qbg = 2\n"},
        {Element(0x18, 0, 5, 8), [](CAPS c) { return !c.dcb && c.traffic_class_mapping == 0; },
         "TC Mapping = 5\n"},
        {Element(0x18, 1, 5, 8), [](CAPS c) { return c.dcb && c.traffic_class_mapping == 5; },
         "TC Max = 8\n"},
        {Element(0x21, 1), [](CAPS c) { return !c.fcoe; }, "device is FCoE capable\n"},
        {Element(0x40, 0, 6), [](CAPS c) { return c.rss && c.rss_table_width == 6; },
         "RSS table size = 0\n"},
        {Element(0x41, 9, 1, 64),
         [](CAPS c) { return c.rx_queue_pairs == 9 && c.base_queue == 64; }, "Rx QP = 9\n"},
        {Element(0x42, 9, 1, 64),
         [](CAPS c) { return c.tx_queue_pairs == 9 && c.base_queue == 64; }, "Tx QP = 9\n"},
        {Element(0x43, 129), [](CAPS c) { return c.msix_vectors == 129; },
         "MSIX vector count = 129\n"},
        {Element(0x45, 3, 4),
         [](CAPS c) { return c.strandel && c.second_strandel_filter_count == 4; },
         "Guaranteed SRL filters = 3\n"},
        {Element(0x51, 1), [](CAPS c) { return c.iwarp; }, "iWARP = 1\n"},
        {Element(0x61, 0, 0, 29), [](CAPS c) { return c.led_pins[29] && !c.sdp_pins[29]; },
         "LED - PIN 29\n"},
        {Element(0x61, 0, 0, 30), [](CAPS c) { return !c.sdp_pins[0]; }, "LED - PIN 30\n"},
        {Element(0x62, 0, 0, 3), [](CAPS c) { return c.sdp_pins[3]; }, "SDP - PIN 3\n"},
        {Element(0x63, 1, 2, 3), [](CAPS c) { return c.mdio_port_mode == 2; },
         "MDIO port number = 3\n"},
        {Element(0x63, 0, 2, 3), [](CAPS c) { return c.mdio_port_number == 0; },
         "MDIO port mode = 0\n"},
        {Element(0x64, 0x12345, 6), [](CAPS c) { return c.wr_csr_prot == 0x6'0001'2345; },
         "wr_csr_prot = 0x2345\n\n"},
        {Element(0xF1, 1, 4, 5), [](CAPS c) { return c.flex10_enabled && c.flex10_second_flag; },
         "Flex10 mode = 4\n"},
        {Element(0xF1, 3, 4, 5), [](CAPS c) { return !c.flex10_enabled && !c.flex10_second_flag; },
         "Flex10 status = 5\n"},
        {Element(0xF1, 2, 4, 5, 2),
         [](CAPS c) { return !c.flex10_enabled && c.flex10_second_flag; }, "Flex10 status = 5\n"},
    };
    BRENQ_HW_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.trace);
        bench.Hw->function_capabilities = {};
        const std::string trace = HardwareTraceOf([&] {
            Parse(bench, {Element(0x7777, 1), c.element});
        });
        EXPECT_TRUE(c.stored(bench.Hw->function_capabilities));
        EXPECT_NE(trace.find(c.trace), std::string::npos);
    }
}

TEST(BrenqCapabilities, OnlyTheSecurityFlagsAreEverCleared) {
    BRENQ_HW_BENCH bench;
    CAPS caps = bench.Hw->function_capabilities;
    Parse(bench, {Element(0x80, 3), Element(0xF2, 1)});
    EXPECT_TRUE(caps.security_revision_check_disabled);
    Parse(bench, {Element(0x80, 2), Element(0xF2, 0)});
    EXPECT_FALSE(caps.security_revision_check_disabled);
    EXPECT_TRUE(caps.second_security_flag);
    EXPECT_TRUE(caps.cem);
    Parse(bench, {});
    EXPECT_FALSE(caps.second_security_flag);
}

TEST(BrenqCapabilities, DerivesPortsAndPartitions) {
    const struct {
        uint32_t absent_ports;
        uint32_t failed_reads;
        std::tuple<int, int, int> ports_partition_partitions;
    } cases[] = {{0b0000, 0, {4, 2, 2}},
                 {0b1010, 0, {2, 3, 4}},
                 {0b1111, 0, {0, 1, 1}},
                 {0b1111, 1, {1, 6, 8}}};
    BRENQ_HW_BENCH bench;
    const brenq_hw& hw = *bench.Hw;
    bench.Hw->pf_number = 5;
    for (const auto& c : cases) {
        for (uint32_t port = 0; port < 4; ++port) {
            ModelForceBits(bench.Device, 0xB8120 + 4 * port, 1, c.absent_ports >> port & 1);
        }
        BrenqModelAnswer(bench.Device, 0xFF03, 9, c.failed_reads);
        Parse(bench, {Element(0x05, 0x8000'007F)});
        EXPECT_EQ(std::tuple(hw.port_count, hw.partition_number, hw.partitions_per_port),
                  c.ports_partition_partitions);
    }
}

TEST(BrenqCapabilities, TellsTheLengthNeededAndFillsOneRecord) {
    BRENQ_HW_BENCH bench("queues=24");
    brenq_hw* hw = bench.Hw;
    hw->device_capabilities = hw->function_capabilities = {};
    std::vector<uint8_t> buffer(32);
    uint16_t needed = 0;
    EXPECT_EQ(brenq_aq_list_capabilities(hw, buffer.data(), 32, &needed, 0x000C), -5);
    EXPECT_EQ(brenq_aq_list_capabilities(hw, buffer.data(), 32, &needed, 0x000A), -53);
    EXPECT_EQ(hw->function_capabilities.parse_mark, 0);

    buffer.resize(needed);
    EXPECT_EQ(brenq_aq_list_capabilities(hw, buffer.data(), needed, &needed, 0x000A), 0);
    EXPECT_EQ(hw->function_capabilities.tx_queue_pairs, 24u);
    EXPECT_EQ(hw->function_capabilities.parse_mark, 5);
    EXPECT_EQ(hw->device_capabilities.parse_mark, 0);
}

TEST(BrenqCapabilities, ReadsNoElementBeyondTheBuffer) {
    BRENQ_HW_BENCH bench;
    bench.Switches.Intercept = [](BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() != 0x000B) return false;
        command.Answer.Put(20, 4, UINT32_MAX);
        command.Reply.resize(63);
        command.Reply[0] = command.Reply[32] = 0x17;
        command.Reply[4] = 1;
        command.Reply[36] = 2;
        return true;
    };
    std::vector<uint8_t> buffer(63);
    EXPECT_EQ(brenq_aq_list_capabilities(bench.Hw, buffer.data(), 63, nullptr, 0x000B), 0);
    EXPECT_EQ(bench.Hw->device_capabilities.vsi_count, 1u);
}

}  // namespace
