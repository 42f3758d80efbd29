#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "config/database_info.h"
#include "config/weak_node.h"

class ConfigNode;
class DatabaseFieldSet;
class LogFieldSet;
class RunContext;

// A profile in use: its node, and everything that the program works out from it. Like its node it belongs to one
// context, and it lives as long as the node. Whatever works on a profile gets it as an argument; only actions and
// built-ins ask for the current one.
class Profile {
 public:
  explicit Profile(ConfigNode* node);
  Profile(const Profile&) = delete;
  Profile& operator=(const Profile&) = delete;

  ConfigNode* GetNode() const { return node; }
  RunContext& GetContext() const;
  std::string_view GetName() const;

  // Whether it shows the log entries of other profiles, which "database.meta" names, and has no log of its own.
  bool IsMerged() const;

  // An option that the profile may set, and else the preferences; null when neither does.
  ConfigNode* FindOption(std::string_view path) const;
  // The same with a value for an option that is missing. The text lives until the option changes.
  std::string_view GetOption(std::string_view path, std::string_view whenMissing = "") const;
  bool GetOptionBool(std::string_view path, bool whenMissing) const;
  int32_t GetOptionInt(std::string_view path, int32_t whenMissing) const;

  // Up to date at each call. Raise when the profile has no such fields.
  const LogFieldSet& GetLogFields();
  const DatabaseFieldSet& GetDatabaseFields();

  // Where the profile keeps its database, with a "/" at the end, and the folder "main/" in it.
  std::string GetDatabaseDirectory() const;
  std::string GetMainDirectory() const;
  DatabaseInfo& GetDatabaseInfo() { return databaseInfo; }

  // What T works out from the profile, up to date: T::Load(profile) runs before the first use, and again when
  // anything in the profile has changed. Any folder may have its own T:
  //
  //   struct PageOptions {
  //     void Load(Profile& profile);
  //     ...
  //   };
  //   const PageOptions& options = profile.Prepared<PageOptions>();
  //
  // The object stays the same as long as the profile; its contents change with the next call after a change.
  template <class T>
  T& Prepared() {
    const size_t number = numberOfType<T>;
    if (number < preparations.size() && preparations[number].stamp == GetStamp()) {
      return *static_cast<T*>(preparations[number].object.get());
    }
    return Prepare<T>(number);
  }

  // Whether the node still exists. Scripts may delete any profile.
  bool IsAlive() const { return lifetime.Get() != nullptr; }
  void CheckIsAlive() const;  // raises when it does not

 private:
  static constexpr uint64_t neverLoaded = UINT64_MAX;
  struct Preparation {
    std::shared_ptr<void> object;  // a T
    uint64_t stamp = neverLoaded;  // of the profile when the object was loaded
  };
  uint64_t GetStamp() const;  // of the last change of the profile
  static size_t CountTypes();
  template <class T>
  static inline const size_t numberOfType = CountTypes();

  template <class T>
  T& Prepare(size_t number) {
    CheckIsAlive();
    if (number >= preparations.size()) preparations.resize(number + 1);
    if (!preparations[number].object) preparations[number].object = std::make_shared<T>();
    T& object = *static_cast<T*>(preparations[number].object.get());
    preparations[number].stamp = GetStamp();  // now, since what Load calls may ask for the object
    try {
      object.Load(*this);
    } catch (...) {
      preparations[number].stamp = neverLoaded;
      throw;
    }
    return object;
  }

  ConfigNode* node;
  WeakNode lifetime;
  DatabaseInfo databaseInfo;
  std::vector<Preparation> preparations;  // by the numbers of their types
};

// Whether a profile may have the name: letters, digits, "_" and "-". Others, from outside, could lead elsewhere. The
// program gives names in small letters, without "-".
bool IsProfileName(std::string_view name);

// The profile of this node, which stands under "profiles". The same object for each call.
Profile& GetProfile(ConfigNode* node);

// For actions and built-ins: the profile that the run was started with, or that a script has chosen.
Profile& GetCurrentProfile(RunContext& ctx);  // asks for "-p" when there is none
Profile* FindCurrentProfile(RunContext& ctx);
