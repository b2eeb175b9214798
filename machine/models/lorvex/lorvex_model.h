// The model of the 10 GbE controllers, and what tests may do to its NVM, locks, firmware and link.
// README.md has the settings; machine/kit/inspect.h reaches the registers, and makes a bit stick.
// A device is gone after MachineSetPower(device, false).
#pragma once
#include <cstdint>

#include "machine/kit/inspect.h"
#include "machine/machine.h"

extern const MACHINE_MODEL kLorvexModel;

// ---- NVM: the serial EEPROM of a V128 or V129, else the shadow RAM

uint32_t LorvexModelNvmWords(MACHINE_DEVICE* device);
uint16_t LorvexModelNvmWord(MACHINE_DEVICE* device, uint32_t word);
void LorvexModelSetNvmWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value);
// By the rule of the device's generation.
uint16_t LorvexModelNvmChecksum(MACHINE_DEVICE* device);
// Of the shadow RAM as it was last committed.
uint16_t LorvexModelCommittedWord(MACHINE_DEVICE* device, uint32_t word);
// Makes the n-th step from now on fail. The steps: the grant of the serial lines, which never
// comes, and then the part, which stays busy; a read or write through the word registers and a
// commit through the control register, which never end. With 0 all is well again, and the answer is
// whether the failure came to pass.
bool LorvexModelFailNvmStep(MACHINE_DEVICE* device, uint32_t n);

// ---- Locks. Who holds a resource is set with ModelSetRegister, or for good with ModelForceBits.

void LorvexModelStickSemaphore(MACHINE_DEVICE* device, bool stuck);          // bit 0 stays set
void LorvexModelFirmwareHoldsSemaphore(MACHINE_DEVICE* device, bool holds);  // bit 1 stays clear
// The bits of the semaphore and of the register of resources together, without taking any.
uint32_t LorvexModelHeldLocks(MACHINE_DEVICE* device);

// ---- Firmware. MachineFail(MACHINE_COMMAND, n) makes it refuse one command.

enum class LORVEX_MODEL_FIRMWARE {
    WORKING,
    REFUSING,        // every command gets status 2
    TOO_LONG,        // every reply claims 255 bytes
    WITHOUT_STATUS,  // it finishes, but the reply is not valid
    SILENT,          // a command stays pending
    DISABLED,
};
void LorvexModelSetFirmware(MACHINE_DEVICE* device, LORVEX_MODEL_FIRMWARE firmware);
// What the firmware was told for this port: major, minor, build, sub, the first one highest.
uint32_t LorvexModelDriverVersion(MACHINE_DEVICE* device, uint32_t port);

// ---- Link and bus

// In Mb/s, 0 for no link, whatever PHY and module say.
void LorvexModelSetLink(MACHINE_DEVICE* device, uint32_t speed);

// On fiber and backplane.
struct LORVEX_MODEL_PARTNER {
    bool Negotiates = true;
    bool SymmetricPause = true;
    bool AsymmetricPause = true;
};
void LorvexModelSetPartner(MACHINE_DEVICE* device, LORVEX_MODEL_PARTNER partner);

// Bus mastering never stops; with `transactions_pending` configuration space says why.
void LorvexModelKeepMastering(MACHINE_DEVICE* device, bool transactions_pending);
