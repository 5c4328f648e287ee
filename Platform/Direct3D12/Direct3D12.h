#pragma once

/// Everything of the device that a renderer calls, in one line.
#include "Platform/Direct3D12/Commands.h"
#include "Platform/Direct3D12/Debug.h"
#include "Platform/Direct3D12/Device.h"
#include "Platform/Direct3D12/Dxgi.h"
#include "Platform/Direct3D12/Event.h"
