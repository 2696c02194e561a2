// One extension of a certificate, as text.
#pragma once

#include <openssl/x509.h>

#include <string>

class X509Extension {
public:
    X509Extension() = default;
    explicit X509Extension(X509_EXTENSION* extension) { SetX509Extension(extension); }
    virtual ~X509Extension() = default;

    // The extension stays part of its certificate, which must outlive this object. Setting it also
    // sets the critical flag.
    void SetX509Extension(X509_EXTENSION* extension);
    X509_EXTENSION* GetX509Extension() const { return m_extension; }

    void SetCritical(bool critical) { m_critical = critical; }
    bool IsCritical() const { return m_critical; }

    std::string GetName() const;      // "X509v3 Key Usage ( 2.5.29.15 )"
    std::string GetShortName() const; // "keyUsage"
    std::string GetOid() const;       // "2.5.29.15"

    // "CA: Yes, Pathlen: 0" for basic constraints, where 0 also stands for no limit; for every
    // other extension "Unknown data: " and up to 511 bytes of its value in hexadecimal.
    std::string GetData() const;

private:
    X509_EXTENSION* m_extension = nullptr;
    bool m_critical = false;
};
