import { compilePattern, matchPattern } from '#main/lib/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { criterionExpression } from '#shared/schemas/successCriterion.ts';

/** Matching holds up the whole application, so after one endless pattern the others get less time. */
const TIME_LIMIT_MS = 100;
const REDUCED_TIME_LIMIT_MS = 20;

/** The text in which criteria are looked for. It can be many megabytes long. */
export interface Haystack {
  readonly text: string;
  /** Made once, when the first plain pattern needs it. */
  lowerCased?: string;
  /** The patterns that did not come to an end on it. */
  readonly timedOut: Set<string>;
}

/** The answer, and what the run has called, got and said on its way. */
export const buildSearchHaystack = (answer: string, events: readonly AgentEvent[]): Haystack => ({
  text: [answer, ...events.flatMap(piecesOf)].join('\n'),
  timedOut: new Set(),
});

function piecesOf(event: AgentEvent): string | string[] {
  if (event.type === 'tool_call') return `tool:${event.tool}`;
  if (event.type === 'tool_result') return [`tool_result:${event.tool}`, ...textOf(event.output)];
  return event.type === 'text_segment' ? event.content : [];
}

function textOf(output: unknown): string[] {
  if (output === undefined || output === null) return [];
  try {
    return [typeof output === 'string' ? output : JSON.stringify(output)];
  } catch {
    return [];
  }
}

/**
 * A pattern between slashes is a regular expression. Any other, and one that does not compile, is a plain text,
 * found in whatever case.
 */
export function matchesPattern(haystack: Haystack, pattern: string): boolean {
  const written = criterionExpression(pattern);
  const expression = written && compilePattern(written.source, written.flags);
  if (!expression) {
    haystack.lowerCased ??= haystack.text.toLowerCase();
    return haystack.lowerCased.includes(pattern.trim().toLowerCase());
  }
  const { text, timedOut } = haystack;
  if (timedOut.has(pattern)) return false;
  const outcome = matchPattern(expression, text, timedOut.size > 0 ? REDUCED_TIME_LIMIT_MS : TIME_LIMIT_MS);
  if (outcome === 'timed_out') timedOut.add(pattern);
  return outcome === 'matched';
}
