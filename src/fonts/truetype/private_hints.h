#pragma once

#include "fonts/truetype/exec.h"

// The instructions that only stroke fonts have.

void fzenTtPushAdvance(FzenTtExec& exec);    // 0x28
void fzenTtPrivateSelect(FzenTtExec& exec);  // AA; outside the private mode it only pops
void fzenTtContourDelta(FzenTtExec& exec);   // 0xA7 to 0xA9
void fzenTtRunDelta(FzenTtExec& exec);       // 0xAA to 0xAC
void fzenTtEdgeDelta(FzenTtExec& exec);      // 0xAD to 0xAF

// Moves points by the exceptions that the stack holds as a row of bits, and empties it
// (private_deltas.cpp).
void fzenTtDeltaStream(FzenTtExec& exec);
