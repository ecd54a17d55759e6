#include "claim.h"

#include <mutex>

#include <lumarin/date_time.h>
#include <boost/intrusive/list.hpp>

namespace Lumarin {
namespace Http {

namespace intrusive = boost::intrusive;

namespace {

const long long LEAST_STUCK_TIME = 1000000;
const long long LEAST_PROGRESS = 1024;

// What a request may hold uncounted while the server is busy with it.
const long long ORDINARY = 64 * 1024;
const long long SMALL = 128 * 1024;

}  // namespace

// The claims of the process, whichever service they belong to.
struct Claim::Rows {
   template<class Tag>
   using Row = intrusive::list<Claim, intrusive::base_hook<intrusive::list_base_hook<intrusive::tag<Tag>>>>;

   // Puts the claim at the row's end, or nowhere.
   template<class Tag>
   static void Place(Row<Tag>& row, Claim* claim, bool belongsThere) {
      if (static_cast<intrusive::list_base_hook<intrusive::tag<Tag>>*>(claim)->is_linked())
         row.erase(row.iterator_to(*claim));
      if (belongsThere)
         row.push_back(*claim);
   }

   void SetBytes(Claim* claim, long long bytes) {
      allBytes += bytes - claim->_bytes;
      claim->_bytes = bytes;
   }

   // Gives the connection, which is to be told once the lock is released.
   Ref<Connection> Forfeit(Claim* claim) {
      Place(forDescriptor, claim, false);
      Place(waiting, claim, false);
      Place(forMemory, claim, false);
      SetBytes(claim, 0);
      claim->_isForfeited = true;
      return claim->_connection;
   }

   std::mutex mutex;  // guards all that follows
   // The longest stuck first.
   Row<ForDescriptor> forDescriptor;  // those that await their clients
   Row<ForMemory> forMemory;          // those that hold some
   Row<Waiting> waiting;              // those whose answers take long
   std::atomic<long long> allBytes{0};
   std::atomic<long long> endedBytes{0};  // not among them
   std::atomic<long long> lastClientCame{0};
};

Claim::Rows& Claim::GetRows() {
   static auto* const rows = new Rows;
   return *rows;
}

Claim::Claim(Connection* connection, long long ceiling)
   : _rows(GetRows()), _connection(connection), _ceiling(ceiling) {
   _rows.lastClientCame = System::GetMonotonicTime();
}

Claim::~Claim() {
   _rows.endedBytes -= _endedBytes;
}

void Claim::End(long long heldBytes) {
   Update(Awaits::Nothing, 0, 0);
   if (heldBytes > ORDINARY) {
      _endedBytes = std::min(heldBytes, _ceiling / 2);
      _rows.endedBytes += _endedBytes;
   }
}

void Claim::Update(Awaits awaits, long long heldBytes, long long moved) {
   const bool awaitsClient = awaits == Awaits::Client;
   const long long bytes = awaitsClient || heldBytes > ORDINARY ? std::min(heldBytes, _ceiling / 2) : 0;
   const bool isEmpty = awaits == Awaits::Nothing && bytes == 0;
   if (std::exchange(_isEmpty, isEmpty) && isEmpty)
      return;
   const long long now = System::GetMonotonicTime();
   const std::lock_guard<std::mutex> lock(_rows.mutex);
   const bool hasMoved = moved - _movedBefore >= LEAST_PROGRESS;
   if (_isForfeited && !hasMoved && !isEmpty)
      return;
   _isForfeited = false;
   const bool wasAwaiting = list_base_hook<intrusive::tag<ForDescriptor>>::is_linked();
   if (hasMoved || awaitsClient != wasAwaiting || (bytes > 0) != (_bytes > 0)) {
      _stuckSince = now;
      _movedBefore = moved;
      _rows.Place(_rows.forDescriptor, this, awaitsClient);
      _rows.Place(_rows.forMemory, this, bytes > 0);
   }
   const bool isWaiting = awaits == Awaits::LongAnswer;
   if (isWaiting != list_base_hook<intrusive::tag<Waiting>>::is_linked())
      _rows.Place(_rows.waiting, this, isWaiting);
   _rows.SetBytes(this, bytes);
}

void Claim::KeepCeiling() {
   if (_rows.allBytes <= _ceiling)
      return;
   const long long begin = System::GetMonotonicTime();
   std::unique_lock<std::mutex> lock(_rows.mutex);
   while (_bytes > 0 && _rows.allBytes > _ceiling) {
      Claim* chosen = &_rows.forMemory.front();
      const bool isSmall = _bytes <= SMALL;
      // Who has moved since the begin was asked already.
      const long long stuckUntil = isSmall ? begin : begin - LEAST_STUCK_TIME;
      const long long mostEnded = isSmall ? _ceiling : _ceiling / 2;
      if (chosen->_stuckSince >= stuckUntil || _rows.endedBytes > mostEnded)
         chosen = this;
      const Ref<Connection> connection = _rows.Forfeit(chosen);
      lock.unlock();
      connection->GiveWay(MEMORY);
      lock.lock();
   }
}

bool Claim::FreeDescriptor() {
   return FreeFirst(GetRows().forDescriptor, DESCRIPTORS);
}

bool Claim::FreeMemory() {
   return FreeFirst(GetRows().forMemory, MEMORY);
}

bool Claim::FreeLongAnswer() {
   Rows& rows = GetRows();
   const long long now = System::GetMonotonicTime();
   if (now - rows.lastClientCame <= LEAST_STUCK_TIME)
      return false;
   rows.lastClientCame = now;  // the one that gets the room
   return FreeFirst(rows.waiting, DESCRIPTORS);
}

template<class Row>
bool Claim::FreeFirst(Row& row, const char* shortage) {
   const long long stuckUntil = System::GetMonotonicTime() - LEAST_STUCK_TIME;
   Rows& rows = GetRows();
   while (true) {
      std::unique_lock<std::mutex> lock(rows.mutex);
      if (row.empty() || row.front()._stuckSince > stuckUntil)
         return false;
      const Ref<Connection> connection = rows.Forfeit(&row.front());
      lock.unlock();
      if (connection->GiveWay(shortage))
         return true;
   }
}

}  // namespace Http
}  // namespace Lumarin
