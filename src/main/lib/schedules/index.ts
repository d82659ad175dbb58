export { getDararConfig, removeLegacyDararTodo, setDarar, syncDarar, type DararConfig } from './darar.ts';
export { parseSchedule, prevFireAt, scheduleFault } from './parseSchedule.ts';
export {
  assertScheduleInterval,
  MIN_SCHEDULE_INTERVAL_MINUTES,
  minCronIntervalMinutes,
  ScheduleTooFrequentError,
} from './scheduleInterval.ts';
