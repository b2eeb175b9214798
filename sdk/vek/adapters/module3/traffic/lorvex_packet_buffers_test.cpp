/*
 * Checks, for several adapters, that indexes lead to the right dword of the packet buffers and
 * FIFO memories, and that those beyond the end are refused. Values go through the public calls and
 * are compared with the model's own memory, so that a mapping wrong in the same way for reading
 * and writing would still show.
 */
#include "module3/traffic/lorvex_packet_buffers.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/memory_model.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"

namespace {

TEST(LorvexPacketBuffers, EveryDwordHasAPlaceOfItsOwn) {
    const struct {
        uint16_t device;
        uint32_t border, end, last_line, largest_frame;
    } cases[] = {
        {kLorvexV128, 0x20000, 0x34000, 0x4FFF0, 8128},
        {kLorvexV129, 0x20000, 0x2A000, 0x4FFE0, 0x3E00},
        {kLorvexV345, 0x18000, 0x22000, 0x27FF0, 0x3E00},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device, 0);
        // The starts are not 0, so a range that was never written cannot pass for one that begins
        // at 0.
        uint32_t start = 1, end = 1, value = 0;
        EXPECT_EQ(VekGetPacketBufferRange(bench.Handle, 0, &start, &end), VEK_SUCCESS);
        EXPECT_EQ(std::pair(start, end), std::pair(0u, c.border));
        EXPECT_EQ(VekGetPacketBufferRange(bench.Handle, 5, &start, &end), VEK_SUCCESS);
        EXPECT_EQ(std::pair(start, end), std::pair(c.border, c.end));
        EXPECT_EQ(VekGetPacketBufferRange(bench.Handle, 3, &start, &end), VEK_NOT_IMPLEMENTED);
        EXPECT_EQ(VekGetMaxFrameSize(bench.Handle, &value), VEK_SUCCESS);
        EXPECT_EQ(value, c.largest_frame);

        std::vector<uint32_t> indexes;
        // Three runs of 20 dwords: the beginning, ten on each side of the border, and the last
        // ones before the end.
        for (const uint32_t first : {0u, c.border - 10, c.end - 20}) {
            for (uint32_t i = 0; i < 20; ++i) indexes.push_back(first + i);
        }
        for (const uint32_t i : indexes) {
            // Clearing before each write leaves the three writes of the last index, end - 1, for
            // the comparison below.
            MachineClearLog();
            ASSERT_EQ(VekWritePacketBufferMemory(bench.Handle, i, ~i), VEK_SUCCESS);
        }
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xC600, c.last_line},
                                                   {0xC61C, ~(c.end - 1)},
                                                   {0xC600, 0x8000'0000 | c.last_line}}));
        // The second index wraps to 0 when multiplied by 4 in 32 bits, so it is caught only by a
        // check made in dwords.
        for (const uint32_t beyond : {c.end, 0x4000'0000u}) {
            EXPECT_EQ(VekWritePacketBufferMemory(bench.Handle, beyond, 0), VEK_INVALID_PARAMETER);
            EXPECT_EQ(VekReadPacketBufferMemory(bench.Handle, beyond, &value),
                      VEK_INVALID_PARAMETER);
        }
        // Reading begins after all writing is done, so two indexes that shared a place would be
        // found out.
        for (const uint32_t i : indexes) {
            const bool transmit = i >= c.border;
            EXPECT_EQ(LorvexModelPacketBufferDword(bench.Device, transmit, i - transmit * c.border),
                      ~i);
            EXPECT_EQ(VekReadPacketBufferMemory(bench.Handle, i, &value), VEK_SUCCESS);
            EXPECT_EQ(value, ~i);
        }
    }
}

TEST(LorvexPacketBuffers, FifoMemoriesAreReadWhenTheirLineIsReady) {
    const struct {
        uint16_t device;
        uint32_t border, end, control, stuck;
    } cases[] = {
        {kLorvexV128, 0x4000, 0x6000, 0x7F08, 0x0080'0000},
        {kLorvexV344, 540, 540 + 0x5000, 0x82CC, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device, 0);
        uint32_t start = 0, end = 0, value = 0;
        EXPECT_EQ(VekGetPacketBufferBounds(bench.Handle, 1, &start, &end), VEK_SUCCESS);
        EXPECT_EQ(std::pair(start, end), std::pair(c.border, c.end));
        for (const uint32_t i : {c.border - 1, 5u, c.end - 1, c.border, c.border + 6}) {
            const bool transmit = i >= c.border;
            EXPECT_EQ(VekReadPacketBufferDword(bench.Handle, i, &value), VEK_SUCCESS);
            EXPECT_EQ(value, LorvexModelFifoDword(transmit, i - transmit * c.border));
        }
        EXPECT_EQ(VekReadPacketBufferDword(bench.Handle, c.end, &value), VEK_INVALID_PARAMETER);
        // Holds the V128's busy flag set and the other adapter's ready flag clear, so neither wait
        // can end early; the call has to succeed regardless.
        ModelForceBits(bench.Device, c.control, 0x8080'0000, c.stuck);
        EXPECT_EQ(VekReadPacketBufferDword(bench.Handle, c.border, &value), VEK_SUCCESS);
    }
}

TEST(LorvexPacketBuffers, AnInternalMemoryIsSelectedByItsRows) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    MachineClearLog();
    (void)_VekLorvexReadFifoDword(bench.Handle, 2303, 4);
    // An index just past the end, an empty memory and an unknown type: none of them may add a
    // write to the one logged.
    for (const auto& [index, type] : {std::pair{2304u, 4u}, {0, 9}, {0, 12}}) {
        EXPECT_EQ(_VekLorvexReadFifoDword(bench.Handle, index, type), 0u);
    }
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x2F30, 0x18FF}}));
}

}  // namespace
