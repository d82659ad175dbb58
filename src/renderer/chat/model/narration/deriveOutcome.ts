/*
 * Sums up the result of a tool call in a short phrase. What kept the call from succeeding is
 * looked at first: a hold, a call that never ran, an error text, a refused save. Only then does
 * the tool's name decide whether its result is counted or measured, and undefined means that there
 * is nothing to tell.
 */
import { isRecord } from '#shared/isRecord.ts';
import { NEVER_RAN } from '#shared/schemas/agentEvent.ts';

/** What an error comes down to. The first that matches counts. */
const FAILURES: [pattern: RegExp, outcome: string][] = [
  [/\brate|429/, 'rate limited'],
  [/not found|404/, 'not found'],
  [/timeout/, 'timed out'],
  [/denied|forbidden/, 'denied'],
  [/(?:)/, 'failed'],
];

const firstList = (...values: unknown[]): unknown[] | undefined => values.find(Array.isArray);

const count = (total: number, one: string, many: string): string => `${total} ${total === 1 ? one : many}`;

/**
 * 5000 / 1024 is about 4.9 and reads "5 KB"; anything small still reads "1 KB", never "0 KB".
 */
const inKilobytes = (size: number): string => `${Math.max(1, Math.round(size / 1024))} KB`;

/** Nobody was there to approve it: it waits for the owner, and nothing is broken. */
export const isHeldBack = ({ result }: { result?: unknown }): boolean =>
  isRecord(result) && result.heldBack === true;

/** How one call went, in a word or two. */
export function deriveOutcome(tool: string, result: unknown): string | undefined {
  if (!isRecord(result)) return undefined;
  const { error, items, results, evidence, content, snippet, size } = result;
  // Must precede the look at the error, since a held-back result can carry an error text that
  // would read as "failed".
  if (isHeldBack({ result })) return 'held back';
  if (error === NEVER_RAN) return 'not done';
  if (typeof error === 'string') {
    // The patterns are in lower case, hence the conversion. "Timeout after 429" is "rate limited",
    // as that pattern comes before the one for timeouts, and the last pattern matches every text.
    return FAILURES.find(([pattern]) => pattern.test(error.toLowerCase()))?.[1];
  }
  if (result.saved === false) return 'not saved';
  switch (tool) {
    case 'web_search': {
      const total = Array.isArray(results) ? results.length : result.count;
      return typeof total === 'number' ? count(total, 'result', 'results') : undefined;
    }
    case 'fetch_web': {
      const text = [content, snippet].find((value) => typeof value === 'string' && value !== '');
      if (typeof text === 'string') return inKilobytes(text.length);
      return typeof size === 'number' ? inKilobytes(size) : undefined;
    }
    case 'search_workspace': {
      const found = firstList(items, results);
      // An empty list is truthy, so it gives "0 matches"; only a missing list gives undefined.
      return found && count(found.length, 'match', 'matches');
    }
    case 'search_evidence':
    case 'list_evidence': {
      const found = firstList(items, results, evidence);
      return found && `${found.length} found`;
    }
    default:
      return undefined;
  }
}
