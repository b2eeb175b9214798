#include "module7/hardware/qelt_osdep.h"

#include <gtest/gtest.h>

#include "module7/qelt_fixture.h"

namespace {

TEST(QeltMemory, CopiesInEveryDirectionAndRefusesTheRest) {
    for (const char* mode : {"", kDriverMode}) {
        QELT_OPEN_BENCH bench("", mode);
        qelt_dma_mem dma = {};
        EXPECT_EQ(qelt_alloc_dma_mem(bench.Hw(), &dma, 0), nullptr);
        EXPECT_EQ(qelt_alloc_dma_mem(bench.Hw(), nullptr, 8), nullptr);
        auto* block = static_cast<uint8_t*>(qelt_alloc_dma_mem(bench.Hw(), &dma, 8));
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(dma.physical_address % 4096, 0u);

        BYTE_LIST bytes = {1, 2, 3, 4};
        EXPECT_EQ(qelt_set_memory(block, 9, 8, QELT_DMA_MEMORY), block);
        EXPECT_EQ(qelt_copy_memory(block, bytes.data(), 1, QELT_HOST_TO_DMA), block);
        EXPECT_EQ(qelt_copy_memory(block + 2, block, 1, QELT_DMA_TO_DMA), block + 2);
        EXPECT_EQ(qelt_copy_memory(bytes.data(), block, 4, QELT_DMA_TO_HOST), bytes.data());
        EXPECT_EQ(qelt_copy_memory(bytes.data(), block + 4, 4, qelt_copy_direction{4}), nullptr);
        EXPECT_EQ(qelt_copy_memory(bytes.data(), nullptr, 4, QELT_HOST_TO_HOST), nullptr);
        EXPECT_EQ(qelt_set_memory(bytes.data(), 0, 4, qelt_memory_kind{2}), nullptr);
        EXPECT_EQ(qelt_set_memory(nullptr, 0, 4, QELT_HOST_MEMORY), nullptr);
        EXPECT_EQ(bytes, (BYTE_LIST{1, 9, 1, 9}));

        qelt_free_dma_mem(bench.Hw(), &dma);
        EXPECT_EQ(std::tuple(dma.address, dma.physical_address, dma.size),
                  std::tuple(nullptr, 0, 0));
    }
}

}  // namespace
