// Answers a volume's events with files that are kept in memory.
#pragma once

#include "event.h"
#include "tree.h"
#include "volume.h"

class MemoryFiles {
 public:
  explicit MemoryFiles(Volume& volume) : volume_(volume) {}

  // Returns what the event's callback has to return.
  int32_t Handle(int32_t event_id, Event event);

 private:
  void GetVolumeSize(Event& event);
  void Create(Event& event);
  void Open(Event& event);
  void Close(Event& event);
  void Delete(Event& event);
  void Read(Event& event);
  void Write(Event& event);
  void GetInfo(Event& event);
  void SetAttributes(Event& event);
  void SetAllocationSize(Event& event);
  void SetSize(Event& event);
  void Rename(Event& event);
  void IsEmpty(Event& event);
  void Enumerate(Event& event);
  void CloseEnumeration(Event& event);
  void CreateLink(Event& event);
  void EnumerateLinks(Event& event);
  void GetReparsePoint(Event& event);
  void SetReparsePoint(Event& event);
  void DeleteReparsePoint(Event& event);
  void GetSecurity(Event& event);
  void SetSecurity(Event& event);

  Volume& volume_;
  Tree tree_;
};
