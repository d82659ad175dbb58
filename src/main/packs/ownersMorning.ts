import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';

const OWNERS_MORNING = '7';
const AT_AN_HOUR = /^0 \d{1,2}(?= )/;

/** A pack names an hour of the world's clock. What it means is the owner's own morning, wherever they live. */
export function inOwnersMorning(trigger: TriggerConfig): TriggerConfig {
  const { schedule, timezone } = trigger;
  if (timezone !== 'UTC' || !schedule || !AT_AN_HOUR.test(schedule)) return trigger;
  return {
    ...trigger,
    schedule: schedule.replace(AT_AN_HOUR, `0 ${OWNERS_MORNING}`),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  };
}
