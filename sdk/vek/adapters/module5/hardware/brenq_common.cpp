/*
 * Recognises a controller by its PCI IDs, fills in its hardware structure and takes a function
 * through reset, quiet state and default setup by register access. brenq_init_shared_code has to
 * run early, because it stores the type, port, function number and simulated-link mark in the
 * shared brenq_hw, and the reset and setup code branches on them. Polling goes through
 * brenq_poll_register, whose count of reads also tells brenq_pf_reset whether a global reset was
 * under way. Receive-control registers take a separate path, by firmware command first and by
 * direct access as the fallback.
 */
#include "module5/hardware/brenq_common.h"

#include <algorithm>

#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "vek/os.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

struct device_range {
    uint16_t first;
    uint16_t last;
    brenq_mac_type mac_type;
};

// Both ends of a row are inclusive, so a single device repeats its ID. The rows are searched in
// order and the first match decides.
constexpr device_range kDevices[] = {
    {VEK_DEVICE_R862_B1, VEK_DEVICE_R862_B1, BRENQ_MAC_DISCRETE},
    {VEK_DEVICE_R862_P1, VEK_DEVICE_R862_P3, BRENQ_MAC_DISCRETE},
    {VEK_DEVICE_R862_Q1, VEK_DEVICE_R864_P2, BRENQ_MAC_DISCRETE},
    {VEK_DEVICE_R862_B2, VEK_DEVICE_R862_B2, BRENQ_MAC_DISCRETE},
    {VEK_DEVICE_R863_P1, VEK_DEVICE_R863_P1, BRENQ_MAC_INTEGRATED},
    {VEK_DEVICE_R863_P2, VEK_DEVICE_R863_P2, BRENQ_MAC_INTEGRATED},
    {VEK_DEVICE_R863_P3, VEK_DEVICE_R863_P6, BRENQ_MAC_INTEGRATED},
    {VEK_DEVICE_R863_B1, VEK_DEVICE_R863_B1, BRENQ_MAC_INTEGRATED},
};

// Registers that only brenq_configure_hw writes. The first three have one entry a function.
constexpr uint32_t FUNCTION_MAP_WITH_FLAG = 0xC0800;
// Lies above the function number in the same register: function 3 is written as 0x10003.
constexpr BIT_FIELD FUNCTION_MAP_FLAG = Bits(16, 16);
constexpr uint32_t FUNCTION_MAP = 0xC0C00;
constexpr uint32_t FUNCTION_ENABLE = 0xC0B00;
constexpr BIT_FIELD FUNCTION_ENABLE_ON = Bits(31, 31);
constexpr uint32_t FIRST_SETUP = 0x442F0;
constexpr uint32_t SECOND_SETUP = 0xAE080;
constexpr BIT_FIELD SETUP_MODE = Bits(3, 0);

// Also sets how long a later reset may take, since wait_for_global_reset reads the delay back from
// the register: 8 * 20 gives 160 polls.
constexpr uint32_t kDefaultResetDelay = 8;
constexpr uint32_t kDefaultReceiveControl = 2;

constexpr REGISTER_STEP kPrepareSimulatedReset[] = {
    Update(BRENQ_DEBUG_MODE, BRENQ_DEBUG_MODE_SIMULATED_RESET, 1),
    Update(BRENQ_RESET_CONTROL, BRENQ_RESET_CONTROL_DELAY, kDefaultResetDelay),
};

// Multiplied by the delay in BRENQ_RESET_CONTROL. A delay of 3 gives 60 polls with pauses of 100
// ms, about 6 seconds.
constexpr uint32_t kResetPollsPerDelayUnit = 20;
constexpr uint32_t kGlobalResetPauseMs = 100;
constexpr uint32_t kReadyPolls = 200;
constexpr uint32_t kReadyPauseMs = 10;
constexpr uint32_t kFunctionResetPolls = 200;
constexpr uint32_t kSimulatedFunctionResetPauseMs = 501;
constexpr uint32_t kSimulatedResetSettleMs = 2000;

constexpr uint32_t kPredisableSettleUs = 400;
constexpr uint32_t kQueueDisableSettleUs = 50;

constexpr uint16_t kRxControlApiMinor = 5;  // of API 1: from here on the firmware has the commands
constexpr uint32_t kRxControlRepeats = 5;

// The sizes are 64 bits wide so that the products with 32-bit counts are too. 0x80000000 contexts
// of 128 bytes would otherwise wrap to 0.
constexpr uint64_t kTxContextBytes = 128;
constexpr uint64_t kRxContextBytes = 32;
constexpr uint64_t kFcoeObjectBytes = 64;

brenq_mac_type mac_type_of(uint16_t device_id) {
    for (const device_range& range : kDevices) {
        if (device_id >= range.first && device_id <= range.last) return range.mac_type;
    }
    return BRENQ_MAC_UNRECOGNISED;
}

bool has_simulated_link(uint16_t device_id) {
    return device_id == VEK_DEVICE_R862_B1 || device_id == VEK_DEVICE_154C ||
           device_id == VEK_DEVICE_R863_B1 || device_id == VEK_DEVICE_F0A3;
}

uint32_t read_field(brenq_hw* hw, uint32_t offset, BIT_FIELD field) {
    return GetBits(brenq_read_register(hw, offset), field);
}

// With a wrong number, a MAC address or a PHY's firmware would go to another port or function.
brenq_status read_port_and_function(brenq_hw* hw) {
    uint32_t port = 0;
    uint32_t features = 0;
    uint32_t function = 0;
    // Nothing is stored until all three reads have succeeded, so a failure leaves the old port and
    // function number in place.
    if (brenq_read_confirmed(hw, BRENQ_PORT, &port) != BRENQ_SUCCESS ||
        brenq_read_confirmed(hw, BRENQ_PCI_FEATURES, &features) != BRENQ_SUCCESS ||
        brenq_read_confirmed(hw, BRENQ_FUNCTION_ID, &function) != BRENQ_SUCCESS) {
        return BRENQ_FAILED;
    }
    hw->port = GetBits(port, BRENQ_PORT_NUMBER);
    // Decides how many bits of the function register count. A register value of 0x10D is function
    // 13 with the wide field and 5 with the narrow one.
    const bool wide = GetBits(features, BRENQ_PCI_FEATURES_WIDE_FUNCTION_NUMBER) != 0;
    hw->pf_number =
        GetBits(function, wide ? BRENQ_FUNCTION_ID_WIDE_NUMBER : BRENQ_FUNCTION_ID_NUMBER);
    return BRENQ_SUCCESS;
}

// ---- Reset

brenq_poll_result wait_for_global_reset(brenq_hw* hw) {
    const uint32_t delay = read_field(hw, BRENQ_RESET_CONTROL, BRENQ_RESET_CONTROL_DELAY);
    // The lower bound of one poll matters when the delay field is 0: the register must still be
    // read once to learn whether a reset is running.
    return brenq_poll_register(hw, BRENQ_RESET_STATE, BRENQ_RESET_STATE_RUNNING, 0,
                               std::max(1u, kResetPollsPerDelayUnit * delay), kGlobalResetPauseMs);
}

// When the time is up, one module that is ready is enough.
bool wait_for_firmware(brenq_hw* hw, const char* caller) {
    // The poll ends early only when all modules are ready. The looser test below works on the last
    // value read, so a partly ready controller costs the full 200 polls, about 2 seconds, before
    // it is accepted.
    const brenq_poll_result ready =
        brenq_poll_register(hw, BRENQ_GLNVM_ULD, BRENQ_GLNVM_ULD_READY, BRENQ_ALL_MODULES_READY,
                            kReadyPolls, kReadyPauseMs);
    if (ready.reached) brenq_trace("%s: Core and Global modules ready %d\n", caller, ready.polls);
    if (GetBits(ready.value, BRENQ_GLNVM_ULD_READY) != 0) return true;
    brenq_trace("%s: wait for FW Reset complete timedout\n", caller);
    brenq_trace("%s: BRENQ_GLNVM_ULD = 0x%x\n", caller, ready.value);
    return false;
}

bool reset_function(brenq_hw* hw) {
    const uint32_t control = brenq_read_register(hw, BRENQ_FUNCTION_CONTROL);
    // Writes the register back with only the reset bit added. The hardware clears that bit when it
    // has finished, which is what the poll waits for.
    brenq_write_register(hw, BRENQ_FUNCTION_CONTROL,
                         PutBits(control, BRENQ_FUNCTION_CONTROL_RESET, 1));
    // With 200 polls this allows about 200 ms on a real link and about 100 seconds on a simulated
    // one.
    const uint32_t pause = hw->simulated_link ? kSimulatedFunctionResetPauseMs : 1;
    const brenq_poll_result done = brenq_poll_register(
        hw, BRENQ_FUNCTION_CONTROL, BRENQ_FUNCTION_CONTROL_RESET, 0, kFunctionResetPolls, pause);
    return done.reached;
}

// ---- The quiet state

struct index_range {
    uint32_t first;
    uint32_t count;
};

index_range read_range(brenq_hw* hw, uint32_t offset, BIT_FIELD valid, BIT_FIELD first_field,
                       BIT_FIELD last_field) {
    const uint32_t value = brenq_read_register(hw, offset);
    const uint32_t first = GetBits(value, first_field);
    const uint32_t last = GetBits(value, last_field);
    // A range that is not valid or ends before it starts counts as empty. Without the comparison
    // the unsigned subtraction would wrap to a huge count. First 127 and last 128 give 2.
    return {first, GetBits(value, valid) != 0 && last >= first ? last - first + 1 : 0};
}

void write_each(brenq_hw* hw, uint32_t (*offset_of)(uint32_t), uint32_t count, uint32_t value) {
    for (uint32_t i = 0; i < count; ++i) brenq_write_register(hw, offset_of(i), value);
}

// Stops at 0 because a count of 0 or 1 would wrap, and write_each would then run far past the
// registers. A count of 4 leaves 2.
uint32_t all_but_two(uint32_t count) { return count < 2 ? 0 : count - 2; }

// Turns the causes and the interrupts off before it empties the lists. The first interrupt has
// registers of its own, apart from the indexed ones. For the VFs there is one first list for each
// VF, but the number of further lists comes from the counts register.
void silence_interrupts(brenq_hw* hw, uint32_t counts, uint32_t vf_count) {
    const uint32_t pf_interrupts = all_but_two(GetBits(counts, BRENQ_INTERRUPT_COUNTS_PF));
    const uint32_t vf_interrupts = all_but_two(GetBits(counts, BRENQ_INTERRUPT_COUNTS_VF));
    brenq_write_register(hw, BRENQ_FIRST_INTERRUPT_CAUSES, 0);
    write_each(hw, BRENQ_INTERRUPT_CONTROL, pf_interrupts, BRENQ_INTERRUPT_OFF);
    brenq_write_register(hw, BRENQ_FIRST_INTERRUPT_LIST, BRENQ_INTERRUPT_LIST_EMPTY);
    write_each(hw, BRENQ_INTERRUPT_LIST, pf_interrupts, BRENQ_INTERRUPT_LIST_EMPTY);
    write_each(hw, BRENQ_VF_FIRST_INTERRUPT_LIST, vf_count, BRENQ_INTERRUPT_LIST_EMPTY);
    write_each(hw, BRENQ_VF_INTERRUPT_LIST, vf_interrupts, BRENQ_INTERRUPT_LIST_EMPTY);
}

// Announces all queues first, so that one settling time serves them all instead of one for each
// queue. The announcement takes the number over the whole controller, the other registers count
// from the function's first queue: for queues 127 and 128 the announcements name 127 and 128, the
// disabling writes use 0 and 1.
void disable_queues(brenq_hw* hw, index_range queues) {
    for (uint32_t i = 0; i < queues.count; ++i) {
        brenq_set_absolute_tx_queue_predisable(hw, queues.first + i, false);
    }
    VekDelayMicroseconds(kPredisableSettleUs);
    for (uint32_t i = 0; i < queues.count; ++i) {
        brenq_write_register(hw, BRENQ_TX_QUEUE_INTERRUPT(i), 0);
        brenq_write_register(hw, BRENQ_TX_QUEUE_ENABLE(i), 0);
        brenq_write_register(hw, BRENQ_RX_QUEUE_INTERRUPT(i), 0);
        brenq_write_register(hw, BRENQ_RX_QUEUE_ENABLE(i), 0);
    }
    VekDelayMicroseconds(kQueueDisableSettleUs);
}

// ---- Receive control

// False when the register has to be accessed directly after all.
template <typename Command>
bool firmware_serves_rx_control(brenq_hw* hw, Command command) {
    // Only API 1 is judged by its minor version: 1.4 goes straight to the register, 2.0 uses the
    // command.
    if (hw->aq.api_major == 1 && hw->aq.api_minor < kRxControlApiMinor) return false;
    // Kept apart from the poll's own result, because the poll also stops on an error that
    // repeating will not cure.
    bool served = false;
    (void)VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kRxControlRepeats + 1, 1000, [&] {
        served = command() == BRENQ_SUCCESS;
        // Only BRENQ_AQ_RETVAL_AGAIN is worth another try. At most six commands are sent, the
        // first and five repeats, with pauses of 1 ms.
        return served || hw->aq.last_send_retval != BRENQ_AQ_RETVAL_AGAIN;
    });
    return served;
}

}  // namespace

brenq_status brenq_set_mac_type(brenq_hw* hw) {
    VekTraceEntry();
    const bool ours = hw->vendor_id == VEK_VENDOR_ID;
    // For another vendor mac_type keeps the value it had.
    if (ours) hw->mac_type = mac_type_of(hw->device_id);
    const brenq_status status = ours ? BRENQ_SUCCESS : BRENQ_UNSUPPORTED_DEVICE;
    brenq_trace("%s: brenq_set_mac_type found mac: %d, returns: %d\n", __func__, hw->mac_type,
                status);
    return status;
}

brenq_status brenq_init_shared_code(brenq_hw* hw) {
    VekTraceEntry();
    (void)brenq_set_mac_type(hw);
    // The type is checked, not the returned status, since an unknown device of the maker also
    // yields BRENQ_SUCCESS.
    if (hw->mac_type != BRENQ_MAC_DISCRETE && hw->mac_type != BRENQ_MAC_INTEGRATED) {
        return BRENQ_UNSUPPORTED_DEVICE;
    }
    hw->link.refresh = true;
    const brenq_status status = read_port_and_function(hw);
    if (status != BRENQ_SUCCESS) return status;
    hw->simulated_link = has_simulated_link(hw->device_id);
    // Set before brenq_init_nvm, so that the flag is in place from the first NVM access on.
    if (hw->mac_type == BRENQ_MAC_INTEGRATED) hw->flags |= BRENQ_FLAG_NVM_READ_BY_COMMAND;
    return brenq_init_nvm(hw);
}

brenq_poll_result brenq_poll_register(brenq_hw* hw, uint32_t offset, BIT_FIELD field, uint32_t bits,
                                      uint32_t polls, uint32_t pause_ms) {
    brenq_poll_result result{};
    // The pause is converted to microseconds in 32 bits, so pause_ms has to stay below 4,294,968.
    // The callback keeps the whole register, not just the field, so that callers can trace it or
    // test it more loosely after a timeout.
    result.reached = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, pause_ms * 1000, [&] {
        result.value = brenq_read_register(hw, offset);
        ++result.polls;
        return GetBits(result.value, field) == bits;
    });
    return result;
}

// The order matters: a global reset has to end and the firmware has to report ready before the
// function's own reset is requested. Each step that times out ends the call with
// BRENQ_RESET_INCOMPLETE, and the later steps are not tried.
brenq_status brenq_pf_reset(brenq_hw* hw) {
    if (hw->simulated_link) (void)VekPlayRegisterSteps(hw->adapter, kPrepareSimulatedReset);

    const brenq_poll_result global_reset = wait_for_global_reset(hw);
    if (!global_reset.reached) {
        brenq_trace("%s: Global reset polling failed to complete.\n", __func__);
        return BRENQ_RESET_INCOMPLETE;
    }
    if (!wait_for_firmware(hw, __func__)) return BRENQ_RESET_INCOMPLETE;

    // More than one read means that the first one found a global reset running. It has reset this
    // function too, so a second reset is left out. One read means that none was running.
    const bool was_reset_globally = global_reset.polls > 1;
    if (!was_reset_globally && !reset_function(hw)) {
        brenq_trace("%s: PF reset polling failed to complete.\n", __func__);
        return BRENQ_RESET_INCOMPLETE;
    }
    if (hw->simulated_link) VekDelayMilliseconds(kSimulatedResetSettleMs);
    return BRENQ_SUCCESS;
}

// Reads the counts and ranges before the first write. Interrupts go quiet before the queues, so
// that stopping the queues raises none. Without a valid queue range only the two settling times
// remain of the second step.
void brenq_quiesce_hw(brenq_hw* hw) {
    const uint32_t interrupt_counts = brenq_read_register(hw, BRENQ_INTERRUPT_COUNTS);
    const index_range queues = read_range(hw, BRENQ_PFLAN_QALLOC, BRENQ_PFLAN_QALLOC_VALID,
                                          BRENQ_PFLAN_QALLOC_FIRST, BRENQ_PFLAN_QALLOC_LAST);
    const index_range vfs = read_range(hw, BRENQ_VF_RANGE, BRENQ_VF_RANGE_VALID,
                                       BRENQ_VF_RANGE_FIRST, BRENQ_VF_RANGE_LAST);
    silence_interrupts(hw, interrupt_counts, vfs.count);
    disable_queues(hw, queues);
}

void brenq_set_absolute_tx_queue_predisable(brenq_hw* hw, uint32_t absolute_queue, bool enable) {
    // One register serves a group of queues, and the number within the group selects the queue.
    // With groups of 128, queue 130 is number 2 in register 1.
    const uint32_t offset = BRENQ_TX_PREDISABLE(absolute_queue / BRENQ_QUEUES_PER_PREDISABLE);
    uint32_t value = brenq_read_register(hw, offset);
    value = PutBits(value, BRENQ_TX_PREDISABLE_QUEUE, absolute_queue % BRENQ_QUEUES_PER_PREDISABLE);
    value = PutBits(value, enable ? BRENQ_TX_PREDISABLE_TAKE_BACK : BRENQ_TX_PREDISABLE_ASK, 1);
    brenq_write_register(hw, offset, value);
}

void brenq_set_tx_queue_predisable(brenq_hw* hw, uint32_t queue, bool enable) {
    // base_queue must have been filled in before. With a base of 64, queue 66 becomes 130.
    brenq_set_absolute_tx_queue_predisable(hw, hw->function_capabilities.base_queue + queue,
                                           enable);
}

// Done as far as possible, with no report of failure: without an enabled send queue, a controller
// with a real link is left as it is.
void brenq_leave_pxe_mode(brenq_hw* hw) {
    if (hw->simulated_link) {
        (void)VekPlayRegisterStep(hw->adapter, Update(BRENQ_PXE_MODE, BRENQ_PXE_MODE_LEAVE, 1));
    } else if (brenq_adminq_send_queue_enabled(hw)) {
        (void)brenq_aq_clear_pxe_mode(hw);
    }
}

brenq_status brenq_configure_hw(brenq_hw* hw) {
    const uint32_t pf = hw->pf_number;
    // Write replaces a whole register, Update changes only the named field. The function registers
    // are 4 bytes apart, so function 3 uses 0xC080C, 0xC0C0C and 0xC0B0C.
    const REGISTER_STEP defaults[] = {
        Write(BRENQ_RESET_CONTROL, kDefaultResetDelay),
        Write(FUNCTION_MAP_WITH_FLAG + 4 * pf, PutBits(pf, FUNCTION_MAP_FLAG, 1)),
        Write(FUNCTION_MAP + 4 * pf, pf),
        Write(FUNCTION_ENABLE + 4 * pf, PutBits(0u, FUNCTION_ENABLE_ON, 1)),
        Update(FIRST_SETUP, SETUP_MODE, 1),
        Update(SECOND_SETUP, SETUP_MODE, 1),
    };
    if (VekPlayRegisterSteps(hw->adapter, defaults) != VEK_SUCCESS) return BRENQ_FAILED;
    if (hw->mac_type >= BRENQ_MAC_INTEGRATED) return BRENQ_SUCCESS;

    const uint32_t nvm = brenq_read_register(hw, BRENQ_NVM_STATUS);
    // Both bits are needed. The defaults above have already been written by then and stay written
    // when this fails.
    if (GetBits(nvm, BRENQ_NVM_STATUS_PRESENT) == 0 || GetBits(nvm, BRENQ_NVM_STATUS_LOADED) == 0) {
        brenq_trace("%s: NVM Autoload failed : Error Configuring HW\n", __func__);
        return BRENQ_FAILED;
    }
    // Goes through the receive-control path, so new enough firmware gets a command instead of a
    // register write.
    brenq_write_rx_control(hw, BRENQ_RECEIVE_CONTROL, kDefaultReceiveControl);
    return BRENQ_SUCCESS;
}

uint32_t brenq_read_rx_control(brenq_hw* hw, uint32_t offset) {
    uint32_t value = 0;
    const auto command = [&] { return brenq_aq_read_rx_control(hw, offset, &value); };
    // The command fills in `value` while the condition is evaluated, so it is set by the time it
    // is returned. After a failure it is ignored and the register is read.
    return firmware_serves_rx_control(hw, command) ? value : brenq_read_register(hw, offset);
}

void brenq_write_rx_control(brenq_hw* hw, uint32_t offset, uint32_t value) {
    const auto command = [&] { return brenq_aq_write_rx_control(hw, offset, value); };
    if (!firmware_serves_rx_control(hw, command)) brenq_write_register(hw, offset, value);
}

bool brenq_api_is_at_least(const brenq_hw* hw, uint16_t major, uint16_t minor) {
    return hw->aq.api_major > major || (hw->aq.api_major == major && hw->aq.api_minor >= minor);
}

// The division drops the remainder: 0 stays 0, 1 and 512 give 512, 513 gives 1024.
uint64_t brenq_align_512(uint64_t size) { return (size + 511) / 512 * 512; }

uint64_t brenq_lan_hmc_total_size(uint32_t tx_contexts, uint32_t rx_contexts,
                                  uint32_t fcoe_contexts, uint32_t fcoe_filters) {
    // Each kind is rounded up on its own, not the sum. 5 transmit contexts take 640 bytes and 17
    // receive contexts 544, so together they need 1024 + 1024, not 1184 rounded up to 1536.
    return brenq_align_512(tx_contexts * kTxContextBytes) +
           brenq_align_512(rx_contexts * kRxContextBytes) +
           brenq_align_512(fcoe_contexts * kFcoeObjectBytes) +
           brenq_align_512(fcoe_filters * kFcoeObjectBytes);
}
