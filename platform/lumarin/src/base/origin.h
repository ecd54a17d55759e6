#pragma once

namespace Lumarin {

// The process that made an object. In a forked child its copy stands for the same sockets, files and
// programs, which the parent still uses: the child leaves them alone.
//
// A child that was made by clone() is not noticed, since it runs no fork handlers. Even such a child must not
// remove the socket file of its parent's tree, so dorn/src/sharing.cpp compares process ids instead. That
// takes a system call each time.
class Origin {
public:
   Origin();
   bool IsForked() const;  // whether this is a child of that process

private:
   const int _forks;
};

}  // namespace Lumarin
