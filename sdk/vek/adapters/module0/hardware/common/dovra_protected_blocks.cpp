/*
 * Ties the shared protected-block code to this hardware family. DOVRA_PROTECTED_BLOCKS gives that
 * code the NVM access, the calls and the status values it needs, and the generic functions pass it
 * along with the adapter and an optional image. Calls for one block or for a table go straight to
 * the shared code, while those for several blocks loop over the single-block function. Whatever
 * number comes back is turned into a dovra_status.
 */
#include "module0/hardware/common/dovra_protected_blocks.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/dovra_api.h"

namespace {

// Gives the run writer the form of a one-word call. The address is that of this function's own
// copy, which lasts only until the call returns.
dovra_status WriteWord(dovra_hw* hw, uint64_t offset, uint16_t value) {
    return dovra_write_nvm(hw, offset, 1, &value);
}

}  // namespace

// The extern declaration in the header gives this constant external linkage; without it, constexpr
// would keep it local to this file. The block calls go to the functions without `_generic`, so
// that shared code reaches an adapter through its slots.
constexpr PROTECTED_BLOCK_FAMILY DOVRA_PROTECTED_BLOCKS = {
    .ReadWord = FAMILY_CALL<dovra_read_nvm_word>::Call,
    .ReadWords = FAMILY_CALL<dovra_read_nvm>::Call,
    .WriteWord = FAMILY_CALL<WriteWord>::Call,
    .GetSize = FAMILY_CALL<dovra_get_protected_block_size>::Call,
    .List = FAMILY_CALL<dovra_get_protected_blocks>::Call,
    .Read = FAMILY_CALL<dovra_read_protected_blocks>::Call,
    .Write = FAMILY_CALL<dovra_write_protected_blocks>::Call,
    .HasLengthWords = false,
    .MemoryFailed = FAMILY_STATUS{DOVRA_FAIL_NVM},
    .BadArgument = FAMILY_STATUS{DOVRA_FAIL_ARGUMENT},
    .NoSpace = FAMILY_STATUS{DOVRA_FAIL_NO_SPACE},
};

dovra_status dovra_get_protected_block_size_generic(dovra_hw* hw, dovra_protected_block* block,
                                                    const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return dovra_status{
        _VekGetProtectedBlockSize(DOVRA_PROTECTED_BLOCKS, hw, block, image, image_words)};
}

dovra_status dovra_read_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return dovra_status{
        _VekReadProtectedBlock(DOVRA_PROTECTED_BLOCKS, hw, block, image, image_words)};
}

// A null data pointer in any block makes the whole call fail with DOVRA_FAIL_ARGUMENT before the
// first read. The lambda calls the generic function directly and not the slot for a single block.
dovra_status dovra_read_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                 uint16_t count, const uint16_t* image,
                                                 uint32_t image_words) {
    VekTraceEntry();
    return TransferProtectedBlocks(blocks, count, DOVRA_FAIL_ARGUMENT, [&](auto* block) {
        return dovra_read_protected_block_generic(hw, block, image, image_words);
    });
}

dovra_status dovra_write_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                 uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return dovra_status{
        _VekWriteProtectedBlock(DOVRA_PROTECTED_BLOCKS, hw, block, image, image_words)};
}

// The blocks are written one after another, so a failure in a later one can leave earlier ones
// written.
dovra_status dovra_write_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                  uint16_t count, uint16_t* image,
                                                  uint32_t image_words) {
    VekTraceEntry();
    return TransferProtectedBlocks(blocks, count, DOVRA_FAIL_ARGUMENT, [&](auto* block) {
        return dovra_write_protected_block_generic(hw, block, image, image_words);
    });
}

dovra_status dovra_get_protected_blocks_from_table(dovra_hw* hw, const dovra_protected_block* table,
                                                   uint16_t rows, dovra_protected_block* blocks,
                                                   uint16_t* count, uint32_t kinds,
                                                   const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return dovra_status{_VekGetProtectedBlocksFromTable(DOVRA_PROTECTED_BLOCKS, hw, table, rows,
                                                        blocks, count, kinds, image, image_words)};
}
