#pragma once

#include "Platform/Direct3D12/Types.h"

#include <cstddef>
#include <type_traits>
#include <utility>

/// Gives an interface its id. The second word tells the interfaces of one layer apart.
#define D3D12_INTERFACE_ID(number) static constexpr GUID kId = {0x4D56443344313200ull, number}

/// The base of every reference-counted object. Objects are born with one reference.
struct IUnknown {
    D3D12_INTERFACE_ID(1);

    /// Gives another interface of the same object, with a reference of its own; E_NOINTERFACE when it has none.
    virtual HRESULT QueryInterface(REFIID id, void** object) = 0;
    virtual ULONG AddRef() = 0;

    /// Drops a reference; the last one destroys the object. Gives the references left.
    virtual ULONG Release() = 0;

protected:
    ~IUnknown() = default;
};

/// A smart pointer that holds one reference.
template <typename T>
class ComPtr {
public:
    ComPtr() = default;
    ComPtr(std::nullptr_t) {}
    ComPtr(T* object) : m_Object(object) { Retain(); }
    ComPtr(const ComPtr& other) : m_Object(other.m_Object) { Retain(); }
    ComPtr(ComPtr&& other) noexcept : m_Object(std::exchange(other.m_Object, nullptr)) {}
    template <typename U>
    requires std::is_convertible_v<U*, T*> ComPtr(const ComPtr<U>& other) : m_Object(other.Get()) { Retain(); }
    template <typename U>
    requires std::is_convertible_v<U*, T*> ComPtr(ComPtr<U>&& other)
    noexcept : m_Object(other.Detach()) {}
    ~ComPtr() { Reset(); }

    ComPtr& operator=(ComPtr other) noexcept {
        std::swap(m_Object, other.m_Object);
        return *this;
    }

    T* Get() const { return m_Object; }
    T* operator->() const { return m_Object; }
    T& operator*() const { return *m_Object; }
    explicit operator bool() const { return m_Object != nullptr; }

    /// The pointer's address, for calls that fill it. Releases what was held before.
    T** operator&() { return ReleaseAndGetAddressOf(); }
    T** ReleaseAndGetAddressOf() {
        Reset();
        return &m_Object;
    }

    /// The pointer's address with its object left in place, for calls that take a list.
    T* const* GetAddressOf() const { return &m_Object; }
    T** GetAddressOf() { return &m_Object; }

    void Reset() {
        if (T* old = std::exchange(m_Object, nullptr)) old->Release();
    }

    /// Takes over a reference that the caller already holds.
    void Attach(T* object) {
        Reset();
        m_Object = object;
    }

    /// Hands the reference to the caller.
    T* Detach() { return std::exchange(m_Object, nullptr); }

    /// Asks the object for another of its interfaces: pointer.As(&other).
    template <typename U>
    HRESULT As(U** other) const {
        return m_Object->QueryInterface(U::kId, reinterpret_cast<void**>(other));
    }

    bool operator==(const ComPtr& other) const { return m_Object == other.m_Object; }
    bool operator==(const T* other) const { return m_Object == other; }
    bool operator==(std::nullptr_t) const { return m_Object == nullptr; }

private:
    void Retain() {
        if (m_Object) m_Object->AddRef();
    }

    T* m_Object = nullptr;
};

namespace Direct3D12Detail {
template <typename T>
constexpr const GUID& IdOf(T**) {
    return T::kId;
}
template <typename T>
constexpr const GUID& IdOf(ComPtr<T>*) {
    return T::kId;
}
template <typename T>
void** AddressOf(T** object) {
    return reinterpret_cast<void**>(object);
}
} // namespace Direct3D12Detail

/// The two last arguments of a creating call: the id of the wanted interface and where to put it.
#define IID_PPV_ARGS(pointer) Direct3D12Detail::IdOf(pointer), Direct3D12Detail::AddressOf(pointer)

/// A block of bytes: compiled shaders, serialised root signatures, error texts.
struct ID3DBlob : IUnknown {
    D3D12_INTERFACE_ID(2);
    virtual void* GetBufferPointer() = 0;
    virtual SIZE_T GetBufferSize() = 0;
};

HRESULT D3DCreateBlob(SIZE_T size, ID3DBlob** blob);
