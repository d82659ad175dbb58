import { TRPCError as ProcedureError } from '@trpc/server';
import { eq } from 'drizzle-orm';
import { getDb, hooks } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { DEPENDENCY_PAUSE_THRESHOLD } from '../../constants.ts';
import { readHook } from '../hooks/hookRows.ts';

const log = createLogger('dependency-receipts');

/** What a refused run was missing; null when it was not refused for something that is missing. */
export function dependencyReasonFrom(error: unknown): string | null {
  if (!(error instanceof ProcedureError) || error.code !== 'PRECONDITION_FAILED') return null;
  const cause: unknown = error.cause;
  if (!isRecord(cause) || cause.kind !== 'validation-errors') return null;
  const errors = isRecord(cause.report) && Array.isArray(cause.report.errors) ? cause.report.errors : [];
  const first: unknown = errors[0];
  return (isRecord(first) && textOf(first.code)) || 'validation_error';
}

/**
 * Counts how often in a row a schedule could not start its run for the same reason, which is left out for a run that
 * was prepared. At the limit the schedule is switched off, and its reason stays to say what is to be repaired.
 */
export function recordTickDependencyOutcome(
  hookId: string,
  { reasonCode }: { reasonCode?: string | undefined },
): { paused: boolean; streak: number } {
  const hook = readHook(hookId);
  if (!hook) return { paused: false, streak: 0 };
  const { active, consecutiveDependencyFailureCount: before, dependencyBlockerReason: reason } = hook;
  const write = (fields: Partial<typeof hooks.$inferInsert>) =>
    getDb().update(hooks).set(fields).where(eq(hooks.id, hookId)).run();

  if (!reasonCode) {
    if (before !== 0 || reason) {
      write({ consecutiveDependencyFailureCount: 0, dependencyBlockerReason: null });
    }
    return { paused: false, streak: 0 };
  }
  const streak = reason === reasonCode ? before + 1 : 1;
  const paused = active && streak >= DEPENDENCY_PAUSE_THRESHOLD;
  write({
    consecutiveDependencyFailureCount: streak,
    dependencyBlockerReason: reasonCode,
    ...(paused && { active: false }),
  });
  if (paused) {
    log.warn(
      { hookId, reasonCode, streak },
      'D.6: schedule auto-paused — same dependency blocked every tick',
    );
  }
  return { paused, streak };
}
