#ifndef FULL_SCREEN_HLSLI
#define FULL_SCREEN_HLSLI

// One triangle that covers the picture; draw 3 vertices without buffers.

struct FullScreenOutput {
    float4 Position : SV_Position;
};

FullScreenOutput FullScreenTriangle(uint vertex) {
    FullScreenOutput output;
    output.Position = float4(vertex == 1 ? 3 : -1, vertex == 2 ? -3 : 1, 0, 1);
    return output;
}

#endif
