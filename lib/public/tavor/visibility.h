#pragma once

// Set on a namespace block, this exports all that the block declares: casts and catches then work across
// shared libraries. Everything else stays hidden.
#define TAVOR_PUBLIC [[gnu::visibility("default")]]
