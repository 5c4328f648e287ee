#pragma once

#include "View/GreyboxPart.h"

/// Appends a glowing box along a line, such as a beam or a tracer. It casts no shadow.
void AddSegmentPart(GreyboxParts& parts, const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end, float width,
                    const DirectX::XMFLOAT4& color, float glow);
