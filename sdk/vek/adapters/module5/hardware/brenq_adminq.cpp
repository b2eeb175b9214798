#include "module5/hardware/brenq_adminq.h"

#include <algorithm>
#include <cstring>

#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "traffic/dma_copy.h"
#include "vek/device.h"
#include "vek/os.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kDmaAlignment = 4096;
constexpr uint32_t kSendPolls = 250;
constexpr uint32_t kSlowBoardSendPolls = 40'000;
constexpr uint32_t kSimulatedPostDelayMs = 10;
constexpr uint32_t kVersionAttempts = 10;
constexpr uint32_t kVersionPauseMs = 100;
constexpr uint32_t kDisableDelayMs = 2;
constexpr uint32_t kRingTries = 2;
constexpr uint32_t kOemVersionWord = 0x83;  // in the OEM block; the high half comes first

constexpr brenq_adminq_registers kVfSendRegisters = {
    .head = 0x6400, .tail = 0x8400, .length = 0x6800, .base_high = 0x7800, .base_low = 0x7C00};
constexpr brenq_adminq_registers kVfReceiveRegisters = {
    .head = 0x7400, .tail = 0x7000, .length = 0x8000, .base_high = 0x6000, .base_low = 0x6C00};

// ---- Slots

brenq_aq_desc* slot_address(const brenq_adminq_ring& ring, uint32_t slot) {
    return static_cast<brenq_aq_desc*>(ring.descriptors.address) + slot;
}

bool read_slot(const brenq_adminq_ring& ring, uint32_t slot, brenq_aq_desc* desc) {
    return _VekCopyFromDma(desc, slot_address(ring, slot), sizeof *desc);
}

bool write_slot(const brenq_adminq_ring& ring, uint32_t slot, const brenq_aq_desc& desc) {
    return _VekCopyToDma(slot_address(ring, slot), &desc, sizeof desc);
}

brenq_aq_cmd_details& slot_details(const brenq_adminq_ring& ring, uint32_t slot) {
    return static_cast<brenq_aq_cmd_details*>(ring.details.address)[slot];
}

uint16_t slot_after(const brenq_adminq_ring& ring, uint16_t slot) {
    return slot + 1 == ring.count ? 0 : slot + 1;
}

uint32_t buffer_count(const brenq_adminq_ring& ring) {
    return ring.buffer_records.size / sizeof(brenq_dma_mem);
}

void attach_buffer(brenq_aq_desc* desc, const brenq_dma_mem& buffer, uint64_t length) {
    desc->datalen = static_cast<uint16_t>(length);
    desc->addr_high = static_cast<uint32_t>(buffer.physical >> 32);
    desc->addr_low = static_cast<uint32_t>(buffer.physical);
}

// An event overwrites the buffer's address, so a slot must be armed before each use.
void arm_receive_slot(const brenq_adminq_ring& ring, uint32_t slot) {
    const brenq_dma_mem& buffer = ring.buffers[slot];
    brenq_aq_desc desc{};
    desc.flags = brenq_aq_buffer_flags(BRENQ_FROM_FIRMWARE, buffer.size);
    attach_buffer(&desc, buffer, buffer.size);
    (void)write_slot(ring, slot, desc);
}

void arm_receive_ring(const brenq_adminq_ring& ring) {
    for (uint32_t slot = 0; slot < buffer_count(ring); ++slot) arm_receive_slot(ring, slot);
}

// ---- Memory and registers of a ring

brenq_status alloc_descriptors(brenq_hw* hw, brenq_adminq_ring* ring, uint32_t entries) {
    return brenq_alloc_dma_mem(hw, &ring->descriptors, 0, entries * sizeof(brenq_aq_desc),
                               kDmaAlignment);
}

void free_ring(brenq_hw* hw, brenq_adminq_ring* ring) {
    (void)brenq_free_virt_mem(hw, &ring->details);
    (void)brenq_free_dma_mem(hw, &ring->descriptors);
}

void free_buffers(brenq_hw* hw, brenq_adminq_ring* ring) {
    for (uint32_t slot = 0; slot < buffer_count(*ring); ++slot) {
        (void)brenq_free_dma_mem(hw, &ring->buffers[slot]);
    }
    (void)brenq_free_virt_mem(hw, &ring->buffer_records);
    ring->buffers = nullptr;
}

brenq_status alloc_buffers(brenq_hw* hw, brenq_adminq_ring* ring, uint32_t entries, uint32_t size) {
    brenq_status status =
        brenq_alloc_virt_mem(hw, &ring->buffer_records, entries * sizeof(brenq_dma_mem));
    if (status != BRENQ_SUCCESS) return status;
    ring->buffers = static_cast<brenq_dma_mem*>(ring->buffer_records.address);
    for (uint32_t slot = 0; slot < entries && status == BRENQ_SUCCESS; ++slot) {
        status = brenq_alloc_dma_mem(hw, &ring->buffers[slot], 0, size, kDmaAlignment);
    }
    if (status != BRENQ_SUCCESS) free_buffers(hw, ring);
    return status;
}

void write_ring_registers(brenq_hw* hw, const brenq_adminq_registers& registers, uint32_t length,
                          uint64_t base) {
    brenq_write_register(hw, registers.head, 0);
    brenq_write_register(hw, registers.tail, 0);
    brenq_write_register(hw, registers.length, length);
    brenq_write_register(hw, registers.base_low, static_cast<uint32_t>(base));
    brenq_write_register(hw, registers.base_high, static_cast<uint32_t>(base >> 32));
}

bool reads_back(brenq_hw* hw, uint32_t offset, uint64_t value) {
    uint32_t found = 0;
    return brenq_read_confirmed(hw, offset, &found) == BRENQ_SUCCESS &&
           found == static_cast<uint32_t>(value);
}

// With half an address the firmware would use memory that is not ours, so a ring that lost one is
// programmed again. After that only the low half decides; the other need not read back.
brenq_status program_ring(brenq_hw* hw, const brenq_adminq_ring& ring, uint32_t entries,
                          uint32_t tail) {
    const brenq_adminq_registers& registers = ring.registers;
    const uint64_t base = ring.descriptors.physical;
    bool has_low = false;
    bool has_high = false;
    for (uint32_t made = 0; made < kRingTries && !(has_low && has_high); ++made) {
        write_ring_registers(hw, registers, PutBits(entries, BRENQ_AQ_LENGTH_ENABLE, 1), base);
        if (tail != 0) brenq_write_register(hw, registers.tail, tail);
        has_low = reads_back(hw, registers.base_low, base);
        has_high = reads_back(hw, registers.base_high, base >> 32);
    }
    if (has_low) return BRENQ_SUCCESS;
    brenq_write_register(hw, registers.length, 0);
    return BRENQ_AQ_FAILED;
}

// The registers go first: the firmware must let go of the memory. Those of the tools queue may
// belong to another agent by now, which only the module can tell.
void take_ring_down(brenq_hw* hw, brenq_adminq_ring* ring) {
    if (!hw->aq.tools_queue) write_ring_registers(hw, ring->registers, 0, 0);
    ring->count = 0;
    free_buffers(hw, ring);
    free_ring(hw, ring);
}

// ---- Start and stop

struct ring_steps {
    brenq_status (*alloc_ring)(brenq_hw* hw);
    brenq_status (*alloc_buffers)(brenq_hw* hw);
    brenq_status (*program)(brenq_hw* hw);
};

constexpr ring_steps kSendSteps = {
    brenq_adminq_alloc_send_ring,
    brenq_adminq_alloc_send_buffers,
    brenq_adminq_program_send_queue,
};
constexpr ring_steps kReceiveSteps = {
    brenq_adminq_alloc_receive_ring,
    brenq_adminq_alloc_receive_buffers,
    brenq_adminq_program_receive_queue,
};

void rewind_ring(brenq_adminq_ring* ring) {
    ring->next_to_use = 0;
    ring->next_to_clean = 0;
}

brenq_status start_ring(brenq_hw* hw, brenq_adminq_ring* ring, uint16_t entries,
                        uint16_t buffer_size, const ring_steps& steps) {
    if (ring->count != 0) return BRENQ_WRONG_STATE;
    if (entries == 0 || buffer_size == 0) return BRENQ_BAD_CONFIGURATION;
    rewind_ring(ring);

    brenq_status status = steps.alloc_ring(hw);
    if (status != BRENQ_SUCCESS) return status;
    status = steps.alloc_buffers(hw);
    if (status != BRENQ_SUCCESS) {
        free_ring(hw, ring);
        return status;
    }
    status = steps.program(hw);
    if (status != BRENQ_SUCCESS) {
        take_ring_down(hw, ring);
        return status;
    }
    ring->count = entries;
    return BRENQ_SUCCESS;
}

brenq_status stop_ring(brenq_hw* hw, brenq_adminq_ring* ring, brenq_lock* lock) {
    brenq_acquire_lock(lock);
    const bool running = ring->count != 0;
    if (running) take_ring_down(hw, ring);
    brenq_release_lock(lock);
    return running ? BRENQ_SUCCESS : BRENQ_WRONG_STATE;
}

void destroy_locks(brenq_hw* hw) {
    brenq_destroy_lock(&hw->aq.send_lock);
    brenq_destroy_lock(&hw->aq.receive_lock);
}

bool has_slow_firmware(uint16_t device_id) {
    return device_id == VEK_DEVICE_R862_B2 || device_id == VEK_DEVICE_R863_B1 ||
           device_id == VEK_DEVICE_F0A3;
}

// A firmware that is still starting misses the ring, which is therefore programmed again.
brenq_status query_firmware_version(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    for (uint32_t attempt = 0; attempt < kVersionAttempts; ++attempt) {
        const brenq_status status =
            brenq_aq_get_firmware_version(hw, &aq.firmware_build, &aq.firmware_major,
                                          &aq.firmware_minor, &aq.api_major, &aq.api_minor);
        if (status != BRENQ_AQ_TIMEOUT) return status;
        VekDelayMilliseconds(kVersionPauseMs);
        (void)brenq_adminq_reprogram(hw);
    }
    return BRENQ_AQ_TIMEOUT;
}

uint32_t nvm_word_or_zero(brenq_hw* hw, uint16_t word) {
    uint16_t value = 0;
    return brenq_read_nvm_word(hw, word, &value) == BRENQ_SUCCESS ? value : 0;
}

uint32_t read_oem_version(brenq_hw* hw) {
    uint16_t block = 0;
    if (brenq_read_nvm_word(hw, BRENQ_NVM_WORD_OEM_POINTER, &block) != BRENQ_SUCCESS) return 0;
    const uint32_t word = block + kOemVersionWord;
    if (word + 1 > UINT16_MAX) return 0;  // an erased pointer
    const uint32_t high = nvm_word_or_zero(hw, word);
    return high << 16 | nvm_word_or_zero(hw, word + 1);
}

void read_nvm_versions(brenq_hw* hw) {
    hw->nvm.version = nvm_word_or_zero(hw, BRENQ_NVM_WORD_VERSION);
    const uint32_t track_id_low = nvm_word_or_zero(hw, BRENQ_NVM_WORD_TRACK_ID_LOW);
    hw->nvm.track_id = nvm_word_or_zero(hw, BRENQ_NVM_WORD_TRACK_ID_HIGH) << 16 | track_id_low;
    hw->nvm.oem_version = read_oem_version(hw);
}

brenq_status start_rings_and_greet_firmware(brenq_hw* hw) {
    brenq_status status = brenq_adminq_start_send_queue(hw);
    if (status != BRENQ_SUCCESS) return status;
    status = brenq_adminq_start_receive_queue(hw);
    if (status != BRENQ_SUCCESS) return status;
    status = query_firmware_version(hw);
    if (status != BRENQ_SUCCESS) return status;

    read_nvm_versions(hw);
    if (!hw->aq.accept_newer_api && hw->aq.api_major > BRENQ_API_MAJOR) return BRENQ_API_TOO_NEW;
    (void)brenq_aq_release_resource(hw, BRENQ_RESOURCE_NVM, 0);
    return BRENQ_SUCCESS;
}

// ---- Sending

// The buffer of a command: what goes out, and where the firmware's version of it goes, if anywhere.
struct payload {
    const void* data;
    void* reply;
    uint64_t size;
};

void apply_details(brenq_aq_desc* desc, const brenq_aq_cmd_details& details) {
    if (details.cookie != 0) {
        desc->cookie_high = static_cast<uint32_t>(details.cookie >> 32);
        desc->cookie_low = static_cast<uint32_t>(details.cookie);
    }
    desc->flags = (desc->flags & ~details.flags_to_clear) | details.flags_to_set;
}

brenq_status check_send_ring(brenq_hw* hw) {
    const brenq_adminq_ring& ring = hw->aq.send;
    if (ring.count == 0) {
        brenq_trace("AQTX: Admin queue not initialized.\n");
        return BRENQ_QUEUE_UNUSABLE;
    }
    const uint32_t head = brenq_read_register(hw, ring.registers.head);
    if (head >= ring.count) {
        brenq_trace("AQTX: head overrun at %d\n", head);
        return BRENQ_QUEUE_UNUSABLE;
    }
    return BRENQ_SUCCESS;
}

brenq_status check_command(brenq_hw* hw, const payload& buffer,
                           const brenq_aq_cmd_details& details) {
    if (buffer.size > hw->aq.send_buffer_size) {
        brenq_trace("AQTX: Invalid buffer size: %d.\n", static_cast<uint32_t>(buffer.size));
        return BRENQ_TOO_LARGE;
    }
    if (details.postpone && !details.asynchronous) {
        brenq_trace("AQTX: Async flag not set along with postpone flag");
        return BRENQ_BAD_PARAMETER;
    }
    if (brenq_adminq_reclaim_send_ring(hw) == 0) {
        brenq_trace("AQTX: Error queue is full.\n");
        return BRENQ_AQ_FULL;
    }
    return BRENQ_SUCCESS;
}

// False: the slot could not be filled, and the firmware is not told of it.
bool post(brenq_hw* hw, brenq_aq_desc desc, const payload& buffer,
          const brenq_aq_cmd_details& details) {
    brenq_adminq_ring& ring = hw->aq.send;
    const uint16_t slot = ring.next_to_use;
    slot_details(ring, slot) = details;
    if (buffer.data != nullptr) {
        const brenq_dma_mem& dma = ring.buffers[slot];
        if (!_VekCopyToDma(dma.address, buffer.data, buffer.size)) return false;
        attach_buffer(&desc, dma, buffer.size);
    }
    if (!write_slot(ring, slot, desc)) return false;

    brenq_trace("AQTX: desc and buffer:\n");
    brenq_dump_aq_descriptor(hw, BRENQ_DEBUG_DESCRIPTORS, &desc, buffer.data, buffer.size);
    if (hw->simulated_link) VekDelayMilliseconds(kSimulatedPostDelayMs);

    ring.next_to_use = slot_after(ring, slot);
    if (!details.postpone) brenq_write_register(hw, ring.registers.tail, ring.next_to_use);
    return true;
}

// Behind the last slot the head is 0, which is also what a reset and a lost request make of it.
bool is_done(brenq_hw* hw) {
    if (!brenq_adminq_send_done(hw)) return false;
    if (hw->aq.send.next_to_use != 0) return true;
    return brenq_adminq_send_queue_enabled(hw) && brenq_adminq_send_done(hw);
}

bool is_done_within(brenq_hw* hw, uint32_t milliseconds) {
    return VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, uint64_t{milliseconds} + 1, 1000,
                   [&] { return is_done(hw); });
}

brenq_status take_result(brenq_hw* hw, uint16_t slot, brenq_aq_desc* desc, const payload& buffer) {
    const brenq_adminq_ring& ring = hw->aq.send;
    if (!read_slot(ring, slot, desc) ||
        !_VekCopyFromDma(buffer.reply, ring.buffers[slot].address, buffer.size)) {
        return BRENQ_AQ_FAILED;
    }
    if (desc->retval != 0) brenq_trace("AQTX: Command completed with error 0x%X.\n", desc->retval);
    hw->aq.last_send_retval = brenq_aq_result(*desc);
    return hw->aq.last_send_retval == 0 ? BRENQ_SUCCESS : BRENQ_AQ_FAILED;
}

brenq_status run_command(brenq_hw* hw, brenq_aq_desc* desc, const payload& buffer,
                         const brenq_aq_cmd_details& details) {
    hw->aq.last_send_retval = 0;
    brenq_status status = check_send_ring(hw);
    if (status != BRENQ_SUCCESS) return status;
    apply_details(desc, details);
    status = check_command(hw, buffer, details);
    if (status != BRENQ_SUCCESS) return status;

    const uint16_t slot = hw->aq.send.next_to_use;
    if (!post(hw, *desc, buffer, details)) return BRENQ_AQ_FAILED;
    const bool completed = is_done_within(hw, details.asynchronous ? 0 : hw->aq.send_timeout);
    if (completed) status = take_result(hw, slot, desc, buffer);

    brenq_trace("AQTX: desc and buffer writeback:\n");
    brenq_dump_aq_descriptor(hw, BRENQ_DEBUG_DESCRIPTORS, desc, buffer.data, buffer.size);
    if (details.writeback != nullptr) (void)read_slot(hw->aq.send, slot, details.writeback);
    if (completed || details.asynchronous) return status;
    brenq_trace("AQTX: Writeback timeout.\n");
    return BRENQ_AQ_TIMEOUT;
}

brenq_status send_through_ring(brenq_hw* hw, brenq_aq_desc* desc, const payload& buffer,
                               const brenq_aq_cmd_details* details) {
    brenq_acquire_lock(&hw->aq.send_lock);
    const brenq_status status =
        run_command(hw, desc, buffer, details != nullptr ? *details : brenq_aq_cmd_details{});
    brenq_release_lock(&hw->aq.send_lock);
    return status;
}

brenq_status send_through_base_driver(brenq_hw* hw, brenq_aq_desc* desc, const payload& buffer) {
    if (buffer.size > UINT16_MAX) return BRENQ_TOO_LARGE;
    if (buffer.data == buffer.reply || buffer.size == 0) {
        return brenq_pass_to_base_driver(hw, desc, buffer.reply, buffer.size);
    }
    // The answer always comes back in place, so constant data go as a copy.
    brenq_virt_mem copy{};
    brenq_status status = brenq_alloc_virt_mem(hw, &copy, buffer.size);
    if (status != BRENQ_SUCCESS) return status;
    std::memcpy(copy.address, buffer.data, buffer.size);
    status = brenq_pass_to_base_driver(hw, desc, copy.address, buffer.size);
    (void)brenq_free_virt_mem(hw, &copy);
    return status;
}

brenq_status send(brenq_hw* hw, brenq_aq_desc* desc, const payload& buffer,
                  const brenq_aq_cmd_details* details) {
    if (VekIsDriverlessMode()) return send_through_base_driver(hw, desc, buffer);
    return send_through_ring(hw, desc, buffer, details);
}

// ---- Receiving

bool copy_event(const brenq_adminq_ring& ring, uint16_t slot, brenq_arq_event* event) {
    const brenq_dma_mem& buffer = ring.buffers[slot];
    if (!read_slot(ring, slot, &event->desc)) return false;
    event->message_length =
        std::min({event->desc.datalen, event->buffer_length, static_cast<uint16_t>(buffer.size)});
    return _VekCopyFromDma(event->buffer, buffer.address, event->message_length);
}

brenq_status deliver_event(brenq_hw* hw, brenq_arq_event* event) {
    brenq_adminq_ring& ring = hw->aq.receive;
    const uint16_t slot = ring.next_to_clean;
    if (!copy_event(ring, slot, event)) {  // it stays for the next call
        event->desc = {};
        event->message_length = 0;
        return BRENQ_AQ_FAILED;
    }
    const bool failed = (event->desc.flags & BRENQ_AQ_FLAG_ERROR) != 0;
    if (failed) {
        hw->aq.last_receive_retval = event->desc.retval;
        brenq_trace("AQRX: Event received with error 0x%X.\n", event->desc.retval);
    } else if (event->desc.opcode == BRENQ_AQ_GET_LINK_INFO) {
        hw->link.changed = true;  // who waits for another event drops this one
    }
    brenq_trace("AQRX: desc and buffer:\n");
    brenq_dump_aq_descriptor(hw, BRENQ_DEBUG_DESCRIPTORS, &event->desc, event->buffer,
                             event->message_length);

    arm_receive_slot(ring, slot);
    brenq_write_register(hw, ring.registers.tail, slot);
    ring.next_to_clean = slot_after(ring, slot);
    return failed ? BRENQ_AQ_FAILED : BRENQ_SUCCESS;
}

brenq_status receive(brenq_hw* hw, brenq_arq_event* event, uint16_t* pending) {
    brenq_adminq_ring& ring = hw->aq.receive;
    event->desc = {};
    event->message_length = 0;
    if (ring.count == 0) {
        brenq_trace("AQRX: Admin queue not initialized.\n");
        return BRENQ_QUEUE_UNUSABLE;
    }
    // After an event that never came, each later one would be looked for behind its slot.
    uint32_t state = 0;
    if (brenq_read_confirmed(hw, ring.registers.head, &state) != BRENQ_SUCCESS) {
        return BRENQ_QUEUE_UNUSABLE;
    }
    const uint16_t head = GetBits(state, BRENQ_AQ_RECEIVE_HEAD_SLOT);
    if (head >= ring.count) return BRENQ_QUEUE_UNUSABLE;

    brenq_status status = BRENQ_AQ_NO_EVENT;
    if (head != ring.next_to_clean) {
        status = deliver_event(hw, event);
        ring.next_to_use = head;
    }
    if (pending != nullptr) *pending = (ring.count + head - ring.next_to_clean) % ring.count;
    return status;
}

// ---- The trace

void dump_buffer(const uint8_t* bytes, uint32_t length) {
    constexpr uint32_t kLineBytes = 16;
    brenq_trace("AQ CMD Buffer:\n");
    for (uint32_t offset = 0; offset < length; offset += kLineBytes) {
        char line[2 * kLineBytes + 1];
        for (uint32_t i = 0; i < kLineBytes; ++i) {
            const uint8_t byte = offset + i < length ? bytes[offset + i] : 0;
            FormatText(line + 2 * i, sizeof line - 2 * i, "%02X", byte);
        }
        brenq_trace("\t0x%04X  %s\n", offset, line);
    }
}

}  // namespace

void brenq_adminq_select_registers(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    if (hw->mac_type == BRENQ_MAC_DISCRETE_VF || hw->mac_type == BRENQ_MAC_INTEGRATED_VF) {
        aq.send.registers = kVfSendRegisters;
        aq.receive.registers = kVfReceiveRegisters;
        return;
    }
    const uint32_t set = aq.tools_queue ? BRENQ_TOOLS_QUEUE : 0;
    aq.send.registers = {
        .head = BRENQ_AQ_SEND_HEAD + set,
        .tail = BRENQ_AQ_SEND_TAIL + set,
        .length = BRENQ_AQ_SEND_LENGTH + set,
        .base_high = BRENQ_AQ_SEND_BASE_HIGH + set,
        .base_low = BRENQ_AQ_SEND_BASE_LOW + set,
    };
    aq.receive.registers = {
        .head = BRENQ_AQ_RECEIVE_HEAD + set,
        .tail = BRENQ_AQ_RECEIVE_TAIL + set,
        .length = BRENQ_AQ_RECEIVE_LENGTH + set,
        .base_high = BRENQ_AQ_RECEIVE_BASE_HIGH + set,
        .base_low = BRENQ_AQ_RECEIVE_BASE_LOW + set,
    };
}

brenq_status brenq_adminq_alloc_send_ring(brenq_hw* hw) {
    brenq_adminq_ring* ring = &hw->aq.send;
    const uint32_t entries = hw->aq.send_entries;
    brenq_status status = alloc_descriptors(hw, ring, entries);
    if (status != BRENQ_SUCCESS) return status;
    status = brenq_alloc_virt_mem(hw, &ring->details, entries * sizeof(brenq_aq_cmd_details));
    if (status != BRENQ_SUCCESS) free_ring(hw, ring);
    return status;
}

brenq_status brenq_adminq_alloc_receive_ring(brenq_hw* hw) {
    return alloc_descriptors(hw, &hw->aq.receive, hw->aq.receive_entries);
}

brenq_status brenq_adminq_alloc_send_buffers(brenq_hw* hw) {
    return alloc_buffers(hw, &hw->aq.send, hw->aq.send_entries, hw->aq.send_buffer_size);
}

brenq_status brenq_adminq_alloc_receive_buffers(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    const brenq_status status =
        alloc_buffers(hw, &aq.receive, aq.receive_entries, aq.receive_buffer_size);
    if (status == BRENQ_SUCCESS) arm_receive_ring(aq.receive);
    return status;
}

void brenq_adminq_free_send_ring(brenq_hw* hw) { free_ring(hw, &hw->aq.send); }

void brenq_adminq_free_receive_ring(brenq_hw* hw) { free_ring(hw, &hw->aq.receive); }

void brenq_adminq_free_send_buffers(brenq_hw* hw) { free_buffers(hw, &hw->aq.send); }

void brenq_adminq_free_receive_buffers(brenq_hw* hw) { free_buffers(hw, &hw->aq.receive); }

brenq_status brenq_adminq_program_send_queue(brenq_hw* hw) {
    return program_ring(hw, hw->aq.send, hw->aq.send_entries, 0);
}

brenq_status brenq_adminq_program_receive_queue(brenq_hw* hw) {
    const uint32_t entries = hw->aq.receive_entries;
    return program_ring(hw, hw->aq.receive, entries, entries - 1);  // with all buffers
}

brenq_status brenq_adminq_start_send_queue(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    return start_ring(hw, &aq.send, aq.send_entries, aq.send_buffer_size, kSendSteps);
}

brenq_status brenq_adminq_start_receive_queue(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    return start_ring(hw, &aq.receive, aq.receive_entries, aq.receive_buffer_size, kReceiveSteps);
}

brenq_status brenq_adminq_stop_send_queue(brenq_hw* hw) {
    return stop_ring(hw, &hw->aq.send, &hw->aq.send_lock);
}

brenq_status brenq_adminq_stop_receive_queue(brenq_hw* hw) {
    return stop_ring(hw, &hw->aq.receive, &hw->aq.receive_lock);
}

brenq_status brenq_adminq_start(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    if (aq.send.count != 0 || aq.receive.count != 0) return BRENQ_WRONG_STATE;
    if (aq.receive_entries == 0 || aq.send_entries == 0 || aq.receive_buffer_size == 0 ||
        aq.send_buffer_size == 0) {
        return BRENQ_BAD_CONFIGURATION;
    }
    brenq_init_lock(&aq.send_lock);
    brenq_init_lock(&aq.receive_lock);
    brenq_adminq_select_registers(hw);
    aq.send_timeout = has_slow_firmware(hw->device_id) ? kSlowBoardSendPolls : kSendPolls;

    const brenq_status status = start_rings_and_greet_firmware(hw);
    if (status == BRENQ_SUCCESS) return BRENQ_SUCCESS;
    (void)brenq_adminq_stop_receive_queue(hw);
    (void)brenq_adminq_stop_send_queue(hw);
    destroy_locks(hw);
    return status;
}

brenq_status brenq_adminq_stop(brenq_hw* hw) {
    if (!hw->aq.tools_queue && brenq_adminq_send_queue_enabled(hw)) {
        (void)brenq_aq_announce_shutdown(hw, true);
    }
    (void)brenq_adminq_stop_send_queue(hw);
    (void)brenq_adminq_stop_receive_queue(hw);
    destroy_locks(hw);
    return BRENQ_SUCCESS;
}

brenq_status brenq_adminq_reprogram(brenq_hw* hw) {
    brenq_adminq_info& aq = hw->aq;
    if (aq.send.count == 0 || aq.receive.count == 0) return BRENQ_QUEUE_UNUSABLE;
    rewind_ring(&aq.send);
    rewind_ring(&aq.receive);
    arm_receive_ring(aq.receive);
    const brenq_status status = brenq_adminq_program_send_queue(hw);
    return status != BRENQ_SUCCESS ? status : brenq_adminq_program_receive_queue(hw);
}

void brenq_adminq_disable(brenq_hw* hw) {
    if (hw->aq.send.registers.length == 0) return;  // never started: no registers are selected
    brenq_write_register(hw, hw->aq.send.registers.length, 0);
    brenq_write_register(hw, hw->aq.receive.registers.length, 0);
    VekDelayMilliseconds(kDisableDelayMs);
}

bool brenq_adminq_send_queue_enabled(brenq_hw* hw) {
    const uint32_t length = hw->aq.send.registers.length;
    return length != 0 && GetBits(brenq_read_register(hw, length), BRENQ_AQ_LENGTH_ENABLE) != 0;
}

bool brenq_adminq_send_done(brenq_hw* hw) {
    return brenq_read_register(hw, hw->aq.send.registers.head) == hw->aq.send.next_to_use;
}

uint16_t brenq_adminq_reclaim_send_ring(brenq_hw* hw) {
    brenq_adminq_ring& ring = hw->aq.send;
    if (ring.count == 0) return 0;
    const uint32_t head = brenq_read_register(hw, ring.registers.head);
    while (head < ring.count && ring.next_to_clean != head) {
        const uint16_t slot = ring.next_to_clean;
        brenq_trace("ntc %d head %d.\n", slot, head);
        brenq_aq_cmd_details& details = slot_details(ring, slot);
        if (details.callback != nullptr) {
            brenq_aq_desc desc{};
            (void)read_slot(ring, slot, &desc);
            details.callback(hw, &desc);
        }
        brenq_set_memory(slot_address(ring, slot), 0, sizeof(brenq_aq_desc), BRENQ_DMA_MEMORY);
        details = {};
        ring.next_to_clean = slot_after(ring, slot);
    }
    // One slot always stays empty, or a full ring would look like an empty one.
    return (ring.count + ring.next_to_clean - ring.next_to_use - 1) % ring.count;
}

brenq_status brenq_adminq_post_command(brenq_hw* hw, brenq_aq_desc* desc, void* buffer,
                                       uint16_t size, const brenq_aq_cmd_details* details) {
    return send_through_ring(hw, desc, {buffer, buffer, size}, details);
}

brenq_status brenq_send_aq_command(brenq_hw* hw, brenq_aq_desc* desc, void* buffer, uint16_t size,
                                   const brenq_aq_cmd_details* details) {
    return send(hw, desc, {buffer, buffer, size}, details);
}

brenq_status brenq_aq_send(brenq_hw* hw, brenq_aq_desc* desc, const brenq_aq_cmd_details* details) {
    return brenq_send_aq_command(hw, desc, nullptr, 0, details);
}

brenq_status brenq_aq_send_buffer(brenq_hw* hw, brenq_aq_desc* desc, brenq_aq_direction direction,
                                  void* buffer, uint64_t size,
                                  const brenq_aq_cmd_details* details) {
    desc->flags |= brenq_aq_buffer_flags(direction, size);
    return send(hw, desc, {buffer, buffer, size}, details);
}

brenq_status brenq_aq_send_data(brenq_hw* hw, brenq_aq_desc* desc, const void* data, uint64_t size,
                                const brenq_aq_cmd_details* details) {
    desc->flags |= brenq_aq_buffer_flags(BRENQ_TO_FIRMWARE, size);
    return send(hw, desc, {data, nullptr, size}, details);
}

brenq_status brenq_aq_execute(brenq_hw* hw, uint16_t opcode,
                              std::initializer_list<brenq_aq_parameter> parameters,
                              const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(opcode, parameters);
    return brenq_aq_send(hw, &desc, details);
}

brenq_status brenq_arq_receive_element(brenq_hw* hw, brenq_arq_event* event, uint16_t* pending) {
    brenq_acquire_lock(&hw->aq.receive_lock);
    const brenq_status status = receive(hw, event, pending);
    brenq_release_lock(&hw->aq.receive_lock);
    return status;
}

void brenq_arq_drain(brenq_hw* hw) {
    uint16_t pending = 1;
    for (uint32_t taken = 0; pending != 0 && taken <= hw->aq.receive_entries; ++taken) {
        brenq_arq_event event{};
        if (brenq_arq_receive_element(hw, &event, &pending) != BRENQ_SUCCESS) break;
    }
}

void brenq_arq_make_room(brenq_hw* hw) {
    const brenq_adminq_ring& ring = hw->aq.receive;
    if (ring.count == 0) return;
    const uint32_t state = brenq_read_register(hw, ring.registers.head);
    const uint32_t head = GetBits(state, BRENQ_AQ_RECEIVE_HEAD_SLOT);
    const uint32_t waiting = (ring.count + head - ring.next_to_clean) % ring.count;
    if (2 * waiting >= ring.count) brenq_arq_drain(hw);
}

void brenq_dump_aq_descriptor(brenq_hw* hw, uint32_t mask, const brenq_aq_desc* desc,
                              const void* buffer, uint16_t buffer_length) {
    if ((mask & hw->debug_mask) == 0 || !VekIsTraceEnabled(VEK_TRACE_HARDWARE_CODE)) return;
    brenq_trace("AQ CMD: opcode 0x%04X, flags 0x%04X, datalen 0x%04X, retval 0x%04X\n",
                desc->opcode, desc->flags, desc->datalen, desc->retval);
    brenq_trace("\tcookie (h,l) 0x%08X 0x%08X\n", desc->cookie_high, desc->cookie_low);
    brenq_trace("\tparam (0,1)  0x%08X 0x%08X\n", desc->param0, desc->param1);
    brenq_trace("\taddr (h,l)   0x%08X 0x%08X\n", desc->addr_high, desc->addr_low);
    if (buffer == nullptr || desc->datalen == 0) return;
    dump_buffer(static_cast<const uint8_t*>(buffer), std::min(desc->datalen, buffer_length));
}
