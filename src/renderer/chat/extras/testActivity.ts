import { isRecord } from '#shared/isRecord.ts';

/** What a test of a playbook's step tells the chat in which the playbook is written. */
export interface TestActivity {
  kind: 'test_activity' | 'test_running';
  stepId: string;
  stepLabel?: string | null;
  toolName?: string | null;
  runId?: string | null;
  phase?: string;
  status?: string;
  validationMode: string;
  latencyMs?: number | null;
  /** The sample inputs. */
  inputs?: Record<string, unknown> | null;
  outputPreview?: unknown;
  errorMessage?: string | null;
  skippedReason?: string | null;
  mocked?: boolean;
  /** Of a test that is running, in epoch milliseconds. */
  startedAt?: number;
}

/** Reads a system message; undefined when it is about something else. */
export function readTestActivity(content: string): TestActivity | undefined {
  try {
    const activity: unknown = JSON.parse(content);
    const isOne =
      isRecord(activity) && (activity.kind === 'test_activity' || activity.kind === 'test_running');
    return isOne ? (activity as unknown as TestActivity) : undefined;
  } catch {
    return undefined;
  }
}

const VALIDATION_MODES = new Map([
  ['none', 'Not validated'],
  ['dispatch_only', 'Call checked'],
  ['fixture_validated', 'Checked with sample data'],
  ['sandbox_validated', 'Checked in a sandbox'],
  ['mocked', 'Mocked'],
  ['live_side_effect', 'Run for real'],
  ['binding_validated', 'Inputs checked'],
  ['failed', 'Failed'],
  ['invalidated', 'Out of date'],
]);

export const validationModeLabel = (mode: string): string => VALIDATION_MODES.get(mode) ?? mode;

/** Why a step was not tested, in words. */
export function humanSkippedReason(reason: string, mocked = false): string {
  if (mocked) return 'mock output (tool not dispatched)';
  switch (reason) {
    case 'requires_confirm_write':
      return 'needs Run-for-real confirmation (write tool)';
    case 'event_only_tool':
      return 'event-only tool (no meaningful test)';
    default:
      return reason;
  }
}
