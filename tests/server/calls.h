/*
 * Lets a test call a managed object through an adapter server within its own process. A call is
 * packed into an activation together with a session and a response object; the server runs it, and
 * the response turns the outcome into a line of text, which the test then takes and compares. The
 * calls of one test share the response object, so each answer must be taken before the next call
 * begins, or the two run together.
 */
#pragma once

#include <condition_variable>
#include <mutex>
#include <string>

#include <gtest/gtest.h>
#include <lumarin/session.h>

#include "desk.h"

class TestSession : public virtual Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

// Notes each answer as a text: "done TEXT" or "FAULT TYPE: MESSAGE".
class Answers : public virtual Tavor::ActivationResponse, public Lumarin::ObjectImpl {
public:
   void SetDone(Tavor::Any* result) override {
      // Emptied before it is called, so that its exception leaves no function behind and the next
      // SetDone notes its result as usual.
      if (failure != nullptr)
         std::exchange(failure, nullptr)();
      // A null result and one that is no string both end up as "done " with the blank, which is
      // what a test expects of a void method.
      const auto* text = dynamic_cast<Tavor::Primitive<std::string>*>(result);
      Note("done " + (text == nullptr ? "" : text->GetValue()));
   }
   void SetError(Tavor::MethodFault* fault) override {
      lastFault = fault;
      Note(fault->_GetType()->GetName() + ": " + fault->GetMsg());
   }

   // Waits for the first answer, and a little for one too many.
   std::string Take() {
      std::unique_lock<std::mutex> lock(_lock);
      if (!_answered.wait_for(lock, std::chrono::seconds(20), [this] { return !_text.empty(); }))
         return "no answer";
      // Gives up the lock for the whole 5 ms, since its condition stays false. A second answer can
      // then come in and is joined as "first | second", which fails the comparison.
      _answered.wait_for(lock, std::chrono::milliseconds(5), [] { return false; });
      return std::exchange(_text, "");
   }

   std::function<void()> failure;  // thrown out of the next SetDone
   Lumarin::Ref<Tavor::MethodFault> lastFault;

private:
   void Note(const std::string& answer) {
      const std::lock_guard<std::mutex> lock(_lock);
      _text += (_text.empty() ? "" : " | ") + answer;
      _answered.notify_all();
   }

   std::mutex _lock;
   std::condition_variable _answered;
   std::string _text;
};

// A server with one desk, called within the process.
class ServerTest : public testing::Test {
protected:
   ServerTest() {
      Tavor::CreateDefaultAdapterServer(_server);
      _server->RegisterManagedObject(_desk);
   }
   ~ServerTest() override { _server->UnregisterManagedObject(_desk); }

   Lumarin::Ref<Tavor::Activation> Prepare(const std::string& method,
                                           const Lumarin::RefVector<Tavor::Any>& arguments,
                                           const std::string& id = "desk") {
      Tavor::ManagedObjectType* type = Tavor::GetMoType<Depot::Desk>();
      return new Tavor::Activation(new Tavor::MoRef(type, id), type->GetMethod(method), arguments, _session,
                                   nullptr, _answers);
   }

   std::string Call(const std::string& method, const Lumarin::RefVector<Tavor::Any>& arguments = {},
                    const std::string& id = "desk") {
      _server->Invoke_Task(Prepare(method, arguments, id));
      return _answers->Take();
   }

   Lumarin::Ref<Tavor::AdapterServer> _server;
   const Lumarin::Ref<Desk> _desk{new Desk()};
   const Lumarin::Ref<Answers> _answers{new Answers()};
   const Lumarin::Ref<Lumarin::Session> _session{new TestSession()};
};
