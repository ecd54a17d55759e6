#pragma once

// The host has three files: devices.cpp has the objects, access.cpp says who may do what, and main.cpp what
// is served where.

#include <string>

#include <tavor/server.h>

// Registers the object that clients begin with, and gives its reference.
Lumarin::Ref<Tavor::MoRef> ServeDevices(Tavor::AdapterServer* server);

// From now on everybody may read. Whoever has logged in may also watch, and do everything else. Faults come
// in the caller's language.
void GuardServer(Tavor::AdapterServer* server);

// The only user. The password is made anew at each start.
inline const std::string USER = "demo";
const std::string& GetPassword();

// Logs in the session of the current call, if name and password are right.
bool LogIn(const std::string& user, const std::string& password, const std::string& language);
