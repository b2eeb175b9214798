// Copies to and from the DMA memory through which a controller's firmware takes commands and gives
// answers. A copy that goes through the kernel driver has no result, and a lost one leaves what was
// there before: the firmware would run an old command, or write an old buffer to the NVM. So these
// compare what has arrived, and copy a second time.
#pragma once
#include <cstdint>

// False: it did not arrive. Without `host` there is nothing to copy, which is a success.
[[nodiscard]] bool _VekCopyToDma(void* dma, const void* host, uint32_t size);
[[nodiscard]] bool _VekCopyFromDma(void* host, const void* dma, uint32_t size);

// Fills it with zeros, also when one request is lost: for rings, where an old descriptor would
// count as in flight for good.
void _VekClearDma(void* dma, uint32_t size);
