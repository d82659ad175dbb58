import { isTechnicalError } from './isTechnicalError.ts';

export const PLAIN_MESSAGE =
  'Something went wrong in Tavrin. Try again, and restart Tavrin if it keeps happening.';

const FULL_DISK_MESSAGE = 'The disk is full, so this could not be saved. Free some space and try again.';

const UNUSABLE_ANSWER_MESSAGE = "The model's answer could not be used. Try again.";

/** Plain words for a failure that has none, and what to do where the owner can help. */
function plainMessage(err: unknown): string {
  const failures = [err, ...causesOf(err)].filter(
    (failure) => typeof failure === 'object' && failure !== null,
  ) as { name?: unknown; code?: unknown }[];
  if (failures.some(({ code }) => /^(SQLITE_FULL|ENOSPC|EDQUOT)$/.test(String(code))))
    return FULL_DISK_MESSAGE;
  return failures.some(({ name }) => name === 'SchemaMismatchError')
    ? UNUSABLE_ANSWER_MESSAGE
    : PLAIN_MESSAGE;
}

/**
 * What the owner reads about a failure: its own message without the words of any technical failure
 * behind it, which libraries like to pass on. `Could not save the room: database is locked` keeps
 * its first half.
 */
export function ownerMessage(err: unknown): string {
  if (isTechnicalError(err)) return plainMessage(err);
  let message = messageOf(err);
  for (const cause of causesOf(err)) {
    const technical = isTechnicalError(cause) ? messageOf(cause) : '';
    if (!technical || !message.includes(technical)) continue;
    message = message.endsWith(technical)
      ? message.slice(0, -technical.length).replace(/[\s:;,–—-]+$/, '')
      : '';
    if (message && !/[.!?]$/.test(message)) message += '.';
  }
  return message || plainMessage(err);
}

/** The failures behind a failure, nearest first. */
export function causesOf(err: unknown): unknown[] {
  const causes = new Set<unknown>([err]);
  let current = err;
  while (typeof current === 'object' && current !== null && 'cause' in current) {
    current = current.cause;
    if (current == null || causes.has(current)) break;
    causes.add(current);
  }
  return [...causes].slice(1);
}

function messageOf(err: unknown): string {
  if (typeof err === 'string') return err;
  if (typeof err !== 'object' || err === null || !('message' in err)) return '';
  return typeof err.message === 'string' ? err.message : '';
}
