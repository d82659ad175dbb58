import { createCompileCoalescer } from './compileCoalescer.ts';
import { compileHandler } from './compileHandler.ts';

const coalescer = createCompileCoalescer(compileHandler);

export function scheduleCompile({
  sessionId,
  changedStepId,
  revision,
}: {
  sessionId: string;
  /** Null: the whole plan. */
  changedStepId: string | null;
  revision: number;
}): void {
  coalescer.trigger({ sessionId, affectedStepIds: changedStepId === null ? [] : [changedStepId], revision });
}

/** Runs the session's queued compile now, and fails if that does. */
export const flushPendingCompile = (sessionId: string): Promise<void> => coalescer.flush(sessionId);

export const cancelPendingCompile = (sessionId: string): void => coalescer.cancel(sessionId);

/** Before the database closes. */
export const stopPendingCompiles = (): void => coalescer.cancelAll();
