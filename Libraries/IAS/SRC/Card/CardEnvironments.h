// What the security environments of a card application demand of those who authenticate.
#pragma once

#include "IAS/SRC/CardInformation/CiaPath.h"

#include <map>
#include <vector>

namespace IAS {

class SharedSession;

// Used within card transactions. The session must outlive it. The card is asked for an environment
// once by all processes; failures are the card's.
class CardEnvironments {
public:
    struct Environment {
        bool exists = false;                       // on the card
        std::vector<unsigned char> userReferences; // of PINs and the like, as commands name them
        bool namesThisInstallation = false;        // by its key
    };

    // The folder is the one that the application has its environments in.
    CardEnvironments(SharedSession& session, int cia, const CCiaPath& folder)
        : m_session(session), m_cia(cia), m_folder(folder) {}

    static bool CanExist(int number) { return number >= 1 && number <= 14; }
    // Throws "An unknown error occurred." for a number that can't exist.
    const Environment& At(int number);
    void Reset() { m_known.clear(); }

private:
    Environment Read(unsigned char number);
    VC::ByteVector Ask(unsigned char number);

    SharedSession& m_session;
    const int m_cia;
    const CCiaPath m_folder;
    std::map<int, Environment> m_known;
};

} // namespace IAS
