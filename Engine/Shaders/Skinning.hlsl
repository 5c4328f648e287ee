// Bends a mesh by its joints: one thread a vertex, up to four joints each.

cbuffer Constants : register(b0) {
    uint VertexCount;
    uint3 Unused;
};
ByteAddressBuffer BindPose : register(t0); // 48 bytes a vertex: position, normal, uv, tangent
ByteAddressBuffer Skin : register(t1);     // 24 bytes a vertex: four 16-bit joints, four weights
ByteAddressBuffer Joints : register(t2);   // matrices from the bind pose to the pose
RWByteAddressBuffer Posed : register(u0);

float4 LoadRow(uint joint, uint row) { return asfloat(Joints.Load4(joint * 64 + row * 16)); }

[numthreads(64, 1, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    const uint vertex = thread.x;
    if (vertex >= VertexCount) return;
    const uint2 packed = Skin.Load2(vertex * 24);
    const float4 weights = asfloat(Skin.Load4(vertex * 24 + 8));
    const uint joints[4] = {packed.x & 0xFFFF, packed.x >> 16, packed.y & 0xFFFF, packed.y >> 16};

    float4 x = 0, y = 0, z = 0, w = 0;
    for (uint i = 0; i < 4; ++i) {
        x += LoadRow(joints[i], 0) * weights[i];
        y += LoadRow(joints[i], 1) * weights[i];
        z += LoadRow(joints[i], 2) * weights[i];
        w += LoadRow(joints[i], 3) * weights[i];
    }

    const uint at = vertex * 48;
    const float3 position = asfloat(BindPose.Load3(at)), normal = asfloat(BindPose.Load3(at + 12));
    const float2 uv = asfloat(BindPose.Load2(at + 24));
    const float4 tangent = asfloat(BindPose.Load4(at + 32));
    const float3 posed = position.x * x.xyz + position.y * y.xyz + position.z * z.xyz + w.xyz;
    const float3 turned = normalize(normal.x * x.xyz + normal.y * y.xyz + normal.z * z.xyz);
    const float3 along = normalize(tangent.x * x.xyz + tangent.y * y.xyz + tangent.z * z.xyz);
    Posed.Store3(at, asuint(posed));
    Posed.Store3(at + 12, asuint(turned));
    Posed.Store2(at + 24, asuint(uv));
    Posed.Store4(at + 32, asuint(float4(along, tangent.w)));
}
