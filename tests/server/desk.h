/*
 * Implements the object that the server tests call. Its methods give simple answers or do nothing,
 * except for two that hand over to functions set by a test, which lets the test act in the middle
 * of a running call.
 */
#pragma once

#include <functional>

#include <depot.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/server.h>

// The object "desk". `run` and `wire` do what the test sets.
class Desk : public virtual Depot::Desk, public Tavor::ManagedObjectImpl {
public:
   explicit Desk(const std::string& id = "desk") : ManagedObjectImpl(id) {}

   void _Unregistered() override {
      wasUnregistered = true;
      ManagedObjectImpl::_Unregistered();
   }

   std::string GetName() override { return "front desk"; }
   // Leaves the slip unset, so that a client that fetches this property meets a required value
   // that is missing.
   void GetLastSlip(Lumarin::Ref<Depot::Slip>&) override {}
   std::string Echo(const std::string& text) override { return text; }
   void Run() override { run(); }
   void Hand(Tavor::MoRef*, Depot::Parcel*, Tavor::DataArray<Tavor::MoRef>*) override {}
   void Look(Tavor::MoRef*) override {}
   std::string Sign(const std::string& name, const std::string& place, bool) override {
      return name + ", " + place;
   }
   void Move(const std::string&, Tavor::MoRef*) override {}
   // The new slip has nothing filled in, so writing it into an answer fails on the way.
   void Fail(Lumarin::Ref<Depot::Slip>& result) override { result = new Depot::Slip(); }
   void Wire(Depot::Device* device, Depot::Device* spare, const Lumarin::Optional<int>&,
             Lumarin::Ref<Tavor::Any>& result) override {
      result = wire(device, spare);
   }
   void Sort(Lumarin::Ref<Tavor::MoRef>& result) override {
      result = new Tavor::MoRef(Tavor::GetMoType<Depot::Job>(), "job-1");
   }

   std::function<void()> run = [] {};
   // Empty until a test sets it, and an empty std::function throws when called.
   std::function<Lumarin::Ref<Tavor::Any>(Depot::Device*, Depot::Device*)> wire;
   bool wasUnregistered = false;
};
