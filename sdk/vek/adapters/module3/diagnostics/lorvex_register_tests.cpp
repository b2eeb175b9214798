#include "module3/diagnostics/lorvex_register_tests.h"

#include <span>

#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "scripts/register_script.h"
#include "tulm/test_support.h"
#include "vek/operations.h"

namespace {

struct PATTERN {
    uint32_t Written;
    uint32_t Expected;
};

struct PATTERNS {
    PATTERN Each[2];
    uint32_t Mask = TULM_WHOLE_VALUE;
};

constexpr PATTERNS ReadingBack(uint32_t first, uint32_t second) {
    return {{{0xAAAA'AAAA, first}, {0x5555'5555, second}}};
}

constexpr PATTERNS Keeping(uint32_t first, uint32_t second, uint32_t mask = TULM_WHOLE_VALUE) {
    return {{{first, first}, {second, second}}, mask};
}

constexpr PATTERNS kWhole = Keeping(0xAAAA'AAAA, 0x5555'5555);
constexpr PATTERNS kRingBase = ReadingBack(0xAAAA'AA80, 0x5555'5500);
constexpr PATTERNS kAlignedRingBase = Keeping(0xAAAA'AA80, 0x5555'5580);
constexpr PATTERNS kBufferSizeOfV128 = ReadingBack(0x000A'A800, 0x0005'5400);
constexpr PATTERNS kTransmitBufferSize = Keeping(0x000A'AC00, 0x0005'5C00, 0xFFFF'FF80);
constexpr PATTERNS kReceiveBufferSize = Keeping(0x000A'AC00, 0x0005'5C00);
constexpr PATTERNS kPciControl = ReadingBack(0xA800'00AA, 0x5000'0055);

constexpr uint32_t QUEUE_STRIDE = 0x40;

// Each turn tests one register of every member, then all move on by the stride.
struct GROUP {
    uint32_t Count;
    uint32_t Stride;
    struct {
        uint32_t Offset;  // 0: no further member
        PATTERNS Patterns;
    } Members[4];
};

constexpr GROUP Single(uint32_t offset, PATTERNS patterns = kWhole) {
    return {1, 0, {{offset, patterns}}};
}

constexpr GROUP kPauseTimes = {4, 4, {{0x3200, kWhole}}};
constexpr GROUP kFirstTransmitRings = {32, QUEUE_STRIDE, {{0x6004, kWhole}, {0x6000, kRingBase}}};
constexpr GROUP kBufferSizes = {
    8, 4, {{0xCC00, kTransmitBufferSize}, {0x3C00, kReceiveBufferSize}}};

constexpr GROUP HalfOfTheRings(uint32_t transmit, uint32_t receive) {
    return {64,
            QUEUE_STRIDE,
            {{transmit + 4, kWhole},
             {transmit, kRingBase},
             {receive + 4, kWhole},
             {receive, kAlignedRingBase}}};
}

constexpr GROUP kRegistersOfV128[] = {
    Single(0x0200, ReadingBack(0x8A8A'8AAA, 0x4545'4545)),
    Single(0x0810),
    kPauseTimes,
    Single(0x5008, ReadingBack(0x0002'0AAA, 0x0001'4555)),
    Single(0x3D04),
    kFirstTransmitRings,
    {64, QUEUE_STRIDE, {{0x1004, kWhole}, {0x1000, kRingBase}}},
    {8, 4, {{0xCC00, kBufferSizeOfV128}, {0x3C00, kBufferSizeOfV128}}},
    Single(0x4298),
    Single(0x11010, ReadingBack(0xA800'000A, 0x5000'0005)),
};

constexpr GROUP kRegistersOfV129[] = {
    Single(0x0810),
    kPauseTimes,
    kFirstTransmitRings,
    {64, QUEUE_STRIDE, {{0x1004, kWhole}, {0x1000, kAlignedRingBase}}},
    kBufferSizes,
    Single(0x4298),
    Single(0x11010, kPciControl),
};

constexpr GROUP kRegistersOfV344[] = {
    Single(0x0810),
    Single(0x4330),
    Single(0xF630),
    kPauseTimes,
    HalfOfTheRings(0x6000, 0x1000),
    HalfOfTheRings(0x7000, 0xD000),
    kBufferSizes,
    Single(0x11010, kPciControl),  // stays the last: the later generations leave it out
};

VEK_STATUS AddRegister(TULM_ADAPTER_NODE* adapter, uint32_t offset, const PATTERNS& patterns) {
    const auto add = [&](uint32_t operation, uint32_t value) {
        return _TulmAddRegisterScriptLine(adapter, operation, TULM_MEMORY_CSR, offset, value,
                                          patterns.Mask, 0);
    };
    for (const PATTERN& pattern : patterns.Each) {
        VEK_STATUS status = add(TULM_SCRIPT_WRITE, pattern.Written);
        if (status == VEK_SUCCESS) status = add(TULM_SCRIPT_COMPARE, pattern.Expected);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS BuildScript(TULM_ADAPTER_NODE* adapter, std::span<const GROUP> groups) {
    (void)_TulmFreeRegisterScript(adapter);
    for (const GROUP& group : groups) {
        for (uint32_t turn = 0; turn < group.Count; ++turn) {
            for (const auto& [offset, patterns] : group.Members) {
                if (offset == 0) break;
                const VEK_STATUS status =
                    AddRegister(adapter, offset + turn * group.Stride, patterns);
                if (status != VEK_SUCCESS) return status;
            }
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS TestRegisters(TULM_ADAPTER_NODE* adapter, std::span<const GROUP> groups,
                         uint32_t* failing_register) {
    lorvex_hw* hw = _VekLorvexHw(adapter->VekHandle);
    (void)lorvex_reset_hw(hw);
    *failing_register = 0;
    VEK_STATUS status = BuildScript(adapter, groups);
    if (status == VEK_SUCCESS) {
        status = TulmRunRegisterScript(adapter, failing_register, nullptr, nullptr);
    }
    (void)_TulmFreeRegisterScript(adapter);
    (void)lorvex_reset_hw(hw);
    return status;
}

}  // namespace

VEK_STATUS _TulmLorvexTestRegistersV128(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                        TULM_STOP_WORD* stop) {
    return TestRegisters(adapter, kRegistersOfV128, failing_register);
}

VEK_STATUS _TulmLorvexTestRegistersV129(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                        TULM_STOP_WORD* stop) {
    return TestRegisters(adapter, kRegistersOfV129, failing_register);
}

VEK_STATUS _TulmLorvexTestRegistersV344(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                        TULM_STOP_WORD* stop) {
    std::span<const GROUP> groups = kRegistersOfV344;
    if (VekGetMacType(adapter->VekHandle) != VEK_MAC_V344) groups = groups.first(groups.size() - 1);
    return TestRegisters(adapter, groups, failing_register);
}
