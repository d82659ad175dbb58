import { and, asc, eq, inArray, isNull, sql } from 'drizzle-orm';
import { getDb, runCommands, runSteps, timestamp } from '#main/db/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import type { RunRow } from '../runs.ts';

// The owner's decisions are stored as commands before they act. Each acts once: whoever sets `consumedAt` first.

export type RunCommand = typeof runCommands.$inferSelect;
type Decision = 'approve' | 'reject';

/** Of one kind, also those that have acted. */
export const readCommands = (runId: string, type: RunCommand['type']): RunCommand[] =>
  getDb()
    .select()
    .from(runCommands)
    .where(and(eq(runCommands.runId, runId), eq(runCommands.type, type)))
    .all();

const isPending = (runId: string) => and(eq(runCommands.runId, runId), isNull(runCommands.consumedAt));

const isPendingAnswer = (runId: string, inputId: string) =>
  and(
    isPending(runId),
    eq(runCommands.type, 'provide_input'),
    sql`${runCommands.payload} ->> 'inputId' = ${inputId}`,
  );

/** The stored answer to a question that nobody has taken yet. */
export const pendingAnswer = (runId: string, inputId: string): RunCommand | undefined =>
  getDb()
    .select()
    .from(runCommands)
    .where(isPendingAnswer(runId, inputId))
    .orderBy(asc(runCommands.commandSeq))
    .get();

/** False when somebody else has consumed it. */
export function consumeCommand(commandId: string): boolean {
  const { changes } = getDb()
    .update(runCommands)
    .set({ consumedAt: timestamp() })
    .where(and(eq(runCommands.id, commandId), isNull(runCommands.consumedAt)))
    .run();
  return changes > 0;
}

/** All that were given to the question: one that stayed would count when it is asked again after a stop. */
export function consumeAnswer(runId: string, inputId: string): void {
  getDb().update(runCommands).set({ consumedAt: timestamp() }).where(isPendingAnswer(runId, inputId)).run();
}

export function consumeDecisions(runId: string, stepId: string, type: Decision): void {
  getDb()
    .update(runCommands)
    .set({ consumedAt: timestamp() })
    .where(and(isPending(runId), eq(runCommands.stepId, stepId), eq(runCommands.type, type)))
    .run();
}

/** For the kinds that are not looked up one by one, once they have acted. */
export function consumeRecords(runId: string, type: 'approve_all' | 'approve_tools' | 'steer'): void {
  getDb()
    .update(runCommands)
    .set({ consumedAt: timestamp() })
    .where(and(isPending(runId), eq(runCommands.type, type)))
    .run();
}

/** Decisions count only for the attempt of the step in which they were given. */
function pendingDecision(runId: string, stepId: string, types: Decision[]): RunCommand | undefined {
  const db = getDb();
  const step = db
    .select({ retryCount: runSteps.retryCount })
    .from(runSteps)
    .where(eq(runSteps.id, stepId))
    .get();
  return db
    .select()
    .from(runCommands)
    .where(
      and(
        isPending(runId),
        eq(runCommands.stepId, stepId),
        inArray(runCommands.type, types),
        sql`coalesce(${runCommands.stepAttempt}, 0) = ${step?.retryCount ?? 0}`,
      ),
    )
    .orderBy(asc(runCommands.commandSeq))
    .get();
}

/** Whether the owner has answered what a run waits for, so that it lacks only a place to go on in. */
export function hasUntakenAnswer(
  run: Pick<RunRow, 'id' | 'status' | 'pendingInput' | 'autoApproveAll'>,
  steps: readonly { id: string; status: string }[],
): boolean {
  const inputId = run.pendingInput?.inputId;
  if (run.status === 'awaiting_input') {
    return typeof inputId === 'string' && pendingAnswer(run.id, inputId) !== undefined;
  }
  const step = run.status === 'awaiting_approval' && steps.find(({ status }) => status === run.status);
  if (!step) return false;
  return run.autoApproveAll === true || pendingDecision(run.id, step.id, ['approve']) !== undefined;
}

export const hasPendingApprovalCommand = (
  _context: EngineContext,
  runId: string,
  stepId: string,
  type: Decision,
): boolean => pendingDecision(runId, stepId, [type]) !== undefined;

export function consumePendingApprovalCommand(
  _context: EngineContext,
  runId: string,
  stepId: string,
): boolean | undefined {
  const command = pendingDecision(runId, stepId, ['approve', 'reject']);
  return command && consumeCommand(command.id) ? command.type === 'approve' : undefined;
}
