/*
 * Gives a service in the tree's own process direct access to its HomeTree, without messages. The
 * constructor joins the tree as a member with an empty socket path, the calls act for that member,
 * and Close makes it leave.
 */
#include "db.h"
#include "home_tree.h"

namespace Lumarin {
namespace Dorn {
namespace {

class LocalDb : public DornDb {
public:
   LocalDb(HomeTree& tree, const std::string& userName) : _tree(tree), _member(tree.Join({userName, ""})) {}

   Tree& GetTree() override { return _tree; }
   int Refresh(std::string_view) override { return _tree.Attend(_member); }
   int Reserve(const std::string& array, bool, Number& number) override {
      return _tree.Reserve(_member, array, number);
   }
   int Commit(Changes changes) override { return _tree.Commit(_member, changes); }
   std::optional<Identity> Identify(Number connection) override {
      // Connection 0 means the caller itself, whose constant identity needs no lookup.
      return connection ? _tree.Identify(connection) : _member->identity;
   }
   void Close() override { _tree.Leave(_member); }

private:
   HomeTree& _tree;
   const std::shared_ptr<Member> _member;
};

}  // namespace

void CreateDornSvc(const std::string& tree, const std::string& userName, Ref<DornSvc>& out) {
   out = MakeSvc(new LocalDb(HomeTree::Get(tree), userName));
}

}  // namespace Dorn
}  // namespace Lumarin
