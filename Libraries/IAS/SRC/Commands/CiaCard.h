// An IAS card whose files are selected by application and path.
#pragma once

#include "IAS/SRC/Commands/Card.h"

#include <optional>

namespace IAS {

class CFileControlParameters;

// Remembers what is selected, and sends no command for what is already; it learns which of the ways
// to select the card knows. Whoever selects files by other commands, or lets other programs do so,
// calls onBeginTransaction afterwards.
class CCiaCard : public CCard {
public:
    CCiaCard() = default;
    explicit CCiaCard(CTerminal& terminal) : CCard(terminal) {}

    // Select a folder or a file and give its parameters if `fcp` isn't null. The path is a run of
    // identifiers of two bytes, in the application `aid` or, without one, in the master file; one
    // that begins with 3F00 is in the master file in any case. Throw "Illegal parameter in function
    // call." for another path, and for that of a file without an identifier.
    //
    // A card that doesn't let its master file be selected is reset for it. A folder within the
    // application or the master file that the card refuses is no failure: the card then stands
    // above it, and `fcp` is left as it was.
    void selectDF(const VC::ByteVector& aid, const VC::ByteVector& path,
                  CFileControlParameters* fcp);
    void selectEF(const VC::ByteVector& aid, const VC::ByteVector& path,
                  CFileControlParameters* fcp);
    // Selects the remembered file, folder or application again, after the card has lost it. Sends
    // nothing for the master file unless a command has selected it.
    void reselectCurrent();

    void reset() override;
    virtual void onBeginTransaction(); // forgets what is selected
    virtual void onEndTransaction() {}

private:
    // What the card has selected; paths are below the application or, without one, the master file.
    struct Selection {
        VC::ByteVector aid;
        VC::ByteVector folder{};
        VC::ByteVector file{}; // empty when a folder is selected
    };
    struct Target;

    using Way = void (CCiaCard::*)(const Target&, CFileControlParameters*);

    void Select(Way way, const VC::ByteVector& aid, const VC::ByteVector& path,
                CFileControlParameters* fcp);
    void SelectFolder(const Target& target, CFileControlParameters* fcp);
    void SelectFile(const Target& target, CFileControlParameters* fcp);
    VC::ByteVector SelectTop(const Target& target, unsigned char p2);
    std::optional<VC::ByteVector> SelectSubfolder(const Target& target, unsigned char p2);
    VC::ByteVector SelectPath(const Target& target, unsigned char p2);
    VC::ByteVector SelectRoot(unsigned char p2);
    VC::ByteVector FindRoot(unsigned char p2);
    VC::ByteVector SelectFromRoot(unsigned char p2, const VC::ByteVector& path);
    VC::ByteVector SelectOrReset(unsigned char p1, unsigned char p2, const VC::ByteVector& data);

    std::optional<Selection> m_selection;
    // The P1 that the card takes, once it is known.
    std::optional<unsigned char> m_rootP1;
    std::optional<unsigned char> m_pathP1;
    unsigned char m_subfolderP1 = 0x01;
};

} // namespace IAS
