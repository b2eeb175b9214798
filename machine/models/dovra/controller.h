// What the topics of the 1 GbE model share.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/kit/controller.h"

namespace dovra_model {
using namespace kit;

constexpr uint32_t REGISTER_SPACE = 0x2'0000;
// QXV8 to ZWBD have a second memory resource, whose registers are kept behind the others.
constexpr uint32_t CHIPSET_FLASH_REGISTERS = REGISTER_SPACE;
constexpr uint32_t CHIPSET_FLASH_SPACE = 0x1000;

constexpr uint32_t CONTROL = 0x0;
constexpr uint32_t STATUS = 0x8;

// The MAC types. A range of types goes by this order.
enum MAC_TYPE : uint32_t {
    // clang-format off
    K302 = 1, K303, K304, K300, K305, K305B, K306, K306B, K301, K301B, K307, K307B,
    K361, K362, K363, K364, K333, K390,
    QXV8, QXV9, QXV10, ZWB1, ZWB2, ZWBD, ZWBR,  // the chipset LANs
    K365, K366, K330, K475, K476, K461, K462,
    K366_VF, K475_VF,  // the virtual functions
    // clang-format on
};

// One for each type.
struct DOVRA_CHIP : CHIP {
    uint32_t Type;
    std::vector<const TOPIC*> TopicList;
};

const DOVRA_CHIP* FindChip(uint16_t device_id);  // null: no controller of this family

inline uint32_t TypeOf(const FUNCTION& function) {
    return static_cast<const DOVRA_CHIP*>(function.Chip)->Type;
}

inline bool IsType(const FUNCTION& function, uint32_t first, uint32_t last) {
    return TypeOf(function) >= first && TypeOf(function) <= last;
}

inline bool IsChipset(const FUNCTION& function) { return IsType(function, QXV8, ZWBR); }

enum class MEDIA { COPPER, FIBER, SERDES };

MEDIA UsualMedia(uint16_t device_id);

struct LINK {
    bool Up = false;
    uint32_t Speed = 1000;  // Mb/s
    bool FullDuplex = true;
};

// How the MAC reaches what other topics model. Media is set before their Create, in which they
// enter their routines; one that stays null does nothing.
struct PORT {
    MEDIA Media = MEDIA::COPPER;
    LINK (*Link)(FUNCTION& function) = nullptr;      // for the status register
    void (*ResetPhy)(FUNCTION& function) = nullptr;  // bit 31 of the control register was written
    // The control register as it reads, from what was written: for its software pins.
    uint32_t (*ReadPins)(FUNCTION& function, uint32_t control) = nullptr;
    void (*WritePins)(FUNCTION& function, uint32_t control) = nullptr;  // after every write of it
    void (*WriteExtendedPins)(FUNCTION& function, uint32_t extended_control) = nullptr;
    uint16_t (*ReadNvm)(FUNCTION& function, uint32_t word) = nullptr;
    bool (*IsCageReachable)(FUNCTION& function) = nullptr;  // for an I2C command; null: always
    void (*ConfigWritten)(FUNCTION& function) = nullptr;
    uint32_t LastingExtendedControl = 0;  // the bits that a reset leaves alone
};

inline PORT& PortOf(FUNCTION& function) { return function.State.Of<PORT>(); }

// The first 64 words of a new NVM, with the address of this port and their checksum.
void FillNvmSection(uint8_t* section, const MACHINE_PLACE& place, uint8_t port);

// Counts a step for DovraModelFailEepromStep.
bool NvmStepFails(FUNCTION& function);

// K361 and K362: the firmware runs the patch to which the EEPROM points.
void RunEepromPatch(FUNCTION& function);

// The NVM's address for this port, first byte lowest.
uint64_t StationAddress(FUNCTION& function);

}  // namespace dovra_model
