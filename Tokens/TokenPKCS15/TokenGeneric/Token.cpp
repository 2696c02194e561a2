// The exported functions, each with its trace around the factory's function of the same name.
#include "DialogBridge/Process/UserWait.h"
#include "TokenModule/token_module.h"
#include "TokenPKCS15/TokenGeneric/CallTrace.h"
#include "TokenPKCS15/TokenGeneric/TokText.h"
#include "TokenPKCS15/TokenGeneric/TokenModule.h"
#include "TraceText/TraceText.h"

#include <string>

// Programs find these only by the names that C++ gives them. The PKCS#11 library asks for the plain
// names, and takes it that the module doesn't encrypt.
#pragma GCC visibility push(default)
CK_RV TOK_Encrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength);
CK_RV TOK_CheckToken(CK_SLOT_ID slot);
CK_RV TOK_GetLastError(CK_ULONG* code, CK_BYTE* text, CK_ULONG* length);
#pragma GCC visibility pop

namespace {

// For calls that tell nothing but their return value.
void Nothing(TraceLines&, CK_RV) {}

// Joins the two layers around a call: Run supplies the factory, TraceCall gets the work between
// its two describing callbacks, and the CK_RV goes back through both. decltype(Nothing) is a
// function type, so the default argument binds to Nothing itself and calls without output simply
// leave it out.
template <typename In, typename Work, typename Out = decltype(Nothing)>
CK_RV Traced(const char* function, const In& in, const Work& work, const Out& out = Nothing) {
    // The captures are references to the arguments of the exported function, which live until this
    // returns. None of the callbacks may be kept for later, or it would read variables that are
    // gone.
    return TokenModule::Run([&](CTokFactory& factory) {
        return TraceCall(
            function, in, [&] { return work(factory); }, out);
    });
}

// Lets the trace read a number whose pointer the caller may have left null. Null and a stored 0
// give the same result, so code that has to tell them apart tests the pointer itself, as countText
// in TOK_ReadObject does.
CK_ULONG NumberAt(const CK_ULONG* number) {
    return number != nullptr ? *number : 0;
}

// A length or a number that a call has written: a failed one may have left it as it was.
CK_ULONG Written(CK_RV rv, const CK_ULONG* number) {
    // The result says how much of an output buffer the trace may read. If the caller offers 256
    // bytes and the call returns CKR_BUFFER_TOO_SMALL, this gives 0 and the buffer stays unread.
    // After CKR_OK with 128 stored it gives 128.
    return rv == CKR_OK ? NumberAt(number) : 0;
}

// After a failed call the buffer may still hold whatever the caller left there, so the text is
// empty then. The limit is needed because texts of fixed width in PKCS#11 are padded with blanks
// and needn't end with a zero.
std::string TextOf(CK_RV rv, const CK_BYTE* text, std::size_t longest) {
    return rv == CKR_OK ? TraceText::get_text(text, longest) : "";
}

// Both results are literals, which live as long as the program, so the pointer can be passed on
// without a copy.
const char* BoolText(bool value) {
    return value ? "TRUE" : "FALSE";
}

// Just CK_TRUE, which is 1, counts as TRUE: a byte of 2 is shown as FALSE. A null pointer gets its
// own text, so that it isn't taken for an object that is public.
const char* PrivacyOf(const CK_BBOOL* isPrivate) {
    return isPrivate == nullptr ? "NULL_PTR" : BoolText(*isPrivate == CK_TRUE);
}

// ---- Calls of one form ----

// What the cards don't do.
auto Refuse(CK_SLOT_ID slot) {
    // The slot is captured by value because the lambda outlives this function, whose parameter is
    // gone when the work runs. Of a refused call the factory learns the slot and nothing else; the
    // other arguments reach the log alone.
    return [slot](CTokFactory& factory) { return factory.RefuseMechanism(slot); };
}

// Describes the input of calls whose one argument is the slot. As in Refuse, the lambda is
// returned and must hold its own copy of the number.
auto SlotOnly(CK_SLOT_ID slot) {
    return [slot](TraceLines& in) { in.Line("slotID", slot); };
}

// Common form of the calls that start an operation with a key. The template and its count are
// described here but not handed to the work, so a caller that wants the factory to see them has to
// capture them in its own lambda.
template <typename Work>
CK_RV Init(const char* function, CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
           CK_OBJECT_HANDLE key, const CK_ATTRIBUTE* attributes, CK_ULONG count, const Work& work) {
    return Traced(
        function,
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pMechanism", mechanism, "\n", TokText::get_mechanism(mechanism));
            // get_handle takes a pointer, so that it also serves calls where the handle is
            // optional. Here the address is that of the parameter and can't be null.
            in.Line("hKey", TokText::get_handle(&key));
            in.Line("pTemplate", attributes, "\n", TokText::get_template(attributes, count));
            in.Line("ulCount", count);
        },
        work);
}

// Signatures and digests, also of texts that nobody else is to read.
template <typename Work>
CK_RV Transform(const char* function, CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length,
                const char* outName, const CK_BYTE* out, const char* outLengthName,
                const CK_ULONG* outLength, const Work& work) {
    // The input data is shown by its length, the result by its bytes. Before the work just the
    // address of the result buffer is given, since nothing has been written there yet.
    return Traced(
        function,
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pData", data, " ", TokText::get_secret(data, length));
            in.Line("ulDataLen", length).Line(outName, out);
            in.At(outLengthName, outLength, NumberAt(outLength));
        },
        work,
        [&](TraceLines& lines, CK_RV rv) {
            // Written keeps the trace from reading the buffer after a failure. When the caller
            // passes a null buffer to ask for the length, the call may succeed with a length but
            // no bytes; get_value then gets the null pointer and shows it as such.
            lines.At(outName, out, TokText::get_value(out, Written(rv, outLength)));
            // Read without regard to the return value, unlike the length used for the buffer
            // above. So the log also has the number that a failed call left, such as the size it
            // needs.
            lines.At(outLengthName, outLength, NumberAt(outLength));
        });
}

} // namespace

// ---- Module and slots ----

CK_RV TOK_Initialize(CK_VERSION* version) {
    // Goes through Start where the other calls use Run. The trace lies inside, so what Start does
    // before it calls the lambda isn't part of this entry.
    return TokenModule::Start([&](CTokFactory& factory) {
        return TraceCall(
            "TOK_Initialize", [&](TraceLines& in) { in.Line("pVersion", version); },
            [&] {
                TOK_TRACE("Calling InitResources...");
                // The tracker is started before the factory initializes, and whether that succeeds
                // or not: the order is fixed here, and nothing in this function stops the tracker
                // again when Initialize fails.
                TokenModule::StartTracker();
                return factory.Initialize(version);
            },
            [&](TraceLines& out, CK_RV rv) {
                // The version is shown after success alone. Otherwise a null pointer is passed,
                // since the caller's structure may not have been filled.
                out.At("pVersion", version, TokText::get_version(rv == CKR_OK ? version : nullptr));
            });
    });
}

// The argument is ignored. No factory is at hand in End's callback, so the entry is written
// directly instead of through TraceCall, and the check for logging has to be made here. The entry
// has no arguments.
CK_RV TOK_Finalize(void*) {
    return TokenModule::End([] {
        if (IsLogging())
            WriteEntry("TOK_Finalize", [](TraceLines&) {});
    });
}

// Hands the listener on without Run or Start, so this function itself needs no factory and leaves
// no trace. The pointer is passed as it comes, also when it is null, and the result is CKR_OK in
// each case.
CK_RV TOK_SetUserWaitListener(void (*listener)()) {
    VC::SetUserWaitListener(listener);
    return CKR_OK;
}

// The lambda for the work copies the pointers, not what they name, so the factory writes straight
// into the caller's list and count.
CK_RV TOK_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count) {
    return Traced(
        "TOK_GetSlotList",
        [&](TraceLines& in) {
            in.Line("tokenPresent", BoolText(tokenPresent != CK_FALSE));
            in.At("pSlotList", slots, slots != nullptr ? "EMPTY" : "ALLOCATED");
        },
        [=](CTokFactory& factory) { return factory.GetSlotList(tokenPresent, slots, count); },
        [&](TraceLines& out, CK_RV rv) {
            // The list is read up to the count that a successful call has stored. If the caller
            // has room for 1 slot, there are 3 and the call fails, no ID is read, while the count
            // below still shows what the call left there.
            out.Line("pSlotList", slots, ", {", TokText::get_ID_list(slots, Written(rv, count)),
                     "}");
            out.At("pulCount", count, NumberAt(count));
        });
}

CK_RV TOK_GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    return Traced(
        "TOK_GetSlotInfo",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("pInfo", info).Line("pVirtualName", applicationName);
        },
        [=](CTokFactory& factory) {
            // The trace below describes the structure without looking at the return value.
            // Clearing it first gives a failed call zeros to show instead of the caller's old
            // memory. The caller sees this too: its structure is emptied even when the call fails.
            if (info != nullptr)
                *info = {};
            return factory.GetSlotInfo(slot, info, applicationName);
        },
        [&](TraceLines& out, CK_RV rv) {
            out.Line("slotID", slot).Line("pInfo", info, "\n", TokText::get_slot_info(info));
            // The name is limited to 20 characters and shown after success alone, because this
            // buffer, unlike the structure, isn't cleared before the call.
            out.At("pVirtualName", applicationName, TextOf(rv, applicationName, 20));
        });
}

CK_RV TOK_GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName) {
    return Traced(
        "TOK_GetTokenInfo",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("pInfo", info).Line("pAID", extraName);
        },
        [=](CTokFactory& factory) {
            // Cleared for the same reason as in TOK_GetSlotInfo: get_token_info reads the
            // structure after a failure as well. Without this the log could show fields that no
            // token has supplied.
            if (info != nullptr)
                *info = {};
            return factory.GetTokenInfo(slot, info, extraName);
        },
        [&](TraceLines& out, CK_RV rv) {
            out.Line("slotID", slot).Line("pInfo", info, "\n", TokText::get_token_info(info));
            // At most 48 characters are read from the buffer. The factory gets no length for it,
            // so the caller must provide enough room beforehand.
            out.At("pAID", extraName, TextOf(rv, extraName, 48));
        });
}

CK_RV TOK_Open(CK_SLOT_ID slot) {
    return Traced("TOK_Open", SlotOnly(slot),
                  [=](CTokFactory& factory) { return factory.Open(slot); });
}

CK_RV TOK_Close(CK_SLOT_ID slot) {
    return Traced("TOK_Close", SlotOnly(slot),
                  [=](CTokFactory& factory) { return factory.Close(slot); });
}

// The result is fixed and the factory isn't asked. The call still passes through Traced, so that
// it appears in the log like the others and depends on Run in the same way.
CK_RV TOK_CheckToken(CK_SLOT_ID slot) {
    return Traced("TOK_CheckToken", SlotOnly(slot),
                  [](CTokFactory&) { return TOK_RESULT(CKR_FUNCTION_NOT_SUPPORTED); });
}

CK_RV TOK_GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status) {
    return Traced(
        "TOK_GetDeviceStatus",
        [&](TraceLines& in) { in.Line("slotID", slot).Line("pDeviceStatus", status); },
        [=](CTokFactory& factory) { return factory.GetDeviceStatus(slot, status); },
        [&](TraceLines& out, CK_RV) {
            out.Line("pDeviceStatus", status, "\n", TokText::get_device_status(status));
        });
}

CK_RV TOK_GetDeviceError(CK_SLOT_ID slot, CK_ULONG* error) {
    return Traced(
        "TOK_GetDeviceError",
        [&](TraceLines& in) { in.Line("slotID", slot).Line("pulDeviceError", error); },
        [=](CTokFactory& factory) { return factory.GetDeviceError(error); },
        [&](TraceLines& out, CK_RV rv) {
            out.At("pulDeviceError      = ", error, Written(rv, error));
        });
}

CK_RV TOK_GetLastError(CK_ULONG* code, CK_BYTE* text, CK_ULONG* length) {
    return Traced(
        "TOK_GetLastError",
        [&](TraceLines& in) {
            // The code is read before the call, so the pointer must name an initialized number or
            // be null. It isn't shown again afterwards.
            in.At("pulCustomError", code, NumberAt(code));
            in.Line("pErrorDesc", text).Line("pulDescLen", length);
        },
        [=](CTokFactory& factory) { return factory.GetLastError(code, text, length); },
        [&](TraceLines& out, CK_RV) {
            // The length is the buffer's one, of which the call needn't have filled anything.
            out.At("pErrorDesc", text, text != nullptr ? "" : "NULL_PTR");
            out.Line("pulDescLen", length, " ", NumberAt(length));
        });
}

CK_RV TOK_GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    return Traced(
        "TOK_GetMechanismList",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("pMechanismList", list).Line("pulCount", count);
        },
        [=](CTokFactory& factory) { return factory.GetMechanismList(slot, list, count); },
        [&](TraceLines& out, CK_RV rv) {
            out.Line("slotID", slot);
            // Without a count nobody knows how long the list is, so none of it is read. Returning
            // here also protects the access to *count at the end.
            if (count == nullptr) {
                out.At("pMechanismList", list, "EMPTY").Line("pulCount", "NULL_PTR");
                return;
            }
            // A failed call gives a length of 0, and with it no types. The count itself is shown
            // in both cases, so that a caller with too small a list finds the needed number in the
            // log if the call has stored it.
            out.At("pMechanismList", list, TokText::get_mechanism_list(list, Written(rv, count)));
            out.Line("pulCount", *count);
        });
}

CK_RV TOK_GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    return Traced(
        "TOK_GetMechanismInfo",
        [&](TraceLines& in) {
            // One type is shown as a list of length 1, which saves a second function that turns
            // types into names.
            in.Line("slotID", slot).Line("type", TokText::get_mechanism_list(&type, 1));
            in.Line("pInfo", info);
        },
        [=](CTokFactory& factory) { return factory.GetMechanismInfo(slot, type, info); },
        [&](TraceLines& out, CK_RV rv) {
            // This structure isn't cleared before the call, unlike those for slots and tokens. A
            // null pointer therefore stands in for it after a failure, and get_mechanism_info
            // reads no stale fields.
            out.At("pInfo", info, TokText::get_mechanism_info(rv == CKR_OK ? info : nullptr));
        });
}

CK_RV TOK_GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value) {
    return Traced(
        "TOK_GetParam",
        [&](TraceLines& in) {
            in.Line("ulTarget", slot).Line("ulType", id);
            in.At("pulLength", length, NumberAt(length)).Line("pValue", value);
        },
        [=](CTokFactory& factory) { return factory.GetParam(slot, id, length, value); },
        [&](TraceLines& out, CK_RV rv) {
            out.At("pulLength", length, NumberAt(length));
            // The value is shown by its length at most, as a parameter can be a secret. After a
            // failure that length is 0, although the line above may show another number.
            out.At("pValue", value, TokText::get_secret(value, Written(rv, length)));
        });
}

CK_RV TOK_SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, CK_BYTE* value) {
    return Traced(
        "TOK_SetParam",
        [&](TraceLines& in) {
            in.Line("ulTarget", slot).Line("ulType", id);
            in.Line("ulLength", "(", length, ")").Line("pValue", value);
        },
        [=](CTokFactory& factory) { return factory.SetParam(slot, id, length, value); },
        [&](TraceLines& out, CK_RV) {
            // The value is the caller's input, and its length was given by the caller too. Both
            // hold whatever the call returns, so the result isn't looked at.
            out.At("pValue", value, TokText::get_secret(value, length));
        });
}

// ---- PINs ----

CK_RV TOK_InitToken(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label) {
    return Traced(
        "TOK_InitToken",
        [&](TraceLines& in) {
            // The stars are fixed text, so their number says nothing about the PIN. Its characters
            // aren't read for the log; its length is shown.
            in.Line("slotID", slot).Line("pPin", pin, "(********)").Line("ulPinLen", length);
            // The label is input, so no return value exists yet and CKR_OK is passed to have
            // TextOf read it. In PKCS#11 a token label has 32 characters, padded with blanks and
            // without an ending zero, which makes the limit necessary.
            in.Line("pLabel", "'", label != nullptr ? TextOf(CKR_OK, label, 32) : "NULL_PTR", "'");
        },
        [=](CTokFactory& factory) { return factory.InitToken(slot, pin, length, label); });
}

// The PIN goes to the factory as pointer and length, and the length decides where it ends. For the
// log fixed stars take its place.
CK_RV TOK_Login(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length) {
    return Traced(
        "TOK_Login",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("userType", TokText::get_user_type(user));
            in.At("pPin", pin, "***").Line("ulPinLen", length);
        },
        [=](CTokFactory& factory) { return factory.Login(slot, user, pin, length); });
}

CK_RV TOK_Logout(CK_SLOT_ID slot) {
    return Traced("TOK_Logout", SlotOnly(slot),
                  [=](CTokFactory& factory) { return factory.Logout(slot); });
}

CK_RV TOK_InitPIN(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length) {
    return Traced(
        "TOK_InitPIN",
        [&](TraceLines& in) {
            in.Line("slotID", slot).At("pPin", pin, "***").Line("ulPinLen", length);
        },
        [=](CTokFactory& factory) { return factory.InitPIN(slot, pin, length); });
}

// Old and new PIN each have their own length, so they may differ in size. The order of the six
// arguments must stay the same in the call below: the two pairs have equal types, and the compiler
// wouldn't notice an exchange.
CK_RV TOK_SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                 CK_UTF8CHAR* newPin, CK_ULONG newLength) {
    return Traced(
        "TOK_SetPIN",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("userType", TokText::get_user_type(user));
            in.At("pOldPin", oldPin, "***").Line("ulOldPinLen", oldLength);
            in.At("pNewPin", newPin, "***").Line("ulNewPinLen", newLength);
        },
        [=](CTokFactory& factory) {
            return factory.SetPIN(slot, user, oldPin, oldLength, newPin, newLength);
        });
}

// ---- Objects ----

CK_RV TOK_FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_OBJECT_CLASS* objectClass,
                     CK_BBOOL* isPrivate) {
    // Used before and after the work, so that the log has the handle, class and privacy both as
    // the caller set them and as the call left them. It captures references, so the second use
    // reads the new contents.
    const auto describe = [&](TraceLines& lines) {
        lines.At("phObject", handle, TokText::get_handle(handle));
        lines.At("ObjectClass", objectClass, TokText::get_object_class(objectClass));
        lines.At("bObjectPrivate", isPrivate, PrivacyOf(isPrivate));
    };
    // Line returns the TraceLines it was called on, so the slot comes first and describe adds its
    // lines to the same entry.
    return Traced(
        "TOK_FindObject", [&](TraceLines& in) { describe(in.Line("slotID", slot)); },
        [=](CTokFactory& factory) {
            return factory.FindObject(slot, handle, objectClass, isPrivate);
        },
        [&](TraceLines& out, CK_RV) { describe(out); });
}

CK_RV TOK_ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount) {
    // Taken before the work, because the call may overwrite the number. Afterwards *count could no
    // longer tell a request for values from a request for a list.
    const CK_ULONG asked = NumberAt(count); // with 0 the call lists types and lengths
    // The pointer is copied but the number is read at each use, so the text differs before and
    // after the call if the count has changed.
    const auto countText = [=] {
        return count != nullptr ? std::to_string(*count) : std::string("NULL_PTR");
    };
    return Traced(
        "TOK_ReadObject",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("hObject", handle);
            // The template is shown without values, since the caller's buffers are still to be
            // filled.
            in.Line("pTemplate", attributes, "\n", TokText::get_template(attributes, asked, false));
            in.At("pulCount", count, countText()).Line("ulMaxCount", maxCount);
        },
        [=](CTokFactory& factory) {
            return factory.ReadObject(slot, handle, attributes, count, maxCount);
        },
        [&](TraceLines& out, CK_RV rv) {
            // With 3 attributes asked for, 3 are shown, even after a failure. With 0 asked for and
            // 5 stored by a successful call, the 5 listed ones are shown. If that call fails or
            // the count is null, the result is 0 and the template isn't read.
            const CK_ULONG shown = asked != 0 ? asked : Written(rv, count);
            // Values are there to read only if the caller asked for them and the call succeeded. A
            // mere list has types and lengths, and after a failure the buffers may be unfilled.
            const bool hasValues = asked != 0 && rv == CKR_OK;
            out.Line("slotID", slot);
            out.Line("pTemplate      = ", attributes, "\n",
                     TokText::get_template(attributes, shown, hasValues));
            out.At("pulCount          = ", count, countText());
        });
}

CK_RV TOK_WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, CK_ATTRIBUTE* attributes,
                      CK_ULONG count) {
    // The handle is described twice because the factory gets its pointer and can store a new one
    // there. The template is input and appears just once, before the work.
    const auto describe = [=](TraceLines& lines) {
        lines.At("phObject          = ", handle, TokText::get_handle(handle));
    };
    return Traced(
        "TOK_WriteObject",
        [&](TraceLines& in) {
            describe(in.Line("slotID", slot));
            in.Line("pTemplate      = ", attributes, "\n",
                    TokText::get_template(attributes, count));
            in.Line("ulCount", count);
        },
        [=](CTokFactory& factory) { return factory.WriteObject(slot, handle, attributes, count); },
        [&](TraceLines& out, CK_RV) { describe(out); });
}

CK_RV TOK_DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle) {
    return Traced(
        "TOK_DestroyObject",
        [&](TraceLines& in) { in.Line("slotID", slot).Line("hObject", handle); },
        [=](CTokFactory& factory) { return factory.DestroyObject(slot, handle); });
}

// ---- Crypto ----

CK_RV TOK_SignInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                   CK_ATTRIBUTE* attributes, CK_ULONG count) {
    // The factory gets the mechanism and the key. The attributes and their count end in the log,
    // so changing them has no effect on the signature.
    return Init("TOK_SignInit", slot, mechanism, key, attributes, count,
                [=](CTokFactory& factory) { return factory.SignInit(slot, mechanism, key); });
}

// Refused, whatever the mechanism and the key are. Init still describes the arguments, which shows
// in the log what a program has asked for.
CK_RV TOK_SignRecoverInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                          CK_ATTRIBUTE* attributes, CK_ULONG count) {
    return Init("TOK_SignRecoverInit", slot, mechanism, key, attributes, count, Refuse(slot));
}

CK_RV TOK_VerifyInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                     CK_ATTRIBUTE* attributes, CK_ULONG count) {
    return Init("TOK_VerifyInit", slot, mechanism, key, attributes, count, Refuse(slot));
}

CK_RV TOK_VerifyRecoverInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                            CK_ATTRIBUTE* attributes, CK_ULONG count) {
    return Init("TOK_VerifyRecoverInit", slot, mechanism, key, attributes, count, Refuse(slot));
}

CK_RV TOK_EncryptInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                      CK_ATTRIBUTE* attributes, CK_ULONG count) {
    return Init("TOK_EncryptInit", slot, mechanism, key, attributes, count, Refuse(slot));
}

CK_RV TOK_DecryptInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key,
                      CK_ATTRIBUTE* attributes, CK_ULONG count) {
    return Init("TOK_DecryptInit", slot, mechanism, key, attributes, count,
                [=](CTokFactory& factory) { return factory.DecryptInit(slot, mechanism, key); });
}

// Has neither key nor template and so doesn't fit Init. It is refused, as is TOK_Digest: the
// factory takes no part in hashing beyond giving the return value.
CK_RV TOK_DigestInit(CK_SLOT_ID slot, CK_MECHANISM* mechanism) {
    return Traced(
        "TOK_DigestInit",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pMechanism", mechanism, "\n", TokText::get_mechanism(mechanism));
        },
        Refuse(slot));
}

// Works on the state that TOK_SignInit has set up for the slot, as neither the mechanism nor the
// key is passed again. The factory gets the length by its pointer and can both read the room and
// store the size.
CK_RV TOK_Sign(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength) {
    return Transform("TOK_Sign", slot, data, length, "pSignature", signature, "pulSignatureLen",
                     signatureLength, [=](CTokFactory& factory) {
                         return factory.Sign(slot, data, length, signature, signatureLength);
                     });
}

CK_RV TOK_SignRecover(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                      CK_ULONG* signatureLength) {
    return Transform("TOK_SignRecover", slot, data, length, "pSignature", signature,
                     "pulSignatureLen", signatureLength, Refuse(slot));
}

CK_RV TOK_Digest(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* digest,
                 CK_ULONG* digestLength) {
    return Transform("TOK_Digest", slot, data, length, "pDigest", digest, "pulDigestLen",
                     digestLength, Refuse(slot));
}

// The signature is input here, with its length passed by value, so Transform with its output
// buffer doesn't fit. Nothing is described after the work.
CK_RV TOK_Verify(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                 CK_ULONG signatureLength) {
    return Traced(
        "TOK_Verify",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pData", data, " ", TokText::get_secret(data, length));
            in.Line("ulDataLen", length);
            in.At("pSignature", signature, TokText::get_value(signature, signatureLength));
            in.Line("ulSignatureLen  = ", signatureLength);
        },
        Refuse(slot));
}

// The signature is the input and comes first among the parameters, while the log names the data
// buffer first. Mind this when arguments are matched with entries.
CK_RV TOK_VerifyRecover(CK_SLOT_ID slot, CK_BYTE* signature, CK_ULONG length, CK_BYTE* data,
                        CK_ULONG* dataLength) {
    return Traced(
        "TOK_VerifyRecover",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            // There is nothing in the buffer yet.
            in.Line("pData", data, " ", TokText::get_secret(data, NumberAt(dataLength)));
            in.At("pulDataLen        = ", dataLength, NumberAt(dataLength));
            in.At("pSignature", signature, TokText::get_value(signature, length));
            in.Line("ulSignatureLen", length);
        },
        Refuse(slot));
}

// Refused like TOK_EncryptInit. The output is described all the same, and Written makes sure that
// no bytes of the buffer are read unless the call returned CKR_OK.
CK_RV TOK_Encrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength) {
    return Traced(
        "TOK_Encrypt",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pData", data, " ", TokText::get_secret(data, length));
            in.Line("ulDataLen", length).Line("pEncryptedData", output);
            in.At("pulEncryptedDataLen", outputLength, NumberAt(outputLength));
        },
        Refuse(slot),
        [&](TraceLines& out, CK_RV rv) {
            out.Line("pEncryptedData", output, " '",
                     TokText::get_value(output, Written(rv, outputLength)), "'");
            out.At("pulEncryptedDataLen", outputLength, NumberAt(outputLength));
        });
}

CK_RV TOK_Decrypt(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast) {
    // These two close the entry both before and after the work. The length can change in between;
    // isLast is passed by value and can't. Any isLast other than CK_TRUE is shown as FALSE, while
    // the factory gets the value as it is.
    const auto describeRest = [=](TraceLines& lines) {
        lines.At("pulDataLen", outputLength, NumberAt(outputLength));
        lines.Line("isLast", BoolText(isLast == CK_TRUE));
    };
    return Traced(
        "TOK_Decrypt",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            // The encrypted bytes may be shown. The decrypted ones are given by their length at
            // most, in the trace after the work.
            in.Line("pEncryptedData", data, " ", TokText::get_value(data, length));
            in.Line("ulEncryptedDataLen", length).Line("pData", output);
            describeRest(in);
        },
        [=](CTokFactory& factory) {
            return factory.Decrypt(slot, data, length, output, outputLength, isLast);
        },
        [&](TraceLines& out, CK_RV rv) {
            out.At("pData", output, TokText::get_secret(output, Written(rv, outputLength)));
            describeRest(out);
        });
}

CK_RV TOK_GenerateKey(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    return Traced(
        "TOK_GenerateKey",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pMechanism", mechanism, "\n", TokText::get_mechanism(mechanism));
            in.Line("hKey", TokText::get_handle(&key));
        },
        Refuse(slot));
}

// Both handles come by value, so the call has no way to return new ones: the caller must already
// have handles for the two keys when it asks for the pair.
CK_RV TOK_GenerateKeyPair(CK_SLOT_ID slot, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE publicKey,
                          CK_OBJECT_HANDLE privateKey) {
    return Traced(
        "TOK_GenerateKeyPair",
        [&](TraceLines& in) {
            in.Line("slotID", slot);
            in.Line("pMechanism", mechanism, "\n", TokText::get_mechanism(mechanism));
            in.Line("hPubKey", TokText::get_handle(&publicKey));
            in.Line("hPrivKey", TokText::get_handle(&privateKey));
        },
        [=](CTokFactory& factory) {
            return factory.GenerateKeyPair(slot, mechanism, publicKey, privateKey);
        });
}

// The seed is shown by its length at most, and the factory doesn't get it, as the call is refused.
CK_RV TOK_SeedRandom(CK_SLOT_ID slot, CK_BYTE* seed, CK_ULONG length) {
    return Traced(
        "TOK_SeedRandom",
        [&](TraceLines& in) {
            in.Line("slotID", slot)
                .At("pSeed           = ", seed, TokText::get_secret(seed, length));
            in.Line("ulSeedLen", length);
        },
        Refuse(slot));
}

CK_RV TOK_GenerateRandom(CK_SLOT_ID slot, CK_BYTE* data, CK_ULONG length) {
    return Traced(
        "TOK_GenerateRandom",
        [&](TraceLines& in) {
            in.Line("slotID", slot).Line("pRandomData", data).Line("ulRandomLen", length);
        },
        Refuse(slot),
        [&](TraceLines& out, CK_RV rv) {
            // The length is passed by value, so a successful call has filled all of it. For 16
            // bytes asked the length shown is 16 after CKR_OK and 0 after a failure.
            out.At("pRandomData", data, TokText::get_secret(data, rv == CKR_OK ? length : 0));
            out.Line("ulRandomLen", length);
        });
}
