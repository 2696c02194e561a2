// The English texts of dialogs, message boxes and the displays of PIN pads, by their numbers.
//
// Some are formats, for a text ("%s") or a number ("%d") that the caller puts in.
#pragma once

namespace VC {

struct ResourceText {
    int id;
    const wchar_t* english;
};

// clang-format off
inline constexpr ResourceText kStringTable[] = {
    {8024, L"Please enter the default/current admin PIN in the Pinpad reader and follow the instructions"},
    {8167, L"Please enter the default/current admin PIN via the keypad of the reader and follow the instructions"},
    {7020, L"Cancel"},
    {8036, L"Please follow the steps below:"},
    {8157, L"Please enter the default/current signature PIN in the Pinpad reader and follow the instructions"},
    {8169, L"Please enter the default/current signature PIN via the keypad of the reader and follow the instructions"},
    {8112, L"The entered Card Access Number is wrong"},
    {8111, L"The entered Contactless Secure Data is wrong"},
    {8110, L"Enter the Card Access Number written on your ID card:"},
    {8109, L"Enter the Contactless Secure Data written on your ID card:"},
    {8132, L"Enter the Machine Readable Zone data written on your ID card:"},
    {8133, L"Enter the PIN code of your ID card:"},
    {8137, L"CAN has been verified. Only 1 incorrect presentation left. Enter the PIN code of your ID card:"},
    {8134, L"The entered Machine Readable Zone data is wrong"},
    {8138, L"PIN code is suspended to perform PACE authentication. Remove and reinsert card to authenticate."},
    {8135, L"The entered PIN code is wrong"},
    {8107, L"Vellum Client CSD"},
    {8136, L"Vellum Client PACE"},
    {8058, L"Close"},
    {7050, L"Enter PIN"},
    {8035, L"PC Pinpad Secure PIN Change"},
    {8165, L"Secure PIN Change"},
    {8034, L"PC Pinpad Secure PIN Entry"},
    {8166, L"Secure PIN Entry"},
    {8037, L"PC Pinpad Secure PIN Unblock"},
    {8170, L"Secure PIN Unblock"},
    {8127, L"Secure PIN Entry"},
    {7045, L"OK"},
    {8042, L"Please authenticate by entering %s"},
    {8055, L"PIN code"},
    {8163, L"Signature PIN code"},
    {8943, L"Please authenticate by entering %s on PIN-pad"},
    {8142, L"Please authenticate by entering admin PIN on PINPAD."},
    {8141, L"Please authenticate by entering user PIN on PINPAD."},
    {105, L"Please enter the default/current user PIN in the Pinpad reader and follow the instructions"},
    {8168, L"Please enter the default/current user PIN via the keypad of the reader and follow the instructions"},
    {106, L"1. Re enter the default current PIN"},
    {120, L"1. Re enter the default initial PIN"},
    {112, L"1. Enter admin PIN"},
    {108, L"2. Enter new user PIN"},
    {111, L"2. Enter new admin PIN"},
    {181, L"2. Enter new signature PIN"},
    {182, L"3. Confirm new signature PIN"},
    {109, L"3. Confirm new user PIN"},
    {110, L"3. Confirm new admin PIN"},
    {113, L"1. Enter new user PIN"},
    {114, L"2. Confirm new user PIN"},
    {183, L"1. Enter new signature PIN"},
    {184, L"2. Confirm new signature PIN"},
    {8052, L"Do you want to try again?"},
    {8057, L"User authentication"},
    {8151, L"Sign PIN authentication"},
    {8145, L"PIN verification failed."},
    {7049, L"PIN will be blocked after %d incorrect presentation(s)."},
    {8147, L"The new PIN contains invalid characters."},
    {8146, L"The PIN length is out of bounds."},
    {8005, L"PIN is locked. You must unblock the PIN to use the card."},
    {7029, L"Your PIN code is blocked"},
    {7025, L"Your Admin PIN code is locked"},
    {7033, L"Your PIN is not initialized. You must change the User PIN to use the card."},
    {8029, L"Vellum Client - Message"},
    {8159, L"Logging feature is currently active. Vellum Client will record middleware activity if you proceed"},
    {8162, L"Vellum Client"},
    {8148, L"Vellum Client Transport PIN"},
    {8149, L"Enter the Transport PIN of your ID card:"},
    {8150, L"The entered Transport PIN is wrong"},
    {8164, L"Card contains one or more certificates that will expire in less than %d day(s)."},
    {8156, L"The PIN is too weak so that it could be easy to guess."},
    {8171, L"BioPIN is locked. Please contact your administrator."},
    {8172, L"Fingerprint not captured properly, please remove your finger and try again"},
    {8173, L"Fingerprint not captured, please try to clean your scanner and check the installation"},
};
// clang-format on

} // namespace VC
