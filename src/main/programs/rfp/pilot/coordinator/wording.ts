/** What the coordinator says when something did not work. */
import { emailFirstLine } from '../mailLog.ts';
import { plainFailureReason } from '../plainWords.ts';
import { markdownText } from '../sending/enqueueEmail.ts';

/**
 * Has no full stop, because `turnFailedNote` goes on with ", or put it another way." while
 * `taskFailedNote` ends the sentence there.
 */
const RETRY = 'Reply "retry" and I\'ll try again';

export const NOTHING_TO_RETRY =
  "Nothing in this thread has failed, so there's nothing to retry. Tell me what you'd like me to do.";

/**
 * An email without a usable first line is called "your last email", so the note never quotes an
 * empty string.
 */
export function turnFailedNote(summaryLine: string, error: string): string {
  const line = emailFirstLine(summaryLine);
  const mail = line ? `your email that starts "${markdownText(line)}"` : 'your last email';
  return `I couldn't finish ${mail}. ${plainFailureReason(error)}\n\n${RETRY}, or put it another way.`;
}

export const taskFailedNote = (ref: string, error: string): string =>
  `I couldn't finish the ${ref} draft, so I didn't send a proposal. ${plainFailureReason(error)}\n\n${RETRY}.`;

/**
 * Takes no error and offers `Draft <ref>` instead of "retry": this reader was only waiting for the
 * draft, so the reply has to name it.
 */
export const followerFailedNote = (ref: string): string =>
  `The ${ref} draft you were waiting for didn't finish. Reply "Draft ${ref}" if you'd like me to start it again.`;

export const retryStartedNote = (name: string): string => `I'm taking another go at ${markdownText(name)}.`;

/**
 * Leaves out `RETRY`, since the tries are used up, and points to another wording or the
 * application instead.
 */
export const retryExhaustedNote = (name: string, error: string): string =>
  `I've tried ${markdownText(name)} several times and it still doesn't work. ${plainFailureReason(error)}\n\nPlease ask in another way, or open the email pilot in Tavrin to see the error.`;

export const draftStartedNote = (ref: string, isRevision: boolean): string =>
  `Got it. I'm ${isRevision ? 'revising' : 'drafting'} the ${ref} proposal now, and I'll send it here once it has been checked.`;
