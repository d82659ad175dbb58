import { and, eq, isNull } from 'drizzle-orm';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { isLogSummary } from '../results/eventLogSummary.ts';
import type { RunRow } from '../runs.ts';

export type Step = typeof runSteps.$inferSelect;

export const readStep = (runId: string): Step | undefined =>
  getDb()
    .select()
    .from(runSteps)
    .where(and(eq(runSteps.runId, runId), isNull(runSteps.planStepId)))
    .get();

/** Whether an agent has worked on the run before. */
export const hasStep = (runId: string): boolean => readStep(runId) !== undefined;

export const storedEvents = ({ eventLog }: Step): AgentEvent[] =>
  eventLog && !isLogSummary(eventLog) ? (eventLog as unknown as AgentEvent[]) : [];

export function readStepEvents(runId: string): AgentEvent[] {
  const step = readStep(runId);
  return step ? storedEvents(step) : [];
}

/** The one step of a run that an agent carries, at work. Its row is kept when the run goes on or is retried. */
export function openStep(run: RunRow): Step {
  const db = getDb();
  const now = timestamp();
  const earlier = readStep(run.id);
  if (earlier) {
    writeStep(earlier.id, { status: 'running', startTime: earlier.startTime ?? now, endTime: null });
    return earlier;
  }
  const name = run.playbookName || run.taskTitle || 'Task';
  return db
    .insert(runSteps)
    .values({ id: generateId(), runId: run.id, name, type: 'action', status: 'running', startTime: now })
    .returning()
    .get();
}

export interface ShownResult {
  content: string;
  verdict: VerifierVerdict;
}

/** From now on the step ends with this result or with none, until a retry clears its output. */
export const holdForApproval = (stepId: string, { content, verdict }: ShownResult): void =>
  writeStep(stepId, { output: { content, heldVerdict: verdict } });

/** What the owner was asked to approve before the run was stopped. */
export function readHeldResult(runId: string): ShownResult | undefined {
  const { content, heldVerdict } = readStep(runId)?.output ?? {};
  return typeof content === 'string' && heldVerdict
    ? { content, verdict: heldVerdict as VerifierVerdict }
    : undefined;
}

export function writeStep(stepId: string, fields: Partial<Step>): void {
  getDb().update(runSteps).set(fields).where(eq(runSteps.id, stepId)).run();
}
