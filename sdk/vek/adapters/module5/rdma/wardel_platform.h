// What the RDMA code needs of the library: registers, memory that the engine shares, the trace.
// Beside that its status numbers, its rings and its lists.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "module5/hardware/brenq_hw.h"
#include "vek/records.h"
#include "vek/registers.h"

enum [[nodiscard]] wardel_status : int32_t{};

constexpr wardel_status WARDEL_SUCCESS{0};
constexpr wardel_status WARDEL_BAD_PARAMETER{-5};
constexpr wardel_status WARDEL_NO_VF_RECORD{-9};
constexpr wardel_status WARDEL_BAD_POINTER{-10};  // no record there, or one without its signature
constexpr wardel_status WARDEL_BAD_QP_ID{-12};
constexpr wardel_status WARDEL_BAD_CQ_ID{-13};
constexpr wardel_status WARDEL_BAD_CEQ_ID{-14};
constexpr wardel_status WARDEL_BAD_SIZE{-16};
constexpr wardel_status WARDEL_BAD_ARP_INDEX{-17};
constexpr wardel_status WARDEL_NO_MEMORY{-18};
constexpr wardel_status WARDEL_MESSAGE_TOO_LONG{-19};
constexpr wardel_status WARDEL_NO_ROOM_FOR_REQUEST{-20};
constexpr wardel_status WARDEL_TOO_MANY_FRAGMENTS{-21};
constexpr wardel_status WARDEL_NO_ENTRY{-22};
constexpr wardel_status WARDEL_BAD_PUSH_PAGE{-25};
constexpr wardel_status WARDEL_INLINE_TOO_LONG{-26};
constexpr wardel_status WARDEL_TIMEOUT{-27};
constexpr wardel_status WARDEL_ENGINE_ERROR{-29};
constexpr wardel_status WARDEL_BAD_VF_INDEX{-30};
constexpr wardel_status WARDEL_BAD_HMC_FUNCTION{-31};
constexpr wardel_status WARDEL_BAD_BACKING{-32};
constexpr wardel_status WARDEL_NO_FREE_CHUNK{-33};
constexpr wardel_status WARDEL_BAD_PBLE_INDEX{-34};
constexpr wardel_status WARDEL_BAD_SD_INDEX{-35};
constexpr wardel_status WARDEL_BAD_PD_INDEX{-36};
constexpr wardel_status WARDEL_BAD_SD_TYPE{-37};
constexpr wardel_status WARDEL_BAD_OBJECT_INDEX{-39};
constexpr wardel_status WARDEL_BAD_OBJECT_COUNT{-40};
constexpr wardel_status WARDEL_BAD_COMPLETION{-44};
constexpr wardel_status WARDEL_BAD_OPCODE{-46};
constexpr wardel_status WARDEL_DOORBELL_OFF{-47};
constexpr wardel_status WARDEL_NOT_READY{-48};  // also: still in use
constexpr wardel_status WARDEL_BAD_COMMAND{-49};
constexpr wardel_status WARDEL_RING_FULL{-51};
constexpr wardel_status WARDEL_BAD_STAG{-66};

// Every record whose address comes back from the engine begins with one of these.
constexpr uint32_t WARDEL_DEVICE_SIGNATURE = 0x4456'5347;
constexpr uint32_t WARDEL_QP_SIGNATURE = 0x5150'5347;  // the control queue pair too
constexpr uint32_t WARDEL_CQ_SIGNATURE = 0x4351'5347;
constexpr uint32_t WARDEL_CEQ_SIGNATURE = 0x4345'5347;
constexpr uint32_t WARDEL_AEQ_SIGNATURE = 0x4151'5347;
constexpr uint32_t WARDEL_SRQ_SIGNATURE = 0x5352'5347;
constexpr uint32_t WARDEL_PD_SIGNATURE = 0x5044'5347;
constexpr uint32_t WARDEL_HMC_SIGNATURE = 0x484D'5347;
constexpr uint32_t WARDEL_PBLE_SIGNATURE = 0x5049'5347;

struct wardel_sc_dev;

struct wardel_hw {
    void* register_base;
    VEK_ADAPTER_HANDLE adapter;
    uint8_t hmc_fn_id;  // of the hardware function itself; nobody sets it
};

// ---- Registers

// Where a register lies for a physical and for a virtual function.
struct wardel_register {
    uint32_t pf;
    uint32_t vf;
};

uint32_t wardel_read_register(const wardel_sc_dev* dev, wardel_register reg);
void wardel_write_register(const wardel_sc_dev* dev, wardel_register reg, uint32_t value);
// For wardel_write_dword; null without mapped registers.
void* wardel_register_address(const wardel_sc_dev* dev, wardel_register reg);

// ---- Memory that the engine reads or writes need not be mapped into the process. These are the
// only ways to it; an offset is rounded down to the size of the access.

void wardel_read_qword(const void* base, uint32_t offset, uint64_t* value);
void wardel_write_qword(void* base, uint32_t offset, uint64_t value);
void wardel_read_dword(const void* base, uint32_t offset, uint32_t* value);
void wardel_write_dword(void* base, uint32_t offset, uint32_t value);

// Quadword 3 of every work-queue element and completion entry; it is written last.
constexpr uint32_t WARDEL_HEADER = 3;
constexpr BIT_FIELD WARDEL_HEADER_VALID = Bits(63, 63);
constexpr BIT_FIELD WARDEL_HEADER_OPCODE = Bits(37, 32);
void wardel_write_wqe_header(void* wqe, uint64_t value);

// By the quadword's number.
inline uint64_t wardel_qword(const void* base, uint32_t number) {
    uint64_t value;
    wardel_read_qword(base, 8 * number, &value);
    return value;
}

// `value` in its place, cut to the field.
constexpr uint64_t wardel_field(BIT_FIELD field, uint64_t value) {
    return PutBits(uint64_t{0}, field, value);
}

struct wardel_placed {
    BIT_FIELD field;
    uint64_t value;
};
using wardel_fields = std::initializer_list<wardel_placed>;

constexpr uint64_t wardel_pack(wardel_fields fields) {
    uint64_t word = 0;
    for (const wardel_placed& placed : fields) word |= wardel_field(placed.field, placed.value);
    return word;
}

inline void* wardel_at(void* base, uint64_t offset) { return static_cast<uint8_t*>(base) + offset; }

using wardel_dma_mem = brenq_dma_mem;
using wardel_virt_mem = brenq_virt_mem;

// Freeing clears the record, and accepts one that is clear.
wardel_status wardel_alloc_dma_mem(wardel_hw* hw, wardel_dma_mem* memory, uint64_t size,
                                   uint32_t alignment);
wardel_status wardel_free_dma_mem(wardel_hw* hw, wardel_dma_mem* memory);
wardel_status wardel_alloc_virt_mem(wardel_hw* hw, wardel_virt_mem* memory, uint32_t size);
wardel_status wardel_free_virt_mem(wardel_hw* hw, wardel_virt_mem* memory);

// ---- The trace. Both print under the category of the hardware code, cut at 511 characters.

constexpr uint32_t WARDEL_LOG_QUEUES = 0x1000, WARDEL_LOG_HMC = 0x8000,
                   WARDEL_LOG_CHANNEL = 0x2'0000;

void wardel_log(const wardel_sc_dev* dev, uint32_t category, const char* format, ...)
    __attribute__((format(gnu_printf, 3, 4)));
// Returns `status`.
wardel_status wardel_fail(wardel_status status, const char* format, ...)
    __attribute__((format(gnu_printf, 2, 3)));
// Gets every element that is built, and does nothing with it.
inline void wardel_dump_buffer(const wardel_sc_dev* dev, uint32_t category, const char* label,
                               const void* buffer, uint32_t length) {}

// ---- Rings, of which one place always stays free

struct wardel_ring {
    uint32_t head;
    uint32_t tail;
    uint32_t size;

    uint32_t after(uint32_t index, uint32_t count = 1) const { return (index + count) % size; }
    uint32_t room() const { return size - 1 - (head + size - tail) % size; }
};

// ---- Lists: a head and a node are the same pair of links

struct wardel_list {
    wardel_list* next;
    wardel_list* previous;
};

void wardel_list_init(wardel_list* head);
bool wardel_list_empty(const wardel_list* head);
void wardel_list_add_tail(wardel_list* head, wardel_list* node);
wardel_list* wardel_list_unlink(wardel_list* node);
wardel_list* wardel_list_take_first(wardel_list* head);  // null for an empty list
