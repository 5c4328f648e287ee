// Flat shapes, text and pictures over the finished frame.

cbuffer Pass : register(b0) {
    float2 Scale;    // 2 / size of the target
    uint IsCoverage; // the texture holds one channel: how much of a pixel is covered
    uint Unused;
};
Texture2D<float4> Picture : register(t0);
SamplerState Linear : register(s0);

struct VertexInput {
    float2 Position : POSITION;
    float2 Uv : TEXCOORD0;
    float4 Color : COLOR;
    float2 Offset : TEXCOORD1;   // from the shape's centre
    float2 HalfSize : TEXCOORD2; // 0 for what is no shape
    float2 Edge : TEXCOORD3;     // corner radius, border width
};

struct VertexOutput {
    float4 Position : SV_Position;
    float4 Color : COLOR;
    float2 Uv : TEXCOORD0;
    float2 Offset : TEXCOORD1;
    nointerpolation float2 HalfSize : TEXCOORD2;
    nointerpolation float2 Edge : TEXCOORD3;
};

VertexOutput VSMain(VertexInput input) {
    VertexOutput output;
    output.Position = float4(input.Position.x * Scale.x - 1, 1 - input.Position.y * Scale.y, 0, 1);
    output.Color = input.Color;
    output.Uv = input.Uv;
    output.Offset = input.Offset;
    output.HalfSize = input.HalfSize;
    output.Edge = input.Edge;
    return output;
}

// Pixels from the outline of a rounded rectangle, negative inside.
float OutlineDistance(float2 offset, float2 halfSize, float radius) {
    radius = min(radius, min(halfSize.x, halfSize.y));
    const float2 corner = abs(offset) - halfSize + radius;
    return length(max(corner, 0)) + min(max(corner.x, corner.y), 0) - radius;
}

float4 PSMain(VertexOutput input) : SV_Target0 {
    const float4 texel = Picture.SampleLevel(Linear, input.Uv, 0);
    float4 color = input.Color * (IsCoverage != 0 ? float4(1, 1, 1, texel.r) : texel);
    if (input.HalfSize.x > 0) {
        const float distance = OutlineDistance(input.Offset, input.HalfSize, input.Edge.x);
        float covered = saturate(0.5 - distance);
        if (input.Edge.y > 0) covered *= saturate(0.5 + distance + input.Edge.y);
        color.a *= covered;
    }
    return color;
}
