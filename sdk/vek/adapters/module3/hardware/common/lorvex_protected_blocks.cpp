/*
 * Binds the protected-block code shared between hardware families to this one. A table holds the
 * calls and status codes that the shared code needs, and the methods here pass it on with their
 * arguments and turn the result back into a lorvex_status. Control therefore goes from a method
 * into the shared code and from there back into the lorvex_ calls of the table. The methods for
 * several blocks run the one for a single block on their list.
 */
#include "module3/hardware/common/lorvex_protected_blocks.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/lorvex_api.h"

// A constexpr variable would be private to this file by default; the extern declaration in the
// header gives it external linkage, so that header has to stay included. The status entries let
// the shared code fail with this family's own codes.
constexpr PROTECTED_BLOCK_FAMILY LORVEX_PROTECTED_BLOCKS = {
    .ReadWord = FAMILY_CALL<lorvex_read_word>::Call,
    .ReadWords = FAMILY_CALL<lorvex_read_eeprom_buffer>::Call,
    .WriteWord = FAMILY_CALL<lorvex_write_word>::Call,
    .GetSize = FAMILY_CALL<lorvex_get_protected_block_size>::Call,
    .List = FAMILY_CALL<lorvex_get_protected_blocks>::Call,
    .Read = FAMILY_CALL<lorvex_read_protected_blocks>::Call,
    .Write = FAMILY_CALL<lorvex_write_protected_blocks>::Call,
    .HasLengthWords = true,
    .MemoryFailed = FAMILY_STATUS{LORVEX_FAIL_EEPROM},
    .BadArgument = FAMILY_STATUS{LORVEX_FAIL_ARGUMENT},
    .NoSpace = FAMILY_STATUS{LORVEX_FAIL_NO_SPACE},
};

lorvex_status lorvex_get_protected_block_size_generic(lorvex_hw* hw, lorvex_protected_block* block,
                                                      const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return lorvex_status{
        _VekGetProtectedBlockSize(LORVEX_PROTECTED_BLOCKS, hw, block, image, image_words)};
}

// Does not change the image, which is why it is const here and not in the write.
lorvex_status lorvex_read_eeprom_protected_block_generic(lorvex_hw* hw,
                                                         lorvex_protected_block* block,
                                                         const uint16_t* image,
                                                         uint32_t image_words) {
    VekTraceEntry();
    return lorvex_status{
        _VekReadProtectedBlock(LORVEX_PROTECTED_BLOCKS, hw, block, image, image_words)};
}

lorvex_status lorvex_read_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                   uint16_t count, const uint16_t* image,
                                                   uint32_t image_words) {
    VekTraceEntry();
    // The lambda calls the generic method for a single block directly. It captures by reference,
    // which is enough while the arguments live in this call.
    return TransferProtectedBlocks(blocks, count, LORVEX_FAIL_ARGUMENT, [&](auto* block) {
        return lorvex_read_eeprom_protected_block_generic(hw, block, image, image_words);
    });
}

// The image is not const because the block is merged into it; with a null image the block goes to
// the device instead.
lorvex_status lorvex_write_eeprom_protected_block_generic(lorvex_hw* hw,
                                                          lorvex_protected_block* block,
                                                          uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return lorvex_status{
        _VekWriteProtectedBlock(LORVEX_PROTECTED_BLOCKS, hw, block, image, image_words)};
}

lorvex_status lorvex_write_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                    uint16_t count, uint16_t* image,
                                                    uint32_t image_words) {
    VekTraceEntry();
    return TransferProtectedBlocks(blocks, count, LORVEX_FAIL_ARGUMENT, [&](auto* block) {
        return lorvex_write_eeprom_protected_block_generic(hw, block, image, image_words);
    });
}

// The table stays const: matching rows are copied to `blocks`, and sizes that must be looked up
// are filled in there.
lorvex_status lorvex_get_protected_blocks_from_table(lorvex_hw* hw,
                                                     const lorvex_protected_block* table,
                                                     uint32_t rows, lorvex_protected_block* blocks,
                                                     uint16_t* count, uint32_t kinds,
                                                     const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    return lorvex_status{_VekGetProtectedBlocksFromTable(LORVEX_PROTECTED_BLOCKS, hw, table, rows,
                                                         blocks, count, kinds, image, image_words)};
}
