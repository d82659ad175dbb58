export { getDararConfig, setDarar } from './darar.ts';
export {
  assertScheduleInterval,
  MIN_SCHEDULE_INTERVAL_MINUTES,
  minCronIntervalMinutes,
  parseSchedule,
  prevFireAt,
  scheduleFault,
  ScheduleTooFrequentError,
} from './parseSchedule.ts';
