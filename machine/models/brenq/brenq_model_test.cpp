// The model by itself, driven with bare register accesses. The library's tests trust it to be
// strict.
#include "machine/models/brenq/brenq_model.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "machine/model.h"

namespace {

constexpr uint32_t kEntries = 4;
constexpr uint32_t kSendHead = 0x80340;
constexpr uint32_t kSendTail = 0x80440;
constexpr uint32_t kReceiveHead = 0x803C0;
constexpr uint32_t kFlashControl = 0xB6108;
// Made up by Send for a command whose slot the head has not passed. The firmware does not return
// it.
constexpr uint16_t kNoAnswer = 0xFFFF;
constexpr uint16_t kRead = 1;
constexpr uint16_t kWrite = 2;

// Both functions get the same settings, since they belong to one controller.
void Start(const std::string& settings = "") {
    MachineStart(
        ("adapter 0:3:0.0 brenq " + settings + "\nadapter 0:3:0.1 brenq " + settings).c_str());
}

// A driver of one function's tools queue.
struct HOST {
    struct MEMORY {
        BRENQ_MODEL_DESCRIPTOR Send[kEntries];
        BRENQ_MODEL_DESCRIPTOR Receive[kEntries];
        uint8_t Buffer[4096];
    };

    // All receive slots and the commands share the one Buffer, so an event's data replaces what
    // the last command left there. The receive slots are armed before the tail hands them over.
    explicit HOST(const char* place = "0:3:0.0") : Device(MachineDevice(place)) {
        Memory = static_cast<MEMORY*>(MachineAllocateDma(sizeof(MEMORY), 4096, &Bus));
        for (auto& slot : Memory->Receive) Attach(slot, 0x1200, sizeof Memory->Buffer);
        StartRing(0x80040, Bus + offsetof(MEMORY, Send));
        StartRing(0x800C0, Bus + offsetof(MEMORY, Receive));
        // A head equal to the tail means an empty ring, so one slot has to stay back: tail 3 hands
        // over slots 0 to 2.
        Write(0x804C0, kEntries - 1);
    }
    ~HOST() { MachineFreeDma(Memory); }

    uint32_t Read(uint32_t offset) const { return MachineReadRegister(Device, 0, offset, 4); }
    void Write(uint32_t offset, uint32_t value) const {
        MachineWriteRegister(Device, 0, offset, 4, value);
    }
    // The ring is enabled before its base is known. That works because no slot is looked at until
    // a tail is written or an event is posted.
    void StartRing(uint32_t registers, uint64_t base) const {
        Write(registers + 0x200, 0x8000'0000 | kEntries);
        Write(registers, base);
        Write(registers + 0x100, base >> 32);
    }
    void Attach(BRENQ_MODEL_DESCRIPTOR& descriptor, uint16_t flags, uint16_t length) const {
        const uint64_t buffer = Bus + offsetof(MEMORY, Buffer);
        descriptor.Put(0, 2, flags);
        descriptor.Put(4, 2, length);
        descriptor.Put(24, 4, buffer >> 32);
        descriptor.Put(28, 4, buffer);
    }

    // Posts one command and returns its return value, or kNoAnswer if the head has not reached the
    // new tail by the very next read. In that case Answer still holds the descriptor of an earlier
    // command. Next moves on regardless, so the following command lands behind an unanswered one,
    // which is what makes the firmware pass over it.
    uint16_t Send(uint16_t opcode, uint64_t parameters, uint16_t flags = 0, uint16_t length = 0) {
        // The slot may still hold an old answer, whose error flag and return value must not go out
        // with the new command.
        BRENQ_MODEL_DESCRIPTOR& slot = Memory->Send[Next] = {};
        if (flags != 0) Attach(slot, flags, length);
        slot.Put(2, 2, opcode);
        slot.Put(16, 8, parameters);
        Next = (Next + 1) % kEntries;
        Write(kSendTail, Next);
        if (Read(kSendHead) != Next) return kNoAnswer;
        Answer = slot;
        return Answer.ReturnValue();
    }
    uint16_t Lock(uint16_t access) { return Send(0x0008, 1 | access << 16); }
    uint16_t Unlock() { return Send(0x0009, 1); }
    // The parameters hold the last-write bit, the byte count from bit 16 and the byte address from
    // bit 32: the last write to word 0x1000 gives 0x2000'0002'0001. The word is 64 bits wide so
    // that the shift by 32 keeps the address.
    uint16_t WriteWord(uint64_t word, uint16_t value, bool last) {
        std::memcpy(Memory->Buffer, &value, 2);
        return Send(0x0703, last | 2 << 16 | 2 * word << 32, 0x1400, 2);
    }
    // Goes through registers instead of the queue, so it needs no lock, and shows the shadow RAM,
    // which can differ from the flash. Word 0x1000 is asked for as 0x4400'0000, and the value
    // comes back in the upper half.
    uint16_t ReadWord(uint32_t word) const {
        Write(0xB6110, 0x4000'0000 | word << 14);
        return Read(0xB6114) >> 16;
    }
    // The receive head equals the number of events so far, because the ring starts at slot 0 and
    // stops before it could wrap.
    uint32_t EventsAfter(uint64_t microseconds) const {
        MachineDelay(microseconds);
        return Read(kReceiveHead);
    }

    MACHINE_DEVICE* Device;
    MEMORY* Memory;
    uint64_t Bus = 0;
    uint32_t Next = 0;
    BRENQ_MODEL_DESCRIPTOR Answer;
};

// Reads the flash contents directly, low byte first, past the shadow RAM that ReadWord shows.
uint16_t FlashWord(MACHINE_DEVICE* device, uint32_t word) {
    return BrenqModelFlash(device)[2 * word] | BrenqModelFlash(device)[2 * word + 1] << 8;
}

TEST(BrenqModel, FactoryImagesSumUpAndTheirModulesDoNotOverlap) {
    const struct {
        const char* settings;
        std::vector<std::pair<uint32_t, uint32_t>> large;  // pointer word, sectors; others have 2
    } cases[] = {
        {"nvm=far-metadata", {{0x05, 0x122}, {0x0B, 0x122}, {0x40, 0x122}, {0x4F, 0x20}}},
        {"nvm=far-metadata device=0x37CC",
         {{0x05, 0x138}, {0x0B, 0x138}, {0x0C, 0x138}, {0x40, 0x138}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        Start(c.settings);
        const HOST host;
        uint16_t sum = 0;
        for (uint32_t word = 0; word < 0x8000; word++) {
            // The two 512-word areas do not count towards the sum. The subtraction is unsigned, so
            // words below an area wrap to huge values: for an area at 0x100, word 0xFF gives
            // 0xFFFF'FFFF and is summed, while word 0x2FF gives 511 and is skipped.
            if (word - host.ReadWord(0x2F) < 512 || word - host.ReadWord(0x3E) < 512) continue;
            sum += host.ReadWord(word);
        }
        EXPECT_EQ(sum, 0xBABA);

        auto areas = c.large;
        areas.insert(areas.end(), {{0x44, 0x20}, {0x4D, 0x20}});
        for (uint32_t word : {0x03, 0x04, 0x09, 0x0E, 0x0F, 0x3D, 0x42, 0x46, 0x53}) {
            if (host.ReadWord(word) != 0xFFFF) areas.push_back({word, 2});
        }
        // The top bit marks a pointer that counts in 4 KiB sectors, so 0x8020 becomes sector 0x20.
        // A pointer without the bit turns into 0x8000 or more, where a mask would hide the
        // difference.
        for (auto& area : areas) area.first = host.ReadWord(area.first) ^ 0x8000;
        std::ranges::sort(areas);
        // Sector 0x20 is byte 0x20000, the first one behind the two 64 KiB banks. As the areas are
        // sorted, comparing each with the end of the one before finds any overlap.
        uint32_t end = 0x20;
        for (const auto& [sector, sectors] : areas) {
            EXPECT_GE(sector, end);
            end = sector + sectors;
        }
        EXPECT_LE(end * 4096, BrenqModelFlash(host.Device).size());
    }
}

TEST(BrenqModel, OnlyTheLastWriteMovesTheShadowRamIntoTheOtherBank) {
    Start();
    HOST host;
    const uint16_t old = host.ReadWord(0x1000);
    ASSERT_EQ(host.Lock(kWrite), 0);
    ASSERT_EQ(host.WriteWord(0x1000, 0x1111, false), 0);
    EXPECT_EQ(host.ReadWord(0x1000), 0x1111);
    EXPECT_EQ(FlashWord(host.Device, 0x1000), old);
    // The second bank starts at word 0x8000, so this is its copy of word 0x1000, still erased.
    EXPECT_EQ(FlashWord(host.Device, 0x9000), 0xFFFF);

    ASSERT_EQ(host.WriteWord(0x1001, 0x2222, true), 0);
    // The value 01 in bits 7 and 6 of a bank's first word marks the valid bank. The last write
    // moves that mark to the second bank and leaves the old contents of the first in place.
    EXPECT_NE(FlashWord(host.Device, 0) & 0xC0, 0x40);
    EXPECT_EQ(FlashWord(host.Device, 0x8000) & 0xC0, 0x40);
    EXPECT_EQ(FlashWord(host.Device, 0x1000), old);

    // This write is not marked as the last, so it reaches the shadow RAM alone, and the restart
    // brings back 0x1111 from the flash.
    ASSERT_EQ(host.WriteWord(0x1000, 0x3333, false), 0);
    MachineRestart();
    EXPECT_EQ(host.ReadWord(0x1000), 0x1111);
    EXPECT_EQ(host.ReadWord(0x1001), 0x2222);
}

TEST(BrenqModel, TheNvmHasOneOwnerUntilItsTimeIsOver) {
    Start();
    HOST first;
    HOST second("0:3:0.1");
    EXPECT_EQ(first.WriteWord(0x1000, 1, true), BRENQ_MODEL_NOT_OWNER);
    ASSERT_EQ(first.Lock(kRead), 0);
    EXPECT_EQ(first.Answer.Get(20, 4), 180'000u);
    EXPECT_EQ(first.WriteWord(0x1000, 1, true), BRENQ_MODEL_NOT_OWNER);

    // The delay is in microseconds and the time in the answer in milliseconds: after 80 s of the
    // 180'000, 100'000 are left.
    MachineDelay(80'000'000);
    // Unlocking what another function owns succeeds but releases nothing, as the next line shows.
    EXPECT_EQ(second.Unlock(), 0);
    EXPECT_EQ(second.Lock(kWrite), BRENQ_MODEL_BUSY);
    EXPECT_EQ(second.Answer.Get(20, 4), 100'000u);
    MachineDelay(100'000'000);
    EXPECT_EQ(second.Lock(kWrite), 0);
    EXPECT_EQ(second.WriteWord(0x0B, 1, true), BRENQ_MODEL_READ_ONLY);
    EXPECT_EQ(first.Send(0x0701, 2 << 16, 0x1000, 2), BRENQ_MODEL_BUSY);

    EXPECT_EQ(second.Unlock(), 0);
    MachineOtherProcessHoldsMark(BrenqModelNvmMark(first.Device), true);
    EXPECT_EQ(first.Lock(kRead), BRENQ_MODEL_BUSY);
    MachineOtherProcessHoldsMark(BrenqModelNvmMark(first.Device), false);
    EXPECT_EQ(first.Lock(kRead), 0);
}

TEST(BrenqModel, AWriteFailsAtItsCommandOrAtItsEvent) {
    using enum BRENQ_MODEL_FAILURE;
    const struct {
        const char* what;
        // Selects what happens at the failing point: 1 is the write command, 2 its event, and 0
        // lets nothing fail. Event flags of 0x1200 mean that the receive slot is still as HOST
        // armed it.
        BRENQ_MODEL_FAILURE kind;
        uint32_t point;
        uint16_t answer;
        uint32_t events;
        uint16_t event_flags;
        bool written;
    } cases[] = {
        {"nothing", ERROR, 0, 0, 1, 0, true},
        {"refused", ERROR, 1, BRENQ_MODEL_BROKEN, 0, 0x1200, false},
        {"error event", ERROR, 2, 0, 1, 0x0004, false},
        {"never answered", SILENCE, 1, kNoAnswer, 0, 0x1200, false},
        {"lost event", SILENCE, 2, 0, 0, 0x1200, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Start();
        HOST host;
        ASSERT_EQ(host.Lock(kWrite), 0);
        BrenqModelSwitches(host.Device).Failure = c.kind;
        // Set after the lock, which would otherwise be counted as the first point.
        MachineFail(MACHINE_COMMAND, c.point);
        EXPECT_EQ(host.WriteWord(0x1000, 0x1111, true), c.answer);
        EXPECT_EQ(host.EventsAfter(0), 0u);
        EXPECT_EQ(host.EventsAfter(2'000), c.events);
        EXPECT_EQ(host.Memory->Receive[0].Flags(), c.event_flags);
        // In the case without an answer, this command lies behind the overlooked one and so gets
        // the ring moving again.
        EXPECT_EQ(host.Unlock(), 0);
        EXPECT_EQ(host.ReadWord(0x1000) == 0x1111, c.written);
    }
}

TEST(BrenqModel, EventsNeedAnArmedSlotThatTheHostHandedOver) {
    Start();
    HOST host;
    const uint8_t data[] = {1, 2, 3};
    for (uint32_t i = 0; i < kEntries; i++) {
        EXPECT_EQ(BrenqModelPostEvent(host.Device, true, {}, data), i < kEntries - 1);
    }
    EXPECT_EQ(host.Memory->Receive[0].Length(), 3);
    EXPECT_EQ(host.Memory->Buffer[2], 3);
    // Moving the head back offers slot 0 again, but the first event has overwritten its buffer
    // flag, so it no longer counts as armed.
    host.Write(kReceiveHead, 0);
    EXPECT_FALSE(BrenqModelPostEvent(host.Device, true, {}, data));
}

TEST(BrenqModel, AGlobalResetStopsAllQueuesAndShowsForItsDelay) {
    Start();
    HOST first;
    HOST second("0:3:0.1");
    // A delay of 5 lasts 500 ms, hence the two waits of 499'000 and 1'000 microseconds.
    first.Write(0xB8180, 5);
    first.Write(0xB8190, 2);
    MachineDelay(499'000);
    EXPECT_NE(second.Read(0xB8188) & 3, 0u);
    EXPECT_EQ(second.Read(0xB6008), 0u);
    MachineDelay(1'000);
    EXPECT_EQ(second.Read(0xB8188), 0u);
    EXPECT_EQ(second.Read(0xB6008), 0x18u);
    // The reset has cleared the ring registers, so the new tail finds a stopped ring and the head
    // stays at 0.
    EXPECT_EQ(second.Send(0x0001, 0), kNoAnswer);
    EXPECT_EQ(MachineStrayAccesses(), 0u);
}

TEST(BrenqModel, TheWindowMovesWithItsSizeAndTakesWritesInBlankModeOnly) {
    for (const bool blank : {false, true}) {
        Start(blank ? "window=7 blank=1" : "window=7");
        const HOST host;
        const uint32_t start = FlashWord(host.Device, 0) | FlashWord(host.Device, 1) << 16;
        EXPECT_EQ(host.Read(0x800000), start);
        EXPECT_EQ(host.Read(0x400000), 0xFFFF'FFFF);
        host.Write(0xBE484, 0x188);
        EXPECT_EQ(host.Read(0x400000), start);
        EXPECT_EQ(host.Read(0x800000), 0xFFFF'FFFF);

        EXPECT_EQ(host.Read(kFlashControl) & 0x40, blank ? 0u : 0x40u);
        host.Write(0x410000, 0x0FF0'0FF0);
        // Flash writes can clear bits but not set them: 0x0FF0'0FF0 and 0x3333'3333 leave
        // 0x0330'0330.
        host.Write(0x410000, 0x3333'3333);
        EXPECT_EQ(host.Read(0x410000), blank ? 0x0330'0330 : 0xFFFF'FFFF);
    }
}

TEST(BrenqModel, ThePinsDoNothingUntilAccessIsGranted) {
    for (const uint32_t request : {0x00, 0x10}) {
        Start();
        const HOST host;
        uint32_t answer = 0;
        host.Write(kFlashControl, request | 2);
        // Shifts out 24 bits, highest first: 0x9F and then 16 zeros, during which the answer comes
        // in. Bit 2 carries the data out, bit 0 is the clock and bit 3 is sampled once the clock
        // is up.
        for (int bit = 23; bit >= 0; bit--) {
            const uint32_t pins = request | (0x9F'0000 >> bit & 1) << 2;
            host.Write(kFlashControl, pins);
            host.Write(kFlashControl, pins | 1);
            answer = answer << 1 | (host.Read(kFlashControl) >> 3 & 1);
        }
        EXPECT_EQ(answer & 0xFFFF, request ? 0x0102u : 0u);
    }
}

TEST(BrenqModel, TheShadowRamOutlastsAnEraseButNotTheRestartAfterIt) {
    Start();
    const HOST host;
    host.Write(kFlashControl, 0x8000'0000);
    EXPECT_NE(host.Read(kFlashControl) & 0x4000'0000, 0u);
    MachineDelay(10'000'000);
    EXPECT_EQ(host.Read(kFlashControl), 0x40u);
    // The flash is erased, yet the shadow RAM keeps its word until the restart loads it anew.
    // After that the controller is in blank mode, shown by the cleared 0x40.
    EXPECT_EQ(FlashWord(host.Device, 0x2B), 0xFFFF);
    EXPECT_EQ(host.ReadWord(0x2B), 0x3000);
    MachineRestart();
    EXPECT_EQ(host.Read(kFlashControl) & 0x40, 0u);
}

TEST(BrenqModel, RefusesWrongSettings) {
    for (const std::string setting :
         {"flash=3", "nvm=odd", "window=8", "direct=2", "queues=2049"}) {
        EXPECT_NE(MachineTryStart(("adapter 0:3:0.0 brenq " + setting).c_str()), nullptr)
            << setting;
    }
}

}  // namespace
