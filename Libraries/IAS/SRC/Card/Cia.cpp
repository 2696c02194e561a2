/*
 * Builds the picture of one application on a card from its information file and its directory
 * file. SetUp drives it: it reads the information file, opens the lists that the directory names,
 * makes authentication objects from their records, and then the security environments, which refer
 * to those objects. What it finds is gathered in m_contents, which Clear drops as a whole, so
 * references into it don't outlast a call that may set up anew. Records that need a secret key
 * wait until somebody asks for what they may provide. Lists that aren't free to read are loaded on
 * demand, once their condition is established.
 */
#include "IAS/SRC/Card/Cia.h"

#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/CardFiles/CiaInfoRewriting.h"
#include "IAS/SRC/CardFiles/ObjectDirectoryFile.h"
#include "IAS/SRC/CardInformation/CioBiometricAuth.h"
#include "IAS/SRC/CardInformation/CioSecretKey.h"
#include "IAS/SRC/CardInformation/DiscretionaryDO.h"
#include "IAS/SRC/Commands/Failures.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

// These two serve where the application's template names no place of its own for the file.
constexpr char kInfoFile[] = "5032";
constexpr char kDirectoryFile[] = "5031";

// How EF.OD numbers the kinds of lists, beside those that Open knows.
constexpr int kSecretKeyList = 3;

CCiaPath OrFile(const CCiaPath& path, const char* file) {
    return path.isNull() ? CCiaPath::ofFile(file) : path;
}

// Such records need a key out of a secret key list, so ReadAuthentications puts them aside for
// AddKeyAuthentications.
bool IsByKey(const CCioAuthentication& record) {
    return dynamic_cast<const CCioExternalAuth*>(&record) != nullptr ||
           dynamic_cast<const CCioInternalAuth*>(&record) != nullptr;
}

// Lets go of a list without what it does otherwise: the other processes still use its content.
template <typename File>
void Release(std::shared_ptr<File>& file) {
    // Others may share the file object and keep it alive past the reset; it then goes on without
    // the cache.
    if (file != nullptr)
        file->setCacheProvider(nullptr);
    file.reset();
}

} // namespace

// The folder's path is preferred, and the AID serves only when the template has none. m_dfPath and
// m_environments are made from m_appPath, so that member has to be declared before both.
Cia::Cia(VlmCard& card, SharedSession& session, ICardObjects& objects, int index,
         const CApplicationTemplate& application)
    : m_card(card), m_session(session), m_objects(objects), m_index(index),
      m_appPath(application.path().empty() ? CCiaPath(application.aid(), ByteVector())
                                           : CCiaPath(ByteVector(), application.path())),
      m_dfPath(m_appPath), m_environments(session, index, m_appPath) {
    const ByteVector places = application.discretionaryDOBerTlv();
    const CCioDiscretionaryDO known =
        places.empty() ? CCioDiscretionaryDO() : CCioDiscretionaryDO(places);
    // An AID given here changes only the folder whose parameters are read. The information and
    // directory files are still looked for under m_appPath.
    if (!known.aid().empty())
        m_dfPath = CCiaPath(known.aid(), ByteVector());
    m_infoPath = OrFile(known.ciaInfoPath(), kInfoFile);
    m_directoryPath = OrFile(known.odfPath(), kDirectoryFile);
}

// Destroying the lists alone wouldn't detach them from the cache first, as Release does.
Cia::~Cia() {
    Clear();
}

// ---- The application as a whole ----

void Cia::SetUpInfo() {
    if (m_info != nullptr)
        return;
    constexpr int kUsualLength = 768; // with all algorithms
    CCiaCard& card = m_session.card();
    auto info =
        std::make_unique<CCiaInfoFile>(card, m_appPath + m_infoPath, &m_session.fileCache());
    info->setUsualLength(kUsualLength);
    LoadInfo(*info);
    m_algorithms = Algorithms(info->supportedAlgorithms());
    // Set last: when loading or evaluating the file throws, m_info stays null and the next call
    // starts from the beginning.
    m_info = std::move(info);
}

CFileControlParameters Cia::ReadFolderParameters() const {
    CCiaFile::ICache& cache = m_session.fileCache();
    // The constructor fills only one half of m_dfPath, so the key is either the AID or the path.
    // With a hit no folder is selected on the card.
    ByteVector key = m_dfPath.aid();
    key += m_dfPath.efidOrPath();
    CFileControlParameters parameters;
    if (cache.getFcp(key, parameters))
        return parameters;
    m_session.card().selectDF(m_dfPath.aid(), m_dfPath.efidOrPath(), &parameters);
    cache.create(key, parameters);
    return parameters;
}

const CCiaInfoFile& Cia::info() {
    // SetUpInfo or SetInfo has to come first.
    Require(m_info != nullptr);
    return *m_info;
}

const CFileControlParameters& Cia::dfParameters() {
    Require(m_info != nullptr);
    // Read when first asked for and kept until Reset; Clear leaves them.
    if (!m_dfParameters)
        m_dfParameters = ReadFolderParameters();
    return *m_dfParameters;
}

void Cia::SetInfo(std::unique_ptr<CCiaInfoFile> info) {
    // With null the next SetUpInfo reads the file again. m_algorithms stay as they are.
    m_info = std::move(info);
}

void Cia::SetUp() {
    if (m_contents.isComplete)
        return;
    SetUpInfo();
    // An attempt that threw halfway may have left files here, and ReadDirectory would append the
    // same ones once more.
    Clear();
    ReadDirectory();
    for (int number = 0; number < static_cast<int>(m_contents.files.size()); ++number) {
        if (m_contents.files[static_cast<std::size_t>(number)].IsListOf<CCioAuthentication>())
            ReadAuthentications(number);
    }
    // Has to follow the authentications: MakeEnvironment looks up its references among those just
    // made.
    ReadEnvironments();
    for (DirectoryFile& file : m_contents.files) {
        if (file.file != nullptr)
            SetConditions(file);
    }
    // Only now, so that after a failure in any step above the next call does all of them again.
    m_contents.isComplete = true;
}

void Cia::Reset() {
    Clear();
    // Clear keeps what follows. Without it info() and dfParameters() refuse until the information
    // file is set up again.
    m_info.reset();
    m_dfParameters.reset();
    m_algorithms = {};
    m_environments.Reset();
}

void Cia::Clear() {
    for (DirectoryFile& file : m_contents.files)
        Release(file.file);
    for (SecretKeys& keys : m_contents.secretKeys)
        Release(keys.file);
    m_contents = {};
}

// ---- Directory files ----

void Cia::ReadDirectory() {
    const CCiaPath path = m_appPath + m_directoryPath;
    CObjectDirectoryFile directory(m_session.card(), path, &m_session.fileCache());
    directory.load();
    // Places in the directory are relative to the folder that holds it.
    const CCiaPath folder = path.parent();
    for (const auto& [choice, place] : directory.cioFiles()) {
        // Each entry gets a place, even without a file object, because the position is the file's
        // number in handles. With the kinds 0, 3 and 8 in the directory, number 1 has a null file
        // and the authentications are number 2.
        m_contents.files.push_back(Open(choice, folder + place));
        if (choice == kSecretKeyList)
            m_contents.secretKeys.push_back({folder + place, nullptr});
    }
}

template <typename Kind>
std::shared_ptr<CCioFile> Cia::OpenList(const CCiaPath& path) {
    return std::make_shared<CCryptoInfoObjectFile<Kind>>(m_session.card(), path,
                                                         &m_session.fileCache());
}

// Of the kind of records that EF.OD says; null for others.
std::shared_ptr<CCioFile> Cia::OpenList(int choice, const CCiaPath& path) {
    switch (choice) {
    case 0:
        return OpenList<CCioPrivateKey>(path);
    case 1:
    case 2:
        return OpenList<CCioPublicKey>(path);
    case 4:
    case 5:
    case 6:
        return OpenList<CCioCertificate>(path);
    case 7:
        return OpenList<CCioDataContainer>(path);
    case 8:
        return OpenList<CCioAuthentication>(path);
    // Secret key lists end here too; they are loaded through m_contents.secretKeys instead.
    default:
        return nullptr;
    }
}

Cia::DirectoryFile Cia::Open(int choice, const CCiaPath& path) {
    DirectoryFile file;
    file.path = path;
    try {
        file.file = OpenList(choice, path);
    } catch (const SCU::IsoException& refusal) {
        // Only a file that isn't there becomes an entry with a null file. Any other refusal ends
        // the whole SetUp.
        if (!StatusWord::IsMissing(refusal.sw12()))
            throw;
    }
    if (file.file == nullptr)
        return file;
    // Now it is selected. That it can't be read matters only to those who ask for it.
    file.isLoaded = IsAlways(fcpToSC(file.file->fileControlParameters(), kReadFile)) &&
                    Succeeds([&] { file.file->loadTLV(); });
    return file;
}

void Cia::SetConditions(DirectoryFile& file) {
    const CFileControlParameters parameters = file.file->fileControlParameters();
    file.readCondition = fcpToSC(parameters, kReadFile);
    file.updateCondition = fcpToSC(parameters, kUpdateFile);
    file.readClass = protFromSC(file.readCondition);
    file.updateClass = protFromSC(file.updateCondition);
    // ReadAuthentications marks its lists as loaded whatever their condition. Those that aren't
    // free to read lose the mark here, so that a later Load establishes the condition first.
    file.isLoaded = file.isLoaded && IsAlways(file.readCondition);
}

Cia::DirectoryFile& Cia::FileAt(int number) {
    // A negative number becomes a huge one by the cast, so at() throws std::out_of_range for it,
    // the same type as for an entry without a file.
    DirectoryFile& file = m_contents.files.at(static_cast<std::size_t>(number));
    if (file.file == nullptr)
        throw std::out_of_range("not a directory file");
    return file;
}

Cia::DirectoryFile& Cia::getFile(int number, bool forUpdate) {
    Load(number);
    if (forUpdate) {
        Establish(FileAt(number).updateCondition);
        // Establishing the right to update may have led to a new SetUp, after which the file may
        // be unloaded again. If nothing changed this does nothing. The reference is taken only
        // afterwards, for the same reason.
        Load(number);
    }
    return FileAt(number);
}

// While the user is asked others may change the card, and everything here is forgotten.
void Cia::Establish(const CCioSecurityCondition& condition) {
    // The condition passed in usually lies in m_contents, which may be cleared during the call,
    // hence the copy.
    m_card.establishSC(m_index, CCioSecurityCondition(condition), false);
    SetUp();
}

void Cia::Load(int number) {
    if (FileAt(number).isLoaded)
        return;
    Establish(FileAt(number).readCondition);
    // Looked up only after Establish, which may have replaced all entries.
    DirectoryFile& file = FileAt(number);
    // What was read by virtue of a right is kept out of the cache.
    file.file->enableCaching(IsAlways(file.readCondition));
    file.file->loadTLV();
    file.isLoaded = true;
}

void Cia::ForgetFile(int number) {
    // Path, conditions and the file object stay, and the next Load reads the content again.
    DirectoryFile& file = FileAt(number);
    file.isLoaded = false;
    file.file->clearCache();
}

void Cia::ForgetAuthentications() {
    // The objects and environments made from the records remain; only the lists are read again.
    for (DirectoryFile& file : m_contents.files) {
        if (!file.IsListOf<CCioAuthentication>())
            continue;
        file.isLoaded = false;
        file.file->clearCache();
    }
}

// ---- Ways to authenticate ----

void Cia::ReadAuthentications(int number) {
    DirectoryFile& file = FileAt(number);
    // Load can't be used here: it would go through Establish into SetUp, which is still running.
    // The list is therefore read without asking anybody, and a failure ends SetUp.
    if (!file.isLoaded)
        file.file->loadTLV();
    file.isLoaded = true;
    const auto& list = ListOf<CCioAuthentication>(file);
    for (int entry = 0; entry < list.count(); ++entry) {
        const CCioAuthentication* const record = list.object(entry);
        // The id is the key in the map of authentications. Records passed over still count, so
        // entry remains the position in the list.
        if (record == nullptr || record->authId().empty())
            continue;
        // Left out when the table has no place for it, or no object can be made of it.
        const bool isMade = Succeeds([&] {
            const ByteVector id = m_session.objectTable().sharedId(m_index, number, entry);
            const ObjectHandle handle = {m_index, number, id};
            // The clone lets the record wait without depending on the list staying loaded.
            if (IsByKey(*record))
                m_contents.keyAuthentications.push_back({record->clone(), handle});
            else
                Add(*record, handle);
        });
        if (!isMade)
            SCU_TRACE(WARNING, "No object for record " << entry << " of file "
                                                       << file.path.efidOrPath().ToString());
    }
}

void Cia::Add(const CCioAuthentication& record, const ObjectHandle& handle) {
    if (const auto* const password = dynamic_cast<const CCioPasswordAuth*>(&record))
        return Add(*password, handle);
    if (const auto* const external = dynamic_cast<const CCioExternalAuth*>(&record))
        return Add(*external, handle);
    if (const auto* const internal = dynamic_cast<const CCioInternalAuth*>(&record))
        return Add(*internal, handle);
    if (const auto* const bio = dynamic_cast<const CCioBiometricAuth*>(&record)) {
        // The right side is evaluated first, so a factory that throws leaves no null entry under
        // the id.
        m_contents.authentications[bio->authId()] = m_objects.bio(m_card, handle);
        if (bio->biometricAttributesChoice() == CCioBiometricAuth::ByAttributes)
            AddReference(bio->bioReference(), bio->authId());
    }
}

void Cia::Add(const CCioPasswordAuth& record, const ObjectHandle& handle) {
    const int flags = record.pwdFlags();
    const bool isLocal = (flags & CCioAuthentication::Local) != 0;
    const bool isAdministrators = (flags & CCioAuthentication::SoPassword) != 0;

    const std::shared_ptr<IAuth> pin = m_objects.pin(m_card, handle);
    m_contents.authentications[record.authId()] = pin;
    AddReference(record.pwdReference(), record.authId());
    // A security officer's password counts only when it isn't local; an unblocking one counts in
    // either case.
    if ((isAdministrators && !isLocal) || (flags & CCioAuthentication::UnblockingPassword) != 0)
        m_contents.administrators.insert(pin);
    m_contents.hasAux0Pin = isLocal && !isAdministrators;
    m_contents.hasGlobalPin = m_contents.hasGlobalPin || record.pwdReference() == kGlobalPin;
}

void Cia::Add(const CCioExternalAuth& record, const ObjectHandle& handle) {
    if (record.externalAuthChoice() != CCioExternalAuth::ByKey)
        return;
    const auto keys = FindSecretKeys(record.authKeyId());
    if (keys.empty())
        return;
    // With keys of that id in several files, this takes the one from the first file and internal
    // authentication the one from the last.
    const std::shared_ptr<IAuth> external = m_objects.extAuth(m_card, handle, *keys.front());
    m_contents.authentications[record.authId()] = external;
    AddReference(keys.front()->keyReference(), record.authId());
    m_contents.administrators.insert(external);
}

void Cia::Add(const CCioInternalAuth& record, const ObjectHandle& handle) {
    const auto keys = FindSecretKeys(record.authKeyId());
    // Unlike an external one, it doesn't displace what already has the id.
    if (keys.empty() || m_contents.authentications.count(record.authId()) != 0)
        return;
    m_contents.authentications[record.authId()] = m_objects.intAuth(m_card, handle, *keys.back());
    AddReference(keys.back()->keyReference(), record.authId());
}

// Keys stand in further files, which are read only when one of them may be meant.
void Cia::AddKeyAuthentications() {
    // Taken out first, so that later calls find nothing left to do.
    std::vector<KeyAuthentication> left = std::exchange(m_contents.keyAuthentications, {});
    // A PIN keeps its reference when a key has the same one.
    std::map<unsigned char, ByteVector> references = m_contents.authIds;
    try {
        // The captures are written out because C++17 lambdas can't capture structured bindings by
        // name.
        for (const auto& [record, handle] : left)
            Succeeds([&, &record = record, &handle = handle] { Add(*record, handle); });
    } catch (...) {
        // Put back, so that the next call tries all of them again.
        m_contents.keyAuthentications = std::move(left);
        throw;
    }
    // Merging takes over only references not yet there. If a PIN has 0x81 and a key too, Add has
    // overwritten the entry in authIds, but the copy still names the PIN and wins.
    references.merge(m_contents.authIds);
    m_contents.authIds = std::move(references);
}

const std::map<ByteVector, std::shared_ptr<IAuth>>& Cia::authentications() {
    AddKeyAuthentications();
    return m_contents.authentications;
}

std::shared_ptr<IAuth> Cia::authentication(const ByteVector& authId) {
    // Key files are read only if the id isn't known yet, whereas authentications() needs them for
    // a complete map.
    if (m_contents.authentications.count(authId) == 0)
        AddKeyAuthentications();
    const auto found = m_contents.authentications.find(authId);
    return found != m_contents.authentications.end() ? found->second : nullptr;
}

// By the reference in commands; null when nothing has it.
const ByteVector* Cia::AuthIdOf(unsigned char reference) {
    if (m_contents.authIds.count(reference) == 0)
        AddKeyAuthentications();
    // The pointer leads into authIds, which AddKeyAuthentications and Clear replace, so it is for
    // immediate use.
    const auto found = m_contents.authIds.find(reference);
    return found != m_contents.authIds.end() ? &found->second : nullptr;
}

// Those of keys are read as numbers with a sign.
void Cia::AddReference(int reference, const ByteVector& authId) {
    // -1 stands for no reference. A key's -127 becomes 0x81, the form in which commands and
    // environments have it.
    if (reference != -1)
        m_contents.authIds[static_cast<unsigned char>(reference)] = authId;
}

// The first one of each file.
std::vector<const CCioSecretKey*> Cia::FindSecretKeys(const ByteVector& id) {
    std::vector<const CCioSecretKey*> found;
    // Otherwise keys without an id would match records without one.
    if (id.empty())
        return found;
    for (SecretKeys& keys : m_contents.secretKeys) {
        Load(keys);
        // The file is still null when Load failed. The pointers found belong to the file and live
        // as long as it does.
        for (int entry = 0; keys.file != nullptr && entry < keys.file->count(); ++entry) {
            const auto* const key =
                dynamic_cast<const CCioAlgIndependentKey*>(keys.file->object(entry));
            if (key == nullptr || key->iD() != id)
                continue;
            found.push_back(key);
            break;
        }
    }
    return found;
}

void Cia::Load(SecretKeys& keys) {
    if (keys.file != nullptr)
        return;
    // Without them those who need a key are left out.
    Succeeds([&] {
        auto file = std::make_shared<CCryptoInfoObjectFile<CCioSecretKey>>(
            m_session.card(), keys.path, &m_session.fileCache());
        file->enableCaching(IsAlways(fcpToSC(file->fileControlParameters(), kReadFile)));
        file->loadTLV();
        // Assigned only after loading, so a list that failed is tried again at the next search.
        keys.file = file;
    });
}

// ---- Security environments ----

void Cia::ReadEnvironments() {
    const auto list = m_info->seInfo();
    Require(!list.empty());
    constexpr ProtectionClass kFirstFurther = 100;
    ProtectionClass further = kFirstFurther;
    for (std::size_t place = 0; place < list.size(); ++place) {
        const SecurityEnvironment environment = MakeEnvironment(list[place].se);
        const ProtectionClass protection = ClassOf(place, environment);
        // If the second place has no administrator it becomes 100, and the third then can't be 3
        // and becomes 101. With administrators in the second and all of both in the third, the
        // first three are 1, 2 and 3, and a fourth is 100.
        m_contents.environments[protection == PROT_OTHER ? further++ : protection] = environment;
    }
}

Cia::SecurityEnvironment Cia::MakeEnvironment(int number) {
    SecurityEnvironment environment;
    // It still takes its place in the list, as an environment without authentications.
    if (!CardEnvironments::CanExist(number))
        return environment;
    constexpr int kAuthenticatesUser = 0x10;
    environment.number = static_cast<unsigned char>(number);
    // Number 1 gives the condition byte 0x11.
    environment.condition = scbToSC(static_cast<unsigned char>(number | kAuthenticatesUser));
    environment.encoding = environment.condition.encode();
    for (const unsigned char reference : m_environments.At(number).userReferences) {
        const ByteVector* const authId = AuthIdOf(reference);
        // A reference that no record has is passed over, and the environment is made from the
        // others.
        if (authId == nullptr)
            continue;
        const auto authentication = m_contents.authentications.find(*authId);
        if (authentication != m_contents.authentications.end())
            environment.authentications.push_back(authentication->second);
    }
    return environment;
}

// PROT_OTHER for a further one.
ProtectionClass Cia::ClassOf(std::size_t place, const SecurityEnvironment& environment) const {
    const auto& known = m_contents.environments;
    const auto& own = environment.authentications;
    const auto includes = [&](ProtectionClass role) {
        const auto& others = known.at(role).authentications;
        // Compares pointers, which works because the environments take their objects from the same
        // map.
        return std::all_of(others.begin(), others.end(), [&](const auto& each) {
            return std::find(own.begin(), own.end(), each) != own.end();
        });
    };
    // Whatever it contains, the first is the user's, so known.at(kUserRole) finds an entry for all
    // later places.
    if (place == 0)
        return kUserRole;
    if (place == 1 && std::any_of(own.begin(), own.end(), [this](const auto& each) {
            return m_contents.administrators.count(each) != 0;
        }))
        return kAdministratorRole;
    // The order matters: at() would throw without an administrator's environment. An empty user's
    // list would count as included in any other, so it is ruled out; the administrator's has at
    // least one entry.
    if (place == 2 && known.count(kAdministratorRole) != 0 &&
        !known.at(kUserRole).authentications.empty() && includes(kUserRole) &&
        includes(kAdministratorRole))
        return kUserOrAdministrator;
    return PROT_OTHER;
}

} // namespace IAS
