/*
 * Changes how frames are dealt out to queues by one read and one write of a register shared by
 * RSS, traffic classes and pools, filling in what the caller left out from its present value.
 */
#include "module3/traffic/lorvex_queue_mode.h"

#include "module3/lorvex_adapter.h"
#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"

namespace {

constexpr uint32_t QUEUE_MODE = 0x5818;
constexpr uint32_t HASHED_FIELDS = 0x33'8000;  // none without RSS
constexpr uint32_t KIND = 0xF;
constexpr uint32_t KIND_CLASSES = 1u << 1;
constexpr uint32_t KIND_RSS = 1u << 0;

}  // namespace

bool _VekLorvexHasPools(VEK_ADAPTER_HANDLE handle) {
    return (_VekReadMacRegister32Value(handle, QUEUE_MODE) & LORVEX_POOLS) != 0;
}

void _VekLorvexSetQueueMode(VEK_ADAPTER_HANDLE handle, const LORVEX_QUEUE_MODE& wanted) {
    uint32_t value = 0;
    // Without a confirmed value the register is left alone, as the fields to be kept would be
    // unknown.
    if (_VekReadConfirmedMacRegister32(handle, QUEUE_MODE, &value) != VEK_SUCCESS) return;
    const bool rss = wanted.Rss.value_or((value & HASHED_FIELDS) != 0);
    // While there are pools, the register does not tell whether there are classes.
    bool& classes = _VekLorvexInterface(handle)->HasClasses;
    if ((value & LORVEX_POOLS) == 0) classes = (value & KIND_CLASSES) != 0;
    classes = wanted.Classes.value_or(classes);

    // Without pools, RSS and classes together give 3. With pools the classes are merely
    // remembered, and return once Pools is 0.
    uint32_t kind = wanted.Pools.value_or(value & KIND);
    // Pools of several queues have no bit for RSS.
    if (kind < LORVEX_POOLS_OF_FOUR) kind = (kind & LORVEX_POOLS) | (rss ? KIND_RSS : 0);
    if (kind < LORVEX_POOLS && classes) kind |= KIND_CLASSES;
    value = (value & ~(HASHED_FIELDS | KIND)) | kind | (rss ? HASHED_FIELDS : 0);
    (void)_VekWriteRepeatedMacRegister32(handle, QUEUE_MODE, value);
}
