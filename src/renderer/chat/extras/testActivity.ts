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
  ['none', 'Not tested'],
  ['dispatch_only', 'Tested on its own'],
  ['fixture_validated', 'Tested with sample data'],
  ['sandbox_validated', 'Tested with the steps before it'],
  ['mocked', 'Not run: an example stands in for its result'],
  ['live_side_effect', 'Ran for real'],
  ['binding_validated', 'Ready, and runs when the job runs'],
  ['failed', 'Last test failed'],
  ['invalidated', 'Out of date'],
]);

/** How a step was last tested, in the owner's words. */
export const validationModeLabel = (mode: string): string => VALIDATION_MODES.get(mode) ?? mode;

/** Why a step was not tested, in words. */
export function humanSkippedReason(reason: string, mocked = false): string {
  if (mocked) return 'Not run: an example stands in for its result.';
  switch (reason) {
    case 'requires_confirm_write':
      return 'It sends or changes something, so it runs only when you choose “Run for real”.';
    case 'event_only_tool':
      return 'It runs only when something happens, so there is nothing to test.';
    default:
      return reason;
  }
}
