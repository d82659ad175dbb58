import type { GateRequest } from '#main/contracts/inputGates.ts';
import { AWAY_GRACE_MS } from '../constants.ts';
import { inputGate } from './InputGate.ts';
import { sessionWatchers } from './SessionWatchers.ts';

const SHORTEST_TICK_MS = 25;
const LONGEST_TICK_MS = 15_000;

/** How long an owner may look away before a question takes its default answer. */
export const getAskUserAwayGraceMs = (): number => AWAY_GRACE_MS;

export interface AwayWatch {
  /** Whether the default answer is the one that ended the wait. */
  hasAnswered(): boolean;
  stop(): void;
}

/** Answers a question by itself once nobody has looked at its chat for a while. */
export function answerWhileAway(
  sessionId: string,
  inputId: string,
  { answer, graceMs = getAskUserAwayGraceMs() }: NonNullable<GateRequest['awayAutoResolve']>,
): AwayWatch {
  let hasAnswered = false;
  let awaySince = sessionWatchers.isWatched(sessionId) ? undefined : performance.now();
  const tick = () => {
    if (sessionWatchers.isWatched(sessionId)) {
      awaySince = undefined;
      return;
    }
    awaySince ??= performance.now();
    if (performance.now() - awaySince < graceMs) return;
    clearInterval(timer);
    hasAnswered = inputGate.provide(inputId, answer);
  };
  const tickMs = Math.min(Math.max(graceMs / 4, SHORTEST_TICK_MS), LONGEST_TICK_MS);
  const timer = setInterval(tick, tickMs).unref();
  return { hasAnswered: () => hasAnswered, stop: () => clearInterval(timer) };
}
