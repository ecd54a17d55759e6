#include "watchedObject.h"

#include <utility>

#include <lumarin/panic.h>

#include <tavor/knownCast.h>
#include "entries.h"
#include "tavor/server/arrivals.h"
#include "tavor/server/directServer.h"
#include "tavor/watch/pathsBelow.h"
#include "tavor/watch/propertyReader.h"
#include "updateChecker.h"

using Lumarin::Ref;

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

// How often an object may be replaced under our hands before it counts as missing.
const int MAX_ATTEMPTS_TO_LISTEN = 4;

MoRef* GetIdentity(PropertyProvider* provider) {
   return provider ? KnownNarrow<ManagedObject>(provider)->_GetRef() : nullptr;
}

template<class Entry>
std::string PropertyOf(const Entry* entry) {
   return std::string(GetTopLevelName(PathOf(entry)));
}

bool HasChangeIn(const PropertySet& properties, const DataArray<Change>* changes) {
   for (int i = 0; changes && i < changes->GetLength(); i++)
      if (properties.count(PropertyOf(changes->GetAt(i))))
         return true;
   return false;
}

VersionHistory::Status ToStatus(bool inView) {
   return inView ? VersionHistory::IN_VIEW : VersionHistory::OUT_OF_VIEW;
}

}  // namespace

// Both arrays are null when nothing has changed.
struct WatchedObject::Answer {
   long long version;
   Ref<DataArray<Change>> changes;
   Ref<DataArray<MissingProperty>> missing;
};

struct WatchedObject::Reading {
   bool isWhole;
   Answer answer;
   std::optional<Answer> forEdges;  // where they stand for another version than the client has
};

WatchedObject::WatchedObject(UpdateChecker& checker, MoRef* object, const NodeType& nodeType, bool isRoot)
   : _checker(checker), _object(object), _nodeType(&nodeType), _isRoot(isRoot) {}

WatchedObject::~WatchedObject() {
   StopListening();
}

void WatchedObject::Reuse(MoRef* object, const NodeType& nodeType) {
   if (&nodeType != _nodeType) {
      StopListening();  // other properties are wanted now
      _history.ForgetPastStates();
   }
   _object = object;
   _nodeType = &nodeType;
   _isReleased = false;
}

// An object that leaves its server tells only those that are registered by then. So it has to be still there
// after the registration, or nobody would hear of it, and nobody find it to unregister.
Ref<PropertyProvider> WatchedObject::FindProviderAndListen() {
   Ref<PropertyProvider> provider = FindPropertyProvider(_checker._adapterServer, _object);
   if (GetIdentity(provider) == (_isListening ? _identity.Get() : nullptr))
      return provider;
   _history.ForgetProviderVersions();
   ForgetEdges();
   ForgetMissed();
   _isListening = false;
   for (int attempt = 0; provider && attempt < MAX_ATTEMPTS_TO_LISTEN; attempt++) {
      _hasListened = true;
      provider->_RegisterChangeListener(_checker._changeListener, _nodeType->GetProperties());
      Ref<PropertyProvider> present = FindPropertyProvider(_checker._adapterServer, _object);
      if (present == provider) {
         if (!_isRoot && !_nodeType->SaysAllOf(GetIdentity(provider)->GetMoType()))
            return nullptr;  // `NoteSuccessor` finds it
         _identity = GetIdentity(provider);
         _isListening = true;
         return provider;
      }
      provider->_UnregisterChangeListener(_checker._changeListener);
      provider = std::move(present);
   }
   return nullptr;
}

// An object that is not there may come between the look and the waiting, so it is looked for once more.
Ref<PropertyProvider> WatchedObject::FindOrAwaitProvider() {
   Ref<PropertyProvider> provider = FindProviderAndListen();
   if (!provider) {
      _isAwaiting = true;
      AwaitObject(GetId(), _checker._changeListener);
      provider = FindProviderAndListen();
   }
   if (provider)
      StopAwaiting();
   return provider;
}

// Another object, of another type, may have taken the id. References to it may still name the old type.
void WatchedObject::NoteSuccessor() {
   const Ref<MoRef> anybody(new MoRef(GetMoType<ManagedObject>(), GetId()));
   const Ref<PropertyProvider> successor = FindPropertyProvider(_checker._adapterServer, anybody);
   if (successor && !_nodeType->SaysAllOf(GetIdentity(successor)->GetMoType()))
      _checker._successors.push_back(GetIdentity(successor));
}

void WatchedObject::StopAwaiting() {
   if (std::exchange(_isAwaiting, false))
      StopAwaitingObject(GetId(), _checker._changeListener);
}

void WatchedObject::ForgetMissed() {
   if (std::exchange(_hasMissed, false))
      _checker._missed.erase(this);
}

// Also from an object that counts as missing: it may only have thrown an exception.
void WatchedObject::StopListening() {
   StopAwaiting();
   ForgetMissed();
   _isListening = false;
   _identity = nullptr;
   if (!std::exchange(_hasListened, false))
      return;
   try {
      if (const Ref<PropertyProvider> provider = FindPropertyProvider(_checker._adapterServer, _object))
         provider->_UnregisterChangeListener(_checker._changeListener);
   } catch (...) {
      // There is nobody to tell, and nothing else to try.
   }
}

// Edges are best followed item by item; only reported values need the client's consent to that.
bool WatchedObject::IsPartial() const {
   return _checker._partialUpdates || !_nodeType->Has(NodeType::F_REPORTED_PATHS);
}

const VersionHistory::VersionPair* WatchedObject::GetBaseVersionPair() const {
   return _history.GetBaseVersionPair(_checker._baseVersion, _checker._newVersion,
                                      _checker._versionHistorySize);
}

// The version of the object that the client has; 0 for one that comes into view.
long long WatchedObject::GetClientVersion() const {
   const VersionHistory::VersionPair* base = GetBaseVersionPair();
   const bool isKnown =
      base && base->status == VersionHistory::IN_VIEW && _history.GetLastStatus() == VersionHistory::IN_VIEW;
   return isKnown ? base->providerVersion : 0;
}

// Parts of a property say nothing to a client that has missed the whole.
WatchedObject::Answer WatchedObject::Ask(PropertyProvider& provider, long long since,
                                         const PropertySet& properties) {
   const auto ask = [&](bool partial) {
      Answer answer = {since, nullptr, nullptr};
      if (!properties.empty())
         answer.version = provider._GetChanges(since, properties, _nodeType->Has(NodeType::F_NESTED_PATHS),
                                               partial, answer.changes, answer.missing);
      LUMARIN_ASSERT(answer.version >= 0, "providerVers >= 0",
                     "lib/tavor/propertyProviderGraph/UpdateChecker");
      return answer;
   };
   if (!IsPartial())
      return ask(false);

   FilteredProperties filtered;
   Answer answer = ask(true);
   if (_hasMissed && HasChangeIn(_checker._missed[this], answer.changes))
      answer = ask(false);
   PropertySet& missed = filtered.names;
   for (int i = 0; answer.missing && i < answer.missing->GetLength(); i++)
      missed.insert(PropertyOf(answer.missing->GetAt(i)));
   if (!missed.empty()) {
      _hasMissed = true;
      _checker._missed[this].merge(missed);
   }
   return answer;
}

// Nothing when the object is not there, or fails.
std::optional<WatchedObject::Reading> WatchedObject::Read(bool needsValues, bool needsEdges) {
   try {
      const Ref<PropertyProvider> provider = FindOrAwaitProvider();
      if (!provider)
         return {};
      if (!needsValues)
         return Reading{false, Ask(*provider, _edgeVersion, _nodeType->GetEdgeSet()), {}};
      const long long since = GetClientVersion();
      std::optional<Answer> forEdges;
      if (needsEdges && since != _edgeVersion)
         forEdges = Ask(*provider, _edgeVersion, _nodeType->GetPropertySet());
      return Reading{since == 0, Ask(*provider, since, _nodeType->GetPropertySet()), std::move(forEdges)};
   } catch (const Lumarin::Exception&) {
      return {};
   }
}

void WatchedObject::Update(bool inView, UpdateReceiver* receiver) {
   const bool needsValues = inView && _nodeType->Has(NodeType::F_REPORTED_PATHS);
   if (!receiver && (_isWhole || !needsValues)) {
      if (_history.GetLastStatus() != VersionHistory::MISSING)
         RecordIfChanged(ToStatus(inView), _history.GetLastProviderVersion());
      return;
   }

   _update = nullptr;
   const std::optional<Reading> reading =
      Read(needsValues, receiver && _nodeType->Has(NodeType::F_EDGE_PATHS));
   if (!reading) {
      if (receiver && !_isRoot)
         NoteSuccessor();
      _isListening = false;
      RecordIfChanged(VersionHistory::MISSING, 0);
      if (receiver)
         receiver->ManagedObjectDeleted();
      return;
   }

   const Answer& answer = reading->answer;
   _isWhole = reading->isWhole;
   if (needsValues && (answer.changes || answer.missing)) {
      const bool partial = IsPartial() && !_isWhole;
      _update = new ObjectUpdate(ObjectUpdate::Kind::Modify, _object, answer.changes, answer.missing);
      _update->SetChangeSet(PruneEdgeOnly(_update->GetChangeSet(), *_nodeType, partial));
      _update->SetMissingSet(PruneEdgeOnly(_update->GetMissingSet(), *_nodeType, partial));
   }
   // Also if nothing has changed for this client: the history may have later states, from answers to others.
   RecordIfChanged(ToStatus(inView), answer.version);
   if (receiver) {
      const Answer& edges = reading->forEdges ? *reading->forEdges : answer;
      const bool partial = IsPartial() && _edgeVersion > 0;  // a first answer tells everything
      _edgeVersion = edges.version;
      FollowEdges(edges.changes.Get(), *_nodeType, partial, *receiver);
      FollowEdges(edges.missing.Get(), *_nodeType, partial, *receiver);
   }
}

void WatchedObject::Record(VersionHistory::Status status, long long providerVersion) {
   _checker.MoveToNewest(*this);
   _history.Record(_checker._newVersion, status, providerVersion, _checker._versionHistorySize);
}

void WatchedObject::RecordIfChanged(VersionHistory::Status status, long long providerVersion) {
   if (_history.IsEmpty() || status != _history.GetLastStatus() ||
       providerVersion != _history.GetLastProviderVersion())
      Record(status, providerVersion);
}

void WatchedObject::LockUpdateStatus() {
   Ref<ObjectUpdate> update = std::move(_update);
   _isWhole = false;
   _isHistorical = false;
   if (!_checker._result || _history.GetLastFilterVersion() <= _checker._baseVersion)
      return;

   const VersionHistory::VersionPair* base = GetBaseVersionPair();
   const bool wasInView = base && base->status == VersionHistory::IN_VIEW;
   if (_history.GetLastStatus() == VersionHistory::IN_VIEW) {
      TellValues(std::move(update), wasInView);
   } else if (_isRoot && _history.GetLastStatus() == VersionHistory::MISSING) {
      if (!base || base->status != VersionHistory::MISSING)
         _checker.AppendMissingObject(_object);
   } else if (base ? wasInView : _history.MayHaveBeenInViewAt(_checker._baseVersion)) {
      // Clients ignore it for an object that they don't know.
      _checker.AppendObjectUpdate(new ObjectUpdate(ObjectUpdate::Kind::Leave, _object, nullptr, nullptr));
   }
}

void WatchedObject::TellValues(Ref<ObjectUpdate> update, bool wasInView) {
   if (!update && wasInView)
      return;
   if (!update)
      update = new ObjectUpdate(ObjectUpdate::Kind::Enter, _object, nullptr, nullptr);
   update->SetKind(wasInView ? ObjectUpdate::Kind::Modify : ObjectUpdate::Kind::Enter);
   if (!wasInView || !update->GetChangeSet()->IsEmpty() || !update->GetMissingSet()->IsEmpty())
      _checker.AppendObjectUpdate(update);
}

// It stays for the clients that may still hold it, and its time for that begins now.
void WatchedObject::Release() {
   _isReleased = true;
   if (_history.IsEmpty())
      _checker.Discard(*this);
   else
      Record(VersionHistory::MISSING, 0);
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
