// Keeps the library target alive until its first components land.
