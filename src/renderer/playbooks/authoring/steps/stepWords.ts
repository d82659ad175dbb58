/*
 * Turns the states of a step into the words, icons and tones on screen. The status of a plan step
 * drives the pill, while the step's test record drives the evidence label and the stale reason.
 * `isStepCompiledOrBeyond` is a rule rather than wording: whether a step with errors may be tested
 * rests on it.
 */
import { Check, CircleDashed, LoaderCircle, TriangleAlert } from 'lucide-react';
import { validationModeLabel } from '#renderer/chat/extras/testActivity.ts';
import type { AuthoringStepStateRecord, StaleReason } from '#shared/schemas/authoringStepState.ts';
import type { ObservationEvidence } from '#shared/schemas/observationEvidence.ts';
import type { PlanStepStatus, PlanStepView } from '#shared/schemas/planView.ts';

const SUMMARY_FIELDS = 4;

export const STATUS_LOOK = {
  ready: { icon: Check, tone: 'done', ink: 'text-done-ink', motion: '' },
  needs_fix: { icon: TriangleAlert, tone: 'needs', ink: 'text-needs-ink', motion: '' },
  testing: {
    icon: LoaderCircle,
    tone: 'running',
    ink: 'text-running-ink',
    motion: 'motion-safe:animate-spin',
  },
  planned: { icon: CircleDashed, tone: 'neutral', ink: 'text-ink-2', motion: '' },
} as const;

/**
 * `Object.hasOwn` ignores inherited names such as `toString`, which `in` would accept.
 */
export const knownStatus = (status: string): PlanStepStatus =>
  Object.hasOwn(STATUS_LOOK, status) ? (status as PlanStepStatus) : 'planned';

/**
 * Index 0 gives "01" and index 9 gives "10".
 */
export const stepNumber = (index: number): string => String(index + 1).padStart(2, '0');

/**
 * An approval target outranks any status, and a stale reason shows just when no other status
 * matched.
 */
export function workflowStepStatusLabel({ status, staleReason, detail }: PlanStepView): string {
  if (detail?.approvalTarget) return 'Human decision required';
  if (status === 'testing') return 'Testing';
  if (status === 'ready') return 'Tested';
  if (status === 'needs_fix') return 'Needs attention';
  return staleReason ? 'Changed · test again' : 'Untested';
}

const TEST_STATUS_WORDS = {
  succeeded: 'Tested',
  failed: 'Last test failed',
  acknowledged_skip: 'Accepted without a test',
  skipped: 'Not tested',
};

export const evidenceLabel = ({ validationMode, lastTestStatus }: AuthoringStepStateRecord): string =>
  validationMode === 'none' && lastTestStatus
    ? TEST_STATUS_WORDS[lastTestStatus]
    : validationModeLabel(validationMode);

/**
 * The `Record` type makes a new reason without words a type error.
 */
const STALE_WORDS: Record<StaleReason, string> = {
  integration_health: 'cached result may be stale — connection unhealthy',
  goal_edited: 'cached result may not match the current goal',
  requirements_edited: 'cached result may not match current requirements',
  compile_errors_appeared: 'static contract regressed since last test — re-test to confirm',
};

export const staleReasonLabel = (reason: StaleReason | undefined) => reason && STALE_WORDS[reason];

export function formatObservationSummary({ confidence, recordCount, fields }: ObservationEvidence): string {
  if (confidence === 'empty' || recordCount === 0) return 'observed ∅';
  if (fields.length === 0) return String(recordCount);
  const shown = fields.slice(0, SUMMARY_FIELDS).map(({ name }) => name);
  // With 12 records and 6 fields, four names are shown: "12 · a, b, c, d +2".
  const more = fields.length - shown.length;
  return `${recordCount} · ${shown.join(', ')}${more > 0 ? ` +${more}` : ''}`;
}

/**
 * The listed states decide by themselves; any other needs a tool name and no blocking errors.
 */
export function isStepCompiledOrBeyond(step: AuthoringStepStateRecord): boolean {
  if (['validated', 'repaired', 'testing'].includes(step.state)) return true;
  if (['failed', 'blocked', 'demoted'].includes(step.state)) return false;
  return Boolean(step.physicalStepSnapshot?.toolName) && step.blockingErrorIds.length === 0;
}
