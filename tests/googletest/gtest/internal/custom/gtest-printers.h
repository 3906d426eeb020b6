#pragma once

#include <expected>
#include <ostream>
#include <string>
#include <string_view>
#include <system_error>
#include <type_traits>

// GoogleTest includes this file, by this name, to learn to print what it would show as bytes.
namespace testing::internal {

// Identifiers, addresses, times and errors of ours.
template <class T>
    requires requires(const T& value) { std::string_view(value.text()); }
class UniversalPrinter<T> {
public:
    static void Print(const T& value, std::ostream* stream) { *stream << std::string_view(value.text()); }
};

template <>
class UniversalPrinter<std::error_code> {
public:
    static void Print(const std::error_code& error, std::ostream* stream) { *stream << error.message(); }
};

template <>
class UniversalPrinter<std::errc> {
public:
    static void Print(std::errc error, std::ostream* stream) {
        UniversalPrint(std::make_error_code(error), stream);
    }
};

// A Result.
template <class T, class E>
class UniversalPrinter<std::expected<T, E>> {
public:
    static void Print(const std::expected<T, E>& result, std::ostream* stream) {
        if (!result) {
            *stream << "error: ";
            UniversalPrint(result.error(), stream);
        } else if constexpr (std::is_void_v<T>) {
            *stream << "success";
        } else {
            UniversalPrint(*result, stream);
        }
    }
};

// The text that it is compared with, which would be shown as an address.
template <class E>
class FormatForComparison<const char*, std::expected<std::string, E>> {
public:
    static std::string Format(const char* text) { return PrintToString(text); }
};

}  // namespace testing::internal
