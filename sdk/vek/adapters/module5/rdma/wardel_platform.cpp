#include "module5/rdma/wardel_platform.h"

#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/rdma/wardel_device.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kLogBytes = 512;

uint32_t OffsetOf(const wardel_sc_dev* dev, wardel_register reg) {
    return dev->is_pf ? reg.pf : reg.vf;
}

template <typename T>
void Read(const void* base, uint32_t offset, T* value) {
    *value = 0;
    VekKernelToUserMemcpy(value, static_cast<const uint8_t*>(base) + offset / sizeof(T) * sizeof(T),
                          sizeof(T));
}

template <typename T>
void Write(void* base, uint32_t offset, T value) {
    VekUserToKernelMemcpy(wardel_at(base, offset / sizeof(T) * sizeof(T)), &value, sizeof(T));
}

__attribute__((format(gnu_printf, 1, 0))) void Log(const char* format, va_list arguments) {
    if (!VekIsTraceEnabled(VEK_TRACE_HARDWARE_CODE)) return;
    char text[kLogBytes];
    FormatTextList(text, sizeof text, format, arguments);
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s", text);
}

}  // namespace

uint32_t wardel_read_register(const wardel_sc_dev* dev, wardel_register reg) {
    return _VekReadMacRegister32Value(dev->hw->adapter, OffsetOf(dev, reg));
}

void wardel_write_register(const wardel_sc_dev* dev, wardel_register reg, uint32_t value) {
    (void)VekWriteMacRegister32(dev->hw->adapter, OffsetOf(dev, reg), value);
}

void* wardel_register_address(const wardel_sc_dev* dev, wardel_register reg) {
    void* base = dev->hw->register_base;
    return base != nullptr ? wardel_at(base, OffsetOf(dev, reg)) : nullptr;
}

void wardel_read_qword(const void* base, uint32_t offset, uint64_t* value) {
    Read(base, offset, value);
}
void wardel_write_qword(void* base, uint32_t offset, uint64_t value) { Write(base, offset, value); }
void wardel_read_dword(const void* base, uint32_t offset, uint32_t* value) {
    Read(base, offset, value);
}
void wardel_write_dword(void* base, uint32_t offset, uint32_t value) { Write(base, offset, value); }
void wardel_write_wqe_header(void* wqe, uint64_t value) { Write(wqe, 8 * WARDEL_HEADER, value); }

wardel_status wardel_alloc_dma_mem(wardel_hw* hw, wardel_dma_mem* memory, uint64_t size,
                                   uint32_t alignment) {
    return wardel_status{brenq_alloc_dma_mem(_VekBrenqHw(hw->adapter), memory, 0, size, alignment)};
}

wardel_status wardel_free_dma_mem(wardel_hw* hw, wardel_dma_mem* memory) {
    return wardel_status{brenq_free_dma_mem(_VekBrenqHw(hw->adapter), memory)};
}

wardel_status wardel_alloc_virt_mem(wardel_hw* hw, wardel_virt_mem* memory, uint32_t size) {
    return wardel_status{brenq_alloc_virt_mem(_VekBrenqHw(hw->adapter), memory, size)};
}

wardel_status wardel_free_virt_mem(wardel_hw* hw, wardel_virt_mem* memory) {
    return wardel_status{brenq_free_virt_mem(_VekBrenqHw(hw->adapter), memory)};
}

void wardel_log(const wardel_sc_dev* dev, uint32_t category, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Log(format, arguments);
    va_end(arguments);
}

wardel_status wardel_fail(wardel_status status, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Log(format, arguments);
    va_end(arguments);
    return status;
}

void wardel_list_init(wardel_list* head) { head->next = head->previous = head; }

bool wardel_list_empty(const wardel_list* head) { return head->next == head; }

void wardel_list_add_tail(wardel_list* head, wardel_list* node) {
    *node = {head, head->previous};
    head->previous->next = node;
    head->previous = node;
}

wardel_list* wardel_list_unlink(wardel_list* node) {
    node->previous->next = node->next;
    node->next->previous = node->previous;
    *node = {};
    return node;
}

wardel_list* wardel_list_take_first(wardel_list* head) {
    return wardel_list_empty(head) ? nullptr : wardel_list_unlink(head->next);
}
