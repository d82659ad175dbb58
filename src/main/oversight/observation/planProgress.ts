import { and, asc, eq, isNull } from 'drizzle-orm';
import { getDb, runPlanProgress, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { nonFatal } from '../nonFatal.ts';
import type { CompletenessState } from './outputMap.ts';

/** What the agent says of a compiled step, whatever the evidence shows. */
export type PlanProgressRow = typeof runPlanProgress.$inferSelect;

type DeclaredStep = Pick<PlanProgressRow, 'stepId' | 'stepIndex' | 'displayLabel'>;
type Declaration = Pick<PlanProgressRow, 'declaredStatus'>;

interface RunOfPlan {
  workspaceId: string;
  runId: string;
  planId?: string | undefined;
  planVersion?: number | undefined;
}

const WRITE_FAILED = 'plan-progress write failed (non-fatal)';

/** Adds the steps that the run has no row for, and answers how many. Never fails. */
export function initPlanProgress({
  steps,
  ...run
}: RunOfPlan & { steps: readonly (DeclaredStep & Partial<Declaration>)[] }): number {
  if (steps.length === 0) return 0;
  return nonFatal({ warning: WRITE_FAILED, fallback: 0, runId: run.runId }, () => {
    const updatedAt = timestamp();
    const rows = steps.map(({ declaredStatus = 'pending', ...step }) => ({
      ...run,
      ...step,
      declaredStatus,
      entryId: generateId(),
      updatedAt,
    }));
    return getDb().insert(runPlanProgress).values(rows).onConflictDoNothing().run().changes;
  });
}

/** Never fails: false when it was not written. A plan that is not named stays as it is stored. */
export function upsertPlanProgressStatus(declared: RunOfPlan & DeclaredStep & Declaration): boolean {
  return nonFatal({ warning: WRITE_FAILED, fallback: false, runId: declared.runId }, () => {
    const set = { ...declared, updatedAt: timestamp() };
    getDb()
      .insert(runPlanProgress)
      .values({ ...set, entryId: generateId() })
      .onConflictDoUpdate({ target: [runPlanProgress.runId, runPlanProgress.stepId], set })
      .run();
    return true;
  });
}

/** In the order of the plan; nothing of a deleted run. Never fails. */
export const listPlanProgressForRun = (runId: string): PlanProgressRow[] =>
  nonFatal({ warning: 'plan-progress read failed (non-fatal)', fallback: [], runId }, () =>
    getDb()
      .select()
      .from(runPlanProgress)
      .where(and(eq(runPlanProgress.runId, runId), isNull(runPlanProgress.runDeletedAt)))
      .orderBy(asc(runPlanProgress.stepIndex))
      .all(),
  );

export interface ProgressFinding {
  kind:
    | 'declared_done_without_evidence'
    | 'declared_done_ambiguous_attribution'
    | 'declared_done_with_invalid_output'
    | 'observed_while_declared_pending';
  stepId: string;
  displayLabel?: string;
}

interface StepEvidence {
  stepId: string;
  state: CompletenessState;
  validation?: string | null | undefined;
}

/** A contract that has changed says nothing about the output, so `drifted` is not among them. */
const INVALID_OUTPUT_VALIDATIONS: ReadonlySet<unknown> = new Set(['invalid']);

/** A mock shows that a step was tried, not that it ran. */
const hasConfidentEvidence = (state: CompletenessState): boolean => state === 'observed';

/** Where what the agent says and what its calls show differ; at most one finding for a step. */
export function projectProgressConformance(
  declared: readonly (Declaration & { stepId: string; displayLabel?: string | undefined })[],
  evidence: readonly StepEvidence[],
): ProgressFinding[] {
  const byStep = new Map(evidence.map((entry) => [entry.stepId, entry]));
  return declared.flatMap(({ stepId, declaredStatus, displayLabel }) => {
    const kind = findingOf(declaredStatus === 'done', byStep.get(stepId) ?? { stepId, state: 'unobserved' });
    return kind ? { kind, stepId, ...(displayLabel && { displayLabel }) } : [];
  });
}

function findingOf(
  isDone: boolean,
  { state, validation }: StepEvidence,
): ProgressFinding['kind'] | undefined {
  if (!isDone) return hasConfidentEvidence(state) ? 'observed_while_declared_pending' : undefined;
  if (state === 'unobserved' || state === 'failed') return 'declared_done_without_evidence';
  if (state === 'ambiguous') return 'declared_done_ambiguous_attribution';
  return INVALID_OUTPUT_VALIDATIONS.has(validation) ? 'declared_done_with_invalid_output' : undefined;
}
