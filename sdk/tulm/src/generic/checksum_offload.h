// Tests of the offloads that change or judge a packet: checksums and LinkSec. They end at the first
// packet that fails, and leave the adapter stopped.
#pragma once
#include "tulm/diagnostics.h"

// PacketsToSend packets for each of IPv4, TCP and UDP; EnableOffloads chooses a tag header.
TULM_FEATURE_TEST _TulmGenericTestTxChecksumOffload;
// PacketsToSend packets with a right IPv4 header checksum, then as many with a wrong one. The
// family's CheckReceiveChecksumOffload takes each.
TULM_FEATURE_TEST _TulmGenericTestRxChecksumOffload;
// Puts the enabled offloads back as they were.
TULM_FEATURE_TEST _TulmGenericTestLinkSec;
