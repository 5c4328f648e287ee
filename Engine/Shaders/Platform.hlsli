#ifndef PLATFORM_HLSLI
#define PLATFORM_HLSLI

// What the shader compiler of this machine's platform layer doesn't know by itself. Include it for:
//
// Ray queries, written as inline ray tracing is, but without the flags in angle brackets:
//
//     RaytracingAccelerationStructure scene : register(t1, space3);
//     RayQuery query;
//     query.TraceRayInline(scene, RAY_FLAG_NONE, 0xFF, ray);
//     while (query.Proceed())
//         if (IsSolid(query.CandidateInstanceID(), query.CandidatePrimitiveIndex(), query.CandidateTriangleBarycentrics()))
//             query.CommitNonOpaqueTriangleHit();
//     if (query.CommittedStatus() == COMMITTED_TRIANGLE_HIT) ...
//
// Proceed gives only triangles that aren't opaque, nearest first; opaque ones are committed by themselves.
//
// Arrays of raw buffers (bindless ones), which the compiler can't declare as ByteAddressBuffer: declare them as
// Buffer<uint4> and read them with LoadRaw. Their views may be raw (R32_TYPELESS) ones.
//
//     Buffer<uint4> buffers[] : register(t0, space2);
//     float4 colour = asfloat(LoadRaw4(buffers[slot], particle * 80 + 16));

// ---- Raw buffers in arrays: offsets are in bytes and multiples of 16 -----------------------------------------------

uint4 LoadRaw4(Buffer<uint4> buffer, uint offset) { return buffer.Load(int(offset >> 4)); }
uint3 LoadRaw3(Buffer<uint4> buffer, uint offset) { return buffer.Load(int(offset >> 4)).xyz; }
uint2 LoadRaw2(Buffer<uint4> buffer, uint offset) { return buffer.Load(int(offset >> 4)).xy; }
uint LoadRaw(Buffer<uint4> buffer, uint offset) { return buffer.Load(int(offset >> 4)).x; }

// ---- Ray queries -----------------------------------------------------------------------------------------------------

#define RaytracingAccelerationStructure Texture3D<float4>

#define RAY_FLAG_NONE 0x00
#define RAY_FLAG_FORCE_OPAQUE 0x01
#define RAY_FLAG_FORCE_NON_OPAQUE 0x02
#define RAY_FLAG_ACCEPT_FIRST_HIT_AND_END_SEARCH 0x04
#define RAY_FLAG_SKIP_CLOSEST_HIT_SHADER 0x08
#define RAY_FLAG_CULL_BACK_FACING_TRIANGLES 0x10
#define RAY_FLAG_CULL_FRONT_FACING_TRIANGLES 0x20
#define RAY_FLAG_CULL_OPAQUE 0x40
#define RAY_FLAG_CULL_NON_OPAQUE 0x80
#define RAY_FLAG_SKIP_TRIANGLES 0x100

#define COMMITTED_NOTHING 0
#define COMMITTED_TRIANGLE_HIT 1
#define CANDIDATE_NON_OPAQUE_TRIANGLE 0

struct RayDesc
{
	float3 Origin;
	float TMin;
	float3 Direction;
	float TMax;
};

// The compiler takes samples through this pair for ray queries; nothing is bound here.
Texture3D<float4> PlatformRays : register(t0, space60);
SamplerState PlatformRaySampler : register(s0, space60);

struct RayHit
{
	float T;
	float2 Barycentrics;
	uint GeometryIndex, PrimitiveIndex, InstanceID, InstanceIndex;
	uint Facts;
};

struct RayQuery
{
	RayDesc Ray;
	float Word;
	float Next;
	bool Done;
	RayHit Candidate, Committed;

	void TraceRayInline(RaytracingAccelerationStructure scene, uint flags, uint instanceMask, RayDesc ray)
	{
		float number = scene.SampleLevel(PlatformRaySampler, float3(0, 0, 0), -1).x;
		Word = (float)((flags & 0x3FF) | (instanceMask & 0xFF) << 10) + number * 262144.0;
		Ray = ray;
		Next = ray.TMin;
		Done = false;
		Candidate.T = -1;
		Candidate.Barycentrics = float2(0, 0);
		Candidate.GeometryIndex = Candidate.PrimitiveIndex = Candidate.InstanceID = Candidate.InstanceIndex = 0;
		Candidate.Facts = 0;
		Committed = Candidate;
	}

	bool Proceed()
	{
		if (Done) return false;
		float4 found = PlatformRays.SampleGrad(PlatformRaySampler, Ray.Origin, Ray.Direction, float3(Next, Ray.TMax, Word));
		float4 rest = PlatformRays.SampleLevel(PlatformRaySampler, found.xyz, 0);
		Candidate.T = found.x;
		Candidate.Barycentrics = found.yz;
		Candidate.GeometryIndex = asuint(found.w);
		Candidate.PrimitiveIndex = asuint(rest.x);
		Candidate.InstanceID = asuint(rest.y);
		Candidate.InstanceIndex = asuint(rest.z);
		Candidate.Facts = asuint(rest.w);
		if (found.x < 0)
		{
			Done = true;
			return false;
		}
		if ((Candidate.Facts & 2) == 0)
		{
			Committed = Candidate;
			Done = true;
			return false;
		}
		Next = found.x;
		return true;
	}

	// Candidates come nearest first, so the first one that is committed is the result.
	void CommitNonOpaqueTriangleHit()
	{
		Committed = Candidate;
		Done = true;
	}
	void Abort() { Done = true; }

	uint CandidateType() { return CANDIDATE_NON_OPAQUE_TRIANGLE; }
	float CandidateTriangleRayT() { return Candidate.T; }
	float2 CandidateTriangleBarycentrics() { return Candidate.Barycentrics; }
	uint CandidatePrimitiveIndex() { return Candidate.PrimitiveIndex; }
	uint CandidateGeometryIndex() { return Candidate.GeometryIndex; }
	uint CandidateInstanceID() { return Candidate.InstanceID; }
	uint CandidateInstanceIndex() { return Candidate.InstanceIndex; }
	bool CandidateTriangleFrontFace() { return (Candidate.Facts & 1) != 0; }

	uint CommittedStatus() { return Committed.T < 0 ? COMMITTED_NOTHING : COMMITTED_TRIANGLE_HIT; }
	float CommittedRayT() { return Committed.T < 0 ? Ray.TMax : Committed.T; }
	float2 CommittedTriangleBarycentrics() { return Committed.Barycentrics; }
	uint CommittedPrimitiveIndex() { return Committed.PrimitiveIndex; }
	uint CommittedGeometryIndex() { return Committed.GeometryIndex; }
	uint CommittedInstanceID() { return Committed.InstanceID; }
	uint CommittedInstanceIndex() { return Committed.InstanceIndex; }
	bool CommittedTriangleFrontFace() { return (Committed.Facts & 1) != 0; }

	float3 WorldRayOrigin() { return Ray.Origin; }
	float3 WorldRayDirection() { return Ray.Direction; }
	float RayTMin() { return Ray.TMin; }
};

#endif
