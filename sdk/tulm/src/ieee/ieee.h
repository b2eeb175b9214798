// The IEEE 802.3 compliance modes: a PHY or a serial link sends a test signal until the stop word
// reads 1. README.md lists the test numbers.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// A selector in the test record.
constexpr uint32_t IEEE_LEAVE = 0, IEEE_SET = 1, IEEE_CLEAR = 2;
constexpr uint32_t IEEE_AUTONEG_OFF = 1, IEEE_AUTONEG_RESTART = 2;
constexpr uint32_t IEEE_TRAFFIC_NOT_SET = 0, IEEE_TRAFFIC_NONE = 1, IEEE_TRAFFIC_TRANSMIT_UNIT = 2,
                   IEEE_TRAFFIC_PACKETS = 3, IEEE_TRAFFIC_RECEIVE_UNIT = 4;

constexpr uint32_t IEEE_STOP = 0;  // as a test number
constexpr uint32_t IEEE_CUSTOM_WORDS = 6;

constexpr bool IeeeIs10Mbps(uint32_t test) { return test >= 1 && test <= 9; }
constexpr bool IeeeIs100Mbps(uint32_t test) { return test >= 10 && test <= 14; }
constexpr bool IeeeIs1000BaseT(uint32_t test) { return test >= 15 && test <= 19; }
constexpr bool IeeeIs10GBaseT(uint32_t test) { return test >= 20 && test <= 30; }

// All zero before a set-up, but for what the caller asks: PhyControl5, LinkMode, custom words.
struct TULM_IEEE_TEST_RECORD {
    uint32_t TestSpeed;   // one speed bit
    uint32_t PacketSize;  // becomes the length of the packet that was built
    uint32_t Reserved1;
    uint32_t PacketType;
    uint32_t DataPattern;
    uint16_t PayloadLength;
    const uint8_t* Payload;
    uint32_t PhyControl1;  // these four: IEEE_LEAVE, IEEE_SET or IEEE_CLEAR
    uint32_t PhyControl2;
    uint32_t PhyControl3;
    uint32_t PhyControl4;
    uint8_t Reserved2[8];
    uint32_t AutonegSelect;
    uint32_t PhyControl5;  // 1 to 3 choose among settings of the PHY; 0 leave
    uint32_t TrafficMode;
    uint32_t LinkMode;  // a code of VekGetLinkMode; 0 leave
    uint32_t TestId;
    uint32_t CustomWord[IEEE_CUSTOM_WORDS];  // for test 46
    uint8_t CustomWordCount;
    uint8_t I2cPhyAddress;
    uint8_t Reserved3[10];
};
static_assert(sizeof(TULM_IEEE_TEST_RECORD) == 112);

// Both return the status of the stop, not that of the set-up: one kind of PHY reports a failure
// for a mode that is on. The second sends no packets.
VEK_STATUS IeeeRunTest(TULM_ADAPTER_NODE* adapter, uint32_t test, TULM_STOP_WORD* stop);
VEK_STATUS IeeeRunTestWithParameters(TULM_ADAPTER_NODE* adapter, uint32_t test, uint32_t first,
                                     uint32_t second, TULM_STOP_WORD* stop);

// The three phases of a test. The second returns only when it is stopped, also after a failure.
VEK_STATUS IeeeSetupTest(TULM_ADAPTER_NODE* adapter, uint32_t test, TULM_IEEE_TEST_RECORD* record);
VEK_STATUS IeeeTransmitReceive(TULM_ADAPTER_NODE* adapter, TULM_IEEE_TEST_RECORD* record,
                               TULM_STOP_WORD* stop);
VEK_STATUS IeeeStopTest(TULM_ADAPTER_NODE* adapter);

// One byte for each of four lanes, lane 0 first or lowest. Only the 10 GbE family has them.
VEK_STATUS IeeeGetLaneTestEnables(VEK_ADAPTER_HANDLE handle, uint8_t* enables);
VEK_STATUS IeeeSetLaneTestEnables(VEK_ADAPTER_HANDLE handle, uint32_t enables);
