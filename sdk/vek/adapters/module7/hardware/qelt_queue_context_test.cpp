#include "module7/hardware/qelt_queue_context.h"

#include <gtest/gtest.h>

#include <cstring>

#include "module7/qelt_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(QeltQueueContext, ProgramsExactlyTheBitsOfItsFields) {
    QELT_BENCH bench("", std::string("adapter 0:3:0.2 qelt\n") + kDriverMode);
    qelt_hw* hw = _VekQeltHw(bench.OpenAnother("0:3:0.2", 0));
    qelt_rx_queue_context record;
    std::memset(&record, 0xFF, sizeof record);
    MachineClearLog();
    EXPECT_EQ(qelt_program_rx_queue_context(hw, &record, 2048), -1);
    EXPECT_EQ(qelt_store_rx_queue_context(hw, nullptr, 0), -5);
    ASSERT_EQ(qelt_program_rx_queue_context(hw, &record, 4), QELT_SUCCESS);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x284010, 0x001F'FFFF},
                                               {0x284014, 0xFFFF'FFFF},
                                               {0x284018, 0xFFFF'FFFF},
                                               {0x28401C, 0xFFBF'FFFF},
                                               {0x284020, 0},
                                               {0x284024, 0x0FFF'C000},
                                               {0x284028, 0x1FE},
                                               {0x28402C, 0}}));
    MachineClearLog();
    EXPECT_EQ(qelt_zero_rx_queue_context(hw, 4), QELT_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Dwords(), std::vector<uint32_t>(8));
}

TEST(QeltQueueContext, UnpacksWhatItPackedAndKeepsTheNeighbours) {
    const COMPUTER computer;
    qelt_rx_queue_context record = {};
    record.field_0 = 0xE123;
    record.field_32 = 0xFF23'4567'89AB'CDEF;
    record.field_89 = 0x1555;
    record.field_120 = 0x9;
    record.field_174 = 0x2AAA;
    uint8_t context[32];
    std::memset(context, 0xFF, sizeof context);
    ASSERT_EQ(qelt_set_context(&record, context, qelt_rx_queue_context_elements), QELT_SUCCESS);
    EXPECT_EQ(std::memcmp(context, "\x23\x01\xE0\xFF\xEF\xCD\xAB\x89\x67\x45\x23\xAB\x2A", 13), 0);
    qelt_rx_queue_context back = {};
    ASSERT_EQ(qelt_get_context(context, &back, qelt_rx_queue_context_elements), QELT_SUCCESS);
    EXPECT_EQ(
        std::tuple(back.field_0, back.field_32, back.field_89, back.field_120, back.field_174),
        std::tuple(0x0123, 0x0123'4567'89AB'CDEF, 0x1555, 0x9, 0x2AAA));

    const qelt_ctx_element odd[] = {{8, 8, 64, 0}, {0, 3, 8, 64}, {0, 1, 8, 72}, {}};
    uint64_t packed[2] = {};
    EXPECT_EQ(qelt_set_context(&record, reinterpret_cast<uint8_t*>(packed), odd), -6);
    EXPECT_EQ(std::pair(packed[0], packed[1]), std::pair(record.field_32, uint64_t{0}));
}

}  // namespace
