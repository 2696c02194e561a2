// For libraries whose exported functions stand in a table. A row says what becomes of a call, and
// how the log shows its arguments:
//
//     EXPORT(C_CloseSession, &Cryptoki::CloseSession, 8, Session("hSession"))
//
// The library defines EXPORT with what is here, and forms such as "Session" for its log.
#pragma once

#include <p11-kit/pkcs11.h>

#include <cstddef>
#include <string>
#include <tuple>

struct TraceForm;

struct TracedArgument {
    const char* label; // one with "=" stands as it is, the others are aligned
    const TraceForm* form;
};

struct CallText {
    const char* function;
    int labelWidth;
    TracedArgument arguments[8];
};

struct TracedCall {
    const CallText& text;
    const CK_ULONG* values; // of the arguments, in their order, with pointers as numbers
    CK_RV rv = CKR_OK;      // when the call has ended
    bool isPrivate = false; // whether it is about private data
};

struct TracedValue {
    std::string label;      // up to the value
    const CK_ULONG* values; // this one and those behind it
    CK_RV rv;
    bool isPrivate;

    CK_ULONG Number() const { return values[0]; }

    template <typename T>
    const T* Behind(int distance = 0) const {
        return reinterpret_cast<const T*>(values[distance]);
    }
};

// How an argument is shown when the call starts and when it ends, in whole lines. What isn't shown
// then has no such text.
struct TraceForm {
    using Lines = std::string (*)(const TracedValue& value);
    Lines entry;
    Lines exit;

    constexpr TracedArgument operator()(const char* label) const { return {label, this}; }
};

// What the forms make of all arguments, for one of these two times. Labels begin with the margin.
std::string ArgumentLines(const TracedCall& call, TraceForm::Lines TraceForm::*time,
                          const char* margin);

// ---- To define a function that a header declares, by its row ----

template <typename Function>
struct Signature;

template <typename... Parameters>
struct Signature<CK_RV(Parameters...)> {
    template <std::size_t index>
    using Parameter = std::tuple_element_t<index, std::tuple<Parameters...>>;
};

// The parameters of the function, and their names. It has as many as arguments are listed.
#define PARAMETERS(name, ...) JOIN(PARAMETERS, COUNT(__VA_ARGS__))(name)
#define ARGUMENTS(...) JOIN(ARGUMENTS, COUNT(__VA_ARGS__))

#define PARAMETER(name, index) Signature<decltype(name)>::Parameter<index> p##index
#define PARAMETERS1(name) PARAMETER(name, 0)
#define PARAMETERS2(name) PARAMETERS1(name), PARAMETER(name, 1)
#define PARAMETERS3(name) PARAMETERS2(name), PARAMETER(name, 2)
#define PARAMETERS4(name) PARAMETERS3(name), PARAMETER(name, 3)
#define PARAMETERS5(name) PARAMETERS4(name), PARAMETER(name, 4)
#define PARAMETERS6(name) PARAMETERS5(name), PARAMETER(name, 5)
#define PARAMETERS7(name) PARAMETERS6(name), PARAMETER(name, 6)
#define PARAMETERS8(name) PARAMETERS7(name), PARAMETER(name, 7)
#define ARGUMENTS1 p0
#define ARGUMENTS2 ARGUMENTS1, p1
#define ARGUMENTS3 ARGUMENTS2, p2
#define ARGUMENTS4 ARGUMENTS3, p3
#define ARGUMENTS5 ARGUMENTS4, p4
#define ARGUMENTS6 ARGUMENTS5, p5
#define ARGUMENTS7 ARGUMENTS6, p6
#define ARGUMENTS8 ARGUMENTS7, p7
#define COUNT(...) NINTH(__VA_ARGS__, 8, 7, 6, 5, 4, 3, 2, 1, )
#define NINTH(a, b, c, d, e, f, g, h, ninth, ...) ninth
#define JOIN(a, b) JOIN_NOW(a, b)
#define JOIN_NOW(a, b) a##b
