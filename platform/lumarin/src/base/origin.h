#pragma once

namespace Lumarin {

// The process that made an object. In a forked child its copy stands for the same sockets, files and
// programs, which the parent still uses: the child leaves them alone.
class Origin {
public:
   Origin();
   bool IsForked() const;  // whether this is a child of that process

private:
   const int _forks;
};

}  // namespace Lumarin
