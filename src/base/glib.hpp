/*
 * Ties GLib's manual memory rules to C++ lifetimes: object references are dropped, errors cleared
 * and returned texts freed without a call by the user. The wrappers convert to the raw pointers
 * that GLib functions take, so they can be passed straight to them.
 */
#pragma once
#include <gio/gio.h>
#include <string>
#include <utility>

namespace orvane_yorn {

// One reference to a GObject.
template <typename T> class Ref {
public:
    Ref() = default;
    // Takes over a reference the caller already owns and adds none; a borrowed pointer needs
    // g_object_ref first. The cast isn't checked, so T must be the object's real type.
    explicit Ref(void* owned)
        : object(static_cast<T*>(owned))
    {
    }
    Ref(const Ref& other)
        : object(other.object ? static_cast<T*>(g_object_ref(other.object)) : nullptr)
    {
    }
    Ref(Ref&& other) noexcept
        : object(std::exchange(other.object, nullptr))
    {
    }
    // The parameter is already a copy or a moved value, so one operator serves both, and
    // self-assignment works. The former object is released with the parameter.
    Ref& operator=(Ref other) noexcept
    {
        std::swap(object, other.object);
        return *this;
    }
    ~Ref()
    {
        if (object)
            g_object_unref(object);
    }
    T* get() const { return object; }
    // Lends the pointer without a reference; it is good only while some reference remains.
    operator T*() const { return object; }

private:
    T* object = nullptr;
};

// The place for a GLib call's error: `Failure failure; g_call(…, failure.slot());`
class Failure {
public:
    Failure() = default;
    Failure(const Failure&) = delete;
    ~Failure() { g_clear_error(&error); }
    // GLib wants the error to be null before a call, so an earlier one is cleared and the same
    // Failure can serve several calls.
    GError** slot()
    {
        g_clear_error(&error);
        return &error;
    }
    explicit operator bool() const { return error; }
    bool is(GQuark domain, int code) const { return g_error_matches(error, domain, code); }
    GQuark domain() const { return error ? error->domain : 0; }
    std::string text() const { return error ? error->message : ""; }

private:
    GError* error = nullptr;
};

// Copies and frees a text that GLib made; null gives "".
inline std::string take_text(char* owned)
{
    std::string text = owned ? owned : "";
    g_free(owned);
    return text;
}

} // namespace orvane_yorn
