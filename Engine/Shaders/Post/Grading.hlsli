#ifndef GRADING_HLSLI
#define GRADING_HLSLI

// The table of graded colours: 32 slices of 32 x 32 side by side. Light without an upper end is folded into 0..1.

float3 FoldColor(float3 color) { return sqrt(color / (1 + color)); }
float3 UnfoldColor(float3 folded) {
    const float3 square = min(folded * folded, 0.9995);
    return square / (1 - square);
}

#endif
