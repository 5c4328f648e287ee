#ifndef FULL_SCREEN_HLSLI
#define FULL_SCREEN_HLSLI

// One triangle that covers the picture; draw 3 vertices without buffers.

struct FullScreenOutput {
    float4 Position : SV_Position;
    float2 Uv : TEXCOORD0; // 0..1, y downward
};

FullScreenOutput FullScreenTriangle(uint vertex) {
    FullScreenOutput output;
    output.Uv = float2(vertex == 1 ? 2 : 0, vertex == 2 ? 2 : 0);
    output.Position = float4(output.Uv.x * 2 - 1, 1 - output.Uv.y * 2, 0, 1);
    return output;
}

#endif
