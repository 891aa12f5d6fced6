#pragma once

#include <malloc.h>

// Sets the heap up for jobs.
inline void hostPrepareHeap() {
    // Pages are built from millions of small blocks: the heap grows in large steps, keeps what it
    // has, and joins freed blocks at once, which is faster than all of them again and again.
    mallopt(M_TOP_PAD, 64 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    mallopt(M_MXFAST, 0);
    // Bitmaps are made and freed all the time, too; fresh pages of the system are slow.
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
}
