/*
 * Sorts failures by message, error name or code into those that may pass by themselves and those
 * that need something put right first. The markers are sought in the lower-cased message, so a new
 * one must be written in lower case or it will not match. The two classifications do not know of
 * each other: one message can fit both, and the order in which a caller asks decides.
 */
import { messageOf } from '#shared/messageOf.ts';
import { LEGACY_BUDGET_ERROR } from '#shared/rooms/requestStop.ts';

export type TransientFailureKind = 'rate-limit' | 'service';

const RATE_LIMIT_MARKERS = ['429', 'rate limit', 'rate_limit', 'too many requests', 'quota', 'throttle'];

const SERVICE_MARKERS = [
  'service unavailable',
  'bad gateway',
  'gateway timeout',
  'internal server error',
  'server error',
  'overloaded',
  '529',
  'timeout',
  'timed out',
  'network',
  'unreachable',
  'connection reset',
  'connection refused',
  'econnreset',
  'econnrefused',
  'enotfound',
  'etimedout',
  'socket hang up',
];

const SIGN_IN_MARKERS = [
  'sign in to',
  'sign-in required',
  'sign in again',
  'signed out',
  'not signed in',
  'session expired',
  'session has expired',
];

const TERMINATION_MARKERS = ['sigterm', 'sigkill', 'process terminated', 'process was terminated'];

/**
 * Matches parts of words as well, so "throttle" also finds "throttled".
 */
const containsAny = (text: string, markers: readonly string[]) =>
  markers.some((marker) => text.includes(marker));

/** A failure that is likely to pass by itself. */
export function transientFailureKind(message: string, errorName?: string): TransientFailureKind | undefined {
  const text = message.toLowerCase();
  // Asked first, so "429: request timed out" is a rate limit although it holds a service marker
  // too.
  if (containsAny(text, RATE_LIMIT_MARKERS)) return 'rate-limit';
  if (errorName?.toLowerCase() === 'timeouterror' || containsAny(text, SERVICE_MARKERS)) return 'service';
  return undefined;
}

export interface RoomBudgetPause {
  remainingCredits: number;
  neededCredits: number;
}

/** What is missing when a model call did not fit the room's monthly budget. */
export function roomBudgetPause(error: unknown): RoomBudgetPause | undefined {
  // The budget error may be wrapped in others, so its causes are followed, five errors at most.
  // The limit also ends a chain that leads back to itself.
  for (let cause = error, depth = 0; cause instanceof Error && depth < 5; cause = cause.cause, depth++) {
    if ('code' in cause && cause.code === 'PROGRAM_ROOM_BUDGET_EXCEEDED') {
      const { budget, requestedCredits } = cause as {
        budget?: { remainingCredits?: unknown };
        requestedCredits?: unknown;
      };
      // The code alone is enough to recognise the pause; figures that are absent become 0.
      return {
        remainingCredits: Number(budget?.remainingCredits ?? 0),
        neededCredits: Number(requestedCredits ?? 0),
      };
    }
  }
  // Without the code, the figures are read from the message. If it does not match, needed is
  // undefined and so is the answer, while a needed amount of "0" is a non-empty text and still
  // counts.
  const [, remaining, needed] = LEGACY_BUDGET_ERROR.exec(messageOf(error)) ?? [];
  return needed ? { remainingCredits: Number(remaining), neededCredits: Number(needed) } : undefined;
}

/** Failures after which a run can go on once something has been put right, so it must not end as failed. */
export function classifyNonTerminalFailure(
  error: unknown,
  message: string,
): 'budget' | 'auth' | 'terminated' | undefined {
  // Goes by the error itself, while the two checks below see only the message that was passed in.
  if (roomBudgetPause(error)) return 'budget';
  const text = message.toLowerCase();
  if (containsAny(text, SIGN_IN_MARKERS)) return 'auth';
  if (containsAny(text, TERMINATION_MARKERS)) return 'terminated';
  return undefined;
}
