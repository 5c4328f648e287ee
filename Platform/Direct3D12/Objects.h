#pragma once

#include "Platform/Direct3D12/Debug.h"
#include "Platform/Direct3D12/Dxgi.h"

#include <atomic>
#include <cstring>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

namespace SoftwareDevice {

class Device;

/// What every object of the device has: its references, its name, and its place in the device's list of live objects.
class ObjectBase {
public:
    ObjectBase(Device* device, D3D12_DRED_ALLOCATION_TYPE kind);
    virtual ~ObjectBase();
    ObjectBase(const ObjectBase&) = delete;
    ObjectBase& operator=(const ObjectBase&) = delete;

    Device& GetOwner() const { return *m_Device; }
    D3D12_DRED_ALLOCATION_TYPE GetKind() const { return m_Kind; }
    std::string GetName() const;
    ULONG GetReferences() const { return m_References; }

    /// Never given twice, so that a stale pointer can be told from a new object at its address.
    UINT64 GetSerial() const { return m_Serial; }

protected:
    ULONG Retain() { return ++m_References; }
    ULONG Drop();
    HRESULT ReadPrivateData(REFGUID id, UINT* size, void* data);
    HRESULT WritePrivateData(REFGUID id, UINT size, const void* data);
    HRESULT QueryDevice(REFIID id, void** device);

private:
    struct PrivateData {
        GUID Id;
        std::vector<BYTE> Bytes;
    };

    Device* m_Device;
    D3D12_DRED_ALLOCATION_TYPE m_Kind;
    std::atomic<ULONG> m_References = 1;
    UINT64 m_Serial = 0;
    std::vector<PrivateData> m_PrivateData;
};

/// Whether an interface, or one that it extends, bears the id.
template <typename Interface>
bool HasInterface(REFIID id) {
    const auto isOneOf = [&]<typename... Bases>(std::type_identity<std::tuple<Bases...>>) {
        return ((std::is_base_of_v<Bases, Interface> && id == Bases::kId) || ...);
    };
    using Extended = std::tuple<IUnknown, ID3D12Object, ID3D12DeviceChild, ID3D12Pageable, ID3D12CommandList,
                                ID3D12GraphicsCommandList, IDXGIObject, IDXGIAdapter, IDXGIAdapter1, IDXGIOutput,
                                IDXGISwapChain, IDXGISwapChain1>;
    return id == Interface::kId || isOneOf(std::type_identity<Extended>{});
}

/// An object that the device makes: everything that all of them do alike.
template <typename Interface>
class DeviceChild : public Interface, public ObjectBase {
public:
    using ObjectBase::ObjectBase;

    HRESULT QueryInterface(REFIID id, void** object) override {
        if (!object) return E_POINTER;
        if (!HasInterface<Interface>(id)) {
            *object = nullptr;
            return E_NOINTERFACE;
        }
        *object = static_cast<Interface*>(this);
        Retain();
        return S_OK;
    }
    ULONG AddRef() override { return Retain(); }
    ULONG Release() override { return Drop(); }
    HRESULT GetPrivateData(REFGUID id, UINT* size, void* data) override { return ReadPrivateData(id, size, data); }
    HRESULT SetPrivateData(REFGUID id, UINT size, const void* data) override {
        return WritePrivateData(id, size, data);
    }
    HRESULT SetName(LPCSTR name) override {
        return WritePrivateData(WKPDID_D3DDebugObjectNameW, name ? UINT(std::strlen(name)) : 0, name);
    }
    HRESULT GetDevice(REFIID id, void** device) override { return QueryDevice(id, device); }
};

/// Hands a new object to the caller of a creating call; without a place to put it, it only tells that it would work.
template <typename T>
HRESULT HandOut(T* object, REFIID id, void** result) {
    HRESULT code = S_FALSE;
    if (result) code = object->QueryInterface(id, result);
    object->Release();
    return code;
}

/// A reference-counted object that belongs to no device.
template <typename Interface>
class FreeObject : public Interface {
public:
    virtual ~FreeObject() = default;
    HRESULT QueryInterface(REFIID id, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        if (!HasInterface<Interface>(id)) return E_NOINTERFACE;
        *object = static_cast<Interface*>(this);
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++m_References; }
    ULONG Release() override {
        const ULONG left = --m_References;
        if (left == 0) delete this;
        return left;
    }

private:
    std::atomic<ULONG> m_References = 1;
};

} // namespace SoftwareDevice
