#ifndef CUBE_FACE_HLSLI
#define CUBE_FACE_HLSLI

// The direction through a place of a cube's face, from -1 to 1 with y downward; not normalised.
float3 FaceDirection(uint face, float2 place) {
    switch (face) {
    case 0: return float3(1, -place.y, -place.x);
    case 1: return float3(-1, -place.y, place.x);
    case 2: return float3(place.x, 1, place.y);
    case 3: return float3(place.x, -1, -place.y);
    case 4: return float3(place.x, -place.y, 1);
    default: return float3(-place.x, -place.y, -1);
    }
}

#endif
