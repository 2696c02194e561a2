// Curves that OpenSSL has no name for.
#pragma once

#include "CryptLib/EcCrypto.h"

namespace VC {

// A prime-field curve with cofactor 1, its numbers in hexadecimal.
struct CurveNumbers {
    const char* oid;
    const char* p;
    const char* a;
    const char* b;
    const char* generatorX;
    const char* generatorY;
    const char* order;
};

inline constexpr CurveNumbers kCurveTable[] = {
    // ANSSI, Journal officiel de la République française no. 0241, 16 October 2011.
    {OID_FRP256v1, "F1FD178C0B3AD58F10126DE8CE42435B3961ADBCABC8CA6DE8FCF353D86E9C03",
     "F1FD178C0B3AD58F10126DE8CE42435B3961ADBCABC8CA6DE8FCF353D86E9C00",
     "EE353FCA5428A9300D4ABA754A44C00FDFEC0C9AE4B1A1803075ED967B7BB73F",
     "B6B3D4C356C139EB31183D4749D423958C27D2DCAF98B70164C97A2DD98F5CFF",
     "6142E0F7C8B204911F9271F0F3ECEF8C2701C307E8E4C9E183115A1554062CFB",
     "F1FD178C0B3AD58F10126DE8CE42435B53DC67E140D2BF941FFDD459C6D655E1"},
};

} // namespace VC
