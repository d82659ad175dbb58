/*
 * Maps a reply's words to a command: the shared approval check goes first, then a table of whole
 * phrases, and whatever is left comes back as `other` with its trimmed text.
 */
import { approvalIntent } from '#shared/approval/index.ts';

type PlainCommand = 'skip' | 'not_duplicate' | 'check' | 'retry';

export type ReplyCommand =
  | { kind: 'approve'; code: string | null }
  | { kind: PlainCommand }
  | { kind: 'unclear_approval' | 'other'; text: string };

const PHRASES = new Map<string, PlainCommand>([
  ['skip', 'skip'],
  ['not an expense', 'skip'],
  ['not a duplicate', 'not_duplicate'],
  ['check', 'check'],
  ['check status', 'check'],
  ['retry', 'retry'],
  ['try again', 'retry'],
]);

/** Of the words that `replyWords` leaves of a reply. */
export function parseReplyCommand(reply: string): ReplyCommand {
  const text = reply.trim();
  const intent = approvalIntent(text);
  if (intent) return intent.kind === 'approve' ? intent : { kind: 'unclear_approval', text };
  // `Not an  expense!` becomes `not an expense`. A question mark is not stripped, so `skip?` finds
  // no phrase.
  const phrase = text
    .replace(/(?<![.!,;:])[.!,;:]+$/, '')
    .replace(/\s+/g, ' ')
    .trim();
  const kind = PHRASES.get(phrase.toLowerCase());
  return kind ? { kind } : { kind: 'other', text };
}
