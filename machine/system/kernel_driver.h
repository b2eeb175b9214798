// The kernel driver's requests. Each comes as an envelope: u64 number, u32 size of the block, four
// bytes without a meaning, then the block, into which the driver writes its answer.
#pragma once
#include <cstdint>
#include <string>

#include "machine/model.h"

// The block's size counts, not `length_sent`. False, with nothing written: the request is unknown,
// its block is too small, or it is the one to fail.
bool MachineDriverRequest(uint32_t control_code, void* envelope, uint32_t length_sent);

// The path that the driver reports for a function; it begins with \??\ .
std::string MachineKernelPath(const MACHINE_DEVICE* device);
