/*
 * Gives callers one interface for coherent and filtered traces of eight rays, that of Embree 3,
 * whichever of the two headers is found.
 */
#pragma once

#if __has_include(<embree3/rtcore.h>)
#include <embree3/rtcore.h>
#else
#include <embree4/rtcore.h>

// Embree 4, which Debian 13 has, takes the context of a trace in pieces. Here it is whole, as in Embree 3.

constexpr RTCSceneFlags RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION = RTC_SCENE_FLAG_FILTER_FUNCTION_IN_ARGUMENTS;
constexpr RTCRayQueryFlags RTC_INTERSECT_CONTEXT_FLAG_COHERENT =
    RTCRayQueryFlags(RTC_RAY_QUERY_FLAG_COHERENT | RTC_RAY_QUERY_FLAG_INVOKE_ARGUMENT_FILTER);

struct RTCIntersectContext : RTCRayQueryContext, RTCIntersectArguments {};

inline void rtcInitIntersectContext(RTCIntersectContext* context) {
    rtcInitRayQueryContext(context);
    rtcInitIntersectArguments(context);
    // Must come after both calls above, since rtcInitIntersectArguments resets the context pointer
    // and the flags. The object now points to its own query part, so a copy of it would still
    // point to the first one.
    context->context = context;
    context->flags = RTC_RAY_QUERY_FLAG_INVOKE_ARGUMENT_FILTER;
}

inline void rtcIntersect8(const int* valid, RTCScene scene, RTCIntersectContext* context, RTCRayHit8* rays) {
    rtcIntersect8(valid, scene, rays, context);
}

inline void rtcOccluded8(const int* valid, RTCScene scene, RTCIntersectContext* context, RTCRay8* rays) {
    RTCOccludedArguments arguments = {context->flags, context->feature_mask, context, context->filter, nullptr};
    rtcOccluded8(valid, scene, rays, &arguments);
}

#endif
