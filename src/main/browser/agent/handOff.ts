/*
 * Gives the page to the person through `browserSession` and waits until they are done, skip the
 * step, or the time or the turn runs out. Unattended work does not wait at all.
 */
import { z } from 'zod';
import { HAND_OFF_REASONS, type HandOffOutcome } from '#shared/browser/index.ts';
import { browserSession } from '../session/BrowserSession.ts';
import type { BrowserCallPlan } from './plan.ts';

const HAND_OFF_WAIT_MS = 15 * 60_000;

/**
 * Arguments from the agent that do not fit are replaced, so that a badly written request still
 * reaches the person.
 */
const HandOffSchema = z.object({
  reason: z.enum(HAND_OFF_REASONS).catch('other'),
  message: z
    .string()
    .catch('The agent needs your help on this page.')
    .transform((text) => text.slice(0, 300)),
});

const NOT_HELPED = {
  nobody: 'This page needs the person, and nobody is here. Say in your answer what they have to do.',
  skipped: 'The person skipped this step. Go on without it, and say so in your answer.',
  closed: 'The person did not finish on the page. Say in your answer what they have to do.',
};

/** Gives the page to the person and waits. Answers with what the agent is told when they did not help. */
export async function handOff(plan: BrowserCallPlan): Promise<string | undefined> {
  const outcome = plan.unattended ? 'nobody' : await waitForPerson(plan);
  const continued = outcome === 'continued';
  // Recorded for a failed hand-off too, with `continued` false.
  if (plan.recordRecipe) browserSession.recordRecipeEntry(plan.holder.id, { kind: 'hand_off', continued });
  return continued ? undefined : NOT_HELPED[outcome];
}

async function waitForPerson({ connectionId, masked, signal }: BrowserCallPlan): Promise<HandOffOutcome> {
  if (signal?.aborted) return 'closed';
  const end = () => browserSession.endHandOff(connectionId);
  // Timeout and abort both end the hand-off in the session, which settles the promise awaited
  // below. `unref` keeps the timer from holding the process open.
  const timer = setTimeout(end, HAND_OFF_WAIT_MS).unref();
  signal?.addEventListener('abort', end);
  try {
    return await browserSession.beginHandOff(connectionId, HandOffSchema.parse(masked));
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', end);
  }
}
