#pragma once

// One-shot alarms that arrive as a message of two words on a descriptor of the task's choice, normally its own pipe: so
// a task that waits in `select` also wakes for its timers. At most 320 exist at once.

#include <cstdint>

namespace vireo {

struct Alarm;

enum AlarmStatus { alarm_created, alarm_armed, alarm_cancelled, alarm_expired, alarm_invalid };

Alarm* tmAlarmCreate(); // null when there are too many
// Both arm it anew when it runs already, and return -1 for an invalid alarm or a negative time. Time 0 is one tick. The
// descriptor is made non-blocking; when it is full, the message is lost.
int tmAlarmSetTicks(Alarm* alarm, int ticks, int descriptor, uint32_t word1, uint32_t word2);
int tmAlarmSet(Alarm* alarm, int seconds, int descriptor, uint32_t word1, uint32_t word2);
int tmAlarmCancel(Alarm* alarm);
int tmAlarmDelete(Alarm* alarm);
AlarmStatus tmAlarmStatus(const Alarm* alarm);
int tmAlarmAdjust(int ticks); // moves the recorded time of setting of all alarms

int tmInit(); // start-up only

} // namespace vireo
