#include "module0/k30x_function_table.h"

#include <gtest/gtest.h>

#include <cstring>

#include "module0/k30x_fixture.h"

namespace {

bool IsFilled(VEK_ADAPTER_HANDLE handle, uint32_t slot) {
    void (*slots[VEK_LAST_SLOT - VEK_FIRST_SLOT + 1])();
    memcpy(slots, &handle->Table, sizeof slots);
    return slots[slot - VEK_FIRST_SLOT] != nullptr;
}

using RANGES = std::vector<std::pair<uint32_t, uint32_t>>;

bool Contains(const RANGES& ranges, uint64_t number) {
    for (const auto& [first, last] : ranges) {
        if (number >= first && number <= last) return true;
    }
    return false;
}

TEST(K30xFunctionTable, EachMacIndexHasItsSlotsAndNoOthers) {
    const RANGES always = {{72, 79},   {85, 86},   {89, 89},   {92, 101},  {104, 104}, {106, 107},
                           {118, 118}, {120, 123}, {125, 137}, {140, 152}, {155, 163}, {165, 171},
                           {173, 174}, {177, 177}, {180, 180}, {217, 217}, {226, 226}, {230, 233},
                           {237, 238}, {240, 249}, {251, 254}, {256, 259}, {261, 261}, {263, 263},
                           {265, 266}, {270, 270}, {272, 272}, {275, 278}, {280, 280}, {286, 290},
                           {293, 296}, {298, 298}, {301, 304}, {306, 308}, {312, 312}, {315, 316},
                           {322, 325}, {328, 329}};
    const struct {
        RANGES slots, indexes;
    } groups[] = {
        {always, {{1, 69}}},
        {{{102, 103}, {115, 117}, {356, 356}}, {{67, 67}}},
        {{{175, 175}}, {{13, 20}}},
        {{{181, 182}, {184, 184}, {216, 216}, {334, 334}}, {{1, 68}}},
        {{{192, 194}, {197, 203}, {206, 206}, {215, 215}}, {{1, 65}, {68, 68}}},
        {{{374, 374}}, {{67, 67}, {69, 69}}},
        {{{255, 255}}, {{62, 69}}},
        {{{292, 292}, {299, 300}, {305, 305}, {318, 318}}, {{62, 62}}},
        {{{285, 285}}, {{20, 69}}},
        {{{281, 281}, {368, 368}}, {{31, 31}, {60, 69}}},
        {{{291, 291}}, {{52, 52}, {60, 69}}},
        {{{313, 313}}, {{52, 69}}},
        {{{314, 314}, {337, 341}, {343, 346}}, {{31, 31}, {52, 52}, {62, 69}}},
        {{{342, 342}}, {{31, 31}, {52, 52}, {62, 67}}},
        {{{178, 179}, {309, 311}}, {{60, 69}}},
        {{{279, 279}, {319, 319}, {321, 321}, {347, 349}}, {{64, 69}}},
        {{{361, 361}}, {{54, 57}}},
        {{{359, 359}}, {{54, 69}}},
        {{{360, 360}}, {{55, 69}}},
        {{{260, 260}, {358, 358}, {366, 366}}, {{65, 69}}},
        {{{354, 355}, {357, 357}}, {{65, 65}, {68, 69}}},
        {{{362, 362}, {364, 364}, {381, 381}}, {{65, 67}}},
        {{{185, 185}, {189, 189}, {335, 335}, {365, 365}, {367, 367}, {369, 373}, {375, 380}},
         {{68, 69}}},
    };
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        K30X_OPEN_BENCH bench(sample.DeviceId, "", 0);
        _VekK30xFillFunctionTable(bench.Handle, VEK_INIT_SHADOW_RAM);
        std::string wrong;
        for (uint32_t slot = VEK_FIRST_SLOT; slot <= VEK_LAST_SLOT; ++slot) {
            bool expected = false;
            for (const auto& group : groups) {
                expected |= Contains(group.slots, slot) && Contains(group.indexes, sample.Index);
            }
            if (IsFilled(bench.Handle, slot) != expected) wrong += " " + std::to_string(slot);
        }
        EXPECT_EQ(wrong, "") << "MAC index " << sample.Index;
    }
}

}  // namespace
