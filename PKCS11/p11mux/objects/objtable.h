// The PKCS#11 objects of one slot: either those of its token, as far as the token module has shown
// them, or the session objects of its sessions.
//
// Every object has a handle, made of its place in the table and a number that the table has until
// it forgets its objects: for a long time no other table, nor this one with another card, takes it.
// Nor does the next object in a place get the handle of the one before.
//
// Operations on an object work on the current one, which SetObjectHandle chooses. The table of a
// token notices what other processes changed on it.
//
// A table is used by one PKCS#11 call at a time. Module errors are passed on. Running out of memory
// throws and leaves the objects as they were.
#pragma once

#include "p11mux/objects/attribute_template.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>

class CSharedMemory;
class ObjectSearch;
struct CTableEntry;

class CObjectTable {
public:
    // Set in the handles of session objects.
    static constexpr CK_OBJECT_HANDLE kSessionObject = 0x80000000;

    // Whether data with that handle are private.
    static bool IsPrivateData(CK_OBJECT_HANDLE handle);

    // Without a module it is a table of session objects. Module and shared table must outlive it.
    CObjectTable(CK_SLOT_ID slot, void* module, CSharedMemory* shared);
    ~CObjectTable();
    CObjectTable(const CObjectTable&) = delete;
    CObjectTable& operator=(const CObjectTable&) = delete;

    // The module's slot from now on.
    void SetSlotID(CK_SLOT_ID slot) { m_slot = slot; }

    // Whether private objects can be seen and used: while a user is logged in.
    void SetTableAccess(bool isPrivateAllowed) { m_isPrivateAllowed = isPrivateAllowed; }

    // Takes new places for the token's objects in the shared table, which is another one now.
    void ShareAnew();

    // ---- New objects ----

    // Takes the template of the next object. The owner is the session of a session object, or 0.
    // CKR_ATTRIBUTE_VALUE_INVALID for a value of a wrong length or without its bytes.
    CK_RV CheckObjectTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                              CK_SESSION_HANDLE owner);

    // Adds what the template of a new key lacks: its class, and the key type that the mechanism
    // makes. CKR_MECHANISM_INVALID when a pair's type can't be told.
    CK_RV CompleteObjectTemplate(CK_OBJECT_CLASS objectClass, const CK_MECHANISM* mechanism);

    // Whether the token has a place here for another object of that class. May ask the module.
    bool HasRoomFor(CK_OBJECT_CLASS objectClass);

    // Makes an object of the template, a token object in the module too, and writes its handle.
    // The mode is the CP11Object constant for how it comes about.
    CK_RV InsertObject(CK_OBJECT_HANDLE* handle, CK_BYTE mode, bool isReadWrite);

    // Takes a new object back when a later step failed. The handle becomes 0, except for a token
    // object. 0 is ignored.
    CK_RV CleanObject(CK_OBJECT_HANDLE* handle);

    // ---- The current object ----

    // Chooses the object and brings it up to date. CKR_OBJECT_HANDLE_INVALID when it is gone, also
    // when another process destroyed it.
    CK_RV SetObjectHandle(CK_OBJECT_HANDLE handle);

    // Chooses the object as it is.
    CK_RV SetCurrentObject(CK_OBJECT_HANDLE handle);

    // The module's handle of the current object, 0 for a session object.
    CK_RV GetCurrentObjectHandle(CK_OBJECT_HANDLE* tokenObject) const;

    // A number that no other object of the table has had or will have, whatever its handle.
    std::uint64_t GetCurrentObjectNumber() const;

    // CKR_USER_NOT_LOGGED_IN when the current object is private and may not be used. Ask this
    // before an application reads it.
    CK_RV CheckCurrentAccess() const;

    // Reads attributes as C_GetAttributeValue does, those that aren't known yet from the module.
    // One that it can't read is a failure, also when it could before or will the next time. Flags
    // are 0, or CP11Object::kInternalRead to read the value of a sensitive secret key too.
    CK_RV GetObjectAttributes(CK_ATTRIBUTE* attributes, CK_ULONG count, CK_ULONG flags);

    // Stores attributes here only, whatever C_SetAttributeValue would refuse.
    CK_RV SetObjectAttributes(const CK_ATTRIBUTE* attributes, CK_ULONG count);

    // Changes attributes for C_SetAttributeValue, in the module too. All of them or none.
    CK_RV UpdateObjectAttributes(CK_ATTRIBUTE* attributes, CK_ULONG count, bool isReadWrite);

    // Destroys the object, in the module too.
    CK_RV RemoveObject(bool isReadWrite);

    // ---- Searches ----

    // Starts a search for the objects that have all these attributes.
    CK_RV SetFindTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count,
                          ObjectSearch* search) const;

    // Writes the handle of the next object found, or 0 when there are no more. Objects that the
    // module can't read are passed over; a device that fails or is gone ends the search.
    CK_RV RetrieveObject(ObjectSearch& search, CK_OBJECT_HANDLE* handle);

    // ---- The end of objects ----

    // Forgets the session objects of a session.
    void CleanTable(CK_SESSION_HANDLE owner);

    // Forgets all objects, for another card.
    void CleanTable();

private:
    // The attributes of a template on which the table itself acts.
    struct Facts {
        std::optional<CK_OBJECT_CLASS> objectClass;
        std::optional<CK_KEY_TYPE> keyType;
        std::optional<bool> isPrivate;
        std::optional<bool> isToken;
    };
    struct Range { // of places, with both ends
        CK_ULONG first;
        CK_ULONG last;
    };
    enum class Freshness { Current, Outdated, Gone };
    using Types = std::set<CK_ATTRIBUTE_TYPE>;

    static CK_RV ReadFacts(const CK_ATTRIBUTE* attributes, CK_ULONG count, Facts* facts);
    static CK_RV CheckTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count, Facts* facts);
    static Range RangeFor(const Facts& facts);
    CK_ULONG IndexOf(CK_OBJECT_HANDLE handle) const; // 0 for a handle that isn't of this table
    CK_OBJECT_HANDLE HandleOf(CK_ULONG index) const;

    CTableEntry* Current() const { return m_entries[m_current].get(); }
    bool IsHidden(const CTableEntry& entry) const;
    // For an object of that kind, which the module may have handed out before; 0 when none is free.
    CK_ULONG FindFreePlace(const Facts& facts, CK_OBJECT_HANDLE tokenObject = 0);
    CK_ULONG FindFreePlace(Range range, CK_OBJECT_HANDLE tokenObject);
    CTableEntry& Place(CK_ULONG index, std::unique_ptr<CTableEntry> entry);
    CK_RV CreateTokenObject(AttributeTemplate& attributes, CK_OBJECT_HANDLE* tokenObject);

    // Those that the module couldn't read now are empty, and `unread` has their types.
    CK_RV ReadTokenObject(CK_OBJECT_HANDLE tokenObject, AttributeTemplate* attributes, Facts* facts,
                          Types* unread) const;
    CK_RV ReadTokenAttribute(CTableEntry& entry, CK_ATTRIBUTE_TYPE type) const;
    CK_RV AddTokenObject(CK_OBJECT_HANDLE tokenObject, ObjectSearch& search);

    void ShareEntry(CTableEntry& entry) const;
    void ShareCurrent(CTableEntry& entry) const;
    void PublishState(const CTableEntry& entry, unsigned char state) const;
    Freshness CheckFreshness(CTableEntry& entry) const;
    CK_RV Reread(CTableEntry& entry) const;
    void Doubt(CK_ULONG index);
    CK_RV Refresh(CK_ULONG index);

    CK_ULONG NextIndex(ObjectSearch& search) const; // 0 when there are no more
    CK_RV NextTokenObject(ObjectSearch& search, CK_OBJECT_HANDLE* tokenObject) const;
    CK_RV Examine(const ObjectSearch& search, CK_ULONG index);
    CK_RV Match(CTableEntry& entry, const AttributeTemplate& attributes) const;
    CK_RV CheckEmpty(CTableEntry& entry, const AttributeTemplate& attributes) const; // for Match

    static constexpr CK_ULONG kLastIndex = 576;
    static constexpr Range kPublicObjects{1, 256}, kPrivateObjects{317, 571};

    CK_SLOT_ID m_slot;
    CK_ULONG m_number;
    void* m_module;
    CSharedMemory* m_shared;
    bool m_isPrivateAllowed = false;

    // The last entry of a place.
    struct Former {
        std::uint64_t arrival;
        CK_OBJECT_HANDLE tokenObject;
        CK_ULONG owner; // rises when the place goes to another object
    };
    std::array<std::unique_ptr<CTableEntry>, kLastIndex + 1> m_entries; // [0] stays empty
    std::array<Former, kLastIndex + 1> m_former{};
    CK_ULONG m_current = 0;
    std::uint64_t m_newest = 0;          // the number of the entry that came last
    std::set<CK_OBJECT_HANDLE> m_unread; // the module handed them out and won't do it again

    AttributeTemplate m_template; // of the next object
    Facts m_facts;
    CK_SESSION_HANDLE m_owner = 0;
};
