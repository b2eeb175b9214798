/*
 * Checks the receive filter code against a register model by comparing the exact text of its
 * writes, where wEE28=4217F9 stands for that hexadecimal value going to 0xEE28. The port fixture
 * enables the filter and then clears the log, so a test starts with none of the setup writes in
 * it. Reading the log through the helper also clears it, so the order of calls and expectations
 * matters. Some tests also look at the filters the model holds, or force register bits to make the
 * hardware seem stuck.
 */
#include "module3/hardware/v129/lorvex_strandel.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/flow_filter_model.h"
#include "module3/hardware/phy/lorvex_phy_fixture.h"

namespace {

using FLOW = lorvex_stdl_flow_input;

// The VLAN and the ports are in network byte order, so 0x2301 reaches a register as 0x0123 and
// port 0x5000 as 0x0050. The bucket hash 0x7777 is a marker: where a test writes or erases without
// hashing first, it turns up in the low half of 0xEE28.
constexpr FLOW kFlow = {.pool = 5,
                        .flow_type = 2,
                        .vlan = 0x2301,
                        .first_address = {0x0A00'0177, 1, 2, 3},
                        .second_address = {0xC0A8'0002, 4, 5, 6},
                        .inner_mac = {1, 2, 3, 4, 5, 6},
                        .tunnel_type = 1,
                        .tunnel_id = 0x12'3456,
                        .first_port = 0x5000,
                        .second_port = 0x3412,
                        .flex_bytes = 0xBEEF,
                        .bucket_hash = 0x7777};

// In host order the VLAN mask is 0x0FFF, the ID without the priority, and the second port's mask
// is 0xFF00, its high byte. The address mask registers take the inverse, so 0xFFFFFF00 shows up as
// FF in 0xEE3C.
FLOW PlainMask() {
    FLOW mask = {};
    mask.pool = 0x7F;
    mask.flow_type = 3;
    mask.vlan = 0xFF0F;
    mask.first_address[0] = 0xFFFF'FF00;
    mask.second_address[0] = 0xFFF8'FFFF;
    mask.first_port = 0xFFFF;
    mask.second_port = 0x00FF;
    mask.flex_bytes = 0xFFFF;
    return mask;
}

std::string TakeWrites() {
    const std::string text = LOG_VIEW().Writes().Text();
    MachineClearLog();
    return text;
}

struct FILTER_PORT : LORVEX_PORT {
    explicit FILTER_PORT(uint16_t device_id = VEK_DEVICE_V129_P1) : LORVEX_PORT(device_id) {
        // Bits 1:0 carry the allocation and bits 14:8 the drop queue, here 3 and 127.
        lorvex_stdl_enable_V129(Hw, 0x4A06'7F33);
        MachineClearLog();
    }
};

TEST(LorvexStrandel, SignatureHashesHaveTheirKnownValues) {
    EXPECT_EQ(lorvex_stdl_compute_signature_hash_V129(0, 0), 0u);
    EXPECT_EQ(lorvex_stdl_compute_signature_hash_V129(0xFFFF'FFFF, 0), 0x6CF8'2318u);
    EXPECT_EQ(lorvex_stdl_compute_signature_hash_V129(0x1234'5678, 0x9ABC'DEF0), 0x19BC'1B08u);
}

// The buffer shrinks from 512 KB by 64, 128 or 256 KB: 0x70000 is 448 KB, 0x60000 is 384 KB and
// 0x40000 is 256 KB. Each call starts again from the full size, as three cuts in a row would leave
// 64 KB.
TEST(LorvexStrandel, EachModeReservesItsBufferAndSetsTheKeys) {
    FILTER_PORT port;
    const auto writes = [] {
        const std::string text =
            LOG_VIEW().Writes().At({0x3C00, 0xEE00, 0xEE68, 0xEE6C, 0xEE70}).Text();
        MachineClearLog();
        return text;
    };
    const std::string keys = " wEE68=3DAD14E2 wEE6C=174D3614 wEE00=";
    EXPECT_EQ(lorvex_init_stdl_signature_V129(port.Hw, 1), LORVEX_SUCCESS);
    EXPECT_EQ(writes(), "w3C00=70000 wEE70=7" + keys + "4A060001");
    EXPECT_EQ(lorvex_init_stdl_perfect_V129(port.Hw, 2, false), LORVEX_SUCCESS);
    EXPECT_EQ(writes(), "w3C00=60000" + keys + "4A067F32");
    EXPECT_EQ(lorvex_init_stdl_perfect_V129(port.Hw, 3, true), LORVEX_SUCCESS);
    EXPECT_EQ(writes(), "w3C00=40000" + keys + "4A467F33");
}

TEST(LorvexStrandel, ReinitialisationAndANewDropQueueEmptyTheTable) {
    for (const uint16_t device : {VEK_DEVICE_V344_T1, VEK_DEVICE_V345A_T1}) {
        FILTER_PORT port(device);
        ModelSetRegister(port.Device, 0xEE4C, 9);
        EXPECT_EQ(lorvex_reinit_stdl_tables_V129(port.Hw), LORVEX_SUCCESS);
        EXPECT_EQ(TakeWrites(), "wEE38=0 wEE2C=100 wEE2C=0 wEE28=0 wEE00=4A067F33");
        // The expected writes do not name 0xEE4C, so its return from 9 to 0 does not come from a
        // direct write.
        EXPECT_EQ(ModelRegister(port.Device, 0xEE4C), 0u);

        lorvex_stdl_add_signature_filter_V129(port.Hw, 0x200, 1, 1);
        ASSERT_EQ(LorvexModelFlowFilters(port.Device).size(), 1u);
        MachineDelay(10);
        lorvex_set_stdl_drop_queue_V129(port.Hw, 0x21, false);
        // Queue 0x21 replaces 0x7F in bits 14:8. On the V345A bit 15 is set as well, which turns
        // 0x21 into 0xA1.
        EXPECT_EQ(LoggedWritesTo(0xEE00).at(0),
                  device == VEK_DEVICE_V344_T1 ? 0x4A06'2133u : 0x4A06'A133u);
        EXPECT_TRUE(LorvexModelFlowFilters(port.Device).empty());
    }
}

// The flow type is the second byte of the word: 2 in the first call, 0x16 in the second. Its low
// two bits go to bits 6:5 of the command, bit 2 to bit 7 and the tunnel bit to bit 23, while the
// queue starts at bit 16.
TEST(LorvexStrandel, ASignatureFilterHashesOnlyTheFlowTypeOfItsFirstWord) {
    FILTER_PORT port;
    lorvex_stdl_add_signature_filter_V129(port.Hw, 0xABCD'02EF, 0xC0A8'0117, 9);
    lorvex_stdl_add_signature_filter_V129(port.Hw, 0x1600, 0xC0A8'0117, 1);
    // Types 0, 4 and 0x14 have no L4 protocol in bits 1:0, and 9 sets the undefined bit 3, so none
    // of the four may add a write.
    for (const uint32_t type : {0, 4, 9, 0x14}) {
        lorvex_stdl_add_signature_filter_V129(port.Hw, type << 8, 0, 1);
    }
    EXPECT_EQ(TakeWrites(), "wEE28=34EA6D03 wEE2C=98849 wEE28=30592B30 wEE2C=8188C9");
}

TEST(LorvexStrandel, APerfectFilterIsMaskedHashedWrittenAndErased) {
    FILTER_PORT port;
    FLOW flow = kFlow;
    FLOW mask = PlainMask();
    EXPECT_EQ(lorvex_stdl_add_perfect_filter_V129(port.Hw, &flow, &mask, 0x42, 127, false), 0);
    // The value for 0xEE28 joins index 0x42 and bucket 0x17F9. In the command, 5 is the pool and
    // 7F the queue.
    EXPECT_EQ(TakeWrites(),
              "wEE70=22 wEE44=FF000000 wEE48=FF000000 wEE40=70000 wEE3C=FF wEE74=FF0000 "
              "wEE18=C0A80002 wEE1C=A000100 wEE20=12000050 wEE24=BEEF0123 wEE28=4217F9 "
              "wEE2C=57F8A49");
    EXPECT_TRUE(LorvexModelFlowFilters(port.Device).contains(0x42'17F9));

    // Erasing first queries with command 3. Nothing is stored at index 0x43, so no removal
    // follows, and the call still succeeds.
    EXPECT_EQ(lorvex_stdl_erase_perfect_filter_V129(port.Hw, &flow, 0x43), LORVEX_SUCCESS);
    EXPECT_EQ(TakeWrites(), "wEE28=4317F9 wEE2C=3");
    EXPECT_EQ(lorvex_stdl_erase_perfect_filter_V129(port.Hw, &flow, 0x42), LORVEX_SUCCESS);
    EXPECT_EQ(TakeWrites(), "wEE28=4217F9 wEE2C=3 wEE28=4217F9 wEE2C=2");
    EXPECT_TRUE(LorvexModelFlowFilters(port.Device).empty());
}

TEST(LorvexStrandel, TunnelModeIgnoresTheOuterFields) {
    FILTER_PORT port(VEK_DEVICE_V345_T1);
    FLOW mask = {};
    EXPECT_EQ(lorvex_stdl_set_input_mask_V129(port.Hw, &mask, true), LORVEX_SUCCESS);
    const std::string outer =
        " wEE44=FFFFFFFF wEE48=FFFFFFFF wEE3C=FFFFFFFF wEE40=FFFFFFFF wEE78=FFFFFFFF ";
    EXPECT_EQ(TakeWrites(), "wEE74=FFFFFFFF" + outer + "wEE70=7F");

    mask = PlainMask();
    // In host order this is 0xF000, so the VLAN ID is ignored and bit 0 of 0xEE70 stays set.
    mask.vlan = 0x00F0;
    mask.inner_mac[0] = 0xFF;
    mask.tunnel_type = 0xFFFF;
    mask.tunnel_id = 0xFF'FFFF;
    EXPECT_EQ(lorvex_stdl_set_input_mask_V129(port.Hw, &mask, true), LORVEX_SUCCESS);
    EXPECT_EQ(TakeWrites(), "wEE74=FFFF140F" + outer + "wEE70=61");

    FLOW flow = kFlow;
    flow.flow_type = 0x11;
    EXPECT_EQ(lorvex_stdl_write_perfect_filter_V129(port.Hw, &flow, 1, 1, true), LORVEX_SUCCESS);
    // The outer addresses and ports are not written at all. The inner MAC goes out lowest byte
    // first, split over 0xEE0C and 0xEE10.
    EXPECT_EQ(TakeWrites(),
              "wEE24=BEEF0123 wEE0C=4030201 wEE10=80000605 wEE14=123456 wEE28=17777 wEE2C=5818A29");
}

TEST(LorvexStrandel, WhatTheHardwareCannotExpressIsRefusedBeforeAnyWrite) {
    // Each entry spoils one thing in a fresh flow and mask. The two port cases clear just one
    // port, so the other alone must cause the refusal. The empty flow passes the port check and
    // then fails because the mask still covers ports.
    struct {
        const char* field;
        void (*spoil)(FLOW& flow, FLOW& mask);
    } const cases[] = {
        {"flow type input", [](FLOW& flow, FLOW&) { flow.flow_type = 8; }},
        {"src/dst port", [](FLOW& flow, FLOW&) { flow.flow_type = 23, flow.first_port = 0; }},
        {"src/dst port", [](FLOW& flow, FLOW&) { flow.flow_type = 4, flow.second_port = 0; }},
        {"src/dst port mask", [](FLOW& flow, FLOW&) { flow = {}; }},
        {"vm pool mask", [](FLOW&, FLOW& mask) { mask.pool = 0x3F; }},
        {"VLAN mask", [](FLOW&, FLOW& mask) { mask.vlan = 0x0FFF; }},
        {"flexible byte mask", [](FLOW&, FLOW& mask) { mask.flex_bytes = 0xFF; }},
        {"inner_mac byte mask", [](FLOW&, FLOW& mask) { mask.inner_mac[0] = 1; }},
        {"TNI/VNI byte mask", [](FLOW&, FLOW& mask) { mask.tunnel_id = 0xFFFF; }},
        {"tunnel type byte mask", [](FLOW&, FLOW& mask) { mask.tunnel_type = 1; }},
    };
    FILTER_PORT port;
    for (const auto& c : cases) {
        FLOW flow = kFlow;
        FLOW mask = PlainMask();
        c.spoil(flow, mask);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(lorvex_stdl_add_perfect_filter_V129(port.Hw, &flow, &mask, 0, 1, true), -4);
        EXPECT_TRUE(trace.Has(std::string(":  Error on ") + c.field + "\n")) << c.field;
    }
    FLOW mask = PlainMask();
    mask.flow_type = 1;
    EXPECT_EQ(lorvex_stdl_set_input_mask_V129(port.Hw, &mask, false), LORVEX_FAIL_CONFIG);
    // The log is not cleared between the cases, so a write from any of them would show here.
    EXPECT_EQ(TakeWrites(), "");
}

TEST(LorvexStrandel, AFilterUnitThatHangsIsReported) {
    FILTER_PORT port;
    ModelForceBits(port.Device, 0xEE00, 0x8, 0);
    EXPECT_EQ(lorvex_reinit_stdl_tables_V129(port.Hw), LORVEX_FAIL_FILTER_TIMEOUT);
    ModelForceBits(port.Device, 0xEE2C, 0x7, 0x6);
    EXPECT_EQ(lorvex_stdl_write_perfect_filter_V129(port.Hw, &kFlow, 0, 0, false), -38);
    MachineClearLog();
    // Bit 3 of 0xEE00 is still held at 0, yet the command error is the one returned, so the
    // command wait comes before the wait for the table.
    EXPECT_EQ(lorvex_reinit_stdl_tables_V129(port.Hw), -38);
    EXPECT_EQ(lorvex_stdl_erase_perfect_filter_V129(port.Hw, &kFlow, 0), -38);
    // When the query does not finish, no removal command is sent.
    EXPECT_EQ(TakeWrites(), "wEE28=7777 wEE2C=3");
}

}  // namespace
