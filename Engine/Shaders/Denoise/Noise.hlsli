#ifndef NOISE_HLSLI
#define NOISE_HLSLI

// What the denoiser's passes tell each other of the noise that is left.

#include "../Frame.hlsli"

static const int kRows = 8;       // that a thread goes through
static const int kNoiseTile = 16; // pixels
static const int kWidestStep = 8; // from a pixel to the neighbours that the last filter looks at

// A tile with noise bears the stamp of its frame, so that nobody needs to clear them. A stale one that looks the same
// costs a little time.
uint NoiseStamp() { return FrameNumber & 0xFF; }

// Most of a picture has settled: only what still flickers is worth its neighbours. What counts as flicker depends on how
// bright it is there.
float VisibleNoise(float3 diffuse, float3 mirrored) { return 0.01 * Luminance(diffuse + mirrored) + 1e-6; }

#endif
