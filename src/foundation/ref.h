#pragma once

#include <cstddef>
#include <utility>

// A counted reference to an object with addRef() and release(), such as a stream or a part.
template <class T>
class cmnRef {
  public:
    cmnRef() noexcept = default;
    cmnRef(std::nullptr_t) noexcept {}
    cmnRef(const cmnRef& other) noexcept : object_(other.object_) { retain(); }
    cmnRef(cmnRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    cmnRef(const cmnRef<U>& other) noexcept : object_(other.get()) {
        retain();
    }
    template <class U>
    cmnRef(cmnRef<U>&& other) noexcept : object_(other.detach()) {}
    ~cmnRef() { reset(); }
    cmnRef& operator=(cmnRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over the reference that the caller holds (a new object is born with one).
    static cmnRef adopt(T* object) noexcept {
        cmnRef ref;
        ref.object_ = object;
        return ref;
    }
    // Adds a reference; the caller keeps his.
    static cmnRef share(T* object) noexcept {
        cmnRef ref = adopt(object);
        ref.retain();
        return ref;
    }

    void reset() noexcept {
        if (T* object = std::exchange(object_, nullptr))
            object->release();
    }
    // Hands the reference to the caller.
    T* detach() noexcept { return std::exchange(object_, nullptr); }

    T* get() const noexcept { return object_; }
    T* operator->() const noexcept { return object_; }
    T& operator*() const noexcept { return *object_; }
    explicit operator bool() const noexcept { return object_ != nullptr; }
    friend bool operator==(const cmnRef& a, const cmnRef& b) noexcept {
        return a.object_ == b.object_;
    }

  private:
    void retain() noexcept {
        if (object_)
            object_->addRef();
    }

    T* object_ = nullptr;
};

template <class T, class... Args>
cmnRef<T> cmnMake(Args&&... args) {
    return cmnRef<T>::adopt(new T(std::forward<Args>(args)...));
}
