/*
 * Turns the states, phases and times of searches into the words shown to the user. The tables map
 * raw values to labels, and the functions combine them with local times into finished lines. The
 * task helpers also feed the progress list, so a task is named alike while it runs and in its
 * report.
 */
import { localTime } from '#renderer/rooms/details/paneParts.tsx';
import type { StatusVariant } from '#renderer/ui/StatusPill.tsx';
import {
  PUBLIC_WEB_SOURCE,
  type RfpDisposition,
  type RfpScanReport,
  type RfpScanTaskStatus,
} from '#shared/rfp/index.ts';
import { programScheduleLabel, type HubStatus } from '#shared/rooms/index.ts';

/** What became of a find. */
export const DISPOSITIONS: Record<RfpDisposition, string> = {
  published_new: 'new',
  published_updated: 'updated',
  existing: 'already known',
  needs_review: 'unclear',
  rejected: 'ruled out',
  unprocessed: 'not weighed',
  publication_failed: 'not saved',
};

/**
 * A sourceRole, when there is one, decides alone; expectedSources is consulted only without it. So
 * a task with another role is named by its channel even if it expects the public web source.
 */
export function taskLabel({ sourceRole, expectedSources, channel }: RfpScanReport['tasks'][number]): string {
  if (sourceRole ? sourceRole === 'public_web' : expectedSources.includes(PUBLIC_WEB_SOURCE))
    return 'Public web';
  return channel === 'federal' ? 'Federal' : 'State and local';
}

/**
 * The Record type makes the compiler demand an entry for every status, so a new status cannot go
 * without a label.
 */
const TASK_STATUS: Record<RfpScanTaskStatus, { label: string; variant: StatusVariant }> = {
  reserved: { label: 'Starting', variant: 'neutral' },
  preparing: { label: 'Starting', variant: 'neutral' },
  queued: { label: 'Queued', variant: 'neutral' },
  running: { label: 'Running', variant: 'running' },
  waiting: { label: 'Waiting for you', variant: 'warning' },
  completed: { label: 'Done', variant: 'success' },
  failed: { label: 'Failed', variant: 'destructive' },
  cancelled: { label: 'Stopped', variant: 'neutral' },
  interrupted: { label: 'Interrupted', variant: 'warning' },
};

/** A collector completes also when its source has refused it. */
export const taskStatus = ({ status, error }: RfpScanReport['tasks'][number]) =>
  status === 'completed' && error
    ? ({ label: 'Incomplete', variant: 'warning' } as const)
    : TASK_STATUS[status];

/**
 * Partial makes a lookup possibly undefined, which forces callers to supply a fallback.
 */
const PHASE_LABELS: Partial<Record<string, string>> = {
  selecting: 'Choosing what to read',
  publishing: 'Weighing the matches',
};

/**
 * One entry per task, then at most one for the phase. No phase, or "discovering", adds nothing; a
 * phase without a label reads "Processing".
 */
export const progressParts = ({ tasks, phase }: RfpScanReport): string[] => [
  ...tasks.map((task) => `${taskLabel(task)}: ${taskStatus(task).label}`),
  ...(phase && phase !== 'discovering' ? [PHASE_LABELS[phase] ?? 'Processing'] : []),
];

/**
 * Leaves out id and phase, so that a run without them can be described too.
 */
type Search = Omit<NonNullable<HubStatus['lastRun']>, 'id' | 'phase'>;

/**
 * A run without an end time is dated by its start. While it runs, "Searching" replaces the result,
 * whatever the status says.
 */
export function recentSearchLine({ running, status, startTime, endTime, newCount }: Search): string {
  const result = status === 'failed' ? 'Could not finish' : `${newCount} new`;
  return `${localTime(endTime ?? startTime)} · ${running ? 'Searching' : result}`;
}

/**
 * A finished run with 3 new finds ends in "3 new"; a running one ends in "3 found so far", or says
 * nothing of finds while the count is 0.
 */
export function lastSearchLine(last: Search | null | undefined): string {
  if (!last) return 'No searches yet.';
  if (!last.running) return `Last search ${recentSearchLine(last)}`;
  const found = last.newCount > 0 ? ` · ${last.newCount} found so far` : '';
  return `Searching now · started ${localTime(last.startTime)}${found}`;
}

/**
 * A missing schedule and a disabled one read the same. Without an estimate of the next run only
 * the cadence is given.
 */
export function nextSearchLine(next: HubStatus['nextSchedule'] | undefined): string {
  if (!next?.enabled) return 'No search is scheduled';
  const cadence = programScheduleLabel(next.schedule);
  return next.nextRunEstimate
    ? `Next search ${localTime(next.nextRunEstimate)}, ${cadence}`
    : `Searches ${cadence}`;
}
