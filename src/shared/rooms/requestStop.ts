import { RETRY_AT_INPUT_KEY } from '../schemas/runInputKeys.ts';
import type { RoomRequestStop } from './roomRequest.ts';
import { roomInputsOf } from './roomRunInputs.ts';

/** Agents report a model call that did not fit the room's budget by this text alone: what is left, what is needed. */
export const LEGACY_BUDGET_ERROR =
  /^This room has (-?[\d.]+) credits left in its monthly budget; the next model call needs up to ([\d.]+) credits\.$/m;

const NOT_RESUMABLE = /Start a fresh run to continue|\b(?:cannot|can't) (?:continue|be resumed)\b/i;

/** Why a run is set aside; undefined when it is not. */
export function roomRequestStop(run: {
  status: string;
  error: string | null;
  inputs: object;
}): RoomRequestStop | undefined {
  if (run.status !== 'paused' && run.status !== 'interrupted') return undefined;
  const { roomBudgetPause, roomBackground } = roomInputsOf(run);
  const error = run.error ?? '';
  if (run.status === 'paused') {
    const budget = { cause: 'budget', resumable: true } as const;
    if (typeof roomBudgetPause?.neededCredits === 'number') {
      const { remainingCredits = null, neededCredits } = roomBudgetPause;
      return { ...budget, remainingCredits, neededCredits };
    }
    const [, remaining, needed] = LEGACY_BUDGET_ERROR.exec(error) ?? [];
    if (needed) return { ...budget, remainingCredits: Number(remaining), neededCredits: Number(needed) };
  }
  const retryAt = (run.inputs as Record<string, unknown>)[RETRY_AT_INPUT_KEY];
  return {
    cause: 'stopped',
    resumable: !roomBackground && !NOT_RESUMABLE.test(error),
    ...(typeof retryAt === 'string' && Date.parse(retryAt) > Date.now() && { goesOnAt: retryAt }),
  };
}
