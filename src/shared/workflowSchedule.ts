import type { TriggerConfig } from './schemas/triggerConfig.ts';

/** When the owner names no time: what the schedule's editor shows, and when the work then runs. */
export const USUAL_TIME = '09:00';

/** What starts a workflow of a package by itself. */
export type PackageSchedule =
  | { kind: 'schedule'; cron: string; timezone: string | null; enabled: boolean }
  | { kind: 'webhook'; enabled: boolean };

export interface WorkflowDescription {
  slug: string;
  name: string;
  schedule: PackageSchedule | null;
  sources: { label: string; type: string }[];
}

/** A playbook as the preview of a package shows it. */
export function describeWorkflow(
  { slug, name, trigger }: { slug: string; name: string; trigger?: Partial<TriggerConfig> | null },
  sources: readonly { label: string; sourceTypeId: string }[],
): WorkflowDescription {
  return {
    slug,
    name,
    schedule: scheduleOf(trigger ?? {}),
    sources: sources.map(({ label, sourceTypeId }) => ({ label, type: sourceTypeId })),
  };
}

function scheduleOf({
  type,
  schedule,
  timezone,
  enabled = false,
}: Partial<TriggerConfig>): PackageSchedule | null {
  if (type === 'webhook') return { kind: 'webhook', enabled };
  if (type !== 'schedule' || !schedule) return null;
  return { kind: 'schedule', cron: schedule, timezone: timezone ?? null, enabled };
}

/** In the order in which cron counts them. */
export const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

/** The plainest expressions in words; any other stays as it is. */
export function describeCron(cron: string): string {
  const [, minute, hour, days] = /^(\d{1,2}) (\d{1,2}) \* \* (\*|[0-6]|1-5)$/.exec(cron.trim()) ?? [];
  if (!minute) return cron;
  const when = days === '*' ? 'every day' : days === '1-5' ? 'weekdays' : `${WEEKDAYS[Number(days)]}s`;
  return `${when} at ${hour}:${minute.padStart(2, '0')}`;
}

/** What is added from a package starts switched off. */
export function scheduleLine(schedule: PackageSchedule | null, side: 'add' | 'share'): string | null {
  if (!schedule) return null;
  const what =
    schedule.kind === 'schedule'
      ? `Schedule: ${describeCron(schedule.cron)}${schedule.timezone ? ` (${schedule.timezone})` : ''}`
      : 'Webhook trigger';
  if (side === 'add') return `${what}, off until you turn it on`;
  return schedule.enabled ? what : `${what}, currently off`;
}
