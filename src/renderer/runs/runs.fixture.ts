/*
 * Builds run states and stored snapshots for the tests, with defaults that describe a run in its
 * one running step.
 */
import type { RunState, StoredRun } from '#shared/schemas/runMonitor.ts';

export const runState = (fields: Partial<RunState> = {}): RunState => ({
  id: 'run',
  workspaceId: 'default',
  playbookId: 'bills',
  playbookName: 'Enter bills',
  taskTitle: null,
  agentId: 'agent',
  status: 'step_running',
  cost: 0,
  error: null,
  startTime: '2026-01-05T09:00:00.000Z',
  endTime: null,
  pendingInput: null,
  isAnswered: false,
  steps: [{ id: 'step', name: 'Enter bills', status: 'running' }],
  ...fields,
});

/**
 * The logs are spread last, so a test can replace the empty ones; the run needs just the fields
 * that differ.
 */
export const stored = (run: Partial<RunState> = {}, logs: Partial<StoredRun> = {}) =>
  ({
    type: 'stored',
    stored: { run: runState(run), eventLogJson: null, stepLogs: {}, planSteps: null, ...logs },
  }) as const;
