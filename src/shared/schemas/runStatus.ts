export const RUN_STATUSES = [
  'queued',
  'running',
  'step_running',
  'awaiting_approval',
  'awaiting_input',
  'awaiting_step_advance',
  'paused',
  'interrupted',
  'completed',
  'completed_with_errors',
  'failed',
  'cancelled',
] as const;
export type RunStatus = (typeof RUN_STATUSES)[number];

/** From each status to those that may follow it. The agent may still finish while a question is open. */
export const VALID_TRANSITIONS: Readonly<Record<RunStatus, readonly RunStatus[]>> = {
  queued: ['running', 'cancelled'],
  running: [
    'step_running',
    'completed',
    'completed_with_errors',
    'failed',
    'interrupted',
    'cancelled',
    'paused',
  ],
  step_running: [
    'step_running',
    'awaiting_approval',
    'awaiting_input',
    'awaiting_step_advance',
    'completed',
    'completed_with_errors',
    'failed',
    'interrupted',
    'cancelled',
    'paused',
  ],
  awaiting_approval: [
    'step_running',
    'completed',
    'completed_with_errors',
    'failed',
    'cancelled',
    'interrupted',
    'paused',
  ],
  awaiting_input: [
    'step_running',
    'completed',
    'completed_with_errors',
    'failed',
    'cancelled',
    'interrupted',
    'paused',
  ],
  awaiting_step_advance: [
    'step_running',
    'completed',
    'completed_with_errors',
    'cancelled',
    'interrupted',
    'paused',
  ],
  paused: ['queued', 'running', 'cancelled'],
  interrupted: ['queued', 'running', 'cancelled'],
  completed: [],
  // A retry queues the run again; a repair takes it up where it stands. What it lacked can be done elsewhere.
  completed_with_errors: ['queued', 'step_running', 'completed'],
  failed: ['queued', 'step_running'],
  cancelled: [],
};

/** The statuses of a run that a process executes. */
export const EXECUTING_RUN_STATUSES = [
  'running',
  'step_running',
  'awaiting_approval',
  'awaiting_input',
  'awaiting_step_advance',
] as const satisfies readonly RunStatus[];

/** The statuses that a run ends in. */
export const FINAL_RUN_STATUSES = [
  'completed',
  'completed_with_errors',
  'failed',
  'cancelled',
] as const satisfies readonly RunStatus[];

export const isFinalRunStatus = (status: RunStatus): boolean =>
  (FINAL_RUN_STATUSES as readonly RunStatus[]).includes(status);

/** The run cannot go on until the owner answers. */
export const WAITING_RUN_STATUSES: ReadonlySet<RunStatus> = new Set([
  'awaiting_approval',
  'awaiting_input',
  'awaiting_step_advance',
] as const);

/** Queued, at work or waiting for the owner. Such a run cannot be deleted. */
export const ACTIVE_RUN_STATUSES: ReadonlySet<RunStatus> = new Set([
  'queued',
  ...EXECUTING_RUN_STATUSES,
] as const);

/** Not over yet: active, or set aside until it is resumed or cancelled. */
export const IN_PROGRESS_RUN_STATUSES: ReadonlySet<RunStatus> = new Set(
  RUN_STATUSES.filter((status) => !isFinalRunStatus(status)),
);

/** They are over without a result. */
export const FAILED_RUN_STATUSES: ReadonlySet<RunStatus> = new Set(['failed', 'cancelled'] as const);

/** The input of a run that has held something back because nobody was there to approve it. False once it is retried. */
export const HELD_BACK_INPUT_KEY = '_heldBack';

export const hasHeldBack = ({ inputs }: { inputs?: Readonly<Record<string, unknown>> | null }): boolean =>
  inputs?.[HELD_BACK_INPUT_KEY] === true;

/** An interrupted run that is older is left to the owner: what it has read is out of date. */
export const DEFAULT_INTERRUPTED_RESUME_FRESHNESS_MS = 24 * 60 * 60 * 1000;

/** It is better done anew than taken up where it was left. */
export const isOutdatedRun = (
  { status, startTime }: { status: RunStatus; startTime: string },
  now = Date.now(),
): boolean =>
  status === 'interrupted' && now - Date.parse(startTime) > DEFAULT_INTERRUPTED_RESUME_FRESHNESS_MS;
