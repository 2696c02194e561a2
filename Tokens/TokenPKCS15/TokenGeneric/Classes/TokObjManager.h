// The objects on the cards, as the calls on objects see them: with handles that all processes
// share, and up to date with what the others do.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/ObjectTable.h"
#include "TokenPKCS15/TokenGeneric/Classes/SlotMap.h"

#include <list>
#include <set>
#include <string>

class CTokTransaction;

// All calls come under the module's lock, and answer as the TOK_ functions of the same names do.
// They may throw what the card unit throws.
class CTokObjManager {
public:
    // The slots outlive it.
    explicit CTokObjManager(SlotMap& slots) : m_slots(slots) {}

    CK_RV FindObject(CTokInterface& token, CK_OBJECT_HANDLE& handle,
                     const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate);
    CK_RV ReadObject(CTokInterface& token, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG& count, CK_ULONG maxCount);
    CK_RV WriteObject(CTokInterface& token, CK_OBJECT_HANDLE& handle,
                      const CK_ATTRIBUTE* attributes, CK_ULONG count);
    CK_RV DestroyObject(CTokInterface& token, CK_OBJECT_HANDLE handle);
    // For a token that has none any more.
    void ForgetObjects(CTokInterface& token);

    // The handle for an object that the token has read; 0 when there is no room. Place, checksum,
    // class and flags are set before: other processes take them over.
    CK_OBJECT_HANDLE getFreeHandle(CTokInterface& token, const CTokObject& object) {
        return m_table.HandleOf(token.identity(), object);
    }

    // Lets the tokens take over what other processes have changed. False when there is nothing.
    bool checkApplicationUpToDate();
    // The same within a transaction of the token, before its objects are used, and for what
    // programs of other users have done.
    void TakeChanges(CTokInterface& token);
    // For what was read of the card's files in a look: throws SCU::LookInVain when somebody may be
    // changing them. Nothing outside of a look.
    void CheckLook(CTokInterface& token);
    // For the content of a file that describes objects: handles go where their objects are now.
    void FollowObjects(CTokInterface& token, const std::string& path, const VC::ByteVector& file);

private:
    // An object whose attributes were listed or measured. Their values are asked for next.
    struct Listed {
        CK_ULONG device = 0;
        CK_OBJECT_HANDLE object = 0;
        AttributeList attributes;
    };

    CK_RV FindKnown(CTokInterface& token, CK_OBJECT_HANDLE handle, CTokObject*& object);
    CK_RV FindForChange(CTokInterface& token, CK_OBJECT_HANDLE handle, CTokObject*& object);
    CK_RV ListAttributes(CTokInterface& token, CTokObject& object, CK_ATTRIBUTE* attributes,
                         CK_ULONG& count, CK_ULONG maxCount);
    CK_RV Create(CTokInterface& token, const AttributeList& attributes, CK_OBJECT_HANDLE& handle);
    CK_RV RemoveHalfPair(CTokInterface& token, const AttributeList& attributes);
    CK_RV Delete(CTokInterface& token, CK_OBJECT_HANDLE handle);
    CK_RV Change(CTokInterface& token, const AttributeList& attributes, CK_OBJECT_HANDLE handle);
    CK_RV CheckWrite(CTokInterface& token, const CTokTransaction& transaction);
    template <typename Work>
    CK_RV Write(CTokInterface& token, Work work);
    CK_RV CheckFile(CTokInterface& token, const std::string& path);
    void CheckFiles(CTokInterface& token);
    void TellOthers(CTokInterface& token);
    bool NoticeChanges(CTokInterface& token);
    void ReadAllAnew(CTokInterface& token);
    void ReadAnew(CTokInterface& token);
    void NoteMoved(CTokInterface& token, const std::list<CTokObject*>& moved);

    SlotMap& m_slots;
    ObjectTable m_table;
    Listed m_listed;
    std::set<CK_ULONG> m_unchecked; // the devices that have taken over objects from the table
};
