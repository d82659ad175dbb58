import { RUN_TIME_LIMIT_MS, STEP_TIME_LIMIT_MS } from '../constants.ts';
import type { EngineContext } from '../EngineContext.ts';
import { PausableTimeout } from '../PausableTimeout.ts';
import type { RunRow } from '../runs.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

const MINUTE_MS = 60_000;
/** A timer that is set for longer ends at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** The run or one call of its agent took too long. Not worth another try by itself. */
export class RunTimeLimitError extends Error {
  override readonly name = 'RunTimeLimitError';

  constructor(ms: number) {
    const minutes = Math.round(ms / MINUTE_MS);
    super(
      `Stopped after ${minutes} ${minutes === 1 ? 'minute' : 'minutes'} of work, the most that this run may take.`,
    );
  }
}

interface Limits {
  /** Aborts with the run, and when its time is up. */
  signal: AbortSignal;
  /** Runs one call of the agent within its own limit. */
  step: <Result>(call: (signal: AbortSignal) => Promise<Result>) => Promise<Result>;
}

/** The time in which the owner is asked does not count: see timeLimits.ts. */
export async function withTimeLimits<Result>(
  { registers }: EngineContext,
  { id: runId }: RunRow,
  { taskConfig }: PreparedPlaybook,
  runSignal: AbortSignal,
  work: (limits: Limits) => Promise<Result>,
): Promise<Result> {
  const ownLimitMs = (taskConfig?.maxRunMinutes ?? 0) * MINUTE_MS;
  const limitMs = Math.min(ownLimitMs || RUN_TIME_LIMIT_MS, LONGEST_TIMER_MS);
  const late = new AbortController();
  const expire = (ms: number) => () => late.abort(new RunTimeLimitError(ms));
  const signal = AbortSignal.any([runSignal, late.signal]);
  registers.runTimeouts.set(runId, new PausableTimeout(expire(limitMs), limitMs));

  const step: Limits['step'] = async (call) => {
    const timeout = new PausableTimeout(expire(STEP_TIME_LIMIT_MS), STEP_TIME_LIMIT_MS);
    registers.stepTimeouts.set(runId, timeout);
    try {
      return await call(signal);
    } catch (error) {
      throw late.signal.aborted ? late.signal.reason : error;
    } finally {
      timeout.clear();
      if (registers.stepTimeouts.get(runId) === timeout) registers.stepTimeouts.delete(runId);
    }
  };

  const result = await work({ signal, step });
  if (late.signal.aborted && !runSignal.aborted) throw late.signal.reason;
  return result;
}
