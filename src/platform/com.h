#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

#include "platform/uuid.h"

using HRESULT = int32_t;
using ULONG = uint32_t;
using BOOL = int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
inline constexpr HRESULT E_POINTER = HRESULT(0x80004003);
inline constexpr HRESULT E_FAIL = HRESULT(0x80004005);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = HRESULT(0x80040111);
inline constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);

constexpr bool SUCCEEDED(HRESULT result) {
    return result >= 0;
}
constexpr bool FAILED(HRESULT result) {
    return result < 0;
}

// The base of all COM interfaces. Objects live as long as someone holds a reference: there is no
// virtual destructor in an interface.
class IUnknown {
  public:
    virtual HRESULT QueryInterface(const GUID& id, void** object) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;

  protected:
    ~IUnknown() = default;
};

// Holds a reference to a COM object.
template <class Interface>
class platformPointer {
  public:
    platformPointer() = default;
    // Takes over the caller's reference.
    explicit platformPointer(Interface* object) : object_(object) {}
    platformPointer(platformPointer&& other) noexcept
        : object_(std::exchange(other.object_, nullptr)) {}
    platformPointer& operator=(platformPointer&& other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~platformPointer() {
        if (object_)
            object_->Release();
    }
    // Asks any object for the interface; empty when it doesn't offer it.
    static platformPointer query(IUnknown* object) {
        void* found = nullptr;
        if (!object || FAILED(object->QueryInterface(Interface::id, &found)))
            found = nullptr;
        return platformPointer(static_cast<Interface*>(found));
    }
    // Adds a reference; the caller keeps its own.
    static platformPointer share(Interface* object) {
        if (object)
            object->AddRef();
        return platformPointer(object);
    }

    Interface* get() const { return object_; }
    // Hands the reference to the caller.
    Interface* detach() { return std::exchange(object_, nullptr); }
    Interface* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }

  private:
    Interface* object_ = nullptr;
};

inline constexpr GUID IID_IUnknown = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

enum VARTYPE : uint16_t {
    VT_EMPTY = 0,
    VT_I4 = 3,
    VT_BSTR = 8,
    VT_DISPATCH = 9,  // a reference to an object that offers IPrinterPropertyBag
    VT_UNKNOWN = 13,
    VT_UI4 = 19,
    VT_I8 = 20,
    VT_UI8 = 21,
};

// A value of one of the types above. It is copied and cleared explicitly, as it crosses the
// boundary between the host and the module.
struct VARIANT {
    VARTYPE vt = VT_EMPTY;
    union {
        int32_t lVal;
        uint32_t ulVal;
        int64_t llVal;
        uint64_t ullVal = 0;
        char16_t* bstrVal;   // NUL-terminated, owned; null stands for the empty text
        IUnknown* punkVal;   // holds a reference; may be null
        IUnknown* pdispVal;  // the same place
    };
};

// Frees what the value owns and makes it empty.
void VariantClear(VARIANT& value);
// Clears `to` and makes it a copy with its own text or reference. E_OUTOFMEMORY leaves it empty.
HRESULT VariantCopy(VARIANT& to, const VARIANT& from);
// Clears `to` and makes it a text.
HRESULT VariantSetText(VARIANT& to, std::u16string_view text);
