#ifndef IRRADIANCE_PROBE_HLSLI
#define IRRADIANCE_PROBE_HLSLI

// A probe in its 64 bytes: the light that a surface gets whose normal points along +x, -x, +y, -y, +z or -z, and how
// far the probe can be trusted, in 16-bit floats.

static const uint kProbeBytes = 64;

uint2 PackLight(float4 light) {
    return uint2(f32tof16(light.r) | f32tof16(light.g) << 16, f32tof16(light.b) | f32tof16(light.a) << 16);
}
float4 UnpackLight(uint2 words) {
    return float4(f16tof32(words.x & 0xFFFF), f16tof32(words.x >> 16), f16tof32(words.y & 0xFFFF), f16tof32(words.y >> 16));
}

#endif
