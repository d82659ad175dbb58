import { and, desc, eq, gte, isNotNull } from 'drizzle-orm';
import { authoringSessions, getDb, workflowRuns, type playbooks } from '#main/db/index.ts';
import type { UserConfirmation } from '#shared/schemas/authoringStepState.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import {
  SemanticCompileResultSchema,
  type SemanticCompileResult,
} from '#shared/schemas/semanticCompileResult.ts';
import { readStepRows, type StepChange } from '../steps/stepRows.ts';

type Playbook = typeof playbooks.$inferSelect;

export interface EarlierWork {
  /** With the answers that the owner gave then, so that nobody asks again. */
  compiled?: SemanticCompileResult | undefined;
  /** What makes each step one that works; undefined when nothing has shown it yet. */
  proven?: StepChange | undefined;
}

/** The last run since the playbook was saved has the word, and before the first one the rehearsal. */
function findProof(playbookId: string, source: typeof authoringSessions.$inferSelect) {
  const { id, status, startTime, endTime } = workflowRuns;
  const last = getDb()
    .select({ runId: id, status, at: endTime })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.playbookId, playbookId),
        isNotNull(endTime),
        gte(startTime, source.promotedAt ?? ''),
      ),
    )
    .orderBy(desc(startTime))
    .get();
  if (last) return last.status === 'completed' ? last : undefined;
  const { chainRehearsalStatus, chainRehearsalRunId: runId, chainRehearsalCompletedAt: at } = source;
  return chainRehearsalStatus === 'passed' ? { runId, at } : inheritedProof(source.id);
}

/** An edit that has changed no step stands on the run on which it began. */
function inheritedProof(sessionId: string) {
  const proofs = readStepRows(getDb(), sessionId)
    .filter(({ state }) => state !== 'demoted')
    .map(({ userConfirmationJson }) => userConfirmationJson);
  const [proof] = proofs;
  return proof && proofs.every((other) => other?.runId === proof.runId)
    ? { runId: proof.runId, at: proof.confirmedAt }
    : undefined;
}

/** What an edit of a saved playbook begins with, beside its plan. */
export function earlierWorkOn(playbook: Playbook, steps: readonly PhysicalStep[]): EarlierWork {
  const { id, sourceAuthoringSessionId } = playbook;
  const source = getDb()
    .select()
    .from(authoringSessions)
    .where(eq(authoringSessions.id, sourceAuthoringSessionId ?? ''))
    .get();
  const { data: result } = SemanticCompileResultSchema.safeParse(source?.semanticCompileResultJson);
  if (!source || result?.status !== 'compiled' || !result.physicalPlan) return {};
  const proof = findProof(id, source);
  const seen: UserConfirmation | undefined =
    proof?.runId && proof.at ? { runId: proof.runId, outputHash: '', confirmedAt: proof.at } : undefined;
  return {
    compiled: { ...result, physicalPlan: { ...result.physicalPlan, steps: [...steps] } },
    proven: seen && {
      state: 'validated',
      validationMode: 'dispatch_only',
      lastTestStatus: 'succeeded',
      lastTestAt: seen.confirmedAt,
      userConfirmationJson: seen,
    },
  };
}
