#pragma once

// What an update checker knows of one object. It listens to the object, asks it what changed, and decides
// what the client is told: enter, modify, leave, that it is missing, or nothing.
//
// Two parties know the object, each as of a version of its own: the client, whose version stands in the
// history, and the graph, which holds its edges. Mostly the two are the same, and one question serves both.

#include <optional>

#include <boost/intrusive/list_hook.hpp>

#include <tavor/propertyProvider.h>

#include "graph.h"
#include "versionHistory.h"

namespace Tavor {
namespace PropertyProviderGraph {

class UpdateChecker;

// What must stay true:
//
// - Every `Update` records what it found, so the latest state of the history is the present one.
// - An object that is in view now, and was not at the client's version, is read whole.
// - `_update` lives from an `Update` to the `LockUpdateStatus` of the same pass.
class WatchedObject final
   : public NodeHelper,
     public boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::normal_link>> {
public:
   WatchedObject(UpdateChecker& checker, MoRef* object, const NodeType& nodeType, bool isRoot);
   WatchedObject(const WatchedObject&) = delete;
   ~WatchedObject();

   void Update(bool inView, UpdateReceiver* receiver) override;
   void LockUpdateStatus() override;
   void ForgetEdges() override { _edgeVersion = 0; }
   void Release() override;

   MoRef* GetObject() const { return _object; }
   const std::string& GetId() const { return _object->GetId(); }
   const VersionHistory& GetHistory() const { return _history; }
   bool IsReleased() const { return _isReleased; }
   // The graph has reached it again.
   void Reuse(MoRef* object, const NodeType& nodeType);
   // It has left its server, and dropped the listener.
   void NoteDestroyed() { _isListening = false; }

   // The client may have to be told of it, although the graph has no reason to look at it. `LockUpdateStatus`
   // does that, and takes the mark away.
   void MarkHistorical() { _isHistorical = true; }
   bool IsHistorical() const { return _isHistorical; }

private:
   typedef Core::PropertyCollector::ObjectUpdate ObjectUpdate;
   struct Answer;
   struct Reading;

   Lumarin::Ref<PropertyProvider> FindProviderAndListen();
   Lumarin::Ref<PropertyProvider> FindOrAwaitProvider();
   void NoteSuccessor();
   void StopAwaiting();
   void ForgetMissed();
   void StopListening();

   bool IsPartial() const;
   const VersionHistory::VersionPair* GetBaseVersionPair() const;
   long long GetClientVersion() const;
   Answer Ask(PropertyProvider& provider, long long since, const PropertySet& properties);
   std::optional<Reading> Read(bool needsValues, bool needsEdges);

   void Record(VersionHistory::Status status, long long providerVersion);
   void RecordIfChanged(VersionHistory::Status status, long long providerVersion);
   void TellValues(Lumarin::Ref<ObjectUpdate> update, bool wasInView);

   UpdateChecker& _checker;
   Lumarin::Ref<MoRef> _object;
   const NodeType* _nodeType;
   // The own reference of the object that is listened to, or was, and to which the versions belong. It tells
   // that object from a successor, and doesn't keep it alive when its host has dropped it.
   Lumarin::Ref<MoRef> _identity;
   Lumarin::Ref<ObjectUpdate> _update;  // read, and not yet told
   VersionHistory _history;
   long long _edgeVersion = 0;  // of the object, for which its edges stand; 0 when all have to be read
   const bool _isRoot;
   bool _isListening = false;
   bool _hasListened = false;
   bool _isAwaiting = false;
   bool _hasMissed = false;  // the checker knows which properties
   bool _isWhole = false;    // `_update` has all the properties
   bool _isReleased = false;
   bool _isHistorical = false;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
