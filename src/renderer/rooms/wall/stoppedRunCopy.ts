/*
 * Chooses the words and the buttons for a run that stopped before its end. The cases are tried in
 * a fixed order: a spent budget, a wait that ends by itself, a run that can be resumed, and last
 * one that can only be dismissed. The order matters because a stop can fit several of them, such
 * as a budget stop that is also resumable.
 */
import { timeOrDate } from '#renderer/ui/dateAndTime.ts';
import type { ProgramRoomBudget, ProgramRoomRequest } from '#shared/rooms/index.ts';

interface StoppedRunCopy {
  eyebrow: string;
  title: string;
  dismissLabel: string;
  body: string;
  actions: readonly ('raise' | 'resume' | 'dismiss')[];
}

const RESUME = 'Resume, or reply below, to continue from where it stopped.';
/** The notes that the engine leaves on a run that it found cut off. */
const RECOVERY_NOTE = /^(?:Needs review|Not resumed)\b/;

export function stoppedRunCopy(
  {
    kind,
    state,
    background,
    error,
    stop,
  }: Pick<ProgramRoomRequest, 'kind' | 'state' | 'background' | 'error' | 'stop'>,
  budget?: Pick<ProgramRoomBudget, 'remainingCredits'>,
): StoppedRunCopy {
  if (stop?.cause === 'budget') {
    const head = { eyebrow: 'Paused', title: "Paused on this room's budget", dismissLabel: 'Stop' };
    const needed = stop.neededCredits ?? 0;
    // The budget passed in wins over the figures saved at the stop. The default replaces only
    // undefined, so null reaches the next line and counts as enough.
    const { remainingCredits: left = 0 } = budget ?? stop;
    // With 1 left and 2 needed the owner is asked to raise the budget; once the budget shows 2,
    // resuming is offered instead.
    if (left === null || left >= needed)
      return {
        ...head,
        actions: ['resume', 'dismiss'],
        body: `The budget now covers the next step. ${RESUME}`,
      };
    return {
      ...head,
      actions: ['raise', 'dismiss'],
      body: `This room has ${left.toFixed(2)} credits left this month, and the next step needs up to ${needed.toFixed(2)}. Raise the budget and it continues from where it stopped.`,
    };
  }

  if (stop?.goesOnAt)
    return {
      eyebrow: 'Waiting',
      title: 'Something that this needs does not answer',
      dismissLabel: 'Stop',
      actions: ['resume', 'dismiss'],
      body: `It goes on by itself at ${timeOrDate(stop.goesOnAt)}. If you are offline, check your internet connection.`,
    };

  const title =
    background || kind === 'source_review'
      ? 'The last check stopped before it finished'
      : 'The last request stopped before it finished';
  const head = { eyebrow: 'Stopped', title, dismissLabel: 'Dismiss' };
  // The error replaces the standard hint only while the run is paused, and a null or empty one
  // falls back to it.
  if (stop?.resumable)
    return { ...head, actions: ['resume', 'dismiss'], body: (state === 'paused' && error) || RESUME };
  // The pattern ends on a word boundary, so "Needs review: …" is shown as it is while "Needs
  // reviewing" gets the standard text.
  const note =
    error && RECOVERY_NOTE.test(error)
      ? error
      : "It can't continue on its own. Dismiss it, then start it again.";
  return {
    ...head,
    actions: ['dismiss'],
    body: background ? 'Dismiss it and checks continue on their schedule.' : note,
  };
}
