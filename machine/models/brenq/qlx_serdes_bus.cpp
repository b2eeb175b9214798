// The receivers on the Qlx PHY's SerDes bus: the master's processor and one in every lane. Each
// takes a program only while it is stopped with its memory open, and runs it only with ECC on.
#include <numeric>

#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t MASTER = 0xFD;
constexpr uint32_t ALL_LANES = 0xFF;
constexpr uint32_t ECC_ON = 0xC'0000;
constexpr uint64_t ANSWER_TIME = 700;

constexpr uint32_t MASTER_CONTROL = 0x01;
constexpr uint32_t MASTER_MEMORY_OPEN = Bit(9);
constexpr uint32_t MASTER_RUN = Bit(8);
constexpr uint32_t MASTER_RESET = Bit(7);
constexpr uint32_t MASTER_QUESTION = 0x02;
constexpr uint32_t MASTER_BURST = 0x03;
constexpr uint32_t MASTER_BURST_ON = Bit(31);
constexpr uint32_t MASTER_ASK = 0x07;
constexpr uint32_t MASTER_ANSWER = 0x08;
constexpr uint32_t MASTER_THINKING = Bit(15);
constexpr uint32_t MASTER_INSTRUCTION = 0x14;
constexpr uint32_t MASTER_ECC = 0x16;
enum MASTER_CODE : uint32_t { MASTER_VERSION, MASTER_BUILD, MASTER_CHECK };

constexpr uint32_t LANE_BURST = 0x00;
constexpr uint32_t LANE_BURST_ON = Bit(30);
constexpr uint32_t LANE_QUESTION = 0x03;
constexpr uint32_t LANE_ANSWER = 0x04;
constexpr uint32_t LANE_THINKING = Bit(16);
constexpr uint32_t LANE_CONTROL = 0x07;
constexpr uint32_t LANE_RUN = Bit(1);
constexpr uint32_t LANE_RESET = Bit(0);
constexpr uint32_t LANE_INSTRUCTION = 0x0A;
constexpr uint32_t LANE_ECC = 0x0B;
enum LANE_CODE : uint32_t {
    LANE_VERSION = 0,
    LANE_CHECK = 0x3C,
    LANE_LOG = 0x3D,
    LANE_BUILD = 0x3F
};

using PROCESSOR = BRENQ_MODEL_SBUS_PROCESSOR;

// A fresh receiver has AnswerDue at 0, so it reads as having answered 0 until the first question
// sets a time.
struct RECEIVER {
    std::map<uint32_t, uint32_t> Registers;
    uint64_t AnswerDue = 0;
    uint16_t Answer = 0;
};

using RECEIVERS = std::map<uint32_t, RECEIVER>;

// The words must add up to zero modulo 2^32, so {5, 0xFFFFFFFB} passes. An empty program also adds
// up to zero and is therefore ruled out first.
bool IsProgramGood(const PROCESSOR& processor) {
    const auto& program = processor.Program;
    return !program.empty() && std::accumulate(program.begin(), program.end(), 0u) == 0;
}

// The answer is fixed when the question is put and only shown later. Asked while stopped, the
// processor stays thinking even if it is started afterwards; the question has to be put again.
void Ask(RECEIVER& receiver, const PROCESSOR& processor, uint16_t answer) {
    receiver.AnswerDue = processor.Running ? MachineTime() + ANSWER_TIME : NEVER;
    receiver.Answer = answer;
}

uint16_t MasterAnswer(const PROCESSOR& processor, uint32_t question) {
    const uint32_t code = question & 0xFFFF;
    if (code == MASTER_VERSION) return processor.Version;
    if (code == MASTER_BUILD) return processor.Build;
    // 1 means a good program here, while a lane says 0 for the same. A bad program and an unknown
    // code give the same 0xFFFF.
    return code == MASTER_CHECK && IsProgramGood(processor) ? 1 : 0xFFFF;
}

// The code is in the upper half and its argument in the lower, the reverse of the master. Question
// 0x003D'0005 reads log entry 5; if that is 0x12, the answer is 0x123D.
uint16_t LaneAnswer(PROCESSOR& processor, uint32_t question) {
    const uint32_t code = question >> 16;
    if (code == LANE_VERSION) return processor.Version;
    if (code == LANE_BUILD) return processor.Build;
    if (code == LANE_LOG) return processor.TrainingLog[question & 0xFFFF] << 8 | LANE_LOG;
    return code == LANE_CHECK && IsProgramGood(processor) ? 0 : 0xFF;
}

void WriteMaster(RECEIVER& receiver, PROCESSOR& processor, uint32_t reg, uint32_t value) {
    auto& registers = receiver.Registers;
    registers[reg] = value;
    // Taken after the write is stored, so a control write is judged by its own open bit: one that
    // opens the memory also stops the processor.
    const bool open = registers[MASTER_CONTROL] & MASTER_MEMORY_OPEN;
    if (reg == MASTER_CONTROL) {
        // Clearing comes before the run test, so a write with both reset and run leaves the
        // processor stopped. ECC and burst must be set again after a reset.
        if (value & MASTER_RESET) registers[MASTER_ECC] = registers[MASTER_BURST] = 0;
        // Worked out only on a control write; turning ECC on later starts nothing until control is
        // written again.
        processor.Running = (value & MASTER_RUN) && !open && registers[MASTER_ECC] == ECC_ON;
    }
    if (open && (registers[MASTER_BURST] & MASTER_BURST_ON)) {
        // Each write that leaves burst on drops the program loaded so far, so it belongs before
        // the first instruction.
        if (reg == MASTER_BURST) processor.Program.clear();
        if (reg == MASTER_INSTRUCTION) processor.Program.push_back(value);
    }
    if (reg == MASTER_ASK && value == 1) {
        Ask(receiver, processor, MasterAnswer(processor, registers[MASTER_QUESTION]));
    }
}

void WriteLane(RECEIVER& receiver, PROCESSOR& processor, uint32_t reg, uint32_t value) {
    auto& registers = receiver.Registers;
    registers[reg] = value;
    // A lane has no separate open bit; its burst bit serves as one. Setting it does not stop a
    // running lane, but it keeps the next control write from starting one.
    const bool open = registers[LANE_BURST] & LANE_BURST_ON;
    if (reg == LANE_CONTROL) {
        if (value & LANE_RESET) registers[LANE_ECC] = 0;
        processor.Running = (value & LANE_RUN) && !open && registers[LANE_ECC] == ECC_ON;
    }
    // The reset bit must be released before loading. Burst turned on while the lane runs clears
    // nothing, so instructions sent after a later stop would be appended to the old program.
    if (open && !processor.Running && !(registers[LANE_CONTROL] & LANE_RESET)) {
        if (reg == LANE_BURST) processor.Program.clear();
        if (reg == LANE_INSTRUCTION) processor.Program.push_back(value);
    }
    if (reg == LANE_QUESTION) Ask(receiver, processor, LaneAnswer(processor, value));
}

}  // namespace

uint32_t ReadSbus(PHY& phy, uint32_t number, uint32_t reg) {
    // Looking up a receiver or register creates it, so whatever was not written reads as 0.
    RECEIVER& receiver = phy.State.Of<RECEIVERS>()[number];
    const bool thinking = MachineTime() < receiver.AnswerDue;
    if (number == MASTER && reg == MASTER_ANSWER) {
        return thinking ? MASTER_THINKING : uint32_t{receiver.Answer} << 16;
    }
    if (number != MASTER && reg == LANE_ANSWER) return thinking ? LANE_THINKING : receiver.Answer;
    return receiver.Registers[reg];
}

void WriteSbus(PHY& phy, uint32_t number, uint32_t reg, uint32_t value) {
    BRENQ_MODEL_QLX& parts = phy.State.Of<BRENQ_MODEL_QLX>();
    RECEIVERS& receivers = phy.State.Of<RECEIVERS>();
    if (number == MASTER) return WriteMaster(receivers[MASTER], parts.Master, reg, value);
    // Lanes are numbered from 1 on the bus: number 1 is Lanes[0]. A broadcast is stored under each
    // lane's own number, and a number without a lane is dropped.
    for (uint32_t lane = 0; lane < parts.Lanes.size(); lane++) {
        if (number != ALL_LANES && number != lane + 1) continue;
        WriteLane(receivers[lane + 1], parts.Lanes[lane], reg, value);
    }
}

}  // namespace brenq_model
