import type { RunStatus } from '#shared/schemas/runStatus.ts';

/** What the window reads of a run in the workspace's list. */
export interface WatchedRun {
  id: string;
  status: RunStatus;
  error: string | null;
  /** The owner did not allow what it asked for, and so it failed. */
  rejectedByOwner?: boolean;
  /** What started the run when it was not the owner. */
  triggeredBy: string | null;
  runSummary: { headline?: string | null; teaser?: string | null; silent?: boolean } | null;
  inputs: Record<string, unknown> | null;
  outputSnippet: string | null;
  taskTitle: string | null;
  playbookId: string;
  playbookName: string;
  startTime: string;
  endTime: string | null;
}

/** Once every run of a search has one of these, its outcome is known. */
export const SCAN_GROUP_DONE_STATUSES: ReadonlySet<RunStatus> = new Set<RunStatus>([
  'completed',
  'completed_with_errors',
  'failed',
  'cancelled',
]);

const INVISIBLE = /[\s\p{Cf}\p{Cc}]/gu;

/** The text without the blanks around it, when there is anything to see in it. */
export const visibleText = (value: unknown): string | undefined =>
  typeof value === 'string' && value.replaceAll(INVISIBLE, '') !== '' ? value.trim() : undefined;

/** The beginning of a result, which is Markdown, for a place that draws none. */
export const withoutMarkdown = (text: string): string =>
  text
    .replaceAll(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replaceAll(/^\s*(?:#{1,6}|[-*>])\s+/gm, '')
    // Of a table the cells, without the line under its head.
    .replaceAll(/^ *\|[ :|-]+\| *(?:\n|$)/gm, '')
    .replaceAll(/^ *\|(.+)\| *$/gm, (_row, cells: string) =>
      cells
        .split('|')
        .map((cell) => cell.trim())
        .join(', '),
    )
    .replaceAll(/\*\*|__|`+/g, '');

export const runNotificationName = (run: Pick<WatchedRun, 'taskTitle' | 'playbookName'>): string =>
  visibleText(run.taskTitle) ?? visibleText(run.playbookName) ?? 'A task';

/** A run without a playbook has no place among the jobs; its old kind of link finds it all the same. */
export const runNotificationUrl = ({ id, playbookId }: Pick<WatchedRun, 'id' | 'playbookId'>): string => {
  const runId = encodeURIComponent(id);
  return playbookId
    ? `/jobs/${encodeURIComponent(playbookId)}/runs/${runId}`
    : `/playbooks/run?runId=${runId}`;
};

/** The search for tenders that the run is a part of. */
export const rfpScanGroupOf = ({ inputs }: Pick<WatchedRun, 'inputs'>): string | undefined =>
  visibleText(inputs?.rfpScanGroupId);
